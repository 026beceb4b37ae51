// Spatial references: a coordinate system together with the range, resolution and tolerance of the
// coordinates that are kept in it.
#pragma once

#include <memory>

#include "platform/com/array.h"
#include "platform/com/clone.h"
#include "platform/geometry/wks.h"

namespace qiro {

class CoordinateSystem;

struct ISpatialReference : IUnknown {
  static constexpr GUID iid = "{E4B01A3D-5C7F-4C6B-8E21-0F9A7D3B6C01}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_FactoryCode(std::int32_t* code) = 0;  // 0 when it has none
  virtual HRESULT get_IsUnknown(VARIANT_BOOL* unknown) = 0;
  // Domains: E_FAIL when none is set.
  virtual HRESULT GetDomain(double* xMin, double* xMax, double* yMin, double* yMax) = 0;
  virtual HRESULT SetDomain(double xMin, double xMax, double yMin, double yMax) = 0;
  virtual HRESULT GetZDomain(double* zMin, double* zMax) = 0;
  virtual HRESULT SetZDomain(double zMin, double zMax) = 0;
  virtual HRESULT GetMDomain(double* mMin, double* mMax) = 0;
  virtual HRESULT SetMDomain(double mMin, double mMax) = 0;
  virtual HRESULT HasXYPrecision(VARIANT_BOOL* has) = 0;
  virtual HRESULT HasZPrecision(VARIANT_BOOL* has) = 0;
  virtual HRESULT HasMPrecision(VARIANT_BOOL* has) = 0;
  // The smallest coordinates and how many steps of the resolution make one unit.
  virtual HRESULT GetFalseOriginAndUnits(double* falseX, double* falseY, double* xyUnits) = 0;
  // Well-known text in the dialect of files beside shapefiles; empty for the unknown system.
  virtual HRESULT ExportToText(BSTR* text) = 0;
};

struct ISpatialReferenceResolution : IUnknown {
  static constexpr GUID iid = "{833AC5B9-20E3-4896-8D55-770F4E90A2E4}"_guid;
  virtual HRESULT get_XYResolution(VARIANT_BOOL standardUnits, double* resolution) = 0;
  virtual HRESULT put_XYResolution(VARIANT_BOOL standardUnits, double resolution) = 0;
  virtual HRESULT get_ZResolution(VARIANT_BOOL standardUnits, double* resolution) = 0;
  virtual HRESULT put_ZResolution(VARIANT_BOOL standardUnits, double resolution) = 0;
  virtual HRESULT get_MResolution(double* resolution) = 0;
  virtual HRESULT put_MResolution(double resolution) = 0;
  // The range and resolutions that suit the coordinate system.
  virtual HRESULT ConstructFromHorizon() = 0;
  virtual HRESULT SetDefaultXYResolution() = 0;
  virtual HRESULT SetDefaultZResolution() = 0;
  virtual HRESULT SetDefaultMResolution() = 0;
};

struct ISpatialReferenceTolerance : IUnknown {
  static constexpr GUID iid = "{587DC301-2766-4597-A3E5-9FA152329EB8}"_guid;
  virtual HRESULT get_XYTolerance(double* tolerance) = 0;
  virtual HRESULT put_XYTolerance(double tolerance) = 0;
  virtual HRESULT get_ZTolerance(double* tolerance) = 0;
  virtual HRESULT put_ZTolerance(double tolerance) = 0;
  virtual HRESULT get_MTolerance(double* tolerance) = 0;
  virtual HRESULT put_MTolerance(double tolerance) = 0;
  virtual HRESULT SetDefaultXYTolerance() = 0;
  virtual HRESULT SetDefaultZTolerance() = 0;
  virtual HRESULT SetDefaultMTolerance() = 0;
};

struct ISpatialReferencePrecision : IUnknown {
  static constexpr GUID iid = "{A1B0D8B3-474C-4FAB-808E-0A3C5C498B1B}"_guid;
  virtual HRESULT get_IsHighPrecision(VARIANT_BOOL* high) = 0;
  virtual HRESULT put_IsHighPrecision(VARIANT_BOOL high) = 0;
};

struct ISpatialReferenceDatum : IUnknown {
  static constexpr GUID iid = "{75F37757-465C-43B1-AFE8-8A4FDCB02839}"_guid;
  virtual HRESULT SameDatum(ISpatialReference* other, VARIANT_BOOL* same) = 0;
};

struct ILinearUnit : IUnknown {
  static constexpr GUID iid = "{E4B01A3D-5C7F-4C6B-8E21-0F9A7D3B6C02}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_FactoryCode(std::int32_t* code) = 0;
  virtual HRESULT get_MetersPerUnit(double* meters) = 0;
};
struct IAngularUnit : IUnknown {
  static constexpr GUID iid = "{E4B01A3D-5C7F-4C6B-8E21-0F9A7D3B6C03}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_RadiansPerUnit(double* radians) = 0;
};
struct ISpheroid : IUnknown {
  static constexpr GUID iid = "{E4B01A3D-5C7F-4C6B-8E21-0F9A7D3B6C04}"_guid;
  virtual HRESULT get_SemiMajorAxis(double* metres) = 0;
  virtual HRESULT get_SemiMinorAxis(double* metres) = 0;
  virtual HRESULT get_Flattening(double* flattening) = 0;
};
struct IDatum : IUnknown {
  static constexpr GUID iid = "{E4B01A3D-5C7F-4C6B-8E21-0F9A7D3B6C05}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_Spheroid(ISpheroid** spheroid) = 0;
};

// Answered by references of that kind alone.
struct IGeographicCoordinateSystem : IUnknown {
  static constexpr GUID iid = "{40870D80-1DD2-11B2-BF4C-08002022F573}"_guid;
  virtual HRESULT get_CoordinateUnit(IAngularUnit** unit) = 0;
  virtual HRESULT get_Datum(IDatum** datum) = 0;
};
struct IProjectionParameter : IUnknown {
  static constexpr GUID iid = "{E4B01A3D-5C7F-4C6B-8E21-0F9A7D3B6C07}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;  // "Central_Meridian"
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  virtual HRESULT get_FactoryCode(std::int32_t* code) = 0;
  virtual HRESULT get_Value(double* value) = 0;
  virtual HRESULT put_Value(double value) = 0;
};
inline constexpr CLSID CLSID_ProjectionParameter = "{E4B01A3D-5C7F-4C6B-8E21-0F9A7D3B6C09}"_guid;

struct IProjection : IUnknown {
  static constexpr GUID iid = "{E4B01A3D-5C7F-4C6B-8E21-0F9A7D3B6C06}"_guid;
  virtual HRESULT get_FactoryCode(std::int32_t* code) = 0;  // 0 for one that the factory does not make
  // The parameters it takes, with the values of the system it comes from.
  virtual HRESULT get_Parameters(IArray** parameters) = 0;
};
struct IProjectedCoordinateSystem : IUnknown {
  static constexpr GUID iid = "{F94E4C00-1DD1-11B2-BF4E-08002022F573}"_guid;
  virtual HRESULT get_CoordinateUnit(ILinearUnit** unit) = 0;
  virtual HRESULT get_GeographicCoordinateSystem(IGeographicCoordinateSystem** system) = 0;
  virtual HRESULT get_Projection(IProjection** projection) = 0;
  // In degrees; E_FAIL when the projection has none.
  virtual HRESULT get_StandardParallel1(double* latitude) = 0;
  virtual HRESULT get_StandardParallel2(double* latitude) = 0;
};
// How far coordinates reach on either side of zero, in the system's own unit: 180 and 90 for degrees.
struct IGeographicHorizon : IUnknown {
  static constexpr GUID iid = "{F78B2A38-89C4-11D4-9F9F-00C04F6BC8E8}"_guid;
  virtual HRESULT GetHorizon(double* longitude, double* latitude) = 0;
};
// Marks the unknown system: nothing is ever projected from or to it.
struct IUnknownCoordinateSystem : IUnknown {
  static constexpr GUID iid = "{B6EA1E3B-15E5-11D2-AACD-00C04FA33C20}"_guid;
};

struct IProjectedCoordinateSystemEdit : IUnknown {
  static constexpr GUID iid = "{228D7220-D335-11D1-BC9B-0000F875BCCE}"_guid;
  // E_INVALIDARG for parts that make no system.
  virtual HRESULT Define(const wchar_t* name, const wchar_t* alias, const wchar_t* abbreviation,
                         const wchar_t* remarks, const wchar_t* usage,
                         IGeographicCoordinateSystem* geographic, ILinearUnit* unit, IProjection* projection,
                         IArray* parameters) = 0;
};
inline constexpr CLSID CLSID_ProjectedCoordinateSystem = "{2A626700-1DD2-11B2-BF51-08002022F573}"_guid;
inline constexpr CLSID CLSID_UnknownCoordinateSystem = "{B286C06B-0879-11D2-AACA-00C04FA33C20}"_guid;
inline constexpr CLSID CLSID_SpatialReference = "{E4B01A3D-5C7F-4C6B-8E21-0F9A7D3B6C08}"_guid;

struct ISpatialReferenceFactory : IUnknown {
  static constexpr GUID iid = "{1F050200-DA7F-11D3-9F60-00C04F6BDD7F}"_guid;
  virtual HRESULT CreateSpatialReference(std::int32_t code, ISpatialReference** reference) = 0;
  virtual HRESULT CreateFromText(const wchar_t* text, ISpatialReference** reference) = 0;
  virtual HRESULT CreateUnit(std::int32_t code, ILinearUnit** unit) = 0;
  virtual HRESULT CreateProjection(std::int32_t code, IProjection** projection) = 0;
  virtual HRESULT CreateParameter(std::int32_t code, IProjectionParameter** parameter) = 0;
};

// The smallest tolerance that the resolution of a reference allows.
struct IToleranceCalculator : IUnknown {
  static constexpr GUID iid = "{ADFE2EAB-9EE4-4552-99E3-931AD64CD4FC}"_guid;
  virtual HRESULT GetMinimumTolerance(ISpatialReference* reference, double* tolerance) = 0;
};
inline constexpr CLSID CLSID_ToleranceCalculator = "{D35A2F40-2BB4-4785-A05F-22C54FB65129}"_guid;

// References from codes and texts, also from a code that is a text; null for what is not known. The range,
// resolution and tolerance are those that suit the system.
ComPtr<ISpatialReference> spatialReferenceOf(std::int32_t code);
ComPtr<ISpatialReference> spatialReferenceOf(const std::wstring& text);
ComPtr<ISpatialReference> unknownSpatialReference();

// The system of a reference; null for none and for the unknown one.
std::shared_ptr<const CoordinateSystem> coordinateSystemOf(ISpatialReference* reference);
// The reference of coordinates that reach over an extent: itself, but for longitudes of a whole map that does not begin
// at -180 degrees. It is for who projects or compares them, and never for what is stored.
ComPtr<ISpatialReference> asItLies(ISpatialReference* reference, const WKSEnvelope& extent);
// The same for who works in the numbers of another one.
ComPtr<ISpatialReference> lyingLike(ISpatialReference* reference, ISpatialReference* other);
// Whether coordinates of one need no projection into the other: the same system, or one is unknown.
bool isSameSystem(ISpatialReference* a, ISpatialReference* b);

}  // namespace qiro
