// Which fields of a layer are seen, and under which names.
#include <vector>

#include "framework/values/pieces.h"
#include "framework/values/textvalue.h"
#include "framework/values/valueregistration.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/fields.h"
#include "platform/gp/fieldvalues.h"

namespace qiro {
namespace {

// Shared by format() and parse(), so that the mark written at the end of a record is the one
// recognised when it is read.
constexpr const wchar_t* kLong = L"LONG";

// The accessors of GPFieldInfo reach these through pointers to members. A new setting needs a
// member here, a place in both format() and parse(), and a default for records that do not carry
// it.
struct FieldEntry {
  FieldEntry(String field, String seenAs, VARIANT_BOOL isVisible = VARIANT_TRUE, std::int32_t split = 0)
      : name(std::move(field)), newName(std::move(seenAs)), visible(isVisible), splitRule(split) {}

  String name;
  String newName;
  VARIANT_BOOL visible;
  // The text form knows two values: 1 is written as RATIO, any other number as NONE, and NONE
  // comes back as 0.
  std::int32_t splitRule;
  qiroGPFieldMapMergeRule mergeRule = qiroGPFieldMapMergeRuleNone;
  String joinDelimiter;
  // Minus one stands for no range; a start of 0 or more makes format() write the texts of a
  // mapping.
  std::int32_t start = -1;
  std::int32_t end = -1;
  VARIANT_BOOL asLongInteger = VARIANT_FALSE;
};

// Text form, an entry a record: NAME 'NEW NAME' VISIBLE|HIDDEN NONE|RATIO and, where a mapping made
// them, the merge rule, the delimiter and the range of characters; LONG at the end for one that comes out as a
// whole number.
class GPFieldInfo final : public Object<TextValue, IGPFieldInfo, IGPFieldInfoMapping, IGPFieldInfoType> {
 public:
  GPFieldInfo() : Object(CLSID_GPFieldInfo, L"GPFieldInfo") {}

  HRESULT get_Count(std::int32_t* count) override {
    return count ? (*count = static_cast<std::int32_t>(entries_.size()), S_OK) : E_POINTER;
  }
  HRESULT get_FieldName(std::int32_t i, BSTR* name) override { return text(i, &FieldEntry::name, name); }
  HRESULT get_NewName(std::int32_t i, BSTR* name) override { return text(i, &FieldEntry::newName, name); }
  HRESULT put_NewName(std::int32_t i, const wchar_t* name) override {
    return set(i, &FieldEntry::newName, String(name));
  }
  HRESULT get_Visible(std::int32_t i, VARIANT_BOOL* visible) override {
    return get(i, &FieldEntry::visible, visible);
  }
  HRESULT put_Visible(std::int32_t i, VARIANT_BOOL visible) override {
    return set(i, &FieldEntry::visible, visible);
  }
  HRESULT get_SplitRule(std::int32_t i, std::int32_t* rule) override {
    return get(i, &FieldEntry::splitRule, rule);
  }
  HRESULT put_SplitRule(std::int32_t i, std::int32_t rule) override {
    return set(i, &FieldEntry::splitRule, rule);
  }
  HRESULT get_SourceFieldIndex(std::int32_t i, std::int32_t* field) override {
    if (!field) return E_POINTER;
    *field = -1;
    return isEntry(i) ? S_OK : E_INVALIDARG;
  }
  HRESULT AddField(const wchar_t* name, const wchar_t* newName, VARIANT_BOOL visible,
                   std::int32_t splitRule) override {
    // Names are not checked for duplicates. If one is added twice, find() answers the first of the
    // two.
    entries_.emplace_back(name, newName, visible, splitRule);
    setFilled();
    return S_OK;
  }
  HRESULT RemoveField(std::int32_t i) override {
    if (!isEntry(i)) return E_INVALIDARG;
    // Later entries move down by one: with entry 0 of three removed, the former 1 and 2 answer to
    // 0 and 1.
    entries_.erase(entries_.begin() + i);
    // Losing the last entry goes through Empty(), so that the base class is emptied along with the
    // list.
    if (entries_.empty()) return Empty();
    SetModified();
    return S_OK;
  }
  HRESULT FindByFieldName(const wchar_t* name, std::int32_t* index) override {
    return find(&FieldEntry::name, name, index);
  }
  HRESULT FindByNewName(const wchar_t* name, std::int32_t* index) override {
    return find(&FieldEntry::newName, name, index);
  }

