// What is copied, what stays, and what goes into geodatabases: kinds of sources by options.
#include "src/consolidation/datadecisions.h"

#include "platform/geodatabase/datasetname.h"
#include "tests/consolidation/packing.h"
#include "tests/consolidation/registered.h"

namespace qiro::test {
namespace {

using namespace consolidation;

// Checks the decisions about copying on names alone, without creating any data. nameIn joins a
// workspace path and its factory to a dataset called data, and the tests hand such names, with
// options, to decideForPublishing and its companions. A decision has two sides, local and remote,
// which can differ for one source. What the server already has is set through KnownStores::folder,
// which the fixture clears after each test.
ComPtr<IName> nameIn(const wchar_t* workspace, REFCLSID factory, qiroDatasetType type = qiroDTTable) {
  const auto place = query<IWorkspaceName>(makeWorkspaceName(workspace, factory));
  store::DatasetInfo dataset;
  dataset.name = L"data";
  dataset.type = type;
  return query<IName>(makeDatasetName(place.get(), dataset));
}

class Decisions : public ::testing::Test {
 protected:
  // The folder is static and outlives the test object, so a value left here would change the
  // decisions of the next test.
  void TearDown() override { KnownStores::folder.clear(); }
  const ClassRegistration registration =
      registerClass<KnownStores>(CLSID_DataStoreRegistry, L"test.KnownStores");
};

TEST_F(Decisions, FollowTheKindOfTheSource) {
  Options none, all, tested, offline, schema;
  all.copyDataA = all.copyDataB = all.skipServerSupportTests = true;
  tested.copyDataA = tested.copyDataB = true;
  offline.offlineMode = offline.convertAllData = true;
  // schemaOnly is set without either copy switch, to show that it is enough by itself.
  schema.schemaOnly = true;
  const ComPtr<IName> shapefile = nameIn(L"/data", CLSID_ShapefileWorkspaceFactory),
                      text = nameIn(L"/data", CLSID_TextFileWorkspaceFactory),
                      geodatabase = nameIn(L"/data/a.gdb", CLSID_FileGeodatabaseWorkspaceFactory),
                      server = nameIn(L"/data/a.pld", CLSID_PldWorkspaceFactory);
  // The options are held by reference, so they have to be declared before the table and outlive
  // it. In the rows below, tested and all differ only in skipServerSupportTests: that alone turns
  // the local answer for a shapefile from false to true.
  const struct {
    const char* what;
    ComPtr<IName> name;
    const Options& options;
    bool local, remote;
  } cases[] = {
      {"nothing was asked for", geodatabase, none, false, false},
      {"a geodatabase", geodatabase, tested, true, true},
      {"files stay files where a server reads them", shapefile, tested, false, true},
      {"files become rows on demand", shapefile, all, true, true},
      {"text tables never do", text, all, false, true},
      {"but for small devices", text, offline, true, true},
      {"a schema needs a geodatabase", shapefile, schema, true, true},
      {"a server", server, tested, true, true},
  };
  for (const auto& each : cases) {
    const CopyDecision decision = decideForPublishing(each.options, each.name.get());
    EXPECT_EQ(decision.local, each.local) << each.what;
    EXPECT_EQ(decision.remote, each.remote) << each.what;
  }
}

TEST_F(Decisions, LeaveToTheServerWhatItHas) {
  const auto known = nameIn(L"/srv/a.gdb", CLSID_FileGeodatabaseWorkspaceFactory);
  KnownStores::folder = L"/srv";
  Options options;
  options.copyDataA = options.copyDataB = options.schemaOnly = true;
  // A source in a folder known to the server is not copied, even with both copy switches and
  // schemaOnly set.
  EXPECT_FALSE(decideForPublishing(options, known.get()).local);
  // Data for offline use must travel with the package, so these two options outweigh what the
  // server has.
  options.offlineMode = options.convertAllData = true;
  EXPECT_TRUE(decideForPublishing(options, known.get()).local);

  PackageRun packageRun;
  // The array collects what stays by reference. Of the two names asked about below, the one under
  // /srv is added and the one under /home is not, hence the count of 1.
  packageRun.keptByReference = create<IArray>(CLSID_Array);
  EXPECT_TRUE(isKeptByReference(packageRun, known.get()));
  EXPECT_FALSE(
      isKeptByReference(packageRun, nameIn(L"/home/a.gdb", CLSID_FileGeodatabaseWorkspaceFactory).get()));
  EXPECT_EQ(countOf(packageRun.keptByReference.get()), 1);
  EXPECT_TRUE(isInDataStore(known.get(), true));
  EXPECT_FALSE(isInDataStore(nullptr, false));
}

// Both names have the same folder and factory and differ in the type of the dataset, so it is the
// type that decides. A missing name counts as supported, which leaves callers without one free to
// go on.
TEST_F(Decisions, KnowWhatServersDoNotTake) {
  EXPECT_TRUE(isUnsupported(nameIn(L"/data", CLSID_ShapefileWorkspaceFactory, qiroDTLasDataset).get()));
  EXPECT_FALSE(isUnsupported(nameIn(L"/data", CLSID_ShapefileWorkspaceFactory).get()));
  EXPECT_TRUE(isSupportedOnServer(nullptr));
}

}  // namespace
}  // namespace qiro::test
