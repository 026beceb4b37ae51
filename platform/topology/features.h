// The features of an overlay, as its client brings them.
//
//   features.find(1, box);
//   while (features.next(1)) {
//     auto feature = features.load(1);                    // its shape, only when it is needed
//     if (features.isReady(*feature)) …                   // checked, and with its outline
//   }
#pragma once

#include <deque>
#include <set>

#include "platform/topology/cover.h"
#include "platform/topology/engine.h"
#include "platform/topology/outline.h"

namespace qiro::topology {

// A call of the client has failed: it ends the run.
struct ClientFailure {
  HRESULT code;
};
inline void checkClient(HRESULT code) {
  if (FAILED(code)) throw ClientFailure{code};
}

// Beyond it lies no place of any map, but infinity and what others write where there is no value.
inline constexpr double kFarthest = 1e15;
inline bool isSomewhere(WKSPoint at) { return std::fabs(at.X) < kFarthest && std::fabs(at.Y) < kFarthest; }
inline bool isSomewhere(const WKSEnvelope& box) {
  return isSomewhere(WKSPoint{box.XMin, box.YMin}) && isSomewhere(WKSPoint{box.XMax, box.YMax});
}

struct Feature : TE_Feature {
  WKSEnvelope box;
  std::shared_ptr<const Outline> outline;  // of lines and polygons, once they are ready
  std::shared_ptr<const Cover> cover;      // made when points are first held against it
  bool isReady = false, leftOut = false;

  int dimension() const { return shape.dimension(); }
  // The room that it takes, in corners: a row that comes along takes much more than a point.
  std::size_t weight() const { return shape.size() + (row ? 40 : 4); }
};

class Features {
 public:
  // `room`: the points of large features that are kept for the tiles to come.
  Features(TE_Client& client, std::size_t room) : client_(client), room_(room) {}

  void find(std::int32_t input, const WKSEnvelope& box);
  // Leaves out, and tells, what lies nowhere: at infinity, or where others put what has no place.
  bool next(std::int32_t input);
  const WKSEnvelope& box() const { return box_; }  // of the one found last
  std::int32_t id() const { return id_; }
  std::unique_ptr<Feature> load(std::int32_t input);

  // A feature that no client has.
  static std::unique_ptr<Feature> made(Shape&& polygon);

  // Checks a feature once. A polygon that crosses itself is repaired, and the client told; false for a
  // feature of which nothing is left.
  bool isReady(Feature& feature);
  const Cover& coverOf(Feature& feature);
  void leaveOut(Feature& feature, const wchar_t* why);

 private:
  void repair(Feature& feature, const std::wstring& fault);
  void keep(const Feature& feature);
  void complain(std::int32_t input, std::int32_t id, const std::wstring& why);

  TE_Client& client_;
  std::size_t room_;
  std::deque<Feature> kept_;  // the latest last
  std::size_t keptPoints_ = 0;
  std::int32_t id_ = 0;
  WKSEnvelope box_;
  std::set<std::pair<std::int32_t, std::int32_t>> told_;  // tiles may meet a feature again
};

}  // namespace qiro::topology
