// GpCursorRow: a row that a script has from a cursor. Its fields are properties: "row.NAME".
//
// It is a value: it keeps what it was made with and what the script sets, wherever the cursor goes. What was
// set goes into the data when the cursor gets the row back.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "platform/com/propertyset.h"
#include "platform/geodatabase/meantfield.h"
#include "platform/geodatabase/table.h"
#include "qiro/scripting/gpdescribegeometry.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/scripting/openrows.h"

namespace qiro {

// The fields of a cursor's rows, as its rows look them up.
struct CursorTraits {
  struct Column {
    String name;
    qiroFieldType type = qiroFieldTypeUnknown;
    bool nullable = false;
    bool isComputed = false;     // by the table
    bool isLargeNumber = false;  // a whole one of 64 bits
  };
  CursorTraits(std::shared_ptr<ScriptRows> rows, ComPtr<IFields> fields);
  std::int32_t find(std::wstring_view field) const;  // -1 for none
  HRESULT refuse(const wchar_t* field) const;        // one that there is not

  std::weak_ptr<ScriptRows> rows;  // while the cursor is open
  RowsKind kind;
  ComPtr<IFields> fields;  // under the names that scripts see
  NamedFields named;
  std::optional<NamedFields> joined;  // of a layer with a join; those of the cursor have these places there:
  std::vector<std::int32_t> placesOfJoined;
  std::vector<Column> columns;
  std::int32_t geometryColumn = -1;  // the first one
  mutable std::mutex mutex;
  mutable std::unordered_map<std::wstring, std::int32_t> places;  // by name, and as it was called
};

class GpCursorRow final : public DispatchObject<IGpCursorRow2> {
 public:
  // A new row has no values yet.
  explicit GpCursorRow(std::shared_ptr<const CursorTraits> traits, RowValues values = {})
      : traits_(std::move(traits)), values_(std::move(values)) {}
  const RowValues& written() const { return written_; }  // by the script, as it gave them
  bool isOf(const CursorTraits& cursor) const { return traits_.get() == &cursor; }
  // Takes over what the row of another cursor has. What that does not have stays unset; a value that this one
  // refuses ends the copy.
  HRESULT copyFrom(GpCursorRow& source);

  const wchar_t* GetClassNameW() override { return L"GpCursorRow"; }
  DispatchClass& GetClass() override { return s_class; }
  static DispatchClass s_class;

  HRESULT GetIDsOfNames(REFIID id, LPOLESTR* names, UINT count, LCID locale, DISPID* ids) override;
  HRESULT Invoke(DISPID id, REFIID riid, LCID locale, WORD flags, DISPPARAMS* params, VARIANT* result,
                 EXCEPINFO* exception, UINT* argumentError) override;

  // Rows know their cursor: its numbers here only tell that there is one.
  HRESULT UpdateRow(ICursor* cursor, std::int32_t pipedCursor) override;
  HRESULT InsertRow(ICursor* cursor, std::int32_t pipedCursor) override;
  HRESULT DeleteRow(ICursor* cursor, std::int32_t pipedCursor) override;
  HRESULT SetValue(const wchar_t* field, const VARIANT& value) override;
  HRESULT GetValue(const wchar_t* field, VARIANT* value) override;
  HRESULT SetNull(const wchar_t* field) override;
  HRESULT get_IsNull(const wchar_t* field, VARIANT_BOOL* null) override;
  HRESULT SetRow(IRowBuffer* buffer, IPropertySet* pipedValues) override;  // other values
  HRESULT get_IsInsertCursor(VARIANT_BOOL* insert) override;
  HRESULT GetOIDandGeomFieldNames(BSTR* oidField, BSTR* geometryField) override;

 private:
  const CursorTraits::Column* column(const wchar_t* name, std::int32_t& index) const;
  bool isNew() const { return traits_->kind.purpose == RowPurpose::insert; }
  // Whether the cursor has read the field, or the script has set it.
  bool has(std::size_t index) const { return index < values_.size() && values_[index].vt != VT_EMPTY; }
  bool canWrite() const { return traits_->kind.purpose != RowPurpose::search; }
  HRESULT read(std::size_t index, VARIANT* value) const;
  HRESULT write(std::int32_t index, const VARIANT& value);
  HRESULT show(std::int32_t index, VARIANT* value);
  HRESULT InternalSetValue(std::int32_t index, const VARIANT& value);
  HRESULT InternalGetValue(std::int32_t index, VARIANT* value);
  HRESULT showGeometry(VARIANT* value);
  HRESULT CreateSetGeometry(IDispatch* source);

  std::shared_ptr<const CursorTraits> traits_;
  RowValues values_;  // as the script sees them
  RowValues written_;
  ComPtr<GpDescribeGeometry> shown_;
};

}  // namespace qiro
