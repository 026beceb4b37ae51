/*
 * Stands for one stored raster: describes it, hands out its bands and cells, and changes, copies,
 * saves or removes it. Reading goes through file(), which keeps the opened file until fileChanged
 * drops it. Most changes go through write or change, which give a path to a lambda and drop the
 * open file afterwards; change also reports the change to the workspace. A raster is either a file
 * or, on a server, a table, and isTable chooses the way. One that belongs to a catalog's row has
 * its own path in rowFile_ and cannot be deleted or renamed here.
 */
#include "platform/raster/datasetobject.h"

#include <algorithm>

#include "platform/com/createinstance.h"
#include "platform/com/losses.h"
#include "platform/com/propertyset.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/workspace/changes.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/os/files.h"
#include "platform/raster/attributetable.h"
#include "platform/raster/catalogobject.h"
#include "platform/raster/rasterworkspace.h"
#include "platform/raster/savedstatistics.h"
#include "platform/raster/writtenname.h"
#include "platform/text/told.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

constexpr struct {
  const wchar_t* word;
  qiroRasterCompression type;
} kCompressions[] = {{L"JPEG", qiroCompressionJPEG}, {L"LERC", qiroCompressionLERC}};

// The word is looked for anywhere in the text. Only an empty text means no compression; one that
// names neither JPEG nor LERC, such as "DEFLATE", is told as LZ77.
std::int32_t compressionNamed(const std::wstring& word) {
  if (word.empty()) return qiroCompressionNone;
  for (const auto& row : kCompressions) {
    if (word.find(row.word) != std::wstring::npos) return row.type;
  }
  return qiroCompressionLZ77;
}

std::vector<std::int32_t> wholeNumbersIn(const VARIANT& array) {
  std::vector<std::int32_t> numbers;
  // These bounds describe an empty array. Both bounds are inclusive, so an array from 1 to 3 is
  // read at 1, 2 and 3. What is no array gives an empty list, which is what ComputeStatistics
  // relies on when it passes an empty VARIANT.
  std::int32_t first = 0, last = -1;
  if (!(array.vt & VT_ARRAY) || FAILED(SafeArrayGetLBound(array.parray, 1, &first)) ||
      FAILED(SafeArrayGetUBound(array.parray, 1, &last)))
    return numbers;
  for (std::int32_t index = first; index <= last; ++index) {
    std::int32_t number = 0;
    check(SafeArrayGetElement(array.parray, &index, &number));
    numbers.push_back(number);
  }
  return numbers;
}

// The cast to a reference throws for a workspace of another class, so this is only for callers
// that have found a table there.
store::WorkspaceStore& storeOf(IWorkspace* workspace) {
  return dynamic_cast<WorkspaceObject&>(*workspace).store();
}

// A copy has the same cells.
void bringStatistics(const raster::RasterFile& file, const std::wstring& name, IRasterDataset* copy) {
  // One entry for each band, empty where the file has no statistics, so that the position in the
  // list remains the band's index.
  std::vector<std::optional<raster::BandStatistics>> statistics;
  for (std::int32_t band = 0; band < file.outline().bands; ++band)
    statistics.push_back(file.statistics(band));
  auto* const own = dynamic_cast<RasterDatasetObject*>(copy);
  // Without statistics for at least one band nothing is written, which spares the copy a change
  // that would say nothing.
  if (!own || std::ranges::none_of(statistics, [](const auto& band) { return band.has_value(); })) return;
  const Losses losses(name);  // a server may have no place for them
  check(own->putStatistics(statistics));
}

}  // namespace

RasterDatasetObject::RasterDatasetObject(ComPtr<IWorkspace> workspace, std::wstring name, bool permanent)
    : workspace_(std::move(workspace)), name_(std::move(name)), permanent_(permanent) {}

