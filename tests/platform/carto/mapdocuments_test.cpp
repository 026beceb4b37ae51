/*
 * Checks that map documents keep everything when they are saved, opened, moved and copied. A
 * fixture builds a document in a temporary folder with a joined point layer, a shapefile, a raster
 * and a picture; its content is read as text and compared before and after the folder moves. Other
 * tests cover streams that other programs put into the file, damaged and too deeply nested
 * documents, the time it takes to open a large one, and field settings reached through two
 * interfaces.
 */
#include <ctime>
#include <filesystem>
#include <limits>

#include "platform/carto/joins.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/map.h"
#include "platform/carto/renderer.h"
#include "platform/com/clone.h"
#include "platform/com/storage.h"
#include "platform/gp/fieldvalues.h"
#include "platform/os/files.h"
#include "platform/text/objectstream.h"
#include "tests/support/geodatabase.h"
#include "tests/support/mapcontent.h"

namespace qiro::test {
namespace {

ComPtr<IMapDocument> newDocument(const std::wstring& path) {
  const auto document = create<IMapDocument>(CLSID_MapDocument);
  EXPECT_OK(document->New(path.c_str()));
  return document;
}
ComPtr<IMapDocument> opened(const std::wstring& path) {
  const auto document = create<IMapDocument>(CLSID_MapDocument);
  EXPECT_OK(document->Open(path.c_str(), L""));
  return document;
}
ComPtr<IMap> mapOf(const ComPtr<IMapDocument>& document) {
  ComPtr<IMap> map;
  // A new document already has one map, so index 0 works without adding any.
  EXPECT_OK(document->get_Map(0, map.out()));
  return map;
}
ComPtr<ILayer> layerOf(ITable* table, const wchar_t* name = L"") {
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  EXPECT_OK(query<ILayer>(layer)->put_Name(name));
  EXPECT_OK(layer->putref_FeatureClass(query<IFeatureClass>(table).get()));
  return query<ILayer>(layer);
}

class MapDocuments : public Geodatabase {
 protected:
  ComPtr<IRelationshipClass> related(ITable* origin, const wchar_t* originKey, ITable* destination,
                                     const wchar_t* destinationKey) {
    // The origin is the one side of the relationship. The join below has notes as its origin and
    // points as its destination, the relate the other way round.
    const auto relationships = create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory);
    ComPtr<IRelationshipClass> result;
    EXPECT_OK(relationships->OpenRelationshipClass(L"r", query<IObjectClass>(origin).get(), originKey,
                                                   query<IObjectClass>(destination).get(), destinationKey,
                                                   L"", L"", qiroRelCardinalityOneToMany, result.out()));
    return result;
  }
  // Countries of a shapefile, points with a joined table and a relate, a raster, a picture.
  void makeMap(const std::wstring& path) {
    const auto document = newDocument(path);
    const auto map = mapOf(document);
    map->put_Name(L"Towns");
    addPoints(*map);
    addShapefile(*map);
    const auto raster = create<IRasterLayer>(CLSID_RasterLayer);
    // The raster is copied into the folder of the document, so that it moves along with it.
    std::filesystem::copy_file(sampleData("elevation.tif"), folder.path() / "elevation.tif");
    EXPECT_OK(raster->CreateFromFilePath(folder.file(L"elevation.tif").c_str()));
    EXPECT_OK(map->AddLayer(query<ILayer>(raster).get()));
    ComPtr<IUnknown> page;
    EXPECT_OK(document->get_PageLayout(page.out()));
    const auto picture = create<IPictureElement>(CLSID_PictureElement);
    // No such picture is ever written to the folder. The element holds just a path, which the test
    // of moving relies on.
    EXPECT_OK(picture->put_FilePath(folder.file(L"logo.png").c_str()));
    EXPECT_OK(query<IElementContainerEdit>(page)->AddElement(query<IPageElement>(picture).get()));
    EXPECT_OK(document->Save(VARIANT_TRUE, VARIANT_FALSE));
  }
  void addPoints(IMap& map) {
    const auto points = createPoints(L"points", 6);
    const auto notes = createTable(L"notes", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID),
                                                         makeField(L"NUM", qiroFieldTypeInteger),
                                                         makeField(L"TEXT", qiroFieldTypeString, 20)}));
    // Notes exist for the numbers 0 to 3, while the points go up to 5, so after the outer join the
    // last two points have empty note fields.
    for (int i = 0; i < 4; ++i) {
      ComPtr<IRow> row;
      EXPECT_OK(notes->CreateRow(row.out()));
      EXPECT_OK(setValue(row.get(), L"NUM", Variant(i)));
      EXPECT_OK(setValue(row.get(), L"TEXT", Variant((L"note " + std::to_wstring(i)).c_str())));
      EXPECT_OK(row->Store());
    }
    const auto layer = layerOf(points.get(), L"Points");
    EXPECT_OK(query<IJoinHost>(layer)->AddJoin(related(notes.get(), L"NUM", points.get(), L"NUM").get(),
                                               qiroLeftOuterJoin));
    EXPECT_OK(query<IRelateEdit>(layer)->AddRelationshipClass(
        related(points.get(), L"NUM", notes.get(), L"NUM").get()));
    // Uses fields of both tables, so it can be evaluated only when the join has been restored. Of
    // the six points those with the numbers 2 and 3 remain: 0 and 1 fail the first part, and the
    // empty notes.NUM of 4 and 5 is not less than 9.
    EXPECT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(L"points.NUM > 1 AND notes.NUM < 9"));
    const auto renderer = create<IUniqueValueRenderer>(CLSID_UniqueValueRenderer);
    EXPECT_OK(query<IUniqueValueFields>(renderer)->put_Field(0, L"notes.TEXT"));
    // Of the two points that remain, just the one with the number 3 has this value.
    EXPECT_OK(renderer->AddValue(L"note 3", L"Three", nullptr));
    EXPECT_OK(query<IGeoFeatureLayer>(layer)->putref_Renderer(query<IFeatureRenderer>(renderer).get()));
    const auto label = create<ILabelExpression>(CLSID_LabelClass);
    // For the point with the number 3 this gives "p3: note 3", the text that the test looks for.
    EXPECT_OK(label->put_Expression(L"[points.NAME] & \": \" & [notes.TEXT]"));
    EXPECT_OK(query<ILabelClassCollectionEdit>(layer)->AddLabelClass(query<ILabelClass>(label).get()));
    const auto group = create<IGroupLayer>(CLSID_GroupLayer);
    // The points lie inside a hidden group, so nesting and visibility have to be kept as well.
    query<ILayer>(group)->put_Name(L"Group");
    query<ILayer>(group)->put_Visible(VARIANT_FALSE);
    EXPECT_OK(group->Add(layer.get()));
    EXPECT_OK(map.AddLayer(query<ILayer>(group).get()));
    const auto table = create<IStandaloneTable>(CLSID_StandaloneTable);
    EXPECT_OK(table->putref_Table(notes.get()));
    EXPECT_OK(query<IStandaloneTableCollection>(&map)->Add(table.get()));
  }
  void addShapefile(IMap& map) {
    copyData("shapefiles/countries", folder.path());
    const auto shapefiles = create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory);
    ComPtr<IWorkspace> place;
    ComPtr<IEnumDataset> datasets;
    ComPtr<IDataset> dataset;
    // For shapefiles the folder itself is the workspace, so the path that has to follow a move is
    // that of the folder.
    EXPECT_OK(shapefiles->OpenFromFile(folder.path().wstring().c_str(), 0, place.out()));
    EXPECT_OK(place->get_Datasets(qiroDTFeatureClass, datasets.out()));
    if (datasets->Next(dataset.out()) != S_OK) return;
    EXPECT_OK(map.AddLayer(layerOf(query<ITable>(dataset).get(), L"Shapes").get()));
  }
};

