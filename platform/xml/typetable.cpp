/*
 * Maps pairs of namespace and type name to class ids, in one table for the process behind a mutex.
 * Registrations fill it as they are constructed; a lookup that misses loads the components and
 * tries once more.
 */
#include "platform/xml/typetable.h"

#include <map>
#include <mutex>

#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/xml/serializer.h"

namespace qiro {

constexpr const wchar_t* kNamespace = L"http://schemas.qiro.example/types";
const wchar_t* const c_xml_ns_qiro = kNamespace;

namespace {

using TypeKey = std::pair<std::wstring, std::wstring>;  // namespace, name

struct TypeTable {
  std::mutex mutex;
  std::map<TypeKey, CLSID> classes;
};

// Made on first use, so registrations in static objects find it whatever their order, and never
// deleted, so it outlasts them.
TypeTable& typeTable() {
  static auto* const table = new TypeTable;
  return *table;
}

bool find(const TypeKey& key, CLSID& classId) {
  TypeTable& table = typeTable();
  const std::lock_guard lock(table.mutex);
  auto found = table.classes.find(key);
  // "ArrayOfPoint" without an entry, in whatever namespace, gets the class of "Array".
  if (found == table.classes.end() && key.second.starts_with(L"ArrayOf"))
    found = table.classes.find({kNamespace, L"Array"});
  if (found == table.classes.end()) return false;
  classId = found->second;
  return true;
}

}  // namespace

HRESULT classOfXmlType(std::wstring typeNamespace, const std::wstring& name, CLSID& classId) {
  const TypeKey key{typeNamespace.empty() ? kNamespace : std::move(typeNamespace), name};
  if (find(key, classId)) return S_OK;
  // The lock must not be held here: registrations made while loading take the same mutex, which is
  // not recursive.
  registeredClasses();  // loads every component, which registers its types
  if (find(key, classId)) return S_OK;
  return reportError(REGDB_E_CLASSNOTREG, L"The XML type '" + name + L"' is not known.");
}

XmlTypeRegistration::XmlTypeRegistration(const wchar_t* typeName, REFCLSID classId,
                                         const wchar_t* typeNamespace) {
  TypeTable& table = typeTable();
  const std::lock_guard lock(table.mutex);
  // A later registration of the same pair replaces the earlier one.
  table.classes[{typeNamespace ? typeNamespace : kNamespace, typeName}] = classId;
}

std::vector<XmlType> registeredXmlTypes() {
  registeredClasses();  // loads every component
  TypeTable& table = typeTable();
  const std::lock_guard lock(table.mutex);
  std::vector<XmlType> types;
  for (const auto& [key, classId] : table.classes) types.push_back({key.second, key.first, classId});
  return types;
}

}  // namespace qiro