// fileOfRow reads workspace_ and name_ while the members are still being set. That works because
// the class declares both before rowFile_; members are initialized in the order of declaration,
// not of this list.
RasterDatasetObject::RasterDatasetObject(ComPtr<IWorkspace> workspace, std::wstring file,
                                         ComPtr<IRasterCatalog> catalog, std::int32_t rowId)
    : workspace_(std::move(workspace)),
      name_(std::move(file)),
      rowFile_(fileOfRow()),
      catalog_(std::move(catalog)),
      rowId_(rowId),
      permanent_(true) {}

// On a server the row names a table.
std::wstring RasterDatasetObject::fileOfRow() const {
  // An empty result makes path, openNow and isTable treat the row's raster like one that is found
  // by its name.
  return rastersOf(workspace_.get()).hasDrafts() ? L"" : workspaceFile(workspace_.get(), name_);
}

RasterDatasetObject::~RasterDatasetObject() {
  // A temporary raster lasts as long as its object. answer turns a failure into a result that is
  // dropped here, as an exception must not leave a destructor.
  if (!permanent_) answer([&] { rastersOf(workspace_.get()).remove(name_); });
}

std::shared_ptr<raster::RasterFile> RasterDatasetObject::file() {
  if (!file_) file_ = openNow();
  return file_;
}
std::shared_ptr<raster::RasterFile> RasterDatasetObject::openNow() {
  // Only a raster without a file of its own can be a table. When the workspace has no table for
  // the name, the search goes on with a file.
  if (rowFile_.empty())
    if (auto table = rastersOf(workspace_.get()).openTable(name_)) return table;
  // After a failure the path is asked for again. A new path gets another try, while the same path
  // means that the failure is real and is thrown on. A row's file has a fixed path, so its first
  // failure is final.
  for (std::wstring file = path();;) {
    try {
      return raster::engine().open(file);
    } catch (const Failure&) {
      // Who has replaced the raster in the meantime has taken away the file that its name led to.
      const std::wstring now = path();
      if (now == file) throw;
      file = now;
    }
  }
}
bool RasterDatasetObject::isTable() { return rowFile_.empty() && rastersOf(workspace_.get()).hasDrafts(); }
void RasterDatasetObject::refuseTable() {
  if (isTable())
    throw Failure{E_NOTIMPL, L"'" + name_ + L"' lies on a server, where cells stay as they were saved."};
}
// The band names were made from the file's extras and would be stale without it. Others who share
// the old file keep it open until they let go of it too.
void RasterDatasetObject::fileChanged() { file_ = nullptr, names_.reset(); }
// A raster in a catalog is reported under the name of the catalog, since that is the dataset the
// workspace knows. In a workspace of another class nothing is reported.
void RasterDatasetObject::noteChange() {
  const auto rows = query<IDataset>(catalog_);
  auto* const own = dynamic_cast<WorkspaceObject*>(workspace_.get());
  if (own) qiro::noteChange(*own, rows ? told(rows, &IDataset::get_Name).str() : name_);
}
const BandNames& RasterDatasetObject::names() {
  if (!names_) names_.emplace(file()->extras(), file()->outline().bands);
  return *names_;
}
HRESULT RasterDatasetObject::putNoData(const VARIANT& value) {
  return change([&](const std::wstring& path) {
    refuseTable();
    // An empty VARIANT reaches the engine as no value at all. Anything else must convert to a
    // double, so the integer 255 becomes 255.0, and what cannot be converted fails before the file
    // is touched.
    Variant number = value;
    if (!number.isEmpty()) check(number.ChangeType(VT_R8));
    raster::engine().putNoData(path, number.isEmpty() ? std::nullopt : std::optional(number.dblVal));
  });
}
HRESULT RasterDatasetObject::putStatistics(
    const std::vector<std::optional<raster::BandStatistics>>& statistics) {
  return write([&](const std::wstring& path) { raster::engine().putStatistics(path, statistics); });
}

HRESULT RasterDatasetObject::get_Format(BSTR* format) {
  return answer([&] {
    // The format is judged by the name alone, without opening the file; a name that belongs to no
    // known format counts as GRID.
    const RasterFormat* const known = rasterFormatOfFile(name_);
    return answerText(formatIn(workspace_.get(), known ? known->keyword : L"GRID"), format);
  });
}
HRESULT RasterDatasetObject::get_CompletePath(BSTR* text) {
  return answer([&] { return answerText(path(), text); });
}
HRESULT RasterDatasetObject::get_CompressionType(BSTR* type) {
  return answer([&] { return answerText(file()->compression(), type); });
}

