// Parameters that hold a coordinate system, or the way from one to another.
#include "platform/com/createinstance.h"
#include "platform/geometry/geometry.h"
#include "platform/raster/analysisutil.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/raster/environmentvalues.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

// Where tools that project have their parameters.
enum ProjectingTool : std::int32_t { kTargetSystem = 2, kSourceSystem = 7 };
constexpr std::int32_t kTransformationNeeded = 518;

// Null when the value does not hold a coordinate system; a null value is passed to the query as it
// is.
ComPtr<ISpatialReference> referenceOf(IGPValue* value) {
  ComPtr<ISpatialReference> reference;
  if (const auto holder = query<IGPSpatialReference>(value)) holder->get_SpatialReference(reference.out());
  return reference;
}

bool isValid(const ComPtr<ISpatialReference>& reference) {
  return GEOUTIL_IsValidSpatialReference(reference.get()) != 0;
}

// Null when there is no parameter, no domain or a domain of another kind, so callers use the
// result as the test for a list of choices.
ComPtr<IGPCodedValueDomain> choicesOf(IGPParameter* parameter) {
  ComPtr<IGPDomain> domain;
  if (parameter) parameter->get_Domain(domain.out());
  return query<IGPCodedValueDomain>(domain);
}

// The outputs lie where they lay, in the numbers of their new system.
void changeSystem(IRasterAnalysisEnvironment* outputs, ISpatialReference* reference) {
  std::int32_t kind = 0;
  ComPtr<IEnvelope> extent, there;
  if (!outputs) return;
  // The extent is read while the environment still has its old system, because the projection
  // below starts from those numbers.
  outputs->GetExtent(&kind, extent.out());
  outputs->putref_OutSpatialReference(reference);
  // Only an extent given as numbers is projected. With any other kind of setting just the system
  // changes.
  if (kind == qiroGivenSetting && GEOUTIL_IsValidExtent(extent.get()) &&
      SUCCEEDED(GEOUTIL_ProjectExtent(extent.get(), reference, there.out())) &&
      GEOUTIL_IsValidExtent(there.get()))
    giveExtent(*outputs, there.get());
}

}  // namespace

// The parameter offers the transformations that there are, the best first. While there are several and none is
// chosen, a warning asks for one; a single one is taken by itself.
HRESULT GPRasterFuncBase::UpdateGeoTransform(std::int32_t index, IArray* parameters, VARIANT_BOOL,
                                             IGPMessages* messages) {
  if (!parameters) return E_POINTER;
  const auto parameter = elementAt<IGPParameter>(parameters, index);
  // Gives null for a position past the end, an empty value or a value without a system. A tool
  // with five parameters has no position 7, so its source is null and the method leaves with S_OK,
  // touching nothing.
  const auto systemAt = [&](std::int32_t position) {
    ComPtr<IGPValue> value;
    if (position < countOf(parameters)) UnpackGPValue(parameters, position, nullptr, value.out());
    return isFilled(value.get()) ? referenceOf(value.get()) : nullptr;
  };
  const auto source = systemAt(kSourceSystem), target = systemAt(kTargetSystem);
  if (!parameter || !source || !target) return S_OK;

  const auto choices = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
  const auto edit = query<IGPParameterEdit>(parameter);
  const auto data = query<IGPUtilitiesData>(m_utilities);
  if (!choices || !edit || !data) return E_FAIL;
  // Only S_OK counts as a filled list. Any other result takes the second branch and is also what
  // the caller gets back.
  HRESULT result = data->GetTransformations(source.get(), target.get(), choices.get());
  if (result == S_OK) {
    ComPtr<IGPValue> chosen;
    UnpackGPValue(parameters, index, nullptr, chosen.out());
    edit->putref_Domain(query<IGPDomain>(choices).get());
    std::int32_t count = 0;
    choices->get_CodeCount(&count);
    // S_FALSE stands for the open choice: three transformations and an empty parameter give
    // S_FALSE, while one transformation, or three with one chosen, stay S_OK.
    if (count > 1 && !isFilled(chosen.get())) result = S_FALSE;
  } else if (choicesOf(parameter.get())) {
    edit->putref_Domain(nullptr);  // those of other systems
  }
  // The domain is read from the parameter again, since the branches above may have just set or
  // removed it.
  if (choicesOf(parameter.get())) ReplaceError(result, kTransformationNeeded, String(), index, messages);
  return result;
}

// The first coordinate system among the parameters leads: a valid one is put into the output
// environment, and `replaced` receives the valid system that was there before. In other cases
// `replaced` stays null and the parameter itself may be filled in.
void GPRasterFuncBase::UpdateSpatialReference(std::int32_t index, IArray* parameters,
                                              ISpatialReference** replaced) {
  if (!replaced) return;
  ComPtr<IGPValue> value;
  BOOL altered = 0;
  *replaced = nullptr;
  if (!UnpackGPValueForUpdate(parameters, index, value.out(), &altered) || !isFilled(value.get())) return;
  const auto holder = query<IGPSpatialReference>(value);
  if (!holder) return;

  // After another coordinate system in the tool's parameters this one follows.
  const auto isSystem = [](const ParamRecord& record) {
    // A record may have no data type, so the pointer is tested before the comparison.
    return record.dataTypeIID && *record.dataTypeIID == IGPSpatialReferenceType::iid;
  };
  // Only records before this parameter are searched. The clamp keeps the end inside the array:
  // index 0 gives an empty range, and index 5 with three records searches all three.
  ParamRecord* const end = m_paramRecords + std::clamp(index, 0, m_paramCount);
  const auto given = referenceOf(value.get());
  // Taken before changeSystem can alter the environment; it is needed both for `replaced` and as
  // the last fallback below.
  const auto current = rastertools::referenceOf(m_outputEnvironment.get());
  if (std::none_of(m_paramRecords, end, isSystem) && isValid(given)) {
    if (isValid(current)) current.copyTo(replaced);
    changeSystem(m_outputEnvironment.get(), given.get());
    return;
  }
  // A value marked as altered is kept; only an unaltered one is filled in below.
  if (altered) return;

  ClearParameterAltered(parameters, index);
  // The sources are tried in order: the analysis environment, the dataset that the parameter
  // depends on, then the current output system. Only a system from the dataset is also passed on
  // to the output environment.
  auto reference = rastertools::referenceOf(m_analysisEnvironment.get());
  if (!isValid(reference)) {
    ComPtr<IGPValue> dependency;
    GetSingleDependValue(index, parameters, dependency.out());
    // An invalid reference need not be null, so it is dropped before the dataset is asked.
    reference.reset();
    if (const auto dataset = query<IDEGeoDataset>(dependency)) dataset->get_SpatialReference(reference.out());
    if (isValid(reference)) changeSystem(m_outputEnvironment.get(), reference.get());
  }
  if (!isValid(reference)) reference = current;
  if (isValid(reference)) holder->putref_SpatialReference(reference.get());
}

}  // namespace qiro
