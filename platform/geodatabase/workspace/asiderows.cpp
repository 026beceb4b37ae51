/*
 * Keeps notes of replaced data in the workspace's own store and ends a replacement one way or the
 * other. A row is written as a short text by keepAsideRow and read again by asideRows; comeBack
 * uses it to restore the old data, deleteOld to remove it, and putInPlace to move a draft to its
 * name. Notes of a second kind hold the state in which a run left a dataset, and isMade compares
 * them with the present state to tell the run's data from that of others. comeBack and deleteOld
 * change data and row in one transaction.
 */
#include "platform/geodatabase/workspace/asiderows.h"

#include <algorithm>
#include <cwchar>
#include <ranges>

#include "platform/com/answer.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/store/sharedtables.h"
#include "platform/geodatabase/store/tablestates.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/transaction.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/os/utf8.h"

namespace qiro {
namespace {

constexpr const wchar_t* kAside = L"aside";

// Null when somebody has deleted it by hand.
ComPtr<IDataset> openHidden(WorkspaceObject& workspace, const AsideRow& row) {
  if (row.type == kNothing) return nullptr;
  try {
    return workspace.openUnseen({row.hidden, row.type, L""});
  } catch (const Failure& failure) {
    // Only "not found" counts as deleted. Any other failure goes on to the caller, or a dataset
    // that merely cannot be opened now would lose its row.
    if (failure.code != STG_E_FILENOTFOUND) throw;
    return nullptr;
  }
}

std::wstring freeName(WorkspaceObject& workspace, const std::wstring& name) {
  const Place place = Place::of(static_cast<IWorkspace*>(&workspace));
  std::wstring candidate = name + L"_replaced";
  // For "roads" it tries "roads_replaced", then "roads_replaced2", "roads_replaced3" and so on
  // until one is free.
  for (int number = 2; !place.called(candidate.c_str()).isFree(); ++number)
    candidate = name + L"_replaced" + std::to_wstring(number);
  return candidate;
}

// Three cases for the name: the run's new data lies there and has to go, others' data lies there
// and stays, or nothing does. Answers the other name if the old data had to take one, else an
// empty string.
std::wstring putBack(WorkspaceObject& workspace, const AsideRow& row, const ComPtr<IDataset>& old) {
  store::WorkspaceStore& store = workspace.store();
  const auto lying = openIn(workspace, row.name);
  const bool isOfRun = lying && isMade(workspace, row.name), isOfOthers = lying && !isOfRun;
  std::wstring otherName;
  // Has to come after isMade above, as it may erase the very notes which that reads.
  forgetMade(store, row);
  if (old && isOfRun && store.server()) {
    // Others' views show the old table again.
    dynamic_cast<store::SharedTables&>(store).takeName(row.hidden, row.name);
  } else {
    if (isOfRun) check(lying->Delete());
    // Old data that the run itself had made is not worth a second name beside the data of others;
    // it is deleted instead.
    const bool isNeeded = old && !(isOfOthers && row.isOfRun);
    if (isNeeded && isOfOthers) otherName = freeName(workspace, row.name);
    if (isNeeded)
      check(old->Rename((isOfOthers ? otherName : row.name).c_str()));
    else if (old)
      check(old->Delete());
  }
  // The old data is the run's own and has its name again, so it is noted anew with its present
  // state.
  if (row.isOfRun && !isOfOthers) noteMade(workspace, row.name);
  return otherName;
}

}  // namespace

ComPtr<IDataset> openIn(WorkspaceObject& workspace, const std::wstring& name) {
  // A relationship class of the same name is passed over, and the search goes on.
  for (const store::DatasetInfo& dataset : workspace.datasetsNamed(name))
    if (dataset.type != qiroDTRelationshipClass) return workspace.openUnseen(dataset);
  return nullptr;
}

// "5 roads" waits, "5+ roads" too and was made by its run, "-5 roads" goes, and so does the draft "-5* roads". A stranger's
// geodatabase may say so of any table: only what has the name of one that steps aside is renamed or deleted.
std::vector<AsideRow> asideRows(store::WorkspaceStore& store) {
  std::vector<AsideRow> rows;
  for (const store::KeptObject& old : store.keptObjects(kAside) | std::views::reverse) {
    const std::wstring text = fromUtf8(old.bytes);
    const std::size_t blank = text.find(L' ');
    if (blank == std::wstring::npos || !Replacement::isAside(old.name)) continue;
    // The number ends at the first character that is no digit: "-5* roads" gives -5, so the type
    // is 5, decided and a draft. The name starts after the first blank and may have blanks itself.
    const long type = std::wcstol(text.c_str(), nullptr, 10);
    rows.push_back({old.name, text.substr(blank + 1), static_cast<qiroDatasetType>(std::abs(type)),
                    text.substr(0, blank).ends_with(L'+'), type < 0, text.substr(0, blank).ends_with(L'*')});
  }
  return rows;
}

void keepAsideRow(store::WorkspaceStore& store, const AsideRow& row) {
  const std::wstring type = (row.isDecided ? L"-" : L"") + std::to_wstring(row.type);
  // There is room for one mark only, and that of a draft goes first.
  store.keepObject(kAside, {row.hidden, L"",
                            toUtf8(type +
                                   (row.isDraft   ? L"* "
                                    : row.isOfRun ? L"+ "
                                                  : L" ") +
                                   row.name)});
}
void forgetAsideRow(store::WorkspaceStore& store, const AsideRow& row) {
  store.keepObject(kAside, {row.hidden, L"", ""});
}
bool hasAsideRow(store::WorkspaceStore& store, const AsideRow& row) {
  return std::ranges::count(store.keptObjects(kAside), row.hidden, &store::KeptObject::name) > 0;
}

// Falls back to the state of the part where the store knows no table states or has none for this
// name. An empty answer means no state: then noteMade writes nothing and isMade says no.
static std::string stateOf(WorkspaceObject& workspace, const std::wstring& name) {
  auto* const tables = dynamic_cast<store::TableStates*>(&workspace.store());
  const std::string table = tables ? tables->stateOf(name) : std::string();
  return table.empty() ? workspace.stateOfPart(name) : table;
}

void noteMade(WorkspaceObject& workspace, const std::wstring& name) {
  if (const std::string state = stateOf(workspace, name); !state.empty())
    workspace.store().keepObject(store::kMade, {name, L"", state});
}
void followMade(WorkspaceObject& workspace, const std::wstring& name) { stateOf(workspace, name); }
// The name alone is not enough: once the state differs from the noted one, the data no longer
// counts as the run's.
bool isMade(WorkspaceObject& workspace, const std::wstring& name) {
  const std::string state = stateOf(workspace, name);
  return !state.empty() &&
         std::ranges::any_of(workspace.store().keptObjects(store::kMade), [&](const store::KeptObject& made) {
           return equalNoCase(made.name, name) && made.bytes == state;
         });
}
// If two undecided rows wait for "roads", deciding one keeps the notes, and deciding the last
// erases them. The row itself is left out of the search, so it does not matter whether it has been
// forgotten already.
void forgetMade(store::WorkspaceStore& store, const AsideRow& decided) {
  const bool isFirst = std::ranges::none_of(asideRows(store), [&](const AsideRow& other) {
    return other.hidden != decided.hidden && !other.isDecided && equalNoCase(other.name, decided.name);
  });
  if (!isFirst) return;
  for (const store::KeptObject& made : store.keptObjects(store::kMade))
    if (equalNoCase(made.name, decided.name)) store.keepObject(store::kMade, {made.name, L"", ""});
}

std::wstring comeBack(WorkspaceObject& workspace, const AsideRow& row) {
  std::wstring otherName;
  inTransaction(&workspace, [&] {
    store::WorkspaceStore& store = workspace.store();
    if (!hasAsideRow(store, row)) return;
    const auto old = openHidden(workspace, row);
    // With the old data deleted by hand there is nothing to restore, and the new data stays where
    // it is.
    const bool isDeleted = !old && row.type != kNothing;
    if (isDeleted)
      forgetMade(store, row);
    else
      otherName = putBack(workspace, row, old);
    forgetAsideRow(store, row);
  });
  return otherName;
}

// Renames the draft if its name is free, and otherwise lets it take the place of what lies there.
void putInPlace(WorkspaceObject& workspace, const AsideRow& row) {
  forgetAsideRow(workspace.store(), row);
  if (workspace.datasetsNamed(row.name).empty())
    workspace.store().rename(row.hidden, row.type, row.name);
  else
    workspace.takePlace(row.hidden, row.name, L"");
}

void deleteOld(WorkspaceObject& workspace, const AsideRow& row) {
  inTransaction(&workspace, [&] {
    // Who still has a draft open may call it by the output's name.
    if (row.isDraft && workspace.store().isNameTaken(row.hidden))
      workspace.removeTables(row.hidden, row.type);
    else if (const auto old = row.isDraft ? nullptr : openHidden(workspace, row))
      check(old->Delete());
    // Within the transaction, so that the row stays if the deletion throws.
    forgetAsideRow(workspace.store(), row);
  });
}

}  // namespace qiro
