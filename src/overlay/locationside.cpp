/*
 * Reads the features of a layer one at a time and gives their boxes and shapes in the system of
 * comparison. Both kinds of find() build a filter and pass it to search(), which opens a cursor;
 * next() then moves to the next usable feature, and the number, box and shape are those of this
 * one until it moves again. The search projects the shapes, unless taken_ is set: then they come
 * as stored and readShape() projects them. A failure that belongs to one feature leaves it out
 * with a warning, and others end the call.
 */
#include "src/overlay/locationside.h"

#include "platform/carto/layer.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/dataset.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/rowkey.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/spatialreferenceenvironment.h"
#include "platform/text/errortext.h"
#include "platform/text/told.h"
#include "qiro/copying/awareness.h"
#include "qiro/copying/spatialreferences.h"
#include "src/overlay/locationmessages.h"

namespace qiro {
namespace {

ComPtr<IFeatureClass> featuresOf(IDataset* layer) {
  ComPtr<IFeatureClass> features;
  const auto own = query<IFeatureLayer>(layer);
  const auto shown = query<IGeoFeatureLayer>(layer);
  // Cleared first, so that a reason left on this thread by earlier work is not taken for this
  // layer's.
  SetErrorInfo(0, nullptr);  // a layer whose data cannot be opened leaves the reason, and answers none
  if (own)
    check(shown ? shown->get_DisplayFeatureClass(features.out()) : own->get_FeatureClass(features.out()));
  if (!features) throw explain(E_FAIL, L"The data of a layer cannot be opened.");
  return features;
}

}  // namespace

LocationSide::LocationSide(IDataset* layer, ISelectionSet* selection, ISpatialReference* reference)
    : layer_(layer), selection_(selection), reference_(reference), features_(featuresOf(layer)) {
  BString id;
  {
    const KeptError quiet;  // views have no ids
    hasIds_ = SUCCEEDED(features_->get_OIDFieldName(id.out())) && !id.IsEmpty();
  }
  check(features_->get_ShapeFieldName(shapeField_.out()));
  fields_ = hasIds_ ? BString((String(id.c_str()) + L"," + shapeField_.c_str()).c_str()) : shapeField_;
  ownExtent_ = ExtentAsItLies(features_.get());
  own_ = asItLies(told(features_, &IGeoDataset::get_SpatialReference).get(), ownExtent_);
  // With taken_ set, readShape() projects the shapes instead of leaving it to the search.
  if (const auto system = coordinateSystemOf(own_.get()); system && system->isTurned()) taken_ = own_;
  isProjected_ = !isSameSystem(own_.get(), reference);
  check(features_->get_ShapeType(&type_));
  if (type_ != qiroGeometryAny) return;
  // The search needs the fields and systems set above. When no feature has a usable shape, the
  // type stays the one for any kind.
  find(WKSEnvelope());
  while (type_ == qiroGeometryAny && next()) {
    if (hasShape()) type_ = shape().type;
  }
}

void LocationSide::takeToLieIn(ISpatialReference* system) {
  // Nothing changes for data that names its own system, or when the given one is that of
  // comparison and there is nothing to project.
  if (!system || coordinateSystemOf(own_.get()) || isSameSystem(system, reference_.get())) return;
  taken_ = ComPtr<ISpatialReference>(system);
  isProjected_ = true;
}

bool LocationSide::hasHeights() const {
  VARIANT_BOOL hasZ = VARIANT_FALSE, hasM = VARIANT_FALSE;
  check(FeatureClassHasZM(features_.get(), &hasZ, &hasM));
  return hasZ != VARIANT_FALSE;
}

std::int32_t LocationSide::count() const {
  std::int32_t count = 0;
  // Features that next() passes over are counted too, so this suits a progress bar rather than a
  // result.
  check(selection_ ? selection_->get_Count(&count) : features_->FeatureCount(nullptr, &count));
  return count;
}

void LocationSide::passOver(ISelectionSet* features) { passedOver_ = idsOf(idSetOf(features).get()).list(); }

double LocationSide::heightUnit() const {
  const auto system = coordinateSystemOf(own_.get());
  return system ? system->heightUnit() : kNoValue;
}

WKSEnvelope LocationSide::extent() const {
  if (ownExtent_.IsEmpty()) return {};
  const auto extent = makeEnvelope(ownExtent_, (taken_ ? taken_ : own_).get());
  check(query<IGeometry>(extent)->Project(reference_.get()));
  WKSEnvelope box = envelopeOf(extent.get());
  // Its sides bend between the places that were projected.
  if (isProjected_) box.Expand(1.1, 1.1, true);
  return box;
}

ComPtr<IQueryFilter> LocationSide::filterFor(const CLSID& kind) const {
  auto filter = create<IQueryFilter>(kind);
  if (!filter) throw Failure{E_FAIL, L"There are no query filters."};
  check(filter->put_SubFields(fields_));
  if (!taken_) check(filter->putref_OutputSpatialReference(shapeField_, reference_.get()));
  // Those that are taken to lie elsewhere than they say come as they are, and are compared from there on.
  if (!taken_) check(query<IFilterExtended>(filter)->put_FilterTolerance(kAsCompared));
  return filter;
}

void LocationSide::find(const WKSEnvelope& area) {
  // Reading all in its order is much faster than looking up a good part of it in an index.
  WKSEnvelope covered = extent();
  // Taken before Intersect() shrinks the box. Where the class covers 100, a common part of 30
  // gives 120 and all is read; one of 20 gives 80 and the spatial filter is used.
  const double all = covered.Area();
  covered.Intersect(area);
  // Numbers left from an earlier search of a view would hide features from next().
  wanted_.clear();
  // A view is read whole because its numbers are places in the order, which a narrower search
  // would count differently. With taken_ the stored coordinates do not lie in the system of the
  // box.
  if (!hasIds_ || taken_ || area.IsEmpty() || covered.Area() * 4 > all)
    return search(filterFor(CLSID_QueryFilter).get());
  const auto filter = query<ISpatialFilter>(filterFor(CLSID_SpatialFilter));
  const auto box = makeEnvelope(area, reference_.get());
  check(filter->putref_Geometry(query<IGeometry>(box).get()));
  check(filter->put_SpatialRel(qiroSpatialRelEnvelopeIntersects));
  search(filter.get());
}

// Features come in the order of the source, not of the list. The list must not be empty: for a
// view that would mean all.
void LocationSide::find(const std::vector<RowNumber>& numbers) {
  const auto filter = filterFor(CLSID_QueryFilter);
  if (hasIds_) {
    SortedIds ids;
    for (const RowNumber number : numbers) ids.add(idOf(number));
    check(query<IFilterFIDSet>(filter)->putref_FIDSet(make<FIDSet>(std::move(ids)).get()));
  } else {
    // The view is read whole again, and must bring its rows in the same order as before for the
    // numbers to fit.
    wanted_ = numbers;
    std::ranges::sort(wanted_);
  }
  search(filter.get());
}

void LocationSide::search(IQueryFilter* filter) {
  feature_.reset(), geometry_.reset(), cursor_.reset();
  place_ = -1;
  if (selection_) {
    ComPtr<ICursor> rows;
    BString shown;  // some may be hidden since they were selected
    check(definition()->get_WhereClause(shown.out()));
    check(filter->put_WhereClause(shown));
    check(selection_->Search(filter, VARIANT_TRUE, rows.out()));
    cursor_ = query<IFeatureCursor>(rows);
  } else if (const auto layer = query<IFeatureSearch>(layer_)) {
    check(layer->SearchFeatures(filter, VARIANT_TRUE, cursor_.out()));
  } else if (const auto other = query<IFeatureSearchSecond>(layer_)) {
    check(other->SearchFeatures(filter, VARIANT_TRUE, cursor_.out()));
  } else {
    check(features_->Search(filter, VARIANT_TRUE, cursor_.out()));
  }
  if (!cursor_) throw Failure{E_FAIL, L"The features of a layer cannot be read."};
}

bool LocationSide::next() {
  for (;;) {
    geometry_.reset();
    const HRESULT found = cursor_->NextFeature(feature_.out());
    check(found);
    // The end comes as a success code other than S_OK, which check() lets pass.
    if (found != S_OK) return false;
    ComPtr<IEnvelope> extent;
    if (hasIds_) {
      const std::int64_t id = keyOf(*feature_);
      if (std::ranges::binary_search(passedOver_, id)) continue;
      number_ = numbers_.of(id);
    } else {
      // Counted before the test for wanted numbers, so that a row has the same number in each
      // search.
      number_ = RowNumber(++place_);
      if (!wanted_.empty() && !std::ranges::binary_search(wanted_, number_)) continue;
    }
    // With taken_ the box is known only once the shape is projected; otherwise the extent of the
    // feature will do and its shape is not read yet.
    if (taken_ && !isAnswered(readShape())) continue;
    if (!isAnswered(taken_ ? geometry_->get_Envelope(extent.out()) : feature_->get_Extent(extent.out())))
      continue;
    box_ = envelopeOf(extent.get());
    if (!box_.IsEmpty()) return true;
  }
}

// What a feature alone is to blame for ends nothing but its part.
bool LocationSide::isAnswered(HRESULT result) {
  if (result != E_FAIL) return check(result), true;
  leaveOut(number_, std::wstring(takeErrorText().view()));
  return false;
}

HRESULT LocationSide::readShape() {
  RETURN_IF_FAILED(feature_->get_Shape(geometry_.out()));
  // Data without a system is taken to lie in the common one already: it is given that reference,
  // and its coordinates stay as they are.
  const bool isLoose = geometry_ && !coordinateSystemOf(own_.get());
  if (!taken_) return isLoose ? geometry_->putref_SpatialReference(reference_.get()) : S_OK;
  // A copy, so that the new reference and the projection do not alter the geometry that the
  // feature handed out. A missing one becomes an empty envelope, whose box next() passes over.
  geometry_ = geometry_ ? cloneOf(geometry_) : query<IGeometry>(makeEnvelope({}, nullptr));
  RETURN_IF_FAILED(geometry_->putref_SpatialReference(taken_.get()));
  return project(geometry_.get(), reference_.get(), kAsCompared);
}

bool LocationSide::hasShape() {
  if (!geometry_ && !isAnswered(readShape())) return false;
  const Shape* const shape = shapeOf(geometry_.get());
  // A shape of an unknown kind passes here, and shape() throws for it.
  const bool isSound = !shape || std::ranges::all_of(shape->xy, [](WKSPoint at) {
    return std::isfinite(at.X) && std::isfinite(at.Y);
  });
  if (!isSound) leaveOut(number_, L"Its shape has coordinates that are no numbers.");
  return isSound;
}

void LocationSide::leaveOut(RowNumber number, const std::wstring& reason) {
  constexpr std::size_t kMostNamed = 20;
  // The 21st feature brings the size to 21 and gets the closing message below; after that this
  // line ends each call.
  if (leftOut_.size() > kMostNamed || !leftOut_.insert(number).second) return;
  BString name;
  layer_->get_Name(name.out());
  const std::wstring layer = L"'" + std::wstring(name.view()) + L"'";
  if (leftOut_.size() > kMostNamed)
    return warn(L"More features of " + layer + L" take no part in the selection.");
  // Places in a view start at 0 but are shown from 1.
  warn(L"Feature " + std::to_wstring(hasIds_ ? idOf(number) : static_cast<std::int64_t>(number) + 1) +
       L" of " + layer + L" takes no part in the selection. " + reason);
}

ComPtr<IQueryFilter> LocationSide::definition() const {
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  BString where;
  if (const auto layer = query<ILayerDefinition>(layer_)) check(layer->get_DefinitionExpression(where.out()));
  check(filter->put_WhereClause(where.c_str()));
  return filter;
}

IGeometry* LocationSide::geometry() {
  if (!geometry_) check(readShape());
  return geometry_.get();
}

const Shape& LocationSide::shape() {
  const Shape* const shape = shapeOf(geometry());
  if (!shape) throw Failure{E_FAIL, L"A feature has a shape of an unknown kind."};
  return *shape;
}

}  // namespace qiro
