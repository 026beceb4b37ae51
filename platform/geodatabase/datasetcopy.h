// Copies of whole tables, between workspaces of any kind.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/com/comptr.h"
#include "platform/geodatabase/inventory.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/geometry.h"

namespace qiro {

// The fields of a source, in their order, and what its copy calls each; empty for one that stays behind.
struct NamesInCopy {
  std::vector<std::pair<std::wstring, std::wstring>> fields;
  // The exact name counts first: a server's may differ in letter case alone. Null for no field.
  const std::wstring* find(std::wstring_view field) const;
};

struct CopyOptions {
  IFeatureDataset* dataset = nullptr;      // where a feature class goes; null for the workspace itself
  bool schemaOnly = false;                 // no rows
  ISpatialReference* reference = nullptr;  // of the copy; null for the source's own
  IQueryFilter* filter = nullptr;          // which rows; null for all
  // What the copy calls each field, where the caller decides that; empty names leave fields out, but for ids
  // and shapes. Nothing of it is told.
  NameInCopy nameInCopy = nullptr;
  std::int32_t longestText = 0;       // of texts in the copy; 0 for the source's own length
  ChangeOfNote noteInCopy = nullptr;  // null for all as they are
  // Also in columns that allow none: "infinity" is a date on a server, and nowhere else. `copyTable` sets it itself where a
  // copy fails without it.
  bool mayLackValues = false;
  // Features whose shape the target refuses come without it, and are counted among the losses.
  bool mayLoseShapes = false;
  // Settles what decides how the copy takes its rows.
  std::function<void(ITable& copy)> beforeRows = nullptr;
  // Files number their rows by their places. Whether empty ones stay between the copied rows, so that all
  // keep their ids; else the rows follow one another. Elsewhere ids stay in any case.
  bool keepRowIds = false;
  NamesInCopy* namesInCopy = nullptr;  // told here, also those of ids and shapes; null where nobody asks
};

// A new table or feature class with the fields, domains, subtypes and rows of another one. Names are
// corrected for the target; object ids stay. Nothing is left behind by a copy that fails.
ComPtr<ITable> copyTable(ITable& source, std::wstring_view name, IWorkspace& target,
                         const CopyOptions& options = {});

// Ids that a table does not keep itself hold as long as it is open, and equal rows may share one.
bool hasPassingIds(ITable& table);

// Shapefiles hold one kind of points, lines or areas. What it is for a class of other shapes, or of any, is
// told by the first one that can be one of these; points where there is none.
bool isKindOfFiles(qiroGeometryType type);
qiroGeometryType kindOfShapes(IFeatureClass& featureClass);

}  // namespace qiro
