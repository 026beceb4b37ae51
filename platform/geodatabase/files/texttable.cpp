/*
 * Opens a delimited text file as a table: text that is not in UTF-8 is first decoded into a copy,
 * then one pass notes where each row begins and what its values look like, from which the fields
 * get their types. The values are not kept: a reader cuts them out of the file again, one row at a
 * time. Row ids are positions counted from 0, so they hold only while new rows come behind the old
 * ones. The table therefore compares the file with what it knew before it answers, while a reader
 * that has begun stays with its own rows.
 */
#include "platform/geodatabase/files/texttable.h"

#include <algorithm>
#include <limits>
#include <map>

#include "platform/com/losses.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/geodatabase/files/textencoding.h"
#include "platform/geodatabase/files/texttableline.h"
#include "platform/geodatabase/files/texttableseparator.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/geodatabase/store/anylength.h"
#include "platform/geodatabase/store/cellvalue.h"
#include "platform/geodatabase/store/replacedtable.h"
#include "platform/geodatabase/store/rowfilter.h"
#include "platform/geodatabase/store/writtennumbers.h"
#include "platform/os/files.h"
#include "platform/os/utf8.h"
#include "platform/text/filesystempath.h"
#include "platform/text/numbers.h"
#include "platform/text/string.h"

namespace qiro::store {
namespace {

constexpr std::size_t kBlock = 1 << 18;

// How the text of a file is written: its own mark tells, or the file ".cpg" beside it, as with dBASE tables.
std::string encodingOf(const std::wstring& path, std::string_view begin) {
  if (begin.starts_with("\xEF\xBB\xBF")) return "UTF-8";
  if (begin.starts_with("\xFF\xFE")) return "UTF-16LE";
  if (begin.starts_with("\xFE\xFF")) return "UTF-16BE";
  std::string name;
  FileSystemPath beside(path);
  beside.SetExtension(L"cpg");
  if (!readOwnFile(path, beside.str(), name)) return {};
  // There is no table header here that could have a language byte, so 0 is passed and the file
  // alone names the encoding.
  name = TextEncoding::of(name, 0).name();
  // Among wide letters separators and line ends have zero bytes: without any, a neighbour is meant.
  if (name.starts_with("UTF-16") && begin.find('\0') == begin.npos) return {};
  return name == "UTF-16" ? "UTF-16LE" : name;
}

// The same text in UTF-8, in a file that nobody else sees.
std::shared_ptr<const RandomFile> decoded(const RandomFile& file, const std::string& encoding) {
  const std::wstring place = GetTempFileNameW(temporaryFolder(), L"text");
  const auto copy = std::make_shared<RandomFile>(place, RandomFile::Mode::create);
  // Windows removes a file that is deleted while open once its last handle is closed, so this has
  // to come after the copy is opened.
  DeleteFileW(place);
  const bool isWide = encoding.starts_with("UTF-16");
  // The length is given because the literal has a zero byte in it. These two bytes can also lie
  // across two letters, as in 41 0A 00 01, so only a match at an even offset is a line end.
  const std::string wideEnd(encoding == "UTF-16LE" ? "\n\0" : "\0\n", 2);
  const TextEncoding letters(encoding);
  FileWindow window(file);
  std::string rest;
  // Half a wide letter at the end is none: programs that know nothing of them add a line end of one byte.
  const std::uint64_t size = file.size() - (isWide ? file.size() % 2 : 0);
  for (std::uint64_t at = 0, to = 0; at < size;) {
    const auto count = static_cast<std::size_t>(std::min<std::uint64_t>(kBlock, size - at));
    rest += window.read(at, count);
    at += count;
    // Whole lines, so that no letter is cut.
    std::size_t end = at == size ? rest.size() : isWide ? rest.rfind(wideEnd) : rest.find_last_of("\r\n");
    while (isWide && end != std::string::npos && end % 2 != 0) end = rest.rfind(wideEnd, end - 1);
    // No line end yet: the next block is added to the same rest until one comes or the file ends.
    if (end == std::string::npos) continue;
    const std::string text = letters.toUtf8(std::string_view(rest).substr(0, end));
    copy->write(to, text);
    to += text.size();
    // The line end itself stays and leads the next piece. With the last block everything was
    // taken, and nothing remains.
    rest.erase(0, end);
  }
  return copy;
}

std::shared_ptr<const RandomFile> inUtf8(const std::shared_ptr<const RandomFile>& file) {
  constexpr std::uint64_t kBeginning = 4096;
  FileWindow window(*file);
  const auto begin = static_cast<std::size_t>(std::min(file->size(), kBeginning));
  const std::string encoding = encodingOf(file->path(), window.read(0, begin));
  // Without a name, or with UTF-8, the file itself is returned, so that the source and the text
  // that is read may be one object.
  return encoding.empty() || equalNoCase(fromUtf8(encoding), L"UTF-8") ? file : decoded(*file, encoding);
}

// Values are asked for by the names of their fields, so that the second of two would never be found. It gets a
// name that no other has in the file, and so does who has none.
void makeDistinct(std::vector<std::wstring>& names) {
  // Names that differ only in capitals count as the same.
  std::map<String, int, LessNoCase> numbers;  // the last one that was tried behind each name
  std::vector<std::size_t> unnamed;
  for (std::size_t i = 0; i < names.size(); ++i)
    if (names[i].empty() || !numbers.try_emplace(names[i]).second) unnamed.push_back(i);
  // Names given in the file are all known before new ones are made. From a, a, a_1 the second
  // becomes a_2, as a_1 is already taken by the third.
  for (const std::size_t i : unnamed) {
    const std::wstring wanted = names[i].empty() ? L"Field" + std::to_wstring(i) : names[i];
    const auto [known, isFree] = numbers.try_emplace(wanted);
    names[i] = wanted;
    for (bool found = isFree; !found; found = numbers.try_emplace(names[i]).second)
      names[i] = wanted + L"_" + std::to_wstring(++known->second);
  }
}

FieldInfo numberField(const ColumnNumbers& numbers) {
  FieldInfo field;
  field.type = numbers.type();
  field.column = numbers.kind();
  return field;
}
FieldInfo textField(const TextColumn& column) {
  FieldInfo field;
  field.type = qiroFieldTypeString;
  // What a file has today does not limit what next month's will have.
  field.length = kAnyLength;
  // The longest value found, at least 1 even where all values are empty.
  field.precision = static_cast<std::int32_t>(std::max<std::size_t>(column.length(), 1));
  field.writtenDate = fromUtf8(column.date());
  return field;
}

// Takes each line that is not empty, with the place where it begins. `line` has its values.
void forEachLine(FileWindow& file, std::uint64_t at, std::uint64_t size, TextTableLine& line,
                 const auto& take) {
  // When a block holds no whole line, nothing is taken and the same place is read again with twice
  // the bytes: a line of 600 KB takes reads of 256, 512 and then up to 1024 KB. After any progress
  // the size goes back to one block.
  for (std::uint64_t bytes = kBlock; at < size;) {
    std::string_view text = file.read(at, static_cast<std::size_t>(std::min(bytes, size - at)));
    const std::uint64_t start = at;
    const bool isLast = at + text.size() == size;
    // A length of 0 means that the line goes on behind this block. Only in the last block does the
    // end of the text end a line too.
    for (std::size_t length; (length = line.cut(text, isLast)) > 0; text.remove_prefix(length)) {
      if (!line.values().empty()) take(at, text.substr(0, length));
      at += length;
    }
    bytes = at > start ? kBlock : 2 * bytes;  // a line may be longer than that
  }
}

}  // namespace

// Reads either all rows in turn or the ids in `order_`. The current row is the one last loaded:
// `line_` has its values, and the texts of its cells lie there or in the window, so they are good
// only until the next row is loaded.
class TextReader final : public RowReader, public WrittenNumbers {
 public:
  TextReader(std::shared_ptr<const TextRows> rows, const RowQuery& query)
      : rows_(std::move(rows)),
        file_(rows_->file()),
        line_(rows_->separator()),
        filter_(*rows_->info(), query) {
    if (Losses::areHeard()) rows_->tellReadings(query.fields);
    // An order needs all rows first: one pass notes those that pass, and next() then only loads
    // them by id.
    if (filter_.hasOrder()) {
      while (findNext()) filter_.note(row_, [this](std::int32_t field) { return cell(field); });
      order_ = filter_.idsInOrder();
    } else if (query.inOrderOfIds && query.ids) {
      order_.emplace(query.ids->begin(), query.ids->end());
      // The range is checked before the row is loaded, as the places of the rows are looked up
      // without a check.
      std::erase_if(*order_, [&](std::int64_t id) { return id < 0 || id >= rows_->count() || !passes(id); });
    }
  }

