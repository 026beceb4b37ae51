/*
 * Finds what is special about a workspace by comparing its factory's class id with a fixed table,
 * row by row. Callers must take null as the ordinary case, not as a failure.
 */
#include "src/consolidation/workspacekinds.h"

#include <algorithm>
#include <iterator>

#include "platform/geodatabase/workspace.h"

namespace qiro::consolidation {

const WorkspaceKind* workspaceKindOf(REFCLSID factory) {
  //                                                   name                    here   servers files
  static constexpr WorkspaceKind kinds[] = {
      {CLSID_ShapefileWorkspaceFactory, L"shapefile", true, true, true},
      {CLSID_RasterWorkspaceFactory, L"raster file", true, true, true},
      {CLSID_TextFileWorkspaceFactory, L"text table", true, true, true},
      {CLSID_NetCDFWorkspaceFactory, L"NetCDF file", true, true, true},
      {CLSID_TinWorkspaceFactory, L"TIN", false, true, false},
      {CLSID_CoverageWorkspaceFactory, L"coverage", false, true, false},
      {CLSID_AccessWorkspaceFactory, L"Access database", false, false, false},
      {CLSID_OleDatabaseWorkspaceFactory, L"OLE database", false, false, false},
  };
  const auto found =
      std::ranges::find_if(kinds, [&](const WorkspaceKind& kind) { return kind.factory == factory; });
  // The table is static, so the pointer stays valid after the return and nobody frees it.
  return found == std::end(kinds) ? nullptr : &*found;
}

}  // namespace qiro::consolidation
