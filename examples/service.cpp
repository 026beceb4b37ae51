// A small host of a geoprocessing service: publishes one tool on the loopback address.
//
//   service TOOL DATA FOLDER [PORT]      a tool of a file is called "garden.pyt/Plant"
//
//   curl http://127.0.0.1:8800/                                              what the tool takes
//   curl -d in_features=africa.gpkg/countries http://127.0.0.1:8800/run      runs it; JSON is taken too
//   curl -d in_features=africa.gpkg/countries http://127.0.0.1:8800/files    the same, features as KMZ files
//   curl http://127.0.0.1:8800/progress                                      how far it is, meanwhile
//   curl -O http://127.0.0.1:8800/…                                          fetches a file of the result
//
// Several values for one input are said one by one (names=Egypt&names=Kenya), or come as a list of JSON, rows of a table
// as lists in a list. Clients name data by its path below DATA; all else on this machine is refused. Features come back as
// GeoJSON, rows of tables as a list, dates as milliseconds since 1970, rasters as files. These can be fetched for an hour.
// The tool runs for one client after the other, and not for those who have gone. Of a failure they are told the reason; where
// in the code it happened goes to the standard error stream.
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <regex>
#include <thread>

#include "clientform.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/ownmemory.h"
#include "platform/geodatabase/recordset.h"
#include "platform/geodatabase/requestplaces.h"
#include "platform/geodatabase/table.h"
#include "platform/geometry/spatialreference.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/messages.h"
#include "platform/gp/progresslistener.h"
#include "platform/gp/result.h"
#include "platform/gp/tables.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/json/json.h"
#include "platform/os/chosennames.h"
#include "platform/os/files.h"
#include "platform/os/process.h"
#include "platform/server/environment.h"
#include "platform/server/jsonfeatures.h"
#include "platform/text/errortext.h"
#include "platform/text/variantvalue.h"
#include "qiro/server/toolvalues.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "toldfailure.h"
#include "turns.h"

using namespace qiro;

namespace {

// How features travel: within the answer, or as files.
struct Options final : Object<IGPResultOptions2> {
  explicit Options(bool files) : files_(files) {}
  HRESULT get_DensifyFeatures(VARIANT_BOOL* densify) override { return answerBool(false, densify); }
  HRESULT get_TransportType(qiroGDSTransportType* type) override {
    return answerValue(qiroGDSTransportTypeUrl, type);
  }
  // Results come as the tool has made them; only GeoJSON has degrees.
  HRESULT get_OutputSpatialReference(ISpatialReference** reference) override {
    return *reference = nullptr, S_OK;
  }
  HRESULT get_Format(BSTR* name) override { return answerText(files_ ? L"KML" : L"", name); }
  HRESULT get_FormatProperties(IPropertySet** properties) override { return *properties = nullptr, S_OK; }

