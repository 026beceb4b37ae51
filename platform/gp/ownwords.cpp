/*
 * Tries a text against a data type, or a value against a domain, and hands back a refusal that has
 * words of its own, with both functions passing their call as a lambda to one template that reads
 * the answer.
 */
#include "platform/gp/ownwords.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/text/errortext.h"

namespace qiro {
namespace {

constexpr std::int32_t kStandard = 1;  // "The value does not have the right type."

// Words may come as a message, or with a failure.
template <class Ask>
ComPtr<IGPMessage> wordsOf(Ask ask) {
  const KeptError quiet;
  ComPtr<IGPMessage> message;
  VARIANT_BOOL isError = VARIANT_FALSE;
  BString words;
  // Stays the standard code if get_ErrorCode writes nothing, and the message is then dropped.
  std::int32_t code = kStandard;
  const HRESULT hr = answer([&] { return ask(message.out()); });
  // The text of a failure is returned without the comparison with kStandard below. A failure that
  // left no text goes on to the message.
  if (const String reason = FAILED(hr) ? takeErrorText() : String(); !reason.IsEmpty()) {
    const auto made = create<IGPMessageEdit>(CLSID_GPMessage);
    if (made) made->put_Type(qiroGPMessageTypeError), made->put_Description(reason);
    return query<IGPMessage>(made);
  }
  if (!message || FAILED(message->IsError(&isError)) || !isError) return nullptr;
  message->get_ErrorCode(&code), message->get_Description(words.out());
  // Code 1 gives null whatever the description says, and so does code 7 with an empty one.
  return code == kStandard || words.IsEmpty() ? nullptr : message;
}

}  // namespace

ComPtr<IGPMessage> ownWordsAgainst(IGPDataType* type, const String& text) {
  ComPtr<IGPValue> value;
  if (!type || FAILED(type->CreateValue(nullptr, value.out())) || !value) return nullptr;
  return wordsOf([&](IGPMessage** message) { return value->SetAsText(text, message); });
}

ComPtr<IGPMessage> ownWordsAgainst(IGPDomain* domain, IGPValue* value) {
  if (!domain || !value) return nullptr;
  return wordsOf([&](IGPMessage** message) { return domain->MemberOf(value, message); });
}

}  // namespace qiro
