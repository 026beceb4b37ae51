// LocationSearch: finds the input features that stand in a relationship to selecting features.
//
//   LocationSearch search(input, selecting, {LocationMethod::within, 0, tolerance}, progress);
//   search.run();
//   search.pairs()                 // ascending, each once
//
// Of the selecting side it holds the boxes, 50 bytes a feature, and shapes as long as they fit. The input
// side streams past: what meets a box waits, and is tested in large loads, selecting feature by selecting
// feature. So only one of them is ready for tests at a time, and shapes that did not fit are read once a
// load. Coarse pictures of the polygons of either side decide the easy cases before, and boxes that are near
// enough. Where one hit is enough an input meets few selecting features at first, and more when these do not
// select it: many features in one place cost little.
#pragma once

#include <optional>

#include "platform/geometry/boxindex.h"
#include "src/overlay/locationprogress.h"
#include "src/overlay/locationside.h"
#include "src/overlay/polygongrid.h"
#include "src/overlay/relationship.h"
#include "src/overlay/shapepool.h"

namespace qiro {

// In points; one takes 16 bytes.
struct LocationLimits {
  std::size_t held = 8'000'000;  // of selecting shapes
  std::size_t load = 4'000'000;  // of inputs that wait for their test
};

class LocationSearch {
 public:
  // `area`: features outside of it take no part; empty for everywhere.
  LocationSearch(LocationSide& input, LocationSide& selecting, const Relationship& relationship,
                 const WKSEnvelope& area, LocationProgress& progress, const LocationLimits& limits = {});

  // Either every related pair, or one for each input feature that has any.
  void run(bool allPairs);
  const std::vector<RelatedRows>& pairs() const { return pairs_; }

 private:
  static constexpr std::uint32_t kNotHeld = 0xFFFFFFFF;
  struct Candidate {
    std::uint32_t selecting;  // position of its box
    std::uint32_t input;      // position in the load
  };
  struct Input {  // its shape has the same number in loadShapes_
    WKSEnvelope box;
    RowNumber row;
    std::uint32_t asked = 0;  // of the selecting boxes that meet it
    std::uint32_t most = 8;   // to be tested in the next round
    bool selected = false;
    bool isDone = false;  // no more selecting boxes meet it
  };

  void readSelecting();
  PolygonGrid pictureSelecting();
  PolygonGrid pictureLoad();
  WKSEnvelope reachOf(WKSEnvelope box) const;
  bool mayRelate(const WKSEnvelope& input, const WKSEnvelope& selecting) const;
  bool isSurelyNear(const WKSEnvelope& input, const WKSEnvelope& selecting) const;
  void meet(Input& input);  // finds the next selecting features for it, or selects it at once
  void load(Input input);
  void testLoad();
  void testCandidates(const PolygonGrid& picture);
  void test(const Shape& selecting, std::span<const Candidate> candidates);
  void testLarge();
  bool isLarge(const Candidate& candidate) const;

  LocationSide& input_;
  LocationSide& selecting_;
  Relationship relationship_;
  bool ofCentres_ = false;
  Surroundings surroundings_;
  std::optional<Relationship> converse_;
  WKSEnvelope area_;
  LocationProgress& progress_;
  LocationLimits limits_;
  bool allPairs_ = false;

  std::vector<RowNumber> rows_;  // of the selecting features, ascending
  std::vector<WKSEnvelope> boxes_;
  std::vector<std::uint32_t> shapes_;  // numbers in heldShapes_, or kNotHeld
  ShapePool heldShapes_;
  std::vector<Input> load_;
  ShapePool loadShapes_;
  std::vector<Candidate> candidates_;
  std::vector<Candidate> large_;  // whose input is made ready in place of the selecting feature
  std::optional<BoxIndex> tree_;  // of the selecting boxes
  std::vector<std::uint32_t> met_;
  Shape selectingShape_, inputShape_;  // under test
  std::vector<RelatedRows> pairs_;
};

}  // namespace qiro
