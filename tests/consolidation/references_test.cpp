// Whatever refers to packed data by names, values or ids finds there what it found before: each layer of one
// map refers in another way, and each way of packing changes other things.
#include <fstream>
#include <map>
#include <set>
#include <sstream>
#include <utility>

#include "framework/messages/runningmessages.h"
#include "platform/carto/joins.h"
#include "platform/carto/layer.h"
#include "platform/carto/map.h"
#include "platform/carto/renderer.h"
#include "platform/com/propertyset.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/name.h"
#include "platform/geodatabase/selection.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/utilities.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "tests/support/geodatabase.h"
#include "tests/support/mapcontent.h"
#include "tests/support/messages.h"
#include "tests/support/rasters.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

// The classes and labels of each layer, in an order of their own: ids and the order of rows may differ.
std::map<std::string, std::string> shownBy(const std::string& content) {
  // A multiset sorts the lines and keeps equal ones, so two rows with the same label still count
  // as two.
  std::map<std::string, std::multiset<std::string>> lines;
  std::string line, layer;
  for (std::istringstream in(content); std::getline(in, line);) {
    if (line.starts_with(" layer ")) {
      layer = line.substr(7);
      lines[layer];
      continue;
    }
    if (layer.empty()) continue;
    // Only what follows the last " | " is compared: of "a | b | c" that is "c". A line without
    // this mark is kept whole.
    const std::size_t last = line.rfind(" | ");
    lines[layer].insert(last == line.npos ? line : line.substr(last + 3));
  }
  std::map<std::string, std::string> result;
  // A layer without lines gets no entry in the result, so the number of entries is the number of
  // layers that showed something.
  for (const auto& [name, all] : lines)
    for (const std::string& each : all) result[name] += each + "\n";
  return result;
}

// Checks that a packed map shows the same labels as the map it was made from. SetUp writes three
// small tables into a GeoPackage; a test then builds layers, which gather in a shared list, and
// writeMap saves them as a map document and empties the list. So labels and selections have to be
// set before writeMap, and pack, which reads the saved document, comes after it. The packed map is
// read while the sources are moved away, and its text is compared with that of the first map.
class References : public ::testing::Test {
 protected:
  void SetUp() override {
    fs::create_directories(sources);
    fs::create_directory(package);
    // The names are chosen to collide when they are changed: "Owner Name" and "Owner_Name" become
    // one if blanks turn into underscores, and the two long names differ only in their last
    // character, so cutting them makes them equal. Others hold a hyphen or a dot, which have to be
    // quoted in SQL.
    std::ofstream lots(sources / "lots.csv"), iris(sources / "iris.csv"), places(sources / "places.csv");
    lots << "geom,NUM,Owner Name,Owner_Name,POP-2020,measured_value_of_the_parcels_1,"
            "measured_value_of_the_parcels_2,UNUSED\n";
    iris << "KEY,Sepal.Length,Petal.Length,PARENT\n";
    places << "Lon E,Lat N,Word\n";
    for (int i = 1; i <= 12; ++i) {
      lots << "POINT(" << (i * 5) % 12 << " " << i << ")," << i << ",o" << i % 3 << "," << i % 4 << ","
           << i * 10 << "," << i * 2 << "," << i * i << ",x\n";
      // KEY runs backwards, so matching rows by position instead of by key shows other values. NUM
      // 1 belongs to the last row of iris, with Petal.Length 12 and PARENT 6.
      iris << 13 - i << "," << i * 100 << "," << i << "," << i / 2 << "\n";
      places << i << ".5," << i << ".25,w" << i << "\n";
    }
    // Closing writes out what the streams still buffer; ogr2ogr reads the files right after this.
    lots.close(), iris.close(), places.close();
    const std::string to = " -f GPKG '" + (sources / "town.gpkg").string() + "' -oo AUTODETECT_TYPE=YES ";
    // The first call creates the GeoPackage and the other two add to it with -update, so their
    // order matters. Only lots gets shapes, from its "geom" column; places keeps its coordinates
    // as plain numbers.
    run("cd '" + sources.string() + "' && ogr2ogr" + to +
        "lots.csv -oo GEOM_POSSIBLE_NAMES=geom -oo KEEP_GEOM_COLUMNS=NO -a_srs EPSG:4326 && ogr2ogr -update" +
        to + "iris.csv && ogr2ogr -update" + to + "places.csv");
  }

