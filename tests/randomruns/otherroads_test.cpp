// Random jobs of two to six tools, on three roads that must lead to the same: by a script, by calls that are held, and as
// a model that was stored. Each job runs twice. Between both runs its data changes, and the calls and the model are those
// that were made before.
//
//   randomruns_tests --gtest_filter=OtherRoads.* [SECONDS [SEED [file|server]]]
//
// What differs is made as short as it can be, and printed.
#include <chrono>
#include <sstream>

#include "platform/com/elements.h"
#include "platform/com/variantarray.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/scriptobject.h"
#include "platform/gp/tooledit.h"
#include "platform/gp/utilities.h"
#include "platform/gp/valuetext.h"
#include "platform/os/utf8.h"
#include "platform/text/told.h"
#include "qiro/support/latebound.h"
#include "tests/randomruns/model.h"
#include "tests/support/arguments.h"
#include "tests/support/rasters.h"

namespace qiro::test {
namespace {

constexpr const wchar_t *kHere = L"@",
                        *kFolder = L"$";  // the geodatabase and its folder, in the texts of jobs
constexpr wchar_t kShapefile[] = L".shp";
// What jobs work on and make, some of it as shapefiles, too.
constexpr const wchar_t* kFeatures[] = {L"lots", L"zones", L"places", L"a0", L"a1",
                                        L"a2",   L"p0",    L"p1",     L"p2"};
// Author::made builds its names from a letter and a number below 3. tell looks for these names and
// those in kFeatures and for no others, so a new kind of name must be added here or its data is
// not compared.
constexpr const wchar_t* kTables[] = {L"t0", L"t1", L"t2"};

// The values stand in the order of the tool's parameters. An empty one holds the place of a
// parameter that is not given.
struct Step {
  std::wstring tool;
  std::vector<std::wstring> values;
};
struct Change {
  // Author::job casts a number below 4 to this type, and print uses it as an index, so the order
  // and the count matter to both.
  enum Kind { rows, column, raster, fewer } kind;
  std::wstring data;
  // Its meaning goes with the kind: how many rows to add, the size of the new raster, or the NUM
  // above which rows are deleted. A new column makes no use of it.
  int number;
};
struct Job {
  std::vector<Step> steps;
  std::vector<Change> changes;
};

enum class Data { areas, points, table };

// Writes jobs that may be run, most of them: some name a column that comes with the changes, or data that a step before
// did not make.
class Author {
 public:
  explicit Author(unsigned seed) : chance_(seed) {}

  // Meant for one job for each Author: the names that steps have made stay in known_, and a second
  // job would take them for its own.
  Job job() {
    constexpr int kFewest = 2, kMost = 6;
    Job job;
    // The count is drawn once, from 2 to 6. Steps are written in the order in which they run, so
    // that a later one can use what an earlier one makes.
    for (int i = kFewest + chance_.below(kMost - kFewest + 1); i > 0; --i) job.steps.push_back(step());
    for (int i = 1 + chance_.below(3); i > 0; --i)
      job.changes.push_back({static_cast<Change::Kind>(chance_.below(4)), source(), 1 + chance_.below(9)});
    return job;
  }

 private:
  // Half of the draws give lots, and a quarter each zones and places. These three exist on every
  // road from the start, so a change finds its table.
  std::wstring source() { return chance_.once(2) ? L"lots" : chance_.once(2) ? L"zones" : L"places"; }
  // Empty for none.
  std::wstring nameOf(std::initializer_list<Data> kinds, const std::wstring& otherThan = L"") {
    std::vector<std::wstring> fitting;
    // The map is sorted by name, so the choice depends on the seed and on what is known, not on
    // the order in which data was made.
    for (const auto& [name, kind] : known_)
      if (name != otherThan && std::ranges::find(kinds, kind) != kinds.end()) fitting.push_back(name);
    return fitting.empty()
               ? L""
               : fitting[static_cast<std::size_t>(chance_.below(static_cast<int>(fitting.size())))];
  }
  // By its path, by its name, or by its place in the settings.
  std::wstring said(const std::wstring& name) {
    if (name.ends_with(kShapefile)) return kFolder + (L"/" + name);
    // The three ways write lots as "@/lots", "lots" or "%workspace%/lots". All mean the same
    // table, which tries how each road finds it.
    const int way = chance_.below(3);
    return way == 0 ? kHere + (L"/" + name) : way == 1 ? name : L"%workspace%/" + name;
  }
  // Notes the new data as known while the step is being written, so later steps may name it even
  // if this one fails when run. With three numbers for each letter, names come again soon, and
  // steps then write over earlier results.
  std::wstring made(Data kind) {
    const std::wstring name = (kind == Data::table   ? L"t"
                               : kind == Data::areas ? L"a"
                                                     : L"p") +
                              std::to_wstring(chance_.below(3));
    known_[name] = kind;
    return said(name);
  }
  // LATE exists only after a change has added it, so a step that names it may fail in the first
  // run and succeed in the second.
  std::wstring field() { return chance_.once(6) ? L"LATE" : chance_.once(2) ? L"NUM" : L"KIND"; }
  // The bound runs from 0 to 11: 0 fits no row, and 11 leaves out the last of the places alone.
  std::wstring condition() { return L"NUM < " + std::to_wstring(chance_.below(12)); }

