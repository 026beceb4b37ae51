/*
 * Makes catalog elements out of names and opened data, and fills in their properties. A name first
 * decides the class of its element; then the element gets its path, the data is opened, and
 * describeDataset copies over what the dataset and the element both have interfaces for. Files and
 * connections to remote databases are the exceptions: their elements are made without opening
 * anything. Expanding a container goes the same way once for each dataset in it. Most properties
 * are read as far as they can be had, so one that cannot be read stays unset and does not spoil
 * the element.
 */
#include "framework/utilities/elements.h"

#include "framework/utilities/catalog.h"
#include "framework/utilities/gputilities.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/connectiontext.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/meantfield.h"
#include "platform/geodatabase/workspacefactories.h"
#include "platform/geometry/geometry.h"
#include "platform/os/files.h"
#include "platform/raster/rasterdataset.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

// The folder test comes first, so a folder called "old.lyr" stays a folder. The ending is compared
// without regard to case: "Roads.LYR" is a layer file as well.
CLSID elementClassOfFile(const String& path) {
  if (isFolder(path.view())) return CLSID_DEFolder;
  return GPCatalogPath(path).GetExtension(false).CompareNoCase(L"lyr") == 0 ? CLSID_DELayer : CLSID_DEFile;
}

// The ProgID is turned into a class identifier before it is compared, so different ProgIDs
// registered for the same factory count alike. If a step fails the answer is false, and
// elementClass falls back to the general feature class.
bool isShapefile(IDatasetName* name) {
  ComPtr<IWorkspaceName> workspace;
  BString factory;
  CLSID kind{};
  return SUCCEEDED(name->get_WorkspaceName(workspace.out())) && workspace &&
         SUCCEEDED(workspace->get_WorkspaceFactoryProgID(factory.out())) &&
         SUCCEEDED(CLSIDFromProgID(factory, &kind)) && kind == CLSID_ShapefileWorkspaceFactory;
}

// Names of files and workspaces are recognised by their interfaces, all others by their dataset
// type. A name that is no dataset name keeps qiroDTAny and ends at CLSID_NULL, for which
// elementOfName has no element to give.
CLSID elementClass(IName* name) {
  if (query<IFileName>(name)) return elementClassOfFile(catalogPathOf(name));
  if (query<IWorkspaceName>(name)) return CLSID_DEWorkspace;
  qiroDatasetType type = qiroDTAny;
  const auto dataset = query<IDatasetName>(name);
  if (dataset) dataset->get_Type(&type);
  switch (type) {
    case qiroDTFeatureClass:
      return isShapefile(dataset.get()) ? CLSID_DEShapefile : CLSID_DEFeatureClass;
    case qiroDTFeatureDataset:
      return CLSID_DEFeatureDataset;
    case qiroDTTable:
      return CLSID_DETable;
    case qiroDTRasterDataset:
      return CLSID_DERasterDataset;
    case qiroDTRasterCatalog:
      return CLSID_DERasterCatalog;
    case qiroDTRasterBand:
      return CLSID_DERasterBand;
    case qiroDTRelationshipClass:
      return CLSID_DERelationshipClass;
    default:
      return CLSID_NULL;
  }
}

// Each property stands alone: one that the source cannot tell leaves the element's value as it
// was, and the next is still asked for. Attribute tables of raster bands are described here too.
void describeRows(IClass* source, IDETable* element) {
  VARIANT_BOOL has = VARIANT_FALSE;
  BString name;
  ComPtr<IFields> fields;
  ComPtr<IIndexes> indexes;
  if (SUCCEEDED(source->get_HasOID(&has))) element->put_HasOID(has);
  if (SUCCEEDED(source->get_OIDFieldName(name.out()))) element->put_OIDFieldName(name);
  if (SUCCEEDED(source->get_Fields(fields.out()))) element->putref_Fields(fields.get());
  if (SUCCEEDED(source->get_Indexes(indexes.out()))) element->putref_Indexes(indexes.get());
}

