// Symbols of random colour for outputs that come to a map without one, in the sizes that the user likes, and
// questions about colours. A colour is 0xBBGGRR; its high byte is ignored.
#pragma once

#include "platform/carto/symbols.h"

namespace qiro {

enum qiroGeometryType : std::int32_t;

// The differences of red, green and blue together: 0 to 765.
std::int32_t ColorDiff(std::uint32_t first, std::uint32_t second);
int IsGray(std::uint32_t color);

// From the user's symbol defaults; 1 and 4 without them.
double GetDefaultLineWidth();
double GetDefaultPointSize();

// A marker for points, a line for polylines, a fill for polygons and multipatches; E_INVALIDARG for others.
HRESULT CreateRandomSymbol(qiroGeometryType type, ISymbol** symbol);

}  // namespace qiro
