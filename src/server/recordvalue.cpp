#include "src/server/recordvalue.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/table.h"
#include "platform/text/filesystempath.h"
#include "qiro/server/hostedinputlayer.h"
#include "src/server/publishedfolder.h"

namespace qiro {

ComPtr<IGPValue> recordValue(ITable& table, const ComPtr<IRecordSet>& records, bool asFeatures) {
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