  static ComPtr<IFeatureWorkspace> opened(REFCLSID kind, const fs::path& path) {
    ComPtr<IWorkspace> workspace;
    EXPECT_OK(create<IWorkspaceFactory>(kind)->OpenFromFile(path.wstring().c_str(), 0, workspace.out()));
    return query<IFeatureWorkspace>(workspace);
  }
  static ComPtr<ITable> table(const ComPtr<IFeatureWorkspace>& workspace, const wchar_t* name) {
    ComPtr<ITable> result;
    EXPECT_OK(workspace->OpenTable(name, result.out()));
    return result;
  }
  static ComPtr<IRelationshipClass> related(const ComPtr<ITable>& origin, const wchar_t* originKey,
                                            const ComPtr<ITable>& destination,
                                            const wchar_t* destinationKey) {
    ComPtr<IRelationshipClass> result;
    EXPECT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                  ->OpenRelationshipClass(L"r", query<IObjectClass>(origin).get(), originKey,
                                          query<IObjectClass>(destination).get(), destinationKey, L"", L"",
                                          qiroRelCardinalityOneToMany, result.out()));
    return result;
  }

  ComPtr<ILayer> layer(const wchar_t* name, const ComPtr<ITable>& data, const wchar_t* definition = L"") {
    const auto made = create<IFeatureLayer>(CLSID_FeatureLayer);
    EXPECT_OK(query<ILayer>(made)->put_Name(name));
    EXPECT_OK(made->putref_FeatureClass(query<IFeatureClass>(data).get()));
    EXPECT_OK(query<ILayerDefinition>(made)->put_DefinitionExpression(definition));
    layers.push_back(query<ILayer>(made));
    return layers.back();
  }
  static ComPtr<ITable> shown(const ComPtr<ILayer>& layer) {
    ComPtr<ITable> result;
    EXPECT_OK(query<IDisplayTable>(layer)->get_DisplayTable(result.out()));
    return result;
  }
  static void join(const ComPtr<ILayer>& layer, const ComPtr<ITable>& partner, const wchar_t* key,
                   const wchar_t* own) {
    // The partner is the origin and the layer's display table the destination. Since that table
    // already has the fields of earlier joins, a later join can take one of them as its key, such
    // as "iris.PARENT".
    EXPECT_OK(
        query<IJoinHost>(layer)->AddJoin(related(partner, key, shown(layer), own).get(), qiroLeftOuterJoin));
  }
  static void select(const ComPtr<ILayer>& layer, const wchar_t* clause, bool defines) {
    ComPtr<ISelectionSet> rows;
    EXPECT_OK(shown(layer)->Select(where(clause).get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal,
                                   nullptr, rows.out()));
    // The same selected rows become either part of what the layer consists of or just its current
    // selection, which leaves the other rows in the layer.
    EXPECT_OK(defines ? query<ILayerDefinition>(layer)->putref_DefinitionSelectionSet(rows.get())
                      : query<ILayerSelection>(layer)->putref_SelectionSet(rows.get()));
  }
  // A label with all values but those of ids and shapes, which may change.
  static void showFields(const ComPtr<ILayer>& layer, bool withUnused) {
    ComPtr<IFields> fields;
    std::int32_t count = 0;
    std::wstring text;
    EXPECT_OK(shown(layer)->get_Fields(fields.out()));
    EXPECT_OK(fields->get_FieldCount(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IField> field;
      BString name;
      auto type = qiroFieldTypeString;
      fields->get_Field(i, field.out()), field->get_Name(name.out()), field->get_Type(&type);
      const std::wstring own(name.view());
      const bool isId = own.ends_with(L"fid") || own.ends_with(L"FID") || own.ends_with(L"OID");
      // The ends of names are compared because a join puts the table before the field, as in
      // "lots.fid". A label that names UNUSED would make it a field in use, so it is left out
      // where a way of packing may delete fields.
      if (isId || type == qiroFieldTypeGeometry || (!withUnused && own.ends_with(L"UNUSED"))) continue;
      text += (text.empty() ? L"[" : L" & \"/\" & [") + own + L"]";
    }
    const auto label = create<ILabelExpression>(CLSID_LabelClass);
    EXPECT_OK(label->put_Expression(text.c_str()));
    // The label classes that the layer has are removed first, so each row is labelled by this
    // expression alone.
    EXPECT_OK(query<ILabelClassCollectionEdit>(layer)->RemoveLabelClasses());
    EXPECT_OK(query<ILabelClassCollectionEdit>(layer)->AddLabelClass(query<ILabelClass>(label).get()));
  }

  ComPtr<ILayer> pointsOfTable(const ComPtr<ITable>& rows, const wchar_t* x = L"Lon E",
                               const wchar_t* y = L"Lat N") {
    const auto points = create<IXYEventSourceName>(CLSID_XYEventSourceName);
    const auto fields = create<IPropertySet>(CLSID_PropertySet);
    ComPtr<IName> name;
    ComPtr<IUnknown> made;
    EXPECT_OK(query<IDataset>(rows)->get_FullName(name.out()));
    EXPECT_OK(fields->SetProperty(L"XField", Variant(x)));
    EXPECT_OK(fields->SetProperty(L"YField", Variant(y)));
    EXPECT_OK(points->putref_EventTableName(name.get()));
    EXPECT_OK(points->putref_EventProperties(fields.get()));
    EXPECT_OK(query<IName>(points)->Open(made.out()));
    // The definition names "Lon E" even when the caller swaps the coordinates, so it leaves the
    // same rows either way: those from 3.5 on.
    return layer(L"points of a table", query<ITable>(made), L"\"Lon E\" > 3");
  }

  // One layer for each way to refer to rows, fields and tables.
  void makeLayers() {
    const auto town = opened(CLSID_SqliteWorkspaceFactory, sources / "town.gpkg");
    const auto lots = table(town, L"lots"), iris = table(town, L"iris");
    // Leaves NUM 1 and 7: 'o1' gives 1, 4, 7 and 10, Owner_Name is 0 for 4, and POP-2020 is 100
    // for 10. If the two owner fields were mixed up, no row would fit.
    layer(L"definition", lots, L"\"Owner Name\" = 'o1' AND Owner_Name > 0 AND \"POP-2020\" < 100");
    layer(L"query", lots, L"NUM IN (SELECT \"KEY\" FROM iris WHERE \"Petal.Length\" > 4)");
    // Owner_Name runs from 0 to 3. KEY 1 has PARENT 6 and drops out, there is no KEY 0, and so the
    // rows with 2 or 3 remain: NUM 2, 3, 6, 7, 10 and 11. The name of the outer table inside the
    // subquery has to follow the packed table as well.
    layer(L"query with a field from outside", lots,
          L"EXISTS (SELECT i.\"KEY\" FROM iris AS i WHERE i.\"KEY\" = lots.\"Owner_Name\" AND i.PARENT < 6)");
    // The greatest value is 120, so only NUM 12 is shown. If packing left out that row, the
    // maximum would change and another row would appear.
    layer(L"query of its own table", lots, L"\"POP-2020\" = (SELECT max(\"POP-2020\") FROM lots)");
    layer(L"condition on ids", lots, L"fid > 4 AND fid < 9");
    select(layer(L"selected", lots), L"NUM > 7", false);
    // The expression and the selected rows work together: NUM 8, 10, 11 and 12 remain.
    select(layer(L"defined by a selection", lots, L"NUM <> 9"), L"NUM > 7", true);

    const auto values = create<IUniqueValueRenderer>(CLSID_UniqueValueRenderer);
    // Values are matched as joined text in the order of the fields. NUM 10 gives "2, o1" and NUM 1
    // gives "1, o1"; with the fields exchanged neither would match.
    EXPECT_OK(query<IUniqueValueFields>(values)->put_Field(0, L"Owner_Name"));
    EXPECT_OK(query<IUniqueValueFields>(values)->put_Field(1, L"Owner Name"));
    EXPECT_OK(values->AddValue(L"2, o1", L"", nullptr));
    EXPECT_OK(values->AddValue(L"1, o1", L"", nullptr));
    EXPECT_OK(query<IGeoFeatureLayer>(layer(L"values", lots))
                  ->putref_Renderer(query<IFeatureRenderer>(values).get()));
    const auto breaks = create<IClassBreaksRenderer>(CLSID_ClassBreaksRenderer);
    EXPECT_OK(query<IClassBreaksFields>(breaks)->put_Field(L"measured_value_of_the_parcels_2"));
    // The quotient is NUM * NUM / (NUM * 2), which is half of NUM. NUM 4 lies on the first break
    // and NUM 10 on the second, while 11 and 12 exceed both.
    EXPECT_OK(query<INormalizationField>(breaks)->put_NormalizationField(L"measured_value_of_the_parcels_1"));
    EXPECT_OK(breaks->put_BreakCount(2));
    EXPECT_OK(breaks->put_Break(0, 2));
    EXPECT_OK(breaks->put_Break(1, 5));
    EXPECT_OK(query<IGeoFeatureLayer>(layer(L"shares", lots))
                  ->putref_Renderer(query<IFeatureRenderer>(breaks).get()));

    join(layer(L"join", lots, L"\"iris\".\"Petal.Length\" > 3"), iris, L"KEY", L"NUM");
    const auto twice = layer(L"one table twice", lots);
    // The second join starts from a field of the first. NUM 1 finds KEY 1 with PARENT 6, and that
    // finds KEY 6 with Petal.Length 7. NUM 12 has PARENT 0, which no KEY matches, but the outer
    // join keeps its row.
    join(twice, iris, L"KEY", L"NUM"), join(twice, iris, L"KEY", L"iris.PARENT");
    join(layer(L"with itself", lots), lots, L"NUM", L"Owner_Name");
    EXPECT_OK(query<IRelateEdit>(layer(L"relate", lots))
                  ->AddRelationshipClass(related(lots, L"NUM", iris, L"KEY").get()));
    ComPtr<ITable> joined;
    // Here the join is the layer's data itself and not something added to the layer, so the names
    // of both tables are part of the source that has to be found again.
    EXPECT_OK(
        joinTables(lots.get(), related(iris, L"KEY", lots, L"NUM").get(), qiroLeftOuterJoin, joined.out()));
    layer(L"on a join", joined, L"\"lots\".\"POP-2020\" > 50");
    pointsOfTable(table(town, L"places"));
  }

  void writeMap() {
    const auto document = create<IMapDocument>(CLSID_MapDocument);
    ComPtr<IMap> map;
    ASSERT_OK(document->New(document_.wstring().c_str()));
    ASSERT_OK(document->get_Map(0, map.out()));
    for (const auto& each : layers) ASSERT_OK(map->AddLayer(each.get()));
    ASSERT_OK(document->Save(VARIANT_TRUE, VARIANT_FALSE));
    // The layers hold the source tables open. They are let go here, before the folder of the
    // sources is moved.
    layers.clear();
  }
  HRESULT pack(bool converts, IEnvelope* extent, const wchar_t* options) {
    ConsolidateProjectClass packing;
    return packing.ConsolidateMap(document_.wstring().c_str(), converts, true, package.wstring().c_str(),
                                  extent, false, false, false, false, false, false, false, options, nullptr,
                                  nullptr, nullptr);
  }
  static ComPtr<IEnvelope> southOf(double y) {
    const auto extent = create<IEnvelope>(CLSID_Envelope);
    EXPECT_OK(extent->PutCoords(-1, -1, 20, y));
    return extent;
  }
  std::map<std::string, std::string> shownElsewhere(const char* release) {
    // If the package still pointed to the sources, it would show the right rows and hide the
    // mistake. Afterwards the folder goes back to its place, because the next way of packing reads
    // it again.
    fs::rename(sources, folder.path() / "gone");
    const auto shown = shownBy(mapContentElsewhere((package / release / "town.mxd").wstring()));
    fs::rename(folder.path() / "gone", sources);
    return shown;
  }

  const TemporaryFolder folder;
  // The folder is declared first because the paths are made from it, and the layers last, so they
  // are released before the folder goes.
  const fs::path sources = folder.path() / "sources", package = folder.path() / "package",
                 document_ = folder.path() / "town.mxd";
  std::vector<ComPtr<ILayer>> layers;
};

