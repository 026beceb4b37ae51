// One message, and the list of them that a run or a validation leaves.
#include <algorithm>
#include <atomic>
#include <mutex>
#include <utility>
#include <vector>

#include "framework/messages/runningmessages.h"
#include "platform/com/createinstance.h"
#include "platform/com/losses.h"
#include "platform/com/shownnames.h"
#include "platform/objects/persistent.h"
#include "platform/text/bstring.h"
#include "platform/text/stringtable.h"
#include "platform/text/withoutpasswords.h"

namespace qiro {

thread_local IGPMessages* RunningMessages::current_ = nullptr;

namespace {

// Lists remember the types that they have seen, and look again when one of those has changed.
class MessageType {
 public:
  MessageType() = default;
  MessageType(const MessageType& other) : type_(other.type_) {}
  MessageType& operator=(const MessageType& other) { return *this = other.type_; }
  MessageType& operator=(qiroGPMessageType type) {
    const bool isOther = std::exchange(type_, type) != type;
    if (isOther && isSeen_) ++changed_;
    return *this;
  }
  operator qiroGPMessageType() const { return type_; }
  qiroGPMessageType see() { return isSeen_ = true, type_; }
  static std::uint64_t countChanged() { return changed_; }

 private:
  static inline std::atomic<std::uint64_t> changed_ = 0;

  qiroGPMessageType type_ = qiroGPMessageTypeInformative;
  std::atomic<bool> isSeen_ = false;
};

class GPMessage final
    : public Object<IGPMessage, IGPMessageEdit, IGPMessageInit, PersistentValue<GPMessage, CLSID_GPMessage>> {
 public:
  HRESULT get_Type(qiroGPMessageType* type) override { return type ? (*type = type_, S_OK) : E_POINTER; }
  HRESULT get_ErrorCode(std::int32_t* code) override { return code ? (*code = code_, S_OK) : E_POINTER; }
  HRESULT get_Description(BSTR* text) override { return answerText(description_.view(), text); }
  HRESULT IsInformational(VARIANT_BOOL* answer) override { return is(qiroGPMessageTypeInformative, answer); }
  HRESULT IsWarning(VARIANT_BOOL* answer) override { return is(qiroGPMessageTypeWarning, answer); }
  HRESULT IsError(VARIANT_BOOL* answer) override { return is(qiroGPMessageTypeError, answer); }

  HRESULT put_Type(qiroGPMessageType type) override { return type_ = type, setDirty(), S_OK; }
  HRESULT put_ErrorCode(std::int32_t code) override { return code_ = code, setDirty(), S_OK; }
  HRESULT put_Description(const wchar_t* text) override {
    return description_ = withoutPasswords(ShownName::in(text ? text : L"")), setDirty(), S_OK;
  }

  HRESULT Initialise(qiroGPMessageType type, std::int32_t code) override {
    type_ = type, code_ = code;
    const auto* const text = installedMessages().find(static_cast<unsigned>(code));
    description_ = text ? text->c_str() : L"";
    setDirty();
    return S_OK;
  }

  HRESULT saveState(IStream* stream) {
    RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::int32_t>(type_)));
    RETURN_IF_FAILED(KelStreamWrite(stream, code_));
    return WriteString(stream, description_);
  }
  HRESULT loadState(IStream* stream) {
    std::int32_t type = 0;
    RETURN_IF_FAILED(KelStreamRead(stream, &type));
    type_ = static_cast<qiroGPMessageType>(type);
    RETURN_IF_FAILED(KelStreamRead(stream, &code_));
    return ReadString(stream, description_);
  }
  qiroGPMessageType seenType() { return type_.see(); }

  bool hasSameState(const GPMessage& other) const {
    return type_ == other.type_ && code_ == other.code_ && description_ == other.description_;
  }

 private:
  HRESULT is(qiroGPMessageType type, VARIANT_BOOL* answer) const {
    return answer ? (*answer = type_ == type ? VARIANT_TRUE : VARIANT_FALSE, S_OK) : E_POINTER;
  }

