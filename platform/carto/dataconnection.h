// Data as definitions of map services describe it: by texts that a person can read.
//
//   const DataConnection roads{L"DATABASE=/data/town.gdb", L"roads", L"File Geodatabase"};
//   if (nameOfConnection(roads, name.out()) == S_OK) …
#pragma once

#include "platform/geodatabase/name.h"
#include "platform/text/string.h"

namespace qiro {

struct DataConnection {
  String workspace;  // "DATABASE=" and a path, or what leads to a server; never a password in the clear
  String dataset;    // by its name there
  String kind;       // of the workspace; empty for data that no text describes
  String featureDataset = {};  // that it lies in; empty for none

  friend bool operator==(const DataConnection&, const DataConnection&) = default;
};

// What describes a dataset. Nothing is opened.
DataConnection connectionTo(IName* name);

// The way back. S_FALSE for a kind of workspace that nobody knows, a failure when there is no such data; the
// name stays as it was then. A dataset in a feature dataset is also found without that.
HRESULT nameOfConnection(const DataConnection& connection, IName** name);

}  // namespace qiro
