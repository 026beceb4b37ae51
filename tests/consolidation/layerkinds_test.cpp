// Layers that packages treat in ways of their own, and layers that stay with a server's data.
#include "platform/carto/layerkinds.h"

#include <fstream>

#include "framework/messages/runningmessages.h"
#include "platform/carto/joins.h"
#include "platform/carto/layerrows.h"
#include "platform/carto/map.h"
#include "platform/carto/rastercataloglayer.h"
#include "platform/carto/renderer.h"
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/place.h"
#include "platform/objects/persistent.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "src/consolidation/documentcopies.h"
#include "src/consolidation/maps/fieldfixes.h"
#include "src/consolidation/maps/layerkindtests.h"
#include "tests/consolidation/packing.h"
#include "tests/consolidation/registered.h"
#include "tests/support/mapcontent.h"
#include "tests/support/messages.h"

namespace qiro::test {
namespace {

// A layer with nothing but a name and a mark.
constexpr CLSID kNeverPackaged = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2BF01}"_guid,
                kOfImages = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2BF02}"_guid;
// Mark is the interface by which a layer is told to be of a kind; all else is the same for both
// kinds. The class id goes to PersistentValue and to the registrations below, so the two uses of
// this template must not share one. The name is the whole state: saveState, loadState and
// hasSameState have to agree on it, and a field added later would have to go through all three.
template <class Mark, const CLSID& kClassId>
class Marked final : public Object<ILayer, Mark, PersistentValue<Marked<Mark, kClassId>, kClassId>> {
 public:
  // Without an argument the name is empty, so an object can be made first and get its name from
  // loadState.
  explicit Marked(const wchar_t* name = L"") : name_(name) {}
  HRESULT saveState(IStream* stream) const { return WriteString(stream, name_.c_str()); }
  // The text is read into a String of its own, so a failed read leaves name_ as it was.
  HRESULT loadState(IStream* stream) {
    String name;
    RETURN_IF_FAILED(ReadString(stream, name));
    return name_ = name.str(), S_OK;
  }
  bool hasSameState(const Marked& other) const { return name_ == other.name_; }

  HRESULT get_Name(BSTR* name) override { return answerText(name_, name); }
  HRESULT put_Name(const wchar_t* name) override { return name_ = name, S_OK; }
  HRESULT get_Valid(VARIANT_BOOL* valid) override { return answerValue(VARIANT_TRUE, valid); }
  HRESULT get_Visible(VARIANT_BOOL* visible) override { return answerValue(VARIANT_TRUE, visible); }
  // The value is accepted and dropped, and get_Visible goes on answering true. It is no part of
  // the saved state either.
  HRESULT put_Visible(VARIANT_BOOL) override { return S_OK; }

 private:
  std::wstring name_;
};
using NeverPackaged = Marked<INeverPackagedLayer, kNeverPackaged>;
using OfImages = Marked<IRasterCatalogLayer, kOfImages>;
// These are made before any test runs. A saved layer is only a class id and a name in a stream, so
// a map with an OfImages in it can be opened again by the packing only if the class is registered
// by then.
const ClassRegistration registrations[] = {
    registerClass<NeverPackaged>(kNeverPackaged, L"test.NeverPackaged"),
    registerClass<OfImages>(kOfImages, L"test.OfImages")};

// The helpers that return something check with EXPECT, since ASSERT needs a function that returns
// void. A failed ASSERT in writeMap ends writeMap alone, and the test that called it goes on.
class LayerKinds : public Packing {
 protected:
  // The table has to have shapes, since the layer is given it as a feature class. All layers made
  // here are called "Points", and the names expected further down, such as "Group(Points)", rest
  // on that.
  static ComPtr<ILayer> layerOf(const ComPtr<ITable>& table) {
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    EXPECT_OK(layer->putref_FeatureClass(query<IFeatureClass>(table).get()));
    EXPECT_OK(query<ILayer>(layer)->put_Name(L"Points"));
    return query<ILayer>(layer);
  }
  // The group is hidden on purpose: a group that is built to replace it has to take over more than
  // its name and members, and a test below looks at just this.
  static ComPtr<ILayer> groupOf(const wchar_t* name, std::initializer_list<ComPtr<ILayer>> members) {
    const auto group = create<IGroupLayer>(CLSID_GroupLayer);
    EXPECT_OK(query<ILayer>(group)->put_Name(name));
    EXPECT_OK(query<ILayer>(group)->put_Visible(VARIANT_FALSE));
    for (const auto& member : members) EXPECT_OK(group->Add(member.get()));
    return query<ILayer>(group);
  }
  // The names of a layer and of all in it: "Group(Points)".
  static std::string namesIn(const ComPtr<ILayer>& layer) {
    std::string names = narrow(nameOfLayer(layer.get()).view());
    // What has no members ends the recursion with its bare name. A group without any would still
    // show as "Old()", so an emptied group can be told from one that is gone.
    const auto members = query<ICompositeLayer>(layer);
    std::int32_t count = 0;
    if (!members) return names;
    EXPECT_OK(members->get_Count(&count));
    names += "(";
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<ILayer> member;
      EXPECT_OK(members->get_Layer(i, member.out()));
      // The blank goes before each member but the first, so Photos, Points and a group Old with
      // Plans in it give "Town(Photos Points Old(Plans))".
      names += (i ? " " : "") + namesIn(member);
    }
    return names + ")";
  }
  // A path may be written more than once: a test below does so and expects to find what it wrote
  // last.
  static void writeMap(const std::wstring& at, const std::vector<ComPtr<ILayer>>& layers) {
    const auto document = create<IMapDocument>(CLSID_MapDocument);
    ComPtr<IMap> map;
    ASSERT_OK(document->New(at.c_str()));
    ASSERT_OK(document->get_Map(0, map.out()));
    for (const auto& layer : layers) ASSERT_OK(map->AddLayer(layer.get()));
    ASSERT_OK(document->Save(VARIANT_TRUE, VARIANT_FALSE));
  }
};

