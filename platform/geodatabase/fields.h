// Fields of tables: what they are called, what they hold, and the lists they stand in.
//
//   auto field = create<IFieldEdit>(CLSID_Field);
//   field->put_Name(L"POP");
//   field->put_Type(qiroFieldTypeInteger);
//   fields->AddField(query<IField>(field).get());
//
// A list shares its fields; a table hands out copies, so that editing them never changes the table.
#pragma once

#include "platform/com/variant.h"

namespace qiro {

struct IDomain;
struct IGeometryDef;
struct ISpatialReference;
struct ISQLSyntax;

enum qiroFieldType : std::int32_t {
  qiroFieldTypeUnknown = -1,
  qiroFieldTypeSmallInteger = 0,
  qiroFieldTypeInteger = 1,
  qiroFieldTypeSingle = 2,
  qiroFieldTypeDouble = 3,
  qiroFieldTypeString = 4,
  qiroFieldTypeDate = 5,
  qiroFieldTypeOID = 6,
  qiroFieldTypeGeometry = 7,
  qiroFieldTypeBlob = 8,
  qiroFieldTypeRaster = 9,
  qiroFieldTypeGUID = 10,
  qiroFieldTypeGlobalID = 11,
  qiroFieldTypeXML = 12,
};

// What a raster field holds: rasters of its own, or references to raster datasets outside.
struct IRasterDef : IUnknown {
  static constexpr GUID iid = "{2482E4A2-BA5D-4004-AB80-1C6873FBA009}"_guid;
  virtual HRESULT get_Description(BSTR* description) = 0;
  virtual HRESULT put_Description(const wchar_t* description) = 0;
  virtual HRESULT get_IsManaged(VARIANT_BOOL* managed) = 0;
  virtual HRESULT put_IsManaged(VARIANT_BOOL managed) = 0;
  virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
  virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;
};
// IRasterDef, IClone
inline constexpr CLSID CLSID_RasterDef = "{CF47EC55-9511-42BF-860C-BC6384167802}"_guid;

struct IField : IUnknown {
  static constexpr GUID iid = "{FCB01CB3-9F0B-11D0-BEC7-00805F7C4268}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_AliasName(BSTR* alias) = 0;  // the name when no alias is set
  virtual HRESULT get_Type(qiroFieldType* type) = 0;
  virtual HRESULT get_VarType(VARTYPE* type) = 0;        // the type that values of this field come in
  virtual HRESULT get_Length(std::int32_t* length) = 0;  // characters of texts, bytes of numbers
  virtual HRESULT get_Precision(std::int32_t* precision) = 0;
  virtual HRESULT get_Scale(std::int32_t* scale) = 0;
  virtual HRESULT get_IsNullable(VARIANT_BOOL* nullable) = 0;
  virtual HRESULT get_Editable(VARIANT_BOOL* editable) = 0;
  virtual HRESULT get_Required(VARIANT_BOOL* required) = 0;
  virtual HRESULT get_DomainFixed(VARIANT_BOOL* fixed) = 0;
  virtual HRESULT get_DefaultValue(VARIANT* value) = 0;            // VT_EMPTY for none
  virtual HRESULT get_Domain(IDomain** domain) = 0;                // may be null
  virtual HRESULT get_GeometryDef(IGeometryDef** definition) = 0;  // null unless a geometry field
  virtual HRESULT get_RasterDef(IRasterDef** definition) = 0;      // null unless a raster field
  virtual HRESULT CheckValue(const VARIANT& value, VARIANT_BOOL* valid) = 0;
};

struct IFieldEdit : IUnknown {
  static constexpr GUID iid = "{300AA631-B207-11D0-BECA-00805F7C4268}"_guid;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  virtual HRESULT put_AliasName(const wchar_t* alias) = 0;
  virtual HRESULT put_Type(qiroFieldType type) = 0;
  virtual HRESULT put_Length(std::int32_t length) = 0;
  virtual HRESULT put_Precision(std::int32_t precision) = 0;
  virtual HRESULT put_Scale(std::int32_t scale) = 0;
  virtual HRESULT put_IsNullable(VARIANT_BOOL nullable) = 0;
  virtual HRESULT put_Editable(VARIANT_BOOL editable) = 0;
  virtual HRESULT put_Required(VARIANT_BOOL required) = 0;
  virtual HRESULT put_DomainFixed(VARIANT_BOOL fixed) = 0;
  virtual HRESULT put_DefaultValue(const VARIANT& value) = 0;
  virtual HRESULT putref_Domain(IDomain* domain) = 0;  // null removes it
  virtual HRESULT putref_GeometryDef(IGeometryDef* definition) = 0;
  virtual HRESULT putref_RasterDef(IRasterDef* definition) = 0;
};

// A field that is carried from an input to an output keeps the name it came with where it can.
struct IFieldEdit2 : IUnknown {
  static constexpr GUID iid = "{45A12C49-1F6B-46A7-8202-5D2F0447CAA1}"_guid;
  virtual HRESULT put_KeepName(VARIANT_BOOL keep) = 0;
};

// IField, IFieldEdit, IFieldEdit2, IClone, IPersistStream, IXMLSerialize
inline constexpr CLSID CLSID_Field = "{F94F7534-9FDF-11D0-BEC7-00805F7C4268}"_guid;

struct IFields : IUnknown {
  static constexpr GUID iid = "{8CCA2EE5-BA30-49EE-88E1-276B4E111C2D}"_guid;
  virtual HRESULT get_FieldCount(std::int32_t* count) = 0;
  virtual HRESULT get_Field(std::int32_t index, IField** field) = 0;  // a failure outside the list
  // The index, or -1 (and S_OK) when there is none. Letter case does not count.
  virtual HRESULT FindField(const wchar_t* name, std::int32_t* index) = 0;
  virtual HRESULT FindFieldByAliasName(const wchar_t* alias, std::int32_t* index) = 0;
  // Finds a field also when either name is qualified by table or owner; `syntax` may be null.
  virtual HRESULT FindFieldWithSyntax(ISQLSyntax* syntax, const wchar_t* name, std::int32_t* index) = 0;
};

struct IFieldsEdit : IUnknown {
  static constexpr GUID iid = "{6B2072E4-23F7-11D1-89D8-006097AFF44E}"_guid;
  virtual HRESULT AddField(IField* field) = 0;  // shares the object
  virtual HRESULT DeleteField(IField* field) = 0;
  virtual HRESULT DeleteAllFields() = 0;
  virtual HRESULT putref_Field(std::int32_t index, IField* field) = 0;
};

// IFields, IFieldsEdit, IClone, IPersistStream, IXMLSerialize
inline constexpr CLSID CLSID_Fields = "{F94F7535-9FDF-11D0-BEC7-00805F7C4268}"_guid;

struct IIndex : IUnknown {
  static constexpr GUID iid = "{C66BEEAD-9476-4AD7-8A1E-D6920EE2D745}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_IsUnique(VARIANT_BOOL* unique) = 0;
  virtual HRESULT get_IsAscending(VARIANT_BOOL* ascending) = 0;
  virtual HRESULT get_Fields(IFields** fields) = 0;
};

struct IIndexEdit : IUnknown {
  static constexpr GUID iid = "{2063FD02-4CE0-11D1-89DB-006097AFF44E}"_guid;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  virtual HRESULT put_IsUnique(VARIANT_BOOL unique) = 0;
  virtual HRESULT put_IsAscending(VARIANT_BOOL ascending) = 0;
  virtual HRESULT putref_Fields(IFields* fields) = 0;
};

// IIndex, IIndexEdit, IClone, IPersistStream. An index of the shape field alone is a spatial index.
inline constexpr CLSID CLSID_Index = "{826E2701-4DA6-11D1-8824-0000F877762D}"_guid;

struct IIndexes : IUnknown {
  static constexpr GUID iid = "{EE4AD1A4-B1EB-4B65-8618-9A4DB8E4CD49}"_guid;
  virtual HRESULT get_IndexCount(std::int32_t* count) = 0;
  virtual HRESULT get_Index(std::int32_t position, IIndex** index) = 0;
  virtual HRESULT FindIndex(const wchar_t* name, std::int32_t* position) = 0;  // -1 when missing
};

}  // namespace qiro
