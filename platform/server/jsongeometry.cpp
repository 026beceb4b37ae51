/*
 * Converts geometries and spatial references between objects and JSON. Writing goes from a Shape
 * through nested arrays of places, one level for each list of places, parts or polygons; reading
 * walks the same nesting down again with ShapeReader and then sorts rings with partLooseRings.
 * Numbers that are not finite travel as null and come back as kNoValue. GeometryConverter adds
 * envelopes and the spatial reference around writeShape and readShape, which also serve shapes
 * alone. Errors are thrown as Failure below and turned into results at the converter's methods.
 */
#include "platform/server/jsongeometry.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geometry/spatialreference.h"
#include "platform/json/jsonobjects.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

using json::JsonArray;
using json::Value;

struct Kind {
  const wchar_t* name;
  qiroGeometryType type;
  int depth;  // of arrays around a place
};
// A Point is [x, y] and has depth 0; a Polygon is a list of rings, each a list of places, and has
// depth 2. Two names may lead to one type: whether a polyline came as LineString or
// MultiLineString is forgotten on reading, and `add` chooses anew by the number of parts.
constexpr Kind kKinds[] = {
    {L"Point", qiroGeometryPoint, 0},         {L"MultiPoint", qiroGeometryMultipoint, 1},
    {L"LineString", qiroGeometryPolyline, 1}, {L"MultiLineString", qiroGeometryPolyline, 2},
    {L"Polygon", qiroGeometryPolygon, 2},     {L"MultiPolygon", qiroGeometryPolygon, 3},
};

Value numberOf(double value) { return std::isfinite(value) ? Value(value) : Value(nullptr); }

// The order x, y, z, m is what readPlace counts on. With an m but no z the array has three
// numbers, just as with a z alone, and only "hasM" tells them apart.
ComPtr<JsonArray> positionOf(const Shape& shape, std::size_t i) {
  const auto place = make<JsonArray>();
  place->elements().push_back(numberOf(shape.xy[i].X));
  place->elements().push_back(numberOf(shape.xy[i].Y));
  if (shape.hasZ) place->elements().push_back(numberOf(shape.z[i]));
  if (shape.hasM) place->elements().push_back(numberOf(shape.m[i]));
  return place;
}

// Takes the places from `from` up to but without `to`. `to` must not be below `from`, as their
// unsigned difference is reserved.
ComPtr<JsonArray> positionsOf(const Shape& shape, std::size_t from, std::size_t to) {
  const auto places = make<JsonArray>();
  places->elements().reserve(to - from);
  for (std::size_t i = from; i < to; ++i) places->elements().emplace_back(positionOf(shape, i));
  return places;
}

// Every exterior ring with its holes.
ComPtr<JsonArray> polygonsOf(const Shape& shape) {
  const auto polygons = make<JsonArray>();
  for (std::size_t part = 0; part < shape.parts.size(); ++part) {
    // An exterior ring opens a new polygon, a hole joins the last one. Exterior, hole, hole,
    // exterior gives two polygons of three rings and one. A hole that comes first opens a polygon
    // too, since back() needs an element.
    if (!shape.parts[part].hole || polygons->elements().empty())
      polygons->elements().emplace_back(make<JsonArray>());
    const auto& polygon = std::get<ComPtr<JsonArray>>(polygons->elements().back());
    polygon->elements().emplace_back(positionsOf(shape, shape.parts[part].start, shape.partEnd(part)));
  }
  return polygons;
}
ComPtr<JsonArray> linesOf(const Shape& shape) {
  const auto lines = make<JsonArray>();
  for (std::size_t part = 0; part < shape.parts.size(); ++part)
    lines->elements().emplace_back(positionsOf(shape, shape.parts[part].start, shape.partEnd(part)));
  return lines;
}

// What holds a single part is written as such.
void add(IJSONObject& json, const wchar_t* one, const wchar_t* many, const ComPtr<JsonArray>& parts) {
  // For polygons this counts exterior rings, so one ring with two holes is still a "Polygon".
  // Without any part the name is the one for many, with an empty array.
  const bool isOne = parts->elements().size() == 1;
  check(json.AddText(L"type", isOne ? one : many));
  check(json.AddArray(L"coordinates",
                      isOne ? std::get<ComPtr<JsonArray>>(parts->elements().front()).get() : parts.get()));
}

