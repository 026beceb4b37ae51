/*
 * Finds out which fields are called differently in the copies of data that scripts name, and puts
 * the new names into texts. add() has to come first for each pair of data and copy; it opens both
 * tables and notes the names that differ. inText() then changes the values of tool parameters,
 * while warnOfOldNames() leaves a text as it is and warns of old names in it.
 */
#include "src/consolidation/scripts/scriptfields.h"

#include <cwctype>

#include "platform/com/answer.h"
#include "platform/text/catalogpath.h"
#include "platform/text/filesystempath.h"
#include "platform/text/stringarray.h"
#include "qiro/scripting/typetests.h"
#include "src/consolidation/maps/fieldfixes.h"
#include "src/utilities/report.h"

namespace qiro::consolidation {
namespace {

// Null if the path cannot be opened or is no table. Texts of scripts may name anything, so that is
// no failure, and the error information from before is kept.
ComPtr<ITable> tableAt(const Session& session, const String& path) {
  const KeptError quiet;
  ComPtr<IUnknown> opened;
  session.utilities->OpenDatasetFromPath(path, opened.out());
  return query<ITable>(opened);
}

// Shapefiles, connections and geodatabases have rules of their own for names.
String kindOfPlace(const String& path) {
  return FileSystemPath(GPCatalogPath(path).GetDatabase()).GetExtension();
}

// Letters, digits and underscores join words: "AREA" is found in "[AREA]" but not in "AREA_M2".
// The search goes on after a part of a longer word, as the whole word may follow.
bool holdsWord(const std::wstring& text, const std::wstring& word) {
  const auto isPart = [&](std::size_t at) {
    return at < text.size() && (std::iswalnum(text[at]) || text[at] == L'_');
  };
  for (std::size_t at = text.find(word); at != text.npos; at = text.find(word, at + 1))
    if ((at == 0 || !isPart(at - 1)) && !isPart(at + word.size())) return true;
  return false;
}

}  // namespace

void ScriptFields::add(const String& path, const String& copy) {
  // Within one kind of place the names are taken to stay the same, which saves opening both
  // tables.
  if (kindOfPlace(path).CompareNoCase(kindOfPlace(copy)) == 0) return;
  const auto before = tableAt(session_, path), now = tableAt(session_, copy);
  if (!before || !now) return;
  const CopiedFields& fields = data_.emplace_back(session_, before.get(), now.get());
  ComPtr<IFields> all;
  std::int32_t count = 0;
  check(before->get_Fields(all.out()));
  check(all->get_FieldCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString name;
    check(all->get_Field(i, field.out()));
    check(field->get_Name(name.out()));
    const String own(name.c_str()), copied = fields.inText(own);
    // Names that differ just in upper and lower case still mean the same field and need no
    // warning.
    if (own.CompareNoCase(copied) != 0) renamed_.push_back({path, own, copied});
  }
}

// The data sets are applied one after the other, each to the result of the one before. An
// expression is rewritten inside its text; other values are taken as lists, so that
// "OWNER-ID;AREA" becomes "OWNER_ID;AREA" if the first field is renamed.
String ScriptFields::inText(const String& text, IGPDataType& type, bool isCalculation) const {
  String now = text;
  for (const CopiedFields& fields : data_) {
    if (GeoprocessingUtil::IsExpressionDataType(&type)) {
      now = (isCalculation ? expressionWithNewNames : textWithNewNames)(now, fields.finder());
      continue;
    }
    String names;
    for (const String& name : DelimitedList(now.view(), L';'))
      names += (names.IsEmpty() ? L"" : L";") + fields.inText(name);
    now = names;
  }
  return now;
}

// Compares whole words with their exact letters, in the text that the caller hands over.
void ScriptFields::warnOfOldNames(const String& script, const String& text) const {
  for (const auto& [path, before, now] : renamed_)
    if (holdsWord(text.str(), before.str()))
      warn(L"The packed copy of '" + script + L"' names the field '" + before + L"' of '" + path +
           L"', which is called '" + now + L"' in the package.");
}

}  // namespace qiro::consolidation
