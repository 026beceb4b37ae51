// How raster work tells what it does, and is asked to stop.
//
// Each thread has one status: sinks hear of the work, the running tool's tracker can stop it, and whoever
// computes cells leaves here why it failed. The classes below all lead to it, so nothing is handed down.
//
//   const auto source = create<IRasterStatusSource>(CLSID_RasterStatusSource);
//   const auto connection = create<IRasterStatusConnection>(CLSID_RasterStatusConnection);
//   connection->Connect(sink, source.get());     // an IRasterStatusEvent; it is not counted: disconnect it
#pragma once

#include <functional>

#include "platform/com/bstr.h"
#include "platform/com/trackcancel.h"

namespace qiro {

// Sinks answer S_OK to go on; 1 to a position asks for a stop.
struct IRasterStatusEvent : IUnknown {
  static constexpr GUID iid = "{3424B100-5836-11D4-8D9B-00C04F5B87B2}"_guid;
  virtual HRESULT OnRange(std::int32_t minimum, std::int32_t maximum) = 0;
  virtual HRESULT OnPosition(std::int32_t position) = 0;
  virtual HRESULT OnFinished() = 0;
};
struct IRasterStatusEvent2 : IUnknown {
  static constexpr GUID iid = "{3872F080-B932-4A24-941D-21EC0D43F0B7}"_guid;
  virtual HRESULT OnBegin(const wchar_t* work) = 0;
  virtual HRESULT OnEnd(const wchar_t* work) = 0;
  virtual HRESULT GoOn(VARIANT_BOOL* answer) = 0;
};
// For work that talks to its sink directly.
struct IERasterStatus : IUnknown {
  static constexpr GUID iid = "{CE4BCC80-2758-11D3-80CE-00500462E955}"_guid;
  virtual HRESULT PutMessage(const wchar_t* text) = 0;
  virtual HRESULT ShouldStop(VARIANT_BOOL* answer) = 0;
  virtual HRESULT PutPercent(std::int32_t step, double percent) = 0;
  virtual HRESULT Finish() = 0;
};

struct IRasterStatusSource : IUnknown {
  static constexpr GUID iid = "{6C58CB80-5834-11D4-8D9B-00C04F5B87B2}"_guid;
  virtual HRESULT get_SinkCount(std::int32_t* count) = 0;
};
inline constexpr CLSID CLSID_RasterStatusSource = "{83220700-5844-11D4-8D9B-00C04F5B87B2}"_guid;

struct IRasterStatusConnection : IUnknown {
  static constexpr GUID iid = "{DD94E2FF-873B-11D3-9F69-00C04F6BC61A}"_guid;
  virtual HRESULT Connect(IUnknown* sink, IRasterStatusSource* source) = 0;
  virtual HRESULT Disconnect(IUnknown* sink, IRasterStatusSource* source) = 0;
};
// For IRasterStatusEvent, and for IRasterStatusEvent2.
inline constexpr CLSID CLSID_RasterStatusConnection = "{7131DAC0-5836-11D4-8D9B-00C04F5B87B2}"_guid;
inline constexpr CLSID CLSID_RasterStatusConnection2 = "{16C4B0D7-997D-48E1-AB0A-EB5866C4FA37}"_guid;

// The message that raster work left: its type (50 warning, 100 error, 101 none), code and inserts.
inline constexpr std::int32_t kNoRasterMessage = 101;
struct IRasterErrorState : IUnknown {
  static constexpr GUID iid = "{F4CD97AB-E9D5-45D4-B4CF-A05C63081650}"_guid;
  virtual HRESULT GetState(std::int32_t* type, std::int32_t* code, BSTR* first, BSTR* second) = 0;
  virtual HRESULT PutState(std::int32_t type, std::int32_t code, const wchar_t* first,
                           const wchar_t* second) = 0;
};
inline constexpr CLSID CLSID_RasterErrorState = "{082FDD16-2F3A-4B9E-9A24-31800865BD13}"_guid;

// The tracker that raster work of this thread asks. Who gives it takes it back.
struct IRasterProgress : IUnknown {
  static constexpr GUID iid = "{E8B3EA03-84B9-49C8-820F-EA43E5C6A0BD}"_guid;
  virtual HRESULT TakeTracker(ITrackCancel* tracker) = 0;
  virtual HRESULT LetTrackerGo() = 0;
};
inline constexpr CLSID CLSID_RasterProgress = "{06ABC923-75A6-41EC-9C4F-C385AA95EF64}"_guid;

struct IRasterSettings : IUnknown {
  static constexpr GUID iid = "{BCBED4B5-354F-4B65-811E-91D322B2EDE7}"_guid;
  // 0 for none, 1 to gather statistics while a raster is saved, without a second pass.
  virtual HRESULT get_AutomaticStatistics(std::int32_t* kind) = 0;
  virtual HRESULT put_AutomaticStatistics(std::int32_t kind) = 0;
  // Statistics that a raster has are taken as they are.
  virtual HRESULT get_TrustsStatistics(VARIANT_BOOL* trusts) = 0;
  virtual HRESULT put_TrustsStatistics(VARIANT_BOOL trusts) = 0;
};
inline constexpr CLSID CLSID_RasterSettings = "{EB0D0573-C109-11D2-9F43-00C04F8ED21A}"_guid;

namespace raster {
// One piece of work, told to the sinks of this thread: a range from 0 to 100, positions as the percent
// changes, the end when the last copy goes. It answers false when a sink or the tracker wants it to stop;
// empty when nobody listens.
std::function<bool(double done)> statusOfThread();
}  // namespace raster

}  // namespace qiro
