// Whoever has locked a file gives it back himself, whatever processes he has forked meanwhile.
#include "platform/os/lockedfile.h"

#include <gtest/gtest.h>

#include <fstream>
#include <functional>
#include <memory>

#include "platform/com/answer.h"
#include "platform/geodatabase/files/tablelock.h"
#include "platform/os/begunfolder.h"
#include "platform/os/chosennames.h"
#include "platform/os/fileturn.h"
#include "platform/os/folderreading.h"
#include "platform/os/hiddenfolder.h"
#include "platform/os/usedfolder.h"
#include "tests/support/environment.h"
#include "tests/support/killedchild.h"

namespace qiro::test {
namespace {

using Held = std::shared_ptr<void>;

// One kind of lock: take gets it and returns what holds it, and isFree finds out from outside,
// mostly by trying to get the same lock.
struct Case {
  const char* name;
  std::function<Held(const std::wstring& folder)> take;
  std::function<bool(const std::wstring& folder)> isFree;
};

// Gives the words of the Failure that the steps end with, or an empty string where they come to
// their end.
std::wstring wordsOf(const std::function<void()>& steps) {
  try {
    return steps(), std::wstring();
  } catch (const Failure& failure) {
    return failure.words;
  }
}

// Each lock is tried against two forked children: one gives back its copy while the parent still
// holds the lock, the other keeps its copy while the parent gives it back.
TEST(LockedFiles, BelongToWhoHasLockedThem) {
  std::filesystem::path hidden;
  const Case cases[] = {
      {"a turn at a file", [](const auto& folder) { return std::make_shared<FileTurn>(folder + L"/file"); },
       [](const auto& folder) {
         // With no patience at all a turn that is taken is refused at once instead of being waited
         // for.
         return wordsOf([&] { const FileTurn turn(folder + L"/file", std::chrono::milliseconds(0)); })
             .empty();
       }},
      {"a folder that is read",
       [](const auto& folder) { return std::make_shared<FolderReading>(std::filesystem::path(folder)); },
       [](const auto& folder) { return !FolderReading::isGoingOn(folder); }},
      {"a folder that is used",
       [](const auto& folder) { return std::const_pointer_cast<void>(useFolder(folder, "file")); },
       [](const auto& folder) {
         bool isUnused = false;
         // Being asked is the sign that the folder is unused: the callback sets the flag and,
         // after the comma, returns false.
         removeUnused(folder, "file", [&] { return isUnused = true, false; });
         return isUnused;
       }},
      {"a folder that is filled",
       [](const auto& folder) { return std::make_shared<BegunFolder>(std::filesystem::path(folder)); },
       [](const auto& folder) {
         const std::wstring refusal =
             wordsOf([&] { const BegunFolder again{std::filesystem::path(folder)}; });
         // Only the refusal with these words means that somebody holds the folder; a Failure for
         // another reason counts as free.
         const bool isFree = refusal.find(L"just being filled") == refusal.npos;
         if (isFree) std::filesystem::remove(std::filesystem::path(folder) / ".begun");
         return isFree;
       }},
      {"a run",
       [&](const auto& folder) {
         auto run = std::make_shared<HiddenFolder>(std::filesystem::path(folder));
         // The path is kept outside the cases, as isFree gets just the outer folder and could not
         // know which hidden one the run has made.
         return hidden = run->path(), run;
       },
       [&](const auto&) { return !RunLock::isTaken(hidden); }},
      {"a name",
       [](const auto&) {
         auto names = std::make_shared<HeldNames>();
         EXPECT_TRUE(names->hold(L"a locked name"));
         return names;
       },
       [](const auto&) { return HeldNames().hold(L"a locked name"); }},
      {"a table", [](const auto& folder) { return std::make_shared<store::TableLock>(folder + L"/file"); },
       [](const auto& folder) { return store::TableLock(folder + L"/file").takeAlone(); }},
  };
  for (const auto& [name, take, isFree] : cases) {
    SCOPED_TRACE(name);
    const TemporaryFolder temporary;
    const std::wstring folder = temporary.path().wstring();
    std::ofstream(temporary.path() / "file") << "rows";
    Held held = take(folder);
    EXPECT_FALSE(isFree(folder));
    {
      // The child destroys its own copy of the holder, which must not unlock what the parent still
      // has.
      const KilledChild child([&] { return held.reset(), Held(); });
      EXPECT_FALSE(isFree(folder)) << "a forked process has given back what is its parent's";
    }
    // This child inherits the open descriptors and is still there when the parent lets go. Closing
    // them in the parent would not end a flock lock that the child's copies share, so giving back
    // has to do more than that.
    const KilledChild child([] { return Held(); });
    held.reset();
    EXPECT_TRUE(isFree(folder)) << "a forked process has kept it";
  }
}

}  // namespace
}  // namespace qiro::test
