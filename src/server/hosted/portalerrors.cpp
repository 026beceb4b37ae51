/*
 * Writes a portal error as one JSON object: a head with the code, the message text as a quoted
 * string, and a tail that names its parameters. PortalErrorString finds the tail and the text's
 * resource id in kMessages by the code alone, and chooses among three heads that differ in their
 * blanks. Placeholders such as %1 in a tail go out as they stand, for nothing is put in their
 * places here.
 */
#include "qiro/server/portalerrors.h"

#include "platform/json/json.h"
#include "qiro/support/library.h"
#include "src/server/hosted/errors.h"

namespace qiro::HostedGPUtil {
namespace {

constexpr const wchar_t* kName = LR"(, "params": {"name" : "%1"}})";
constexpr const wchar_t* kNothing = LR"(, "params": {}})";

// Portals know these texts to the blank: heads and tails differ in them.
constexpr const wchar_t* kHead = LR"({"code": 0, "messageCode": "GPEXT_%03d", "message": )";
constexpr const wchar_t* kHeadOf15 = LR"({"code" : 0, "messageCode": "GPEXT_%03d","message": )";
constexpr const wchar_t* kHeadFrom16 = LR"({"code" : 0, "messageCode":"GPEXT_%03d","message": )";

// A row's place is its code, counted from 1: a row put in between would shift the codes of those
// behind it.
constexpr struct {
  int textId;
  const wchar_t* tail;
} kMessages[] = {
    {215, kName},
    {219, kName},
    {220, LR"(, "params": {"name" : "%1","propname" : "%2"}})"},
    {221, LR"(, "params": {"propname" : "%1"}})"},
    {222, LR"(, "params": {"url" : "%1"}})"},
    {212, LR"(, "params": {"url" : "%1","error" : "%2"}})"},
    {224, LR"(, "params": {"id" : "%1"}})"},
    {225, kName},
    {227, LR"(, "params": {"lname" : "%1","name" : "%2"}})"},
    {228, kNothing},
    {230, LR"(, "params": {"url" : "%1"}})"},
    {238, kNothing},
    {239, kNothing},
    {240, kNothing},
    {241, LR"(,"params": {}})"},
    {242, LR"(, "params":{}})"},
    {243, kName},
    {244, LR"(,"params":{"url" : "%1"}})"},
    {249, LR"(,"params":{"url" : "%1"}})"},
};

}  // namespace

HRESULT PortalErrorString(int code, BSTR* json) {
  if (code < 1 || code > static_cast<int>(std::size(kMessages)))
    return ReportComError(E_FAIL, String::formatted(L"Invalid portal error message code %d.", code));
  const auto& [textId, tail] = kMessages[code - 1];
  // Code 7 takes kHead and becomes GPEXT_007; code 16 takes kHeadFrom16 and becomes GPEXT_016.
  const wchar_t* const head = code < 15 ? kHead : code == 15 ? kHeadOf15 : kHeadFrom16;
  const String text(textId, resourceModule());
  return answerText(formatText(head, code) + quotedJson(text.view()) + tail, json);
}

}  // namespace qiro::HostedGPUtil
