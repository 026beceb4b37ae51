// As whom a portal is asked while a service works for somebody: as him, whichever thread does it.
#include <cstdlib>
#include <future>
#include <thread>

#include "framework/scripting/scripthost.h"
#include "platform/gp/scriptobject.h"
#include "platform/server/environment.h"
#include "platform/server/messageconnection.h"
#include "platform/server/portalhelper.h"
#include "qiro/support/latebound.h"
#include "tests/server/service.h"
#include "tests/support/loopbackserver.h"

namespace qiro::test {
namespace {

// Finds out whose login reaches a portal when a tool or script runs for a requester. A loopback
// server plays the portal, the tool Ask sends it one request from Execute, and the factory Askers
// lets the geoprocessor find that tool by name. The host is signed in with a token of its own, so
// taking the wrong login shows in the Authorization header. The tests open a ServerRequestScope on
// their own thread and let the asking happen on another.
constexpr HRESULT kStillRunning = static_cast<HRESULT>(0x8000000A);
constexpr CLSID kAskers = "{D1F3A0C4-6B7E-4C52-9E1A-2F0B8C7D5A31}"_guid;

class Ask final : public Object<GPFunctionBase> {
 public:
  Ask() : Object(L"Ask", kAskers) {}
  HRESULT get_ParameterInfo(IArray** out) override { return create<IArray>(CLSID_Array).copyTo(out); }
  HRESULT Execute(IArray*, ITrackCancel*, IGPEnvironmentManager*, IGPMessages*) override {
    ComPtr<IJSONObject> item;
    // A default shared_future has no state and must not be waited on, so the tool waits just where
    // a test has set a gate.
    if (mayBegin.valid()) mayBegin.wait();
    // The item is dropped. What counts is the login the request carried, and a refusal becomes the
    // result of the tool.
    return PortalHelper::GetItem(L"a1", item.out());
  }
  // Static because the factory makes the tool, so a test has no instance to hand the gate to.
  static inline std::shared_future<void> mayBegin;
};

class Askers final : public Object<IGPFunctionFactory> {
 public:
  HRESULT get_CLSID(CLSID* classId) override { return *classId = kAskers, S_OK; }
  HRESULT get_Name(BSTR* name) override { return answerText(L"Askers", name); }
  HRESULT get_Alias(BSTR* alias) override { return answerText(L"askers", alias); }
  HRESULT GetFunction(const wchar_t* name, IGPFunction** function) override {
    *function = nullptr;
    // A nonzero comparison means another name. That is answered with S_FALSE and the null set
    // above, not with an error.
    return String(name).CompareNoCase(L"Ask") ? S_FALSE : ComPtr<IGPFunction>(make<Ask>()).copyTo(function);
  }
  HRESULT GetFunctionName(const wchar_t* name, IGPName** functionName) override {
    const auto made = create<IGPName>(CLSID_GPFunctionName);
    // The name refers back to this factory, through which the function can be made later.
    made->put_Name(name), made->putref_Factory(this);
    return made.copyTo(functionName);
  }
  HRESULT GetFunctionNames(IArray** names) override {
    ComPtr<IGPName> name;
    GetFunctionName(L"Ask", name.out());
    return arrayOf<IGPName>({name}).copyTo(names);
  }
};
// Registers the factory while the program starts, under the category of function factories, so it
// is known before a test looks for the tool.
const ClassRegistration registration =
    registerClass<Askers>(kAskers, L"test.Askers", {CATID_GPFunctionFactories});

class Requesters : public ServiceTest {
 protected:
  // The base comes first. The host's sign-in uses a token that no test expects to see at the
  // portal.
  void SetUp() override {
    ServiceTest::SetUp();
    portal.answer("/portal/items/a1", {.body = R"({"title": "Roads"})"});
    ASSERT_OK(signIn->SignIn(portal.url(L"/portal").c_str(), L"of-the-host", nullptr));
  }
  // Clears the gate as well, or the tool of a later test would wait on a future of this one.
  void TearDown() override {
    signIn->SignOut(), Ask::mayBegin = {};
    ServiceTest::TearDown();
  }
  // What a service knows of its requester: the portal's address and a token, which differs from
  // the host's.
  ServerRequest adas() const {
    ServerRequest request;
    request.properties = create<IPropertySet>(CLSID_PropertySet);
    request.properties->SetProperty(L"PortalUrl", Variant(portal.url(L"/portal").c_str()));
    request.token = L"of-ada";
    return request;
  }
  // With async true the result comes back while the tool may still be running, so the caller has
  // to wait for its status.
  ComPtr<IGeoProcessorResult> start(const wchar_t* name, VARIANT_BOOL async) {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    ComPtr<IGPTool> tool;
    ComPtr<IGeoProcessorResult> result;
    EXPECT_OK(geoprocessor->FindTool(name, tool.out()));
    EXPECT_OK(process->putref_Tool(tool.get()));
    EXPECT_OK(geoprocessor->Run(process.get(), nullptr, nullptr, async, result.out())) << pendingError();
    return result;
  }
  // Answers "none" if nothing was asked. A request without an Authorization header makes at()
  // throw, which fails the test too.
  std::string loginOfLast() const {
    const auto requests = portal.requests();
    return requests.empty() ? "none" : requests.back().headers.at("Authorization");
  }