[[noreturn]] void refuse() { throw Failure{E_INVALIDARG, L"The JSON is no geometry."}; }

// Whole numbers and reals are held as different alternatives and both are taken. A null becomes
// kNoValue, the counterpart of numberOf; text, booleans, arrays and objects are refused.
double numberIn(const Value& value) {
  if (const auto* const real = std::get_if<double>(&value)) return *real;
  if (const auto* const whole = std::get_if<std::int64_t>(&value)) return static_cast<double>(*whole);
  if (!std::holds_alternative<std::nullptr_t>(value)) refuse();
  return kNoValue;
}
// The reference points into the array that `value` holds, so `value` has to outlive its use.
const std::vector<Value>& elementsOf(const Value& value) {
  const auto* const array = std::get_if<ComPtr<JsonArray>>(&value);
  if (!array) refuse();
  return (*array)->elements();
}

// Collects the places of one geometry into a single Shape while it descends through the arrays.
// Good for one read, which moves the shape out.
class ShapeReader {
 public:
  ShapeReader(const Kind& kind, bool hasM) : shape_(kind.type), hasM_(hasM) {}

  Shape read(const Value& coordinates, int depth) {
    readParts(coordinates, depth, false);
    // Called for every kind: shapes without holes come back from it unchanged.
    partLooseRings(shape_);
    return std::move(shape_);
  }

 private:
  // Of the rings of one polygon all but the first are holes.
  void readParts(const Value& value, int depth, bool isFurther) {
    if (depth == 0) return readPlace(value);
    // At depth 1 the value is a list of places, which is one part for shapes that have parts.
    // `isFurther` counts only here and starts anew in each polygon: in [[a, b], [c]] of a
    // MultiPolygon, b is a hole while a and c are exterior rings. Further lines are no holes, as
    // they are no rings.
    if (depth == 1 && shape_.hasParts()) shape_.beginPart(isFurther && shape_.isRing());
    bool isFurtherInner = false;
    // The exchange hands false to the first element and true to those after it.
    for (const Value& inner : elementsOf(value))
      readParts(inner, depth - 1, std::exchange(isFurtherInner, true));
  }
  void readPlace(const Value& value) {
    const std::vector<Value>& numbers = elementsOf(value);
    // An empty point is written by writeShape as [], so this has to be accepted before the count
    // is checked.
    if (numbers.empty() && shape_.type == qiroGeometryPoint) return;
    if (numbers.size() < 2 || numbers.size() > 4) refuse();
    // Three numbers mean x, y, z without "hasM" and x, y, m with it; with "hasM" a z takes four.
    const bool hasZ = numbers.size() > (hasM_ ? 3u : 2u);
    // The first place decides for the whole shape whether it has z and m. This comes before the
    // return for an empty point, so that one keeps its z and m as well.
    if (shape_.isEmpty()) shape_.setAware(hasZ, hasM_, false);
    if (shape_.type == qiroGeometryPoint && std::isnan(numberIn(numbers[0]))) return;  // an empty one
    shape_.add({numberIn(numbers[0]), numberIn(numbers[1])}, hasZ ? numberIn(numbers[2]) : kNoValue,
               hasM_ ? numberIn(numbers.back()) : kNoValue);
  }

  Shape shape_;
  const bool hasM_;
};

// JSON has no endless numbers: a box with such a side would come back as an empty one.
double finite(double side) {
  // An infinite side is written as the farthest finite double, about 1.8e308, with its sign kept.
  constexpr double farthest = std::numeric_limits<double>::max();
  return std::clamp(side, -farthest, farthest);
}
void writeEnvelope(const WKSEnvelope& box, IJSONObject& json) {
  check(json.AddDouble(L"xmin", finite(box.XMin)));
  check(json.AddDouble(L"ymin", finite(box.YMin)));
  check(json.AddDouble(L"xmax", finite(box.XMax)));
  check(json.AddDouble(L"ymax", finite(box.YMax)));
}

