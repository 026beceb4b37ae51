#include "overlayrun.h"

#include "platform/com/createinstance.h"
#include "platform/geometry/operations.h"
#include "qiro/copying/areafilters.h"
#include "qiro/copying/transactions.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace sample {
namespace {

BaseArray<InputObject*> inputsOf(std::vector<OverlayLayer>& layers) {
  BaseArray<InputObject*> inputs;
  for (OverlayLayer& layer : layers) inputs.Add(&layer);
  return inputs;
}

double measureOf(const Shape& shape) {
  return shape.dimension() == 2   ? areaOf(shape)
         : shape.dimension() == 1 ? lengthOf(shape)
                                  : static_cast<double>(shape.size());
}

String nameOf(IUnknown* data) {
  BString name;
  if (const auto dataset = query<IDataset>(data)) dataset->get_Name(name.out());
  return name.c_str();
}

IRow* rowOf(const TE_Feature& feature) { return static_cast<IRow*>(feature.row.get()); }

}  // namespace

const wchar_t* measureFieldName(std::int32_t dimension) {
  constexpr const wchar_t* names[] = {L"POINTS", L"LENGTH", L"AREA"};
  return names[dimension];
}

// Tables of other programs often hold geometries of any kind: the first feature tells which it is.
HRESULT OverlayLayer::open(IGPValue* value, IGPUtilities* utilities) {
  RETURN_IF_FAILED(GPFunctionBase::DecodeFeatureLayerWithMapping(value, utilities, featureClass.out(),
                                                                 filter.out(), fieldInfo.out()));
  RETURN_IF_FAILED(featureClass->get_ShapeType(&type));
  if (type != qiroGeometryAny) return S_OK;
  ComPtr<IFeatureCursor> features;
  ComPtr<IFeature> first;
  ComPtr<IGeometry> shape;
  RETURN_IF_FAILED(featureClass->Search(filter.get(), VARIANT_TRUE, features.out()));
  while (!shape && features->NextFeature(first.out()) == S_OK)
    RETURN_IF_FAILED(first->get_Shape(shape.out()));
  return shape ? shape->get_GeometryType(&type) : S_OK;
}

OverlayRun::OverlayRun(const OverlayTask& task)
    : OverlayBase(inputsOf(task.layers), nullptr, task.output,
                  GPFunctionBase::GetOutputSpatialRef(task.environments).get(), task.operation, 0, 0, 0,
                  task.cancel, task.messages, GPFunctionBase::GetAOI(task.environments, nullptr).get(),
                  GPFunctionBase::GetAOIType(task.environments)),
      task_(task) {
  GetSpatialRef(reference_.out());
  const auto area = GPFunctionBase::GetAOI(task.environments, reference_.get());
  if (area) area_ = envelopeOf(area.get());
}

HRESULT OverlayRun::execute(int keep) {
  TE_Mbr everywhere;
  RETURN_IF_FAILED(QueryMBR(&everywhere));
  RETURN_IF_FAILED(checkInputs());
  const auto transaction = startTransaction(query<IDataset>(task_.output).get(), task_.environments);
  RETURN_IF_FAILED(openOutput());
  RETURN_IF_FAILED(runEngine(keep));
  RETURN_IF_FAILED(inserts_->Flush());
  inserts_.reset();
  return transaction->Commit();
}

HRESULT OverlayRun::checkInputs() {
  for (const OverlayLayer& layer : task_.layers) {
    TE_FTYPE kind = te_noFeatures;
    qiroGeometryType declared = qiroGeometryNull;
    const HRESULT taken = CheckFeatureClass(layer.featureClass.get(), &kind, {});
    RETURN_IF_FAILED(taken);
    RETURN_IF_FAILED(layer.featureClass->get_ShapeType(&declared));
    if (taken != S_OK && declared != qiroGeometryAny)
      return reportError(
          E_FAIL,
          (L"The features of '" + nameOf(layer.featureClass.get()) + L"' cannot be overlaid.").view());
  }
  return S_OK;
}

