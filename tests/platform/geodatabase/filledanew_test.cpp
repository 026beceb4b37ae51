// A delivery that is appended to an emptied table brings the ids of the old rows. Whoever has those in hand, or has selected
// them, reaches none of the new ones.
#include "platform/geodatabase/renewedrows.h"
#include "platform/geodatabase/tableview.h"
#include "platform/os/utf8.h"
#include "tests/support/sharedjobs.h"

namespace qiro::test {
namespace {

// Places are bits, so a case can name several at once, and the test picks those that contain its
// own. The three sets build on each other: the last is the second one with shapefiles.
constexpr unsigned ofOurs = geodatabase | withLog | onServer, growing = ofOurs | ofOthers | inMemory,
                   everywhere = growing | shapefile;

// Row 0 stays, so the table is never empty and this does not count as filling it anew.
void refillBehindFirst(Jobs& jobs, int first) {
  EXPECT_OK(jobs.table()->DeleteSearchedRows(where(L"NUM > 0").get()));
  jobs.append(first);
}
void append(Jobs& jobs, int first) { jobs.append(first); }
void change(Jobs& jobs, int value) { jobs.set(L"VAL", value, L"NUM < 6"); }

ComPtr<ISelectionSet> select(Jobs& jobs, const wchar_t* condition) {
  ComPtr<ISelectionSet> rows;
  EXPECT_OK(jobs.table()->Select(where(condition).get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal,
                                 nullptr, rows.out()));
  return rows;
}

// As a layer has them that has let go of its table.
ComPtr<IFIDSet> idsAlone(ISelectionSet& rows) {
  // Builds a new set from the bare ids, without the selection object they came from.
  return ComPtr<IFIDSet>(make<FIDSet>(idsOf(idSetOf(&rows).get())));
}

// Shortens the two expected messages to a word. Any other message is returned whole, so that an
// unexpected failure can be read in the test's output.
std::string refusal() {
  const std::string why = pendingError();
  return why.find("was written anew since rows of it were selected") != why.npos ? "refused"
         : why.find("does not exist any more") != why.npos                       ? "gone"
                                                                                 : why;
}
// Lists the NUM of each row. On an error in the middle the rows met so far are dropped and only
// the refusal is returned, so "refused" means that the reading did not end normally.
std::string numbers(ICursor& rows) {
  std::string met;
  ComPtr<IRow> row;
  HRESULT next = S_OK;
  while ((next = rows.NextRow(row.out())) == S_OK)
    met += (met.empty() ? "" : " ") + std::to_string(valueOf(row.get(), L"NUM").integer());
  return FAILED(next) ? refusal() : met;
}
std::string found(ISelectionSet& selection) {
  ComPtr<ICursor> rows;
  return FAILED(selection.Search(nullptr, VARIANT_FALSE, rows.out())) ? refusal() : numbers(*rows);
}

// Changes the rows that come. The table is filled anew at the first one.
std::string changeAll(Jobs& jobs, ICursor& rows, bool byOthers) {
  std::string met;
  ComPtr<IRow> row;
  // Has to exist before the table is filled anew in the loop, as it is asked afterwards whether it
  // heard of it.
  const RenewedRows renewed;
  while (rows.NextRow(row.out()) == S_OK) {
    met += std::to_string(valueOf(row.get(), L"NUM").integer());
    // Only the first row makes met equal to "0". The refill comes between reading that row and
    // updating it, so its own update must fail with "gone". If the cursor then goes on with 21, 22
    // and 23, met becomes "0 gone 212223", followed by the notice and the rows that really have
    // the new value.
    if (met == "0") byOthers ? jobs.elsewhere(refill, 20) : refill(jobs, 20);
    EXPECT_OK(setValue(row.get(), L"VAL", Variant(2)));
    if (FAILED(rows.UpdateRow(row.get()))) met += " " + refusal() + " ";
  }
  EXPECT_OK(rows.Flush());
  return met + (renewed.table().empty() ? "" : ", told; ") + jobs.left(L"VAL = 2");
}

// run does its work on a fresh table and returns what it saw as text, which must equal result. The
// lambdas capture nothing, so they can be plain function pointers.
struct Case {
  const char* what;
  unsigned places;
  std::string (*run)(Jobs& jobs);
  const char* result;
};
const Case cases[] = {
    // The first one: from then on the other program counts in the same memory.
    {"between the opening of a search and its first row, where nothing is marked", ofOthers,
     [](Jobs& jobs) {
       ComPtr<ICursor> rows;
       jobs.set(L"VAL", 5, L"");  // all values of the new rows are others
       EXPECT_OK(select(jobs, L"NUM < 3")->Search(nullptr, VARIANT_FALSE, rows.out()));
       jobs.elsewhere(refill, 20);
       return numbers(*rows);
     },
     "refused"},
    {"selected rows, when others fill their table anew", ofOurs,
     [](Jobs& jobs) {
       const auto rows = select(jobs, L"NUM < 3");
       jobs.elsewhere(refill, 20);
       return found(*rows);
     },
     "refused"},
    {"the same by the program itself", growing,
     [](Jobs& jobs) {
       const auto rows = select(jobs, L"NUM < 3");
       refill(jobs, 20);
       // The old selection is refused, but one made after the refill works, so the table itself is
       // not blocked.
       return found(*rows) + ", " + found(*select(jobs, L"NUM < 23"));
     },
     "refused, 20 21 22"},
    {"a shapefile gives no old ids", shapefile,
     [](Jobs& jobs) {
       const auto rows = select(jobs, L"NUM < 3");
       refill(jobs, 20);
       // The answer is empty, without an error: none of the new rows is reached.
       return found(*rows);
     },
     ""},
    {"where an old row stays, new ones get new ids", everywhere,
     [](Jobs& jobs) {
       // The selected rows 1 and 2 are deleted and only 0 is found again. Had new rows taken over
       // their ids, 20 or 21 would show up here.
       const auto rows = select(jobs, L"NUM < 3");
       refillBehindFirst(jobs, 20);
       return found(*rows);
     },
     "0"},
    {"rows that are only changed, or get others beside them, stay selected", everywhere,
     [](Jobs& jobs) {
       const auto rows = select(jobs, L"NUM < 3");
       // Neither a changed value nor additional rows make the selection invalid; only emptying and
       // refilling does.
       change(jobs, 1);
       jobs.append(20);
       return found(*rows);
     },
     "0 1 2"},
    {"the same by others", ofOurs | shapefile,
     [](Jobs& jobs) {
       const auto rows = select(jobs, L"NUM < 3");
       jobs.elsewhere(change, 1);
       jobs.elsewhere(append, 20);
       return found(*rows);
     },
     "0 1 2"},
    {"what is undone has not been", geodatabase | withLog | onServer | inMemory,
     [](Jobs& jobs) {
       const auto rows = select(jobs, L"NUM < 3");
       const auto transaction = query<IWorkspaceTransaction>(jobs.workspace());
       EXPECT_OK(transaction->StartTransaction());
       refill(jobs, 20);
       // After the rollback the old rows are back, so the selection must be valid again and not
       // stay marked as outdated.
       EXPECT_OK(transaction->AbortTransaction());
       return found(*rows);
     },
     "0 1 2"},
    {"between the opening of a search and its first row", geodatabase | withLog,
     [](Jobs& jobs) {
       ComPtr<ICursor> rows;
       // Search() succeeds before the refill, so the refusal has to come from NextRow() in
       // numbers().
       EXPECT_OK(select(jobs, L"NUM < 3")->Search(nullptr, VARIANT_FALSE, rows.out()));
       jobs.elsewhere(refill, 20);
       return numbers(*rows);
     },
     "refused"},
    {"new rows are not counted as old ones", growing,
     [](Jobs& jobs) {
       const auto chosen = where(L"");
       std::int32_t rows = 0;
       // The filter has only ids and no condition. Since the new rows bring the same ids, a count
       // without the check would give 3 and look right.
       EXPECT_OK(query<IFilterFIDSet>(chosen)->putref_FIDSet(idsAlone(*select(jobs, L"NUM < 3")).get()));
       refill(jobs, 20);
       return FAILED(jobs.table()->RowCount(chosen.get(), &rows)) ? refusal() : std::to_string(rows);
     },
     "refused"},
    {"a view has the rows of its table", growing,
     [](Jobs& jobs) {
       // Filled once before the ids are taken, so the first reading shows that ids of the present
       // filling pass through a view. Only the second refill makes them old.
       refill(jobs, 20);
       TableView all;
       all.allFields = true;
       const auto view = viewOf(*jobs.table(), all);
       const auto chosen = where(L"");
       EXPECT_OK(query<IFilterFIDSet>(chosen)->putref_FIDSet(idsAlone(*select(jobs, L"NUM < 23")).get()));
       const auto seen = [&] {
         ComPtr<ICursor> rows;
         return FAILED(view->Search(chosen.get(), VARIANT_FALSE, rows.out())) ? refusal() : numbers(*rows);
       };
       const std::string before = seen();
       refill(jobs, 40);
       return before + ", " + seen();
     },
     "20 21 22, refused"},
    {"who changes rows goes on with the new ones, and is told", growing,
     [](Jobs& jobs) { return changeAll(jobs, *jobs.update(L"NUM < 4 OR NUM > 19"), false); },
     "0 gone 212223, told; 21 22 23"},
    {"the same by others", ofOurs,
     [](Jobs& jobs) { return changeAll(jobs, *jobs.update(L"NUM < 4 OR NUM > 19"), true); },
     "0 gone 212223, told; 21 22 23"},
    {"who has selected the old ones does not", growing,
     [](Jobs& jobs) {
       // Unlike the cursor on a condition in the cases before, this one is bound to selected rows.
       // It ends after the first, and no new row has been changed.
       ComPtr<ICursor> rows;
       EXPECT_OK(
           query<ISelectionSetUpdate>(select(jobs, L"NUM < 4"))->Update(nullptr, VARIANT_FALSE, rows.out()));
       return changeAll(jobs, *rows, false);
     },
     "0 gone , told; "},
    {"a row in hand is not deleted in place of a new one", growing,
     [](Jobs& jobs) {
       // Tries both ways to delete the row in hand, through the cursor and through the row. Either
       // would hit row 20 if the id alone decided.
       const auto rows = jobs.update(L"");
       ComPtr<IRow> row;
       EXPECT_OK(rows->NextRow(row.out()));
       refill(jobs, 20);
       const std::string byCursor = FAILED(rows->DeleteRow()) ? refusal() : "deleted";
       return byCursor + ", " + (FAILED(row->Delete()) ? refusal() : "deleted") + ", " +
              jobs.left(L"NUM < 22");
     },
     "gone, gone, 20 21"},
    {"ids of two fillings are not combined, and delete nothing", growing,
     [](Jobs& jobs) {
       // none is an empty set, as no row has a NUM above 11. It has no old ids that could be
       // wrong, so it may be combined with the new ones and gives 3; old may not, neither as a
       // filter on a new selection nor in a union.
       const auto old = idsAlone(*select(jobs, L"NUM < 3")), none = idsAlone(*select(jobs, L"NUM > 11"));
       refill(jobs, 20);
       const auto now = select(jobs, L"NUM < 23");
       const auto both = where(L"");
       ComPtr<ICursor> rows;
       ComPtr<IFIDSet> sum;
       EXPECT_OK(query<IFilterFIDSet>(both)->putref_FIDSet(old.get()));
       std::string met = FAILED(now->Search(both.get(), VARIANT_FALSE, rows.out())) ? refusal() : "found";
       const auto add = [&](const ComPtr<IFIDSet>& ids) {
         const HRESULT added = query<IFIDSetOperations>(ids)->Union(idsAlone(*now).get(), sum.out());
         return FAILED(added) ? refusal() : std::to_string(idsOf(sum.get()).list().size());
       };
       met += ", " + add(old) + ", " + add(none);
       // Deleting by the old ids would remove the new rows that have the same ones. That 20 and 21
       // are still there shows that nothing was deleted before the refusal.
       const HRESULT deleted = query<ITableSetDelete>(jobs.table())->DeleteRows(old.get());
       return met + ", " + (FAILED(deleted) ? refusal() : "deleted") + ", " + jobs.left(L"NUM < 22");
     },
     "refused, refused, 3, refused, 20 21"},
};

class FilledAnew : public ::testing::TestWithParam<Place> {};

TEST_P(FilledAnew, TablesKeepTheirNewRowsFromWhoMeansOldOnes) {
  for (const Case& each : cases) {
    if (!(each.places & GetParam())) continue;
    SCOPED_TRACE(each.what);
    // Each case gets a new table, so refills and ids of one do not reach the next.
    Jobs jobs(GetParam());
    EXPECT_EQ(each.run(jobs), each.result);
  }
}

// SQLite itself would: the greatest id is free again, unless the table says AUTOINCREMENT.
TEST(TablesOfOthers, GiveNewRowsNoIdsOfDeletedOnes) {
  Jobs jobs(ofOthers);
  BString path;
  EXPECT_OK(jobs.workspace()->get_PathName(path.out()));
  // Takes the word out of the stored table definition. Creating and dropping another table changes
  // the schema version, which makes open connections read the definition again.
  askSqlite(toUtf8(path.view()),
            "PRAGMA writable_schema = ON; UPDATE sqlite_schema SET sql = replace(sql, 'AUTOINCREMENT', '') "
            "WHERE name = 'jobs'; PRAGMA writable_schema = RESET; CREATE TABLE other (a); DROP TABLE other");
  // First all rows above 8 are deleted, then all there are. The old selection may find row 8 the
  // first time and nothing the second; a new row that got a freed id would appear as a further
  // number.
  for (const wchar_t* const gone : {L"NUM > 8", L""}) {
    const auto rows = select(jobs, L"NUM > 7");
    EXPECT_OK(jobs.table()->DeleteSearchedRows(where(gone).get()));
    jobs.add(20);
    EXPECT_EQ(found(*rows), *gone ? "8" : "");
  }
}

INSTANTIATE_TEST_SUITE_P(Places, FilledAnew,
                         ::testing::Values(geodatabase, withLog, shapefile, onServer, ofOthers, inMemory),
                         nameOfPlace);

}  // namespace
}  // namespace qiro::test
