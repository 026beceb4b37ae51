#include "platform/geodatabase/files/dbffile.h"

#include <charconv>
#include <cmath>
#include <ctime>

#include "platform/geodatabase/files/bytes.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/store/celldate.h"
#include "platform/geodatabase/store/utf8.h"
#include "platform/os/files.h"
#include "platform/text/string.h"

namespace qiro::store {
namespace {

constexpr std::size_t kDescriptor = 32;
// Four bytes of a field's descriptor mean nothing to others: there stand two letters, our type and the
// length of a text, which the column's width does not tell exactly.
constexpr char kOurs[] = {'q', 'i'};

struct Form {
  char type;
  std::size_t width;
  std::size_t decimals = 0;
};

Form formOf(const FieldInfo& field) {
  switch (field.type) {
    case qiroFieldTypeSmallInteger:
      return {'N', 6};
    case qiroFieldTypeInteger:
    case qiroFieldTypeOID:
      return {'N', 11};
    case qiroFieldTypeSingle:
      return {'N', 15, 6};
    case qiroFieldTypeDouble:
      return {'N', 24, 15};
    case qiroFieldTypeDate:
      return {'D', 8};
    case qiroFieldTypeGUID:
    case qiroFieldTypeGlobalID:
      return {'C', 38};
    case qiroFieldTypeString:
      // Most letters take one byte, some take more.
      return {'C', std::min<std::size_t>(
                       254, field.length <= 0 ? 254 : static_cast<std::size_t>(field.length) * 2)};
    default:
      throw Failure{E_INVALIDARG, L"A dBASE table cannot keep the field '" + field.name + L"'."};
  }
}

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
  return text;
}

bool isUtf8(std::string_view text) { return fromUtf8(text).find(L'\uFFFD') == std::wstring::npos; }

std::string fromLatin1(std::string_view text) {
  std::wstring wide;
  for (const char c : text) wide += static_cast<wchar_t>(static_cast<unsigned char>(c));
  return toUtf8(wide);
}

bool namesLatin1(const std::wstring& base) {
  std::string name;
  if (!readFile(base + L".cpg", name)) return false;
  const String encoding(fromUtf8(name).c_str());
  return encoding.FindNoCase(L"1252") >= 0 || encoding.FindNoCase(L"8859") >= 0 ||
         encoding.FindNoCase(L"latin") >= 0;
}

// Ten characters, each name once.
std::vector<std::string> shortNames(const std::vector<FieldInfo>& fields) {
  std::vector<std::string> names;
  for (const FieldInfo& field : fields) {
    std::string name = toUtf8(field.name).substr(0, 10);
    const auto isTaken = [&](const std::string& wanted) {
      return std::any_of(names.begin(), names.end(), [&](const std::string& other) {
        return String(fromUtf8(other).c_str()).CompareNoCase(fromUtf8(wanted).c_str()) == 0;
      });
    };
    for (int number = 1; isTaken(name); ++number) {
      const std::string ending = "_" + std::to_string(number);
      name = toUtf8(field.name).substr(0, 10 - ending.size()) + ending;
    }
    names.push_back(name);
  }
  return names;
}

[[noreturn]] void doesNotFit(const FieldInfo& field) {
  throw Failure{E_INVALIDARG, L"A value is too long for the field '" + field.name + L"' of a dBASE table."};
}

}  // namespace

void DbfFile::create(const std::wstring& base, const std::vector<FieldInfo>& fields) {
  const std::vector<std::string> names = shortNames(fields);
  std::string descriptors;
  std::size_t rowSize = 1;
  for (std::size_t i = 0; i < fields.size(); ++i) {
    const Form form = formOf(fields[i]);
    std::string one = names[i];
    one.resize(11, '\0');
    one += form.type;
    one.append(kOurs, 2);
    one += static_cast<char>(fields[i].type + 1);
    one += static_cast<char>(
        std::min<std::size_t>(254, static_cast<std::size_t>(std::max(0, fields[i].length))));
    one += static_cast<char>(form.width);
    one += static_cast<char>(form.decimals);
    one.resize(kDescriptor, '\0');
    descriptors += one;
    rowSize += form.width;
  }
  const std::time_t now = std::time(nullptr);
  const std::tm today = *std::gmtime(&now);
  std::string head{'\x03', static_cast<char>(today.tm_year % 256), static_cast<char>(today.tm_mon + 1),
                   static_cast<char>(today.tm_mday)};
  appendLittle(head, std::uint32_t{0});
  appendLittle(head, static_cast<std::uint16_t>(32 + descriptors.size() + 1));
  appendLittle(head, static_cast<std::uint16_t>(rowSize));
  head.resize(32, '\0');
  RandomFile(base + L".dbf", RandomFile::Mode::create).write(0, head + descriptors + "\r\x1A");
  writeFileWhole(base + L".cpg", "UTF-8");
}

