#include "platform/carto/classbreaks.h"

#include <algorithm>
#include <cmath>

#include "platform/carto/renderer.h"
#include "platform/com/answer.h"

namespace qiro {
namespace {

using raster::Distribution;
using raster::ValueCount;

// The functions below answer the largest values of all classes but the last; what does not rise is taken out
// afterwards.
using Breaks = std::vector<double>;

Breaks withoutEnds(const Breaks& breaks) { return {breaks.begin() + 1, breaks.end() - 1}; }

Breaks equalInterval(const Distribution& all, std::int32_t classes) {
  return withoutEnds(equalBreaks(all.minimum, all.maximum, classes));
}
Breaks quantile(const Distribution& all, std::int32_t classes) {
  return withoutEnds(quantileBreaks(all, classes));
}

// Classes one deviation wide around the mean; the outer ones take the rest.
Breaks standardDeviation(const Distribution& all, std::int32_t classes) {
  Breaks breaks;
  for (std::int32_t i = 1; i < classes; ++i) {
    const double at = all.mean + (i - classes / 2.0) * all.deviation;
    if (at > all.minimum && at < all.maximum) breaks.push_back(at);
  }
  return breaks;
}

// Each class is wider than the one before by the same factor, which is chosen so that the cells are spread
// most evenly.
Breaks geometricalInterval(const Distribution& all, std::int32_t classes) {
  const auto breaksFor = [&](double factor) {
    Breaks breaks;
    const double whole = std::pow(factor, classes) - 1;
    for (std::int32_t i = 1; i < classes; ++i)
      breaks.push_back(all.minimum + (all.maximum - all.minimum) * (std::pow(factor, i) - 1) / whole);
    return breaks;
  };
  // The sum of the squares of the classes' counts: least when all are alike.
  const auto unevenness = [&](const Breaks& breaks) {
    double sum = 0, inClass = 0;
    auto next = breaks.begin();
    for (const ValueCount& one : all.values) {
      for (; next != breaks.end() && one.value > *next; ++next) sum += inClass * inClass, inClass = 0;
      inClass += static_cast<double>(one.count);
    }
    return sum + inClass * inClass;
  };
  Breaks best = equalInterval(all, classes);
  double least = unevenness(best);
  for (int step = -32; step <= 32; ++step) {
    if (step == 0) continue;
    Breaks breaks = breaksFor(std::exp2(step / 8.0));
    if (const double sum = unevenness(breaks); sum < least) least = sum, best = std::move(breaks);
  }
  return best;
}

// The classes with the least squares of distances from their means, exactly: the best end of each class is
// found for all beginnings at once, halving the search each time, because it never moves backwards.
class NaturalBreaks {
 public:
  explicit NaturalBreaks(const Distribution& all) : values_(all.values), sums_(values_.size() + 1) {
    // Distances from the mean, so that large numbers lose nothing.
    for (std::size_t i = 0; i < values_.size(); ++i) {
      const double value = values_[i].value - all.mean, count = static_cast<double>(values_[i].count);
      sums_[i + 1] = {sums_[i].count + count, sums_[i].value + count * value,
                      sums_[i].square + count * value * value};
    }
  }
  Breaks operator()(std::int32_t wanted) {
    const std::size_t size = values_.size();
    const std::size_t classes = std::min(static_cast<std::size_t>(wanted), size);
    std::vector<double> costs(size + 1);
    for (std::size_t end = 1; end <= size; ++end) costs[end] = cost(0, end);
    std::vector<std::vector<std::uint32_t>> starts(classes);  // of the last class, by class and end
    for (std::size_t number = 1; number < classes; ++number) {
      std::vector<double> next(size + 1);
      starts[number].resize(size + 1);
      search({number, costs, next, starts[number]}, number + 1, size, number, size - 1);
      costs = std::move(next);
    }
    Breaks breaks;
    std::size_t end = size;
    for (std::size_t number = classes - 1; number > 0; --number) {
      end = starts[number][end];
      breaks.push_back(values_[end - 1].value);
    }
    std::ranges::reverse(breaks);
    return breaks;
  }

