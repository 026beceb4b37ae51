// The domains of parameters. What a domain says is kept as lists of texts, numbers and objects by one
// base, which copies, compares and stores them; the kinds read their meaning into the lists.
#include <algorithm>
#include <vector>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/fields.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/messages.h"
#include "platform/gp/utilities.h"
#include "platform/text/catalogpath.h"
#include "platform/text/objectstream.h"
#include "qiro/values/clonecompare.h"
#include "qiro/values/gpdomain.h"

namespace qiro {
namespace {

constexpr short kStreamVersion = 1;
constexpr std::int32_t kNoMember = 192;

String textOf(IGPValue* value) {
  BString text;
  if (value) value->GetAsText(text.out());
  return text.c_str();
}

class ListedDomain : public GPDomain {
 public:
  ListedDomain(REFCLSID classId, const wchar_t* xmlType) : GPDomain(classId), xmlType_(xmlType) {}
  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT MemberOf(IGPValue* value, IGPMessage** message) override {
    if (message) *message = nullptr;
    ComPtr<IGPValue> plain;
    RETURN_IF_FAILED(UnpackValue(value, plain.out()));
    const bool member = !plain || admits(plain.get());
    if (message) {
      const auto made = create<IGPMessage>(CLSID_GPMessage);
      if (!made) return E_FAIL;
      if (!member) {
        BString text;
        query<IGPMessageInit>(made)->Initialise(qiroGPMessageTypeError, kNoMember);
        made->get_Description(text.out());
        query<IGPMessageEdit>(made)->put_Description(String::formatted(text, textOf(plain.get())));
      }
      RETURN_IF_FAILED(made.copyTo(message));
    }
    return member ? S_OK : S_FALSE;
  }

  HRESULT Assign(IClone* source) override {
    if (!source) return E_POINTER;
    const auto* const from = dynamic_cast<ListedDomain*>(source);
    CLSID mine, theirs;
    GetClassID(&mine);
    if (!from || FAILED(dynamic_cast<ListedDomain*>(source)->GetClassID(&theirs)) || theirs != mine)
      return E_INVALIDARG;
    if (from == this) return S_OK;
    std::vector<ComPtr<IUnknown>> copies;
    for (const auto& object : from->objects_) {
      const auto copy = cloneOf(object);
      if (object && !copy) return E_FAIL;
      copies.push_back(copy);
    }
    texts_ = from->texts_, numbers_ = from->numbers_, objects_ = std::move(copies);
    SetModified();
    return S_OK;
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
    if (!other || !equal) return E_POINTER;
    const auto* const that = dynamic_cast<ListedDomain*>(other);
    const bool same =
        that && that->xmlType_ == xmlType_ && that->texts_ == texts_ && that->numbers_ == numbers_ &&
        std::equal(objects_.begin(), objects_.end(), that->objects_.begin(), that->objects_.end(),
                   [](const auto& a, const auto& b) { return !AreClonesDifferent(a, b); });
    *equal = same ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
  }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override {
    if (!identical) return E_POINTER;
    *identical = isSameObject<IClone, IClone>(this, other) ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
  }

  HRESULT Save(IStream* stream, BOOL clearDirty) override {
    const auto size = [](const auto& list) { return static_cast<std::uint32_t>(list.size()); };
    RETURN_IF_FAILED(KelStreamWrite(stream, kStreamVersion));
    RETURN_IF_FAILED(KelStreamWrite(stream, size(texts_)));
    for (const String& text : texts_) RETURN_IF_FAILED(WriteString(stream, text));
    RETURN_IF_FAILED(KelStreamWrite(stream, size(numbers_)));
    for (const std::int32_t number : numbers_) RETURN_IF_FAILED(KelStreamWrite(stream, number));
    RETURN_IF_FAILED(KelStreamWrite(stream, size(objects_)));
    for (const auto& object : objects_) RETURN_IF_FAILED(SaveObject(object.get(), stream, clearDirty));
    if (clearDirty) SetModified(false);
    return S_OK;
  }
  HRESULT Load(IStream* stream) override {
    short version = 0;
    RETURN_IF_FAILED(KelStreamRead(stream, &version));
    if (version < 1 || version > kStreamVersion) return E_FAIL;
    RETURN_IF_FAILED(loadList(stream, texts_, [&](String& text) { return ReadString(stream, text); }));
    RETURN_IF_FAILED(loadList(stream, numbers_, [&](std::int32_t& n) { return KelStreamRead(stream, &n); }));
    RETURN_IF_FAILED(
        loadList(stream, objects_, [&](ComPtr<IUnknown>& object) { return LoadObject(object, stream); }));
    SetModified(false);
    return holdsTogether() ? S_OK : E_FAIL;
  }

