// Running tools by name: what a caller may hand over, and how a run may end.
#include <fstream>
#include <stdexcept>

#include "platform/com/errorinfo.h"
#include "platform/com/variantarray.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/scriptobject.h"
#include "platform/os/files.h"
#include "platform/server/environment.h"
#include "platform/text/told.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/support/latebound.h"
#include "tests/support/geodatabase.h"
#include "tests/toolbase/fixture.h"

namespace qiro {
namespace {

using test::summaryOf;

// Ties the pieces together: both tools hand it to their base, the factory answers it as its class,
// and the registration below uses it. They have to agree.
constexpr CLSID kToolbox = "{0D3E6E1B-58C7-4E0C-8A5B-53B6A0D7C911}"_guid;
// Counts the runs that reach Probe's Execute, and SetUp sets it back to 0. A test that expects a
// refusal reads 0 here to prove that the tool was not entered.
int executions = 0;
// Probe writes it in mode Wait after it has been cancelled. That happens in a process of its own,
// where a variable would be lost to the test, so a file has to carry the news.
std::wstring clearedUp;  // a file

// in_table, field of it, count from 1 to 9, mode (A or B), output; mode "Throw" throws.
class Probe final : public Object<GPFunctionBase> {
 public:
  Probe() : Object(L"Probe", kToolbox) {}
  // The order in the array is the order of a caller's arguments, and Execute reads mode by its
  // index 3. Moving a parameter means changing that index and the argument lists of the tests.
  HRESULT get_ParameterInfo(IArray** out) override {
    const auto field = test::parameterOf(L"field", L"Field", nullptr, qiroGPParameterTypeOptional);
    const auto count = test::parameterOf(L"count", L"GPLong", nullptr, qiroGPParameterTypeOptional);
    const auto mode = test::parameterOf(L"mode", L"GPString", nullptr, qiroGPParameterTypeOptional);
    const auto output = test::parameterOf(L"output", L"DETable", nullptr, qiroGPParameterTypeOptional,
                                          qiroGPParameterDirectionOutput);
    // The limits are values of the same type as count itself. With them a count of 10 is refused
    // before Execute, and the message names 1 to 9.
    const auto range = create<IGPRangeDomain>(CLSID_GPRangeDomain);
    range->putref_MinValue(test::valueOf(L"GPLong", L"1").get());
    range->putref_MaxValue(test::valueOf(L"GPLong", L"9").get());
    query<IGPParameterEdit>(count)->putref_Domain(query<IGPDomain>(range).get());
    // Ties field to the table by the parameter's name, so that a field name can be checked against
    // the table given: colour is refused for points.
    query<IGPParameterEdit>(field)->AddDependency(L"in_table");
    return test::arrayOf<IGPParameter>(
               {test::parameterOf(L"in_table", L"GPTableView", nullptr), field, count, mode, output})
        .copyTo(out);
  }
  // Plays a different ending for each mode, so that the tests can see what the geoprocessor makes
  // of it. Without a mode it succeeds, and it never creates the output it was given, which one of
  // the tests relies on.
  HRESULT Execute(IArray* values, ITrackCancel* cancel, IGPEnvironmentManager*, IGPMessages*) override {
    ++executions;
    // The tracker need not offer progress, hence the test for null. The text and the 40 come back
    // in the state file of the server test.
    if (const auto bar = query<IStepProgressor>(cancel)) bar->put_Message(L"Probing"), bar->put_Position(40);
    BString mode;
    GetBSTRValue(values, 3, mode.out());
    // Loops until it is cancelled, so a run in this mode ends only if somebody cancels it. The
    // file is written after a further pause, and is therefore missing if the process goes without
    // waiting.
    if (mode == L"Wait") {
      while (CheckTrackCancel(cancel, nullptr) == S_OK) Sleep(1);
      Sleep(50);  // as long as it takes to clear up
      writeFileWhole(clearedUp, "done");
    }
    // A C++ exception leaves the method here in place of a result code; the caller has to turn it
    // into a failure and a message.
    if (mode == L"Throw") throw std::runtime_error("out of ideas");
    if (mode == L"Fail") return reportError(E_FAIL, L"The disk is full.");
    const auto service = create<IGPErrorService>(CLSID_GPErrorService);
    // The comma drops the failure code of ReportByCode and answers S_OK, so the error is reported
    // while the tool claims success.
    if (mode == L"Complain") return service->ReportByCode(qiroGPMessageTypeError, 225), S_OK;
    if (mode == L"Report") {
      // First a warning with the inserted text notes, then an error whose code is returned: two
      // messages from one run, whose order the test checks.
      service->AddWithInsert(qiroGPMessageTypeWarning, 592, L"notes", nullptr);
      return service->ReportByCode(qiroGPMessageTypeError, 225);
    }
    // Silent fails without leaving any words, which makes the geoprocessor supply its own.
    return mode == L"Silent" ? E_FAIL : S_OK;
  }
};

// text, a derived output, condition: keeps both inputs as they arrived.
String echoed;
class Echo final : public Object<GPFunctionBase> {
 public:
  Echo() : Object(L"Echo", kToolbox) {}
  HRESULT get_ParameterInfo(IArray** out) override {
    return test::arrayOf<IGPParameter>(
               {test::parameterOf(L"text", L"GPString", nullptr),
                test::parameterOf(L"echo", L"GPString", nullptr, qiroGPParameterTypeDerived,
                                  qiroGPParameterDirectionOutput),
                test::parameterOf(L"condition", L"GPSQLExpression", nullptr, qiroGPParameterTypeOptional)})
        .copyTo(out);
  }
  // The values include the derived parameter, so condition is at index 2 although a caller passes
  // it as the second argument. Both texts are joined with a bar, as in a|name = 'Chad', to show in
  // one comparison which value landed where.
  HRESULT Execute(IArray* values, ITrackCancel*, IGPEnvironmentManager*, IGPMessages*) override {
    BString text, condition;
    GetBSTRValue(values, 0, text.out());
    GetBSTRValue(values, 2, condition.out());
    echoed = String(text.c_str()) + L"|" + condition.c_str();
    return S_OK;
  }
};

class ProbeToolbox final : public Object<IGPFunctionFactory> {
 public:
  HRESULT get_CLSID(CLSID* classId) override { return *classId = kToolbox, S_OK; }
  HRESULT get_Name(BSTR* name) override { return answerText(L"Probes", name); }
  HRESULT get_Alias(BSTR* alias) override { return answerText(L"probes", alias); }
  // Makes a new tool at every call and ignores case in the name. An unknown name gives S_FALSE
  // with a null pointer; as S_FALSE counts as success, a caller has to look at the pointer or at
  // the exact code.
  HRESULT GetFunction(const wchar_t* name, IGPFunction** function) override {
    *function = nullptr;
    if (String(name).CompareNoCase(L"Probe") == 0) return ComPtr<IGPFunction>(make<Probe>()).copyTo(function);
    if (String(name).CompareNoCase(L"Echo") == 0) return ComPtr<IGPFunction>(make<Echo>()).copyTo(function);
    return S_FALSE;
  }
  // Accepts any name and gives each the display name Probe Tool, the one that the messages of a
  // run show. The factory is set on the name object, so that the name leads back to the toolbox it
  // came from.
  HRESULT GetFunctionName(const wchar_t* name, IGPName** functionName) override {
    const auto made = create<IGPName>(CLSID_GPFunctionName);
    made->put_Name(name);
    made->put_DisplayName(L"Probe Tool");
    made->putref_Factory(this);
    return made.copyTo(functionName);
  }
  // Lists Probe alone. Echo can still be had from GetFunction by its name, which is how the tests
  // reach it.
  HRESULT GetFunctionNames(IArray** names) override {
    ComPtr<IGPName> name;
    GetFunctionName(L"Probe", name.out());
    return test::arrayOf<IGPName>({name}).copyTo(names);
  }
};
// Initialised with the other globals, before a test body runs, so no test has to add this toolbox
// itself.
const ClassRegistration registration =
    registerClass<ProbeToolbox>(kToolbox, L"test.Probes", {CATID_GPFunctionFactories});

class Geoprocessing : public test::Geodatabase {
 protected:
  // The base comes first, since createPoints needs its geodatabase. With city.gdb as the
  // workspace, the tests can name the table simply points.
  void SetUp() override {
    Geodatabase::SetUp();
    createPoints(L"points", 3);
    geoprocessor->SetEnvironment(L"workspace", Variant(folder.file(L"city.gdb").c_str()));
    executions = 0;
  }
  // Passes every value as text and keeps the messages of the run for message(). The old ones are
  // dropped first: if a run gives no result, messages is null and cannot show those of the run
  // before.
  HRESULT run(std::initializer_list<const wchar_t*> values, const wchar_t* tool = L"Probe_probes") {
    const auto list = create<IVariantArray>(CLSID_VariantArray);
    for (const wchar_t* value : values) list->Add(Variant(value));
    ComPtr<IGeoProcessorResult> result;
    const HRESULT hr = geoprocessor->Execute(tool, list.get(), nullptr, result.out());
    messages.reset();
    if (result) result->get_Messages(messages.out());
    return hr;
  }
  // Gives one message as type, code and text, such as 100/590 in_table needs a value. In a run
  // that started, index 0 is the line that announces the tool, so what the tool said begins at 1.
  std::string message(std::int32_t index) { return test::narrow(summaryOf(messages.get(), index).view()); }

