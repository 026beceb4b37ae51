// The sizes of cells, and the environment settings for rasters that are written. Their texts:
//   cells "30 20", tile size "128 128", compression "JPEG 75", "LERC 0.01", "NONE",
//   pyramids "PYRAMIDS -1 BILINEAR DEFAULT 75 NO_SKIP", statistics "STATISTICS 1 1 '0;255'".
#include <algorithm>
#include <cmath>
#include <iterator>

#include "framework/values/extendedinterfaces.h"
#include "framework/values/pieces.h"
#include "framework/values/textvalue.h"
#include "framework/values/valueregistration.h"
#include "platform/gp/rastervalues.h"
#include "platform/text/stringarray.h"

namespace qiro {
namespace {

// A number as the interfaces know it, and the word that stands for it in text. The tables are
// searched in both directions, so neither a code nor a word may appear twice in one of them.
struct Keyword {
  std::int32_t code;
  const wchar_t* word;
};
// The codes have a gap between 3 and 12, so rows are found by their code and never by their
// position.
constexpr Keyword kCompressions[] = {
    {0, L"NONE"}, {1, L"LZ77"}, {2, L"JPEG"}, {3, L"JPEG2000"}, {12, L"LERC"}};
constexpr std::int32_t kLerc = 12;
constexpr Keyword kResamplings[] = {{1, L"NEAREST"}, {2, L"BILINEAR"}, {3, L"CUBIC"}};
// These codes are not those of kCompressions, although the words look alike: NONE is 3 here and 0
// there.
constexpr Keyword kPyramidCompressions[] = {{0, L"DEFAULT"}, {1, L"LZ77"}, {2, L"JPEG"}, {3, L"NONE"}};
constexpr Keyword kSkips[] = {{VARIANT_FALSE, L"NO_SKIP"}, {VARIANT_TRUE, L"SKIP_FIRST"}};

template <std::size_t kCount>
bool read(const Keyword (&words)[kCount], const String& text, std::int32_t& code) {
  // When no word fits, code is left as it was, so the caller's default survives.
  for (const Keyword& row : words) {
    if (text.CompareNoCase(row.word) == 0) return code = row.code, true;
  }
  return false;
}
template <std::size_t kCount>
String wordOf(const Keyword (&words)[kCount], std::int32_t code) {
  for (const Keyword& row : words) {
    if (row.code == code) return row.word;
  }
  // A code without a row is written as its digits, 7 as "7", which the reading side takes back for
  // stored texts.
  return std::to_wstring(code);
}

// Where a text comes from. People are held to what makes sense; what is stored comes back as it was, also a value
// that somebody has filled member by member and not to the end.
enum class From { people, store };

// Accepts a whole number only in the very form in which to_wstring writes it. "007", "+5" and
// "1.5" are refused, and so is a number too big for 32 bits, because the number written out again
// would differ from the text. The lower limit holds for people alone.
bool read(const String& text, std::int32_t least, std::int32_t& number, From from) {
  const std::int32_t value = text.AsLong();
  if (std::to_wstring(value) != text.str() || (from == From::people && value < least)) return false;
  number = value;
  return true;
}
bool read(const String& text, double& number, From from) {
  return from == From::people ? numberFrom(text, number) : storedNumberFrom(text, number);
}
// Codes without a word are stored as their numbers.
template <std::size_t kCount>
bool read(const Keyword (&words)[kCount], const String& text, std::int32_t& code, From from) {
  // A stored "7" comes back as code 7, while a person who types "7" is refused and has to use one
  // of the words.
  return read(words, text, code) || (from == From::store && read(text, 0, code, from));
}

// People can give 0 to 100, so "101" is refused, but it is read when it comes from the store.
// quality is written only after the checks have passed.
bool readQuality(const String& text, std::int32_t& quality, From from) {
  constexpr std::int32_t best = 100;
  std::int32_t value = 0;
  return read(text, 0, value, from) && (value <= best || from == From::store) && (quality = value, true);
}

// A setting whose text is its state. `parse` works on a new state, so that a text that does not fit
// changes nothing.
template <class State, class Interface>
class SettingValue : public TextValue, public Interface {
 public:
  using Interfaces = ExtendedInterfaces<TextValue, Interface>;
  using TextValue::TextValue;
  // Both bases bring these three methods. Declaring them here makes one set of them, which the
  // class made by Object<> then fills in.
  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

