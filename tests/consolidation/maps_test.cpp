// Maps, layers and folders that are packed show the same elsewhere, where nothing of what they came from is
// left.
#include <fstream>
#include <set>

#include "framework/messages/runningmessages.h"
#include "platform/carto/joins.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/map.h"
#include "platform/carto/publish.h"
#include "platform/carto/renderer.h"
#include "platform/com/clone.h"
#include "platform/gp/utilities.h"
#include "platform/os/files.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "src/consolidation/maps/pictures.h"
#include "tests/support/geodatabase.h"
#include "tests/support/mapcontent.h"
#include "tests/support/mappicture.h"
#include "tests/support/messages.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

// Puts a zero byte after each character, so "ab" becomes a, 0, b, 0. This is little-endian UTF-16
// for plain ASCII text, which is all that the tests look for.
std::string utf16(const std::string& text) {
  std::string result;
  for (const char c : text) result += std::string{c, '\0'};
  return result;
}
// The files below a folder that hold a text, in either form.
std::string filesWith(const fs::path& folder, const std::string& text) {
  // The result has each file name followed by a space, and is empty when no file holds the text.
  // The order of a directory listing is not fixed, so callers expect one name at most.
  std::string found;
  for (const auto& entry : fs::recursive_directory_iterator(folder)) {
    std::string bytes;
    // Folders and files that cannot be read are passed over.
    if (!entry.is_regular_file() || !readFile(entry.path().wstring(), bytes)) continue;
    if (bytes.find(text) != std::string::npos || bytes.find(utf16(text)) != std::string::npos)
      found += entry.path().filename().string() + " ";
  }
  return found;
}

