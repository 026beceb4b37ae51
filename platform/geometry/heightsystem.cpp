/*
 * Gives a system the heights that another one names. withHeightsOf first settles the cases that
 * need no new text, then parses both sides with PROJ; combined() joins them, and the WKT of the
 * result goes back through CoordinateSystem::fromText. Where nothing can be joined, the places'
 * own WKT is used.
 */
#include "platform/geometry/heightsystem.h"

#include <proj.h>
#include <proj_experimental.h>

#include "platform/geometry/projobjects.h"

namespace qiro {
namespace {

// Null where no system has such places and such heights.
ProjObject combined(PJ* places, PJ* heights) {
  PJ_CONTEXT* const context = projContext();
  if (!places || !heights) return nullptr;
  // Heights that come without a compound add a third axis to geographic places only; projected
  // places get null here.
  if (proj_get_type(heights) != PJ_TYPE_COMPOUND_CRS)  // above the ellipsoid
    return ProjObject(proj_get_type(places) == PJ_TYPE_GEOGRAPHIC_2D_CRS
                          ? proj_crs_promote_to_3D(context, nullptr, places)
                          : nullptr);
  // In a compound, part 0 holds the places and part 1 the heights.
  const ProjObject vertical(proj_crs_get_sub_crs(context, heights, 1));
  const std::string name = std::string(proj_get_name(places)) + " + " + proj_get_name(vertical.get());
  return ProjObject(proj_create_compound_crs(context, name.c_str(), places, vertical.get()));
}

}  // namespace

std::shared_ptr<const CoordinateSystem> withHeightsOf(const CoordinateSystem* origin,
                                                      std::shared_ptr<const CoordinateSystem> system) {
  const std::string heights = origin ? origin->withHeights() : std::string();
  if (!system || system->withHeights() == heights) return system;
  if (origin && system->sameAs(*origin)) return CoordinateSystem::fromText(origin->whole());
  PJ_CONTEXT* const context = projContext();
  const ProjObject whole =
      combined(ProjObject(proj_create(context, system->wkt2().c_str())).get(),
               ProjObject(heights.empty() ? nullptr : proj_create(context, heights.c_str())).get());
  // PROJ owns this text through `whole`, so `whole` must outlive its use below.
  const char* const text = whole ? proj_as_wkt(context, whole.get(), PJ_WKT2_2019, nullptr) : nullptr;
  return CoordinateSystem::fromText(text ? text : system->wkt2());
}

}  // namespace qiro