TEST_F(References, FollowThePackedData) {
  makeLayers();
  for (const auto& each : layers) showFields(each, false);
  writeMap();
  const auto before = shownBy(mapContent(document_.wstring()));
  EXPECT_EQ(before.size(), 15U);
  // Two empty texts would be equal, too. So each layer has to show at least one quoted label
  // before packing, or the comparisons below would prove nothing.
  for (const auto& [name, text] : before)
    EXPECT_TRUE(text.find("'") != text.npos && text.find("no rows") == text.npos) << name << "\n" << text;

  const struct {
    const char* what;
    ComPtr<IEnvelope> extent;
    const wchar_t* options;
    const char* release;
  } ways[] = {{"converted", nullptr, L"", "v105"},
              {"within an extent", southOf(5), L"", "v105"},
              {"for devices", nullptr, L"olm:vectoronly:deletefields", "data"}};
  for (const auto& way : ways) {
    fs::remove_all(package), fs::create_directory(package);
    ASSERT_OK(pack(true, way.extent.get(), way.options)) << way.what;
    auto after = shownElsewhere(way.release);
    // Nobody else needs these: the extent cuts them.
    if (way.extent) {
      // The definition starts at 3.5 and the extent ends at y = 5, so only the rows 3 and 4 are
      // left. The exchange then puts the old text back, and the loop below can treat all layers
      // alike. The layers of lots have to stay whole even here, since other layers join or query
      // that table.
      EXPECT_EQ(std::exchange(after["points of a table"], before.at("points of a table")),
                "'3.5/3.25/w3' \n'4.5/4.25/w4' \n");
    }
    // A layer that got lost gives an empty text here, which differs from the old one.
    for (const auto& [name, text] : before) EXPECT_EQ(after[name], text) << way.what << ": " << name;
  }
}

