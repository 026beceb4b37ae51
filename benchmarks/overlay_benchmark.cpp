// Intersects layers of polygons through the topology engine, and compares with what GEOS needs for the same
// pairs by itself: an STR tree over one layer, an intersection for every pair of boxes that meet, nothing
// checked, read or written. Then the whole tool, rows read and written.
#include <geos_c.h>

#include <cmath>
#include <random>

#include "benchmarks/measure.h"
#include "platform/geometry/geosshapes.h"
#include "platform/geometry/operations.h"
#include "platform/topology/engine.h"

using namespace qiro;

namespace {

// Polygons around the points of a grid, so wide that neighbours overlap, with bays within bays.
std::vector<Shape> polygons(int side, int corners, double reach, unsigned seed) {
  std::mt19937 random(seed);
  std::uniform_real_distribution<double> part(0, 1);
  std::vector<Shape> result;
  const double step = 1000.0 / side;
  for (int cell = 0; cell < side * side; ++cell) {
    const double x = (cell % side + part(random)) * step, y = (cell / side + part(random)) * step;
    const double turn = 2 * M_PI * part(random);
    Shape shape(qiroGeometryPolygon);
    shape.beginPart();
    for (int i = 0; i < corners; ++i) {
      const double angle = -2 * M_PI * i / corners;
      double distance = 1;
      for (int bays = 3; bays < corners / 4; bays *= 5)
        distance += 0.6 / bays * std::sin(bays * angle + turn);
      shape.add(
          {x + reach * step * distance * std::cos(angle), y + reach * step * distance * std::sin(angle)});
    }
    shape.append(shape, 0);
    result.push_back(std::move(shape));
  }
  return result;
}

double pairByPair(const std::vector<Shape>& first, const std::vector<Shape>& second, double& area) {
  using namespace geos;
  std::vector<Geometry> a, b;
  for (const Shape& shape : first) a.push_back(toGeos(shape));
  for (const Shape& shape : second) b.push_back(toGeos(shape));
  return seconds([&] {
    GEOSSTRtree* const tree = GEOSSTRtree_create_r(engine(), 10);
    for (Geometry& each : b) GEOSSTRtree_insert_r(engine(), tree, each.get(), each.get());
    for (const Geometry& each : a) {
      std::vector<GEOSGeometry*> met;
      const auto take = [](void* item, void* list) {
        static_cast<std::vector<GEOSGeometry*>*>(list)->push_back(static_cast<GEOSGeometry*>(item));
      };
      GEOSSTRtree_query_r(engine(), tree, each.get(), take, &met);
      for (const GEOSGeometry* other : met) {
        const Geometry shared(GEOSIntersection_r(engine(), each.get(), other));
        double size = 0;
        GEOSArea_r(engine(), shared.get(), &size);
        area += size;
      }
    }
    GEOSSTRtree_destroy_r(engine(), tree);
  });
}

// Lists of shapes in memory; of the results only their area is kept.
class Layers final : public TE_Client {
 public:
  Layers(const std::vector<Shape>& first, const std::vector<Shape>& second) : shapes_{&first, &second} {
    for (int input = 0; input < 2; ++input) {
      for (const Shape& shape : *shapes_[input]) boxes_[input].push_back(shape.extent());
    }
  }
  HRESULT Find(std::int32_t input, const TE_Mbr& box) override {
    area_[input] = {box.xMin, box.yMin, box.xMax, box.yMax};
    next_[input] = 0;
    return S_OK;
  }
  HRESULT Next(std::int32_t input, std::int32_t* id, TE_Mbr* box) override {
    while (next_[input] < boxes_[input].size()) {
      const WKSEnvelope& found = boxes_[input][next_[input]++];
      if (area_[input].Disjoint(found)) continue;
      *id = static_cast<std::int32_t>(next_[input]) - 1;
      *box = {found.XMin, found.YMin, found.XMax, found.YMax};
      return S_OK;
    }
    return S_FALSE;
  }
  HRESULT Load(std::int32_t input, TE_Feature& feature) override {
    feature.shape = (*shapes_[input])[static_cast<std::size_t>(feature.id)];
    return S_OK;
  }
  HRESULT Write(TE_Keep, Shape&& shape, const TE_Feature* const*, std::int32_t) override {
    area += areaOf(shape);
    return S_OK;
  }
  HRESULT Stage(TE_Stage, std::int32_t, std::int32_t) override { return S_OK; }
  void Complain(std::int32_t, std::int32_t, const wchar_t*) override { std::abort(); }

  double area = 0;

 private:
  const std::vector<Shape>* shapes_[2];
  std::vector<WKSEnvelope> boxes_[2];
  WKSEnvelope area_[2];
  std::size_t next_[2] = {};
};

double byEngine(TE_Client& client) {
  TE_GraphParams params{};
  params.extent = {-100, -100, 1200, 1200};
  params.tolerance = 1e-6;
  TE_Context context = nullptr;
  TE_Graph* graph = nullptr;
  need(TE_Engine_Start().code, "start");
  need(TE_Context_Open(&context).code, "context");
  need(TE_Graph_Open(context, {}, &graph).code, "graph");
  const double time =
      seconds([&] { need(TE_Overlay(graph, params, 2, 1, te_pieces, client).code, "overlay"); });
  TE_Graph_Close(graph);
  TE_Context_Close(context);
  TE_Engine_Stop();
  return time;
}

void compare(const char* name, const std::vector<Shape>& first, const std::vector<Shape>& second) {
  double theirArea = 0;
  Layers layers(first, second);
  const double ours = byEngine(layers), theirs = pairByPair(first, second, theirArea);
  std::printf("%s: %.2f s, GEOS pair by pair %.2f s (areas %.1f and %.1f)\n", name, ours, theirs, layers.area,
              theirArea);
  std::printf("race overlay_%s ratio %.2f goal 1.00\n", name, ours / theirs);
}

}  // namespace

int main(int count, char** arguments) {
  const int side = count > 1 ? std::atoi(arguments[1]) : 200;
  compare("neighbours", polygons(side, 50, 0.7, 1), polygons(side, 50, 0.7, 2));
  if (count > 2) return 0;
  compare("manyinfew", polygons(side, 20, 0.5, 1), polygons(side / 20, 5000, 0.7, 2));
  compare("fewovermany", polygons(side / 20, 5000, 0.7, 1), polygons(side, 20, 0.5, 2));
}
