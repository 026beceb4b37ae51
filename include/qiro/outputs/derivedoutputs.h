// What the output of a tool will look like, shown before the tool runs: fields, geometry, extent and spatial
// reference of a data element whose data does not exist yet. For UpdateParameters:
//
//   PopulateOutputDataElement(utilities, environments, kInput, -1, kOutput, values, GP_ALL, {});
#pragma once

#include <cstdint>

#include "platform/com/unknown.h"

namespace qiro {

struct IArray;
struct IDEFeatureClass;
struct IFeatureClass;
struct IGPEnvironmentManager;
struct IGPFieldInfo;
struct IGPUtilities;
struct IGPValue;
struct ITable;
enum GP_ATTRIBUTES : std::int32_t;
enum qiroGeometryType : std::int32_t;

// Fills the element at `output` from the inputs at `input` (a value, or a table of them) and `second` (-1 for
// none). `geometryType`: 0 for that of the inputs, where points win over lines and these over polygons.
HRESULT PopulateOutputDataElement(IGPUtilities* utilities, IGPEnvironmentManager* environments,
                                  std::int32_t input, std::int32_t second, std::int32_t output,
                                  IArray* parameters, GP_ATTRIBUTES mode, qiroGeometryType geometryType);
// The same for single values. S_FALSE for an output without a path, which stays as it is.
HRESULT PopulateOutputFC(IGPUtilities* utilities, IGPEnvironmentManager* environments, IGPValue* input,
                         IGPValue* second, IGPValue* output, GP_ATTRIBUTES mode,
                         qiroGeometryType geometryType);
HRESULT PopulateOutputTable(IGPUtilities* utilities, IGPEnvironmentManager* environments, IGPValue* input,
                            IGPValue* output);

// What is behind a value of features: an open class where there is a layer, else its description.
HRESULT DecodeFeatureLayer2(IGPUtilities* utilities, IGPValue* value, IFeatureClass** featureClass,
                            IDEFeatureClass** element);
// Whether rows of the second table fit into the first by their attributes. The field infos play no part.
bool TestSchemas(ITable* first, IGPFieldInfo* firstInfo, ITable* second, IGPFieldInfo* secondInfo);

}  // namespace qiro