 private:
  const bool files_;
};

struct Result final : Object<IGPResult> {
  ComPtr<IGPValues> values;
  HRESULT get_Values(IGPValues** out) override { return values.copyTo(out); }
};

// Features as GeoJSON has them; of a table the values of each row.
void addRows(IJSONObject& answer, const wchar_t* name, IRecordSet& records) {
  ComPtr<ITable> table;
  check(records.get_Table(table.out()));
  const auto inDegrees = create<IQueryFilter>(CLSID_QueryFilter);
  const auto shapes = query<IFeatureClass>(table);
  BString shape;
  if (shapes) check(shapes->get_ShapeFieldName(shape.out()));
  if (shapes) check(inDegrees->putref_OutputSpatialReference(shape, spatialReferenceOf(4326).get()));
  const auto features = featuresJson(*table, inDegrees.get());
  if (shapes) {
    const auto collection = create<IJSONObject>(CLSID_JSONObject);
    check(collection->AddText(L"type", L"FeatureCollection"));
    check(collection->AddArray(L"features", features.get()));
    return check(answer.AddObject(name, collection.get()));
  }
  const auto rows = create<IJSONArray>(CLSID_JSONArray);
  for (const auto& feature : objectsIn(features.get()))
    check(rows->AddObject(objectIn(feature.get(), L"properties").get()));
  check(answer.AddArray(name, rows.get()));
}

void add(IJSONObject& answer, const wchar_t* name, IGPValue& value);

// Each as an output by itself would be.
void addMembers(IJSONObject& answer, const wchar_t* name, IGPMultiValue& list) {
  const auto members = create<IJSONArray>(CLSID_JSONArray);
  for (const ComPtr<IGPValue>& member : elementsOf(&list)) {
    const auto one = create<IJSONObject>(CLSID_JSONObject);
    BString ignored;
    Variant told;
    add(*one, name, *member);
    check(one->GetMember(0, ignored.out(), &told));
    check(members->AddVariant(told));
  }
  check(answer.AddArray(name, members.get()));
}

// False for what is neither, and for what was left empty.
bool addNumberOrTruth(IJSONObject& answer, const wchar_t* name, IGPValue& value) {
  if (!isFilled(&value)) return false;
  if (const auto real = query<IGPDouble>(&value))
    return check(answer.AddDouble(name, told(real, &IGPDouble::get_Value))), true;
  if (const auto whole = query<IGPLong>(&value))
    return check(answer.AddLong(name, told(whole, &IGPLong::get_Value))), true;
  if (const auto truth = query<IGPBoolean>(&value))
    return check(answer.AddBoolean(name, told(truth, &IGPBoolean::get_Value))), true;
  return false;
}

void add(IJSONObject& answer, const wchar_t* name, IGPValue& value) {
  if (addNumberOrTruth(answer, name, value)) return;
  if (const auto list = query<IGPMultiValue>(&value)) return addMembers(answer, name, *list);
  ComPtr<IGDSData> data;
  ComPtr<IRecordSet> records;
  BString text;
  if (const auto file = query<IGPDataFile>(&value)) check(file->get_Data(data.out()));
  if (const auto raster = query<IGPRasterData>(&value)) check(raster->get_Data(data.out()));
  if (const auto rows = query<IGPRecordSet>(&value)) check(rows->get_RecordSet(records.out()));
  if (records) return addRows(answer, name, *records);
  check(data ? data->get_URL(text.out()) : value.GetAsText(text.out()));
  check(answer.AddText(name, text));
}

// What a request writes goes with it, unless its answer leads there: then clients have an hour to fetch it.
struct JobFolder {
  const std::wstring path;
  bool isPublished = false;
  const std::shared_ptr<const void> run = hold(toSystemPath(path));  // which may take longer
  ~JobFolder() {
    std::error_code ignored;
    if (isPublished)
      std::filesystem::last_write_time(toSystemPath(path), Clock::now(), ignored);
    else
      std::filesystem::remove_all(toSystemPath(path), ignored);
  }

  // Also those of a service that has ended, and of none that runs. Nothing else in the folder is touched.
  static void removeOld(const std::wstring& jobs) {
    static const std::regex id("j[0-9a-f]{32}");
    std::error_code ignored;
    for (const auto& job : std::filesystem::directory_iterator(toSystemPath(jobs), ignored))
      if (std::regex_match(job.path().filename().string(), id) &&
          job.last_write_time(ignored) < Clock::now() - std::chrono::hours(1) && hold(job.path()))
        std::filesystem::remove_all(job.path(), ignored);
  }

