/*
 * Collects clauses about what was lost and hands them on as sentences that begin with a dataset's
 * name. Each Losses object becomes the thread's current one and gives way to the outer one when it
 * ends; one nested directly in another of the same dataset writes to that one's list. Plain
 * clauses are told at once, while counted ones wait in a Tally until done().
 */
#include "platform/com/losses.h"

#include <algorithm>
#include <atomic>
#include <utility>

namespace qiro {
namespace {

// Top of a chain linked through outer_, so these objects must end in reverse order, on the thread
// that made them.
thread_local Losses* current = nullptr;
thread_local Tally* tally = nullptr;  // of who writes rows one by one
std::atomic<void (*)(const std::wstring&)> commonTeller = nullptr, commonNoteTeller = nullptr;

}  // namespace

void Losses::tellThrough(void (*losses)(const std::wstring& sentence),
                         void (*notes)(const std::wstring& sentence)) {
  commonTeller = losses, commonNoteTeller = notes;
}

void Tally::add(const std::wstring& field, const std::wstring& what, const Row& row) {
  // The row number is asked for at the first occurrence only; -1 stands for no known row.
  const auto known = std::ranges::find_if(
      counts_, [&](const Count& count) { return count.field == field && count.what == what; });
  if (known != counts_.end())
    ++known->times;
  else
    counts_.push_back({field, what, 1, row ? row() : -1});
}

std::vector<Tally::Told> Tally::take() {
  std::vector<Told> all;
  // Empties the tally while reading it, so nothing is told twice. Three counts of "cut" for POP,
  // first in row 7, give "3 values of 'POP' were cut: the first time in row 7".
  for (const Count& count : std::exchange(counts_, {})) {
    const bool single = count.times == 1;
    std::wstring clause = std::to_wstring(count.times);
    if (count.field.empty())
      clause += single ? L" row" : L" rows";
    else
      clause += (single ? L" value of '" : L" values of '") + count.field + L"'";
    clause += (single ? L" was " : L" were ") + count.what;
    if (count.firstRow >= 0)
      clause += (single ? L": in row " : L": the first time in row ") + std::to_wstring(count.firstRow);
    all.push_back({count.field, std::move(clause)});
  }
  return all;
}

// list_ reads outer_, so outer_ must be initialized first. Only the directly enclosing object is
// compared: in A, B, A the inner A starts its own list.
Losses::Losses(std::wstring dataset, Teller losses, Teller notes)
    : dataset_(std::move(dataset)),
      teller_(std::move(losses)),
      noteTeller_(std::move(notes)),
      outer_(std::exchange(current, this)),
      list_(outer_ && outer_->dataset_ == dataset_ ? outer_->list_ : *this) {}

Losses::~Losses() { current = outer_; }

bool Losses::areHeard() { return current; }
bool Losses::areCounted() { return current || tally; }
bool Losses::areOf(const std::wstring& dataset) { return current && current->dataset_ == dataset; }

// Puts a row in front for its scope and restores the outer one after. Without a listener it does
// nothing.
Losses::Row::Row(Tally::Row number) : list_(current ? &current->list_ : nullptr) {
  if (list_) outer_ = std::exchange(list_->row_, std::move(number));
}
Losses::Row::~Row() {
  if (list_) list_->row_ = std::move(outer_);
}

// Silences tell() and note() for its scope; counts go to `rows`, or nowhere when that is null.
Losses::Unheard::Unheard(Tally* rows)
    : list_(std::exchange(current, nullptr)), rows_(std::exchange(tally, rows)) {}
Losses::Unheard::~Unheard() { current = list_, tally = rows_; }

void Losses::tell(const std::wstring& clause) {
  if (current) current->list_.say(clause, current->list_.dataset_);
}

void Losses::note(const std::wstring& clause) {
  if (current) current->list_.say(clause, current->list_.dataset_, Kind::note);
}

void Losses::missing(const std::vector<std::wstring>& things) {
  if (things.empty()) return;
  std::wstring all;
  for (const std::wstring& thing : things) all += (all.empty() ? L"" : L", ") + thing;
  tell(L"the copy does not have " + all);
}

// A listening Losses comes before the thread's tally, which gets no row number.
void Losses::count(const std::wstring& field, const std::wstring& what) {
  if (current)
    current->list_.counts_.add(field, what, current->list_.row_);
  else if (tally)
    tally->add(field, what);
}
void Losses::countRow(const std::wstring& what) { count({}, what); }

void Losses::done() {
  if (&list_ != this) return;  // who opened the list knows when its copy is whole
  // The destructor does not do this: counts stay untold unless done() is called on the object that
  // owns the list.
  for (const auto& [field, clause] : counts_.take()) {
    const auto owner = owners_.find(field);
    say(clause, owner == owners_.end() ? dataset_ : owner->second);
  }
}

void Losses::belongs(const std::wstring& field, const std::wstring& dataset) {
  list_.owners_[field] = dataset;
}

void Losses::say(const std::wstring& clause, const std::wstring& dataset, Kind kind) {
  // Each clause is told once per list, whatever its dataset or kind.
  if (!told_.insert(clause).second) return;
  // A reason at the end brings its own full stop.
  const std::wstring sentence = dataset + L": " + clause + (clause.ends_with(L'.') ? L"" : L".");
  const bool isNote = kind == Kind::note;
  // One teller of its own is enough to shut out both common ones: with only a loss teller, notes
  // go nowhere.
  if (teller_ || noteTeller_) {
    if (const Teller& own = isNote ? noteTeller_ : teller_) own(sentence);
  } else if (const auto common = (isNote ? commonNoteTeller : commonTeller).load()) {
    common(sentence);
  }
}

}  // namespace qiro
