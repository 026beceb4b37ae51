/*
 * Holds a growing list of variants that callers fill by appending, read by position from zero and
 * empty as a whole; registering the class makes it available by its class identifier.
 */
#include "platform/com/variantarray.h"

#include <vector>

#include "platform/com/createinstance.h"
#include "platform/com/object.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

class VariantArray final : public Object<IVariantArray> {
 public:
  HRESULT get_Count(std::int32_t* count) override {
    return count ? (*count = static_cast<std::int32_t>(values_.size()), S_OK) : E_POINTER;
  }
  HRESULT get_Element(std::int32_t index, VARIANT* value) override {
    if (!value) return E_POINTER;
    return isIndex(index) ? values_[static_cast<std::size_t>(index)].copyTo(value) : E_INVALIDARG;
  }
  HRESULT Add(const VARIANT& value) override { return values_.emplace_back(value), S_OK; }
  HRESULT RemoveAll() override { return values_.clear(), S_OK; }

 private:
  // With three elements 0 to 2 pass, while -1 and 3 make get_Element answer E_INVALIDARG; an empty
  // array has no valid index.
  bool isIndex(std::int32_t index) const {
    return index >= 0 && static_cast<std::size_t>(index) < values_.size();
  }
  std::vector<Variant> values_;
};

const ClassRegistration registration = registerClass<VariantArray>(CLSID_VariantArray, L"qiro.VarArray");

}  // namespace
}  // namespace qiro
