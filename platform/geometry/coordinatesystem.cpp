/*
 * Turns codes, names and definition texts into shared CoordinateSystem objects by way of PROJ, and
 * carries points, boxes and heights from one system to another. A text goes through read() to a
 * PROJ object, loses its heights and datum shift, which are kept aside, and is described field by
 * field; the result stays in a cache under the text. Ways between two systems are built from the
 * texts those objects keep, and are remembered for the pair. PROJ objects belong to the context of
 * the thread that made them, while the finished systems hold plain data and are shared by threads.
 * Distances and areas use the ellipsoid of the system through the geodesic library.
 */
#include "platform/geometry/coordinatesystem.h"

#include <geodesic.h>
#include <proj.h>
#include <proj_experimental.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <map>
#include <mutex>
#include <numbers>

#include "platform/com/answer.h"
#include "platform/com/losses.h"
#include "platform/geometry/projfiles.h"
#include "platform/geometry/projobjects.h"
#include "platform/geometry/systempairs.h"
#include "platform/os/files.h"

namespace qiro {

// A PROJ context must not be used by two threads at once, so every thread gets its own at its
// first call and destroys it when it ends.
PJ_CONTEXT* projContext() {
  struct Context {
    PJ_CONTEXT* handle = proj_context_create();
    Context() {
      // Failures show as null results or as coordinates that are not finite, and the callers here
      // test for those.
      proj_log_level(handle, PJ_LOG_NONE);
      // Without the network PROJ uses only grids that are installed; isWayWithHeightsRough() finds
      // out when one is missing.
      proj_context_set_enable_network(handle, 0);
      keepToFilesOfProj(handle);
    }
    ~Context() { proj_context_destroy(handle); }
  };
  thread_local const Context instance;
  return instance.handle;
}

void DestroyProj::operator()(PJ* object) const { proj_destroy(object); }
void DestroyProj::operator()(PJ_OBJ_LIST* list) const { proj_list_destroy(list); }

namespace {

PJ_CONTEXT* context() { return projContext(); }
using Object = ProjObject;

// PROJ gives null for a name or code that an object lacks, and a std::string must not be made from
// null.
std::string textOf(const char* text) { return text ? text : ""; }

// Text that does not begin with a number gives 0 as well, which counts as "no code" throughout.
std::int32_t numberOf(const char* text) { return text ? std::atoi(text) : 0; }

// Empty when the dialect cannot express the system; olderTextOf() relies on that to try the next
// one. The text stays on one line because codeAtEnd() looks for its last two characters and other
// code compares whole texts.
std::string wktOf(const PJ* system, PJ_WKT_TYPE dialect) {
  const char* const options[] = {"MULTILINE=NO", nullptr};
  return textOf(proj_as_wkt(context(), system, dialect, options));
}

// One cache for all ways to name a system.
std::shared_ptr<const CoordinateSystem> cached(
    const std::string& key, std::shared_ptr<const CoordinateSystem> (*make)(const std::string&)) {
  static std::mutex mutex;
  // Never deleted, so that it is still there for whatever runs while the process ends.
  static auto* const systems = new std::map<std::string, std::shared_ptr<const CoordinateSystem>>;
  {
    const std::lock_guard lock(mutex);
    // The remembered value may be null: a text that was not understood is not tried again while it
    // stays in the cache.
    if (const auto found = systems->find(key); found != systems->end()) return found->second;
  }
  // The lock is released before this call because `make` may come back here, as fromText() does
  // through fromCode(); holding the mutex would then block the thread for ever.
  auto system = make(key);
  const std::lock_guard lock(mutex);
  // Texts come from data: the cache must not grow with them for ever.
  if (systems->size() > 1000) systems->clear();
  // If another thread has put in the same key meanwhile, emplace keeps that entry and this returns
  // it, so both get one object with one number.
  return systems->emplace(key, std::move(system)).first->second;
}

// Owns the PROJ operation from one system to another. When either text cannot be read or no way is
// found, get() gives null; there is no exception.
class Transformation {
 public:
  Transformation(const std::string& from, const std::string& to) {
    const Object source(proj_create(context(), from.c_str()));
    const Object target(proj_create(context(), to.c_str()));
    if (!source || !target) return;
    // chosenWay() goes first; PROJ's own choice is taken only where it gives nothing.
    Object way = chosenWay(source.get(), target.get());
    if (!way)
      way.reset(proj_create_crs_to_crs_from_pj(context(), source.get(), target.get(), nullptr, nullptr));
    // Longitude and easting first, whatever the register says.
    if (way) way_.reset(proj_normalize_for_visualization(context(), way.get()));
  }
  PJ* get() const { return way_.get(); }

