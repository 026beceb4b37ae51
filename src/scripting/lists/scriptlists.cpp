// What a script lists: the data in its workspace, here or by way of the host, and the names of tools,
// settings and toolboxes.
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/text/errortext.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/scripting/lists/gpenumlist.h"
#include "src/scripting/pipe/work.h"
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
  const bool missing = !workspace.IsEmpty() && SUCCEEDED(Exists(&place, nullptr, &exists)) && !exists;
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
  const HRESULT hr =
      work<PipeOperation::listData>(wanted.path.c_str(), wanted.kind.c_str(), wanted.wildCard.c_str(),
                                    wanted.type.c_str(), Variant(wanted.scriptVersion), names);
  if (FAILED(hr))
    return explain(hr, L"'" + wanted.path.str() + L"' cannot be listed for '" + wanted.type.str() + L"'.");
  return query<IGpEnumList>(make<GpEnumList>(std::move(names))).copyTo(list);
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
