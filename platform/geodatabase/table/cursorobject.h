// Cursors. A ReadCursor goes over rows and, when it was opened for that, changes them on the way; an
// InsertCursor appends.
#pragma once

#include "platform/geodatabase/deletedmeanwhile.h"
#include "platform/geodatabase/insertundo.h"
#include "platform/geodatabase/newrows.h"
#include "platform/geodatabase/table/search.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/workspace/changes.h"

namespace qiro {

class ReadCursor final : public Object<ICursor, IFeatureCursor, ITakenRows> {
 public:
  ReadCursor(ComPtr<TableObject> table, Search search, bool recycling, bool updating);
  // Rows of the table that have been read before.
  ReadCursor(ComPtr<TableObject> table, Search search, std::unique_ptr<store::RowReader> rows);
  ~ReadCursor() override;

  bool isUpdating() const { return updating_; }
  std::optional<std::int64_t> filling() const { return search_.filling; }  // of selected rows

  HRESULT QueryInterface(REFIID id, void** out) override;
  HRESULT get_Fields(IFields** fields) override;
  HRESULT FindField(const wchar_t* name, std::int32_t* index) override;
  HRESULT NextRow(IRow** row) override;
  HRESULT NextFeature(IFeature** feature) override;
  HRESULT UpdateRow(IRow* row) override;
  HRESULT UpdateFeature(IFeature* feature) override { return UpdateRow(feature); }
  HRESULT DeleteRow() override;
  HRESULT DeleteFeature() override { return DeleteRow(); }
  HRESULT InsertRow(IRowBuffer* buffer, VARIANT* id) override;
  HRESULT InsertFeature(IFeatureBuffer*, VARIANT* id) override { return InsertRow(nullptr, id); }
  HRESULT Flush() override;
  bool IsDeleted(std::int64_t row) override;
  void GoBackTo(std::int64_t row) override;

 private:
  template <class Row>
  HRESULT next(Row** row);
  bool findNext();
  bool goesOn();
  void letGo();

  ComPtr<TableObject> table_;
  Search search_;
  std::optional<DeletedMeanwhile> deleted_;  // where rows are only read
  std::unique_ptr<store::RowReader> reader_;
  ComPtr<RowObject> row_;
  UnkeptRows unkept_;
  bool recycling_;
  bool updating_;
  bool ended_ = false;
  // Servers choose the rows when they are asked, and send some ahead; files choose them with the first one.
  const bool isAhead_;
  bool isBegun_ = isAhead_;
  std::int64_t filling_ = 0;  // of the rows that come, where they are changed (GrowingTable::filling)
  bool isRefilled_ = false;
};

class InsertCursor final
    : public Object<ICursor, IFeatureCursor, IGlobalIdInsertCursor, IInsertUndo, INewRows> {
 public:
  InsertCursor(ComPtr<TableObject> table, bool buffered);
  ~InsertCursor() override;

  HRESULT QueryInterface(REFIID id, void** out) override;
  HRESULT get_Fields(IFields** fields) override;
  HRESULT FindField(const wchar_t* name, std::int32_t* index) override;
  HRESULT InsertRow(IRowBuffer* buffer, VARIANT* id) override { return insert(buffer, id, false); }
  HRESULT InsertFeature(IFeatureBuffer* buffer, VARIANT* id) override { return insert(buffer, id, false); }
  HRESULT InsertRowWithGlobalID(IRowBuffer* buffer, VARIANT* id) override { return insert(buffer, id, true); }
  HRESULT UndoInserts() override;
  HRESULT CreateRowBuffer(IRowBuffer** buffer) override;
  HRESULT Flush() override;

  HRESULT NextRow(IRow** row) override;
  HRESULT NextFeature(IFeature** feature) override;
  HRESULT UpdateRow(IRow*) override { return refuse(); }
  HRESULT UpdateFeature(IFeature*) override { return refuse(); }
  HRESULT DeleteRow() override { return refuse(); }
  HRESULT DeleteFeature() override { return refuse(); }

 private:
  HRESULT insert(IUnknown* buffer, VARIANT* id, bool keepGlobalId);
  void flush();
  HRESULT refuse();
  ComPtr<RowObject> ownRow(IUnknown* buffer);

  ComPtr<TableObject> table_;
  std::shared_ptr<RowLayout> layout_;
  std::unique_ptr<store::RowWriter> writer_;
  // Rows of other tables come field by field: equal ones as they are, others through their value.
  struct Source {
    std::int32_t field = -1;  // -1: nothing comes
    bool asItIs = false;
  };
  void matchFields(const RowLayout& source);
  std::vector<Source> sources_;
  std::shared_ptr<const store::TableInfo> sourceInfo_;  // what sources_ was made for
  ComPtr<RowObject> converted_;
  UnkeptRows written_;                           // until it goes, the rows may be taken back
  bool isWaiting_ = false, hasFlushed_ = false;  // some of them
  bool buffered_;
};

}  // namespace qiro
