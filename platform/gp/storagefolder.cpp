#include "platform/gp/storagefolder.h"

#include <utility>

#include "platform/text/relativepath.h"

namespace qiro {
namespace {
thread_local String folder;

bool isMarked(const String& path) { return path.StartsWith(L".\\") || path.StartsWith(L"..\\"); }
}  // namespace

StorageFolder::StorageFolder(const String& here) : before_(std::exchange(folder, here)) {
  if (!here.IsEmpty()) layers_.emplace(here + L"/file", true);
}
StorageFolder::~StorageFolder() { folder = before_; }

const String& StorageFolder::current() { return folder; }

// Marked by a dot and a separator at its beginning: other texts may be names without a folder.
String StorageFolder::stored(const String& path) {
  String relative;
  if (folder.IsEmpty() || path.IsEmpty() || !ConvertToRelativePath(folder, path, relative)) return path;
  if (relative == L"." || relative == L"..") return relative + L"\\";
  return isMarked(relative) ? relative : L".\\" + relative;
}

String StorageFolder::found(const String& path) {
  String full;
  return isMarked(path) && !folder.IsEmpty() && ConvertToFullPath(folder, path, full) ? full : path;
}

}  // namespace qiro
