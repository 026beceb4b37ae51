/*
 * Names a workspace by a path, a connection or both, so that it can be compared, saved to a stream
 * and opened later without being open itself. The program id picks the factory that opens it and
 * tells its type and category; it also decides how the other fields are read, so it has to be set
 * before a connection string. For files the path may come from the connection's DATABASE, while
 * for servers the path is that of a connection file. Save and Load share one fixed order of
 * fields.
 */
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/com/stream.h"
#include "platform/com/valueobject.h"
#include "platform/geodatabase/connectiontext.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/text/documentplace.h"
#include "platform/text/objectstream.h"
#include "platform/text/streamversion.h"

namespace qiro {
namespace {

constexpr const wchar_t* kServerProgId = L"qiroDataSourcesGDB.PldWorkspaceFactory";

class WorkspaceName final : public ValueObject<WorkspaceName, IWorkspaceName2, IName, IPersistStream> {
 public:
  WorkspaceName() = default;
  WorkspaceName(std::wstring_view path, std::wstring_view progId) : path_(path), progId_(progId) {}

  // Connection, program id and place must all agree. A name with a connection never equals one
  // without, even if both lead to the same path.
  bool equals(const WorkspaceName& other) const {
    const bool sameConnection =
        connection_ == other.connection_ ||
        (connection_ && other.connection_ && isSameConnection(*connection_, *other.connection_));
    const std::wstring here = path(), there = other.path();
    // Paths that differ as written are compared by workspaceKey, so two spellings of one place are
    // equal. An empty path equals only another empty one.
    return sameConnection && equalNoCase(progId_, other.progId_) &&
           (here == there || (!here.empty() && !there.empty() && workspaceKey(here) == workspaceKey(there)));
  }

  HRESULT get_PathName(BSTR* path) override { return answerText(this->path(), path); }
  HRESULT put_PathName(const wchar_t* path) override {
    return answer([&] { path_ = path ? path : L""; });
  }
  HRESULT get_BrowseName(BSTR* name) override {
    if (!browseName_.empty()) return answerText(browseName_, name);
    // For files path() has already looked into the connection; the fallback serves a server
    // without a path.
    const std::wstring place = path().empty() ? database() : path();
    const std::size_t slash = place.find_last_of(L"/\\");
    // "C:\data\town.gdb" gives "town.gdb". Without a slash the whole text is taken.
    return answerText(std::wstring_view(place).substr(slash == std::wstring::npos ? 0 : slash + 1), name);
  }
  HRESULT put_BrowseName(const wchar_t* name) override {
    return answer([&] { browseName_ = name ? name : L""; });
  }
  HRESULT get_Type(qiroWorkspaceType* type) override {
    if (!type) return E_POINTER;
    *type = qiroFileSystemWorkspace;
    ComPtr<IWorkspaceFactory> factory;
    RETURN_IF_FAILED(get_WorkspaceFactory(factory.out()));
    return factory->get_WorkspaceType(type);
  }
  HRESULT get_Category(BSTR* category) override {
    ComPtr<IWorkspaceFactory> factory;
    RETURN_IF_FAILED(get_WorkspaceFactory(factory.out()));
    return factory->get_WorkspaceDescription(VARIANT_FALSE, category);
  }
  HRESULT get_WorkspaceFactoryProgID(BSTR* progId) override { return answerText(progId_, progId); }
  HRESULT put_WorkspaceFactoryProgID(const wchar_t* progId) override {
    return answer([&] { progId_ = progId ? progId : L""; });
  }
  HRESULT get_WorkspaceFactory(IWorkspaceFactory** factory) override {
    if (!factory) return E_POINTER;
    *factory = nullptr;
    CLSID classId;
    if (FAILED(CLSIDFromProgID(progId_.c_str(), &classId))) {
      return reportError(REGDB_E_CLASSNOTREG, L"Unknown kind of workspace '" + progId_ + L"'.");
    }
    const auto made = create<IWorkspaceFactory>(classId);
    return made ? made.copyTo(factory) : REGDB_E_CLASSNOTREG;
  }
  HRESULT get_ConnectionProperties(IPropertySet** properties) override {
    if (!properties) return E_POINTER;
    *properties = nullptr;
    return answer([&] { return connection().copyTo(properties); });
  }
  HRESULT putref_ConnectionProperties(IPropertySet* properties) override {
    // The caller's object itself is held, not a copy. Null takes the connection away, and
    // connection() then derives one from the path.
    connection_ = properties;
    return S_OK;
  }
  HRESULT get_ConnectionString(BSTR* text) override {
    return answer([&] {
      if (isOnServer()) return answerText(connectionText(*connection()), text);
      return answerText(path().empty() ? L"" : L"DATABASE=" + path(), text);
    });
  }
  HRESULT put_ConnectionString(const wchar_t* text) override {
    return answer([&] {
      const std::wstring value = text ? text : L"";
      if (isOnServer())
        connection_ = connectionOf(value), path_.clear();
      else if (String(value).StartsWithNoCase(L"DATABASE="))
        path_ = value.substr(9, value.find(L';') - 9);
    });
  }

