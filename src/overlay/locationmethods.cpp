// The relationships by name and number, and what each takes.
#include "platform/com/errorinfo.h"
#include "platform/text/string.h"
#include "qiro/overlay/selectbylocation.h"
#include "src/overlay/locationmessages.h"
#include "src/overlay/relationship.h"

namespace qiro::GP_SBL {
namespace {

// Ties the name of a relationship to its number and to its use of a distance. SelectionMethod
// searches by name, EnableSearchDistance by number.
struct MethodInfo {
  const wchar_t* name;
  std::int32_t method;
  int distance;  // 0: none; 1: may have one; 2: is about one
};
// Number 15 has two names. A search by number stops at the first, so rows that share a number must
// agree on the distance.
constexpr MethodInfo kMethods[] = {{L"Intersect", 0, 1},
                                   {L"Intersect_3D", 1, 1},
                                   {L"Within_A_Distance", 2, 2},
                                   {L"Within_A_Distance_3D", 3, 2},
                                   {L"Contains", 4, 1},
                                   {L"Completely_Contains", 5, 0},
                                   {L"Contains_Clementini", 6, 0},
                                   {L"Within", 7, 1},
                                   {L"Completely_Within", 8, 0},
                                   {L"Within_Clementini", 9, 0},
                                   {L"Are_Identical_To", 10, 0},
                                   {L"Boundary_Touches", 11, 0},
                                   {L"Share_A_Line_Segment_With", 12, 0},
                                   {L"Crossed_By_The_Outline_Of", 13, 0},
                                   {L"Have_Their_Center_In", 14, 1},
                                   {L"Closest", 15, 1},
                                   {L"CLOSEST_OLD_DBG", 15, 1},
                                   {L"Within_A_Distance_Geodesic", 16, 2},
                                   {L"Closest_Geodesic", 17, 1}};

// Points, lines and areas in order; negative for what takes no part.
int rankOf(qiroGeometryType type) {
  constexpr int triangles = 22;  // no geometry of ours is one
  // Compared as int because one case is a plain number.
  switch (static_cast<int>(type)) {
    case qiroGeometryPoint:
    case qiroGeometryMultipoint:
      return 1;
    case qiroGeometryPolyline:
    case qiroGeometryRay:
      return 2;
    case qiroGeometryPolygon:
    case qiroGeometryEnvelope:
    case qiroGeometryMultiPatch:
      return 4;
    case triangles:
    case qiroGeometryTriangleStrip:
    case qiroGeometryTriangleFan:
      return 5;
    case qiroGeometrySphere:
      return 6;
    default:
      return -1;
  }
}

// Whether the relationship can hold between these kinds. Some take a distance.
bool holdsBetween(LocationMethod method, int input, int selecting, double distance) {
  // Exactly zero means no distance; a negative one counts as a distance.
  const bool without = distance == 0;
  switch (method) {
    case LocationMethod::contains:
      // An area can hold a line, 4 against 2. With a distance the input has to be an area, so a
      // line holding points is accepted only without one.
      return input >= selecting && (without || input >= 4);
    case LocationMethod::completelyContains:
      // Equal ranks are enough, but a point cannot completely contain anything, not even another
      // point.
      return without && input >= selecting && input > 1;
    case LocationMethod::containsClementini:
      return without && input >= selecting;
    case LocationMethod::within:
    case LocationMethod::withinClementini:
      return without && input <= selecting;
    case LocationMethod::completelyWithin:
      return without && input <= selecting && selecting > 1;
    case LocationMethod::identical:
      // Ranks are compared, not types, so a point may be matched with a multipoint, and a polygon
      // with an envelope.
      return without && input == selecting;
    case LocationMethod::boundaryTouches:
      // One side at least has to be more than points, since points have no boundary to touch.
      return without && (input > 1 || selecting > 1);
    case LocationMethod::shareALineSegment:
    case LocationMethod::crossedByTheOutline:
      // Both sides need a line or an outline.
      return without && input > 1 && selecting > 1;
    case LocationMethod::intersect:
    case LocationMethod::intersect3D:
    case LocationMethod::withinADistance:
    case LocationMethod::withinADistance3D:
    case LocationMethod::haveTheirCenterIn:
    case LocationMethod::closest:
    case LocationMethod::withinADistanceGeodesic:
    case LocationMethod::closestGeodesic:
      // These put no condition on the kinds or on the distance.
      return true;
  }
  return without;
}

// The comparisons below answer -1, 0 or 1; `order > 0` supplies the last two.
int sign(std::strong_ordering order) { return order < 0 ? -1 : order > 0; }

}  // namespace

// Case does not matter. An unknown name gives -1, which no row uses.
std::int32_t SelectByLocation::SelectionMethod(const wchar_t* name) {
  for (const MethodInfo& info : kMethods) {
    if (String(name).CompareNoCase(info.name) == 0) return info.method;
  }
  return -1;
}

int SelectByLocation::EnableSearchDistance(std::int32_t method) {
  const auto* const info = std::ranges::find(kMethods, method, &MethodInfo::method);
  // A number without a row answers 0, the same as a relationship that takes no distance.
  return info == std::end(kMethods) ? 0 : info->distance;
}

HRESULT SelectByLocation::OperationSupported(std::int32_t method, qiroGeometryType selectingType,
                                             qiroGeometryType inputType, double searchDistance) {
  SetErrorInfo(0, nullptr);  // what earlier calls have left is not about this one
  // Only polygons can be shrunk by a negative distance. This is tested first, so that the message
  // names the reason instead of a general refusal.
  if (searchDistance < 0 && selectingType != qiroGeometryPolygon)
    return refuse(LocationMessage::needsPolygons);
  // The input goes first here, although the parameters of this method name the selecting type
  // first. Swapped, "contains" would be judged as "within".
  const bool supported = holdsBetween(static_cast<LocationMethod>(method), rankOf(inputType),
                                      rankOf(selectingType), searchDistance);
  return supported ? S_OK : refuse(LocationMessage::notSupported);
}

// Orders pairs as they stand, in the form that a C sort expects.
int SelectByLocation::CompareRelationResultsLeft(const qiroRelationPair* a, const qiroRelationPair* b) {
  return sign(*a <=> *b);
}
int SelectByLocation::CompareRelationResultsRight(const qiroRelationPair* a, const qiroRelationPair* b) {
  // Both pairs are turned round before they are compared, so that `right` takes the place of
  // `left` in the order.
  return sign(qiroRelationPair{a->right, a->left} <=> qiroRelationPair{b->right, b->left});
}

}  // namespace qiro::GP_SBL
