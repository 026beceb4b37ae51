// Values that are chosen from others: CASE, coalesce, nullif. In files a chosen value is what it is, a number
// in one row and a text in the next; on a server all of them have one type. So mixed ones are compared one by
// one:
//
//   coalesce(NAME, 0) = 0     CASE WHEN NAME IS NOT NULL THEN NAME = 0 ELSE 0 = 0 END
#pragma once

#include "platform/geodatabase/store/conditionfunctions.h"

namespace qiro::store::postgres {

bool isChoice(const Expression& value);
std::vector<const Expression*> resultsOf(const Expression& choice);  // without NULL
// A column or a cast turns what it is compared with into its own type. What was chosen does not.
Expression withoutOwnType(Expression value);
// The same as CASE WHEN … with an ELSE. The comparisons that this makes go through `fit`.
Expression plainChoice(Expression choice, const std::function<void(Expression&)>& fit);
// `change` gets each result of a plain choice, also NULL.
void changeResults(Expression& choice, const std::function<void(Expression&)>& change);

}  // namespace qiro::store::postgres
