// What the sample tools say before they run: names for outputs that nobody named, what these will look like,
// and what is wrong with a value, at its parameter.
#include <mutex>
#include <set>
#include <thread>

#include "platform/geodatabase/dataelement.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/result.h"
#include "platform/gp/scriptobject.h"
#include "platform/gp/tooledit.h"
#include "platform/text/filesystempath.h"
#include "qiro/server/taskanalysis.h"
#include "qiro/support/latebound.h"
#include "tests/server/towntools.h"
#include "tests/support/geodatabase.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// Asks tools to validate their parameters and checks the output names, fields and messages that
// come back, in one test against what a real run then makes. validate looks up a tool, takes its
// parameters, fills them through give and leaves both parameters and messages in the fixture,
// where value, fieldsOf and told read them by parameter index. These helpers therefore speak of
// the latest validation. Other tests drive the scripting object or the analysis of a task instead,
// on the same geodatabase with its three places.
class ToolValidation : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    createPoints(L"places", 3);
    geoprocessor->SetEnvironment(L"workspace", Variant(folder.file(L"city.gdb").c_str()));
    query<IGeoProcessorImpl>(geoprocessor)->get_EnvironmentManager(environments.out());
    create<IGPUtilities>(CLSID_GPUtilities)->put_CurrentWorkspace(folder.file(L"city.gdb").c_str());
  }
  // Sets the values in the order of the parameters; null leaves one as it is.
  void validate(const wchar_t* name, std::initializer_list<const wchar_t*> values) {
    ComPtr<IGPTool> tool;
    ASSERT_OK(query<IGeoProcessorImpl>(geoprocessor)->FindTool(name, tool.out()));
    ASSERT_OK(tool->get_ParameterInfo(parameters.out()));
    give(values);
    ASSERT_OK(tool->Validate(parameters.get(), VARIANT_TRUE, environments.get(), messages.out()));
  }
  void give(std::initializer_list<const wchar_t*> values) {
    std::int32_t index = 0;
    for (const wchar_t* const text : values) {
      // The index moves on for null too, so {places, null, 5} fills parameters 0 and 2.
      const auto parameter = elementAt<IGPParameter>(parameters.get(), index++);
      ComPtr<IGPDataType> type;
      ComPtr<IGPValue> value;
      parameter->get_DataType(type.out());
      // A text that the type refuses is passed over in silence, just like null.
      if (!text || FAILED(type->CreateValue(text, value.out()))) continue;
      query<IGPParameterEdit>(parameter)->putref_Value(value.get());
      // Marks the value as given by somebody, which keeps validation from replacing an output with
      // a name of its own.
      query<IGPParameterEdit>(parameter)->put_Altered(VARIANT_TRUE);
    }
  }
  ComPtr<IGPValue> value(std::int32_t index) {
    ComPtr<IGPValue> held;
    GPFunctionBase::UnpackGPValue(parameters.get(), index, held.out());
    return held;
  }
  std::string fieldsOf(std::int32_t index) {
    ComPtr<IFields> fields;
    std::int32_t count = 0;
    std::string names;
    // A value that describes no table gives an empty text, and so does one without fields.
    if (const auto table = query<IDETable>(value(index))) table->get_Fields(fields.out());
    if (fields) fields->get_FieldCount(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IField> field;
      BString name;
      fields->get_Field(i, field.out());
      field->get_Name(name.out());
      names += (i ? " " : "") + narrow(name.view());
    }
    return names;
  }
  // Message and parameter share the index, so told(1) is what was said of the second parameter.
  std::string told(std::int32_t index) { return narrow(summaryOf(messages.get(), index).view()); }

  ComPtr<IGeoProcessor> geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
  ComPtr<IGPEnvironmentManager> environments;
  ComPtr<IArray> parameters;
  ComPtr<IGPMessages> messages;
};

