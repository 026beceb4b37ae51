// Data elements that need no copy of their data.
#pragma once

#include "platform/geodatabase/dataelement.h"
#include "src/consolidation/session.h"

namespace qiro::consolidation {

enum class ElementFate : std::uint8_t {
  repointed,  // its data stays on a server; `result` leads there through the connection file in the package
  kept,       // its folder is known to the server; `result` is the element itself
  toBeCopied  // there is no result yet
};
ElementFate checkElement(Session& session, const ComPtr<IDataElement>& element, ComPtr<IDataElement>& result);

}  // namespace qiro::consolidation
