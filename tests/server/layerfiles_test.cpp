// Results as KMZ files, read by a program that is not ours.
#include "qiro/server/layerfiles.h"

#include "platform/carto/joins.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/renderer.h"
#include "platform/geodatabase/relationship.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/messages.h"
#include "platform/os/files.h"
#include "platform/server/serverlogger.h"
#include "qiro/server/filevalues.h"
#include "qiro/server/recordsets.h"
#include "tests/support/geodatabase.h"

namespace qiro {
namespace {

using namespace test;

// Writes layers and tool results to KMZ files and layer packages, then looks at them from outside:
// GDAL's command-line tools, unzip and grep read the file, and their printed text is compared. A
// test makes its data in the geodatabase or the temporary folder that come from the base class,
// hands a layer or a list of values to GPServerUtil, and asks a shell command about the result in
// that folder. Expected numbers follow from createPoints, which counts from 0: the last of four
// rows has NUM 3, the name p3 and the point (3 3).
class LayerFiles : public Geodatabase {
 protected:
  // Names the table by its path in a feature layer value and lets LoadRecordSet turn that into a
  // value that holds the rows. A failure is reported but does not end the test, so the caller may
  // then get an empty pointer.
  ComPtr<IGPValue> records(const wchar_t* table) {
    ComPtr<IGPValue> value;
    const auto layer = create<IGPValue>(CLSID_GPFeatureLayer);
    ComPtr<IGPMessage> message;
    layer->SetAsText(path(table).c_str(), message.out());
    EXPECT_OK(GPServerUtil::LoadRecordSet(layer.get(), nullptr, value.out()));
    return value;
  }
  // The narrow form of a path in the test's folder, to be pasted into shell commands. It goes in
  // without quotes, so names with spaces would fall apart there.
  std::string file(const wchar_t* name) { return (folder.path() / narrow(name)).string(); }
};

// One row gets a name full of characters that mean something in XML, and ogrinfo must give it back
// as text. The two characters that XML cannot hold are left out, while the brackets, the quotes,
// the ampersand and the "]]>" that would close a CDATA section survive.
TEST_F(LayerFiles, HaveAllFeaturesWithTheirAttributes) {
  const auto points = createPoints(L"points", 4);
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  points->Search(where(L"NUM = 2").get(), VARIANT_FALSE, rows.out());
  rows->NextRow(row.out());
  ASSERT_OK(setValue(row.get(), L"NAME",
                     Variant(L"<b> & \"\xFFFE"
                             L"grün\x1F\" ]]>")));  // XML has no such letters
  ASSERT_OK(row->Store());

  // Two layers and a text: each layer gets a file of its own.
  const auto values = create<IGPValues>(CLSID_GPValues);
  // This value has an address instead of rows of its own. It goes through the same call as the
  // others and must come out as the very same object, not as a file.
  const auto remote = create<IGPRecordSetUrl>(CLSID_GPFeatureRecordSetLayer);
  remote->InitFromUrl(L"https://host/roads/0", L"", L"", nullptr);
  values->Add(records(L"points").get()), values->Add(create<IGPValue>(CLSID_GPString).get());
  values->Add(records(L"points").get()), values->Add(query<IGPValue>(remote).get());
  // Layers inside of a list are written too and go on with the same count. Elements 0 and 2 make
  // the file without a number and number 1, and the two in this list make 2 and 3; the text and
  // the address take no number.
  const auto list = create<IGPMultiValue>(CLSID_GPMultiValue);
  for (int i = 0; i < 2; ++i) list->AddValue(records(L"points").get());
  values->Add(query<IGPValue>(list).get());
  String output = folder.path().wstring();
  ASSERT_OK(GPServerUtil::ProcessFormat(values.get(), BString(L"kml"), nullptr, output));
  ComPtr<IGPValue> last, text;
  // The positions are those of the adding above: 1 is the text and 3 the address. Both are asked
  // for after the call, as ProcessFormat works on the list itself.
  values->get_Element(3, last.out()), values->get_Element(1, text.out());
  EXPECT_TRUE(isSameObject(last.get(), query<IGPValue>(remote).get())) << "an address stays";
  EXPECT_TRUE(query<IGPString>(text));
  for (const wchar_t* const other : {L"1", L"2", L"3"})  // the last two in the list
    ASSERT_TRUE(FileExists(folder.file(std::wstring(L"_vqc_features") + other + L".kmz")));
  const std::string seen = answerOf("ogrinfo -ro -al " + file(L"_vqc_features.kmz"));
  EXPECT_NE(seen.find("Feature Count: 4"), std::string::npos) << seen;
  EXPECT_NE(seen.find("NUM (Integer) = 3"), std::string::npos) << seen;
  EXPECT_NE(seen.find("<b> & \"grün\" ]]>"), std::string::npos) << seen;
  EXPECT_NE(seen.find("POINT (3 3)"), std::string::npos) << seen;
}

// Its conditions are about that, too.
TEST_F(LayerFiles, HaveWhatIsJoinedToTheirLayer) {
  // Both tables have NUM from 0 to 3, so the join pairs the rows one to one. The definition speaks
  // of notes.NUM, a field that the layer has through its join alone: rows 2 and 3 stay, and the
  // file must have the names of both tables, with the table before the name to tell them apart.
  const auto lots = createPoints(L"lots", 4), notes = createPoints(L"notes", 4);
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ComPtr<IRelationshipClass> related;
  ComPtr<IGPValue> written;
  layer->putref_FeatureClass(query<IFeatureClass>(lots).get()), query<ILayer>(layer)->put_Name(L"lots");
  ASSERT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                ->OpenRelationshipClass(L"r", query<IObjectClass>(notes).get(), L"NUM",
                                        query<IObjectClass>(lots).get(), L"NUM", L"", L"",
                                        qiroRelCardinalityOneToMany, related.out()));
  ASSERT_OK(query<IJoinHost>(layer)->AddJoin(related.get(), qiroLeftOuterJoin));
  ASSERT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(L"notes.NUM > 1"));
  ASSERT_OK(GPServerUtil::LayerToKML(query<ILayer>(layer).get(), nullptr, folder.file(L"lots.kmz").c_str(),
                                     written.out()));
  const std::string seen = answerOf("ogrinfo -ro -al " + file(L"lots.kmz"));
  EXPECT_NE(seen.find("Feature Count: 2"), std::string::npos) << seen;
  EXPECT_NE(seen.find("notes.NAME (String) = p3"), std::string::npos) << seen;
  EXPECT_NE(seen.find("lots.NAME (String) = p3"), std::string::npos) << seen;
}

