/*
 * Shows the cells of a source through a layout of grid, coordinate system, type and missing value
 * that callers may change. The setters only note what is wanted; view joins this with the source,
 * and cells evaluates the result when it is asked for and keeps it. Bands of several rasters are
 * joined by a source of their own, which a raster changes over to when a band is appended. Type
 * and missing value are settled late, so code that compares or replaces them has to settle first.
 * The free functions take interface pointers and find the raster class behind them with a dynamic
 * cast.
 */
#include "platform/raster/rasterobject.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/com/propertyset.h"
#include "platform/com/trackcancel.h"
#include "platform/geodatabase/name.h"
#include "platform/geometry/heightsystem.h"
#include "platform/os/utf8.h"
#include "platform/raster/ownraster.h"
#include "platform/raster/rasterfile.h"
#include "platform/raster/rasterstatus.h"
#include "platform/raster/roundearth.h"
#include "platform/text/told.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

using raster::CellSource;
using raster::Layout;
using raster::Window;

class KeyProperties final : public Object<IRasterKeyProperties> {
 public:
  explicit KeyProperties(ComPtr<IPropertySet> properties) : properties_(std::move(properties)) {}
  HRESULT get_Properties(IPropertySet** properties) override { return properties_.copyTo(properties); }

 private:
  ComPtr<IPropertySet> properties_;
};

class ColorMap final : public Object<IRasterColorMap> {
 public:
  explicit ColorMap(std::vector<std::uint32_t> colors) : colors_(std::move(colors)) {}
  HRESULT get_Count(std::int32_t* count) override { return answerValue(colors_.size(), count); }
  HRESULT get_Color(std::int32_t value, std::uint32_t* color) override {
    // The cell value is itself the index: with three colors, 0 to 2 have an answer and -1 or 3 do
    // not. The test for negative numbers comes first, since the cast would turn them into huge
    // ones.
    if (value < 0 || static_cast<std::size_t>(value) >= colors_.size()) return E_INVALIDARG;
    return answerValue(colors_[static_cast<std::size_t>(value)], color);
  }

 private:
  std::vector<std::uint32_t> colors_;
};

// A type that holds the cells of both.
rstPixelType commonType(rstPixelType one, rstPixelType other) {
  if (one == other) return one;
  const bool isLarge = std::ranges::any_of(std::array{one, other}, [](rstPixelType type) {
    return type == PixelU32 || type == PixelS32 || type == PixelF64;
  });
  // A 32-bit float holds whole numbers exactly only up to 2^24, so PixelS32 with PixelF32 gives
  // PixelF64, while PixelU8 with PixelF32 stays at PixelF32.
  if (!isInteger(one) || !isInteger(other)) return isLarge ? PixelF64 : PixelF32;
  // No 32-bit integer holds both -1 and 4294967295, so PixelU32 with any other integer type
  // becomes PixelF64. Other unequal pairs, such as PixelU8 and PixelS16, become PixelS32.
  return one == PixelU32 || other == PixelU32 ? PixelF64 : PixelS32;
}

// A number for missing cells that none of the others can have.
void makeRoomForMissing(Layout& layout) {
  // The type changes first, so that the number below comes from the range of the new type and not
  // of the old one.
  layout.type = roomierType(layout.type);
  layout.noData = rangeOf(layout.type)->smallest;
}

bool isSame(const std::optional<double>& one, const std::optional<double>& other) {
  // NaN is not equal to itself, so two rasters that both mark missing cells with NaN would
  // otherwise count as different.
  return one == other || (one && other && std::isnan(*one) && std::isnan(*other));
}

// Bands of several rasters, one behind the other, on the grid of the first that has one. Their cells have a type
// that holds all of them; where some are missing, or a band does not reach, it has a number more for those.
class StackedBands final : public CellSource {
 public:
  struct Band {
    std::shared_ptr<CellSource> source;
    std::int32_t index;

    const Layout& layout() const { return source->layout(); }
    bool isEndless() const { return raster::isEndless(layout().grid); }
    bool hasMask() const { return raster::isMasked(*source); }
    // Judged on what beginningFor returns for the wanted layout, because read takes its cells from
    // there too. A masked source does not count as reaching, since its hidden cells need a number
    // as well.
    bool reaches(const Layout& wanted) const {
      const auto lying = isEndless() ? source : raster::beginningFor(wanted, source);
      return isEndless() || (raster::reaches(lying->layout(), wanted) && !raster::isMasked(*lying));
    }
  };
  explicit StackedBands(const std::vector<Band>& bands) : StackedBands(shared(bands), bands, {}) {}