// One such layer lies within a group and the other directly in the array, as the two are met in
// different ways: the first has to be taken out of a group that travels, the second gives no file
// at all.
TEST_F(LayerKinds, ThatNeverTravelAreLeftOutAndNamed) {
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  // What the run has to tell goes to messages from here to the end of the scope, so this must
  // stand before the packing starts.
  const RunningMessages running(messages.get());
  const auto layers = create<IArray>(CLSID_Array);
  const auto group =
      groupOf(L"Group", {layerOf(createPoints(L"points", 3)), make<NeverPackaged>(L"Sketches")});
  ASSERT_OK(layers->Add(group.get()));
  // A Marked has several interfaces, each with an IUnknown of its own, so the pointer for Add is
  // asked for by query.
  ASSERT_OK(layers->Add(query<IUnknown>(make<NeverPackaged>(L"Drafts")).get()));
  ConsolidateProjectClass packing;
  ASSERT_OK(packing.ConsolidateLayers(layers.get(), true, true, package.wstring().c_str(), nullptr, false,
                                      false, false, false, L"", false, nullptr, nullptr));
  // One message for each layer left out, in the order of the layers: Sketches in the group comes
  // first, then Drafts.
  EXPECT_EQ(codesOf(messages.get()), "1091 1091");
  EXPECT_NE(textOf(messages.get(), 0).find("Sketches"), std::string::npos) << textOf(messages.get(), 0);
  EXPECT_NE(textOf(messages.get(), 1).find("Drafts"), std::string::npos) << textOf(messages.get(), 1);
  EXPECT_EQ(namesIn(group), "Group(Points Sketches)") << "the source stays";
  ComPtr<ILayer> packed;
  // The layer is read back from the file in the package, so what is checked is what was saved and
  // not an object still in memory.
  ASSERT_OK(openLayerFile((package / "v105" / "0000Group.lyr").wstring().c_str(), packed.out()));
  EXPECT_EQ(namesIn(packed), "Group(Points)");
}

// Town has a layer of images, a good one, and a group with nothing but images. The answer for Town
// is true, and a second group without the images is handed out, while the first stays untouched.
TEST_F(LayerKinds, ThatCannotGoOfflineLeaveTheirGroupsAsTheyWere) {
  const auto images = [](const wchar_t* name) { return make<OfImages>(name); };
  const auto points = layerOf(createPoints(L"points", 3));
  const auto group = groupOf(L"Town", {images(L"Photos"), points, groupOf(L"Old", {images(L"Plans")})});
  StringArray names;
  ComPtr<ILayer> instead;
  // With nothing to leave out the answer is false. The same list of names is passed to both calls,
  // and this one is expected to add nothing to it.
  EXPECT_FALSE(consolidation::isRestrictedOffline({}, groupOf(L"Good", {points}), instead, &names));
  EXPECT_TRUE(consolidation::isRestrictedOffline({}, group, instead, &names));
  // The lines below use the pointer, so the test must end here if there is none.
  ASSERT_TRUE(instead);
  // Old loses Plans, its only member, and then goes as well: there is no "Old()" left in the name.
  EXPECT_EQ(namesIn(instead), "Town(Points)");
  // It starts as true, the opposite of what is expected, so a call that sets nothing is noticed.
  // The group was hidden, and the one in its place has to be too.
  VARIANT_BOOL visible = VARIANT_TRUE;
  EXPECT_OK(instead->get_Visible(&visible));
  EXPECT_FALSE(visible);
  // Photos and Plans make two. The group Old goes with its member but adds no third name.
  ASSERT_EQ(names.GetCount(), 2);
  EXPECT_EQ(namesIn(group), "Town(Photos Points Old(Plans))");
}

