/*
 * Turns a list of field settings into a set that is searched by field name, and back again.
 * fieldInfoSetOf splits the list into objects with one entry each; fieldInfoOf joins such objects
 * into one list; both copy through addEntry. The name under which the set keeps an entry decides
 * what the field is called in the joined list, not the name inside the entry.
 */
#include "platform/carto/shownfields.h"

#include <algorithm>
#include <vector>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

class FieldInfoSet final : public Object<IFieldInfoSet> {
 public:
  HRESULT get_Count(std::int32_t* count) override { return answerValue(entries_.size(), count); }
  HRESULT get_Info(std::int32_t index, IUnknown** info) override {
    return isEntry(index) ? at(index).info.copyTo(info) : E_INVALIDARG;
  }
  HRESULT get_Name(std::int32_t index, BSTR* name) override {
    return isEntry(index) ? answerText(at(index).name.view(), name) : E_INVALIDARG;
  }
  HRESULT Add(const wchar_t* name, IUnknown* info) override {
    return answer([&] { entries_.push_back({name, info}); });
  }
  // An unknown name is no error: the result is S_OK with a null info. Add does not look for
  // duplicates, so of several entries with one name the first added is found.
  HRESULT Find(const wchar_t* name, IUnknown** info) override {
    if (!info) return E_POINTER;
    *info = nullptr;
    const auto found =
        std::ranges::find_if(entries_, [&](const Entry& e) { return !e.name.CompareNoCase(name); });
    return found == entries_.end() ? S_OK : found->info.copyTo(info);
  }
  // Removes duplicates too, and succeeds when there is nothing of that name.
  HRESULT Drop(const wchar_t* name) override {
    std::erase_if(entries_, [&](const Entry& entry) { return !entry.name.CompareNoCase(name); });
    return S_OK;
  }

 private:
  struct Entry {
    String name;
    ComPtr<IUnknown> info;
  };
  bool isEntry(std::int32_t index) const {
    return index >= 0 && static_cast<std::size_t>(index) < entries_.size();
  }
  const Entry& at(std::int32_t index) const { return entries_[static_cast<std::size_t>(index)]; }

  // In the order of adding. Drop moves later entries down, so an index holds only until then.
  std::vector<Entry> entries_;
};
const ClassRegistration registration = registerClass<FieldInfoSet>(CLSID_FieldInfoSet, L"qiro.FieldInfoSet");

ComPtr<IGPFieldInfo> newInfo() {
  const auto made = create<IGPFieldInfo>(CLSID_GPFieldInfo);
  if (!made) throw E_FAIL;
  return made;
}

// Adds an entry to `to` as `from` has it, for a field that may be called otherwise now.
void addEntry(IGPFieldInfo& to, IGPFieldInfo& from, std::int32_t index, const String& field) {
  BString name, newName;
  VARIANT_BOOL visible = VARIANT_TRUE;
  std::int32_t rule = 0;
  check(from.get_FieldName(index, name.out()));
  check(from.get_NewName(index, newName.out()));
  check(from.get_Visible(index, &visible));
  check(from.get_SplitRule(index, &rule));
  // Equal names mean that the field was not renamed, and then the new name has to follow `field`.
  // For `field` "POP2", an entry "POP" shown as "POP" becomes "POP2" shown as "POP2", while "POP"
  // shown as "People" stays "People".
  const bool isRenamed = name.CompareNoCase(newName) != 0;
  check(to.AddField(field, isRenamed ? newName.c_str() : field.c_str(), visible, rule));
}

}  // namespace

ComPtr<IFieldInfoSet> fieldInfoSetOf(IGPFieldInfo* info) {
  const auto set = make<FieldInfoSet>();
  std::int32_t count = 0;
  if (info) check(info->get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    BString name;
    // A fresh object for each field, so that its only entry is at index 0, where fieldInfoOf reads
    // it.
    const auto one = newInfo();
    check(info->get_FieldName(i, name.out()));
    addEntry(*one, *info, i, name.c_str());
    check(set->Add(name, one.get()));
  }
  return set;
}

ComPtr<IGPFieldInfo> fieldInfoOf(IFieldInfoSet* set) {
  std::int32_t count = 0;
  // Becomes true with the first entry that has settings. If none has, the answer is null instead
  // of a list of mere defaults.
  bool saysAnything = false;
  if (set) check(set->get_Count(&count));
  if (count == 0) return nullptr;
  const auto all = newInfo();
  for (std::int32_t i = 0; i < count; ++i) {
    BString name;
    ComPtr<IUnknown> info;
    check(set->get_Name(i, name.out()));
    check(set->get_Info(i, info.out()));
    const auto one = query<IGPFieldInfo>(info);
    saysAnything = saysAnything || one;
    // A field without settings still gets its line, visible and under its own name, so that the
    // list keeps the fields and the order of the set.
    if (one)
      addEntry(*all, *one, 0, name.c_str());
    else
      check(all->AddField(name, name, VARIANT_TRUE, 0));
  }
  return saysAnything ? all : nullptr;
}

}  // namespace qiro
