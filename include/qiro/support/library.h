// The library itself: the module that its file and its texts are found by, and the values that
// stand for "none" in all of its calculations.
//
//   String text(203, resourceModule());               // a text of the string table, by its id
//   text.FormatMessageW(210, resourceModule(), tenant, source);
#pragma once

#include <bit>
#include <cstdint>

#include "platform/com/variant.h"
#include "platform/os/module.h"

namespace qiro {

// The library's own module.
HINSTANCE libraryModule();
// The module that holds the texts in the user's language; the library's own when there is no other.
HINSTANCE resourceModule();

// A number that is not there.
inline constexpr double kNotAvailable = std::bit_cast<double>(std::uint64_t{0x7FF8000000000001});

// The text "NODATA", for cells without a value.
const VARIANT& noDataVariant();

}  // namespace qiro
