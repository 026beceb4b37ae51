// What a tool's run does to data that lies where its output goes: the sample tools, called by name.
#include <sys/stat.h>
#include <unistd.h>

#include <fstream>
#include <future>

#include "platform/carto/layer.h"
#include "platform/com/variantarray.h"
#include "platform/geodatabase/selection.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/scriptobject.h"
#include "platform/gp/tooledit.h"
#include "platform/os/files.h"
#include "platform/os/utf8.h"
#include "qiro/support/latebound.h"
#include "tests/support/askedtracker.h"
#include "tests/support/busyclient.h"
#include "tests/support/fulldisk.h"
#include "tests/support/geodatabase.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// Runs the sample tools by name through one geoprocessor and then looks at what the geodatabase
// and the folder around it hold. Each test starts from two point tables of different sizes, with
// the workspace set and overwriting allowed. A run leaves its messages in a text that the next run
// clears, so a check of the messages belongs directly after the run it is about. Rows are counted
// by SQL beside the tools, so that a tool does not vouch for its own work. The tests on the
// derived fixtures repeat this for several kinds of geodatabase or on a server alone.
class ToolRunsIntoAFile : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    // Names would mean the layers that other tests of the process have left.
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    // The inner loop removes one name until the call no longer answers S_OK, so that several
    // layers of the same name all go. "lots" is in the list because the model test makes a table
    // of that name.
    for (const wchar_t* const name : {L"places", L"old", L"lots"}) {
      while (utilities->RemoveLayer(name) == S_OK) continue;
    }
    // The counts differ on purpose: after a copy of places to old, 3 rows mean that old was
    // replaced and 5 that it was left alone. NUM counts from 0, so places has 0, 1, 2 and old has
    // 0 to 4.
    createPoints(L"places", 3);
    createPoints(L"old", 5);
    set(L"workspace", path());
    // With this on, an output that exists may be replaced. The test of scratch names turns it off
    // again.
    query<IGPEnvironmentManagerSettings>(environments())->put_OverwriteOutput(VARIANT_TRUE);
  }
  ComPtr<IGPEnvironmentManager> environments() {
    ComPtr<IGPEnvironmentManager> found;
    query<IGeoProcessorImpl>(geoprocessor)->get_EnvironmentManager(found.out());
    return found;
  }
  // A failed assertion here ends only this helper: the test is marked as failed but goes on with
  // the old setting.
  void set(const wchar_t* name, const std::wstring& value) {
    ASSERT_OK(geoprocessor->SetEnvironment(name, Variant(value.c_str())));
  }
  // Gives the values to the tool by position, each as a text, and returns the tool's HRESULT
  // unjudged, since many tests expect a failure. A value that is an object cannot go this way; the
  // layer test fills its own array.
  HRESULT run(const wchar_t* tool, const std::vector<std::wstring>& values, ITrackCancel* cancel = nullptr) {
    const auto list = create<IVariantArray>(CLSID_VariantArray);
    for (const std::wstring& value : values) list->Add(Variant(value.c_str()));
    ComPtr<IGeoProcessorResult> result;
    ComPtr<IGPMessages> messages;
    const HRESULT hr = geoprocessor->Execute(tool, list.get(), cancel, result.out());
    // The messages are fetched whatever the HRESULT is, because the failures are what most checks
    // of the text are about. Without a result the text stays empty and tells() finds nothing.
    if (result) result->get_Messages(messages.out());
    told.clear();
    std::int32_t count = 0;
    if (messages) messages->get_Count(&count);
    for (std::int32_t i = 0; i < count; ++i) told += narrow(summaryOf(messages.get(), i).view()) + "\n";
    return hr;
  }
  bool tells(const char* text) const { return told.find(text) != std::string::npos; }
  // The quotes keep the case of the name and allow a space in it. The answer is a text, so it is
  // compared with "3" and not with 3.
  std::string rowsIn(const char* table) { return ask(std::string("SELECT count(*) FROM \"") + table + "\""); }

  ComPtr<IGeoProcessor> geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
  std::string told;
};

// Tests written with TEST_P on this class run once for each kind. Those written with TEST_F on the
// base class run once, with the kind that the fixture has by itself.
class ToolRuns : public OfEveryKind<ToolRunsIntoAFile> {};
INSTANTIATE_FOR_KINDS(ToolRuns);

TEST_P(ToolRuns, AnOutputReplacesATableAndNothingElse) {
  ComPtr<IFeatureDataset> transport;
  ASSERT_OK(features->CreateFeatureDataset(L"transport", nullptr, transport.out()));
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
                ->Create(folder.path().wstring().c_str(), L"other", nullptr, 0, nullptr));
  CreateDirectoryW(folder.file(L"papers"));
  std::ofstream(folder.path() / "papers" / "letter.txt") << "kept";
  std::ofstream(folder.path() / "plan.pdf") << "kept";
  // A folder, a plain file, another geodatabase and a feature dataset: things that are there but
  // are no tables. Each must be refused with its path in the message, and the checks after the
  // loop find all of them still in place.
  for (const std::wstring& place :
       {folder.file(L"papers"), folder.file(L"plan.pdf"), folder.file(L"other.gdb"), path(L"transport")}) {
    EXPECT_TRUE(FAILED(run(L"CopyFeatures_sample", {L"places", place}))) << narrow(place);
    EXPECT_TRUE(tells(narrow(place).c_str())) << told;
  }
  EXPECT_TRUE(FileExists(folder.file(L"papers/letter.txt")));
  EXPECT_TRUE(FileExists(folder.file(L"plan.pdf")));
  EXPECT_TRUE(FileExists(folder.file(L"other.gdb/geodatabase.gpkg")));
  EXPECT_OK(features->OpenFeatureDataset(L"transport", transport.out()));

  // Under every name that an output may have.
  for (const std::wstring& place : {std::wstring(L"old"), path(L"old"), folder.file(L"roads"),
                                    folder.file(L"roads"), folder.file(L"roads.shp")}) {
    // roads comes twice in the list: the first run makes the shapefile and the second has to
    // replace it. The third run means the same one by its full file name.
    EXPECT_OK(run(L"CopyFeatures_sample", {L"places", place})) << narrow(place) << "\n" << told;
  }
  EXPECT_EQ(rowsIn("old"), "3");
  ComPtr<IEnumDatasetName> left;
  ComPtr<IDatasetName> name;
  int classes = 0;
  // Lists the feature classes outside of feature datasets. Only places and old may be there, since
  // roads lies in the folder; a draft or a set-aside old table would make it 3.
  ASSERT_OK(workspace->get_DatasetNames(qiroDTFeatureClass, left.out()));
  while (left->Next(name.out()) == S_OK) ++classes;
  EXPECT_EQ(classes, 2);  // what was replaced is gone
}

