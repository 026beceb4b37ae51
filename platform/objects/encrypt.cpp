/*
 * Encrypts texts with a key kept in a file, decrypts them, and turns the encrypted bytes into
 * hexadecimal text and back. The bytes are a form mark, a nonce drawn for each call, and what
 * `seal` makes of the text in UTF-8. Both directions fetch the key through userKey, which has the
 * file made at first need; the hexadecimal conversions need no key.
 */
#include "platform/objects/encrypt.h"

#include <sys/random.h>

#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "platform/com/answer.h"
#include "platform/os/cipher.h"
#include "platform/os/files.h"
#include "platform/os/folders.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

// Stands before the nonce: for any use, and for one.
constexpr std::string_view kForm = "qiro1", kBoundForm = "qiro2";
// DecryptString takes the length of the mark from kForm for both forms.
static_assert(kForm.size() == kBoundForm.size());

bool fillRandom(void* bytes, std::size_t count) {
  // Fewer bytes than asked for count as a failure, so that no caller goes on with a half-filled
  // key or nonce.
  return ::getrandom(bytes, count, 0) == static_cast<ssize_t>(count);
}

// Makes the key file whole and under its name in one step, unless another process was faster.
bool makeKeyFile(const std::wstring& path) {
  CipherKey key;
  if (!CreateDirectories(configurationFolder(false)) || !fillRandom(key.data(), key.size())) return false;
  // The draft lies in the folder of the final file because a hard link cannot cross file systems.
  const std::wstring draft = GetTempFileNameW(configurationFolder(false), L"key");  // made with mode 0600
  const std::string_view bytes(reinterpret_cast<const char*>(key.data()), key.size());
  // `link` fails if the name is taken, where a rename would replace the file and with it the key
  // of the faster process. EEXIST therefore counts as success.
  const bool made = !draft.empty() && writeFileWhole(draft, bytes) &&
                    (::link(toSystemPath(draft).c_str(), toSystemPath(path).c_str()) == 0 || errno == EEXIST);
  // Removes only the draft's name; a linked key lives on under its own.
  if (!draft.empty()) DeleteFileW(draft);
  return made;
}

HRESULT userKey(CipherKey& key) {
  const std::wstring path = configurationFolder(false) + L"/secret.key";
  std::string bytes;
  if (!FileExists(path) && !makeKeyFile(path))
    return reportError(E_FAIL, L"The key for stored passwords cannot be made: " + path);
  // The key is read from the file even if it was just made, so that a process that came second
  // uses the key of the first. A file of another length is refused, not cut or padded.
  if (!readFile(path, bytes) || bytes.size() != key.size())
    return reportError(E_FAIL, L"The key for stored passwords cannot be read: " + path);
  std::memcpy(key.data(), bytes.data(), key.size());
  return S_OK;
}

HRESULT toVariant(std::string_view bytes, VARIANT* value) {
  if (!value) return E_POINTER;
  // VariantInit releases nothing, so `value` must own nothing on entry. It stays empty if the
  // array cannot be made.
  VariantInit(value);
  SAFEARRAY* const array = SafeArrayCreateVector(VT_UI1, 0, static_cast<std::uint32_t>(bytes.size()));
  if (!array) return E_OUTOFMEMORY;
  void* data = nullptr;
  SafeArrayAccessData(array, &data);
  // The data of an empty array may be null, which memcpy does not allow even for zero bytes.
  if (!bytes.empty()) std::memcpy(data, bytes.data(), bytes.size());
  SafeArrayUnaccessData(array);
  value->vt = VT_ARRAY | VT_UI1;
  value->parray = array;
  return S_OK;
}

