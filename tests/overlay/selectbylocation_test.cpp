/*
 * Checks that selecting features by their relation to another layer gives the right rows, mostly
 * by running the real search on small stored layers and comparing it with an answer worked out
 * here pair by pair. Generated shapes are written into feature classes, wrapped in layers and
 * searched, while free functions judge the same shapes in memory without any index. The fixture
 * holds the common coordinate system that its searches use and the outcome of the last one, so a
 * test sets the first before a search and reads the second right after it. The later tests take up
 * single matters: selections, ids, extents, heights, the ellipsoid, errors, progress and damaged
 * shapes.
 */
#include "qiro/overlay/selectbylocation.h"

#include <numbers>
#include <random>

#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/operations.h"
#include "platform/geometry/shapeinspace.h"
#include "src/overlay/locationsearch.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

using GP_SBL::SelectByLocation;

// Shapes on a small grid of whole numbers, so that corners, edges and whole shapes coincide all the time.
class Shapes {
 public:
  // The seed fixes the row of draws, so a shape depends on all draws before it. Another call of
  // make put in between changes every shape that follows.
  explicit Shapes(unsigned seed) : random_(seed) {}

  // Places 10, 21, 32 and so on are empty, so 70 shapes hold six empty ones. The first is never
  // empty, and each list keeps its places: the shape at i becomes the row with id i + 1.
  std::vector<Shape> make(qiroGeometryType type, int count) {
    std::vector<Shape> shapes;
    for (int i = 0; i < count; ++i) {
      if (i % 11 == 10)
        shapes.push_back(Shape(type));  // empty
      else
        shapes.push_back(shape(type));
    }
    return shapes;
  }

 private:
  int number(int low, int high) { return std::uniform_int_distribution(low, high)(random_); }
  // Braces fix the order of the two draws, X before Y, which the arguments of a function call
  // would not.
  WKSPoint place() { return {number(0, 24) * 1.0, number(0, 24) * 1.0}; }

  // The ring is copied from a ready rectangle into a new part. A hole is then turned round, from
  // the start of that last part to the end, so that it runs against the outer ring.
  void addRectangle(Shape& shape, WKSEnvelope box, bool hole = false) {
    shape.beginPart(hole);
    const Shape ring = Shape::envelope(box);
    shape.append(ring, 0, ring.size());
    if (hole) shape.reverse(shape.parts.back().start, shape.size());
  }
  Shape shape(qiroGeometryType type) {
    Shape shape(type);
    const WKSPoint at = place();
    if (type == qiroGeometryPoint) return Shape::point(at.X, at.Y);
    if (type == qiroGeometryMultipoint) {
      for (int i = number(1, 4); i > 0; --i) shape.add(place());
    } else if (type == qiroGeometryPolyline) {
      // Whole-number division makes one part of 1, 2 and 3, and two parts of 4, so about one line
      // in four has two parts.
      for (int parts = number(1, 4) / 4 + 1; parts > 0; --parts) {
        WKSPoint end = place();
        shape.beginPart();
        shape.add(end);
        for (int i = number(1, 3); i > 0; --i) {
          const double length = number(1, 6);
          // Each step goes right or up, so a part never runs back over itself. Two parts of one
          // line may still meet or lie on each other.
          end = number(0, 1) ? WKSPoint{end.X + length, end.Y} : WKSPoint{end.X, end.Y + length};
          shape.add(end);
        }
      }
    } else {
      // Sides are whole and parallel to the axes, so the distance between two such shapes is the
      // root of a whole number.
      const double width = number(1, 8), height = number(1, 8);
      addRectangle(shape, {at.X, at.Y, at.X + width, at.Y + height});
      // The hole keeps 1 away from every side. A width of 3 leaves a hole 1 wide, a width of 2
      // would leave one without area, hence the test for more than 2.
      if (width > 2 && height > 2 && number(0, 1))
        addRectangle(shape, {at.X + 1, at.Y + 1, at.X + width - 1, at.Y + height - 1}, true);
      // One polygon in four gets a second part, 2 by 2, with a gap of 1 to the first: a box from 5
      // to 8 is followed by one from 9 to 11. The parts never touch.
      if (number(0, 3) == 0) addRectangle(shape, {at.X + width + 1, at.Y, at.X + width + 3, at.Y + 2});
    }
    return shape;
  }

  // The engine gives the same numbers everywhere, but the distributions are left to the standard
  // library. Expected results are therefore computed from the shapes and not written down as fixed
  // ids.
  std::mt19937 random_;
};

// Polygons are reduced to their rings, while points and lines stand for themselves. Relations
// between edges can then be asked in the same way for every type.
Shape outlineOf(const Shape& shape) { return shape.dimension() == 2 ? boundaryOf(shape) : shape; }
// Empty shapes meet nothing. They are sorted out first, so no distance is asked of them.
bool meet(const Shape& a, const Shape& b) {
  return !a.isEmpty() && !b.isEmpty() && distanceBetween(a, b) == 0;
}
// Covering includes the edge: a point on the side of a polygon is covered by it.
bool covers(const Shape& a, const Shape& b) { return related(a, b, Relation::covers); }

// Nothing of the inner shape may lie on the boundary of the outer one. A square from 0 to 10
// completely covers one from 2 to 8, but not one from 0 to 8, which shares the side at 0. Between
// two lines just their boundaries are compared.
bool completelyCovers(const Shape& outer, const Shape& inner) {
  const bool lines = outer.dimension() == 1 && inner.dimension() == 1;
  return covers(outer, inner) && !meet(boundaryOf(outer), lines ? boundaryOf(inner) : inner);
}

// Touching is wider here than in the usual definition. Beyond lines and points it asks that the
// outlines meet and the shapes neither overlap nor cross, so an equal polygon, or one inside that
// shares a side, touches as well.
bool touch(const Shape& a, const Shape& b) {
  if (a.dimension() == 1 && b.dimension() == 1) return related(a, b, Relation::touches);
  if (a.dimension() == 0) return meet(boundaryOf(b), a);
  if (b.dimension() == 0) return meet(boundaryOf(a), b);
  return meet(outlineOf(a), outlineOf(b)) &&
         !related(a, b, a.dimension() == b.dimension() ? Relation::overlaps : Relation::crosses);
}

