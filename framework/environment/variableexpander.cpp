// Fills variables into texts: "%workspace%/roads". A name that nobody knows stays as it stands.
#include "platform/com/array.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/object.h"
#include "platform/gp/datatype.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/parameter.h"
#include "platform/gp/tables.h"
#include "platform/text/bstring.h"
#include "qiro/values/clonecompare.h"

namespace qiro {
namespace {

struct Variable {
  int start = -1;  // of the first "%"; -1 when there is no more
  int end = -1;    // behind the second
  String name;
};

Variable nextVariable(const String& text, int from) {
  const int start = text.Find(L'%', from);
  const int end = start < 0 ? -1 : text.Find(L'%', start + 1);
  if (end < 0) return {};
  return {start, end + 1, text.Mid(start + 1, end - start - 1)};
}

HRESULT nameData(IGPValue* value, const wchar_t* name) {
  const auto layer = query<IGPLayer>(value);
  const auto view = query<IGPTableView>(value);
  if (layer) {
    RETURN_IF_FAILED(layer->putref_DataElement(nullptr));
    return layer->put_NameString(name);
  }
  if (!view) return E_NOINTERFACE;
  RETURN_IF_FAILED(view->putref_DETable(nullptr));
  return view->put_NameString(name);
}

// A layer with rows, fields or an area of its own stays one: the same of other data. Null for all other
// values, which are no more than their text.
ComPtr<IGPValue> sameLayerOf(IGPValue* value, const wchar_t* text, const wchar_t* expanded) {
  const auto stored = query<IPersist>(value);
  CLSID kind{};
  if ((!query<IGPLayer>(value) && !query<IGPTableView>(value)) || !stored ||
      FAILED(stored->GetClassID(&kind)))
    return nullptr;
  const auto bare = create<IGPValue>(kind), same = cloneOf(ComPtr<IGPValue>(value));
  if (!bare || !same || FAILED(nameData(bare.get(), text)) || !AreClonesDifferent(bare.get(), value))
    return nullptr;
  return SUCCEEDED(nameData(same.get(), expanded)) ? same : nullptr;
}

class VariableExpander final : public Object<IInlineVariableExpander> {
 public:
  HRESULT Expand(const wchar_t* text, IGPVariableManager* variables, BSTR* expanded) override {
    const String source(text);
    String filled;
    int copied = 0;
    for (Variable next = nextVariable(source, 0); variables && next.start >= 0;) {
      ComPtr<IGPValue> value;
      BString content;
      const bool known = variables->FindVariable(next.name, value.out()) == S_OK && value;
      if (known) {
        RETURN_IF_FAILED(value->GetAsText(content.out()));
        filled += source.Mid(copied, next.start - copied) + content.c_str();
        copied = next.end;
      }
      // The second "%" of an unknown name may be the first of another.
      next = nextVariable(source, known ? next.end : next.end - 1);
    }
    return answerText((filled + source.Mid(copied)).view(), expanded);
  }

  HRESULT GetVariableNames(const wchar_t* text, IStringArray** names) override {
    const auto list = create<IStringArray>(CLSID_StrArray);
    if (!list) return E_FAIL;
    const String source(text);
    for (Variable next = nextVariable(source, 0); next.start >= 0; next = nextVariable(source, next.end)) {
      if (!next.name.IsEmpty()) RETURN_IF_FAILED(list->Add(next.name));
    }
    return list.copyTo(names);
  }

  // Null when there was nothing to fill in.
  HRESULT ResolveValue(IGPValue* value, IGPVariableManager* variables, IGPValue** resolved) override {
    if (!resolved) return E_POINTER;
    *resolved = nullptr;
    if (!value) return S_OK;
    BString text, expanded;
    ComPtr<IGPDataType> type;
    RETURN_IF_FAILED(value->GetAsText(text.out()));
    if (String(text.c_str()).Find(L'%') < 0) return S_OK;
    RETURN_IF_FAILED(Expand(text, variables, expanded.out()));
    if (expanded.IsEmpty() || text == expanded) return S_OK;
    // What fills a variable may have blanks: each cell by itself.
    if (query<IGPDataTable>(value) || query<IGPValueTable>(value))
      return query<IGPValueExpression>(value)->ResolveValue(variables, resolved);
    if (const auto layer = sameLayerOf(value, text, expanded)) return layer.copyTo(resolved);
    RETURN_IF_FAILED(value->get_DataType(type.out()));
    return type ? type->CreateValue(expanded, resolved) : S_OK;
  }
};

const ClassRegistration registration =
    registerClass<VariableExpander>(CLSID_InlineVariableExpander, L"qiro.InlineVariableExpander");

}  // namespace
}  // namespace qiro
