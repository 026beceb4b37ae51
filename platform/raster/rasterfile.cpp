#include "platform/raster/rasterfile.h"

#include <algorithm>

#include "platform/com/createinstance.h"
#include "platform/os/files.h"
#include "platform/raster/catalogobject.h"
#include "platform/raster/rasterutil.h"
#include "platform/raster/savedstatistics.h"
#include "platform/raster/storagedef.h"
#include "platform/text/filesystempath.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

using raster::CellGrid;
using raster::Layout;
using raster::View;

const RasterFormat& writtenFormat(std::wstring_view keyword) {
  const RasterFormat* const format = rasterFormat(keyword);
  if (!format || format->writing == RasterFormat::Writing::never)
    throw Failure{E_INVALIDARG,
                  L"'" + std::wstring(keyword) + L"' is no format that rasters are written in."};
  return *format;
}

// Gives the cells a type that the format stores.
void fitType(Layout& layout, const RasterFormat& format, bool hasColors) {
  const rstPixelType stored = storedPixelType(format.keyword, layout.type, layout.bands, hasColors);
  if (stored == PixelUnknown)
    throw Failure{E_INVALIDARG,
                  L"The format '" + std::wstring(format.keyword) + L"' cannot store such cells."};
  layout.type = stored;
}

struct Range {
  double smallest = HUGE_VAL, largest = -HUGE_VAL;
};
// Missing cells do not count.
Range valuesOf(raster::CellSource& source) {
  constexpr std::int32_t kCells = 1 << 20;
  const CellGrid& grid = source.layout().grid;
  const std::int32_t height = std::max(kCells / grid.columns, 1);
  std::vector<double> cells(static_cast<std::size_t>(std::min(height, grid.rows)) *
                            static_cast<std::size_t>(grid.columns));
  Range range;
  for (std::int32_t band = 0; band < source.layout().bands; ++band) {
    for (std::int32_t row = 0; row < grid.rows; row += height) {
      const raster::Window window{0, row, grid.columns, std::min(height, grid.rows - row)};
      raster::readNumbers(source, band, window, cells.data());
      for (std::size_t at = 0; at < window.cells(); ++at) {
        if (cells[at] == source.layout().noData) continue;
        range = {std::min(range.smallest, cells[at]), std::max(range.largest, cells[at])};
      }
    }
  }
  return range;
}

bool covers(const CellGrid& source, const CellGrid& wanted) {
  WKSEnvelope room = source.extent();
  room.Expand(source.cellX / 2, source.cellY / 2, false);
  return room.Contains(wanted.extent());
}

bool holds(rstPixelType type, double value) {
  Variant number(value);
  return ChangeType(&number, type) == 0;
}

// Missing cells, and places that the source does not reach, must not pass for data: the raster gets a NoData
// value that its cells can have and that no other cell has. A picture that uses all its values keeps zeros
// there.
void markMissing(View& view) {
  const Layout& source = view.source->layout();
  std::optional<double>& noData = view.layout.noData;
  const rstPixelType type = view.layout.type;
  const bool projected = source.system && view.layout.system && !source.system->sameAs(*view.layout.system);
  if (noData && !holds(type, *noData)) noData.reset();
  if (!noData && source.noData && holds(type, *source.noData)) noData = source.noData;
  if (noData || (!source.noData && !projected && covers(source.grid, view.layout.grid))) return;
  if (isInteger(type)) {
    const Range range = valuesOf(*view.source);
    noData = freeValue(type, range.smallest, range.largest);
  } else {
    noData = rangeOf(type)->smallest;
  }
}

// A new raster gets what lies beside the file of its origin before it takes its place: it may be the place of
// that file. The cells are worth having without it.
void bringAlong(RasterObject* origin, const std::wstring& path) {
  ComPtr<IRasterDataset> dataset;
  if (!origin || path.starts_with(L"/vsimem/") || FAILED(origin->get_RasterDataset(dataset.out())) ||
      !dataset)
    return;
  const KeptError quiet;
  answer([&] { copyAttributeTable(attributeTableOf(dataset.get()).get(), origin, path); });
  BString metadata;
  if (SUCCEEDED(query<IMetadataAccess>(dataset)->get_Metadata(metadata.out())) && !metadata.IsEmpty())
    writeFileWhole(path + kMetadataEnding, toUtf8(metadata.view()));
}

// Writes a new file with `write` and makes it the raster of the name.
template <class Write>
std::wstring writeAs(IWorkspace* workspace, std::wstring_view name, const RasterFormat& format, Write write) {
  RasterStore& store = rastersOf(workspace);
  const std::wstring path = store.begin(name, format);
  try {
    write(path);
    return store.keep(name, path);
  } catch (...) {
    store.drop(path);
    throw;
  }
}

}  // namespace

