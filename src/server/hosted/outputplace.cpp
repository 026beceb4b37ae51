#include "src/server/hosted/outputplace.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/madetables.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

struct Parts {
  BString database, owner, table;
  Parts(IWorkspace* workspace, const wchar_t* name) {
    const auto syntax = query<ISQLSyntax>(workspace);
    if (syntax) check(syntax->ParseTableName(name, database.out(), owner.out(), table.out()));
  }
};

}  // namespace

OutputPlace::OutputPlace(const wchar_t* catalogPath) {
  const GPCatalogPath path{String(catalogPath)};
  const String file = path.GetDatabase();
  if (!file.EndsWithNoCase(L".pld") || file.GetLength() <= 4 || path.GetInnerPath().IsEmpty()) return;
  connectionFile_ = file;
  place_ = Place::at(path, L"", DataKind::table);
}

ComPtr<IWorkspace> OutputPlace::openWorkspace() const {
  const auto factory = create<IWorkspaceFactory>(CLSID_PldWorkspaceFactory);
  ComPtr<IWorkspace> workspace;
  if (!factory) throw E_FAIL;
  check(factory->OpenFromFile(connectionFile_, 0, workspace.out()));
  return workspace;
}

ComPtr<ITable> OutputPlace::openTable() const {
  auto table = query<ITable>(place_.open());
  if (!table) throw Failure{E_FAIL, L"'" + place_.path().str() + L"' is no table."};
  return table;
}

bool OutputPlace::isOfRequest() const { return MadeTables::has(*openTable()); }
void OutputPlace::leaveToService() const { MadeTables::forget(*openTable()); }

Match OutputPlace::isCalled(const std::wstring& name) const {
  if (name.empty()) return Match::maybe;
  BString own;
  const auto workspace = openWorkspace();
  check(query<IDataset>(openTable())->get_Name(own.out()));
  const Place other = Place::of(workspace.get()).called(String(name));
  if (other == place_) return Match::yes;
  const Parts its(workspace.get(), name.c_str()), mine(workspace.get(), own);
  return its.owner.IsEmpty() && its.table == mine.table ? Match::maybe : Match::no;
}

}  // namespace qiro
