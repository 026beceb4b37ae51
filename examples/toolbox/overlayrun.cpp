/*
 * Runs one overlay from checked inputs to committed output. execute places the inputs in a common
 * system, finds the area to work in, names the features that must be left out, and then either
 * hands itself to the topology engine or, for points whose covered ids are already known, writes
 * them directly. Both ways read through Find or search, Next and Load, and pass their results
 * through Write to OverlayOutput. Each layer holds its own open cursor and current row, so the
 * order of these calls matters. Layers have to be opened before the run is made.
 */
#include "overlayrun.h"

#include "platform/com/createinstance.h"
#include "platform/com/losses.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/tableview.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/operations.h"
#include "platform/text/errortext.h"
#include "qiro/copying/areafilters.h"
#include "qiro/copying/selections.h"
#include "qiro/copying/spatialreferences.h"
#include "qiro/copying/transactions.h"
#include "qiro/toolbase/givenextent.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace sample {
namespace {

// The array holds the addresses of the layers themselves, so the vector must not grow or move
// while the array is in use.
BaseArray<InputObject*> inputsOf(std::vector<OverlayLayer>& layers) {
  BaseArray<InputObject*> inputs;
  for (OverlayLayer& layer : layers) inputs.Add(&layer);
  return inputs;
}

ComPtr<ISpatialReference> referenceOf(OverlayBase& overlay) {
  ComPtr<ISpatialReference> reference;
  overlay.GetSpatialRef(reference.out());
  return reference;
}

// The work may lie in the numbers of the first layer.
ComPtr<ISpatialReference> storedReferenceOf(OverlayBase& overlay) {
  ComPtr<ISpatialReference> reference;
  overlay.GetOutputSpatialRef(reference.out());
  return reference;
}

}  // namespace

// After findType, a type that is still qiroGeometryAny means that no shape was found to judge by;
// such a layer is accepted. Other types need a dimension that the engine knows, and the rest is
// refused with the name of the layer.
HRESULT OverlayLayer::open(IGPValue* value, IGPUtilities* utilities) {
  RETURN_IF_FAILED(GPFunctionBase::DecodeFeatureLayerWithMapping(value, utilities, featureClass.out(),
                                                                 filter.out(), fieldInfo.out()));
  // Such ids have no room in the engine: the rows are kept until their pieces are written, as those of views.
  haveIdsRoom = !HasLargeIds(query<ITable>(featureClass).get());
  RETURN_IF_FAILED(findType());
  if (type == qiroGeometryAny || Shape(type).dimension() >= 0) return S_OK;
  return reportError(E_INVALIDARG,
                     L"The shapes of '" + name() +
                         L"' are no points, lines or polygons, but of a kind that cannot be laid over "
                         L"others.");
}

// Tables of other programs often hold geometries of any kind: the first feature tells which it is.
HRESULT OverlayLayer::findType() {
  RETURN_IF_FAILED(featureClass->get_ShapeType(&type));
  if (type != qiroGeometryAny) return S_OK;
  ComPtr<IFeatureCursor> features;
  ComPtr<IFeature> first;
  ComPtr<IGeometry> shape;
  RETURN_IF_FAILED(featureClass->Search(filter.get(), VARIANT_TRUE, features.out()));
  // Features without a shape say nothing about the type, so the search goes on to the first one
  // that has a shape. If there is none, the type stays as it was declared.
  while (!shape && features->NextFeature(first.out()) == S_OK)
    RETURN_IF_FAILED(first->get_Shape(shape.out()));
  return shape ? shape->get_GeometryType(&type) : S_OK;
}

// Gives an empty name for a class that is no dataset.
std::wstring OverlayLayer::name() const {
  BString name;
  if (const auto dataset = query<IDataset>(featureClass)) dataset->get_Name(name.out());
  return std::wstring(name.view());
}

