// What a workspace's SQL looks like, and names that it accepts.
#pragma once

#include "platform/com/variant.h"

namespace qiro {

struct IFields;
struct IWorkspace;

enum qiroSQLSpecialCharacters : std::int32_t {
  qiroSQLWildcardManyMatch = 1,
  qiroSQLWildcardSingleMatch = 2,
  qiroSQLDelimitedIdentifierPrefix = 3,
  qiroSQLDelimitedIdentifierSuffix = 4,
  qiroSQLEscapeKeyPrefix = 5,
  qiroSQLEscapeKeySuffix = 6,
};

enum qiroSQLFunctionName : std::int32_t {
  qiroSQLAvg = 1,
  qiroSQLMin = 2,
  qiroSQLMax = 3,
  qiroSQLSum = 4,
  qiroSQLStdDev = 5,
  qiroSQLCount = 6,
  qiroSQLVar = 7,
  qiroSQLAbs = 8,
  qiroSQLCeiling = 9,
  qiroSQLUpper = 10,
  qiroSQLFloor = 11,
  qiroSQLRound = 12,
  qiroSQLLength = 13,
  qiroSQLLower = 14,
  qiroSQLSubstring = 15,
  qiroSQLTrim = 16,
  qiroSQLCast = 17,
};

// Answered by database workspaces, not by folders.
struct ISQLSyntax : IUnknown {
  static constexpr GUID iid = "{BA54BD95-C2C6-4630-8EE7-B1C5F38C6882}"_guid;
  // "database.owner.table" and back; parts that are missing are empty.
  virtual HRESULT ParseTableName(const wchar_t* full, BSTR* database, BSTR* owner, BSTR* table) = 0;
  virtual HRESULT ParseColumnName(const wchar_t* full, BSTR* database, BSTR* owner, BSTR* table,
                                  BSTR* column) = 0;
  virtual HRESULT QualifyTableName(const wchar_t* database, const wchar_t* owner, const wchar_t* table,
                                   BSTR* full) = 0;
  virtual HRESULT QualifyColumnName(const wchar_t* table, const wchar_t* column, BSTR* full) = 0;
  virtual HRESULT GetFunctionName(qiroSQLFunctionName function, BSTR* name) = 0;
  // A failure and an empty text where the database has no such character.
  virtual HRESULT GetSpecialCharacter(qiroSQLSpecialCharacters character, BSTR* text) = 0;
  virtual HRESULT GetInvalidCharacters(BSTR* characters) = 0;
  virtual HRESULT GetInvalidStartingCharacters(BSTR* characters) = 0;
  virtual HRESULT GetStringComparisonCase(VARIANT_BOOL* caseSensitive) = 0;
};

enum qiroFieldNameErrorType : std::int32_t {
  qiroNoFieldError = 0,
  qiroSQLReservedWord = 1,
  qiroDuplicatedFieldName = 2,
  qiroInvalidCharacter = 3,
  qiroInvalidFieldNameLength = 4,
};

struct IFieldError : IUnknown {
  static constexpr GUID iid = "{499C11F5-E969-478A-A59A-7C88D3088402}"_guid;
  virtual HRESULT get_FieldError(qiroFieldNameErrorType* error) = 0;
  virtual HRESULT get_FieldIndex(std::int32_t* index) = 0;
};
struct IEnumFieldError : IUnknown {
  static constexpr GUID iid = "{CDC04F7C-8CFF-47F1-8F18-85F55709F199}"_guid;
  virtual HRESULT Next(IFieldError** error) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
};

// Checks names for a workspace, and corrects them.
struct IFieldChecker : IUnknown {
  static constexpr GUID iid = "{7370629B-3E8F-11D2-AAE0-00C04FA33C20}"_guid;
  virtual HRESULT putref_ValidateWorkspace(IWorkspace* workspace) = 0;  // null: general rules
  // `errors` is null when all names are good. `fixed` has the same fields in the same order, with
  // names that are valid and unique. Either pointer may be null.
  virtual HRESULT Validate(IFields* fields, IEnumFieldError** errors, IFields** fixed) = 0;
  // The corrected name, empty when `name` is good; `error` is 0 then.
  virtual HRESULT ValidateTableName(const wchar_t* name, BSTR* fixed, std::int32_t* error) = 0;
};
inline constexpr CLSID CLSID_FieldChecker = "{84CF806B-3E95-11D2-AAE0-00C04FA33C20}"_guid;

// Whether a text from outside is one condition over the fields: no second statement, no call that
// writes, no unknown column. The condition comes out in `parsed`, ready for a query filter.
HRESULT parseWhereClause(const wchar_t* clause, IFields* fields, BSTR* parsed);

}  // namespace qiro
