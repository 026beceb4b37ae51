// Record sets and files as values: filled from data, projected, sent, and written again.
#include "qiro/server/recordsets.h"

#include <fstream>

#include "platform/gp/utilities.h"
#include "platform/json/json.h"
#include "platform/os/files.h"
#include "platform/raster/raster.h"
#include "platform/raster/rasterdataset.h"
#include "platform/raster/rasterutil.h"
#include "qiro/server/filevalues.h"
#include "qiro/server/transport.h"
#include "tests/support/geodatabase.h"
#include "tests/support/loopbackserver.h"
#include "tests/support/rasters.h"

namespace qiro {
namespace {

using namespace test;

// Turns local rows, rasters and files into the values that a service exchanges, saves them again,
// and checks what arrives and what stays on disk. A test commonly makes a value from a place with
// valueAt, hands it to a Load function of GPServerUtil, and follows with a Project, Densify or
// Save function. The helpers recordsAt, rowsOf and firstShape chain into one another for record
// sets, while rasters are opened again by path. Sources and targets share one folder and one
// geodatabase per test, so leftovers and overwritten neighbours can be seen.
class ServiceValues : public Geodatabase {
 protected:
  // Failures here are noted with EXPECT_OK, because the ASSERT macros of GoogleTest return nothing
  // and so cannot stand in a function with a result. The caller may therefore get a null value and
  // has to cope with it.
  ComPtr<IGPValue> valueAt(const std::wstring& place, const wchar_t* type) {
    ComPtr<IGPValue> value;
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    EXPECT_OK(utilities->MakeValueForType(place.c_str(), dataTypeByName(type).get(), value.out()));
    return value;
  }
  // The table is named by its path in the test geodatabase and goes through a feature layer value
  // before it is loaded. The result is null when loading fails or yields another kind of value,
  // which is why tests assert it before use.
  ComPtr<IGPRecordSet> recordsAt(const wchar_t* table) {
    ComPtr<IGPValue> value;
    EXPECT_OK(
        GPServerUtil::LoadRecordSet(valueAt(path(table), L"GPFeatureLayer").get(), nullptr, value.out()));
    return query<IGPRecordSet>(value);
  }
  // The results of both calls are ignored, so the value must not be null and must already hold
  // records.
  static ComPtr<ITable> rowsOf(const ComPtr<IGPRecordSet>& value) {
    ComPtr<IRecordSet> records;
    ComPtr<ITable> table;
    value->get_RecordSet(records.out());
    records->get_Table(table.out());
    return table;
  }
  // The table needs at least one row: the fetched row is used at once without a look at what
  // NextRow returned.
  static ComPtr<IGeometry> firstShape(ITable* table) {
    ComPtr<ICursor> rows;
    ComPtr<IRow> row;
    ComPtr<IGeometry> shape;
    table->Search(nullptr, VARIANT_FALSE, rows.out());
    rows->NextRow(row.out());
    query<IFeature>(row)->get_ShapeCopy(shape.out());
    return shape;
  }
};

TEST_F(ServiceValues, HaveRowsOfTheirOwnThatAreProjected) {
  const auto points = createPoints(L"points", 4);
  const auto value = recordsAt(L"points");
  ASSERT_TRUE(value);
  BString id, shape;
  // The id name comes from the record set interface and the shape name from the feature interface
  // of the same object, so both views of one value are tried.
  value->get_OIDFieldName(id.out()), query<IGPFeatureRecordSetLayer>(value)->get_ShapeFieldName(shape.out());
  EXPECT_FALSE(id.IsEmpty() || shape.IsEmpty());
  // A null filter selects the whole table, so the source is empty from here on. A record set that
  // still read from it would now count 0 instead of 4.
  ASSERT_OK(points->DeleteSearchedRows(nullptr));
  EXPECT_EQ(count(rowsOf(value).get()), 4);

  const auto mercator = spatialReferenceOf(3857);
  // The points are in 4326 already, so there is nothing to project. S_FALSE is a success code in
  // COM, hence the exact comparison: a mere check for success could not tell it from work done.
  EXPECT_EQ(GPServerUtil::ProjectRecordSet(value.get(), spatialReferenceOf(4326).get(), VARIANT_FALSE),
            S_FALSE);
  ASSERT_OK(GPServerUtil::ProjectRecordSet(value.get(), mercator.get(), VARIANT_FALSE));
  EXPECT_EQ(count(rowsOf(value).get()), 4);
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  // The fourth point lies at 3 degrees east and 3 degrees north. On the equator a degree is
  // 111319.49 metres in Mercator, so x is 3 times that, 333958.47; y is slightly larger because
  // Mercator stretches away from the equator.
  rowsOf(value)->Search(where(L"OBJECTID = 4").get(), VARIANT_FALSE, rows.out());
  ASSERT_OK(rows->NextRow(row.out()));
  double x = 0, y = 0;
  ComPtr<IGeometry> place;
  query<IFeature>(row)->get_ShapeCopy(place.out());
  query<IPoint>(place)->QueryCoords(&x, &y);
  EXPECT_NEAR(x, 333958.47, 0.01);  // as gdaltransform has it
  EXPECT_NEAR(y, 334111.17, 0.01);

  // Tools may call their features rows. One place that is on no map takes nothing from the others.
  ASSERT_OK(points->CreateRow(row.out()));
  // A latitude of 95 lies beyond the pole, so Mercator has no place for it. The source was emptied
  // above, which makes this its single row, and the count of 1 at the end shows that the row
  // itself survives.
  ASSERT_OK(setValue(row.get(), L"Shape", pointAt(10, 95)));
  ASSERT_OK(row->Store());
  const auto results = create<IGPValues>(CLSID_GPValues);
  // This value is of the plain record set class but is handed the records of a feature layer, so
  // its class does not reveal that there are shapes to project.
  const auto plain = create<IGPRecordSet>(CLSID_GPRecordSet);
  ComPtr<IRecordSet> records;
  ComPtr<ISpatialReference> reference;
  recordsAt(L"points")->get_RecordSet(records.out());
  plain->putref_RecordSet(records.get()), results->Add(query<IGPValue>(plain).get());
  // The list is worked on in place: the checks below read the very object that was added to it.
  ASSERT_OK(GPServerUtil::ProcessRecordSets(results.get(), VARIANT_FALSE, mercator.get()));
  query<IGeoDataset>(rowsOf(plain))->get_SpatialReference(reference.out());
  EXPECT_TRUE(isSameSystem(reference.get(), mercator.get()));
  EXPECT_EQ(count(rowsOf(plain).get()), 1);
}

// Differs from its base in the kind of database alone, and thereby reaches tests that need the SQL
// of a server.
class ServiceValuesOnServer : public ServiceValues {
  Kind kind() const override { return Kind::server; }
};

// "infinity" is a date there alone.
TEST_F(ServiceValuesOnServer, MayLackWhatTheirColumnNeeds) {
  // The value is no calendar day, and NOT NULL forbids leaving the column empty instead. A copy
  // that kept the rule of the column would have to refuse the row, yet the row must arrive.
  onServer->ask(
      "CREATE TABLE k (id int PRIMARY KEY, until date NOT NULL); INSERT INTO k VALUES (1, 'infinity')");
  const auto value = recordsAt(L"k");
  ASSERT_TRUE(value);
  EXPECT_EQ(count(rowsOf(value).get()), 1);
}

TEST_F(ServiceValues, LinesGetMoreVerticesAndPointsStay) {
  ComPtr<IFeatureClass> made;
  const auto fields =
      makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPolyline)});
  ASSERT_OK(features->CreateFeatureClass(L"lines", fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape",
                                         L"", made.out()));
  const auto lines = query<ITable>(made);
  const auto line = create<IGeometry>(CLSID_Polyline);
  // Each x serves as y too, so the line runs from (0, 0) to (50, 50) with two vertices.
  for (const double x : {0.0, 50.0}) {
    const auto point = create<IPoint>(CLSID_Point);
    point->PutCoords(x, x);
    query<IPointCollection>(line)->AddPoint(point.get());
  }
  ComPtr<IRow> row;
  ASSERT_OK(lines->CreateRow(row.out()));
  ASSERT_OK(query<IFeature>(row)->putref_Shape(line.get()));
  ASSERT_OK(row->Store());
  // These shapes enter through SQL and not through the geometry classes. With them the table has
  // three rows, and densifying must neither fail on them nor drop them.
  ASSERT_OK(workspace->ExecuteSQL(  // from a place that is no number, and an arc
      L"INSERT INTO lines (Shape) VALUES (x'47500001E6100000010200000002000000000000000000F07F000000000000F07F"
      L"00000000000000000000000000000000'), (x'47500001E61000000108000000030000000000000000000000000000000000"
      L"0000000000000000F03F000000000000F03F00000000000000400000000000000000')"));
  const auto value = recordsAt(L"lines");
  ASSERT_OK(GPServerUtil::DensifyRecordSet(value.get())) << pendingError();
  EXPECT_EQ(count(rowsOf(value).get()), 3);
  std::int32_t vertices = 0;
  // The first row is the plain diagonal. It had 2 vertices and must now have more than 50, so a
  // single added midpoint would not do.
  query<IPointCollection>(firstShape(rowsOf(value).get()))->get_PointCount(&vertices);
  EXPECT_GT(vertices, 50);
  // The same row read from the source table, to show that the new vertices went into the value's
  // own rows.
  query<IPointCollection>(firstShape(lines.get()))->get_PointCount(&vertices);
  EXPECT_EQ(vertices, 2) << "the source stays";
  createPoints(L"points", 1);
  // Points have no segments to divide. The comparison is with S_OK itself, so S_FALSE would not
  // pass here, unlike in the projection test.
  EXPECT_EQ(GPServerUtil::DensifyRecordSet(recordsAt(L"points").get()), S_OK);
}

