#include "src/toolbase/output/fieldrecords.h"

#include <algorithm>
#include <set>

#include "platform/com/losses.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/geodatabase/workspace.h"
#include "platform/text/told.h"
#include "src/outputs/fieldlists.h"

namespace qiro::outputs {

namespace {

// "population_2020" and "population_2021" are "population" and "populati_1" where names are short. The beginning
// that such names share, without the number.
std::wstring stemOf(const String& name) {
  const std::wstring text = name.str();
  const std::size_t line = text.find_last_not_of(L"0123456789");
  return line != std::wstring::npos && line > 0 && line + 1 < text.size() && text[line] == L'_'
             ? text.substr(0, line)
             : text;
}
bool areOfOneKin(const String& one, const String& other) {
  const std::wstring a = stemOf(one), b = stemOf(other);
  const std::size_t shared = std::min(a.size(), b.size());
  return (a.size() == b.size() || one.GetLength() == other.GetLength()) &&
         String(a.substr(0, shared)).CompareNoCase(String(b.substr(0, shared))) == 0;
}

// Which of several shortened fields is meant is known only when all of them are there.
bool isShortNameClear(const FieldMapObject& record, const BaseArray<FieldMapObject*>& records,
                      IFields* output) {
  const String& name = record.outputFieldName;
  if (name.GetLength() >= record.wantedFieldName.GetLength()) return true;  // not shortened
  const auto fields = fieldsIn(output);
  const auto there =
      std::ranges::count_if(fields, [&](const auto& field) { return areOfOneKin(nameOf(field), name); });
  return there == std::ranges::count_if(records, [&](const FieldMapObject* other) {
           return other && other->outputFieldIndex != -1 && areOfOneKin(other->outputFieldName, name);
         });
}

}  // namespace

void pointAtFields(BaseArray<FieldMapObject*>& records, IClass* output, IWorkspace* workspace,
                   OutputIs state) {
  const auto fields = fieldsOf(output);
  const auto syntax = query<ISQLSyntax>(workspace);
  // An attribute may be called like the id or the shape of the output: these take no values from others.
  const auto find = [&](const String& name) {
    std::int32_t index = -1;
    ComPtr<IField> field;
    if (!fields || name.IsEmpty() || FAILED(fields->FindFieldWithSyntax(syntax.get(), name, &index)) ||
        index < 0 || FAILED(fields->get_Field(index, field.out()))) {
      return -1;
    }
    const qiroFieldType type = typeOf(field);
    return type == qiroFieldTypeOID || type == qiroFieldTypeGeometry ? -1 : index;
  };
  const auto hasAll = [&](String FieldMapObject::*name) {
    return std::ranges::all_of(records, [&](const FieldMapObject* record) {
      return !record || record->outputFieldIndex == -1 || find(record->*name) != -1;
    });
  };
  // An output that was made from such fields has them all under the names that they got then: "a b" is "a_b",
  // and "a_b" is "a_b_1".
  const bool byOldNames = state == OutputIs::found && (hasAll(&FieldMapObject::wantedFieldName) ||
                                                       !hasAll(&FieldMapObject::outputFieldName));
  std::vector<std::wstring> missing;
  std::set<const FieldMapObject*> unclear;
  if (state == OutputIs::found)
    for (const FieldMapObject* record : records)
      if (record && !isShortNameClear(*record, records, fields.get())) unclear.insert(record);
  for (FieldMapObject* record : records) {
    if (!record || record->outputFieldIndex == -1) continue;
    record->outputFieldIndex = byOldNames ? find(record->wantedFieldName) : -1;
    if (record->outputFieldIndex == -1 && !unclear.contains(record))
      record->outputFieldIndex = find(record->outputFieldName);
    if (record->outputFieldIndex == -1)
      missing.push_back(L"the field '" + record->sourceFieldName.str() + L"'");
  }
  Losses::missing(missing);
}

String metadataOf(IUnknown* dataset) { return told(dataset, &IMetadataAccess::get_Metadata); }

void giveMetadata(const String& document, IUnknown* dataset) {
  const auto access = query<IMetadataAccess>(dataset);
  if (!access || document.IsEmpty()) return;
  access->put_Metadata(document);
  access->Synchronize(1, 0);
}

}  // namespace qiro::outputs
