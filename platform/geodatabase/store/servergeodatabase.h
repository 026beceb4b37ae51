// Opens a geodatabase on a PostgreSQL server with PostGIS as the store of a workspace.
//
//   ServerLogin login;
//   login.path = L"/data/city.pld";
//   login.host = "db.example.org", login.database = "city", login.user = "anna";
//   const OpenedServer server = openServerGeodatabase(login);
//   … openWorkspace(key, [&] { return server.store; });
//
// The client of servers stands behind a shared library of its own, which is loaded with the first of them.
//
// What is left empty is libpq's to find: in its environment, its service and password files, the system's
// user. A server that is not there and a login that it refuses are failures that name it, within the
// time-out.
#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

struct ServerLogin {
  std::wstring path;  // what callers call the workspace: its connection file
  CLSID factory{};    // the factory that the workspace answers
  std::string host;   // a name, an address, or the folder of a socket
  std::string port;
  std::string database;
  std::string user;
  std::string password;
  // Further settings by libpq's names: {"sslmode", "verify-full"}, {"sslrootcert", …}.
  std::vector<std::pair<std::string, std::string>> settings;
  ComPtr<IPropertySet> connection;   // all of this as it was given; ServerInfo hands it on
  std::chrono::seconds timeout{30};  // to connect, and to wait for the locks of others
};

struct OpenedServer {
  std::shared_ptr<WorkspaceStore> store;
  std::wstring database, user;  // as the server knows them
};

OpenedServer openServerGeodatabase(const ServerLogin& login);

// What that library exports, by name.
using OpenServerStore = std::shared_ptr<WorkspaceStore> (*)(const ServerLogin& login);
inline constexpr const char* kOpenServerStore = "qiroOpenServerStore";

}  // namespace qiro::store