TEST_F(ServiceValues, ThatNameALayerGoOnAsItsAddressWithoutTheLogin) {
  // This value stands for a layer elsewhere: it has an address, a login and a description, but no
  // rows were put into it.
  const auto remote = create<IGPRecordSetUrl>(CLSID_GPFeatureRecordSetLayer);
  ASSERT_OK(remote->InitFromUrl(L"https://host/roads/0", L"secret", L"me", parseJson(R"({"id": 0})").get()));
  // The filter is part of what the value says about the layer, so it must outlive the load,
  // whereas the login must not.
  ASSERT_OK(query<IGPRecordSetRemoteSource>(remote)->putref_Filter(where(L"LANES > 2").get()));
  ComPtr<IGPValue> value;
  BString owner, url, token;
  ComPtr<IQueryFilter> filter;
  ASSERT_OK(GPServerUtil::LoadRecordSet2(query<IGPValue>(remote).get(), nullptr, owner, value.out()));
  const auto copy = query<IGPRecordSetRemoteSource>(value);
  // Read from the loaded value and not from the original, which still has its login.
  copy->get_LayerURL(url.out()), copy->get_Token(token.out()), copy->get_Filter(filter.out());
  EXPECT_EQ(url, L"https://host/roads/0");
  EXPECT_TRUE(token.IsEmpty());
  EXPECT_TRUE(filter);
}