void describeShapes(IFeatureClass* source, IDEFeatureClass* element) {
  qiroFeatureType featureType = qiroFTUnknown;
  qiroGeometryType shapeType = qiroGeometryNull;
  BString shapeField;
  ComPtr<IFields> fields;
  if (SUCCEEDED(source->get_FeatureType(&featureType))) element->put_FeatureType(featureType);
  if (SUCCEEDED(source->get_ShapeType(&shapeType))) element->put_ShapeType(shapeType);
  source->get_ShapeFieldName(shapeField.out());
  element->put_ShapeFieldName(shapeField);
  element->put_HasSpatialIndex(VARIANT_TRUE);

  // Whether shapes have Z or M is kept in the geometry definition of the shape field, so that
  // field has to be found by its name first. Without the field or its definition both properties
  // stay unset, while those above remain.
  std::int32_t index = -1;
  ComPtr<IField> field;
  ComPtr<IGeometryDef> definition;
  if (FAILED(source->get_Fields(fields.out())) || FAILED(source->FindField(shapeField, &index)) || index < 0)
    return;
  fields->get_Field(index, field.out());
  if (!field || FAILED(field->get_GeometryDef(definition.out())) || !definition) return;
  VARIANT_BOOL has = VARIANT_FALSE;
  if (SUCCEEDED(definition->get_HasZ(&has))) element->put_HasZ(has);
  if (SUCCEEDED(definition->get_HasM(&has))) element->put_HasM(has);
}

void describePlace(IGeoDataset* source, IDEGeoDataset* element) {
  ComPtr<IEnvelope> extent;
  ComPtr<ISpatialReference> reference;
  if (SUCCEEDED(source->get_Extent(extent.out()))) element->putref_Extent(extent.get());
  if (SUCCEEDED(source->get_SpatialReference(reference.out())))
    element->putref_SpatialReference(reference.get());
}

// The cells that all bands of a raster have.
struct Cells {
  // Anything that cannot be read leaves the zeros from the members' initializers, so a null
  // dataset is allowed. describeRaster takes 0 columns as the sign of an unreadable raster. The
  // cell size can stay 0 even when columns and rows are known.
  explicit Cells(IRasterDataset* dataset) {
    ComPtr<IRaster> raster;
    ComPtr<IPnt> cell;
    if (!dataset || FAILED(dataset->CreateFullRaster(raster.out()))) return;
    const auto properties = query<IRasterProps>(raster);
    properties->get_Width(&columns);
    properties->get_Height(&rows);
    if (SUCCEEDED(properties->get_MeanCellSize(cell.out()))) cell->get_X(&x), cell->get_Y(&y);
  }
  std::int32_t columns = 0, rows = 0;  // 0 where the raster cannot be read
  double x = 0, y = 0;
};

// The grid is handed in because reading it means creating a full raster: describeRaster does that
// once for all its bands.
void describeBand(IRasterBand* source, const Cells& cells, IDERasterBand* element) {
  ComPtr<ITable> table;
  element->put_IsInteger(toVariantBool(hasWholeNumbers(source)));
  // The result code is not looked at; a pointer that is still null means that the band has no
  // table. Then the query below gives null as well, and no rows are described.
  source->get_AttributeTable(table.out());
  element->put_HasTable(toVariantBool(table != nullptr));
  element->put_TableKind(table ? 1 : 99);
  if (const auto rows = query<IClass>(table)) describeRows(rows.get(), query<IDETable>(element).get());
  BString name;
  query<IDataset>(source)->get_Name(name.out());
  query<IDataElement>(element)->put_Name(name);
  element->put_Width(cells.columns);
  element->put_Height(cells.rows);
  element->put_CellSizeX(cells.x);
  element->put_CellSizeY(cells.y);
}

