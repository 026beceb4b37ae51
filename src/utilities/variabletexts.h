// Texts that name settings: "%scratchFolder%/roads.shp".
#pragma once

#include "platform/com/createinstance.h"
#include "platform/gp/environment.h"
#include "platform/gp/parameter.h"
#include "platform/text/bstring.h"

namespace qiro {

// With the settings' values in place of their names. A name that nobody knows stays.
inline String withVariables(const String& text, IGPEnvironmentManager* settings) {
  BString filled;
  if (text.Find(L'%') < 0) return text;
  const auto expander = create<IInlineVariableExpander>(CLSID_InlineVariableExpander);
  if (expander) expander->Expand(text, query<IGPVariableManager>(settings).get(), filled.out());
  return filled.IsEmpty() ? text : String(filled.c_str());
}

}  // namespace qiro
