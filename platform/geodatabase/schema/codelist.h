// The codes of a domain with their names, in the order in which they came, each found at once.
#pragma once

#include <string>
#include <unordered_map>
#include <vector>

#include "platform/text/variantvalue.h"

namespace qiro {

class CodeList {
 public:
  struct Code {
    Variant value;
    std::wstring name;
    friend bool operator==(const Code&, const Code&) = default;
  };

  const std::vector<Code>& all() const { return codes_; }
  bool has(const Variant& value) const { return places_.contains(value); }
  // Of codes that are equal the first one counts.
  void add(Code code) {
    places_.try_emplace(code.value, codes_.size());
    codes_.push_back(std::move(code));
  }
  void remove(const Variant& value);

 private:
  struct Hash {
    std::size_t operator()(const Variant& value) const;
  };
  std::vector<Code> codes_;
  std::unordered_map<Variant, std::size_t, Hash> places_;
};

}  // namespace qiro
