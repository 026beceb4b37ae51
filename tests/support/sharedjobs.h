// A table on which two programs work at once: this one, and another that does what it is told.
//
//   Jobs jobs(shapefile);
//   const auto rows = jobs.update(L"VAL = 0");
//   jobs.elsewhere([](Jobs& theirs, int below) { theirs.set(L"VAL", 1, …); }, 10);
#pragma once

#include <filesystem>
#include <optional>

#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/foundrows.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/keptids.h"
#include "tests/support/geodatabase.h"
#include "tests/support/otherprogram.h"

namespace qiro::test {

// Each value is a bit of its own, yet Jobs compares with ==, so it takes one place and not a
// combination: 5 would match no case and end up as a file geodatabase.
enum Place : unsigned {
  geodatabase = 1,
  withLog = 2,  // another program has switched the file to one
  shapefile = 4,
  onServer = 8,
  ofOthers = 16,
  inMemory = 32
};
// GoogleTest appends this to the name of the test, so the names must differ and hold no spaces or
// dashes. Whatever matches no case is called OnServer.
inline std::string nameOfPlace(const ::testing::TestParamInfo<Place>& place) {
  return place.param == geodatabase ? "InAGeodatabase"
         : place.param == withLog   ? "WithALog"
         : place.param == shapefile ? "InAShapefile"
         : place.param == ofOthers  ? "InAGeoPackageOfOthers"
         : place.param == inMemory  ? "InMemory"
                                    : "OnServer";
}

constexpr int kJobs = 12;

// Twelve jobs with the numbers 0 to 11 (NUM), none of them taken (VAL = 0), where two programs work on them.
class Jobs {
 public:
  using Steps = void (*)(Jobs& jobs, int number);

  explicit Jobs(Place place)
      : place_(place),
        database_(place == onServer ? std::make_unique<ServerDatabase>() : nullptr),
        other_([this](Order order, auto&) {
          // The other program opens the table for each order and lets go of it afterwards, so it
          // holds no workspace between two orders.
          openTable();
          order.steps(*this, order.number);
          close();
        }) {
    // A folder of shapefiles and the memory workspace need no Create. A place of others starts as
    // a file geodatabase too: its GeoPackage does not exist yet, so factory() and open() still
    // choose jobs.gdb.
    if (place != shapefile && place != inMemory) {
      EXPECT_OK(factory()->Create(folder_.path().wstring().c_str(), L"jobs",
                                  database_ ? database_->connection().get() : nullptr, 0, nullptr));
    }
    open();
    ComPtr<ITable> made;
    EXPECT_OK(query<IFeatureWorkspace>(workspace_)
                  ->CreateTable(L"jobs",
                                makeFields({makeField(L"NUM", qiroFieldTypeInteger),
                                            makeField(L"VAL", qiroFieldTypeInteger)})
                                    .get(),
                                nullptr, nullptr, L"", made.out()));
    // The table is let go as it was created, then opened by its name, the way the other program
    // gets it.
    made.reset();
    openTable();
    add(0);
    if (place != withLog && place != ofOthers) return;
    // Nothing of ours may be open while a foreign program works on the file: SQLite needs an
    // exclusive lock to switch to a write-ahead log.
    close();
    const std::string file = (folder_.path() / "jobs.gdb" / "geodatabase.gpkg").string();
    // Once ogr2ogr has written jobs.gpkg, isOfOthers() turns true, and the openTable() below opens
    // the copy instead of jobs.gdb. The tool must be on the search path.
    if (place == ofOthers) {
      EXPECT_EQ(std::system(("ogr2ogr " + pathOfOthers().string() + " " + file + " jobs").c_str()), 0);
    } else {
      EXPECT_EQ(askSqlite(file, "PRAGMA journal_mode = wal"), "wal");
    }
    openTable();
  }
  ~Jobs() {
    const HRESULT gone = place_ == inMemory ? query<IDataset>(table_)->Delete() : S_OK;  // else it would stay
    EXPECT_OK(gone);
  }

