// New feature classes: simple ones, annotation and dimensions, with what a source class hands on.
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/annotation.h"
#include "platform/geodatabase/coverage.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/relationship.h"
#include "platform/text/told.h"
#include "qiro/support/library.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/fieldlists.h"
#include "src/outputs/workspaces.h"

namespace qiro {
namespace {

using namespace outputs;

// Numbers of messages for the error service; the second goes with creationRefused below.
enum : std::int32_t { kNoAnnotationHere = 956, kCreationRefused = 1337 };
enum : std::int32_t { kClassIndexName = 15015, kStatusIndexName = 15237 };  // texts
constexpr HRESULT creationRefused = detail::code(0x8004035A);
// Used twice: as the field that tells the subtypes of annotation apart, and as a field to index.
constexpr const wchar_t* annotationClassField = L"AnnotationClassID";

// What the three ways of creating a class have in common. It owns nothing, so it must not outlive
// the call that filled it.
struct NewClass {
  IFeatureClass* source;  // may be null
  // Null for a class that stands alone in the workspace.
  IFeatureDataset* dataset;
  IFeatureWorkspace* workspace;
  const wchar_t* name;
  const wchar_t* shapeField;
  const wchar_t* keyword;

  // Creates the class in the dataset if there is one, otherwise directly in the workspace.
  // CLSID_NULL as the extension means none, and a null pointer is passed for it. Both ids are held
  // in locals so that they live until the creation is done.
  HRESULT make(IFields* fields, REFCLSID rowClass, REFCLSID extension, qiroFeatureType type,
               IFeatureClass** made) const {
    const auto row = makeUid(rowClass);
    const auto extensionId = extension == CLSID_NULL ? nullptr : makeUid(extension);
    return dataset ? dataset->CreateFeatureClass(name, fields, row.get(), extensionId.get(), type, shapeField,
                                                 keyword, made)
                   : workspace->CreateFeatureClass(name, fields, row.get(), extensionId.get(), type,
                                                   shapeField, keyword, made);
  }
};

// Null when the class has no extension or one of another kind. The callers take that as the sign
// that there are no such settings to read or write.
template <class Extension>
ComPtr<Extension> extensionOf(IFeatureClass* featureClass) {
  return query<Extension>(told(featureClass, &IFeatureClass::get_Extension));
}

// Adds an index over one field that need not be unique. False means that the field is not in the
// list or that the table refused; nothing is reported.
bool AddAttributeIndex(IClass* table, IFields* fieldsToSearch, const BString& fieldName,
                       const BString& indexName) {
  const std::int32_t position = findField(fieldsToSearch, fieldName);
  ComPtr<IField> field;
  if (!table || position < 0 || FAILED(fieldsToSearch->get_Field(position, field.out()))) return false;
  // An index takes a list of fields, so the single field is wrapped in one.
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  const auto index = create<IIndexEdit>(CLSID_Index);
  if (!fields || !index || FAILED(fields->AddField(field.get()))) return false;
  index->put_Name(indexName);
  index->put_IsUnique(VARIANT_FALSE);
  return SUCCEEDED(index->putref_Fields(query<IFields>(fields).get())) &&
         SUCCEEDED(table->AddIndex(query<IIndex>(index).get()));
}

// --- Dimensions

HRESULT copyDimensionSettings(IFeatureClass* source, IFeatureClass* made) {
  const auto from = extensionOf<IDimensionClassExtension>(source);
  const auto to = extensionOf<IDimensionClassExtension>(made);
  // Without a dimension class as the source the new class keeps its own settings, which is no
  // error.
  if (!from || !to) return S_OK;
  double scale = 0;
  std::int32_t units = 0;
  ComPtr<IUnknown> styles, ownStyles;
  from->get_ReferenceScale(&scale);
  from->get_ReferenceScaleUnits(&units);
  from->get_DimensionStyles(styles.out());
  to->get_DimensionStyles(ownStyles.out());
  // The styles are added to the list that the new class already holds, after any it came with.
  if (const auto own = query<IArray>(ownStyles)) {
    for (const auto& style : elementsOf<IUnknown>(query<IArray>(styles))) own->Add(style.get());
  }
  to->put_ReferenceScale(scale);
  to->put_ReferenceScaleUnits(units);
  // Has to come last, so that scale, units and styles are all set when the properties are saved.
  return to->SaveProperties();
}

HRESULT createDimensions(const NewClass& request, IFields* fields, IFeatureClass** made) {
  ComPtr<IFields> merged;
  // The caller's list may lack fields that dimensions cannot do without, so the ones required by
  // the class description are merged in before the class is made.
  RETURN_IF_FAILED(
      GPFunctionBase::MergeFieldsWithRequiredFields(fields, CLSID_DimensionClassDescription, merged.out()));
  RETURN_IF_FAILED(request.make(merged.get(), CLSID_DimensionFeature, CLSID_DimensionClassExtension,
                                qiroFTDimension, made));
  return copyDimensionSettings(request.source, *made);
}

// --- Annotation

// What the annotation of the source class looks like, and belongs to.
struct AnnotationSource {
  // Null members are passed on as they are when the source is no annotation.
  ComPtr<IUnknown> classes, symbols;
  ComPtr<IReferenceScale> scale;
  // Stays null unless the linked class lies in the same workspace and dataset as the new one.
  ComPtr<IFeatureClass> linked;
  VARIANT_BOOL requireSymbol = VARIANT_FALSE;
};

// Compares the workspaces as objects and the datasets by name, ignoring case, which is enough
// within one workspace. Two classes outside any dataset both give an empty name and so lie beside
// each other; one in "Parcels" and a new one outside give "Parcels" against "", which is false.
bool liesBeside(IFeatureClass* linked, const NewClass& request) {
  ComPtr<IFeatureDataset> dataset;
  linked->get_FeatureDataset(dataset.out());
  const auto nameIn = [](IFeatureDataset* holder) {
    BString name;
    if (const auto named = query<IDataset>(holder)) named->get_Name(name.out());
    return String(name.c_str());
  };
  return isSameObject(workspaceOf(linked).get(), query<IWorkspace>(request.workspace).get()) &&
         nameIn(dataset.get()).CompareNoCase(nameIn(request.dataset)) == 0;
}

AnnotationSource annotationOf(const NewClass& request) {
  AnnotationSource source;
  const auto extension = extensionOf<IAnnotationClassExtension>(request.source);
  // A source that is missing or of another kind leaves everything at its start value, and the new
  // annotation is made without a model.
  if (!extension) return source;
  double scale = 0;
  std::int32_t units = 0;
  extension->get_AnnotationClasses(source.classes.out());
  extension->get_ReferenceScale(&scale);
  extension->get_ReferenceScaleUnits(&units);
  extension->get_SymbolCollection(source.symbols.out());
  extension->get_LinkedFeatureClass(source.linked.out());
  extension->get_RequireSymbolFromTable(&source.requireSymbol);
  // The extension tells scale and units as two numbers, but creating the class takes them together
  // as one object.
  source.scale = create<IReferenceScale>(CLSID_ReferenceScale);
  if (source.scale) {
    source.scale->put_ReferenceScale(scale);
    source.scale->put_Units(units);
  }
  // A linked class somewhere else is dropped, and the new annotation is made without a link
  // instead of failing.
  if (source.linked && !liesBeside(source.linked.get(), request)) source.linked.reset();
  return source;
}

// Writes to the new class even if the source has no such settings: both switches are then off and
// the placement properties null. The results of the single steps are not looked at; the answer is
// that of saving.
HRESULT copyAnnotationSettings(IFeatureClass* source, IFeatureClass* made) {
  const auto to = extensionOf<IAnnotationSettings>(made);
  if (!to) return S_OK;
  VARIANT_BOOL onShapeChange = VARIANT_FALSE, onNewFeature = VARIANT_FALSE;
  ComPtr<IUnknown> overposter;
  if (const auto from = extensionOf<IAnnotationSettings>(source)) {
    from->get_UpdateOnShapeChange(&onShapeChange);
    from->get_CreateOnNewFeature(&onNewFeature);
    from->get_OverposterProperties(overposter.out());
  }
  to->put_UpdateOnShapeChange(onShapeChange);
  to->put_CreateOnNewFeature(onNewFeature);
  to->putref_OverposterProperties(overposter.get());
  return to->SaveProperties();
}

// Two and more annotation classes are told apart as subtypes.
void addAnnotationSubtypes(IUnknown* classes, IFeatureClass* made) {
  const auto each = query<IEnumSubtype>(classes);
  const auto subtypes = query<ISubtypes>(made);
  if (!each || !subtypes) return;
  std::vector<std::pair<std::int32_t, String>> found;
  std::int32_t code = 0;
  BString name;
  // The same list was handed to the creation of the class before, and may have been read to its
  // end there.
  each->Reset();
  while (each->Next(&code, name.out()) == S_OK) found.emplace_back(code, name.c_str());
  // With one class there is nothing to tell apart, and the table stays without subtypes.
  if (found.size() < 2) return;
  // The field comes first, since the codes added next are values of it. Classes 0 and 1 become two
  // subtypes, with 0, the first found, as the default.
  subtypes->put_SubtypeFieldName(annotationClassField);
  for (const auto& [id, className] : found) subtypes->AddSubtype(id, className);
  subtypes->put_DefaultSubtypeCode(found.front().first);
}

void addAnnotationIndexes(IFields* fields, IFeatureClass* made) {
  std::int32_t id = 0;
  made->get_ObjectClassID(&id);
  const auto add = [&](std::int32_t text, const wchar_t* field) {
    // The class id keeps the index names of different classes apart: id 12 gives a name that ends
    // in "_12". A class without a valid id, -1 for instance, gets "_0".
    const String name = String::formatted(L"%s_%d", String(text, resourceModule()), std::max(id, 0));
    // An index is a help and not a condition: if it cannot be made, the class remains as it is.
    AddAttributeIndex(made, fields, BString(field), BString(name.c_str()));
  };
  add(kClassIndexName, annotationClassField);
  add(kStatusIndexName, L"Status");
}

HRESULT createAnnotation(const NewClass& request, IFields* fields, IGPErrorService* errors,
                         IFeatureClass** made) {
  // Not each workspace can hold annotation. This is asked before anything is created, and it is
  // the one failure here that brings a message of its own.
  const auto annotations = query<IAnnotationWorkspace>(request.workspace);
  if (!annotations) {
    if (errors) errors->ReportByCode(qiroGPMessageTypeError, kNoAnnotationHere);
    return E_FAIL;
  }
  const AnnotationSource source = annotationOf(request);
  ComPtr<IFields> merged;
  RETURN_IF_FAILED(
      GPFunctionBase::MergeFieldsWithRequiredFields(fields, CLSID_AnnotationClassDescription, merged.out()));
  // The caller's fields have been through this already, but the merge may have added required
  // fields with domains of their own, and those must be in the workspace before the class is
  // created.
  GPFunctionBase::AddDomainsFromFields(merged.get(), query<IWorkspace>(request.workspace).get());
  // Does not go through NewClass::make, because annotation also needs the linked class, the label
  // classes, the scale and the symbols at the moment of creation.
  RETURN_IF_FAILED(annotations->CreateAnnotationClass(
      request.name, merged.get(), makeUid(CLSID_AnnotationFeature).get(),
      makeUid(CLSID_AnnotationClassExtension).get(), request.shapeField, request.keyword, request.dataset,
      source.linked.get(), source.classes.get(), source.scale.get(), source.symbols.get(),
      source.requireSymbol, made));
  // Success without a class would break the steps below, which all use it.
  if (!*made) return E_FAIL;
  RETURN_IF_FAILED(copyAnnotationSettings(request.source, *made));
  addAnnotationSubtypes(source.classes.get(), *made);
  addAnnotationIndexes(fields, *made);
  return S_OK;
}

// --- Simple features

HRESULT createSimple(const NewClass& request, IFields* fields, bool transferRepresentations,
                     const GPFunctionBase::FieldMap* records, IGPErrorService* errors, IFeatureClass** made) {
  const HRESULT hr = request.make(fields, CLSID_Feature, CLSID_NULL, qiroFTSimple, made);
  // This one refusal gets a message; other failures are passed on by their code.
  if (hr == creationRefused && errors) errors->ReportByCode(qiroGPMessageTypeError, kCreationRefused);
  // Representations need a source to come from and a database to go to, so shapefiles are passed
  // by. What the transfer answers does not change the result, because the class exists by then.
  if (SUCCEEDED(hr) && *made && transferRepresentations && request.source &&
      !isShapefileWorkspace(workspaceOf(*made).get())) {
    GPFunctionBase::TransferRepClassProps(request.source, *made, records);
  }
  return hr;
}

}  // namespace

// Checks the name, brings the domains of the fields into the workspace, creates the class in one
// of three ways and then carries the subtypes over. The source is a model for settings and may be
// null; its records are not copied here. *newClass is null until a class has been made.
HRESULT GPFunctionBase::CreateFeatureClass(IFeatureClass* source, IFeatureDataset* featureDataset,
                                           IFeatureWorkspace* features, const wchar_t* name, IFields* fields,
                                           qiroFeatureType featureType, const wchar_t* shapeFieldName,
                                           const wchar_t* keyword, IFeatureClass** newClass,
                                           bool transferRepresentations, FieldMap* records) {
  if (!features || !newClass) return E_POINTER;
  *newClass = nullptr;
  const auto errors = query<IGPErrorService>(create<IGPUtilities>(CLSID_GPUtilities));
  const auto workspace = query<IWorkspace>(features);
  // A folder holds shapefiles, which know neither annotation nor dimensions, so the wish for
  // another type is quietly dropped.
  if (isDirectory(workspace.get())) featureType = qiroFTSimple;
  RETURN_IF_FAILED(checkName(workspace.get(), name, errors.get()));

  const NewClass request{source, featureDataset, features, name, shapeFieldName, keyword};
  return guardCreation(errors.get(), [&] {
    // Comes before the creation, because the new class can refer only to domains that its own
    // workspace knows. It changes the caller's fields.
    AddDomainsFromFields(fields, workspace.get());
    const auto create = [&] {
      switch (featureType) {
        case qiroFTDimension:
          return createDimensions(request, fields, newClass);
        case qiroFTAnnotation:
          return createAnnotation(request, fields, errors.get(), newClass);
        default:
          return createSimple(request, fields, transferRepresentations, records, errors.get(), newClass);
      }
    };
    const HRESULT hr = create();
    const KeptError words;  // a shapefile has no subtypes, and does without
    // The class must exist first, as subtypes are written to the finished table. The result is
    // ignored, so a failed transfer still leaves a created class and the success of its creation.
    if (SUCCEEDED(hr)) TransferSubtypes(query<ITable>(source).get(), query<ITable>(*newClass).get());
    return hr;
  });
}

// Compares the exact class of the factory; a dataset without a workspace gives false.
bool GPFunctionBase::IsWorkspaceFactory(IDataset* dataset, GUID factoryClass) {
  const auto workspace = workspaceOf(dataset);
  return workspace && factoryClassOf(workspace.get()) == factoryClass;
}

// Works on the name alone, so the workspace is not opened. It looks for a part of the factory's
// ProgID and ignores case: "sde" is found in "Some.SdeWorkspaceFactory".
bool GPFunctionBase::IsWorkspaceNameFactory(IDatasetName* name, const String& progIdPart) {
  ComPtr<IWorkspaceName> workspace;
  BString progId;
  if (!name || FAILED(name->get_WorkspaceName(workspace.out())) || !workspace) return false;
  workspace->get_WorkspaceFactoryProgID(progId.out());
  return String(progId.c_str()).FindNoCase(progIdPart.view()) >= 0;
}

// True if the table, or one that is joined to it, lies in a coverage workspace. A join is followed
// from destination to destination, and each table reached is tested.
bool GPFunctionBase::IsWorkspaceMarnet(IDataset* dataset) {
  const auto isCoverage = [](const ComPtr<ITable>& table) {
    return query<ICoverageWorkspace>(workspaceOf(table.get())) != nullptr;
  };
  auto table = query<ITable>(dataset);
  ComPtr<ITable> joined;
  for (auto join = query<IRelQueryTable>(table);
       join && SUCCEEDED(join->get_DestinationTable(joined.out())) && joined;
       join = query<IRelQueryTable>(table)) {
    // The joined table takes the place of the one before, so the next round asks whether it is a
    // join itself. The walk ends at a table that is none.
    table = joined;
    if (isCoverage(table)) return true;
  }
  // For a table without joins the loop does not run, and this is the one test made. A dataset that
  // is no table gives false.
  return table && isCoverage(table);
}

}  // namespace qiro