// The bands are the element's children, all with the grid of the raster.
void describeRaster(IRasterDataset* source, IDERasterDataset* element) {
  BString format;
  std::int32_t count = 0;
  const auto bands = query<IRasterBandCollection>(source);
  // Set before the raster is read, so that one whose cells cannot be read still tells its format.
  if (SUCCEEDED(source->get_Format(format.out()))) element->put_Format(format);
  const Cells cells(source);
  if (FAILED(bands->get_Count(&count)) || cells.columns == 0) return;
  element->put_BandCount(count);
  const auto children = create<IArray>(CLSID_Array);
  for (std::int32_t index = 0; children && index < count; ++index) {
    ComPtr<IRasterBand> band;
    const auto child = create<IDERasterBand>(CLSID_DERasterBand);
    // Leaves before the children are attached: if one band fails, the element gets no list rather
    // than a part of one.
    if (!child || FAILED(bands->Item(index, band.out()))) return;
    query<IDataElement>(child)->put_CatalogPath(catalogPathOf(query<IDataset>(band).get()));
    describeBand(band.get(), cells, child.get());
    // Extent and spatial reference are asked of the raster, not of the band, so all children get
    // the same source for them.
    describePlace(query<IGeoDataset>(source).get(), query<IDEGeoDataset>(child).get());
    children->Add(child.get());
  }
  query<IDataElement>(element)->putref_Children(children.get());
  query<IDataElement>(element)->put_ChildrenExpanded(VARIANT_TRUE);
}

// Only the type is required, and without it describeDataset fails too. Connection properties and
// factory are added where they can be had.
HRESULT describeWorkspace(IWorkspace* source, IDEWorkspace* element) {
  qiroWorkspaceType type = qiroFileSystemWorkspace;
  ComPtr<IPropertySet> connection;
  ComPtr<IName> name;
  BString progId;
  RETURN_IF_FAILED(source->get_Type(&type));
  element->put_WorkspaceType(type);
  if (SUCCEEDED(source->get_ConnectionProperties(connection.out())))
    element->putref_ConnectionProperties(connection.get());
  // The factory's ProgID is known to the workspace's name, not to the workspace, hence the way
  // through the full name.
  if (const auto dataset = query<IDataset>(source)) dataset->get_FullName(name.out());
  if (const auto own = query<IWorkspaceName>(name);
      own && SUCCEEDED(own->get_WorkspaceFactoryProgID(progId.out())))
    element->put_WorkspaceFactoryProgID(progId);
  return S_OK;
}

// A connection says itself all that is told of it. To open it would log in wherever it leads, and perhaps a
// stranger has written it.
HRESULT describeConnection(IWorkspaceName& name, IDEWorkspace* element) {
  ComPtr<IPropertySet> connection;
  BString progId;
  // Both are required here, unlike in describeWorkspace: no opened workspace stands behind the
  // element to be asked instead.
  RETURN_IF_FAILED(name.get_ConnectionProperties(connection.out()));
  RETURN_IF_FAILED(name.get_WorkspaceFactoryProgID(progId.out()));
  return answer([&] {
    element->put_WorkspaceType(qiroRemoteDatabaseWorkspace);
    element->putref_ConnectionProperties(sealedConnection(*connection).get());
    element->put_WorkspaceFactoryProgID(progId);
    // Marks the element as complete, as describeDataset does at its end. DecodeDataElement hands
    // out a marked element as it is and does not look for its data again.
    return query<IDataElement>(element)->put_FullPropsRetrieved(VARIANT_TRUE);
  });
}

// Lets callers that hold an opened dataset fill an element of their own through COM. The element's
// class is the caller's choice; describeDataset skips what it has no interface for.
class DataElementBuilder final : public Object<IDataElementBuilder> {
 public:
  HRESULT FillDataElement(IDataset* dataset, IUnknown*, IDataElement* element) override {
    if (!dataset || !element) return E_POINTER;
    const String path = catalogPathOf(dataset);
    // Data without a catalog path leaves the path that the element already has.
    if (!path.IsEmpty()) RETURN_IF_FAILED(element->put_CatalogPath(path));
    return describeDataset(dataset, element);
  }
};
const ClassRegistration registration =
    registerClass<DataElementBuilder>(CLSID_DataElementBuilder, L"qiro.DataElementBuilder");

}  // namespace

