// Files of rasters that are copied and renamed as they are.
#include <cpl_vsi.h>
#include <gdal.h>

#include <filesystem>
#include <memory>

#include "platform/os/files.h"
#include "platform/raster/gdal/description.h"
#include "platform/raster/gdal/errors.h"
#include "platform/raster/gdal/writing.h"

namespace qiro::raster {
namespace {

// Closes without looking at the result, which is enough for reading and for leaving by an
// exception. A finished target is closed by hand in `copyFile`.
struct CloseFile {
  void operator()(VSILFILE* file) const { VSIFCloseL(file); }
};
using OpenFile = std::unique_ptr<VSILFILE, CloseFile>;

}  // namespace

void copyFile(const std::wstring& from, const std::wstring& to, const Progress& progress) {
  constexpr std::size_t kPart = 128 << 10;  // stays in a core's cache; larger ones can take ten times as long
  const Errors errors;
  const auto fail = [&] { errors.fail(L"'" + from + L"' cannot be copied to '" + to + L"'"); };
  const OpenFile source(VSIFOpenL(toUtf8(from).c_str(), "rb"));
  OpenFile target(VSIFOpenL(toUtf8(to).c_str(), "wb"));
  VSIStatBufL status;
  if (!source || !target || VSIStatL(toUtf8(from).c_str(), &status) != 0) fail();
  std::vector<char> part(kPart);
  for (double done = 0;;) {
    // A full part means there may be more. A file of 262144 bytes gives two full parts and then
    // one of 0 bytes, which ends the loop.
    const std::size_t count = VSIFReadL(part.data(), 1, part.size(), source.get());
    if (VSIFWriteL(part.data(), 1, count, target.get()) != count) fail();
    done += static_cast<double>(count);
    // An empty file counts as one byte long, so nothing is divided by zero; a file that grows
    // meanwhile still reports 1 at most.
    if (progress &&
        !progress(std::min(done / static_cast<double>(std::max<GIntBig>(status.st_size, 1)), 1.0)))
      throw Failure{E_ABORT, L"The copy was stopped."};
    if (count == part.size()) continue;
    // A short part is either the end or a failed read, and only the end-of-file mark tells them
    // apart.
    if (!VSIFEofL(source.get())) fail();
    break;
  }
  // Released first, so that the handle is not closed a second time, and checked, because buffered
  // bytes may fail to reach the disk only now.
  if (VSIFCloseL(target.release()) != 0) fail();
}

bool namesParts(const std::wstring& path) {
  const RasterFormat* const format = rasterFormatOfFile(path);
  return format && format->driver && std::string_view(format->driver) == "HFA" && !startsLikeTiff(path);
}

// False means that nothing was done and the caller has to rename the file himself; failures throw.
bool renameWithParts(const std::wstring& from, const std::wstring& to) {
  if (!namesParts(from)) return false;
  openDataset(from, false);  // nothing else than its own files is renamed with it
  const Errors errors;
  if (GDALRenameDataset(GDALGetDriverByName("HFA"), toUtf8(to).c_str(), toUtf8(from).c_str()) != CE_None)
    errors.fail(L"'" + from + L"' cannot be renamed");
  return true;
}

std::vector<std::wstring> completeCopy(const std::wstring& copy, const std::wstring& original) {
  const Dataset source = openDataset(original, false);
  Origin origin{source.get(), {}, true, true};
  // Lists the bands of the original in their order, counted from 0.
  for (int band = 0; band < GDALGetRasterCount(source.get()); ++band) origin.bands.push_back(band);
  return raster::complete(copy, origin);
}

}  // namespace qiro::raster
