/*
 * Collects the values of several sources and turns them into one output value by a merge rule. The
 * constructor settles whether values are kept as text; add then stores each one as text, as a
 * single value or as a number, and result reads that state without changing it. Nulls are skipped
 * before count_ grows, so count_ tells result whether there was any value.
 */
#include "src/copying/mergedvalue.h"

#include "qiro/copying/fieldrules.h"

namespace qiro {

// The delimiter is held by reference, so the caller's string must outlive this object.
MergedValue::MergedValue(std::int32_t rule, const String& delimiter, VARTYPE output)
    : rule_(rule),
      delimiter_(delimiter),
      keepsText_(
          rule == qiroGPFieldMapMergeRuleJoin ||
          (output == VT_BSTR && (rule == qiroGPFieldMapMergeRuleMin || rule == qiroGPFieldMapMergeRuleMax))),
      isDate_(output == VT_DATE),
      numbers_(rule == qiroGPFieldMapMergeRuleMedian || rule == qiroGPFieldMapMergeRuleMode) {}

bool MergedValue::add(const Variant& value) {
  if (value.isEmpty()) return true;
  ++count_;
  if (keepsText_) return addText(ConvertVariantToString(value)), true;
  switch (rule_) {
    case qiroGPFieldMapMergeRuleLast:
      value_ = value;
      return true;
    case qiroGPFieldMapMergeRuleCount:
      return true;
    case qiroGPFieldMapMergeRuleMin:
    case qiroGPFieldMapMergeRuleMax:
    case qiroGPFieldMapMergeRuleStdDev:
    case qiroGPFieldMapMergeRuleMean:
    case qiroGPFieldMapMergeRuleMedian:
    case qiroGPFieldMapMergeRuleSum:
    case qiroGPFieldMapMergeRuleMode:
    case qiroGPFieldMapMergeRuleRange: {
      // The change is made on a copy. The text 12 becomes the number 12, while abc cannot be
      // changed and gives false.
      Variant number(value);
      if (FAILED(number.ChangeType(VT_R8))) return false;
      numbers_.AddValue(number.dblVal);
      return true;
    }
    default:  // the first source counts, also without a rule
      if (value_.isEmpty()) value_ = value;
      return true;
  }
}

void MergedValue::addText(const String& text) {
  if (rule_ == qiroGPFieldMapMergeRuleJoin) {
    // Asks for the count, not for an empty text_: an empty first value and then b, joined by a
    // comma, give ",b".
    if (count_ > 1) text_ += delimiter_;
    text_ += text;
    return;
  }
  const int order = text_.view().compare(text.view());
  const bool better = rule_ == qiroGPFieldMapMergeRuleMin ? order > 0 : order < 0;
  if (count_ == 1 || text_.IsEmpty() || better) text_ = text;
}

Variant MergedValue::result() const {
  if (keepsText_) return Variant(text_);
  if (rule_ == qiroGPFieldMapMergeRuleCount) return Variant(count_);
  // Has to come before sum and mean: without values these give 0 for numbers, but a date stays
  // null.
  if (count_ == 0 && isDate_) return Variant::null();
  if (rule_ == qiroGPFieldMapMergeRuleSum) return Variant(numbers_.Sum());
  if (rule_ == qiroGPFieldMapMergeRuleMean) return Variant(count_ ? numbers_.Mean() : 0.0);
  // The rules below have no answer for nothing, so numbers_ is not asked.
  if (count_ == 0) return Variant::null();
  switch (rule_) {
    case qiroGPFieldMapMergeRuleMin:
      return Variant(numbers_.Minimum());
    case qiroGPFieldMapMergeRuleMax:
      return Variant(numbers_.Maximum());
    case qiroGPFieldMapMergeRuleStdDev:
      return Variant(numbers_.StandardDeviation());
    case qiroGPFieldMapMergeRuleMedian:
      return Variant(numbers_.Median());
    case qiroGPFieldMapMergeRuleMode:
      return Variant(numbers_.Mode());
    case qiroGPFieldMapMergeRuleRange:
      return Variant(numbers_.Maximum() - numbers_.Minimum());
    default:
      return value_;
  }
}

}  // namespace qiro