TEST_F(LayerKinds, OfServicesShowTheDataThatTheServerHas) {
  createPoints(L"points", 3);
  // The database is closed while its files are copied, so that the copy is of files at rest. It is
  // opened again since the layers below have to name the original.
  closeWorkspace();
  const std::filesystem::path toolbox = folder.path() / "toolbox", servers = folder.path() / "servers";
  std::filesystem::create_directories(toolbox);
  std::filesystem::create_directories(servers);
  std::filesystem::copy(path(), servers / "city.gdb", std::filesystem::copy_options::recursive);
  openWorkspace();
  ComPtr<IFeatureClass> points;
  ASSERT_OK(features->OpenFeatureClass(L"points", points.out()));
  // The first two documents lie in the toolbox's folder. The third lies beside it and serves as
  // the one that must not be changed.
  const std::wstring map = (toolbox / "town.mxd").wstring(), file = (toolbox / "points.lyr").wstring(),
                     elsewhere = folder.file(L"mine.mxd");
  const auto lost = create<ILayer>(CLSID_FeatureLayer);  // no reason to leave the others as they are
  const auto roads = create<IDatasetName>(CLSID_FeatureClassName);
  ASSERT_OK(roads->put_Name(L"town.anna.roads"));
  // No lost.pld is written by this test, so the layer has a name for its data but nothing to open.
  ASSERT_OK(roads->putref_WorkspaceName(
      query<IWorkspaceName>(makeWorkspaceName(folder.file(L"lost.pld"), CLSID_PldWorkspaceFactory)).get()));
  ASSERT_OK(query<IDataLayer>(lost)->put_DataSourceName(query<IName>(roads).get()));
  writeMap(map, {lost, layerOf(query<ITable>(points))});
  writeMap(elsewhere, {layerOf(query<ITable>(points))});
  ASSERT_OK(saveLayerFile(layerOf(query<ITable>(points)).get(), file.c_str()));
  // This is what the documents show while they still name the original data, taken before anything
  // is changed, to compare with at the end.
  const std::string shown = mapContent(map), shownInFile = mapContent(file);

  packageRun.stores.swizzling = true;
  packageRun.stores.toolboxFolder = toolbox.wstring();
  packageRun.stores.folders = create<IArray>(CLSID_Array);
  // The registered folder says that what the author has under folder.path() lies under servers for
  // the server. So city.gdb in the folder becomes servers/city.gdb, which is the copy made above.
  packageRun.stores.folders->Add(
      make<Registered>(
          folder.path().wstring(),
          std::initializer_list<std::pair<const wchar_t*, std::wstring>>{{L"path", servers.wstring()}})
          .get());
  // All three documents go through the same call. Whether one is changed depends on its lying in
  // toolboxFolder, so the call itself has to tell them apart.
  for (const std::wstring& each : {map, file, elsewhere}) consolidation::swizzleDocument(packageRun, each);
  // The feature class is let go before its workspace is closed, and the original is then deleted.
  // From here on a document shows its points only if it names the server's copy.
  points.reset();
  closeWorkspace();
  std::filesystem::remove_all(path());
  EXPECT_EQ(mapContentElsewhere(map), shown);
  EXPECT_EQ(mapContentElsewhere(file), shownInFile);
  // This one still names the deleted original, so it has to show something else than the maps did
  // before.
  EXPECT_NE(mapContentElsewhere(elsewhere), shown) << "no file of the toolbox";
}

// The rows of a table name images. One does not say where its image lies, and one names nothing.
TEST_F(LayerKinds, OfImagesBringTheseAlong) {
  const std::string here = folder.path().string() + "/";
  for (const char* const image : {"north.tif", "south.tif"})
    run("gdal_create -q -of GTiff -outsize 3 2 -burn 7 -a_srs EPSG:4326 -a_ullr 0 2 3 0 '" + here + image +
        "'");
  // North has its full path, south one that is relative to the table, and gone.tif has no file.
  // The fractions make AUTODETECT_TYPE choose fields of real numbers for the corners.
  std::ofstream(here + "sheets.csv") << "IMAGE,XMIN,YMIN,XMAX,YMAX\n"
                                     << here << "north.tif,0.5,0.5,3.5,2.5\n"
                                     << "south.tif,,,,\ngone.tif,0.5,0.5,3.5,2.5\n";
  run("ogr2ogr -f 'ESRI Shapefile' -oo AUTODETECT_TYPE=YES '" + here + "sheets.dbf' '" + here +
      "sheets.csv'");
  const auto sheets = query<ITable>(dataset(folder.file(L"sheets.dbf")));
  ComPtr<IName> name;
  const auto layer = create<ILayer>(CLSID_RasterCatalogLayer);
  ASSERT_OK(query<IDataset>(sheets)->get_FullName(name.out()));
  ASSERT_OK(query<IDataLayer>(layer)->put_DataSourceName(name.get()));
  ASSERT_OK(layer->put_Name(L"Sheets"));
  const std::wstring map = folder.file(L"town.mxd");
  // Two layers name one table, so the packing meets it again after it has been dealt with. The
  // second of them is the one looked at below.
  writeMap(map, {layer, query<ILayer>(cloneOf(query<IClone>(layer)))});
  ConsolidateProjectClass packing;
  ASSERT_OK(packing.ConsolidateMap(map.c_str(), true, true, package.wstring().c_str(), nullptr, false, false,
                                   false, false, false, false, false, L"", nullptr, nullptr, nullptr));

  const auto document = create<IMapDocument>(CLSID_MapDocument);
  ComPtr<IMap> packed;
  ComPtr<ILayer> shown;
  ComPtr<ITable> rows;
  BString place;
  VARIANT_BOOL isValid = VARIANT_FALSE;
  ASSERT_OK(document->Open((package / "v105" / "town.mxd").wstring().c_str(), L""));
  ASSERT_OK(document->get_Map(0, packed.out()));
  ASSERT_OK(packed->get_Layer(1, shown.out()));
  ASSERT_OK(shown->get_Valid(&isValid));
  EXPECT_TRUE(isValid);
  ASSERT_OK(query<IDisplayTable>(shown)->get_DisplayTable(rows.out()));
  // The full path and the relative one have both become paths relative to the packed table, and
  // there is no value for gone.tif.
  EXPECT_EQ(valuesOf(rows.get(), L"IMAGE"), "images/north.tif images/south.tif");
  // The path of the packed table tells which folder it lies in. The images are looked for from
  // there, since that is what the relative paths in its rows mean.
  const std::filesystem::path beside = narrow(catalogPathOf(query<IDataset>(rows).get()).view());
  for (const char* const image : {"north.tif", "south.tif"})
    EXPECT_TRUE(std::filesystem::exists(beside.parent_path() / "images" / image)) << beside;
}

