// Values that are tables: of parameter values, and of plain cells.
#pragma once

#include "platform/gp/datatype.h"

namespace qiro {

struct IGPValueTable : IUnknown {
  static constexpr GUID iid = "{270E32AD-B10D-4DE0-8664-688062BA1846}"_guid;
  virtual HRESULT get_DataTypeCount(std::int32_t* count) = 0;
  virtual HRESULT get_DataType(std::int32_t index, IGPDataType** type) = 0;
  virtual HRESULT AddDataType(IGPDataType* type) = 0;
  virtual HRESULT RemoveDataType(std::int32_t index) = 0;
  virtual HRESULT get_RecordCount(std::int32_t* count) = 0;
  virtual HRESULT GetValue(std::int32_t record, std::int32_t column, IGPValue** value) = 0;
  virtual HRESULT SetValue(std::int32_t record, std::int32_t column, IGPValue* value) = 0;
  virtual HRESULT AddRecord(IArray* values) = 0;
  virtual HRESULT InsertRecord(std::int32_t record, IArray* values) = 0;
  virtual HRESULT ReplaceRecord(std::int32_t record, IArray* values) = 0;
  virtual HRESULT RemoveRecord(std::int32_t record) = 0;
  virtual HRESULT GetRecord(std::int32_t record, IArray** values) = 0;
  virtual HRESULT RemoveValue(IGPValue* value) = 0;
};
inline constexpr CLSID CLSID_GPValueTable = "{5B5A1B5B-7C2E-4C0E-8F65-0A3D0C1B7F20}"_guid;
inline constexpr CLSID CLSID_GPValueTableType = "{C2D5A1F0-9C0B-4A53-9D2B-7E0A5F6B1C03}"_guid;

// The name object of a value table type: it keeps the columns, so that a stored type comes back whole.
struct IGPValueTableTypeName : IUnknown {
  static constexpr GUID iid = "{7E158672-F277-489E-937B-4A9CC851BDC3}"_guid;
  virtual HRESULT AddColumn(IGPDataTypeName* type, const wchar_t* displayName, std::int32_t width,
                            IUID* control) = 0;
};
// IGPValueTableTypeName, IName, IGPDataTypeName, IPersistStream, IXMLSerialize
inline constexpr CLSID CLSID_GPValueTableTypeName = "{65521A5F-7DA6-4893-AE58-F70FD3CD1DEE}"_guid;

struct IGPDataTable : IUnknown {
  static constexpr GUID iid = "{8D3F7A14-3C56-4E0B-9F1D-5A0C6B2E7D10}"_guid;
  virtual HRESULT get_ColumnCount(std::int32_t* count) = 0;
  virtual HRESULT get_RecordCount(std::int32_t* count) = 0;
  virtual HRESULT GetValue(std::int32_t record, std::int32_t column, IGPValue** value) = 0;
  virtual HRESULT SetValue(std::int32_t record, std::int32_t column, IGPValue* value) = 0;
  virtual HRESULT put_Metadata(const VARIANT& metadata) = 0;
  virtual HRESULT get_Metadata(VARIANT* metadata) = 0;
  virtual HRESULT put_AlwaysReset(VARIANT_BOOL reset) = 0;
  virtual HRESULT get_AlwaysReset(VARIANT_BOOL* reset) = 0;
};
// A data table whose cells are texts, its type, and the name object of that.
inline constexpr CLSID CLSID_GPDataTable = "{301ED904-5684-4176-BDAE-8008C3C59DE9}"_guid;
inline constexpr CLSID CLSID_GPDataTableType = "{4099EC73-94CF-42AB-9942-8EDE7AFE6680}"_guid;
inline constexpr CLSID CLSID_GPDataTableTypeName = "{F74AEA88-9950-435D-9708-8E4D3D21F947}"_guid;

}  // namespace qiro
