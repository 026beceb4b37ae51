// Lists of rasters, bands and numbers as one raster.
#include "platform/com/createinstance.h"
#include "platform/geometry/geometry.h"
#include "platform/raster/analysisutil.h"
#include "platform/raster/combinedraster.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

// Where all of them have cells; null when none has a place.
ComPtr<IEnvelope> commonExtent(IArray* extents) {
  ComPtr<IEnvelope> common;
  for (const auto& extent : elementsOf<IEnvelope>(extents)) {
    if (!GEOUTIL_IsValidExtent(extent.get())) continue;
    if (common) {
      GEOUTIL_IntersectExtents(common.get(), extent.get());
    } else {
      common = cloneOf(extent);
    }
  }
  return common;
}

bool hasNoBands(IGPValue* member) {
  std::int32_t count = 0;
  const auto dataset = query<IDERasterDataset>(member);
  return dataset && SUCCEEDED(dataset->get_BandCount(&count)) && count <= 0;
}

}  // namespace

HRESULT GPRasterFuncBase::GetMultiRaster(std::int32_t index, IGeoDataset** raster) {
  if (!raster) return E_POINTER;
  const auto list = typedValue<IGPMultiValue>(index);
  ComPtr<IGPLayer> layer;
  BString badItem;
  *raster = nullptr;
  HRESULT hr = GetGPMultiRaster(list.get(), raster, layer.out(), m_outputEnvironment.get(), badItem.out());
  if (hr == S_FALSE && !badItem.IsEmpty()) hr = E_FAIL;
  if (FAILED(hr)) {
    ReportInvalidParameter(recordAt(index), query<IGPValue>(list).get(), m_messages);
  } else {
    PutLayerAndLabelName(index, layer.get(), *raster);
  }
  return hr;
}

// Adds the bands of one member, and the place that they lie in. What is no raster, band or number adds
// nothing.
HRESULT GPRasterFuncBase::appendMember(IRasterBandCollection* bands, IGPValue* member, IArray* extents) {
  const auto constant = constantOf(member);
  const auto layer = layerOf(member);
  const bool isRaster = query<IGPRasterLayer>(layer) || query<IGPMosaicLayer>(layer) ||
                        query<IDERasterDataset>(member) || query<IDERasterBand>(member);
  if (!constant && !isRaster && !query<IConstantValue>(member)) return S_OK;
  ComPtr<IGeoDataset> opened;
  ComPtr<IEnvelope> extent;
  IUnknown* const data = constant ? static_cast<IUnknown*>(constant.get()) : member;
  RETURN_IF_FAILED(m_rasterHelper->OpenGeoDataset(data, opened.out()));
  const auto added = query<IRasterBandCollection>(opened);
  if (!added) return E_FAIL;
  if (isRaster && extents && SUCCEEDED(opened->get_Extent(extent.out())))
    RETURN_IF_FAILED(extents->Add(extent.get()));
  return bands->AppendBands(added.get());
}

HRESULT GPRasterFuncBase::GetGPMultiRaster(IGPMultiValue* list, IGeoDataset** raster, IGPLayer** layer,
                                           IRasterAnalysisEnvironment* environment, BSTR* badItem) {
  if (!raster) return E_POINTER;
  *raster = nullptr;
  if (layer) *layer = nullptr;
  if (badItem) *badItem = nullptr;
  if (!isFilled(query<IGPValue>(list).get())) return S_FALSE;
  const auto bands = create<IRasterBandCollection>(CLSID_CombinedRaster);
  const auto extents = create<IArray>(CLSID_Array);
  std::int32_t count = 0, found = 0, expected = 0;
  if (!bands || !extents) return E_FAIL;
  RETURN_IF_FAILED(list->get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPValue> member;
    RETURN_IF_FAILED(UnpackMultiElement(list, i, member.out()));
    if (!isFilled(member.get())) continue;
    if (hasNoBands(member.get())) {
      if (badItem) answerText(textOf(member.get()).view(), badItem);
      return S_FALSE;
    }
    if (const auto shown = layerOf(member.get()); shown && layer) {
      if (*layer) (*layer)->Release();
      RETURN_IF_FAILED(shown.copyTo(layer));
    }
    RETURN_IF_FAILED(appendMember(bands.get(), member.get(), extents.get()));
  }
  RETURN_IF_FAILED(GetBandCount(query<IGPValue>(list).get(), &expected));
  RETURN_IF_FAILED(bands->get_Count(&found));
  if (found != expected) return reportError(E_FAIL, L"Not all members of the list are rasters.");

  if (const auto common = environment ? commonExtent(extents.get()) : nullptr) {
    if (!GEOUTIL_IsValidExtent(common.get()))
      return reportError(E_FAIL, L"The rasters have no place in common.");
    RETURN_IF_FAILED(query<IRasterExtentSetter>(bands)->putref_Extent(common.get()));
  }
  RETURN_IF_FAILED(GEOUTIL_MatchRasterPropsToSettings(query<IRaster>(bands).get(), environment, 1));
  return query<IGeoDataset>(bands).copyTo(raster);
}

}  // namespace qiro
