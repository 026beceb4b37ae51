/*
 * Follows rows through their whole life: made, filled, stored, found again by searches, changed or
 * deleted through cursors or by themselves. The tests of Rows run for every kind of geodatabase
 * that the fixture gives; those of RowsInFiles use SQLite directly, to add triggers or to look at
 * the file from outside. Many of them change a table while a cursor is still reading it, and pin
 * down which rows it may yet give. Where triggers are added, the workspace is closed before and
 * opened again behind it.
 */
#include "platform/geodatabase/slowcaller.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

class Rows : public OfEveryKind<Geodatabase> {};
INSTANTIATE_FOR_KINDS(Rows);

// What goes into a field of each type, and what comes out.
struct TypeCase {
  // The two values differ where the field converts what it is given, as text into a number, or
  // writes it in its own form, as a GUID in braces and capitals.
  const wchar_t* field;
  qiroFieldType type;
  Variant in;
  Variant out;
};

Variant bytes(std::initializer_list<std::uint8_t> values) {
  Variant result;
  result.parray = SafeArrayCreateVector(VT_UI1, 0, static_cast<std::uint32_t>(values.size()));
  // The type says which member of the variant counts, so it has to name an array of bytes as soon
  // as parray holds one.
  result.vt = VT_ARRAY | VT_UI1;
  std::int32_t i = 0;
  for (const std::uint8_t value : values) {
    SafeArrayPutElement(result.parray, &i, &value);
    ++i;
  }
  return result;
}

TEST_P(Rows, KeepValuesOfEveryType) {
  // Several values sit on an edge: the lowest short, given as text, and the highest long, given as
  // a double. 0.1 in a single field comes back as the nearest float, widened again. Dates count
  // days, and before day 0 their fraction still runs forward: -10.25 is six in the morning of day
  // -10.
  const TypeCase cases[] = {
      {L"SHORT", qiroFieldTypeSmallInteger, Variant(L"-32768"), Variant(-32768)},
      {L"LONG", qiroFieldTypeInteger, Variant(2147483647.0), Variant(2147483647)},
      {L"SINGLE", qiroFieldTypeSingle, Variant(0.1), Variant(static_cast<double>(0.1f))},
      {L"DOUBLE", qiroFieldTypeDouble, Variant(0.1), Variant(0.1)},
      {L"TEXT", qiroFieldTypeString, Variant(L"M\u00fcnchen \u6771\u4eac \U0001F5FA"),
       Variant(L"M\u00fcnchen \u6771\u4eac \U0001F5FA")},
      {L"DAY", qiroFieldTypeDate, Variant::date(45443.430902777778), Variant::date(45443.430902777778)},
      {L"OLD", qiroFieldTypeDate, Variant::date(-10.25), Variant::date(-10.25)},
      {L"GUID", qiroFieldTypeGUID, Variant(L"6f9619ff-8b86-d011-b42d-00c04fc964ff"),
       Variant(L"{6F9619FF-8B86-D011-B42D-00C04FC964FF}")},
      {L"BLOB", qiroFieldTypeBlob, bytes({0, 1, 255, 0}), bytes({0, 1, 255, 0})},
      {L"PICTURE", qiroFieldTypeRaster, bytes({7}), bytes({7})},
      {L"XML", qiroFieldTypeXML, Variant(L"<a/>"), Variant(L"<a/>")},
  };
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  for (const TypeCase& each : cases) fields->AddField(makeField(each.field, each.type).get());
  createTable(L"types", query<IFields>(fields));

  ComPtr<ITable> table;
  ComPtr<IRow> full, empty;
  // Created as "types" and opened in capitals: the case of a table's name does not matter.
  ASSERT_OK(features->OpenTable(L"TYPES", table.out()));
  ASSERT_OK(table->CreateRow(full.out()));
  for (const TypeCase& each : cases)
    EXPECT_OK(setValue(full.get(), each.field, each.in)) << narrow(each.field);
  ASSERT_OK(full->Store());
  // Nothing is set in this row, so each of its fields has to come back as null, and not as 0 or
  // empty text.
  ASSERT_OK(table->CreateRow(empty.out()));
  ASSERT_OK(empty->Store());

  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ASSERT_OK(table->Search(nullptr, VARIANT_FALSE, cursor.out()));
  ASSERT_OK(cursor->NextRow(row.out()));
  for (const TypeCase& each : cases) {
    const Variant value = valueOf(row.get(), each.field);
    // Numbers are compared by value, since a short may come back in another variant type than the
    // int it is compared with. Dates may be off by 1e-8 of a day, a little less than a
    // millisecond.
    if (each.out.isNumber())
      EXPECT_EQ(value.number(), each.out.number()) << narrow(each.field);
    else if (value.vt == VT_DATE)
      EXPECT_NEAR(value.VARIANT::date, each.out.VARIANT::date, 1e-8) << narrow(each.field);
    else
      EXPECT_TRUE(value == each.out) << narrow(each.field);
  }
  ASSERT_OK(cursor->NextRow(row.out()));
  for (const TypeCase& each : cases)
    EXPECT_EQ(valueOf(row.get(), each.field).vt, VT_NULL) << narrow(each.field);
  // At the end NextRow() succeeds with S_FALSE and clears the row, so loops have to compare with
  // S_OK; SUCCEEDED() would let them run on.
  EXPECT_EQ(cursor->NextRow(row.out()), S_FALSE);
  EXPECT_FALSE(row);
}