  // The same bands with one more.
  std::shared_ptr<StackedBands> with(const Band& band) const {
    // A new stack is made instead of changing this one, so whoever still reads the old one keeps
    // its type and missing value. Both may turn out differently with the added band.
    std::vector<Band> all = given_;
    all.push_back(band);
    return std::make_shared<StackedBands>(std::move(all));
  }
  // The same bands in the cells that are wanted.
  std::shared_ptr<StackedBands> on(Layout layout, rstResamplingTypes resampling) const {
    const auto reaches = [&](const Band& band) { return band.reaches(layout); };
    // A layout that has a number for missing cells keeps it. Only without one, and with a band
    // that falls short, do type and number change; the caller sees that in the layout of the new
    // stack, as this one is a copy.
    if (!layout.noData && !std::ranges::all_of(given_, reaches)) makeRoomForMissing(layout);
    return std::shared_ptr<StackedBands>(new StackedBands(layout, given_, resampling));
  }

  const Layout& layout() const override { return layout_; }
  void read(std::int32_t band, const Window& window, void* cells) override {
    // An index outside the stack throws here, which is why the plain index into given_ below needs
    // no check.
    auto& shown = shown_.at(static_cast<std::size_t>(band));
    if (!shown) {
      const Band& given = given_[static_cast<std::size_t>(band)];
      // Each band is evaluated at its first read and kept. The view picks one band of the source,
      // so it is read as band 0: in a stack of A0, A1 and B0, band 2 is band 0 of a view on B.
      raster::View view{raster::beginningFor(layout_, given.source), {given.index}, layout_, resampling_};
      view.layout.bands = 1;
      shown = raster::engine().evaluate(view);
    }
    shown->read(0, window, cells);
  }

 private:
  StackedBands(const Layout& layout, std::vector<Band> bands, rstResamplingTypes resampling)
      : layout_(layout), given_(std::move(bands)), shown_(given_.size()), resampling_(resampling) {}

  static Layout shared(const std::vector<Band>& bands) {
    // An empty stack still needs a grid to be a layout; its band count is 0.
    if (bands.empty()) return Layout{{0, 1, 1, 1, 1, 1}, nullptr, PixelU8, 0, {}};
    const auto first = std::ranges::find_if_not(bands, &Band::isEndless);
    // Endless bands have no grid to offer, so one of them leads only when all are endless.
    const Band& leading = first == bands.end() ? bands.front() : *first;
    Layout layout = leading.layout();
    layout.bands = static_cast<std::int32_t>(bands.size());
    // The type grows band by band, so their order counts: PixelU8, PixelS16, PixelF32 pass through
    // PixelS32 and end as PixelF64, while PixelU8, PixelF32, PixelS16 end as PixelF32.
    for (const Band& band : bands) layout.type = commonType(layout.type, band.layout().type);
    // What is missing in one band may be a number like others in the next.
    const bool isMissingAlike = std::ranges::all_of(bands, [&](const Band& band) {
      return band.isEndless() || (!band.hasMask() && isSame(band.layout().noData, layout.noData));
    });
    // Take two PixelU8 bands that mark missing cells with 0 and 255: neither number will do for
    // both, so the stack takes a roomier type and the smallest number of that.
    if (!isMissingAlike) makeRoomForMissing(layout);
    return layout;
  }

  Layout layout_;
  // The bands as they were given, each on its own grid; with and on start again from these and not
  // from evaluated cells.
  std::vector<Band> given_;
  // One place for each given band, null until that band is read.
  std::vector<std::shared_ptr<CellSource>> shown_;
  rstResamplingTypes resampling_;
};

// All entries share the one source and differ only in their index.
std::vector<StackedBands::Band> bandsOf(const std::shared_ptr<CellSource>& source) {
  std::vector<StackedBands::Band> bands;
  for (std::int32_t band = 0; band < source->layout().bands; ++band) bands.push_back({source, band});
  return bands;
}

}  // namespace

RasterObject::RasterObject(std::shared_ptr<CellSource> source, ComPtr<IRasterDataset> dataset,
                           raster::Extras extras)
    : extras_(std::move(extras)),
      dataset_(std::move(dataset)),
      reference_(referenceOf(raster::outlineOf(*source))) {
  // The outline does for now, and settle takes over the type and missing value later. The source
  // is moved only after this, because it is still read here and in the initializers.
  view_.layout = raster::outlineOf(*source);
  view_.source = std::move(source);
}

