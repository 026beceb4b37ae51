// String: the text class. A value; letter case counts unless a name says otherwise.
//
//   String name = String::formatted(L"%s_%d", base, number);
//   if (name.CompareNoCase(L"shape_1") == 0) …
//
// Null pointers count as empty texts. Positions count from 0; -1 means "not found".
#pragma once

#include <compare>
#include <string>
#include <string_view>

#include "platform/base/characters.h"
#include "platform/com/bstr.h"
#include "platform/com/comptr.h"
#include "platform/com/stream.h"
#include "platform/os/module.h"
#include "platform/text/format.h"

namespace qiro {

class String {
 public:
  String() = default;
  String(const wchar_t* text) : text_(text ? text : L"") {}
  String(std::wstring_view text) : text_(text) {}
  String(std::wstring text) : text_(std::move(text)) {}
  // A text of a module's string table; empty when the table has no such id.
  String(int id, HINSTANCE module) { LoadStringW(static_cast<unsigned>(id), module); }

  const wchar_t* c_str() const { return text_.c_str(); }
  operator const wchar_t*() const { return text_.c_str(); }
  std::wstring_view view() const { return text_; }
  const std::wstring& str() const { return text_; }
  int GetLength() const { return static_cast<int>(text_.size()); }
  bool IsEmpty() const { return text_.empty(); }
  void Empty() { text_.clear(); }
  wchar_t GetAt(int index) const { return text_[static_cast<std::size_t>(index)]; }
  void SetAt(int index, wchar_t c) { text_[static_cast<std::size_t>(index)] = c; }
  // Length in bytes of the multibyte (UTF-8) form.
  int GetByteLength() const;

  String& operator+=(const String& more) { return text_ += more.text_, *this; }
  String& operator+=(const wchar_t* more) { return text_ += (more ? more : L""), *this; }
  String& operator+=(wchar_t more) { return text_ += more, *this; }

  int Compare(const wchar_t* other) const;
  int CompareNoCase(const wchar_t* other) const;
  bool StartsWith(std::wstring_view start) const { return text_.starts_with(start); }
  bool StartsWithNoCase(std::wstring_view start) const;
  bool EndsWithNoCase(std::wstring_view end) const;

  int Find(std::wstring_view what, int from = 0) const;
  int Find(wchar_t what, int from = 0) const;
  int FindNoCase(std::wstring_view what, int from = 0) const;
  int ReverseFind(wchar_t what) const;
  int FindOneOf(std::wstring_view characters) const;
  // The first place where `word` stands alone: no letter or digit beside it.
  int FindWholeWord(std::wstring_view word, int from = 0) const;

  // Ranges are cut to what there is.
  String Left(int count) const;
  String Right(int count) const;
  String Mid(int start, int count = -1) const;

  int Replace(wchar_t from, wchar_t to);  // answers how many were replaced
  int Replace(std::wstring_view from, std::wstring_view to);
  void TrimLeft();
  void TrimRight();
  void Trim() { TrimLeft(), TrimRight(); }
  // Cuts the end off, between characters, until the multibyte form has at most so many bytes.
  void TrimToByteLength(int most);
  void MakeLower();
  void MakeUpper();

  // 0 for a text that does not begin with a number.
  std::int32_t AsLong() const;
  double AsDouble() const;

  bool LoadStringW(unsigned id, HINSTANCE module);

  // "%s" is wide text, "%d" and "%ld" are 32 bits; see format.h.
  template <class... Args>
  void Format(const wchar_t* format, const Args&... args) {
    text_ = formatText(format, args...);
  }
  // Numbered inserts: "%1", "%2!s!", "%3!d!".
  template <class... Args>
  void FormatMessageW(const wchar_t* format, const Args&... args) {
    text_ = formatMessage(format, args...);
  }
  template <class... Args>
  void FormatMessageW(unsigned id, HINSTANCE module, const Args&... args) {
    text_ = formatMessage(String(static_cast<int>(id), module).c_str(), args...);
  }
  template <class... Args>
  static String formatted(const wchar_t* format, const Args&... args) {
    return String(formatText(format, args...));
  }

  // The text's own form in a stream (see objectstream.h, WriteString).
  HRESULT Write(IStream* stream) const;
  HRESULT Read(IStream* stream);

  friend bool operator==(const String& a, const String& b) { return a.text_ == b.text_; }
  friend bool operator==(const String& a, const wchar_t* b) { return a.text_ == (b ? b : L""); }
  // Also what pairs and tuples of texts are ordered by.
  friend auto operator<=>(const String& a, const String& b) { return a.text_ <=> b.text_; }
  friend String operator+(String a, const String& b) { return a += b; }
  friend String operator+(String a, const wchar_t* b) { return a += b; }
  friend String operator+(const wchar_t* a, const String& b) { return String(a) += b; }

 private:
  std::wstring text_;
};

// Orders keys of maps without regard to letter case: std::map<String, X, LessNoCase>.
struct LessNoCase {
  using is_transparent = void;
  bool operator()(std::wstring_view a, std::wstring_view b) const;
  bool operator()(const String& a, const String& b) const { return (*this)(a.view(), b.view()); }
};

// A 32-bit hash of a text, letter case counting.
std::uint32_t HashProc(const wchar_t* text);

}  // namespace qiro
