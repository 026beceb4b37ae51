#include "framework/scripting/scripthost.h"

#include <atomic>
#include <chrono>
#include <map>
#include <optional>
#include <sstream>

#include "framework/environment/setvalues.h"
#include "framework/scripting/python.h"
#include "framework/tools/toolrun.h"
#include "framework/utilities/elements.h"
#include "framework/utilities/gputilities.h"
#include "platform/carto/layerwords.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/keptworkspaces.h"
#include "platform/geodatabase/ownmemory.h"
#include "platform/gp/valuetext.h"
#include "platform/os/files.h"
#include "platform/os/interrupt.h"
#include "platform/os/pipe.h"
#include "platform/os/threadfolder.h"
#include "platform/os/withoutwaiting.h"
#include "platform/text/errortext.h"
#include "platform/text/variantvalue.h"
#include "qiro/scripting/describedata.h"
#include "qiro/scripting/schemalock.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

enum Status : std::uint32_t { kFailed = 0, kDone = 1, kNothing = 2 };

std::uint32_t statusOf(HRESULT hr) { return hr == S_OK ? kDone : hr == S_FALSE ? kNothing : kFailed; }

// Behind all others the script says nothing more until it is answered.
bool hasAnswer(PipeOperation operation) {
  return operation != PipeOperation::message && operation != PipeOperation::clearCursor &&
         operation != PipeOperation::rowsAgain;
}

// Those of an open cursor, which come once a row.
bool isStepOfRows(PipeOperation operation) {
  return operation == PipeOperation::nextRow || operation == PipeOperation::rowsAgain ||
         operation == PipeOperation::insertRow || operation == PipeOperation::updateRow ||
         operation == PipeOperation::deleteRow;
}

// What the processes know that are served: who is forked from one begins with its layers.
class LayersOfProcesses {
 public:
  void add(DWORD process, const std::shared_ptr<GivenLayers>& layers) {
    const std::lock_guard lock(mutex_);
    std::erase_if(layers_, [](const auto& each) { return each.second.expired(); });
    layers_[process] = layers;
  }
  std::shared_ptr<GivenLayers> of(DWORD process) {
    const std::lock_guard lock(mutex_);
    const auto found = layers_.find(process);
    return found == layers_.end() ? nullptr : found->second.lock();
  }

 private:
  std::mutex mutex_;
  std::map<DWORD, std::weak_ptr<GivenLayers>> layers_;
};
LayersOfProcesses& layersOfProcesses() {
  static auto& all = *new LayersOfProcesses;  // scripts may be served until the process is gone
  return all;
}

// Whether Python has started the process to share the work of a tool's script: with a program of its own, or as a copy of it.
// Other programs that a script has started go on.
bool isWorker(const std::string& commandLine) {
  return commandLine.find("multiprocessing") != commandLine.npos ||
         commandLine.find("runscript.py") != commandLine.npos;
}

ComPtr<ITrackCancel> trackerOf(const ScriptToolRun* run, IGeoProcessorImpl* geoprocessor) {
  if (run && run->cancel) return run->cancel;
  ComPtr<ITrackCancel> cancel;
  if (geoprocessor) geoprocessor->get_CancelTracker(cancel.out());
  return cancel;
}

// What a script says while it waits for an answer means that Ctrl+C has come to it (PipeChannel::awaitAnswer). Tools ask for
// each row: the pipe is looked at every now and then.
class Interruption {
 public:
  explicit Interruption(HANDLE pipe) : pipe_(pipe) {}
  bool isThere() {
    constexpr Clock::duration kBetweenLooks = std::chrono::milliseconds(20);
    const auto now = Clock::now();
    if (!isThere_ && now >= nextLook_.load()) nextLook_ = now + kBetweenLooks, isThere_ = hasWords(pipe_);
    return isThere_;
  }

 private:
  using Clock = std::chrono::steady_clock;
  const HANDLE pipe_;
  std::atomic<Clock::time_point> nextLook_ = Clock::time_point();
  std::atomic<bool> isThere_ = false;
};

// Closes what layers have open when no request comes for a while.
void restUntilAsked(PipeChannel& script) {
  constexpr std::chrono::milliseconds kSoon(200);
  if (!areLayersOpen() || script.isAnsweredWithin(kSoon)) return;
  do {
    const WithoutWaiting hurry;
    const KeptError quiet;
    answer([] { letGoOfLayers(), KeptWorkspaces::rest(); });
  } while (areLayersOpen() && !awaitWords(script.pipe(), kSoon));
}

}  // namespace

