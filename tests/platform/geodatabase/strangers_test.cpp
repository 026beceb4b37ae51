// Data that somebody prepared to reach other people's files, or to keep a program waiting for ever.
#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "platform/com/runningtracker.h"
#include "platform/os/files.h"
#include "platform/os/ownfiles.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

TEST(OwnFiles, LieInTheFolderWhereTheDatasetLeads) {
  const TemporaryFolder folder;
  const auto path = [&](const char* name) { return fromUtf8((folder.path() / name).string()); };
  fs::create_directory(folder.path() / "data");
  for (const char* const name : {"data/a.shp", "data/a.prj", "b.prj"})
    std::ofstream(folder.path() / name) << name;
  fs::create_symlink(folder.path() / "data/a.shp", folder.path() / "a.shp");
  fs::create_symlink(folder.path() / "data/a.prj", folder.path() / "a.prj");
  fs::create_symlink("/dev/zero", folder.path() / "data/a.cpg");
  ASSERT_EQ(::mkfifo((folder.path() / "data/a.sbn").c_str(), 0600), 0);
  const struct {
    const char *dataset, *file;
    bool isOwn;
  } cases[] = {{"data/a.shp", "data/a.prj", true},  {"a.shp", "a.prj", true},
               {"a.shp", "b.prj", false},           {"data/a.shp", "b.prj", false},
               {"data/a.shp", "a.prj", true},       {"b.prj", "a.prj", false},
               {"data/a.shp", "data/a.cpg", false}, {"data/a.shp", "data/a.sbn", false},
               {"data/a.shp", "data/none", false}};
  for (const auto& test : cases) {
    std::string text;
    EXPECT_EQ(isOwnFile(path(test.dataset), path(test.file)), test.isOwn) << test.dataset << " " << test.file;
    EXPECT_EQ(readOwnFile(path(test.dataset), path(test.file), text), test.isOwn)
        << test.dataset << " " << test.file;
  }
  std::string text;
  EXPECT_FALSE(readOwnFile(path("data/a.shp"), path("data/a.prj"), text, 3));  // too long
}

class GeodatabasesOfStrangers : public Geodatabase {
 protected:
  HRESULT reopen() {
    closeWorkspace();
    const HRESULT hr = factory->OpenFromFile(path().c_str(), 0, workspace.out());
    if (FAILED(hr)) return hr;
    ComPtr<IEnumDatasetName> names;
    return workspace->get_DatasetNames(qiroDTAny, names.out());
  }
};

// SQLite deletes the file that a journal names at its end.
TEST_F(GeodatabasesOfStrangers, DeleteNoFileThatTheirJournalNames) {
  closeWorkspace();
  const std::string victim = (folder.path() / "letter.txt").string();
  std::ofstream(victim) << "dear";
  std::uint32_t sum = 0;
  for (const char c : victim) sum += static_cast<std::uint32_t>(c);
  const auto number = [](std::uint32_t value) {
    return std::string{static_cast<char>(value >> 24), static_cast<char>(value >> 16),
                       static_cast<char>(value >> 8), static_cast<char>(value)};
  };
  std::string journal = "\xd9\xd5\x05\xf9\x20\xa1\x63\xd7" + std::string(504, '\0');
  journal += number(0) + victim + number(static_cast<std::uint32_t>(victim.size())) + number(sum) +
             "\xd9\xd5\x05\xf9\x20\xa1\x63\xd7";
  std::ofstream(file() + "-journal", std::ios::binary) << journal;
  EXPECT_EQ(reopen(), E_ACCESSDENIED);
  EXPECT_NE(pendingError().find("letter.txt"), std::string::npos);
  EXPECT_TRUE(fs::exists(victim));
  fs::remove(file() + "-journal");
  EXPECT_OK(reopen());
}

TEST_F(GeodatabasesOfStrangers, HaveNoListsWithoutEnd) {
  closeWorkspace();
  const std::string made =
      "PRAGMA writable_schema = on; DROP TABLE gpkg_contents; CREATE VIEW gpkg_contents AS WITH "
      "RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT 'a' || i AS table_name, "
      "'features' AS data_type, NULL AS identifier FROM n";
  ASSERT_EQ(askSqlite(file(), made), "");
  EXPECT_EQ(reopen(), STG_E_INVALIDHEADER);
  EXPECT_NE(pendingError().find("gpkg_contents"), std::string::npos);
}

TEST_F(GeodatabasesOfStrangers, MakeNoFilesElsewhere) {
  closeWorkspace();
  fs::create_symlink(folder.path() / "made.txt", file() + "-lock");
  openWorkspace();
  createPoints(L"points", 3);
  closeWorkspace();
  EXPECT_FALSE(fs::exists(folder.path() / "made.txt"));
}

}  // namespace
}  // namespace qiro::test