// Shapes of inputs without a coordinate system lie in that of the others.
HRESULT OverlayRun::placeInputs() {
  // All references are gathered before any layer is placed, because a layer without a system takes
  // one from the others, which may come later in the list.
  std::vector<ComPtr<ISpatialReference>> references(task_.layers.size());
  for (std::size_t i = 0; i < references.size(); ++i)
    RETURN_IF_FAILED(
        query<IGeoDataset>(task_.layers[i].featureClass)->get_SpatialReference(references[i].out()));
  return answer([&] {
    for (OverlayLayer& layer : task_.layers)
      layer.shapes = TakenToLieIn(FirstKnownSystem(references), layer.featureClass.get());
    // The extent picks features of the first layer as for all other tools: by the numbers of their own system.
    OverlayLayer& first = task_.layers[0];
    const auto table = query<ITable>(first.shapes);
    const auto extent = givenExtentFor(task_.environments, query<IUnknown>(first.featureClass).get());
    // Without a usable extent the first layer stays whole.
    if (!extent || envelopeOf(extent.get()).IsEmpty() || !table || !isViewable(*table)) return;
    TableView inExtent;
    inExtent.allFields = inExtent.isForOwner = true;
    // The view selects by the stored numbers of the feature class, so the extent is first brought
    // into those.
    inExtent.area = InNumbersOf(first.featureClass.get(), query<IGeometry>(extent).get());
    // Only shapes becomes the narrower view. featureClass stays the original, which OverlayOutput
    // reads attributes from.
    first.shapes = query<IFeatureClass>(viewOf(*table, inExtent));
  });
}

// The base is built before the members, so both references can be asked of it here.
OverlayRun::OverlayRun(const OverlayTask& task)
    : OverlayBase(inputsOf(task.layers), nullptr, task.output,
                  GPFunctionBase::GetOutputSpatialRef(task.environments).get(), task.operation, 0, 0, 0,
                  task.cancel, task.messages, GPFunctionBase::GetAOI(task.environments, nullptr).get(),
                  GPFunctionBase::GetAOIType(task.environments)),
      task_(task),
      reference_(referenceOf(*this)),
      output_(task_, storedReferenceOf(*this).get()) {}

// The checks come before the transaction, so an empty area or an unfit input ends the run before
// the output is touched. Later failures return without reaching Commit. finish has to precede
// Commit, since it writes the last batch.
HRESULT OverlayRun::execute(int keep) {
  RETURN_IF_FAILED(placeInputs());
  RETURN_IF_FAILED(findArea());
  RETURN_IF_FAILED(checkInputs());
  for (std::int32_t input = 0; input < static_cast<std::int32_t>(task_.layers.size()); ++input)
    RETURN_IF_FAILED(nameUnplaced(input));
  const auto transaction = startTransaction(query<IDataset>(task_.output).get(), task_.environments);
  Losses losses(task_.layers[0].name());
  // Links the output fields of the second and later layers to the layers' names. The range check
  // keeps out records whose index stands for no layer.
  for (const FieldMapObject* record : task_.records)
    if (record->inputIndex > 0 && static_cast<std::size_t>(record->inputIndex) < task_.layers.size())
      losses.belongs(record->outputFieldName.str(),
                     task_.layers[static_cast<std::size_t>(record->inputIndex)].name());
  RETURN_IF_FAILED(output_.open(*this));
  // Covered ids given with the task make the engine unnecessary.
  RETURN_IF_FAILED(task_.covered ? writeCovered() : runEngine(keep));
  RETURN_IF_FAILED(output_.finish());
  RETURN_IF_FAILED(transaction->Commit());
  losses.done();
  return S_OK;
}

