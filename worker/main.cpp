// The worker: repeats the call of a tool that another process has begun, and so takes partitions off its
// hands. It reads the call from its standard input:
//
//   svc.exe < /jobs/Zones_sample.zrm
#include <array>
#include <cstdio>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/keptworkspaces.h"
#include "platform/gp/geoprocessor.h"
#include "platform/os/handle.h"
#include "platform/os/memoryshare.h"
#include "platform/os/utf8.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/toolbase/helpedoutputs.h"
#include "src/toolbase/partition/jobfile.h"
#include "src/toolbase/partition/machinesettings.h"
#include "src/toolbase/partition/runrecord.h"

using namespace qiro;

namespace {

void readJob(PartitionJob& job) {
  ComPtr<IStream> stream;
  std::array<char, 1 << 16> buffer;
  DWORD bytes = 0;
  check(CreateMemoryStream(stream.out()));
  while (ReadFile(standardInput(), buffer.data(), static_cast<DWORD>(buffer.size()), &bytes) && bytes > 0)
    check(stream->Write(buffer.data(), bytes, nullptr));
  check(stream->Seek(0, STREAM_SEEK_SET, nullptr));
  check(job.load(stream.get()));
}

// The values were tested where the run began; testing them again would refuse the output that is there by
// now.
void runTool(const PartitionJob& job, IGPMessages* messages) {
  const auto geoprocessor = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<IGPTool> tool;
  if (!geoprocessor || !utilities) throw Failure{E_FAIL, L"The framework is not there."};
  check(geoprocessor->FindTool(job.tool, tool.out()));
  if (!tool) throw Failure{E_FAIL, L"There is no tool '" + job.tool.str() + L"'."};
  const String workspace = GPFunctionBase::GetCurrentWorkspace(job.environments.get());
  if (!workspace.IsEmpty()) utilities->put_CurrentWorkspace(workspace);
  const HelpedOutputs helped(job.values.get());
  const KeptWorkspaces kept;
  check(tool->Execute(job.values.get(), nullptr, job.environments.get(), messages));
}

void print(std::FILE* file, IUnknown* messages) {
  BString text;
  if (const auto all = query<IGPMessage>(messages)) all->get_Description(text.out());
  std::fprintf(file, "%s\n", toUtf8(text.view()).c_str());
}

}  // namespace

int main() {
  limitMemoryShare(64 << 20);  // the others work on the same machine
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  const HRESULT result = answer([&] {
    PartitionJob job;
    readJob(job);
    setRunOfThisProcess(job.run);
    runTool(job, messages.get());
  });
  if (FAILED(result)) {
    ComPtr<IErrorInfo> reason;
    BString words;
    if (GetErrorInfo(0, reason.out()) == S_OK && reason) reason->GetDescription(words.out());
    std::fprintf(stderr, "%s\n", toUtf8(words.view()).c_str());
  }
  if (messages && (FAILED(result) || MachineSettings::read().showWorkers))
    print(FAILED(result) ? stderr : stdout, messages.get());
  return FAILED(result) ? 1 : 0;
}