// Runs every test once for each kind of geodatabase; onServer is set for those on a server. The
// usual path is to build layers, write them with writeMap(), note what mapContent() says, pack,
// take the originals away with moved() and compare the text of the copy with the note.
class PackedMaps : public OfEveryKind<Geodatabase> {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    fs::create_directories(sources);
    fs::create_directory(package);
  }

  // The origin is the table that gets joined or related, the destination the one whose rows look
  // it up, except in the relate of joinedLayer(), where the points are the origin. The same class
  // serves joins and relates.
  ComPtr<IRelationshipClass> related(ITable* origin, const wchar_t* originKey, ITable* destination,
                                     const wchar_t* destinationKey) {
    const auto relationships = create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory);
    ComPtr<IRelationshipClass> result;
    EXPECT_OK(relationships->OpenRelationshipClass(L"r", query<IObjectClass>(origin).get(), originKey,
                                                   query<IObjectClass>(destination).get(), destinationKey,
                                                   L"", L"", qiroRelCardinalityOneToMany, result.out()));
    return result;
  }
  // Makes four rows with NUM from 0 to 3 and the number at the end of the text: with "note " the
  // last row has NUM 3 and TEXT "note 3".
  ComPtr<ITable> notes(const wchar_t* name, const wchar_t* text) {
    const auto table = createTable(
        name, makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), makeField(L"NUM", qiroFieldTypeInteger),
                          makeField(L"TEXT", qiroFieldTypeString, 20)}));
    for (int i = 0; i < 4; ++i) {
      ComPtr<IRow> row;
      EXPECT_OK(table->CreateRow(row.out()));
      EXPECT_OK(setValue(row.get(), L"NUM", Variant(i)));
      EXPECT_OK(setValue(row.get(), L"TEXT", Variant((text + std::to_wstring(i)).c_str())));
      EXPECT_OK(row->Store());
    }
    return table;
  }
  static ComPtr<ILayer> layerOf(ITable* table, const wchar_t* name) {
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    EXPECT_OK(query<ILayer>(layer)->put_Name(name));
    EXPECT_OK(layer->putref_FeatureClass(query<IFeatureClass>(table).get()));
    return query<ILayer>(layer);
  }
  // Field names in clauses are built from what the geodatabase answers here, not from the name
  // passed to createTable(). They then hold for every kind of geodatabase the tests run with.
  static std::wstring nameOf(const ComPtr<ITable>& table) {
    BString name;
    query<IDataset>(table)->get_Name(name.out());
    return std::wstring(name.view());
  }

  // In a group: two joins and a relate, a condition over both, unique values of a joined field, labels.
  ComPtr<ILayer> joinedLayer() {
    // Six points meet tables of four rows, so the outer joins also leave points without a note or
    // a remark.
    const auto points = createPoints(L"points", 6);
    const auto first = notes(L"notes", L"note "), second = notes(L"remarks", L"remark ");
    const auto layer = layerOf(points.get(), L"Points");
    // The display table is fetched anew for every join. After the first one it includes the joined
    // fields, and the second join can build on them.
    const auto join = [&](const ComPtr<ITable>& table, const wchar_t* key) {
      ComPtr<ITable> shown;
      EXPECT_OK(query<IDisplayTable>(layer)->get_DisplayTable(shown.out()));
      EXPECT_OK(query<IJoinHost>(layer)->AddJoin(related(table.get(), L"NUM", shown.get(), key).get(),
                                                 qiroLeftOuterJoin));
    };
    // The second join uses the NUM of the first joined table as its key, so the two cannot change
    // places.
    join(first, L"NUM"), join(second, (nameOf(first) + L".NUM").c_str());
    EXPECT_OK(query<IRelateEdit>(layer)->AddRelationshipClass(
        related(points.get(), L"NUM", first.get(), L"NUM").get()));
    // The quoted 'points.NUM' is text that looks like a field. Packing may have to rename tables
    // in such clauses, and must leave what stands in quotes as it is.
    EXPECT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(
        (nameOf(points) + L".NUM > 1 AND " + nameOf(second) + L".TEXT <> 'points.NUM'").c_str()));
    const auto renderer = create<IUniqueValueRenderer>(CLSID_UniqueValueRenderer);
    EXPECT_OK(query<IUniqueValueFields>(renderer)->put_Field(0, (nameOf(second) + L".TEXT").c_str()));
    EXPECT_OK(renderer->AddValue(L"remark 3", L"Three", nullptr));
    EXPECT_OK(query<IGeoFeatureLayer>(layer)->putref_Renderer(query<IFeatureRenderer>(renderer).get()));
    const auto label = create<ILabelExpression>(CLSID_LabelClass);
    // The expression reads [points.NAME] & ": " & [notes.TEXT], with the names as the geodatabase
    // gives them. A point p3 is labelled "p3: note 3", which a test below looks for.
    EXPECT_OK(label->put_Expression(
        (L"[" + nameOf(points) + L".NAME] & \": \" & [" + nameOf(first) + L".TEXT]").c_str()));
    EXPECT_OK(query<ILabelClassCollectionEdit>(layer)->AddLabelClass(query<ILabelClass>(label).get()));
    const auto group = create<IGroupLayer>(CLSID_GroupLayer);
    query<ILayer>(group)->put_Name(L"Group");
    // A group that is switched off is one more setting that must come through the packing.
    query<ILayer>(group)->put_Visible(VARIANT_FALSE);
    EXPECT_OK(group->Add(layer.get()));
    return query<ILayer>(group);
  }
  // Polygons that another program wrote, drawn by classes of their size.
  ComPtr<ILayer> countryLayer() {
    // The copy throws when the file is already there, so a test can call this once. Others that
    // need the layer twice make a clone.
    fs::copy_file(sampleData("africa.gpkg"), sources / "africa.gpkg");
    ComPtr<IWorkspace> place;
    ComPtr<IFeatureClass> countries;
    EXPECT_OK(create<IWorkspaceFactory>(CLSID_SqliteWorkspaceFactory)
                  ->OpenFromFile((sources / "africa.gpkg").wstring().c_str(), 0, place.out()));
    EXPECT_OK(query<IFeatureWorkspace>(place)->OpenFeatureClass(L"countries", countries.out()));
    const auto layer = layerOf(query<ITable>(countries).get(), L"Countries");
    const auto renderer = create<IClassBreaksRenderer>(CLSID_ClassBreaksRenderer);
    EXPECT_OK(query<IClassBreaksFields>(renderer)->put_Field(L"area_km2"));
    // The number of classes comes before their limits, which are set by place: the first class
    // ends at 600,000 and the second at 2,000,000.
    EXPECT_OK(renderer->put_BreakCount(2));
    EXPECT_OK(renderer->put_Break(0, 600'000));
    EXPECT_OK(renderer->put_Break(1, 2'000'000));
    EXPECT_OK(query<IGeoFeatureLayer>(layer)->putref_Renderer(query<IFeatureRenderer>(renderer).get()));
    EXPECT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(L"name <> 'Chad'"));
    EXPECT_OK(query<ILabelField>(layer)->put_LabelField(L"name"));
    return layer;
  }
  // Of a folder of shapefiles, all drawn alike, with a table of another geodatabase that has the first one's
  // name.
  ComPtr<ILayer> shapefileLayer() {
    copyData("shapefiles/countries", sources);
    ComPtr<IWorkspace> place, other;
    ComPtr<IFeatureClass> countries;
    ComPtr<ITable> capitals;
    EXPECT_OK(create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory)
                  ->OpenFromFile(sources.wstring().c_str(), 0, place.out()));
    EXPECT_OK(query<IFeatureWorkspace>(place)->OpenFeatureClass(L"countries", countries.out()));
    // This city.gdb lies among the sources, apart from the geodatabase of the fixture. Its table
    // is also called notes, so packing both together has to keep two tables of one name apart.
    const auto databases = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
    EXPECT_OK(databases->Create(sources.wstring().c_str(), L"city", nullptr, 0, nullptr));
    EXPECT_OK(databases->OpenFromFile((sources / "city.gdb").wstring().c_str(), 0, other.out()));
    EXPECT_OK(query<IFeatureWorkspace>(other)->CreateTable(
        L"notes",
        makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), makeField(L"COUNTRY", qiroFieldTypeString, 50),
                    makeField(L"CAPITAL", qiroFieldTypeString, 50)})
            .get(),
        nullptr, nullptr, L"", capitals.out()));
    // Egypt alone gets a row. The outer join leaves the capital of every other country null, and
    // the definition below then shows Egypt with Cairo and nothing else.
    ComPtr<IRow> row;
    EXPECT_OK(capitals->CreateRow(row.out()));
    EXPECT_OK(setValue(row.get(), L"COUNTRY", Variant(L"Egypt")));
    EXPECT_OK(setValue(row.get(), L"CAPITAL", Variant(L"Cairo")));
    EXPECT_OK(row->Store());
    const auto layer = layerOf(query<ITable>(countries).get(), L"Outlines");
    EXPECT_OK(query<IJoinHost>(layer)->AddJoin(
        related(capitals.get(), L"COUNTRY", query<ITable>(countries).get(), L"name").get(),
        qiroLeftOuterJoin));
    EXPECT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(L"notes.CAPITAL IS NOT NULL"));
    EXPECT_OK(query<IGeoFeatureLayer>(layer)->putref_Renderer(
        create<IFeatureRenderer>(CLSID_SimpleRenderer).get()));
    return layer;
  }
  ComPtr<ILayer> rasterLayer() {
    fs::copy_file(sampleData("elevation.tif"), sources / "elevation.tif");
    const auto cells = create<IRasterLayer>(CLSID_RasterLayer);
    EXPECT_OK(cells->CreateFromFilePath((sources / "elevation.tif").wstring().c_str()));
    return query<ILayer>(cells);
  }
  // Writes the map to map_, so a test that wants it elsewhere changes that path first. Every map
  // also gets two pictures on its page, even when the list of layers is empty.
  void writeMap(std::initializer_list<ComPtr<ILayer>> layers) {
    const auto document = create<IMapDocument>(CLSID_MapDocument);
    ComPtr<IMap> map;
    ComPtr<IUnknown> page;
    EXPECT_OK(document->New(map_.wstring().c_str()));
    EXPECT_OK(document->get_Map(0, map.out()));
    for (const auto& layer : layers) EXPECT_OK(map->AddLayer(layer.get()));
    // The first eight bytes are the signature of a PNG file and what follows is no image data. It
    // is enough for a check that looks at the beginning.
    std::ofstream(sources / "logo.png") << "\x89PNG\r\n\x1a\n and the rest";
    // A file that a picture element names although it is none. Its text is searched for in
    // packages, where it should not appear.
    std::ofstream(sources / "private.txt") << "my secret";
    EXPECT_OK(document->get_PageLayout(page.out()));
    for (const char* const file : {"logo.png", "private.txt"}) {
      const auto picture = create<IPictureElement>(CLSID_PictureElement);
      EXPECT_OK(picture->put_FilePath((sources / file).wstring().c_str()));
      EXPECT_OK(query<IElementContainerEdit>(page)->AddElement(query<IPageElement>(picture).get()));
    }
    EXPECT_OK(document->Save(VARIANT_TRUE, VARIANT_FALSE));
  }
  // Needs writeMap() before it, since it reads the document at map_.
  void writeService() {
    const auto document = create<IMapDocument>(CLSID_MapDocument);
    const auto service = create<IMapServiceDefinitionWriter>(CLSID_MapServiceDefinitionWriter);
    ASSERT_OK(document->Open(map_.wstring().c_str(), L""));
    ASSERT_OK(service->putref_Document(document.get()));
    // From here on map_ names the service definition, so packMap() and mapContent() work on that
    // and no longer on the document.
    map_.replace_extension(".msd");
    ASSERT_OK(service->SaveAsMSD(map_.wstring().c_str(), VARIANT_FALSE, VARIANT_FALSE));
  }
  // Returns the outcome instead of asserting it, because some tests expect a failure.
  HRESULT packMap() {
    ConsolidateProjectClass packing;
    return packing.ConsolidateMap(map_.wstring().c_str(), true, copiesServers, package.wstring().c_str(),
                                  nullptr, false, false, false, false, false, false, false, L"", nullptr,
                                  nullptr, nullptr);
  }
  // Everything that the package came from goes, and the package to another place.
  fs::path moved() {
    // Open connections are given up before the files under them are deleted.
    closeWorkspace();
    onServer.reset();
    const fs::path there = other_.path() / "there";
    // The package leaves the folder before the loop empties it. Afterwards neither map_ nor the
    // sources exist, so whatever is to be compared has to be read before this call.
    fs::rename(package, there);
    for (const auto& entry : fs::directory_iterator(folder.path())) fs::remove_all(entry);
    return there;
  }

  const fs::path sources = folder.path() / "sources", package = folder.path() / "package";
  // Not constant, unlike the two folders: tests place the map within the sources, and
  // writeService() changes its extension.
  fs::path map_ = folder.path() / "town.mxd";
  bool copiesServers = true;  // rather than leave their data there

 private:
  // Lies outside the folder of the fixture, so the moved package survives when that one is
  // emptied. It goes with the test object.
  const TemporaryFolder other_;
};
INSTANTIATE_FOR_KINDS(PackedMaps);

