// A PostgreSQL server of its own for a benchmark, as the tests have one.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "platform/com/createinstance.h"
#include "platform/com/propertyset.h"
#include "platform/geodatabase/store/servergeodatabase.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {

// Ends the whole program when the command fails. std::exit skips the destructors of local objects
// but runs the exit handlers, and one of these stops the server.
inline void run(const std::string& command) {
  if (std::system((command + " >/dev/null 2>&1").c_str()) != 0)
    std::fprintf(stderr, "failed: %s\n", command.c_str()), std::exit(1);
}

class Server {
 public:
  explicit Server(const std::filesystem::path& folder) : link_(folder / "server") {
    // The handler below captures nothing, so it finds the link through this static text. The text
    // is made before the handler is registered and is therefore destroyed after it has run. It is
    // set before the start, so a start that fails halfway is followed by a stop as well. It holds
    // one link, that of the latest Server.
    started() = link_.string();
    std::atexit([] { stop(started()); });  // a benchmark that fails exits in the middle
    qiro::run(std::string(POSTGRES) + " start " + started());
    // Can be read only after the start. A host that begins with a slash is for psql the directory
    // of the server's socket.
    login_.host = std::filesystem::read_symlink(link_).string();
    login_.database = "benchmark", login_.user = "qiro";
    // Two -c options, because CREATE DATABASE cannot run inside a transaction, and several
    // statements in one -c would share one.
    qiro::run("psql -h " + login_.host + " -U qiro postgres -c 'CREATE DATABASE benchmark TEMPLATE people' " +
              "-c 'ALTER DATABASE benchmark SET search_path = public, gis'");
  }
  ~Server() { stop(link_.string()); }

  ComPtr<IWorkspace> open() const {
    return openWorkspace(L"benchmark", [&] { return store::openServerGeodatabase(login_).store; });
  }
  // The same by a connection file, as tools have it.
  ComPtr<IWorkspace> openByFile(const std::filesystem::path& folder) const {
    const auto login = create<IPropertySet>(CLSID_PropertySet);
    login->SetProperty(L"SERVER", Variant(std::filesystem::path(login_.host).wstring().c_str()));
    login->SetProperty(L"DATABASE", Variant(L"benchmark")), login->SetProperty(L"USER", Variant(L"qiro"));
    const auto factory = create<IWorkspaceFactory>(CLSID_PldWorkspaceFactory);
    ComPtr<IWorkspace> workspace;
    factory->Create(folder.wstring().c_str(), L"benchmark", login.get(), 0, nullptr);
    factory->OpenFromFile((folder / "benchmark.pld").wstring().c_str(), 0, workspace.out());
    return workspace;
  }
  void run(const std::string& sql) const {
    const std::string file = std::filesystem::path(login_.host) / "trial.sql";
    // The SQL goes through a file, so the shell never sees its quotes and dollar signs. The
    // unnamed stream closes at the end of this statement, so the text is complete when psql opens
    // it.
    std::ofstream(file) << sql;
    // Without ON_ERROR_STOP psql would carry on after a failed statement and still report success.
    qiro::run("psql -h " + login_.host + " -U qiro benchmark -v ON_ERROR_STOP=1 -f " + file);
  }
  std::string forGdal() const {
    // The single quotes make it one argument for the shell, in spite of its blanks.
    return "'PG:host=" + login_.host + " dbname=" + login_.database + " user=" + login_.user + "'";
  }

 private:
  // Only reports a failure: it also runs as an exit handler, where std::exit must not be called a
  // second time.
  static void stop(const std::string& link) {
    if (std::system((std::string(POSTGRES) + " stop " + link + " >/dev/null 2>&1").c_str()) != 0)
      std::fprintf(stderr, "failed: stopping %s\n", link.c_str());
  }
  static std::string& started() {
    static std::string link;
    return link;
  }

  std::filesystem::path link_;
  store::ServerLogin login_;
};

}  // namespace qiro
