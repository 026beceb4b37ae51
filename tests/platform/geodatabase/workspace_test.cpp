/*
 * Checks how workspaces are found, shared, copied, moved, deleted and refused, and how tables in
 * them are told apart by name. The tests start from the fixture's open city.gdb in a temporary
 * folder and reach it through the factory, as a program would. Much depends on who still holds an
 * object: a held workspace is handed out again, and a held table keeps its workspace from being
 * deleted. That is why pointers are reset at set points between the calls.
 */
#include <filesystem>
#include <fstream>

#include "platform/geodatabase/recordset.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

class Workspaces : public Geodatabase {};

TEST_F(Workspaces, AreTheSameObjectWhileSomebodyHoldsThem) {
  ComPtr<IWorkspace> same;
  // The detour over ".", the capitals and the slash at the end all have to lead to the one open
  // workspace.
  ASSERT_OK(factory->OpenFromFile((folder.path() / "." / "CITY.gdb" / "").wstring().c_str(), 0, same.out()));
  EXPECT_TRUE(isSameObject(same.get(), workspace.get()));
  const auto table = createPoints(L"points", 1);
  ComPtr<ITable> again;
  ASSERT_OK(features->OpenTable(L"POINTS", again.out()));
  EXPECT_EQ(again, table);
}

TEST_F(Workspaces, CopyMoveAndDelete) {
  createPoints(L"points", 5);
  ComPtr<IName> name;
  ComPtr<IWorkspaceName> copy;
  VARIANT_BOOL done = VARIANT_FALSE;
  ASSERT_OK(query<IDataset>(workspace)->get_FullName(name.out()));
  std::filesystem::create_directory(folder.path() / "a");
  std::filesystem::create_directory(folder.path() / "b");
  ASSERT_OK(factory->Copy(query<IWorkspaceName>(name).get(), folder.file(L"a").c_str(), copy.out(), &done));
  EXPECT_TRUE(done);
  // The first copy left a city.gdb in this folder, and a copy does not overwrite.
  EXPECT_LT(factory->Copy(query<IWorkspaceName>(name).get(), folder.file(L"a").c_str(), nullptr, &done), 0);
  EXPECT_EQ(factory->Copy(query<IWorkspaceName>(name).get(), path().c_str(), nullptr, &done), E_INVALIDARG);
  ASSERT_OK(factory->Move(copy.get(), folder.file(L"b").c_str(), &done));
  ComPtr<IWorkspace> moved;
  ComPtr<ITable> table;
  ASSERT_OK(factory->OpenFromFile(folder.file(L"b/city.gdb").c_str(), 0, moved.out()));
  ASSERT_OK(query<IFeatureWorkspace>(moved)->OpenTable(L"points", table.out()));
  EXPECT_EQ(count(table.get()), 5);
  EXPECT_LT(query<IDataset>(moved)->Delete(), 0);  // a table is in use
  // Letting go of the last table is what lets Delete succeed below, where it has just failed.
  table.reset();
  ASSERT_OK(query<IDatabaseCompact>(moved)->Compact());
  ASSERT_OK(query<IDataset>(moved)->Delete());
  EXPECT_FALSE(std::filesystem::exists(folder.path() / "b" / "city.gdb"));
}

TEST_F(Workspaces, InMemoryKeepTheirTables) {
  const auto memory = create<IWorkspaceFactory>(CLSID_InMemoryWorkspaceFactory);
  ComPtr<IWorkspace> opened;
  ComPtr<IDataset> copy;
  ComPtr<ITable> table;
  ASSERT_OK(memory->OpenFromFile(L"in_memory", 0, opened.out()));
  ASSERT_OK(query<IDataset>(createPoints(L"points", 2))->Copy(L"kept", opened.get(), copy.out()));
  // Lets go of the workspace and all that came from it, so that the tables must outlive their last
  // user here. Opening it again, in other letters, has to find "kept".
  copy.reset();
  opened.reset();
  ASSERT_OK(memory->OpenFromFile(L"IN_MEMORY", 0, opened.out()));
  ASSERT_OK(query<IFeatureWorkspace>(opened)->OpenTable(L"kept", table.out()));
  EXPECT_EQ(valuesOf(table.get(), L"NAME"), "p0 p1");
  // The workspace in memory outlasts this test, so the table would otherwise still be there for
  // the next one in the same process.
  ASSERT_OK(query<IDataset>(table)->Delete());
}