  HRESULT Serialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    RETURN_IF_FAILED(data->SetTypeName(xmlType_));
    RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
    for (const String& text : texts_) RETURN_IF_FAILED(data->AddText(L"Text", text));
    for (const std::int32_t number : numbers_) RETURN_IF_FAILED(data->AddInteger(L"Number", number));
    for (const auto& object : objects_) RETURN_IF_FAILED(data->AddObject(L"Object", object.get()));
    return S_OK;
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    std::int32_t count = 0;
    RETURN_IF_FAILED(data->get_Count(&count));
    texts_.clear(), numbers_.clear(), objects_.clear();
    for (std::int32_t i = 0; i < count; ++i) {
      BString name, text;
      std::int32_t number = 0;
      ComPtr<IUnknown> object;
      RETURN_IF_FAILED(data->GetName(i, name.out()));
      if (name == L"Text") {
        RETURN_IF_FAILED(data->GetText(i, text.out()));
        texts_.push_back(text.c_str());
      } else if (name == L"Number") {
        RETURN_IF_FAILED(data->GetInteger(i, &number));
        numbers_.push_back(number);
      } else {
        RETURN_IF_FAILED(data->GetObject(i, c_xml_ns_qiro, L"Object", object.out()));
        objects_.push_back(object);
      }
    }
    return holdsTogether() ? S_OK : E_FAIL;
  }

 protected:
  // Whether a value that is there belongs to the domain.
  virtual bool admits(IGPValue* value) = 0;
  // Whether what was read makes a domain of this kind.
  virtual bool holdsTogether() const { return true; }

  template <class List>
  static HRESULT countOfList(const List& list, std::int32_t* count) {
    return count ? (*count = static_cast<std::int32_t>(list.size()), S_OK) : E_POINTER;
  }
  template <class List>
  static bool isIndex(const List& list, std::int32_t index) {
    return index >= 0 && static_cast<std::size_t>(index) < list.size();
  }

  std::vector<String> texts_;
  std::vector<std::int32_t> numbers_;
  std::vector<ComPtr<IUnknown>> objects_;

 private:
  template <class T, class Read>
  static HRESULT loadList(IStream* stream, std::vector<T>& list, Read read) {
    std::uint32_t count = 0;
    RETURN_IF_FAILED(KelStreamRead(stream, &count));
    list.clear();
    for (std::uint32_t i = 0; i < count; ++i) {
      T element{};
      RETURN_IF_FAILED(read(element));
      list.push_back(std::move(element));
    }
    return S_OK;
  }

  String xmlType_;
};

// Codes: values with the names that users see. Both are accepted.
class CodedValueDomain final : public Object<ListedDomain, IGPCodedValueDomain> {
 public:
  CodedValueDomain() : Object(CLSID_GPCodedValueDomain, L"GPCodedValueDomain") {}

  HRESULT AddCode(IGPValue* value, const wchar_t* name) override {
    if (!value) return E_POINTER;
    objects_.emplace_back(query<IUnknown>(value));
    texts_.emplace_back(name);
    SetModified();
    return S_OK;
  }
  HRESULT AddStringCode(const wchar_t* text, const wchar_t* name) override {
    const auto value = create<IGPValue>(CLSID_GPString);
    if (!value) return E_FAIL;
    RETURN_IF_FAILED(query<IGPString>(value)->put_Value(text));
    return AddCode(value.get(), name);
  }
  HRESULT get_CodeCount(std::int32_t* count) override { return countOfList(objects_, count); }
  HRESULT get_Value(std::int32_t index, IGPValue** value) override {
    if (!value) return E_POINTER;
    *value = nullptr;
    if (!isIndex(objects_, index)) return E_INVALIDARG;
    return query<IGPValue>(objects_[static_cast<std::size_t>(index)]).copyTo(value);
  }
  HRESULT get_Name(std::int32_t index, BSTR* name) override {
    return isIndex(texts_, index) ? answerText(texts_[static_cast<std::size_t>(index)].view(), name)
                                  : E_INVALIDARG;
  }
  HRESULT FindName(IGPValue* value, BSTR* name) override {
    const std::size_t code = find(value);
    return answerText(code < texts_.size() ? texts_[code].view() : std::wstring_view(), name);
  }
  HRESULT Empty() override { return texts_.clear(), objects_.clear(), SetModified(), S_OK; }

 protected:
  bool admits(IGPValue* value) override { return find(value) < objects_.size(); }
  bool holdsTogether() const override { return texts_.size() == objects_.size(); }

