#include "platform/geodatabase/sqlite/referencesettings.h"

#include <array>
#include <cmath>
#include <limits>

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geometry/spatialreference.h"

namespace qiro::store {
namespace {

// In the order of the columns of qiro_references; not a number where nothing is set.
struct Settings {
  static constexpr double unset = std::numeric_limits<double>::quiet_NaN();
  struct Axis {
    double low = unset, high = unset;
  };
  Axis x, y, z, m;
  double xyResolution = unset, zResolution = unset, mResolution = unset;
  double xyTolerance = unset, zTolerance = unset, mTolerance = unset;

  std::array<double*, 14> all() {
    return {&x.low,  &x.high,       &y.low,       &y.high,      &z.low,       &z.high,     &m.low,
            &m.high, &xyResolution, &zResolution, &mResolution, &xyTolerance, &zTolerance, &mTolerance};
  }
};

Settings settingsOf(ISpatialReference* reference) {
  Settings found;
  const auto resolution = query<ISpatialReferenceResolution>(reference);
  const auto tolerance = query<ISpatialReferenceTolerance>(reference);
  if (!resolution || !tolerance) return found;
  reference->GetDomain(&found.x.low, &found.x.high, &found.y.low, &found.y.high);
  reference->GetZDomain(&found.z.low, &found.z.high);
  reference->GetMDomain(&found.m.low, &found.m.high);
  resolution->get_XYResolution(VARIANT_FALSE, &found.xyResolution);
  resolution->get_ZResolution(VARIANT_FALSE, &found.zResolution);
  resolution->get_MResolution(&found.mResolution);
  tolerance->get_XYTolerance(&found.xyTolerance);
  tolerance->get_ZTolerance(&found.zTolerance);
  tolerance->get_MTolerance(&found.mTolerance);
  return found;
}

// Settings that make no sense, from a damaged file, are refused by the reference and stay as they were.
void apply(const Settings& settings, ISpatialReference* reference) {
  const auto resolution = query<ISpatialReferenceResolution>(reference);
  const auto tolerance = query<ISpatialReferenceTolerance>(reference);
  if (!resolution || !tolerance) return;
  const auto isSet = [](double value) { return !std::isnan(value); };
  reference->SetDomain(settings.x.low, settings.x.high, settings.y.low, settings.y.high);
  if (isSet(settings.z.low)) reference->SetZDomain(settings.z.low, settings.z.high);
  if (isSet(settings.m.low)) reference->SetMDomain(settings.m.low, settings.m.high);
  if (isSet(settings.xyResolution)) resolution->put_XYResolution(VARIANT_FALSE, settings.xyResolution);
  if (isSet(settings.zResolution)) resolution->put_ZResolution(VARIANT_FALSE, settings.zResolution);
  if (isSet(settings.mResolution)) resolution->put_MResolution(settings.mResolution);
  if (isSet(settings.xyTolerance)) tolerance->put_XYTolerance(settings.xyTolerance);
  if (isSet(settings.zTolerance)) tolerance->put_ZTolerance(settings.zTolerance);
  if (isSet(settings.mTolerance)) tolerance->put_MTolerance(settings.mTolerance);
}

bool isSame(Settings a, Settings b) {
  const auto first = a.all(), second = b.all();
  for (std::size_t i = 0; i < first.size(); ++i) {
    if (*first[i] != *second[i] && !(std::isnan(*first[i]) && std::isnan(*second[i]))) return false;
  }
  return true;
}

}  // namespace

void writeReferenceSettings(GeoPackageStore& store, std::wstring_view dataset, ISpatialReference* reference,
                            std::int32_t id) {
  Database& database = store.database();
  if (!store.hasOwnTables()) return;
  database.prepare("DELETE FROM qiro_references WHERE table_name = ?").bind(1, dataset).run();
  Settings settings = settingsOf(reference);
  if (!reference || isSame(settings, settingsOf(store.reference(id).get()))) return;
  Statement enter =
      database.prepare("INSERT INTO qiro_references VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)");
  enter.bind(1, dataset);
  int parameter = 2;
  for (const double* value : settings.all()) {
    if (!std::isnan(*value)) enter.bind(parameter, *value);
    ++parameter;
  }
  enter.run();
}

ComPtr<ISpatialReference> withReferenceSettings(GeoPackageStore& store, std::wstring_view dataset,
                                                const ComPtr<ISpatialReference>& reference) {
  if (!store.hasOwnTables()) return reference;
  Statement find = store.database().prepare(
      "SELECT x_min, x_max, y_min, y_max, z_min, z_max, m_min, m_max, xy_resolution, z_resolution, "
      "m_resolution, xy_tolerance, z_tolerance, m_tolerance FROM qiro_references WHERE table_name = ?");
  if (!find.bind(1, dataset).step()) return reference;
  Settings settings;
  int column = 0;
  for (double* value : settings.all()) {
    const Cell cell = find.cell(column++);
    if (cell.kind == Cell::Kind::real) *value = cell.real;
  }
  // Shapes of no known place on earth have a range and a precision too.
  auto own = reference ? cloneOf(reference) : create<ISpatialReference>(CLSID_UnknownCoordinateSystem);
  if (own) apply(settings, own.get());
  return own ? own : reference;
}

}  // namespace qiro::store
