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

// What says which rows are meant is understood or refused: without it all rows would come.
[[noreturn]] void refuse(const wchar_t* argument, const wchar_t* instead) {
  throw Failure{E_INVALIDARG,
                std::wstring(L"This value is no ") + argument + L" for a cursor. Use " + instead + L"."};
}

bool isNothing(const VARIANT* given) {
  const bool isObject = given && (given->vt == VT_UNKNOWN || given->vt == VT_DISPATCH);
  return !given || given->vt == VT_EMPTY || given->vt == VT_NULL || given->vt == VT_ERROR ||
         (isObject && !given->punkVal);
}

String textOf(VARIANT* given, const wchar_t* argument, const wchar_t* instead) {
  String text;
  if (!isNothing(given) && !scripting::takeText(given, text)) refuse(argument, instead);
  return text;
}

// An envelope, or its text as descriptions tell it: "8 45 12 50". Null for none.
ComPtr<IEnvelope> areaOf(VARIANT* given) {
  constexpr const wchar_t* kInstead = L"a text like 8 45 12 50, as the Extent of a shape is";
  const bool isObject = !isNothing(given) && (given->vt == VT_UNKNOWN || given->vt == VT_DISPATCH);
  if (auto box = isObject ? query<IEnvelope>(given->punkVal) : nullptr) return box;
  const String text = textOf(given, L"area", kInstead);
  ComPtr<IGPValue> value;
  ComPtr<IEnvelope> area;
  if (isObject && text.IsEmpty()) refuse(L"area", kInstead);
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
  if (!isNothing(reference) && (reference->vt & VT_ARRAY))
    return answer([] { refuse(L"coordinate system", L"a text like EPSG:25833"); });
  RETURN_IF_FAILED(GetSpRef(reference, query.reference.out()));
  const auto listOf = [&](VARIANT* given, const wchar_t* argument, const wchar_t* instead) {
    String text;
    if (isNothing(given)) return text;
    if (given->vt != VT_DISPATCH) return textOf(given, argument, instead);
    if (FAILED(GetValueTable(given, text))) refuse(argument, instead);
    return text;
  };
  return answer([&] {
    query.area = areaOf(area);
    query.where = textOf(where, L"condition", L"a text like NAME = 'Aral'");
    query.fields = listOf(fields, L"list of fields", L"their names, like ID;NAME");
    if (query.fields.view().find_first_of(L"'\"") == std::wstring_view::npos) query.fields.Replace(L";", L",");
    query.sort = listOf(sort, L"order", L"names of fields, like NAME D;ID");
  });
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
