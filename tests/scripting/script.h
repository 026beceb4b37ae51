// Calls by name that a test expects to succeed.
//
//   Script rows(gp.call(L"SearchCursor", {path}));
//   while (Script row = rows.call(L"Next")) row.get(L"NAME");
#pragma once

#include <gtest/gtest.h>

#include "qiro/support/latebound.h"

namespace qiro::test {

// One late-bound object and the result of its last call. call and get turn a failed HRESULT into a
// failed expectation, so a test can chain them without checking each; tryCall, tryGet and tryPut
// hand the HRESULT back instead.
class Script {
 public:
  explicit Script(ComPtr<IDispatch> object) : object_(std::move(object)) {}
  // Not explicit, so that what call or get returns can become a Script in a loop's condition; the
  // loop ends when the answer holds no object.
  Script(const Variant& value) : object_(value) {}
  explicit operator bool() const { return static_cast<bool>(object_); }
  Variant variant() const { return object_.argument(); }

  Variant call(const wchar_t* name, std::vector<Variant> arguments = {}) {
    return good(name, object_.call(name, std::move(arguments), result_));
  }
  Variant get(const wchar_t* name) { return good(name, object_.get(name, result_)); }
  void put(const wchar_t* name, const Variant& value) { good(name, object_.put(name, value)); }

  // These may fail.
  HRESULT tryCall(const wchar_t* name, std::vector<Variant> arguments = {}) {
    return object_.call(name, std::move(arguments), result_);
  }
  const Variant& answer() const { return result_; }  // of the last call
  const String& thrown() const { return object_.thrown(); }
  HRESULT tryGet(const wchar_t* name) { return object_.get(name, result_); }
  HRESULT tryPut(const wchar_t* name, const Variant& value) { return object_.put(name, value); }

 private:
  // EXPECT_TRUE and not ASSERT_TRUE, which cannot stand in a function that returns a value. The
  // test therefore goes on after a failure with whatever result_ then holds.
  Variant good(const wchar_t* name, HRESULT hr) {
    EXPECT_TRUE(SUCCEEDED(hr)) << String(name).c_str() << " answers " << std::hex << hr;
    return result_;
  }

  LateBound object_;
  Variant result_;
};

}  // namespace qiro::test
