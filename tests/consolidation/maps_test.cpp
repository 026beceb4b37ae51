// Maps, layers and folders that are packed show the same elsewhere, where nothing of what they came from is
// left.
#include <fstream>

#include "platform/carto/joins.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/map.h"
#include "platform/carto/renderer.h"
#include "platform/com/clone.h"
#include "platform/os/files.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "tests/support/geodatabase.h"
#include "tests/support/mapcontent.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

std::string utf16(const std::string& text) {
  std::string result;
  for (const char c : text) result += std::string{c, '\0'};
  return result;
}
// The files below a folder that hold a text, in either form.
std::string filesWith(const fs::path& folder, const std::string& text) {
  std::string found;
  for (const auto& entry : fs::recursive_directory_iterator(folder)) {
    std::string bytes;
    if (!entry.is_regular_file() || !readFile(entry.path().wstring(), bytes)) continue;
    if (bytes.find(text) != std::string::npos || bytes.find(utf16(text)) != std::string::npos)
      found += entry.path().filename().string() + " ";
  }
  return found;
}

class PackedMaps : public OfEveryKind<Geodatabase> {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    fs::create_directories(sources);
    fs::create_directory(package);
  }

  ComPtr<IRelationshipClass> related(ITable* origin, const wchar_t* originKey, ITable* destination,
                                     const wchar_t* destinationKey) {
    const auto relationships = create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory);
    ComPtr<IRelationshipClass> result;
    EXPECT_OK(relationships->OpenRelationshipClass(L"r", query<IObjectClass>(origin).get(), originKey,
                                                   query<IObjectClass>(destination).get(), destinationKey,
                                                   L"", L"", qiroRelCardinalityOneToMany, result.out()));
    return result;
  }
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
  static std::wstring nameOf(const ComPtr<ITable>& table) {
    BString name;
    query<IDataset>(table)->get_Name(name.out());
    return std::wstring(name.view());
  }

  // In a group: two joins and a relate, a condition over both, unique values of a joined field, labels.
  ComPtr<ILayer> joinedLayer() {
    const auto points = createPoints(L"points", 6);
    const auto first = notes(L"notes", L"note "), second = notes(L"remarks", L"remark ");
    const auto layer = layerOf(points.get(), L"Points");
    const auto join = [&](const ComPtr<ITable>& table, const wchar_t* key) {
      ComPtr<ITable> shown;
      EXPECT_OK(query<IDisplayTable>(layer)->get_DisplayTable(shown.out()));
      EXPECT_OK(query<IJoinHost>(layer)->AddJoin(related(table.get(), L"NUM", shown.get(), key).get(),
                                                 qiroLeftOuterJoin));
    };
    join(first, L"NUM"), join(second, (nameOf(first) + L".NUM").c_str());
    EXPECT_OK(query<IRelateEdit>(layer)->AddRelationshipClass(
        related(points.get(), L"NUM", first.get(), L"NUM").get()));
    EXPECT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(
        (nameOf(points) + L".NUM > 1 AND " + nameOf(second) + L".TEXT <> 'points.NUM'").c_str()));
    const auto renderer = create<IUniqueValueRenderer>(CLSID_UniqueValueRenderer);
    EXPECT_OK(query<IUniqueValueFields>(renderer)->put_Field(0, (nameOf(second) + L".TEXT").c_str()));
    EXPECT_OK(renderer->AddValue(L"remark 3", L"Three", nullptr));
    EXPECT_OK(query<IGeoFeatureLayer>(layer)->putref_Renderer(query<IFeatureRenderer>(renderer).get()));
    const auto label = create<ILabelExpression>(CLSID_LabelClass);
    EXPECT_OK(label->put_Expression(
        (L"[" + nameOf(points) + L".NAME] & \": \" & [" + nameOf(first) + L".TEXT]").c_str()));
    EXPECT_OK(query<ILabelClassCollectionEdit>(layer)->AddLabelClass(query<ILabelClass>(label).get()));
    const auto group = create<IGroupLayer>(CLSID_GroupLayer);
    query<ILayer>(group)->put_Name(L"Group");
    query<ILayer>(group)->put_Visible(VARIANT_FALSE);
    EXPECT_OK(group->Add(layer.get()));
    return query<ILayer>(group);
  }
  // Shapefiles, drawn by classes of numbers.
  ComPtr<ILayer> shapefileLayer() {
    copyData("shapefiles/countries", sources);
    const auto shapefiles = create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory);
    ComPtr<IWorkspace> place;
    ComPtr<IFeatureClass> countries;
    EXPECT_OK(shapefiles->OpenFromFile(sources.wstring().c_str(), 0, place.out()));
    EXPECT_OK(query<IFeatureWorkspace>(place)->OpenFeatureClass(L"countries", countries.out()));
    const auto layer = layerOf(query<ITable>(countries).get(), L"Countries");
    const auto renderer = create<IClassBreaksRenderer>(CLSID_ClassBreaksRenderer);
    ComPtr<IFields> fields;
    ComPtr<IField> number;
    BString name;
    countries->get_Fields(fields.out());
    fields->get_Field(5, number.out());
    number->get_Name(name.out());
    EXPECT_OK(query<IClassBreaksFields>(renderer)->put_Field(name));
    EXPECT_OK(renderer->put_BreakCount(2));
    EXPECT_OK(renderer->put_Break(0, 600'000));
    EXPECT_OK(renderer->put_Break(1, 2'000'000));
    EXPECT_OK(query<IGeoFeatureLayer>(layer)->putref_Renderer(query<IFeatureRenderer>(renderer).get()));
    return layer;
  }
  ComPtr<ILayer> rasterLayer() {
    const auto raster = create<IRasterLayer>(CLSID_RasterLayer);
    fs::copy_file(sampleData("elevation.tif"), sources / "elevation.tif");
    EXPECT_OK(raster->CreateFromFilePath((sources / "elevation.tif").wstring().c_str()));
    return query<ILayer>(raster);
  }
  void writeMap(std::initializer_list<ComPtr<ILayer>> layers) {
    const auto document = create<IMapDocument>(CLSID_MapDocument);
    ComPtr<IMap> map;
    ComPtr<IUnknown> page;
    EXPECT_OK(document->New(map_.wstring().c_str()));
    EXPECT_OK(document->get_Map(0, map.out()));
    for (const auto& layer : layers) EXPECT_OK(map->AddLayer(layer.get()));
    std::ofstream(sources / "logo.png") << "\x89PNG\r\n\x1a\n and the rest";
    std::ofstream(sources / "private.txt") << "my secret";
    EXPECT_OK(document->get_PageLayout(page.out()));
    for (const char* const file : {"logo.png", "private.txt"}) {
      const auto picture = create<IPictureElement>(CLSID_PictureElement);
      EXPECT_OK(picture->put_FilePath((sources / file).wstring().c_str()));
      EXPECT_OK(query<IElementContainerEdit>(page)->AddElement(query<IPageElement>(picture).get()));
    }
    EXPECT_OK(document->Save(VARIANT_TRUE, VARIANT_FALSE));
  }
  HRESULT packMap() {
    ConsolidateProjectClass packing;
    return packing.ConsolidateMap(map_.wstring().c_str(), true, true, package.wstring().c_str(), nullptr,
                                  false, false, false, false, false, false, false, L"", nullptr, nullptr,
                                  nullptr);
  }
  // Everything that the package came from goes, and the package to another place.
  fs::path moved() {
    closeWorkspace();
    onServer.reset();
    const fs::path there = other_.path() / "there";
    fs::rename(package, there);
    for (const auto& entry : fs::directory_iterator(folder.path())) fs::remove_all(entry);
    return there;
  }

  const fs::path sources = folder.path() / "sources", package = folder.path() / "package";
  const fs::path map_ = folder.path() / "town.mxd";

 private:
  const TemporaryFolder other_;
};
INSTANTIATE_FOR_KINDS(PackedMaps);

TEST_P(PackedMaps, ShowTheSameElsewhere) {
  writeMap({joinedLayer()});
  const std::string before = mapContent(map_.wstring());
  EXPECT_NE(before.find("'p3: note 3'"), std::string::npos) << before;
  ASSERT_OK(packMap());
  EXPECT_EQ(filesWith(package, folder.path().string()), "");
  EXPECT_EQ(filesWith(package, "my secret"), "") << "no picture";
  const fs::path there = moved();
  EXPECT_EQ(mapContentElsewhere((there / "v105" / "town.mxd").wstring()), before);
  EXPECT_TRUE(fs::exists(there / "commondata" / "logo.png"));
}

}  // namespace
}  // namespace qiro::test
