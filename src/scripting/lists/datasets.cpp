// The datasets of workspaces. A folder is as many workspaces as there are kinds of files in it.
#include "platform/com/answer.h"
#include "platform/com/classid.h"
#include "platform/com/elements.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/coverage.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/table.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geodatabase/workspacefactories.h"
#include "platform/geometry/geometry.h"
#include "platform/raster/raster.h"
#include "platform/text/told.h"
#include "src/scripting/lists/namelist.h"

namespace qiro {
namespace {

enum class Shape {
  polygon,
  line,
  point,
  route,
  region,
  node,
  tic,
  annotation,
  dimension,
  multipatch,
  edge,
  junction,
  all
};
constexpr TypeWord<Shape> kShapes[] = {{L"polygon", Shape::polygon},
                                       {L"line", Shape::line},
                                       {L"arc", Shape::line},
                                       {L"point", Shape::point},
                                       {L"label", Shape::point},
                                       {L"route", Shape::route},
                                       {L"region", Shape::region},
                                       {L"node", Shape::node},
                                       {L"tic", Shape::tic},
                                       {L"annotation", Shape::annotation},
                                       {L"dimension", Shape::dimension},
                                       {L"multipatch", Shape::multipatch},
                                       {L"edge", Shape::edge},
                                       {L"junction", Shape::junction},
                                       {L"all", Shape::all}};

enum class Table { dbase, info, all };
constexpr TypeWord<Table> kTables[] = {
    {L"dbase", Table::dbase}, {L"info", Table::info}, {L"all", Table::all}};

constexpr TypeWord<qiroDatasetType> kDatasets[] = {{L"feature", qiroDTFeatureDataset},
                                                   {L"tin", qiroDTTin},
                                                   {L"rastercatalog", qiroDTRasterCatalog},
                                                   {L"raster", qiroDTRasterDataset},
                                                   {L"cad", qiroDTCadDrawing},
                                                   {L"topology", qiroDTTopology},
                                                   {L"geometricnetwork", qiroDTGeometricNetwork},
                                                   {L"network", qiroDTNetworkDataset},
                                                   {L"terrain", qiroDTTerrain},
                                                   {L"parcelfabric", qiroDTCadastralFabric},
                                                   {L"mosaic", qiroDTMosaicDataset},
                                                   {L"schematic", qiroDTSchematicDataset}};
constexpr qiroDatasetType kAllDatasets[] = {qiroDTFeatureDataset,   qiroDTTin,
                                            qiroDTRasterDataset,    qiroDTCadDrawing,
                                            qiroDTRasterCatalog,    qiroDTTopology,
                                            qiroDTGeometricNetwork, qiroDTNetworkDataset,
                                            qiroDTTerrain,          qiroDTCadastralFabric,
                                            qiroDTMosaicDataset,    qiroDTSchematicDataset};

constexpr double kDrawingsAreDatasets = 9.31;

// What a feature class must be asked for by; `all` for one that every word finds.
Shape shapeOf(qiroFeatureType feature, qiroGeometryType geometry) {
  switch (feature) {
    case qiroFTAnnotation:
      return Shape::annotation;
    case qiroFTDimension:
      return Shape::dimension;
    case qiroFTComplexEdge:
    case qiroFTSimpleEdge:
      return Shape::edge;
    case qiroFTSimpleJunction:
    case qiroFTComplexJunction:
      return Shape::junction;
    case qiroFTSimple:
      break;
    default:
      return Shape::all;
  }
  switch (geometry) {
    case qiroGeometryPolygon:
      return Shape::polygon;
    case qiroGeometryPolyline:
      return Shape::line;
    case qiroGeometryPoint:
    case qiroGeometryMultipoint:
      return Shape::point;
    case qiroGeometryMultiPatch:
      return Shape::multipatch;
    default:
      return Shape::all;
  }
}

String nameOf(IDatasetName* name) { return told(name, &IDatasetName::get_Name); }

bool isOf(IWorkspaceFactory* factory, REFCLSID factoryClass) {
  ComPtr<IUID> classId;
  return factory && SUCCEEDED(factory->get_ClassID(classId.out())) && guidOf(classId.get()) == factoryClass;
}
bool isOf(IWorkspace* workspace, REFCLSID factoryClass) {
  return isOf(told(workspace, &IWorkspace::get_WorkspaceFactory).get(), factoryClass);
}

template <class Visit>
void forEachName(IEnumDatasetName* names, Visit visit) {
  for (const ComPtr<IDatasetName>& name : elementsOf(names)) visit(name.get());
}
// What cannot be listed is no empty list.
ComPtr<IEnumDatasetName> namesIn(IWorkspace* workspace, qiroDatasetType type) {
  ComPtr<IEnumDatasetName> names;
  const HRESULT hr = workspace->get_DatasetNames(type, names.out());
  if (hr != E_NOTIMPL) check(hr);
  return names;
}
template <class Visit>
void forEachName(IWorkspace* workspace, qiroDatasetType type, Visit visit) {
  forEachName(namesIn(workspace, type).get(), visit);
}

// The types stand in the name or, when they must be known, in the class itself. Nothing is opened for "all".
void listFeatureClasses(NameList& list, IEnumDatasetName* names) {
  const Shape wanted = meaningOf(kShapes, list.wanted().type, L"Feature type is invalid");
  forEachName(names, [&](IDatasetName* name) {
    const auto features = query<IFeatureClassName>(name);
    if (!features || !list.matches(nameOf(name))) return;
    if (wanted != Shape::all) {
      qiroFeatureType type = qiroFTUnknown;
      qiroGeometryType geometry = qiroGeometryNull;
      features->get_FeatureType(&type), features->get_ShapeType(&geometry);
      const Shape shape = shapeOf(type, geometry);
      if (shape != Shape::all && shape != wanted) return;
    }
    list.add(nameOf(name));
  });
}

void listTables(NameList& list, IWorkspace* workspace) {
  const Table wanted = meaningOf(kTables, list.wanted().type, L"Table type is invalid");
  if (wanted == Table::dbase && !isOf(workspace, CLSID_ShapefileWorkspaceFactory)) return;
  if (wanted == Table::info && !isOf(workspace, CLSID_CoverageWorkspaceFactory)) return;
  forEachName(workspace, qiroDTTable, [&](IDatasetName* name) {
    if (!query<IFeatureClassName>(name)) list.add(nameOf(name));
  });
}

bool isDrawing(const String& name) {
  for (const wchar_t* const extension : {L".dgn", L".dwg", L".dxf"})
    if (name.FindNoCase(std::wstring_view(extension)) >= 0) return true;
  return false;
}

bool isRasterOfType(const String& name, const String& type) {
  if (type.IsEmpty() || type == L"*" || type.CompareNoCase(L"all") == 0) return true;
  const String extension = GPCatalogPath(name).GetExtension();
  return type.CompareNoCase(L"GRID") == 0 ? extension.IsEmpty() : extension.CompareNoCase(type) == 0;
}

void listOfType(NameList& list, IUnknown* container, qiroDatasetType type, const String& rasterType) {
  const auto isWanted = [&](qiroDatasetType found) { return found == type; };
  if (const auto workspace = query<IWorkspace>(container)) {
    if (type == qiroDTCadDrawing && list.wanted().scriptVersion < kDrawingsAreDatasets)
      forEachName(workspace.get(), qiroDTFeatureDataset, [&](IDatasetName* name) {
        if (isDrawing(nameOf(name))) list.add(nameOf(name));
      });
    forEachName(workspace.get(), type, [&](IDatasetName* name) {
      qiroDatasetType found = qiroDTAny;
      name->get_Type(&found);
      if (isWanted(found) && (type != qiroDTRasterDataset || isRasterOfType(nameOf(name), rasterType)))
        list.add(nameOf(name));
    });
    return;
  }
  const auto datasets = told(container, &IDataset::get_Subsets);
  for (const ComPtr<IDataset>& dataset : elementsOf(datasets)) {
    qiroDatasetType found = qiroDTAny;
    BString name;
    dataset->get_Type(&found), dataset->get_Name(name.out());
    if (isWanted(found)) list.add(name.c_str());
  }
}

void listDatasets(NameList& list, IUnknown* container) {
  const String& type = list.wanted().type;
  if (type.CompareNoCase(L"all") == 0) {
    for (const qiroDatasetType each : kAllDatasets) listOfType(list, container, each, L"");
  } else {
    listOfType(list, container, meaningOf(kDatasets, type, L"Dataset type is invalid"), L"");
  }
}

// What lies at a path may be named by way of a container: that knows where it is.
String trueWorkspacePath(NameList& list) {
  const GPCatalogPath path(list.wanted().path);
  ComPtr<IName> parent;
  BString place;
  list.utilities().GetNameForPath(path.GetPath(), parent.out());
  const auto workspace = query<IWorkspaceName>(parent);
  if (!workspace || FAILED(workspace->get_PathName(place.out()))) return path;
  FileSystemPath whole(place.c_str());
  whole.AppendFile(path.GetFile());
  return whole;
}

enum class Content { rows, any };

// The opened workspace itself, or what each kind of files makes of a folder. To find the rasters of a folder
// its files are read: whoever wants rows passes them by.
template <class Visit>
void forEachWorkspace(NameList& list, IUnknown* opened, Content content, Visit visit) {
  if (const auto workspace = query<IWorkspace>(opened)) return visit(workspace.get());
  const String path = trueWorkspacePath(list);
  CategoryMgr factories(CATID_FileWorkspaceFactories);
  for (ComPtr<IWorkspaceFactory> factory; factories.CreateNext(IWorkspaceFactory::iid, factory.outVoid());) {
    ComPtr<IWorkspace> workspace;
    if (content == Content::rows && isOf(factory.get(), CLSID_RasterWorkspaceFactory)) continue;
    if (SUCCEEDED(factory->OpenFromFile(path, 0, workspace.out())) && workspace) visit(workspace.get());
  }
}

ComPtr<IUnknown> open(NameList& list) {
  ComPtr<IUnknown> opened;
  check(list.utilities().OpenDatasetFromPath(list.wanted().path, opened.out()));
  return opened;
}

void listFeatureClassesAt(NameList& list) {
  const auto opened = open(list);
  ComPtr<IEnumDatasetName> names;
  if (const auto members = query<IDatasetContainer>(opened)) {
    check(members->get_DatasetNames(qiroDTFeatureClass, names.out()));
    return listFeatureClasses(list, names.get());
  }
  forEachWorkspace(list, opened.get(), Content::rows, [&](IWorkspace* workspace) {
    listFeatureClasses(list, namesIn(workspace, qiroDTFeatureClass).get());
  });
}

void listTablesAt(NameList& list) {
  const auto opened = open(list);
  if (query<IDatasetContainer>(opened)) return;
  forEachWorkspace(list, opened.get(), Content::rows,
                   [&](IWorkspace* workspace) { listTables(list, workspace); });
}

void listCoverages(NameList& list) {
  const auto factory = create<IWorkspaceFactory>(CLSID_CoverageWorkspaceFactory);
  ComPtr<IWorkspace> workspace;
  if (!factory || FAILED(factory->OpenFromFile(list.wanted().path, 0, workspace.out())) || !workspace) return;
  forEachName(workspace.get(), qiroDTGeo, [&](IDatasetName* name) {
    if (query<ICoverageName>(name)) list.add(nameOf(name));
  });
}

void listDatasetsAt(NameList& list) {
  if (list.wanted().type.StartsWithNoCase(L"cover")) return listCoverages(list);
  const auto opened = open(list);
  if (query<IWorkspace>(opened) || query<IDataset>(opened)) return listDatasets(list, opened.get());
  forEachWorkspace(list, opened.get(), Content::any,
                   [&](IWorkspace* workspace) { listDatasets(list, workspace); });
}

void listRastersAt(NameList& list) {
  const auto opened = open(list);
  const auto bands = query<IRasterBandCollection>(opened);
  if (!bands)
    return forEachWorkspace(list, opened.get(), Content::any, [&](IWorkspace* workspace) {
      listOfType(list, workspace, qiroDTRasterDataset, list.wanted().type);
    });
  std::int32_t count = 0;
  check(bands->get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IRasterBand> band;
    BString name;
    check(bands->Item(i, band.out()));
    const auto dataset = query<IDataset>(band);
    if (!dataset) continue;
    check(dataset->get_Name(name.out()));
    list.add(name.c_str());
  }
}

constexpr struct {
  const wchar_t* name;
  void (*list)(NameList& list);
} kKinds[] = {{L"FEATURECLASS", listFeatureClassesAt},
              {L"DATASET", listDatasetsAt},
              {L"TABLE", listTablesAt},
              {L"FILE", listFiles},
              {L"WORKSPACE", listWorkspaces},
              {L"RASTER", listRastersAt}};

}  // namespace

HRESULT listData(const Listing& wanted, StringArray& names) {
  return answer([&] {
    NameList list(wanted, names);
    for (const auto& kind : kKinds)
      if (wanted.kind.CompareNoCase(kind.name) == 0) return kind.list(list), S_OK;
    return GpScriptBase::ChainError(E_FAIL, L"ListData type is invalid");
  });
}

}  // namespace qiro