// The parts add up: a feature class described into a feature class element passes through rows,
// shapes and place in turn. A pair of dataset and element that does not match is skipped without
// an error.
HRESULT describeDataset(IUnknown* dataset, IDataElement* element) {
  if (!dataset || !element) return E_POINTER;
  if (const auto workspace = query<IWorkspace>(dataset); workspace && query<IDEWorkspace>(element))
    RETURN_IF_FAILED(describeWorkspace(workspace.get(), query<IDEWorkspace>(element).get()));
  if (const auto rows = query<IClass>(dataset); rows && query<IDETable>(element))
    describeRows(rows.get(), query<IDETable>(element).get());
  if (const auto shapes = query<IFeatureClass>(dataset); shapes && query<IDEFeatureClass>(element))
    describeShapes(shapes.get(), query<IDEFeatureClass>(element).get());
  if (const auto raster = query<IRasterDataset>(dataset); raster && query<IDERasterDataset>(element))
    describeRaster(raster.get(), query<IDERasterDataset>(element).get());
  if (const auto band = query<IRasterBand>(dataset); band && query<IDERasterBand>(element)) {
    // A band described by itself has no grid handed to it and fetches that from its raster. If
    // there is none, Cells gets null and the sizes are 0.
    ComPtr<IRasterDataset> raster;
    band->get_RasterDataset(raster.out());
    describeBand(band.get(), Cells(raster.get()), query<IDERasterBand>(element).get());
  }
  if (const auto place = query<IGeoDataset>(dataset); place && query<IDEGeoDataset>(element))
    describePlace(place.get(), query<IDEGeoDataset>(element).get());
  // Comes last, so that an element whose workspace could not be described is not marked as
  // complete.
  return element->put_FullPropsRetrieved(VARIANT_TRUE);
}

// Null stands for every failure: no name, no class for it, data that cannot be opened, or a
// description that fails. Callers can therefore take an element of a dataset as a sign that its
// data could be opened.
ComPtr<IDataElement> elementOfName(IName* name) {
  const auto element = name ? create<IDataElement>(elementClass(name)) : nullptr;
  if (!element) return nullptr;
  // Slashes at the end are cut off, so "/data/roads/" and "/data/roads" give the same path. A lone
  // "/" stays, since the loop needs more than one character.
  String path = catalogPathOf(name);
  while (path.GetLength() > 1 && path.view().ends_with(L'/')) path = path.Left(path.GetLength() - 1);
  element->put_CatalogPath(path);
  // On a server a table's name may have what else parts a path.
  BString own;
  if (const auto table = query<IDatasetName>(name);
      table && query<IDETable>(element) && SUCCEEDED(table->get_Name(own.out())))
    element->put_Name(own);
  // With its name object the element can be opened again without its path, which openElement tries
  // first.
  if (const auto holder = query<IDataElementName>(element)) holder->putref_NameObject(name);
  // For a file the path is all there is to tell; it is neither opened nor marked as complete.
  if (query<IFileName>(name)) return element;
  auto type = qiroFileSystemWorkspace;
  const auto workspace = query<IWorkspaceName>(name);
  // Has to stand before Open below, which would connect to the database.
  if (workspace && query<IDEWorkspace>(element) && SUCCEEDED(workspace->get_Type(&type)) &&
      type == qiroRemoteDatabaseWorkspace)
    return SUCCEEDED(describeConnection(*workspace, query<IDEWorkspace>(element).get())) ? element : nullptr;
  ComPtr<IUnknown> dataset;
  if (FAILED(name->Open(dataset.out())) || FAILED(describeDataset(dataset.get(), element.get())))
    return nullptr;
  return element;
}

