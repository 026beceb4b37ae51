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

// What a script says of the rows that it wants is understood or refused: without it all would come, to be deleted too.
struct Argument {
  // Both go into the words of a refusal: what was expected, and what to write instead.
  const wchar_t *name, *instead;
};
constexpr Argument kArea{L"area", L"a text like 8 45 12 50, as the Extent of a shape is"};
constexpr Argument kCondition{L"condition", L"a text like NAME = 'Aral'"};
constexpr Argument kSystem{L"coordinate system", L"a text like EPSG:25833"};
constexpr Argument kFields{L"list of fields", L"their names, like ID;NAME"};
constexpr Argument kOrder{L"order", L"names of fields, like NAME D;ID"};

// For the order this says "This value is no order for a cursor. Use names of fields, like NAME
// D;ID." It throws, so readRowQuery does its reading within answer.
[[noreturn]] void refuse(const Argument& argument) {
  throw Failure{E_INVALIDARG, std::wstring(L"This value is no ") + argument.name + L" for a cursor. Use " +
                                  argument.instead + L"."};
}

// A null pointer is no object. punkVal serves for both types, as an IDispatch is an IUnknown, too.
bool isObject(const VARIANT* given) {
  return given && (given->vt == VT_UNKNOWN || given->vt == VT_DISPATCH) && given->punkVal;
}

// Empty for None and "#", too.
String textOf(VARIANT* given, const Argument& argument) {
  String text;
  // VT_ERROR is how an argument that was left out arrives.
  const bool isNothing = !given || given->vt == VT_EMPTY || given->vt == VT_NULL || given->vt == VT_ERROR;
  if (!isNothing && !scripting::takeText(given, text)) refuse(argument);
  return text == L"#" ? String() : text;
}

// An envelope, or its text as descriptions tell it: "8 45 12 50". Null for none.
ComPtr<IEnvelope> areaOf(VARIANT* given) {
  const bool isThing = isObject(given);
  if (auto box = isThing ? query<IEnvelope>(given->punkVal) : nullptr) return box;
  const String text = textOf(given, kArea);
  ComPtr<IGPValue> value;
  ComPtr<IEnvelope> area;
  // Only an empty text means no area. An object without a text goes on, to be refused rather than
  // taken for none.
  if (text.IsEmpty() && !isThing) return nullptr;
  if (const auto type = dataTypeByName(L"GPEnvelope")) type->CreateValue(text, value.out());
  if (const auto box = query<IGPEnvelope>(value)) box->get_Envelope(area.out());
  // An object has no text worth quoting, so it gets the general words; a text is repeated to the
  // script.
  if (!area && isThing) refuse(kArea);
  if (!area) throw Failure{E_INVALIDARG, L"'" + text.str() + L"' is no area. Use a text like 8 45 12 50."};
  return area;
}

}  // namespace

// Turns the script's arguments into a query, for all three kinds of cursor. The data comes first,
// as nothing else matters without it. After a success query.value is never null, which
// explainRefusedRows relies on.
HRESULT GpScriptBase::readRowQuery(VARIANT* data, VARIANT* where, VARIANT* reference, VARIANT* fields,
                                   VARIANT* sort, VARIANT* area, CursorQuery& query) {
  Variant2GPValue(data, nullptr, query.value.out());
  if (!query.value) return noSuchData(data);
  const auto listOf = [this](VARIANT* given, const Argument& argument) {
    String text;
    if (!isObject(given)) return textOf(given, argument);
    // An object can only be a value table, which becomes its text. Any other is refused here.
    if (given->vt != VT_DISPATCH || FAILED(GetValueTable(given, text))) refuse(argument);
    return text;
  };
  return answer([&] {
    // Called for its refusal alone: a value that is neither object nor text is stopped before
    // GetSpRef sees it.
    if (!isObject(reference)) textOf(reference, kSystem);
    const HRESULT isKnown = GetSpRef(reference, query.reference.out());
    // An object of the wrong type gets words that help; other failures go on with their own code.
    if (isKnown == DISP_E_TYPEMISMATCH && isObject(reference)) refuse(kSystem);
    check(isKnown);
    query.area = areaOf(area);
    query.where = textOf(where, kCondition);
    // Semicolons become commas below, so "ID;NAME" is "ID,NAME". One quote anywhere leaves the
    // whole list as it is. The order keeps its semicolons.
    query.fields = listOf(fields, kFields);
    query.sort = listOf(sort, kOrder);
    // Within quotes a semicolon belongs to a name.
    if (query.fields.view().find_first_of(L"'\"") == std::wstring_view::npos)
      query.fields.Replace(L";", L",");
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
  // The nulls are read as no condition, no fields, no order and no area.
  RETURN_IF_FAILED(readRowQuery(data, nullptr, reference, nullptr, nullptr, nullptr, query));
  return openCursor(RowPurpose::insert, query, rows);
}

HRESULT GpScriptBase::openCursor(RowPurpose purpose, const CursorQuery& query, IGpEnumObject** result) {
  if (!result) return E_POINTER;
  *result = nullptr;
  std::unique_ptr<ScriptRows> rows;
  const HRESULT hr = openRowsOf(purpose, query, rows);
  // Asked before hr is looked at: if the host is gone, the script hears that, and not that its
  // data was refused.
  RETURN_IF_FAILED(checkHost());
  if (FAILED(hr)) return explainRefusedRows(query, hr);
  const auto list = make<GpEnumObject>();
  RETURN_IF_FAILED(list->setRows(std::move(rows)));
  // Only a search can be opened anew. The function keeps a reference to the script and a copy of
  // the query, since it may run long after this call.
  if (purpose == RowPurpose::search)
    list->openAgainBy(
        [script = ComPtr<GpScriptBase>(this), purpose, query](std::unique_ptr<ScriptRows>& anew) {
          return script->openRowsOf(purpose, query, anew);
        });
  return list.copyTo(result);
}

HRESULT GpScriptBase::openRowsOf(RowPurpose purpose, const CursorQuery& query,
                                 std::unique_ptr<ScriptRows>& rows) {
  // The host gets prepared settings along with the query, while rows opened here use the script's
  // own manager directly.
  if (hasHost())
    return HostedRows::open(ComPtr<GpScriptBase>(this), purpose, query,
                            travellingSettings(m_environmentManager.get()).get(), rows);
  std::unique_ptr<OpenedRows> opened;
  RETURN_IF_FAILED(openRows(purpose, query, m_utilities.get(), m_environmentManager.get(), opened));
  // Handed over only after a success, so a failure leaves the caller's rows as they were.
  rows = std::move(opened);
  return S_OK;
}

// Gives for example "The rows of 'roads' cannot be opened with the condition 'ID > 5'." Without a
// condition that part is left out. The code is passed on to explain with the words.
HRESULT GpScriptBase::explainRefusedRows(const CursorQuery& query, HRESULT code) {
  BString data;
  query.value->GetAsText(data.out());
  std::wstring words = L"The rows of '" + std::wstring(data) + L"' cannot be opened";
  if (!query.where.IsEmpty()) words += L" with the condition '" + query.where.str() + L"'";
  return explain(code, words + L".");
}

}  // namespace qiro