// The index that writes the rows of Near goes after the draft of the output.
TEST_P(ToolRuns, AnOldTableComesBackThoughItsWriterOutlivesTheDraft) {
  createPoints(L"many", 2000);
  std::vector<std::wstring> tables = {path(L"nearest"), L"in_memory/nearest"};
  // For a file the geodatabase is also copied to a lone .gpkg, so that the output lies in a
  // database other than the one of the workspace.
  if (kind() == Kind::file) {
    std::filesystem::copy_file(file(), folder.path() / "other.gpkg");
    tables.push_back(folder.file(L"other.gpkg/nearest"));
  }
  for (const std::wstring& table : tables) {
    // The old output: one row for each of the 5 features. That number has to be there again after
    // the broken run.
    ASSERT_OK(run(L"Near_sample", {L"old", L"old", table})) << told;
    int asked = 0;
    // A rehearsal to learn how often the tool asks whether to go on. The tracker remembers the
    // latest number and lets the run finish, and the output goes to in_memory, so the table under
    // test is not touched.
    const auto all = make<AskedTracker>([&](int time) { return (asked = time) > 0; });
    ASSERT_OK(run(L"Near_sample", {L"many", L"many", L"in_memory/all"}, all.get())) << told;
    ASSERT_GT(asked, 4000);  // for each feature, first as one that others are near to
    // Stops the same work 500 questions before its end. With 4001 questions that is at 3501, well
    // past the first 2000, so the run breaks off during the second pass over the features.
    const auto stop = make<AskedTracker>([&](int time) { return time < asked - 500; });
    EXPECT_TRUE(FAILED(run(L"Near_sample", {L"many", L"many", table}, stop.get())));
    ComPtr<IUnknown> left;
    // Opened by path and not counted by SQL, because one of the tables is in memory and another in
    // a different file.
    ASSERT_OK(create<IGPUtilities>(CLSID_GPUtilities)->OpenDatasetFromPath(table.c_str(), left.out()));
    EXPECT_EQ(count(query<ITable>(left).get()), 5) << narrow(table);
  }
}

TEST_F(ToolRunsIntoAFile, WhatMayNotBeChangedIsNamed) {
  // Rights are checked when a file is opened, so a connection that is still open could go on
  // writing after the chmod.
  closeWorkspace();
  // The outer folder stays open to all, so that the other user can reach the geodatabase. The
  // geodatabase's folder and its file are both closed to writing.
  const std::pair<std::filesystem::path, mode_t> rights[] = {
      {folder.path(), 0755}, {folder.path() / "city.gdb", 0555}, {file(), 0444}};
  for (const auto& [path, right] : rights) chmod(path.c_str(), right);
  const uid_t user = geteuid();
  // Only the effective user changes, which lets root come back below. For anybody else the call
  // sets the user that is already set and does nothing.
  ASSERT_EQ(seteuid(user == 0 ? 65534 : user), 0);  // root may write whatever the folder says
  for (const std::wstring condition : {L"", L"NUM > 1"}) {
    EXPECT_TRUE(FAILED(run(L"DeleteFeatures_sample", {L"old", condition})));
    EXPECT_TRUE(tells("city.gdb/old cannot be changed because it is read-only.")) << told;
  }
  // Has to come before the chmod: the borrowed user does not own the folder and could not change
  // its rights.
  ASSERT_EQ(seteuid(user), 0);
  // Entries of a folder can only be removed while it is writable, so the temporary folder could
  // not be cleared otherwise. The file may stay read-only, for its own rights do not matter to
  // that.
  chmod(rights[1].first.c_str(), 0755);
}

TEST_P(ToolRuns, AnOutputIsNotTheInputByAnotherWay) {
  const bool isFile = kind() == Kind::file;
  // For a file the second way is a symbolic link to the geodatabase's folder, for a server a copy
  // of its connection file. Both lead to the same tables under a path that differs as a text.
  const std::filesystem::path own = toUtf8(path()),
                              other = folder.path() / (isFile ? "other.gdb" : "other.pld");
  if (isFile)
    std::filesystem::create_directory_symlink(own, other);
  else
    std::filesystem::copy_file(own, other);
  // The name is in capitals too, so neither the path nor the table's name equals the input's by
  // plain comparison.
  EXPECT_TRUE(FAILED(run(L"CopyFeatures_sample", {L"places", other.wstring() + L"/PLACES"})));
  EXPECT_TRUE(tells("the same dataset")) << told;
  EXPECT_EQ(rowsIn("places"), "3");
}

