// Scripts of a toolbox that a server will run: they are pointed at the server's own data, where they stand.
// Only the texts that name registered data change. What is named as seen from the script, or from its
// toolbox, is found there anyway.
#pragma once

#include <functional>
#include <set>
#include <string>
#include <vector>

#include "platform/gp/carriedscripts.h"
#include "src/consolidation/packagerun.h"
#include "src/consolidation/scripts/scriptneeds.h"

namespace qiro::consolidation {

class SwizzledScripts {
 public:
  // Hears of the toolbox files that scripts open. When it comes back, they are done: a script that is written
  // before would name them as the server does, and who tries again after a failure would not find them.
  using OnToolbox = std::function<void(const String& path)>;
  explicit SwizzledScripts(PackageRun& run, OnToolbox onToolbox = {});

  // With the modules that it imports. Each file once; those of others stay, and a warning names them.
  void changeFile(const String& path);
  // A copy of one, at a place that has nothing yet, and of the modules that it imports: they lie beside it as
  // they do here. The sources stay as they are.
  void copyFile(const String& path, const String& copy);
  void removeCopies();
  // For who writes the script himself: what its parser has found.
  void changeFindings(IArray& findings);
  // A script that the toolbox at `path` keeps; empty when it names nothing that changes.
  String changedText(const String& path, const String& script);

 private:
  ScriptNeeds read(const String& path, const wchar_t* text);
  void tellOfOldPathsIn(const String& file);
  void changeOne(const ScriptNeeds& program, const String& script, const String& target);
  String swizzled(const ScriptNeeds& program, const String& script, const String& text);

  PackageRun& run_;
  const OnToolbox onToolbox_;
  const ComPtr<IScriptParser> parser_;
  const ComPtr<IScriptCarrier> carrier_;
  std::set<std::wstring> seen_;
  std::vector<String> copies_;
};

}  // namespace qiro::consolidation
