// JSON texts to objects and back, and short ways to members.
#include "platform/json/json.h"

#include <charconv>

#include "platform/com/answer.h"
#include "platform/json/events.h"
#include "platform/json/jsonobjects.h"
#include "platform/os/utf8.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

using json::JsonArray;
using json::JsonObject;
using json::Value;

// Puts what is read where it belongs: into the innermost object or array that is still open.
class Builder final : public JsonEvents {
 public:
  ComPtr<JsonObject> result;

  bool onNull() override { return put(nullptr); }
  bool onBoolean(bool value) override { return put(value); }
  bool onInteger(std::int64_t value) override { return put(value); }
  bool onReal(double value) override { return put(value); }
  bool onText(std::string& value) override { return put(std::move(value)); }
  bool onName(std::string& name) override { return open_.back().name = std::move(name), true; }
  bool beginObject() override {
    const auto object = make<JsonObject>();
    if (open_.empty()) {
      result = object;
    } else {
      put(object);
    }
    open_.push_back({object.get(), nullptr, {}});
    return true;
  }
  bool beginArray() override {
    const auto array = make<JsonArray>();
    put(array);
    open_.push_back({nullptr, array.get(), {}});
    return true;
  }
  bool endObject() override { return open_.pop_back(), true; }
  bool endArray() override { return open_.pop_back(), true; }

 private:
  struct Open {
    JsonObject* object;
    JsonArray* array;
    std::string name;  // of the member that comes next
  };

  bool put(Value value) {
    if (open_.empty()) throw Failure{E_INVALIDARG, L"The JSON is no object."};
    Open& inner = open_.back();
    if (inner.object) {
      inner.object->members().set(std::move(inner.name), std::move(value));
    } else {
      inner.array->elements().push_back(std::move(value));
    }
    return true;
  }

  std::vector<Open> open_;
};

class Writer {
 public:
  std::string text;

  void operator()(std::nullptr_t) { text += "null"; }
  void operator()(bool value) { text += value ? "true" : "false"; }
  void operator()(std::int64_t value) { addNumber(value); }
  void operator()(double value) {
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

template <class Own, class I>
std::string textOfOwn(I& object) {
  auto* const own = dynamic_cast<Own*>(&object);
  if (!own) throw Failure{E_INVALIDARG, L"Only JSON of this library can be written."};
  Writer writer;
  writer.write(*own);
  return std::move(writer.text);
}

}  // namespace

ComPtr<IJSONObject> parseJson(std::string_view utf8) {
  Builder builder;
  readJson(utf8, builder);
  return builder.result;
}

std::string jsonText(IJSONObject& object) { return textOfOwn<JsonObject>(object); }
std::string jsonText(IJSONArray& array) { return textOfOwn<JsonArray>(array); }

std::wstring quotedJson(std::wstring_view text) {
  Writer writer;
  writer(toUtf8(text));
  return fromUtf8(writer.text);
}

bool hasMember(IJSONObject* object, const wchar_t* name) {
  VARIANT_BOOL has = VARIANT_FALSE;
  return object && SUCCEEDED(object->HasMember(name, &has)) && has;
}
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
