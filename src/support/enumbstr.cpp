/*
 * Enumerates texts it owns: CopyFrom allocates copies, Clear frees them, and Next allocates
 * another for the caller to free.
 */
#include "qiro/support/enumbstr.h"

namespace qiro {

void EnumBSTR::CopyFrom(const BaseArray<BSTR>& texts) {
  // Clearing would free the very texts to be copied.
  if (&texts == &texts_) return;
  Clear();
  for (const wchar_t* const text : texts) {
    if (!texts_.Add(SysAllocString(text))) throw std::bad_alloc();
  }
}

void EnumBSTR::Clear() {
  for (const BSTR text : texts_) SysFreeString(text);
  texts_.RemoveAll();
}

HRESULT EnumBSTR::Next(BSTR* text) {
  if (!text) return E_POINTER;
  *text = nullptr;
  if (next_ >= texts_.GetCount()) return S_FALSE;
  const wchar_t* const item = texts_[next_++];
  *text = SysAllocString(item);
  // A null item is a valid answer; null for a real text means that memory ran out.
  return *text || !item ? S_OK : E_OUTOFMEMORY;
}

HRESULT EnumBSTR::Reset() {
  next_ = 0;
  return S_OK;
}

}  // namespace qiro
