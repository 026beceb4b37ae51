/*
 * Lets a file beside a raster be rebuilt in a separate folder and then put in place by a rename.
 * The constructor notes the raster's time and links its files into the folder, or into one on the
 * temporary disk if that fails. The caller writes beside raster(), closes everything and calls
 * deliver(); without that call the old file stays and the destructor removes the folders.
 */
#include "platform/raster/gdal/workshop.h"

#include "platform/com/answer.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/os/asidefiles.h"
#include "platform/os/filecopying.h"
#include "platform/os/filerights.h"
#include "platform/os/files.h"
#include "platform/os/folders.h"
#include "platform/raster/gdal/datasets.h"
#include "platform/raster/rasterengine.h"
#include "platform/raster/rasterfiles.h"

namespace qiro::raster {

namespace fs = std::filesystem;

// A time that cannot be read gives the lowest value instead of an exception.
static fs::file_time_type timeOf(const fs::path& file) {
  std::error_code missing;
  return fs::last_write_time(file, missing);
}

Workshop::Workshop(const std::wstring& path, std::string written)
    : raster_(toUtf8(placeOfData(path))),
      written_(std::move(written)),
      state_(timeOf(raster_)),
      folder_(fs::absolute(raster_).parent_path()) {
  try {
    bringFiles(path, folder_.path());
  } catch (const fs::filesystem_error&) {
    bringFilesElsewhere(path);
  } catch (...) {
    // No destructor runs for an object whose constructor throws, so the folder is removed here.
    folder_.remove();
    throw;
  }
}

Workshop::~Workshop() {
  if (onThisMachine_) onThisMachine_->remove();
  folder_.remove();
}

// Sticks and shares mostly know no links. The disk for temporary files does, and what is made there is copied.
void Workshop::bringFilesElsewhere(const std::wstring& path) {
  const fs::path temporary = toSystemPath(privateTemporaryFolder());
  try {
    AsideFiles::endAbandoned(temporary, Tidying::ofThisMachine, [](const auto&) { return true; });
    onThisMachine_.emplace(temporary);
    bringFiles(path, onThisMachine_->path());
  } catch (...) {
    if (onThisMachine_) onThisMachine_->remove();
    folder_.remove();
    throw;
  }
}

void Workshop::bringFiles(const std::wstring& path, const fs::path& folder) const {
  for (const std::wstring& file : openFile(path)->files()) {
    const fs::path source = fs::absolute(toSystemPath(file)), place = folder / source.filename();
    // A link to the file that is written anew would lead the writing into the old one. For "a.tif"
    // and ".aux.xml", "a.tif.aux.xml" is therefore copied, while an old "a.tif.ovr" is left out.
    if (source.filename() != raster_.filename().string() + written_)
      fs::create_symlink(source, place);
    else if (written_ != ".ovr")
      fs::copy_file(source, place);
  }
}

std::wstring Workshop::raster() const {
  return fromUtf8(((onThisMachine_ ? onThisMachine_->path() : folder_.path()) / raster_.filename()).string());
}

void Workshop::deliver() const {
  // What was made of the old cells would pass for the new ones'.
  if (timeOf(raster_) != state_)
    throw Failure{E_ACCESSDENIED,
                  L"'" + fromUtf8(raster_.string()) + L"' was changed by another program meanwhile."};
  fs::path made = toUtf8(raster()) + written_;
  const fs::path place = raster_.string() + written_;
  // Nothing made means that nothing is to be there: the old file goes too.
  if (!fs::exists(made)) {
    fs::remove(place);
    return;
  }
  // GDAL does not always tell that the disk was full.
  std::string text;
  if (written_ == ".aux.xml" &&
      (!readFile(fromUtf8(made.string()), text) || text.find("</PAMDataset>") == std::string::npos))
    throw Failure{E_ACCESSDENIED, L"'" + fromUtf8(place.string()) + L"' cannot be written."};
  // A rename cannot cross drives, so the result is first copied into the folder made for the
  // raster's own place.
  if (onThisMachine_) {
    const fs::path copy = folder_.path() / made.filename();
    if (const std::error_code error = copyPlainFile(made, copy))
      throw fs::filesystem_error("cannot be written", place, error);
    made = copy;
  }
  // Rights and saving come before the rename, which replaces the old file in one step: under its
  // final name the file already has both.
  if (const auto rights = rightsBeside(raster_, place)) takeRights(made, *rights);
  saveRasterFiles({fromUtf8(made.string())});
  fs::rename(made, place);
}

}  // namespace qiro::raster