  MessageType type_;
  std::int32_t code_ = 0;
  String description_;
};

qiroGPMessageType typeOf(IGPMessage* message) {
  qiroGPMessageType type = qiroGPMessageTypeInformative;
  if (message) message->get_Type(&type);
  return type;
}

// A tool adds messages while others read them. The lock is each list's own: a copy gets a new one.
class ListLock {
 public:
  ListLock() = default;
  ListLock(const ListLock&) {}
  ListLock& operator=(const ListLock&) { return *this; }
  std::unique_lock<std::mutex> take() const { return std::unique_lock(mutex_); }

 private:
  mutable std::mutex mutex_;
};

class GPMessages final
    : public Object<IGPMessages, IGPMessage, PersistentValue<GPMessages, CLSID_GPMessages>> {
 public:
  HRESULT get_Count(std::int32_t* count) override {
    const auto lock = lock_.take();
    return count ? (*count = static_cast<std::int32_t>(messages_.size()), S_OK) : E_POINTER;
  }
  HRESULT get_Message(std::int32_t index, IGPMessage** message) override {
    if (!message) return E_POINTER;
    const auto lock = lock_.take();
    *message = nullptr;
    if (index < 0 || static_cast<std::size_t>(index) >= messages_.size()) return E_INVALIDARG;
    return messages_[static_cast<std::size_t>(index)].copyTo(message);
  }
  HRESULT Add(IGPMessage* message) override {
    const auto lock = lock_.take();
    return message ? (messages_.emplace_back(message), setDirty(), S_OK) : E_POINTER;
  }
  HRESULT Replace(std::int32_t index, IGPMessage* message) override {
    if (index < 0) return E_INVALIDARG;
    const auto lock = lock_.take();
    while (messages_.size() <= static_cast<std::size_t>(index)) messages_.emplace_back(make<GPMessage>());
    messages_[static_cast<std::size_t>(index)] = message ? ComPtr<IGPMessage>(message) : make<GPMessage>();
    seen_ = {};
    setDirty();
    return S_OK;
  }
  HRESULT AddMessages(IGPMessages* messages) override {
    std::int32_t count = 0;
    if (!messages) return E_POINTER;
    RETURN_IF_FAILED(messages->get_Count(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IGPMessage> message;
      RETURN_IF_FAILED(messages->get_Message(i, message.out()));
      RETURN_IF_FAILED(Add(message.get()));
    }
    return S_OK;
  }
  HRESULT AddMessage(const wchar_t* text) override { return add(qiroGPMessageTypeInformative, 0, text); }
  HRESULT AddWarning(const wchar_t* text) override { return add(qiroGPMessageTypeWarning, 0, text); }
  HRESULT AddError(std::int32_t code, const wchar_t* text) override {
    return add(qiroGPMessageTypeError, code, text);
  }
  HRESULT get_MaxSeverity(std::int32_t* severity) override {
    if (!severity) return E_POINTER;
    const qiroGPMessageType type = typeOf(worst().get());
    *severity = type >= qiroGPMessageTypeError ? 2 : type >= qiroGPMessageTypeWarning ? 1 : 0;
    return S_OK;
  }
  HRESULT Clear() override {
    const auto lock = lock_.take();
    return messages_.clear(), seen_ = {}, setDirty(), S_OK;
  }

  // As a single message: the most severe type and its code, and all texts, a line each.
  HRESULT get_Type(qiroGPMessageType* type) override {
    return type ? (*type = typeOf(worst().get()), S_OK) : E_POINTER;
  }
  HRESULT get_ErrorCode(std::int32_t* code) override {
    if (!code) return E_POINTER;
    *code = 0;
    const auto message = worst();
    return message ? message->get_ErrorCode(code) : S_OK;
  }
  HRESULT get_Description(BSTR* text) override {
    String all;
    const auto lock = lock_.take();
    for (const auto& message : messages_) {
      BString line;
      message->get_Description(line.out());
      if (line.view().empty()) continue;
      if (!all.IsEmpty()) all += L'\n';
      all += line.c_str();
    }
    return answerText(all.view(), text);
  }
  HRESULT IsInformational(VARIANT_BOOL* answer) override { return is(qiroGPMessageTypeInformative, answer); }
  HRESULT IsWarning(VARIANT_BOOL* answer) override { return is(qiroGPMessageTypeWarning, answer); }
  HRESULT IsError(VARIANT_BOOL* answer) override { return is(qiroGPMessageTypeError, answer); }

  HRESULT saveState(IStream* stream) {
    RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint32_t>(messages_.size())));
    for (const auto& message : messages_) RETURN_IF_FAILED(SaveObject(message.get(), stream, true));
    return S_OK;
  }
  HRESULT loadState(IStream* stream) {
    std::uint32_t count = 0;
    RETURN_IF_FAILED(KelStreamRead(stream, &count));
    for (std::uint32_t i = 0; i < count; ++i) {
      ComPtr<IGPMessage> message;
      RETURN_IF_FAILED(LoadObject(message, stream));
      if (!message) return E_FAIL;
      messages_.push_back(message);
    }
    return S_OK;
  }
  bool hasSameState(const GPMessages& other) const {
    return std::equal(messages_.begin(), messages_.end(), other.messages_.begin(), other.messages_.end(),
                      [](const auto& a, const auto& b) {
                        VARIANT_BOOL same = VARIANT_FALSE;
                        const auto first = query<IClone>(a), second = query<IClone>(b);
                        return first && second && SUCCEEDED(first->IsEqual(second.get(), &same)) && same;
                      });
  }

 private:
  HRESULT add(qiroGPMessageType type, std::int32_t code, const wchar_t* text) {
    const auto message = make<GPMessage>();
    message->put_Type(type);
    message->put_ErrorCode(code);
    message->put_Description(text);
    return Add(message.get());
  }
  HRESULT is(qiroGPMessageType type, VARIANT_BOOL* answer) const {
    return answer ? (*answer = typeOf(worst().get()) == type ? VARIANT_TRUE : VARIANT_FALSE, S_OK)
                  : E_POINTER;
  }
  // The first one of the most severe type. Only messages that have come since the last question are looked
  // at.
  ComPtr<IGPMessage> worst() const {
    const auto lock = lock_.take();
    if (const auto changed = MessageType::countChanged(); seen_.hasOthers || seen_.changed != changed)
      seen_ = {.changed = changed};
    for (; seen_.count < messages_.size(); ++seen_.count) {
      const auto& message = messages_[seen_.count];
      auto* const own = dynamic_cast<GPMessage*>(message.get());
      const qiroGPMessageType type = own ? own->seenType() : typeOf(message.get());
      if (!own) seen_.hasOthers = true;
      if (!seen_.worst || type > seen_.type) seen_.worst = message, seen_.type = type;
    }
    return seen_.worst;
  }

  struct Seen {
    std::size_t count = 0;
    ComPtr<IGPMessage> worst = nullptr;
    qiroGPMessageType type = qiroGPMessageTypeInformative;
    std::uint64_t changed = 0;
    bool hasOthers = false;  // which change without a word
  };

  ListLock lock_;
  std::vector<ComPtr<IGPMessage>> messages_;
  mutable Seen seen_;
};

const ClassRegistration messageClass = registerClass<GPMessage>(CLSID_GPMessage, L"qiro.GPMessage");
const ClassRegistration listClass = registerClass<GPMessages>(CLSID_GPMessages, L"qiro.GPMessages");

// Whatever copies below a running tool, its user hears what the copy cannot take along.
const bool lossesAreHeard = [] {
  Losses::tellThrough(
      [](const std::wstring& sentence) {
        if (IGPMessages* const running = RunningMessages::orRunning(nullptr))
          running->AddWarning(sentence.c_str());
      },
      [](const std::wstring& sentence) {
        if (IGPMessages* const running = RunningMessages::orRunning(nullptr))
          running->AddMessage(sentence.c_str());
      });
  return true;
}();

}  // namespace
}  // namespace qiro
