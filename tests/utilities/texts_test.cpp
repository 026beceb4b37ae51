/*
 * Checks conversions between numbers and texts: dataset types and units there and back, system
 * error codes to message numbers, and values picked out of tagged text.
 */
#include <gtest/gtest.h>

#include "qiro/utilities/systemerrors.h"
#include "qiro/utilities/tagvalues.h"
#include "qiro/utilities/typetexts.h"

namespace qiro {
namespace {

using namespace GeoprocessingUtil;

TEST(TypeTexts, GoThereAndBack) {
  for (int type = 2; type <= 30; ++type) {
    BString text;
    ConvertDTIntoString(static_cast<qiroDatasetType>(type), text.out());
    qiroDatasetType back = qiroDTContainer;
    ConvertStringIntoDT(text, &back);
    // Type 25 is the one exception: its text leads back to qiroDTAny.
    EXPECT_EQ(back, type == 25 ? qiroDTAny : type) << type;
  }
  qiroDatasetType type = qiroDTAny;
  ConvertStringIntoDT(L"featureclass", &type);
  EXPECT_EQ(type, qiroDTFeatureClass);
  for (int unit = 0; unit <= 12; ++unit) {
    EXPECT_EQ(ConvertXMLStringToUnits(ConvertUnitsToXMLString(static_cast<qiroUnits>(unit))), unit);
  }
  EXPECT_EQ(ConvertXMLStringToUnits(L"QIROMETERS"), qiroUnknownUnits);
  EXPECT_EQ(ConvertUnitsToXMLString(static_cast<qiroUnits>(13)), L"qiroUnknownUnits");
}

TEST(SystemErrors, HaveMessages) {
  // Code 35 has no message of its own and gets the general 61348, so the numbers after it move up
  // by one: 34 gives 60034, but 36 gives 60035.
  const std::pair<std::uint32_t, std::int32_t> cases[] = {
      {1, 60001},          {34, 60034},         {35, 61348},         {36, 60035},
      {0, 61348},          {0x8000FFFF, 60833}, {0x80004005, 60841}, {0x800F1000, 61347},
      {0x00030200, 61114}, {0x00080012, 61032}, {0xFFFFFFFF, 61348}};
  for (const auto& [code, message] : cases) {
    std::int32_t id = 0;
    EXPECT_EQ(GetSystemErrorMessage(static_cast<std::int32_t>(code), &id), S_OK);
    EXPECT_EQ(id, message) << code;
  }
}

TEST(TagValues, ComeOneByOne) {
  struct Case {
    const wchar_t *text, *tag, *value;
    int end;
  };
  // A tag counts only as a whole word followed by an equals sign, so b is not found in ab. The
  // position moves to the character that ended the value, 8 for the blank after x, becomes -1 at
  // the end of the text, and stays put when nothing is found.
  for (const Case& each : {Case{L"a=1;ab=2", L"b", L"", 0}, Case{L"name = x y", L"name", L"x", 8},
                           Case{L"KEY=Value", L"key", L"Value", -1}, Case{L"a  a=2;", L"a", L"2", 6},
                           Case{L"a=1", L"", L"", 0}, Case{L"a=;b=1", L"a", L"", 2}}) {
    int at = 0;
    String value(L"old");
    FindTagValue(at, each.text, each.tag, value);
    EXPECT_EQ(value, each.value) << String(each.text).GetByteLength();
    EXPECT_EQ(at, each.end);
  }
}

TEST(TagValues, ComeTogether) {
  std::vector<String> values;
  FindTagValues(L"b = two words ;a=1; ", {L"a", L"missing", L"B"}, values);
  // Here a value runs up to the next tag, so it keeps inner blanks and the semicolon. The order is
  // that of the tags asked for, with an empty entry for a missing one.
  EXPECT_EQ(values, (std::vector<String>{L"1;", L"", L"two words ;"}));
}

}  // namespace
}  // namespace qiro