  Step step() {
    const auto features = {Data::areas, Data::points}, areas = {Data::areas};
    // Neither can be empty: lots and zones are known from the start, no name is removed, and the
    // letter in front keeps a name from changing its kind.
    const std::wstring first = nameOf(features), other = nameOf(areas);
    const Data kind = known_[first];
    switch (chance_.below(13)) {
      case 0:
        return {L"CopyFeatures_sample", {said(first), made(kind), chance_.once(2) ? condition() : L""}};
      case 1:
      case 2: {
        // The target must be of the same kind and not the source itself. As long as places are the
        // only points there is none for them, and another step is drawn instead.
        const std::wstring target = nameOf({kind}, first);
        return target.empty() ? step() : Step{L"Append_sample", {said(first), said(target)}};
      }
      case 3:
        return {L"DeleteFeatures_sample", {said(first), condition()}};
      case 4:
        return {L"CountFeatures_sample", {said(first), field(), made(Data::table)}};
      case 5:
      case 6: {
        const wchar_t* const tools[] = {L"Clip_sample", L"Erase_sample", L"Intersect_sample",
                                        L"Identity_sample"};
        return {tools[chance_.below(4)], {said(first), said(other), made(kind)}};
      }
      case 7:
        return {L"Near_sample",
                {said(first), said(other), made(Data::table), std::to_wstring(chance_.below(900))}};
      case 8:
        return {L"SelectByLocation_sample", {said(first), L"INTERSECT", said(other)}};
      case 9:
        return {L"CopyRows_sample", {said(first), made(Data::table), chance_.once(2) ? condition() : L""}};
      case 10:
        // From here on ZoneTable reads the slope in place of the heights. The slope is made from
        // the heights, so a change of the raster reaches such a step through this one.
        hasSlope_ = true;
        return {L"Slope_raster",
                {kFolder + std::wstring(L"/heights.tif"), kFolder + std::wstring(L"/slope.tif")}};
      default:
        return {L"ZoneTable_raster",
                {said(other), field(), kFolder + std::wstring(hasSlope_ ? L"/slope.tif" : L"/heights.tif"),
                 made(Data::table)}};
    }
  }

  Chance chance_;
  bool hasSlope_ = false;
  std::map<std::wstring, Data> known_{
      {L"lots", Data::areas}, {L"zones", Data::areas}, {L"places", Data::points}};
};

// A geodatabase with the data of all jobs, and one road on which they run there.
class Road {
 public:
  // Builds the same data in a folder of its own, so that a road neither sees nor disturbs what
  // another has left.
  explicit Road(Kind kind) : server_(kind == Kind::server ? std::make_unique<ServerDatabase>() : nullptr) {
    const auto factory = create<IWorkspaceFactory>(server_ ? CLSID_PldWorkspaceFactory
                                                           : CLSID_FileGeodatabaseWorkspaceFactory);
    const wchar_t* const name = server_ ? L"town.pld" : L"town.gdb";
    place_ = folder_.file(name);
    EXPECT_OK(factory->Create(folder_.path().wstring().c_str(), name,
                              server_ ? server_->connection().get() : nullptr, 0, nullptr));
    EXPECT_OK(factory->OpenFromFile(place_.c_str(), 0, town_.out()));
    EXPECT_OK(create<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory)
                  ->OpenFromFile(folder_.path().wstring().c_str(), 0, rasters_.out()));
    // NUM runs from 0 to 7 in lots, from 3 to 5 in zones and from 0 to 11 in places.
    make(L"lots", qiroGeometryPolygon), addRows(L"lots", 0, 8);
    make(L"zones", qiroGeometryPolygon), addRows(L"zones", 3, 3);
    make(L"places", qiroGeometryPoint), addRows(L"places", 0, 12);
    saveRaster(4);
    // The second run makes the same outputs again, and they are still there from the first.
    geoprocessor_->put_OverwriteOutput(VARIANT_TRUE);
    geoprocessor_->SetEnvironment(L"workspace", Variant(place_.c_str()));
  }
  virtual ~Road() = default;

