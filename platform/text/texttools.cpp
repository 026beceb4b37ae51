#include "platform/text/texttools.h"

#include <algorithm>
#include <numeric>
#include <vector>

#include "platform/base/characters.h"
#include "platform/com/createinstance.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

// For each character, in how many quotes and parentheses it stands. One that is never closed is a
// character like others (5" pipe), so that it does not swallow the rest of the text.
std::vector<int> depthsOf(std::wstring_view text) {
  std::vector<int> change(text.size() + 1);
  std::vector<std::size_t> open;
  for (std::size_t i = 0; i < text.size(); ++i) {
    std::size_t from = i;
    if (text[i] == L'\'' || text[i] == L'"') {
      // A doubled quote closes here and opens again at once.
      const std::size_t end = text.find(text[i], i + 1);
      if (end == std::wstring_view::npos) continue;
      i = end;
    } else if (text[i] == L')' && !open.empty()) {
      from = open.back();
      open.pop_back();
    } else {
      if (text[i] == L'(') open.push_back(i);
      continue;
    }
    ++change[from];
    --change[i];
  }
  std::partial_sum(change.begin(), change.end(), change.begin());
  return change;
}

class TextUtility final : public Object<ITextTokenizer, ITextNumber> {
 public:
  HRESULT Start(const wchar_t* text, const wchar_t* separator) override {
    text_ = text ? text : L"";
    depth_ = depthsOf(text_);
    separator_ = separator && *separator ? *separator : L';';
    at_ = 0;
    return S_OK;
  }
  HRESULT NextCell(BSTR* piece) override {
    return next([](wchar_t c) { return isSpace(c); }, piece);
  }
  HRESULT NextRecord(BSTR* piece) override {
    return next([this](wchar_t c) { return c == separator_; }, piece);
  }

  HRESULT ToDouble(const wchar_t* text, double* value) override {
    if (!text || !value) return E_POINTER;
    Variant number(text);
    // "True" converts to a number too, but is none.
    if (isLetter(*text) || FAILED(number.ChangeType(VT_R8))) return S_FALSE;
    *value = number.number();
    return S_OK;
  }

 private:
  template <class IsEnd>
  HRESULT next(IsEnd isEnd, BSTR* piece) {
    if (!piece) return E_POINTER;
    *piece = nullptr;
    while (at_ < text_.size()) {
      const std::size_t from = at_;
      std::wstring_view found = std::wstring_view(text_).substr(from, pieceEnd(isEnd) - from);
      while (!found.empty() && isSpace(found.front())) found.remove_prefix(1);
      while (!found.empty() && isSpace(found.back())) found.remove_suffix(1);
      if (!found.empty()) return answerText(found, piece);
    }
    return S_FALSE;
  }

  // Where the piece ends; the position moves behind the separator.
  template <class IsEnd>
  std::size_t pieceEnd(IsEnd isEnd) {
    while (at_ < text_.size() && (depth_[at_] > 0 || !isEnd(text_[at_]))) ++at_;
    return at_ < text_.size() ? at_++ : at_;
  }

  std::wstring text_;
  wchar_t separator_ = L';';
  std::vector<int> depth_;
  std::size_t at_ = 0;
};

const ClassRegistration registration = registerClass<TextUtility>(CLSID_TextUtility, L"qiro.TextUtility");

bool needsQuotes(std::wstring_view text) {
  return text.empty() || text.find_first_of(L";'\"()") != text.npos || std::ranges::any_of(text, isSpace);
}

}  // namespace

String pieceOfText(const String& text) {
  if (!needsQuotes(text.view())) return text;
  String inner = text;
  inner.Replace(std::wstring_view(L"'"), L"''");
  return String(L"'") + inner + L"'";
}

String textOfPiece(const String& piece) {
  const std::wstring_view all = piece.view();
  if (all.size() < 2 || (all.front() != L'\'' && all.front() != L'"')) return piece;
  const wchar_t quote = all.front();
  std::wstring text;
  std::size_t at = 1;
  for (; at < all.size(); ++at) {
    const bool doubled = at + 1 < all.size() && all[at + 1] == quote;
    if (all[at] == quote && !doubled) break;
    if (all[at] == quote) ++at;
    text += all[at];
  }
  // Without an end, or with more behind it, the quotes are characters like others.
  return at + 1 == all.size() ? String(std::move(text)) : piece;
}

}  // namespace qiro