 private:
  std::size_t find(IGPValue* value) const {
    const String wanted = textOf(value);
    for (std::size_t i = 0; i < objects_.size(); ++i) {
      if (wanted.CompareNoCase(textOf(query<IGPValue>(objects_[i]).get())) == 0) return i;
      if (wanted.CompareNoCase(texts_[i]) == 0) return i;
    }
    return objects_.size();
  }
};

// Numbers between two limits that belong to the range; a missing limit is none.
class RangeDomain final : public Object<ListedDomain, IGPRangeDomain> {
 public:
  RangeDomain() : Object(CLSID_GPRangeDomain, L"GPRangeDomain") { objects_.resize(2); }
  HRESULT get_MinValue(IGPValue** value) override { return query<IGPValue>(objects_[0]).copyTo(value); }
  HRESULT putref_MinValue(IGPValue* value) override { return putLimit(0, value); }
  HRESULT get_MaxValue(IGPValue** value) override { return query<IGPValue>(objects_[1]).copyTo(value); }
  HRESULT putref_MaxValue(IGPValue* value) override { return putLimit(1, value); }

 protected:
  bool admits(IGPValue* value) override {
    double number = 0, low = 0, high = 0;
    if (!numberOf(value, number)) return false;
    if (numberOf(query<IGPValue>(objects_[0]).get(), low) && number < low) return false;
    return !numberOf(query<IGPValue>(objects_[1]).get(), high) || number <= high;
  }
  bool holdsTogether() const override { return objects_.size() == 2; }

 private:
  HRESULT putLimit(std::size_t limit, IGPValue* value) {
    return objects_[limit] = query<IUnknown>(value), SetModified(), S_OK;
  }
  static bool numberOf(IGPValue* value, double& number) {
    VARIANT_BOOL empty = VARIANT_TRUE;
    if (!value || FAILED(value->IsEmpty(&empty)) || empty) return false;
    std::int32_t whole = 0;
    if (const auto real = query<IGPDouble>(value)) return SUCCEEDED(real->get_Value(&number));
    if (const auto integer = query<IGPLong>(value))
      return SUCCEEDED(integer->get_Value(&whole)) && (number = whole, true);
    Variant text(textOf(value));
    if (FAILED(text.ChangeType(VT_R8))) return false;
    number = static_cast<const VARIANT&>(text).dblVal;
    return true;
  }
};

// The domains of a value table's columns. The table's type asks for each column's own.
class CompositeDomain final : public Object<ListedDomain, IGPCompositeDomain> {
 public:
  CompositeDomain() : Object(CLSID_GPCompositeDomain, L"GPCompositeDomain") {}
  HRESULT get_Domain(std::int32_t index, IGPDomain** domain) override {
    if (!domain) return E_POINTER;
    *domain = nullptr;
    if (!isIndex(objects_, index)) return E_INVALIDARG;
    return query<IGPDomain>(objects_[static_cast<std::size_t>(index)]).copyTo(domain);
  }
  HRESULT get_Count(std::int32_t* count) override { return countOfList(objects_, count); }
  HRESULT AddDomain(IGPDomain* domain) override {
    return objects_.emplace_back(query<IUnknown>(domain)), SetModified(), S_OK;
  }

 protected:
  // A single value belongs when one of the domains admits it.
  bool admits(IGPValue* value) override {
    return objects_.empty() || std::any_of(objects_.begin(), objects_.end(), [&](const auto& object) {
             const auto domain = query<IGPDomain>(object);
             return !domain || domain->MemberOf(value, nullptr) == S_OK;
           });
  }
};

// Files with one of the extensions; any file when there is none.
class FileDomain final : public Object<ListedDomain, IGPFileDomain> {
 public:
  FileDomain() : Object(CLSID_GPFileDomain, L"GPFileDomain") {}
  HRESULT get_Count(std::int32_t* count) override { return countOfList(texts_, count); }
  HRESULT get_FileType(std::int32_t index, BSTR* extension) override {
    return isIndex(texts_, index) ? answerText(texts_[static_cast<std::size_t>(index)].view(), extension)
                                  : E_INVALIDARG;
  }
  HRESULT AddType(const wchar_t* extension) override {
    const String given(extension);
    texts_.push_back(!given.IsEmpty() && given.GetAt(0) == L'.' ? given.Mid(1) : given);
    SetModified();
    return S_OK;
  }

