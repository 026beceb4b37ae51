// Record sets that travel: through streams and documents, and as copies.
#include "platform/geodatabase/recordset.h"

#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/transfer/copiedrows.h"
#include "tests/support/geodatabase.h"
#include "tests/support/storedform.h"

namespace qiro {
namespace {

using namespace test;

// recordsOf fills a record set from a table, and rowsOf writes its rows as one text, so that a set
// can be compared with what arrives after a journey.
class RecordSets : public Geodatabase {
 protected:
  // A null filter takes all rows.
  ComPtr<IRecordSet> recordsOf(ITable* table, IQueryFilter* filter) {
    const auto records = create<IRecordSetInit>(CLSID_RecordSet);
    EXPECT_OK(records->SetSourceTable(table, filter));
    return query<IRecordSet>(records);
  }
  // Id, number and place of each.
  static std::string rowsOf(IRecordSet* records) {
    ComPtr<ITable> table;
    ComPtr<ICursor> rows;
    EXPECT_OK(records->get_Table(table.out()));
    EXPECT_OK(records->get_Cursor(VARIANT_FALSE, rows.out()));
    std::int32_t number = -1, shape = -1;
    table->FindField(L"NUM", &number), table->FindField(L"SHAPE", &shape);
    std::string text;
    for (ComPtr<IRow> row; rows->NextRow(row.out()) == S_OK && row;) {
      std::int32_t id = 0;
      Variant value, place;
      double x = 0, y = 0;
      row->get_OID(&id), row->get_Value(number, value.out()), row->get_Value(shape, place.out());
      if (const auto point = query<IPoint>(place.object())) point->QueryCoords(&x, &y);
      // Only the whole part of x is written. A row with id 1, no number and no place gives "1:0@0
      // ".
      text += std::to_string(id) + ":" + std::to_string(value.integer()) + "@" + std::to_string(int(x)) + " ";
    }
    return text;
  }
};

TEST_F(RecordSets, BringTheirRowsAlong) {
  const auto points = createPoints(L"points", 5);
  const auto records = recordsOf(points.get(), where(L"NUM > 2").get());
  const std::string expected = rowsOf(records.get());
  // Two empty texts would be equal as well and prove nothing.
  ASSERT_FALSE(expected.empty());
  EXPECT_EQ(rowsOf(query<IRecordSet>(fromStoredForm(storedForm(records.get()))).get()), expected);
  EXPECT_EQ(rowsOf(query<IRecordSet>(throughXml(records.get())).get()), expected);
  const Bytes whole = storedForm(records.get());
  // Tries about fifty lengths from zero up, all shorter than the whole. A set that is cut off must
  // fail to load, not arrive with fewer rows.
  for (std::size_t size = 0; size < whole.size(); size += whole.size() / 50) {
    HRESULT hr = S_OK;
    fromStoredForm({whole.begin(), whole.begin() + static_cast<std::ptrdiff_t>(size)}, &hr);
    EXPECT_TRUE(FAILED(hr)) << "cut at " << size << " of " << whole.size();
  }
}

TEST_F(RecordSets, KeepTheIdsOfTheirRows) {
  const auto table = createTable(L"lots", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID),
                                                      makeField(L"GLOBALID", qiroFieldTypeGlobalID, 0, false),
                                                      makeField(L"NUM", qiroFieldTypeInteger)}));
  for (int i = 0; i < 4; ++i) {
    ComPtr<IRow> row;
    ASSERT_OK(table->CreateRow(row.out()));
    ASSERT_OK(row->put_Value(2, Variant(i)));
    ASSERT_OK(row->Store());
  }
  const auto idsOf = [](ITable* rows) {
    return valuesOf(rows, L"OBJECTID") + " " + valuesOf(rows, L"GLOBALID");
  };
  // The condition leaves out the first two rows, with 0 and 1, so a set that numbered its rows
  // anew from the start would be found out.
  const auto records = recordsOf(table.get(), where(L"NUM > 1").get());
  ComPtr<ITable> some, read;
  ASSERT_OK(records->get_Table(some.out()));
  EXPECT_EQ(idsOf(some.get()), valuesOf(table.get(), L"OBJECTID", where(L"NUM > 1").get()) + " " +
                                   valuesOf(table.get(), L"GLOBALID", where(L"NUM > 1").get()));
  // The global ids are compared too: a reader that made new ones would give rows that look right
  // but are others.
  ASSERT_OK(query<IRecordSet>(fromStoredForm(storedForm(records.get())))->get_Table(read.out()));
  EXPECT_EQ(idsOf(read.get()), idsOf(some.get()));
}

