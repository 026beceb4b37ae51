#include "framework/parameters/variables.h"

#include "platform/com/createinstance.h"
#include "platform/gp/tables.h"
#include "platform/gp/toolbox.h"
#include "platform/text/bstring.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {

ComPtr<IGPVariable> copyOfVariable(IGPVariable* variable) {
  const auto copy = create<IGPVariable>(CLSID_GPVariable);
  BString name, symbology;
  ComPtr<IGPDataType> type;
  ComPtr<IGPValue> value;
  VARIANT_BOOL derived = VARIANT_FALSE;
  if (!copy) return nullptr;
  variable->get_Name(name.out()), variable->get_DataType(type.out());
  variable->get_Derived(&derived), GPFunctionBase::UnpackGPValue(variable, value.out());
  copy->put_Name(name), copy->putref_DataType(type.get());
  copy->put_Derived(derived), copy->putref_Value(value.get());
  if (const auto drawn = query<IMdVariableSymbology>(variable)) {
    drawn->get_SymbologyLayer(symbology.out());
    query<IMdVariableSymbology>(copy)->put_SymbologyLayer(symbology);
  }
  return copy;
}

ComPtr<IGPValue> exchangeVariables(ComPtr<IGPValue> value, const VariableExchange& exchange) {
  if (const auto variable = query<IGPVariable>(value)) return query<IGPValue>(exchange(variable.get()));
  std::int32_t count = 0, columns = 0;
  ComPtr<IGPValue> item;
  if (const auto list = query<IGPMultiValue>(value)) {
    list->get_Count(&count);
    for (std::int32_t i = 0; i < count; ++i)
      if (SUCCEEDED(list->get_Value(i, item.out())) && item)
        list->Replace(i, exchangeVariables(item, exchange).get());
  } else if (const auto table = query<IGPValueTable>(value)) {
    table->get_RecordCount(&count), table->get_DataTypeCount(&columns);
    for (std::int32_t i = 0; i < count * columns; ++i)
      if (SUCCEEDED(table->GetValue(i / columns, i % columns, item.out())) && item)
        table->SetValue(i / columns, i % columns, exchangeVariables(item, exchange).get());
  }
  return value;
}

}  // namespace qiro
