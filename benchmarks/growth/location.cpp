// Neighbours and selections by location of many things in one place.
#include "benchmarks/growth/race.h"
#include "benchmarks/places.h"
#include "qiro/overlay/selectbylocation.h"
#include "qiro/spatialindex/knnindex.h"
#include "qiro/spatialindex/lineindex.h"

using namespace qiro;

namespace {

// The first shape decides the type of the class, so the list must not be empty and must hold one
// type only.
ComPtr<ILayer> layerOf(const Place& place, const wchar_t* name, const std::vector<Shape>& shapes) {
  const auto table = place.createClass(name, shapes[0].type);
  ComPtr<ICursor> cursor;
  ComPtr<IRowBuffer> buffer;
  need(table->Insert(VARIANT_TRUE, cursor.out()), "insert cursor");
  need(table->CreateRowBuffer(buffer.out()), "buffer");
  for (const Shape& shape : shapes) {
    // Field 1 takes the shape. One buffer serves all rows; the other fields are never set.
    buffer->put_Value(1, Variant(static_cast<IUnknown*>(makeGeometry(shape).get())));
    need(cursor->InsertRow(buffer.get(), nullptr), "insert");
  }
  need(cursor->Flush(), "flush");
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  need(layer->putref_FeatureClass(query<IFeatureClass>(table).get()), "layer");
  return query<ILayer>(layer);
}

// All shapes by the selecting ones.
double selected(const std::vector<Shape>& shapes, const std::vector<Shape>& by, int method, double distance) {
  const auto folder = std::filesystem::temp_directory_path() / ("growth" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  // The time is kept outside the block, so that the layers, the selection and the place are gone
  // before the folder is removed.
  double time = 0;
  {
    const Place place(folder, L"places");
    const auto layer = layerOf(place, L"shapes", shapes), selecting = layerOf(place, L"selecting", by);
    ComPtr<ISelectionSet> found;
    std::int32_t count = 0;
    time = seconds([&] {
      need(GP_SBL::SelectByLocation().SelectFeaturesFromLayer(
               layer.get(), selecting.get(), false, distance, qiroSelectionResultNew, method,
               spatialReferenceOf(4326).get(), found.out(), nullptr, nullptr),
           "select");
    });
    need(found->get_Count(&count), "count");
    // The races are laid out so that each shape is selected; a smaller result would make the time
    // meaningless.
    need(count == static_cast<std::int32_t>(shapes.size()) ? S_OK : E_FAIL, "all are selected");
  }
  std::filesystem::remove_all(folder);
  return time;
}

const GrowthRace polygons("location_polygons", 4'000, [](int size) {
  std::vector<Shape> shapes;
  // The remainders by 7 and 5 give 35 different centres, so 4,000 polygons lie about 114 deep on
  // each, and all of them close together.
  for (int i = 0; i < size; ++i) shapes.push_back(ringAround(10 + i % 7 * 1e-4, 50 + i % 5 * 1e-4));
  return selected(shapes, shapes, 0, 0);
});

const GrowthRace withinADistance("location_distance", 10'000, [](int size) {
  std::vector<Shape> shapes;
  // The points spread over less than 0.01 in each direction, so a distance of 0.05 in the same
  // units reaches from each of them to all others.
  for (int i = 0; i < size; ++i) shapes.push_back(Shape::point(10 + i % 100 * 1e-4, 50 + i % 97 * 1e-4));
  return selected(shapes, shapes, 2, 0.05);
});

// A shore of many corners, and a thousand piers.
Shape shore(int corners) {
  Shape shape(qiroGeometryPolygon);
  shape.beginPart();
  // One step more than there are corners, to come back to the start. The number of corners must be
  // even: only then does the last point get the same reach as the first and close the ring.
  for (int i = 0; i <= corners; ++i) {
    const double angle = -2 * M_PI * (i % corners) / corners, reach = i % 2 ? 10 : 9.999;
    shape.add({20 + reach * std::cos(angle), 50 + reach * std::sin(angle)});
  }
  return shape;
}
std::vector<Shape> piers(const Shape& land) {
  std::vector<Shape> shapes(1'000, Shape(qiroGeometryPolyline));
  for (std::size_t i = 0; i < shapes.size(); ++i) {
    // Setting the lowest bit makes the index odd, and odd corners are those with reach 10. For
    // 24,000 corners the step is 24, so pier 3 starts at 72 | 1 = 73.
    const WKSPoint at = land.xy[i * (land.size() / shapes.size()) | 1];  // an outer corner
    shapes[i].beginPart();
    // Goes straight away from the centre by a hundredth of the radius, about 0.1, so the pier
    // meets the land only with its first point.
    shapes[i].add(at), shapes[i].add(at + 0.01 * (at - WKSPoint{20, 50}));
  }
  return shapes;
}

const GrowthRace touches("location_touches", 24'000, [](int size) {
  const Shape land = shore(size);
  return selected(piers(land), {land}, 11, 0);
});

const GrowthRace nearShore("near_shore", 24'000, [](int size) {
  const Shape land = shore(size);
  LineIndex index;
  index.Create(0, true, true, nullptr, true);
  index.AddFeature(1, makeGeometry(land).get());
  // Adding must be finished before the first search.
  index.FinishAdding();
  return seconds([&] {
    // The number of searches stays at a thousand while the corners grow. Each pier starts exactly
    // on a corner, so the distance must be exactly 0.
    for (const Shape& pier : piers(land)) {
      ComPtr<IPoint> from;
      std::int32_t id = 0;
      double x = 0, y = 0, distance = 0;
      const bool found =
          index.SearchClosest(makeGeometry(pier).get(), 0, -1, -1, true, from.out(), &id, &x, &y, &distance);
      need(found && distance == 0 ? S_OK : E_FAIL, "near");
    }
  });
});

const GrowthRace near("near", 10'000, [](int size) {
  LineIndex index;
  index.Create(0, true, true, nullptr, true);
  // All points share three positions, so a third of them lie on top of each other at each.
  for (int i = 0; i < size; ++i) index.AddFeature(i, makeGeometry(Shape::point(i % 3, 7)).get());
  index.FinishAdding();
  return seconds([&] {
    for (int i = 0; i < size; ++i) {
      ComPtr<IPoint> from;
      std::int32_t id = 0;
      double x = 0, y = 0, distance = 0;
      const bool found = index.SearchClosest(makeGeometry(Shape::point(i % 3, 7)).get(), i, i, -1, true,
                                             from.out(), &id, &x, &y, &distance);
      need(found && distance == 0 ? S_OK : E_FAIL, "near");
    }
  });
});

const GrowthRace neighbours("knn", 100'000, [](int size) {
  KNN_index_planar index(nullptr, false);
  // All points lie on one spot, which is also where the search starts: distance can't tell any of
  // them apart.
  for (int i = 0; i < size; ++i) index.add_feature(i, 0, makeGeometry(Shape::point(7, 7)).get());
  index.finish_adding_features();
  KNN_index_base::Iterator_short found;
  const auto place = makeGeometry(Shape::point(7, 7));
  return seconds([&] {
    for (int i = 0; i < size; ++i) index.search_neighbourhood(place.get(), i, 0, 1, 1e9, found);
  });
});

}  // namespace
