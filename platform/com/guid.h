// Identifiers of interfaces, classes and libraries.
//
//   struct IThing : IUnknown {
//     static constexpr GUID iid = "{1714D59B-FB22-11D1-94A2-080009EEBECB}"_guid;
#pragma once

#include <array>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <functional>

#include "platform/base/hresult.h"

namespace qiro {

// Sixteen bytes; in streams they stand in this order, the first three members little-endian.
struct GUID {
  std::uint32_t Data1 = 0;
  std::uint16_t Data2 = 0;
  std::uint16_t Data3 = 0;
  std::array<std::uint8_t, 8> Data4{};

  friend constexpr auto operator<=>(const GUID&, const GUID&) = default;
};
static_assert(sizeof(GUID) == 16);

using IID = GUID;
using CLSID = GUID;
using CATID = GUID;
using REFGUID = const GUID&;
using REFIID = const GUID&;
using REFCLSID = const GUID&;

inline constexpr GUID GUID_NULL{};
inline constexpr GUID IID_NULL{};
inline constexpr GUID CLSID_NULL{};

namespace detail {

template <class Char>
constexpr int hexDigit(Char c) {
  if (c >= '0' && c <= '9') return static_cast<int>(c - '0');
  if (c >= 'a' && c <= 'f') return static_cast<int>(c - 'a') + 10;
  if (c >= 'A' && c <= 'F') return static_cast<int>(c - 'A') + 10;
  return -1;
}

// Reads "{XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX}"; false for any other text.
template <class Char>
constexpr bool parseGuid(const Char* text, std::size_t length, GUID& result) {
  if (length != 38 || text[0] != '{' || text[37] != '}') return false;
  std::array<std::uint8_t, 16> bytes{};
  std::size_t at = 1;
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    if (i == 4 || i == 6 || i == 8 || i == 10) {
      if (text[at++] != '-') return false;
    }
    const int high = hexDigit(text[at]);
    const int low = hexDigit(text[at + 1]);
    if (high < 0 || low < 0) return false;
    bytes[i] = static_cast<std::uint8_t>(high * 16 + low);
    at += 2;
  }
  result.Data1 = (std::uint32_t{bytes[0]} << 24) | (std::uint32_t{bytes[1]} << 16) |
                 (std::uint32_t{bytes[2]} << 8) | bytes[3];
  result.Data2 = static_cast<std::uint16_t>((bytes[4] << 8) | bytes[5]);
  result.Data3 = static_cast<std::uint16_t>((bytes[6] << 8) | bytes[7]);
  for (std::size_t i = 0; i < 8; ++i) result.Data4[i] = bytes[i + 8];
  return true;
}

}  // namespace detail

consteval GUID operator""_guid(const char* text, std::size_t length) {
  GUID result;
  if (!detail::parseGuid(text, length, result)) throw "not an identifier";
  return result;
}

// The 39 characters (with the terminating zero) of an identifier's text, in capital letters.
// Answers the number of characters written, 0 when the buffer is too small.
int StringFromGUID2(REFGUID guid, wchar_t* buffer, int length);

// Reads an identifier's text, in any letter case; CO_E_CLASSSTRING for any other text.
HRESULT CLSIDFromString(const wchar_t* text, CLSID* result);

// A new random identifier from the system's source of unpredictable bytes.
HRESULT CoCreateGuid(GUID* result);

}  // namespace qiro

template <>
struct std::hash<qiro::GUID> {
  std::size_t operator()(const qiro::GUID& guid) const noexcept {
    std::size_t value = (std::size_t{guid.Data1} << 32) | (std::size_t{guid.Data2} << 16) | guid.Data3;
    for (const std::uint8_t byte : guid.Data4) value = value * 31 + byte;
    return value;
  }
};