TEST_P(Rows, RefuseValuesThatTheirFieldCannotHold) {
  // NAME takes three characters and no null, so "four" is one too long; 40000 is above 32767, the
  // highest short.
  const auto table = createTable(L"t", makeFields({makeField(L"SHORT", qiroFieldTypeSmallInteger),
                                                   makeField(L"NAME", qiroFieldTypeString, 3, false),
                                                   makeField(L"ID", qiroFieldTypeGUID)}));
  ComPtr<IRow> row;
  ASSERT_OK(table->CreateRow(row.out()));
  EXPECT_EQ(setValue(row.get(), L"SHORT", Variant(40000)), DISP_E_OVERFLOW);
  EXPECT_LT(setValue(row.get(), L"SHORT", Variant(L"many")), 0);
  EXPECT_LT(setValue(row.get(), L"NAME", Variant(L"four")), 0);
  EXPECT_LT(setValue(row.get(), L"ID", Variant(L"no id")), 0);
  EXPECT_EQ(setValue(row.get(), L"NAME", Variant::null()), GDB_E_FIELD_NOT_NULLABLE);
  // The refused values have left NAME unset, so the row as a whole is refused too, with the
  // field's name in the message, and nothing reaches the table.
  EXPECT_EQ(row->Store(), GDB_E_FIELD_NOT_NULLABLE);  // never set
  EXPECT_NE(pendingError().find("NAME"), std::string::npos);
  EXPECT_EQ(count(table.get()), 0);
  ASSERT_OK(setValue(row.get(), L"NAME", Variant(L"old")));
  // A refused value must not wipe out the one before it: "old" stays.
  for (const Variant& refused : {Variant(L"four"), Variant::null()})
    EXPECT_LT(setValue(row.get(), L"NAME", refused), 0);
  EXPECT_EQ(valueOf(row.get(), L"NAME").text(), L"old");
}

TEST_P(Rows, OutliveTheirCursorUnlessItRecyclesThem) {
  const auto table = createPoints(L"points", 3);
  ComPtr<ICursor> cursor;
  ComPtr<IRow> first, second;
  ASSERT_OK(table->Search(nullptr, VARIANT_FALSE, cursor.out()));
  ASSERT_OK(cursor->NextRow(first.out()));
  ASSERT_OK(cursor->NextRow(second.out()));
  // Both rows keep their own values though the cursor is gone and has moved on from the first one.
  cursor.reset();
  EXPECT_EQ(valueOf(first.get(), L"NAME").text(), L"p0");
  EXPECT_EQ(valueOf(second.get(), L"NAME").text(), L"p1");

  // A recycling cursor fills the same row object each time. Whoever needs its values for longer
  // has to copy them before the next NextRow().
  ASSERT_OK(table->Search(nullptr, VARIANT_TRUE, cursor.out()));
  ASSERT_OK(cursor->NextRow(first.out()));
  IRow* const same = first.get();
  ASSERT_OK(cursor->NextRow(first.out()));
  EXPECT_EQ(first.get(), same);
}

