// An object that is called by name with plain values, as script engines call it.
//
//   LateBound gp(create<IDispatch>(CLSID_GeoprocessorObject));
//   Variant rows;
//   RETURN_IF_FAILED(gp.call(L"SearchCursor", {path}, rows));
//   LateBound list(rows);
#pragma once

#include <vector>

#include "platform/text/variantvalue.h"

namespace qiro {

class LateBound {
 public:
  explicit LateBound(ComPtr<IDispatch> object) : object_(std::move(object)) {}
  explicit LateBound(const Variant& value) : object_(query<IDispatch>(value.object())) {}
  explicit operator bool() const { return object_ != nullptr; }

  // The object as an argument for another call.
  Variant argument() const;

  HRESULT call(const wchar_t* name, std::vector<Variant> arguments, Variant& result);
  HRESULT get(const wchar_t* name, Variant& value) { return invoke(name, DISPATCH_PROPERTYGET, {}, value); }
  HRESULT put(const wchar_t* name, const Variant& value);
  // What the object said of the last call, when that failed.
  const String& thrown() const { return thrown_; }

 private:
  HRESULT invoke(const wchar_t* name, WORD flags, std::vector<Variant> arguments, Variant& result);

  ComPtr<IDispatch> object_;
  String thrown_;
};

}  // namespace qiro