TEST_F(ServiceValues, CarryRastersAndLeaveNothingBehind) {
  const std::wstring tif = sampleData("elevation.tif").wstring();
  const auto value = create<IGPRasterData>(CLSID_GPRasterData);
  // Embedded transport puts the bytes into the value, so the file named heights.tif is a mere step
  // on the way and must be gone afterwards. The load also projects, as the reference of the
  // received raster shows.
  ASSERT_OK(GPServerUtil::LoadRasterData(
      valueAt(tif, L"GPRasterLayer").get(), folder.path().wstring().c_str(), L"heights.tif", L"TIFF",
      qiroGDSTransportTypeEmbedded, spatialReferenceOf(3857).get(), value.get()));
  EXPECT_FALSE(FileExists(folder.file(L"heights.tif")));
  // The target ends in .dat while the value's format is TIFF. The raster is looked for as
  // received.tif below, so the extension has to follow the format and not the name that was asked
  // for.
  FileSystemPath target(folder.file(L"received.dat"));
  ComPtr<IDataElement> element;
  ASSERT_OK(GPServerUtil::SaveRasterData(value.get(), target, true, element.out()));
  ASSERT_TRUE(element);
  ComPtr<IRasterDataset> received;
  ComPtr<ISpatialReference> reference;
  ASSERT_OK(RasterUtil::OpenRasterDataset(folder.file(L"received.tif").c_str(), received.out()));
  query<IGeoDataset>(received)->get_SpatialReference(reference.out());
  EXPECT_TRUE(isSameSystem(reference.get(), spatialReferenceOf(3857).get()));
  // This place goes on past the file to one of its bands, so it is not the path of a file, and yet
  // it must load.
  EXPECT_OK(GPServerUtil::LoadRasterData(valueAt(tif + L"/Band_1", L"GPRasterLayer").get(),
                                         folder.path().wstring().c_str(), L"band.tif", L"TIFF",
                                         qiroGDSTransportTypeEmbedded, nullptr, value.get()));

  // The format has a say in the file name, so one with separators in it could lead out of the
  // folder. It has to be refused as an invalid argument before anything is written.
  value->put_Format(L"/../../evil");
  EXPECT_EQ(GPServerUtil::SaveRasterData(value.get(), target, true, element.out()), E_INVALIDARG);
}