HRESULT RasterDatasetObject::get_StorageDef(IRasterStorageDef** definition) {
  if (!definition) return E_POINTER;
  *definition = nullptr;
  return answer([&] {
    const auto made = make<StorageDef>();
    const raster::CellGrid& grid = file()->outline().grid;
    // Rows that are stored one behind the other are no tiles.
    const bool tiled = file()->tileWidth() < grid.columns || file()->tileWidth() == file()->tileHeight();
    // In a grid of 5000 columns, blocks of 256 by 256 are tiles, while blocks of 5000 by 1 are
    // rows and give 0 by 0. A square block counts as a tile even if it is as wide as the grid or
    // wider, as for a grid of 100 columns in one block of 256 by 256.
    made->put_TileWidth(tiled ? file()->tileWidth() : 0);
    made->put_TileHeight(tiled ? file()->tileHeight() : 0);
    made->put_PyramidLevel(file()->pyramidLevels());
    made->put_CompressionType(compressionNamed(file()->compression()));
    return made.copyTo(definition);
  });
}

HRESULT RasterDatasetObject::CreateFullRaster(IRaster** raster) {
  if (!raster) return E_POINTER;
  *raster = nullptr;
  return answer([&] {
    // A file of its own: the raster goes on when the dataset changes, and in another thread.
    const auto source = openNow();
    return make<RasterObject>(source, ComPtr<IRasterDataset>(this), source->extras()).copyTo(raster);
  });
}

HRESULT RasterDatasetObject::get_FullName(IName** name) {
  if (!name) return E_POINTER;
  *name = nullptr;
  return answer([&] {
    ComPtr<IName> workspace;
    check(query<IDataset>(workspace_)->get_FullName(workspace.out()));
    // For a raster of a catalog the name has to lead to the row, because its file name is no name
    // in the workspace.
    const std::wstring own = catalog_ ? nameOfCatalogItem(catalog_.get(), rowId_) : name_;
    const auto made =
        makeDatasetName(query<IWorkspaceName>(workspace).get(), {own, qiroDTRasterDataset, L""});
    return query<IName>(made).copyTo(name);
  });
}
HRESULT RasterDatasetObject::get_Subsets(IEnumDataset** subsets) {
  return enumerate<IEnumDataset, IDataset>({}).copyTo(subsets);
}

