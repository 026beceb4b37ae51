// A toolbox for the tests, in a library of its own so that workers find it. Its one tool, Tally, does nothing
// with a partition but write down when its work began and ended, and in which process. It can be told to go
// wrong, and to hold partitions until somebody makes the file LOG.open: no work is over before a test has seen what
// it is for, however slow the machine is.
#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <new>
#include <thread>

#include "platform/com/createinstance.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/parameter.h"
#include "platform/os/files.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/toolbase/gppartitionfunction.h"

namespace qiro {
namespace {

// A tool whose work leaves only traces: each partition adds lines to a log that the tests count
// afterwards. Execute() reads the parameters into members and hands over to
// ExecuteForPartitions(), which comes back through ProcessPartition() for the partitions; the id
// of the current one arrives by way of CurrentPartition. The toolbox at the end makes the tool
// known by class id, so that a worker process that loads this library can create it as well.
constexpr CLSID CLSID_TallyToolbox = "{0D9A1F0E-5D6B-4E33-8A53-6E1B4C2F7D10}"_guid;

// ProcessPartition() gets a polygon but no id. The run announces the id to the tool's geometry
// cache, so this one caches nothing and just remembers the number.
class CurrentPartition final : public Object<IOptimizerGeometryCache> {
 public:
  HRESULT SetCurrentPartition(IName*, std::int32_t id) override { return id_ = id, S_OK; }
  std::int32_t id() const { return id_; }

 private:
  std::int32_t id_ = -1;
};

class Tally final : public Object<GPFunctionBase>, GPPartitionFunction {
 public:
  Tally() : Object(L"Tally", CLSID_TallyToolbox) {}

  HRESULT get_ParameterInfo(IArray** out) override {
    const auto list = create<IArray>(CLSID_Array);
    // The order counts: Execute() fetches the values by their positions 0 to 3.
    for (const auto& [name, typeName] : {std::pair{L"log", L"GPString"},
                                         {L"milliseconds", L"GPLong"},
                                         {L"trouble", L"GPString"},
                                         {L"partition", L"GPLong"}}) {
      const auto parameter = create<IGPParameterEdit>(CLSID_GPParameter);
      const auto type = dataTypeByName(typeName);
      ComPtr<IGPValue> value;
      RETURN_IF_FAILED(type->CreateValue(nullptr, value.out()));
      parameter->put_Name(name);
      parameter->putref_DataType(type.get());
      parameter->putref_Value(value.get());
      parameter->put_ParameterType(qiroGPParameterTypeOptional);
      RETURN_IF_FAILED(list->Add(parameter.get()));
    }
    return list.copyTo(out);
  }

  HRESULT Execute(IArray* values, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override {
    BString log, trouble;
    GetBSTRValue(values, 0, log.out());
    GetLongValue(values, 1, &milliseconds_);
    GetBSTRValue(values, 2, trouble.out());
    GetLongValue(values, 3, &troubled_);
    log_ = log.c_str(), trouble_ = trouble.c_str();
    // The name is that of the tool and the alias of its toolbox, joined by an underscore. The
    // members must be set before this call, since the work on partitions starts inside it.
    return ExecuteForPartitions(0, nullptr, {}, L"Tally_partitiontest", values, cancel, environments,
                                messages, current_.get());
  }

  HRESULT ProcessPartition(IPolygon*, double, IGPMessages*, ITrackCancel* cancel,
                           std::vector<Variant>) override {
    write("begin");
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds_);
    // Any negative number means all partitions.
    const bool isTroubled = current_->id() == troubled_ || troubled_ < 0;
    // Only workers die. The process that started the run, here the test itself, goes on and holds
    // the partition at the gate instead.
    if (isTroubled && trouble_ == L"death" && IsRunningAsService()) {
      // stderr is not buffered, so the words are out before the signal ends the process.
      std::fputs("It is dark in here.\n", stderr);
      kill(getpid(), SIGKILL);
    }
    const bool isHeld = isTroubled && (trouble_ == L"gate" || trouble_ == L"death");
    // Both conditions must be over: a held partition with 30 milliseconds takes at least that
    // long, even if the gate is already open.
    while (std::chrono::steady_clock::now() < end || (isHeld && !FileExists((log_ + L".open").view()))) {
      // Asked about once a millisecond. A cancelled partition returns without its line "end", so
      // the tests see it as begun and not done.
      if (CheckTrackCancel(cancel, nullptr) != S_OK) return E_ABORT;
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    // Troubles that end a partition come after the wait, so its neighbours had time to meet it in
    // work.
    if (isTroubled && trouble_ == L"memory") throw std::bad_alloc();
    if (isTroubled && trouble_ == L"failure") return reportError(E_FAIL, L"The map is upside down.");
    write("end");
    return S_OK;
  }
  HRESULT OnOutOfMemory() override { return write("memory"), S_OK; }

 private:
  // WHAT PARTITION PROCESS NANOSECONDS
  void write(const char* what) const {
    // On Linux the steady clock is the same for all processes of a machine, so the times of
    // different workers can be compared.
    const auto now = std::chrono::steady_clock::now().time_since_epoch().count();
    const std::string line = std::string(what) + " " + std::to_string(current_->id()) + " " +
                             std::to_string(getpid()) + " " + std::to_string(now) + "\n";
    // Opened anew for each line and written with a single call in append mode: lines of several
    // processes do not overwrite each other, and nothing is left in a buffer when a process is
    // killed.
    const int file = ::open(toSystemPath(log_.view()).c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600);
    // A missing line would look like a fault of the run, so the process stops instead.
    if (file < 0 || ::write(file, line.data(), line.size()) < 0) std::abort();
    ::close(file);
  }

  ComPtr<CurrentPartition> current_ = make<CurrentPartition>();
  String log_, trouble_;
  std::int32_t milliseconds_ = 0, troubled_ = 0;
};

class TallyToolbox final : public Object<IGPFunctionFactory> {
 public:
  HRESULT get_CLSID(CLSID* classId) override { return *classId = CLSID_TallyToolbox, S_OK; }
  HRESULT get_Name(BSTR* name) override { return answerText(L"Tally", name); }
  HRESULT get_Alias(BSTR* alias) override { return answerText(L"partitiontest", alias); }
  HRESULT GetFunction(const wchar_t* name, IGPFunction** function) override {
    *function = nullptr;
    // The case of the name does not matter. For other names the answer is S_FALSE and a null
    // pointer, which is no error.
    return String(name).CompareNoCase(L"Tally") == 0 ? ComPtr<IGPFunction>(make<Tally>()).copyTo(function)
                                                     : S_FALSE;
  }
  HRESULT GetFunctionName(const wchar_t*, IGPName** name) override { return *name = nullptr, S_FALSE; }
  HRESULT GetFunctionNames(IArray** names) override { return create<IArray>(CLSID_Array).copyTo(names); }
};

// Nothing refers to this object: its initialisation, when the library is loaded, is what registers
// the toolbox.
const ClassRegistration registration =
    registerClass<TallyToolbox>(CLSID_TallyToolbox, L"tests.Tally", {CATID_GPFunctionFactories});

}  // namespace
}  // namespace qiro
