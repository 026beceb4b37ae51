// ErrorService: messages by their codes or keys in the catalogue. The utilities object offers it too, through
// this base.
#pragma once

#include "platform/com/object.h"
#include "platform/gp/messages.h"
#include "platform/gp/utilities.h"
#include "platform/text/string.h"

namespace qiro {

class ErrorService : public IGPErrorService, public IUtilityMessagesByKey {
 public:
  using Interfaces = InterfaceList<IGPErrorService, IUtilityMessagesByKey>;

  HRESULT GetKeyText(qiroGPMessageType type, const wchar_t* key, BSTR* text) override;
  HRESULT GetCodeText(std::int32_t code, BSTR* text) override;
  HRESULT AddByCode(qiroGPMessageType type, std::int32_t code, IGPMessages* messages) override;
  HRESULT AddWithInsert(qiroGPMessageType type, std::int32_t code, const wchar_t* insert,
                        IGPMessages* messages) override;
  HRESULT AddWithInserts(qiroGPMessageType type, std::int32_t code, const wchar_t* first,
                         const wchar_t* second, IGPMessages* messages) override;
  HRESULT AddWithText(qiroGPMessageType type, std::int32_t code, const wchar_t* text,
                      IGPMessages* messages) override;
  HRESULT ReplaceByCode(qiroGPMessageType type, std::int32_t code, std::int32_t index,
                        IGPMessages* messages) override;
  HRESULT ReplaceWithText(qiroGPMessageType type, std::int32_t code, const wchar_t* text, std::int32_t index,
                          IGPMessages* messages) override;
  HRESULT ReportByCode(qiroGPMessageType type, std::int32_t code) override;
  HRESULT ReportWithInsert(qiroGPMessageType type, std::int32_t code, const wchar_t* insert) override;
  HRESULT Chain(qiroGPMessageType type, std::int32_t code, const wchar_t* text) override;
  HRESULT ReportHResult(HRESULT code, IGPMessages* messages, IUnknown* context) override;

 private:
  HRESULT ReportText(qiroGPMessageType type, std::int32_t code, const String& text);
};

}  // namespace qiro