TEST_F(ToolValidation, NamesOutputsAndShowsTheirFields) {
  const struct {
    const wchar_t* tool;
    // What is given, in parameter order; the output is left out or null so that the tool has to
    // name it.
    std::initializer_list<const wchar_t*> values;
    std::int32_t output;
    // Input, underscore and tool name, so places and CopyFeatures make places_CopyFeatures in the
    // workspace.
    const wchar_t* name;
    // A name that comes from both inputs gets a number the second time, as in NUM and NUM_1.
    const char* fields;
  } cases[] = {
      {L"CopyFeatures_sample", {L"places"}, 1, L"places_CopyFeatures", "OBJECTID Shape NUM NAME"},
      {L"CountFeatures_sample", {L"places", L"NAME"}, 2, L"places_CountFeatures", "OBJECTID VALUE FEATURES"},
      {L"Near_sample",
       {L"places", L"places"},
       2,
       L"places_Near",
       "OBJECTID IN_FID NEAR_FID NEAR_DIST NEAR_X NEAR_Y NEAR_ANGLE"},
      {L"Clip_sample", {L"places", L"places"}, 2, L"places_Clip", "OBJECTID Shape NUM NAME"},
      {L"Intersect_sample",
       {L"places", L"places"},
       2,
       L"places_Intersect",
       "OBJECTID FID_places Shape NUM NAME FID_places_1 NUM_1 NAME_1"},
      {L"Tabulate_sample",
       {L"places", L"places"},
       2,
       L"places_Tabulate",
       "OBJECTID FID_places NUM NAME FID_places_1 NUM_1 NAME_1 POINTS PERCENTAGE"},
      {L"Zones_sample", {L"places", nullptr, L"5"}, 1, L"places_Zones", "OBJECTID PARTITION SHAPE"},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(narrow(each.tool));
    validate(each.tool, each.values);
    EXPECT_EQ(textOf(value(each.output).get()), folder.file(L"city.gdb/") + each.name);
    EXPECT_EQ(fieldsOf(each.output), each.fields);
    ComPtr<ISpatialReference> reference;
    // Outputs that are plain tables have no such interface and are passed over; the others must
    // already know their spatial reference.
    if (const auto place = query<IDEGeoDataset>(value(each.output))) {
      place->get_SpatialReference(reference.out());
      EXPECT_TRUE(reference);
    }
  }
}

// In a form, values change one by one.
TEST_F(ToolValidation, NamesOutputsAnewWhenTheirInputsChange) {
  createPoints(L"trees", 2);
  // Does what a form does: sets one value of the parameters at hand and marks it as altered. Null
  // empties it.
  const auto change = [&](std::int32_t index, const wchar_t* name) {
    const auto parameter = elementAt<IGPParameterEdit>(parameters.get(), index);
    ASSERT_OK(parameter->putref_Value(valueOf(L"GPFeatureLayer", name).get()));
    ASSERT_OK(parameter->put_Altered(VARIANT_TRUE));
  };
  // Validates the same parameters again rather than fresh ones, so the name proposed before and
  // the marks are still there to be judged.
  const auto proposed = [&] {
    ComPtr<IGPTool> tool;
    EXPECT_OK(query<IGeoProcessorImpl>(geoprocessor)->FindTool(L"CopyFeatures_sample", tool.out()));
    EXPECT_OK(tool->Validate(parameters.get(), VARIANT_TRUE, environments.get(), messages.out()));
    return narrow(FileSystemPath(textOf(value(1).get())).GetFile().view());
  };
  validate(L"CopyFeatures_sample", {L"places"});
  change(0, L"trees");
  EXPECT_EQ(proposed(), "trees_CopyFeatures");
  // From here on the name is taken. It stays all the same while the input does, as it already
  // stands in the parameter.
  createPoints(L"trees_CopyFeatures", 1);
  EXPECT_EQ(proposed(), "trees_CopyFeatures") << "what a run has made stays its output";
  change(0, L"places");
  EXPECT_EQ(proposed(), "places_CopyFeatures");
  // Marks the proposed name as somebody's choice, so the next change of input must leave it alone.
  ASSERT_OK(elementAt<IGPParameterEdit>(parameters.get(), 1)->put_Altered(VARIANT_TRUE));
  change(0, L"trees");
  EXPECT_EQ(proposed(), "places_CopyFeatures") << "somebody wants that name";
  // Gives the naming back to the tool: although change marks the output as altered, an empty value
  // is nobody's choice. trees_CopyFeatures exists by now, so the next free name ends in 2.
  change(1, nullptr);
  EXPECT_EQ(proposed(), "trees_CopyFeatures2");
  change(0, L"places");
  EXPECT_EQ(proposed(), "places_CopyFeatures") << "and nobody does who has emptied it";
}

