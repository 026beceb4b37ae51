// What a raster tool is called, and its parameters as its records describe them.
#include "qiro/raster/gprasterfuncbase.h"

#include "platform/com/createinstance.h"
#include "qiro/raster/statusevents.h"

namespace qiro {

// Creates the three helpers up front, because methods such as IsOutputStack or narrowFields use
// them unchecked. If one is unavailable the constructor throws the bare HRESULT E_FAIL, so a catch
// has to expect that type.
GPRasterFuncBase::GPRasterFuncBase()
    : m_rasterHelper(create<IRasterSupport>(CLSID_RasterSupport)),
      m_utilities(create<IGPUtilities>(CLSID_GPUtilities)),
      m_dataHelper(create<IDatasetAccess>(CLSID_DatasetAccess)) {
  if (!m_rasterHelper || !m_utilities || !m_dataHelper) throw E_FAIL;
}
GPRasterFuncBase::GPRasterFuncBase(const GPRasterFuncBase&) = default;
GPRasterFuncBase& GPRasterFuncBase::operator=(const GPRasterFuncBase&) = default;
GPRasterFuncBase::~GPRasterFuncBase() = default;

// Lets go of the objects that the records hold, but keeps the records and their count.
void GPRasterFuncBase::ClearGPRasterFuncBase() {
  m_statusBroadcaster.reset();
  for (std::int32_t i = 0; i < m_paramCount; ++i) {
    ParamRecord& record = m_paramRecords[i];
    record.dataType.reset(), record.defaultValue.reset(), record.domain.reset();
  }
  // The list holds plain pointers, so the extras must be deleted before RemoveAll forgets them.
  for (OutputParamExtra* const extra : m_outputExtras) delete extra;
  m_outputExtras.RemoveAll();
  m_toolArray.RemoveAll();
}

// Has to succeed before the names and help can be answered: they come from m_functionName, which
// is set here, and fail with E_FAIL without it.
HRESULT GPRasterFuncBase::Create(const BString& name, REFGUID factoryClass, std::int32_t value,
                                 const wchar_t* givenAlias) {
  m_toolWord = value;
  const auto factory = create<IGPFunctionFactory>(factoryClass);
  if (!factory) return E_FAIL;
  RETURN_IF_FAILED(factory->GetFunctionName(name, m_functionName.out()));
  if (!m_functionName) return E_FAIL;
  BString alias(givenAlias);
  if (alias.IsEmpty()) factory->get_Alias(alias.out());
  // With the name "Slope" and the alias "sa" this gives Slope_sa.xml. A given alias goes before
  // the factory's own.
  m_metadataFile = String::formatted(L"%s_%s.xml", name, alias);
  return S_OK;
}

HRESULT GPRasterFuncBase::get_Name(BSTR* name) {
  return m_functionName ? m_functionName->get_Name(name) : E_FAIL;
}
HRESULT GPRasterFuncBase::get_DisplayName(BSTR* name) {
  return m_functionName ? m_functionName->get_DisplayName(name) : E_FAIL;
}
// Succeeds with null, so callers must test the pointer and not just the result.
HRESULT GPRasterFuncBase::get_DialogCLSID(IUID** dialog) {
  return dialog ? (*dialog = nullptr, S_OK) : E_POINTER;
}
HRESULT GPRasterFuncBase::get_FullName(IName** name) { return query<IName>(m_functionName).copyTo(name); }
HRESULT GPRasterFuncBase::get_HelpFile(BSTR* file) {
  const auto help = query<IGPFunctionName>(m_functionName);
  return help ? help->get_HelpFile(file) : E_FAIL;
}
HRESULT GPRasterFuncBase::get_HelpContext(std::int32_t* context) {
  const auto help = query<IGPFunctionName>(m_functionName);
  return help ? help->get_HelpContext(context) : E_FAIL;
}
HRESULT GPRasterFuncBase::get_MetadataFile(BSTR* file) { return answerText(m_metadataFile.view(), file); }

// Builds one parameter for each record, in the same order. Other methods rely on this, as they use
// one index for both the records and the values. The list is handed out only when complete; on a
// failure the caller holds null.
HRESULT GPRasterFuncBase::get_ParameterInfo(IArray** parameters) {
  if (!parameters) return E_POINTER;
  *parameters = nullptr;
  const auto list = create<IArray>(CLSID_Array);
  if (!list) return E_FAIL;
  for (std::int32_t i = 0; i < m_paramCount; ++i) {
    const auto parameter = create<IGPParameterEdit>(CLSID_GPParameter);
    if (!parameter) return E_FAIL;
    RETURN_IF_FAILED(InitParamFromRecord(parameter.get(), &m_paramRecords[i]));
    RETURN_IF_FAILED(list->Add(parameter.get()));
  }
  return list.copyTo(parameters);
}

// True only if a current context exists and really opens. Open must answer S_OK itself; another
// success code counts as no.
bool GPRasterFuncBase::IsInServer() {
  const auto server = create<IServerEnvironment>(CLSID_ServerEnvironment);
  ComPtr<IName> context;
  ComPtr<IUnknown> opened;
  return server && SUCCEEDED(server->get_CurrentContext(context.out())) && context &&
         context->Open(opened.out()) == S_OK;
}

}  // namespace qiro
