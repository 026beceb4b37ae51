// Definitions of map services: what they connect to, as texts, and where these lead in a package.
#include "src/consolidation/maps/serviceconnections.h"

#include <filesystem>
#include <fstream>

#include "platform/carto/dataconnection.h"
#include "platform/carto/joins.h"
#include "platform/carto/publish.h"
#include "platform/carto/servicedefinition.h"
#include "src/consolidation/maps/documents.h"
#include "src/consolidation/takeninhand.h"
#include "tests/consolidation/packing.h"
#include "tests/support/mapcontent.h"

namespace qiro::test {
namespace {

using namespace consolidation;

// Writes a definition of a map service with a joined and related layer in a group and a standalone
// table, then reads, changes, packs and damages its connections. SetUp builds the map and saves it
// to the file that each test but the last starts from. connectionsIn turns the connections into
// lines of text and allIn gives the same lines for a database at a chosen place, so a package is
// checked by comparing the two. The last test needs no definition: it turns connections into names
// and back.
class ServiceConnections : public Packing {
 protected:
  void SetUp() override {
    Packing::SetUp();
    const auto points = createPoints(L"points", 3), notes = createPoints(L"notes", 3);
    const auto document = create<IMapDocument>(CLSID_MapDocument);
    const auto writer = create<IMapServiceDefinitionWriter>(CLSID_MapServiceDefinitionWriter);
    const auto table = create<IStandaloneTable>(CLSID_StandaloneTable);
    const auto group = create<IGroupLayer>(CLSID_GroupLayer);
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    ComPtr<IMap> map;
    ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(points).get()));
    ASSERT_OK(query<IRelateEdit>(layer)->AddRelationshipClass(related(points, notes).get()));
    // The join has notes as origin, the relate above has it as destination; in both cases the
    // connection read back is the one to notes, the table that isn't the layer's own.
    ASSERT_OK(query<IJoinHost>(layer)->AddJoin(related(notes, points).get(), qiroLeftOuterJoin));
    // The group is why the layer's id is "0/0", the first item in the first layer, and not "0".
    ASSERT_OK(group->Add(query<ILayer>(layer).get()));
    ASSERT_OK(table->putref_Table(notes.get()));
    ASSERT_OK(document->New(folder.file(L"town.mxd").c_str()));
    ASSERT_OK(document->get_Map(0, map.out()));
    ASSERT_OK(map->AddLayer(query<ILayer>(group).get()));
    ASSERT_OK(query<IStandaloneTableCollection>(map)->Add(table.get()));
    ASSERT_OK(writer->putref_Document(document.get()));
    ASSERT_OK(writer->SaveAsMSD(service.c_str(), VARIANT_TRUE, VARIANT_FALSE));
  }
  static ComPtr<IRelationshipClass> related(const ComPtr<ITable>& origin, const ComPtr<ITable>& destination) {
    ComPtr<IRelationshipClass> made;
    EXPECT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                  ->OpenRelationshipClass(L"r", query<IObjectClass>(origin).get(), L"NUM",
                                          query<IObjectClass>(destination).get(), L"NUM", L"", L"",
                                          qiroRelCardinalityOneToMany, made.out()));
    return made;
  }
  static ComPtr<IMapServiceDefinition> opened(const std::wstring& file) {
    const auto definition = create<IMapServiceDefinition>(CLSID_MapServiceDefinition);
    // Anything but S_OK gives null, S_FALSE too, which the test of damaged files counts as
    // refused.
    return definition->Open(file.c_str()) == S_OK ? definition : nullptr;
  }
  // "item list: kind workspace dataset", a line for each connection.
  static std::string connectionsIn(IMapServiceDefinition& definition) {
    ComPtr<IStringArray> layers, tables;
    std::string all;
    // A definition whose ids can't be read gives an empty text instead of a failed test, since
    // damaged files come through here as well.
    if (FAILED(definition.get_LayerIds(0, layers.out())) || FAILED(definition.get_TableIds(0, tables.out())))
      return all;
    for (const StringArray& items : {StringArray(layers.get()), StringArray(tables.get())}) {
      for (const String& item : items) {
        for (const auto list : {qiroConnectionsToData, qiroConnectionsOfJoins, qiroConnectionsOfRelates}) {
          ComPtr<IStringArray> workspaces, datasets, kinds;
          // Likewise a list that can't be read is left out and the others still follow.
          if (FAILED(
                  definition.get_Connections(0, item, list, workspaces.out(), datasets.out(), kinds.out())))
            continue;
          // The three lists run side by side: entry i of each together makes one connection.
          const StringArray places(workspaces.get()), names(datasets.get()), types(kinds.get());
          for (int i = 0; i < places.GetCount(); ++i)
            all += narrow(item.view()) + " " + std::to_string(list) + ": " + narrow(types[i].view()) + " " +
                   narrow(places[i].view()) + " " + narrow(names[i].view()) + "\n";
        }
      }
    }
    return all;
  }
  // Replaces the data connections of the standalone table by a single one; what the definition
  // answers is handed on, because refusals are tested too.
  static HRESULT connectTable(IMapServiceDefinition& definition, const std::wstring& place,
                              const wchar_t* dataset, const wchar_t* kind) {
    ComPtr<IStringArray> workspaces, datasets, kinds;
    StringArray{place}.copyTo(workspaces.out());
    StringArray{dataset}.copyTo(datasets.out());
    StringArray{kind}.copyTo(kinds.out());
    return query<IMapServiceDefinitionEdit>(&definition)
        ->put_Connections(0, L"table 0", qiroConnectionsToData, workspaces.get(), datasets.get(),
                          kinds.get());
  }
  // The number after the id is the list: 0 for data, 1 for joins, 2 for relates. With city.gdb,
  // the line "0/0 1: File Geodatabase DATABASE=.../city.gdb notes" is the join.
  static std::string allIn(const std::filesystem::path& database) {
    const std::string place = "File Geodatabase DATABASE=" + database.string();
    return "0/0 0: " + place + " points\n0/0 1: " + place + " notes\n0/0 2: " + place +
           " notes\ntable 0 0: " + place + " notes\n";
  }

  // The folder belongs to a base class and so exists before this member is initialized.
  const std::wstring service = folder.file(L"town.msd");
};

