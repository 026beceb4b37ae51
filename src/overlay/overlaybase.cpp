// How an overlay is prepared: the extents of its inputs, its spatial reference, coordinates and tolerance.
#include "qiro/overlay/overlaybase.h"

#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/spatialreference.h"
#include "platform/text/told.h"
#include "platform/text/variantvalue.h"
#include "qiro/copying/mapwarnings.h"
#include "qiro/copying/spatialreferences.h"
#include "qiro/toolbase/givenextent.h"

namespace qiro {
namespace {

constexpr std::int32_t kEmptyExtent = 953;
constexpr TED_Status kNotPrepared{1, 6};

// Gives up the preparation by throwing a status, so a constructor that calls it leaves no half
// prepared object behind.
void need(bool fulfilled) {
  if (!fulfilled) throw kNotPrepared;
}

bool isEmpty(IEnvelope* envelope) { return envelopeOf(envelope).IsEmpty(); }
void grow(IEnvelope* envelope, double distance) { envelope->Expand(distance, distance, VARIANT_FALSE); }
// As a ratio, unlike grow: a width of 100 becomes 105, whatever the unit.
void growByRatio(IEnvelope* envelope) { envelope->Expand(1.05, 1.05, VARIANT_TRUE); }
void setReference(IEnvelope* envelope, ISpatialReference* reference) {
  query<IGeometry>(envelope)->putref_SpatialReference(reference);
}
// In another system the sides of an envelope are bent: between the places that were projected they may reach
// a little farther.
void project(IEnvelope* envelope, ISpatialReference* reference) {
  const WKSEnvelope before = envelopeOf(envelope);
  query<IGeometry>(envelope)->Project(reference);
  const WKSEnvelope after = envelopeOf(envelope);
  // An envelope that was already in the target system comes back with the same numbers and is not
  // widened, so projecting it once more does not make it creep outwards.
  if (after.XMin != before.XMin || after.YMax != before.YMax) envelope->Expand(1.01, 1.01, VARIANT_TRUE);
}

// Throws when the data is no geodataset or does not yield its reference.
ComPtr<ISpatialReference> referenceOf(IUnknown* data) {
  const auto dataset = query<IGeoDataset>(data);
  ComPtr<ISpatialReference> reference;
  need(dataset && SUCCEEDED(dataset->get_SpatialReference(reference.out())));
  return reference;
}

// What an operation does with the extents when the caller leaves it open.
enum class Operation { intersects, unites, keepsFirst };
// The values index the three columns of the table in operationOf, so their order must match it.
enum Form { kClasses, kListToClass, kListToTable };

// The whole keyword is compared, without regard to case. INTERSECT:LINE unites the extents of two
// classes but intersects those of a list; a keyword that is not in the table unites.
Operation operationOf(const wchar_t* keyword, Form form) {
  constexpr auto intersects = Operation::intersects, unites = Operation::unites,
                 first = Operation::keepsFirst;
  constexpr struct {
    const wchar_t* keyword;
    Operation of[3];  // by form
  } table[] = {
      {L"INTERSECT", {intersects, intersects, intersects}},
      {L"CLIP", {intersects, intersects, intersects}},
      {L"INTERSECT:LINE", {unites, intersects, intersects}},
      {L"INTERSECT:POINT", {unites, intersects, intersects}},
      {L"TABULATE", {unites, unites, intersects}},
      {L"TABULATE:LINE", {unites, unites, intersects}},
      {L"TABULATE:POINT", {unites, unites, intersects}},
      {L"IDENTITY", {unites, first, first}},
      {L"ERASE", {unites, first, first}},
  };
  for (const auto& row : table) {
    if (String(keyword).CompareNoCase(row.keyword) == 0) return row.of[form];
  }
  return unites;
}

}  // namespace

// How further extents go into the two envelopes.
struct OverlayBase::Combinations {
  Combination processing;
  Combination overlap;

