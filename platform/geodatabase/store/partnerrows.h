// The rows of a table by a key, for who looks up many of them.
//
//   PartnerRows owners(*table, {.key = id, .fields = {name, street}});
//   if (owners.find(lot->cell(ownerId))) use(owners.cell(name));
//
// Of rows with the same key the first one is found. They lie in scratch files, so memory does not grow.
#pragma once

#include <array>

#include "platform/geodatabase/store/rowstore.h"
#include "platform/os/scratchfile.h"

namespace qiro::store {

// What two fields are compared as.
enum class KeyKind : std::uint8_t { number, writtenNumber, text, moment, guid };
KeyKind keyKindOf(qiroFieldType a, qiroFieldType b);
// What a number of a text table is to texts: 1.10 is a partner of 1.10 before it is one of 1.1. Good until the next call;
// none for other keys.
Cell writtenKey(RowReader& reader, std::int32_t field, KeyKind kind);

class PartnerRows {
 public:
  struct Wish {
    const TableInfo* table = nullptr;
    std::int32_t key = -1;
    KeyKind kind = KeyKind::text;
    std::vector<std::int32_t> fields;
    bool inOrderOfIds = false;
    std::vector<Cell> among;  // keys that will be asked for, where they are few; empty for all
  };
  PartnerRows(TableStore& table, const Wish& wish);

  bool find(const Cell& key);
  // A value of the row found last; null for a field that was not wished for, and when none was found.
  Cell cell(std::int32_t field) const;

 private:
  struct Entry {
    std::uint64_t hash;
    std::uint64_t row;  // where it begins in rows_
  };
  struct StoredCell;
  static constexpr std::size_t kBuckets = 1 << 16;

  void add(RowReader& reader, const Cell& key, std::string& row);
  Cell read(std::uint64_t row, std::size_t position) const;

  const KeyKind kind_;
  const std::int32_t key_;
  std::vector<std::int32_t> positions_;  // of each field of the table in a stored row; -1 for none
  std::vector<std::int32_t> fields_;
  ScratchArray<char> rows_;
  ScratchArray<Entry> entries_;         // in the order of their hashes
  std::vector<std::uint64_t> buckets_;  // where the entries begin whose hashes begin alike
  std::span<const char> bytes_;
  std::span<const Entry> index_;
  std::uint64_t found_ = kNone;
  static constexpr std::uint64_t kNone = ~std::uint64_t{0};
};

}  // namespace qiro::store
