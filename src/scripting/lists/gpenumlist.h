// A list of texts that scripts walk through: "name = names.Next()" until it is empty.
#pragma once

#include "platform/gp/scripting.h"
#include "platform/text/bstring.h"
#include "platform/text/stringarray.h"
#include "qiro/support/dispatch.h"

namespace qiro {

class GpEnumList final : public DispatchObject<IGpEnumList> {
 public:
  explicit GpEnumList(StringArray texts) : texts_(std::move(texts)) {}
  explicit GpEnumList(const String& separatedByCommas)
      : texts_(DelimitedList(separatedByCommas.view(), L',')) {}
  const wchar_t* GetClassNameW() override { return L"GpEnumList"; }
  DispatchClass& GetClass() override { return s_class; }
  static DispatchClass s_class;

  // The place where a script reads stays. S_FALSE for null: the list is empty then.
  HRESULT SetList(IStringArray* texts) { return texts_ = StringArray(texts), texts ? S_OK : S_FALSE; }

  HRESULT Reset() override { return next_ = 0, S_OK; }
  HRESULT Next(BSTR* text) override {
    if (!text) return E_POINTER;
    if (next_ >= texts_.GetCount()) return answerText(L"", text), S_FALSE;
    return answerText(texts_[next_++].view(), text);
  }

 private:
  StringArray texts_;
  int next_ = 0;
};

}  // namespace qiro
