/*
 * Keeps running figures for a row of numbers, so that count, sum, extremes, mean and deviation are
 * ready without a second pass. The values themselves are stored only if the constructor was told
 * so, because Median and Mode sort a copy of them at each call.
 */
#include "platform/math/statistics.h"

#include <algorithm>
#include <cmath>

namespace qiro {

// Welford's method: the distances from the mean stay exact for large numbers that lie close together.
void Statistics::AddValue(double value) {
  minimum_ = count_ ? std::min(minimum_, value) : value;
  maximum_ = count_ ? std::max(maximum_, value) : value;
  ++count_;
  sum_ += value;
  const double distance = value - mean_;
  mean_ += distance / static_cast<double>(count_);
  // One factor is the distance from the old mean, the other from the new: after 2, adding 4 gives
  // 2 * (4 - 3) = 2, the sum of the squares around 3.
  squares_ += distance * (value - mean_);
  if (keepsValues_) values_.push_back(value);
}

double Statistics::StandardDeviation() const {
  if (count_ < 2) return count_ ? 0 : kNone;
  return std::sqrt(squares_ / static_cast<double>(count_ - 1));
}

double Statistics::Median() const {
  if (values_.empty()) return kNone;
  std::vector<double> sorted = values_;
  std::sort(sorted.begin(), sorted.end());
  const std::size_t middle = sorted.size() / 2;
  // Halved before they are added, so that two huge values do not overflow.
  return sorted.size() % 2 ? sorted[middle] : sorted[middle - 1] / 2 + sorted[middle] / 2;
}

double Statistics::Mode() const {
  std::vector<double> sorted = values_;
  std::sort(sorted.begin(), sorted.end());
  double mode = kNone;
  std::ptrdiff_t most = 0;
  for (auto first = sorted.begin(); first != sorted.end();) {
    const auto next = std::upper_bound(first, sorted.end(), *first);
    // Only a longer run wins, so that the smallest value keeps a tie.
    if (next - first > most) most = next - first, mode = *first;
    first = next;
  }
  return mode;
}

}  // namespace qiro
