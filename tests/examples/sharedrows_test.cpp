// Scripts and tools that work on one table at once, each in a process of its own: nobody does another's work again, and
// nothing is deleted that somebody has kept meanwhile.
#include <algorithm>
#include <chrono>
#include <thread>

#include "platform/carto/joins.h"
#include "platform/carto/layer.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/relationship.h"
#include "platform/gp/scriptobject.h"
#include "platform/gp/utilities.h"
#include "qiro/support/latebound.h"
#include "tests/support/geodatabase.h"
#include "tests/support/otherprogram.h"

namespace qiro::test {
namespace {

constexpr int kRows = 20;

constexpr int kWorkers = 3;

// A table "points" with the numbers 0 to 19, all called free.
class SharedRows : public OfEveryKind<Geodatabase> {
 public:
  struct Order {
    void (SharedRows::*steps)(int number);
    int number;
  };

  void SetUp() override {
    for (auto& other : others_)
      other = std::make_unique<OtherProgram<Order>>([this](const Order& order, OtherProgram<Order>& self) {
        self_ = &self;
        (this->*order.steps)(order.number);
      });
    Geodatabase::SetUp();
    createPoints(L"points", kRows);
    closeWorkspace();
    call(L"free", -1);
  }

  // The other programs have begun before the geodatabase was there, and find it in their folder.
  std::wstring city() const { return folder.file(kind() == Kind::server ? L"city.pld" : L"city.gdb"); }
  std::wstring points() const { return city() + L"/points"; }
  std::string names() const {
    return ask("SELECT \"NAME\", count(*) FROM points GROUP BY \"NAME\" ORDER BY \"NAME\"");
  }
  static Variant call(LateBound& object, const wchar_t* name, std::vector<Variant> arguments) {
    Variant answer;
    EXPECT_OK(object.call(name, std::move(arguments), answer)) << narrow(object.thrown().view());
    return answer;
  }

  // Takes the free rows one by one, and begins with those that are free by then.
  void takeAll(int worker) { take(worker, points(), L"NAME = 'free'"); }
  // Those that a layer shows, beside others of a join.
  void takeShown(int worker) {
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    const auto shown = query<ILayer>(layer);
    const auto opened = query<IFeatureClass>(Place::at(points().c_str(), L"").open());
    const auto objects = query<IObjectClass>(opened);
    ComPtr<IRelationshipClass> related;
    EXPECT_OK(layer->putref_FeatureClass(opened.get()));
    EXPECT_OK(shown->put_Name(L"shown"));
    EXPECT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                  ->OpenRelationshipClass(L"r", objects.get(), L"NUM", objects.get(), L"NUM", L"", L"",
                                          qiroRelCardinalityOneToOne, related.out()));
    EXPECT_OK(query<IJoinHost>(layer)->AddJoin(related.get(), qiroLeftInnerJoin));
    EXPECT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(L"points.NAME = 'free'"));
    create<IGPUtilities>(CLSID_GPUtilities)->AddLayer(shown.get());
    take(worker, L"shown", L"");
  }
  void take(int worker, const std::wstring& data, const wchar_t* condition) {
    LateBound script(create<IDispatch>(CLSID_GeoprocessorObject));
    LateBound rows(call(script, L"UpdateCursor", {data.c_str(), condition}));
    std::this_thread::sleep_for(std::chrono::milliseconds(200));  // all have theirs open
    while (LateBound row = next(rows)) {
      Variant before;
      EXPECT_OK(row.get(L"NAME", before));
      EXPECT_EQ(before.text(), L"free");
      EXPECT_OK(row.put(L"NAME", (L"worker " + std::to_wstring(worker)).c_str()));
      call(rows, L"UpdateRow", {row.argument()});
    }
  }
  // In a transaction that others wait for.
  void change(const std::wstring& sql) {
    ComPtr<IWorkspace> own;
    EXPECT_OK(create<IWorkspaceFactory>(kind() == Kind::server ? CLSID_PldWorkspaceFactory
                                                               : CLSID_FileGeodatabaseWorkspaceFactory)
                  ->OpenFromFile(city().c_str(), 0, own.out()));
    const auto transaction = query<IWorkspaceTransaction>(own);
    EXPECT_OK(transaction->StartTransaction());
    EXPECT_OK(own->ExecuteSQL((L"UPDATE points SET " + sql).c_str()));
    if (isSlow_) {
      self_->goOnAlone();
      std::this_thread::sleep_for(std::chrono::milliseconds(500));
    }
    EXPECT_OK(transaction->CommitTransaction());
  }
  void call(const std::wstring& name, int behind) {
    change(L"\"NAME\" = '" + name + L"' WHERE \"NUM\" > " + std::to_wstring(behind));
  }
  void keep(int behind) { call(L"kept", behind); }
  void keepSlowly(int behind) { isSlow_ = true, keep(behind); }
  // The same rows under other ids, as when a table is filled anew.
  void renewSlowly(int) { isSlow_ = true, change(L"\"OBJECTID\" = \"OBJECTID\" + 100"); }
  void turnRound(int) { change(L"\"NUM\" = 19 - \"NUM\""); }