TEST_P(PackedMaps, ShowTheSameElsewhere) {
  writeMap({joinedLayer(), countryLayer(), shapefileLayer(), rasterLayer()});
  const std::string before = mapContent(map_.wstring());
  // This and the two checks like it make sure that the text really speaks of joined rows, raster
  // cells and labels. Otherwise two poor descriptions could be equal without showing anything.
  EXPECT_NE(before.find("Cairo"), std::string::npos) << before;
  EXPECT_NE(before.find("cells of 1 bands"), std::string::npos) << before;
  // Maps are drawn only where no server is involved. The empty text stands for that case and ends
  // the test before the pictures are compared.
  const std::string drawn = onServer ? "" : mapPicture(map_.wstring());
  EXPECT_NE(before.find("'p3: note 3'"), std::string::npos) << before;
  ASSERT_OK(packMap());
  // No file may name the old folder, in bytes or in UTF-16, since that path means nothing in
  // another place.
  EXPECT_EQ(filesWith(package, folder.path().string()), "");
  EXPECT_EQ(filesWith(package, "my secret"), "") << "no picture";
  const fs::path there = moved();
  EXPECT_EQ(mapContentElsewhere((there / "v105" / "town.mxd").wstring()), before);
  EXPECT_TRUE(fs::exists(there / "commondata" / "logo.png"));
  if (drawn.empty()) return;
  EXPECT_GT(std::set<char>(drawn.begin(), drawn.end()).size(), 4U) << "a number for each class";
  // Compared within EXPECT_TRUE, so that a failure does not print both pictures in full.
  EXPECT_TRUE(mapPicture((there / "v105" / "town.mxd").wstring()) == drawn);
}

