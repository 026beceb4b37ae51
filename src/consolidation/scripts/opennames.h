// Names of data without a folder for which only a run can tell the workspace, as a script sets several, or
// one that imports it does; or which only a run puts together. They stay in the packed scripts as they are,
// and the workspaces that have such data come along whole.
#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "platform/com/array.h"
#include "platform/gp/scripting.h"
#include "src/consolidation/session.h"

namespace qiro::consolidation {

class OpenNames {
 public:
  // Of a script that runs, by what was found in it, and of the modules that it imports.
  OpenNames(const Session& session, IArray* findings);

  bool has(const String& name) const { return names_.contains(name.str()); }
  bool areIn(const String& workspace) const { return workspaces_.contains(workspace.str()); }
  // Whether tools make data in the workspace under such names, or under names of their own.
  bool areMade() const { return areMade_; }

 private:
  struct Script {
    std::vector<String> workspaces;
    std::set<std::wstring> names;      // of which the script itself tells the workspace
    std::set<std::wstring> openNames;  // the others
    bool readsAnything = false;        // by names that nobody knows, in whatever workspace is set then
  };
  void read(const Session& session, IArray* findings);
  void readName(const Session& session, IScriptFinding& finding, Script& script);
  void open(const Session& session, const std::wstring& name, const Script* settled);

  std::vector<Script> scripts_;
  std::set<std::wstring> names_, workspaces_, modules_;
  bool areMade_ = false;
  std::map<std::wstring, bool> madeByScript_;  // by what the script says for a name
};

}  // namespace qiro::consolidation
