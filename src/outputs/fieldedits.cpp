/*
 * Works out the field lists of table descriptions when fields are added, dropped, joined or
 * unjoined, and finds fields by names that may be qualified. The Populate functions read the
 * fields of the input element, gather copies in a NewList and give that list to the output, or to
 * a copy of the input for joins, so the input's fields are not edited. Joining puts a table's name
 * before its fields and unjoining takes it off again; both ask a Qualifier which part of a name
 * belongs to the table. One table of keywords serves both directions between type names and field
 * types.
 */
#include "qiro/outputs/fieldedits.h"

#include <algorithm>

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/meantfield.h"
#include "platform/gp/fieldvalues.h"
#include "platform/text/told.h"
#include "qiro/outputs/tablefacts.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/fieldlists.h"

namespace qiro {
namespace {

using namespace outputs;

// The first keyword of a type is the one that is written.
constexpr std::pair<const wchar_t*, qiroFieldType> typeKeywords[] = {
    {L"SHORT", qiroFieldTypeSmallInteger}, {L"SMALLINTEGER", qiroFieldTypeSmallInteger},
    {L"LONG", qiroFieldTypeInteger},       {L"INTEGER", qiroFieldTypeInteger},
    {L"FLOAT", qiroFieldTypeSingle},       {L"SINGLE", qiroFieldTypeSingle},
    {L"DOUBLE", qiroFieldTypeDouble},      {L"TEXT", qiroFieldTypeString},
    {L"STRING", qiroFieldTypeString},      {L"DATE", qiroFieldTypeDate},
    {L"BLOB", qiroFieldTypeBlob},          {L"RASTER", qiroFieldTypeRaster},
    {L"GUID", qiroFieldTypeGUID},          {L"GLOBALID", qiroFieldTypeGlobalID},
};

ComPtr<IFields> fieldsOfElement(IDETable* table) { return told(table, &IDETable::get_Fields); }

// A new list with copies of the fields, and more to come.
class NewList {
 public:
  explicit NewList(IFields* fields = nullptr) {
    for (const ComPtr<IField>& field : fieldsIn(fields)) add(field);
  }
  // Takes a copy, so a field can stand in several lists and be renamed in one of them without
  // changing the others.
  void add(const ComPtr<IField>& field) { list_->AddField(cloneOf(field).get()); }
  void add(const ComPtr<IField>& field, const String& name) {
    const auto copy = cloneOf(field);
    query<IFieldEdit>(copy)->put_Name(name);
    list_->AddField(copy.get());
  }
  HRESULT giveTo(IDETable* table) const { return table->putref_Fields(query<IFields>(list_).get()); }
  // A table like another one, with these fields.
  HRESULT giveToCopyOf(IDETable* table, IDETable** copy) const {
    // The table that came in keeps its own fields, since the new list goes into the clone.
    const auto made = cloneOf(table);
    if (!made) return E_FAIL;
    RETURN_IF_FAILED(giveTo(made.get()));
    return made.copyTo(copy);
  }

 private:
  ComPtr<IFieldsEdit> list_ = create<IFieldsEdit>(CLSID_Fields);
};

// How the fields of a table are qualified in a join.
struct Qualifier {
  // Finds the table's name in one of two ways: from the first field that stands in a join, or,
  // when there is none, from the path of a copy that was qualified. If no copy can be made, the
  // name stays empty and isOf says no to every field.
  Qualifier(IGPUtilities* utilities, IDETable* table)
      : separator(query<IDECoverageStyle>(table) ? L':' : L'.') {
    // A join is called after all of its tables, its fields after their own: the first is the table's.
    for (const ComPtr<IField>& field : fieldsIn(fieldsOfElement(table))) {
      // An empty answer means that the field is not one of a join, so its name tells nothing of
      // the table.
      if (nameInOwnTable(field.get()).IsEmpty()) continue;
      name = in(field);
      return;
    }
    const auto copy = query<IGPValue>(cloneOf(table));  // the element itself keeps its path
    BString path;
    if (!copy) return;
    if (utilities) utilities->QualifyOutputDataElement(copy.get(), nullptr);
    copy->GetAsText(path.out());
    name = GPCatalogPath(path.c_str()).GetBaseName();
  }
  // A field without a qualifier belongs to no table here, even when the name of this one is empty.
  bool isOf(const ComPtr<IField>& field) const {
    const String qualifier = in(field);
    return !qualifier.IsEmpty() && qualifier.CompareNoCase(name) == 0;
  }
  // What stands before the name of a field. That of a server's table has separators itself.
  String in(const ComPtr<IField>& field) const {
    const String whole = nameOf(field), own = nameInOwnTable(field.get());
    // With the own name known, "db.gis.lots.OWNER" has 17 characters, and 17 - 5 - 1 = 11 leaves
    // "db.gis.lots". Without it the last separator decides: in "lots.OWNER" it stands at 4, which
    // leaves "lots". No separator gives -1, and the max below makes that an empty text.
    const int length = own.IsEmpty() ? whole.ReverseFind(separator) : whole.GetLength() - own.GetLength() - 1;
    return whole.Left(std::max(length, 0));
  }

