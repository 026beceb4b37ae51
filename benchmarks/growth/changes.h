// What a piece of work changes in a geodatabase, as the SQL that SQLite was given for it. Run again for other
// names, it tells what SQLite needs by itself: without the questions, the objects and the lists above it.
//
//   RecordedChanges changes;                                // before the geodatabase is opened
//   changes.record([&] { place.createClass(L"places1", …); });
//   const double time = changes.timeOf(place, size, "places1");
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "benchmarks/places.h"

class RecordedChanges {
 public:
  RecordedChanges();
  ~RecordedChanges();
  RecordedChanges(const RecordedChanges&) = delete;
  RecordedChanges& operator=(const RecordedChanges&) = delete;

  void record(const std::function<void()>& work);
  // Once for each of so many names, which are `name` with another number.
  double timeOf(const qiro::Place& place, int times, const std::string& name) const;

 private:
  std::vector<std::string> statements_;
};