// A geodatabase cannot hold the file; a folder whose name begins like one can.
TEST_F(ServiceValues, PutRastersBesideGeodatabasesAlone) {
  // In the first case ".gdb" is merely the beginning of ".gdbs", so a.tif goes inside the folder.
  // In the second the folder is a geodatabase by name, so the raster lands next to it, and b,
  // which has no extension, becomes b.tif.
  const struct {
    const wchar_t *folder, *name, *file;
  } cases[] = {{L"jobs.gdbs/j1", L"a.tif", L"jobs.gdbs/j1/a.tif"}, {L"city.gdb", L"b", L"b.tif"}};
  CreateDirectories(folder.file(L"jobs.gdbs/j1"));
  for (const auto& each : cases) {
    const auto value = create<IGPRasterData>(CLSID_GPRasterData);
    const FileSystemPath wanted(folder.file(each.file));
    ComPtr<IGDSData> data;
    BString url;
    // With transport by address the value refers to the file, so the file has to stay, unlike with
    // embedded transport.
    ASSERT_OK(GPServerUtil::LoadRasterData(
        valueAt(sampleData("elevation.tif").wstring(), L"GPRasterLayer").get(),
        folder.file(each.folder).c_str(), each.name, L"TIFF", qiroGDSTransportTypeUrl, nullptr, value.get()));
    EXPECT_TRUE(FileExists(wanted.view())) << narrow(each.file);
    value->get_Data(data.out()), data->get_URL(url.out());
    EXPECT_EQ(url.view(), wanted.view());
  }
}

// One file travels, and the table of a raster lies beside it.
TEST_F(ServiceValues, BringTheAttributeTablesOfRasters) {
  const std::wstring tif = folder.file(L"zones.tif");
  // Works on a copy, since attaching a table would otherwise change the sample that other tests
  // read.
  std::filesystem::copy_file(sampleData("elevation.tif"), folder.path() / "zones.tif");
  ComPtr<IRasterDataset> dataset;
  ASSERT_OK(RasterUtil::OpenRasterDataset(tif.c_str(), dataset.out()));
  ASSERT_OK(query<IRasterDatasetEdit>(dataset)->putref_AttributeTable(createPoints(L"names", 3).get()));
  // Lets go of the dataset before the file is loaded by its path; the variable serves again for
  // the received raster.
  dataset.reset();
  const auto value = create<IGPRasterData>(CLSID_GPRasterData);
  ASSERT_OK(GPServerUtil::LoadRasterData(valueAt(tif, L"GPRasterLayer").get(),
                                         folder.path().wstring().c_str(), L"sent.tif", L"TIFF",
                                         qiroGDSTransportTypeEmbedded, nullptr, value.get()));
  FileSystemPath target(folder.file(L"received.tif"));
  ComPtr<IDataElement> element;
  ComPtr<ITable> table;
  ComPtr<IRaster> raster;
  ASSERT_OK(GPServerUtil::SaveRasterData(value.get(), target, true, element.out()));
  // Opened anew from the target, so the table must have come through the value. Its three rows are
  // numbered from 0, which gives "0 1 2".
  ASSERT_OK(RasterUtil::OpenRasterDataset(target, dataset.out()));
  ASSERT_OK(dataset->CreateFullRaster(raster.out()));
  ASSERT_OK(raster->get_AttributeTable(table.out()));
  ASSERT_TRUE(table);
  EXPECT_EQ(valuesOf(table.get(), L"NUM"), "0 1 2");
}