HRESULT toBytes(const VARIANT& value, std::string& bytes) {
  // The type is tested first, because `parray` has a meaning only for arrays.
  if (value.vt != (VT_ARRAY | VT_UI1) || SafeArrayGetDim(value.parray) != 1) return E_INVALIDARG;
  std::int32_t low = 0, high = -1;
  void* data = nullptr;
  RETURN_IF_FAILED(SafeArrayGetLBound(value.parray, 1, &low));
  RETURN_IF_FAILED(SafeArrayGetUBound(value.parray, 1, &high));
  RETURN_IF_FAILED(SafeArrayAccessData(value.parray, &data));
  // Both bounds are included: 0 to 32 are 33 bytes, and an empty array from 0 to -1 gives 0.
  bytes.assign(static_cast<const char*>(data), static_cast<std::size_t>(high - low + 1));
  return SafeArrayUnaccessData(value.parray);
}

}  // namespace

HRESULT Encrypt::EncryptString(std::wstring_view text, VARIANT* encrypted, std::string_view use) {
  CipherKey key;
  CipherNonce nonce;
  RETURN_IF_FAILED(userKey(key));
  // A nonce must not repeat under the same key. With a new one the same text also gives other
  // bytes each time.
  if (!fillRandom(nonce.data(), nonce.size())) return E_FAIL;
  std::string bytes(use.empty() ? kForm : kBoundForm);
  bytes.append(reinterpret_cast<const char*>(nonce.data()), nonce.size());
  return answer([&] { return toVariant(bytes + seal(key, nonce, toUtf8(text), use), encrypted); });
}

HRESULT Encrypt::DecryptString(const VARIANT& encrypted, BSTR* text, std::string_view use) {
  if (!text) return E_POINTER;
  *text = nullptr;
  std::string bytes;
  RETURN_IF_FAILED(toBytes(encrypted, bytes));
  CipherKey key;
  CipherNonce nonce;
  const std::size_t header = kForm.size() + nonce.size();
  std::optional<std::string> clear;
  const bool isBound = bytes.starts_with(kBoundForm);
  // The length is tested before the nonce is copied and the rest cut off, as both would reach past
  // the end of shorter bytes.
  if ((isBound || bytes.starts_with(kForm)) && bytes.size() >= header) {
    RETURN_IF_FAILED(userKey(key));
    std::memcpy(nonce.data(), bytes.data() + kForm.size(), nonce.size());
    RETURN_IF_FAILED(answer([&] {
      // Bytes with the mark for any use were sealed with an empty use, so an empty one has to be
      // given here, whatever the caller named.
      clear = unseal(key, nonce, std::string_view(bytes).substr(header), isBound ? use : std::string_view());
    }));
  }
  // An unknown mark, too few bytes and a failed unsealing end here alike, with the same message.
  if (!clear) return reportError(E_FAIL, L"A stored password was not encrypted by this user, or is damaged.");
  return answerText(fromUtf8(*clear), text);
}

HRESULT Encrypt::ToString(const VARIANT& encrypted, String& text) {
  std::string bytes;
  RETURN_IF_FAILED(toBytes(encrypted, bytes));
  std::wstring digits;
  for (const char c : bytes) {
    // A plain char can be negative, and so would be the index made from it. The byte 167 gives 10
    // and 7, written as `a7`.
    const auto byte = static_cast<std::uint8_t>(c);
    digits += L"0123456789abcdef"[byte >> 4];
    digits += L"0123456789abcdef"[byte & 15];
  }
  text = digits;
  return S_OK;
}

HRESULT Encrypt::FromString(std::wstring_view text, VARIANT* encrypted) {
  std::string bytes;
  // Two digits make one byte. An even length also keeps `i + 1` inside the text.
  if (text.size() % 2) return E_INVALIDARG;
  for (std::size_t i = 0; i < text.size(); i += 2) {
    const int high = detail::hexDigit(text[i]);
    const int low = detail::hexDigit(text[i + 1]);
    if (high < 0 || low < 0) return E_INVALIDARG;
    // `a7` gives 10 * 16 + 7 = 167.
    bytes += static_cast<char>(high * 16 + low);
  }
  return toVariant(bytes, encrypted);
}

}  // namespace qiro
