// What the engine and its tool ask an overlay about classes, shapes and fields.
#include <cstring>
#include <numeric>

#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/name.h"
#include "platform/text/bstring.h"
#include "qiro/copying/awareness.h"
#include "qiro/overlay/overlaybase.h"

namespace qiro {
namespace {

// A positive HRESULT, so SUCCEEDED holds for it. Callers have to compare the value to tell it from
// S_OK and S_FALSE.
constexpr HRESULT kNotSimple = 2;

// Cuts the dataset name at its first dot: "polygon.x" gives "polygon". It throws when there is no
// full name, so callers run it inside answer. A full name that is no dataset name gives an empty
// text, which matches none of the names asked for here.
String shortNameOf(IFeatureClass* featureClass) {
  const auto dataset = query<IDataset>(featureClass);
  ComPtr<IName> fullName;
  BString name;
  if (!dataset || FAILED(dataset->get_FullName(fullName.out())) || !fullName)
    throw Failure{E_FAIL, L"A feature class does not tell its name."};
  if (const auto named = query<IDatasetName>(fullName)) named->get_Name(name.out());
  const String text = name.c_str();
  const int dot = text.Find(L".");
  return dot < 0 ? text : text.Left(dot);
}

bool isNamed(const String& shortName, const wchar_t* name) { return shortName.CompareNoCase(name) == 0; }

// A class that lacks the test interface, or fails to answer, is taken for an ordinary one.
bool isCoverageClass(IFeatureClass* featureClass) {
  const auto test = query<ICoverageClassTest>(featureClass);
  VARIANT_BOOL answer = VARIANT_FALSE;
  return test && SUCCEEDED(test->get_IsCoverageClass(&answer)) && answer == VARIANT_TRUE;
}

// How databases name the areas and lengths that they derive from a shape field, behind that field's name.
constexpr const wchar_t* kDerivedFields[] = {
    L"_Area",           L".Area",      L"..Area()",    L"__Area()",      L"__Area__",
    L"_Length",         L".Len",       L"_Len",        L"..Length()",    L"__Length()",
    L"__Length__",      L"ZEQ_Length", L"ZEQ_Area",    L"ZEQ_Length()",  L"ZEQ_Area()",
    L"ZEQLength",       L"ZEQArea",    L"ZEQLength()", L"ZEQArea()",     L"..ST_Area()",
    L"ST_Area",         L"ST_Length",  L"ST_Area()",   L"ST_Length()",   L"STArea",
    L"STLength",        L"STArea()",   L"STLength()",  L"..PldLength()", L"DB2GSE.ST_Area",
    L"DB2GSE.PldLength"};

// What follows the qualifier of a field name; empty for a name without one.
String unqualified(const String& name) {
  // The first dot decides, and a colon counts only where there is no dot: "a.b.c" gives "b.c", and
  // "a:b" gives "b".
  int mark = name.Find(L".");
  if (mark < 0) mark = name.Find(L":");
  return mark < 0 ? String() : name.Mid(mark + 1);
}

}  // namespace

HRESULT OverlayBase::IsDataset(VARIANT_BOOL* answer) {
  return answerBool(m_featureDataset != nullptr, answer);
}
HRESULT OverlayBase::GetDataset(IFeatureDataset** dataset) { return m_featureDataset.copyTo(dataset); }
HRESULT OverlayBase::GetClass(IFeatureClass** featureClass) { return m_featureClass.copyTo(featureClass); }
HRESULT OverlayBase::GetSpatialRef(ISpatialReference** reference) { return m_spatialRef.copyTo(reference); }
HRESULT OverlayBase::GetOutputSpatialRef(ISpatialReference** reference) {
  return m_outputSpatialRef.copyTo(reference);
}
HRESULT OverlayBase::GetEnvelope(IEnvelope** envelope) { return m_envelope.copyTo(envelope); }
HRESULT OverlayBase::GetTrackCancel(ITrackCancel** trackCancel) {
  return answerValue(m_trackCancel, trackCancel);
}
HRESULT OverlayBase::GetCoordRef(_QeshCoordRefRecord** coordRef) {
  return answerValue(m_coordRef.get(), coordRef);
}
HRESULT OverlayBase::GetExtent(double* xMin, double* yMin, double* xMax, double* yMax) {
  // All four pointers are checked before the first is written, so a failure leaves no half-filled
  // extent.
  if (!xMin || !yMin || !xMax || !yMax) return E_POINTER;
  *xMin = m_xMin, *yMin = m_yMin, *xMax = m_xMax, *yMax = m_yMax;
  return S_OK;
}
HRESULT OverlayBase::GetDefaultZ(double* z) { return answerValue(m_defaultZ, z); }
HRESULT OverlayBase::GetFuzzyTol(double* tolerance) { return answerValue(m_fuzzyTol, tolerance); }
HRESULT OverlayBase::GetEpsilon(double* epsilon) { return answerValue(m_epsilon, epsilon); }
std::int32_t OverlayBase::GetBatchLimit(IFeatureClass*) { return 200; }
std::int32_t OverlayBase::GenerateTERank(std::int32_t rank) {
  // Turns the order round: rank 1 becomes 63 and rank 50 becomes 14. Anything outside 1 to 50 gets
  // 1, below all of these.
  return rank >= 1 && rank <= 50 ? 64 - rank : 1;
}

// Flags, and behind the box the counts of parts and points; z, m and ids follow the points when flagged.
std::int32_t OverlayBase::GetShapeSize(const unsigned char* shapeBuffer) {
  // The copy avoids reading the bytes through a pointer of another type or alignment. The buffer
  // must hold at least these 44 bytes: the flags, eight words of box, and the two counts.
  std::uint32_t words[11];
  std::memcpy(words, shapeBuffer, sizeof words);
  const std::uint32_t flags = words[0], parts = words[9], points = words[10];
  // One part with five points takes 48 + 4 + 80 = 132 bytes. Bit 31 or bit 30 adds 16 + 40 = 56
  // each, and bit 28 adds 20.
  std::uint32_t size = 48 + 4 * parts + 16 * points;
  if (flags >> 31 & 1) size += 16 + 8 * points;
  if (flags >> 30 & 1) size += 16 + 8 * points;
  if (flags >> 28 & 1) size += 4 * points;
  return static_cast<std::int32_t>(size);
}

HRESULT OverlayBase::HasZM(IFeatureClass* featureClass, VARIANT_BOOL* hasZ, VARIANT_BOOL* hasM) {
  return FeatureClassHasZM(featureClass, hasZ, hasM);
}

// S_OK comes with a kind of feature in `type`. S_FALSE and kNotSimple both come with
// te_noFeatures, the first for classes that take no part by name or shape, the second for those
// that are not simple. `kind` can name the role of a coverage class where its name does not.
HRESULT OverlayBase::CheckFeatureClass(IFeatureClass* featureClass, TE_FTYPE* type,
                                       qiroBuildCoverageFeatureClassType kind) {
  if (!featureClass || !type) return E_POINTER;
  qiroFeatureType features = qiroFTUnknown;
  // With m_skipTypeCheck set the feature type is not even asked for. Otherwise a failed call
  // counts like a type that is not simple.
  if (!m_skipTypeCheck && (FAILED(featureClass->get_FeatureType(&features)) || features != qiroFTSimple))
    return *type = te_noFeatures, kNotSimple;
  return answer([&]() -> HRESULT {
    const String name = shortNameOf(featureClass);
    *type = te_noFeatures;
    // This goes before the look at the shapes, which would otherwise sort these classes in with
    // ordinary points, lines or polygons.
    if (isNamed(name, L"annotation") || kind == qiroBuildCoverageAnnotation || isNamed(name, L"tic") ||
        kind == qiroBuildCoverageTic) {
      return S_FALSE;
    }
    qiroGeometryType shapes = qiroGeometryNull;
    featureClass->get_ShapeType(&shapes);
    if (shapes == qiroGeometryPoint || shapes == qiroGeometryMultipoint) {
      const bool node = isNamed(name, L"node") || isNamed(name, L"point") || kind == qiroBuildCoverageNode ||
                        kind == qiroBuildCoveragePoint;
      return *type = node ? te_nodes : te_points, S_OK;
    }
    if (shapes == qiroGeometryPolyline) {
      ComPtr<IFeatureClass> polygons;
      // A line class counts as coverage lines if `kind` says so, or if it is a coverage class with
      // polygons beside it. FindPolygonClass also succeeds when it finds nothing, hence the last
      // test of the pointer.
      const bool coverage = kind == qiroBuildCoverageLine ||
                            (isCoverageClass(featureClass) &&
                             SUCCEEDED(FindPolygonClass(featureClass, polygons.out())) && polygons);
      return *type = coverage ? te_coverageLines : te_lines, S_OK;
    }
    // A shape type that could not be read is still qiroGeometryNull and ends here too, with
    // te_noFeatures already in place.
    if (shapes != qiroGeometryPolygon) return S_FALSE;
    const bool coverage = isCoverageClass(featureClass) || kind == qiroBuildCoveragePolygon;
    return *type = coverage ? te_coveragePolygons : te_polygons, S_OK;
  });
}

// S_OK with a null `polygonClass` means that there is none, either because the class stands
// outside a feature dataset or because no sibling is called "polygon". Callers must test the
// pointer as well as the result.
HRESULT OverlayBase::FindPolygonClass(IFeatureClass* featureClass, IFeatureClass** polygonClass) {
  if (!featureClass || !polygonClass) return E_POINTER;
  *polygonClass = nullptr;
  ComPtr<IFeatureDataset> dataset;
  featureClass->get_FeatureDataset(dataset.out());
  if (!dataset) return S_OK;
  const auto container = query<IFeatureClassContainer>(dataset);
  ComPtr<IEnumFeatureClass> classes;
  if (!container || FAILED(container->get_Classes(classes.out())) || !classes) return E_FAIL;
  return answer([&]() -> HRESULT {
    for (const ComPtr<IFeatureClass>& each : elementsOf(classes)) {
      // The first match ends the search. The comparison ignores case and what follows the first
      // dot.
      if (isNamed(shortNameOf(each.get()), L"polygon")) return each.copyTo(polygonClass);
    }
    return S_OK;
  });
}

HRESULT OverlayBase::CreateFeatureFromElement(IFeatureClass* featureClass, std::int32_t subtype,
                                              IGeometry* geometry) {
  if (!featureClass) return E_POINTER;
  ComPtr<IFeature> feature;
  RETURN_IF_FAILED(featureClass->CreateFeature(feature.out()));
  // The subtype goes in before the defaults, since these can differ by subtype, and the shape
  // comes after them so that they cannot replace it.
  if (const auto subtypes = query<IRowSubtypes>(feature)) {
    subtypes->put_SubtypeCode(subtype);  // fails for a class without subtypes
    subtypes->InitDefaultValues();
  }
  const auto input = query<IFeatureShapeInput>(feature);
  RETURN_IF_FAILED(input ? input->SetShape(geometry) : feature->putref_Shape(geometry));
  // Nothing reaches the table before Store, so a shape that is refused leaves no row behind.
  return feature->Store();
}

// S_OK means that `box` holds the overlap, cut to the extent. S_FALSE means that there is nothing
// to narrow: either no overlap is set and `box` is untouched, or the overlap covers the whole
// extent. An empty overlap gives GP_E_EMPTY_OUTPUT.
HRESULT OverlayBase::QueryMBR(TE_Mbr* box) {
  if (!box) return E_POINTER;
  // Z and m are dropped from a clone, so m_envelope keeps its own.
  m_mbrEnvelope = query<IGeometry>(cloneOf(m_envelope));
  if (const auto z = query<IZAware>(m_mbrEnvelope)) z->DropZs();
  if (const auto m = query<IMAware>(m_mbrEnvelope)) m->DropMs();
  if (!m_overlapEnvelope) return S_FALSE;
  if (envelopeOf(m_overlapEnvelope.get()).IsEmpty()) return GP_E_EMPTY_OUTPUT;
  if (FAILED(m_overlapEnvelope->QueryCoords(&box->xMin, &box->yMin, &box->xMax, &box->yMax))) return E_FAIL;

  const double least = 2 * m_fuzzyTol;
  // A box thinner than twice the tolerance grows on both sides. With a tolerance of 0.5, 10 to
  // 10.4 becomes 9 to 11.4. The cut to the extent follows, so this growth cannot reach beyond it.
  if (least > box->xMax - box->xMin) box->xMin -= least, box->xMax += least;
  if (least > box->yMax - box->yMin) box->yMin -= least, box->yMax += least;
  if (box->xMin <= m_xMin && box->yMin <= m_yMin && box->xMax >= m_xMax && box->yMax >= m_yMax)
    return S_FALSE;
  *box = {std::max(box->xMin, m_xMin), std::max(box->yMin, m_yMin), std::min(box->xMax, m_xMax),
          std::min(box->yMax, m_yMax)};
  return S_OK;
}

// Entry i of the map is i for a field to keep and -1 for one that a database derives from the
// shape field `prefix`. `count` goes up with each field left out. The array comes from new[] and
// no pointer to it is kept here, so it is the caller's to delete. It is allocated after the calls
// that can return a failure, which therefore leave nothing to free.
HRESULT OverlayBase::MapGeometryAttributes(IFields* fields, const wchar_t* prefix, std::int32_t** map,
                                           std::int32_t* count) {
  if (!fields || !map || !count) return E_POINTER;
  std::int32_t size = 0;
  RETURN_IF_FAILED(fields->get_FieldCount(&size));
  std::vector<String> names;
  for (std::int32_t i = 0; i < size; ++i) {
    ComPtr<IField> field;
    BString name;
    RETURN_IF_FAILED(fields->get_Field(i, field.out()));
    RETURN_IF_FAILED(field->get_Name(name.out()));
    names.push_back(unqualified(name.c_str()));
  }
  *count = 0;
  *map = new std::int32_t[names.size()];
  std::iota(*map, *map + size, 0);
  const auto leaveOut = [&](std::int32_t index) { (*map)[index] = -1, ++*count; };
  for (const wchar_t* suffix : kDerivedFields) {
    const String wanted = String(prefix) + suffix;
    std::int32_t index = -1;
    // The result needs no check, because `index` stays -1 unless a field is found.
    fields->FindField(wanted.c_str(), &index);
    if (index >= 0) {
      leaveOut(index);
      continue;
    }
    // Reached only when the full name is not found. For the prefix "Shape", "roads.Shape_Area" is
    // caught here by its part after the dot. Names without a qualifier are empty in `names`, as
    // FindField has already dealt with them.
    for (std::int32_t i = 0; i < size; ++i) {
      const String& name = names[static_cast<std::size_t>(i)];
      if (!name.IsEmpty() && name.CompareNoCase(wanted.c_str()) == 0) leaveOut(i);
    }
  }
  return S_OK;
}

// Each vertex of `target` that lies within the fuzzy tolerance of the outline of `source` takes
// over the values found there; the others keep theirs. A failure on the way leaves the vertices
// before it changed.
HRESULT OverlayBase::TransferVertexAttributes(IGeometry* source, IGeometry* target) {
  constexpr std::int32_t onOutline = 4, allValues = -1;
  const auto from = query<IHitTest>(source);
  const auto vertices = query<IPointCollection>(target);
  const auto place = create<IPoint>(CLSID_Point);
  // The same point object through another interface: HitTest fills `place`, and `found` then reads
  // the values of that hit.
  const auto found = query<IVertexAttributes>(place);
  if (!from || !vertices || !found) return E_NOINTERFACE;
  std::int32_t count = 0;
  RETURN_IF_FAILED(vertices->get_PointCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IPoint> vertex;
    std::int32_t part = 0, segment = 0;
    VARIANT_BOOL hit = VARIANT_FALSE;
    RETURN_IF_FAILED(vertices->get_Point(i, vertex.out()));
    RETURN_IF_FAILED(from->HitTest(vertex.get(), m_fuzzyTol, onOutline, place.get(), nullptr, &part, &segment,
                                   nullptr, &hit));
    if (hit != VARIANT_TRUE) continue;
    VertexValues values;
    const auto own = query<IVertexAttributes>(vertex);
    if (!own) return E_NOINTERFACE;
    RETURN_IF_FAILED(found->GetAttributes(allValues, 0, &values));
    RETURN_IF_FAILED(own->PutAttributes(allValues, 0, &values));
    // The values were put on the point object, and this hands it back to the collection.
    RETURN_IF_FAILED(vertices->UpdatePoint(i, vertex.get()));
  }
  return S_OK;
}

}  // namespace qiro
