// Where outputs lie on the earth: settings first, then what the inputs say.
#include <tuple>

#include "framework/environment/settingmeaning.h"
#include "framework/utilities/gputilities.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/chosentransformations.h"
#include "platform/geometry/spatialreference.h"
#include "platform/geometry/spatialreferenceenvironment.h"
#include "platform/text/told.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

using namespace GPEnvConstants;

// Exactly -1.0 marks a number as not given; -0.5 or 0 are values like others.
// DeriveSpatialSettings writes the same mark into its ranges.
bool isGiven(double value) { return value != -1.0; }

// The reference of a feature dataset binds everything in it.
ComPtr<ISpatialReference> referenceOfContainer(IUnknown* container) {
  // The container may come as a name or already open. Only the name of something that contains
  // datasets is opened, anything else is asked as it is.
  ComPtr<IUnknown> opened(container);
  ComPtr<ISpatialReference> reference;
  if (const auto name = query<IDatasetContainer>(container) ? query<IName>(container) : nullptr)
    name->Open(opened.out());
  // A workspace binds nothing, so null goes back and the settings or the input decide.
  if (query<IWorkspace>(opened)) return nullptr;
  if (const auto dataset = query<IGeoDataset>(opened)) dataset->get_SpatialReference(reference.out());
  return reference;
}

// Turns what is not set into null, 0 or false, so that callers apply a setting only when it is
// there. It holds the environments by a bare pointer and must not outlive the call that it is made
// in.
class SettingReader {
 public:
  SettingReader(GPUtilities& utilities, IGPEnvironmentManager* environments)
      : utilities_(utilities), environments_(environments) {}

  ComPtr<IGPValue> value(const wchar_t* name) const {
    ComPtr<IGPValue> found;
    utilities_.GetEnvironmentValue(environments_, name, found.out());
    // A value that is there but not filled counts as not set.
    return isFilled(found.get()) ? found : nullptr;
  }
  // In the units of the reference; 0 when not set.
  double distance(const wchar_t* name, ISpatialReference* reference) const {
    const auto held = value(name);
    return held ? GPFunctionBase::GetLinearDistanceFromSR(held.get(), reference) : 0;
  }
  // For settings that are taken without converting units, as those of M and the grids. A value
  // that is no IGPDouble gives 0, as if not set.
  double number(const wchar_t* name) const {
    double result = 0;
    if (const auto held = query<IGPDouble>(value(name))) held->get_Value(&result);
    return result;
  }
  bool range(const wchar_t* name, double& low, double& high) const {
    // `low` and `high` are written only when a domain was read; after false they hold what they
    // held before.
    const auto domain = domainIn(textOf(value(name).get()));
    if (domain) std::tie(low, high) = *domain;
    return domain.has_value();
  }

 private:
  GPUtilities& utilities_;
  IGPEnvironmentManager* environments_;
};

// Overwrites only what is set to more than 0; the rest stays as the reference has it. Distances
// are converted to the units of this reference, so its coordinate system has to be final by now.
void applyPrecision(const SettingReader& settings, ISpatialReference* reference) {
  const auto resolution = query<ISpatialReferenceResolution>(reference);
  const auto tolerance = query<ISpatialReferenceTolerance>(reference);
  if (!resolution || !tolerance) return;
  if (const double xy = settings.distance(c_XYResolution, reference); xy > 0)
    resolution->put_XYResolution(VARIANT_TRUE, xy);
  if (const double z = settings.distance(c_ZResolution, reference); z > 0)
    resolution->put_ZResolution(VARIANT_TRUE, z);
  if (const double m = settings.number(c_MResolution); m > 0) resolution->put_MResolution(m);
  // The cluster tolerance stands in where no XY tolerance is set: with none and a cluster
  // tolerance of 0.5, 0.5 is applied. If both are set, the XY tolerance wins.
  double xy = settings.distance(c_XYTolerance, reference);
  if (!(xy > 0)) xy = settings.distance(c_clusterTolerance, reference);
  if (xy > 0) tolerance->put_XYTolerance(xy);
  if (const double z = settings.distance(c_ZTolerance, reference); z > 0) tolerance->put_ZTolerance(z);
  if (const double m = settings.number(c_MTolerance); m > 0) tolerance->put_MTolerance(m);
}

