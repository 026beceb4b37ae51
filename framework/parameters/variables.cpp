/*
 * Copies a model variable property by property, and replaces the variables found within a value.
 * The replacement calls itself for the parts that changeMembers hands over, so nested lists and
 * tables are reached too. A variable ends the descent, and the caller's exchange decides what
 * takes its place.
 */
#include "framework/parameters/variables.h"

#include "platform/com/createinstance.h"
#include "platform/gp/toolbox.h"
#include "platform/gp/valueparts.h"
#include "platform/text/bstring.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {

// Null when no new variable can be created.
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
  // The symbology has an interface of its own, which other kinds of variable may lack.
  if (const auto drawn = query<IMdVariableSymbology>(variable)) {
    drawn->get_SymbologyLayer(symbology.out());
    query<IMdVariableSymbology>(copy)->put_SymbologyLayer(symbology);
  }
  return copy;
}

ComPtr<IGPValue> exchangeVariables(ComPtr<IGPValue> value, const VariableExchange& exchange) {
  // The new variable is not searched in turn, so variables inside its own value stay as they are.
  if (const auto variable = query<IGPVariable>(value)) return query<IGPValue>(exchange(variable.get()));
  changeMembers(value.get(), [&](const ValuePart& part) { return exchangeVariables(part.value, exchange); });
  return value;
}

}  // namespace qiro
