// A script whose work its host does: the answers are those of a script that works alone, and a host that is
// broken gives an error, never a wait.
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "framework/scripting/scripthost.h"
#include "framework/tools/toolboxes.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/scripting.h"
#include "platform/gp/scriptobject.h"
#include "platform/os/files.h"
#include "platform/os/pipe.h"
#include "platform/os/process.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/support/switchdir.h"
#include "tests/scripting/fragiletool.h"
#include "tests/scripting/script.h"
#include "tests/support/await.h"
#include "tests/support/geodatabase.h"
#include "tests/toolbase/fixture.h"

namespace qiro {
namespace {

using test::Script;

// Runs a script object against a host at the other end of a named pipe, and checks that work,
// messages and errors cross it properly. The fixture serves the pipe from a thread and points the
// script to it through two environment variables; other tests use a ScriptServer or a forked
// process as the host. A host serves until the script lets go of its end, so the script's objects
// have to be released before the host is joined or waited for. Most tests use the script as a
// client would, while one speaks the pipe's protocol word by word.
class PipedScript : public test::Geodatabase {
 protected:
  // `serve` gets the host's end of the pipe.
  template <class Serve>
  void start(Serve serve) {
    const std::wstring name = folder.file(L"pipe");
    server.reset();  // the name must be free
    server = std::make_unique<PipeServer>(name);
    // Listening begins before the thread and the script exist, so the script finds the pipe
    // whichever of them runs first.
    ASSERT_TRUE(server->isListening());
    // accept waits on the host's thread; here it would block the test before the script could
    // connect.
    host = std::thread([this, serve] { serve(server->accept()); });
    setenv("GP_PIPE_NAME", toUtf8(name).c_str(), 1);
    setenv("GP_PROXY_OPS", "true", 1);
    script = GpScriptBase::GetGpScriptBase();
  }
  void TearDown() override {
    // Letting go of the script ends the host's serving; joined first, the thread would wait for a
    // script that is still there.
    script.reset();
    // Tests that have joined the thread themselves, or never started one, come through here too.
    if (host.joinable()) host.join();
    unsetenv("GP_PIPE_NAME");
    unsetenv("GP_PROXY_OPS");
    Geodatabase::TearDown();
  }
  std::unique_ptr<PipeServer> server;
  std::thread host;
  ComPtr<GpScriptBase> script;
  // Written by the host's thread, so it may be read only once that thread is joined.
  std::string heard;
};

TEST_F(PipedScript, TheHostDoesTheWork) {
  createPoints(L"points", 3);
  start([this](HANDLE pipe) {
    ScriptHost(pipe, [this](IGPMessage* message) {
      BString text;
      message->get_Description(text.out());
      heard += test::narrow(text.view()) + "|";
    }).serve();
  });
  EXPECT_OK(script->AddWarning(L"careful", 5));
  EXPECT_OK(script->AddMessage(L"on it", 0));

  ComPtr<IGPEnvironment> setting;
  Variant value;
  ASSERT_OK(script->CheckProperty(L"workspace", setting.out()));
  ASSERT_OK(script->PutProperty(setting.get(), Variant(folder.file(L"city.gdb").c_str())));
  // The setting is fetched anew, so the value read below is one that was kept and not just what
  // the object in hand was given.
  ASSERT_OK(script->CheckProperty(L"workspace", setting.out()));
  ASSERT_OK(script->GetProperty(setting.get(), value.out()));
  EXPECT_EQ(value.text(), folder.file(L"city.gdb").c_str());

  Variant data(folder.file(L"city.gdb/points").c_str()), type(L"");
  VARIANT_BOOL exists = VARIANT_FALSE;
  EXPECT_OK(script->Exists(&data, &type, &exists));
  EXPECT_TRUE(exists);

  ComPtr<IGPTool> tool;
  ComPtr<IGeoProcessorResult> result;
  // A number and a text are mixed on purpose: 2 and "40" must both become numbers for the sum to
  // be 42.0.
  std::vector<Variant> arguments{Variant(2), Variant(L"40")};
  ASSERT_OK(script->CheckMethod(L"Add_sums", tool.out()));
  ASSERT_OK(script->InvokeMethodEx(tool.get(), arguments, nullptr, nullptr, false, result.out()));
  result->get_ReturnValue(value.out());
  EXPECT_EQ(value, Variant(42.0));
  // The tool refuses 666. The failure must come back as E_FAIL and the tool's own words through
  // GetMessages.
  arguments = {Variant(666)};
  EXPECT_EQ(script->InvokeMethodEx(tool.get(), arguments, nullptr, nullptr, false, result.out()), E_FAIL);
  BString text;
  script->GetMessages(nullptr, text.out());
  EXPECT_NE(test::narrow(text.view()).find("Not with this number."), std::string::npos);

  EXPECT_OK(script->SetProgressor(L"step", L"Counting", 0, 9, 3));
  // The position -1 lies below the range of 0 to 9 and is accepted all the same.
  EXPECT_OK(script->SetProgressorPosition(-1));
  script.reset();
  host.join();
  // The exact comparison also shows that the message of the failed tool did not pass through the
  // host's callback; only the two that the script added did.
  EXPECT_EQ(heard, "careful|on it|");
}

// Those who read on until the last row say so when they open a cursor.
TEST_F(PipedScript, OlderOnesGetOneRowAtATime) {
  createPoints(L"points", 9);
  const auto path = create<IGPString>(CLSID_GPString);
  path->put_Value(folder.file(L"city.gdb/points").c_str());
  start([](HANDLE pipe) { ScriptHost(pipe, nullptr).serve(); });
  PipeChannel& channel = *script->GetOperationsChannel();
  ComPtr<IGPEnvironmentManager> settings;
  ASSERT_OK(script->GetGeoProcessor()->get_EnvironmentManager(settings.out()));
  // Drops whatever earlier requests left in the channel, so the arguments below start at the first
  // place.
  channel.clear();
  // The host reads the arguments by position: table, condition, coordinate system, two texts and
  // the settings. Even those without a value must be sent, or the later ones would shift.
  ASSERT_OK(channel.add(query<IUnknown>(path).get()));
  ASSERT_OK(channel.add(L"NUM > 3"));
  ASSERT_OK(channel.add(static_cast<IUnknown*>(nullptr)));  // the coordinate system
  for (const wchar_t* const text : {L"", L"NUM"}) ASSERT_OK(channel.add(text));
  ASSERT_OK(channel.add(query<IUnknown>(settings).get()));
  channel.ask(PipeOperation::searchCursor);
  ASSERT_EQ(channel.readStatus(), 1u);
  // The host's number for this cursor, which each later request for a row has to repeat.
  const std::uint32_t cursor = channel.readWord();
  double height = 0;
  // The rest of the answer is read only to get past it. Left in the pipe, these words, the double
  // and the blob would be taken for the status of the first row.
  for (int i = 0; i < 3; ++i) channel.readWord();
  channel.readDouble(height);
  ASSERT_OK(channel.readBlob());
  // The nine points are numbered 0 to 8, so NUM > 3 leaves 4, 5, 6, 7 and 8, one for each round.
  for (int number = 4; number < 9; ++number) {
    std::vector<Variant> row;
    // A request for a row is two words, the operation and the cursor. Its answer is a status and
    // one blob, which holds the values of a single row.
    channel.writeWord(static_cast<std::uint32_t>(PipeOperation::nextRow)), channel.writeWord(cursor);
    ASSERT_EQ(channel.readStatus(), 1u);
    ASSERT_OK(channel.readBlob());
    while (channel.hasMore()) ASSERT_OK(channel.take(row.emplace_back().out()));
    // Exactly one of the four values is the expected number, so neither a skipped row nor a
    // repeated one would pass.
    EXPECT_EQ(std::ranges::count(row, Variant(number)), 1);
    EXPECT_EQ(row.size(), 4u);
  }
}

TEST_F(PipedScript, RowsAndDescriptionsComeFromTheHost) {
  createPoints(L"points", 3);
  const String path = folder.file(L"city.gdb/points");
  start([](HANDLE pipe) { ScriptHost(pipe, nullptr).serve(); });
  {
    Script gp(create<IDispatch>(CLSID_GeoprocessorObject));
    {
      // Each cursor has a block of its own and is gone before the next one opens on the same
      // table.
      Script rows = gp.call(L"UpdateCursor", {path, L"NUM = 1"});
      Script row = rows.call(L"Next");
      row.put(L"NAME", L"changed");
      rows.call(L"UpdateRow", {row.variant()});
    }
    {
      // This removes p0, after the block above has renamed p1 to "changed".
      Script rows = gp.call(L"UpdateCursor", {path, L"NUM = 0"});
      rows.call(L"DeleteRow", {Script(rows.call(L"Next")).variant()});
    }
    {
      Script rows = gp.call(L"InsertCursor", {path});
      Script row = rows.call(L"NewRow");
      Script point(create<IDispatch>(CLSID_GpPointObject));
      // The point goes to the host as part of the row; 5 and 6 must come back as its coordinates
      // below.
      point.put(L"X", Variant(5)), point.put(L"Y", Variant(6));
      row.put(L"Shape", point.variant()), row.put(L"NAME", L"new");
      rows.call(L"InsertRow", {row.variant()});
    }
    std::string found;
    // The fifth argument sorts by name, descending, so the order of the rows is certain.
    Script rows = gp.call(L"SearchCursor", {path, L"", L"", L"", L"NAME D"});
    while (Script row = rows.call(L"Next"))
      found += test::narrow(
          (row.get(L"NAME").text() + L" " + Script(row.get(L"Shape")).get(L"FirstPoint").text() + L"; ")
              .view());
    // p2 is untouched at 2 2, the new row is at 5 6, and "changed" kept the place of p1 at 1 1.
    // The deleted p0 is missing.
    EXPECT_EQ(found, "p2 2 2; new 5 6; changed 1 1; ");

    const auto area = create<IEnvelope>(CLSID_Envelope);
    // Of the points 1 1, 2 2 and 5 6 only the last lies between 4 and 7 both ways, so a second
    // Next has no row to give.
    area->PutCoords(4, 4, 7, 7);
    Script near(gp.call(L"SearchCursor", {path, L"", L"", L"NAME", L"", Variant(area.get())}));
    EXPECT_EQ(Script(near.call(L"Next")).get(L"NAME").text(), L"new");
    EXPECT_FALSE(near.call(L"Next").isObject());

    Script data(gp.call(L"Describe", {path}));
    EXPECT_EQ(data.get(L"ShapeType").text(), L"Point");
    Script fields(data.get(L"Fields"));
    EXPECT_EQ(Script(fields.call(L"Next")).get(L"Name").text(), L"OBJECTID");
    EXPECT_TRUE(Script(gp.call(L"ListFields", {path, L"NA*"})).call(L"Next").isObject());
    Script indexes(gp.call(L"ListIndexes", {path, L"*Shape*"}));
    EXPECT_FALSE(Script(indexes.call(L"Next")).get(L"Name").text().IsEmpty());
    // No table has this name; the host's failure to open it must reach the script as a failed
    // call.
    EXPECT_TRUE(FAILED(gp.tryCall(L"SearchCursor", {path + L"2"})));
  }
}

// A toolbox that only the script knows.
class OwnToolbox final : public Object<IGPFunctionFactory> {
 public:
  HRESULT get_CLSID(CLSID* classId) override { return *classId = CLSID_NULL, S_OK; }
  HRESULT get_Name(BSTR* name) override { return answerText(L"Own", name); }
  HRESULT get_Alias(BSTR* alias) override { return answerText(L"own", alias); }
  // Whatever name is asked for, the answer is the same plain tool.
  HRESULT GetFunction(const wchar_t*, IGPFunction** function) override {
    return ComPtr<IGPFunction>(make<test::PlainTool>()).copyTo(function);
  }
  HRESULT GetFunctionName(const wchar_t*, IGPName** name) override { return *name = nullptr, S_FALSE; }
  // An empty list: the toolbox can make its tool but does not announce it.
  HRESULT GetFunctionNames(IArray** names) override { return create<IArray>(CLSID_Array).copyTo(names); }
};

TEST_F(PipedScript, TheTalkGoesOnAfterWhatTheHostCannotDo) {
  createPoints(L"points", 1);
  const std::wstring name = folder.file(L"pipe");
  // Stands in for the fixture's start and its single thread, because two geoprocessors come one
  // after the other and each needs to be served.
  ScriptServer scripts(name, nullptr);
  ASSERT_TRUE(scripts.isListening());
  setenv("GP_PIPE_NAME", toUtf8(name).c_str(), 1);
  setenv("GP_PROXY_OPS", "true", 1);
  for (int i = 0; i < 2; ++i) {  // a script may let go of its geoprocessor and make another
    Script gp(create<IDispatch>(CLSID_GeoprocessorObject));
    const auto own = make<OwnToolbox>();
    // Added on the script's side alone. The call below is worked on by the host, which has never
    // heard of this toolbox and has to say so by name.
    ASSERT_OK(GpScriptBase::GetGpScriptBase()->GetGeoProcessor()->AddToolbox(toolboxOf(own.get()).get()));
    EXPECT_EQ(gp.tryCall(L"Plain_own"), DISP_E_EXCEPTION);
    EXPECT_NE(test::narrow(gp.thrown().view()).find("There is no tool 'Plain_own' here."), std::string::npos);
    // Makes the next tool throw while it is validated; it is set back at once so that nothing
    // later is affected.
    throwsIn = "validation";
    EXPECT_EQ(gp.tryCall(L"Fragile"), DISP_E_EXCEPTION);
    throwsIn = "";
    // The point of the test: had either failure left unread bytes in the pipe or ended the host,
    // this plain question would get no proper answer.
    EXPECT_TRUE(gp.call(L"Exists", {folder.file(L"city.gdb/points").c_str()}).boolean());
  }
}

// The host is a process of its own here, as it is for users.
TEST(HostProcess, SharesWhatItHasInMemory) {
  const test::TemporaryFolder folder;
  const std::wstring name = folder.file(L"pipe");
  // Made before the fork, so the child inherits a pipe that already listens and the parent need
  // not wait for it.
  PipeServer server(name);
  ASSERT_TRUE(server.isListening());
  const pid_t host = fork();
  if (host == 0) {
    // This workspace exists in the child's memory only. The script can find "made" just by asking
    // the host, as its own process has no such table.
    ComPtr<IWorkspace> memory;
    ComPtr<ITable> table;
    create<IWorkspaceFactory>(CLSID_InMemoryWorkspaceFactory)->OpenFromFile(L"in_memory", 0, memory.out());
    const auto fields = test::makeFields(
        {test::makeField(L"OBJECTID", qiroFieldTypeOID), test::makeField(L"NAME", qiroFieldTypeString, 20)});
    query<IFeatureWorkspace>(memory)->CreateTable(L"made", fields.get(), nullptr, nullptr, L"", table.out());
    ScriptHost(server.accept(), nullptr).serve();
    // Leaves without running destructors or the rest of the test program: the child would
    // otherwise delete the folder that the parent still uses.
    _exit(0);
  }
  setenv("GP_PIPE_NAME", toUtf8(name).c_str(), 1);
  setenv("GP_PROXY_OPS", "true", 1);
  {
    // The block ends the geoprocessor's life before the wait below; the child's serve returns only
    // after that.
    Script gp(create<IDispatch>(CLSID_GeoprocessorObject));
    EXPECT_TRUE(gp.call(L"Exists", {L"in_memory/made"}).boolean());
    EXPECT_EQ(test::narrow(gp.call(L"TestSchemaLock", {L"in_memory/made"}).text().view()), "TRUE");
    // A table that is missing is told apart from one that is locked: the answer is ERROR and not
    // FALSE.
    EXPECT_EQ(test::narrow(gp.call(L"TestSchemaLock", {L"in_memory/missing"}).text().view()), "ERROR");
    EXPECT_TRUE(Script(gp.call(L"ListFields", {L"in_memory/made", L"NAME"})).call(L"Next").isObject());
    // From here on the bare name "made" is enough, so the host must resolve names against the
    // workspace that the script has set.
    gp.put(L"workspace", L"in_memory");
    EXPECT_EQ(Script(gp.call(L"ListTables")).call(L"Next").text(), L"made");
    {
      Script rows = gp.call(L"InsertCursor", {L"made"});
      Script row = rows.call(L"NewRow");
      row.put(L"NAME", L"new");
      rows.call(L"InsertRow", {row.variant()});
    }
    EXPECT_EQ(Script(Script(gp.call(L"SearchCursor", {L"made"})).call(L"Next")).get(L"NAME").text(), L"new");
  }
  unsetenv("GP_PIPE_NAME");
  unsetenv("GP_PROXY_OPS");
  server.stop();  // should the script never have come
  int status = -1;
  EXPECT_EQ(waitpid(host, &status, 0), host);
  // Zero means that the child came to its _exit after serving; a crash would show here.
  EXPECT_EQ(status, 0);
}

// A host that was killed leaves its pipe's name behind, and what is called like the script's data beside it.
TEST(HostProcess, NamesMeanTheScriptsFolderAndTheNextHostHasThePipe) {
  const test::TemporaryFolder folder;
  const std::wstring name = folder.file(L"pipe");
  // Both folders hold the same shapefile, so a name resolved in the wrong one would find data and
  // raise no error.
  for (const char* const place : {"host", "script"}) {
    std::filesystem::create_directory(folder.path() / place);
    test::copyData("shapefiles/russian", folder.path() / place);
  }
  const pid_t host = fork();
  if (host == 0) {
    std::filesystem::current_path(folder.path() / "host");
    PipeServer server(name);
    ScriptHost(server.accept(), nullptr).serve();
    // Keeps the process, and with it the server and its name, until the signal comes. Returning
    // would run the destructors and clear away what the test needs to be left behind.
    pause();
  }
  // Here the pipe is made after the fork, so the parent has to wait until its name appears.
  ASSERT_TRUE(test::comesTrue([&] { return FileExists(name); }));
  // The script now works in its own folder while the host stays in the other; "russian.shp" must
  // mean the script's file.
  const GPSwitchDir own(folder.file(L"script").c_str());
  setenv("GP_PIPE_NAME", toUtf8(name).c_str(), 1);
  setenv("GP_PROXY_OPS", "true", 1);
  {
    Script gp(create<IDispatch>(CLSID_GeoprocessorObject));
    Script rows = gp.call(L"UpdateCursor", {L"russian.shp"});
    while (Script row = rows.call(L"Next")) rows.call(L"DeleteRow", {row.variant()});
  }
  unsetenv("GP_PIPE_NAME");
  unsetenv("GP_PROXY_OPS");
  const auto rowsIn = [&](const char* place) {
    ComPtr<IUnknown> table;
    // Starts at -1, so a count that fails satisfies neither of the checks below.
    std::int32_t count = -1;
    create<IGPUtilities>(CLSID_GPUtilities)
        ->OpenDatasetFromPath(fromUtf8((folder.path() / place / "russian.shp").string()).c_str(),
                              table.out());
    query<ITable>(table)->RowCount(nullptr, &count);
    return count;
  };
  EXPECT_GT(rowsIn("host"), 0);
  EXPECT_EQ(rowsIn("script"), 0);
  // A killed process cleans up nothing, so the name stays in the folder and the new server at the
  // end has to take it over.
  kill(host, SIGKILL);
  EXPECT_EQ(waitpid(host, nullptr, 0), host);
  EXPECT_TRUE(PipeServer(name).isListening());
}

TEST_F(PipedScript, ABrokenHostIsAnError) {
  // The first word is the status 1, a success, and the second a length of 3 << 30 = 3221225472
  // bytes, of which only the four of the last word follow.
  const std::uint32_t words[] = {1, 3u << 30, 7};
  const std::function<void(HANDLE)> hosts[] = {[](HANDLE pipe) { CloseHandle(pipe); },
                                               [&](HANDLE pipe) {  // promises a blob of 3 GB and goes
                                                 DWORD done = 0;
                                                 WriteFile(pipe, words, sizeof(words), &done);
                                                 CloseHandle(pipe);
                                               },
                                               [&](HANDLE pipe) {  // closes half way through a word
                                                 DWORD done = 0;
                                                 // Six bytes are the whole status and half of the
                                                 // length.
                                                 WriteFile(pipe, words, 6, &done);
                                                 CloseHandle(pipe);
                                               }};
  for (const auto& serve : hosts) {
    start(serve);
    Variant argument(L"text");
    ComPtr<IGPValue> value;
    // For these two calls the missing object is the sign of failure; the later ones are judged by
    // their HRESULT.
    script->Variant2GPValue(&argument, nullptr, value.out());
    EXPECT_FALSE(value);
    ComPtr<IDataElement> element;
    script->Variant2DataElement(&argument, element.out());
    EXPECT_FALSE(element);
    ComPtr<IGpEnumObject> rows;
    EXPECT_TRUE(FAILED(script->InsertCursor(&argument, nullptr, rows.out())));
    VARIANT_BOOL exists = VARIANT_FALSE;
    EXPECT_TRUE(FAILED(script->Exists(&argument, nullptr, &exists)));  // nobody knows
    script.reset();
    // The thread must be joined before the next round: assigning to a std::thread that is still
    // joinable ends the program.
    host.join();
  }
}

}  // namespace
}  // namespace qiro
