// What types and domains of somebody's own say of what they refuse. Those of the framework say the standard sentence,
// which the caller has too; null stands for it, and for no refusal.
#pragma once

#include "platform/gp/datatype.h"
#include "platform/gp/domain.h"
#include "platform/gp/messages.h"
#include "platform/text/string.h"

namespace qiro {

ComPtr<IGPMessage> ownWordsAgainst(IGPDataType* type, const String& text);
ComPtr<IGPMessage> ownWordsAgainst(IGPDomain* domain, IGPValue* value);

}  // namespace qiro
