// A script with all that it needs of the files around it, on its way into a package. They lie there as they lie
// here (keptplaces.h), and whole paths in the script become variables: so it finds and says what it did before.
//
//   Program program(run, L"/tools/count.py", nullptr);
//   program.bring();                                           // data, files, tools
//   for (const String& script : program.scripts()) …           // with the modules that it imports
//     write(program.repointed(script, textOf(script)));
#pragma once

#include <map>
#include <set>
#include <vector>

#include "platform/gp/carriedscripts.h"
#include "src/consolidation/packagerun.h"
#include "src/consolidation/scripts/scriptneeds.h"

namespace qiro::consolidation {

// Of a tool, or a toolbox, that is packed now.
class Program {
 public:
  // `text`: of a script that its toolbox keeps under the name `path`; null for a file.
  Program(PackageRun& run, const String& path, const wchar_t* text);

  void bring();
  // The script itself is the first.
  const std::vector<String>& scripts() const;
  // Where one of them lies with its folder, when that comes whole; else empty.
  String placeInFolder(const String& script) const;
  // Of one of them, as the package needs it. Warnings name the lines that go on naming this machine. A toolbox
  // that lies beside the others there goes on to see itself where it was.
  String repointed(const String& script, const String& text);

 private:
  bool stays(const String& path) const;
  void noteWhatStays();
  void warnOnce(const String& warning) const;
  void tellOfSecrets() const;
  void tellOfWhatStaysAway() const;
  void bringFound();
  void needFolder(const String& folder);
  void bringOpened(const ScriptNeeds::Opened& opened);
  void bringFolder(const String& folder);
  void bringFiles(const std::vector<String>& paths);
  void bringTexts(const std::vector<String>& paths);
  void bringFile(const String& path);
  void bringDataOf(const String& geodatabase);
  void tellOfLists() const;
  void tellOfNamesWithOwner(const String& connection) const;
  std::vector<String> saidWithOwner(const String& table) const;
  void bringNamed(const String& holder, IWorkspace& workspace, IEnumDatasetName* names);
  String bringToolbox(const String& path, IArray& opened);
  void bringTools();
  void bringUnopened(const String& toolbox);
  void bringLayers();
  String placeIfAny(const String& path);
  String placeOf(const String& path);
  String placeOfNew(const String& path);
  void bringWhatIsMade(const String& holder);
  bool isSaid(const String& name) const;
  bool isMadeOfWords(std::wstring_view name, std::int32_t most) const;
  void tellOfWord(const String& path) const;
  String nameOf(const String& script) const;

  PackageRun& run_;
  const String path_, home_;
  const bool isKept_;  // in its toolbox
  const ComPtr<IScriptCarrier> carrier_;
  const std::shared_ptr<const ScriptNeeds> needs_;
  std::set<std::wstring> read_;            // its scripts
  std::map<std::wstring, String> tables_;  // those with other names in the package, by what scripts call them
  std::set<std::wstring> renamed_;         // others, which scripts go on to call as they did
  // Lines that list what a connection leads to, by their scripts and the connection.
  std::map<std::pair<String, String>, std::set<std::int32_t>> lists_;
  std::set<std::wstring> apart_;           // toolboxes that lie elsewhere than scripts look for them
  std::map<std::wstring, String> places_;  // by the paths that scripts say; empty for what stays where it is
};

// Packs data that a script names by its whole path, and answers where it lies then. Empty where there is none.
String packPath(PackageRun& run, const String& path);

// Where data lies in the package, as its toolboxes and scripts say it: "%packageWorkspace%/city.gdb/roads".
// Empty for what lies elsewhere.
String asSeenInPackage(const PackageRun& run, const String& path);

}  // namespace qiro::consolidation
