/*
 * Builds the record set values that tools and clients exchange. Rows of a table are wrapped in a
 * new value, a value that names a local path is copied into one without it, and the address of a
 * layer is turned into rows, which are then wrapped like those of a table. A null from the last
 * two means that there was nothing to convert; failures are thrown.
 */
#include "src/server/recordvalue.h"

#include "platform/carto/renderer.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/table.h"
#include "platform/gp/valuetext.h"
#include "platform/text/filesystempath.h"
#include "qiro/server/hostedinputlayer.h"
#include "src/server/publishedfolder.h"

namespace qiro {

ComPtr<IGPValue> recordValue(ITable& table, const ComPtr<IRecordSet>& records, bool asFeatures) {
  // Null both when features are not wanted and when the table is no feature class; either way the
  // plain kind is made and no shape field is asked for.
  const auto features = asFeatures ? query<IFeatureClass>(&table) : nullptr;
  const auto value = create<IGPRecordSet>(features ? CLSID_GPFeatureRecordSetLayer : CLSID_GPRecordSet);
  BString id, shape;
  if (!value) throw E_FAIL;
  check(table.get_OIDFieldName(id.out()));
  check(value->putref_RecordSet(records.get()));
  check(value->put_OIDFieldName(id));
  if (features) check(features->get_ShapeFieldName(shape.out()));
  if (features) check(query<IGPFeatureRecordSetLayer>(value)->put_ShapeFieldName(shape));
  return query<IGPValue>(value);
}

ComPtr<IGPValue> withoutPath(IGPValue* value) {
  const auto rows = query<IGPRecordSet>(value);
  const String from = textOf(value);
  // Values without rows, without a text or with an address instead of a path give null, and the
  // caller goes on with the value that it has.
  if (!rows || from.IsEmpty() || isAddress(from)) return nullptr;
  const auto features = query<IGPFeatureRecordSetLayer>(value);
  const auto made = create<IGPRecordSet>(features ? CLSID_GPFeatureRecordSetLayer : CLSID_GPRecordSet);
  const auto drawn = query<IGPLayerDescription>(value), to = query<IGPLayerDescription>(made);
  ComPtr<IRecordSet> records;
  ComPtr<ILayerDrawingDescription> drawing;
  ComPtr<IUnknown> renderer;
  VARIANT_BOOL isCut = VARIANT_FALSE;
  BString id, shape;
  if (!made) throw E_FAIL;
  check(rows->get_RecordSet(records.out()));
  check(rows->get_OIDFieldName(id.out()));
  check(made->putref_RecordSet(records.get()));
  check(made->put_OIDFieldName(id));
  // The mark that rows were cut off has to be carried over, because CheckRecordSet reads it from
  // the copy when it warns the client.
  check(rows->get_ExceededTransferLimit(&isCut));
  check(made->put_ExceededTransferLimit(isCut));
  if (features) check(features->get_ShapeFieldName(shape.out()));
  if (features) check(query<IGPFeatureRecordSetLayer>(made)->put_ShapeFieldName(shape));
  check(drawn->get_DrawingDescription(drawing.out()));
  check(drawn->get_Renderer(renderer.out()));
  check(to->putref_DrawingDescription(drawing.get()));
  check(to->putref_Renderer(renderer.get()));
  return query<IGPValue>(made);
}

ComPtr<IGPValue> withLayerRows(IGPValue* value) {
  const auto own = query<IGPRecordSet>(value);
  const auto source = query<IGPRecordSetRemoteSource>(value);
  ComPtr<IRecordSet> records;
  ComPtr<ITable> table;
  ComPtr<IQueryFilter> filter;
  BString url, token, referer;
  if (!own || !source) return nullptr;
  check(own->get_RecordSet(records.out()));
  check(source->get_LayerURL(url.out()));
  // Rows that are there already win over the address. Past this line records is null, so it can
  // take the rows of the layer below.
  if (records || !isAddress(url.c_str())) return nullptr;

  check(source->get_Token(token.out()));
  check(source->get_Referrer(referer.out()));
  check(source->get_Filter(filter.out()));
  const auto layer = make<HostedGPUtil::HostedGPInputLayer>();
  check(layer->Initialize(url, token, referer));
  check(layer->GetRecordSet(filter.get(), records.out()));
  check(records->get_Table(table.out()));
  return recordValue(*table, records);
}

}  // namespace qiro