  bool next() override {
    if (!order_) return findNext();
    if (at_ >= order_->size()) return false;
    // These ids have passed the filter already, so they are not asked again.
    load((*order_)[at_++]);
    return true;
  }
  std::int64_t id() override { return row_; }
  Cell cell(std::int32_t field) override {
    if (field == 0) return Cell::of(row_);
    // Field 0 is the id, which does not stand in the file, so field 1 is the first value of the
    // line.
    const auto index = static_cast<std::size_t>(field - 1);
    // A line may have fewer values than the table has columns. What is missing is null, like what
    // is empty.
    if (index >= line_.values().size() || line_.values()[index].text.empty()) return {};
    const std::string_view text = line_.values()[index].text;
    if (rows_->info()->fields[static_cast<std::size_t>(field)].type == qiroFieldTypeString)
      return Cell::text(text);
    const auto decimal = rows_->decimalIn(index);
    return decimal ? number(withPoint(text, *decimal)) : number(text);
  }
  Cell written(std::int32_t field) override {
    const Cell value = cell(field);
    if (field == 0 || value.isNull() || value.kind == Cell::Kind::text) return {};
    const auto index = static_cast<std::size_t>(field - 1);
    const std::string_view text = line_.values()[index].text;
    const auto decimal = rows_->decimalIn(index);
    // The cell only points to its text, so the converted number is kept here until the next call.
    written_ = decimal ? withPoint(text, *decimal) : text;
    return Cell::text(written_);
  }

