// Lists of values whose members are converted one by one, in their order.
#pragma once

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/gp/datatype.h"
#include "platform/gp/value.h"

namespace qiro {

// A new list of the type. `convert` answers what becomes of a member: itself, another value, or null to leave
// it out. What it throws ends the list: a shorter one would look whole.
template <class Convert>
ComPtr<IGPValue> convertList(IGPMultiValue& list, IGPDataType* memberType, Convert convert) {
  const auto made = create<IGPMultiValue>(CLSID_GPMultiValue);
  if (!made) throw E_FAIL;
  if (memberType) check(made->putref_MemberDataType(memberType));
  for (const ComPtr<IGPValue>& member : elementsOf(&list)) {
    const ComPtr<IGPValue> converted = convert(member);
    if (converted) check(made->AddValue(converted.get()));
  }
  return query<IGPValue>(made);
}

}  // namespace qiro
