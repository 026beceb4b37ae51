// Colours by their parts: red, green and blue, or hue, saturation and value.
#include <algorithm>
#include <cmath>
#include <random>

#include "platform/carto/symbols.h"
#include "platform/math/randomgenerator.h"
#include "platform/objects/memberobject.h"

namespace qiro {
namespace {

constexpr std::uint32_t kRgb = 0xFFFFFF;  // the high byte is no part of a colour

class RgbColor final : public Object<IColor, MemberObject<RgbColor, CLSID_RgbColor>> {
 public:
  static constexpr const wchar_t* kXmlName = L"RgbColor";
  void list(Members& members) { members.emplace_back(L"RGB", rgb_); }

  HRESULT get_RGB(std::uint32_t* color) override { return answerValue(rgb_, color); }
  HRESULT put_RGB(std::uint32_t color) override { return put(rgb_, static_cast<std::int32_t>(color & kRgb)); }

 private:
  std::int32_t rgb_ = 0;
};

// The strongest of red, green and blue is the value, what the weakest lacks of it the saturation, and the
// hue lies between the two strongest on a circle with red at 0, green at 120 and blue at 240 degrees.
class HsvColor final : public Object<IHsvColor, MemberObject<HsvColor, CLSID_HsvColor>> {
 public:
  static constexpr const wchar_t* kXmlName = L"HsvColor";
  void list(Members& members) {
    members.emplace_back(L"Hue", hue_);
    members.emplace_back(L"Saturation", saturation_);
    members.emplace_back(L"Value", value_);
  }

  HRESULT get_RGB(std::uint32_t* color) override {
    return answerValue(channel(5) | channel(3) << 8 | channel(1) << 16, color);
  }
  // To the nearest whole numbers.
  HRESULT put_RGB(std::uint32_t color) override {
    const double red = color & 0xFF, green = color >> 8 & 0xFF, blue = color >> 16 & 0xFF;
    const double strongest = std::max({red, green, blue});
    const double range = strongest - std::min({red, green, blue});
    double hue = 0;
    if (range > 0) {
      hue = strongest == red     ? (green - blue) / range
            : strongest == green ? 2 + (blue - red) / range
                                 : 4 + (red - green) / range;
    }
    hue_ = static_cast<std::int32_t>(std::lround((hue < 0 ? hue + 6 : hue) * 60));
    saturation_ = static_cast<std::int32_t>(std::lround(strongest > 0 ? range / strongest * 100 : 0));
    return put(value_, std::lround(strongest / 255 * 100));
  }

  HRESULT get_Hue(std::int32_t* hue) override { return answerValue(hue_, hue); }
  HRESULT put_Hue(std::int32_t hue) override { return putWithin(hue_, hue, 360); }
  HRESULT get_Saturation(std::int32_t* saturation) override { return answerValue(saturation_, saturation); }
  HRESULT put_Saturation(std::int32_t saturation) override { return putWithin(saturation_, saturation, 100); }
  HRESULT get_Value(std::int32_t* value) override { return answerValue(value_, value); }
  HRESULT put_Value(std::int32_t value) override { return putWithin(value_, value, 100); }

 private:
  HRESULT putWithin(std::int32_t& member, std::int32_t value, std::int32_t largest) {
    if (value < 0 || value > largest)
      return reportError(E_INVALIDARG,
                         L"This part of a colour is a number from 0 to " + std::to_wstring(largest) + L".");
    return put(member, value);
  }
  // 0 to 255; `from` is 5 for red, 3 for green, 1 for blue.
  std::uint32_t channel(int from) const {
    const double place = std::fmod(from + hue_ / 60.0, 6);
    const double weakness = std::clamp(std::min(place, 4 - place), 0.0, 1.0);
    return static_cast<std::uint32_t>(
        std::lround(value_ / 100.0 * (1 - saturation_ / 100.0 * weakness) * 255));
  }

  std::int32_t hue_ = 0, saturation_ = 0, value_ = 0;
};

const MemberClass<RgbColor> rgbColor;
const MemberClass<HsvColor> hsvColor;

}  // namespace

HRESULT CreateRandomColor(IHsvColor** color, int hueMin, int hueMax, int saturationMin, int saturationMax,
                          int valueMin, int valueMax) {
  if (!color) return E_POINTER;
  *color = nullptr;
  return answer([&] {
    thread_local RandomGenerator random(std::random_device{}());
    const auto made = make<HsvColor>();
    check(made->put_Hue(random.Integer(hueMin, hueMax)));
    check(made->put_Saturation(random.Integer(saturationMin, saturationMax)));
    check(made->put_Value(random.Integer(valueMin, valueMax)));
    return made.copyTo(color);
  });
}

}  // namespace qiro
