// How long work tells how far it is, and is asked to stop.
#pragma once

#include "platform/com/bstr.h"
#include "platform/com/comptr.h"

namespace qiro {

struct IProgressor;
struct ITrackCancel : IUnknown {
  static constexpr GUID iid = "{B9C0E5A1-3F2D-4B6C-8D7E-0A1B2C3D4E02}"_guid;
  virtual HRESULT Cancel() = 0;
  virtual HRESULT Reset() = 0;
  // A cancel is told both ways: the answer is not S_OK, and `goOn` is false.
  virtual HRESULT Continue(VARIANT_BOOL* goOn) = 0;
  virtual HRESULT get_Progressor(IProgressor** progressor) = 0;  // may be null
  virtual HRESULT putref_Progressor(IProgressor* progressor) = 0;
};
// Whether a cancel was asked for, without the work that Continue may do.
struct ICancelStatus : IUnknown {
  static constexpr GUID iid = "{29D3B6DD-3917-11D2-AADF-00C04FA33C20}"_guid;
  virtual HRESULT get_Cancelled(VARIANT_BOOL* cancelled) = 0;
};
struct IProgressor : IUnknown {
  static constexpr GUID iid = "{3141F2F1-38E2-11D1-8809-080009EC732A}"_guid;
  virtual HRESULT get_Message(BSTR* message) = 0;
  virtual HRESULT put_Message(const wchar_t* message) = 0;
  virtual HRESULT Show() = 0;
  virtual HRESULT Hide() = 0;
};
struct IStepProgressor : IProgressor {
  using Base = IProgressor;
  static constexpr GUID iid = "{CCDAD2C7-8EBC-11D1-8732-0000F8751720}"_guid;
  virtual HRESULT get_MinRange(std::int32_t* value) = 0;
  virtual HRESULT put_MinRange(std::int32_t value) = 0;
  virtual HRESULT get_MaxRange(std::int32_t* value) = 0;
  virtual HRESULT put_MaxRange(std::int32_t value) = 0;
  virtual HRESULT get_StepValue(std::int32_t* value) = 0;
  virtual HRESULT put_StepValue(std::int32_t value) = 0;
  virtual HRESULT get_Position(std::int32_t* value) = 0;
  virtual HRESULT put_Position(std::int32_t value) = 0;
  virtual HRESULT Step() = 0;
};
// ITrackCancel, ICancelStatus, IStepProgressor
inline constexpr CLSID CLSID_TrackCancel = "{B9C0E5A1-3F2D-4B6C-8D7E-0A1B2C3D4E05}"_guid;

}  // namespace qiro
