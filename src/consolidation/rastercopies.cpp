/*
 * Copies rasters into a package, into a geodatabase or as files, and brings along the images that
 * a raster catalog names. copyRaster goes through copyInto, which copies a raster whole, cuts it
 * with the geoprocessing tool or leaves a placeholder, depending on the extent; what a geodatabase
 * refuses is tried again as a file. copyImagesOfCatalog walks the rows of a table that was already
 * copied, has Images bring each image, and writes the new paths and boxes into the rows. Cells of
 * complex numbers are not written anew on either path.
 */
#include "src/consolidation/rastercopies.h"

#include <map>

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/runningtracker.h"
#include "platform/com/variantarray.h"
#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/table.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/result.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/os/newfolder.h"
#include "platform/raster/cells.h"
#include "platform/raster/rastercatalog.h"
#include "platform/raster/rasterdataset.h"
#include "platform/raster/writtenname.h"
#include "platform/text/bstring.h"
#include "platform/text/errortext.h"
#include "platform/text/filesystempath.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/consolidation/foldercopies.h"
#include "src/consolidation/securedmetadata.h"
#include "src/consolidation/toolboxes/handedon.h"
#include "src/consolidation/warnings.h"
#include "src/utilities/folderworkspaces.h"

namespace qiro::consolidation {
namespace {

// Null where the extent leaves nothing out.
ComPtr<IEnvelope> extentFor(const Options& options, const Source& source) {
  // With `extentForDatabasesOnly`, a raster that is not remote is copied whole.
  return options.extentForDatabasesOnly && !source.isRemote() ? nullptr : options.extent;
}

ComPtr<IDataset> datasetAt(const PackageRun& run, const String& path) {
  ComPtr<IUnknown> dataset;
  check(run.utilities->OpenDatasetFromPath(path, dataset.out()));
  return query<IDataset>(dataset);
}

// "JPEG 75": lossy cells do not get worse in a copy than they are. All others stay as exact as they were.
String compressionOf(IRasterDataset& raster) {
  // The text is a value for the tool's compression setting. A JPEG of quality 75 gives "JPEG 75",
  // one whose quality is not known "JPEG", and every other compression gives "LZ77", which loses
  // nothing. A raster that does not tell how it is stored counts as not compressed.
  ComPtr<IRasterStorageDef> storage;
  std::int32_t kind = qiroCompressionNone, quality = 0;
  if (FAILED(raster.get_StorageDef(storage.out())) || !storage) return L"NONE";
  check(storage->get_CompressionType(&kind));
  if (kind == qiroCompressionNone) return L"NONE";
  if (kind != qiroCompressionJPEG) return L"LZ77";
  storage->get_CompressionQuality(&quality);
  return quality > 0 ? String::formatted(L"JPEG %d", quality) : String(L"JPEG");
}

// Only the first band is asked, and whatever fails on the way counts as no statistics.
bool hasStatistics(IUnknown* raster) {
  const auto bands = query<IRasterBandCollection>(raster);
  ComPtr<IRasterBand> first;
  VARIANT_BOOL has = VARIANT_FALSE;
  return bands && SUCCEEDED(bands->Item(0, first.out())) && first && SUCCEEDED(first->HasStatistics(&has)) &&
         has;
}

// The tools that copy rasters, with settings of their own: nobody else's change.
class RasterTool {
 public:
  // Each RasterTool has a geoprocessor of its own, so an extent or compression set for one raster
  // does not reach the next.
  explicit RasterTool(const PackageRun& run) : run_(run) {
    if (!geoprocessor_) throw E_FAIL;
    check(geoprocessor_->put_OverwriteOutput(VARIANT_TRUE));
    check(geoprocessor_->put_AddOutputsToMap(VARIANT_FALSE));
    check(geoprocessor_->put_LogHistory(VARIANT_FALSE));
  }
  // Without an extent the setting is left alone and the tool takes the whole raster.
  void clip(IEnvelope* extent) {
    if (extent) check(geoprocessor_->SetEnvironment(GPEnvConstants::c_extent, Variant(extent)));
  }
  // Call it before run. A raster without statistics gets none in its copy either; for others the
  // tool's own default holds.
  void storeLike(IRasterDataset& raster) {
    check(geoprocessor_->SetEnvironment(GPEnvConstants::c_compression, Variant(compressionOf(raster))));
    if (!hasStatistics(&raster))
      check(geoprocessor_->SetEnvironment(GPEnvConstants::c_statistics, Variant(L"NONE")));
  }
  // The tool takes its values by position: source, copy, and as a third the configuration keyword,
  // if there is one.
  void run(const wchar_t* tool, const String& from, const String& to) {
    const auto values = create<IVariantArray>(CLSID_VariantArray);
    if (!values) throw E_FAIL;
    check(values->Add(Variant(from)));
    check(values->Add(Variant(to)));
    if (!run_.options.configKeyword.IsEmpty()) check(values->Add(Variant(run_.options.configKeyword)));
    ComPtr<IGeoProcessorResult> result;
    const HRESULT hr = geoprocessor_->Execute(tool, values.get(), run_.tracker.get(), result.out());
    RunningTracker::goOn();
    check(hr);
    // Reached only when the tool succeeded. Otherwise the failure itself is reported.
    tellWarnings(result);
  }

