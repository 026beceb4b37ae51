// Tool parameters in streams and documents. What a stream holds depends on its version; older
// readers get the version that they know.
#include "platform/com/array.h"
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "qiro/values/gpparameterbase.h"
#include "src/values/datatypestorage.h"
#include "src/values/xmlelements.h"

namespace qiro {
namespace {

// By document release. Version 6 added "managed", 7 the schema, 8 the symbology layer.
constexpr short kSaveVersions[] = {5, 5, 6, 7, 7, 7, 7, 7, 8};
// Load refuses versions above this one. It has to rise together with the last entry of
// kSaveVersions, or Load would reject what Save writes.
constexpr short kNewest = 8;

}  // namespace

// Picks the layout from the stream's document version and turns any write failure into E_FAIL. The
// flag is cleared only after all the fields are out, so a parameter whose save failed still counts
// as modified.
HRESULT GPParameterBase::Save(IStream* stream, BOOL clearDirty) {
  if (!stream) return E_POINTER;
  const short version =
      KelStreamGetSaveVersion(KelStreamGetDocumentVersion(stream), kSaveVersions, std::size(kSaveVersions));
  if (FAILED(saveFields(stream, version, clearDirty))) return E_FAIL;
  if (clearDirty) modified_ = false;
  return S_OK;
}

// The order and width of these writes are the stream format, and loadFields has to read them in
// the same order. The version goes first because Load needs it to choose what to read. A new field
// belongs at the end, behind a test for a new version in both methods.
HRESULT GPParameterBase::saveFields(IStream* stream, short version, BOOL clearDirty) {
  RETURN_IF_FAILED(KelStreamWrite(stream, version));
  RETURN_IF_FAILED(WriteString(stream, name_));
  RETURN_IF_FAILED(WriteString(stream, displayName_));
  RETURN_IF_FAILED(KelStreamWrite(stream, direction_));
  RETURN_IF_FAILED(SaveDataTypeName(dataType_.get(), stream, clearDirty));
  RETURN_IF_FAILED(KelStreamWrite(stream, type_));
  // The count goes ahead of the names so that the reader knows where the list ends. The cast fixes
  // it at 32 bits, whatever the width of size_t.
  RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::int32_t>(dependencies_.size())));
  for (const String& dependency : dependencies_) RETURN_IF_FAILED(WriteString(stream, dependency));
  RETURN_IF_FAILED(SaveObject(domain_.get(), stream, clearDirty));
  RETURN_IF_FAILED(KelStreamWrite(stream, enabled_));
  RETURN_IF_FAILED(SaveObject(value_.get(), stream, clearDirty));
  // The GUID is written as it is, null or not, without the UID object that the XML form uses.
  RETURN_IF_FAILED(KelStreamWrite(stream, control_));
  RETURN_IF_FAILED(WriteString(stream, environment_));
  RETURN_IF_FAILED(KelStreamWrite(stream, displayOrder_));
  // Writes the field and not the answer of get_Altered, so a true flag that managed_ hides
  // survives a save and a load.
  RETURN_IF_FAILED(KelStreamWrite(stream, altered_));
  RETURN_IF_FAILED(KelStreamWrite(stream, validated_));
  RETURN_IF_FAILED(WriteString(stream, category_));
  RETURN_IF_FAILED(SaveObject(choices_.get(), stream, clearDirty));
  // The tests start at 6 because 5 is the lowest entry in kSaveVersions. At version 6 the stream
  // ends with managed_, at 7 with the schema, at 8 with the symbology layer.
  if (version >= 6) RETURN_IF_FAILED(KelStreamWrite(stream, managed_));
  if (version >= 7) RETURN_IF_FAILED(SaveObject(schema_.get(), stream, clearDirty));
  if (version >= 8) RETURN_IF_FAILED(WriteString(stream, symbologyLayer_));
  return S_OK;
}

// Consumes the version and leaves the rest to loadFields. A version above kNewest is refused
// before a field is touched, since its layout is unknown here.
HRESULT GPParameterBase::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  short version = 0;
  if (FAILED(KelStreamRead(stream, &version)) || version > kNewest) return E_FAIL;
  if (FAILED(loadFields(stream, version))) return E_FAIL;
  // Has to follow loadFields, where AddDependency raises the flag for each name it keeps.
  modified_ = false;
  return S_OK;
}

