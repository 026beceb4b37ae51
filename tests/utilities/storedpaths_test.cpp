/*
 * Checks how paths inside geoprocessing values are made relative to a folder, made full again from
 * another one, and replaced through a callback. Values are built with their paths nested in lists,
 * tables, layers, folders and field maps, converted in place through the outermost object, and
 * then read back. Some paths must stay as they are: names of layers in a map, paths with
 * variables, and data in places that a registered server knows. That server is imitated by a class
 * whose known folder is static, so a test that sets it has to leave it empty again.
 */
#include "qiro/utilities/storedpaths.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/saidname.h"
#include "platform/gp/tables.h"
#include "src/utilities/valuepaths.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// Within this namespace the name hides qiro::elementAt, which reads from an array and has to be
// called with its qualifier.
ComPtr<IGPValue> elementAt(const wchar_t* path) {
  const auto element = create<IDataElement>(CLSID_DEFile);
  element->put_CatalogPath(path);
  return query<IGPValue>(element);
}

String pathOf(IUnknown* value) {
  BString path;
  if (const auto element = query<IDataElement>(value)) element->get_CatalogPath(path.out());
  return path.c_str();
}

TEST(StoredPaths, AreRelativeToAFolderAndFullAgainFromAnother) {
  // Each path is made relative to /town and the result is then resolved from /copy. Data below the
  // folder moves along: /town/data/roads.shp becomes .\data\roads.shp and then
  // /copy/data/roads.shp. Data elsewhere is reached through .. and ends where it was, since both
  // folders lie directly below the root. A leading dot in a name, as in .hidden or ..odd, must not
  // be taken for a step, and a path that is not absolute or holds a %variable% stays untouched
  // both ways.
  const struct {
    const wchar_t *path, *relative, *moved;
  } cases[] = {
      {L"/town/data/roads.shp", L".\\data\\roads.shp", L"/copy/data/roads.shp"},
      {L"/town/roads.shp", L".\\roads.shp", L"/copy/roads.shp"},
      {L"/town/.hidden/a/roads.shp", L".\\.hidden\\a\\roads.shp", L"/copy/.hidden/a/roads.shp"},
      {L"/town/..odd/roads.shp", L".\\..odd\\roads.shp", L"/copy/..odd/roads.shp"},
      {L"/town/a/b.gdb/roads", L".\\a\\b.gdb\\roads", L"/copy/a/b.gdb/roads"},
      {L"/other/été/roads.shp", L"..\\other\\été\\roads.shp", L"/other/été/roads.shp"},
      {L"/roads.shp", L"..\\roads.shp", L"/roads.shp"},
      {L"/town", L".\\", L"/copy"},
      {L"/town/", L".\\", L"/copy"},
      {L"C:\\town\\roads.shp", L"C:\\town\\roads.shp", L"C:\\town\\roads.shp"},  // another machine's
      {L"in_memory/roads", L"in_memory/roads", L"in_memory/roads"},
      {L"roads", L"roads", L"roads"},
      {L".hidden/roads.shp", L".hidden/roads.shp", L".hidden/roads.shp"},
      {L"/town/%PACKAGEworkspace%/a", L"/town/%PACKAGEworkspace%/a", L"/town/%PACKAGEworkspace%/a"},
      {L"%scratchGDB%/a", L"%scratchGDB%/a", L"%scratchGDB%/a"},
      {L"", L"", L""},
  };
  for (const auto& each : cases) {
    const auto value = elementAt(each.path);
    GeoprocessingUtil::ConvertToRelativePath(L"/town", value.get());
    EXPECT_EQ(pathOf(value.get()), each.relative);
    // Works on the result of the first conversion, so an error there shows up in both
    // expectations.
    GeoprocessingUtil::ConvertToFullPath(L"/copy", value.get());
    EXPECT_EQ(pathOf(value.get()), each.moved);
  }
  // A null value has to be accepted by both directions without a crash.
  GeoprocessingUtil::ConvertToRelativePath(L"/town", nullptr);
  GeoprocessingUtil::ConvertToFullPath(L"/town", nullptr);
}

