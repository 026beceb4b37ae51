#include "platform/os/removedfolder.h"

#include "platform/com/answer.h"
#include "platform/os/files.h"
#include "platform/os/successor.h"

namespace qiro {

namespace fs = std::filesystem;

RemovedFolder::~RemovedFolder() {
  if (hidden_) hidden_->remove();
}

void RemovedFolder::take(const fs::path& folder) {
  std::error_code error;
  try {
    hidden_.emplace(fs::absolute(folder).parent_path());
    error = Successor::moveAway(folder, hidden_->path() / "gone");
    hidden_->remove();
  } catch (const Failure&) {  // a full disk has no room for a step aside, and gets some
    fs::remove_all(Successor::exchange(folder), error);
  }
  if (error)
    throw Failure{E_ACCESSDENIED,
                  L"'" + fromUtf8(folder.string()) + L"' cannot be deleted: " + fromUtf8(error.message())};
}

}  // namespace qiro