// All four sides must be there, even when an earlier one has shown the box to be empty. A single
// side without a number makes the whole envelope empty: PutCoords is left out and it stays as
// created.
ComPtr<IGeometry> readEnvelope(IJSONObject& json) {
  const auto envelope = create<IEnvelope>(CLSID_Envelope);
  double values[4];
  constexpr const wchar_t* names[] = {L"xmin", L"ymin", L"xmax", L"ymax"};
  bool isEmpty = false;
  for (int i = 0; i < 4; ++i) {
    VARIANT_BOOL found = VARIANT_FALSE;
    // A failing call is answered with refuse, too, so a side of a wrong kind gives the same words
    // as a missing one.
    if (FAILED(json.GetDouble(names[i], &values[i], &found)) || !found) refuse();
    isEmpty = isEmpty || std::isnan(values[i]);
  }
  if (!isEmpty) check(envelope->PutCoords(values[0], values[1], values[2], values[3]));
  return query<IGeometry>(envelope);
}

// Services count on from codes of the register with some of their own, which may have got one there since.
ComPtr<ISpatialReference> referenceNumbered(std::int32_t code, std::int32_t latest) {
  // The code itself comes first, then the latest one, then the name with ESRI. For 102100 with a
  // latest of 3857, the 3857 is tried only if 102100 gives nothing. `latest` is 0 when the JSON
  // has none.
  auto reference = spatialReferenceOf(code);
  if (!reference && latest > 0) reference = spatialReferenceOf(latest);
  return reference ? reference
                   : spatialReferenceOf(L"ESRI:" + std::to_wstring(code));  // PROJ's name for them
}

ComPtr<ISpatialReference> readReference(IJSONObject& json) {
  std::int32_t code = 0, latest = 0;
  VARIANT_BOOL found = VARIANT_FALSE;
  check(json.GetLong(L"latestWkid", &latest, nullptr));
  check(json.GetLong(L"wkid", &code, &found));
  // 0 stands for one that nobody has named.
  if (found && code == 0 && !hasMember(&json, L"wkt")) return unknownSpatialReference();
  // A positive "wkid" wins over a "wkt" beside it. The text is read when there is no "wkid" or
  // none above 0; a "latestWkid" alone is not used.
  auto reference =
      found && code > 0 ? referenceNumbered(code, latest) : spatialReferenceOf(textIn(&json, L"wkt"));
  if (!reference) throw Failure{E_INVALIDARG, L"The JSON is no spatial reference that is known."};
  return reference;
}

// Prefers the short code and falls back on the text. A reference with neither is written as "wkid"
// 0, which readReference turns into the unknown reference again.
void writeReference(ISpatialReference& reference, IJSONObject& json) {
  std::int32_t code = 0;
  BString text;
  check(reference.get_FactoryCode(&code));
  if (code > 0) return check(json.AddLong(L"wkid", code));
  check(reference.ExportToText(text.out()));
  check(text.IsEmpty() ? json.AddLong(L"wkid", 0) : json.AddText(L"wkt", text));
}

// Keeps no state between calls. Null arguments are answered before `answer` is entered, and what
// the helpers throw inside it becomes the result.
class GeometryConverter final : public Object<IJSONGeometryConverter> {
 public:
  HRESULT WriteGeometry(IGeometry* geometry, VARIANT_BOOL asEnvelope, IJSONObject* json) override {
    if (!geometry || !json) return E_POINTER;
    return answer([&] {
      qiroGeometryType type = qiroGeometryNull;
      ComPtr<IEnvelope> envelope;
      ComPtr<ISpatialReference> reference;
      check(geometry->get_GeometryType(&type));
      // An envelope has no form in writeShape, so it takes this way even when nobody asked for
      // one.
      if (asEnvelope || type == qiroGeometryEnvelope) {
        WKSEnvelope box;
        check(geometry->get_Envelope(envelope.out()));
        check(envelope->QueryWKSCoords(&box));
        writeEnvelope(box, *json);
      } else {
        // Kinds that have no Shape behind them give null here and are refused.
        const Shape* const shape = shapeOf(geometry);
        if (!shape) throw Failure{E_INVALIDARG, L"JSON has no form for geometries of this kind."};
        writeShape(*shape, *json);
      }
      check(geometry->get_SpatialReference(reference.out()));
      // A geometry without a reference gets no "spatialReference" member, and ReadGeometry then
      // sets none. Members added before a failure stay in the object.
      if (!reference) return;
      const auto its = create<IJSONObject>(CLSID_JSONObject);
      writeReference(*reference, *its);
      check(json->AddObject(L"spatialReference", its.get()));
    });
  }
  HRESULT ReadGeometry(IJSONObject* json, IGeometry** geometry) override {
    if (!json || !geometry) return E_POINTER;
    *geometry = nullptr;
    return answer([&] {
      // "xmin" alone decides for an envelope, whatever "type" says.
      const auto read = hasMember(json, L"xmin") ? readEnvelope(*json) : makeGeometry(readShape(*json));
      // Set before the geometry is handed out: a reference that cannot be read fails the whole
      // call and `*geometry` stays null.
      if (const auto reference = objectIn(json, L"spatialReference"))
        check(read->putref_SpatialReference(readReference(*reference).get()));
      return read.copyTo(geometry);
    });
  }
  HRESULT WriteSpatialReference(ISpatialReference* reference, IJSONObject* json) override {
    if (!reference || !json) return E_POINTER;
    return answer([&] { writeReference(*reference, *json); });
  }
  HRESULT ReadSpatialReference(IJSONObject* json, ISpatialReference** reference) override {
    if (!json || !reference) return E_POINTER;
    *reference = nullptr;
    return answer([&] { return readReference(*json).copyTo(reference); });
  }
};
const ClassRegistration registration =
    registerClass<GeometryConverter>(CLSID_JSONGeometryConverter, L"qiro.JSONGeometryConverter");

}  // namespace

