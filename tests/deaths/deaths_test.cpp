// Kills runs at any moment, lets others do something to what lies there then, now and then kills who tidies up
// too, and asks whether somebody's data is gone. What lies there is read by other programs, not by ours.
//
//   deaths_tests [SECONDS [SEED]]     5 seconds for each kind of geodatabase, when nothing is said
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <random>
#include <thread>

#include "platform/geodatabase/newdata.h"
#include "platform/geodatabase/replacement.h"
#include "platform/raster/rasterworkspace.h"
#include "qiro/toolbase/replacedoutputs.h"
#include "tests/support/arguments.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

enum class Others { idle, writeAnew, edit, remove };
constexpr const char* kWords[] = {"do nothing", "write it anew", "edit it", "delete it"};

class Deaths : public OfEveryKind<Geodatabase> {
 protected:
  using Seconds = std::chrono::duration<double>;

  Place place(const std::wstring& name) const { return Place::at(path(name).c_str(), L"", DataKind::table); }

  // Each row says whose it is: "old", "new" or "theirs".
  static void fill(const Place& place, const wchar_t* whose) {
    ComPtr<ITable> table;
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> row;
    const auto fields = makeFields({makeField(L"whose", qiroFieldTypeString, 10)});
    ASSERT_OK(query<IFeatureWorkspace>(place.workspace())
                  ->CreateTable(place.name(), fields.get(), nullptr, nullptr, L"", table.out()));
    ASSERT_OK(table->CreateRowBuffer(row.out()));
    ASSERT_OK(setValue(row.get(), L"whose", Variant(whose)));
    ASSERT_OK(table->Insert(VARIANT_TRUE, cursor.out()));
    for (int i = 0; i < 100; ++i) ASSERT_OK(cursor->InsertRow(row.get(), nullptr));
    ASSERT_OK(cursor->Flush());
  }
  static void replace(const Place& place) {
    NewData made(place, DataKind::table, true);
    fill(made.draft(), L"new"), made.keep();
  }
  // The old one has one band, the new one two.
  void makeRaster(int bands) const {
    const Place heights = place(L"heights");
    const auto rasters = query<IRasterWorkspaceEx>(heights.workspace());
    ComPtr<IRasterDataset> made;
    if (!rasters) return;
    EXPECT_OK(
        rasters->CreateRasterDataset(L"heights", bands, PixelU8, nullptr, L"", nullptr, nullptr, made.out()));
  }
  int bandsOfRaster() const {
    const Place heights = Place::at(path(L"heights").c_str(), L"");
    std::int32_t bands = 0;
    if (heights.existing()) query<IRasterBandCollection>(heights.open())->get_Count(&bands);
    return bands;
  }

  void run() const {
    ReplacedOutputs outputs;
    replace(place(L"roads"));
    Replacement lots;  // as tools do that write from several processes
    EXPECT_OK(lots.begin(query<IDataset>(place(L"lots").open()).get()));
    outputs.add(std::move(lots));
    fill(place(L"lots"), L"new");
    makeRaster(2);
    replace(place(L"fresh"));
    replace(place(L"roads"));
    EXPECT_OK(outputs.finish(S_OK, nullptr));
  }

  // In a process of its own; answers whether it came to its end.
  bool killed(const std::function<void()>& work, Seconds after) {
    closeWorkspace();
    const pid_t child = ::fork();
    if (child == 0) {
      ::prctl(PR_SET_PDEATHSIG, SIGKILL);
      work();
      ::_exit(0);
    }
    std::this_thread::sleep_for(after);
    ::kill(child, SIGKILL);
    int status = 0;
    ::waitpid(child, &status, 0);
    return WIFSIGNALED(status);
  }

  bool isThere(const std::string& table) const {
    return ask(onServer ? "SELECT count(*) FROM pg_class WHERE relkind = 'r' AND relname = '" + table + "'"
                        : "SELECT count(*) FROM sqlite_schema WHERE type = 'table' AND name = '" + table +
                              "'") == "1";
  }
  std::string whose(const std::string& table) const {
    return isThere(table) ? ask("SELECT DISTINCT whose FROM " + table) : "nobody's";
  }
  // The records of replacements, as "5 roads" for a table that waits.
  int records(const std::string& like) const {
    return std::stoi(ask(onServer ? "SELECT count(*) FROM qiro_catalog.objects WHERE kind = 'aside' AND "
                                    "convert_from(value, 'UTF8') LIKE '" +
                                        like + "'"
                                  : "SELECT count(*) FROM qiro_objects WHERE kind = 'aside' AND "
                                    "CAST(value AS TEXT) LIKE '" +
                                        like + "'"));
  }

