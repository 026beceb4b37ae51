/*
 * An object that holds one GUID and takes it from a text, a bare GUID, a stream or XML. Whichever
 * form a text came in, get_Value answers the GUID in braces. makeUid and guidOf lead from a bare
 * GUID to such an object and back, so that callers need not know the class.
 */
#include "platform/com/classid.h"

#include "platform/objects/persistent.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {
namespace {

String textOfGuid(REFGUID guid) {
  // Two braces, 32 digits and 4 hyphens make 38 characters, and the closing zero is the 39th.
  wchar_t text[39];
  StringFromGUID2(guid, text, 39);
  return text;
}

class Uid final : public Object<IUID, IUidGuid, PersistentValue<Uid, CLSID_UID>, IXMLSerialize> {
 public:
  HRESULT put_Value(const VARIANT& value) override {
    const String text = Variant(value).text();
    GUID guid;
    // The opening brace decides: a text that has one is parsed as a GUID, any other is looked up
    // as a program name such as `qiro.Array`. On failure the old value stays.
    if (text.StartsWith(L"{") ? FAILED(CLSIDFromString(text, &guid)) : FAILED(CLSIDFromProgID(text, &guid))) {
      return CO_E_CLASSSTRING;
    }
    return SetGuid(guid, 0);
  }
  HRESULT get_Value(VARIANT* value) override { return Variant(textOfGuid(guid_)).copyTo(value); }
  HRESULT Compare(IUID* other, VARIANT_BOOL* equal) override {
    // A null `other` is no error but simply unequal.
    if (!equal) return E_POINTER;
    *equal = other && guidOf(other) == guid_ ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
  }
  HRESULT SetGuid(REFGUID guid, std::int32_t) override {
    guid_ = guid;
    setDirty();
    return S_OK;
  }
  HRESULT GetGuid(GUID* guid) override {
    if (!guid) return E_POINTER;
    *guid = guid_;
    return S_OK;
  }

  HRESULT Serialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    RETURN_IF_FAILED(data->SetTypeName(L"UID"));
    RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
    return data->AddText(L"CLSID", textOfGuid(guid_));
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    std::int32_t index = -1;
    // Compared with S_OK and not tested with FAILED, because S_FALSE would pass that test without
    // an index having been found.
    if (data->Find(L"CLSID", &index) != S_OK) return E_FAIL;
    BString text;
    RETURN_IF_FAILED(data->GetText(index, text.out()));
    GUID guid;
    RETURN_IF_FAILED(CLSIDFromString(text, &guid));
    return SetGuid(guid, 0);
  }

  HRESULT saveState(IStream* stream) { return KelStreamWrite(stream, guid_); }
  HRESULT loadState(IStream* stream) { return KelStreamRead(stream, &guid_); }
  bool hasSameState(const Uid& other) const { return guid_ == other.guid_; }

 private:
  GUID guid_;
};

const ClassRegistration registration = registerClass<Uid>(CLSID_UID, L"qiro.UID");
const XmlTypeRegistration xmlType(L"UID", CLSID_UID);

}  // namespace

ComPtr<IUID> makeUid(REFGUID guid) {
  // The new object already counts as changed, since SetGuid marks it so.
  const ComPtr<Uid> uid = make<Uid>();
  uid->SetGuid(guid, 0);
  return uid;
}

GUID guidOf(IUID* uid) {
  GUID guid;
  // Asks for the interface and not for the class, so that it works for another implementation of
  // IUID that offers IUidGuid too.
  if (const auto holder = query<IUidGuid>(uid)) holder->GetGuid(&guid);
  return guid;
}

}  // namespace qiro
