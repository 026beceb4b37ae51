// From an input parameter to what rows are read from.
#include "platform/carto/layer.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/layervalues.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/fieldlists.h"

namespace qiro {
namespace {

// How a layer or a table view of this process shows its fields.
ComPtr<IGPFieldInfo> fieldsOf(const ComPtr<IUnknown>& layer) {
  return told(layer, &IFieldInfoHolder::get_FieldInfo);
}

// Null for what is no table view.
ComPtr<IGPFieldInfo> fieldsOfView(IGPValue* value) {
  // Tries up to three sources in turn: the layer or view this process knows, the info the value
  // carries, and the fields in the file. A value that has its layer object with it skips the
  // first.
  const auto view = query<IGPTableView>(value);
  if (!view) return nullptr;
  auto info = layerObjectOf(value) ? nullptr : fieldsOf(layerMeantBy<IUnknown>(value));
  if (!info) view->get_FieldInfo(info.out());
  return info ? info : outputs::fieldsInFile(value);
}

}  // namespace

// The utilities get the unpacked value, never the one passed in. If unpacking fails, featureClass
// and filter are not touched.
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

// Decodes first and looks for the field info only after that has succeeded. Finding no info is no
// failure: the answer is that of the decoding either way.
HRESULT GPFunctionBase::DecodeFeatureLayerWithMapping(IGPValue* value, IGPUtilities* utilities,
                                                      IFeatureClass** featureClass, IQueryFilter** filter,
                                                      IGPFieldInfo** fieldInfo) {
  const HRESULT decoded = DecodeFeatureLayer(value, utilities, featureClass, filter);
  RETURN_IF_FAILED(decoded);
  // Null means that the caller does not want the info. The decoding's own code is returned, so a
  // success other than S_OK survives.
  if (!fieldInfo) return decoded;
  ComPtr<IGPValue> plain, inner;
  ComPtr<IGPFieldInfo> info;
  // The result needs no test, as DecodeFeatureLayer has just unpacked the same value.
  UnpackGPValue(value, plain.out());
  auto layer = query<IGPFeatureLayer>(plain);
  // The layer as the process knows it goes before the one that came as a parameter.
  const auto known = layer && !layerObjectOf(plain.get()) ? layerMeantBy<IUnknown>(plain.get()) : nullptr;
  // Looks one wrapping deeper, but only where the value is no layer itself.
  if (const auto wrapped = layer ? nullptr : query<IGPWrappedValue>(plain)) {
    wrapped->get_Value(inner.out());
    layer = query<IGPFeatureLayer>(inner);
  }
  // At most one branch is taken: a known layer wins even if it has no info to give, and a wrapped
  // value that is no layer gets none here.
  if (known)
    info = fieldsOf(known);
  else if (layer)
    layer->get_FieldInfo(info.out());
  else if (!inner)
    info = fieldsOfView(plain.get());  // the table may have features
  // The file is the last resort, and not for a known layer or a wrapped value; those may end
  // without info.
  if (!info && !known && !inner) info = outputs::fieldsInFile(plain.get());
  // Written only when something was found, so the caller has to set it to null beforehand. The
  // reference passes to the caller.
  if (info) *fieldInfo = info.detach();
  return decoded;
}

HRESULT GPFunctionBase::DecodeTableViewWithMapping(IGPValue* value, IGPUtilities* utilities, ITable** table,
                                                   IQueryFilter** filter, IGPFieldInfo** fieldInfo) {
  const HRESULT decoded = DecodeTableView(value, utilities, table, filter);
  RETURN_IF_FAILED(decoded);
  ComPtr<IGPValue> plain;
  if (!fieldInfo) return decoded;
  UnpackGPValue(value, plain.out());
  // As with feature layers, fieldInfo stays as the caller set it when there is no info.
  if (auto info = fieldsOfView(plain.get())) *fieldInfo = info.detach();
  return decoded;
}

}  // namespace qiro
