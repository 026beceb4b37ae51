#include "platform/os/module.h"

#include <dlfcn.h>

#include <filesystem>

#include "platform/os/files.h"

namespace qiro {

// The handle is the address at which the library is loaded: unique, and known to the loader.
HINSTANCE moduleOf(const void* address) {
  Dl_info info{};
  return dladdr(address, &info) ? static_cast<HINSTANCE>(info.dli_fbase) : nullptr;
}

std::wstring modulePath(HINSTANCE module) {
  std::error_code error;
  std::filesystem::path path;
  if (!module) {
    path = std::filesystem::read_symlink("/proc/self/exe", error);
  } else if (Dl_info info{}; dladdr(module, &info) && info.dli_fname) {
    path = std::filesystem::absolute(info.dli_fname, error);
  }
  return error ? std::wstring() : fromUtf8(path.string());
}

}  // namespace qiro
