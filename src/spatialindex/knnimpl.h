// The state of a nearest-neighbour index, and how its parts fail.
#pragma once

#include "platform/os/clock.h"
#include "qiro/spatialindex/knnindex.h"
#include "src/spatialindex/featureindex.h"

namespace qiro {

// What one search asks for.
struct KNN_index_base::Wanted {
  std::function<bool(Geometry_index::Feature)> excludes;
  bool anyWithin = false;  // not the nearest ones
  int count = 0;
  double within = 0;
};

// Collects features until it is finished, then answers searches.
class KNN_index_base::Impl final : public Geometry_index::Cancel_tracker {
 public:
  Impl(Progress* progress, bool geodesic) : progress_(progress), geodesic_(geodesic) {}
  ~Impl();

  void setWorkingReference(ISpatialReference* reference);
  void add(std::int32_t id, std::int16_t part, IGeometry* geometry);
  void finish();

  template <class Result>
  std::vector<Result> search(IGeometry* query, const Wanted& wanted);

  void check() override;
  void addFeatures(std::uint64_t count) override;
  bool isGeodesic() const { return geodesic_; }

 private:
  // The geometry's shape in the system of the index; `made` holds it when it had to be projected.
  const Shape* shapeIn(IGeometry* geometry, Shape& made) const;
  Geometry_index::Feature_index& features();

  static constexpr std::uint32_t kPollInterval = 250;  // milliseconds

  Progress* progress_;
  bool geodesic_;
  enum class State { adding, finishing, finished } state_ = State::adding;
  double tolerance_ = 0.001;                        // things that are nearer to each other are in one place
  std::shared_ptr<const CoordinateSystem> system_;  // null until a feature has one
  std::unique_ptr<Geometry_index::Feature_index> features_;
  std::uint64_t featuresDone_ = 0;
  PollClock cancelClock_{kPollInterval}, reportClock_{kPollInterval};
};

// Runs the steps of a public call: whatever fails leaves it as the index's exception.
template <class Steps>
auto knnCall(Steps steps) {
  try {
    return steps();
  } catch (const KNN_index_base::Exception&) {
    throw;
  } catch (const Failure& failure) {
    throw KNN_index_base::Exception{failure};
  } catch (const HRESULT code) {
    throw KNN_index_base::Exception{{code, {}}};
  }
}

}  // namespace qiro