TEST_F(ToolValidation, TellsAtTheParameterWhatIsWrong) {
  const struct {
    const wchar_t* tool;
    std::initializer_list<const wchar_t*> values;
    // Where the message must appear: 1 for the unknown field COLOUR, which is the second value
    // given.
    std::int32_t index;
    // A part of the message, a word or a number. All cases with 100/670 name an input again as the
    // output, the last one in other letter case.
    const char* message;
  } cases[] = {
      {L"CountFeatures_sample", {L"places", L"COLOUR"}, 1, "COLOUR"},
      {L"CountFeatures_sample", {L"places", L"NAME", L"places"}, 2, "100/670"},
      {L"Near_sample", {L"places", L"places", nullptr, L"-5"}, 3, "-5"},
      {L"Zones_sample", {L"places", nullptr, L"-5"}, 2, "-5"},
      {L"Zones_sample", {L"places", L"places", L"5"}, 1, "100/670"},
      {L"Zones_sample", {L"places", L"/tmp/zones.shp", L"5"}, 1, "geodatabase"},
      {L"SelectByLocation_sample", {L"places", L"BESIDE", L"places"}, 1, "BESIDE"},
      {L"Intersect_sample", {L"nothing", L"places", L"places"}, 2, "100/669"},
      {L"CopyRaster_management", {nullptr, L"a_name_that_is_too_long"}, 1, "100/"},
      {L"CopyRaster_management", {L"/data/land.tif", L"/data/LAND.TIF"}, 1, "100/670"},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(narrow(each.tool));
    validate(each.tool, each.values);
    EXPECT_NE(told(each.index).find(each.message), std::string::npos) << told(each.index);
  }
}

// A field as "Shape:7(0) 13zm 3857": its type and length, and of shapes the kind, heights and system.
std::string summaryOfFields(IFields* fields) {
  std::string text;
  std::int32_t count = 0, length = 0, code = 0;
  if (fields) fields->get_FieldCount(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    ComPtr<IGeometryDef> shapes;
    ComPtr<ISpatialReference> system;
    BString name;
    auto type = qiroFieldTypeUnknown;
    auto kind = qiroGeometryAny;
    VARIANT_BOOL hasZ = VARIANT_FALSE, hasM = VARIANT_FALSE;
    fields->get_Field(i, field.out());
    field->get_Name(name.out()), field->get_Type(&type), field->get_Length(&length);
    if (type != qiroFieldTypeString) length = 0;  // a number's is its storage's
    text += narrow(name.view()) + ":" + std::to_string(type) + "(" + std::to_string(length) + ") ";
    // Other types are done here; a geometry field gets its kind, heights and system appended.
    if (type != qiroFieldTypeGeometry || FAILED(field->get_GeometryDef(shapes.out()))) continue;
    shapes->get_GeometryType(&kind), shapes->get_HasZ(&hasZ), shapes->get_HasM(&hasM);
    shapes->get_SpatialReference(system.out());
    if (system) system->get_FactoryCode(&code);
    text += std::to_string(kind) + (hasZ ? "z" : "") + (hasM ? "m " : " ") + std::to_string(code) + " ";
  }
  return text;
}

