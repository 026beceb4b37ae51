// The words of a failure. A method answers a code; the sentence that explains it lies on the
// calling thread as pending error information until somebody takes it.
//
//   return reportError(E_INVALIDARG, L"Field 'POP' does not exist in table 'cities'.");
#pragma once

#include <string_view>

#include "platform/com/bstr.h"
#include "platform/com/comptr.h"

namespace qiro {

struct IErrorInfo : IUnknown {
  static constexpr GUID iid = "{1CF2B120-547D-101B-8E65-08002B2BD119}"_guid;
  virtual HRESULT GetGUID(GUID* source) = 0;
  virtual HRESULT GetSource(BSTR* source) = 0;
  virtual HRESULT GetDescription(BSTR* description) = 0;
  virtual HRESULT GetHelpFile(BSTR* file) = 0;
  virtual HRESULT GetHelpContext(DWORD* context) = 0;
};

struct ICreateErrorInfo : IUnknown {
  static constexpr GUID iid = "{22F03340-547D-101B-8E65-08002B2BD119}"_guid;
  virtual HRESULT SetGUID(REFGUID source) = 0;
  virtual HRESULT SetSource(const wchar_t* source) = 0;
  virtual HRESULT SetDescription(const wchar_t* description) = 0;
  virtual HRESULT SetHelpFile(const wchar_t* file) = 0;
  virtual HRESULT SetHelpContext(DWORD context) = 0;
};

struct ISupportErrorInfo : IUnknown {
  static constexpr GUID iid = "{DF0B3D60-548F-101B-8E65-08002B2BD119}"_guid;
  virtual HRESULT InterfaceSupportsErrorInfo(REFIID id) = 0;
};

// The separate texts of an error that was made of several, first cause first.
struct IErrorTextList : IUnknown {
  static constexpr GUID iid = "{5B3D9B52-2A5C-4E2B-9C0F-6E1B4E7A9D11}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_Text(std::int32_t index, BSTR* text) = 0;
};

// Records errors as error information, each behind the one that is pending already.
struct IErrorRecorder : IUnknown {
  static constexpr GUID iid = "{7173AE81-241B-11D3-80B2-00C04F686238}"_guid;
  // Appends a text to the pending error information; answers `code`.
  virtual HRESULT Chain(HRESULT code, std::int32_t helpContext, const wchar_t* source, REFIID id,
                        const wchar_t* text) = 0;
  // Makes the text the only error information; answers `code`.
  virtual HRESULT Report(HRESULT code, const GUID* source, const wchar_t* description) = 0;
  virtual HRESULT ChainText(const wchar_t* source, const wchar_t* text) = 0;
  virtual HRESULT Clear() = 0;
};
inline constexpr CLSID CLSID_ErrorRecorder = "{8768D0C9-2423-11D3-80B2-00C04F686238}"_guid;

HRESULT CreateErrorInfo(ICreateErrorInfo** error);
// Makes it the calling thread's pending error information; null clears.
HRESULT SetErrorInfo(ULONG reserved, IErrorInfo* error);
// Takes the pending error information away; S_FALSE and null when there is none.
HRESULT GetErrorInfo(ULONG reserved, IErrorInfo** error);

// Sets a description as the pending error information and answers the code.
HRESULT reportError(HRESULT code, std::wstring_view description);

// Puts the pending error information back when it goes: what is tried or cleaned up in between must not
// hide why something failed. A failure that is thrown out of its scope keeps its own words, except where a
// handler cleans up and throws on what it has caught.
class KeptError {
 public:
  KeptError();
  ~KeptError();
  KeptError(const KeptError&) = delete;
  KeptError& operator=(const KeptError&) = delete;

 private:
  ComPtr<IErrorInfo> error_;
  int thrownBefore_;
  bool isInHandler_;
};

}  // namespace qiro
