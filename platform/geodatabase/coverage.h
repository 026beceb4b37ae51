// Coverages: folders of linked point, line and polygon layers. Known by their interfaces, so that
// their names are treated right.
#pragma once

#include "platform/geodatabase/table.h"

namespace qiro {

enum qiroCoverageFeatureClassType : std::int32_t {
  qiroCFCTPoint = 1,
  qiroCFCTArc = 2,
  qiroCFCTPolygon = 3,
  qiroCFCTNode = 4,
  qiroCFCTTic = 5,
  qiroCFCTAnnotation = 6,
  qiroCFCTRoute = 8,
  qiroCFCTRegion = 11,
  qiroCFCTLabel = 51,
};

// What a class is taken for when coverages are built from it; 0 for what it is.
enum qiroBuildCoverageFeatureClassType : std::int32_t {
  qiroBuildCoveragePoint = 1,
  qiroBuildCoverageLine = 2,
  qiroBuildCoveragePolygon = 3,
  qiroBuildCoverageNode = 4,
  qiroBuildCoverageTic = 5,
  qiroBuildCoverageAnnotation = 6,
};

struct ICoverageClassTest : IUnknown {
  static constexpr GUID iid = "{36674B43-D8AF-11D2-9F5A-00C04F6BC724}"_guid;
  virtual HRESULT get_IsCoverageClass(VARIANT_BOOL* is) = 0;
};
struct ICoverageFeatureClass : IUnknown {
  static constexpr GUID iid = "{4E471BB1-06FA-11D3-9F31-00C04F79927C}"_guid;
  virtual HRESULT get_FeatureClassType(qiroCoverageFeatureClassType* type) = 0;
};
struct ICoverageFeatureClassName : IUnknown {
  static constexpr GUID iid = "{DE61A107-0E08-11D3-9F31-00C04F79927C}"_guid;
  virtual HRESULT get_FeatureClassType(qiroCoverageFeatureClassType* type) = 0;
};
struct ICoverageName : IUnknown {
  static constexpr GUID iid = "{DE61A108-0E08-11D3-9F31-00C04F79927C}"_guid;
};
// Marks coverage workspaces; field names there are qualified with ":".
struct ICoverageWorkspace : IUnknown {
  static constexpr GUID iid = "{51E93D24-C8B8-43D1-8EE8-E27F5A7A0DB5}"_guid;
  virtual HRESULT CreateCoverage(const wchar_t* name, ISpatialReference* reference,
                                 IFeatureDataset** coverage) = 0;
  virtual HRESULT CreateCoverageFeatureClass(const wchar_t* coverage, qiroCoverageFeatureClassType type,
                                             IFeatureClass** featureClass) = 0;
  virtual HRESULT DeleteCoverage(const wchar_t* name) = 0;
};

}  // namespace qiro
