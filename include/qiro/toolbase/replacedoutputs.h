// The outputs that a running tool replaces. Until the tool has succeeded they are only set aside, under
// another name in their own workspace; when it fails they are back where they were. Tables of a server stay where
// others use them.
//
//   ReplacedOutputs replaced(overwrite);                // around everything that may make an output
//   return replaced.finish(tool->Execute(…), messages);
//
// Each tool decides for itself, whoever has started it: what has succeeded stays, also when a script or a model
// fails later. A piece of a tool's work can have one too, `ReplacedOutputs piece;`: it brings back what it has
// replaced when it fails, and leaves the last word to the tool when it succeeds.
//
// GPFunctionBase::DeleteOutput, and whoever saves a raster over an old one, hand what they remove to the
// innermost object of their thread (ReplacingRun::current). Without one it goes at once. What a process that
// dies had set aside comes back when somebody opens the workspace (platform/geodatabase/replacement.h).
#pragma once

#include <string>
#include <vector>

#include "platform/geodatabase/replacement.h"

namespace qiro {

struct IDataset;
struct IGPMessages;

class ReplacedOutputs final : public ReplacingRun {
 public:
  ReplacedOutputs();                         // a piece of a tool's work
  explicit ReplacedOutputs(bool overwrite);  // a tool: whether what lies at an output may go
  ~ReplacedOutputs();                        // without a finish everything comes back
  ReplacedOutputs(const ReplacedOutputs&) = delete;
  ReplacedOutputs& operator=(const ReplacedOutputs&) = delete;

  void add(Replacement replacement) override;
  void refuse(const std::wstring& why) override;  // of a piece: the tool, too
  bool mayReplace(const Place& place) const override;

  // Deletes what was replaced, or brings it back after a failure, in place of what the tool has made of it.
  // Answers the result that it was given, or why the new outputs cannot be kept. What can neither go nor come
  // back is named in the messages.
  HRESULT finish(HRESULT result, IGPMessages* messages);

 private:
  HRESULT keep(IGPMessages* messages);
  void restore(IGPMessages* messages);

  ReplacingRun* const outer_;           // comes back when this one ends
  ReplacingRun* const tool_ = nullptr;  // of which this is a piece
  const bool overwrite_ = true;
  std::vector<Replacement> replacements_;
  std::wstring refused_;
};

}  // namespace qiro