// One table is used both as points and as a list of images, by two layers of the same map. For a
// single map the rows change along with the images; for a whole folder they stay as they are.
TEST_F(LayerKinds, OfImagesShareTheirTableWithOthers) {
  const std::filesystem::path town = folder.path() / "town";
  std::filesystem::create_directory(town);
  std::ofstream(town / "sheets.csv") << "IMAGE,XMIN,YMIN,XMAX,YMAX\nnorth.tif,0,0,3,2\n";
  // XMIN and YMIN also serve as the coordinates of a point, so that the table has shapes. Without
  // these options layerOf could not use it as a feature class.
  run("cd '" + town.string() +
      "' && gdal_create -q -of GTiff -outsize 3 2 -burn 7 -a_ullr 0 2 3 0 north.tif && " +
      "ogr2ogr -oo AUTODETECT_TYPE=YES -oo X_POSSIBLE_NAMES=XMIN -oo Y_POSSIBLE_NAMES=YMIN sheets.gpkg sheets.csv");
  const auto sheets = dataset((town / "sheets.gpkg/sheets").wstring());
  ComPtr<IName> name;
  const auto images = create<ILayer>(CLSID_RasterCatalogLayer);
  ASSERT_OK(sheets->get_FullName(name.out()));
  ASSERT_OK(query<IDataLayer>(images)->put_DataSourceName(name.get()));
  // ConsolidateMap below takes only a.mxd. With b.mxd, ConsolidateFolder comes to the same table
  // through more than one map.
  for (const wchar_t* const map : {L"/a.mxd", L"/b.mxd"})
    writeMap(town.wstring() + map, {layerOf(query<ITable>(sheets)), images});
  // The file is asked directly as an SQLite database, which both a .geodatabase and a .gpkg are,
  // so the value is the stored one and not what a layer makes of it.
  const auto imagesIn = [&](const char* database) {
    return askSqlite((package / database).string(), "SELECT IMAGE FROM sheets");
  };
  ConsolidateProjectClass packing;
  ASSERT_OK(packing.ConsolidateMap((town / "a.mxd").wstring().c_str(), true, true, package.wstring().c_str(),
                                   nullptr, false, false, false, false, false, false, false, L"", nullptr,
                                   nullptr, nullptr));
  EXPECT_EQ(imagesIn("v105/sheets.geodatabase"), "images/north.tif");
  EXPECT_TRUE(std::filesystem::exists(package / "v105/images/north.tif"));
  // The second run needs an empty folder again, because one that already holds a package is
  // refused as a target.
  std::filesystem::remove_all(package), std::filesystem::create_directory(package);
  ASSERT_OK(packing.ConsolidateFolder(town.wstring().c_str(), false, package.wstring().c_str(), nullptr,
                                      false, false, L"", nullptr, nullptr));
  // The row keeps the relative path that it has in the source, unlike in the package of the map,
  // where the image moved to a folder named images.
  EXPECT_EQ(imagesIn("sheets.gpkg"), "north.tif");
}

