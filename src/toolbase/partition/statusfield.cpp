/*
 * Decides whether a run may write its state into a partition class, and gives the class the STATUS
 * field for it. Two signs tell that a STATUS field belongs to runs: the coded domain on the field,
 * or a marking comment in the metadata of the class. ModifyPartitionFcSchema sets both where it
 * can, and checkStatusFields accepts either. The check has to come first, since the schema change
 * marks whatever STATUS field it finds.
 */
#include "src/toolbase/partition/statusfield.h"

#include <algorithm>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/dataset.h"
#include "platform/geodatabase/domain.h"
#include "platform/geodatabase/workspace.h"
#include "qiro/support/library.h"
#include "qiro/toolbase/gppartitionfunction.h"

namespace qiro {
namespace {

using Status = GPPartitionFunction::PartitionStatus;

constexpr const wchar_t* kDomain = L"PARTITION_STATUS";
// The number of the status is what a row holds; the other number is the string resource with the
// text shown for it.
constexpr struct {
  Status status;
  int text;
} kNames[] = {{Status::notProcessed, 324},
              {Status::beingProcessed, 325},
              {Status::processed, 328},
              {Status::outOfMemory, 326},
              {Status::failed, 327}};

ComPtr<IDomain> makeDomain() {
  const auto codes = create<ICodedValueDomain>(CLSID_CodedValueDomain);
  const auto domain = query<IDomain>(codes);
  if (!domain) return nullptr;
  domain->put_Name(kDomain);
  domain->put_Description(String(323, resourceModule()));
  domain->put_FieldType(qiroFieldTypeInteger);
  for (const auto& [status, text] : kNames)
    codes->AddCode(Variant(static_cast<std::int32_t>(status)), String(text, resourceModule()));
  return domain;
}

ComPtr<IDomain> domainOf(IWorkspace* workspace) {
  const auto domains = query<IWorkspaceDomains>(workspace);
  ComPtr<IDomain> domain;
  // A domain of this name that the workspace has already is taken as it is, without comparing its
  // codes with kNames. A workspace without domains gives null, which callers must expect.
  if (!domains || (SUCCEEDED(domains->get_DomainByName(kDomain, domain.out())) && domain)) return domain;
  domain = makeDomain();
  if (domain) domains->AddDomain(domain.get());
  return domain;
}

bool hasDomain(IField* field) {
  ComPtr<IDomain> domain;
  BString name;
  if (SUCCEEDED(field->get_Domain(domain.out())) && domain) domain->get_Name(name.out());
  // The name stays empty for a field without a domain, and so does not match.
  return name.CompareNoCase(kDomain) == 0;
}

// "zephyr_4711", or nothing.
bool namesProcess(const String& text) {
  // The last underscore counts: "zephyr_4711" leaves "4711", which is digits alone and passes.
  // "zephyr_" leaves nothing and "zephyr" has no underscore, so both are refused, while an empty
  // text passes.
  const int line = text.ReverseFind(L'_');
  const std::wstring_view number = line < 0 ? std::wstring_view() : text.view().substr(line + 1);
  return text.IsEmpty() ||
         (!number.empty() && std::ranges::all_of(number, [](wchar_t c) { return c >= L'0' && c <= L'9'; }));
}

// Shapefiles have no domains, and copies may lose theirs: the document of the partitions says whose the field is.
constexpr const wchar_t* kMark = L"<!-- The field STATUS holds the state of runs over these partitions. -->";

String documentOf(IFeatureClass* partitions) {
  const auto documented = query<IMetadataAccess>(partitions);
  BString document;
  if (documented) check(documented->get_Metadata(document.out()));
  return document.c_str();
}
bool isMarked(const String& document) { return document.Find(kMark) >= 0; }

void mark(IFeatureClass* partitions) {
  const String document = documentOf(partitions);
  const auto documented = query<IMetadataAccess>(partitions);
  // Without this return, each further run would append the mark once more.
  if (!documented || isMarked(document)) return;
  // An empty document first gets a root element, since a comment alone is no XML document;
  // otherwise the mark follows the existing text on a new line.
  check(documented->put_Metadata((document.IsEmpty() ? L"<metadata/>" : document + L"\n") + kMark));
}

bool isOfRuns(IFeatureClass* partitions, std::int32_t status) {
  ComPtr<IFields> fields;
  ComPtr<IField> field;
  check(partitions->get_Fields(fields.out()));
  check(fields->get_Field(status, field.out()));
  return hasDomain(field.get()) || isMarked(documentOf(partitions));
}

}  // namespace

void checkStatusFields(IFeatureClass* partitions) {
  const auto table = query<ITable>(partitions);
  std::int32_t status = -1, machine = -1;
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  check(partitions->FindField(L"STATUS", &status));
  check(partitions->FindField(L"MACHINE_NAME", &machine));
  const auto refuse = [](const std::wstring& what) {
    throw Failure{E_INVALIDARG, L"The partitions have a field " + what +
                                    L" would be overwritten by the state of the run. Rename the field."};
  };
  // A foreign STATUS field is refused whatever its rows hold, whereas MACHINE_NAME is judged by
  // its values below.
  if (status >= 0 && !isOfRuns(partitions, status)) refuse(L"STATUS of their own, which");
  if (machine < 0) return;
  // There is no filter, so the rows are read until a foreign value turns up. The cursor may reuse
  // its row object, which does no harm because the value is taken out before the next step.
  check(table->Search(nullptr, VARIANT_TRUE, cursor.out()));
  HRESULT result = S_OK;
  while ((result = cursor->NextRow(row.out())) == S_OK) {
    Variant process;
    check(row->get_Value(machine, process.out()));
    if (!process.isEmpty() && !namesProcess(process.text()))
      refuse(L"MACHINE_NAME of their own: '" + process.text().str() + L"' in it");
  }
  // The loop ends at the last row as well as on an error; this keeps a broken read from passing as
  // a class without foreign values.
  check(result);
}

HRESULT GPPartitionFunction::ModifyPartitionFcSchema(IFeatureClass* partitions) {
  const auto dataset = query<IDataset>(partitions);
  if (!dataset) return E_FAIL;
  return answer([&] {
    ComPtr<IWorkspace> workspace;
    ComPtr<IFields> fields;
    ComPtr<IField> field;
    std::int32_t index = -1;
    check(dataset->get_Workspace(workspace.out()));
    const ComPtr<IDomain> domain = domainOf(workspace.get());
    check(partitions->FindField(L"STATUS", &index));
    if (index < 0) {
      const auto made = create<IFieldEdit>(CLSID_Field);
      check(made ? made->put_Name(L"STATUS") : E_FAIL);
      check(made->put_Type(qiroFieldTypeInteger));
      if (domain) check(made->putref_Domain(domain.get()));
      check(partitions->AddField(query<IField>(made).get()));
      return mark(partitions);
    }
    // From here on isOfRuns holds for this field even where the workspace has no domains, so a
    // later run is not refused over the values of this one.
    mark(partitions);
    check(partitions->get_Fields(fields.out()));
    check(fields->get_Field(index, field.out()));
    const auto schema = query<IClassSchemaEdit>(partitions);
    const KeptError quiet;  // a shapefile has no domains, and does without
    if (domain && schema && !hasDomain(field.get())) schema->AlterDomain(L"STATUS", domain.get());
  });
}

}  // namespace qiro
