// Feature classes and tables made from a name object, with the settings of the call.
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/coverage.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geometry/spatialreference.h"
#include "platform/text/told.h"
#include "qiro/copying/awareness.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/awareness.h"
#include "src/outputs/fieldlists.h"
#include "src/outputs/workspaces.h"
#include "src/toolbase/output/fieldrecords.h"

namespace qiro {
namespace {

using namespace outputs;

String nameOf(IDatasetName* dataset) { return told(dataset, &IDatasetName::get_Name); }

// An empty keyword counts as none and gives way to that of the environments.
String keywordFor(const wchar_t* given, IGPEnvironmentManager* environments) {
  return given && *given ? String(given) : GPFunctionBase::GetCONFIGKeyword(environments);
}

// The feature dataset that the name puts the class into; one that cannot be opened is a failure.
HRESULT openFeatureDataset(IFeatureClassName* name, ComPtr<IFeatureDataset>& dataset) {
  ComPtr<IDatasetName> datasetName;
  ComPtr<IUnknown> opened;
  // A name without a feature dataset is a normal case: success, with dataset still null, and the
  // class stands alone in the workspace.
  if (FAILED(name->get_FeatureDatasetName(datasetName.out())) || !datasetName) return S_OK;
  const auto full = query<IName>(datasetName);
  if (!full) return E_FAIL;
  RETURN_IF_FAILED(full->Open(opened.out()));
  dataset = query<IFeatureDataset>(opened);
  return dataset ? S_OK : E_FAIL;
}

// Changes the reference in place, and leaves it alone for a missing or empty tolerance.
void applyTolerance(IGPValue* tolerance, ISpatialReference* reference) {
  VARIANT_BOOL empty = VARIANT_TRUE;
  if (!tolerance || !reference || FAILED(tolerance->IsEmpty(&empty)) || empty) return;
  const double distance = GPFunctionBase::GetLinearDistanceFromSR(tolerance, reference);
  const auto resolution = query<ISpatialReferenceResolution>(reference);
  const auto edit = query<ISpatialReferenceTolerance>(reference);
  // With a resolution of 0.5, a tolerance of 1 is passed over and 1.5 is set, as the distance has
  // to be more than twice the resolution.
  double smallest = 0;
  if (!resolution || !edit || FAILED(resolution->get_XYResolution(VARIANT_FALSE, &smallest))) return;
  // A tolerance below two steps of the coordinates would snap nothing.
  if (distance > 0 && distance > 2 * smallest) edit->put_XYTolerance(distance);
}

// Where only some of the inputs have heights or measures, the shapes of the others go on without.
void letSomeLack(IOptionalVertexValues& output, IArray* inputs) {
  VARIANT_BOOL mayLackZ = VARIANT_FALSE, mayLackM = VARIANT_FALSE;
  bool someHaveZ = false, someHaveM = false, someLackZ = false, someLackM = false;
  for (const auto& input : elementsOf<IFeatureClass>(inputs)) {
    VARIANT_BOOL hasZ = VARIANT_FALSE, hasM = VARIANT_FALSE;
    if (FAILED(FeatureClassHasZM(input.get(), &hasZ, &hasM))) continue;  // a table
    // Both sides have to be seen: two inputs with heights and one without let shapes lack them,
    // while three without change nothing.
    someHaveZ |= hasZ != VARIANT_FALSE, someLackZ |= hasZ == VARIANT_FALSE;
    someHaveM |= hasM != VARIANT_FALSE, someLackM |= hasM == VARIANT_FALSE;
  }
  // What the definition already allows is read first and kept; the inputs can only add to it.
  check(output.GetMayLack(&mayLackZ, &mayLackM));
  check(output.SetMayLack(toVariantBool(mayLackZ || (someHaveZ && someLackZ)),
                          toVariantBool(mayLackM || (someHaveM && someLackM))));
}

// What a shapefile can hold of the fields: identifiers as texts, no rasters.
ComPtr<IFields> fieldsForFile(IFields* fields) {
  const auto result = create<IFieldsEdit>(CLSID_Fields);
  for (const ComPtr<IField>& field : fieldsIn(fields)) {
    if (typeOf(field) == qiroFieldTypeRaster) continue;
    if (const auto edit = query<IFieldEdit>(field); edit && typeOf(field) == qiroFieldTypeGUID) {
      edit->put_Type(qiroFieldTypeString);
      // Room for a GUID as text: 32 digits, four hyphens and two braces.
      edit->put_Length(38);
    }
    if (result) result->AddField(field.get());
  }
  return query<IFields>(result);
}

// What a table can hold of the fields. They are copies: the caller's stay as they are.
ComPtr<IFields> fieldsForTable(IFields* fields, IWorkspace* workspace) {
  const bool shapefile = isShapefileWorkspace(workspace);
  const bool coverage = query<ICoverageWorkspace>(workspace) != nullptr;
  const auto result = create<IFieldsEdit>(CLSID_Fields);
  for (const ComPtr<IField>& field : fieldsIn(fields)) {
    const qiroFieldType type = typeOf(field);
    if (type == qiroFieldTypeGeometry) continue;
    // Identifiers are dropped for a table in a shapefile workspace, where fieldsForFile turns them
    // into texts.
    if (shapefile && (type == qiroFieldTypeRaster || type == qiroFieldTypeGUID)) continue;
    const auto copy = cloneOf(field);
    const auto edit = query<IFieldEdit>(copy);
    VARTYPE values = VT_EMPTY;
    // The type is asked of the caller's field, but only the copy is changed.
    if (edit && coverage && SUCCEEDED(field->get_VarType(&values)) &&
        (values == VT_I2 || values == VT_I4 || values == VT_R4 || values == VT_R8)) {
      edit->put_Precision(0);
    }
    if (result) result->AddField(copy.get());
  }
  return query<IFields>(result);
}

}  // namespace

// Checks the place and the name first, then settles the kind of shapes, the spatial reference and
// the geometry definition, and only then creates the class. Up to that call a failure leaves no
// new class behind, but the shape field in fields may already have its new definition.
HRESULT GPFunctionBase::CreateFeatureClassFromNameEx(
    IGPUtilities* utilities, IArray* inputs, ITable*, IFields* fields, qiroGeometryType geometryType,
    qiroFeatureType featureType, IGPEnvironmentManager* environments, IFeatureClassName* name,
    IFeatureClass** newClass, FieldMap& records, ISpatialReference* reference, IEnvelope* extent,
    VARIANT_BOOL hasM, double mMin, double mMax, VARIANT_BOOL hasZ, double zMin, double zMax,
    const wchar_t* keyword, double grid1, double grid2, double grid3, bool transferRepresentations,
    IGPValue* xyTolerance) {
  const auto datasetName = query<IDatasetName>(name);
  // The output is cleared before the first step that can fail, so a failed call does not leave an
  // old pointer in it.
  if (!datasetName || !utilities || !newClass) return E_POINTER;
  *newClass = nullptr;
  ComPtr<IWorkspace> workspace;
  RETURN_IF_FAILED(openWorkspaceOf(datasetName.get(), workspace));
  const String tableName = newTableName(workspace.get(), nameOf(datasetName.get()));
  RETURN_IF_FAILED(checkName(workspace.get(), tableName, query<IGPErrorService>(utilities).get()));
  ComPtr<IFeatureDataset> featureDataset;
  RETURN_IF_FAILED(openFeatureDataset(name, featureDataset));

  const auto first = elementAt<IFeatureClass>(inputs, 0);
  // No inputs at all is allowed; the kind of shapes then has to come from the call or from the
  // definition in the fields.
  if (!first && qiro::countOf(inputs) > 0)
    return reportError(E_FAIL, L"A new feature class takes its shapes from its first input, which has none.");
  const String metadata = metadataOf(first.get());
  // Zero stands for "as in the first input".
  if (first && geometryType == 0) first->get_ShapeType(&geometryType);
  // A kind that files do not have gives way to the one found in the shapes themselves.
  if (first && !isKindOfFiles(geometryType) && isDirectory(workspace.get()))
    geometryType = kindOfShapes(*first);
  const auto shape = shapeFieldIn(fields);
  if (!shape) return reportError(E_INVALIDARG, L"The fields of the new feature class have no shape field.");

  ComPtr<ISpatialReference> outputReference;
  // The opened feature dataset goes before the name, since a class in it has to share its spatial
  // reference.
  const ComPtr<IUnknown> container =
      featureDataset ? query<IUnknown>(featureDataset) : query<IUnknown>(datasetName);
  RETURN_IF_FAILED(utilities->GetOutputSpatialReference(environments, reference, extent, zMin, zMax, mMin,
                                                        mMax, container.get(), outputReference.out()));
  // Has to follow the making of the reference and come before the definition takes it over.
  applyTolerance(xyTolerance, outputReference.get());

  // The definition may be shared with the input's own field.
  ComPtr<IGeometryDef> definition;
  shape->get_GeometryDef(definition.out());
  definition = definition ? cloneOf(definition) : create<IGeometryDef>(CLSID_GeometryDef);
  const auto edit = query<IGeometryDefEdit>(definition);
  if (!edit) return E_FAIL;
  // Annotation and dimension classes get neither heights nor measures, whatever the call or the
  // environments ask for.
  const bool plain = featureType != qiroFTAnnotation && featureType != qiroFTDimension;
  // If the kind is still zero here, the definition keeps the one it came with.
  if (geometryType != 0) RETURN_IF_FAILED(edit->put_GeometryType(geometryType));
  RETURN_IF_FAILED(
      edit->put_HasM(plain ? awareness(environments, GPEnvConstants::c_outputMFlag, hasM) : VARIANT_FALSE));
  RETURN_IF_FAILED(
      edit->put_HasZ(plain ? awareness(environments, GPEnvConstants::c_outputZFlag, hasZ) : VARIANT_FALSE));
  if (const auto optional = query<IOptionalVertexValues>(definition)) {
    // Who asks for them gets them in every shape.
    VARIANT_BOOL mayLackZ = VARIANT_FALSE, mayLackM = VARIANT_FALSE;
    // letSomeLack throws when a call fails; answer turns that into a code to return.
    RETURN_IF_FAILED(answer([&] { letSomeLack(*optional, inputs); }));
    optional->GetMayLack(&mayLackZ, &mayLackM);
    // The last argument is false here, not hasZ as above, so the call's own wish does not take
    // away what the inputs made possible.
    if (awareness(environments, GPEnvConstants::c_outputZFlag, VARIANT_FALSE)) mayLackZ = VARIANT_FALSE;
    if (awareness(environments, GPEnvConstants::c_outputMFlag, VARIANT_FALSE)) mayLackM = VARIANT_FALSE;
    optional->SetMayLack(mayLackZ, mayLackM);
  }
  if (outputReference) edit->putref_SpatialReference(outputReference.get());
  // Comes after kind, heights, measures and reference are set, so that it works on the complete
  // definition.
  utilities->PrepareGeometryDef(environments, inputs, grid1, grid2, grid3, workspace.get(), definition.get());
  // The field is the caller's own. fieldsForFile passes on that same field, so the definition
  // reaches the new class either way.
  query<IFieldEdit>(shape)->putref_GeometryDef(definition.get());

  const ComPtr<IFields> fitting =
      isShapefileWorkspace(workspace.get()) ? fieldsForFile(fields) : ComPtr<IFields>(fields);
  // Several inputs have no single source to create from, so the creation gets null.
  const auto source = qiro::countOf(inputs) == 1 ? first : nullptr;
  const HRESULT hr =
      CreateFeatureClass(source.get(), featureDataset.get(), query<IFeatureWorkspace>(workspace).get(),
                         tableName, fitting.get(), featureType, outputs::nameOf(shape),
                         keywordFor(keyword, environments), newClass, transferRepresentations, &records);
  RETURN_IF_FAILED(hr);
  // Only now do the real fields of the class exist for the records to point at.
  pointAtFields(records, *newClass, OutputIs::made);
  giveMetadata(metadata, *newClass);
  return hr;
}

// Like its counterpart for feature classes, clears the output, then finds the workspace and checks
// the name before anything is created.
HRESULT GPFunctionBase::CreateTableFromName(IFields* fields, ITableName* name, ITable** table,
                                            IGPEnvironmentManager* environments, FieldMap& records,
                                            const wchar_t* keyword) {
  const auto datasetName = query<IDatasetName>(name);
  if (!datasetName || !fields || !table) return E_POINTER;
  *table = nullptr;
  // The utilities are made only for their error service.
  const auto errors = query<IGPErrorService>(create<IGPUtilities>(CLSID_GPUtilities));
  ComPtr<IWorkspace> workspace;
  RETURN_IF_FAILED(openWorkspaceOf(datasetName.get(), workspace));
  const auto features = query<IFeatureWorkspace>(workspace);
  if (!features) return E_FAIL;
  const String tableName = newTableName(workspace.get(), nameOf(datasetName.get()));
  RETURN_IF_FAILED(checkName(workspace.get(), tableName, errors.get()));

  return guardCreation(errors.get(), [&]() -> HRESULT {
    // The copies come first: AddDomainsFromFields works on them and not on the caller's fields,
    // and has to be done before CreateTable reads them.
    const auto fitting = fieldsForTable(fields, workspace.get());
    // Fields know their domains by name: one of the same name here may say something else.
    AddDomainsFromFields(fitting.get(), workspace.get());
    const HRESULT hr = features->CreateTable(tableName, fitting.get(), makeUid(CLSID_Row).get(), nullptr,
                                             keywordFor(keyword, environments), table);
    RETURN_IF_FAILED(hr);
    // Not reached after a failure, so the records stay as they were unless there is a table.
    pointAtFields(records, *table, OutputIs::made);
    return hr;
  });
}

}  // namespace qiro
