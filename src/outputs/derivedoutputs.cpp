/*
 * Describes what a tool's output will look like by filling the output's data element from its
 * inputs. PopulateOutputDataElement unpacks the parameters and takes the way for feature classes
 * or for tables. The first gathers the inputs into one Inputs value, generates fields, trims them
 * to what the workspace holds and writes ids, extent, shape type and reference into the element;
 * the shape field is described last because it is read back from there. The second copies the
 * fields of one input and has them validated for the output's workspace. Decoding a layer value
 * and comparing the attributes of two tables stand apart from this.
 */
#include "qiro/outputs/derivedoutputs.h"

#include <algorithm>

#include "platform/carto/layer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/spatialreference.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/tables.h"
#include "platform/gp/valuetext.h"
#include "platform/text/told.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/awareness.h"
#include "src/outputs/fieldlists.h"
#include "src/outputs/workspaces.h"

namespace qiro {
namespace {

using namespace outputs;

// Stands for a type that is not known yet. As an argument it means that the type of the inputs is
// taken.
constexpr auto kAnyType = static_cast<qiroGeometryType>(0);

// What the descriptions of the inputs have in common.
struct Inputs {
  ComPtr<IArray> described = create<IArray>(CLSID_Array);  // those whose fields the output gets
  // First input that could be decoded. The reference, the feature settings and, for
  // GP_FIRST_INPUT_SCHEMA, the id come from it.
  ComPtr<IDETable> first;
  // In a value table this is the value that first was decoded from. A single value is kept even
  // when it cannot be decoded.
  ComPtr<IGPValue> firstValue;
  std::vector<ComPtr<IEnvelope>> extents;
  qiroGeometryType type = kAnyType;
  // From several inputs, the first id name that is not empty.
  BString idField;

  void addRecord(const ComPtr<IDETable>& table, GP_ATTRIBUTES mode);
  void addSingle(const ComPtr<IDETable>& table);
  ComPtr<ISpatialReference> reference() const;  // of the first
  ComPtr<IEnvelope> extentIn(ISpatialReference* system) const;