// What the names of the relationships mean, one pair at a time.
bool isRelated(int method, const Shape& input, Shape selecting, double distance) {
  // A negative distance shrinks the selecting shape before anything is compared. With -0.7 a
  // rectangle 1 wide vanishes and one 2 wide keeps 0.6, so the test for empty shapes has to come
  // after this line.
  if (distance < 0) selecting = buffered(selecting, distance);
  if (input.isEmpty() || selecting.isEmpty()) return false;
  // After shrinking, the distance is used up and counts as 0.
  const double reach = std::max(distance, 0.0);
  switch (method) {
    // With a distance the selecting shape must also keep that far from the boundary. In a square
    // from 0 to 8 and with 1.5, a point 1 from the side fails and one 2 from it passes.
    case 4:
      return covers(input, selecting) &&
             (reach == 0 || distanceBetween(boundaryOf(input), selecting) >= reach);
    case 5:
      return completelyCovers(input, selecting);
    // Unlike covering, this needs the insides to meet: a point that lies only on the side of a
    // polygon is covered but not contained.
    case 6:
      return related(input, selecting, Relation::contains);
    case 7:
      return covers(selecting, input);
    case 8:
      return completelyCovers(selecting, input);
    case 9:
      return related(selecting, input, Relation::contains);
    // Covering each other makes two shapes equal, whatever vertex they start at and however many
    // vertices lie on their sides.
    case 10:
      return covers(input, selecting) && covers(selecting, input);
    case 11:
      return touch(input, selecting);
    // A shared corner has no length and does not count; a piece of line must be common to both
    // outlines.
    case 12:
      return lengthOf(intersectionOf(outlineOf(input), outlineOf(selecting), 1)) > 0;
    case 13:
      return related(outlineOf(input), outlineOf(selecting), Relation::crosses);
    // The centre of a line is the point halfway along it, which lies on the line. The centroid of
    // another shape may lie outside it, for instance in a hole.
    case 14: {
      const WKSPoint at = input.dimension() == 1 ? pointAlong(input, 0.5) : centroidOf(input);
      return distanceBetween(Shape::point(at.X, at.Y), selecting) <= reach;
    }
    // Methods 0 to 3 come here. 1 and 3 count heights, but the shapes judged by this function have
    // none, so they must select the same as 0 and 2.
    default:
      return distanceBetween(input, selecting) <= reach;
  }
}

class Locations : public Geodatabase {
 protected:
  // `ids`: of the features; none for 1, 2, …
  ComPtr<ILayer> createLayer(const wchar_t* name, qiroGeometryType type, const std::vector<Shape>& shapes,
                             std::int32_t code = 32633, const std::vector<std::int32_t>& ids = {}) {
    ComPtr<IFeatureClass> made;
    ComPtr<IFeatureCursor> cursor;
    ComPtr<IFeatureBuffer> buffer;
    const auto field = shapeField(type, code);
    ComPtr<IGeometryDef> definition;
    EXPECT_OK(field->get_GeometryDef(definition.out()));
    // The first shape decides for the whole class whether it has heights, so the shapes of one
    // list have to agree.
    EXPECT_OK(query<IGeometryDefEdit>(definition)->put_HasZ(toVariantBool(shapes[0].hasZ)));
    EXPECT_OK(query<IFieldEdit>(field)->putref_GeometryDef(definition.get()));
    const auto fields = makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), field});
    EXPECT_OK(features->CreateFeatureClass(name, fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape", L"",
                                           made.out()));
    // Ids of one's own are announced before the insert cursor is opened; otherwise the class would
    // number the rows itself.
    if (!ids.empty()) query<ITableKeepIds>(made)->BeginKeepObjectIDs(L"");
    EXPECT_OK(made->Insert(VARIANT_TRUE, cursor.out()));
    // One buffer serves all rows, so the shape, and the id where there is one, is set anew before
    // each insert.
    EXPECT_OK(made->CreateFeatureBuffer(buffer.out()));
    for (std::size_t i = 0; i < shapes.size(); ++i) {
      EXPECT_OK(buffer->putref_Shape(makeGeometry(shapes[i]).get()));
      if (!ids.empty()) setValue(query<IRowBuffer>(buffer).get(), L"OBJECTID", Variant(ids[i]));
      EXPECT_OK(cursor->InsertFeature(buffer.get(), nullptr));
    }
    // Rows may wait in the cursor until it is flushed, and the searches read the class right
    // afterwards.
    EXPECT_OK(cursor->Flush());
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    EXPECT_OK(layer->putref_FeatureClass(made.get()));
    return query<ILayer>(layer);
  }
  // Without a selection, or if it cannot be read, the answer is {-1}. A failed search is then not
  // mistaken for one that found nothing.
  static std::vector<std::int32_t> idsOf(ISelectionSet* selection) {
    std::vector<std::int32_t> ids;
    ComPtr<IEnumIDs> all;
    if (!selection || FAILED(selection->get_IDs(all.out()))) return {-1};
    for (std::int32_t id = 0; all->Next(&id) == S_OK;) ids.push_back(id);
    return ids;
  }
  // Searches with the present `reference` and keeps the outcome in `result`, which the next call
  // overwrites. The selection found is returned and not put on the layer, so several calls can
  // start from the same state.
  std::vector<std::int32_t> select(ILayer* input, ILayer* selecting, int method, double distance = 0,
                                   qiroSelectionResultEnum kind = qiroSelectionResultNew,
                                   bool selectedOnly = false) {
    ComPtr<ISelectionSet> found;
    result =
        SelectByLocation().SelectFeaturesFromLayer(input, selecting, selectedOnly, distance, kind, method,
                                                   reference.get(), found.out(), nullptr, nullptr);
    return idsOf(found.get());
  }
  // Starts from an empty set of ids and adds the given ones. An empty list gives the layer a
  // selection with nothing in it, which is not the same as having none.
  static void setSelection(ILayer* layer, std::vector<std::int32_t> ids) {
    ComPtr<IFeatureClass> shown;
    ComPtr<ISelectionSet> selection;
    query<IFeatureLayer>(layer)->get_FeatureClass(shown.out());
    shown->Select(nullptr, qiroSelectionTypeIDSet, qiroSelectionOptionEmpty, nullptr, selection.out());
    selection->AddList(static_cast<std::int32_t>(ids.size()), ids.data());
    query<ILayerSelection>(layer)->putref_SelectionSet(selection.get());
  }

  // Coordinates are compared in this system, and plain distances are in its unit. Tests may
  // replace it, as each test has a fixture of its own.
  ComPtr<ISpatialReference> reference = spatialReferenceOf(32633);
  HRESULT result = S_OK;
};

