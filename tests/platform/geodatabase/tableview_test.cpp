// Tables as others are to see them: fewer fields and rows, and no way to anything else.
#include "platform/geodatabase/tableview.h"

#include "platform/geodatabase/datasetcopy.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

TEST_F(Geodatabase, ShowsPartsOfATable) {
  const auto points = createPoints(L"points", 10);  // (0,0) to (9,9), with NUM and NAME
  createPoints(L"neighbours", 1);
  const auto box = create<IEnvelope>(CLSID_Envelope);
  box->PutCoords(0.5, 0.5, 7.5, 7.5);
  TableView view;
  view.fields = {{L"name", L"Who"}, {L"nowhere", L""}};
  view.where = L"NUM <> 3 OR NUM = 100";
  view.area = query<IGeometry>(box);
  const auto shown = viewOf(*points, view);
  EXPECT_EQ(valuesOf(shown.get(), L"NAME"), "p1 p2 p4 p5 p6 p7");
  EXPECT_EQ(count(shown.get()), 6);
  EXPECT_EQ(valuesOf(shown.get(), L"NAME", where(L"NAME < 'p5' OR 1 = 1").get()), "p1 p2 p4 p5 p6 p7");
  std::int32_t rows = 0;
  EXPECT_LT(shown->RowCount(where(L"NUM > 0").get(), &rows), 0);
  EXPECT_EQ(pendingError(), "There is no field 'NUM'.");

  // What is no date in a row that nobody sees is not told.
  EXPECT_LT(shown->RowCount(where(L"NAME > date '2024-07-05'").get(), &rows), 0);
  EXPECT_EQ(pendingError(), "A condition from outside compares no texts with dates: 'NAME'.");

  // Copies take what is shown.
  const auto copy = copyTable(*shown, L"copy", *workspace);
  EXPECT_EQ(valuesOf(copy.get(), L"NAME"), "p1 p2 p4 p5 p6 p7");
  EXPECT_EQ(ask("SELECT group_concat(name) FROM pragma_table_info('copy')"), "OBJECTID,Shape,NAME");

  // Nothing is changed through a view, and its place has no neighbours.
  ComPtr<IWorkspace> place;
  ComPtr<ITable> other;
  ComPtr<ICursor> inserts;
  EXPECT_OK(query<IDataset>(shown)->get_Workspace(place.out()));
  EXPECT_LT(query<IFeatureWorkspace>(place)->OpenTable(L"neighbours", other.out()), 0);
  EXPECT_LT(place->ExecuteSQL(L"DELETE FROM points"), 0);
  EXPECT_LT(query<IDataset>(shown)->Delete(), 0);
  EXPECT_LT(query<IDataset>(shown)->Rename(L"mine"), 0);
  EXPECT_LT(shown->DeleteSearchedRows(nullptr), 0);
  EXPECT_LT(shown->Insert(VARIANT_TRUE, inserts.out()), 0);
  EXPECT_EQ(count(points.get()), 10);
}

// A tool shows its user a part of a table that a server offers him: below it the view for clients goes on asking.
TEST_F(Geodatabase, TakesConditionsAsItsReaderMayAsk) {
  const auto points = createPoints(L"points", 10);
  createPoints(L"neighbours", 3);
  const auto foreign = where(L"NUM IN (SELECT NUM FROM neighbours)");
  TableView ofTool, forClients;
  ofTool.allFields = ofTool.isForOwner = true;
  forClients.fields = {{L"NAME", L""}};
  EXPECT_EQ(valuesOf(viewOf(*points, ofTool).get(), L"NAME", foreign.get()), "p0 p1 p2");
  const auto offered = viewOf(*points, forClients);
  for (const auto& shown : {offered, viewOf(*offered, ofTool)}) {
    std::int32_t rows = 0;
    EXPECT_EQ(count(shown.get(), where(L"NAME > 'p6'").get()), 3);
    for (const wchar_t* const hidden : {L"NUM > 6", L"NAME IN (SELECT NAME FROM neighbours)"})
      EXPECT_LT(shown->RowCount(where(hidden).get(), &rows), 0) << narrow(hidden);
  }
}

TEST(ConditionsTogether, AreRefusedWhereOneGetsOutOfTheOther) {
  EXPECT_EQ(bothConditions(L"OWNER = 'me'", L"NUM > 1 OR NUM = 0"),
            L"(OWNER = 'me') AND (NUM > 1 OR NUM = 0)");
  EXPECT_EQ(bothConditions(L"NUM = 1", L" "), L"NUM = 1");
  EXPECT_THROW(bothConditions(L"OWNER = 'me'", L"1=1) OR (1=1"), Failure);
}

// On servers two columns may differ in the case of their letters alone, and one of them be hidden.
TEST_F(GeodatabaseOnServer, ShowsOnlyTheFieldOfThatName) {
  ask("CREATE TABLE people (id int PRIMARY KEY, name text, \"NAME\" text); "
      "INSERT INTO people VALUES (1, 'ada', 'secret'), (2, 'secret', 'bob')");
  ComPtr<ITable> people;
  ASSERT_OK(features->OpenTable(L"people", people.out()));
  TableView view;
  view.fields = {{L"name", L""}};
  view.condition = L"\"NAME\" = 'secret' OR NAME = 'secret'";
  const auto shown = viewOf(*people, view);
  EXPECT_EQ(valuesOf(shown.get(), L"name"), "secret");
  EXPECT_EQ(valuesOf(shown.get(), L"NAME"), "secret");
  EXPECT_EQ(count(shown.get(), where(L"NAME = 'bob'").get()), 0);
  view.fields = {{L"NAME", L""}, {L"name", L""}};
  EXPECT_EQ(valuesOf(viewOf(*people, view).get(), L"NAME"), "secret");
}

}  // namespace
}  // namespace qiro::test
