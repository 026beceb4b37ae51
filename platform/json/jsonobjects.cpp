/*
 * Keeps the members of JSON objects and the elements of JSON arrays, and answers the COM
 * interfaces over them. A reading call finds a Value and has a function of values.h turn it into
 * the type asked for; an adding call turns its argument into a Value first. Names are converted to
 * UTF-8 on the way in. Larger objects carry an index of positions, which has to match the member
 * list after each change. An array may hold raw text until its elements are needed.
 */
#include "platform/json/jsonobjects.h"

#include <algorithm>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/json/values.h"
#include "platform/os/utf8.h"
#include "platform/text/bstring.h"

namespace qiro::json {
namespace {

const ClassRegistration objects = registerClass<JsonObject>(CLSID_JSONObject, L"qiro.JSONObject");
const ClassRegistration arrays = registerClass<JsonArray>(CLSID_JSONArray, L"qiro.JSONArray");

std::string nameOf(const wchar_t* name) {
  return toUtf8(name ? std::wstring_view(name) : std::wstring_view());
}

bool isContainer(const Value& value) {
  return std::holds_alternative<ComPtr<JsonObject>>(value) ||
         std::holds_alternative<ComPtr<JsonArray>>(value);
}

template <class T>
void clearMissing(T*) {}
// A BSTR* fits this overload too, being a wchar_t**. The test on IUnknown leaves it alone, so that
// only interface pointers become null.
template <class T>
void clearMissing(T** object) {
  if constexpr (std::is_base_of_v<IUnknown, T>) *object = nullptr;
}

// Something that is not there is S_OK with `isFound` false, not a failure. `isFound` may be null,
// `value` may not. It turns true only after `read` has returned, so a read that throws leaves it
// false; one that returns false, as readLong does for a null, counts as left out.
template <class T>
HRESULT answerFound(const Value* found, T* value, VARIANT_BOOL* isFound, bool (*read)(const Value&, T*)) {
  if (!value) return E_POINTER;
  clearMissing(value);
  if (isFound) *isFound = VARIANT_FALSE;
  if (!found) return S_OK;
  return answer([&] {
    const bool has = read(*found, value);
    if (isFound) *isFound = toVariantBool(has);
  });
}

}  // namespace

// The index holds positions, not names; its comparator looks the names up in members_. An empty
// index means that there are few members, which are then gone through in order.
std::vector<Member>::iterator Members::search(std::string_view name) {
  if (index_.empty()) return std::ranges::find(members_, name, &Member::name);
  const auto found = index_.find(name);
  return found == index_.end() ? members_.end() : members_.begin() + *found;
}
const Value* Members::find(std::string_view name) const {
  const auto found = const_cast<Members*>(this)->search(name);
  return found == members_.end() ? nullptr : &found->value;
}

// With an index the member is appended first, because the comparator can only read names that are
// in members_; the insertion then tells whether the name is new. For a name known at place 3 of 20
// members, insert answers 3: the value moves there from place 20 and the appended member goes
// again, so order and index stay as they were.
void Members::set(std::string name, Value value) {
  const auto found = index_.empty() ? search(name) : members_.end();
  if (found != members_.end()) {
    found->value = std::move(value);
    return;
  }
  members_.push_back({std::move(name), std::move(value)});
  if (index_.empty()) {
    if (members_.size() > kFew) indexAll();
  } else if (const auto [place, isNew] = index_.insert(static_cast<std::uint32_t>(members_.size() - 1));
             !isNew) {
    members_[*place].value = std::move(members_.back().value);
    members_.pop_back();
  }
}

bool Members::remove(std::string_view name) {
  const auto found = search(name);
  if (found == members_.end()) return false;
  // Positions behind the removed member shift by one, so the index is dropped as a whole and built
  // anew. From 17 members down to 16 it stays empty.
  index_.clear();
  members_.erase(found);
  if (members_.size() > kFew) indexAll();
  return true;
}

void Members::indexAll() {
  for (std::uint32_t i = 0; i < members_.size(); ++i) index_.insert(i);
}

// Only the lists change places. Each index compares through a pointer to the members_ beside it,
// so both are emptied before the swap and rebuilt from the new lists.
void Members::swap(Members& other) {
  index_.clear();
  other.index_.clear();
  members_.swap(other.members_);
  if (members_.size() > kFew) indexAll();
  if (other.members_.size() > kFew) other.indexAll();
}

std::vector<Value> Members::takeValues() {
  std::vector<Value> values;
  for (Member& member : members_) {
    if (isContainer(member.value)) values.push_back(std::move(member.value));
  }
  return values;
}

// Takes nested containers apart in a loop. When A holds B and B holds C, the destructor of A
// passes B in here. Once the loop drops the last reference to B, its destructor calls letGo again,
// which finds `waiting` set, adds C to the outer list and returns.
void letGo(std::vector<Value> values) {
  thread_local std::vector<Value>* waiting = nullptr;  // of the outermost call
  if (waiting) {
    for (Value& value : values) {
      if (isContainer(value)) waiting->push_back(std::move(value));
    }
    return;
  }
  waiting = &values;
  while (!values.empty()) {
    // Taken off the list before it is released, since its destructor may add to the same list.
    const Value last = std::move(values.back());
    values.pop_back();
  }
  waiting = nullptr;
}

JsonObject::~JsonObject() { letGo(members_.takeValues()); }

HRESULT JsonObject::add(const wchar_t* name, Value value) {
  if (!name) return E_POINTER;
  members_.set(nameOf(name), std::move(value));
  return S_OK;
}

template <class T>
HRESULT JsonObject::get(const wchar_t* name, T* value, VARIANT_BOOL* found,
                        bool (*read)(const Value&, T*)) const {
  return answerFound(members_.find(nameOf(name)), value, found, read);
}

HRESULT JsonObject::Parse(const wchar_t* text) {
  return answer([&] {
    // Read into an object of its own and swapped in only after that has succeeded. The cast below
    // relies on parseJson making a JsonObject.
    const ComPtr<IJSONObject> parsed = parseJson(nameOf(text));
    members_.swap(static_cast<JsonObject&>(*parsed).members_);
  });
}
HRESULT JsonObject::ToText(std::int32_t, BSTR* text) {
  return answer([&] { return answerText(fromUtf8(jsonText(*this)), text); });
}

HRESULT JsonObject::get_Count(std::int32_t* count) { return answerValue(members_.all().size(), count); }
HRESULT JsonObject::GetMember(std::int32_t index, BSTR* name, VARIANT* value) {
  if (!name || !value) return E_POINTER;
  if (index < 0 || static_cast<std::size_t>(index) >= members_.all().size()) return E_INVALIDARG;
  const Member& member = members_.all()[static_cast<std::size_t>(index)];
  return answer([&] {
    readVariant(member.value, value);
    return answerText(fromUtf8(member.name), name);
  });
}
HRESULT JsonObject::HasMember(const wchar_t* name, VARIANT_BOOL* has) {
  return answerBool(members_.find(nameOf(name)) != nullptr, has);
}
HRESULT JsonObject::IsNull(const wchar_t* name, VARIANT_BOOL* null) {
  const Value* const found = members_.find(nameOf(name));
  return answerBool(found && std::holds_alternative<std::nullptr_t>(*found), null);
}

HRESULT JsonObject::GetBoolean(const wchar_t* name, VARIANT_BOOL* value, VARIANT_BOOL* found) {
  return get(name, value, found, readBoolean);
}
HRESULT JsonObject::GetLong(const wchar_t* name, std::int32_t* value, VARIANT_BOOL* found) {
  return get(name, value, found, readLong);
}
HRESULT JsonObject::GetDouble(const wchar_t* name, double* value, VARIANT_BOOL* found) {
  return get(name, value, found, readDouble);
}
HRESULT JsonObject::GetDate(const wchar_t* name, DATE* value, VARIANT_BOOL* found) {
  return get(name, value, found, readDate);
}
HRESULT JsonObject::GetText(const wchar_t* name, BSTR* value, VARIANT_BOOL* found) {
  return get(name, value, found, readText);
}
HRESULT JsonObject::GetObject(const wchar_t* name, IJSONObject** value, VARIANT_BOOL* found) {
  return get(name, value, found, readObject);
}
HRESULT JsonObject::GetArray(const wchar_t* name, IJSONArray** value, VARIANT_BOOL* found) {
  return get(name, value, found, readArray);
}

HRESULT JsonObject::AddBoolean(const wchar_t* name, VARIANT_BOOL value) {
  // Any VARIANT_BOOL but 0 counts as true, also 1.
  return add(name, value != VARIANT_FALSE);
}
HRESULT JsonObject::AddLong(const wchar_t* name, std::int32_t value) {
  return add(name, std::int64_t{value});
}
HRESULT JsonObject::AddDouble(const wchar_t* name, double value) { return add(name, valueOf(value)); }
HRESULT JsonObject::AddDoubleWithPrecision(const wchar_t* name, double value, std::int32_t decimals) {
  return add(name, valueOf(value, decimals));
}
HRESULT JsonObject::AddDate(const wchar_t* name, DATE value) { return add(name, valueOfDate(value)); }
HRESULT JsonObject::AddText(const wchar_t* name, const wchar_t* value) { return add(name, valueOf(value)); }
HRESULT JsonObject::AddObject(const wchar_t* name, IJSONObject* value) {
  return answer([&] { return add(name, valueOf(value)); });
}
HRESULT JsonObject::AddArray(const wchar_t* name, IJSONArray* value) {
  return answer([&] { return add(name, valueOf(value)); });
}
HRESULT JsonObject::AddNull(const wchar_t* name) { return add(name, nullptr); }
HRESULT JsonObject::AddVariant(const wchar_t* name, const VARIANT& value) {
  return answer([&] { return add(name, valueOf(value)); });
}
HRESULT JsonObject::Remove(const wchar_t* name) { return members_.remove(nameOf(name)) ? S_OK : S_FALSE; }

// Reads the kept text on first use. parseJson takes only objects, so the text is wrapped as the
// member `list` and the elements are swapped out of the result. unread_ is cleared last: if
// parsing throws, the text is still there for the next call.
std::vector<Value>& JsonArray::elements() {
  if (unread_.empty()) return elements_;
  const auto holder = parseJson("{\"list\":" + unread_ + "}", "");
  const auto list = arrayIn(holder.get(), L"list");
  elements_.swap(dynamic_cast<JsonArray&>(*list).elements_);
  unread_.clear();
  return elements_;
}

template <class T>
HRESULT JsonArray::get(std::int32_t index, T* value, VARIANT_BOOL* found, bool (*read)(const Value&, T*)) {
  return answer([&] {
    // May have to parse and can throw, so it is called inside `answer`. A negative index is then
    // treated like one behind the last.
    const std::vector<Value>& all = elements();
    const bool has = index >= 0 && static_cast<std::size_t>(index) < all.size();
    return answerFound(has ? &all[static_cast<std::size_t>(index)] : nullptr, value, found, read);
  });
}

HRESULT JsonArray::get_Count(std::int32_t* count) {
  return answer([&] { return answerValue(elements().size(), count); });
}
HRESULT JsonArray::GetVariant(std::int32_t index, VARIANT* value, VARIANT_BOOL* found) {
  return get(index, value, found, readVariant);
}
HRESULT JsonArray::GetText(std::int32_t index, BSTR* value, VARIANT_BOOL* found) {
  return get(index, value, found, readText);
}
HRESULT JsonArray::GetObject(std::int32_t index, IJSONObject** value, VARIANT_BOOL* found) {
  return get(index, value, found, readObject);
}
HRESULT JsonArray::GetArray(std::int32_t index, IJSONArray** value, VARIANT_BOOL* found) {
  return get(index, value, found, readArray);
}
HRESULT JsonArray::AddLong(std::int32_t value) {
  return answer([&] { elements().emplace_back(std::int64_t{value}); });
}
HRESULT JsonArray::AddObject(IJSONObject* value) {
  return answer([&] { elements().push_back(valueOf(value)); });
}
HRESULT JsonArray::AddNewObject(IJSONObject** value) {
  if (!value) return E_POINTER;
  return answer([&] {
    // The array and the caller share this one object: members the caller adds later show up in the
    // array.
    const auto added = make<JsonObject>();
    elements().emplace_back(added);
    return added.copyTo(value);
  });
}
HRESULT JsonArray::AddArray(IJSONArray* value) {
  return answer([&] { elements().push_back(valueOf(value)); });
}
HRESULT JsonArray::AddVariant(const VARIANT& value) {
  return answer([&] { elements().push_back(valueOf(value)); });
}
HRESULT JsonArray::Remove(std::int32_t index) {
  return answer([&] {
    std::vector<Value>& all = elements();
    if (index < 0 || static_cast<std::size_t>(index) >= all.size()) return E_INVALIDARG;
    all.erase(all.begin() + index);
    return S_OK;
  });
}

// The view points into the kept text of the array or into `written`. It holds only while `written`
// is unchanged and nobody asks for the elements, since elements() clears the kept text.
std::string_view arrayText(IJSONArray& array, std::string& written) {
  const auto* const own = dynamic_cast<JsonArray*>(&array);
  if (own && !own->unread().empty()) return own->unread();
  return written = jsonText(array);
}

}  // namespace qiro::json