// Features outside of it take no part: they are neither read nor projected. The extent of the settings picks
// features of the first layer; all that meets these counts.
HRESULT OverlayRun::findArea() {
  ComPtr<IEnvelope> processed;
  TE_Mbr overlap{};
  double tolerance = 0;
  // S_OK means that there is a box to narrow the work to; any other success means none, and the
  // whole extent is taken as the meeting box below.
  const HRESULT limited = QueryMBR(&overlap);
  RETURN_IF_FAILED(limited);
  GetFuzzyTol(&tolerance);
  GetEnvelope(processed.out());
  area_ = envelopeOf(processed.get());
  // Widened before it is cut, so that features within the tolerance of the edge still count. With
  // 0 to 10, a tolerance of 0.5 and an overlap from 4 to 20, the area runs from 4 to 10.5.
  area_.Expand(tolerance, tolerance, false);
  if (limited != S_OK) GetExtent(&overlap.xMin, &overlap.yMin, &overlap.xMax, &overlap.yMax);
  meeting_ = {overlap.xMin, overlap.yMin, overlap.xMax, overlap.yMax};
  if (limited == S_OK) area_.Intersect(meeting_);
  return area_.IsEmpty() ? GP_E_EMPTY_OUTPUT : S_OK;
}

// A success other than S_OK also refuses the layer, except where it declares shapes of any kind:
// there findType has looked at a real shape instead.
HRESULT OverlayRun::checkInputs() {
  for (const OverlayLayer& layer : task_.layers) {
    TE_FTYPE kind = te_noFeatures;
    qiroGeometryType declared = qiroGeometryNull;
    const HRESULT taken = CheckFeatureClass(layer.featureClass.get(), &kind, {});
    RETURN_IF_FAILED(taken);
    RETURN_IF_FAILED(layer.featureClass->get_ShapeType(&declared));
    if (taken != S_OK && declared != qiroGeometryAny)
      return reportError(E_FAIL, L"The features of '" + layer.name() + L"' cannot be overlaid.");
  }
  return S_OK;
}

// Features without a shape lie nowhere, and where a damaged one lies is not known: no search in an area finds them, and nobody
// would miss them. Mostly all are found everywhere, and then none is read for this.
HRESULT OverlayRun::nameUnplaced(std::int32_t input) {
  // Finite bounds, so that shapes with infinite coordinates fall outside as well.
  constexpr WKSEnvelope kAll{-1e300, -1e300, 1e300, 1e300};
  OverlayLayer& layer = task_.layers[static_cast<std::size_t>(input)];
  const auto& features = layer.featureClass;
  ComPtr<ISpatialFilter> everywhere;
  std::int32_t all = 0, placed = 0, id = 0;
  // Works on a copy: the layer's own conditions apply to both counts, and its filter stays without
  // an area.
  if (layer.filter) CopyQFtoSF(layer.filter.get(), everywhere.out());
  if (!everywhere) everywhere = create<ISpatialFilter>(CLSID_SpatialFilter);
  RETURN_IF_FAILED(everywhere->putref_Geometry(query<IGeometry>(makeEnvelope(kAll, nullptr)).get()));
  RETURN_IF_FAILED(everywhere->put_SpatialRel(qiroSpatialRelEnvelopeIntersects));
  RETURN_IF_FAILED(features->FeatureCount(layer.filter.get(), &all));
  RETURN_IF_FAILED(features->FeatureCount(everywhere.get(), &placed));
  // With 100 features of which 98 are found, the two others are looked for below by reading all of
  // them.
  if (all == placed) return S_OK;

  ComPtr<IFeatureCursor> rows;
  ComPtr<IFeature> row;
  ComPtr<IEnvelope> extent;
  HRESULT next = S_OK;
  Tally leftOut;
  RETURN_IF_FAILED(features->Search(layer.filter.get(), VARIANT_TRUE, rows.out()));
  while ((next = rows->NextFeature(row.out())) == S_OK) {
    RETURN_IF_FAILED(GPFunctionBase::CheckTrackCancel(task_.cancel, task_.messages));
    // E_FAIL marks a damaged feature, which is treated further down. The others are judged by
    // their box, and features that lie within the bounds add nothing to the tally.
    if (row->get_Extent(extent.out()) != E_FAIL) {
      const WKSEnvelope box = envelopeOf(extent.get());
      if (box.IsEmpty())
        leftOut.add({}, L"left out for want of a shape");
      else if (kAll.Disjoint(box))
        leftOut.add({}, L"left out for want of a finite place");
      continue;
    }
    // The text is taken before the id is asked for, as a failure there could replace it. It is
    // then set again, because leaveOut takes it from the same place.
    const String why = takeErrorText();
    if (FAILED(row->get_OID(&id))) id = TE_Feature::noId;
    reportError(E_FAIL, why.view());
    RETURN_IF_FAILED(leaveOut(input, id));
  }
  RETURN_IF_FAILED(next);
  const Losses ofLayer(layer.name());
  for (const Tally::Told& told : leftOut.take()) Losses::tell(told.clause);
  return S_OK;
}

