/*
 * Finds out in which encoding a table's texts are written, from a name in words or else from a
 * language byte, and converts them to UTF-8 and back with iconv. `of` brings the name into a form
 * for iconv, and the constructor opens one converter for each direction. A name that iconv does
 * not know leaves them null, and both conversions then do without. Reading puts a replacement sign
 * for each byte it cannot use, while writing gives a whole text or nothing.
 */
#include "platform/geodatabase/files/textencoding.h"

#include <iconv.h>

#include <algorithm>
#include <cerrno>
#include <mutex>

#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

constexpr char kUtf8[] = "UTF-8";
constexpr char kWestern[] = "CP1252";

struct Language {
  std::uint8_t byte;
  int codePage;
};
// The language bytes of dBASE tables. 0x57, "Western", is left out: many write it whatever the texts are.
constexpr Language kLanguages[] = {
    {0x01, 437},  {0x02, 850},  {0x03, 1252}, {0x04, 10000}, {0x08, 865},  {0x09, 437}, {0x0A, 850},
    {0x0B, 437},  {0x0D, 437},  {0x0E, 850},  {0x0F, 437},   {0x10, 850},  {0x11, 437}, {0x12, 850},
    {0x13, 932},  {0x14, 850},  {0x15, 437},  {0x16, 850},   {0x17, 865},  {0x18, 437}, {0x19, 437},
    {0x1A, 850},  {0x1B, 437},  {0x1C, 863},  {0x1D, 850},   {0x1F, 852},  {0x22, 852}, {0x23, 852},
    {0x24, 860},  {0x25, 850},  {0x26, 866},  {0x37, 850},   {0x40, 852},  {0x4D, 936}, {0x4E, 949},
    {0x4F, 950},  {0x50, 874},  {0x58, 1252}, {0x59, 1252},  {0x64, 852},  {0x65, 866}, {0x66, 865},
    {0x67, 861},  {0x6A, 737},  {0x6B, 857},  {0x6C, 863},   {0x78, 950},  {0x79, 949}, {0x7A, 936},
    {0x7B, 932},  {0x7C, 874},  {0x7D, 1255}, {0x7E, 1256},  {0x86, 737},  {0x87, 852}, {0x88, 857},
    {0xC8, 1250}, {0xC9, 1251}, {0xCA, 1254}, {0xCB, 1253},  {0xCC, 1257},
};

std::string nameOf(int codePage) { return codePage == 10000 ? "MACINTOSH" : "CP" + std::to_string(codePage); }

// "1251", "ANSI 1251", "windows-1251", "CP-1251", "ISO 88591": the ways in which programs write one name.
std::string plainName(std::string_view cpg) {
  // One line counts, without blanks, zero bytes and quotes, in capitals. Nothing left means that
  // `of` turns to the language byte.
  std::string name;
  for (const char c : cpg.substr(0, cpg.find_first_of("\r\n")))
    if (c != ' ' && c != '\0' && c != '"') name += c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;
  if (name == "UTF8" || name == "65001") return kUtf8;
  // "ISO 88592", "8859-2", "ISO_8859-2": the number of the part stands behind, however it is joined.
  if (const std::size_t at = name.find("8859"); at != std::string::npos) {
    constexpr char kDigits[] = "0123456789";
    // In "ISO88592" the search begins behind 8859 and finds "2", which gives "ISO-8859-2".
    const std::size_t part = std::min(name.find_first_of(kDigits, at + 4), name.size());
    if (part < name.size())
      return "ISO-8859-" + name.substr(part, name.find_first_not_of(kDigits, part) - part);
  }
  for (const std::string_view before : {"ANSI", "OEM", "WINDOWS", "CP", "LDID/"}) {
    if (!name.starts_with(before)) continue;
    // Where the name ends with the prefix, this reads the zero behind the string, which
    // std::string allows. "WINDOWS-1251" gives 7 + 1 = 8, and "1251" remains.
    const std::size_t number = before.size() + (name[before.size()] == '-' || name[before.size()] == '_');
    const std::string rest = name.substr(number);
    if (rest.empty() || rest.find_first_not_of("0123456789") != std::string::npos) continue;
    // The number is a language byte, not a code page: "LDID/201" is 0xC9 and so CP1251. The empty
    // name keeps `of` from coming back here.
    if (before == "LDID/")
      return TextEncoding::of("", static_cast<std::uint8_t>(std::atoi(rest.c_str()))).name();
    name = rest;
    break;
  }
  // Other names, such as KOI8-R, go to iconv as they stand.
  if (name.empty() || name.find_first_not_of("0123456789") != std::string::npos) return name;
  return "CP" + name;
}

}  // namespace