 private:
  static Cell number(std::string_view text) {
    // Whole numbers are tried first, because a double would round them: 9007199254740993 would
    // become 9007199254740992. What is no number in any way becomes null.
    if (const auto whole = numberIn<std::int64_t>(text)) return Cell::of(*whole);
    if (const auto whole = longWholeIn(text)) return Cell::of(*whole);
    const auto real = numberIn(text);
    return real ? Cell::of(*real) : Cell();
  }
  void load(std::int64_t row) {
    // The text ends where the next row begins, so it counts as the last even when no line end
    // closes it.
    line_.cut(rows_->line(file_, row), true);
    row_ = row;
  }
  bool passes(std::int64_t row) {
    load(row);
    return filter_.passes(row, [this](std::int32_t field) { return cell(field); });
  }
  bool findNext() {
    while (next_ < rows_->count()) {
      if (passes(next_++)) return true;
    }
    return false;
  }

  std::shared_ptr<const TextRows> rows_;
  FileWindow file_;
  TextTableLine line_;
  std::string written_;
  RowFilter filter_;
  std::optional<std::vector<std::int64_t>> order_;
  std::size_t at_ = 0;
  std::int64_t next_ = 0;
  std::int64_t row_ = -1;
};

// Size and time are taken before the text is read, so that a change during the pass is noticed at
// the next question. This rests on the order in which the members are declared.
TextRows::TextRows(const std::wstring& path, const std::wstring& name)
    : source_(std::make_shared<const RandomFile>(path, RandomFile::Mode::read)),
      size_(source_->size()),
      changedAt_(source_->changedAt()),
      file_(inUtf8(source_)),
      info_(std::make_shared<TableInfo>()) {
  info_->name = name;
  FieldInfo id;
  id.name = L"OID";
  id.type = qiroFieldTypeOID;
  id.required = true, id.editable = false, id.nullable = false;
  info_->fields.push_back(std::move(id));
  info_->oid = 0;
  findRows();
  samples_ = samplesOf(*source_);
}

void TextRows::refuse(const std::wstring& reason) const {
  throw Failure{E_FAIL, L"'" + source_->path() + L"' " + reason};
}

void TextRows::findRows() {
  FileWindow file(*file_);
  const std::uint64_t size = file_->size();
  std::uint64_t start = size >= 3 && file.read(0, 3) == "\xEF\xBB\xBF" ? 3 : 0;
  const std::string_view beginning = file.read(start, std::min<std::uint64_t>(kBlock, size - start));
  if (beginning.starts_with("!table"))  // files of maps end in ".tab" too
    refuse(L"describes other files and holds no rows: convert them to a GeoPackage.");
  const bool isOfTabs = String(source_->path()).EndsWithNoCase(L".tab");
  const std::optional<NamedSeparator> named = namedSeparator(beginning);
  // A separator named in the file itself goes before the ending of its name, and only without both
  // is it told from the text.
  separator_ = named ? named->sign : isOfTabs ? '\t' : separatorIn(beginning);
  if (named) start += named->length;

  std::vector<std::string> names;
  std::vector<TextColumn> columns;
  // Programs for statistics write the name of each row before the columns, which alone are named above.
  bool areRowsNamed = true;
  TextTableLine line(separator_);
  forEachLine(file, start, size, line, [&](std::uint64_t at, std::string_view text) {
    const std::vector<TextTableLine::Value>& values = line.values();
    if (!isUtf8(text))
      refuse(
          L"has letters in an unknown encoding. Name it in a file of the same name that ends in '.cpg' "
          L"(\"CP1252\"), or save the table as UTF-8.");
    if (std::cmp_greater(values.size(), Fields::kMost)) refuse(L"has more columns than a table can have.");
    // The first line that is not empty has the names. They are copied, since the values are gone
    // with the next line.
    if (names.empty()) {
      for (const TextTableLine::Value& value : values) names.emplace_back(value.text);
      columns.resize(names.size());
      return;
    }
    starts_.push_back(at);
    // One row of another length is enough to give this up. With two names, each row must have
    // three values, the first in quotes or the separator a tab.
    areRowsNamed =
        areRowsNamed && values.size() == names.size() + 1 && (values[0].isQuoted || separator_ == '\t');
    for (std::size_t i = 0; i < values.size(); ++i) {
      // An empty value behind the last column makes no new one: with two names and a separator at
      // the end of each line, there are still two columns.
      if (i >= columns.size() && !values[i].text.empty()) columns.resize(i + 1);  // one without a name
      if (i < columns.size()) columns[i].add(values[i].text);
    }
  });
  if (names.empty()) refuse(L"holds no table: it has no line of names.");
  // The end of the file closes the last row, so there is one place more than rows. A file with
  // names alone has just this one, and a count of 0.
  starts_.push_back(size);
  // The names belong to the columns from the second on, so the first gets an empty one, which
  // makeDistinct() fills. Where the additional values were all empty there is no such column, and
  // the names stay.
  if (areRowsNamed && columns.size() > names.size()) names.insert(names.begin(), std::string());
  names.resize(columns.size());
  addFields(names, columns);
}

void TextRows::addFields(std::span<const std::string> names, std::span<const TextColumn> columns) {
  const std::vector<ColumnReading> readings = readingsOf(columns, separator_);
  // The id field takes part, and comes first: a column that is called OID in the file becomes
  // OID_1.
  std::vector<std::wstring> fieldNames{info_->fields[0].name};
  for (const std::string& name : names) fieldNames.push_back(fromUtf8(name));
  makeDistinct(fieldNames);
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const auto& [sign, reason] = readings[i];
    info_->fields.push_back(sign ? numberField(columns[i].by(*sign)) : textField(columns[i]));
    info_->fields.back().name = fieldNames[i + 1];
    // Numbers that are written plainly with a point need no conversion when they are read, and
    // have no sign here, like columns of text.
    const bool isPlain = sign == DecimalSign::point && !columns[i].by(*sign).haveMarks();
    decimals_.push_back(isPlain ? std::nullopt : sign);
    reasons_.push_back(fromUtf8(reason));
  }
}

