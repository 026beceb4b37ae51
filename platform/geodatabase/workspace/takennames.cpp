#include "platform/geodatabase/takennames.h"

#include "platform/com/answer.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/workspace/fullname.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/os/files.h"
#include "platform/os/foldernames.h"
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
    const FileNames files = fileNamesIn(toSystemPath(place.holder().path().view()), error);
    for (const std::wstring& file : *files) {
      const std::wstring name = lower(file);
      names_.insert(name);
      // Their parts belong together, and outputs may be named without an ending.
      if (!name.ends_with(L".shp") && !name.ends_with(L".dbf")) continue;
      const std::wstring stem = name.substr(0, name.size() - 4);
      names_.insert(stem + L".shp");
      names_.insert(stem);
    }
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

bool TakenNames::has(const String& name) const { return names_.contains(lower(name.view())); }

}  // namespace qiro