TEST_F(MapDocuments, ShowTheSameWhereverTheirFolderGoes) {
  makeMap(folder.file(L"town.mxd"));
  const std::string before = mapContent(folder.file(L"town.mxd"));
  // Two contents in which the data is missing could be equal too. These checks make sure that the
  // join, the label and the class of the renderer work and that all data is found before anything
  // is compared.
  EXPECT_NE(before.find("'p3: note 3'"), std::string::npos) << before;
  EXPECT_NE(before.find("class 0"), std::string::npos) << before;
  EXPECT_EQ(before.find("no data"), std::string::npos) << before;
  EXPECT_EQ(mapContentElsewhere(folder.file(L"town.mxd")), before);

  // The geodatabase lies in the folder that is about to be renamed, so it is closed first.
  closeWorkspace();
  const TemporaryFolder other;
  const std::filesystem::path moved = other.path() / "new";
  // The whole folder goes, and nothing is left at the old paths. The sources can be found only by
  // their place relative to the document.
  std::filesystem::rename(folder.path(), moved);
  EXPECT_EQ(mapContentElsewhere((moved / "town.mxd").wstring()), before);
  ComPtr<IUnknown> page;
  ComPtr<IPageElement> picture;
  BString path;
  ASSERT_OK(opened((moved / "town.mxd").wstring())->get_PageLayout(page.out()));
  ASSERT_OK(query<IElementContainer>(page)->Next(picture.out()));
  ASSERT_OK(query<IPictureElement>(picture)->get_FilePath(path.out()));
  EXPECT_EQ(toSystemPath(path.view()).parent_path(), folder.path()) << "there is no picture: it stays";
}