HRESULT OverlayRun::openOutput() {
  RETURN_IF_FAILED(task_.output->CreateRowBuffer(buffer_.out()));
  RETURN_IF_FAILED(task_.output->Insert(VARIANT_TRUE, inserts_.out()));
  fields_.emplace(task_.records, buffer_);
  leaveOutDerivedFields();
  const auto features = query<IFeatureClass>(task_.output);
  if (!features) return S_OK;
  BString shapeName;
  VARIANT_BOOL hasZ = VARIANT_FALSE, hasM = VARIANT_FALSE;
  RETURN_IF_FAILED(features->get_ShapeFieldName(shapeName.out()));
  RETURN_IF_FAILED(features->FindField(shapeName, &shapeField_));
  RETURN_IF_FAILED(HasZM(features.get(), &hasZ, &hasM));
  vertices_.emplace(features.get(), task_.environments);
  carriesVertices_ = hasM != VARIANT_FALSE;
  return S_OK;
}

// The areas and lengths that a database has derived from the shapes of an input are not those of its pieces.
void OverlayRun::leaveOutDerivedFields() {
  for (std::size_t input = 0; input < task_.layers.size(); ++input) {
    IFeatureClass* const features = task_.layers[input].featureClass.get();
    ComPtr<IFields> fields;
    BString shapeName;
    std::int32_t *map = nullptr, derived = 0, count = 0;
    if (FAILED(features->get_Fields(fields.out())) || FAILED(features->get_ShapeFieldName(shapeName.out())) ||
        FAILED(fields->get_FieldCount(&count)) ||
        FAILED(MapGeometryAttributes(fields.get(), shapeName, &map, &derived))) {
      continue;
    }
    const std::unique_ptr<std::int32_t[]> owner(map);
    for (std::int32_t field = 0; field < count; ++field) {
      if (map[field] == -1) fields_->leaveOut(static_cast<std::int32_t>(input), field);
    }
  }
}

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
  SetCurrentLevel(GetTileLevel());
  const TE_Status status = TE_Overlay(m_graph, params, static_cast<std::int32_t>(task_.layers.size()),
                                      GetTileLevel(), keep, *this);
  DeleteGraph(graphs);
  StopEngine();
  constexpr std::int32_t ownFailure = 4;
  return status.kind == ownFailure ? status.code : GenerateError(status);
}

HRESULT OverlayRun::Find(std::int32_t input, const TE_Mbr& box) {
  OverlayLayer& layer = task_.layers[static_cast<std::size_t>(input)];
  BString shapeName;
  ComPtr<ISpatialFilter> filter;
  RETURN_IF_FAILED(layer.featureClass->get_ShapeFieldName(shapeName.out()));
  if (layer.filter) CopyQFtoSF(layer.filter.get(), filter.out());
  if (!filter) filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  const auto area = makeEnvelope({box.xMin, box.yMin, box.xMax, box.yMax}, reference_.get());
  RETURN_IF_FAILED(filter->put_SubFields(L"*"));
  RETURN_IF_FAILED(filter->putref_Geometry(query<IGeometry>(area).get()));
  RETURN_IF_FAILED(filter->put_SpatialRel(qiroSpatialRelEnvelopeIntersects));
  RETURN_IF_FAILED(filter->putref_OutputSpatialReference(shapeName, reference_.get()));
  layer.row.reset();
  return layer.featureClass->Search(filter.get(), VARIANT_FALSE, layer.rows.out());
}

HRESULT OverlayRun::Next(std::int32_t input, std::int32_t* id, TE_Mbr* box) {
  OverlayLayer& layer = task_.layers[static_cast<std::size_t>(input)];
  for (;;) {
    layer.row.reset();  // a row that nobody keeps is used again
    const HRESULT next = layer.rows->NextFeature(layer.row.out());
    if (next != S_OK) return next;
    RETURN_IF_FAILED(GPFunctionBase::CheckTrackCancel(task_.cancel, task_.messages));
    ComPtr<IEnvelope> extent;
    RETURN_IF_FAILED(layer.row->get_OID(id));
    RETURN_IF_FAILED(layer.row->get_Extent(extent.out()));
    const WKSEnvelope found = envelopeOf(extent.get());
    if (found.IsEmpty() || (!area_.IsEmpty() && area_.Disjoint(found))) continue;
    *box = {found.XMin, found.YMin, found.XMax, found.YMax};
    return S_OK;
  }
}

