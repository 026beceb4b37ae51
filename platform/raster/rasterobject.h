// A raster as an object: a source and how its cells are wanted. Nothing is read before somebody asks for
// cells or saves it.
#pragma once

#include "platform/com/valueobject.h"
#include "platform/geodatabase/dataset.h"
#include "platform/geometry/geometry.h"
#include "platform/raster/bandnames.h"
#include "platform/raster/combinedraster.h"
#include "platform/raster/nameandlabel.h"
#include "platform/raster/rasterdataset.h"
#include "platform/raster/rasterengine.h"
#include "platform/text/bstring.h"

namespace qiro {

class RasterObject final : public Object<IRaster, IRasterProps, IRasterBandCollection, IRasterSaveAs,
                                         IGeoDataset, IRasterExtentSetter, INameAndLabel> {
 public:
  RasterObject();  // without bands
  // `dataset` is where the cells come from, `extras` what they have beside them; it may be null.
  RasterObject(std::shared_ptr<raster::CellSource> source, ComPtr<IRasterDataset> dataset,
               raster::Extras extras);

  const std::shared_ptr<raster::CellSource>& source() const { return view_.source; }
  // Appended bands are brought to the cells that are wanted now, each in one step.
  raster::View view() const;
  const raster::Extras& extras() const { return extras_; }
  // The cells as they are wanted now.
  std::shared_ptr<raster::CellSource> cells();
  // The same with a file of its own.
  ComPtr<IRaster> ofItsOwn() const;
  // Whether cells are shown that the source has not, or not all that it has.
  bool showsOtherCells() const;
  // Whether they are those of the dataset, and not computed from them.
  bool showsStoredCells() const;

  HRESULT get_ResampleMethod(rstResamplingTypes* method) override {
    return answerValue(view_.resampling, method);
  }
  HRESULT put_ResampleMethod(rstResamplingTypes method) override;
  HRESULT get_RasterDataset(IRasterDataset** dataset) override { return dataset_.copyTo(dataset); }
  HRESULT get_AttributeTable(ITable** table) override;
  HRESULT get_KeyProperties(IRasterKeyProperties** properties) override;
  HRESULT get_ColorMap(IRasterColorMap** colors) override;

  HRESULT get_Extent(IEnvelope** extent) override;
  HRESULT putref_Extent(IEnvelope* extent) override;
  HRESULT get_Width(std::int32_t* columns) override { return answerValue(grid().columns, columns); }
  HRESULT put_Width(std::int32_t columns) override;
  HRESULT get_Height(std::int32_t* rows) override { return answerValue(grid().rows, rows); }
  HRESULT put_Height(std::int32_t rows) override;
  HRESULT get_SpatialReference(ISpatialReference** reference) override {
    return reference_.copyTo(reference);
  }
  HRESULT putref_SpatialReference(ISpatialReference* reference) override;
  HRESULT get_PixelType(rstPixelType* type) override;
  HRESULT put_PixelType(rstPixelType type) override;
  HRESULT get_NoDataValue(VARIANT* value) override;
  HRESULT put_NoDataValue(const VARIANT& value) override;
  HRESULT get_MeanCellSize(IPnt** size) override;

  HRESULT get_Count(std::int32_t* count) override { return answerValue(view_.layout.bands, count); }
  HRESULT Item(std::int32_t index, IRasterBand** band) override;
  HRESULT FindBand(const wchar_t* name, IRasterBand** band) override;
  HRESULT get_Bands(IEnumRasterBand** bands) override;
  HRESULT AppendBand(IRasterBand* band) override;
  HRESULT AppendBands(IRasterBandCollection* bands) override;

  HRESULT SaveAs(const wchar_t* name, IWorkspace* workspace, const wchar_t* format,
                 IRasterStorageDef* storage, IRasterDataset** saved) override;

  HRESULT put_Name(const wchar_t* name) override { return name_ = name ? name : L"", S_OK; }
  HRESULT put_Label(const wchar_t* label) override { return label_ = label ? label : L"", S_OK; }
  HRESULT get_Name(BSTR* name) override { return answerText(name_, name); }
  HRESULT get_Label(BSTR* label) override { return answerText(label_, label); }

 private:
  raster::CellGrid& grid() { return view_.layout.grid; }
  template <class Change>
  HRESULT change(Change change) {
    return answer([&] {
      change();
      cells_ = nullptr;
      names_.reset();
      isChanged_ = true;
    });
  }

  void settle() const;
  const BandNames& names();

  mutable raster::View view_;
  mutable bool isSettled_ = false;
  bool isChanged_ = false;
  raster::Extras extras_;
  ComPtr<IRasterDataset> dataset_;
  ComPtr<ISpatialReference> reference_;
  std::wstring name_, label_;                  // as an input
  std::shared_ptr<raster::CellSource> cells_;  // of the view, until it changes
  std::optional<BandNames> names_;             // once somebody has asked for them
};

ComPtr<ISpatialReference> referenceOf(const raster::Layout& layout);
ComPtr<IRasterKeyProperties> keyPropertiesOf(const raster::Extras& extras);
ComPtr<IRasterColorMap> colorMapOf(const raster::Extras& extras);  // null for none
raster::Progress progressOf(ITrackCancel* cancel);

// One band of a raster or a dataset. It keeps what it belongs to.
struct BandOf {
  ComPtr<IUnknown> owner;
  ComPtr<IRasterDataset> dataset;  // may be null
  std::shared_ptr<raster::CellSource> cells;
  std::int32_t index = 0;
  std::wstring name;  // by which it is found
  raster::BandMeaning meaning = {};
  bool hasColors = false;
};
ComPtr<IRasterBand> makeBand(BandOf band);
const BandOf* bandOf(IRasterBand* band);  // null for a band of somebody else
raster::BandMeaning meaningOf(const raster::Extras& extras, std::int32_t band);

}  // namespace qiro