void TextRows::tellReadings(std::span<const std::int32_t> wanted) const {
  const std::wstring of = Losses::areOf(info_->name) ? L"" : L" of '" + info_->name + L"'";
  const auto nameOf = [&](std::size_t column) { return L"'" + info_->fields[column + 1].name + L"'"; };
  // A point is found here only where marks stand between thousands. Conversions are told for all
  // columns, wanted or not, but the reasons below only for those wanted.
  for (const DecimalSign sign : {DecimalSign::comma, DecimalSign::point}) {
    std::wstring names;
    for (std::size_t i = 0; i < decimals_.size(); ++i)
      if (decimals_[i] == sign) names += (names.empty() ? L"" : L", ") + nameOf(i);
    const std::wstring written = sign == DecimalSign::comma ? L"1.234,5" : L"1,234.5";
    if (!names.empty()) Losses::tell(L"numbers like " + written + L" became 1234.5 in " + names + of);
  }
  const auto isWanted = [&](std::size_t column) {
    return wanted.empty() || std::ranges::find(wanted, static_cast<std::int32_t>(column + 1)) != wanted.end();
  };
  for (std::size_t i = 0; i < reasons_.size(); ++i)
    if (!reasons_[i].empty() && isWanted(i)) Losses::note(nameOf(i) + of + L" is text, as " + reasons_[i]);
}

