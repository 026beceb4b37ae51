// Opened data behind the values of raster tools, and where it lies.
#include "platform/gp/rastersupport.h"

#include "framework/raster/fieldraster.h"
#include "framework/values/textvalue.h"
#include "platform/carto/layer.h"
#include "platform/carto/layerkinds.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/table.h"
#include "platform/geodatabase/tableview.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/utilities.h"
#include "platform/raster/analysisutil.h"
#include "platform/raster/cellgrid.h"
#include "platform/raster/ownraster.h"
#include "platform/raster/rasterdataset.h"
#include "platform/text/told.h"
#include "qiro/copying/spatialreferences.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// Pairs a word that a tool accepts with its value. Words are compared without regard to case.
template <class Value>
struct Keyword {
  const wchar_t* text;
  Value value;
};
// The order matters in these three tables, because valueOf falls back to the first entry. Here
// that is the nearest cell.
constexpr Keyword<qiroGeoAnalysisResampleEnum> kResamplings[] = {
    {L"NEAREST", qiroGeoAnalysisResampleNearest},
    {L"BILINEAR", qiroGeoAnalysisResampleBilinear},
    {L"CUBIC", qiroGeoAnalysisResampleCubic},
};
constexpr Keyword<rstMosaicOperatorType> kMosaicOperators[] = {
    {L"FIRST", rstMosaicFirst},     {L"LAST", rstMosaicLast}, {L"MINIMUM", rstMosaicMinimum},
    {L"MAXIMUM", rstMosaicMaximum}, {L"MEAN", rstMosaicMean}, {L"BLEND", rstMosaicBlend},
};
constexpr Keyword<qiroGeoTransTypeEnum> kTransformations[] = {
    {L"POLYORDER1", qiroGeoTransPolyOrder1}, {L"POLYORDER2", qiroGeoTransPolyOrder2},
    {L"POLYORDER3", qiroGeoTransPolyOrder3}, {L"ADJUST", qiroGeoTransAdjust},
    {L"SPLINE", qiroGeoTransSpline},
};

// An unknown keyword gives the first value.
template <class Value, std::size_t kCount>
HRESULT valueOf(const Keyword<Value> (&keywords)[kCount], const wchar_t* text, Value* value) {
  if (!value) return E_POINTER;
  *value = keywords[0].value;
  // The fallback is already in place before the search, so a match only overwrites it: "cubic"
  // gives the cubic value, and a word not in the table leaves nearest.
  for (const Keyword<Value>& keyword : keywords) {
    if (String(text).CompareNoCase(keyword.text) == 0) return *value = keyword.value, S_OK;
  }
  // This is S_OK as well, so a caller cannot tell an unknown word from the first one.
  return S_OK;
}

// The element behind a value: its own, that of its layer, or null.
ComPtr<IDataElement> elementOf(IUnknown* value) {
  auto element = query<IDataElement>(value);
  ComPtr<IGPValue> inner;
  if (element) return element;
  // A wrapper may hold another wrapper, so the search starts over with the inner value. If the
  // wrapper gives nothing, the value may still be a layer.
  if (const auto wrapper = query<IGPWrappedValue>(value);
      wrapper && SUCCEEDED(wrapper->get_Value(inner.out())))
    return elementOf(inner.get());
  if (const auto layer = query<IGPLayer>(value)) layer->get_DataElement(element.out());
  return element;
}

// What tools do with the raster of a layer changes no layer.
ComPtr<IRaster> rasterBehind(IUnknown* data) {
  // The forms are tried in turn, and each later one only while nothing has been found. A null
  // result means that there is no raster, which callers use as a test.
  auto raster = query<IRaster>(data);
  if (const auto dataset = query<IRasterDataset>(data); dataset && !raster)
    dataset->CreateFullRaster(raster.out());
  // The result of answer is dropped on purpose: a band whose cells cannot be had leaves raster
  // null, like any other data without one.
  if (const auto band = query<IRasterBand>(data); band && !raster)
    answer([&] { raster = rasterOf(cellsOf(band.get())); });
  if (const auto layer = query<IRasterLayer>(data); layer && !raster)
    raster = ownRasterOf(told(layer, &IRasterLayer::get_Raster).get());
  return raster;
}