// "sheet.wld" says where "sheet.jpg" lies, or where one lay that is gone.
TEST_F(ServiceValues, PutPicturesWhereTheyLayWhateverIsThere) {
  const auto value = create<IGPRasterData>(CLSID_GPRasterData);
  // The driver is PNG whatever extension the name has, so the neighbour sheet.jpg is there for its
  // name and not for its content.
  const auto picture = [&](const char* name) {
    run("gdal_create -q -of PNG -outsize 9 9 -bands 3 '" + (folder.path() / name).string() + "'");
  };
  picture("sent.png");
  ComPtr<IGDSData> data;
  ComPtr<IDataElement> element;
  FileSystemPath sent(folder.file(L"sent.png"));
  // The value is put together by hand from bytes and a format, without LoadRasterData. The picture
  // was created with no place on the map, so any place found later came from the folder.
  ASSERT_OK(GPServerUtil::LoadGDSData(sent, qiroGDSTransportTypeEmbedded, data.out()));
  value->put_Format(L"png");
  value->putref_Data(data.get());
  // In the first round the world file belongs to no picture and has to go. In the second sheet.jpg
  // owns it, so it has to stay and still must not place the new picture.
  for (const bool isOfOthers : {false, true}) {
    if (isOfOthers) picture("sheet.jpg");
    std::filesystem::remove(folder.path() / "sheet.png");
    // A world file gives the pixel size, two rotations and the centre of the upper left pixel.
    // Half a pixel off 7000 puts the corner at 6996.5 and 7003.5, so gdalinfo would print "700" if
    // the new picture had taken this file.
    std::ofstream(folder.path() / "sheet.wld") << "7\n0\n0\n-7\n7000\n7000\n";
    FileSystemPath target(folder.file(L"sheet.png"));
    ASSERT_OK(GPServerUtil::SaveRasterData(value.get(), target, true, element.out()));
    EXPECT_EQ(run("gdalinfo '" + narrow(target.view()) + "'").find("700"), std::string::npos);
    EXPECT_EQ(FileExists(folder.file(L"sheet.wld")), isOfOthers);
  }
}

