// Rows are held first and chosen then. Another program changes a table while this one goes through it: whatever comes in
// between, no row is changed or deleted that is not what was asked for any more.
#include <chrono>
#include <thread>

#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geodatabase/transaction.h"
#include "tests/support/sharedjobs.h"

namespace qiro::test {
namespace {

constexpr unsigned allFiles = geodatabase | withLog | shapefile;

// What the other program does.
void take(Jobs& jobs, int end) { jobs.set(L"VAL", 1, L"NUM < " + std::to_wstring(end)); }
// goOnAlone() comes after the change and before the pause, so the steps within together() do not
// end for another 300 ms. A caller that did not wait for them would act in this time.
void takeSlowly(Jobs& jobs, int end) {
  jobs.together([&] {
    take(jobs, end);
    jobs.goOnAlone();
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
  });
}
void erase(Jobs& jobs, int number) {
  EXPECT_OK(jobs.table()->DeleteSearchedRows(where((L"NUM = " + std::to_wstring(number)).c_str()).get()));
}
// Deleting and adding belong together, so that nobody meets the table empty in between. With 20 as
// first number, rows 0 to 11 give way to 20 to 31.
void refresh(Jobs& jobs, int first) {
  jobs.together([&] {
    EXPECT_OK(jobs.table()->DeleteSearchedRows(nullptr));
    jobs.add(first);
  });
}

// The numbers of the rows that come, each taken on the way where `takes`; and why one was not.
std::string go(ICursor& rows, bool takes = false, const wchar_t* number = L"NUM") {
  std::string met;
  ComPtr<IRow> row;
  HRESULT next = S_OK;
  // Only S_OK brings a row. The end and a failure both leave the loop and are told apart below.
  while ((next = rows.NextRow(row.out())) == S_OK) {
    met += (met.empty() ? "" : " ") + std::to_string(valueOf(row.get(), number).integer());
    if (!takes) continue;
    EXPECT_OK(setValue(row.get(), L"VAL", Variant(2)));
    if (SUCCEEDED(rows.UpdateRow(row.get()))) continue;
    const std::string why = pendingError();
    // The kind of refusal is known from its text alone. Any other error is added word for word, so
    // that it shows up in the comparison.
    met += why.find("does not exist any more") != why.npos ? " gone"
           : why.find("none of those") != why.npos         ? " changed"
                                                           : why;
  }
  if (FAILED(next)) {
    const std::string why = pendingError();
    return met + (why.find("was changed while it was read") != why.npos ? ", changed" : why);
  }
  // Some rows may not be written before this call, so it must come before the table is looked at.
  EXPECT_OK(rows.Flush());
  return met;
}
// The same, but the other program does something before the first row is written.
std::string goWith(Jobs& jobs, ICursor& rows, Jobs::Steps steps, int number) {
  // Row 0 is read before the others act and written after. With VAL = 0 as condition, take up to
  // 10 makes it "changed", and of the rest only 10 and 11 come. With NUM < 4 the same change
  // leaves the condition true, and the result is "taken 1 2 3".
  ComPtr<IRow> row;
  EXPECT_OK(rows.NextRow(row.out()));
  jobs.elsewhere(steps, number);
  EXPECT_OK(setValue(row.get(), L"VAL", Variant(2)));
  const std::string first = SUCCEEDED(rows.UpdateRow(row.get())) ? "taken "
                            : pendingError().find("does not exist any more") != std::string::npos
                                ? "gone "
                                : "changed ";
  const bool isDeleted = first != "taken " && rows.DeleteRow() == S_OK;
  // Fetches the error that a refused DeleteRow() leaves, since go() asks for errors of its own.
  pendingError();
  return first + (isDeleted ? "and deleted " : "") + go(rows, true);
}

// Each job beside itself, as a join shows it.
ComPtr<ICursor> searchJoined(Jobs& jobs, const wchar_t* order) {
  ComPtr<IRelationshipClass> related;
  ComPtr<ITable> joined;
  ComPtr<ICursor> rows;
  // The table is origin and destination at once, so its fields come twice, as jobs.NUM and as
  // jobs_1.NUM. Joined by NUM, each row has itself as partner.
  const auto both = query<IObjectClass>(jobs.table());
  const auto filter = where(L"");
  EXPECT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                ->OpenRelationshipClass(L"r", both.get(), L"NUM", both.get(), L"NUM", L"", L"",
                                        qiroRelCardinalityOneToOne, related.out()));
  EXPECT_OK(joinTables(jobs.table(), related.get(), qiroLeftInnerJoin, joined.out()));
  EXPECT_OK(filter->put_PostfixClause(order));
  EXPECT_OK(joined->Search(filter.get(), VARIANT_FALSE, rows.out()));
  return rows;
}

// Here Sort() settles which rows come and in what order, not the first NextRow(). What others
// write after it does not show.
ComPtr<ICursor> sorted(Jobs& jobs) {
  const auto sort = create<ITableSort>(CLSID_TableSort);
  ComPtr<ICursor> rows;
  EXPECT_OK(sort->putref_Table(jobs.table()));
  EXPECT_OK(sort->put_Fields(L"NUM"));
  EXPECT_OK(sort->put_Ascending(L"NUM", VARIANT_FALSE));
  EXPECT_OK(sort->Sort(nullptr));
  EXPECT_OK(sort->get_Rows(rows.out()));
  return rows;
}
// With an index on NUM a database can walk through the rows in order instead of sorting them
// first, so it may still be reading the table when others write.
ComPtr<ICursor> sortedByIndex(Jobs& jobs) {
  const auto index = create<IIndexEdit>(CLSID_Index);
  index->put_Name(L"by_number");
  index->putref_Fields(makeFields({makeField(L"NUM", qiroFieldTypeInteger)}).get());
  EXPECT_OK(jobs.table()->AddIndex(query<IIndex>(index).get()));
  return jobs.search(L"", L"ORDER BY NUM DESC");
}
// What comes when the other program has refreshed the table behind the second row.
std::string behindRefresh(Jobs& jobs, ICursor& rows) {
  ComPtr<IRow> row;
  // Of the rows 11 to 0 the caller has 11 and 10 when the refresh comes. If the old state is kept,
  // 9 to 0 follow.
  for (int i = 0; i < 2; ++i) EXPECT_OK(rows.NextRow(row.out()));
  jobs.elsewhere(refresh, 20);
  return go(rows);
}
// What comes behind the first row when the caller deletes another one, and others change theirs.
std::string behindDeletion(Jobs& jobs, ICursor& rows, int number, const wchar_t* field = L"NUM") {
  ComPtr<IRow> row;
  EXPECT_OK(rows.NextRow(row.out()));
  jobs.elsewhere(take, 1);
  // The caller deletes this one himself, which is why it must not come: with 5, the rows behind 0
  // are 1 2 3 4 6 7 8 9 10 11.
  erase(jobs, number);
  return go(rows, false, field);
}

// The argument met is complete before left() is called, so what go() has written is flushed by
// then.
std::string withTaken(Jobs& jobs, const std::string& met) { return met + ", " + jobs.left(L"VAL = 2"); }

struct Case {
  const char* what;
  unsigned places;
  // A plain function pointer: the lambdas below can capture nothing and get all they need from
  // jobs.
  std::string (*run)(Jobs& jobs);
  const char* result;
};
const Case cases[] = {
    {"a search meets what is there when it begins", allFiles,
     [](Jobs& jobs) {
       // The search is opened before the change, but its first row is read after it, and only then
       // does it begin. By that time 0 to 9 have VAL 1.
       const auto rows = jobs.search(L"VAL = 0");
       jobs.elsewhere(take, 10);
       return go(*rows);
     },
     "10 11"},
    {"so does who changes rows", allFiles,
     [](Jobs& jobs) {
       const auto rows = jobs.update(L"VAL = 0");
       jobs.elsewhere(take, 10);
       return withTaken(jobs, go(*rows, true));
     },
     "10 11, 10 11"},
    {"a refreshed table has its new rows", allFiles,
     [](Jobs& jobs) {
       const auto all = jobs.search(L""), some = jobs.search(L"VAL = 0", L"ORDER BY NUM DESC");
       jobs.elsewhere(refresh, 20);
       const std::string met = go(*all);
       return met + ", " + go(*some);
     },
     "20 21 22 23 24 25 26 27 28 29 30 31, 31 30 29 28 27 26 25 24 23 22 21 20"},
    {"so have both sides of a join", allFiles,
     [](Jobs& jobs) {
       const auto all = searchJoined(jobs, L""), sorted = searchJoined(jobs, L"ORDER BY \"jobs_1.NUM\" DESC");
       jobs.elsewhere(refresh, 20);
       const std::string met = go(*all, false, L"jobs.NUM");
       return met + ", " + go(*sorted, false, L"jobs.NUM");
     },
     "20 21 22 23 24 25 26 27 28 29 30 31, 31 30 29 28 27 26 25 24 23 22 21 20"},
    {"a search reads on in the state in which it began", geodatabase | onServer,
     [](Jobs& jobs) {
       const auto rows = jobs.search(L"VAL = 0", L"ORDER BY NUM DESC");
       ComPtr<IRow> row;
       EXPECT_OK(rows->NextRow(row.out()));
       jobs.elsewhere(refresh, 20);
       return go(*rows);
     },
     "10 9 8 7 6 5 4 3 2 1 0"},
    {"sorted by the geodatabase it does, too, and keeps nobody from writing", geodatabase | withLog,
     [](Jobs& jobs) {
       // This part leaves 20 to 31 in the table. The next one therefore sorts these, has 31 and 30
       // before its refresh, and goes on with 29.
       const std::string first = behindRefresh(jobs, *sortedByIndex(jobs));
       return first + ", " + behindRefresh(jobs, *sorted(jobs));
     },
     "9 8 7 6 5 4 3 2 1 0, 29 28 27 26 25 24 23 22 21 20"},
    {"so does who reads more than has room in memory", geodatabase | withLog,
     [](Jobs& jobs) {
       constexpr int length = 4 << 20;  // the last of twelve have no room in memory
       EXPECT_OK(jobs.table()->AddField(makeField(L"TEXT", qiroFieldTypeString, length).get()));
       ComPtr<IRowBuffer> row;
       EXPECT_OK(jobs.table()->CreateRowBuffer(row.out()));
       EXPECT_OK(setValue(row.get(), L"TEXT", Variant(std::wstring(length, L'x').c_str())));
       // Without a filter the text goes to all rows. Only TEXT is set in the buffer, and NUM keeps
       // its values, as the result shows.
       EXPECT_OK(jobs.table()->UpdateSearchedRows(nullptr, row.get()));
       return behindRefresh(jobs, *sortedByIndex(jobs));
     },
     "9 8 7 6 5 4 3 2 1 0"},
    {"the row in hand is refused when others have taken it, and so are those to come",
     geodatabase | shapefile | onServer,
     [](Jobs& jobs) { return withTaken(jobs, goWith(jobs, *jobs.update(L"VAL = 0"), take, 10)); },
     "changed 10 11, 10 11"},
    {"a row that is gone is told where it is written, and the others go on",
     geodatabase | shapefile | onServer,
     [](Jobs& jobs) { return withTaken(jobs, goWith(jobs, *jobs.update(L"NUM < 4"), erase, 0)); },
     "gone 1 2 3, 1 2 3"},
    {"who deletes a row that others have deleted before hears that it was not he",
     geodatabase | shapefile | onServer,
     [](Jobs& jobs) -> std::string {
       const auto rows = jobs.update(L"VAL = 0"), all = jobs.update(L"");
       ComPtr<IRow> row;
       EXPECT_OK(rows->NextRow(row.out()));
       EXPECT_OK(all->NextRow(row.out()));
       EXPECT_OK(setValue(row.get(), L"VAL", Variant(2)));
       jobs.elsewhere(erase, 0);
       // Three ways to touch the missing row 0, each tried only when the ones before it were
       // refused. A single success spoils the result.
       const bool isFirst =
           rows->DeleteRow() == S_OK || all->DeleteRow() == S_OK || SUCCEEDED(all->UpdateRow(row.get()));
       pendingError();
       EXPECT_OK(rows->NextRow(row.out()));
       // The cursor must still work after the refusal: it has gone on to row 1, and deleting that
       // leaves 2 to 11.
       return isFirst ? "deleted twice" : rows->DeleteRow() == S_OK ? jobs.left() : "none deleted";
     },
     "2 3 4 5 6 7 8 9 10 11"},
    {"what others change besides does not matter", geodatabase | shapefile | onServer,
     [](Jobs& jobs) { return withTaken(jobs, goWith(jobs, *jobs.update(L"NUM < 4"), take, 10)); },
     "taken 1 2 3, 0 1 2 3"},
    {"a condition on all rows is asked once, before the caller changes them",
     geodatabase | withLog | onServer,
     [](Jobs& jobs) {
       // The average of 0 to 11 is 5.5, so 6 to 11 are found. Once 6 has become 1000 it is 1060 /
       // 12, about 88, and 7 would be missed if the condition were asked again.
       const auto rows = jobs.update(L"NUM > (SELECT avg(NUM) FROM jobs)");
       std::string met;
       ComPtr<IRow> row;
       while (rows->NextRow(row.out()) == S_OK) {
         met += std::to_string(valueOf(row.get(), L"NUM").integer()) + " ";
         EXPECT_OK(setValue(row.get(), L"NUM", Variant(1000)));
         EXPECT_OK(rows->UpdateRow(row.get()));
       }
       return met;
     },
     "6 7 8 9 10 11 "},
    {"who deletes waits for who takes rows, and leaves these", geodatabase | withLog | onServer,
     [](Jobs& jobs) {
       // Rows 0 to 9 are taken, but the other program is not done yet. Deleting has to wait and
       // then go by the new VAL, so that only 10 and 11 go.
       jobs.elsewhere(takeSlowly, 10);
       EXPECT_OK(jobs.table()->DeleteSearchedRows(where(L"VAL = 0").get()));
       return jobs.left();
     },
     "0 1 2 3 4 5 6 7 8 9"},
    {"who changes all of them does, too", geodatabase | withLog | onServer,
     [](Jobs& jobs) {
       jobs.elsewhere(takeSlowly, 10);
       jobs.set(L"VAL", 2, L"VAL = 0");
       return jobs.left(L"VAL = 2");
     },
     "10 11"},
    {"rows that were found before are deleted when they still are what was found", allFiles | onServer,
     [](Jobs& jobs) {
       const auto free = where(L"VAL = 0");
       // The selection holds ids alone, and these still fit after VAL has changed. With the table
       // and the condition in found, remove() can leave 0 to 9 and delete only 10 and 11.
       const FoundRows found(jobs.table(), free.get());
       ComPtr<ISelectionSet> rows;
       EXPECT_OK(jobs.table()->Select(free.get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal, nullptr,
                                      rows.out()));
       jobs.elsewhere(take, 10);
       jobs.remove(found, *rows);
       return jobs.left();
     },
     "0 1 2 3 4 5 6 7 8 9"},
    {"sorted rows are of the state in which they were sorted", geodatabase | shapefile | onServer,
     [](Jobs& jobs) {
       // As in the first case no row is read before the others write, yet the old rows come,
       // because they are already sorted.
       const auto rows = sorted(jobs);
       jobs.elsewhere(refresh, 20);
       return go(*rows);
     },
     "11 10 9 8 7 6 5 4 3 2 1 0"},
    {"what the caller deletes on the way does not come, whatever others write", allFiles | onServer,
     [](Jobs& jobs) {
       const std::string met = behindDeletion(jobs, *jobs.search(L""), 5);
       return met + ", " + behindDeletion(jobs, *sorted(jobs), 6);
     },
     "1 2 3 4 6 7 8 9 10 11, 10 9 8 7 4 3 2 1 0"},
    {"nor in a join", allFiles,
     [](Jobs& jobs) { return behindDeletion(jobs, *searchJoined(jobs, L""), 5, L"jobs.NUM"); },
     "1 2 3 4 6 7 8 9 10 11"},
    {"but all that he has deleted with the row in his hands, as who writes them elsewhere",
     allFiles | onServer,
     [](Jobs& jobs) {
       const auto rows = sorted(jobs);
       ComPtr<IRow> row;
       std::string met;
       // Reads up to the row with this number, noting each on the way, then deletes through the
       // table while that row is in hand. No row has the number -1, so at least one is read.
       const auto deleteAt = [&](int number, const wchar_t* which) {
         for (int at = -1; at != number; met += std::to_string(at) + " ") {
           ASSERT_OK(rows->NextRow(row.out()));
           at = valueOf(row.get(), L"NUM").integer();
         }
         EXPECT_OK(jobs.table()->DeleteSearchedRows(where(which).get()));
       };
       // Deletes 8 to 11, the row in hand among them. Those that went with it, 10, 9 and 8, still
       // come.
       deleteAt(11, L"NUM > 7");
       deleteAt(9, L"NUM = 6");  // which is gone itself by now
       // Row 5 itself stays, so 3 and 4 do not come. Row 6 did come, since it was deleted while
       // the row in hand was gone.
       deleteAt(5, L"NUM IN (3, 4)");
       return met + go(*rows) + ", " + jobs.left();
     },
     "11 10 9 8 7 6 5 2 1 0, 0 1 2 5 7"},
    {"nor what he has not deleted in the end", geodatabase | onServer,
     [](Jobs& jobs) {
       const auto rows = sorted(jobs);
       ComPtr<IRow> row;
       EXPECT_OK(rows->NextRow(row.out()));
       Transaction undone(jobs.workspace());
       erase(jobs, 10), erase(jobs, 3);
       EXPECT_OK(rows->NextRow(row.out()));
       const std::string met = std::to_string(valueOf(row.get(), L"NUM").integer());
       // Brings 10 and 3 back. The cursor has already passed 10, but 3 is still ahead and must
       // come; only 5, deleted afterwards, is missing.
       undone.undo();
       erase(jobs, 5);
       return met + ", " + go(*rows);
     },
     "9, 8 7 6 4 3 2 1 0"},
    {"a new row whose transaction was undone is refused, also where others have got its id", geodatabase,
     [](Jobs& jobs) {
       ComPtr<IRow> row;
       EXPECT_OK(jobs.table()->CreateRow(row.out()));
       EXPECT_OK(setValue(row.get(), L"NUM", Variant(12)));
       Transaction undone(jobs.workspace());
       EXPECT_OK(row->Store());
       // The first Store() makes the row, the second writes one that is there already. Both lie
       // within what is undone.
       EXPECT_OK(row->Store());
       undone.undo();
       jobs.elsewhere([](Jobs& theirs, int first) { theirs.add(first); }, 20);
       EXPECT_OK(setValue(row.get(), L"NUM", Variant(99)));
       // Going by the id alone, this could overwrite or delete a row that others have added. The
       // numbers from 20 to 31 show that none of theirs was touched.
       const bool isRefused = FAILED(row->Store()) && FAILED(row->Delete());
       pendingError();
       return (isRefused ? "refused, " : "taken, ") + jobs.left(L"NUM > 11");
     },
     "refused, 20 21 22 23 24 25 26 27 28 29 30 31"},
    {"in order rows come as they were, also where the caller has changed them", allFiles,
     [](Jobs& jobs) {
       const auto rows = sorted(jobs);
       ComPtr<IRow> row;
       EXPECT_OK(rows->NextRow(row.out()));
       // One row gets another number, and another is deleted by others. Still 5 comes as 5, and 3
       // comes too, since it was not the caller who deleted it.
       jobs.set(L"NUM", 50, L"NUM = 5");
       jobs.set(L"VAL", 1, L"NUM = 3");
       jobs.elsewhere(erase, 3);
       return go(*rows);
     },
     "10 9 8 7 6 5 4 3 2 1 0"},
    {"new rows follow their table, whatever has its old name", geodatabase,
     [](Jobs& jobs) {
       ComPtr<ICursor> rows;
       ComPtr<IRowBuffer> row;
       ComPtr<ITable> other;
       // The cursor and the buffer are made before the renaming. If they went by the name, the row
       // would land in the new table, with 12 and 1 as the result.
       EXPECT_OK(jobs.table()->Insert(VARIANT_FALSE, rows.out()));
       EXPECT_OK(jobs.table()->CreateRowBuffer(row.out()));
       EXPECT_OK(query<IDataset>(jobs.table())->Rename(L"old"));
       EXPECT_OK(query<IFeatureWorkspace>(jobs.workspace())
                     ->CreateTable(L"jobs", makeFields({makeField(L"NUM", qiroFieldTypeInteger)}).get(),
                                   nullptr, nullptr, L"", other.out()));
       EXPECT_OK(setValue(row.get(), L"NUM", Variant(12)));
       EXPECT_OK(rows->InsertRow(row.get(), nullptr));
       EXPECT_OK(rows->Flush());
       return std::to_string(count(jobs.table())) + " and " + std::to_string(count(other.get()));
     },
     "13 and 0"},
    {"a selection ends with the table in which it was made", onServer,
     [](Jobs& jobs) -> std::string {
       ComPtr<ISelectionSet> selected;
       ComPtr<ICursor> rows;
       EXPECT_OK(jobs.table()->Select(where(L"NUM < 3").get(), qiroSelectionTypeIDSet,
                                      qiroSelectionOptionNormal, nullptr, selected.out()));
       // The numbering starts again, so the ids selected for 0, 1 and 2 now belong to 20, 21 and
       // 22. These would come if nothing but ids were compared.
       jobs.database().ask(
           "TRUNCATE jobs RESTART IDENTITY; INSERT INTO jobs (\"NUM\") SELECT generate_series(20, 31)");
       if (SUCCEEDED(selected->Search(nullptr, VARIANT_FALSE, rows.out()))) return go(*rows);
       return pendingError().find("written anew") != std::string::npos ? "refused" : "?";
     },
     "refused"},
};

class HeldRows : public ::testing::TestWithParam<Place> {};

// One test for each place goes through all cases that have its bit. EXPECT_EQ does not stop it,
// and a new Jobs for each case keeps changes from reaching the next.
TEST_P(HeldRows, AreWhatWasAskedFor) {
  for (const Case& each : cases) {
    if (!(each.places & GetParam())) continue;
    SCOPED_TRACE(each.what);
    Jobs jobs(GetParam());
    EXPECT_EQ(each.run(jobs), each.result);
  }
}

INSTANTIATE_TEST_SUITE_P(Places, HeldRows, ::testing::Values(geodatabase, withLog, shapefile, onServer),
                         nameOfPlace);

}  // namespace
}  // namespace qiro::test