constexpr qiroGeometryType kTypes[] = {qiroGeometryPoint, qiroGeometryMultipoint, qiroGeometryPolyline,
                                       qiroGeometryPolygon};

// Runs every method for all 16 pairs of types and compares the ids with those for which isRelated
// finds at least one partner.
TEST_F(Locations, EveryRelationshipSelectsWhatItSays) {
  constexpr int count = 70;
  Shapes random(1);
  std::map<qiroGeometryType, std::pair<std::vector<Shape>, ComPtr<ILayer>>> inputs, selectings;
  for (const qiroGeometryType type : kTypes) {
    const std::wstring number = std::to_wstring(type);
    auto first = random.make(type, count), second = random.make(type, count);
    // Random shapes are seldom equal, and without these copies the relations that need equality or
    // a shared outline would hardly be tried.
    std::copy_n(first.begin(), 5, second.begin());  // some are identical
    inputs[type] = {first, createLayer((L"input" + number).c_str(), type, first)};
    selectings[type] = {second, createLayer((L"selecting" + number).c_str(), type, second)};
  }
  int supported = 0, selected = 0;
  for (const auto& [inputType, input] : inputs) {
    for (const auto& [selectingType, selecting] : selectings) {
      for (int method = 0; method <= 14; ++method) {
        // Distances between these shapes are roots of whole numbers, such as 1, 1.41 and 2. None
        // is exactly 1.5, so rounding does not decide about them.
        for (const double distance : {0.0, 1.5, -0.7}) {
          if (distance != 0 && !SelectByLocation::EnableSearchDistance(method)) continue;
          SCOPED_TRACE("method " + std::to_string(method) + ", distance " + std::to_string(distance) + ", " +
                       std::to_string(inputType) + " by " + std::to_string(selectingType));
          // The search runs before the question whether it is supported, because a combination
          // reported as unsupported must also fail when somebody tries it.
          const auto ids = select(input.second.get(), selecting.second.get(), method, distance);
          // The selecting type comes first here, while select takes the input first.
          if (FAILED(SelectByLocation::OperationSupported(method, selectingType, inputType, distance))) {
            EXPECT_EQ(result, E_FAIL);
            continue;
          }
          std::vector<std::int32_t> expected;
          for (int i = 0; i < count; ++i) {
            const auto relates = [&](const Shape& each) {
              return isRelated(method, input.first[static_cast<std::size_t>(i)], each, distance);
            };
            if (std::ranges::any_of(selecting.first, relates)) expected.push_back(i + 1);
          }
          EXPECT_EQ(ids, expected);
          ++supported, selected += static_cast<int>(ids.size());
        }
      }
    }
  }
  // The comparisons would also pass if nearly everything were unsupported or nothing were found.
  // These two bounds rule that out.
  EXPECT_GT(supported, 200);
  EXPECT_GT(selected, 3000);
}

TEST_F(Locations, LittleMemoryChangesNothing) {
  Shapes random(2);
  const auto input = createLayer(L"input", qiroGeometryPolyline, random.make(qiroGeometryPolyline, 300));
  const auto selecting =
      createLayer(L"selecting", qiroGeometryPolygon, random.make(qiroGeometryPolygon, 300));
  // Every run gets new sides and a new progress, so nothing read under one limit can help the
  // next.
  const auto pairs = [&](const LocationLimits& limits) {
    LocationSide first(query<IDataset>(input).get(), nullptr, reference.get());
    LocationSide second(query<IDataset>(selecting).get(), nullptr, reference.get());
    LocationProgress progress(nullptr);
    LocationSearch search(first, second, {LocationMethod::intersect}, {}, progress, limits);
    search.run(true);
    return search.pairs();
  };
  const auto all = pairs({});
  // There must be far more pairs than the small limits below, or these would never take effect.
  // The comparisons also cover the order of the pairs.
  EXPECT_GT(all.size(), 1000U);
  EXPECT_EQ(pairs({0, 50}), all);
  EXPECT_EQ(pairs({400, 1}), all);
}

TEST_F(Locations, CombineWithTheSelectionThatIsThere) {
  const auto houses =
      createLayer(L"houses", qiroGeometryPoint,
                  {Shape::point(0, 0), Shape::point(1, 1), Shape::point(2, 2), Shape::point(9, 9)});
  const auto districts = createLayer(L"districts", qiroGeometryPolygon,
                                     {Shape::envelope({0, 0, 1, 1}), Shape::envelope({8, 8, 10, 10})});
  const auto choose = [&](qiroSelectionResultEnum kind, bool selectedOnly = false) {
    return select(houses.get(), districts.get(), 0, 0, kind, selectedOnly);
  };
  using Ids = std::vector<std::int32_t>;
  // Houses 1 and 2 lie on corners of the first district and count as meeting it. House 3 at (2, 2)
  // lies in neither.
  EXPECT_EQ(choose(qiroSelectionResultNew), (Ids{1, 2, 4}));
  EXPECT_EQ(choose(qiroSelectionResultXOR), (Ids{1, 2, 4})) << "without a selection it is a new one";
  setSelection(houses.get(), {2, 3});
  // Each of the four starts from {2, 3} and finds {1, 2, 4}: together they are {1, 2, 3, 4}, taken
  // away {3}, in common {2}, and in just one of them {1, 3, 4}.
  EXPECT_EQ(choose(qiroSelectionResultAdd), (Ids{1, 2, 3, 4}));
  EXPECT_EQ(choose(qiroSelectionResultSubtract), (Ids{3}));
  EXPECT_EQ(choose(qiroSelectionResultAnd), (Ids{2}));
  EXPECT_EQ(choose(qiroSelectionResultXOR), (Ids{1, 3, 4}));
  setSelection(districts.get(), {2});
  // Only the second district, from 8 to 10, takes part, and it holds house 4 alone. Without the
  // flag, in the next line, its selection is ignored.
  EXPECT_EQ(choose(qiroSelectionResultNew, true), (Ids{4}));
  EXPECT_EQ(choose(qiroSelectionResultNew), (Ids{1, 2, 4}));
  setSelection(districts.get(), {});
  // An empty selection means no district at all, not all of them.
  EXPECT_EQ(choose(qiroSelectionResultNew, true), Ids());
  // The definition of the input hides house 1, which then cannot be found although it lies in a
  // district.
  query<ILayerDefinition>(houses)->put_DefinitionExpression(L"OBJECTID > 1");
  EXPECT_EQ(choose(qiroSelectionResultNew), (Ids{2, 4}));
  setSelection(districts.get(), {1, 2});
  query<ILayerDefinition>(districts)->put_DefinitionExpression(L"OBJECTID > 1");
  EXPECT_EQ(choose(qiroSelectionResultNew, true), Ids{4}) << "the other district is hidden";
}

