/*
 * Turns a source path into its place under the release folder, so that things below one root keep
 * their positions to each other. `keep` has to come before `of`. A path in the home folder goes to
 * the same relative place in the release; one outside goes by its root, whose name in the release
 * `places_` remembers for later calls. Asking for a place may also create folders on disk.
 */
#include "src/consolidation/keptplaces.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>

#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/os/utf8.h"

namespace qiro::consolidation {
namespace {

namespace fs = std::filesystem;

// What every machine has, and the folders of its users: who names one of these means what lies there.
bool isEverybodys(const fs::path& folder) {
  for (const char* const known :
       {"/", "/home", "/media", "/mnt", "/opt", "/root", "/srv", "/tmp", "/var", "/var/tmp"})
    if (folder == known) return true;
  const char* const home = std::getenv("HOME");
  return folder.parent_path() == "/home" || (home && *home && folder == fs::path(home).lexically_normal());
}

// By text alone: ".." is folded and links are not followed. A trailing slash has to go, since
// "/data/" and "/data" compare as different paths.
fs::path normal(const std::wstring& path) {
  const fs::path whole = fs::absolute(toSystemPath(path)).lexically_normal();
  return whole.has_filename() ? whole : whole.parent_path();  // "/data/"
}

bool isIn(const fs::path& path, const fs::path& folder) {
  return isWrittenIn(fromUtf8(path.string()), fromUtf8(folder.string()));
}

// The folder that stands beside the toolbox's, or else the first one that is not everybody's.
fs::path rootOf(const fs::path& path, const fs::path& home) {
  fs::path common, root;
  for (auto [own, other] = std::pair(path.begin(), home.begin());
       own != path.end() && other != home.end() && *own == *other; ++own, ++other)
    common /= *own;
  for (const fs::path& part : path) {
    root /= part;
    // With home "/home/ann/tools", "/home/bob/gis/a.shp" shares only "/home", so the root is
    // "/home/bob/gis": "/home/bob" is still a user's whole folder.
    if (isEverybodys(common) ? !isEverybodys(root) : !isIn(common, root)) return root;
  }
  return {};
}

// Folders may differ in letter case alone: one that is not made yet would be taken for the other.
void makeBesideNamesake(const fs::path& folder) {
  std::error_code ignored;  // who writes there tells
  if (fs::exists(folder, ignored)) return;
  // Parents come first because create_directory makes one level only; the recursion ends at a
  // folder that exists.
  makeBesideNamesake(folder.parent_path());
  if (isFolder(fromUtf8(folder.string()))) fs::create_directory(folder, ignored);
}

String placeFor(const fs::path& source, const fs::path& place) {
  std::error_code ignored;
  makeBesideNamesake(fs::is_directory(source, ignored) ? place : place.parent_path());
  return fromUtf8(place.string());
}

}  // namespace

void KeptPlaces::keep(const String& root, const String& release) {
  if (!areKept()) home_ = fromUtf8(normal(root.str()).string()), release_ = release.str();
}

String KeptPlaces::of(const String& path) {
  if (!areKept() || path.IsEmpty()) return {};
  const fs::path whole = normal(path.str()), home = toSystemPath(home_), release = toSystemPath(release_);
  if (whole == home) return release_;
  if (isIn(whole, home)) return placeFor(whole, release / whole.lexically_relative(home));
  // A folder that holds home gets no root, and so no place.
  const fs::path root = isIn(home, whole) ? fs::path() : rootOf(whole, home);
  if (root.empty()) return {};
  const auto [place, isNew] = places_.try_emplace(fromUtf8(root.string()));
  const std::string name = root.filename().string();
  // Names in home count even before they are packed, as their place in the release is theirs;
  // `places_` covers names given out but not yet on disk.
  const auto isTaken = [&](const std::string& wanted) {
    const std::wstring there = fromUtf8((release / wanted).string());
    const auto isThere = [&](const auto& known) { return known.second == there; };
    return fs::exists(home / wanted) || fs::exists(release / wanted) || std::ranges::any_of(places_, isThere);
  };
  if (isNew) {
    std::string free = name;
    // A second "data" becomes "data1", a third "data2".
    for (int i = 1; isTaken(free); ++i) free = name + std::to_string(i);
    place->second = fromUtf8((release / free).string());
  }
  const fs::path there = toUtf8(place->second);
  // The root relative to itself is ".", which would end the place in "/.".
  return placeFor(whole, whole == root ? there : there / whole.lexically_relative(root));
}

}  // namespace qiro::consolidation
