// The folders of a package:
//
//   town/                    the package folder, which the caller has made
//     v105/                  the release folder: what uses the data, and geodatabases
//       city.gdb             a target workspace, named after the one that its data comes from
//       city/                what belongs to it and cannot go into it
//     commondata/            data that goes along as files
//       city/
//       userdata/            files that the user has added
//
// Packages of folders have none of these: everything goes into the package folder.
#pragma once

#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "platform/com/array.h"
#include "platform/os/begunfolder.h"
#include "platform/text/string.h"
#include "src/consolidation/keptplaces.h"

namespace qiro::consolidation {

inline constexpr const wchar_t* kEmptyFolder =
    L"emptyPlaceHolder.txt";  // in one: archives lose empty folders

class PackageFolders {
 public:
  struct Names {
    String release = L"v105", commonData = L"commondata", userData = L"userdata";
  };
  static Names namesForStaging() { return {L"v101", L"cd", L"ud"}; }
  // Whether a file is common data of the package whose release folder this is.
  static bool isCommonData(const String& file, const String& release);

  // Makes the folders. Throws, after a message, when the package folder is missing, lies in a geodatabase or
  // holds half of a package, or when one of the others exists.
  void make(const String& package, bool withParts, const Names& names);
  // Each file under a name of its own. A warning names what is missing or cannot be copied.
  void takeUserFiles(IStringArray* files);
  // For more that comes into a package that is whole. Throws when there is none.
  void goOn();
  // At the end of a run the package is whole and on the disk, and others may open it. Throws when it stays
  // marked as begun.
  void complete();
  // Those that are empty go.
  void removeEmpty();
  // At the end of one that has failed: they go with all that is in them. Of a package that was whole before
  // only what is new goes.
  void remove();

  const String& package() const { return package_; }
  const String& release() const { return release_; }
  const String& commonData() const { return commonData_; }
  // From now on what lies here has the same place there, as seen from this folder (keptplaces.h). What is added
  // to a package that is whole lies beside that.
  void keepPlaces(const String& root) {
    if (!had_) kept_.keep(root, release_);
  }
  bool arePlacesKept() const { return kept_.areKept(); }
  // Empty while nothing is kept, and for folders of everybody.
  String placeOf(const String& path) const { return kept_.of(path); }
  // For a file that goes beside the toolboxes, or where it has a place of its own.
  String folderFor(const String& file) const;
  // Whether a path lies in the package. Beside its folders others may have their data, and what is packed may lie there.
  bool hold(const String& path) const;

 private:
  std::wstring place_;  // of the package, without links
  String package_, release_, commonData_, userDataName_;
  mutable KeptPlaces kept_;
  void begin();
  String add(const String& parent, const String& name);

  std::vector<String> made_;                   // the outer ones first
  std::shared_ptr<BegunFolder> begun_;         // the package folder
  std::optional<std::set<std::wstring>> had_;  // what lay in a package that went on
};

// A path in a folder that nothing has yet: "roads.txt", "roads1.txt", …
String freeFile(const String& folder, const String& name);

}  // namespace qiro::consolidation
