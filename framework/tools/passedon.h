// Data that a step of a model has made for a later one, and that nobody has named: it goes with the run.
//
//   PassedOn data;                        // of a run, before its first step
//   data.note(values, isRead);            // behind each step: by a later one?
//   data.leaveOut(shown);                 // what the model's parameters have stays
//   data.remove(messages);                // at the end of the outermost run; an inner one's belongs to that by now
#pragma once

#include <functional>
#include <vector>

#include "platform/com/array.h"
#include "platform/gp/messages.h"
#include "platform/gp/value.h"
#include "qiro/toolbase/proposednames.h"

namespace qiro {

// Where the value's data lies, of a layer that of its data. Nowhere for what names none.
Place placeBehind(IGPValue* value);

class PassedOn {
 public:
  void note(IArray* valuesOfStep, const std::function<bool(const Place&)>& isRead);
  void leaveOut(const std::vector<ComPtr<IGPValue>>& shown);
  void take(const PassedOn& ofInner);
  void remove(IGPMessages* messages) const;

 private:
  const ProposedNames proposed_;
  std::vector<Place> places_;
};

}  // namespace qiro
