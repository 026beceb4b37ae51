// A small host of a geoprocessing service: publishes one tool on the loopback address.
//
//   service TOOL DATA FOLDER [PORT]
//
//   curl http://127.0.0.1:8800/                                            what the tool takes
//   curl -d in_features=africa.gpkg/countries http://127.0.0.1:8800/run    runs it
//   curl http://127.0.0.1:8800/progress                                    how far it is, meanwhile
//   curl -O http://127.0.0.1:8800/…                                        fetches a file of the result
//
// Clients name data by its path below DATA; all else on this machine is refused. Features and rasters come
// back as KMZ files in FOLDER/output, rows of tables within the answer. The tool runs for one client after
// the other.
#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <map>
#include <mutex>
#include <thread>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/recordset.h"
#include "platform/geodatabase/table.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/messages.h"
#include "platform/gp/result.h"
#include "platform/json/json.h"
#include "platform/os/files.h"
#include "platform/server/environment.h"
#include "platform/text/errortext.h"
#include "platform/text/variantvalue.h"
#include "qiro/server/toolvalues.h"

using namespace qiro;

namespace {

using Form = std::map<std::string, std::string>;

struct Answer {
  std::string body;
  const char* status = "200 OK";
  const char* type = "application/json";
};

// Clients get features and rasters as files.
struct Options final : Object<IGPResultOptions2> {
  HRESULT get_DensifyFeatures(VARIANT_BOOL* densify) override { return answerBool(false, densify); }
  HRESULT get_TransportType(qiroGDSTransportType* type) override {
    return answerValue(qiroGDSTransportTypeUrl, type);
  }
  HRESULT get_OutputSpatialReference(ISpatialReference** reference) override {
    return *reference = nullptr, S_OK;
  }
  HRESULT get_Format(BSTR* name) override { return answerText(L"KML", name); }
  HRESULT get_FormatProperties(IPropertySet** properties) override { return *properties = nullptr, S_OK; }
};

struct Result final : Object<IGPResult> {
  ComPtr<IGPValues> values;
  HRESULT get_Values(IGPValues** out) override { return values.copyTo(out); }
};

ComPtr<IJSONArray> rowsOf(IRecordSet& records) {
  const auto rows = create<IJSONArray>(CLSID_JSONArray);
  ComPtr<IFields> fields;
  ComPtr<ICursor> cursor;
  std::int32_t count = 0;
  check(records.get_Fields(fields.out()));
  check(fields->get_FieldCount(&count));
  check(records.get_Cursor(VARIANT_TRUE, cursor.out()));
  for (ComPtr<IRow> row; cursor->NextRow(row.out()) == S_OK;) {
    ComPtr<IJSONObject> object;
    check(rows->AddNewObject(object.out()));
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IField> field;
      BString name;
      Variant value;
      check(fields->get_Field(i, field.out()));
      check(field->get_Name(name.out()));
      check(row->get_Value(i, value.out()));
      if (!value.isObject()) check(object->AddVariant(name, value));
    }
  }
  return rows;
}

void add(IJSONObject& answer, const wchar_t* name, IGPValue& value) {
  ComPtr<IGDSData> data;
  ComPtr<IRecordSet> records;
  BString text;
  if (const auto file = query<IGPDataFile>(&value)) check(file->get_Data(data.out()));
  if (const auto raster = query<IGPRasterData>(&value)) check(raster->get_Data(data.out()));
  if (const auto rows = query<IGPRecordSet>(&value)) check(rows->get_RecordSet(records.out()));
  if (records) return check(answer.AddArray(name, rowsOf(*records).get()));
  check(data ? data->get_URL(text.out()) : value.GetAsText(text.out()));
  check(answer.AddText(name, text));
}

class Host {
 public:
  Host(const std::string& tool, const std::string& data, const std::string& folder, const std::string& url)
      : data_(fromUtf8(data)), folder_(fromUtf8(folder)), url_(fromUtf8(url)) {
    create<IGeoprocessorFactory>(CLSID_SharedGeoProcessor)->GetGeoprocessor(geoprocessor_.out());
    check(geoprocessor_->FindTool(fromUtf8(tool).c_str(), tool_.out()));
    if (!tool_) throw Failure{E_INVALIDARG, L"There is no tool '" + fromUtf8(tool) + L"'."};
    CreateDirectories(folder_ + L"/output");
  }

