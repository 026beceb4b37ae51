/*
 * Brings the records of planned output fields into line with the fields that the output really
 * has, tells of renamed fields, and passes metadata on. Records are grouped by planned position
 * and name, a group is looked for once in the output, and the answer is written back into
 * outputFieldIndex, with -1 for a loss. The telling of new names uses that index as a position in
 * the output, so the records must already point there. The metadata functions stand apart and
 * share no state with the rest.
 */
#include "src/toolbase/output/fieldrecords.h"

#include <algorithm>
#include <map>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/losses.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/inventory.h"
#include "platform/geodatabase/meantfield.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/geodatabase/workspace.h"
#include "platform/text/told.h"
#include "src/outputs/fieldlists.h"

namespace qiro::outputs {

namespace {

SourceField sourceOf(const FieldMapObject& record, OutputIs state) {
  // An output made just now is searched for the planned name alone. One that was found may still
  // use the wanted name, which therefore goes first.
  if (state == OutputIs::made) return {{record.outputFieldName}};
  SourceField field{{record.wantedFieldName, record.outputFieldName}, record.tableRank};
  // For example, the source "roads.NAME" with the wanted name "NAME" ends in ".NAME" and is kept
  // whole.
  if (record.sourceFieldName.EndsWithNoCase((L"." + record.wantedFieldName).view()))
    field.withTable = record.sourceFieldName;
  return field;
}

// What a copy beside the output calls the fields of a join when it keeps the names of their tables.
void addNamesWithTables(std::vector<SourceField>& fields, IClass* output) {
  const auto isJoined = [](const SourceField& field) { return !field.withTable.IsEmpty(); };
  if (std::ranges::none_of(fields, isJoined)) return;
  const auto list = create<IFieldsEdit>(CLSID_Fields);
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  ComPtr<IFields> valid;
  // Fields without a table go in too: names[i] below belongs to fields[i] only while both lists
  // have the same length and order.
  for (const SourceField& field : fields) {
    const auto made = create<IFieldEdit>(CLSID_Field);
    check(made->put_Name(isJoined(field) ? field.withTable : field.names.front()));
    check(list->AddField(query<IField>(made).get()));
  }
  check(checker->putref_ValidateWorkspace(told(query<IDataset>(output), &IDataset::get_Workspace).get()));
  check(checker->Validate(query<IFields>(list).get(), nullptr, valid.out()));
  const auto names = fieldsIn(valid);
  for (std::size_t i = 0; i < fields.size(); ++i)
    if (isJoined(fields[i])) fields[i].names.push_back(nameOf(names[i]));
}

}  // namespace

void pointAtFields(BaseArray<FieldMapObject*>& records, IClass* output, OutputIs state) {
  // By the field that they make, which merged ones share: its name counts, too, where a tool makes the records itself.
  std::map<std::pair<std::int32_t, String>, std::size_t> sources;
  std::vector<SourceField> fields;
  std::vector<std::wstring> missing;
  for (const FieldMapObject* record : records) {
    // The map's value is the size before push_back, thus the slot that the new field gets. Two
    // records for (3, "NAME") share slot 0; one for (4, "CODE") then gets slot 1.
    if (record && record->outputFieldIndex != -1 &&
        sources.try_emplace({record->outputFieldIndex, record->outputFieldName}, fields.size()).second)
      fields.push_back(sourceOf(*record, state));
  }
  addNamesWithTables(fields, output);
  const auto target = fieldsOf(output);
  const auto places = target ? meantFields(*target, fields) : std::vector<std::int32_t>(fields.size(), -1);
  for (FieldMapObject* record : records) {
    if (!record || record->outputFieldIndex == -1) continue;
    // The key still needs the old index, which is replaced only after the lookup. Without a target
    // all places are -1.
    record->outputFieldIndex = places[sources[{record->outputFieldIndex, record->outputFieldName}]];
    if (record->outputFieldIndex == -1)
      missing.push_back(L"the field '" + record->sourceFieldName.str() + L"'");
  }
  Losses::missing(missing);
}

void tellNewNames(const BaseArray<FieldMapObject*>& records, IClass* output, IArray* inputs,
                  const wchar_t* path) {
  // A number alone keeps the fields of several tables apart, as everybody expects.
  const auto isNumbered = [](const FieldMapObject& record, const String& name) {
    // A "NAME" of table rank 1 that became "NAME_1" is passed over here.
    return record.tableRank > 0 && name.StartsWithNoCase((record.wantedFieldName + L"_").view());
  };
  const auto fields = fieldsIn(fieldsOf(output));
  std::map<std::int32_t, std::vector<std::pair<std::wstring, std::wstring>>> names;  // by inputs
  for (const FieldMapObject* record : records) {
    if (!record || record->outputFieldIndex < 0) continue;
    const String name = nameOf(fields[static_cast<std::size_t>(record->outputFieldIndex)]);
    std::pair pair(record->wantedFieldName.str(), name.str());
    auto& known = names[record->inputIndex];  // merged fields share their name
    if (!isNumbered(*record, name) && std::ranges::find(known, pair) == known.end())
      known.push_back(std::move(pair));
  }
  for (const auto& [input, pairs] : names) {
    const auto source = input >= 0 ? elementAt<IUnknown>(inputs, input) : nullptr;
    const Losses list(source ? datasetNameOf(source.get()) : GPCatalogPath(path).GetFile().str());
    qiro::tellNewNames(pairs);
  }
}

String metadataOf(IUnknown* dataset) { return told(dataset, &IMetadataAccess::get_Metadata); }

void giveMetadata(const String& document, IUnknown* dataset) {
  const auto access = query<IMetadataAccess>(dataset);
  // An empty document leaves the output's own metadata alone.
  if (!access || document.IsEmpty()) return;
  access->put_Metadata(document);
  access->Synchronize(1, 0);
}

}  // namespace qiro::outputs
