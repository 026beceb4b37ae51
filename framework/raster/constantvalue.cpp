// Numbers where data is expected.
#include <cmath>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/rastersupport.h"
#include "platform/raster/cells.h"
#include "platform/raster/raster.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

// One number that answers as a value, as a raster and as a dataset element. It is empty until
// SetValue succeeds, and SetAsText goes through that method too.
class ConstantValue final : public Object<IConstantValue, IConstantRaster, IGPValue, IDEGeoDataset> {
 public:
  // The kind decides whether the constant is whole, not the number: 5 with qiroFloatingConstant is
  // a GPDouble. A number that cannot be converted leaves the former one in place.
  HRESULT SetValue(std::int32_t kind, const VARIANT& number) override {
    Variant given(number);
    RETURN_IF_FAILED(given.ChangeType(VT_R8));
    value_ = given.dblVal, isInteger_ = kind == qiroWholeConstant, isEmpty_ = false;
    return S_OK;
  }
  HRESULT get_IsInteger(VARIANT_BOOL* integer) override { return answerBool(isInteger_, integer); }
  HRESULT get_Raster(IRaster** raster) override {
    return answer([&] {
      // Whole numbers beyond the limit go to 64-bit floats: 3000000000 does not fit PixelS32. The
      // test is on the absolute value, so -2147483648 becomes PixelF64 as well.
      const rstPixelType type = isInteger_ && std::abs(value_) <= 2147483647 ? PixelS32 : PixelF64;
      return rasterOf(std::make_shared<raster::EndlessCell>(value_, type)).copyTo(raster);
    });
  }

  HRESULT get_DataType(IGPDataType** type) override {
    return dataTypeByName(isInteger_ ? L"GPLong" : L"GPDouble").copyTo(type);
  }
  HRESULT IsEmpty(VARIANT_BOOL* empty) override { return answerBool(isEmpty_, empty); }
  // isInteger_ stays, so an emptied constant keeps its data type.
  HRESULT Empty() override { return value_ = 0, isEmpty_ = true, S_OK; }
  HRESULT GetAsText(BSTR* text) override {
    return answerText(isEmpty_ ? std::wstring_view() : Variant(value_).text().view(), text);
  }
  HRESULT SetAsText(const wchar_t* text, IGPMessage** message) override {
    if (message) *message = nullptr;
    Variant number(text);
    // Text makes a floating constant whatever it says: "5" turns even a former whole constant into
    // a GPDouble.
    return SUCCEEDED(number.ChangeType(VT_R8)) ? SetValue(qiroFloatingConstant, number) : E_INVALIDARG;
  }

  // A number lies everywhere, so nowhere in particular.
  HRESULT get_Extent(IEnvelope** extent) override { return answerValue(nullptr, extent); }
  // Accepted and ignored, so code that fills in an element's extent or reference does not fail on
  // a number.
  HRESULT putref_Extent(IEnvelope*) override { return S_OK; }
  HRESULT get_SpatialReference(ISpatialReference** reference) override {
    return answerValue(nullptr, reference);
  }
  HRESULT putref_SpatialReference(ISpatialReference*) override { return S_OK; }

 private:
  double value_ = 0;
  bool isInteger_ = false, isEmpty_ = true;
};

const ClassRegistration registration =
    registerClass<ConstantValue>(CLSID_ConstantValue, L"qiro.ConstantValue");

}  // namespace
}  // namespace qiro
