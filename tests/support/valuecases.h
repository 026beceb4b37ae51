// One road for every parameter value class: through its text, a copy, a stream, a document, comparison,
// and streams that are cut or damaged. A new class is one line in the table of
// tests/framework/values_test.cpp.
#pragma once

#include <iosfwd>

#include "platform/gp/value.h"

namespace qiro::test {

struct ValueCase {
  CLSID classId;
  const wchar_t* dataType;            // the name of its data type
  const wchar_t* text;                // a text that it takes, and gives back
  const wchar_t* other;               // a text of a different value
  const wchar_t* wrong = nullptr;     // a text that it refuses; null when it takes every text
  void (*fill)(IGPValue&) = nullptr;  // sets what the text does not say
};

// Names the case where a test fails.
std::ostream& operator<<(std::ostream& out, const ValueCase& value);

void expectTextGoesRound(const ValueCase& value);
void expectWrongTextChangesNothing(const ValueCase& value);
void expectCopiesAreTheirOwn(const ValueCase& value);
void expectStoredFormsGoRound(const ValueCase& value);  // in a stream and in XML
void expectDamagedStreamsAreRefused(const ValueCase& value);

}  // namespace qiro::test
