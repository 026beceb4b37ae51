// What an output will look like, told before it is made: its element gets the place, the cells and the fields
// that the run will give it.
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/fields.h"
#include "platform/geometry/geometry.h"
#include "platform/raster/analysisutil.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "src/raster/environmentvalues.h"
#include "src/raster/gridnames.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

// With this digit the output's bands are copied from the inputs by SetSameOutBandProps. With
// another digit, describe builds them anew from the pixel type.
constexpr std::int32_t kBandsOfInputs = 4;                 // the first digit of an output's code
constexpr std::int32_t kTableOfValues = 1, kNoTable = 99;  // kinds of attribute tables

// Digit 1 gives lines and digit 2 polygons. Other digits, 0 among them, fall through to points, so
// a code without a shape digit still yields a usable type.
qiroGeometryType shapeTypeOf(std::int32_t digit) {
  return digit == 1 ? qiroGeometryPolyline : digit == 2 ? qiroGeometryPolygon : qiroGeometryPoint;
}

// A copy of the reference whose range of coordinates takes in the extent.
ComPtr<ISpatialReference> withRangeFor(ISpatialReference* reference, IEnvelope* extent) {
  // The range is changed on a copy, because the reference can belong to the tool's environment,
  // which has to keep its own range. If no copy comes back, null is returned and
  // giveExtentAndReference turns that into E_FAIL.
  const auto copy = cloneOf(reference);
  const WKSEnvelope box = envelopeOf(extent);
  double xMin = 0, xMax = 0, yMin = 0, yMax = 0;
  // The range grows where the box sticks out and never shrinks. With x from 0 to 100 and a box
  // from 50 to 150, min(0, 50) and max(100, 150) give 0 to 150. An empty box, or a range that
  // can't be read, leaves the copy as it was.
  if (copy && !box.IsEmpty() && SUCCEEDED(copy->GetDomain(&xMin, &xMax, &yMin, &yMax)) &&
      (box.XMin < xMin || box.XMax > xMax || box.YMin < yMin || box.YMax > yMax))
    copy->SetDomain(std::min(xMin, box.XMin), std::max(xMax, box.XMax), std::min(yMin, box.YMin),
                    std::max(yMax, box.YMax));
  return copy;
}

}  // namespace

// One output while it is described.
class GPRasterFuncBase::OutputDescription {
 public:
  // The member value_ has to be declared before element_, since members are set in the order of
  // their declaration and element_ is queried from value_ after the move. The tool, the extra, the
  // values and the messages are borrowed, so this object must not outlive the call that made it.
  OutputDescription(GPRasterFuncBase& tool, std::int32_t index, OutputParamExtra& extra,
                    ComPtr<IGPValue> value, IArray* values, IGPMessages* messages)
      : tool_(tool),
        index_(index),
        record_(tool.recordAt(index)),
        extra_(extra),
        value_(std::move(value)),
        element_(query<IDataElement>(value_)),
        values_(values),
        messages_(messages) {}

  // Checks the place first, then gives extent and reference, then goes by the first interface that
  // the value offers. An output without a container ends in the tool's warning and gets no
  // description.
  HRESULT fill() {
    if (element_ && !hasPlace())
      return tool_.ReportOutputWorkspaceNoExistWarning(
          index_, record_, BString(tool_.GetParentFromString(pathOf(element_.get()), true, false)),
          messages_);
    // This comes before the describe methods because it fills reference_ and workspaceName_, which
    // they read. A value that is no geodataset, such as a plain table, skips it.
    if (const auto place = query<IDEGeoDataset>(value_)) RETURN_IF_FAILED(giveExtentAndReference(*place));
    if (const auto dataset = query<IDERasterDataset>(value_)) return describe(*dataset);
    if (const auto layer = query<IGPRasterLayer>(value_)) return describe(*layer);
    // Feature classes are asked for before tables because they offer IDETable too, as their
    // describe method relies on. In the other order they would be described as plain tables and
    // get no shape.
    if (const auto features = query<IDEFeatureClass>(value_)) return describe(*features);
    if (const auto table = query<IDETable>(value_))
      return tool_.SetOutDETableProps(table.get(), &extra_, values_);
    // A file needs no further description and counts as done. S_FALSE tells the caller that the
    // value is of none of the kinds handled here.
    return query<IDEFile>(value_) ? S_OK : S_FALSE;
  }

 private:
  bool hasPlace() {
    ComPtr<IUnknown> container;
    const String path = pathOf(element_.get());
    // An address is taken as a place without a lookup, so the container is never asked for.
    if (isAddress(path)) return true;
    tool_.m_utilities->GetObjectForPath(path, container.out());
    const bool isFolder = GEOUTIL_GetWorkspaceType(path) == qiroFileSystemWorkspace;
    // A raster catalog is turned down where the workspace type is the file system, even if a
    // container was found. Other outputs need just the container.
    return container && !(isFolder && query<IDERasterCatalog>(value_));
  }