TEST_F(Workspaces, SayWhyTheyDoNotOpen) {
  const auto files = create<IWorkspaceFactory>(CLSID_SqliteWorkspaceFactory);
  // Longer than the 100 bytes of an SQLite header, so the content is at fault and not the length.
  std::ofstream(folder.path() / "text.gpkg") << std::string(5000, 'x');
  const struct {
    const wchar_t* file;
    HRESULT code;
    const char* words;
  } cases[] = {{L"text.gpkg", STG_E_INVALIDHEADER, "is no geodatabase"},
               {L"none.gpkg", STG_E_FILENOTFOUND, "none.gpkg"}};
  for (const auto& each : cases) {
    ComPtr<IWorkspace> opened;
    EXPECT_EQ(files->OpenFromFile(folder.file(each.file).c_str(), 0, opened.out()), each.code);
    EXPECT_NE(pendingError().find(each.words), std::string::npos);
    EXPECT_FALSE(opened);
  }
  const std::wstring here = folder.path().wstring(), tooLong(5000, L'x');
  // In turn: a geodatabase that is there already, a parent folder that is not, a name too long and
  // a parent too long. Each must fail and leave words to show.
  const std::pair<std::wstring, std::wstring> places[] = {
      {here, L"city"}, {folder.file(L"nowhere"), L"city"}, {here, tooLong}, {here + L"/" + tooLong, L"city"}};
  for (const auto& [parent, name] : places) {
    EXPECT_LT(factory->Create(parent.c_str(), name.c_str(), nullptr, 0, nullptr), 0);
    EXPECT_NE(pendingError(), "");
  }
  // Each folder has a short name and is really created, so only the length of the whole path can
  // be the reason for the failure.
  std::filesystem::path deep = folder.path();
  while (deep.string().size() < 500) deep /= "deep";
  std::filesystem::create_directories(deep);
  EXPECT_LT(factory->Create(deep.wstring().c_str(), L"city", nullptr, 0, nullptr), 0);
  EXPECT_NE(pendingError().find("is too long"), std::string::npos);
}

// Files are told apart by letter case, and so are the workspaces in them.
TEST_F(Workspaces, AreToldApartByLetterCase) {
  ASSERT_OK(factory->Create(folder.path().wstring().c_str(), L"City", nullptr, 0, nullptr));
  ComPtr<IWorkspace> small, capital, any;
  ASSERT_OK(factory->OpenFromFile(folder.file(L"city.gdb").c_str(), 0, small.out()));
  ASSERT_OK(factory->OpenFromFile(folder.file(L"City.gdb").c_str(), 0, capital.out()));
  EXPECT_NE(small, capital);
  // With City.gdb gone, no file is spelled CITY.gdb, and the search that ignores case is left with
  // city.gdb alone. While both were there, each exact spelling found its own file.
  ASSERT_OK(query<IDataset>(capital)->Delete());
  capital.reset();
  ASSERT_OK(factory->OpenFromFile(folder.file(L"CITY.gdb").c_str(), 0, any.out()));
  EXPECT_EQ(any, small);
}

TEST_F(Workspaces, TakeNoNamesThatDifferInCaseAlone) {
  const auto fields = makeFields({makeField(L"A", qiroFieldTypeInteger)});
  const auto table = createTable(L"Été", fields);
  ComPtr<ITable> other;
  // É and é must count as one letter here. SQLite folds only ASCII letters, which is why the
  // statement below can create the second table.
  EXPECT_TRUE(FAILED(features->CreateTable(L"été", fields.get(), nullptr, nullptr, L"", other.out())));
  // Other programs may have made both.
  askSqlite(file(), "CREATE TABLE \"été\" (OBJECTID INTEGER PRIMARY KEY, B INTEGER)");
  // A name spelled exactly goes before one that differs in case.
  ASSERT_OK(features->OpenTable(L"été", other.out()));
  EXPECT_NE(other, table);
  std::int32_t index = -1;
  ASSERT_OK(other->FindField(L"B", &index));
  // B follows OBJECTID in the table made by SQL; the first table has A instead, so finding B
  // proves which one was opened.
  EXPECT_EQ(index, 1);
}

TEST_F(Workspaces, LendRowsToRecordSets) {
  const auto table = createPoints(L"points", 9);
  const auto records = create<IRecordSetInit>(CLSID_RecordSet);
  ASSERT_OK(records->SetSourceTable(table.get(), where(L"NUM > 4").get()));
  // The filter lets in numbers from 5 up and the limit stops after three, which leaves 5, 6 and 7.
  // Saving keeps to both as well.
  ASSERT_OK(records->put_MaxRecordCount(3));
  ComPtr<ITable> selected;
  ASSERT_OK(query<IRecordSet>(records)->get_Table(selected.out()));
  EXPECT_EQ(valuesOf(selected.get(), L"NUM"), "5 6 7");
  EXPECT_TRUE(query<IFeatureClass>(selected));
  ComPtr<IDataset> saved;
  ASSERT_OK(query<IRecordSetExport>(records)->SaveAsTable(workspace.get(), L"saved", saved.out()));
  EXPECT_EQ(count(query<ITable>(saved).get()), 3);
}

}  // namespace
}  // namespace qiro::test
