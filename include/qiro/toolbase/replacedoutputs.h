// The outputs that a running tool replaces. Until the tool has succeeded they are only set aside, under
// another name in their own workspace; when it fails they are back where they were.
//
//   ReplacedOutputs replaced;                           // around everything that may make an output
//   return replaced.finish(tool->Execute(…), messages);
//
// GPFunctionBase::DeleteOutput, and whoever saves a raster over an old one, hand what they remove to the
// innermost object of their thread (ReplacingRun::current). Without one it goes at once. What a process that
// dies had set aside comes back when somebody opens the workspace (platform/geodatabase/replacement.h). An
// inner object that succeeds leaves the last word to the outer one.
#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <vector>

#include "platform/geodatabase/replacement.h"

namespace qiro {

struct IDataset;
struct IGPMessages;

class ReplacedOutputs final : public ReplacingRun {
 public:
  // `overwrite`: whether what lies at an output may go. By itself it is as for the outer one.
  explicit ReplacedOutputs(std::optional<bool> overwrite = {});
  ~ReplacedOutputs();  // without a finish everything comes back
  ReplacedOutputs(const ReplacedOutputs&) = delete;
  ReplacedOutputs& operator=(const ReplacedOutputs&) = delete;

  void add(Replacement replacement) override;
  bool isAlone() const override { return !outer_; }
  bool mayReplace(const Place& place) const override;

  // Deletes what was replaced, or brings it back after a failure, in place of what the tool has made of it.
  // Answers the result that it was given, or why the new outputs cannot be kept. What can neither go nor come
  // back is named in the messages.
  HRESULT finish(HRESULT result, IGPMessages* messages);
  // After a finish: what is to be done when an outer tool fails and the old outputs come back all the same.
  void whenBack(std::function<void()> step);

 private:
  HRESULT discard(IGPMessages* messages);
  void restore(IGPMessages* messages);

  ReplacedOutputs* outer_;
  std::optional<bool> overwrite_;
  mutable std::mutex mutex_;  // other threads may work for the run
  std::vector<Replacement> replacements_;
  std::vector<std::function<void()>> whenBack_;
};

}  // namespace qiro
