// What a script's small steps ask of the disk and of the machines that share it. These can be counted, on a busy machine, too.
#include <dlfcn.h>
#include <fcntl.h>

#include <atomic>
#include <cstdarg>

#include "platform/gp/scriptobject.h"
#include "qiro/support/latebound.h"
#include "tests/support/geodatabase.h"
#include "tests/support/otherdisk.h"

namespace {
// Atomic, since the functions below count the calls of whatever thread makes them.
std::atomic<int> waits = 0, locks = 0;
template <class Function>
Function* systemsOwn(Function*, const char* name) {
  // RTLD_NEXT finds the definition that comes after this program's own. A plain lookup could find
  // the functions below again, and they would call themselves without end. The unnamed parameter
  // only tells the compiler the type.
  return reinterpret_cast<Function*>(::dlsym(RTLD_NEXT, name));
}
}  // namespace

// The platform's calls arrive here, and SQLite's.
extern "C" int fsync(int file) {
  // Looked up once, at the first call; the initialization of a local static is guarded against
  // several threads.
  static auto* const own = systemsOwn(&fsync, "fsync");
  return ++waits, own(file);
}
extern "C" int fdatasync(int file) {
  static auto* const own = systemsOwn(&fdatasync, "fdatasync");
  return ++waits, own(file);
}
extern "C" int fcntl(int file, int command, ...) {
  static auto* const own = systemsOwn(&fcntl, "fcntl");
  va_list arguments;
  va_start(arguments, command);
  void* const argument = va_arg(arguments, void*);
  va_end(arguments);
  // Adds 1 or 0. Asking for a lock and trying to take or release one both count; the commands that
  // wait for a lock, F_SETLKW and F_OFD_SETLKW, do not.
  locks += command == F_OFD_SETLK || command == F_OFD_GETLK || command == F_SETLK || command == F_GETLK;
  return own(file, command, argument);
}

namespace qiro::test {
namespace {

struct Case {
  const char* name;
  const char* step;
  int times;
  // Limits for the counted repetitions as a whole: ten added rows at four waits each make 40,
  // which 41 allows, and 300 make 1200, which 1201 allows.
  int mostWaits, mostLocks;  // of all together
  bool isMounted = false;
};
// GoogleTest finds this by the argument's type and prints the name in place of the struct's bytes.
void PrintTo(const Case& each, std::ostream* out) { *out << each.name; }

// SQLite alone waits four times when it commits. On the drive what was learned counts for 50 ms: a busy machine learns more.
const Case kCases[] = {
    {"ARowIsFound", "searches", 10, 0, 180},
    {"ARowIsAdded", "adds", 10, 41, 800},
    {"RowsAreAddedInALoopOverRowsThere", "loops", 300, 1'201, 9'000},
    {"ARowIsFoundOnADrive", "searches", 10, 0, 1'000, true},
    {"ARowIsAddedOnADrive", "adds", 10, 41, 1'200, true},
};

class SmallSteps : public Geodatabase, public ::testing::WithParamInterface<Case> {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    // The tables are made in the plain folder, and the workspace is closed before the folder is
    // mounted, so that what is measured opens them anew under the path of the case.
    createPoints(L"points", 400);
    createPoints(L"others", 1);
    closeWorkspace();
    if (!GetParam().isMounted) return;
    if (!mounted_.emplace(folder.path(), folder.path() / "mounted").isMounted())
      GTEST_SKIP() << "passed over: no drive can be mounted here";
  }
  // Both paths lead to the same files; only the way to them differs.
  std::wstring table(const wchar_t* name) const {
    return (folder.path() / (mounted_ ? "mounted/city.gdb/" : "city.gdb/")).wstring() + name;
  }
  Variant call(LateBound& object, const wchar_t* method, std::vector<Variant> arguments = {}) const {
    Variant answer;
    EXPECT_OK(object.call(method, std::move(arguments), answer)) << narrow(object.thrown().view());
    return answer;
  }
  // Opens a cursor of its own for each row, so that a repetition pays for opening, inserting and
  // letting go.
  void add() {
    LateBound rows(call(gp_, L"InsertCursor", {table(L"others").c_str()}));
    LateBound row(call(rows, L"NewRow"));
    EXPECT_OK(row.put(L"NAME", L"new"));
    call(rows, L"InsertRow", {row.argument()});
  }
  void search() {
    LateBound rows(call(gp_, L"SearchCursor", {table(L"points").c_str(), L"NUM = 7"}));
    EXPECT_TRUE(LateBound(call(rows, L"Next")));
    // One row has the number 7, so the second Next has to come back empty; this also reads the
    // cursor to its end.
    EXPECT_FALSE(LateBound(call(rows, L"Next")));
  }
  void take(std::string_view step, int times) {
    if (step == "loops") {
      LateBound rows(call(gp_, L"SearchCursor", {table(L"points").c_str()}));
      // The outer cursor stays open over one table while rows are added to the other. It has 400
      // rows, more than the 300 that are asked for, so the count ends the loop.
      for (int i = 0; i < times && LateBound(call(rows, L"Next")); ++i) add();
    } else {
      for (int i = 0; i < times; ++i) step == "adds" ? add() : search();
    }
  }

  LateBound gp_{create<IDispatch>(CLSID_GeoprocessorObject)};

 private:
  // Empty unless the case asks for a drive. As a member of the derived class it is destroyed
  // before those of the base.
  std::optional<MountedFolder> mounted_;
};
INSTANTIATE_TEST_SUITE_P(Cases, SmallSteps, ::testing::ValuesIn(kCases),
                         [](const auto& each) { return std::string(each.param.name); });

TEST_P(SmallSteps, AskForLittle) {
  const Case& given = GetParam();
  take(given.step, 1);  // what is opened once does not count
  waits = locks = 0;
  take(given.step, given.times);
  EXPECT_LE(waits, given.mostWaits);
  EXPECT_LE(locks, given.mostLocks);
  // Without this the limits would also hold if the functions above were never reached, since zero
  // is below each of them.
  EXPECT_GT(locks, 0) << "nothing is counted";
}

}  // namespace
}  // namespace qiro::test