// A place that is no number, and one that the map of the layer has and the globe has not.
TEST_F(LayerFiles, HaveFeaturesWithoutShapesWhereTheseLieNowhere) {
  // Three rows are stored and three must be in the file, two of them without a shape. The loss is
  // no error of the export, but the log has to tell how many rows it concerns.
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ComPtr<IFeatureClass> lots;
  ComPtr<ICursor> rows;
  ComPtr<IRowBuffer> row;
  ComPtr<IGPValue> written;
  std::string log;
  // UTM zone 33 puts x = 500000 on its central meridian, 15 degrees east, and 500000 metres north
  // of the equator is about 4.5 degrees. This is where the "POINT (15.0 4.5" below comes from; 1e9
  // metres lies far outside of what can be turned into degrees.
  ASSERT_OK(features->CreateFeatureClass(
      L"lots",
      makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint, 32633)}).get(),
      nullptr, nullptr, qiroFTSimple, L"Shape", L"", lots.out()));
  query<ITable>(lots)->CreateRowBuffer(row.out()), query<ITable>(lots)->Insert(VARIANT_TRUE, rows.out());
  for (const double x : {500000.0, 1e9, 0.0}) {
    ASSERT_OK(setValue(row.get(), L"Shape", pointAt(x, x)));
    ASSERT_OK(rows->InsertRow(row.get(), nullptr));
  }
  ASSERT_OK(rows->Flush());
  // The third row was stored with the point (0, 0) to have a row at all; its shape is replaced
  // here directly in the table. That needs the Flush before it, and ids that count from 1.
  ASSERT_OK(workspace->ExecuteSQL(
      L"UPDATE lots SET Shape = x'47500001797F00000101000000000000000000F07F000000000000F07F' WHERE OBJECTID = 3"));
  layer->putref_FeatureClass(lots.get());
  // Lines are joined without anything between them, so the comparison at the end also fails if the
  // export says more than this one sentence.
  ServerLogger::writeThrough(
      [&](std::int32_t, std::int32_t, const std::wstring& line) { log += narrow(line); });
  // EXPECT and not ASSERT: a return from here would skip the reset below and leave the logger with
  // a function that writes to a string which is gone.
  EXPECT_OK(GPServerUtil::LayerToKML(query<ILayer>(layer).get(), nullptr, folder.file(L"lots.kmz").c_str(),
                                     written.out()));
  ServerLogger::writeThrough({});
  const std::string seen = answerOf("ogrinfo -ro -al " + file(L"lots.kmz"));
  EXPECT_NE(seen.find("Feature Count: 3"), std::string::npos) << seen;
  EXPECT_NE(seen.find("POINT (15.0 4.5"), std::string::npos) << seen;
  EXPECT_EQ(log, "The file: 2 rows were written without a shape, as that has no longitude and latitude.");
}

