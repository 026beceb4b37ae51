// Every member of the scripting object, and the calls that script engines make beside them, answer the same
// in the script's own process and behind a host.
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/fields.h"
#include "platform/gp/result.h"
#include "qiro/scripting/gpscriptbase.h"
#include "tests/scripting/bothways.h"

namespace qiro {
namespace {

using test::Session;

// A put goes through Session::put with the first argument as the new value. A call hands over the
// whole argument list, and what it returns goes on to Session::contents.
enum class Way { call, put };
// One step of the script. With neither arguments nor a way given it is a plain call, so
// {L"GetMessages"} is a complete step. A put needs at least one argument, because the test reads
// arguments[0] without looking at the size.
struct Call {
  // Points to a literal in the list below and owns nothing.
  const wchar_t* member;
  std::vector<Variant> arguments = {};
  Way way = Way::call;
};

// In the geodatabase "city.gdb" with the points "points" and the table "plain".
std::vector<Call> everyMember(const String& folder) {
  // The settings file is written by SaveSettings and read by LoadSettings further down, so those
  // two steps must keep their order. The path in missing is one that the test itself does not
  // create.
  const String settings = folder + L"/all.settings", missing = folder + L"/missing";
  // The steps run from top to bottom in one session, and later answers build on earlier ones.
  // Add_sums with 13 leaves the warning that the message members then read; XYTolerance is put,
  // cleared and only then read; the second ResetProgressor finds the bar already taken away;
  // MessageCount is asked again after ClearMessages. A new step belongs where it does not change
  // what the following ones rely on.
  return {
      {L"Command", {L"Add_sums 13 1"}},
      {L"GetMessages"},
      {L"GetMessages", {Variant(1)}},
      {L"GetMessage", {Variant(0)}},
      {L"GetMessage", {Variant(77)}},
      {L"GetSeverity", {Variant(1)}},
      {L"GetReturnCode", {Variant(0)}},
      {L"GetReturnCode", {Variant(-2)}},
      {L"MessageCount"},
      {L"MaxSeverity"},
      {L"AddMessage", {L"said"}},
      {L"AddWarning", {L"warned"}},
      {L"AddError", {L"failed"}},
      {L"AddMessage1Args", {Variant(0), L"NoSuchField", L"LANES"}},
      {L"AddMessage1Args", {Variant(50), Variant(622), L"Near"}},
      {L"AddMessage1Args", {Variant(50), L"NoSuchKey", L"Near"}},
      {L"AddMessage2Args", {Variant(50), Variant(857), L"1", L"2"}},
      {L"AddReturnMessage", {Variant(0)}},
      {L"AddReturnMessage", {Variant(77)}},
      {L"XYTolerance", {L"2 Meters"}, Way::put},
      {L"XYTolerance", {L"wide"}, Way::put},
      {L"outputCoordinateSystem", {L"nowhere"}, Way::put},
      {L"ClearEnvironment", {L"XYTolerance"}},
      {L"ClearEnvironment", {L"noSuchSetting"}},
      {L"XYTolerance"},
      {L"SaveSettings", {settings}},
      {L"SaveSettings", {missing + L"/all.settings"}},
      {L"LoadSettings", {settings}},
      {L"OverwriteOutput", {Variant(true)}, Way::put},
      {L"OverwriteOutput", {L"maybe"}, Way::put},
      {L"OverwriteOutput"},
      {L"AddOutputsToMap", {Variant(false)}, Way::put},
      {L"AddOutputsToMap"},
      {L"TemporaryMapLayers", {Variant(false)}, Way::put},
      {L"TemporaryMapLayers"},
      {L"LogHistory", {Variant(true)}, Way::put},
      {L"LogHistory"},
      {L"AddCommandLineToolToResult", {Variant(false)}, Way::put},
      {L"AddCommandLineToolToResult"},
      {L"CreateRandomNumberGenerator", {Variant(7), L"STANDARD_C"}},
      {L"ScriptVersion"},
      {L"Exists", {L"points"}},
      {L"Exists", {L"points", L"Table"}},
      {L"Exists", {missing}},
      {L"Exists", {L""}},
      {L"TestSchemaLock", {folder + L"/city.gdb/points"}},
      {L"TestSchemaLock", {folder + L"/city.gdb"}},
      {L"TestSchemaLock", {folder}},
      {L"TestSchemaLock", {missing}},
      {L"TestSchemaLock"},
      {L"RefreshCatalog", {folder + L"/city.gdb"}},
      {L"RefreshCatalog", {missing}},
      {L"Describe", {L"plain"}},
      {L"Describe", {missing}},
      {L"ListFields", {L"points", L"N*", L"String"}},
      {L"ListFields", {missing}},
      {L"ListFields", {folder + L"/city.gdb"}},
      {L"ListIndexes", {L"points"}},
      {L"ListIndexes", {missing}},
      {L"SearchCursor", {L"points", L"NUM > 0", L"", L"NAME", L"NAME D"}},
      {L"SearchCursor", {L"points", L"NUM >", L"", L"", L""}},
      {L"SearchCursor", {L"points", L"", L"", L"NOTHING"}},
      {L"SearchCursor", {L"points", L"", L"", L"", L"NOTHING"}},
      {L"SearchCursor", {missing}},
      {L"UpdateCursor", {L"points", L"NUM < 2"}},
      {L"UpdateCursor", {L"points", L"NOTHING < 2"}},
      {L"InsertCursor", {L"plain"}},
      {L"InsertCursor", {folder + L"/city.gdb"}},
      {L"ListFeatureClasses"},
      {L"ListTables"},
      {L"ListDatasets", {L"", L"round"}},
      {L"ListRasters", {L"", L"all"}},
      {L"ListWorkspaces", {L"", L"round"}},
      {L"ListFiles"},
      {L"ListTools", {L"*_sums"}},
      {L"ListEnvironments", {L"XY*"}},
      {L"ListToolboxes", {L"S*"}},
      {L"ValidateFieldName", {L"two words", folder}},
      {L"GetLastErrorText"},
      {L"ValidateFieldName", {L"name", missing}},
      {L"ValidateTableName", {L"two words", folder}},
      {L"ValidateTableName", {L""}},
      {L"QualifyFieldName", {L"points.NAME"}},
      {L"QualifyTableName", {L"points", missing}},
      {L"ParseFieldName", {L"main.points.NAME"}},
      {L"ParseTableName", {L"main.points"}},
      {L"CreateScratchName", {L"new", L"", L"Table"}},
      {L"CreateScratchName", {L"new", L"", L"Table", missing}},
      {L"CreateUniqueName", {L"plain"}},
      {L"CreateUniqueName", {L"plain", missing}},
      {L"Usage", {L"Tell_sums"}},
      {L"Command", {L"Add_sums twelve"}},
      {L"Command", {L"Nothing_sums 1"}},
      {L"GetParameterName", {L"Nothing_sums", Variant(0)}},
      {L"Toolbox", {L"sums"}, Way::put},
      {L"Toolbox", {L"nothing"}, Way::put},
      {L"Toolbox"},
      {L"AddToolbox", {missing + L".tbx"}},
      {L"RemoveToolbox", {L"nothing"}},
      {L"ParameterCount"},
      {L"GetParameterAsText", {Variant(0)}},
      {L"GetParameterValues", {Variant(0)}},
      {L"SetParameterAsText", {Variant(0), L"text"}},
      {L"CopyParameter", {Variant(0), Variant(1)}},
      {L"GetSystemEnvironment", {L"HOME"}},
      {L"GetSystemEnvironment", {L"NO_SUCH_VARIABLE"}},
      {L"GetInstallInfo"},
      {L"GetInstallations"},
      {L"SetProgressor", {L"step", L"Counting", Variant(0), Variant(10), Variant(2)}},
      {L"SetProgressor", {L"round", L"Counting"}},
      {L"SetProgressorLabel", {L"Still counting"}},
      {L"SetProgressorPosition"},
      {L"SetProgressorPosition", {Variant(4)}},
      {L"ResetProgressor"},
      {L"ResetProgressor"},
      {L"ClearMessages"},
      {L"MessageCount"},
      {L"ResetEnvironments"},
      {L"Exists", {L"points"}},
  };
}

// The members that were not called. They are numbered from 1 without a gap: the number behind the last one
// belongs to nobody.
std::string forgotten(const std::vector<Call>& calls) {
  // This object only translates names into numbers. None of the listed steps is carried out on it.
  const auto gp = create<IDispatch>(CLSID_GeoprocessorObject);
  std::set<DISPID> called;
  DISPID id = 0;
  std::string missing;
  for (const Call& call : calls) {
    // GetIDsOfNames takes an array of names that are not const, hence the cast. One name is looked
    // up at a time.
    auto* name = const_cast<wchar_t*>(call.member);
    // Names that the object does not know are passed over. Numbers from 1000 on are kept out of
    // the set, since a single one would stretch the loop below up to it and report every number in
    // between as missing.
    if (SUCCEEDED(gp->GetIDsOfNames(GUID{}, &name, 1, 0, &id)) && id < 1000) called.insert(id);
  }
  DISPPARAMS none{};
  // The set is sorted, so its last element is the greatest number, and it must not be empty here.
  // With 1, 2 and 4 called, the loop adds "3 " to the text and leaves id at 5, which the check
  // below uses.
  for (id = 1; id <= *called.rbegin(); ++id)
    if (!called.contains(id)) missing += std::to_string(id) + " ";
  // The loop cannot see a member numbered above the greatest one called. Asking for the next
  // number finds it: any answer but DISP_E_MEMBERNOTFOUND means that a member was added there
  // without a step in the list.
  if (gp->Invoke(id, GUID{}, 0, DISPATCH_METHOD, &none, nullptr, nullptr, nullptr) != DISP_E_MEMBERNOTFOUND)
    missing += std::to_string(id) + " and more";
  return missing;
}

// Supplies the data that the steps name without a path. The table has nothing but its OBJECTID
// field, and its name is also the one that CreateUniqueName is asked about while it is taken.
class EveryMember : public test::BothWays {
 protected:
  void SetUp() override {
    BothWays::SetUp();
    createPoints(L"points", 3);
    createTable(L"plain", test::makeFields({test::makeField(L"OBJECTID", qiroFieldTypeOID)}));
  }
};

TEST_F(EveryMember, AnswersTheSame) {
  std::vector<Call> calls = everyMember(folder.path().wstring().c_str());
  const std::string told = run([&](Session& s) {
    // Set before the first step, because names such as "points" and "plain" have no folder and are
    // looked up in the workspace.
    s.put(L"workspace", at(L"city.gdb").c_str());
    for (const Call& call : calls) {
      if (call.way == Way::put) {
        s.put(call.member, call.arguments[0]);
      } else {
        s.contents(s.call(call.member, call.arguments));
      }
    }
  });
  // Added after the run, so it is not carried out there, yet its number still counts as covered in
  // forgotten().
  calls.push_back({L"IsScriptTool"});  // tells the one way from the other
  EXPECT_EQ(forgotten(calls), "") << "no call for the members with these numbers";
  // Equal answers alone would not show that the steps did anything, so a few are checked by their
  // text. The Add tool warns "unlucky" for 13, and severity 1 selects that warning. The numbers
  // before the colons match the VARIANT types, 3 for a 32-bit integer and 8 for a string.
  EXPECT_HAS(told, "GetMessages(3:1, ) = 8:unlucky");
  EXPECT_HAS(told, "OverwriteOutput := 8:maybe ! 'maybe' is given where true or false is expected.");
  // The folder of the test appears as DATA, which keeps the expected text free of a path that
  // changes from run to run.
  EXPECT_HAS(told, "TestSchemaLock(8:DATA/city.gdb/points, ) = 8:TRUE");
}

// What script engines and other parts of the library ask the scripting object itself.
TEST_F(EveryMember, HasTheSameCallsBehindIt) {
  // A dataset is told by its name, since a pointer would say nothing comparable about it. For an
  // object that is no dataset the text stays empty.
  const auto described = [](IUnknown* object) {
    BString name;
    if (const auto dataset = query<IDataset>(object)) dataset->get_Name(name.out());
    return Variant(name);
  };
  run([&](Session& s) {
    // Fetched inside the function, so it is held only while the function runs.
    const auto script = GpScriptBase::GetGpScriptBase();
    for (const wchar_t* const place : {L"city.gdb/points", L"city.gdb", L"missing", L""}) {
      const String path = at(place).c_str();
      ComPtr<IName> name;
      ComPtr<IUnknown> opened, decoded;
      ComPtr<IGPValue> value;
      Variant text(path);
      // The result is not looked at; whether a name object came back decides how the next two
      // lines go on.
      script->GetNameObjectFromLocation(path, name.out());
      s.note(L"named", name ? S_OK : E_FAIL);
      if (name) s.note(L"opened by name", name->Open(opened.out()), described(opened.get()));
      s.note(L"opened by path", script->OpenFromLocation(path, opened.out()), described(opened.get()));
      script->Variant2GPValue(&text, nullptr, value.out());
      // A text that could not be turned into a value leaves the pointer null, and there is nothing
      // to open then.
      if (value) s.note(L"opened", script->Open(value.get(), decoded.out()), described(decoded.get()));
    }
    ComPtr<IGPTool> tool;
    BString layer;
    // A failing assertion returns from this function only, not from the test around it. The tool
    // is needed by all calls that follow.
    ASSERT_OK(script->CheckMethod(L"Add_sums", tool.out()));
    s.note(L"symbology set", script->SetSymbologyLayer(tool.get(), L"a", L"a.lyr"));
    s.note(L"symbology", script->GetSymbologyLayer(tool.get(), L"a", layer.out()), Variant(layer));
    for (const wchar_t* const number : {L"12", L"twelve", L""}) {
      // Built anew for each text, because ValidateMethod replaces the arguments with value
      // objects. Only "12" can be read as the number that the parameter a wants.
      std::vector<Variant> arguments{number};
      s.note(L"validated", script->ValidateMethod(tool.get(), arguments, nullptr));
      s.call(L"GetMessages");
    }
  });
}

}  // namespace
}  // namespace qiro