 private:
  struct Sums {
    double count = 0, value = 0, square = 0;
  };
  struct Round {
    std::size_t number;  // of classes before the last one
    const std::vector<double>& before;
    std::vector<double>& costs;
    std::vector<std::uint32_t>& starts;
  };

  double cost(std::size_t first, std::size_t end) const {
    const double count = sums_[end].count - sums_[first].count;
    const double value = sums_[end].value - sums_[first].value;
    return sums_[end].square - sums_[first].square - value * value / count;
  }
  // Ends from `low` to `high`, whose last class begins between `first` and `last`.
  void search(const Round& round, std::size_t low, std::size_t high, std::size_t first,
              std::size_t last) const {
    if (low > high) return;
    const std::size_t end = (low + high) / 2;
    std::size_t best = first;
    double least = std::numeric_limits<double>::infinity();
    for (std::size_t start = std::max(first, round.number); start <= std::min(last, end - 1); ++start) {
      const double sum = round.before[start] + cost(start, end);
      if (sum < least) least = sum, best = start;
    }
    round.costs[end] = least;
    round.starts[end] = static_cast<std::uint32_t>(best);
    search(round, low, end - 1, first, best);
    search(round, end + 1, high, best, last);
  }

  const std::vector<ValueCount>& values_;
  std::vector<Sums> sums_;
};
Breaks naturalBreaks(const Distribution& all, std::int32_t classes) { return NaturalBreaks(all)(classes); }

struct Method {
  const CLSID& id;
  Breaks (*breaks)(const Distribution& all, std::int32_t classes);
};
constexpr Method kMethods[] = {
    {CLSID_Quantile, quantile},
    {CLSID_NaturalBreaks, naturalBreaks},
    {CLSID_NaturalBreaksOld, naturalBreaks},
    {CLSID_GeometricalInterval, geometricalInterval},
    {CLSID_StandardDeviation, standardDeviation},
    {CLSID_EqualInterval, equalInterval},
};
const Method* find(REFCLSID id) {
  const auto* const found =
      std::ranges::find_if(kMethods, [&](const Method& method) { return method.id == id; });
  return found == std::end(kMethods) ? nullptr : found;
}

}  // namespace

std::vector<double> classBreaks(REFCLSID id, const Distribution& values, std::int32_t classes) {
  const Method* const method = find(id);
  if (!method) throw Failure{E_INVALIDARG, L"There is no such method of classification."};
  if (classes < 1) throw Failure{E_INVALIDARG, L"A classification needs at least one class."};
  if (values.values.empty()) throw Failure{E_INVALIDARG, L"There are no values to classify."};
  std::vector<double> breaks = {values.minimum};
  for (const double largest : method->breaks(values, classes)) {
    const bool isFirst = breaks.size() == 1;
    if ((isFirst ? largest >= breaks.back() : largest > breaks.back()) && largest < values.maximum)
      breaks.push_back(largest);
  }
  breaks.push_back(values.maximum);
  return breaks;
}

std::vector<double> equalBreaks(double minimum, double maximum, std::int32_t classes) {
  std::vector<double> breaks;
  for (std::int32_t i = 0; i < classes; ++i) breaks.push_back(minimum + (maximum - minimum) * i / classes);
  breaks.push_back(maximum);
  return breaks;
}

std::vector<double> quantileBreaks(const Distribution& all, std::int32_t classes) {
  std::vector<double> breaks = {all.minimum};
  auto value = all.values.begin();
  std::int64_t upToValue = value->count;
  for (std::int32_t i = 1; i < classes; ++i) {
    while (upToValue * classes < i * all.count) upToValue += (++value)->count;
    breaks.push_back(value->value);  // several times, when it fills several classes
  }
  breaks.push_back(all.maximum);
  return breaks;
}

}  // namespace qiro
