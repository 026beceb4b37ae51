// Members that one of two descriptions of a layer has.
#pragma once

#include "platform/json/json.h"
#include "platform/text/bstring.h"

namespace qiro {

enum class JsonKind { text, whole, real, object, array, truth };

// Copies the member to the target from one of the sources, which may be null: from the preferred one, if it
// has a value there that is not empty. S_FALSE when neither has; E_FAIL when a source has another kind of
// value there.
HRESULT CopyJsonMember(IJSONObject* first, IJSONObject* second, IJSONObject* target, const BString& name,
                       bool preferFirst, JsonKind kind);

}  // namespace qiro
