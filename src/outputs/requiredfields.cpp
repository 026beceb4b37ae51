/*
 * Adds to an output's fields those that a feature class cannot do without: the rule and override
 * fields of its representations, or the fields marked as required. Both entry points collect
 * candidates and pass them to addMissing, which skips names already present. The returned list
 * therefore holds only what was really added, and it is handed out only on success. After a
 * failure, fields added so far remain in the list of fields.
 */
#include "qiro/outputs/requiredfields.h"

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/datasetname.h"
#include "src/outputs/fieldlists.h"
#include "src/outputs/representations.h"
#include "src/outputs/workspaces.h"

namespace qiro {
namespace {

using namespace outputs;

HRESULT addMissing(IField* field, IFields* fields, IStringArray& names) {
  const String name = nameOf(field);
  const auto edit = query<IFieldsEdit>(fields);
  // This also covers representations that share a field: the first adds it, and the second finds
  // it there and does not list it twice.
  if (findField(fields, name) >= 0) return S_OK;
  if (!edit) return E_FAIL;
  // A clone goes in, since the field still belongs to the source feature class and later edits of
  // the output must not reach it.
  RETURN_IF_FAILED(edit->AddField(cloneOf(field).get()));
  return names.Add(name);
}

}  // namespace

HRESULT PopulateRepresentationFields(IFeatureClass* featureClass, IFields* fields,
                                     IStringArray** addedNames) {
  if (!featureClass || !fields || !addedNames) return E_POINTER;
  *addedNames = nullptr;
  const auto added = create<IStringArray>(CLSID_StrArray);
  const auto extension = representationsOf(workspaceOf(featureClass).get());
  const auto own = fieldsOf(featureClass);
  // A workspace that keeps no representations is a failure here, not an empty answer.
  if (!added || !extension || !own) return E_FAIL;
  ComPtr<IEnumDatasetName> names;
  ComPtr<IDatasetName> name;
  RETURN_IF_FAILED(extension->get_RepresentationClassNames(featureClass, names.out()));
  while (names && names->Next(name.out()) == S_OK) {
    ComPtr<IUnknown> opened;
    if (const auto full = query<IName>(name)) full->Open(opened.out());
    const auto representations = query<IRepresentationClass>(opened);
    // A representation that cannot be opened is left out without stopping the others.
    if (!representations) continue;
    for (const auto question :
         {&IRepresentationClass::get_OverrideFieldIndex, &IRepresentationClass::get_RuleIDFieldIndex}) {
      std::int32_t index = -1;
      ComPtr<IField> field;
      // The index counts in the feature class's own fields, so the field is fetched from own and
      // not from the list being filled.
      if (FAILED((representations.get()->*question)(&index)) || index < 0) continue;
      if (SUCCEEDED(own->get_Field(index, field.out())))
        RETURN_IF_FAILED(addMissing(field.get(), fields, *added));
    }
  }
  return added.copyTo(addedNames);
}

HRESULT PopulateAnnoDimRequiredFields(IFeatureClass* featureClass, IFields* fields,
                                      IStringArray** addedNames) {
  if (!featureClass || !fields || !addedNames) return E_POINTER;
  *addedNames = nullptr;
  const auto added = create<IStringArray>(CLSID_StrArray);
  if (!added) return E_FAIL;
  for (const ComPtr<IField>& field : fieldsIn(fieldsOf(featureClass))) {
    VARIANT_BOOL required = VARIANT_FALSE;
    // A field that cannot say whether it is required counts as not required.
    if (SUCCEEDED(field->get_Required(&required)) && required)
      RETURN_IF_FAILED(addMissing(field.get(), fields, *added));
  }
  return added.copyTo(addedNames);
}

}  // namespace qiro