// All three are called "places_events".
TEST_F(References, TellPointsOfOneTableApart) {
  run("cd '" + sources.string() + "' && ogr2ogr -f 'ESRI Shapefile' files town.gpkg places 2>/dev/null && " +
      "ogr2ogr -update town.gpkg town.gpkg lots -nln places_events");
  const auto town = opened(CLSID_SqliteWorkspaceFactory, sources / "town.gpkg");
  pointsOfTable(table(town, L"places"));
  // Same table, same name: only the exchanged coordinate fields tell this source from the one
  // before.
  pointsOfTable(table(town, L"places"), L"Lat N", L"Lon E");
  layer(L"a table", table(town, L"places_events"));
  pointsOfTable(table(opened(CLSID_ShapefileWorkspaceFactory, sources / "files"), L"places"));
  writeMap();
  const std::string before = mapContent(document_.wstring());
  // The second extent holds every point, the farthest being at 12.5, so nothing may be cut and the
  // same text is expected. What it tests is the way of packing that an extent brings with it.
  for (const auto& extent : {ComPtr<IEnvelope>(), southOf(50)}) {
    fs::remove_all(package), fs::create_directory(package);
    ASSERT_OK(pack(true, extent.get(), L""));
    fs::rename(sources, folder.path() / "gone");
    EXPECT_EQ(mapContentElsewhere((package / "v105/town.mxd").wstring()), before) << (extent ? "extent" : "");
    fs::rename(folder.path() / "gone", sources);
  }
}

