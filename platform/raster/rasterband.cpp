// Bands of rasters and of raster datasets.
#include "platform/com/createinstance.h"
#include "platform/raster/rasterfile.h"
#include "platform/raster/rasterobject.h"

namespace qiro {
namespace {

// Keeps its own copy of the values, so it does not need the band or the file to stay alive.
class BandStatisticsObject final : public Object<IRasterStatistics> {
 public:
  explicit BandStatisticsObject(const raster::BandStatistics& values) : values_(values) {}
  HRESULT get_Minimum(double* value) override { return answerValue(values_.minimum, value); }
  HRESULT get_Maximum(double* value) override { return answerValue(values_.maximum, value); }
  HRESULT get_Mean(double* value) override { return answerValue(values_.mean, value); }
  HRESULT get_StandardDeviation(double* value) override { return answerValue(values_.deviation, value); }

 private:
  raster::BandStatistics values_;
};

// A band as a dataset that cannot be copied, deleted or renamed. Its pixel type, extent and
// reference come from the outline of its cells, while workspace, full name and attribute table
// come from the dataset behind it, which may be absent.
class RasterBand final : public Object<IRasterBand, IDataset, IGeoDataset> {
 public:
  explicit RasterBand(BandOf band) : band_(std::move(band)) {}
  const BandOf& band() const { return band_; }

  HRESULT get_RasterDataset(IRasterDataset** dataset) override { return band_.dataset.copyTo(dataset); }
  HRESULT get_AttributeTable(ITable** table) override {
    if (!table) return E_POINTER;
    *table = nullptr;
    // The table belongs to the dataset, so bands of the same dataset share it. The result is set
    // to null beforehand, so that a failure leaves no stray pointer.
    return answer([&] { return attributeTableOf(band_.dataset.get()).copyTo(table); });
  }
  HRESULT HasColorMap(VARIANT_BOOL* has) override { return answerBool(band_.hasColors, has); }
  HRESULT HasStatistics(VARIANT_BOOL* has) override {
    // Asks the same statistics() as get_Statistics, so both follow one rule.
    return answer([&] { return answerBool(statistics().has_value(), has); });
  }
  HRESULT get_Statistics(IRasterStatistics** found) override {
    if (!found) return E_POINTER;
    *found = nullptr;
    return answer([&] {
      const auto values = statistics();
      // A band without statistics is a success with null: callers have to test the pointer and not
      // just the result.
      return values ? make<BandStatisticsObject>(*values).copyTo(found) : S_OK;
    });
  }
  HRESULT get_PixelType(rstPixelType* type) override {
    return answerValue(raster::outlineOf(*band_.cells).type, type);
  }