// Images that cannot be cut come whole, and one is there for all rows that show a part within the extent. Those
// that lie where their rows say are cut there, and the rows follow.
TEST_F(LayerKinds, OfImagesAreCutWhereThatIsPossible) {
  const std::string here = folder.path().string() + "/";
  // The format has no place for coordinates, so scan.tif, made from it, does not know where it
  // lies and only the rows tell. The file is written as binary because each cell is one raw byte;
  // columns up to 199 fit.
  std::ofstream scan(here + "scan.pgm", std::ios::binary);
  scan << "P5 200 100 255\n";
  for (int cell = 0; cell < 200 * 100; ++cell) scan.put(static_cast<char>(cell % 200));  // its column
  scan.close();
  run("cd '" + here +
      "' && gdal_create -q -of GTiff -outsize 40 20 -burn 7 -a_srs EPSG:4326 -a_ullr 0 20 40 0 a.tif &&"
      " gdal_translate -q -ot CFloat32 a.tif complex.tif && gdal_translate -q -of netCDF a.tif a.nc &&"
      " gdal_translate -q scan.pgm scan.tif");
  // The first row of a.tif and the last of scan.tif begin at 20.5 and 30.5, beyond the extent,
  // which ends at 12. They are there to be left out.
  std::ofstream(here + "sheets.csv")
      << "IMAGE,XMIN,YMIN,XMAX,YMAX\n"
      << "a.tif,20.5,0.5,40.5,20.5\n"
      << here << "a.tif,0.5,0.5,20.5,20.5\n"
      << "complex.tif,0.5,0.5,40.5,20.5\na.nc,0.5,0.5,40.5,20.5\n"
      << "scan.tif,0,0,40,20\nscan.tif,10,0,50,20\nscan.tif,30.5,0.5,70.5,20.5\n";
  run("ogr2ogr -f 'ESRI Shapefile' -oo AUTODETECT_TYPE=YES '" + here + "sheets.dbf' '" + here +
      "sheets.csv'");
  const auto sheets = query<ITable>(dataset(folder.file(L"sheets.dbf")));
  ComPtr<IName> name;
  const auto layer = create<ILayer>(CLSID_RasterCatalogLayer);
  ASSERT_OK(query<IDataset>(sheets)->get_FullName(name.out()));
  ASSERT_OK(query<IDataLayer>(layer)->put_DataSourceName(name.get()));
  ComPtr<IDataset> inDatabase;
  const auto second = query<ILayer>(cloneOf(query<IClone>(layer)));
  // The same rows are put into the geodatabase too, and the second layer shows those. Their images
  // have to land beside that table, in v105/city.gdb, and not with those of the dbf.
  ASSERT_OK(query<IDataset>(sheets)->Copy(L"sheets", workspace.get(), inDatabase.out()));
  ASSERT_OK(inDatabase->get_FullName(name.out()));
  ASSERT_OK(query<IDataLayer>(second)->put_DataSourceName(name.get()));
  const std::wstring map = folder.file(L"town.mxd");
  writeMap(map, {layer, second});
  const auto extent = create<IEnvelope>(CLSID_Envelope);
  ASSERT_OK(extent->PutCoords(2, 2, 12, 12));
  ConsolidateProjectClass packing;
  ASSERT_OK(packing.ConsolidateMap(map.c_str(), true, true, package.wstring().c_str(), extent.get(), false,
                                   false, false, false, false, false, false, L"", nullptr, nullptr, nullptr));
  // The line break is taken off so that the path can be put into the commands below. This counts
  // on a single folder named images under commondata; two would run together into one text.
  const std::string images = run("find '" + package.string() + "/commondata' -name images | tr -d '\n'");
  const auto sizeOf = [&](const std::string& image) {
    return run("gdalinfo '" + images + "/" + image + "' | grep 'Size is'");
  };
  // a.tif has 40 by 20 cells on 40 by 20 units, so one cell a unit. The extent goes from 2 to 12
  // both ways, which leaves 10 by 10.
  EXPECT_EQ(sizeOf("a.tif"), "Size is 10, 10\n");
  // The three steps up lead from images through its folder and commondata to the package itself.
  EXPECT_EQ(sizeOf("../../../v105/city.gdb/images/a.tif"), "Size is 10, 10\n");
  // Neither this image nor a.nc is cut: both keep their 40 by 20 cells although the extent covers
  // only a part.
  EXPECT_EQ(sizeOf("complex.tif"), "Size is 40, 20\n");
  EXPECT_EQ(sizeOf("a.nc"), "Size is 40, 20\n");
  // The first row of scan.tif puts 200 columns on 40 units, which is 5 a unit, and 100 lines on 20
  // units is the same. So 10 units each way give 50 by 50.
  EXPECT_EQ(sizeOf("scan.tif"), "Size is 50, 50\n");
  // The cut begins at 2, and 2 units of 5 columns are 10 columns. Since a cell's value is its
  // column, the first one left must be 10; a cut at a wrong place would show here.
  EXPECT_EQ(run("gdallocationinfo -valonly '" + images + "/scan.tif' 0 0"), "10\n");
  const auto document = create<IMapDocument>(CLSID_MapDocument);
  ComPtr<IMap> packed;
  ComPtr<ILayer> shown;
  ComPtr<ITable> rows;
  ASSERT_OK(document->Open((package / "v105" / "town.mxd").wstring().c_str(), L""));
  ASSERT_OK(document->get_Map(0, packed.out()));
  ASSERT_OK(packed->get_Layer(0, shown.out()));
  ASSERT_OK(query<IDisplayTable>(shown)->get_DisplayTable(rows.out()));
  // Two rows of scan.tif reach into the extent at different places, so each gets a cut image of
  // its own, and the second is named scan1.tif.
  EXPECT_EQ(valuesOf(rows.get(), L"IMAGE"),
            "images/a.tif images/complex.tif images/a.nc images/scan.tif images/scan1.tif");
  // The first three rows keep their corners. The two of the scan follow their cuts: 0 to 40
  // becomes 2 to 12, and 10 to 50 becomes 10 to 12, as the extent ends there.
  EXPECT_EQ(valuesOf(rows.get(), L"XMIN"), "0.5 0.5 0.5 2 10");
  EXPECT_EQ(valuesOf(rows.get(), L"XMAX"), "20.5 40.5 40.5 12 12");
}

