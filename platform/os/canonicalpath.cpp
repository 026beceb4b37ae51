#include "platform/os/canonicalpath.h"

#include "platform/os/files.h"

namespace qiro {

std::wstring canonicalPath(std::wstring_view path) {
  std::error_code error;
  const std::filesystem::path place = toSystemPath(path);
  const std::filesystem::path canonical = std::filesystem::weakly_canonical(place, error);
  std::wstring text = fromUtf8((error ? place : canonical).string());
  while (text.size() > 1 && text.back() == L'/') text.pop_back();
  return text;
}

}  // namespace qiro
