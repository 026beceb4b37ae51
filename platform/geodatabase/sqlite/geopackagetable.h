// One table of a GeoPackage: reading, writing, and what goes with its rows.
#pragma once

#include "platform/geodatabase/sqlite/contentsentry.h"
#include "platform/geodatabase/sqlite/knownrows.h"
#include "platform/geodatabase/sqlite/tableschema.h"
#include "platform/geodatabase/store/deletions.h"
#include "platform/geodatabase/store/growingtable.h"
#include "platform/geodatabase/store/recognisedtable.h"

namespace qiro::store {

class ShapeFitter;

class GeoPackageTable final : public TableStore,
                              public RecognisedTable,
                              public GrowingTable,
                              public std::enable_shared_from_this<GeoPackageTable> {
 public:
  GeoPackageTable(std::shared_ptr<GeoPackageStore> store, std::wstring_view name);
  ~GeoPackageTable() override;

  std::shared_ptr<const TableInfo> info() override;
  bool isInPlace() override;
  Test recognise() override;
  std::optional<std::int64_t> lastRow() override;
  std::int64_t filling() override;
  std::unique_ptr<RowReader> read(const RowQuery& query) override;
  std::int64_t count(const RowQuery& query) override;
  std::optional<std::int64_t> changesOfOthers() override;
  bool isSmall() override;
  Box extent() override;

  std::unique_ptr<RowWriter> writer() override;
  std::unique_ptr<RowWriter> writerOf(const TableInfo& known) override;
  void updateOf(const TableInfo& known, std::int64_t id, std::span<const std::int32_t> fields,
                std::span<const Cell> values) override;
  void remove(std::span<const std::int64_t> ids) override;
  void flush() override;
  bool takesIds(const std::function<std::int64_t()>& last) override;

  void addField(const FieldInfo& field) override;
  void deleteField(std::wstring_view name) override;
  void alter(const TableInfo& info) override;
  void setReference(ISpatialReference* reference) override;
  std::vector<IndexInfo> indexes() override;
  const std::vector<IndexInfo>& attributeIndexes();
  void addIndex(const IndexInfo& index) override;
  void deleteIndex(std::wstring_view name) override;

  GeoPackageStore& store() { return *store_; }
  std::shared_ptr<const TableSchema> schema();
  // The same for who knows rows by their ids: these mean others once the table was replaced. Throws then.
  std::shared_ptr<const TableSchema> schemaOfRows();
  std::shared_ptr<const TableSchema> schemaToWrite();  // the same for who has begun to write
  void renamed(std::wstring_view name);
  void rest() { updateStatement_ = {}, updateSchema_.reset(); }  // keeps no statement

  // Runs a statement that changes rows. Where a trigger refuses them by RAISE(FAIL), they would stay changed.
  void write(Statement& statement);
  // How often this process has begun to write rows here.
  std::uint64_t writes() const { return writes_; }
  void countWrite() { ++writes_; }
  // Told of every row that a writer inserts, with the box of its shape.
  void inserted(const TableSchema& schema, std::int64_t id, const Box& box);
  // Its own program has changed it by other roads than this object, or undone what it had changed.
  void hasChanged() { ++writes_, knownRows_.reset(); }
  // Behind an undone transaction it may have its old name again: then it is found there.
  void follow(const std::wstring& name);
  const std::wstring& name() const { return name_; }
  std::int64_t entry() const { return opened_->entry; }
  // Before a transaction is undone, for a table that does not count (GivenIds): its rows count as deleted.
  void noteGivenIds();
  // For the next row behind `last`, where the table itself would give it the id of one that was deleted here: who has selected
  // that one does not mean the new one.
  std::optional<std::int64_t> idBehindDeleted(const TableSchema& schema, std::int64_t last);

 private:
  void forgetColumn(std::wstring_view name);
  void noteChange(const Box& box);
  bool isSameTable(const std::shared_ptr<const TableSchema>& now);
  const CountedFilling& countedFilling();
  std::atomic<std::int64_t>& lastDeleted();
  bool givesIdsAgain(const TableSchema& schema);
  std::wstring nameInCounts() const;
  Box readExtent(const TableSchema& schema);
  Box exactExtent(const TableSchema& schema);

  std::shared_ptr<GeoPackageStore> store_;
  std::wstring name_;
  std::shared_ptr<const TableSchema> schema_;
  std::uint64_t generation_ = 0;
  std::shared_ptr<ContentsEntry> contents_;
  std::shared_ptr<const TableSchema> opened_;  // what it was then
  std::shared_ptr<const TableSchema> seen_;    // when somebody last asked whether it is in place
  std::shared_ptr<const TableSchema> asked_;   // whether its old index can go
  std::optional<KnownRows> knownRows_;
  bool isReplaced_ = false;
  std::optional<CountedFilling> countedFilling_;
  std::atomic<std::int64_t>* lastDeleted_ = nullptr;
  std::uint64_t writes_ = 0;

  std::vector<std::int32_t> updatedFields_;  // what updateStatement_ was made for
  Statement updateStatement_;
  std::shared_ptr<const TableSchema> updateSchema_;
  std::shared_ptr<ShapeFitter> updatedFitter_;
};

}  // namespace qiro::store
