// RasterRenderer: the base of the renderers of rasters. It holds the raster and makes its picture; a renderer
// says what it makes of the raster's values and which colour each value has.
//
//   class Classified final : public Object<IRasterClassifiedRenderer, RasterRenderer<Classified, CLSID_…>> {
//    public:
//     void update();           // looks at the cells
//     CellColors cellColors();
//
// What `update` found is stored with the renderer, so that one that was loaded needs its raster but no
// update.
#pragma once

#include <functional>

#include "platform/carto/legend.h"
#include "platform/carto/renderer.h"
#include "platform/objects/memberobject.h"
#include "platform/raster/distribution.h"
#include "platform/raster/raster.h"

namespace qiro {

// The colour of a value as 0xAABBGGRR; 0 for none.
using CellColors = std::function<std::uint32_t(double value)>;
// Colours of classes by their breaks (classbreaks.h). Values outside have none, or those of the outer
// classes.
CellColors colorsByBreaks(std::vector<double> breaks, std::vector<std::uint32_t> colors, bool withOutside);

// Its cells are computed when somebody reads them.
ComPtr<IRaster> pictureOf(IRaster* raster, CellColors colors);
// Reads the first band once. Throws when all its cells are missing.
raster::Distribution distributionOf(IRaster* raster);

template <class Self, const CLSID& kClassId>
class RasterRenderer : public IRasterRenderer, public IRasterPicture, public MemberObject<Self, kClassId> {
 public:
  using Interfaces = InterfaceList<IRasterRenderer, IRasterPicture, IClone, IPersistStream, IXMLSerialize>;

  HRESULT CanRender(IRaster* raster, VARIANT_BOOL* can) override {
    return answerBool(raster && Self::canRender(raster), can);
  }
  HRESULT putref_Raster(IRaster* raster) override { return raster_ = raster, S_OK; }
  HRESULT Update() override {
    return answer([&] {
      needRaster();
      self().update();
      this->setDirty();
    });
  }
  HRESULT get_Picture(IRaster** picture) override {
    if (!picture) return E_POINTER;
    *picture = nullptr;
    return answer([&] {
      needRaster();
      return pictureOf(raster_.get(), self().cellColors()).copyTo(picture);
    });
  }

  static bool canRender(IRaster* raster) {
    rstPixelType type = PixelUnknown;
    const auto properties = query<IRasterProps>(raster);
    return properties && SUCCEEDED(properties->get_PixelType(&type)) && rangeOf(type);
  }

 protected:
  IRaster* raster() const { return raster_.get(); }
  void listRaster(Members& members) { members.emplace_back(L"Raster", raster_, Member::passing); }

 private:
  void needRaster() const {
    if (!raster_) throw Failure{E_FAIL, L"The renderer has no raster yet."};
  }
  Self& self() { return static_cast<Self&>(*this); }

  ComPtr<IRaster> raster_;
};

}  // namespace qiro
