// The rows of a table as points: its fields, and behind them a shape that is made from two or three of them.
// It is read, never written.
#pragma once

#include <array>
#include <mutex>

#include "platform/geodatabase/store/rowstore.h"
#include "platform/geodatabase/store/shapes.h"

namespace qiro::store {

// Which fields hold the coordinates: x, y, and z or an empty name.
using CoordinateFields = std::array<std::wstring, 3>;

class EventTable final : public TableStore {
 public:
  // `makeName` makes the name that opens these points again.
  EventTable(std::shared_ptr<TableStore> table, CoordinateFields fields, ComPtr<ISpatialReference> reference,
             std::function<ComPtr<IName>()> makeName);

  static std::wstring nameFor(std::wstring_view table);

  std::shared_ptr<const TableInfo> info() override;
  bool isInPlace() override { return table_->isInPlace(); }
  ComPtr<IName> derivedName() override { return makeName_(); }
  std::unique_ptr<RowReader> read(const RowQuery& query) override;
  std::int64_t count(const RowQuery& query) override;
  Box extent() override;

 private:
  // What the table was, and what it makes of these points.
  struct Known {
    std::shared_ptr<const TableInfo> table, own;
    std::array<std::int32_t, 3> coordinates;  // -1 for no z
  };
  std::shared_ptr<const Known> known();

  std::shared_ptr<TableStore> table_;
  CoordinateFields fields_;
  ShapeColumn shape_;
  std::function<ComPtr<IName>()> makeName_;
  std::shared_ptr<const Known> known_;
  std::mutex mutex_;
};

}  // namespace qiro::store