TEST(StoredPaths, AreFoundInEverythingThatHoldsThem) {
  const auto list = create<IGPMultiValue>(CLSID_GPMultiValue);
  list->AddValue(elementAt(L"/town/listed.txt").get());

  const auto layer = create<IGPLayer>(CLSID_GPLayer);
  layer->putref_DataElement(query<IDataElement>(elementAt(L"/town/layer.shp")).get());
  const auto table = create<IGPValueTable>(CLSID_GPValueTable), row = table;
  const auto cells = create<IArray>(CLSID_Array);
  table->AddDataType(dataTypeByName(L"GPLayer").get());
  cells->Add(layer.get());
  table->AddRecord(cells.get());

  const auto folder = elementAt(L"/town/folder");
  const auto children = create<IArray>(CLSID_Array);
  children->Add(elementAt(L"/town/folder/child.txt").get());
  query<IDataElement>(folder)->putref_Children(children.get());

  const auto map = create<IGPFieldMap>(CLSID_GPFieldMap);
  const auto mapping = create<IGPFieldMapping>(CLSID_GPFieldMapping);
  map->AddInputField(L"/town/joined.dbf", L"name");
  mapping->AddFieldMap(map.get());

  const auto variable = create<IGPVariable>(CLSID_GPVariable);
  // The list is handed over only inside the variable, and the layer only inside the table. Their
  // paths are reached only if the conversion follows each container down to what it holds.
  variable->putref_Value(query<IGPValue>(list).get());
  for (const auto& value :
       {query<IGPValue>(table), folder, query<IGPValue>(mapping), query<IGPValue>(variable)})
    GeoprocessingUtil::ConvertToRelativePath(L"/town", value.get());

  // The values are fetched again from their containers, because what counts is what a later user
  // of the container gets to see.
  ComPtr<IGPValue> held, listed, cell, joined;
  ComPtr<IDataElement> layerData;
  ComPtr<IGPFieldMap> changed;
  variable->get_Value(held.out());
  query<IGPMultiValue>(held)->get_Value(0, listed.out());
  table->GetValue(0, 0, cell.out());
  query<IGPLayer>(cell)->get_DataElement(layerData.out());
  mapping->GetFieldMap(0, changed.out());
  changed->get_InputTable(0, joined.out());
  EXPECT_EQ(pathOf(listed.get()), L".\\listed.txt");
  EXPECT_EQ(pathOf(layerData.get()), L".\\layer.shp");
  EXPECT_EQ(pathOf(folder.get()), L".\\folder");
  // The child is relative to /town like its parent, not to the parent itself. It is read from the
  // array that was handed in, so the conversion has to change the child in place.
  EXPECT_EQ(pathOf(qiro::elementAt<IUnknown>(children.get(), 0).get()), L".\\folder\\child.txt");
  EXPECT_EQ(pathOf(joined.get()), L".\\joined.dbf");
}

TEST(StoredPaths, OfLayerFilesAndDatasetsThatLayersAreNamedBy) {
  // The text of a layer may be a path to a layer file or dataset, or the name of a layer in a map.
  // Names such as Transport\Roads contain a separator too, so a separator alone does not make a
  // path.
  const struct {
    const wchar_t *name, *relative;
  } cases[] = {
      {L"/town/maps/roads.lyr", L".\\maps\\roads.lyr"},
      {L"/town/b.gdb/roads", L".\\b.gdb\\roads"},
      {L"Roads", L"Roads"},  // of a map
      {L"Transport\\Roads", L"Transport\\Roads"},
  };
  for (const wchar_t* const type : {L"GPFeatureLayer", L"GPTableView", L"GPGroupLayer", L"GPLayer"}) {
    for (const auto& each : cases) {
      ComPtr<IGPValue> value;
      ComPtr<IGPMessage> message;
      BString relative, full;
      dataTypeByName(type)->CreateValue(L"", value.out());
      value->SetAsText(each.name, message.out());
      GeoprocessingUtil::ConvertToRelativePath(L"/town", value.get());
      value->GetAsText(relative.out());
      EXPECT_EQ(relative, each.relative) << type;
      // The same folder is used for the way back, so the text must return exactly as it was,
      // separators included.
      GeoprocessingUtil::ConvertToFullPath(L"/town", value.get());
      value->GetAsText(full.out());
      EXPECT_EQ(full, each.name) << type;
    }
  }
  const auto group = create<IGPCompositeLayer>(CLSID_GPGroupLayer);
  const auto member = create<IGPLayer>(CLSID_GPFeatureLayer);
  BString name;
  member->put_NameString(L"/town/maps/roads.lyr");
  group->Add(member.get());
  GeoprocessingUtil::ConvertToRelativePath(L"/town", query<IGPValue>(group).get());
  // Read from the member itself and not through the group, so the conversion has to reach the very
  // object that was added.
  member->get_NameString(name.out());
  EXPECT_EQ(name, L".\\maps\\roads.lyr");
}

