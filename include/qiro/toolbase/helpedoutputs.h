// The outputs of a tool in a process that helps with the run of another one: by the same names they are those that
// this one makes.
//
//   const HelpedOutputs outputs(values);    // before the tool opens one; does nothing in other processes
//   tool->Execute(values, …);
#pragma once

#include <memory>
#include <vector>

#include "platform/geodatabase/place.h"

namespace qiro {

struct IArray;

class HelpedOutputs {
 public:
  explicit HelpedOutputs(IArray* values);

  static std::vector<Place> placesOf(IArray* values);

 private:
  std::vector<std::shared_ptr<void>> helped_;
};

}  // namespace qiro
