// Collections, curves and surfaces for a column where all shapes have heights or measures: those that they
// lack are not-a-number, as with plain shapes.
#pragma once

#include <string>
#include <string_view>

namespace qiro::store {

// Well-known binary with z and m as wanted, where that adds some and takes none away; else, and for damaged
// bytes, an empty text.
std::string raisedShape(std::string_view wkb, bool z, bool m);

}  // namespace qiro::store
