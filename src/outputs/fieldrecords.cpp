/*
 * Points field records at the fields of a finished output and carries metadata from one dataset to
 * another.
 */
#include "src/outputs/fieldrecords.h"

#include "platform/geodatabase/sqlsyntax.h"
#include "platform/geodatabase/workspace.h"
#include "src/outputs/fieldlists.h"

namespace qiro::outputs {

void pointAtFields(BaseArray<FieldMapObject*>& records, IClass* output, IWorkspace* workspace) {
  const auto fields = fieldsOf(output);
  const auto syntax = query<ISQLSyntax>(workspace);
  for (FieldMapObject* record : records) {
    // A record at -1 has no output field and stays so. One whose name is not found below also
    // becomes -1, so later calls skip it.
    if (!record || record->outputFieldIndex == -1) continue;
    std::int32_t index = -1;
    if (fields) fields->FindFieldWithSyntax(syntax.get(), record->outputFieldName, &index);
    record->outputFieldIndex = index;
  }
}

String metadataOf(IUnknown* dataset) {
  BString document;
  if (const auto access = query<IMetadataAccess>(dataset)) access->get_Metadata(document.out());
  return document.c_str();
}

void giveMetadata(const String& document, IUnknown* dataset) {
  const auto access = query<IMetadataAccess>(dataset);
  if (!access || document.IsEmpty()) return;
  access->put_Metadata(document);
  // Comes after the document is put, so that it works on the new metadata and not on the old.
  access->Synchronize(1, 0);
}

}  // namespace qiro::outputs
