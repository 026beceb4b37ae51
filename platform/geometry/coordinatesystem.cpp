#include "platform/geometry/coordinatesystem.h"

#include <geodesic.h>
#include <proj.h>

#include <cstring>
#include <map>
#include <mutex>
#include <numbers>

#include "platform/geometry/operations.h"
#include "platform/os/files.h"

namespace qiro {
namespace {

PJ_CONTEXT* context() {
  struct Context {
    PJ_CONTEXT* handle = proj_context_create();
    Context() {
      proj_log_level(handle, PJ_LOG_NONE);
      proj_context_set_enable_network(handle, 0);
    }
    ~Context() { proj_context_destroy(handle); }
  };
  thread_local const Context instance;
  return instance.handle;
}

struct Destroy {
  void operator()(PJ* object) const { proj_destroy(object); }
};
using Object = std::unique_ptr<PJ, Destroy>;

std::string textOf(const char* text) { return text ? text : ""; }

std::string wktOf(const PJ* system, PJ_WKT_TYPE dialect) {
  const char* const options[] = {"MULTILINE=NO", nullptr};
  return textOf(proj_as_wkt(context(), system, dialect, options));
}

// One cache for all ways to name a system.
std::shared_ptr<const CoordinateSystem> cached(
    const std::string& key, std::shared_ptr<const CoordinateSystem> (*make)(const std::string&)) {
  static std::mutex mutex;
  static auto* const systems = new std::map<std::string, std::shared_ptr<const CoordinateSystem>>;
  {
    const std::lock_guard lock(mutex);
    if (const auto found = systems->find(key); found != systems->end()) return found->second;
  }
  auto system = make(key);
  const std::lock_guard lock(mutex);
  // Texts come from data: the cache must not grow with them for ever.
  if (systems->size() > 1000) systems->clear();
  return systems->emplace(key, std::move(system)).first->second;
}

class Transformation {
 public:
  Transformation(const CoordinateSystem& from, const CoordinateSystem& to) {
    const Object source(proj_create(context(), from.wkt2().c_str()));
    const Object target(proj_create(context(), to.wkt2().c_str()));
    if (!source || !target) return;
    const Object way(proj_create_crs_to_crs_from_pj(context(), source.get(), target.get(), nullptr, nullptr));
    // Longitude and easting first, whatever the register says.
    if (way) way_.reset(proj_normalize_for_visualization(context(), way.get()));
  }
  PJ* get() const { return way_.get(); }

