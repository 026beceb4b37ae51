// What the shapes of features have beside x and y. Of each one's coordinates the first place tells it.
#include "platform/json/events.h"
#include "platform/json/jsonobjects.h"
#include "platform/server/jsonfeatures.h"

namespace qiro {
namespace {

// Follows the JSON by its depth: the array of features is level 1, a feature 2 and its geometry 3.
// Results gather over all features.
class PlaceValuesOfAll final : public JsonEvents {
 public:
  PlaceValues values() const { return values_; }

  bool onNull() override { return countNumber(); }
  bool onBoolean(bool value) override {
    if (isInGeometry_ && level_ == kGeometry && name_ == "hasM") hasM_ = value;
    return true;
  }
  bool onInteger(std::int64_t) override { return countNumber(); }
  bool onReal(double) override { return countNumber(); }
  bool onText(std::string&) override { return true; }
  bool onName(std::string& name) override {
    if (level_ == kFeature) isInGeometry_ = name == "geometry";
    if (level_ == kGeometry) name_.swap(name);
    return true;
  }
  bool beginObject() override { return ++level_, true; }
  bool beginArray() override { return ++level_, true; }
  // Judged at the geometry's end, since "hasM" may follow the coordinates. Three numbers mean a z,
  // or with "hasM" an m alone; four mean both. False is returned once both are found, as nothing
  // later could change that.
  bool endObject() override {
    if (--level_ == kFeature && isInGeometry_) {
      values_.z = values_.z || numbers_ > (hasM_ ? 3 : 2);
      values_.m = values_.m || hasM_ || numbers_ == 4;
      numbers_ = 0, hasM_ = hasPlace_ = false;
    }
    return !values_.z || !values_.m;
  }
  // The first array to close after a number was counted is the first place; the places after it
  // are not counted.
  bool endArray() override { return hasPlace_ = numbers_ > 0, --level_, true; }

 private:
  static constexpr int kFeature = 2, kGeometry = 3;  // an object in an array, and the one within

  // Nulls count too, because they hold a number's place.
  bool countNumber() {
    if (isInGeometry_ && level_ > kGeometry && name_ == "coordinates" && !hasPlace_) ++numbers_;
    return true;
  }

  PlaceValues values_;
  int level_ = 0, numbers_ = 0;
  bool isInGeometry_ = false, hasM_ = false, hasPlace_ = false;
  std::string name_;
};

}  // namespace

PlaceValues placeValuesIn(IJSONArray& features) {
  std::string written;
  PlaceValuesOfAll all;
  readJson(json::arrayText(features, written), all);
  return all.values();
}

}  // namespace qiro
