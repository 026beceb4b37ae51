#include "platform/raster/rasterfile.h"

#include <algorithm>

#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/com/losses.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/geodatabase/heldplace.h"
#include "platform/geodatabase/metadata.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/transaction.h"
#include "platform/os/filerights.h"
#include "platform/os/files.h"
#include "platform/raster/catalogobject.h"
#include "platform/raster/datasetobject.h"
#include "platform/raster/lossesonmap.h"
#include "platform/raster/rasterfiles.h"
#include "platform/raster/rasterutil.h"
#include "platform/raster/savedstatistics.h"
#include "platform/raster/storagedef.h"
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
  bool hasMissing = false;
};

// The cells of the source that the view may show.
raster::Window seenThrough(const View& view) {
  const Layout &source = view.source->layout(), &wanted = view.layout;
  const CellGrid& grid = source.grid;
  WKSEnvelope seen = wanted.grid.extent();
  if (source.system && wanted.system && !source.system->sameAs(*wanted.system)) {
    const KeptError quiet;
    if (FAILED(answer([&] { seen = transformed(seen, *wanted.system, *source.system); })))
      seen = grid.extent();
  }
  // Cells between others take something of those around them.
  seen.Expand(0.05 * seen.Width() + 4 * grid.cellX, 0.05 * seen.Height() + 4 * grid.cellY, false);
  const auto place = [](double steps, std::int32_t most) {
    return static_cast<std::int32_t>(std::clamp(steps, 0.0, static_cast<double>(most)));
  };
  const std::int32_t left = place(std::floor((seen.XMin - grid.xMin) / grid.cellX), grid.columns),
                     top = place(std::floor((grid.yMax - seen.YMax) / grid.cellY), grid.rows);
  return {left, top, place(std::ceil((seen.XMax - grid.xMin) / grid.cellX), grid.columns) - left,
          place(std::ceil((grid.yMax - seen.YMin) / grid.cellY), grid.rows) - top};
}

Range valuesIn(const View& view) {
  constexpr std::int32_t kCells = 1 << 20;
  raster::CellSource& source = *view.source;
  const raster::Window seen = seenThrough(view);
  const std::int32_t height = std::max(kCells / std::max(seen.columns, 1), 1);
  std::vector<double> cells(static_cast<std::size_t>(std::min(height, seen.rows)) *
                            static_cast<std::size_t>(seen.columns));
  Range range;
  for (std::int32_t band = 0; band < source.layout().bands; ++band) {
    for (std::int32_t row = 0; row < seen.rows && seen.columns > 0; row += height) {
      const raster::Window window{seen.column, seen.row + row, seen.columns,
                                  std::min(height, seen.rows - row)};
      raster::readNumbers(source, band, window, cells.data());
      for (std::size_t at = 0; at < window.cells(); ++at) {
        if (cells[at] == source.layout().noData || std::isnan(cells[at])) {
          range.hasMissing = true;
          continue;
        }
        range.smallest = std::min(range.smallest, cells[at]);
        range.largest = std::max(range.largest, cells[at]);
      }
    }
  }
  return range;
}

bool holds(rstPixelType type, double value) {
  Variant number(value);
  return ChangeType(&number, type) == 0;
}

// Whether cells of the view are missing that its source hides behind a mask, or does not reach. Whole cells
// keep their mask.
bool hidesCells(const View& view, const RasterFormat& format) {
  const Layout &source = view.source->layout(), &wanted = view.layout;
  return !raster::reaches(source, wanted) ||
         (raster::isMasked(*view.source) && !(keepsMasks(format) && source.grid.isAligned(wanted.grid)));
}

// The next larger type that the format has and that has a number more than those of the first.
rstPixelType typeWithRoom(rstPixelType type, const RasterFormat& format, std::int32_t bands, bool hasColors) {
  const PixelRange own = *rangeOf(type);
  for (const rstPixelType larger :
       {PixelU2, PixelU4, PixelU8, PixelU16, PixelS16, PixelU32, PixelS32, PixelF64}) {
    if (larger > type && storedPixelType(format.keyword, larger, bands, hasColors) == larger &&
        (larger == PixelF64 || freeValue(larger, own.smallest, own.largest)))
      return larger;
  }
  return type;
}