 private:
  using Clock = std::filesystem::file_time_type::clock;
  // Null where the run of the folder goes on.
  static std::shared_ptr<const void> hold(const std::filesystem::path& folder) {
    return holdName(fromUtf8(folder.filename().string()));
  }
};

constexpr std::int32_t kAllRows = -1;

class Host {
 public:
  Host(const std::string& tool, const std::string& data, const std::string& folder, const std::string& url)
      : data_(fromUtf8(data)), folder_(fromUtf8(folder)), url_(fromUtf8(url)) {
    create<IGeoprocessorFactory>(CLSID_SharedGeoProcessor)->GetGeoprocessor(geoprocessor_.out());
    const std::size_t behindFile = tool.rfind('/') + 1;
    if (behindFile > 0)
      check(geoprocessor_->AddToolboxFile(fromUtf8(tool.substr(0, behindFile - 1)).c_str()));
    check(geoprocessor_->FindTool(fromUtf8(tool.substr(behindFile)).c_str(), tool_.out()));
    if (!tool_) throw Failure{E_INVALIDARG, L"There is no tool '" + fromUtf8(tool) + L"'."};
    CreateDirectories(folder_ + L"/jobs");
  }

  std::string describe() {
    const auto all = create<IJSONObject>(CLSID_JSONObject);
    ComPtr<IArray> parameters;
    check(tool_->get_ParameterInfo(parameters.out()));
    for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
      ComPtr<IGPParameterInfo> info;
      ComPtr<IGPDomain> choices;
      ComPtr<IGPDataType> own;
      BString name, type;
      check(parameter->get_Name(name.out()));
      check(parameter->get_DataType(own.out()));
      // Services have no form for tables of values: these are taken as text, as in scripts.
      const HRESULT described = GPServerUtil::GetParameterInfo(tool_.get(), parameters.get(), parameter.get(),
                                                               0, nullptr, info.out(), choices.out(), false);
      if (!query<IGPValueTableType>(own)) check(described);
      check(info ? info->get_DataType(type.out()) : own->get_Name(type.out()));
      check(all->AddText(name, type));
    }
    return jsonText(*all);
  }

  // `files`: features come as files, too.
  std::string run(const Form& form, bool files, ITrackCancel* cancel) {
    forgetProgress();
    const OwnMemory memory(GetCurrentProcessId());  // "in_memory" goes with the request
    const RequestPlaces places;                     // where other services may write, too
    BString job;
    JobFolder::removeOld(folder_ + L"/jobs");
    check(GPServerUtil::GenerateJobID(job.out()));
    JobFolder own{folder_ + L"/jobs/" + job.c_str()};
    const std::wstring scratch = own.path + L"/scratch", workspace = own.path + L"/workspace";
    CreateDirectories(scratch), CreateDirectories(workspace);
    set(L"workspace", workspace.c_str());  // where a tool writes what it has given a name alone
    set(L"scratchWorkspace", scratch.c_str());
    // Shapefiles would lose missing numbers, times of day and long names.
    set(L"scratchWorkspace", get(L"scratchGDB"));

    const auto process = create<IMdProcess>(CLSID_MdProcess);
    const auto result = make<Result>();
    ComPtr<IGeoProcessorResult> ran;
    check(process->putref_Tool(tool_.get()));
    const GPServerUtil::ClientFolders readable({data_});
    check(GPServerUtil::SetInputValues(process.get(), inputs(form, process.get()).get()));
    nameOutputs(*process);
    {
      const ServerRequestScope reports(requestThatReports());
      const HRESULT done = geoprocessor_->Run(process.get(), cancel, nullptr, VARIANT_FALSE, ran.out());
      forgetProgress();
      if (FAILED(done)) throw Failure{done, errorsOf(ran.get())};
      tellWhole();
    }

    // Files from elsewhere are copied there, too: who does not know the job finds none of its results.
    String jobUrl = url_ + L"/jobs", jobs = folder_ + L"/jobs", outputUrl = jobUrl + L"/" + job.c_str(),
           output = own.path;
    const auto options = make<Options>(files);
    check(GPServerUtil::GetReturnValues(process.get(), nullptr, nullptr, options.get(), kAllRows, nullptr,
                                        result->values.out()));
    check(GPServerUtil::ApplyOptions(job, result.get(), options.get(), jobUrl, jobs, outputUrl, output,
                                     qiroExecutionJob));
    std::string answer = jsonText(*answerOf(*result->values, process.get()));
    own.isPublished = answer.find(toUtf8(job.view())) != std::string::npos;
    return answer;
  }