 private:
  // The tool has a list of its own.
  static void tellWarnings(const ComPtr<IGeoProcessorResult>& result) {
    ComPtr<IGPMessages> messages;
    if (result) check(result->get_Messages(messages.out()));
    for (const ComPtr<IGPMessage>& message : elementsOf(messages)) {
      BString text;
      auto type = qiroGPMessageTypeInformative;
      check(message->get_Type(&type));
      check(message->get_Description(text.out()));
      // Other messages of the tool are dropped.
      if (type == qiroGPMessageTypeWarning) warn(text.c_str());
    }
  }

  const PackageRun& run_;
  ComPtr<IGeoProcessor> geoprocessor_ = create<IGeoProcessor>(CLSID_GeoProcessor);
};

bool hasComplexCells(IRasterDataset& raster) {
  ComPtr<IRaster> cells;
  auto type = PixelUnknown;
  check(raster.CreateFullRaster(cells.out()));
  check(query<IRasterProps>(cells)->get_PixelType(&type));
  return type == PixelComplexInteger || type == PixelComplexFloat;
}

// The extent in a raster's own system. The caller's stays as it is.
ComPtr<IEnvelope> extentIn(IEnvelope* extent, IRaster& raster) {
  ComPtr<ISpatialReference> reference;
  check(query<IRasterProps>(&raster)->get_SpatialReference(reference.out()));
  // The extent in the options serves all rasters of the run, and projecting changes the object
  // itself. Without the clone the next raster would start from this one's system.
  const auto own = cloneOf(ComPtr<IEnvelope>(extent));
  // A raster without a spatial reference gets the extent with its numbers as they are.
  if (reference) check(query<IGeometry>(own)->Project(reference.get()));
  return own;
}

// One missing cell as large as the extent, for a raster that lies elsewhere: whoever uses it finds a raster.
ComPtr<IDataset> placeholder(IRaster& raster, IEnvelope* extent, Target& target, const String& name) {
  // This changes `raster` itself, which the caller must not use for its cells afterwards. With a
  // width and height of 1, the one cell spans the extent.
  const auto shape = query<IRasterProps>(&raster);
  ComPtr<IRasterDataset> saved;
  check(shape->putref_Extent(extent));
  check(shape->put_Width(1));
  check(shape->put_Height(1));
  // It goes into the geodatabase of the target even when the raster was to become a file, which is
  // why copyInto looks for a free name there.
  check(query<IRasterSaveAs>(&raster)->SaveAs(name, &target.workspace(), L"", nullptr, saved.out()));
  return query<IDataset>(saved);
}

ComPtr<IWorkspace> openFolder(const String& path) { return folderWorkspace(path, qiroDTRasterDataset); }

// Into a geodatabase of the package, or as a file into a folder.
ComPtr<IDataset> copyInto(PackageRun& run, const Source& source, Target& target, const String& name,
                          bool convert) {
  ComPtr<IUnknown> opened;
  check(source.name->Open(opened.out()));
  const auto dataset = query<IDataset>(opened);
  const auto raster = query<IRasterDataset>(opened);
  const auto extent = extentFor(run.options, source);
  if (!raster) throw Failure{E_FAIL, L"'" + source.path.str() + L"' is no raster."};
  // Complex cells matter only if there is something to cut; without an extent they are copied like
  // all others.
  const bool isWhole = extent && hasComplexCells(*raster);
  // copyRaster catches this and calls again without `convert`. The raster then comes whole, as a
  // file, with the warning below.
  if (isWhole && convert) throw Failure{E_NOTIMPL, L"Cells of complex numbers are never written anew."};
  if (isWhole)
    warn(L"'" + source.path +
         L"' is packaged with what lies outside of the extent: cells of complex numbers are "
         L"never written anew.");
  // The dataset copies itself, with no tool and no settings.
  if (!extent || isWhole) {
    ComPtr<IDataset> copy;
    const auto folder = convert ? nullptr : openFolder(folderForFile(run, target, source.path));
    check(dataset->Copy(name, convert ? &target.workspace() : folder.get(), copy.out()));
    return copy;
  }

  ComPtr<IRaster> cells;
  check(raster->CreateFullRaster(cells.out()));
  const auto own = extentIn(extent.get(), *cells);
  // S_FALSE says that the extent misses the raster. The cells were made only to find this out: the
  // tool below reads the source anew from its path.
  if (GPFunctionBase::SetClipArea(cells.get(), own.get(), nullptr) == S_FALSE) {
    // A file name such as "dem.tif" loses its ending and becomes a free name in the geodatabase.
    // With `convert` the name is already meant for it.
    const String free = convert ? name : target.freeName(FileSystemPath(name).GetBaseName());
    return placeholder(*cells, own.get(), target, free);
  }
  cells.reset();
  RasterTool tool(run);
  tool.clip(own.get());
  tool.storeLike(*raster);
  if (convert) target.workspace();  // it is there before the tool looks for it
  const String path = (convert ? target.workspacePath() : folderForFile(run, target, source.path)) + L"/" +
                      String(writtenNameOf(name.view()));
  tool.run(L"CopyRaster_management", source.path, path);
  // Only copies into the geodatabase leave something to compact, and a mark that is already set
  // stays.
  target.needsCompacting |= convert;
  return datasetAt(run, path);
}

// --- Tables that name images -----------------------------------------------------------------------------

struct ImageFields {
  // Looks up the positions once for all rows, and refuses a table that lacks one of the fields
  // before any row is changed. The order of the names fixes the meaning of `at`: 0 is the image, 1
  // to 4 are the sides in the order that box and setBox use.
  explicit ImageFields(ITable& table) {
    const wchar_t* const names[] = {L"IMAGE", L"XMIN", L"YMIN", L"XMAX", L"YMAX"};
    for (std::size_t i = 0; i < std::size(names); ++i) {
      check(table.FindField(names[i], &at[i]));
      if (at[i] < 0)
        throw Failure{E_INVALIDARG, L"The raster catalog has no field '" + std::wstring(names[i]) + L"'."};
    }
  }
  String image(IRow& row) const {
    Variant value;
    check(row.get_Value(at[0], value.out()));
    return value.text();
  }
  // Empty for a row that does not say where its image lies.
  WKSEnvelope box(IRow& row) const {
    double sides[4];
    for (std::size_t i = 0; i < 4; ++i) {
      Variant value;
      check(row.get_Value(at[i + 1], value.out()));
      // One side that is no number, a null for instance, makes the whole box empty. Such a row
      // keeps its sides as they are, and its image is not tested against the extent.
      if (FAILED(value.ChangeType(VT_R8))) return {};
      sides[i] = value.dblVal;
    }
    return {sides[0], sides[1], sides[2], sides[3]};
  }
  void setBox(IRow& row, const WKSEnvelope& box) const {
    const double sides[] = {box.XMin, box.YMin, box.XMax, box.YMax};
    for (std::size_t i = 0; i < 4; ++i) check(row.put_Value(at[i + 1], Variant(sides[i])));
  }
  std::int32_t at[5];
};

// The extent is brought into the image's system, and the box of the row is compared as if it were
// in that system too. No extent or an empty box counts as meeting.
bool meets(const WKSEnvelope& box, IRaster& image, IEnvelope* extent) {
  WKSEnvelope wanted;
  return !extent || box.IsEmpty() ||
         (SUCCEEDED(extentIn(extent, image)->QueryWKSCoords(&wanted)) && !box.Disjoint(wanted));
}

// The folder on disk around the table's geodatabase or beside its file. For a catalog in the
// folder "x/data.gdb" that is "x/data.gdb" itself; for one in a database that is the single file
// "x/data.mdb" it is "x".
String folderOf(const PackageRun& run, ITable& table) {
  ComPtr<IName> name;
  ComPtr<IDataElement> element;
  BString path;
  check(query<IDataset>(&table)->get_FullName(name.out()));
  check(run.utilities->MakeDataElementFromName(name.get(), element.out()));
  if (!element) throw E_FAIL;
  check(element->get_CatalogPath(path.out()));
  const String holder = FileSystemPath(path.c_str()).GetPath();
  const bool isFile = FileExists(holder.view()) && !isFolder(holder.view());  // a database that is one file
  return isFile ? FileSystemPath(holder).GetPath() : holder;
}

// Without coordinates of its own it lies where its row says.
bool isPlacedByRow(IRaster& image) {
  // An image without coordinates has one unit per cell and starts at zero. One of 400 by 300 cells
  // with the extent 0, 0 to 400, 300 passes, and so does 0, -300 to 400, 0, where the rows count
  // downwards. An image with a known coordinate system never passes.
  const auto shape = query<IRasterProps>(&image);
  ComPtr<ISpatialReference> reference;
  ComPtr<IEnvelope> extent;
  WKSEnvelope box;
  std::int32_t width = 0, height = 0;
  check(shape->get_SpatialReference(reference.out()));
  if (reference && !query<IUnknownCoordinateSystem>(reference)) return false;
  check(shape->get_Extent(extent.out()));
  check(shape->get_Width(&width));
  check(shape->get_Height(&height));
  return SUCCEEDED(extent->QueryWKSCoords(&box)) && std::abs(box.XMin) < 1 &&
         std::abs(box.XMax - box.XMin - width) < 0.001 && std::abs(box.YMax - box.YMin - height) < 0.001 &&
         (std::abs(box.YMin) < 1 || std::abs(box.YMax) < 1);
}

// The same cells in another place.
class PlacedCells final : public raster::CellSource {
 public:
  PlacedCells(std::shared_ptr<raster::CellSource> cells, const WKSEnvelope& box)
      : cells_(std::move(cells)), layout_(cells_->layout()) {
    // The columns and rows stay, only their place and size on the ground change. Windows are
    // counted in cells, so read can hand them on unchanged.
    layout_.grid = raster::CellGrid::over(box, layout_.grid.columns, layout_.grid.rows);
  }
  const raster::Layout& layout() const override { return layout_; }
  void read(std::int32_t band, const raster::Window& window, void* cells) override {
    cells_->read(band, window, cells);
  }