 private:
  Object way_;
};

// PROJ loses its way from some systems whose texts have the axes in another order than its register, as those of
// shapefiles do.
std::string nameInRegister(const CoordinateSystem& system) {
  // For example "EPSG:3035" for a system with that code, and its full text for one without.
  return system.code() ? system.authority() + ":" + std::to_string(system.code()) : system.wkt2();
}

// The way for x and y alone. The result stays owned by what is remembered, so callers must not
// destroy it, and it may be null.
PJ* wayBetween(const CoordinateSystem& from, const CoordinateSystem& to) {
  // Objects local to a thread are destroyed in the reverse order of their making, so the context
  // has to be made first to go last.
  context();  // lives longer than what is made in it
  return rememberedFor<std::unique_ptr<Transformation>>(
             from, to,
             [&] {
               auto way = std::make_unique<Transformation>(from.wkt2(), to.wkt2());
               // The texts come first, as they may hold a datum shift that a code does not. Only
               // when they lead nowhere are the names in the register tried, and that attempt may
               // hold null too.
               return way->get() ? std::move(way)
                                 : std::make_unique<Transformation>(nameInRegister(from), nameInRegister(to));
             })
      ->get();
}
// Built from whole(), so that the height systems take part; wayBetween() uses wkt2(), which leaves
// them out.
PJ* wayWithHeights(const CoordinateSystem& from, const CoordinateSystem& to) {
  context();
  return rememberedFor<std::unique_ptr<Transformation>>(
             from, to, [&] { return std::make_unique<Transformation>(from.whole(), to.whole()); })
      ->get();
}
// Where the exact way needs a grid that is not there, or nobody knows one, PROJ takes heights for the same.
bool isWayWithHeightsRough(const CoordinateSystem& from, const CoordinateSystem& to) {
  return rememberedFor<bool>(from, to, [&] {
    const Object source(proj_create(context(), from.whole().c_str()));
    const Object target(proj_create(context(), to.whole().c_str()));
    const char* const exactly[] = {"ALLOW_BALLPARK=NO", nullptr};
    // With ballpark ways forbidden PROJ gives null if nothing better exists, so null means that
    // the heights are rough.
    return !Object(proj_create_crs_to_crs_from_pj(context(), source.get(), target.get(), nullptr, exactly));
  });
}

// The axes are not numbers when the system has no ellipsoid, and that ends here with a Failure
// rather than with distances that are no numbers.
geod_geodesic ellipsoidOf(const CoordinateSystem& system) {
  const double a = system.semiMajorAxis(), b = system.semiMinorAxis();
  if (std::isnan(a) || std::isnan(b)) {
    throw Failure{E_FAIL, L"Distances on the ellipsoid need a coordinate system with a datum."};
  }
  geod_geodesic ellipsoid;
  // The last argument is the flattening: for 6378137 and 6356752.314 it is 21384.686 / 6378137,
  // about 1/298.257. A sphere gives 0.
  geod_init(&ellipsoid, a, (a - b) / a);
  return ellipsoid;
}

// Metres, or radians for an angle, per unit of the axis. Not a number for a null system or an axis
// that it does not have, so asking for axis 2 also tells whether there is a third one.
double axisUnit(const PJ* system, int axis) {
  double unit = kNoValue;
  const Object axes(system ? proj_crs_get_coordinate_system(context(), system) : nullptr);
  if (axes)
    proj_cs_get_axis_info(context(), axes.get(), axis, nullptr, nullptr, nullptr, &unit, nullptr, nullptr,
                          nullptr);
  return unit;
}

// The system of the heights beside x and y: a vertical one, or that of the ellipsoid below; null for none.
Object heightsOf(const PJ* system) {
  // Part 0 of a compound system is the horizontal one, part 1 the vertical one.
  if (proj_get_type(system) == PJ_TYPE_COMPOUND_CRS)
    return Object(proj_crs_get_sub_crs(context(), system, 1));
  // The third axis of a geocentric system is a coordinate in space and no height, so it is ruled
  // out before the axis is asked for.
  const bool hasAny = proj_get_type(system) != PJ_TYPE_GEOCENTRIC_CRS && !std::isnan(axisUnit(system, 2));
  return Object(hasAny ? proj_crs_get_geodetic_crs(context(), system) : nullptr);
}

// Tries the two older forms in turn and falls back on the newer dialect, so that a system which
// neither can express still gets a text.
std::string olderTextOf(const PJ* system) {
  for (const PJ_WKT_TYPE dialect : {PJ_WKT1_GDAL, PJ_WKT1_ESRI}) {
    if (std::string text = wktOf(system, dialect); !text.empty()) return text;
  }
  return wktOf(system, PJ_WKT2_2019);
}

// The system without the way to another datum that its text brings along.
Object withoutShift(Object system) {
  // Null is passed through; the caller tests the result.
  return system && proj_get_type(system.get()) == PJ_TYPE_BOUND_CRS
             ? Object(proj_get_source_crs(context(), system.get()))
             : std::move(system);
}

// Whether a text's own way to another datum leads elsewhere than the one that is known for the register's
// system. Many programs write the known one into each text.
bool hasOwnShift(const PJ* shifted, const std::string& registered) {
  // Compares both by carrying one point, in the middle of the area of use, from EPSG:4326 into
  // each. Where that cannot be done, the shift counts as the text's own and is kept.
  const Object plain(proj_create(context(), registered.c_str()));
  double west = 0, south = 0, east = 0, north = 0;
  if (!plain || !proj_get_area_of_use(context(), plain.get(), &west, &south, &east, &north, nullptr) ||
      west < -180)
    return true;
  // An area from 174 to -176 has its mean at -1, on the other side of the globe; its eastern edge,
  // -176, does belong to it.
  const double middle = west > east ? east : (west + east) / 2;  // across 180 degrees
  const auto placeIn = [&](const std::string& system) {
    const Transformation way("EPSG:4326", system);
    return way.get() ? proj_trans(way.get(), PJ_FWD, proj_coord(middle, (south + north) / 2, 0, 0)).xy
                     : PJ_XY{kNoValue, kNoValue};
  };
  const PJ_XY own = placeIn(wktOf(shifted, PJ_WKT2_2019)), known = placeIn(registered);
  // Metres per unit of the coordinates. A degree is 0.0174533 radians, times 6378137 about 111319
  // m. Differences in longitude are thus measured as at the equator, which makes them larger than
  // they are elsewhere.
  const double metres =
      axisUnit(plain.get(), 0) * (proj_get_type(plain.get()) == PJ_TYPE_PROJECTED_CRS ? 1 : 6378137.0);
  constexpr double accuracy = 5;  // of the ways that seven numbers describe, in metres
  // Written with "not less" so that a place that is not a number, where no way was found, also
  // counts as different. In degrees, 0.00001 apart is about 1 m and the same; 0.0001 is about 11 m
  // and a shift of its own.
  return !(std::hypot(own.x - known.x, own.y - known.y) * metres < accuracy);
}

// The register's own entry for a system whose text leaves the code out.
void identify(const PJ* object, std::string& authority, std::int32_t& code, int surely = 90) {
  // Allocated by PROJ beside the list, and freed below whether or not there was a match.
  int* confidence = nullptr;
  PJ_OBJ_LIST* const matches = proj_identify(context(), object, "EPSG", nullptr, &confidence);
  // PROJ puts the best match first, so only that one is looked at. Below the wanted confidence,
  // authority and code stay as the caller set them.
  if (matches && proj_list_get_count(matches) > 0 && confidence[0] >= surely) {
    const Object best(proj_list_get(context(), matches, 0));
    authority = textOf(proj_get_id_auth_name(best.get(), 0));
    code = numberOf(proj_get_id_code(best.get(), 0));
  }
  proj_int_list_destroy(confidence);
  proj_list_destroy(matches);
}

// One with heights above the ellipsoid has a name of its own in texts that leave the code out: all but that
// must be the same.
Object registered(Object system) {
  std::string authority;
  std::int32_t code = 0;
  // Needs a system that is not null. One of another type, or one that brings its code, is returned
  // as it is.
  if (proj_get_type(system.get()) != PJ_TYPE_GEOGRAPHIC_3D_CRS || proj_get_id_code(system.get(), 0))
    return system;
  constexpr int kAllButTheName = 70;
  identify(system.get(), authority, code, kAllButTheName);
  // A match is replaced by the register's object, which has its name and code; without one the
  // given system goes on unchanged.
  Object own(code > 0 ? proj_create(context(), (authority + ":" + std::to_string(code)).c_str()) : nullptr);
  return own ? std::move(own) : std::move(system);
}

// PROJ by itself takes any text for each name that holds it: "nan" would be Tananarive.
Object exactly(const std::string& name, std::initializer_list<PJ_TYPE> kinds) {
  // The 0 forbids approximate matches and the 1 limits the result to a single entry. An empty list
  // gives a null object.
  const ProjList found(
      proj_create_from_name(context(), nullptr, name.c_str(), std::data(kinds), kinds.size(), 0, 1, nullptr));
  return Object(found ? proj_list_get(context(), found.get(), 0) : nullptr);
}

// Takes its argument by value because the last attempt changes it.
Object named(std::string name) {
  const auto horizontal = {PJ_TYPE_GEOGRAPHIC_2D_CRS, PJ_TYPE_PROJECTED_CRS};
  Object system = exactly(name, horizontal);
  // Flat systems go first since names are shared: "WGS 84" is both a system of two dimensions and
  // one of three, and here means the former.
  if (!system) system = exactly(name, {PJ_TYPE_GEOGRAPHIC_3D_CRS, PJ_TYPE_COMPOUND_CRS});
  if (system) return system;
  std::replace(name.begin(), name.end(), ' ', '_');  // "WGS 1984 UTM Zone 33N" is written both ways
  return exactly(name, horizontal);
}

// A definition, a code with its register, or a name: "WGS 84 / UTM zone 33N", "NAD83 + NAVD88 height".
Object read(const std::string& text) {
  const auto whole = [&] { return Object(proj_create(context(), text.c_str())); };
  // One of these characters marks a definition or a code, as in "EPSG:4326" or "+proj=utm", which
  // PROJ reads without searching names.
  if (text.find_first_of("[:={") != text.npos) return whole();
  Object system = named(text);
  const std::size_t plus = text.find(" + ");
  if (system || plus == text.npos) return system;
  // "NAD83 + NAVD88 height" is split into "NAD83" and "NAVD88 height". PROJ gets the whole only if
  // both halves are exact names, since it would be content with parts of names.
  return named(text.substr(0, plus)) && exactly(text.substr(plus + 3), {PJ_TYPE_VERTICAL_CRS}) ? whole()
                                                                                               : Object();
}

// What a text says at its end of its place in the register; 0 for nothing.
std::int32_t codeAtEnd(const std::string& definition) {
  constexpr std::string_view kCode = ",ID[\"EPSG\",";
  // The last identifier counts, and only if its closing bracket and that of the system end the
  // text. With `,ID["EPSG",9001]]]` the first "]]" comes one character too early: the code belongs
  // to an inner part, and the result is 0.
  const std::size_t at = definition.rfind(kCode);
  if (at == definition.npos || definition.find("]]", at) != definition.size() - 2) return 0;
  return numberOf(definition.c_str() + at + kCode.size());
}

// False as well when one of the texts cannot be read. The order of latitude and longitude makes no
// difference.
bool areEquivalent(const std::string& one, const std::string& other) {
  const Object a(proj_create(context(), one.c_str())), b(proj_create(context(), other.c_str()));
  return a && b &&
         proj_is_equivalent_to_with_ctx(context(), a.get(), b.get(),
                                        PJ_COMP_EQUIVALENT_EXCEPT_AXIS_ORDER_GEOGCRS) != 0;
}

// The unit is in radians: 50 gon are 50 * pi / 200, which gives 45 degrees.
double degrees(double value, const CoordinateSystem& system) {
  return value * system.unit() * 180 / std::numbers::pi;
}

}  // namespace

// Goes through the text, so that a code and its spelling "EPSG:3035" share one object in the
// cache.
std::shared_ptr<const CoordinateSystem> CoordinateSystem::fromCode(std::int32_t code) {
  return fromText("EPSG:" + std::to_string(code));
}

std::shared_ptr<const CoordinateSystem> CoordinateSystem::fromText(const std::string& text) {
  // The function must not capture anything, as cached() takes a plain function pointer; all it
  // needs comes in the key.
  return cached(text, [](const std::string& definition) -> std::shared_ptr<const CoordinateSystem> {
    Object object = read(definition);
    // PROJ also reads things that are no coordinate system, such as an ellipsoid or an operation.
    if (!object || !proj_is_crs(object.get())) return nullptr;
    object = registered(std::move(object));
    const PJ_TYPE type = proj_get_type(object.get());
    const bool isCompound = type == PJ_TYPE_COMPOUND_CRS;
    const Object heights = heightsOf(object.get());
    // In a compound system the unit of heights is on the only axis of the vertical part, otherwise
    // on the third axis of the system itself.
    const double heightUnit = axisUnit(isCompound ? heights.get() : object.get(), isCompound ? 0 : 2);
    // This text and the entry below are taken before the object is cut down to its horizontal
    // part. For "EPSG:5498" the entry keeps 5498, while the system itself goes by 4269, its
    // horizontal one.
    const std::string withHeights = heights ? wktOf(object.get(), PJ_WKT2_2019) : "";
    CoordinateSystem::Entry entry;
    if (heights)
      entry = {textOf(proj_get_name(object.get())), textOf(proj_get_id_auth_name(object.get(), 0)),
               numberOf(proj_get_id_code(object.get(), 0)), olderTextOf(object.get())};
    // A horizontal system with a height system beside it counts by its horizontal one.
    if (isCompound) object.reset(proj_crs_get_sub_crs(context(), object.get(), 0));
    // Holds the system together with its datum shift until it is known whether that shift matters.
    // It is looked for after the compound is opened, since the horizontal part may be the one that
    // carries it.
    Object shifted;
    if (object && proj_get_type(object.get()) == PJ_TYPE_BOUND_CRS) {
      shifted = std::move(object);
      object.reset(proj_get_source_crs(context(), shifted.get()));
    }
    // So does one with heights of its own: neither files nor the forms of text that others read can name it.
    if (object && heights && !isCompound)
      object.reset(proj_crs_demote_to_2D(context(), nullptr, object.get()));
    if (!object) return nullptr;
    // The test for heights matters for geocentric systems, whose third axis has a unit too.
    auto system = described(object.get(), heights ? heightUnit : kNoValue);
    // PROJ reads some texts of its own, Web Mercator's for one, as a system that it writes otherwise.
    if (system->authority_ == "EPSG" && system->wkt2_ != definition && definition.starts_with("PROJCRS[")) {
      // The text asked for here is "EPSG:" and a number, which passes neither this test nor that
      // of codeAtEnd(), so the nesting ends after one step.
      const auto own = fromCode(system->code_);
      if (own && own->wkt2_ == definition) return own;
    }
    // Where the axes come in another order than in the register, as in texts of shapefiles, it forgets the code behind them.
    if (const std::int32_t code = system->code_ == 0 ? codeAtEnd(definition) : 0; code != 0) {
      const auto own = fromCode(code);
      // The number in the text is not taken on trust: the register's system must be equivalent.
      // The given text is then kept, as it names the code where PROJ's would not.
      if (own && areEquivalent(own->wkt2_, definition))
        system->authority_ = own->authority_, system->code_ = code, system->wkt2_ = definition;
    }
    if (shifted && hasOwnShift(shifted.get(), system->authority_ + ":" + std::to_string(system->code_))) {
      // With the code left in place, sameAs() would take this for the register's system and
      // nameInRegister() would lose the shift.
      system->authority_.clear();
      system->code_ = 0;
      system->wkt2_ = wktOf(shifted.get(), PJ_WKT2_2019);
      system->wkt1_ = olderTextOf(shifted.get());
    }
    system->withHeights_ = withHeights;
    if (heights) system->heights_ = wktOf(heights.get(), PJ_WKT2_2019);
    // Systems without heights get their entry only here, after code and texts have been settled
    // above.
    system->entry_ =
        !entry.text.empty() ? entry : Entry{system->name_, system->authority_, system->code_, system->wkt1_};
    return system;
  });
}

std::shared_ptr<const CoordinateSystem> CoordinateSystem::projectedOn(const CoordinateSystem& geographic,
                                                                      const std::string& name,
                                                                      const std::string& projection,
                                                                      double metresPerUnit) {
  // A projected system is built on a plain geographic one; one wrapped in a datum shift has to be
  // opened first.
  const Object base = withoutShift(Object(proj_create(context(), geographic.wkt2().c_str())));
  // Only the projection is taken from this one: its ellipsoid stands for any.
  const Object pattern(proj_create(context(), (projection + " +ellps=GRS80 +no_defs +type=crs").c_str()));
  if (!base || !pattern) return nullptr;
  // The conversion is the projection with its parameters, without the ellipsoid of the pattern.
  const Object conversion(proj_crs_get_coordoperation(context(), pattern.get()));
  const Object axes(proj_create_cartesian_2D_cs(context(), PJ_CART2D_EASTING_NORTHING,
                                                metresPerUnit == 1 ? "metre" : "unit", metresPerUnit));
  if (!conversion || !axes) return nullptr;
  const Object system(
      proj_create_projected_crs(context(), name.c_str(), base.get(), conversion.get(), axes.get()));
  // The detour through the text puts the result in the cache and gives it a code if the register
  // knows it.
  return system ? fromText(wktOf(system.get(), PJ_WKT2_2019)) : nullptr;
}

namespace {

std::vector<CoordinateSystem::Parameter> parametersOf(const PJ* conversion, double metresPerUnit) {
  std::vector<CoordinateSystem::Parameter> parameters;
  const int count = proj_coordoperation_get_param_count(context(), conversion);
  for (int i = 0; i < count; ++i) {
    const char *code = nullptr, *kind = nullptr;
    double value = 0, factor = 1;
    if (!proj_coordoperation_get_param(context(), conversion, i, nullptr, nullptr, &code, &value, nullptr,
                                       &factor, nullptr, nullptr, nullptr, &kind)) {
      continue;
    }
    // `value * factor` is in radians or metres before these two lines. A longitude of 9 degrees
    // comes out as 9 again; a false easting of 500000 m in a system with units of 0.3048 m becomes
    // about 1640420. Scales stay as they are.
    if (textOf(kind) == "angular") factor *= 180 / std::numbers::pi;
    if (textOf(kind) == "linear") factor /= metresPerUnit;
    parameters.push_back({numberOf(code), value * factor});
  }
  return parameters;
}

}  // namespace

namespace {
// Begins with 1, so the 0 of a system that has not been numbered is never given out. Atomic, as
// systems are made by several threads.
std::uint64_t nextNumber() {
  static std::atomic<std::uint64_t> made{0};
  return ++made;
}
}  // namespace

// Fills a new system from a PROJ object, which stays the caller's. What PROJ does not know keeps
// the default of its field. The heights are the business of fromText(), apart from their unit.
std::shared_ptr<CoordinateSystem> CoordinateSystem::described(void* handle, double heightUnit) {
  const PJ* const object = static_cast<PJ*>(handle);
  auto system = std::make_shared<CoordinateSystem>();
  system->number_ = nextNumber();
  system->heightUnit_ = heightUnit;
  system->name_ = textOf(proj_get_name(object));
  system->authority_ = textOf(proj_get_id_auth_name(object, 0));
  system->code_ = numberOf(proj_get_id_code(object, 0));
  // Texts often leave out the code; a confident match in the register supplies it.
  if (system->code_ == 0) identify(object, system->authority_, system->code_);
  const PJ_TYPE type = proj_get_type(object);
  system->kind_ = type == PJ_TYPE_PROJECTED_CRS                                            ? Kind::projected
                  : type == PJ_TYPE_GEOCENTRIC_CRS                                         ? Kind::geocentric
                  : type == PJ_TYPE_GEOGRAPHIC_2D_CRS || type == PJ_TYPE_GEOGRAPHIC_3D_CRS ? Kind::geographic
                                                                                           : Kind::other;
  if (const Object axes(proj_crs_get_coordinate_system(context(), object)); axes) {
    const char *name = nullptr, *code = nullptr;
    // The first axis speaks for both: its unit is taken for x and y.
    if (proj_cs_get_axis_info(context(), axes.get(), 0, nullptr, nullptr, nullptr, &system->unit_, &name,
                              nullptr, &code)) {
      system->unitName_ = textOf(name);
      system->unitCode_ = numberOf(code);
    }
  }
  if (system->kind_ == Kind::projected) {
    const Object conversion(proj_crs_get_coordoperation(context(), object));
    const char* method = nullptr;
    if (conversion &&
        proj_coordoperation_get_method_info(context(), conversion.get(), nullptr, nullptr, &method)) {
      system->method_ = numberOf(method);
      // Needs unit_, which was read from the axis above, to turn lengths into the system's unit.
      system->parameters_ = parametersOf(conversion.get(), system->unit_);
    }
  }
  if (const Object ellipsoid(proj_get_ellipsoid(context(), object)); ellipsoid) {
    proj_ellipsoid_get_parameters(context(), ellipsoid.get(), &system->semiMajor_, &system->semiMinor_,
                                  nullptr, nullptr);
  }
  // The forced form also gives a datum where the system refers to a group of them, as WGS 84 does
  // in newer registers.
  if (const Object datum(proj_crs_get_datum_forced(context(), object)); datum) {
    system->datum_ = textOf(proj_get_name(datum.get()));
  }
  WKSEnvelope area;
  // PROJ marks an unknown bound by a number far below -180, so such an area stays empty.
  if (proj_get_area_of_use(context(), object, &area.XMin, &area.YMin, &area.XMax, &area.YMax, nullptr) &&
      area.XMin >= -180) {
    // From 174 to -176 becomes 174 to 184, so that XMin stays below XMax.
    if (area.XMax <= area.XMin) area.XMax += 360;  // across 180 degrees
    system->areaOfUse_ = area;
  }
  system->wkt2_ = wktOf(object, PJ_WKT2_2019);
  system->wkt1_ = olderTextOf(object);
  // Known from the text of another program, it would not be known from this one without its code.
  if (system->code_ > 0 && !proj_get_id_code(object, 0) && system->wkt2_.ends_with(']'))
    system->wkt2_.insert(system->wkt2_.size() - 1,
                         ",ID[\"" + system->authority_ + "\"," + std::to_string(system->code_) + "]");
  return system;
}

std::shared_ptr<const CoordinateSystem> CoordinateSystem::geographic() const {
  // Callers must expect null here for systems in space and those of other kinds.
  if (kind_ != Kind::geographic && kind_ != Kind::projected) return nullptr;
  return cached(
      "geographic of " + wkt2_, [](const std::string& key) -> std::shared_ptr<const CoordinateSystem> {
        // The prefix keeps these entries apart from those of the texts themselves in the common
        // cache, and is cut off again to get the text. A turned system has the text of the usual
        // one, so this leads back to the map that begins at -180.
        const Object object(proj_create(context(), key.substr(std::strlen("geographic of ")).c_str()));
        const Object base(object ? proj_crs_get_geodetic_crs(context(), object.get()) : nullptr);
        return base ? fromText(wktOf(base.get(), PJ_WKT2_2019)) : nullptr;
      });
}

// Half a turn in the system's unit: -180 for degrees, -200 for gon.
double CoordinateSystem::west() const { return isTurned() ? west_ : -std::numbers::pi / unit_; }

// Made once, as others are: what is found out about pairs of systems is remembered by their numbers.
std::shared_ptr<const CoordinateSystem> CoordinateSystem::beginningAt(double west) const {
  static std::mutex mutex;
  static auto* const systems =
      new std::map<std::pair<std::uint64_t, double>, std::shared_ptr<const CoordinateSystem>>;
  const std::lock_guard lock(mutex);
  // Has to come before the reference below is taken, which clearing would leave dangling. Systems
  // already handed out live on with their holders.
  if (systems->size() > 100) systems->clear();
  auto& turned = (*systems)[{number_, west}];
  if (!turned) {
    // A copy with the same texts and code: only where it begins and its number differ. So sameAs()
    // must look at the turn before it looks at those.
    auto made = std::make_shared<CoordinateSystem>(*this);
    made->west_ = west;
    made->number_ = nextNumber();
    turned = std::move(made);
  }
  return turned;
}

bool CoordinateSystem::sameAs(const CoordinateSystem& other) const {
  if (this == &other) return true;
  // Comes before the texts, which are equal for a map from 0 to 360 and the usual one.
  if (isTurned() != other.isTurned() || (isTurned() && west_ != other.west_)) return false;
  if (wkt2_ == other.wkt2_) return true;
  // Without the test for 0, all systems that have no code would be the same.
  if (code_ && code_ == other.code_ && authority_ == other.authority_) return true;
  // The costly comparison by PROJ comes last, and its answer is remembered for the pair.
  return rememberedFor<bool>(*this, other, [&] { return areEquivalent(wkt2_, other.wkt2_); });
}

bool CoordinateSystem::hasSameHeights(const CoordinateSystem& other) const {
  if (heights_.empty() || other.heights_.empty() || heights_ == other.heights_) return true;
  return rememberedFor<bool>(*this, other, [&] { return areEquivalent(heights_, other.heights_); });
}

std::shared_ptr<const CoordinateSystem> CoordinateSystem::withHeightsOf(const CoordinateSystem& other) const {
  // A geocentric system already has its third coordinate and can take no heights beside it.
  if (!heights_.empty() || other.heights_.empty() || kind_ == Kind::geocentric) return nullptr;
  const Object flat(proj_create(context(), wkt2_.c_str()));
  const Object heights(proj_create(context(), other.heights_.c_str()));
  if (!flat || !heights) return nullptr;
  const std::string name = name_ + " + " + textOf(proj_get_name(heights.get()));
  // A vertical system is set beside the flat one as a compound. Heights above an ellipsoid need no
  // system of their own: the flat one gets a third axis, with heights above its own ellipsoid.
  const Object both(proj_get_type(heights.get()) == PJ_TYPE_VERTICAL_CRS
                        ? proj_create_compound_crs(context(), name.c_str(), flat.get(), heights.get())
                        : proj_crs_promote_to_3D(context(), nullptr, flat.get()));
  return both ? fromText(wktOf(both.get(), PJ_WKT2_2019)) : nullptr;
}

void transformPlaces(std::span<WKSPoint> places, const CoordinateSystem& from, const CoordinateSystem& to) {
  // Taking the address of the first place below needs at least one.
  if (places.empty()) return;
  PJ* const way = wayBetween(from, to);
  if (!way) {
    if (from.sameAs(to)) return;  // as on the map of a building site, from which no way leads anywhere
    throw Failure{E_FAIL, L"There is no way from the coordinate system '" + fromUtf8(from.name()) +
                              L"' to '" + fromUtf8(to.name()) + L"'."};
  }
  constexpr std::size_t stride = sizeof(WKSPoint);
  const std::size_t count = places.size();
  // The way is used again and again, and an error from an earlier call would otherwise stick to
  // it.
  proj_errno_reset(way);
  // Works in place on the X and Y inside the array, with the size of a point as the step from one
  // to the next. Heights and times are left out. PROJ writes infinity for a place that it cannot
  // transform.
  proj_trans_generic(way, PJ_FWD, &places[0].X, stride, count, &places[0].Y, stride, count, nullptr, 0, 0,
                     nullptr, 0, 0);
  if (!to.isTurned()) return;
  const double turn = 2 * std::numbers::pi / to.unit();
  // Brings X into the turn that begins at west(). With west 0 and degrees, -10 gives floor(-10 /
  // 360) = -1 and becomes 350. A place at infinity does not become finite by this.
  for (WKSPoint& at : places) at.X -= turn * std::floor((at.X - to.west()) / turn);
}

// Does not return.
void failToShow(WKSPoint at, const CoordinateSystem& to) {
  throw Failure{E_FAIL, L"The place (" + std::to_wstring(at.X) + L", " + std::to_wstring(at.Y) +
                            L") cannot be shown in '" + fromUtf8(to.name()) + L"'."};
}

namespace {

bool isShown(WKSPoint at) { return std::isfinite(at.X) && std::isfinite(at.Y); }

}  // namespace

// Carries x, y and z together, for systems whose heights differ. Nothing comes back when heights
// have no part in it, or no way is known; the given shape is never changed, not even when this
// throws.
std::optional<Shape> withNewHeights(const Shape& shape, const CoordinateSystem& from,
                                    const CoordinateSystem& to) {
  constexpr auto kInSpace = CoordinateSystem::Kind::geocentric;
  // True when exactly one side is geocentric. Then z is needed to find x and y at all, and the
  // comparison of height systems does not apply.
  const bool isThroughSpace = (from.kind() == kInSpace) != (to.kind() == kInSpace);
  if (isThroughSpace && shape.z.empty())
    throw Failure{E_FAIL, L"Shapes without heights cannot go from '" + fromUtf8(from.name()) + L"' to '" +
                              fromUtf8(to.name()) + L"': one of them has its places in space."};
  if (shape.z.empty() || (!isThroughSpace && from.hasSameHeights(to))) return std::nullopt;
  PJ* const way = wayWithHeights(from, to);
  if (!way) return std::nullopt;
  // Whether anybody listens is asked first, since the second question may make PROJ search for a
  // way.
  if (Losses::areHeard() && isWayWithHeightsRough(from, to))
    Losses::tell(L"heights are not exact in '" + fromUtf8(to.entry().name) + L"', as the way from '" +
                 fromUtf8(from.entry().name) + L"' needs a grid that is not installed with PROJ");
  Shape result = shape;
  for (std::size_t i = 0; i < shape.size(); ++i) {
    // A vertex without a height goes along at height 0, to find its x and y. Its own height stays
    // unknown, except in a geocentric target, where z is part of the place.
    const bool known = !std::isnan(shape.z[i]);
    const PJ_COORD here = proj_coord(shape.xy[i].X, shape.xy[i].Y, known ? shape.z[i] : 0, 0);
    const PJ_XYZ there = proj_trans(way, PJ_FWD, here).xyz;
    if (!isShown({there.x, there.y})) failToShow(shape.xy[i], to);
    result.xy[i] = {there.x, there.y};
    if (known || to.kind() == kInSpace) result.z[i] = there.z;
  }
  return result;
}

namespace {

bool isGeographic(const CoordinateSystem& system) {
  return system.kind() == CoordinateSystem::Kind::geographic;
}

// A box a turn further or nearer, where the map lies; the whole way round where it lies across the map's ends.
WKSEnvelope onMapOf(const CoordinateSystem& system, WKSEnvelope box) {
  // The slack lets a box that begins a rounding error before the edge of the map count as
  // beginning on it, instead of a whole turn earlier.
  const double turn = 2 * std::numbers::pi / system.unit(), slack = turn * 1e-12;
  const double begin = system.west() + turn * std::floor((box.XMin + slack - system.west()) / turn);
  // On a map from 0 to 360, a box from -170 to -160 has its turn begin at -360 and moves to 190 to
  // 200. One from -10 to 10 reaches past the end of that turn, at 0, and becomes 0 to 360.
  if (box.XMax > begin + turn + slack)
    box.XMin = system.west(), box.XMax = system.west() + turn;
  else
    box.Move(system.west() - begin, 0);
  return box;
}

// Goes on from a place of an area to where the other map has it farthest in one direction.
class Climb {
 public:
  // Keeps references only, so the area and both systems must outlive it.
  Climb(const WKSEnvelope& area, const CoordinateSystem& from, const CoordinateSystem& to)
      : area_(area), from_(from), to_(to) {}

