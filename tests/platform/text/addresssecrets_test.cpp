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
      {L"token=abc, no address\n#token=abc", nullptr, 0},
      // As programs write them: encoded, in pages, in other addresses, behind texts in quotes.
      {L"https://host/a?where=NAME='x'&token=abc", L"https://host/a?where=NAME='x'"},
      {L"https://host/a?token=%2Babc%3D", L"https://host/a"},
      {L"{\"url\":\"https://host/a?f=json\\u0026token=abc\"}", L"{\"url\":\"https://host/a?f=json\"}"},
      {L"https://in/?to=https://host/a&token=abc&password=d", L"https://in/?to=https://host/a"},
      {L"https://in/?to=https%3A%2F%2Fhost%3Ftoken%3Dabc%26f%3Djson&x=1",
       L"https://in/?to=https%3A%2F%2Fhost%3Ff%3Djson&x=1"},
      {L"https://host/in#access_token=abc&expires=5", L"https://host/in#expires=5"},
      {L"host/a?token=abc", L"host/a"},
      {L"url = 'https://host/a'\nurl += '?client_secret=abc'", L"url = 'https://host/a'\nurl += ''"},
      // What somebody fills in later, and what lets nobody in.
      {L"'https://%s:%s@host/a?token=%s&x=%d' https://{user}:{password}@host https://user:password@host",
       nullptr, 0},
      {L"https://host/a?token=TOKEN&password=YOUR_PASSWORD https://host/a?token=$token", nullptr, 0},
      {L"re.sub(r'[?&]token=[^&]+|&token=(.*)|&token=\\w+', '', url)", nullptr, 0},
      {L"https://host/a?nextPageToken=abc&f=json", nullptr, 0},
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
