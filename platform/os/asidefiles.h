// Files of a folder that step aside, so that new ones can take their names.
//
//   AsideFiles old(folder, {{"roads.shp", "roads.dbf"}, mayComeThere});   // now whole in a hidden folder
//   … new files are written …
//   old.drop();                                                          // or old.bringBack()
//
// The hidden folder is the run's record: a list of names, links to the files that the run has put there, and
// the state in which it has left each. Only what lies there in that very state goes when the old files come
// back; else they are called "roads_replaced". When a process dies before the end, the next one of the same
// user that looks at the folder brings them back (endAbandoned). Hidden folders of other users are not
// believed.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "platform/os/hiddenfolder.h"

namespace qiro {

class AsideFiles {
 public:
  struct Names {
    std::vector<std::string> old = {};      // that step aside
    std::vector<std::string> mayCome = {};  // that go when the old ones come back; the main one first
    std::vector<std::string> shared = {};   // that others need too: they stay, and come back as they are now
  };

  // Throws, with everything as it was, when that cannot be.
  AsideFiles(const std::filesystem::path& folder, Names names);
  ~AsideFiles();  // without an end they are left to whoever looks at the folder next
  AsideFiles(const AsideFiles&) = delete;
  AsideFiles& operator=(const AsideFiles&) = delete;

  std::filesystem::path place() const;  // where they are now
  // More files that may come, the main one first: the new ones may have other letters than the old.
  void await(const std::vector<std::string>& files);
  // The new files are on the disk, and then the old ones go. Throws when somebody has taken the record away.
  void drop();
  // Whether others have put or changed something there.
  bool isTakenByOthers() const;
  // Answers what the old files have behind their names now: "_replaced", or nothing.
  std::string bringBack();
  const std::string& addition() const { return addition_; }  // the same, later

  // Several that are about to be dropped, the first one last: when this has gone well, a death in between
  // does not bring the others back.
  static void decide(const std::vector<AsideFiles*>& together);

  // Deletes files that belong together: after a death all of them are there, or none.
  static void remove(const std::filesystem::path& folder, std::vector<std::string> files);

  // While another process has such a file aside and has not decided, the name is not free. Throws when that
  // takes too long.
  static void waitForOthers(const std::filesystem::path& folder, const std::string& name);
  // Where such a file of another process lies now: who only reads goes on there. Empty for none.
  static std::filesystem::path placeOfOthers(const std::filesystem::path& folder, const std::string& name);
  // The same for who is about to take the name: nobody else begins with that as long as the turn stands.
  static HiddenFolder::Turn turnFor(const std::filesystem::path& folder, const std::string& name);

  // Files of the folder that a run has not decided about, which another machine has begun or nobody here can end. Each
  // name has the folder where its old file lies now, if there was one.
  using Undecided = std::map<std::string, std::filesystem::path>;
  static Undecided undecidedElsewhere(const std::filesystem::path& folder);

  // Whether this process has made room for a file of just that name.
  static bool isAwaited(const std::filesystem::path& file);
  // Notes files of one dataset as this process's work, if it has those of their names aside in the folder:
  // before they get their place there, and after something else than a RandomFile has changed them.
  static void noteNew(const std::filesystem::path& folder, const std::vector<std::filesystem::path>& files);
  static void noteNewAs(const std::filesystem::path& place, const std::filesystem::path& file);

  // For who writes to a file piece by piece: its state follows. Where another program has changed it before, it
  // stays that one's.
  class Writing {
   public:
    // Before it is opened; a new one may be made here.
    Writing(const std::filesystem::path& file, bool isNew);
    ~Writing();
    Writing(const Writing&) = delete;
    Writing& operator=(const Writing&) = delete;

    void begin() const;  // each change
    void end(int file) const;
    void end(const std::filesystem::path& file) const;

   private:
    int state_ = -1;  // where something of the name is aside
  };

  // `mayComeBack` is asked with the names before anything changes; false leaves them for later.
  static void endAbandoned(const std::filesystem::path& folder, Tidying tidying,
                           const std::function<bool(const Names& names)>& mayComeBack);

 private:
  AsideFiles(const std::filesystem::path& folder, HiddenFolder hidden, Names names);
  void keepWhatElseLiesThere();
  void clear();
  void refuseEnded() const;
  void giveRights() const;
  std::vector<std::wstring> newFiles() const;
  std::vector<std::string> kept() const;
  bool isOfEarlierStep() const;
  std::string bringBackBeside();

  std::filesystem::path folder_;
  HiddenFolder hidden_;
  Names names_;
  bool isDecided_ = false;  // with others, and all is on the disk
  std::string addition_;
};

}  // namespace qiro
