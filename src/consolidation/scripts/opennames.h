// Names of data without a folder for which only a run can tell the workspace: a script sets several, or one
// that imports it does. They stay in the packed scripts as they are, and the workspaces that have such data
// come along whole.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "platform/com/array.h"
#include "src/consolidation/session.h"

namespace qiro::consolidation {

class OpenNames {
 public:
  // Of a script that runs, by what was found in it, and of the modules that it imports.
  OpenNames(const Session& session, IArray* findings);

  bool has(const String& name) const { return names_.contains(name.str()); }
  bool areIn(const String& workspace) const { return workspaces_.contains(workspace.str()); }

 private:
  struct Script {
    std::vector<String> workspaces;
    std::set<std::wstring> names,
        openNames;  // those of which the script itself tells the workspace, and others
  };
  void read(const Session& session, IArray* findings);
  void open(const Session& session, const std::wstring& name, const Script* settled);

  std::vector<Script> scripts_;
  std::set<std::wstring> names_, workspaces_, modules_;
};

}  // namespace qiro::consolidation