RasterObject::RasterObject() {
  // Starting as an empty stack lets AppendBand add to it like to any other, with no case for a
  // raster without a source.
  view_.source = std::make_shared<StackedBands>(std::vector<StackedBands::Band>());
  view_.layout = view_.source->layout();
  reference_ = referenceOf(view_.layout);
}

// The source may find its type, and its value for missing cells, by looking at all of them.
void RasterObject::settle() const {
  // Runs once. A later run would overwrite the type and missing value that callers have set since.
  if (isSettled_) return;
  const Layout& found = view_.source->layout();
  view_.layout.type = found.type, view_.layout.noData = found.noData;
  isSettled_ = true;
}

raster::View RasterObject::view() const {
  settle();
  raster::View shown = view_;
  // A stack brings each band onto the wanted grid itself. Its layout is taken back because type
  // and missing value may have changed on the way.
  if (const auto stack = std::dynamic_pointer_cast<StackedBands>(view_.source)) {
    shown.source = stack->on(view_.layout, view_.resampling);
    shown.layout = shown.source->layout();
  } else {
    shown.source = raster::beginningFor(view_.layout, view_.source);
  }
  return shown;
}

std::shared_ptr<CellSource> RasterObject::cells() {
  if (cells_) return cells_;
  const raster::View shown = view();
  // A stack from view already has the wanted cells, and a source that differs in nothing can be
  // handed out as it is; only the rest needs the engine.
  const bool isWhole = std::dynamic_pointer_cast<StackedBands>(shown.source) || !showsOtherCells();
  return cells_ = isWhole ? shown.source : raster::engine().evaluate(shown);
}

// The dataset, too, opens its file when it is asked. One that goes with its last reference is held on to.
static ComPtr<IRaster> openedAnew(IRasterDataset* dataset) {
  VARIANT_BOOL isTemporary = VARIANT_FALSE;
  ComPtr<IUnknown> opened;
  ComPtr<IRaster> raster;
  const KeptError quiet;
  if (const auto temporary = query<ITemporaryDataset>(dataset)) temporary->IsTemporary(&isTemporary);
  const auto name = told(query<IDataset>(dataset), &IDataset::get_FullName);
  // A temporary dataset is not opened by its name. It is used as it stands, and so is one that has
  // no name or fails to open.
  if (name && !isTemporary) name->Open(opened.out());
  auto found = query<IRasterDataset>(opened);
  if (!found) found = dataset;
  if (found) found->CreateFullRaster(raster.out());
  return raster;
}

ComPtr<IRaster> RasterObject::ofItsOwn() const {
  const bool isFile = std::dynamic_pointer_cast<raster::RasterFile>(view_.source) != nullptr;
  const auto opened = isFile ? openedAnew(dataset_.get()) : nullptr;
  // An unchanged raster has nothing to carry over, so the newly opened one will do.
  if (opened && !isChanged_) return opened;
  const auto own = make<RasterObject>(*this);
  // The copy brought along cells that were evaluated from the shared source; they must go before
  // the source is replaced. The wanted layout and the extras stay as copied. If nothing was
  // opened, the copy keeps the old source.
  own->cells_ = nullptr;
  if (const auto* const file = dynamic_cast<RasterObject*>(opened.get()))
    own->view_.source = file->view_.source, own->dataset_ = file->dataset_;
  return own;
}
ComPtr<IRaster> ownRasterOf(IRaster* shared) {
  const auto* const known = dynamic_cast<RasterObject*>(shared);
  // A raster of another class cannot be copied this way, so the caller gets the same object back.
  return known ? known->ofItsOwn() : ComPtr<IRaster>(shared);
}

bool RasterObject::showsOtherCells() const {
  // Without this, the type and missing value of the outline would be compared with those the
  // source has found.
  settle();
  const Layout& source = view_.source->layout();
  const Layout& wanted = view_.layout;
  const bool sameSystem = source.system == wanted.system ||
                          (source.system && wanted.system && source.system->sameAs(*wanted.system));
  // The resampling is left out, as it matters only when cells have to be computed anew.
  return !(source.grid == wanted.grid && sameSystem && source.type == wanted.type &&
           source.noData == wanted.noData && source.bands == wanted.bands && view_.bands.empty());
}

bool RasterObject::showsStoredCells() const {
  // The file is tested first, so that other sources are not made to settle for this question.
  return std::dynamic_pointer_cast<raster::RasterFile>(view_.source) && !showsOtherCells();
}

