// A map server in this process. It reads the definition of a map service (".msd") and tells what is in the
// map; it draws nothing.
//
//   const auto server = create<IMapServer>(CLSID_LocalMapServer);
//   RETURN_IF_FAILED(query<ILocalMapServerInit>(server)->Init(L"/tmp/x/towns.msd"));
#pragma once

#include "platform/com/array.h"

namespace qiro {

struct IMapServer : IUnknown {
  static constexpr GUID iid = "{12353E37-AB79-48F7-9CB1-56EC9D7EB800}"_guid;
  virtual HRESULT get_MapName(BSTR* name) = 0;
  virtual HRESULT get_Layers(IArray** layers) = 0;  // ILayer
  virtual HRESULT get_StandaloneTables(IArray** tables) = 0;
  virtual HRESULT ExportMapImage(IUnknown* description, IUnknown** image) = 0;  // E_NOTIMPL in this process
};
struct ILocalMapServerInit : IUnknown {
  static constexpr GUID iid = "{56E179E3-974E-41A7-836B-C9A60EF6301B}"_guid;
  virtual HRESULT Init(const wchar_t* definition) = 0;
};
// IMapServer, ILocalMapServerInit
inline constexpr CLSID CLSID_LocalMapServer = "{84336D19-721E-44F6-8A6C-B8320C486679}"_guid;

}  // namespace qiro
