// Parameter values: what a tool is called with.
#pragma once

#include "platform/com/array.h"
#include "platform/com/variant.h"
#include "platform/geometry/units.h"

namespace qiro {

struct IGPDataType;
struct IGPMessage;
struct IGPVariableManager;
struct IEnvelope;
struct IPoint;
struct ISpatialReference;

struct IGPValue : IUnknown {
  static constexpr GUID iid = "{92EE08B6-C757-4178-803C-67CD665AC801}"_guid;
  virtual HRESULT get_DataType(IGPDataType** type) = 0;
  virtual HRESULT IsEmpty(VARIANT_BOOL* empty) = 0;
  virtual HRESULT Empty() = 0;
  virtual HRESULT GetAsText(BSTR* text) = 0;
  // A text that does not fit leaves the value as it was; the message tells why.
  virtual HRESULT SetAsText(const wchar_t* text, IGPMessage** message) = 0;
};

// Named properties of a value or a dataset, for scripts. S_FALSE for a name it does not know.
struct IGPDescribe : IUnknown {
  static constexpr GUID iid = "{63C74CF4-C042-433E-840D-C66B6C813031}"_guid;
  virtual HRESULT Describe(const wchar_t* name, VARIANT* value) = 0;
};

// A value that is a text holding variables, such as "%workspace%\\roads".
struct IGPValueExpression : IUnknown {
  static constexpr GUID iid = "{1AC0728D-8DA6-4592-BCF9-7C3027F51F38}"_guid;
  virtual HRESULT get_Resolved(VARIANT_BOOL* resolved) = 0;
  virtual HRESULT put_Resolved(VARIANT_BOOL resolved) = 0;
  virtual HRESULT ResolveValue(IGPVariableManager* variables, IGPValue** value) = 0;
  virtual HRESULT GetVariableNames(IStringArray** names) = 0;
  virtual HRESULT get_Variables(IArray** variables) = 0;
  virtual HRESULT putref_Variables(IArray* variables) = 0;
  virtual HRESULT GetAsText(IGPVariableManager* variables, BSTR* text) = 0;
};

// A value that stands for another one.
struct IGPWrappedValue : IUnknown {
  static constexpr GUID iid = "{991993E4-7DFD-4E23-BCA0-689B174E3030}"_guid;
  virtual HRESULT get_Value(IGPValue** value) = 0;
};

// Marks a value that is passed on by reference and never copied; outputs of its kind are not deleted.
struct IGPPathlessValue : IUnknown {
  static constexpr GUID iid = "{23A1155C-92FB-4FCD-871C-A7FFB9B326AB}"_guid;
};
// The path that such a value is stored with.
struct IGPStoredPath : IUnknown {
  static constexpr GUID iid = "{C9844898-587F-4EC4-9DEF-0E06403827C4}"_guid;
  virtual HRESULT get_Path(BSTR* path) = 0;
  virtual HRESULT put_Path(const wchar_t* path) = 0;
};

struct IGPBoolean : IUnknown {
  static constexpr GUID iid = "{E13E9563-F187-483B-AF21-C3CC03735FA3}"_guid;
  virtual HRESULT get_Value(VARIANT_BOOL* value) = 0;
  virtual HRESULT put_Value(VARIANT_BOOL value) = 0;
};
struct IGPDouble : IUnknown {
  static constexpr GUID iid = "{0C354808-969D-43D0-89B6-72FA7F1CE56D}"_guid;
  virtual HRESULT get_Value(double* value) = 0;
  virtual HRESULT put_Value(double value) = 0;
};
struct IGPLong : IUnknown {
  static constexpr GUID iid = "{083665C0-3D3D-42B6-B9BD-7D98B03583E7}"_guid;
  virtual HRESULT get_Value(std::int32_t* value) = 0;
  virtual HRESULT put_Value(std::int32_t value) = 0;
};
struct IGPString : IUnknown {
  static constexpr GUID iid = "{FB2CD654-2BF9-45C4-8BF5-F03C3214AB84}"_guid;
  virtual HRESULT get_Value(BSTR* value) = 0;
  virtual HRESULT put_Value(const wchar_t* value) = 0;
};
struct IGPDate : IUnknown {
  static constexpr GUID iid = "{6E3E2F1E-6C0B-4A0B-8E0F-2D1D6D3B7A55}"_guid;
  virtual HRESULT get_Value(DATE* value) = 0;
  virtual HRESULT put_Value(DATE value) = 0;
};
struct IGPVariant : IUnknown {
  static constexpr GUID iid = "{4F9669D7-7C2B-46C5-80CF-FB6E275A149B}"_guid;
  virtual HRESULT get_Value(VARIANT* value) = 0;
  virtual HRESULT put_Value(const VARIANT& value) = 0;
};

struct IGPLinearUnit : IUnknown {
  static constexpr GUID iid = "{0EE02101-1597-473C-B77D-1EDFD547ACE5}"_guid;
  virtual HRESULT get_Value(double* value) = 0;
  virtual HRESULT put_Value(double value) = 0;
  virtual HRESULT get_Units(qiroUnits* units) = 0;
  virtual HRESULT put_Units(qiroUnits units) = 0;
  virtual HRESULT ConvertTo(qiroUnits units, double* value) = 0;
};

// Units of areas: 0 unknown, else the unit of the side (qiroMeters: square metres), and two of
// their own.
enum qiroArealUnits : std::int32_t { qiroUnknownAreaUnits = 0, qiroAcres = 101, qiroHectares = 102 };

struct IGPArealUnit : IUnknown {
  static constexpr GUID iid = "{C3E5E514-0FD9-4E5C-8B07-E9F838113F76}"_guid;
  virtual HRESULT get_Value(double* value) = 0;
  virtual HRESULT put_Value(double value) = 0;
  virtual HRESULT get_Units(std::int32_t* units) = 0;
  virtual HRESULT put_Units(std::int32_t units) = 0;
  virtual HRESULT ConvertTo(std::int32_t units, double* value) = 0;
};

// How an extent setting is meant.
enum qiroGPExtentEnum : std::int32_t {
  qiroGPExtentOperation = 0,  // the tool decides
  qiroGPExtentUnion = 1,      // not set: the union of the inputs
  qiroGPExtentIntersection = 2,
  qiroGPExtentGiven = 3,
};

struct IGPExtent : IUnknown {
  static constexpr GUID iid = "{AC621F7A-3033-4321-B1E3-C86A8E3E026F}"_guid;
  // The envelope is a copy; null unless the kind is qiroGPExtentGiven.
  virtual HRESULT GetExtent(qiroGPExtentEnum* kind, IEnvelope** extent) = 0;
  virtual HRESULT PutExtent(qiroGPExtentEnum kind, IEnvelope* extent) = 0;
};
struct IGPEnvelope : IUnknown {
  static constexpr GUID iid = "{3A1F9B59-74E8-41C2-BAE6-58CFB635F061}"_guid;
  virtual HRESULT get_Envelope(IEnvelope** envelope) = 0;
  virtual HRESULT putref_Envelope(IEnvelope* envelope) = 0;
};
struct IGPPoint : IUnknown {
  static constexpr GUID iid = "{A3CD267B-86A1-4ED6-A8DD-5AE09B84F00E}"_guid;
  virtual HRESULT get_X(double* x) = 0;
  virtual HRESULT get_Y(double* y) = 0;
  virtual HRESULT PutCoords(double x, double y) = 0;
};
struct IGPSpatialReference : IUnknown {
  static constexpr GUID iid = "{DC09967A-6A3F-4952-9869-8C6A14537AC8}"_guid;
  virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
  virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;
};
// A spatial reference of which only the coordinate system counts, as in environment settings. Its
// value answers IGPSpatialReference too.
struct IGPCoordinateSystem : IUnknown {
  static constexpr GUID iid = "{3DF8CE99-D13B-4EF0-84EB-CD21CCC45C66}"_guid;
  virtual HRESULT get_CoordinateSystem(ISpatialReference** reference) = 0;
  virtual HRESULT putref_CoordinateSystem(ISpatialReference* reference) = 0;
};
// A number, the path of a raster whose cells have the size, or one of the keywords MAXOF and MINOF, which
// answer 0. S_FALSE when the raster is gone. IRasterSupport::GetCellSize knows the size in other references.
struct IGPCellSize : IUnknown {
  static constexpr GUID iid = "{50BB8678-6ABC-4D81-8D32-D74EB37025A3}"_guid;
  virtual HRESULT get_CellSize(double* size, BSTR* text) = 0;
  virtual HRESULT put_CellSize(const VARIANT& size) = 0;
};

struct IGPMultiValue : IUnknown {
  static constexpr GUID iid = "{F38C53BD-E600-463C-8440-00EB607F526F}"_guid;
  virtual HRESULT get_Value(std::int32_t index, IGPValue** value) = 0;
  virtual HRESULT AddValue(IGPValue* value) = 0;
  virtual HRESULT Replace(std::int32_t index, IGPValue* value) = 0;
  virtual HRESULT Remove(std::int32_t index) = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_MemberDataType(IGPDataType** type) = 0;
  virtual HRESULT putref_MemberDataType(IGPDataType* type) = 0;
};

// The values that a tool handed back, in the order of its outputs.
struct IGPValues : IUnknown {
  static constexpr GUID iid = "{7C6F3A1E-6F0B-4C52-8B9B-3A5B1D0E9C41}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_Element(std::int32_t index, IGPValue** value) = 0;
  virtual HRESULT Add(IGPValue* value) = 0;
  virtual HRESULT Insert(std::int32_t index, IGPValue* value) = 0;
  virtual HRESULT Remove(std::int32_t index) = 0;
};

inline constexpr CLSID CLSID_GPBoolean = "{66E9D559-5E0E-45B4-ADA8-D7C207BA6B49}"_guid;
inline constexpr CLSID CLSID_GPString = "{6A348533-B667-4A05-ABB0-0024110D17F0}"_guid;
inline constexpr CLSID CLSID_GPLong = "{30ED7F47-12D9-4C9B-BE8B-7A0AE386E574}"_guid;
inline constexpr CLSID CLSID_GPDouble = "{374C4574-5D6E-4D77-9A67-5489C6BBE932}"_guid;
inline constexpr CLSID CLSID_GPDate = "{5B5A1B5B-7C2E-4C0E-8F65-0A3D0C1B7F04}"_guid;
inline constexpr CLSID CLSID_GPVariant = "{BED6F22B-AD8E-440E-8DD5-B416396B6FD4}"_guid;
inline constexpr CLSID CLSID_GPLinearUnit = "{842DE5C7-80FB-4C41-8621-69DEAD3CC024}"_guid;
inline constexpr CLSID CLSID_GPArealUnit = "{5B5A1B5B-7C2E-4C0E-8F65-0A3D0C1B7F07}"_guid;
inline constexpr CLSID CLSID_GPExtent = "{754F9CDC-EE51-412A-97EA-E573077C559F}"_guid;
inline constexpr CLSID CLSID_GPEnvelope = "{01A9676B-E251-4A40-8544-5E5B65E2983C}"_guid;
inline constexpr CLSID CLSID_GPPoint = "{5B5A1B5B-7C2E-4C0E-8F65-0A3D0C1B7F0A}"_guid;
inline constexpr CLSID CLSID_GPSpatialReference = "{503307EA-4131-456B-9B9A-15989534BE4D}"_guid;
inline constexpr CLSID CLSID_GPCoordinateSystem = "{B3E1D7ED-A8D6-44A7-A911-817C361B574C}"_guid;
inline constexpr CLSID CLSID_GPCellSize = "{D042DFF8-EAA2-4706-B3DE-6E62CFEDA76A}"_guid;
inline constexpr CLSID CLSID_GPMultiValue = "{6A34BC94-06B2-481B-B104-6663C4A344EF}"_guid;
inline constexpr CLSID CLSID_GPValues = "{C0988D01-3C6C-4B1E-AAB4-695BBE84DAB1}"_guid;
inline constexpr CLSID CLSID_GPSQLExpression = "{5B5A1B5B-7C2E-4C0E-8F65-0A3D0C1B7F0E}"_guid;

}  // namespace qiro
