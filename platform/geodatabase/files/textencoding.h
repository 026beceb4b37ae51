// The encoding of the texts in a dBASE table: UTF-8, a code page, or one that nobody has named.
//
//   const TextEncoding encoding = TextEncoding::of(contentOfCpg, languageByte);
//   const std::string text = encoding.toUtf8(bytes);
//   if (const auto bytes = encoding.fromUtf8(text)) …   // nothing when a letter has no place in it
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace qiro::store {

class TextEncoding {
 public:
  // What stands in the .cpg file counts, then the language byte of the table's header.
  static TextEncoding of(std::string_view cpg, std::uint8_t languageByte);
  explicit TextEncoding(std::string name);

  const std::string& name() const { return name_; }
  // Tables without a name for their encoding hold texts in UTF-8 or in Western letters: reading tells
  // text by text, and before the first letter is written somebody has to decide for all.
  bool isOpen() const { return open_; }

  std::string toUtf8(std::string_view bytes) const;  // what is damaged becomes U+FFFD
  std::optional<std::string> fromUtf8(std::string_view text) const;

 private:
  class Converter;

  std::string name_;
  bool open_ = false;
  std::shared_ptr<Converter> reading_, writing_;  // null for UTF-8, and for encodings unknown here
};

bool isAscii(std::string_view text);
bool isUtf8(std::string_view text);

}  // namespace qiro::store
