// Select By Location: selects the features of a layer that are in, near or across others. Data that is no
// layer yet becomes one, under its own name; tools that follow work on its selected features.
#include "qiro/overlay/selectbylocation.h"

#include <algorithm>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataset.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/valuetext.h"
#include "platform/text/told.h"
#include "qiro/copying/mapwarnings.h"
#include "qiro/toolbase/givenextent.h"
#include "qiro/toolbase/parameters.h"
#include "toolbox.h"

namespace sample {
namespace {

// Positions in the array of values; the entries of get_ParameterInfo have to stand in the same
// order.
enum Parameter { kLayer, kRelationship, kSelectingFeatures, kDistance, kResult, kSelection };

// The words a user may choose from. Execute passes the chosen one to SelectionMethod as it is, so
// the spelling matters; measuresOnMap repeats two of them.
constexpr std::initializer_list<const wchar_t*> kRelationships = {L"Intersect",
                                                                  L"Intersect_3D",
                                                                  L"Within_A_Distance",
                                                                  L"Within_A_Distance_3D",
                                                                  L"Within_A_Distance_Geodesic",
                                                                  L"Contains",
                                                                  L"Completely_Contains",
                                                                  L"Contains_Clementini",
                                                                  L"Within",
                                                                  L"Completely_Within",
                                                                  L"Within_Clementini",
                                                                  L"Are_Identical_To",
                                                                  L"Boundary_Touches",
                                                                  L"Share_A_Line_Segment_With",
                                                                  L"Crossed_By_The_Outline_Of",
                                                                  L"Have_Their_Center_In",
                                                                  L"Closest",
                                                                  L"Closest_Geodesic"};

// What becomes of the rows that are selected already, as qiroSelectionResultEnum counts them.
constexpr std::initializer_list<const wchar_t*> kSelections = {L"New", L"Add", L"Subtract", L"And"};

// Opens both layers, selects in the first by the second, puts the selection on the first and gives
// that same layer out as the result. No data is written; what changes is the selection of the
// layer.
class SelectLayerByLocation final : public Object<GPFunctionBase> {
 public:
  SelectLayerByLocation() : Object(L"SelectByLocation", CLSID_SampleToolbox) {}

  HRESULT get_ParameterInfo(IArray** out) override {
    return parameters(
        {{L"in_layer", L"Input Features", L"GPFeatureLayer"},
         {L"relationship", L"Relationship", L"GPString", kRequired, nullptr, {}, kRelationships},
         {L"selecting_features", L"Selecting Features", L"GPFeatureLayer"},
         {L"search_distance", L"Search Distance", L"GPDouble", kOptional},
         {L"out_layer", L"Layer With Selection", L"GPFeatureLayer", kDerived},
         {L"selection", L"Selection", L"GPString", kOptional, nullptr, {}, kSelections}},
        out);
  }

