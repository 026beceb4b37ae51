// The domains of parameters.
#include "framework/parameters/listeddomain.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/fields.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/messages.h"
#include "platform/gp/utilities.h"

namespace qiro {
namespace {

// Codes: values with the names that users see. Both are accepted.
class CodedValueDomain final : public Object<ListedDomain, IGPCodedValueDomain> {
 public:
  // The value at an index of objects_ belongs to the name at the same index of texts_, so whatever
  // changes one list must change the other.
  CodedValueDomain() : Object(CLSID_GPCodedValueDomain, L"GPCodedValueDomain") {}

  // Keeps a reference to the caller's value, not a clone. Null is refused here, since find() takes
  // the text of each entry.
  HRESULT AddCode(IGPValue* value, const wchar_t* name) override {
    if (!value) return E_POINTER;
    objects_.emplace_back(query<IUnknown>(value));
    texts_.emplace_back(name);
    SetModified();
    return S_OK;
  }
  HRESULT AddStringCode(const wchar_t* text, const wchar_t* name) override {
    // The text is wrapped in a string value, so that text codes are kept and found like those of
    // other types.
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
    // find() answers the number of codes when nothing matches. An unknown value therefore gets an
    // empty name, not an error.
    const std::size_t code = find(value);
    return answerText(code < texts_.size() ? texts_[code].view() : std::wstring_view(), name);
  }
  HRESULT Empty() override { return texts_.clear(), objects_.clear(), SetModified(), S_OK; }

 protected:
  bool admits(IGPValue* value) override { return find(value) < objects_.size(); }
  // A stored domain with, say, three names and two values is refused on loading, because find()
  // reads both lists with one index.
  bool holdsTogether() const override { return texts_.size() == objects_.size(); }

 private:
  // Compares texts without regard to case, and the first code that matches by value or by name
  // wins. With the codes 1 "Road" and 2 "Rail", both "2" and "rail" give index 1.
  std::size_t find(IGPValue* value) const {
    const String wanted = textOf(value);
    for (std::size_t i = 0; i < objects_.size(); ++i) {
      if (wanted.CompareNoCase(textOf(query<IGPValue>(objects_[i]).get())) == 0) return i;
      if (wanted.CompareNoCase(texts_[i]) == 0) return i;
    }
    return objects_.size();
  }
};

// Numbers, dates, lengths and areas between two limits that belong to the range; a missing limit is none.
class RangeDomain final : public Object<ListedDomain, IGPRangeDomain> {
 public:
  // Slot 0 is the lower limit and slot 1 the upper one. Both exist from the start, so limit() and
  // putLimit() can index without a test; a null slot means no limit.
  RangeDomain() : Object(CLSID_GPRangeDomain, L"GPRangeDomain") { objects_.resize(2); }
  HRESULT get_MinValue(IGPValue** value) override { return limit(0).copyTo(value); }
  HRESULT putref_MinValue(IGPValue* value) override { return putLimit(0, value); }
  HRESULT get_MaxValue(IGPValue** value) override { return limit(1).copyTo(value); }
  HRESULT putref_MaxValue(IGPValue* value) override { return putLimit(1, value); }

 protected:
  // A value that has no number is refused even when no limit is set. With the limits 0 and 10, the
  // value 10 belongs and 10.5 does not.
  bool admits(IGPValue* value) override {
    double number = 0, low = 0, high = 0;
    if (!numberOf(value, nullptr, number)) return false;
    // The limit is read first, in its own units, then the value again in the units of that limit.
    // The two limits may have different units, so the number is worked out anew for each. With a
    // minimum of 1 kilometre, 500 metres become 0.5 and are refused.
    if (numberOf(limit(0).get(), nullptr, low) && numberOf(value, limit(0).get(), number) && number < low)
      return false;
    // An upper limit that is missing, empty or not a number excludes nothing.
    return !numberOf(limit(1).get(), nullptr, high) || !numberOf(value, limit(1).get(), number) ||
           number <= high;
  }
  bool holdsTogether() const override { return objects_.size() == 2; }

 private:
  ComPtr<IGPValue> limit(std::size_t index) const { return query<IGPValue>(objects_[index]); }
  // Putting null takes the limit away; the slot itself stays, as holdsTogether() demands two.
  HRESULT putLimit(std::size_t index, IGPValue* value) {
    return objects_[index] = query<IUnknown>(value), SetModified(), S_OK;
  }

