/*
 * Ownership follows the type tag: an array, a text or an object reference belongs to the VARIANT
 * that holds it, while a value with VT_BYREF borrows from elsewhere. Clearing releases what is
 * owned and copying duplicates it. The indirect copy first resolves the borrowed pointer into a
 * shallow value and hands that to the ordinary copy. Copying clears the target's old content, so
 * both must agree on which types own something.
 */
#include "platform/com/variant.h"

#include <cstring>

namespace qiro {
namespace {

bool isKnownType(VARTYPE vt) {
  const VARTYPE type = vt & VT_TYPEMASK;
  return type <= VT_UNKNOWN || (type >= VT_I1 && type <= VT_UINT) || type == VT_USERDEFINED;
}

// What a by-reference value points at, as a value that still belongs to its owner.
HRESULT dereference(const VARIANT& source, VARIANT& value) {
  if (!source.byref) return E_INVALIDARG;
  const VARTYPE type = source.vt & ~VT_BYREF;
  if (type == VT_VARIANT) {
    value = *source.pvarVal;
    // A reference may lead to another one. The argument is a temporary copy, because `value` is
    // overwritten while the source is still being read.
    return (value.vt & VT_BYREF) ? dereference(VARIANT(value), value) : S_OK;
  }
  value = VARIANT{};
  value.vt = type;
  if (type & VT_ARRAY) {
    value.parray = *source.pparray;
    return S_OK;
  }
  switch (type) {
    case VT_I1:
    case VT_UI1:
      value.bVal = *source.pbVal;
      return S_OK;
    case VT_I2:
    case VT_UI2:
    case VT_BOOL:
      value.iVal = *source.piVal;
      return S_OK;
    case VT_I4:
    case VT_UI4:
    case VT_INT:
    case VT_UINT:
    case VT_R4:
    case VT_ERROR:
      value.lVal = *source.plVal;
      return S_OK;
    case VT_I8:
    case VT_UI8:
    case VT_R8:
    case VT_CY:
    case VT_DATE:
    case VT_BSTR:
    case VT_UNKNOWN:
    case VT_DISPATCH:
      // The eight bytes are taken as they are: no text is allocated and no reference added.
      std::memcpy(&value.llVal, source.byref, sizeof(value.llVal));
      return S_OK;
    default:
      return DISP_E_BADVARTYPE;
  }
}

}  // namespace

void VariantInit(VARIANT* value) {
  if (value) *value = VARIANT{};
}

HRESULT VariantClear(VARIANT* value) {
  if (!value) return E_POINTER;
  if (!isKnownType(value->vt)) return DISP_E_BADVARTYPE;
  if (!(value->vt & VT_BYREF)) {
    if (value->vt & VT_ARRAY) {
      // A failure, as with a locked array, returns before the reset, so the value keeps its array.
      RETURN_IF_FAILED(SafeArrayDestroy(value->parray));
    } else if (value->vt == VT_BSTR) {
      SysFreeString(value->bstrVal);
    } else if ((value->vt == VT_UNKNOWN || value->vt == VT_DISPATCH) && value->punkVal) {
      value->punkVal->Release();
    }
  }
  *value = VARIANT{};
  return S_OK;
}

HRESULT VariantCopy(VARIANT* target, const VARIANT* source) {
  if (!target || !source) return E_POINTER;
  if (target == source) return S_OK;
  if (!isKnownType(source->vt)) return DISP_E_BADVARTYPE;
  VARIANT copy = *source;
  if (!(source->vt & VT_BYREF)) {
    if (source->vt & VT_ARRAY) {
      RETURN_IF_FAILED(SafeArrayCopy(source->parray, &copy.parray));
    } else if (source->vt == VT_BSTR && source->bstrVal) {
      copy.bstrVal = SysAllocStringLen(source->bstrVal, SysStringLen(source->bstrVal));
      if (!copy.bstrVal) return E_OUTOFMEMORY;
    } else if ((source->vt == VT_UNKNOWN || source->vt == VT_DISPATCH) && source->punkVal) {
      source->punkVal->AddRef();
    }
  }
  // The copy is complete by now, so a target that cannot be cleared stays as it was and the copy
  // is given back.
  if (const HRESULT hr = VariantClear(target); FAILED(hr)) {
    VariantClear(&copy);
    return hr;
  }
  *target = copy;
  return S_OK;
}

HRESULT VariantCopyInd(VARIANT* target, const VARIANT* source) {
  if (!target || !source) return E_POINTER;
  if (!(source->vt & VT_BYREF)) return VariantCopy(target, source);
  VARIANT value;
  // `value` shares its content with the owner and must not be cleared here.
  RETURN_IF_FAILED(dereference(*source, value));
  return VariantCopy(target, &value);
}

}  // namespace qiro
