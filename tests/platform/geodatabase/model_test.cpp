// Random work on every kind of store, compared with a plain map.
#include <map>
#include <random>

#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/transfer.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// One value of the test's parameter; the name becomes part of the test's name.
struct StoreKind {
  const char* name;
  CLSID factory;
  const wchar_t* place;  // in the test's folder
};

// Coordinates are compared with ==, which is exact here because anyRow() draws multiples of 0.25,
// and a double holds these without rounding.
struct Row {
  std::wstring name;
  double x = 0, y = 0;
  friend bool operator==(const Row&, const Row&) = default;
};
void PrintTo(const Row& row, std::ostream* out) {
  *out << narrow(row.name) << " at " << row.x << ' ' << row.y;
}
using Model = std::map<int, Row>;  // by NUM, which no two rows share

// Does the same work on a store and on model, then reads the store back and looks for differences.
// A failed ASSERT leaves just the helper it stands in, so the test itself has to ask for fatal
// failures after each step.
class Stores : public ::testing::TestWithParam<StoreKind> {
 protected:
  // A file geodatabase and a workspace on a server have to be created before openWorkspace() can
  // open them; the other two kinds are opened straight away.
  void SetUp() override {
    if (GetParam().factory == CLSID_PldWorkspaceFactory) server = std::make_unique<ServerDatabase>();
    if (server || GetParam().factory == CLSID_FileGeodatabaseWorkspaceFactory) {
      ASSERT_OK(factory()->Create(folder.path().wstring().c_str(), GetParam().place,
                                  server ? server->connection().get() : nullptr, 0, nullptr));
    }
    openWorkspace();
    const auto fields =
        makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint),
                    makeField(L"NUM", qiroFieldTypeInteger), makeField(L"NAME", qiroFieldTypeString, 40)});
    ComPtr<IFeatureClass> points;
    ASSERT_OK(query<IFeatureWorkspace>(workspace)->CreateFeatureClass(
        L"points", fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape", L"", points.out()));
    table = query<ITable>(points);
  }
  // GoogleTest calls this also when SetUp() has failed, and then there may be no table to delete.
  void TearDown() override {
    if (!table) return;
    EXPECT_OK(query<IDataset>(table)->Delete());  // the workspace in memory outlives the test
  }
  ComPtr<IWorkspaceFactory> factory() { return create<IWorkspaceFactory>(GetParam().factory); }
  void openWorkspace() {
    const std::wstring place = GetParam().factory == CLSID_InMemoryWorkspaceFactory
                                   ? std::wstring(L"in_memory")
                                   : folder.file(GetParam().place);
    ASSERT_OK(factory()->OpenFromFile(place.c_str(), 0, workspace.out()));
  }
  // Lets go of the table and the workspace first, so the fixture holds on to nothing from before
  // and has to find the table by its name.
  void reopen() {
    table.reset();
    workspace.reset();
    openWorkspace();
    ASSERT_OK(query<IFeatureWorkspace>(workspace)->OpenTable(L"points", table.out()));
  }

  // Draws from 0 to limit - 1, both included; limit has to be at least 1.
  int below(int limit) { return std::uniform_int_distribution(0, limit - 1)(random); }
  Row anyRow() { return {L"n" + std::to_wstring(below(50)), below(100) / 4.0, below(100) / 4.0}; }
  ComPtr<IQueryFilter> numbered(int number) { return where((L"NUM = " + std::to_wstring(number)).c_str()); }
  // The model must not be empty, since below(0) would ask for a range that ends before it begins.
  // change() sees to that by inserting first.
  int anyNumber() { return std::next(model.begin(), below(static_cast<int>(model.size())))->first; }

  // Leaves NUM alone, so update() keeps the row's key, and insert() sets it itself.
  void put(IRowBuffer& row, const Row& values) {
    ASSERT_OK(setValue(&row, L"NAME", Variant(values.name.c_str())));
    ASSERT_OK(setValue(&row, L"Shape", pointAt(values.x, values.y)));
  }
  void insert(int rows) {
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> buffer;
    ASSERT_OK(table->Insert(below(2) ? VARIANT_TRUE : VARIANT_FALSE, cursor.out()));
    for (int i = 0; i < rows; ++i) {
      const Row row = anyRow();
      ASSERT_OK(table->CreateRowBuffer(buffer.out()));
      put(*buffer, row);
      ASSERT_OK(setValue(buffer.get(), L"NUM", Variant(next)));
      ASSERT_OK(cursor->InsertRow(buffer.get(), nullptr));
      // The number is used up here and is not given back when a transaction is undone, so a later
      // row cannot get the number of an earlier one.
      model[next++] = row;
    }
    ASSERT_OK(cursor->Flush());
  }
  void update() {
    const int number = anyNumber();
    const Row row = anyRow();
    // Two ways to write the same change: through the cursor that found the row, or by the row
    // itself with Store().
    const bool byCursor = below(2);
    ComPtr<ICursor> cursor;
    ComPtr<IRow> found;
    ASSERT_OK(byCursor ? table->Update(numbered(number).get(), VARIANT_FALSE, cursor.out())
                       : table->Search(numbered(number).get(), VARIANT_FALSE, cursor.out()));
    ASSERT_OK(cursor->NextRow(found.out()));
    put(*found, row);
    ASSERT_OK(byCursor ? cursor->UpdateRow(found.get()) : found->Store());
    model[number] = row;
  }
  void erase() {
    // Up to eight numbers in a row, some of which may be gone already. From 12 to 15, with 12, 14,
    // 15 and 16 in the model, three rows go and 16 stays.
    const int from = anyNumber(), to = from + below(8);
    const std::wstring range = L"NUM BETWEEN " + std::to_wstring(from) + L" AND " + std::to_wstring(to);
    if (below(2)) {
      ASSERT_OK(table->DeleteSearchedRows(where(range.c_str()).get()));
    } else {
      ComPtr<ICursor> cursor;
      ComPtr<IRow> row;
      ASSERT_OK(table->Update(where(range.c_str()).get(), VARIANT_FALSE, cursor.out()));
      while (cursor->NextRow(row.out()) == S_OK) ASSERT_OK(cursor->DeleteRow());
    }
    // BETWEEN includes both ends, and so does this: lower_bound() finds the first key not below
    // from, upper_bound() the first key above to.
    model.erase(model.lower_bound(from), model.upper_bound(to));
  }
  void change() {
    // Of ten draws, four insert, four update and two erase. An empty model makes each of them an
    // insertion, since the others need a row to start from.
    const int choice = below(10);
    if (model.empty() || choice < 4)
      insert(below(20) == 0 ? 1500 : 1 + below(10));
    else if (choice < 8)
      update();
    else
      erase();
  }
  // Some changes in a transaction that is undone as often as it is kept.
  void changeTogether() {
    const auto transaction = query<IWorkspaceTransaction>(workspace);
    if (!transaction) return change();
    const Model before = model;
    ASSERT_OK(transaction->StartTransaction());
    // Zero to four steps, two on average, and one in four of them is a transaction within this
    // one. That makes half a nested transaction for each, so the recursion comes to an end.
    for (int i = below(5); i > 0; --i) below(4) ? change() : changeTogether();
    if (below(2)) {
      ASSERT_OK(transaction->CommitTransaction());
    } else {
      ASSERT_OK(transaction->AbortTransaction());
      // Takes back what nested transactions have committed as well, since the copy was made before
      // them.
      model = before;
    }
  }

  // A null filter reads the whole table. An ASSERT cannot leave a function that returns a value,
  // so failures are EXPECTs here, and the loop checks the cursor itself.
  Model read(IQueryFilter* filter) {
    Model rows;
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    EXPECT_OK(table->Search(filter, VARIANT_TRUE, cursor.out()));
    while (cursor && cursor->NextRow(row.out()) == S_OK) {
      const auto point = query<IPoint>(valueOf(row.get(), L"Shape").object());
      Row values{std::wstring(valueOf(row.get(), L"NAME").text().view())};
      EXPECT_OK(point->get_X(&values.x));
      EXPECT_OK(point->get_Y(&values.y));
      rows[valueOf(row.get(), L"NUM").integer()] = values;
    }
    return rows;
  }
  void compare() {
    ASSERT_EQ(read(nullptr), model);
    // Corners lie on whole numbers and points on quarters, so points on the edge are common. With
    // x = 3 and size = 2, points at 3 and at 5 are inside, and one at 5.25 is not.
    const double x = below(25), y = below(25), size = 1 + below(6);
    const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
    const auto box = makeEnvelope({x, y, x + size, y + size}, nullptr);
    ASSERT_OK(filter->putref_Geometry(query<IGeometry>(box).get()));
    ASSERT_OK(filter->put_SpatialRel(qiroSpatialRelIntersects));
    Model inside = model;
    std::erase_if(inside, [&](const auto& entry) {
      const Row& row = entry.second;
      return row.x < x || row.x > x + size || row.y < y || row.y > y + size;
    });
    ASSERT_EQ(read(filter.get()), inside);
    // Rows that came twice would fall together in the map that read() returns; the count would
    // show them.
    ASSERT_EQ(count(table.get(), filter.get()), std::ssize(inside));
  }

  TemporaryFolder folder;
  std::unique_ptr<ServerDatabase> server;
  ComPtr<IWorkspace> workspace;
  ComPtr<ITable> table;
  // The seed is fixed and each test gets a new fixture, so a failing step can be found again under
  // its number.
  std::mt19937 random{20240531};
  Model model;
  int next = 1;
};

TEST_P(Stores, HoldWhatAMapWouldHold) {
  for (int step = 0; step < 300; ++step) {
    SCOPED_TRACE(step);
    const int choice = below(20);
    // On average one step in twenty opens the store again, four make a transaction and fifteen a
    // plain change.
    if (choice == 0)
      reopen();
    else if (choice < 5)
      changeTogether();
    else
      change();
    if (step % 5 == 0 || choice < 5) compare();
    if (HasFatalFailure()) return;
  }
}

INSTANTIATE_TEST_SUITE_P(Kinds, Stores,
                         ::testing::Values(StoreKind{"geodatabase", CLSID_FileGeodatabaseWorkspaceFactory,
                                                     L"model.gdb"},
                                           StoreKind{"memory", CLSID_InMemoryWorkspaceFactory, L""},
                                           StoreKind{"shapefile", CLSID_ShapefileWorkspaceFactory, L""},
                                           StoreKind{"OnServer", CLSID_PldWorkspaceFactory, L"model.pld"}),
                         [](const auto& kind) { return std::string(kind.param.name); });

}  // namespace
}  // namespace qiro::test
