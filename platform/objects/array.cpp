/*
 * Two list objects behind COM interfaces: one holds references to objects, the other texts. Both
 * check a position before they touch the vector, mark themselves as changed when elements are
 * edited, and can be stored in a stream or in XML. In a stream the count comes first and the
 * elements follow. The XML readers fill a vector of their own and put it in place only when the
 * last element was read, so that a failure leaves the old list as it was.
 */
#include "platform/com/array.h"

#include <algorithm>
#include <vector>

#include "platform/objects/persistent.h"
#include "platform/text/bstring.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {
namespace {

// One position in a list, for reading (`end` = its size) or inserting (`end` = its size + 1).
bool isPosition(std::int32_t index, std::size_t end) {
  // With three elements, 3 is refused for reading (`end` is 3) but accepted for inserting (`end`
  // is 4), where it means the place behind the last one.
  return index >= 0 && static_cast<std::size_t>(index) < end;
}

class Array final
    : public Object<IArray, IArrayEdit, IArrayXmlType, PersistentValue<Array, CLSID_Array>, IXMLSerialize> {
 public:
  Array() = default;
  // A copy has clones of the elements that can be cloned and shares the others.
  Array(const Array& other) : Array() { *this = other; }
  // The clones are gathered apart first, so that this list still has its old elements should an
  // exception come in between. Only the three fields are taken over; what the base classes hold
  // stays with this object.
  Array& operator=(const Array& other) {
    // Without this a list assigned to itself would trade its elements for clones.
    if (this == &other) return *this;
    std::vector<ComPtr<IUnknown>> copies;
    for (const ComPtr<IUnknown>& element : other.elements_) copies.push_back(copyOrSame(element));
    elements_ = std::move(copies);
    itemType_ = other.itemType_;
    itemNamespace_ = other.itemNamespace_;
    return *this;
  }
  // The copy operations above keep the compiler from supplying this one; without it a move would
  // fall back to cloning the elements.
  Array& operator=(Array&&) = default;

  HRESULT get_Count(std::int32_t* count) override {
    if (!count) return E_POINTER;
    *count = static_cast<std::int32_t>(elements_.size());
    return S_OK;
  }
  HRESULT get_Element(std::int32_t index, IUnknown** element) override {
    if (!element) return E_POINTER;
    *element = nullptr;
    // The answer is already null here, so that a caller who overlooks the failure finds no stale
    // pointer.
    if (!isPosition(index, elements_.size())) return E_INVALIDARG;
    return elements_[static_cast<std::size_t>(index)].copyTo(element);
  }
  HRESULT Add(IUnknown* element) override {
    // The size, taken as an index, is the place behind the last element, which Insert accepts.
    return Insert(static_cast<std::int32_t>(elements_.size()), element);
  }
  HRESULT Insert(std::int32_t index, IUnknown* element) override {
    if (!isPosition(index, elements_.size() + 1)) return E_INVALIDARG;
    // The element now at `index` and those behind it move up by one.
    elements_.insert(elements_.begin() + index, element);
    setDirty();
    return S_OK;
  }
  HRESULT Remove(std::int32_t index) override {
    if (!isPosition(index, elements_.size())) return E_INVALIDARG;
    elements_.erase(elements_.begin() + index);
    setDirty();
    return S_OK;
  }
  HRESULT RemoveAll() override {
    elements_.clear();
    setDirty();
    return S_OK;
  }
  // Overwrites in place: the count and the positions of the other elements stay.
  HRESULT Replace(std::int32_t index, IUnknown* element) override {
    if (!isPosition(index, elements_.size())) return E_INVALIDARG;
    elements_[static_cast<std::size_t>(index)] = element;
    setDirty();
    return S_OK;
  }

  HRESULT put_ItemTypeName(const wchar_t* name) override { return itemType_ = name, S_OK; }
  HRESULT put_ItemNamespace(const wchar_t* uri) override { return itemNamespace_ = uri, S_OK; }

  HRESULT Serialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    // With the item type `Line` the list is written as `ArrayOfLine` and its elements as `Line`;
    // without an item type the elements are called `Item`.
    RETURN_IF_FAILED(data->SetTypeName(String::formatted(L"ArrayOf%s", itemType_)));
    RETURN_IF_FAILED(
        data->SetTypeNamespace(itemNamespace_.IsEmpty() ? c_xml_ns_qiro : itemNamespace_.c_str()));
    const wchar_t* const name = itemType_.IsEmpty() ? L"Item" : itemType_.c_str();
    for (const ComPtr<IUnknown>& element : elements_) RETURN_IF_FAILED(data->AddObject(name, element.get()));
    return S_OK;
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    std::vector<ComPtr<IUnknown>> elements;
    std::int32_t count = 0;
    RETURN_IF_FAILED(data->get_Count(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      BString name;
      // The name is asked for and handed straight back, because elements may be called anything:
      // Serialize takes their name from the item type.
      RETURN_IF_FAILED(data->GetName(i, name.out()));
      ComPtr<IUnknown> element;
      RETURN_IF_FAILED(data->GetObject(i, c_xml_ns_qiro, name, element.out()));
      elements.push_back(element);
    }
    elements_ = std::move(elements);
    return S_OK;
  }

  HRESULT saveState(IStream* stream) {
    // Nothing marks the end of the list in the stream, so loadState depends on this count.
    RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint32_t>(elements_.size())));
    // The last argument asks for the elements' own marks of change to be cleared, which is not
    // wanted here.
    for (const ComPtr<IUnknown>& element : elements_)
      RETURN_IF_FAILED(SaveObject(element.get(), stream, false));
    return S_OK;
  }
  // Appends what it reads in the order that saveState wrote it, and stops at the first element
  // that cannot be loaded.
  HRESULT loadState(IStream* stream) {
    std::uint32_t count = 0;
    RETURN_IF_FAILED(KelStreamRead(stream, &count));
    for (std::uint32_t i = 0; i < count; ++i) {
      ComPtr<IUnknown> element;
      RETURN_IF_FAILED(LoadObject(element, stream));
      elements_.push_back(element);
    }
    return S_OK;
  }
  // Order counts, and lists of different lengths are unequal. The item type and its namespace are
  // not compared.
  bool hasSameState(const Array& other) const {
    return std::equal(elements_.begin(), elements_.end(), other.elements_.begin(), other.elements_.end(),
                      [](const auto& a, const auto& b) { return isEqualObject(a.get(), b.get()); });
  }

 private:
  std::vector<ComPtr<IUnknown>> elements_;
  String itemType_;
  String itemNamespace_;
};

