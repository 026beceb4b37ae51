// The environment of the outputs: that of the analysis, with what the inputs and the snap raster add to it.
#include "platform/com/createinstance.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/heightsystem.h"
#include "platform/geometry/shape.h"
#include "platform/os/utf8.h"
#include "platform/raster/analysisutil.h"
#include "platform/raster/cellgrid.h"
#include "platform/text/told.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "qiro/toolbase/givenextent.h"
#include "src/raster/environmentvalues.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

// What rules the cells: the opened snap raster, or the element that still names it.
ComPtr<IUnknown> snapRasterOf(IRasterAnalysisEnvironment* environment) {
  ComPtr<IGeoDataset> opened;
  ComPtr<IDEGeoDataset> element;
  const auto datasets = query<IAnalysisEnvironmentExtended>(environment);
  if (datasets) datasets->get_SnapRaster(opened.out()), datasets->get_SnapRasterElement(element.out());
  return opened ? query<IUnknown>(opened) : query<IUnknown>(element);
}

bool hasSystem(IEnvelope* extent) {
  ComPtr<ISpatialReference> reference;
  query<IGeometry>(extent)->get_SpatialReference(reference.out());
  return GEOUTIL_IsValidSpatialReference(reference.get());
}

// Whether extent and cell size both come from the inputs: a size that somebody gives may be a mistake.
bool isDerived(IRasterAnalysisEnvironment* environment) {
  std::int32_t extentKind = 0, sizeKind = 0;
  double size = 0;
  ComPtr<IEnvelope> extent;
  if (environment)
    environment->GetExtent(&extentKind, extent.out()), environment->GetCellSize(&sizeKind, &size);
  return extentKind != qiroGivenSetting && sizeKind != qiroGivenSetting;
}

// Cells are no heights to a tool: whatever heights the system of the settings names, the output has those of its
// input.
void keepHeights(IRasterAnalysisEnvironment& environment, ISpatialReference* ofInput) {
  const auto wanted = coordinateSystemOf(referenceOf(&environment).get()),
             given = coordinateSystemOf(ofInput);
  if (!wanted || !given) return;
  const auto kept = withHeightsOf(given.get(), wanted);
  if (kept != wanted)
    environment.putref_OutSpatialReference(spatialReferenceOf(fromUtf8(kept->whole())).get());
}

// Points and lines lie in cells wherever they are, also at the edge of all others.
bool isAnyWithoutArea(IArray* inputs, IGPUtilities& utilities) {
  for (const auto& input : elementsOf<IUnknown>(inputs)) {
    ComPtr<IDataElement> element;
    qiroGeometryType type = qiroGeometryNull;
    if (const auto value = query<IGPValue>(input)) utilities.DecodeDataElement(value.get(), element.out());
    if (const auto features = query<IDEFeatureClass>(element)) features->get_ShapeType(&type);
    if (const auto opened = query<IFeatureClass>(input)) opened->get_ShapeType(&type);
    if (type != qiroGeometryNull && type != qiroGeometryPolygon) return true;
  }
  return false;
}

}  // namespace