// Gives 0 when the size is not known, and callers test for more than 0. The size is in the units
// of the given reference, or in the raster's own if none is valid.
double cellSizeOf(IRaster* raster, ISpatialReference* reference) {
  const auto properties = query<IRasterProps>(raster);
  ComPtr<IPnt> cell;
  ComPtr<ISpatialReference> own;
  ComPtr<IEnvelope> extent;
  double x = 0, y = 0;
  if (!properties || FAILED(properties->get_MeanCellSize(cell.out()))) return 0;
  cell->get_X(&x), cell->get_Y(&y);
  // One number has to stand for both directions, and the finer one loses no detail: cells of 30 by
  // 25 give 25.
  double size = std::min(x, y);
  properties->get_SpatialReference(own.out());
  // Without a valid target, or with one that fits the raster's own, there is nothing to convert.
  if (!GEOUTIL_IsValidSpatialReference(reference) ||
      GEOUTIL_IsRasterSpatialRefCompatiable(own.get(), reference))
    return size;
  properties->get_Extent(extent.out());
  // How large a cell becomes in another reference depends on where it lies, so the extent goes
  // along with the size.
  GEOUTIL_ProjectCellSize(extent.get(), own.get(), size, reference, &size);
  return size;
}

// A layer of the features that a value shows and that meet the clause.
ComPtr<IGeoDataset> layerWhere(const ComPtr<IFeatureClass>& features, IQueryFilter* shown,
                               const String& whereClause) {
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  // This throws, so calls belong inside answer, as in OpenSelectedData. Features are null when a
  // clause was given for data that has no rows of features.
  if (!layer || !features)
    throw Failure{E_INVALIDARG, L"Only rasters and features can be selected by a clause."};
  BString own;
  ComPtr<IFIDSet> ids;
  ComPtr<ISelectionSet> selected;
  if (shown) check(shown->get_WhereClause(own.out()));
  if (const auto holder = query<IFilterFIDSet>(shown)) check(holder->get_FIDSet(ids.out()));
  // The rows must meet the value's own clause as well as the one of the caller, so neither may
  // replace the other.
  const String both(bothConditions(std::wstring(own.view()), whereClause.str()));
  check(layer->putref_FeatureClass(features.get()));
  const auto definition = query<ILayerDefinition>(layer);
  check(definition->put_DefinitionExpression(both));
  if (ids) {
    // A definition expression cannot carry a list of row IDs. The listed rows are therefore
    // selected and set beside the expression, and a row must pass both.
    check(query<ITable>(features)->Select(shown, qiroSelectionTypeIDSet, qiroSelectionOptionNormal, nullptr,
                                          selected.out()));
    check(definition->putref_DefinitionSelectionSet(selected.get()));
  }
  return query<IGeoDataset>(layer);
}

// The cells of an analysis are settled by what its inputs were described to be. Another process may have put another
// raster there since, of which that would show a part.
void demandDescribedPlace(IUnknown* value, IGeoDataset* raster) {
  const auto element = elementOf(value);
  const WKSEnvelope described =
                        envelopeOf(told(query<IDEGeoDataset>(element), &IDEGeoDataset::get_Extent).get()),
                    now = envelopeOf(told(raster, &IGeoDataset::get_Extent).get());
  // Without a description, or without cells now, there is nothing to compare and the raster is let
  // through.
  if (described.IsEmpty() || now.IsEmpty()) return;
  // The tolerance grows with the raster, as rounding does. For one 10000 units across it is 0.01,
  // so an edge that is off by 0.005 passes and one that moved by a cell of 30 does not.
  const double slack = 1e-6 * now.MaxDimension();
  const auto isNear = [&](double a, double b) { return std::abs(a - b) <= slack; };
  // Only the four edges are compared. Another raster that fills the same place is not noticed
  // here.
  if (isNear(described.XMin, now.XMin) && isNear(described.YMin, now.YMin) &&
      isNear(described.XMax, now.XMax) && isNear(described.YMax, now.YMax))
    return;
  throw Failure{E_FAIL, L"'" + told(element, &IDataElement::get_CatalogPath).str() +
                            L"' has become another raster while the tool began. Run it again."};
}