// The texts are values, so the copy operations that the compiler supplies are enough here, where
// Array has to clone its elements.
class TextArray final
    : public Object<IStringArray, PersistentValue<TextArray, CLSID_StrArray>, IXMLSerialize> {
 public:
  HRESULT get_Count(std::int32_t* count) override {
    if (!count) return E_POINTER;
    *count = static_cast<std::int32_t>(texts_.size());
    return S_OK;
  }
  HRESULT get_Element(std::int32_t index, BSTR* text) override {
    if (!text) return E_POINTER;
    *text = nullptr;
    if (!isPosition(index, texts_.size())) return E_INVALIDARG;
    return answerText(texts_[static_cast<std::size_t>(index)].view(), text);
  }
  HRESULT put_Element(std::int32_t index, const wchar_t* text) override {
    // Only overwrites: an index equal to the size is refused, and Add is the way to make the list
    // longer.
    if (!isPosition(index, texts_.size())) return E_INVALIDARG;
    texts_[static_cast<std::size_t>(index)] = text;
    setDirty();
    return S_OK;
  }
  HRESULT Remove(std::int32_t index) override {
    if (!isPosition(index, texts_.size())) return E_INVALIDARG;
    texts_.erase(texts_.begin() + index);
    setDirty();
    return S_OK;
  }
  HRESULT RemoveAll() override {
    texts_.clear();
    setDirty();
    return S_OK;
  }
  HRESULT Add(const wchar_t* text) override {
    texts_.emplace_back(text);
    setDirty();
    return S_OK;
  }

  HRESULT Serialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    RETURN_IF_FAILED(data->SetTypeName(L"ArrayOfString"));
    RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
    // The element name is fixed and plays no part in reading: Deserialize goes by position.
    for (const String& text : texts_) RETURN_IF_FAILED(data->AddText(L"String", text));
    return S_OK;
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    std::vector<String> texts;
    std::int32_t count = 0;
    RETURN_IF_FAILED(data->get_Count(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      BString text;
      RETURN_IF_FAILED(data->GetText(i, text.out()));
      texts.emplace_back(text.view());
    }
    texts_ = std::move(texts);
    return S_OK;
  }

  HRESULT saveState(IStream* stream) {
    // Written even for an empty list, as loadState starts by reading a count.
    RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint32_t>(texts_.size())));
    for (const String& text : texts_) RETURN_IF_FAILED(WriteString(stream, text));
    return S_OK;
  }
  HRESULT loadState(IStream* stream) {
    std::uint32_t count = 0;
    RETURN_IF_FAILED(KelStreamRead(stream, &count));
    for (std::uint32_t i = 0; i < count; ++i) {
      String text;
      RETURN_IF_FAILED(ReadString(stream, text));
      texts_.push_back(std::move(text));
    }
    return S_OK;
  }
  bool hasSameState(const TextArray& other) const { return texts_ == other.texts_; }

 private:
  std::vector<String> texts_;
};

// Nothing refers to these four by name. Their initialisers do the work when the program or library
// is loaded: they make the classes known under their ids and program names, and their XML type
// names besides.
const ClassRegistration arrayClass = registerClass<Array>(CLSID_Array, L"qiro.Array");
const XmlTypeRegistration arrayXml(L"Array", CLSID_Array);
const ClassRegistration textArrayClass = registerClass<TextArray>(CLSID_StrArray, L"qiro.StrArray");
const XmlTypeRegistration textArrayXml(L"ArrayOfString", CLSID_StrArray);

}  // namespace
}  // namespace qiro
