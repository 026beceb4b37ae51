/*
 * Decides in which forms a file's path goes into a document and which form counts on reading.
 * Scope objects set thread-local state when made and put the outer value back when destroyed, so
 * they must nest and end on their own thread. StoredPath consults that state, and WritePath and
 * ReadPath carry its two strings through a stream, the full path first.
 */
#include "platform/text/documentplace.h"

#include <filesystem>

#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/text/addresssecrets.h"
#include "platform/text/objectstream.h"
#include "platform/text/relativepath.h"

namespace qiro {
namespace {

thread_local const DocumentPlace* current = nullptr;
thread_local bool relativePart = false;
thread_local std::set<String> cleanedAddresses;

// The file itself need not be there yet.
String folderOf(const String& file) {
  const std::size_t end = file.view().find_last_of(L"/\\");
  const bool isName = end == std::wstring_view::npos;
  // In "/a.doc" the separator is at 0; the minimum of 1 keeps "/" rather than an empty folder.
  const auto folder =
      toSystemPath(isName ? std::wstring_view(L".") : file.view().substr(0, std::max<std::size_t>(end, 1)));
  // The added "file" gives parent_path a last part to strip, so "." or a closing separator does
  // not stay in the folder.
  return fromUtf8((std::filesystem::absolute(folder) / "file").lexically_normal().parent_path().string());
}

}  // namespace

thread_local const String* TravellingFolder::folder_ = nullptr;

DocumentPlace::DocumentPlace(const String& document, bool relativePaths)
    : outer_(std::exchange(current, this)), folder_(folderOf(document)), relative_(relativePaths) {}
DocumentPlace::~DocumentPlace() { current = outer_; }

// A nested part can only switch relative paths on; `false` inside a relative part changes nothing.
RelativePart::RelativePart(bool relative) : outer_(std::exchange(relativePart, relativePart || relative)) {}
RelativePart::~RelativePart() { relativePart = outer_; }

TravellingFolder::TravellingFolder(const String& folder) : outer_(folder_), own_(wholePath(folder.view())) {
  // The pointer leads into this object, so it is valid only until the destructor puts the outer
  // one back.
  folder_ = &own_;
}
TravellingFolder::~TravellingFolder() { folder_ = outer_; }
bool TravellingFolder::holds(const String& path) {
  return folder_ && isWrittenIn(path.view(), folder_->view());
}
String TravellingFolder::cleaned(const String& text) {
  return withoutSecrets(text, [](const String& address) { cleanedAddresses.insert(address); });
}
std::set<String> TravellingFolder::takeCleanedAddresses() { return std::exchange(cleanedAddresses, {}); }

StoredPath::StoredPath(const String& path) : full(path) {
  if (path.IsEmpty() || !current) return;
  const bool travels = TravellingFolder::holds(path);
  // Inside a travelling folder only the file's place decides; the document's setting and
  // `relativePart` no longer count.
  const bool isRelative = TravellingFolder::isSaved() ? travels : current->relative_ || relativePart;
  // The full path is dropped only after the conversion has succeeded, so there is still a path to
  // store when it fails.
  if (isRelative && ConvertToRelativePath(current->folder_, path, relative) && travels) full.Empty();
}

String StoredPath::found() const {
  String moved;
  if (relative.IsEmpty() || !current || !ConvertToFullPath(current->folder_, relative, moved)) return full;
  // With both forms known, the moved file wins only if it exists. Without a full path it is
  // answered unchecked.
  return full.IsEmpty() || FileExists(moved.view()) ? moved : full;
}

String pathInDocument(const String& path) {
  StoredPath stored;
  stored.relative = path;
  const String found = path.IsEmpty() ? path : stored.found();
  return found.IsEmpty() ? path : found;
}

HRESULT WritePath(IStream* stream, const String& path) {
  StoredPath stored(path);
  String unused;
  // A path that cannot be made relative even to itself is taken to be relative already and is
  // stored unchanged.
  const bool isRelative = !path.IsEmpty() && !ConvertToRelativePath(path, path, unused);
  if (isRelative) stored.full.Empty(), stored.relative = path;
  RETURN_IF_FAILED(WriteString(stream, stored.full));
  return WriteString(stream, stored.relative);
}
HRESULT ReadPath(IStream* stream, String& path) {
  StoredPath stored;
  RETURN_IF_FAILED(ReadString(stream, stored.full));
  RETURN_IF_FAILED(ReadString(stream, stored.relative));
  path = stored.found();
  return S_OK;
}

}  // namespace qiro
