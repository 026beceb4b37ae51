// JSON objects: what is read, kept and written. Python's own reader is the judge of the written texts.
#include "platform/json/json.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/os/utf8.h"
#include "platform/text/variantvalue.h"
#include "tests/support/environment.h"

namespace qiro::test {
namespace {

// Gives the object's text in UTF-8, or "failed" when ToText refuses. No object can be written as
// that word, since its text begins with a brace.
std::string written(IJSONObject* object) {
  BString text;
  return SUCCEEDED(object->ToText(0, text.out())) ? toUtf8(text.view()) : "failed";
}
ComPtr<IJSONObject> newObject() { return create<IJSONObject>(CLSID_JSONObject); }

// An empty result means that the text was parsed; otherwise it is the message of the Failure.
std::wstring refusal(const std::string& text) {
  try {
    parseJson(text);
    return L"";
  } catch (const Failure& failure) {
    return failure.words;
  }
}

TEST(Json, KeepsTextsAsTheyAre) {
  for (const char* const text : {
           R"({})",
           R"({"z":1,"a":-2.5,"m":null,"t":true,"f":false,"list":[1,[],{}, "x"],"o":{"z":0,"y":1e+300}})",
           R"({"real":5.0,"large":9007199254740993,"quote\"\\":"a\nb\u0001 Zürich 😀"})",
       }) {
    // The first text has one blank, before "x", and the writer puts none after a comma. So that
    // blank is taken out of what is expected; all else must come back character by character.
    std::string expected = text;
    if (const auto blank = expected.find(", \"x\""); blank != std::string::npos) expected.erase(blank + 1, 1);
    EXPECT_EQ(written(parseJson(text).get()), expected);
  }
  // A repeated name keeps its first place but takes the last value: a stays before b and becomes
  // 3.
  EXPECT_EQ(written(parseJson(R"({"a":1,"b":2,"a":3})").get()), R"({"a":3,"b":2})");
  EXPECT_EQ(quotedJson(L"say \"é\"\\"), L"\"say \\\"é\\\"\\\\\"");
}

TEST(Json, RefusesWhatIsNone) {
  // Among these are a leading zero, a byte that UTF-8 never has, a number beyond the range of a
  // double, and whole values that are no object.
  for (const char* const text : {"", "[1]", "5", "<html>", "{\"a\":1", "{\"a\":1}x", "{\"a\":01}",
                                 "{\"a\":\"\xFF\"}", "{\"a\":1e999}", "{'a':1}"}) {
    EXPECT_NE(refusal(text), L"") << text;
  }
  // The comma before the brace makes this text fail, and the message must not repeat values from
  // it, as a password may be among them.
  EXPECT_EQ(refusal("{\"password\":\"hunter2\",}").find(L"hunter2"), std::wstring::npos);

  const auto nested = [](int levels) {
    return "{\"a\":" + std::string(static_cast<std::size_t>(levels), '[') +
           std::string(static_cast<std::size_t>(levels), ']') + "}";
  };
  // The object around the arrays is a level too, so one array fewer than kMostJsonLevels still has
  // to pass.
  EXPECT_EQ(refusal(nested(kMostJsonLevels - 1)), L"");
  EXPECT_NE(refusal(nested(100000)).find(L"nested"), std::wstring::npos);

  const auto object = parseJson(R"({"kept":1})");
  // A Parse that fails must leave the former members in place.
  EXPECT_TRUE(FAILED(object->Parse(L"{\"a\":")));
  EXPECT_EQ(written(object.get()), R"({"kept":1})");
  // An object inside itself has no end, so writing it must fail. It is removed afterwards because
  // the object would otherwise hold a reference to itself and never be released.
  object->AddObject(L"itself", object.get());
  BString text;
  EXPECT_TRUE(FAILED(object->ToText(0, text.out())));
  object->Remove(L"itself");
}

