#include "platform/geodatabase/transfer.h"

#include "platform/geodatabase/relationship.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

class Transfer : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    ASSERT_OK(factory->Create(folder.path().wstring().c_str(), L"copy", nullptr, 0, nullptr));
    ASSERT_OK(factory->OpenFromFile(folder.file(L"copy.gdb").c_str(), 0, target.out()));
  }
  static ComPtr<IName> nameOf(IUnknown* dataset) {
    ComPtr<IName> name;
    EXPECT_OK(query<IDataset>(dataset)->get_FullName(name.out()));
    return name;
  }
  static ComPtr<IEnumName> names(std::initializer_list<ComPtr<IName>> list) {
    const auto collection = create<INameCollection>(CLSID_NameCollection);
    for (const ComPtr<IName>& name : list) collection->Add(name.get());
    return query<IEnumName>(collection);
  }
  ComPtr<IWorkspace> target;
};

TEST_F(Transfer, CopiesAWorkspaceWithDatasetsAndRelationships) {
  ComPtr<IFeatureDataset> water;
  ComPtr<IFeatureClass> rivers;
  ComPtr<IRelationshipClass> relationship;
  ASSERT_OK(features->CreateFeatureDataset(L"Water", spatialReferenceOf(4326).get(), water.out()));
  ASSERT_OK(water->CreateFeatureClass(L"rivers", makeFields({shapeField(qiroGeometryPolyline)}).get(),
                                      nullptr, nullptr, qiroFTSimple, L"Shape", L"", rivers.out()));
  const auto points = createPoints(L"points", 3);
  const auto notes = createTable(L"notes", makeFields({makeField(L"POINT", qiroFieldTypeInteger)}));
  ASSERT_OK(features->CreateRelationshipClass(L"noted", query<IObjectClass>(points).get(),
                                              query<IObjectClass>(notes).get(), L"", L"", 2, L"OBJECTID",
                                              L"POINT", relationship.out()));
  ComPtr<ITable> taken;
  ASSERT_OK(query<IFeatureWorkspace>(target)->CreateTable(
      L"notes", makeFields({makeField(L"A", qiroFieldTypeInteger)}).get(), nullptr, nullptr, L"",
      taken.out()));

  const auto transfer = create<IGeoDataTransfer>(CLSID_GeoDataTransfer);
  ComPtr<IEnumNameMapping> mappings;
  VARIANT_BOOL conflicts = VARIANT_FALSE;
  ASSERT_OK(transfer->GenerateNameMapping(names({nameOf(workspace.get())}).get(), nameOf(target.get()).get(),
                                          mappings.out(), &conflicts));
  EXPECT_TRUE(conflicts);
  ASSERT_OK(transfer->Transfer(mappings.get(), nameOf(target.get()).get()));

  const std::string copy = (folder.path() / "copy.gdb" / "geodatabase.gpkg").string();
  EXPECT_EQ(askSqlite(copy,
                      "SELECT group_concat(table_name, \" \") FROM (SELECT table_name FROM gpkg_contents "
                      "WHERE data_type <> \"qiro\" ORDER BY 1)"),
            "notes notes_1 points rivers");
  EXPECT_EQ(askSqlite(copy, "SELECT feature_dataset FROM qiro_datasets WHERE table_name = \"rivers\""),
            "Water");
  EXPECT_EQ(askSqlite(copy, "SELECT origin, destination FROM qiro_relationships"), "points|notes_1");
  EXPECT_EQ(askSqlite(copy, "SELECT count(*) FROM points"), "3");
}

TEST_F(Transfer, ExtractsWhatLiesInAnArea) {
  const auto points = createPoints(L"points", 10);
  const auto description = create<IExtractionDescription>(CLSID_ExtractionDescription);
  ASSERT_OK(description->Init(names({nameOf(points.get())}).get(),
                              query<IWorkspaceName>(nameOf(target.get())).get(), 0, VARIANT_TRUE));
  ASSERT_OK(description->SetQueryGeometry(makeGeometry(Shape::envelope({2.5, 2.5, 5.5, 5.5})).get(),
                                          qiroSpatialRelIntersects));
  ASSERT_OK(description->putref_SpatialReference(spatialReferenceOf(3857).get()));
  ComPtr<IExtractionTable> table;
  ASSERT_OK(description->get_Table(0, table.out()));
  ASSERT_OK(table->put_RowsType(qiroExtractFilteredRows));
  ASSERT_OK(create<IDataExtraction>(CLSID_DataExtraction)->Extract(description.get(), VARIANT_TRUE));
  ComPtr<ITable> copy;
  ASSERT_OK(query<IFeatureWorkspace>(target)->OpenTable(L"points", copy.out()));
  EXPECT_EQ(valuesOf(copy.get(), L"NUM"), "3 4 5");
  ComPtr<IEnvelope> extent;
  ASSERT_OK(query<IGeoDataset>(copy)->get_Extent(extent.out()));
  EXPECT_NEAR(envelopeOf(extent.get()).XMin, 3 * 111319.49, 0.1);
}

}  // namespace
}  // namespace qiro::test