// Whole numbers of 64 bits lie in fields of doubles, which would round them.
TEST_F(RecordSets, KeepLargeNumbersDaysAndTruthValues) {
  createTable(L"people", makeFields({makeField(L"id", qiroFieldTypeOID)}));
  // The columns are added behind the back of the workspace, so it is closed first and learns of
  // them when it opens again.
  closeWorkspace();
  // 9007199254740993 is 2^53 + 1, the first whole number that a double cannot hold: it would
  // become 9007199254740992. The negative one is -(2^63 - 1), next to the lower limit of 64 bits.
  // The column named real needs its quotes because that is also the name of a type.
  askSqlite(
      file(),
      "ALTER TABLE people ADD big INTEGER; ALTER TABLE people ADD born DATE; ALTER TABLE people ADD \"real\" "
      "DOUBLE; INSERT INTO people VALUES (1, 9007199254740993, '1980-02-29', 0.5),"
      "(2, -9223372036854775807, NULL, 9007199254740992)");
  openWorkspace();
  ComPtr<ITable> people, arrived;
  ASSERT_OK(features->OpenTable(L"people", people.out()));
  for (const auto& records :
       {query<IRecordSet>(fromStoredForm(storedForm(recordsOf(people.get(), nullptr).get()))),
        query<IRecordSet>(cloneOf(recordsOf(people.get(), nullptr)))}) {
    ASSERT_OK(records->get_Table(arrived.out()));
    EXPECT_EQ(valuesOf(arrived.get(), L"big"), "9007199254740993 -9223372036854775807");
    // The condition must compare whole numbers too, not only the output.
    EXPECT_EQ(count(arrived.get(), where(L"big = 9007199254740993").get()), 1);
    for (const wchar_t* const name : {L"born", L"real"})
      EXPECT_EQ(valuesOf(arrived.get(), name), valuesOf(people.get(), name));
  }
}

// Those that know their zone: a clock alone would be another moment elsewhere.
TEST_F(RecordSets, KeepMoments) {
  createTable(L"readings",
              makeFields({makeField(L"id", qiroFieldTypeOID), makeField(L"at", qiroFieldTypeDate)}));
  createTable(L"arrived",
              makeFields({makeField(L"id", qiroFieldTypeOID), makeField(L"at", qiroFieldTypeDate)}));
  // Both clocks show ten, but the first moment is 08:00 in UTC, two hours before the second. If
  // the zone were dropped, the two would become one.
  const std::string cells = "2024-07-01T10:00:00.000+02:00\n2024-07-01T10:00:00.000Z";
  ask("INSERT INTO readings (at) VALUES ('2024-07-01T10:00:00.000+02:00'), ('2024-07-01T10:00:00.000Z'), (NULL)");
  ComPtr<ITable> readings, arrived, target;
  ASSERT_OK(features->OpenTable(L"readings", readings.out()));
  ASSERT_OK(features->OpenTable(L"arrived", target.out()));
  const auto records = recordsOf(readings.get(), nullptr);
  for (const auto& object : {fromStoredForm(storedForm(records.get())), throughXml(records.get())}) {
    ASSERT_OK(query<IRecordSet>(object)->get_Table(arrived.out()));
    // The target serves both ways of travelling, so the rows of the first must go before the
    // second is copied.
    ASSERT_OK(target->DeleteSearchedRows(nullptr));
    copyRows(*arrived, *target, {});
    // The text is compared, so the offset itself has to survive: the same moment written as 08:00Z
    // would not do.
    EXPECT_EQ(ask("SELECT at FROM arrived ORDER BY id"), cells);
  }
}