// Degrees without a coordinate system have their place; metres would get any.
TEST_F(LayerFiles, RefuseMetresOfWhichNobodyKnowsWhereTheyAre) {
  // The geometry definition gets a type and no spatial reference, so the export has just the
  // numbers themselves to judge by.
  const auto definition = create<IGeometryDefEdit>(CLSID_GeometryDef);
  const auto shape = makeField(L"Shape", qiroFieldTypeGeometry);
  definition->put_GeometryType(qiroGeometryPoint);
  query<IFieldEdit>(shape)->putref_GeometryDef(query<IGeometryDef>(definition).get());
  const auto fields = makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shape});
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ComPtr<IFeatureClass> lots;
  ASSERT_OK(features->CreateFeatureClass(L"lots", fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape", L"",
                                         lots.out()));
  layer->putref_FeatureClass(lots.get());
  // The rows add up, as both rounds insert into the same table. The first export sees x = 8.5
  // alone and succeeds; the second sees 8.5 and 683000, and one place beyond the range of degrees
  // is enough to refuse the whole layer. With the pairs turned round, 8.5 would be refused as
  // well.
  for (const auto& [x, isKnown] : {std::pair(8.5, true), std::pair(683000.0, false)}) {
    ComPtr<ICursor> rows;
    ComPtr<IRowBuffer> row;
    ComPtr<IGPValue> written;
    query<ITable>(lots)->CreateRowBuffer(row.out()), query<ITable>(lots)->Insert(VARIANT_TRUE, rows.out());
    ASSERT_OK(setValue(row.get(), L"Shape", pointAt(x, 47)));
    rows->InsertRow(row.get(), nullptr), rows->Flush();
    EXPECT_EQ(SUCCEEDED(GPServerUtil::LayerToKML(query<ILayer>(layer).get(), nullptr,
                                                 folder.file(L"lots.kmz").c_str(), written.out())),
              isKnown)
        << x;
  }
}

