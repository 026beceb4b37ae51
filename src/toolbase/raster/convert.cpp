// Raster datasets made from rasters: empty ones of the same shape, and complete copies.
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geometry/geometry.h"
#include "platform/raster/analysisutil.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/workspaces.h"
#include "src/toolbase/raster/rastersettings.h"
#include "src/toolbase/raster/rastershape.h"
#include "src/toolbase/raster/writeoutput.h"

namespace qiro {
namespace {

using namespace raster;

// Makes new raster datasets from an existing raster, either empty with the same shape or complete
// with cells, metadata and, where they still hold, statistics. Both ways open the target, read the
// raster's shape, choose a format and prepare a storage definition before anything is created, so
// an unsuited request fails early. An empty copy is gathered in one structure and handed to a
// database or a folder, depending on which interface the workspace offers. A complete copy goes
// through the shared output writer, and the extras follow once the cells are saved.
enum : std::int32_t { kUnsuitedPixelType = 446, kUnsuitedForJpeg = 1523 };

// A format that the caller names wins; null or empty text means that the path decides.
String formatFor(const wchar_t* given, const wchar_t* path) {
  BString derived;
  if (given && *given) return String(given);
  GPFunctionBase::DeriveRasterFormat(path, derived.out());
  return String(derived.view());
}

// That of the raster's own dataset, or a new one; both with the settings of the environments.
ComPtr<IRasterStorageDef> storageFor(IRaster* raster, IGPEnvironmentManager* environments) {
  ComPtr<IRasterDataset> source;
  ComPtr<IRasterStorageDef> storage;
  // Failures here are not reported: without a source dataset or its definition the pointer stays
  // null and a new definition is made.
  if (SUCCEEDED(raster->get_RasterDataset(source.out())) && source) source->get_StorageDef(storage.out());
  if (!storage) storage = create<IRasterStorageDef>(CLSID_RasterStorageDef);
  // Applied last, so that the environments have their say over what the source dataset brought
  // along.
  GPFunctionBase::ApplyRasterGDBEnvironmentToRasterStorageDef(environments, storage.get());
  return storage;
}

// Coordinates need a range to be kept in: three times the raster's, around it.
ComPtr<ISpatialReference> referenceWithDomain(const RasterShape& shape) {
  // Works on a clone, because setting a domain on the raster's own reference would change the
  // raster's as well.
  const auto reference = shape.reference ? cloneOf(shape.reference) : unknownSpatialReference();
  double xMin = kNoValue, xMax = 0, yMin = 0, yMax = 0;
  // A call that succeeds but leaves xMin as not-a-number counts as no domain. An existing domain
  // is kept, even if it is narrower than the one below.
  if (!reference || (SUCCEEDED(reference->GetDomain(&xMin, &xMax, &yMin, &yMax)) && !std::isnan(xMin)))
    return reference;
  WKSEnvelope room = shape.box;
  // A box from 0 to 100 grows by its width on each side, to -100 to 200.
  room.Expand(room.Width(), room.Height(), false);
  reference->SetDomain(room.XMin, room.XMax, room.YMin, room.YMax);
  return reference;
}

// Path, keyword and target are borrowed from the call that fills this, so it must not outlive that
// call.
struct EmptyCopy {
  const wchar_t* path;
  const wchar_t* keyword;
  const RasterTarget& target;
  String format;
  RasterShape shape;
  ComPtr<IRasterStorageDef> storage;
};

HRESULT createInDatabase(const EmptyCopy& wanted, IRasterWorkspaceEx& database, IRasterDataset** dataset) {
  // Tested before the dataset exists, so that a compression unsuited to the pixel type leaves
  // nothing behind.
  RETURN_IF_FAILED(GPFunctionBase::TestRasterGDBCompression(wanted.storage.get(), wanted.shape.type));
  const auto definition = create<IRasterDef>(CLSID_RasterDef);
  if (!definition) return E_FAIL;
  definition->putref_SpatialReference(referenceWithDomain(wanted.shape).get());
  // A catalog in the target takes the dataset in. Neither call is told rows or columns, so a
  // request for one cell makes no difference in a database.
  if (wanted.target.catalog)
    return GPFunctionBase::CreateRasterDatasetWithinCatalog(
        wanted.target.name, wanted.target.catalog.get(), wanted.shape.bands, wanted.shape.type,
        wanted.storage.get(), wanted.keyword, definition.get(), nullptr, dataset);
  return database.CreateRasterDataset(wanted.target.name, wanted.shape.bands, wanted.shape.type,
                                      wanted.storage.get(), wanted.keyword, definition.get(), nullptr,
                                      dataset);
}

HRESULT createInFolder(const EmptyCopy& wanted, IRasterStorageDefWorkspace& folder,
                       IRasterDataset** dataset) {
  const RasterShape& shape = wanted.shape;
  // Receives the pixel type that the format can store, which may differ from the raster's. If it
  // is still unknown afterwards, the format cannot hold this raster.
  rstPixelType stored = PixelUnknown;
  GPFunctionBase::CanCreateCopyAs(wanted.path, wanted.format, shape.type, shape.bands, shape.hasColors,
                                  stored);
  if (stored == PixelUnknown) return reportCode(kUnsuitedPixelType);
  // A cloud raster counts its rows from the upper corner, which its storage definition has.
  ComPtr<IPoint> corner = makePoint(shape.box.XMin, shape.box.YMin);
  // There is an origin to read, since CreateRasterDatasetFromRaster puts the upper left corner
  // into a definition that has none.
  if (wanted.format.CompareNoCase(L"CACHE") == 0) wanted.storage->get_Origin(corner.out());
  return folder.CreateRasterDataset(wanted.target.name, wanted.format, corner.get(), shape.columns,
                                    shape.rows, shape.cellX, shape.cellY, shape.bands, stored,
                                    shape.reference.get(), VARIANT_TRUE, wanted.storage.get(), wanted.keyword,
                                    dataset);
}

// JPEG takes pictures of one or three bands without a colour map.
HRESULT testJpeg(const OutputRaster& output, const RasterShape& shape) {
  std::int32_t compression = 0;
  rstPixelType stored = PixelUnknown;
  output.storage->get_CompressionType(&compression);
  // The rule is applied to the type that will be stored, not to that of the raster, because the
  // format may change it.
  GPFunctionBase::CanCreateCopyAs(output.path, output.format, shape.type, shape.bands, shape.hasColors,
                                  stored);
  const bool suits =
      (stored == PixelU8 || stored == PixelU16) && (shape.bands == 1 || shape.bands == 3) && !shape.hasColors;
  // The whole "or" is the condition: other compressions pass whatever the bands are. With JPEG,
  // three bands of PixelU8 without colours pass and four bands give the error code.
  return compression != qiroCompressionJPEG || suits ? S_OK : reportCode(kUnsuitedForJpeg);
}

}  // namespace

HRESULT GPFunctionBase::CreateRasterDatasetFromRaster(IGPUtilities* utilities, const wchar_t* path,
                                                      IRaster* raster, const wchar_t* configKeyword,
                                                      bool toEightBitUnsigned, bool expandColormap,
                                                      IGPEnvironmentManager* environments,
                                                      IRasterDataset** rasterDataset, bool oneCell,
                                                      const wchar_t* format, IRasterStorageDef* storage) {
  if (!raster || !rasterDataset) return E_POINTER;
  *rasterDataset = nullptr;
  RasterTarget target;
  RETURN_IF_FAILED(openTarget(utilities, path, target));
  EmptyCopy wanted{path, configKeyword, target, target.formatOr(formatFor(format, path)), {}, {}};
  bool isTaken = false;
  // For a cloud raster the test for an existing dataset is skipped.
  if (wanted.format.CompareNoCase(L"CACHE") != 0)
    RETURN_IF_FAILED(answer([&] { isTaken = target.isTaken(wanted.format); }));
  if (isTaken) return kDatasetExists;
  RasterShape& shape = wanted.shape;
  RETURN_IF_FAILED(readShape(raster, shape));
  if (toEightBitUnsigned) shape.type = PixelU8;
  // Each cell's colour becomes three bands. The larger of the two types is taken, so one that
  // ranks below PixelU8 is raised to it and a higher one stays. With the flag cleared, the format
  // is later asked about plain bands.
  if (expandColormap && shape.hasColors) {
    shape.bands = 3;
    shape.type = std::max(shape.type, PixelU8);
    shape.hasColors = VARIANT_FALSE;
  }
  // Only the counts shrink; box and cell size remain those of the raster.
  if (oneCell) shape.columns = shape.rows = 1;
  // A definition from the caller is used without the environment settings. It is not cloned, so
  // the origin below may be set on the caller's object.
  wanted.storage = storage ? ComPtr<IRasterStorageDef>(storage) : storageFor(raster, environments);
  ComPtr<IPoint> origin;
  wanted.storage->get_Origin(origin.out());
  if (!origin) wanted.storage->putref_Origin(makePoint(shape.box.XMin, shape.box.YMax).get());

  return outputs::guardCreation(query<IGPErrorService>(utilities).get(), [&]() -> HRESULT {
    // The database is asked for first, so a workspace that offers both interfaces is treated as a
    // database.
    if (const auto database = query<IRasterWorkspaceEx>(target.workspace))
      return createInDatabase(wanted, *database, rasterDataset);
    const auto folder = query<IRasterStorageDefWorkspace>(target.workspace);
    return folder ? createInFolder(wanted, *folder, rasterDataset) : E_FAIL;
  });
}

HRESULT GPFunctionBase::ConvertRasterDatasetToRasterDataset(
    IGPUtilities* utilities, const wchar_t* path, IRaster* raster, IGPEnvironmentManager* environments,
    const wchar_t* configKeyword, IRasterDataset** rasterDataset, std::int32_t resampling,
    const wchar_t* format, IGPMessages* messages, ITrackCancel* cancel) {
  if (!raster || !rasterDataset) return E_POINTER;
  *rasterDataset = nullptr;
  RasterTarget target;
  RasterShape shape;
  RETURN_IF_FAILED(openTarget(utilities, path, target));
  RETURN_IF_FAILED(readShape(raster, shape));
  // Starts from a fresh definition, unlike the empty copy: the source dataset's own storage
  // settings are not carried over.
  const auto storage = create<IRasterStorageDef>(CLSID_RasterStorageDef);
  if (!storage) return E_FAIL;
  ApplyRasterGDBEnvironmentToRasterStorageDef(environments, storage.get());
  storage->putref_Origin(makePoint(shape.box.XMin, shape.box.YMax).get());
  const OutputRaster wanted{path,
                            raster,
                            target,
                            target.formatOr(formatFor(format, path)),
                            storage.get(),
                            environments,
                            messages,
                            cancel,
                            String(configKeyword),
                            {L"TIFF", L"GRID", L"CACHE", L"IMAGINE Image"}};
  // Like fitToPlace below, this has to come before writing, while a refusal still costs nothing.
  if (!target.inDatabase) RETURN_IF_FAILED(testJpeg(wanted, shape));
  RETURN_IF_FAILED(fitToPlace(wanted));
  // -1 asks for the method of the environments; other numbers are taken as the method itself. It
  // is set on the caller's raster and stays there.
  RETURN_IF_FAILED(raster->put_ResampleMethod(resampling == -1
                                                  ? GetRasterEnvResampleType(environments)
                                                  : static_cast<rstResamplingTypes>(resampling)));

  ComPtr<IRasterDataset> saved, source;
  RETURN_IF_FAILED(writeOutput(wanted, saved));
  // Pyramids are made from the saved cells, so they follow the writing. What comes of them, of the
  // metadata and of the statistics is not looked at, and the dataset is returned regardless.
  buildPyramids(wanted, saved.get());
  raster->get_RasterDataset(source.out());
  CopyRasterDatasetMetadata(source.get(), saved.get());
  // Statistics describe the source's stored cells. If the raster shows other values, they would be
  // wrong for the copy.
  if (showsStoredCells(raster) && RasterUtil::CanCopyStats(source.get(), saved.get()))
    CopyStatsHistogram(source.get(), saved.get());
  return saved.copyTo(rasterDataset);
}

HRESULT GPFunctionBase::AdjustSaveAsPixelTypeNoData(IRasterDataset* rasterDataset, IRaster* raster) {
  const auto properties = query<IRasterProps>(raster);
  if (!rasterDataset || !properties) return E_POINTER;
  BString format;
  RETURN_IF_FAILED(rasterDataset->get_Format(format.out()));
  // S_FALSE tells the caller that nothing was adjusted.
  if (format.IsEmpty() || equalNoCase(format.view(), L"PLR")) return S_FALSE;
  Variant noData;
  rstPixelType type = PixelUnknown;
  properties->get_NoDataValue(noData.out());
  properties->get_PixelType(&type);
  String keyword(format.view());
  // The mask strips the array and by-reference flags, so an array of VT_R4 is compared as VT_R4.
  // Type and NoData are settled anew when there is no NoData value or when its type is not that of
  // the pixels.
  if (noData.isEmpty() || (noData.vt & VT_TYPEMASK) != variantTypeOf(type))
    GEOUTIL_SetSaveAsPixelTypeNoData(raster, nullptr, keyword, 0);
  return S_OK;
}

}  // namespace qiro
