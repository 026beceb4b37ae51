/*
 * Pairs a data type for tables with a small name object that stands for it. The name carries four
 * texts and the class id of the type, can be kept in a stream or in XML, and creates the type when
 * it is opened; the type leads back to a name through get_FullName. They know each other by class
 * id only, so neither keeps the other alive. The type also makes table values from text and checks
 * them.
 */
#include "qiro/values/gpdatatabletypebase.h"

#include "platform/com/createinstance.h"
#include "platform/gp/messages.h"
#include "platform/gp/tables.h"
#include "src/values/xmlelements.h"

namespace qiro {
namespace {
constexpr short kSaveVersions[] = {-1, -1, -1, -1, 1, 1};
// Load refuses anything above this, so it has to keep up with the largest entry of kSaveVersions.
// A negative entry there makes Save succeed without writing.
constexpr short kNewest = 1;
constexpr CLSID kTypeFactory = "{E41CFD44-5741-4F2B-8ACE-1A49E146D329}"_guid;
}  // namespace

// Creates a type on each call and keeps no reference to it, so the caller is the one who holds it.
HRESULT GPDataTableTypeNameBase::Open(IUnknown** object) {
  if (!object) return E_POINTER;
  *object = nullptr;
  const auto type = create<IGPDataTableType>(typeClass_);
  return type ? type->QueryInterface(IUnknown::iid, reinterpret_cast<void**>(object)) : E_FAIL;
}

HRESULT GPDataTableTypeNameBase::get_Factory(IUnknown** factory) {
  return ComPtr<IUnknown>(create<IGPDataTypeFactory>(kTypeFactory)).copyTo(factory);
}

HRESULT GPDataTableTypeNameBase::GetClassID(CLSID* classId) {
  return classId ? (*classId = classId_, S_OK) : E_POINTER;
}

HRESULT GPDataTableTypeNameBase::Save(IStream* stream, BOOL clearDirty) {
  if (!stream) return E_POINTER;
  const short version =
      KelStreamGetSaveVersion(KelStreamGetDocumentVersion(stream), kSaveVersions, std::size(kSaveVersions));
  if (version < 0) return S_OK;
  if (FAILED(KelStreamWrite(stream, version))) return E_FAIL;
  // Load reads the same four texts in the same order with nothing between them to tell them apart,
  // so both lists must change together.
  for (const String* text : {&name_, &displayName_, &description_, &category_}) {
    if (FAILED(text->Write(stream))) return E_FAIL;
  }
  // The class id travels as an identifier object. Load treats a null one as a failure, as Open
  // would not know what to create.
  if (FAILED(SaveObject(makeUid(typeClass_).get(), stream, clearDirty))) return E_FAIL;
  if (clearDirty) dirty_ = false;
  return S_OK;
}

HRESULT GPDataTableTypeNameBase::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  short version = 0;
  RETURN_IF_FAILED(KelStreamRead(stream, &version));
  if (version < 0 || version > kNewest) return E_FAIL;
  for (String* text : {&name_, &displayName_, &description_, &category_}) {
    if (FAILED(text->Read(stream))) return E_FAIL;
  }
  ComPtr<IUID> uid;
  if (FAILED(LoadObject(uid, stream)) || !uid) return E_FAIL;
  typeClass_ = guidOf(uid.get());
  dirty_ = false;
  return S_OK;
}

HRESULT GPDataTableTypeNameBase::Serialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(data->SetTypeName(name_));
  RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
  RETURN_IF_FAILED(data->AddText(kXmlDataType, name_));
  RETURN_IF_FAILED(data->AddText(kXmlDisplayName, displayName_));
  RETURN_IF_FAILED(data->AddText(kXmlDescription, description_));
  RETURN_IF_FAILED(data->AddText(kXmlCategory, category_));
  return data->AddObject(kXmlClassId, makeUid(typeClass_).get());
}

