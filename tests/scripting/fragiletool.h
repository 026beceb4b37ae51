// The tool "Fragile" of the tests' toolbox throws in the operation that is named here: "description",
// "validation" or "run".
#pragma once

namespace qiro {
extern const char* throwsIn;
}