// The engine has to be started before the graph is created and opened, and the graph is deleted
// before the engine stops. The reading and writing happen inside TE_Overlay, which calls back into
// this object.
HRESULT OverlayRun::runEngine(int keep) {
  Graphs graphs;
  std::int32_t counter = 0, low = -1, high = -1;
  GPFunctionBase::GetMemoryLimits(task_.environments, &low, &high);
  SetMemoryLimits(low, high);
  if (const TE_Status started = StartEngine(); started.code) return GenerateError(started);
  CreateGraph(graphs, counter);
  if (const TE_Status opened = OpenGraph(); opened.code) return GenerateError(opened);
  TE_GraphParams params{};
  PopulateParams(-1.0, &params);
  params.extent = {area_.XMin, area_.YMin, area_.XMax, area_.YMax};  // nothing is found in tiles beyond it
  SetCurrentLevel(GetTileLevel());
  const TE_Status status = TE_Overlay(m_graph, params, static_cast<std::int32_t>(task_.layers.size()),
                                      GetTileLevel(), keep, *this);
  DeleteGraph(graphs);
  StopEngine();
  constexpr std::int32_t ownFailure = 4;
  // For a failure of the callbacks, such as a cancelled run, the code already is an HRESULT and
  // goes back unchanged. Other statuses are translated by GenerateError.
  return status.kind == ownFailure ? status.code : GenerateError(status);
}

// Writes the points of the first layer whose ids are in task_.covered, without the engine. They go
// through the same Next, Load and Write, so the area, damaged features and cancelling are treated
// alike.
HRESULT OverlayRun::writeCovered() {
  OverlayLayer& points = task_.layers[0];
  ComPtr<IFIDSet> shown;
  // The filter is cloned before ids are put into it, so that the object it came from keeps its own
  // selection.
  points.filter = points.filter ? cloneOf(points.filter) : create<IQueryFilter>(CLSID_QueryFilter);
  RETURN_IF_FAILED(query<IFilterFIDSet>(points.filter)->get_FIDSet(shown.out()));
  SortedIds ids = idsOf(idSetOf(task_.covered).get());
  // A selection that exists already still holds: covered 2, 3, 5 and selected 1, 2, 3 leave 2, 3.
  if (shown) ids = SortedIds::combine(ids, idsOf(shown.get()), qiroSetIntersection);
  const auto wanted = make<FIDSet>(std::move(ids));
  RETURN_IF_FAILED(query<IFilterFIDSet>(points.filter)->putref_FIDSet(wanted.get()));
  // This makes search ask for all fields and Load attach the row to the point, so OverlayOutput
  // need not fetch it a second time. It has to be set before the search.
  points.haveIdsRoom = false;  // the rows are read once, and written soon

  std::int32_t id = 0;
  TE_Mbr box{};
  HRESULT next = search(points, nullptr);  // Next passes over those outside of the area
  while (SUCCEEDED(next) && (next = Next(0, &id, &box)) == S_OK) {
    TE_Feature point;
    point.id = id;
    RETURN_IF_FAILED(Load(0, point));
    const TE_Feature* const from = &point;
    // A point that Load left out has an empty shape and is skipped. The shape is passed as a copy,
    // because add still measures the original through from.
    if (!point.shape.isEmpty()) RETURN_IF_FAILED(Write(te_covered, Shape(point.shape), &from, 1));
  }
  RETURN_IF_FAILED(next);
  // Ids do not come again: those that are there now were there before.
  const auto all = create<IQueryFilter>(CLSID_QueryFilter);
  std::int32_t count = 0, left = 0;
  // Counts by ids alone, without the area or other conditions, so points that were merely passed
  // over do not look deleted. If 40 were wanted and 39 are there, the run is refused.
  RETURN_IF_FAILED(query<IFilterFIDSet>(all)->putref_FIDSet(wanted.get()));
  RETURN_IF_FAILED(wanted->Count(&count));
  RETURN_IF_FAILED(points.featureClass->FeatureCount(all.get(), &left));
  return left == count ? S_OK : refuseDeleted();
}