// Missing cells, and places that the source does not reach, must not pass for data: the raster gets a NoData
// value that its cells can have and that no other cell has, if need be in a larger type. Answers false where
// the format has none: then they are zeros.
bool markMissing(View& view, const RasterFormat& format, bool hasColors) {
  const Layout& source = view.source->layout();
  std::optional<double>& noData = view.layout.noData;
  rstPixelType& type = view.layout.type;
  const bool hides = hidesCells(view, format);
  if (noData && !holds(type, *noData)) noData.reset();
  if (!noData && source.noData && holds(type, *source.noData)) noData = source.noData;
  if (noData || (!source.noData && !hides)) return true;
  if (!isInteger(type)) return noData = rangeOf(type)->smallest, true;
  const Range range = valuesIn(view);
  const PixelRange room = *rangeOf(type);
  // Larger numbers become the largest that the type has.
  const double smallest = std::clamp(range.smallest, room.smallest, room.largest),
               largest = std::clamp(range.largest, room.smallest, room.largest);
  noData = freeValue(type, smallest, largest);
  if (noData || (!range.hasMissing && !hides)) return true;
  type = typeWithRoom(type, format, view.layout.bands, hasColors);
  noData = isInteger(type) ? freeValue(type, smallest, largest) : std::optional(rangeOf(type)->smallest);
  return noData.has_value();
}

// A new raster gets what lies beside the file of its origin before it takes its place: it may be the place of
// that file. The cells are worth having without it.
std::vector<std::wstring> bringAlong(RasterObject* origin, const std::wstring& path) {
  ComPtr<IRasterDataset> dataset;
  if (!origin || FAILED(origin->get_RasterDataset(dataset.out())) || !dataset) return {};
  const KeptError quiet;
  if (path.starts_with(L"/vsimem/")) {  // nothing lies beside rasters in memory
    ComPtr<ITable> table;
    answer([&] { table = attributeTableOf(dataset.get()); });
    return table ? std::vector<std::wstring>{L"the attribute table"} : std::vector<std::wstring>{};
  }
  answer([&] { copyAttributeTable(attributeTableOf(dataset.get()).get(), origin, path); });
  BString metadata;
  if (SUCCEEDED(query<IMetadataAccess>(dataset)->get_Metadata(metadata.out())) && !metadata.IsEmpty())
    writeFileBeside(toSystemPath(path), toSystemPath(path + kMetadataEnding), toUtf8(metadata.view()));
  return {};
}

std::vector<std::wstring> staysBehind(RasterObject* origin) {
  BString path;
  ComPtr<IRasterDataset> dataset;
  if (!origin || FAILED(origin->get_RasterDataset(dataset.out())) || !dataset) return {};
  const KeptError quiet;  // one that lies in no file has nothing beside it
  return SUCCEEDED(dataset->get_CompletePath(path.out())) ? missingAtSource(std::wstring(path.view()))
                                                          : std::vector<std::wstring>{};
}

void tellLosses(const std::wstring& raster, const std::vector<std::wstring>& losses) {
  const Losses copy(raster);
  if (!losses.empty()) Losses::missing(losses);
}

// What is packed with losses changes by a little: missing cells would become numbers, and colours others.
void packWithoutLoss(raster::TargetFile& file, const View& view, bool hasColors, const std::wstring& raster) {
  if (std::string_view(file.format->driver) == "JPEG") return;  // it has a mask, and no other packing
  constexpr std::int32_t kHalf = 500000;                        // whole numbers stay what they are
  const bool isJpeg = file.compression == qiroCompressionJPEG && view.layout.type == PixelU8;
  const bool isLerc =
      file.compression == qiroCompressionLERC && file.quality > (isInteger(view.layout.type) ? kHalf - 1 : 0);
  if ((!isJpeg && !isLerc) || (!view.layout.noData && !hasColors)) return;
  if (isJpeg) file.compression = qiroCompressionLZ77;
  file.quality = 0;
  const Losses copy(raster);
  Losses::tell(hasColors ? L"it is packed without loss, which would mix up the colours of its values"
                         : L"it is packed without loss, which would make numbers of its missing cells");
}

void tellUnknownSystem(const std::wstring& raster) {
  const Losses copy(raster);
  Losses::tell(L"its cells come from a raster without a coordinate system, and lie where they lay there");
}

