// Data that a step of a model has made for a later one, and that nobody has named: it goes with the run, unless somebody may
// miss it. Then it stays, and a message names it.
//
//   PassedOn data;                           // of the outermost run, for all within
//   const std::size_t before = data.count(); // before each step
//   data.add(values, holdOf);                // behind it: what it has made under proposed names
//   data.leaveOut(before, isSaid);           // what the model calls by its name all the same
//   data.mark(values, isRead);               // what it has made or handed on: by a later one?
//   data.handOut(shown);                     // an inner model has ended: who has started that decides anew
//   data.end(shown, messages);               // of the outermost run, or keepAll()
//
// `shown` is what the model hands out then, with the layers that it was given: whatever may lead to the data keeps it.
#pragma once

#include <functional>
#include <vector>

#include "framework/tools/leftdata.h"
#include "platform/com/array.h"
#include "platform/geodatabase/changedtables.h"
#include "platform/gp/messages.h"
#include "platform/gp/parameter.h"
#include "platform/gp/value.h"

namespace qiro {

// Where the value's data lies, of a layer that of its data. Nowhere for what names none.
Place placeBehind(IGPValue* value);

class PassedOn {
 public:
  using Values = std::vector<ComPtr<IGPValue>>;
  using Test = std::function<bool(const Place&)>;

  using Hold = std::shared_ptr<const void>;

  std::size_t count() const { return made_.size(); }
  // `holdOf`: what has held the place of the output since before the step; null for what was not proposed.
  void add(IArray* valuesOfStep, const std::function<Hold(IGPParameter&, const Place&)>& holdOf);
  void leaveOut(std::size_t first, const Test& isSaid);
  void mark(IArray* valuesOfStep, const Test& isRead);
  void handOut(const Values& shown);
  void end(const Values& shown, IGPMessages* messages);
  void keepAll() const;

 private:
  struct Made {
    LeftData data;
    Hold hold;
    bool isRead = false;
  };
  static bool remove(const Made& made, IGPMessages* messages);

  std::vector<Made> made_;
};

}  // namespace qiro
