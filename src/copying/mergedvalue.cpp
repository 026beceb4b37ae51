#include "src/copying/mergedvalue.h"

#include <algorithm>
#include <cmath>

#include "qiro/copying/fieldrules.h"

namespace qiro {

bool MergedValue::keepsText() const {
  const bool smallerOrGreater = rule_ == qiroGPFieldMapMergeRuleMin || rule_ == qiroGPFieldMapMergeRuleMax;
  return rule_ == qiroGPFieldMapMergeRuleJoin || (smallerOrGreater && outputIsText_);
}

void MergedValue::add(const Variant& value) {
  if (value.isEmpty()) return;
  if (keepsText()) return addText(ConvertVariantToString(value));
  switch (rule_) {
    case qiroGPFieldMapMergeRuleFirst:
      if (value_.isEmpty()) value_ = value;
      return;
    case qiroGPFieldMapMergeRuleLast:
      value_ = value;
      return;
    case qiroGPFieldMapMergeRuleCount:
      ++count_;
      return;
    case qiroGPFieldMapMergeRuleMin:
    case qiroGPFieldMapMergeRuleMax:
    case qiroGPFieldMapMergeRuleStdDev:
    case qiroGPFieldMapMergeRuleMean:
    case qiroGPFieldMapMergeRuleMedian:
    case qiroGPFieldMapMergeRuleSum:
    case qiroGPFieldMapMergeRuleMode:
    case qiroGPFieldMapMergeRuleRange:
      return addNumber(value.number());
    default:  // no rule: the first source counts
      if (count_++ == 0) value_ = value;
  }
}

void MergedValue::addText(const String& text) {
  const bool first = count_++ == 0;
  if (rule_ == qiroGPFieldMapMergeRuleJoin) {
    if (!first) text_ += delimiter_;
    text_ += text;
    return;
  }
  const int order = text_.view().compare(text.view());
  const bool better = rule_ == qiroGPFieldMapMergeRuleMin ? order > 0 : order < 0;
  if (first || text_.IsEmpty() || better) text_ = text;
}

void MergedValue::addNumber(double value) {
  ++count_;
  minimum_ = count_ == 1 ? value : std::min(minimum_, value);
  maximum_ = count_ == 1 ? value : std::max(maximum_, value);
  sum_ += value;
  const double distance = value - mean_;  // stays exact where sums of squares would not
  mean_ += distance / count_;
  squares_ += distance * (value - mean_);
  if (rule_ == qiroGPFieldMapMergeRuleMedian || rule_ == qiroGPFieldMapMergeRuleMode)
    values_.push_back(value);
}

double MergedValue::standardDeviation() const { return std::sqrt(squares_ / count_); }

double MergedValue::median() {
  std::ranges::sort(values_);
  const std::size_t middle = values_.size() / 2;
  return values_.size() % 2 ? values_[middle] : (values_[middle - 1] + values_[middle]) / 2;
}

// The smallest of the values that are there most often.
double MergedValue::mode() {
  std::ranges::sort(values_);
  double best = values_.front();
  std::ptrdiff_t most = 0;
  for (auto at = values_.begin(); at != values_.end();) {
    const auto next = std::upper_bound(at, values_.end(), *at);
    if (next - at > most) most = next - at, best = *at;
    at = next;
  }
  return best;
}

Variant MergedValue::result() {
  if (keepsText()) return Variant(text_);
  switch (rule_) {
    case qiroGPFieldMapMergeRuleCount:
      return Variant(count_);
    case qiroGPFieldMapMergeRuleSum:
      return Variant(sum_);
    case qiroGPFieldMapMergeRuleMean:
      return Variant(count_ ? sum_ / count_ : 0.0);
    case qiroGPFieldMapMergeRuleFirst:
    case qiroGPFieldMapMergeRuleLast:
      return value_;
    default:
      break;
  }
  if (count_ == 0) return Variant::null();
  switch (rule_) {
    case qiroGPFieldMapMergeRuleMin:
      return Variant(minimum_);
    case qiroGPFieldMapMergeRuleMax:
      return Variant(maximum_);
    case qiroGPFieldMapMergeRuleStdDev:
      return Variant(standardDeviation());
    case qiroGPFieldMapMergeRuleMedian:
      return Variant(median());
    case qiroGPFieldMapMergeRuleMode:
      return Variant(mode());
    case qiroGPFieldMapMergeRuleRange:
      return Variant(maximum_ - minimum_);
    default:
      return value_;
  }
}

}  // namespace qiro
