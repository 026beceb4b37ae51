// The entry points of selections by location: which features take part, and how the result is combined with
// the selection that is there.
#include "qiro/overlay/selectbylocation.h"

#include <optional>

#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/idset.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/text/told.h"
#include "qiro/copying/mapwarnings.h"
#include "qiro/copying/spatialreferences.h"
#include "src/overlay/locationmessages.h"
#include "src/overlay/locationsearch.h"
#include "src/overlay/nearestsearch.h"

namespace qiro::GP_SBL {
namespace {

constexpr double kUsualTolerance = 0.001;
constexpr auto kLastMethod = static_cast<std::int32_t>(LocationMethod::closestGeodesic);

// A call with all its arguments.
struct Request {
  // The plain pointers are borrowed: they belong to the caller, or to the entry point for the
  // reference, and have to outlive the request.
  IDataset* input;
  ComPtr<ISelectionSet> inputSelection;  // null for none that counts
  IDataset* selecting;
  // Null where the selection is not to count. Unlike the input's, an empty one is passed on as it
  // is and not turned into null.
  ComPtr<ISelectionSet> selectingSelection;
  double distance;
  qiroSelectionResultEnum resultKind;
  LocationMethod method;
  bool inSpace;  // heights count
  ISpatialReference* reference;
  ITrackCancel* trackCancel;
  std::optional<WKSEnvelope> area;  // null for everywhere
};

std::int32_t countOf(ISelectionSet* selection) {
  std::int32_t count = 0;
  if (selection) check(selection->get_Count(&count));
  return count;
}

// Points that are nearer than this are in one place: what rounding to the tolerance can do to two of them.
double toleranceOf(ISpatialReference* reference, const LocationSide& input, const LocationSide& selecting) {
  // Whether a tolerance was found is told by the value and not by the result of the calls: it
  // stays without a number until one of them fills it in.
  double tolerance = kNoValue;
  const auto known = query<ISpatialReferenceTolerance>(reference);
  if (known) known->get_XYTolerance(&tolerance);
  if (known && std::isnan(tolerance) && SUCCEEDED(known->SetDefaultXYTolerance()))
    known->get_XYTolerance(&tolerance);
  if (std::isnan(tolerance)) tolerance = kUsualTolerance;
  if (!coordinateSystemOf(reference))
    tolerance = ToleranceAmong({input.extent(), selecting.extent()}, tolerance);
  // Two points that belong in one place may each be moved by the tolerance, in opposite
  // directions: at 0.001 they end up as much as 0.002 apart.
  return 2 * tolerance;
}

// Of the layer, when it makes selections itself.
ComPtr<ISelectionSet> emptySelection(IDataset* layer, IFeatureClass* features) {
  const auto make = [](auto* rows) {
    ComPtr<ISelectionSet> selection;
    check(rows->Select(nullptr, qiroSelectionTypeIDSet, qiroSelectionOptionEmpty, nullptr, selection.out()));
    return selection;
  };
  const auto table = query<ITable>(layer);
  return table ? make(table.get()) : make(features);
}

void needIds(const LocationSide& side, IDataset* layer) {
  BString name;
  if (side.hasIds()) return;
  layer->get_Name(name.out());
  throw Failure{
      E_FAIL, L"'" + std::wstring(name.view()) +
                  L"' has no object ids, so its rows cannot be selected. Copy it to a table that has them."};
}

// That in which shapes are compared: of the data where the caller knows none, as distances on the earth need one.
ComPtr<ISpatialReference> workingReference(ISpatialReference* given, IDataset* input, IDataset* selecting) {
  // The order is the order of preference: the caller's system, then that of the input, then that
  // of the selecting data. If none is known, the given reference is still the one that is made to
  // lie like the input.
  const std::vector known{ComPtr<ISpatialReference>(given), told(input, &IGeoDataset::get_SpatialReference),
                          told(selecting, &IGeoDataset::get_SpatialReference)};
  ISpatialReference* const first = FirstKnownSystem(known);
  return lyingLike(first ? first : given, ReferenceAsItLies(input).get());
}

// Nothing is searched among features that the result cannot change.
ISelectionSet* candidatesOf(const Request& request) {
  // Subtract and And can only take rows away from the selection, so with 10 rows selected out of
  // 1000 only those 10 are searched. The other kinds may add rows and get null, for no
  // restriction.
  const bool amongSelected =
      request.resultKind == qiroSelectionResultSubtract || request.resultKind == qiroSelectionResultAnd;
  return amongSelected ? request.inputSelection.get() : nullptr;
}

// A unit of the heights in that of x and y. Data and reference have to agree where they name one; where none
// does, heights are in metres beside degrees, else in the unit of x and y.
double heightUnitOf(ISpatialReference* reference, const LocationSide& input, const LocationSide& selecting) {
  const auto system = coordinateSystemOf(reference);
  double metres = system ? system->heightUnit() : kNoValue;
  for (const double unit : {input.heightUnit(), selecting.heightUnit()}) {
    // The first unit that is known becomes the measure, and each later one has to equal it
    // exactly. This runs before the return for a missing system, so data that disagree are refused
    // even without one.
    if (std::isnan(metres)) metres = unit;
    if (!std::isnan(unit) && unit != metres) throw refuse(LocationMessage::heightUnitsDiffer);
  }
  if (!system) return 1;
  const bool degrees = system->kind() == CoordinateSystem::Kind::geographic;
  // Metres in one unit of x and y. A degree is about 0.01745 radians; times a semi-major axis of
  // 6378137 m that makes about 111319 m, so heights in metres give about 0.000009. Heights in feet
  // beside metres give 0.3048.
  const double across = degrees ? system->unit() * system->semiMajorAxis() : system->unit();
  return (std::isnan(metres) ? (degrees ? 1 : across) : metres) / across;
}

LocationSide selectingSide(const Request& request) {
  return LocationSide(request.selecting, request.selectingSelection.get(), request.reference);
}

// Serves both kinds of answer. The sides come by reference because they are made to lie alike
// here, and the caller turns the rows found into ids with the same two objects.
NearestPairs relatedRows(const Request& request, LocationSide& input, LocationSide& selecting,
                         bool allPairs) {
  Relationship relationship{request.method, request.distance,
                            toleranceOf(request.reference, input, selecting)};
  qiroGeometryType selectingType = selecting.type();
  if (request.inSpace) {
    const double heightUnit = heightUnitOf(request.reference, input, selecting);
    // If one side has no heights, the unit stays 0 and the search runs in the plane.
    // heightUnitOf() was asked before, so units that differ are refused all the same.
    if (input.hasHeights() && selecting.hasHeights()) relationship.heightUnit = heightUnit;
    // A surface in space is not made smaller.
    if (selectingType == qiroGeometryPolygon && selecting.hasHeights())
      selectingType = qiroGeometryMultiPatch;
  }
  // A class for any kind that has no shapes yet: there is nothing to select, nor to select by.
  if (selecting.type() == qiroGeometryAny || input.type() == qiroGeometryAny) return {};
  check(SelectByLocation::OperationSupported(static_cast<std::int32_t>(request.method), selectingType,
                                             input.type(), request.distance));
  if (request.area && request.area->IsEmpty()) return {};  // as areas have in common that do not meet
  // From here on a default envelope stands for everywhere. An area that is empty therefore has to
  // be answered above, or it could be taken for no limit at all.
  const WKSEnvelope area = request.area.value_or(WKSEnvelope());
  const std::vector references{input.reference(), selecting.reference()};
  WarnOfUnknownSystems(references, nullptr);
  input.takeToLieIn(FirstKnownSystem(references)), selecting.takeToLieIn(FirstKnownSystem(references));
  LocationProgress progress(request.trackCancel);
  NearestPairs found;
  if (asksForNearest(relationship)) {
    found = findNearest(input, selecting, {request.method, request.distance, allPairs}, area,
                        request.reference, progress);
  } else {
    LocationSearch search(input, selecting, relationship, area, progress);
    search.run(allPairs);
    found.pairs = search.pairs();
  }
  return found;
}

ComPtr<ISelectionSet> foundFeatures(const Request& request) {
  LocationSide input(request.input, candidatesOf(request), request.reference);
  needIds(input, request.input);
  // Rows that are selected already stay so in the union that combined() makes later, so searching
  // them again would change nothing.
  if (request.resultKind == qiroSelectionResultAdd && request.inputSelection)
    input.passOver(request.inputSelection.get());
  // The empty selection serves twice: its id set is the start for the ids found, and its target is
  // the table on which the new selection is made.
  const auto none = emptySelection(request.input, input.features());
  SortedIds ids = idsOf(idSetOf(none.get()).get());  // it knows which rows ids mean now
  LocationSide selecting = selectingSide(request);
  // Only the ids of the inputs are used, so false tells the search that not every pair is needed.
  // The list lives until the loop ends, though the object around it is a temporary.
  for (const RelatedRows& pair : relatedRows(request, input, selecting, false).pairs)
    ids.add(input.idOf(pair.input));
  ComPtr<ITable> table;
  check(none->get_Target(table.out()));
  return selectionIn(*table, make<FIDSet>(std::move(ids)).get());
}

template <class T>
std::unique_ptr<BlockArray<T>> blocksOf(const std::vector<T>& list) {
  // Add() answers false when it has no memory left. Until the list is complete the pointer owns
  // it, so a throw frees what was built.
  auto blocks = std::make_unique<BlockArray<T>>();
  for (const T& each : list) {
    if (!blocks->Add(each)) throw std::bad_alloc();
  }
  return blocks;
}

void answerPairs(const Request& request, SelectByLocation::Pairs** pairs,
                 SelectByLocation::Distances** distances) {
  // The kind of result plays no part for pairs, so the selection of the input is taken as it is
  // and not through candidatesOf().
  LocationSide input(request.input, request.inputSelection.get(), request.reference);
  LocationSide selecting = selectingSide(request);
  const NearestPairs found = relatedRows(request, input, selecting, true);
  needIds(input, request.input), needIds(selecting, request.selecting);
  std::vector<qiroRelationPair> related;
  for (const RelatedRows& pair : found.pairs)
    related.push_back({objectIdOf(input.idOf(pair.input)), objectIdOf(selecting.idOf(pair.selecting))});
  const bool asksNearest = asksForNearest({request.method, request.distance});
  // Distances stand at the same places as their pairs, so the pairs of a search for the nearest
  // must keep their order; sorting them alone would give them the distances of others.
  if (!asksNearest) std::ranges::sort(related);  // ids and numbers may have other orders
  auto list = blocksOf(related);
  // The pairs are handed over last, when nothing can throw any more; the caller owns both lists
  // from then on.
  if (distances && asksNearest) *distances = blocksOf(found.distances).release();
  *pairs = list.release();
}

ComPtr<ISelectionSet> combined(const Request& request, ComPtr<ISelectionSet> found) {
  // The place in the list is the number of the result kind, so the order has to follow that
  // enumeration. New returns before the lookup. For Add, the union also brings back the rows that
  // foundFeatures() passed over.
  constexpr qiroSetOperation operations[] = {qiroSetUnion, qiroSetUnion, qiroSetDifference,
                                             qiroSetIntersection, qiroSetSymDifference};
  if (request.resultKind == qiroSelectionResultNew || !request.inputSelection) return found;
  ComPtr<ISelectionSet> result;
  check(request.inputSelection->Combine(found.get(), operations[request.resultKind], result.out()));
  return result;
}

// Has to be asked with the number that the caller gave: methodInForce() turns both methods into
// intersect, and only Request::inSpace remembers them.
bool isInSpace(std::int32_t method) {
  return method == static_cast<std::int32_t>(LocationMethod::intersect3D) ||
         method == static_cast<std::int32_t>(LocationMethod::withinADistance3D);
}

// Relationships in space hold in the plane where no heights are known.
LocationMethod methodInForce(std::int32_t method) {
  // Within a distance is an intersect that carries a distance, which meets() tests, so one method
  // serves for four numbers.
  switch (static_cast<LocationMethod>(method)) {
    case LocationMethod::intersect3D:
    case LocationMethod::withinADistance:
    case LocationMethod::withinADistance3D:
      return LocationMethod::intersect;
    default:
      return static_cast<LocationMethod>(method);
  }
}

// The selection that a layer shows, if it counts.
ComPtr<ISelectionSet> selectionOf(ILayer* layer) {
  const auto use = query<ILayerSelectionUse>(layer);
  const auto owner = query<ILayerSelection>(layer);
  VARIANT_BOOL counts = VARIANT_FALSE;
  ComPtr<ISelectionSet> selection;
  if (use && owner && SUCCEEDED(use->get_UsesLayerSelection(&counts)) && counts)
    check(owner->get_SelectionSet(selection.out()));
  return selection;
}

}  // namespace

HRESULT SelectByLocation::SelectFeaturesFromLayer(IDataset* input, ISelectionSet* inputSelection,
                                                  VARIANT_BOOL useInputSelection, IDataset* selecting,
                                                  ISelectionSet* selectingSelection,
                                                  VARIANT_BOOL useSelectingSelection, bool selectedOnly,
                                                  double searchDistance, qiroSelectionResultEnum resultKind,
                                                  std::int32_t method, ISpatialReference* reference,
                                                  ISelectionSet** selection, ITrackCancel* trackCancel,
                                                  Pairs** pairs, Distances** distances, IEnvelope* extent) {
  SetErrorInfo(0, nullptr);  // what earlier calls have left is not about this one
  if (!reference) return reportError(E_FAIL, L"There is no coordinate system to compare the features in.");
  if (!input || !selecting || (!selection && !pairs)) return E_POINTER;
  // Results are null before any work is done, so a failure leaves no stale pointer behind. With
  // pairs asked for, selection is not touched and may be null.
  if (pairs)
    *pairs = nullptr;
  else
    *selection = nullptr;
  if (distances) *distances = nullptr;
  const HRESULT hr = answer([&]() -> HRESULT {
    if (method < 0 || method > kLastMethod) return refuse(LocationMessage::notSupported);
    const auto working = workingReference(reference, input, selecting);
    // An input selection without rows is treated as none, and for Add everything found is then the
    // result. The selecting one counts only if both flags ask for it.
    Request request{input,
                    useInputSelection && countOf(inputSelection) > 0 ? inputSelection : nullptr,
                    selecting,
                    selectedOnly && useSelectingSelection ? selectingSelection : nullptr,
                    EnableSearchDistance(method) ? searchDistance : 0.0,
                    resultKind,
                    methodInForce(method),
                    isInSpace(method),
                    working.get(),
                    trackCancel,
                    {}};
    if (extent) {
      // Project() changes the envelope in place, so a copy is taken and the caller's stays as it
      // was.
      const auto area = cloneOf(ComPtr<IEnvelope>(extent));
      check(query<IGeometry>(area)->Project(working.get()));
      request.area = envelopeOf(area.get());
    }
    if (pairs) return answerPairs(request, pairs, distances), S_OK;
    const bool needsSelection =
        resultKind == qiroSelectionResultSubtract || resultKind == qiroSelectionResultAnd;
    // Nothing can be taken from or kept of a selection that is not there, so the given one is
    // handed back without a search.
    if (needsSelection && !request.inputSelection)
      return ComPtr<ISelectionSet>(inputSelection).copyTo(selection);
    return combined(request, foundFeatures(request)).copyTo(selection);
  });
  return hr == E_OUTOFMEMORY ? refuse(LocationMessage::outOfMemory, hr) : hr;
}

HRESULT SelectByLocation::SelectFeaturesFromLayer(
    IDataset* input, ISelectionSet* inputSelection, VARIANT_BOOL useInputSelection, IDataset* selecting,
    ISelectionSet* selectingSelection, VARIANT_BOOL useSelectingSelection, bool selectedOnly,
    double searchDistance, qiroSelectionResultEnum resultKind, std::int32_t method,
    ISpatialReference* reference, ISelectionSet** selection, ITrackCancel* trackCancel, Pairs** pairs) {
  return SelectFeaturesFromLayer(input, inputSelection, useInputSelection, selecting, selectingSelection,
                                 useSelectingSelection, selectedOnly, searchDistance, resultKind, method,
                                 reference, selection, trackCancel, pairs, nullptr, nullptr);
}

HRESULT SelectByLocation::SelectFeaturesFromLayer(ILayer* input, ILayer* selecting, bool selectedOnly,
                                                  double searchDistance, qiroSelectionResultEnum resultKind,
                                                  std::int32_t method, ISpatialReference* reference,
                                                  ISelectionSet** selection, ITrackCancel* trackCancel,
                                                  Pairs** pairs, Distances** distances, IEnvelope* extent) {
  ComPtr<ISelectionSet> inputSelection, selectingSelection;
  // Reading the selections can throw, so it needs an answer() of its own before the call below.
  RETURN_IF_FAILED(answer([&] {
    inputSelection = selectionOf(input);
    selectingSelection = selectionOf(selecting);
  }));
  // A layer's selection counts as soon as selectionOf() gives one; for the selecting layer
  // selectedOnly still has the last word.
  return SelectFeaturesFromLayer(query<IDataset>(input).get(), inputSelection.get(),
                                 toVariantBool(inputSelection != nullptr), query<IDataset>(selecting).get(),
                                 selectingSelection.get(), toVariantBool(selectingSelection != nullptr),
                                 selectedOnly, searchDistance, resultKind, method, reference, selection,
                                 trackCancel, pairs, distances, extent);
}

HRESULT SelectByLocation::SelectFeaturesFromLayer(ILayer* input, ILayer* selecting, bool selectedOnly,
                                                  double searchDistance, qiroSelectionResultEnum resultKind,
                                                  std::int32_t method, ISpatialReference* reference,
                                                  ISelectionSet** selection, ITrackCancel* trackCancel,
                                                  Pairs** pairs) {
  return SelectFeaturesFromLayer(input, selecting, selectedOnly, searchDistance, resultKind, method,
                                 reference, selection, trackCancel, pairs, nullptr, nullptr);
}

}  // namespace qiro::GP_SBL