 private:
  // Must stay declared before `layout_`, which is filled from it: the constructor's argument has
  // been moved away by then.
  const std::shared_ptr<raster::CellSource> cells_;
  raster::Layout layout_;
};

// As the cells were: a copy does not lose more.
ComPtr<IRasterStorageDef> compressedLike(IRasterDataset& raster) {
  ComPtr<IRasterStorageDef> source;
  const auto storage = create<IRasterStorageDef>(CLSID_RasterStorageDef);
  std::int32_t kind = qiroCompressionNone, quality = 0;
  // Where the source does not tell its storage, the new definition keeps its defaults.
  if (FAILED(raster.get_StorageDef(source.out())) || !source) return storage;
  check(source->get_CompressionType(&kind));
  check(storage->put_CompressionType(kind));
  if (SUCCEEDED(source->get_CompressionQuality(&quality)) && quality > 0)
    check(storage->put_CompressionQuality(quality));
  return storage;
}

// Each image is copied once, under a name of its own, for all rows that show it. Only of those that lie where
// their rows say each row has a part of its own.
class Images {
 public:
  Images(PackageRun& run, const String& from, const String& to) : run_(run), from_(from), to_(to) {}

  // The row's new text; empty for an image that is left out. `box`: of the row, which shrinks with its image.
  String copy(const String& image, WKSEnvelope& box, IEnvelope* extent) {
    // The text of a row may be a full path or one that starts at the source's folder; the first
    // that exists as written is taken.
    const String path = FileExists(image.view()) ? image : from_ + L"/" + image;
    // With the folder that is packed, whole.
    const String came = image.IsEmpty() ? image : placeThatCame(run_, path);
    // An image that came with its folder is not copied again. Its path is told from the folder
    // that holds "images": with "data/images" as `to_`, "data/pics/a.tif" becomes "pics/a.tif".
    // The box stays, as nothing was cut.
    if (!came.IsEmpty()) {
      const auto table = toSystemPath(to_.view()).parent_path();
      return fromUtf8(toSystemPath(came.view()).lexically_relative(table).string());
    }
    ComPtr<IUnknown> opened;
    ComPtr<IRaster> cells;
    const HRESULT hr = run_.utilities->OpenDatasetFromPath(path, opened.out());
    const auto raster = query<IRasterDataset>(opened);
    if (FAILED(hr) || !raster || FAILED(raster->CreateFullRaster(cells.out())))
      return warnOfLoss(path, hr), String();
    // Left out without a warning, since the extent asks for it.
    if (!meets(box, *cells, extent)) return {};
    // Such parts are not kept in `copies_`: two rows may show the same image in two places, and
    // each needs its own cut. If that fails, the row shares the whole copy below.
    if (extent && !box.IsEmpty() && isPlacedByRow(*cells))
      if (const String part = cutInPlace(path, *raster, *cells, *extent, box); !part.IsEmpty()) return part;
    // Two spellings of one path find the same entry. It starts empty and stays so if the copy
    // fails: later rows with that image are left out too, without a second warning.
    const auto [known, isNew] = copies_.try_emplace(canonicalPath(path.view()));
    if (!isNew) return known->second;
    const String file = freeFile(to_, FileSystemPath(path).GetFile());
    // Cutting is tried first. If it cannot be done, the image is copied whole, and copyFiles warns
    // of the surplus if there is an extent.
    if ((extent && cut(path, *raster, *cells, *extent, file)) || copyFiles(path, *raster, file, extent))
      known->second = L"images/" + FileSystemPath(file).GetFile();
    return known->second;
  }

