#include "src/values/expression.h"

#include "platform/com/createinstance.h"
#include "platform/gp/samerows.h"
#include "platform/gp/utilities.h"
#include "platform/text/bstring.h"

namespace qiro {

HRESULT ExpandValueText(IGPValue* value, IGPVariableManager* variables, BSTR* text) {
  if (!text) return E_POINTER;
  const auto expander = create<IInlineVariableExpander>(CLSID_InlineVariableExpander);
  if (!expander) return E_FAIL;
  BString own;
  RETURN_IF_FAILED(value->GetAsText(own.out()));
  return expander->Expand(own, variables, text);
}

HRESULT VariableNamesOfValue(IGPValue* value, IStringArray** names) {
  if (!names) return E_POINTER;
  const auto expander = create<IInlineVariableExpander>(CLSID_InlineVariableExpander);
  if (!expander) return E_FAIL;
  BString own;
  RETURN_IF_FAILED(value->GetAsText(own.out()));
  return expander->GetVariableNames(own, names);
}

HRESULT ResolveValueText(IGPValue* value, IGPVariableManager* variables, IGPValue** resolved) {
  if (!resolved) return E_POINTER;
  *resolved = nullptr;
  BString own, expanded;
  value->GetAsText(own.out());
  if (own.IsEmpty()) return S_OK;
  RETURN_IF_FAILED(ExpandValueText(value, variables, expanded.out()));
  if (expanded.IsEmpty() || own.CompareNoCase(expanded) == 0) return S_OK;
  if (const auto rows = sameRowsAt(value, expanded.c_str())) return rows.copyTo(resolved);
  ComPtr<IGPDataType> type;
  RETURN_IF_FAILED(value->get_DataType(type.out()));
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  return utilities ? utilities->MakeValueForType(expanded, type.get(), resolved) : E_FAIL;
}

}  // namespace qiro