  virtual const char* name() const = 0;
  // What is needed to run the job, from before its first run.
  virtual void take(const std::vector<Step>& steps) = 0;
  // True when every step has succeeded. It is called twice after a single take, so it must leave
  // ready what it needs for the second time.
  virtual bool run() = 0;

  // What the job leaves: whether it has succeeded, and all rows.
  std::string result(const Job& job) {
    // The text holds both states, after the first run and after the changes with the second. Since
    // the job and its changes alter the road's data, a road is good for one result.
    std::ostringstream told;
    // Comes before the loop on purpose: what take prepares has seen the data before the changes,
    // and must still work after them.
    take(job.steps);
    for (const bool isFirst : {true, false}) {
      told << (run() ? "succeeded\n" : "failed\n");
      // Drops layers between the runs as well, so that those from a selection in the first run do
      // not remain for the second on some roads and not on others.
      forgetLayers();
      tell(told);
      if (isFirst)
        for (const Change& change : job.changes) makeChange(change);
    }
    return told.str();
  }

 protected:
  // "@/lots" becomes the path within the geodatabase, and "$/heights.tif" the one within the
  // folder. Bare names and those with %workspace% pass unchanged and are left to the geoprocessor.
  std::wstring text(std::wstring value) const {
    if (value.starts_with(kHere)) return place_ + value.substr(1);
    return value.starts_with(kFolder) ? folder_.path().wstring() + value.substr(1) : value;
  }
  // Makes a process with its values for each step, without running any. ByHeldCalls keeps them for
  // both runs, and ByModel puts them into its model.
  std::vector<ComPtr<IMdProcess>> callsOf(const std::vector<Step>& steps) const {
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    std::vector<ComPtr<IMdProcess>> calls;
    // Set while the values are made, because some texts are bare names, and cleared again at the
    // end.
    EXPECT_OK(utilities->put_CurrentWorkspace(place_.c_str()));
    for (const Step& step : steps) {
      const auto& call = calls.emplace_back(create<IMdProcess>(CLSID_MdProcess));
      ComPtr<IGPTool> tool;
      ComPtr<IArray> parameters;
      EXPECT_OK(query<IGeoProcessorImpl>(geoprocessor_)->FindTool(step.tool.c_str(), tool.out()));
      EXPECT_OK(call->putref_Tool(tool.get()));
      EXPECT_OK(call->get_Parameters(parameters.out()));
      for (std::size_t i = 0; i < step.values.size(); ++i) {
        const auto parameter = elementAt<IGPParameter>(parameters.get(), static_cast<std::int32_t>(i));
        ComPtr<IGPValue> value;
        BString name;
        // The parameter keeps what it came with. Since parameters are found by index, later values
        // are not shifted.
        if (step.values[i].empty()) continue;
        parameter->get_Name(name.out());
        const std::wstring said = text(step.values[i]);
        query<IGeoprocessorExecution>(geoprocessor_)
            ->CreateValue(nullptr, said.c_str(), parameter.get(), value.out());
        // Where no value of the parameter's type comes of the text, the text itself is put as a
        // string, so that the step stays in the job with what it said.
        if (!value) dataTypeByName(L"GPString")->CreateValue(said.c_str(), value.out());
        EXPECT_OK(call->PutValue(name, value.get()));
      }
    }
    EXPECT_OK(utilities->put_CurrentWorkspace(L""));
    return calls;
  }

  // Declared first, and so destroyed last of the road's members: the folder goes after the objects
  // that have files in it open.
  TemporaryFolder folder_;
  std::wstring place_;
  ComPtr<IGeoProcessor> geoprocessor_ = create<IGeoProcessor>(CLSID_GeoProcessor);