TEST_P(ToolRuns, ACommandLineHasTheSettingsOfItsScript) {
  LateBound script(create<IDispatch>(CLSID_GeoprocessorObject));
  Variant answer;
  ASSERT_OK(script.put(L"workspace", path().c_str()));
  ASSERT_OK(script.put(L"OverwriteOutput", Variant(true)));
  // The line holds bare names and old exists already, so it can only work with both properties set
  // above: the workspace to find the tables and OverwriteOutput to replace one.
  ASSERT_OK(script.call(L"Command", {L"CopyFeatures_sample places old"}, answer));
  EXPECT_EQ(rowsIn("old"), "3") << narrow(answer.text().view());
  // Tables of a folder are outputs too. Other programs find one by the answer.
  ASSERT_OK(
      script.call(L"CountFeatures_sample", {L"places", L"NAME", folder.file(L"NAMES.DBF").c_str()}, answer));
  // Asks for the path in the answer, not for the one that was given. Where the case of file names
  // counts, an answer spelled otherwise than the file on the disk would not be found.
  EXPECT_TRUE(std::filesystem::exists(answer.text().view())) << narrow(answer.text().view());
}

TEST_P(ToolRuns, AToolThatFailsLeavesTheOldOutput) {
  ASSERT_OK(run(L"CopyFeatures_sample", {L"places", folder.file(L"roads.shp")})) << told;
  createTable(L"plain", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID)}));
  ASSERT_OK(workspace->ExecuteSQL(L"CREATE TABLE shapes (id INTEGER PRIMARY KEY)"));
  const auto anyKind = makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint)});
  // Input and output are the same table, which is refused as a wrong argument before old can be
  // harmed; the count of 5 below confirms it.
  EXPECT_EQ(run(L"CopyFeatures_sample", {L"old", L"old"}), E_INVALIDARG);
  EXPECT_TRUE(tells("100/572")) << told;
  // plain has no shape field, so it cannot be copied as features. Both kinds of output are tried,
  // a table of the geodatabase and a shapefile.
  for (const std::wstring& place : {std::wstring(L"old"), folder.file(L"roads.shp")}) {
    EXPECT_TRUE(FAILED(run(L"CopyFeatures_sample", {L"plain", place}))) << told;
  }
  EXPECT_EQ(rowsIn("old"), "5");
  // In a GeoPackage the spatial index is a table of its own, and it must have its 5 entries back
  // as well as the rows. A server has no such table to count.
  if (!onServer) {
    EXPECT_EQ(ask("SELECT count(*) FROM rtree_old_Shape"), "5");
  }
  // Several limits, so that the writing can break off at different points. Each limit belongs to
  // one turn of the loop.
  for (const rlim_t size : {50, 150, 250}) {
    const FullDisk full(size);
    EXPECT_TRUE(FAILED(run(L"CopyFeatures_sample", {L"old", folder.file(L"roads.shp")})));
    EXPECT_FALSE(tells(".replacing")) << told;  // its user knows the output alone
  }
  EXPECT_TRUE(FileExists(folder.file(L"roads.dbf")));
  // No part of the old shapefile may be left under the name it was set aside with.
  EXPECT_FALSE(FileExists(folder.file(L"roads_replaced.dbf")));
}

// Three copies in a ring, the last one into the model's own input. Its user says which rows that takes.
class Ring {
 public:
  // Builds the toolbox ring with the model tool Turn, which is why the test calls Turn_ring.
  // Failures go through check(), since the fatal assertions of the test library cannot be used in
  // a constructor.
  Ring(const TemporaryFolder& folder, IGeoProcessor* geoprocessor) {
    ComPtr<IWorkspace> toolboxes;
    ComPtr<IGPToolbox> toolbox;
    ComPtr<IToolModel> model;
    ComPtr<IGPTool> tool;
    check(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
              ->OpenFromFile(folder.path().wstring().c_str(), 0, toolboxes.out()));
    check(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(L"Ring", L"ring", toolbox.out()));
    check(toolbox->CreateTool(qiroGPToolKindModel, L"Turn", L"", L"", L"", nullptr, tool.out()));
    const auto parameters = arrayOf<IGPParameter>({parameterOf(L"rows", L"GPSQLExpression", nullptr)});
    check(query<IGPToolParameters>(tool)->putref_Parameters(parameters.get()));
    check(query<IGPModelTool>(tool)->get_Model(model.out()));
    check(query<IGeoProcessorImpl>(geoprocessor)->FindTool(L"CopyFeatures_sample", copy_.out()));
    // One object is the output of the first step and the input of the second, and this ties the
    // two together. The third step names lots by a value of its own.
    const auto between = variable(L"between", L"DEFeatureClass", L"old");
    // Has the name of the model's parameter, so the condition given to Turn_ring arrives in the
    // third step.
    const auto rows = variable(L"rows", L"GPSQLExpression", nullptr);
    // The ring: places to old, old to lots, and lots back to places with only the rows that the
    // condition takes.
    add(*model, valueOf(L"GPFeatureLayer", L"places"), between);
    add(*model, between, valueOf(L"DEFeatureClass", L"lots"));
    add(*model, valueOf(L"GPFeatureLayer", L"lots"), valueOf(L"DEFeatureClass", L"places"), rows);
    check(query<IGPModelTool>(tool)->putref_Model(model.get()));
    // The model has to be in the tool before it is stored, and the tool stored before the
    // geoprocessor is given the toolbox file.
    check(tool->Store());
    check(query<IGeoProcessorImpl>(geoprocessor)->AddToolboxFile(folder.file(L"Ring.tbx").c_str()));
  }