HRESULT GPRasterFuncBase::CreateOutputEnvironment(IArray* parameters, IArray* inputDatasets) {
  if (!parameters && !inputDatasets) return E_POINTER;
  CollectInputDETypeData(parameters, -1);
  if (!m_outputEnvironment)
    m_outputEnvironment = create<IRasterAnalysisEnvironment>(CLSID_RasterAnalysisEnvironment);
  if (!m_outputEnvironment) return E_FAIL;
  placeGivenExtent(parameters, inputDatasets);
  if (m_analysisEnvironment) m_outputEnvironment->CopySettings(m_analysisEnvironment.get());
  ComPtr<IArray> inputs(inputDatasets);
  if (!inputs) CollectionInputGeos(parameters, -1, inputs.out(), false);
  ComPtr<ISpatialReference> ofInput;
  DetermineSpatialReference(inputs.get(), nullptr, ofInput.out());
  keepHeights(*m_outputEnvironment, ofInput.get());

  std::int32_t extentKind = 0, sizeKind = 0;
  double size = 0;
  ComPtr<IEnvelope> extent;
  auto reference = referenceOf(m_outputEnvironment.get());
  m_outputEnvironment->GetExtent(&extentKind, extent.out());
  m_outputEnvironment->GetCellSize(&sizeKind, &size);
  const bool isPlaced = GEOUTIL_IsValidSpatialReference(reference.get()) && extentKind == qiroGivenSetting &&
                        GEOUTIL_IsValidExtent(extent.get());
  const bool isSized = sizeKind == qiroGivenSetting && size > 0;
  if (isPlaced && isSized) return S_OK;

  if (countOf(inputs.get()) == 0) return S_OK;
  DetermineSpatialReference(inputs.get(), m_outputEnvironment.get(), reference.out());
  if (GEOUTIL_IsValidSpatialReference(reference.get()))
    m_outputEnvironment->putref_OutSpatialReference(reference.get());
  if (!isSized) CalcCellSize(inputs.get(), reference.get(), m_outputEnvironment.get(), &size);
  CalcExtent(inputs.get(), reference.get(), m_outputEnvironment.get(), extent.out());
  // One point, or a row of them, lies in cells, too; neighbours that only touch have none in common.
  if (size > 0 && !GEOUTIL_IsValidExtent(extent.get()) && isAnyWithoutArea(inputs.get(), *m_utilities)) {
    GEOUTIL_ExpandExtent(extent.get(), 0, size / 2);
    GEOUTIL_ExpandExtent(extent.get(), 2, size / 2);
  }
  const bool hasExtent = GEOUTIL_IsValidExtent(extent.get());
  if (hasExtent) giveExtent(*m_outputEnvironment, extent.get());
  if (!(size > 0) && hasExtent) GetSnapOr250RuleCellSize(extent.get(), &size);
  if (size > 0) giveCellSize(*m_outputEnvironment, size);
  return S_OK;
}

// The extent of the settings goes where the output lies.
void GPRasterFuncBase::placeGivenExtent(IArray* parameters, IArray* inputDatasets) {
  std::int32_t kind = 0;
  ComPtr<IEnvelope> extent;
  ComPtr<ISpatialReference> ofData;
  if (!m_analysisEnvironment || FAILED(m_analysisEnvironment->GetExtent(&kind, extent.out()))) return;
  if (kind != qiroGivenSetting || !GEOUTIL_IsValidExtent(extent.get())) return;
  if (!hasSystem(extent.get())) {
    ComPtr<IArray> inputs(inputDatasets);
    if (!inputs) CollectionInputGeos(parameters, -1, inputs.out(), false);
    DetermineSpatialReference(inputs.get(), nullptr, ofData.out());
  }
  const auto reference = referenceOf(m_analysisEnvironment.get());
  const ComPtr<IEnvelope> own = placedExtent(extent.get(), ofData.get());
  ComPtr<IEnvelope> there = own;
  if (GEOUTIL_IsValidSpatialReference(reference.get()) &&
      FAILED(GEOUTIL_ProjectExtent(own.get(), reference.get(), there.out())))
    there = makeEnvelope({}, reference.get());
  giveExtent(*m_analysisEnvironment, there.get());
}

HRESULT GPRasterFuncBase::UpdateOutputEnvironment(IArray* parameters) {
  if (!parameters) return E_POINTER;
  if (!m_outputEnvironment) return E_FAIL;
  std::int32_t kind = 0;
  double size = 0;
  ComPtr<IEnvelope> extent;
  m_outputEnvironment->GetExtent(&kind, extent.out());
  m_outputEnvironment->GetCellSize(&kind, &size);
  if (GEOUTIL_IsValidExtent(extent.get())) {
    if (!(size > 0)) GetSnapOr250RuleCellSize(extent.get(), &size);
    Corners aligned;
    const auto snapRaster = snapRasterOf(m_outputEnvironment.get());
    BOOL needed = 0;
    const bool snaps = SUCCEEDED(NeedToUseSnapRaster(&needed)) && needed && snapRaster;
    if (snaps) {
      m_rasterHelper->SnapExtent(extent.get(), snapRaster.get(), &aligned.lowerLeft);
      GEOUTIL_SnapExtentUR(extent.get(), size, &aligned.upperRight);
    }
    if (isDerived(m_analysisEnvironment.get()))
      extent->PutWKSCoords(raster::withRoomFor(envelopeOf(extent.get()), size, size));
    widenExtent(parameters, extent.get(), snaps ? size : size / 2, aligned);
    giveExtent(*m_outputEnvironment, extent.get());
  }
  if (size > 0) giveCellSize(*m_outputEnvironment, size);
  return S_OK;
}