// Files number their rows by their places: where somebody goes by the numbers, places of rows that are left
// out stay empty.
TEST_F(References, FindTheRowsOfShapefilesByTheirIds) {
  run("cd '" + sources.string() +
      "' && ogr2ogr lots.shp town.gpkg lots 2>/dev/null && "
      "ogr2ogr others.shp town.gpkg lots 2>/dev/null && ogr2ogr labelled.shp town.gpkg lots 2>/dev/null");
  const auto files = opened(CLSID_ShapefileWorkspaceFactory, sources);
  const auto lots = table(files, L"lots");
  // Shapefiles count from 0, so FID 5 is NUM 6 and this shows NUM 7 to 12. All of these lie within
  // the extent below, which cuts only NUM 1 to 4.
  layer(L"ids", lots, L"FID > 5");
  select(layer(L"defined", lots), L"NUM > 6 AND NUM < 9", true);
  layer(L"others", table(files, L"others"));
  for (const auto& each : layers) showFields(each, true);
  const auto label = create<ILabelExpression>(CLSID_LabelClass);
  ASSERT_OK(label->put_Expression(L"[FID]"));
  ASSERT_OK(query<ILabelClassCollectionEdit>(layer(L"labelled", table(files, L"labelled")))
                ->AddLabelClass(query<ILabelClass>(label).get()));
  writeMap();
  const auto before = shownBy(mapContent(document_.wstring()));
  const auto extent = create<IEnvelope>(CLSID_Envelope);
  ASSERT_OK(extent->PutCoords(-1, 4.5, 20, 20));
  ASSERT_OK(pack(false, extent.get(), L""));
  auto after = shownElsewhere("v105");
  EXPECT_EQ(after["ids"], before.at("ids"));
  EXPECT_EQ(after["defined"], before.at("defined"));
  // The rows NUM 5 to 12 keep their ids 4 to 11, though four rows before them are gone. They are
  // sorted as text, so '10' comes before '4'.
  EXPECT_EQ(after["labelled"], "'10' \n'11' \n'4' \n'5' \n'6' \n'7' \n'8' \n'9' \n");
  EXPECT_NE(before.at("defined").find("'7/"), std::string::npos) << before.at("defined");
  const auto countIn = [&](const char* file) {
    return run("ogrinfo -ro -q '" + (package / "commondata/sources").string() + "' " + file +
               " | grep -c OGRFeature");
  };
  EXPECT_EQ(countIn("lots"), "8\n");
  EXPECT_EQ(countIn("others"), "8\n");
  // An index file has 8 bytes for each record. Both files hold 8 shapes, but lots keeps 4 empty
  // places for the rows left out, and 4 * 8 = 32; nobody refers to the ids of others, so its rows
  // move up.
  EXPECT_EQ(fs::file_size(package / "commondata/sources/lots.shx") -
                fs::file_size(package / "commondata/sources/others.shx"),
            32U);
}

