#include "platform/os/chosennames.h"

#include <fcntl.h>

#include <algorithm>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>

#include "platform/base/characters.h"
#include "platform/os/files.h"
#include "platform/os/folders.h"

namespace qiro {
namespace {

// Names that differ in their number alone have bytes side by side. The system keeps those as one lock, and
// goes through all that there are for each new one. Data that is to come may be called "near" where "Near" lies.
off_t byteOf(std::wstring_view given) {
  std::wstring name(given);
  std::ranges::transform(name, name.begin(), lowerOf);
  constexpr std::size_t kMostDigits = 9;
  const auto isDigit = [](wchar_t c) { return c >= L'0' && c <= L'9'; };
  const std::size_t end = name.find_last_of(L"0123456789") + 1;  // 0 for none
  std::size_t start = end;
  while (start > 0 && end - start < kMostDigits && isDigit(name[start - 1])) --start;
  while (start + 1 < end && name[start] == L'0') ++start;  // "07" is another name than "7"
  const off_t number = start < end ? std::stol(name.substr(start, end - start)) : 0;
  name.replace(start, end - start, L"#");
  return static_cast<off_t>(std::hash<std::wstring>()(name) >> 2) + number;
}

LockedFile openNames() {
  const std::wstring folder = privateTemporaryFolder();
  if (folder.empty()) return {};
  return LockedFile(
      ::open(toSystemPath(folder + L"/chosen-names").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
}

// False when it was taken through another opening of the file.
bool lockByte(const LockedFile& file, off_t byte) {
  return lockBytes(file.get(), {byte, 1}) != ByteLock::taken;
}

// A byte of a file without any stands for each name.
class Names {
 public:
  // Among the threads of this process. What one has chosen is free again when it has ended.
  bool chooseHere(std::wstring_view name) {
    static thread_local const auto self = std::make_shared<const char>();
    const std::lock_guard lock(mutex_);
    const auto chosen = chosen_.try_emplace(byteOf(name), self).first;
    const auto other = chosen->second.lock();
    if (other && other != self) return false;
    chosen->second = self;
    return true;
  }
  bool choose(std::wstring_view name) {
    if (!chooseHere(name)) return false;
    const std::lock_guard lock(mutex_);
    if (!file_ || file_.isParents()) file_ = openNames();
    return !file_ || lockByte(file_, byteOf(name));  // without the file as if nobody else chose names
  }

 private:
  std::mutex mutex_;
  std::unordered_map<off_t, std::weak_ptr<const char>> chosen_;
  LockedFile file_;
};

}  // namespace

static Names& names() {
  static Names all;
  return all;
}
bool chooseName(std::wstring_view name) { return names().choose(name); }
bool chooseNameHere(std::wstring_view name) { return names().chooseHere(name); }

HeldNames::HeldNames() : file_(openNames()) {}
bool HeldNames::hold(std::wstring_view name) {
  if (file_.isParents()) file_ = openNames();
  return !file_ || lockByte(file_, byteOf(L"held " + std::wstring(name)));
}

std::shared_ptr<const void> holdName(std::wstring_view name) {
  const auto held = std::make_shared<HeldNames>();
  return held->hold(name) ? held : nullptr;
}

}  // namespace qiro