TEST_F(MapDocuments, KeepTheStreamsOfOthers) {
  constexpr const wchar_t* kOther = L"QIRO Vorlex";
  const std::wstring path = folder.file(L"town.mxd"), copy = folder.file(L"copy.mxd");
  ASSERT_OK(newDocument(path)->Save(VARIANT_TRUE, VARIANT_FALSE));
  {
    ComPtr<IStorage> storage;
    ComPtr<IStream> stream;
    ASSERT_OK(StgOpenStorage(path.c_str(), nullptr, STGM_READWRITE, nullptr, 0, storage.out()));
    ASSERT_OK(storage->CreateStream(kOther, STGM_CREATE, 0, 0, stream.out()));
    ASSERT_OK(WriteString(stream.get(), L"toolboxes"));
    ASSERT_OK(storage->Commit(0));
  }
  // Saves under another name a document that was opened with the foreign stream in it. The stream
  // has to be in the copy and must not have vanished from the original.
  ASSERT_OK(opened(path)->SaveAs(copy.c_str(), VARIANT_TRUE, VARIANT_FALSE));
  for (const std::wstring& file : {path, copy}) {
    ComPtr<IStorage> storage;
    ComPtr<IStream> stream;
    String text;
    ASSERT_OK(StgOpenStorage(file.c_str(), nullptr, STGM_READ, nullptr, 0, storage.out()));
    ASSERT_OK(storage->OpenStream(kOther, nullptr, STGM_READ, 0, stream.out()));
    ASSERT_OK(ReadString(stream.get(), text));
    EXPECT_EQ(text, String(L"toolboxes"));
  }
}