 private:
  // Returns the variable as a value, so add() takes variables and plain values alike. A null text
  // makes a variable that has a type but no content yet.
  static ComPtr<IGPValue> variable(const wchar_t* name, const wchar_t* type, const wchar_t* text) {
    const auto made = create<IGPVariable>(CLSID_GPVariable);
    made->put_Name(name), made->putref_DataType(dataTypeByName(type).get());
    made->putref_Value(valueOf(type, text).get());
    return query<IGPValue>(made);
  }
  // Adds one copying step at the end of the model. Without rows the where parameter stays unset
  // and the step copies everything.
  void add(IToolModel& model, const ComPtr<IGPValue>& from, const ComPtr<IGPValue>& to,
           const ComPtr<IGPValue>& rows = nullptr) const {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    // The tool goes in first, because the names used below are those of its parameters.
    check(process->putref_Tool(copy_.get()));
    check(process->PutValue(L"in_features", from.get()));
    check(process->PutValue(L"out_features", to.get()));
    if (rows) check(process->PutValue(L"where", rows.get()));
    check(query<IToolModelEdit>(&model)->AddProcess(process.get()));
  }

  ComPtr<IGPTool> copy_;
};

// The first two steps stay when the third one fails.
TEST_P(ToolRuns, AModelReplacesItsOwnInput) {
  // The counts in the order places, old, lots.
  const auto rows = [&] { return rowsIn("places") + "|" + rowsIn("old") + "|" + rowsIn("lots"); };
  createPoints(L"lots", 9);
  const Ring ring(folder, geoprocessor.get());
  // Each turn starts from what the one before has left. In the first, places gives its 3 rows to
  // old and lots, and the third step fails on a field that does not exist. NUM > 0 then leaves 2
  // rows in places, while old and lots still have 3. The next failure carries those 2 into old and
  // lots. NUM > 1 at last leaves the single row with NUM 2.
  const struct {
    const wchar_t* rows;
    bool succeeds;
    const char* left;
  } turns[] = {{L"nothing = 1", false, "3|3|3"},
               {L"NUM > 0", true, "2|3|3"},
               {L"nothing = 1", false, "2|2|2"},
               {L"NUM > 1", true, "1|2|2"}};
  for (const auto& turn : turns) {
    EXPECT_EQ(SUCCEEDED(run(L"Turn_ring", {turn.rows})), turn.succeeds) << told;
    EXPECT_EQ(rows(), turn.left) << told;
  }
}

// Nobody has named the paths, and other programs write there too.
TEST_P(ToolRuns, OfAModelHaveScratchNamesOfTheirOwn) {
  if (onServer) return;
  ComPtr<IWorkspace> toolboxes;
  ComPtr<IGPToolbox> toolbox;
  ComPtr<IToolModel> model;
  ComPtr<IGPTool> tool, copy;
  std::filesystem::create_directory(folder.path() / "scratch");
  set(L"scratchWorkspace", folder.file(L"scratch"));
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                ->OpenFromFile(folder.path().wstring().c_str(), 0, toolboxes.out()));
  ASSERT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(L"Twice", L"twice", toolbox.out()));
  ASSERT_OK(toolbox->CreateTool(qiroGPToolKindModel, L"Copy", L"", L"", L"", nullptr, tool.out()));
  // The parameter is derived, so the caller does not give it but reads it as the result. That is
  // why the tool is run below with an empty array.
  const auto parameters = arrayOf<IGPParameter>({parameterOf(
      L"kept", L"DEFeatureClass", nullptr, qiroGPParameterTypeDerived, qiroGPParameterDirectionOutput)});
  ASSERT_OK(query<IGPToolParameters>(tool)->putref_Parameters(parameters.get()));
  ASSERT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
  ASSERT_OK(query<IGeoProcessorImpl>(geoprocessor)->FindTool(L"CopyFeatures_sample", copy.out()));
  const auto kept = create<IGPVariable>(CLSID_GPVariable);
  kept->put_Name(L"kept"), kept->putref_DataType(dataTypeByName(L"DEFeatureClass").get());
  // The second step names by a text what the first one makes.
  for (const auto& [from, to] :
       {std::pair(L"places", L"%scratchGDB%/made"), {L"%scratchGDB%/made", L"%scratchGDB%/kept"}}) {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    const auto made = valueOf(L"DEFeatureClass", to);
    // Set in both turns, so after the loop the variable holds the output of the second step, the
    // one the model returns.
    kept->putref_Value(made.get());
    ASSERT_OK(process->putref_Tool(copy.get()));
    ASSERT_OK(process->PutValue(L"in_features", valueOf(L"GPFeatureLayer", from).get()));
    // Only the second step's input begins with a percent sign. There the variable itself is the
    // output, which links it to the parameter kept; the first step gets a plain value.
    ASSERT_OK(process->PutValue(L"out_features", from[0] == L'%' ? query<IGPValue>(kept).get() : made.get()));
    ASSERT_OK(query<IToolModelEdit>(model)->AddProcess(process.get()));
  }
  ASSERT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
  ASSERT_OK(tool->Store());
  ASSERT_OK(query<IGeoProcessorImpl>(geoprocessor)->AddToolboxFile(folder.file(L"Twice.tbx").c_str()));
  // With overwriting off, a second run into the same name would have to fail. It succeeds only if
  // the model finds a free name.
  query<IGPEnvironmentManagerSettings>(environments())->put_OverwriteOutput(VARIANT_FALSE);
  // The slash is part of what is compared, so the whole last name must fit and not just its end.
  for (const char* const name : {"/kept", "/kept_1", "/kept_2"}) {
    ComPtr<IGeoProcessorResult> result;
    Variant value;
    const HRESULT hr = geoprocessor->Execute(L"Copy_twice", create<IVariantArray>(CLSID_VariantArray).get(),
                                             nullptr, result.out());
    ComPtr<IGPMessages> messages;
    if (result) result->get_Messages(messages.out());
    BString words;
    if (messages) query<IGPMessage>(messages)->get_Description(words.out());
    ASSERT_EQ(hr, S_OK) << narrow(words.view());
    ASSERT_OK(result->get_ReturnValue(value.out()));
    EXPECT_TRUE(narrow(value.text().view()).ends_with(name)) << narrow(value.text().view());
  }
}

