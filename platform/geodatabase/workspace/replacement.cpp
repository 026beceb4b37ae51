/*
 * Settles whether a new dataset keeps the place of an old one or the old one comes back. A
 * Replacement holds the old one in old_ until keepNew, keepAll, bringBack or giveUp lets go of it;
 * with old_ empty these have nothing to do. The first two share decide, which settles a group
 * together, in a transaction where the store has them. The remaining functions make and recognise
 * the random names of hidden datasets.
 */
#include "platform/geodatabase/replacement.h"

#include <algorithm>
#include <optional>
#include <random>
#include <ranges>

#include "platform/geodatabase/transaction.h"
#include "platform/geodatabase/workspace/olddata.h"

namespace qiro {

namespace {

constexpr std::size_t kDigits = 16;

// One run for each thread, not owned: whoever sets it must set it back before the run is
// destroyed.
thread_local ReplacingRun* currentRun = nullptr;

}  // namespace

ReplacingRun* ReplacingRun::current() { return currentRun; }
void ReplacingRun::setCurrent(ReplacingRun* run) { currentRun = run; }

HRESULT ReplacingRun::setAside(IDataset* old) {
  Replacement replacement;
  RETURN_IF_FAILED(replacement.begin(old));
  add(std::move(replacement));
  return S_OK;
}

Replacement::Replacement() = default;
Replacement::Replacement(Replacement&&) noexcept = default;
Replacement& Replacement::operator=(Replacement&&) noexcept = default;
Replacement::~Replacement() = default;

HRESULT Replacement::keepNew() {
  if (!old_) return S_OK;
  // When decide fails, old_ is still held, so bringBack can follow.
  RETURN_IF_FAILED(answer([&] { decide({old_.get()}); }));
  std::exchange(old_, nullptr)->end();
  return S_OK;
}

// All lie in one geodatabase or folder. The latest first: it may lie in the transaction of an earlier one.
void Replacement::decide(const std::vector<Old*>& together) {
  std::optional<Transaction> own;
  std::vector<AsideFiles*> files;
  WorkspaceObject* const workspace = together.front()->workspace();
  // Only at depth 0: a transaction that is already running is left for its opener to commit.
  if (workspace && workspace->store().hasTransactions() && workspace->store().depth() == 0)
    own.emplace(workspace);
  for (Old* const old : together | std::views::reverse) old->note();
  for (Old* const old : together)
    if (old->files()) files.push_back(old->files());
  AsideFiles::decide(files);
  for (Old* const old : together | std::views::reverse) old->decide();
  if (own) own->commit();
}

HRESULT Replacement::keepAll(std::vector<Replacement>& all, const std::function<void(const String&)>& stays) {
  // These go first, as storeOf and decide use old_ without a test.
  std::erase_if(all, [](const Replacement& one) { return !one.old_; });
  const auto storeOf = [](const Replacement& one) {
    WorkspaceObject* const workspace = one.old_->workspace();
    return workspace ? workspace->store().identity() : L"";
  };
  std::vector<Replacement> decided;
  const HRESULT kept = answer([&] {
    while (!all.empty()) {
      const std::wstring place = storeOf(all.back());
      const auto isElsewhere = [&](const Replacement& one) { return storeOf(one) != place; };
      // Places A B A B become A A B B, with first at the first B. The order within a group stays,
      // which decide relies on, and the last element belongs to its own group, so each round
      // shortens the list.
      const auto first = std::ranges::stable_partition(all, isElsewhere).begin();
      std::vector<Old*> together;
      for (auto one = first; one != all.end(); ++one) together.push_back(one->old_.get());
      decide(together);
      std::move(first, all.end(), std::back_inserter(decided));
      all.erase(first, all.end());
    }
  });
  // Runs after a failure too: groups decided before it are ended, while the failed group and those
  // not reached stay in all.
  for (Replacement& one : decided)
    if (!std::exchange(one.old_, nullptr)->end()) stays(one.name_);
  return kept;
}

HRESULT Replacement::bringBack() {
  // Emptied before the work, so a second call does nothing even if this one fails.
  const auto old = std::move(old_);
  if (!old) return S_OK;
  return answer([&] {
    if (const std::wstring now = old->bringBack(); !now.empty()) name_ = now.c_str();
  });
}

HRESULT Replacement::giveUp() {
  const auto old = std::move(old_);
  return old ? answer([&] { old->giveUp(); }) : S_OK;
}

bool Replacement::isNewAt(const Place& place) const { return old_ && old_->isNewAt(place); }

std::wstring Replacement::newName(std::wstring_view beginning) {
  constexpr wchar_t kLetters[] = L"0123456789abcdef";
  thread_local std::random_device chance;
  std::wstring name(beginning);
  for (std::size_t i = 0; i < kDigits; ++i) name += kLetters[chance() % 16];
  return name;
}

bool Replacement::isAside(std::wstring_view name) {
  const std::size_t dot = name.rfind(L'.');  // on servers the owner stands in front
  if (dot != std::wstring_view::npos) name.remove_prefix(dot + 1);
  // Must fit newName: sixteen digits, small letters only. More may follow them.
  return name.starts_with(kAsidePrefix) && name.size() >= kAsidePrefix.size() + kDigits &&
         name.substr(kAsidePrefix.size(), kDigits).find_first_not_of(L"0123456789abcdef") ==
             std::wstring_view::npos;
}

std::wstring hiddenNameFor(store::WorkspaceStore& store, const std::wstring& name) {
  // With "owner.roads" on a server, 11 - 5 characters stay, and "owner." stands before the hidden
  // name.
  const std::wstring full = store.server() ? fullNameOf(store, name) : L"";
  return full.substr(0, full.size() - (full.empty() ? 0 : partsOf(store, name).name.size())) +
         Replacement::newName(kAsidePrefix);
}

}  // namespace qiro
