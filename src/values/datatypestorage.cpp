#include "src/values/datatypestorage.h"

#include "platform/com/createinstance.h"
#include "platform/geodatabase/name.h"
#include "src/values/xmlelements.h"

namespace qiro {
namespace {

// The type as a release knows it; null when it knows none.
HRESULT supportedType(IGPDataType* type, qiroTellixVersion version, ComPtr<IGPDataType>& result) {
  result = type;
  VARIANT_BOOL supported = VARIANT_TRUE;
  if (const auto support = query<IDocumentVersionSupport>(type)) {
    RETURN_IF_FAILED(support->IsSupportedAtVersion(version, &supported));
    if (supported) return S_OK;
    ComPtr<IUnknown> converted;
    RETURN_IF_FAILED(support->ConvertToSupportedObject(version, converted.out()));
    result = query<IGPDataType>(converted);
  } else if (const auto generic = query<IGenericDocumentVersion>(type)) {
    RETURN_IF_FAILED(generic->IsSupportedAtVersion(version, &supported));
    if (supported) return S_OK;
    Variant converted;
    RETURN_IF_FAILED(generic->ConvertToSupportedObject(version, converted.out()));
    result = query<IGPDataType>(converted.object());
  }
  return S_OK;
}

ComPtr<IGPDataType> openedType(const ComPtr<IName>& name) {
  ComPtr<IUnknown> type;
  if (name) name->Open(type.out());
  return query<IGPDataType>(type);
}

}  // namespace

HRESULT SaveDataTypeName(IGPDataType* type, IStream* stream, BOOL clearDirty) {
  ComPtr<IGPDataType> stored;
  ComPtr<IName> name;
  if (type) RETURN_IF_FAILED(supportedType(type, KelStreamGetDocumentVersion(stream), stored));
  if (stored) RETURN_IF_FAILED(stored->get_FullName(name.out()));
  return SaveObject(name.get(), stream, clearDirty);
}

HRESULT LoadDataTypeName(ComPtr<IGPDataType>& type, IStream* stream) {
  ComPtr<IName> name;
  RETURN_IF_FAILED(LoadObject(name, stream));
  type = openedType(name);
  return S_OK;
}

void CompleteTypeAndValue(ComPtr<IGPDataType>& type, ComPtr<IGPValue>& value) {
  if (type) return;
  if (value) value->get_DataType(type.out());
  if (!type) type = create<IGPDataType>(CLSID_GPDefaultDataType);
  if (type && !value) type->CreateValue(nullptr, value.out());
}

HRESULT AddXmlDataTypeName(IXMLSerializeData* data, IGPDataType* type) {
  ComPtr<IName> name;
  if (type) RETURN_IF_FAILED(type->get_FullName(name.out()));
  return AddXmlObject(data, kXmlDataTypeName, name.get());
}

HRESULT ReadXmlDataTypeName(IXMLSerializeData* data, ComPtr<IGPDataType>& type) {
  ComPtr<IName> name;
  const HRESULT hr = ReadXmlObject(data, kXmlDataTypeName, L"GPDataTypeName", name);
  if (SUCCEEDED(hr)) type = openedType(name);
  return hr;
}

}  // namespace qiro
