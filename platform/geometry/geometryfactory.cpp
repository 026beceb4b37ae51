/*
 * Creates geometry objects, either empty from a type or filled from a shape record; both ways end
 * in one helper, which answers E_INVALIDARG when no object could be made.
 */
#include "platform/com/createinstance.h"
#include "platform/com/object.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/shapebuffer.h"

namespace qiro {
namespace {

class GeometryFactory final : public Object<IGeometryFactory> {
 public:
  HRESULT CreateEmptyGeometry(qiroGeometryType type, IGeometry** geometry) override {
    // makeGeometry answers null for envelopes and bags, so these two are created in ways of their
    // own.
    if (type == qiroGeometryEnvelope) return given(query<IGeometry>(makeEnvelope({})), geometry);
    if (type == qiroGeometryBag)
      return given(query<IGeometry>(create<IGeometryBag>(CLSID_GeometryBag)), geometry);
    return given(makeGeometry(type), geometry);
  }
  HRESULT CreateFromBuffer(std::int32_t size, const std::uint8_t* buffer, IGeometry** geometry) override {
    if (!buffer || !geometry) return E_POINTER;
    *geometry = nullptr;
    Shape shape;
    // A negative size counts as 0; cast directly, -1 would become an enormous length.
    const auto length = static_cast<std::size_t>(std::max(size, 0));
    if (!readShapeBuffer({reinterpret_cast<const char*>(buffer), length}, shape)) return E_INVALIDARG;
    return given(makeGeometry(std::move(shape)), geometry);
  }

 private:
  static HRESULT given(const ComPtr<IGeometry>& made, IGeometry** geometry) {
    RETURN_IF_FAILED(made.copyTo(geometry));
    return made ? S_OK : E_INVALIDARG;
  }
};

const ClassRegistration factoryClass =
    registerClass<GeometryFactory>(CLSID_GeometryFactory, L"qiro.GeometryFactory");

}  // namespace
}  // namespace qiro