TEST_F(ServiceConnections, AreReadAndChanged) {
  const auto definition = opened(service);
  ASSERT_TRUE(definition);
  EXPECT_EQ(connectionsIn(*definition), allIn(folder.path() / "city.gdb"));

  const auto put = [&](const std::wstring& place, const wchar_t* dataset, const wchar_t* kind) {
    return connectTable(*definition, place, dataset, kind);
  };
  // The first names data that isn't there, the second a kind that isn't known. Both are refused,
  // and the comparison after them shows that nothing was changed halfway.
  EXPECT_TRUE(FAILED(put(path(), L"missing", L"File Geodatabase")));
  EXPECT_TRUE(FAILED(put(path(), L"points", L"Paper")));
  EXPECT_EQ(connectionsIn(*definition), allIn(folder.path() / "city.gdb"));
  // The bare path, "POINTS" and the kind in small letters are accepted and come back as "File
  // Geodatabase DATABASE=..." and "points", in the spelling the definition itself uses.
  EXPECT_OK(put(path(), L"POINTS", L"file geodatabase"));
  // Saved under another name and opened anew, so the check reads the file and not the object that
  // was just changed.
  EXPECT_OK(definition->SaveAs(folder.file(L"other.msd").c_str(), VARIANT_TRUE));
  const std::string changed = connectionsIn(*opened(folder.file(L"other.msd")));
  EXPECT_NE(changed.find("table 0 0: File Geodatabase DATABASE=" + narrow(path()) + " points"),
            std::string::npos)
      << changed;
}

TEST_F(ServiceConnections, LeadToCopiesInAPackage) {
  // Taken before packing and compared at the end: the connections may lead elsewhere, but the
  // content of the map has to stay the same.
  const std::string before = mapContent(service);
  ASSERT_OK(consolidation::makePackage(packageRun, {package.wstring()}, {}, [&] {
    const auto document = create<IMapDocument>(CLSID_MapDocument);
    check(document->Open(service.c_str(), L""));
    // Changes the connections in the open document, which is then saved into the package; before
    // the save, the copy would still lead to the old place.
    packConnections(packageRun, *document);
    check(document->SaveAs((package / "town.msd").wstring().c_str(), VARIANT_TRUE, VARIANT_FALSE));
  }));
  EXPECT_EQ(connectionsIn(*opened((package / "town.msd").wstring())), allIn(package / "v105" / "city.gdb"));
  EXPECT_EQ(mapContent((package / "town.msd").wstring()), before);
}

// Whoever made the definition may have meant its reader's files.
TEST_F(ServiceConnections, BringNoKeys) {
  const std::filesystem::path keys = folder.path() / ".keys";
  std::filesystem::create_directory(keys);
  std::ofstream(keys / "mine.txt") << "a,b\nsecret,1\n";
  const auto definition = opened(service);
  // Turns the table to a text file in a folder named ".keys", while the layer keeps its points.
  ASSERT_OK(connectTable(*definition, keys.wstring(), L"mine.txt", L"De-limited Text File"));
  ASSERT_OK(definition->Save(VARIANT_TRUE));
  ASSERT_OK(consolidation::makePackage(packageRun, {package.wstring()}, {}, [&] {
    // Stands for the whole of the packing below, and marks that what is packed was named by this
    // definition and not by the user.
    const WithinDocument here(packageRun, service);
    packMapDocument(packageRun, service);
  }));
  // The points show that packing did its work, so the missing text below isn't the result of an
  // empty package.
  EXPECT_TRUE(holds("points"));
  EXPECT_FALSE(holds("secret"));
}

