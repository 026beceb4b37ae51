// Overlays of many things in one place, and zones around them.
#include <cmath>

#include "benchmarks/growth/race.h"
#include "benchmarks/layers.h"
#include "benchmarks/places.h"
#include "platform/geometry/operations.h"
#include "platform/gp/scriptobject.h"
#include "qiro/support/latebound.h"

using namespace qiro;

namespace {

// Builds shapes whose number or corners grow with `size` and returns what the work on them takes.
// Each race registers itself through its constructor before main runs. The crowd, point and line
// races hand two sets of shapes to erased for the engine to overlay; the zone and row races time
// themselves, which keeps their preparation out of the result.
double erased(const std::vector<Shape>& first, const std::vector<Shape>& second) {
  Layers layers(first, second);
  return byEngine(layers, te_rest);
}

// Squares around one place, each a little beside the others.
std::vector<Shape> pile(int count, double size, double aside = 0) {
  std::vector<Shape> squares;
  for (int i = 0; i < count; ++i) {
    // 7 and 89 share no factor, so the shifts repeat only after 623 squares: square 623 lies
    // exactly on square 0. They stay within 0.06 in x and 0.88 in y.
    const double x = 500 + aside + 0.01 * (i % 7), y = 500 + 0.01 * (i % 89);
    squares.push_back(Shape::envelope({x - size, y - size, x + size, y + size}));
  }
  return squares;
}
// The second pile reaches 2 further on each side, more than the largest shift, so each of its
// squares covers every square of the first.
const GrowthRace crowd("overlay_crowd", 800, [](int size) { return erased(pile(size, 10), pile(size, 12)); });

// None of them is covered whole.
const GrowthRace partly("overlay_crowd_partly", 2'000,
                        [](int size) { return erased(pile(size, 10), pile(size, 10, 8)); });

// As many points as a polygon has corners.
const GrowthRace points("overlay_points", 50'000, [](int size) {
  Shape star(qiroGeometryPolygon);
  star.beginPart();
  for (int i = 0; i < size; ++i) {
    const double angle = -2 * M_PI * i / size, reach = 400 + 50 * std::sin(40 * angle);
    star.add({500 + reach * std::cos(angle), 500 + reach * std::sin(angle)});
  }
  // The loop stops one step before the full turn, so the first corner is added again to close the
  // ring.
  star.append(star, 0);
  std::vector<Shape> places;
  // 997 and 1009 are primes, so no two points coincide among the first 1,005,973; the larger run
  // has 500,000.
  for (int i = 0; i < size; ++i) places.push_back(Shape::point(i % 997, i % 1009));
  return erased(places, {star});
});

// One line and a polygon, each with all the corners.
const GrowthRace longLine("overlay_long_line", 96'000, [](int size) {
  Shape line(qiroGeometryPolyline), star(qiroGeometryPolygon);
  line.beginPart(), star.beginPart();
  for (int i = 0; i < size; ++i) {
    const double angle = -2 * M_PI * i / size, reach = 400 + 50 * std::sin(40 * angle);
    line.add({1000.0 * i / size, 500 + 300 * std::sin(5 * angle) + i % 2});
    star.add({500 + reach * std::cos(angle), 500 + reach * std::sin(angle)});
  }
  star.append(star, 0);
  return erased({line}, {star});
});

// The zone around a jagged outline: more and more corners lie within its distance.
const GrowthRace zone("zone_of_outline", 2'000, [](int size) {
  Shape coast(qiroGeometryPolygon);
  coast.beginPart();
  for (int i = 0; i < size; ++i) {
    // Corners lie about 1.26 apart at 2,000 and 0.126 at 20,000, so a distance of 10 reaches some
    // 8 of them to each side, then some 80.
    const double angle = -2 * M_PI * i / size, reach = i % 2 ? 400.4 : 400;
    coast.add({reach * std::cos(angle), reach * std::sin(angle)});
  }
  coast.append(coast, 0);
  return seconds([&] { need(buffered(coast, 10).isEmpty() ? E_FAIL : S_OK, "zone"); });
});

// Lots with 48 fields of text each, over themselves: the whole tool, rows read and written.
const GrowthRace rows("overlay_rows", 10'000, [](int size) {
  const auto folder = std::filesystem::temp_directory_path() / ("growth" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  const Place place(folder, L"lots");
  const auto lots = place.createClass(L"lots", qiroGeometryPolygon);
  ComPtr<ICursor> cursor;
  ComPtr<IRowBuffer> row;
  for (int i = 0; i < 48; ++i) {
    const auto field = create<IFieldEdit>(CLSID_Field);
    field->put_Name((L"NOTE" + std::to_wstring(i)).c_str());
    field->put_Type(qiroFieldTypeString);
    need(lots->AddField(query<IField>(field).get()), "field");
  }
  need(lots->Insert(VARIANT_TRUE, cursor.out()), "cursor");
  need(lots->CreateRowBuffer(row.out()), "row");
  // Counts on eight fields before the notes: NOTE0 is at 8, NOTE47 at 55. Set once, as the loop
  // below changes only field 1 of this buffer.
  for (int i = 0; i < 48; ++i) row->put_Value(8 + i, Variant(L"what is known about it"));
  for (int i = 0; i < size; ++i) {
    // 300 lots to a row, edge to edge: lot 301 starts at 0.01, 0.01.
    const double x = i % 300 * 0.01, y = i / 300 * 0.01;
    row->put_Value(
        1, Variant(static_cast<IUnknown*>(makeGeometry(Shape::envelope({x, y, x + 0.01, y + 0.01})).get())));
    need(cursor->InsertRow(row.get(), nullptr), "insert");
  }
  need(cursor->Flush(), "flush");
  cursor.reset();
  LateBound gp(create<IDispatch>(CLSID_GeoprocessorObject));
  gp.put(L"workspace", place.path.c_str());
  const double time = seconds([&] {
    Variant result;
    need(gp.call(L"Intersect_sample", {L"lots", L"lots", L"shared"}, result), "Intersect");
  });
  std::filesystem::remove_all(folder);
  return time;
});

}  // namespace