  HRESULT Execute(IArray* values, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override {
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    ComPtr<ILayer> layer, selecting;
    BString relationship;
    double distance = 0;
    RETURN_IF_FAILED(openLayer(values, kLayer, utilities.get(), layer));
    RETURN_IF_FAILED(openLayer(values, kSelectingFeatures, utilities.get(), selecting));
    GetBSTRValue(values, kRelationship, relationship.out());
    GetDoubleValue(values, kDistance, &distance);
    const std::int32_t method = GP_SBL::SelectByLocation::SelectionMethod(relationship);

    // The coordinate system of the environment comes first, then that of the input layer, and last
    // an unknown one, so that the selection below is never handed a null.
    ComPtr<ISpatialReference> reference = GetOutputSpatialRef(environments);
    ComPtr<ISelectionSet> selection;
    if (!reference) RETURN_IF_FAILED(query<IGeoDataset>(layer)->get_SpatialReference(reference.out()));
    if (!reference) reference = create<ISpatialReference>(CLSID_UnknownCoordinateSystem);
    // The warning concerns distances measured in map units, so relationships without a distance
    // and geodesic ones skip it.
    if (measuresOnMap(method))
      WarnOfDistance(distance, reference.get(), commonExtent(layer.get(), selecting.get()).get(), messages);
    // New is the answer unless selectionKind writes another, which it does only for a layer that
    // has a selection.
    qiroSelectionResultEnum kind = qiroSelectionResultNew;
    RETURN_IF_FAILED(selectionKind(values, layer.get(), kind));
    RETURN_IF_FAILED(GP_SBL::SelectByLocation().SelectFeaturesFromLayer(
        layer.get(), selecting.get(), true, distance, kind, method, reference.get(), selection.out(), cancel,
        nullptr));
    std::int32_t count = 0;
    RETURN_IF_FAILED(selection->get_Count(&count));
    messages->AddMessage(String::formatted(L"%d features selected", count).c_str());
    // Set only after the search and the count have succeeded: a run that fails earlier leaves the
    // layer with the selection it had.
    RETURN_IF_FAILED(query<ILayerSelection>(layer)->putref_SelectionSet(selection.get()));
    return publish(values, utilities.get(), layer.get());
  }

 private:
  // Decoding succeeds for layers of other kinds too, so the test for ILayerSelection is what
  // decides. `layer` may be filled although the call fails; callers have to go by the result.
  static HRESULT openLayer(IArray* values, std::int32_t index, IGPUtilities* utilities,
                           ComPtr<ILayer>& layer) {
    ComPtr<IGPValue> value;
    RETURN_IF_FAILED(UnpackGPValue(values, index, value.out()));
    RETURN_IF_FAILED(utilities->DecodeLayer(value.get(), layer.out()));
    // Layer files may also hold groups and rasters.
    return query<ILayerSelection>(layer)
               ? S_OK
               : reportError(E_INVALIDARG, L"'" + textOf(value.get()).str() +
                                               L"' is no layer of features. Name one that is.");
  }

  // The others take no distance, or measure over the earth.
  static bool measuresOnMap(std::int32_t method) {
    using GP_SBL::SelectByLocation;
    return SelectByLocation::EnableSearchDistance(method) != 0 &&
           method != SelectByLocation::SelectionMethod(L"Within_A_Distance_Geodesic") &&
           method != SelectByLocation::SelectionMethod(L"Closest_Geodesic");
  }

  // All rows count in a layer without a selection: there is nothing to take away from, and nothing to choose among but
  // all of them.
  static HRESULT selectionKind(IArray* values, ILayer* layer, qiroSelectionResultEnum& kind) {
    BString word;
    GetBSTRValue(values, kSelection, word.out());
    const auto isMeant = [&](const wchar_t* each) { return word.CompareNoCase(each) == 0; };
    const auto* const found = std::ranges::find_if(kSelections, isMeant);
    // An empty or unknown word ends up at end(), New at begin(); both keep what the caller has
    // set.
    if (found == kSelections.end() || found == kSelections.begin()) return S_OK;
    if (told(layer, &ILayerSelectionUse::get_UsesLayerSelection)) {
      // The place in the list is the value of the enum. "subtract", in whatever case, is found at
      // 2 and gives 2, so the words must not be reordered.
      kind = static_cast<qiroSelectionResultEnum>(found - kSelections.begin());
    } else if (isMeant(L"Subtract")) {
      return reportError(E_INVALIDARG,
                         String::formatted(L"Nothing is selected in '%s' that could be taken away from.",
                                           told(layer, &ILayer::get_Name))
                             .view());
    }
    return S_OK;
  }

  // Under its name the layer is an input for the tools that follow. The result is this very one, whatever else is called
  // so.
  static HRESULT publish(IArray* values, IGPUtilities* utilities, ILayer* layer) {
    ComPtr<IGPValue> value;
    RETURN_IF_FAILED(utilities->AddLayer(layer));
    RETURN_IF_FAILED(query<IGPLayerObjects>(utilities)->MakeValueOfLayer(layer, value.out()));
    return PackGPValue(value.get(), values, kResult);
  }
};

}  // namespace

ComPtr<IGPFunction> makeSelectByLocation() { return make<SelectLayerByLocation>(); }

}  // namespace sample
