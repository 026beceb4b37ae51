// Connection files that go along, so that a package still reaches data on a server (".pld") and its services
// (".vqc"). Each is copied once into the release folder, under a name of its own. Copies hold no password:
// whoever opens the package logs in as himself.
#pragma once

#include <map>
#include <set>
#include <string>

#include "platform/geodatabase/workspace.h"
#include "platform/text/string.h"

namespace qiro::consolidation {

class ConnectionFiles {
 public:
  // The copy of the file at the beginning of a catalog path, which may go on behind it. A file that is
  // gone is written anew from the connection of `workspace`, if that is given. Throws when there can be no
  // copy.
  String copyOf(const String& path, const String& releaseFolder, IWorkspace* workspace = nullptr);
  // The whole path in the package: that of the copy, with what stands behind it.
  String pathInPackage(const String& path, const String& releaseFolder, IWorkspace* workspace = nullptr);
  // For who keeps a connection without such a file: its password stays here, too.
  void tellOfLogin(IWorkspace& workspace);

 private:
  std::map<std::wstring, String> copies_;  // by the file that was copied
  std::set<std::wstring> told_;            // servers where people have to log in
};

// Copies a connection file, to a database or to a server of services, without its password.
void copyConnectionFile(const String& from, const String& to);

// Where a path's connection file ends; 0 for a path without one.
std::size_t endOfConnectionFile(const String& path);
// Whether there is one: what lies behind it may be there, also when its server does not answer now.
bool hasConnectionFile(const String& path);

}  // namespace qiro::consolidation
