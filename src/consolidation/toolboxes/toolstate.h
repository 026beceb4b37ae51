// What a run remembers of the results and toolboxes that it has packed. What is packed now is in inhand.h.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "platform/com/comptr.h"
#include "platform/com/propertyset.h"
#include "platform/gp/toolbox.h"
#include "platform/json/json.h"
#include "platform/text/string.h"
#include "src/consolidation/toolboxes/knowndata.h"
#include "src/consolidation/toolboxes/scratchplaces.h"

namespace qiro::consolidation {

struct ScriptNeeds;  // scripts/scriptneeds.h

struct ToolState {
  // Tools of users' own, with their toolboxes, and the copies that the package has of them. A tool stands
  // here before what it uses is looked at: tools that run each other are packed once.
  struct PackedToolbox {
    ComPtr<IGPToolbox> source, copy;
  };
  struct PackedTool {
    ComPtr<IGPTool> source, copy;
  };
  std::vector<PackedToolbox> toolboxes;
  // Those that are scripts and just being copied, and where to: they may open themselves, and each other.
  std::map<std::wstring, String> begunToolboxes;
  std::vector<PackedTool> packedTools;
  std::set<String, LessNoCase> strangers;  // tools that stay behind, and were told
  mutable std::set<std::wstring> silent;   // data on servers that do not answer: each call would wait again
  ScratchPlaces outputs;                   // where they all write

  // A layer or table of the map that a tool's value names. However many values do, it has one copy.
  struct MapItem {
    ComPtr<IUnknown> source, copy;
    std::int32_t place = 0;  // in the map; behind all others for one that is not there
  };
  std::vector<MapItem> layers, tables;
  bool knowsNeedsOfMap = false;  // those of its layers (maps/needs.h)
  // Which of them stand for parameters of packed tasks, by the parameters' names; null for none.
  struct TaskLayers {
    ComPtr<IGPTask> task;
    ComPtr<IPropertySet> inputs, outputs;
  };
  std::vector<TaskLayers> taskLayers;

  // Data and files, by the paths that name them.
  std::map<std::wstring, String> data;   // their copies
  KnownData made;                        // where tools write (handedon.h)
  std::set<std::wstring> shown;          // data that came with a result, and that no tool asks for
  std::set<std::wstring> kept;           // those that stay with the server, and are noted
  std::map<std::wstring, bool> holders;  // folders and geodatabases: whether the server has them
  std::map<std::wstring, String> files;  // help and layer files; empty for one that cannot be packed

  // Scripts. What each needs is read once: by the folder of its toolbox, its path and its text.
  std::map<std::tuple<std::wstring, std::wstring, std::wstring>, std::shared_ptr<const ScriptNeeds>> programs;
  std::set<std::wstring> told;                   // warnings about scripts, which several tools may share
  std::map<std::wstring, std::wstring> scripts;  // what each copy was made from
  std::set<std::wstring> scriptFolders;          // that they may write into: they are there also when empty
  std::set<std::wstring> writers;                // those that write beside their data, and what tools hand on

  // What the folders of toolboxes and maps may bring, and the links in others to what they may not.
  std::map<std::pair<std::wstring, std::wstring>, bool> named;
  std::map<std::pair<std::wstring, std::wstring>, std::vector<String>> privateLinks;
  std::set<std::wstring> toldOwners;  // of this machine (mentions.h)
};

}  // namespace qiro::consolidation
