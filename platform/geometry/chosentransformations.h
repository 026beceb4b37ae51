// Transformations between datums that somebody has chosen, in place of those that are best for the area.
//
//   const ChosenTransformations chosen(transformationsNamed(L"ED50 to WGS 84 (18)"));
//
// Until the end of the scope this thread, and all that work for it, take them wherever they lie on the way from one coordinate system
// to another, in either direction. Between other datums nothing changes.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/com/caller.h"
#include "platform/geometry/coordinatesystem.h"

namespace qiro {

// The register's names of those in a list like "ED50 to WGS 84 (18); NAD27 to NAD83 (4)". Throws a Failure
// that names the one that is not known, or whose grid is not installed.
std::vector<std::string> transformationsNamed(std::wstring_view list);

// Those that lead from one system to another, the best for the area first, each as a text for the function
// above. Empty where the datums are the same or nothing is known between them; without their grids they are
// left out.
std::vector<std::wstring> transformationsBetween(const CoordinateSystem& from, const CoordinateSystem& to);

class ChosenTransformations {
 public:
  explicit ChosenTransformations(std::vector<std::string> names);

  // What all threads take that have chosen none themselves.
  static void setForProcess(std::vector<std::string> names);
  static const std::vector<std::string>& current();
  // The same for the same names; 0 for none. What is remembered about two systems holds for one choice.
  static std::uint64_t number();

 private:
  const OfCaller<const std::vector<std::string>>::Scope scope_;
};

// The way on which the chosen ones lie, for other libraries that transform: a text of PROJ, in the order of
// axes of the two systems. Empty when none of them does.
std::string chosenWay(const CoordinateSystem& from, const CoordinateSystem& to);

}  // namespace qiro
