// Tools and settings as a script engine uses them: by name, with plain values.
#include <thread>

#include "platform/carto/layerkinds.h"
#include "platform/gp/callbacks.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/scripting.h"
#include "platform/gp/scriptobject.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/support/latebound.h"
#include "tests/scripting/fragiletool.h"
#include "tests/scripting/script.h"
#include "tests/support/geodatabase.h"
#include "tests/toolbase/fixture.h"

namespace qiro {

// Stands outside the unnamed namespace so that it is the variable which fragiletool.h declares.
// The whole program shares it, so a test that sets it has to take the value back.
const char* throwsIn = "";

namespace {

// The tools, the toolbox and its registration all give this same identifier, and they must agree
// for a tool to be traced to its toolbox.
constexpr CLSID kToolbox = "{C8E5B1A4-7E36-4B0D-8F54-6D1C2A9E7F33}"_guid;

// Adds two numbers; the third parameter is the sum. 13 warns, 666 fails, and tells how often it ran.
class Add final : public Object<GPFunctionBase> {
 public:
  Add() : Object(L"Add", kToolbox) {}
  // The sum stands between the two inputs on purpose. Scripts do not pass derived parameters, so
  // the second argument of a call belongs to b at index 2, not to the sum at index 1. Without b
  // its default of 1 is used, and Add(2) gives 3.
  HRESULT get_ParameterInfo(IArray** out) override {
    // Called once for each parameter that needs it, so that a and the sum do not share one value
    // object.
    const auto value = [] { return test::valueOf(L"GPDouble", nullptr); };
    return test::arrayOf<IGPParameter>(
               {test::parameterOf(L"a", L"GPDouble", value()),
                test::parameterOf(L"sum", L"GPDouble", value(), qiroGPParameterTypeDerived,
                                  qiroGPParameterDirectionOutput),
                test::parameterOf(L"b", L"GPDouble", test::valueOf(L"GPDouble", L"1"),
                                  qiroGPParameterTypeOptional)})
        .copyTo(out);
  }
  HRESULT Execute(IArray* values, ITrackCancel*, IGPEnvironmentManager*, IGPMessages* messages) override {
    // Index 1 is skipped because it is the sum. Both start at 0 in case a value cannot be read.
    double a = 0, b = 0;
    GetDoubleValue(values, 0, &a);
    GetDoubleValue(values, 2, &b);
    // The warning does not end the run: 13 with the default 1 still sets the sum to 14 and returns
    // S_OK. The error in the next line returns before the sum is set.
    if (a == 13) messages->AddWarning(L"unlucky");
    if (a == 666) return reportError(E_FAIL, L"Not with this number.");
    SetDoubleValue(values, 1, a + b);
    return S_OK;
  }
};

// Says what it was given, and what of it the caller chose: "in=…/city.gdb/points mode=plain*" and so on. What
// it returns is a number in a value of any kind. Names an output that is left to it.
class Tell final : public Object<GPFunctionBase> {
 public:
  Tell() : Object(L"Tell", kToolbox) {}
  HRESULT get_ParameterInfo(IArray** out) override {
    // Each input is optional and has a value from the start, so a script may leave out any of them
    // and Execute still finds something to print.
    const auto optional = [](const wchar_t* name, const wchar_t* type, const wchar_t* text) {
      return test::parameterOf(name, type, test::valueOf(type, text), qiroGPParameterTypeOptional);
    };
    return test::arrayOf<IGPParameter>(
               {optional(L"in", L"GPTableView", L""), optional(L"place", L"GPExtent", L""),
                optional(L"system", L"GPCoordinateSystem", L""), optional(L"mode", L"GPString", L"plain"),
                test::parameterOf(L"told", L"GPVariant", test::valueOf(L"GPVariant", L""),
                                  qiroGPParameterTypeDerived, qiroGPParameterDirectionOutput)})
        .copyTo(out);
  }
  HRESULT Execute(IArray* values, ITrackCancel* cancel, IGPEnvironmentManager* settings,
                  IGPMessages* messages) override {
    ComPtr<IProgressor> progress;
    ComPtr<IGPEnvironment> setting;
    ComPtr<IGPValue> extent;
    // The pointer stays null when the tracker has no progressor, and the text begins accordingly.
    cancel->get_Progressor(progress.out());
    String told = progress ? L"with progress" : L"without progress";
    // Covers the four inputs only; index 4 is the output that is filled at the end.
    for (std::int32_t i = 0; i < 4; ++i) {
      const auto parameter = elementAt<IGPParameter>(values, i);
      ComPtr<IGPValue> value;
      BString name;
      UnpackGPValue(values, i, value.out());
      VARIANT_BOOL altered = VARIANT_FALSE;
      parameter->get_Name(name.out()), parameter->get_Altered(&altered);
      // The star follows the altered flag of the parameter, which separates a value the caller
      // gave from a default with the same text.
      told += L" " + String(name.c_str()) + L"=" + test::textOf(value) + (altered ? L"*" : L"");
    }
    // Reads the extent from the settings of this run, not from a parameter. Nothing is added to
    // the text when it has no value, so a test that finds "within" knows that the setting arrived.
    settings->FindEnvironment(L"extent", setting.out());
    UnpackGPValue(setting.get(), extent.out());
    if (const String within = test::textOf(extent); !within.IsEmpty()) told += L" within " + within;
    messages->AddMessage(told);
    // The number is wrapped in a GPVariant because that is the declared type of the output. The
    // result of packing it is also the result of the tool.
    const auto any = create<IGPVariant>(CLSID_GPVariant);
    any->put_Value(Variant(2.5));
    return PackGPValue(query<IGPValue>(any).get(), values, 4);
  }
};

// Its output is named by its validation, when the script leaves that to it.
class Make final : public Object<GPFunctionBase> {
 public:
  Make() : Object(L"Make", kToolbox) {}
  HRESULT get_ParameterInfo(IArray** out) override {
    // The output starts without a value, and the schema below asks for a catalog path to be
    // generated for it.
    const auto output = test::parameterOf(L"out", L"DETable", nullptr, qiroGPParameterTypeRequired,
                                          qiroGPParameterDirectionOutput);
    const auto schema = create<IGPSchema>(CLSID_GPSchema);
    schema->put_GenerateOutputCatalogPath(VARIANT_TRUE);
    query<IGPParameterEdit3>(output)->putref_Schema(schema.get());
    return test::arrayOf<IGPParameter>({output}).copyTo(out);
  }
  // Succeeds without making the table. ACallMayHaveAWorkspaceOfItsOwn relies on this to see the
  // warning about an output that is not there.
  HRESULT Execute(IArray*, ITrackCancel*, IGPEnvironmentManager*, IGPMessages*) override { return S_OK; }
};

// Calls others by their names, through an object for each part of its work. What it sets there is its own.
class Within final : public Object<GPFunctionBase> {
 public:
  Within() : Object(L"Within", kToolbox) {}
  HRESULT get_ParameterInfo(IArray** out) override { return create<IArray>(CLSID_Array).copyTo(out); }
  HRESULT Execute(IArray*, ITrackCancel*, IGPEnvironmentManager*, IGPMessages* messages) override {
    // The first message shows the tolerance that the caller had set, so it must be read before the
    // next line replaces it.
    test::Script gp(create<IDispatch>(CLSID_GeoprocessorObject));
    messages->AddMessage(L"within " + gp.get(L"XYTolerance").text());
    gp.put(L"XYTolerance", L"5 Meters");
    // A second object, which was never given the tolerance itself. The last message therefore
    // shows what it sees of the value put through the first one, after that value went through a
    // file.
    test::Script other(create<IDispatch>(CLSID_GeoprocessorObject));
    // Lives until the end of the run, so the file is still there when LoadSettings reads what
    // SaveSettings wrote.
    const test::TemporaryFolder folder;
    for (const wchar_t* const step : {L"SaveSettings", L"LoadSettings"})
      other.call(step, {folder.file(L"own.settings").c_str()});
    messages->AddMessage(L"then " + other.get(L"XYTolerance").text());
    return S_OK;
  }
};

void throwIn(const std::string& operation) {
  // Compares the texts and not the pointers, since the left side is a std::string.
  if (operation == throwsIn) throw std::runtime_error("out of luck");
}
class Fragile final : public Object<GPFunctionBase> {
 public:
  Fragile() : Object(L"Fragile", kToolbox) {}
  HRESULT get_ParameterInfo(IArray** out) override {
    // Throws before an array exists, so the tool fails even at telling its parameters.
    throwIn("description");
    return create<IArray>(CLSID_Array).copyTo(out);
  }
  HRESULT Validate(IArray* values, VARIANT_BOOL update, IGPEnvironmentManager* environments,
                   IGPMessages** messages) override {
    // When another operation is named, validation goes on in the base class as for any other tool.
    throwIn("validation");
    return GPFunctionBase::Validate(values, update, environments, messages);
  }
  HRESULT Execute(IArray*, ITrackCancel*, IGPEnvironmentManager*, IGPMessages*) override {
    throwIn("run");
    return S_OK;
  }
};

// Makes the tools by name. Its alias "sums" is the ending in names such as Add_sums.
class Toolbox final : public Object<IGPFunctionFactory> {
 public:
  HRESULT get_CLSID(CLSID* classId) override { return *classId = kToolbox, S_OK; }
  HRESULT get_Name(BSTR* name) override { return answerText(L"Sums", name); }
  HRESULT get_Alias(BSTR* alias) override { return answerText(L"sums", alias); }
  // Upper and lower case make no difference, which lets add_SUMS work. Every request gets a new
  // tool object, so nothing kept in one carries over to the next. For an unknown name the pointer
  // is null and the result S_FALSE, which is not a failure code.
  HRESULT GetFunction(const wchar_t* name, IGPFunction** function) override {
    *function = nullptr;
    if (String(name).CompareNoCase(L"Add") == 0) return ComPtr<IGPFunction>(make<Add>()).copyTo(function);
    if (String(name).CompareNoCase(L"Make") == 0) return ComPtr<IGPFunction>(make<Make>()).copyTo(function);
    if (String(name).CompareNoCase(L"Within") == 0)
      return ComPtr<IGPFunction>(make<Within>()).copyTo(function);
    if (String(name).CompareNoCase(L"Tell") == 0) return ComPtr<IGPFunction>(make<Tell>()).copyTo(function);
    return String(name).CompareNoCase(L"Fragile") == 0 ? ComPtr<IGPFunction>(make<Fragile>()).copyTo(function)
                                                       : S_FALSE;
  }
  HRESULT GetFunctionName(const wchar_t*, IGPName** name) override { return *name = nullptr, S_FALSE; }
  // The list is empty although GetFunction makes five tools, so they are found by asking for their
  // names and not by listing them.
  HRESULT GetFunctionNames(IArray** names) override { return create<IArray>(CLSID_Array).copyTo(names); }
};
// Registered while the program starts, before the first test runs, and under the category of
// function factories.
const ClassRegistration registration =
    registerClass<Toolbox>(kToolbox, L"test.Sums", {CATID_GPFunctionFactories});

// Each test gets a new scripting object. Every call leaves its answer in result and its error text
// in thrown.
class ScriptObject : public ::testing::Test {
 protected:
  // A put takes arguments[0] and must have one; it does not touch result, which then still holds
  // the answer of an earlier call. Reading a property takes the same path as calling a method, so
  // that flag only tells the reader what is meant.
  HRESULT call(const wchar_t* name, std::vector<Variant> arguments, WORD flags = DISPATCH_METHOD) {
    const HRESULT hr = flags == DISPATCH_PROPERTYPUT ? object.put(name, arguments[0])
                                                     : object.call(name, std::move(arguments), result);
    thrown = test::narrow(object.thrown().view());
    return hr;
  }
  // Takes the return value out of the result object of the last tool. When the last call answered
  // with something else, the value stays empty.
  Variant returned() {
    Variant value;
    if (const auto run = query<IGeoProcessorResult>(result.object())) run->get_ReturnValue(value.out());
    return value;
  }
  LateBound object{create<IDispatch>(CLSID_GeoprocessorObject)};
  Variant result;
  std::string thrown;
};

TEST_F(ScriptObject, RunsToolsWithEveryKindOfArgument) {
  // b can be left to its default in three ways: by "#", by an empty argument, or by no argument at
  // all. Each gives 2 + 1 = 3. Numbers may also come as text, so "2.5" and 3.0 give 5.5.
  const struct {
    std::vector<Variant> arguments;
    double sum;
  } cases[] = {{{Variant(2), Variant(3)}, 5},
               {{Variant(L"2.5"), Variant(3.0)}, 5.5},
               {{Variant(2), Variant(L"#")}, 3},
               {{Variant(2), Variant()}, 3},
               {{Variant(2)}, 3}};
  for (const auto& c : cases) {
    ASSERT_EQ(call(L"add_SUMS", c.arguments), S_OK) << thrown;
    EXPECT_EQ(returned(), Variant(c.sum));
  }
  // An argument may also be a value object instead of plain data: 40 in a GPDouble plus 2 is 42.
  Variant given = Variant(query<IUnknown>(test::valueOf(L"GPDouble", L"40")).get());
  ASSERT_EQ(call(L"Add", {given, Variant(2)}), S_OK) << thrown;
  EXPECT_EQ(returned(), Variant(42.0));
}

TEST_F(ScriptObject, ArgumentsByReferenceKeepInputsAndTakeOutputs) {
  Variant a(2), sum;
  // In the first round the variable is empty, so b takes its default and 2 + 1 = 3 is written
  // back. It is then set to 2, and the second round gives 2 + 2 = 4.
  for (const double expected : {3.0, 4.0}) {  // the second argument is that of b, and shows the sum
    std::vector<Variant> arguments(2);
    // Passes the variables by reference, as script engines do. The arguments only point to them,
    // so the variables must outlive the call.
    for (const auto& [argument, variable] : {std::pair{&arguments[0], &a}, {&arguments[1], &sum}})
      argument->vt = VT_VARIANT | VT_BYREF, argument->pvarVal = variable;
    ASSERT_EQ(call(L"Add", arguments), S_OK) << thrown;
    EXPECT_EQ(sum, Variant(expected));
    // An input must come back as the plain number it was, not as a value object or a changed
    // value.
    EXPECT_EQ(a, Variant(2));
    sum = Variant(2);
  }
}

TEST_F(ScriptObject, WhatAToolThrowsEndsTheCall) {
  for (const char* const operation : {"description", "validation", "run"}) {
    // The three stages are tried on the same object, so each failure must leave it fit for the
    // next call.
    throwsIn = operation;
    EXPECT_EQ(call(L"Fragile", {}), DISP_E_EXCEPTION) << operation;
    EXPECT_NE(thrown.find("Fragile stopped unexpectedly: out of luck"), std::string::npos) << thrown;
  }
  // Taken back because the variable outlives this test. The call after it shows that the same
  // object still runs the tool once nothing is thrown.
  throwsIn = "";
  EXPECT_EQ(call(L"Fragile", {}), S_OK);
}

TEST_F(ScriptObject, AFailureIsThrownWithItsMessages) {
  // The tool returned E_FAIL, but a script sees DISP_E_EXCEPTION with the message of the tool as
  // its text.
  EXPECT_EQ(call(L"Add", {Variant(666)}), DISP_E_EXCEPTION);
  EXPECT_NE(thrown.find("Not with this number."), std::string::npos);
  EXPECT_EQ(call(L"MaxSeverity", {}, DISPATCH_PROPERTYGET), S_OK);
  EXPECT_EQ(result, Variant(2));
  // The argument is a severity: 2 selects the errors, which are still kept after the failed call.
  EXPECT_EQ(call(L"GetMessages", {Variant(2)}), S_OK);
  EXPECT_NE(test::narrow(result.text().view()).find("Not with this number."), std::string::npos);

  // "many" is no number, and the next call lacks the required a. Both end as exceptions, while the
  // unknown tool further down already fails at its name and gives another code.
  EXPECT_EQ(call(L"Add", {Variant(L"many")}), DISP_E_EXCEPTION);
  EXPECT_EQ(call(L"Add", {}), DISP_E_EXCEPTION);
  EXPECT_NE(thrown.find("a needs a value."), std::string::npos);
  EXPECT_EQ(call(L"Subtract", {}), DISP_E_UNKNOWNNAME);
}

TEST_F(ScriptObject, AWarningIsASuccessWithSeverityOne) {
  EXPECT_EQ(call(L"Add", {Variant(13)}), S_OK);
  EXPECT_EQ(call(L"MaxSeverity", {}, DISPATCH_PROPERTYGET), S_OK);
  EXPECT_EQ(result, Variant(1));
  EXPECT_EQ(call(L"GetMessages", {Variant(1)}), S_OK);
  // Each message ends with a line break, even when it is the only one.
  EXPECT_EQ(result.text(), L"unlucky\n");
}

TEST_F(ScriptObject, SettingsAreProperties) {
  // Set as a number and under different capitals, the setting is read back as the text "77".
  EXPECT_EQ(call(L"autocommit", {Variant(77)}, DISPATCH_PROPERTYPUT), S_OK);
  EXPECT_EQ(call(L"AUTOCOMMIT", {}, DISPATCH_PROPERTYGET), S_OK);
  EXPECT_EQ(result.text(), L"77");
  // Two names lead to one setting: what is put as ClusterTolerance is read as XYTolerance.
  EXPECT_EQ(call(L"ClusterTolerance", {Variant(L"2 Meters")}, DISPATCH_PROPERTYPUT), S_OK);
  EXPECT_EQ(call(L"XYTolerance", {}, DISPATCH_PROPERTYGET), S_OK);
  EXPECT_EQ(result.text(), L"2 Meters");
  EXPECT_EQ(call(L"autoCommit", {Variant(L"often")}, DISPATCH_PROPERTYPUT), DISP_E_EXCEPTION);
  EXPECT_EQ(call(L"autoCommit", {Variant::null()}, DISPATCH_PROPERTYPUT), DISP_E_EXCEPTION);
  // An object that stands for no value sets nothing.
  EXPECT_EQ(call(L"extent", {object.argument()}, DISPATCH_PROPERTYPUT), DISP_E_EXCEPTION);
  // Clearing gives back an empty value here, not the text that was set before.
  EXPECT_EQ(call(L"ClearEnvironment", {Variant(L"XYTolerance")}), S_OK);
  EXPECT_EQ(call(L"XYTolerance", {}, DISPATCH_PROPERTYGET), S_OK);
  EXPECT_TRUE(result.isEmpty());
}

TEST(ScriptBase, AThreadHasOneWhileSomebodyHoldsIt) {
  // Held to the end of the test, so the object cannot be released and its address used again,
  // which would make the comparisons of pointers worthless.
  auto first = GpScriptBase::GetGpScriptBase();
  const auto second = GpScriptBase::GetGpScriptBase();
  EXPECT_EQ(first.get(), second.get());
  // The thread is joined at once, so first is still alive while the other thread compares with it.
  std::thread([&] { EXPECT_NE(GpScriptBase::GetGpScriptBase().get(), first.get()); }).join();
}

// Only an application that listens has a place for them: they are no messages of a run.
TEST(ScriptBase, CallbacksReachTheApplicationThatListens) {
  // Writes down everything it hears as type, space, text and semicolon. A null message leaves the
  // type at 0 and the text empty, which gives "0 ; ".
  struct Sink final : Object<IGeoprocessorCallbackSink> {
    HRESULT AddCallbackMessage(IGPMessage* message) override {
      qiroGPMessageType type{};
      BString text;
      if (message) message->get_Type(&type), message->get_Description(text.out());
      return heard += std::to_string(type) + " " + test::narrow(text.view()) + "; ", S_OK;
    }
    std::string heard;
  };
  const auto script = GpScriptBase::GetGpScriptBase();
  const auto callbacks = query<IGeoprocessorCallbacks>(script->GetGeoProcessor());
  const auto sink = make<Sink>();
  ASSERT_TRUE(callbacks);
  // Nobody listens yet, so the call fails, and its text must not turn up in what the sink hears
  // later.
  EXPECT_EQ(script->AddCallbackMessage(L"too early"), E_FAIL);
  callbacks->putref_CallbackSink(sink.get());
  EXPECT_EQ(script->AddCallbackMessage(L"half way"), S_OK);
  EXPECT_EQ(script->AddCallbackError(L"lost"), S_OK);
  EXPECT_EQ(script->AddNullMessage(), S_OK);
  // The sink is taken away before the test ends, and from then on the calls fail again as they did
  // at the start.
  callbacks->putref_CallbackSink(nullptr);
  EXPECT_EQ(script->AddNullMessage(), E_FAIL);
  EXPECT_EQ(sink->heard, "666 half way; 100 lost; 0 ; ");
}

TEST(ScriptBase, MessagesOfTheCatalogueAreAddedByTheirKeys) {
  const auto script = GpScriptBase::GetGpScriptBase();
  BString byKey, byCode;
  // The key NotCopied and the code 10026 stand for the same message, with a and b filled in in
  // that order.
  ASSERT_EQ(script->GenerateMessage2Args(qiroGPMessageTypeError, L"NotCopied", L"a", L"b", byKey.out()),
            S_OK);
  ASSERT_EQ(script->GenerateMessage2Args(qiroGPMessageTypeError, 10026, L"a", L"b", byCode.out()), S_OK);
  EXPECT_EQ(byKey.view(), L"a could not be copied to b.");
  EXPECT_EQ(byKey.view(), byCode.view());

  // The messages are expected on standard output. Only EXPECT is used until the capture ends,
  // since an ASSERT would leave the test with the output still captured.
  testing::internal::CaptureStdout();
  EXPECT_EQ(script->AddMessage(qiroGPMessageTypeWarning, L"EmptyOutput"), S_OK);
  EXPECT_EQ(script->AddMessage1Args(qiroGPMessageTypeError, L"NoSuchField", L"LANES"), S_OK);
  // An unknown key fails and prints nothing, as the expected output has just the two lines before
  // it.
  EXPECT_TRUE(FAILED(script->AddMessage(qiroGPMessageTypeError, L"NoSuchKey")));
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "WARNING: The output is empty.\nERROR: The table has no field named LANES.\n");
}

TEST(ScriptBase, ValidationGivesValuesBackAndKeepsFailures) {
  const auto script = GpScriptBase::GetGpScriptBase();
  ComPtr<IGPTool> tool;
  ASSERT_EQ(script->CheckMethod(L"Add_sums", tool.out()), S_OK);
  // The second argument is meant for b, since scripts do not pass the sum. Validation replaces
  // both in place with value objects of the type of their parameters.
  std::vector<Variant> arguments{Variant(2), Variant(L"40")};
  EXPECT_EQ(script->ValidateMethod(tool.get(), arguments, nullptr), S_OK);
  const auto first = query<IGPDouble>(arguments[0].object());
  double value = 0;
  ASSERT_TRUE(first);
  first->get_Value(&value);
  EXPECT_EQ(value, 2);
  EXPECT_TRUE(query<IGPDouble>(arguments[1].object()));  // that of the sum, which is the second parameter

  std::vector<Variant> wrong{Variant(L"many")};
  EXPECT_TRUE(FAILED(script->ValidateMethod(tool.get(), wrong, nullptr)));
  ComPtr<IGPMessages> messages;
  BString layer;
  // The failure of the validation before it is still known here, and comes back as the result.
  EXPECT_EQ(script->GetValidateMessages(messages.out()), E_FAIL);
  // Parameter names ignore case: the layer is set for "A" and found for "a". The tool has no c, so
  // setting one for it fails.
  EXPECT_EQ(script->SetSymbologyLayer(tool.get(), L"A", L"/maps/sums.lyr"), S_OK);
  EXPECT_EQ(script->GetSymbologyLayer(tool.get(), L"a", layer.out()), S_OK);
  EXPECT_EQ(layer, L"/maps/sums.lyr");
  EXPECT_TRUE(FAILED(script->SetSymbologyLayer(tool.get(), L"c", L"x.lyr")));
}

TEST(ScriptBase, RunsToolsWithNamedArguments) {
  const auto script = GpScriptBase::GetGpScriptBase();
  const auto arguments = create<IPropertySet>(CLSID_PropertySet);
  // Named arguments may mix names and positions. Here b is 40 by its name, and the position "0"
  // gives 2 to a.
  arguments->SetProperty(L"b", Variant(40));
  arguments->SetProperty(L"0", Variant(2));  // by its position
  ComPtr<IGPMessages> messages;
  ComPtr<IGPTool> tool;
  ComPtr<IArray> parameters;
  ComPtr<IGPValue> value;
  BString usage, answer;
  std::int32_t severity = 0;
  EXPECT_EQ(script->Execute(L"Add_sums", arguments.get(), nullptr, messages.out()), S_OK);
  EXPECT_TRUE(messages);
  EXPECT_TRUE(FAILED(script->Execute(L"Subtract", arguments.get(), nullptr, nullptr)));
  ASSERT_EQ(script->CheckMethod(L"Add_sums", tool.out()), S_OK);
  EXPECT_EQ(script->ToolUsage(tool.get(), usage.out()), S_OK);
  // The usage shows required parameters in angle brackets and optional ones in braces, and leaves
  // out the derived sum.
  EXPECT_EQ(usage, L"Add_sums(<a>, {b})");
  EXPECT_EQ(script->Command(L"Add_sums 2 40", answer.out()), S_OK);
  // An unknown tool in a command line gives S_FALSE, which SUCCEEDED would accept. The failure
  // shows in the severity of 2 that is read next.
  EXPECT_EQ(script->Command(L"Subtract 2 40", answer.out()), S_FALSE);
  EXPECT_OK(script->get_MaxSeverity(&severity));
  EXPECT_EQ(severity, 2);

  ASSERT_EQ(tool->get_ParameterInfo(parameters.out()), S_OK);
  // Index 2 because the sum comes before b. "#" then gives the default of that parameter, 1, while
  // "7" is taken as it stands.
  const auto b = elementAt<IGPParameter>(parameters.get(), 2);
  for (const auto& [given, text] : {std::pair{Variant(L"#"), L"1"}, {Variant(L"7"), L"7"}}) {
    EXPECT_EQ(script->CreateGPValueFromVariant(b.get(), given, value.out()), S_OK);
    EXPECT_EQ(test::textOf(value), text);
  }
  EXPECT_TRUE(FAILED(script->CreateGPValueFromVariant(b.get(), Variant(L"many"), value.out())));
  // The pointer held the value 7 from the last round of the loop, so the failed call must have
  // cleared it.
  EXPECT_FALSE(value);
}

TEST(ScriptBase, TheProgressBarMovesByItsSteps) {
  const auto script = GpScriptBase::GetGpScriptBase();
  EXPECT_EQ(script->SetProgressor(L"STEP", L"Counting", 10, 20, 2), S_OK);
  // A position of -1 asks for one more step. The bar starts at 10 and moves by 2, so it stands at
  // 12.
  EXPECT_EQ(script->SetProgressorPosition(-1), S_OK);
  ComPtr<ITrackCancel> tracker;
  std::int32_t position = 0;
  script->GetTrackCancel(tracker.out());
  query<IStepProgressor>(tracker)->get_Position(&position);
  EXPECT_EQ(position, 12);
  EXPECT_EQ(script->ResetProgressor(), S_OK);
  // The bar is already gone, which is answered with S_FALSE and not with an error. A kind of bar
  // that is not known gets the same answer.
  EXPECT_EQ(script->ResetProgressor(), S_FALSE);
  EXPECT_EQ(script->SetProgressor(L"spinner", L"", 0, 1, 1), S_FALSE);
  script->ResetProgressor();
}

class ScriptData : public test::Geodatabase {};

// Names without a folder mean the data there, for inputs and outputs, and for this call alone.
TEST_F(ScriptData, ACallMayHaveAWorkspaceOfItsOwn) {
  createPoints(L"points", 3);
  const auto script = GpScriptBase::GetGpScriptBase();
  // These settings go with a single call. The extent is itself only a name, "points", and is found
  // through the workspace of the same set although it was put in first.
  const auto settings = create<IPropertySet>(CLSID_PropertySet);
  settings->SetProperty(L"extent", Variant(L"points"));
  settings->SetProperty(L"workspace", Variant(folder.file(L"city.gdb").c_str()));
  ComPtr<IGPTool> tell, make;
  ASSERT_OK(script->CheckMethod(L"Tell_sums", tell.out()));
  ASSERT_OK(script->CheckMethod(L"Make_sums", make.out()));
  std::vector<Variant> in{L"points"}, out{L"made"};
  BString told;
  Variant made;
  EXPECT_OK(script->InvokeMethod(tell.get(), in, nullptr, settings.get(), nullptr));
  script->GetMessages(nullptr, told.out());
  // The tool must see the full path, although the script gave only the name.
  EXPECT_NE(told.view().find(L"in=" + folder.file(L"city.gdb/points")), std::wstring_view::npos)
      << test::narrow(told.view());
  // The three points span 0 0 2 2, which shows that the extent was taken from the data.
  EXPECT_NE(told.view().find(L" within 0 0 2 2"), std::wstring_view::npos) << test::narrow(told.view());
  // The tool makes nothing, and a warning tells that.
  EXPECT_EQ(script->InvokeMethod(make.get(), out, nullptr, settings.get(), &made), S_FALSE);
  // The name of an output is completed with the same workspace, even though no table was made.
  EXPECT_EQ(made.text(), folder.file(L"city.gdb/made").c_str());
  // The same name without the settings fails, so the workspace did not stay behind after the
  // earlier calls.
  EXPECT_TRUE(FAILED(script->InvokeMethod(tell.get(), in, nullptr, nullptr, nullptr)));
}

TEST_F(ScriptData, ExistenceAndLocksAreAnswers) {
  createPoints(L"points", 1);
  const auto script = GpScriptBase::GetGpScriptBase();
  const std::wstring path = folder.file(L"city.gdb/points"), raster = folder.file(L"dem.tif");
  // Needs the gdal_create program to be installed; without it the test stops here. It writes a
  // raster of two by two cells with the value 7.
  ASSERT_EQ(std::system(("gdal_create -q -outsize 2 2 -burn 7 '" + test::narrow(raster) + "'").c_str()), 0);
  // One thing can answer to several types: the points count as a feature class and as a table, the
  // raster also as a file. An unknown type does not rule anything out, and a path with nothing
  // there is not found.
  const struct {
    std::wstring path;
    const wchar_t* type;
    bool exists;
  } cases[] = {{path, L"", true},
               {path, L"FeatureClass", true},
               {path, L"Table", true},
               {path, L"RasterDataset", false},
               {raster, L"RasterDataset", true},
               {raster, L"FeatureClass", false},
               {raster, L"File", true},
               {folder.path().wstring(), L"Workspace", true},
               {path, L"NoSuchType", true},
               {path + L"2", L"", false}};
  for (const auto& c : cases) {
    Variant data(c.path.c_str()), type(c.type);
    VARIANT_BOOL exists = VARIANT_FALSE;
    // That nothing is there is an answer and not a failure, so the call must succeed in every row
    // and the flag alone differs. Describe, in contrast, fails for what does not exist.
    EXPECT_OK(script->Exists(&data, &type, &exists));
    EXPECT_EQ(exists != VARIANT_FALSE, c.exists) << test::narrow(c.path) << " " << test::narrow(c.type);
    ComPtr<IGpDescribeData> description;
    EXPECT_EQ(SUCCEEDED(script->Describe(&data, &type, description.out())), c.exists) << test::narrow(c.path);
  }
  // Who makes what is not there would replace the points, whichever layer is called so.
  const auto layer = create<IRasterLayer>(CLSID_RasterLayer);
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  LateBound gp(create<IDispatch>(CLSID_GeoprocessorObject));
  Variant isThere;
  layer->CreateFromFilePath(raster.c_str()), query<ILayer>(layer)->put_Name(L"points");
  utilities->AddLayer(query<ILayer>(layer).get());
  gp.put(L"workspace", folder.file(L"city.gdb").c_str());
  // A raster layer now has the same name as the feature class. The answer must still be true,
  // because the type asked for is found in the workspace.
  EXPECT_OK(gp.call(L"Exists", {L"points", L"FeatureClass"}, isThere));
  EXPECT_TRUE(isThere.boolean());
  // Taken out again so that later uses of the name "points" do not meet this layer.
  utilities->RemoveLayer(L"points");

  BString answer;
  EXPECT_OK(script->TestSchemaLock(path.c_str(), answer.out()));
  EXPECT_EQ(answer, L"TRUE");
  // An empty path is answered in words as well: the call succeeds, and the text is "ERROR".
  EXPECT_OK(script->TestSchemaLock(L"", answer.out()));
  EXPECT_EQ(answer, L"ERROR");
}

}  // namespace
}  // namespace qiro