// Features reach up to the edge of what was computed from them: some tools add room there. An extent that the
// user gave stays.
void GPRasterFuncBase::widenExtent(IArray* parameters, IEnvelope* extent, double distance,
                                   const Corners& aligned) {
  std::int32_t kind = 0;
  ComPtr<IEnvelope> given;
  BOOL onlyFeatures = 0;
  if (m_analysisEnvironment) m_analysisEnvironment->GetExtent(&kind, given.out());
  if (kind == qiroGivenSetting) return;
  m_outputEnvironment->put_ExtentIsDerived(VARIANT_TRUE);
  if (!NeedExpandExtent(&onlyFeatures) || (onlyFeatures && !hasSingleFeatureInput(parameters))) return;
  if (!aligned.lowerLeft) GEOUTIL_ExpandExtent(extent, 0, distance);
  if (!aligned.upperRight) GEOUTIL_ExpandExtent(extent, 2, distance);
}

// A tool's own parameter tells the size of the cells when the extent is settled already: features at its edge need as
// much room as with a size of the settings.
void GPRasterFuncBase::widenForCells(IArray* parameters, double size) {
  std::int32_t kind = 0;
  double settled = 0;
  ComPtr<IEnvelope> extent;
  m_outputEnvironment->GetExtent(&kind, extent.out());
  m_outputEnvironment->GetCellSize(&kind, &settled);
  if (!(settled > 0 && size > settled) || !GEOUTIL_IsValidExtent(extent.get()) ||
      !told(m_outputEnvironment.get(), &IRasterAnalysisEnvironment::get_ExtentIsDerived) ||
      snapRasterOf(m_outputEnvironment.get()))
    return;
  // Features that all lie within half a cell are in degrees, most often, and the size in metres: that is refused.
  const WKSEnvelope box = envelopeOf(extent.get());
  if (2 * std::max(box.Width(), box.Height()) < size) return;
  widenExtent(parameters, extent.get(), (size - settled) / 2, {});
  giveExtent(*m_outputEnvironment, extent.get());
}

bool GPRasterFuncBase::hasSingleFeatureInput(IArray* parameters) {
  ComPtr<IArray> inputs;
  ComPtr<IDataElement> element;
  qiroGeometryType type = qiroGeometryNull;
  CollectionInputGeos(parameters, -1, inputs.out(), false);
  if (countOf(inputs.get()) != 1) return false;
  m_utilities->DecodeDataElement(elementAt<IGPValue>(inputs.get(), 0).get(), element.out());
  if (const auto features = query<IDEFeatureClass>(element)) features->get_ShapeType(&type);
  return type == qiroGeometryPoint || type == qiroGeometryMultipoint || type == qiroGeometryPolyline;
}

HRESULT GPRasterFuncBase::GetSnapCellSize(double* size) {
  if (!size) return E_POINTER;
  *size = 0;
  IRasterAnalysisEnvironment* const environment =
      m_outputEnvironment ? m_outputEnvironment.get() : m_analysisEnvironment.get();
  auto dataset = snapRasterOf(environment);
  ComPtr<IGeoDataset> ruling;
  if (const auto datasets = query<IAnalysisEnvironmentExtended>(environment); datasets && !dataset)
    datasets->get_CellSizeDataset(ruling.out()), dataset = query<IUnknown>(ruling);
  if (dataset) m_rasterHelper->GetCellSize(dataset.get(), referenceOf(environment).get(), size);
  return S_OK;
}

HRESULT GPRasterFuncBase::GetSnapOr250RuleCellSize(IEnvelope* extent, double* size) {
  constexpr double kCellsOnShorterSide = 250;
  if (!size) return E_POINTER;
  GetSnapCellSize(size);
  if (*size > 0 || !GEOUTIL_IsValidExtent(extent)) return S_OK;
  ComPtr<IEnvelope> projected;
  GEOUTIL_ProjectExtent(extent, referenceOf(m_outputEnvironment.get()).get(), projected.out());
  *size = envelopeOf(GEOUTIL_IsValidExtent(projected.get()) ? projected.get() : extent).MinDimension() /
          kCellsOnShorterSide;
  return S_OK;
}

}  // namespace qiro
