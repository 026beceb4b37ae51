// A service works for several clients at once, each on a thread of its own, and goes on with their jobs beside them.
#include <atomic>
#include <filesystem>
#include <functional>
#include <thread>

#include "platform/carto/map.h"
#include "platform/carto/publish.h"
#include "platform/gp/messages.h"
#include "platform/gp/tooledit.h"
#include "platform/os/process.h"
#include "platform/server/environment.h"
#include "platform/server/serveradmin.h"
#include "qiro/server/datastoreutil.h"
#include "qiro/server/drawing.h"
#include "qiro/server/layerfiles.h"
#include "qiro/server/publishing.h"
#include "qiro/server/storedresults.h"
#include "tests/server/service.h"
#include "tests/server/towntools.h"
#include "tests/support/await.h"
#include "tests/support/loopbackserver.h"

namespace qiro::test {
namespace {

constexpr int kClients = 4;

class ClientsAtOnce : public ServiceTest {
 protected:
  void TearDown() override {
    // Grow::mayEnd is static and outlives the test; left in place, it would also hold for the jobs
    // of later tests.
    Grow::mayEnd = {};
    ServiceTest::TearDown();
  }
  // Runs serve once in each thread and returns when all have ended, so serve may be captured by
  // reference. The client's number is captured by value, because the loop goes on changing it.
  // Whatever serve itself captures is used by four threads at once.
  static void forEach(const std::function<void(int client)>& serve) {
    std::vector<std::thread> clients;
    for (int client = 0; client < kClients; ++client)
      clients.emplace_back([&serve, client] {
        // Each thread opens a request of its own, as the scope belongs to the thread that serves
        // the client.
        const ServerRequestScope request({});
        serve(client);
      });
    for (std::thread& client : clients) client.join();
  }
  // Opens the toolbox file anew at each call, so it sees what was stored last. The file has to be
  // there already: toolboxWith comes first in the tests that use this.
  ComPtr<IGPTool> open(const wchar_t* name) const {
    ComPtr<IUnknown> toolbox;
    ComPtr<IGPTool> tool;
    EXPECT_OK(create<IGPUtilitiesData>(CLSID_GPUtilities)
                  ->OpenToolbox(folder.file(L"Garden.tbx").c_str(), toolbox.out()));
    EXPECT_OK(query<IGPToolbox>(toolbox)->OpenTool(name, tool.out()));
    return tool;
  }
  static ComPtr<IMdProcess> callOf(const ComPtr<IGPTool>& tool, const std::wstring& number) {
    const auto call = create<IMdProcess>(CLSID_MdProcess);
    EXPECT_OK(call->putref_Tool(tool.get()));
    EXPECT_OK(call->PutValue(L"number", valueOf(L"GPDouble", number.c_str()).get()));
    return call;
  }
  // Comes back while the job may still be running: the first test lets its job end only after this
  // has returned.
  static ComPtr<IGeoProcessorResult> begin(const ComPtr<IMdProcess>& call) {
    ComPtr<IGeoProcessorResult> job;
    EXPECT_OK(create<IGeoProcessorImpl>(CLSID_GeoProcessor)
                  ->Run(call.get(), nullptr, nullptr, VARIANT_TRUE, job.out()));
    return job;
  }
  static std::string wordsOf(IGeoProcessorResult& job) {
    ComPtr<IGPMessages> messages;
    BString words;
    job.get_Messages(messages.out()), query<IGPMessage>(messages)->get_Description(words.out());
    return narrow(words.view());
  }
  static std::string valueIn(IMdProcess& call, const wchar_t* name) {
    ComPtr<IGPValue> value;
    EXPECT_OK(call.GetValue(name, value.out()));
    return narrow(textOf(value).view());
  }
  // A job with another status than S_OK does not count as ended here, so a failed one makes the
  // waiting test fail, and that prints the job's messages.
  static bool hasEnded(IGeoProcessorResult& job) {
    std::int32_t status = 0;
    return job.get_Status(&status), status == S_OK;
  }
};

TEST_F(ClientsAtOnce, ChangeACallAndItsToolWhileTheJobGoesOn) {
  toolboxWith(folder.path().wstring(), L"Garden", L"Raise");
  std::promise<void> end;
  // Set before the job begins, so that Grow finds something to wait for. It is shared because more
  // than one job may wait for the same future.
  Grow::mayEnd = end.get_future().share();
  const auto tool = open(L"Raise");
  const auto call = callOf(tool, L"1");
  const auto job = begin(call);
  // The job is held back while its tool is renamed and its number goes from 1 to 5. Neither change
  // may reach it, as it works with what the call held when it began.
  EXPECT_OK(tool->put_DisplayName(L"Lower"));
  EXPECT_OK(call->PutValue(L"number", valueOf(L"GPDouble", L"5").get()));
  end.set_value();
  ASSERT_TRUE(comesTrue([&] { return hasEnded(*job); })) << wordsOf(*job);
  Variant made;
  EXPECT_OK(job->get_ReturnValue(made.out()));
  // 1 raised gives 2; a job that had seen the later 5 would answer something else. Its messages
  // still speak of Raise and not of Lower.
  EXPECT_EQ(made.text(), L"2");
  EXPECT_NE(wordsOf(*job).find("Raise succeeded"), std::string::npos) << wordsOf(*job);
  // The call keeps the 5 that was put in meanwhile and yet receives the job's output, 2, so
  // handing back results must not overwrite the inputs.
  EXPECT_EQ(valueIn(*call, L"number") + " " + valueIn(*call, L"larger"), "5 2");
}

// Their publisher stores the tools anew meanwhile, and the same threads open them again.
TEST_F(ClientsAtOnce, WatchTheirJobs) {
  {
    // The block lets go of the toolbox, the tool and the model before the threads open the file
    // for themselves.
    const auto toolbox = toolboxWith(folder.path().wstring(), L"Garden", L"Raise");
    ComPtr<IGPTool> tool;
    ComPtr<IToolModel> steps;
    ASSERT_OK(toolbox->CreateTool(qiroGPToolKindModel, L"Steps", L"", L"", L"", nullptr, tool.out()));
    ASSERT_OK(query<IGPToolParameters>(tool)->putref_Parameters(
        arrayOf<IGPParameter>({parameterOf(L"number", L"GPDouble", nullptr)}).get()));
    ASSERT_OK(query<IGPModelTool>(tool)->get_Model(steps.out()));
    // Three steps, each a call of Raise with 1. No future is set in this test, so nothing holds
    // them back.
    for (int i = 0; i < 3; ++i)
      ASSERT_OK(query<IToolModelEdit>(steps)->AddProcess(callOf(open(L"Raise"), L"1").get()));
    // The changed model goes back into the tool first; Store then writes the tool into the toolbox
    // that the threads will open.
    ASSERT_OK(query<IGPModelTool>(tool)->putref_Model(steps.get()));
    ASSERT_OK(tool->Store());
  }
  std::atomic<bool> haveGone = false;
  // Stores the same tool again and again under a new name, pausing 5 ms, until the clients are
  // done. Between starting and joining this thread only EXPECT is used: an ASSERT would leave the
  // function with the thread still running, and its destructor would end the program.
  std::thread publisher([&] {
    for (int time = 0; !haveGone; ++time) {
      const auto tool = open(L"Steps");
      tool->put_DisplayName((L"Steps as they were stored for the time " + std::to_wstring(time)).c_str());
      EXPECT_OK(tool->Store());
      Sleep(5);
    }
  });
  forEach([&](int client) {
    std::vector<ComPtr<IGeoProcessorResult>> jobs;
    // Four clients with 30 jobs each make 120. The pause of 3 ms spreads the opening of the tool
    // over many of the publisher's writes.
    for (int i = 0; i < 30; ++i) {
      jobs.push_back(begin(callOf(open(L"Steps"), std::to_wstring(client))));
      Sleep(3);
    }
    // Reads the answer and each parameter while the job may be setting them. What is read is
    // dropped, as reading at the same time is the point; whether the job has ended is asked last.
    const auto watch = [](IGeoProcessorResult& job) {
      ComPtr<IArray> parameters;
      Variant made;
      job.get_ReturnValue(made.out()), job.get_Parameters(parameters.out());
      for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
        ComPtr<IGPValue> value;
        parameter->get_Value(value.out()), textOf(value);
      }
      return hasEnded(job);
    };
    for (const auto& job : jobs) EXPECT_TRUE(comesTrue([&] { return watch(*job); })) << wordsOf(*job);
  });
  // Set only when forEach has joined the clients, so that the publisher writes for as long as any
  // of them works.
  haveGone = true;
  publisher.join();
}

// A host may have a new thread for each of them.
TEST_F(ClientsAtOnce, HaveNoSettingsOfEarlierOnes) {
  std::string found;
  // Each thread is joined before the next one starts, so found needs no lock, and bob comes after
  // ada has set her workspace.
  for (const wchar_t* const client : {L"ada", L"bob"})
    std::thread([&] {
      ComPtr<IGeoProcessorImpl> own;
      Variant place;
      create<IGeoprocessorFactory>(CLSID_SharedGeoProcessor)->GetGeoprocessor(own.out());
      EXPECT_OK(query<IGeoProcessor>(own)->GetEnvironment(L"workspace", place.out()));
      found += narrow(place.text().view());
      // Set after reading. If settings were kept beyond their thread, bob would find ada's folder
      // here, and found would not stay empty.
      EXPECT_OK(
          query<IGeoProcessor>(own)->SetEnvironment(L"workspace", Variant(folder.file(client).c_str())));
    }).join();
  EXPECT_EQ(found, "");
}

// The layers of its map, its stored results, and the connection to the server with its data stores.
TEST_F(ClientsAtOnce, ShareWhatTheServiceHas) {
  LoopbackServer server;
  const std::string place = "/gis/rest/admin/data/items parentPath=%2F";
  const std::string own = folder.path().string();
  // Says that the test's own folder is known to the server as /srv. A path in that folder
  // therefore becomes one below /srv: city.gdb has to turn into /srv/city.gdb.
  server.answer(place + "fileShares&f=json",
                {.body = R"({"items": [{"path": "/fileShares/x", "clientPath": ")" + own +
                         R"(", "info": {"path": "/srv", "dataStoreConnectionType": "replicated"}}]})"});
  // Made once and used by all threads, like the layer and the stored result further down; only the
  // files that a client writes are its own.
  const auto admin =
      makeServerAdmin(server.url(L"/gis"), create<IMessageConnection>(CLSID_MessageConnection));
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  const auto renderer = create<ISimpleRenderer>(CLSID_SimpleRenderer);
  renderer->put_Symbol(query<ISymbol>(create<IUnknown>(CLSID_SimpleMarkerSymbol)).get());
  ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(createPoints(L"points", 9)).get()));
  ASSERT_OK(query<IGeoFeatureLayer>(layer)->putref_Renderer(query<IFeatureRenderer>(renderer).get()));
  const auto shown = query<ILayer>(layer);
  ASSERT_OK(shown->put_Name(L"Points"));
  toolboxWith(folder.path().wstring(), L"Garden", L"Raise");
  const std::wstring stored = folder.file(L"run.rlt");
  // Packs the toolbox together with one layer and no tables. Unpacking has to give one process and
  // one layer, the 2 that each round expects.
  ASSERT_OK(GeoprocessingUtil::RePackLayersTablesGeoprocessingResult(
      stored.c_str(), folder.file(L"Garden.tbx").c_str(), arrayOf<ILayer>({shown}).get(),
      create<IArray>(CLSID_Array).get()));
  forEach([&](int client) {
    // The client's number is part of each file name, so no two threads write the same file.
    const std::wstring target = folder.file(L"client/" + std::to_wstring(client));
    for (int time = 0; time < 3; ++time) {
      ComPtr<IJSONObject> drawing;
      ComPtr<IGPValue> file;
      ComPtr<IStringArray> packed;
      ComPtr<IArray> processes, layers, tables;
      BString path;
      EXPECT_OK(GPServerUtil::GetLayerDrawingInfo(layer.get(), drawing.out()));
      EXPECT_OK(GPServerUtil::LayerToKML(shown.get(), nullptr, (target + L".kmz").c_str(), file.out()));
      EXPECT_OK(create<ILayerPackager>(CLSID_LayerPackager)
                    ->Package(arrayOf<ILayer>({shown}).get(), (target + L".lpk").c_str(), nullptr, nullptr));
      EXPECT_OK(GeoprocessingUtil::UnpackPackage((target + L".lpk").c_str(), packed.out()));
      EXPECT_OK(packed->get_Element(0, path.out()));
      // Removes the folder two levels above the first unpacked file, so that the rounds leave
      // nothing behind and the next one unpacks anew.
      std::filesystem::remove_all(toSystemPath(path.view()).parent_path().parent_path());
      EXPECT_OK(GeoprocessingUtil::UnpackGeoprocessingResult(stored.c_str(), processes.out(), layers.out(),
                                                             tables.out()));
      EXPECT_EQ(countOf(processes.get()) + countOf(layers.get()), 2);
      EXPECT_OK(DataStoreUtil::SwizzlePath(folder.file(L"city.gdb").c_str(), admin.get(), path.out()));
      EXPECT_EQ(path, L"/srv/city.gdb");
      // The next round writes under the same names and should find nothing there.
      for (const wchar_t* const ending : {L".kmz", L".lpk"}) DeleteFileW(target + ending);
    }
  });
}

}  // namespace
}  // namespace qiro::test
