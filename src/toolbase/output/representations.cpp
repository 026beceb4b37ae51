// Representation classes: drawing rules that are kept with a feature class, tied to two of its fields.
#include "src/outputs/representations.h"
#include "platform/carto/representation.h"
#include "platform/com/classid.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/gp/domain.h"
#include "qiro/support/simpleenumerator.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/fieldlists.h"
#include "src/outputs/workspaces.h"

namespace qiro {
namespace {

using namespace outputs;

// Names of fields in shapefiles.
constexpr int shortLength = 10;

// A workspace that won't tell its type counts as a database, since the preset value stays and the
// call must also succeed.
bool isFileSystem(IWorkspace* workspace) {
  qiroWorkspaceType type = qiroLocalDatabaseWorkspace;
  return SUCCEEDED(workspace->get_Type(&type)) && type == qiroFileSystemWorkspace;
}

// The two fields of a representation class; a missing one has an empty name.
std::array<String, 2> fieldNamesOf(IRepresentationClassName& name) {
  // Neither result is checked: a getter that fails leaves its string as it was, which callers meet
  // as an empty field name.
  BString rule, override;
  name.get_RuleIDFieldName(rule.out());
  name.get_OverrideFieldName(override.out());
  return {rule.c_str(), override.c_str()};
}

// Turns a field index of the input into the name that field bears in the output. A record for
// index 4 with output name "RuleID_1" gives "RuleID_1"; without records, or with none for that
// index, the input's own name is used. A negative index means there is no such field and gives an
// empty name.
String outputFieldName(IFeatureClass* input, std::int32_t index, const GPFunctionBase::FieldMap* records) {
  if (index < 0) return {};
  if (records) {
    const auto record = std::ranges::find_if(
        *records, [&](const FieldMapObject* each) { return each && each->sourceFieldIndex == index; });
    if (record != records->end()) return (*record)->outputFieldName;
  }
  ComPtr<IField> field;
  const auto fields = fieldsOf(input);
  if (fields) fields->get_Field(index, field.out());
  return nameOf(field);
}

// The getter comes in as a member pointer so that rules and graphic attributes take the same way.
// The part is cloned because the new class would otherwise share it with the source, and a change
// to one would show in the other.
ComPtr<IUnknown> copyOf(IRepresentationClass& from, HRESULT (IRepresentationClass::*get)(IUnknown**)) {
  ComPtr<IUnknown> part;
  (from.*get)(part.out());
  return cloneOf(part);
}

// Makes in the target the counterpart of one representation class. The source knows its two fields
// by index while the target wants names, so both indexes go through outputFieldName. Nothing is
// reported back: a class that cannot be made is left out and the caller goes on with the next.
void copyRepresentationClass(IRepresentationClass& source, IFeatureClass* input, IFeatureClass* output,
                             IWorkspace* inputWorkspace, IRepresentationWorkspaceExtension& target,
                             const GPFunctionBase::FieldMap* records) {
  BString name, outputName;
  // The preset -1 makes an index that could not be read end as an empty field name.
  std::int32_t rule = -1, override = -1;
  VARIANT_BOOL requireShape = VARIANT_FALSE;
  if (const auto dataset = query<IDataset>(&source)) dataset->get_Name(name.out());
  source.get_RuleIDFieldIndex(&rule);
  source.get_OverrideFieldIndex(&override);
  source.get_RequireShapeOverride(&requireShape);
  const String ownName = tablePart(inputWorkspace, name.c_str());
  const auto naming = create<IRepresentationNaming>(CLSID_RepresentationNaming);
  // The output class has to be set before the output name is asked for, because the naming object
  // is given nothing else that tells it where the name will be used.
  if (naming) naming->putref_FeatureClass(output);
  if (!naming || FAILED(naming->get_OutputName(ownName, outputName.out()))) return;
  ComPtr<IRepresentationClass> made;
  target.CreateRepresentationClass(
      output, outputName, outputFieldName(input, rule, records), outputFieldName(input, override, records),
      requireShape, copyOf(source, &IRepresentationClass::get_Rules).get(),
      copyOf(source, &IRepresentationClass::get_GraphicAttributes).get(), made.out());
}

// Goes through the rows of the feature class with an update cursor and stops at the first failure.
// Rows written before that are not put back here.
HRESULT clearOverrides(IRepresentationClass& representations, IFeatureClass* featureClass) {
  ComPtr<IFeatureCursor> cursor;
  ComPtr<IFeature> feature;
  RETURN_IF_FAILED(featureClass->Update(nullptr, VARIANT_TRUE, cursor.out()));
  // Starting from S_FALSE lets a missing cursor end like an empty table, with S_OK.
  HRESULT more = S_FALSE;
  while (cursor && (more = cursor->NextFeature(feature.out())) == S_OK && feature) {
    ComPtr<IRepresentation> drawn;
    RETURN_IF_FAILED(representations.GetRepresentation(feature.get(), nullptr, drawn.out()));
    if (!drawn) continue;
    // Three steps in this order: the override goes from the representation, the representation is
    // written into the feature, and the feature is stored through the cursor. Without the last two
    // the row would keep its override.
    RETURN_IF_FAILED(drawn->RemoveShapeOverride());
    RETURN_IF_FAILED(drawn->UpdateFeature(feature.get()));
    RETURN_IF_FAILED(cursor->UpdateFeature(feature.get()));
  }
  // S_FALSE from the cursor is the ordinary end of the rows and becomes S_OK; only a real failure
  // goes out.
  return FAILED(more) ? more : S_OK;
}

// The field domain of a parameter; a new one where it has none, null for a composite without one.
ComPtr<IGPFieldDomain> fieldDomainOf(IGPParameter& parameter) {
  ComPtr<IGPDomain> domain;
  parameter.get_Domain(domain.out());
  if (auto fields = query<IGPFieldDomain>(domain)) return fields;
  // In a composite the first field domain found is used. The composite holds its own reference, so
  // the variable it was queried from can be reused for its members.
  if (const auto composite = query<IGPCompositeDomain>(domain)) {
    std::int32_t count = 0;
    composite->get_Count(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      composite->get_Domain(i, domain.out());
      if (auto fields = query<IGPFieldDomain>(domain)) return fields;
    }
    // No new domain is set here, since that would replace the composite together with its other
    // members.
    return nullptr;
  }
  // A domain that is neither a field domain nor a composite is replaced here too.
  auto made = create<IGPFieldDomain>(CLSID_GPFieldDomain);
  if (const auto edit = query<IGPParameterEdit>(&parameter))
    edit->putref_Domain(query<IGPDomain>(made).get());
  return made;
}

// By what the element lists; one that lists nothing leads to the class itself.
bool belongsToRepresentation(IArray* children, IFeatureClass* features, const String& field) {
  // Only a null array leads to the class; an empty one answers false for each field. The two ways
  // also compare differently: listed names must match whole, while IsRepresentationField accepts
  // shortened ones as well.
  if (!children) return GPFunctionBase::IsRepresentationField(features, field);
  for (const auto& child : elementsOf<IDERepresentationClass>(children)) {
    BString rule, override;
    if (!child) continue;
    child->get_RuleIDFieldName(rule.out());
    child->get_OverrideFieldName(override.out());
    if (field.CompareNoCase(rule.c_str()) == 0 || field.CompareNoCase(override.c_str()) == 0) return true;
  }
  return false;
}

}  // namespace

// Null when the workspace cannot manage extensions or does not have this one. The result of the
// search is not looked at, so callers test the pointer.
ComPtr<IRepresentationWorkspaceExtension> outputs::representationsOf(IWorkspace* workspace) {
  const auto manager = query<IWorkspaceExtensionManager>(workspace);
  ComPtr<IUnknown> extension;
  if (manager) manager->FindExtension(makeUid(CLSID_RepresentationWorkspaceExtension).get(), extension.out());
  return query<IRepresentationWorkspaceExtension>(extension);
}

// S_OK with null names means that there are none to list, so callers must test the pointer as well
// as the result. A failure is kept for a class without a workspace, a workspace that cannot manage
// extensions, or a failed listing.
HRESULT GPFunctionBase::GetRepresentationNames(IFeatureClass* featureClass, IEnumDatasetName** names) {
  if (!names) return E_POINTER;
  *names = nullptr;
  const auto workspace = workspaceOf(featureClass);
  if (!workspace) return E_FAIL;
  // This has to come before the next test, or a file workspace without an extension manager would
  // count as a failure instead of as one without representations.
  if (isFileSystem(workspace.get())) return S_OK;
  if (!query<IWorkspaceExtensionManager>(workspace)) return E_FAIL;
  const auto extension = representationsOf(workspace.get());
  return extension ? extension->get_RepresentationClassNames(featureClass, names) : S_OK;
}

// Opens each listed name and hands the datasets out as an enumerator. Names that do not open are
// left out without failing the call, so the enumerator may hold fewer than were listed, or be
// empty.
HRESULT GPFunctionBase::GetRepresentationClasses(IFeatureClass* featureClass, IEnumDataset** classes) {
  if (!classes) return E_POINTER;
  *classes = nullptr;
  ComPtr<IEnumDatasetName> names;
  RETURN_IF_FAILED(GetRepresentationNames(featureClass, names.out()));
  if (!names) return S_OK;
  BaseArray<IDataset*> opened;
  ComPtr<IDatasetName> name;
  names->Reset();
  while (names->Next(name.out()) == S_OK) {
    ComPtr<IUnknown> object;
    const auto full = query<IRepresentationClassName>(name) ? query<IName>(name) : nullptr;
    if (!full || FAILED(full->Open(object.out()))) continue;
    // The array holds plain pointers, so the reference passes to it by detach, and only once Add
    // has succeeded. If Add fails, the smart pointer still owns the dataset and releases it.
    if (auto dataset = query<IDataset>(object); dataset && opened.Add(dataset.get())) (void)dataset.detach();
  }
  const auto enumerator = make<SimpleEnumerator<IEnumDataset, IDataset*>>(opened);
  // The array's references are dropped only after the enumerator has been built from them.
  opened.ReleaseAll();
  return enumerator->QueryInterface(IEnumDataset::iid, reinterpret_cast<void**>(classes));
}

HRESULT GPFunctionBase::ClearGeomOverrides(IFeatureClass* featureClass) {
  if (!featureClass) return E_FAIL;
  ComPtr<IEnumDataset> classes;
  ComPtr<IDataset> each;
  RETURN_IF_FAILED(GetRepresentationClasses(featureClass, classes.out()));
  while (classes && classes->Next(each.out()) == S_OK) {
    const auto representations = query<IRepresentationClass>(each);
    ComPtr<IFeatureClass> own;
    if (representations) representations->get_FeatureClass(own.out());
    // The cursor runs over the given class and its features are handed to the representation
    // class, so the two must belong to the very same object; others are passed over.
    if (own && isSameObject(own.get(), featureClass)) {
      RETURN_IF_FAILED(clearOverrides(*representations, featureClass));
    }
  }
  return S_OK;
}

// A failure to list the names answers false, just like a field that belongs to no representation
// class.
bool GPFunctionBase::IsRepresentationField(IFeatureClass* featureClass, const wchar_t* fieldName) {
  ComPtr<IEnumDatasetName> names;
  ComPtr<IDatasetName> name;
  if (!featureClass || FAILED(GetRepresentationNames(featureClass, names.out())) || !names) return false;
  while (names->Next(name.out()) == S_OK) {
    const auto representation = query<IRepresentationClassName>(name);
    if (!representation) continue;
    for (const String& field : fieldNamesOf(*representation)) {
      // An empty name would otherwise match an empty fieldName.
      if (field.IsEmpty()) continue;
      // The second comparison finds the field under its shapefile name: "RuleID_Roads" is also
      // known as "RuleID_Roa", its first ten characters.
      if (field.CompareNoCase(fieldName) == 0 || field.Left(shortLength).CompareNoCase(fieldName) == 0)
        return true;
    }
  }
  return false;
}

void GPFunctionBase::TransferRepClassProps(IFeatureClass* input, IFeatureClass* output,
                                           const FieldMap* records) {
  // Representations belong to a feature class and not to a join, so both sides are first reduced
  // to their first table.
  const auto from = query<IFeatureClass>(firstTableOf(input)),
             to = query<IFeatureClass>(firstTableOf(output));
  const auto inputWorkspace = workspaceOf(from.get());
  const auto source = representationsOf(inputWorkspace.get());
  const auto target = representationsOf(workspaceOf(to.get()).get());
  VARIANT_BOOL has = VARIANT_FALSE;
  ComPtr<IEnumDatasetName> names;
  ComPtr<IDatasetName> name;
  // Missing extensions, no representations and a failed listing all end quietly; the output then
  // simply has none.
  if (!source || !target || FAILED(source->get_HasRepresentations(from.get(), &has)) || !has ||
      FAILED(source->get_RepresentationClassNames(from.get(), names.out())) || !names) {
    return;
  }
  names->Reset();
  while (names->Next(name.out()) == S_OK) {
    ComPtr<IUnknown> opened;
    const auto full = query<IName>(name);
    if (full) full->Open(opened.out());
    if (const auto representations = query<IRepresentationClass>(opened)) {
      copyRepresentationClass(*representations, from.get(), to.get(), inputWorkspace.get(), *target, records);
    }
  }
}

// Adds the rule and override fields of the input to the names that the field parameter's domain
// blocks. The input is read first as a data element, and opened only where that lists no children.
HRESULT GPFunctionBase::BlockRepresentationFieldsInDomain(IArray* parameters, std::int32_t input,
                                                          std::int32_t fieldParameter) {
  if (!parameters) return E_POINTER;
  ComPtr<IGPValue> value;
  UnpackGPValue(parameters, input, value.out());
  const auto parameter = elementAt<IGPParameter>(parameters, fieldParameter);
  if (!parameter) return E_FAIL;
  const auto domain = fieldDomainOf(*parameter);
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  if (!utilities) return E_FAIL;
  ComPtr<IDETable> table;
  // An input that cannot be decoded into a table, or a composite without a field domain, leaves
  // nothing to block and is no failure.
  if (!domain || FAILED(utilities->DecodeDETable(value.get(), table.out())) || !table) return S_OK;
  ComPtr<IArray> children;
  ComPtr<IFields> fields;
  ComPtr<IUnknown> data;
  if (const auto element = query<IDataElement>(table)) element->get_Children(children.out());
  table->get_Fields(fields.out());
  if (!children) utilities->OpenDataset(value.get(), data.out());
  const auto features = query<IFeatureClass>(data);
  for (const ComPtr<IField>& field : fieldsIn(fields)) {
    const qiroFieldType type = typeOf(field);
    // These two types cannot hold a rule or an override. Passing them over also saves a lookup,
    // which may list the representation names anew for each field.
    if (type == qiroFieldTypeOID || type == qiroFieldTypeGeometry) continue;
    if (belongsToRepresentation(children.get(), features.get(), nameOf(field)))
      domain->AddBlockedName(nameOf(field));
  }
  return S_OK;
}

// Gives a copy of the fields without those of the input's representation classes, for shapefile
// output only. For other outputs the result is S_OK with null in stripped, and the caller keeps
// its own fields.
HRESULT GPFunctionBase::StripRepresentationFields(IFeatureClass* input, IWorkspace* outputWorkspace,
                                                  IFields* fields, IFields** stripped) {
  if (!input || !outputWorkspace || !fields || !stripped) return E_POINTER;
  *stripped = nullptr;
  const GUID factory = factoryClassOf(outputWorkspace);
  if (factory == GUID{}) return E_FAIL;
  if (factory != CLSID_ShapefileWorkspaceFactory) return S_OK;
  ComPtr<IEnumDatasetName> names;
  ComPtr<IDatasetName> name;
  RETURN_IF_FAILED(GetRepresentationNames(input, names.out()));
  ComPtr<IFields> rest;
  while (names && names->Next(name.out()) == S_OK) {
    const auto representation = query<IRepresentationClassName>(name);
    if (!representation) continue;
    // Cloned once, at the first representation class, so that the caller's fields stay untouched
    // and later classes delete from the same copy.
    if (!rest) rest = cloneOf(fields);
    if (!rest) return E_FAIL;
    for (const String& field : fieldNamesOf(*representation)) {
      // The fields are expected to bear their shapefile names already, so "RuleID_Roads" is sought
      // as "RuleID_Roa". The index is looked up anew for each name because a deletion shifts the
      // fields behind it.
      const std::int32_t index = findField(rest.get(), field.Left(shortLength));
      ComPtr<IField> found;
      if (index >= 0 && SUCCEEDED(rest->get_Field(index, found.out())))
        query<IFieldsEdit>(rest)->DeleteField(found.get());
    }
  }
  return rest.copyTo(stripped);
}

}  // namespace qiro
