// ChaCha20-Poly1305 (RFC 8439): bytes that only the holder of a key can read, and that show when
// somebody has changed them.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace qiro {

using CipherKey = std::array<std::uint8_t, 32>;
using CipherNonce = std::array<std::uint8_t, 12>;  // never twice with the same key

// The encrypted bytes and, behind them, 16 bytes that vouch for them and for `context`.
std::string seal(const CipherKey& key, const CipherNonce& nonce, std::string_view text,
                 std::string_view context = {});
// Nothing for bytes that were not sealed with this key, nonce and context, or were changed.
std::optional<std::string> unseal(const CipherKey& key, const CipherNonce& nonce, std::string_view sealed,
                                  std::string_view context = {});

}  // namespace qiro