 protected:
  // A State needs a default constructor, texts() and take(), and take() has to understand whatever
  // texts() writes, since text is the form in which the setting is kept.
  String format() const override { return recordOf(state_.texts()); }
  bool parse(const String& text) override { return take(text, From::people); }
  bool restore(const String& text) override { return take(text, From::store); }
  template <class T, class U>
  HRESULT put(T State::*member, const U& value) {
    state_.*member = value;
    // Setting one member is enough to make the whole setting count as filled; the others keep what
    // they have, at first their defaults.
    setFilled();
    return S_OK;
  }
  template <class T, class U>
  HRESULT get(T State::*member, U* out) const {
    // The cast is for members that are held wider than the interface wants them, such as
    // skipFirst, an int32 that goes out as VARIANT_BOOL.
    return out ? (*out = static_cast<U>(state_.*member), S_OK) : E_POINTER;
  }

  State state_;

 private:
  bool take(const String& text, From from) {
    // Starts from the defaults and not from state_, so nothing of the former setting shines
    // through. "PYRAMIDS 3" set after a text with CUBIC has NEAREST again.
    State state;
    if (!state.take(textsIn(text), from)) return false;
    state_ = state;
    return true;
  }
};

struct CellSizeXY {
  double x = 0;
  double y = 0;
  std::vector<String> texts() const { return {ToString(x), ToString(y)}; }
  bool take(const std::vector<String>& texts, From from) {
    // Both sizes are needed: "30 20" gives x 30 and y 20, while "30" is refused. People have to
    // give sizes above zero, but the store may return the "0 0" of a value that was never filled.
    return texts.size() == 2 && read(texts[0], x, from) && read(texts[1], y, from) &&
           (from == From::store || (x > 0 && y > 0));
  }
};
class GPCellSizeXY final : public Object<SettingValue<CellSizeXY, IGPCellSizeXY>> {
 public:
  GPCellSizeXY() : Object(CLSID_GPCellSizeXY, L"GPCellSizeXY") {}
  HRESULT get_X(double* x) override { return get(&CellSizeXY::x, x); }
  HRESULT put_X(double x) override { return put(&CellSizeXY::x, x); }
  HRESULT get_Y(double* y) override { return get(&CellSizeXY::y, y); }
  HRESULT put_Y(double y) override { return put(&CellSizeXY::y, y); }
};

struct TileSize {
  std::int32_t width = 128;
  std::int32_t height = 128;
  std::vector<String> texts() const { return {std::to_wstring(width), std::to_wstring(height)}; }
  bool take(const std::vector<String>& texts, From from) {
    // Each side has to be at least 1 when people give it, so "128 0" is refused from them and read
    // from the store.
    return texts.size() == 2 && read(texts[0], 1, width, from) && read(texts[1], 1, height, from);
  }
};
class GPTileSize final : public Object<SettingValue<TileSize, IGPRasterGDBEnvTileSize>> {
 public:
  GPTileSize() : Object(CLSID_GPRasterTileSize, L"GPGSXGDBEnvTileSize") {}
  HRESULT get_Width(std::int32_t* width) override { return get(&TileSize::width, width); }
  HRESULT put_Width(std::int32_t width) override { return put(&TileSize::width, width); }
  HRESULT get_Height(std::int32_t* height) override { return get(&TileSize::height, height); }
  HRESULT put_Height(std::int32_t height) override { return put(&TileSize::height, height); }
};

struct Compression {
  std::int32_t kind = 1;
  std::int32_t quality = 75;
  double precision = 0.01;  // of LERC alone
  std::vector<String> texts() const {
    std::vector<String> all = {wordOf(kCompressions, kind)};
    // Only the number that belongs to the kind is written. A quality of 90 set together with LZ77
    // gives just "LZ77", and reading that text brings the default of 75 back.
    if (kind == kLerc) all.push_back(ToString(precision));
    if (kind == 2 || kind == 3) all.push_back(std::to_wstring(quality));
    return all;
  }
  // Kinds without a word stand as their number.
  bool take(const std::vector<String>& texts, From from) {
    if (texts.empty() || texts.size() > 2) return false;
    // The word is tried first, then a number. Here people may use numbers too, unlike in the
    // pyramid's words, and also for kinds that have a word: "12" is the same as "LERC".
    if (!read(kCompressions, texts[0], kind) && !read(texts[0], 0, kind, from)) return false;
    // A kind alone keeps the defaults: "JPEG" has quality 75 and "LERC" precision 0.01.
    if (texts.size() == 1) return true;
    // For any kind but LERC the second text has to be a quality, even if texts() would not write
    // one for it: "LZ77 80" is accepted.
    if (kind != kLerc) return readQuality(texts[1], quality, from);
    // Zero is a valid precision; only negative ones are refused, and only from people.
    return read(texts[1], precision, from) && (from == From::store || precision >= 0);
  }
};
class GPCompression final : public Object<SettingValue<Compression, IGPRasterGDBEnvCompression>> {
 public:
  GPCompression() : Object(CLSID_GPRasterCompression, L"GPGSXGDBEnvCompression") {}
  HRESULT get_Kind(std::int32_t* kind) override { return get(&Compression::kind, kind); }
  HRESULT put_Kind(std::int32_t kind) override { return put(&Compression::kind, kind); }
  HRESULT get_Quality(std::int32_t* quality) override { return get(&Compression::quality, quality); }
  HRESULT put_Quality(std::int32_t quality) override { return put(&Compression::quality, quality); }
  HRESULT get_Precision(double* precision) override { return get(&Compression::precision, precision); }
  HRESULT put_Precision(double precision) override { return put(&Compression::precision, precision); }
};

struct Pyramid {
  std::int32_t levels = -1;
  std::int32_t resampling = 1;
  std::int32_t compression = 0;
  std::int32_t quality = 75;
  // An int32 and not a VARIANT_BOOL, so that the keyword functions can read it by reference. It
  // holds -1 for true, as VARIANT_TRUE does.
  std::int32_t skipFirst = VARIANT_FALSE;
  // Always writes all six texts, even after NONE. A new state gives "PYRAMIDS -1 NEAREST DEFAULT
  // 75 NO_SKIP".
  std::vector<String> texts() const {
    return {
        levels == 0 ? L"NONE" : L"PYRAMIDS",       std::to_wstring(levels),  wordOf(kResamplings, resampling),
        wordOf(kPyramidCompressions, compression), std::to_wstring(quality), wordOf(kSkips, skipFirst)};
  }
  // What is left out at the end keeps its default.
  bool take(const std::vector<String>& texts, From from) {
    const std::size_t count = texts.size();
    if (count == 0 || count > 6) return false;
    const bool none = texts[0].CompareNoCase(L"NONE") == 0;
    if (!none && texts[0].CompareNoCase(L"PYRAMIDS") != 0) return false;
    // The place alone tells what a text means, so a quality cannot be given without the three
    // texts before it. Reading stops at the first text that does not fit; what was already read is
    // lost with the temporary state in SettingValue.
    const bool fits = (count < 2 || read(texts[1], -1, levels, from)) &&
                      (count < 3 || read(kResamplings, texts[2], resampling, from)) &&
                      (count < 4 || read(kPyramidCompressions, texts[3], compression, from)) &&
                      (count < 5 || readQuality(texts[4], quality, from)) &&
                      (count < 6 || read(kSkips, texts[5], skipFirst, from));
    // Has to come after the texts are read, because the second one also writes levels: "NONE 3"
    // would otherwise end up with 3 levels. The other way round, "PYRAMIDS 0" is written back with
    // NONE in front.
    if (none) levels = 0;
    return fits;
  }
};
class GPPyramid final : public Object<SettingValue<Pyramid, IGPRasterGDBEnvPyramid>> {
 public:
  GPPyramid() : Object(CLSID_GPRasterPyramid, L"GPGSXGDBEnvPyramid") {}
  HRESULT get_LevelCount(std::int32_t* count) override { return get(&Pyramid::levels, count); }
  HRESULT put_LevelCount(std::int32_t count) override { return put(&Pyramid::levels, count); }
  HRESULT get_Resampling(std::int32_t* method) override { return get(&Pyramid::resampling, method); }
  HRESULT put_Resampling(std::int32_t method) override { return put(&Pyramid::resampling, method); }
  HRESULT get_Compression(std::int32_t* kind) override { return get(&Pyramid::compression, kind); }
  HRESULT put_Compression(std::int32_t kind) override { return put(&Pyramid::compression, kind); }
  HRESULT get_Quality(std::int32_t* quality) override { return get(&Pyramid::quality, quality); }
  HRESULT put_Quality(std::int32_t quality) override { return put(&Pyramid::quality, quality); }
  HRESULT get_SkipFirst(VARIANT_BOOL* skip) override { return get(&Pyramid::skipFirst, skip); }
  HRESULT put_SkipFirst(VARIANT_BOOL skip) override { return put(&Pyramid::skipFirst, skip); }
};

struct Statistics {
  bool calculate = true;
  std::int32_t skipX = 1;
  std::int32_t skipY = 1;
  String ignored;  // "0;255"
  // Some people write "(0;255)".
  bool takeIgnored(const String& text, From from) {
    const bool inBrackets = text.StartsWith(L"(") && text.EndsWithNoCase(L")");
    // Takes off the first and the last character: "(0;255)" has 7, and the 5 from position 1 on
    // are "0;255". This is done for stored texts as well.
    ignored = inBrackets ? text.Mid(1, text.GetLength() - 2) : text;
    // People have to give whole numbers, so "0;255" passes and "0;1.5" does not. Stored texts are
    // taken unchecked.
    return from == From::store ||
           std::ranges::all_of(DelimitedList(ignored.view(), L';'), [](const String& item) {
             double number = 0;
             return numberFrom(item, number) && std::trunc(number) == number;
           });
  }
  std::vector<String> texts() const {
    std::vector<String> all = {calculate ? L"STATISTICS" : L"NONE", std::to_wstring(skipX),
                               std::to_wstring(skipY)};
    // Left out when empty, so the text then has three parts. A list such as "0;255" holds the
    // separator of records, and recordOf puts it in quotes for that reason.
    if (!ignored.IsEmpty()) all.push_back(ignored);
    return all;
  }
  bool take(const std::vector<String>& texts, From from) {
    const std::size_t count = texts.size();
    if (count == 0 || count > 4) return false;
    // Anything but STATISTICS sets this to false, and the next line then accepts NONE as the only
    // other word.
    calculate = texts[0].CompareNoCase(L"STATISTICS") == 0;
    if (!calculate && texts[0].CompareNoCase(L"NONE") != 0) return false;
    if (count == 4 && !takeIgnored(texts[3], from)) return false;
    // Both skips may be missing and then stay 1. People have to give at least 1, so "STATISTICS 10
    // 10" passes and "STATISTICS 0 10" does not.
    return (count < 2 || read(texts[1], 1, skipX, from)) && (count < 3 || read(texts[2], 1, skipY, from));
  }
};
class GPStatistics final : public Object<SettingValue<Statistics, IGPRasterStatisticsEnv>> {
 public:
  GPStatistics() : Object(CLSID_GPRasterStatisticsEnv, L"GPGSXGDBEnvStatistics") {}
  HRESULT get_Calculate(VARIANT_BOOL* calculate) override {
    // get() would not do here: its cast turns a true bool into 1, while VARIANT_TRUE is -1.
    return calculate ? (*calculate = state_.calculate ? VARIANT_TRUE : VARIANT_FALSE, S_OK) : E_POINTER;
  }
  HRESULT put_Calculate(VARIANT_BOOL calculate) override {
    // Every value but VARIANT_FALSE counts as true, so a caller that passes 1 is understood.
    return put(&Statistics::calculate, calculate != VARIANT_FALSE);
  }
  HRESULT get_SkipX(std::int32_t* cells) override { return get(&Statistics::skipX, cells); }
  HRESULT put_SkipX(std::int32_t cells) override { return put(&Statistics::skipX, cells); }
  HRESULT get_SkipY(std::int32_t* cells) override { return get(&Statistics::skipY, cells); }
  HRESULT put_SkipY(std::int32_t cells) override { return put(&Statistics::skipY, cells); }
  HRESULT get_IgnoreValues(BSTR* values) override { return answerText(state_.ignored.view(), values); }
  // Keeps the text as given; brackets are removed and numbers checked only in takeIgnored, when a
  // whole text is read.
  HRESULT put_IgnoreValues(const wchar_t* values) override { return put(&Statistics::ignored, values); }
};

// Id and name in each line have to match what the class passes to its constructor. For the four
// settings after this one the name is not that of the C++ class, so renaming a class must leave
// these strings alone.
const ValueRegistration<GPCellSizeXY> cellSize(CLSID_GPCellSizeXY, L"GPCellSizeXY");
const ValueRegistration<GPTileSize> tileSize(CLSID_GPRasterTileSize, L"GPGSXGDBEnvTileSize");
const ValueRegistration<GPCompression> compression(CLSID_GPRasterCompression, L"GPGSXGDBEnvCompression");
const ValueRegistration<GPPyramid> pyramid(CLSID_GPRasterPyramid, L"GPGSXGDBEnvPyramid");
const ValueRegistration<GPStatistics> statistics(CLSID_GPRasterStatisticsEnv, L"GPGSXGDBEnvStatistics");

}  // namespace
}  // namespace qiro