HRESULT GPParameterBase::loadFields(IStream* stream, short version) {
  RETURN_IF_FAILED(ReadString(stream, name_));
  RETURN_IF_FAILED(ReadString(stream, displayName_));
  RETURN_IF_FAILED(KelStreamRead(stream, &direction_));
  RETURN_IF_FAILED(LoadDataTypeName(dataType_, stream));
  RETURN_IF_FAILED(KelStreamRead(stream, &type_));
  std::int32_t count = 0;
  RETURN_IF_FAILED(KelStreamRead(stream, &count));
  // saveFields writes the size of a list, so a negative count means that the stream does not hold
  // what is expected here.
  if (count < 0) return E_FAIL;
  // AddDependency appends, so the names from before the load have to go first.
  dependencies_.clear();
  for (std::int32_t i = 0; i < count; ++i) {
    String dependency;
    RETURN_IF_FAILED(ReadString(stream, dependency));
    AddDependency(dependency);
  }
  RETURN_IF_FAILED(LoadObject(domain_, stream));
  RETURN_IF_FAILED(KelStreamRead(stream, &enabled_));
  RETURN_IF_FAILED(LoadObject(value_, stream));
  // Runs once both the type and the value have been read, as it works on the two together.
  CompleteTypeAndValue(dataType_, value_);
  if (!value_) dataType_->CreateValue(nullptr, value_.out());
  RETURN_IF_FAILED(KelStreamRead(stream, &control_));
  RETURN_IF_FAILED(ReadString(stream, environment_));
  // Older streams lack these fields, so they get defaults before the version tests; otherwise a
  // parameter that was in use before would keep its old values. A version 3 stream then fills
  // displayOrder_ and altered_, while validated_ and managed_ stay false, the schema null and the
  // symbology layer empty.
  displayOrder_ = -1;
  altered_ = validated_ = managed_ = VARIANT_FALSE;
  schema_.reset();
  symbologyLayer_.Empty();
  if (version >= 2) RETURN_IF_FAILED(KelStreamRead(stream, &displayOrder_));
  if (version >= 3) RETURN_IF_FAILED(KelStreamRead(stream, &altered_));
  if (version >= 4) RETURN_IF_FAILED(KelStreamRead(stream, &validated_));
  // Version 5 brought two fields at once, and their order matters: the category text comes before
  // the choice list.
  if (version >= 5) {
    RETURN_IF_FAILED(ReadString(stream, category_));
    RETURN_IF_FAILED(LoadObject(choices_, stream));
  }
  if (version >= 6) RETURN_IF_FAILED(KelStreamRead(stream, &managed_));
  if (version >= 7) RETURN_IF_FAILED(LoadObject(schema_, stream));
  if (version >= 8) RETURN_IF_FAILED(ReadString(stream, symbologyLayer_));
  return S_OK;
}

// Writes named elements without a version number. Category, dependencies and symbology layer are
// left out when empty, and Enabled when it is true. The validated flag is not written at all.
HRESULT GPParameterBase::Serialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(data->SetTypeName(L"GPParameter"));
  RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
  RETURN_IF_FAILED(data->AddText(kXmlName, name_));
  RETURN_IF_FAILED(data->AddText(kXmlDisplayName, displayName_));
  if (!category_.IsEmpty()) RETURN_IF_FAILED(data->AddText(kXmlCategory, category_));
  RETURN_IF_FAILED(data->AddInteger(L"Direction", direction_));
  RETURN_IF_FAILED(data->AddInteger(L"ParamType", type_));
  if (!enabled_) RETURN_IF_FAILED(data->AddBoolean(L"Enabled", VARIANT_FALSE));
  RETURN_IF_FAILED(AddXmlDataTypeName(data, dataType_.get()));
  RETURN_IF_FAILED(AddXmlObject(data, L"GPDomain", domain_.get()));
  RETURN_IF_FAILED(AddXmlObject(data, kXmlValue, value_.get()));
  RETURN_IF_FAILED(SerializeParamDependencies(data));
  // The element is written even when no control class is set; it then carries CLSID_NULL, where
  // get_ControlCLSID would answer null.
  RETURN_IF_FAILED(data->AddObject(L"ControlCLSID", makeUid(control_).get()));
  RETURN_IF_FAILED(data->AddText(L"DefaultEnvironmentName", environment_));
  RETURN_IF_FAILED(data->AddInteger(L"DisplayOrder", displayOrder_));
  RETURN_IF_FAILED(data->AddBoolean(L"Altered", altered_));
  RETURN_IF_FAILED(AddXmlObject(data, L"GPChoiceList", choices_.get()));
  RETURN_IF_FAILED(data->AddBoolean(L"Managed", managed_));
  RETURN_IF_FAILED(AddXmlObject(data, L"GPSchema", schema_.get()));
  return symbologyLayer_.IsEmpty() ? S_OK : data->AddText(L"SymbologyLayer", symbologyLayer_);
}

