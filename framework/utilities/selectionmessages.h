// What users are told of selections when a tool runs.
#pragma once

namespace qiro {

struct IArray;
struct IGPMessages;

// Says how many rows of their data the values of a tool's inputs are, where that is a selection, and where
// one does not count.
void tellOfSelections(IArray* parameters, IGPMessages* messages);
// Says why a tool could not use its inputs, where their data was written anew since rows of it were selected.
void tellOfReplacedData(IArray* parameters, IGPMessages* messages);

}  // namespace qiro