// As the map draws them: by several fields, by one field divided by another, and not at all outside of the classes.
TEST_F(LayerFiles, DrawFeaturesAsTheirLayerDoes) {
  // The same four points are written with five renderers, and the styles of the placemarks are
  // compared as a short text: "#s0" is the first class or value, "#s" the default symbol, and "-"
  // a feature that is hidden.
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  layer->putref_FeatureClass(query<IFeatureClass>(createPoints(L"points", 4)).get());
  const auto marker = query<ISymbol>(create<IUnknown>(CLSID_SimpleMarkerSymbol));
  const auto values = create<IUniqueValueRenderer>(CLSID_UniqueValueRenderer),
             all = create<IUniqueValueRenderer>(CLSID_UniqueValueRenderer);
  for (const auto& renderer : {values, all}) {
    query<IUniqueValueFields>(renderer)->put_Field(0, L"NUM");
    query<IUniqueValueFields>(renderer)->put_Field(1, L"NAME");
    // Values of several fields are one text, joined by a comma and a space in the order of the
    // fields. "2, p2" is added first, so row 2 gets #s0 and row 1 gets #s1, which shows that
    // styles are numbered by the renderer and not by the rows.
    renderer->AddValue(L"2, p2", L"", marker.get()), renderer->AddValue(L"1, p1", L"", marker.get());
  }
  // The other renderer stays without a default symbol, and this alone decides whether rows 0 and 3
  // are drawn with "#s" or hidden.
  all->put_DefaultSymbol(marker.get());
  // Makes two classes, one that holds just 1 and one that goes from there up to 2. With an empty
  // divisor NUM itself is classed: 0 lies below the minimum and 3 above the last break, so both
  // are hidden, while 1 and 2 get #s0 and #s1.
  const auto breaksOf = [&](const wchar_t* divisor) {
    const auto renderer = create<IClassBreaksRenderer>(CLSID_ClassBreaksRenderer);
    query<IClassBreaksFields>(renderer)->put_Field(L"NUM");
    query<IClassBreaksFields>(renderer)->put_SecondField(divisor);
    renderer->put_MinimumBreak(1), renderer->put_BreakCount(2);
    renderer->put_Break(0, 1), renderer->put_Break(1, 2);
    for (const std::int32_t i : {0, 1}) renderer->put_Symbol(i, marker.get());
    return renderer;
  };
  // With NUM divided by NUM, rows 1 to 3 all give 1 and fall into the first class, and 0 divided
  // by 0 has no class. With a field that does not exist the export still succeeds, but no feature
  // has a style and none is hidden.
  const std::pair<ComPtr<IUnknown>, std::string> cases[] = {
      {query<IUnknown>(values), "- #s1 #s0 - "},
      {query<IUnknown>(all), "#s #s1 #s0 #s "},
      {query<IUnknown>(breaksOf(L"")), "- #s0 #s1 - "},
      {query<IUnknown>(breaksOf(L"NUM")), "- #s0 #s0 #s0 "},
      {query<IUnknown>(breaksOf(L"GONE")), ""}};
  for (const auto& [renderer, drawn] : cases) {
    ComPtr<IGPValue> written;
    query<IGeoFeatureLayer>(layer)->putref_Renderer(query<IFeatureRenderer>(renderer).get());
    ASSERT_OK(GPServerUtil::LayerToKML(query<ILayer>(layer).get(), nullptr, folder.file(L"p.kmz").c_str(),
                                       written.out()));
    // grep prints the hidden marks and the style references in the order of the document, sed
    // makes "-" of the former, and tr puts them on one line. Hence the blank at the end of the
    // expected texts.
    EXPECT_EQ(answerOf("unzip -p " + file(L"p.kmz") +
                       " doc.kml | grep -oE '<visibility>0|#s[0-9]*' | sed 's/.*>0/-/' | tr '\\n' ' '"),
              drawn);
    // Without this, a round that wrote nothing would be compared with the file of the round before
    // it.
    std::filesystem::remove(file(L"p.kmz"));
  }
}

// A raster becomes a picture beside the document in the same archive. Two cases must fail: a
// target in a folder that does not exist, and a raster whose place on the globe is unknown.
TEST_F(LayerFiles, ShowRastersOverTheGround) {
  const auto layer = create<IRasterLayer>(CLSID_RasterLayer);
  ComPtr<IGPValue> written;
  ASSERT_OK(layer->CreateFromFilePath(sampleData("elevation.tif").wstring().c_str()));
  ASSERT_OK(GPServerUtil::LayerToKML(query<ILayer>(layer).get(), nullptr, folder.file(L"heights.kmz").c_str(),
                                     written.out()));
  const std::string seen = answerOf("unzip -l " + file(L"heights.kmz"));
  EXPECT_NE(seen.find("doc.kml"), std::string::npos) << seen;
  EXPECT_NE(seen.find("picture.png"), std::string::npos) << seen;
  EXPECT_EQ(GPServerUtil::LayerToKML(query<ILayer>(layer).get(), nullptr, folder.file(L"no/such.kmz").c_str(),
                                     written.out()) < 0,
            true);
  // Metres without a coordinate system lie nowhere.
  answerOf("gdal_translate -q -co PROFILE=BASELINE -co TFW=YES '" + sampleData("elevation.tif").string() +
           "' " + file(L"metres.tif"));
  // The baseline profile writes no GeoTIFF tags and the world file has just numbers, but GDAL may
  // keep the coordinate system in this file at the side. The raster would then have a place again
  // and the refusal below would not come.
  std::filesystem::remove(file(L"metres.tif.aux.xml"));
  ASSERT_OK(layer->CreateFromFilePath(folder.file(L"metres.tif").c_str()));
  EXPECT_TRUE(FAILED(GPServerUtil::LayerToKML(query<ILayer>(layer).get(), nullptr,
                                              folder.file(L"metres.kmz").c_str(), written.out())));
  EXPECT_NE(pendingError().find("no coordinate system"), std::string::npos);
}