// The file of rows is a table of the map, too, whatever the extent leaves of the layer.
TEST_F(References, TablesOfShapefilesKeepTheirRows) {
  run("cd '" + sources.string() + "' && ogr2ogr lots.shp town.gpkg lots 2>/dev/null");
  const auto document = create<IMapDocument>(CLSID_MapDocument);
  ComPtr<IMap> map;
  ComPtr<ITable> rows;
  {
    ComPtr<IUnknown> opened;
    // The variable above hides the fixture's function of the same name, so the class has to be
    // named here.
    const auto files = References::opened(CLSID_ShapefileWorkspaceFactory, sources);
    layer(L"lots", table(files, L"lots"));
    writeMap();
    ASSERT_OK(create<IGPUtilities>(CLSID_GPUtilities)
                  ->OpenDatasetFromPath((sources / "lots.dbf").wstring().c_str(), opened.out()));
    rows = query<ITable>(opened);
  }
  const auto shows = create<IStandaloneTable>(CLSID_StandaloneTable);
  ASSERT_OK(shows->putref_Table(rows.get()));
  ASSERT_OK(document->Open(document_.wstring().c_str(), L""));
  ASSERT_OK(document->get_Map(0, map.out()));
  ASSERT_OK(query<IStandaloneTableCollection>(map)->Add(shows.get()));
  ASSERT_OK(document->Save(VARIANT_TRUE, VARIANT_FALSE));
  for (const bool converts : {false, true}) {
    fs::remove_all(package), fs::create_directory(package);
    ASSERT_OK(pack(converts, southOf(3).get(), L""));
    fs::rename(sources, folder.path() / "gone");
    const std::string shown = mapContentElsewhere((package / "v105/town.mxd").wstring());
    fs::rename(folder.path() / "gone", sources);
    const std::string ofTable = shown.substr(shown.find(" table"));
    // The extent holds 3 of the points, but the table must show all 12 rows; with its heading that
    // makes 13 lines. If the map had lost the table, substr would throw and the test would fail.
    EXPECT_EQ(std::ranges::count(ofTable, '\n'), 13) << shown;
  }
}

