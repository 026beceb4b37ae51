// Callers find in an output parameter where it was made. The next run of the same parameters begins with what was given
// all the same: "%workspace%/out" is another place in another workspace.
#pragma once

#include <vector>

#include "platform/com/array.h"
#include "platform/gp/parameter.h"

namespace qiro {

// What the next run begins with: the value of a parameter, or the given one that a run has made it of. No longer when
// somebody has put or written another one since.
ComPtr<IGPValue> givenValueOf(IGPParameter* parameter);
void noteMade(IGPParameter* output, const ComPtr<IGPValue>& given);  // that holds what was made by now

// Around a run of the parameters.
class GivenOutputs {
 public:
  explicit GivenOutputs(IArray* parameters);
  ~GivenOutputs();
  GivenOutputs(const GivenOutputs&) = delete;
  GivenOutputs& operator=(const GivenOutputs&) = delete;

 private:
  struct Held {
    ComPtr<IGPParameter> parameter;
    ComPtr<IGPValue> given;
  };
  std::vector<Held> held_;
};

}  // namespace qiro
