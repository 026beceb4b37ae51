#include "platform/geodatabase/files/texttable.h"

#include <algorithm>
#include <deque>
#include <limits>
#include <map>

#include "platform/geodatabase/files/textencoding.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/geodatabase/store/anylength.h"
#include "platform/geodatabase/store/celldate.h"
#include "platform/geodatabase/store/replacedtable.h"
#include "platform/geodatabase/store/rowfilter.h"
#include "platform/os/files.h"
#include "platform/os/ownfiles.h"
#include "platform/os/utf8.h"
#include "platform/text/filesystempath.h"
#include "platform/text/numbers.h"
#include "platform/text/string.h"

namespace qiro::store {
namespace {

constexpr std::size_t kBlock = 1 << 18;

// How the text of a file is written: its first bytes tell, or the file ".cpg" beside it, as with dBASE
// tables.
std::string encodingOf(const std::wstring& path, std::string_view begin) {
  if (begin.starts_with("\xFF\xFE")) return "UTF-16LE";
  if (begin.starts_with("\xFE\xFF")) return "UTF-16BE";
  std::string name;
  FileSystemPath beside(path);
  beside.SetExtension(L"cpg");
  return readOwnFile(path, beside.str(), name) ? TextEncoding::of(name, 0).name() : std::string();
}

// The same text in UTF-8, in a file that nobody else sees.
std::shared_ptr<const RandomFile> decoded(const RandomFile& file, const std::string& encoding) {
  const std::wstring place = GetTempFileNameW(temporaryFolder(), L"text");
  const auto copy = std::make_shared<RandomFile>(place, RandomFile::Mode::create);
  DeleteFileW(place);
  const bool isWide = encoding.starts_with("UTF-16");
  const std::string lineEnd = !isWide                  ? "\n"
                              : encoding == "UTF-16LE" ? std::string("\n\0", 2)
                                                       : std::string("\0\n", 2);
  const TextEncoding letters(encoding);
  FileWindow window(file);
  std::string rest;
  std::uint64_t to = 0;
  for (std::uint64_t at = isWide ? 2 : 0; at < file.size() || !rest.empty();) {
    const auto count = static_cast<std::size_t>(std::min<std::uint64_t>(kBlock, file.size() - at));
    if (count > 0) rest += window.read(at, count);
    at += count;
    // Whole lines, so that no letter is cut.
    std::size_t end = at < file.size() ? rest.rfind(lineEnd) : rest.size();
    while (isWide && end != std::string::npos && end % 2 != 0) end = rest.rfind(lineEnd, end - 1);
    if (end == std::string::npos) continue;
    const std::string text = letters.toUtf8(std::string_view(rest).substr(0, end));
    copy->write(to, text);
    to += text.size();
    rest.erase(0, end);
  }
  return copy;
}

std::shared_ptr<const RandomFile> inUtf8(const std::shared_ptr<const RandomFile>& file) {
  FileWindow window(*file);
  const auto begin = static_cast<std::size_t>(std::min<std::uint64_t>(file->size(), 2));
  const std::string encoding = encodingOf(file->path(), window.read(0, begin));
  return encoding.empty() || equalNoCase(fromUtf8(encoding), L"UTF-8") ? file : decoded(*file, encoding);
}

// Values are asked for by the names of their fields, so that the second of two would never be found.
class FieldNames {
 public:
  std::wstring free(const std::wstring& wanted) {
    const auto [known, isFree] = numbers_.try_emplace(wanted);
    std::wstring name = wanted;
    for (bool found = isFree; !found; found = numbers_.try_emplace(name).second)
      name = wanted + L"_" + std::to_wstring(++known->second);
    return name;
  }

 private:
  std::map<String, int, LessNoCase> numbers_;  // the last one that was tried behind each name
};

}  // namespace

class TextReader final : public RowReader {
 public:
  TextReader(std::shared_ptr<const TextRows> rows, const RowQuery& query)
      : rows_(std::move(rows)), file_(rows_->file()), filter_(*rows_->info(), query) {
    if (filter_.hasOrder()) {
      while (findNext()) filter_.note(row_, [this](std::int32_t field) { return cell(field); });
      order_ = filter_.idsInOrder();
    } else if (query.inOrderOfIds && query.ids) {
      order_.emplace(query.ids->begin(), query.ids->end());
      std::erase_if(*order_, [&](std::int64_t id) { return id < 0 || id >= rows_->count() || !passes(id); });
    }
  }

