/*
 * Turns the body of a request into a Form, which maps the name of an input to what was sent for
 * it. A Body is filled first, piece by piece, and gives up when too much comes. formOf then reads
 * it as JSON or as the fields of a browser, by the Content-Type, and counts the values before it
 * makes them. It does not ask isWhole: the caller has to, before the call. A character 0 or too
 * many values end in a Failure.
 */
#include "clientform.h"

#include <algorithm>
#include <functional>
#include <sstream>

#include "platform/com/answer.h"
#include "platform/json/json.h"
#include "platform/os/utf8.h"
#include "platform/text/bstring.h"
#include "platform/text/variantvalue.h"

using namespace qiro;

namespace {

// The rest of a condition behind it would not count.
std::wstring withoutZero(std::wstring text) {
  if (text.find(L'\0') != text.npos) throw Failure{E_INVALIDARG, L"A text cannot hold the character 0."};
  return text;
}

// What JSON has for the input of that name. `text`: of what is no list, and no truth.
Sent sentOf(const Variant& value, const BString& name, const std::function<std::wstring()>& text) {
  if (value.vt == VT_BOOL) return {value.boolVal ? L"true" : L"false"};
  if (!value.isObject()) return {withoutZero(text())};
  const auto list = query<IJSONArray>(value.punkVal);
  if (!list)
    throw Failure{E_INVALIDARG,
                  L"The input '" + std::wstring(name.view()) + L"' is no text, number or list."};
  Sent sent{.text = {}, .isList = true};
  std::int32_t count = 0;
  VARIANT_BOOL found = VARIANT_FALSE;
  check(list->get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    Variant member;
    check(list->GetVariant(i, &member, &found));
    // A member can be a list itself: [[1, 2], [3]] becomes two members that have two and one of
    // their own. The lambda runs before sentOf returns, so it may hold i by reference.
    sent.members.push_back(sentOf(member, name, [&] {
      BString own;
      check(list->GetText(i, own.out(), &found));
      return std::wstring(own.view());
    }));
  }
  return sent;
}

Form formOf(IJSONObject& object) {
  Form form;
  std::int32_t count = 0;
  check(object.get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    BString name;
    Variant value;
    check(object.GetMember(i, name.out(), &value));
    if (value.isObject() || hasValue(&object, name))
      form.emplace(toUtf8(name.view()), sentOf(value, name, [&] { return textIn(&object, name); }));
  }
  return form;
}

// Browsers send a choice of several as "names=Egypt&names=Kenya".
void add(Form& form, const std::string& name, const std::string& value) {
  Sent sent{withoutZero(fromUtf8(value))};
  const auto [known, isNew] = form.try_emplace(name, sent);
  if (isNew) return;
  // The first value stays a plain text. The second turns the entry into a list that begins with a
  // copy of the first, so one choice from a browser is no list, but two are.
  if (!known->second.isList) known->second = Sent{.text = {}, .members = {known->second}, .isList = true};
  known->second.members.push_back(std::move(sent));
}

constexpr std::size_t kMostBytes = 64 << 20;
constexpr std::size_t kMostValues = 100'000;  // each takes many times the room of its letters

void requireFew(std::size_t values) {
  if (values > kMostValues) throw Failure{E_INVALIDARG, L"A request can have 100,000 values at most."};
}

// Counted before they are made.
std::size_t valuesIn(std::string_view json) {
  // A value stands behind a comma or is the first behind a bracket, so the count is not below the
  // number of members. {"a": [1, 2], "b": "x,y"} gives 4: two brackets and two commas, without the
  // one in the text. A backslash skips the next character, or \" would seem to end the text.
  std::size_t count = 0;
  bool isText = false;
  for (std::size_t i = 0; i < json.size(); ++i) {
    if (isText && json[i] == '\\')
      ++i;
    else if (json[i] == '"')
      isText = !isText;
    else
      count += !isText && std::string_view(",[{").find(json[i]) != std::string_view::npos;
  }
  return count;
}

}  // namespace

Body::Body(const httplib::Request& request, const httplib::ContentReader& read) {
  const auto take = [this](const char* bytes, std::size_t count) {
    // Bytes are counted even when they are no longer kept. They belong to the part begun last, or
    // to text_ while there is none.
    if ((size_ += count) <= kMostBytes) (parts_.empty() ? text_ : parts_.back().content).append(bytes, count);
    return size_ < 2 * kMostBytes;  // who has nearly done hears why he is refused
  };
  const auto begin = [this](const httplib::MultipartFormData& part) {
    // The names count too, and the room of the part itself, or countless empty parts would cost
    // nothing.
    size_ += sizeof part + part.name.size() + part.filename.size() + part.content_type.size();
    return size_ <= kMostBytes && (parts_.push_back(part), true);
  };
  // A finished read is not enough: between one and two times kMostBytes it succeeds, although
  // bytes were dropped.
  isWhole_ = (request.is_multipart_form_data() ? read(begin, take) : read(take)) && size_ <= kMostBytes;
}

bool Body::isTooLong() const { return size_ > kMostBytes; }

Form formOf(const httplib::Request& request, const Body& body) {
  if (request.get_header_value("Content-Type").starts_with(kJson)) {
    requireFew(valuesIn(body.text()));
    return formOf(*parseJson(body.text()));
  }
  Form form;
  requireFew(body.parts().size() + static_cast<std::size_t>(std::ranges::count(body.text(), '&')));
  for (const httplib::MultipartFormData& part : body.parts()) add(form, part.name, part.content);
  std::istringstream pairs(body.text());
  for (std::string pair; std::getline(pairs, pair, '&');) {
    // Without a sign of equality both ends are held at the size: "flag" gives the name "flag" and
    // an empty value, where substr(5) would throw. Decoding comes after the split, so that a coded
    // & or = stays in its value.
    const std::size_t equals = std::min(pair.find('='), pair.size());
    const std::string value = pair.substr(std::min(equals + 1, pair.size()));
    add(form, httplib::detail::decode_url(pair.substr(0, equals), true),
        httplib::detail::decode_url(value, true));
  }
  return form;
}
