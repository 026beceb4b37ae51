// Numbers as scripts get them, in one text with single blanks between them.
#pragma once

#include <initializer_list>

#include "platform/geometry/geometry.h"
#include "platform/text/string.h"

namespace qiro {

String joinNumbers(std::initializer_list<double> numbers);
HRESULT describeEnvelope(IEnvelope* envelope, BSTR* text);  // "xmin ymin xmax ymax"; nothing of an empty one

}  // namespace qiro
