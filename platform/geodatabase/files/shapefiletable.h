// A shapefile, or a dBASE table without shapes, as a table. Its ids are the places of its rows, from 0 on;
// a deleted row leaves its place empty until the file is packed, which happens when the last user of the
// table goes.
#pragma once

#include "platform/geodatabase/files/dbffile.h"
#include "platform/geodatabase/files/shpfile.h"
#include "platform/geodatabase/files/tablelock.h"

namespace qiro::store {

class ShapefileTable final : public TableStore, public std::enable_shared_from_this<ShapefileTable> {
 public:
  // `base`: the path without its extension; `name`: what the workspace calls the table.
  ShapefileTable(const std::wstring& base, const std::wstring& name, RandomFile::Mode mode);
  ~ShapefileTable() override;

  static void create(const std::wstring& base, const TableInfo& info);
  // Whether a file is one that packing writes, and no dataset.
  static bool isOfPacking(std::wstring_view name);

  std::shared_ptr<const TableInfo> info() override { return info_; }
  std::unique_ptr<RowReader> read(const RowQuery& query) override;
  std::int64_t count(const RowQuery& query) override;
  Box extent() override;
  std::unique_ptr<RowWriter> writer() override;
  void update(std::int64_t id, std::span<const std::int32_t> fields, std::span<const Cell> values) override;
  void remove(std::span<const std::int64_t> ids) override;
  void flush() override;
  void setReference(ISpatialReference* reference) override;

 private:
  friend class ShapefileReader;
  friend class ShapefileWriter;

  std::uint32_t rows() const;
  Cell cell(std::uint32_t row, std::int32_t field);
  std::int64_t insert(std::span<const Cell> row);
  std::string recordOf(const Cell& shape) const;
  void pack();
  void findExtent();

  // Changes see what other programs have written, and keep them out until they are flushed.
  class Changing;
  void startChanging();
  void refresh();

  std::wstring base_;
  TableLock lock_;
  DbfFile attributes_;
  std::unique_ptr<ShpFile> shapes_;  // null for a table without
  std::shared_ptr<TableInfo> info_;
  std::int32_t firstAttribute_ = 1;
  std::string blob_;
  bool changing_ = false;
  bool deleted_ = false;
  bool shapesChanged_ = false;
  bool extentIsOld_ = false;
};

}  // namespace qiro::store