RasterStore& rastersOf(IWorkspace* workspace) {
  if (const auto holder = query<IRasterStoreHolder>(workspace)) return holder->rasters();
  BString path;
  if (workspace) workspace->get_PathName(path.out());
  throw Failure{E_INVALIDARG, L"'" + std::wstring(path.view()) + L"' holds no rasters."};
}

std::vector<std::wstring> filesOfRaster(const std::wstring& path) {
  std::vector<std::wstring> files = {path};
  // One that is damaged is deleted and replaced like others.
  answer([&] { files = raster::engine().open(path)->files(); });
  SetErrorInfo(0, nullptr);
  for (const wchar_t* const ending : {L".vat.dbf", L".vat.cpg", L".xml", L".aux.xml", L".ovr"}) {
    if (FileExists(path + ending) && std::ranges::find(files, path + ending) == files.end())
      files.push_back(path + ending);
  }
  return files;
}

std::wstring formatIn(IWorkspace* workspace, std::wstring_view wanted) {
  qiroWorkspaceType type = qiroFileSystemWorkspace;
  if (workspace) check(workspace->get_Type(&type));
  if (type == qiroFileSystemWorkspace) return std::wstring(wanted);
  return type == qiroInMemoryWorkspace ? L"MEM" : L"FGDBR";
}

ComPtr<IRasterDataset> saveRaster(SaveRaster request) {
  const RasterFormat& format = writtenFormat(formatIn(request.workspace, request.format));
  View& view = request.view;
  fitType(view.layout, format, !request.extras.colors.empty());
  if (!request.extras.hasAlpha) markMissing(view);
  raster::NewFile file = newFile(format, request.storage);
  file.threads = request.threads;
  const std::wstring name = writeAs(request.workspace, request.name, format, [&](const std::wstring& path) {
    file.path = path;
    raster::engine().save(view, file, request.extras, request.progress);
    bringAlong(request.origin, path);
  });
  return openRaster(request.workspace, name);
}

std::wstring workspaceFile(IWorkspace* workspace, const std::wstring& name) {
  BString folder;
  check(workspace->get_PathName(folder.out()));
  return std::wstring(folder.view()) + L"/" + name;
}

std::wstring saveUnnamed(IWorkspace* workspace, IRaster* raster, IRasterStorageDef* storage,
                         ITrackCancel* cancel) {
  auto* const source = dynamic_cast<RasterObject*>(raster);
  if (!source) throw Failure{E_INVALIDARG, L"There is no raster to store."};
  const RasterFormat& format = writtenFormat(L"FGDBR");
  View view = source->view();
  fitType(view.layout, format, !source->extras().colors.empty());
  if (!source->extras().hasAlpha) markMissing(view);
  RasterStore& store = rastersOf(workspace);
  raster::NewFile file = newFile(format, storage);
  file.path = store.begin(L"", format);
  try {
    raster::engine().save(view, file, source->extras(), progressOf(cancel));
    bringAlong(source, file.path);
  } catch (...) {
    store.drop(file.path);
    throw;
  }
  return file.path.substr(file.path.rfind(L'/') + 1);
}

ComPtr<IRasterDataset> createRaster(const CreateRaster& request) {
  const RasterFormat& format = writtenFormat(formatIn(request.workspace, request.format));
  Layout layout = request.layout;
  fitType(layout, format, false);
  raster::NewFile file = newFile(format, request.storage);
  const std::wstring name = writeAs(request.workspace, request.name, format, [&](const std::wstring& path) {
    file.path = path;
    raster::engine().create(file, layout);
  });
  return openRaster(request.workspace, name, request.permanent);
}

HRESULT copyRaster(const RasterCopy& copy, IRasterDataset** saved) {
  auto* const source = dynamic_cast<RasterObject*>(copy.raster);
  if (!copy.name || !saved) return E_POINTER;
  *saved = nullptr;
  if (!source) return reportError(E_INVALIDARG, L"There is no raster to copy.");
  return answer([&]() -> HRESULT {
    if (const auto item = catalogItemNamed(copy.workspace, copy.name))
      return saveAsCatalogItem(*item, copy, saved);
    View view = source->view();
    const auto statistics = raster::gatherStatistics(view);
    auto dataset =
        saveRaster({view, source->extras(), copy.name, copy.workspace, copy.format ? copy.format : L"",
                    copy.storage, std::max(copy.instances, 1), progressOf(copy.cancel), source});
    if (statistics) statistics->keep(dataset.get());
    return dataset.copyTo(saved);
  });
}

Variant firstOf(const VARIANT& array) {
  VARTYPE type = VT_EMPTY;
  std::int32_t first = 0;
  Variant value;
  if (FAILED(SafeArrayGetVartype(array.parray, &type)) || FAILED(SafeArrayGetLBound(array.parray, 1, &first)))
    return value;
  if (type == VT_VARIANT) {
    SafeArrayGetElement(array.parray, &first, value.out());
  } else if (SUCCEEDED(SafeArrayGetElement(array.parray, &first, &value.llVal))) {
    value.vt = type;
  }
  return value;
}

}  // namespace qiro
