// The drawing of a layer without its data.
#include "platform/carto/layerkinds.h"
#include "platform/carto/renderer.h"
#include "platform/objects/memberobject.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

// Carries the look of a layer apart from its data: its renderer and three percents. The converter
// below asks a layer for its renderer, puts a copy into a new description, adds the percents that
// the layer can tell, and hands the object over at the end. MemberObject works on the fields
// through the list, so a new field needs a line there too.
class DrawingDescription final
    : public Object<ILayerDrawingDescription, ILayerEffects,
                    MemberObject<DrawingDescription, CLSID_LayerDrawingDescription>> {
 public:
  static constexpr const wchar_t* kXmlName = L"LayerDrawingDescription";
  void list(Members& members) {
    members.emplace_back(L"Renderer", renderer_);
    members.emplace_back(L"Transparency", transparency_);
    members.emplace_back(L"Brightness", brightness_);
    members.emplace_back(L"Contrast", contrast_);
  }

  HRESULT get_Renderer(IUnknown** renderer) override { return renderer_.copyTo(renderer); }
  HRESULT putref_Renderer(IUnknown* renderer) override { return put(renderer_, renderer); }
  HRESULT get_Transparency(std::int16_t* percent) override { return answerValue(transparency_, percent); }
  HRESULT put_Transparency(std::int16_t percent) override { return put(transparency_, percent); }
  HRESULT get_Brightness(std::int16_t* percent) override { return answerValue(brightness_, percent); }
  HRESULT put_Brightness(std::int16_t percent) override { return put(brightness_, percent); }
  HRESULT get_Contrast(std::int16_t* percent) override { return answerValue(contrast_, percent); }
  HRESULT put_Contrast(std::int16_t percent) override { return put(contrast_, percent); }

 private:
  // IUnknown, since it may be the renderer of a feature layer or of a raster layer.
  ComPtr<IUnknown> renderer_;
  std::int32_t transparency_ = 0, brightness_ = 0, contrast_ = 0;  // percents, as of the layer
};
const MemberClass<DrawingDescription> descriptionClass;

ComPtr<IUnknown> rendererOf(ILayer* layer) {
  // A layer that gives no feature renderer is asked as a raster layer; the result is null if
  // neither question brings one.
  const auto ofFeatures = told(layer, &IGeoFeatureLayer::get_Renderer);
  return ofFeatures ? query<IUnknown>(ofFeatures) : query<IUnknown>(told(layer, &IRasterLayer::get_Renderer));
}

class DrawingConverter final : public Object<ILayerDrawingConverter> {
 public:
  HRESULT Convert(ILayer* layer, ILayerDrawingDescription** description) override {
    if (!description) return E_POINTER;
    *description = nullptr;
    return answer([&]() -> HRESULT {
      const auto renderer = rendererOf(layer);
      // Success with a null description: callers must test the pointer as well as the result.
      if (!renderer) return S_OK;
      const auto made = make<DrawingDescription>();
      made->putref_Renderer(copyOrSame(renderer).get());
      if (const auto effects = query<ILayerEffects>(layer)) {
        // Shared by the three questions but read only after a success: with transparency 40 and a
        // failed brightness, brightness keeps its 0 and does not take over the 40.
        std::int16_t percent = 0;
        if (SUCCEEDED(effects->get_Transparency(&percent))) made->put_Transparency(percent);
        if (SUCCEEDED(effects->get_Brightness(&percent))) made->put_Brightness(percent);
        if (SUCCEEDED(effects->get_Contrast(&percent))) made->put_Contrast(percent);
      }
      return made.copyTo(description);
    });
  }
};
const ClassRegistration converterClass =
    registerClass<DrawingConverter>(CLSID_LayerDrawingDescriptionConverter, L"qiro.LayerDrawingConverter");

}  // namespace
}  // namespace qiro
