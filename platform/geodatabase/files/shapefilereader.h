// The rows of a shapefile that a query asks for. Only rows that may be wanted are looked at, and of those
// first the envelope in front of the shape, then the attributes that the condition names. Other programs may write until
// the first row is wanted. Where rows were chosen before they come, they are looked at again once somebody has written.
// Files keep no state for their readers: where others have put new rows in the place of some that were to come, or other
// files in the place of these, that is told at the end.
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

class ShapefileTable;

class ShapefileReader final : public RowReader {
 public:
  ShapefileReader(std::weak_ptr<ShapefileTable> table, OpenShapefile parts, const RowQuery& query);

  bool next() override;
  std::int64_t id() override { return row_; }
  Cell cell(std::int32_t field) override;
  std::shared_ptr<void> hold(std::vector<std::int64_t>& rows) override;

 private:
  void findTold(const TableInfo& told, const std::vector<std::int32_t>& wanted);
  Cell cellNow(std::int32_t field);
  void begin();
  void choose();
  void readOnly(const IdRange& ids);
  bool findNext();
  bool isStillMeant(std::int64_t row);
  std::vector<RecordFile::State> states() const;
  bool hasChanged();
  void forget();
  bool passes(std::int64_t row);
  bool isRow(std::int64_t row);
  void tellRenewed();
  void requireSameRows() const;
  [[noreturn]] void refuseChanged() const;
  std::string_view record();

  std::vector<std::int32_t> places_;  // of the fields that the caller was told; empty where they are the same
  std::weak_ptr<ShapefileTable> table_;  // that is open; its readers may outlive it
  OpenShapefile parts_;
  DbfRows attributes_;
  std::optional<ShpRecords> shapes_;
  std::int64_t end_ = 0;
  std::int64_t count_ = 0;                // of the places when it began
  std::uint64_t rowsOfOthers_ = 0;        // what the table knew of then
  std::vector<RecordFile::State> begun_;  // the files then
  bool areGone_ = false;                  // rows that were deleted since
  std::optional<SearchBox> box_;
  std::unique_ptr<RowFilter> filter_;                    // null when all rows pass
  std::optional<std::vector<std::int64_t>> candidates_;  // in the order in which they come; all for none
  std::size_t next_ = 0;
  std::int64_t row_ = 0;
  bool isStable_ = false;  // rows are changed on the way
  bool isBegun_ = false;
  bool isChosen_ = false;                // the candidates are the answer
  std::vector<RecordFile::State> seen_;  // of the files, when they were
  bool areOld_ = false;                  // somebody has written since
  std::string blob_;
};

}  // namespace qiro::store
