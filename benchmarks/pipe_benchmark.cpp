// What a call costs that a script's host does, beside the same call in the process itself.
#include <cstdlib>
#include <thread>

#include "benchmarks/measure.h"
#include "framework/scripting/scripthost.h"
#include "platform/os/files.h"
#include "platform/os/pipe.h"
#include "platform/os/process.h"
#include "qiro/scripting/gpscriptbase.h"

using namespace qiro;

namespace {

// Times one and the same call twice, first plainly and then with GP_PIPE_NAME and GP_PROXY_OPS
// set, when a ScriptHost on a thread of this process serves the pipe. The plain run must come
// first, while those variables are not yet set here.
const int kCalls = sized(20000, 100);

// The script object is fetched anew here but outside the time. 0.1 s for 20,000 calls comes to 5
// us.
double microsecondsPerCall() {
  const auto script = GpScriptBase::GetGpScriptBase();
  return seconds([&] {
           for (int i = 0; i < kCalls; ++i) {
             Variant text(i);
             ComPtr<IGPValue> value;
             script->Variant2GPValue(&text, nullptr, value.out());
             need(value ? S_OK : E_FAIL, "making a value");
           }
         }) *
         1e6 / kCalls;
}

}  // namespace

int main() {
  const double alone = microsecondsPerCall();
  const std::string name = "benchmark" + std::to_string(GetCurrentProcessId());
  // Made before the name goes into the environment, so that the pipe exists when the second run
  // looks for it.
  PipeServer server(fromUtf8(name));
  std::thread host([&] { ScriptHost(server.accept(), nullptr).serve(); });
  setenv("GP_PIPE_NAME", name.c_str(), 1);
  setenv("GP_PROXY_OPS", "TRUE", 1);
  const double piped = microsecondsPerCall();
  host.join();
  std::printf("making a value: %.1f us in the process, %.1f us over the pipe\n", alone, piped);
}
