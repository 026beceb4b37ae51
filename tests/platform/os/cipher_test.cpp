/*
 * Checks sealing against a published example, and Encrypt by sending passwords there and back. The
 * way back mirrors the way there: EncryptString and ToString make text that can be stored,
 * FromString and DecryptString read it again. Damaged text must fail in the last step. A further
 * test looks at the rights on the key file that Encrypt uses.
 */
#include "platform/os/cipher.h"

#include <gtest/gtest.h>

#include "platform/objects/encrypt.h"
#include "platform/os/files.h"
#include "platform/os/folders.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

// Takes two digits for a byte, so "d31a" gives the bytes 0xd3 and 0x1a; an odd digit at the end is
// dropped.
std::string fromHex(std::string_view digits) {
  std::string bytes;
  for (std::size_t i = 0; i + 1 < digits.size(); i += 2)
    bytes += static_cast<char>(std::stoi(std::string(digits.substr(i, 2)), nullptr, 16));
  return bytes;
}

// The example of RFC 8439, section 2.8.2.
TEST(Cipher, SealsAsPublished) {
  CipherKey key;
  for (std::size_t i = 0; i < key.size(); ++i) key[i] = static_cast<std::uint8_t>(0x80 + i);
  const CipherNonce nonce = {7, 0, 0, 0, 0x40, 0x41, 0x42, 0x43, 0x44, 0x45, 0x46, 0x47};
  const std::string text =
      "Ladies and Gentlemen of the class of '99: If I could offer you only one tip for the future, "
      "sunscreen would be it.";
  const std::string context = fromHex("50515253c0c1c2c3c4c5c6c7");
  const std::string expected = fromHex(
      "d31a8d34648e60db7b86afbc53ef7ec2a4aded51296e08fea9e2b5a736ee62d6"
      "3dbea45e8ca9671282fafb69da92728b1a71de0a9e060b2905d6a5b67ecd3b36"
      "92ddbd7f2d778b8c9803aee328091b58fab324e4fad675945585808b4831d7bc"
      "3ff4def08e4b7a9de576d26586cec64b6116"
      "1ae10b594f09e26a7e902ecbd0600691");
  // The sealed text is longer than the clear one: 114 bytes become 130, as a tag of 16 follows
  // them.
  EXPECT_EQ(seal(key, nonce, text, context), expected);
  EXPECT_EQ(unseal(key, nonce, expected, context), text);
  EXPECT_FALSE(unseal(key, nonce, expected, "other"));
}

TEST(Encrypt, GivesBackWhatItEncryptedAndNothingElse) {
  Encrypt cipher;
  for (const wchar_t* password : {L"", L"päss wörd \x1F511"}) {
    Variant encrypted;
    ASSERT_EQ(cipher.EncryptString(password, encrypted.out()), S_OK);
    String stored;
    ASSERT_EQ(cipher.ToString(encrypted, stored), S_OK);
    Variant read;
    ASSERT_EQ(cipher.FromString(stored.view(), read.out()), S_OK);
    BString clear;
    ASSERT_EQ(cipher.DecryptString(read, clear.out()), S_OK);
    EXPECT_EQ(clear, password);

    const int last = stored.GetLength() - 1;
    // Swaps the last digit for one that surely differs. The text can still be read by FromString,
    // so the damage has to be noticed in decrypting.
    stored.SetAt(last, stored.GetAt(last) == L'0' ? L'1' : L'0');
    ASSERT_EQ(cipher.FromString(stored.view(), read.out()), S_OK);
    EXPECT_LT(cipher.DecryptString(read, clear.out()), 0);
    EXPECT_TRUE(clear.IsEmpty());
  }
  EXPECT_LT(cipher.DecryptString(Variant(L"plain"), BString().out()), 0);
}

TEST(Encrypt, KeepsItsKeyFromOthers) {
  Variant encrypted;
  ASSERT_EQ(Encrypt().EncryptString(L"x", encrypted.out()), S_OK);
  const auto key = toSystemPath(configurationFolder(false) + L"/secret.key");
  EXPECT_EQ(std::filesystem::status(key).permissions(),
            std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
}

}  // namespace
}  // namespace qiro
