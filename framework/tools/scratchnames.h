// What the steps of a model write in scratch places, which all programs of a user share. Under a name of the model's own
// ("%scratchGDB%/near") it is called so, or has a number behind it where another run has the name. It keeps that as long as
// the process lives: who has run the model may read it.
//
//   ScratchNames names(outer);        // of a model; `outer`: of the one that runs it as a step, or null
//   names.begin(values, settings);    // a step, which gets this run's names in place of the model's
//   names.meant(value);               // the same for a value of a later step
//   names.said(path);                 // how the model calls what this run has there
//   names.end();
//   names.giveLast(parameters);       // of the outermost model, when all have run
#pragma once

#include <map>

#include "platform/gp/environment.h"
#include "platform/gp/parameter.h"
#include "platform/text/string.h"

namespace qiro {

class ScratchNames {
 public:
  explicit ScratchNames(ScratchNames* outer) : whole_(outer ? outer->whole_ : *this) {}

  void begin(IArray* values, IGPEnvironmentManager* settings);
  ComPtr<IGPValue> meant(IGPValue* value) const;
  String said(const String& path) const;
  void end();
  // An inner and an outer model may have written there under one name, each to a place of its own. Whoever reads by that name
  // afterwards finds what was written last.
  void giveLast(IArray* parameters);

 private:
  using Names = std::map<String, String, LessNoCase>;

  String nameFor(const String& path);

  ScratchNames& whole_;  // of the outermost model, which has what follows for all
  Names names_;          // as steps say them, and as the next one means them
  Names said_;           // the other way round

  Names written_;  // by the steps of this model
  Names ofStep_;   // of them by the one that runs
  ComPtr<IGPEnvironmentManager> settings_;
};

}  // namespace qiro