// Writes "type" and "coordinates", and "hasM" only where it is true, since readShape takes its
// absence for false.
void writeShape(const Shape& shape, IJSONObject& json) {
  switch (shape.type) {
    case qiroGeometryPoint:
      check(json.AddText(L"type", L"Point"));
      check(
          json.AddArray(L"coordinates", (shape.isEmpty() ? make<JsonArray>() : positionOf(shape, 0)).get()));
      break;
    case qiroGeometryMultipoint:
      check(json.AddText(L"type", L"MultiPoint"));
      // A multipoint of one place keeps its name: as a "Point" it would be read back as another
      // type.
      check(json.AddArray(L"coordinates", positionsOf(shape, 0, shape.size()).get()));
      break;
    case qiroGeometryPolyline:
      add(json, L"LineString", L"MultiLineString", linesOf(shape));
      break;
    case qiroGeometryPolygon:
      add(json, L"Polygon", L"MultiPolygon", polygonsOf(shape));
      break;
    default:
      throw Failure{E_INVALIDARG, L"JSON has no form for geometries of this kind."};
  }
  if (shape.hasM) check(json.AddBoolean(L"hasM", VARIANT_TRUE));
}

// Splits the parts into groups of one ring and the holes that follow it, has arrangeRings sort
// each group for itself, and joins the groups again. Exterior, hole, exterior, hole makes two
// groups, so a hole is compared only with the rings of its own group. The polygon is replaced at
// the very end.
void partLooseRings(Shape& polygon) {
  if (std::ranges::none_of(polygon.parts, &Shape::Part::hole)) return;
  Shape parted(polygon.type);
  parted.setAware(polygon.hasZ, polygon.hasM, polygon.hasIds);
  for (std::size_t part = 0; part < polygon.parts.size();) {
    Shape one(polygon.type);
    one.setAware(polygon.hasZ, polygon.hasM, polygon.hasIds);
    // The first ring of a group is taken whatever it is, so the loop moves on even if the polygon
    // begins with a hole.
    do {
      one.beginPart(polygon.parts[part].hole);
      one.append(polygon, polygon.parts[part].start, polygon.partEnd(part));
    } while (++part < polygon.parts.size() && polygon.parts[part].hole);
    arrangeRings(one);
    parted.append(one);
  }
  polygon = std::move(parted);
}

Shape readShape(IJSONObject& json) {
  const std::wstring type = textIn(&json, L"type");
  const auto coordinates = arrayIn(&json, L"coordinates");
  for (const Kind& kind : kKinds) {
    // An unknown type and missing coordinates both run through the table to the refusal behind it.
    if (type != kind.name || !coordinates) continue;
    return ShapeReader(kind, isTrueIn(&json, L"hasM"))
        .read(ComPtr<JsonArray>(dynamic_cast<JsonArray*>(coordinates.get())), kind.depth);
  }
  refuse();
}

}  // namespace qiro
