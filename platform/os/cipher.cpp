/*
 * Encrypts or decrypts one string at a time with libcrypto, and proves it by a tag. Both
 * directions take the same path through a Message: its constructor sets key and nonce and feeds
 * the context, through() turns the text, and tag() or endsWith() closes it. That order is needed
 * because the tag covers all that was fed before. A tag that does not match gives an empty answer,
 * a library call that fails throws.
 */
#include "platform/os/cipher.h"

#include <openssl/evp.h>

#include <memory>
#include <utility>

#include "platform/com/answer.h"

namespace qiro {
namespace {

constexpr int kTagSize = 16;

const std::uint8_t* bytesOf(std::string_view text) {
  return reinterpret_cast<const std::uint8_t*>(text.data());
}
std::uint8_t* bytesOf(std::string& text) { return reinterpret_cast<std::uint8_t*>(text.data()); }

// One message, encrypted or decrypted.
class Message {
 public:
  // The values go to libcrypto as they are: 0 decrypts, 1 encrypts.
  enum Direction { decrypt, encrypt };

  Message(Direction direction, const CipherKey& key, const CipherNonce& nonce, std::string_view context)
      : state_(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free) {
    int length = 0;
    require(state_ && EVP_CipherInit_ex(state_.get(), EVP_chacha20_poly1305(), nullptr, key.data(),
                                        nonce.data(), direction));
    // Without a place for output the bytes only count for the tag; they are not encrypted.
    require(EVP_CipherUpdate(state_.get(), nullptr, &length, bytesOf(context), sizeOf(context)));
  }

  std::string through(std::string_view text) {
    std::string result(text.size(), '\0');
    int length = 0;
    require(EVP_CipherUpdate(state_.get(), bytesOf(result), &length, bytesOf(text), sizeOf(text)));
    return result;
  }
  std::string tag() {
    std::string result(kTagSize, '\0');
    require(ends() && EVP_CIPHER_CTX_ctrl(state_.get(), EVP_CTRL_AEAD_GET_TAG, kTagSize, result.data()));
    return result;
  }
  bool endsWith(std::string tag) {
    require(EVP_CIPHER_CTX_ctrl(state_.get(), EVP_CTRL_AEAD_SET_TAG, kTagSize, tag.data()));
    return ends();
  }

 private:
  static void require(bool succeeded) {
    if (!succeeded) throw Failure{E_FAIL, L"This system's libcrypto has no ChaCha20-Poly1305."};
  }
  static int sizeOf(std::string_view text) {
    // libcrypto counts in int: a longer text throws here instead of being cut.
    require(std::in_range<int>(text.size()));
    return static_cast<int>(text.size());
  }
  bool ends() {
    std::uint8_t none = 0;
    int length = 0;
    return EVP_CipherFinal_ex(state_.get(), &none, &length) == 1;
  }

  std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> state_;
};

}  // namespace

std::string seal(const CipherKey& key, const CipherNonce& nonce, std::string_view text,
                 std::string_view context) {
  Message message(Message::encrypt, key, nonce, context);
  const std::string encrypted = message.through(text);
  return encrypted + message.tag();
}

std::optional<std::string> unseal(const CipherKey& key, const CipherNonce& nonce, std::string_view sealed,
                                  std::string_view context) {
  if (sealed.size() < kTagSize) return std::nullopt;
  // Of 20 sealed bytes 4 are text and 16 the tag.
  const std::size_t end = sealed.size() - kTagSize;
  Message message(Message::decrypt, key, nonce, context);
  // Not to be handed out before the tag has been compared.
  std::string text = message.through(sealed.substr(0, end));
  if (!message.endsWith(std::string(sealed.substr(end)))) return std::nullopt;
  return text;
}

}  // namespace qiro
