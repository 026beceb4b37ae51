#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geometry/shape.h"
#include "platform/os/utf8.h"
#include "src/server/hosted/layerdefinition.h"
#include "src/server/hosted/redsphere.h"

namespace qiro {
namespace {

constexpr const char* kLines =
    R"({"transparency": 0, "labelingInfo": null, "renderer": {"type": "simple", "symbol":
    {"type": "qiroSLS", "style": "qiroSLSSolid", "color": [115, 76, 0, 255], "width": 1}}})";
constexpr const char* kAreas =
    R"({"transparency": 0, "labelingInfo": null, "renderer": {"type": "simple", "symbol":
    {"type": "qiroSFS", "style": "qiroSFSSolid", "color": [115, 76, 0, 255], "outline":
        {"type": "qiroSLS", "style": "qiroSLSSolid", "color": [110, 110, 110, 255], "width": 1}}}})";

std::string points() {
  return R"({"renderer": {"type": "simple", "symbol": {"type": "qiroPMS", "url": "RedSphere.png", "imageData": ")" +
         toUtf8(kRedSphere) + R"(", "contentType": "image/png", "width": 15, "height": 15}}})";
}

}  // namespace

HRESULT WriteDefaultDrawingInfo(std::int32_t shapeType, IJSONObject** drawingInfo) {
  if (!drawingInfo) return E_POINTER;
  if (shapeType < qiroGeometryPoint || shapeType > qiroGeometryPolygon) return E_FAIL;
  return answer([&] {
    const auto info = parseJson(shapeType == qiroGeometryPolyline  ? kLines
                                : shapeType == qiroGeometryPolygon ? kAreas
                                                                   : points());
    return info.copyTo(drawingInfo);
  });
}

}  // namespace qiro