  ComPtr<IGeoProcessor> geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
  ComPtr<IGPMessages> messages;
};

TEST_F(Geoprocessing, AToolRunsByAnyOfItsNames) {
  // The bare name, the name with the alias behind it in another case, and the alias in front with
  // a dot. The count of 3 afterwards shows that every form reached the tool.
  for (const wchar_t* name : {L"Probe", L"probe_PROBES", L"probes.Probe"}) {
    EXPECT_OK(run({L"points"}, name));
    EXPECT_EQ(message(0), "0/0 Running Probe Tool...");
  }
  EXPECT_EQ(executions, 3);
  // An alias that nobody has must fail and not fall back to the Probe that exists.
  EXPECT_TRUE(FAILED(run({L"points"}, L"Probe_elsewhere_toolbox")));
}

TEST_F(Geoprocessing, AnOutputThatAToolHasNotMadeIsTold) {
  // The sign # leaves a parameter out, so here just in_table and output are given. The run still
  // succeeds: an output that is missing afterwards is worth a message, not a failure.
  ASSERT_OK(run({L"points", L"#", L"#", L"#", L"nothing"}));
  EXPECT_NE(message(1).find("The tool has not made 'output': there is nothing at '"), std::string::npos)
      << message(1);
  // The counterpart: where no output was asked for, none may be missed.
  ASSERT_OK(run({L"points"}));
  EXPECT_EQ(message(1).find("output"), std::string::npos) << message(1);
}

TEST_F(Geoprocessing, AWrongValueIsNamedAndTheToolDoesNotRun) {
  // Each row breaks one rule: a required value missing or skipped, data that does not exist, an
  // unknown field, a wrong type, a number out of range, an output that is already there. Message 0
  // is the same for all, and message 1 names the cause.
  const struct {
    std::initializer_list<const wchar_t*> values;
    const char* message;
  } cases[] = {
      {{}, "100/590 in_table needs a value."},
      {{L"#"}, "100/590 in_table needs a value."},
      {{L"nowhere"}, "100/110 nowhere does not exist or cannot be opened. Check the path."},
      {{L"points", L"colour"}, "100/671 The table has no field named colour."},
      {{L"points", L"#", L"seven"}, "100/591 The value of count must be of type Long."},
      {{L"points", L"#", L"10"}, "100/192 10 is not one of the allowed values. Use 1 to 9."},
      {{L"points", L"#", L"#", L"#", L"points"},
       "100/258 The output points already exists. Choose another name or allow existing outputs to be "
       "overwritten."},
  };
  for (const auto& c : cases) {
    EXPECT_TRUE(FAILED(run(c.values)));
    EXPECT_EQ(message(0), "100/622 The parameters of the tool Probe Tool are not valid.");
    std::string found = message(1);
    // The temporary folder has another name in every run, so the path of the workspace is cut out
    // of the message before it is compared: what remains of .../city.gdb/nowhere is nowhere.
    const std::string place = folder.path().string() + "/city.gdb/";
    if (const auto at = found.find(place); at != std::string::npos) found.erase(at, place.size());
    EXPECT_EQ(found, c.message);
  }
  // Seven values for five parameters. The number is complained of in message 0 itself, without the
  // general line about parameters that are not valid.
  EXPECT_TRUE(FAILED(run({L"points", L"", L"", L"", L"", L"", L"one too many"})));
  EXPECT_EQ(message(0), "100/857 The number of parameters must be between 0 and 5.");
  EXPECT_EQ(executions, 0);
}

// The tool itself tests nothing.
TEST_F(Geoprocessing, NoOutputTakesThePlaceOfAnInput) {
  // With overwriting allowed, an output that exists is no reason to refuse any more. What refuses
  // the runs below is that output and input are the same.
  ASSERT_OK(geoprocessor->put_OverwriteOutput(VARIANT_TRUE));
  createPoints(L"others", 1);
  // The same table by its full path and in capitals: the comparison has to go by the place meant,
  // not by the text given.
  const std::wstring path = folder.file(L"city.gdb/POINTS");
  for (const wchar_t* const output : {L"points", path.c_str()}) {
    EXPECT_TRUE(FAILED(run({L"points", L"#", L"#", L"#", output})));
    EXPECT_TRUE(message(1).starts_with("100/670 ")) << message(1);
  }
  EXPECT_EQ(executions, 0);
  // This table exists as well but is not an input, so it may be given as output. It shows that the
  // refusals above did not come from existence.
  EXPECT_OK(run({L"points", L"#", L"#", L"#", L"others"}));
}

TEST_F(Geoprocessing, DataThatIsThereAndCannotBeReadIsRefusedWithTheReason) {
  const std::wstring table = folder.file(L"town.csv"), database = folder.file(L"town.gpkg");
  // A lone byte F6 is no valid UTF-8, so the file exists but its text cannot be decoded. The
  // stream is a temporary and closes at the end of the statement, so the content is written before
  // a tool opens it.
  std::ofstream(folder.path() / "town.csv") << "name\nK\xF6ln\n";
  // A GeoPackage is an SQLite database, and this plain text has the right extension without the
  // right content.
  std::ofstream(folder.path() / "town.gpkg") << "This is no database, however long it may become.";
  const std::pair<std::wstring, const char*> cases[] = {{table, "unknown encoding"},
                                                        {database + L"/roads", "is no geodatabase"}};
  for (const auto& [path, reason] : cases) {
    EXPECT_TRUE(FAILED(run({path.c_str()})));
    // Code 111, not the 110 of data that does not exist: the user must learn that the path is
    // right and the content is not.
    EXPECT_TRUE(message(1).starts_with("100/111 ") && message(1).find(reason) != std::string::npos)
        << message(1);
  }
}

// Derived parameters take no argument, and a value may come as an object: for programs as for scripts.
TEST_F(Geoprocessing, ProgramsAndScriptsGiveAToolTheSameValues) {
  const auto condition = test::valueOf(L"GPSQLExpression", L"name = 'Chad'");
  // One value as plain text and one as an object that already has the parameter's type. Two are
  // enough for Echo's three parameters, as the derived one in the middle is skipped.
  const Variant values[] = {Variant(L"a"), Variant(query<IUnknown>(condition).get())};
  const auto list = create<IVariantArray>(CLSID_VariantArray);
  for (const Variant& value : values) list->Add(value);
  EXPECT_OK(geoprocessor->Execute(L"Echo_probes", list.get(), nullptr, nullptr));
  // Reads the text and empties it at once, so the checks that follow cannot pass on what this run
  // left behind.
  EXPECT_EQ(std::exchange(echoed, L""), L"a|name = 'Chad'");
  // A condition that nobody can read is no missing condition.
  list->RemoveAll();
  list->Add(values[0]);
  // An array is an object, but no condition. It must fail the call; treating it as an optional
  // value left out would run the tool on everything without a word.
  list->Add(Variant(create<IUnknown>(CLSID_Array).get()));
  EXPECT_TRUE(FAILED(geoprocessor->Execute(L"Echo_probes", list.get(), nullptr, nullptr)));
  EXPECT_EQ(echoed, L"");

  // The same two values once more, this time through IDispatch as a script would call the tool,
  // with the same text expected.
  LateBound script(create<IDispatch>(CLSID_GeoprocessorObject));
  Variant answer;
  EXPECT_OK(script.call(L"Echo_probes", {values[0], values[1]}, answer));
  EXPECT_EQ(echoed, L"a|name = 'Chad'");
}

TEST_F(Geoprocessing, AServerHearsHowFarItsToolIs) {
  const std::wstring state = folder.file(L"state.json"), notes = folder.file(L"notes.txt");
  writeFileWhole(notes, "my notes");
  // The second round finds the state file that the first one wrote. The notes have foreign
  // content, the third name is relative, and the last path lies in a folder that does not exist.
  // None of these may make the run fail.
  for (const std::wstring& path :
       {state, state, notes, std::wstring(L"state.json"), folder.file(L"no/state")}) {
    ServerRequest request;
    request.properties = create<IPropertySet>(CLSID_PropertySet);
    request.properties->SetProperty(L"ProgressListener", Variant(path.c_str()));
    // The request holds while the scope lives, so the scope has to be there before run and ends
    // with each round.
    const ServerRequestScope scope(std::move(request));
    EXPECT_OK(run({L"points"}));
  }
  std::string told, kept;
  readFile(state, told), readFile(notes, kept);
  // What Probe put on the progress bar, with its position as the percentage. The notes must still
  // have their own words: a file that is no state file is not overwritten.
  EXPECT_EQ(told, R"({"percent":40,"message":"Probing"})");
  EXPECT_EQ(kept, "my notes");
}

// What a run works with goes when the program ends.
TEST_F(Geoprocessing, AProgramThatEndsWaitsForItsRuns) {
  clearedUp = folder.file(L"cleared");
  // Runs in a child process, since it ends with std::exit; the test itself goes on and looks at
  // what the child left.
  const auto leaveRun = [&] {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    const auto runs = query<IGeoProcessorImpl>(geoprocessor);
    ComPtr<IGPTool> tool;
    ComPtr<IArray> parameters;
    ComPtr<IGeoProcessorResult> result;
    runs->FindTool(L"Probe_probes", tool.out());
    process->putref_Tool(tool.get());
    process->get_Parameters(parameters.out());
    // The parameters are filled by index here, as no argument list is involved: 0 is in_table and
    // 3 is mode.
    GPFunctionBase::PackGPValue(test::valueOf(L"GPString", L"points").get(), parameters.get(), 0);
    GPFunctionBase::PackGPValue(test::valueOf(L"GPString", L"Wait").get(), parameters.get(), 3);
    // VARIANT_TRUE has the call return while the tool still works. A call that waited for the end
    // would hang, as Wait ends only when cancelled.
    const HRESULT begun = runs->Run(process.get(), nullptr, nullptr, VARIANT_TRUE, result.out());
    // Gives the run time to reach its loop. The exit code is 0 if the run began and 1 if it did
    // not, so a run that never started is not taken for one that was cleared up.
    Sleep(50);
    std::exit(FAILED(begun));
  };
  EXPECT_EXIT(leaveRun(), ::testing::ExitedWithCode(0), "");
  // Probe writes the file only after being cancelled and pausing, so its presence shows that the
  // ending process both cancelled the run and waited for it.
  EXPECT_TRUE(FileExists(clearedUp));
}

TEST_F(Geoprocessing, HoweverAToolFailsItsMessagesSayWhy) {
  // The exception has to arrive as a plain E_FAIL, with its own text behind the display name of
  // the tool.
  EXPECT_EQ(run({L"points", L"#", L"#", L"Throw"}), E_FAIL);
  EXPECT_NE(message(1).find("Probe Tool stopped unexpectedly: out of ideas"), std::string::npos);
  EXPECT_EQ(run({L"points", L"#", L"#", L"Fail"}), E_FAIL);
  EXPECT_NE(message(1).find("The disk is full."), std::string::npos);
  // Leaves an unrelated error pending before the run. Silent gives no reason, and these old words
  // must not be passed off as one.
  reportError(E_FAIL, L"This is about something else.");
  EXPECT_EQ(run({L"points", L"#", L"#", L"Silent"}), E_FAIL);
  EXPECT_EQ(message(1), "100/582 The tool failed without saying why.");
  // Helpers of a tool report without knowing its messages.
  EXPECT_EQ(run({L"points", L"#", L"#", L"Report"}), E_FAIL);
  // The warning comes before the error, in the order in which the tool reported them, and notes
  // has been put into the text.
  EXPECT_EQ(message(1), "50/592 The output cannot store the field notes, so the field was left out.");
  EXPECT_EQ(message(2),
            "100/225 The rows that match the filter could not be found. Check the filter's where clause.");
  // Whoever reports an error has not succeeded, whatever is answered.
  EXPECT_EQ(run({L"points", L"#", L"#", L"Complain"}), E_FAIL);
  EXPECT_EQ(message(1).substr(0, 7), "100/225");
  // Nothing follows the reported error: turning the tool's S_OK into a failure adds no second
  // message.
  EXPECT_EQ(message(2), "none");
}

// The numbers in result codes are those of other systems.
TEST_F(Geoprocessing, NothingHasNoNameAndIsNoToolbox) {
  const auto processor = create<IGeoProcessor>(CLSID_GeoProcessor);
  BString usage;
  // A null name is refused with E_POINTER at every entrance tried here, the geoprocessor, its
  // inner interface and the script object, before anything is looked up with it.
  EXPECT_EQ(processor->Execute(nullptr, nullptr, nullptr, nullptr), E_POINTER);
  EXPECT_EQ(query<IGeoProcessorImpl>(processor)->GetToolUsage(nullptr, usage.out()), E_POINTER);
  const auto script = GpScriptBase::GetGpScriptBase();
  EXPECT_EQ(script->Usage(nullptr, usage.out()), E_POINTER);
  // The cast gives the bare null pointer the type of a text, so the call means the toolbox given
  // by name.
  EXPECT_EQ(script->AddToolbox(static_cast<const wchar_t*>(nullptr)), E_POINTER);
}

TEST(ResultCodes, AreReportedInWords) {
  const auto service = create<IGPErrorService>(CLSID_GPErrorService);
  // HRESULT_FROM_WIN32 puts the number into the low half of 0x80070000: 1234 is 0x4D2 and becomes
  // 0x800704D2. The 112 is the Windows number for a full disk and not Linux's errno 112, so it
  // must be translated before it is put into words.
  const std::pair<HRESULT, const char*> cases[] = {
      {E_INVALIDARG, "Invalid argument"},
      {HRESULT_FROM_WIN32(112), "No space left on device"},
      {HRESULT_FROM_WIN32(1234), "The operation failed with code 0x800704D2."}};
  for (const auto& [code, words] : cases) {
    const auto messages = create<IGPMessages>(CLSID_GPMessages);
    // Without a pending error the words can come from the code alone. The service answers with the
    // same code, so a caller can report and return in one statement.
    SetErrorInfo(0, nullptr);
    EXPECT_EQ(service->ReportHResult(code, messages.get(), nullptr), code);
    EXPECT_NE(test::narrow(summaryOf(messages.get(), 0).view()).find(words), std::string::npos) << words;
  }
}

// Who asks a thousand times and reads no answer is told once, behind what a call was told from below.
TEST(ResultCodes, AreNotRepeated) {
  const auto service = create<IGPErrorService>(CLSID_GPErrorService);
  // This stands for the message from a lower layer. It has to stay in front, at position 0,
  // whatever is reported after it.
  reportError(E_FAIL, L"The disk is full.");
  for (int i = 0; i < 1000; ++i) EXPECT_EQ(service->ReportByCode(qiroGPMessageTypeError, 225), E_FAIL);
  const std::string words = test::pendingError();
  EXPECT_EQ(words.find("The disk is full."), 0U) << words;
  // One line break means two lines: the full disk and a single copy of message 225, not a
  // thousand.
  EXPECT_EQ(std::ranges::count(words, '\n'), 1) << words;
}

TEST_F(Geoprocessing, KnowsItsToolsAndSettings) {
  const auto main = query<IGeoProcessorImpl>(geoprocessor);
  BString tools, usage, settings;
  // The star stands for any characters, and case does not matter: pro*_probes finds Probe_probes.
  EXPECT_OK(main->ListTools(L"pro*_probes", tools.out()));
  EXPECT_EQ(tools, L"Probe_probes");
  EXPECT_OK(main->GetToolUsage(L"Probe", usage.out()));
  // Angle brackets mark what is required, braces what may be left out.
  EXPECT_EQ(usage, L"Probe <in_table> {field} {count} {mode} {output}");
  ComPtr<IGPTool> tool;
  // Removes the library from this geoprocessor alone: the tests below work with another one and
  // still expect to find it. Afterwards the list is empty, FindTool answers S_FALSE, which is no
  // failure, and asking for the usage fails.
  EXPECT_OK(main->RemoveToolbox(L"Probes"));
  EXPECT_OK(main->ListTools(L"pro*_probes", tools.out()));
  EXPECT_EQ(tools, L"");
  EXPECT_EQ(main->FindTool(L"Probe_probes", tool.out()), S_FALSE);
  EXPECT_TRUE(FAILED(main->GetToolUsage(L"Probe", usage.out())));
  EXPECT_OK(main->ListEnvironments(L"scratchw*", settings.out()));
  EXPECT_EQ(settings, L"scratchWorkspace");
  // A text where a number belongs and a name that does not exist are both refused at once, not
  // when a tool first needs them.
  EXPECT_TRUE(FAILED(geoprocessor->SetEnvironment(L"autoCommit", Variant(L"often"))));
  EXPECT_TRUE(FAILED(geoprocessor->SetEnvironment(L"noSuchSetting", Variant(1))));
}

TEST_F(Geoprocessing, RemovesToolboxesByTheirFiles) {
  const auto main = query<IGeoProcessorImpl>(geoprocessor);
  const std::wstring file = folder.file(L"Empty.tbx");
  ComPtr<IWorkspace> toolboxes;
  ComPtr<IGPToolbox> toolbox;
  // The workspace is opened on the temporary folder, so the toolbox created in it becomes
  // Empty.tbx there, the file that is then added and removed by its path.
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                ->OpenFromFile(folder.path().wstring().c_str(), 0, toolboxes.out()));
  ASSERT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(L"Empty", L"", toolbox.out()));
  ASSERT_OK(main->AddToolboxFile(file.c_str()));
  EXPECT_OK(main->RemoveToolbox(file.c_str()));
  EXPECT_TRUE(FAILED(main->RemoveToolbox(file.c_str()))) << "it is gone";
}

