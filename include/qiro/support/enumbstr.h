// EnumBSTR: hands out copies of a fixed list of texts one at a time.
#pragma once

#include "platform/com/array.h"
#include "qiro/support/basearray.h"
#include "qiro/support/unknown.h"

namespace qiro {

class EnumBSTR final : public Implements<Unknown, IEnumBSTR> {
 public:
  // Copies the texts; the list stays the caller's.
  explicit EnumBSTR(const BaseArray<BSTR>& texts) { CopyFrom(texts); }

  void CopyFrom(const BaseArray<BSTR>& texts);
  void Clear();

  const wchar_t* GetClassNameW() override { return L"EnumBSTR"; }
  HRESULT Next(BSTR* text) override;
  HRESULT Reset() override;

 private:
  ~EnumBSTR() override { Clear(); }

  BaseArray<BSTR> texts_;
  std::int32_t next_ = 0;
};

}  // namespace qiro
