#include "platform/com/createinstance.h"
#include "platform/geometry/geometry.h"
#include "qiro/toolbase/gppartitionfunction.h"

namespace qiro {
namespace {

ComPtr<IPolygon> withSharpCorners(IPolygon* partition, double distance) {
  constexpr double cornerLimit = 4;
  const auto buffered = create<IConstructBuffered>(CLSID_Polygon);
  VARIANT_BOOL empty = VARIANT_TRUE;
  if (!buffered || FAILED(buffered->ConstructBuffered(partition, -distance, 0, 2, 2, cornerLimit)))
    return nullptr;
  query<IGeometry>(buffered)->IsEmpty(&empty);
  return empty ? nullptr : query<IPolygon>(buffered);
}

}  // namespace

HRESULT BuildBufferedPartition(IPolygon* partition, double distance, IPolygon** buffered) {
  if (!partition || !buffered) return E_POINTER;
  *buffered = nullptr;
  if (distance <= 0) return ComPtr<IPolygon>(partition).copyTo(buffered);
  if (const auto sharp = withSharpCorners(partition, distance)) return sharp.copyTo(buffered);
  ComPtr<IGeometry> round;
  const auto topology = query<ITopologicalOperator>(partition);
  if (!topology || FAILED(topology->Buffer(distance, round.out())) || !round) return E_FAIL;
  const auto polygon = query<IPolygon>(round);
  return polygon ? polygon.copyTo(buffered) : E_NOINTERFACE;
}

}  // namespace qiro