ScriptHost::ScriptHost(HANDLE pipe, OnMessage onMessage, std::shared_ptr<ScriptToolRun> run, Serves serves)
    : channel_(pipe),
      onMessage_(std::move(onMessage)),
      run_(std::move(run)),
      serves_(serves),
      geoprocessor_(create<IGeoProcessorImpl>(CLSID_GeoProcessor)),
      utilities_(create<IGPUtilities>(CLSID_GPUtilities)),
      tracker_(make<EndingTracker>(trackerOf(run_.get(), geoprocessor_.get()))),
      rows_(channel_, utilities_, [this](auto type, const String& words) { tell(type, words); }),
      work_(utilities_, geoprocessor_) {}

ScriptHost::~ScriptHost() {
  progress_.giveBack(tracker_.get());  // scripts do so themselves, unless their process has died
  CloseHandle(channel_.pipe());
}

void ScriptHost::end() {
  tracker_->end();
  endTalk(channel_.pipe());
}

void ScriptHost::tell(qiroGPMessageType type, const String& words) {
  const auto message = create<IGPMessage>(CLSID_GPMessage);
  const auto edit = query<IGPMessageEdit>(message);
  if (!edit || !onMessage_) return;
  edit->put_Type(type);
  edit->put_Description(words);
  onMessage_(message.get());
}

std::shared_ptr<GivenLayers> ScriptHost::serve() {
  separateCurrentDirectory();
  earlier_ = layersOfProcesses().of(processBehind(channel_.pipe()));
  serveWith(run_ ? std::shared_ptr<GivenLayers>(run_, &run_->layers)
                 : std::make_shared<GivenLayers>(GivenLayers::Kind::application));
  if (parents_) serveWith(earlier_ ? earlier_ : std::make_shared<GivenLayers>(*parents_));
  return layers_;
}

// Until the script is gone, or tells that it was forked from another.
void ScriptHost::serveWith(std::shared_ptr<GivenLayers> layers) {
  layers_ = std::move(layers);
  if (parents_) channel_.keepLayers(*layers_);  // it has said before that it brings their numbers back
  const GivenLayers::Part given(layers_.get());
  layersOfProcesses().add(processBehind(channel_.pipe()), layers_);
  for (const auto parents = parents_; geoprocessor_ && utilities_ && parents_ == parents;) {
    if (!run_) restUntilAsked(channel_);  // a tool keeps its inputs until it ends
    const auto operation = static_cast<PipeOperation>(channel_.readWord());
    // An answer to one request looks the same data up many times. It is sent when that is at rest again.
    std::optional<KeptWorkspaces> kept;
    if (!isStepOfRows(operation)) kept.emplace(&recent_);
    const PythonOfScript python(python_);
    std::optional<RunningTracker> running;
    if (hasAnswer(operation)) running.emplace(trackerOfAnswer().get());
    if (!answer(operation)) return;
  }
}

ComPtr<ITrackCancel> ScriptHost::trackerOfAnswer() const {
  const auto interruption = std::make_shared<Interruption>(channel_.pipe());
  return make<EndingTracker>(ComPtr<ITrackCancel>(tracker_.get()),
                             [interruption] { return interruption->isThere(); });
}