  wchar_t separator;
  String name;
};

// A table without shapes has no name for a shape field, and then nothing is a measure.
bool isMeasureOfShape(IDETable* table, const ComPtr<IField>& field) {
  const String shapeField = told(table, &IDEFeatureClass::get_ShapeFieldName);
  return !shapeField.IsEmpty() && GPFunctionBase::IsGeometryAttribute(field.get(), shapeField);
}

bool isDropped(IGPMultiValue& dropped, const String& name) {
  for (const ComPtr<IGPValue>& value : elementsOf(&dropped)) {
    const auto field = query<IField>(value);
    if (!field) return false;
    if (nameOf(field).CompareNoCase(name) == 0) return true;
  }
  return false;
}

// The settings may be older than the join in which the fields stand now. Then they have the own names of its first table,
// and what was joined since is shown.
std::int32_t findInInfo(BString name, IFields* fields, IGPFieldInfo& info) {
  // Tries the exact names in the settings first, then names without qualifiers, and last the
  // fields themselves. The answer is -1 for a hidden field as well as for one that is not found,
  // so callers cannot tell the two apart.
  const NamedFields known(*fields);
  const auto seen = [&](std::int32_t entry, std::int32_t answer) {
    VARIANT_BOOL visible = VARIANT_FALSE;
    info.get_Visible(entry, &visible);
    return visible ? answer : -1;
  };
  std::int32_t entry = -1, source = -1;
  if ((info.FindByNewName(name, &entry) == S_OK && entry >= 0) ||
      (info.FindByFieldName(name, &entry) == S_OK && entry >= 0)) {
    // The index kept in the settings goes first. When it is negative, the field is looked up by
    // its old name and then by its new one.
    info.get_SourceFieldIndex(entry, &source);
    if (source < 0) source = known.find(told(&info, &IGPFieldInfo::get_FieldName, entry));
    if (source < 0) source = findField(fields, told(&info, &IGPFieldInfo::get_NewName, entry));
    return seen(entry, source);
  }
  std::int32_t count = 0;
  check(info.get_Count(&count));
  for (entry = 0; entry < count; ++entry) {
    BString newName, fieldName;
    info.get_NewName(entry, newName.out());
    info.get_FieldName(entry, fieldName.out());
    if (MatchesUnqualifiedFieldName(name, newName) || MatchesUnqualifiedFieldName(name, fieldName))
      return seen(entry, entry);
  }
  const std::int32_t joined = known.find(name.c_str());
  const String own =
      joined < 0 ? L"" : nameInOwnTable(fieldsIn(fields)[static_cast<std::size_t>(joined)].get());
  // Either the name is not among the fields, or the field has no own name in a join, so older
  // settings cannot speak of it.
  if (own.IsEmpty()) return -1;
  // The own name must lead back to the same field. If "OWNER" led to another one, the entry in the
  // settings would be that one's, and its visibility would be applied to the wrong field. Without
  // an entry the field counts as shown.
  const bool isSet =
      known.find(own) == joined && info.FindByFieldName(own.c_str(), &entry) == S_OK && entry >= 0;
  return isSet ? seen(entry, joined) : joined;
}

}  // namespace

// The new field goes to the end of a copied list. When the input already has a field of that name,
// the answer is S_FALSE and the output is not written, so callers must not take it for filled.
HRESULT PopulateAddField(IGPUtilities*, IDETable* input, const wchar_t* name, const wchar_t* type,
                         std::int32_t length, std::int32_t scale, std::int32_t, const wchar_t* alias,
                         VARIANT_BOOL nullable, IDETable* output) {
  if (!input || !output) return E_POINTER;
  const auto fields = fieldsOfElement(input);
  const auto field = create<IFieldEdit>(CLSID_Field);
  if (!fields || !field) return E_FAIL;
  if (findField(fields.get(), name) >= 0) return S_FALSE;
  // Negative numbers count as not given and become zero.
  length = std::max(length, 0), scale = std::max(scale, 0);
  field->put_Name(name);
  field->put_Type(MapFieldType(type));
  if (alias && *alias) field->put_AliasName(alias);
  field->put_Length(length);
  // A scale of 3 gives a precision of 6, and a scale of zero gives zero for both.
  field->put_Precision(2 * scale);
  field->put_Scale(scale);
  field->put_IsNullable(nullable);
  field->put_Editable(VARIANT_TRUE);
  NewList list(fields.get());
  list.add(query<IField>(field));
  return list.giveTo(output);
}

// Where the input already has a field of the same name, the input's stays and the added one is
// left out. Unlike in PopulateAddField, this does not end the call.
HRESULT PopulateAddFields(IGPUtilities*, IDETable* input, IFields* added, IDETable* output) {
  if (!input || !added || !output) return E_POINTER;
  const auto fields = fieldsOfElement(input);
  NewList list(fields.get());
  for (const ComPtr<IField>& field : fieldsIn(added)) {
    if (findField(fields.get(), nameOf(field)) < 0) list.add(field);
  }
  return list.giveTo(output);
}

HRESULT PopulateDropFields(IGPUtilities*, IDETable* input, IGPMultiValue* dropped, IDETable* output) {
  if (!input || !dropped || !output) return E_POINTER;
  const auto fields = fieldsOfElement(input);
  std::int32_t count = 0;
  // Nothing to drop means S_FALSE with the output left as it is, not a copy of the input.
  if (SUCCEEDED(dropped->get_Count(&count)) && count == 0) return S_FALSE;
  if (!fields) return E_FAIL;
  NewList list;
  for (const ComPtr<IField>& field : fieldsIn(fields)) {
    if (!isDropped(*dropped, nameOf(field))) list.add(field);
  }
  return list.giveTo(output);
}

// The target's fields come first and the join's after them. PopulateUnJoinedFields counts on this
// order when it cuts the list at the first field of a join.
HRESULT PopulateJoinedFields(IGPUtilities* utilities, IDETable* target, IDETable* join, IDETable** output) {
  if (!target || !join || !output) return E_POINTER;
  *output = nullptr;
  const auto targetFields = fieldsOfElement(target), joinFields = fieldsOfElement(join);
  if (!targetFields || !joinFields) return E_FAIL;
  const Qualifier own(utilities, target);
  Qualifier other(utilities, join);
  // Joining "lots" to itself calls the second one "lots_1". Without this its fields could not be
  // told from the target's.
  if (other.name.CompareNoCase(own.name) == 0) other.name += L"_1";  // as joins call the second of two
  const auto named = fieldsIn(targetFields);
  // The table is joined already. The result is S_OK while the output stays null, so callers have
  // to check the pointer too.
  if (std::ranges::any_of(named, [&](const auto& field) { return other.isOf(field); })) return S_OK;
  // True when the target is a join itself. Its fields then have their qualifiers and must not get
  // a second one.
  const bool qualified = std::ranges::any_of(named, [&](const auto& field) { return own.isOf(field); });

  NewList list;
  for (const ComPtr<IField>& field : named) {
    // Measures such as length and area are left out on both sides.
    if (isMeasureOfShape(target, field)) continue;
    // Shape fields keep their name even when the others are qualified. In tables that separate
    // with a colon, OWNER of "lots" becomes "lots:OWNER".
    if (qualified || typeOf(field) == qiroFieldTypeGeometry)
      list.add(field);
    else if (own.separator == L'.')
      list.add(fieldInJoin(field.get(), own.name));
    else
      list.add(field, String::formatted(L"%s:%s", own.name, unqualified(nameOf(field))));
  }
  for (const ComPtr<IField>& field : fieldsIn(joinFields)) {
    const qiroFieldType type = typeOf(field);
    // A join adds attributes: the ids and shapes of the result are those of the target.
    if (type == qiroFieldTypeOID || type == qiroFieldTypeGeometry || isMeasureOfShape(join, field)) continue;
    list.add(fieldInJoin(field.get(), other.name));
  }
  return list.giveToCopyOf(target, output);
}

// Cuts the list at the first field of the join that is named, so tables joined after it go as
// well. A name that is not found cuts nothing, and the copy keeps its fields and their names.
HRESULT PopulateUnJoinedFields(IGPUtilities* utilities, IDETable* joined, BString joinName,
                               IDETable** output) {
  if (!joined || !output) return E_POINTER;
  *output = nullptr;
  const auto fields = fieldsOfElement(joined);
  if (!fields) return E_FAIL;
  const Qualifier own(utilities, joined);
  const auto named = fieldsIn(fields);
  const auto joinStart = std::ranges::find_if(named, [&](const ComPtr<IField>& field) {
    const String qualifier = own.in(field);
    return !qualifier.IsEmpty() && qualifier.CompareNoCase(joinName) == 0;
  });
  // What stays of several joins keeps its qualifiers.
  const bool bare = joinStart != named.end() && std::all_of(named.begin(), joinStart, [&](const auto& field) {
                      // Qualifiers are taken off just when what stays belongs to the first table
                      // alone. With a second join still there, equal names of both could clash.
                      return own.in(field).IsEmpty() || own.isOf(field);
                    });
  NewList list;
  for (auto field = named.begin(); field != joinStart; ++field) {
    const String before = own.in(*field);
    // For "lots.OWNER" the qualifier has 4 characters, and Mid(5) skips the separator too, which
    // leaves "OWNER".
    if (bare && !before.IsEmpty())
      list.add(*field, nameOf(*field).Mid(before.GetLength() + 1));
    else
      list.add(*field);
  }
  return list.giveToCopyOf(joined, output);
}

// With settings at hand they alone decide, and a miss there is not searched for again below.
// Without them an exact alias goes before the looser comparison.
std::int32_t FindFieldContaining(BString name, IFields* fields, IGPFieldInfo* fieldInfo) {
  if (!fields) return -1;
  if (fieldInfo) return findInInfo(name, fields, *fieldInfo);
  std::int32_t index = -1;
  if (SUCCEEDED(fields->FindFieldByAliasName(name, &index)) && index >= 0) return index;
  const auto all = fieldsIn(fields);
  // The first field in the list that matches wins, whether by alias or by name, so the order of
  // the fields decides between equal ones.
  const auto found = std::ranges::find_if(all, [&](const ComPtr<IField>& field) {
    return MatchesUnqualifiedFieldName(name, aliasOf(field.get())) ||
           MatchesUnqualifiedFieldName(name, nameOf(field));
  });
  return found == all.end() ? -1 : static_cast<std::int32_t>(found - all.begin());
}

// An unknown keyword gives -1, which has no entry in the keyword table. PopulateAddField puts the
// answer into the field as it is, so keywords should be checked before that.
qiroFieldType MapFieldType(const wchar_t* keyword) {
  const String word(keyword);
  for (const auto& [name, type] : typeKeywords) {
    if (word.CompareNoCase(name) == 0) return type;
  }
  return static_cast<qiroFieldType>(-1);
}

void GetFieldType(qiroFieldType type, BSTR* keyword) {
  if (!keyword) return;
  // The search stops at the first entry of the type, so a single is written as "FLOAT" though
  // "SINGLE" is read as well. A type without a keyword gives an empty text.
  const auto found = std::ranges::find(typeKeywords, type, &std::pair<const wchar_t*, qiroFieldType>::second);
  answerText(found == std::end(typeKeywords) ? L"" : found->first, keyword);
}

}  // namespace qiro
