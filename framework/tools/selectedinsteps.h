// Who gives a layer to a model gives it to all its steps: what one of them selects there counts for those that follow. What
// a step has made goes on meaning the rows of then.
//
//   SelectedInSteps selected;          // of a model
//   selected.begin(values);            // a step, whose layers get the rows that were selected last
//   … run it …
//   selected.end(values);
#pragma once

#include <optional>
#include <vector>

#include "platform/carto/selectedrows.h"
#include "platform/gp/parameter.h"

namespace qiro {

class SelectedInSteps {
 public:
  void begin(IArray* values);
  void end(IArray* values);

 private:
  ComPtr<IGPValue> withRows(IGPParameter& parameter, IGPValue* value) const;

  std::vector<SelectedRows::InLayer> selected_;  // the last ones first
  std::optional<SelectedRows> selecting_;        // by the step that runs
  std::vector<ComPtr<IGPValue>> variables_;      // that steps have filled
};

}  // namespace qiro