  LoopbackServer portal;
  ComPtr<IPortalConnection> signIn = create<IPortalConnection>(CLSID_PortalConnection);
};

TEST_F(Requesters, AreThoseOfARunThatGoesOnWithoutThem) {
  std::promise<void> ended;
  // Set before the run starts, because the tool reads it on another thread.
  Ask::mayBegin = ended.get_future().share();
  ComPtr<IGeoProcessorResult> result;
  {
    // The scope closes before the gate opens, so the tool asks when the requester's scope is
    // already gone. The login must have been taken along when the run began.
    const ServerRequestScope scope(adas());
    result = start(L"Ask_askers", VARIANT_TRUE);
  }
  ended.set_value();
  // Sleeps before it asks for the status, and ends on any other status, failure included.
  for (HRESULT status = kStillRunning; status == kStillRunning; result->get_Status(&status))
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  EXPECT_EQ(loginOfLast(), "Bearer of-ada");
}

// The host does a script's work on threads of its own.
TEST_F(Requesters, AreThoseOfAPublishedScript) {
  const ServerRequestScope scope(adas());
  const std::wstring pipe = folder.file(L"pipe");
  const ScriptServer host(pipe, nullptr, std::make_shared<ScriptToolRun>());
  ::setenv("GP_PIPE_NAME", toUtf8(pipe).c_str(), 1), ::setenv("GP_PROXY_OPS", "TRUE", 1);
  LateBound script(create<IDispatch>(CLSID_GeoprocessorObject));
  Variant answer;
  // The result is kept so that both variables are unset before anything is checked; otherwise
  // later tests in this process would be sent to the pipe.
  const HRESULT asked = script.call(L"Ask_askers", {}, answer);
  ::unsetenv("GP_PIPE_NAME"), ::unsetenv("GP_PROXY_OPS");
  EXPECT_OK(asked) << pendingError();
  EXPECT_EQ(loginOfLast(), "Bearer of-ada");
}

TEST_F(Requesters, AreNeverTheHostItself) {
  const ServerRequestScope scope(adas());
  HRESULT asked = S_OK;
  // A bare thread has no part in the scope of the one that started it. It must be refused and not
  // fall back on the host's login. Joining first makes the result complete when it is read.
  std::thread([&] {
    ComPtr<IJSONObject> item;
    asked = PortalHelper::GetItem(L"a1", item.out());
  }).join();
  EXPECT_EQ(asked, E_LOGIN_REFUSED);
  // The refusal has to come before the portal is asked at all.
  EXPECT_EQ(portal.received(), "");
}

}  // namespace
}  // namespace qiro::test
