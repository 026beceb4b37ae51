// Empty rasters at catalog paths, for tools that write their cells afterwards.
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/rastervalues.h"
#include "platform/raster/rasterutil.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/workspaces.h"
#include "src/toolbase/raster/rastersettings.h"
#include "src/toolbase/raster/rastertarget.h"
#include "src/toolbase/settings.h"

namespace qiro {
namespace {

using namespace raster;

// Creates empty rasters at a path from plain numbers and settings, with no raster to copy from.
// The public functions differ in where size, origin and storage settings come from, and both end
// in one implementation. That opens the target, refuses a taken name, gathers the request in one
// structure and picks the plain file route or the one with a storage definition. The pixel type is
// passed along by reference, because either route may have to change it, and the caller is told
// the type that resulted.
enum : std::int32_t { kUnsuitedPixelType = 446 };
// Used on both axes, since there is no raster extent here from which a range could be derived.
constexpr double kDomainStart = -10000, kDomainEnd = 11474.83645;

// The settings that come from the environments, or from a tool that read them itself.
struct StorageSettings {
  // The three pointers are borrowed. Null means that the setting was not given, and
  // describeStorage then leaves that part of the definition alone.
  IGPRasterGDBEnvPyramid* pyramid = nullptr;
  IGPRasterGDBEnvTileSize* tileSize = nullptr;
  IGPRasterGDBEnvCompression* compression = nullptr;
};

// Lives only as long as the call that fills it: path, keyword and settings are borrowed, while
// origin and reference are held.
struct Wanted {
  const wchar_t* path;
  ComPtr<IPoint> origin;  // the lower left corner; may be null
  double cellSize;
  std::int32_t rows, columns, bands;
  rstPixelType type;
  ComPtr<ISpatialReference> reference;
  const wchar_t* keyword;
  StorageSettings settings;
};

// Coordinates need a range to be kept in; the caller's own reference stays as it is.
ComPtr<ISpatialReference> referenceWithDomain(ISpatialReference* given) {
  auto reference = given ? ComPtr<ISpatialReference>(given) : unknownSpatialReference();
  double xMin = kNoValue, xMax = 0, yMin = 0, yMax = 0;
  // A reference that already has a domain is returned itself, not as a copy. Success with xMin
  // still not-a-number counts as having none.
  if (reference && SUCCEEDED(reference->GetDomain(&xMin, &xMax, &yMin, &yMax)) && !std::isnan(xMin))
    return reference;
  // The clone comes before SetDomain, which would otherwise change the object that the caller
  // passed.
  reference = cloneOf(reference);
  if (reference) reference->SetDomain(kDomainStart, kDomainEnd, kDomainStart, kDomainEnd);
  return reference;
}

ComPtr<IPoint> pointOf(IGPPoint* value) {
  const auto filled = query<IGPValue>(value);
  VARIANT_BOOL empty = VARIANT_TRUE;
  double x = 0, y = 0;
  // An empty value must not be read as a corner at 0, 0, so it gives null, as do a missing value
  // and a failed read.
  if (!filled || FAILED(filled->IsEmpty(&empty)) || empty || FAILED(value->get_X(&x)) ||
      FAILED(value->get_Y(&y)))
    return nullptr;
  return makePoint(x, y);
}

// Storage definitions count rows from the upper corner.
ComPtr<IPoint> upperCorner(const Wanted& wanted) {
  double x = 0, y = 0;
  if (!wanted.origin || FAILED(wanted.origin->QueryCoords(&x, &y))) return nullptr;
  // With the lower corner at y = 100, 50 rows and cells of 10, the upper corner is at y = 600. The
  // x stays, as both corners are on the left side.
  return makePoint(x, y + wanted.rows * wanted.cellSize);
}

void describeStorage(const Wanted& wanted, IRasterStorageDef& storage) {
  // The results of the getters below are not tested, so these zeros are what is stored when one of
  // them sets nothing.
  std::int32_t width = 0, height = 0, levels = 0, resampling = 0, kind = 0, quality = 0;
  if (const auto tiles = wanted.settings.tileSize) {
    tiles->get_Width(&width);
    tiles->get_Height(&height);
    storage.put_TileWidth(width);
    storage.put_TileHeight(height);
  }
  // Without an origin this puts null.
  storage.putref_Origin(upperCorner(wanted).get());
  // A cell size of 0 or less is not written, and the definition keeps what it had.
  if (const auto cell = wanted.cellSize > 0 ? create<IPnt>(CLSID_Pnt) : nullptr) {
    cell->SetCoords(wanted.cellSize, wanted.cellSize);
    storage.putref_CellSize(cell.get());
  }
  if (const auto pyramid = wanted.settings.pyramid) {
    pyramid->get_Resampling(&resampling);
    pyramid->get_LevelCount(&levels);
    // The setting's number is translated before it is stored; the kind of compression below is
    // treated the same way.
    storage.put_PyramidResampling(storedResampling(resampling));
    storage.put_PyramidLevel(levels);
  }
  if (const auto compression = wanted.settings.compression) {
    compression->get_Kind(&kind);
    compression->get_Quality(&quality);
    storage.put_CompressionType(storedCompression(kind));
    storage.put_CompressionQuality(quality);
  }
}

// The first band speaks for the whole dataset. If it cannot be read, the answer is PixelUnknown.
rstPixelType typeOf(const ComPtr<IRasterDataset>& dataset) {
  rstPixelType type = PixelUnknown;
  ComPtr<IRasterBand> band;
  if (SUCCEEDED(query<IRasterBandCollection>(dataset)->Item(0, band.out()))) band->get_PixelType(&type);
  return type;
}

HRESULT createInFolder(const Wanted& wanted, const RasterTarget& target, const String& format,
                       rstPixelType& type, IRasterDataset** dataset) {
  // Remembered because the next call overwrites the type with one that the format can store.
  const rstPixelType asked = type;
  GPFunctionBase::CanCreateCopyAs(wanted.path, format, asked, wanted.bands, VARIANT_FALSE, type);
  if (type == PixelUnknown) return reportCode(kUnsuitedPixelType);
  // Not tested for null, because the caller takes this route only after finding the interface on
  // the workspace.
  const auto files = query<IRasterFileWorkspace>(target.workspace);
  RETURN_IF_FAILED(files->CreateRasterDataset(target.name, format, wanted.origin.get(), wanted.columns,
                                              wanted.rows, wanted.cellSize, wanted.cellSize, wanted.bands,
                                              type, wanted.reference.get(), VARIANT_TRUE, dataset));
  // S_FALSE still counts as success: the dataset exists, but with another pixel type than the one
  // asked for.
  return type == asked ? S_OK : S_FALSE;
}

// Everywhere else the storage settings count.
HRESULT createStored(const Wanted& wanted, const RasterTarget& target, const String& format,
                     rstPixelType& type, IRasterDataset** dataset) {
  const auto storage = create<IRasterStorageDef>(CLSID_RasterStorageDef);
  const auto definition = create<IRasterDef>(CLSID_RasterDef);
  if (!storage || !definition) return E_FAIL;
  definition->putref_SpatialReference(wanted.reference.get());
  describeStorage(wanted, *storage);
  // Comes before every creating call below, so that a refused compression leaves no dataset
  // behind.
  RETURN_IF_FAILED(GPFunctionBase::TestRasterGDBCompression(storage.get(), type));
  // This route does not refuse an unknown pixel type, as the folder route does, but falls back to
  // eight bits.
  if (type == PixelUnknown) type = PixelU8;
  // A catalog ends the matter here: it is given neither rows, columns nor origin, and the
  // workspace is not asked for its interfaces.
  if (target.catalog)
    return GPFunctionBase::CreateRasterDatasetWithinCatalog(target.name, target.catalog.get(), wanted.bands,
                                                            type, storage.get(), wanted.keyword,
                                                            definition.get(), nullptr, dataset);
  const auto database = query<IRasterWorkspaceEx>(target.workspace);
  const auto sized = query<IRasterStorageDefWorkspace>(target.workspace);
  const bool isCloud = !database && format.CompareNoCase(L"CACHE") == 0;
  // Cloud rasters are created from the upper left corner, the others from the lower left one.
  const ComPtr<IPoint> origin = isCloud ? upperCorner(wanted) : wanted.origin;
  GPFunctionBase::InitializeStorageDefinition(storage.get(), origin.get(), format, type, wanted.bands,
                                              wanted.columns, wanted.rows);
  // A type that ranks below PixelU8 is raised to it; higher ones stay.
  if (isCloud) type = std::max(type, PixelU8);
  // A database takes the call with a size only for more than one cell. The 1 by 1 raster of
  // CreateRasterDatasetFromString therefore goes on to the last call, which is given no size.
  if (sized && (!database || wanted.columns > 1 || wanted.rows > 1)) {
    const HRESULT hr = sized->CreateRasterDataset(target.name, database ? String(L"FGDBR") : format,
                                                  origin.get(), wanted.columns, wanted.rows, wanted.cellSize,
                                                  wanted.cellSize, wanted.bands, type, wanted.reference.get(),
                                                  VARIANT_TRUE, storage.get(), wanted.keyword, dataset);
    // For a database a failure here is not final, as the call without a size is still to be tried.
    // Elsewhere there is no other way, so the result is returned.
    if (SUCCEEDED(hr) || !database) return hr;
  }
  // Reached without a database only when the workspace lacks the interface with a size as well.
  if (!database)
    return reportError(E_FAIL, L"'" + String(wanted.path).str() + L"' lies where no rasters are kept.");
  return database->CreateRasterDataset(target.name, wanted.bands, type, storage.get(), wanted.keyword,
                                       definition.get(), nullptr, dataset);
}

}  // namespace

HRESULT GPFunctionBase::CreateRasterDatasetFromStringImpl(
    IGPUtilities* utilities, const wchar_t* path, IPoint* origin, double cellSize, std::int32_t rowCount,
    std::int32_t columnCount, IGPPoint* originValue, const wchar_t* pixelType,
    ISpatialReference* spatialReference, std::int32_t bandCount, const wchar_t* configKeyword,
    IGPRasterGDBEnvPyramid* pyramid, IGPRasterGDBEnvTileSize* tileSize,
    IGPRasterGDBEnvCompression* compression, IGPEnvironmentManager*, rstPixelType* pixelTypeOut,
    IRasterDataset** rasterDataset) {
  // The two output pointers may be null, unlike these: the dataset is then made without being
  // handed back.
  if (!utilities || !path) return E_POINTER;
  RasterTarget target;
  BString derived;
  RETURN_IF_FAILED(openTarget(utilities, path, target));
  RETURN_IF_FAILED(DeriveRasterFormat(path, derived.out()));
  const String format = target.formatOr(String(derived.view()));
  bool isTaken = false;
  RETURN_IF_FAILED(answer([&] { isTaken = target.isTaken(format); }));
  if (isTaken) return kDatasetExists;
  // A point given directly goes before the point value, which is read only without it. A band
  // count below 1 becomes 1.
  const Wanted wanted{path,
                      origin ? ComPtr<IPoint>(origin) : pointOf(originValue),
                      cellSize,
                      rowCount,
                      columnCount,
                      std::max(bandCount, 1),
                      RasterUtil::ConvertPixelType(pixelType),
                      referenceWithDomain(spatialReference),
                      configKeyword,
                      {pyramid, tileSize, compression}};
  // The plain file call takes no storage definition, so tile size, pyramid and compression would
  // be lost on it. These two formats therefore take the other route even in a folder. The format
  // derived from the path decides this.
  const bool withStorage = equalNoCase(derived.view(), L"CACHE") || equalNoCase(derived.view(), L"TIFF");
  const bool inFolder = query<IRasterFileWorkspace>(target.workspace) && !withStorage;
  // A copy, because the request is constant and the routes change the type.
  rstPixelType type = wanted.type;
  ComPtr<IRasterDataset> made;
  const HRESULT hr = outputs::guardCreation(query<IGPErrorService>(utilities).get(), [&] {
    return inFolder ? createInFolder(wanted, target, format, type, made.out())
                    : createStored(wanted, target, format, type, made.out());
  });
  // Set before the result is tested, so the caller learns the type even after a failure. A dataset
  // that was made is asked itself; otherwise the last type tried is reported.
  if (pixelTypeOut) *pixelTypeOut = made ? typeOf(made) : type;
  RETURN_IF_FAILED(hr);
  if (rasterDataset) made.copyTo(rasterDataset);
  // Returns the result itself and not S_OK, so that the S_FALSE for a changed pixel type reaches
  // the caller.
  return hr;
}

HRESULT GPFunctionBase::CreateRasterDatasetFromString(
    IGPUtilities* utilities, const wchar_t* path, double cellSize, IGPPoint* originValue,
    const wchar_t* pixelType, ISpatialReference* spatialReference, std::int32_t bandCount,
    const wchar_t* configKeyword, IGPRasterGDBEnvPyramid* pyramid, IGPRasterGDBEnvTileSize* tileSize,
    IGPRasterGDBEnvCompression* compression, IGPEnvironmentManager* environments, rstPixelType* pixelTypeOut,
    IRasterDataset** rasterDataset) {
  // One row and one column, with the origin given only as a value.
  return CreateRasterDatasetFromStringImpl(utilities, path, nullptr, cellSize, 1, 1, originValue, pixelType,
                                           spatialReference, bandCount, configKeyword, pyramid, tileSize,
                                           compression, environments, pixelTypeOut, rasterDataset);
}

HRESULT GPFunctionBase::CreateRasterDatasetFromStringEx(
    IGPUtilities* utilities, const wchar_t* path, double cellSize, const wchar_t* pixelType,
    ISpatialReference* spatialReference, std::int32_t bandCount, IGPEnvironmentManager* environments,
    rstPixelType* pixelTypeOut, IRasterDataset** rasterDataset, IPoint* origin, std::int32_t rowCount,
    std::int32_t columnCount) {
  // These three hold the settings until the call below returns, since it is given bare pointers.
  // One that is null is skipped when the storage is described.
  const auto pyramid = query<IGPRasterGDBEnvPyramid>(filledSetting(environments, GPEnvConstants::c_pyramid));
  const auto tileSize =
      query<IGPRasterGDBEnvTileSize>(filledSetting(environments, GPEnvConstants::c_tileSize));
  const auto compression =
      query<IGPRasterGDBEnvCompression>(filledSetting(environments, GPEnvConstants::c_compression));
  // The origin goes in as a point, so the place of the point value is null.
  return CreateRasterDatasetFromStringImpl(utilities, path, origin, cellSize, rowCount, columnCount, nullptr,
                                           pixelType, spatialReference, bandCount,
                                           GetCONFIGKeyword(environments), pyramid.get(), tileSize.get(),
                                           compression.get(), environments, pixelTypeOut, rasterDataset);
}

}  // namespace qiro
