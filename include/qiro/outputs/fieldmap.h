// Where the fields of an output take their values from: one record for every field source, in the
// order in which the inputs were met. Whoever writes the rows goes by these records.
//
//   BaseArray<FieldMapObject*> records;
//   const AutoCleanupFieldMapObject cleanup(records);   // frees them all in the end
//   GPFunctionBase::GenerateFields(…, fields.out(), records, …);
#pragma once

#include "platform/geodatabase/domain.h"
#include "platform/gp/fieldvalues.h"
#include "platform/text/string.h"
#include "qiro/support/basearray.h"

namespace qiro {

// Which attributes of the inputs reach the output. "FID" fields tell the ids of the source rows.
enum GP_ATTRIBUTES : std::int32_t {
  GP_FIRST_INPUT_NO_FID = 1,
  GP_ALL = 3,
  GP_NO_FID = 4,
  GP_ONLY_FID = 5,
  GP_LISTED_FIELDS = 6,  // chosen ones of the first input
  GP_GIVEN_FIELDS = 7,   // the caller's fields, and none of the inputs
  GP_LEFT_RIGHT_FID = 10,
  GP_LEFT_RIGHT_ALL = 11,  // of later inputs twice: what lies to the left of a line, and to the right
  GP_LEFT_RIGHT_NO_FID = 12,
  // Only when a tool is validated:
  GP_NO_INPUT_FIELDS = 20,
  GP_POLYGON_INPUT_FIELDS = 21,
  GP_FIRST_INPUT_SCHEMA = 30,
  GP_FIELD_MAPPING = 40,  // as the field info of the first input lists them
};

enum qiroJoinAttributes : std::int32_t { qiroJoinNoFID = 0, qiroJoinOnlyFID = 1, qiroJoinAll = 2 };

// The keyword of a tool's parameter, in any letter case: NO_FID, ONLY_FID, else all.
GP_ATTRIBUTES MapGPAttributes(const wchar_t* keyword);
qiroJoinAttributes MapJoinAttribute(const wchar_t* keyword);

struct FieldMapObject {
  // Special values of inputIndex and sourceFieldIndex.
  static constexpr std::int32_t kExtraTable = -1;
  static constexpr std::int32_t kGivenFields = -2;
  static constexpr std::int32_t kLeftId = -10;
  static constexpr std::int32_t kRightId = -11;

  FieldMapObject(const wchar_t* sourceField, std::int32_t input, std::int32_t sourceIndex,
                 std::int32_t outputIndex, bool isObjectId, bool hasSplitRule, std::int32_t merge,
                 const wchar_t* delimiter, std::int32_t textStart, std::int32_t textEnd);

  std::int32_t inputIndex;         // the position of the input
  std::int32_t sourceFieldIndex;   // -1: none, the output field gets its default
  std::int32_t outputFieldIndex;   // -1: the source reaches no output field
  std::int32_t startTextPosition;  // the characters that are taken, -1 and -1 for all
  std::int32_t endTextPosition;    // the last one of them
  bool isObjectIdSource;           // the output field receives the id of the source row
  bool splitRuleSet;
  std::int32_t mergeRule;  // a qiroGPFieldMapMergeRule
  String joinDelimiter;
  String sourceFieldName;
  String wantedFieldName;     // as the inputs and the user had it
  String outputFieldName;     // as the output's workspace takes it, set when the output's fields are complete
  std::size_t tableRank = 0;  // 0: of the first input's own; others are joined to it, or further inputs
  // An extra field for the words behind a coded value, set by whoever writes the rows.
  std::int32_t descriptionFieldIndex = -1;
  ComPtr<IDomain> descriptionDomain;
  ComPtr<ISubtypes> descriptionSubtypes;
};

// Frees the records of an array, and empties it, when it goes.
class AutoCleanupFieldMapObject {
 public:
  explicit AutoCleanupFieldMapObject(BaseArray<FieldMapObject*>& records) : records_(records) {}
  ~AutoCleanupFieldMapObject() { FreeAll(); }
  AutoCleanupFieldMapObject(const AutoCleanupFieldMapObject&) = delete;
  AutoCleanupFieldMapObject& operator=(const AutoCleanupFieldMapObject&) = delete;
  void FreeAll();

 private:
  BaseArray<FieldMapObject*>& records_;
};

}  // namespace qiro
