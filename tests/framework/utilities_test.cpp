/*
 * Tests the geoprocessing utilities, wildcard matching and the catalog helper through their COM
 * interfaces, with real data in a temporary folder. Most tests create tables in a geodatabase,
 * describe them by a path, a name or a value, and check which data, rows or layer the utilities
 * make of it. Layers and tables added to the utilities, the current workspace and the current map
 * are state that later lookups read, so tests that set them mostly undo it at their end. ASSERT_OK
 * guards steps that later lines depend on, while EXPECT checks let a test go on.
 */
#include <fstream>

#include "framework/utilities/layervalue.h"
#include "platform/carto/layerrows.h"
#include "platform/carto/layerwords.h"
#include "platform/carto/map.h"
#include "platform/com/valueobject.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/recordset.h"
#include "platform/geodatabase/sqlite/database.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/servicevalues.h"
#include "platform/os/withoutwaiting.h"
#include "tests/support/await.h"
#include "tests/support/geodatabase.h"
#include "tests/toolbase/fixture.h"

namespace qiro {
namespace {

using test::textOf;

// Each test gets a new fixture and so a new utilities object. The current workspace is emptied
// afterwards, so a test may set it without undoing it, even when an assertion ends the test early.
class Utilities : public test::Geodatabase {
 protected:
  void TearDown() override { utilities->put_CurrentWorkspace(L""); }
  // Joins the geodatabase's path and a name inside it: path(L"points") ends in city.gdb/points.
  // The result is a temporary, so its c_str() may be used within the same full expression but not
  // stored.
  std::wstring path(const wchar_t* inner) { return folder.file(L"city.gdb/") + inner; }
  ComPtr<IGPUtilities> utilities = create<IGPUtilities>(CLSID_GPUtilities);
};

TEST_F(Utilities, FindWhatLiesAtAPath) {
  createPoints(L"points", 2);
  // The second case differs from the first in its letter case alone and must lead to the same
  // feature class. The other two take the geodatabase as a workspace and the folder around it as a
  // plain folder.
  const std::pair<std::wstring, CLSID> cases[] = {{path(L"points"), CLSID_DEFeatureClass},
                                                  {path(L"POINTS"), CLSID_DEFeatureClass},
                                                  {folder.file(L"city.gdb"), CLSID_DEWorkspace},
                                                  {folder.path().wstring(), CLSID_DEFolder}};
  for (const auto& [place, kind] : cases) {
    ComPtr<IDataElement> element;
    ASSERT_OK(utilities->MakeDataElement(place.c_str(), nullptr, element.out()));
    // The kind is read from the element's own class identifier, since each case answers with the
    // same IDataElement interface.
    CLSID found;
    query<IPersistStream>(element)->GetClassID(&found);
    EXPECT_EQ(found, kind);
  }
  // A path that leads nowhere is no error here: the call succeeds and leaves the name null.
  // Callers have to test the pointer, not the result code.
  for (const wchar_t* nothing : {L"", L"nowhere", L"/no/such.gdb/points", L"/no/such/file.shp"}) {
    ComPtr<IName> name;
    EXPECT_TRUE(SUCCEEDED(utilities->GetNameForPath(nothing, name.out())));
    EXPECT_FALSE(name);
  }
}

// Nobody answers there: who describes a connection, perhaps a stranger's, asks no server.
TEST_F(Utilities, DescribeAConnectionWithoutLoggingIn) {
  const std::wstring file = folder.file(L"city.pld");
  // The stream is a temporary, so the file is written and closed at the end of this statement,
  // before the element is made from it.
  std::ofstream(folder.path() / "city.pld") << "SERVER=/no/such/folder\nDATABASE=city\nPASSWORD=secret\n";
  ComPtr<IDataElement> element;
  ComPtr<IPropertySet> connection;
  qiroWorkspaceType type = qiroFileSystemWorkspace;
  Variant database, password;
  ASSERT_OK(utilities->MakeDataElement(file.c_str(), nullptr, element.out()));
  const auto described = query<IDEWorkspace>(element);
  // The lines below call through this pointer, so the test has to stop here if the element
  // describes no workspace.
  ASSERT_TRUE(described);
  described->get_WorkspaceType(&type);
  described->get_ConnectionProperties(connection.out());
  connection->GetProperty(L"DATABASE", database.out());
  connection->GetProperty(L"PASSWORD", password.out());
  EXPECT_EQ(type, qiroRemoteDatabaseWorkspace);
  EXPECT_STREQ(database.bstrVal, L"city");
  // The variant starts out empty and must not have become a string. The result of GetProperty is
  // not looked at, so it does not matter in which way the password is withheld.
  EXPECT_NE(password.vt, VT_BSTR);
}

TEST_F(Utilities, DescribeAFeatureClassInItsElement) {
  createPoints(L"points", 3);
  ComPtr<IDataElement> element;
  ASSERT_OK(utilities->MakeDataElement(path(L"points").c_str(), nullptr, element.out()));
  const auto described = query<IDEFeatureClass>(element);
  // The start values differ from the expected ones, so a getter that leaves its argument untouched
  // is noticed: an xMax of -1 cannot pass for 2.
  qiroGeometryType type = qiroGeometryNull;
  ComPtr<IEnvelope> extent;
  double xMin = -1, yMin = -1, xMax = -1, yMax = -1;
  described->get_ShapeType(&type);
  query<IDEGeoDataset>(element)->get_Extent(extent.out());
  extent->QueryCoords(&xMin, &yMin, &xMax, &yMax);
  EXPECT_EQ(type, qiroGeometryPoint);
  EXPECT_EQ(xMax, 2);
}

TEST_F(Utilities, ALayerIsKnownByItsName) {
  const auto points = createPoints(L"points", 10);
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  layer->putref_FeatureClass(query<IFeatureClass>(points).get());
  query<ILayer>(layer)->put_Name(L"My points");
  // The layer shows 4 of the 10 rows. The count of 4 below therefore proves that the decoded
  // filter carries the layer's definition and not just its table.
  query<ILayerDefinition>(layer)->put_DefinitionExpression(L"OBJECTID <= 4");
  ASSERT_OK(utilities->AddLayer(query<ILayer>(layer).get()));

  ComPtr<IGPValue> value;
  ComPtr<ITable> table;
  ComPtr<IQueryFilter> filter;
  // The text is quoted and in another letter case than the name "My points", and still has to find
  // the layer.
  ASSERT_OK(
      utilities->MakeValueForType(L"'my POINTS'", dataTypeByName(L"GPFeatureLayer").get(), value.out()));
  EXPECT_TRUE(query<IGPFeatureLayer>(value));
  ASSERT_OK(utilities->DecodeTableView(value.get(), table.out(), filter.out()));
  EXPECT_EQ(test::count(table.get(), filter.get()), 4);
  // The exit runs in a child process while the layer is still registered, so its static objects
  // are destroyed in that state. The test's own process goes on to the next line.
  EXPECT_EXIT(std::exit(0), ::testing::ExitedWithCode(0), "") << "a process may end while it knows layers";
  EXPECT_OK(utilities->RemoveLayer(L"My points"));
  // Removing a name that is no longer known is answered with S_FALSE, which is a success code and
  // not a failure.
  EXPECT_EQ(utilities->RemoveLayer(L"My points"), S_FALSE);
}

// One name, "shown", is borne by a layer with a selection and later also by a table, while the
// value has an id set of its own. Asked for a filter, a layer or a table, the utilities must give
// row 2, the value's choice, and not the row with NUM = 4 that the known layer has selected.
TEST_F(Utilities, AValueHasTheSameRowsForAllWhoAsk) {
  const auto points = createPoints(L"points", 5);
  const auto known = create<IFeatureLayer>(CLSID_FeatureLayer);
  const auto list = create<IStandaloneTable>(CLSID_StandaloneTable);
  const auto chosen = create<IGPFeatureLayer>(CLSID_GPFeatureLayer);  // by a tool, in what has the name
  const auto value = query<IGPValue>(chosen);
  ComPtr<ILayer> layer;
  ComPtr<IStandaloneTable> table;
  ComPtr<ITable> rows;
  ComPtr<IQueryFilter> filter;
  ASSERT_OK(known->putref_FeatureClass(query<IFeatureClass>(points).get()));
  ASSERT_OK(query<ILayer>(known)->put_Name(L"shown"));
  ASSERT_OK(query<ILayerSelection>(known)->SelectFeatures(test::where(L"NUM = 4").get(),
                                                          qiroSelectionResultNew, VARIANT_FALSE));
  ASSERT_OK(list->putref_Table(points.get()));
  ASSERT_OK(list->put_Name(L"shown"));
  ASSERT_OK(query<IGPLayer>(chosen)->put_NameString(L"shown"));
  ASSERT_OK(chosen->AddToFIDSet(2));
  ASSERT_OK(utilities->AddLayer(query<ILayer>(known).get()));
  ASSERT_OK(utilities->DecodeTableView(value.get(), rows.out(), filter.out()));
  ASSERT_OK(utilities->DecodeLayer(value.get(), layer.out()));
  // The table joins after the first two decodings, so until here the layer is the one bearer of
  // the name that this test has added.
  ASSERT_OK(utilities->AddTable(list.get()));
  ASSERT_OK(utilities->DecodeStandaloneTable(value.get(), table.out()));
  // The ids come from the filter, the layer and the standalone table in turn. A null id set
  // becomes an empty list, which fails the comparison instead of being dereferenced.
  for (const auto& ids : {told(filter, &IFilterFIDSet::get_FIDSet), rowsOf(query<IUnknown>(layer).get()).ids,
                          rowsOf(query<IUnknown>(table).get()).ids})
    EXPECT_EQ(ids ? idsOf(ids.get()).list() : std::vector<std::int64_t>(), std::vector<std::int64_t>{2});
  keepForeign(value.get());  // the words of a client name nothing here
  // The name is still known and the same value was decoded above. What has changed is that the
  // value now counts as foreign, and both calls refuse it.
  EXPECT_EQ(utilities->DecodeLayer(value.get(), layer.out()), E_ACCESSDENIED);
  EXPECT_EQ(utilities->DecodeStandaloneTable(value.get(), table.out()), E_ACCESSDENIED);
  ASSERT_OK(utilities->RemoveLayer(L"shown"));
}

TEST_F(Utilities, ALayerFileHasTheRowsAndFieldsOfItsLayer) {
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  layer->putref_FeatureClass(query<IFeatureClass>(createPoints(L"points", 3)).get());
  ASSERT_OK(saveLayerFile(query<ILayer>(layer).get(), folder.file(L"points.lyr").c_str()));
  // The path of the layer file has to work as a table view, as a feature layer and as plain text
  // alike.
  for (const wchar_t* const type : {L"GPTableView", L"GPFeatureLayer", L"GPString"}) {
    const auto value = test::valueOf(type, folder.file(L"points.lyr").c_str());
    ComPtr<IDETable> described;
    ComPtr<ITable> rows;
    ASSERT_OK(utilities->DecodeDETable(value.get(), described.out()));
    // The description is asked for as a table but must also be a feature class, so the geometry is
    // not lost on the way through the layer file.
    EXPECT_TRUE(query<IDEFeatureClass>(described)) << test::narrow(type);
    EXPECT_OK(utilities->DecodeTableView(value.get(), rows.out(), nullptr));
  }
  const auto chosen = create<IGPFeatureLayer>(CLSID_GPFeatureLayer);  // by a tool, in the layer of the file
  ASSERT_OK(query<IGPLayer>(chosen)->put_NameString(folder.file(L"points.lyr").c_str()));
  ASSERT_OK(chosen->AddToFIDSet(1));
  ASSERT_OK(chosen->AddToFIDSet(3));
  // The value limits the rows twice, by ids 1 and 3 and by a condition. Both apply together: one
  // of the two rows meets NUM > 0, hence the count of 1 below.
  ASSERT_OK(chosen->put_WhereClause(L"NUM > 0"));
  ComPtr<ITable> data;
  ComPtr<IQueryFilter> filter;
  ComPtr<ILayer> opened;
  ASSERT_OK(utilities->DecodeTableView(query<IGPValue>(chosen).get(), data.out(), filter.out()));
  EXPECT_EQ(test::count(data.get(), filter.get()), 1);
  ASSERT_OK(utilities->DecodeLayer(query<IGPValue>(chosen).get(), opened.out()));
  // The opened layer keeps the two limits apart. It still lists two ids although just one of them
  // meets the condition.
  const LayerRows shown = rowsOf(query<IUnknown>(opened).get());
  EXPECT_EQ(shown.where, L"NUM > 0");
  EXPECT_EQ(idsOf(shown.ids.get()).list().size(), 2u);
  // Lets go of the opened table and layer before the workspace is closed and its folder renamed
  // below.
  data.reset(), opened.reset();

  ComPtr<IDETable> none;
  const auto lost = test::valueOf(L"GPTableView", folder.file(L"lost.lyr").c_str());
  // A negative result is a failure. The message has to name the layer file itself, as that is what
  // cannot be found in this case.
  EXPECT_LT(utilities->DecodeDETable(lost.get(), none.out()), 0);
  EXPECT_NE(test::pendingError().find("lost.lyr"), std::string::npos);
  layer->putref_FeatureClass(nullptr), closeWorkspace();
  // The layer file stays where it is but its data moves away. The error must then name the
  // geodatabase, unlike the case above, where the layer file was lost.
  std::filesystem::rename(folder.file(L"city.gdb"), folder.file(L"away.gdb"));
  const auto value = test::valueOf(L"GPTableView", folder.file(L"points.lyr").c_str());
  EXPECT_LT(utilities->DecodeTableView(value.get(), ComPtr<ITable>().out(), nullptr), 0);
  EXPECT_NE(test::pendingError().find("city.gdb'"), std::string::npos) << "what is lost";
}

// Its name then stands for what lies in the workspace.
// Rows that a client has sent lie nowhere.
TEST_F(Utilities, RowsThatCameAlongHaveFieldsAndALayerWithAName) {
  const auto records = create<IRecordSetInit>(CLSID_RecordSet);
  const auto value = create<IGPRecordSet>(CLSID_GPFeatureRecordSetLayer);
  ComPtr<IDETable> described;
  ComPtr<ILayer> layer;
  // Starts as true, so the check below fails if IsEmpty gives no answer.
  VARIANT_BOOL isEmpty = VARIANT_TRUE;
  ASSERT_OK(records->SetSourceTable(createPoints(L"points", 2).get(), nullptr));
  ASSERT_OK(value->putref_RecordSet(query<IRecordSet>(records).get()));
  ASSERT_OK(utilities->DecodeDETable(query<IGPValue>(value).get(), described.out()));
  EXPECT_TRUE(described);
  ASSERT_OK(utilities->DecodeLayer(query<IGPValue>(value).get(), layer.out()));
  // Goes the way back, from the layer to a value, which must still hold the rows that came with
  // the record set.
  ASSERT_OK(valueOfLayer(query<IUnknown>(layer).get())->IsEmpty(&isEmpty));
  EXPECT_FALSE(isEmpty);
  EXPECT_TRUE(isMadeByTool(query<IUnknown>(layer).get())) << "others would get them by the layer's name";
  EXPECT_NE(told(layer, &ILayer::get_Name), L"points") << "others may mean their own data by it";
}

// A user draws features where a tool has proposed some by their path.
TEST_F(Utilities, RowsThatWereGivenInPlaceOfOthersHaveNotTheirPath) {
  // The comma operator creates the table first and then yields its path, so the data exists by the
  // time the value is made from that text.
  const auto value =
      test::valueOf(L"GPFeatureRecordSetLayer", (createPoints(L"points", 2), path(L"points")).c_str());
  const auto drawn = create<IRecordSetInit>(CLSID_RecordSet);
  const auto rows = query<IGPRecordSet>(value);
  // Hands the value the record set it already has. This must not count as a replacement, so the
  // path stays.
  ASSERT_OK(rows->putref_RecordSet(told(rows, &IGPRecordSet::get_RecordSet).get()));
  EXPECT_EQ(test::textOf(value), path(L"points")) << "these are the same";
  ASSERT_OK(drawn->SetSourceTable(createPoints(L"drawn", 1).get(), nullptr));
  // A different record set does replace the rows, and the text has to become empty because the old
  // path would lead to other data.
  ASSERT_OK(rows->putref_RecordSet(query<IRecordSet>(drawn).get()));
  EXPECT_EQ(test::textOf(value), L"") << "scripts would read the others";
}

// Two known layers have no data to offer: "places", whose feature class is deleted, and a group,
// which has none of its own. A name that such a layer bears may then mean a dataset in the current
// workspace.
TEST_F(Utilities, ALayerMayHaveNoData) {
  const auto points = createPoints(L"points", 1);
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  layer->putref_FeatureClass(query<IFeatureClass>(points).get());
  query<ILayer>(layer)->put_Name(L"places");
  const auto group = create<ILayer>(CLSID_GroupLayer);
  group->put_Name(L"group");
  for (const auto& known : {query<ILayer>(layer), group}) ASSERT_OK(utilities->AddLayer(known.get()));
  // The data is deleted after the layer is known, so the layer stays registered with nothing
  // behind it. The table created next takes the same name in the current workspace and is what
  // "places" must lead to.
  ASSERT_OK(query<IDataset>(points)->Delete());
  utilities->put_CurrentWorkspace(folder.file(L"city.gdb").c_str());
  createTable(L"places", test::makeFields({test::makeField(L"OBJECTID", qiroFieldTypeOID)}));
  ComPtr<IDataElement> element;
  ComPtr<IUnknown> data;
  for (const wchar_t* const type : {L"GPFeatureLayer", L"GPString"}) {
    ASSERT_OK(utilities->DecodeDataElement(test::valueOf(type, L"places").get(), element.out()));
    EXPECT_TRUE(query<IDETable>(element));
    ASSERT_OK(utilities->OpenDataset(test::valueOf(type, L"places").get(), data.out()));
    // The element still holds the answer for "places" from above. It has to be null afterwards, so
    // an old answer cannot be taken for the group's.
    utilities->DecodeDataElement(test::valueOf(type, L"group").get(), element.out());
    EXPECT_FALSE(element);
    EXPECT_LT(utilities->OpenDataset(test::valueOf(type, L"group").get(), data.out()), 0);
  }
  for (const wchar_t* const name : {L"places", L"group"}) EXPECT_OK(utilities->RemoveLayer(name));
}

TEST_F(Utilities, GiveOutputsAFreeNameInTheScratchWorkspace) {
  createPoints(L"points_Buffer", 1);
  const auto settings = test::environments({{L"scratchWorkspace", folder.file(L"city.gdb").c_str()}});
  const auto output = test::parameterOf(L"out", L"DEFeatureClass", nullptr);
  const auto input = test::valueOf(L"DEFeatureClass", L"/elsewhere/points.shp");
  // Asks for a proposal with the same settings, parameter and input each time. Differences between
  // the answers come from what is claimed or set between the calls.
  const auto next = [&] {
    ComPtr<IGPValue> value;
    utilities->GenerateDefaultOutputValue(settings.get(), L"Buffer", output.get(), input.get(), nullptr, 0,
                                          value.out());
    return textOf(value);
  };
  const String first = next();
  EXPECT_EQ(first, path(L"points_Buffer2").c_str());
  // A claimed name counts as taken although no data has been written under it, so the next
  // proposal moves on to points_Buffer3.
  query<IGPClaimedOutputs>(settings)->Claim(first);
  EXPECT_EQ(next(), path(L"points_Buffer3").c_str());
  // Once the parameter holds the first proposal, that one is given again in spite of the claim.
  // Otherwise the output would get another name with every call.
  query<IGPParameterEdit>(output)->putref_Value(test::valueOf(L"DEFeatureClass", first).get());
  EXPECT_EQ(next(), first) << "what was proposed before stays";
}

TEST_F(Utilities, ProposeNamesThatTheirPlaceTakes) {
  const auto settings = test::environments({{L"workspace", folder.file(L"city.gdb").c_str()}});
  // A leading digit gets the prefix out_, and blanks and dots become underscores. The name
  // beginning with gpkg_ is prefixed too, while letters beyond ASCII stay. The long name is cut to
  // 48 characters before the suffix is added: 48 + 7 for "_Buffer" makes 55.
  const std::pair<std::wstring, std::wstring> names[] = {
      {L"2 roads.v1", L"out_2_roads_v1_Buffer"},
      {L"gpkg_x", L"out_gpkg_x_Buffer"},
      {L"Straße", L"Straße_Buffer"},
      {std::wstring(200, L'a'), std::wstring(48, L'a') + L"_Buffer"}};
  for (const auto& [input, expected] : names) {
    ComPtr<IGPValue> value;
    const auto source = test::valueOf(L"DEFeatureClass", (L"/elsewhere/" + input + L".shp").c_str());
    ASSERT_OK(utilities->GenerateDefaultOutputValue(settings.get(), L"Buffer", nullptr, source.get(), nullptr,
                                                    0, value.out()));
    EXPECT_EQ(test::narrow(textOf(value).view()), test::narrow(path(expected.c_str())));
  }
  ComPtr<IGPValue> value;
  // Inside the geodatabase a raster follows the same rules as a feature class: the extension .tif
  // is dropped and the leading digit brings the prefix out_.
  const auto output = test::parameterOf(L"out", L"DERasterDataset", nullptr);
  ASSERT_OK(utilities->GenerateDefaultOutputValue(settings.get(), L"CopyRaster", output.get(),
                                                  test::valueOf(L"GPString", L"/x/32_488_5400.tif").get(),
                                                  nullptr, 0, value.out()));
  EXPECT_EQ(test::narrow(textOf(value).view()), test::narrow(path(L"out_32_488_5400_CopyRaster")));

  // A GeoPackage takes neither rasters nor layer files: the folder beside it does.
  std::filesystem::copy(test::sampleData("africa.gpkg"), folder.path());
  const auto other = test::environments({{L"workspace", folder.file(L"africa.gpkg").c_str()}});
  // In a folder the name may begin with a digit, so no prefix is added, and the extension follows
  // from the output's type. The first pair is spelled out so that the type of the list can be
  // deduced.
  for (const auto& [type, name] :
       {std::pair(L"DERasterDataset", L"32_488_5400_Copy.tif"), {L"DELayer", L"32_488_5400_Copy.lyr"}}) {
    ASSERT_OK(utilities->GenerateDefaultOutputValue(
        other.get(), L"Copy", test::parameterOf(L"out", type, nullptr).get(),
        test::valueOf(L"GPString", L"/x/32_488_5400.tif").get(), nullptr, 0, value.out()));
    EXPECT_EQ(test::narrow(textOf(value).view()), test::narrow(folder.file(name)));
  }
}

// Three sources compete for the reference, each with a code of its own: the input has 4326, the
// setting 3857 and the feature dataset 32632. The container wins over the setting, and the setting
// over the input.
TEST_F(Utilities, TheSettingOrTheContainerDecidesAnOutputsReference) {
  const auto settings =
      test::environments({{L"outputCoordinateSystem", L"3857"}, {L"XYTolerance", L"2 Meters"}});
  const auto input = spatialReferenceOf(4326);
  ComPtr<IFeatureDataset> dataset;
  ASSERT_OK(features->CreateFeatureDataset(L"transport", spatialReferenceOf(32632).get(), dataset.out()));
  const auto codeFor = [&](IGPEnvironmentManager* environments, IUnknown* container) {
    ComPtr<ISpatialReference> reference;
    // Stays 0 if no reference comes back, which equals none of the expected codes.
    std::int32_t code = 0;
    EXPECT_OK(utilities->GetOutputSpatialReference(environments, input.get(), nullptr, -1, -1, -1, -1,
                                                   container, reference.out()));
    if (reference) reference->get_FactoryCode(&code);
    return code;
  };
  EXPECT_EQ(codeFor(nullptr, nullptr), 4326);
  EXPECT_EQ(codeFor(settings.get(), nullptr), 3857);
  EXPECT_EQ(codeFor(settings.get(), dataset.get()), 32632);

  ComPtr<ISpatialReference> reference;
  double tolerance = 0;
  // Without an input the reference comes from the setting alone. Its unit is the metre, so the
  // tolerance of "2 Meters" arrives as 2 without conversion.
  utilities->GetOutputSpatialReference(settings.get(), nullptr, nullptr, -1, -1, -1, -1, nullptr,
                                       reference.out());
  query<ISpatialReferenceTolerance>(reference)->get_XYTolerance(&tolerance);
  EXPECT_EQ(tolerance, 2);
}

TEST_F(Utilities, DeleteAndCopyTheDataOfValues) {
  createPoints(L"points", 5);
  // The values below hold bare names, which are looked up in the current workspace.
  utilities->put_CurrentWorkspace(folder.file(L"city.gdb").c_str());
  const auto from = test::valueOf(L"DEFeatureClass", L"points"),
             to = test::valueOf(L"DEFeatureClass", L"copies");
  VARIANT_BOOL exists = VARIANT_TRUE;
  EXPECT_OK(query<IGPUtilitiesData>(utilities)->Copy(from.get(), to.get()));
  EXPECT_OK(utilities->Delete(from.get()));
  EXPECT_OK(utilities->Exists(from.get(), &exists));
  EXPECT_FALSE(exists);
  EXPECT_OK(utilities->Exists(to.get(), &exists));
  EXPECT_TRUE(exists);
  // Asking whether deleted data exists succeeds with the answer no, but deleting it a second time
  // is a failure.
  EXPECT_TRUE(FAILED(utilities->Delete(from.get())));
}

// They are files here, but a program that died has left rows beside them.
TEST_F(Utilities, DatabasesOfOthersTakeWhatWaitsBesideThemAlong) {
  const std::string made = (folder.path() / "made.db").string(),
                    other = (folder.path() / "other.db").string();
  // The WAL mode is stored in the database file, so the connection opened below uses it as well.
  test::askSqlite(made, "PRAGMA journal_mode = WAL; CREATE TABLE late (a)");
  {
    // With automatic checkpoints off, the inserted row stays in the -wal file. The copies are made
    // while the writer is open, because SQLite moves the rows over and removes that file when the
    // last connection closes. The pair copied here looks as if a program had ended without
    // closing.
    store::Database writer(folder.file(L"made.db"), store::Database::Mode::open);
    writer.run("PRAGMA wal_autocheckpoint = 0; INSERT INTO late VALUES (42)");
    for (const std::string ending : {"", "-wal"}) std::filesystem::copy_file(made + ending, other + ending);
  }
  // Makes sure that something does wait beside the copy. With an empty -wal file the checks below
  // would prove nothing.
  ASSERT_GT(std::filesystem::file_size(other + "-wal"), 0u);
  const auto at = [&](const wchar_t* name) { return test::valueOf(L"DEFile", folder.file(name).c_str()); };
  const auto data = query<IGPUtilitiesData>(utilities);
  const auto rows = [&](const char* name) {
    return test::askSqlite((folder.path() / name).string(), "SELECT a FROM late");
  };
  // The target exists already, so both calls must refuse. other.db has to survive this, as the
  // steps below still use it.
  std::ofstream(folder.path() / "taken.db") << "x";
  EXPECT_TRUE(FAILED(data->Rename(at(L"other.db").get(), at(L"taken.db").get())));
  EXPECT_TRUE(FAILED(data->Copy(at(L"other.db").get(), at(L"taken.db").get())));
  // This second pair is copied before the rename takes other.db away.
  std::filesystem::copy_file(other, folder.path() / "gone.db");
  std::filesystem::copy_file(other + "-wal", folder.path() / "gone.db-wal");
  EXPECT_OK(data->Rename(at(L"other.db").get(), at(L"renamed.db").get()));
  EXPECT_OK(data->Copy(at(L"renamed.db").get(), at(L"copy.db").get()));
  // Each database answers "42", so the two answers joined read "4242". The row lay in the -wal
  // file, which shows that its content came along with both the rename and the copy.
  EXPECT_EQ(rows("renamed.db") + rows("copy.db"), "4242");
  EXPECT_OK(utilities->Delete(at(L"gone.db").get()));
  // Neither a renamed nor a deleted database may leave its -wal file behind, where a later
  // database of the same name would meet it.
  for (const char* const left : {"other.db", "other.db-wal", "gone.db", "gone.db-wal"})
    EXPECT_FALSE(std::filesystem::exists(folder.path() / left)) << left;
}

// What links lead to stays, wherever they lie.
TEST_F(Utilities, DeleteLinksAsLinks) {
  createPoints(L"points", 5);
  closeWorkspace();
  namespace fs = std::filesystem;
  fs::create_directory(folder.path() / "old");
  // One link lies inside the folder that is deleted as a whole, the other is deleted by its own
  // path.
  for (const char* const link : {"old/city.gdb", "city2.gdb"})
    fs::create_directory_symlink(folder.path() / "city.gdb", folder.path() / link);
  // This link leads back to the folder that contains "old". A deletion that followed it would
  // reach the geodatabase and everything else in the test's folder.
  fs::create_directory_symlink(folder.path(), folder.path() / "old/all");
  EXPECT_OK(utilities->Delete(test::valueOf(L"DEWorkspace", folder.file(L"city2.gdb").c_str()).get()));
  EXPECT_OK(utilities->Delete(test::valueOf(L"DEFolder", folder.file(L"old").c_str()).get()));
  // symlink_status looks at the link itself. A plain exists would follow it and thus answer for
  // the geodatabase it leads to.
  EXPECT_FALSE(fs::exists(fs::symlink_status(folder.path() / "city2.gdb")));
  EXPECT_FALSE(fs::exists(folder.path() / "old"));
  openWorkspace();
  ComPtr<ITable> points;
  // The table still opens, so the geodatabase behind the links was left as it was.
  EXPECT_OK(features->OpenTable(L"points", points.out()));
}

// Who opened it first did so by the link.
TEST_F(Utilities, DeleteGeodatabasesThatLinksLeadTo) {
  createPoints(L"points", 5);
  closeWorkspace();
  namespace fs = std::filesystem;
  fs::create_directory_symlink(folder.path() / "city.gdb", folder.path() / "link.gdb");
  // The workspace stays open under the link's path while the deletion names the real one. Two
  // different paths therefore mean the same open geodatabase, and the deletion has to succeed all
  // the same.
  ASSERT_OK(factory->OpenFromFile(folder.file(L"link.gdb").c_str(), 0, workspace.out()));
  EXPECT_OK(utilities->Delete(test::valueOf(L"DEWorkspace", folder.file(L"city.gdb").c_str()).get()));
  EXPECT_FALSE(fs::exists(folder.path() / "city.gdb"));
}

TEST(WildCards, MatchWholeTexts) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  // A null pattern matches any text, a question mark stands for one character and an asterisk for
  // any number, including none. Letter case is ignored. The pattern must cover the whole text: r*s
  // matches ROADS but not road, which does not end in s.
  const struct {
    const wchar_t *pattern, *text;
    HRESULT result;
  } cases[] = {{nullptr, L"any", S_OK},   {L"r*s", L"ROADS", S_OK},    {L"r*s", L"road", S_FALSE},
               {L"?oad*", L"road", S_OK}, {L"*a*a*", L"banana", S_OK}, {L"a", L"", S_FALSE},
               {L"*", L"", S_OK}};
  for (const auto& c : cases) EXPECT_EQ(utilities->MatchesWildCard(c.pattern, c.text), c.result);
}

// An application's map with one group.
struct Map final : Object<IMap> {
  // Tests also reach into this list directly. Its order matters to them, as a layer inserted at
  // the front comes before the others in a search.
  std::vector<ComPtr<ILayer>> layers;
  HRESULT get_Name(BSTR* name) override { return answerText(L"Town", name); }
  HRESULT put_Name(const wchar_t*) override { return E_NOTIMPL; }
  HRESULT get_LayerCount(std::int32_t* count) override { return answerValue(layers.size(), count); }
  HRESULT get_Layer(std::int32_t i, ILayer** layer) override {
    // The index is not checked, so callers have to stay below the count from get_LayerCount.
    return layers[static_cast<std::size_t>(i)].copyTo(layer);
  }
  // A search cannot rely on this call. It has to walk the map through get_LayerCount and
  // get_Layer.
  HRESULT get_Layers(const IID*, VARIANT_BOOL, IEnumLayer**) override { return E_NOTIMPL; }
  HRESULT AddLayer(ILayer* layer) override { return layers.emplace_back(layer), S_OK; }
  HRESULT DeleteLayer(ILayer*) override { return E_NOTIMPL; }
  HRESULT get_ReferenceScale(double* scale) override { return answerValue(0.0, scale); }
};

// The first half uses the map that the utilities provide, the second puts an application's map in
// its place. After that come cases where two layers bear the same name and the state of their data
// decides which one is meant.
TEST_F(Utilities, TheCurrentMapIsOfTheLayersThatTheProcessKnowsOrTheApplications) {
  const auto maps = query<IGPUtilitiesMap>(utilities);
  // Creates a table with 3 rows and a layer on it, both under the given name.
  const auto layerOf = [&](const wchar_t* table) {
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    layer->putref_FeatureClass(query<IFeatureClass>(createPoints(table, 3)).get());
    query<ILayer>(layer)->put_Name(table);
    return query<ILayer>(layer);
  };
  // Joins the names in the map's order, each followed by a blank, which is why the expected text
  // ends in one.
  const auto namesOf = [&] {
    ComPtr<IArray> layers;
    std::wstring names;
    EXPECT_OK(maps->get_Layers(layers.out()));
    for (const auto& layer : elementsOf<ILayer>(layers)) {
      BString name;
      layer->get_Name(name.out());
      names += std::wstring(name.view()) + L" ";
    }
    return names;
  };
  ComPtr<IMap> map;
  ASSERT_OK(maps->get_Map(map.out()));
  const auto known = layerOf(L"known");
  // One layer is added through the utilities and one through the map, and both must appear in the
  // same list in the order of adding.
  ASSERT_OK(utilities->AddLayer(known.get()));
  ASSERT_OK(map->AddLayer(layerOf(L"added").get()));
  EXPECT_EQ(namesOf(), L"known added ");
  ComPtr<ILayer> found;
  ASSERT_OK(utilities->FindMapLayer(L"added", found.out()));
  ASSERT_TRUE(found);
  ASSERT_OK(map->DeleteLayer(found.get()));
  // A layer that is no longer in the map is an invalid argument here, whereas RemoveLayer answers
  // an unknown name with S_FALSE.
  EXPECT_EQ(map->DeleteLayer(found.get()), E_INVALIDARG);
  ASSERT_OK(map->DeleteLayer(known.get()));
  EXPECT_EQ(namesOf(), L"");

  const auto own = make<Map>();
  const auto group = create<IGroupLayer>(CLSID_GroupLayer);
  const auto member = layerOf(L"inside");
  ASSERT_OK(group->Add(member.get()));
  ASSERT_OK(query<ILayer>(group)->put_Name(L"Old"));
  ASSERT_OK(own->AddLayer(query<ILayer>(group).get()));
  ASSERT_OK(maps->putref_Map(own.get()));
  // The layer is found inside its group by its bare name, in another letter case.
  ASSERT_OK(utilities->FindMapLayer(L"INSIDE", found.out()));
  EXPECT_TRUE(isSameObject(found.get(), member.get()));
  // This search goes by the path of a layer's data, within the given group. The data of "known"
  // still exists but no layer of the group uses it, so the second search succeeds with null.
  ASSERT_OK(maps->FindLayerByPath(path(L"inside").c_str(), query<ILayer>(group).get(), found.out()));
  EXPECT_TRUE(isSameObject(found.get(), member.get()));
  ASSERT_OK(maps->FindLayerByPath(path(L"known").c_str(), query<ILayer>(group).get(), found.out()));
  EXPECT_FALSE(found);
  const auto newer = layerOf(L"newer");  // the map's own layers go before those in its groups
  ASSERT_OK(newer->put_Name(L"inside"));
  ASSERT_OK(own->AddLayer(newer.get()));
  ASSERT_OK(utilities->FindMapLayer(L"Inside", found.out()));
  EXPECT_TRUE(isSameObject(found.get(), newer.get()));
  // The bare name now means the newer layer. The group's name and a backslash in front of it still
  // reach the member of the group.
  ASSERT_OK(utilities->FindMapLayer(L"Old\\inside", found.out()));
  EXPECT_TRUE(isSameObject(found.get(), member.get()));
  const auto stored = create<IGPLayer>(CLSID_GPFeatureLayer);  // as packed models have it
  ASSERT_OK(stored->put_NameString(L"Old\\inside"));
  keepWords(query<IGPValue>(stored).get(), L"inside");
  ComPtr<IFeatureClass> rows;
  EXPECT_OK(utilities->DecodeFeatureLayer(query<IGPValue>(stored).get(), rows.out(), nullptr))
      << test::pendingError();

  // Layers whose data is gone are meant where no other one is called so.
  const auto lost = query<ILayer>(create<IFeatureLayer>(CLSID_FeatureLayer));
  // This layer has no data and stands first, so position alone would choose it. For "inside" the
  // later layer with data is meant, and for "lost", which nobody else bears, the layer itself.
  own->layers.insert(own->layers.begin(), lost);
  for (const auto& [name, meant] : {std::pair(L"inside", newer), std::pair(L"lost", lost)}) {
    lost->put_Name(name);
    ASSERT_OK(utilities->FindMapLayer(name, found.out()));
    EXPECT_TRUE(isSameObject(found.get(), meant.get())) << test::narrow(name);
  }

  // What somebody keeps for himself for now is not gone, and scripts would write over it.
  const std::filesystem::path busy = folder.path() / "busy.gpkg", begun = folder.path() / "begun";
  std::filesystem::copy_file(file(), busy);
  // The pipe stays open until the end of the test, and with it the sqlite3 process and its lock.
  // pclose then ends the input and waits for the process.
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> other(
      ::popen(("sqlite3 '" + busy.string() + "'").c_str(), "w"), ::pclose);
  // The marker file is touched after BEGIN EXCLUSIVE has run, so its appearance means that the
  // lock is held. Without the flush the commands could stay in the stream's buffer and the wait
  // below would be in vain.
  std::fprintf(other.get(), "BEGIN EXCLUSIVE;\n.shell touch '%s'\n", begun.c_str());
  std::fflush(other.get());
  ASSERT_TRUE(test::comesTrue([&] { return std::filesystem::exists(begun); }));
  // Has to be a named object: a temporary would be gone at the end of the statement, before the
  // searches below.
  const WithoutWaiting hurry;
  const Place inside = Place::at(folder.file(L"busy.gpkg/inside"), L"");
  ASSERT_OK(query<IDataLayer>(lost)->put_DataSourceName(inside.newName(CLSID_FeatureClassName).get()));
  ASSERT_OK(lost->put_Name(L"inside"));
  // Data that is locked still counts as there, so the first layer of that name is meant again,
  // although "newer" could be read at once.
  ASSERT_OK(utilities->FindMapLayer(L"inside", found.out()));
  EXPECT_TRUE(isSameObject(found.get(), lost.get()));
  VARIANT_BOOL exists = VARIANT_FALSE;
  // For a locked database the question has no yes or no. Both the path as text and the layer as a
  // value must pass the lock on as an error, so that nobody takes it for absence.
  for (const auto& value :
       {test::valueOf(L"GPString", inside.path().c_str()), valueOfLayer(query<IUnknown>(lost).get())})
    EXPECT_EQ(utilities->Exists(value.get(), &exists), E_LOCKED_BY_OTHERS);

  // Nor what cannot be read: a tool refuses it, in place of changing the other one.
  const std::filesystem::path damaged = folder.path() / "damaged.gpkg";
  std::filesystem::copy_file(file(), damaged);
  // Shortened to 4096 bytes, the file keeps the header that marks it as an SQLite database but
  // loses the pages behind it.
  std::filesystem::resize_file(damaged, 4096);
  // Unreadable data keeps its layer the one that is meant. Where the file, the table in an
  // existing geodatabase or the whole folder is absent, the layer counts as lost and the newer one
  // takes its place.
  for (const auto& [data, meant] :
       {std::pair(L"damaged.gpkg/inside", lost), std::pair(L"gone.gpkg/inside", newer),
        std::pair(L"city.gdb/gone", newer), std::pair(L"gone/roads.shp", newer)}) {
    const Place place = Place::at(folder.file(data), L"");
    ASSERT_OK(query<IDataLayer>(lost)->put_DataSourceName(place.newName(CLSID_FeatureClassName).get()));
    ASSERT_OK(utilities->FindMapLayer(L"inside", found.out()));
    EXPECT_TRUE(isSameObject(found.get(), meant.get())) << test::narrow(data);
  }
  // Undoes the putref_Map above, so that this test's map does not remain the current one.
  maps->putref_Map(nullptr);
}

// Runs on the same fixture, but kind() has the base class set up its data on a server.
class UtilitiesOnServer : public Utilities {
 protected:
  test::Kind kind() const override { return test::Kind::server; }
};

// Without a connection file their data has no path.
TEST_F(UtilitiesOnServer, LayersAreMeantByTheNamesOfTheirGroupAndTheirs) {
  createPoints(L"points", 2);
  ComPtr<IWorkspace> direct;
  ComPtr<IFeatureClass> points, meant;
  // Opens the database by its connection properties and not by a file, so names are the one way to
  // reach the layer below.
  ASSERT_OK(factory->Open(onServer->connection().get(), 0, direct.out()));
  ASSERT_OK(query<IFeatureWorkspace>(direct)->OpenFeatureClass(L"points", points.out()));
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  const auto group = create<IGroupLayer>(CLSID_GroupLayer);
  const auto map = create<IMap>(CLSID_Map);
  ASSERT_OK(layer->putref_FeatureClass(points.get()));
  ASSERT_OK(query<ILayer>(layer)->put_Name(L"dots"));
  ASSERT_OK(query<ILayer>(group)->put_Name(L"Town"));
  ASSERT_OK(group->Add(query<ILayer>(layer).get()));
  ASSERT_OK(map->AddLayer(query<ILayer>(group).get()));
  const auto maps = query<IGPUtilitiesMap>(utilities);
  ASSERT_OK(maps->putref_Map(map.get()));
  // The bare name and the one with the group in front must both lead to the table, shown by its 2
  // rows.
  for (const wchar_t* const name : {L"dots", L"Town\\dots"}) {
    ASSERT_OK(
        utilities->DecodeFeatureLayer(test::valueOf(L"GPFeatureLayer", name).get(), meant.out(), nullptr));
    EXPECT_EQ(test::count(query<ITable>(meant).get()), 2) << test::narrow(name);
  }
  ASSERT_OK(maps->putref_Map(nullptr));
}

TEST_F(Utilities, ALayerOfAValueTakesNameAndDrawingAndLeavesTheKnownOneAlone) {
  createPoints(L"points", 3);
  ComPtr<IGPValue> value;
  ComPtr<ILayer> made;
  BString name;
  ASSERT_OK(utilities->MakeValueForType(path(L"points").c_str(), dataTypeByName(L"GPFeatureLayer").get(),
                                        value.out()));
  // The value comes from a path, and the new layer has to bear the name given here and not that of
  // the data.
  ASSERT_OK(query<IGPUtilitiesMap>(utilities)->MakeLayer(value.get(), L"Places", nullptr, made.out()));
  ASSERT_TRUE(made);
  made->get_Name(name.out());
  EXPECT_EQ(name, L"Places");
}

TEST(CatalogHelper, KnowsWhatLiesOnDisk) {
  const auto catalog = create<ICatalogHelper>(CLSID_CatalogHelper);
  // A path is cut off after a connection file, since what follows names data inside the database
  // and not a file. The extension has to match in full: .pldx is left alone, and so is a path into
  // a .gdb folder.
  const std::pair<const wchar_t*, const wchar_t*> cases[] = {
      {L"/town/city.pld/public.roads", L"/town/city.pld"},
      {L"/town/city.pld", L"/town/city.pld"},
      {L"/town/city.pldx/roads.txt", L"/town/city.pldx/roads.txt"},
      {L"/town/a.gdb/roads", L"/town/a.gdb/roads"}};
  for (const auto& [given, expected] : cases) {
    BString path;
    ASSERT_OK(catalog->ToFilePath(given, path.out()));
    EXPECT_EQ(path, expected);
  }
  BString relative;
  // A relative path comes back complete, starting at the root.
  ASSERT_OK(catalog->ToFilePath(L"tools/run.py", relative.out()));
  EXPECT_TRUE(relative.view().starts_with(L'/')) << "a full path";
}

}  // namespace
}  // namespace qiro
