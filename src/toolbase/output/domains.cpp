// Domains and subtypes carried from one workspace to another.
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/errorinfo.h"
#include "platform/com/losses.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/domaincopy.h"
#include "platform/geometry/spatialreference.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/fieldlists.h"
#include "src/outputs/workspaces.h"

namespace qiro {
namespace {

using namespace outputs;

// Hides the nameOf for fields within this unnamed namespace, which is why that one is written as
// outputs::nameOf below.
String nameOf(IDomain* domain) { return told(domain, &IDomain::get_Name); }

// The default and the domain that a subtype gives to a field.
void transferRule(ISubtypes& source, ISubtypes& target, IWorkspaceDomains* domains, IClassSchemaEdit* schema,
                  std::int32_t code, const String& field) {
  Variant value;
  // Null and empty values mean that the subtype sets no default, and the target then keeps what it
  // has.
  if (SUCCEEDED(source.get_DefaultValue(code, field, value.out())) && value.vt != VT_NULL &&
      value.vt != VT_EMPTY) {
    target.put_DefaultValue(code, field, value);
  }
  ComPtr<IDomain> domain, copy;
  if (FAILED(source.get_Domain(code, field, domain.out())) || !domain) return;
  // A domain belongs to a workspace, so the target field gets the one that the target workspace
  // holds and not the source's. The result is not looked at: after a failure copy is null, and the
  // field goes without the domain.
  GPFunctionBase::AddDomain(domains, domain.get(), copy.out());
  if (!copy) return;
  target.putref_Domain(code, field, copy.get());
  if (schema) schema->AlterDomain(field, copy.get());
}

// The field that tells the subtypes apart must be in the target as it is in the source.
HRESULT transferSubtypeField(const String& name, IFields* sourceFields, IFields* targetFields,
                             ISubtypes& target) {
  const std::int32_t from = findField(sourceFields, name);
  // Nothing to carry over when the source names no subtype field or does not have it.
  if (name.IsEmpty() || from < 0) return S_OK;
  const std::int32_t to = findField(targetFields, name);
  ComPtr<IField> sourceField, targetField;
  sourceFields->get_Field(from, sourceField.out());
  // The position is tested first, so get_Field is not asked for -1. A field that is absent or of
  // another type fails the transfer before any subtype is added.
  if (to < 0 || FAILED(targetFields->get_Field(to, targetField.out())) ||
      typeOf(sourceField) != typeOf(targetField)) {
    return E_FAIL;
  }
  return target.put_SubtypeFieldName(name);
}

// The subtypes themselves, and what each says about the fields that both tables have.
HRESULT transferRules(ISubtypes& from, ISubtypes& to, ITable* source, ITable* target) {
  // Fields are matched by name, since their positions may differ between the two tables.
  const auto sourceFields = fieldsOf(source), targetFields = fieldsOf(target);
  const auto domains = query<IWorkspaceDomains>(workspaceOf(target));
  const auto schema = query<IClassSchemaEdit>(target);
  VARIANT_BOOL hasSubtypes = VARIANT_FALSE;
  ComPtr<IEnumSubtype> subtypes;
  std::int32_t code = 0;
  BString name;
  from.get_HasSubtype(&hasSubtypes);
  from.get_Subtypes(subtypes.out());
  while (subtypes && subtypes->Next(&code, name.out()) == S_OK) {
    // The subtype must exist in the target before defaults and domains can be set under its code.
    // A table without subtypes may still list a code, and its rules are carried over without
    // adding one.
    if (hasSubtypes) RETURN_IF_FAILED(to.AddSubtype(code, name));
    for (const ComPtr<IField>& field : fieldsIn(sourceFields)) {
      const String fieldName = outputs::nameOf(field);
      // A field that was left out of the target has nowhere to put its rules.
      if (findField(targetFields.get(), fieldName) < 0) continue;
      transferRule(from, to, domains.get(), schema.get(), code, fieldName);
    }
  }
  // Comes after the loop because the default must be one of the subtypes just added. The variable
  // code is used again and no longer holds the last code listed.
  if (hasSubtypes && from.get_DefaultSubtypeCode(&code) == S_OK) return to.put_DefaultSubtypeCode(code);
  return S_OK;
}

}  // namespace

// Answers 1 for an equal domain, -1 for a different one under the same name, and 0 for none or
// when the workspace cannot be asked. Case does not count in names: "Zoning" beside a different
// "ZONING" gives -1. The first match in the order of the workspace decides.
int GPFunctionBase::DomainExist(IWorkspaceDomains* workspace, IDomain* domain) {
  ComPtr<IEnumDomain> known;
  ComPtr<IDomain> each;
  if (!workspace || !domain || FAILED(workspace->get_Domains(known.out())) || !known) return 0;
  const String name = nameOf(domain);
  while (known->Next(each.out()) == S_OK && each) {
    if (isEqualObject(domain, each.get())) return 1;
    if (name.CompareNoCase(nameOf(each.get())) == 0) return -1;
  }
  return 0;
}

// Clears *added before the work starts, so that callers can tell a failure by the null pointer
// alone.
HRESULT GPFunctionBase::AddDomain(IWorkspaceDomains* workspace, IDomain* domain, IDomain** added) {
  if (!workspace || !domain || !added) return E_POINTER;
  *added = nullptr;
  return answer([&] { return domainIn(*workspace, ComPtr<IDomain>(domain)).copyTo(added); });
}

// Changes the fields in place: each one that has a domain is pointed to the domain of this
// workspace. It has to run before a table is created from them. A refused domain is reported as a
// loss and does not stop the others.
HRESULT GPFunctionBase::AddDomainsFromFields(IFields* fields, IWorkspace* workspace) {
  if (!fields) return E_POINTER;
  const auto domains = query<IWorkspaceDomains>(workspace);
  if (!domains) return E_FAIL;
  for (const ComPtr<IField>& field : fieldsIn(fields)) {
    ComPtr<IDomain> domain, copy;
    if (FAILED(field->get_Domain(domain.out())) || !domain) continue;
    // The field comes without it.
    if (FAILED(AddDomain(domains.get(), domain.get(), copy.out()))) {
      const Losses list(outputs::nameOf(field).str());
      Losses::missing({L"the domain '" + nameOf(domain.get()).str() + L"', which the database refuses"});
    }
    // After a refusal copy is null, and this takes the domain off the field.
    if (const auto edit = query<IFieldEdit>(field)) edit->putref_Domain(copy.get());
  }
  return S_OK;
}

// Checks both tables, then sets the subtype field, then adds the subtypes with their rules. The
// order matters, since subtypes are told apart by that field. A source that knows no subtypes is a
// success with nothing done; a target that knows none is a failure.
HRESULT GPFunctionBase::TransferSubtypes(ITable* source, ITable* target) {
  if (!source || !target) return E_POINTER;
  const auto from = query<ISubtypes>(source);
  if (!from) return S_OK;
  const auto to = query<ISubtypes>(target);
  const auto sourceFields = fieldsOf(source), targetFields = fieldsOf(target);
  if (!to || !sourceFields || !targetFields) return E_FAIL;
  BString subtypeField;
  RETURN_IF_FAILED(from->get_SubtypeFieldName(subtypeField.out()));
  RETURN_IF_FAILED(transferSubtypeField(subtypeField.c_str(), sourceFields.get(), targetFields.get(), *to));

  const auto schema = query<IClassSchemaEdit>(target);
  // Without schema editing there is nothing to open or close, and the rules are written directly.
  if (!schema) return transferRules(*from, *to, source, target);
  RETURN_IF_FAILED(schema->BeginChanges());
  // Kept and not returned at once, because changes that were begun must be ended after a failure
  // too.
  const HRESULT transferred = answer([&] { return transferRules(*from, *to, source, target); });
  if (SUCCEEDED(transferred)) return schema->EndChanges();
  // Ending the changes may leave an error of its own; the caller is to see the one that came
  // first, so the result of EndChanges is dropped here.
  const KeptError first;
  schema->EndChanges();
  return transferred;
}

VARIANT_BOOL GPFunctionBase::GetDomainPrecision(IFeatureWorkspace* workspace,
                                                IFeatureDataset* featureDataset) {
  VARIANT_BOOL high = VARIANT_FALSE;
  // A feature dataset decides alone, through its spatial reference, and the workspace is not
  // asked. A reference that cannot tell its precision counts as low.
  if (featureDataset) {
    const auto reference = told(featureDataset, &IGeoDataset::get_SpatialReference);
    if (const auto precision = query<ISpatialReferencePrecision>(reference))
      precision->get_IsHighPrecision(&high);
    return high;
  }
  const auto properties = query<IWorkspaceProperties>(workspace);
  ComPtr<IWorkspaceProperty> property;
  VARIANT_BOOL known = VARIANT_FALSE;
  // Each step guards the next: the property must be found, and supported, before its value means
  // anything.
  if (properties &&
      properties->get_Property(qiroWorkspacePropertyGroupWorkspace, qiroWorkspacePropHighPrecision,
                               property.out()) == S_OK &&
      property && SUCCEEDED(property->get_IsSupported(&known)) && known) {
    Variant value;
    property->get_PropertyValue(value.out());
    // A value that does not convert to a boolean counts as low precision.
    return SUCCEEDED(value.ChangeType(VT_BOOL)) ? value.boolVal : VARIANT_FALSE;
  }
  // Reached when the workspace does not tell. Shapefiles count as high, anything else as low.
  return isShapefileWorkspace(query<IWorkspace>(workspace).get()) ? VARIANT_TRUE : VARIANT_FALSE;
}

}  // namespace qiro
