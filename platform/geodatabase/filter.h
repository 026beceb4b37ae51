// Filters choose rows. Whatever a filter leaves open selects everything.
#pragma once

#include "platform/com/variant.h"

namespace qiro {

struct IFIDSet;
struct IGeometry;
struct ISpatialReference;

struct IQueryFilter : IUnknown {
  static constexpr GUID iid = "{9FC18829-AF21-431B-A1F0-9A0262BC2A89}"_guid;
  virtual HRESULT get_SubFields(BSTR* names) = 0;  // separated by commas; "*" for all
  virtual HRESULT put_SubFields(const wchar_t* names) = 0;
  virtual HRESULT AddField(const wchar_t* name) = 0;
  // One SQL condition.
  virtual HRESULT get_WhereClause(BSTR* clause) = 0;
  virtual HRESULT put_WhereClause(const wchar_t* clause) = 0;
  // Shapes come projected into it; null for as they are stored.
  virtual HRESULT get_OutputSpatialReference(const wchar_t* field, ISpatialReference** reference) = 0;
  virtual HRESULT putref_OutputSpatialReference(const wchar_t* field, ISpatialReference* reference) = 0;
  // What follows the condition: "ORDER BY NAME DESC".
  virtual HRESULT get_PostfixClause(BSTR* clause) = 0;
  virtual HRESULT put_PostfixClause(const wchar_t* clause) = 0;
};

enum qiroSpatialRelEnum : std::int32_t {
  qiroSpatialRelUndefined = 0,
  qiroSpatialRelIntersects = 1,
  qiroSpatialRelEnvelopeIntersects = 2,
  qiroSpatialRelIndexIntersects = 3,
  qiroSpatialRelTouches = 4,
  qiroSpatialRelOverlaps = 5,
  qiroSpatialRelCrosses = 6,
  qiroSpatialRelWithin = 7,    // the filter's geometry lies in the row's
  qiroSpatialRelContains = 8,  // the filter's geometry contains the row's
  qiroSpatialRelRelation = 9,  // by SpatialRelDescription, a matrix such as "T*F**F***"
};

struct ISpatialFilter : IQueryFilter {
  using Base = IQueryFilter;
  static constexpr GUID iid = "{7ED45060-E411-48D1-A65C-BF45D51E6C3B}"_guid;
  virtual HRESULT get_Geometry(IGeometry** geometry) = 0;
  virtual HRESULT putref_Geometry(IGeometry* geometry) = 0;
  virtual HRESULT get_GeometryField(BSTR* name) = 0;  // empty for the class's shape field
  virtual HRESULT put_GeometryField(const wchar_t* name) = 0;
  virtual HRESULT get_SpatialRel(qiroSpatialRelEnum* relation) = 0;
  virtual HRESULT put_SpatialRel(qiroSpatialRelEnum relation) = 0;
  virtual HRESULT get_SpatialRelDescription(BSTR* matrix) = 0;
  virtual HRESULT put_SpatialRelDescription(const wchar_t* matrix) = 0;
  virtual HRESULT get_SearchOrder(std::int32_t* order) = 0;  // 0 shapes first, 1 attributes first
  virtual HRESULT put_SearchOrder(std::int32_t order) = 0;
};

// Rows of a set of object ids only, together with the rest of the filter.
struct IFilterFIDSet : IUnknown {
  static constexpr GUID iid = "{4430BBBE-47B7-11D4-9F52-00C04F79927C}"_guid;
  virtual HRESULT get_FIDSet(IFIDSet** ids) = 0;
  virtual HRESULT putref_FIDSet(IFIDSet* ids) = 0;  // null removes it
};

// For who compares the shapes that a search gives with others: how closely edges follow the way of their own map in the
// output system, in metres. Polygons across 180 degrees come as they are meant then, and extents hold all of them. 0: for
// who keeps the shapes; they come as they are, and edges run straight.
struct IFilterExtended : IUnknown {
  static constexpr GUID iid = "{E5B21410-17A6-11D4-9F4B-00C04F79927C}"_guid;
  virtual HRESULT get_FilterTolerance(double* tolerance) = 0;
  virtual HRESULT put_FilterTolerance(double tolerance) = 0;
};

// Both: IQueryFilter, IFilterFIDSet, IFilterExtended, IClone
inline constexpr CLSID CLSID_QueryFilter = "{FDFEBD95-ED75-11D0-9A95-080009EC734B}"_guid;
inline constexpr CLSID CLSID_SpatialFilter = "{FDFEBD96-ED75-11D0-9A95-080009EC734B}"_guid;

}  // namespace qiro