 protected:
  bool admits(IGPValue* value) override {
    const String extension = GPCatalogPath(textOf(value)).GetExtension(false);
    return texts_.empty() || std::any_of(texts_.begin(), texts_.end(), [&](const String& type) {
             return type.CompareNoCase(extension) == 0;
           });
  }
};

// Fields of some types (the numbers), but for blocked names (the texts).
class FieldDomain final : public Object<ListedDomain, IGPFieldDomain> {
 public:
  FieldDomain() : Object(CLSID_GPFieldDomain, L"GPFieldDomain") {}
  HRESULT AddType(qiroFieldType type) override { return numbers_.push_back(type), SetModified(), S_OK; }
  HRESULT RemoveType(qiroFieldType type) override {
    return std::erase(numbers_, static_cast<std::int32_t>(type)), SetModified(), S_OK;
  }
  HRESULT get_TypeCount(std::int32_t* count) override { return countOfList(numbers_, count); }
  HRESULT get_Type(std::int32_t index, qiroFieldType* type) override {
    if (!type) return E_POINTER;
    if (!isIndex(numbers_, index)) return E_INVALIDARG;
    return *type = static_cast<qiroFieldType>(numbers_[static_cast<std::size_t>(index)]), S_OK;
  }
  HRESULT AddBlockedName(const wchar_t* name) override {
    return texts_.emplace_back(name), SetModified(), S_OK;
  }
  HRESULT get_Fields(IGPValue* value, IFields** fields) override {
    if (!fields) return E_POINTER;
    *fields = nullptr;
    const auto admitted = create<IFieldsEdit>(CLSID_Fields);
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    ComPtr<IFields> all;
    if (!admitted || !utilities) return E_FAIL;
    RETURN_IF_FAILED(utilities->GetFields(value, all.out()));
    std::int32_t count = 0;
    if (all) all->get_FieldCount(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IField> field;
      RETURN_IF_FAILED(all->get_Field(i, field.out()));
      if (field && admitsField(field.get())) RETURN_IF_FAILED(admitted->AddField(field.get()));
    }
    return query<IFields>(admitted).copyTo(fields);
  }

 protected:
  // A field without a known type may be of any: only its name can be tested.
  bool admits(IGPValue* value) override {
    if (const auto field = query<IField>(value)) return admitsField(field.get());
    return !isBlocked(textOf(value));
  }

 private:
  bool isBlocked(const String& name) const {
    return std::any_of(texts_.begin(), texts_.end(),
                       [&](const String& blocked) { return blocked.CompareNoCase(name) == 0; });
  }
  bool admitsField(IField* field) const {
    BString name;
    qiroFieldType type = qiroFieldTypeUnknown;
    field->get_Name(name.out());
    field->get_Type(&type);
    const bool typeFits = numbers_.empty() || type == qiroFieldTypeUnknown ||
                          std::find(numbers_.begin(), numbers_.end(), type) != numbers_.end();
    return typeFits && !isBlocked(name.c_str());
  }
};

class FeatureClassDomain final : public Object<ListedDomain, IGPFeatureClassDomain> {
 public:
  FeatureClassDomain() : Object(CLSID_GPFeatureClassDomain, L"GPFeatureClassDomain") {}
  HRESULT AddType(qiroGeometryType type) override { return numbers_.push_back(type), SetModified(), S_OK; }
  HRESULT get_TypeCount(std::int32_t* count) override { return countOfList(numbers_, count); }
  HRESULT get_Type(std::int32_t index, qiroGeometryType* type) override {
    if (!type) return E_POINTER;
    if (!isIndex(numbers_, index)) return E_INVALIDARG;
    return *type = static_cast<qiroGeometryType>(numbers_[static_cast<std::size_t>(index)]), S_OK;
  }

 protected:
  // A layer is tested by the feature class behind it; what has no shapes is no member.
  bool admits(IGPValue* value) override {
    if (numbers_.empty()) return true;
    auto element = query<IDEFeatureClass>(value);
    if (const auto layer = query<IGPFeatureLayer>(value); layer && !element)
      layer->get_DEFeatureClass(element.out());
    qiroGeometryType type = {};
    return element && SUCCEEDED(element->get_ShapeType(&type)) &&
           std::find(numbers_.begin(), numbers_.end(), type) != numbers_.end();
  }
};

const ClassRegistration classes[] = {
    registerClass<CodedValueDomain>(CLSID_GPCodedValueDomain, L"qiro.GPCodedValueDomain"),
    registerClass<RangeDomain>(CLSID_GPRangeDomain, L"qiro.GPRangeDomain"),
    registerClass<CompositeDomain>(CLSID_GPCompositeDomain, L"qiro.GPCompositeDomain"),
    registerClass<FileDomain>(CLSID_GPFileDomain, L"qiro.GPFileDomain"),
    registerClass<FieldDomain>(CLSID_GPFieldDomain, L"qiro.GPFieldDomain"),
    registerClass<FeatureClassDomain>(CLSID_GPFeatureClassDomain, L"qiro.GPFeatureClassDomain"),
};
const XmlTypeRegistration xmlTypes[] = {
    {L"GPCodedValueDomain", CLSID_GPCodedValueDomain}, {L"GPRangeDomain", CLSID_GPRangeDomain},
    {L"GPCompositeDomain", CLSID_GPCompositeDomain},   {L"GPFileDomain", CLSID_GPFileDomain},
    {L"GPFieldDomain", CLSID_GPFieldDomain},           {L"GPFeatureClassDomain", CLSID_GPFeatureClassDomain},
};

}  // namespace
}  // namespace qiro
