/*
 * Reads the installations from the registry and finds the one this library belongs to by comparing
 * the path of its own file with each folder. The list is read anew for each question.
 */
#include "platform/os/installation.h"

#include "platform/os/module.h"
#include "platform/os/registry.h"

namespace qiro {
namespace {
constexpr const wchar_t* kProductsKey = L"Software\\QIRO";
}

void QIROSxS::GetInstallations(std::vector<Installation>& installations) {
  installations.clear();
  HKEY products = nullptr;
  if (RegOpenKeyExW(HKEY_LOCAL_MACHINE, kProductsKey, 0, KEY_READ, &products) != ERROR_SUCCESS) return;
  for (const std::wstring& name : subkeysOf(products)) {
    const std::wstring key = std::wstring(kProductsKey) + L"\\" + name;
    Installation found{GetRegString(key.c_str(), L"Product", L""), GetRegString(key.c_str(), L"Release", L""),
                       GetRegString(key.c_str(), L"InstallDir", L"")};
    while (found.folder.size() > 1 && found.folder.ends_with(L'/')) found.folder.pop_back();
    // An entry without a product or a folder is dropped; one without a release stays.
    if (!found.product.empty() && !found.folder.empty()) installations.push_back(std::move(found));
  }
  RegCloseKey(products);
}

bool QIROSxS::GetCurrentInstallation(Installation& installation) {
  installation = {};
  // The function's address only leads to the module that holds it; another one of this library
  // would do as well.
  const std::wstring self = modulePath(moduleOf(reinterpret_cast<const void*>(&GetCurrentInstallDir)));
  std::vector<Installation> installations;
  GetInstallations(installations);
  for (Installation& found : installations) {
    // The slash keeps "/opt/qiro1" from matching a library in "/opt/qiro10/lib". The first match
    // wins.
    if (!self.starts_with(found.folder + L"/")) continue;
    installation = std::move(found);
    return true;
  }
  return false;
}

std::wstring QIROSxS::GetCurrentInstallDir() {
  Installation installation;
  GetCurrentInstallation(installation);
  return installation.folder;
}

}  // namespace qiro
