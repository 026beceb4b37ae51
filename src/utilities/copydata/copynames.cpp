#include "src/utilities/copydata/copynames.h"

#include "platform/com/answer.h"
#include "platform/text/bstring.h"
#include "platform/text/filesystempath.h"

namespace qiro {
namespace {

String targetNameOf(INameMapping& mapping) {
  BString name;
  check(mapping.get_TargetName(name.out()));
  return name.c_str();
}

// "city.public.Roads", as a server says it, is "Roads".
String withoutOwner(const String& name) { return name.Mid(name.ReverseFind(L'.') + 1); }

}  // namespace

CopyNames::CopyNames(Wishes wishes, IWorkspace* target)
    : wishes_(std::move(wishes)), syntax_(query<ISQLSyntax>(target)) {
  if (target && wishes_.toLocal) taken_.emplace(*target);
  VARIANT_BOOL ofFiles = VARIANT_FALSE;
  if (target) target->IsDirectory(&ofFiles);
  inFull_ = ofFiles ? withoutDataEnding(wishes_.output) : wishes_.output;
  wishes_.output = tableOf(inFull_);
}

void CopyNames::nameAll(IEnumNameMapping& mappings) {
  for (const auto& mapping : mappingsIn(&mappings)) {
    nameOwn(*mapping);
    name(*mapping, true);
    for (const auto& child : mappingsIn(childrenOf(*mapping).get())) name(*child, false);
  }
}

bool CopyNames::isOwn(INameMapping& mapping) const {
  return wishes_.source &&
         DatasetIdentity(sourceOfMapping(mapping).get()) == DatasetIdentity(wishes_.source.get());
}

void CopyNames::nameOwn(INameMapping& mapping) {
  const bool isContainer = typeOfDataset(sourceOfMapping(mapping).get()) == qiroDTFeatureDataset;
  if (isOwn(mapping)) check(mapping.put_TargetName(isContainer ? wishes_.output : inFull_));
  if (!syntax_ || !isContainer) return;
  BString invalid;
  syntax_->GetInvalidCharacters(invalid.out());
  String name = targetNameOf(mapping);
  for (const wchar_t character : invalid.view()) name.Replace(character, L'_');
  check(mapping.put_TargetName(name));
}

void CopyNames::name(INameMapping& mapping, bool atTop) {
  const auto source = sourceOfMapping(mapping);
  String current = targetNameOf(mapping);
  if (current.IsEmpty()) current = tableOf(nameOfDataset(source.get()));
  if (!wishes_.keyword.IsEmpty()) check(mapping.put_ConfigKeyword(wishes_.keyword));
  if (wishes_.toLocal) {
    check(mapping.put_TargetName(freeName(current)));
    return;
  }
  String name = atTop && isOwn(mapping) ? current : String();
  if (const Rename* const rename = renameOf(source.get())) {
    if (!rename->to.IsEmpty()) name = rename->to;
    if (!rename->keyword.IsEmpty()) check(mapping.put_ConfigKeyword(rename->keyword));
  }
  if (name.IsEmpty() && !wishes_.keepNames) name = derived(current);
  if (!name.IsEmpty()) check(mapping.put_TargetName(name));
}

const Rename* CopyNames::renameOf(IDatasetName* source) const {
  const String name = nameOfDataset(source), own = withoutOwner(name);
  const qiroDatasetType type = typeOfDataset(source);
  for (const Rename& rename : wishes_.renames) {
    const bool isMeant = rename.from.CompareNoCase(name) == 0 || rename.from.CompareNoCase(own) == 0;
    if (isMeant && (rename.type == qiroDTAny || rename.type == type)) return &rename;
  }
  return nullptr;
}

// What lies in "Roads" and is called "Roads_lines" becomes "Streets_lines" in "Streets"; "Bridges" becomes
// "Streets_Bridges".
String CopyNames::derived(const String& current) const {
  const String source = withoutOwner(nameOfDataset(wishes_.source.get()));
  const int at = source.IsEmpty() ? -1 : current.FindNoCase(source.view());
  if (at < 0) return wishes_.output + L"_" + current;
  return current.Left(at) + wishes_.output + current.Mid(at + source.GetLength());
}

String CopyNames::freeName(const String& current) {
  const std::wstring own = withoutOwner(current).str();
  if (!taken_) return own;
  const std::wstring free = taken_->takeFree(own);
  if (free != taken_->corrected(own)) madeUnique_ = true;
  return free;
}

String CopyNames::tableOf(const String& name) const {
  BString database, owner, table;
  if (!syntax_ || FAILED(syntax_->ParseTableName(name, database.out(), owner.out(), table.out())))
    return name;
  return table.IsEmpty() ? name : String(table.c_str());
}

}  // namespace qiro