 private:
  // Null for what is not there.
  ComPtr<ITable> open(const std::wstring& name) const {
    const std::wstring path = name.ends_with(kShapefile) ? folder_.file(name) : place_ + L"/" + name;
    ComPtr<IUnknown> data;
    if (FAILED(create<IGPUtilities>(CLSID_GPUtilities)->OpenDatasetFromPath(path.c_str(), data.out())))
      pendingError();
    return query<ITable>(data);
  }
  void make(const wchar_t* name, qiroGeometryType type) {
    ComPtr<IFeatureClass> made;
    const auto fields =
        makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(type, 32633),
                    makeField(L"NUM", qiroFieldTypeInteger), makeField(L"KIND", qiroFieldTypeString, 9)});
    EXPECT_OK(query<IFeatureWorkspace>(town_)->CreateFeatureClass(name, fields.get(), nullptr, nullptr,
                                                                  qiroFTSimple, L"Shape", L"", made.out()));
  }
  // Squares in rows of eight, or the points within them; zones are twice as large.
  void addRows(const std::wstring& name, int first, int count) {
    // Squares of 300 stand 230 apart in a row and 210 between rows, so neighbours overlap and the
    // overlay tools find something to cut. Number 9 is second in the second row, at 500230,
    // 5399490.
    const double size = name == L"zones" ? 600 : 300;
    const auto table = open(name);
    ComPtr<ICursor> rows;
    EXPECT_OK(table->Insert(VARIANT_FALSE, rows.out()));
    for (int i = first; i < first + count; ++i) {
      ComPtr<IRowBuffer> row;
      const double x = 500000 + 230 * (i % 8), y = 5399700 - 210 * (i / 8);
      EXPECT_OK(table->CreateRowBuffer(row.out()));
      EXPECT_OK(setValue(row.get(), L"NUM", Variant(i)));
      // Multiples of 3 are red and the rest green, which gives KIND two groups to count.
      EXPECT_OK(setValue(row.get(), L"KIND", Variant(i % 3 ? L"green" : L"red")));
      const auto area =
          makeGeometry(Shape::envelope({x, y, x + size, y + size}), spatialReferenceOf(32633).get());
      // A point lies inside the lot of its number and, 70 to the right of its corner, exactly on
      // the right edge of the lot before it in the row. Tools on all roads must therefore agree
      // about edges too.
      EXPECT_OK(
          setValue(row.get(), L"Shape", name == L"places" ? pointAt(x + 70, y + 40) : Variant(area.get())));
      EXPECT_OK(rows->InsertRow(row.get(), nullptr));
    }
    // Asked for here so that a failure to write shows now, and not as missing rows later.
    EXPECT_OK(rows->Flush());
  }
  // Makes 10 by 8 cells for each unit of size: 40 by 32 at first, and from 10 by 8 to 90 by 72
  // after a change. Another size also alters which zones the raster covers.
  void saveRaster(int size) {
    ComPtr<IRasterDataset> saved;
    // The first time there is no such file, and remove then does nothing.
    std::filesystem::remove(folder_.path() / "heights.tif");
    EXPECT_OK(query<IRasterSaveAs>(relief({.columns = 10 * size, .rows = 8 * size}))
                  ->SaveAs(L"heights.tif", rasters_.get(), L"TIFF", nullptr, saved.out()));
  }
  void makeChange(const Change& change) {
    const auto table = open(change.data);
    const std::wstring greater = L"NUM > " + std::to_wstring(change.number);
    std::int32_t late = -1;
    switch (change.kind) {
      case Change::rows:
        // New rows count from 20, above any bound that Author writes, so its conditions leave them
        // out while steps without a condition take them in. A second such change to the same table
        // repeats the numbers.
        return addRows(change.data, 20, change.number);
      case Change::raster:
        return saveRaster(change.number);
      case Change::fewer:
        // With 5, lots lose the rows 6 and 7. A number of 7 or more takes nothing from them.
        EXPECT_OK(table->DeleteSearchedRows(where(greater.c_str()).get()));
        return;
      case Change::column:
        // Two changes of a job may ask for the same column. The second finds it there and leaves
        // the table alone.
        table->FindField(L"LATE", &late);
        if (late >= 0) return;
        EXPECT_OK(table->AddField(makeField(L"LATE", qiroFieldTypeInteger).get()));
    }
  }
  // Those of a model end with it.
  void forgetLayers() const {
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    // Several layers may bear one name, so removal goes on until it no longer returns S_OK.
    for (const wchar_t* const name : kFeatures)
      while (utilities->RemoveLayer(name) == S_OK) {
      }
  }
  void tell(std::ostream& out) const {
    // Goes through all names that a job may use, in a fixed order. Missing data adds no text, so a
    // table that only one road has made shows as a difference.
    for (const wchar_t* const name : kFeatures) tell(out, name), tell(out, std::wstring(name) + kShapefile);
    for (const wchar_t* const name : kTables) tell(out, name);
  }
  void tell(std::ostream& out, const std::wstring& name) const {
    const auto table = open(name);
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    if (!table) return;
    const auto fields = told(table, &ITable::get_Fields);
    out << toUtf8(name) << ":";
    for (const ComPtr<IField>& field : elementsOf(fields))
      out << " " << toUtf8(told(field, &IField::get_Name).view());
    // No order is asked for, and rows are told as they come, so roads must also agree in the order
    // of rows. The cursor may use one row again, and its values are therefore written before the
    // next is fetched.
    EXPECT_OK(table->Search(nullptr, VARIANT_TRUE, cursor.out()));
    while (cursor->NextRow(row.out()) == S_OK) {
      out << "\n";
      for (std::int32_t i = 0; i < told(fields, &IFields::get_FieldCount); ++i) {
        Variant value;
        EXPECT_OK(row->get_Value(i, value.out()));
        out << textOf(value) << " ";
      }
    }
    out << "\n";
  }
  // Of shapes where they lie.
  static std::string textOf(const Variant& value) {
    // A shape is told by its envelope to three decimals, so tiny deviations do not count, and
    // neither do different outlines within the same box. Other values are turned into text, and
    // "-" stands for those that cannot be, such as VT_NULL.
    ComPtr<IEnvelope> box;
    Variant text;
    double west = 0, south = 0, east = 0, north = 0;
    const auto shape = query<IGeometry>(value.isObject() ? value.object() : nullptr);
    if (!shape)
      return SUCCEEDED(VariantChangeType(&text, &value, 0, VT_BSTR)) ? toUtf8(text.text().view()) : "-";
    EXPECT_OK(shape->get_Envelope(box.out()));
    EXPECT_OK(box->QueryCoords(&west, &south, &east, &north));
    return toUtf8(String::formatted(L"%.3f %.3f %.3f %.3f", west, south, east, north).view());
  }

  // Stands before the workspaces, since members are destroyed in reverse order: the connections to
  // the server end before the server does.
  std::unique_ptr<ServerDatabase> server_;
  ComPtr<IWorkspace> town_, rasters_;
};

