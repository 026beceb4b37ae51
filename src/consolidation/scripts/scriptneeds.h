// What a script needs of the files around it, as the reader of scripts tells it (platform/gp/carriedscripts.h says what
// each list means).
//
//   const auto needs = needsOf(run, home, L"/tools/count.py", nullptr);
//   for (const auto& said : needs->paths) … said.path, said.line …
#pragma once

#include <map>
#include <memory>
#include <set>
#include <vector>

#include "platform/json/json.h"
#include "platform/text/string.h"

namespace qiro::consolidation {

struct PackageRun;

struct ScriptNeeds {
  struct Line {
    String script;
    std::int32_t line = 0;
  };
  struct Named : Line {
    String path;
  };
  struct Said : Named {
    bool isOwn = false;
  };
  struct Opened : Named {
    bool hasHome = false;
  };
  struct Unread : Line {
    String reason;
  };

  String root;
  std::vector<String> scripts, files, geodatabases, toolboxes, unsure, tools, whole, folders, writers,
      withCode;
  std::set<std::wstring> silent;

  // For names of data in the geodatabases.
  std::set<std::wstring> words;
  std::vector<std::wstring> patterns;
  std::int32_t pieces = 0;

  std::vector<Said> paths;
  std::vector<Opened> opened;
  std::vector<Unread> unread;
  std::vector<Line> secrets;
  std::vector<Named> lost, inHomes;

  // By the paths that scripts say, whether the data there stays with the server.
  std::map<std::wstring, bool> stays;
};

ScriptNeeds needsIn(IJSONObject& program);

// Of a script of the toolbox in the folder `home`; `text`: of one that its toolbox keeps, else null. Read once for a
// package.
std::shared_ptr<const ScriptNeeds> needsOf(PackageRun& run, const String& home, const String& path,
                                           const wchar_t* text);

}  // namespace qiro::consolidation