// False ends the talk: the script is gone, or speaks another language.
bool ScriptHost::answer(PipeOperation operation) {
  refusal_ = takeErrorText();
  // Lists in a row, with the questions between them, read the catalogue once.
  if (operation != PipeOperation::listData && operation != PipeOperation::exists &&
      operation != PipeOperation::createParameterValue)
    work_.forgetListed();
  switch (operation) {
    case PipeOperation::resetProgressor:
      return channel_.writeWord(statusOf(progress_.giveBack(tracker_.get())));
    case PipeOperation::setProgressorPosition:
      return channel_.writeWord(statusOf(progress_.moveTo(static_cast<std::int32_t>(channel_.readWord()))));
    case PipeOperation::searchCursor:
    case PipeOperation::nextRow:
    case PipeOperation::clearCursor:
    case PipeOperation::updateCursor:
    case PipeOperation::insertRow:
    case PipeOperation::updateRow:
    case PipeOperation::deleteRow:
    case PipeOperation::insertCursor:
    case PipeOperation::rowsAgain:
      return rows_.answer(operation);
    case PipeOperation::describe:
      return SUCCEEDED(channel_.readBlob()) && describe();
    case PipeOperation::runTool:
    case PipeOperation::validateTool:
      return SUCCEEDED(channel_.readBlob()) && runTool(operation == PipeOperation::validateTool);
    case PipeOperation::message: {
      const auto message = create<IGPMessage>(CLSID_GPMessage);
      if (FAILED(channel_.readBlob()) || !message) return false;
      if (SUCCEEDED(query<IPersistStream>(message)->Load(channel_.reply())) && onMessage_)
        onMessage_(message.get());
      return true;
    }
    case PipeOperation::setProgressor:
      return SUCCEEDED(channel_.readBlob()) && channel_.writeWord(statusOf(startProgress()));
    case PipeOperation::setProgressorLabel: {
      BString text;
      if (FAILED(channel_.readBlob())) return false;
      const HRESULT hr = channel_.take(text);
      return channel_.writeWord(statusOf(FAILED(hr) ? hr : progress_.setLabel(tracker_.get(), text)));
    }
    default:
      return answerAsked(operation, std::make_integer_sequence<std::uint32_t, kPastLastOperation>());
  }
}

// Questions that a function answers by itself. A request that nobody knows ends the talk.
template <std::uint32_t... kNumbers>
bool ScriptHost::answerAsked(PipeOperation operation, std::integer_sequence<std::uint32_t, kNumbers...>) {
  bool answered = false;
  const auto tryOne = [&]<PipeOperation kOperation>() {
    if constexpr (!std::is_null_pointer_v<std::remove_cv_t<decltype(kFunction<kOperation>)>>)
      if (operation == kOperation) answered = answerScript(channel_, work_, kFunction<kOperation>);
  };
  (tryOne.template operator()<static_cast<PipeOperation>(kNumbers)>(), ...);
  return answered;
}

HRESULT ScriptHost::startProgress() {
  BString kind, label;
  Variant numbers[3];
  RETURN_IF_FAILED(channel_.take(kind));
  RETURN_IF_FAILED(channel_.take(label));
  for (Variant& number : numbers) RETURN_IF_FAILED(channel_.take(number.out()));
  return progress_.start(tracker_.get(), kind, label,
                         {numbers[0].integer(), numbers[1].integer(), numbers[2].integer()});
}

// Names without a folder mean the script's, never one of this process: where that cannot be entered, nothing
// has such a name.
HRESULT ScriptHost::workIn(const String& folder) {
  if (setCurrentDirectory(folder.view())) return S_FALSE;
  const HRESULT reason = lastErrorCode();
  setCurrentDirectory(L"/");
  return reason;
}

// The parent may have ended by now. Who becomes a daemon closes all that he has inherited, comes again, and goes on with
// what he had.
void ScriptHost::beginAs(DWORD parent) {
  if (earlier_) return void(parents_ = earlier_);
  parents_ = layersOfProcesses().of(parent);
  if (!parents_) parents_ = layers_;
  OwnMemory::beginAs(parent);
}

void ScriptHost::forgetLayers(const String& numbers) {
  std::wistringstream list(numbers.str());
  for (std::wstring number; std::getline(list, number, L';');) layers_->letGo(String(number).AsLong());
}

// What the script's own side tells of itself, with a value that says it, and what it asks for that only this one knows.
// Nothing for what scripts see of data.
std::optional<HRESULT> ScriptHost::hear(const String& property, IUnknown* described, VARIANT* value) {
  if (property == kKeepsLayers) return channel_.keepLayers(*layers_), S_OK;
  if (property == kKeepsRows) {
    keepRowsOfCursors();  // each tells at its end what it has lost
    layers_->keepAll();
    return Variant(serves_ == Serves::forksToo).copyTo(value);
  }
  if (query<IGPMessages>(described)) {
    if (property == kWhyRefused) return Variant(refusal_).copyTo(value);
    if (property == kHowEnded) return Variant(rows_.lastEnd()).copyTo(value);
  }
  const auto said = query<IGPValue>(described);
  if (!said) return {};
  if (property == kWorksIn) return workIn(textOf(said.get()));
  if (property == kRunsWith)
    return python_ = std::make_shared<const std::wstring>(textOf(said.get()).str()), S_FALSE;
  if (property == kForkOf)
    return qiro::answer([&] { beginAs(static_cast<DWORD>(textOf(said.get()).AsLong())); });
  if (property == kForgetsLayers) return forgetLayers(textOf(said.get())), S_FALSE;
  if (property == kTextOfValue)
    return qiro::answer(
        [&] { return Variant(layers_->textFor(said, GivenLayers::Use::inList)).copyTo(value); });
  return {};
}

