// Points in a geodatabase, and the object through which scripts call tools with them. What a test selects is called
// "lots".
#pragma once

#include "platform/com/createinstance.h"
#include "platform/gp/scriptobject.h"
#include "platform/gp/utilities.h"
#include "qiro/support/latebound.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {

class ScriptedLayers : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    createPoints(L"all", 6);
    createPoints(L"near", 1);  // at 0, 0
    closeWorkspace();
    gp.put(L"OverwriteOutput", true);
  }
  void TearDown() override {
    // Others mean their own lots. What lies in memory outlives this test, and a path would mean no layer.
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    while (utilities->RemoveLayer(L"lots") == S_OK) {
    }
    Geodatabase::TearDown();
  }
  Variant call(const wchar_t* member, const std::vector<Variant>& arguments) {
    Variant result;
    EXPECT_OK(gp.call(member, arguments, result)) << narrow(gp.thrown().view());
    return result;
  }
  int rows(const std::wstring& words) {
    ComPtr<IUnknown> table;
    std::int32_t count = -1;
    EXPECT_OK(create<IGPUtilities>(CLSID_GPUtilities)->OpenDatasetFromPath(words.c_str(), table.out()));
    if (table) query<ITable>(table)->RowCount(nullptr, &count);
    return count;
  }
  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
};

}  // namespace qiro::test