// The one way in which cells get into files: with all that belongs to them, or words about what does not.
void writeRaster(SaveRaster& request, const RasterFormat& format, const std::wstring& path) {
  View& view = request.view;
  const bool hasColors = !request.extras.colors.empty();
  fitType(view.layout, format, hasColors);
  const bool isMarked = request.extras.hasAlpha || markMissing(view, format, hasColors);
  raster::TargetFile file = targetFile(format, request.storage);
  file.threads = request.threads;
  file.path = path;
  packWithoutLoss(file, view, hasColors, request.name);
  std::vector<std::wstring> losses = raster::engine().save(view, file, request.extras, request.progress);
  if (!isMarked) losses.emplace_back(L"which cells are missing");
  std::ranges::move(staysBehind(request.origin), std::back_inserter(losses));
  tellLosses(request.name, losses);
  if (!view.source->layout().system && view.layout.system) tellUnknownSystem(request.name);
  const Layout& source = view.source->layout();
  const Losses copy(request.name);
  raster::tellLeftOut(source.grid, source.system.get(), view.layout.grid, view.layout.system.get());
  tellLosses(request.name, bringAlong(request.origin, path));
}

// What lies there is somebody's, also when it is damaged, closed or cut off: nothing is opened for that.
bool isTaken(IWorkspace* workspace, const Place& place) {
  if (Replacement::isNamesake(place)) return false;
  // Who reads the table of a server holds up the one who has claimed the name, and then waits for him.
  if (rastersOf(workspace).hasDrafts()) return place.kind() == DataKind::raster;
  try {
    rastersOf(workspace).pathOf(place.name().view());
    return true;
  } catch (const Failure& failure) {
    return failure.code != STG_E_FILENOTFOUND;
  }
}

// While a tool runs, the raster that gives way must be able to come back, and a new one to go.
Replacement makeRoom(const ReplacingRun& run, IWorkspace* workspace, const std::wstring& name,
                     const std::wstring& draft) {
  const Place place = Place::of(workspace).called(name.c_str());
  while (true) {
    Replacement replaced;
    const bool hasOld = isTaken(workspace, place);
    if (hasOld && !run.mayReplace(place))
      throw Failure{HRESULT_FROM_WIN32(80), L"'" + place.path().str() + L"' exists already."};
    if (hasOld)
      check(
          replaced.begin(make<RasterDatasetObject>(ComPtr<IWorkspace>(workspace), name, true).get(), draft));
    else
      replaced.beginEmpty(place);
    if (hasOld || !isTaken(workspace, place)) return replaced;
    replaced.giveUp();  // another one was quicker
  }
}

// A file has another path as long as nobody is to see it: callers are told the one that they gave.
template <class Write>
void writeBegun(const Write& write, const std::wstring& path, const Place& raster) {
  try {
    write(path);
  } catch (Failure& failure) {
    const std::size_t at = failure.words.find(path);
    if (at != std::wstring::npos) failure.words.replace(at, path.size(), raster.path().view());
    throw;
  }
}

