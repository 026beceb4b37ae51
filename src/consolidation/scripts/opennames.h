// Names of data without a folder that have to stay in packed scripts as they are:
// - Only a run can tell the workspace, as a script sets several, or one that imports it does; or a run puts
//   the name together. Then the workspaces that have such data come along whole.
// - The script compares the name with others, or tells it. Then its data keeps its name in the package.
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
  OpenNames(Session& session, IArray* findings);

  bool has(const String& name) const { return names_.contains(name.str()); }
  // Whether the script needs all that a workspace has.
  bool areIn(const String& workspace) const { return workspaces_.contains(workspace.str()); }
  // Whether any of these names or workspaces is such a one.
  bool areOpen(const std::set<std::wstring>& texts) const;
  // Whether tools make data in the workspace under such names, or under names of their own.
  bool areMade() const { return areMade_; }
  // Whether the script makes what this expression stands for before it reads it.
  bool isMade(const BString& expression) const {
    const auto known = madeByScript_.find(std::wstring(expression.view()));
    return known != madeByScript_.end() && known->second;
  }
  // Those that the script says as words, by the workspaces that have their data.
  const std::map<std::wstring, std::set<std::wstring>>& words() const { return words_; }

 private:
  struct Script {
    std::vector<String> workspaces;
    std::set<std::wstring> names;      // of which the script itself tells the workspace
    std::set<std::wstring> openNames;  // the others
    std::map<std::wstring, std::set<std::wstring>> words;
    bool readsAnything = false;  // by names that nobody knows, in whatever workspace is set then
  };
  void read(IArray* findings);
  void readName(IScriptFinding& finding, Script& script);
  bool isRead(IScriptFinding& finding);
  void open(const std::wstring& name, const Script* settled);
  void keep(const Script& script, bool isModule);
  bool holdsData(const String& workspace, const String& name) const;

  Session& session_;
  std::vector<Script> scripts_;  // the one that runs is the last
  std::set<std::wstring> names_, workspaces_, modules_;
  std::map<std::wstring, std::set<std::wstring>> words_;
  std::map<std::wstring, bool> madeByScript_;  // by what the script says for a name
  bool areMade_ = false;
};

}  // namespace qiro::consolidation
