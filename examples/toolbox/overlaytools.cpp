// Intersect, Clip, Identity, Erase and Tabulate: two layers of features laid over each other. The tools
// differ in what they keep; OverlayRun does the work.
#include "outputtable.h"
#include "overlayrun.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "qiro/copying/copyfeatures.h"
#include "qiro/outputs/derivedoutputs.h"
#include "qiro/overlay/selectbylocation.h"
#include "qiro/toolbase/newoutput.h"
#include "qiro/toolbase/parameters.h"
#include "toolbox.h"

namespace sample {
namespace {

// What sets one tool apart from the next; OverlayTool has no other switches. The five constants
// below are the only kinds, and four of them leave `toTable` at its default.
struct OverlayKind {
  const wchar_t* name;
  const wchar_t* operation;
  int keep;
  bool bothAttributes;  // of the overlay features too, with the ids of both
  bool toTable = false;
};
constexpr OverlayKind kIntersect{L"Intersect", L"INTERSECT", te_pieces, true};
constexpr OverlayKind kClip{L"Clip", L"CLIP", te_covered, false};
constexpr OverlayKind kIdentity{L"Identity", L"IDENTITY", te_pieces | te_rest, true};
constexpr OverlayKind kErase{L"Erase", L"ERASE", te_rest, false};
constexpr OverlayKind kTabulate{L"Tabulate", L"TABULATE", te_pieces, true, true};

// Positions in the array of values, so their order has to be that of get_ParameterInfo. The first
// two also index the vector of layers: kFeatures is 0 and kOverlayFeatures is 1 in both.
enum Parameter { kFeatures, kOverlayFeatures, kResult };
constexpr std::int32_t kNotAllowed = 864;  // of the message catalogue

std::int32_t dimensionOf(qiroGeometryType type) { return Shape(type).dimension(); }

// One class for all five tools: each method asks `kind_` where they part. UpdateParameters
// describes the result before a run, UpdateMessages refuses inputs that do not fit, and Execute
// creates the output and hands the work to OverlayRun. What is described and what is created both
// draw on lowestType, attributes and measureFields, so a change there reaches both.
class OverlayTool final : public Object<GPFunctionBase> {
 public:
  explicit OverlayTool(const OverlayKind& kind) : Object(kind.name, CLSID_SampleToolbox), kind_(kind) {}

  HRESULT get_ParameterInfo(IArray** out) override {
    return parameters({{L"in_features", L"Input Features", L"GPFeatureLayer"},
                       {L"overlay_features", L"Overlay Features", L"GPFeatureLayer"},
                       {kind_.toTable ? L"out_table" : L"out_features",
                        kind_.toTable ? L"Output Table" : L"Output Feature Class",
                        kind_.toTable ? L"DETable" : L"DEFeatureClass", kOutput}},
                      out);
  }

