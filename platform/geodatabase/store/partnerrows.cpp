/*
 * Copies the wished fields of a table's rows into scratch storage and finds them again by key. The
 * constructor reads the table once, writes each row behind its key and sorts small entries of hash
 * and row offset; buckets_ then tells where each group of hashes begins. find() searches one
 * bucket, compares the stored keys themselves and remembers the row in found_, from which cell()
 * reads. Stored and wanted keys both go through Key with the same kind, so what is equal there
 * must also hash alike.
 */
#include "platform/geodatabase/store/partnerrows.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "platform/geodatabase/store/celldate.h"
#include "platform/geodatabase/store/cellvalue.h"
#include "platform/geodatabase/store/sqltext.h"
#include "platform/geodatabase/store/writtennumbers.h"
#include "platform/os/sortedruns.h"
#include "platform/os/utf8.h"
#include "platform/text/numbers.h"

namespace qiro::store {
namespace {

// 1.10 is another position than 1.1, and 1.0 the same as 1.
bool mayBeCounted(std::string_view text) {
  // True for "1.10", which ends in 0 with another digit than 0 behind the first point. "1.0" has
  // only zeros there and "10" has no point, so both count as numbers.
  const std::size_t point = text.find('.');
  return point != text.npos && text.ends_with('0') && text.find_first_not_of('0', point + 1) != text.npos &&
         text.find_first_not_of("0123456789.") == text.npos;
}

// A key in the form in which it is compared: equal keys have the same, however they are stored.
class Key {
 public:
  // A cell that cannot be read as its kind leaves the form at none, and such a key counts as null:
  // it is neither stored nor found.
  Key(const Cell& cell, KeyKind kind) {
    if (cell.isNull()) return;
    switch (kind) {
      case KeyKind::number:
      // Text such as "1.10" stays text here and equals only the same writing; "1.0" goes on to
      // setDigits and meets the integer 1.
      case KeyKind::writtenNumber:
        if (cell.kind == Cell::Kind::integer)
          setWhole(cell.integer);
        else if (cell.kind == Cell::Kind::text && mayBeCounted(cell.data))
          setText(cell.data);
        else if (cell.kind == Cell::Kind::real)
          setReal(cell.real);
        else
          setDigits(cell.data);
        break;
      case KeyKind::moment:
        if (const auto date = dateInCondition(cell.data)) setWhole(date->clock);
        break;
      case KeyKind::guid:
        own_ = cell.data;
        // Braces, spaces and the case of letters do not count: "{AB12}" and "ab12" become the same
        // key.
        std::erase_if(own_, [](char c) { return c == '{' || c == '}' || c == ' '; });
        std::ranges::transform(own_, own_.begin(), [](char c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; });
        setText(own_);
        break;
      case KeyKind::text:
        // An integer is compared by its digits, so 12 meets the text "12"; a real gives no key at
        // all.
        if (cell.kind == Cell::Kind::integer) own_ = std::to_string(cell.integer);
        if (cell.kind != Cell::Kind::real) setText(cell.kind == Cell::Kind::integer ? own_ : cell.data);
        break;
    }
  }
  // text_ may point into own_, so a copied key would look into the text of another.
  Key(const Key&) = delete;
  Key& operator=(const Key&) = delete;

  bool isNull() const { return form_ == Form::none; }
  std::uint64_t hash() const {
    std::uint64_t value = form_ == Form::text ? std::hash<std::string_view>()(text_) : number_;
    // The upper 16 bits choose the bucket, so small numbers must be mixed or they would all fall
    // into the first.
    value = (value ^ (value >> 30)) * 0xBF58476D1CE4E5B9;  // neighbours go far apart
    value = (value ^ (value >> 27)) * 0x94D049BB133111EB;
    return value ^ (value >> 31);
  }
  friend bool operator==(const Key& a, const Key& b) {
    return a.form_ == b.form_ && a.number_ == b.number_ && a.text_ == b.text_;
  }

 private:
  enum class Form : std::uint8_t { none, whole, real, text };

  void setWhole(std::int64_t value) { form_ = Form::whole, number_ = static_cast<std::uint64_t>(value); }
  // A long one equals the whole number that it is, and none of those that are rounded to it.
  void setReal(double value) {
    // 3.0 becomes the whole number 3 and so equals an integer 3. From 2^63 on the cast would not
    // be defined, so such values are compared by their bits.
    if (std::fabs(value) < 0x1p63 && value == std::floor(value))
      return setWhole(static_cast<std::int64_t>(value));
    form_ = Form::real, number_ = std::bit_cast<std::uint64_t>(value);
  }
  void setDigits(std::string_view text) {
    // Whole numbers are tried first because a double cannot tell all of them apart beyond 2^53.
    if (const auto whole = longWholeIn(text))
      setWhole(*whole);
    else if (const auto real = numberIn(text))
      setReal(*real);
  }
  void setText(std::string_view text) { form_ = Form::text, text_ = text; }