// Starts a new search for one input and drops the former one with its row. If the box misses the
// input's area, no cursor is opened, and Next then reports the end at once.
HRESULT OverlayRun::Find(std::int32_t input, const TE_Mbr& box) {
  OverlayLayer& layer = task_.layers[static_cast<std::size_t>(input)];
  WKSEnvelope wanted{box.xMin, box.yMin, box.xMax, box.yMax};
  wanted.Intersect(areaOf(input));
  layer.row.reset(), layer.rows.reset();
  return wanted.IsEmpty() ? S_OK : search(layer, makeEnvelope(wanted, reference_.get()).get());
}

HRESULT OverlayRun::search(OverlayLayer& layer, IEnvelope* area) {
  BString shapeName, idName;
  ComPtr<ISpatialFilter> filter;
  RETURN_IF_FAILED(layer.featureClass->get_ShapeFieldName(shapeName.out()));
  // The layer's own conditions are copied, so its filter is not changed by the area and fields set
  // here.
  if (layer.filter) CopyQFtoSF(layer.filter.get(), filter.out());
  if (!filter) filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  // The attributes are read when a piece is written, unless the row cannot be found again.
  layer.hasIds =
      layer.haveIdsRoom && SUCCEEDED(layer.featureClass->get_OIDFieldName(idName.out())) && !idName.IsEmpty();
  const String fields = String(idName) + L"," + shapeName.c_str();
  // With ids, only two fields are read, such as OBJECTID,SHAPE. Otherwise the row itself has to
  // carry all attributes, since nothing could fetch them later.
  RETURN_IF_FAILED(filter->put_SubFields(layer.hasIds ? fields.c_str() : L"*"));
  if (area) RETURN_IF_FAILED(filter->putref_Geometry(query<IGeometry>(area).get()));
  RETURN_IF_FAILED(filter->put_SpatialRel(qiroSpatialRelEnvelopeIntersects));
  RETURN_IF_FAILED(filter->putref_OutputSpatialReference(shapeName, reference_.get()));
  RETURN_IF_FAILED(query<IFilterExtended>(filter)->put_FilterTolerance(kAsCompared));
  // Searches shapes, which carries the placing and the extent from placeInputs, rather than the
  // feature class.
  return layer.shapes->Search(filter.get(), VARIANT_FALSE, layer.rows.out());
}

// Moves to the next feature that touches the input's area and gives its id and box. S_FALSE tells
// the end, also when no search is open. The row stays in the layer for Load.
HRESULT OverlayRun::Next(std::int32_t input, std::int32_t* id, TE_Mbr* box) {
  OverlayLayer& layer = task_.layers[static_cast<std::size_t>(input)];
  while (layer.rows) {
    layer.row.reset();  // a row that nobody keeps is used again
    const HRESULT next = layer.rows->NextFeature(layer.row.out());
    if (next != S_OK) return next;
    RETURN_IF_FAILED(GPFunctionBase::CheckTrackCancel(task_.cancel, task_.messages));
    ComPtr<IEnvelope> extent;
    *id = TE_Feature::noId;
    if (layer.hasIds) RETURN_IF_FAILED(layer.row->get_OID(id));
    const HRESULT placed = layer.row->get_Extent(extent.out());
    // Only E_FAIL is blamed on the feature, and the loop goes on; other failures end the run.
    if (placed == E_FAIL) {
      leaveOut(input, *id);
      continue;
    }
    RETURN_IF_FAILED(placed);
    const WKSEnvelope found = envelopeOf(extent.get());
    // The box is compared here again, since a search may have had no area at all, as the one in
    // writeCovered.
    if (found.IsEmpty() || areaOf(input).Disjoint(found)) continue;
    *box = {found.XMin, found.YMin, found.XMax, found.YMax};
    return S_OK;
  }
  return S_FALSE;
}

