#include "src/consolidation/copieddatasets.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"

namespace qiro::consolidation {

void CopiedDatasets::add(IName* source, IName* copy) {
  if (!source || !copy) return;
  if (bySource_.try_emplace(Place::of(source).identity(), pairs_.size()).second)
    pairs_.push_back({source, copy});
}

ComPtr<IName> CopiedDatasets::copyOf(IName* source) const {
  const Place place = Place::of(source);
  const auto found = place ? bySource_.find(place.identity()) : bySource_.end();
  return found == bySource_.end() ? nullptr : pairs_[found->second].copy;
}

void CopiedDatasets::addFields(IName* source, NamesInCopy fields) {
  if (const Place place = Place::of(source); place && !fields.fields.empty())
    fields_.try_emplace(place.identity(), std::move(fields));
}

const NamesInCopy* CopiedDatasets::fieldsOf(IName* source) const {
  const Place place = Place::of(source);
  const auto found = place ? fields_.find(place.identity()) : fields_.end();
  return found == fields_.end() ? nullptr : &found->second;
}

ComPtr<IArray> CopiedDatasets::list(ComPtr<IName> Pair::*name) const {
  const auto names = create<IArray>(CLSID_Array);
  if (!names) throw E_OUTOFMEMORY;
  for (const Pair& pair : pairs_) check(names->Add((pair.*name).get()));
  return names;
}
ComPtr<IArray> CopiedDatasets::sources() const { return list(&Pair::source); }
ComPtr<IArray> CopiedDatasets::copies() const { return list(&Pair::copy); }

}  // namespace qiro::consolidation
