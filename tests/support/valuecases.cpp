/*
 * Checks one parameter value class at a time against the texts of its ValueCase. Each check builds
 * its own values, so they can run in any order. What is expected is mostly a second value built
 * afresh from the same case, compared through IClone, so that a value is not measured against
 * itself. Stored forms and damaged streams go through the helpers of storedform.h.
 */
#include "tests/support/valuecases.h"

#include <gtest/gtest.h>

#include <ostream>
#include <stdexcept>

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/messages.h"
#include "platform/os/files.h"
#include "tests/support/storedform.h"

namespace qiro::test {
namespace {

String textOf(IGPValue* value) {
  BString text;
  EXPECT_EQ(value->GetAsText(text.out()), S_OK);
  return text.c_str();
}

bool isEmpty(IGPValue* value) {
  VARIANT_BOOL empty = VARIANT_FALSE;
  EXPECT_EQ(value->IsEmpty(&empty), S_OK);
  return empty != VARIANT_FALSE;
}

bool isEqual(IGPValue* a, IGPValue* b) {
  VARIANT_BOOL equal = VARIANT_FALSE;
  EXPECT_EQ(query<IClone>(a)->IsEqual(query<IClone>(b).get(), &equal), S_OK);
  return equal != VARIANT_FALSE;
}

ComPtr<IGPValue> valueFrom(const ValueCase& value, const wchar_t* text) {
  auto made = create<IGPValue>(value.classId);
  // A fatal assertion cannot leave a function that returns a value, so a missing class throws, and
  // GoogleTest reports that as a failure of the test.
  if (!made) throw std::runtime_error("the class is not registered");
  EXPECT_EQ(made->SetAsText(text, nullptr), S_OK) << toUtf8(text);
  return made;
}

ComPtr<IGPValue> filled(const ValueCase& value) {
  auto made = valueFrom(value, value.text);
  // The text comes first, and `fill` adds to it what the text cannot say.
  if (value.fill) value.fill(*made.get());
  return made;
}

}  // namespace

std::ostream& operator<<(std::ostream& out, const ValueCase& value) { return out << toUtf8(value.dataType); }

void expectTextGoesRound(const ValueCase& value) {
  // The value goes from new through filled to emptied, and the first and last states must look
  // alike: empty, with no text.
  const auto made = create<IGPValue>(value.classId);
  ASSERT_TRUE(made) << "the class is not registered";
  EXPECT_TRUE(isEmpty(made.get()));
  EXPECT_EQ(textOf(made.get()), L"");

  ASSERT_EQ(made->SetAsText(value.text, nullptr), S_OK);
  EXPECT_FALSE(isEmpty(made.get()));
  EXPECT_EQ(toUtf8(textOf(made.get()).view()), toUtf8(value.text));
  EXPECT_TRUE(isEqual(made.get(), valueFrom(value, value.text).get()));
  EXPECT_FALSE(isEqual(made.get(), valueFrom(value, value.other).get()));
  // A filled value must differ from a new one, too, and not just from one with another text.
  EXPECT_FALSE(isEqual(made.get(), create<IGPValue>(value.classId).get()));

  ComPtr<IGPDataType> type;
  ASSERT_EQ(made->get_DataType(type.out()), S_OK);
  ASSERT_TRUE(type) << "no factory knows its data type";
  EXPECT_EQ(toUtf8(dataTypeName(type.get()).view()), toUtf8(value.dataType));
  ComPtr<IGPValue> ofType;
  // The second way to a value, through its data type, must lead to an equal one.
  ASSERT_EQ(type->CreateValue(value.text, ofType.out()), S_OK);
  EXPECT_TRUE(isEqual(made.get(), ofType.get()));

  EXPECT_EQ(made->Empty(), S_OK);
  EXPECT_TRUE(isEmpty(made.get()));
  EXPECT_EQ(textOf(made.get()), L"");
}

void expectWrongTextChangesNothing(const ValueCase& value) {
  // A class that takes every text has nothing to check here.
  if (!value.wrong) return;
  const auto made = filled(value);
  ComPtr<IGPMessage> message;
  // The result is left aside: what counts is that a message comes and that it is an error.
  made->SetAsText(value.wrong, message.out());
  ASSERT_TRUE(message) << "nobody is told why";
  VARIANT_BOOL error = VARIANT_FALSE;
  message->IsError(&error);
  EXPECT_TRUE(error);
  // Both the old text and what `fill` had set must have survived the refusal.
  EXPECT_TRUE(isEqual(made.get(), filled(value).get()));
}

void expectCopiesAreTheirOwn(const ValueCase& value) {
  const auto made = filled(value);
  const auto copy = cloneOf(made);
  ASSERT_TRUE(copy);
  EXPECT_FALSE(isSameObject(made, copy));
  EXPECT_TRUE(isEqual(made.get(), copy.get()));
  EXPECT_EQ(textOf(copy.get()), textOf(made.get()));
  // The change is made to the copy, then looked for in both: the copy must differ now, and the
  // original must still equal a fresh value.
  copy->SetAsText(value.other, nullptr);
  EXPECT_FALSE(isEqual(made.get(), copy.get()));
  EXPECT_TRUE(isEqual(made.get(), filled(value).get())) << "a change of the copy reached the value";
}

void expectStoredFormsGoRound(const ValueCase& value) {
  // A new, empty value has to make the journey as well as a filled one.
  for (const auto& made : {filled(value), create<IGPValue>(value.classId)}) {
    const Bytes bytes = storedForm(made.get());
    const auto fromStream = query<IGPValue>(fromStoredForm(bytes));
    ASSERT_TRUE(fromStream);
    EXPECT_TRUE(isEqual(made.get(), fromStream.get()));
    // Storing it again must give the same bytes, which also shows a difference that IsEqual passes
    // over.
    EXPECT_EQ(storedForm(fromStream.get()), bytes);
    const auto fromXml = query<IGPValue>(throughXml(made.get()));
    ASSERT_TRUE(fromXml);
    EXPECT_TRUE(isEqual(made.get(), fromXml.get()));
    EXPECT_EQ(isEmpty(made.get()), isEmpty(fromXml.get()));
  }
}

void expectDamagedStreamsAreRefused(const ValueCase& value) {
  // The filled value is used, so that what `fill` sets is cut and altered as well.
  expectDamageIsHarmless(storedForm(filled(value).get()));
}

}  // namespace qiro::test
