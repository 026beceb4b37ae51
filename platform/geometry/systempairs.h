// For the files behind coordinatesystem.h: what a thread found out about pairs of systems.
#pragma once

#include <array>
#include <map>
#include <optional>

#include "platform/geometry/chosentransformations.h"
#include "platform/geometry/coordinatesystem.h"

namespace qiro {

// Systems are told apart by their numbers: comparing two definitions takes far longer than transforming a
// shape.
template <class Value, class Make>
Value& rememberedFor(const CoordinateSystem& a, const CoordinateSystem& b, Make make) {
  thread_local std::map<std::array<std::uint64_t, 3>, Value> known;
  const std::array key{a.number(), b.number(), ChosenTransformations::number()};
  if (const auto found = known.find(key); found != known.end()) return found->second;
  // Systems come from data too: what is remembered must not grow with them for ever.
  if (known.size() > 1000) known.clear();
  return known.emplace(key, make()).first->second;
}

[[noreturn]] void failToShow(WKSPoint at, const CoordinateSystem& to);
// The vertices with their heights, where those change or places lie in space; nothing when they stay what they
// are.
std::optional<Shape> withNewHeights(const Shape& shape, const CoordinateSystem& from,
                                    const CoordinateSystem& to);

}  // namespace qiro