  std::string folder() const { return toUtf8(folder_); }

  // What clients are told knows nothing of this machine. Who runs the service reads the rest.
  String reasonFor(const String& failure) const {
    String known = failure;
    known.Replace((data_ + L"/").c_str(), L"");  // clients know data by its path from there on
    const String told(toldToClient(known.view()));
    if (told != known) std::fprintf(stderr, "%s\n", toUtf8(withoutSource(failure.view())).c_str());
    return told;
  }

  // Of the run that goes on, or of the last one, when that was successful.
  std::string progress() const {
    std::string state;
    return readFile(progressFile(), state) ? state : "{}";
  }

 private:
  std::wstring errorsOf(IGeoProcessorResult* run) const {
    ComPtr<IGPMessages> messages;
    String all(takeErrorText()), unproposed;
    int reasons = 0;  // the first says only that there are some
    const auto add = [&](const String& words) { all += (all.IsEmpty() ? L"" : L" ") + words; };
    if (run) check(run->get_Messages(messages.out()));
    for (const ComPtr<IGPMessage>& message : elementsOf(messages)) {
      VARIANT_BOOL isError = VARIANT_FALSE;
      BString text;
      if (message) check(message->IsError(&isError));
      if (!isError) continue;
      check(message->get_Description(text.out()));
      if (isOfUnproposedOutput(*message, text))
        unproposed = text.c_str();
      else
        add(text.c_str()), ++reasons;
    }
    // While its inputs are wrong, any tool may propose none.
    if (!unproposed.IsEmpty() && reasons < 2)
      add(unproposed +
          L" Clients name no outputs: a tool that is published proposes them in its UpdateParameters, as "
          L"proposeOutput does in examples/toolbox.");
    return all.str();
  }

