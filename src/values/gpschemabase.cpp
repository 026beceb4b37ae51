/*
 * Carries two flags that steer how a tool's output is described, and works out output values from
 * input values. The flags are copied, compared and kept in streams like those of other values.
 * GenerateDefaultOutputPath proposes a new output value, and UpdateDerivedOutputFromInput
 * refreshes a derived one; both need the utilities object made in the constructor and finish by
 * packing the value into the output parameter. CloneTable stands apart and copies one data element
 * onto another.
 */
#include "qiro/values/gpschemabase.h"

#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/messages.h"
#include "platform/gp/utilities.h"

namespace qiro {
namespace {

// The entries are all 1, so there is one layout to write and read. A second one would need a new
// number here, a higher kNewest and a version test in Load.
constexpr short kSaveVersions[] = {1, 1, 1, 1};
constexpr short kNewest = 1;

// Types of outputs that keep their own type when the input's lacks the same mark: data does not become a layer.
constexpr IID kTypeMarks[] = {"{C7D6C9E2-278E-4F86-A349-F80BAAC7A733}"_guid,
                              "{5B5C7610-A953-11D5-9321-0080C71A3226}"_guid, IDETableType::iid,
                              IDEGeoDatasetType::iid};

// The interface id is known only at run time, hence the direct QueryInterface. The reference it
// returns is released on leaving, and a null object offers nothing.
bool offers(IUnknown* object, REFIID id) {
  ComPtr<IUnknown> answer;
  return object && SUCCEEDED(object->QueryInterface(id, answer.outVoid()));
}

// The fallback decides when there is no message or it cannot be asked. GenerateDefaultOutputPath
// passes true, so silence is consent there; sharedType passes false, so silence is refusal.
bool passed(const ComPtr<IGPMessage>& message, bool otherwise) {
  VARIANT_BOOL informational = VARIANT_FALSE;
  return message && SUCCEEDED(message->IsInformational(&informational)) ? informational != VARIANT_FALSE
                                                                        : otherwise;
}

// The input's type when an output of `type` can be of it; null otherwise.
ComPtr<IGPDataType> sharedType(IGPDataType* type, IGPValue* input) {
  ComPtr<IGPDataType> inputType;
  ComPtr<IGPMessage> message;
  if (!type || FAILED(input->get_DataType(inputType.out())) || !inputType) return nullptr;
  // The question is put to the input's type: does it accept the output's type? Only the message
  // counts, not the returned code.
  inputType->ValidateDataType(type, message.out());
  if (!passed(message, false)) return nullptr;
  for (const IID& mark : kTypeMarks) {
    // The test runs one way. An output type that offers IDETableType while the input type does not
    // keeps its own type; a mark that only the input type has does not matter.
    if (offers(type, mark) && !offers(inputType.get(), mark)) return nullptr;
  }
  return inputType;
}

}  // namespace

// A constructor cannot return an HRESULT, so a failed creation leaves utilities_ null and the
// methods that need it check for that.
GPSchemaBase::GPSchemaBase() : utilities_(create<IGPUtilities>(CLSID_GPUtilities)) {}
GPSchemaBase::GPSchemaBase(const GPSchemaBase&) = default;
GPSchemaBase& GPSchemaBase::operator=(const GPSchemaBase&) = default;
GPSchemaBase::~GPSchemaBase() = default;

HRESULT GPSchemaBase::get_CloneDependency(VARIANT_BOOL* clone) {
  return clone ? (*clone = cloneDependency_, S_OK) : E_POINTER;
}
HRESULT GPSchemaBase::put_CloneDependency(VARIANT_BOOL clone) { return cloneDependency_ = clone, S_OK; }
HRESULT GPSchemaBase::get_GenerateOutputCatalogPath(VARIANT_BOOL* generate) {
  return generate ? (*generate = generatePath_, S_OK) : E_POINTER;
}
HRESULT GPSchemaBase::put_GenerateOutputCatalogPath(VARIANT_BOOL generate) {
  return generatePath_ = generate, S_OK;
}

// Copies the two flags. No test for self-assignment is needed, as each flag would only be written
// back to itself.
HRESULT GPSchemaBase::Assign(IClone* source) {
  if (!source) return E_POINTER;
  const auto schema = query<IGPSchema>(source);
  if (!schema) return E_INVALIDARG;
  schema->get_CloneDependency(&cloneDependency_);
  schema->get_GenerateOutputCatalogPath(&generatePath_);
  modified_ = true;
  return S_OK;
}

// Something that is not a schema is unequal, with S_OK; only null arguments are errors.
HRESULT GPSchemaBase::IsEqual(IClone* other, VARIANT_BOOL* equal) {
  if (!other || !equal) return E_POINTER;
  *equal = VARIANT_FALSE;
  VARIANT_BOOL clone = VARIANT_FALSE, generate = VARIANT_FALSE;
  const auto schema = query<IGPSchema>(other);
  if (!schema) return S_OK;
  schema->get_CloneDependency(&clone);
  schema->get_GenerateOutputCatalogPath(&generate);
  if (clone == cloneDependency_ && generate == generatePath_) *equal = VARIANT_TRUE;
  return S_OK;
}

HRESULT GPSchemaBase::Save(IStream* stream, BOOL clearDirty) {
  if (!stream) return E_POINTER;
  const short version =
      KelStreamGetSaveVersion(KelStreamGetDocumentVersion(stream), kSaveVersions, std::size(kSaveVersions));
  if (FAILED(KelStreamWrite(stream, version)) || FAILED(KelStreamWrite(stream, cloneDependency_)) ||
      FAILED(KelStreamWrite(stream, generatePath_))) {
    return E_FAIL;
  }
  if (clearDirty) modified_ = false;
  return S_OK;
}

// The version is tested before the flags are read, so a stream from a newer layout leaves both
// flags as they were.
HRESULT GPSchemaBase::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  short version = 0;
  if (FAILED(KelStreamRead(stream, &version)) || version > kNewest ||
      FAILED(KelStreamRead(stream, &cloneDependency_)) || FAILED(KelStreamRead(stream, &generatePath_))) {
    return E_FAIL;
  }
  modified_ = false;
  return S_OK;
}

