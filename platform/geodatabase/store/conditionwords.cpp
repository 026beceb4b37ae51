/*
 * Cuts the text of a condition into tokens, one for each call of next(). That skips blanks,
 * chooses a kind by the first character, lets a helper find the end and moves at_ behind it; the
 * helpers only look ahead from at_ and leave it alone. What has no place in a condition ends in
 * refuse(), which throws with the beginning of the text and the reason. Tokens are views into the
 * caller's text, so it must outlive them.
 */
#include "platform/geodatabase/store/conditionwords.h"

#include <algorithm>

#include "platform/base/characters.h"
#include "platform/com/answer.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

// Tried before the short signs, or <= would come out as < and =.
constexpr std::wstring_view longSigns[] = {L"<=", L">=", L"<>", L"!=", L"==", L"||", L"<<", L">>"};
constexpr std::wstring_view shortSigns = L"(),.+-*/%&|~<>=";

bool isDigit(wchar_t c) { return c >= L'0' && c <= L'9'; }
bool isInName(wchar_t c) { return isLetterOrDigit(c) || c == L'_' || c == L'$'; }

}  // namespace

bool Token::isWord(std::wstring_view word) const {
  return kind == Kind::word && source.size() == word.size() && equalNoCase(source, word);
}

std::wstring Token::unquoted() const {
  if (kind == Kind::word) return std::wstring(source);
  const wchar_t quote = source.back();
  std::wstring result;
  // The bounds leave out the outer quotes: 'it''s' gives it's.
  for (std::size_t i = 1; i + 1 < source.size(); ++i) {
    result += source[i];
    if (source[i] == quote) ++i;  // doubled, it stands for itself
  }
  return result;
}

void ConditionWords::refuse(const std::wstring& reason) const {
  constexpr std::size_t shown = 300;
  const std::wstring text(text_.substr(0, shown));
  throw Failure{E_INVALIDARG, L"The expression '" + text + (text_.size() > shown ? L"…" : L"") +
                                  L"' is not valid: " + reason};
}

std::wstring ConditionWords::written(const Expression& part) const {
  // A part that ends at 0 has no place in the text, so its SQL is written anew.
  if (part.end == 0) return fromUtf8(sqlOf(part, Dialect()));
  return std::wstring(text_.substr(part.start, part.end - part.start));
}

Token ConditionWords::next() {
  while (at_ < text_.size() && isSpace(text_[at_])) ++at_;
  // at_ stays here, so further calls give the end again.
  if (at_ == text_.size()) return {Token::Kind::end, {}, at_};
  const wchar_t c = text_[at_];
  Token token{Token::Kind::sign, {}, at_};
  std::size_t end = at_;
  if (c == L'\'' || c == L'"' || c == L'`' || c == L'[') {
    token.kind = c == L'\'' ? Token::Kind::text : Token::Kind::name;
    end = endOfQuoted(c == L'[' ? L']' : c);
  } else if (isLetter(c) || c == L'_') {
    token.kind = Token::Kind::word;
    while (end < text_.size() && isInName(text_[end])) ++end;
  } else if (isDigit(c) || (c == L'.' && isDigit(at(at_ + 1)))) {
    token.kind = Token::Kind::number;
    end = endOfNumber();
  } else {
    end += lengthOfSign();
  }
  token.source = text_.substr(at_, end - at_);
  at_ = end;
  return token;
}

std::size_t ConditionWords::endOfQuoted(wchar_t closing) const {
  for (std::size_t end = at_ + 1; end < text_.size(); ++end) {
    if (text_[end] == L'\0') refuseCharacter(end);  // it would end the statement
    if (text_[end] != closing) continue;
    // A doubled quote belongs to the text, and its second half is skipped below. Brackets know no
    // doubling: the first ] ends the name.
    if (closing == L']' || at(end + 1) != closing) return end + 1;
    ++end;
  }
  refuse(L"the quote at character " + std::to_wstring(at_ + 1) + L" is not closed.");
}

std::size_t ConditionWords::endOfNumber() const {
  std::size_t end = at_;
  const auto takeDigits = [&] {
    while (isDigit(at(end))) ++end;
  };
  takeDigits();
  if (at(end) == L'.') ++end, takeDigits();
  if (at(end) == L'e' || at(end) == L'E') {
    const bool sign = at(end + 1) == L'+' || at(end + 1) == L'-';
    // An exponent needs a digit: 1e5 and 1e-5 are taken whole, but 1e+ stops behind the 1, and the
    // e that is left gets it refused below.
    if (isDigit(at(end + (sign ? 2 : 1)))) end += sign ? 2 : 1, takeDigits();
  }
  if (isInName(at(end))) {
    refuse(L"'" + std::wstring(text_.substr(at_, end + 1 - at_)) + L"' at character " +
           std::to_wstring(at_ + 1) + L" is neither a number nor a name.");
  }
  return end;
}

std::size_t ConditionWords::lengthOfSign() const {
  const std::wstring_view two = text_.substr(at_, 2);
  if (two == L"--" || two == L"/*") refuse(L"it has a comment.");
  if (std::ranges::find(longSigns, two) != std::end(longSigns)) return 2;
  const wchar_t c = two.front();
  if (shortSigns.find(c) != std::wstring_view::npos) return 1;
  if (c == L';') refuse(L"it is more than one expression.");
  if (c == L'?' || c == L':' || c == L'@' || c == L'$') refuse(L"it has a parameter.");
  refuseCharacter(at_);
}

void ConditionWords::refuseCharacter(std::size_t position) const {
  refuse(L"the character " + std::to_wstring(position + 1) + L" has no meaning in it.");
}

}  // namespace qiro::store