  Answer describe() {
    const auto all = create<IJSONObject>(CLSID_JSONObject);
    ComPtr<IArray> parameters;
    check(tool_->get_ParameterInfo(parameters.out()));
    for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
      ComPtr<IGPParameterInfo> info;
      ComPtr<IGPDomain> choices;
      BString name, type;
      check(GPServerUtil::GetParameterInfo(tool_.get(), parameters.get(), parameter.get(), 0, nullptr,
                                           info.out(), choices.out(), false));
      check(info->get_Name(name.out()));
      check(info->get_DataType(type.out()));
      check(all->AddText(name, type));
    }
    return {jsonText(*all)};
  }

  Answer run(const Form& form) {
    BString job;
    check(GPServerUtil::GenerateJobID(job.out()));
    const std::wstring scratch = folder_ + L"/jobs/" + job.c_str() + L"/scratch";
    CreateDirectories(scratch);
    set(L"scratchWorkspace", scratch);

    const auto process = create<IMdProcess>(CLSID_MdProcess);
    const auto result = make<Result>();
    ComPtr<IGeoProcessorResult> ran;
    check(process->putref_Tool(tool_.get()));
    const GPServerUtil::ClientFolders readable({data_});
    check(GPServerUtil::SetInputValues(process.get(), inputs(form, process.get()).get()));
    {
      const ServerRequestScope reports(requestThatReports());
      const HRESULT done = geoprocessor_->Run(process.get(), nullptr, nullptr, VARIANT_FALSE, ran.out());
      if (FAILED(done)) throw Failure{done, errorsOf(ran.get())};
    }

    String jobUrl = url_ + L"/jobs", jobs = folder_ + L"/jobs", outputUrl = url_ + L"/output",
           output = folder_ + L"/output";
    const auto options = make<Options>();
    check(GPServerUtil::GetReturnValues(process.get(), nullptr, nullptr, options.get(), 1000, nullptr,
                                        result->values.out()));
    check(GPServerUtil::ApplyOptions(job, result.get(), options.get(), jobUrl, jobs, outputUrl, output,
                                     qiroExecutionJob));
    return {jsonText(*answerOf(*result->values, process.get()))};
  }

  // What clients are told knows nothing of the folders of this machine.
  String withoutFolders(String words) const {
    for (const std::wstring& folder : {data_, folder_}) words.Replace((folder + L"/").c_str(), L"");
    return words;
  }

  // Of the run that goes on, or of the last one.
  Answer progress() const {
    std::string state;
    return {readFile(progressFile(), state) ? state : "{}"};
  }

  // Published are the outputs and what jobs left in their folders.
  Answer file(const std::string& path) const {
    const auto root = std::filesystem::weakly_canonical(toSystemPath(folder_));
    const auto wanted = std::filesystem::weakly_canonical(root / path.substr(1));
    const std::string way = wanted.lexically_relative(root).string();
    std::string bytes;
    if ((way.starts_with("output/") || way.starts_with("jobs/")) &&
        readFile(fromUtf8(wanted.string()), bytes))
      return {bytes, "200 OK", "application/octet-stream"};
    return {"{}", "404 Not Found"};
  }

 private:
  static std::wstring errorsOf(IGeoProcessorResult* run) {
    ComPtr<IGPMessages> messages;
    std::int32_t count = 0;
    String all(takeErrorText());
    if (run) check(run->get_Messages(messages.out()));
    if (messages) check(messages->get_Count(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IGPMessage> message;
      VARIANT_BOOL isError = VARIANT_FALSE;
      BString text;
      check(messages->get_Message(i, message.out()));
      if (message) check(message->IsError(&isError));
      if (isError) check(message->get_Description(text.out()));
      if (isError) all += (all.IsEmpty() ? L"" : L" ") + String(text.c_str());
    }
    return all.str();
  }

  std::wstring progressFile() const { return folder_ + L"/progress.json"; }

  // Tools tell their progress to the listener that the server names.
  ServerRequest requestThatReports() const {
    ServerRequest request;
    request.properties = create<IPropertySet>(CLSID_PropertySet);
    check(request.properties->SetProperty(L"ProgressListener", Variant(progressFile().c_str())));
    return request;
  }

  void set(const wchar_t* name, const std::wstring& value) {
    ComPtr<IGPEnvironmentManager> environments;
    ComPtr<IGPEnvironment> setting;
    check(geoprocessor_->get_EnvironmentManager(environments.out()));
    check(environments->FindEnvironment(name, setting.out()));
    check(environments->SetEnvironmentValue(setting.get(), Variant(value.c_str())));
  }

  static bool isInput(IGPParameter* parameter) {
    qiroGPParameterDirection direction = qiroGPParameterDirectionOutput;
    return parameter && SUCCEEDED(parameter->get_Direction(&direction)) &&
           direction == qiroGPParameterDirectionInput;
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
      if (text) {
        const std::wstring value = fromUtf8(given->second), inData = data_ + L"/" + value;
        const bool isData =
            !value.empty() && FileExists(inData.substr(0, inData.find(L'/', data_.size() + 1)));
        check(text->put_Value((isData ? inData : value).c_str()));
      }
      check(values->Add(query<IGPValue>(text).get()));
    }
    // Without a condition that is misspelt, the tool would take all there is.
    if (!unknown.empty())
      throw Failure{E_INVALIDARG, L"The tool has no input '" + fromUtf8(unknown.begin()->first) + L"'."};
    return values;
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

std::string decoded(std::string_view text) {
  std::string plain;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '%' && i + 2 < text.size()) {
      plain += static_cast<char>(std::strtol(std::string(text.substr(i + 1, 2)).c_str(), nullptr, 16));
      i += 2;
    } else {
      plain += text[i] == '+' ? ' ' : text[i];
    }
  }
  return plain;
}

