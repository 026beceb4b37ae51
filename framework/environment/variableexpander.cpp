// Fills variables into texts: "%workspace%/roads". A name that nobody knows stays as it stands.
#include "platform/com/array.h"
#include "platform/com/createinstance.h"
#include "platform/com/object.h"
#include "platform/gp/datatype.h"
#include "platform/gp/parameter.h"
#include "platform/text/bstring.h"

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
    RETURN_IF_FAILED(value->get_DataType(type.out()));
    return type ? type->CreateValue(expanded, resolved) : S_OK;
  }
};

const ClassRegistration registration =
    registerClass<VariableExpander>(CLSID_InlineVariableExpander, L"qiro.InlineVariableExpander");

}  // namespace
}  // namespace qiro
