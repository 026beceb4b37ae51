// A field as a value, and which fields of a layer are seen under which names.
#include <vector>

#include "framework/values/textvalue.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/domain.h"
#include "platform/geodatabase/fields.h"
#include "platform/gp/fieldvalues.h"
#include "platform/text/texttools.h"

namespace qiro {

namespace {

// The text is the field's name; everything else a field can say comes from the field that it holds.
class GPField final : public Object<TextValue, IField> {
 public:
  GPField() : Object(CLSID_GPField, L"Field") {}

  // In XML "Field" is a field itself.
  HRESULT Serialize(IXMLSerializeData* data) override {
    RETURN_IF_FAILED(TextValue::Serialize(data));
    return data->SetTypeName(L"GPField");
  }

  HRESULT get_Name(BSTR* name) override { return GetAsText(name); }
  HRESULT get_AliasName(BSTR* alias) override { return field_->get_AliasName(alias); }
  HRESULT get_Type(qiroFieldType* type) override { return field_->get_Type(type); }
  HRESULT get_VarType(VARTYPE* type) override { return field_->get_VarType(type); }
  HRESULT get_Length(std::int32_t* length) override { return field_->get_Length(length); }
  HRESULT get_Precision(std::int32_t* precision) override { return field_->get_Precision(precision); }
  HRESULT get_Scale(std::int32_t* scale) override { return field_->get_Scale(scale); }
  HRESULT get_IsNullable(VARIANT_BOOL* nullable) override { return field_->get_IsNullable(nullable); }
  HRESULT get_Editable(VARIANT_BOOL* editable) override { return field_->get_Editable(editable); }
  HRESULT get_Required(VARIANT_BOOL* required) override { return field_->get_Required(required); }
  HRESULT get_DomainFixed(VARIANT_BOOL* fixed) override { return field_->get_DomainFixed(fixed); }
  HRESULT get_DefaultValue(VARIANT* value) override { return field_->get_DefaultValue(value); }
  HRESULT get_Domain(IDomain** domain) override { return field_->get_Domain(domain); }
  HRESULT get_GeometryDef(IGeometryDef** definition) override { return field_->get_GeometryDef(definition); }
  HRESULT get_RasterDef(IRasterDef** definition) override { return field_->get_RasterDef(definition); }
  HRESULT CheckValue(const VARIANT& value, VARIANT_BOOL* valid) override {
    return field_->CheckValue(value, valid);
  }

 protected:
  String format() const override {
    BString name;
    field_->get_Name(name.out());
    return name.c_str();
  }
  bool parse(const String& text) override { return SUCCEEDED(query<IFieldEdit>(field_)->put_Name(text)); }

 private:
  ComPtr<IField> field_ = create<IField>(CLSID_Field);
};

struct FieldEntry {
  FieldEntry(String field, String seenAs, VARIANT_BOOL isVisible = VARIANT_TRUE, std::int32_t split = 0)
      : name(std::move(field)), newName(std::move(seenAs)), visible(isVisible), splitRule(split) {}