HRESULT ScriptHost::findProperty(IUnknown* described, const wchar_t* property, VARIANT* value) {
  if (const auto heard = hear(property, described, value)) return *heard;
  if (ScriptToolRun::isAsked(property))
    return run_ ? run_->answer(property, query<IGPValue>(described).get(), value)
                : reportError(E_FAIL, L"No script tool is running.");
  if (const auto name = query<IName>(described); name && String(property) == kSchemaLockProperty) {
    ComPtr<IUnknown> data;
    RETURN_IF_FAILED(name->Open(data.out()));
    return Variant(testSchemaLock(data.get())).copyTo(value);
  }
  const HRESULT hr = describeData(described, property, value);
  const auto travelled = query<IGPValue>(described);
  if (hr != S_OK || !travelled || String(property).CompareNoCase(L"Indexes") != 0) return hr;
  // A table that travels leaves them behind, also within a layer.
  ComPtr<IUnknown> data;
  utilities_->OpenDataset(travelled.get(), data.out());
  const auto whole = elementOfData(data.get());
  return whole ? describeData(whole.get(), property, value) : hr;
}

// A list goes as its objects, one after the other.
bool ScriptHost::describe() {
  constexpr std::int32_t kSingle = 0, kList = 1;
  ComPtr<IUnknown> described;
  BString property;
  Variant value;
  if (FAILED(channel_.take(described)) || FAILED(channel_.take(property))) return channel_.writeWord(kFailed);
  const HRESULT found = findProperty(described.get(), property, value.out());
  if (FAILED(found)) return channel_.writeWord(kFailed);
  if (found != S_OK) value = Variant();  // no such property
  channel_.clear();
  const auto list = query<IArray>(value.object());
  HRESULT hr = channel_.add(Variant(list ? kList : kSingle));
  if (list) {
    std::int32_t count = 0;
    if (SUCCEEDED(hr)) hr = list->get_Count(&count);
    if (SUCCEEDED(hr)) hr = channel_.add(Variant(count));
    for (const auto& item : elementsOf<IUnknown>(list))
      if (SUCCEEDED(hr)) hr = channel_.add(item.get());
  } else if (SUCCEEDED(hr)) {
    hr = channel_.add(value);
  }
  return SUCCEEDED(hr) ? channel_.writeWord(kDone) && channel_.writeBlob() : channel_.writeWord(kFailed);
}

HRESULT ScriptHost::runProcess(bool validateOnly, ComPtr<IMdProcess>& process,
                               ComPtr<IGPMessages>& messages) {
  ComPtr<IGPTool> tool;
  ComPtr<IArray> parameters;
  ComPtr<IGPEnvironmentManager> environments;
  RETURN_IF_FAILED(channel_.take(process));
  RETURN_IF_FAILED(process->get_Tool(tool.out()));
  RETURN_IF_FAILED(process->get_Parameters(parameters.out()));
  process->get_EnvironmentManager(environments.out());
  if (!environments) geoprocessor_->get_EnvironmentManager(environments.out());
  if (validateOnly) {
    ComPtr<IGPMessages> found;
    RETURN_IF_FAILED(tool->Validate(parameters.get(), VARIANT_TRUE, environments.get(), found.out()));
    return messages = found, S_OK;
  }
  // They go back for the script's result, as they were before the tool could change them.
  const HRESULT kept = qiro::answer(
      [&] { return process->putref_EnvironmentManager(settingsOfRun(environments.get()).get()); });
  RETURN_IF_FAILED(kept);
  const CancelOnInterrupt interruptible(tracker_.get());  // where this program wants to hear of it
  return runOnce(tool.get(), parameters.get(), trackerOfAnswer().get(), environments.get(), messages.get());
}