// A search has numbers of its own for its rows. From 2^30 on they look like the ids of others.
TEST_F(Locations, SelectRowsWhateverTheirIds) {
  using Ids = std::vector<std::int32_t>;
  constexpr std::int32_t first = 1 << 30, greatest = INT32_MAX;
  // The ids are in ascending order, since the list is also the expected answer. They take in a
  // negative one, two neighbours above 2^30 and the greatest there is.
  const Ids inside{-5, 3, 1'500'000'000, 1'500'000'001, greatest};
  Ids ids{-6, -1, 0, 4, first, first + 1, first + 2, greatest - 1};
  std::vector<Shape> places(ids.size(), Shape::point(50, 50));
  ids.insert(ids.end(), inside.begin(), inside.end());
  // Growing the list fills just the new places, so the first eight rows stay at (50, 50), far
  // outside the zone, and the five of `inside` get (5, 5).
  places.resize(ids.size(), Shape::point(5, 5));
  const auto points = createLayer(L"points", qiroGeometryPoint, places, 32633, ids);
  // The selecting row has 2^30 as its own id, so both sides hold ids from the range in question.
  const auto zone =
      createLayer(L"zone", qiroGeometryPolygon, {Shape::envelope({0, 0, 10, 10})}, 32633, {first});
  for (const int method : {0, 2, 7, 16}) {
    EXPECT_EQ(select(points.get(), zone.get(), method, method == 7 ? 0 : 1), inside) << method;
    EXPECT_OK(result);
  }
  // Rows -5 and 2147483647 lie in the zone and are taken away. Row -1 lies outside and stays.
  setSelection(points.get(), {-5, -1, greatest});
  EXPECT_EQ(select(points.get(), zone.get(), 7, 0, qiroSelectionResultSubtract), Ids{-1});
  for (const int method : {0, 15}) {
    SelectByLocation::Pairs* pairs = nullptr;
    // The points still have their selection of three rows, and the expected pairs keep to it: rows
    // such as 3 lie in the zone too but are not selected, and -1 is selected but too far away.
    ASSERT_OK(SelectByLocation().SelectFeaturesFromLayer(points.get(), zone.get(), false, 1,
                                                         qiroSelectionResultNew, method, reference.get(),
                                                         nullptr, nullptr, &pairs));
    // The list of pairs belongs to the caller, who has to delete it.
    const std::unique_ptr<SelectByLocation::Pairs> owner(pairs);
    std::vector<qiroRelationPair> list(static_cast<std::size_t>(pairs->GetCount()));
    pairs->CopyTo(list.data());
    EXPECT_EQ(list, (std::vector<qiroRelationPair>{{-5, first}, {greatest, first}}));
  }
}

// Degrees and metres of two systems are compared in a third. In the system of the areas the first
// city lies near (1.82 million, 6.14 million), inside both, and the second near (1.49 million,
// 6.89 million), inside the larger only.
TEST_F(Locations, AnswerPairsAndCompareInOtherSystems) {
  const auto cities =
      createLayer(L"cities", qiroGeometryPoint, {Shape::point(16.37, 48.21), Shape::point(13.4, 52.5)}, 4326);
  const auto areas = createLayer(L"areas", qiroGeometryPolygon,
                                 {Shape::envelope({1'700'000, 6'000'000, 1'900'000, 6'200'000}),
                                  Shape::envelope({1'000'000, 6'000'000, 2'000'000, 7'000'000})},
                                 3857);
  SelectByLocation::Pairs* pairs = nullptr;
  ASSERT_OK(SelectByLocation().SelectFeaturesFromLayer(cities.get(), areas.get(), false, 0,
                                                       qiroSelectionResultNew, 7, reference.get(), nullptr,
                                                       nullptr, &pairs));
  const std::unique_ptr<SelectByLocation::Pairs> owner(pairs);
  std::vector<qiroRelationPair> list(static_cast<std::size_t>(pairs->GetCount()));
  pairs->CopyTo(list.data());
  EXPECT_EQ(list, (std::vector<qiroRelationPair>{{1, 1}, {1, 2}, {2, 2}}));
}

// Two areas that do not meet have an empty extent in common. It is not the same as none.
TEST_F(Locations, StayWithinAnExtent) {
  const auto points =
      createLayer(L"points", qiroGeometryPoint, {Shape::point(1, 1), Shape::point(5, 5), Shape::point(9, 9)});
  // Points are compared with themselves, so each would find at least itself, and only the extent
  // leaves any out. The box from 4 to 9 keeps the point on its corner (9, 9).
  const std::pair<ComPtr<IEnvelope>, std::vector<std::int32_t>> cases[] = {
      {nullptr, {1, 2, 3}},
      {makeEnvelope({4, 4, 9, 9}, reference.get()), {2, 3}},
      {makeEnvelope({}, reference.get()), {}}};
  for (const int method : {0, 15, 16}) {
    for (const auto& [extent, expected] : cases) {
      ComPtr<ISelectionSet> found;
      ASSERT_OK(SelectByLocation().SelectFeaturesFromLayer(
          points.get(), points.get(), false, 0, qiroSelectionResultNew, method, reference.get(), found.out(),
          nullptr, nullptr, nullptr, extent.get()));
      EXPECT_EQ(idsOf(found.get()), expected) << method;
    }
  }
}

