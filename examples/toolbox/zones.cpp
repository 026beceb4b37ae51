// Zones: what lies within a distance of features, as one area; where there are partitions, cut along their
// borders. It works partition by partition, and on all cores where the machine's settings say so
// (GPPartitionFunction).
#include "outputtable.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/rowkey.h"
#include "platform/geodatabase/transaction.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/operations.h"
#include "platform/text/errortext.h"
#include "qiro/copying/mapwarnings.h"
#include "qiro/toolbase/gppartitionfunction.h"
#include "qiro/toolbase/parameters.h"
#include "toolbox.h"

namespace sample {
namespace {

// Positions in the array of values, which must keep the order of the list in get_ParameterInfo.
enum Parameter { kFeatures, kOutput, kDistance };
constexpr std::int32_t kNotAllowed = 864;                // of the message catalogue
// Execute packs these four in this order and ProcessPartition takes them out by position, so a new
// argument has to be added in both places.
enum Argument { kSource, kSelection, kTarget, kReach };  // of the work on a partition

constexpr const wchar_t *kShapeField = L"SHAPE", *kPartitionField = L"PARTITION";

// Hears from the run which partition is in work, so that its rows can be told from others.
class CurrentPartition final : public Object<IOptimizerGeometryCache> {
 public:
  HRESULT SetCurrentPartition(IName*, std::int32_t id) override { return id_ = id, S_OK; }
  std::int32_t id() const { return id_; }

 private:
  // Stays -1 as long as no partition has been announced; a zone made in that state is stored with
  // -1 and is found again by it.
  std::int32_t id_ = -1;
};

// Execute makes or joins the output and packs the arguments; ExecuteForPartitions gets them
// together with current_, and ProcessPartition then does one partition from reading to storing.
// What it needs comes in by its parameters, apart from the partition's number, which replaceRows
// reads from current_.
class Zones final : public Object<GPFunctionBase>, GPPartitionFunction {
 public:
  Zones() : Object(L"Zones", CLSID_SampleToolbox) {}

  HRESULT get_ParameterInfo(IArray** out) override {
    return parameters(
        {{L"in_features", L"Input Features", L"GPFeatureLayer"},
         {L"out_feature_class", L"Output Feature Class", L"DEFeatureClass", ParameterUse::kOutput},
         {L"distance", L"Distance", L"GPDouble", kRequired, nullptr, 0}},
        out);
  }
  HRESULT UpdateParameters(IArray* values, IGPEnvironmentManager* environments) override {
    proposeOutput(this, environments, values, Parameter::kOutput, kFeatures);
    ComPtr<IGPValue> input, output;
    ComPtr<IDETable> features;
    ComPtr<ISpatialReference> reference = GetOutputSpatialRef(environments);
    UnpackGPValue(values, kFeatures, input.out());
    UnpackGPValue(values, Parameter::kOutput, output.out());
    if (input) create<IGPUtilities>(CLSID_GPUtilities)->DecodeDETable(input.get(), features.out());
    const auto source = query<IDEGeoDataset>(features), place = query<IDEGeoDataset>(output);
    if (!source || !place) return S_OK;  // the tests of the values say why
    // The system set in the environment goes before that of the input. Execute chooses in the same
    // way, and the two have to agree, or the description would differ from the class that is made.
    if (!reference) source->get_SpatialReference(reference.out());
    describeTable(values, Parameter::kOutput, fieldsIn(reference.get()).get());
    place->putref_SpatialReference(reference.get());
    query<IDEFeatureClass>(output)->put_ShapeType(qiroGeometryPolygon);
    return query<IDEFeatureClass>(output)->put_ShapeFieldName(kShapeField);
  }
  HRESULT UpdateMessages(IArray* values, IGPEnvironmentManager*, IGPMessages* messages) override {
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    ComPtr<IGPValue> output;
    ComPtr<IName> name;
    BString path;
    TestInputNotOutput(utilities.get(), values, values, kFeatures, -1, Parameter::kOutput, messages);
    UnpackGPValue(values, Parameter::kOutput, output.out());
    if (output) output->GetAsText(path.out());
    utilities->MakeFeatureClassName(path, name.out());
    if (IsWorkspaceNameFactory(query<IDatasetName>(name).get(), L"ShapefileWorkspaceFactory"))
      SetMessageArgs(qiroGPMessageTypeError, kNotAllowed, Parameter::kOutput, messages,
                     L"Output Feature Class",
                     L"Several processes cannot write to one file. Choose a place in a geodatabase.");
    return S_OK;
  }