Form formOf(std::string_view body) {
  Form form;
  while (!body.empty()) {
    const std::string_view pair = body.substr(0, body.find('&'));
    const std::size_t equals = std::min(pair.find('='), pair.size());
    form[decoded(pair.substr(0, equals))] = decoded(pair.substr(std::min(equals + 1, pair.size())));
    body.remove_prefix(std::min(pair.size() + 1, body.size()));
  }
  return form;
}

// "METHOD PATH …", headers, an empty line, and as many bytes as "Content-Length" says. Empty for a request
// that was cut off: half of one may ask for something else.
std::string readRequest(int client) {
  std::string request;
  char piece[4096];
  std::size_t whole = std::string::npos;
  while (request.size() < whole && request.size() < (1 << 20)) {
    const ssize_t count = ::recv(client, piece, sizeof piece, 0);
    if (count <= 0) break;
    request.append(piece, static_cast<std::size_t>(count));
    const std::size_t body = request.find("\r\n\r\n"), length = request.find("Content-Length: ");
    if (body != std::string::npos)
      whole = body + 4 + (length < body ? std::strtoul(request.c_str() + length + 16, nullptr, 10) : 0);
  }
  return request.size() < whole ? std::string() : request;
}

Answer answerTo(Host& host, const std::string& request) {
  try {
    const std::size_t begin = request.find(' ') + 1;
    const std::string path = decoded(request.substr(begin, request.find(' ', begin) - begin));
    if (path == "/") return host.describe();
    if (path != "/run") return host.file(path);
    return host.run(formOf(request.substr(std::min(request.find("\r\n\r\n") + 4, request.size()))));
  } catch (...) {
    const HRESULT code = answerException();
    const auto error = create<IJSONObject>(CLSID_JSONObject);
    error->AddLong(L"code", code), error->AddText(L"error", host.withoutFolders(takeErrorText()));
    return {jsonText(*error), "400 Bad Request"};
  }
}

void send(int client, const Answer& answer) {
  const std::string all = std::string("HTTP/1.1 ") + answer.status + "\r\nContent-Type: " + answer.type +
                          "\r\nContent-Length: " + std::to_string(answer.body.size()) +
                          "\r\nConnection: close\r\n\r\n" + answer.body;
  for (std::size_t sent = 0; sent < all.size();) {
    const ssize_t count = ::send(client, all.data() + sent, all.size() - sent, MSG_NOSIGNAL);
    if (count <= 0) return;
    sent += static_cast<std::size_t>(count);
  }
}

// 0 stands for any free port.
int listenOn(std::uint16_t port, std::string& url) {
  const int server = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0), yes = 1;
  sockaddr_in address{};
  socklen_t size = sizeof address;
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  ::setsockopt(server, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
  if (::bind(server, reinterpret_cast<sockaddr*>(&address), size) != 0 || ::listen(server, 8) != 0)
    throw Failure{E_FAIL, L"The port " + std::to_wstring(port) + L" is taken."};
  ::getsockname(server, reinterpret_cast<sockaddr*>(&address), &size);
  url = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port));
  return server;
}

// Requests that wait for the tool. Settings belong to a thread, so one thread does all that needs them.
class Queue {
 public:
  struct Request {
    int client;
    std::string text;
  };
  void add(Request request) {
    const std::lock_guard lock(mutex_);
    waiting_.push_back(std::move(request));
    added_.notify_one();
  }
  Request next() {
    std::unique_lock lock(mutex_);
    added_.wait(lock, [&] { return !waiting_.empty(); });
    Request first = std::move(waiting_.front());
    waiting_.pop_front();
    return first;
  }

 private:
  std::mutex mutex_;
  std::condition_variable added_;
  std::deque<Request> waiting_;
};

void answerAndClose(int client, const Answer& answer) {
  send(client, answer);
  ::close(client);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 4) return std::fprintf(stderr, "usage: service TOOL DATA FOLDER [PORT]\n"), 2;
  const HRESULT hr = answer([&] {
    std::string url;
    const int server = listenOn(static_cast<std::uint16_t>(argc > 4 ? std::atoi(argv[4]) : 8800), url);
    Host host(argv[1], std::filesystem::absolute(argv[2]).string(),
              std::filesystem::absolute(argv[3]).string(), url);
    std::printf("%s\n", url.c_str());
    std::fflush(stdout);
    Queue queue;
    const std::jthread listener([&] {
      for (int client; (client = ::accept(server, nullptr, nullptr)) >= 0;) {
        std::string request = readRequest(client);
        if (request.starts_with("GET /progress "))
          answerAndClose(client, host.progress());
        else
          queue.add({client, std::move(request)});
      }
    });
    for (;;) {
      const Queue::Request request = queue.next();
      answerAndClose(request.client, answerTo(host, request.text));
    }
  });
  if (FAILED(hr)) std::fprintf(stderr, "%s\n", toUtf8(takeErrorText().view()).c_str());
  return FAILED(hr) ? 1 : 0;
}
