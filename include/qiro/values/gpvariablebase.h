// GPVariableBase: the base of model variables, which hold a value and may stand wherever a value does.
#pragma once

#include "platform/com/object.h"
#include "platform/com/stream.h"
#include "platform/gp/parameter.h"
#include "platform/text/string.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {

class GPVariableBase : public IGPVariable, public IPersistStream, public IXMLSerialize {
 public:
  using Interfaces = InterfaceList<IGPVariable, IPersistStream, IXMLSerialize>;

  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT get_Name(BSTR* name) override;
  HRESULT put_Name(const wchar_t* name) override;
  HRESULT get_Value(IGPValue** value) override;  // a copy; null when there is none or it has no copy
  HRESULT putref_Value(IGPValue* value) override;
  HRESULT get_DataType(IGPDataType** type) override;
  HRESULT putref_DataType(IGPDataType* type) override;
  HRESULT get_Derived(VARIANT_BOOL* derived) override;
  HRESULT put_Derived(VARIANT_BOOL derived) override;

  HRESULT IsDirty() override { return modified_ ? S_OK : S_FALSE; }
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, BOOL clearDirty) override;
  HRESULT GetSizeMax(ULARGE_INTEGER*) override { return S_OK; }
  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;

  // How many variables have changed their names so far: who finds them by name looks then how they are
  // called.
  static std::uint64_t countRenamed();

 protected:
  void SetModified(bool modified) { modified_ = modified; }

 private:
  void takeName(String name);

  bool modified_ = false;
  String name_;
  ComPtr<IGPValue> value_;
  ComPtr<IGPDataType> dataType_;
  VARIANT_BOOL derived_ = VARIANT_FALSE;
};

}  // namespace qiro
