// Variant: owns a VARIANT and clears it.
//
//   Variant value;
//   RETURN_IF_FAILED(row->get_Value(index, value.out()));
//   if (value.isText()) use(value.text());
#pragma once

#include <string_view>
#include <utility>

#include "platform/com/dispatch.h"
#include "platform/com/variant.h"
#include "platform/text/bstring.h"

namespace qiro {

class Variant : public VARIANT {
 public:
  Variant() = default;
  Variant(const VARIANT& other) { VariantCopy(this, &other); }
  Variant(const Variant& other) : Variant(static_cast<const VARIANT&>(other)) {}
  Variant(Variant&& other) noexcept : VARIANT(std::exchange(static_cast<VARIANT&>(other), VARIANT{})) {}
  Variant(std::int32_t value) { vt = VT_I4, lVal = value; }
  Variant(double value) { vt = VT_R8, dblVal = value; }
  Variant(bool value) { vt = VT_BOOL, boolVal = value ? VARIANT_TRUE : VARIANT_FALSE; }
  Variant(const wchar_t* text) : Variant(std::wstring_view(text ? text : L"")) {}
  Variant(std::wstring_view text) { vt = VT_BSTR, bstrVal = BString(text).detach(); }
  Variant(const String& text) : Variant(text.view()) {}
  Variant(const BString& text) : Variant(text.view()) {}
  Variant(IUnknown* object) {
    vt = VT_UNKNOWN, punkVal = object;
    if (object) object->AddRef();
  }
  ~Variant() { VariantClear(this); }
  Variant& operator=(Variant other) noexcept {
    std::swap(static_cast<VARIANT&>(*this), static_cast<VARIANT&>(other));
    return *this;
  }

  static Variant null() {
    Variant result;
    result.vt = VT_NULL;
    return result;
  }
  static Variant date(DATE value) {
    Variant result;
    result.vt = VT_DATE, result.DATE_() = value;
    return result;
  }
  // The "argument left out" of scripts.
  static Variant missing() {
    Variant result;
    result.vt = VT_ERROR, result.scode = DISP_E_PARAMNOTFOUND;
    return result;
  }
  static Variant bytes(std::string_view data);
  // One-dimensional array of 32-bit integers.
  static Variant array(const std::int32_t* values, std::int32_t count);

  VARIANT* out() {
    VariantClear(this);
    return this;
  }
  [[nodiscard]] VARIANT detach() { return std::exchange(static_cast<VARIANT&>(*this), VARIANT{}); }
  HRESULT copyTo(VARIANT* out) const { return out ? VariantCopy(out, this) : E_POINTER; }

  bool isEmpty() const { return vt == VT_EMPTY || vt == VT_NULL; }
  bool isText() const { return vt == VT_BSTR; }
  bool isNumber() const;
  bool isObject() const { return (vt == VT_UNKNOWN || vt == VT_DISPATCH) && punkVal; }
  IUnknown* object() const;
  // The value as text, number, …, converted; empty, 0 or false when it cannot be.
  String text() const;
  double number() const;
  std::int32_t integer() const;
  bool boolean() const;
  HRESULT ChangeType(VARTYPE type) { return VariantChangeType(this, this, 0, type); }

  // Equal in type and content; numbers of different types by value, objects by identity.
  friend bool operator==(const Variant& a, const Variant& b);

 private:
  DATE& DATE_() { return VARIANT::date; }
};

}  // namespace qiro
