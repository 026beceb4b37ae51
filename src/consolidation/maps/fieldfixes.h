// What a copied layer or table says of its fields is brought to the names that these have in the package.
#pragma once

#include "platform/carto/renderer.h"
#include "src/consolidation/maps/copiedfields.h"

namespace qiro::consolidation {

// Renderers, also those inside of others, and the layers that they hold: these are copied too. `source` is
// the workspace that the layer's data comes from; it and `map` may be null.
void fixRenderer(PackageRun& run, IFeatureRenderer* renderer, const FieldFinder& find, IFields* fields,
                 IWorkspace* source, IMap* map);
// The fields that one renderer names itself.
void fixFields(IFeatureRenderer* renderer, const FieldFinder& find);
// What draws a layer and is kept apart from it, in an object of its own.
void takeOverDrawing(IUnknown* source, IUnknown* copy);

// The databases of a layer's data before and now. Those of others may write SQL otherwise; either may be null.
struct Databases {
  ComPtr<IWorkspace> before, now;
};
// The condition of the layer, the field that labels it, and the conditions and texts of its label classes.
void fixConditions(IUnknown* source, IUnknown* copy, const Databases& databases, const FieldFinder& find);
void fixLabels(IUnknown* source, IUnknown* copy, const Databases& databases, const FieldFinder& find);
// Which fields are seen, and under which names.
void fixFieldInfo(IUnknown* source, IUnknown* copy, const CopiedFields& fields);
void takeOverLegend(IUnknown* source, IUnknown* copy);

// A condition, or another text that has fields in brackets. Texts in quotes stay as they are.
String textWithNewNames(const String& text, const FieldFinder& find);
// The same for texts that are no conditions: fields in brackets keep these.
String expressionWithNewNames(const String& text, const FieldFinder& find);

}  // namespace qiro::consolidation
