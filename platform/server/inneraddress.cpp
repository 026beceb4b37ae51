/*
 * Decides whether a socket address belongs to this machine or to a network that is not public. The
 * bytes of the address are compared with tables of network prefixes, where newer addresses that
 * carry an older one are judged by the one inside. What matches no table is then compared with the
 * machine's own interfaces. Whatever cannot be determined counts as inner.
 */
#include "platform/server/inneraddress.h"

#include <ifaddrs.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>
#include <memory>
#include <span>

namespace qiro {
namespace {

using Bytes = std::span<const std::uint8_t>;

struct Network {
  std::array<std::uint8_t, 16> begin;
  int bits;

  // Compares whole bytes first, then the bits left over. For {172, 16} with 12 bits, one byte must
  // be equal and `rest` is 4: 16 ^ 31 is 15, shifted to 0, so 172.31 is in; 16 ^ 32 is 48, shifted
  // to 3, so 172.32 is out. With no bits left over `rest` is 8, and the next byte is not read.
  bool has(Bytes address) const {
    const auto whole = static_cast<std::size_t>(bits / 8);
    const int rest = 8 - bits % 8;
    return std::equal(begin.begin(), begin.begin() + whole, address.begin()) &&
           (rest == 8 || (begin[whole] ^ address[whole]) >> rest == 0);
  }
};

constexpr Network kInner4[] = {{{0}, 8},         {{10}, 8},       {{100, 64}, 10},   {{127}, 8},
                               {{169, 254}, 16}, {{172, 16}, 12}, {{192, 0, 0}, 24}, {{192, 168}, 16},
                               {{198, 18}, 15},  {{224}, 4},      {{240}, 4}};
constexpr Network kInner6[] = {{{0xFC}, 7},
                               {{0xFE, 0x80}, 10},
                               {{0xFE, 0xC0}, 10},
                               {{0xFF}, 8},
                               {{0}, 64},
                               {{0x20, 0x01}, 32},
                               {{0, 0x64, 0xFF, 0x9B, 0, 1}, 48}};
// In these stands an address of the older kind, from this byte on.
constexpr struct {
  Network network;
  std::size_t at;
} kWrapped[] = {{{{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF}, 96}, 12},
                {{{0, 0x64, 0xFF, 0x9B}, 96}, 12},
                {{{0x20, 0x02}, 16}, 2}};

bool isAmong(std::span<const Network> networks, Bytes address) {
  return std::ranges::any_of(networks, [&](const Network& network) { return network.has(address); });
}

bool isInner6(Bytes address) {
  // Must come before the other table: its network of 64 zero bits also covers the first wrapped
  // form and would make all of those inner.
  for (const auto& [network, at] : kWrapped)
    if (network.has(address)) return isAmong(kInner4, address.subspan(at, 4));
  return isAmong(kInner6, address);
}

// The result looks into `address` and lives no longer than it. Other families give no bytes.
Bytes bytesOf(const sockaddr& address) {
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(&address);
  if (address.sa_family == AF_INET) return {bytes + offsetof(sockaddr_in, sin_addr), 4};
  if (address.sa_family == AF_INET6) return {bytes + offsetof(sockaddr_in6, sin6_addr), 16};
  return {};
}

bool isThisMachine(const sockaddr& address) {
  ifaddrs* first = nullptr;
  // If the interfaces cannot be listed, the answer is yes, so the address counts as inner.
  if (getifaddrs(&first) != 0) return true;
  const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> all(first, freeifaddrs);
  for (const ifaddrs* each = first; each; each = each->ifa_next)
    if (each->ifa_addr && std::ranges::equal(bytesOf(*each->ifa_addr), bytesOf(address)) &&
        !bytesOf(address).empty())
      return true;
  return false;
}

}  // namespace

bool isInnerAddress(const sockaddr& address) {
  const Bytes bytes = bytesOf(address);
  if (bytes.empty()) return true;
  // The interfaces are asked last, as that takes a call to the system; they catch a public address
  // that this machine itself has.
  return (bytes.size() == 4 ? isAmong(kInner4, bytes) : isInner6(bytes)) || isThisMachine(address);
}

}  // namespace qiro
