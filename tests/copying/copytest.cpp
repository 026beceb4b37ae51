/*
 * Gives the tests of copies their common calls. Each test starts with fresh utilities,
 * environments, messages and a tracker, and copy() and remove() hand these same objects on. What
 * set() changes therefore holds for the later calls of a test, and the messages of its calls add
 * up until it clears them. The path of a source is taken within the geodatabase, while that of an
 * output is used as it stands.
 */
#include "tests/copying/copytest.h"

#include <fstream>

#include "tests/support/messages.h"

namespace qiro::test {

void Copies::SetUp() {
  Geodatabase::SetUp();
  utilities = create<IGPUtilities>(CLSID_GPUtilities);
  environments = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  messages = create<IGPMessages>(CLSID_GPMessages);
  cancel = create<ITrackCancel>(CLSID_TrackCancel);
  ASSERT_TRUE(utilities && environments && messages && cancel);
}

ComPtr<IGPValue> Copies::pathValue(const std::wstring& path) {
  ComPtr<IGPValue> value;
  if (const auto type = dataTypeByName(L"DETable")) type->CreateValue(path.c_str(), value.out());
  EXPECT_TRUE(value);
  return value;
}

HRESULT Copies::copy(const wchar_t* from, const std::wstring& to, std::int32_t kind) {
  return GPCopyDeleteFeatures(utilities.get(), pathValue(inCity(from)).get(), pathValue(to).get(), false,
                              false, kind, L"", -1, -1, -1, messages.get(), environments.get(), cancel.get());
}

HRESULT Copies::remove(const wchar_t* from) {
  // No output and the first flag set: the rows are deleted where they are.
  return GPCopyDeleteFeatures(utilities.get(), pathValue(inCity(from)).get(), nullptr, true, false,
                              qiroCopyToFeatureClass, L"", -1, -1, -1, messages.get(), environments.get(),
                              cancel.get());
}

ComPtr<ITable> Copies::open(const wchar_t* name) {
  ComPtr<ITable> table;
  return SUCCEEDED(features->OpenTable(name, table.out())) ? table : nullptr;
}

void Copies::damagePage(const std::string& table, int page) {
  closeWorkspace();
  // Brings the changes from the log into the file; pages still in the log would be read instead of
  // the damaged ones.
  askSqlite(file(), "PRAGMA wal_checkpoint(TRUNCATE)");
  // Counts the leaf pages of the table from 0, in the order of its tree.
  const std::string number =
      askSqlite(file(), "SELECT pageno FROM dbstat WHERE name='" + table +
                            "' AND pagetype='leaf' ORDER BY path LIMIT 1 OFFSET " + std::to_string(page));
  const int size = std::stoi(askSqlite(file(), "PRAGMA page_size"));
  // SQLite numbers pages from 1, so page 5 of 4096 bytes begins at 4 x 4096 = 16384.
  std::fstream(file(), std::ios::in | std::ios::out | std::ios::binary)
      .seekp(static_cast<std::streamoff>(std::stoi(number) - 1) * size)
      .write(std::string(64, '\xff').data(), 64);
}

void Copies::set(const wchar_t* name, const wchar_t* text) {
  ComPtr<IGPEnvironment> setting;
  ASSERT_OK(environments->FindEnvironment(name, setting.out()));
  ASSERT_TRUE(setting) << narrow(name);
  ASSERT_OK(environments->SetEnvironmentValue(setting.get(), Variant(text)));
}

std::string Copies::codes() const { return codesOf(messages.get()); }
std::string Copies::textOf(std::int32_t message) const { return test::textOf(messages.get(), message); }
std::string Copies::told() const {
  std::string all;
  std::int32_t count = 0;
  messages->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) all += textOf(i) + "\n";
  return all;
}

}  // namespace qiro::test
