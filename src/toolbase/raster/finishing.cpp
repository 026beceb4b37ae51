// What is done with a raster output once its cells are written: pyramids, metadata, statistics.
#include "platform/geodatabase/dataset.h"
#include "platform/gp/rastervalues.h"
#include "platform/raster/outputpyramids.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/toolbase/raster/rastersettings.h"
#include "src/toolbase/settings.h"

namespace qiro {
namespace {

struct StatisticsSetting {
  VARIANT_BOOL calculate = VARIANT_FALSE;
  std::int32_t skipX = 1, skipY = 1;
  BString ignored;

  bool isPlain() const { return skipX == 1 && skipY == 1 && ignored.IsEmpty(); }
};

StatisticsSetting statisticsSetting(IGPEnvironmentManager* environments) {
  StatisticsSetting found;
  const auto setting =
      query<IGPRasterStatisticsEnv>(filledSetting(environments, GPEnvConstants::c_statistics));
  if (!setting) return found;
  setting->get_Calculate(&found.calculate);
  setting->get_SkipX(&found.skipX);
  setting->get_SkipY(&found.skipY);
  setting->get_IgnoreValues(found.ignored.out());
  found.skipX = std::max(found.skipX, 1), found.skipY = std::max(found.skipY, 1);
  return found;
}

ComPtr<IGPRasterGDBEnvPyramid> pyramidSetting(IGPEnvironmentManager* environments) {
  return query<IGPRasterGDBEnvPyramid>(filledSetting(environments, GPEnvConstants::c_pyramid));
}

bool hasStatistics(IRasterDataset* dataset) {
  const auto bands = query<IRasterBandCollection>(dataset);
  ComPtr<IRasterBand> band;
  VARIANT_BOOL has = VARIANT_FALSE;
  return bands && SUCCEEDED(bands->Item(0, band.out())) && SUCCEEDED(band->HasStatistics(&has)) && has;
}

}  // namespace

bool GPFunctionBase::CanBuildRasterPyramid(IGPEnvironmentManager* environments) {
  const auto setting = pyramidSetting(environments);
  std::int32_t levels = 0;
  return setting && SUCCEEDED(setting->get_LevelCount(&levels)) && levels != 0;
}

HRESULT GPFunctionBase::BuildRasterPyramid(IRasterDataset* dataset, IGPEnvironmentManager* environments,
                                           ITrackCancel* cancel) {
  const auto setting = pyramidSetting(environments);
  if (!dataset || !setting) return S_OK;
  std::int32_t levels = 0, resampling = 0, compression = 0, quality = 0;
  VARIANT_BOOL skipFirst = VARIANT_FALSE;
  setting->get_LevelCount(&levels);
  setting->get_Resampling(&resampling);
  setting->get_Compression(&compression);
  setting->get_Quality(&quality);
  setting->get_SkipFirst(&skipFirst);
  buildOutputPyramids(
      dataset, {levels, raster::storedResampling(resampling), compression, quality, skipFirst}, cancel);
  return S_OK;
}

HRESULT GPFunctionBase::CopyRasterDatasetMetadata(IRasterDataset* source, IRasterDataset* target) {
  const auto from = query<IMetadataAccess>(source), to = query<IMetadataAccess>(target);
  BString document;
  if (from && to && SUCCEEDED(from->get_Metadata(document.out()))) {
    to->put_Metadata(document.c_str());
    to->Synchronize(1, 0);
  }
  return S_OK;
}

bool GPFunctionBase::CanCalculateRasterStatistics(IGPEnvironmentManager* environments) {
  return statisticsSetting(environments).calculate != VARIANT_FALSE;
}

HRESULT GPFunctionBase::CalculateRasterStatistics(IRasterDataset* dataset,
                                                  IGPEnvironmentManager* environments, ITrackCancel*) {
  if (!dataset) return E_INVALIDARG;
  const StatisticsSetting setting = statisticsSetting(environments);
  const bool known = hasStatistics(dataset);
  if (!setting.calculate) {
    if (const auto edit = query<IRasterDatasetEdit>(dataset); edit && known) edit->DeleteStatistics();
    return S_OK;
  }
  if (known && setting.isPlain()) return S_OK;
  const Variant ignored =
      setting.ignored.IsEmpty() ? Variant() : ParseIgnoreValueList(setting.ignored.c_str());
  if (const auto statistics = query<IRasterStatisticsCompute>(dataset))
    statistics->Compute(setting.skipX, setting.skipY, ignored, nullptr);
  return S_OK;
}

}  // namespace qiro