// Goes by the name wherever that leads to a path. A table that has a name but no path is described
// from the opened object at hand, and its element carries no path. Data without a name gives null.
ComPtr<IDataElement> elementOfData(IUnknown* data) {
  const auto name = told(data, &IDataset::get_FullName);
  if (!query<ITable>(data) || !name || !catalogPathOf(name.get()).IsEmpty()) return elementOfName(name.get());
  const auto element =
      create<IDataElement>(query<IFeatureClass>(data) ? CLSID_DEFeatureClass : CLSID_DETable);
  return element && SUCCEEDED(describeDataset(data, element.get())) ? element : nullptr;
}

namespace {

// A folder is a workspace for each kind of files.
HRESULT openContainers(IDataElement* element, IName* name, std::vector<ComPtr<IDataset>>& containers) {
  // Everything but a folder is one container, opened through its name. If what opens is no
  // dataset, the list stays empty and the call still succeeds.
  if (!query<IDEFolder>(element)) {
    ComPtr<IUnknown> opened;
    RETURN_IF_FAILED(name->Open(opened.out()));
    if (auto container = query<IDataset>(opened)) containers.push_back(std::move(container));
    return S_OK;
  }
  BString path;
  RETURN_IF_FAILED(element->get_CatalogPath(path.out()));
  CategoryMgr factories(CATID_FileWorkspaceFactories);
  for (ComPtr<IWorkspaceFactory> factory; factories.CreateNext(IWorkspaceFactory::iid, factory.outVoid());) {
    ComPtr<IWorkspace> workspace;
    // A factory that cannot open the folder is passed over, as the others may still find their
    // kind of files in it.
    if (FAILED(factory->OpenFromFile(path, 0, workspace.out()))) continue;
    if (auto container = query<IDataset>(workspace)) containers.push_back(std::move(container));
  }
  return S_OK;
}

}  // namespace

// The children are collected first and attached at the end, so a failure on the way leaves the
// element with the children it had.
HRESULT GPUtilities::ExpandChildren(IDataElement* element, IUnknown*) {
  ComPtr<IName> name;
  std::vector<ComPtr<IDataset>> containers;
  const auto children = create<IArray>(CLSID_Array);
  RETURN_IF_FAILED(GetNameForDataElement(element, name.out()));
  if (!name || !children) return E_FAIL;
  RETURN_IF_FAILED(openContainers(element, name.get(), containers));
  for (const auto& container : containers) {
    ComPtr<IEnumDataset> datasets;
    RETURN_IF_FAILED(container->get_Subsets(datasets.out()));
    // A container without an enumerator counts as empty. The loop ends at the first answer other
    // than S_OK, which includes a failure.
    for (ComPtr<IDataset> dataset; datasets && datasets->Next(dataset.out()) == S_OK;) {
      ComPtr<IName> own;
      RETURN_IF_FAILED(dataset->get_FullName(own.out()));
      // elementOfName opens every dataset to describe it, so a large container takes its time. One
      // that cannot be opened gives null and is left out, without failing the rest.
      if (const auto child = elementOfName(own.get())) RETURN_IF_FAILED(children->Add(child.get()));
    }
  }
  RETURN_IF_FAILED(element->putref_Children(children.get()));
  return element->put_ChildrenExpanded(VARIANT_TRUE);
}

// Null means that the table has no fields or none by this name. Failing calls go through check and
// not into a result code, so FindField wraps the call in answer.
ComPtr<IField> fieldMeant(IDETable& table, const String& name) {
  ComPtr<IFields> fields;
  ComPtr<IField> field;
  check(table.get_Fields(fields.out()));
  if (!fields) return field;
  const String own = told(query<IDataElement>(&table), &IDataElement::get_Name);
  const std::int32_t place = NamedFields(*fields, own).find(name);
  if (place >= 0) check(fields->get_Field(place, field.out()));
  return field;
}

}  // namespace qiro
