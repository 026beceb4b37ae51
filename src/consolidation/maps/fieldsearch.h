// Finding the field of a copy that a name means, where only the name is known: by the rules by which copying
// changes names.
//
// Databases call the area and the length of shapes by functions, "SHAPE.STArea()"; geodatabases have fields,
// "SHAPE_Area". Who compares with the source itself uses CopiedFields.
#pragma once

#include <optional>

#include "platform/geodatabase/fields.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// The name that copying gives a field: without database and owner, in small letters, with "_" for signs that
// tables do not take in their names.
String nameAfterCopying(const String& name, bool isFromDatabase);
// The field's own name: the one that copying gives counts first, else the longest end of it.
std::optional<String> findField(IFields& fields, const String& name, bool isFromDatabase);

// A text with functions of databases for areas and lengths, with the fields that stand for them in copies.
// Texts in quotes stay. `isAttribute` tells of a name, "parcels.AREA", that it is an ordinary field.
String withGeometryFields(const String& text,
                          const std::function<bool(const String& name)>& isAttribute = {});

}  // namespace qiro::consolidation