  bool next() override {
    if (!order_) return findNext();
    if (at_ >= order_->size()) return false;
    load((*order_)[at_++]);
    return true;
  }
  std::int64_t id() override { return row_; }
  Cell cell(std::int32_t field) override {
    if (field == 0) return Cell::of(row_);
    const auto index = static_cast<std::size_t>(field - 1);
    if (index >= values_.size() || values_[index].empty()) return {};
    const std::string& text = values_[index];
    switch (rows_->info()->fields[static_cast<std::size_t>(field)].type) {
      case qiroFieldTypeInteger:
      case qiroFieldTypeDouble:
        if (rows_->meaning(index).hasDecimalCommas) return numberWithComma(text);
        if (const auto whole = numberIn<std::int64_t>(text)) return Cell::of(*whole);
        if (const auto real = numberIn(text)) return Cell::of(*real);
        return {};
      case qiroFieldTypeDate:
        return dateCell(index);
      default:
        return Cell::text(text);
    }
  }

 private:
  static Cell numberWithComma(const std::string& text) {
    const auto number = withDecimalPoint(text, ',');
    if (!number) return {};
    if (const auto whole = numberIn<std::int64_t>(*number)) return Cell::of(*whole);
    const auto real = numberIn(*number);
    return real ? Cell::of(*real) : Cell();
  }
  // Good until the next row.
  Cell dateCell(std::size_t index) {
    const auto date = withYearFirst(values_[index], rows_->meaning(index).order);
    const auto moment = date ? writtenMoment(*date) : std::nullopt;
    if (!moment) return {};
    return Cell::text(dates_.emplace_back(*moment));
  }
  void load(std::int64_t row) {
    dates_.clear();
    values_ = rows_->values(file_, row);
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
  RowFilter filter_;
  std::optional<std::vector<std::int64_t>> order_;
  std::size_t at_ = 0;
  std::int64_t next_ = 0;
  std::int64_t row_ = -1;
  std::vector<std::string> values_;
  std::deque<std::string> dates_;
};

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
  FileWindow file(*file_);
  findRows(file);
  if (starts_.size() < 2) throw Failure{E_FAIL, L"'" + path + L"' holds no table: it has no line of names."};

