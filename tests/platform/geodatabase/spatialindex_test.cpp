// Whatever happens to rows, one by one or many at once, the spatial index of a file follows.
#include <random>

#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/lateindexes.h"
#include "platform/geodatabase/selection.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

class SpatialIndexes : public Geodatabase {
 protected:
  void insert(int count, std::int32_t firstId = 0) {
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> row;
    ASSERT_OK(table->CreateRowBuffer(row.out()));
    ASSERT_OK(table->Insert(VARIANT_TRUE, cursor.out()));
    for (int i = 0; i < count; ++i) {
      place(*row, i % 10 != 0);
      if (firstId > 0) {
        ASSERT_OK(query<IRowBufferDirect>(row)->put_ObjectID(firstId + i));
      }
      ASSERT_OK(cursor->InsertRow(row.get(), nullptr));
    }
    ASSERT_OK(cursor->Flush());
  }
  void move(int share) {
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    ASSERT_OK(table->Update(nullptr, VARIANT_TRUE, cursor.out()));
    while (cursor->NextRow(row.out()) == S_OK) {
      if (random() % 10 >= static_cast<unsigned>(share)) continue;
      if (random() % 10 == 0) {
        ASSERT_OK(cursor->DeleteRow());
        continue;
      }
      place(*row, true);
      ASSERT_OK(cursor->UpdateRow(row.get()));
    }
    ASSERT_OK(cursor->Flush());
  }
  void remove(int count) {
    const auto ids = create<IFIDSet>(CLSID_FIDSet);
    for (int i = 0; i < count; ++i) ids->Add(static_cast<std::int32_t>(random() % 12000));
    ASSERT_OK(query<ITableSetDelete>(table)->DeleteRows(ids.get()));
  }
  // NUM knows where the point lies.
  void place(IRowBuffer& row, bool hasShape) {
    const auto x = static_cast<int>(random() % 1000);
    ASSERT_OK(row.put_Value(1, hasShape ? pointAt(x, 5) : Variant()));
    ASSERT_OK(row.put_Value(2, Variant(x)));
  }

  void expectIndexOfRows(const std::string& when) {
    EXPECT_EQ(ask("SELECT rtreecheck('rtree_points_Shape')"), "ok") << when;
    EXPECT_EQ(ask("SELECT count(*) FROM sqlite_schema WHERE type = 'trigger'"), "6") << when;
    EXPECT_EQ(ask("SELECT (SELECT count(*) FROM points WHERE Shape IS NOT NULL) - count(*) FROM points JOIN "
                  "rtree_points_Shape ON id = OBJECTID AND minx = NUM"),
              "0")
        << when;
    EXPECT_EQ(ask("SELECT (SELECT count(*) FROM points WHERE Shape IS NOT NULL) - (SELECT count(*) FROM "
                  "rtree_points_Shape)"),
              "0")
        << when;
  }

  ComPtr<ITable> table;
  std::mt19937 random{7};
};

TEST_F(SpatialIndexes, FollowTheirRows) {
  table = createPoints(L"points", 5000);
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  for (int round = 0; round < 12; ++round) {
    ASSERT_OK(transaction->StartTransaction());
    for (int step = 0; step < 6; ++step) {
      ASSERT_OK(transaction->StartTransaction());
      switch (random() % 5) {
        case 0:
          insert(static_cast<int>(random() % 2500));
          break;
        case 1:
          move(static_cast<int>(random() % 10));
          break;
        case 2:
        case 3:
          remove(static_cast<int>(random() % 3000));
          break;
        default:  // what others do to the schema meanwhile
          createTable((L"other" + std::to_wstring(round * 10 + step)).c_str(),
                      makeFields({makeField(L"N", qiroFieldTypeInteger)}));
      }
      ASSERT_OK(random() % 3 ? transaction->CommitTransaction() : transaction->AbortTransaction());
    }
    ASSERT_OK(random() % 4 ? transaction->CommitTransaction() : transaction->AbortTransaction());
    expectIndexOfRows("after round " + std::to_string(round));
  }
}

TEST_F(SpatialIndexes, OfNewTablesHoldTheirFirstRows) {
  table = createPoints(L"points", 0);
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  ASSERT_OK(transaction->StartTransaction());
  insert(150);
  ASSERT_OK(transaction->StartTransaction());
  insert(70);
  ASSERT_OK(transaction->AbortTransaction());
  insert(130);
  ASSERT_OK(transaction->CommitTransaction());
  EXPECT_EQ(count(table.get()), 280);
  expectIndexOfRows("at first");
}

