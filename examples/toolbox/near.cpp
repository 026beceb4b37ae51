// Near: for each feature the nearest one of another layer, with the distance, the place on it and the
// direction to it, as a table. It measures in the output coordinate system, or else in that of the input
// features. In longitude and latitude it measures over the earth, in degrees as long as those of the equator: 111 km.
// Between the features of one class each has another one as its nearest. The extent of the settings says for which
// features it searches; the nearest one may lie outside.
#include <array>
#include <cmath>
#include <limits>
#include <numbers>
#include <optional>

#include "outputtable.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/rowkey.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/geometry.h"
#include "platform/text/errortext.h"
#include "qiro/copying/areafilters.h"
#include "qiro/copying/mapwarnings.h"
#include "qiro/copying/selections.h"
#include "qiro/copying/spatialreferences.h"
#include "qiro/spatialindex/knnindex.h"
#include "qiro/spatialindex/lineindex.h"
#include "qiro/spatialindex/rownumbers.h"
#include "qiro/toolbase/givenextent.h"
#include "qiro/toolbase/newoutput.h"
#include "qiro/toolbase/parameters.h"
#include "toolbox.h"

namespace sample {
namespace {

// The positions in the array of values, in the order of get_ParameterInfo.
enum Parameter { kFeatures, kNearFeatures, kOutput, kRadius };

// columnsFor reaches the first two columns by their index, so the two ids have to stay in front.
constexpr ColumnInfo kColumns[] = {{L"IN_FID", qiroFieldTypeInteger},   {L"NEAR_FID", qiroFieldTypeInteger},
                                   {L"NEAR_DIST", qiroFieldTypeDouble}, {L"NEAR_X", qiroFieldTypeDouble},
                                   {L"NEAR_Y", qiroFieldTypeDouble},    {L"NEAR_ANGLE", qiroFieldTypeDouble}};

// The candidates of a search in longitude and latitude.
class OnEarth {
 public:
  // The axis in metres times the size of the angular unit in radians is the length of one unit
  // along the equator. For WGS 84 in degrees: 6378137 * 0.0174533 is about 111319 metres.
  explicit OnEarth(const CoordinateSystem& system)
      : degree_(system.semiMajorAxis() * system.unit()), index_(nullptr, false) {}

  void add(std::int32_t number, IGeometry* shape) { index_.add_feature(number, 0, shape); }
  // Has to come after the last add and before the first search.
  void finishAdding() { index_.finish_adding_features(); }

  // Only the search is done by the index of this class. The row goes to the LineIndex, which holds
  // the output table for both ways of measuring.
  void writeNearest(IGeometry* shape, std::int32_t id, std::int32_t excludedId, double radius,
                    LineIndex& table) {
    // The index measures in metres while the radius is in degrees: 0.5 becomes about 55660 metres.
    // A negative radius means no limit.
    const double farthest = radius < 0 ? std::numeric_limits<double>::max() : radius * degree_;
    KNN_index_base::Iterator_long found;
    // One neighbour is asked for. If there is none within the distance, the feature gets no row in
    // the table.
    if (index_.search_neighbourhood(shape, excludedId, 0, 1, farthest, found) == 0) return;
    // Its direction is in radians, clockwise from the north. Taking it from 90 turns that into an
    // angle from the east, and the remainder brings it between -180 and 180: 300 degrees give -210
    // and then 150. At a distance of 0 there is no direction, and the angle is 0.
    const KNN_index_base::KNN_result_long near = found.next();
    // From the east to the left, as on any map.
    const double angle =
        near.distance > 0 ? std::remainder(90 - near.direction * 180 / std::numbers::pi, 360) : 0;
    table.AddMatchedToOutputTableEx(id, near.id, near.distance / degree_, angle, near.feature_x,
                                    near.feature_y);
  }