// Keeps an opened raster together with the field that its values are taken from. The raster must
// not be null, since the members for reference and extent use it unchecked; MakeRasterDescriptor
// makes sure of that first.
class RasterDescriptor final : public Object<IRasterDescriptor, IGeoDataset, INameAndLabel> {
 public:
  RasterDescriptor(ComPtr<IRaster> raster, const wchar_t* field)
      : raster_(std::move(raster)), field_(field) {}
  HRESULT get_Raster(IRaster** raster) override { return raster_.copyTo(raster); }
  HRESULT get_FieldName(BSTR* name) override { return answerText(field_.view(), name); }
  HRESULT get_SpatialReference(ISpatialReference** reference) override {
    return query<IGeoDataset>(raster_)->get_SpatialReference(reference);
  }
  HRESULT get_Extent(IEnvelope** extent) override { return query<IGeoDataset>(raster_)->get_Extent(extent); }
  HRESULT put_Name(const wchar_t* name) override { return name_ = name, S_OK; }
  HRESULT put_Label(const wchar_t* label) override { return label_ = label, S_OK; }
  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT get_Label(BSTR* label) override { return answerText(label_.view(), label); }

 private:
  ComPtr<IRaster> raster_;
  String field_, name_, label_;
};

// Opening goes through two steps: openData gets the object that a value stands for, and
// rasterBehind turns that object into a raster if it can. The public methods differ in what they
// accept of the result and in whether a failure is told or passed over.
class RasterSupport final : public Object<IRasterSupport> {
 public:
  HRESULT IsRaster(IUnknown* value, VARIANT_BOOL* is) override {
    // Nothing is opened for this answer. It rests on the description and on the interfaces of the
    // value itself.
    const auto element = elementOf(value);
    return answerBool(query<IDERasterDataset>(element) || query<IDERasterBand>(element) ||
                          query<IGPRasterLayer>(value) || query<IRaster>(value) ||
                          query<IRasterDataset>(value),
                      is);
  }

  HRESULT OpenTable(IDETable* element, ITable** table) override { return open(element, L"table", table); }
  HRESULT OpenGeoDataset(IUnknown* element, IGeoDataset** dataset) override {
    if (!element || !dataset) return E_POINTER;
    *dataset = nullptr;
    ComPtr<IUnknown> data;
    RETURN_IF_FAILED(openData(element, data));
    // The raster is tried first, because raster data can be a geodataset of its own too, and
    // callers tell rasters from features by asking the result for IRaster.
    if (const auto raster = rasterBehind(data.get())) return query<IGeoDataset>(raster).copyTo(dataset);
    const auto found = query<IGeoDataset>(data);
    return found ? found.copyTo(dataset)
                 : refuse(element, L"raster of a format that is read here, and has no features");
  }
  HRESULT OpenRasterDataset(IDERasterDataset* element, IRaster** raster) override {
    return open(element, L"raster", raster);
  }
  HRESULT OpenRasterBand(IDERasterBand* element, IRasterBand** band) override {
    if (!element || !band) return E_POINTER;
    *band = nullptr;
    ComPtr<IUnknown> data;
    RETURN_IF_FAILED(openData(element, data));
    auto found = query<IRasterBand>(data);
    // Data that is no band itself gives the first band of its raster. This is also how a band is
    // found again when openBand has answered with the whole raster of a single band.
    if (const auto bands = query<IRasterBandCollection>(rasterBehind(data.get())); bands && !found)
      bands->Item(0, found.out());
    return found ? found.copyTo(band) : refuse(element, L"band of a raster");
  }

