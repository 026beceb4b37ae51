// What a geometry field holds: the kind of shapes, whether they have z and m, and where they lie.
#pragma once

#include "platform/geometry/geometry.h"

namespace qiro {

struct IGeometryDef : IUnknown {
  static constexpr GUID iid = "{602AC730-A06D-4CF3-AC28-B3169CD30CF2}"_guid;
  virtual HRESULT get_GeometryType(qiroGeometryType* type) = 0;
  virtual HRESULT get_HasZ(VARIANT_BOOL* has) = 0;
  virtual HRESULT get_HasM(VARIANT_BOOL* has) = 0;
  virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;  // may be null
  virtual HRESULT get_AvgNumPoints(std::int32_t* count) = 0;
  // Sizes of a spatial grid. Workspaces with a tree for an index keep them and do without.
  virtual HRESULT get_GridCount(std::int32_t* count) = 0;
  virtual HRESULT get_GridSize(std::int32_t index, double* size) = 0;
};

struct IGeometryDefEdit : IUnknown {
  static constexpr GUID iid = "{EE35981D-0409-46B1-9288-E386C7551E24}"_guid;
  virtual HRESULT put_GeometryType(qiroGeometryType type) = 0;
  virtual HRESULT put_HasZ(VARIANT_BOOL has) = 0;
  virtual HRESULT put_HasM(VARIANT_BOOL has) = 0;
  virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;
  virtual HRESULT put_AvgNumPoints(std::int32_t count) = 0;
  virtual HRESULT put_GridCount(std::int32_t count) = 0;
  virtual HRESULT put_GridSize(std::int32_t index, double size) = 0;
};

// Of a class whose shapes have z or m values, whether single shapes may have none.
struct IOptionalVertexValues : IUnknown {
  static constexpr GUID iid = "{0F6C7C0B-6F43-4B58-9A3E-6D1B5C1E7A54}"_guid;
  virtual HRESULT GetMayLack(VARIANT_BOOL* z, VARIANT_BOOL* m) = 0;
  virtual HRESULT SetMayLack(VARIANT_BOOL z, VARIANT_BOOL m) = 0;
};

// IGeometryDef, IGeometryDefEdit, IOptionalVertexValues, IClone, IPersistStream
inline constexpr CLSID CLSID_GeometryDef = "{439A0D52-3915-11D1-9CA7-0000F8780619}"_guid;

}  // namespace qiro