bool isAscii(std::string_view text) {
  return std::ranges::none_of(text, [](char c) { return (c & 0x80) != 0; });
}
bool isUtf8(std::string_view text) {
  return isAscii(text) || qiro::fromUtf8(text).find(L'\uFFFD') == std::wstring::npos;
}

// Two threads may read one table.
class TextEncoding::Converter {
 public:
  // iconv_open takes the target first. Null when it does not know one of the names.
  static std::shared_ptr<Converter> make(const std::string& from, const std::string& to) {
    const iconv_t handle = ::iconv_open(to.c_str(), from.c_str());
    return handle == reinterpret_cast<iconv_t>(-1) ? nullptr : std::make_shared<Converter>(handle);
  }
  explicit Converter(iconv_t handle) : handle_(handle) {}
  ~Converter() { ::iconv_close(handle_); }
  Converter(const Converter&) = delete;
  Converter& operator=(const Converter&) = delete;

  // Stops at bytes that mean nothing; `text` then begins with them.
  std::string convert(std::string_view& text) {
    // The handle keeps a state between calls, so the lock holds for the whole text. The call below
    // resets what an earlier text, perhaps broken off, has left.
    const std::lock_guard lock(mutex_);
    ::iconv(handle_, nullptr, nullptr, nullptr, nullptr);
    std::string result;
    char* in = const_cast<char*>(text.data());  // not written to
    std::size_t inLeft = text.size();
    append(result, &in, &inLeft);
    append(result, nullptr, nullptr);  // a letter that waits for a sign upon it
    // iconv has counted down what it did not read, so the view now begins at the first such byte,
    // or is empty.
    text.remove_prefix(text.size() - inLeft);
    return result;
  }

 private:
  // In pieces: a long text may have a damaged letter every few bytes.
  void append(std::string& result, char** in, std::size_t* inLeft) {
    // Goes on while the piece was too small. Other errors end the loop, with what was converted
    // before them kept.
    for (bool isFull = true; isFull;) {
      char piece[4096];
      char* out = piece;
      std::size_t outLeft = sizeof(piece);
      isFull = ::iconv(handle_, in, inLeft, &out, &outLeft) == static_cast<std::size_t>(-1) && errno == E2BIG;
      result.append(piece, sizeof(piece) - outLeft);
    }
  }

  std::mutex mutex_;
  iconv_t handle_;
};

// A name goes before the byte, even one that iconv does not know. Where neither tells anything,
// the texts are read as Western unless they are valid UTF-8, which `open_` allows.
TextEncoding TextEncoding::of(std::string_view cpg, std::uint8_t languageByte) {
  if (std::string name = plainName(cpg); !name.empty()) return TextEncoding(std::move(name));
  for (const Language& language : kLanguages)
    if (language.byte == languageByte) return TextEncoding(nameOf(language.codePage));
  TextEncoding unnamed(kWestern);
  unnamed.open_ = true;
  return unnamed;
}

TextEncoding::TextEncoding(std::string name) : name_(std::move(name)) {
  // UTF-8 needs no converters. `fromUtf8` therefore asks for the name before it takes a null one
  // for an unknown encoding.
  if (name_ == kUtf8) return;
  reading_ = Converter::make(name_, kUtf8);
  writing_ = Converter::make(kUtf8, name_);
}

std::string TextEncoding::toUtf8(std::string_view bytes) const {
  const bool isWide = name_.starts_with("UTF-16");  // then plain letters have zero bytes beside them
  // Plain ASCII skips the converter and its lock.
  if ((isAscii(bytes) && !isWide) || ((open_ || !reading_) && isUtf8(bytes))) return std::string(bytes);
  if (!reading_) return qiro::toUtf8(qiro::fromUtf8(bytes));
  std::string text = reading_->convert(bytes);
  // Each round drops one byte, so it ends whatever the bytes are. One bad byte between "a" and "b"
  // gives "a", the sign U+FFFD and "b".
  while (!bytes.empty()) {
    text += "\xEF\xBF\xBD";
    bytes.remove_prefix(1);
    text += reading_->convert(bytes);
  }
  return text;
}

std::optional<std::string> TextEncoding::fromUtf8(std::string_view text) const {
  if (isAscii(text) || name_ == kUtf8) return std::string(text);
  if (!writing_) return {};
  std::string bytes = writing_->convert(text);
  // Something is left where a letter has no place in the encoding. The caller gets nothing rather
  // than a text cut short.
  if (!text.empty()) return {};
  return bytes;
}

}  // namespace qiro::store
