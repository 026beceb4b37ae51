#include "src/toolbase/output/fieldrecords.h"

#include <map>

#include "platform/com/losses.h"
#include "platform/geodatabase/meantfield.h"
#include "platform/text/told.h"
#include "src/outputs/fieldlists.h"

namespace qiro::outputs {

void pointAtFields(BaseArray<FieldMapObject*>& records, IClass* output, OutputIs state) {
  const auto target = fieldsOf(output);
  // Merged sources share the field that the first of them made.
  std::map<std::int32_t, std::size_t> made;
  std::vector<FieldOnItsWay> fields;
  for (const FieldMapObject* record : records) {
    if (!record || record->outputFieldIndex == -1 ||
        !made.try_emplace(record->outputFieldIndex, fields.size()).second)
      continue;
    FieldOnItsWay& field = fields.emplace_back();
    field.rank = record->tableRank;
    if (state == OutputIs::found) field.names.push_back(record->wantedFieldName);
    field.names.push_back(record->outputFieldName);
    // A join's, whose copy may have kept the names of its tables.
    if (state == OutputIs::made ||
        !record->sourceFieldName.EndsWithNoCase((L"." + record->wantedFieldName).view()))
      continue;
    field.names.push_back(record->sourceFieldName);
    field.names.back().Replace(L'.', L'_');
  }
  const auto places = target ? meantFields(*target, fields) : std::vector<std::int32_t>(fields.size(), -1);
  std::vector<std::wstring> missing;
  for (FieldMapObject* record : records) {
    if (!record || record->outputFieldIndex == -1) continue;
    record->outputFieldIndex = places[made[record->outputFieldIndex]];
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
