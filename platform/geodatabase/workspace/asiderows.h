// What a geodatabase notes of runs that replace its data, so that whoever comes after their death can end
// them.
//
// A row "aside" is the record of one replacement. Whoever takes it away has ended the run: one that does not
// find its own fails. A row "made" says in which state a run has left what lies in the place by now; in any
// other state that is somebody else's, and stays.
#pragma once

#include <string>
#include <vector>

#include "platform/geodatabase/dataset.h"
#include "platform/geodatabase/store/rowstore.h"

namespace qiro {

class WorkspaceObject;

inline constexpr auto kNothing = static_cast<qiroDatasetType>(0);  // none lay there

struct AsideRow {
  std::wstring hidden;              // the old dataset's name as long as it waits
  std::wstring name;                // its own
  qiroDatasetType type = kNothing;  // what it is
  bool isOfRun = false;             // its own run had made it before
  bool isDecided = false;           // the new data counts, and this goes
  bool isDraft = false;             // the new data waits, and not the old: it goes with a run that dies
};

std::vector<AsideRow> asideRows(store::WorkspaceStore& store);  // the youngest first
void keepAsideRow(store::WorkspaceStore& store, const AsideRow& row);
void forgetAsideRow(store::WorkspaceStore& store, const AsideRow& row);
bool hasAsideRow(store::WorkspaceStore& store, const AsideRow& row);

// What lies there has just been made by the run of this process.
void noteMade(WorkspaceObject& workspace, const std::wstring& name);
// What this process writes to it from now on is the run's too.
void followMade(WorkspaceObject& workspace, const std::wstring& name);
bool isMade(WorkspaceObject& workspace, const std::wstring& name);
// Once the replacement of the row is decided. The first new data stays the run's as long as what it replaced
// still waits.
void forgetMade(store::WorkspaceStore& store, const AsideRow& decided);

// The table or raster of a name, to be renamed or deleted; null for none.
ComPtr<IDataset> openIn(WorkspaceObject& workspace, const std::wstring& name);

// The old data gets its name back from what the run has made, or is called "…_replaced" where others have put
// something: then this is answered. Nothing happens to a run that somebody has ended.
std::wstring comeBack(WorkspaceObject& workspace, const AsideRow& row);
void deleteOld(WorkspaceObject& workspace, const AsideRow& row);
// The draft of the row takes its place, also of nothing. In a transaction of the caller.
void putInPlace(WorkspaceObject& workspace, const AsideRow& row);

}  // namespace qiro