// Each run is cancelled a little later than the one before, until one gets through. A cancelled
// run must leave the package empty, which is also what lets the next one start in the same folder.
TEST_F(LayerKinds, MayBeCancelledAtAnyTime) {
  const std::wstring map = folder.file(L"town.mxd");
  writeMap(map, {groupOf(L"Town", {layerOf(createPoints(L"points", 3))})});
  const auto packed = [&](int time) {
    ConsolidateProjectClass packing;
    // The tracker from cancelSoon is a temporary that lives to the end of this statement, so it
    // outlasts the call that uses it.
    return packing.ConsolidateMap(map.c_str(), true, true, package.wstring().c_str(), nullptr, false, false,
                                  false, false, false, false, false, L"", nullptr, cancelSoon(time).get(),
                                  nullptr);
  };
  int times = 0;
  // It starts as E_ABORT only to enter the loop. The limit of 100 keeps the test from running on
  // where no run succeeds.
  for (HRESULT result = E_ABORT; result != S_OK && times < 100;) {
    result = packed(++times);
    EXPECT_TRUE(result == E_ABORT || result == S_OK) << times << ": " << pendingError();
    // The map may be there only after success, and the folder may be empty only after a cancel.
    // Both are checked after each run, so one that stops halfway is caught with its number.
    EXPECT_EQ(std::filesystem::exists(package / "v105" / "town.mxd"), result == S_OK) << times;
    EXPECT_EQ(std::filesystem::is_empty(package), result != S_OK) << times;
  }
  // The last number is that of the run that got through, so at least eight were cancelled before
  // it. Fewer would mean that the packing seldom asks whether to stop.
  EXPECT_GT(times, 8);
}

TEST_F(LayerKinds, OfFilesTravelToo) {
  const std::filesystem::path sources = folder.path() / "sources";
  std::filesystem::create_directory(sources);
  copyData("shapefiles/countries", sources);
  run("gdal_create -q -of GTiff -outsize 30 20 -bands 2 -burn 7 -a_srs EPSG:4326 -a_ullr 0 20 30 0 '" +
      (sources / "heights.tif").string() + "'");
  const auto cells = create<IRasterLayer>(CLSID_RasterLayer);
  ASSERT_OK(cells->CreateFromFilePath((sources / "heights.tif").wstring().c_str()));
  const std::wstring map = folder.file(L"town.mxd");
  writeMap(map,
           {layerOf(query<ITable>(dataset((sources / "countries.shp").wstring()))), query<ILayer>(cells)});
  const std::string shown = mapContent(map);
  ConsolidateProjectClass packing;
  ASSERT_OK(packing.ConsolidateMap(map.c_str(), false, false, package.wstring().c_str(), nullptr, false,
                                   false, false, false, false, false, false, L"", nullptr, nullptr, nullptr))
      << pendingError();
  // The sources go before the package is looked at, so whatever the map shows comes from the
  // package.
  std::filesystem::remove_all(sources);
  // No trace of the folder that the data came from may be left in the package.
  EXPECT_FALSE(holds(folder.path().string()));
  EXPECT_EQ(mapContentElsewhere((package / "v105" / "town.mxd").wstring()), shown);
}

TEST_F(LayerKinds, GoOfflineWhereDevicesCanShowThem) {
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  const RunningMessages running(messages.get());
  const std::wstring map = folder.file(L"town.mxd");
  const auto points = createPoints(L"points", 30);
  const auto layer = layerOf(points);
  ComPtr<ISelectionSet> some;
  // Two choices of rows are laid on the layer: the selection has the whole numbers from 8 to 19,
  // and the expression takes out 10. Both have to work in the packed map as well.
  ASSERT_OK(points->Select(where(L"NUM > 7 AND NUM < 20").get(), qiroSelectionTypeIDSet,
                           qiroSelectionOptionNormal, nullptr, some.out()));
  ASSERT_OK(query<ILayerDefinition>(layer)->putref_DefinitionSelectionSet(some.get()));
  ASSERT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(L"NUM <> 10"));
  writeMap(map, {layer});
  // The content is taken while the map has only the points. The map is then written again with
  // Photos in it, so the package has to show what the map shows without them.
  const std::string shown = mapContent(map);
  writeMap(map, {make<OfImages>(L"Photos"), layer});
  ConsolidateProjectClass packing;
  ASSERT_OK(packing.ConsolidateMap(map.c_str(), true, true, package.wstring().c_str(), nullptr, false, false,
                                   false, false, false, false, false, L"olm:vectoronly", nullptr, nullptr,
                                   nullptr));
  EXPECT_EQ(codesOf(messages.get()), "1091");
  EXPECT_NE(textOf(messages.get(), 0).find("Photos"), std::string::npos);
  std::filesystem::remove_all(path());
  // This map lies under data and not under v105 as in the other tests, and its rows are in a
  // .geodatabase.
  EXPECT_EQ(mapContentElsewhere((package / "data" / "town.mxd").wstring()), shown);
  // All 30 rows have travelled, also those that the layer does not show: its choices stay
  // conditions of the layer and do not thin out the data.
  EXPECT_NE(run("ogrinfo -ro -so '" + (package / "data/city.geodatabase").string() + "' points")
                .find("Feature Count: 30"),
            std::string::npos);
}

