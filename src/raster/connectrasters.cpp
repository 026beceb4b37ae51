// What an operator has computed becomes the raster that the output names. Its cells are computed while they
// are saved, and looked at for the statistics on their way.
#include "platform/com/createinstance.h"
#include "platform/raster/analysisutil.h"
#include "platform/raster/rasterstatus.h"
#include "platform/raster/rasterworkspace.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/raster/values.h"
#include "src/toolbase/placeofvalue.h"

namespace qiro {

using namespace rastertools;

namespace {

constexpr GUID kErrorSource = "{B857257D-FA9C-11D3-9F65-00C04F8ED1D7}"_guid;
constexpr std::int32_t kNotSaved = 10240;

// Where the output goes, as its path tells it.
struct Target {
  ComPtr<IWorkspace> workspace;
  BString name, format;

  // Items of a raster catalog are called by both names, the catalog's and theirs.
  bool isInCatalog() const { return String(name.c_str()).Find(L'\\') >= 0; }
};

// Statistics are gathered while a raster is saved, when the environment asks for all cells to count.
class StatisticsOfSave {
 public:
  explicit StatisticsOfSave(IRasterAnalysisEnvironment* environment) {
    VARIANT_BOOL wanted = VARIANT_FALSE;
    std::int32_t skipX = 1, skipY = 1;
    BString ignored;
    if (environment) environment->GetStatistics(&wanted, &skipX, &skipY, ignored.out());
    gathers_ = wanted && skipX <= 1 && skipY <= 1 && ignored.IsEmpty();
    if (!settings_) return;
    settings_->get_AutomaticStatistics(&automatic_);
    settings_->get_TrustsStatistics(&trusts_);
    settings_->put_AutomaticStatistics(gathers_ ? 1 : 0);
    settings_->put_TrustsStatistics(toVariantBool(gathers_));
  }
  ~StatisticsOfSave() {
    if (!settings_) return;
    settings_->put_AutomaticStatistics(automatic_);
    settings_->put_TrustsStatistics(trusts_);
  }
  StatisticsOfSave(const StatisticsOfSave&) = delete;
  StatisticsOfSave& operator=(const StatisticsOfSave&) = delete;

