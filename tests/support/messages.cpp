/*
 * Turns a list of messages into plain strings that a test can compare.
 */
#include "tests/support/messages.h"

#include "platform/text/bstring.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {

std::string codesOf(IGPMessages* messages) {
  std::int32_t count = 0, code = 0;
  std::string text;
  messages->get_Count(&count);
  // Codes 5 and 12 become "5 12"; an empty list gives an empty string.
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPMessage> message;
    messages->get_Message(i, message.out());
    message->get_ErrorCode(&code);
    text += (text.empty() ? "" : " ") + std::to_string(code);
  }
  return text;
}

std::string textOf(IGPMessages* messages, std::int32_t index) {
  ComPtr<IGPMessage> message;
  BString text;
  // The description is asked for only when a message came, so a bad index leads to no call through
  // null.
  if (SUCCEEDED(messages->get_Message(index, message.out())) && message) message->get_Description(text.out());
  return narrow(text.view());
}

}  // namespace qiro::test
