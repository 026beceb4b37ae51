// The words and signs of a condition, one after another.
#pragma once

#include "platform/geodatabase/condition.h"

namespace qiro::store {

struct Token {
  enum class Kind : std::uint8_t { end, word, name, text, number, sign };

  Kind kind = Kind::end;
  std::wstring_view source;  // as it stands, with its quotes
  std::size_t start = 0;

  bool isWord(std::wstring_view word) const;  // without regard to letter case; quoted ones are names
  bool isSign(std::wstring_view sign) const { return kind == Kind::sign && source == sign; }
  std::wstring unquoted() const;  // of names and texts
};

// Throws for what no condition has: a second statement, comments, parameters, quotes that stay open.
class ConditionWords {
 public:
  explicit ConditionWords(std::wstring_view text) : text_(text) {}

  Token next();
  [[noreturn]] void refuse(const std::wstring& reason) const;
  std::wstring written(const Expression& part) const;  // as it stands in the text

 private:
  std::size_t endOfQuoted(wchar_t closing) const;
  std::size_t endOfNumber() const;
  std::size_t lengthOfSign() const;
  [[noreturn]] void refuseCharacter(std::size_t position) const;
  wchar_t at(std::size_t position) const { return position < text_.size() ? text_[position] : L'\0'; }

  std::wstring_view text_;
  std::size_t at_ = 0;
};

}  // namespace qiro::store
