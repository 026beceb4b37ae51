// How the user wants the fields of an input to be seen, entry by entry.
#pragma once

#include "platform/geodatabase/joinedtable.h"
#include "platform/gp/fieldvalues.h"
#include "src/outputs/fieldlists.h"

namespace qiro::outputs {

// The entries of a field info, with what its optional interfaces add.
class FieldInfoReader {
 public:
  struct Entry {
    String newName;
    bool visible = true;
    bool hasSplitRule = false;
    std::int32_t mergeRule = 0;
    String delimiter;
    std::int32_t textStart = -1, textEnd = -1;
  };

  explicit FieldInfoReader(IGPFieldInfo* info)
      : info_(info), mapping_(query<IGPFieldInfoMapping>(info)), types_(query<IGPFieldInfoType>(info)) {}

  explicit operator bool() const { return info_ != nullptr; }
  std::int32_t count() const {
    std::int32_t count = 0;
    return info_ && SUCCEEDED(info_->get_Count(&count)) ? count : 0;
  }
  std::int32_t find(const String& field) const {
    std::int32_t index = -1;
    return info_ && info_->FindByFieldName(field, &index) == S_OK ? index : -1;
  }
  // Of a field beside the first one of its table. Settings may be older than the join in which it stands now: then they
  // have the names of the join's first table alone.
  std::int32_t find(IField* field, IField* first) const {
    const auto qualifierOf = [](IField* joined) {
      return outputs::nameOf(joined).Left(outputs::nameOf(joined).GetLength() -
                                          nameInOwnTable(joined).GetLength());
    };
    const std::int32_t whole = find(outputs::nameOf(field));
    const String own = nameInOwnTable(field);
    const bool isOfFirst = !own.IsEmpty() && qualifierOf(field).CompareNoCase(qualifierOf(first)) == 0;
    return whole < 0 && isOfFirst ? find(own) : whole;
  }
  String fieldName(std::int32_t entry) const {
    BString name;
    info_->get_FieldName(entry, name.out());
    return name.c_str();
  }
  String newName(std::int32_t entry) const {
    BString name;
    info_->get_NewName(entry, name.out());
    return name.c_str();
  }
  // The position of the entry's field among those of the input; -1 when it is not there.
  std::int32_t source(std::int32_t entry, IFields* input) const {
    std::int32_t index = -1;
    info_->get_SourceFieldIndex(entry, &index);
    return index >= 0 && index < countOf(input) ? index : findField(input, fieldName(entry));
  }
  bool asLongInteger(std::int32_t entry) const {
    VARIANT_BOOL whole = VARIANT_FALSE;
    return types_ && SUCCEEDED(types_->get_AsLongInteger(entry, &whole)) && whole == VARIANT_TRUE;
  }
  Entry entry(std::int32_t index) const {
    Entry entry;
    VARIANT_BOOL visible = VARIANT_TRUE;
    std::int32_t splitRule = 0;
    entry.newName = newName(index);
    info_->get_Visible(index, &visible);
    info_->get_SplitRule(index, &splitRule);
    entry.visible = visible != VARIANT_FALSE;
    entry.hasSplitRule = splitRule == 1;
    if (!mapping_) return entry;
    auto rule = qiroGPFieldMapMergeRuleNone;
    BString delimiter;
    mapping_->get_MergeRule(index, &rule);
    mapping_->get_JoinDelimiter(index, delimiter.out());
    mapping_->get_TextRange(index, &entry.textStart, &entry.textEnd);
    entry.mergeRule = rule;
    entry.delimiter = delimiter.c_str();
    return entry;
  }
  // What a renamed field is shown as: the entry's own words, else what it was shown as before.
  String alias(std::int32_t index, IField* field) const {
    BString given;
    if (mapping_) mapping_->get_Alias(index, given.out());
    const bool says = !given.IsEmpty() && newName(index).CompareNoCase(given.c_str()) != 0;
    return says ? String(given.c_str()) : aliasOf(field);
  }

 private:
  IGPFieldInfo* info_;
  ComPtr<IGPFieldInfoMapping> mapping_;
  ComPtr<IGPFieldInfoType> types_;
};

}  // namespace qiro::outputs
