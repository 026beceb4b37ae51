// A service behind a portal, on one page: a request names a feature layer, a tool copies the features that
// meet a condition, and the address of the new hosted layer comes out.
//
//   hostedlayers SERVER.json < REQUEST.json
//
//   SERVER.json    {"url": "https://example.org/server", "token": …, "isHostingServer": true,
//                   "portal": "https://example.org/portal", "database": "/data/managed.pld"}
//   REQUEST.json   {"layer": {"url": "https://…/FeatureServer/0"}, "where": "landlocked = 1",
//                   "outputName": {"serviceProperties": {"name": "Inland"}},
//                   "token": …, "user": "ada", "organisation": "org1"}
//
// Without "serviceProperties" the features themselves come out. The answer has the login of the new layer in
// it: it is for the one who asked.
#include <unistd.h>

#include <cstdio>
#include <iostream>
#include <iterator>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/scriptobject.h"
#include "platform/gp/servicevalues.h"
#include "platform/os/files.h"
#include "platform/server/environment.h"
#include "platform/server/serverconnection.h"
#include "platform/text/errortext.h"
#include "qiro/server/hostedfeatureoutput.h"
#include "qiro/server/hostedinputlayer.h"
#include "qiro/server/inputlayers.h"
#include "qiro/server/serviceaddresses.h"
#include "qiro/support/latebound.h"

using namespace qiro;
using namespace qiro::HostedGPUtil;

namespace {

// Whose request it is, and the server that works on it.
ServerRequest requestOf(IJSONObject* server, IJSONObject* request) {
  const auto login = create<IPropertySet>(CLSID_PropertySet),
             properties = create<IPropertySet>(CLSID_PropertySet);
  login->SetProperty(L"url", Variant(textIn(server, L"url").c_str()));
  login->SetProperty(L"externaltoken", Variant(textIn(server, L"token").c_str()));
  properties->SetProperty(L"AdminUrl", Variant(textIn(server, L"url").c_str()));
  properties->SetProperty(L"PortalUrl", Variant(textIn(server, L"portal").c_str()));
  properties->SetProperty(L"IsHostingServer", Variant(isTrueIn(server, L"isHostingServer")));
  const auto own = create<IServerConnectionName>(CLSID_ServerConnectionName);
  own->putref_ConnectionProperties(login.get());
  return {query<IName>(own),         properties,
          textIn(request, L"token"), L"",
          textIn(request, L"user"),  textIn(request, L"organisation")};
}

// The layer as tools take it.
ComPtr<IGPRecordSet> openLayer(IJSONObject* layer) {
  LayerType type = UrlLayer;
  ComPtr<IRecordSet> records;
  check(GetLayerType(layer, &type));
  if (type != UrlLayer) throw Failure{E_INVALIDARG, L"This service takes layers by their address."};
  const auto input = make<HostedGPInputLayer>();
  check(input->Initialize(textIn(layer, L"url").c_str(), textIn(layer, L"serviceToken").c_str(),
                          textIn(layer, L"serviceReferer").c_str()));
  check(input->GetRecordSet(nullptr, records.out()));
  VARIANT_BOOL hasShapes = VARIANT_FALSE;
  check(records->get_IsFeatureCollection(&hasShapes));
  if (!hasShapes) throw Failure{E_INVALIDARG, L"The layer has no features that could be copied."};
  auto features = create<IGPRecordSet>(CLSID_GPFeatureRecordSetLayer);
  check(features->putref_RecordSet(records.get()));
  return features;
}

ComPtr<IWorkspace> open(const std::wstring& database) {
  ComPtr<IWorkspace> workspace;
  check(create<IWorkspaceFactory>(CLSID_PldWorkspaceFactory)
            ->OpenFromFile(database.c_str(), 0, workspace.out()));
  return workspace;
}

// Hosts may work on several requests at once: a name has the process in it.
BString newTable(IWorkspace* workspace) {
  BString name;
  check(GetUniqueTableName(workspace, (L"copied_" + std::to_wstring(::getpid())).c_str(), name.out()));
  return name;
}

void drop(IWorkspace* workspace, const BString& name) {
  ComPtr<ITable> table;
  const HRESULT opened = query<IFeatureWorkspace>(workspace)->OpenTable(name, table.out());
  if (FAILED(opened) || FAILED(query<IDataset>(table)->Delete()))
    std::fprintf(stderr, "The table '%s' stays: %s\n", toUtf8(name.view()).c_str(),
                 toUtf8(takeErrorText().view()).c_str());
}

ComPtr<IJSONObject> run(IJSONObject* server, IJSONObject* request) {
  const ServerRequestScope scope(requestOf(server, request));
  const auto layer = openLayer(objectIn(request, L"layer").get());
  const std::wstring database = textIn(server, L"database");
  const ComPtr<IWorkspace> workspace = open(database);
  const BString table = newTable(workspace.get());
  const std::wstring output = database + L"/" + table.c_str();
  LateBound gp(create<IDispatch>(CLSID_GeoprocessorObject));
  Variant ran;
  if (FAILED(gp.call(L"CopyFeatures_sample",
                     {Variant(layer.get()), output.c_str(), textIn(request, L"where").c_str()}, ran)))
    throw Failure{E_FAIL, gp.thrown().str()};
  Variant warnings;  // what the tool had to leave out, say
  if (SUCCEEDED(gp.call(L"GetMessages", {Variant(1)}, warnings)) && !warnings.text().IsEmpty())
    std::fprintf(stderr, "%s\n", toUtf8(warnings.text().view()).c_str());

  const auto metadata = parseJson(R"({"layers": [{"id": 0, "position": 1}]})");
  objectsIn(arrayIn(metadata.get(), L"layers").get())[0]->AddText(L"catalogPath", output.c_str());
  HostedGPFeatureOutput published;
  ComPtr<IJSONObject> answer;
  const auto wishes = objectIn(request, L"outputName");
  check(published.GetFeatureOutputJson(wishes.get(), metadata.get(), L"", answer.out()));
  if (!objectIn(wishes.get(), L"serviceProperties")) drop(workspace.get(), table);  // its rows are inside
  return answer;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) return std::fputs("usage: hostedlayers SERVER.json < REQUEST.json\n", stderr), 2;
  const HRESULT done = answer([&] {
    std::string server;
    if (!readFile(fromUtf8(argv[1]), server)) throw Failure{E_FAIL, L"The server's file cannot be read."};
    const std::string request(std::istreambuf_iterator<char>(std::cin), {});
    std::puts(jsonText(*run(parseJson(server).get(), parseJson(request).get())).c_str());
  });
  if (FAILED(done)) std::fprintf(stderr, "%s\n", toUtf8(takeErrorText().view()).c_str());
  return FAILED(done) ? 1 : 0;
}
