// Process-wide defaults of projections, the geographic transformations that are used when a call names none
// among them; and how geometries and the references of outputs get from one system to another.
#pragma once

#include "platform/geometry/spatialreference.h"

namespace qiro {

struct IGeometry;

struct IGeoTransformationOperationSet : IUnknown {
  static constexpr GUID iid = "{0049530E-E3EC-11D3-9F62-00C04F6BDD7F}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_Transformation(std::int32_t index, BSTR* name) = 0;
  virtual HRESULT Add(const wchar_t* name) = 0;
};
inline constexpr CLSID CLSID_GeoTransformationOperationSet = "{38AC4B99-A4C9-41E8-88E0-CEEA37888932}"_guid;

struct IDefaultTransformations : IUnknown {
  static constexpr GUID iid = "{049CA1D5-CEE1-4C4D-B718-B465AA3A08F3}"_guid;
  virtual HRESULT get_GeoTransformationDefaults(IGeoTransformationOperationSet** set) = 0;
  virtual HRESULT putref_GeoTransformationDefaults(IGeoTransformationOperationSet* set) = 0;
};

// A way between the datums of two references.
struct IGeoTransformation : IUnknown {
  static constexpr GUID iid = "{486DDCE5-D136-43E1-AD95-F0DAC4769343}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT GetSpatialReferences(ISpatialReference** from, ISpatialReference** to) = 0;
};

struct ITransformationDefaults : IUnknown {
  static constexpr GUID iid = "{D2515B2F-5946-4697-BEFF-F3271B0403C8}"_guid;
  // A switch that callers set and give back. Heights go along wherever both systems name them, on or off.
  virtual HRESULT get_TransformHeights(VARIANT_BOOL* on) = 0;
  virtual HRESULT put_TransformHeights(VARIANT_BOOL on) = 0;
  // S_FALSE and null when a plain projection finds the way by itself; E_FAIL when there is none.
  virtual HRESULT GetDefaultTransformation(ISpatialReference* from, ISpatialReference* to,
                                           IGeoTransformation** transformation) = 0;
};

// Offered by geometries: projection by a named way between the datums. Without one it is Project. With a
// deviation, in metres, edges follow the way they run on their own map to within it; 0 for straight ones.
struct IProjectWithTransformation : IUnknown {
  static constexpr GUID iid = "{B79B2D7E-DBC8-11D3-9F60-00C04F6BDD7F}"_guid;
  virtual HRESULT ProjectWith(ISpatialReference* reference, std::int32_t reverse,
                              IGeoTransformation* transformation, VARIANT_BOOL angularDensify,
                              double maximumLength, double maximumDeviation) = 0;
};

// IDefaultTransformations, ITransformationDefaults, ISpatialReferenceFactory. All objects of the
// class share one state.
inline constexpr CLSID CLSID_SpatialReferenceEnvironment = "{7B5B7020-C4F6-11D1-BC92-0000F875BCCE}"_guid;

// Takes a geometry into another system, in place. With a deviation its edges follow the way of their own map:
// kAsCompared of coordinatesystem.h for who compares there.
HRESULT project(IGeometry* geometry, ISpatialReference* reference, double deviation);

// For the reference of a new output, where heights stay what they are: it names those of the input, unless it
// has its own.
void takeHeightsOf(ISpatialReference* input, ISpatialReference* reference);

}  // namespace qiro