TEST_P(Rows, ChangeThroughUpdateCursorsAndByThemselves) {
  const auto table = createPoints(L"points", 4);
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ASSERT_OK(table->Update(where(L"NUM < 3").get(), VARIANT_FALSE, cursor.out()));
  // UpdateRow() and DeleteRow() work on the row that the cursor gave last. Of NUM 0, 1 and 2 the
  // middle one goes and the others are renamed, while p3 lies outside the filter.
  while (cursor->NextRow(row.out()) == S_OK) {
    if (valueOf(row.get(), L"NUM").integer() == 1) {
      EXPECT_OK(cursor->DeleteRow());
    } else {
      EXPECT_OK(setValue(row.get(), L"NAME", Variant(L"seen")));
      EXPECT_OK(cursor->UpdateRow(row.get()));
    }
  }
  EXPECT_OK(cursor->Flush());
  EXPECT_EQ(valuesOf(table.get(), L"NAME"), "seen seen p3");

  // Ids count from 1, so id 4 is the row with NUM 3; deleting another row has not shifted it.
  ASSERT_OK(table->GetRow(4, row.out()));
  EXPECT_OK(setValue(row.get(), L"NUM", Variant(30)));
  EXPECT_OK(row->Store());
  EXPECT_EQ(valuesOf(table.get(), L"NUM"), "0 2 30");
  EXPECT_OK(row->Delete());
  // Setting a value still works on a deleted row, as it stays in memory; Store() must fail and not
  // insert it anew.
  EXPECT_OK(setValue(row.get(), L"NUM", Variant(31)));
  EXPECT_LT(row->Store(), 0) << "it would be there again";
  EXPECT_LT(table->GetRow(4, row.out()), 0);
  EXPECT_EQ(count(table.get()), 2);
}

TEST_P(Rows, ComeOnceThoughTheirNewValuesWouldBeFoundAgain) {
  const auto table = createPoints(L"points", 300);
  // With an index on NUM, a search that walks it live would meet a row again further on, once its
  // number has grown.
  const auto index = create<IIndexEdit>(CLSID_Index);
  ASSERT_OK(index->put_Name(L"by_number"));
  ASSERT_OK(index->putref_Fields(makeFields({makeField(L"NUM", qiroFieldTypeInteger)}).get()));
  ASSERT_OK(table->AddIndex(query<IIndex>(index).get()));
  const auto inOrder = create<IQueryFilter>(CLSID_QueryFilter);
  ASSERT_OK(inOrder->put_PostfixClause(L"ORDER BY NUM"));
  const auto inArea = create<ISpatialFilter>(CLSID_SpatialFilter);
  // Points move to (number, number), at most 3299 after three rounds, so they stay inside this box
  // and could be found there again.
  ASSERT_OK(inArea->putref_Geometry(query<IGeometry>(makeEnvelope({0, 0, 1e5, 1e5}, nullptr)).get()));
  ASSERT_OK(inArea->put_SpatialRel(qiroSpatialRelIntersects));
  // Each round adds 1000 to every NUM. Under NUM < 5000 the row with 0 would match five times, as
  // 0, 1000, 2000, 3000 and 4000, if the search looked at new values.
  for (const ComPtr<IQueryFilter>& filter : {where(L"NUM < 5000"), inOrder, query<IQueryFilter>(inArea)}) {
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    ASSERT_OK(table->Search(filter.get(), VARIANT_FALSE, cursor.out()));
    int met = 0;
    for (; cursor->NextRow(row.out()) == S_OK; ++met) {
      const int number = valueOf(row.get(), L"NUM").integer() + 1000;
      ASSERT_OK(setValue(row.get(), L"NUM", Variant(number)));
      ASSERT_OK(setValue(row.get(), L"Shape", pointAt(number, number)));
      ASSERT_OK(row->Store());
    }
    EXPECT_EQ(met, 300);
  }
  // Three rounds of 1000 each: had a row been met twice or missed, its number would lie outside
  // 3000 to 3299.
  EXPECT_EQ(count(table.get(), where(L"NUM >= 3000 AND NUM < 3300").get()), 300);
}

TEST_P(Rows, CopyOfATableIntoItselfEnds) {
  const auto table = createPoints(L"points", 50);
  ComPtr<ICursor> rows, inserts;
  ComPtr<IRow> row;
  // The search is still open while rows are added to the same table. If it gave the new ones as
  // well, each would bring forth another and the loop would not end.
  ASSERT_OK(table->Search(nullptr, VARIANT_TRUE, rows.out()));
  ASSERT_OK(table->Insert(VARIANT_TRUE, inserts.out()));
  while (rows->NextRow(row.out()) == S_OK) ASSERT_OK(inserts->InsertRow(row.get(), nullptr));
  EXPECT_OK(inserts->Flush());
  EXPECT_EQ(count(table.get()), 100);
}

