#include "platform/text/texttools.h"

#include <cwctype>

#include "platform/com/createinstance.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

bool isBlank(wchar_t c) { return std::iswspace(static_cast<wint_t>(c)); }

class TextUtility final : public Object<ITextTokenizer, ITextNumber> {
 public:
  HRESULT Start(const wchar_t* text, const wchar_t* separator) override {
    text_ = text ? text : L"";
    separator_ = separator && *separator ? *separator : L';';
    at_ = 0;
    return S_OK;
  }
  HRESULT NextCell(BSTR* piece) override {
    return next([](wchar_t c) { return isBlank(c); }, piece);
  }
  HRESULT NextRecord(BSTR* piece) override {
    return next([this](wchar_t c) { return c == separator_; }, piece);
  }

  HRESULT ToDouble(const wchar_t* text, double* value) override {
    if (!text || !value) return E_POINTER;
    for (const LCID locale : {LOCALE_USER_DEFAULT, LOCALE_INVARIANT}) {
      Variant number;
      // "True" converts to a number too, but is none.
      if (std::iswalpha(static_cast<wint_t>(*text))) return S_FALSE;
      if (SUCCEEDED(VariantChangeTypeEx(number.out(), &static_cast<const VARIANT&>(Variant(text)), locale, 0,
                                        VT_R8))) {
        *value = number.dblVal;
        return S_OK;
      }
    }
    return S_FALSE;
  }

 private:
  template <class IsEnd>
  HRESULT next(IsEnd isEnd, BSTR* piece) {
    if (!piece) return E_POINTER;
    *piece = nullptr;
    while (at_ < text_.size()) {
      const std::size_t from = at_;
      std::wstring_view found = std::wstring_view(text_).substr(from, pieceEnd(isEnd) - from);
      while (!found.empty() && isBlank(found.front())) found.remove_prefix(1);
      while (!found.empty() && isBlank(found.back())) found.remove_suffix(1);
      if (!found.empty()) return answerText(found, piece);
    }
    return S_FALSE;
  }

  // Where the piece ends; the position moves behind the separator.
  template <class IsEnd>
  std::size_t pieceEnd(IsEnd isEnd) {
    int depth = 0;
    wchar_t quote = 0;
    for (; at_ < text_.size(); ++at_) {
      const wchar_t c = text_[at_];
      if (quote) {
        if (c == quote) quote = 0;  // a doubled one opens again at once
      } else if (c == L'\'' || c == L'"') {
        quote = c;
      } else if (c == L'(') {
        ++depth;
      } else if (c == L')') {
        --depth;
      } else if (depth <= 0 && isEnd(c)) {
        return at_++;
      }
    }
    return at_;
  }

  std::wstring text_;
  wchar_t separator_ = L';';
  std::size_t at_ = 0;
};

const ClassRegistration registration = registerClass<TextUtility>(CLSID_TextUtility, L"qiro.TextUtility");

}  // namespace
}  // namespace qiro
