// The values that a tool handed back, in the order of its outputs.
#include <vector>

#include "platform/com/createinstance.h"
#include "platform/gp/value.h"

namespace qiro {
namespace {

class GPValues final : public Object<IGPValues> {
 public:
  HRESULT get_Count(std::int32_t* count) override {
    return count ? (*count = static_cast<std::int32_t>(values_.size()), S_OK) : E_POINTER;
  }
  HRESULT get_Element(std::int32_t index, IGPValue** value) override {
    if (!value) return E_POINTER;
    *value = nullptr;
    return isPlace(index, values_.size()) ? values_[static_cast<std::size_t>(index)].copyTo(value)
                                          : E_INVALIDARG;
  }
  HRESULT Add(IGPValue* value) override { return values_.emplace_back(value), S_OK; }
  HRESULT Insert(std::int32_t index, IGPValue* value) override {
    // The end itself is a place to insert at: with 3 values, 0 to 3 are accepted here, while
    // get_Element and Remove take 0 to 2.
    return isPlace(index, values_.size() + 1) ? (values_.insert(values_.begin() + index, value), S_OK)
                                              : E_INVALIDARG;
  }
  HRESULT Remove(std::int32_t index) override {
    // Later values move down by one, so indexes taken earlier no longer fit behind this place.
    return isPlace(index, values_.size()) ? (values_.erase(values_.begin() + index), S_OK) : E_INVALIDARG;
  }

 private:
  // The end is exclusive, so an empty list refuses every index. The sign is tested before the
  // cast, which would turn a negative index into a huge unsigned number.
  static bool isPlace(std::int32_t index, std::size_t end) {
    return index >= 0 && static_cast<std::size_t>(index) < end;
  }

  std::vector<ComPtr<IGPValue>> values_;  // an output without a value is null
};

const ClassRegistration registration = registerClass<GPValues>(CLSID_GPValues, L"qiro.GPValues");

}  // namespace
}  // namespace qiro
