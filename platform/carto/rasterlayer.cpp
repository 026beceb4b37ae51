// A layer of a raster: where it lies, what draws it, and how transparently.
#include "platform/carto/layerkinds.h"
#include "platform/carto/renderer.h"
#include "platform/com/errorinfo.h"
#include "platform/com/foundonce.h"
#include "platform/geodatabase/dataset.h"
#include "platform/geodatabase/name.h"
#include "platform/objects/memberobject.h"
#include "platform/raster/raster.h"
#include "platform/raster/rasterdataset.h"
#include "platform/raster/rasterutil.h"
#include "platform/text/documentplace.h"

namespace qiro {
namespace {

// Keeps a name object for its data and opens the raster through it at the first question that
// needs one, so nothing here opens data just to load or save the layer. Setters that change where
// the data lies drop the opened raster, and the next question opens it anew.
class RasterLayer final
    : public Object<ILayer, IRasterLayer, ILayerEffects, ILayerDescription, IDataLayer, IHandledLayer,
                    IGeoDataset, MemberObject<RasterLayer, CLSID_RasterLayer>> {
 public:
  static constexpr const wchar_t* kXmlName = L"RasterLayer";
  // The base class saves and loads what is listed here, and saveState and loadState rely on that
  // for relativeBase_. raster_ is left out, so a loaded layer opens its data again from source_.
  void list(Members& members) {
    members.emplace_back(L"Name", name_);
    members.emplace_back(L"Description", description_);
    members.emplace_back(L"Visible", visible_);
    members.emplace_back(L"Transparency", transparency_);
    members.emplace_back(L"Brightness", brightness_);
    members.emplace_back(L"Contrast", contrast_);
    members.emplace_back(L"Renderer", renderer_);
    members.emplace_back(L"DataSource", source_);
    members.emplace_back(L"RelativeBase", relativeBase_);
  }

  // The folder is kept as the document sees it.
  HRESULT saveState(IStream* stream) {
    const RelativePart movesAlong(!relativeBase_.IsEmpty());
    const StoredPath stored(relativeBase_);
    // The base class writes the member itself, so the member holds the stored form during the
    // call: the relative path, or the full one where there is no relative one. `stored` has to be
    // made first, from the real folder.
    const String folder =
        std::exchange(relativeBase_, stored.relative.IsEmpty() ? stored.full : stored.relative);
    const HRESULT result = MemberObject::saveState(stream);
    // Without this the living layer would go on with a folder that has a meaning only inside the
    // document.
    relativeBase_ = folder;
    return result;
  }
  HRESULT loadState(IStream* stream) {
    RETURN_IF_FAILED(MemberObject::loadState(stream));
    // Has to follow the base class, which fills the member with the stored form.
    relativeBase_ = pathInDocument(relativeBase_);
    return S_OK;
  }

  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT put_Name(const wchar_t* name) override { return put(name_, name); }
  HRESULT get_Description(BSTR* text) override { return answerText(description_.view(), text); }
  HRESULT put_Description(const wchar_t* text) override { return put(description_, text); }
  // This opens the raster if that has not happened yet.
  HRESULT get_Valid(VARIANT_BOOL* valid) override { return answerBool(raster() != nullptr, valid); }
  HRESULT get_Visible(VARIANT_BOOL* visible) override { return answerValue(visible_, visible); }
  HRESULT put_Visible(VARIANT_BOOL visible) override { return put(visible_, visible); }
  HRESULT get_Transparency(std::int16_t* percent) override { return answerValue(transparency_, percent); }
  HRESULT put_Transparency(std::int16_t percent) override { return put(transparency_, percent); }
  HRESULT get_Brightness(std::int16_t* percent) override { return answerValue(brightness_, percent); }
  HRESULT put_Brightness(std::int16_t percent) override { return put(brightness_, percent); }
  HRESULT get_Contrast(std::int16_t* percent) override { return answerValue(contrast_, percent); }
  HRESULT put_Contrast(std::int16_t percent) override { return put(contrast_, percent); }

  HRESULT CreateFromFilePath(const wchar_t* path) override {
    if (!path) return E_POINTER;
    return answer([&] {
      ComPtr<IRasterDataset> dataset;
      ComPtr<IName> name;
      BString text;
      check(RasterUtil::OpenRasterDataset(path, dataset.out()));
      const auto named = query<IDataset>(dataset);
      check(named->get_FullName(name.out()));
      check(named->get_Name(text.out()));
      // Reached only when the dataset has opened and given both names, so a path that fails leaves
      // the layer as it was. The dataset is not kept; raster() opens it again by its name.
      put_DataSourceName(name.get());
      // A name that the layer has already stays.
      if (name_.IsEmpty()) name_ = text.c_str();
    });
  }
  HRESULT get_Raster(IRaster** out) override { return raster().copyTo(out); }
  HRESULT get_BandCount(std::int32_t* count) override {
    const auto bands = query<IRasterBandCollection>(raster());
    // Without a raster the count is 0 and the call succeeds, while the spatial reference and the
    // extent fail with noData().
    return bands ? bands->get_Count(count) : answerValue(0, count);
  }
  HRESULT get_Renderer(IRasterRenderer** renderer) override { return renderer_.copyTo(renderer); }
  HRESULT putref_Renderer(IRasterRenderer* renderer) override { return put(renderer_, renderer); }

  HRESULT get_DataSourceName(IName** name) override { return source_.copyTo(name); }
  HRESULT put_DataSourceName(IName* name) override { return raster_.put(nullptr), put(source_, name); }
  HRESULT get_RelativeBase(BSTR* folder) override { return answerText(relativeBase_.view(), folder); }
  HRESULT put_RelativeBase(const wchar_t* folder) override {
    // repointSource changes the workspace of the name that the layer already holds and then calls
    // this, not put_DataSourceName. Dropping the raster here makes the layer open its data at the
    // new place.
    return raster_.put(nullptr), put(relativeBase_, folder);
  }

  HRESULT get_SpatialReference(ISpatialReference** reference) override {
    const auto data = query<IGeoDataset>(raster());
    return data ? data->get_SpatialReference(reference) : noData();
  }
  HRESULT get_Extent(IEnvelope** extent) override {
    const auto data = query<IGeoDataset>(raster());
    return data ? data->get_Extent(extent) : noData();
  }

 private:
  static HRESULT noData() { return reportError(E_FAIL, L"The raster of the layer cannot be opened."); }

  // Opened at the first need; null when it is not there.
  ComPtr<IRaster> raster() {
    // Neither result is checked: where a step fails its pointer stays null, and the callers turn
    // that null into their own answers.
    return raster_.get([&] {
      ComPtr<IUnknown> opened;
      ComPtr<IRaster> raster;
      if (source_) source_->Open(opened.out());
      if (const auto dataset = query<IRasterDataset>(opened)) dataset->CreateFullRaster(raster.out());
      return raster;
    });
  }

  String name_, description_, relativeBase_;
  VARIANT_BOOL visible_ = VARIANT_TRUE;
  std::int32_t transparency_ = 0, brightness_ = 0, contrast_ = 0;
  ComPtr<IRasterRenderer> renderer_;
  ComPtr<IName> source_;
  FoundOnce<ComPtr<IRaster>> raster_;
};
const MemberClass<RasterLayer> layerClass;

}  // namespace
}  // namespace qiro
