/*
 * Remembers pairs of a source and its copy, and the names of the fields in it, under a key made
 * from the source. keyOf builds the key and changes nothing, while newKeyOf first enters an
 * unknown join or point source in made_, so the adding methods use the latter and the lookups the
 * former. The pairs stand in a vector in the order of their adding, and the map holds positions in
 * it.
 */
#include "src/consolidation/copieddatasets.h"

#include <algorithm>

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/name.h"
#include "platform/geodatabase/reader.h"

namespace qiro::consolidation {

bool isMadeOfTables(IName* source) { return query<IXYEventSourceName>(source) || query<IJoinedName>(source); }

std::wstring CopiedDatasets::keyOf(IName* source) const {
  if (!isMadeOfTables(source)) {
    const Place place = Place::of(source);
    // The reader is part of the key, so one place that is opened by two readers can have two
    // copies. Without a place the key is empty.
    return place ? place.identity() + L"|" + readerAt(place) : std::wstring();
  }
  const auto found =
      std::ranges::find_if(made_, [&](const auto& each) { return isEqualObject(each.get(), source); });
  // The position in made_ is the key: "|0" for the first one. It stays right because entries are
  // only added at the end.
  return found == made_.end() ? std::wstring() : L"|" + std::to_wstring(found - made_.begin());
}
std::wstring CopiedDatasets::newKeyOf(IName* source) {
  // A clone is kept, so that later changes to the caller's name don't change what it is compared
  // with.
  if (isMadeOfTables(source) && keyOf(source).empty()) made_.push_back(cloneOf(ComPtr<IName>(source)));
  return keyOf(source);
}

void CopiedDatasets::add(IName* source, IName* copy) {
  if (!source || !copy) return;
  // The size before the push is the position that the new pair gets. If the key is taken, neither
  // container changes.
  if (bySource_.try_emplace(newKeyOf(source), pairs_.size()).second) pairs_.push_back({source, copy});
}

ComPtr<IName> CopiedDatasets::copyOf(IName* source) const {
  const std::wstring key = keyOf(source);
  // An empty key stands for an unknown source, so it is not looked up.
  const auto found = key.empty() ? bySource_.end() : bySource_.find(key);
  return found == bySource_.end() ? nullptr : pairs_[found->second].copy;
}

void CopiedDatasets::addFields(IName* source, NamesInCopy fields) {
  if (fields.fields.empty()) return;
  if (const std::wstring key = newKeyOf(source); !key.empty()) fields_.try_emplace(key, std::move(fields));
}

const NamesInCopy* CopiedDatasets::fieldsOf(IName* source) const {
  const std::wstring key = keyOf(source);
  const auto found = key.empty() ? fields_.end() : fields_.find(key);
  return found == fields_.end() ? nullptr : &found->second;
}

ComPtr<IArray> CopiedDatasets::list(ComPtr<IName> Pair::*name) const {
  const auto names = create<IArray>(CLSID_Array);
  if (!names) throw E_OUTOFMEMORY;
  // One loop serves both lists, so a source and its copy have the same position in them.
  for (const Pair& pair : pairs_) check(names->Add((pair.*name).get()));
  return names;
}
ComPtr<IArray> CopiedDatasets::sources() const { return list(&Pair::source); }
ComPtr<IArray> CopiedDatasets::copies() const { return list(&Pair::copy); }

}  // namespace qiro::consolidation
