/*
 * Writes connection files anew without their secret properties, and remembers which were written,
 * so that a second request gets the same copy. connectionIn reads the properties from the file or,
 * if that is gone, from a workspace, withoutSecrets strips a clone of them, and write makes the
 * new file. ConnectionFiles keeps the copies by canonical path, and the logins that people were
 * already warned of. endOfConnectionFile splits a catalog path into the file and what lies behind
 * it, and the methods that copy rest on that split.
 */
#include "src/consolidation/connectionfiles.h"

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/connection.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/text/addresssecrets.h"
#include "platform/text/bstring.h"
#include "platform/text/documentplace.h"
#include "platform/text/filesystempath.h"
#include "platform/text/property.h"
#include "platform/text/variantvalue.h"
#include "src/consolidation/packagefolders.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {
namespace {

void warnOfLogin(const String& connection) {
  warn(L"'" + connection +
       L"' goes along without its password: whoever opens the package has to log in to its server.");
}

// Also those that nobody here asks for: other programs write such files, too.
ComPtr<IPropertySet> withoutSecrets(IPropertySet& connection, bool& hadSome) {
  // Changes are made to a clone while the loop goes over the original, so removing a property does
  // not disturb the loop, and the caller's connection stays whole.
  const auto own = cloneOf(ComPtr<IPropertySet>(&connection));
  for (const auto& [name, value] : propertiesOf(connection)) {
    if (isSecretName(name.view()))
      own->RemoveProperty(name.c_str()),
          hadSome |= (value.vt & VT_ARRAY) || !value.text().IsEmpty();  // sealed ones are bytes
    else if (value.vt == VT_BSTR)
      check(own->SetProperty(name.c_str(), Variant(TravellingFolder::cleaned(value.text().str().c_str()))));
  }
  return own;
}

ComPtr<IPropertySet> connectionIn(const String& file, IWorkspace* workspace) {
  ComPtr<IPropertySet> connection;
  const auto factory = create<IWorkspaceFactory>(CLSID_PldWorkspaceFactory);
  if (!factory) throw E_FAIL;
  // The file has precedence, and the workspace stands in only when it is missing. With neither,
  // reading is still tried, so that the failure comes from there.
  if (FileExists(file.view()) || !workspace)
    check(factory->ReadConnectionPropertiesFromFile(file, connection.out()));
  else
    check(workspace->get_ConnectionProperties(connection.out()));
  if (!connection) throw Failure{E_FAIL, L"'" + file.str() + L"' names no connection."};
  bool needsLogin = false;
  const auto own = withoutSecrets(*connection, needsLogin);
  if (needsLogin) warnOfLogin(file);
  return own;
}

void write(IPropertySet& connection, const String& file) {
  const auto writer = create<IConnectionFileWriter>(CLSID_PldWorkspaceFactory);
  if (!writer) throw E_FAIL;
  check(writer->Write(&connection, file, VARIANT_FALSE, 0));
}

}  // namespace

// No workspace is given, so a missing file can't be made up for here.
void copyConnectionFile(const String& from, const String& to) { write(*connectionIn(from, nullptr), to); }

std::size_t endOfConnectionFile(const String& path) {
  // The whole path is searched for ".pld" before ".vqc" gets its turn.
  for (const std::wstring_view ending : {L".pld", L".vqc"})
    for (int at = path.FindNoCase(ending); at >= 0; at = path.FindNoCase(ending, at + 1)) {
      const int end = at + static_cast<int>(ending.size());
      // The ending must close a part of the path. "/c/a.pld/T" has it at 4 and gives 8, where the
      // slash is, while "a.pldx" is passed over and the search goes on behind it.
      if (end == path.GetLength() || path.GetAt(end) == L'/' || path.GetAt(end) == L'\\')
        return static_cast<std::size_t>(end);
    }
  return 0;
}

bool hasConnectionFile(const String& path) {
  const auto end = static_cast<int>(endOfConnectionFile(path));
  return end > 0 && FileExists(path.Left(end).view());
}

void ConnectionFiles::tellOfLogin(IWorkspace& workspace) {
  ComPtr<IPropertySet> connection;
  BString path, login;
  bool needsLogin = false;
  // Without a readable connection there is nothing to warn of, and that is no failure.
  if (FAILED(workspace.get_ConnectionProperties(connection.out())) || !connection) return;
  const auto shown = withoutSecrets(*connection, needsLogin);
  if (!needsLogin) return;
  check(workspace.get_PathName(path.out()));
  check(
      create<IWorkspaceFactoryConnectionText>(CLSID_PldWorkspaceFactory)->ToString(shown.get(), login.out()));
  // The key is the text of the stripped connection, so two connections that differ only in their
  // password cause one warning. Its text also serves as the name when the workspace has no path.
  if (told_.emplace(login.view()).second) warnOfLogin(path.IsEmpty() ? login.c_str() : path.c_str());
}

String ConnectionFiles::copyOf(const String& path, const String& releaseFolder, IWorkspace* workspace) {
  const String file = path.Left(static_cast<int>(endOfConnectionFile(path)));
  // The entry is made before the copy. A later call for the same file gets the first copy, even if
  // it names another release folder.
  const auto [copy, isNew] = copies_.try_emplace(canonicalPath(file.view()));
  if (!isNew) return copy->second;
  try {
    const auto connection = connectionIn(file, workspace);
    const String target = freeFile(releaseFolder, FileSystemPath(file).GetFile());
    write(*connection, target);
    return copy->second = target;
  } catch (...) {
    // An entry left here would be empty, and the next call would return it as if it were a copy.
    copies_.erase(copy);
    throw;
  }
}

String ConnectionFiles::pathInPackage(const String& path, const String& releaseFolder,
                                      IWorkspace* workspace) {
  // For "/c/a.pld/T" with its copy at "/r/a.pld" this gives "/r/a.pld/T".
  return copyOf(path, releaseFolder, workspace) + path.Mid(static_cast<int>(endOfConnectionFile(path)));
}

}  // namespace qiro::consolidation
