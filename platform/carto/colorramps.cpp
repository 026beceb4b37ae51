// Rows of colours for classes and stretched values.
#include <cmath>
#include <random>

#include "platform/carto/symbols.h"
#include "platform/math/randomgenerator.h"
#include "platform/objects/memberobject.h"

namespace qiro {
namespace {

// What ramps share. A ramp has no list of colours: each is worked out from its place.
template <class Self, const CLSID& kClassId, class Interface>
class ColorRamp : public Interface, public MemberObject<Self, kClassId> {
 public:
  using Interfaces = InterfaceList<Interface, IClone, IPersistStream, IXMLSerialize>;

  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT put_Name(const wchar_t* name) override { return this->put(name_, name); }
  HRESULT put_Size(std::int32_t colors) override { return this->put(size_, colors); }
  // Makes nothing, and get_Color does not depend on it: it only tells whether there is a colour to
  // ask for.
  HRESULT CreateRamp(VARIANT_BOOL* made) override { return answerBool(size_ > 0, made); }
  HRESULT get_Color(std::int32_t index, IColor** color) override {
    if (!color) return E_POINTER;
    *color = nullptr;
    // The size is 0 until put_Size, so a new ramp refuses every index.
    if (index < 0 || index >= size_)
      return reportError(E_INVALIDARG, L"The ramp has no colour " + std::to_wstring(index) + L".");
    // The cast reaches the colorAt of the finished class without a virtual call; what that throws
    // becomes the HRESULT.
    return answer([&] { return static_cast<Self*>(this)->colorAt(index).copyTo(color); });
  }

 protected:
  void listRamp(Members& members) {
    members.emplace_back(L"Name", name_);
    members.emplace_back(L"Size", size_);
  }
  std::int32_t size() const { return size_; }

 private:
  String name_;
  std::int32_t size_ = 0;
};

// Pale colours. The hues go around the circle in golden steps, so that neighbours never look alike, and
// begin anywhere.
class RandomColorRamp final
    : public Object<ColorRamp<RandomColorRamp, CLSID_RandomColorRamp, IRandomColorRamp>> {
 public:
  static constexpr const wchar_t* kXmlName = L"RandomColorRamp";
  void list(Members& members) {
    listRamp(members);
    members.emplace_back(L"FirstHue", firstHue_);
  }
  // Depends on the index and the first hue alone, so asking again, in whatever order, gives the
  // same colour.
  ComPtr<IColor> colorAt(std::int32_t index) const {
    // About 137.5 degrees. From a first hue of 300, colour 1 comes to 437.5, which wraps to 77.5
    // and is cut to 77.
    constexpr double kGoldenStep = 360 * 0.381966011250105;
    const auto color = create<IHsvColor>(CLSID_HsvColor);
    check(color->put_Hue(static_cast<std::int32_t>(std::fmod(firstHue_ + index * kGoldenStep, 360))));
    // Saturation runs through 35, 50, 65 and value through 95, 87, 79, 71, so a pair of them comes
    // back only after twelve colours.
    check(color->put_Saturation(35 + index % 3 * 15));
    check(color->put_Value(95 - index % 4 * 8));
    return color;
  }

 private:
  // Drawn once for each new ramp and listed as a member, since all its hues follow from this one.
  std::int32_t firstHue_ = RandomGenerator(std::random_device{}()).Integer(0, 359);
};

class GradientColorRamp final
    : public Object<ColorRamp<GradientColorRamp, CLSID_GradientColorRamp, IGradientColorRamp>> {
 public:
  static constexpr const wchar_t* kXmlName = L"GradientColorRamp";
  void list(Members& members) {
    listRamp(members);
    members.emplace_back(L"Colors", colors_);
  }
  HRESULT AddColor(IColor* color) override {
    std::uint32_t rgb = 0;
    if (!color) return E_POINTER;
    // The number is kept, not the object: later changes to the given colour do not reach the ramp.
    RETURN_IF_FAILED(color->get_RGB(&rgb));
    colors_.push_back(rgb);
    setDirty();
    return S_OK;
  }
  // Stricter than the shared one, as a size without colours to go through gives nothing.
  HRESULT CreateRamp(VARIANT_BOOL* made) override { return answerBool(size() > 0 && !colors_.empty(), made); }
  ComPtr<IColor> colorAt(std::int32_t index) const {
    // Made a double before 1 is taken off; an unsigned 0 would wrap around and the test below
    // would never see a negative.
    const auto last = static_cast<double>(colors_.size()) - 1;
    if (last < 0) throw Failure{E_FAIL, L"The ramp has no colours to go through."};
    // Where the index falls among the given colours: with 3 of them and a size of 5, index 1 lies
    // at 2 * 1 / 4 = 0.5, halfway between the first two, and index 4 at 2, the last. A size of 1
    // takes the first and avoids dividing by zero.
    const double place = size() > 1 ? last * index / (size() - 1) : 0;
    const auto before = static_cast<std::size_t>(place);
    // Equal to `before` at a whole place, so the last index does not read past the end.
    const auto after = static_cast<std::size_t>(std::ceil(place));
    const auto color = create<IColor>(CLSID_RgbColor);
    check(color->put_RGB(mixed(colors_[before], colors_[after], place - static_cast<double>(before))));
    return color;
  }

 private:
  // Each byte is mixed by itself, so that none carries into the next: halfway from 0x00 to 0xFF is
  // 127.5, rounded to 0x80.
  static std::uint32_t mixed(double first, double second, double part) {
    const std::uint32_t a = rgbOf(first), b = rgbOf(second);
    std::uint32_t result = 0;
    for (int shift = 0; shift < 24; shift += 8) {
      const double from = a >> shift & 0xFF, to = b >> shift & 0xFF;
      result |= static_cast<std::uint32_t>(std::lround(from + (to - from) * part)) << shift;
    }
    return result;
  }

  // A stored ramp may be damaged.
  static std::uint32_t rgbOf(double number) {
    // NaN fails the comparisons too and becomes black, so the cast only sees numbers that fit.
    return number >= 0 && number <= 0xFFFFFF ? static_cast<std::uint32_t>(number) : 0;
  }

  std::vector<double> colors_;  // 0xBBGGRR
};

const MemberClass<RandomColorRamp> randomColorRamp;
const MemberClass<GradientColorRamp> gradientColorRamp;

}  // namespace
}  // namespace qiro
