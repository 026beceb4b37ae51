/*
 * Lets domains be cloned through their class id and Assign, and looks through variables to the
 * value they hold.
 */
#include "qiro/values/gpdomain.h"

#include "platform/com/createinstance.h"
#include "platform/gp/parameter.h"

namespace qiro {

HRESULT GPDomain::Clone(IClone** clone) {
  if (!clone) return E_POINTER;
  *clone = nullptr;
  const auto copy = create<IClone>(classId_);
  if (!copy) return E_FAIL;
  RETURN_IF_FAILED(copy->Assign(this));
  return copy.copyTo(clone);
}

HRESULT GPDomain::GetClassID(CLSID* classId) {
  if (!classId) return E_POINTER;
  *classId = classId_;
  return S_OK;
}

HRESULT GPDomain::UnpackValue(IGPValue* value, IGPValue** unpacked) {
  if (!unpacked) return E_POINTER;
  const auto variable = query<IGPVariable>(value);
  if (!variable) return ComPtr<IGPValue>(value).copyTo(unpacked);
  ComPtr<IGPValue> held;
  RETURN_IF_FAILED(variable->get_Value(held.out()));
  // A variable may hold another variable, so this goes on until the value is no variable.
  return UnpackValue(held.get(), unpacked);
}

}  // namespace qiro