TEST_P(Rows, GetGlobalIdsByThemselvesOrKeepGivenOnes) {
  const auto table = createTable(L"t", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID),
                                                   makeField(L"GLOBALID", qiroFieldTypeGlobalID, 0, false)}));
  const wchar_t* const given = L"{6F9619FF-8B86-D011-B42D-00C04FC964FF}";
  ComPtr<IRowBuffer> buffer;
  ComPtr<ICursor> cursor;
  ASSERT_OK(table->CreateRowBuffer(buffer.out()));
  ASSERT_OK(table->Insert(VARIANT_TRUE, cursor.out()));
  // The buffer holds no global id and the field takes no null, so each insert has to make one, and
  // not the same one for the same buffer.
  ASSERT_OK(cursor->InsertRow(buffer.get(), nullptr));
  ASSERT_OK(cursor->InsertRow(buffer.get(), nullptr));
  // 1 is the place of GLOBALID among the fields, behind OBJECTID.
  ASSERT_OK(query<IRowBufferDirect>(buffer)->put_GlobalID(1, given));
  ASSERT_OK(query<IGlobalIdInsertCursor>(cursor)->InsertRowWithGlobalID(buffer.get(), nullptr));
  ASSERT_OK(cursor->Flush());
  const std::string ids = valuesOf(table.get(), L"GLOBALID");
  // An id in braces has 38 characters and a space follows it, so the three begin at 0, 39 and 78.
  EXPECT_EQ(ids.substr(78), narrow(given));
  EXPECT_NE(ids.substr(0, 38), ids.substr(39, 38));
}

// RAISE(FAIL) lets stay what it refuses, and RAISE(IGNORE) says nothing.
using RowsInFiles = Geodatabase;
TEST_F(RowsInFiles, AreAsTheyWereWhereATriggerRefusesTheirChange) {
  createPoints(L"points", 5);
  closeWorkspace();
  // The first two triggers fire after the change, so with FAIL the row is already changed when the
  // statement stops, and the library has to take that back. IGNORE skips the row while SQLite
  // reports success, so the deletion has to be noticed as missing.
  ASSERT_EQ(
      ask("CREATE TRIGGER no_change AFTER UPDATE ON points WHEN OLD.NUM = 1 BEGIN SELECT RAISE(FAIL, 'no'); END;"
          "CREATE TRIGGER no_end AFTER DELETE ON points WHEN OLD.NUM = 2 BEGIN SELECT RAISE(FAIL, 'no'); END;"
          "CREATE TRIGGER stay BEFORE DELETE ON points WHEN OLD.NUM = 4 BEGIN SELECT RAISE(IGNORE); END"),
      "");
  openWorkspace();
  ComPtr<ITable> table;
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  ASSERT_OK(features->OpenTable(L"points", table.out()));
  ASSERT_OK(table->Update(nullptr, VARIANT_FALSE, rows.out()));
  // Row 1 refuses its update, 2 its deletion, and 4 stays behind; only 3 can be deleted. A refusal
  // must not end the cursor or undo the other rows: 0, 2 and 4 are "seen" in the end, and 1 is
  // still p1.
  while (rows->NextRow(row.out()) == S_OK) {
    const int number = valueOf(row.get(), L"NUM").integer();
    EXPECT_OK(setValue(row.get(), L"NAME", Variant(L"seen")));
    EXPECT_EQ(SUCCEEDED(rows->UpdateRow(row.get())), number != 1) << pendingError();
    if (number < 2) continue;
    EXPECT_EQ(SUCCEEDED(rows->DeleteRow()), number == 3) << pendingError();
  }
  EXPECT_OK(rows->Flush());
  EXPECT_EQ(ask("SELECT group_concat(NUM || NAME) FROM points"), "0seen,1p1,2seen,4seen");
}

