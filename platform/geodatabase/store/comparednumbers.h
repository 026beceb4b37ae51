// Numbers beside texts in conditions, the same in every store:
//
//   PLZ = 01067              a number beside a text is the text as it was written
//   POP = '567'              a text beside a number is the number
//   PLZ > 50000, POP < 'x'   refused: letter by letter 104 comes before 9
//   min(PLZ, 5), PHOTO > 5   refused
//   coalesce(ZONE, 0) = 5    where a row has a text it is the text, where it has a number the number
//
// Fields of both kinds are equal where the text is the number.
#pragma once

#include "platform/geodatabase/store/conditionwords.h"

namespace qiro::store {

bool isConstant(const Expression& value);  // written out: nothing of it is data

enum class By : std::uint8_t { equality, order };

// Bytes and shapes are equal to no text or number, and before or behind all of them.
void refuseBytes(const Expression& one, const Expression& other, const ConditionWords& words);

// Gives each of two values the form in which it meets the other, or refuses them.
void compareNumbers(Expression& one, Expression& other, By by, const ConditionWords& words);

// Of =, <> and IN: what is a number in one row and a text in the next is compared with both.
void compareInBothForms(Expression& operation);

}  // namespace qiro::store