  // Entries that were there before keep their names and settings.
  HRESULT Initialize(IDETable* table, IGPFieldInfo* previous) override {
    ComPtr<IFields> fields;
    std::int32_t count = 0;
    if (!table) return E_POINTER;
    RETURN_IF_FAILED(table->get_Fields(fields.out()));
    // Built aside and moved in at the end: a failure on the way leaves the old entries as they
    // were, and `previous` may be this very object.
    std::vector<FieldEntry> entries;
    // A table without a field collection leaves the count at 0 and is treated like one with no
    // fields.
    if (fields) RETURN_IF_FAILED(fields->get_FieldCount(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IField> field;
      BString name, alias;
      RETURN_IF_FAILED(fields->get_Field(i, field.out()));
      RETURN_IF_FAILED(field->get_Name(name.out()));
      // A field not known from before is seen under its own name, visible, with split rule 0.
      FieldEntry entry(name.c_str(), name.c_str());
      std::int32_t before = -1;
      // The comparison has to be with S_OK: a name that is not found answers S_FALSE, which
      // SUCCEEDED would let through with an index of -1.
      if (previous && previous->FindByFieldName(name, &before) == S_OK) {
        previous->get_NewName(before, alias.out());
        previous->get_Visible(before, &entry.visible);
        previous->get_SplitRule(before, &entry.splitRule);
        // The whole number setting sits on an interface of its own; where `previous` lacks it, the
        // entry keeps VARIANT_FALSE.
        if (const auto types = query<IGPFieldInfoType>(previous))
          types->get_AsLongInteger(before, &entry.asLongInteger);
        entry.newName = alias.c_str();
      }
      entries.push_back(std::move(entry));
    }
    entries_ = std::move(entries);
    if (entries_.empty()) return Empty();
    setFilled();
    return S_OK;
  }

  HRESULT get_MergeRule(std::int32_t i, qiroGPFieldMapMergeRule* rule) override {
    return get(i, &FieldEntry::mergeRule, rule);
  }
  HRESULT put_MergeRule(std::int32_t i, qiroGPFieldMapMergeRule rule) override {
    return set(i, &FieldEntry::mergeRule, rule);
  }
  HRESULT get_JoinDelimiter(std::int32_t i, BSTR* delimiter) override {
    return text(i, &FieldEntry::joinDelimiter, delimiter);
  }
  HRESULT put_JoinDelimiter(std::int32_t i, const wchar_t* delimiter) override {
    return set(i, &FieldEntry::joinDelimiter, String(delimiter));
  }
  HRESULT get_TextRange(std::int32_t i, std::int32_t* start, std::int32_t* end) override {
    RETURN_IF_FAILED(get(i, &FieldEntry::start, start));
    return get(i, &FieldEntry::end, end);
  }
  HRESULT put_TextRange(std::int32_t i, std::int32_t start, std::int32_t end) override {
    RETURN_IF_FAILED(set(i, &FieldEntry::start, start));
    return set(i, &FieldEntry::end, end);
  }
  // The alias is the new name itself, not a separate setting: put_NewName changes both.
  HRESULT get_Alias(std::int32_t i, BSTR* alias) override { return get_NewName(i, alias); }
  HRESULT get_AsLongInteger(std::int32_t i, VARIANT_BOOL* whole) override {
    return get(i, &FieldEntry::asLongInteger, whole);
  }
  HRESULT put_AsLongInteger(std::int32_t i, VARIANT_BOOL whole) override {
    return set(i, &FieldEntry::asLongInteger, whole);
  }

  HRESULT Empty() override {
    entries_.clear();
    return TextValue::Empty();
  }

 protected:
  String format() const override {
    std::vector<String> records;
    for (const FieldEntry& entry : entries_) {
      std::vector<String> texts = {entry.name, entry.newName, entry.visible ? L"VISIBLE" : L"HIDDEN",
                                   entry.splitRule == 1 ? L"RATIO" : L"NONE"};
      // The four texts of a mapping are written together or not at all, because parse() tells
      // records apart by their number of texts. A record thus has 4 or 8 texts, and 5 or 9 with
      // LONG.
      if (entry.mergeRule || !entry.joinDelimiter.IsEmpty() || entry.start >= 0) {
        texts.push_back(std::to_wstring(entry.mergeRule));
        texts.push_back(entry.joinDelimiter);
        texts.push_back(std::to_wstring(entry.start));
        texts.push_back(std::to_wstring(entry.end));
      }
      if (entry.asLongInteger) texts.push_back(kLong);
      records.push_back(recordOf(texts));
    }
    return joinRecords(records);
  }
  bool parse(const String& text) override {
    std::vector<FieldEntry> entries;
    for (const String& record : recordsIn(text)) {
      std::vector<String> parts = textsIn(record);
      // LONG counts only as a fifth or ninth text. In a record of two texts, such as ROADS LONG,
      // it is the new name of the field.
      const bool isLong = (parts.size() == 5 || parts.size() == 9) && parts.back().CompareNoCase(kLong) == 0;
      if (isLong) parts.pop_back();
      // With LONG taken off, 5 has become 4 and 9 has become 8. A record of five texts that ends
      // in another word still has 5 here and is refused.
      if (parts.size() != 1 && parts.size() != 2 && parts.size() != 4 && parts.size() != 8) return false;
      // A record of one text gives the field no other name, so it is seen under its own.
      FieldEntry entry(parts[0], parts.size() > 1 ? parts[1] : parts[0]);
      if (parts.size() >= 4) {
        // Only HIDDEN hides, in upper or lower case; any other word leaves the field visible. In
        // the same way, any word but RATIO means 0.
        entry.visible = parts[2].CompareNoCase(L"HIDDEN") == 0 ? VARIANT_FALSE : VARIANT_TRUE;
        entry.splitRule = parts[3].CompareNoCase(L"RATIO") == 0 ? 1 : 0;
      }
      if (parts.size() == 8) {
        entry.mergeRule = static_cast<qiroGPFieldMapMergeRule>(parts[4].AsLong());
        entry.joinDelimiter = parts[5];
        entry.start = parts[6].AsLong();
        entry.end = parts[7].AsLong();
      }
      entry.asLongInteger = isLong ? VARIANT_TRUE : VARIANT_FALSE;
      entries.push_back(std::move(entry));
    }
    // A text without records is refused here; emptying the value is the work of Empty().
    if (entries.empty()) return false;
    // Reached only when every record was readable, so a bad one further down does not leave half
    // of the new list behind.
    entries_ = std::move(entries);
    return true;
  }

 private:
  // False for every index while the list is empty. The accessors ask this before they touch
  // entries_.
  bool isEntry(std::int32_t i) const { return i >= 0 && static_cast<std::size_t>(i) < entries_.size(); }
  HRESULT text(std::int32_t i, String FieldEntry::*member, BSTR* out) {
    return isEntry(i) ? answerText((entries_[static_cast<std::size_t>(i)].*member).view(), out)
                      : E_INVALIDARG;
  }
  template <class T>
  HRESULT get(std::int32_t i, T FieldEntry::*member, T* out) {
    // The pointer is checked before the index, and *out stays untouched when the index is wrong.
    if (!out) return E_POINTER;
    return isEntry(i) ? (*out = entries_[static_cast<std::size_t>(i)].*member, S_OK) : E_INVALIDARG;
  }
  template <class T>
  HRESULT set(std::int32_t i, T FieldEntry::*member, const T& value) {
    if (!isEntry(i)) return E_INVALIDARG;
    entries_[static_cast<std::size_t>(i)].*member = value;
    // Marked as modified even if the new value equals the old one.
    SetModified();
    return S_OK;
  }
  HRESULT find(String FieldEntry::*member, const wchar_t* name, std::int32_t* index) {
    if (!index) return E_POINTER;
    for (std::size_t i = 0; i < entries_.size(); ++i) {
      // Case is ignored and the first match wins. Without a match the index is -1 and the result
      // S_FALSE, which Initialize() relies on.
      if ((entries_[i].*member).CompareNoCase(name) == 0) return *index = static_cast<std::int32_t>(i), S_OK;
    }
    *index = -1;
    return S_FALSE;
  }

  // The position here is the index that callers use, and also the order of the records in the
  // text.
  std::vector<FieldEntry> entries_;
};

const ValueRegistration<GPFieldInfo> registration(CLSID_GPFieldInfo, L"GPFieldInfo");

}  // namespace
}  // namespace qiro