class ByScript final : public Road {
 public:
  explicit ByScript(Kind kind) : Road(kind) {
    // The script's object is another than geoprocessor_, so it needs the same two settings once
    // more. place_ is already filled, because the base is constructed first.
    script_.put(L"OverwriteOutput", true), script_.put(L"workspace", place_.c_str());
  }
  const char* name() const override { return "a script"; }
  // Keeps nothing but the texts, so both runs look up every name anew. That makes this road the
  // measure for the others, which carry objects from one run to the next.
  void take(const std::vector<Step>& steps) override { steps_ = steps; }
  bool run() override {
    // Stops at the first step that fails, as the held calls do. Were one road to go on, it would
    // leave data that the others lack.
    return std::ranges::all_of(steps_, [&](const Step& step) {
      std::vector<Variant> values;
      Variant answer;
      // Empty values are passed as well, since a script tells its arguments by position.
      for (const std::wstring& value : step.values) values.emplace_back(text(value).c_str());
      return SUCCEEDED(script_.call(step.tool.c_str(), values, answer));
    });
  }

 private:
  LateBound script_{create<IDispatch>(CLSID_GeoprocessorObject)};
  std::vector<Step> steps_;
};

class ByHeldCalls final : public Road {
 public:
  using Road::Road;
  const char* name() const override { return "calls that are held"; }
  // These same objects serve both runs. Whatever a call remembers of rows, columns or the raster
  // is out of date in the second, and shows as a difference if it is used.
  void take(const std::vector<Step>& steps) override { calls_ = callsOf(steps); }
  bool run() override {
    return std::ranges::all_of(calls_, [&](const ComPtr<IMdProcess>& call) {
      ComPtr<IGeoProcessorResult> result;
      return SUCCEEDED(query<IGeoProcessorImpl>(geoprocessor_)
                           ->Run(call.get(), nullptr, nullptr, VARIANT_FALSE, result.out()));
    });
  }