// Three toolbox files and a library have tools of one name, and one of the files has no alias.
TEST_F(Geoprocessing, FindsAToolInTheCurrentToolboxFirst) {
  const auto main = query<IGeoProcessorImpl>(geoprocessor);
  ComPtr<IWorkspace> toolboxes;
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                ->OpenFromFile(folder.path().wstring().c_str(), 0, toolboxes.out()));
  // Makes Tools, Toolsone and Toolstwo, each with a tool called Probe. Tools, the one without an
  // alias, is added first, and the table below relies on that.
  for (const wchar_t* const alias : {L"", L"one", L"two"}) {
    ComPtr<IGPToolbox> toolbox;
    ComPtr<IGPTool> tool;
    const std::wstring name = std::wstring(L"Tools") + alias;
    ASSERT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(name.c_str(), alias, toolbox.out()));
    ASSERT_OK(toolbox->CreateTool(qiroGPToolKindModel, L"Probe", L"", L"", L"", nullptr, tool.out()));
    ASSERT_OK(main->AddToolbox(toolbox.get()));
  }
  const std::wstring file = folder.file(L"Toolstwo.tbx");
  // The current toolbox may be given by path or by alias. An alias in the tool's name outranks it,
  // as Probe_one shows, and a tool it lacks is sought elsewhere, as Echo shows. With no current
  // toolbox, or an unknown one, the Probe of Tools is found, ahead of the library's.
  const struct {
    const wchar_t *current, *name;
    const char* found;
  } cases[] = {{file.c_str(), L"Probe", "two"}, {L"", L"Probe", ""},         {L"two", L"Probe", "two"},
               {L"two", L"Probe_one", "one"},   {L"two", L"Echo", "probes"}, {L"probes", L"Probe", "probes"},
               {L"nothing", L"Probe", ""}};
  for (const auto& [current, name, found] : cases) {
    ComPtr<IGPTool> tool;
    ASSERT_OK(main->put_Toolbox(current));
    ASSERT_OK(main->FindTool(name, tool.out()));
    const String alias = told(told(tool, &IGPTool::get_Toolbox), &IGPToolbox::get_Alias);
    EXPECT_EQ(test::narrow(alias.view()), found) << test::narrow(current);
  }
}