 private:
  double degree_;  // metres, along the equator
  KNN_index_geodesic index_;
};

// Fills an index with the near features and then asks it once for each input feature. In longitude
// and latitude the search is done by OnEarth, otherwise by the LineIndex, which in both cases
// writes the rows.
class Near final : public Object<GPFunctionBase> {
 public:
  Near() : Object(L"Near", CLSID_SampleToolbox) {}

  HRESULT get_ParameterInfo(IArray** out) override {
    return parameters({{L"in_features", L"Input Features", L"GPFeatureLayer"},
                       {L"near_features", L"Near Features", L"GPFeatureLayer"},
                       {L"out_table", L"Output Table", L"DETable", ParameterUse::kOutput},
                       {L"search_radius", L"Search Radius", L"GPDouble", kOptional, nullptr, 0}},
                      out);
  }
  HRESULT UpdateParameters(IArray* values, IGPEnvironmentManager* environments) override {
    proposeOutput(this, environments, values, Parameter::kOutput, kFeatures);
    describeTable(values, Parameter::kOutput, kColumns);
    return S_OK;
  }
  HRESULT UpdateMessages(IArray* values, IGPEnvironmentManager*, IGPMessages* messages) override {
    // Both inputs are compared with the output here, since neither may be overwritten by it.
    TestInputNotOutput(create<IGPUtilities>(CLSID_GPUtilities).get(), values, values, kFeatures,
                       kNearFeatures, Parameter::kOutput, messages);
    return S_OK;
  }