  HRESULT OpenSelectedData(IUnknown* element, const wchar_t* field, const wchar_t* whereClause,
                           IGeoDataset** dataset) override {
    ComPtr<IGeoDataset> opened;
    if (!dataset) return E_POINTER;
    *dataset = nullptr;
    RETURN_IF_FAILED(OpenGeoDataset(element, opened.out()));
    return answer([&] {
      // Rasters and features part here. A raster is cut down by its table, features by a layer
      // that shows fewer rows.
      if (const auto raster = query<IRaster>(opened)) {
        // This has to look at the raster as it was opened, before the clause makes another one of
        // it.
        demandDescribedPlace(element, opened.get());
        opened = query<IGeoDataset>(rasterByTable(raster, field, whereClause));
      } else {
        auto features = query<IFeatureClass>(opened);
        // The call may put other features in place of the opened ones, those of the layer with its
        // join. From here on features counts, not opened.
        const auto filter = rowsShownBy(element, features);
        // A layer is made only if some rows are to be left out. With no filter and a null or empty
        // clause, the feature class itself is the answer.
        if (filter || (whereClause && *whereClause)) {
          opened = layerWhere(features, filter.get(), whereClause);
        } else if (features) {
          opened = query<IGeoDataset>(features);
        }
      }
      check(opened.copyTo(dataset));
    });
  }
  HRESULT MakeRasterDescriptor(IUnknown* element, const wchar_t* field, const wchar_t* whereClause,
                               IRasterDescriptor** descriptor) override {
    if (!descriptor) return E_POINTER;
    *descriptor = nullptr;
    ComPtr<IGeoDataset> opened;
    // The clause is already applied here, so the descriptor only has to keep the field. Features
    // open without error too, which is why the result is still tested for a raster.
    RETURN_IF_FAILED(OpenSelectedData(element, field, whereClause, opened.out()));
    const auto raster = query<IRaster>(opened);
    if (!raster) return refuse(element, L"raster");
    return answer(
        [&] { return ComPtr<IRasterDescriptor>(make<RasterDescriptor>(raster, field)).copyTo(descriptor); });
  }
  HRESULT GetRasterOfLayer(IUnknown* value, IRaster** raster) override {
    if (!raster) return E_POINTER;
    const auto layer = told(value, &IGPRasterLayer::get_Layer);
    // A raster that the layer holds already is preferred, and the data is opened only if there is
    // none.
    auto found = rasterBehind(layer ? layer.get() : value);
    if (!found) {
      ComPtr<IUnknown> data;
      if (SUCCEEDED(openData(value, data))) found = rasterBehind(data.get());
      // A value without a raster is no error here. What the failed attempt reported is cleared, so
      // that nobody later takes it for the cause of something else.
      SetErrorInfo(0, nullptr);
    }
    return found.copyTo(raster);
  }

  // Islands across 180 degrees may reach beyond the extent that their layer tells, and one place at infinity makes that
  // endless.
  ComPtr<IEnvelope> extentAsMeant(IUnknown* value, const ComPtr<IEnvelope>& extent) {
    WKSEnvelope box = envelopeOf(extent.get());
    const auto reference = told(extent, &IGeometry::get_SpatialReference);
    const auto system = coordinateSystemOf(reference.get());
    ComPtr<IUnknown> data;
    // The sum is infinite as soon as one side is, so a single test covers both directions.
    const bool isEndless = std::isinf(box.Width() + box.Height());
    if (isEndless) box = extentOfPlaces(value, box);
    // If mending does not change the width, the box does not cross 180 degrees and can stay. A new
    // envelope is then needed only where the endless box was replaced.
    if (!system || boxWhenMended(box, *system).Width() == box.Width())
      return isEndless ? makeEnvelope(box, reference.get()) : extent;
    const KeptError quiet;
    // The description is asked first, so that only feature classes are opened for this. Anything
    // else keeps the extent it told.
    const bool hasFeatures = query<IDEFeatureClass>(elementOf(value)) && SUCCEEDED(openData(value, data)) &&
                             query<IFeatureClass>(data);
    return hasFeatures ? makeEnvelope(ExtentAsItLies(data.get()), reference.get()) : extent;
  }

  HRESULT GetExtent(IUnknown* value, ISpatialReference* reference, IEnvelope** extent) override {
    if (!value || !extent) return E_POINTER;
    *extent = nullptr;
    // A constant lies everywhere, so it has no extent. The answer is S_OK with null, and callers
    // must test the envelope as well as the result.
    if (query<IConstantValue>(value)) return S_OK;
    // The sources are tried from the cheapest on: an envelope that the value states, the
    // description, the object itself, and only then the opened data.
    auto own = told(value, &IGPEnvelope::get_Envelope);
    if (const auto place = query<IDEGeoDataset>(elementOf(value)); place && !own)
      place->get_Extent(own.out());
    if (const auto dataset = query<IGeoDataset>(value); dataset && !own) dataset->get_Extent(own.out());
    if (!own) {
      // An element may only name its data.
      ComPtr<IUnknown> data;
      if (SUCCEEDED(openData(value, data)))
        if (const auto dataset = query<IGeoDataset>(data)) dataset->get_Extent(own.out());
      SetErrorInfo(0, nullptr);
    }
    // Whatever the source was, the extent is corrected in its own reference before it is
    // projected. Nothing found is again S_OK with null.
    return own ? GEOUTIL_ProjectExtent(extentAsMeant(value, own).get(), reference, extent) : S_OK;
  }

