// The name of a tool: what lists of tools show before any tool is made.
#include "platform/com/createinstance.h"
#include "platform/geodatabase/name.h"
#include "platform/gp/function.h"
#include "platform/objects/persistent.h"

namespace qiro {
namespace {

class FunctionName final
    : public Object<IGPName, IGPFunctionName, IName, PersistentValue<FunctionName, CLSID_GPFunctionName>> {
 public:
  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT put_Name(const wchar_t* name) override { return name_ = name, setDirty(), S_OK; }
  HRESULT get_DisplayName(BSTR* name) override { return answerText(displayName_.view(), name); }
  HRESULT put_DisplayName(const wchar_t* name) override { return displayName_ = name, setDirty(), S_OK; }
  HRESULT get_Description(BSTR* text) override { return answerText(description_.view(), text); }
  HRESULT put_Description(const wchar_t* text) override { return description_ = text, setDirty(), S_OK; }
  HRESULT get_Category(BSTR* category) override { return answerText(category_.view(), category); }
  HRESULT put_Category(const wchar_t* category) override { return category_ = category, setDirty(), S_OK; }
  HRESULT get_Factory(IUnknown** factory) override {
    if (!factory_) factory_ = create<IUnknown>(factoryClass_);
    return factory_.copyTo(factory);
  }
  HRESULT putref_Factory(IUnknown* factory) override {
    factory_ = factory;
    factoryClass_ = CLSID_NULL;
    setDirty();
    const auto tools = query<IGPFunctionFactory>(factory);
    return tools ? tools->get_CLSID(&factoryClass_) : S_OK;
  }

  HRESULT get_HelpContext(std::int32_t* context) override {
    return context ? (*context = helpContext_, S_OK) : E_POINTER;
  }
  HRESULT put_HelpContext(std::int32_t context) override { return helpContext_ = context, setDirty(), S_OK; }
  HRESULT get_HelpFile(BSTR* file) override { return answerText(helpFile_.view(), file); }
  HRESULT put_HelpFile(const wchar_t* file) override { return helpFile_ = file, setDirty(), S_OK; }

  HRESULT put_NameString(const wchar_t* text) override { return put_Name(text); }
  HRESULT get_NameString(BSTR* text) override { return get_Name(text); }
  HRESULT Open(IUnknown** object) override {
    if (!object) return E_POINTER;
    *object = nullptr;
    ComPtr<IUnknown> factory;
    ComPtr<IGPFunction> function;
    RETURN_IF_FAILED(get_Factory(factory.out()));
    const auto tools = query<IGPFunctionFactory>(factory);
    if (!tools) return REGDB_E_CLASSNOTREG;
    RETURN_IF_FAILED(tools->GetFunction(name_, function.out()));
    return function ? function.copyTo(object) : E_FAIL;
  }

  HRESULT saveState(IStream* stream) {
    for (const String* text : texts()) RETURN_IF_FAILED(WriteString(stream, *text));
    RETURN_IF_FAILED(KelStreamWrite(stream, helpContext_));
    return KelStreamWrite(stream, factoryClass_);
  }
  HRESULT loadState(IStream* stream) {
    for (String* text : texts()) RETURN_IF_FAILED(ReadString(stream, *text));
    RETURN_IF_FAILED(KelStreamRead(stream, &helpContext_));
    return KelStreamRead(stream, &factoryClass_);
  }
  bool hasSameState(const FunctionName& other) const {
    return name_ == other.name_ && factoryClass_ == other.factoryClass_;
  }

 private:
  std::array<String*, 5> texts() { return {&name_, &displayName_, &description_, &category_, &helpFile_}; }

  String name_, displayName_, description_, category_, helpFile_;
  std::int32_t helpContext_ = 0;
  CLSID factoryClass_;
  ComPtr<IUnknown> factory_;
};

const ClassRegistration registration =
    registerClass<FunctionName>(CLSID_GPFunctionName, L"qiro.GPFunctionName");

}  // namespace
}  // namespace qiro
