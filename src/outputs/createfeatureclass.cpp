// An empty feature class from a path, a keyword and a template.
#include <array>

#include "platform/com/classid.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geometry/spatialreference.h"
#include "platform/text/errortext.h"
#include "platform/text/told.h"
#include "qiro/outputs/outputs.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/support/library.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/toolbase/replacedoutputs.h"
#include "src/outputs/fieldlists.h"
#include "src/outputs/workspaces.h"

namespace qiro {
namespace {

using namespace outputs;

// Message number that makeRoom reports together with the path of the output that is in the way.
enum : std::int32_t { kOutputExists = 258 };
enum : std::int32_t { kInvalidStartText = 214 };
constexpr const wchar_t* shapeName = L"Shape";

// Keywords are compared without regard to case. A word that is not in this list has no type, see
// geometryTypeOf.
constexpr std::pair<const wchar_t*, qiroGeometryType> geometryKeywords[] = {
    {L"POINT", qiroGeometryPoint},           {L"MULTIPOINT", qiroGeometryMultipoint},
    {L"POLYLINE", qiroGeometryPolyline},     {L"POLYGON", qiroGeometryPolygon},
    {L"MULTIPATCH", qiroGeometryMultiPatch},
};

// "polygon" gives qiroGeometryPolygon like "POLYGON" does. An unknown keyword is no error here: it
// gives zero, and PerformCreateFeatureClass puts that into the geometry definition without a check
// of its own.
qiroGeometryType geometryTypeOf(const String& keyword) {
  for (const auto& [name, type] : geometryKeywords) {
    if (keyword.CompareNoCase(name) == 0) return type;
  }
  return static_cast<qiroGeometryType>(0);
}

// Where the new class goes.
struct Target {
  ComPtr<IDataElement> element;
  ComPtr<IName> name;
  // Name as newTableName returns it for this workspace, which need not be the one at the end of
  // the path. Checks and creation both use it.
  String baseName;
  ComPtr<IWorkspace> workspace;
  ComPtr<IFeatureWorkspace> features;
  ComPtr<IFeatureDataset> dataset;  // null outside one