  HRESULT GetCellSize(IUnknown* value, ISpatialReference* reference, double* size) override {
    if (!value || !size) return E_POINTER;
    *size = 0;
    // Constants and features have no cells. They give 0 with S_OK, so a caller has to test the
    // size too.
    if (query<IConstantValue>(value) || query<IDEFeatureClass>(elementOf(value))) return S_OK;
    if (const auto given = query<IGPCellSize>(value)) return readCellSize(*given, reference, size);
    ComPtr<IUnknown> data(value);
    // A value that already is or holds a raster is used directly. Only the others are opened, and
    // here a failure to open is passed on.
    if (!rasterBehind(value)) RETURN_IF_FAILED(openData(value, data));
    const auto raster = rasterBehind(data.get());
    if (raster) *size = cellSizeOf(raster.get(), reference);
    return S_OK;
  }

  HRESULT SnapExtent(IEnvelope* extent, IUnknown* snapRaster, VARIANT_BOOL* wasAligned) override {
    if (!extent) return E_POINTER;
    if (wasAligned) *wasAligned = VARIANT_FALSE;
    ComPtr<ISpatialReference> reference;
    ComPtr<IEnvelope> cells;
    double size = 0;
    query<IGeometry>(extent)->get_SpatialReference(reference.out());
    // Both the extent and the size of the grid are asked for in the reference of the given extent,
    // since positions can be compared only there.
    RETURN_IF_FAILED(GetExtent(snapRaster, reference.get(), cells.out()));
    RETURN_IF_FAILED(GetCellSize(snapRaster, reference.get(), &size));
    // Without a grid the extent stays untouched, and S_FALSE tells that nothing was done.
    if (!cells || !(size > 0)) return S_FALSE;
    WKSEnvelope box = envelopeOf(extent);
    const WKSEnvelope grid = envelopeOf(cells.get());
    // Counts whole cells from the grid's corner. With the grid at 100, cells of 30 and an edge at
    // 175, the distance of 75 holds 2 cells, so the edge goes to 160.
    const double x = grid.XMin + raster::wholeStepsBelow(box.XMin - grid.XMin, size) * size;
    const double y = grid.YMin + raster::wholeStepsBelow(box.YMin - grid.YMin, size) * size;
    // A shift of less than a millionth of a cell is rounding, not a different grid.
    const bool aligned = std::abs(x - box.XMin) < size * 1e-6 && std::abs(y - box.YMin) < size * 1e-6;
    // Only the lower left corner moves. The right and upper edges stay, so the box may get larger
    // and need not measure a whole number of cells.
    box.XMin = x, box.YMin = y;
    if (wasAligned) *wasAligned = toVariantBool(aligned);
    return extent->PutWKSCoords(box);
  }

  HRESULT GetBand(IGPValue* value, IDERasterBand** band) override {
    if (!band) return E_POINTER;
    *band = nullptr;
    ComPtr<IDataElement> element;
    ComPtr<IArray> bands;
    // The answer comes from the description: the element itself if it is a band, otherwise its
    // first child. A raster without described bands gives null.
    RETURN_IF_FAILED(utilities_->DecodeDataElement(value, element.out()));
    if (const auto own = query<IDERasterBand>(element)) return own.copyTo(band);
    if (element) element->get_Children(bands.out());
    return elementAt<IDERasterBand>(bands.get(), 0).copyTo(band);
  }

  HRESULT GetResampling(const wchar_t* keyword, qiroGeoAnalysisResampleEnum* value) override {
    return valueOf(kResamplings, keyword, value);
  }
  HRESULT GetMosaicOperator(const wchar_t* keyword, rstMosaicOperatorType* value) override {
    return valueOf(kMosaicOperators, keyword, value);
  }
  HRESULT GetTransformation(const wchar_t* keyword, qiroGeoTransTypeEnum* value) override {
    return valueOf(kTransformations, keyword, value);
  }

  HRESULT MakeMessage(std::int32_t type, std::int32_t code, IGPMessage** message) override {
    const auto made = create<IGPMessage>(CLSID_GPMessage);
    if (!made) return E_FAIL;
    // The message is handed out only once its type and code are in, so a failure leaves no
    // half-made one with the caller.
    RETURN_IF_FAILED(query<IGPMessageInit>(made)->Initialise(static_cast<qiroGPMessageType>(type), code));
    return made.copyTo(message);
  }