// A map and a globe with the same layer are staged one after the other, each into a folder of its
// own, and both have to work once the original data is gone.
TEST_F(LayerKinds, OfServicesAreStagedWithTheirData) {
  const auto layer = layerOf(createPoints(L"points", 3));
  const std::wstring map = folder.file(L"town.mxd"), globe = folder.file(L"earth.3dd");
  writeMap(map, {layer});
  const auto document = create<IGlobeDocument>(CLSID_GlobeDocument);
  ASSERT_OK(document->New(globe.c_str()));
  ASSERT_OK(document->AddLayer(layer.get()));
  ASSERT_OK(document->SaveAs(globe.c_str(), VARIANT_TRUE, VARIANT_FALSE));
  const std::string shown = mapContent(map);
  const String maps = folder.file(L"package/maps"), globes = folder.file(L"package/globes");
  // The folders are made first, since a run does not make the folder that it is given.
  for (const String& each : {maps, globes}) std::filesystem::create_directory(each.view());
  ComPtr<IArray> sources, staged, kept;
  ConsolidateProjectClass staging;
  ASSERT_OK(staging.StageMapService(map.c_str(), true, true, false, maps, nullptr, L"", nullptr,
                                    qiroTellixVersion104, sources.out(), staged.out(), kept.out()));
  EXPECT_EQ(countOf(staged.get()), 1);
  ASSERT_OK(staging.StageGlobeService(globe.c_str(), true, true, globes, L"", nullptr, qiroTellixVersion104,
                                      sources.out(), staged.out(), kept.out()));
  EXPECT_EQ(countOf(staged.get()), 1);
  std::filesystem::remove_all(path());
  // This looks through the package folder with maps and globes in it, so neither of the two may
  // still name the original database.
  EXPECT_FALSE(holds(narrow(path())));
  EXPECT_EQ(mapContentElsewhere((maps + L"/v105/town.mxd").str()), shown);
  ComPtr<ILayer> packed;
  VARIANT_BOOL valid = VARIANT_FALSE;
  // The object that wrote the globe now opens the staged one, so the layer asked below is the one
  // from the package.
  ASSERT_OK(document->Open((globes + L"/v105/earth.3dd").c_str(), L""));
  ASSERT_OK(document->get_Layer(0, packed.out()));
  ASSERT_OK(packed->get_Valid(&valid));
  EXPECT_TRUE(valid);
}

// The same fixture with its data on a database server: the tests below reach that through
// onServer.
class LayerKindsOnServer : public LayerKinds {
 protected:
  Kind kind() const override { return Kind::server; }
};

TEST_F(LayerKindsOnServer, StayOnServerWithoutTheirPassword) {
  createPoints(L"points", 3);
  const auto connection = onServer->connection();
  // The password is a word that occurs nowhere else, so that it can be searched for in the package
  // afterwards.
  ASSERT_OK(connection->SetProperty(L"PASSWORD", Variant(L"secretmark")));
  ComPtr<IWorkspace> place;
  ComPtr<IFeatureClass> points;
  ASSERT_OK(factory->Open(connection.get(), 0, place.out()));
  ASSERT_OK(query<IFeatureWorkspace>(place)->OpenFeatureClass(L"points", points.out()));
  // The table is made on the server itself. Its one row names an image that is not there, which
  // would be a reason to change or drop the row if the table were packed.
  onServer->ask(
      "CREATE TABLE sheets (id serial PRIMARY KEY, \"IMAGE\" text, \"XMIN\" float, \"YMIN\" float, "
      "\"XMAX\" float, \"YMAX\" float); INSERT INTO sheets VALUES (1, 'gone.tif', 0, 0, 1, 1)");
  ComPtr<ITable> sheets;
  ComPtr<IName> name;
  const auto images = create<ILayer>(CLSID_RasterCatalogLayer);
  ASSERT_OK(query<IFeatureWorkspace>(place)->OpenTable(L"sheets", sheets.out()));
  ASSERT_OK(query<IDataset>(sheets)->get_FullName(name.out()));
  ASSERT_OK(query<IDataLayer>(images)->put_DataSourceName(name.get()));
  const std::wstring map = folder.file(L"town.mxd");
  writeMap(map, {layerOf(query<ITable>(points)), images});
  const std::string shown = mapContent(map);
  ConsolidateProjectClass packing;
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  {
    // The messages are taken only while the map is packed. The block ends before the checks, so
    // nothing that these cause gets among them.
    const RunningMessages running(messages.get());
    ASSERT_OK(packing.ConsolidateMap(map.c_str(), true, false, package.wstring().c_str(), nullptr, false,
                                     false, false, false, false, false, false, L"", nullptr, nullptr,
                                     nullptr));
  }
  EXPECT_NE(textOf(messages.get(), 0).find("has to log in to its server"), std::string::npos);
  EXPECT_NE(textOf(messages.get(), 0).find("DATABASE=" + onServer->name()), std::string::npos);
  // The package says which database has to be logged in to, as the lines above check, but the
  // password must not be in any of its files.
  EXPECT_FALSE(holds("secretmark"));
  EXPECT_EQ(onServer->ask("SELECT \"IMAGE\" FROM sheets"), "gone.tif") << "others use it";
  EXPECT_EQ(mapContentElsewhere((package / "v105" / "town.mxd").wstring()), shown);
}