// A server that knows one folder.
struct Places final : Object<IDataStoreRegistry> {
  // Static, because the platform creates the object from its class ID and the test has no instance
  // to set this on. An empty text stands for a server that is not available.
  inline static std::wstring known;
  HRESULT get_IsAvailable(VARIANT_BOOL* available) override {
    return answerValue(known.empty() ? VARIANT_FALSE : VARIANT_TRUE, available);
  }
  HRESULT IsRegistered(IName* workspace, VARIANT_BOOL* registered) override {
    BString path;
    query<IWorkspaceName>(workspace)->get_PathName(path.out());
    // A plain comparison of the beginning: the known place and whatever lies below it count as
    // registered.
    return answerBool(path.view().starts_with(known), registered);
  }
  HRESULT LookUp(IName*, VARIANT_BOOL*, BSTR*, BSTR*) override { return E_NOTIMPL; }
  HRESULT LookUpFolder(const wchar_t*, VARIANT_BOOL*, BSTR*, BSTR*) override { return E_NOTIMPL; }
};

class RegisteredPlaces : public Geodatabase {
  // The text outlives the test, and without this the next one would still find an available
  // server.
  void TearDown() override { Places::known.clear(); }
};

TEST_F(RegisteredPlaces, KeepTheirPaths) {
  const auto registration = registerClass<Places>(CLSID_DataStoreRegistry, L"test.Places");
  createPoints(L"points", 1);
  copyData("cities", folder.path());
  const std::wstring base = folder.file(L"");
  // Tells whether a path comes through the conversion unchanged. The base is the folder that holds
  // the data, so without a registration the path would turn relative.
  const auto stays = [&](const std::wstring& path) {
    const auto value = elementAt(path.c_str());
    GeoprocessingUtil::ConvertToRelativePath(base.substr(0, base.size() - 1), value.get());
    return pathOf(value.get()) == path.c_str();
  };
  EXPECT_FALSE(stays(folder.file(L"city.gdb/points")));
  // Only the geodatabase is known now, so its table keeps the full path while a text file beside
  // it still becomes relative. Once the whole folder is known, the text file stays as well.
  Places::known = folder.file(L"city.gdb");
  EXPECT_TRUE(stays(folder.file(L"city.gdb/points")));
  EXPECT_FALSE(stays(folder.file(L"points.txt")));
  Places::known = folder.path().wstring();
  EXPECT_TRUE(stays(folder.file(L"points.txt")));
  EXPECT_FALSE(GeoprocessingUtil::DataByReferenceByLocation(L"%scratchFolder%/a"));

  // The option belongs to the whole process and not to this object: setting it here changes the
  // answer of a free function. It is put back at the end so that other tests do not run with it.
  const auto options = create<IGPUtilitiesOptions>(CLSID_GPUtilities);
  options->put_DataByReference(VARIANT_TRUE);
  EXPECT_TRUE(GeoprocessingUtil::DataByReferenceByLocation(L"%scratchFolder%/a"));
  options->put_DataByReference(VARIANT_FALSE);
}

