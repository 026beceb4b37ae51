// The rows of a shapefile that a query asks for. Only rows that may be wanted are looked at, and of those
// first the envelope in front of the shape, then the attributes that the condition names.
#pragma once

#include "platform/geodatabase/files/dbffile.h"
#include "platform/geodatabase/files/shpfile.h"
#include "platform/geodatabase/store/rowfilter.h"
#include "platform/geodatabase/store/searchbox.h"

namespace qiro::store {

// The files as they are when the reading begins. They stay open as long as somebody reads them.
struct OpenShapefile {
  std::shared_ptr<const TableInfo> info;
  std::shared_ptr<DbfFile> attributes;
  std::shared_ptr<ShpFile> shapes;  // null for a table without
  std::int32_t firstAttribute() const { return shapes ? 2 : 1; }
};

class ShapefileReader final : public RowReader {
 public:
  // `candidates`: the rows that may be wanted, in the order in which they come; all when there is none.
  ShapefileReader(OpenShapefile parts, const RowQuery& query,
                  std::optional<std::vector<std::int64_t>> candidates);

  bool next() override;
  std::int64_t id() override { return row_; }
  Cell cell(std::int32_t field) override;

 private:
  void readOnly(const IdRange& ids);
  bool findNext();
  bool passes(std::int64_t row);
  std::string_view record();

  OpenShapefile parts_;
  DbfRows attributes_;
  std::optional<ShpRecords> shapes_;
  std::int64_t end_;
  std::optional<SearchBox> box_;
  std::unique_ptr<RowFilter> filter_;  // null when all rows pass
  std::optional<std::vector<std::int64_t>> candidates_;
  std::size_t next_ = 0;
  std::int64_t row_ = 0;
  bool chosen_ = false;  // the candidates are the answer
  std::string blob_;
};

}  // namespace qiro::store