// Whoever builds a chain of tools chooses fields before there are any.
TEST_F(ToolValidation, ShowsWhatTheRunMakes) {
  ComPtr<IFeatureDataset> set;
  ASSERT_OK(features->CreateFeatureDataset(L"set", spatialReferenceOf(3857).get(), set.out()));
  const auto shape = shapeField(qiroGeometryPoint);
  ComPtr<IGeometryDef> definition;
  // Adds heights to the points: the definition is taken from the field, changed and handed back,
  // which must be done before the class is created from these fields.
  shape->get_GeometryDef(definition.out());
  query<IGeometryDefEdit>(definition)->put_HasZ(VARIANT_TRUE);
  query<IFieldEdit>(shape)->putref_GeometryDef(definition.get());
  const auto fields = makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shape,
                                  makeField(L"KEY", qiroFieldTypeGlobalID, 0, false),
                                  makeField(L"PICTURE", qiroFieldTypeBlob),
                                  makeField(L"A_LONG_DESCRIPTION", qiroFieldTypeString, 2000)});
  ComPtr<IFeatureClass> posts;
  ASSERT_OK(features->CreateFeatureClass(L"posts", fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape",
                                         L"", posts.out()));
  LateBound gp(create<IDispatch>(CLSID_GeoprocessorObject));
  const std::wstring there = folder.path().wstring() + L"/";
  // A geodatabase, a dataset inside it, and a folder of files; list names the table that
  // CountFeatures makes.
  const std::pair<std::wstring, std::wstring> places[] = {
      {L"copy", L"list"}, {L"set/copy_in_set", L"list"}, {there + L"copy.shp", there + L"list.dbf"}};
  gp.put(L"workspace", folder.file(L"city.gdb").c_str());
  gp.put(L"OverwriteOutput", true);
  for (int round = 0; round < 2; ++round) {  // what lies there by now says nothing of the next run
    for (const auto& [copy, list] : places) {
      // Copy and Clip write to the same name, so Clip meets an existing output even in the first
      // round.
      const struct {
        const wchar_t* tool;
        std::initializer_list<const wchar_t*> values;
        std::int32_t output;
      } runs[] = {{L"CopyFeatures_sample", {L"posts", copy.c_str()}, 1},
                  {L"Clip_sample", {L"posts", L"places", copy.c_str()}, 2},
                  {L"CountFeatures_sample", {L"posts", L"A_LONG_DESCRIPTION", list.c_str()}, 2}};
      for (const auto& run : runs) {
        SCOPED_TRACE(narrow(run.tool) + " " + narrow(copy));
        // Validation comes before the run, and its fields are fetched before the tool writes
        // anything, so a forecast is compared with the outcome.
        validate(run.tool, run.values);
        ComPtr<IFields> shown, made;
        query<IDETable>(value(run.output))->get_Fields(shown.out());
        Variant result, path;
        const std::vector<Variant> arguments(run.values.begin(), run.values.end());
        ASSERT_OK(gp.call(run.tool, arguments, result)) << narrow(gp.thrown().view());
        ComPtr<IUnknown> opened;
        // Opens the path that the run itself returns, not the one asked for.
        ASSERT_OK(LateBound(result).get(L"ReturnValue", path));
        ASSERT_OK(create<IGPUtilities>(CLSID_GPUtilities)->OpenDatasetFromPath(path.text(), opened.out()));
        query<IClass>(opened)->get_Fields(made.out());
        EXPECT_EQ(summaryOfFields(shown.get()), summaryOfFields(made.get()));
      }
    }
  }
}