// A photo and a raster with a colour table have colours of their own; a renderer goes before them.
TEST_F(LayerFiles, ShowRastersInTheirColours) {
  // Two by two pixels of one degree each. A file has the same value in all of its pixels, so it is
  // enough to look at the one at 0 0 later.
  const std::string grid = " -outsize 2 2 -a_srs EPSG:4326 -a_ullr 0 2 2 0 ";
  answerOf("gdal_create -ot Byte -bands 3 -burn 200 -burn 100 -burn 50 -co PHOTOMETRIC=RGB" + grid +
           file(L"photo.tif"));
  answerOf(
      "gdal_create -ot Byte -bands 4 -burn 200 -burn 100 -burn 50 -burn 60 -co PHOTOMETRIC=RGB -co ALPHA=YES" +
      grid + file(L"glass.tif"));
  // Missing means that all bands have the missing value. Here only red is 255, so the pixel stays
  // visible; in the border file, where a single burn value fills the three bands, the pixel
  // becomes transparent.
  answerOf("gdal_create -ot Byte -bands 3 -burn 255 -burn 200 -burn 0 -a_nodata 255" + grid +
           file(L"yellow.tif"));
  answerOf("gdal_create -ot Byte -bands 3 -burn 255 -a_nodata 255" + grid + file(L"border.tif"));
  answerOf("gdal_create -ot Byte -bands 2 -burn 0 -burn 60 -co ALPHA=YES" + grid + file(L"grey.tif"));
  // The bands lie in the order blue, green, red and say so in their colour interpretation. The
  // expected text is the same as for the photo, so the export has to go by what bands say and not
  // by their position; the next file does this with alpha in front.
  answerOf("gdal_translate -q -b 3 -b 2 -b 1 -colorinterp blue,green,red -co PHOTOMETRIC=MINISBLACK " +
           file(L"photo.tif") + " " + file(L"turned.tif"));
  answerOf(
      "gdal_translate -q -b 4 -b 3 -b 2 -b 1 -colorinterp alpha,blue,green,red -co PHOTOMETRIC=MINISBLACK " +
      file(L"glass.tif") + " " + file(L"first.tif"));
  answerOf("gdal_create -ot Byte -burn 1" + grid + file(L"plain.tif"));
  // A colour table is put into the text of the VRT by hand, and the TIFF is made from that. The
  // pixels have the value 1, which is the second entry, thus 10 20 30. The replacement depends on
  // GDAL writing the grey interpretation exactly so.
  answerOf("gdal_translate -q -of VRT " + file(L"plain.tif") + " " + file(L"table.vrt") +
           " && sed -i 's|<ColorInterp>Gray</ColorInterp>|<ColorInterp>Palette</ColorInterp><ColorTable>"
           "<Entry c1=\"0\" c2=\"0\" c3=\"0\" c4=\"255\"/><Entry c1=\"10\" c2=\"20\" c3=\"30\" c4=\"255\"/>"
           "</ColorTable>|' " +
           file(L"table.vrt") + " && gdal_translate -q " + file(L"table.vrt") + " " + file(L"table.tif"));
  // Raster, transparency in percent, the picture's pixel as red, green, blue and alpha, and the
  // overlay's colour. KML writes alpha first: 50 percent of 255 is about 128, or 80 in
  // hexadecimal. The picture itself keeps its alpha of 255, so the transparency is not applied
  // twice.
  const std::tuple<const wchar_t*, std::int16_t, std::string, std::string> cases[] = {
      {L"photo.tif", 0, "200 100 50 255 ", "ffffffff"},  {L"photo.tif", 50, "200 100 50 255 ", "80ffffff"},
      {L"glass.tif", 0, "200 100 50 60 ", "ffffffff"},   {L"table.tif", 0, "10 20 30 255 ", "ffffffff"},
      {L"yellow.tif", 0, "255 200 0 255 ", "ffffffff"},  // one of its numbers means "missing" elsewhere
      {L"border.tif", 0, "255 255 255 0 ", "ffffffff"},  {L"grey.tif", 0, "0 0 0 60 ", "ffffffff"},
      {L"turned.tif", 0, "200 100 50 255 ", "ffffffff"}, {L"first.tif", 0, "200 100 50 60 ", "ffffffff"},
  };
  for (const auto& [raster, transparency, colors, overlay] : cases) {
    SCOPED_TRACE(narrow(raster));
    ComPtr<IGPValue> written;
    const auto layer = create<IRasterLayer>(CLSID_RasterLayer);
    ASSERT_OK(layer->CreateFromFilePath(folder.file(raster).c_str()));
    ASSERT_OK(query<ILayerEffects>(layer)->put_Transparency(transparency));
    ASSERT_OK(GPServerUtil::LayerToKML(query<ILayer>(layer).get(), nullptr, folder.file(L"r.kmz").c_str(),
                                       written.out()));
    // One value is printed for each band, so the four numbers also prove that the picture has an
    // alpha band where the raster had none.
    EXPECT_EQ(
        answerOf("gdallocationinfo -valonly /vsizip/" + file(L"r.kmz") + "/picture.png 0 0 | tr '\\n' ' '"),
        colors);
    // Finds the two digits of alpha before a white colour. Several matches would be joined into
    // one text, so this also fails if the document has more than one.
    EXPECT_EQ(
        answerOf("unzip -p " + file(L"r.kmz") + " doc.kml | grep -oE '[0-9a-f]{2}ffffff' | tr -d '\\n'"),
        overlay);
    std::filesystem::remove(file(L"r.kmz"));
  }
}

