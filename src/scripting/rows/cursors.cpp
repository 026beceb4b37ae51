// Cursors for scripts: from the script's arguments to rows, here or in the host.
#include "platform/com/createinstance.h"
#include "platform/gp/gpdatatype.h"
#include "platform/text/errortext.h"
#include "qiro/scripting/pipecalls.h"
#include "src/scripting/rows/gpenumobject.h"
#include "src/scripting/rows/hostedrows.h"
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
  if (!area) throw Failure{E_INVALIDARG, L"'" + text.str() + L"' is no area. Use a text like 8 45 12 50."};
  return area;
}

}  // namespace

HRESULT GpScriptBase::readRowQuery(VARIANT* data, VARIANT* where, VARIANT* reference, VARIANT* fields,
                                   VARIANT* sort, VARIANT* area, CursorQuery& query) {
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
  CursorQuery query;
  RETURN_IF_FAILED(readRowQuery(data, where, reference, fields, sort, area, query));
  return openCursor(RowPurpose::search, query, rows);
}

HRESULT GpScriptBase::UpdateCursor(VARIANT* data, VARIANT* where, VARIANT* reference, VARIANT* fields,
                                   VARIANT* sort, VARIANT* area, IGpEnumObject** rows) {
  CursorQuery query;
  RETURN_IF_FAILED(readRowQuery(data, where, reference, fields, sort, area, query));
  return openCursor(RowPurpose::update, query, rows);
}

HRESULT GpScriptBase::InsertCursor(VARIANT* data, VARIANT* reference, IGpEnumObject** rows) {
  CursorQuery query;
  RETURN_IF_FAILED(readRowQuery(data, nullptr, reference, nullptr, nullptr, nullptr, query));
  return openCursor(RowPurpose::insert, query, rows);
}

HRESULT GpScriptBase::openCursor(RowPurpose purpose, const CursorQuery& query, IGpEnumObject** result) {
  if (!result) return E_POINTER;
  *result = nullptr;
  std::unique_ptr<ScriptRows> rows;
  const HRESULT hr = openRowsOf(purpose, query, rows);
  RETURN_IF_FAILED(checkHost());
  if (FAILED(hr)) return explainRefusedRows(query, hr);
  const auto list = make<GpEnumObject>();
  RETURN_IF_FAILED(list->setRows(std::move(rows)));
  return list.copyTo(result);
}

HRESULT GpScriptBase::openRowsOf(RowPurpose purpose, const CursorQuery& query,
                                 std::unique_ptr<ScriptRows>& rows) {
  if (hasHost())
    return HostedRows::open(ComPtr<GpScriptBase>(this), purpose, query,
                            travellingSettings(m_environmentManager.get()).get(), rows);
  std::unique_ptr<OpenedRows> opened;
  RETURN_IF_FAILED(openRows(purpose, query, m_utilities.get(), m_environmentManager.get(), opened));
  rows = std::move(opened);
  return S_OK;
}

HRESULT GpScriptBase::explainRefusedRows(const CursorQuery& query, HRESULT code) {
  BString data;
  query.value->GetAsText(data.out());
  std::wstring words = L"The rows of '" + std::wstring(data) + L"' cannot be opened";
  if (!query.where.IsEmpty()) words += L" with the condition '" + query.where.str() + L"'";
  return explain(code, words + L".");
}

}  // namespace qiro
