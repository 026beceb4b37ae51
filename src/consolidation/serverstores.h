// The folders and databases that a server has registered, while a toolbox is pointed at them.
#pragma once

#include <map>
#include <set>
#include <string>

#include "platform/com/array.h"
#include "platform/text/bstring.h"
#include "platform/text/string.h"
#include "qiro/server/swizzlehelper.h"

namespace qiro::consolidation {

struct ServerStores {
  bool swizzling = false;                          // paths are rewritten, and nothing is copied
  SwizzleHelper* helper = nullptr;                 // the caller's
  ComPtr<IArray> folders, databases;               // of IDiscoveryDataSpaceItem
  String hostName;                                 // who registered the folders that count
  String toolboxFolder;                            // where relative paths begin; empty for none
  std::map<std::wstring, String> connectionFiles;  // what the server has in place of each one that was met
  std::set<std::wstring> withSameNames;            // of these, where tables are called as at the publisher's
};

}  // namespace qiro::consolidation
