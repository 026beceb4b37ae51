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
  for (const std::wstring& file : filesAt(place))
    if (const auto state = FileState::of(toSystemPath(file))) files_.emplace_back(file, *state);
  const auto table = query<ITable>(place.open());
  if (!table || place.isInFolder()) return;
  recognises_ = recognitionOf(table.get());
  writesOfOthers_ = writesOfOthersNear(table.get());
}

bool LeftData::isThere() const {
  if (!place_.lookedUp()) return false;
  if (files_.empty()) {
    const auto table = query<ITable>(place_.open());
    return table && recognises_(*table);
  }
  const auto files = filesAt(place_);
  const auto now = files.empty() ? std::nullopt : FileState::of(toSystemPath(files.front()));
  return now && now->device == files_.front().second.device && now->number == files_.front().second.number;
}

bool LeftData::isUntouched() const {
  const auto isAsLeft = [](const auto& file) {
    const std::filesystem::path path = toSystemPath(file.first);
    const std::ifstream opened(path);  // then drives of the network tell what it is now
    return FileState::of(path) == file.second;
  };
  if (!files_.empty()) return std::ranges::all_of(files_, isAsLeft);
  return isSameObject(place_.workspace(), workspace_) &&
         writesOfOthersNear(query<ITable>(place_.open()).get()) == writesOfOthers_;
}

// Nobody else writes to a geodatabase between the question and the end.
bool LeftData::remove() const {
  bool isGone = false;
  inTransaction(workspace_.get(), [&] {
    isGone = !isThere();
    if (isGone || !isUntouched()) return;
    check(query<IDataset>(place_.open())->Delete());
    isGone = true;
  });
  return isGone;
}

}  // namespace qiro