// The process goes back whole, also after a failure: its messages say why. One that could not be read, such
// as that of a tool which only the script has, goes back as nothing.
bool ScriptHost::runTool(bool validateOnly) {
  ComPtr<IMdProcess> process;
  auto messages = create<IGPMessages>(CLSID_GPMessages);
  std::int32_t severity = 0;
  if (!messages) return false;
  HRESULT hr = runProcess(validateOnly, process, messages);
  if (!validateOnly) rows_.noteChange();
  channel_.clear();
  if (process && FAILED(channel_.add(process.get()))) {
    channel_.clear();
    process.reset();
    hr = E_FAIL;
  }
  if (!process) channel_.add(static_cast<IUnknown*>(nullptr));
  messages->get_MaxSeverity(&severity);
  if (const String reason = takeErrorText(); FAILED(hr) && severity < 2 && !reason.IsEmpty())
    messages->AddError(hr, reason);
  return SUCCEEDED(query<IPersistStream>(messages)->Save(channel_.request(), false)) &&
         channel_.writeWord(SUCCEEDED(hr) ? kDone : kFailed) && channel_.writeBlob();
}

ScriptServer::ScriptServer(std::wstring_view name, ScriptHost::OnMessage onMessage,
                           std::shared_ptr<ScriptToolRun> run)
    : server_(name), onMessage_(std::move(onMessage)), run_(std::move(run)) {
  if (isListening()) listener_ = std::thread(&ScriptServer::listen, this);
}

ScriptServer::~ScriptServer() {
  if (!listener_.joinable()) return;
  isEnding_ = true;
  server_.stop();
  listener_.join();
  for (Script& script : scripts_) script.thread.join();
}

void ScriptServer::breakOff() {
  std::unique_lock lock(mutex_);
  isBrokenOff_ = true;
  for (const Served& script : served_) breakOff(script);
  lock.unlock();
  if (run_)
    killAllWith("GP_PIPE_NAME=" + toUtf8(pipe()), isWorker);  // also those that have not come here yet
}
void ScriptServer::breakOff(const Served& script) const {
  if (run_) script.process.kill();
  script.host.end();
}

// Threads that have ended hold memory until somebody joins them.
void ScriptServer::listen() {
  DWORD script = 0;
  for (HANDLE pipe; (pipe = server_.accept()) != INVALID_HANDLE_VALUE;) {
    std::erase_if(scripts_, [](Script& each) {
      if (!*each.hasEnded) return false;
      return each.thread.join(), true;
    });
    const DWORD process = processBehind(pipe);
    if (script == 0) script = process;
    const auto hasEnded = std::make_shared<std::atomic<bool>>(false);
    scripts_.push_back({std::thread([this, pipe, isWorker = process != script, hasEnded] {
                          serve(pipe, isWorker);
                          *hasEnded = true;
                        }),
                        hasEnded});
  }
}

void ScriptServer::serve(HANDLE pipe, bool isWorker) {
  std::unique_lock<std::mutex> turn;
  std::optional<Caller::Part> known;
  std::optional<WorkFor> caller;
  std::optional<OwnMemory> memory;
  if (run_) known.emplace(run_->caller);
  if (isWorker) memory.emplace(processBehind(pipe));
  if (run_ && (turn = std::unique_lock(run_->isForCaller, std::try_to_lock))) caller.emplace(run_->thread);
  const OtherProcess process(processBehind(pipe));
  const auto layers = serve(pipe, process);
  caller.reset();
  if (turn) turn.unlock();
  if (isWorker) process.awaitEnd(isEnding_);  // it may come again, and has its layers and memory until then
}

std::shared_ptr<GivenLayers> ScriptServer::serve(HANDLE pipe, const OtherProcess& process) {
  ScriptHost host(pipe, onMessage_, run_, ScriptHost::Serves::forksToo);
  std::unique_lock lock(mutex_);
  const auto own = served_.insert(served_.end(), {host, process});
  if (isBrokenOff_) breakOff(*own);
  lock.unlock();
  std::shared_ptr<GivenLayers> layers;
  qiro::answer([&] { layers = host.serve(); });  // what nobody expects ends this talk alone
  lock.lock();
  served_.erase(own);
  return layers;
}

}  // namespace qiro