DbfFile::DbfFile(const std::wstring& base, RandomFile::Mode mode)
    : file_(base + L".dbf", mode), latin1_(namesLatin1(base)) {
  const std::string head(file_.read(0, 32));
  count_ = littleAt<std::uint32_t>(head, 4);
  headerSize_ = littleAt<std::uint16_t>(head, 8);
  rowSize_ = littleAt<std::uint16_t>(head, 10);
  if (headerSize_ < 33 || rowSize_ < 1) throw Failure{E_FAIL, L"'" + file_.path() + L"' is no dBASE table."};
  readColumns(std::string(file_.read(32, headerSize_ - 32)));
  if (placeOf(count_) > file_.size()) {
    throw Failure{E_FAIL, String::formatted(L"'%s' is incomplete: it promises %d rows and ends before.",
                                            file_.path(), static_cast<std::int32_t>(count_))
                              .str()};
  }
}

void DbfFile::readColumns(std::string_view descriptors) {
  std::size_t start = 1;
  for (std::size_t at = 0; at + kDescriptor <= descriptors.size() && descriptors[at] != '\r';
       at += kDescriptor) {
    const std::string_view one = descriptors.substr(at, kDescriptor);
    Column column{one[11], start, static_cast<unsigned char>(one[16]), {}};
    const auto decimals = static_cast<unsigned char>(one[17]);
    // Long texts keep the upper part of their width where numbers have their decimals.
    if (column.type == 'C' && one[12] != kOurs[0]) column.width += std::size_t{decimals} << 8;
    start += column.width;
    if (start > rowSize_)
      throw Failure{E_FAIL, L"'" + file_.path() + L"' is damaged: its fields are longer than a row."};

    FieldInfo info;
    info.name = fromUtf8(one.substr(0, std::min<std::size_t>(11, one.find('\0'))));
    info.type = typeOf(column.type, column.width, decimals);
    info.length = static_cast<std::int32_t>(info.type == qiroFieldTypeString ? column.width : 0);
    if (one[12] == kOurs[0] && one[13] == kOurs[1] && one[14] > 0 && one[14] <= qiroFieldTypeXML + 1) {
      info.type = static_cast<qiroFieldType>(one[14] - 1);
      if (one[15] != 0) info.length = static_cast<unsigned char>(one[15]);
    }
    if (column.type == 'N' || column.type == 'F')
      info.precision = static_cast<std::int32_t>(column.width), info.scale = decimals;
    infos_.push_back(std::move(info));
    columns_.push_back(std::move(column));
  }
}

bool DbfFile::isDeleted(std::uint32_t row) { return file_.read(placeOf(row), 1)[0] == '*'; }

Cell DbfFile::cell(std::uint32_t row, std::size_t field) {
  Column& column = columns_[field];
  const std::string_view text =
      trimmed(file_.read(placeOf(row), rowSize_).substr(column.start, column.width), column.type != 'C');
  if (text.empty())
    return column.type == 'C' && infos_[field].type == qiroFieldTypeString && !infos_[field].nullable
               ? Cell::text("")
               : Cell{};
  switch (column.type) {
    case 'D':
      if (text.size() != 8 || text == "00000000") return {};
      column.decoded = std::string(text.substr(0, 4)) + "-" + std::string(text.substr(4, 2)) + "-" +
                       std::string(text.substr(6));
      return Cell::text(column.decoded);
    case 'L':
      return text == "?" ? Cell{} : Cell::of(std::int64_t{text.find_first_of("TtYy1") == 0});
    case 'N':
    case 'F': {
      double number = 0;
      const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
      if (error != std::errc() || end == text.data()) return {};  // filled with asterisks: no number
      const bool whole =
          infos_[field].type == qiroFieldTypeSmallInteger || infos_[field].type == qiroFieldTypeInteger;
      return whole ? Cell::of(std::int64_t{std::llround(number)}) : Cell::of(number);
    }
    default:
      column.decoded = latin1_ || !isUtf8(text) ? fromLatin1(text) : std::string(text);
      return Cell::text(column.decoded);
  }
}