HRESULT RasterDatasetObject::Copy(const wchar_t* name, IWorkspace* workspace, IDataset** copy) {
  if (!copy) return E_POINTER;
  *copy = nullptr;
  return answer([&] {
    // Only whole files are copied as they are.
    const std::wstring given = name && *name ? name : name_;
    // When this raster is only a part of a file, the wanted name is first turned into one that can
    // be written.
    const std::wstring wanted = partOfFile(name_).empty() ? given : writtenNameOf(given);
    const RasterFormat* const named = rasterFormatOfFile(wanted);
    BString format;
    check(get_Format(format.out()));
    IWorkspace* const target = workspace ? workspace : workspace_.get();
    // The wanted name decides the format if that format has an extension. Otherwise the copy keeps
    // the format of this raster.
    const std::wstring keyword = named && *named->extension ? named->keyword : std::wstring(format.view());
    ComPtr<IRasterDataset> saved;
    // A row of a catalog cannot be made by copying files, so saved stays empty and the cells are
    // written by SaveAs below. For other targets a taken name is refused before anything is
    // copied.
    if (!catalogItemNamed(target, wanted)) {
      refuseTakenName(wanted, target, keyword);  // only who saves a raster may mean to replace one
      saved = copyStoredRaster(path(), wanted, target, keyword);
    }
    // In another format all cells are written anew, without loss.
    if (!saved) {
      ComPtr<IRasterStorageDef> storage;
      std::int32_t compression = qiroCompressionNone;
      check(get_StorageDef(storage.out()));
      check(storage->get_CompressionType(&compression));
      // JPEG and LERC can alter cells, so a raster that is compressed in any way is saved with
      // LZ77. One without compression stays without.
      if (compression != qiroCompressionNone) check(storage->put_CompressionType(qiroCompressionLZ77));
      check(SaveAs(wanted.c_str(), target, keyword.c_str(), storage.get(), saved.out()));
      bringStatistics(*file(), wanted, saved.get());
      const auto pyramid = query<IRasterPyramid>(saved);
      // The new file gets as many pyramid levels as this one has, built from its own cells. With 0
      // levels nothing is built.
      if (const std::int32_t levels = file()->pyramidLevels(); levels > 0 && pyramid)
        check(pyramid->Build(levels, RSP_NearestNeighbor, qiroCompressionNone, 0, VARIANT_FALSE, nullptr));
    }
    return query<IDataset>(saved).copyTo(copy);
  });
}
HRESULT RasterDatasetObject::Delete() {
  if (catalog_) return reportError(E_ACCESSDENIED, L"A raster of a catalog goes with its row.");
  return answer([&] {
    // The file is let go first, so that this object's own hold on it does not stand in the way of
    // removing it. If remove throws, nothing is reported and permanent_ stays as it was.
    fileChanged();
    rastersOf(workspace_.get()).remove(name_);
    noteChange();
    permanent_ = true;  // there is nothing left to remove
  });
}
HRESULT RasterDatasetObject::Rename(const wchar_t* name) {
  if (!name || !*name) return reportError(E_INVALIDARG, L"A raster needs a name.");
  if (catalog_) return reportError(E_ACCESSDENIED, L"A raster of a catalog is called as its row says.");
  return answer([&] {
    fileChanged();
    // The name that is kept is the one rename answers, not the one that was asked for. noteChange
    // runs before name_ is replaced and so reports the old name; the new one is taken only after
    // the rename has succeeded.
    const std::wstring now = rastersOf(workspace_.get()).rename(name_, name);
    noteChange();
    name_ = now;
  });
}

HRESULT RasterDatasetObject::get_SpatialReference(ISpatialReference** reference) {
  return answer([&] { return referenceOf(file()->outline()).copyTo(reference); });
}
HRESULT RasterDatasetObject::get_Extent(IEnvelope** extent) {
  return answer([&] {
    const raster::Layout& layout = file()->outline();
    return makeEnvelope(layout.grid.extent(), referenceOf(layout).get()).copyTo(extent);
  });
}

HRESULT RasterDatasetObject::get_Count(std::int32_t* count) {
  return answer([&] { return answerValue(file()->outline().bands, count); });
}
HRESULT RasterDatasetObject::Item(std::int32_t index, IRasterBand** band) {
  if (!band) return E_POINTER;
  *band = nullptr;
  return answer([&] {
    const auto source = file();
    // Indexes count from 0 but the message counts from 1: in a raster of three bands, index 3 is
    // refused as band 4.
    if (index < 0 || index >= source->outline().bands)
      throw Failure{E_INVALIDARG, L"'" + name_ + L"' has no band " + std::to_wstring(index + 1) + L"."};
    const raster::Extras& extras = source->extras();
    // The last value is true only for the first band, and only if the file has a color table.
    return makeBand({ComPtr<IUnknown>(unknown()), ComPtr<IRasterDataset>(this), source, index, names()[index],
                     meaningOf(extras, index), index == 0 && !extras.colors.empty()})
        .copyTo(band);
  });
}
HRESULT RasterDatasetObject::FindBand(const wchar_t* name, IRasterBand** band) {
  if (!name || !band) return E_POINTER;
  *band = nullptr;
  // The index that was found passes through Item, whose range check applies to it too.
  return answer([&] { return Item(names().find(name), band); });
}
HRESULT RasterDatasetObject::AppendBand(IRasterBand*) {
  return reportError(E_NOTIMPL, L"Bands are added to rasters, which are saved then.");
}

