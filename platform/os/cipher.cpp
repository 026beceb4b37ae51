#include "platform/os/cipher.h"

#include <bit>
#include <cstring>

namespace qiro {
namespace {

static_assert(std::endian::native == std::endian::little, "words are read as they lie in memory");

__extension__ using uint128 = unsigned __int128;

constexpr std::size_t kTagSize = 16;
using Block = std::array<std::uint8_t, 64>;
using Tag = std::array<std::uint8_t, kTagSize>;

void quarterRound(std::uint32_t& a, std::uint32_t& b, std::uint32_t& c, std::uint32_t& d) {
  a += b, d = std::rotl(d ^ a, 16);
  c += d, b = std::rotl(b ^ c, 12);
  a += b, d = std::rotl(d ^ a, 8);
  c += d, b = std::rotl(b ^ c, 7);
}

Block keyStream(const CipherKey& key, const CipherNonce& nonce, std::uint32_t counter) {
  std::array<std::uint32_t, 16> start = {0x61707865, 0x3320646e, 0x79622d32, 0x6b206574};
  std::memcpy(&start[4], key.data(), key.size());
  start[12] = counter;
  std::memcpy(&start[13], nonce.data(), nonce.size());
  auto s = start;
  for (int round = 0; round < 10; ++round) {
    for (std::size_t i = 0; i < 4; ++i) quarterRound(s[i], s[4 + i], s[8 + i], s[12 + i]);
    for (std::size_t i = 0; i < 4; ++i)
      quarterRound(s[i], s[4 + (i + 1) % 4], s[8 + (i + 2) % 4], s[12 + (i + 3) % 4]);
  }
  for (std::size_t i = 0; i < s.size(); ++i) s[i] += start[i];
  return std::bit_cast<Block>(s);
}

// Encrypts and decrypts alike.
std::string combined(const CipherKey& key, const CipherNonce& nonce, std::string_view text) {
  std::string result(text);
  Block stream{};
  for (std::size_t i = 0; i < result.size(); ++i) {
    if (i % stream.size() == 0)
      stream = keyStream(key, nonce, static_cast<std::uint32_t>(i / stream.size() + 1));
    result[i] = static_cast<char>(static_cast<std::uint8_t>(result[i]) ^ stream[i % stream.size()]);
  }
  return result;
}

// A number modulo 2^130 - 5 in three parts of 44, 44 and 42 bits, evaluated as a polynomial in r.
class Poly1305 {
 public:
  explicit Poly1305(const Block& key) {
    std::uint64_t low, high;
    std::memcpy(&low, key.data(), 8);
    std::memcpy(&high, key.data() + 8, 8);
    std::memcpy(pad_, key.data() + 16, 16);
    r_[0] = low & 0xffc0fffffff;
    r_[1] = ((low >> 44) | (high << 20)) & 0xfffffc0ffff;
    r_[2] = (high >> 24) & 0x00ffffffc0f;
  }

  // Adds bytes, filled up with zeros to whole blocks of 16.
  void add(std::string_view bytes) {
    for (std::size_t at = 0; at < bytes.size(); at += 16) {
      std::uint64_t block[2] = {};
      std::memcpy(block, bytes.data() + at, std::min<std::size_t>(16, bytes.size() - at));
      addBlock(block[0], block[1]);
    }
  }

  void addBlock(std::uint64_t low, std::uint64_t high) {
    h_[0] += low & kMask44;
    h_[1] += ((low >> 44) | (high << 20)) & kMask44;
    h_[2] += (high >> 24) | (std::uint64_t{1} << 40);
    const std::uint64_t wrapped1 = r_[1] * 20, wrapped2 = r_[2] * 20;  // 5 * 4: 132 bits fold into 130
    uint128 d0 = uint128{h_[0]} * r_[0] + uint128{h_[1]} * wrapped2 + uint128{h_[2]} * wrapped1;
    uint128 d1 = uint128{h_[0]} * r_[1] + uint128{h_[1]} * r_[0] + uint128{h_[2]} * wrapped2;
    uint128 d2 = uint128{h_[0]} * r_[2] + uint128{h_[1]} * r_[1] + uint128{h_[2]} * r_[0];
    d1 += static_cast<std::uint64_t>(d0 >> 44);
    d2 += static_cast<std::uint64_t>(d1 >> 44);
    h_[0] = (static_cast<std::uint64_t>(d0) & kMask44) + static_cast<std::uint64_t>(d2 >> 42) * 5;
    h_[1] = (static_cast<std::uint64_t>(d1) & kMask44) + (h_[0] >> 44);
    h_[2] = static_cast<std::uint64_t>(d2) & kMask42;
    h_[0] &= kMask44;
  }

  Tag finish() {
    for (int pass = 0; pass < 2; ++pass) {
      h_[2] += h_[1] >> 44, h_[1] &= kMask44;
      h_[0] += (h_[2] >> 42) * 5, h_[2] &= kMask42;
      h_[1] += h_[0] >> 44, h_[0] &= kMask44;
    }
    // h - (2^130 - 5) when that is not negative.
    std::uint64_t g0 = h_[0] + 5;
    std::uint64_t g1 = h_[1] + (g0 >> 44);
    const std::uint64_t g2 = h_[2] + (g1 >> 44);
    g0 &= kMask44, g1 &= kMask44;
    const std::uint64_t reduced = 0 - (g2 >> 42);  // all ones when h was too large
    const std::uint64_t a = (h_[0] & ~reduced) | (g0 & reduced);
    const std::uint64_t b = (h_[1] & ~reduced) | (g1 & reduced);
    const std::uint64_t c = (h_[2] & ~reduced) | (g2 & kMask42 & reduced);
    const uint128 sum =
        (uint128{(b >> 20) | (c << 24)} << 64 | (a | (b << 44))) + (uint128{pad_[1]} << 64 | pad_[0]);
    return std::bit_cast<Tag>(sum);
  }

 private:
  static constexpr std::uint64_t kMask44 = 0xfffffffffff;
  static constexpr std::uint64_t kMask42 = 0x3ffffffffff;
  std::uint64_t r_[3] = {}, h_[3] = {}, pad_[2] = {};
};

Tag tagOf(const CipherKey& key, const CipherNonce& nonce, std::string_view encrypted,
          std::string_view context) {
  Poly1305 hash(keyStream(key, nonce, 0));
  hash.add(context);
  hash.add(encrypted);
  hash.addBlock(context.size(), encrypted.size());
  return hash.finish();
}

}  // namespace

std::string seal(const CipherKey& key, const CipherNonce& nonce, std::string_view text,
                 std::string_view context) {
  std::string result = combined(key, nonce, text);
  const Tag tag = tagOf(key, nonce, result, context);
  return result.append(reinterpret_cast<const char*>(tag.data()), tag.size());
}

std::optional<std::string> unseal(const CipherKey& key, const CipherNonce& nonce, std::string_view sealed,
                                  std::string_view context) {
  if (sealed.size() < kTagSize) return std::nullopt;
  const std::string_view encrypted = sealed.substr(0, sealed.size() - kTagSize);
  const Tag tag = tagOf(key, nonce, encrypted, context);
  // All bytes are compared, so that the time taken tells nothing about the first wrong one.
  std::uint8_t difference = 0;
  for (std::size_t i = 0; i < kTagSize; ++i)
    difference |= tag[i] ^ static_cast<std::uint8_t>(sealed[encrypted.size() + i]);
  if (difference) return std::nullopt;
  return combined(key, nonce, encrypted);
}

}  // namespace qiro