// Somewhere else, with the original data gone.
TEST_F(LayerFiles, ArePackagesThatOpenAnywhere) {
  // The package is unpacked in another folder and opened from there. It must have no path of the
  // folder that it came from, since such a path would work on this machine and nowhere else.
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ComPtr<IGPValue> written;
  layer->putref_FeatureClass(query<IFeatureClass>(createPoints(L"points", 4)).get());
  query<ILayer>(layer)->put_Name(L"Points");
  query<ILayerDefinition>(layer)->put_DefinitionExpression(L"NUM > 1");
  ASSERT_OK(GPServerUtil::LayerToLayerPackage(query<ILayer>(layer).get(), nullptr,
                                              folder.file(L"points.lpk").c_str(), written.out()));
  const TemporaryFolder elsewhere;
  const std::string there = elsewhere.path().string();
  answerOf("cd " + there + " && unzip -q " + file(L"points.lpk"));
  EXPECT_EQ(answerOf("grep -rl '" + folder.path().string() + "' " + there), "") << "names of this machine";
  // The rows have to come from the copy in the package from here on, not from the workspace that
  // the test had open.
  closeWorkspace();
  ComPtr<ILayer> opened;
  ComPtr<IFeatureClass> shown;
  // The file inside is called after the layer, "Points", and not after the package or the table.
  ASSERT_OK(openLayerFile(elsewhere.file(L"v105/Points.lyr").c_str(), opened.out()));
  ASSERT_OK(query<IFeatureLayer>(opened)->get_FeatureClass(shown.out()));
  ASSERT_TRUE(shown);
  // The class has all four rows although the definition shows two. Data are packed whole, and the
  // condition travels in the layer file, where it can still be changed.
  EXPECT_EQ(count(query<ITable>(shown).get()), 4);
  BString definition;
  query<ILayerDefinition>(opened)->get_DefinitionExpression(definition.out());
  EXPECT_EQ(definition, L"NUM > 1");
}

// As a service's client sent them, or a tool made them without a place.
TEST_F(LayerFiles, PackRowsThatLieInMemory) {
  // These rows have no dataset that could be copied, so the package must get a GeoPackage written
  // from memory. The comparison is with one whole line, so it also fails if unzip does, or if a
  // second table turns up.
  createPoints(L"points", 4);
  ComPtr<ILayer> layer;
  ComPtr<IGPValue> written;
  ASSERT_OK(GPServerUtil::CreateLayerFromRecordSet(query<IGPFeatureRecordSetLayer>(records(L"points")).get(),
                                                   layer.out()));
  ASSERT_OK(GPServerUtil::LayerToLayerPackage(layer.get(), nullptr, folder.file(L"rows.lpk").c_str(),
                                              written.out()));
  const TemporaryFolder elsewhere;
  const std::string there = elsewhere.path().string();
  EXPECT_EQ(answerOf("cd " + there + " && unzip -q " + file(L"rows.lpk") +
                     " && ogrinfo -ro -al -so $(find -name '*.gpkg') | grep 'Feature Count'"),
            "Feature Count: 4\n");
}

}  // namespace
}  // namespace qiro
