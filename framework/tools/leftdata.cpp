/*
 * Records the state of a table or raster when it is constructed, and later deletes the data only
 * if that state still holds. Files are compared one by one; a table in a geodatabase is judged by
 * its identity, its workspace and what others have written.
 */
#include "framework/tools/leftdata.h"

#include <algorithm>
#include <fstream>

#include "platform/com/answer.h"
#include "platform/geodatabase/table.h"
#include "platform/geodatabase/transaction.h"
#include "platform/os/files.h"
#include "platform/raster/rasterfiles.h"
#include "platform/raster/rasterstore.h"
#include "platform/text/filesystempath.h"

namespace qiro {
namespace {

// Itself first. None for tables of databases.
std::vector<std::wstring> filesAt(const Place& place) {
  if (place.kind() == DataKind::raster)
    return filesOfRaster(rastersOf(place.workspace().get()).pathOf(place.name().view()));
  std::vector<std::wstring> files;
  FileSystemPath path(place.path());
  for (const wchar_t* const ending : {L"dbf", L"shp", L"shx"})
    if (path.SetExtension(ending); place.isInFolder() && FileExists(path.view())) files.push_back(path.str());
  return files;
}

}  // namespace

LeftData::LeftData(const Place& place) : place_(place), workspace_(place.workspace()) {
  // Files without a state are left out, so `files_` may stay empty, and `isKnown` then says no.
  for (const std::wstring& file : filesAt(place))
    if (const auto state = FileState::of(toSystemPath(file))) files_.emplace_back(file, *state);
  const auto table = query<ITable>(place.open());
  if (!table || place.isInFolder()) return;
  recognises_ = recognitionOf(table.get());
  writesOfOthers_ = writesOfOthersNear(table.get());
  state_ = stateOfTable(table.get());
}

bool LeftData::isAsLeft() const {
  const auto isSame = [](const auto& file) {
    const std::filesystem::path path = toSystemPath(file.first);
    const std::ifstream opened(path);  // then drives of the network tell what it is now
    return FileState::of(path) == file.second;
  };
  // A file that has gone has no state, which equals no recorded one, so it counts as changed.
  if (!files_.empty()) return std::ranges::all_of(files_, isSame);
  const auto table = place_.lookedUp() ? query<ITable>(place_.open()) : nullptr;
  if (!table || !recognises_(*table) || !isSameObject(place_.workspace(), workspace_)) return false;
  // If the count of others' writes goes from 5 to 6, an unchanged `state_` still shows that they
  // wrote elsewhere. An empty one proves nothing, and the data stays.
  return writesOfOthersNear(table.get()) == writesOfOthers_ ||
         (!state_.empty() && stateOfTable(table.get()) == state_);
}

// Nobody else writes to a geodatabase between the question and the end.
void LeftData::remove() const {
  // Data that is no longer as it was left is passed over without an error.
  inTransaction(workspace_.get(), [&] {
    if (isAsLeft()) check(query<IDataset>(place_.open())->Delete());
  });
}

}  // namespace qiro