// The definition of a service made of the map, here without paths that would move along.
TEST_P(PackedMaps, AreServicesThatShowTheSame) {
  // Countries comes last on purpose of the comparison below: everything before it in the text can
  // be compared even though its own data is gone.
  writeMap({joinedLayer(), shapefileLayer(), countryLayer()});
  writeService();
  const std::string before = mapContent(map_.wstring());
  fs::rename(sources / "africa.gpkg", sources / "lost");
  // One lost layer does not stop the packing as long as others have their data. The last test of
  // this file shows the case in which all are lost.
  ASSERT_OK(packMap()) << "a layer whose data is lost stays";
  EXPECT_EQ(filesWith(package, folder.path().string()), "");
  const std::string shown = mapContentElsewhere((moved() / "v105" / "town.msd").wstring());
  const std::size_t lost = before.find(" layer Countries");
  // The text is compared up to the lost layer. Beyond that it may differ, because rows that were
  // read before can no longer be read.
  EXPECT_EQ(shown.substr(0, lost), before.substr(0, lost));
  EXPECT_NE(shown.find(" layer Countries"), std::string::npos) << shown;
}

// Where a server's data stays there, both lead to it.
TEST_P(PackedMaps, AndTheirServicesReadOneServer) {
  if (!onServer) return;
  writeMap({joinedLayer()});
  const std::string before = mapContent(map_.wstring());
  // The packages now keep the connection to the server instead of a copy of its rows, so the
  // server has to stay reachable for the comparisons.
  copiesServers = false;
  ASSERT_OK(packMap());
  // Changes map_ to the service, so the second call of packMap() packs that. The first package is
  // renamed to make room for it.
  writeService();
  fs::rename(package, folder.path() / "first");
  fs::create_directory(package);
  ASSERT_OK(packMap());
  EXPECT_EQ(mapContent((folder.path() / "first" / "v105" / "town.mxd").wstring()), before);
  EXPECT_EQ(mapContent((package / "v105" / "town.msd").wstring()), before);
  // The folder that is packed now includes both earlier packages, so the target is a temporary
  // folder outside it.
  const TemporaryFolder there;
  ConsolidateProjectClass packing;
  ASSERT_OK(packing.ConsolidateFolder(folder.path().wstring().c_str(), false, there.path().wstring(), nullptr,
                                      false, false, L"", nullptr, nullptr));
  EXPECT_EQ(mapContent((there.path() / "town.msd").wstring()), before) << "the connection file came along";
}

