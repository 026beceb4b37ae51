// Mosaics, and rasters without an attribute table, for tools that cannot work on them: the first band takes
// their place, or a new raster in the output workspace, which goes when the tool ends.
#include "platform/carto/layerkinds.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/fields.h"
#include "platform/gp/layerobjects.h"
#include "platform/raster/analysisutil.h"
#include "platform/raster/rasterdataset.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "qiro/support/rasterconstants.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;
using namespace GPGSXFuncCons;

namespace {

bool isMosaic(IUnknown* value) { return query<IMosaicDatasetElement>(value) || query<IGPMosaicLayer>(value); }

// A mosaic that was derived from others can be read like a raster.
bool isDerived(IUnknown* value) {
  auto definition = query<IMosaicDefinition>(value);
  ComPtr<IDataElement> element;
  VARIANT_BOOL derived = VARIANT_FALSE;
  if (const auto layer = query<IGPLayer>(value); layer && !definition) {
    layer->get_DataElement(element.out());
    definition = query<IMosaicDefinition>(element);
  }
  return definition && SUCCEEDED(definition->get_IsDerived(&derived)) && derived;
}

bool worksByZones(const String& tool) {
  return isOneOf(tool, {c_ZonalHistogram, c_TabulateArea, c_ZonalGeometry, c_ZonalGeometryAsTable});
}
bool needsTable(const String& tool) {
  return isOneOf(tool, {c_ZonalHistogram,
                        c_TabulateArea,
                        c_Lookup,
                        c_EucAllocation,
                        c_CostAllocation,
                        c_PathAllocation,
                        c_BoundaryClean,
                        c_Expand,
                        c_Shrink,
                        c_MajorityFilter,
                        c_Nibble,
                        c_RegionGroup,
                        c_Thin,
                        c_Basin,
                        c_Sink,
                        c_StreamLink,
                        c_StreamOrder,
                        c_StreamToFeature,
                        c_Watershed,
                        c_ZonalStatistics,
                        c_ZStatsTable,
                        c_ZonalGeometry,
                        c_ZonalGeometryAsTable});
}

bool hasTable(IGeoDataset* dataset) {
  ComPtr<IRasterBand> band;
  ComPtr<ITable> table;
  const auto bands = query<IRasterBandCollection>(dataset);
  return bands && SUCCEEDED(bands->Item(0, band.out())) && SUCCEEDED(band->get_AttributeTable(table.out())) &&
         table;
}

// A layer may show more bands than the one that has the table.
bool showsSeveralBands(const ComPtr<ILayer>& layer) {
  const auto shown = query<IRasterLayer>(layer);
  ComPtr<IRaster> raster;
  return shown && SUCCEEDED(shown->get_Raster(raster.out())) &&
         GEOUTIL_GetBandCount(query<IGeoDataset>(raster).get()) > 1;
}

}  // namespace

bool GPRasterFuncBase::NeedConvertMosaic(std::int32_t index) {
  ComPtr<IUnknown> value;
  if (GetParamValueUnknown(index, value.out()) != S_OK) return false;
  const String tool = toolName();
  if (isMosaic(value.get())) return worksByZones(tool) || (!isDerived(value.get()) && needsTable(tool));
  VARIANT_BOOL isRaster = VARIANT_FALSE;
  if (!needsTable(tool) || FAILED(m_rasterHelper->IsRaster(value.get(), &isRaster)) || !isRaster)
    return false;
  ComPtr<IGeoDataset> opened;
  const auto shown = query<IGPValue>(query<IGPLayer>(value));
  const auto layer = shown ? layerMeantBy<ILayer>(shown.get()) : nullptr;
  return worksByZones(tool) || showsSeveralBands(layer) ||
         (SUCCEEDED(m_rasterHelper->OpenGeoDataset(value.get(), opened.out())) && !hasTable(opened.get()));
}

