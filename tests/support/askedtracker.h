// Stands for the user whom a tool asks again and again whether to go on. What answers may do something meanwhile.
//
//   cancel = make<AskedTracker>([](int time) { return time <= 5000; });   // goes on 5,000 times
#pragma once

#include <functional>

#include "platform/com/object.h"
#include "platform/com/trackcancel.h"

namespace qiro::test {

class AskedTracker final : public Object<ITrackCancel> {
 public:
  explicit AskedTracker(std::function<bool(int time)> goesOn) : goesOn_(std::move(goesOn)) {}
  HRESULT Cancel() override { return S_OK; }
  HRESULT Reset() override { return S_OK; }
  HRESULT Continue(VARIANT_BOOL* goOn) override {
    const bool goes = goesOn_(++times_);
    if (goOn) *goOn = goes ? VARIANT_TRUE : VARIANT_FALSE;
    return goes ? S_OK : S_FALSE;
  }
  HRESULT get_Progressor(IProgressor** progressor) override { return *progressor = nullptr, S_OK; }
  HRESULT putref_Progressor(IProgressor*) override { return S_OK; }

 private:
  const std::function<bool(int time)> goesOn_;
  int times_ = 0;
};

}  // namespace qiro::test
