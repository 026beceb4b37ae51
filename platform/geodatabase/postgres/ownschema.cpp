// What the server does not know of a table: aliases, defaults, domains, subtypes, class ids. It stands in the
// comments of the table and its fields.
#include <algorithm>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/postgres/datasetnames.h"
#include "platform/geodatabase/postgres/domainrecords.h"
#include "platform/geodatabase/postgres/owntables.h"
#include "platform/geodatabase/postgres/references.h"
#include "platform/geodatabase/postgres/tablecomments.h"
#include "platform/geodatabase/postgres/tableschema.h"
#include "platform/geodatabase/store/domaincells.h"
#include "platform/geodatabase/table.h"

namespace qiro::store::postgres {
namespace {

// A missing object, a failed call and a missing entry all give `otherwise`, so callers may pass
// null for an object that was never written.
std::int32_t wholeIn(IJSONObject* object, const wchar_t* name, std::int32_t otherwise = 0) {
  VARIANT_BOOL found = VARIANT_FALSE;
  std::int32_t value = otherwise;
  return object && SUCCEEDED(object->GetLong(name, &value, &found)) && found ? value : otherwise;
}
// A missing entry is not false: only one that is there and not true counts.
bool isFalseIn(IJSONObject* object, const wchar_t* name) {
  return hasValue(object, name) && !isTrueIn(object, name);
}
// Reads what `addValue` wrote. The default is kept as text, so the field's type is needed to make
// a value of it again; without an entry the result is empty.
Variant valueIn(IJSONObject* object, qiroFieldType type) {
  if (!hasValue(object, L"default")) return {};
  const std::string text = toUtf8(textIn(object, L"default"));
  return valueFromCell(Cell::text(text), type);
}

// Empty texts are left out, as zeros are by `addWhole`. Whoever reads must therefore take a
// missing entry for the usual case.
void addText(IJSONObject& object, const wchar_t* name, const std::wstring& text) {
  if (!text.empty()) check(object.AddText(name, text.c_str()));
}
void addWhole(IJSONObject& object, const wchar_t* name, std::int32_t value) {
  if (value != 0) check(object.AddLong(name, value));
}
void addValue(IJSONObject& object, const Variant& given, qiroFieldType type) {
  const StoredValue value(given, type);
  if (const Parameter text = value.cell(); text.value())
    check(object.AddText(L"default", fromUtf8(*text.value()).c_str()));
}

// A domain that comes along with a field must be in the workspace before the field names it.
void addDomainOf(Connection& connection, IJSONObject& object, IDomain* domain) {
  // A domain of that name that is already there is used as it stands, without a comparison. If our
  // own tables cannot be made, the field is written without its domain.
  const std::wstring name = nameOfDomain(domain);
  if (name.empty()) return;
  if (!hasDomain(connection, name)) {
    if (!makeOwnTables(connection)) return;
    addDomain(connection, recordOf(domain));
  }
  addText(object, L"domain", name);
}

ComPtr<IJSONObject> knownOf(Connection& connection, const DatasetNames& names, const TableInfo& info) {
  const auto known = create<IJSONObject>(CLSID_JSONObject);
  // An alias that only repeats the name is not noted, with or without the owner: for `gis.roads`
  // the alias `roads` gives `.roads`, with which the name ends.
  if (info.alias != info.name && !info.name.ends_with(L"." + info.alias))
    addText(*known, L"alias", info.alias);
  if (!info.featureDataset.empty() && makeOwnTables(connection)) {
    const Parameter id = names.featureDataset(connection, info.featureDataset);
    // The number is noted, not the name, and `readTable` looks the name up again. Without a number
    // this gives 0, which `addWhole` leaves out.
    addWhole(*known, L"dataset", std::stoi(id.value().value_or("0")));
  }
  if (info.featureType != qiroFTSimple) addWhole(*known, L"featureType", info.featureType);
  if (info.rowClass != (info.shape >= 0 ? CLSID_Feature : CLSID_Row))
    addText(*known, L"rowClass", guidText(info.rowClass));
  addText(*known, L"extensionClass", guidText(info.extensionClass));
  addWhole(*known, L"defaultSubtype", info.defaultSubtype);
  if (info.subtypes.empty()) return known;
  const auto subtypes = create<IJSONArray>(CLSID_JSONArray);
  for (const SubtypeInfo& subtype : info.subtypes) {
    ComPtr<IJSONObject> entry;
    check(subtypes->AddNewObject(entry.out()));
    // Not by `addWhole`, which would leave out the code 0. `readField` finds the subtype of a rule
    // by this code.
    check(entry->AddLong(L"code", subtype.code));
    addText(*entry, L"name", subtype.name);
  }
  check(known->AddArray(L"subtypes", subtypes.get()));
  return known;
}

// What subtypes say of a field stands with the field.
void addRules(Connection& connection, IJSONObject& known, const TableInfo& info, const FieldInfo& field) {
  // The subtype field is marked at the field itself, and `readField` takes the name from the
  // column that carries the mark.
  if (equalNoCase(field.name, info.subtypeField)) check(known.AddBoolean(L"subtype", VARIANT_TRUE));
  const auto rules = create<IJSONArray>(CLSID_JSONArray);
  for (const SubtypeInfo& subtype : info.subtypes) {
    for (const SubtypeInfo::FieldRule& rule : subtype.rules) {
      if (!equalNoCase(rule.field, field.name)) continue;
      ComPtr<IJSONObject> entry;
      check(rules->AddNewObject(entry.out()));
      check(entry->AddLong(L"code", subtype.code));
      addValue(*entry, rule.defaultValue, field.type);
      addDomainOf(connection, *entry, rule.domain.get());
    }
  }
  std::int32_t count = 0;
  check(rules->get_Count(&count));
  // Fields without rules get no empty array, which keeps their comments short.
  if (count > 0) check(known.AddArray(L"rules", rules.get()));
}

ComPtr<IJSONObject> knownOf(Connection& connection, References& references, const FieldInfo& field) {
  const auto known = create<IJSONObject>(CLSID_JSONObject);
  if (field.alias != field.name) addText(*known, L"alias", field.alias);
  // Columns cannot tell these types from plain GUIDs, blobs and texts, so the type itself is
  // noted. `isStillTrue` has the same pairs.
  constexpr qiroFieldType hidden[] = {qiroFieldTypeGlobalID, qiroFieldTypeRaster, qiroFieldTypeXML};
  if (std::ranges::find(hidden, field.type) != std::end(hidden)) addWhole(*known, L"type", field.type);
  const bool isText = field.type == qiroFieldTypeString;
  // The length of a text is noted only where it is beyond what a column declares; otherwise
  // `readField` keeps the column's own. Any length is noted as 0, and so not at all.
  if (!isText || field.length > kLongestDeclared)
    addWhole(*known, L"length", field.length == kAnyLength ? 0 : field.length);
  addWhole(*known, L"precision", isMeasured(field) ? 0 : field.precision);
  addWhole(*known, L"scale", field.scale);
  const bool isOwn = field.type == qiroFieldTypeOID || field.type == qiroFieldTypeGeometry;
  // Only exceptions are noted: a field that cannot be edited, or one that is required. `readField`
  // can therefore only switch these flags one way and otherwise leaves what the column says.
  if (!isOwn && !field.editable && !field.computed) check(known->AddBoolean(L"editable", VARIANT_FALSE));
  if (!isOwn && field.required) check(known->AddBoolean(L"required", VARIANT_TRUE));
  if (field.domainFixed) check(known->AddBoolean(L"domainFixed", VARIANT_TRUE));
  addDomainOf(connection, *known, field.domain.get());
  addValue(*known, field.defaultValue, field.type);
  if (field.type == qiroFieldTypeGeometry) {
    // Its column may become one for any shapes.
    const ShapeColumn shape = shapeColumnOf(field.geometry.get());
    // Written even if it is 0, for without the entry `readField` would take the type of the
    // column, which may be wider than that of the class.
    check(known->AddLong(L"shapes", shape.type));
    const Parameter settings = references.settingsBeside(connection, shape.reference.get());
    if (const auto& list = settings.value())  // an array, with its braces
      addText(*known, L"settings", fromUtf8(std::string_view(*list).substr(1, list->size() - 2)));
  }
  return known;
}

// Must run before `readField`, which hangs its rules on the subtypes that are listed here. They
// start without rules and are sorted by code.
void readTable(Connection& connection, const DatasetNames& names, ServerSchema& schema, IJSONObject* known) {
  TableInfo& info = schema.info;
  info.alias = textIn(known, L"alias");
  info.featureDataset = names.featureDatasetNumbered(connection, wholeIn(known, L"dataset"));
  info.featureType = static_cast<qiroFeatureType>(wholeIn(known, L"featureType", qiroFTSimple));
  info.rowClass = guidFromText(textIn(known, L"rowClass"));
  info.extensionClass = guidFromText(textIn(known, L"extensionClass"));
  info.defaultSubtype = wholeIn(known, L"defaultSubtype");
  for (const auto& each : objectsIn(arrayIn(known, L"subtypes").get()))
    info.subtypes.push_back({wholeIn(each.get(), L"code"), textIn(each.get(), L"name"), {}});
  std::ranges::sort(info.subtypes, {}, &SubtypeInfo::code);
}

void readField(ServerSchema& schema, std::size_t at, IJSONObject* known, DomainsOfTable& domains) {
  FieldInfo& field = schema.info.fields[at];
  field.alias = textIn(known, L"alias");
  const auto noted = static_cast<qiroFieldType>(wholeIn(known, L"type", field.type));
  // If the column has become something else, only the alias is still taken over. Length, domain,
  // default and rules were meant for the earlier type, and the field keeps what the column itself
  // tells.
  if (!isStillTrue(field.type, noted)) return;
  field.type = noted;
  // Without a note a text keeps the length of its column, while other types get 0.
  field.length = wholeIn(known, L"length", noted == qiroFieldTypeString ? field.length : 0);
  field.precision = wholeIn(known, L"precision", field.precision);
  field.scale = wholeIn(known, L"scale", field.scale);
  if (isFalseIn(known, L"editable")) field.editable = false;
  if (isTrueIn(known, L"required")) field.required = true;
  field.domainFixed = isTrueIn(known, L"domainFixed");
  field.domain = domains.named(textIn(known, L"domain"));
  // A noted default goes before that of the column; without one the column's stays.
  if (Variant own = valueIn(known, field.type); !own.isEmpty()) field.defaultValue = std::move(own);
  if (static_cast<std::int32_t>(at) == schema.info.shape) {
    // The noted type is the narrower one that the class should hold, even when the column by now
    // takes any shapes.
    schema.shape.type = static_cast<qiroGeometryType>(wholeIn(known, L"shapes", schema.shape.type));
    schema.shape.reference =
        References::withSettings(toUtf8(textIn(known, L"settings")), schema.shape.reference);
  }
  if (isTrueIn(known, L"subtype")) schema.info.subtypeField = field.name;
  for (const auto& rule : objectsIn(arrayIn(known, L"rules").get())) {
    const auto subtype =
        std::ranges::find(schema.info.subtypes, wholeIn(rule.get(), L"code"), &SubtypeInfo::code);
    // A rule whose code is not among the subtypes is passed over.
    if (subtype != schema.info.subtypes.end())
      subtype->rules.push_back(
          {field.name, valueIn(rule.get(), field.type), domains.named(textIn(rule.get(), L"domain"))});
  }
}

}  // namespace

// Another program may have made a column into something else since we wrote down what it is.
bool isStillTrue(qiroFieldType column, qiroFieldType noted) {
  // Each pair is the column's type, then the noted one, and holds in this direction only: a GUID
  // column may be noted as a GlobalID, but a GlobalID column noted as a GUID is no match.
  constexpr std::pair<qiroFieldType, qiroFieldType> alike[] = {{qiroFieldTypeGUID, qiroFieldTypeGlobalID},
                                                               {qiroFieldTypeBlob, qiroFieldTypeRaster},
                                                               {qiroFieldTypeString, qiroFieldTypeXML}};
  return column == noted || std::ranges::find(alike, std::pair(column, noted)) != std::end(alike);
}

// Adds to a schema whose columns have been read already. A table without any notes stays as the
// server describes it.
void readOwnSchema(Connection& connection, const DatasetNames& names, ServerSchema& schema) {
  const KnownOfTable known = readKnown(connection, schema.name.id);
  if (known.empty()) return;
  DomainsOfTable domains(connection);
  // The entry 0 is for the table itself, the others go by the numbers of columns. The table comes
  // first because the fields need its subtypes.
  if (const auto own = known.find(0); own != known.end())
    readTable(connection, names, schema, own->second.get());
  for (std::size_t i = 0; i < schema.columns.size(); ++i) {
    // The check for more than 0 keeps a column with the number 0 from taking the table's entry for
    // its own.
    if (const auto own = known.find(schema.columns[i].number); own != known.end() && own->first > 0)
      readField(schema, i, own->second.get(), domains);
  }
}

// Gathers the notes by field name, with the empty name for the table, and writes them in one go at
// the end. On the way it may make our own tables and add domains, so the connection must be
// allowed to write before the comments are reached.
void writeOwnSchema(Connection& connection, const DatasetNames& names, References& references,
                    const TableName& name, const TableInfo& info) {
  KnownToWrite known{{L"", knownOf(connection, names, info)}};
  for (const FieldInfo& field : info.fields) {
    // There is no column on the server that could carry a comment for these.
    if (field.type == qiroFieldTypeOID && field.computed) continue;  // the numbers that rows have here alone
    auto& own = known[field.name] = knownOf(connection, references, field);
    addRules(connection, *own, info, field);
  }
  writeKnown(connection, name, known);
}

}  // namespace qiro::store::postgres