bool TextRows::isUpToDate() const {
  // A program that saves by putting a new file in the place of the old one leaves the open one
  // with its size and time, so the path is asked too.
  return source_->size() == size_ && source_->changedAt() == changedAt_ && source_->isAt(source_->path());
}

bool TextRows::areThere() const {
  return (source_->size() == size_ && source_->changedAt() == changedAt_) || samplesOf(*source_) == samples_;
}

bool TextRows::areIn(const TextRows& later) const {
  // The pieces are taken at the places that the old size gives, so rows added behind do not
  // matter.
  return later.info_->fields.size() == info_->fields.size() && samplesOf(*later.source_) == samples_;
}

// The line of names and pieces all over the file, the last of them at its end.
std::vector<std::string> TextRows::samplesOf(const RandomFile& file) const {
  constexpr std::uint64_t kSamples = 16, kBytes = 100;
  // A shorter file has lost rows. The empty list differs from the 17 pieces of a whole one.
  if (file.size() < size_) return {};
  std::vector<std::string> samples;
  FileWindow window(file);
  // With 16,100 bytes the pieces begin at 0, 1000, 2000 and so on up to 16,000, and the last ends
  // with the file. A file of less than 100 bytes is taken whole each time.
  const std::uint64_t bytes = std::min(kBytes, size_);
  for (std::uint64_t i = 0; i <= kSamples; ++i)
    samples.emplace_back(window.read((size_ - bytes) * i / kSamples, static_cast<std::size_t>(bytes)));
  return samples;
}

std::string_view TextRows::line(FileWindow& file, std::int64_t row) const {
  const auto index = static_cast<std::size_t>(row);
  const std::uint64_t start = starts_[index];
  const auto length = static_cast<std::size_t>(starts_[index + 1] - start);
  // Asked before reading, since afterwards the window has it in any case. The check for changes
  // follows the read, so that a change just before it is noticed.
  const bool isRead = file.has(start, length);  // while the rows were there
  const std::string_view line = file.read(start, length);
  if (!isRead && !areThere()) {
    // Otherwise the next try would find these bytes in the window and take them for good.
    file.forget();
    refuse(L"was written anew while it was read; read it again.");
  }
  return line;
}

std::shared_ptr<const TextRows> TextTable::rows() {
  const std::lock_guard lock(mutex_);
  if (rows_->isUpToDate()) return rows_;
  // The rows known so far stay, but their ids are no longer accepted.
  if (!FileExists(path_)) return isReplaced_ = true, rows_;
  auto now = std::make_shared<const TextRows>(path_, name_);
  // Once set this stays, even if a later change only adds rows: ids from the time of opening have
  // lost their meaning. Readers that have begun keep the old rows alive.
  isReplaced_ = isReplaced_ || !rows_->areIn(*now);
  return rows_ = std::move(now);
}

bool TextTable::isInPlace() {
  // Called before locking, because rows() takes the same mutex, which must not be locked twice by
  // one thread.
  rows();
  const std::lock_guard lock(mutex_);
  return !isReplaced_;
}

std::unique_ptr<RowReader> TextTable::read(const RowQuery& query) {
  // Ids given by the caller may come from rows that are gone. A query without ids can take
  // whatever the file has now.
  if (query.ids && !isInPlace()) refuseReplaced(name_);
  return std::make_unique<TextReader>(rows(), query);
}

std::int64_t TextTable::count(const RowQuery& query) {
  // Without conditions the places of the rows tell the number, and no line is read.
  if (query.where.empty() && !query.ids) return rows()->count();
  const auto reader = read(query);
  std::int64_t found = 0;
  while (reader->next()) ++found;
  return found;
}

}  // namespace qiro::store
