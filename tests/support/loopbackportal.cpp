/*
 * Steers a portal program through a JSON file in its folder and builds requests as its hosting
 * server would get them. tell keeps what it was told by name and writes the whole file again;
 * failAt goes through it, too. The constructor tells how to reach the database before it starts
 * the program, which answers with the ports that root needs for its addresses.
 */
#include "tests/support/loopbackportal.h"

#include <fstream>
#include <sstream>

#include "platform/com/createinstance.h"
#include "platform/os/utf8.h"
#include "platform/server/serverconnection.h"
#include "platform/text/variantvalue.h"

namespace qiro::test {

LoopbackPortal::LoopbackPortal(const ServerDatabase& database) {
  const std::string way = database.forGdal().substr(3);  // without its "PG:"
  tell("psql", "[\"psql\", \"" + way + "\"]");
  ports_ = parseJson(start("loopbackportal.py", ""));
}

// The json goes into the file as it stands, so it has to be valid by itself. A name that is told
// again replaces its old value.
void LoopbackPortal::tell(const std::string& name, const std::string& json) {
  told_[name] = json;
  std::string all;
  for (const auto& [each, value] : told_) all += (all.empty() ? "\"" : ",\"") + each + "\":" + value;
  put("portal.json", "{" + all + "}");
}

void LoopbackPortal::failAt(int request, const std::string& how, bool afterItActed) {
  std::ostringstream fault;
  // The id grows with each call, so asking twice for the same fault still changes the file.
  fault << "{\"id\":" << ++faults_ << ",\"at\":" << request << ",\"how\":\"" << how
        << "\",\"after\":" << (afterItActed ? "true" : "false") << "}";
  tell("fault", fault.str());
}

std::wstring LoopbackPortal::root(const char* host) const {
  const std::wstring name = fromUtf8(host);
  return L"http://" + name + L":" + textIn(ports_.get(), name.c_str());
}

ServerRequest LoopbackPortal::request(const std::wstring& organisation) const {
  const std::wstring own = root("127.0.0.3") + L"/server";
  const auto login = create<IPropertySet>(CLSID_PropertySet);
  login->SetProperty(L"url", Variant(own.c_str()));
  login->SetProperty(L"externaltoken", Variant(L"own-token"));
  const auto connection = create<IServerConnectionName>(CLSID_ServerConnectionName);
  connection->putref_ConnectionProperties(login.get());

  ServerRequest request;
  request.context = query<IName>(connection);
  request.properties = create<IPropertySet>(CLSID_PropertySet);
  request.properties->SetProperty(L"AdminUrl", Variant(own.c_str()));
  request.properties->SetProperty(L"PortalUrl", Variant(portal().c_str()));
  request.properties->SetProperty(L"IsHostingServer", Variant(true));
  request.token = L"user-token", request.user = L"ada", request.organisation = organisation;
  return request;
}

ComPtr<IJSONObject> LoopbackPortal::state() const {
  std::ifstream file(folder() / "state.json");
  if (!file) return nullptr;
  std::ostringstream text;
  text << file.rdbuf();
  return parseJson(text.str());
}

}  // namespace qiro::test
