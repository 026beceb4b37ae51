// Others make a table anew with its columns in another order, or change them, while somebody reads or writes there by the
// numbers that its fields had. He gets the values of the fields that he means, or is told.
#include <atomic>
#include <optional>
#include <thread>

#include "platform/geodatabase/onestate.h"
#include "platform/geodatabase/store/onecall.h"
#include "platform/geodatabase/transaction.h"
#include "tests/support/await.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

enum class When { behindTheNumbers, behindTheSearch, behindTheFirstRow };
enum class Change { firstOrder, otherOrder, otherType, oneMore };
struct Case {
  const char* name;
  When when;
  Change change;
  const char* read;  // of the first field; "refused"
};
void PrintTo(const Case& each, std::ostream* out) { *out << each.name; }

class ColumnsOfTables : public Geodatabase {
 protected:
  static ComPtr<ITable> make(IFeatureWorkspace& place, std::initializer_list<ComPtr<IField>> fields) {
    ComPtr<ITable> table;
    ComPtr<IRow> row;
    EXPECT_OK(place.CreateTable(L"lots", makeFields(fields).get(), nullptr, nullptr, L"", table.out()));
    EXPECT_OK(table->CreateRow(row.out()));
    for (const wchar_t* const name : {L"OWNER", L"STREET"})
      EXPECT_OK(setValue(row.get(), name, Variant(name)));
    EXPECT_OK(row->Store());
    return table;
  }
  // Another thread is to this one what another program is.
  void othersChange(Change change) const {
    std::jthread([&] {
      ComPtr<IWorkspace> opened;
      ComPtr<ITable> old;
      ASSERT_OK(factory->OpenFromFile(path().c_str(), 0, opened.out()));
      const auto place = query<IFeatureWorkspace>(opened);
      ASSERT_OK(place->OpenTable(L"lots", old.out()));
      if (change == Change::oneMore) {
        EXPECT_OK(old->AddField(makeField(L"SIZE", qiroFieldTypeDouble).get()));
        return;
      }
      ASSERT_OK(query<IDataset>(old)->Delete());
      old.reset();
      const auto owner = makeField(L"OWNER", qiroFieldTypeString, 20),
                 street = makeField(L"STREET", qiroFieldTypeString, 20);
      if (change == Change::firstOrder) make(*place, {owner, street});
      if (change == Change::otherOrder) make(*place, {street, owner});
      if (change == Change::otherType) {
        ComPtr<ITable> made;
        EXPECT_OK(place->CreateTable(L"lots",
                                     makeFields({makeField(L"OWNER", qiroFieldTypeInteger), street}).get(),
                                     nullptr, nullptr, L"", made.out()));
        ComPtr<IRow> row;
        EXPECT_OK(made->CreateRow(row.out()));
        EXPECT_OK(row->Store());
      }
    }).join();
  }
};

class ColumnsOfRows : public ColumnsOfTables, public ::testing::WithParamInterface<Case> {};

const Case kCases[] = {
    {"OtherOrderBeforeTheSearch", When::behindTheNumbers, Change::otherOrder, "refused"},
    {"OtherOrderBeforeTheFirstRow", When::behindTheSearch, Change::otherOrder, "OWNER"},
    {"OtherTypeBeforeTheFirstRow", When::behindTheSearch, Change::otherType, "refused"},
    {"OneMoreBeforeTheSearch", When::behindTheNumbers, Change::oneMore, "OWNER"},
    {"OneMoreBeforeTheFirstRow", When::behindTheSearch, Change::oneMore, "OWNER"},
    {"OtherOrderWhileARowIsInHand", When::behindTheFirstRow, Change::otherOrder, "OWNER"},
};
INSTANTIATE_TEST_SUITE_P(Cases, ColumnsOfRows, ::testing::ValuesIn(kCases),
                         [](const auto& each) { return std::string(each.param.name); });

