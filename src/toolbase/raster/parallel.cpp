// How many parts of the machine, or of a server, write a raster at the same time.
#include <cmath>
#include <thread>

#include "platform/com/createinstance.h"
#include "platform/raster/rasterutil.h"
#include "platform/text/texttools.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/support/library.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/toolbase/settings.h"

namespace qiro {
namespace {

enum : std::int32_t { kBadFactor = 1490, kDistributingText = 209 };

// A server's answer will count here once there are servers; without one it is the machine's processors.
std::int32_t capacityOf(IName*) {
  // hardware_concurrency may answer 0 when the number is not known, so at least one processor is
  // assumed.
  return std::max(static_cast<std::int32_t>(std::thread::hardware_concurrency()), 1);
}

// Takes the factor from the environment and falls back to the given default when there is no text.
// What is empty after trimming becomes 0, so the caller has a number to parse.
String factorText(IGPEnvironmentManager* environments, const wchar_t* otherwise) {
  BString text;
  if (const auto value = settingValue(environments, GPEnvConstants::c_parallelProcessingFactor))
    value->GetAsText(text.out());
  String factor = text.IsEmpty() ? String(otherwise) : String(text.view());
  factor.Trim();
  return factor.IsEmpty() ? String(L"0") : factor;
}

}  // namespace

// Turns a factor such as 50% or 3 into a count, or reports an error and returns -1. With 8
// processors, 50% gives 8 * 50 / 100 = 4 and 150% gives 12. A plain 3 stays 3 whatever the machine
// has. Only with a server is the count held to the capacity, so 150% is then 8.
std::int32_t GPFunctionBase::GetNumberOfInstances(IGPEnvironmentManager* environments,
                                                  const wchar_t* defaultFactor, IGPMessages* messages,
                                                  IName* server) {
  String factor = factorText(environments, defaultFactor);
  // Only what stands before the first percent sign is read as the number.
  const std::size_t percent = factor.view().find(L'%');
  const bool isShare = percent != std::wstring_view::npos;
  if (isShare) factor = String(factor.view().substr(0, percent));
  const std::int32_t capacity = capacityOf(server);
  const auto numbers = create<ITextNumber>(CLSID_TextUtility);
  double number = 0;
  // The negated comparison refuses NaN as well as negative numbers.
  if (!numbers || numbers->ToDouble(factor, &number) != S_OK || !(number >= 0)) {
    AddMessageArgs(qiroGPMessageTypeError, kBadFactor, messages, factor);
    return -1;
  }
  constexpr double most = std::numeric_limits<std::int32_t>::max();
  // Halves round up, so 25% of 6 processors is 1.5 and gives 2, while 5% of 8 is 0.4 and gives 0.
  // The limit comes before the cast because a larger double has no defined conversion to 32 bits.
  const double instances = std::min(std::floor((isShare ? capacity * number / 100 : number) + 0.5), most);
  const auto count = static_cast<std::int32_t>(instances);
  return server ? std::min(count, capacity) : count;
}

// S_FALSE with a null server means that none is set, which callers must tell apart from S_OK
// because both pass a SUCCEEDED test.
HRESULT GPFunctionBase::GetImageProcessingServerObject(IGPEnvironmentManager* environments, IGPMessages*,
                                                       IName** server) {
  if (!server) return E_POINTER;
  *server = nullptr;
  const String name = GetStringEnv(environments, GPEnvConstants::c_processingServer);
  if (name.IsEmpty()) return S_FALSE;  // no hosting server either
  return RasterUtil::GetImageProcessingServerObject(
      name, GetStringEnv(environments, GPEnvConstants::c_processingServerUser),
      GetStringEnv(environments, GPEnvConstants::c_processingServerPassword), nullptr, server);
}

// Counts of 1 or less say nothing, so a 0 or -1 from GetNumberOfInstances can be passed on without
// a check.
HRESULT GPFunctionBase::ReportParallelProcessingInstances(IGPMessages* messages, std::int32_t count) {
  if (!messages || count <= 1) return S_OK;
  messages->AddMessage(String::formatted(String(kDistributingText, resourceModule()), count));
  return S_OK;
}

}  // namespace qiro
