// A list of texts that scripts walk through: "name = names.Next()" until it is empty.
#pragma once

#include "platform/gp/scripting.h"
#include "platform/text/bstring.h"
#include "platform/text/stringarray.h"
#include "qiro/support/dispatch.h"

namespace qiro {

class GpEnumList final : public DispatchObject<IGpEnumList> {
 public:
  explicit GpEnumList(const StringArray& texts) : texts_(texts) {}
  const wchar_t* GetClassNameW() override { return L"GpEnumList"; }
  DispatchClass& GetClass() override { return s_class; }
  static DispatchClass s_class;

  HRESULT Reset() override { return next_ = 0, S_OK; }
  HRESULT Next(BSTR* text) override {
    if (next_ >= texts_.GetCount()) return answerText(L"", text), S_FALSE;
    return answerText(texts_[next_++].view(), text);
  }

 private:
  StringArray texts_;
  int next_ = 0;
};

}  // namespace qiro