  // `here` is a place in the source, `there` the same place in the target, and `step` is in units
  // of the source. Looks at the eight neighbours, moves to the best and halves the step when none
  // is better. The result is never less far out than the start, but it is the nearest peak and not
  // surely the highest.
  WKSPoint operator()(WKSPoint here, WKSPoint there, WKSPoint direction, WKSPoint step) const {
    constexpr int kTries = 24;
    const auto height = [&](WKSPoint at) { return at.X * direction.X + at.Y * direction.Y; };
    for (int i = 0; i < kTries; ++i) {
      std::array<WKSPoint, 8> around;
      std::size_t count = 0;
      for (const double x : {-1.0, 0.0, 1.0}) {
        for (const double y : {-1.0, 0.0, 1.0}) {
          // Clamping keeps the search inside the area, so along its edge some neighbours fall on
          // the same place.
          if (x != 0 || y != 0)
            around[count++] = {std::clamp(here.X + x * step.X, area_.XMin, area_.XMax),
                               std::clamp(here.Y + y * step.Y, area_.YMin, area_.YMax)};
        }
      }
      // A copy, because transformPlaces() overwrites its input and the source places are needed to
      // go on from.
      std::array<WKSPoint, 8> places = around;
      transformPlaces(places, from_, to_);
      const double before = height(there);
      for (std::size_t each = 0; each < places.size(); ++each) {
        // Both places move together, so that `there` remains the image of `here`. Places that the
        // target cannot show are passed over.
        if (isShown(places[each]) && height(places[each]) > height(there))
          there = places[each], here = around[each];
      }
      // An exact comparison will do: without a better neighbour, `there` has not been touched.
      if (height(there) == before) step = 0.5 * step;
    }
    return there;
  }