// What lay beside the old raster would be taken for the new one's: its table, and its statistics.
TEST_F(ServiceValues, ReplaceRastersWithAllThatIsBesideThem) {
  namespace fs = std::filesystem;
  // Makes a raster with a table of the given number of rows and a statistics file beside it. The
  // copy throws if the name exists already, so a name can be used once per test.
  const auto writeRaster = [&](const std::string& name, const wchar_t* table, int rows) {
    fs::copy_file(sampleData("elevation.tif"), folder.path() / name);
    ComPtr<IRasterDataset> dataset;
    ASSERT_OK(RasterUtil::OpenRasterDataset(folder.file(fromUtf8(name)).c_str(), dataset.out()));
    ASSERT_OK(query<IRasterDatasetEdit>(dataset)->putref_AttributeTable(createPoints(table, rows).get()));
    ASSERT_TRUE(writeFileWhole(folder.file(fromUtf8(name + ".aux.xml")), "<PAMDataset/>"));
  };
  // Opens the raster afresh, so the answer tells what is on disk now. A step that yields nothing
  // leads to "none" instead of a null being used.
  const auto tableOf = [&](const wchar_t* name) -> std::string {
    ComPtr<IRasterDataset> dataset;
    ComPtr<IRaster> raster;
    ComPtr<ITable> table;
    EXPECT_OK(RasterUtil::OpenRasterDataset(folder.file(name).c_str(), dataset.out()));
    if (dataset) dataset->CreateFullRaster(raster.out());
    if (raster) raster->get_AttributeTable(table.out());
    return table ? valuesOf(table.get(), L"NUM") : "none";
  };
  // Hands the result back unchecked, since some calls below are meant to fail.
  const auto load = [&](const std::wstring& from, const wchar_t* to, qiroGDSTransportType type,
                        IGPRasterData* value) {
    return GPServerUtil::LoadRasterData(valueAt(from, L"GPRasterLayer").get(),
                                        folder.path().wstring().c_str(), to, L"TIFF", type, nullptr, value);
  };
  const auto value = create<IGPRasterData>(CLSID_GPRasterData);
  const std::wstring plain = sampleData("elevation.tif").wstring();
  writeRaster("three.tif", L"three", 3), writeRaster("two.tif", L"two", 2);
  // The source does not exist. The old raster must keep its table of three rows, so nothing beside
  // the target may be cleared before the new data is known to be there.
  EXPECT_TRUE(FAILED(load(folder.file(L"gone.tif"), L"three.tif", qiroGDSTransportTypeUrl, value.get())));
  pendingError();
  EXPECT_EQ(tableOf(L"three.tif"), "0 1 2");
  // Both rasters have tables, so the number of rows tells whose is found: "0 1" is from two.tif,
  // and "0 1 2" would be the old one.
  EXPECT_OK(load(folder.file(L"two.tif"), L"three.tif", qiroGDSTransportTypeUrl, value.get()));
  EXPECT_EQ(tableOf(L"three.tif"), "0 1");
  // The new raster brings no table to overwrite the old one with, so the old one has to be removed
  // outright.
  EXPECT_OK(load(plain, L"three.tif", qiroGDSTransportTypeUrl, value.get()));
  EXPECT_EQ(tableOf(L"three.tif"), "none");

  ComPtr<IDataElement> element;
  FileSystemPath target(folder.file(L"two.tif"));
  // Data without content makes saving fail, and again the raster at the target must keep what it
  // had.
  value->putref_Data(create<IGDSData>(CLSID_GDSData).get());
  EXPECT_TRUE(FAILED(GPServerUtil::SaveRasterData(value.get(), target, true, element.out())));
  pendingError();
  EXPECT_EQ(tableOf(L"two.tif"), "0 1");
  // Fills the same value with real data again, after which the same target can be replaced.
  EXPECT_OK(load(plain, L"sent.tif", qiroGDSTransportTypeEmbedded, value.get()));
  EXPECT_OK(GPServerUtil::SaveRasterData(value.get(), target, true, element.out()));
  EXPECT_EQ(tableOf(L"two.tif"), "none");
  for (const char* const name : {"two.tif", "three.tif"})
    EXPECT_FALSE(fs::exists(folder.path() / (std::string(name) + ".vat.dbf"))) << name;
}

TEST_F(ServiceValues, AreFetchedFromTheirAddressOrTheFailureIsTold) {
  LoopbackServer server;
  server.answer("/plan.txt", {.body = "the plan"});
  const auto file = create<IGPDataFile>(CLSID_GPDataFile);
  const auto data = create<IGDSData>(CLSID_GDSData);
  data->put_TransportType(qiroGDSTransportTypeUrl);
  // The data is attached before it has an address. The later put_URL calls change this one object,
  // and the file value has to see them.
  file->putref_Data(data.get());
  FileSystemPath target(folder.file(L"plan.txt"));
  ComPtr<IDataElement> element;
  std::string bytes;
  data->put_URL(server.url(L"/plan.txt").c_str());
  ASSERT_OK(GPServerUtil::SaveDataFile(file.get(), target, element.out()));
  ASSERT_TRUE(readFile(target.view(), bytes));
  EXPECT_EQ(bytes, "the plan");
  // One address the server has no answer for and two of other schemes. After each failure no
  // element may be handed out, although the first fetch gave one.
  for (const std::wstring& url :
       {server.url(L"/none.txt"), std::wstring(L"file:///etc/passwd"), std::wstring(L"ftp://host/a")}) {
    data->put_URL(url.c_str());
    EXPECT_TRUE(FAILED(GPServerUtil::SaveDataFile(file.get(), target, element.out()))) << narrow(url);
    EXPECT_FALSE(element);
  }
}

}  // namespace
}  // namespace qiro
