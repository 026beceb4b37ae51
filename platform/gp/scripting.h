// What scripts see: dispatch interfaces of lists, descriptions, rows and geometries, and the places in
// a script that name data.
#pragma once

#include "platform/com/dispatch.h"
#include "platform/gp/datatype.h"

namespace qiro {

struct ICursor;
struct IField;
struct IFields;
struct IGeometry;
struct IGPFieldInfo;
struct IGPValueTable;
struct IIndexes;
struct IPropertySet;
struct IRowBuffer;
struct ITrackCancel;
enum qiroGeometryType : std::int32_t;

inline constexpr GUID LIBID_Scripting = "{C031A050-82C6-4F8F-8836-5692631CFFE6}"_guid;

struct IGpEnumList : IDispatch {
  using Base = IDispatch;
  static constexpr GUID iid = "{BA7BF773-77CE-48CF-8EE3-B541E66E9746}"_guid;
  virtual HRESULT Reset() = 0;
  virtual HRESULT Next(BSTR* text) = 0;  // S_FALSE and an empty text at the end
};

struct IGpEnumObject : IDispatch {
  using Base = IDispatch;
  static constexpr GUID iid = "{07B214DB-9FAE-4260-ACB1-1DBDEC489352}"_guid;
  virtual HRESULT Reset() = 0;
  virtual HRESULT Next(IDispatch** object) = 0;
  virtual HRESULT NewRow(IDispatch** row) = 0;
  virtual HRESULT SetFields(IFields* fields, const wchar_t* pattern, const wchar_t* type) = 0;
  virtual HRESULT SetIndexes(IIndexes* indexes, const wchar_t* pattern) = 0;
  virtual HRESULT SetCursor(ICursor* cursor, std::int32_t pipedCursor, IFields* fields,
                            IGPFieldInfo* fieldInfo, IRowBuffer* buffer, IPropertySet* pipedValues,
                            VARIANT_BOOL update, std::int32_t mode, qiroGeometryType geometryType,
                            ISpatialReference* reference, VARIANT_BOOL hasM, VARIANT_BOOL hasZ,
                            double defaultZ) = 0;
  virtual HRESULT UpdateRow(IDispatch* row) = 0;
  virtual HRESULT InsertRow(IDispatch* row) = 0;
  virtual HRESULT DeleteRow(IDispatch* row) = 0;
};

struct IGpDescribeData : IDispatch {
  using Base = IDispatch;
  static constexpr GUID iid = "{3E12D7A6-E092-452B-BDFE-F10DFD717A46}"_guid;
  virtual HRESULT Describe(const wchar_t* property, VARIANT* value) = 0;
};

struct IGpDescribeIndex : IDispatch {
  using Base = IDispatch;
  static constexpr GUID iid = "{B6DA9AD5-C907-403A-A1B6-7CF2CCBA0D54}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_IsAscending(BSTR* answer) = 0;  // "TRUE" or "FALSE"
  virtual HRESULT get_IsUnique(BSTR* answer) = 0;
  virtual HRESULT get_Fields(IDispatch** fields) = 0;
};

struct IGpDescribeGeometry : IDispatch {
  using Base = IDispatch;
  static constexpr GUID iid = "{27DFFB2E-7B69-4DDE-8ACA-42B14E37C5F0}"_guid;
  virtual HRESULT get_Type(BSTR* name) = 0;
  virtual HRESULT get_Extent(BSTR* extent) = 0;
  virtual HRESULT get_Centroid(VARIANT* unused, BSTR* point) = 0;
  virtual HRESULT get_TrueCentroid(BSTR* point) = 0;
  virtual HRESULT get_LabelPoint(BSTR* point) = 0;
  virtual HRESULT get_FirstPoint(BSTR* point) = 0;
  virtual HRESULT get_LastPoint(BSTR* point) = 0;
  virtual HRESULT get_Area(double* area) = 0;
  virtual HRESULT get_Length(double* length) = 0;
  virtual HRESULT get_IsMultipart(BSTR* answer) = 0;
  virtual HRESULT get_PartCount(std::int32_t* count) = 0;
  virtual HRESULT GetPart(VARIANT* index, IDispatch** part) = 0;
  virtual HRESULT GetGeometry(IGeometry** geometry) = 0;  // a copy
  virtual HRESULT get_HullRectangle(BSTR* corners) = 0;
  virtual HRESULT get_PointCount(std::int32_t* count) = 0;
};

// A row of a cursor; its fields are properties too.
struct IGpCursorRow : IDispatch {
  using Base = IDispatch;
  static constexpr GUID iid = "{07897E4F-0A73-4F20-9C9A-5D31BC612340}"_guid;
  virtual HRESULT UpdateRow(ICursor* cursor, std::int32_t pipedCursor) = 0;
  virtual HRESULT InsertRow(ICursor* cursor, std::int32_t pipedCursor) = 0;
  virtual HRESULT DeleteRow(ICursor* cursor, std::int32_t pipedCursor) = 0;
  virtual HRESULT SetValue(const wchar_t* field, const VARIANT& value) = 0;
  virtual HRESULT GetValue(const wchar_t* field, VARIANT* value) = 0;
  virtual HRESULT SetNull(const wchar_t* field) = 0;
  virtual HRESULT get_IsNull(const wchar_t* field, VARIANT_BOOL* null) = 0;
};
struct IGpCursorRow2 : IGpCursorRow {
  using Base = IGpCursorRow;
  static constexpr GUID iid = "{4CA0AC7E-0388-4BF9-AE30-AB5F876CBBEF}"_guid;
  virtual HRESULT SetRow(IRowBuffer* buffer, IPropertySet* pipedValues) = 0;
  virtual HRESULT get_IsInsertCursor(VARIANT_BOOL* insert) = 0;
  virtual HRESULT GetOIDandGeomFieldNames(BSTR* oidField, BSTR* geometryField) = 0;
};

struct IGpPointObject : IDispatch {
  using Base = IDispatch;
  static constexpr GUID iid = "{B4FED3BA-A697-441E-B039-546AADB1C5DE}"_guid;
  virtual HRESULT get_X(double* x) = 0;
  virtual HRESULT put_X(double x) = 0;
  virtual HRESULT get_Y(double* y) = 0;
  virtual HRESULT put_Y(double y) = 0;
  virtual HRESULT get_Z(double* z) = 0;  // not a number for none
  virtual HRESULT put_Z(double z) = 0;
  virtual HRESULT get_M(double* m) = 0;
  virtual HRESULT put_M(double m) = 0;
  virtual HRESULT get_ID(std::int32_t* id) = 0;
  virtual HRESULT put_ID(std::int32_t id) = 0;
  virtual HRESULT SetPoint(IPoint* point) = 0;
};
inline constexpr CLSID CLSID_GpPointObject = "{8E2E062C-DB4A-47A3-BEF8-571961643923}"_guid;

struct IGpObjectArray : IDispatch {
  using Base = IDispatch;
  static constexpr GUID iid = "{2E5A6B6B-33AE-4470-BDE6-9054B01255A3}"_guid;
  virtual HRESULT Add(IDispatch* item) = 0;  // null separates rings
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT GetObject(std::int32_t index, IDispatch** item) = 0;
  virtual HRESULT Reset() = 0;
  virtual HRESULT Next(IDispatch** item) = 0;  // S_OK with an item that may be null
};
inline constexpr CLSID CLSID_GpObjectArray = "{6400D6EC-7E55-429B-8806-1F9A7CA21D96}"_guid;

// The field that scripts get.
struct IScriptFieldObject : IUnknown {
  static constexpr GUID iid = "{95C402E9-4FE5-4EB5-9ECB-BD009BC4B039}"_guid;
  virtual HRESULT Initialise(IField* field) = 0;
};
inline constexpr CLSID CLSID_ScriptFieldObject = "{540B9C6B-D49F-4218-B206-67789E19BE07}"_guid;

// Script objects that stand for values; all answer IDispatch too.
struct IScriptWrapper : IUnknown {
  static constexpr GUID iid = "{9DBDD887-24C3-413C-89FD-B6B5839D0D26}"_guid;
  virtual HRESULT get_Object(IUnknown** object) = 0;  // may be null
};
struct IScriptSpatialReference : IUnknown {
  static constexpr GUID iid = "{20177B11-E8B3-4610-A492-F00AF2E817D3}"_guid;
  virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;  // null until it is built
  virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;
  virtual HRESULT Build() = 0;
};
inline constexpr CLSID CLSID_ScriptSpatialReference = "{BAAF3EDA-4828-4F31-9240-091CC27AD380}"_guid;
struct IScriptValueTable : IUnknown {
  static constexpr GUID iid = "{527B0A11-811D-474C-B34E-919B560E72C0}"_guid;
  virtual HRESULT FillValueTable(IGPValueTable* table) = 0;
  virtual HRESULT GetAsText(BSTR* text) = 0;
  virtual HRESULT put_ColumnCount(std::int32_t count) = 0;
  virtual HRESULT SetAsText(const wchar_t* text) = 0;
};
inline constexpr CLSID CLSID_ScriptValueTable = "{028F4A55-E40A-4EF4-BF01-DBD60F8A1D72}"_guid;
struct IScriptFieldInfo : IUnknown {
  static constexpr GUID iid = "{B8AA3D79-0605-49A9-B351-647FEA86BC94}"_guid;
  virtual HRESULT GetAsText(BSTR* text) = 0;
  virtual HRESULT SetAsText(const wchar_t* text) = 0;
};
inline constexpr CLSID CLSID_ScriptFieldInfo = "{24472030-903C-4C0E-8F4E-2B652D6D8F53}"_guid;
struct IScriptFieldMappings : IUnknown {
  static constexpr GUID iid = "{3FDF95A7-B0D6-446A-BE8B-F2D75E801DA8}"_guid;
  virtual HRESULT get_Value(IGPValue** value) = 0;
};
inline constexpr CLSID CLSID_ScriptFieldMappings = "{7C1E4F0A-52B8-4D0F-9A63-1E8D27B5C904}"_guid;

// A place in a script that names data, a tool or another script, and what is to stand there.
enum qiroScriptFindingFlags : std::int32_t {
  qiroScriptFindingWorkspace = 1,
  qiroScriptFindingScratch = 2,
  qiroScriptFindingToolbox = 4,
  qiroScriptFindingTool = 8,
  qiroScriptFindingOutput = 16,  // of a tool: the call does not say where it goes
  qiroScriptFindingInTool = 32,
  qiroScriptFindingImport = 64,
  qiroScriptFindingCalculateField = 128,
  qiroScriptFindingJoined = 256,  // put together from texts that the script has
  qiroScriptFindingBegins = 512,  // the known beginning of a path; what follows only a run can tell
  qiroScriptFindingRead = 8192,   // given to a cursor, or to who else asks for data
};
struct IScriptFinding : IUnknown {
  static constexpr GUID iid = "{74F610FF-2DEA-4111-A408-FC514F45251A}"_guid;
  virtual HRESULT get_Text(BSTR* text) = 0;
  virtual HRESULT get_Length(std::int32_t* characters) = 0;  // -1: a variable that may be added
  virtual HRESULT get_NewValue(BSTR* text) = 0;
  virtual HRESULT put_NewValue(const wchar_t* text) = 0;
  virtual HRESULT get_Workspace(BSTR* path) = 0;  // in effect at this place
  virtual HRESULT get_ScratchWorkspace(BSTR* path) = 0;
  virtual HRESULT get_Line(std::int32_t* line) = 0;      // from 1
  virtual HRESULT get_Column(std::int32_t* column) = 0;  // from 0
  virtual HRESULT get_EndLine(std::int32_t* line) = 0;
  virtual HRESULT get_EndColumn(std::int32_t* column) = 0;
  virtual HRESULT get_Flags(std::int32_t* flags) = 0;    // of qiroScriptFindingFlags
  virtual HRESULT get_DataType(IGPDataType** type) = 0;  // may be null
  virtual HRESULT get_NewVariable(BSTR* name) = 0;
  virtual HRESULT get_OldVariable(BSTR* name) = 0;
  virtual HRESULT get_SourceScript(BSTR* path) = 0;
};

struct IScriptParser : IUnknown {
  static constexpr GUID iid = "{EAECB288-C49A-4E8E-9495-102CFE1E262F}"_guid;
  // `source` is a file or a text. A file that is not there yet is where the script `name` will have its copy.
  virtual HRESULT Parse(const wchar_t* name, const wchar_t* source, VARIANT_BOOL embedded,
                        ITrackCancel* cancel, IArray** findings) = 0;
  virtual HRESULT GetText(const wchar_t* path, BSTR* text) = 0;
  virtual HRESULT RebuildText(const wchar_t* source, IArray* findings, BSTR* text) = 0;
  virtual HRESULT MakeLiteral(const wchar_t* text, BSTR* literal) = 0;
};
inline constexpr CLSID CLSID_ScriptParser = "{D63208A7-11D0-454E-A41E-AA05E3F75CD1}"_guid;

}  // namespace qiro