// Seen from the pole, a circle of latitude bulges beyond the places at which its box was looked at.
TEST_F(Locations, FindWhatBulgesInAnotherSystem) {
  Shape bottom = Shape::point(0, 50);
  const auto towns =
      createLayer(L"towns", qiroGeometryPoint,
                  {Shape::point(-31.5, 50), Shape::point(28.5, 50), bottom, Shape::point(0, 60)}, 4326);
  // Changes the point in place. The towns already have their copy in degrees, and the camps get
  // the same place in polar coordinates, so this line has to stand between the two layers.
  transformed(bottom, *CoordinateSystem::fromCode(4326), *CoordinateSystem::fromCode(3995));
  const auto camps = createLayer(L"camps", qiroGeometryPoint, {bottom, Shape::point(4e7, -4e7)}, 3995);
  reference = spatialReferenceOf(3995);
  EXPECT_EQ(select(towns.get(), camps.get(), 2, 1), (std::vector<std::int32_t>{3}));
  EXPECT_EQ(select(towns.get(), camps.get(), 15, 1), (std::vector<std::int32_t>{3}));
}

// Compares the nearest polygon of each line with the least distance over all polygons. A limit of
// 0 means no limit here, unlike for the other methods.
TEST_F(Locations, FindTheNearest) {
  Shapes random(5);
  const auto first = random.make(qiroGeometryPolyline, 60), second = random.make(qiroGeometryPolygon, 25);
  const auto input = createLayer(L"input", qiroGeometryPolyline, first);
  const auto selecting = createLayer(L"selecting", qiroGeometryPolygon, second);
  for (const double limit : {0.0, 1.5}) {
    SelectByLocation::Pairs* pairs = nullptr;
    SelectByLocation::Distances* distances = nullptr;
    ASSERT_OK(SelectByLocation().SelectFeaturesFromLayer(input.get(), selecting.get(), false, limit,
                                                         qiroSelectionResultNew, 15, reference.get(), nullptr,
                                                         nullptr, &pairs, &distances, nullptr));
    const std::unique_ptr<SelectByLocation::Pairs> owner(pairs);
    const std::unique_ptr<SelectByLocation::Distances> distanceOwner(distances);
    std::vector<std::int32_t> ids;
    std::int32_t at = 0;
    for (std::int32_t i = 0; i < 60; ++i) {
      double least = std::numeric_limits<double>::infinity();
      for (const Shape& shape : second) {
        if (!shape.isEmpty() && !first[static_cast<std::size_t>(i)].isEmpty())
          least = std::min(least, distanceBetween(first[static_cast<std::size_t>(i)], shape));
      }
      // Empty lines keep an infinite distance and get no pair, so row 11 must be missing from the
      // list.
      if (std::isinf(least) || (limit > 0 && least > limit)) continue;
      ASSERT_LT(at, pairs->GetCount());
      // The right side is not compared, because on the grid several polygons can be equally near
      // and any of them would do.
      EXPECT_EQ(pairs->At(at)->left, i + 1);
      // Distances stand at the same places as their pairs, so one index serves both and moves on
      // only after both have been read.
      EXPECT_NEAR(*distances->At(at++), least, 1e-9);
      ids.push_back(i + 1);
    }
    EXPECT_EQ(pairs->GetCount(), at);
    EXPECT_EQ(select(input.get(), selecting.get(), 15, limit), ids);
  }
}

TEST_F(Locations, CountHeightsInSpace) {
  constexpr int intersect = 1, withinADistance = 3;
  Shapes random(9);
  std::map<qiroGeometryType, std::pair<std::vector<Shape>, ComPtr<ILayer>>> inputs, selectings;
  int height = 0;
  // Heights rise by a quarter of X from a base of 0 to 6 that changes with each shape, so a vertex
  // at X = 8 on base 3 has height 5. All vertices of a shape lie in one plane, which keeps
  // polygons flat though tilted.
  const auto slope = [&](std::vector<Shape> shapes) {
    for (Shape& shape : shapes) {
      shape.setAware(true, false, false);
      ++height;
      for (std::size_t i = 0; i < shape.size(); ++i) shape.z[i] = height % 7 + shape.xy[i].X / 4;
    }
    return shapes;
  };
  for (const qiroGeometryType type : kTypes) {
    const std::wstring number = std::to_wstring(type);
    const auto first = slope(random.make(type, 40)), second = slope(random.make(type, 40));
    inputs[type] = {first, createLayer((L"input" + number).c_str(), type, first)};
    selectings[type] = {second, createLayer((L"selecting" + number).c_str(), type, second)};
  }
  std::size_t selected = 0, flat = 0;
  for (const auto& [inputType, input] : inputs) {
    for (const auto& [selectingType, selecting] : selectings) {
      for (const auto& [method, distance] : {std::pair(intersect, 0.0), {withinADistance, 1.5}}) {
        std::vector<std::int32_t> expected;
        for (int i = 0; i < 40; ++i) {
          ShapeInSpace one(input.first[static_cast<std::size_t>(i)]);
          const auto isNear = [&](const Shape& each) {
            ShapeInSpace other(each);
            // The small allowance counts shapes as meeting when rounding leaves a tiny gap between
            // them.
            return one.distanceTo(other) <= distance + 0.002;
          };
          if (std::ranges::any_of(selecting.first, isNear)) expected.push_back(i + 1);
        }
        EXPECT_EQ(select(input.second.get(), selecting.second.get(), method, distance), expected)
            << inputType << " by " << selectingType;
        selected += expected.size();
        // The method one lower is the same without heights. It must find more in total, since
        // shapes that meet seen from above may lie apart in space; equal sums would mean that
        // heights were ignored.
        flat += select(input.second.get(), selecting.second.get(), method - 1, distance).size();
      }
    }
  }
  EXPECT_GT(selected, 200U);
  EXPECT_GT(flat, selected);
  select(inputs[qiroGeometryPoint].second.get(), selectings[qiroGeometryPolygon].second.get(), 3, -1);
  EXPECT_NE(pendingError().find("negative"), std::string::npos) << "surfaces cannot shrink";
}