 private:
  Object way_;
};

PJ* wayBetween(const CoordinateSystem& from, const CoordinateSystem& to) {
  thread_local std::map<std::pair<std::string, std::string>, std::unique_ptr<Transformation>> ways;
  auto& way = ways[{from.wkt2(), to.wkt2()}];
  if (!way) way = std::make_unique<Transformation>(from, to);
  return way->get();
}

geod_geodesic ellipsoidOf(const CoordinateSystem& system) {
  const double a = system.semiMajorAxis(), b = system.semiMinorAxis();
  if (std::isnan(a) || std::isnan(b)) {
    throw GeometryError(L"Distances on the ellipsoid need a coordinate system with a datum.");
  }
  geod_geodesic ellipsoid;
  geod_init(&ellipsoid, a, (a - b) / a);
  return ellipsoid;
}

double degrees(double value, const CoordinateSystem& system) {
  return value * system.unit() * 180 / std::numbers::pi;
}

}  // namespace

std::shared_ptr<const CoordinateSystem> CoordinateSystem::fromCode(std::int32_t code) {
  return fromText("EPSG:" + std::to_string(code));
}

std::shared_ptr<const CoordinateSystem> CoordinateSystem::fromText(const std::string& text) {
  return cached(text, [](const std::string& definition) -> std::shared_ptr<const CoordinateSystem> {
    Object object(proj_create(context(), definition.c_str()));
    if (!object || !proj_is_crs(object.get())) return nullptr;
    // A horizontal system with a height system beside it counts by its horizontal one.
    if (proj_get_type(object.get()) == PJ_TYPE_COMPOUND_CRS) {
      object.reset(proj_crs_get_sub_crs(context(), object.get(), 0));
    }
    if (proj_get_type(object.get()) == PJ_TYPE_BOUND_CRS) {
      object.reset(proj_get_source_crs(context(), object.get()));
    }
    if (!object) return nullptr;
    auto system = std::make_shared<CoordinateSystem>();
    system->name_ = textOf(proj_get_name(object.get()));
    system->authority_ = textOf(proj_get_id_auth_name(object.get(), 0));
    system->code_ = std::atoi(textOf(proj_get_id_code(object.get(), 0)).c_str());
    if (system->code_ == 0) {
      // Texts of other programs leave the code out: the register's own entry tells it.
      int* confidence = nullptr;
      PJ_OBJ_LIST* const matches = proj_identify(context(), object.get(), "EPSG", nullptr, &confidence);
      if (matches && proj_list_get_count(matches) > 0 && confidence[0] >= 90) {
        const Object best(proj_list_get(context(), matches, 0));
        system->authority_ = textOf(proj_get_id_auth_name(best.get(), 0));
        system->code_ = std::atoi(textOf(proj_get_id_code(best.get(), 0)).c_str());
      }
      proj_int_list_destroy(confidence);
      proj_list_destroy(matches);
    }
    const PJ_TYPE type = proj_get_type(object.get());
    system->kind_ = type == PJ_TYPE_PROJECTED_CRS ? Kind::projected
                    : type == PJ_TYPE_GEOGRAPHIC_2D_CRS || type == PJ_TYPE_GEOGRAPHIC_3D_CRS
                        ? Kind::geographic
                        : Kind::other;
    if (const Object axes(proj_crs_get_coordinate_system(context(), object.get())); axes) {
      double factor = 1;
      const char* name = nullptr;
      if (proj_cs_get_axis_info(context(), axes.get(), 0, nullptr, nullptr, nullptr, &factor, &name, nullptr,
                                nullptr)) {
        system->unit_ = factor;
        system->unitName_ = textOf(name);
      }
    }
    if (const Object ellipsoid(proj_get_ellipsoid(context(), object.get())); ellipsoid) {
      proj_ellipsoid_get_parameters(context(), ellipsoid.get(), &system->semiMajor_, &system->semiMinor_,
                                    nullptr, nullptr);
    }
    if (const Object datum(proj_crs_get_datum_forced(context(), object.get())); datum) {
      system->datum_ = textOf(proj_get_name(datum.get()));
    }
    WKSEnvelope area;
    if (proj_get_area_of_use(context(), object.get(), &area.XMin, &area.YMin, &area.XMax, &area.YMax,
                             nullptr) &&
        area.XMin >= -180 && area.XMin < area.XMax) {
      system->areaOfUse_ = area;
    }
    system->wkt1_ = wktOf(object.get(), PJ_WKT1_GDAL);
    system->wkt2_ = wktOf(object.get(), PJ_WKT2_2019);
    return system;
  });
}

std::shared_ptr<const CoordinateSystem> CoordinateSystem::geographic() const {
  if (kind_ == Kind::other) return nullptr;
  return cached(
      "geographic of " + wkt2_, [](const std::string& key) -> std::shared_ptr<const CoordinateSystem> {
        const Object object(proj_create(context(), key.substr(std::strlen("geographic of ")).c_str()));
        const Object base(object ? proj_crs_get_geodetic_crs(context(), object.get()) : nullptr);
        return base ? fromText(wktOf(base.get(), PJ_WKT2_2019)) : nullptr;
      });
}

bool CoordinateSystem::sameAs(const CoordinateSystem& other) const {
  if (this == &other || wkt2_ == other.wkt2_) return true;
  if (code_ && code_ == other.code_ && authority_ == other.authority_) return true;
  const Object a(proj_create(context(), wkt2_.c_str()));
  const Object b(proj_create(context(), other.wkt2_.c_str()));
  return a && b &&
         proj_is_equivalent_to_with_ctx(context(), a.get(), b.get(),
                                        PJ_COMP_EQUIVALENT_EXCEPT_AXIS_ORDER_GEOGCRS);
}

void transformed(Shape& shape, const CoordinateSystem& from, const CoordinateSystem& to) {
  if (shape.isEmpty() || from.sameAs(to)) return;
  PJ* const way = wayBetween(from, to);
  if (!way) {
    throw GeometryError(L"There is no way from the coordinate system '" + fromUtf8(from.name()) + L"' to '" +
                        fromUtf8(to.name()) + L"'.");
  }
  constexpr std::size_t stride = sizeof(WKSPoint);
  proj_errno_reset(way);
  proj_trans_generic(way, PJ_FWD, &shape.xy[0].X, stride, shape.size(), &shape.xy[0].Y, stride, shape.size(),
                     nullptr, 0, 0, nullptr, 0, 0);
  for (const WKSPoint& at : shape.xy) {
    if (!std::isfinite(at.X) || !std::isfinite(at.Y)) {
      throw GeometryError(L"The geometry has coordinates that '" + fromUtf8(to.name()) + L"' cannot show.");
    }
  }
}

double geodesicDistance(WKSPoint a, WKSPoint b, const CoordinateSystem& system) {
  const geod_geodesic ellipsoid = ellipsoidOf(system);
  double distance = 0;
  geod_inverse(&ellipsoid, degrees(a.Y, system), degrees(a.X, system), degrees(b.Y, system),
               degrees(b.X, system), &distance, nullptr, nullptr);
  return distance;
}

double geodesicLength(const Shape& line, const CoordinateSystem& system) {
  double length = 0;
  for (std::size_t part = 0; part < line.parts.size(); ++part) {
    for (std::size_t i = line.parts[part].start; i + 1 < line.partEnd(part); ++i) {
      length += geodesicDistance(line.xy[i], line.xy[i + 1], system);
    }
  }
  return length;
}

double geodesicArea(const Shape& polygon, const CoordinateSystem& system) {
  const geod_geodesic ellipsoid = ellipsoidOf(system);
  double total = 0;
  for (std::size_t part = 0; part < polygon.parts.size(); ++part) {
    geod_polygon ring;
    geod_polygon_init(&ring, 0);
    // The closing point repeats the first one.
    for (std::size_t i = polygon.parts[part].start; i + 1 < polygon.partEnd(part); ++i) {
      geod_polygon_addpoint(&ellipsoid, &ring, degrees(polygon.xy[i].Y, system),
                            degrees(polygon.xy[i].X, system));
    }
    double area = 0;
    geod_polygon_compute(&ellipsoid, &ring, 0, 1, &area, nullptr);
    total += polygon.parts[part].hole ? -std::fabs(area) : std::fabs(area);
  }
  return total;
}

}  // namespace qiro