// A script goes through the copies of a project, and adds the toolbox of each.
TEST_F(Geoprocessing, FindsAToolInTheToolboxOfItsAliasThatWasAddedLast) {
  const auto main = query<IGeoProcessorImpl>(geoprocessor);
  ComPtr<IWorkspace> toolboxes;
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                ->OpenFromFile(folder.path().wstring().c_str(), 0, toolboxes.out()));
  // Old and New have the same alias but for its case, so Probe_town fits both and the order of
  // adding has to decide. Here the files are only made; they are added one by one below.
  for (const auto& [name, alias] : {std::pair{L"Old", L"town"}, {L"New", L"TOWN"}, {L"Other", L"other"}}) {
    ComPtr<IGPToolbox> toolbox;
    ComPtr<IGPTool> tool;
    ASSERT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(name, alias, toolbox.out()));
    ASSERT_OK(toolbox->CreateTool(qiroGPToolKindModel, L"Probe", L"", L"", L"", nullptr, tool.out()));
  }
  // After New has taken the alias over from Old, Old is added a second time and must win again:
  // adding a known file moves it to the end and is not ignored. Other in between must not disturb
  // the alias town.
  for (const wchar_t* const added : {L"Old", L"Other", L"New", L"Old"}) {
    ComPtr<IGPTool> tool;
    ASSERT_OK(main->AddToolboxFile(folder.file(std::wstring(added) + L".tbx").c_str()));
    ASSERT_OK(main->FindTool(added == std::wstring(L"Other") ? L"Probe_other" : L"Probe_town", tool.out()));
    EXPECT_EQ(told(told(tool, &IGPTool::get_Toolbox), &IGPToolbox::get_Name), added);
  }
}