  const std::string_view first = file.read(starts_[0], starts_[1] - starts_[0]);
  if (first.starts_with("!table"))  // files of maps end in ".tab" too
    throw Failure{E_FAIL,
                  L"'" + path + L"' describes other files and holds no rows: convert them to a GeoPackage."};
  std::vector<std::string> names = split(first);
  std::vector<TextColumn> columns(names.size());
  for (std::size_t row = 1; row + 1 < starts_.size(); ++row) {
    const auto values = split(file.read(starts_[row], starts_[row + 1] - starts_[row]));
    for (std::size_t i = 0; i < values.size(); ++i) {
      if (i < columns.size())
        columns[i].add(values[i]);
      else if (!values[i].empty())  // a column without a name
        columns.resize(i + 1), columns[i].add(values[i]);
    }
  }
  names.resize(columns.size());
  if (!std::ranges::all_of(names, isUtf8) || !std::ranges::all_of(columns, &TextColumn::isReadable))
    throw Failure{E_FAIL,
                  L"'" + path +
                      L"' has letters in an unknown encoding. Name it in a file of the same name that ends "
                      L"in '.cpg' (\"CP1252\"), or save the table as UTF-8."};
  meanings_ = TextColumn::meanings(columns, separator_);
  FieldNames fieldNames;
  fieldNames.free(info_->fields[0].name);
  for (std::size_t i = 0; i < names.size(); ++i) {
    FieldInfo field;
    field.name = fieldNames.free(names[i].empty() ? L"Field" + std::to_wstring(i + 1) : fromUtf8(names[i]));
    field.type = meanings_[i].type;
    field.column = meanings_[i].kind;
    // What a file has today does not limit what next month's will have.
    if (field.type == qiroFieldTypeString) {
      field.length = kAnyLength;
      field.precision = static_cast<std::int32_t>(std::max<std::size_t>(columns[i].length(), 1));
    }
    info_->fields.push_back(std::move(field));
  }
  starts_.erase(starts_.begin());
  samples_ = samplesOf(*source_);
}

bool TextRows::isUpToDate() const {
  return source_->size() == size_ && source_->changedAt() == changedAt_ && source_->isAt(source_->path());
}

bool TextRows::areThere() const {
  return (source_->size() == size_ && source_->changedAt() == changedAt_) || samplesOf(*source_) == samples_;
}

bool TextRows::areIn(const TextRows& later) const {
  return later.info_->fields.size() == info_->fields.size() && samplesOf(*later.source_) == samples_;
}

// The line of names and pieces all over the file, the last of them at its end.
std::vector<std::string> TextRows::samplesOf(const RandomFile& file) const {
  constexpr std::uint64_t kSamples = 16, kBytes = 100;
  if (file.size() < size_) return {};
  std::vector<std::string> samples;
  FileWindow window(file);
  const std::uint64_t bytes = std::min(kBytes, size_);
  for (std::uint64_t i = 0; i <= kSamples; ++i)
    samples.emplace_back(window.read((size_ - bytes) * i / kSamples, static_cast<std::size_t>(bytes)));
  return samples;
}

std::vector<std::string> TextRows::values(FileWindow& file, std::int64_t row) const {
  const auto index = static_cast<std::size_t>(row);
  std::vector<std::string> values = split(file.read(starts_[index], starts_[index + 1] - starts_[index]));
  if (!areThere())
    throw Failure{E_FAIL, L"'" + source_->path() + L"' was written anew while it was read; read it again."};
  return values;
}

// A line end inside quotes belongs to its value; outside, CR ends a line as well as LF. Empty lines are no rows.
// Quotes stand around a whole value: elsewhere they are letters, as in 5" pipe.
void TextRows::findRows(FileWindow& file) {
  const std::uint64_t size = file_->size();
  std::uint64_t at = size >= 3 && file.read(0, 3) == "\xEF\xBB\xBF" ? 3 : 0;
  std::uint64_t start = at;
  const auto beginning = static_cast<std::size_t>(std::min<std::uint64_t>(kBlock, size - at));
  const bool isOfTabs = String(source_->path()).EndsWithNoCase(L".tab");
  separator_ = isOfTabs ? '\t' : separatorIn(file.read(at, beginning));
  bool quoted = false, content = false;
  bool isBefore = true;  // a value: here, and behind quotes that have just ended, they may begin
  while (at < size) {
    const std::string block(
        file.read(at, static_cast<std::size_t>(std::min<std::uint64_t>(kBlock, size - at))));
    for (std::size_t i = 0; i < block.size(); ++i) {
      const char c = block[i];
      const bool isEnd = c == '\n' || c == '\r';
      content = content || !isEnd;
      if (c == '"' && (quoted || isBefore)) {
        isBefore = quoted;
        quoted = !quoted;
        continue;
      }
      if (quoted) continue;
      isBefore = isEnd || c == separator_ || (isBefore && c == ' ');
      if (!isEnd) continue;
      if (content) starts_.push_back(start);
      start = at + i + 1;
      content = false;
    }
    at += block.size();
  }
  if (content) starts_.push_back(start);
  starts_.push_back(size);
}

// Blanks around a value are the separators': "Mainz, 50". Those inside quotes are its own.
std::vector<std::string> TextRows::split(std::string_view line) const {
  std::vector<std::string> values(1);
  bool quoted = false;
  std::size_t own = 0;  // what was in quotes, of the last value
  const auto end = [&] {
    while (values.back().size() > own && values.back().back() == ' ') values.back().pop_back();
    own = 0;
  };
  for (std::size_t i = 0; i < line.size(); ++i) {
    const char c = line[i];
    if (quoted && c == '"' && i + 1 < line.size() && line[i + 1] == '"') {
      values.back() += '"', ++i;
    } else if (c == '"' && (quoted || values.back().empty())) {
      quoted = !quoted;
      own = values.back().size();
    } else if (!quoted && c == separator_) {
      end();
      if (std::cmp_equal(values.size(), Fields::kMost))
        throw Failure{E_FAIL, L"'" + source_->path() + L"' has more columns than a table can have."};
      values.emplace_back();
    } else if (!quoted && c == ' ' && values.back().empty()) {
      continue;
    } else if (!quoted && (c == '\n' || c == '\r')) {
      break;
    } else {
      values.back() += c;
    }
  }
  end();
  return values;
}

std::shared_ptr<const TextRows> TextTable::rows() {
  const std::lock_guard lock(mutex_);
  if (rows_->isUpToDate()) return rows_;
  if (!FileExists(path_)) return isReplaced_ = true, rows_;
  auto now = std::make_shared<const TextRows>(path_, name_);
  isReplaced_ = isReplaced_ || !rows_->areIn(*now);
  return rows_ = std::move(now);
}

bool TextTable::isInPlace() {
  rows();
  const std::lock_guard lock(mutex_);
  return !isReplaced_;
}

std::unique_ptr<RowReader> TextTable::read(const RowQuery& query) {
  if (query.ids && !isInPlace()) refuseReplaced(name_);
  return std::make_unique<TextReader>(rows(), query);
}

std::int64_t TextTable::count(const RowQuery& query) {
  if (query.where.empty() && !query.ids) return rows()->count();
  const auto reader = read(query);
  std::int64_t found = 0;
  while (reader->next()) ++found;
  return found;
}

}  // namespace qiro::store