HRESULT RasterObject::put_ResampleMethod(rstResamplingTypes method) {
  return change([&] { view_.resampling = method; });
}

HRESULT RasterObject::get_AttributeTable(ITable** table) {
  if (!table) return E_POINTER;
  *table = nullptr;
  return answer([&] { return attributeTableOf(dataset_.get()).copyTo(table); });
}
HRESULT RasterObject::get_KeyProperties(IRasterKeyProperties** properties) {
  return answer([&] { return keyPropertiesOf(extras_).copyTo(properties); });
}
HRESULT RasterObject::get_ColorMap(IRasterColorMap** colors) {
  return answer([&] { return colorMapOf(extras_).copyTo(colors); });
}

HRESULT RasterObject::get_Extent(IEnvelope** extent) {
  return answer([&] { return makeEnvelope(grid().extent(), reference_.get()).copyTo(extent); });
}
HRESULT RasterObject::putref_Extent(IEnvelope* extent) {
  const WKSEnvelope box = envelopeOf(extent);
  // Written as a negation so that an area that is NaN is refused too.
  if (!(box.Area() > 0)) return reportError(E_INVALIDARG, L"A raster needs an extent with an area.");
  // Columns and rows stay and the cells change size: 100 columns over a width of 200 have cells 2
  // wide, over a width of 500 cells 5 wide.
  return change([&] { grid() = raster::CellGrid::over(box, grid().columns, grid().rows); });
}
// The extent stays: more columns make smaller cells.
HRESULT RasterObject::put_Width(std::int32_t columns) {
  if (columns < 1) return reportError(E_INVALIDARG, L"A raster needs at least one column.");
  return change([&] { grid() = raster::CellGrid::over(grid().extent(), columns, grid().rows); });
}
HRESULT RasterObject::put_Height(std::int32_t rows) {
  if (rows < 1) return reportError(E_INVALIDARG, L"A raster needs at least one row.");
  return change([&] { grid() = raster::CellGrid::over(grid().extent(), grid().columns, rows); });
}
HRESULT RasterObject::putref_SpatialReference(ISpatialReference* reference) {
  return change([&] {
    const auto system = coordinateSystemOf(reference);
    // The grid has to be projected while the layout still has the old system, which is replaced in
    // the next step.
    grid() = raster::projected(grid(), view_.layout.system.get(), system.get());
    view_.layout.system = withHeightsOf(view_.layout.system.get(), system);  // cells stay as high as they are
    reference_ = reference;
  });
}
HRESULT RasterObject::put_PixelType(rstPixelType type) {
  if (!rangeOf(type)) return reportError(E_INVALIDARG, L"A raster cannot have such cells.");
  return change([&] {
    // Settling after the type is set would put the type of the source back.
    settle();
    view_.layout.type = type;
  });
}

HRESULT RasterObject::get_PixelType(rstPixelType* type) {
  // Before the raster is settled this answers with the type of the outline and spares the source
  // the search. Afterwards it answers with that of the view, which a stack may have made roomier.
  return answerValue((isSettled_ ? view() : view_).layout.type, type);
}
HRESULT RasterObject::get_NoDataValue(VARIANT* value) {
  if (!value) return E_POINTER;
  VariantClear(value);
  return answer([&] {
    // Asks the view and not the noted layout, so that a number which a stack adds for cells out of
    // reach is reported too. Without any number the variant stays empty.
    const Layout shown = view().layout;
    if (!shown.noData) return;
    value->vt = VT_R8, value->dblVal = *shown.noData;
    ChangeType(value, shown.type);  // one that the cells cannot have stays a number
  });
}
HRESULT RasterObject::put_NoDataValue(const VARIANT& value) {
  return change([&] {
    settle();
    Variant number = value;
    // The whole raster has one number for missing cells, so of an array only the first counts. An
    // empty value takes the number away, and one that cannot become a number fails before anything
    // is set.
    if (value.vt & VT_ARRAY) number = firstOf(value);
    if (number.isEmpty()) {
      view_.layout.noData.reset();
    } else {
      check(number.ChangeType(VT_R8));
      view_.layout.noData = number.dblVal;
    }
  });
}

HRESULT RasterObject::get_MeanCellSize(IPnt** size) {
  if (!size) return E_POINTER;
  const auto point = create<IPnt>(CLSID_Pnt);
  if (!point) return E_FAIL;
  RETURN_IF_FAILED(point->SetCoords(grid().cellX, grid().cellY));
  return point.copyTo(size);
}

