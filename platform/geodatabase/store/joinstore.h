// Two tables as one that can be read: each row of the first, and beside it the first row of the second that
// has the same key.
//
//   JoinStore lots({lotsStore, L"OWNER_ID"}, {ownersStore, L"ID"}, JoinStore::Unmatched::stay);
//
// Fields are called "lots.NAME", "owners.NAME". Conditions and orders may leave out the table where the name
// alone says which field is meant. What is asked of the first table alone, it finds itself.
//
// A search reads the second table once, and only the fields that are wanted, into a scratch file; the rows of
// the first one stream by. Memory does not grow with either.
#pragma once

#include <mutex>

#include "platform/geodatabase/condition.h"
#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

class JoinStore final : public TableStore {
 public:
  struct Side {
    std::shared_ptr<TableStore> table;
    std::wstring key;
    bool isJoined = false;  // its fields have the names of their tables already
    bool isOrdered = true;  // its rows come in a lasting order; else they are asked for in that of their ids
  };
  enum class Unmatched : std::uint8_t { stay, go };

  JoinStore(Side first, Side second, Unmatched unmatched);

  std::shared_ptr<const TableInfo> info() override;
  bool isInPlace() override { return first_.table->isInPlace(); }  // its rows are those of the first
  std::unique_ptr<RowReader> read(const RowQuery& query) override;
  std::int64_t count(const RowQuery& query) override;
  std::optional<std::int64_t> changesOfOthers() override { return first_.table->changesOfOthers(); }
  Box extent() override { return first_.table->extent(); }
  TableStore& first() const { return *first_.table; }

  // What a join is made of, as long as neither table changes. Shapes and rasters of the second table and
  // rasters of the first are left out.
  struct Layout {
    TableInfo info;
    std::shared_ptr<const TableInfo> first, second;
    std::vector<std::int32_t> fieldsOfFirst,
        fieldsOfSecond;  // of each field of the join, the first ones first
    std::int32_t firstKey = -1, secondKey = -1;

    bool isOfFirst(std::int32_t field) const {
      return static_cast<std::size_t>(field) < fieldsOfFirst.size();
    }
    std::int32_t place(std::int32_t field) const;  // in its own table
  };
  std::shared_ptr<const Layout> layout();

 private:
  const Side first_, second_;
  const Unmatched unmatched_;
  std::mutex mutex_;  // threads share the table
  std::shared_ptr<const Layout> layout_;
};

// What a join is called.
std::wstring joinedName(const std::wstring& first, const std::wstring& second);

}  // namespace qiro::store
