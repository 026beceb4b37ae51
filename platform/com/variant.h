// VARIANT: a value that says its own type; script arguments, property values and field values
// travel in it. SAFEARRAY: the array it can hold. These are the plain records and their
// functions; `Variant` (platform/text/variantvalue.h) owns one and clears itself.
#pragma once

#include <cstdint>

#include "platform/com/bstr.h"
#include "platform/com/unknown.h"

namespace qiro {

struct IDispatch;
struct SAFEARRAY;

using VARTYPE = std::uint16_t;
using DATE = double;  // days since 30 December 1899
using LCID = std::uint32_t;

enum : VARTYPE {
  VT_EMPTY = 0,
  VT_NULL = 1,
  VT_I2 = 2,
  VT_I4 = 3,
  VT_R4 = 4,
  VT_R8 = 5,
  VT_CY = 6,
  VT_DATE = 7,
  VT_BSTR = 8,
  VT_DISPATCH = 9,
  VT_ERROR = 10,
  VT_BOOL = 11,
  VT_VARIANT = 12,
  VT_UNKNOWN = 13,
  VT_I1 = 16,
  VT_UI1 = 17,
  VT_UI2 = 18,
  VT_UI4 = 19,
  VT_I8 = 20,
  VT_UI8 = 21,
  VT_INT = 22,
  VT_UINT = 23,
  VT_USERDEFINED = 29,
  VT_ARRAY = 0x2000,
  VT_BYREF = 0x4000,
  VT_TYPEMASK = 0x0FFF,
};

struct VARIANT {
  VARTYPE vt = VT_EMPTY;
  std::uint16_t wReserved1 = 0;
  std::uint16_t wReserved2 = 0;
  std::uint16_t wReserved3 = 0;
  union {
    std::int64_t llVal = 0;
    std::uint64_t ullVal;
    std::int32_t lVal;
    std::uint32_t ulVal;
    std::int16_t iVal;
    std::uint16_t uiVal;
    std::int8_t cVal;
    std::uint8_t bVal;
    float fltVal;
    double dblVal;
    std::int64_t cyVal;  // ten-thousandths
    DATE date;
    VARIANT_BOOL boolVal;
    HRESULT scode;
    BSTR bstrVal;
    IUnknown* punkVal;
    IDispatch* pdispVal;
    SAFEARRAY* parray;
    // with VT_BYREF
    void* byref;
    VARIANT* pvarVal;
    std::int32_t* plVal;
    std::int16_t* piVal;
    std::uint8_t* pbVal;
    float* pfltVal;
    double* pdblVal;
    DATE* pdate;
    VARIANT_BOOL* pboolVal;
    BSTR* pbstrVal;
    IUnknown** ppunkVal;
    IDispatch** ppdispVal;
    SAFEARRAY** pparray;
  };
};
static_assert(sizeof(VARIANT) == 16);

inline constexpr LCID LOCALE_INVARIANT = 0x007F;
inline constexpr LCID LOCALE_USER_DEFAULT = 0x0400;

void VariantInit(VARIANT* value);
// Frees what the value holds and leaves VT_EMPTY; DISP_E_BADVARTYPE for a type that cannot be.
HRESULT VariantClear(VARIANT* value);
// A deep copy of texts and arrays, one more reference of objects. The target is cleared first;
// a failure leaves it as it was.
HRESULT VariantCopy(VARIANT* target, const VARIANT* source);
// As VariantCopy, with by-reference values resolved.
HRESULT VariantCopyInd(VARIANT* target, const VARIANT* source);

// The standard conversions, in the user's locale or in the one given. `target` and `source` may
// be the same. DISP_E_TYPEMISMATCH for what cannot be converted, DISP_E_OVERFLOW for a number
// outside the target's range; a failure leaves the target as it was.
inline constexpr std::uint16_t VARIANT_ALPHABOOL = 0x0002;  // booleans as "True" and "False"
HRESULT VariantChangeType(VARIANT* target, const VARIANT* source, std::uint16_t flags, VARTYPE type);
HRESULT VariantChangeTypeEx(VARIANT* target, const VARIANT* source, LCID locale, std::uint16_t flags,
                            VARTYPE type);

struct SAFEARRAYBOUND {
  std::uint32_t cElements = 0;
  std::int32_t lLbound = 0;
};

// Null when there is no memory or the type cannot be an element.
SAFEARRAY* SafeArrayCreate(VARTYPE type, std::uint32_t dimensions, const SAFEARRAYBOUND* bounds);
SAFEARRAY* SafeArrayCreateVector(VARTYPE type, std::int32_t lowerBound, std::uint32_t count);
HRESULT SafeArrayDestroy(SAFEARRAY* array);  // DISP_E_ARRAYISLOCKED while locked
HRESULT SafeArrayCopy(SAFEARRAY* source, SAFEARRAY** copy);
HRESULT SafeArrayLock(SAFEARRAY* array);
HRESULT SafeArrayUnlock(SAFEARRAY* array);
HRESULT SafeArrayAccessData(SAFEARRAY* array, void** data);
HRESULT SafeArrayUnaccessData(SAFEARRAY* array);
std::uint32_t SafeArrayGetDim(const SAFEARRAY* array);
std::uint32_t SafeArrayGetElemsize(const SAFEARRAY* array);
HRESULT SafeArrayGetVartype(const SAFEARRAY* array, VARTYPE* type);
// Dimensions count from 1.
HRESULT SafeArrayGetLBound(const SAFEARRAY* array, std::uint32_t dimension, std::int32_t* bound);
HRESULT SafeArrayGetUBound(const SAFEARRAY* array, std::uint32_t dimension, std::int32_t* bound);
// Copies an element in or out. Texts and objects are passed as themselves, not by address, to Put.
HRESULT SafeArrayGetElement(SAFEARRAY* array, const std::int32_t* indices, void* element);
HRESULT SafeArrayPutElement(SAFEARRAY* array, const std::int32_t* indices, const void* element);

// The seconds of a day and its calendar parts behind a DATE.
struct SYSTEMTIME {
  std::uint16_t wYear = 0, wMonth = 0, wDayOfWeek = 0, wDay = 0;
  std::uint16_t wHour = 0, wMinute = 0, wSecond = 0, wMilliseconds = 0;
};
bool VariantTimeToSystemTime(DATE date, SYSTEMTIME* time);
bool SystemTimeToVariantTime(const SYSTEMTIME* time, DATE* date);

}  // namespace qiro