  Combinations(Operation operation, qiroGPExtentEnum kind) {
    // Indexed by Operation, so the order has to follow that of its enumerators.
    constexpr Combination ways[] = {Combination::intersected, Combination::united, Combination::leftAlone};
    overlap = ways[static_cast<int>(operation)];
    // The overlap follows the operation in any case, the processing envelope just for
    // qiroGPExtentOperation. A given extent falls under united here: finishExtents cuts the
    // envelope down to it later.
    processing = kind == qiroGPExtentOperation      ? overlap
                 : kind == qiroGPExtentIntersection ? Combination::intersected
                                                    : Combination::united;
  }
  static void apply(Combination way, IEnvelope* envelope, IEnvelope* further) {
    if (way == Combination::united) envelope->Union(further);
    if (way == Combination::intersected) envelope->Intersect(further);
  }
};

// Bundles the arguments of the two list constructors for prepareList. It borrows the array and the
// pointers, so it must not outlive the constructor call that fills it.
struct OverlayBase::InputList {
  const BaseArray<InputObject*>& inputs;
  IFeatureClass* extra;
  IUnknown* output;  // a feature class; null for another output
  Combinations combinations;
  IEnvelope* extent;
  qiroGPExtentEnum extentKind;
};

// The other constructors delegate here first. The three envelopes start empty and as separate
// objects, because inputs are later combined into them in different ways.
OverlayBase::OverlayBase(double tolerance, double defaultZ, std::int32_t option, ITrackCancel* trackCancel,
                         IGPMessages* messages)
    : m_messages(messages),
      m_gpUtilities(create<IGPUtilities>(CLSID_GPUtilities)),
      m_trackCancel(trackCancel),
      m_option(option),
      m_envelope(makeEnvelope({})),
      m_overlapEnvelope(makeEnvelope({})),
      m_allInputs(makeEnvelope({})),
      m_fuzzyTol(tolerance),
      m_defaultZ(defaultZ),
      m_progressor(query<IProgressor>(trackCancel)) {}

OverlayBase::OverlayBase(IFeatureClass* inputClass, IFeatureClass* overlayClass, IFeatureClass* outputClass,
                         const wchar_t* operation, double tolerance, double defaultZ, std::int32_t option,
                         ITrackCancel* trackCancel, IGPMessages* messages, IEnvelope* extent,
                         qiroGPExtentEnum extentKind)
    : OverlayBase(tolerance, defaultZ, option, trackCancel, messages) {
  const Combinations combinations(operationOf(operation, kClasses), extentKind);
  // The work is done in the reference of the input class until an output class replaces it further
  // down; finishExtents then projects the envelopes over.
  m_spatialRef = referenceOf(inputClass);
  noteReference(m_spatialRef.get());
  const auto own = extentOf(inputClass);
  for (ComPtr<IEnvelope>* envelope : {&m_allInputs, &m_envelope, &m_overlapEnvelope}) {
    *envelope = cloneOf(own);
    setReference(envelope->get(), m_spatialRef.get());
    grow(envelope->get(), tolerance);
  }
  if (overlayClass) {
    const auto reference = referenceOf(overlayClass);
    const auto further = extentOf(overlayClass);
    // Has to come before the calls of systemFor: an input class without a coordinate system
    // borrows that of the overlay class, which is known from here on.
    noteReference(reference.get());
    for (const auto& envelope : {m_allInputs, m_envelope, m_overlapEnvelope})
      setReference(envelope.get(), systemFor(m_spatialRef.get()));
    setReference(further.get(), systemFor(reference.get()));
    // Projected first and grown afterwards, so that the tolerance counts in the unit of the
    // working reference.
    project(further.get(), m_spatialRef.get());
    grow(further.get(), tolerance);
    m_allInputs->Union(further.get());
    Combinations::apply(combinations.overlap, m_overlapEnvelope.get(), further.get());
    Combinations::apply(combinations.processing, m_envelope.get(), further.get());
  }
  // Must precede finishExtents, which projects the envelopes into whatever m_spatialRef is by
  // then.
  if (query<IGeoDataset>(outputClass)) m_spatialRef = referenceOf(outputClass);
  finishExtents(extent, extentKind);
  makeCoordRef();
  readOutputWorkspace(outputClass ? outputClass : inputClass);
}

OverlayBase::OverlayBase(const BaseArray<InputObject*>& inputs, IFeatureClass* extraClass,
                         IFeatureClass* outputClass, const wchar_t* operation, double tolerance,
                         double defaultZ, std::int32_t option, ITrackCancel* trackCancel,
                         IGPMessages* messages, IEnvelope* extent, qiroGPExtentEnum extentKind)
    : OverlayBase(tolerance, defaultZ, option, trackCancel, messages) {
  prepareList({inputs,
               extraClass,
               outputClass,
               {operationOf(operation, kListToClass), extentKind},
               extent,
               extentKind});
}

OverlayBase::OverlayBase(const BaseArray<InputObject*>& inputs, IFeatureClass* extraClass,
                         ITable* outputTable, ISpatialReference* outputSpatialRef, const wchar_t* operation,
                         double tolerance, double defaultZ, std::int32_t option, ITrackCancel* trackCancel,
                         IGPMessages* messages, IEnvelope* extent, qiroGPExtentEnum extentKind)
    : OverlayBase(tolerance, defaultZ, option, trackCancel, messages) {
  const auto outputClass = query<IFeatureClass>(outputTable);
  // A plain table has no reference of its own, so the caller's is set before prepareList runs. For
  // a feature class prepareList reads it from the output.
  if (!outputClass) m_spatialRef = outputSpatialRef;
  prepareList({inputs,
               extraClass,
               outputClass.get(),
               {operationOf(operation, kListToTable), extentKind},
               extent,
               extentKind});
}

// Members that are no overlay input, yield no data or have an empty extent are passed over. The
// first one left provides the working reference, and both envelopes unite all that remain, as no
// operation is named here.
OverlayBase::OverlayBase(ISet* inputs, double tolerance, std::int32_t option, ITrackCancel* trackCancel,
                         IGPMessages* messages, ISpatialReference*)
    : OverlayBase(tolerance, 0, option, trackCancel, messages) {
  inputs->Reset();
  for (const ComPtr<IUnknown>& member : elementsOf(inputs)) {
    const auto input = query<IOverlayInput>(member);
    ComPtr<IUnknown> data;
    if (!input || FAILED(input->get_Data(data.out()))) continue;
    const auto extent = extentOf(data.get());
    const auto reference = referenceOf(data.get());
    if (isEmpty(extent.get())) continue;
    noteReference(reference.get());
    setReference(extent.get(), reference.get());
    // Grown before it is projected, so here the tolerance counts in the unit of the input itself.
    grow(extent.get(), tolerance);
    if (!m_spatialRef) m_spatialRef = reference;
    project(extent.get(), m_spatialRef.get());
    m_envelope->Union(extent.get());
    m_overlapEnvelope->Union(extent.get());
  }
  takeExtent(m_envelope.get());
  makeCoordRef();
}

OverlayBase::OverlayBase(IGeometryBag* geometries, double tolerance, std::int32_t option,
                         ITrackCancel* trackCancel, IGPMessages* messages)
    : OverlayBase(tolerance, 0, option, trackCancel, messages) {
  // Without a bag there is neither a reference nor an extent, and makeCoordRef works with the
  // coordinates the object began with.
  if (const auto bag = query<IGeometry>(geometries)) {
    bag->get_SpatialReference(m_spatialRef.out());
    for (ComPtr<IEnvelope>* envelope : {&m_envelope, &m_overlapEnvelope}) {
      // A bag that cannot tell its envelope stops the preparation.
      need(SUCCEEDED(bag->get_Envelope(envelope->out())) && *envelope);
      grow(envelope->get(), tolerance);
    }
  }
  takeExtent(m_envelope.get());
  makeCoordRef();
}

// While the step bar is in use the tracker's own progressor may have been taken away, so it gets
// one back before this object goes.
OverlayBase::~OverlayBase() {
  if (m_stepProgressor) handBackSteps();
}

// Has a side effect: the extent is also kept in m_inputExtents, from which makeCoordRef derives a
// tolerance when no coordinate system is known. Call it once for an input. The envelope carries no
// reference yet; callers set one before they project it.
ComPtr<IEnvelope> OverlayBase::extentOf(IUnknown* data) {
  m_inputExtents.push_back(ExtentAsItLies(data));
  return makeEnvelope(m_inputExtents.back());
}

// Order matters throughout: the reference is settled and all the inputs' references are noted
// before an extent is added, and the extents are finished before makeCoordRef reads the
// coordinates taken from them.
void OverlayBase::prepareList(const InputList& list) {
  if (list.output) m_spatialRef = referenceOf(list.output);
  // Kept before the next step may exchange the working reference for one that lies like the first
  // input. If it is still null, makeCoordRef fills it in at the end.
  m_outputSpatialRef = m_spatialRef;
  // The numbers of the first input stay as they are.
  if (!list.inputs.IsEmpty())
    m_spatialRef = lyingLike(m_spatialRef.get(), ReferenceAsItLies(list.inputs[0]->featureClass.get()).get());
  // Noted in a pass of their own, because addInput asks systemFor for the first known system among
  // all the inputs, including later ones.
  for (const InputObject* input : list.inputs) noteReference(referenceOf(input->featureClass.get()).get());
  if (list.extra) noteReference(referenceOf(list.extra).get());
  for (const InputObject* input : list.inputs) addInput(input->featureClass.get(), true, list.combinations);
  // Waits until the inputs are in, since the first of them may have provided m_spatialRef.
  // finishExtents needs the reference on the envelopes to project them.
  for (IEnvelope* envelope : {m_envelope.get(), m_overlapEnvelope.get(), m_allInputs.get()})
    setReference(envelope, m_spatialRef.get());
  // The extra class takes part in the extents like an input, but does not provide the working
  // reference.
  if (list.extra) addInput(list.extra, false, list.combinations);
  finishExtents(list.extent, list.extentKind);
  makeCoordRef();
  readOutputWorkspace(list.output             ? list.output
                      : list.inputs.IsEmpty() ? nullptr
                                              : list.inputs[0]->featureClass.get());
}

// An empty extent changes no envelope.
void OverlayBase::addInput(IFeatureClass* featureClass, bool fillsReference,
                           const Combinations& combinations) {
  const auto extent = extentOf(featureClass);
  const auto reference = asItLies(referenceOf(featureClass).get(), envelopeOf(extent.get()));
  // Stands before the test for an empty extent, so a first input without features still decides
  // the reference.
  if (fillsReference && !m_spatialRef) m_spatialRef = reference;
  if (isEmpty(extent.get())) return;
  setReference(extent.get(), systemFor(reference.get()));
  project(extent.get(), m_spatialRef.get());
  // This is still the tolerance the caller asked for; makeCoordRef may raise it later.
  grow(extent.get(), m_fuzzyTol);
  m_allInputs->Union(extent.get());
  // The first extent that is not empty is always united, because intersecting it with the empty
  // start would leave nothing. With intersected and no tolerance, 0 to 10 followed by 5 to 20
  // gives 0 to 10, then 5 to 10; with leftAlone it stays 0 to 10.
  const bool first = std::exchange(m_isFirstExtent, false);
  const auto way = [&](Combination later) { return first ? Combination::united : later; };
  Combinations::apply(way(combinations.overlap), m_overlapEnvelope.get(), extent.get());
  Combinations::apply(way(combinations.processing), m_envelope.get(), extent.get());
}

// Brings the envelopes into the final reference, cuts the processing envelope down to a given
// extent and takes the coordinates for makeCoordRef.
void OverlayBase::finishExtents(IEnvelope* given, qiroGPExtentEnum kind) {
  if (isEmpty(m_envelope.get())) {
    // Inputs that do not meet are no error: the user gets a warning and the preparation goes on.
    post(kEmptyExtent, qiroGPMessageTypeWarning);
  } else {
    project(m_envelope.get(), m_spatialRef.get());
    project(m_overlapEnvelope.get(), m_spatialRef.get());
    growByRatio(m_overlapEnvelope.get());
  }
  // Makes up for inputs that added nothing to m_allInputs.
  if (isEmpty(m_allInputs.get())) m_allInputs = cloneOf(m_overlapEnvelope);
  project(m_allInputs.get(), m_spatialRef.get());
  growByRatio(m_allInputs.get());
  if (kind == qiroGPExtentGiven && given && !isEmpty(given)) {
    // A given extent without a system is placed with the help of the first known one among the
    // inputs.
    const auto own = placedExtent(given, FirstKnownSystem(m_inputReferences));
    const auto area = areaOver(query<IGeometry>(own).get(), m_spatialRef.get(), envelopeOf(m_envelope.get()));
    const auto box = told(area, &IGeometry::get_Envelope);
    m_envelope->Intersect(placedExtent(box.get(), m_spatialRef.get(), m_spatialRef.get()).get());
    // GetTileLevel reads this and answers 2 instead of 1.
    m_extentGiven = true;
  }
  // The coordinates come from all the inputs and not from the envelope just cut, so they also
  // cover features that reach beyond a given extent.
  takeExtent(m_allInputs.get());
}

// Without any feature the extent stays the one that it began with, so that the output can be empty.
void OverlayBase::takeExtent(IEnvelope* envelope) {
  if (isEmpty(envelope)) return;
  need(SUCCEEDED(envelope->QueryCoords(&m_xMin, &m_yMin, &m_xMax, &m_yMax)));
}

// Inputs without a system lie in that of the others.
ISpatialReference* OverlayBase::systemFor(ISpatialReference* reference) const {
  ISpatialReference* const others = FirstKnownSystem(m_inputReferences);
  return coordinateSystemOf(reference) || !others ? reference : others;
}

// The list serves systemFor and the warning about unknown systems. The M and Z ranges grow over
// all noted references and are used when makeCoordRef has to build a record itself.
void OverlayBase::noteReference(ISpatialReference* reference) {
  m_inputReferences.emplace_back(reference);
  UpdateMandZ(reference, m_mRange.known, m_mRange.low, m_mRange.high, m_zRange.known, m_zRange.low,
              m_zRange.high);
}

void OverlayBase::UpdateMandZ(ISpatialReference* reference, bool& haveM, double& mMin, double& mMax,
                              bool& haveZ, double& zMin, double& zMax) {
  const auto widen = [](bool& have, double& low, double& high, double from, double to) {
    // Until have is set, low and high hold nothing of meaning and are overwritten. Domains of 0 to
    // 100 and -50 to 20 together give -50 to 100.
    low = have ? std::min(low, from) : from;
    high = have ? std::max(high, to) : to;
    have = true;
  };
  double low = 0, high = 0;
  if (!reference) return;
  if (SUCCEEDED(reference->GetMDomain(&low, &high))) widen(haveM, mMin, mMax, low, high);
  if (SUCCEEDED(reference->GetZDomain(&low, &high))) widen(haveZ, zMin, zMax, low, high);
}

// Needs the coordinates from takeExtent and the references and extents noted before, so it comes
// after them in each constructor.
void OverlayBase::makeCoordRef() {
  if (m_messages) WarnOfUnknownSystems(m_inputReferences, m_messages.get());
  m_coordRef.reset(coordRefOf(m_spatialRef.get()));
  // Without a record from the reference, one is built from the extent, with M and Z set just where
  // some input told a domain.
  if (!m_coordRef) {
    _QeshCoordRefRecord* record = nullptr;
    QeshCoordRefCreate(&record);
    m_coordRef.reset(record);
    const double box[] = {m_xMin, m_yMin, m_xMax, m_yMax};
    QeshCoordRefSetXYByEnvelope(record, box);
    if (m_mRange.known) QeshCoordRefSetMByRange(record, m_mRange.low, m_mRange.high);
    if (m_zRange.known) QeshCoordRefSetZByRange(record, m_zRange.low, m_zRange.high);
  }
  if (m_spatialRef) m_epsilon = GetMinClusterTolerance(m_spatialRef.get());
  // Without a coordinate system the unit is unknown, so the tolerance is judged by the inputs' own
  // extents.
  if (!coordinateSystemOf(m_spatialRef.get())) m_epsilon = ToleranceAmong(m_inputExtents, m_epsilon);
  // The caller's tolerance can be raised to what the reference resolves, but not lowered.
  m_fuzzyTol = std::max(m_fuzzyTol, m_epsilon);
  if (!m_outputSpatialRef) m_outputSpatialRef = m_spatialRef;

  // Nothing is narrower than the features that the tolerance may move.
  const double least = 3 * m_fuzzyTol;
  // Keeps points and straight lines from giving a box without width. At a tolerance of 1 a width
  // of 0 becomes 6 and a width of 2 becomes 8; a width of 3 stays.
  if (least > m_xMax - m_xMin) m_xMin -= least, m_xMax += least;
  if (least > m_yMax - m_yMin) m_yMin -= least, m_yMax += least;
  double x = 0, y = 0, units = 0;
  // The precision found here is handed on, so that the new origin keeps it if the extent still
  // fits.
  QeshCoordRefGetXY(m_coordRef.get(), &x, &y, &units);
  GenerateCoordref(m_coordRef.get(), units, m_xMin, m_yMin, m_xMax, m_yMax);
}

HRESULT OverlayBase::GenerateCoordref(_QeshCoordRefRecord* record, double xyUnits, IEnvelope* envelope) {
  const WKSEnvelope box = envelopeOf(envelope);
  return GenerateCoordref(record, xyUnits, box.XMin, box.YMin, box.XMax, box.YMax);
}

// Moves the origin to the extent and keeps the precision if possible. For 0 to 100 the margin dx
// is 5 and the origin goes to -10.
HRESULT OverlayBase::GenerateCoordref(_QeshCoordRefRecord* record, double xyUnits, double xMin, double yMin,
                                      double xMax, double yMax) {
  const double dx = 0.05 * (xMax - xMin), dy = 0.05 * (yMax - yMin);
  if (xyUnits > 0) {
    double spanned[4];
    QeshCoordRefSetXY(record, xMin - 2 * dx, yMin - 2 * dy, xyUnits);
    QeshCoordRefGetXYEnvelope(record, spanned);
    // When the record does not span the extent at this precision, it is fitted to the box below
    // instead, -5 to 105 in the example, and the precision follows from that.
    if (spanned[0] <= xMin && spanned[1] <= yMin && spanned[2] >= xMax && spanned[3] >= yMax) return S_OK;
  }
  const double box[] = {xMin - dx, yMin - dy, xMax + dx, yMax + dy};
  QeshCoordRefSetXYByEnvelope(record, box);
  return S_OK;
}

void OverlayBase::readOutputWorkspace(IUnknown* data) {
  const auto workspace = told(data, &IDataset::get_Workspace);
  const auto properties = query<IWorkspaceProperties>(workspace);
  ComPtr<IWorkspaceProperty> property;
  VARIANT_BOOL supported = VARIANT_FALSE;
  Variant value;
  // Each link of the chain needs the one before it, so the order is fixed. A workspace that does
  // not know the property, or fails to tell it, counts as not editable.
  m_outputWorkspaceFlag = properties &&
                          SUCCEEDED(properties->get_Property(qiroWorkspacePropertyGroupWorkspace,
                                                             qiroWorkspacePropCanEdit, property.out())) &&
                          property && SUCCEEDED(property->get_IsSupported(&supported)) && supported &&
                          SUCCEEDED(property->get_PropertyValue(value.out())) && value.boolean();
}

}  // namespace qiro