HRESULT RasterObject::Item(std::int32_t index, IRasterBand** band) {
  if (!band) return E_POINTER;
  *band = nullptr;
  // Callers count from 0 and the message from 1: index 3 of a raster with three bands is reported
  // as band 4.
  if (index < 0 || index >= view_.layout.bands)
    return reportError(E_INVALIDARG, L"The raster has no band " + std::to_wstring(index + 1) + L".");
  return answer([&] {
    // The band holds a reference to its raster and gets the cells as they are shown at this
    // moment. Only the first band is told of the colors.
    return makeBand({ComPtr<IUnknown>(unknown()), dataset_, cells(), index, names()[index],
                     meaningOf(extras_, index), index == 0 && !extras_.colors.empty()})
        .copyTo(band);
  });
}
HRESULT RasterObject::FindBand(const wchar_t* name, IRasterBand** band) {
  if (!name || !band) return E_POINTER;
  *band = nullptr;
  return answer([&] { return Item(names().find(name), band); });
}
const BandNames& RasterObject::names() {
  if (!names_) names_.emplace(extras_, view_.layout.bands);
  return *names_;
}
HRESULT RasterObject::get_Bands(IEnumRasterBand** bands) { return enumerateBands(*this, bands); }

HRESULT RasterObject::AppendBand(IRasterBand* band) {
  const BandOf* const given = bandOf(band);
  if (!given) return E_INVALIDARG;
  return change([&] {
    auto stack = std::dynamic_pointer_cast<StackedBands>(view_.source);
    // The bands so far go in as they are shown now, with any grid or type that was set before, and
    // become the first of the stack.
    if (!stack) stack = std::make_shared<StackedBands>(bandsOf(cells()));
    stack = stack->with({given->cells, given->index});
    // The first band of an empty raster also decides its spatial reference; later ones are brought
    // onto the grid that is there.
    if (stack->layout().bands == 1) reference_ = referenceOf(stack->layout());
    // There may be fewer meanings than bands. With three bands and one meaning the list is first
    // filled up to three, so that the new meaning gets index 3. This relies on view_ still having
    // the old count.
    extras_.bands.resize(static_cast<std::size_t>(view_.layout.bands));
    extras_.bands.push_back(given->meaning);
    extras_.bands.back().color = raster::kNoColor;  // which is the whole raster's business
    extras_.hasAlpha = false;
    extras_.colors.clear();
    // Comes last, since the steps above need the old view. The layout starts again from that of
    // the stack, and only the resampling is kept.
    view_ = {stack, {}, stack->layout(), view_.resampling};
  });
}
HRESULT RasterObject::AppendBands(IRasterBandCollection* bands) {
  if (!bands) return E_POINTER;
  std::int32_t count = 0;
  RETURN_IF_FAILED(bands->get_Count(&count));
  // The count is taken beforehand, so a collection that grows meanwhile still comes to an end.
  // When one band fails, those before it stay appended.
  for (std::int32_t index = 0; index < count; ++index) {
    ComPtr<IRasterBand> band;
    RETURN_IF_FAILED(bands->Item(index, band.out()));
    RETURN_IF_FAILED(AppendBand(band.get()));
  }
  return S_OK;
}

HRESULT RasterObject::SaveAs(const wchar_t* name, IWorkspace* workspace, const wchar_t* format,
                             IRasterStorageDef* storage, IRasterDataset** saved) {
  return copyRaster({this, name, workspace, format, storage}, saved);
}

ComPtr<ISpatialReference> referenceOf(const Layout& layout) {
  return layout.system ? spatialReferenceOf(fromUtf8(layout.system->whole())) : unknownSpatialReference();
}

ComPtr<IRasterKeyProperties> keyPropertiesOf(const raster::Extras& extras) {
  // Each call fills a new set from the extras, so changes to it do not come back to the raster.
  // One property that cannot be set fails the whole call.
  const auto properties = create<IPropertySet>(CLSID_PropertySet);
  if (!properties) throw Failure{E_FAIL, L""};
  for (const auto& [name, value] : extras.properties)
    check(properties->SetProperty(fromUtf8(name).c_str(), Variant(std::wstring_view(fromUtf8(value)))));
  return make<KeyProperties>(properties);
}
ComPtr<IRasterColorMap> colorMapOf(const raster::Extras& extras) {
  return extras.colors.empty() ? nullptr : ComPtr<IRasterColorMap>(make<ColorMap>(extras.colors));
}