// Settings survive in a file, but for the password.
TEST_F(Geoprocessing, SavesSettingsWithoutSecrets) {
  const auto main = query<IGeoProcessorImpl>(geoprocessor);
  const std::wstring file = folder.file(L"settings.bin");
  geoprocessor->SetEnvironment(L"autoCommit", Variant(77));
  geoprocessor->SetEnvironment(L"processingServerPassword", Variant(L"s3cret"));
  ASSERT_OK(main->SaveSettings(file.c_str()));
  // A second geoprocessor never had these settings, so the 77 can have come only from the file,
  // and a password would show that it had been written there.
  const auto other = create<IGeoProcessor>(CLSID_GeoProcessor);
  ASSERT_OK(query<IGeoProcessorImpl>(other)->LoadSettings(file.c_str()));
  Variant commit, password;
  other->GetEnvironment(L"autoCommit", commit.out());
  other->GetEnvironment(L"processingServerPassword", password.out());
  EXPECT_EQ(commit.text(), L"77");
  EXPECT_TRUE(password.isEmpty());
  // A missing file has to fail with a reason, not pass for a file without settings.
  EXPECT_TRUE(FAILED(main->LoadSettings(folder.file(L"none.bin").c_str())));
  EXPECT_NE(test::pendingError().find("There is no file"), std::string::npos);
}