  HRESULT giveExtentAndReference(IDEGeoDataset& place) {
    std::int32_t kind = 0;
    ComPtr<IEnvelope> extent;
    BString path;
    BOOL inDatabase = 0;
    reference_ = referenceOf(tool_.m_outputEnvironment.get());
    // Without a reference in the environment an unknown coordinate system takes its place, so that
    // withRangeFor has something to copy and widen.
    if (!reference_) reference_ = create<ISpatialReference>(CLSID_UnknownCoordinateSystem);
    if (tool_.m_outputEnvironment) tool_.m_outputEnvironment->GetExtent(&kind, extent.out());
    // The workspace name is kept for the later steps: the raster format and the fields of a
    // feature class are both worked out with it.
    if (element_) tool_.GetOutDEWorkspaceInfo(element_.get(), &inDatabase, path, workspaceName_.out());
    reference_ = withRangeFor(reference_.get(), extent.get());
    if (!reference_) return E_FAIL;
    // The element gets just a valid reference and a valid extent. The member reference_ stays set
    // even when the check fails, and the describe methods go on using it.
    if (GEOUTIL_IsValidSpatialReference(reference_.get())) place.putref_SpatialReference(reference_.get());
    if (GEOUTIL_IsValidExtent(extent.get())) place.putref_Extent(extent.get());
    return S_OK;
  }

  // Settles the format first, since a grid's name has to pass its check before bands are
  // described. Then the bands come either from the inputs or from one new band that is repeated.
  HRESULT describe(IDERasterDataset& dataset) {
    std::int32_t bandCount = 1;
    BString format;
    RETURN_IF_FAILED(tool_.GetOutputBandCount(&extra_, values_, &bandCount));
    const BString path(pathOf(element_.get()));
    tool_.GetOutputRasterFormat(path, format, workspaceName_.get());
    if (format.IsEmpty()) format = L"GRID";
    if (GEOUTIL_IsQiroRasterFormat(format)) {
      // A stack's name is shortened before the check, which therefore reads the path from the
      // element again instead of using the one taken above.
      if (isOneOf(extra_.toolName, {L"CompositeBands"})) shortenNameOfStack();
      const HRESULT hr = tool_.checkGridName(index_, BString(pathOf(element_.get())), values_, messages_);
      // S_FALSE from the check ends the description as well, which RETURN_IF_FAILED would let
      // pass.
      if (hr != S_OK) return hr;
    }
    dataset.put_Format(format);
    if (extra_.precisionDigits[0] == kBandsOfInputs) {
      // The object has a name so that it lives until the call in the return statement is done. An
      // unnamed one would be destroyed at the end of its own line, before the bands are adjusted.
      const OtherReference asOutput(tool_.m_outputEnvironment.get(), reference_.get());
      return tool_.SetSameOutBandProps(value_.get(), &extra_, values_);
    }

    ComPtr<IDERasterBand> band;
    const HRESULT hr = describeBand(band);
    if (hr != S_OK) return hr;
    const auto bands = create<IArray>(CLSID_Array);
    if (!bands) return E_FAIL;
    RETURN_IF_FAILED(bands->Add(band.get()));
    // The first band is in the array already, so counting starts at 1: for three bands, i is 1 and
    // 2 and two clones follow. A count of 0 or 1 gives one band. Clones keep the children apart,
    // so that a change to one doesn't show in the others.
    for (std::int32_t i = 1; i < bandCount; ++i) RETURN_IF_FAILED(bands->Add(cloneOf(band).get()));
    // The children are put in by hand for a dataset that is still to be made, so the element is
    // marked as expanded and complete.
    element_->put_ChildrenExpanded(VARIANT_TRUE);
    element_->put_FullPropsRetrieved(VARIANT_TRUE);
    return element_->putref_Children(bands.get());
  }

  // Hands out a band and S_OK when it is fully described. S_FALSE means that its place couldn't be
  // set, and describe then returns without giving the dataset any children.
  HRESULT describeBand(ComPtr<IDERasterBand>& band) {
    VARIANT_BOOL integer = VARIANT_FALSE;
    RETURN_IF_FAILED(tool_.QueryOutputPixelType(&extra_, values_, &integer));
    band = create<IDERasterBand>(CLSID_DERasterBand);
    if (!band) return E_FAIL;
    band->put_IsInteger(integer);
    // The table goes with whole numbers: an integer band gets kTableOfValues and later its fields,
    // a floating-point band gets kNoTable and no fields.
    band->put_HasTable(integer);
    band->put_TableKind(integer ? kTableOfValues : kNoTable);

    std::int32_t kind = 0;
    ComPtr<IEnvelope> extent;
    IRasterAnalysisEnvironment* const environment = tool_.m_outputEnvironment.get();
    if (environment) environment->GetExtent(&kind, extent.out());
    // Rasters that are put together fill the union of their places.
    if (isOneOf(extra_.toolName, {L"Merge", L"Mosaic"}) && kind == qiroIntersectionOfExtents)
      environment->SetExtent(qiroUnionOfExtents, nullptr, nullptr);
    const OtherReference asOutput(environment, reference_.get());
    if (FAILED(tool_.SetOutputBandSpatial(band.get()))) return S_FALSE;
    return integer ? tool_.BuildDEBandFields(band.get(), &extra_, values_) : S_OK;
  }