  HRESULT get_Name(BSTR* name) override { return answerText(band_.name, name); }
  HRESULT get_BrowseName(BSTR* name) override { return get_Name(name); }
  HRESULT put_BrowseName(const wchar_t*) override { return E_NOTIMPL; }
  // Puts the name together from that of the dataset, in the same workspace. A band without a
  // dataset has no full name and answers E_NOTIMPL.
  HRESULT get_FullName(IName** name) override {
    if (!name) return E_POINTER;
    *name = nullptr;
    return answer([&] {
      ComPtr<IName> raster;
      ComPtr<IWorkspaceName> workspace;
      BString own;
      const auto dataset = query<IDataset>(band_.dataset);
      if (!dataset) return E_NOTIMPL;
      check(dataset->get_FullName(raster.out()));
      const auto whole = query<IDatasetName>(raster);
      const auto band = create<IDatasetName>(CLSID_RasterBandName);
      if (!whole || !band) return E_NOTIMPL;
      check(whole->get_Name(own.out()));
      check(whole->get_WorkspaceName(workspace.out()));
      // The band follows the raster after a slash: "dem.tif" and "Band_1" give "dem.tif/Band_1".
      check(band->put_Name((std::wstring(own.view()) + L"/" + band_.name).c_str()));
      check(band->putref_WorkspaceName(workspace.get()));
      return query<IName>(band).copyTo(name);
    });
  }
  HRESULT get_Type(qiroDatasetType* type) override { return answerValue(qiroDTRasterBand, type); }
  HRESULT get_Category(BSTR* category) override { return answerText(L"Raster Band", category); }
  HRESULT get_Workspace(IWorkspace** workspace) override {
    const auto dataset = query<IDataset>(band_.dataset);
    // Without a dataset the workspace is null and the call succeeds; a null argument is E_POINTER.
    return dataset ? dataset->get_Workspace(workspace) : workspace ? (*workspace = nullptr, S_OK) : E_POINTER;
  }
  // An empty list instead of an error, so that callers can walk through a band like other
  // datasets.
  HRESULT get_Subsets(IEnumDataset** subsets) override {
    return enumerate<IEnumDataset, IDataset>({}).copyTo(subsets);
  }
  HRESULT CanCopy(VARIANT_BOOL* can) override { return answerBool(false, can); }
  HRESULT CanDelete(VARIANT_BOOL* can) override { return answerBool(false, can); }
  HRESULT CanRename(VARIANT_BOOL* can) override { return answerBool(false, can); }
  HRESULT Copy(const wchar_t*, IWorkspace*, IDataset**) override { return E_NOTIMPL; }
  HRESULT Delete() override { return E_NOTIMPL; }
  HRESULT Rename(const wchar_t*) override { return E_NOTIMPL; }

  HRESULT get_SpatialReference(ISpatialReference** reference) override {
    return answer([&] { return referenceOf(raster::outlineOf(*band_.cells)).copyTo(reference); });
  }
  HRESULT get_Extent(IEnvelope** extent) override {
    return answer([&] {
      const raster::Layout& layout = raster::outlineOf(*band_.cells);
      return makeEnvelope(layout.grid.extent(), referenceOf(layout).get()).copyTo(extent);
    });
  }

 private:
  // Statistics exist where the cells come straight from a file. Cells from another kind of source,
  // such as computed ones, fail the cast and have none, even if a file lies behind them.
  std::optional<raster::BandStatistics> statistics() const {
    const auto file = std::dynamic_pointer_cast<raster::RasterFile>(band_.cells);
    return file ? file->statistics(band_.index) : std::nullopt;
  }

  BandOf band_;
};

}  // namespace

ComPtr<IRasterBand> makeBand(BandOf band) { return make<RasterBand>(std::move(band)); }

// Null for a null pointer or a band of another class. The result points into the band, so the
// caller must hold the band while using it.
const BandOf* bandOf(IRasterBand* band) {
  const auto* const own = dynamic_cast<RasterBand*>(band);
  return own ? &own->band() : nullptr;
}

// Files may describe fewer bands than there are; the rest get the default meaning. A negative
// index becomes a huge number in the cast and ends there too.
raster::BandMeaning meaningOf(const raster::Extras& extras, std::int32_t band) {
  const auto place = static_cast<std::size_t>(band);
  return place < extras.bands.size() ? extras.bands[place] : raster::BandMeaning();
}

// Fetches all bands before the list is made, so bands appended later do not show up in it. If one
// band fails, the whole call fails and the list stays null.
HRESULT enumerateBands(IRasterBandCollection& bands, IEnumRasterBand** list) {
  if (!list) return E_POINTER;
  *list = nullptr;
  return answer([&] {
    std::int32_t count = 0;
    check(bands.get_Count(&count));
    std::vector<ComPtr<IRasterBand>> all(static_cast<std::size_t>(count));
    for (std::int32_t index = 0; index < count; ++index)
      check(bands.Item(index, all[static_cast<std::size_t>(index)].out()));
    return enumerate<IEnumRasterBand>(std::move(all)).copyTo(list);
  });
}

}  // namespace qiro