 private:
  // The copy has coordinates, so that it can be cut again. Empty for one that is not written anew.
  String cutInPlace(const String& path, IRasterDataset& raster, IRaster& cells, IEnvelope& extent,
                    WKSEnvelope& box) const {
    if (hasComplexCells(raster)) return {};
    const KeptError quiet;
    const String name = FileSystemPath(freeFile(to_, FileSystemPath(path).GetFile())).GetFile();
    const HRESULT hr = answer([&] {
      const auto part = rasterOf(std::make_shared<PlacedCells>(cellsOf(&cells), box), &cells);
      ComPtr<IRasterDataset> made;
      ComPtr<IEnvelope> place;
      WKSEnvelope cut;
      // A miss need not be tested here, as copy has already compared the row's box with the
      // extent.
      check(GPFunctionBase::SetClipArea(part.get(), &extent, nullptr));
      check(query<IRasterProps>(part)->get_Extent(place.out()));
      check(place->QueryWKSCoords(&cut));
      check(query<IRasterSaveAs>(part)->SaveAs(name, openFolder(to_).get(), L"", compressedLike(raster).get(),
                                               made.out()));
      // Last of all steps, so that after a failure the row still has the box of the whole image.
      box = cut;
    });
    // A cancelled run must stop here. Any other failure gives an empty text, and copy goes on with
    // the whole image.
    if (hr == E_ABORT) throw hr;
    return SUCCEEDED(hr) ? L"images/" + name : String();
  }
  // False for one that is not written anew.
  bool cut(const String& path, IRasterDataset& raster, IRaster& cells, IEnvelope& extent,
           const String& copy) const {
    if (isPlacedByRow(cells) || hasComplexCells(raster)) return false;
    const KeptError quiet;
    const String name = FileSystemPath(copy).GetFile();
    // Differs from `to_` only once a temporary folder was made; the tests below rely on that.
    String folder = to_;
    const HRESULT hr = answer([&] {
      // Tools write nothing into the folder of a geodatabase.
      if (isGeodatabaseFolder(FileSystemPath(to_).GetPath().view())) folder = newTemporaryFolder();
      const String made = folder + L"/" + name;
      RasterTool tool(run_);
      tool.clip(extentIn(&extent, cells).get());
      tool.storeLike(raster);
      tool.run(L"CopyRaster_management", path, made);
      ComPtr<IDataset> moved;
      // Brings the result of the tool from the temporary folder to its place, under the same name.
      if (folder != to_) check(datasetAt(run_, made)->Copy(name, openFolder(to_).get(), moved.out()));
    });
    // Runs after failures as well, since answer has turned them into `hr`, and before a cancel is
    // thrown on.
    if (folder != to_) removeTree(folder.view());
    if (hr == E_ABORT) throw hr;
    return SUCCEEDED(hr);
  }
  // The last way to bring an image. If it fails there is a warning and the answer is false, which
  // leaves the image's rows out.
  bool copyFiles(const String& path, IRasterDataset& raster, const String& copy, bool isTooMuch) const {
    ComPtr<IDataset> made;
    const HRESULT hr =
        query<IDataset>(&raster)->Copy(FileSystemPath(copy).GetFile(), openFolder(to_).get(), made.out());
    if (hr == E_ABORT) throw hr;
    if (FAILED(hr)) return warnOfLoss(path, hr), false;
    if (isTooMuch) warn(L"'" + path + L"' is packaged with what lies outside of the extent.");
    return true;
  }

