// A stored raster as an object. Its file is opened when somebody asks for what is in it, and let go before it
// is changed.
#pragma once

#include "platform/geodatabase/metadata.h"
#include "platform/raster/rastercatalog.h"
#include "platform/raster/rasterfile.h"
#include "platform/raster/storagedef.h"

namespace qiro {

class RasterDatasetObject final
    : public Object<IRasterDataset, IDataset, IGeoDataset, IRasterBandCollection, DocumentedObject,
                    IDatasetSchemaEdit, IRasterDatasetEdit, IRasterPyramid, IRasterStatisticsCompute,
                    IRasterSaveAs, ITemporaryDataset> {
 public:
  RasterDatasetObject(ComPtr<IWorkspace> workspace, std::wstring name, bool permanent);
  // The raster of a catalog's row, which alone knows its file.
  RasterDatasetObject(ComPtr<IWorkspace> workspace, std::wstring file, ComPtr<IRasterCatalog> catalog,
                      std::int32_t rowId);
  ~RasterDatasetObject() override;

  std::shared_ptr<raster::RasterFile> file();
  HRESULT fill(IRaster* raster, std::int32_t instances, ITrackCancel* cancel);
  void fileChanged();
  HRESULT putNoData(const VARIANT& value);
  HRESULT putStatistics(const std::vector<std::optional<raster::BandStatistics>>& statistics);

  HRESULT get_Format(BSTR* format) override;
  HRESULT get_CompletePath(BSTR* path) override;
  HRESULT get_CompressionType(BSTR* type) override;
  HRESULT get_StorageDef(IRasterStorageDef** definition) override;
  HRESULT CreateFullRaster(IRaster** raster) override;

  HRESULT get_Name(BSTR* name) override { return answerText(name_, name); }
  HRESULT get_BrowseName(BSTR* name) override { return get_Name(name); }
  HRESULT put_BrowseName(const wchar_t*) override { return E_NOTIMPL; }
  HRESULT get_FullName(IName** name) override;
  HRESULT get_Type(qiroDatasetType* type) override { return answerValue(qiroDTRasterDataset, type); }
  HRESULT get_Category(BSTR* category) override { return answerText(L"Raster Dataset", category); }
  HRESULT get_Workspace(IWorkspace** workspace) override { return workspace_.copyTo(workspace); }
  HRESULT get_Subsets(IEnumDataset** subsets) override;
  HRESULT CanCopy(VARIANT_BOOL* can) override { return answerBool(true, can); }
  HRESULT CanDelete(VARIANT_BOOL* can) override { return answerBool(!catalog_, can); }  // with its row
  HRESULT CanRename(VARIANT_BOOL* can) override { return answerBool(!catalog_, can); }
  HRESULT Copy(const wchar_t* name, IWorkspace* workspace, IDataset** copy) override;
  HRESULT Delete() override;
  HRESULT Rename(const wchar_t* name) override;

  HRESULT get_SpatialReference(ISpatialReference** reference) override;
  HRESULT get_Extent(IEnvelope** extent) override;

  HRESULT get_Count(std::int32_t* count) override;
  HRESULT Item(std::int32_t index, IRasterBand** band) override;
  HRESULT FindBand(const wchar_t* name, IRasterBand** band) override;
  HRESULT get_Bands(IEnumRasterBand** bands) override { return enumerateBands(*this, bands); }
  HRESULT AppendBand(IRasterBand*) override;
  HRESULT AppendBands(IRasterBandCollection*) override { return AppendBand(nullptr); }

  HRESULT get_Metadata(BSTR* xml) override;
  HRESULT put_Metadata(const wchar_t* xml) override;
  HRESULT Synchronize(std::int32_t, std::int32_t) override { return S_OK; }  // the file describes itself
  HRESULT AlterSpatialReference(ISpatialReference* reference) override;

  HRESULT putref_ColorMap(IRasterColorMap* colors) override;
  HRESULT putref_KeyProperties(IRasterKeyProperties* properties) override;
  HRESULT ComputeStatistics(VARIANT_BOOL approximate) override;
  HRESULT DeleteStatistics() override;
  HRESULT putref_AttributeTable(ITable* table) override;

  HRESULT get_IsPresent(VARIANT_BOOL* present) override;
  HRESULT Build(std::int32_t levels, rstResamplingTypes resampling, std::int32_t compression,
                std::int32_t quality, VARIANT_BOOL skipFirst, ITrackCancel* cancel) override;
  HRESULT Compute(std::int32_t skipX, std::int32_t skipY, const VARIANT& ignored,
                  ITrackCancel* cancel) override;

  HRESULT SaveAs(const wchar_t* name, IWorkspace* workspace, const wchar_t* format,
                 IRasterStorageDef* storage, IRasterDataset** saved) override;
  HRESULT Flush() override { return S_OK; }  // every write is closed when it is done
  HRESULT IsTemporary(VARIANT_BOOL* temporary) override { return answerBool(!permanent_, temporary); }
  HRESULT MakePermanentAs(const wchar_t* name, IWorkspace* workspace, const wchar_t* format,
                          IRasterDataset** saved) override {
    return SaveAs(name, workspace, format, nullptr, saved);
  }

 private:
  std::shared_ptr<raster::RasterFile> openNow();
  std::wstring path() { return rowFile_.empty() ? rastersOf(workspace_.get()).pathOf(name_) : rowFile_; }
  std::wstring pathToChange() {
    return rowFile_.empty() ? rastersOf(workspace_.get()).pathToChange(name_) : rowFile_;
  }
  const BandNames& names();
  std::wstring fileOfRow() const;
  bool isTable();      // on a server
  void refuseTable();  // when the cells themselves are to mean something else
  // Works on the file by its path; whoever reads afterwards sees the new state.
  template <class Write>
  HRESULT write(Write write) {
    return answer([&] {
      if (isTable())
        rastersOf(workspace_.get()).changeBeside(name_, write);
      else
        write(pathToChange());
      fileChanged();
    });
  }
  // The same for more than statistics, which tools may add to what they only read.
  template <class Change>
  HRESULT change(Change change) {
    const HRESULT written = write(change);
    if (SUCCEEDED(written)) noteChange();
    return written;
  }
  void noteChange();

  ComPtr<IWorkspace> workspace_;
  std::wstring name_;
  std::wstring rowFile_;  // empty for a raster that has a name in its workspace
  ComPtr<IRasterCatalog> catalog_;
  std::int32_t rowId_ = -1;
  bool permanent_;
  std::shared_ptr<raster::RasterFile> file_;
  std::optional<BandNames> names_;  // in the file, once somebody has asked for them
};

}  // namespace qiro
