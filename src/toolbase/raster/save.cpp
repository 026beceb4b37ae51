// The one operation through which a raster tool turns what it computed into the dataset that its output
// names.
#include "platform/com/createinstance.h"
#include "platform/com/losses.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geometry/geometry.h"
#include "qiro/toolbase/givenextent.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/toolbase/raster/rastersettings.h"
#include "src/toolbase/raster/writeoutput.h"

namespace qiro {
namespace {

using namespace raster;

enum : std::int32_t { kClipFailed = 964 };

// Such a raster is saved whole.
bool isBeside(IRaster* raster, IEnvelope* area) {
  const auto properties = query<IRasterProps>(raster);
  ComPtr<IEnvelope> extent;
  ComPtr<ISpatialReference> reference;
  if (!area || !properties || FAILED(properties->get_Extent(extent.out())) ||
      FAILED(properties->get_SpatialReference(reference.out())))
    return false;
  WKSEnvelope common = envelopeOf(extent.get());
  // The area is first brought into the raster's own reference, as boxes can only be compared in
  // the same one.
  common.Intersect(extentOver(area, reference.get(), common));
  return common.IsEmpty();
}

// Sets the area on the raster itself, aligned to the snap raster if there is one. Whatever goes
// wrong in either call is reported under the one code kClipFailed.
HRESULT place(IRaster* raster, IEnvelope* extent, ISpatialReference* reference, IRaster* snapRaster,
              const String& name) {
  const Losses copy(name.str());
  const HRESULT clipped = snapRaster ? GPFunctionBase::SnapRaster(raster, snapRaster, extent, reference)
                                     : GPFunctionBase::SetClipArea(raster, extent, nullptr, reference);
  return FAILED(clipped) ? reportCode(kClipFailed) : S_OK;
}

}  // namespace

// Finds the target, limits the raster to the extent, settles storage, resampling and NoData, then
// writes and completes the dataset. The raster passed in is changed on the way: it gets the clip
// area and the resampling method. A step that fails before or during the writing ends the work
// with its error.
HRESULT GPFunctionBase::SaveRasterAsRasterDataset(IGPUtilities* utilities,
                                                  IGPEnvironmentManager* environments, IDataElement* output,
                                                  IRaster* raster, IEnvelope* extent,
                                                  ISpatialReference* reference, IRaster* snapRaster,
                                                  const wchar_t* noData, std::int32_t resampling,
                                                  IGPMessages* messages, ITrackCancel* cancel) {
  if (!utilities || !output || !raster) return E_POINTER;
  BString path, format;
  RasterTarget target;
  const auto storage = create<IRasterStorageDef>(CLSID_RasterStorageDef);
  if (!storage) return E_FAIL;
  RETURN_IF_FAILED(output->get_CatalogPath(path.out()));
  // Comes before the raster is touched, so a path without a place fails while the raster is still
  // unchanged.
  RETURN_IF_FAILED(openTarget(utilities, path, target));
  const bool staysWhole = isBeside(raster, extent);
  // Clipping to an extent that the raster does not meet would leave no cells, so the extent is
  // dropped. staysWhole remembers this for the notice after the writing.
  if (staysWhole) extent = nullptr;
  RETURN_IF_FAILED(place(raster, extent, reference, snapRaster, target.name));

  // The storage definition has to be filled before wanted carries it to the writing.
  ApplyRasterGDBEnvironmentToRasterStorageDef(environments, storage.get());
  // A resampling of -1 means that the environment decides; other values are taken as the method
  // itself.
  RETURN_IF_FAILED(raster->put_ResampleMethod(resampling == -1
                                                  ? GetRasterEnvResampleType(environments)
                                                  : static_cast<rstResamplingTypes>(resampling)));

  ComPtr<IRaster> written;
  // From here on written is the raster to save, as it carries the NoData value.
  RETURN_IF_FAILED(SetRasterNoData(raster, target.workspace.get(), noData, GetRasterEnvNoData(environments),
                                   written.out()));
  RETURN_IF_FAILED(DeriveRasterFormat(path, format.out()));
  // Holds pointers taken from path, written and storage, so these must live as long as wanted is
  // used. The format is derived from the path, but a target in memory turns it into MEM.
  const OutputRaster wanted{path.c_str(),
                            written.get(),
                            target,
                            target.formatOr(String(format.view())),
                            storage.get(),
                            environments,
                            messages,
                            cancel,
                            GetCONFIGKeyword(environments),
                            {L"TIFF", L"GRID", L"CACHE", L"MRF", L"IMAGINE Image"}};
  RETURN_IF_FAILED(fitToPlace(wanted));
  ComPtr<IRasterDataset> saved, source;
  RETURN_IF_FAILED(writeOutput(wanted, saved));
  // Told only after the dataset was written, so a save that failed does not claim to have kept the
  // whole raster.
  if (staysWhole) {
    const Losses copy(target.name.str());
    Losses::tell(L"it is the whole raster, which has no cells in the extent that is set");
  }

  // The dataset exists by now, and the results of the steps from here on are not looked at: a save
  // without statistics or metadata still answers S_OK.
  buildPyramids(wanted, saved.get());
  written->get_RasterDataset(source.out());
  CopyRasterDatasetMetadata(source.get(), saved.get());
  CalculateRasterStatistics(saved.get(), environments, nullptr);
  return S_OK;
}

}  // namespace qiro