HRESULT RasterDatasetObject::get_Metadata(BSTR* xml) {
  return answer([&] {
    // A table has no file beside which the text could lie, so the workspace's store keeps it.
    if (isTable()) return answerText(storeOf(workspace_.get()).metadata(name_), xml);
    return answerText(metadataBeside(path()), xml);
  });
}
HRESULT RasterDatasetObject::put_Metadata(const wchar_t* xml) {
  return answer([&] {
    // For a table null becomes an empty text, since the store is given a text and not a pointer.
    if (isTable()) return storeOf(workspace_.get()).putMetadata(name_, xml ? xml : L"");
    putMetadataBeside(pathToChange(), xml);
  });
}
HRESULT RasterDatasetObject::AlterSpatialReference(ISpatialReference* reference) {
  return change([&](const std::wstring& path) {
    // Thrown inside the lambda, so the refusal comes back as the result of change, and neither is
    // the file dropped nor a change reported.
    refuseTable();
    raster::engine().putSystem(path, coordinateSystemOf(reference).get());
  });
}

HRESULT RasterDatasetObject::putref_ColorMap(IRasterColorMap* colors) {
  if (!colors) return E_POINTER;
  return change([&](const std::wstring& path) {
    raster::Extras extras;
    std::int32_t count = 0;
    check(colors->get_Count(&count));
    // The position in the list is the cell value that has the color: a map of 256 colors covers
    // the values 0 to 255.
    extras.colors.resize(static_cast<std::size_t>(count));
    for (std::int32_t value = 0; value < count; ++value)
      check(colors->get_Color(value, &extras.colors[static_cast<std::size_t>(value)]));
    raster::engine().putExtras(path, extras);
  });
}
HRESULT RasterDatasetObject::putref_KeyProperties(IRasterKeyProperties* properties) {
  if (!properties) return E_POINTER;
  return change([&](const std::wstring& path) {
    ComPtr<IPropertySet> set;
    Variant names, values;
    check(properties->get_Properties(set.out()));
    std::int32_t count = 0;
    check(set->get_Count(&count));
    // An empty set has no arrays to read. This leaves only the lambda: the engine is not called,
    // but the open file is still dropped and the change reported.
    if (count == 0) return;
    check(set->GetAllProperties(names.out(), values.out()));
    raster::Extras extras;
    // Names and values are two arrays that belong together by index, both counted from 0. Should a
    // name come twice, the later value replaces the earlier one.
    for (std::int32_t index = 0; index < count; ++index) {
      BString name;
      Variant value;
      check(SafeArrayGetElement(names.parray, &index, name.out()));
      check(SafeArrayGetElement(values.parray, &index, value.out()));
      extras.properties[toUtf8(name.view())] = toUtf8(value.text().view());
    }
    raster::engine().putExtras(path, extras);
  });
}

// The argument makes no difference: the request has skips of 1 and ignores no values either way.
HRESULT RasterDatasetObject::ComputeStatistics(VARIANT_BOOL) { return Compute(1, 1, VARIANT(), nullptr); }
HRESULT RasterDatasetObject::DeleteStatistics() {
  return write([](const std::wstring& path) { raster::engine().putStatistics(path, {}); });
}
HRESULT RasterDatasetObject::Compute(std::int32_t skipX, std::int32_t skipY, const VARIANT& ignored,
                                     ITrackCancel* cancel) {
  // Skips below 1 are raised to 1, so 0 and -5 ask for the same as 1.
  const raster::StatisticsRequest request{std::max(skipX, 1), std::max(skipY, 1), wholeNumbersIn(ignored)};
  return write([&](const std::wstring& path) {
    if (isTable())  // the cells are elsewhere
      raster::engine().putStatistics(path, raster::statisticsOf(*file(), request, progressOf(cancel)));
    else
      raster::engine().computeStatistics(path, request, progressOf(cancel));
  });
}