// A layer whose fields were chosen shows a copy of its data's description.
TEST(StoredPaths, StayWhenTheFieldsOfALayerAreChosenAnew) {
  const auto info = create<IGPFieldInfo>(CLSID_GPFieldInfo);
  const auto layer = create<IGPFeatureLayer>(CLSID_GPFeatureLayer);
  const auto element = create<IDataElement>(CLSID_DEFeatureClass);
  ComPtr<IDEFeatureClass> shown;
  element->put_CatalogPath(L"/town/roads.shp");
  info->AddField(L"NAME", L"TITLE", VARIANT_TRUE, 0);
  layer->putref_DEFeatureClass(query<IDEFeatureClass>(element).get());
  layer->putref_FieldInfo(info.get());
  // At this point the layer holds the description of its data and also the copy made for the
  // chosen fields. Both need the new path, since setting the fields again makes the layer show its
  // data anew.
  GeoprocessingUtil::ConvertToRelativePath(L"/town", query<IGPValue>(layer).get());
  // The first round sets the same fields again, the second takes the choice away. The cast gives
  // both entries of the list one type, without which the loop would not compile.
  for (IGPFieldInfo* const fields : {info.get(), static_cast<IGPFieldInfo*>(nullptr)}) {
    layer->putref_FieldInfo(fields);
    layer->get_DEFeatureClass(shown.out());
    EXPECT_EQ(pathOf(shown.get()), L".\\roads.shp");
  }
}

// A layer of the data may have that name when it is used.
TEST(StoredPaths, LeaveDataTheNameByWhichItWasSaid) {
  // The data is renamed from mid to mid_1. MID is its old name apart from case, so the said name
  // follows to mid_1, while dots never was the name of the data and stays.
  for (const auto& [said, now] : {std::pair{L"MID", L"mid_1"}, {L"dots", L"dots"}, {L"", L""}}) {
    const auto layer = create<IGPLayer>(CLSID_GPFeatureLayer);
    layer->put_NameString(L"/town/city.gdb/mid");
    for (const auto& value : {query<IGPValue>(layer), elementAt(L"/town/city.gdb/mid")}) {
      // The name has to be kept before the paths change, because it is compared with the name that
      // the data has until then.
      keepSaidName(value.get(), said);
      changePaths(value.get(), [](const String&) { return NewPath{L"/copy/city.gdb/mid_1"}; });
      EXPECT_EQ(saidNameOf(value.get()), now);
    }
  }
}

// Where one table's new place is another's old one, nobody moves twice.
TEST(StoredPaths, OfTablesThatChangePlacesLeadFieldMapsToTheirOwn) {
  const auto tables = create<IArray>(CLSID_Array);
  const auto mapping = create<IGPFieldMapping>(CLSID_GPFieldMapping);
  for (const auto* const path : {L"/a", L"/b"}) {
    const auto table = create<IDataElement>(CLSID_DETable);
    const auto map = create<IGPFieldMap>(CLSID_GPFieldMap);
    table->put_CatalogPath(path);
    map->AddInputField(path, L"name");
    tables->Add(table.get());
    mapping->AddFieldMap(map.get());
  }
  // The tables are now listed as inputs and also named by the field maps, so one change of paths
  // meets each table in two places.
  query<IGPFieldMappingInputs>(mapping)->putref_Inputs(tables.get());
  // Swaps the two paths. If the maps were led on table by table, the first would go from /a to /b
  // and then, with the second table, back to /a.
  changePaths(query<IGPValue>(mapping).get(),
              [](const String& path) { return NewPath{path == L"/a" ? L"/b" : L"/a"}; });
  for (std::int32_t i = 0; i < 2; ++i) {
    ComPtr<IGPFieldMap> map;
    ComPtr<IGPValue> table;
    mapping->GetFieldMap(i, map.out());
    map->get_InputTable(0, table.out());
    EXPECT_EQ(pathOf(table.get()), i == 0 ? L"/b" : L"/a");
  }
}

}  // namespace
}  // namespace qiro::test