  HRESULT put_NameString(const wchar_t* text) override {
    return answer([&] {
      const std::wstring value = text ? text : L"";
      path_ = String(value).StartsWithNoCase(L"file:") ? value.substr(5) : value;
    });
  }
  HRESULT get_NameString(BSTR* text) override {
    return answer([&] { return answerText(L"file:" + path(), text); });
  }
  HRESULT Open(IUnknown** object) override {
    if (!object) return E_POINTER;
    *object = nullptr;
    ComPtr<IWorkspaceFactory> factory;
    ComPtr<IWorkspace> workspace;
    RETURN_IF_FAILED(get_WorkspaceFactory(factory.out()));
    // The connection is used only if no path is known. For files a DATABASE in the connection
    // counts as a path, so they are opened by OpenFromFile.
    if (path().empty() && connection_)
      RETURN_IF_FAILED(factory->Open(connection_.get(), 0, workspace.out()));
    else
      RETURN_IF_FAILED(factory->OpenFromFile(path().c_str(), 0, workspace.out()));
    return workspace.copyTo(object);
  }

  HRESULT GetClassID(CLSID* classId) override { return answerValue(CLSID_WorkspaceName, classId); }
  HRESULT IsDirty() override { return S_FALSE; }
  HRESULT Save(IStream* stream, BOOL clearDirty) override {
    return answer([&] {
      const bool isForOthers = isOnServer() && TravellingFolder::isSaved();  // the connection says it all
      const StoredPath stored(isForOthers ? L"" : path().c_str());
      const bool isRelative = !stored.relative.IsEmpty();
      // Load reads in this very order; a field added or moved here must be added or moved there
      // too.
      check(WriteVersion(stream));
      check(WriteString(stream, stored.full));
      check(WriteString(stream, progId_.c_str()));
      check(WriteString(stream, browseName_.c_str()));
      check(SaveObject(storedConnection(isRelative).get(), stream, clearDirty));
      return WriteString(stream, stored.relative);
    });
  }
  HRESULT Load(IStream* stream) override {
    StoredPath stored;
    BString progId, browseName;
    RETURN_IF_FAILED(ReadVersion(stream));
    RETURN_IF_FAILED(ReadString(stream, stored.full));
    RETURN_IF_FAILED(ReadString(stream, progId));
    RETURN_IF_FAILED(ReadString(stream, browseName));
    RETURN_IF_FAILED(LoadObject(connection_, stream));
    RETURN_IF_FAILED(ReadString(stream, stored.relative));
    // The path is chosen last, as found() needs both the full and the relative form, and the
    // relative one ends the stream.
    return answer(
        [&] { path_ = stored.found().str(), progId_ = progId.view(), browseName_ = browseName.view(); });
  }
  HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }

 private:
  bool isOnServer() const { return equalNoCase(progId_, kServerProgId); }
  std::wstring database() const { return connection_ ? connectionPart(*connection_, L"DATABASE") : L""; }
  // Of files the connection says the path too.
  std::wstring path() const { return path_.empty() && !isOnServer() ? database() : path_; }

  // Never with a password in the clear, and with none at all for others. Of files it would only say their
  // path once more.
  ComPtr<IPropertySet> storedConnection(bool isRelative) {
    // connection() rather than connection_: Save leaves the path out in this case, so what a
    // connection file says must be read now.
    if (TravellingFolder::isSaved() && isOnServer()) return connectionForOthers(*connection());
    // A file workspace with a relative path stores no connection; with only a full path it does.
    const bool isNeeded = connection_ && (isOnServer() || !isRelative);
    return isNeeded ? sealedConnection(*connection_) : nullptr;
  }

  // What is made here is not kept in connection_, so a later change of the path still counts.
  // Failures are thrown, so callers need answer around it.
  ComPtr<IPropertySet> connection() {
    if (connection_) return connection_;
    ComPtr<IPropertySet> made;
    if (isOnServer() && !path_.empty()) {
      ComPtr<IWorkspaceFactory> factory;
      check(get_WorkspaceFactory(factory.out()));
      check(factory->ReadConnectionPropertiesFromFile(path_.c_str(), made.out()));
    } else {
      made = create<IPropertySet>(CLSID_PropertySet);
      check(made->SetProperty(L"DATABASE", Variant(std::wstring_view(path_))));
    }
    return made;
  }

  // May be empty although the place is known from the connection; path() takes both into account.
  std::wstring path_;
  std::wstring progId_;
  std::wstring browseName_;
  ComPtr<IPropertySet> connection_;
};
const ClassRegistration registration =
    registerClass<WorkspaceName>(CLSID_WorkspaceName, L"qiro.WorkspaceName");

}  // namespace

ComPtr<IName> makeWorkspaceName(std::wstring_view path, REFCLSID factory) {
  wchar_t* progId = nullptr;
  // The text is allocated by COM and belongs to the caller: it is copied into a string and then
  // freed with CoTaskMemFree. A class without a program id makes check throw.
  check(ProgIDFromCLSID(factory, &progId));
  const std::wstring name = progId;
  CoTaskMemFree(progId);
  return make<WorkspaceName>(path, name);
}

}  // namespace qiro
