/*
 * Keeps named values in an ordered list, finds them without regard to letter case, and offers them
 * through stream, XML and a pair of arrays. Copying the set clones the objects in it where they
 * can be cloned, while SetProperty keeps the caller's object itself. Loading from stream or XML
 * fills a fresh list first, so that failing input leaves the set as it was. The free functions at
 * the end turn a set into a vector of properties and such a vector into arrays.
 */
#include "platform/com/propertyset.h"

#include <algorithm>
#include <vector>

#include "platform/objects/persistent.h"
#include "platform/text/property.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {
namespace {

bool hasObject(const Property& property) { return property.value.vt == VT_UNKNOWN; }

// A copy has clones of the objects that can be cloned, nested property sets among them.
Property copyOf(const Property& property) {
  if (!hasObject(property)) return property;
  return {property.name, Variant(copyOrSame(property.value.punkVal).get())};
}

bool areEqual(const Property& a, const Property& b) {
  if (!(a.name == b.name)) return false;
  return hasObject(a) && hasObject(b) ? isEqualObject(a.value.punkVal, b.value.punkVal) : a.value == b.value;
}

class PropertySet final
    : public Object<IPropertySet, PersistentValue<PropertySet, CLSID_PropertySet>, IXMLSerialize> {
 public:
  PropertySet() = default;
  PropertySet(const PropertySet& other) : PropertySet() { *this = other; }
  PropertySet& operator=(const PropertySet& other) {
    if (this == &other) return *this;
    // The clones are made in a list of their own, so a throw halfway leaves this set untouched.
    std::vector<Property> copies;
    for (const Property& property : other.properties_) copies.push_back(copyOf(property));
    properties_ = std::move(copies);
    return *this;
  }
  // Declaring the copy operations suppresses the implicit move, and Load would then clone the
  // objects when it takes over the loaded set.
  PropertySet& operator=(PropertySet&&) = default;

  HRESULT GetProperty(const wchar_t* name, VARIANT* value) override {
    if (!value) return E_POINTER;
    VariantInit(value);
    const auto found = find(name);
    return found == properties_.end() ? E_FAIL : found->value.copyTo(value);
  }
  HRESULT SetProperty(const wchar_t* name, const VARIANT& value) override {
    if (!name) return E_POINTER;
    // What a value refers to may be gone later: the value itself is kept.
    Variant kept;
    // VariantCopyInd follows VT_BYREF and makes a copy; an object is only referenced once more. A
    // failure here comes before any change to the set.
    RETURN_IF_FAILED(VariantCopyInd(&kept, &value));
    const auto found = find(name);
    if (found == properties_.end()) {
      properties_.push_back({name, std::move(kept)});
    } else {
      // The first spelling and place stay: setting COLOR after Color changes the value under
      // Color.
      found->value = std::move(kept);
    }
    setDirty();
    return S_OK;
  }
  HRESULT RemoveProperty(const wchar_t* name) override {
    const auto found = find(name);
    if (found == properties_.end()) return E_FAIL;
    properties_.erase(found);
    setDirty();
    return S_OK;
  }
  HRESULT get_Count(std::int32_t* count) override {
    if (!count) return E_POINTER;
    *count = static_cast<std::int32_t>(properties_.size());
    return S_OK;
  }
  HRESULT GetAllProperties(VARIANT* names, VARIANT* values) override {
    return answerProperties(properties_, names, values);
  }

  HRESULT Serialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    RETURN_IF_FAILED(data->SetTypeName(L"PropertySet"));
    RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
    for (const Property& property : properties_) {
      RETURN_IF_FAILED(data->AddText(L"Key", property.name));
      RETURN_IF_FAILED(data->AddVariant(L"Value", property.value));
    }
    return S_OK;
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    std::vector<Property> properties;
    std::int32_t count = 0;
    RETURN_IF_FAILED(data->get_Count(&count));
    // Names and values alternate: with 4 elements the pairs are 0 and 1, then 2 and 3, so an odd
    // count cannot be right.
    if (count % 2) return E_FAIL;
    for (std::int32_t i = 0; i < count; i += 2) {
      BString name;
      Variant value;
      RETURN_IF_FAILED(data->GetText(i, name.out()));
      RETURN_IF_FAILED(data->GetVariant(i + 1, value.out()));
      properties.push_back({name.c_str(), value});
    }
    properties_ = std::move(properties);
    return S_OK;
  }

