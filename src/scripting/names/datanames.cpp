/*
 * Checks, qualifies, splits and makes unique the names of tables and fields, as the workspace they
 * belong to sees them. Each call first turns the given path into a workspace, with an empty path
 * meaning the current one. Checking and splitting fall back on a substitute workspace, while
 * qualifying needs a real one. What is wrong with a name is left as text in problem_, often beside
 * a result of S_OK, so callers must look at both.
 */
#include "qiro/scripting/datanames.h"

#include "platform/com/createinstance.h"
#include "platform/geodatabase/connection.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "qiro/support/library.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/toolbase/outputnames.h"

namespace qiro {
namespace {

enum Text : unsigned {
  kDuplicate = 1700,
  kCharacters = 1701,
  kInvalid = 1702,
  kLength = 1703,
  kReserved = 1704
};

// The text comes from the module's resources and serves as a format with one place, for the name.
String refusal(Text id, const String& name) {
  const String text(id, resourceModule());
  return String::formatted(text, name);
}

// Chooses the text by the kind of error. A null error, or a kind without a text of its own, ends
// in the general text for invalid names.
String refusal(IFieldError* error, const String& name) {
  qiroFieldNameErrorType kind = qiroNoFieldError;
  if (error) error->get_FieldError(&kind);
  switch (kind) {
    case qiroSQLReservedWord:
      return refusal(kReserved, name);
    case qiroDuplicatedFieldName:
      return refusal(kDuplicate, name);
    case qiroInvalidCharacter:
      return refusal(kCharacters, name);
    case qiroInvalidFieldNameLength:
      return refusal(kLength, name);
    default:
      return refusal(kInvalid, name);
  }
}

HRESULT checkerFor(const ComPtr<IWorkspace>& workspace, ComPtr<IFieldChecker>& checker) {
  checker = create<IFieldChecker>(CLSID_FieldChecker);
  return checker ? checker->putref_ValidateWorkspace(workspace.get()) : E_FAIL;
}

// The checker takes a whole set of fields, so the name is wrapped in a set of one. The type is
// only there to complete the field, as the name is what gets checked.
ComPtr<IFields> fieldNamed(const String& name) {
  const auto field = create<IFieldEdit>(CLSID_Field);
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  field->put_Name(name), field->put_Type(qiroFieldTypeInteger);
  fields->AddField(query<IField>(field).get());
  return query<IFields>(fields);
}

// Reads back the one field that fieldNamed put in. A null set or a missing field gives an empty
// name.
String firstName(IFields* fields) {
  ComPtr<IField> field;
  BString name;
  if (fields && SUCCEEDED(fields->get_Field(0, field.out()))) field->get_Name(name.out());
  return name.c_str();
}

// As whom the workspace is connected; empty where there are no databases and users.
struct Owner {
  BString database, user;

  // Asks the workspace itself first. One that doesn't offer the user interface is asked for its
  // connection properties instead, through its full name; if any link of that chain is missing,
  // both parts stay empty.
  explicit Owner(IWorkspace* workspace) {
    if (const auto info = query<IDatabaseUserInfo>(workspace)) {
      info->get_ConnectedDatabase(database.out()), info->get_ConnectedUser(user.out());
      return;
    }
    ComPtr<IName> name;
    ComPtr<IPropertySet> connection;
    if (const auto dataset = query<IDataset>(workspace)) dataset->get_FullName(name.out());
    if (const auto own = query<IWorkspaceName>(name)) own->get_ConnectionProperties(connection.out());
    database = propertyOf(connection.get(), L"DATABASE"), user = propertyOf(connection.get(), L"USER");
  }
  static BString propertyOf(IPropertySet* properties, const wchar_t* name) {
    Variant value;
    return properties && SUCCEEDED(properties->GetProperty(name, value.out())) ? BString(value.text())
                                                                               : BString();
  }
};

}  // namespace

// Tries three ways in turn. The object opened from the path may be a workspace, or it may be a
// dataset, whose workspace is then taken. If neither gives one, the path is opened as a folder of
// shapefiles. The result is null when all three fail.
ComPtr<IWorkspace> workspaceAt(const String& path, IGPUtilities* utilities) {
  ComPtr<IName> name;
  ComPtr<IUnknown> object;
  if (utilities && !path.IsEmpty()) utilities->GetNameForPath(path, name.out());
  if (name) name->Open(object.out());
  auto found = query<IWorkspace>(object);
  if (const auto dataset = query<IDataset>(object); dataset && !found) dataset->get_Workspace(found.out());
  const auto folders = found ? nullptr : create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory);
  if (folders && !path.IsEmpty()) folders->OpenFromFile(path, 0, found.out());
  return found;
}

ComPtr<IWorkspace> DataNames::find(const String& path) const {
  return workspaceAt(path.IsEmpty() ? GPFunctionBase::GetCurrentWorkspace(environments_.get()) : path,
                     utilities_.get());
}
// The substitute lets names be checked or split even when the path leads nowhere.
ComPtr<IWorkspace> DataNames::findOrSubstitute(const String& path) const {
  const auto found = find(path);
  return found ? found : create<IWorkspace>(CLSID_SubstituteWorkspace);
}

