/*
 * Gives PROJ a set of file functions that open plain files for reading, and only those inside the
 * folders of PROJ's own search path. keepToFilesOfProj sets them on one context.
 * keepOthersToFilesOfProj reaches contexts made elsewhere through the file finder of the default
 * context, which later contexts take over: when one first looks for a file, findNothing sets the
 * functions on it.
 */
#include "platform/geometry/projfiles.h"

#include <proj.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstdio>
#include <mutex>
#include <sstream>
#include <string>
#include <vector>

#include "platform/os/canonicalpath.h"
#include "platform/os/utf8.h"

namespace qiro {
namespace {

using File = PROJ_FILE_HANDLE;

std::FILE* of(File* file) { return reinterpret_cast<std::FILE*>(file); }

// The list is never freed, so it still stands while other statics are destroyed at exit. A search
// path of /a:/b gives two folders.
const std::vector<std::wstring>& folders() {
  static const auto* const all = [] {
    auto* const found = new std::vector<std::wstring>;
    std::istringstream paths(proj_info().searchpath);
    for (std::string path; std::getline(paths, path, ':');) found->push_back(fromUtf8(path));
    return found;
  }();
  return *all;
}

bool isOwn(const char* path) {
  struct stat status;
  // stat looks at the file without opening it, so a pipe is turned down before fopen could wait on
  // it. Folders and missing files fail here too.
  return ::stat(path, &status) == 0 && S_ISREG(status.st_mode) &&
         std::ranges::any_of(folders(), [name = fromUtf8(path)](const std::wstring& folder) {
           return isWrittenIn(name, folder);
         });
}

File* open(PJ_CONTEXT*, const char* path, PROJ_OPEN_ACCESS access, void*) {
  const bool isRead = access == PROJ_OPEN_ACCESS_READ_ONLY && isOwn(path);
  return reinterpret_cast<File*>(isRead ? std::fopen(path, "rbe") : nullptr);
}
std::size_t read(PJ_CONTEXT*, File* file, void* bytes, std::size_t size, void*) {
  return std::fread(bytes, 1, size, of(file));
}
int seek(PJ_CONTEXT*, File* file, long long offset, int whence, void*) {
  // PROJ takes nonzero for success, where fseeko gives 0.
  return ::fseeko(of(file), offset, whence) == 0;
}
unsigned long long tell(PJ_CONTEXT*, File* file, void*) {
  return static_cast<unsigned long long>(::ftello(of(file)));
}
void close(PJ_CONTEXT*, File* file, void*) { std::fclose(of(file)); }
int exists(PJ_CONTEXT*, const char* path, void*) { return isOwn(path); }

// Nothing is written.
std::size_t write(PJ_CONTEXT*, File*, const void*, std::size_t, void*) { return 0; }
int refuse(PJ_CONTEXT*, const char*, void*) { return 0; }
int refuseName(PJ_CONTEXT*, const char*, const char*, void*) { return 0; }

// Each new context asks this first, for its settings; what it answers changes nothing.
const char* findNothing(PJ_CONTEXT* context, const char*, void*) {
  keepToFilesOfProj(context);
  return nullptr;
}

}  // namespace

void keepToFilesOfProj(PJ_CONTEXT* context) {
  static constexpr PROJ_FILE_API kFiles = {1,     open,   read,   write,  seek,      tell,
                                           close, exists, refuse, refuse, refuseName};
  proj_context_set_fileapi(context, &kFiles, nullptr);
}

void keepOthersToFilesOfProj() {
  static std::once_flag once;
  std::call_once(once, [] {
    folders();  // asks PROJ itself
    proj_context_set_file_finder(nullptr, &findNothing, nullptr);
  });
}

}  // namespace qiro
