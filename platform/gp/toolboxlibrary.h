// Where the tools of a shared library come from.
#pragma once

#include "platform/com/bstr.h"
#include "platform/com/unknown.h"

namespace qiro {

// Toolboxes of libraries have it. Empty for those of the installation, which others have too.
struct IToolboxLibrary : IUnknown {
  static constexpr GUID iid = "{7C1E0F52-6B0E-4B7C-9D0B-5B1F4D0C7A36}"_guid;
  virtual HRESULT get_LibraryPath(BSTR* path) = 0;
};

}  // namespace qiro
