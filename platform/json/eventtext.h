// The text of a value whose pieces come one by one.
//
//   JsonEventText text;
//   text.beginArray(), text.onInteger(1), text.endArray();   // text.isWhole(), text.text == "[1]"
#pragma once

#include <charconv>

#include "platform/json/events.h"
#include "platform/json/json.h"
#include "platform/os/utf8.h"

namespace qiro {

class JsonEventText final : public JsonEvents {
 public:
  std::string text;

  // After "[1" the level is 1, so the text is not whole; the closing bracket brings it back to 0.
  bool isWhole() const { return level_ == 0 && !text.empty(); }
  void clear() { text.clear(), level_ = 0; }

  bool onNull() override { return add("null"); }
  bool onBoolean(bool value) override { return add(value ? "true" : "false"); }
  bool onInteger(std::int64_t value) override { return addNumber(value); }
  bool onReal(double value) override { return addNumber(value); }
  bool onText(std::string& value) override { return add(quoted(value)); }
  bool onName(std::string& name) override { return add(quoted(name) + ":"); }
  bool beginObject() override { return ++level_, add("{"); }
  // Closing signs go around add(), which would put a comma before them.
  bool endObject() override { return --level_, text += '}', true; }
  bool beginArray() override { return ++level_, add("["); }
  bool endArray() override { return --level_, text += ']', true; }

  // What is JSON already.
  bool add(std::string_view written) {
    // The last character alone decides about the comma. After `{"a":` the value 1 follows
    // directly, while the name "b" after that 1 gets one: `{"a":1,"b":`. Quoted text ends in its
    // quotation mark, so a bracket inside it does not mislead this test.
    constexpr std::string_view kBeforeFirst = "[{:";
    if (!text.empty() && kBeforeFirst.find(text.back()) == std::string_view::npos) text += ',';
    return text += written, true;
  }

 private:
  // Escaping is left to quotedJson, which works on wide text, hence the way there and back.
  static std::string quoted(const std::string& value) { return toUtf8(quotedJson(fromUtf8(value))); }
  template <class Number>
  bool addNumber(Number value) {
    char digits[32];
    return add({digits, std::to_chars(digits, digits + sizeof digits, value).ptr});
  }

  int level_ = 0;
};

}  // namespace qiro
