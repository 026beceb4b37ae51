// The metadata of a toolbox that is a file lies beside it, as that of other files does: "Towns.tbx.xml".
#pragma once

#include "platform/com/answer.h"
#include "platform/geodatabase/metadata.h"
#include "platform/text/bstring.h"

namespace qiro {

class ToolboxMetadata : public DocumentedObject {
 public:
  HRESULT get_Metadata(BSTR* xml) override {
    return answer([&] { return answerText(metadataBeside(toolboxFile()), xml); });
  }
  HRESULT put_Metadata(const wchar_t* xml) override {
    return answer([&] { putMetadataBeside(toolboxFile(), xml); });
  }
  HRESULT Synchronize(std::int32_t, std::int32_t) override { return S_OK; }  // the toolbox describes itself

 private:
  virtual std::wstring_view toolboxFile() const = 0;
};

}  // namespace qiro
