/*
 * Holds what describes a tool, its name, texts, help and metadata file, and answers the getters
 * from it. Two constructors fetch most of this from the tool's factory through
 * describeFromFactory; the third takes it as given. get_FullName and Validate create the factory
 * or the utilities anew at each call, so they depend on those classes being available then and not
 * only at construction.
 */
#include "qiro/toolbase/gpfunctionbase.h"

#include "platform/com/createinstance.h"
#include "platform/geodatabase/name.h"
#include "platform/geodatabase/workspace.h"

namespace qiro {

GPFunctionBase::GPFunctionBase(const wchar_t* name, REFGUID factory) : name_(name), factory_(factory) {
  describeFromFactory(nullptr);
}

GPFunctionBase::GPFunctionBase(const wchar_t* name, REFGUID factory, const wchar_t* alias)
    : name_(name), factory_(factory) {
  describeFromFactory(alias);
}

GPFunctionBase::GPFunctionBase(const wchar_t* name, REFGUID factory, const wchar_t* helpFile,
                               std::int32_t helpContext, const wchar_t* metadataFile,
                               std::int32_t displayName, HINSTANCE module)
    : name_(name),
      displayName_(displayName, module),
      factory_(factory),
      helpFile_(helpFile),
      helpContext_(helpContext),
      metadataFile_(metadataFile) {}

// Copies only the descriptive members; whatever discardEdits drops stays with the other object.
GPFunctionBase::GPFunctionBase(const GPFunctionBase& other)
    : name_(other.name_),
      displayName_(other.displayName_),
      factory_(other.factory_),
      helpFile_(other.helpFile_),
      helpContext_(other.helpContext_),
      metadataFile_(other.metadataFile_) {}

GPFunctionBase& GPFunctionBase::operator=(const GPFunctionBase& other) {
  // Without this test, assigning a tool to itself would throw its edits away.
  if (this == &other) return *this;
  discardEdits();
  name_ = other.name_;
  displayName_ = other.displayName_;
  factory_ = other.factory_;
  helpFile_ = other.helpFile_;
  helpContext_ = other.helpContext_;
  metadataFile_ = other.metadataFile_;
  return *this;
}

GPFunctionBase::~GPFunctionBase() { discardEdits(); }

// A null alias means the factory's own. An empty one counts as given, because the pointer is
// tested and not the text.
void GPFunctionBase::describeFromFactory(const wchar_t* alias) {
  const auto factory = create<IGPFunctionFactory>(factory_);
  ComPtr<IGPName> function;
  // Without a factory or a function name the tool is still constructed, just with its texts left
  // unset.
  if (!factory || FAILED(factory->GetFunctionName(name_, function.out())) || !function) return;
  BString ownAlias(alias);
  if (!alias) factory->get_Alias(ownAlias.out());
  // The name Clip with the alias analysis gives Clip_analysis.xml.
  metadataFile_ = BString(String::formatted(L"%s_%s.xml", name_.c_str(), ownAlias.c_str()));
  BString displayName;
  function->get_DisplayName(displayName.out());
  displayName_ = displayName.c_str();
  if (const auto help = query<IGPFunctionName>(function)) {
    help->get_HelpContext(&helpContext_);
    help->get_HelpFile(helpFile_.out());
  }
}

HRESULT GPFunctionBase::get_Name(BSTR* name) { return name_.copyTo(name); }
HRESULT GPFunctionBase::get_DisplayName(BSTR* name) { return answerText(displayName_.view(), name); }
HRESULT GPFunctionBase::get_HelpFile(BSTR* file) { return helpFile_.copyTo(file); }
HRESULT GPFunctionBase::get_MetadataFile(BSTR* file) { return metadataFile_.copyTo(file); }

HRESULT GPFunctionBase::get_HelpContext(std::int32_t* context) {
  if (!context) return E_POINTER;
  *context = helpContext_;
  return S_OK;
}

HRESULT GPFunctionBase::get_DialogCLSID(IUID** dialog) {
  // Success with a null dialog says that the tool names none of its own.
  if (!dialog) return E_POINTER;
  *dialog = nullptr;
  return S_OK;
}

HRESULT GPFunctionBase::GetRenderer(IGPParameter*, VARIANT* renderer) {
  if (!renderer) return E_POINTER;
  VariantInit(renderer);
  return S_OK;
}

HRESULT GPFunctionBase::get_FullName(IName** name) {
  if (!name) return E_POINTER;
  *name = nullptr;
  const auto factory = create<IGPFunctionFactory>(factory_);
  if (!factory) return E_FAIL;
  ComPtr<IGPName> function;
  RETURN_IF_FAILED(factory->GetFunctionName(name_, function.out()));
  // A factory may succeed and still hand out nothing; that is a failure here, so success comes
  // with a name. The reference from QueryInterface belongs to the caller.
  return function ? function->QueryInterface(IName::iid, reinterpret_cast<void**>(name)) : E_FAIL;
}

HRESULT GPFunctionBase::Validate(IArray* values, VARIANT_BOOL updateValues,
                                 IGPEnvironmentManager* environments, IGPMessages** messages) {
  // Only these two are required; environments goes on to the utilities untested.
  if (!messages || !values) return E_POINTER;
  ComPtr<IArray> parameters;
  // The tool's own parameter definitions, against which InternalValidate holds the values.
  get_ParameterInfo(parameters.out());
  ComPtr<IGPUtilities> utilities;
  RETURN_IF_FAILED(
      KelCreateInstance(CLSID_GPUtilities, nullptr, CLSCTX_SERVER, IGPUtilities::iid, utilities.outVoid()));
  return utilities->InternalValidate(parameters.get(), values, updateValues, VARIANT_TRUE, environments,
                                     messages);
}

}  // namespace qiro
