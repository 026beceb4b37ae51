// Hears how far a tool is that runs in a server. The library's own listener keeps it in a file, for the
// server to show its clients:
//
//   {"percent":40,"message":"Reading features..."}
//
// The server names the file as its property "ProgressListener" (platform/server/environment.h).
#pragma once

#include "platform/com/comptr.h"

namespace qiro {

struct IProgressListener : IUnknown {
  static constexpr GUID iid = "{9CCC3FBD-E547-48D8-B8B7-FABCE8F07CE0}"_guid;
  // Where to tell it; S_OK when the listener takes the text. The library's own takes the full path of a file,
  // in a folder that exists; it replaces no file but one of its kind.
  virtual HRESULT Initialise(const wchar_t* address) = 0;
  virtual HRESULT Report(const wchar_t* message, std::int32_t percent) = 0;
};
inline constexpr CLSID CLSID_ProgressListener = "{D1324C1E-6E9B-47AB-BEBB-15C8B1856FDE}"_guid;

// Cancel trackers that tell a listener how far their progress bar is, a few times a second.
struct IReportsProgress : IUnknown {
  static constexpr GUID iid = "{5D0B6E2C-94A7-4F1B-A3C8-27E1F0D96B34}"_guid;
  // S_FALSE when there is another one, which stays.
  virtual HRESULT BeginReports(IProgressListener* listener) = 0;
  virtual HRESULT EndReports() = 0;  // the last state is told
};

}  // namespace qiro
