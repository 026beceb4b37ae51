// Fields of a feature class that an output needs beside those that its tool chose.
#pragma once

#include "platform/com/array.h"

namespace qiro {

struct IFeatureClass;
struct IFields;

// Add copies of the fields that `fields` lacks, and tell their names: the fields of representation
// classes, and those that annotation and dimension classes require.
HRESULT PopulateRepresentationFields(IFeatureClass* featureClass, IFields* fields, IStringArray** addedNames);
HRESULT PopulateAnnoDimRequiredFields(IFeatureClass* featureClass, IFields* fields,
                                      IStringArray** addedNames);

}  // namespace qiro
