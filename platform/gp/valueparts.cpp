/*
 * Goes through the parts of a geoprocessing value and lets a callback put others in their place.
 * Lists and value tables share one walk, which pairs each member with the operation that replaces
 * it; changing and plain reading both build on that walk. Variables, field mappings, layers and
 * table views have their own routes, tried in turn once the walk finds neither list nor table. A
 * null answer from the callback means that the part stays and nothing is written back for it. Each
 * step goes down one level only, so callers that want deeper parts call again from within their
 * callback.
 */
#include "platform/gp/valueparts.h"

#include "platform/com/answer.h"
#include "platform/com/array.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/parameter.h"
#include "platform/gp/tables.h"
#include "platform/gp/toolbox.h"
#include "platform/gp/utilities.h"
#include "platform/gp/valuetext.h"

namespace qiro {
namespace {

// Visits each member with the operation that puts another in its place.
template <class Visit>
bool eachMember(IGPValue* value, const Visit& visit) {
  std::int32_t count = 0, columns = 0;
  if (const auto list = query<IGPMultiValue>(value)) {
    ComPtr<IGPDataType> type;
    // Not checked, because a list need not name its member type; the parts then carry a null type.
    list->get_MemberDataType(type.out());
    check(list->get_Count(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IGPValue> member;
      check(list->get_Value(i, member.out()));
      // Null members are passed over here, as null cells are below, so a visitor can rely on
      // `part.value`.
      if (member) visit(ValuePart{member, type}, [&](IGPValue* other) { return list->Replace(i, other); });
    }
    // True tells what kind of value this is, not that anything was visited: an empty list answers
    // true as well.
    return true;
  }
  const auto table = query<IGPValueTable>(value);
  if (!table) return false;
  std::vector<ComPtr<IGPDataType>> types;
  check(table->get_RecordCount(&count));
  check(table->get_DataTypeCount(&columns));
  // Each column gets an entry even if its type stays null, so that the column number remains a
  // valid index into `types`.
  for (std::int32_t column = 0; column < columns; ++column)
    table->get_DataType(column, types.emplace_back().out());
  // Two records of three columns are visited as (0,0), (0,1), (0,2), (1,0), (1,1), (1,2). The
  // counts were read beforehand, so a visitor may replace cells but must not add or remove
  // records.
  for (std::int32_t record = 0; record < count; ++record) {
    for (std::int32_t column = 0; column < columns; ++column) {
      ComPtr<IGPValue> cell;
      check(table->GetValue(record, column, cell.out()));
      if (cell)
        visit(ValuePart{cell, types[static_cast<std::size_t>(column)]},
              [&](IGPValue* other) { return table->SetValue(record, column, other); });
    }
  }
  return true;
}

// What stands there from now on, as the interface that its place takes; null when nothing is to be put there.
template <class Kind>
ComPtr<Kind> changedPart(const ComPtr<Kind>& part, const PartChange& change) {
  // A part that is no IGPValue is never shown to the callback. An answer that lacks the interface
  // `Kind` becomes null and so counts as no change.
  const auto value = query<IGPValue>(part);
  return value ? query<Kind>(change({value, nullptr})) : nullptr;
}

// A variable hands out copies, so what was changed is given back.
void changeHeld(IGPVariable& variable, const PartChange& change) {
  const auto list = query<IGPVariableList>(&variable);
  // A kind other than zero means that the items are handled one by one and the single value is not
  // touched. Without the list interface it stays zero, and only the single value is looked at.
  std::int32_t kind = 0, count = 0;
  if (list) check(list->get_Kind(&kind)), check(list->get_Count(&count));
  for (std::int32_t i = 0; kind && i < count; ++i) {
    ComPtr<IGPValue> item;
    check(list->get_Value(i, item.out()));
    if (const auto changed = changedPart(item, change)) check(list->Replace(i, changed.get()));
  }
  ComPtr<IGPValue> value;
  // A variable whose value cannot be fetched is left as it is, without a failure.
  if (kind || FAILED(variable.get_Value(value.out()))) return;
  if (const auto changed = changedPart(value, change)) check(variable.putref_Value(changed.get()));
}

// A group is rebuilt only if some layer became another object; layers changed in place are already
// where they belong. With A, B, C and an answer D for B, the group is cleared and gets A, D, C, so
// the drawing order survives.
void changeLayersOf(IGPCompositeLayer& group, const PartChange& change) {
  std::vector<ComPtr<IGPLayer>> layers;
  bool isOther = false;
  for (const ComPtr<IGPLayer>& layer : elementsOf(&group)) {
    if (!layer) continue;
    const auto changed = changedPart(layer, change);
    isOther = isOther || (changed && !isSameObject(changed, layer));
    // Unchanged layers are collected too, since Clear() takes out all of them.
    layers.push_back(changed ? changed : layer);
  }
  if (!isOther) return;
  check(group.Clear());
  for (const auto& layer : layers) check(group.Add(layer.get()));
}

// What a layer or view shows is made from its data and the fields that were chosen, so the data itself is
// changed, and given back.
void changeDataBehind(IGPValue& value, const PartChange& change) {
  const auto layer = query<IGPLayer>(&value);
  const auto view = query<IGPTableView>(&value);
  ComPtr<IDETable> table;
  ComPtr<IDataElement> element;
  if (const auto source = query<IGPTableViewImpl>(&value)) source->get_OriginalDE(table.out());
  // `view` is not null when `layer` is: changeParts lets only layers and table views come here.
  // The original data element is preferred, and these calls are the fallback when there is none.
  if (!table && !layer) view->get_DETable(table.out());
  element = query<IDataElement>(table);
  if (!element && layer) layer->get_DataElement(element.out());
  const auto changed = changedPart(element, change);
  if (changed)
    check(layer ? layer->putref_DataElement(changed.get())
                : view->putref_DETable(query<IDETable>(changed).get()));
}

// The mapping lists its tables, and each field map names those that its fields come from. Putting the list
// back moves the maps along, so they get their own words last.
void changeTablesOf(IGPFieldMapping& mapping, const PartChange& change) {
  // One input field of a field map: the map's index, the table object that the map handed out, and
  // what the callback answered for it.
  struct Input {
    std::int32_t map;
    ComPtr<IGPValue> table, changed;
  };
  std::vector<Input> changedInputs;
  std::int32_t maps = 0, inputs = 0;
  check(mapping.get_FieldMapCount(&maps));
  for (std::int32_t i = 0; i < maps; ++i) {
    ComPtr<IGPFieldMap> map;
    check(mapping.GetFieldMap(i, map.out()));
    check(map->get_InputFieldCount(&inputs));
    for (std::int32_t input = 0; input < inputs; ++input) {
      ComPtr<IGPValue> table;
      check(map->get_InputTable(input, table.out()));
      // The callback gets a clone, so a change made in place does not reach the map's table before
      // the list has been put back. It is asked once for each input field, even when several
      // fields share a table.
      if (const auto changed = changedPart(cloneOf(table), change))
        changedInputs.push_back({i, table, changed});
    }
  }
  const auto list = query<IGPFieldMappingInputs>(&mapping);
  ComPtr<IArray> tables;
  if (list) list->get_Inputs(tables.out());
  bool isChanged = false;
  for (std::int32_t i = 0; i < countOf(tables.get()); ++i) {
    const auto changed = changedPart(elementAt<IDETable>(tables.get(), i), change);
    if (changed) check(query<IArrayEdit>(tables)->Replace(i, changed.get())), isChanged = true;
  }
  if (isChanged) check(list->putref_Inputs(tables.get()));
  for (const Input& input : changedInputs) {
    ComPtr<IGPFieldMap> map;
    // The new content is written into the table object that the map handed out, not put in its
    // place. Where Assign refuses, the text alone is carried over.
    if (FAILED(query<IClone>(input.table)->Assign(query<IClone>(input.changed).get())))
      check(input.table->SetAsText(textOf(input.changed.get()), nullptr));  // another kind of table
    // Fetched again by index, so that what is stored is the map as it stands after the list was
    // put back, not the one from the first pass.
    check(mapping.GetFieldMap(input.map, map.out()));
    check(mapping.ReplaceFieldMap(input.map, map.get()));
  }
}

}  // namespace

bool changeMembers(IGPValue* value, const PartChange& change) {
  return eachMember(value, [&](const ValuePart& part, const auto& replace) {
    if (const auto changed = change(part)) check(replace(changed.get()));
  });
}

// The first kind that fits decides, and lists and tables end here even if nothing changed. A
// variable that holds a list as its single value hands that list to the callback whole, not member
// by member.
bool changeParts(IGPValue* value, const PartChange& change) {
  if (changeMembers(value, change)) return true;
  if (const auto variable = query<IGPVariable>(value)) return changeHeld(*variable, change), true;
  if (const auto mapping = query<IGPFieldMapping>(value)) return changeTablesOf(*mapping, change), true;
  if (!query<IGPLayer>(value) && !query<IGPTableView>(value)) return false;
  changeDataBehind(*value, change);
  if (const auto group = query<IGPCompositeLayer>(value)) changeLayersOf(*group, change);
  return true;
}

ComPtr<IGPValue> changedCopy(IGPValue* value, const PartChange& change) {
  const ComPtr<IGPValue> given(value);
  // An answer for the value as a whole wins, and its members are then not looked at. The callback
  // sees the caller's own object here, not the clone.
  if (const auto itself = change({given, nullptr})) return itself;
  const auto whole = cloneOf(given);
  bool isOther = false;
  // Wraps the callback to note whether it ever answered, since the walks report only the kind of
  // value.
  const auto changeOne = [&](const ValuePart& part) {
    const auto other = change(part);
    isOther = isOther || other;
    return other;
  };
  // Of the values that are neither lists nor tables, only field mappings are opened; a variable or
  // layer can be changed only as a whole.
  query<IGPFieldMapping>(whole) ? changeParts(whole.get(), changeOne) : changeMembers(whole.get(), changeOne);
  return isOther ? whole : nullptr;
}

std::vector<ValuePart> membersOf(IGPValue* value) {
  std::vector<ValuePart> members;
  const auto add = [&](const ValuePart& part, const auto&) { members.push_back(part); };
  // A single value becomes its own only part, without a type. An empty list yields no parts,
  // because the walk answers true for it.
  if (!eachMember(value, add) && value) members.push_back({ComPtr<IGPValue>(value), nullptr});
  return members;
}

// A null type, and a question that fails, both count as no.
bool namesData(IGPDataType* type) {
  VARIANT_BOOL answer = VARIANT_FALSE;
  const auto utilities = type ? create<IGPUtilities>(CLSID_GPUtilities) : nullptr;
  return utilities && SUCCEEDED(utilities->IsDatasetType(type, &answer)) && answer;
}

}  // namespace qiro