 private:
  ComPtr<IRasterSettings> settings_ = create<IRasterSettings>(CLSID_RasterSettings);
  bool gathers_ = false;
  std::int32_t automatic_ = 0;
  VARIANT_BOOL trusts_ = VARIANT_FALSE;
};

// An item of a raster catalog is called by its row.
bool isCatalogItem(IDataset* dataset) {
  VARIANT_BOOL hasOwnName = VARIANT_TRUE;
  return dataset && SUCCEEDED(dataset->CanRename(&hasOwnName)) && !hasOwnName;
}

bool isTemporary(IRasterDataset* dataset) {
  VARIANT_BOOL temporary = VARIANT_FALSE;
  const auto state = query<ITemporaryDataset>(dataset);
  return state && SUCCEEDED(state->IsTemporary(&temporary)) && temporary;
}

// Numbers with fractions are stored as they are; whole ones as the settings ask.
HRESULT saveAs(IRaster* raster, const Target& target, IRasterAnalysisEnvironment* settings,
               ComPtr<IDataset>& saved) {
  if (const auto database = query<IRasterWorkspaceEx>(target.workspace))
    return GEOUTIL_SaveGeoDatabaseRaster(raster, database.get(), target.name, target.format, settings,
                                         saved.out());
  const auto storage = create<IRasterStorageDef>(CLSID_RasterStorageDef);
  const auto saver = query<IRasterSaveAs>(raster);
  VARIANT_BOOL integer = VARIANT_FALSE;
  std::int32_t kind = 0, quality = 0;
  ComPtr<IRasterDataset> dataset;
  if (!saver) return E_FAIL;
  GEOUTIL_IsIntegerRasterData(raster, &integer, nullptr);
  if (settings && integer) settings->GetCompression(&kind, &quality);
  if (storage)
    storage->put_PyramidLevel(0), storage->put_CompressionType(GEOUTIL_ConvertCompressionType(kind));
  RETURN_IF_FAILED(
      saver->SaveAs(target.name, target.workspace.get(), target.format, storage.get(), dataset.out()));
  return saved = query<IDataset>(dataset), S_OK;
}

}  // namespace

HRESULT GPRasterFuncBase::saveAsOutput(IRaster* raster, IDERasterDataset* output) {
  Target target;
  ComPtr<IDataset> saved;
  const auto element = query<IDataElement>(output);
  RETURN_IF_FAILED(GetRasterFileInfo(query<IDEGeoDataset>(output).get(), target.name, target.format,
                                     target.workspace.out()));
  if (target.format == L"GRID" && GEOUTIL_GetBandCount(raster) > 1) target.format = L"GRID Stack 7.x";
  const StatisticsOfSave statistics(m_outputEnvironment.get());
  const HRESULT hr = target.isInCatalog() ? saveAsItem(raster, element.get())
                                          : saveAs(raster, target, m_analysisEnvironment.get(), saved);
  if (hr == E_ABORT) return hr;
  if (FAILED(hr)) {
    const String path = pathOf(element.get());
    return GSXErrorMgr::SetGpmMessageString2(GP_E_RASTER_OUTPUT, kNotSaved, kErrorSource, path,
                                             target.format);
  }
  return finishOutput(saved.get(), output);
}

HRESULT GPRasterFuncBase::finishOutput(IDataset* saved, IDERasterDataset* output) {
  GEOUTIL_ComputeStats(query<IRasterDatasetEdit>(saved).get(), VARIANT_FALSE, m_outputEnvironment.get());
  if (const auto data = query<IGPUtilitiesData>(m_utilities))
    data->AnnounceOutput(query<IGPValue>(output).get());
  return S_OK;
}

HRESULT GPRasterFuncBase::ConnectOutRDSToDERDS(IRasterDataset* produced, IDERasterDataset* output) {
  if (!produced || !output) return E_POINTER;
  const auto dataset = ComPtr<IRasterDataset>::attach(produced);
  const auto stored = query<IDataset>(dataset);
  Target target;
  if (GEOUTIL_GetBandCount(produced) < 1) return E_FAIL;
  RETURN_IF_FAILED(GetRasterFileInfo(query<IDEGeoDataset>(output).get(), target.name, target.format,
                                     target.workspace.out()));
  // A row of a catalog has a file of its own, which is no raster of the geodatabase. What lies elsewhere, be it
  // beside the output, may be an input that the operator hands back: its cells are copied.
  const bool isInPlace =
      !isTemporary(produced) && !target.isInCatalog() && !isCatalogItem(stored.get()) &&
      Place::of(stored.get()) == placeOfElement(*query<IDataElement>(output), *m_utilities);
  if (isInPlace) return finishOutput(stored.get(), output);
  ComPtr<IRaster> raster;
  RETURN_IF_FAILED(dataset->CreateFullRaster(raster.out()));
  return raster ? saveAsOutput(raster.get(), output) : E_FAIL;
}

HRESULT GPRasterFuncBase::ConnectOutRasterToDERasterDataset(IGeoDataset* produced, IDERasterDataset* output) {
  const auto raster = ComPtr<IGeoDataset>::attach(produced);
  if (!raster || !output) return E_POINTER;
  if (auto dataset = storedRaster(produced)) return ConnectOutRDSToDERDS(dataset.detach(), output);
  return ConnectOutMultiRasterToDERasterDataset(ComPtr<IGeoDataset>(raster).detach(), output);
}

HRESULT GPRasterFuncBase::ConnectOutMultiRasterToDERasterDataset(IGeoDataset* produced,
                                                                 IDERasterDataset* output) {
  const auto raster = ComPtr<IGeoDataset>::attach(produced);
  if (!raster || !output) return E_POINTER;
  if (GEOUTIL_GetBandCount(produced) < 1) return E_FAIL;
  if (const auto cells = query<IRaster>(raster)) return saveAsOutput(cells.get(), output);
  ComPtr<IRaster> cells;
  if (const auto dataset = query<IRasterDataset>(raster))
    RETURN_IF_FAILED(dataset->CreateFullRaster(cells.out()));
  return cells ? saveAsOutput(cells.get(), output) : E_FAIL;
}

HRESULT GPRasterFuncBase::ConnectOutRasterToDERasterDataset2(IGeoDataset* raster, IDERasterDataset* output) {
  return ConnectOutRasterToDERasterDataset(raster, output);
}

HRESULT GPRasterFuncBase::RefreshParent(BString) { return S_OK; }

}  // namespace qiro
