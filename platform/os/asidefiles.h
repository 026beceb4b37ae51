// Files of a folder that step aside, so that new ones can take their names.
//
//   AsideFiles old(folder, {{"roads.shp", "roads.dbf"}, mayComeThere});   // now whole in a hidden folder
//   … new files are written …
//   old.drop();                                                          // or old.bringBack()
//
// When a process dies before either, the next one of the same user that looks at the folder brings the old
// files back (endAbandoned). What another program has put there meanwhile stays, and the old ones are called
// "roads_replaced" then. Hidden folders of other users are not believed.
#pragma once

#include <string>
#include <vector>

#include "platform/os/hiddenfolder.h"

namespace qiro {

class AsideFiles {
 public:
  struct Names {
    std::vector<std::string> old = {};      // that step aside
    std::vector<std::string> mayCome = {};  // that go when the old ones come back
    std::vector<std::string> shared = {};   // that others need too: they stay, and come back as they are now
  };

  // Throws, with everything as it was, when that cannot be.
  AsideFiles(const std::filesystem::path& folder, Names names);
  // Without an end they are left to whoever looks at the folder next.

  std::filesystem::path place() const { return hidden_.path() / "old"; }  // where they are now
  void drop();
  void bringBack();

  // Several that are about to be dropped, the first one last: when this has gone well, a death in between
  // does not bring the others back.
  static void decide(const std::vector<AsideFiles*>& together);

  // Deletes files that belong together: after a death all of them are there, or none.
  static void remove(const std::filesystem::path& folder, std::vector<std::string> files);

  // While another process has such a file aside and has not decided, the name is not free. Throws when that
  // takes too long.
  static void waitForOthers(const std::filesystem::path& folder, const std::string& name);
  // The same for who is about to take the name: nobody else begins with that as long as the turn stands.
  static HiddenFolder::Turn turnFor(const std::filesystem::path& folder, const std::string& name);

  // Links to the files that this process has put in the place of those that it has aside go here: when these
  // come back, they are known. Empty where none of the name are aside.
  static std::filesystem::path placeOfNew(const std::filesystem::path& folder, const std::string& name);

  // A file that this process has made there by itself, if it has those of the name aside: it is known as
  // well. To be called before and after.
  static void noteNew(const std::filesystem::path& folder, const std::string& name);

  // `mayComeBack` is asked with the names before anything changes; false leaves them for later.
  static void endAbandoned(const std::filesystem::path& folder,
                           const std::function<bool(const Names& names)>& mayComeBack);

 private:
  AsideFiles(const std::filesystem::path& folder, HiddenFolder hidden, Names names);
  void clear();
  std::vector<std::string> kept() const;
  bool isTakenByOthers() const;
  void bringBackBeside();

  std::filesystem::path folder_;
  HiddenFolder hidden_;
  Names names_;
};

}  // namespace qiro