// Those that were found in a box lie in memory by then.
TEST_F(RowsInFiles, DoNotComeWhereTheirOwnProgramHasATriggerDeleteThem) {
  createPoints(L"owners", 5);
  createPoints(L"lots", 5);
  closeWorkspace();
  ASSERT_EQ(askSqlite(file(),
                      "CREATE TRIGGER follow AFTER DELETE ON owners BEGIN "
                      "DELETE FROM lots WHERE NUM = OLD.NUM; END"),
            "");
  openWorkspace();
  ComPtr<ITable> owners, lots;
  ASSERT_OK(features->OpenTable(L"owners", owners.out()));
  ASSERT_OK(features->OpenTable(L"lots", lots.out()));
  const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  const auto box = create<IEnvelope>(CLSID_Envelope);
  box->PutCoords(0, 0, 9, 9);
  ASSERT_OK(filter->putref_Geometry(query<IGeometry>(box).get()));
  ASSERT_OK(filter->put_SpatialRel(qiroSpatialRelIntersects));
  const ReadsOn tool;
  ComPtr<ICursor> found;
  ComPtr<IRow> row;
  std::string met;
  ASSERT_OK(lots->Search(filter.get(), VARIANT_TRUE, found.out()));
  while (found->NextRow(row.out()) == S_OK) {
    met += std::to_string(valueOf(row.get(), L"NUM").integer());
    // On the first row this deletes owners 1 and 3, and the trigger takes the lots with these
    // numbers along before the search comes to them. In later rounds there is nothing left to
    // delete.
    ASSERT_OK(owners->DeleteSearchedRows(where(L"NUM IN (1, 3)").get()));
  }
  EXPECT_EQ(met, "024");
}

// However they are searched, and whoever asks: what his own program has done meanwhile counts, and what it has undone does not.
TEST_F(RowsInFiles, ComeAsTheirOwnProgramHasLeftThem) {
  const auto ordered = create<IQueryFilter>(CLSID_QueryFilter);
  ASSERT_OK(ordered->put_PostfixClause(L"ORDER BY NAME"));
  const auto inBox = create<ISpatialFilter>(CLSID_SpatialFilter);
  ASSERT_OK(inBox->putref_Geometry(query<IGeometry>(makeEnvelope({0, 0, 9, 9}, nullptr)).get()));
  ASSERT_OK(inBox->put_SpatialRel(qiroSpatialRelIntersects));
  const std::pair<const char*, ComPtr<IQueryFilter>> searches[] = {{"all", nullptr},
                                                                   {"chosen", where(L"NUM < 9")},
                                                                   {"in order", ordered},
                                                                   {"in a box", query<IQueryFilter>(inBox)}};
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  // One of each kind of change: NUM 3 goes, id 5, which is p4, gets another name, and p9 is added.
  // "p4 again" still sorts between p3 and p5, so the order by name stays the same. p9 has neither
  // number nor shape.
  const auto change = [&](ITable& table) {
    ComPtr<IRow> changed, made;
    ASSERT_OK(table.DeleteSearchedRows(where(L"NUM = 3").get()));
    ASSERT_OK(table.GetRow(5, changed.out()));
    ASSERT_OK(setValue(changed.get(), L"NAME", Variant(L"p4 again")));
    ASSERT_OK(changed->Store());
    ASSERT_OK(table.CreateRow(made.out()));
    ASSERT_OK(setValue(made.get(), L"NAME", Variant(L"p9")));
    ASSERT_OK(made->Store());
  };
  // The steps run before the search, behind its first row and behind its second one. The names of
  // the rows it gives are strung together in met; orMet is a second result that is allowed, and
  // equals met where a case leaves it out.
  struct Case {
    const char* name;
    std::function<void(ITable&table)> before, behindFirst, behindSecond;
    std::string met;
    std::string orMet = met;
  };
  const auto begin = [&](ITable&) { ASSERT_OK(transaction->StartTransaction()); };
  const auto undo = [&](ITable&) { ASSERT_OK(transaction->AbortTransaction()); };
  const auto letGo = [&](ITable&) { ASSERT_OK(workspace->ExecuteSQL(L"SELECT 1")); };
  const auto nothing = [](ITable&) {};
  const auto together = [](auto first, auto second) {
    return [=](ITable& table) { first(table), second(table); };
  };
  // In "searched behind what is undone" the search begins when p3 is deleted, and the undoing
  // comes behind p1. Whether p3 turns up again is left open, but p4 must have its old name back
  // and p9 must not come.
  const Case cases[] = {
      {"undone", nothing, together(begin, together(change, undo)), nothing, "p0p1p2p3p4p5"},
      {"undone later", nothing, together(begin, change), undo, "p0p1p2p3p4p5"},
      {"searched in what is undone", begin, change, undo, "p0p1p2p3p4p5"},
      {"searched behind what is undone", together(begin, change), nothing, undo, "p0p1p2p4p5",
       "p0p1p2p3p4p5"},
      {"deleted", nothing, nothing, change, "p0p1p2p4 againp5"},
      {"deleted behind who had to let go", nothing, letGo, change, "p0p1p2p4 againp5"},
  };
  int tables = 0;
  for (const Case& each : cases)
    for (const auto& [how, filter] : searches)
      for (const bool isTool : {false, true}) {
        // Each run changes its rows, so each gets a table of its own with p0 to p5: six cases,
        // four searches, with and without a tool.
        const auto table = createPoints((L"points" + std::to_wstring(++tables)).c_str(), 6);
        // It stands before the cursor, so that the cursor is gone first when the run ends.
        std::optional<ReadsOn> tool;
        if (isTool) tool.emplace();
        ComPtr<ICursor> found;
        ComPtr<IRow> row;
        std::string met;
        each.before(*table);
        ASSERT_OK(table->Search(filter.get(), VARIANT_FALSE, found.out()));
        for (int i = 0; found->NextRow(row.out()) == S_OK; ++i) {
          met += narrow(valueOf(row.get(), L"NAME").text().view());
          if (i == 0) each.behindFirst(*table);
          if (i == 1) each.behindSecond(*table);
        }
        // If the second result was met, it is compared with itself and passes; otherwise the first
        // one is expected, and shown in the message.
        EXPECT_EQ(met, met == each.orMet ? met : each.met)
            << each.name << ", " << how << (isTool ? ", by a tool" : "");
      }
}