  HRESULT SaveDataset(IGeoDataset* dataset, IName* name, IGPEnvironmentManager* environments,
                      IDataset** saved) override {
    const auto place = query<IDatasetName>(name);
    // This element is never read as a description. It only carries the path to which the raster is
    // saved.
    const auto element = create<IDataElement>(CLSID_DERasterDataset);
    const auto raster = rasterBehind(dataset);
    if (!place || !element || !saved) return E_POINTER;
    *saved = nullptr;
    if (!raster) return reportError(E_INVALIDARG, L"There is no raster to save.");
    BString file, folder;
    ComPtr<IWorkspaceName> workspace;
    ComPtr<IUnknown> opened;
    RETURN_IF_FAILED(place->get_Name(file.out()));
    RETURN_IF_FAILED(place->get_WorkspaceName(workspace.out()));
    if (!workspace) return E_FAIL;
    RETURN_IF_FAILED(workspace->get_PathName(folder.out()));
    GPCatalogPath path(folder.c_str());
    // The name holds the folder and the file apart, so the full path is put together from the
    // workspace and the dataset name.
    path.AppendFile(file);
    RETURN_IF_FAILED(element->put_CatalogPath(path));
    // The area of interest and the output reference are taken from the environments, so what is
    // saved can differ from the raster that was passed in.
    RETURN_IF_FAILED(GPFunctionBase::SaveRasterAsRasterDataset(
        utilities_.get(), environments, element.get(), raster.get(),
        GPFunctionBase::GetAOI(environments, nullptr).get(),
        GPFunctionBase::GetOutputSpatialRef(environments).get(), nullptr, nullptr, -1, nullptr, nullptr));
    // The result is opened from the path again, so the caller gets the dataset as it was written.
    RETURN_IF_FAILED(utilities_->OpenDatasetFromPath(path, opened.out()));
    return query<IDataset>(opened).copyTo(saved);
  }

  HRESULT MakeOutputEnvironments(IGPEnvironmentManager* environments, IArray* datasets,
                                 IGPEnvironmentManager** result) override {
    // All changes below go into this copy, and the caller's own environments stay as they were.
    const auto copy = cloneOf(ComPtr<IGPEnvironmentManager>(environments));
    if (!copy) return E_FAIL;
    ComPtr<ISpatialReference> reference = GPFunctionBase::GetOutputSpatialRef(environments);
    // This must be noted before the loop, which may fill reference from a dataset. Afterwards the
    // two cases could not be told apart.
    const bool isGiven = reference != nullptr;
    // Of the first that has one.
    for (const auto& dataset : elementsOf<IGeoDataset>(datasets)) {
      // Once a valid reference is found the condition is false, so later datasets do not replace
      // it.
      if (dataset && !GEOUTIL_IsValidSpatialReference(reference.get()))
        dataset->get_SpatialReference(reference.out());
    }
    // What the caller set stays.
    if (reference && !isGiven) {
      const auto system = create<IGPSpatialReference>(CLSID_GPCoordinateSystem);
      if (system && SUCCEEDED(system->putref_SpatialReference(reference.get())))
        put(*copy, GPEnvConstants::c_outputCoordinateSystem, query<IUnknown>(system).get());
    }
    // Cell size and extent come after the reference, because both are measured in it.
    settleCellSize(*copy, datasets, reference.get());
    settleExtent(*copy, datasets, reference.get());
    return copy.copyTo(result);
  }

 private:
  static void put(IGPEnvironmentManager& environments, const wchar_t* name, const Variant& value) {
    ComPtr<IGPEnvironment> setting;
    environments.FindEnvironment(name, setting.out());
    // A setting that these environments do not know is passed over without an error.
    if (setting) environments.SetEnvironmentValue(setting.get(), value);
  }
  static ComPtr<IGPValue> settingOf(IGPEnvironmentManager& environments, const wchar_t* name) {
    ComPtr<IGPEnvironment> setting;
    ComPtr<IGPValue> value;
    environments.FindEnvironment(name, setting.out());
    if (setting) setting->get_Value(value.out());
    return value;
  }

