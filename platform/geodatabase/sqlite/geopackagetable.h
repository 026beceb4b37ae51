// One table of a GeoPackage: reading, writing, and the spatial index that goes with it.
#pragma once

#include "platform/geodatabase/sqlite/packedindex.h"
#include "platform/geodatabase/sqlite/tableschema.h"

namespace qiro::store {

class GeoPackageTable final : public TableStore, public std::enable_shared_from_this<GeoPackageTable> {
 public:
  GeoPackageTable(std::shared_ptr<GeoPackageStore> store, std::wstring_view name);
  ~GeoPackageTable() override;

  std::shared_ptr<const TableInfo> info() override;
  std::unique_ptr<RowReader> read(const RowQuery& query) override;
  std::int64_t count(const RowQuery& query) override;
  Box extent() override;

  std::unique_ptr<RowWriter> writer() override;
  void update(std::int64_t id, std::span<const std::int32_t> fields, std::span<const Cell> values) override;
  void remove(std::span<const std::int32_t> ids) override;
  void flush() override;

  void addField(const FieldInfo& field) override;
  void deleteField(std::wstring_view name) override;
  void alter(const TableInfo& info) override;
  void setReference(ISpatialReference* reference) override;
  std::vector<IndexInfo> indexes() override;
  void addIndex(const IndexInfo& index) override;
  void deleteIndex(std::wstring_view name) override;

  GeoPackageStore& store() { return *store_; }
  std::shared_ptr<const TableSchema> schema();
  void renamed(std::wstring_view name);

  // Told of every row that a writer inserts. Once there are many of them the triggers that keep the
  // spatial index are dropped, and the index is written in one go by settle.
  void inserted(std::int64_t id, const Box& box);
  void settle();
  void abandon();  // the transaction is undone, and the triggers are back

 private:
  void noteChange(const Box& box);
  void writeContents();
  Box exactExtent(const TableSchema& schema);
  void buildSpatialIndex();
  std::size_t indexedRows(const TableSchema& schema);

  std::shared_ptr<GeoPackageStore> store_;
  std::wstring name_;
  std::shared_ptr<const TableSchema> schema_;
  std::uint64_t generation_ = 0;

  std::vector<std::int32_t> updatedFields_;  // what updateStatement_ was made for
  Statement updateStatement_;
  std::shared_ptr<const TableSchema> updateSchema_;

  std::vector<IndexEntry> loaded_;     // rows that the spatial index does not know yet
  std::vector<std::string> triggers_;  // dropped while loading
  std::size_t insertedInARow_ = 0;
  bool loading_ = false;
  bool changed_ = false;
  Box grown_;
};

}  // namespace qiro::store
