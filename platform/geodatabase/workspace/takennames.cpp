#include "platform/geodatabase/takennames.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <optional>
#include <string_view>

#include "platform/com/answer.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/workspace/fullname.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/os/files.h"
#include "platform/os/smallletters.h"
#include "platform/os/utf8.h"
#include "platform/text/filesystempath.h"

namespace qiro {
namespace {

// The files that take a name in a folder: the parts of a dataset belong together, and outputs may be named
// without an ending.
std::array<std::string, 3> filesOf(const std::string& name) {
  const std::string stem = name.ends_with(".shp") ? name.substr(0, name.size() - 4) : name;
  return {name, stem + ".shp", stem + ".dbf"};
}

// "7", and not "07".
std::optional<std::size_t> numberIn(std::string_view text) {
  std::size_t number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  const bool isWhole = error == std::errc() && end == text.data() + text.size();
  return isWhole && (text == "0" || text.front() != '0') ? std::optional(number) : std::nullopt;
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
    // On servers names begin with it.
    const std::string owner = inSmallLetters(toUtf8(fullNameOf(own->store(), L"x")));
    for (const store::DatasetInfo& dataset : own->allDatasets()) {
      const std::string name = inSmallLetters(toUtf8(dataset.name));
      names_.insert(name);
      if (name.starts_with(std::string_view(owner).substr(0, owner.size() - 1)))
        names_.insert(name.substr(owner.size() - 1));
    }
    return S_OK;
  });
}

bool TakenNames::has(const String& name) const {
  const std::string wanted = inSmallLetters(toUtf8(name.view()));
  if (!files_) return names_.contains(wanted);
  return std::ranges::any_of(filesOf(wanted), [&](const auto& file) { return files_->hasFileNoCase(file); });
}

std::vector<bool> TakenNames::numbers(const String& before, const String& after) const {
  const std::string start = inSmallLetters(toUtf8(before.view())), end = inSmallLetters(toUtf8(after.view()));
  std::vector<bool> taken;
  const auto note = [&](std::string_view name, std::string_view ending) {
    if (name.size() <= start.size() + ending.size() || !name.starts_with(start) || !name.ends_with(ending))
      return false;
    const auto number = numberIn(name.substr(start.size(), name.size() - start.size() - ending.size()));
    // As many names leave one of as many numbers free.
    if (number && *number < taken.size()) taken[*number] = true;
    return number.has_value();
  };
  if (files_) {
    taken.resize(files_->count());
    files_->eachFileNoCase([&, endings = filesOf(end)](std::string_view name) {
      std::ranges::any_of(endings, [&](const std::string& ending) { return note(name, ending); });
    });
  } else {
    taken.resize(names_.size());
    for (const std::string& name : names_) note(name, end);
  }
  return taken;
}

}  // namespace qiro
