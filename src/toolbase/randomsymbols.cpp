/*
 * Makes simple symbols with random colors for a type of geometry, and compares colors. Markers and
 * lines get strong colors, fills pale ones; sizes and widths come from the user's registry
 * settings, with fixed values where there are none. Inside, errors are thrown, and
 * CreateRandomSymbol turns them into a result code.
 */
#include "qiro/toolbase/randomsymbols.h"

#include <cstdlib>

#include "platform/com/createinstance.h"
#include "platform/geometry/geometry.h"
#include "qiro/support/sxsregkey.h"

namespace qiro {
namespace {

constexpr const wchar_t* kSymbolDefaults = L"SOFTWARE\\QIRO\\Corvan\\Settings\\Symbol Defaults";

double symbolDefault(const wchar_t* name, double otherwise) {
  SxsRegKey key;
  wchar_t text[128];
  // The size goes in as bytes, not characters.
  DWORD bytes = sizeof text;
  // Both calls answer with an error code, so anything but 0 means the setting is missing or
  // unreadable.
  if (key.Open(HKEY_CURRENT_USER, kSymbolDefaults, KEY_READ) || key.ReadText(text, &bytes, name))
    return otherwise;
  return String(text).AsDouble();
}

std::int32_t channel(std::uint32_t color, int index) {
  // Index 0 is the lowest byte: of 0x336699, index 1 gives 0x66, which is 102.
  return static_cast<std::int32_t>(color >> 8 * index & 0xFF);
}

ComPtr<IHsvColor> strongColor() {
  ComPtr<IHsvColor> color;
  check(CreateRandomColor(color.out(), 0, 360, 100, 100, 50, 70));
  return color;
}
ComPtr<IHsvColor> paleColor() {
  ComPtr<IHsvColor> color;
  check(CreateRandomColor(color.out(), 15, 300, 15, 25, 95, 100));
  return color;
}

ComPtr<IUnknown> randomMarker() {
  const auto marker = create<ISimpleMarkerSymbol>(CLSID_SimpleMarkerSymbol);
  marker->put_Style(qiroSMSCircle);
  marker->put_Color(strongColor().get());
  marker->put_Size(GetDefaultPointSize());
  marker->put_Outline(VARIANT_TRUE);
  return marker;
}
ComPtr<IUnknown> randomLine() {
  const auto line = create<ISimpleLineSymbol>(CLSID_SimpleLineSymbol);
  line->put_Color(strongColor().get());
  line->put_Width(GetDefaultLineWidth());
  return line;
}
ComPtr<IUnknown> randomFill() {
  const auto fill = create<ISimpleFillSymbol>(CLSID_SimpleFillSymbol);
  ComPtr<ILineSymbol> outline;
  fill->put_Color(paleColor().get());
  check(fill->get_Outline(outline.out()));
  // The outline the new symbol comes with is kept apart from its width.
  outline->put_Width(0.4);
  fill->put_Outline(outline.get());
  return fill;
}

ComPtr<IUnknown> randomSymbol(qiroGeometryType type) {
  switch (type) {
    case qiroGeometryPoint:
    case qiroGeometryMultipoint:
      return randomMarker();
    case qiroGeometryPolyline:
      return randomLine();
    case qiroGeometryPolygon:
    case qiroGeometryMultiPatch:
      return randomFill();
    default:
      throw Failure{E_INVALIDARG, L"There is no symbol for shapes of this type."};
  }
}

}  // namespace

std::int32_t ColorDiff(std::uint32_t first, std::uint32_t second) {
  std::int32_t sum = 0;
  // The sum runs from 0 to 765, and the highest byte is left out. For 0x0000FF and 0x00FF10 it is
  // 239 + 255 + 0 = 494.
  for (int i = 0; i < 3; ++i) sum += std::abs(channel(first, i) - channel(second, i));
  return sum;
}

int IsGray(std::uint32_t color) {
  return channel(color, 0) == channel(color, 1) && channel(color, 1) == channel(color, 2);
}

double GetDefaultLineWidth() { return symbolDefault(L"LineWidth", 1); }
double GetDefaultPointSize() { return symbolDefault(L"MarkerSize", 4); }

HRESULT CreateRandomSymbol(qiroGeometryType type, ISymbol** symbol) {
  if (!symbol) return E_POINTER;
  *symbol = nullptr;
  // A type without a symbol ends here as E_INVALIDARG, with the output still null.
  return answer([&] { return query<ISymbol>(randomSymbol(type)).copyTo(symbol); });
}

}  // namespace qiro
