// An object as a script engine calls it: by name, with plain values.
//
//   LateBound rows(gp.call(L"SearchCursor", {path}));
//   while (LateBound row = rows.call(L"Next")) row.get(L"NAME");
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "platform/text/variantvalue.h"

namespace qiro::test {

// Drives a scripted object by member name. Calls, reads and writes all go through invoke, which
// turns the name into a dispatch ID, passes the arguments and leaves the answer in result_. The
// plain forms then let good check the HRESULT and return a copy of that answer; the try forms
// return the HRESULT alone, for tests that expect a failure.
class LateBound {
 public:
  explicit LateBound(ComPtr<IDispatch> object) : object_(std::move(object)) {}
  LateBound(const Variant& value) : object_(query<IDispatch>(value.object())) {}
  explicit operator bool() const { return object_ != nullptr; }

  Variant variant() const {
    Variant value(object_.get());
    value.vt = VT_DISPATCH;
    return value;
  }

  // These expect to succeed.
  Variant call(const wchar_t* name, std::vector<Variant> arguments = {}) {
    // Both flags are given, since a name with arguments may be a method or a property that takes
    // them.
    return good(name, invoke(name, DISPATCH_METHOD | DISPATCH_PROPERTYGET, std::move(arguments)));
  }
  Variant get(const wchar_t* name) { return good(name, invoke(name, DISPATCH_PROPERTYGET, {})); }
  void put(const wchar_t* name, const Variant& value) {
    good(name, invoke(name, DISPATCH_PROPERTYPUT, {value}));
  }

  HRESULT tryCall(const wchar_t* name, std::vector<Variant> arguments = {}) {
    return invoke(name, DISPATCH_METHOD, std::move(arguments));
  }
  HRESULT tryGet(const wchar_t* name) { return invoke(name, DISPATCH_PROPERTYGET, {}); }
  HRESULT tryPut(const wchar_t* name, const Variant& value) {
    return invoke(name, DISPATCH_PROPERTYPUT, {value});
  }

 private:
  HRESULT invoke(const wchar_t* name, WORD flags, std::vector<Variant> arguments) {
    std::wstring text(name);
    LPOLESTR names[] = {text.data()};
    DISPID id = DISPID_UNKNOWN;
    // Emptied before anything can fail, so a failed call never hands out the answer of the one
    // before.
    result_ = Variant();
    if (!object_) return E_POINTER;
    RETURN_IF_FAILED(object_->GetIDsOfNames(GUID_NULL, names, 1, 0, &id));
    // IDispatch takes arguments last first: {path, where} travels as where, path.
    std::reverse(arguments.begin(), arguments.end());
    DISPID put = DISPID_PROPERTYPUT;
    const bool puts = flags == DISPATCH_PROPERTYPUT;
    // A property put must name its value DISPID_PROPERTYPUT; puts then also serves as the count of
    // named arguments, 1 or 0.
    DISPPARAMS params{arguments.data(), puts ? &put : nullptr, static_cast<UINT>(arguments.size()), puts};
    EXCEPINFO exception;
    const HRESULT hr = object_->Invoke(id, GUID_NULL, 0, flags, &params, result_.out(), &exception, nullptr);
    SysFreeString(exception.bstrDescription);
    SysFreeString(exception.bstrSource);
    return hr;
  }
  Variant good(const wchar_t* name, HRESULT hr) {
    EXPECT_TRUE(SUCCEEDED(hr)) << String(name).c_str() << " answers " << std::hex << hr;
    return result_;
  }

  ComPtr<IDispatch> object_;
  Variant result_;
};

}  // namespace qiro::test
