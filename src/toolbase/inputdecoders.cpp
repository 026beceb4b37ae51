// From an input parameter to what rows are read from.
#include "platform/carto/layer.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/valuetext.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// The field info of the layer that the process knows by the value's text.
ComPtr<IGPFeatureLayer> layerKnownAs(IGPUtilities* utilities, IGPValue* value) {
  ComPtr<IGPValue> known;
  if (FAILED(utilities->FindLayer(textOf(value), nullptr, known.out())) || !known) return nullptr;
  return query<IGPFeatureLayer>(known);
}

// How a layer file shows its fields: the value has its path alone.
ComPtr<IGPFieldInfo> fieldsInFile(IGPUtilities* utilities, IGPValue* value) {
  ComPtr<ILayer> layer;
  ComPtr<IGPFieldInfo> info;
  if (textOf(value).EndsWithNoCase(L".lyr") && SUCCEEDED(utilities->DecodeLayer(value, layer.out())))
    if (const auto holder = query<IFieldInfoHolder>(layer)) holder->get_FieldInfo(info.out());
  return info;
}

}  // namespace

HRESULT GPFunctionBase::DecodeFeatureLayer(IGPValue* value, IGPUtilities* utilities,
                                           IFeatureClass** featureClass, IQueryFilter** filter) {
  if (!value || !utilities) return E_POINTER;
  ComPtr<IGPValue> plain;
  RETURN_IF_FAILED(UnpackGPValue(value, plain.out()));
  return utilities->DecodeFeatureLayer(plain.get(), featureClass, filter);
}

HRESULT GPFunctionBase::DecodeTableView(IGPValue* value, IGPUtilities* utilities, ITable** table,
                                        IQueryFilter** filter) {
  if (!value || !utilities) return E_POINTER;
  ComPtr<IGPValue> plain;
  RETURN_IF_FAILED(UnpackGPValue(value, plain.out()));
  return utilities->DecodeTableView(plain.get(), table, filter);
}

HRESULT GPFunctionBase::DecodeFeatureLayerWithMapping(IGPValue* value, IGPUtilities* utilities,
                                                      IFeatureClass** featureClass, IQueryFilter** filter,
                                                      IGPFieldInfo** fieldInfo) {
  const HRESULT decoded = DecodeFeatureLayer(value, utilities, featureClass, filter);
  RETURN_IF_FAILED(decoded);
  ComPtr<IGPValue> plain, known;
  UnpackGPValue(value, plain.out());
  auto layer = query<IGPFeatureLayer>(plain);
  if (layer) {
    // The layer as the process knows it goes before the one that came as a parameter.
    if (!layerObjectOf(plain.get())) utilities->FindLayer(textOf(plain.get()), nullptr, known.out());
    if (known) layer = query<IGPFeatureLayer>(known);
  } else if (const auto wrapped = query<IGPWrappedValue>(plain)) {
    wrapped->get_Value(known.out());
    layer = query<IGPFeatureLayer>(known);
  }
  if (!fieldInfo) return decoded;
  ComPtr<IGPFieldInfo> info;
  if (layer) layer->get_FieldInfo(info.out());
  if (!info && !known) info = fieldsInFile(utilities, plain.get());
  if (info) *fieldInfo = info.detach();
  return decoded;
}

HRESULT GPFunctionBase::DecodeTableViewWithMapping(IGPValue* value, IGPUtilities* utilities, ITable** table,
                                                   IQueryFilter** filter, IGPFieldInfo** fieldInfo) {
  const HRESULT decoded = DecodeTableView(value, utilities, table, filter);
  RETURN_IF_FAILED(decoded);
  ComPtr<IGPValue> plain, known;
  UnpackGPValue(value, plain.out());
  const auto view = query<IGPTableView>(plain);
  if (!view || !fieldInfo) return decoded;
  ComPtr<IGPFieldInfo> info;
  if (layerObjectOf(plain.get())) return view->get_FieldInfo(fieldInfo), decoded;
  utilities->FindTableView(textOf(plain.get()), nullptr, known.out());
  if (const auto knownView = query<IGPTableView>(known)) knownView->get_FieldInfo(info.out());
  if (!info) {
    if (const auto layer = layerKnownAs(utilities, plain.get())) layer->get_FieldInfo(info.out());
  }
  if (!info) view->get_FieldInfo(info.out());
  if (info) *fieldInfo = info.detach();
  return decoded;
}

}  // namespace qiro
