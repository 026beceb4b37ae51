#include "platform/text/withoutpasswords.h"

#include <gtest/gtest.h>

namespace qiro::test {
namespace {

TEST(WithoutPasswords, NamesTheServerOnly) {
  const std::pair<const wchar_t*, const wchar_t*> cases[] = {
      {L"'SERVER=db;USER=anna;password=it's; secret/roads' does not exist.", L"'db' does not exist."},
      {L"Opening\nDATABASE=city;ENCRYPTED_PASSWORD=71 failed\nTwice", L"Opening\na server\nTwice"},
      {L"The PASSWORD of 'db' is wrong.", L"The PASSWORD of 'db' is wrong."},
      {L"", L""}};
  for (const auto& [message, shown] : cases) EXPECT_EQ(withoutPasswords(message), shown);
}

}  // namespace
}  // namespace qiro::test