// Reads the shape of the row where Next stopped, so it has to be called before Next or Find moves
// on in the same input.
HRESULT OverlayRun::Load(std::int32_t input, TE_Feature& feature) {
  ProcessInputFeatureCount();
  const OverlayLayer& layer = task_.layers[static_cast<std::size_t>(input)];
  IFeature* const row = layer.row.get();
  ComPtr<IGeometry> shape;
  // Set before anything can fail: a feature that is left out keeps this empty shape, and the run
  // goes on with it.
  feature.shape = Shape(layer.type);
  const HRESULT read = row->get_Shape(shape.out());
  if (read == E_FAIL) return leaveOut(input, feature.id);
  RETURN_IF_FAILED(read);
  return answer([&] {
    const Shape* const own = shapeOf(shape.get());
    if (own && own->dimension() == feature.shape.dimension())
      feature.shape = *own;
    else
      Complain(input, feature.id, L"It is of another kind than the others and was left out.");
    // With an id the row is not kept, which saves memory; OverlayOutput fetches it again when the
    // piece is written.
    if (layer.hasIds) return;
    row->AddRef();
    // The reference added above is released when the last piece that shares the row is gone. The
    // cast to IRow comes before the pointer loses its type, because writePieces casts it back to
    // exactly IRow.
    feature.row = std::shared_ptr<void>(static_cast<IRow*>(row),
                                        [](void* held) { static_cast<IRow*>(held)->Release(); });
  });
}

// The fault is the feature's own: it is damaged, a curve, or cannot be shown in this coordinate system.
HRESULT OverlayRun::leaveOut(std::int32_t input, std::int32_t id) {
  const String why = takeErrorText() + L" It was left out.";
  // A feature can be met several times, first in nameUnplaced and later in Next or Load, but is
  // named once: the set of input and id refuses the second entry. Features without an id cannot be
  // told apart, so each time gives a warning.
  if (id == TE_Feature::noId || leftOut_.emplace(input, id).second) Complain(input, id, why.c_str());
  return S_OK;
}

// add may write a whole batch here, so an error can stem from earlier pieces than this one.
HRESULT OverlayRun::Write(TE_Keep, Shape&& shape, const TE_Feature* const* from, std::int32_t count) {
  ProcessOutputFeatureCount();
  RETURN_IF_FAILED(GPFunctionBase::CheckTrackCancel(task_.cancel, task_.messages));
  return output_.add(std::move(shape), from, count);
}

// Passes the progress on and gives the chance to cancel between stages; a failure returned here is
// the way to stop.
HRESULT OverlayRun::Stage(TE_Stage stage, std::int32_t done, std::int32_t of) {
  if (stage == te_reading) StartReading();
  if (stage == te_cracking) StartCracking(done, of);
  if (stage == te_assembling) StartAssembling();
  return GPFunctionBase::CheckTrackCancel(task_.cancel, task_.messages);
}

// Gives a warning such as: Feature 12 of 'Roads': followed by the reason. Without an id it says: A
// feature of 'Roads'. Without a message object nothing is told.
void OverlayRun::Complain(std::int32_t input, std::int32_t id, const wchar_t* why) {
  const String name(task_.layers[static_cast<std::size_t>(input)].name());
  if (!task_.messages) return;
  task_.messages->AddWarning((id == TE_Feature::noId
                                  ? String::formatted(L"A feature of '%s': %s", name, why)
                                  : String::formatted(L"Feature %d of '%s': %s", id, name, why))
                                 .c_str());
}

}  // namespace sample