  HRESULT saveState(IStream* stream) {
    RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint32_t>(properties_.size())));
    for (const Property& property : properties_) {
      RETURN_IF_FAILED(WriteString(stream, property.name));
      RETURN_IF_FAILED(qiro::Write(stream, property.value));
    }
    return S_OK;
  }
  HRESULT loadState(IStream* stream) {
    std::uint32_t count = 0;
    RETURN_IF_FAILED(KelStreamRead(stream, &count));
    // Appends, so it needs an empty set, which Load provides. The count from the stream reserves
    // nothing; one that is too large ends at the first read that fails.
    for (std::uint32_t i = 0; i < count; ++i) {
      Property property;
      RETURN_IF_FAILED(ReadString(stream, property.name));
      RETURN_IF_FAILED(qiro::Read(stream, property.value.out()));
      properties_.push_back(std::move(property));
    }
    return S_OK;
  }
  bool hasSameState(const PropertySet& other) const {
    // The order counts: two properties set in the opposite order make an unequal set. Lists of
    // different length are unequal too.
    return std::equal(properties_.begin(), properties_.end(), other.properties_.begin(),
                      other.properties_.end(), areEqual);
  }

 private:
  std::vector<Property>::iterator find(const wchar_t* name) {
    return std::find_if(properties_.begin(), properties_.end(),
                        [name](const Property& property) { return property.name.CompareNoCase(name) == 0; });
  }

  std::vector<Property> properties_;
};

const ClassRegistration registration = registerClass<PropertySet>(CLSID_PropertySet, L"qiro.PropertySet");
const XmlTypeRegistration xmlType(L"PropertySet", CLSID_PropertySet);

}  // namespace

String textIn(IPropertySet* properties, const wchar_t* name) {
  Variant value;
  return properties && SUCCEEDED(properties->GetProperty(name, value.out())) ? value.text() : String();
}

std::vector<Property> propertiesOf(IPropertySet& set) {
  Variant names, values;
  // An empty array has the upper bound -1, one of 3 elements has 2, so the loop below includes the
  // last index.
  std::int32_t last = -1;
  check(set.GetAllProperties(names.out(), values.out()));
  SafeArrayGetUBound(names.parray, 1, &last);
  std::vector<Property> properties;
  for (std::int32_t i = 0; i <= last; ++i) {
    BString name;
    Variant value;
    // SafeArrayGetElement hands out copies, so the results stay valid once the arrays are gone.
    check(SafeArrayGetElement(names.parray, &i, name.out()));
    check(SafeArrayGetElement(values.parray, &i, value.out()));
    properties.push_back({String(name.c_str()), std::move(value)});
  }
  return properties;
}

HRESULT answerProperties(const std::vector<Property>& properties, VARIANT* names, VARIANT* values) {
  if (!names || !values) return E_POINTER;
  // Both outputs stay empty until the end, so a failure halfway does not hand out one array
  // without the other.
  VariantInit(names);
  VariantInit(values);
  const auto count = static_cast<std::uint32_t>(properties.size());
  Variant allNames, allValues;
  allNames.parray = SafeArrayCreateVector(VT_BSTR, 0, count);
  allNames.vt = VT_ARRAY | VT_BSTR;
  allValues.parray = SafeArrayCreateVector(VT_VARIANT, 0, count);
  allValues.vt = VT_ARRAY | VT_VARIANT;
  for (std::int32_t i = 0; i < static_cast<std::int32_t>(count); ++i) {
    const Property& property = properties[static_cast<std::size_t>(i)];
    // SafeArrayPutElement takes the BSTR itself but the address of the VARIANT, and copies both,
    // so the temporary BString may go at once.
    RETURN_IF_FAILED(SafeArrayPutElement(allNames.parray, &i, BString(property.name).get()));
    RETURN_IF_FAILED(SafeArrayPutElement(allValues.parray, &i, &property.value));
  }
  *names = allNames.detach();
  *values = allValues.detach();
  return S_OK;
}

}  // namespace qiro