  // Words like "the largest of the inputs" become what they say about these datasets.
  void settleCellSize(IGPEnvironmentManager& environments, IArray* datasets, ISpatialReference* reference) {
    const auto setting = settingOf(environments, GPEnvConstants::c_cellSize);
    BString text;
    if (setting) setting->GetAsText(text.out());
    const String word = text.c_str();
    const bool isSmallest = word.CompareNoCase(L"MINOF") == 0;
    // A number, a raster or any other word already says what it means and is left alone.
    if (!isSmallest && word.CompareNoCase(L"MAXOF") != 0) return;
    double size = 0;
    for (const auto& dataset : elementsOf<IUnknown>(datasets)) {
      double own = 0;
      // Features and constants answer 0 and take no part. Otherwise a single one of them would win
      // as the smallest.
      if (FAILED(GetCellSize(dataset.get(), reference, &own)) || !(own > 0)) continue;
      // Zero marks that no size was seen yet, so the first one is taken as it is. From 30 and 10,
      // MINOF gives 10 and MAXOF gives 30.
      if (size == 0 || (isSmallest ? own < size : own > size)) size = own;
    }
    if (size > 0) put(environments, GPEnvConstants::c_cellSize, size);
  }
  void settleExtent(IGPEnvironmentManager& environments, IArray* datasets, ISpatialReference* reference) {
    const auto value = query<IGPExtent>(settingOf(environments, GPEnvConstants::c_extent));
    qiroGPExtentEnum kind = qiroGPExtentOperation;
    ComPtr<IEnvelope> given;
    if (!value || FAILED(value->GetExtent(&kind, given.out()))) return;
    // Only these two kinds depend on the datasets. A given extent and the remaining kinds stay as
    // set.
    if (kind != qiroGPExtentUnion && kind != qiroGPExtentIntersection) return;
    std::optional<WKSEnvelope> all;
    for (const auto& dataset : elementsOf<IUnknown>(datasets)) {
      ComPtr<IEnvelope> own;
      if (FAILED(GetExtent(dataset.get(), reference, own.out())) || !own) continue;
      const WKSEnvelope box = envelopeOf(own.get());
      // The first box starts the result and is then combined with itself, which changes nothing.
      // Starting from an empty box instead would make every intersection empty. Boxes from 0 to 10
      // and 5 to 20 give 0 to 20 as union and 5 to 10 as intersection.
      if (!all) all = box;
      kind == qiroGPExtentUnion ? all->Union(box) : all->Intersect(box);
    }
    const auto settled = create<IGPExtent>(CLSID_GPExtent);
    // If no dataset has an extent, or the datasets share no place, the setting keeps its word
    // rather than getting an empty extent.
    if (!all || all->IsEmpty() || !settled) return;
    settled->PutExtent(qiroGPExtentGiven, makeEnvelope(*all, reference).get());
    put(environments, GPEnvConstants::c_extent, query<IUnknown>(settled).get());
  }

  WKSEnvelope extentOfPlaces(IUnknown* value, const WKSEnvelope& endless) {
    WKSEnvelope all;
    ComPtr<IUnknown> data;
    ComPtr<IFeatureCursor> rows;
    ComPtr<IFeature> row;
    const KeptError quiet;
    // Whatever cannot be read as features gives back the box that came in, so the caller is no
    // worse off than before.
    if (FAILED(openData(value, data)) || !query<IFeatureClass>(data) ||
        FAILED(query<IFeatureClass>(data)->Search(nullptr, VARIANT_TRUE, rows.out())))
      return endless;
    // The cursor may use one row object again and again, so the extent is copied out of the row
    // before the next one is fetched.
    while (rows->NextFeature(row.out()) == S_OK) {
      const WKSEnvelope own = envelopeOf(told(row, &IFeature::get_Extent).get());
      // A single place at infinity would make the union endless again, so its row is left out. The
      // test also drops rows whose extent is not a number.
      if (std::isfinite(own.Width() + own.Height())) all.Union(own);
    }
    return all.IsEmpty() ? endless : all;
  }

  // The query and selection of a layer, which counts in its features with their join; null for all rows.
  ComPtr<IQueryFilter> rowsShownBy(IUnknown* element, ComPtr<IFeatureClass>& features) {
    ComPtr<IQueryFilter> filter;
    const auto value = query<IGPValue>(element);
    // Both out values belong together: the filter is meant for the features that come back with
    // it, which need not be the ones passed in.
    if (features && value) check(utilities_->DecodeFeatureLayer(value.get(), features.out(), filter.out()));
    return filter;
  }