 private:
  void addExtent(IDETable* table);
};

bool isOfPoints(qiroGeometryType type) { return type == qiroGeometryPoint || type == qiroGeometryMultipoint; }

// Inputs without an extent are passed over, so the list holds no null and a plain table does not
// spoil the union.
void Inputs::addExtent(IDETable* table) {
  const auto place = query<IDEGeoDataset>(table);
  ComPtr<IEnvelope> extent;
  if (place && SUCCEEDED(place->get_Extent(extent.out())) && extent) extents.push_back(extent);
}

ComPtr<ISpatialReference> Inputs::reference() const {
  return told(first, &IDEGeoDataset::get_SpatialReference);
}

// All as one; null when one of them has no place in the system. The inputs keep theirs.
ComPtr<IEnvelope> Inputs::extentIn(ISpatialReference* system) const {
  // Stays null when there are no extents. Without a system nothing is projected, and the extents
  // are joined in the coordinates they have.
  ComPtr<IEnvelope> all;
  for (const ComPtr<IEnvelope>& extent : extents) {
    // Project changes the envelope in place, hence the copy.
    const auto own = cloneOf(extent);
    if (!own || (system && FAILED(query<IGeometry>(own)->Project(system)))) return nullptr;
    // The first envelope becomes the sum and later ones are merged into it. The comma gives the
    // second branch an HRESULT, so that both branches have the same type.
    all ? all->Union(own.get()) : (all = own, S_OK);
  }
  return all;
}

void Inputs::addRecord(const ComPtr<IDETable>& table, GP_ATTRIBUTES mode) {
  addExtent(table.get());
  if (!first) first = table;
  // The lowest dimension wins; of points, those that come first.
  auto own = kAnyType;
  const auto features = query<IDEFeatureClass>(table);
  // Polygon, polyline, point in this order make the type polygon, then polyline, then point. A
  // multipoint that follows changes nothing, and a polygon after a polyline does not take the type
  // back.
  if (features && !isOfPoints(type)) {
    features->get_ShapeType(&own);
    const bool lineBeforePolygon = own == qiroGeometryPolyline && type == qiroGeometryPolygon;
    if (isOfPoints(own) || lineBeforePolygon || type == kAnyType) type = own;
  }
  const bool wanted =
      mode != GP_NO_INPUT_FIELDS && (mode != GP_POLYGON_INPUT_FIELDS || own == qiroGeometryPolygon);
  // An input that gives no fields has still counted above for the extent, the type and the first
  // table.
  if (wanted) described->Add(table.get());
  if (idField.IsEmpty()) table->get_OIDFieldName(idField.out());
}

// The mode plays no part here: a single input gives its fields whatever the mode says, and its
// type and id are taken without comparing.
void Inputs::addSingle(const ComPtr<IDETable>& table) {
  addExtent(table.get());
  first = table;
  described->Add(table.get());
  if (const auto features = query<IDEFeatureClass>(table)) features->get_ShapeType(&type);
  table->get_OIDFieldName(idField.out());
}

// Null stands both for a missing value and for one that cannot be decoded, so callers need one
// check.
ComPtr<IDETable> decode(IGPUtilities* utilities, IGPValue* value) {
  ComPtr<IDETable> table;
  return value && SUCCEEDED(utilities->DecodeDETable(value, table.out())) ? table : nullptr;
}

// A value table is gone through record by record, while another value is taken as one input. A
// value that cannot be decoded gives an Inputs without a first table, and callers must expect
// that.
Inputs describe(IGPUtilities* utilities, IGPValue* value, GP_ATTRIBUTES mode) {
  Inputs inputs;
  const auto records = query<IGPValueTable>(value);
  std::int32_t count = 0;
  if (!records) {
    inputs.firstValue = value;
    if (const auto table = decode(utilities, value)) inputs.addSingle(table);
    return inputs;
  }
  records->get_RecordCount(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPValue> member;
    // The input stands in the first column. Further columns of the record are not read.
    records->GetValue(i, 0, member.out());
    const auto table = decode(utilities, member.get());
    // One bad member does not end the description; the others still count.
    if (!table) continue;
    if (!inputs.first) inputs.firstValue = member;
    inputs.addRecord(table, mode);
  }
  return inputs;
}

// The modes for no fields and for polygon fields have already been applied when addRecord chose
// the described tables. What is left in the list is to be used whole, hence GP_ALL.
GP_ATTRIBUTES modeOfFields(GP_ATTRIBUTES mode) {
  if (mode == GP_FIRST_INPUT_SCHEMA) return GP_FIRST_INPUT_NO_FID;
  return mode == GP_NO_INPUT_FIELDS || mode == GP_POLYGON_INPUT_FIELDS ? GP_ALL : mode;
}

// As the run will find it: a feature dataset binds what is in it, else the setting counts, then the input.
ComPtr<ISpatialReference> referenceOf(IGPUtilities& utilities, IGPEnvironmentManager* environments,
                                      IName* output, ISpatialReference* input) {
  const auto container = told(output, &IFeatureClassName::get_FeatureDatasetName);
  ComPtr<ISpatialReference> reference;
  utilities.GetOutputSpatialReference(environments, input, nullptr, -1, -1, -1, -1, container.get(),
                                      reference.out());
  return reference;
}

// A setting that cannot be read from the input is left as it is in the output. An input with
// heights and the setting "Disabled" gives an output without them; with an empty setting the
// heights stay.
void copyFeatureSettings(IDEFeatureClass& from, IDEFeatureClass& to, IGPEnvironmentManager* environments) {
  qiroFeatureType type = qiroFTSimple;
  VARIANT_BOOL has = VARIANT_FALSE;
  if (SUCCEEDED(from.get_FeatureType(&type))) to.put_FeatureType(type);
  if (SUCCEEDED(from.get_HasZ(&has)))
    to.put_HasZ(awareness(environments, GPEnvConstants::c_outputZFlag, has));
  if (SUCCEEDED(from.get_HasM(&has)))
    to.put_HasM(awareness(environments, GPEnvConstants::c_outputMFlag, has));
}

// What the run leaves out: files have no room for everything, and rows get global ids of their own.
// Copies of whole rows into files keep the old ones as texts.
void fitInto(IWorkspace* workspace, IFields* fields, GP_ATTRIBUTES mode) {
  const bool toDirectory = isDirectory(workspace);
  const bool keepsIds = mode == GP_FIRST_INPUT_SCHEMA && isShapefileWorkspace(workspace);
  // The loop runs over a vector of its own, so deleting from the list does not upset it.
  for (const ComPtr<IField>& field : fieldsIn(fields)) {
    const qiroFieldType type = typeOf(field);
    const auto edit = query<IFieldEdit>(field);
    if (type == qiroFieldTypeGlobalID && keepsIds) {
      // Room for a GUID as text in braces: 32 digits, 4 hyphens and 2 braces make 38 characters.
      edit->put_Name(L"GlobalID"), edit->put_Type(qiroFieldTypeString), edit->put_Length(38);
    } else if (type == qiroFieldTypeGlobalID ||
               ((type == qiroFieldTypeBlob || type == qiroFieldTypeXML) && toDirectory)) {
      // Global ids go in each workspace unless they became texts above. Blob and XML fields go
      // just where the workspace is a directory.
      query<IFieldsEdit>(fields)->DeleteField(field.get());
    }
  }
}

// The shape field says the same as the element.
void describeShapes(IFields* fields, IDEFeatureClass& element) {
  // Reads type, heights, measures and reference back from the element, so these must have been put
  // there before. Called earlier, it would write the old state into the shape field.
  const auto definition = create<IGeometryDefEdit>(CLSID_GeometryDef);
  auto type = kAnyType;
  VARIANT_BOOL hasZ = VARIANT_FALSE, hasM = VARIANT_FALSE;
  element.get_ShapeType(&type), element.get_HasZ(&hasZ), element.get_HasM(&hasM);
  definition->put_GeometryType(type), definition->put_HasZ(hasZ), definition->put_HasM(hasM);
  definition->putref_SpatialReference(told(&element, &IDEGeoDataset::get_SpatialReference).get());
  for (const ComPtr<IField>& field : fieldsIn(fields)) {
    if (typeOf(field) == qiroFieldTypeGeometry)
      query<IFieldEdit>(field)->putref_GeometryDef(query<IGeometryDef>(definition).get());
  }
}

// Files hold one kind of shapes: the run takes that of the first one.
qiroGeometryType typeInFile(IGPUtilities& utilities, IGPValue* input) {
  ComPtr<IFeatureClass> features;
  ComPtr<IQueryFilter> filter;
  // The result is not looked at, since a failure shows in the class that stays null. The filter is
  // taken because the call hands one out, and it is not used.
  utilities.DecodeFeatureLayer(input, features.out(), filter.out());
  return features ? kindOfShapes(*features) : qiroGeometryAny;
}

// The attributes of a table, without what only its shapes or its rows themselves need.
std::vector<ComPtr<IField>> attributesOf(ITable* table) {
  // Stays empty for a table without shapes. Then no field is tested as a measure of the shape,
  // such as its length or area.
  BString shapeField;
  const auto features = query<IFeatureClass>(table);
  if (features) features->get_ShapeFieldName(shapeField.out());
  auto fields = fieldsIn(fieldsOf(table));
  std::erase_if(fields, [&](const ComPtr<IField>& field) {
    const qiroFieldType type = typeOf(field);
    return type == qiroFieldTypeOID || type == qiroFieldTypeGeometry ||
           (features && GPFunctionBase::IsGeometryAttribute(field.get(), shapeField));
  });
  return fields;
}

// The test has a direction: a double takes a single and an integer takes a small integer, but not
// the other way round. Names are compared without regard to case.
bool takes(const ComPtr<IField>& field, const ComPtr<IField>& other) {
  const qiroFieldType type = typeOf(field), given = typeOf(other);
  return nameOf(field).CompareNoCase(nameOf(other)) == 0 &&
         (type == given || (type == qiroFieldTypeDouble && given == qiroFieldTypeSingle) ||
          (type == qiroFieldTypeInteger && given == qiroFieldTypeSmallInteger));
}

}  // namespace

HRESULT PopulateOutputDataElement(IGPUtilities* utilities, IGPEnvironmentManager* environments,
                                  std::int32_t input, std::int32_t second, std::int32_t output,
                                  IArray* parameters, GP_ATTRIBUTES mode, qiroGeometryType geometryType) {
  if (!utilities || !parameters) return E_POINTER;
  ComPtr<IGPValue> from, also, to;
  GPFunctionBase::UnpackGPValue(parameters, input, from.out());
  // The value -1 says that there is no second input; also then stays null.
  if (second != -1) GPFunctionBase::UnpackGPValue(parameters, second, also.out());
  GPFunctionBase::UnpackGPValue(parameters, output, to.out());
  HRESULT result = S_OK;
  // The feature class is asked for first because such an element answers as a table too, and the
  // second branch would leave out its shapes.
  if (from && query<IDEFeatureClass>(to)) {
    result = PopulateOutputFC(utilities, environments, from.get(), also.get(), to.get(), mode, geometryType);
  } else if (from && query<IDETable>(to)) {
    result = PopulateOutputTable(utilities, environments, from.get(), to.get());
  }
  // Done whatever became of the filling, so the output has its qualified path even when the input
  // is missing.
  if (to) utilities->QualifyOutputDataElement(to.get(), environments);
  return result;
}

HRESULT PopulateOutputFC(IGPUtilities* utilities, IGPEnvironmentManager* environments, IGPValue* input,
                         IGPValue* second, IGPValue* output, GP_ATTRIBUTES mode,
                         qiroGeometryType geometryType) {
  if (!utilities) return E_POINTER;
  const auto element = query<IDataElement>(output);
  const String path = told(element, &IDataElement::get_CatalogPath);
  // Without a path there is no workspace to fit the fields to. S_FALSE tells this apart from a
  // failure, and the element is left alone.
  if (path.IsEmpty()) return S_FALSE;
  const Inputs inputs = describe(utilities, input, mode);

  ComPtr<IName> name;
  ComPtr<IFields> fields;
  // A failure here does not end the call. The element still gets what the inputs tell, and the
  // result is returned at the end.
  HRESULT result = utilities->MakeFeatureClassName(path, name.out());
  const auto datasetName = query<IDatasetName>(name);
  if (datasetName) {
    // From here the result is that of the fields and replaces the one of the name.
    result = GPFunctionBase::GenerateDEFields(
        utilities, environments, modeOfFields(mode), 0, nullptr, inputs.described.get(), nullptr,
        decode(utilities, second).get(), nullptr, datasetName.get(), nullptr, fields.out(), 2);
    ComPtr<IWorkspace> workspace;
    // When the workspace does not open, the fields stay as they were generated.
    if (fields && SUCCEEDED(openWorkspaceOf(datasetName.get(), workspace)))
      fitInto(workspace.get(), fields.get(), mode);
  }
  const bool toShapefile =
      GPFunctionBase::IsWorkspaceNameFactory(datasetName.get(), L"ShapefileWorkspaceFactory");

  // Worked out once and used twice, for the extent and for the element, so that both speak of the
  // same system.
  const auto reference = referenceOf(*utilities, environments, name.get(), inputs.reference().get());
  const auto place = query<IDEGeoDataset>(output);
  if (const auto table = query<IDETable>(output)) {
    BString idField = inputs.idField;
    // Ids are expected unless the output follows the first input's schema, where that input
    // decides.
    VARIANT_BOOL hasIds = VARIANT_TRUE;
    if (mode == GP_FIRST_INPUT_SCHEMA && inputs.first) {
      inputs.first->get_OIDFieldName(idField.out());
      inputs.first->get_HasOID(&hasIds);
    }
    if (place) place->putref_Extent(inputs.extentIn(reference.get()).get());
    // Of a join the id is called "lots.OBJECTID", and its copy is not.
    for (const ComPtr<IField>& field : fieldsIn(fields.get()))
      if (typeOf(field) == qiroFieldTypeOID) idField = nameOf(field).c_str();
    table->put_HasOID(hasIds);
    // A shapefile calls its id "FID" whatever the input called it. An empty name stays empty
    // there.
    table->put_OIDFieldName(toShapefile && !idField.IsEmpty() ? L"FID" : idField.c_str());
    table->putref_Fields(fields.get());
  }
  const auto features = query<IDEFeatureClass>(output);
  // A type that the caller asks for goes before the one found in the inputs.
  qiroGeometryType type = geometryType == kAnyType ? inputs.type : geometryType;
  // A type that files cannot hold is replaced by the one that typeInFile finds in the first
  // input's features. An unknown type is left out of this.
  if (toShapefile && type != kAnyType && !isKindOfFiles(type))
    type = typeInFile(*utilities, inputs.firstValue.get());
  if (features && type != kAnyType) features->put_ShapeType(type);
  // What lies at the path now says nothing of the output any more.
  if (fields) element->put_FullPropsRetrieved(VARIANT_TRUE);
  const auto first = query<IDEFeatureClass>(inputs.first);
  // Heights, measures and reference are modelled on the first input. When it is no feature class,
  // the element keeps its own, and what was filled so far stands.
  if (!features || !first) return result;
  if (place) place->putref_SpatialReference(reference.get());
  features->put_ShapeFieldName(nameOf(shapeFieldIn(fields.get())));
  copyFeatureSettings(*first, *features, environments);
  // Comes last because it reads what put_ShapeType, putref_SpatialReference and
  // copyFeatureSettings wrote.
  describeShapes(fields.get(), *features);
  return result;
}

namespace {

// The fields as the workspace will call them.
ComPtr<IFields> fieldsAt(IGPUtilities& utilities, const String& path, const ComPtr<IFields>& fields) {
  // The list is edited in place on the way, and on several paths it is returned itself instead of
  // a validated one. Callers must therefore hand over copies and go on with what is returned.
  ComPtr<IName> name;
  ComPtr<IWorkspace> workspace;
  ComPtr<IFields> valid;
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  if (FAILED(utilities.MakeTableName(path, name.out())) || !checker ||
      FAILED(openWorkspaceOf(query<IDatasetName>(name).get(), workspace)) ||
      FAILED(checker->putref_ValidateWorkspace(workspace.get())))
    return fields;
  if (isShapefileWorkspace(workspace.get()))
    nameLikeShapefiles(fields.get()), cutLikeShapefiles(fields.get());
  // This mode makes fitInto turn global ids into texts in a shapefile, as a copy of whole rows
  // does.
  fitInto(workspace.get(), fields.get(), GP_FIRST_INPUT_SCHEMA);
  if (FAILED(checker->Validate(fields.get(), nullptr, valid.out())) || !valid) return fields;
  return valid;
}

}  // namespace

HRESULT PopulateOutputTable(IGPUtilities* utilities, IGPEnvironmentManager*, IGPValue* input,
                            IGPValue* output) {
  if (!utilities || !input || !output) return E_POINTER;
  // As with feature classes, an output without a path is no error, and nothing is written to it.
  if (told(output, &IDataElement::get_CatalogPath).IsEmpty()) return S_FALSE;
  const auto to = query<IDETable>(output);
  const auto from = decode(utilities, input);
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  ComPtr<IFields> given;
  if (!to || !from || !fields) return E_FAIL;
  from->get_Fields(given.out());
  for (const ComPtr<IField>& field : fieldsIn(given)) {
    // A plain table has no shapes, so their fields are left out. The others are cloned because
    // fieldsAt may rename, change or delete them.
    if (typeOf(field) != qiroFieldTypeGeometry) fields->AddField(cloneOf(field).get());
  }
  const auto element = query<IDataElement>(output);
  const auto shown =
      fieldsAt(*utilities, told(element, &IDataElement::get_CatalogPath), query<IFields>(fields));
  // The id name is read from the validated list, since its name there may differ from the one in
  // the input. Without an id field the element's own settings are not touched.
  for (const ComPtr<IField>& field : fieldsIn(shown)) {
    if (typeOf(field) != qiroFieldTypeOID) continue;
    to->put_HasOID(VARIANT_TRUE);
    to->put_OIDFieldName(nameOf(field));
  }
  element->put_FullPropsRetrieved(VARIANT_TRUE);
  return to->putref_Fields(shown.get());
}

// Hands out either a feature class or a description, not both; the other pointer stays null.
// Callers have to look which one they got, because success alone does not tell.
HRESULT DecodeFeatureLayer2(IGPUtilities* utilities, IGPValue* given, IFeatureClass** featureClass,
                            IDEFeatureClass** element) {
  if (!utilities || !given || !featureClass || !element) return E_POINTER;
  *featureClass = nullptr;
  *element = nullptr;
  ComPtr<IGPValue> value;
  ComPtr<ILayer> layer;
  RETURN_IF_FAILED(GPFunctionBase::UnpackGPValue(given, value.out()));
  if (!value) return E_FAIL;
  auto described = query<IDEFeatureClass>(value);
  // A layer file is known by the end of its text, without regard to case. It needs decoding even
  // when the value is a feature layer value.
  const bool isFile = textOf(value.get()).EndsWithNoCase(L".lyr");
  if (query<IGPFeatureLayer>(value) && !isFile) {
    layer = layerMeantBy<ILayer>(value.get());
    ComPtr<IDataElement> own;
    // The description is asked for just when there is no real feature layer to be had, as for an
    // output that does not exist yet.
    if (!query<IFeatureLayer>(layer)) query<IGPLayer>(value)->get_DataElement(own.out());
    described = query<IDEFeatureClass>(own);
  } else if (!described && (query<IGPLayer>(value) || isFile)) {
    RETURN_IF_FAILED(utilities->DecodeLayer(value.get(), layer.out()));
  }
  // A layer with a display feature class answers with that one. The layer's plain feature class is
  // the second choice.
  if (const auto display = query<IGeoFeatureLayer>(layer))
    return display->get_DisplayFeatureClass(featureClass);
  if (const auto features = query<IFeatureLayer>(layer)) return features->get_FeatureClass(featureClass);
  // Reached without a feature layer: the description is the last thing that can be offered.
  return described ? described.copyTo(element) : E_FAIL;
}

// The order of the fields does not matter, but their number does. With POP as double in the first
// table and as single in the second the answer is yes; with the tables exchanged it is no. The
// field infos are not consulted.
bool TestSchemas(ITable* first, IGPFieldInfo*, ITable* second, IGPFieldInfo*) {
  if (!fieldsOf(first) || !fieldsOf(second)) return false;
  const auto wanted = attributesOf(first), given = attributesOf(second);
  return wanted.size() == given.size() && std::ranges::all_of(wanted, [&](const ComPtr<IField>& field) {
           return std::ranges::any_of(given,
                                      [&](const ComPtr<IField>& other) { return takes(field, other); });
         });
}

}  // namespace qiro
