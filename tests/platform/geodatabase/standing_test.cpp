// Who stands at a row of a large table, as a notebook does for days, stops nobody: he lets go of the file when others want to
// write there, and gets all his rows. Nor does he harm a file that was copied over. Each case is a short story of programs, in a
// folder and on a drive of other machines.
#include <chrono>
#include <fstream>
#include <map>
#include <sstream>
#include <thread>

#include "tests/support/await.h"
#include "tests/support/geodatabase.h"
#include "tests/support/otherdisk.h"
#include "tests/support/otherprogram.h"

namespace qiro::test {
namespace {

struct Case {
  const char* name;
  std::vector<const char*> story;  // 900 rows lie there when it begins, more than a script takes along
};
void PrintTo(const Case& each, std::ostream* out) { *out << each.name; }

const Case kCases[] = {
    {"OthersWrite",
     {"ann stands", "bob adds 1", "bob makes", "bob counts 901", "ann ends 900", "ann counts 901", "rests"}},
    {"HisOwnThreadWrites", {"ann stands", "ann helps 1", "bob counts 901", "ann ends 900", "rests"}},
    {"HeWritesHimself",
     {"ann stands", "ann adds 3", "bob adds 1", "ann ends 900", "ann counts 904", "rests"}},
    {"HeForksWhileOthersWait",
     {"ann stands", "bob goes 5", "ann forks 10", "bob waits", "ann ends 900", "bob counts 905", "rests"}},
    // A reader of another program lets go for nobody. Who waits for it stops no others meanwhile.
    {"AnotherProgramReads",
     {"gis reads", "bob goes 1", "ann counts 900", "eve counts 900", "gis ends", "bob waits",
      "ann counts 901", "rests"}},
    {"OtherProgramsReadInTurn", {"others read", "bob adds 1", "others end", "bob counts 901", "rests"}},
    {"HeIsKilled", {"ann stands", "ann adds 1", "ann dies", "bob adds 1", "bob counts 902", "rests"}},
    {"HeHasWrittenAndStands", {"ann reads 10", "ann adds 3", "rests", "ann adds 1", "ann ends 891", "rests"}},
    // Built by the same steps each night, the file counts as many writes as one that somebody knows of the day before.
    {"HisFileIsNewEachNight",
     {"ann opens", "bob opens", "ann gives 1", "night comes", "bob gives 2", "ann gives 4", "bob finds 2 4",
      "night comes", "ann gives 8", "bob gives 16", "ann finds 8 16", "rests"}},
};

struct Order {
  char text[40];
};

class Program {
 public:
  explicit Program(std::wstring path) : path_(std::move(path)) {}

  void obey(const std::string& order, OtherProgram<Order>& self) {
    std::istringstream words(order);
    std::string verb;
    int number = 0;
    words >> verb >> number;
    if (verb == "goes") self.goOnAlone();
    if (verb == "adds" || verb == "goes") add(number);
    if (verb == "helps") std::jthread([&] { add(number); }).join();
    if (verb == "makes") make(L"other" + std::to_wstring(::getpid()), 2);
    if (verb == "begins") make(L"lots", 0);
    if (verb == "stands") stand(1);
    if (verb == "reads") stand(number);
    if (verb == "opens") open_ = lots();
    if (verb == "gives") give(number);
    if (verb == "finds") {
      EXPECT_EQ("finds " + valuesOf(lots().get(), L"NUM", where(L"NUM > 0").get()), order);
    }
    if (verb == "forks")
      for (int i = 0; i < number; ++i) fork();
    if (verb == "counts") {
      EXPECT_EQ(count(lots().get()), number);
    }
    if (verb == "ends") {
      int rows = 1;  // with the one in hand
      while (next()) ++rows;
      EXPECT_EQ(rows, number);
      rows_.reset();
    }
  }