  // Numbers are meant as they are; a raster's cells have another size in another reference.
  HRESULT readCellSize(IGPCellSize& given, ISpatialReference* reference, double* size) {
    BString text;
    double number = 0;
    ComPtr<IDataElement> raster;
    const HRESULT hr = given.get_CellSize(size, text.out());
    // The text tells the two cases apart: "30" is a number and stays 30 in every reference, while
    // any other text names a raster. Errors and a size of 0 end here too.
    if (hr != S_OK || *size == 0 || numberFrom(text.c_str(), number)) return hr;
    RETURN_IF_FAILED(utilities_->MakeDataElement(text, nullptr, raster.out()));
    // The size read above is replaced by that of the named raster, now measured in the given
    // reference.
    return GetCellSize(raster.get(), reference, size);
  }

  HRESULT openData(IUnknown* value, ComPtr<IUnknown>& data) {
    // The order goes from what is at hand to what must be read. A constant raster makes its own
    // cells and lies nowhere on disk.
    if (const auto constant = query<IConstantRaster>(value)) {
      ComPtr<IRaster> raster;
      RETURN_IF_FAILED(constant->get_Raster(raster.out()));
      return data = query<IUnknown>(raster), S_OK;
    }
    // An object that is open already is passed on as it is, which lets callers give either values
    // or data.
    if (query<IRasterBand>(value) || query<IGeoDataset>(value)) return data = value, S_OK;
    if (const auto layer = query<IGPRasterLayer>(value)) {
      ComPtr<IUnknown> shown;
      layer->get_Layer(shown.out());
      // A layer is taken as it is shown only if it yields a raster. If it does not, its value is
      // opened by the steps below.
      if (rasterBehind(shown.get())) return data = shown, S_OK;
    }
    // Bands come before the general way of opening, because their path leads into a raster and is
    // split in openBand.
    if (const auto band = query<IDERasterBand>(value)) return openBand(*band, data);
    const auto plain = query<IGPValue>(value);
    return plain ? utilities_->OpenDataset(plain.get(), data.out()) : E_INVALIDARG;
  }

  // The band's path goes on from that of its raster: "dem.tif/Band_1".
  HRESULT openBand(IDERasterBand& element, ComPtr<IUnknown>& data) {
    BString text;
    ComPtr<IUnknown> opened;
    ComPtr<IRasterBand> band;
    RETURN_IF_FAILED(query<IDataElement>(&element)->get_CatalogPath(text.out()));
    const GPCatalogPath path(text.c_str());
    RETURN_IF_FAILED(utilities_->OpenDatasetFromPath(path.GetPath(), opened.out()));
    const auto bands = query<IRasterBandCollection>(opened);
    if (!bands) return refuse(&element, L"band of a raster");
    // The last part of the path is the name of the band, "Band_1", and the part before it,
    // "dem.tif", has been opened above.
    RETURN_IF_FAILED(bands->FindBand(path.GetFile(), band.out()));
    // Finding nothing need not be a failure for FindBand, so the band itself is tested too.
    if (!band) return refuse(&element, L"band of a raster");
    // The only one is the whole raster, which has a table.
    data = GEOUTIL_GetBandCount(opened.get()) == 1 ? opened : query<IUnknown>(band);
    return S_OK;
  }

  template <class Element, class Kind>
  HRESULT open(Element* element, const wchar_t* what, Kind** opened) {
    if (!element || !opened) return E_POINTER;
    *opened = nullptr;
    ComPtr<IUnknown> data;
    RETURN_IF_FAILED(openData(element, data));
    auto found = query<Kind>(data);
    // A raster dataset or a layer is no IRaster itself, so for this kind the raster has to be made
    // from the data. The other kinds are asked of it directly.
    if constexpr (std::is_same_v<Kind, IRaster>) found = rasterBehind(data.get());
    return found ? found.copyTo(opened) : refuse(element, what);
  }

  static HRESULT refuse(IUnknown* element, const wchar_t* what) {
    BString text;
    // Something that is no value has no text, and the message then shows empty quotes.
    if (const auto value = query<IGPValue>(element)) value->GetAsText(text.out());
    return reportError(E_INVALIDARG, L"'" + std::wstring(text.view()) + L"' is no " + what + L".");
  }

  // One helper serves all calls of this object. It is made with the object and used without a test
  // for null.
  ComPtr<IGPUtilities> utilities_ = create<IGPUtilities>(CLSID_GPUtilities);
};

const ClassRegistration registration =
    registerClass<RasterSupport>(CLSID_RasterSupport, L"qiro.RasterSupport");

}  // namespace
}  // namespace qiro
