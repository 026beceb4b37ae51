// A run of a model: what its steps read and make. A model may run others as its steps: what an inner one makes is for the
// outer ones too, so all that run each other on a thread are one run.
//
//   ModelRun run(parameters, steps);      // as long as the model runs
//   run.begin(values, settings);          // before each step
//   …
//   run.end();
//   run.giveLastNames(parameters);        // of the model, when all have run
//   run.finish(outputs, ended, messages); // also when a step has failed
//
// What steps mean by a name in a scratch place belongs to the run (scratchnames.h), and so do the rows that they select
// (selectedinsteps.h). What a later step reads is held, wherever it lies (heldplace.h). What a step makes for a later one, and
// nobody has named, goes at the end of the outermost run (passedon.h).
#pragma once

#include <optional>
#include <set>
#include <vector>

#include "framework/tools/laterreads.h"
#include "framework/tools/passedon.h"
#include "framework/tools/scratchnames.h"
#include "framework/tools/selectedinsteps.h"
#include "platform/geodatabase/changedtables.h"
#include "platform/geodatabase/heldplace.h"
#include "qiro/toolbase/proposednames.h"

namespace qiro {

class ModelRun {
 public:
  using Steps = LaterReads::Steps;

  ModelRun(IArray* parameters, Steps steps);
  ~ModelRun();
  ModelRun(const ModelRun&) = delete;
  ModelRun& operator=(const ModelRun&) = delete;

  // Waits for others who have a place, and throws when that takes too long.
  void begin(IArray* values, IGPEnvironmentManager* settings);
  // Lets go of what inner models have made and no later step reads.
  void end();
  void giveLastNames(IArray* parameters);
  // `outputs`: what the model's parameters have by now. An inner model that has failed hands out none of them.
  void finish(const std::vector<ComPtr<IGPValue>>& outputs, HRESULT ended, IGPMessages* messages);

 private:
  struct Held {
    Place place;
    std::shared_ptr<const void> hold;
    bool isOfInner;
  };

  ComPtr<IGPValue> withLostRows(IGPValue* value) const;
  void hold(IGPEnvironmentManager* settings);
  bool isReadAround() const;
  bool isRead(const String& path, const LaterReads::Test& test) const;
  bool isRead(const Place& place) const;
  LaterReads::Test testFor(const Place& place) const;
  void noteSources(IGPValue* value);
  void noteMade(const Place& place);
  void notePassedOn();
  HRESULT leaveShown();

  ModelRun* const outer_;
  ModelRun& whole_;  // the outermost one, which has what follows for all
  std::vector<Held> held_;
  std::vector<Place> made_;  // written anew by steps: ids that the model has stored mean no rows of it

  const Steps steps_;
  Steps later_;  // that have not begun
  ScratchNames names_;
  ComPtr<IMdProcess> step_;  // that runs
  ComPtr<IArray> values_;    // of it
  std::optional<LaterReads> reads_;
  std::optional<ProposedNames> proposed_;  // in the step that runs
  std::set<const IGPParameter*> named_;    // of its outputs, before it has begun
  SelectedInSteps selected_;

  // Of the outermost one.
  PassedOn passedOn_;
  bool makesOnlyNew_ = true;  // and leaves all that it has read
  std::vector<Place> read_;
  std::vector<ComPtr<IUnknown>> given_;  // layers
  const ChangedTables changed_;
};

}  // namespace qiro