TEST_P(ToolRuns, AnOutputWithoutAPlaceIsRefusedBeforeTheWork) {
  // Neither the geodatabase nor the folder exists. The output itself may be new, but what it is to
  // lie in has to be there.
  for (const std::wstring& place : {folder.file(L"nowhere.gdb/copied"), folder.file(L"nowhere/copied.shp")}) {
    EXPECT_EQ(run(L"CopyFeatures_sample", {L"places", place}), E_INVALIDARG);
    EXPECT_TRUE(tells("100/110")) << told;
  }
  EXPECT_OK(run(L"CopyFeatures_sample", {L"places", L"in_memory/copied"})) << told;
  // This shapefile is needed below: as a "folder" that is none in roads/towns, and as the one
  // whose table would be overwritten.
  EXPECT_OK(run(L"CopyFeatures_sample", {L"places", folder.file(L"roads.shp")})) << told;
  // Each name with a part of the message it must give. The long one has 254 characters with its
  // ending, which is still within the 255 that common file systems allow, and it is refused all
  // the same. towns.dbf and towns.geojson are refused because of their endings, as outputs that
  // are to hold features.
  const std::pair<std::wstring, const char*> names[] = {
      {path(L"two words"),
       "100/864 Output Feature Class: the value is not allowed. The name contains a char"},
      {path(L"2roads"), "The name begins with a character that is not allowed"},
      {path(onServer ? L"nobody.roads" : L"rtree_roads"),
       onServer ? "contains a character that is not allowed" : "cannot be called"},
      {folder.file(std::wstring(250, L'a') + L".shp"), "is too long"},
      {folder.file(L"towns.dbf"), "100/881"},
      {folder.file(L"towns.geojson"), "100/881"},
      {folder.file(L"roads/towns"), "100/110"}};
  for (const auto& [place, reason] : names) {
    EXPECT_EQ(run(L"CopyFeatures_sample", {L"places", place}), E_INVALIDARG) << narrow(place);
    EXPECT_TRUE(tells(reason)) << told;
  }
  // A table would take a shapefile apart.
  EXPECT_EQ(run(L"CountFeatures_sample", {L"places", L"NAME", folder.file(L"roads")}), E_INVALIDARG);
  EXPECT_TRUE(tells("100/883")) << told;
}

// A layer may show what is replaced; it is no reason to fail, nor to read from the new data.
TEST_P(ToolRuns, AnOutputThatALayerHoldsIsReplaced) {
  // Stays open while the tool runs, as a layer would hold it. The new data are read through a
  // second table that is opened afterwards.
  ComPtr<ITable> held;
  ASSERT_OK(features->OpenTable(L"old", held.out()));
  ASSERT_OK(run(L"CopyFeatures_sample", {L"places", L"old"})) << told;
  ComPtr<ITable> made;
  ASSERT_OK(features->OpenTable(L"old", made.out()));
  EXPECT_EQ(count(made.get()), 3);
}

// However an output is named, it is the one dataset: replaced, never doubled, and refused as the input.
TEST_P(ToolRuns, AnOutputHasManyNames) {
  ASSERT_OK(run(L"CopyFeatures_sample", {L"old", folder.file(L"roads.shp")})) << told;
  // The link leads to its own folder, so same/roads.shp and roads.shp are one file under two
  // paths.
  std::filesystem::create_symlink(".", folder.path() / "same");
  // What follows the folder in the geodatabase's path, separators included, such as /city.gdb/ for
  // a file. Put behind the link it gives the second path to the same geodatabase.
  const std::wstring city = path(L"").substr(folder.path().wstring().size());
  const std::vector<std::wstring> names[] = {
      {L"old", path(L"old"), path(onServer ? L"public.old" : L"main.old"),
       folder.file(L"same") + city + L"old"},
      {folder.file(L"roads.shp"), folder.file(L"roads"), folder.file(L"same/roads.shp")}};
  // The registered tables of the geodatabase and the .dbf files of the folder, as "a+b". A name
  // that is not recognised as an existing dataset would add one to either number.
  const auto datasets = [&] {
    int found = 0;
    for (const auto& entry : std::filesystem::directory_iterator(folder.path()))
      found += entry.path().extension() == ".dbf";
    return ask(onServer ? "SELECT count(*) FROM geometry_columns" : "SELECT count(*) FROM gpkg_contents") +
           "+" + std::to_string(found);
  };
  const std::string before = datasets();
  for (const auto& one : names) {
    for (const std::wstring& name : one) {
      EXPECT_OK(run(L"CopyFeatures_sample", {L"places", name})) << narrow(name) << "\n" << told;
      EXPECT_OK(run(L"Clip_sample", {L"places", L"places", name})) << narrow(name) << "\n" << told;
      // The first name of the group is the input and every name of it, the first included, is the
      // output. All of these are one dataset and must be refused.
      EXPECT_TRUE(FAILED(run(L"CopyFeatures_sample", {one.front(), name}))) << narrow(name);
      EXPECT_OK(run(L"DeleteFeatures_sample", {name, L"NUM = 1"})) << narrow(name) << "\n" << told;
      EXPECT_EQ(datasets(), before) << narrow(name);
    }
  }
  // The last clip left the 3 rows of places in old, and the last deletion took the one with NUM 1.
  EXPECT_EQ(rowsIn("old"), "2");
}

