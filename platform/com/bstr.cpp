/*
 * Keeps each text in one malloc block: count, characters, closing zero. Callers hold a pointer to
 * the characters, and freeing or measuring steps back from it to the start of the block, so other
 * pointers must not be passed.
 */
#include "platform/com/bstr.h"

#include <cstdlib>
#include <cstring>
#include <cwchar>

namespace qiro {
namespace {

// In front of the characters lies their count, in a block that keeps them aligned.
constexpr std::size_t kHeader = 8;

std::uint32_t countOf(const wchar_t* text) {
  return *reinterpret_cast<const std::uint32_t*>(reinterpret_cast<const char*>(text) - kHeader);
}

}  // namespace

BSTR SysAllocStringLen(const wchar_t* text, std::uint32_t length) {
  const std::size_t bytes = std::size_t{length} * sizeof(wchar_t);
  // Three characters of 4 bytes take 8 + 12 + 4 = 24 bytes.
  auto* const block = static_cast<char*>(std::malloc(kHeader + bytes + sizeof(wchar_t)));
  if (!block) return nullptr;
  *reinterpret_cast<std::uint32_t*>(block) = length;
  auto* const result = reinterpret_cast<BSTR>(block + kHeader);
  if (text) {
    std::memcpy(result, text, bytes);
  } else {
    std::memset(result, 0, bytes);
  }
  result[length] = 0;
  return result;
}

// Stops at the first zero; texts with zeros inside need SysAllocStringLen.
BSTR SysAllocString(const wchar_t* text) {
  return text ? SysAllocStringLen(text, static_cast<std::uint32_t>(std::wcslen(text))) : nullptr;
}

void SysFreeString(BSTR text) {
  if (text) std::free(reinterpret_cast<char*>(text) - kHeader);
}

std::uint32_t SysStringLen(const wchar_t* text) { return text ? countOf(text) : 0; }

}  // namespace qiro
