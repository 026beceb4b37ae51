// What a script lists: the data in its workspace, here or by way of the host, and the names of tools,
// settings and toolboxes.
#include "platform/com/createinstance.h"
#include "platform/text/catalogpath.h"
#include "platform/text/errortext.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/scripting/lists/gpenumlist.h"
#include "src/scripting/values/parametervalues.h"

namespace qiro {
namespace {

constexpr std::int32_t kNoWorkspace = 638;

String textOf(VARIANT* argument, const wchar_t* missing) {
  String text;
  scripting::takeText(argument, text);
  return text.IsEmpty() ? String(missing) : text;
}

}  // namespace

HRESULT GpScriptBase::ListFeatureClasses(VARIANT* wildCard, VARIANT* type, VARIANT* dataset,
                                         IGpEnumList** list) {
  return listWorkspace(L"FEATURECLASS", wildCard, type, dataset, list);
}
HRESULT GpScriptBase::ListTables(VARIANT* wildCard, VARIANT* type, IGpEnumList** list) {
  return listWorkspace(L"TABLE", wildCard, type, nullptr, list);
}
HRESULT GpScriptBase::ListDatasets(VARIANT* wildCard, VARIANT* type, IGpEnumList** list) {
  return listWorkspace(L"DATASET", wildCard, type, nullptr, list);
}
HRESULT GpScriptBase::ListRasters(VARIANT* wildCard, VARIANT* type, IGpEnumList** list) {
  return listWorkspace(L"RASTER", wildCard, type, nullptr, list);
}
HRESULT GpScriptBase::ListWorkspaces(VARIANT* wildCard, VARIANT* type, IGpEnumList** list) {
  return listWorkspace(L"WORKSPACE", wildCard, type, nullptr, list);
}
HRESULT GpScriptBase::ListFiles(VARIANT* wildCard, IGpEnumList** list) {
  return listWorkspace(L"FILE", wildCard, nullptr, nullptr, list);
}

HRESULT GpScriptBase::listWorkspace(const wchar_t* kind, VARIANT* wildCard, VARIANT* type, VARIANT* dataset,
                                    IGpEnumList** list) {
  if (!list) return E_POINTER;
  *list = nullptr;
  const String workspace = GPFunctionBase::GetCurrentWorkspace(m_environmentManager.get());
  const String member = textOf(dataset, L"");
  Variant place(workspace);
  VARIANT_BOOL exists = VARIANT_FALSE;
  const bool missing = SUCCEEDED(Exists(&place, nullptr, &exists)) && !exists;
  if (missing || (workspace.IsEmpty() && member.IsEmpty())) {
    const auto service = query<IGPErrorService>(m_utilities);
    return service ? service->ReportByCode(qiroGPMessageTypeError, kNoWorkspace) : E_FAIL;
  }
  Listing wanted{.path = workspace,
                 .kind = kind,
                 .wildCard = textOf(wildCard, L"*"),
                 .type = textOf(type, L"all"),
                 .scriptVersion = m_scriptVersion};
  if (!member.IsEmpty()) {
    GPCatalogPath inside(workspace);
    inside.AppendFile(member);
    wanted.path = inside;
  }
  // The host knows no settings: it gets the whole path.
  BString whole;
  const auto data = query<IGPUtilitiesData>(m_utilities);
  if (data && SUCCEEDED(data->QualifyPath(wanted.path, whole.out()))) wanted.path = whole.c_str();

  StringArray names;
  RETURN_IF_FAILED(hasHost() ? listByHost(wanted, names) : listData(wanted, names));
  return query<IGpEnumList>(make<GpEnumList>(std::move(names))).copyTo(list);
}

// The names come one after the other; an empty one ends them.
HRESULT GpScriptBase::listByHost(const Listing& wanted, StringArray& names) {
  m_operations->clear();
  for (const String* const text : {&wanted.path, &wanted.kind, &wanted.wildCard, &wanted.type})
    RETURN_IF_FAILED(m_operations->add(text->c_str()));
  std::uint32_t status = 0;
  const HRESULT hr = askForStatus(PipeOperation::listData, status);
  if (status == 0) {
    RETURN_IF_FAILED(checkHost());
    return explain(hr, L"'" + wanted.path.str() + L"' cannot be listed for '" + wanted.type.str() + L"'.");
  }
  RETURN_IF_FAILED(m_operations->readBlob());
  for (;;) {
    BString name;
    RETURN_IF_FAILED(m_operations->take(name));
    if (name.IsEmpty()) return S_OK;
    names.Add(name.c_str());
  }
}

HRESULT GpScriptBase::listNames(HRESULT (IGeoProcessorImpl::*source)(const wchar_t*, BSTR*),
                                VARIANT* wildCard, IGpEnumList** list) {
  if (!list) return E_POINTER;
  *list = nullptr;
  if (!m_geoProcessor) return E_FAIL;
  const String pattern = textOf(wildCard, L"");
  BString names;
  RETURN_IF_FAILED(
      (m_geoProcessor.get()->*source)(pattern.IsEmpty() ? nullptr : pattern.c_str(), names.out()));
  return query<IGpEnumList>(make<GpEnumList>(String(names.c_str()))).copyTo(list);
}
HRESULT GpScriptBase::ListTools(VARIANT* wildCard, IGpEnumList** list) {
  return listNames(&IGeoProcessorImpl::ListTools, wildCard, list);
}
HRESULT GpScriptBase::ListEnvironments(VARIANT* wildCard, IGpEnumList** list) {
  return listNames(&IGeoProcessorImpl::ListEnvironments, wildCard, list);
}
HRESULT GpScriptBase::ListToolboxes(VARIANT* wildCard, IGpEnumList** list) {
  return listNames(&IGeoProcessorImpl::ListToolboxes, wildCard, list);
}

}  // namespace qiro