// A name is given once in a geodatabase: what lies in another feature dataset is not what is meant.
TEST_P(ToolRuns, AnOutputLeavesItsNamesakeInAnotherDataset) {
  ComPtr<IFeatureDataset> made;
  for (const wchar_t* name : {L"transport", L"water"})
    ASSERT_OK(features->CreateFeatureDataset(name, spatialReferenceOf(4326).get(), made.out()));
  const std::wstring city = path(L"");
  ASSERT_OK(run(L"CopyFeatures_sample", {L"old", city + L"transport/roads"})) << told;
  // Another feature dataset, the top of the geodatabase, and the bare name. All of them would need
  // a second table called roads.
  for (const std::wstring& place : {city + L"water/roads", city + L"roads", std::wstring(L"roads")}) {
    EXPECT_TRUE(FAILED(run(L"CopyFeatures_sample", {L"places", place}))) << narrow(place);
    EXPECT_TRUE(tells("100/605")) << told;
  }
  EXPECT_EQ(rowsIn("roads"), "5");
  // The place where roads does lie is accepted, and its 5 rows give way to 3.
  EXPECT_OK(run(L"CopyFeatures_sample", {L"places", city + L"transport/roads"})) << told;
  EXPECT_EQ(rowsIn("roads"), "3");
}

// It stays as it is for them, and who has selected rows there is told to select again.
TEST_P(ToolRuns, AnOutputThatOthersHaveOpenIsWrittenAllTheSame) {
  if (!onServer) GTEST_SKIP() << "locks of files belong to a process";
  // A second session holds the lock, shared, on the table's own number. An advisory lock holds up
  // only those who ask for it, so the database itself would not stop the tool.
  const BusyClient other(*onServer, "SELECT pg_advisory_lock_shared(1903784559, 'old'::regclass::oid::int)");
  EXPECT_OK(run(L"CopyFeatures_sample", {L"places", L"old"})) << told;
  EXPECT_EQ(rowsIn("old"), "3");
}

// Others have chosen it, and a new one could not be called so.
TEST_P(ToolRuns, ATableOfAServerKeepsItsNameWhateverThatIs) {
  if (!onServer) GTEST_SKIP() << "files have no tables of others";
  // A statement that succeeds without rows answers with an empty text, so anything else is the
  // server's complaint.
  ASSERT_EQ(ask("ALTER TABLE old RENAME TO \"Zonen Neu\""), "");
  closeWorkspace();
  EXPECT_OK(run(L"CopyFeatures_sample", {L"places", path(L"Zonen Neu")})) << told;
  EXPECT_EQ(rowsIn("Zonen Neu"), "3");
  // The same kind of name, but no table has it yet, so it is judged as a new name and refused for
  // its space.
  EXPECT_TRUE(FAILED(run(L"CopyFeatures_sample", {L"places", path(L"Zonen Alt")})));
}

// The layer itself in place of its name: its rows count all the same.
TEST_P(ToolRuns, ALayerObjectHasItsSelection) {
  ComPtr<ITable> old;
  ComPtr<ISelectionSet> selected;
  ASSERT_OK(features->OpenTable(L"old", old.out()));
  // Takes the rows with NUM 3 and 4. The tool is given no condition, so 0 1 2 can only remain if
  // it keeps to the layer's selection.
  ASSERT_OK(old->Select(where(L"NUM > 2").get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal, nullptr,
                        selected.out()));
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  layer->putref_FeatureClass(query<IFeatureClass>(old).get());
  query<ILayerSelection>(layer)->putref_SelectionSet(selected.get());
  const auto values = create<IVariantArray>(CLSID_VariantArray);
  values->Add(Variant(query<IUnknown>(layer).get()));
  ASSERT_OK(geoprocessor->Execute(L"DeleteFeatures_sample", values.get(), nullptr, nullptr));
  EXPECT_EQ(valuesOf(old.get(), L"NUM"), "0 1 2");
}

class ToolRunsOnServer : public ToolRunsIntoAFile {
  Kind kind() const override { return Kind::server; }
};

// Who has a schema of his own reads public tables by their short names, and writes his own.
TEST_F(ToolRunsOnServer, FindTablesOfOthersAndLeaveThem) {
  closeWorkspace();
  // By default PostgreSQL looks in the schema named like the user before public, and makes new
  // tables in the first one it finds. From here on a short name can mean either schema.
  ASSERT_EQ(ask("CREATE SCHEMA qiro"), "");  // named like the user
  // Tells which of the three tables exist in which schema, then the row counts of the two public
  // ones: the first part shows where an output went, the others that the public tables were left
  // alone.
  const auto left = [&] {
    return ask("SELECT string_agg(schemaname || '.' || tablename, ' ' ORDER BY schemaname, tablename) FROM "
               "pg_tables WHERE schemaname IN ('public', 'qiro') AND tablename IN ('places', 'old', 'new')") +
           "|" + ask("SELECT count(*) FROM public.places") + "|" + ask("SELECT count(*) FROM public.old");
  };
  LateBound script(create<IDispatch>(CLSID_GeoprocessorObject));
  Variant answer;
  ASSERT_OK(script.put(L"workspace", path().c_str()));
  ASSERT_OK(script.call(L"Exists", {L"places"}, answer));
  EXPECT_NE(answer.boolVal, VARIANT_FALSE);
  ASSERT_OK(script.call(L"Describe", {L"places"}, answer));
  EXPECT_EQ(answer.vt, VT_DISPATCH);
  EXPECT_OK(script.call(L"ListIndexes", {L"places"}, answer));
  EXPECT_OK(run(L"CopyFeatures_sample", {L"places", L"new"})) << told;
  EXPECT_EQ(left(), "public.old public.places qiro.new|3|5");
  // There is no qiro.old yet, so the short name means the public table. As an output it still
  // makes a new one in the user's own schema, and public.old keeps its 5 rows.
  EXPECT_OK(run(L"CopyFeatures_sample", {L"places", L"old"})) << told;
  EXPECT_EQ(left(), "public.old public.places qiro.new qiro.old|3|5");
  EXPECT_EQ(rowsIn("old"), "3") << "one's own goes first";
  // Now that both exist, the user's own table is emptied. The next line changes public.places from
  // 3 rows to 2, because there is no other places: deleting rows works on the table that is found,
  // while an output goes to one's own schema.
  EXPECT_OK(run(L"DeleteFeatures_sample", {L"old"})) << told;
  EXPECT_OK(run(L"DeleteFeatures_sample", {L"places", L"NUM = 1"})) << told;
  EXPECT_EQ(left(), "public.old public.places qiro.new qiro.old|2|5");
  // The outcome of the run is left open; what counts is that public.places still has its 2 rows.
  run(L"CopyFeatures_sample", {L"places", L"places"});
  EXPECT_EQ(ask("SELECT count(*) FROM public.places"), "2");
  EXPECT_TRUE(FAILED(run(L"CopyFeatures_sample", {L"nowhere", L"new"})));
}

