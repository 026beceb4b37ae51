// Others make a table anew with its columns in another order, or change them, while somebody reads or writes there by the
// numbers that its fields had. He gets the values of the fields that he means, or is told.
#include <thread>

#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

enum class When { behindTheNumbers, behindTheSearch, behindTheFirstRow };
enum class Change { otherOrder, otherType, oneMore };
struct Case {
  const char* name;
  When when;
  Change change;
  const char* read;  // of the first field; "refused"
};
void PrintTo(const Case& each, std::ostream* out) { *out << each.name; }

class ColumnsOfRows : public Geodatabase, public ::testing::WithParamInterface<Case> {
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
    return;
  }
  // What is written goes into the field that was meant, or nowhere.
  ASSERT_OK(row->put_Value(owner, Variant(L"new")));
  const bool isStored = SUCCEEDED(rows->UpdateRow(row.get())) && SUCCEEDED(rows->Flush());
  EXPECT_EQ(ask("SELECT STREET FROM lots"), "STREET");
  EXPECT_EQ(ask("SELECT OWNER FROM lots"), isStored ? "new" : "OWNER");
}

}  // namespace
}  // namespace qiro::test
