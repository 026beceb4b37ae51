/*
 * Finds fields by name in lists and orderings, using the store's own name rules on a description
 * of the fields. That description is made at the first question and then kept, so fields added
 * later are not seen. Copies of a NamedFields share it.
 */
#include <mutex>

#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/meantfield.h"
#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/geodatabase/store/namedfields.h"

namespace qiro {
namespace {

// Their names alone: a list of fields is asked before each cursor.
store::TableInfo namesIn(IFields& fields, const String& table) {
  store::TableInfo info;
  info.name = table.str();
  for (const ComPtr<IField>& field : elementsOf(&fields)) {
    store::FieldInfo& added = info.fields.emplace_back();
    added.name = nameOf(field.get());
    added.ownName = nameInOwnTable(field.get()).str();
    check(field->get_Type(&added.type));
    // The first object id field wins. The entry is already in the list, so its place is the size
    // less one.
    if (added.type == qiroFieldTypeOID && info.oid < 0)
      info.oid = static_cast<std::int32_t>(info.fields.size()) - 1;
  }
  return info;
}

}  // namespace

struct NamedFields::Names {
  ComPtr<IFields> fields;
  String table;
  std::once_flag isRead;
  store::TableInfo info;

  const store::TableInfo& known() {
    // Several threads may ask at once, and one of them reads. If reading throws, the flag stays
    // unset and the next call tries again.
    std::call_once(isRead, [this] { info = namesIn(*fields, table); });
    return info;
  }
};

NamedFields::NamedFields(IFields& fields, const String& table) : names_(std::make_shared<Names>()) {
  names_->fields = &fields, names_->table = table;
}

std::int32_t NamedFields::find(const String& name) const { return names_->known().meant(name.view()); }
std::vector<std::int32_t> NamedFields::list(const String& names) const {
  return store::fieldsIn(names_->known(), names.view());
}
std::vector<NamedFields::Ordered> NamedFields::order(const String& order) const {
  std::vector<Ordered> fields;
  for (const store::OrderedField& each : store::orderIn(names_->known(), order.view()))
    fields.push_back({each.field, each.isDescending});
  return fields;
}
String NamedFields::listOf(const std::vector<std::int32_t>& fields) const {
  String list;
  for (const std::int32_t field : fields) {
    // The places must be valid, as they are not checked.
    String name = names_->known().fields[static_cast<std::size_t>(field)].name;
    if (name.view().find_first_of(L",;'\"") != std::wstring_view::npos) {
      // Inner quotes are doubled before the outer ones are added, or those would be doubled too:
      // a'b becomes 'a''b'.
      name.Replace(std::wstring_view(L"'"), L"''");
      name = L"'" + name + L"'";
    }
    if (!list.IsEmpty()) list += L",";
    list += name;
  }
  return list;
}

}  // namespace qiro
