/*
 * Gives GDAL a read-only file system whose names are real paths behind a prefix. Its callbacks are
 * handed no object, so a thread-local pointer leads them to the WatchedFiles of the calling
 * thread, against whose raster each opening is checked. prepare() has to have run before a name
 * with the prefix is used.
 */
#include "platform/raster/gdal/watchedfiles.h"

#include <cpl_vsi.h>

#include <cerrno>
#include <cstdio>

#include "platform/datafiles/ownfiles.h"
#include "platform/datafiles/sharedfiles.h"
#include "platform/os/files.h"

namespace qiro::raster {
namespace {

constexpr std::string_view kPrefix = "/vsiqirowatched/";
thread_local WatchedFiles* watching = nullptr;

}  // namespace

// Who opens a pipe waits for its writer, so nothing foreign is touched at all.
void* openWatched(void*, const char* file, const char*) {
  errno = ENOENT;
  VSIStatBufL status;
  // A file that does not exist ends here, so it is not noted as foreign.
  if (!watching || VSIStatL(file, &status) != 0) return nullptr;
  const std::wstring place = fromUtf8(file);
  if (isOwnFile(watching->raster_, place)) return std::fopen(file, "rbe");
  if (watching->foreign_.empty() && !isOfNamesake(toUtf8(watching->raster_), file))
    watching->foreign_ = place;
  return nullptr;
}

namespace {

FILE* fileOf(void* opened) { return static_cast<FILE*>(opened); }

// Foreign files are found here too: a driver may then try to open one, which openWatched refuses
// and notes.
int stateOf(void*, const char* file, VSIStatBufL* status, int) {
  return watching ? VSIStatL(file, status) : -1;
}
vsi_l_offset tell(void* file) { return static_cast<vsi_l_offset>(::ftello(fileOf(file))); }
int seek(void* file, vsi_l_offset place, int from) {
  return ::fseeko(fileOf(file), static_cast<off_t>(place), from);
}
std::size_t read(void* file, void* bytes, std::size_t size, std::size_t count) {
  return std::fread(bytes, size, count, fileOf(file));
}
int isAtEnd(void* file) { return std::feof(fileOf(file)); }
int close(void* file) { return std::fclose(fileOf(file)); }

}  // namespace

// One object at a time for a thread: a second would take over the pointer, and the end of either
// clears it for both.
WatchedFiles::WatchedFiles(const std::wstring& raster) : raster_(raster) { watching = this; }
WatchedFiles::~WatchedFiles() { watching = nullptr; }

std::string WatchedFiles::name() const { return std::string(kPrefix) + toUtf8(raster_); }
// "/vsiqirowatched//data/large.rrd" becomes "/data/large.rrd"; a name without the prefix stays as
// it is.
std::wstring WatchedFiles::placeOf(const std::string& file) const {
  return fromUtf8(file.starts_with(kPrefix) ? file.substr(kPrefix.size()) : file);
}

void WatchedFiles::prepare() {
  VSIFilesystemPluginCallbacksStruct* const calls = VSIAllocFilesystemPluginCallbacksStruct();
  calls->stat = &stateOf;
  calls->open = &openWatched;
  calls->tell = &tell;
  calls->seek = &seek;
  calls->read = &read;
  calls->eof = &isAtEnd;
  calls->close = &close;
  VSIInstallPluginHandler(kPrefix.data(), calls);
  VSIFreeFilesystemPluginCallbacksStruct(calls);
}

}  // namespace qiro::raster