// What moves rows leaves the spatial index for later.
TEST_F(RowsInFiles, ComeWhereTheyHaveMovedIntoTheBoxBeforeTheFirstOne) {
  const auto table = createPoints(L"points", 2000);
  const auto inBox = create<ISpatialFilter>(CLSID_SpatialFilter);
  ASSERT_OK(inBox->putref_Geometry(query<IGeometry>(makeEnvelope({-9, -9, -1, -1}, nullptr)).get()));
  ASSERT_OK(inBox->put_SpatialRel(qiroSpatialRelIntersects));
  ComPtr<ICursor> found, moved;
  ComPtr<IRow> row;
  // The search is opened before the rows move, but none is fetched until the loop below: what
  // counts is where they lie at the first NextRow().
  ASSERT_OK(table->Search(query<IQueryFilter>(inBox).get(), VARIANT_TRUE, found.out()));
  ASSERT_OK(table->Update(nullptr, VARIANT_TRUE, moved.out()));
  // This cursor is neither flushed nor let go before the search reads on, so its changes have to
  // be seen while they are still pending.
  while (moved->NextRow(row.out()) == S_OK) {
    ASSERT_OK(setValue(row.get(), L"Shape", pointAt(-5, -5)));
    ASSERT_OK(moved->UpdateRow(row.get()));
  }
  int met = 0;
  while (found->NextRow(row.out()) == S_OK) ++met;
  EXPECT_EQ(met, 2000);
}

// A row that writes by itself does not wait for its cursor's end.
TEST_F(RowsInFiles, GiveTheFileBackWhereTheyAreRefused) {
  createPoints(L"points", 2);
  closeWorkspace();
  ASSERT_EQ(
      ask("CREATE TRIGGER no_change BEFORE UPDATE OF NUM ON points BEGIN SELECT RAISE(ABORT, 'no'); END;"
          "CREATE TRIGGER no_end BEFORE DELETE ON points BEGIN SELECT RAISE(ABORT, 'no'); END"),
      "");
  openWorkspace();
  ComPtr<ITable> table;
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  ASSERT_OK(features->OpenTable(L"points", table.out()));
  // The search stays open to the end, so the file has to be free for writers although a reader is
  // at work.
  ASSERT_OK(table->Search(nullptr, VARIANT_FALSE, rows.out()));
  ASSERT_OK(rows->NextRow(row.out()));
  EXPECT_OK(setValue(row.get(), L"NUM", Variant(7)));
  EXPECT_TRUE(FAILED(row->Store()));
  // The trigger's own words have to reach the caller.
  EXPECT_NE(pendingError().find("no"), std::string::npos);
  // BEGIN IMMEDIATE takes SQLite's lock for writing at once and would report an error if the
  // refused Store() still held it. The same is asked again behind the refused deletion.
  EXPECT_EQ(ask("BEGIN IMMEDIATE"), "");
  EXPECT_TRUE(FAILED(row->Delete()));
  EXPECT_EQ(ask("BEGIN IMMEDIATE"), "");
}

}  // namespace
}  // namespace qiro::test