// Who has made the map may have made the link, too.
TEST_P(PackedMaps, BringNoKeysToWhichTheirTablesLead) {
  const fs::path keys = folder.path() / ".keys";
  fs::create_directory(keys), fs::create_directories(sources);
  std::ofstream(keys / "mine.txt") << "a,b\nsecret,1\n";
  std::ofstream(sources / "open.csv") << "a,b\nopen,1\n";
  // A link's target is resolved from the folder that holds the link, so this leads from sources to
  // the neighbouring .keys. Here the table itself is the link.
  fs::create_symlink("../.keys/mine.txt", sources / "notes.txt");
  // Here the table is an ordinary file, and the link is its companion: GDAL reads the column types
  // of open.csv from a .csvt beside it. Companions that are copied along need the same check as
  // the table.
  fs::create_symlink("../.keys/mine.txt", sources / "open.csvt");
  const auto document = create<IMapDocument>(CLSID_MapDocument);
  ComPtr<IMap> map;
  ASSERT_OK(document->New(map_.wstring().c_str()));
  ASSERT_OK(document->get_Map(0, map.out()));
  for (const wchar_t* const file : {L"/notes.txt", L"/open.csv"}) {
    ComPtr<IUnknown> opened;
    const auto table = create<IStandaloneTable>(CLSID_StandaloneTable);
    ASSERT_OK(create<IGPUtilities>(CLSID_GPUtilities)
                  ->OpenDatasetFromPath((sources.wstring() + file).c_str(), opened.out()));
    ASSERT_OK(table->putref_Table(query<ITable>(opened).get()));
    ASSERT_OK(query<IStandaloneTableCollection>(map)->Add(table.get()));
  }
  ASSERT_OK(document->Save(VARIANT_TRUE, VARIANT_FALSE));
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  // Collects messages in the list above for as long as it exists, so it stands before the packing
  // starts.
  const RunningMessages running(messages.get());
  // The packing succeeds all the same; what is held back is told in messages.
  ASSERT_OK(packMap());
  EXPECT_EQ(filesWith(package, "secret"), "");
  std::int32_t told = 0;
  messages->get_Count(&told);
  // Two messages for the two links.
  EXPECT_EQ(told, 2);
}

// What stays here since it is private is named in no document either, whatever leads to it.
TEST_P(PackedMaps, NameNoPrivatePlaces) {
  if (onServer) return;
  const auto countries = countryLayer();
  ComPtr<IWorkspace> place;
  ComPtr<ITable> capitals, shown;
  const auto outlines = shapefileLayer();
  // Opened after shapefileLayer(), which creates this geodatabase. The relate added below is a
  // second way to it, besides the join of the outlines.
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
                ->OpenFromFile((sources / "city.gdb").wstring().c_str(), 0, place.out()));
  ASSERT_OK(query<IFeatureWorkspace>(place)->OpenTable(L"notes", capitals.out()));
  ASSERT_OK(query<IDisplayTable>(countries)->get_DisplayTable(shown.out()));
  ASSERT_OK(query<IRelateEdit>(countries)->AddRelationshipClass(
      related(shown.get(), L"name", capitals.get(), L"COUNTRY").get()));
  writeMap({countries, outlines, rasterLayer()});
  const fs::path keys = folder.path() / ".keys";
  fs::create_directory(keys);
  // The data moves to the hidden folder and links with its full path take the old places. The
  // layers still name files in sources, and only following the links shows where these lead.
  for (const char* const file : {"city.gdb", "elevation.tif"}) {
    fs::rename(sources / file, keys / file);
    fs::create_symlink(keys / file, sources / file);
  }
  ASSERT_OK(packMap());
  EXPECT_EQ(filesWith(package, folder.path().string()), "");
  // Cairo is stored in the table that moved to .keys, so finding it would mean that the rows were
  // copied after all.
  EXPECT_EQ(filesWith(package, "Cairo"), "");
  const std::string packed = mapContentElsewhere((moved() / "v105" / "town.mxd").wstring());
  // Egypt comes from the countries, which are still ordinary files in sources. They must be shown
  // although the table joined to them is held back.
  EXPECT_NE(packed.find("Egypt"), std::string::npos) << packed;
}