  bool isOfUnproposedOutput(IGPMessage& message, const BString& text) const {
    constexpr std::int32_t needsValue = 590;  // of the message catalogue
    std::int32_t code = 0;
    ComPtr<IArray> parameters;
    check(message.get_ErrorCode(&code));
    if (code != needsValue) return false;
    check(tool_->get_ParameterInfo(parameters.out()));
    for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
      BString name;
      check(parameter->get_DisplayName(name.out()));
      if (!isInput(parameter.get()) &&
          String(text.c_str()).StartsWithNoCase((std::wstring(name.view()) + L" ").c_str()))
        return true;
    }
    return false;
  }

  std::wstring progressFile() const { return folder_ + L"/progress.json"; }
  void forgetProgress() const { DeleteFileW(progressFile()); }
  // Tools end their progress bars where they like.
  void tellWhole() const {
    const auto listener = create<IProgressListener>(CLSID_ProgressListener);
    check(listener->Initialise(progressFile().c_str()));
    check(listener->Report(L"", 100));
  }

  // Tools tell their progress to the listener that the server names.
  ServerRequest requestThatReports() const {
    ServerRequest request;
    request.properties = create<IPropertySet>(CLSID_PropertySet);
    check(request.properties->SetProperty(L"ProgressListener", Variant(progressFile().c_str())));
    return request;
  }

  struct Setting {
    ComPtr<IGPEnvironmentManager> all;
    ComPtr<IGPEnvironment> one;
  };
  Setting find(const wchar_t* name) const {
    Setting setting;
    check(geoprocessor_->get_EnvironmentManager(setting.all.out()));
    check(setting.all->FindEnvironment(name, setting.one.out()));
    return setting;
  }
  void set(const wchar_t* name, const Variant& value) const {
    const Setting setting = find(name);
    check(setting.all->SetEnvironmentValue(setting.one.get(), value));
  }
  Variant get(const wchar_t* name) const {
    const Setting setting = find(name);
    Variant value;
    check(setting.all->GetEnvironmentValue(setting.one.get(), &value));
    return value;
  }

  static bool isInput(IGPParameter* parameter) {
    qiroGPParameterDirection direction = qiroGPParameterDirectionOutput;
    return parameter && SUCCEEDED(parameter->get_Direction(&direction)) &&
           direction == qiroGPParameterDirectionInput;
  }

  // Clients name no outputs. Tools of libraries propose them themselves, models and scripts do not.
  void nameOutputs(IMdProcess& process) const {
    ComPtr<IArray> parameters;
    ComPtr<IGPEnvironmentManager> settings;
    BString tool;
    if (told(told(tool_, &IGPTool::get_Toolbox), &IGPToolbox::get_PathName).IsEmpty()) return;
    check(tool_->get_Name(tool.out()));
    check(geoprocessor_->get_EnvironmentManager(settings.out()));
    check(process.get_Parameters(parameters.out()));
    for (std::int32_t i = 0; i < countOf(parameters.get()); ++i) {
      const auto parameter = elementAt<IGPParameter>(parameters.get(), i);
      if (isInput(parameter.get()) || isFilled(told(parameter, &IGPParameter::get_Value).get()) ||
          told(parameter, &IGPParameter::get_ParameterType) != qiroGPParameterTypeRequired)
        continue;
      check(GPFunctionBase::GenerateDefaultOutputPath(settings.get(), tool.c_str(), parameters.get(),
                                                      parameters.get(), nullptr, i, -1, L"", 0));
      const auto output = told(parameter, &IGPParameter::get_Value);
      if (isFilled(output.get())) check(process.PutValue(nameOf(parameter.get()), output.get()));
    }
  }

  // What the form says, in the order of the input parameters. Data is named from the data's folder.
  ComPtr<IGPValues> inputs(const Form& form, IMdProcess* process) const {
    const auto values = create<IGPValues>(CLSID_GPValues);
    ComPtr<IArray> parameters;
    Form unknown = form;
    check(process->get_Parameters(parameters.out()));
    for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
      if (!isInput(parameter.get())) continue;
      BString name;
      check(parameter->get_Name(name.out()));
      const auto given = form.find(toUtf8(name.view()));
      unknown.erase(toUtf8(name.view()));
      const auto text = given == form.end() ? nullptr : create<IGPString>(CLSID_GPString);
      if (text) check(text->put_Value(textFor(*parameter, given->second).c_str()));
      check(values->Add(query<IGPValue>(text).get()));
    }
    // Without a condition that is misspelt, the tool would take all there is.
    if (!unknown.empty())
      throw Failure{E_INVALIDARG, L"The tool has no input '" + fromUtf8(unknown.begin()->first) + L"'."};
    return values;
  }

  // As the parameter takes it, with the data's folder in front of the names of what lies there.
  std::wstring textFor(IGPParameter& parameter, const Sent& sent) const {
    ComPtr<IGPDataType> type;
    check(parameter.get_DataType(type.out()));
    const auto columns = query<IGPValueTableType>(type);
    const auto list = query<IGPMultiValueType>(type);
    const bool takesList = list || columns;
    if (!takesList && sent.isList)
      throw Failure{E_INVALIDARG, L"The input '" + nameOf(&parameter).str() + L"' takes one value alone."};
    if (!takesList) return inData(sent.text, type.get());
    const auto whole = columns ? tableOf(sent, *columns, nameOf(&parameter).str()) : listOf(sent);
    std::int32_t width = 1, next = 0;
    if (columns) check(columns->get_Count(&width));
    changeMembers(whole.get(), [&](const ValuePart& part) {
      ComPtr<IGPDataType> own;
      ComPtr<IGPMessage> refusal;
      check(columns ? columns->get_DataType(next++ % width, own.out()) : list->get_MemberDataType(own.out()));
      const std::wstring text = inData(textOf(part.value.get()).str(), own.get());
      check(part.value->SetAsText(text.c_str(), refusal.out()));
      return part.value;
    });
    return textOf(whole.get()).str();
  }
  static ComPtr<IGPValue> textValue(const std::wstring& text) {
    const auto value = create<IGPString>(CLSID_GPString);
    check(value->put_Value(text.c_str()));
    return query<IGPValue>(value);
  }
  static ComPtr<IGPValue> listOf(const Sent& sent) {
    const auto list = create<IGPMultiValue>(CLSID_GPMultiValue);
    ComPtr<IGPMessage> refusal;
    if (!sent.isList) check(query<IGPValue>(list)->SetAsText(sent.text.c_str(), refusal.out()));
    for (const Sent& member : sent.members) {
      if (member.isList) throw Failure{E_INVALIDARG, L"A list has no lists in it."};
      check(list->AddValue(textValue(member.text).get()));
    }
    return query<IGPValue>(list);
  }
  // Rows are lists of cells, or texts as in scripts: "'old oak' 1;rose 3".
  static ComPtr<IGPValue> tableOf(const Sent& sent, IGPValueTableType& columns, const std::wstring& name) {
    const auto type = create<IGPValueTableType>(CLSID_GPValueTableType);
    std::wstring text = sent.text;
    std::int32_t width = 0;
    ComPtr<IGPValue> made;
    check(columns.get_Count(&width));
    for (std::int32_t i = 0; i < width; ++i)
      check(type->AddDataType(dataTypeByName(L"GPString").get(), L"", 0, nullptr));
    for (const Sent& row : sent.members)
      if (!row.isList) text += (text.empty() ? L"" : L";") + row.text;
    const Failure otherWidth{
        E_INVALIDARG, L"A row of the table '" + name + L"' has " + std::to_wstring(width) + L" cells."};
    if (FAILED(query<IGPDataType>(type)->CreateValue(text.c_str(), made.out()))) throw otherWidth;
    for (const Sent& row : sent.members) {
      if (!row.isList) continue;
      const auto cells = create<IArray>(CLSID_Array);
      if (std::cmp_not_equal(row.members.size(), width)) throw otherWidth;
      for (const Sent& cell : row.members) check(cells->Add(textValue(cell.text).get()));
      check(query<IGPValueTable>(made)->AddRecord(cells.get()));
    }
    return made;
  }
  std::wstring inData(const std::wstring& value, IGPDataType* type) const {
    const std::wstring path = data_ + L"/" + value;
    // A plain text may name data, too. One that only is called like a folder there does not.
    const bool isThere = dataTypeName(type) == L"GPString"
                             ? isDataAt(path) && value.find(L"..") == value.npos
                             : FileExists(path.substr(0, path.find(L'/', data_.size() + 1)));
    return isThere && !value.empty() ? path : value;
  }
  static bool isDataAt(const std::wstring& path) {
    const String database = GPCatalogPath(path.c_str()).GetDatabase();
    return database.IsEmpty() ? FileExists(path) && !isFolder(path) : FileExists(database.view());
  }

  static ComPtr<IJSONObject> answerOf(IGPValues& values, IMdProcess* process) {
    const auto all = create<IJSONObject>(CLSID_JSONObject);
    ComPtr<IArray> parameters;
    std::int32_t index = 0;
    check(process->get_Parameters(parameters.out()));
    for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
      if (isInput(parameter.get())) continue;
      ComPtr<IGPValue> value;
      BString name;
      check(parameter->get_Name(name.out()));
      check(values.get_Element(index++, value.out()));
      if (value) add(*all, name, *value);
    }
    return all;
  }

  const std::wstring data_, folder_, url_;
  ComPtr<IGeoProcessorImpl> geoprocessor_;
  ComPtr<IGPTool> tool_;
};