HRESULT OverlayRun::Load(std::int32_t input, TE_Feature& feature) {
  ProcessInputFeatureCount();
  const OverlayLayer& layer = task_.layers[static_cast<std::size_t>(input)];
  IFeature* const row = layer.row.get();
  ComPtr<IGeometry> shape;
  RETURN_IF_FAILED(row->get_Shape(shape.out()));
  return answer([&] {
    feature.shape = Shape(layer.type);
    const Shape* const own = shapeOf(shape.get());
    if (own && own->dimension() == feature.shape.dimension())
      feature.shape = *own;
    else
      Complain(input, feature.id, L"It is of another kind than the others and was left out.");
    row->AddRef();
    feature.row = std::shared_ptr<void>(static_cast<IRow*>(row),
                                        [](void* held) { static_cast<IRow*>(held)->Release(); });
  });
}

HRESULT OverlayRun::Write(TE_Keep, Shape&& shape, const TE_Feature* const* from, std::int32_t count) {
  ProcessOutputFeatureCount();
  RETURN_IF_FAILED(GPFunctionBase::CheckTrackCancel(task_.cancel, task_.messages));
  for (std::int32_t input = 0; input < static_cast<std::int32_t>(task_.layers.size()); ++input)
    RETURN_IF_FAILED(fields_->take(input, input < count ? rowOf(*from[input]) : nullptr));
  RETURN_IF_FAILED(shapeField_ >= 0 ? putShape(std::move(shape), *from[0]) : putMeasures(shape, *from[0]));
  return inserts_->InsertRow(buffer_.get(), nullptr);
}

HRESULT OverlayRun::putShape(Shape&& shape, const TE_Feature& source) {
  return answer([&]() -> HRESULT {
    const auto geometry = makeGeometry(std::move(shape), reference_.get());
    RETURN_IF_FAILED(vertices_->SetVertexAttributes(geometry.get()));
    if (carriesVertices_ && source.shape.hasM) {
      const auto whole = makeGeometry(source.shape, reference_.get());
      RETURN_IF_FAILED(TransferVertexAttributes(whole.get(), geometry.get()));
    }
    return buffer_->put_Value(shapeField_, Variant(geometry.get()));
  });
}

HRESULT OverlayRun::putMeasures(const Shape& shape, const TE_Feature& source) {
  const double measure = measureOf(shape);
  const double whole = shape.dimension() == source.shape.dimension() ? measureOf(source.shape) : 0;
  std::int32_t size = -1, percentage = -1;
  RETURN_IF_FAILED(task_.output->FindField(measureFieldName(shape.dimension()), &size));
  RETURN_IF_FAILED(task_.output->FindField(kPercentageField, &percentage));
  RETURN_IF_FAILED(buffer_->put_Value(size, Variant(measure)));
  return buffer_->put_Value(percentage, whole > 0 ? Variant(100 * measure / whole) : Variant::null());
}

HRESULT OverlayRun::Stage(TE_Stage stage, std::int32_t done, std::int32_t of) {
  if (stage == te_reading) StartReading();
  if (stage == te_cracking) StartCracking(done, of);
  if (stage == te_assembling) StartAssembling();
  return GPFunctionBase::CheckTrackCancel(task_.cancel, task_.messages);
}

void OverlayRun::Complain(std::int32_t input, std::int32_t id, const wchar_t* why) {
  const String name = nameOf(task_.layers[static_cast<std::size_t>(input)].featureClass.get());
  if (task_.messages)
    task_.messages->AddWarning(String::formatted(L"Feature %d of '%s': %s", id, name, why).c_str());
}

}  // namespace sample
