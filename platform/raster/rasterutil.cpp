/*
 * Carries what a raster has beside its cells over to a dataset, reckons cell sizes in other
 * systems, opens datasets by path and recognises image service addresses. Where a function needs
 * the platform's own dataset object, it casts the interface down first and turns a dataset of
 * another kind away. The work then runs inside answer, which yields the HRESULT. Statistics take
 * two steps: CanCopyStats tells whether two datasets match, and CopyStatsHistogram copies without
 * asking that itself.
 */
#include "platform/raster/rasterutil.h"

#include <cmath>

#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/datafiles/dataformats.h"
#include "platform/geometry/geometry.h"
#include "platform/raster/attributetable.h"
#include "platform/raster/catalogobject.h"
#include "platform/raster/datasetobject.h"
#include "platform/raster/distribution.h"
#include "platform/raster/onmap.h"
#include "platform/text/filesystempath.h"

namespace qiro {
namespace {

// A dataset that was made without a size has one cell. It gets the place of the raster's cells.
void takeSize(RasterDatasetObject& dataset, const RasterObject& raster) {
  raster::Layout layout = raster.view().layout;
  const raster::Layout& made = dataset.file()->layout();
  // More than one column or row means that the dataset has a size of its own, which must stay.
  // With equal grids there is nothing to take over.
  if (made.grid.columns > 1 || made.grid.rows > 1 || layout.grid == made.grid) return;
  // Place and size come from the raster, bands and pixel type from the dataset, so that what fill
  // writes fits the dataset as it was made.
  layout.bands = made.bands;
  const auto empty = rasterOf(std::make_shared<raster::MissingCells>(layout));
  check(query<IRasterProps>(empty)->put_PixelType(made.type));
  check(dataset.fill(empty.get(), 1, nullptr));
}

}  // namespace

HRESULT ProjectCellSize(IEnvelope* extent, ISpatialReference* target, double& cellX, double& cellY) {
  if (!extent) return E_POINTER;
  return answer([&] {
    ComPtr<ISpatialReference> reference;
    check(query<IGeometry>(extent)->get_SpatialReference(reference.out()));
    const auto from = coordinateSystemOf(reference.get()), to = coordinateSystemOf(target);
    // Leaving here counts as success with both sizes unchanged: a system is unknown, or both are
    // the same.
    if (!from || !to || from->sameAs(*to)) return;
    // Both sizes get one number, so 10 by 20 comes out square. It is reckoned in full before
    // either is assigned, which is why a failure changes neither.
    cellX = cellY = raster::OnMap(envelopeOf(extent), *from, *to).cellSize(cellX, cellY);
  });
}

HRESULT AlterRasterProperties(IRaster* raster, IRasterDataset* dataset) {
  auto* const source = dynamic_cast<RasterObject*>(raster);
  auto* const own = dynamic_cast<RasterDatasetObject*>(dataset);
  if (!source || !own) return E_INVALIDARG;
  return answer([&] {
    Variant noData;
    // The size goes first, since it writes cells; the NoData value is then set on the dataset in
    // its final size.
    takeSize(*own, *source);
    check(source->get_NoDataValue(noData.out()));
    check(own->putNoData(noData));
  });
}

HRESULT CopyKeyProperties(IRasterKeyProperties* source, IRasterDataset* dataset) {
  const auto edit = query<IRasterDatasetEdit>(dataset);
  return source && edit ? edit->putref_KeyProperties(source) : E_INVALIDARG;
}

HRESULT CopyVAT(ITable* table, IRaster* raster, IRasterDataset* dataset) {
  auto* const target = dynamic_cast<RasterDatasetObject*>(dataset);
  if (!target) return E_INVALIDARG;
  return answer([&] {
    BString path;
    check(target->get_CompletePath(path.out()));
    // The table finds its place by the dataset's path, not by the object. A raster of another kind
    // is passed on as null and not refused.
    copyAttributeTable(table, dynamic_cast<RasterObject*>(raster), std::wstring(path.view()));
  });
}

HRESULT CopyStatsHistogram(IRasterDataset* source, IRasterDataset* target) {
  auto* const from = dynamic_cast<RasterDatasetObject*>(source);
  auto* const to = dynamic_cast<RasterDatasetObject*>(target);
  if (!from || !to) return E_INVALIDARG;
  return answer([&] {
    // One entry for each band, an empty one where the band has no statistics, so that the position
    // remains the band's number.
    std::vector<std::optional<raster::BandStatistics>> all;
    for (std::int32_t band = 0; band < from->file()->layout().bands; ++band)
      all.push_back(from->file()->statistics(band));
    check(to->putStatistics(all));
  });
}

int RasterUtil::CanCopyStats(IRasterDataset* source, IRasterDataset* target) {
  auto* const from = dynamic_cast<RasterDatasetObject*>(source);
  auto* const to = dynamic_cast<RasterDatasetObject*>(target);
  // Stays false when something fails before the assignment below, as the HRESULT of answer is not
  // looked at.
  bool can = false;
  if (from && to)
    answer([&] {
      const raster::Layout &a = from->file()->layout(), &b = to->file()->layout();
      // The corners may differ by less than half a source cell: with cells of 10, a distance of
      // 4.9 passes and 5 does not.
      const bool samePlace = std::abs(a.grid.xMin - b.grid.xMin) < a.grid.cellX / 2 &&
                             std::abs(a.grid.yMax - b.grid.yMax) < a.grid.cellY / 2;
      // The NoData values must agree too, because they decide which cells the statistics left out.
      // The statistics are asked for last, when all else matches.
      can = a.grid.columns == b.grid.columns && a.grid.rows == b.grid.rows && a.grid.isAligned(b.grid) &&
            samePlace && a.bands == b.bands && a.type == b.type && a.noData == b.noData &&
            from->file()->statistics(0);
    });
  return can;
}

HRESULT RasterUtil::OpenRasterDataset(const wchar_t* path, IRasterDataset** dataset) {
  if (!path || !dataset) return E_POINTER;
  *dataset = nullptr;
  return answer([&] {
    const GPCatalogPath place(path);
    const String database = place.GetDatabase();
    const bool inMemory = database.CompareNoCase(L"in_memory") == 0;
    const bool onServer = formatOf(database.view()).kind == DataFormatKind::connection;
    // The order matters: a path without a database means a folder of files, then come the
    // workspace in memory and server connections, and what is left is taken for a file
    // geodatabase.
    const auto factory = create<IWorkspaceFactory>(database.IsEmpty() ? CLSID_RasterWorkspaceFactory
                                                   : inMemory         ? CLSID_InMemoryWorkspaceFactory
                                                   : onServer         ? CLSID_PldWorkspaceFactory
                                                              : CLSID_FileGeodatabaseWorkspaceFactory);
    ComPtr<IWorkspace> workspace;
    check(factory->OpenFromFile(database.IsEmpty() ? place.GetPath() : database, 0, workspace.out()));
    const String inner = place.GetInnerPath();
    // An item of a raster catalog needs the whole inner path to be found; other rasters go by the
    // name at the end of the path.
    const bool ofCatalog = catalogItemNamed(workspace.get(), inner.view()).has_value();
    return openRaster(workspace.get(), (ofCatalog ? inner : place.GetFile()).view()).copyTo(dataset);
  });
}

int RasterUtil::IsImageServiceURL(const wchar_t* url) {
  const String text(url);
  if (!isAddress(text)) return 0;
  // Cuts off the query, so that a match in its parameters does not count. Without a question mark
  // find gives npos, and substr keeps the whole text.
  const String path(text.view().substr(0, text.view().find(L'?')));
  const int at = path.FindNoCase(L"/ImageServer");
  if (at < 0) return 0;
  // 12 is the length of "/ImageServer". Behind it "/3" or nothing is accepted, while
  // "/ImageServerOld" leaves "Old" and is not.
  const std::wstring_view rest = path.view().substr(static_cast<std::size_t>(at) + 12);
  return rest.empty() || rest.front() == L'/';  // a whole part of the path, not the beginning of one
}

HRESULT RasterUtil::GetImageProcessingServerObject(const wchar_t*, const wchar_t*, const wchar_t*,
                                                   const wchar_t*, IName** name) {
  // S_FALSE passes SUCCEEDED, so a caller must look at the name itself before using it.
  return name ? (*name = nullptr, S_FALSE) : E_POINTER;
}
HRESULT RasterUtil::GetImageProcessingServerObject(IPropertySet*, const wchar_t*, IName** name) {
  return name ? (*name = nullptr, S_FALSE) : E_POINTER;
}

}  // namespace qiro
