/*
 * Writes identifiers as text, reads them back and makes random ones.
 */
#include "platform/com/guid.h"

#include <sys/random.h>

#include <cwchar>

namespace qiro {

int StringFromGUID2(REFGUID guid, wchar_t* buffer, int length) {
  // 38 characters from brace to brace and the terminating zero.
  if (!buffer || length < 39) return 0;
  const auto& rest = guid.Data4;
  std::swprintf(buffer, 39, L"{%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}", guid.Data1, guid.Data2,
                guid.Data3, rest[0], rest[1], rest[2], rest[3], rest[4], rest[5], rest[6], rest[7]);
  return 39;
}

HRESULT CLSIDFromString(const wchar_t* text, CLSID* result) {
  if (!result) return E_POINTER;
  *result = CLSID_NULL;
  // parseGuid() writes its result only on success, so a bad text leaves CLSID_NULL.
  if (!text || !detail::parseGuid(text, std::wcslen(text), *result)) return CO_E_CLASSSTRING;
  return S_OK;
}

HRESULT CoCreateGuid(GUID* result) {
  if (!result) return E_POINTER;
  if (getrandom(result, sizeof(*result), 0) != static_cast<ssize_t>(sizeof(*result))) return E_FAIL;
  // Marked as a random identifier, as other programs expect to find it.
  result->Data3 = static_cast<std::uint16_t>((result->Data3 & 0x0FFF) | 0x4000);
  // The two top bits become 10, the standard variant: 0xFF turns into 0xBF. Above, 0xABCD turns
  // into 0x4BCD, version 4.
  result->Data4[0] = static_cast<std::uint8_t>((result->Data4[0] & 0x3F) | 0x80);
  return S_OK;
}

}  // namespace qiro
