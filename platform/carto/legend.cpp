/*
 * Keeps one class of a legend as an object, and turns colours into fill symbols and back. A ramp
 * is sized and made first, each of its colours becomes a fill, and the fills go to the classes in
 * order; the way back reads the colours out of the symbols. Nothing is kept here between calls:
 * the ramp and the array are the caller's and are changed in place.
 */
#include "platform/carto/legend.h"

#include "platform/objects/memberobject.h"

namespace qiro {
namespace {

class LegendClass final : public Object<ILegendClass, MemberObject<LegendClass, CLSID_LegendClass>> {
 public:
  static constexpr const wchar_t* kXmlName = L"LegendClass";
  // The base learns of the fields from this list alone, so a new field has to be added here too.
  void list(Members& members) {
    members.emplace_back(L"Value", value_);
    members.emplace_back(L"Label", label_);
    members.emplace_back(L"Description", description_);
    members.emplace_back(L"Symbol", symbol_);
  }
  HRESULT get_Value(VARIANT* value) override { return value_.copyTo(value); }
  HRESULT put_Value(const VARIANT& value) override { return put(value_, Variant(value)); }
  HRESULT get_Label(BSTR* label) override { return answerText(label_.view(), label); }
  HRESULT put_Label(const wchar_t* label) override { return put(label_, label); }
  HRESULT get_Description(BSTR* description) override { return answerText(description_.view(), description); }
  HRESULT put_Description(const wchar_t* description) override { return put(description_, description); }
  HRESULT get_Symbol(ISymbol** symbol) override { return answerCopy(symbol_, symbol); }
  HRESULT put_Symbol(ISymbol* symbol) override { return putCopy(symbol_, symbol); }

 private:
  Variant value_;
  String label_, description_;
  ComPtr<ISymbol> symbol_;
};

const MemberClass<LegendClass> legendClass;

}  // namespace

ComPtr<ILegendClass> classOf(IArray* legend, std::int32_t index) {
  const auto found = elementAt<ILegendClass>(legend, index);
  if (!found) throw Failure{E_INVALIDARG, L"The renderer has no class " + std::to_wstring(index) + L"."};
  return found;
}

ComPtr<ILegendClass> addClass(IArray* legend, const wchar_t* label, const VARIANT& value) {
  const auto made = make<LegendClass>();
  check(made->put_Label(label));
  check(made->put_Value(value));
  check(legend->Add(made->unknown()));
  return made;
}

// Where no ramp can be made there are no fills, so the loop does not run and the classes keep
// their symbols.
void colorClasses(IArray* legend, IColorRamp* ramp) {
  std::int32_t index = 0;
  for (const auto& fill : fillsOf(ramp, countOf(legend)))
    check(classOf(legend, index++)->put_Symbol(fill.get()));
}

std::vector<ComPtr<ISymbol>> fillsOf(IColorRamp* ramp, std::int32_t count) {
  VARIANT_BOOL made = VARIANT_FALSE;
  // The size has to be set before the ramp is made, and the colours are read after that.
  // CreateRamp can succeed and still report through its flag that nothing was made.
  if (!ramp || FAILED(ramp->put_Size(count)) || FAILED(ramp->CreateRamp(&made)) || !made) return {};
  std::vector<ComPtr<ISymbol>> fills;
  for (std::int32_t index = 0; index < count; ++index) {
    const auto fill = create<IFillSymbol>(CLSID_FillSymbol);
    ComPtr<IColor> color;
    check(ramp->get_Color(index, color.out()));
    check(fill->put_Color(color.get()));
    fills.push_back(query<ISymbol>(fill));
  }
  return fills;
}

ComPtr<IColorRamp> gradient(std::initializer_list<std::uint32_t> colors) {
  const auto ramp = create<IGradientColorRamp>(CLSID_GradientColorRamp);
  const auto color = create<IColor>(CLSID_RgbColor);
  for (const std::uint32_t rgb : colors) {
    // Swaps red and blue: 0x336699 becomes 0x996633. The top byte has to be zero, or its bits
    // would land in green.
    check(color->put_RGB((rgb & 0xFF) << 16 | (rgb & 0xFF00) | rgb >> 16));
    check(ramp->AddColor(color.get()));
  }
  return ramp;
}

std::vector<std::uint32_t> colorsOf(const std::vector<ComPtr<ISymbol>>& fills) {
  constexpr std::uint32_t kOpaque = 0xFF000000;
  std::vector<std::uint32_t> colors;
  for (const auto& symbol : fills) {
    ComPtr<IColor> color;
    std::uint32_t rgb = 0;
    if (const auto fill = query<IFillSymbol>(symbol)) fill->get_Color(color.out());
    colors.push_back(color && SUCCEEDED(color->get_RGB(&rgb)) ? rgb | kOpaque : 0);
  }
  return colors;
}
std::vector<std::uint32_t> colorsOf(IArray* legend) {
  std::vector<ComPtr<ISymbol>> fills;
  for (const auto& one : elementsOf<ILegendClass>(legend)) {
    // The empty place comes first, so a class without a symbol still yields a 0 and the colours
    // stay in step with the classes.
    fills.emplace_back();
    if (one) one->get_Symbol(fills.back().out());
  }
  return colorsOf(fills);
}

}  // namespace qiro
