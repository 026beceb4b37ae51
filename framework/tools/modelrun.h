// What the steps of a model mean by a name belongs to their run, until it has ended. A model may run others as its steps:
// what an inner one makes is for the outer ones too, so all that run each other on a thread are one run.
//
//   ModelRun run(parameters, steps);      // as long as the model runs
//   run.begin(values, later, settings);   // before each step; `later` come after it
//   …
//   run.end(later, settings);
//   run.giveLastNames(parameters);        // of the model, when all have run
//   run.finish(outputs, ended, messages); // also when a step has failed
//
// All programs of a user share the scratch places. What a step writes there under a name of the model's own
// ("%scratchGDB%/near") is called so, or has a number behind it where another run has the name. It keeps that as long as
// the process lives: who has run the model may read it. What a later step reads is held, wherever it lies (heldplace.h).
//
// What a step makes for a later one, and nobody has named, goes at the end of the outermost run (passedon.h).
#pragma once

#include <map>
#include <optional>
#include <set>
#include <vector>

#include "framework/tools/laterreads.h"
#include "framework/tools/passedon.h"
#include "platform/carto/selectedrows.h"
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

  // Puts this run's names into the values. Waits for others who have a place, and throws when that takes too long.
  void begin(IArray* values, Steps later, IGPEnvironmentManager* settings);
  // Behind each step. Lets go of what inner models have made and no later step reads.
  void end(Steps later, IGPEnvironmentManager* settings);
  // An inner and an outer model may have written there under one name, each to a place of its own. Whoever reads by that name
  // afterwards finds what was written last.
  void giveLastNames(IArray* parameters);
  // `outputs`: what the model's parameters have by now. An inner model that has failed hands out none of them.
  void finish(const std::vector<ComPtr<IGPValue>>& outputs, HRESULT ended, IGPMessages* messages);

 private:
  struct Held {
    Place place;
    std::shared_ptr<const void> hold;
    bool isOfInner;
  };
  // Of scratch places: as steps say them, and as this run has them.
  using Names = std::map<String, String, LessNoCase>;

  void chooseNames(IArray* values, IGPEnvironmentManager* settings);
  String nameFor(const String& path, bool mayReplace);
  ComPtr<IGPValue> named(IGPValue* value, IGPEnvironmentManager* settings) const;
  ComPtr<IGPValue> withLostRows(IGPValue* value) const;
  ComPtr<IGPValue> withSelectedRows(IGPParameter& parameter, IGPValue* value) const;
  void noteSelected();
  void hold(IArray* values, Steps later, IGPEnvironmentManager* settings);
  bool isReadAround() const;
  bool isRead(const String& path, Steps later, const LaterReads::Test& test);
  bool isRead(const Place& place, Steps later, IGPEnvironmentManager* settings);
  LaterReads::Test testFor(const Place& place, IGPEnvironmentManager* settings) const;
  void noteSources(IGPValue* value);
  void noteMade(const Place& place);
  void notePassedOn(Steps later, IGPEnvironmentManager* settings);
  HRESULT leaveShown();
  void nameLayers() const;

  ModelRun* const outer_;
  ModelRun& whole_;  // the outermost one, which has what follows for all
  Names names_;      // that the next step means
  Names chosen_;     // the other way round
  std::vector<Held> held_;
  std::vector<Place> made_;  // written anew by steps: ids that the model has stored mean no rows of it

  const Steps steps_;
  Names written_;            // by the steps of this model
  Names ofStep_;             // of them by the one that runs
  ComPtr<IMdProcess> step_;  // that runs
  ComPtr<IArray> values_;    // of it
  std::optional<LaterReads> reads_;
  std::optional<ProposedNames> proposed_;  // in the step that runs
  std::set<const IGPParameter*> named_;    // of its outputs, before it has begun
  bool hasLater_ = false;

  // By these steps, in layers that they were given: the last ones first.
  std::vector<SelectedRows::InLayer> selected_;
  std::optional<SelectedRows> selecting_;    // by the one that runs
  std::vector<ComPtr<IGPValue>> variables_;  // that they have filled

  // Of the outermost one.
  PassedOn passedOn_;
  bool makesOnlyNew_ = true;  // and leaves all that it has read
  std::vector<Place> read_;
  std::vector<ComPtr<IUnknown>> given_;  // layers
  const ChangedTables changed_;
};

}  // namespace qiro
