// What a script's call costs beside its work: data is looked up once.
#include "platform/gp/scriptobject.h"
#include "qiro/support/latebound.h"
#include "tests/support/geodatabase.h"
#include "tests/support/statements.h"

namespace qiro::test {
namespace {

using Lookups = Geodatabase;

TEST_F(Lookups, OfACopyOfOneFeatureAreFew) {
  createPoints(L"one", 1);
  // The fixture's own handles go first, so that the call has to open the geodatabase by itself.
  features.reset();
  workspace.reset();
  factory.reset();
  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
  gp.put(L"workspace", folder.file(L"city.gdb").c_str());
  // Recording starts behind the making of the data and the setting of the workspace, so the limit
  // of 45 counts what the call itself asks.
  const Statements statements;
  Variant result;
  ASSERT_EQ(gp.call(L"CopyFeatures_sample", {L"one", L"two"}, result), S_OK);
  std::string all;
  for (const std::string& statement : statements.list()) all += statement + "\n";
  EXPECT_LE(statements.list().size(), 45U) << all;
  EXPECT_EQ(askSqlite(file(), "SELECT count(*) FROM two"), "1");
}

}  // namespace
}  // namespace qiro::test
