/*
 * Hands a script and its changed places to the carrier as JSON, and reads from the answer the
 * moved text, the lines added and the places that stay.
 */
#include "src/consolidation/scripts/movedscript.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"

namespace qiro::consolidation {
MovedScript movedScript(IScriptCarrier& carrier, const String& text,
                        const std::map<std::wstring, String>& places, const String& home) {
  const auto named = create<IJSONObject>(CLSID_JSONObject);
  ComPtr<IJSONObject> moved;
  for (const auto& [old, now] : places) check(named->AddText(old.c_str(), now));
  check(carrier.Move(text, named.get(), home, moved.out()));
  // The braces fill the fields in their declared order; `stays` begins empty and gets its entries
  // below.
  MovedScript script{
      textIn(moved.get(), L"text"), {}, numberIn(moved.get(), L"addedAt"), numberIn(moved.get(), L"added")};
  for (const auto& each : objectsIn(arrayIn(moved.get(), L"stays").get()))
    script.stays.push_back({textIn(each.get(), L"path"), numberIn(each.get(), L"line")});
  return script;
}

}  // namespace qiro::consolidation