// A level needs the index while rows that changed before it still wait. Undone, it takes along what it wrote.
TEST_F(SpatialIndexes, OutliveLevelsThatLookedAtThem) {
  table = createPoints(L"points", 0);
  insert(6000);
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  ASSERT_OK(transaction->StartTransaction());
  for (const bool isRenamed : {false, true}) {
    remove(3000);
    ASSERT_OK(transaction->StartTransaction());
    ASSERT_OK(transaction->StartTransaction());
    if (isRenamed)
      ASSERT_OK(query<IDataset>(table)->Rename(L"spots"));
    else
      ASSERT_OK(workspace->ExecuteSQL(L"DELETE FROM points WHERE NUM > 500"));
    ASSERT_OK(transaction->CommitTransaction());
    ASSERT_OK(transaction->StartTransaction());
    ASSERT_OK(transaction->AbortTransaction());
    ASSERT_OK(transaction->AbortTransaction());
    table.reset();
    ASSERT_OK(features->OpenTable(L"points", table.out()));
  }
  ASSERT_OK(transaction->CommitTransaction());
  expectIndexOfRows("in the end");
}

// Nobody tells of the rows that a trigger of another table writes.
TEST_F(SpatialIndexes, KnowWhatTriggersWrite) {
  createPoints(L"seen", 0);
  table = createPoints(L"points", 0);
  ASSERT_OK(
      workspace->ExecuteSQL(L"CREATE TRIGGER told AFTER INSERT ON seen BEGIN "
                            L"INSERT INTO points (Shape, NUM) VALUES (new.Shape, new.NUM); END"));
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  ASSERT_OK(transaction->StartTransaction());
  insert(1200);
  ASSERT_OK(features->OpenTable(L"seen", table.out()));
  insert(50);
  ASSERT_OK(transaction->CommitTransaction());
  EXPECT_EQ(ask("SELECT count(*) FROM rtree_points_Shape"), "1125");
}

// Tables of other programs may give the ids of deleted rows to new ones.
TEST_F(SpatialIndexes, KnowNewRowsByTheIdsOfOldOnes) {
  ASSERT_OK(workspace->ExecuteSQL(
      L"CREATE TABLE points (OBJECTID INTEGER PRIMARY KEY, Shape POINT, NUM INTEGER);"
      L"INSERT INTO gpkg_contents (table_name, data_type, srs_id) VALUES ('points', 'features', 4326);"
      L"INSERT INTO gpkg_geometry_columns VALUES ('points', 'Shape', 'POINT', 4326, 0, 0)"));
  ASSERT_OK(query<IFeatureWorkspace>(workspace)->OpenTable(L"points", table.out()));
  const auto index = create<IIndexEdit>(CLSID_Index);
  index->putref_Fields(makeFields({makeField(L"Shape", qiroFieldTypeGeometry)}).get());
  ASSERT_OK(table->AddIndex(query<IIndex>(index).get()));
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  ASSERT_OK(transaction->StartTransaction());
  insert(3000);
  const auto last = create<IQueryFilter>(CLSID_QueryFilter);
  last->put_WhereClause(L"OBJECTID > 2500");
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ASSERT_OK(table->Update(last.get(), VARIANT_TRUE, cursor.out()));
  while (cursor->NextRow(row.out()) == S_OK) ASSERT_OK(cursor->DeleteRow());
  ASSERT_OK(cursor->Flush());
  insert(500, 2501);
  ASSERT_OK(transaction->CommitTransaction());
  EXPECT_EQ(ask("SELECT max(OBJECTID) FROM points"), "3000");
  expectIndexOfRows("in the end");
}