  HRESULT Execute(IArray* values, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override {
    return answer([&] {
      const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
      ComPtr<IGPValue> input, place;
      ComPtr<IFeatureClass> features, output;
      ComPtr<IQueryFilter> selection;
      ComPtr<ISpatialReference> reference = GetOutputSpatialRef(environments);
      double distance = 0;
      check(UnpackGPValue(values, kFeatures, input.out()));
      check(UnpackGPValue(values, Parameter::kOutput, place.out()));
      check(DecodeFeatureLayer(input.get(), utilities.get(), features.out(), selection.out()));
      if (!reference) check(query<IGeoDataset>(features)->get_SpatialReference(reference.out()));
      GetDoubleValue(values, kDistance, &distance);
      WarnOfDistance(distance, reference.get(), features.get(), messages);

      // Who joins a run finds the output made.
      if (!IsRunningAsService()) {
        const auto element = query<IDataElement>(place);
        // The old output has to go before createOutput asks for the same name. A failure here ends
        // the run before anything is created.
        check(DeleteOutput(element.get(), GetOverwriteOutputs(environments), utilities.get(), messages));
        createOutput(element.get(), reference.get(), utilities.get());
      }
      // Opened by its value in both cases, so that a process that has just made the class and one
      // that found it go on alike.
      check(DecodeFeatureLayer(place.get(), utilities.get(), output.out(), nullptr));
      std::vector<Variant> arguments{Variant(features.get()), Variant(selection.get()), Variant(output.get()),
                                     Variant(distance)};
      return ExecuteForPartitions(distance, reference.get(), std::move(arguments), L"Zones_sample", values,
                                  cancel, environments, messages, current_.get());
    });
  }

  // A null partition means that the whole area is done at once: no border limits the search and
  // nothing is cut. The distance in the signature goes unused; the one in the arguments counts.
  HRESULT ProcessPartition(IPolygon* partition, double, IGPMessages* messages, ITrackCancel* cancel,
                           std::vector<Variant> arguments) override {
    return answer([&] {
      const auto output = query<IFeatureClass>(arguments[kTarget].object());
      const double distance = arguments[kReach].number();
      ComPtr<ISpatialReference> reference;
      check(query<IGeoDataset>(output)->get_SpatialReference(reference.out()));
      const auto filter = filterAround(partition, distance, arguments);
      BString shapeField;
      check(query<IFeatureClass>(arguments[kSource].object())->get_ShapeFieldName(shapeField.out()));
      // The shapes are asked for in the output's system, because the zones made from them are
      // stored with that system and are not converted again.
      check(filter->putref_OutputSpatialReference(shapeField, reference.get()));
      check(query<IFilterExtended>(filter)->put_FilterTolerance(kAsCompared));

      std::vector<Shape> zones;
      ComPtr<IFeatureCursor> cursor;
      ComPtr<IFeature> feature;
      HRESULT result = S_OK;
      check(query<IFeatureClass>(arguments[kSource].object())
                ->Search(filter.get(), VARIANT_TRUE, cursor.out()));
      while ((result = cursor->NextFeature(feature.out())) == S_OK) {
        ComPtr<IGeometry> shape;
        // Asked for each feature, so that a long run can be stopped. A failure here leaves before
        // replaceRows, and the rows of the output stay as they were.
        check(CheckTrackCancel(cancel, nullptr));
        const HRESULT read = feature->get_Shape(shape.out());
        if (read == E_FAIL) {
          leaveOut(*feature, takeErrorText(), messages);
          continue;
        }
        check(read);
        if (shape) addZone(*feature, *shapeOf(shape.get()), distance, messages, zones);
      }
      // The loop ends at the last feature and at a failure alike. Without this check a zone from
      // half of the features would be stored as if it were whole.
      check(result);
      // Overlapping zones become one area: points 30000 apart with a distance of 20000 give
      // circles that overlap by 10000 and are stored as one shape.
      Shape zone = unionOfAll(zones);
      // Features beyond the border were read too, so the zone can reach into the neighbours. The
      // cut leaves that part to them.
      if (partition) zone = intersectionOf(zone, *shapeOf(query<IGeometry>(partition).get()), 2);
      replaceRows(output.get(), makeGeometry(std::move(zone), reference.get()).get());
    });
  }
  HRESULT OnOutOfMemory() override { return S_OK; }

 private:
  // A damaged shape costs its own zone alone.
  static void addZone(IFeature& feature, const Shape& shape, double distance, IGPMessages* messages,
                      std::vector<Shape>& zones) {
    try {
      zones.push_back(buffered(shape, distance));
    } catch (const Failure& failure) {
      // A failure in buffered comes before anything is added, so zones keeps what it had. Only
      // E_FAIL is put down to the shape itself; other codes go up and end the partition.
      if (failure.code != E_FAIL) throw;
      leaveOut(feature, failure.words.c_str(), messages);
    }
  }
  static void leaveOut(IFeature& feature, const String& reason, IGPMessages* messages) {
    // With nobody to hear the warning, the feature is not dropped in silence: the reason becomes
    // the failure of the whole partition.
    if (!messages) throw Failure{E_FAIL, reason.str()};
    const String name = hasId(feature) ? String(std::to_wstring(keyOf(feature))) : String(L"without an id");
    messages->AddWarning((L"Feature " + name + L" is left out. " + reason).c_str());
  }
  static bool hasId(IFeature& feature) {
    VARIANT_BOOL has = VARIANT_FALSE;
    return SUCCEEDED(feature.get_HasOID(&has)) && has;
  }
  // UpdateParameters and createOutput both take the fields from here, so the description and the
  // class agree.
  static ComPtr<IFields> fieldsIn(ISpatialReference* reference) {
    const auto fields = create<IFieldsEdit>(CLSID_Fields);
    const auto shapes = create<IGeometryDefEdit>(CLSID_GeometryDef);
    shapes->put_GeometryType(qiroGeometryPolygon);
    shapes->putref_SpatialReference(reference);
    // The number before the shape: whoever looks for it need not read past the shapes.
    for (const auto& [name, type] : {std::pair{L"OBJECTID", qiroFieldTypeOID},
                                     {kPartitionField, qiroFieldTypeInteger},
                                     {kShapeField, qiroFieldTypeGeometry}}) {
      const auto field = create<IFieldEdit>(CLSID_Field);
      field->put_Name(name);
      field->put_Type(type);
      if (type == qiroFieldTypeGeometry) field->putref_GeometryDef(query<IGeometryDef>(shapes).get());
      fields->AddField(query<IField>(field).get());
    }
    return query<IFields>(fields);
  }

  static void createOutput(IDataElement* element, ISpatialReference* reference, IGPUtilities* utilities) {
    BString path, name;
    ComPtr<IUnknown> container;
    ComPtr<IFeatureClass> made;
    check(element->get_CatalogPath(path.out()));
    check(element->get_Name(name.out()));
    check(utilities->GetObjectForPath(path, container.out()));
    const auto workspace = query<IFeatureWorkspace>(container);
    if (!workspace) throw Failure{E_FAIL, (L"There is no geodatabase for " + String(path)).str()};
    check(workspace->CreateFeatureClass(name, fieldsIn(reference).get(), nullptr, nullptr, qiroFTSimple,
                                        kShapeField, L"", made.out()));
  }

  // The features whose zones reach into the partition.
  static ComPtr<IQueryFilter> filterAround(IPolygon* partition, double distance,
                                           const std::vector<Variant>& arguments) {
    const auto given = query<IQueryFilter>(arguments[kSelection].object());
    const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
    // The filter is a new one for each call, so the selection that came with the arguments stays
    // as it was given. The clause and the chosen ids limit it separately, so both are carried
    // over.
    if (given) {
      BString clause;
      ComPtr<IFIDSet> ids;
      check(given->get_WhereClause(clause.out()));
      check(filter->put_WhereClause(clause));
      check(query<IFilterFIDSet>(given)->get_FIDSet(ids.out()));
      if (ids) check(query<IFilterFIDSet>(filter)->putref_FIDSet(ids.get()));
    }
    if (partition) {
      ComPtr<IPolygon> around;
      // Widened by the distance, since a zone reaches further than its feature: with a border at
      // 100000 and a distance of 20000, a feature at 115000 lies outside, but its zone begins at
      // 95000. The search has to go to 120000.
      check(BuildBufferedPartition(partition, distance, around.out()));
      check(filter->putref_Geometry(query<IGeometry>(around).get()));
      check(filter->put_SpatialRel(qiroSpatialRelIntersects));
    }
    return query<IQueryFilter>(filter);
  }

  // In one short transaction: others write too. An earlier try may have left a row.
  void replaceRows(IFeatureClass* output, IGeometry* zone) const {
    ComPtr<IWorkspace> workspace;
    check(query<IDataset>(output)->get_Workspace(workspace.out()));
    const auto earlier = create<IQueryFilter>(CLSID_QueryFilter);
    // For partition 7 this is PARTITION = 7. The number has to be announced before the work
    // starts, or the rows of another partition would be deleted.
    check(earlier->put_WhereClause(String::formatted(L"%s = %d", kPartitionField, current_->id())));
    inTransaction(workspace.get(), [&] {
      ComPtr<IFeature> row;
      std::int32_t field = -1;
      VARIANT_BOOL empty = VARIANT_TRUE;
      // Deleting and storing belong together: a second try replaces the row of the first instead
      // of adding one beside it.
      check(query<ITable>(output)->DeleteSearchedRows(earlier.get()));
      check(zone->IsEmpty(&empty));
      // Leaves only the work inside the transaction, and after the deletion: an empty zone gets no
      // row, and an older row does not outlast it.
      if (empty) return;
      check(output->FindField(kPartitionField, &field));
      check(output->CreateFeature(row.out()));
      check(row->putref_Shape(zone));
      check(row->put_Value(field, Variant(current_->id())));
      check(row->Store());
    });
  }

  // Kept as long as the tool, and it holds a single number, so one object can work on only one
  // partition at a time.
  ComPtr<CurrentPartition> current_ = make<CurrentPartition>();
};

}  // namespace

ComPtr<IGPFunction> makeZones() { return make<Zones>(); }

}  // namespace sample