  // The dataset goes before the workspace because it is the nearer container, and the spatial
  // reference of the output is worked out against the container that is passed on.
  ComPtr<IUnknown> container() const {
    return dataset ? query<IUnknown>(dataset) : query<IUnknown>(workspace);
  }
};

// Fills the place step by step, and the order matters: the path is qualified first, the name is
// made from the qualified path, and the workspace is opened from that name. After a failure the
// place may be half filled and must not be used.
HRESULT findPlace(const String& path, IGPUtilities& utilities, IGPEnvironmentManager* environments,
                  Target& place) {
  place.element = create<IDataElement>(CLSID_DEFeatureClass);
  if (!place.element) return E_FAIL;
  RETURN_IF_FAILED(place.element->put_CatalogPath(path));
  // Qualifying works on the element, so the path is read back from it afterwards. The path that
  // came in may differ from the one that counts from here on.
  utilities.QualifyOutputDataElement(query<IGPValue>(place.element).get(), environments);
  BString qualified;
  place.element->get_CatalogPath(qualified.out());
  RETURN_IF_FAILED(utilities.MakeFeatureClassName(qualified, place.name.out()));
  const auto features = query<IFeatureClassName>(place.name);
  if (!features) return E_FAIL;
  const auto named = query<IDatasetName>(place.name);
  BString name;
  RETURN_IF_FAILED(openWorkspaceOf(named.get(), place.workspace));
  RETURN_IF_FAILED(named->get_Name(name.out()));
  // Needs the open workspace, which is why it follows openWorkspaceOf.
  place.baseName = newTableName(place.workspace.get(), name.c_str());
  place.features = query<IFeatureWorkspace>(place.workspace);
  ComPtr<IDatasetName> datasetName;
  ComPtr<IUnknown> dataset;
  // The result is not checked because the query below decides: without a dataset name it gives
  // null, the dataset stays null, and the class goes directly into the workspace.
  features->get_FeatureDatasetName(datasetName.out());
  if (const auto full = query<IName>(datasetName)) {
    RETURN_IF_FAILED(full->Open(dataset.out()));
    place.dataset = query<IFeatureDataset>(dataset);
    // Something that opens but is no feature dataset ends the call. Going on would put the class
    // into the workspace instead of where the path says.
    if (!place.dataset) return E_FAIL;
  }
  return place.features ? S_OK : E_FAIL;
}

// A name such as "2roads" gets a message of its own from the resources. Other names, good or bad,
// are left to checkName.
HRESULT checkBaseName(const Target& place, IGPErrorService* errors) {
  if (flawOfName(place.workspace.get(), place.baseName) != NameFlaw::digitAtStart)
    return checkName(place.workspace.get(), place.baseName, errors);
  return GPFunctionBase::GPChainOtherError(E_FAIL, String(kInvalidStartText, resourceModule()));
}

// Anything but "Enabled" counts as no, also an empty setting. Unlike awareness, there is no input
// whose state could be kept.
bool isEnabled(IGPEnvironmentManager* environments, const wchar_t* setting) {
  return GPFunctionBase::GetStringEnv(environments, setting).CompareNoCase(L"Enabled") == 0;
}

// A reference whose coordinates have a range and a resolution, on every axis that the class has.
ComPtr<ISpatialReference> completeReference(ISpatialReference* given, IGPEnvironmentManager* environments,
                                            bool hasZ, bool hasM) {
  // The reference of the caller wins, then the one of the environments. When both are missing, an
  // unknown coordinate system stands in and isNew is set.
  ComPtr<ISpatialReference> chosen(given);
  if (!chosen) chosen = GPFunctionBase::GetOutputSpatialRef(environments);
  const bool isNew = !chosen;
  // The changes below are made to a copy, so the reference of the caller or of the environments
  // stays as it was.
  chosen = isNew ? create<ISpatialReference>(CLSID_UnknownCoordinateSystem) : cloneOf(chosen);
  const auto resolution = query<ISpatialReferenceResolution>(chosen);
  const auto tolerance = query<ISpatialReferenceTolerance>(chosen);
  if (!resolution) return chosen;
  // Asks one of the HasXYPrecision kind of questions through a member pointer. A new reference
  // lacks everything by definition, and a question that fails counts as a no, so defaults are set
  // rather than left out.
  const auto lacks = [&](HRESULT (ISpatialReference::*question)(VARIANT_BOOL*)) {
    VARIANT_BOOL has = VARIANT_FALSE;
    return isNew || FAILED((chosen.get()->*question)(&has)) || !has;
  };
  // High precision is chosen just for a new reference. A given one keeps the precision it came
  // with.
  if (const auto precision = isNew ? query<ISpatialReferencePrecision>(chosen) : nullptr) {
    precision->put_IsHighPrecision(VARIANT_TRUE);
  }
  if (lacks(&ISpatialReference::HasXYPrecision)) {
    // The range comes first and the resolution after it. A reference that already has XY precision
    // skips both, so its grid is not moved.
    resolution->ConstructFromHorizon();
    resolution->SetDefaultXYResolution();
  }
  if (hasM && lacks(&ISpatialReference::HasMPrecision)) resolution->SetDefaultMResolution();
  if (hasZ && lacks(&ISpatialReference::HasZPrecision)) resolution->SetDefaultZResolution();
  // Tolerances are set for a new reference alone. Those of a given one are left alone, even when
  // its resolution was filled in above.
  if (!isNew || !tolerance) return chosen;
  tolerance->SetDefaultXYTolerance();
  if (hasM) tolerance->SetDefaultMTolerance();
  if (hasZ) tolerance->SetDefaultZTolerance();
  return chosen;
}

// Shapes lie a little beyond the extent that was measured.
ComPtr<IEnvelope> widened(IEnvelope* extent) {
  const auto copy = cloneOf(extent);
  // The last argument makes 1.05 a ratio: an extent 100 wide becomes 105 wide, which is 2.5 more
  // on either side. The copy keeps the caller's extent unchanged.
  if (copy) copy->Expand(1.05, 1.05, VARIANT_TRUE);
  return copy;
}

ComPtr<IField> makeField(const wchar_t* name, qiroFieldType type, VARIANT_BOOL nullable,
                         IGeometryDef* definition = nullptr) {
  const auto field = create<IFieldEdit>(CLSID_Field);
  if (!field) return nullptr;
  field->put_Name(name);
  field->put_Type(type);
  field->put_IsNullable(nullable);
  if (definition) field->putref_GeometryDef(definition);
  return query<IField>(field);
}

// The template's fields are copies, with domains of the new class's workspace.
ComPtr<IFields> fieldsFrom(IFields* templateFields, const String& idField, IGeometryDef* definition,
                           IWorkspace* workspace) {
  // The order is id, shape, then attributes. A template with OBJECTID, Shape and NAME adds just
  // NAME, since its id and shape would stand beside the two that are made here.
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  if (!fields) return nullptr;
  fields->AddField(makeField(idField, qiroFieldTypeOID, VARIANT_FALSE).get());
  fields->AddField(makeField(shapeName, qiroFieldTypeGeometry, VARIANT_TRUE, definition).get());
  for (const ComPtr<IField>& field : fieldsIn(templateFields)) {
    const qiroFieldType type = typeOf(field);
    if (type != qiroFieldTypeGeometry && type != qiroFieldTypeOID) fields->AddField(cloneOf(field).get());
  }
  // Runs once the list is complete, because the domains are looked up from the fields in it, and
  // before the class is created with these fields.
  GPFunctionBase::AddDomainsFromFields(query<IFields>(fields).get(), workspace);
  return query<IFields>(fields);
}

// Sets aside what is in the way.
HRESULT makeRoom(const Target& place, const String& path, IGPUtilities* utilities, IGPErrorService* errors,
                 IGPEnvironmentManager* environments) {
  // With overwriting allowed, a failed deletion is passed on with the messages found on the way.
  // Without it, the failure is reported as an output that exists, with its path.
  const VARIANT_BOOL overwrite = GPFunctionBase::GetOverwriteOutputs(environments);
  const auto found = create<IGPMessages>(CLSID_GPMessages);
  const HRESULT gone = GPFunctionBase::DeleteOutput(place.element.get(), overwrite, utilities, found.get());
  if (FAILED(gone) && overwrite)  // others may use it, or it is something else
    return explain(gone, told(found, &IGPMessage::get_Description).view());
  if (FAILED(gone)) {
    const HRESULT reported =
        errors ? errors->ReportWithInsert(qiroGPMessageTypeError, kOutputExists, path) : E_FAIL;
    // Reporting may itself succeed, and that success must not let the creation go on. Hence E_FAIL
    // in its place.
    return FAILED(reported) ? reported : E_FAIL;
  }
  const KeptError quiet;
  ComPtr<IUnknown> left;
  // Here a failure to open is the good case. If the name still opens to an object, something
  // stands there after the deletion, and the creation is stopped.
  return SUCCEEDED(place.name->Open(left.out())) && left ? GP_E_OUTPUT_EXISTS : S_OK;
}

}  // namespace

// Place, name, reference and geometry definition are settled first, and room is made last. A bad
// path or name therefore fails while the existing output is still untouched.
HRESULT PerformCreateFeatureClass(const String& path, const wchar_t* geometry, IGPUtilities* utilities,
                                  IGPEnvironmentManager* environments, ITrackCancel* tracker,
                                  IFeatureClass** featureClass, IFields* templateFields,
                                  ISpatialReference* reference, IEnvelope* extent, const String& idField) {
  if (!featureClass || !utilities) return E_POINTER;
  *featureClass = nullptr;
  // A cancelled run ends here, before a workspace is opened or an output is deleted.
  RETURN_IF_FAILED(GPFunctionBase::CheckTrackCancel(tracker, nullptr));
  const auto errors = query<IGPErrorService>(utilities);
  Target place;
  RETURN_IF_FAILED(findPlace(path, *utilities, environments, place));
  RETURN_IF_FAILED(checkBaseName(place, errors.get()));

  const bool hasZ = isEnabled(environments, GPEnvConstants::c_outputZFlag);
  const bool hasM = isEnabled(environments, GPEnvConstants::c_outputMFlag);
  const auto complete = completeReference(reference, environments, hasZ, hasM);
  ComPtr<ISpatialReference> outputReference;
  RETURN_IF_FAILED(utilities->GetOutputSpatialReference(environments, complete.get(), widened(extent).get(),
                                                        -1, -1, -1, -1, place.container().get(),
                                                        outputReference.out()));
  const auto definition = create<IGeometryDefEdit>(CLSID_GeometryDef);
  if (!definition) return E_FAIL;
  definition->put_GeometryType(geometryTypeOf(geometry));
  definition->put_HasM(hasM ? VARIANT_TRUE : VARIANT_FALSE);
  definition->put_HasZ(hasZ ? VARIANT_TRUE : VARIANT_FALSE);
  definition->putref_SpatialReference(outputReference.get());
  // The same object seen through its other interface, so what PrepareGeometryDef changes in it
  // reaches the shape field.
  const auto finished = query<IGeometryDef>(definition);
  utilities->PrepareGeometryDef(environments, nullptr, -1, -1, -1, place.workspace.get(), finished.get());

  // Must exist before makeRoom runs inside the lambda and live until finish has seen the result of
  // the creation.
  ReplacedOutputs replaced;  // what was there stays when the new class is refused
  const HRESULT created = guardCreation(errors.get(), [&]() -> HRESULT {
    // Built before makeRoom, so that a missing field list ends the call while the old output still
    // stands.
    const auto fields = fieldsFrom(templateFields, idField, finished.get(), place.workspace.get());
    if (!fields) return E_FAIL;
    RETURN_IF_FAILED(makeRoom(place, path, utilities, errors.get(), environments));
    const String keyword = GPFunctionBase::GetCONFIGKeyword(environments);
    const auto rowClass = makeUid(CLSID_Feature);
    // A class for a feature dataset has to be created through the dataset. Through the workspace
    // it would stand beside it.
    return place.dataset
               ? place.dataset->CreateFeatureClass(place.baseName, fields.get(), rowClass.get(), nullptr,
                                                   qiroFTSimple, shapeName, keyword, featureClass)
               : place.features->CreateFeatureClass(place.baseName, fields.get(), rowClass.get(), nullptr,
                                                    qiroFTSimple, shapeName, keyword, featureClass);
  });
  return replaced.finish(created, nullptr);
}

}  // namespace qiro