// Upper and lower letters are the same to the server, and not in the package.
TEST_F(LayerKindsOnServer, TellWhoseConditionsMayChooseOtherRows) {
  onServer->ask("CREATE EXTENSION citext");
  // The table stays empty, so what is told has to come from the kinds of the fields and not from
  // the rows.
  onServer->ask(
      "CREATE TABLE shops (id serial PRIMARY KEY, name citext, opens time, kind text, geom "
      "gis.geometry(Point, 4326))");
  std::vector<ComPtr<ILayer>> layers;
  // Only the first entry spells out the pair, which settles the type for the other two. Of the
  // three fields, kind is plain text and compares alike on both sides, so its layer is the one
  // about which nothing must be said.
  for (const auto& [name, condition] : {std::pair{L"By name", L"name = 'BAKERY'"},
                                        {L"By time", L"opens < '08:00'"},
                                        {L"By kind", L"kind = 'a'"}}) {
    ComPtr<IFeatureClass> shops;
    ASSERT_OK(features->OpenFeatureClass(L"shops", shops.out()));
    layers.push_back(layerOf(query<ITable>(shops)));
    ASSERT_OK(layers.back()->put_Name(name));
    ASSERT_OK(query<ILayerDefinition>(layers.back())->put_DefinitionExpression(condition));
  }
  const std::wstring map = folder.file(L"town.mxd");
  writeMap(map, {layers[0], layers[1], layers[2]});
  ConsolidateProjectClass packing;
  std::string told;
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  {
    const RunningMessages running(messages.get());
    ASSERT_OK(packing.ConsolidateMap(map.c_str(), true, true, package.wstring().c_str(), nullptr, false,
                                     false, false, false, false, false, false, L"", nullptr, nullptr,
                                     nullptr));
  }
  // All messages are joined into one text, so the checks do not depend on their order or on what
  // else was told.
  std::int32_t count = 0;
  messages->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) told += textOf(messages.get(), i) + "\n";
  EXPECT_NE(told.find("'By name' asks the field 'name'"), std::string::npos) << told;
  EXPECT_NE(told.find("'By time' asks the field 'opens'"), std::string::npos) << told;
  EXPECT_EQ(told.find("'By kind' asks"), std::string::npos) << told;
}

// A renderer that is made of others.
class Pair final : public Object<IFeatureRenderer, IPairedRenderer, IExpressionRenderer> {
 public:
  Pair(ComPtr<IFeatureRenderer> first, ComPtr<IFeatureRenderer> second)
      : first_(std::move(first)), second_(std::move(second)) {}
  // copyTo hands out a reference of the caller's own, so the part stays alive here whatever the
  // caller does with it.
  HRESULT get_First(IFeatureRenderer** renderer) override { return first_.copyTo(renderer); }
  HRESULT putref_First(IFeatureRenderer* renderer) override { return first_ = renderer, S_OK; }
  HRESULT get_Second(IFeatureRenderer** renderer) override { return second_.copyTo(renderer); }
  HRESULT putref_Second(IFeatureRenderer* renderer) override { return second_ = renderer, S_OK; }
  HRESULT get_Expression(BSTR* expression) override { return answerText(expression_, expression); }
  HRESULT put_Expression(const wchar_t* expression) override { return expression_ = expression, S_OK; }

 private:
  ComPtr<IFeatureRenderer> first_, second_;
  // The same name stands here twice, first as a field and then within a quoted text. Only the
  // first may be changed.
  std::wstring expression_ = L"[gis.roads.KIND] & \" [gis.roads.KIND]\"";
};

TEST(Renderers, FollowTheNamesOfFieldsInAllTheirParts) {
  const auto values = create<IUniqueValueFields>(CLSID_UniqueValueRenderer);
  const auto breaks = create<IClassBreaksFields>(CLSID_ClassBreaksRenderer);
  ASSERT_OK(values->put_Field(0, L"gis.roads.KIND"));
  ASSERT_OK(breaks->put_Field(L"gis.roads.LANES"));
  const auto both = make<Pair>(query<IFeatureRenderer>(values), query<IFeatureRenderer>(breaks));
  const auto fields =
      makeFields({makeField(L"KIND", qiroFieldTypeString), makeField(L"LANES", qiroFieldTypeInteger)});
  ConsolidateProjectClass packing;
  // Only the outer renderer is passed. The parts and the expression are looked at afterwards, so
  // the update has to find its way through get_First and get_Second by itself.
  ASSERT_OK(packing.UpdateRenderer(both.get(), 2, fields.get(), nullptr));
  BString field, second, expression;
  ASSERT_OK(values->get_Field(0, field.out()));
  ASSERT_OK(breaks->get_Field(second.out()));
  ASSERT_OK(both->get_Expression(expression.out()));
  EXPECT_EQ(narrow(field.view()), "KIND");
  EXPECT_EQ(narrow(second.view()), "LANES");
  // The field has lost the "gis.roads." before its name, and the quoted text still has it.
  EXPECT_EQ(narrow(expression.view()), "[KIND] & \" [gis.roads.KIND]\"");

  // Fields of two joined tables, of which one gets the name that the other had.
  consolidation::PackageRun run;
  ASSERT_OK(breaks->put_SecondField(L"a.POP"));
  consolidation::fixRenderer(run, query<IFeatureRenderer>(breaks).get(),
                             {[](const String& name) -> std::optional<consolidation::FieldName> {
                               // The two answers form a chain: a.POP becomes b.POP, and b.POP
                               // would become c.POP. For all other names the answer is empty,
                               // which means no change.
                               if (name == L"a.POP") return consolidation::FieldName{L"b", L"POP"};
                               if (name == L"b.POP") return consolidation::FieldName{L"c", L"POP"};
                               return {};
                             }},
                             nullptr, nullptr, nullptr);
  ASSERT_OK(breaks->get_SecondField(second.out()));
  // A name that was replaced must not be looked up once more, or this would be "c.POP".
  EXPECT_EQ(narrow(second.view()), "b.POP");
}

}  // namespace
}  // namespace qiro::test