// A table that makes room for another one needs no index meanwhile, and views mean whoever has the name.
TEST_F(SpatialIndexes, StepAsideAndBack) {
  constexpr const wchar_t* aside = L"aside_0123456789abcdef";
  table = createPoints(L"points", 20);
  askSqlite(file(), "CREATE VIEW shown AS SELECT count(*) AS n FROM points");
  for (const bool hasTriggers : {false, true}) {
    if (hasTriggers)
      askSqlite(file(), "CREATE TRIGGER seen AFTER UPDATE OF NAME ON points BEGIN SELECT 1; END");
    ASSERT_OK(query<IDataset>(table)->Rename(aside));
    EXPECT_EQ(ask("SELECT count(*) FROM sqlite_schema WHERE name LIKE 'rtree%'"), "0");
    const auto another = createPoints(L"points", 7);
    EXPECT_EQ(ask("SELECT n FROM shown"), "7");
    ASSERT_OK(query<IDataset>(another)->Delete());
    ASSERT_OK(query<IDataset>(table)->Rename(L"points"));
    EXPECT_EQ(ask("SELECT n FROM shown"), "20");
    EXPECT_EQ(ask("SELECT count(*), rtreecheck('rtree_points_Shape') FROM rtree_points_Shape"), "20|ok");
    EXPECT_EQ(ask("SELECT seq FROM sqlite_sequence WHERE name = 'points'"), "20");
    EXPECT_EQ(ask("PRAGMA integrity_check"), "ok");
  }
  EXPECT_EQ(ask("SELECT sql FROM sqlite_schema WHERE name = 'seen'"),
            "CREATE TRIGGER seen AFTER UPDATE OF NAME ON \"points\" BEGIN SELECT 1; END");
}

// Those of many copies are made together: every program finds what it would find without that.
TEST_F(SpatialIndexes, OfManyTablesAreMadeTogether) {
  constexpr int tables = 20;
  table = createPoints(L"points", 7);
  const auto large = createPoints(L"large", 1001);
  const auto indexes = [&] {
    return ask("SELECT count(*) FROM sqlite_schema WHERE sql LIKE '%USING rtree%'");
  };
  const auto schemaOf = [&](const std::string& name) {
    return ask("SELECT type, replace(name, '" + name + "', 'T'), replace(tbl_name, '" + name +
               "', 'T'), rootpage > 0, replace(sql, '" + name +
               "', 'T') FROM sqlite_schema WHERE name LIKE '" + name + "' OR name LIKE 'rtree@_" + name +
               "@_%' ESCAPE '@' ORDER BY 2");
  };
  const std::string usual = schemaOf("points");
  {
    LateIndexes late(*workspace);
    for (int i = 0; i < tables; ++i) copyTable(*table, L"copy" + std::to_wstring(i) + L"x", *workspace);
    EXPECT_EQ(indexes(), "2");
    copyTable(*large, L"copied", *workspace);  // its rows are not read again
    EXPECT_EQ(indexes(), "3");
    // Somebody reads meanwhile.
    ComPtr<ICursor> rows;
    ComPtr<IRow> found;
    ASSERT_OK(large->Search(nullptr, VARIANT_TRUE, rows.out()));
    ASSERT_OK(rows->NextRow(found.out()));
    late.make();
    int others = 0;
    while (rows->NextRow(found.out()) == S_OK) ++others;
    EXPECT_EQ(others, 1000);
  }
  EXPECT_EQ(indexes(), std::to_string(tables + 3));
  EXPECT_EQ(schemaOf("copy4x"), usual);
  EXPECT_EQ(ask("PRAGMA integrity_check; SELECT rtreecheck('rtree_copy4x_Shape')"), "ok\nok");

  ComPtr<ITable> copy;
  ComPtr<ICursor> cursor;
  ComPtr<IRowBuffer> row;
  ASSERT_OK(features->OpenTable(L"copy4x", copy.out()));
  ASSERT_OK(copy->CreateRowBuffer(row.out()));
  ASSERT_OK(row->put_Value(1, pointAt(50, 5)));
  ASSERT_OK(copy->Insert(VARIANT_TRUE, cursor.out()));
  ASSERT_OK(cursor->InsertRow(row.get(), nullptr));
  ASSERT_OK(cursor->Flush());
  EXPECT_EQ(ask("SELECT count(*), max(maxx) FROM rtree_copy4x_Shape"), "8|50.0");
}