HRESULT GPRasterFuncBase::ConvertMosaic(IGeoDataset* mosaic, IGPEnvironmentManager* environments,
                                        bool materialize, IGeoDataset** result) {
  if (!result) return E_POINTER;
  *result = nullptr;
  if (!mosaic || !environments) return E_POINTER;
  if (!materialize) {
    const auto band = GEOUTIL_GetNthBandAsGDS(mosaic, 0, true);
    return (band ? band : ComPtr<IGeoDataset>(mosaic)).copyTo(result);
  }
  ComPtr<IWorkspace> workspace;
  ComPtr<IName> name;
  ComPtr<IDataset> saved;
  if (!m_analysisEnvironment) return E_FAIL;
  RETURN_IF_FAILED(m_analysisEnvironment->get_OutWorkspace(workspace.out()));
  const bool isStack = GEOUTIL_GetBandCount(mosaic) > 1;
  const String path =
      GEOUTIL_CreateTempName(GEOUTIL_GetWorkspacePathName(workspace.get(), false), L"g_g", isStack ? 9 : 13);
  RETURN_IF_FAILED(m_utilities->MakeRasterDatasetName(path, name.out()));
  RETURN_IF_FAILED(m_rasterHelper->SaveDataset(mosaic, name.get(), environments, saved.out()));
  m_convertedInputs.emplace_back(saved);
  return m_rasterHelper->OpenGeoDataset(saved.get(), result);  // its cells, as of any other input
}

void GPRasterFuncBase::deleteConvertedInputs() {
  for (const auto& dataset : std::exchange(m_convertedInputs, {})) dataset->Delete();
}

HRESULT GPRasterFuncBase::CreateOutputEnvManager(IGPEnvironmentManager** environments, IGeoDataset* first,
                                                 IGeoDataset* second, IGeoDataset* third) {
  if (!environments) return E_POINTER;
  *environments = nullptr;
  const auto datasets = create<IArray>(CLSID_Array);
  if (!datasets) return E_FAIL;
  for (IGeoDataset* const dataset : {first, second, third}) {
    if (dataset) RETURN_IF_FAILED(datasets->Add(dataset));
  }
  return m_rasterHelper->MakeOutputEnvironments(m_envManager.get(), datasets.get(), environments);
}

HRESULT GPRasterFuncBase::GetGeoDatasetMSC(std::int32_t index, IGPEnvironmentManager* environments,
                                           IGeoDataset** dataset) {
  return GetGeoDatasetAndField2MSC(index, -1, environments, dataset);
}
HRESULT GPRasterFuncBase::GetGeoDatasetAndFieldMSC(std::int32_t index, IGPEnvironmentManager* environments,
                                                   IGeoDataset** dataset) {
  return GetGeoDatasetAndField2MSC(index, index + 1, environments, dataset);
}

HRESULT GPRasterFuncBase::GetGeoDatasetAndField2MSC(std::int32_t index, std::int32_t fieldIndex,
                                                    IGPEnvironmentManager* environments,
                                                    IGeoDataset** dataset) {
  if (!dataset) return E_POINTER;
  ComPtr<IUnknown> value, chosen;
  ComPtr<IGeoDataset> opened;
  BString field;
  *dataset = nullptr;
  if (GetParamValueUnknown(index, value.out()) != S_OK) return S_FALSE;
  GetParamValueUnknown(fieldIndex, chosen.out());
  if (const auto named = query<IField>(chosen)) named->get_Name(field.out());
  const bool converts = NeedConvertMosaic(index);
  RETURN_IF_FAILED(
      m_rasterHelper->OpenSelectedData(value.get(), converts ? nullptr : field.get(), nullptr, opened.out()));
  if (converts) {
    ComPtr<IGeoDataset> converted;
    const auto original = opened;  // has the table
    const bool materialize = query<IMosaicDatasetElement>(value) != nullptr;
    RETURN_IF_FAILED(ConvertMosaic(opened.get(), environments, materialize, converted.out()));
    opened = converted;
    if (!field.IsEmpty() && !query<IFieldRaster>(opened)) {
      const auto values = create<IFieldRaster>(CLSID_FieldRaster);
      if (!values) return E_FAIL;
      RETURN_IF_FAILED(values->Create(environments, materialize ? opened.get() : original.get(), field));
      opened = query<IGeoDataset>(values);
    }
  }
  PutLayerAndLabelName(index, value.get(), opened.get());
  return opened.copyTo(dataset);
}

}  // namespace qiro
