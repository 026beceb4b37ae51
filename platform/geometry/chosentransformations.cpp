/*
 * Turns names of datum transformations into a choice, and finds the way between two systems on
 * which most of that choice lies. transformationsNamed checks a list against PROJ's database; the
 * result is put in force for a scope or for the process. choiceInForce decides which of the two
 * counts, and current(), number() and both chosenWay functions go by it. Ways are matched by the
 * names of their steps alone, so a choice has to hold names spelt as PROJ gives them.
 */
#include "platform/geometry/chosentransformations.h"

#include <proj.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>

#include "platform/com/answer.h"
#include "platform/com/varianttext.h"
#include "platform/geometry/projobjects.h"
#include "platform/geometry/systempairs.h"
#include "platform/os/utf8.h"
#include "platform/text/format.h"

namespace qiro {
namespace {

struct Choice {
  std::vector<std::string> names;
  std::uint64_t number = 0;
};
const OfCaller<const std::vector<std::string>> chosenOfThread;

// Numbers start at 1 in the order in which a thread first meets the lists, and entries are never
// removed, so none is given twice. The same list can have another number in another thread:
// compare numbers within one thread only. The order of names counts, too.
std::uint64_t numberOf(const std::vector<std::string>& names) {
  thread_local std::map<std::vector<std::string>, std::uint64_t> known;
  return names.empty() ? 0 : known.try_emplace(names, known.size() + 1).first->second;
}

// `changes` goes up under the mutex with each new list. It is atomic so that choiceInForce can
// compare it without taking the lock.
struct ChoiceOfProcess {
  std::mutex mutex;
  std::vector<std::string> names;
  std::atomic<std::uint64_t> changes = 0;
};
// Never deleted, so threads that still run while statics are destroyed find it intact.
ChoiceOfProcess& choiceOfProcess() {
  static auto* const instance = new ChoiceOfProcess;
  return *instance;
}

// The thread's own choice, or else that of the process.
const Choice& choiceInForce() {
  thread_local Choice own, shared;
  thread_local std::shared_ptr<const std::vector<std::string>> ofOwn;
  thread_local std::uint64_t seen = 0;
  // An empty list of the thread's own falls through to the choice of the process; it does not
  // switch that off.
  if (const auto* const names = chosenOfThread.get(); names && !names->empty()) {
    // Lists are told apart by address. ofOwn keeps the last one alive, so its address cannot come
    // back with other names in it while `own` still holds the old ones.
    if (names != ofOwn.get()) ofOwn = chosenOfThread.shared(), own = {*names, numberOf(*names)};
    return own;
  }
  ChoiceOfProcess& process = choiceOfProcess();
  if (process.changes != seen) {
    const std::lock_guard lock(process.mutex);
    // Read again under the lock, so that the count and the names belong together even if another
    // change came in since the comparison.
    seen = process.changes;
    shared = {process.names, numberOf(process.names)};
  }
  return shared;
}

std::string missingGridOf(const PJ* transformation) {
  const int count = proj_coordoperation_get_grid_used_count(projContext(), transformation);
  for (int i = 0; i < count; ++i) {
    const char* name = nullptr;
    int available = 0;
    proj_coordoperation_get_grid_used(projContext(), transformation, i, &name, nullptr, nullptr, nullptr,
                                      nullptr, nullptr, &available);
    if (!available && name) return name;
  }
  return {};
}

std::string transformationNamed(const std::wstring& name) {
  const PJ_TYPE types[] = {PJ_TYPE_TRANSFORMATION, PJ_TYPE_CONCATENATED_OPERATION};
  // The zeros ask for no approximate matches and for no limit to the results, of which the first
  // is taken. An empty list gives a null object, and so the first failure below.
  const ProjList found(
      proj_create_from_name(projContext(), nullptr, toUtf8(name).c_str(), types, 2, 0, 0, nullptr));
  const ProjObject transformation(found ? proj_list_get(projContext(), found.get(), 0) : nullptr);
  if (!transformation) {
    throw Failure{E_INVALIDARG,
                  formatText(L"No transformation between datums is called '%s'. Names are those of the EPSG "
                             L"register, like 'ED50 to WGS 84 (18)'; several are separated by ';'.",
                             name)};
  }
  if (!proj_coordoperation_is_instantiable(projContext(), transformation.get())) {
    throw Failure{E_INVALIDARG,
                  formatText(L"The transformation '%s' needs the grid '%s'. Install it with PROJ's grids.",
                             name, fromUtf8(missingGridOf(transformation.get())))};
  }
  // PROJ's spelling and not the caller's, since chosenOn compares names exactly.
  return proj_get_name(transformation.get());
}

// The name of a step, whichever way it is taken: "Inverse of ED50 to WGS 84 (18)".
std::string_view nameOfStep(std::string_view step) {
  constexpr std::string_view kInverse = "Inverse of ";
  if (step.starts_with(kInverse)) step.remove_prefix(kInverse.size());
  return step;
}

// The transformations on a way as the register calls them; empty when it has one that is none of the register's.
std::wstring registeredOn(const PJ* way) {
  std::wstring names;
  // Adds the name of a step to the list, or answers false when the step has no code in a register.
  const auto take = [&](const PJ* step) {
    if (!proj_get_id_code(step, 0)) return false;
    names += (names.empty() ? L"" : L";") + fromUtf8(nameOfStep(proj_get_name(step)));
    return true;
  };
  // A way that is a single operation, or a concatenated one with a code of its own, counts as a
  // whole. Others are taken step by step: conversions such as map projections are passed over, and
  // one other step without a code empties the result. The names are joined by ';', which
  // transformationsNamed splits again.
  const bool isConcatenated = proj_get_type(way) == PJ_TYPE_CONCATENATED_OPERATION;
  if (!isConcatenated || proj_get_id_code(way, 0))
    return proj_get_type(way) == PJ_TYPE_CONVERSION || !take(way) ? std::wstring() : names;
  const int steps = proj_concatoperation_get_step_count(projContext(), way);
  for (int i = 0; i < steps; ++i) {
    const ProjObject step(proj_concatoperation_get_step(projContext(), way, i));
    if (!step || (proj_get_type(step.get()) != PJ_TYPE_CONVERSION && !take(step.get()))) return {};
  }
  return names;
}

// How many of the chosen ones a way goes by, there or back.
std::size_t chosenOn(const PJ* way) {
  std::string name = proj_get_name(way);  // "Inverse of UTM zone 32N + ED50 to WGS 84 (18)"
  constexpr std::string_view kThen = " + ";
  std::size_t count = 0;
  // The example above is cut into "Inverse of UTM zone 32N" and "ED50 to WGS 84 (18)"; with the
  // latter chosen, the count is 1. The last step ends at the size of the name, which moves `from`
  // past it and ends the loop.
  for (std::size_t from = 0; from <= name.size();) {
    const std::size_t end = std::min(name.find(kThen, from), name.size());
    const std::string_view step = nameOfStep(std::string_view(name).substr(from, end - from));
    count += std::ranges::count(choiceInForce().names, step) > 0;
    from = end + kThen.size();
  }
  return count;
}

// All ways between two systems, the best for their area first.
ProjList waysBetween(const PJ* from, const PJ* to, PROJ_GRID_AVAILABILITY_USE grids) {
  const std::unique_ptr<PJ_OPERATION_FACTORY_CONTEXT, decltype(&proj_operation_factory_context_destroy)>
      search(proj_create_operation_factory_context(projContext(), nullptr),
             &proj_operation_factory_context_destroy);
  // Keeps ways whose area of use only overlaps that of the systems; by default PROJ wants it to
  // contain them.
  proj_operation_factory_context_set_spatial_criterion(projContext(), search.get(),
                                                       PROJ_SPATIAL_CRITERION_PARTIAL_INTERSECTION);
  proj_operation_factory_context_set_grid_availability_use(projContext(), search.get(), grids);
  return ProjList(proj_create_operations(projContext(), from, to, search.get()));
}

}  // namespace

std::vector<std::string> transformationsNamed(std::wstring_view list) {
  std::vector<std::string> names;
  // Empty entries are skipped, so "a;;b;" gives two names and an empty list none. The first name
  // that fails throws, and no part of the list is returned.
  for (std::size_t from = 0; from <= list.size();) {
    const std::size_t end = std::min(list.find(L';', from), list.size());
    const std::wstring name(variant::trimmed(list.substr(from, end - from)));
    if (!name.empty()) names.push_back(transformationNamed(name));
    from = end + 1;
  }
  return names;
}

ChosenTransformations::ChosenTransformations(std::vector<std::string> names)
    : scope_(chosenOfThread, std::make_shared<const std::vector<std::string>>(std::move(names))) {}

// Other threads notice the new count the next time they ask for the choice, and copy the names
// then.
void ChosenTransformations::setForProcess(std::vector<std::string> names) {
  ChoiceOfProcess& process = choiceOfProcess();
  const std::lock_guard lock(process.mutex);
  process.names = std::move(names);
  ++process.changes;
}
const std::vector<std::string>& ChosenTransformations::current() { return choiceInForce().names; }
std::uint64_t ChosenTransformations::number() { return choiceInForce().number; }

std::vector<std::wstring> transformationsBetween(const CoordinateSystem& from, const CoordinateSystem& to) {
  return rememberedFor<std::vector<std::wstring>>(from, to, [&] {
    std::vector<std::wstring> names;
    const ProjObject source(proj_create(projContext(), from.wkt2().c_str()));
    const ProjObject target(proj_create(projContext(), to.wkt2().c_str()));
    const ProjList ways = source && target
                              ? waysBetween(source.get(), target.get(),
                                            PROJ_GRID_AVAILABILITY_DISCARD_OPERATION_IF_MISSING_GRID)
                              : nullptr;
    for (int i = 0; ways && i < proj_list_get_count(ways.get()); ++i) {
      const ProjObject way(proj_list_get(projContext(), ways.get(), i));
      std::wstring name = registeredOn(way.get());
      // Several ways can differ in their conversions only and give the same names. The first one
      // stays, which keeps the order from best to worst.
      if (!name.empty() && std::ranges::find(names, name) == names.end()) names.push_back(std::move(name));
    }
    return names;
  });
}

ProjObject chosenWay(const PJ* from, const PJ* to) {
  if (choiceInForce().names.empty()) return nullptr;
  // Unlike in transformationsBetween, ways that lack a grid stay in the list, though sorted
  // behind.
  const ProjList ways = waysBetween(from, to, PROJ_GRID_AVAILABILITY_USED_FOR_SORTING);
  ProjObject best;
  std::size_t most = 0;
  for (int i = 0; ways && i < proj_list_get_count(ways.get()); ++i) {
    ProjObject way(proj_list_get(projContext(), ways.get(), i));
    // Has to be strictly more: among equals the earlier and so better way wins, and a way without
    // a chosen step never does. Counts of 0, 1, 1 give the second; all 0 give null.
    if (const std::size_t count = chosenOn(way.get()); count > most) most = count, best = std::move(way);
  }
  return best;
}

std::string chosenWay(const CoordinateSystem& from, const CoordinateSystem& to) {
  if (choiceInForce().names.empty()) return {};
  const ProjObject source(proj_create(projContext(), from.wkt2().c_str()));
  const ProjObject target(proj_create(projContext(), to.wkt2().c_str()));
  const ProjObject way = source && target ? chosenWay(source.get(), target.get()) : nullptr;
  // The text belongs to `way`, so it is copied into the result before `way` goes. It is null when
  // PROJ cannot write the way as a pipeline, which gives an empty result like no way at all.
  const char* const text = way ? proj_as_proj_string(projContext(), way.get(), PJ_PROJ_5, nullptr) : nullptr;
  return text ? text : "";
}

}  // namespace qiro
