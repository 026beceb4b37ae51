#include "src/copying/governingfields.h"

#include <algorithm>

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/fieldlists.h"

namespace qiro {
namespace {

std::int32_t findEntry(IGPFieldInfo& info, const String& name) {
  std::int32_t index = -1;
  if (info.FindByFieldName(name, &index) == S_OK && index >= 0) return index;
  return info.FindByNewName(name, &index) == S_OK ? index : -1;
}

String textOf(IGPFieldInfo& info, std::int32_t index, HRESULT (IGPFieldInfo::*get)(std::int32_t, BSTR*)) {
  BString text;
  (info.*get)(index, text.out());
  return text.c_str();
}

// How the entry's field is merged and cut; as it is where nothing says otherwise.
void copyMapping(IGPFieldInfo& from, std::int32_t source, IGPFieldInfo& to, std::int32_t target) {
  const auto given = query<IGPFieldInfoMapping>(&from), taken = query<IGPFieldInfoMapping>(&to);
  if (!taken) return;
  auto rule = qiroGPFieldMapMergeRuleNone;
  BString delimiter;
  std::int32_t start = -1, end = -1;
  if (given) {
    given->get_MergeRule(source, &rule);
    given->get_JoinDelimiter(source, delimiter.out());
    given->get_TextRange(source, &start, &end);
  }
  taken->put_MergeRule(target, rule);
  taken->put_JoinDelimiter(target, delimiter);
  taken->put_TextRange(target, start, end);
}

struct Entry {
  String name, newName;
  VARIANT_BOOL visible = VARIANT_TRUE;
  std::int32_t splitRule = 0;
};
Entry entryOf(IGPFieldInfo& info, std::int32_t index) {
  Entry entry{textOf(info, index, &IGPFieldInfo::get_FieldName),
              textOf(info, index, &IGPFieldInfo::get_NewName)};
  info.get_Visible(index, &entry.visible);
  info.get_SplitRule(index, &entry.splitRule);
  return entry;
}
std::int32_t add(IGPFieldInfo& info, const Entry& entry) {
  std::int32_t count = 0;
  check(info.AddField(entry.name, entry.newName, entry.visible, entry.splitRule));
  check(info.get_Count(&count));
  return count - 1;
}

// What the first of a join's tables calls the fields that are its own, by their places: settings may have been made before
// the join was. In coverages the table stands before a colon. Empty for all others.
std::vector<String> namesInFirstTable(ITable* input, const std::vector<ComPtr<IField>>& fields) {
  std::vector<String> names(fields.size());
  const bool isJoin = query<IRelQueryTable>(input) != nullptr;
  const auto origins = isJoin ? originsOfFields(input) : std::vector<FieldOrigin>();
  for (std::size_t i = 0; i < std::min(origins.size(), names.size()); ++i)
    if (origins[i].place == 0) names[i] = origins[i].field;
  if (!GPFunctionBase::IsWorkspaceMarnet(query<IDataset>(input).get())) return names;
  const String table = told(firstTableOf(input), &IDataset::get_Name) + L":";
  for (std::size_t i = 0; i < names.size(); ++i)
    if (const String name = outputs::nameOf(fields[i]); name.StartsWithNoCase(table.view()))
      names[i] = name.Mid(table.GetLength());
  return names;
}

// An entry for every field, with the settings that the input's own info has for it.
ComPtr<IGPFieldInfo> rebuilt(ITable* input, IGPFieldInfo& settings) {
  const auto list = outputs::fieldsOf(input);
  auto info = list ? create<IGPFieldInfo>(CLSID_GPFieldInfo) : nullptr;
  if (!info) return nullptr;
  const auto fields = outputs::fieldsIn(list);
  const auto ownNames = namesInFirstTable(input, fields);
  for (std::size_t place = 0; place < fields.size(); ++place) {
    const qiroFieldType type = outputs::typeOf(fields[place]);
    if (type == qiroFieldTypeOID || type == qiroFieldTypeGeometry) continue;
    const String name = outputs::nameOf(fields[place]);
    std::int32_t known = findEntry(settings, name);
    if (known < 0 && !ownNames[place].IsEmpty()) known = findEntry(settings, ownNames[place]);
    if (known < 0) {
      add(*info, {name, name});  // whose table's name goes where those of others do
      continue;
    }
    std::int32_t count = 0;
    check(settings.get_Count(&count));
    const String wanted = entryOf(settings, known).name;
    for (std::int32_t i = known; i < count; ++i) {  // several where the field is cut
      Entry entry = entryOf(settings, i);
      if (i != known && entry.name.CompareNoCase(wanted) != 0) continue;
      entry.name = name;
      copyMapping(settings, i, *info, add(*info, entry));
    }
  }
  return info;
}

// Settings that are older than the join in which their fields stand now get the names that these have there.
void renameForJoin(ITable* input, IGPFieldInfo& info) {
  const auto list = outputs::fieldsOf(input);
  const auto fields = outputs::fieldsIn(list);
  const auto ownNames = namesInFirstTable(input, fields);
  for (std::size_t place = 0; place < fields.size(); ++place) {
    const String name = outputs::nameOf(fields[place]), &own = ownNames[place];
    std::int32_t known = -1;
    if (own.IsEmpty() || outputs::findField(list.get(), own) >= 0 ||
        info.FindByFieldName(name, &known) == S_OK)
      continue;
    while (info.FindByFieldName(own, &known) == S_OK) {  // several where the field is cut
      Entry entry = entryOf(info, known);
      entry.name = name;
      copyMapping(info, known, info, add(info, entry));
      check(info.RemoveField(known));
    }
  }
}

void merge(IGPFieldInfo& given, IGPFieldInfo& into) {
  std::int32_t count = 0;
  check(given.get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    const Entry entry = entryOf(given, i);
    const std::int32_t known = findEntry(into, entry.name);
    // One field may be cut in two.
    std::int32_t first = -1;
    if (known < 0 || (given.FindByFieldName(entry.name, &first) == S_OK && first >= 0 && first < i)) {
      copyMapping(given, i, into, add(into, entry));
      continue;
    }
    into.put_NewName(known, entry.newName);
    into.put_Visible(known, entry.visible);
    into.put_SplitRule(known, entry.splitRule);
    copyMapping(given, i, into, known);
  }
}

}  // namespace

ComPtr<IGPFieldInfo> governingFields(const FieldInfoSources& sources, ITable* input) {
  if (!sources.given) return sources.ofInput ? rebuilt(input, *sources.ofInput) : nullptr;
  const auto given = cloneOf(sources.given), merged = cloneOf(sources.ofInput);  // whose they are keeps them
  if (!given) return sources.given;
  renameForJoin(input, *given);
  if (sources.appends || !merged) return given;
  renameForJoin(input, *merged);
  merge(*given, *merged);
  return merged;
}

}  // namespace qiro