// As a failed projection leaves them: one such feature in a thousand is no reason to send none.
TEST_F(RecordSets, KeepPlacesThatAreNoNumbers) {
  const auto points = createPoints(L"points", 3);
  ASSERT_OK(workspace->ExecuteSQL(
      L"UPDATE points SET Shape = x'47500001E61000000101000000000000000000F07F000000000000F07F' WHERE NUM = 1"));
  const auto arrived = query<IRecordSet>(fromStoredForm(storedForm(recordsOf(points.get(), nullptr).get())));
  ComPtr<ITable> rows;
  // A set that refused to load because of the one odd place would be null here.
  ASSERT_TRUE(arrived);
  ASSERT_OK(arrived->get_Table(rows.out()));
  copyTable(*rows, L"copy", *workspace);
  // The last 42 hex digits are 21 bytes, the length of a WKB point with two coordinates, so the
  // header before it may differ. All three rows must find their partner by NUM and have the same
  // bytes there, the odd one included.
  EXPECT_EQ(ask("SELECT count(*) FROM points JOIN copy USING (NUM) "
                "WHERE substr(hex(copy.Shape), -42) = substr(hex(points.Shape), -42)"),
            "3");
}

// Other programs call fields as they like, and a tool counts by these names.
TEST_F(RecordSets, KeepTheNamesOfTheirFields) {
  createTable(L"people",
              makeFields({makeField(L"id", qiroFieldTypeOID), makeField(L"a", qiroFieldTypeInteger),
                          makeField(L"b", qiroFieldTypeInteger)}));
  closeWorkspace();
  // One name is a word of SQL and the other has a colon, so both need quotes in a statement. They
  // are given in the file itself, while the workspace is closed.
  askSqlite(file(),
            "ALTER TABLE people RENAME a TO \"order\"; ALTER TABLE people RENAME b TO \"addr:street\";"
            "INSERT INTO people VALUES (1, 2, 3)");
  openWorkspace();
  ComPtr<ITable> people, arrived;
  ASSERT_OK(features->OpenTable(L"people", people.out()));
  const auto records = query<IRecordSet>(fromStoredForm(storedForm(recordsOf(people.get(), nullptr).get())));
  ASSERT_OK(records->get_Table(arrived.out()));
  EXPECT_EQ(valuesOf(arrived.get(), L"order"), "2");
  EXPECT_EQ(valuesOf(arrived.get(), L"addr:street"), "3");
  // The names must also work in a condition, quoted as in the source.
  EXPECT_EQ(count(arrived.get(), where(L"\"order\" = 2 AND \"addr:street\" = 3").get()), 1);
}

TEST_F(RecordSets, CopiesHaveRowsOfTheirOwn) {
  const auto points = createPoints(L"points", 3);
  ComPtr<IFields> fields;
  ComPtr<ICursor> rows, inserts;
  ComPtr<IRow> row;
  points->get_Fields(fields.out());
  const auto records = create<IRecordSetInit>(CLSID_RecordSet);
  ASSERT_OK(records->CreateTable(fields.get()));
  // Adds one row whose fields are left unset, and flushes it, so that it is in the set before
  // anything is compared.
  const auto add = [&](IRecordSetInit* to) {
    ComPtr<IRowBuffer> buffer;
    ASSERT_OK(to->CreateRowBuffer(buffer.out()));
    ASSERT_OK(to->Insert(inserts.out()));
    ASSERT_OK(inserts->InsertRow(buffer.get(), nullptr));
    ASSERT_OK(inserts->Flush());
  };
  add(records.get());
  const auto copy = cloneOf(records);
  ASSERT_TRUE(copy);
  // Equality goes by what the sets hold: the copy is equal while both have one row, and no longer
  // once a second is added to it.
  EXPECT_TRUE(isEqualObject(copy.get(), records.get()));
  add(copy.get());
  EXPECT_FALSE(isEqualObject(copy.get(), records.get()));
  // The row added to the copy must not show in the source. In the copy it gets the id 2, so the
  // counting goes on behind the copied row.
  EXPECT_EQ(rowsOf(query<IRecordSet>(records).get()), "1:0@0 ");
  EXPECT_EQ(rowsOf(query<IRecordSet>(copy).get()), "1:0@0 2:0@0 ");
}

}  // namespace
}  // namespace qiro
