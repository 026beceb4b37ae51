// Small bases for objects that are values or lists.
//
//   class FIDSet final : public ValueObject<FIDSet, IFIDSet> { … bool equals(const FIDSet&) const; };
//   return enumerate<IEnumDomain, IDomain>(domains).copyTo(result);
#pragma once

#include <vector>

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/object.h"

namespace qiro {

// IClone by copying: the class has a copy constructor and `bool equals(const Self&) const`.
template <class Self, class... Interfaces>
class ValueObject : public Object<Interfaces..., IClone> {
 public:
  HRESULT Clone(IClone** clone) override {
    if (!clone) return E_POINTER;
    return answer([&] { *clone = static_cast<IClone*>(new Self(self())); });
  }
  HRESULT Assign(IClone* source) override {
    auto* other = dynamic_cast<Self*>(source);
    if (!other) return E_INVALIDARG;
    return answer([&] { self() = *other; });
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
    if (!equal) return E_POINTER;
    auto* same = dynamic_cast<Self*>(other);
    return answer([&] { *equal = same && self().equals(*same) ? VARIANT_TRUE : VARIANT_FALSE; });
  }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override {
    if (!identical) return E_POINTER;
    *identical = dynamic_cast<Self*>(other) == &self() ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
  }

 private:
  Self& self() { return static_cast<Self&>(*this); }
};

// An enumeration over objects that are there already.
template <class Enum, class Item>
class ObjectList final : public Object<Enum> {
 public:
  explicit ObjectList(std::vector<ComPtr<Item>> items) : items_(std::move(items)) {}

  HRESULT Next(Item** item) override {
    if (!item) return E_POINTER;
    *item = nullptr;
    if (next_ == items_.size()) return S_FALSE;
    return items_[next_++].copyTo(item);
  }
  HRESULT Reset() override {
    next_ = 0;
    return S_OK;
  }

 private:
  std::vector<ComPtr<Item>> items_;
  std::size_t next_ = 0;
};

template <class Enum, class Item>
ComPtr<Enum> enumerate(std::vector<ComPtr<Item>> items) {
  return make<ObjectList<Enum, Item>>(std::move(items));
}

}  // namespace qiro