 private:
  const WKSEnvelope& area_;
  const CoordinateSystem &from_, &to_;
};

}  // namespace

// A grid over the whole area, and from its outermost places on to the bulge of a side, a pole, or where the
// other map ends: a continent may lie between two places of the grid.
WKSEnvelope transformed(const WKSEnvelope& area, const CoordinateSystem& from, const CoordinateSystem& to) {
  if (area.IsEmpty() || from.sameAs(to)) return area;
  // One feature at (inf, inf), where failed projections leave it, and the others may lie anywhere.
  constexpr double endless = std::numeric_limits<double>::infinity();
  // Such an area has no grid of finite places, so the answer is a box that holds everything.
  if (!std::isfinite(area.Width() + area.Height())) return {-endless, -endless, endless, endless};
  // Both are taken back to their usual maps, where no turn is set, so this calls itself only once.
  // The box is then moved to where the target's map lies.
  if (isGeographic(from) && isGeographic(to) && (from.isTurned() || to.isTurned()))
    return onMapOf(to, transformed(area, *from.geographic(), *to.geographic()));
  // 20 steps make 21 by 21 places, and the first and last of each row and column lie exactly on
  // the edges of the area.
  constexpr int steps = 20;
  std::vector<WKSPoint> grid;
  for (int row = 0; row <= steps; ++row) {
    for (int column = 0; column <= steps; ++column)
      grid.push_back({std::lerp(area.XMin, area.XMax, 1.0 * column / steps),
                      std::lerp(area.YMin, area.YMax, 1.0 * row / steps)});
  }
  std::vector<WKSPoint> there = grid;
  transformPlaces(there, from, to);
  WKSEnvelope box;
  std::array<std::size_t, 4> outermost{};  // west, east, south, north
  for (std::size_t i = 0; i < there.size(); ++i) {
    if (!isShown(there[i])) continue;
    // The first place that can be shown stands for all four sides, so the comparisons below never
    // start from one that cannot.
    if (box.IsEmpty()) outermost.fill(i);
    box.Union(there[i].X, there[i].Y);
    if (there[i].X < there[outermost[0]].X) outermost[0] = i;
    if (there[i].X > there[outermost[1]].X) outermost[1] = i;
    if (there[i].Y < there[outermost[2]].Y) outermost[2] = i;
    if (there[i].Y > there[outermost[3]].Y) outermost[3] = i;
  }
  // Part of an area may be missing in the target, but not all of it.
  if (box.IsEmpty()) failToShow({area.XMin, area.YMin}, to);
  const Climb climb(area, from, to);
  constexpr std::array<WKSPoint, 4> directions{{{-1, 0}, {1, 0}, {0, -1}, {0, 1}}};
  for (std::size_t side = 0; side < directions.size(); ++side) {
    // Starts with half the distance between places of the grid: for an area 40 degrees wide they
    // are 2 apart and the first step is 1.
    const WKSPoint farthest = climb(grid[outermost[side]], there[outermost[side]], directions[side],
                                    {area.Width() / steps / 2, area.Height() / steps / 2});
    box.Union(farthest.X, farthest.Y);
  }
  return box;
}

double geodesicDistance(WKSPoint a, WKSPoint b, const CoordinateSystem& system) {
  const geod_geodesic ellipsoid = ellipsoidOf(system);
  double distance = 0;
  // The geodesic library wants latitude before longitude, both in degrees, so Y goes before X.
  geod_inverse(&ellipsoid, degrees(a.Y, system), degrees(a.X, system), degrees(b.Y, system),
               degrees(b.X, system), &distance, nullptr, nullptr);
  return distance;
}

double geodesicArea(const Shape& polygon, const CoordinateSystem& system) {
  const geod_geodesic ellipsoid = ellipsoidOf(system);
  double total = 0;
  for (std::size_t part = 0; part < polygon.parts.size(); ++part) {
    geod_polygon ring;
    // The 0 asks for a closed polygon rather than a line.
    geod_polygon_init(&ring, 0);
    // The closing point repeats the first one.
    for (std::size_t i = polygon.parts[part].start; i + 1 < polygon.partEnd(part); ++i) {
      geod_polygon_addpoint(&ellipsoid, &ring, degrees(polygon.xy[i].Y, system),
                            degrees(polygon.xy[i].X, system));
    }
    double area = 0;
    // The area comes with a sign that depends on which way the ring runs; the flag 1 keeps it from
    // being counted as the rest of the globe.
    geod_polygon_compute(&ellipsoid, &ring, 0, 1, &area, nullptr);
    // The sign is dropped and the hole flag decides: a ring of 100 with a hole of 10 gives 90,
    // whichever way they run.
    total += polygon.parts[part].hole ? -std::fabs(area) : std::fabs(area);
  }
  return total;
}

}  // namespace qiro