  PackageRun& run_;
  const String from_, to_;
  std::map<std::wstring, String> copies_;  // by the image that was copied
};

}  // namespace

ComPtr<IDataset> copyRaster(PackageRun& run, const Source& source, Target& target, const String& name,
                            bool convert) {
  // Each way of copying passes through here, so the metadata of a file made as a second try is
  // treated like that of the first.
  const auto copy = [&](const String& as, bool converts) {
    const auto made = copyInto(run, source, target, as, converts);
    secureMetadata(made.get());
    return made;
  };
  if (!convert) return copy(name, false);
  try {
    return copy(name, true);
  } catch (...) {
    // What a geodatabase does not take goes along as a file; the failure of that is the last word.
    answerException();
    RunningTracker::goOn();
    // Here the name gets an ending, "dem" becoming "dem.tif", as the copy is now a file in a
    // folder.
    return copy(name + L".tif", false);
  }
}

// `copy` must already hold the rows of `source`: they are changed in place, and each one whose
// image does not come along is deleted. Relative image paths are looked up from the folder of
// `source`.
void copyImagesOfCatalog(PackageRun& run, ITable& source, ITable& copy) {
  const Options& options = run.options;
  // Images are files, so an extent that is meant for databases alone does not cut them.
  const auto extent = options.extentForDatabasesOnly ? nullptr : options.extent;
  const String folder = folderOf(run, copy) + L"/images";
  if (!CreateDirectories(folder.view()))
    throw Failure{lastErrorCode(), L"The folder '" + folder.str() + L"' cannot be made."};
  const ImageFields fields(copy);
  Images images(run, folderOf(run, source), folder);
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  check(copy.Update(nullptr, VARIANT_FALSE, rows.out()));
  HRESULT next = S_OK;
  while ((next = rows->NextRow(row.out())) == S_OK) {
    RunningTracker::goOn();
    WKSEnvelope box = fields.box(*row);
    // May shrink `box` to the part that was cut, which is why the box is read before and written
    // back after.
    const String image = images.copy(fields.image(*row), box, extent.get());
    if (image.IsEmpty()) {
      check(rows->DeleteRow());
      continue;
    }
    check(row->put_Value(fields.at[0], Variant(image)));
    // A row that had no box does not get one.
    if (!box.IsEmpty()) fields.setBox(*row, box);
    check(rows->UpdateRow(row.get()));
  }
  // The loop ends on S_FALSE after the last row, but also on a failure, which is thrown here so
  // that a half-read table does not pass for a finished one.
  check(next);
  check(rows->Flush());
  // The call fails on a folder with files in it, so images that were copied stay, and its answer
  // is not needed.
  RemoveDirectoryW(folder.view());  // when it is empty
}

}  // namespace qiro::consolidation
