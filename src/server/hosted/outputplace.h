// Where an output lies in the organisation's database: "/data/managed.pld/roads".
//
//   const OutputPlace place(layer.catalogPath);
//   if (place.isCalled(L"public.roads") == Match::yes) … a service that shows that table shows the output …
//
// The path's whole inner part names the table, as the workspace reads it: "north/roads" is never "roads".
#pragma once

#include "platform/geodatabase/place.h"
#include "platform/geodatabase/table.h"

namespace qiro {

enum class Match { no, maybe, yes };

class OutputPlace {
 public:
  explicit OutputPlace(const wchar_t* catalogPath);
  explicit operator bool() const { return !!place_; }  // false for paths that lead elsewhere

  const String& connectionFile() const { return connectionFile_; }
  ComPtr<IWorkspace> openWorkspace() const;  // throws, as the next one does
  ComPtr<ITable> openTable() const;
  // Whether the request at hand has made the table. Scripts may name any other one as their output.
  bool isOfRequest() const;
  void leaveToService() const;  // from now on it is none of the request's

  // Whether this is the table that a server names. Without its schema a name means what it means in this
  // connection; another table that is called so elsewhere is no proof of anything.
  Match isCalled(const std::wstring& name) const;

 private:
  Place place_;
  String connectionFile_;
};

}  // namespace qiro