  // Where both have units, in those of `like`. A limit without units counts in the value's own.
  template <class Kind, class Units>
  static bool convertedTo(IGPValue* like, Kind& value, Units units, double& number) {
    // The argument `units` mainly gives the type that get_Units needs, as its value is overwritten
    // before it is used. When the other side is of another kind or the conversion fails, the
    // number counts as it stands: 3 metres against a plain limit of 2 compare as 3 and 2.
    if (const auto other = query<Kind>(like);
        other && SUCCEEDED(other->get_Units(&units)) && SUCCEEDED(value.ConvertTo(units, &number)))
      return true;
    return SUCCEEDED(value.get_Value(&number));
  }
  // Answers false for null, for an empty value and for what cannot be read as a number; callers
  // must not use `number` then. `like` matters only for lengths and areas.
  static bool numberOf(IGPValue* value, IGPValue* like, double& number) {
    VARIANT_BOOL empty = VARIANT_TRUE;
    if (!value || FAILED(value->IsEmpty(&empty)) || empty) return false;
    std::int32_t whole = 0;
    if (const auto real = query<IGPDouble>(value)) return SUCCEEDED(real->get_Value(&number));
    if (const auto integer = query<IGPLong>(value))
      return SUCCEEDED(integer->get_Value(&whole)) && (number = whole, true);
    if (const auto date = query<IGPDate>(value)) return SUCCEEDED(date->get_Value(&number));
    if (const auto length = query<IGPLinearUnit>(value))
      return convertedTo(like, *length, qiroUnknownUnits, number);
    if (const auto area = query<IGPArealUnit>(value))
      return convertedTo(like, *area, std::int32_t{0}, number);
    // Last resort for other types, among them strings: the text "12" counts as 12, while "abc"
    // fails to convert and is no number.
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
  // The order of adding is the index under which get_Domain finds the domain again.
  HRESULT AddDomain(IGPDomain* domain) override {
    return objects_.emplace_back(query<IUnknown>(domain)), SetModified(), S_OK;
  }

 protected:
  // A single value belongs when one of the domains admits it.
  bool admits(IGPValue* value) override {
    // No domains at all, or an entry that offers no IGPDomain, admit anything. MemberOf is asked
    // rather than admits(), so that an entry may be any kind of domain; S_FALSE and errors both
    // count as a no, and the null message spares making one.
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
    // One leading dot is dropped, so ".txt" and "txt" are both kept as "txt", the form that
    // admits() compares with. The test for empty text comes first, as there is no first character
    // to look at otherwise.
    texts_.push_back(!given.IsEmpty() && given.GetAt(0) == L'.' ? given.Mid(1) : given);
    SetModified();
    return S_OK;
  }

 protected:
  bool admits(IGPValue* value) override {
    const String extension = GPCatalogPath(textOf(value)).GetExtension(false);
    // Case does not matter: the type "txt" also fits the extension "TXT".
    return texts_.empty() || std::any_of(texts_.begin(), texts_.end(), [&](const String& type) {
             return type.CompareNoCase(extension) == 0;
           });
  }
};

// Fields of some types (the numbers), but for blocked names (the texts). The objects are the value whose
// fields are meant, whether cells count as a field, and further names that are accepted.
class FieldDomain final : public Object<ListedDomain, IGPFieldDomain, IGPFieldDomainOfRasters> {
 public:
  FieldDomain() : Object(CLSID_GPFieldDomain, L"GPFieldDomain") {}
  HRESULT AddType(qiroFieldType type) override { return numbers_.push_back(type), SetModified(), S_OK; }
  HRESULT RemoveType(qiroFieldType type) override {
    // Takes out every entry of that type, should it have been added twice. When no type is left,
    // admitsField() admits fields of any type.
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
  // Builds a new list from the fields of the given value, not of the stored source. Extra names
  // and the cells are no fields and do not appear here; get_ExtraNames hands out the names.
  HRESULT get_Fields(IGPValue* value, IFields** fields) override {
    if (!fields) return E_POINTER;
    *fields = nullptr;
    const auto admitted = create<IFieldsEdit>(CLSID_Fields);
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    ComPtr<IFields> all;
    if (!admitted || !utilities) return E_FAIL;
    RETURN_IF_FAILED(utilities->GetFields(value, all.out()));
    return answer([&] {
      for (const ComPtr<IField>& field : elementsOf(all))
        if (field && admitsField(field.get())) check(admitted->AddField(field.get()));
      return query<IFields>(admitted).copyTo(fields);
    });
  }
  HRESULT AddExtraName(const wchar_t* name) override {
    const auto text = create<IGPString>(CLSID_GPString);
    if (!text) return E_FAIL;
    RETURN_IF_FAILED(text->put_Value(name));
    // Makes the two fixed slots first, or the first name would land in the slot of the source. On
    // a new domain the size goes from 0 to 2 and the name gets index 2; later calls leave the size
    // as it is.
    objects_.resize(std::max<std::size_t>(objects_.size(), kExtraNames));
    objects_.emplace_back(query<IUnknown>(text));
    return SetModified(), S_OK;
  }
  HRESULT get_ExtraNames(IStringArray** names) override {
    if (!names) return E_POINTER;
    *names = nullptr;
    const auto list = create<IStringArray>(CLSID_StrArray);
    if (!list) return E_FAIL;
    // Does not run while there are two objects or fewer, and the list comes back empty.
    for (std::size_t i = kExtraNames; i < objects_.size(); ++i)
      RETURN_IF_FAILED(list->Add(textOf(query<IGPValue>(objects_[i]).get())));
    return list.copyTo(names);
  }
  HRESULT putref_Source(IGPValue* value) override { return put(kSource, query<IUnknown>(value)); }
  HRESULT put_AcceptsCells(VARIANT_BOOL accepts) override {
    // Only the presence of an object in the slot counts; the boolean's own value is never read.
    // False puts null there and so takes the mark away.
    return put(kCellsCount, accepts ? query<IUnknown>(create<IGPValue>(CLSID_GPBoolean)) : nullptr);
  }

 protected:
  // A field without a known type may be of any: only its name can be tested.
  bool admits(IGPValue* value) override {
    const String name = textOf(value);
    // Comes before the other tests, so an extra name is accepted even if it is blocked as well.
    if (isExtra(name)) return true;
    if (const auto field = query<IField>(value)) return admitsField(field.get());
    return !isBlocked(name);
  }

 private:
  // These indexes are also the order in which Save writes the objects, so moving a slot would
  // change the meaning of domains already stored. kExtraNames is both the number of fixed slots
  // and the index of the first name.
  enum Slot : std::size_t { kSource, kCellsCount, kExtraNames };

  HRESULT put(Slot slot, ComPtr<IUnknown> object) {
    // Grows the list to the two slots but never shrinks it, so names added earlier stay.
    objects_.resize(std::max<std::size_t>(objects_.size(), kExtraNames));
    return objects_[slot] = std::move(object), SetModified(), S_OK;
  }
  bool isExtra(const String& name) const {
    // Without this, a domain that never had a slot filled would be read past its end, here and at
    // begin() + kExtraNames below.
    if (objects_.size() <= kCellsCount) return false;
    // When cells count as a field, that field goes by the name VALUE, in any case.
    if (objects_[kCellsCount] && name.CompareNoCase(L"VALUE") == 0) return true;
    return std::any_of(objects_.begin() + kExtraNames, objects_.end(), [&](const auto& extra) {
      return name.CompareNoCase(textOf(query<IGPValue>(extra).get())) == 0;
    });
  }
  bool isBlocked(const String& name) const {
    return std::any_of(texts_.begin(), texts_.end(),
                       [&](const String& blocked) { return blocked.CompareNoCase(name) == 0; });
  }
  bool admitsField(IField* field) const {
    BString name;
    qiroFieldType type = qiroFieldTypeUnknown;
    field->get_Name(name.out());
    field->get_Type(&type);
    // The type starts as unknown, so a field that does not tell its type passes this test, as does
    // every field when no types are listed. The blocked names still apply: with "ID" blocked, a
    // field "id" is refused whatever its type.
    const bool typeFits = numbers_.empty() || type == qiroFieldTypeUnknown ||
                          std::find(numbers_.begin(), numbers_.end(), type) != numbers_.end();
    return typeFits && !isBlocked(name.c_str());
  }
};

// The class ids must be those that the constructors hand to ListedDomain, since Assign compares
// them to tell the kinds apart.
const ClassRegistration classes[] = {
    registerClass<CodedValueDomain>(CLSID_GPCodedValueDomain, L"qiro.GPCodedValueDomain"),
    registerClass<RangeDomain>(CLSID_GPRangeDomain, L"qiro.GPRangeDomain"),
    registerClass<CompositeDomain>(CLSID_GPCompositeDomain, L"qiro.GPCompositeDomain"),
    registerClass<FileDomain>(CLSID_GPFileDomain, L"qiro.GPFileDomain"),
    registerClass<FieldDomain>(CLSID_GPFieldDomain, L"qiro.GPFieldDomain"),
};
// The names must equal the second argument of the constructors: Serialize writes that one as the
// type name, and this table pairs it with the class to make.
const XmlTypeRegistration xmlTypes[] = {
    {L"GPCodedValueDomain", CLSID_GPCodedValueDomain}, {L"GPRangeDomain", CLSID_GPRangeDomain},
    {L"GPCompositeDomain", CLSID_GPCompositeDomain},   {L"GPFileDomain", CLSID_GPFileDomain},
    {L"GPFieldDomain", CLSID_GPFieldDomain},
};

}  // namespace
}  // namespace qiro