TEST_P(ColumnsOfRows, AreThoseThatTheCallerMeans) {
  const Case& given = GetParam();
  const auto table = make(*features, {makeField(L"OWNER", qiroFieldTypeString, 20),
                                      makeField(L"STREET", qiroFieldTypeString, 20)});
  std::int32_t owner = -1;
  ASSERT_OK(table->FindField(L"OWNER", &owner));
  if (given.when == When::behindTheNumbers) othersChange(given.change);
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  Variant value;
  HRESULT read = table->Update(nullptr, VARIANT_FALSE, rows.out());
  if (given.when == When::behindTheSearch) othersChange(given.change);
  if (SUCCEEDED(read)) read = rows->NextRow(row.out());
  if (given.when == When::behindTheFirstRow) othersChange(given.change);
  if (read == S_OK) read = row->get_Value(owner, value.out());
  EXPECT_EQ(read == S_OK ? narrow(value.text().view()) : "refused", given.read);
  if (read != S_OK) {
    const std::string why = pendingError();
    EXPECT_NE(why.find("changed"), why.npos) << why;
    EXPECT_TRUE(FAILED(rows ? rows->NextRow(row.out()) : table->Update(nullptr, VARIANT_FALSE, rows.out())));
    return;
  }
  // What is written goes into the field that was meant, or nowhere.
  ASSERT_OK(row->put_Value(owner, Variant(L"new")));
  const bool isStored = SUCCEEDED(rows->UpdateRow(row.get())) && SUCCEEDED(rows->Flush());
  EXPECT_EQ(ask("SELECT STREET FROM lots"), "STREET");
  EXPECT_EQ(ask("SELECT OWNER FROM lots"), isStored ? "new" : "OWNER");
}

// A plan is made by several questions. It is of one state, whichever of them came behind the change.
TEST_F(ColumnsOfTables, AreAskedAgainBehindAChangeAndNotMixed) {
  const auto table = make(*features, {makeField(L"OWNER", qiroFieldTypeString, 20),
                                      makeField(L"STREET", qiroFieldTypeString, 20)});
  const auto numberOf = [&](const wchar_t* name) {
    std::int32_t index = -1;
    EXPECT_OK(table->FindField(name, &index));
    return index;
  };
  numberOf(L"OWNER");
  othersChange(Change::otherOrder);
  numberOf(L"STREET");
  ComPtr<ICursor> rows;
  EXPECT_TRUE(FAILED(table->Search(nullptr, VARIANT_TRUE, rows.out())));
  const std::string why = pendingError();
  EXPECT_NE(why.find("changed the fields of 'lots'"), why.npos) << why;
  // Nobody knows which of his numbers he has asked for again: he begins with the table.
  numberOf(L"OWNER");
  EXPECT_TRUE(FAILED(table->Search(nullptr, VARIANT_TRUE, rows.out())));
  ComPtr<ITable> anew;
  ASSERT_OK(features->OpenTable(L"lots", anew.out()));
  EXPECT_OK(anew->Search(nullptr, VARIANT_TRUE, rows.out()));
}

// Columns may be put elsewhere without a new table: its ids stay good, and its numbers do not.
TEST_F(ColumnsOfTables, AreNotMixedInSelectedRows) {
  const auto table = make(*features, {makeField(L"OWNER", qiroFieldTypeString, 20),
                                      makeField(L"STREET", qiroFieldTypeString, 20)});
  ComPtr<ISelectionSet> selection;
  ComPtr<ICursor> rows;
  std::int32_t owner = -1;
  ASSERT_OK(
      table->Select(nullptr, qiroSelectionTypeIDSet, qiroSelectionOptionNormal, nullptr, selection.out()));
  ASSERT_OK(table->FindField(L"OWNER", &owner));
  EXPECT_OK(selection->Search(nullptr, VARIANT_TRUE, rows.out()));
  rows.reset();
  EXPECT_EQ(
      ask("CREATE TABLE n (OBJECTID INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL, STREET TEXT(20), OWNER TEXT(20)); "
          "INSERT INTO n SELECT OBJECTID, STREET, OWNER FROM lots; DROP TABLE lots; ALTER TABLE n RENAME TO lots"),
      "");
  EXPECT_TRUE(FAILED(selection->Search(nullptr, VARIANT_TRUE, rows.out())));
  const std::string why = pendingError();
  EXPECT_NE(why.find("changed the fields of 'lots'"), why.npos) << why;
}