  // The next row of a cursor; null behind the last one.
  static LateBound next(LateBound& rows) {
    const Variant row = call(rows, L"Next", {});
    return row.isObject() ? LateBound(row) : LateBound(ComPtr<IDispatch>());
  }
  static int numberOf(LateBound& row) {
    Variant number;
    EXPECT_OK(row.get(L"NUM", number));
    return number.integer();
  }

  std::unique_ptr<OtherProgram<Order>> others_[kWorkers];
  OtherProgram<Order>* self_ = nullptr;  // of one of them
  bool isSlow_ = false;
};
INSTANTIATE_FOR_KINDS(SharedRows);

TEST_P(SharedRows, AreTakenByOneScriptEach) {
  for (const auto take : {&SharedRows::takeAll, &SharedRows::takeShown}) {
    std::vector<std::thread> waiting;
    for (int worker = 0; worker < kWorkers; ++worker)
      waiting.emplace_back([=, this] { EXPECT_TRUE(others_[worker]->does({take, worker})); });
    for (std::thread& each : waiting) each.join();
    EXPECT_EQ(ask("SELECT count(*) FROM points WHERE \"NAME\" LIKE 'worker%'"), std::to_string(kRows));
    call(L"free", -1);
  }
}

TEST_P(SharedRows, AreNotDeletedWhenSomebodyKeepsThemMeanwhile) {
  ASSERT_TRUE(others_[0]->does({&SharedRows::keepSlowly, 1}));
  LateBound script(create<IDispatch>(CLSID_GeoprocessorObject));
  call(script, L"DeleteFeatures_sample", {points().c_str(), L"NAME = 'free'"});
  EXPECT_EQ(names(), "kept|18");
}

// The tool waits for who writes to its output's geodatabase, and its rows have other ids by then.
TEST_P(SharedRows, AreCopiedByTheirConditionWhenTheyAreFilledAnewMeanwhile) {
  ASSERT_TRUE(others_[0]->does({&SharedRows::renewSlowly, 0}));
  LateBound script(create<IDispatch>(CLSID_GeoprocessorObject));
  call(script, L"CopyFeatures_sample", {points().c_str(), (city() + L"/copy").c_str(), L"NUM < 5"});
  EXPECT_EQ(ask("SELECT count(*) FROM copy"), "5");
}

// While a tool runs the rows of a cursor are free for others, also the one in hand.
TEST_P(SharedRows, OfACursorAreAskedAgainBehindATool) {
  const struct {
    const wchar_t* order;
    int left;
    const char *met, *names;
  } cases[] = {{L"", 4, "0 1 2 3 4 ", "free|4 kept|15 mine|1 "},
               {L"NUM A", 4, "0 1 2 3 4 ", "free|4 kept|15 mine|1 "},
               {L"", 1, "0 1 2 refused ", "free|2 kept|18 "},
               {L"NUM A", 1, "0 1 2 refused ", "free|2 kept|18 "}};
  for (const auto& each : cases) {
    LateBound script(create<IDispatch>(CLSID_GeoprocessorObject));
    script.put(L"OverwriteOutput", true);
    LateBound rows(call(script, L"UpdateCursor",
                        {points().c_str(), L"NAME = 'free' AND NUM < 10", L"", L"", each.order}));
    std::string met;
    while (LateBound row = next(rows)) {
      met += std::to_string(numberOf(row)) + " ";
      if (numberOf(row) != 2) continue;
      call(script, L"CopyFeatures_sample", {points().c_str(), folder.file(L"copy.shp").c_str()});
      ASSERT_TRUE(others_[0]->does({&SharedRows::keep, each.left}));
      EXPECT_OK(row.put(L"NAME", L"mine"));
      Variant nothing;
      if (FAILED(rows.call(L"UpdateRow", {row.argument()}, nothing)))
        met += rows.thrown().view().find(L"none of those") != std::wstring::npos
                   ? "refused "
                   : narrow(rows.thrown().view());
    }
    EXPECT_EQ(met, each.met);
    rows = LateBound(Variant());
    std::string now = names() + " ";
    std::ranges::replace(now, '\n', ' ');
    EXPECT_EQ(now, each.names);
    call(L"free", -1);
  }
}

TEST_P(SharedRows, AreSortedAsTheyAreWhenTheFirstIsWanted) {
  LateBound script(create<IDispatch>(CLSID_GeoprocessorObject));
  LateBound rows(call(script, L"SearchCursor", {points().c_str(), L"NUM > 14", L"", L"", L"NUM D"}));
  ASSERT_TRUE(others_[0]->does({&SharedRows::turnRound, 0}));
  std::string met;
  while (LateBound row = next(rows)) met += std::to_string(numberOf(row)) + " ";
  EXPECT_EQ(met, "19 18 17 16 15 ");
}

}  // namespace
}  // namespace qiro::test
