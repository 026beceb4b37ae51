// The field STATUS of a partition class, with its list of values.
#include "platform/com/createinstance.h"
#include "platform/geodatabase/domain.h"
#include "platform/geodatabase/workspace.h"
#include "qiro/support/library.h"
#include "qiro/toolbase/gppartitionfunction.h"

namespace qiro {
namespace {

using Status = GPPartitionFunction::PartitionStatus;

constexpr const wchar_t* kDomain = L"PARTITION_STATUS";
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
  if (!domains || (SUCCEEDED(domains->get_DomainByName(kDomain, domain.out())) && domain)) return domain;
  domain = makeDomain();
  if (domain) domains->AddDomain(domain.get());
  return domain;
}

bool hasDomain(IField* field) {
  ComPtr<IDomain> domain;
  BString name;
  if (SUCCEEDED(field->get_Domain(domain.out())) && domain) domain->get_Name(name.out());
  return name.CompareNoCase(kDomain) == 0;
}

}  // namespace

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
      return;
    }
    check(partitions->get_Fields(fields.out()));
    check(fields->get_Field(index, field.out()));
    const auto schema = query<IClassSchemaEdit>(partitions);
    if (domain && schema && !hasDomain(field.get())) check(schema->AlterDomain(L"STATUS", domain.get()));
  });
}

}  // namespace qiro
