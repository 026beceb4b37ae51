// Packages: archives with layers, maps or toolboxes and the data that they show or use, made to be opened
// elsewhere. What is to be opened lies in a folder that is named after the release that can open it ("v105").
#pragma once

#include "platform/com/bstr.h"
#include "platform/com/comptr.h"

namespace qiro {

enum qiroPackageKind : std::int32_t {
  qiroPackageLayers = 2,
  qiroPackageMaps = 4,
  qiroPackageToolboxes = 6,
};

struct IPackageReader : IUnknown {
  static constexpr GUID iid = "{5D20A0BC-2726-4551-8B1C-99940DCD3981}"_guid;
  virtual HRESULT GetKind(const wchar_t* package, std::int32_t* kind) = 0;
  // Into `target`, or a new folder where that is null; its caller owns what is there then. A package that
  // cannot be unpacked whole leaves nothing in a new folder. `files`: how many there are.
  virtual HRESULT Unpack(const wchar_t* package, const wchar_t* target, IUnknown* reserved,
                         std::int32_t* mode, BSTR* folder, std::int32_t* files) = 0;
};
inline constexpr CLSID CLSID_PackageReader = "{A5F48AF8-BE10-467F-91C1-852F8CE52931}"_guid;

}  // namespace qiro