 private:
  ComPtr<IFeatureWorkspace> place() const {
    ComPtr<IWorkspace> opened;
    EXPECT_OK(create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
                  ->OpenFromFile(path_.c_str(), 0, opened.out()));
    return query<IFeatureWorkspace>(opened);
  }
  ComPtr<ITable> lots() const {
    ComPtr<ITable> table;
    if (open_) return open_;
    EXPECT_OK(place()->OpenTable(L"lots", table.out()));
    return table;
  }
  void make(const std::wstring& name, int rows) const {
    ComPtr<ITable> table;
    const auto fields =
        makeFields({makeField(L"NUM", qiroFieldTypeInteger), makeField(L"NAME", qiroFieldTypeString)});
    ASSERT_OK(place()->CreateTable(name.c_str(), fields.get(), nullptr, nullptr, L"", table.out()));
    for (int i = 0; i < rows; ++i) add(*table);
  }
  // Each row by itself, as scripts do.
  void add(int rows) const {
    for (int i = 0; i < rows; ++i) add(*lots());
  }
  static void add(ITable& table) {
    ComPtr<IRow> row;
    EXPECT_OK(table.CreateRow(row.out()));
    EXPECT_OK(row->Store());
  }
  // By a cursor, as tools do.
  void give(int number) const {
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> row;
    Variant id;
    EXPECT_OK(lots()->Insert(VARIANT_FALSE, cursor.out()));
    EXPECT_OK(lots()->CreateRowBuffer(row.out()));
    EXPECT_OK(setValue(row.get(), L"NUM", number));
    EXPECT_OK(cursor->InsertRow(row.get(), id.out()));
    EXPECT_OK(cursor->Flush());
  }
  bool next() {
    ComPtr<IRow> row;
    const HRESULT more = rows_->NextRow(row.out());
    EXPECT_TRUE(SUCCEEDED(more)) << pendingError();
    return more == S_OK;
  }
  void stand(int rows) {
    ASSERT_OK(lots()->Search(nullptr, VARIANT_FALSE, rows_.out()));
    for (int i = 0; i < rows; ++i) EXPECT_TRUE(next());
  }
  // The child works on the same data, and its parent goes on.
  void fork() const {
    const pid_t child = ::fork();
    if (child == 0) {
      const int rows = count(lots().get());
      ::_exit(rows >= 900 && rows <= 905 ? 0 : 1);
    }
    int status = -1;
    ::waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }

  const std::wstring path_;
  ComPtr<ICursor> rows_;
  ComPtr<ITable> open_;  // as a notebook keeps it
};

class Standing : public ::testing::TestWithParam<std::tuple<Case, bool /* mounted */>> {
 protected:
  using Actor = OtherProgram<Order>;

  // Made once, and quickly, also under sanitizers.
  static void SetUpTestSuite() {
    given_.emplace();
    ASSERT_OK(create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
                  ->Create(given_->path().wstring().c_str(), L"city", nullptr, 0, nullptr));
    ASSERT_TRUE(programIn(given_->path() / "city.gdb")->does({"begins"}));
    ASSERT_EQ(askSqlite((given_->path() / "city.gdb/geodatabase.gpkg").string(),
                        "WITH RECURSIVE n (i) AS (VALUES (1) UNION ALL SELECT i + 1 FROM n WHERE i < 900) "
                        "INSERT INTO lots (NAME) SELECT hex(zeroblob(19500)) FROM n"),
              "");
  }
  static void TearDownTestSuite() { given_.reset(); }

  void SetUp() override {
    if (std::get<1>(GetParam()) && std::string_view(std::get<0>(GetParam()).name) == "HeIsKilled")
      GTEST_SKIP() << "passed over: the drives here keep the locks of the dead";
    std::filesystem::copy(given_->path(), folder_.path(), std::filesystem::copy_options::recursive);
    if (std::get<1>(GetParam()) && !mounted_.emplace(folder_.path(), folder_.path() / "mounted").isMounted())
      GTEST_SKIP() << "passed over: no drive can be mounted here";
  }