TEST_F(Locations, TakeHeightsInTheUnitOfTheData) {
  const auto place = [](double x, double z) {
    Shape shape = Shape::point(x, 0);
    shape.hasZ = true, shape.z = {z};
    return shape;
  };
  const auto wells = createLayer(L"wells", qiroGeometryPoint, {place(0, 0), place(0, 8)});
  const auto taps = createLayer(L"taps", qiroGeometryPoint, {place(1, 10)});
  const auto roads = createLayer(L"roads", qiroGeometryPoint, {Shape::point(1, 0)});
  using Ids = std::vector<std::int32_t>;
  // The tap is 1 away and at height 10. From the well at 0 that makes 10.05, from the one at 8
  // only 2.24, so within 4 lies just the second.
  EXPECT_EQ(select(wells.get(), taps.get(), 3, 4), (Ids{2}));
  EXPECT_EQ(select(wells.get(), roads.get(), 3, 4), (Ids{1, 2})) << "roads are at no height";
  Shape wall(qiroGeometryPolygon);  // from above it is a line
  wall.hasZ = true;
  wall.beginPart();
  // The wall stands upright at Y = 3, from 0 to 9 along X and from 0 to 5 in height. The well at
  // height 0 is 3 away, the one at 8 is 4.24 away, being 3 above the top as well.
  for (const auto& [x, z] : {std::pair(0, 0), {9, 0}, {9, 5}, {0, 5}, {0, 0}}) wall.add({x * 1.0, 3}, z);
  const auto walls = createLayer(L"walls", qiroGeometryPolygon, {wall});
  EXPECT_EQ(select(wells.get(), walls.get(), 3, 3), (Ids{1}));
  EXPECT_EQ(select(walls.get(), wells.get(), 3, 3), (Ids{1}));
  reference = spatialReferenceOf(L"EPSG:32633+6360");  // heights in feet
  // The data name no unit for heights and take that of the reference. 10 feet are 3.05 metres,
  // which puts the first well 3.21 from the tap and so within 4.
  EXPECT_EQ(select(wells.get(), taps.get(), 3, 4), (Ids{1, 2}));

  // Data with heights in metres does not go with it.
  askSqlite(file(), "UPDATE gpkg_spatial_ref_sys SET organization = 'NONE', definition = 'EPSG:32633+5703'");
  // The wells are opened again from a copy made after the update, so that they are read with the
  // definition just written.
  const auto copy = folder.path() / "metres.gdb";
  std::filesystem::copy(folder.path() / "city.gdb", copy);
  ComPtr<IWorkspace> other;
  ComPtr<IFeatureClass> metres;
  ASSERT_OK(factory->OpenFromFile(copy.wstring().c_str(), 0, other.out()));
  ASSERT_OK(query<IFeatureWorkspace>(other)->OpenFeatureClass(L"wells", metres.out()));
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ASSERT_OK(layer->putref_FeatureClass(metres.get()));
  select(query<ILayer>(layer).get(), taps.get(), 3, 4);
  EXPECT_EQ(result, E_FAIL);
  EXPECT_NE(pendingError().find("Z units"), std::string::npos);
  EXPECT_EQ(select(query<ILayer>(layer).get(), taps.get(), 2, 4), (Ids{1, 2})) << "they only count in space";
}

