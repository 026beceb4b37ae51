#include "src/raster/producedtable.h"

#include "platform/com/answer.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/os/files.h"
#include "platform/raster/analysisutil.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/toolbase/replacedoutputs.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

enum : std::int32_t { kNotCopied = 10026, kNotRenamed = 10233 };

ComPtr<IFeatureDataset> containerOf(IDataset* dataset) {
  ComPtr<IFeatureDataset> container;
  if (const auto features = query<IFeatureClass>(dataset)) features->get_FeatureDataset(container.out());
  return container;
}
String nameOf(IUnknown* dataset) {
  BString name;
  if (const auto named = query<IDataset>(dataset)) named->get_Name(name.out());
  return name.c_str();
}

}  // namespace

HRESULT GPRasterFuncBase::ProducedTable::locate() {
  if (!produced_ || !element_) return E_POINTER;
  BString output;
  String source;
  ComPtr<IName> name;
  ComPtr<IUnknown> place;
  ComPtr<IWorkspace> own;
  RETURN_IF_FAILED(tool_.GetOutDEWorkspaceInfo(element_.get(), &inDatabase_, output, name.out()));
  RETURN_IF_FAILED(GEOUTIL_GetDatasetFullPath(produced_.get(), source));
  RETURN_IF_FAILED(produced_->get_Workspace(own.out()));
  path_ = GPCatalogPath(source);
  output_ = GPCatalogPath(output.c_str());
  if (tool_.IsShapefileWorkspace(own.get()))
    path_.SetExtension(query<IFeatureClass>(produced_) ? L"shp" : L"dbf");

  if (!inDatabase_) {
    const String extension = output_.GetExtension(true);
    const bool isText = !isOneOf(extension, {L"", L".dbf", L".shp"});
    return GEOUTIL_OpenWorkspace(isText ? CLSID_TextFileWorkspaceFactory : CLSID_ShapefileWorkspaceFactory,
                                 output_.GetPath(), workspace_.out());
  }
  RETURN_IF_FAILED(tool_.m_utilities->GetObjectForPath(output_, place.out()));
  container_ = query<IFeatureDataset>(place);
  workspace_ = query<IWorkspace>(place);
  if (container_) query<IDataset>(container_)->get_Workspace(workspace_.out());
  return workspace_ ? S_OK : reportError(E_FAIL, L"There is no workspace for '" + output_.str() + L"'.");
}

bool GPRasterFuncBase::ProducedTable::isBesideOutput() const {
  ComPtr<IWorkspace> own;
  produced_->get_Workspace(own.out());
  return tool_.IsSameSourceWorkspace(own.get(), workspace_.get()) &&
         GEOUTIL_IsSameWorkspace(own.get(), workspace_.get()) &&
         nameOf(containerOf(produced_.get()).get()).CompareNoCase(nameOf(container_.get())) == 0;
}

HRESULT GPRasterFuncBase::ProducedTable::connect() {
  const bool isBeside = isBesideOutput();
  if (isBeside && path_.GetFile().CompareNoCase(output_.GetFile()) == 0) return describe(*produced_);
  return replace([&] { return isBeside ? rename() : move(); });
}

HRESULT GPRasterFuncBase::ProducedTable::replace(const std::function<HRESULT()>& put) {
  ReplacedOutputs replaced;
  const HRESULT hr = makeRoom();
  return replaced.finish(FAILED(hr) ? hr : put(), tool_.m_messages);
}

HRESULT GPRasterFuncBase::ProducedTable::makeRoom() {
  return GPFunctionBase::DeleteOutput(element_.get(),
                                      GPFunctionBase::GetOverwriteOutputs(tool_.m_envManager.get()),
                                      tool_.m_utilities.get(), tool_.m_messages);
}

HRESULT GPRasterFuncBase::ProducedTable::rename() {
  const String name = nameOf(produced_.get());
  if (FAILED(produced_->Rename(output_.GetFile())))
    return GSXErrorMgr::SetGpmMessageString2(GP_E_RASTER_OUTPUT, kNotRenamed, kOutputErrors, name, output_);
  return describe(*produced_);
}

HRESULT GPRasterFuncBase::ProducedTable::move() {
  ComPtr<IDataset> copy;
  const HRESULT hr = answer([&] {
    const auto table = query<ITable>(produced_);
    if (!table) throw Failure{E_INVALIDARG, L"It is no table."};
    copy = query<IDataset>(
        copyTable(*table, output_.GetFile().view(), *workspace_, {.dataset = container_.get()}));
  });
  if (FAILED(hr))
    return GSXErrorMgr::SetGpmMessageString2(GP_E_RASTER_OUTPUT, kNotCopied, kOutputErrors, path_, output_);
  const HRESULT described = describe(*copy);
  produced_->Delete();
  return described;
}

}  // namespace qiro
