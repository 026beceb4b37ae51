#include "platform/geodatabase/takennames.h"

#include "platform/com/answer.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/workspace/fullname.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/os/files.h"
#include "platform/os/utf8.h"
#include "platform/text/filesystempath.h"

namespace qiro {
namespace {

std::wstring lower(std::wstring_view text) {
  String folded(text);
  folded.MakeLower();
  return folded.str();
}

}  // namespace

TakenNames::TakenNames(const Place& place) {
  const KeptError quiet;  // what cannot be read is found out name by name
  if (place.isInFolder()) {
    std::error_code error;
    files_ = FolderNames::in(toSystemPath(place.holder().path().view()), error);
    return;
  }
  // A geodatabase has each name once; the rasters of a catalog have names of their own.
  const auto workspace = place.workspace();
  auto* const own = dynamic_cast<WorkspaceObject*>(workspace.get());
  if (!own || place.holder().kind() == DataKind::catalog) return;
  answer([&] {
    const std::wstring owner = lower(fullNameOf(own->store(), L"x"));  // on servers names begin with it
    for (const store::DatasetInfo& dataset : own->allDatasets()) {
      const std::wstring name = lower(dataset.name);
      names_.insert(name);
      if (name.starts_with(std::wstring_view(owner).substr(0, owner.size() - 1)))
        names_.insert(name.substr(owner.size() - 1));
    }
    return S_OK;
  });
}

bool TakenNames::has(const String& name) const {
  if (!files_) return names_.contains(lower(name.view()));
  // The parts of a dataset belong together, and outputs may be named without an ending.
  const std::string file = toUtf8(lower(name.view()));
  const std::string stem = file.ends_with(".shp") ? file.substr(0, file.size() - 4) : file;
  return files_->hasFileNoCase(file) || files_->hasFileNoCase(stem + ".shp") ||
         files_->hasFileNoCase(stem + ".dbf");
}

}  // namespace qiro