  HRESULT Execute(IArray* values, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override {
    // Inside, check leaves by an exception at the first failure, and answer makes an HRESULT of
    // it. So the steps need no returns of their own.
    return answer([&] {
      const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
      // Only the input features are given the settings with their extent; the candidates get
      // nullptr and are not cut.
      Layer inputs = openLayer(values, kFeatures, utilities.get(), environments),
            candidates = openLayer(values, kNearFeatures, utilities.get(), nullptr);
      // Compares the tables beneath the layers, so two layers with different conditions on one
      // class still count as the same class.
      const bool isSameClass =
          isSameObject(firstTableOf(inputs.features.get()), firstTableOf(candidates.features.get()));
      ComPtr<ISpatialReference> reference = GetOutputSpatialRef(environments);
      // Read before the loop below replaces the feature classes, so these are the systems that the
      // data itself names.
      const std::vector references{referenceOf(inputs), referenceOf(candidates)};
      WarnOfUnknownSystems(references, messages);
      if (!reference) reference = references[0];
      // The places that it finds are told in the numbers of the input features.
      reference = lyingLike(reference.get(), ReferenceAsItLies(inputs.features.get()).get());
      for (Layer* layer : {&inputs, &candidates})
        layer->features = TakenToLieIn(FirstKnownSystem(references), layer->features.get());

      // Created in either case, because it also writes the output table. In longitude and latitude
      // it gets no features.
      LineIndex index;
      std::optional<OnEarth> onEarth;
      if (query<IGeographicCoordinateSystem>(reference))
        onEarth.emplace(*coordinateSystemOf(reference.get()));
      if (!index.Create(0, true, true, nullptr, true)) check(E_FAIL);
      forEachShape(candidates, reference.get(), cancel, messages, [&](std::int64_t id, IGeometry* shape) {
        // The indexes work with numbers of 32 bits while ids may have 64, so each id is exchanged
        // for a number here.
        const auto number = static_cast<std::int32_t>(candidates.numbers.of(id));
        // The return ends the visit, so a candidate goes into one of the two indexes and never
        // into both.
        if (onEarth) return onEarth->add(number, shape);
        if (!index.AddFeature(number, shape)) check(E_FAIL);
      });
      index.FinishAdding();
      if (onEarth) onEarth->finishAdding();

      ComPtr<IGPValue> output;
      check(UnpackGPValue(values, Parameter::kOutput, output.out()));
      // Begun only when all candidates are read, so a failure up to there leaves no draft.
      NewOutput made(output.get(), DataKind::table, environments, messages);
      check(made.begin());
      ComPtr<ITable> table;
      const auto columns = columnsFor(inputs, candidates);
      check(createTable(query<IDataElement>(made.draft()).get(), utilities.get(), columns, table.out()));
      // From here on the index puts its matches into this table. The call with nullptr further
      // below ends that.
      index.SetOutputTable(table.get(), L"", 0, 0, 1000);
      double radius = -1;
      // No value means no limit. The -1 is set again because the call may have changed the
      // variable before it reported that there is none.
      if (!GetDoubleValue(values, kRadius, &radius)) radius = -1;
      const auto place = radius < 0 ? ExtentOnGround(inputs.features.get())
                                    : commonExtent(inputs.features.get(), candidates.features.get());
      // Gets the radius as the user gave it; only afterwards is it raised to the tolerance.
      WarnOfDistance(radius, reference.get(), place.get(), messages);
      // What is nearer than the tolerance is in the same place: a radius of 0 finds it.
      if (radius >= 0) radius = std::max(radius, GetMinClusterTolerance(reference.get()));
      // Within one class a feature must have the same number as input and as candidate, or the
      // excluded number would not match it and it would find itself. So the input features then
      // use the numbers that the candidates were given. It is a reference, as further ids may
      // still get numbers during the search.
      RowNumbers& numbers = (isSameClass ? candidates : inputs).numbers;
      // The index keeps company with numbers that belong to the layers. Those are declared before
      // it and so are destroyed after it.
      index.SetIds(&numbers, &candidates.numbers);
      forEachShape(inputs, reference.get(), cancel, messages, [&](std::int64_t id, IGeometry* shape) {
        const auto number = static_cast<std::int32_t>(numbers.of(id));
        // With two different classes nothing is excluded, and -1 says so. An equal number there
        // would be just a coincidence.
        const std::int32_t excluded = isSameClass ? number : -1;
        if (onEarth) return onEarth->writeNearest(shape, number, excluded, radius, index);
        writeNearest(index, number, shape, excluded, radius);
      });
      // Asked while the table is still set. Then the index lets go of it, and only after that is
      // the output kept.
      const std::int32_t rows = index.GetNumberOfMatched();
      index.SetOutputTable(nullptr, L"", 0, 0, 1000);
      check(made.keep());
      messages->AddMessage(String::formatted(L"%d features have one near to them", rows));
    });
  }

 private:
  // Once openLayer has returned, both pointers are set, and the filter may be changed freely by
  // forEachShape.
  struct Layer {
    ComPtr<IFeatureClass> features;
    ComPtr<IQueryFilter> filter;
    RowNumbers numbers = {};
  };

  // Works on a copy of the columns. Each of the two id columns is widened by itself, depending on
  // whether its own class has large ids.
  static std::array<ColumnInfo, std::size(kColumns)> columnsFor(const Layer& inputs,
                                                                const Layer& candidates) {
    auto columns = std::to_array(kColumns);
    if (HasLargeIds(query<ITable>(inputs.features).get())) columns[0].isLarge = true;
    if (HasLargeIds(query<ITable>(candidates.features).get())) columns[1].isLarge = true;
    return columns;
  }

  static Layer openLayer(IArray* values, std::int32_t index, IGPUtilities* utilities,
                         IGPEnvironmentManager* extent) {
    ComPtr<IGPValue> value;
    Layer layer;
    check(UnpackGPValue(values, index, value.out()));
    check(DecodeFeatureLayer(value.get(), utilities, layer.features.out(), layer.filter.out()));
    // forEachShape sets fields, system and tolerance on the filter, so there has to be one even if
    // the layer brings none.
    if (!layer.filter) layer.filter = create<IQueryFilter>(CLSID_QueryFilter);
    ComPtr<IQueryFilter> inExtent;
    check(UpdateQueryFilterByAOI(layer.features.get(), layer.filter.get(), extent, inExtent.out()));
    // An empty result means that there is no extent to apply, and the filter of the layer stays.
    if (inExtent) layer.filter = inExtent;
    return layer;
  }

  static ComPtr<ISpatialReference> referenceOf(const Layer& layer) {
    ComPtr<ISpatialReference> reference;
    check(query<IGeoDataset>(layer.features)->get_SpatialReference(reference.out()));
    return reference;
  }

  // Reads ids and shapes alone, the shapes in the given system. Those that it cannot show are named and left
  // out.
  template <class Visit>
  static void forEachShape(const Layer& layer, ISpatialReference* reference, ITrackCancel* cancel,
                           IGPMessages* messages, Visit visit) {
    // Used for the candidates first and for the input features after them; what is done with a
    // shape is left to visit.
    BString shapeField, idField;
    check(layer.features->get_ShapeFieldName(shapeField.out()));
    const bool hasIds = SUCCEEDED(layer.features->get_OIDFieldName(idField.out())) && !idField.IsEmpty();
    check(layer.filter->put_SubFields(hasIds ? String(idField) + L"," + shapeField : String(shapeField)));
    // Asking for the id field may have left an error text behind. It is taken away here, so that
    // it does not turn up later in the warning about some other feature.
    if (!hasIds) takeErrorText(), messages->AddWarning(L"Rows without object ids are numbered as they come.");
    // The shapes come out of the search already in the common system, so both layers can be
    // compared without converting them here.
    check(layer.filter->putref_OutputSpatialReference(shapeField, reference));
    check(query<IFilterExtended>(layer.filter)->put_FilterTolerance(kAsCompared));
    ComPtr<IFeatureCursor> cursor;
    ComPtr<IFeature> feature;
    // The cursor may use the same feature object again, so visit has to be done with a shape
    // before the next pass.
    check(layer.features->Search(layer.filter.get(), VARIANT_TRUE, cursor.out()));
    HRESULT result;
    std::int64_t number = 0;
    while ((result = cursor->NextFeature(feature.out())) == S_OK) {
      ComPtr<IGeometry> shape;
      check(CheckTrackCancel(cancel, nullptr));
      // Counted before the shape is read: a feature that is left out still uses up its number, and
      // the next one is not given it.
      const std::int64_t id = hasIds ? keyOf(*feature) : ++number;
      const HRESULT read = feature->get_Shape(shape.out());
      // Only this result concerns a single feature. Any other failure goes to check below and ends
      // the tool.
      if (read == E_FAIL) {
        const String name = std::to_wstring(id);
        messages->AddWarning((L"Feature " + name + L" is left out. " + takeErrorText()).c_str());
        continue;
      }
      check(read);
      // A feature without a shape is passed over without a warning, and so it has no row in the
      // output.
      if (shape) visit(id, shape.get());
    }
    // The loop also ends in the ordinary way, with S_FALSE, which check lets pass. A failure of
    // the cursor is thrown here and not taken for the end of the rows.
    check(result);
  }

  // The counterpart of the method in OnEarth, for systems in the plane. Radius and distance are in
  // the units of that system and need no conversion.
  static void writeNearest(LineIndex& index, std::int32_t id, IGeometry* shape, std::int32_t excludedId,
                           double radius) {
    ComPtr<IPoint> from;
    std::int32_t nearId = -1;
    double x = 0, y = 0, distance = 0;
    ComPtr<IEnvelope> extent;
    check(shape->get_Envelope(extent.out()));
    // Needed only without a limit, and before the search that follows: the index then has no
    // radius to go by.
    if (radius < 0) index.AddInputExtent(extent.get());
    // If nothing is found, no row is written. The row is made from the two points, one on the
    // input shape and one on its neighbour; no angle is handed over, unlike in OnEarth.
    if (index.SearchClosest(shape, id, excludedId, radius, true, from.out(), &nearId, &x, &y, &distance))
      index.AddMatchedToOutputTable(from.get(), id, nearId, distance, makePoint(x, y).get());
  }
};

}  // namespace

ComPtr<IGPFunction> makeNear() { return make<Near>(); }

}  // namespace sample