  // Returns when the other program has done it, or has it in hand.
  void elsewhere(Steps steps, int number = 0) { EXPECT_TRUE(other_.does({steps, number})); }
  void goOnAlone() { other_.goOnAlone(); }

  ITable* table() const { return table_.get(); }
  IWorkspace* workspace() const { return workspace_.get(); }
  // For onServer alone; in the other places the pointer is null and must not be followed.
  const ServerDatabase& database() const { return *database_; }

  // Adds twelve rows with NUM from `first` on and VAL = 0. With areNumbered they get the ids 1 to
  // 12 whatever `first` is: for first = 12, number 12 gives 12 - 12 + 1 = 1 and number 23 gives
  // 12. Those ids must be free.
  void add(int first, bool areNumbered = false) {
    ComPtr<ICursor> rows;
    ComPtr<IRowBuffer> row;
    EXPECT_OK(table_->Insert(VARIANT_TRUE, rows.out()));
    EXPECT_OK(table_->CreateRowBuffer(row.out()));
    for (int number = first; number < first + kJobs; ++number) {
      EXPECT_OK(setValue(row.get(), L"NUM", Variant(number)));
      EXPECT_OK(setValue(row.get(), L"VAL", Variant(0)));
      if (areNumbered) {
        EXPECT_OK(query<IRowBufferDirect>(row)->put_ObjectID(number - first + 1));
      }
      EXPECT_OK(rows->InsertRow(row.get(), nullptr));
    }
    EXPECT_OK(rows->Flush());
  }
  // As Append does it: an empty table takes the ids of a delivery, too, which are those of the first rows here.
  void append(int first) {
    ComPtr<IWorkspace> memory;
    EXPECT_OK(create<IWorkspaceFactory>(CLSID_InMemoryWorkspaceFactory)
                  ->OpenFromFile(L"in_memory", 0, memory.out()));
    // The delivery has the fields of the table and no rows; it is there to be asked about its ids.
    const auto delivery = copyTable(*table_, L"delivery", *memory, {.schemaOnly = true});
    // The question whether the ids are free and the inserts that rely on the answer belong to one
    // transaction. `ids` lives until the steps end, so it is held during add() and gone before the
    // commit.
    together([&] {
      std::optional<KeptIds> ids;
      if (KeptIds::areFree(*delivery, nullptr, {}, *table_)) ids.emplace(*table_);
      add(first, ids.has_value());
    });
    // The memory workspace would keep the delivery, and the next append() needs its name again.
    EXPECT_OK(query<IDataset>(delivery)->Delete());
  }
  void set(const wchar_t* field, int value, const std::wstring& condition) {
    ComPtr<IRowBuffer> row;
    EXPECT_OK(table_->CreateRowBuffer(row.out()));
    EXPECT_OK(setValue(row.get(), field, Variant(value)));
    EXPECT_OK(table_->UpdateSearchedRows(where(condition.c_str()).get(), row.get()));
  }
  // A workspace that has no transactions, which shows as a null query, runs the steps as they are.
  // A failed EXPECT inside the steps does not keep the commit from being called.
  void together(const std::function<void()>& steps) {
    const auto transaction = query<IWorkspaceTransaction>(workspace_);
    if (!transaction) return steps();
    EXPECT_OK(transaction->StartTransaction());
    steps();
    EXPECT_OK(transaction->CommitTransaction());
  }

