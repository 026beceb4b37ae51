// GpCursorRow: the row that a script gets from a cursor. Its fields are properties: "row.NAME". A cursor
// points one at row after row, and makes another when the script has kept it.
//
// In the script's own process the values are those of the row. Behind a host they are a property set; what
// the script sets is marked, and goes to the host when the row is written.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "platform/com/propertyset.h"
#include "platform/geodatabase/table.h"
#include "qiro/scripting/gpdescribegeometry.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/scripting/openrows.h"

namespace qiro {

// What all rows of a cursor have in common.
struct CursorTraits {
  struct Column {
    String name;
    qiroFieldType type = qiroFieldTypeUnknown;
    bool nullable = false;
  };
  void findColumns();                                // of the fields
  std::int32_t find(std::wstring_view field) const;  // -1 for none

  ComPtr<IFields> fields;
  ComPtr<ITable> table;  // null behind a host
  bool update = false;
  bool insert = false;
  RowAccess access = RowAccess::insert;
  qiroGeometryType geometryType = qiroGeometryNull;
  ComPtr<ISpatialReference> reference;
  VARIANT_BOOL hasM = VARIANT_FALSE;
  VARIANT_BOOL hasZ = VARIANT_FALSE;
  double defaultZ = 0;
  ComPtr<GpScriptBase> script;  // whose pipe leads to the host; null without one
  std::vector<Column> columns;
  std::int32_t geometryColumn = -1;                       // the first one
  std::unordered_map<std::wstring, std::int32_t> places;  // by name, and by it in small letters
};

class GpCursorRow final : public DispatchObject<IGpCursorRow2> {
 public:
  explicit GpCursorRow(std::shared_ptr<const CursorTraits> traits) : traits_(std::move(traits)) {}
  bool isHeldByOthers();
  const wchar_t* GetClassNameW() override { return L"GpCursorRow"; }
  DispatchClass& GetClass() override { return s_class; }
  static DispatchClass s_class;

  HRESULT GetIDsOfNames(REFIID id, LPOLESTR* names, UINT count, LCID locale, DISPID* ids) override;
  HRESULT Invoke(DISPID id, REFIID riid, LCID locale, WORD flags, DISPPARAMS* params, VARIANT* result,
                 EXCEPINFO* exception, UINT* argumentError) override;

  HRESULT UpdateRow(ICursor* cursor, std::int32_t pipedCursor) override;
  HRESULT InsertRow(ICursor* cursor, std::int32_t pipedCursor) override;
  HRESULT DeleteRow(ICursor* cursor, std::int32_t pipedCursor) override;
  HRESULT SetValue(const wchar_t* field, const VARIANT& value) override;
  HRESULT GetValue(const wchar_t* field, VARIANT* value) override;
  HRESULT SetNull(const wchar_t* field) override;
  HRESULT get_IsNull(const wchar_t* field, VARIANT_BOOL* null) override;
  HRESULT SetRow(IRowBuffer* buffer, IPropertySet* pipedValues) override;
  HRESULT get_IsInsertCursor(VARIANT_BOOL* insert) override;
  HRESULT GetOIDandGeomFieldNames(BSTR* oidField, BSTR* geometryField) override;

 private:
  const CursorTraits::Column* column(const wchar_t* name, std::int32_t& index) const;
  bool canWrite() const { return traits_->update || traits_->insert; }
  HRESULT read(std::int32_t index, VARIANT* value) const;
  HRESULT write(std::int32_t index, const VARIANT& value);
  HRESULT InternalSetValue(std::int32_t index, const VARIANT& value);
  HRESULT InternalGetValue(std::int32_t index, VARIANT* value);
  HRESULT showGeometry(VARIANT* value);
  HRESULT CreateSetGeometry(IDispatch* source);
  HRESULT ReturnPipedRow(std::int32_t cursor, bool insert);

  std::shared_ptr<const CursorTraits> traits_;
  ComPtr<IRowBuffer> buffer_;
  ComPtr<IPropertySet> pipedValues_;
  std::vector<bool> set_;  // by the script, since the row is here
  ComPtr<GpDescribeGeometry> shown_;
  std::int32_t inserted_ = 0;
};

}  // namespace qiro