TEST_F(MapDocuments, RefuseWhatIsNoneAndWhatWouldNotOpenAgain) {
  const std::wstring path = folder.file(L"town.mxd");
  const auto document = newDocument(path);
  ASSERT_OK(mapOf(document)->AddLayer(layerOf(createPoints(L"points", 2).get()).get()));
  ASSERT_OK(document->Save(VARIANT_TRUE, VARIANT_FALSE));
  std::string whole;
  ASSERT_TRUE(readFile(path, whole));
  // Cuts the document at every seventh length, always short of the whole. Each piece must be
  // refused with a message that names the file.
  for (std::size_t size = 0; size < whole.size(); size += 7) {
    const auto damaged = create<IMapDocument>(CLSID_MapDocument);
    ASSERT_TRUE(writeFileWhole(folder.file(L"damaged.mxd"), whole.substr(0, size)));
    ASSERT_LT(damaged->Open(folder.file(L"damaged.mxd").c_str(), L""), 0) << size;
    ASSERT_NE(pendingError().find("damaged.mxd"), std::string::npos);
  }
  // The file is whole here, but it is a map, and a document of another kind must not accept it.
  EXPECT_LT(create<IGlobeDocument>(CLSID_GlobeDocument)->Open(path.c_str(), L""), 0);
  ComPtr<IGroupLayer> outermost = create<IGroupLayer>(CLSID_GroupLayer);
  // Wraps one group in another 250 times, which makes 251 levels. Saving such a map has to fail,
  // because the file could not be read again.
  for (int i = 0; i < 250; ++i) {
    const auto outer = create<IGroupLayer>(CLSID_GroupLayer);
    outer->Add(query<ILayer>(outermost).get());
    outermost = outer;
  }
  ASSERT_OK(mapOf(document)->AddLayer(query<ILayer>(outermost).get()));
  EXPECT_LT(document->Save(VARIANT_TRUE, VARIANT_FALSE), 0);
  std::string after;
  // Compared byte by byte with the file as it was saved before: a refused save must not have begun
  // to overwrite it.
  ASSERT_TRUE(readFile(path, after));
  EXPECT_EQ(after, whole) << "the document on disk stays";
}

TEST_F(MapDocuments, WithAThousandLayersOpenFast) {
  const std::wstring path = folder.file(L"many.mxd");
  {
    const auto document = newDocument(path);
    const auto layer = layerOf(createPoints(L"points", 2).get());
    // All thousand layers are copies of one layer and share its data, so the time measured below
    // is mostly that of reading layers and not of opening many tables.
    for (int i = 0; i < 1000; ++i) ASSERT_OK(mapOf(document)->AddLayer(cloneOf(layer).get()));
    ASSERT_OK(document->Save(VARIANT_TRUE, VARIANT_FALSE));
  }
  // The processor's time, whoever else works on the machine.
  constexpr auto kMillisecond = CLOCKS_PER_SEC / 1000;
  std::clock_t best = std::numeric_limits<std::clock_t>::max();
  for (int i = 0; i < 5; ++i) {
    const std::clock_t start = std::clock();
    const auto document = opened(path);
    // The smallest of five runs counts, which leaves out runs slowed down by a first load. The
    // document is released only at the end of the round, after the time has been taken.
    best = std::min(best, (std::clock() - start) / kMillisecond);
  }
  EXPECT_LT(best, 1000) << "twenty times what it takes";
  std::printf("A document with 1000 layers opens in %d ms\n", static_cast<int>(best));
}

// A field that is hidden stays hidden, whichever way the settings are read and written.
TEST_F(MapDocuments, FieldsHaveOneStoreOfSettings) {
  const auto layer = layerOf(createPoints(L"points", 1).get());
  const auto info = create<IGPFieldInfo>(CLSID_GPFieldInfo);
  ASSERT_OK(info->AddField(L"NUM", L"Number", VARIANT_FALSE, 0));
  ASSERT_OK(info->AddField(L"NAME", L"NAME", VARIANT_TRUE, 0));
  // Written through one interface, fetched and put back unchanged through the other, then read
  // through the first again. The hidden NUM and its new name must come out as they went in.
  ASSERT_OK(query<IFieldInfoHolder>(layer)->putref_FieldInfo(info.get()));
  ComPtr<IFieldInfoSet> set;
  ComPtr<IGPFieldInfo> after;
  ASSERT_OK(query<IFieldInfoSetHolder>(layer)->get_FieldInfoSet(set.out()));
  ASSERT_OK(query<IFieldInfoSetHolder>(layer)->putref_FieldInfoSet(set.get()));
  ASSERT_OK(query<IFieldInfoHolder>(layer)->get_FieldInfo(after.out()));
  EXPECT_TRUE(isEqualObject(info.get(), after.get()));
}

}  // namespace
}  // namespace qiro::test