// People keep data in such folders of their own.
TEST_P(PackedMaps, BringTheirLayersFromHiddenFolders) {
  if (onServer) return;
  // SetUp() has made sources as an empty folder, which is why it can be removed like a file. It is
  // then replaced by a link to .gis.
  fs::remove(sources), fs::create_directory(folder.path() / ".gis");
  // Here the folder as a whole is the link and the layers' data lies openly within it. In the test
  // before, single files led out of their folder into a hidden one; these here have to be brought
  // in full.
  fs::create_directory_symlink(".gis", sources);
  writeMap({countryLayer(), shapefileLayer(), rasterLayer()});
  const std::string before = mapContent(map_.wstring());
  ASSERT_OK(packMap());
  EXPECT_EQ(mapContentElsewhere((moved() / "v105" / "town.mxd").wstring()), before);
}

TEST_P(PackedMaps, MoveWithTheirFolder) {
  // The map now lies beside its data, and the folder of both is packed as it is. The documents
  // keep their places, so there is no v105 in the paths below.
  map_ = sources / "town.mxd";
  writeMap({countryLayer(), shapefileLayer(), rasterLayer()});
  const std::string before = mapContent(map_.wstring());
  // Adds the service definition to the folder, next to the document. One packing has to take care
  // of both.
  writeService();
  ConsolidateProjectClass packing;
  ASSERT_OK(packing.ConsolidateFolder(sources.wstring().c_str(), false, package.wstring(), nullptr, false,
                                      false, L"", nullptr, nullptr));
  EXPECT_EQ(filesWith(package, folder.path().string()), "");
  // The picture was already in the folder, so it is found there once and not again under another
  // name.
  EXPECT_EQ(filesWith(package, "PNG\r\n\x1a\n and the rest"), "logo.png ") << "and no second copy";
  const fs::path there = moved();
  for (const char* const document : {"town.mxd", "town.msd"})
    EXPECT_EQ(mapContentElsewhere((there / document).wstring()), before) << document;
}

// Schemas have no cells, but those of the folder are there. What lies elsewhere comes without its rows.
TEST_P(PackedMaps, MoveWithTheirFolderWhereOnlySchemasAreWanted) {
  map_ = sources / "town.mxd";
  // The raster lies within the packed folder, the points in the geodatabase outside it.
  writeMap({rasterLayer(), layerOf(createPoints(L"points", 3).get(), L"Points")});
  ConsolidateProjectClass packing;
  ASSERT_OK(packing.ConsolidateFolder(sources.wstring().c_str(), false, package.wstring(), nullptr, false,
                                      true, L"", nullptr, nullptr));
  const std::string shown = mapContentElsewhere((moved() / "town.mxd").wstring());
  // The raster is still described with its band, while the points are listed without a single row.
  EXPECT_EQ(shown, "map Layers\n layer elevation.tif\n  cells of 1 bands\n layer Points\n");
}

// The others show the packaged data all the same, and nothing tells where the lost data was.
TEST_P(PackedMaps, KeepLayersWhoseDataIsLostInTheirFolder) {
  map_ = sources / "town.mxd";
  {
    // The layer is kept in a block of its own, so that it has let go of its file before that is
    // deleted.
    const auto lost = countryLayer();
    writeMap({lost, shapefileLayer()});
    // The same layer is stored a second time, outside the map. Both files have to be handled,
    // hence two messages for one loss.
    ASSERT_OK(saveLayerFile(lost.get(), (sources / "lost.lyr").wstring().c_str()));
  }
  fs::remove(sources / "africa.gpkg");
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  const RunningMessages running(messages.get());
  ConsolidateProjectClass packing;
  ASSERT_OK(packing.ConsolidateFolder(sources.wstring().c_str(), false, package.wstring(), nullptr, false,
                                      false, L"", nullptr, nullptr));
  EXPECT_EQ(codesOf(messages.get()), "1091 1091") << "the layer in both files";
  EXPECT_EQ(filesWith(package, folder.path().string()), "");
  const std::string shown = mapContentElsewhere((moved() / "town.mxd").wstring());
  EXPECT_NE(shown.find("layer Countries"), std::string::npos) << shown;
  // Cairo comes from the joined table, so the join of the remaining layer was carried over too.
  EXPECT_NE(shown.find("Cairo"), std::string::npos) << shown;
}