void applyDomains(const SettingReader& settings, ISpatialReference* reference) {
  const auto domain = told(settings.value(c_XYDomain), &IGPEnvelope::get_Envelope);
  double xMin = 0, yMin = 0, xMax = 0, yMax = 0, low = 0, high = 0;
  // An envelope without width or height is ignored. QueryCoords gives corners but SetDomain takes
  // ranges: 0, 0, 100, 50 is passed on as 0, 100, 0, 50.
  if (domain && SUCCEEDED(domain->QueryCoords(&xMin, &yMin, &xMax, &yMax)) && xMin < xMax && yMin < yMax)
    reference->SetDomain(xMin, xMax, yMin, yMax);
  if (settings.range(c_ZDomain, low, high)) reference->SetZDomain(low, high);
  if (settings.range(c_MDomain, low, high)) reference->SetMDomain(low, high);
}

// What one input says: a value, an element or an open dataset.
struct InputShape {
  // Reference and extent stay null where the input does not tell them, and the flags stay false;
  // such an input adds nothing to the sum.
  ComPtr<ISpatialReference> reference;
  ComPtr<IEnvelope> extent;
  bool hasZ = false;
  bool hasM = false;
};

// An open dataset is asked directly. Anything else is asked through its data element, which is
// either the input itself or decoded from a value.
InputShape shapeOf(GPUtilities& utilities, IUnknown* input) {
  InputShape shape;
  if (const auto dataset = query<IGeoDataset>(input)) {
    dataset->get_SpatialReference(shape.reference.out());
    dataset->get_Extent(shape.extent.out());
    const auto fields = told(input, &IClass::get_Fields);
    for (const ComPtr<IField>& field : elementsOf(fields)) {
      ComPtr<IGeometryDef> definition;
      VARIANT_BOOL has = VARIANT_FALSE;
      // Fields without a geometry definition have nothing to say about Z and M.
      if (FAILED(field->get_GeometryDef(definition.out())) || !definition) continue;
      // `has` serves both questions, so the SUCCEEDED test keeps an old answer from being read
      // when a call fails.
      shape.hasZ = SUCCEEDED(definition->get_HasZ(&has)) && has;
      shape.hasM = SUCCEEDED(definition->get_HasM(&has)) && has;
    }
    return shape;
  }
  ComPtr<IDataElement> element(query<IDataElement>(input));
  if (const auto value = query<IGPValue>(input)) utilities.DecodeDataElement(value.get(), element.out());
  if (const auto place = query<IDEGeoDataset>(element)) {
    place->get_SpatialReference(shape.reference.out());
    place->get_Extent(shape.extent.out());
  }
  VARIANT_BOOL has = VARIANT_FALSE;
  if (const auto features = query<IDEFeatureClass>(element)) {
    shape.hasZ = SUCCEEDED(features->get_HasZ(&has)) && has;
    shape.hasM = SUCCEEDED(features->get_HasM(&has)) && has;
  }
  return shape;
}

// Joins the extent of one input to `all`, in the units of `reference`. Missing and empty extents
// are passed over, and so is one that cannot be projected. While no reference is known,
// coordinates are joined as they stand.
void addExtent(ComPtr<IEnvelope>& all, const InputShape& shape, ISpatialReference* reference) {
  VARIANT_BOOL empty = VARIANT_TRUE;
  const auto geometry = query<IGeometry>(shape.extent);
  if (!geometry || FAILED(geometry->IsEmpty(&empty)) || empty) return;
  // Project changes the envelope in place, and the first copy becomes `all`, which later unions
  // enlarge. Without the copy the input's own extent would change.
  const auto own = cloneOf(shape.extent);
  if (!own) return;
  if (reference && FAILED(query<IGeometry>(own)->Project(reference))) return;
  if (all) {
    all->Union(own.get());
  } else {
    all = own;
  }
}

}  // namespace

// The container's reference goes first, then the coordinate system that is set, then that of the
// input. With none of them the result is S_OK and a null reference, so callers have to look at the
// pointer too.
HRESULT GPUtilities::GetOutputSpatialReference(IGPEnvironmentManager* environments, ISpatialReference* input,
                                               IEnvelope*, double zMin, double zMax, double mMin, double mMax,
                                               IUnknown* container, ISpatialReference** reference) {
  if (!reference) return E_POINTER;
  *reference = nullptr;
  // A binding reference is handed out as a copy, without domains, resolutions or tolerances from
  // the settings.
  if (const auto binding = referenceOfContainer(container)) return cloneOf(binding).copyTo(reference);

  const SettingReader settings(*this, environments);
  ComPtr<ISpatialReference> chosen;
  if (const auto set = query<IGPCoordinateSystem>(settings.value(c_outputCoordinateSystem)))
    set->get_CoordinateSystem(chosen.out());
  if (!chosen) chosen = input;
  if (!chosen) return S_OK;
  // Whoever owns the setting or the input must not find it changed.
  chosen = cloneOf(chosen);
  if (!chosen) return E_FAIL;
  takeHeightsOf(input, chosen.get());
  // The caller's ranges go first and the settings after them, so a setting wins: 0 to 100 from the
  // caller and a Z domain of -500 to 9000 end as -500 to 9000. Both bounds have to be given and in
  // order.
  if (isGiven(zMin) && isGiven(zMax) && zMin < zMax) chosen->SetZDomain(zMin, zMax);
  if (isGiven(mMin) && isGiven(mMax) && mMin < mMax) chosen->SetMDomain(mMin, mMax);
  applyDomains(settings, chosen.get());
  applyPrecision(settings, chosen.get());
  return chosen.copyTo(reference);
}

