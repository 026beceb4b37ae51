// Clients that send the address of a portal's layer in place of its rows.
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/recordset.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/tables.h"
#include "platform/text/errortext.h"
#include "tests/server/service.h"
#include "tests/support/loopbackportal.h"

namespace qiro {
namespace {

using namespace test;

class LayerAddressOnServer : public ServiceTest {
 protected:
  LayerAddressOnServer() : portal(database) {
    database.ask(
        "CREATE TABLE wells (id int PRIMARY KEY, depth float8, geom geometry(Point, 4326)); INSERT INTO "
        "wells SELECT i, i / 2.0, ST_SetSRID(ST_MakePoint(i, i), 4326) FROM generate_series(1, 1500) i");
    portal.tell("services", R"([{"name": "Wells", "isPrivate": true,)"
                            R"( "layers": [{"id": 0, "name": "Wells", "table": "wells"}]}])");
  }
  ComPtr<IGPValue> layer(const wchar_t* token, const wchar_t* condition = nullptr) {
    const auto value = create<IGPRecordSetUrl>(CLSID_GPFeatureRecordSetLayer);
    EXPECT_OK(value->InitFromUrl(portal.server(L"/Wells/FeatureServer/0").c_str(), token, L"", nullptr));
    if (condition) query<IGPRecordSetRemoteSource>(value)->putref_Filter(where(condition).get());
    return query<IGPValue>(value);
  }
  // How many rows come back from a tool that answers what it gets; -1 for a failure.
  int echo(const wchar_t* type, const ComPtr<IGPValue>& value) {
    const auto values = create<IGPValues>(CLSID_GPValues);
    const auto options = make<Options>();
    ComPtr<IGPValues> results;
    ComPtr<IGPValue> answer;
    values->Add(value.get());
    if (FAILED(run((L"Echo_" + std::wstring(type) + L"_echoes").c_str(), values, options.get(), results)))
      return -1;
    EXPECT_OK(results->get_Element(0, answer.out()));
    if (const auto list = query<IGPMultiValue>(answer)) {
      ComPtr<IGPValue> last;
      std::int32_t members = 0;
      list->get_Count(&members);
      list->get_Value(members - 1, last.out());
      answer = last;
    }
    ComPtr<IRecordSet> records;
    ComPtr<ITable> table;
    EXPECT_TRUE(query<IGPRecordSet>(answer));
    if (const auto rows = query<IGPRecordSet>(answer)) rows->get_RecordSet(records.out());
    if (records) records->get_Table(table.out());
    return table ? count(table.get()) : -2;
  }

  const ServerDatabase database;
  LoopbackPortal portal;
};

TEST_F(LayerAddressOnServer, GivesToolsItsRows) {
  for (const wchar_t* const type : {L"GPFeatureRecordSetLayer", L"GPFeatureLayer", L"GPTableView"}) {
    SCOPED_TRACE(toUtf8(type));
    EXPECT_EQ(echo(type, layer(L"server-token", L"id <= 900")), 900) << pendingError();
    const std::wstring listType = L"GPMultiValue(" + std::wstring(type) + L")";
    ComPtr<IGPValue> list;
    dataTypeByName(listType.c_str())->CreateValue(L"", list.out());
    query<IGPMultiValue>(list)->AddValue(layer(L"server-token", L"id = 1").get());
    query<IGPMultiValue>(list)->AddValue(layer(L"server-token", L"depth < 2.1").get());
    EXPECT_EQ(echo(listType.c_str(), list), 4) << pendingError();
  }
  EXPECT_EQ(echo(L"GPFeatureRecordSetLayer", layer(L"")), -1);
  EXPECT_NE(pendingError().find("/Wells/FeatureServer/0"), std::string::npos);
}

}  // namespace
}  // namespace qiro