// Drawings are told by how they begin, as all pictures are. What is none is found where it came with its folder.
TEST_P(PackedMaps, BringTheDrawingsOfTheirPage) {
  // The first entry puts a byte order mark, a declaration, a comment with a tag in it and a
  // document type with a nested bracket before its svg element. The last two mention svg but begin
  // otherwise: one has html as its root, the other is plain text.
  const std::pair<const char*, const char*> files[] = {
      {"logo.svg",
       "\xEF\xBB\xBF<?xml version='1.0'?>\n<!-- <p> -->\n<!DOCTYPE svg [<!ENTITY a 'b'>]>\n<svg/>"},
      {"plain.svg", "<svg xmlns='http://www.w3.org/2000/svg'/>"},
      {"logo.eps", "%!PS-Adobe-3.0 EPSF-3.0\n"},
      {"logo.pdf", "%PDF-1.7\n"},
      {"page.svg", "<html><svg/></html>"},
      {"notes.txt", "how <svg> is written"}};
  // The document gets a folder of its own, since writeMap() puts logo.png and private.txt one
  // level higher. The second part of the test packs just this folder.
  fs::create_directory(sources / "town");
  map_ = sources / "town/town.mxd";
  writeMap({});
  // writeMap() keeps its document to itself, so the file is opened again to add more pictures to
  // the same page.
  const auto document = create<IMapDocument>(CLSID_MapDocument);
  ComPtr<IUnknown> page;
  ASSERT_OK(document->Open(map_.wstring().c_str(), L""));
  ASSERT_OK(document->get_PageLayout(page.out()));
  for (const auto& [name, text] : files) {
    std::ofstream(sources / "town" / name) << text;
    const auto picture = create<IPictureElement>(CLSID_PictureElement);
    ASSERT_OK(picture->put_FilePath((sources / "town" / name).wstring().c_str()));
    ASSERT_OK(query<IElementContainerEdit>(page)->AddElement(query<IPageElement>(picture).get()));
  }
  ASSERT_OK(document->Save(VARIANT_TRUE, VARIANT_FALSE));
  // Opens a copy and lists, in the order of the page, those pictures whose file exists where the
  // copy says it is. A picture that was not brought is simply absent from the list.
  const auto found = [&](const fs::path& copy) {
    const auto packed = create<IMapDocument>(CLSID_MapDocument);
    std::string all;
    EXPECT_OK(packed->Open(copy.wstring().c_str(), L""));
    consolidation::eachPicture(*packed, [&](const String& path) {
      if (fs::exists(narrow(path.view()))) all += fs::path(narrow(path.view())).filename().string() + " ";
      return String();
    });
    return all;
  };
  ASSERT_OK(packMap());
  // page.svg is missing in spite of its extension, as are the two text files. The pictures of
  // writeMap() come first because they were put on the page first.
  EXPECT_EQ(found(package / "v105/town.mxd"), "logo.png logo.svg plain.svg logo.eps logo.pdf ");
  fs::remove_all(package), fs::create_directory(package);
  ConsolidateProjectClass packing;
  ASSERT_OK(packing.ConsolidateFolder((sources / "town").wstring().c_str(), false, package.wstring(), nullptr,
                                      false, false, L"", nullptr, nullptr));
  // With the folder, page.svg and notes.txt come along as ordinary files of it. private.txt lies
  // above the folder and stays out, while logo.png from the same place is fetched as a picture.
  EXPECT_EQ(found(package / "town.mxd"), "logo.png logo.svg plain.svg logo.eps logo.pdf page.svg notes.txt ");
}