void DbfFile::encode(const Cell& cell, std::size_t field, char* place) const {
  const Column& column = columns_[field];
  std::fill_n(place, column.width, ' ');
  if (cell.isNull()) return;
  if (cell.kind == Cell::Kind::text) {
    std::string text(cell.data);
    if (column.type == 'D') {
      const auto date = parseDate(text);
      if (!date) return;
      text = formatDate(*date).substr(0, 10);
      std::erase(text, '-');
    } else if (latin1_) {
      std::string narrow;
      for (const wchar_t c : fromUtf8(text)) {
        if (c > 255) {
          throw Failure{E_INVALIDARG, L"The field '" + infos_[field].name +
                                          L"' cannot keep all letters of a text: its table is in Latin-1."};
        }
        narrow += static_cast<char>(c);
      }
      text = narrow;
    }
    if (text.size() > column.width) doesNotFit(infos_[field]);
    std::copy(text.begin(), text.end(), place);
    return;
  }
  if (column.type == 'L') {
    *place = cell.kind == Cell::Kind::integer && cell.integer == 0 ? 'F' : 'T';
    return;
  }
  char digits[64];
  const auto end = cell.kind == Cell::Kind::integer ? std::to_chars(digits, std::end(digits), cell.integer)
                   : infos_[field].type == qiroFieldTypeSingle
                       ? std::to_chars(digits, std::end(digits), static_cast<float>(cell.real))
                       : std::to_chars(digits, std::end(digits), cell.real);
  const auto length = static_cast<std::size_t>(end.ptr - digits);
  if (length > column.width) doesNotFit(infos_[field]);
  std::copy_n(digits, length, place + column.width - length);
}

void DbfFile::append(std::span<const Cell> cells) {
  std::string row(rowSize_, ' ');
  for (std::size_t i = 0; i < columns_.size(); ++i) encode(cells[i], i, row.data() + columns_[i].start);
  file_.write(placeOf(count_), row);
  ++count_;
  changed_ = true;
}

void DbfFile::replace(std::uint32_t row, std::span<const std::size_t> fields, std::span<const Cell> cells) {
  std::string bytes(file_.read(placeOf(row), rowSize_));
  for (std::size_t i = 0; i < fields.size(); ++i)
    encode(cells[i], fields[i], bytes.data() + columns_[fields[i]].start);
  file_.write(placeOf(row), bytes);
}

void DbfFile::markDeleted(std::uint32_t row) { file_.write(placeOf(row), "*"); }

void DbfFile::flush() {
  if (!changed_) return;
  file_.write(placeOf(count_), "\x1A");
  std::string count;
  appendLittle(count, count_);
  file_.write(4, count);
  changed_ = false;
}

void DbfFile::refresh() {
  file_.forget();
  count_ = littleAt<std::uint32_t>(file_.read(4, 4), 0);
}

void DbfFile::copyKept(const std::wstring& base) {
  constexpr std::size_t kBlock = 1 << 18;
  RandomFile target(base + L".dbf", RandomFile::Mode::create);
  std::string block(file_.read(0, headerSize_));
  std::uint64_t written = 0;
  std::uint32_t kept = 0;
  for (std::uint32_t row = 0; row < count_; ++row) {
    if (isDeleted(row)) continue;
    block += file_.read(placeOf(row), rowSize_);
    ++kept;
    if (block.size() < kBlock) continue;
    target.write(written, block);
    written += block.size();
    block.clear();
  }
  target.write(written, block + '\x1A');
  std::string count;
  appendLittle(count, kept);
  target.write(4, count);
}

}  // namespace qiro::store