// Puts the corrected name in valid and the complaint in problem_. A name with faults still returns
// S_OK; only a checker that can't be set up gives a failure.
HRESULT DataNames::validateField(const String& name, const String& workspace, String& valid) {
  ComPtr<IFieldChecker> checker;
  ComPtr<IEnumFieldError> errors;
  ComPtr<IFieldError> error;
  ComPtr<IFields> fixed;
  RETURN_IF_FAILED(checkerFor(findOrSubstitute(workspace), checker));
  checker->Validate(fieldNamed(name).get(), errors.out(), fixed.out());
  valid = firstName(fixed.get());
  if (errors) {
    // Only the first error is reported, even if the checker found several.
    errors->Reset(), errors->Next(error.out());
    problem_ = refusal(error.get(), name);
  } else if (fixed && valid.CompareNoCase(name) != 0) {
    problem_ = refusal(kInvalid, name);
  } else if (!valid.IsEmpty() && valid.GetAt(0) >= L'0' && valid.GetAt(0) <= L'9') {
    valid = L"a" + valid;
    problem_ = refusal(kInvalid, name);
  }
  return S_OK;
}

HRESULT DataNames::validateTable(const String& name, const String& workspace, String& valid) {
  ComPtr<IFieldChecker> checker;
  BString fixed;
  std::int32_t error = 0;
  RETURN_IF_FAILED(checkerFor(findOrSubstitute(workspace), checker));
  // On a failed check valid is left as the caller gave it, and only problem_ tells of the failure.
  if (FAILED(checker->ValidateTableName(name, fixed.out(), &error)))
    problem_ = String::formatted(L"Table name %s is invalid", name);
  else
    valid = fixed.IsEmpty() ? name : String(fixed.c_str());  // a good name comes back empty
  return S_OK;
}

// There are three outcomes short of a qualified name. Without a workspace the name comes back as
// given, with S_FALSE and a problem. Without SQL syntax it comes back as given with S_OK, as there
// is nothing to qualify. If the syntax refuses it, the result is empty with S_FALSE.
HRESULT DataNames::qualifyField(const String& name, const String& workspace, String& qualified) {
  const auto found = find(workspace);
  const auto syntax = query<ISQLSyntax>(found);
  qualified = name;
  if (!found) return problem_ = L"Workspace is invalid", S_FALSE;
  if (!syntax) return S_OK;
  const Owner owner(found.get());
  BString database, user, table, column, qualifiedTable, full;
  // The steps depend on each other: the column name yields the table, the table is qualified, and
  // the column is then qualified with that. The first failure skips the rest.
  if (FAILED(syntax->ParseColumnName(name, database.out(), user.out(), table.out(), column.out())) ||
      FAILED(syntax->QualifyTableName(owner.database, owner.user, table, qualifiedTable.out())) ||
      FAILED(syntax->QualifyColumnName(qualifiedTable, column, full.out())))
    return qualified = L"", S_FALSE;
  return qualified = full.c_str(), S_OK;
}

HRESULT DataNames::qualifyTable(const String& name, const String& workspace, String& qualified) {
  const auto found = find(workspace);
  const auto syntax = query<ISQLSyntax>(found);
  qualified = name;
  if (!found) return problem_ = L"Workspace is invalid", S_FALSE;
  if (!syntax) return S_OK;
  const Owner owner(found.get());
  BString full;
  if (FAILED(syntax->QualifyTableName(owner.database, owner.user, name, full.out())))
    return qualified = L"", S_FALSE;
  return qualified = full.c_str(), S_OK;
}

// The result always has four places when there is SQL syntax, so a part that is missing leaves its
// place empty between the commas. Without syntax the name is returned whole.
HRESULT DataNames::parseField(const String& name, const String& workspace, String& parts) {
  const auto syntax = query<ISQLSyntax>(findOrSubstitute(workspace));
  BString database, owner, table, column;
  parts = name;
  if (!syntax) return S_OK;
  RETURN_IF_FAILED(syntax->ParseColumnName(name, database.out(), owner.out(), table.out(), column.out()));
  return parts = String::formatted(L"%s, %s, %s, %s", database, owner, table, column), S_OK;
}

// Works as parseField does, but with three places, as there is no column.
HRESULT DataNames::parseTable(const String& name, const String& workspace, String& parts) {
  const auto syntax = query<ISQLSyntax>(findOrSubstitute(workspace));
  BString database, owner, table;
  parts = name;
  if (!syntax) return S_OK;
  RETURN_IF_FAILED(syntax->ParseTableName(name, database.out(), owner.out(), table.out()));
  return parts = String::formatted(L"%s, %s, %s", database, owner, table), S_OK;
}

HRESULT DataNames::makeUnique(const String& name, const String& workspace, String& path) {
  return CreateUniqueNameBase(utilities_.get(), environments_.get(), name, workspace, path);
}

}  // namespace qiro