// What one login has selected is no selection of another one's.
TEST_F(ToolRunsOnServer, NamesMeanTheRowsOfWhoIsLoggedIn) {
  createPoints(L"near", 1);
  const std::string other = onServer->name() + "_other";
  // The grant covers the tables that exist at this moment, so it comes after near was made. The
  // role may read but not change them.
  ASSERT_EQ(ask("CREATE ROLE " + other +
                " LOGIN PASSWORD 'secret'; GRANT SELECT ON ALL TABLES IN SCHEMA public TO " + other),
            "");
  const auto connection = onServer->connection();
  connection->SetProperty(L"USER", Variant(fromUtf8(other).c_str()));
  connection->SetProperty(L"PASSWORD", Variant(L"secret"));
  ASSERT_OK(factory->Create(folder.path().wstring().c_str(), L"other", connection.get(), 0, nullptr));
  // Selects one row of places, and does so for the login of the fixture's own connection.
  ASSERT_OK(run(L"SelectByLocation_sample", {L"places", L"INTERSECT", L"near"})) << told;
  // The same bare name is copied under each login: 1 row where the selection belongs, all 3 for
  // the other. The output has the full path of the first login, because the second may only read.
  for (const auto& [login, rows] : {std::pair(path(), "1"), {folder.file(L"other.pld"), "3"}}) {
    set(L"workspace", login);
    EXPECT_OK(run(L"CopyFeatures_sample", {L"places", path(L"copied")})) << told;
    EXPECT_EQ(rowsIn("copied"), rows) << narrow(login);
  }
  closeWorkspace();
  // A role belongs to the whole server and would outlive the test's database. It cannot be dropped
  // while it holds rights, so those go first.
  ask("DROP OWNED BY " + other + "; DROP ROLE " + other);
}

// Others have renamed the one in which rows were selected a moment ago, and made a new one.
TEST_F(ToolRunsOnServer, AddRowsToTheTableThatHasTheNameByNow) {
  ASSERT_OK(run(L"SelectByLocation_sample", {L"old", L"INTERSECT", L"places"})) << told;
  // The new table has the fields and indexes of the old one but no rows. The selection was made in
  // the table now called older, which must keep its 5 while old receives the 3.
  ASSERT_EQ(ask("ALTER TABLE old RENAME TO older; CREATE TABLE old (LIKE older INCLUDING ALL)"), "");
  EXPECT_OK(run(L"Append_sample", {L"places", L"old"})) << told;
  EXPECT_EQ(rowsIn("old") + " " + rowsIn("older"), "3 5");
}

// Nobody needs the old one's fields as they were, also where there are moments among them.
TEST_F(ToolRunsOnServer, AnOutputTakesNoRulesOfTheOldOne) {
  // The first copy is made while NAME may not be null. Had copied taken over that rule, the second
  // copy would fail on the nulls that the next statement puts into every row.
  ASSERT_EQ(ask("ALTER TABLE places ADD at timestamptz DEFAULT now(), ALTER \"NAME\" SET NOT NULL"), "");
  ASSERT_OK(run(L"CopyFeatures_sample", {L"places", L"copied"})) << told;
  ASSERT_EQ(ask("ALTER TABLE places ALTER \"NAME\" DROP NOT NULL; UPDATE places SET \"NAME\" = NULL"), "");
  EXPECT_OK(run(L"CopyFeatures_sample", {L"places", L"copied"})) << told;
}

// Where names are short "population" may be either of two fields: it takes no values of the other.
TEST_F(ToolRunsIntoAFile, AFieldWhoseShortNameMayMeanAnotherStaysEmptyAndIsTold) {
  for (const wchar_t* const name : {L"both", L"later"}) {
    const auto table = createPoints(name, 1);
    for (const int year : {2020, 2021}) {
      // both gets the two fields, later only the one of 2021. The value of each field is its year,
      // so the result shows which field a value came from.
      if (year == 2020 && name == std::wstring(L"later")) continue;
      const std::wstring field = L"population_" + std::to_wstring(year);
      ASSERT_OK(table->AddField(makeField(field.c_str(), qiroFieldTypeInteger).get()));
      ComPtr<IRowBuffer> values;
      ASSERT_OK(table->CreateRowBuffer(values.out()));
      ASSERT_OK(setValue(values.get(), field.c_str(), Variant(year)));
      // Without a filter the buffer goes into every row, here the single one.
      ASSERT_OK(table->UpdateSearchedRows(nullptr, values.get()));
    }
  }
  const std::wstring file = folder.file(L"towns.shp");
  // dBASE names have 10 characters at most, so population_2020 becomes population and
  // population_2021 becomes populati_1.
  ASSERT_OK(run(L"CopyFeatures_sample", {L"both", file}));
  // later offers population_2021 alone. Shortened by itself it would be population, the field that
  // holds 2020, so nothing is written and the user is told.
  ASSERT_OK(run(L"Append_sample", {L"later", file}));
  EXPECT_TRUE(tells("'population_2021'")) << told;
  // With both fields present the short names come out as in the first copy, and each value finds
  // its field again.
  ASSERT_OK(run(L"Append_sample", {L"both", file}));
  ASSERT_OK(run(L"CopyFeatures_sample", {file, L"back"}));
  // A null shows as a dash: the rows from both read 20202021 and the row from later reads --.
  EXPECT_EQ(ask("SELECT group_concat(coalesce(population, '-') || coalesce(populati_1, '-')) FROM back"),
            "20202021,--,20202021");
}