// They may have been put back by then: what was told between is wrong all the same. A tool may count the rows before it
// copies them, and pass over that it cannot: it is refused until it opens the table anew.
TEST_F(ColumnsOfTables, AreNotMixedInARunWhenTheOldOnesAreBack) {
  const store::OneCall run;
  const auto table = make(*features, {makeField(L"OWNER", qiroFieldTypeString, 20),
                                      makeField(L"STREET", qiroFieldTypeString, 20)});
  ComPtr<IFields> fields;
  ComPtr<ICursor> rows;
  ASSERT_OK(table->get_Fields(fields.out()));
  othersChange(Change::otherOrder);
  ASSERT_OK(table->get_Fields(fields.out()));
  othersChange(Change::firstOrder);
  EXPECT_TRUE(FAILED(table->Search(nullptr, VARIANT_TRUE, rows.out())));
  EXPECT_TRUE(FAILED(table->Search(nullptr, VARIANT_TRUE, rows.out())));
  ComPtr<ITable> anew;
  ASSERT_OK(features->OpenTable(L"lots", anew.out()));
  EXPECT_OK(anew->Search(nullptr, VARIANT_TRUE, rows.out()));
}

// Who makes the table anew waits for the end of a look.
TEST_F(ColumnsOfTables, StayAsTheyAreInALook) {
  const auto table = make(*features, {makeField(L"OWNER", qiroFieldTypeString, 20),
                                      makeField(L"STREET", qiroFieldTypeString, 20)});
  std::atomic<bool> isChanged = false;
  std::int32_t before = -1, owner = -1;
  ComPtr<ICursor> rows;
  std::optional<OneState> look(std::in_place);
  ASSERT_OK(table->FindField(L"OWNER", &before));
  std::jthread others([&] { othersChange(Change::otherOrder), isChanged = true; });
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  EXPECT_FALSE(isChanged);
  ASSERT_OK(table->FindField(L"OWNER", &owner));
  EXPECT_EQ(owner, before);
  EXPECT_OK(table->Search(nullptr, VARIANT_TRUE, rows.out()));
  look.reset();
  others.join();
  ASSERT_OK(table->FindField(L"OWNER", &owner));
  EXPECT_NE(owner, before);
}

// A call may wait for a server meanwhile, or for others who look at what it writes.
TEST_F(ColumnsOfTables, AreChangedInALookThatGoesOnForLong) {
  const auto table = make(*features, {makeField(L"OWNER", qiroFieldTypeString, 20),
                                      makeField(L"STREET", qiroFieldTypeString, 20)});
  std::atomic<bool> isChanged = false;
  std::int32_t owner = -1;
  std::optional<OneState> look(std::in_place);
  ASSERT_OK(table->FindField(L"OWNER", &owner));
  std::jthread others([&] { othersChange(Change::otherOrder), isChanged = true; });
  EXPECT_TRUE(comesTrue([&] { return isChanged.load(); }));
  look.reset();
}

// Fields that the caller has added and taken back by himself are no change of others.
TEST_F(ColumnsOfTables, MayBeChangedAndUndoneByTheCaller) {
  const auto table = make(*features, {makeField(L"OWNER", qiroFieldTypeString, 20),
                                      makeField(L"STREET", qiroFieldTypeString, 20)});
  ComPtr<IFields> fields;
  ComPtr<ICursor> rows;
  for (const bool asksAgain : {true, false}) {
    {
      Transaction change(workspace.get());
      ASSERT_OK(table->AddField(makeField(L"SIZE", qiroFieldTypeDouble).get()));
      ASSERT_OK(table->get_Fields(fields.out()));
    }
    if (asksAgain) {
      ASSERT_OK(table->get_Fields(fields.out()));
    }
    EXPECT_OK(table->Search(nullptr, VARIANT_TRUE, rows.out()));
  }
}

}  // namespace
}  // namespace qiro::test