  // Gives a stack of bands a shorter name when the one it has is over kStackNameLimit. It changes
  // the text of the value itself, so callers must read the path anew afterwards.
  void shortenNameOfStack() {
    constexpr int kKept = 5;
    const GPCatalogPath path(pathOf(element_.get()));
    const String name = path.GetBaseName();
    // A name with an extension is left alone, and so is one that is exactly as long as the limit.
    if (!path.GetExtension(true).IsEmpty() || name.GetLength() <= kStackNameLimit) return;
    ComPtr<IGPValue> inputs;
    ComPtr<IGeoDataset> combined;
    GPRasterFuncBase::UnpackGPValue(values_, 0, nullptr, inputs.out());
    const auto list = query<IGPMultiValue>(inputs);
    if (!list) return;
    // The inputs are combined just to count their bands, because the limit for stacks matters when
    // there is more than one. If this gives no raster, the count decides on a null dataset.
    tool_.GetGPMultiRaster(list.get(), combined.out(), nullptr, tool_.m_outputEnvironment.get(), nullptr);
    // The new name starts with the first five characters of the old one: "landcover_all" passes on
    // "landc". It stays in the same folder.
    if (GEOUTIL_GetBandCount(combined.get()) > 1)
      value_->SetAsText(GEOUTIL_CreateTempName(path.GetPath(), name.Left(kKept), kStackNameLimit), nullptr);
  }

  HRESULT describe(IGPRasterLayer& layer) {
    std::int32_t bandCount = 1, kind = 0;
    VARIANT_BOOL integer = VARIANT_TRUE;
    double size = 0;
    RETURN_IF_FAILED(tool_.GetOutputBandCount(&extra_, values_, &bandCount));
    tool_.QueryOutputPixelType(&extra_, values_, &integer);
    layer.put_HasTable(integer);
    layer.put_IsInteger(integer);
    if (tool_.m_outputEnvironment) tool_.m_outputEnvironment->GetCellSize(&kind, &size);
    // Written as a negation so that zero, negative sizes and NaN are all turned down. Without an
    // environment the size is still 0 and ends here too, with the integer flags already set.
    if (!(size > 0)) return S_FALSE;
    layer.PutCellSize(size, size);
    const OtherReference asOutput(tool_.m_outputEnvironment.get(), reference_.get());
    return tool_.SetSameOutBandProps(value_.get(), &extra_, values_);
  }

  // Builds the field set first, gives it to the table, and lets the tool add its own fields last.
  // It relies on reference_ and workspaceName_ from giveExtentAndReference.
  HRESULT describe(IDEFeatureClass& features) {
    const auto table = query<IDETable>(&features);
    const auto fields = create<IFieldsEdit>(CLSID_Fields);
    const qiroGeometryType type = shapeTypeOf(extra_.precisionDigits[0]);
    const String extension = GPCatalogPath(pathOf(element_.get())).GetExtension(true);
    if (!table || !fields) return E_FAIL;
    features.put_ShapeType(type);
    RETURN_IF_FAILED(tool_.AddBasicFCFields(fields.get(), type, workspaceName_.get(), extension,
                                            reference_.get(), &extra_, values_));
    // The fields must be in the table before AddExtraFields runs, because that method gets the
    // table and not the set built here.
    RETURN_IF_FAILED(table->putref_Fields(query<IFields>(fields).get()));
    return tool_.AddExtraFields(table.get(), &extra_, values_);
  }

  GPRasterFuncBase& tool_;
  std::int32_t index_;
  const ParamRecord* record_;
  OutputParamExtra& extra_;
  ComPtr<IGPValue> value_;
  ComPtr<IDataElement> element_;
  IArray* values_;
  IGPMessages* messages_;
  // A widened copy, separate from the environment's own reference. It is null until
  // giveExtentAndReference has run.
  ComPtr<ISpatialReference> reference_;  // that the output gets
  ComPtr<IName> workspaceName_;
};

HRESULT GPRasterFuncBase::SetOutputParamProps(std::int32_t index, IArray* values, IGPMessages* messages) {
  OutputParamExtra* const extra = GetOutParamExtraxFromIndex(index);
  const ParamRecord* const record = recordAt(index);
  ComPtr<IGPValue> value;
  if (!extra || !record) return E_FAIL;
  // The working value starts over from the fixed one on each call, before the early returns, so
  // that it is fresh for derived and empty outputs too.
  extra->workingFraction = extra->fraction;
  if (record->parameterType == qiroGPParameterTypeDerived) return S_OK;
  // A value that is missing or not filled in yet is no error while parameters are being entered:
  // there is just nothing to describe.
  if (FAILED(UnpackGPValue(values, index, nullptr, value.out())) || !isFilled(value.get())) return S_OK;
  return OutputDescription(*this, index, *extra, value, values, messages).fill();
}

}  // namespace qiro
