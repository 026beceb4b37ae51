// JSON texts to objects and back, and short ways to members.
#include "platform/json/json.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <limits>

#include "platform/com/answer.h"
#include "platform/json/events.h"
#include "platform/json/jsonobjects.h"
#include "platform/os/utf8.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

// 419430400 bytes. Only the parseJson that takes an `unread` name sets this bound; the other one
// reads without it.
constexpr std::size_t kMostAnswer = 400 << 20;  // bytes that its values may take

using json::JsonArray;
using json::JsonObject;
using json::Value;

// Puts what is read where it belongs: into the innermost object or array that is still open.
class Builder final : public JsonEvents {
 public:
  explicit Builder(std::size_t most = std::numeric_limits<std::size_t>::max()) : left_(most) {}

  // The outermost object. It is set as soon as that object begins, and filled while the reading
  // goes on.
  ComPtr<JsonObject> result;

  bool onNull() override { return put(nullptr); }
  bool onBoolean(bool value) override { return put(value); }
  bool onInteger(std::int64_t value) override { return put(value); }
  bool onReal(double value) override { return put(value); }
  bool onText(std::string& value) override { return put(std::move(value)); }
  // Kept with the innermost open object until put() moves it into the member, so each name must be
  // followed by its value.
  bool onName(std::string& name) override { return open_.back().name = std::move(name), true; }
  bool beginObject() override {
    take(sizeof(JsonObject));
    const auto object = make<JsonObject>();
    // The outermost object has no parent to be put into; it is held by `result` instead.
    if (open_.empty()) {
      result = object;
    } else {
      put(object);
    }
    open_.push_back({object.get(), nullptr, {}});
    return true;
  }
  bool beginArray() override {
    take(sizeof(JsonArray));
    const auto array = make<JsonArray>();
    put(array);
    open_.push_back({nullptr, array.get(), {}});
    return true;
  }
  bool endObject() override { return open_.pop_back(), true; }
  bool endArray() override { return open_.pop_back(), true; }

 private:
  // The pointers do not own: `result` holds the outermost object, and each parent holds what was
  // put into it before it was opened. Exactly one of the two is set.
  struct Open {
    JsonObject* object;
    JsonArray* array;
    std::string name;  // of the member that comes next
  };

  void take(std::size_t bytes) {
    // Compared before subtracting, as an unsigned `left_` would wrap round to a huge allowance.
    if (bytes > left_) throw Failure{E_OUTOFMEMORY, L"The JSON has more values than can be held."};
    left_ -= bytes;
  }
  bool put(Value value) {
    // Texts such as `1` or `[1]` end here, because no object is open when their first value
    // arrives.
    if (open_.empty()) throw Failure{E_INVALIDARG, L"The JSON is no object."};
    // Each value is charged for its place in the parent. Objects and arrays have already been
    // charged for themselves, so an object within an array costs sizeof(JsonObject) plus
    // sizeof(Value).
    take(open_.back().object ? sizeof(json::Member) : sizeof(Value));
    Open& inner = open_.back();
    if (inner.object) {
      inner.object->members().set(std::move(inner.name), std::move(value));
    } else {
      inner.array->elements().push_back(std::move(value));
    }
    return true;
  }

  std::vector<Open> open_;
  std::size_t left_;  // bytes for values; texts take no more than they have come with
};

// Has one call operator for each kind that a Value can hold, so std::visit picks the right one;
// objects and arrays lead back into write().
class Writer {
 public:
  std::string text;

  void operator()(std::nullptr_t) { text += "null"; }
  void operator()(bool value) { text += value ? "true" : "false"; }
  void operator()(std::int64_t value) { addNumber(value); }
  void operator()(double value) {
    // The search must begin at this number, since a dot or an "e" in earlier text would hide that
    // it has none. 2.0 comes out of to_chars as "2" and becomes "2.0", while "1e+30" stays.
    const std::size_t begin = text.size();
    addNumber(value);
    if (text.find_first_of(".e", begin) == std::string::npos) text += ".0";  // it stays a real number
  }
  void operator()(const std::string& value) {
    text += '"';
    for (const char c : value) addCharacter(c);
    text += '"';
  }
  void operator()(const ComPtr<JsonObject>& object) { write(*object); }
  void operator()(const ComPtr<JsonArray>& array) { write(*array); }

  void write(JsonObject& object) {
    goDown();
    // Serves as the opening sign and as a mark for "nothing written yet". If it is still '{' after
    // the loop, no brace has been written, and both are added at once.
    char separator = '{';
    for (const json::Member& member : object.members().all()) {
      text += separator;
      (*this)(member.name);
      text += ':';
      std::visit(*this, member.value);
      separator = ',';
    }
    text += separator == '{' ? "{}" : "}";
    --level_;
  }
  void write(JsonArray& array) {
    // An array that was left as text is copied just as it came, without being parsed or counted
    // for nesting.
    if (!array.unread().empty()) {
      text += array.unread();
      return;
    }
    goDown();
    char separator = '[';
    for (const Value& element : array.elements()) {
      text += separator;
      std::visit(*this, element);
      separator = ',';
    }
    text += separator == '[' ? "[]" : "]";
    --level_;
  }

