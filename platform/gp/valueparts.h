// What a value is made of, gone through one step at a time: whoever wants the parts of parts calls these
// again.
//
//   changeMembers(value, [&](const ValuePart& part) { return packed(part.value); });
//
// Texts that name something (a path, a layer's name, an address) are no parts.
#pragma once

#include <functional>
#include <vector>

#include "platform/com/comptr.h"
#include "platform/gp/datatype.h"
#include "platform/gp/value.h"

namespace qiro {

// `type`: of the list's members or the table's column. Null for parts that are no members, and in lists that
// do not say.
struct ValuePart {
  ComPtr<IGPValue> value;
  ComPtr<IGPDataType> type;
};

// Answers what stands there from now on, which may be the same object, changed; null when nothing was done.
using PartChange = std::function<ComPtr<IGPValue>(const ValuePart& part)>;

// The members of lists and the cells of tables, record by record. False for values that are neither.
bool changeMembers(IGPValue* value, const PartChange& change);

// These, or what a variable holds, the data behind layers, views and field mappings, and the layers of
// groups. False for values that have no parts.
bool changeParts(IGPValue* value, const PartChange& change);

// The value with others in place of itself, or of its members and the tables behind a field mapping; null where `change`
// answers null for all of them.
ComPtr<IGPValue> changedCopy(IGPValue* value, const PartChange& change);

// To read: the members, the cells, or the value itself. None for null.
std::vector<ValuePart> membersOf(IGPValue* value);

// Whether values of the type, or some of them, name data.
bool namesData(IGPDataType* type);

}  // namespace qiro