// Writes a new file with `write` and makes it the raster of the name.
template <class Write>
std::wstring writeAs(IWorkspace* workspace, std::wstring_view name, const RasterFormat& format, Write write) {
  RasterStore& store = rastersOf(workspace);
  const std::wstring path = store.begin(name, format);
  ReplacingRun* const run = ReplacingRun::current();
  Replacement replaced;
  try {
    const std::wstring full = store.finalName(name, format);
    writeBegun(write, path, Place::of(workspace).called(full.c_str()));
    const auto turn = store.turnAt(full);
    // Later the old data of a dead run would stand beside the new. Of several machines all that write tidy up.
    if (!store.hasDrafts()) Replacement::endAbandoned(workspace, Tidying::ofAll);
    std::wstring kept;
    store.save(path);
    // In a geodatabase who has the place needs the file to end: nobody waits for him within a transaction.
    const bool mayWait = run && !turn && !store.hasDrafts();
    const auto held = mayWait ? holdPlace(Place::of(workspace).called(full.c_str())) : nullptr;
    // Others find the old one or the new one, and a run that dies has not made it yet, or is known to have.
    inTransaction(workspace, [&] {
      const std::wstring draft = store.hasDrafts() ? store.draft(name, path) : L"";
      if (run) replaced = makeRoom(*run, workspace, full, draft);
      replaced.awaitFiles(store.begunFiles(path));
      kept = store.keep(name, draft.empty() ? path : draft);
      Replacement::tableMade(workspace, kept);
    });
    if (store.hasDrafts()) store.drop(path);
    if (run) run->add(std::move(replaced));
    return kept;
  } catch (...) {
    const KeptError why;
    replaced.giveUp();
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

std::wstring formatIn(IWorkspace* workspace, std::wstring_view wanted) {
  qiroWorkspaceType type = qiroFileSystemWorkspace;
  if (workspace) check(workspace->get_Type(&type));
  if (type == qiroFileSystemWorkspace) return std::wstring(wanted);
  return type == qiroInMemoryWorkspace ? L"MEM" : type == qiroRemoteDatabaseWorkspace ? L"PLR" : L"FGDBR";
}

ComPtr<IRasterDataset> saveRaster(SaveRaster request) {
  const RasterFormat& format = writtenFormat(formatIn(request.workspace, request.format));
  const std::wstring name = writeAs(request.workspace, request.name, format,
                                    [&](const std::wstring& path) { writeRaster(request, format, path); });
  return openRaster(request.workspace, name);
}

namespace {

// Some formats are copied, and not written.
const RasterFormat& formatOfCopy(IWorkspace* workspace, std::wstring_view keyword) {
  const RasterFormat* const wanted = rasterFormat(formatIn(workspace, keyword));
  return wanted && wanted->holdsSeveral() ? *wanted : writtenFormat(formatIn(workspace, keyword));
}

}  // namespace

void refuseTakenName(const std::wstring& name, IWorkspace* workspace, std::wstring_view keyword) {
  if (ReplacingRun::current()) return;  // which knows what may go (`makeRoom`)
  const std::wstring full = rastersOf(workspace).finalName(name, formatOfCopy(workspace, keyword));
  const Place place = Place::of(workspace).called(full.c_str());
  if (isTaken(workspace, place))
    throw Failure{HRESULT_FROM_WIN32(80), L"'" + place.path().str() + L"' exists already."};
}

ComPtr<IRasterDataset> copyStoredRaster(const std::wstring& path, const std::wstring& name,
                                        IWorkspace* workspace, std::wstring_view keyword) {
  const bool isFile = path.starts_with(L"/vsimem/") || FileExists(path);
  if (!isFile || !partOfFile(path).empty() || rastersOf(workspace).hasDrafts()) return nullptr;
  const RasterFormat& format = formatOfCopy(workspace, keyword);
  const RasterFormat* const own = startsLikeTiff(path) || path.starts_with(L"/vsimem/")
                                      ? rasterFormat(L"GRID")
                                      : rasterFormatOfFile(path);
  if (!own || !own->driver || std::string_view(own->driver) != format.driver) return nullptr;
  const std::wstring copy = writeAs(workspace, name, format, [&](const std::wstring& place) {
    tellLosses(name, copyRasterFiles(path, place, progressOf(nullptr)));
  });
  return openRaster(workspace, copy);
}

std::wstring workspaceFile(IWorkspace* workspace, const std::wstring& name) {
  BString folder;
  check(workspace->get_PathName(folder.out()));
  const std::wstring path = std::wstring(folder.view()) + L"/" + name;
  // Whoever made the geodatabase: its rasters lie in it.
  if (isLink(path)) throw Failure{E_ACCESSDENIED, L"'" + path + L"' leads out of the geodatabase."};
  return path;
}

std::wstring saveUnnamed(IWorkspace* workspace, IRaster* raster, IRasterStorageDef* storage,
                         ITrackCancel* cancel) {
  auto* const source = dynamic_cast<RasterObject*>(raster);
  if (!source) throw Failure{E_INVALIDARG, L"There is no raster to store."};
  const RasterFormat& format = writtenFormat(formatIn(workspace, L""));
  RasterStore& store = rastersOf(workspace);
  const std::wstring path = store.begin(L"", format);
  try {
    SaveRaster request{source->view(), source->extras(), L"", workspace, L"", storage, 1, progressOf(cancel),
                       source};
    writeRaster(request, format, path);
    return store.keepForRow(path);
  } catch (...) {
    store.drop(path);
    throw;
  }
}

ComPtr<IRasterDataset> createRaster(const CreateRaster& request) {
  const RasterFormat& format = writtenFormat(formatIn(request.workspace, request.format));
  Layout layout = request.layout;
  fitType(layout, format, false);
  raster::TargetFile file = targetFile(format, request.storage);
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
    const Losses losses(copy.name);  // a server may have no place for them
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