// Without a number as its key a table has ids that end when it is closed: then they would show other rows.
class SelectionsOnServer : public GeodatabaseOnServer {};
TEST_F(SelectionsOnServer, ByIdsThatPassShowNoRows) {
  onServer->ask("CREATE TABLE chosen (name text PRIMARY KEY, pop int)");
  onServer->ask("INSERT INTO chosen VALUES ('a', 1), ('b', 2), ('c', 3)");
  const fs::path file = folder.path() / "town.mxd", package = folder.path() / "package";
  const auto shows = create<IStandaloneTable>(CLSID_StandaloneTable);
  const auto document = create<IMapDocument>(CLSID_MapDocument);
  ComPtr<ITable> chosen;
  ComPtr<ISelectionSet> rows;
  ComPtr<IMap> map;
  ASSERT_OK(features->OpenTable(L"chosen", chosen.out()));
  ASSERT_OK(shows->putref_Table(chosen.get()));
  ASSERT_OK(chosen->Select(where(L"pop > 1").get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal,
                           nullptr, rows.out()));
  ASSERT_OK(query<ITableDefinition>(shows)->putref_DefinitionSelectionSet(rows.get()));
  ASSERT_OK(document->New(file.wstring().c_str()));
  ASSERT_OK(document->get_Map(0, map.out()));
  ASSERT_OK(query<IStandaloneTableCollection>(map)->Add(shows.get()));
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  // The messages are gathered while this object lives, so it has to exist before the document is
  // saved and last until the map is packed.
  const RunningMessages running(messages.get());
  ASSERT_OK(document->Save(VARIANT_TRUE, VARIANT_FALSE));
  EXPECT_NE(textOf(messages.get(), 0).find("chosen: the saved layer shows no rows"), std::string::npos)
      << textOf(messages.get(), 0);
  EXPECT_EQ(mapContent(file.wstring()).find(" | "), std::string::npos) << mapContent(file.wstring());
  // Cleared so that the next check sees only what packing reports.
  ASSERT_OK(messages->Clear());

  ConsolidateProjectClass packing;
  fs::create_directory(package);
  ASSERT_OK(packing.ConsolidateMap(file.wstring().c_str(), true, true, package.wstring().c_str(), nullptr,
                                   false, false, false, false, false, false, false, L"", nullptr, nullptr,
                                   nullptr));
  EXPECT_NE(textOf(messages.get(), 0).find("no ids that last"), std::string::npos)
      << textOf(messages.get(), 0);
  const std::string shown = mapContentElsewhere((package / "v105/town.mxd").wstring());
  // The table itself must still be in the packed map; just its rows are gone, as " | " would stand
  // in each of them.
  EXPECT_NE(shown.find("table"), std::string::npos) << shown;
  EXPECT_EQ(shown.find(" | "), std::string::npos) << shown;
}

}  // namespace
}  // namespace qiro::test
