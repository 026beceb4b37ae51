// Messages of a run or a validation, and the catalogue of their texts.
#pragma once

#include "platform/com/bstr.h"
#include "platform/com/comptr.h"
#include "platform/com/trackcancel.h"

namespace qiro {

enum qiroGPMessageType : std::int32_t {
  qiroGPMessageTypeInformative = 0,
  qiroGPMessageTypeWarning = 50,
  qiroGPMessageTypeError = 100,
};

struct IGPMessage : IUnknown {
  static constexpr GUID iid = "{B9C0E5A1-3F2D-4B6C-8D7E-0A1B2C3D4E01}"_guid;
  virtual HRESULT get_Type(qiroGPMessageType* type) = 0;
  virtual HRESULT get_ErrorCode(std::int32_t* code) = 0;
  virtual HRESULT get_Description(BSTR* description) = 0;
  virtual HRESULT IsInformational(VARIANT_BOOL* answer) = 0;
  virtual HRESULT IsWarning(VARIANT_BOOL* answer) = 0;
  virtual HRESULT IsError(VARIANT_BOOL* answer) = 0;
};
struct IGPMessageEdit : IUnknown {
  static constexpr GUID iid = "{93D8ACCB-3A6E-4FA2-B283-197EE5D0E334}"_guid;
  virtual HRESULT put_Type(qiroGPMessageType type) = 0;
  virtual HRESULT put_ErrorCode(std::int32_t code) = 0;
  virtual HRESULT put_Description(const wchar_t* description) = 0;
};
struct IGPMessageInit : IUnknown {
  static constexpr GUID iid = "{ED4B67F0-B72B-42F7-B033-BD62C8ED163F}"_guid;
  // Type, code, and the catalogue's text of the code.
  virtual HRESULT Initialise(qiroGPMessageType type, std::int32_t code) = 0;
};
// IGPMessage, IGPMessageEdit, IGPMessageInit, IClone, IPersistStream
inline constexpr CLSID CLSID_GPMessage = "{FD0BB2D3-6C4E-43AF-B084-A806A6C8E66E}"_guid;

// In the list of a validation, entry i belongs to parameter i.
struct IGPMessages : IUnknown {
  static constexpr GUID iid = "{0696AA9D-C26B-4A3E-89B7-3763EA11F16C}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_Message(std::int32_t index, IGPMessage** message) = 0;
  virtual HRESULT Add(IGPMessage* message) = 0;
  // Puts a message at an index, growing the list with empty ones; null resets the entry.
  virtual HRESULT Replace(std::int32_t index, IGPMessage* message) = 0;
  virtual HRESULT AddMessages(IGPMessages* messages) = 0;
  virtual HRESULT AddMessage(const wchar_t* text) = 0;
  virtual HRESULT AddWarning(const wchar_t* text) = 0;
  virtual HRESULT AddError(std::int32_t code, const wchar_t* text) = 0;
  virtual HRESULT get_MaxSeverity(std::int32_t* severity) = 0;  // 0 none, 1 warnings, 2 errors
  virtual HRESULT Clear() = 0;
};
// IGPMessages, IGPMessage (the whole text), IClone, IPersistStream
inline constexpr CLSID CLSID_GPMessages = "{6D59957C-EAD2-491B-963C-2C41FEB79C2F}"_guid;

// Messages by their catalogue code. Inserts fill "%s" or "%1", "%2". Where `messages` is null
// the message goes to the running tool's list, if any.
struct IGPErrorService : IUnknown {
  static constexpr GUID iid = "{A440EC5F-34B5-45B3-BCD1-AE631CF84214}"_guid;
  // The text with unfilled inserts; S_FALSE and an empty text for an unknown code.
  virtual HRESULT GetCodeText(std::int32_t code, BSTR* text) = 0;
  virtual HRESULT AddByCode(qiroGPMessageType type, std::int32_t code, IGPMessages* messages) = 0;
  virtual HRESULT AddWithInsert(qiroGPMessageType type, std::int32_t code, const wchar_t* insert,
                                IGPMessages* messages) = 0;
  virtual HRESULT AddWithInserts(qiroGPMessageType type, std::int32_t code, const wchar_t* first,
                                 const wchar_t* second, IGPMessages* messages) = 0;
  virtual HRESULT AddWithText(qiroGPMessageType type, std::int32_t code, const wchar_t* text,
                              IGPMessages* messages) = 0;
  virtual HRESULT ReplaceByCode(qiroGPMessageType type, std::int32_t code, std::int32_t index,
                                IGPMessages* messages) = 0;
  virtual HRESULT ReplaceWithText(qiroGPMessageType type, std::int32_t code, const wchar_t* text,
                                  std::int32_t index, IGPMessages* messages) = 0;
  // Raises the message as error information; answers a failing code for an error.
  virtual HRESULT ReportByCode(qiroGPMessageType type, std::int32_t code) = 0;
  virtual HRESULT ReportWithInsert(qiroGPMessageType type, std::int32_t code, const wchar_t* insert) = 0;
  virtual HRESULT Chain(qiroGPMessageType type, std::int32_t code, const wchar_t* text) = 0;
  // Adds what is known of a failure (pending error information, else the code's meaning) and
  // answers the same code.
  virtual HRESULT ReportHResult(HRESULT code, IGPMessages* messages, IUnknown* context) = 0;
};
inline constexpr CLSID CLSID_GPErrorService = "{E1A80771-862A-494B-8AED-6D9125F5AFAC}"_guid;

}  // namespace qiro
