/*
 * Keeps a variable's name, value, data type and derived flag, and carries them through a binary
 * stream and through XML. Names from a caller, a stream or XML pass through takeName, which feeds
 * one rename count for all variables. The setters mark the variable as modified; a complete Load
 * clears the mark, and so does Save when asked to. Save and Load must keep the same order:
 * version, name, derived flag, value, data type name.
 */
#include "qiro/values/gpvariablebase.h"

#include <atomic>

#include "platform/com/clone.h"
#include "src/values/datatypestorage.h"
#include "src/values/xmlelements.h"

namespace qiro {
namespace {
constexpr short kStreamVersion = 1;
std::atomic<std::uint64_t> renamed = 0;
}  // namespace

std::uint64_t GPVariableBase::countRenamed() { return renamed; }
void GPVariableBase::takeName(String name) {
  // Must be compared before the move below replaces the old name. A first name is no renaming: ""
  // to "a" leaves the count alone, as does "a" to "a", while "a" to "b" or to "" adds one.
  const bool isRenamed = !name_.IsEmpty() && name != name_;
  name_ = std::move(name);
  if (isRenamed) ++renamed;
}

HRESULT GPVariableBase::get_Name(BSTR* name) { return answerText(name_.view(), name); }
HRESULT GPVariableBase::put_Name(const wchar_t* name) { return takeName(name), SetModified(true), S_OK; }
// Variables are shared, also where one stands in another.
HRESULT GPVariableBase::get_Value(IGPValue** value) {
  // Other values go out as a clone, so that a caller who changes the answer does not change
  // value_.
  return (query<IGPVariable>(value_) ? value_ : cloneOf(value_)).copyTo(value);
}
HRESULT GPVariableBase::putref_Value(IGPValue* value) { return value_ = value, SetModified(true), S_OK; }
HRESULT GPVariableBase::get_DataType(IGPDataType** type) { return dataType_.copyTo(type); }
HRESULT GPVariableBase::putref_DataType(IGPDataType* type) {
  return dataType_ = type, SetModified(true), S_OK;
}
HRESULT GPVariableBase::get_Derived(VARIANT_BOOL* derived) {
  return derived ? (*derived = derived_, S_OK) : E_POINTER;
}
HRESULT GPVariableBase::put_Derived(VARIANT_BOOL derived) {
  return derived_ = derived, SetModified(true), S_OK;
}

HRESULT GPVariableBase::Save(IStream* stream, BOOL clearDirty) {
  if (!stream) return E_POINTER;
  const bool written = SUCCEEDED(KelStreamWrite(stream, kStreamVersion)) && SUCCEEDED(name_.Write(stream)) &&
                       SUCCEEDED(KelStreamWrite(stream, derived_)) &&
                       SUCCEEDED(SaveObject(value_.get(), stream, clearDirty)) &&
                       SUCCEEDED(SaveDataTypeName(dataType_.get(), stream, clearDirty));
  if (!written) return E_FAIL;
  if (clearDirty) modified_ = false;
  return S_OK;
}

HRESULT GPVariableBase::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  short version = 0;
  String name;
  // Versions 0 and 1 are read alike; a newer stream is refused before any member changes.
  if (FAILED(KelStreamRead(stream, &version)) || version < 0 || version > kStreamVersion) return E_FAIL;
  const bool read = SUCCEEDED(name.Read(stream)) && SUCCEEDED(KelStreamRead(stream, &derived_)) &&
                    SUCCEEDED(LoadObject(value_, stream)) && SUCCEEDED(LoadDataTypeName(dataType_, stream));
  if (!read) return E_FAIL;
  // The name waits in a local until all parts are read, so a stream that breaks off neither
  // changes it nor counts as a renaming.
  takeName(std::move(name));
  CompleteTypeAndValue(dataType_, value_);
  modified_ = false;
  return S_OK;
}

HRESULT GPVariableBase::Serialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(data->SetTypeName(L"GPVariable"));
  RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
  // The derived flag has always travelled under this name.
  RETURN_IF_FAILED(data->AddBoolean(kXmlErrorCode, derived_));
  RETURN_IF_FAILED(data->AddText(kXmlName, name_));
  RETURN_IF_FAILED(AddXmlObject(data, kXmlValue, value_.get()));
  return AddXmlDataTypeName(data, dataType_.get());
}

HRESULT GPVariableBase::Deserialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  String name;
  // S_FALSE for a missing element passes as success here, and derived_ then keeps what it was. A
  // missing name comes out as empty text instead.
  RETURN_IF_FAILED(ReadXmlBoolean(data, kXmlErrorCode, &derived_));
  RETURN_IF_FAILED(ReadXmlString(data, kXmlName, name));
  takeName(std::move(name));
  if (FAILED(ReadXmlObject(data, kXmlValue, L"GPValue", value_))) return E_FAIL;
  return FAILED(ReadXmlDataTypeName(data, dataType_)) ? E_FAIL : S_OK;
}

}  // namespace qiro
