// Result codes of every interface method and public operation, and the whole-number types
// that interfaces are written with. A negative code is a failure.
#pragma once

#include <cstdint>

namespace qiro {

using HRESULT = std::int32_t;
using ULONG = std::uint32_t;
using DWORD = std::uint32_t;
using BOOL = std::int32_t;
using VARIANT_BOOL = std::int16_t;

// True has all 16 bits set, so it equals neither 1 nor a C++ true, which is promoted to 1 in a
// comparison. Test against VARIANT_FALSE instead.
inline constexpr VARIANT_BOOL VARIANT_TRUE = -1;
inline constexpr VARIANT_BOOL VARIANT_FALSE = 0;

// Only the sign counts, so S_FALSE, which is 1, is no failure.
constexpr bool FAILED(HRESULT code) { return code < 0; }
constexpr bool SUCCEEDED(HRESULT code) { return code >= 0; }

namespace detail {
// The codes are written as unsigned bits because they exceed the largest HRESULT. The cast keeps
// the bits and makes the top one the sign: 0x80004005 becomes -2147467259.
constexpr HRESULT code(std::uint32_t bits) { return static_cast<HRESULT>(bits); }
}  // namespace detail

inline constexpr HRESULT S_OK = 0;
// A success with a second answer, such as "no" or "nothing there". Code that takes every nonzero
// result for an error gets it wrong.
inline constexpr HRESULT S_FALSE = 1;

inline constexpr HRESULT E_NOTIMPL = detail::code(0x80004001);
inline constexpr HRESULT E_NOINTERFACE = detail::code(0x80004002);
inline constexpr HRESULT E_POINTER = detail::code(0x80004003);
inline constexpr HRESULT E_ABORT = detail::code(0x80004004);
inline constexpr HRESULT E_FAIL = detail::code(0x80004005);
inline constexpr HRESULT E_UNEXPECTED = detail::code(0x8000FFFF);
// This code and the next two carry system error numbers in their low 16 bits: 5, 14 and 87.
// HRESULT_FROM_WIN32(5) therefore equals E_ACCESSDENIED.
inline constexpr HRESULT E_ACCESSDENIED = detail::code(0x80070005);
inline constexpr HRESULT E_OUTOFMEMORY = detail::code(0x8007000E);
inline constexpr HRESULT E_INVALIDARG = detail::code(0x80070057);

inline constexpr HRESULT DISP_E_MEMBERNOTFOUND = detail::code(0x80020003);
inline constexpr HRESULT DISP_E_PARAMNOTFOUND = detail::code(0x80020004);
inline constexpr HRESULT DISP_E_TYPEMISMATCH = detail::code(0x80020005);
inline constexpr HRESULT DISP_E_UNKNOWNNAME = detail::code(0x80020006);
inline constexpr HRESULT DISP_E_BADVARTYPE = detail::code(0x80020008);
inline constexpr HRESULT DISP_E_EXCEPTION = detail::code(0x80020009);
inline constexpr HRESULT DISP_E_OVERFLOW = detail::code(0x8002000A);
inline constexpr HRESULT DISP_E_BADINDEX = detail::code(0x8002000B);
inline constexpr HRESULT DISP_E_ARRAYISLOCKED = detail::code(0x8002000D);
inline constexpr HRESULT DISP_E_BADPARAMCOUNT = detail::code(0x8002000E);
inline constexpr HRESULT DISP_E_PARAMNOTOPTIONAL = detail::code(0x8002000F);
inline constexpr HRESULT TYPE_E_ELEMENTNOTFOUND = detail::code(0x8002802B);
inline constexpr HRESULT TYPE_E_LIBNOTREGISTERED = detail::code(0x8002801D);
inline constexpr HRESULT TYPE_E_CANTLOADLIBRARY = detail::code(0x80029C4A);

inline constexpr HRESULT CLASS_E_NOAGGREGATION = detail::code(0x80040110);
inline constexpr HRESULT REGDB_E_CLASSNOTREG = detail::code(0x80040154);
inline constexpr HRESULT CO_E_CLASSSTRING = detail::code(0x800401F3);

// Not the same as the code made from system error 2, which is 0x80070002. A caller that looks for
// a missing file may have to test for both.
inline constexpr HRESULT STG_E_FILENOTFOUND = detail::code(0x80030002);
inline constexpr HRESULT STG_E_PATHNOTFOUND = detail::code(0x80030003);
inline constexpr HRESULT STG_E_ACCESSDENIED = detail::code(0x80030005);
inline constexpr HRESULT STG_E_READFAULT = detail::code(0x8003001E);
inline constexpr HRESULT STG_E_WRITEFAULT = detail::code(0x8003001D);
inline constexpr HRESULT STG_E_FILEALREADYEXISTS = detail::code(0x80030050);
inline constexpr HRESULT STG_E_MEDIUMFULL = detail::code(0x80030070);
inline constexpr HRESULT STG_E_INVALIDHEADER = detail::code(0x800300FB);
inline constexpr HRESULT STG_E_DOCFILECORRUPT = detail::code(0x80030109);

// The code of a system error number (the numbers of the files of other programs and peers).
constexpr HRESULT HRESULT_FROM_WIN32(std::uint32_t error) {
  // Zero needs its own case, since 0x80070000 is negative and would turn success into failure.
  // Otherwise the low 16 bits are kept: 2 gives 0x80070002. A value that is already a result code
  // loses its upper half, so 0x80030002 also ends as 0x80070002.
  return error == 0 ? S_OK : detail::code(0x80070000U | (error & 0xFFFFU));
}

}  // namespace qiro

// Hands a failure up to the caller. The words of a failure travel as error information.
#define RETURN_IF_FAILED(call)                                 \
  do {                                                         \
    if (const ::qiro::HRESULT failed_ = (call); failed_ < 0) { \
      return failed_;                                          \
    }                                                          \
  } while (false)