  Form form_ = Form::none;
  std::uint64_t number_ = 0;
  std::string_view text_;
  std::string own_;
};

bool isNumber(qiroFieldType type) { return type <= qiroFieldTypeDouble || type == qiroFieldTypeOID; }
bool isGuid(qiroFieldType type) { return type == qiroFieldTypeGUID || type == qiroFieldTypeGlobalID; }

// The condition that a row has one of the keys; empty where it cannot be told in a condition.
std::wstring oneOf(const std::vector<Cell>& keys, const FieldInfo& field, KeyKind kind) {
  // Only numbers in number fields and texts in text fields compare in SQL as they do in Key. For
  // other kinds the answer is empty, and the caller reads all rows.
  const bool isPlain = (kind == KeyKind::number && isNumber(field.type)) ||
                       (kind == KeyKind::text && field.type == qiroFieldTypeString);
  std::string list;
  for (const Cell& key : keys) {
    if (key.isNull()) continue;
    if (!isPlain || (kind == KeyKind::number && key.kind != Cell::Kind::integer) ||
        (kind == KeyKind::text && key.kind != Cell::Kind::text))
      return {};
    list += (list.empty() ? "" : ", ") +
            (kind == KeyKind::number ? std::to_string(key.integer) : literal(key.data));
  }
  // Keys 3 and 7 give IN (3, 7). Where all keys were null nothing can match, and "1 = 0" spares
  // reading the table.
  return fromUtf8(list.empty() ? "1 = 0" : identifier(field.name) + " IN (" + list + ")");
}

}  // namespace

KeyKind keyKindOf(qiroFieldType a, qiroFieldType b) {
  // True when one side is of the kind and the other is too or is a string: a date beside a string
  // is compared as a moment.
  const auto meet = [&](auto is) {  // a text beside one is one, too
    return (is(a) && (is(b) || b == qiroFieldTypeString)) || (is(b) && a == qiroFieldTypeString);
  };
  if (meet([](qiroFieldType type) { return type == qiroFieldTypeDate; })) return KeyKind::moment;
  if (meet(isGuid)) return KeyKind::guid;
  if (isNumber(a) && isNumber(b)) return KeyKind::number;
  // An integer beside a string gives writtenNumber, two strings give text.
  return isNumber(a) || isNumber(b) ? KeyKind::writtenNumber : KeyKind::text;
}

Cell writtenKey(RowReader& reader, std::int32_t field, KeyKind kind) {
  const Cell written = kind == KeyKind::writtenNumber ? writtenNumber(reader, field) : Cell();
  return !written.isNull() && mayBeCounted(written.data) ? written : Cell();
}

// Stands in a row once for the key and once for each field; the bytes of texts follow them all.
struct PartnerRows::StoredCell {
  Cell::Kind kind;
  std::uint64_t size;
  std::int64_t value;  // a number, or where its bytes begin in the row
};

PartnerRows::PartnerRows(TableStore& table, const Wish& wish)
    : kind_(wish.kind), key_(wish.key), fields_(wish.fields) {
  // Position 0 of a stored row is the key, so the wished fields begin at 1; with two of them the
  // positions are 1 and 2.
  positions_.assign(wish.table->fields.size(), -1);
  for (std::size_t i = 0; i < fields_.size(); ++i)
    positions_[static_cast<std::size_t>(fields_[i])] = static_cast<std::int32_t>(i + 1);

  RowQuery query;
  query.table = wish.table;
  query.fields = fields_;
  // The key has to be read even if nobody wished for it; cell() still gives null for it then.
  if (std::ranges::find(query.fields, key_) == query.fields.end()) query.fields.push_back(key_);
  const auto nameOf = [&](std::int32_t field) -> const FieldInfo& {
    return wish.table->fields[static_cast<std::size_t>(field)];
  };
  if (!wish.among.empty()) query.where = oneOf(wish.among, nameOf(key_), kind_);
  // Numbers that rows have here alone are in no column.
  if (wish.inOrderOfIds && wish.table->oid >= 0 && !nameOf(wish.table->oid).computed)
    query.order = L"ORDER BY " + fromUtf8(identifier(nameOf(wish.table->oid).name));

  // With equal hashes the row stored earlier comes first, which makes find() return the first of
  // several rows with one key.
  const auto earlier = [](const Entry& a, const Entry& b) {
    return a.hash != b.hash ? a.hash < b.hash : a.row < b.row;
  };
  SortedRuns<Entry, decltype(earlier)> entries;
  const auto reader = table.read(query);
  std::string row;
  const auto keep = [&](const Cell& its) {
    const Key key(its, kind_);
    if (key.isNull()) return;
    // The size before the row is appended is the offset where it will begin, so this must come
    // before add().
    entries.add({key.hash(), rows_.size()});
    add(*reader, its, row);
  };
  while (reader->next()) {
    keep(reader->cell(key_));
    // A row whose key is written 1.10 is stored a second time under that text, so it can be found
    // both by its number and by its writing.
    keep(writtenKey(*reader, key_, kind_));
  }
  buckets_.reserve(kBuckets + 1);
  // Each bucket gets the index of its first entry; one without entries begins where the next does.
  // If the first hash falls into bucket 2, buckets 0, 1 and 2 all begin at 0.
  entries.inOrder([&](const Entry& entry) {
    while (buckets_.size() <= entry.hash >> 48) buckets_.push_back(entries_.size());
    entries_.push_back(entry);
  });
  // Fills the buckets after the last entry and the one extra end, so find() may read the bucket
  // after any other.
  buckets_.resize(kBuckets + 1, entries_.size());
  bytes_ = rows_.read();
  index_ = entries_.read();
}

void PartnerRows::add(RowReader& reader, const Cell& key, std::string& row) {
  std::vector<Cell> cells{key};
  for (const std::int32_t field : fields_) cells.push_back(reader.cell(field));
  // The fixed cells come first and the bytes of texts behind them, so any position is reached
  // without reading the others.
  row.resize(cells.size() * sizeof(StoredCell));
  for (std::size_t i = 0; i < cells.size(); ++i) {
    const Cell& cell = cells[i];
    StoredCell stored{};
    stored.kind = cell.kind;
    stored.value = cell.integer;
    if (cell.kind == Cell::Kind::real) std::memcpy(&stored.value, &cell.real, sizeof(cell.real));
    if (cell.kind == Cell::Kind::text || cell.kind == Cell::Kind::bytes) {
      stored.size = cell.data.size();
      // Counted from the start of the row, not of the storage; read() adds the offset of the row
      // again.
      stored.value = static_cast<std::int64_t>(row.size());
      row += cell.data;
    }
    std::memcpy(row.data() + i * sizeof(StoredCell), &stored, sizeof(StoredCell));
  }
  rows_.append(row);
}

Cell PartnerRows::read(std::uint64_t row, std::size_t position) const {
  StoredCell stored;
  // Copied out because a row may begin at any byte after the texts of the one before.
  std::memcpy(&stored, bytes_.data() + row + position * sizeof(StoredCell), sizeof(StoredCell));
  const auto bytes = [&] {
    return std::string_view(bytes_.data() + row + static_cast<std::uint64_t>(stored.value), stored.size);
  };
  double real = 0;
  switch (stored.kind) {
    case Cell::Kind::integer:
      return Cell::of(stored.value);
    case Cell::Kind::real:
      std::memcpy(&real, &stored.value, sizeof(real));
      return Cell::of(real);
    case Cell::Kind::text:
      return Cell::text(bytes());
    case Cell::Kind::bytes:
      return Cell::bytes(bytes());
    default:
      return {};
  }
}

bool PartnerRows::find(const Cell& wanted) {
  // Forgotten first, so after a search without success cell() gives null and not the row found
  // before.
  found_ = kNone;
  const Key key(wanted, kind_);
  if (key.isNull()) return false;
  const std::uint64_t hash = key.hash();
  const std::span<const Entry> bucket =
      index_.subspan(buckets_[hash >> 48], buckets_[(hash >> 48) + 1] - buckets_[hash >> 48]);
  for (auto entry = std::ranges::lower_bound(bucket, hash, {}, &Entry::hash);
       entry != bucket.end() && entry->hash == hash; ++entry) {
    // Different keys can share a hash, so the key stored at position 0 decides.
    if (!(Key(read(entry->row, 0), kind_) == key)) continue;
    found_ = entry->row;
    return true;
  }
  return false;
}

Cell PartnerRows::cell(std::int32_t field) const {
  const std::int32_t position = positions_[static_cast<std::size_t>(field)];
  return found_ == kNone || position < 0 ? Cell() : read(found_, static_cast<std::size_t>(position));
}

}  // namespace qiro::store
