/*
 * Checks the texts that geoprocessing makes and reads: messages filled in from a format, times
 * found in a message's words, and the line that would run a tool. The message tests hand plain
 * strings to GeoprocessingUtil and compare what comes back. The command line test takes the
 * parameters of a tool found by name and replaces the first value again and again, so each
 * expected line rests on the value set just before it. The last test builds three parameters by
 * hand and asks which values one of them depends on.
 */
#include "platform/geodatabase/recordset.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/servicevalues.h"
#include "qiro/scripting/commandline.h"
#include "qiro/scripting/messagetexts.h"
#include "tests/toolbase/fixture.h"

namespace qiro {
namespace {

TEST(MessageTexts, TakeArgumentsAsTheirDirectivesWantThem) {
  // A number directive takes the digits at the front of its argument: "5x" gives 5, and "twelve"
  // gives 0. A directive beyond the two arguments gives 0 as well, so "%1, %2, %3" with 1 and 2
  // ends in 0. A percent sign that begins no directive stays as it is.
  const struct {
    const wchar_t *format, *first, *second, *expected;
  } cases[] = {{L"%1 of %2", L"3", L"7", L"3 of 7"},      {L"%1, %2, %3", L"1", L"2", L"1, 2, 0"},
               {L"%d rows", L"12", L"", L"12 rows"},      {L"%s: %d", L"roads", L"12", L"roads: 12"},
               {L"%d %s", L"twelve", L"12", L"0 12"},     {L"%1!d! in %2", L"5x", L"a", L"5 in a"},
               {L"100%% %s", L"sure", L"", L"100% sure"}, {L"50 % of %1", L"roads", L"", L"50 % of roads"},
               {L"%d, %d, %d", L"1", L"2", L"1, 2, 0"}};
  for (const auto& c : cases) {
    BString text;
    EXPECT_EQ(GeoprocessingUtil::GenerateMessage2Args(c.format, c.first, c.second, text.out()), S_OK);
    EXPECT_EQ(text, c.expected);
  }
  BString text;
  // An empty format is no error but S_FALSE. The form with one argument treats a missing second
  // one in the same way as above: "%d" becomes 0.
  EXPECT_EQ(GeoprocessingUtil::GenerateMessage1Args(L"", L"a", text.out()), S_FALSE);
  EXPECT_EQ(GeoprocessingUtil::GenerateMessage1Args(L"%s: %d rows", L"a", text.out()), S_OK);
  EXPECT_EQ(text, L"a: 0 rows");
}

TEST(MessageTexts, CarryTheirTime) {
  const std::pair<const wchar_t*, const wchar_t*> cases[] = {
      {L"Start Time: Tue Mar 05 10:11:12 2013", L"2013-03-05 10:11:12"},
      {L"Fri Dec 13 00:00:00 2013", L"2013-12-13"},
      {L"Tue Mar 05", L""},
      {L"no time", L""}};
  for (const auto& [words, expected] : cases) {
    const auto message = create<IGPMessageEdit>(CLSID_GPMessage);
    message->put_Description(words);
    Variant time;
    // An empty expected text stands for a message without a time: its first character is the
    // terminating zero, so the comparison wants false. A weekday, month and day without a year are
    // not enough.
    EXPECT_EQ(GeoprocessingUtil::ExtractMessageTime(query<IGPMessage>(message).get(), time), *expected != 0);
    EXPECT_EQ(time.text(), expected);
  }
}

// A table, and an order that depends on it.
struct Tool {
  static ComPtr<IArray> parameters(const wchar_t* table, const wchar_t* order) {
    const auto second = test::parameterOf(L"order", L"GPString", test::valueOf(L"GPString", order));
    // Names in_table in capitals, so the search for it must not depend on case. The second
    // dependency names no parameter and must add nothing to the result.
    query<IGPParameterEdit>(second)->AddDependency(L"IN_TABLE");
    query<IGPParameterEdit>(second)->AddDependency(L"nothing");
    return test::arrayOf<IGPParameter>(
        {test::parameterOf(L"in_table", L"DETable", test::valueOf(L"DETable", table)),
         test::parameterOf(L"count", L"GPLong", test::valueOf(L"GPLong", L"1"), qiroGPParameterTypeDerived,
                           qiroGPParameterDirectionOutput),
         second});
  }
};

TEST(CommandLine, IsWhatAScriptWouldWrite) {
  const auto geoprocessor = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<IGPTool> tool;
  ComPtr<IArray> parameters;
  ASSERT_EQ(geoprocessor->FindTool(L"Add_sums", tool.out()), S_OK);
  ASSERT_EQ(tool->get_ParameterInfo(parameters.out()), S_OK);
  // Only the first value is set; b keeps the 1 that the tool gives it, which is why 1 ends each of
  // the lines with values below.
  GPFunctionBase::SetDoubleValue(parameters.get(), 0, 2);
  const auto line = [&](IArray* values, bool script) {
    return GeoprocessingUtil::GenerateCommandLine(utilities.get(), tool.get(), values, script);
  };
  // A script's line names each parameter and quotes its value. The other form has the bare values
  // in order, quoted only where needed.
  EXPECT_EQ(line(parameters.get(), true), L"tovask.Add_sums(a=\"2\", b=\"1\")");
  EXPECT_EQ(line(parameters.get(), false), L"Add_sums 2 1");
  EXPECT_EQ(line(nullptr, true), L"tovask.Add_sums()");
  // A blank calls for single quotes, and an apostrophe within the text for double ones. A line
  // break of two characters becomes a single "\n" and stays inside the quotes.
  const std::pair<const wchar_t*, const wchar_t*> texts[] = {{L"a b", L"Add_sums 'a b' 1"},
                                                             {L"it's one", L"Add_sums \"it's one\" 1"},
                                                             {L"a\r\nb c", L"Add_sums 'a\nb c' 1"}};
  for (const auto& [text, expected] : texts) {
    elementAt<IGPParameterEdit>(parameters.get(), 0)->putref_Value(test::valueOf(L"GPString", text).get());
    EXPECT_EQ(line(parameters.get(), false), expected);
  }
  // A record set held in memory appears as the words "Record Set", in quotes because of their
  // blank.
  const auto drawn = create<IGPRecordSet>(CLSID_GPRecordSet);
  drawn->putref_RecordSet(create<IRecordSet>(CLSID_RecordSet).get());
  elementAt<IGPParameterEdit>(parameters.get(), 0)->putref_Value(query<IGPValue>(drawn).get());
  EXPECT_EQ(line(parameters.get(), false), L"Add_sums 'Record Set' 1");
}

TEST(CommandLine, FindsWhatAParameterDependsOn) {
  const auto parameters = Tool::parameters(L"/data/a b", L"UP");
  ComPtr<IArray> values;
  ComPtr<IGPValue> value;
  EXPECT_EQ(GeoprocessingUtil::GetDependentValues(
                parameters.get(), elementAt<IGPParameter>(parameters.get(), 2).get(), values.out()),
            S_OK);
  // One value, though two dependencies were added: the unknown name is passed over without an
  // error.
  ASSERT_EQ(countOf(values.get()), 1);
  EXPECT_EQ(test::textOf(elementAt<IGPValue>(values.get(), 0)), L"/data/a b");
  EXPECT_EQ(GeoprocessingUtil::GetDependentValues(
                parameters.get(), elementAt<IGPParameter>(parameters.get(), 0).get(), values.out()),
            S_OK);
  // A parameter that depends on nothing also succeeds, but leaves a null array and not an empty
  // one. The variable held an array from the call before, so this shows that it is cleared too.
  EXPECT_FALSE(values);
  EXPECT_EQ(GeoprocessingUtil::GetFirstDatasetInputValue(parameters.get(), value.out()), S_OK);
  EXPECT_EQ(test::textOf(value), L"/data/a b");
}

}  // namespace
}  // namespace qiro
