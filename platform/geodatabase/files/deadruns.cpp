/*
 * Lets AsideFiles end what abandoned runs left in a folder, but spares tables in use. Unreadable
 * reaches the caller; other failures end here.
 */
#include "platform/geodatabase/files/deadruns.h"

#include <algorithm>

#include "platform/com/errorinfo.h"
#include "platform/geodatabase/files/tablelock.h"
#include "platform/os/asidefiles.h"
#include "platform/os/files.h"
#include "platform/os/unfinished.h"

namespace qiro::store {

void endDeadRuns(const std::filesystem::path& folder, Tidying tidying) {
  const KeptError quiet;
  const auto isFree = [&](const std::string& file) {
    const std::wstring path = fromUtf8((folder / file).string());
    // An existing .dbf is free if its lock can be taken alone; the temporary lock ends with this
    // test.
    return !file.ends_with(".dbf") || !FileExists(path) || TableLock(path).takeAlone();
  };
  try {
    AsideFiles::endAbandoned(folder, tidying, [&](const AsideFiles::Names& names) {
      return std::ranges::all_of(names.mayCome, isFree);
    });
  } catch (const unfinished::Unreadable&) {
    throw;
  } catch (...) {
  }
}

}  // namespace qiro::store
