// Several source values on their way into one output field, combined by a merge rule.
//
//   MergedValue merged(rule, delimiter, outputIsText);
//   for (…) merged.add(value);           // changed to the kind of the output field; nulls are left out
//   const Variant result = merged.result();
#pragma once

#include <vector>

#include "platform/gp/fieldvalues.h"
#include "platform/text/variantvalue.h"

namespace qiro {

class MergedValue {
 public:
  MergedValue(std::int32_t rule, const String& delimiter, bool outputIsText)
      : rule_(rule), delimiter_(delimiter), outputIsText_(outputIsText) {}

  void add(const Variant& value);
  // Without any value: null, but 0 for sum, mean and count, and an empty text for texts.
  Variant result();

 private:
  bool keepsText() const;
  void addText(const String& text);
  void addNumber(double value);
  double standardDeviation() const;
  double median();
  double mode();

  std::int32_t rule_;
  const String& delimiter_;
  bool outputIsText_;

  Variant value_ = Variant::null();
  String text_;
  std::int32_t count_ = 0;
  double minimum_ = 0, maximum_ = 0, sum_ = 0, mean_ = 0, squares_ = 0;
  std::vector<double> values_;  // of the rules that look at all of them
};

}  // namespace qiro
