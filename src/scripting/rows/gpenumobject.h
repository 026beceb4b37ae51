// GpEnumObject: what scripts walk through with Next until nothing comes: fields, indexes, the elements of an
// array, or the rows of a cursor.
//
//   const auto rows = make<GpEnumObject>();
//   rows->SetPipeAndTable(nullptr, table, nullptr);
//   RETURN_IF_FAILED(rows->SetCursor(cursor, 0, fields, …));
//
// The cursor ends when the object goes or is filled anew: what was written is then kept. A row that the
// script keeps has its values as long as that.
#pragma once

#include "src/scripting/rows/gpcursorrow.h"

namespace qiro {

class GpEnumObject final : public DispatchObject<IGpEnumObject> {
 public:
  GpEnumObject();
  const wchar_t* GetClassNameW() override { return L"GpEnumObject"; }
  DispatchClass& GetClass() override { return s_class; }
  static DispatchClass s_class;

  // Comes before SetCursor. `script` only where a host has the cursor. The transaction is committed, and the
  // edits are closed, when the cursor ends.
  HRESULT SetPipeAndTable(GpScriptBase* script, ITable* table, ITransactionsObject* transactions);
  void SetEdits(EditBracket edits) { edits_ = std::move(edits); }
  // For the rows of a host, which is not told of an area: those outside are passed over here.
  void SetArea(ComPtr<IGeometry> area) { area_ = std::move(area); }
  HRESULT SetArray(IArray* array);
  HRESULT closeCursor();
  bool hasCursor() const { return cursor_ || pipedCursor_ != 0; }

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
  HRESULT show(IRowBuffer* buffer, IPropertySet* pipedValues, IDispatch** row);
  HRESULT checkCurrent(IDispatch* row) const;
  HRESULT CopyRow(IGpCursorRow2* source, IDispatch** copy);
  HRESULT PipedNextRow(ComPtr<IPropertySet>& values, ComPtr<IGeometry>& shape);
  HRESULT pipedNextRowInArea(ComPtr<IPropertySet>& values);

  ComPtr<IGPUtilities> utilities_;
  std::vector<ComPtr<IUnknown>> items_;
  std::size_t next_ = 0;

  CursorTraits traits_;
  ComPtr<ICursor> cursor_;
  std::int32_t pipedCursor_ = 0;
  ComPtr<ITransactionsObject> transactions_;
  EditBracket edits_;
  ComPtr<IGeometry> area_;
  std::shared_ptr<const CursorTraits> traitsOfRows_;  // null until there is a row
  ComPtr<GpCursorRow> row_;
};

}  // namespace qiro