 private:
  std::vector<ComPtr<IMdProcess>> calls_;
};

// Where its steps say the same path, they may share a variable.
class ByModel final : public Road {
 public:
  ByModel(Kind kind, bool hasVariables) : Road(kind), hasVariables_(hasVariables) {}
  const char* name() const override {
    return hasVariables_ ? "a stored model with variables" : "a stored model";
  }
  // Builds the model, gives it back to its tool and stores that. All objects are local and end
  // here, so run depends on what the toolbox file holds.
  void take(const std::vector<Step>& steps) override {
    ComPtr<IWorkspace> toolboxes;
    ComPtr<IGPToolbox> toolbox;
    ComPtr<IGPTool> tool;
    ComPtr<IToolModel> model;
    EXPECT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                  ->OpenFromFile(folder_.path().wstring().c_str(), 0, toolboxes.out()));
    EXPECT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(L"Jobs", L"jobs", toolbox.out()));
    EXPECT_OK(toolbox->CreateTool(qiroGPToolKindModel, L"Job", L"", L"", L"", nullptr, tool.out()));
    EXPECT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
    const auto calls = callsOf(steps);
    // Comes before the calls are added, so that the model receives them with their variables in
    // place.
    if (hasVariables_) shareVariables(calls);
    for (const auto& call : calls) EXPECT_OK(query<IToolModelEdit>(model)->AddProcess(call.get()));
    EXPECT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
    EXPECT_OK(tool->Store());
  }
  bool run() override {
    // Names the toolbox file before each run. The tool is then called by its name and the
    // toolbox's alias, Job and jobs.
    EXPECT_OK(query<IGeoProcessorImpl>(geoprocessor_)->AddToolboxFile(folder_.file(L"Jobs.tbx").c_str()));
    return SUCCEEDED(geoprocessor_->Execute(L"Job_jobs", nullptr, nullptr, nullptr));
  }

 private:
  // Goes through the steps in order and ties together those that use the same path. If the first
  // step makes a0 and the second reads it, both parameters get the variable made1, and the model
  // has a link between them where there were two equal texts.
  void shareVariables(const std::vector<ComPtr<IMdProcess>>& calls) const {
    std::map<std::wstring, ComPtr<IGPVariable>> made;  // by path
    int count = 0;
    for (const auto& call : calls) {
      ComPtr<IArray> parameters;
      EXPECT_OK(call->get_Parameters(parameters.out()));
      for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
        ComPtr<IGPValue> value;
        BString path;
        parameter->get_Value(value.out());
        if (value) value->GetAsText(path.out());
        // Skips parameters without a value, other texts, and files such as slope.tif, which lie
        // beside the geodatabase and not in it.
        if (!std::wstring_view(path.view()).starts_with(place_)) continue;
        // Adds an empty entry when the path is new, even for an input. A later output with that
        // path finds it empty and fills it.
        auto& variable = made[std::wstring(path.view())];
        // An input that no step so far has made keeps its plain value, as there is nothing yet to
        // be linked to.
        if (!variable && !isOutput(parameter.get())) continue;
        if (!variable) {
          variable = create<IGPVariable>(CLSID_GPVariable);
          ComPtr<IGPDataType> type;
          parameter->get_DataType(type.out());
          variable->put_Name((L"made" + std::to_wstring(++count)).c_str());
          // The variable counts as derived, because it is a step's output that gives it its value.
          variable->putref_DataType(type.get()), variable->put_Derived(VARIANT_TRUE);
          variable->putref_Value(value.get());
        }
        EXPECT_OK(query<IGPParameterEdit>(parameter)->putref_Value(query<IGPValue>(variable).get()));
      }
    }
  }

  const bool hasVariables_;
};