 private:
  void goDown() {
    // Also ends the recursion for an object that was put into itself, which would otherwise go on
    // until the stack is used up.
    if (++level_ > kMostJsonLevels)
      throw Failure{E_INVALIDARG, L"The JSON contains itself, or is nested deeper than " +
                                      std::to_wstring(kMostJsonLevels) + L" levels."};
  }
  template <class T>
  void addNumber(T value) {
    char digits[32];
    text.append(digits, std::to_chars(digits, digits + sizeof digits, value).ptr);
  }
  void addCharacter(char c) {
    // The two strings belong together by position: a line feed is at index 4 of the first, and
    // index 4 of the second is 'n', which gives "\n". A new sign has to go into both at the same
    // place.
    constexpr std::string_view kSpecial = "\"\\\b\f\n\r\t", kWritten = "\"\\bfnrt";
    if (const std::size_t at = kSpecial.find(c); at != std::string_view::npos) {
      text += '\\';
      text += kWritten[at];
    } else if (static_cast<unsigned char>(c) < 0x20) {
      constexpr char kDigits[] = "0123456789abcdef";
      text += "\\u00";
      text += kDigits[c >> 4];
      text += kDigits[c & 15];
    } else {
      text += c;
    }
  }

  int level_ = 0;
};

// The interface may be implemented by other classes too, whose members Writer cannot reach, so
// they are refused.
template <class Own, class I>
std::string textOfOwn(I& object) {
  auto* const own = dynamic_cast<Own*>(&object);
  if (!own) throw Failure{E_INVALIDARG, L"Only JSON of this library can be written."};
  Writer writer;
  writer.write(*own);
  return std::move(writer.text);
}

// Finds its way over values without reading them: whoever reads the text finds out whether it is JSON.
class Skimmer {
 public:
  // Only a view is kept, and findArray() answers with a view into the same text, which therefore
  // has to outlive both.
  explicit Skimmer(std::string_view text) : text_(text) {}

  // The array that a member of the outermost object is; empty when it is none.
  std::string_view findArray(std::string_view name) {
    skipBlanks();
    if (!take('{')) return {};
    while (true) {
      skipBlanks();
      // For `{"ab":` this is 2, and skipText() leaves `at_` at 5, behind the closing quote, so the
      // name has 5 - 1 - 2 = 2 characters. Names are compared as written, with escapes not
      // resolved.
      const std::size_t begin = at_ + 1;
      if (!isAt('"')) return {};
      skipText();
      const std::string_view found = text_.substr(begin, at_ - 1 - begin);
      skipBlanks();
      if (!take(':')) return {};
      skipBlanks();
      const std::size_t value = at_;
      const bool isArray = isAt('[');
      skipValue();
      // A member of that name that is no array is passed over, and the search goes on. Members of
      // inner objects are not found, as skipValue() steps over them whole.
      if (found == name && isArray) return text_.substr(value, at_ - value);
      skipBlanks();
      if (!take(',')) return {};
    }
  }

 private:
  bool isAt(char sign) const { return at_ < text_.size() && text_[at_] == sign; }
  bool take(char sign) { return isAt(sign) && ++at_; }
  void skipBlanks() { at_ = std::min(text_.find_first_not_of(" \t\r\n", at_), text_.size()); }
  void skipText() {
    // A backslash takes the next character with it, so an escaped quote does not end the text.
    // This may carry `at_` past the end of a text that is cut off, hence the limit below.
    for (++at_; at_ < text_.size() && text_[at_] != '"'; ++at_) {
      if (text_[at_] == '\\') ++at_;
    }
    at_ = std::min(at_ + 1, text_.size());
  }
  // Leaves `at_` just behind the value. For `[1,[2]]` the level runs 1, 2, 1, 0 and the last
  // bracket is consumed. A number such as `12,` ends before the comma, which the caller still
  // needs.
  void skipValue() {
    int level = 0;
    while (at_ < text_.size()) {
      const char c = text_[at_];
      // Most characters of a large array take only this one lookup.
      if (!kSigns[static_cast<unsigned char>(c)]) {
        ++at_;
      } else if (c == '"') {
        skipText();
        if (level == 0) return;
      } else if (c == '[' || c == '{') {
        ++level, ++at_;
      } else if (level == 0) {
        return;
      } else if (c == ',') {
        ++at_;
      } else if (++at_, --level == 0) {
        return;
      }
    }
  }

