// GpEnumObject: what scripts walk through with Next until nothing comes: fields, indexes, the elements of an
// array, or the rows of a cursor.
//
//   const auto rows = make<GpEnumObject>();
//   RETURN_IF_FAILED(rows->setRows(std::move(opened)));
//
// The cursor ends when the object goes or is filled anew: what was written is then kept. A process that was forked
// meanwhile leaves it to its parent.
#pragma once

#include <functional>

#include "src/scripting/rows/gpcursorrow.h"

namespace qiro {

class GpEnumObject final : public DispatchObject<IGpEnumObject> {
 public:
  GpEnumObject();
  const wchar_t* GetClassNameW() override { return L"GpEnumObject"; }
  DispatchClass& GetClass() override { return s_class; }
  static DispatchClass s_class;

  HRESULT setRows(std::unique_ptr<ScriptRows> rows);
  // For a search: how the rows are opened again when others have given their table other fields before the first one came.
  using Open = std::function<HRESULT(std::unique_ptr<ScriptRows>& rows)>;
  void openAgainBy(Open open) { open_ = std::move(open); }
  // For a cursor that somebody else has opened; comes before SetCursor. `script` only where a host has the
  // cursor. The transaction is committed when the cursor ends.
  HRESULT SetPipeAndTable(GpScriptBase* script, ITable* table, ITransactionsObject* transactions);
  HRESULT SetArray(IArray* array);
  HRESULT closeCursor();
  bool hasCursor() const { return rows_ != nullptr; }

  HRESULT Reset() override { return next_ = 0, S_OK; }  // of a list; a cursor does not go back
  HRESULT Next(IDispatch** object) override;
  HRESULT NewRow(IDispatch** row) override;
  HRESULT SetFields(IFields* fields, const wchar_t* pattern, const wchar_t* type) override;
  HRESULT SetIndexes(IIndexes* indexes, const wchar_t* pattern) override;
  HRESULT SetCursor(ICursor* cursor, std::int32_t pipedCursor, IFields* fields, IGPFieldInfo* fieldInfo,
                    IRowBuffer* buffer, IPropertySet* pipedValues, VARIANT_BOOL update, std::int32_t mode,
                    qiroGeometryType geometryType, ISpatialReference* reference, VARIANT_BOOL hasM,
                    VARIANT_BOOL hasZ, double defaultZ) override;
  HRESULT UpdateRow(IDispatch* row) override;
  HRESULT InsertRow(IDispatch* row) override;
  HRESULT DeleteRow(IDispatch* row) override;

 protected:
  void OnFinalRelease() override;

 private:
  bool matches(const wchar_t* pattern, const BString& name) const;
  HRESULT clear();
  RowPurpose purpose() const { return rows_->kind().purpose; }
  HRESULT nextRow(RowValues& values);
  HRESULT show(ComPtr<GpCursorRow> row, IDispatch** object);
  HRESULT checkCurrent(IDispatch* row) const;
  HRESULT checkProcess() const;

  ComPtr<IGPUtilities> utilities_;
  std::vector<ComPtr<IUnknown>> items_;
  std::size_t next_ = 0;

  ComPtr<GpScriptBase> script_;
  ComPtr<ITable> table_;
  ComPtr<ITransactionsObject> transactions_;

  std::shared_ptr<ScriptRows> rows_;
  std::shared_ptr<const CursorTraits> traits_;
  Open open_;                    // until somebody has a row, and with it the fields
  ComPtr<GpCursorRow> current_;  // on which the cursor stands
  unsigned forks_ = 0;           // before the cursor was opened
};

}  // namespace qiro
