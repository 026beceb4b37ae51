/*
 * Turns join keywords into constants and manages the records that tie a source field to an output
 * field.
 */
#include "qiro/outputs/fieldmap.h"

namespace qiro {

// Case does not matter, and a keyword that is neither NO_FID nor ONLY_FID means all attributes.
// MapGPAttributes relies on this reading, so both agree on each keyword.
qiroJoinAttributes MapJoinAttribute(const wchar_t* keyword) {
  const String word(keyword);
  if (word.CompareNoCase(L"NO_FID") == 0) return qiroJoinNoFID;
  return word.CompareNoCase(L"ONLY_FID") == 0 ? qiroJoinOnlyFID : qiroJoinAll;
}

GP_ATTRIBUTES MapGPAttributes(const wchar_t* keyword) {
  switch (MapJoinAttribute(keyword)) {
    case qiroJoinNoFID:
      return GP_NO_FID;
    case qiroJoinOnlyFID:
      return GP_ONLY_FID;
    default:
      return GP_ALL;
  }
}

FieldMapObject::FieldMapObject(const wchar_t* sourceField, std::int32_t input, std::int32_t sourceIndex,
                               std::int32_t outputIndex, bool isObjectId, bool hasSplitRule,
                               std::int32_t merge, const wchar_t* delimiter, std::int32_t textStart,
                               std::int32_t textEnd)
    : inputIndex(input),
      sourceFieldIndex(sourceIndex),
      outputFieldIndex(outputIndex),
      startTextPosition(textStart),
      endTextPosition(textEnd),
      isObjectIdSource(isObjectId),
      splitRuleSet(hasSplitRule),
      mergeRule(merge),
      joinDelimiter(delimiter),
      sourceFieldName(sourceField) {}

// The list owns its records. Emptying it after the deletes leaves no dangling pointers, so a
// second call finds nothing to delete.
void AutoCleanupFieldMapObject::FreeAll() {
  for (const FieldMapObject* record : records_) delete record;
  records_.RemoveAll();
}

}  // namespace qiro
