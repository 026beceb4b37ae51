#include "platform/os/module.h"

#include <dlfcn.h>
#include <link.h>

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

// What the library defines is its own: toolboxes that began as copies of one have the same names in them.
HINSTANCE loadModule(const std::wstring& path, std::wstring* reason) {
  void* const library = dlopen(toSystemPath(path).c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!library) {
    const char* const text = dlerror();
    if (reason) *reason = fromUtf8(text ? text : "");
    return nullptr;
  }
  struct link_map* map = nullptr;
  return dlinfo(library, RTLD_DI_LINKMAP, &map) == 0 && map ? reinterpret_cast<HINSTANCE>(map->l_addr)
                                                            : nullptr;
}

void* functionIn(HINSTANCE module, const char* name) {
  Dl_info info{};
  void* const library =
      module && dladdr(module, &info) ? dlopen(info.dli_fname, RTLD_NOW | RTLD_NOLOAD) : nullptr;
  return library ? dlsym(library, name) : nullptr;
}

void* functionBeside(const std::wstring& library, const char* name, std::wstring& reason) {
  const std::wstring own = modulePath(moduleOf(reinterpret_cast<const void*>(&functionBeside)));
  return functionIn(loadModule(own.substr(0, own.rfind(L'/') + 1) + library, &reason), name);
}

}  // namespace qiro