// Writes only the type name and namespace. The flags do not travel in XML, and Deserialize leaves
// them unchanged.
HRESULT GPSchemaBase::Serialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(data->SetTypeName(L"GPSchema"));
  return data->SetTypeNamespace(c_xml_ns_qiro);
}
HRESULT GPSchemaBase::Deserialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  modified_ = true;
  return S_OK;
}

// Relies on the enumeration rising with each release. For releases below qiroTellixVersion92 the
// answer is false, and ConvertToSupportedObject has only null to offer.
HRESULT GPSchemaBase::IsSupportedAtVersion(qiroTellixVersion release, VARIANT_BOOL* supported) {
  if (!supported) return E_POINTER;
  *supported = release >= qiroTellixVersion92 ? VARIANT_TRUE : VARIANT_FALSE;
  return S_OK;
}
HRESULT GPSchemaBase::ConvertToSupportedObject(qiroTellixVersion, IUnknown** object) {
  return object ? (*object = nullptr, S_OK) : E_POINTER;
}

// Lets the utilities propose a value for the output, based on the environments, the input and a
// type that may be taken from the input. Returns S_FALSE, with the output untouched, when nothing
// is proposed.
HRESULT GPSchemaBase::GenerateDefaultOutputPath(const wchar_t* toolName, IGPEnvironmentManager* environments,
                                                IGPParameter* output, IGPValue* input,
                                                const String& extension, std::int32_t flags) {
  if (!environments || !output) return E_POINTER;
  if (!utilities_) return E_FAIL;
  qiroGPParameterType kind = qiroGPParameterTypeRequired;
  // Optional outputs get no default, since an empty one is a valid choice. If the kind cannot be
  // read, the output is treated as required.
  if (SUCCEEDED(output->get_ParameterType(&kind)) && kind == qiroGPParameterTypeOptional) return S_OK;

  const auto working = create<IGPParameter>(CLSID_GPParameter);
  if (!working) return E_FAIL;
  // The data type may be exchanged below, so that happens on a copy and the caller's parameter
  // keeps its own type.
  RETURN_IF_FAILED(query<IClone>(working)->Assign(query<IClone>(output).get()));
  ComPtr<IGPDataType> type;
  ComPtr<IGPMessage> message;
  output->get_DataType(type.out());
  if (type && input) type->ValidateValue(input, nullptr, message.out());
  // The input's type is considered only if the output's type raises no objection to the value and
  // the value is not a pathless one.
  if (input && passed(message, true) && !query<IGPPathlessValue>(input)) {
    if (const auto shared = sharedType(type.get(), input))
      query<IGPParameterEdit>(working)->putref_DataType(shared.get());
  }

  // Three cases: an empty extension becomes a null pointer, a single space becomes an empty
  // string, and other text goes through as it is.
  const wchar_t* const wanted = extension.IsEmpty() ? nullptr : extension == L" " ? L"" : extension.c_str();
  ComPtr<IGPValue> value;
  utilities_->GenerateDefaultOutputValue(environments, toolName, working.get(), input, wanted, flags,
                                         value.out());
  if (!value) return S_FALSE;
  if (const auto claimed = query<IGPClaimedOutputs>(environments)) {
    BString path;
    value->GetAsText(path.out());
    claimed->Claim(path);
  }
  // The value goes into the caller's parameter; the working copy served only for the proposal.
  return utilities_->PackValue(value.get(), output);
}

// Starts from the value that the output holds and replaces it with the input where possible. A
// pathless input is used as the same object, a cloneable one as a copy. For other inputs the
// output's own value is packed again.
HRESULT GPSchemaBase::UpdateDerivedOutputFromInput(IGPParameter* output, IGPValue* input) {
  if (!output || !input) return E_POINTER;
  if (!utilities_) return E_FAIL;
  ComPtr<IGPValue> held, value;
  output->get_Value(held.out());
  RETURN_IF_FAILED(utilities_->UnpackValue(held.get(), value.out()));
  if (query<IGPPathlessValue>(input)) {
    value = input;
  } else if (const auto source = query<IClone>(input)) {
    ComPtr<IClone> copy;
    RETURN_IF_FAILED(source->Clone(copy.out()));
    // Becomes null if the clone is not a value, and the method then answers S_FALSE without
    // touching the output.
    value = query<IGPValue>(copy);
  }
  return value ? utilities_->PackValue(value.get(), output) : S_FALSE;
}

// The target takes over the source's content but keeps its own name object and gets the given
// catalog path.
HRESULT GPSchemaBase::CloneTable(IDataElement* target, IDataElement* source, const wchar_t* catalogPath) {
  if (!target || !source) return E_POINTER;
  ComPtr<IName> ownName;
  const auto named = query<IDataElementName>(target);
  // Has to be read before Assign, which may overwrite it with the source's.
  if (named) named->get_NameObject(ownName.out());
  const auto copy = query<IClone>(target), original = query<IClone>(source);
  if (!copy || !original) return E_NOINTERFACE;
  RETURN_IF_FAILED(copy->Assign(original.get()));
  RETURN_IF_FAILED(target->put_CatalogPath(catalogPath));
  // Put back after Assign and the new path. A non-null ownName can only have come from named, so
  // named needs no test of its own here.
  if (ownName) named->putref_NameObject(ownName.get());
  return S_OK;
}

}  // namespace qiro