// Whatever a damaged or foreign file holds, it answers or is refused.
TEST_F(ServiceConnections, OfDamagedDefinitionsAreReadOrRefused) {
  std::string whole;
  ASSERT_TRUE(readFile(service, whole));
  int different = 0;
  const std::string all = connectionsIn(*opened(service));
  // At most 300 places, however large the file: 30000 bytes give steps of 101 and 298 places,
  // while below 300 bytes each one is tried.
  for (std::size_t at = 0; at < whole.size(); at += 1 + whole.size() / 300) {
    std::string damaged = whole;
    // XOR with a value other than 0 changes the byte in every case; the cast is needed because the
    // operator works on int.
    damaged[at] = static_cast<char>(damaged[at] ^ 0x41);
    ASSERT_TRUE(writeFileWhole(folder.file(L"damaged.msd"), damaged));
    const auto definition = opened(folder.file(L"damaged.msd"));
    // A refused file counts as different, and is asked first because there is no object to read
    // from then.
    different += !definition || connectionsIn(*definition) != all ? 1 : 0;
  }
  // The loop passes by coming through without a crash. At least one change must show, or the
  // damage never reached anything that is read.
  EXPECT_GT(different, 0);
}

TEST_F(ServiceConnections, DescribeDataInWords) {
  ComPtr<IFeatureDataset> transport;
  ComPtr<IName> name;
  ASSERT_OK(features->CreateFeatureDataset(L"transport", spatialReferenceOf(4326).get(), transport.out()));
  ASSERT_OK(transport->CreateFeatureClass(
      L"roads",
      makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPolyline)}).get(), nullptr,
      nullptr, qiroFTSimple, L"Shape", L"", ComPtr<IFeatureClass>().out()));
  const std::wstring cells = folder.file(L"relief.tif");
  std::filesystem::copy_file(sampleData("elevation.tif"), cells);
  // The keyword is written small in one and large in the other, and a case below has the path
  // alone; all three forms have to be understood.
  const String here = L"database=" + folder.path().wstring(), database = L"DATABASE=" + path();
  const struct {
    DataConnection connection;
    // E_FAIL is for a known kind whose data isn't found there, such as the raster asked for as a
    // shapefile. S_FALSE is for a kind that isn't known, which includes an empty one and one with
    // a leading blank.
    HRESULT found;
    // What the way back must tell. "roads" is found without its feature dataset, yet the answer
    // names "transport"; asked for in "water", it isn't found.
    const wchar_t* featureDataset = L"";
  } cases[] = {
      {{database, L"Points", L"FILE geodatabase", L""}, S_OK},
      {{path(), L"points", L"File Geodatabase", L""}, S_OK},
      {{database, L"roads", L"File Geodatabase", L""}, S_OK, L"transport"},
      {{database, L"roads", L"File Geodatabase", L"TRANSPORT"}, S_OK, L"transport"},
      {{database, L"roads", L"File Geodatabase", L"water"}, E_FAIL},
      {{here, L"relief.tif", L"Raster", L""}, S_OK},
      {{here, L"relief.tif", L"Shape File", L""}, E_FAIL},
      {{database, L"points", L" File Geodatabase", L""}, S_FALSE},
      {{database, L"points", L"", L""}, S_FALSE},
  };
  for (const auto& one : cases) {
    // Emptied for each case, or a name left from the one before would pass for an answer of a
    // failed call.
    name.reset();
    EXPECT_EQ(nameOfConnection(one.connection, name.out()), one.found) << narrow(one.connection.kind.view());
    EXPECT_EQ(name != nullptr, one.found == S_OK);
    if (!name) continue;
    const DataConnection back = connectionTo(name.get());
    // Compared without case, since the cases write "Points" and "FILE geodatabase". The feature
    // dataset below is compared exactly: "TRANSPORT" has to come back as "transport", as it was
    // created.
    EXPECT_EQ(back.dataset.CompareNoCase(one.connection.dataset), 0);
    EXPECT_EQ(back.kind.CompareNoCase(one.connection.kind), 0);
    EXPECT_EQ(back.featureDataset, one.featureDataset);
  }
}

}  // namespace
}  // namespace qiro::test
