/*
 * Keeps rows of cells as text of fixed width in a .dbf file and reads them back. The constructor
 * turns the header into infos_ and columns_, which coding, reading and copying go by afterwards,
 * so the encoding and the sizes must be known before the columns are read. Writing passes each
 * cell through encode, which lets digitsOf, dayOf or textOf make its text; DbfRows goes the other
 * way, one row at a time, with a window of its own. Appended rows raise count_ in memory, and
 * flush brings it into the header. Changes of the fields go through copyTo, which writes another
 * file.
 */
#include "platform/geodatabase/files/dbffile.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <ctime>
#include <limits>

#include "platform/com/losses.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/datafiles/sharedfiles.h"
#include "platform/geodatabase/files/bytes.h"
#include "platform/geodatabase/files/shapefileparts.h"
#include "platform/geodatabase/store/anylength.h"
#include "platform/geodatabase/store/celldate.h"
#include "platform/geodatabase/store/cellvalue.h"
#include "platform/geodatabase/store/replacedtable.h"
#include "platform/os/draftfiles.h"
#include "platform/os/filerights.h"
#include "platform/os/files.h"
#include "platform/os/utf8.h"
#include "platform/text/numbers.h"
#include "platform/text/string.h"

namespace qiro::store {
namespace {

// The descriptors follow the header at once, so that of field n starts at 32 + 32 * n; headOfCopy
// counts on it.
constexpr std::size_t kHeader = 32, kDescriptor = 32;
constexpr std::size_t kMarkAt = 16;  // bytes that were meant for networks long gone
constexpr std::size_t kLanguageByte = 29;
constexpr char kEnd = '\x1A';  // behind the last row
// A descriptor has eleven bytes for a name, the last of them for a zero, and a single byte for the
// width of a text.
constexpr std::size_t kLongestName = 10, kWidestText = 254;
// Others take wider columns for those of real numbers. Nearly all whole ones have room, and columns grow.
constexpr std::size_t kUsualWhole = 18, kWidestWhole = 20;
// Four bytes of a field's descriptor mean nothing to others: there stand two letters, our type and the
// length of a text, which the column's width does not tell exactly.
constexpr char kOurs[] = {'q', 'i'};

// How a new column lies in a row. DbfFile::Column tells the same of columns that were read from a
// file.
struct Form {
  char type;
  std::size_t width;
  std::size_t decimals = 0;
};

std::int32_t lettersOf(const FieldInfo& field) { return isMeasured(field) ? field.precision : field.length; }

// Nearly all letters take three bytes or less. A text that came from such a table says how many it had there
// (readColumns): its copies do not grow.
std::size_t widthOfText(const FieldInfo& field) {
  // A field without a length promises nothing about its texts, so it gets all the room there is.
  if (field.length <= 0) return kWidestText;
  const auto length = static_cast<std::size_t>(lettersOf(field));
  // A text of 20 letters gets 60 bytes, one of 100 gets 254 instead of 300. One read from a UTF-8
  // table with a column of 50 bytes has 50 as its precision too, and gets 50 again instead of 150.
  const bool isKnown = field.precision >= field.length;
  return std::min(kWidestText, isKnown ? static_cast<std::size_t>(field.precision) : length * 3);
}

// Chooses the column for a field. It throws for types without one, and create and copyTo come here
// before they make their file, so a refused field leaves none behind.
Form formOf(const FieldInfo& field) {
  switch (field.type) {
    case qiroFieldTypeSmallInteger:
      // The sign counts as well: -32768 takes 6 characters, and -2147483648 takes 11 below.
      return {'N', 6};
    case qiroFieldTypeInteger:
    case qiroFieldTypeOID:
      return {'N', 11};
    case qiroFieldTypeSingle:
      // Room for the shortest exact form of each float: a sign, 9 digits, a point and an exponent
      // such as e-38 make 15. For a double it is 1 + 17 + 1 + 5 = 24.
      return {'N', 15, 6};
    case qiroFieldTypeDouble:
      // Columns of whole numbers that are too long for an integer stay what they are.
      if (field.scale == 0 && field.precision > 9 && field.precision <= static_cast<int>(kWidestWhole))
        return {'N', std::min(static_cast<std::size_t>(field.precision), kUsualWhole)};
      // The longest whole number of 64 bits, -9223372036854775808, needs 20 characters.
      // isTooNarrow finds the values that need more than these 18.
      if (field.column == ColumnKind::bigInteger) return {'N', kUsualWhole};
      return {'N', 24, 15};
    case qiroFieldTypeDate:
      return {'D', 8};
    case qiroFieldTypeGUID:
    case qiroFieldTypeGlobalID:
      return {'C', 38};
    case qiroFieldTypeString:
      return {'C', widthOfText(field)};
    default:
      throw Failure{E_INVALIDARG, L"A dBASE table cannot keep the field '" + field.name + L"'."};
  }
}

}  // namespace

// A caller can ask this first and leave such a field out, instead of meeting the Failure of
// formOf.
bool DbfFile::takes(const FieldInfo& field) {
  return field.type != qiroFieldTypeBlob && field.type != qiroFieldTypeRaster &&
         field.type != qiroFieldTypeXML;
}

bool DbfFile::cutsTexts(const FieldInfo& field) {
  return field.type == qiroFieldTypeString && field.length >= static_cast<std::int32_t>(kWidestText);
}

namespace {

// Guesses the type from the column alone. Four digits always fit 16 bits and nine fit 32, but
// 99999 and 9999999999 would not, so wider columns move up one type. Our own SmallInteger, 6 wide,
// comes out as an Integer here, until readColumns takes the type from the descriptor.
qiroFieldType typeOf(char type, std::size_t width, std::size_t decimals) {
  if (type == 'D') return qiroFieldTypeDate;
  if (type == 'L') return qiroFieldTypeSmallInteger;
  if (type != 'N' && type != 'F') return qiroFieldTypeString;
  if (type == 'F' || decimals > 0 || width > 9) return qiroFieldTypeDouble;
  return width <= 4 ? qiroFieldTypeSmallInteger : qiroFieldTypeInteger;
}

// Blanks fill up texts at their end and numbers in front; those in front of a text are its own.
std::string_view trimmed(std::string_view text, bool inFront) {
  while (!text.empty() && (text.back() == ' ' || text.back() == '\0')) text.remove_suffix(1);
  while (inFront && !text.empty() && text.front() == ' ') text.remove_prefix(1);
  // Blanks alone come out empty, which DbfRows::cell takes for a missing value or an empty text.
  return text;
}

TextEncoding encodingOf(const std::wstring& base, std::uint8_t languageByte) {
  return TextEncoding::of(readOwnText(partOf(base, L".dbf"), partOf(base, L".cpg")), languageByte);
}

// What ".cpg" is to say of a new table. Where it tells the letters of a table of texts it goes on saying that. One that has come
// with an older shapefile says nothing of the new rows, which may have any letters.
std::string lettersFor(const std::wstring& base) {
  const std::filesystem::path rows = DraftFiles::placeOf(toUtf8(base + L".dbf")),
                              file = std::filesystem::path(rows).replace_extension(".cpg");
  const auto isPartThere = [&](const char* ending) {
    return std::filesystem::exists(std::filesystem::path(rows).replace_extension(ending));
  };
  // A .cpg beside an older .dbf or .shp belongs to those, and is not asked.
  const bool isNew = !isPartThere(".dbf") && !isPartThere(".shp");
  const bool stays = isNew && (isReadByOthers(rows, file) || leftToNobody(rows, {file.filename()}).empty());
  const std::string told =
      stays ? readOwnText(fromUtf8(rows.string()), fromUtf8(file.string())) : std::string();
  // An empty text ends as UTF-8 too, so create has a name to write in any case.
  return told.empty() ? "UTF-8" : told;
}

// Names of ten bytes, each once.
std::vector<std::string> shortNames(const std::vector<FieldInfo>& fields) {
  std::vector<std::string> names;
  for (const FieldInfo& field : fields) {
    std::string name = toUtf8(beginningOf(field.name, kLongestName));
    const auto isTaken = [&](const std::string& wanted) {
      return std::ranges::any_of(
          names, [&](const std::string& other) { return equalNoCase(fromUtf8(other), fromUtf8(wanted)); });
    };
    // Names that differ only in case count as the same. After POPULATION_A has become POPULATION,
    // POPULATION_B is shortened to the same ten letters, and then to POPULATI_1. Earlier fields
    // keep their names, which is why headOfCopy puts a new field last and takes only the last
    // name.
    for (int number = 1; isTaken(name); ++number) {
      const std::string ending = "_" + std::to_string(number);
      name = toUtf8(beginningOf(field.name, kLongestName - ending.size())) + ending;
    }
    names.push_back(name);
  }
  return names;
}

std::string encodedName(const std::string& name, const TextEncoding& encoding) {
  if (const auto bytes = encoding.fromUtf8(name)) return *bytes;
  throw Failure{E_INVALIDARG, L"The field name '" + fromUtf8(name) +
                                  L"' has letters that the table cannot keep: it is in the encoding " +
                                  fromUtf8(encoding.name()) + L"."};
}

// Bytes 0 to 10 hold the name, 11 the type, 12 to 15 what is ours, 16 the width and 17 the
// decimals; the rest is zero. readColumns reads the same places, so both must change together.
std::string descriptorOf(const FieldInfo& field, std::string name) {
  const Form form = formOf(field);
  name.resize(11, '\0');
  name += form.type;
  name.append(kOurs, 2);
  // One more than the type, so that 0 can mean that none is told; readColumns takes it off again.
  name += static_cast<char>(field.type + 1);
  // A length beyond 254 is told as 254, and one below 0 as 0, which readColumns takes for not
  // told.
  name += static_cast<char>(std::clamp(lettersOf(field), 0, static_cast<std::int32_t>(kWidestText)));
  name += static_cast<char>(form.width);
  name += static_cast<char>(form.decimals);
  name.resize(kDescriptor, '\0');
  return name;
}

// std::to_chars knows no locale, so the decimal sign is a point everywhere. Without further
// arguments it gives the fewest digits that read back as the same number.
template <class Number, class... How>
std::string digits(Number number, How... how) {
  char text[512];  // the longest number without an exponent has 309 digits before its decimals
  return {text, std::to_chars(text, std::end(text), number, how...).ptr};
}

// All digits where the column has room for them, as many decimals as it takes otherwise.
std::string roundedDigits(double number, bool single, std::size_t width, std::size_t decimals, bool ours) {
  // A float is written with its own shortest digits: as a double, 0.1f would become
  // 0.10000000149011612.
  const std::string exact = single ? digits(static_cast<float>(number)) : digits(number);
  const std::size_t point = exact.find('.');
  const bool plain = exact.find('e') == std::string::npos &&
                     (point == std::string::npos || exact.size() - point - 1 <= decimals);
  // Our own columns may hold an exponent or more decimals than they declare. Those of other
  // programs get the exact digits only in plain notation and within their decimals.
  if (exact.size() <= width && (ours || plain)) return exact;
  // Tries the declared decimals first and then fewer, down to none. 1234.56789 in a column of
  // width 7 with 3 decimals would be 1234.568, which has 8 characters, and so becomes 1234.57.
  for (std::size_t kept = decimals + 1; kept-- > 0;) {
    std::string rounded = digits(number, std::chars_format::fixed, static_cast<int>(kept));
    if (rounded.size() <= width) return rounded;
  }
  // Too long even without decimals. The text goes back as it is: encode refuses it by its size,
  // and isTooNarrow measures it.
  return exact;
}

// A third has no end in any column.
bool isRounded(double number, double written) {
  // Relative to the number: a third cut to 15 decimals is off by about 3e-16, below the limit of
  // 3e-15, and does not count. Cut to 3 decimals it does.
  constexpr double kBehindDigits = 1e-14;
  return std::fabs(written - number) > std::fabs(number) * kBehindDigits;
}

// Gives the eight digits of year, month and day, or nothing, which leaves the column blank. A cell
// that is no text is unreadable here too.
std::string dayOf(const Cell& cell, const FieldInfo& field) {
  const auto date = cell.kind == Cell::Kind::text ? parseDate(cell.data) : std::nullopt;
  if (!date) {
    Losses::count(field.name, L"unreadable as a date, and left empty");
    return {};
  }
  std::string text = formatDate(*date);
  if (hasTimeOfDay(text)) Losses::count(field.name, L"written without the time of day");
  // The first ten characters are the day with its two hyphens; without them eight are left, the
  // width of the column.
  text.resize(10);
  std::erase(text, '-');
  return text;
}

Failure doesNotFit(const FieldInfo& field) {
  return {E_INVALIDARG, L"A value is too long for the field '" + field.name + L"' of a dBASE table."};
}

}  // namespace

void DbfFile::create(const std::wstring& base, const std::vector<FieldInfo>& fields) {
  const std::vector<std::string> names = shortNames(fields);
  const std::string letters = lettersFor(base);
  const TextEncoding encoding = TextEncoding::of(letters, 0);
  std::string descriptors;
  // The first byte of a row is its mark: a blank, or an asterisk for a deleted one.
  std::size_t rowSize = 1;
  for (std::size_t i = 0; i < fields.size(); ++i) {
    descriptors += descriptorOf(fields[i], encodedName(names[i], encoding));
    rowSize += formOf(fields[i]).width;
  }
  constexpr std::size_t kMost = std::numeric_limits<std::uint16_t>::max();
  // Both sizes stand in 16 bits of the header. 2046 fields make 32 + 65472 + 1 = 65505 bytes, one
  // more would make 65537.
  if (rowSize > kMost || kHeader + descriptors.size() + 1 > kMost)
    throw Failure{
        E_INVALIDARG,
        String::formatted(L"A dBASE table cannot keep %d fields with %d bytes together: "
                          L"the most are 2046 with 65535. Leave some out, or choose a "
                          L"place in a geodatabase.",
                          static_cast<std::int32_t>(fields.size()), static_cast<std::int32_t>(rowSize))
            .str()};
  const std::time_t now = std::time(nullptr);
  std::tm today = {};
  gmtime_r(&now, &today);
  // tm_year counts from 1900 and has to fit one byte; tm_mon starts at 0, the month in the file at
  // 1.
  std::string head{'\x03', static_cast<char>(today.tm_year % 256), static_cast<char>(today.tm_mon + 1),
                   static_cast<char>(today.tm_mday)};
  appendLittle(head, std::uint32_t{0});
  appendLittle(head, static_cast<std::uint16_t>(kHeader + descriptors.size() + 1));
  appendLittle(head, static_cast<std::uint16_t>(rowSize));
  // The zeros also mean that the table has no mark yet and that the language byte names nothing.
  head.resize(kHeader, '\0');
  // The carriage return ends the descriptors and is the 1 in the header's size. The end byte
  // follows at once, as there are no rows.
  RandomFile(base + L".dbf", RandomFile::Mode::create).write(0, head + descriptors + '\r' + kEnd);
  writeFileBeside(toUtf8(base + L".dbf"), toUtf8(base + L".cpg"), letters);
}

DbfFile::DbfFile(const std::wstring& base, RandomFile::Mode mode)
    : base_(base), file_(partOf(base, L".dbf"), mode), window_(file_), encoding_("UTF-8") {
  const std::string head(window_.read(0, kHeader));
  count_ = littleAt<std::uint32_t>(head, 4);
  headerSize_ = littleAt<std::uint16_t>(head, 8);
  rowSize_ = littleAt<std::uint16_t>(head, 10);
  languageByte_ = static_cast<std::uint8_t>(head[kLanguageByte]);
  encoding_ = encodingOf(base, languageByte_);
  // Stands before the subtraction below, which would wrap around for a header shorter than 32
  // bytes.
  if (headerSize_ < kHeader + 1 || rowSize_ < 1)
    throw Failure{E_FAIL, L"'" + file_.path() + L"' is no dBASE table."};
  descriptors_ = window_.read(kHeader, headerSize_ - kHeader);
  readColumns(descriptors_);
  // offsetOf(count_) is the end of the last row. A file that stops right there, without the end
  // byte, is accepted.
  if (offsetOf(count_) > file_.size()) {
    throw Failure{E_FAIL, String::formatted(L"'%s' is incomplete: it promises %d rows and ends before.",
                                            file_.path(), static_cast<std::int32_t>(count_))
                              .str()};
  }
}

bool DbfFile::isInPlace() const {
  // A window of its own, as window_ may still hold bytes from before another program wrote.
  FileWindow window(file_);
  return file_.isAt(partOf(base_, L".dbf")) && hasFields(window);
}

std::vector<std::string> DbfFile::sample(std::uint32_t number) const {
  // Measured by the file and not by count_: the row has to be there with its last byte. Its texts
  // come raw, with their blanks, and those of deleted rows as well.
  if (offsetOf(number + 1) > file_.size()) return {};
  FileWindow window(file_);
  const std::string_view row = window.read(offsetOf(number), rowSize_);
  std::vector<std::string> texts;
  for (const Column& column : columns_) texts.emplace_back(row.substr(column.start, column.width));
  return texts;
}

std::uint64_t DbfFile::mark() const {
  FileWindow window(file_);
  return littleAt<std::uint64_t>(window.read(0, kHeader), kMarkAt);
}

void DbfFile::putMark(std::uint64_t mark) {
  std::string bytes;
  appendLittle(bytes, mark);
  file_.write(kMarkAt, bytes);
}

// Compares only what describes the fields. The count, the day and the mark in the header may
// change without making it another table.
bool DbfFile::hasFields(FileWindow& window) const {
  if (file_.size() < headerSize_) return false;
  const std::string_view head = window.read(0, headerSize_);
  return littleAt<std::uint16_t>(head, 8) == headerSize_ && littleAt<std::uint16_t>(head, 10) == rowSize_ &&
         head.substr(kHeader) == descriptors_;
}

void DbfFile::readColumns(std::string_view descriptors) {
  // Behind the mark of the row. Columns follow each other without gaps, so each start is the sum
  // of the widths before it.
  std::size_t start = 1;
  for (std::size_t at = 0; at + kDescriptor <= descriptors.size() && descriptors[at] != '\r';
       at += kDescriptor) {
    const std::string_view one = descriptors.substr(at, kDescriptor);
    // Widths pass through unsigned char, for those over 127 would be negative where char is
    // signed.
    Column column{one[11], one[12] == kOurs[0] && one[13] == kOurs[1], start,
                  static_cast<unsigned char>(one[16]), static_cast<unsigned char>(one[17])};
    // Long texts keep the upper part of their width where numbers have their decimals.
    if (column.type == 'C' && !column.ours) column.width += std::exchange(column.decimals, 0) << 8;
    start += column.width;
    // With this check every column lies within the row, which sample, encode and DbfRows::cell
    // rely on when they take their parts of it.
    if (start > rowSize_)
      throw Failure{E_FAIL, L"'" + file_.path() + L"' is damaged: its fields are longer than a row."};

    FieldInfo info;
    info.name = fromUtf8(encoding_.toUtf8(one.substr(0, std::min<std::size_t>(11, one.find('\0')))));
    info.type = typeOf(column.type, column.width, column.decimals);
    info.length = static_cast<std::int32_t>(info.type == qiroFieldTypeString ? column.width : 0);
    // The type is taken only within the known range, since these bytes come from a file. The
    // length is then one of letters: 20, say, for a column of 60 bytes.
    if (column.ours && one[14] > 0 && one[14] <= qiroFieldTypeXML + 1) {
      info.type = static_cast<qiroFieldType>(one[14] - 1);
      if (one[15] != 0) info.length = static_cast<unsigned char>(one[15]);
    }
    if (info.type == qiroFieldTypeString && encoding_.name() == "UTF-8")
      info.precision = static_cast<std::int32_t>(column.width);
    if (column.type == 'N' || column.type == 'F') {
      info.precision = static_cast<std::int32_t>(column.width);
      info.scale = static_cast<std::int32_t>(column.decimals);
      // Real numbers without decimals are whole ones too long for 32 bits. Only columns known as
      // such can grow.
      if (info.type == qiroFieldTypeDouble && column.decimals == 0) info.column = ColumnKind::bigInteger;
    }
    infos_.push_back(std::move(info));
    columns_.push_back(column);
  }
}

// Nobody has named the encoding, and a text with other letters than ASCII is to be written: the first one
// that is there decides, or the header, and then it is named for all programs.
void DbfFile::decideEncoding() {
  constexpr std::uint8_t kWestern = 0x57;
  std::optional<bool> utf8;
  // Deleted rows are asked too. The text that led here is not in the file yet, as rows are written
  // after all their cells are encoded.
  for (std::uint32_t row = 0; row < count_ && !utf8; ++row) {
    const std::string_view bytes = window_.read(offsetOf(row), rowSize_);
    for (std::size_t i = 0; i < columns_.size() && !utf8; ++i) {
      const std::string_view text = bytes.substr(columns_[i].start, columns_[i].width);
      if (columns_[i].type == 'C' && !isAscii(text)) utf8 = isUtf8(trimmed(text, false));
    }
  }
  // If all texts are ASCII, the language byte decides: CP1252 for kWestern, UTF-8 for any other.
  encoding_ = TextEncoding(utf8.value_or(languageByte_ != kWestern) ? "UTF-8" : "CP1252");
  writeFileBeside(toSystemPath(partOf(base_, L".dbf")), toSystemPath(partOf(base_, L".cpg")),
                  encoding_.name() == "UTF-8" ? "UTF-8" : "1252");
}

std::string DbfFile::encodedText(std::string_view text, std::size_t field) {
  // ASCII goes in as it is and leaves an open encoding open, so a table with nothing else never
  // gets a .cpg from here.
  if (isAscii(text)) return std::string(text);
  if (encoding_.isOpen()) decideEncoding();
  if (auto bytes = encoding_.fromUtf8(text)) return *bytes;
  throw Failure{E_INVALIDARG, L"The field '" + infos_[field].name +
                                  L"' cannot keep all letters of a text: its table is in the encoding " +
                                  fromUtf8(encoding_.name()) + L"."};
}

// What the format cannot hold is counted, for copies tell it.
void DbfFile::encode(const Cell& cell, std::size_t field, char* place) {
  const Column& column = columns_[field];
  const FieldInfo& info = infos_[field];
  // Blanks first: they are the whole of a missing value and the filling around a shorter one. The
  // place must have room for the width of the column.
  std::fill_n(place, column.width, ' ');
  if (cell.isNull()) return;
  std::string text;
  switch (column.type) {
    case 'L':
      *place = cell.kind == Cell::Kind::integer && cell.integer == 0 ? 'F' : 'T';
      return;
    case 'N':
    case 'F':
      text = digitsOf(cell, field);
      break;
    case 'D':
      text = dayOf(cell, info);
      break;
    default:
      text = cell.kind == Cell::Kind::text ? textOf(cell.data, field) : digitsOf(cell, field);
  }
  // Numbers are not cut, nor texts in columns narrower than 254 bytes. The throw comes before
  // anything is in the file.
  if (text.size() > column.width) throw doesNotFit(info);
  // Numbers end at the right edge, even in a column of texts: 42 in a width of 6 has four blanks
  // in front.
  const bool toTheRight = column.type == 'N' || column.type == 'F' || cell.kind != Cell::Kind::text;
  std::ranges::copy(text, toTheRight ? place + column.width - text.size() : place);
}

bool DbfFile::isTooNarrow(std::size_t field, const Cell& cell) const {
  const Column& column = columns_[field];
  if (!column.ours || infos_[field].column != ColumnKind::bigInteger || column.width >= kWidestWhole ||
      cell.isNull())
    return false;
  // digitsOf counts losses, and the same value passes through it again when it is written; counted
  // here as well, it would be told twice.
  const Losses::Unheard untilItIsWritten;
  const std::size_t size = digitsOf(cell, field).size();
  // 1234567890123456789 has 19 digits and asks for a wider column than 18. What is longer than 20
  // would not fit after growing either.
  return size > column.width && size <= kWidestWhole;
}

// Empty for what is no number: other programs put texts into columns of numbers.
std::string DbfFile::digitsOf(const Cell& cell, std::size_t field) const {
  // Whole numbers skip the way through a double, which holds only those up to 2^53 exactly.
  if (cell.kind == Cell::Kind::integer) return digits(cell.integer);
  const Column& column = columns_[field];
  const FieldInfo& info = infos_[field];
  const auto number = cell.kind == Cell::Kind::real ? std::optional(cell.real) : numberIn(cell.data);
  if (!number || !std::isfinite(*number)) {
    Losses::count(info.name,
                  number ? L"infinite, and left empty" : L"unreadable as a number, and left empty");
    return {};
  }
  // Other programs keep more digits in columns of 32 bits.
  const bool isSingle = info.type == qiroFieldTypeSingle && fitsSingle(*number);
  const std::string text = roundedDigits(*number, isSingle, column.width, column.decimals, column.ours);
  // What becomes of whole numbers a cursor tells itself.
  const bool isTold = info.column == ColumnKind::bigInteger ? Losses::areHeard() : Losses::areCounted();
  // A float's short digits would nearly always count as rounded: 0.1 differs from the double of
  // 0.1f by more than the limit. The comparison is left out when nobody wants to know.
  if (isTold && !isSingle && isRounded(*number, numberIn(text).value_or(0)))
    Losses::count(info.name, L"rounded");
  return text;
}

std::string DbfFile::textOf(std::string_view value, std::size_t field) {
  const std::wstring& name = infos_[field].name;
  if (value.empty()) Losses::count(name, L"stored as missing, as dBASE tables know no empty texts");
  if (value.ends_with(' ')) Losses::count(name, L"written without the blanks at the end");
  // A text too long for a narrower column goes back whole, and encode throws for it.
  std::string text = encodedText(value, field);
  // No dBASE table holds longer texts than this: they end with the last letter that has room.
  if (columns_[field].width != kWidestText || text.size() <= kWidestText) return text;
  Losses::count(name, L"cut to 254 bytes");
  // No letter takes less than one byte, so more than 254 of them cannot fit.
  std::wstring letters = fromUtf8(value).substr(0, kWidestText);
  // Takes off a quarter of the excess, rounded up: as a letter has at most four bytes, this never
  // removes too many. 254 letters of three bytes shrink to 127, 95, 87, 85 and then 84, which take
  // 252 bytes.
  while ((text = encodedText(toUtf8(letters), field)).size() > kWidestText)
    letters.resize(letters.size() - (text.size() - kWidestText + 3) / 4);
  return text;
}

// Needs one cell for each column, in their order. The blank in front says that the row is not
// deleted.
void DbfFile::append(std::span<const Cell> cells) {
  std::string row(rowSize_, ' ');
  for (std::size_t i = 0; i < columns_.size(); ++i) encode(cells[i], i, row.data() + columns_[i].start);
  append(std::move(row));
}
void DbfFile::appendDeleted() {
  std::string row(rowSize_, ' ');
  row.front() = '*';
  append(std::move(row));
}

void DbfFile::append(std::string row) {
  row += kEnd;  // so that flush needs no more room
  try {
    file_.write(offsetOf(count_), row);
  } catch (...) {
    endBehindRows();  // half a row may be there
    throw;
  }
  // Only a row that is written whole counts. The next one then starts at offsetOf(count_), over
  // the end byte of this one.
  ++count_;
  changed_ = true;
}

void DbfFile::replace(std::uint32_t row, std::span<const std::size_t> fields, std::span<const Cell> cells) {
  // Works on a copy of the row and writes it once, after all cells are encoded; a value that
  // throws leaves the file as it was.
  std::string bytes(window_.read(offsetOf(row), rowSize_));
  for (std::size_t i = 0; i < fields.size(); ++i)
    encode(cells[i], fields[i], bytes.data() + columns_[fields[i]].start);
  file_.write(offsetOf(row), bytes);
}

// Only the mark changes. The fields keep their bytes, so bringBack returns the row as it was.
void DbfFile::markDeleted(std::uint32_t row) { file_.write(offsetOf(row), "*"); }
void DbfFile::bringBack(std::uint32_t row) { file_.write(offsetOf(row), " "); }

void DbfFile::flush() {
  if (changed_) writeCount();
  // Only after the count is written: if that throws, the next flush tries again.
  changed_ = false;
}

void DbfFile::writeCount() {
  std::string count;
  appendLittle(count, count_);
  file_.write(4, count);
}

void DbfFile::refresh() {
  // The window must forget first, or the comparison and the count would come from bytes read
  // earlier. count_ is then what the header says, so rows appended here need a flush before.
  window_.forget();
  if (!hasFields(window_)) refuseReplaced(file_.path());
  count_ = littleAt<std::uint32_t>(window_.read(4, 4), 0);
}

void DbfFile::cutBack(std::uint32_t count) {
  count_ = count;
  changed_ = false;
  // The header first, then the end of the file: in the other order, a failure between them would
  // leave a header that promises missing rows, which the constructor refuses.
  writeCount();
  endBehindRows();
}

void DbfFile::endBehindRows() {
  const std::uint64_t end = offsetOf(count_);
  // Nothing lies behind the rows, not even an end byte, so there is nothing to cut.
  if (file_.size() <= end) return;
  file_.write(end, {&kEnd, 1});
  file_.cut(end + 1);
}

// The same for every row.
struct DbfFile::RowChange {
  // A copied row is made of four pieces: what stands before cutStart, the room, what follows the
  // cut part, and what is added.
  std::size_t cutStart, cutWidth = 0;
  std::string room = {};   // in place of that
  std::string added = {};  // behind all fields
};

// Builds the header of the copy and notes in the row how each row changes. The new descriptor goes
// in before one is erased, while the places of columns_ still hold. Dropping and widening share
// cutStart, so one call must not ask for both.
std::string DbfFile::headOfCopy(const Changes& changes, RowChange& row) {
  std::string head(window_.read(0, headerSize_));
  // Without the deleted rows the others move up to new numbers, and the mark would no longer be
  // true.
  if (changes.withoutDeleted) head.replace(kMarkAt, sizeof(std::uint64_t), sizeof(std::uint64_t), '\0');
  if (changes.added) {
    std::vector<FieldInfo> fields = infos_;
    fields.push_back(*changes.added);
    head.insert(kHeader + columns_.size() * kDescriptor,
                descriptorOf(*changes.added, encodedName(shortNames(fields).back(), encoding_)));
    row.added.assign(formOf(*changes.added).width, ' ');
  }
  if (changes.dropped) {
    head.erase(kHeader + *changes.dropped * kDescriptor, kDescriptor);
    row.cutStart = columns_[*changes.dropped].start;
    row.cutWidth = columns_[*changes.dropped].width;
  }
  if (changes.widened) {
    constexpr std::size_t kWidthAt = 16;
    const Column& column = columns_[*changes.widened];
    head[kHeader + *changes.widened * kDescriptor + kWidthAt] = static_cast<char>(kWidestWhole);
    // From 18 to 20 this is two blanks. The column must be narrower than 20, or the subtraction
    // wraps around.
    row.room.assign(kWidestWhole - column.width, ' ');  // in front of the numbers
    row.cutStart = column.start;
  }
  const std::size_t rowSize = rowSize_ - row.cutWidth + row.room.size() + row.added.size();
  // Checked before the sizes are cut down to 16 bits below.
  if (head.size() > 0xFFFF || rowSize > 0xFFFF)
    throw Failure{E_INVALIDARG, L"'" + file_.path() + L"' has no room for another field."};
  std::string sizes;
  appendLittle(sizes, static_cast<std::uint16_t>(head.size()));
  appendLittle(sizes, static_cast<std::uint16_t>(rowSize));
  return head.replace(8, sizes.size(), sizes);
}

// Writes the .dbf alone and copies texts as bytes, so the copy has to be read in the same encoding
// as this table.
void DbfFile::copyTo(const std::wstring& base, const Changes& changes) {
  constexpr std::size_t kBlock = 1 << 18;
  // Starting at the end of the row with no width, the cut takes nothing unless headOfCopy moves
  // it.
  RowChange change{.cutStart = rowSize_};
  // The header goes out with the first block, so the rows need no offset of their own.
  std::string block = headOfCopy(changes, change);
  RandomFile target(base + L".dbf", RandomFile::Mode::create);
  std::uint64_t written = 0;
  std::uint32_t kept = 0;
  for (std::uint32_t number = 0; number < count_; ++number) {
    const std::string_view row = window_.read(offsetOf(number), rowSize_);
    if (changes.withoutDeleted && row[0] == '*') continue;
    block.append(row.substr(0, change.cutStart)).append(change.room);
    block.append(row.substr(change.cutStart + change.cutWidth)).append(change.added);
    ++kept;
    if (block.size() < kBlock) continue;
    target.write(written, block);
    written += block.size();
    block.clear();
  }
  target.write(written, block + kEnd);
  std::string count;
  appendLittle(count, kept);
  // How many rows stay is known only now; until here the copy has the count of the old header.
  target.write(4, count);
}

// Columns and fields are read from the table itself, which must outlive this reader. The encoding
// is a copy of the present one, and a later decideEncoding does not reach it.
DbfRows::DbfRows(const DbfFile& table)
    : table_(table), window_(table.file_), encoding_(table.encoding_), decoded_(table.columns_.size()) {}

bool DbfRows::go(std::uint32_t row) {
  // A copy of the row, so that it does not depend on what the window holds later.
  row_ = window_.read(table_.offsetOf(row), table_.rowSize_);
  return row_[0] != '*';
}

Cell DbfRows::cell(std::size_t field) {
  const DbfFile::Column& column = table_.columns_[field];
  const FieldInfo& info = table_.infos_[field];
  std::string_view text =
      trimmed(std::string_view(row_).substr(column.start, column.width), column.type != 'C');
  // Blanks are a missing value, except in a text field that may not be null: there they are an
  // empty text.
  if (text.empty())
    return column.type == 'C' && info.type == qiroFieldTypeString && !info.nullable ? Cell::text("") : Cell{};
  switch (column.type) {
    case 'D':
      if (text == "00000000") return {};
      // Puts the hyphens of year-month-day into eight digits, behind the fourth and then at the
      // seventh place. The minimum keeps the insertion inside a shorter text, which is refused
      // below for its size.
      decoded_[field] = std::string(text).insert(std::min<std::size_t>(text.size(), 4), "-");
      decoded_[field].insert(std::min<std::size_t>(decoded_[field].size(), 7), "-");
      if (text.size() == 8 && parseDate(decoded_[field])) return Cell::text(decoded_[field]);
      Losses::count(info.name, L"unreadable as a date, and left empty");
      return {};
    case 'L':
      // A question mark is a value that nobody has set; letters other than T and Y, and digits
      // other than 1, mean false.
      return text == "?" ? Cell{} : Cell::of(std::int64_t{text.find_first_of("TtYy1") == 0});
    case 'N':
    case 'F':
      return numberOf(text, info);
    case 'C':
      text = text.substr(0, text.find('\0'));  // some programs leave remains behind the end
      if (isAscii(text)) return Cell::text(text);
      decoded_[field] = encoding_.toUtf8(text);
      if (Losses::areHeard() && !isUtf8(decoded_[field]))
        Losses::count(info.name, L"not in an encoding that '.cpg' names and is known, and lost letters");
      return Cell::text(decoded_[field]);
    default:  // a memo, which lies in another file, or a binary value of other programs
      Losses::count(info.name, L"of a kind that dBASE tables have elsewhere, and left empty");
      return {};
  }
}

Cell DbfRows::numberOf(std::string_view text, const FieldInfo& info) {
  // Whole numbers may have more digits than a double holds.
  if (const auto whole = numberIn<std::int64_t>(text)) return Cell::of(*whole);
  if (const auto whole = longWholeIn(text)) return Cell::of(*whole);
  const auto read = numberIn(text);
  // The first character can be looked at, as cell has already returned for an empty text.
  if (!read) {
    // Asterisks stand for a number that never had room.
    if (text[0] != '*') Losses::count(info.name, L"unreadable as a number, and left empty");
    return {};
  }
  const double number = *read;
  const bool isWhole = info.type == qiroFieldTypeSmallInteger || info.type == qiroFieldTypeInteger;
  // Rounds to the nearest, halves away from zero: 12.5 gives 13.
  if (isWhole) return Cell::of(std::int64_t{std::llround(number)});
  constexpr double end64 = 9223372036854775808.0;
  // 2^63 is the first number above the range. When nobody hears of losses it goes back as a double
  // instead.
  if (info.column == ColumnKind::bigInteger && std::fabs(number) >= end64 && Losses::areHeard()) {
    Losses::count(info.name, L"too large for a whole number of 64 bits, and left empty");
    return {};
  }
  return Cell::of(number);
}

}  // namespace qiro::store
