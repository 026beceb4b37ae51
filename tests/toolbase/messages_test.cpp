/*
 * Tests how the messages of a tool come about and how they bear on its result. Texts are filled
 * from a numbered catalogue or a format and go into a list, at its end or at the index of their
 * parameter, and the list tells its worst severity. The later tests hand single values, and a tool
 * with a canned validation, to the checks and compare the result codes with the messages that come
 * out. Summaries read as severity, slash, code and text, with 50 for a warning and 100 for an
 * error.
 */
#include "platform/com/clone.h"
#include "platform/com/errorinfo.h"
#include "tests/toolbase/fixture.h"

namespace qiro {
namespace {

using namespace test;

ComPtr<IGPMessages> newMessages() { return create<IGPMessages>(CLSID_GPMessages); }

TEST(ToolMessages, ACancelEndsTheRun) {
  const auto cancel = create<ITrackCancel>(CLSID_TrackCancel);
  // A missing tracker counts as one that has not been cancelled.
  EXPECT_EQ(GPFunctionBase::CheckTrackCancel(nullptr, nullptr), S_OK);
  EXPECT_EQ(GPFunctionBase::CheckTrackCancel(cancel.get(), nullptr), S_OK);
  cancel->Cancel();
  EXPECT_EQ(GPFunctionBase::CheckTrackCancel(cancel.get(), nullptr), E_ABORT);
}

TEST(ToolMessages, FillTheTextsOfTheCatalogue) {
  const auto messages = newMessages();
  GPFunctionBase::AddMessageArgs(qiroGPMessageTypeWarning, 591, messages.get(), L"Distance", L"Double");
  // An argument is put in as it is: its own percent sign and %1 are not expanded again.
  GPFunctionBase::AddMessageArgs(qiroGPMessageTypeError, 590, messages.get(), String(L"100% sure %1"));
  EXPECT_EQ(summaryOf(messages.get(), 0), L"50/591 The value of Distance must be of type Double.");
  EXPECT_EQ(summaryOf(messages.get(), 1), L"100/590 100% sure %1 needs a value.");
}

TEST(ToolMessages, AFormatWithoutDirectivesStandsAsItIs) {
  // Without a directive the text is returned untouched, %% included, even though an argument is
  // given; one directive is enough for %% to become a single sign. Arguments are taken in order by
  // %s or by number, so %2!d! takes the 5.
  EXPECT_EQ(GPFunctionBase::MessageFormat(L"100%% done", 5), L"100%% done");
  EXPECT_EQ(GPFunctionBase::MessageFormat(L"%s is 100%% done", L"a"), L"a is 100% done");
  EXPECT_EQ(GPFunctionBase::MessageFormat(L"%2!d! rows in %1", L"a", 5), L"5 rows in a");
  EXPECT_EQ(GPFunctionBase::MessageFormat(nullptr, 5), L"");
}

TEST(ToolMessages, StandAtTheirParameter) {
  const auto messages = newMessages();
  GPFunctionBase::ParameterEmpty(L"Field", 2, messages.get());
  GPFunctionBase::SetWarningParameter(L"Old data", 0, messages.get());
  // The messages are given for parameters 2, 0 and 1 and read back as 0, 1 and 2, so the index
  // decides the place and not the order of the calls.
  GPFunctionBase::ReplaceBadParameter(messages.get(), 1, qiroGPMessageTypeError, 584, L"");
  std::int32_t count = 0, severity = 0;
  messages->get_Count(&count);
  messages->get_MaxSeverity(&severity);
  EXPECT_EQ(count, 3);
  EXPECT_EQ(severity, 2);
  EXPECT_EQ(summaryOf(messages.get(), 0), L"50/0 Old data");
  EXPECT_EQ(summaryOf(messages.get(), 1), L"100/584 The parameters cannot be validated.");
  EXPECT_EQ(summaryOf(messages.get(), 2), L"100/590 Field needs a value.");
  // The error object belongs to the thread and would otherwise still be there for the next test.
  SetErrorInfo(0, nullptr);
}

TEST(ToolMessages, AreAsSevereAsTheyAreNow) {
  const auto messages = newMessages(), inner = newMessages();
  ComPtr<IGPMessage> first, second;
  const auto severity = [&] {
    std::int32_t worst = -1;
    messages->get_MaxSeverity(&worst);
    return worst;
  };
  messages->AddMessage(L"one"), messages->AddWarning(L"two");
  messages->get_Message(0, first.out()), messages->get_Message(1, second.out());
  EXPECT_EQ(severity(), 1);
  // The list holds the message itself and works out its severity when asked: this edit from
  // outside raises it from 1 to 2, and assigning the warning over the message brings it back to 1.
  query<IGPMessageEdit>(first)->put_Type(qiroGPMessageTypeError);
  EXPECT_EQ(severity(), 2);
  query<IClone>(first)->Assign(query<IClone>(second).get());
  EXPECT_EQ(severity(), 1);
  messages->Replace(0, nullptr), messages->Replace(1, nullptr);
  EXPECT_EQ(severity(), 0);
  messages->Add(query<IGPMessage>(inner).get());  // a list stands for its worst message
  EXPECT_EQ(severity(), 0);
  // The error goes into the inner list after that was added, and still counts in the outer one.
  inner->AddError(1, L"three");
  EXPECT_EQ(severity(), 2);
  messages->Clear();
  EXPECT_EQ(severity(), 0);
}

TEST(ToolMessages, AnEmptyOutputIsAWarning) {
  const auto messages = newMessages();
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  // CheckForEmptyOutput turns this result into S_OK and a warning; E_FAIL is passed through
  // without a message, so the count stays 1.
  const auto kEmpty = static_cast<HRESULT>(0x80041964);
  EXPECT_EQ(
      GPFunctionBase::CheckForEmptyOutput(kEmpty, utilities.get(), ComPtr<IGPValue>().get(), messages.get()),
      S_OK);
  EXPECT_EQ(
      GPFunctionBase::CheckForEmptyOutput(E_FAIL, utilities.get(), ComPtr<IGPValue>().get(), messages.get()),
      E_FAIL);
  std::int32_t count = 0;
  messages->get_Count(&count);
  EXPECT_EQ(count, 1);
  EXPECT_EQ(summaryOf(messages.get(), 0).Left(6), L"50/117");
}

TEST(ToolChecks, TestOneValueAgainstItsParameter) {
  const auto range = create<IGPRangeDomain>(CLSID_GPRangeDomain);
  range->putref_MinValue(valueOf(L"GPLong", L"1").get());
  range->putref_MaxValue(valueOf(L"GPLong", L"10").get());
  const struct {
    const wchar_t* type;
    const wchar_t* text;
    qiroGPParameterType need;
    HRESULT result;
    std::int32_t code;
  } cases[] = {
      {L"GPLong", L"5", qiroGPParameterTypeRequired, S_OK, 0},
      {L"GPLong", L"11", qiroGPParameterTypeRequired, S_FALSE, 192},
      {L"GPLong", nullptr, qiroGPParameterTypeRequired, E_FAIL, 0},
      {L"GPLong", nullptr, qiroGPParameterTypeOptional, S_OK, 0},
      {L"GPBoolean", L"true", qiroGPParameterTypeRequired, S_FALSE, 1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.code);
    const auto value = valueOf(c.type, c.text);
    // The parameter is a GPLong with a domain from 1 to 10 in each case, so 11 fails by the domain
    // and the GPBoolean by its type. A value made from a null text is E_FAIL for a required
    // parameter and fine for an optional one.
    const auto parameter = parameterOf(L"n", L"GPLong", value, c.need);
    query<IGPParameterEdit>(parameter)->putref_Domain(query<IGPDomain>(range).get());
    ComPtr<IGPMessage> message;
    EXPECT_EQ(PlainTool::TestParameterValue(parameter.get(), value.get(), message.out()), c.result);
    // Stays 0 when no message comes back, which the table expects for the passes and for the
    // missing value.
    std::int32_t code = 0;
    if (message) message->get_ErrorCode(&code);
    EXPECT_EQ(code, c.code);
  }
}

// A tool whose validation says what the test wants.
struct Validated final : public Object<GPFunctionBase> {
  explicit Validated(ComPtr<IGPMessages> messages)
      : Object(L"Checked", CLSID_NULL), answer(std::move(messages)) {}
  HRESULT get_ParameterInfo(IArray** parameters) override {
    return create<IArray>(CLSID_Array).copyTo(parameters);
  }
  HRESULT Validate(IArray*, VARIANT_BOOL, IGPEnvironmentManager*, IGPMessages** messages) override {
    return answer.copyTo(messages);
  }
  HRESULT Execute(IArray*, ITrackCancel*, IGPEnvironmentManager*, IGPMessages*) override { return S_OK; }
  ComPtr<IGPMessages> answer;
};

TEST(ToolChecks, AValidationIsPassedOnWhenItHasErrors) {
  const auto values = create<IArray>(CLSID_Array);
  const auto validate = [&](const ComPtr<IGPMessages>& found, const ComPtr<IGPMessages>& messages) {
    return GPFunctionBase::ValidateValues(make<Validated>(found).get(), values.get(), nullptr,
                                          messages.get());
  };
  const auto found = newMessages(), messages = newMessages();
  found->AddWarning(L"careful");
  std::int32_t count = 0;
  EXPECT_EQ(validate(found, messages), S_OK);
  messages->get_Count(&count);
  // Warnings alone neither make the validation fail nor are they passed on.
  EXPECT_EQ(count, 0);
  found->AddError(590, L"missing");
  EXPECT_EQ(validate(found, messages), S_FALSE);
  EXPECT_EQ(summaryOf(messages.get(), 0), L"100/622 The parameters of the tool Checked are not valid.");
  // The heading is at 0 and the error at 2, as the warning found earlier goes along once there is
  // an error; the next heading is therefore at 3.
  EXPECT_EQ(summaryOf(messages.get(), 2), L"100/590 missing");
  EXPECT_EQ(validate(nullptr, messages), E_FAIL);
  EXPECT_EQ(summaryOf(messages.get(), 3), L"100/688 The validation of the tool Checked gave no result.");
}

}  // namespace
}  // namespace qiro