TEST(Json, GivesMembersByKind) {
  const auto object = parseJson(
      R"({"n":7,"r":2.5,"t":"x","e":"","b":true,"o":{"i":1},"l":["p",2,{"q":3}],"null":null,"big":5e9})");
  std::int32_t whole = -1;
  VARIANT_BOOL truth = VARIANT_FALSE, found = VARIANT_FALSE;
  double real = -1;
  BString text;
  ComPtr<IJSONObject> inner = newObject();
  ComPtr<IJSONArray> list;

  EXPECT_EQ(object->GetLong(L"n", &whole, &found), S_OK);
  EXPECT_TRUE(whole == 7 && found);
  EXPECT_EQ(object->GetText(L"r", text.out(), &found), S_OK);
  EXPECT_EQ(text, L"2.5");
  EXPECT_EQ(object->GetBoolean(L"b", &truth, &found), S_OK);
  EXPECT_EQ(truth, VARIANT_TRUE);

  // What is not there leaves the caller's value, but no object.
  EXPECT_EQ(object->GetLong(L"N", &whole, &found), S_OK);
  EXPECT_TRUE(whole == 7 && !found);
  // This pointer is borrowed and has no reference of its own, inner still owns the object. It
  // starts as non-null so that the null below must come from the call.
  IJSONObject* kept = inner.get();
  EXPECT_EQ(object->GetObject(L"none", &kept, &found), S_OK);
  EXPECT_TRUE(!kept && !found);

  // None of these is a whole number of 32 bits: a text, a fraction, 5e9 (above 2147483647), an
  // object and a boolean.
  for (const wchar_t* const wrong : {L"t", L"r", L"big", L"o", L"b"})
    EXPECT_TRUE(FAILED(object->GetLong(wrong, &whole, &found))) << toUtf8(wrong);
  EXPECT_TRUE(FAILED(object->GetObject(L"t", inner.out(), &found)));
  EXPECT_TRUE(FAILED(object->GetText(L"o", text.out(), &found)));

  // A null member depends on the type asked for: NaN and found as a double, not found as a long, a
  // null pointer but found as an object.
  EXPECT_EQ(object->GetDouble(L"null", &real, &found), S_OK);
  EXPECT_TRUE(std::isnan(real) && found);
  EXPECT_EQ(object->GetLong(L"null", &whole, &found), S_OK);
  EXPECT_FALSE(found);
  EXPECT_EQ(object->GetObject(L"null", inner.out(), &found), S_OK);
  EXPECT_TRUE(!inner && found);

  EXPECT_EQ(object->GetArray(L"l", list.out(), &found), S_OK);
  EXPECT_EQ(list->GetText(1, text.out(), &found), S_OK);
  EXPECT_EQ(text, L"2");
  // Positions count from 0, so 3 is one past the end of the three elements: no error, just not
  // found.
  EXPECT_EQ(list->GetText(3, text.out(), &found), S_OK);
  EXPECT_FALSE(found);
  EXPECT_EQ(objectsIn(list.get()).size(), 1u);
  EXPECT_EQ(textIn(objectIn(object.get(), L"o").get(), L"i"), L"1");
  EXPECT_EQ(textIn(nullptr, L"i"), L"");
}

TEST(Json, TakesWhatIsAddedInItsOrder) {
  const auto object = newObject(), inner = newObject();
  const auto list = create<IJSONArray>(CLSID_JSONArray);
  // Rounded to two places, 0.30000000000000004 becomes 0.3 and 1234.999 becomes 1235, written
  // without trailing zeros.
  object->AddDoubleWithPrecision(L"x", 0.1 + 0.2, 2);
  object->AddDoubleWithPrecision(L"y", 1234.999, 2);
  object->AddDouble(L"nan", std::numeric_limits<double>::quiet_NaN());
  object->AddObject(L"shared", inner.get());
  object->AddArray(L"list", list.get());
  object->AddVariant(L"v", Variant(L"t"));
  object->AddVariant(L"same", Variant(inner.get()));
  // A DATE counts days from 1899-12-30, and 25569 is 1970-01-01. Half a day after that is 43200000
  // milliseconds.
  object->AddDate(L"date", 25569.5);
  // Before day 0 the fraction still counts forward: -1.25 is day -1 at six o'clock, thus -0.75
  // days on a straight scale. Less 25569 that makes -25569.75 days, or -2209226400000
  // milliseconds.
  object->AddDate(L"early", -1.25);
  object->AddNull(L"null");
  object->AddText(L"x2", L"\"");
  // Filled only after it was added: the object holds inner itself and no copy, so this member
  // shows under both "shared" and "same".
  inner->AddLong(L"later", 1);
  ComPtr<IJSONObject> element;
  list->AddNewObject(element.out());
  element->AddBoolean(L"b", VARIANT_TRUE);
  list->AddLong(4);
  // Replaces the NaN from above, which keeps its third place.
  object->AddLong(L"nan", 3);
  EXPECT_EQ(
      written(object.get()),
      R"({"x":0.3,"y":1235,"nan":3,"shared":{"later":1},"list":[{"b":true},4],"v":"t","same":{"later":1},)"
      R"("date":43200000,"early":-2209226400000,"null":null,"x2":"\""})");
  DATE date = 0;
  object->GetDate(L"early", &date, nullptr);
  EXPECT_DOUBLE_EQ(date, -1.25);
}

