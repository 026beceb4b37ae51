#include "src/toolbase/output/fieldrecords.h"

#include <map>

#include "platform/com/losses.h"
#include "platform/geodatabase/meantfield.h"
#include "platform/text/told.h"
#include "src/outputs/fieldlists.h"

namespace qiro::outputs {

namespace {

SourceField sourceOf(const FieldMapObject& record, OutputIs state) {
  if (state == OutputIs::made) return {{record.outputFieldName}};
  SourceField field{{record.wantedFieldName, record.outputFieldName}, record.tableRank};
  const bool hasTable = record.sourceFieldName.EndsWithNoCase((L"." + record.wantedFieldName).view());
  if (hasTable) field.names.push_back(record.sourceFieldName);
  if (hasTable) field.names.back().Replace(L'.', L'_');
  return field;
}

}  // namespace

void pointAtFields(BaseArray<FieldMapObject*>& records, IClass* output, OutputIs state) {
  std::map<std::int32_t, std::size_t> sources;  // by the field that they make; merged ones share it
  std::vector<SourceField> fields;
  std::vector<std::wstring> missing;
  for (const FieldMapObject* record : records) {
    if (record && record->outputFieldIndex != -1 &&
        sources.try_emplace(record->outputFieldIndex, fields.size()).second)
      fields.push_back(sourceOf(*record, state));
  }
  const auto target = fieldsOf(output);
  const auto places = target ? meantFields(*target, fields) : std::vector<std::int32_t>(fields.size(), -1);
  for (FieldMapObject* record : records) {
    if (!record || record->outputFieldIndex == -1) continue;
    record->outputFieldIndex = places[sources[record->outputFieldIndex]];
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