  String name;
  String newName;
  VARIANT_BOOL visible;
  std::int32_t splitRule;
  qiroGPFieldMapMergeRule mergeRule = qiroGPFieldMapMergeRuleNone;
  String joinDelimiter;
  std::int32_t start = -1;
  std::int32_t end = -1;
};

String quoted(const String& text) {
  String inner = text;
  inner.Replace(std::wstring_view(L"'"), L"''");
  return String(L"'") + inner + L"'";
}
String unquoted(const String& text) {
  if (text.GetLength() < 2 || text.GetAt(0) != L'\'') return text;
  String inner = text.Mid(1, text.GetLength() - 2);
  inner.Replace(std::wstring_view(L"''"), L"'");
  return inner;
}

// Text form, an entry a record: 'NAME' 'NEW NAME' VISIBLE|HIDDEN NONE|RATIO and, where a mapping made
// them, the merge rule, the delimiter and the range of characters.
class GPFieldInfo final : public Object<TextValue, IGPFieldInfo, IGPFieldInfoMapping> {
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
    entries_.emplace_back(name, newName, visible, splitRule);
    setFilled();
    return S_OK;
  }
  HRESULT RemoveField(std::int32_t i) override {
    if (!isEntry(i)) return E_INVALIDARG;
    entries_.erase(entries_.begin() + i);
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
    std::vector<FieldEntry> entries;
    if (fields) fields->get_FieldCount(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IField> field;
      BString name, alias;
      if (FAILED(fields->get_Field(i, field.out())) || !field) continue;
      field->get_Name(name.out());
      FieldEntry entry(name.c_str(), name.c_str());
      std::int32_t before = -1;
      if (previous && previous->FindByFieldName(name, &before) == S_OK) {
        previous->get_NewName(before, alias.out());
        previous->get_Visible(before, &entry.visible);
        previous->get_SplitRule(before, &entry.splitRule);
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
  HRESULT get_Alias(std::int32_t i, BSTR* alias) override { return get_NewName(i, alias); }

  HRESULT Empty() override {
    entries_.clear();
    return TextValue::Empty();
  }

 protected:
  String format() const override {
    String all;
    for (const FieldEntry& entry : entries_) {
      if (!all.IsEmpty()) all += L';';
      all += quoted(entry.name) + L" " + quoted(entry.newName) + (entry.visible ? L" VISIBLE" : L" HIDDEN") +
             (entry.splitRule == 1 ? L" RATIO" : L" NONE");
      if (entry.mergeRule || !entry.joinDelimiter.IsEmpty() || entry.start >= 0) {
        all += String::formatted(L" %d %s %d %d", static_cast<int>(entry.mergeRule),
                                 quoted(entry.joinDelimiter), entry.start, entry.end);
      }
    }
    return all;
  }
  bool parse(const String& text) override {
    const auto records = create<ITextTokenizer>(CLSID_TextUtility),
               cells = create<ITextTokenizer>(CLSID_TextUtility);
    if (!records || !cells || FAILED(records->Start(text, L";"))) return false;
    std::vector<FieldEntry> entries;
    for (BString record; records->NextRecord(record.out()) == S_OK;) {
      std::vector<String> parts;
      cells->Start(record, L" ");
      for (BString cell; cells->NextCell(cell.out()) == S_OK;) parts.push_back(unquoted(cell.c_str()));
      if (parts.size() != 1 && parts.size() != 2 && parts.size() != 4 && parts.size() != 8) return false;
      FieldEntry entry(parts[0], parts.size() > 1 ? parts[1] : parts[0]);
      if (parts.size() >= 4) {
        entry.visible = parts[2].CompareNoCase(L"HIDDEN") == 0 ? VARIANT_FALSE : VARIANT_TRUE;
        entry.splitRule = parts[3].CompareNoCase(L"RATIO") == 0 ? 1 : 0;
      }
      if (parts.size() == 8) {
        entry.mergeRule = static_cast<qiroGPFieldMapMergeRule>(parts[4].AsLong());
        entry.joinDelimiter = parts[5];
        entry.start = parts[6].AsLong();
        entry.end = parts[7].AsLong();
      }
      entries.push_back(std::move(entry));
    }
    if (entries.empty()) return false;
    entries_ = std::move(entries);
    return true;
  }

 private:
  bool isEntry(std::int32_t i) const { return i >= 0 && static_cast<std::size_t>(i) < entries_.size(); }
  HRESULT text(std::int32_t i, String FieldEntry::*member, BSTR* out) {
    return isEntry(i) ? answerText((entries_[static_cast<std::size_t>(i)].*member).view(), out)
                      : E_INVALIDARG;
  }
  template <class T>
  HRESULT get(std::int32_t i, T FieldEntry::*member, T* out) {
    if (!out) return E_POINTER;
    return isEntry(i) ? (*out = entries_[static_cast<std::size_t>(i)].*member, S_OK) : E_INVALIDARG;
  }
  template <class T>
  HRESULT set(std::int32_t i, T FieldEntry::*member, const T& value) {
    if (!isEntry(i)) return E_INVALIDARG;
    entries_[static_cast<std::size_t>(i)].*member = value;
    SetModified();
    return S_OK;
  }
  HRESULT find(String FieldEntry::*member, const wchar_t* name, std::int32_t* index) {
    if (!index) return E_POINTER;
    for (std::size_t i = 0; i < entries_.size(); ++i) {
      if ((entries_[i].*member).CompareNoCase(name) == 0) return *index = static_cast<std::int32_t>(i), S_OK;
    }
    *index = -1;
    return S_FALSE;
  }

  std::vector<FieldEntry> entries_;
};

const ClassRegistration fieldClass = registerClass<GPField>(CLSID_GPField, L"qiro.GPField");
const ClassRegistration infoClass = registerClass<GPFieldInfo>(CLSID_GPFieldInfo, L"qiro.GPFieldInfo");
const XmlTypeRegistration fieldXml(L"GPField", CLSID_GPField);
const XmlTypeRegistration infoXml(L"GPFieldInfo", CLSID_GPFieldInfo);

}  // namespace
}  // namespace qiro