raster::Progress progressOf(ITrackCancel* cancel) {
  if (!cancel) return raster::statusOfThread();
  // The share of work done is ignored; each call only asks whether to go on, and a failing
  // Continue counts as a stop. The function holds no reference, so the tracker must outlive it.
  return [cancel](double) {
    VARIANT_BOOL goOn = VARIANT_TRUE;
    return cancel->Continue(&goOn) == S_OK && goOn;
  };
}

std::shared_ptr<CellSource> cellsOf(IUnknown* object) {
  if (const auto band = query<IRasterBand>(object)) {
    const BandOf* const own = bandOf(band.get());
    if (!own) return nullptr;
    // A band shares the cells of its whole raster, so a view with just its index makes a source
    // whose only band is band 0.
    raster::View view{own->cells, {own->index}, own->cells->layout()};
    view.layout.bands = 1;
    // A mask belongs to the whole raster: what it hides would be numbers in a band by itself.
    if (raster::isMasked(*own->cells) && !view.layout.noData) makeRoomForMissing(view.layout);
    return raster::engine().evaluate(view);
  }
  const auto raster = query<IRaster>(object);
  auto* const own = dynamic_cast<RasterObject*>(raster.get());
  return own ? own->cells() : nullptr;
}

std::shared_ptr<CellSource> numbersWithoutHidden(IRaster* raster) {
  const auto* const own = dynamic_cast<RasterObject*>(raster);
  if (!own || !raster::isMasked(*own->view().source)) return cellsOf(raster);
  // Hidden cells get the smallest PixelF64 as their number, in place of any number the raster had
  // for missing cells. Sources without a mask took the way out above and keep their type.
  raster::View shown = own->view();
  shown.layout.type = PixelF64;
  shown.layout.noData = rangeOf(PixelF64)->smallest;
  return raster::engine().evaluate(shown);
}

bool hasWholeNumbers(IUnknown* object) {
  const BandOf* const band = bandOf(query<IRasterBand>(object).get());
  const auto raster = query<IRaster>(object);
  auto* const own = dynamic_cast<RasterObject*>(raster.get());
  const auto source = band ? band->cells : own ? own->source() : nullptr;
  if (!source) return false;
  rstPixelType type = raster::outlineOf(*source).type;
  // A raster can be set to another type than its source has, so it is asked itself. It is known to
  // exist here: without a band, the source can only have come from it.
  if (!band) check(own->get_PixelType(&type));
  const auto file = std::dynamic_pointer_cast<raster::RasterFile>(source);
  // Cells of type PixelF64 count as whole when the form of their file says isLong.
  return isInteger(type) || (type == PixelF64 && file && file->form().isLong);
}

bool hasCodes(IRaster* raster) {
  const auto* const own = dynamic_cast<RasterObject*>(raster);
  if (!own) return false;
  const raster::Extras& extras = own->extras();
  // The attribute table is asked for last, so that it is fetched only when colors, hasTable and
  // the categories of the first band have not decided.
  return !extras.colors.empty() || extras.hasTable || !meaningOf(extras, 0).categories.empty() ||
         told(raster, &IRaster::get_AttributeTable);
}

Packing packingOf(IRaster* raster) {
  const auto* const own = dynamic_cast<RasterObject*>(raster);
  // Codes stand for classes and not for amounts, so they get the default packing whatever scale
  // their band names. Otherwise the first band speaks for the whole raster.
  if (!own || hasCodes(raster)) return {};
  const raster::BandMeaning meaning = meaningOf(own->extras(), 0);
  return {meaning.scale, meaning.offset};
}

bool showsStoredCells(IRaster* raster) {
  const auto* const own = dynamic_cast<RasterObject*>(raster);
  return own && own->showsStoredCells();
}

ComPtr<IRaster> rasterOf(std::shared_ptr<CellSource> cells, IRaster* origin) {
  const auto* const source = dynamic_cast<RasterObject*>(origin);
  ComPtr<IRasterDataset> dataset;
  // The new raster keeps the dataset of its origin, but gets extras only if the origin is of this
  // class. Without an origin both stay empty.
  if (origin) origin->get_RasterDataset(dataset.out());
  return make<RasterObject>(std::move(cells), std::move(dataset),
                            source ? source->extras() : raster::Extras());
}

namespace {
// The class is registered while this constant is initialized, so no other code has to mention it.
const ClassRegistration combined = registerClass<RasterObject>(CLSID_CombinedRaster, L"qiro.CombinedRaster");
}

}  // namespace qiro
