// Which addresses strangers must not have fetched by this machine.
#include "platform/server/inneraddress.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>

namespace qiro::test {
namespace {

bool isInner(const std::string& text) {
  sockaddr_in6 six{};
  sockaddr_in four{};
  six.sin6_family = AF_INET6, four.sin_family = AF_INET;
  if (inet_pton(AF_INET, text.c_str(), &four.sin_addr) == 1)
    return isInnerAddress(reinterpret_cast<const sockaddr&>(four));
  EXPECT_EQ(inet_pton(AF_INET6, text.c_str(), &six.sin6_addr), 1) << text;
  return isInnerAddress(reinterpret_cast<const sockaddr&>(six));
}

TEST(InnerAddresses, AreThoseOfTheMachineAndItsNetworksHoweverTheyAreWritten) {
  for (const char* const inner :
       {"127.0.0.1", "127.8.9.1", "0.0.0.0", "10.1.2.3", "172.16.0.1", "172.31.255.1", "192.168.7.1",
        "169.254.169.254", "100.64.0.1", "255.255.255.255", "::1", "::", "fe80::1", "fd12::1",
        "::ffff:10.1.2.3", "::127.0.0.1", "64:ff9b::10.1.2.3", "2002:0a01:0203::1", "ff02::1"})
    EXPECT_TRUE(isInner(inner)) << inner;
  for (const char* const outer :
       {"9.255.1.1", "11.0.0.1", "172.15.0.1", "172.32.0.1", "192.167.1.1", "100.128.0.1", "203.0.114.1",
        "2606::1", "::ffff:11.0.0.1", "64:ff9b::11.0.0.1"})
    EXPECT_FALSE(isInner(outer)) << outer;
}

}  // namespace
}  // namespace qiro::test