  static std::unique_ptr<Actor> programIn(const std::filesystem::path& geodatabase) {
    return std::make_unique<Actor>([program = std::make_shared<Program>(geodatabase.wstring())](
                                       const Order& order, Actor& self) { program->obey(order.text, self); });
  }
  bool tell(const std::string& name, const std::string& what) {
    auto& actor = actors_[name];
    if (!actor) actor = programIn(folder_.path() / (mounted_ ? "mounted/city.gdb" : "city.gdb"));
    Order order{};
    what.copy(order.text, sizeof order.text - 1);
    return actor->does(order);
  }
  std::string file() const { return (folder_.path() / "city.gdb/geodatabase.gpkg").string(); }
  // Within a moment, whoever stands there: the file can be copied.
  void expectRest() const {
    const auto names = [&] {
      return answerOf("ls '" + (folder_.path() / "city.gdb").string() + "' | grep -v lock");
    };
    EXPECT_TRUE(comesTrue([&] { return names() == "geodatabase.gpkg\n"; })) << names();
    EXPECT_EQ(askSqlite(file(), "PRAGMA journal_mode; PRAGMA integrity_check"), "delete\nok");
  }

  // The file as it was made, where the disk is.
  void copyOver() const {
    std::filesystem::copy_file(given_->path() / "city.gdb/geodatabase.gpkg", file(),
                               std::filesystem::copy_options::overwrite_existing);
  }

  // Another program, which begins to read and stays.
  void tellGis(bool reads) {
    if (!reads) {
      std::fprintf(gis_.get(), ".quit\n");  // the other actors have its pipe, too
      return gis_.reset();
    }
    const std::string file =
        (folder_.path() / (mounted_ ? "mounted" : "") / "city.gdb/geodatabase.gpkg").string();
    const auto mark = folder_.path() / "reads";
    gis_.reset(::popen(("sqlite3 '" + file + "' > /dev/null").c_str(), "w"));
    std::fprintf(gis_.get(), "BEGIN;\nSELECT count(*) FROM lots;\n.shell touch '%s'\n", mark.c_str());
    std::fflush(gis_.get());
    EXPECT_TRUE(comesTrue([&] { return std::filesystem::exists(mark); }));
  }

  // Programs where the disk is. Each reads until the next one does, too, and for a second at most.
  void tellOthers(bool read) {
    std::ofstream(folder_.path() / (read ? "others.py" : "end")) << R"(
import os, sqlite3, sys, time
number = 0
while not os.path.exists("end"):
    if os.fork() == 0:
        file = sqlite3.connect(sys.argv[1], timeout=9, isolation_level=None)
        file.execute("begin").execute("select count(*) from lots").fetchone()
        open(str(number), "w").close()
        end = time.monotonic() + 1
        while not os.path.exists(str(number + 1)) and time.monotonic() < end:
            time.sleep(0.01)
        file.close()
        os._exit(0)
    while not os.path.exists(str(number)):
        time.sleep(0.01)
    number += 1
for _ in range(number):
    os.wait()
)";
    if (!read) return others_.reset();
    others_.reset(::popen(
        ("cd '" + folder_.path().string() + "' && timeout 50 python3 others.py " + file()).c_str(), "w"));
    EXPECT_TRUE(comesTrue([&] { return std::filesystem::exists(folder_.path() / "3"); }));
  }

  std::map<std::string, std::unique_ptr<Actor>> actors_;

 private:
  std::unique_ptr<std::FILE, int (*)(std::FILE*)> gis_{nullptr, ::pclose}, others_{nullptr, ::pclose};
  static inline std::optional<TemporaryFolder> given_;
  const TemporaryFolder folder_;
  std::optional<MountedFolder> mounted_;
};

TEST_P(Standing, StopsNobody) {
  for (const std::string step : std::get<0>(GetParam()).story) {
    SCOPED_TRACE(step);
    const std::string who = step.substr(0, step.find(' ')),
                      what = step.substr(std::min(step.size(), who.size() + 1));
    if (who == "rests")
      expectRest();
    else if (who == "gis")
      tellGis(what == "reads");
    else if (who == "night")
      copyOver();
    else if (who == "others")
      tellOthers(what == "read");
    else if (what == "dies")
      actors_.erase(who);
    else
      ASSERT_TRUE(tell(who, what)) << "who waits in vain is refused";
    if (HasFailure()) return;
  }
}
INSTANTIATE_TEST_SUITE_P(Cases, Standing, ::testing::Combine(::testing::ValuesIn(kCases), ::testing::Bool()),
                         [](const auto& each) {
                           return std::string(std::get<0>(each.param).name) +
                                  (std::get<1>(each.param) ? "OnADrive" : "InAFolder");
                         });

}  // namespace
}  // namespace qiro::test