// Reads the elements in the order in which Serialize writes them. It ends by raising modified_,
// unlike Load, which clears it: content that came from a document has not been saved to a stream
// yet.
HRESULT GPParameterBase::Deserialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(ReadXmlString(data, kXmlName, name_));
  RETURN_IF_FAILED(ReadXmlString(data, kXmlDisplayName, displayName_));
  RETURN_IF_FAILED(ReadXmlString(data, kXmlCategory, category_));
  // The reader fills a 32-bit integer, so both enumerations pass through this variable. It starts
  // from the current direction, which therefore stays as it is if the reader writes nothing.
  std::int32_t number = direction_;
  RETURN_IF_FAILED(ReadXmlInteger(data, L"Direction", &number));
  direction_ = static_cast<qiroGPParameterDirection>(number);
  // Set again from type_, so that the direction just read cannot end up as the parameter type.
  number = type_;
  RETURN_IF_FAILED(ReadXmlInteger(data, L"ParamType", &number));
  type_ = static_cast<qiroGPParameterType>(number);
  RETURN_IF_FAILED(ReadXmlBoolean(data, L"Enabled", &enabled_));
  RETURN_IF_FAILED(ReadXmlDataTypeName(data, dataType_));
  RETURN_IF_FAILED(ReadXmlObject(data, L"GPDomain", L"GPDomain", domain_));
  RETURN_IF_FAILED(ReadXmlObject(data, kXmlValue, L"GPValue", value_));
  RETURN_IF_FAILED(DeserializeParamDependencies(data));
  ComPtr<IUID> control;
  RETURN_IF_FAILED(ReadXmlObject(data, L"ControlCLSID", L"UID", control));
  // The UID object serves only to carry the class id; the GUID is what stays.
  control_ = guidOf(control.get());
  RETURN_IF_FAILED(ReadXmlString(data, L"DefaultEnvironmentName", environment_));
  RETURN_IF_FAILED(ReadXmlInteger(data, L"DisplayOrder", &displayOrder_));
  if (FAILED(ReadXmlBoolean(data, L"Altered", &altered_))) return E_FAIL;
  RETURN_IF_FAILED(ReadXmlObject(data, L"GPChoiceList", L"GPChoiceList", choices_));
  if (FAILED(ReadXmlBoolean(data, L"Managed", &managed_))) return E_FAIL;
  if (FAILED(ReadXmlObject(data, L"GPSchema", L"GPSchema", schema_))) return E_FAIL;
  RETURN_IF_FAILED(ReadXmlString(data, L"SymbologyLayer", symbologyLayer_));
  modified_ = true;
  return S_OK;
}

// Puts the names into a string array object and writes that as one element. An empty list writes
// no element, which the reader below takes as no dependencies.
HRESULT GPParameterBase::SerializeParamDependencies(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  if (dependencies_.empty()) return S_OK;
  const auto names = create<IStringArray>(CLSID_StrArray);
  if (!names) return E_FAIL;
  for (const String& dependency : dependencies_) RETURN_IF_FAILED(names->Add(dependency));
  return data->AddObject(L"ParamDependencies", names.get());
}

HRESULT GPParameterBase::DeserializeParamDependencies(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  // Comes before the reading, so that a document without the element leaves no names from earlier
  // content.
  EmptyParamDependencies();
  ComPtr<IStringArray> names;
  std::int32_t count = 0;
  RETURN_IF_FAILED(ReadXmlObject(data, L"ParamDependencies", L"ArrayOfString", names));
  // No array means that the element was absent, which is a valid empty list and not an error.
  if (!names) return S_OK;
  RETURN_IF_FAILED(names->get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    BString name;
    RETURN_IF_FAILED(names->get_Element(i, name.out()));
    // Goes through AddDependency, so empty names in the document are skipped and the list can end
    // up shorter than count.
    AddDependency(name);
  }
  return S_OK;
}

}  // namespace qiro