// Whichever tool makes a shapefile or a dBASE table: its user hears of shorter names and texts.
TEST_F(ToolRunsIntoAFile, TellWhatFilesHaveNoRoomFor) {
  // seen_in_summer is longer than the 10 characters of a dBASE name, and the remark of 300 letters
  // exceeds the 254 bytes of a text.
  std::ofstream(folder.path() / "areas.csv")
      << "WKT,seen_in_summer,remark\n\"POLYGON((0 0,4 0,4 4,0 0))\",7," << std::string(300, 'x') << "\n";
  // This triangle lies inside the one of areas and is smaller, so clipping, erasing and
  // intersecting all leave something, and with it a remark to be cut.
  std::ofstream(folder.path() / "others.csv") << "WKT,kind_of_area\n\"POLYGON((0 0,2 0,2 2,0 0))\",wet\n";
  for (const char* const name : {"areas", "others"})
    ASSERT_EQ(std::system(("cd " + folder.path().string() + " && ogr2ogr " + name + ".gpkg " + name +
                           ".csv -a_srs EPSG:25833 -nlt POLYGON -oo GEOM_POSSIBLE_NAMES=WKT")
                              .c_str()),
              0);
  const std::wstring areas = folder.file(L"areas.gpkg/areas"), others = folder.file(L"others.gpkg/others");
  const char* const ownName =
      "areas: fields have other names in the output: 'seen_in_summer' is 'seen_in_su'";
  const char* const otherName = "'kind_of_area' is 'kind_of_ar'";
  const char* const cut = "cut to 254 bytes";
  // The clauses depend on which fields a tool passes on. Clip and Erase keep those of the first
  // input, so the shortened kind_of_area is expected only from the tools that join both.
  // CountFeatures writes the values of remark, whose name is short enough, so only the cut is
  // told.
  const struct {
    const wchar_t* tool;
    std::vector<std::wstring> inputs;
    const wchar_t* ending;
    std::vector<const char*> told;
  } cases[] = {{L"CopyFeatures", {areas}, L".shp", {ownName, cut}},
               {L"CopyRows", {areas}, L".dbf", {ownName, cut}},
               {L"Clip", {areas, others}, L".shp", {ownName, cut}},
               {L"Erase", {areas, others}, L".shp", {ownName, cut}},
               {L"Intersect", {areas, others}, L".shp", {ownName, otherName, cut}},
               {L"Identity", {areas, others}, L".shp", {ownName, otherName, cut}},
               {L"Tabulate", {areas, others}, L".dbf", {ownName, otherName, cut}},
               {L"CountFeatures", {areas, L"remark"}, L".dbf", {cut}}};
  for (const auto& each : cases) {
    // Every tool runs twice, into a file and into the geodatabase.
    for (const bool isFile : {true, false}) {
      std::vector<std::wstring> values = each.inputs;
      values.push_back(isFile ? folder.file((std::wstring(each.tool) + each.ending).c_str()) : each.tool);
      ASSERT_OK(run((std::wstring(each.tool) + L"_sample").c_str(), values)) << told;
      for (const char* const clause : each.told)
        EXPECT_EQ(tells(clause), isFile) << narrow(values.back()) << clause << "\n" << told;
    }
  }
}

TEST_F(ToolRunsIntoAFile, VariablesLeadIntoARelativeWorkspace) {
  set(L"workspace", std::filesystem::relative(std::filesystem::path(path())).wstring());
  // The variable is replaced by a path that starts from the process's current folder, and both the
  // input and the output have to be found from there.
  ASSERT_OK(run(L"CopyFeatures_sample", {L"%workspace%/places", L"%workspace%/copied"})) << told;
  EXPECT_EQ(rowsIn("copied"), "3");
}

TEST_F(ToolRunsIntoAFile, AFeatureWhoseRingIsNoneIsNamedAndCostsNoOtherItsZone) {
  // The first ring goes to 1 1 and straight back, so it encloses nothing. The second is a proper
  // triangle.
  std::ofstream(folder.path() / "areas.csv")
      << "WKT,n\n\"POLYGON((0 0,1 1,0 0))\",1\n\"POLYGON((0 0,1 0,1 1,0 0))\",2\n";
  ASSERT_EQ(
      std::system(
          ("cd " + folder.path().string() +
           " && ogr2ogr areas.gpkg areas.csv -a_srs EPSG:25833 -nlt POLYGON -oo GEOM_POSSIBLE_NAMES=WKT")
              .c_str()),
      0);
  ASSERT_OK(run(L"Zones_sample", {folder.file(L"areas.gpkg/areas"), L"zones", L"1"})) << told;
  EXPECT_TRUE(tells("Feature 1 is left out")) << told;
  // The run succeeds although one feature is left out, and the triangle still gets its zone.
  EXPECT_EQ(rowsIn("zones"), "1");
}

}  // namespace
}  // namespace qiro::test
