// The factory of geodatabases on servers: connections as properties, as texts and as files (.pld).
#include <filesystem>

#include "platform/geodatabase/connection.h"
#include "platform/geodatabase/connectiontext.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/keptworkspaces.h"
#include "platform/geodatabase/workspace/factorybase.h"
#include "platform/geodatabase/workspace/serverlogin.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/geodatabase/workspacefactories.h"
#include "platform/os/files.h"

namespace qiro {
namespace {

// A view of a literal, so data() ends in a null character, which Create relies on.
constexpr std::wstring_view kExtension = L".pld";
constexpr HRESULT E_EXISTS = HRESULT_FROM_WIN32(80);

// The name must be longer than the ending, so a file called just ".pld" does not count, nor does a
// folder with that ending.
bool isConnectionFile(std::wstring_view path) {
  return path.size() > kExtension.size() &&
         equalNoCase(path.substr(path.size() - kExtension.size()), kExtension) && FileExists(path) &&
         !isFolder(path);
}

// Three failures are told apart: no such file, a file that cannot be read, and one whose text is
// no connection. Nothing is logged in to here.
ComPtr<IPropertySet> readConnection(const std::wstring& path) {
  std::string bytes;
  if (!FileExists(path)) throw Failure{STG_E_FILENOTFOUND, L"There is no connection file '" + path + L"'."};
  if (!readFile(path, bytes)) throw Failure{lastErrorCode(), L"'" + path + L"' cannot be read."};
  auto connection = connectionOf(fromUtf8(bytes));
  if (!connection) throw Failure{STG_E_INVALIDHEADER, L"'" + path + L"' is no connection file."};
  return connection;
}

void writeConnection(const std::wstring& path, IPropertySet& connection) {
  if (!writeFileWhole(path, toUtf8(connectionText(connection, L'\n') + L"\n")))
    throw Failure{lastErrorCode(), L"The connection file '" + path + L"' cannot be written."};
}

// The password counts: nobody gets a workspace that another opened by knowing the rest alone.
std::wstring keyOf(const store::ServerLogin& login) {
  // Host db, port 5432, database gis, user anna and sslmode=require give
  // "server|db|5432|gis|anna|sslmode=require|" and the hash. The password goes in as its hash
  // alone. The settings count in their order, so the same ones in another order make another key.
  std::string key;
  for (const std::string& part : {login.host, login.port, login.database, login.user}) key += "|" + part;
  for (const auto& [name, value] : login.settings) key += "|" + name + "=" + value;
  return L"server" + fromUtf8(key) + L"|" + std::to_wstring(std::hash<std::string>()(login.password));
}

// What is wrong with a file is said with its name.
store::ServerLogin loginIn(const std::wstring& path, IPropertySet& connection) {
  try {
    return loginOf(connection);
  } catch (const Failure& failure) {
    // The code stays the same, so callers can still tell the failures apart.
    throw Failure{failure.code, L"'" + path + L"': " + failure.words};
  }
}

std::shared_ptr<store::WorkspaceStore> openStore(store::ServerLogin login, const std::wstring& path,
                                                 IPropertySet& connection) {
  // The login is a copy, so these three can be filled in without changing the caller's, whose key
  // may be in use. The path is empty for a connection that came as properties or text.
  login.path = path;
  login.factory = CLSID_PldWorkspaceFactory;
  login.connection = sealedConnection(connection);
  return store::openServerGeodatabase(login).store;
}

ComPtr<IWorkspace> openFile(const std::wstring& path) {
  // The file is read and its login made inside the function handed over, so neither happens unless
  // openWorkspace calls it. The key is the path, not the login as in openConnection.
  return openWorkspace(workspaceKey(path), [&] {
    const auto connection = readConnection(path);
    return openStore(loginIn(path, *connection), path, *connection);
  });
}

ComPtr<IWorkspace> openConnection(IPropertySet& connection) {
  // Made before openWorkspace, as the key is built from it: properties that loginOf refuses fail
  // here whatever is open already. The function handed over refers to login and connection, so it
  // must not outlive this call.
  const store::ServerLogin login = loginOf(connection);
  return openWorkspace(keyOf(login), [&] { return openStore(login, L"", connection); });
}

// Files are opened through openFile, property sets and texts through openConnection. Methods test
// their pointers first and do the work inside answer, which turns a thrown Failure into an
// HRESULT, as no exception may leave a COM method.
class ServerFactoryBase : public FactoryBase,
                          public IWorkspaceFactoryConnectionText,
                          public IWorkspaceFactoryOpenText,
                          public IWorkspaceFactoryCache,
                          public IConnectionFileWriter {
 public:
  using Interfaces = InterfaceList<IWorkspaceFactory, IClassID, IWorkspaceFactoryConnectionText,
                                   IWorkspaceFactoryOpenText, IWorkspaceFactoryCache, IConnectionFileWriter>;
  ServerFactoryBase()
      : FactoryBase(CLSID_PldWorkspaceFactory, L"qiroDataSourcesGDB.PldWorkspaceFactory",
                    L"Server Geodatabase") {}

  HRESULT get_WorkspaceType(qiroWorkspaceType* type) override {
    return answerValue(qiroRemoteDatabaseWorkspace, type);
  }
  // Looks at the name and the file's presence, not at its content: a file with the right ending
  // and wrong text answers true, and fails when it is opened.
  HRESULT IsWorkspace(const wchar_t* path, VARIANT_BOOL* is) override {
    if (!path) return E_POINTER;
    return answer([&] { return answerBool(isConnectionFile(path), is); });
  }

  HRESULT OpenFromFile(const wchar_t* path, std::int32_t, IWorkspace** workspace) override {
    if (!path || !workspace) return E_POINTER;
    *workspace = nullptr;
    return answer([&] {
      const auto known = KeptWorkspaces::find(path, classId_);  // a run asks many times
      // Only a path that is not among the kept workspaces goes on to openFile.
      return (known ? known : openFile(path)).copyTo(workspace);
    });
  }
  HRESULT Open(IPropertySet* connection, std::int32_t, IWorkspace** workspace) override {
    if (!connection || !workspace) return E_POINTER;
    *workspace = nullptr;
    return answer([&] { return openConnection(*connection).copyTo(workspace); });
  }
  HRESULT OpenFromString(const wchar_t* text, std::int32_t, IWorkspace** workspace) override {
    if (!text || !workspace) return E_POINTER;
    *workspace = nullptr;
    return answer([&] {
      const auto connection = connectionOf(text);
      if (!connection) throw Failure{E_INVALIDARG, L"The text describes no connection."};
      // The same way as Open, so a text and a property set that give equal logins also give equal
      // keys.
      return openConnection(*connection).copyTo(workspace);
    });
  }
  HRESULT RemoveWorkspace(IWorkspace* workspace) override {
    if (!workspace) return E_POINTER;
    return answer([&] { forgetWorkspace(*workspace); });
  }

  HRESULT ReadConnectionPropertiesFromFile(const wchar_t* path, IPropertySet** connection) override {
    if (!path || !connection) return E_POINTER;
    *connection = nullptr;
    // The properties come as the file has them. loginOf is not asked, so a setting it would refuse
    // shows only when the connection is opened.
    return answer([&] { return readConnection(path).copyTo(connection); });
  }
  HRESULT ToString(IPropertySet* connection, BSTR* text) override {
    if (!connection || !text) return E_POINTER;
    *text = nullptr;
    return answer([&] { return answerText(connectionText(*connection), text); });
  }
  HRESULT FromString(const wchar_t* text, IPropertySet** connection) override {
    if (!text || !connection) return E_POINTER;
    *connection = nullptr;
    return answer([&] { return connectionOf(text).copyTo(connection); });
  }

  HRESULT Write(IPropertySet* connection, const wchar_t* path, VARIANT_BOOL overwrite,
                std::int32_t) override {
    if (!connection || !path) return E_POINTER;
    return answer([&] {
      if (!overwrite && FileExists(path))
        throw Failure{E_EXISTS, L"'" + std::wstring(path) + L"' exists already."};
      // The file is written before the workspace is forgotten. The other way round, an open in
      // between could keep a workspace made from the old text.
      writeConnection(path, *connection);
      forgetWorkspace(path);  // the next open goes where the file leads now
    });
  }
  // A connection file: the database itself is there already.
  HRESULT Create(const wchar_t* parentFolder, const wchar_t* name, IPropertySet* connection, std::int32_t,
                 IWorkspaceName** workspace) override {
    if (!name || !*name || !connection) return E_INVALIDARG;
    return answer([&] {
      // Folder "C:/data" and name "city" give "C:/data/city.pld"; "city.PLD" keeps its ending.
      // Without a folder the name is the whole path.
      std::wstring path = (parentFolder && *parentFolder ? parentFolder + std::wstring(L"/") : L"") + name;
      if (!String(path).EndsWithNoCase(kExtension.data())) path += kExtension;
      const auto complete = sealedConnection(*connection);
      // A missing version is written out as the default one. loginOf takes either, so this does
      // not change what is opened.
      if (connectionPart(*complete, L"VERSION").empty())
        check(complete->SetProperty(L"VERSION", Variant(kDefaultVersion)));
      // Without overwriting: a file of that name makes Write answer E_EXISTS, and check throws it
      // on to the enclosing answer.
      check(Write(complete.get(), path.c_str(), VARIANT_FALSE, 0));
      if (workspace) check(query<IWorkspaceName>(makeWorkspaceName(path, classId_)).copyTo(workspace));
    });
  }
  HRESULT Copy(IWorkspaceName* workspace, const wchar_t* folder, IWorkspaceName** copy,
               VARIANT_BOOL* copied) override {
    if (!workspace || !folder) return E_POINTER;
    if (copied) *copied = VARIANT_FALSE;
    return answer([&] {
      // Refuses a target that exists, so copying a file into its own folder fails too.
      const auto [source, target] = wayOf(*workspace, folder);
      if (!CopyFileW(source, target, true))
        throw Failure{lastErrorCode(), L"'" + target + L"' cannot be written."};
      // Set before the name is made: if that fails, the caller still learns that the file is
      // there.
      if (copied) *copied = VARIANT_TRUE;
      if (copy) check(query<IWorkspaceName>(makeWorkspaceName(target, classId_)).copyTo(copy));
    });
  }
  HRESULT Move(IWorkspaceName* workspace, const wchar_t* folder, VARIANT_BOOL* moved) override {
    if (!workspace || !folder) return E_POINTER;
    if (moved) *moved = VARIANT_FALSE;
    return answer([&] {
      const auto [source, target] = wayOf(*workspace, folder);
      // Asked before the file is touched, as an open workspace is known by the path of its file.
      if (isWorkspaceOpen(source)) throw Failure{E_ACCESSDENIED, L"'" + source + L"' is in use."};
      if (!MoveFileW(source, target)) throw Failure{lastErrorCode(), L"'" + target + L"' cannot be written."};
      if (moved) *moved = VARIANT_TRUE;
    });
  }

 private:
  struct Way {
    std::wstring from, to;
  };
  static Way wayOf(IWorkspaceName& workspace, const wchar_t* folder) {
    BString path;
    check(workspace.get_PathName(path.out()));
    const std::wstring source(path.view());
    if (!isConnectionFile(source))
      throw Failure{STG_E_FILENOTFOUND, L"There is no connection file '" + source + L"'."};
    // Source "C:\data\city.pld" and folder "D:/keep" give "D:/keep/city.pld". Without any slash
    // find_last_of gives npos, which plus 1 is 0, so the whole source is the name.
    const std::wstring target = folder + std::wstring(L"/") + source.substr(source.find_last_of(L"/\\") + 1);
    if (FileExists(target)) throw Failure{E_EXISTS, L"'" + target + L"' exists already."};
    return {source, target};
  }
};

class ServerFactory final : public Object<ServerFactoryBase> {};
// Runs while static objects are set up, so the class is registered without anybody calling this
// file. Class id and name must stay the same as those ServerFactoryBase gives to FactoryBase.
const ClassRegistration registration = registerClass<ServerFactory>(
    CLSID_PldWorkspaceFactory, L"qiroDataSourcesGDB.PldWorkspaceFactory", {CATID_FileWorkspaceFactories});

}  // namespace
}  // namespace qiro
