// Statistics: what can be said of a row of numbers.
//
//   Statistics lengths(true);
//   for (const double length : all) lengths.AddValue(length);
//   lengths.Median();
//
// Without numbers every answer but Count and Sum is "not a number".
#pragma once

#include <cstddef>
#include <limits>
#include <vector>

namespace qiro {

class Statistics {
 public:
  // Median and Mode need the values themselves to be kept; without them they are "not a number".
  explicit Statistics(bool keepValues = false) : keepsValues_(keepValues) {}

  void AddValue(double value);

  std::size_t Count() const { return count_; }
  double Sum() const { return sum_; }
  double Minimum() const { return minimum_; }
  double Maximum() const { return maximum_; }
  double Mean() const { return count_ ? mean_ : kNone; }
  double StandardDeviation() const;  // of a sample; 0 for a single value
  double Median() const;             // of an even count the mean of the middle two
  double Mode() const;               // the smallest of the values that are the most frequent

 private:
  static constexpr double kNone = std::numeric_limits<double>::quiet_NaN();

  bool keepsValues_;
  std::vector<double> values_;
  std::size_t count_ = 0;
  double sum_ = 0, mean_ = 0, squares_ = 0;  // squares of the distances from the mean
  double minimum_ = kNone, maximum_ = kNone;
};

}  // namespace qiro
