// Several source values on their way into one output field, combined by a merge rule.
//
//   MergedValue merged(rule, delimiter, typeOfOutput);
//   for (…) if (!merged.add(value)) …    // changed to the kind of the output field; nulls are left out
//   const Variant result = merged.result();
#pragma once

#include "platform/gp/fieldvalues.h"
#include "platform/math/statistics.h"
#include "platform/text/variantvalue.h"

namespace qiro {

class MergedValue {
 public:
  MergedValue(std::int32_t rule, const String& delimiter, VARTYPE output);

  bool add(const Variant& value);  // false for a text that the rule would have to calculate with
  // Without any value: null, but 0 for sum, mean and count of numbers, and an empty text for texts.
  Variant result() const;

 private:
  void addText(const String& text);

  std::int32_t rule_;
  const String& delimiter_;
  bool keepsText_;
  bool isDate_;

  Variant value_ = Variant::null();
  String text_;
  std::int32_t count_ = 0;
  Statistics numbers_;
};

}  // namespace qiro