// Who nests values without end gets an error for the text, and no crash.
TEST(Json, IsReleasedHoweverDeepItIs) {
  auto array = create<IJSONArray>(CLSID_JSONArray);
  for (int i = 0; i < 300000; ++i) {
    const auto outer = create<IJSONArray>(CLSID_JSONArray);
    outer->AddArray(array.get());
    array = outer;
  }
  const auto object = newObject();
  object->AddArray(L"a", array.get());
  // From here the object alone holds the chain, so its release at the end of the test has to get
  // through all 300000 levels without running out of stack.
  array.reset();
  EXPECT_EQ(written(object.get()), "failed");
}

// Many members are found by their names, whatever is removed between.
TEST(Json, FindsEachOfManyMembers) {
  std::string text = "{";
  for (int i = 0; i < 100000; ++i)
    text += (i ? ",\"m" : "\"m") + std::to_string(i) + "\":" + std::to_string(i);
  text += "}";
  const auto object = parseJson(text);
  EXPECT_EQ(object->Remove(L"m500"), S_OK);
  EXPECT_EQ(object->Remove(L"m500"), S_FALSE);
  // The neighbours of the removed member and the last one would give wrong values if places found
  // by name were not kept in step with the removal.
  for (const int i : {0, 499, 501, 99999})
    EXPECT_EQ(textIn(object.get(), (L"m" + std::to_wstring(i)).c_str()), std::to_wstring(i));
  EXPECT_FALSE(hasMember(object.get(), L"m500"));
  object->AddLong(L"m7", 8);
  EXPECT_EQ(textIn(object.get(), L"m7"), L"8");
}

// Three letters of an answer may mean two hundred bytes here.
TEST(Json, TakesNoAnswerThatFillsTheMemory) {
  std::string text = R"({"ids":[0)";
  for (int i = 0; i < 5'000'000; ++i) text += ",{}";
  try {
    // Only "rows" may stay unread, so the five million objects in "ids" are really built and hit
    // the limit. Below, the same text passes when "ids" is the name left unread.
    parseJson(text + "]}", "rows");
    FAIL();
  } catch (const Failure& failure) {
    EXPECT_EQ(failure.code, E_OUTOFMEMORY);
  }
  EXPECT_TRUE(parseJson(text + "]}", "ids"));
}

TEST(Json, LeavesLargeArraysUnread) {
  // The brackets and the escaped quote inside strings must not end the array too early, and a
  // second "rows" lies deeper, in "b".
  const std::string text = R"( {"a":"]\"}","rows":[1,{"x":"}]"},[2]],"b":{"rows":[3]}})";
  const auto object = parseJson(text, "rows");
  EXPECT_EQ(jsonText(*object), text.substr(1));
  std::int32_t count = 0;
  EXPECT_EQ(arrayIn(object.get(), L"rows")->get_Count(&count), S_OK);
  EXPECT_EQ(count, 3);
  EXPECT_EQ(jsonText(*object), text.substr(1));
  // What is no JSON is found out when it is read, or at once.
  const auto damaged = parseJson(R"({"rows":[1,x]})", "rows");
  EXPECT_LT(arrayIn(damaged.get(), L"rows")->get_Count(&count), 0);
  for (const char* const bad : {R"({"rows":[1)", R"({"rows":[1]]})", R"({"rows")", "", "[1]", R"({"rows":)"})
    EXPECT_THROW(parseJson(bad, "rows"), Failure) << bad;
}

}  // namespace
}  // namespace qiro::test
