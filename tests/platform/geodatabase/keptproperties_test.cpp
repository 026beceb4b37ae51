// What a workspace keeps beside its tables follows them.
#include "platform/com/array.h"
#include "platform/com/propertyset.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

using KeptProperties = Geodatabase;

TEST_F(KeptProperties, FollowTheirTableAndGoWithIt) {
  const auto keeper = query<IWorkspaceKeptProperties>(workspace);
  auto sites = createPoints(L"sites", 1);
  const auto properties = create<IPropertySet>(CLSID_PropertySet);
  // The values below come back through this name and the drawing's, so a number nobody else would
  // put there tells that it is this set.
  properties->SetProperty(L"Scale", Variant(5000));
  ASSERT_OK(keeper->PutProperties(L"drawing", L"plan", L"sites", properties.get()));
  // The rename comes after the properties are put, so "places" below can't be what was handed over
  // with them.
  ASSERT_OK(query<IDataset>(sites)->Rename(L"places"));

  ComPtr<IPropertySet> found;
  BString table;
  Variant scale;
  // Put as "plan" and asked for as "PLAN": the case of the name makes no difference. Under "label"
  // the same name finds nothing, as the first argument is part of what identifies the properties.
  ASSERT_OK(keeper->GetProperties(L"drawing", L"PLAN", found.out(), table.out()));
  found->GetProperty(L"Scale", scale.out());
  EXPECT_EQ(scale.integer(), 5000);
  EXPECT_EQ(table, L"places");
  EXPECT_TRUE(FAILED(keeper->GetProperties(L"label", L"plan", found.out(), nullptr)));

  ASSERT_OK(query<IDataset>(sites)->Delete());
  ComPtr<IStringArray> names;
  // Starts at -1, so that a count that was not written can't pass for the 0 expected.
  std::int32_t count = -1;
  ASSERT_OK(keeper->GetNames(L"drawing", nullptr, names.out()));
  names->get_Count(&count);
  EXPECT_EQ(count, 0);
}

// The steps and the range of coordinates are a table's own, though it shares its coordinate system.
TEST_F(KeptProperties, HoldTheToleranceOfEachTable) {
  const auto fine = spatialReferenceOf(32633), coarse = spatialReferenceOf(32633);
  query<ISpatialReferenceTolerance>(coarse)->put_XYTolerance(2.5);
  ComPtr<IFeatureDataset> group;
  // The coarse one goes first, with the same coordinate system as the fine one. Were the tolerance
  // kept with that system, both would read back alike and one of the two checks would fail.
  ASSERT_OK(features->CreateFeatureDataset(L"coarse", coarse.get(), group.out()));
  ASSERT_OK(features->CreateFeatureDataset(L"fine", fine.get(), group.out()));
  group.reset();
  for (const auto& [name, expected] : {std::pair{L"coarse", 2.5}, std::pair{L"fine", 0.001}}) {
    ComPtr<ISpatialReference> reference;
    double tolerance = 0;
    ASSERT_OK(features->OpenFeatureDataset(name, group.out()));
    ASSERT_OK(query<IGeoDataset>(group)->get_SpatialReference(reference.out()));
    query<ISpatialReferenceTolerance>(reference)->get_XYTolerance(&tolerance);
    EXPECT_DOUBLE_EQ(tolerance, expected) << narrow(name);
  }
}

}  // namespace
}  // namespace qiro::test