  // Describes the result without creating it, so that later tools can be set up against its fields
  // and type. When a layer cannot be opened the description is left as it was, and the call still
  // succeeds.
  HRESULT UpdateParameters(IArray* values, IGPEnvironmentManager* environments) override {
    proposeOutput(this, environments, values, kResult, kFeatures);
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    std::vector<OverlayLayer> layers(2);
    if (FAILED(openLayers(values, utilities.get(), layers))) return S_OK;  // the tests of the values say why
    if (kind_.toTable) {
      const auto fields = fieldsOfTable(values, lowestType(layers), utilities.get(), environments);
      describeTable(values, kResult, fields.get());
      return S_OK;
    }
    PopulateOutputDataElement(utilities.get(), environments, kFeatures,
                              kind_.bothAttributes ? kOverlayFeatures : -1, kResult, values, attributes(),
                              lowestType(layers));
    return S_OK;
  }
  HRESULT UpdateMessages(IArray* values, IGPEnvironmentManager*, IGPMessages* messages) override {
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    std::vector<OverlayLayer> layers(2);
    TestInputNotOutput(utilities.get(), values, values, kFeatures, kOverlayFeatures, kResult, messages);
    // Only kinds that keep covered features or the rest need overlay features of at least the
    // inputs' dimension. Clipping polygons with points compares 0 with 2 and is refused;
    // intersecting them is not, as `keep` is then te_pieces alone. A layer for any kind has no
    // dimension to compare yet.
    if (kind_.keep != te_pieces && SUCCEEDED(openLayers(values, utilities.get(), layers)) &&
        layers[kOverlayFeatures].type != qiroGeometryAny &&
        dimensionOf(layers[kOverlayFeatures].type) < dimensionOf(layers[kFeatures].type))
      SetMessageArgs(qiroGPMessageTypeError, kNotAllowed, kOverlayFeatures, messages, L"Overlay Features",
                     L"Points cannot cover lines, nor lines polygons. Use features of the same or a higher "
                     L"kind than the input features.");
    return S_OK;
  }
  HRESULT Execute(IArray* values, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override {
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    std::vector<OverlayLayer> layers(2);
    BaseArray<FieldMapObject*> records;
    // Declared after `records`, so it is destroyed first and still finds the array it has to clean
    // up.
    const AutoCleanupFieldMapObject cleanup(records);
    ComPtr<IGPValue> result;
    ComPtr<ITable> output;
    RETURN_IF_FAILED(openLayers(values, utilities.get(), layers));
    RETURN_IF_FAILED(UnpackGPValue(values, kResult, result.out()));
    NewOutput made(result.get(), DataKind::features, environments, messages);
    RETURN_IF_FAILED(made.begin());
    // The output is created as a draft. Only a run that succeeds, or one that ends with
    // GP_E_EMPTY_OUTPUT, gets as far as made.keep(); every other way out leaves without it.
    RETURN_IF_FAILED(createOutput(made.draft(), layers, utilities.get(), environments, output, records));
    // The task borrows all it names: layers, records, output and selection are owned by this
    // function and have to live until run() returns. It is built without a selection at first,
    // because selectCovered reads the output from it.
    OverlayTask task{kind_.operation, layers, output.get(), records, environments, cancel, messages, nullptr};
    ComPtr<ISelectionSet> covered;
    if (areCoveredWhole(layers[kFeatures])) RETURN_IF_FAILED(selectCovered(values, task, covered));
    task.covered = covered.get();
    // True for Clip and Erase. Identity keeps te_pieces | te_rest, which equals neither value,
    // since one feature may be cut into several rows there.
    task.leavesOneRowEach = kind_.keep == te_covered || kind_.keep == te_rest;
    const HRESULT hr = run(task, kind_.keep);
    if (SUCCEEDED(hr) || hr == GP_E_EMPTY_OUTPUT) RETURN_IF_FAILED(made.keep());
    return CheckForEmptyOutput(hr, utilities.get(), result.get(), messages);
  }

 private:
  GP_ATTRIBUTES attributes() const { return kind_.bothAttributes ? GP_ALL : GP_NO_FID; }

  // Expects a vector with room for both layers, and stops at the first that fails, leaving the
  // second unopened.
  HRESULT openLayers(IArray* values, IGPUtilities* utilities, std::vector<OverlayLayer>& layers) const {
    for (const std::int32_t i : {kFeatures, kOverlayFeatures}) {
      ComPtr<IGPValue> value;
      RETURN_IF_FAILED(UnpackGPValue(values, i, value.out()));
      RETURN_IF_FAILED(layers[static_cast<std::size_t>(i)].open(value.get(), utilities));
    }
    return S_OK;
  }

  // Works from data elements of the inputs, for nothing is opened for writing here. Both inputs
  // are taken without a test of `bothAttributes`, which holds as long as the only kind with
  // `toTable` has it set.
  ComPtr<IFields> fieldsOfTable(IArray* values, qiroGeometryType type, IGPUtilities* utilities,
                                IGPEnvironmentManager* environments) const {
    const auto inputs = create<IArray>(CLSID_Array);
    ComPtr<IGPValue> value;
    ComPtr<IName> name;
    ComPtr<IFields> fields;
    BString path;
    for (const std::int32_t i : {kFeatures, kOverlayFeatures}) {
      ComPtr<IDETable> table;
      UnpackGPValue(values, i, value.out());
      utilities->DecodeDETable(value.get(), table.out());
      inputs->Add(table.get());
    }
    UnpackGPValue(values, kResult, value.out());
    if (value) value->GetAsText(path.out());
    utilities->MakeTableName(path, name.out());
    GenerateDEFields(utilities, environments, attributes(), 0, nullptr, inputs.get(), nullptr, nullptr,
                     nullptr, query<IDatasetName>(name).get(), measureFields(dimensionOf(type)).get(),
                     fields.out(), 1);
    return fields;
  }

  // As the lower kind of both is: lines, where polygons and lines meet. A layer for any kind may have no
  // features yet.
  static qiroGeometryType lowestType(const std::vector<OverlayLayer>& layers) {
    // Any kind ranks 3, above polygons with 2, so a layer of a definite type wins over it.
    // Polygons with lines rank 2 and 1 and give lines. Where both rank alike, min_element returns
    // the first, and the type of the input features is kept. Only if both layers are for any kind
    // does the answer fall to polygons.
    const auto rank = [](const OverlayLayer& layer) {
      return layer.type == qiroGeometryAny ? 3 : dimensionOf(layer.type);
    };
    const qiroGeometryType type = std::ranges::min_element(layers, {}, rank)->type;
    return type == qiroGeometryAny ? qiroGeometryPolygon : type;
  }

  HRESULT createOutput(IGPValue* result, const std::vector<OverlayLayer>& layers, IGPUtilities* utilities,
                       IGPEnvironmentManager* environments, ComPtr<ITable>& output,
                       BaseArray<FieldMapObject*>& records) const {
    BString path;
    const auto inputs = create<IArray>(CLSID_Array), fieldInfos = create<IArray>(CLSID_Array);
    for (const OverlayLayer& layer : layers) {
      // The first layer is always taken, the second only where its attributes are wanted. Both
      // arrays grow together, even by a null field info, so that one position means the same layer
      // in each.
      if (&layer != &layers[0] && !kind_.bothAttributes) continue;
      inputs->Add(layer.featureClass.get());
      fieldInfos->Add(layer.fieldInfo.get());
    }
    RETURN_IF_FAILED(result->GetAsText(path.out()));
    const qiroGeometryType type = lowestType(layers);
    if (kind_.toTable)
      return CreateTableFromStringWithMapping(
          utilities, path, attributes(), 0, nullptr, inputs.get(), fieldInfos.get(), nullptr, nullptr,
          measureFields(dimensionOf(type)).get(), output.out(), environments, records, L"");
    ComPtr<IFeatureClass> made;
    RETURN_IF_FAILED(CreateFeatureClassFromStringWithMapping(
        utilities, path, attributes(), 0, nullptr, inputs.get(), fieldInfos.get(), nullptr, nullptr, nullptr,
        made.out(), type, qiroFTSimple, environments, records, L"", -1, -1, -1, false, nullptr));
    // The run takes an ITable whatever the kind is, so a feature class is passed on through that
    // interface too.
    output = query<ITable>(made);
    return S_OK;
  }

  // Two fields of doubles: the measure, whose name depends on the dimension, and the percentage.
  static ComPtr<IFields> measureFields(std::int32_t dimension) {
    const auto fields = create<IFieldsEdit>(CLSID_Fields);
    for (const wchar_t* name : {measureFieldName(dimension), +kPercentageField}) {
      const auto field = create<IFieldEdit>(CLSID_Field);
      field->put_Name(name);
      field->put_Type(qiroFieldTypeDouble);
      fields->AddField(query<IField>(field).get());
    }
    return query<IFields>(fields);
  }

  // A point is not cut: a selection tells whether it is covered.
  bool areCoveredWhole(const OverlayLayer& layer) const {
    BString id;
    return kind_.keep == te_covered && layer.type == qiroGeometryPoint &&
           SUCCEEDED(layer.featureClass->get_OIDFieldName(id.out())) && !id.IsEmpty();
  }
  // To be called once the output exists, as its coordinate system is the one handed to the
  // selection. It is a feature class by then: only the kind that keeps te_covered gets here, and
  // that one makes no table.
  static HRESULT selectCovered(IArray* values, const OverlayTask& task, ComPtr<ISelectionSet>& covered) {
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    ComPtr<ILayer> layers[2];
    ComPtr<ISpatialReference> reference;
    for (const std::int32_t i : {kFeatures, kOverlayFeatures}) {
      ComPtr<IGPValue> value;
      RETURN_IF_FAILED(UnpackGPValue(values, i, value.out()));
      RETURN_IF_FAILED(utilities->DecodeLayer(value.get(), layers[i].out()));
    }
    RETURN_IF_FAILED(query<IGeoDataset>(task.output)->get_SpatialReference(reference.out()));
    if (!reference) reference = unknownSpatialReference();
    return GP_SBL::SelectByLocation().SelectFeaturesFromLayer(
        layers[kFeatures].get(), layers[kOverlayFeatures].get(), true, 0, qiroSelectionResultNew,
        GP_SBL::SelectByLocation::SelectionMethod(L"Intersect"), reference.get(), covered.out(), task.cancel,
        nullptr);
  }

  // The constructor of OverlayRun throws, and Execute is called through COM, which no exception
  // may cross. Here a TED_Status becomes a failed HRESULT with a message.
  static HRESULT run(const OverlayTask& task, int keep) {
    try {
      return make<OverlayRun>(task)->execute(keep);
    } catch (const TED_Status&) {
      return reportError(E_FAIL, L"The coordinate system of an input cannot be read.");
    }
  }

  // A reference, so a kind must outlive its tools; the constants above last as long as the module.
  const OverlayKind& kind_;
};

}  // namespace

ComPtr<IGPFunction> makeIntersect() { return make<OverlayTool>(kIntersect); }
ComPtr<IGPFunction> makeClip() { return make<OverlayTool>(kClip); }
ComPtr<IGPFunction> makeIdentity() { return make<OverlayTool>(kIdentity); }
ComPtr<IGPFunction> makeErase() { return make<OverlayTool>(kErase); }
ComPtr<IGPFunction> makeTabulate() { return make<OverlayTool>(kTabulate); }

}  // namespace sample
