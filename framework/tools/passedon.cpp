/*
 * Judges by tools and output types whether a step or model makes nothing but new data, and keeps
 * the list of data that steps have made for later ones. Entries come in by `add`, get their
 * `isRead` from `mark` and drop out by `leave`. At the end `remove` deletes those marked as read,
 * and `left` names the ones that are still there.
 */
#include "framework/tools/passedon.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "framework/tools/functiontool.h"
#include "framework/tools/toolmodel.h"
#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/com/errorinfo.h"
#include "platform/gp/valuetext.h"
#include "platform/os/withoutwaiting.h"

namespace qiro {
namespace {

constexpr std::wstring_view kData[] = {L"DEFeatureClass", L"DETable", L"DERasterDataset"},
                            kLayers[] = {L"GPFeatureLayer", L"GPTableView"},
                            kNumbers[] = {L"GPLong", L"GPDouble", L"GPDate", L"GPBoolean"};

std::vector<ComPtr<IGPParameter>> outputsOf(IArray* parameters) {
  std::vector<ComPtr<IGPParameter>> outputs;
  for (const auto& parameter : elementsOf<IGPParameter>(parameters))
    if (isOutput(parameter.get())) outputs.push_back(parameter);
  return outputs;
}

bool isOneOf(std::span<const std::wstring_view> types, const ComPtr<IGPParameter>& parameter) {
  const String type = told(told(parameter, &IGPParameter::get_DataType), &IGPDataType::get_Name);
  return std::ranges::find(types, type.view()) != types.end();
}

// A layer is no data: whether a step that hands one on has changed what it shows, the run itself knows (ChangedTables).
bool isNewOrNumber(const ComPtr<IGPParameter>& output) {
  // A derived output of a data type may be an input that was changed in place, so only outputs
  // with a place of their own count as new data.
  const bool isNamed = told(output, &IGPParameter::get_ParameterType) != qiroGPParameterTypeDerived;
  return isOneOf(kNumbers, output) || isOneOf(kLayers, output) || (isNamed && isOneOf(kData, output));
}

}  // namespace

// Also true without any outputs, unlike `makesOnlyNewData`; and layers, which pass there, fail
// here.
bool haveOnlyPlainOutputs(IArray* parameters) {
  return std::ranges::all_of(outputsOf(parameters), [](const auto& output) {
    return isOneOf(kNumbers, output) || isOneOf(kData, output);
  });
}

bool mayDoAnything(const ComPtr<IMdProcess>& step) {
  const auto tool = told(step, &IMdProcess::get_Tool);
  return !dynamic_cast<ToolOfModel*>(tool.get()) && !dynamic_cast<FunctionTool*>(tool.get());
}

bool makesOnlyNewData(const ComPtr<IMdProcess>& step) {
  if (dynamic_cast<ToolOfModel*>(told(step, &IMdProcess::get_Tool).get())) return true;
  const auto outputs = outputsOf(told(step, &IMdProcess::get_Parameters).get());
  return !outputs.empty() && std::ranges::all_of(outputs, isNewOrNumber);
}

void PassedOn::add(const Place& place) {
  const KeptError quiet;
  answer([&] {
    // If the state cannot be taken or is not known, the place is not listed, and its data simply
    // stays. A listed one starts as not read, so nothing is removed before `mark` has said so.
    if (LeftData made(place); made.isKnown()) made_.push_back({std::move(made)});
  });
}

void PassedOn::leave(const Place& place) {
  std::erase_if(made_, [&](const Made& made) { return made.data.place() == place; });
}

void PassedOn::remove() const {
  using Clock = std::chrono::steady_clock;
  constexpr auto kPatience = std::chrono::seconds(1);  // for all of it
  const KeptError quiet;
  const WithoutWaiting hurry;
  const auto end = Clock::now() + kPatience;
  // Only a lock of others is worth another try; after success or another failure the next one
  // follows. The time is looked at after the attempt, so even if the first entry uses up the whole
  // second, the others are still tried once each.
  for (const Made& made : made_)
    while (made.isRead && answer([&] { made.data.remove(); }) == E_LOCKED_BY_OTHERS && Clock::now() < end)
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
}

std::set<std::wstring> PassedOn::left() const {
  const KeptError quiet;
  std::set<std::wstring> paths;
  // Entries that no later step was to read are not reported, since `remove` never tried them.
  for (const Made& made : made_)
    if (made.isRead && made.data.place().existing()) paths.insert(made.data.place().path().str());
  return paths;
}

}  // namespace qiro