// Empty when all roads lead to the same.
std::string difference(const Job& job, Kind kind, int* succeeded = nullptr) {
  const std::string expected = ByScript(kind).result(job);
  // The word stands in the text once for each failed run, so a job counts only if both have
  // succeeded.
  if (succeeded && expected.find("failed") == expected.npos) ++*succeeded;
  const std::unique_ptr<Road> others[] = {std::make_unique<ByHeldCalls>(kind),
                                          std::make_unique<ByModel>(kind, false),
                                          std::make_unique<ByModel>(kind, true)};
  for (const auto& road : others) {
    const std::string result = road->result(job);
    std::istringstream left(expected), right(result);
    std::string wanted, is;
    // Reads both texts line by line up to the first difference. The strings are cleared first
    // because getline leaves them alone once a stream has ended, and the last line would seem to
    // come again. The shorter text thus goes on as empty lines.
    while (wanted == is && (left || right))
      wanted.clear(), is.clear(), std::getline(left, wanted), std::getline(right, is);
    if (wanted != is)
      return std::string(road->name()) + " leaves '" + is + "', and a script '" + wanted + "'";
  }
  return "";
}

// Leaves out what is not needed to see it.
Job shortened(Job job, Kind kind) {
  // Tries the job without each part in turn, on all roads. After a removal i stays, since the next
  // part has moved to its place: without A, the list A B C has B at 0. Any difference counts, even
  // another than the one first found.
  const auto leaveOut = [&](auto Job::*parts) {
    for (std::size_t i = 0; i < (job.*parts).size();) {
      Job shorter = job;
      (shorter.*parts).erase((shorter.*parts).begin() + static_cast<std::ptrdiff_t>(i));
      if (difference(shorter, kind).empty())
        ++i;
      else
        job = shorter;
    }
  };
  // Steps go first, so the changes are then tried on a job that is already short and quick to run.
  // Parts kept in one pass are not tried again.
  leaveOut(&Job::steps), leaveOut(&Job::changes);
  return job;
}

void print(const Job& job) {
  // In the order of Change::Kind, whose value is the index.
  static constexpr const char* kChanges[] = {"rows are added to", "a column is added to",
                                             "the raster is another beside", "rows are deleted from"};
  for (const Step& step : job.steps) {
    std::printf("  %s", toUtf8(step.tool).c_str());
    for (const std::wstring& value : step.values) std::printf(" '%s'", toUtf8(value).c_str());
    std::printf("\n");
  }
  for (const Change& change : job.changes)
    std::printf("  then %s %s: %d\n", kChanges[change.kind], toUtf8(change.data).c_str(), change.number);
}

TEST(OtherRoads, OnServerAndInFilesLeadToTheSame) {
  const double seconds = argument(0, 12);
  const std::string only = argument(2, "");
  for (const Kind kind : {Kind::file, Kind::server}) {
    const char* const name = kind == Kind::file ? "file" : "server";
    if (!only.empty() && only != name) continue;
    // Without a chosen kind the time is shared: 12 seconds give 6 to files and 6 to the server.
    const auto end = std::chrono::steady_clock::now() +
                     std::chrono::duration<double>(only.empty() ? seconds / 2 : seconds);
    int jobs = 0, succeeded = 0;
    // Both kinds start from the same seed and so get the same jobs. The clock is read between
    // jobs, and one that has begun is finished even past the end.
    for (auto seed = static_cast<unsigned>(argument(1, 1)); std::chrono::steady_clock::now() < end;
         ++seed, ++jobs) {
      const Job job = Author(seed).job();
      const std::string found = difference(job, kind, &succeeded);
      if (found.empty()) continue;
      // Told before the job is shortened, which runs many jobs and heeds no time limit, so the
      // seed is known even if that is broken off.
      ADD_FAILURE() << name << ", seed " << seed << ": " << found;
      const Job shorter = shortened(job, kind);
      // Runs the short job once more for its message, which may differ from that of the whole job.
      std::printf("%s\n", difference(shorter, kind).c_str());
      print(shorter);
      // Ends this kind at its first difference. The other kind still has its turn.
      break;
    }
    // Shows how many jobs have tested something: one that fails on all roads alike passes, but
    // compares little.
    std::printf("%s: %d jobs, %d of which succeeded twice\n", name, jobs, succeeded);
  }
}

}  // namespace
}  // namespace qiro::test