  void act(Others others, const std::string& table) const {
    if (others == Others::idle) return;
    const std::string remove = "DROP TABLE IF EXISTS " + table,
                      edit = "UPDATE " + table + " SET whose = 'theirs'";
    if (onServer) {
      onServer->ask(others == Others::writeAnew
                        ? remove + "; CREATE TABLE " + table + " AS SELECT text 'theirs' AS whose"
                        : remove);
    } else if (others == Others::writeAnew) {
      std::ofstream(folder.path() / "theirs.csv") << "whose,a\ntheirs,1\n";
      EXPECT_EQ(std::system(("ogr2ogr -overwrite '" + file() + "' '" +
                             (folder.path() / "theirs.csv").string() + "' -nln " + table)
                                .c_str()),
                0);
    } else if (isThere(table)) {
      EXPECT_EQ(std::system(("ogrinfo '" + file() + "' -sql \"" + (others == Others::edit ? edit : remove) +
                             "\" > /dev/null")
                                .c_str()),
                0);
    }
  }

  // A run dies, others do something to a table, and all is as it has to be.
  void once(Seconds after, Others others, const std::string& table, Seconds tidying) {
    fill(place(L"roads"), L"old"), fill(place(L"lots"), L"old"), makeRaster(1);
    killed([&] { run(); }, after);
    const bool isBegun = records("%") > 0 || whose("roads") == "new", waits = records("_ %" + table) > 0,
               isDecided = isBegun && records("_ %") + records("_+ %") == 0;
    const std::string before = whose(table);
    act(others, table);
    if (tidying.count() > 0) killed([&] { openWorkspace(), whoseAreAll(); }, tidying);
    openWorkspace();
    whoseAreAll();

    const bool isTheirs = others == Others::writeAnew || (others == Others::edit && before != "nobody's");
    std::string expected = isDecided ? "new" : "old";
    if (isTheirs) expected = "theirs";
    if (others == Others::remove && !waits) expected = "nobody's";
    EXPECT_EQ(whose(table), expected);
    EXPECT_EQ(whose(table + "_replaced"), isTheirs && waits ? "old" : "nobody's");
    EXPECT_EQ(whose(table == "roads" ? "lots" : "roads"), isDecided ? "new" : "old");
    EXPECT_EQ(whose("fresh"), isDecided ? "new" : "nobody's");
    EXPECT_EQ(bandsOfRaster(), onServer ? 0 : isDecided ? 2 : 1);
    expectNothingElse();
  }
  void whoseAreAll() const {
    ComPtr<IEnumDatasetName> names;
    ComPtr<IDatasetName> name;
    if (FAILED(workspace->get_DatasetNames(qiroDTAny, names.out()))) return;
    while (names->Next(name.out()) == S_OK) continue;
  }
  void expectNothingElse() {
    EXPECT_EQ(records("%"), 0);
    EXPECT_EQ(
        ask(onServer ? "SELECT count(*) FROM pg_class WHERE relkind = 'r' AND relname LIKE 'aside%'"
                     : "SELECT count(*) FROM sqlite_schema WHERE name LIKE 'aside%' AND type = 'table'"),
        "0");
    for (const wchar_t* const name :
         {L"roads", L"lots", L"fresh", L"roads_replaced", L"lots_replaced", L"heights"}) {
      const Place left = Place::at(path(name).c_str(), L"");
      const auto old = left.existing() ? query<IDataset>(left.open()) : nullptr;
      EXPECT_TRUE(!old || old->Delete() == S_OK) << pendingError();
    }
    if (onServer) return;
    for (const auto& entry : std::filesystem::directory_iterator(folder.path() / "city.gdb"))
      EXPECT_TRUE(entry.path().filename().string().starts_with("geodatabase.gpkg")) << entry.path();
  }
};
INSTANTIATE_FOR_KINDS(Deaths);

TEST_P(Deaths, TakeNobodysData) {
  using Clock = std::chrono::steady_clock;
  const auto argument = [](std::size_t at, const char* otherwise) {
    return std::atof(at < programArguments.size() ? programArguments[at].c_str() : otherwise);
  };
  const auto seed = static_cast<unsigned>(argument(1, "1"));
  std::mt19937 chance(seed);
  const auto upTo = [&](double most) { return std::uniform_real_distribution(0.0, most)(chance); };

  fill(place(L"roads"), L"old"), fill(place(L"lots"), L"old"), makeRaster(1);
  const auto start = Clock::now();
  run();
  const Seconds whole = Clock::now() - start;
  expectNothingElse();

  int deaths = 0;
  for (const auto end = Clock::now() + Seconds(argument(0, "5")); Clock::now() < end; ++deaths) {
    const Seconds after(upTo(1.5 * whole.count())), tidying(upTo(1) < 0.3 ? upTo(0.05) : 0);
    auto others = static_cast<Others>(chance() % 4);
    if (onServer && others == Others::edit) others = Others::idle;  // the table stays the run's there
    const std::string table = chance() % 2 ? "roads" : "lots";
    SCOPED_TRACE("seed " + std::to_string(seed) + ", death " + std::to_string(deaths) + " after " +
                 std::to_string(after.count()) + " of " + std::to_string(whole.count()) +
                 " s, who tidies up " + std::to_string(tidying.count()) + ", others " +
                 kWords[static_cast<int>(others)] + ": " + table);
    once(after, others, table, tidying);
    if (HasFailure()) break;
  }
  std::printf("%d deaths\n", deaths);
}

}  // namespace
}  // namespace qiro::test
