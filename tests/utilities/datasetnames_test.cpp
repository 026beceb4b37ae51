/*
 * Lists the dataset names of a workspace and follows the name of a feature class back to its
 * container. The fixture joins the listed names with blanks, so that one comparison of texts
 * covers both which names come and in what order.
 */
#include "qiro/utilities/datasetnames.h"

#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

class DatasetNames : public Geodatabase {
 protected:
  std::string allNames() {
    ComPtr<IArray> names;
    std::string text;
    GeoprocessingUtil::GetAllDatasetNames(workspace.get(), names.out());
    for (const auto& each : elementsOf<IDatasetName>(names)) {
      BString name;
      each->get_Name(name.out());
      text += (text.empty() ? "" : " ") + narrow(name.view());
    }
    return text;
  }
};

TEST_F(DatasetNames, ListsContainersBeforeTheirMembers) {
  // The workspace starts empty, so what is listed later was made by this test.
  EXPECT_EQ(allNames(), "");
  ComPtr<IFeatureDataset> water;
  ComPtr<IFeatureClass> rivers;
  ASSERT_OK(features->CreateFeatureDataset(L"Water", spatialReferenceOf(4326).get(), water.out()));
  ASSERT_OK(water->CreateFeatureClass(L"a_river", makeFields({shapeField(qiroGeometryPolyline)}).get(),
                                      nullptr, nullptr, qiroFTSimple, L"Shape", L"", rivers.out()));
  EXPECT_EQ(allNames(), "Water a_river");

  ComPtr<IName> name;
  ComPtr<IDatasetName> container;
  BString text;
  ASSERT_OK(query<IDataset>(rivers)->get_FullName(name.out()));
  // The way up starts at the full name of the class; the container is checked before it is used.
  GeoprocessingUtil::GetFeatureDatasetName(name.get(), container.out());
  ASSERT_TRUE(container);
  container->get_Name(text.out());
  EXPECT_EQ(text, L"Water");
  EXPECT_EQ(GeoprocessingUtil::RefreshWorkspaceExtensionCache(name.get()), S_OK);
}

}  // namespace
}  // namespace qiro::test