// Vienna lies 55 km from Bratislava and 524 km from Berlin, on the ellipsoid.
TEST_F(Locations, MeasureOnTheEllipsoid) {
  const auto cities = createLayer(L"cities", qiroGeometryPoint,
                                  {Shape::point(17.107, 48.149), Shape::point(13.405, 52.52)}, 4326);
  const auto vienna = createLayer(L"vienna", qiroGeometryPoint, {Shape::point(16.373, 48.208)}, 4326);
  // Lengths in 3857 are stretched by about half at this latitude: 55 km would measure some 82 km
  // and miss the limit of 60 km. In degrees the limit would take in everything. Both must give the
  // same answer, so the measure cannot come from the reference.
  for (const std::int32_t code : {4326, 3857}) {
    reference = spatialReferenceOf(code);
    EXPECT_EQ(select(cities.get(), vienna.get(), 16, 60'000), (std::vector<std::int32_t>{1}));
    EXPECT_EQ(select(cities.get(), vienna.get(), 16, 530'000), (std::vector<std::int32_t>{1, 2}));
  }
  reference = unknownSpatialReference();
  EXPECT_EQ(select(cities.get(), vienna.get(), 16, 60'000), (std::vector<std::int32_t>{1})) << "as the data";
}

TEST_F(Locations, RefuseWhatCannotHoldAndLeaveNothingWhenCancelled) {
  const auto points = createLayer(L"points", qiroGeometryPoint, {Shape::point(0, 0)});
  const auto polygons = createLayer(L"polygons", qiroGeometryPolygon, {Shape::envelope({0, 0, 1, 1})});
  // Points have no inside that could hold a polygon, so this pair of types is refused whatever the
  // coordinates are.
  select(polygons.get(), points.get(), SelectByLocation::SelectionMethod(L"within"));
  EXPECT_EQ(result, E_FAIL);
  EXPECT_NE(pendingError().find("does not work with these geometry types"), std::string::npos);
  select(polygons.get(), points.get(), SelectByLocation::SelectionMethod(L"nearby"));
  EXPECT_EQ(result, E_FAIL) << "no relationship has that name";
  // An older error is left lying about on purpose. The next call has to report its own and not
  // pass this one on.
  reportError(E_FAIL, L"Somebody else has failed.");
  // A negative distance shrinks the selecting shapes, which points do not allow.
  select(polygons.get(), points.get(), 0, -1);
  const std::string words = pendingError();
  EXPECT_NE(words.find("needs polygons"), std::string::npos);
  EXPECT_EQ(words.find("Somebody else"), std::string::npos) << "not in this call";

  const auto cancel = create<ITrackCancel>(CLSID_TrackCancel);
  // Cancelled before the search starts, so the outcome does not depend on how fast it runs. The
  // point lies on a corner of the polygon and would have been found.
  cancel->Cancel();
  ComPtr<ISelectionSet> found;
  EXPECT_EQ(SelectByLocation().SelectFeaturesFromLayer(points.get(), polygons.get(), false, 0,
                                                       qiroSelectionResultNew, 0, reference.get(),
                                                       found.out(), cancel.get(), nullptr),
            E_ABORT);
  EXPECT_FALSE(found);
  // Without a reference there is no system to compare in, and the call fails instead of choosing
  // one.
  EXPECT_EQ(SelectByLocation().SelectFeaturesFromLayer(points.get(), polygons.get(), false, 0,
                                                       qiroSelectionResultNew, 0, nullptr, found.out(),
                                                       nullptr, nullptr),
            E_FAIL);
}

TEST_F(Locations, ShowHowFarTheyAre) {
  // All 100 points lie on a corner of the square and are selected, and the range of the last stage
  // has to match that number.
  const auto points = createLayer(L"points", qiroGeometryPoint, std::vector<Shape>(100, Shape::point(0, 0)));
  const auto polygons = createLayer(L"polygons", qiroGeometryPolygon, {Shape::envelope({0, 0, 1, 1})});
  const auto tracker = create<ITrackCancel>(CLSID_TrackCancel);
  const auto bar = create<IStepProgressor>(CLSID_TrackCancel);
  tracker->putref_Progressor(bar.get());
  ComPtr<ISelectionSet> found;
  ASSERT_OK(SelectByLocation().SelectFeaturesFromLayer(points.get(), polygons.get(), false, 0,
                                                       qiroSelectionResultNew, 0, reference.get(),
                                                       found.out(), tracker.get(), nullptr));
  BString message;
  std::int32_t range = 0;
  ComPtr<IProgressor> after;
  bar->get_Message(message.out()), bar->get_MaxRange(&range), tracker->get_Progressor(after.out());
  EXPECT_EQ(message.view().substr(0, 15), L"Final selection");
  EXPECT_EQ(range, 100);
  EXPECT_EQ(after.get(), bar.get()) << "it is lent, and given back";
}

TEST(LocationMethods, AreKnownByName) {
  // Names are taken in small letters and in capitals.
  EXPECT_EQ(SelectByLocation::SelectionMethod(L"within_a_distance_3d"), 3);
  EXPECT_EQ(SelectByLocation::SelectionMethod(L"CLOSEST_OLD_DBG"), 15);
  // An unknown name gives -1, which is no method.
  EXPECT_EQ(SelectByLocation::SelectionMethod(L""), -1);
  // The answer is a number and not just yes or no, though other tests here use it as a truth
  // value.
  EXPECT_EQ(SelectByLocation::EnableSearchDistance(16), 2);
  EXPECT_EQ(SelectByLocation::EnableSearchDistance(18), 0);
}

// Lots that share their corners, and the same once more as another coordinate system computed them.
TEST_F(Locations, TakeNearlyTheSamePlacesForTheSame) {
  std::vector<Shape> lots, again;
  const auto here = CoordinateSystem::fromCode(32633), there = CoordinateSystem::fromCode(3035);
  // A corner depends on its two numbers alone, so neighbouring lots get exactly the same
  // coordinates. Shifts of at most 9 and 7 on a grid of 40 by 30 keep the lots from folding over.
  const auto corner = [](int x, int y) {
    return WKSPoint{4e5 + 40 * x + 9 * std::sin(x * 7.0 + y), 5.3e6 + 30 * y + 7 * std::cos(x + y * 5.0)};
  };
  for (int x = 0; x < 20; ++x) {
    for (int y = 0; y < 20; ++y) {
      Shape lot(qiroGeometryPolygon);
      lot.beginPart();
      for (const WKSPoint at :
           {corner(x, y), corner(x, y + 1), corner(x + 1, y + 1), corner(x + 1, y), corner(x, y)})
        lot.add(at);
      lots.push_back(lot);
      // The lot is changed in place, after the original has been stored.
      transformed(lot, *here, *there);
      again.push_back(lot);
    }
  }
  const auto input = createLayer(L"lots", qiroGeometryPolygon, lots);
  const auto selecting = createLayer(L"again", qiroGeometryPolygon, again, 3035);
  for (const int method : {0, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13}) {
    const std::vector<std::int32_t> found = select(input.get(), selecting.get(), method);
    // Coordinates that went through the other system differ slightly from the originals. The
    // search must still find what it finds when the lots are compared with themselves.
    EXPECT_EQ(found, select(input.get(), input.get(), method)) << method;
    // Every lot has its equal on the other side, so all 400 are found. Lying completely inside
    // forbids a shared boundary, which an equal lot has, so methods 5 and 8 find none.
    EXPECT_EQ(found.size(), method == 5 || method == 8 ? 0u : 400u) << method;
  }
  // Row 190 is the lot at x = 9, y = 9, away from the rim, with neighbours on all sides. One lot
  // equals it, nine meet or touch it (itself and eight around it), and five share a side: itself
  // and four.
  setSelection(selecting.get(), {190});
  EXPECT_EQ(select(input.get(), selecting.get(), 10, 0, qiroSelectionResultNew, true).size(), 1u);
  EXPECT_EQ(select(input.get(), selecting.get(), 0, 0, qiroSelectionResultNew, true).size(), 9u);
  EXPECT_EQ(select(input.get(), selecting.get(), 11, 0, qiroSelectionResultNew, true).size(), 9u);
  EXPECT_EQ(select(input.get(), selecting.get(), 12, 0, qiroSelectionResultNew, true).size(), 5u);
}

// Drawn in one go, a star crosses itself. It is like itself all the same, and in itself.
TEST_F(Locations, TakePolygonsThatCrossThemselves) {
  std::vector<Shape> stars;
  for (int star = 0; star < 5; ++star) {
    Shape shape(qiroGeometryPolygon);
    shape.beginPart();
    for (int i = 0; i <= 5; ++i) {
      // Steps of 144 degrees join every second corner, which makes the sides cross. The remainder
      // brings the last vertex back to exactly the first, without the rounding of a full turn.
      const double turn = 0.8 * std::numbers::pi * (i % 5);
      shape.add({4e5 + 70 * star + 50 * std::cos(turn), 5.3e6 + 50 * std::sin(turn)});
    }
    stars.push_back(shape);
  }
  const auto input = createLayer(L"stars", qiroGeometryPolygon, stars);
  // Methods 5 and 8 are left out, because a shape shares its boundary with itself and does not lie
  // completely inside.
  for (const int method : {0, 4, 6, 7, 9, 10})
    EXPECT_EQ(select(input.get(), input.get(), method).size(), 5U) << method;
}

// A ring without area, coordinates that are no numbers, a country that the common system cannot show.
TEST_F(Locations, LeaveOutWhatCannotBeCompared) {
  const auto square = [](double x, double y, double size) {
    return Shape::envelope({x, y, x + size, y + size});
  };
  // The copy for `broken` is taken before `thin` gets its second part, so it is a plain square
  // until one of its coordinates is spoilt.
  Shape thin = square(4e5, 5.3e6, 100), broken = thin, around = square(-70, -10, 40);
  thin.beginPart();
  for (int i = 0; i < 3; ++i) thin.add({4e5 + 300, 5.3e6});
  broken.xy[2].X = kNoValue;
  const auto input = createLayer(L"input", qiroGeometryPolygon, {thin, broken, square(4e5, 5.3e6, 10)});
  // Row 2 is left out without failing the search. Row 1 still counts by its good ring, and the
  // small square lies within that.
  EXPECT_EQ(select(input.get(), input.get(), 0), (std::vector<std::int32_t>{1, 3}));
  EXPECT_OK(result);

  const auto countries = createLayer(L"countries", qiroGeometryPolygon, {around, square(10, 45, 9)}, 4326);
  constexpr double far = std::numeric_limits<double>::infinity();
  const auto towns =
      createLayer(L"towns", qiroGeometryPoint, {Shape::point(4e5, 5.3e6), Shape::point(far, far)});
  // The first town lies in the second country, which must be found although its neighbour cannot
  // be shown. The town at infinity is just not selected.
  EXPECT_EQ(select(towns.get(), countries.get(), 0), (std::vector<std::int32_t>{1}));
  reference = spatialReferenceOf(32760);
  const auto near = createLayer(L"near", qiroGeometryPoint, {Shape::point(5e5, 8e6)}, 32760);
  // Both countries are far from this zone. What is nearest is not asked, only that the search ends
  // without an error.
  select(near.get(), countries.get(), 15);
  EXPECT_OK(result);
}

// Of many features those around a few are read alone, whether their system is known or not.
TEST_F(Locations, FindTheNearestOfMany) {
  std::vector<Shape> many, few;
  std::mt19937 random(11);
  std::uniform_real_distribution<double> any(0, 1e5);
  for (int i = 0; i < 12000; ++i) many.push_back(Shape::point(4e5 + any(random), 5.3e6 + any(random)));
  for (int i = 0; i < 5; ++i) few.push_back(Shape::point(4e5 + any(random), 5.3e6 + any(random)));
  const auto input = createLayer(L"few", qiroGeometryPoint, few);
  const auto known = createLayer(L"many", qiroGeometryPoint, many),
             loose = createLayer(L"loose", qiroGeometryPoint, many, 0);
  // Both nearest methods run on a layer with a known system and on one with code 0. All four have
  // to name the neighbour that a walk through all 12000 points finds.
  for (const auto& [method, selecting] : {std::pair(15, known), {17, known}, {15, loose}, {17, loose}}) {
    SelectByLocation::Pairs* pairs = nullptr;
    ASSERT_OK(SelectByLocation().SelectFeaturesFromLayer(input.get(), selecting.get(), false, 0,
                                                         qiroSelectionResultNew, method, reference.get(),
                                                         nullptr, nullptr, &pairs));
    ASSERT_EQ(pairs->GetCount(), 5);
    for (int i = 0; i < 5; ++i) {
      const qiroRelationPair pair = *pairs->At(i);
      // Ids start at 1 and places in the vectors at 0, hence the 1 taken off here and added again
      // below.
      const WKSPoint from = few[static_cast<std::size_t>(pair.left - 1)].xy[0];
      const auto nearest = std::min_element(many.begin(), many.end(), [&](const Shape& a, const Shape& b) {
        return a.xy[0].Distance(from) < b.xy[0].Distance(from);
      });
      EXPECT_EQ(pair.right, nearest - many.begin() + 1);
    }
    delete pairs;
  }
}

// A hit for each is enough: the others that meet it are not looked at.
TEST_F(Locations, AreFoundAmongManyInOnePlace) {
  std::vector<Shape> points, squares;
  for (int i = 0; i < 2000; ++i) {
    points.push_back(Shape::point(4e5 + i % 100, 5.3e6 + i / 100));
    // Every square holds the whole field of points, 99 by 19, and overlaps every other square, so
    // each search has 4 million pairs that fit.
    squares.push_back(Shape::envelope({4e5 - i % 7, 5.3e6 - i % 5, 4e5 + 200, 5.3e6 + 200 + i % 3}));
  }
  const auto many = createLayer(L"points", qiroGeometryPoint, points);
  const auto covering = createLayer(L"squares", qiroGeometryPolygon, squares);
  EXPECT_EQ(select(many.get(), many.get(), 2, 5000).size(), 2000u);
  EXPECT_EQ(select(covering.get(), covering.get(), 0).size(), 2000u);
  EXPECT_EQ(select(many.get(), covering.get(), 7).size(), 2000u);
}

TEST_F(Locations, SelectNothingByLayersWithoutFeatures) {
  const auto points = createLayer(L"points", qiroGeometryPoint, {Shape::point(4e5, 5.3e6)});
  // Creating a layer takes at least one shape, so this one has a single row with an empty shape.
  // Its type is left open as well.
  const auto none = createLayer(L"none", qiroGeometryAny, {Shape(qiroGeometryPoint)});
  // An empty list, and not {-1}, shows that the search succeeded and found nothing.
  EXPECT_EQ(select(points.get(), none.get(), 7), std::vector<std::int32_t>());
  EXPECT_OK(result);
  EXPECT_EQ(select(none.get(), points.get(), 15), std::vector<std::int32_t>());
  EXPECT_OK(result);
}

TEST_F(Locations, HaveNoDistancesThatNobodyAskedFor) {
  const auto points = createLayer(L"points", qiroGeometryPoint, {Shape::point(4e5, 5.3e6)});
  for (const int method : {0, 15}) {
    SelectByLocation::Pairs* pairs = nullptr;
    SelectByLocation::Distances* distances = nullptr;
    EXPECT_OK(SelectByLocation().SelectFeaturesFromLayer(points.get(), points.get(), false, 0,
                                                         qiroSelectionResultNew, method, reference.get(),
                                                         nullptr, nullptr, &pairs, &distances, nullptr));
    // Only the nearest method fills in distances. For method 0 the pointer stays null, which
    // delete accepts.
    EXPECT_EQ(distances != nullptr, method == 15);
    delete pairs;
    delete distances;
  }
}

}  // namespace
}  // namespace qiro::test
