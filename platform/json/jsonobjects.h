// The objects and arrays behind the interfaces of json.h, for those who read and write them as a whole.
#pragma once

#include <set>
#include <string>
#include <variant>
#include <vector>

#include "platform/com/object.h"
#include "platform/json/json.h"

namespace qiro::json {

class JsonObject;
class JsonArray;

// Texts are UTF-8: most are only passed on.
using Value = std::variant<std::nullptr_t, bool, std::int64_t, double, std::string, ComPtr<JsonObject>,
                           ComPtr<JsonArray>>;

struct Member {
  std::string name;
  Value value;
};

// Members in their order. Few are searched one by one, many have an index beside them.
class Members {
 public:
  Members() = default;
  Members(const Members&) = delete;
  Members& operator=(const Members&) = delete;

  const std::vector<Member>& all() const { return members_; }
  std::vector<Value> takeValues();
  const Value* find(std::string_view name) const;
  void set(std::string name, Value value);
  bool remove(std::string_view name);
  void swap(Members& other);

 private:
  static constexpr std::size_t kFew = 16;
  struct ByName {
    using is_transparent = void;
    const std::vector<Member>* members;
    std::string_view nameAt(std::uint32_t place) const { return (*members)[place].name; }
    bool operator()(std::uint32_t a, std::uint32_t b) const { return nameAt(a) < nameAt(b); }
    bool operator()(std::uint32_t a, std::string_view b) const { return nameAt(a) < b; }
    bool operator()(std::string_view a, std::uint32_t b) const { return a < nameAt(b); }
  };
  std::vector<Member>::iterator search(std::string_view name);
  void indexAll();

  std::vector<Member> members_;
  std::set<std::uint32_t, ByName> index_{ByName{&members_}};  // empty as long as there are few
};

// Lets go of values, however deeply others are nested in them: each level by itself would go down the stack.
void letGo(std::vector<Value> values);

class JsonObject final : public Object<IJSONObject> {
 public:
  ~JsonObject() override;
  Members& members() { return members_; }

  HRESULT Parse(const wchar_t* text) override;
  HRESULT ToText(std::int32_t flags, BSTR* text) override;
  HRESULT get_Count(std::int32_t* count) override;
  HRESULT GetMember(std::int32_t index, BSTR* name, VARIANT* value) override;
  HRESULT HasMember(const wchar_t* name, VARIANT_BOOL* has) override;
  HRESULT IsNull(const wchar_t* name, VARIANT_BOOL* null) override;
  HRESULT GetBoolean(const wchar_t* name, VARIANT_BOOL* value, VARIANT_BOOL* found) override;
  HRESULT GetLong(const wchar_t* name, std::int32_t* value, VARIANT_BOOL* found) override;
  HRESULT GetDouble(const wchar_t* name, double* value, VARIANT_BOOL* found) override;
  HRESULT GetDate(const wchar_t* name, DATE* value, VARIANT_BOOL* found) override;
  HRESULT GetText(const wchar_t* name, BSTR* value, VARIANT_BOOL* found) override;
  HRESULT GetObject(const wchar_t* name, IJSONObject** value, VARIANT_BOOL* found) override;
  HRESULT GetArray(const wchar_t* name, IJSONArray** value, VARIANT_BOOL* found) override;
  HRESULT AddBoolean(const wchar_t* name, VARIANT_BOOL value) override;
  HRESULT AddLong(const wchar_t* name, std::int32_t value) override;
  HRESULT AddDouble(const wchar_t* name, double value) override;
  HRESULT AddDoubleWithPrecision(const wchar_t* name, double value, std::int32_t decimals) override;
  HRESULT AddDate(const wchar_t* name, DATE value) override;
  HRESULT AddText(const wchar_t* name, const wchar_t* value) override;
  HRESULT AddObject(const wchar_t* name, IJSONObject* value) override;
  HRESULT AddArray(const wchar_t* name, IJSONArray* value) override;
  HRESULT AddNull(const wchar_t* name) override;
  HRESULT AddVariant(const wchar_t* name, const VARIANT& value) override;
  HRESULT Remove(const wchar_t* name) override;

 private:
  HRESULT add(const wchar_t* name, Value value);
  // Reads the member as a T with one of the functions of values.h.
  template <class T>
  HRESULT get(const wchar_t* name, T* value, VARIANT_BOOL* found, bool (*read)(const Value&, T*)) const;

  Members members_;
};

class JsonArray final : public Object<IJSONArray> {
 public:
  ~JsonArray() override { letGo(std::move(elements_)); }
  std::vector<Value>& elements();  // throws when an unread text is no array

  // The text of an array that nobody has read yet; empty for all others.
  const std::string& unread() const { return unread_; }
  void setUnread(std::string text) { unread_ = std::move(text); }

  HRESULT get_Count(std::int32_t* count) override;
  HRESULT GetVariant(std::int32_t index, VARIANT* value, VARIANT_BOOL* found) override;
  HRESULT GetText(std::int32_t index, BSTR* value, VARIANT_BOOL* found) override;
  HRESULT GetObject(std::int32_t index, IJSONObject** value, VARIANT_BOOL* found) override;
  HRESULT GetArray(std::int32_t index, IJSONArray** value, VARIANT_BOOL* found) override;
  HRESULT AddLong(std::int32_t value) override;
  HRESULT AddObject(IJSONObject* value) override;
  HRESULT AddNewObject(IJSONObject** value) override;
  HRESULT AddArray(IJSONArray* value) override;
  HRESULT AddVariant(const VARIANT& value) override;
  HRESULT Remove(std::int32_t index) override;

 private:
  template <class T>
  HRESULT get(std::int32_t index, T* value, VARIANT_BOOL* found, bool (*read)(const Value&, T*));

  std::vector<Value> elements_;
  std::string unread_;
};

// The text of an array: where nobody has read it yet, as it came and without a copy. Else it is written.
std::string_view arrayText(IJSONArray& array, std::string& written);

}  // namespace qiro::json
