// JSON as objects: what services and portals send, and are sent.
//
//   const ComPtr<IJSONObject> layer = parseJson(reply);          // throws for a text that is no object
//   const std::wstring name = textIn(layer.get(), L"name");      // empty when there is none
//   for (const ComPtr<IJSONObject>& field : objectsIn(arrayIn(layer.get(), L"fields").get())) …
//
// Members keep the order in which they were added; adding a name that is there replaces its value in its
// place. Objects and arrays are shared, not copied: who changes one that was added elsewhere changes it
// there. Names are found at once also among many. Texts that are nested deeper than `kMostJsonLevels` are
// refused.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/com/comptr.h"
#include "platform/com/variant.h"

namespace qiro {

inline constexpr int kMostJsonLevels = 500;

struct IJSONArray;

// Every Get… answers the value and whether the member is there; if it is not, the value stays as the caller
// left it, but objects and arrays become null. A member of another kind is a failure. A null counts as an
// empty text, no object, no array and not-a-number; as a whole number or a truth value it counts as left out.
struct IJSONObject : IUnknown {
  static constexpr GUID iid = "{5C0B7A1E-3F64-4D0B-9E57-6A2D8C41F703}"_guid;
  virtual HRESULT Parse(const wchar_t* text) = 0;              // a failure leaves what was there
  virtual HRESULT ToText(std::int32_t flags, BSTR* text) = 0;  // flags: 0
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT GetMember(std::int32_t index, BSTR* name, VARIANT* value) = 0;  // VT_NULL for null
  virtual HRESULT HasMember(const wchar_t* name, VARIANT_BOOL* has) = 0;
  virtual HRESULT IsNull(const wchar_t* name, VARIANT_BOOL* null) = 0;

  virtual HRESULT GetBoolean(const wchar_t* name, VARIANT_BOOL* value, VARIANT_BOOL* found) = 0;
  virtual HRESULT GetLong(const wchar_t* name, std::int32_t* value, VARIANT_BOOL* found) = 0;
  virtual HRESULT GetDouble(const wchar_t* name, double* value, VARIANT_BOOL* found) = 0;
  virtual HRESULT GetDate(const wchar_t* name, DATE* value, VARIANT_BOOL* found) = 0;
  virtual HRESULT GetText(const wchar_t* name, BSTR* value, VARIANT_BOOL* found) = 0;  // of numbers too
  virtual HRESULT GetObject(const wchar_t* name, IJSONObject** value, VARIANT_BOOL* found) = 0;
  virtual HRESULT GetArray(const wchar_t* name, IJSONArray** value, VARIANT_BOOL* found) = 0;

  virtual HRESULT AddBoolean(const wchar_t* name, VARIANT_BOOL value) = 0;
  virtual HRESULT AddLong(const wchar_t* name, std::int32_t value) = 0;
  virtual HRESULT AddDouble(const wchar_t* name, double value) = 0;  // null for what is no number
  virtual HRESULT AddDoubleWithPrecision(const wchar_t* name, double value, std::int32_t decimals) = 0;
  virtual HRESULT AddDate(const wchar_t* name, DATE value) = 0;  // milliseconds since 1970
  virtual HRESULT AddText(const wchar_t* name, const wchar_t* value) = 0;
  virtual HRESULT AddObject(const wchar_t* name, IJSONObject* value) = 0;  // null for a null pointer
  virtual HRESULT AddArray(const wchar_t* name, IJSONArray* value) = 0;
  virtual HRESULT AddNull(const wchar_t* name) = 0;
  virtual HRESULT AddVariant(const wchar_t* name, const VARIANT& value) = 0;
  virtual HRESULT Remove(const wchar_t* name) = 0;  // S_FALSE when there is none
};

// Indices count from 0; `found` is false behind the last.
struct IJSONArray : IUnknown {
  static constexpr GUID iid = "{B83F1D52-9A07-4C6E-8D35-17E4C02B6A94}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT GetVariant(std::int32_t index, VARIANT* value, VARIANT_BOOL* found) = 0;
  virtual HRESULT GetText(std::int32_t index, BSTR* value, VARIANT_BOOL* found) = 0;
  virtual HRESULT GetObject(std::int32_t index, IJSONObject** value, VARIANT_BOOL* found) = 0;
  virtual HRESULT GetArray(std::int32_t index, IJSONArray** value, VARIANT_BOOL* found) = 0;
  virtual HRESULT AddLong(std::int32_t value) = 0;
  virtual HRESULT AddObject(IJSONObject* value) = 0;
  virtual HRESULT AddNewObject(IJSONObject** value) = 0;
  virtual HRESULT AddArray(IJSONArray* value) = 0;
  virtual HRESULT AddVariant(const VARIANT& value) = 0;
  virtual HRESULT Remove(std::int32_t index) = 0;
};

// IJSONObject; IJSONArray
inline constexpr CLSID CLSID_JSONObject = "{DB25E387-8D9F-4D79-B1DF-8F65694465F0}"_guid;
inline constexpr CLSID CLSID_JSONArray = "{7F763998-814E-45BD-9EBD-28CDA2A10FC6}"_guid;

// Between objects and UTF-8, as files and servers have it. They throw a Failure that says what is wrong.
ComPtr<IJSONObject> parseJson(std::string_view utf8);
// The same for answers of others, which may be large: a text whose values would fill the memory is refused
// with E_OUTOFMEMORY. The array of the name `unread`, if that is not empty, stays text until somebody asks
// for its elements. Who reads it piece by piece (events.h) takes its text as it came.
ComPtr<IJSONObject> parseJson(std::string utf8, std::string_view unread);
std::string jsonText(IJSONObject& object);
std::string jsonText(IJSONArray& array);

// A text as JSON writes it, with its quotes.
std::wstring quotedJson(std::wstring_view text);

// Members that may be missing, or of another kind: then the text is empty, the object null. The object may be
// null itself.
bool hasMember(IJSONObject* object, const wchar_t* name);
bool hasValue(IJSONObject* object, const wchar_t* name);  // a member that is not null
std::wstring textIn(IJSONObject* object, const wchar_t* name);
bool isTrueIn(IJSONObject* object, const wchar_t* name);
std::int32_t numberIn(IJSONObject* object, const wchar_t* name);  // 0 when there is none
ComPtr<IJSONObject> objectIn(IJSONObject* object, const wchar_t* name);
ComPtr<IJSONArray> arrayIn(IJSONObject* object, const wchar_t* name);
// The elements that are objects. The array may be null.
std::vector<ComPtr<IJSONObject>> objectsIn(IJSONArray* array);

}  // namespace qiro