HRESULT GPDataTableTypeNameBase::Deserialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(ReadXmlString(data, kXmlDataType, name_));
  RETURN_IF_FAILED(ReadXmlString(data, kXmlDisplayName, displayName_));
  RETURN_IF_FAILED(ReadXmlString(data, kXmlDescription, description_));
  RETURN_IF_FAILED(ReadXmlString(data, kXmlCategory, category_));
  // The text of an identifier object is the identifier.
  String classId;
  RETURN_IF_FAILED(ReadXmlString(data, kXmlClassId, classId));
  if (!classId.IsEmpty()) {
    const auto uid = makeUid(typeClass_);
    // The identifier object does the parsing: it starts with the present class id, takes the text
    // and gives back the result. A refused text ends the call before typeClass_ changes, and an
    // empty one never gets here.
    RETURN_IF_FAILED(uid->put_Value(Variant(classId)));
    typeClass_ = guidOf(uid.get());
  }
  // Load leaves the name clean, but content from XML is not in any stream yet, so it counts as
  // changed.
  dirty_ = true;
  return S_OK;
}

HRESULT GPDataTableTypeNameBase::IsSupportedAtVersion(qiroTellixVersion release, VARIANT_BOOL* supported) {
  return supported ? (*supported = release >= qiroTellixVersion93 ? VARIANT_TRUE : VARIANT_FALSE, S_OK)
                   : E_POINTER;
}
HRESULT GPDataTableTypeNameBase::ConvertToSupportedObject(qiroTellixVersion, IUnknown** object) {
  return object ? (*object = nullptr, S_OK) : E_POINTER;
}

HRESULT GPDataTableTypeBase::get_FullName(IName** name) {
  if (!name) return E_POINTER;
  *name = nullptr;
  const auto made = create<IGPDataTableTypeName>(nameClass_);
  return made ? made->QueryInterface(IName::iid, reinterpret_cast<void**>(name)) : E_FAIL;
}

// Makes the value without text first and sets the text only if there is some. The query for
// IGPDataTable covers both a failed creation and a value of the wrong kind. If the text is
// refused, value stays null and the message is dropped; only the code gets out.
HRESULT GPDataTableTypeBase::CreateValue(const wchar_t* text, IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  ComPtr<IGPValue> made;
  ComPtr<IGPMessage> message;
  GPDataType::CreateValue(nullptr, made.out());
  if (!query<IGPDataTable>(made)) return E_FAIL;
  if (text && *text) RETURN_IF_FAILED(made->SetAsText(text, message.out()));
  return made.copyTo(value);
}

HRESULT GPDataTableTypeBase::ValidateDataType(IGPDataType* type, IGPMessage** message) {
  if (!message) return E_POINTER;
  *message = nullptr;
  // The message tells the outcome; the answer only whether there was one.
  const HRESULT hr = GPDataType::ValidateDataType(type, message);
  return FAILED(hr) ? hr : S_OK;
}

// A table with at least one record passes, whatever its cells hold. A value that is no table
// leaves records at 0 and so fails the check. The verdict is in the message; the returned code
// fails only if unpacking or making the message failed.
HRESULT GPDataTableTypeBase::ValidateValue(IGPValue* value, IGPDomain*, IGPMessage** message) {
  if (!message) return E_POINTER;
  ComPtr<IGPValue> plain;
  RETURN_IF_FAILED(UnpackValue(value, plain.out()));
  std::int32_t records = 0;
  const auto table = query<IGPDataTable>(plain);
  if (table) table->get_RecordCount(&records);
  const HRESULT hr = MakeValueErrorMessage(records > 0, plain.get(), message);
  return FAILED(hr) ? hr : S_OK;
}

// Copies nothing: S_OK only tells that the source is a data type that AcceptsDataType takes.
HRESULT GPDataTableTypeBase::Assign(IClone* source) {
  if (!source) return E_POINTER;
  const auto type = query<IGPDataType>(source);
  return type && AcceptsDataType(type.get()) ? S_OK : E_INVALIDARG;
}

HRESULT GPDataTableTypeBase::IsEqual(IClone* other, VARIANT_BOOL* equal) {
  return other ? GPDataType::IsEqual(other, equal) : E_POINTER;
}

}  // namespace qiro