  // `order` goes into the postfix clause as it stands, so it must be a whole clause, such as ORDER
  // BY NUM.
  ComPtr<ICursor> search(const wchar_t* condition, const wchar_t* order = L"") {
    ComPtr<ICursor> rows;
    const auto filter = where(condition);
    EXPECT_OK(filter->put_PostfixClause(order));
    EXPECT_OK(table_->Search(filter.get(), VARIANT_FALSE, rows.out()));
    return rows;
  }
  ComPtr<ICursor> update(const wchar_t* condition) {
    ComPtr<ICursor> rows;
    EXPECT_OK(table_->Update(where(condition).get(), VARIANT_FALSE, rows.out()));
    return rows;
  }
  // Deletes the selected rows. The ids are read before the transaction begins; `held` must outlive
  // DeleteRows, so it stays a named local of the steps and ends before the commit.
  void remove(const FoundRows& found, ISelectionSet& rows) {
    std::vector<std::int32_t> ids;
    const SortedIds selected = idsOf(idSetOf(&rows).get());
    for (const std::int64_t id : selected.list()) ids.push_back(objectIdOf(id));
    together([&] {
      const auto held = found.hold(ids);
      const auto set = create<IFIDSet>(CLSID_FIDSet);
      for (const std::int32_t id : ids) EXPECT_OK(set->Add(id));
      EXPECT_OK(query<ITableSetDelete>(table_)->DeleteRows(set.get()));
    });
  }
  std::string left(const wchar_t* condition = L"") {
    return valuesOf(table_.get(), L"NUM", where(condition).get());
  }

 private:
  // Steps is a plain function pointer, so a lambda given to elsewhere() can capture nothing. What
  // it needs to know must come through `number` or be read from the table.
  struct Order {
    Steps steps;
    int number;
  };

  // Must choose in step with open(), which picks the path by the same order of cases. A place of
  // others is recognized by its file and not by place_, so the answer changes within the
  // constructor.
  ComPtr<IWorkspaceFactory> factory() const {
    return create<IWorkspaceFactory>(place_ == inMemory    ? CLSID_InMemoryWorkspaceFactory
                                     : place_ == shapefile ? CLSID_ShapefileWorkspaceFactory
                                     : isOfOthers()        ? CLSID_SqliteWorkspaceFactory
                                     : place_ == onServer  ? CLSID_PldWorkspaceFactory
                                                           : CLSID_FileGeodatabaseWorkspaceFactory);
  }
  void open() {
    const std::filesystem::path path = place_ == inMemory    ? "in_memory"
                                       : place_ == shapefile ? folder_.path()
                                       : isOfOthers()        ? pathOfOthers()
                                       : place_ == onServer  ? folder_.path() / "jobs.pld"
                                                             : folder_.path() / "jobs.gdb";
    EXPECT_OK(factory()->OpenFromFile(path.wstring().c_str(), 0, workspace_.out()));
  }
  // Opens the workspace first if close() has let it go; the constructor's first call finds it open
  // already.
  void openTable() {
    if (!workspace_) open();
    EXPECT_OK(query<IFeatureWorkspace>(workspace_)->OpenTable(L"jobs", table_.out()));
  }
  // The table goes before the workspace it came from.
  void close() { table_.reset(), workspace_.reset(); }
  std::filesystem::path pathOfOthers() const { return folder_.path() / "jobs.gpkg"; }
  bool isOfOthers() const { return std::filesystem::exists(pathOfOthers()); }

  // The order of these members matters. They are destroyed from the last to the first: the other
  // program ends first, then table and workspace go, and the database and the folder under them go
  // last.
  const Place place_;
  TemporaryFolder folder_;
  std::unique_ptr<ServerDatabase> database_;
  ComPtr<IWorkspace> workspace_;
  ComPtr<ITable> table_;
  OtherProgram<Order> other_;  // begins when all else is there, and nothing is open
};

// Whoever has old rows in hand, or selected, means none of the new ones.
inline void refill(Jobs& jobs, int first) {
  // With the table emptied, append() can give the old ids to new rows: after refill(jobs, 12) the
  // ids 1 to 12 may stand for the numbers 12 to 23, so an id in hand still finds a row, but
  // another one.
  EXPECT_OK(jobs.table()->DeleteSearchedRows(nullptr));
  jobs.append(first);
}

}  // namespace qiro::test
