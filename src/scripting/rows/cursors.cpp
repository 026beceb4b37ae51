// Cursors for scripts: from the script's arguments to rows, here or in the host.
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/gp/gpdatatype.h"
#include "platform/text/errortext.h"
#include "src/scripting/rows/gpenumobject.h"
#include "src/scripting/values/parametervalues.h"

namespace qiro {
namespace {

// An envelope, or its text as descriptions tell it: "8 45 12 50". Null for none.
ComPtr<IEnvelope> areaOf(const VARIANT& given) {
  if (given.vt == VT_UNKNOWN || given.vt == VT_DISPATCH) return query<IEnvelope>(given.punkVal);
  const String text = Variant(given).text();
  ComPtr<IGPValue> value;
  ComPtr<IEnvelope> area;
  if (text.IsEmpty() || text == L"#") return nullptr;
  if (const auto type = dataTypeByName(L"GPEnvelope")) type->CreateValue(text, value.out());
  if (const auto box = query<IGPEnvelope>(value)) box->get_Envelope(area.out());
  if (!area) throw Failure{E_INVALIDARG, L"'" + text.str() + L"' is no area. Use XMIN YMIN XMAX YMAX."};
  return area;
}

}  // namespace

HRESULT GpScriptBase::readRowQuery(VARIANT* data, VARIANT* where, VARIANT* reference, VARIANT* fields,
                                   VARIANT* sort, VARIANT* area, RowQuery& query) {
  Variant2GPValue(data, nullptr, query.value.out());
  if (!query.value) return noSuchData(data);
  RETURN_IF_FAILED(GetSpRef(reference, query.reference.out()));
  if (area) RETURN_IF_FAILED(answer([&] { query.area = areaOf(*area); }));
  scripting::takeText(where, query.where);
  RETURN_IF_FAILED(GetValueTable(fields, query.fields));
  query.fields.Replace(L";", L",");
  return GetValueTable(sort, query.sort);
}

HRESULT GpScriptBase::SearchCursor(VARIANT* data, VARIANT* where, VARIANT* reference, VARIANT* fields,
                                   VARIANT* sort, VARIANT* area, IGpEnumObject** rows) {
  RowQuery query;
  RETURN_IF_FAILED(readRowQuery(data, where, reference, fields, sort, area, query));
  return openCursor(RowPurpose::search, query, rows);
}

HRESULT GpScriptBase::UpdateCursor(VARIANT* data, VARIANT* where, VARIANT* reference, VARIANT* fields,
                                   VARIANT* sort, VARIANT* area, IGpEnumObject** rows) {
  RowQuery query;
  RETURN_IF_FAILED(readRowQuery(data, where, reference, fields, sort, area, query));
  return openCursor(RowPurpose::update, query, rows);
}

HRESULT GpScriptBase::InsertCursor(VARIANT* data, VARIANT* reference, IGpEnumObject** rows) {
  RowQuery query;
  RETURN_IF_FAILED(readRowQuery(data, nullptr, reference, nullptr, nullptr, nullptr, query));
  return openCursor(RowPurpose::insert, query, rows);
}

HRESULT GpScriptBase::openCursor(RowPurpose purpose, const RowQuery& query, IGpEnumObject** result) {
  if (!result) return E_POINTER;
  *result = nullptr;
  if (hasHost()) return openPipedCursor(purpose, query, result);
  OpenedRows rows;
  const HRESULT hr = openRows(purpose, query, m_utilities.get(), m_environmentManager.get(), rows);
  if (FAILED(hr)) {
    if (rows.message != 0) AddMessage(qiroGPMessageTypeError, rows.message);
    return explainRefusedRows(query, hr);
  }
  ComPtr<IRowBuffer> buffer;
  const auto list = make<GpEnumObject>();
  if (purpose == RowPurpose::insert) RETURN_IF_FAILED(rows.table->CreateRowBuffer(buffer.out()));
  RETURN_IF_FAILED(list->SetPipeAndTable(nullptr, rows.table.get(), rows.transactions.get()));
  RETURN_IF_FAILED(list->SetCursor(
      rows.cursor.get(), 0, rows.fields.get(), rows.fieldInfo.get(), buffer.get(), nullptr,
      purpose != RowPurpose::search ? VARIANT_TRUE : VARIANT_FALSE, static_cast<std::int32_t>(rows.access),
      rows.geometryType, rows.reference.get(), rows.hasM, rows.hasZ, rows.defaultZ));
  list->SetEdits(std::move(rows.edits));
  return list.copyTo(result);
}

HRESULT GpScriptBase::explainRefusedRows(const RowQuery& query, HRESULT code) {
  BString data;
  query.value->GetAsText(data.out());
  std::wstring words = L"The rows of '" + std::wstring(data) + L"' cannot be opened";
  if (!query.where.IsEmpty()) words += L" with the condition '" + query.where.str() + L"'";
  return explain(code, words + L".");
}

// The host keeps the cursor; its number and what its rows are like come back.
HRESULT GpScriptBase::openPipedCursor(RowPurpose purpose, const RowQuery& query, IGpEnumObject** result) {
  const bool insert = purpose == RowPurpose::insert;
  const bool search = purpose == RowPurpose::search;
  PipeChannel& channel = *m_operations;
  channel.clear();
  RETURN_IF_FAILED(channel.add(query.value.get()));
  if (!insert) {
    RETURN_IF_FAILED(channel.add(query.where.c_str()));
    RETURN_IF_FAILED(channel.add(query.reference.get()));
    RETURN_IF_FAILED(channel.add(query.area ? L"" : query.fields.c_str()));  // the shape is needed
    RETURN_IF_FAILED(channel.add(query.sort.c_str()));
  }
  RETURN_IF_FAILED(channel.add(travellingSettings(m_environmentManager.get()).get()));
  channel.ask(insert   ? PipeOperation::insertCursor
              : search ? PipeOperation::searchCursor
                       : PipeOperation::updateCursor);
  const std::uint32_t status = channel.readStatus();
  RETURN_IF_FAILED(checkHost());
  if (status == 0) return explainRefusedRows(query, E_FAIL);
  const auto cursor = static_cast<std::int32_t>(channel.readWord());
  const VARIANT_BOOL hasZ = channel.readWord() == 1 ? VARIANT_TRUE : VARIANT_FALSE;
  const VARIANT_BOOL hasM = channel.readWord() == 1 ? VARIANT_TRUE : VARIANT_FALSE;
  const auto geometryType = static_cast<qiroGeometryType>(channel.readWord());
  double defaultZ = 0;
  if (!channel.readDouble(defaultZ)) return E_FAIL;
  ComPtr<IUnknown> fields, fieldInfo, reference;  // the last two may be null
  RETURN_IF_FAILED(channel.readBlob());
  for (ComPtr<IUnknown>* const object : {&fields, &fieldInfo, &reference})
    RETURN_IF_FAILED(LoadObject(*object, channel.reply()));
  if (status != 1 || cursor == 0) return E_FAIL;

  const auto list = make<GpEnumObject>();
  const auto values = insert ? create<IPropertySet>(CLSID_PropertySet) : nullptr;
  const auto own = query.reference ? query.reference : qiro::query<ISpatialReference>(reference);
  RETURN_IF_FAILED(list->SetPipeAndTable(this, nullptr, nullptr));
  RETURN_IF_FAILED(list->SetCursor(
      nullptr, cursor, qiro::query<IFields>(fields).get(), qiro::query<IGPFieldInfo>(fieldInfo).get(),
      nullptr, values.get(), search ? VARIANT_FALSE : VARIANT_TRUE,
      static_cast<std::int32_t>(search ? RowAccess::throughCursor : RowAccess::insert), geometryType,
      own.get(), hasM, hasZ, defaultZ));
  if (query.area && geometryType != qiroGeometryNull) {  // a table has nothing that could lie in it
    const auto area = cloneOf(qiro::query<IGeometry>(query.area));
    if (own) RETURN_IF_FAILED(area->Project(own.get()));
    list->SetArea(area);
  }
  return list.copyTo(result);
}

}  // namespace qiro