std::string errorJson(HRESULT code, const String& words) {
  const auto error = create<IJSONObject>(CLSID_JSONObject);
  error->AddLong(L"code", code), error->AddText(L"error", words);
  return jsonText(*error);
}

constexpr std::size_t kClients = 200;  // at once; others wait

void route(httplib::Server& server, Host& host, Turns& turns) {
  const auto answer = [&](const httplib::Request& request, httplib::Response& response, Turns::Work work) {
    const auto told = [&host, &response, work = std::move(work)](ITrackCancel* cancel) -> std::string {
      try {
        if (qiro::told(cancel, &ICancelStatus::get_Cancelled)) throw E_ABORT;
        return work(cancel);
      } catch (...) {
        const HRESULT code = answerException();
        response.status = 400;
        return errorJson(code, host.reasonFor(takeErrorText()));
      }
    };
    response.set_content(turns.wait(Client(request), told), kJson);
  };
  server.Get("/", [&, answer](const auto& request, auto& response) {
    answer(request, response, [&](ITrackCancel*) { return host.describe(); });
  });
  for (const bool files : {false, true}) {
    server.Post(files ? "/files" : "/run",
                [&, answer, files](const auto& request, auto& response, const httplib::ContentReader& read) {
                  const Body body(request, read);
                  if (body.isWhole())
                    answer(request, response, [&](ITrackCancel* cancel) {
                      return host.run(formOf(request, body), files, cancel);
                    });
                  else
                    response.status = body.isTooLong() ? 413 : 400;
                });
  }
  server.Get("/progress", [&](const auto&, auto& response) { response.set_content(host.progress(), kJson); });
  server.set_mount_point("/jobs", host.folder() + "/jobs");
  // Nothing else that is sent is read.
  server.set_pre_routing_handler([](const auto& request, auto& response) {
    const bool isRun = request.method == "POST" && (request.path == "/run" || request.path == "/files");
    if (isRun || request.method == "GET" || request.method == "HEAD")
      return httplib::Server::HandlerResponse::Unhandled;
    response.status = 405;
    return httplib::Server::HandlerResponse::Handled;
  });
  server.set_error_handler([](const auto&, auto& response) {
    if (!response.body.empty()) return;
    const wchar_t* const words = response.status == 413   ? L"A request can have 64 MB at most."
                                 : response.status == 404 ? L"There is nothing at this address."
                                 : response.status == 405 ? L"Only /run and /files take what is sent."
                                                          : L"The request cannot be read.";
    response.set_content(errorJson(E_INVALIDARG, words), kJson);
  });
  // Who says nothing, or little at a time, holds up nobody.
  server.set_read_timeout(2), server.set_keep_alive_timeout(2);
  server.new_task_queue = [] { return new httplib::ThreadPool(kClients); };
}