// Also those that another file had brought, and not the password, which no file has.
TEST_F(Geoprocessing, LoadsSettingsAsTheyWereSaved) {
  const auto main = query<IGeoProcessorImpl>(geoprocessor);
  const std::wstring before = folder.file(L"before.bin"), after = folder.file(L"after.bin");
  // Saved before the tolerance is set, so this file has nothing to say about it, while the second
  // file holds 3 Meters.
  ASSERT_OK(main->SaveSettings(before.c_str()));
  geoprocessor->SetEnvironment(L"XYTolerance", Variant(L"3 Meters"));
  geoprocessor->SetEnvironment(L"processingServerPassword", Variant(L"s3cret"));
  ASSERT_OK(main->SaveSettings(after.c_str()));
  Variant tolerance, password;
  ASSERT_OK(main->LoadSettings(after.c_str()));
  geoprocessor->GetEnvironment(L"XYTolerance", tolerance.out());
  EXPECT_EQ(tolerance.text(), L"3 Meters");
  // Loading replaces and does not merely add: the tolerance that is absent from this file has to
  // be gone afterwards. The password survives both loads, since a file that never has one gives no
  // reason to clear it.
  ASSERT_OK(main->LoadSettings(before.c_str()));
  geoprocessor->GetEnvironment(L"XYTolerance", tolerance.out());
  geoprocessor->GetEnvironment(L"processingServerPassword", password.out());
  EXPECT_TRUE(tolerance.isEmpty()) << tolerance.text().str();
  EXPECT_EQ(password.text(), L"s3cret");
}

}  // namespace
}  // namespace qiro
