/*
 * Counts the refused, diverted and lost rows of a thread and words them for Losses. Each object
 * becomes the receiver when made and puts the former one back when it goes, so they must go in
 * reverse order. Counts reach the innermost object alone; without one, refused and diverted rows
 * are told at once.
 */
#include "platform/geodatabase/refusedrows.h"

#include <utility>

#include "platform/com/losses.h"

namespace qiro {
namespace {

thread_local RefusedRows* current = nullptr;

constexpr const wchar_t* kDecided = L"a trigger or rule of its own has decided so";

std::wstring rowsWere(std::int64_t rows, const std::wstring& among, bool isOne) {
  return std::to_wstring(rows) + among + (isOne ? L" row was " : L" rows were ");
}
void tellRefused(std::int64_t rows, std::int64_t given, const std::wstring& why) {
  const std::wstring among = given > 0 ? L" of " + std::to_wstring(given) : L"";
  // One refused of five given reads "1 of 5 rows were refused", one with none given "1 row was
  // refused".
  if (rows > 0) Losses::tell(rowsWere(rows, among, (given > 0 ? given : rows) == 1) + L"refused: " + why);
}
void tellDiverted(std::int64_t rows) {
  if (rows > 0) Losses::tell(rowsWere(rows, L"", rows == 1) + L"not put into the table: " + kDecided);
}

}  // namespace

RefusedRows::RefusedRows() : outer_(std::exchange(current, this)) {}
RefusedRows::~RefusedRows() { current = outer_; }

void RefusedRows::add(std::int64_t rows, const std::wstring& why, const std::vector<std::int64_t>& toldIds) {
  if (!current) return tellRefused(rows, 0, why);
  // The first reason stands for all that follow.
  if (current->count_ == 0) current->why_ = why;
  current->count_ += rows;
  current->toldIds_.insert(current->toldIds_.end(), toldIds.begin(), toldIds.end());
}
void RefusedRows::addDiverted(std::int64_t rows, bool areLost) {
  if (!current) return tellDiverted(rows);
  current->diverted_ += rows;
  if (areLost) addLost(rows);
}
void RefusedRows::addLost(std::int64_t rows) {
  if (current) current->lost_ += rows;
}

std::wstring RefusedRows::why() const { return count_ > 0 ? why_ : std::wstring(kDecided) + L"."; }

void RefusedRows::tell(std::int64_t given) const {
  tellRefused(count_, given, why_);
  tellDiverted(diverted_);
}

}  // namespace qiro
