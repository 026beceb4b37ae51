// Lists of texts.
//
//   StringArray names;
//   names.Add(L"roads");
//   for (const String& part : DelimitedList(L"a;b;;c", L';')) …     // "a", "b", "c"
#pragma once

#include <initializer_list>
#include <vector>

#include "platform/com/array.h"
#include "platform/text/string.h"

namespace qiro {

// A value: copies are independent. An index must lie inside the list.
class StringArray {
 public:
  StringArray() = default;
  StringArray(std::initializer_list<String> texts) : texts_(texts) {}
  // A copy of an object's texts; empty for null.
  explicit StringArray(IStringArray* texts);

  int GetCount() const { return static_cast<int>(texts_.size()); }
  bool IsEmpty() const { return texts_.empty(); }
  String& operator[](int index) { return texts_[static_cast<std::size_t>(index)]; }
  const String& operator[](int index) const { return texts_[static_cast<std::size_t>(index)]; }
  auto begin() const { return texts_.begin(); }
  auto end() const { return texts_.end(); }

  void Add(const String& text) { texts_.push_back(text); }
  void RemoveAt(int index) { texts_.erase(texts_.begin() + index); }
  void RemoveAll() { texts_.clear(); }
  void SetSize(int count) { texts_.resize(static_cast<std::size_t>(count)); }  // new texts are empty
  int FindNoCase(std::wstring_view text) const;                                // -1 when it is not there

  // Hands the texts out as a new object.
  HRESULT copyTo(IStringArray** out) const;

  friend bool operator==(const StringArray&, const StringArray&) = default;

 private:
  std::vector<String> texts_;
};

// The parts of a text between its separators, in order. Empty parts are passed over, so that
// "/a//b" has two.
class DelimitedList : public StringArray {
 public:
  DelimitedList(std::wstring_view text, wchar_t separator);
};

}  // namespace qiro
