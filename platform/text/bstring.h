// BString: owns a BSTR. For texts that come out of, or go into, interface methods.
//
//   BString name;
//   RETURN_IF_FAILED(dataset->get_Name(name.out()));
//   return name.copyTo(result);        // hands out a new BSTR
#pragma once

#include <utility>

#include "platform/com/bstr.h"
#include "platform/text/string.h"

namespace qiro {

class BString {
 public:
  BString() = default;
  BString(const wchar_t* text) : text_(SysAllocString(text)) {}
  BString(std::wstring_view text)
      : text_(SysAllocStringLen(text.data(), static_cast<std::uint32_t>(text.size()))) {}
  BString(const String& text) : BString(text.view()) {}
  BString(int id, HINSTANCE module) : BString(String(id, module)) {}
  BString(const BString& other) : text_(other.text_ ? BString(other.view()).detach() : nullptr) {}
  BString(BString&& other) noexcept : text_(std::exchange(other.text_, nullptr)) {}
  ~BString() { SysFreeString(text_); }
  BString& operator=(BString other) noexcept {
    std::swap(text_, other.text_);
    return *this;
  }

  static BString attach(BSTR owned) {
    BString result;
    result.text_ = owned;
    return result;
  }
  [[nodiscard]] BSTR detach() { return std::exchange(text_, nullptr); }
  void Empty() { SysFreeString(std::exchange(text_, nullptr)); }

  // For a call that answers a new text through a pointer.
  BSTR* out() {
    Empty();
    return &text_;
  }
  HRESULT copyTo(BSTR* out) const {
    if (!out) return E_POINTER;
    *out = SysAllocStringLen(view().data(), static_cast<std::uint32_t>(view().size()));
    return *out ? S_OK : E_OUTOFMEMORY;
  }

  // Never null: an empty text for none.
  const wchar_t* c_str() const { return text_ ? text_ : L""; }
  operator const wchar_t*() const { return c_str(); }
  BSTR get() const { return text_; }
  std::wstring_view view() const { return textOf(text_); }
  bool IsEmpty() const { return view().empty(); }
  int GetLength() const { return static_cast<int>(view().size()); }
  int CompareNoCase(const wchar_t* other) const { return String(view()).CompareNoCase(other); }

  friend bool operator==(const BString& a, const BString& b) { return a.view() == b.view(); }
  friend bool operator==(const BString& a, const wchar_t* b) {
    return a.view() == std::wstring_view(b ? b : L"");
  }

 private:
  BSTR text_ = nullptr;
};

// Answers a text through an interface method's out pointer; E_POINTER for a null one.
inline HRESULT answerText(std::wstring_view text, BSTR* out) {
  if (!out) return E_POINTER;
  *out = SysAllocStringLen(text.data(), static_cast<std::uint32_t>(text.size()));
  return *out ? S_OK : E_OUTOFMEMORY;
}

}  // namespace qiro
