// SimpleEnumerator<IEnumX, IX*>: hands out a fixed list of objects one at a time, through any
// interface that has just `Next(IX**)` and `Reset()`.
//
//   const auto names = make<SimpleEnumerator<IEnumName, IName*>>(items);
//   items.ReleaseAll();   // the enumerator has references of its own
//   return names->QueryInterface(IEnumName::iid, out);
#pragma once

#include "qiro/support/basearray.h"
#include "qiro/support/unknown.h"

namespace qiro {

template <class IEnumX, class Item>
class SimpleEnumerator final : public Implements<Unknown, IEnumX> {
 public:
  explicit SimpleEnumerator(const BaseArray<Item>& items) : items_(items) {
    for (const Item item : items_) {
      if (item) item->AddRef();
    }
  }

  const wchar_t* GetClassNameW() override { return L"ENUM_TYPE"; }

  HRESULT Next(Item* item) override {
    if (!item) return E_POINTER;
    *item = nullptr;
    if (next_ >= items_.GetCount()) return S_FALSE;
    *item = items_[next_++];
    if (*item) (*item)->AddRef();
    return S_OK;
  }
  HRESULT Reset() override {
    next_ = 0;
    return S_OK;
  }

 private:
  ~SimpleEnumerator() override { items_.ReleaseAll(); }

  BaseArray<Item> items_;
  std::int32_t next_ = 0;
};

}  // namespace qiro