// Others have scratch places of their own, and a task tests what its tool does not.
TEST_F(ToolValidation, ExaminesTasksForThoseWhoGetThem) {
  createPoints(L"made", 1);
  const std::wstring city = folder.file(L"city.gdb"), heights = sampleData("elevation.tif").wstring();
  const struct {
    const wchar_t* tool;
    std::initializer_list<const wchar_t*> values;
    // Empty where the analysis must find nothing. Then hasErrors has to be false, and the search
    // below for an empty text succeeds anyway.
    const char* fault;
  } cases[] = {{L"CopyFeatures_sample", {L"places", L"made"}, "already exists"},
               {L"CopyFeatures_sample", {L"places", L"%scratchWorkspace%/made"}, ""},
               {L"ZoneTable_raster", {L"places", L"LOST", heights.c_str()}, "no field named LOST"}};
  ComPtr<IGPToolbox> toolbox;
  ComPtr<IGPTool> tool, task;
  ASSERT_OK(toolboxesIn(folder.path().wstring())->CreateToolbox(L"Tasks", L"tasks", toolbox.out()));
  ASSERT_OK(toolbox->CreateTool(qiroGPToolKindTask, L"Job", L"", L"", L"", nullptr, task.out()));
  for (const auto& [name, values, fault] : cases) {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    const auto found = create<IGPMessages>(CLSID_GPMessages);
    bool hasErrors = false;
    ASSERT_OK(query<IGeoProcessorImpl>(geoprocessor)->FindTool(name, tool.out()));
    ASSERT_OK(process->putref_Tool(tool.get()));
    // Fills the fixture's member with the parameters of the process, so that give sets the values
    // there.
    ASSERT_OK(process->get_Parameters(parameters.out()));
    give(values);
    // Workspace and scratch workspace are the same geodatabase. Both names for made thus lead to
    // one existing table, and it is the variable in the second that makes it no fault.
    ASSERT_OK(process->putref_EnvironmentManager(
        test::environments({{L"workspace", city.c_str()}, {L"scratchWorkspace", city.c_str()}}).get()));
    // The one task is given a new process in each turn and stored before its toolbox is analysed.
    ASSERT_OK(query<IGPTask>(task)->putref_Process(process.get()));
    ASSERT_OK(task->Store());
    GeoprocessingUtil::AnalyzeTasksForExecution(toolbox.get(), true, false, false, found.get(), &hasErrors);
    messages = found;
    EXPECT_EQ(hasErrors, *fault != 0) << told(0);
    EXPECT_NE(told(0).find(fault), std::string::npos) << told(0);
  }
}

// A script may leave outputs out; a name that is taken is not proposed again.
TEST_F(ToolValidation, RunsWithTheNameThatItProposed) {
  LateBound gp(create<IDispatch>(CLSID_GeoprocessorObject));
  gp.put(L"workspace", folder.file(L"city.gdb").c_str());
  Variant result;
  // The first run takes places_CopyFeatures; with that name taken, the second must go to
  // places_CopyFeatures2, which then holds the three places.
  for (int i = 0; i < 2; ++i) ASSERT_OK(gp.call(L"CopyFeatures_sample", {L"places"}, result));
  EXPECT_EQ(askSqlite(file(), "SELECT count(*) FROM places_CopyFeatures2"), "3");
}

TEST_F(ToolValidation, WhoRunsBesideOthersGetsNamesOfHisOwn) {
  constexpr int kThreads = 4, kRuns = 5;
  std::vector<std::thread> threads;
  std::mutex mutex;
  std::set<std::wstring> results;
  for (int i = 0; i < kThreads; ++i)
    threads.emplace_back([&] {
      LateBound gp(create<IDispatch>(CLSID_GeoprocessorObject));
      gp.put(L"workspace", folder.file(L"city.gdb").c_str());
      // Even with overwriting allowed, no run may get a name that another has got.
      gp.put(L"OverwriteOutput", true);
      Variant result;
      for (int run = 0; run < kRuns; ++run) {
        EXPECT_OK(gp.call(L"CopyFeatures_sample", {L"places"}, result));
        // Guards the set alone; the tool runs before the lock is taken, so the runs can overlap.
        const std::lock_guard lock(mutex);
        // A name given twice would be kept once and show as fewer than 4 * 5 = 20 results.
        results.emplace(result.text().view());
      }
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(results.size(), kThreads * kRuns);
}

}  // namespace
}  // namespace qiro::test
