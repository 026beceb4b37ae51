/*
 * Tests the helpers by which tools read and write parameter values, settings, units and row
 * values. Each test builds its input from type names and texts, wraps it in variables, parameters,
 * arrays or settings, hands it to a static helper and compares what comes back. Many cases are
 * about input that is empty, missing or of the wrong type, where a helper has to give a fixed
 * default instead of leaving the caller with old data. The tests share no state, so they can run
 * in any order.
 */
#include "tests/toolbase/fixture.h"

#include <cmath>

#include "platform/geodatabase/dataelement.h"
#include "platform/geometry/geometry.h"
#include "qiro/support/gpenvconstants.h"

namespace qiro {
namespace {

using namespace test;

// Puts a value into a variable. VARIANT_TRUE is -1 and not 1, so the bool is translated and not
// simply converted.
ComPtr<IGPVariable> variableOf(const ComPtr<IGPValue>& value, bool derived) {
  const auto variable = create<IGPVariable>(CLSID_GPVariable);
  variable->putref_Value(value.get());
  variable->put_Derived(derived ? VARIANT_TRUE : VARIANT_FALSE);
  return variable;
}

TEST(ToolValues, AreFoundThroughParametersAndVariables) {
  const auto five = valueOf(L"GPLong", L"5");
  const auto variable = variableOf(five, true);
  // The value 5 now lies two layers deep, in a variable that is in a parameter. UnpackGPValue has
  // to go through both.
  const auto parameter = parameterOf(L"n", L"GPLong", query<IGPValue>(variable));
  for (const auto& [element, expected] : {std::pair{query<IUnknown>(parameter), true},
                                          {query<IUnknown>(five), false},
                                          {query<IUnknown>(variable), true}}) {
    ComPtr<IGPValue> value;
    // Starts with the opposite of what is expected, so a helper that leaves the flag alone fails
    // the test.
    bool derived = !expected;
    EXPECT_EQ(GPFunctionBase::UnpackGPValue(element.get(), value.out(), &derived), S_OK);
    EXPECT_EQ(textOf(value), L"5");
    EXPECT_EQ(derived, expected);
  }
}

TEST(ToolValues, GivePlainTypesOrTheirDefault) {
  // Four entries: a number, a number without content, an integer, and an empty slot. Index 9, used
  // below, lies beyond the end.
  const auto values = arrayOf<IUnknown>({query<IUnknown>(valueOf(L"GPDouble", L"2.5")),
                                         query<IUnknown>(valueOf(L"GPDouble", nullptr)),
                                         query<IUnknown>(valueOf(L"GPLong", L"7")), ComPtr<IUnknown>()});
  double real = -1;
  std::int32_t whole = -1;
  bool flag = true;
  BString text(L"before");
  EXPECT_TRUE(GPFunctionBase::GetDoubleValue(values.get(), 0, &real));
  EXPECT_EQ(real, 2.5);
  // An empty value, an empty slot and an index out of range are all treated alike: the answer is
  // false and the number becomes 0. The 2.5 of the read before must not survive.
  for (const std::int32_t index : {1, 3, 9}) {
    EXPECT_FALSE(GPFunctionBase::GetDoubleValue(values.get(), index, &real));
    EXPECT_EQ(real, 0);
  }
  EXPECT_TRUE(GPFunctionBase::GetLongValue(values.get(), 2, &whole));
  EXPECT_EQ(whole, 7);
  // An integer is not turned into text. The read fails, and the old word is gone afterwards.
  EXPECT_FALSE(GPFunctionBase::GetBSTRValue(values.get(), 2, text.out()));
  EXPECT_TRUE(text.IsEmpty());
  EXPECT_FALSE(GPFunctionBase::GetBooleanValue(values.get(), 2, &flag));
  // A failed read of a flag ends with true here, where a failed read of a number gives 0. A caller
  // who wants false as default has to look at the returned answer.
  EXPECT_TRUE(flag);
}

// A variable hands out copies of its value: changing one in place would change nothing.
TEST(ToolValues, SettersReachTheVariableBehindAParameter) {
  const auto variable = variableOf(valueOf(L"GPLong", L"5"), false);
  const auto values = arrayOf<IGPParameter>({parameterOf(L"n", L"GPLong", query<IGPValue>(variable))});
  // The setter meets a parameter whose value is a variable. The 8 can be read back only if the
  // changed value was stored in the variable again.
  GPFunctionBase::SetLongValue(values.get(), 0, 8);
  std::int32_t read = 0;
  EXPECT_TRUE(GPFunctionBase::GetLongValue(values.get(), 0, &read));
  EXPECT_EQ(read, 8);
}

TEST(ToolValues, AreNotGivenWithoutRoomForThem) {
  EXPECT_FALSE(GPFunctionBase::GetDoubleValue(create<IArray>(CLSID_Array).get(), 0, nullptr));
  GPFunctionBase::GetMemoryLimits(nullptr, nullptr, nullptr);
}

TEST(ToolValues, CopiedArraysKeepTheirLength) {
  ComPtr<IArray> copy;
  // The second element is an object that has no copy. Its slot stays in the new array but is
  // empty, so the elements after such a one keep their index, and the call still succeeds.
  const auto values = arrayOf<IUnknown>(
      {query<IUnknown>(valueOf(L"GPLong", L"5")), query<IUnknown>(create<ITrackCancel>(CLSID_TrackCancel))});
  EXPECT_EQ(PlainTool::CloneArray(values.get(), copy.out()), S_OK);
  EXPECT_EQ(countOf(copy.get()), 2);
  EXPECT_EQ(textOf(elementAt<IGPValue>(copy.get(), 0)), L"5");
  EXPECT_FALSE(elementAt<IUnknown>(copy.get(), 1));
}

TEST(ToolSettings, AreReadByKindWithTheirDefaults) {
  const auto settings = environments({{L"tilingThreshold", L"4096"},
                                      {L"resamplingMethod", L"bilinear"},
                                      {L"cellSize", L"30"},
                                      {L"qualifiedFieldNames", L"false"}});
  std::int32_t low = 0, high = 0;
  double x = 0;
  GPFunctionBase::GetMemoryLimits(settings.get(), &low, &high);
  // No lower limit is among the settings, so it becomes -1. The variable started with 0, which
  // shows that the default was written.
  EXPECT_EQ(low, -1);
  EXPECT_EQ(high, 4096);
  EXPECT_EQ(GPFunctionBase::GetRasterEnvResampleType(settings.get()), RSP_BilinearInterpolation);
  const auto cell = GPFunctionBase::GetCellsize(settings.get());
  ASSERT_TRUE(cell);
  cell->get_X(&x);
  EXPECT_EQ(x, 30);
  EXPECT_FALSE(GPFunctionBase::GetBooleanEnv(settings.get(), L"qualifiedFieldNames"));

  // A number that is not set comes back as NaN. It is unequal even to itself, so std::isnan is
  // needed to notice it. Whole numbers use -1 for the same purpose.
  EXPECT_TRUE(std::isnan(GPFunctionBase::GetDoubleEnv(settings.get(), L"outputZValue")));
  EXPECT_EQ(GPFunctionBase::GetLongEnv(settings.get(), L"noSuchSetting"), -1);
  EXPECT_FALSE(GPFunctionBase::GetCellsize(environments().get()));
  // Without any settings each helper has its own fixed answer, and for overwriting that answer is
  // yes.
  EXPECT_EQ(GPFunctionBase::GetRasterEnvNoData(nullptr), L"NONE");
  EXPECT_EQ(GPFunctionBase::GetOverwriteOutputs(nullptr), VARIANT_TRUE);
}

TEST(ToolSettings, AnExtentIsProjectedWithoutChangingTheSetting) {
  const auto settings = environments({{GPEnvConstants::c_extent, L"10 45 11 46"}});
  ComPtr<IGPEnvironment> setting;
  ComPtr<IGPValue> value;
  ComPtr<IEnvelope> given;
  qiroGPExtentEnum kind = qiroGPExtentUnion;
  settings->FindEnvironment(GPEnvConstants::c_extent, setting.out());
  setting->get_Value(value.out());
  query<IGPExtent>(value)->GetExtent(&kind, given.out());
  ASSERT_TRUE(given);
  // The four numbers of the text say nothing about their coordinate system. They are declared as
  // degrees here and put back, so that GetAOI has a system to project from.
  query<IGeometry>(given)->putref_SpatialReference(spatialReferenceOf(4326).get());
  query<IGPExtent>(value)->PutExtent(kind, given.get());

  double xMin = 0, yMin = 0, xMax = 0, yMax = 0;
  const auto area = GPFunctionBase::GetAOI(settings.get(), spatialReferenceOf(3857).get());
  ASSERT_TRUE(area);
  area->QueryCoords(&xMin, &yMin, &xMax, &yMax);
  // On the sphere of this projection one degree of longitude is 6378137 * pi / 180, about
  // 111319.49 metres, so 10 degrees lie at 1113194.9.
  EXPECT_NEAR(xMin, 1113194.9, 1);
  // Asked without a target system, the extent must still begin at 10. Had the first call projected
  // the envelope of the setting in place, this would be about 1113195.
  const auto again = GPFunctionBase::GetAOI(settings.get(), nullptr);
  again->QueryCoords(&xMin, &yMin, &xMax, &yMax);
  EXPECT_EQ(xMin, 10);
  EXPECT_EQ(GPFunctionBase::GetAOIType(settings.get()), qiroGPExtentGiven);
}

TEST(ToolUnits, ConvertDistancesAndAreasForACoordinateSystem) {
  const auto feet = spatialReferenceOf(2232), degrees = spatialReferenceOf(4326),
             metres = spatialReferenceOf(32632);
  ASSERT_TRUE(feet && degrees && metres);
  // This system measures in US survey feet of 0.3048006096 metres, so 1000 metres become about
  // 3280.83. With an unknown unit, or as a plain integer, a number is taken to be in the units of
  // the system already. A string gives 0.
  EXPECT_NEAR(
      GPFunctionBase::GetLinearDistanceFromSR(valueOf(L"GPLinearUnit", L"1 Kilometers").get(), feet.get()),
      1000 / 0.3048006096, 1e-3);
  EXPECT_EQ(GPFunctionBase::GetLinearDistanceFromSR(valueOf(L"GPLinearUnit", L"3 Unknown").get(), feet.get()),
            3);
  EXPECT_EQ(GPFunctionBase::GetLinearDistanceFromSR(valueOf(L"GPLong", L"25").get(), feet.get()), 25);
  EXPECT_EQ(GPFunctionBase::GetLinearDistanceFromSR(valueOf(L"GPString", L"25").get(), feet.get()), 0);

  bool unitless = true;
  EXPECT_NEAR(GPFunctionBase::GetAreaAndConvert(valueOf(L"GPArealUnit", L"1 SquareKilometers").get(),
                                                metres.get(), false, &unitless),
              1e6, 1e-6);
  EXPECT_FALSE(unitless);
  // The system is in degrees, which have no fixed size on the ground. The answer is in square
  // metres all the same: 1 hectare gives 10000.
  EXPECT_NEAR(GPFunctionBase::GetAreaAndConvert(valueOf(L"GPArealUnit", L"1 Hectares").get(), degrees.get(),
                                                true, &unitless),
              1e4, 1e-6);
}

TEST(ToolUnits, AnEqualAreaSystemThatCannotBeBuiltIsAFailure) {
  ComPtr<IProjectedCoordinateSystem> system;
  const auto geographic = query<IGeographicCoordinateSystem>(spatialReferenceOf(4326));
  EXPECT_EQ(GPFunctionBase::CreateEqualAreaPCS(geographic.get(), 20, 40, system.out()), S_OK);
  EXPECT_TRUE(system);
  EXPECT_TRUE(FAILED(GPFunctionBase::CreateEqualAreaPCS(nullptr, 20, 40, system.out())));
  // The pointer held the system of the first call. After a failure it has to be empty, so that
  // nobody uses the old one by mistake.
  EXPECT_FALSE(system);
}

TEST(ToolRows, SplitValuesByRatio) {
  Variant number(8), text(L"8");
  // The number becomes 8 * 0.25 = 2.0. A text stays as it is, even when it reads as a number.
  GPFunctionBase::UpdateValueByRatio(number, 0.25, true);
  GPFunctionBase::UpdateValueByRatio(text, 0.25, true);
  EXPECT_EQ(number, Variant(2.0));
  EXPECT_EQ(text, Variant(L"8"));
}

TEST(ToolRows, AValueOutsideItsChoicesBecomesTheFirstOne) {
  ComPtr<IGPCodedValueDomain> choices;
  ASSERT_EQ(GPFunctionBase::MakeBooleanDomain(L"KEEP", L"DROP", choices.out()), S_OK);
  const auto values = arrayOf<IGPParameter>({parameterOf(L"a", L"GPString", valueOf(L"GPString", L"other"))});
  const auto words = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
  words->AddStringCode(L"ONE", L"ONE");
  words->AddStringCode(L"TWO", L"TWO");
  // "other" is not among the codes and becomes ONE, the first that was added. TWO is the second
  // code and has to stay, which shows that valid values are not reset.
  for (const auto& [before, after] : {std::pair{L"other", L"ONE"}, {L"TWO", L"TWO"}}) {
    GPFunctionBase::SetBSTRValue(values.get(), 0, before);
    GPFunctionBase::UpdateValue(values.get(), 0, words.get());
    BString text;
    GPFunctionBase::GetBSTRValue(values.get(), 0, text.out());
    EXPECT_EQ(text, after);
    ComPtr<IGPDomain> domain;
    elementAt<IGPParameter>(values.get(), 0)->get_Domain(domain.out());
    EXPECT_TRUE(domain);
  }
}

}  // namespace
}  // namespace qiro
