#include "platform/text/addresssecrets.h"

#include <gtest/gtest.h>

#include "platform/os/utf8.h"

namespace qiro {
namespace {

TEST(Addresses, LoseTheirSecretsAndNothingElse) {
  const struct {
    const wchar_t *text, *cleaned;
    int cut = 1;
  } cases[] = {
      {L"https://host/roads?token=abc", L"https://host/roads"},
      {L"https://host/roads?f=json&Token=abc&x=1#top", L"https://host/roads?f=json&x=1#top"},
      {L"url = 'https://host/a?x=1&access_token=abc' # secret", L"url = 'https://host/a?x=1' # secret"},
      {L"<a>https://host/?x=1&amp;password=p&amp;y=2</a>", L"<a>https://host/?x=1&amp;y=2</a>"},
      {L"https://a/1?token=x;https://b/2?y=1&token=z;3", L"https://a/1;https://b/2?y=1;3", 2},
      {L"https://anna:secret@host/a", L"https://anna@host/a"},
      {L"https://host/a?token={}&x=1 https://host/a?token=%s", nullptr, 0},
      {L"https://host/a?tokens=5&x=1&", nullptr, 0},
      {L"token=abc, no address", nullptr, 0},
  };
  for (const auto& each : cases) {
    int cut = 0;
    const String cleaned = withoutSecrets(each.text, [&](const String&) { ++cut; });
    EXPECT_EQ(toUtf8(cleaned.view()), toUtf8(each.cleaned ? each.cleaned : each.text));
    EXPECT_EQ(cut, each.cut) << toUtf8(each.text);
  }
}

}  // namespace
}  // namespace qiro