  static constexpr std::array<bool, 256> kSigns = [] {
    std::array<bool, 256> signs{};
    for (const char sign : {'"', '[', ']', '{', '}', ','}) signs[static_cast<unsigned char>(sign)] = true;
    return signs;
  }();
  const std::string_view text_;
  std::size_t at_ = 0;
};

}  // namespace

// The result is not null: a text whose outermost value is no object throws while it is read.
ComPtr<IJSONObject> parseJson(std::string_view utf8) {
  Builder builder;
  readJson(utf8, builder);
  return builder.result;
}

// Cuts the named array out, parses the rest with `[]` in its place, and hands the cut text to that
// empty array. With "rows", `{"a":1,"rows":[1,2]}` is parsed as `{"a":1,"rows":[]}`, and the array
// keeps `[1,2]` unread. If there is no such array, the whole text is parsed.
ComPtr<IJSONObject> parseJson(std::string utf8, std::string_view unread) {
  const auto parse = [](std::string_view text) {
    Builder builder(kMostAnswer);
    readJson(text, builder);
    return builder.result;
  };
  const std::string_view array = unread.empty() ? std::string_view() : Skimmer(utf8).findArray(unread);
  if (array.empty()) return parse(utf8);
  // Turned into positions while `utf8` is still untouched, since `array` is a view into it and
  // must not be used after the cutting below.
  const auto begin = static_cast<std::size_t>(array.data() - utf8.data()), end = begin + array.size();
  const std::string rest = utf8.substr(0, begin) + "[]" + utf8.substr(end);
  auto object = parse(rest);
  const auto left = arrayIn(object.get(), fromUtf8(unread).c_str());
  // The end is cut first, because erasing the front would shift the position `end`.
  utf8.resize(end);  // nothing that is large is copied
  utf8.erase(0, begin);
  dynamic_cast<JsonArray&>(*left).setUnread(std::move(utf8));
  return object;
}

std::string jsonText(IJSONObject& object) { return textOfOwn<JsonObject>(object); }
std::string jsonText(IJSONArray& array) { return textOfOwn<JsonArray>(array); }

// The answer includes the surrounding quotation marks.
std::wstring quotedJson(std::wstring_view text) {
  Writer writer;
  writer(toUtf8(text));
  return fromUtf8(writer.text);
}

bool hasMember(IJSONObject* object, const wchar_t* name) {
  VARIANT_BOOL has = VARIANT_FALSE;
  return object && SUCCEEDED(object->HasMember(name, &has)) && has;
}
bool hasValue(IJSONObject* object, const wchar_t* name) {
  VARIANT_BOOL null = VARIANT_TRUE;
  return hasMember(object, name) && SUCCEEDED(object->IsNull(name, &null)) && !null;
}
// A missing member and an empty text look the same here; hasMember() and hasValue() tell them
// apart.
std::wstring textIn(IJSONObject* object, const wchar_t* name) {
  const KeptError kept;
  BString text;
  return object && SUCCEEDED(object->GetText(name, text.out(), nullptr)) ? std::wstring(text.view()) : L"";
}
bool isTrueIn(IJSONObject* object, const wchar_t* name) {
  const KeptError kept;
  VARIANT_BOOL truth = VARIANT_FALSE;
  return object && SUCCEEDED(object->GetBoolean(name, &truth, nullptr)) && truth;
}
// 0 also stands for a null object and for a member that cannot be read as a number.
std::int32_t numberIn(IJSONObject* object, const wchar_t* name) {
  const KeptError kept;
  std::int32_t number = 0;
  return object && SUCCEEDED(object->GetLong(name, &number, nullptr)) ? number : 0;
}
ComPtr<IJSONObject> objectIn(IJSONObject* object, const wchar_t* name) {
  const KeptError kept;
  ComPtr<IJSONObject> inner;
  if (object) object->GetObject(name, inner.out(), nullptr);
  return inner;
}
ComPtr<IJSONArray> arrayIn(IJSONObject* object, const wchar_t* name) {
  const KeptError kept;
  ComPtr<IJSONArray> inner;
  if (object) object->GetArray(name, inner.out(), nullptr);
  return inner;
}

// Elements that yield no object are left out, so positions may differ from the array's:
// `[{},1,{}]` gives two objects, the second from index 2.
std::vector<ComPtr<IJSONObject>> objectsIn(IJSONArray* array) {
  const KeptError kept;
  std::vector<ComPtr<IJSONObject>> objects;
  std::int32_t count = 0;
  if (array) array->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IJSONObject> object;
    array->GetObject(i, object.out(), nullptr);
    if (object) objects.push_back(std::move(object));
  }
  return objects;
}

}  // namespace qiro