TEST_P(PackedMaps, LayersAreFilesThatShowTheSame) {
  const auto layers = create<IArray>(CLSID_Array);
  for (const auto& layer : {joinedLayer(), countryLayer()}) ASSERT_OK(layers->Add(layer.get()));
  // Characters that do not suit a file name are replaced by underscores, which gives "a_b_c". The
  // number before it is the place of the layer in the list, here 0001.
  elementAt<ILayer>(layers.get(), 1)->put_Name(L"a.b/c");
  ASSERT_OK(saveLayerFile(elementAt<ILayer>(layers.get(), 0).get(), folder.file(L"group.lyr").c_str()));
  const std::string before = mapContent(folder.file(L"group.lyr"));
  std::ofstream(folder.path() / "group.lyr.xml") << "<metadata/>";
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  // The third entry is a value that names its layer file without a folder, so the current
  // workspace has to say where "group.lyr" is.
  ASSERT_OK(utilities->put_CurrentWorkspace(folder.path().wstring().c_str()));
  ASSERT_OK(layers->Add(valueOf(L"GPGroupLayer", L"group.lyr").get()));
  ConsolidateProjectClass packing;
  EXPECT_OK(packing.ConsolidateLayers(layers.get(), true, true, package.wstring().c_str(), nullptr, false,
                                      false, false, false, L"", false, nullptr, nullptr));
  ASSERT_OK(utilities->put_CurrentWorkspace(L""));
  // The layers are released before moved() deletes the data that they have open.
  layers->RemoveAll();
  const fs::path there = moved();
  EXPECT_EQ(mapContentElsewhere((there / "v105" / "0000Group.lyr").wstring()), before);
  EXPECT_TRUE(fs::exists(there / "v105" / "0001a_b_c.lyr"));
  // The third entry came from a layer file, and the metadata beside that file follows it under the
  // new name.
  EXPECT_TRUE(fs::exists(there / "v105" / "0002Group.lyr.xml")) << "what the file tells of itself";
}

TEST_P(PackedMaps, LayersAreArchivesThatShowTheSame) {
  const auto layers = create<IArray>(CLSID_Array);
  ASSERT_OK(layers->Add(joinedLayer().get()));
  // Written to a file just so that mapContent() can describe the layer before it is packed.
  ASSERT_OK(saveLayerFile(elementAt<ILayer>(layers.get(), 0).get(), folder.file(L"group.lyr").c_str()));
  const std::string before = mapContent(folder.file(L"group.lyr"));
  EXPECT_NE(before.find("note 3"), std::string::npos) << before;
  ASSERT_OK(create<ILayerPackager>(CLSID_LayerPackager)
                ->Package(layers.get(), (package / "group.lpk").wstring().c_str(), nullptr, nullptr));
  layers->RemoveAll();
  const fs::path there = moved();
  // The archive is unpacked after the sources are gone, and next to itself, so its files lie
  // directly in the moved folder.
  answerOf("cd " + there.string() + " && unzip -q group.lpk");
  EXPECT_EQ(filesWith(there, folder.path().string()), "");
  // The layer file has no number before its name here, unlike those of ConsolidateLayers() in the
  // test above.
  EXPECT_EQ(mapContentElsewhere((there / "v105" / "Group.lyr").wstring()), before);
}

TEST_P(PackedMaps, RefuseLayersWithoutData) {
  const auto layers = create<IArray>(CLSID_Array);
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  const RunningMessages running(messages.get());
  {
    // All layers live in this block, so that nothing holds the file when it is deleted. The clone
    // gives a second layer on the same data, one level down in a group.
    const auto layer = countryLayer(), group = query<ILayer>(create<IGroupLayer>(CLSID_GroupLayer));
    const auto other = query<ILayer>(cloneOf(query<IClone>(layer)));
    ASSERT_OK(other->put_Name(L"Others"));
    ASSERT_OK(query<IGroupLayer>(group)->Add(other.get()));
    writeMap({layer, group});
    ASSERT_OK(saveLayerFile(layer.get(), folder.file(L"lost.lyr").c_str()));
  }
  fs::remove(sources / "africa.gpkg");
  ComPtr<ILayer> lost;
  // A layer file opens even though its data is missing. The loss has to be noticed when the layer
  // is packed.
  ASSERT_OK(openLayerFile(folder.file(L"lost.lyr").c_str(), lost.out()));
  ASSERT_OK(layers->Add(lost.get()));
  ConsolidateProjectClass packing;
  EXPECT_LT(packing.ConsolidateLayers(layers.get(), true, true, package.wstring().c_str(), nullptr, false,
                                      false, false, false, L"", false, nullptr, nullptr),
            0);
  EXPECT_EQ(codesOf(messages.get()), "1184");
  EXPECT_NE(textOf(messages.get(), 0).find("Countries"), std::string::npos);
  // In this map no layer has its data left, so the packing fails, unlike in the service above
  // where others remained.
  EXPECT_LT(packMap(), 0);
  // The messages add up over both calls: the first is from the single layer, the other two from
  // the map. The one at 2 names the layer within the group, so the search does not end at the
  // first loss.
  EXPECT_EQ(codesOf(messages.get()), "1184 1184 1184");
  EXPECT_NE(textOf(messages.get(), 2).find("Others"), std::string::npos) << "all that the map has lost";
  // Neither failed call leaves anything behind in the target folder.
  EXPECT_TRUE(fs::is_empty(package));
}

}  // namespace
}  // namespace qiro::test