HRESULT RasterDatasetObject::get_IsPresent(VARIANT_BOOL* present) {
  return answer([&] { return answerBool(file()->pyramidLevels() > 0, present); });
}
HRESULT RasterDatasetObject::Build(std::int32_t levels, rstResamplingTypes resampling,
                                   std::int32_t compression, std::int32_t quality, VARIANT_BOOL skipFirst,
                                   ITrackCancel* cancel) {
  const raster::Pyramids wanted{levels, resampling, compression, quality, skipFirst != VARIANT_FALSE};
  // This does not go through write, because the pyramids of a table are built by the workspace and
  // not in a file beside it.
  return answer([&] {
    if (isTable())
      rastersOf(workspace_.get()).buildPyramids(name_, wanted, progressOf(cancel));
    else
      raster::engine().buildPyramids(pathToChange(), wanted, progressOf(cancel));
    // Without this, get_IsPresent and get_StorageDef would go on telling the number of levels from
    // before.
    fileChanged();
  });
}

HRESULT RasterDatasetObject::SaveAs(const wchar_t* name, IWorkspace* workspace, const wchar_t* format,
                                    IRasterStorageDef* storage, IRasterDataset** saved) {
  // The copy reads from a file opened for it alone, not from file_. The storage may be null, as
  // MakePermanentAs passes it.
  ComPtr<IRaster> raster;
  RETURN_IF_FAILED(CreateFullRaster(raster.out()));
  return copyRaster({raster.get(), name, workspace, format, storage}, saved);
}

HRESULT RasterDatasetObject::putref_AttributeTable(ITable* table) {
  return change([&](const std::wstring& path) { writeAttributeTable(path, table, nullptr); });
}

ComPtr<IRasterDataset> openRaster(IWorkspace* workspace, std::wstring_view name, bool permanent) {
  // A name that leads to a row is opened through its catalog, and permanent then plays no part. An
  // item with a negative rowId stands for no row, so its name is tried as a raster of the
  // workspace.
  if (const auto item = catalogItemNamed(workspace, name); item && item->rowId >= 0) {
    ComPtr<IRasterDataset> opened;
    check(openCatalogItem(item->catalog.get(), item->rowId, opened.out()));
    return opened;
  }
  auto dataset = make<RasterDatasetObject>(ComPtr<IWorkspace>(workspace), std::wstring(name), permanent);
  dataset->file();  // what cannot be read is told at once
  return dataset;
}

// The cells are written anew, beside the old file, which gives way when they are whole.
HRESULT RasterDatasetObject::fill(IRaster* raster, std::int32_t instances, ITrackCancel* cancel) {
  ComPtr<IRasterStorageDef> storage;
  ComPtr<IRasterDataset> saved;
  BString format;
  // Storage and format are asked for while the old file is still there, because the new one is to
  // be stored in the same way. Asking opens the file, which is why fileChanged must come after
  // this and before copyRaster replaces it.
  RETURN_IF_FAILED(get_StorageDef(storage.out()));
  RETURN_IF_FAILED(get_Format(format.out()));
  if (!catalog_) {
    fileChanged();
    return copyRaster(
        {raster, name_.c_str(), workspace_.get(), format.c_str(), storage.get(), instances, cancel},
        saved.out());
  }
  RETURN_IF_FAILED(
      putCatalogItem({catalog_.get(), rowId_, nullptr, raster, storage.get(), cancel}, saved.out()));
  return answer([&] {
    fileChanged();
    // The row may now name another file. name_ has to be set before fileOfRow, which builds the
    // path from it; format merely serves as the buffer for the name.
    check(query<IDataset>(saved)->get_Name(format.out()));
    name_ = format.view();
    rowFile_ = fileOfRow();
  });
}

HRESULT fillRaster(IRaster* raster, IRasterDataset* target, std::int32_t instances, ITrackCancel* cancel) {
  auto* const dataset = dynamic_cast<RasterDatasetObject*>(target);
  // The cast gives null for a null target as well as for a dataset of another class, and both are
  // refused like a missing raster.
  return raster && dataset ? dataset->fill(raster, instances, cancel) : E_INVALIDARG;
}

}  // namespace qiro
