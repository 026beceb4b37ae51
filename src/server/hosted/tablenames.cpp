/*
 * Finds a name for a new table that is valid in the workspace and not yet taken there.
 * GetUniqueTableName lets freeTableName do the work: the wanted name is made valid, shortened,
 * qualified, and then tried with growing numbers until a place is free. The order matters, because
 * the cuts must leave room for the number and must not touch what qualifying adds.
 */
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/connection.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/os/clock.h"
#include "platform/text/bstring.h"
#include "qiro/server/serviceaddresses.h"

namespace qiro::HostedGPUtil {
namespace {

constexpr int kMostLetters = 50;
constexpr int kMostBytes = 62;  // of a name on a server, with a number behind it

// False also for workspaces that tell nothing of a connection.
bool isOnPostgres(IWorkspace* workspace) {
  std::int32_t kind = 0;
  const auto connection = query<IDatabaseConnectionInfo>(workspace);
  return connection && SUCCEEDED(connection->get_DbmsKind(&kind)) &&
         kind == static_cast<std::int32_t>(DbmsKind::postgresql);
}

// Leaves room for "_99".
String cutToBytes(String name) {
  while (true) {
    // Names of up to 59 bytes pass. Fifty letters of two bytes each are 41 too many: five letters
    // go, then four, three, and two at a time, down to 28 letters with 56 bytes.
    const int excess = name.GetByteLength() + 3 - kMostBytes;
    const int cut = excess > 50 ? 6 : excess > 40 ? 5 : excess > 30 ? 4 : excess > 20 ? 3 : 2;
    // The second test keeps a short name from being cut to nothing.
    if (excess <= 0 || name.GetLength() <= cut) return name;
    name = name.Left(name.GetLength() - cut);
  }
}

String validName(IWorkspace* workspace, IFieldChecker& rules, String name) {
  BString fixed;
  std::int32_t error = 0;
  rules.putref_ValidateWorkspace(workspace);
  rules.ValidateTableName(name, fixed.out(), &error);
  // What the checker offers is taken whatever its result says; only without an offer are the usual
  // troublesome signs replaced.
  if (!fixed.IsEmpty()) return fixed.c_str();
  for (const wchar_t sign : {L'[', L']', L' ', L'-', L'.'}) name.Replace(sign, L'_');
  return name;
}

String fullName(IWorkspace* workspace, const String& name) {
  BString full;
  const auto syntax = query<ISQLSyntax>(workspace);
  if (syntax) syntax->QualifyTableName(L"", L"", name, full.out());
  return full.IsEmpty() ? name : String(full.view());
}

String freeTableName(IWorkspace* workspace, const wchar_t* baseName) {
  const KeptError kept;
  const auto rules = create<IFieldChecker>(CLSID_FieldChecker);
  if (!rules) throw E_FAIL;
  String name(baseName);
  if (name.IsEmpty())
    name = L"tmp" + String(std::to_wstring(static_cast<std::uint32_t>(coarseMilliseconds())));
  name = validName(workspace, *rules, name).Left(kMostLetters);
  if (isOnPostgres(workspace)) name = cutToBytes(name);
  name = fullName(workspace, name);

  const Place place = Place::of(workspace);
  String candidate = name;
  // The number is put behind the first name each time, giving "roads", "roads_1", "roads_2".
  // Without a place nothing can be tried, and the name is returned as it is.
  for (int i = 1; place && !place.called(candidate).takeIfFree(); ++i)
    candidate = String::formatted(L"%s_%d", name, i);
  return candidate;
}

}  // namespace

HRESULT GetUniqueTableName(IWorkspace* workspace, const wchar_t* baseName, BSTR* tableName) {
  if (!tableName) return E_POINTER;
  return answer([&] { return answerText(freeTableName(workspace, baseName).view(), tableName); });
}

}  // namespace qiro::HostedGPUtil