// Sums up all inputs: the first reference found becomes the one for the extent, and a single input
// with Z or M is enough to set the flag. Each result pointer may be null.
HRESULT GPUtilities::DeriveSpatialSettings(IArray* inputs, ITable* extra, ISpatialReference** reference,
                                           IEnvelope** extent, VARIANT_BOOL* hasM, double* mMin, double* mMax,
                                           VARIANT_BOOL* hasZ, double* zMin, double* zMax) {
  ComPtr<ISpatialReference> first;
  ComPtr<IEnvelope> all;
  bool anyZ = false, anyM = false;
  const auto take = [&](IUnknown* input) {
    const InputShape shape = shapeOf(*this, input);
    // This has to come before addExtent, which projects to the reference chosen here.
    if (!first) first = shape.reference;
    addExtent(all, shape, first.get());
    anyZ = anyZ || shape.hasZ, anyM = anyM || shape.hasM;
  };
  for (const auto& input : elementsOf<IUnknown>(inputs)) {
    if (input) take(input.get());
  }
  // Taken last, so its reference counts only when no input has one.
  if (extra) take(query<IUnknown>(extra).get());

  // No ranges are worked out. Marked so, they can be passed to GetOutputSpatialReference, which
  // then leaves the domains alone.
  for (double* const range : {mMin, mMax, zMin, zMax}) {
    if (range) *range = -1.0;
  }
  if (hasZ) *hasZ = anyZ ? VARIANT_TRUE : VARIANT_FALSE;
  if (hasM) *hasM = anyM ? VARIANT_TRUE : VARIANT_FALSE;
  if (extent) RETURN_IF_FAILED(all.copyTo(extent));
  return reference ? first.copyTo(reference) : S_OK;
}

// Fills up to three grid sizes, each from the argument or, where that is -1.0, from the setting.
// An argument of 0 is given, so its setting is not asked.
HRESULT GPUtilities::PrepareGeometryDef(IGPEnvironmentManager* environments, IArray*, double grid1,
                                        double grid2, double grid3, IWorkspace*, IGeometryDef* definition) {
  const auto edit = query<IGeometryDefEdit>(definition);
  if (!edit) return E_POINTER;
  const SettingReader settings(*this, environments);
  const std::pair<double, const wchar_t*> grids[] = {
      {grid1, c_spatialGrid1}, {grid2, c_spatialGrid2}, {grid3, c_spatialGrid3}};
  std::int32_t index = 0;
  RETURN_IF_FAILED(edit->put_GridCount(1));
  for (const auto& [given, name] : grids) {
    const double size = isGiven(given) ? given : settings.number(name);
    // The first grid is always written, even with size 0. After it the first size that is not
    // above 0 ends the list, so there are no gaps: 100, 0, 900 gives one grid.
    if (index > 0 && !(size > 0)) break;
    // The count grows before the size is put, so that the index lies within it.
    if (index > 0) RETURN_IF_FAILED(edit->put_GridCount(index + 1));
    RETURN_IF_FAILED(edit->put_GridSize(index++, size));
  }
  return S_OK;
}

// Adds to `choices` the transformations between two references and clears nothing that is there.
// S_FALSE says that there is nothing to choose.
HRESULT GPUtilities::GetTransformations(ISpatialReference* from, ISpatialReference* to,
                                        IGPCodedValueDomain* choices) {
  if (!from || !to || !choices) return E_POINTER;
  const auto datum = query<ISpatialReferenceDatum>(from);
  // Starts as true, so a reference that cannot compare datums ends in S_FALSE.
  VARIANT_BOOL same = VARIANT_TRUE;
  if (datum) datum->SameDatum(to, &same);
  if (same) return S_FALSE;
  return answer([&] {
    const auto source = coordinateSystemOf(from), target = coordinateSystemOf(to);
    if (!source || !target) return S_FALSE;
    const auto names = transformationsBetween(*source, *target);
    // The name serves both as the code and as the text that goes with it.
    for (const std::wstring& name : names) check(choices->AddStringCode(name.c_str(), name.c_str()));
    return names.empty() ? S_FALSE : S_OK;
  });
}

}  // namespace qiro
