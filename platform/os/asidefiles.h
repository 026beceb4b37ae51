// Files of a folder that step aside, so that new ones can take their names.
//
//   AsideFiles old(folder, {{"roads.shp", "roads.dbf"}, mayComeThere});   // now whole in a hidden folder
//   … new files are written …
//   old.drop();                                                          // or old.bringBack()
//
// When a process dies before either, the next one of the same user that looks at the folder brings the old
// files back (endAbandoned); what has their names by then gets another one ("roads_unfinished"). Hidden
// folders of other users are not believed.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

namespace qiro {

class AsideFiles {
 public:
  struct Names {
    std::vector<std::string> old;      // that step aside
    std::vector<std::string> mayCome;  // that go when the old ones come back
  };

  // Throws, with everything as it was, when that cannot be.
  AsideFiles(const std::filesystem::path& folder, Names names);
  ~AsideFiles();  // without an end they are left to whoever looks at the folder next
  AsideFiles(const AsideFiles&) = delete;
  AsideFiles& operator=(const AsideFiles&) = delete;

  std::filesystem::path place() const { return entry_ / "old"; }  // where they are now
  void drop();
  void bringBack();

  // Whether another process has such a file aside and has not decided yet: the name is not free until then.
  static bool isReplacedByOthers(const std::filesystem::path& folder, const std::string& name);

  // `mayComeBack` is asked with the names before anything changes; false leaves them for later.
  static void endAbandoned(const std::filesystem::path& folder,
                           const std::function<bool(const Names& names)>& mayComeBack);

 private:
  AsideFiles() = default;
  void clear();
  void keepWhatCame();
  void letGo();

  std::filesystem::path folder_, entry_;
  Names names_;
  int lock_ = -1;
};

}  // namespace qiro