// A port that another service has would be shared with it, and each get some of the requests.
void takePortAlone(socket_t socket) {
  const int yes = 1;  // also right behind a service that has ended
  ::setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 4) return std::fprintf(stderr, "usage: service TOOL DATA FOLDER [PORT]\n"), 2;
  const HRESULT hr = answer([&] {
    httplib::Server server;
    server.set_socket_options(takePortAlone);
    const int wanted = argc > 4 ? std::atoi(argv[4]) : 8800;  // 0 stands for any free port
    const int port = wanted == 0                                ? server.bind_to_any_port("127.0.0.1")
                     : server.bind_to_port("127.0.0.1", wanted) ? wanted
                                                                : -1;
    if (port < 0) throw Failure{E_FAIL, L"The port " + std::to_wstring(wanted) + L" is taken."};
    const std::string url = "http://127.0.0.1:" + std::to_string(port);
    Host host(argv[1], std::filesystem::absolute(argv[2]).string(),
              std::filesystem::absolute(argv[3]).string(), url);
    Turns turns;
    route(server, host, turns);
    const std::jthread listener([&] { server.listen_after_bind(); });
    std::printf("%s\n", url.c_str());
    std::fflush(stdout);
    turns.serve();
  });
  if (FAILED(hr)) std::fprintf(stderr, "%s\n", toUtf8(takeErrorText().view()).c_str());
  return FAILED(hr) ? 1 : 0;
}