// Other programs drop indexes and rename tables, and leave triggers behind: theirs is not for us to mend, and
// no name of theirs makes a geodatabase that nobody can open.
TEST_F(SpatialIndexes, OfOthersStayAsTheyAreBesideNewOnes) {
  constexpr int tables = 17;
  table = createPoints(L"points", 3);
  createPoints(L"broken", 3);
  ask("DROP TABLE rtree_broken_Shape");
  const auto copyAll = [&](const std::wstring& name) {
    LateIndexes late(*workspace);
    for (int i = 0; i < tables; ++i) copyTable(*table, name + std::to_wstring(i), *workspace);
    late.make();
  };
  copyAll(L"copy");
  EXPECT_EQ(ask("SELECT count(*) FROM sqlite_schema WHERE sql LIKE '%USING rtree%'"),
            std::to_string(1 + tables));

  ask("CREATE TABLE other (n); CREATE TRIGGER rtree_new0_Shape_insert AFTER INSERT ON other BEGIN SELECT 1; "
      "END");
  EXPECT_THROW(copyAll(L"new"), Failure);
  EXPECT_EQ(ask("PRAGMA integrity_check"), "ok");
}

// Whatever other programs have in the schema stays and keeps its rows, also when pages change their places in the
// file, and a transaction that is undone leaves nothing.
TEST_F(SpatialIndexes, ManyNewOnesLeaveTheRestOfTheSchema) {
  constexpr int tables = 50;
  const auto schema = [&] {
    return ask(
        "SELECT type, name, tbl_name, sql FROM sqlite_schema WHERE name NOT LIKE '%copy%' ORDER BY name");
  };
  closeWorkspace();
  ask("PRAGMA journal_mode = DELETE; PRAGMA auto_vacuum = FULL; VACUUM; CREATE TABLE codes (code TEXT UNIQUE, "
      "meaning); CREATE VIEW meanings AS SELECT meaning FROM codes; INSERT INTO codes VALUES ('a', 'first'), "
      "('b', 'second')");
  openWorkspace();
  ASSERT_EQ(ask("PRAGMA auto_vacuum"), "1");
  table = createPoints(L"points", 3);
  const std::string before = schema();
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  for (const bool isKept : {false, true}) {
    ASSERT_OK(transaction->StartTransaction());
    LateIndexes late(*workspace);
    for (int i = 0; i < tables; ++i) copyTable(*table, L"copy" + std::to_wstring(i), *workspace);
    late.make();
    ASSERT_OK(isKept ? transaction->CommitTransaction() : transaction->AbortTransaction());
    EXPECT_EQ(schema(), before);
    EXPECT_EQ(ask("SELECT count(*) FROM sqlite_schema WHERE sql LIKE '%USING rtree%'"),
              std::to_string(isKept ? 1 + tables : 1));
    EXPECT_EQ(ask("PRAGMA integrity_check; SELECT meaning FROM codes WHERE code = 'b'; SELECT count(*) FROM "
                  "meanings"),
              "ok\nsecond\n2");
  }
  EXPECT_EQ(ask("SELECT rtreecheck('rtree_copy49_Shape'), count(*) FROM rtree_copy49_Shape"), "ok|3");
}

// Work that fails is undone, also beside a reader that cannot read on: it tells so when it comes there.
TEST_F(SpatialIndexes, AreUndoneBesideReadersThatFail) {
  constexpr int tables = 20;
  table = createPoints(L"points", 30);
  ask("CREATE TABLE rtree_copy5_Shape_node (other)");
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  ASSERT_OK(transaction->StartTransaction());
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  const auto overflow = where(L"abs(-9223372036854775807 - OBJECTID / 15) > 0");  // at the fifteenth row
  ASSERT_OK(table->Search(overflow.get(), VARIANT_TRUE, rows.out()));
  ASSERT_OK(rows->NextRow(row.out()));
  {
    LateIndexes late(*workspace);
    for (int i = 0; i < tables; ++i) copyTable(*table, L"copy" + std::to_wstring(i), *workspace);
    EXPECT_THROW(late.make(), Failure);
  }
  int others = 0;
  HRESULT last = S_OK;
  while ((last = rows->NextRow(row.out())) == S_OK) ++others;
  EXPECT_EQ(others, 13);
  EXPECT_TRUE(FAILED(last));
  EXPECT_NE(pendingError().find("overflow"), std::string::npos);
  ASSERT_OK(transaction->CommitTransaction());
  EXPECT_EQ(transaction->CommitTransaction(), E_UNEXPECTED);
  EXPECT_EQ(ask("SELECT count(*) FROM sqlite_schema WHERE name LIKE 'rtree_copy%'"), "1");
  EXPECT_EQ(ask("PRAGMA integrity_check; SELECT count(*) FROM points"), "ok\n30");
}

}  // namespace
}  // namespace qiro::test
