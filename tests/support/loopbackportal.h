// A portal with the server that hosts its layers, and a stranger's server beside it. The program of this
// name has it all; its services take their rows from a database of the tests' PostgreSQL, through psql.
//
//   LoopbackPortal portal(database);
//   portal.tell("services", R"([{"name": "Places", "layers": [{"id": 0, "name": "places", "table": "places"}]}])");
//   const ServerRequestScope scope(portal.request());    // as if its hosting server ran this thread
//   … ask portal.server(L"/Places/FeatureServer/0") …
#pragma once

#include "platform/json/json.h"
#include "platform/server/environment.h"
#include "tests/support/loopbackserver.h"
#include "tests/support/serverdatabase.h"

namespace qiro::test {

class LoopbackPortal : public LoopbackProgram {
 public:
  explicit LoopbackPortal(const ServerDatabase& database);

  // A member of what the program reads: "services", "dataItems", "fault", …
  void tell(const std::string& name, const std::string& json);
  // The request with this number, counted from now, goes wrong: "cut", "error", "nothing" or "page".
  void failAt(int request, const std::string& how, bool afterItActed);

  std::wstring portal() const { return root("127.0.0.2"); }
  std::wstring server(const std::wstring& service) const { return root("127.0.0.3") + services(service); }
  std::wstring stranger(const std::wstring& service) const { return root("127.0.0.4") + services(service); }

  // Ada's request to the hosting server. Her organisation may be empty.
  ServerRequest request(const std::wstring& organisation = L"org1") const;
  // "services", and the number of "requests"; null before the first one was answered.
  ComPtr<IJSONObject> state() const;

 private:
  std::wstring root(const char* host) const;
  static std::wstring services(const std::wstring& service) { return L"/server/rest/services" + service; }

  std::map<std::string, std::string> told_;
  ComPtr<IJSONObject> ports_;
  int faults_ = 0;
};

}  // namespace qiro::test
