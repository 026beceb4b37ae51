// Rows as JSON and back: the features of GeoJSON, as feature services answer them and collections hold them.
//
//   {"type": "Feature", "id": 7, "geometry": {"type": "Point", "coordinates": [1, 2]},
//    "properties": {"id": 7, "name": "Zürich", "seen": 1717150830500}}
//
// Dates are milliseconds since 1970, blobs are base64, what is missing is null. Numbers come back to the last
// bit. A geometry with "hasM" has the m last in its places.
#pragma once

#include <functional>
#include <limits>
#include <memory>

#include "platform/com/propertyset.h"
#include "platform/geodatabase/workspace.h"
#include "platform/json/json.h"

namespace qiro {

// The rows that a filter selects, in its output system, and no more than `most`. They are all in memory.
ComPtr<IJSONArray> featuresJson(ITable& table, IQueryFilter* filter,
                                std::int64_t most = std::numeric_limits<std::int64_t>::max());

// What places of any of the shapes have beside x and y, where nothing else tells it.
struct PlaceValues {
  bool z = false, m = false;
};
PlaceValues placeValuesIn(IJSONArray& features);

// A table for rows that come as JSON, and the way into it.
//
//   FeatureTable rows(*workspace, L"places", *fields);
//   rows.append(*arrayIn(reply, L"features"), [&](std::int32_t id) { return … });
//
// Beside their text, rows need memory for one of them. Those of one list come in together or not at all.
class FeatureTable {
 public:
  // The fields' names are those in the JSON; the workspace may want others.
  FeatureTable(IWorkspace& workspace, const wchar_t* name, IFields& fields);
  ~FeatureTable();
  FeatureTable(const FeatureTable&) = delete;
  FeatureTable& operator=(const FeatureTable&) = delete;

  const ComPtr<ITable>& table() const { return table_; }
  const ComPtr<IPropertySet>& changedFields() const { return changed_; }  // name in JSON → name here; or null

  // Rows keep their ids, and no two may have one. `wanted` leaves rows out: then all must have an id. Shapes
  // come from `reference` into the table's; null for the same.
  void append(IJSONArray& features, const std::function<bool(std::int64_t id)>& wanted = {},
              ISpatialReference* reference = nullptr);

 private:
  class Reader;

  ComPtr<ITable> table_;
  ComPtr<IPropertySet> changed_;
  std::unique_ptr<Reader> reader_;
};

}  // namespace qiro
