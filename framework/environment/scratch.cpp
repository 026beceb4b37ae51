/*
 * Works out a folder from the scratch workspace, makes it on disk and hands its path, or that of a
 * geodatabase in it, back as a string value. The name is checked first, so asking for another
 * setting touches no disk.
 */
#include "framework/environment/scratch.h"

#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/wholeplace.h"
#include "platform/os/files.h"
#include "platform/os/folders.h"
#include "qiro/support/gpenvconstants.h"

namespace qiro {
namespace {

String scratchFolder(const String& setting) {
  const String scratchWorkspace = wholePlace(setting);  // stored ones may be relative
  const GPCatalogPath path(scratchWorkspace);
  if (scratchWorkspace.IsEmpty()) return String(privateTemporaryFolder().c_str()) + L"/scratch";
  if (path.GetDatabase().IsEmpty()) return scratchWorkspace;
  const String folder = GPCatalogPath(path.GetDatabase()).GetPath();
  // A workspace that is already such a geodatabase keeps its folder, so that "scratch" is not
  // nested again: "c:/t/scratch/scratch.gdb" gives "c:/t/scratch", while "c:/t/my.gdb" gives
  // "c:/t/scratch" as a folder beside it.
  const bool isOurs = path.GetDatabase().EndsWithNoCase(L"/scratch/scratch.gdb");
  return isOurs ? folder : folder + L"/scratch";
}

bool makeDatabase(const String& folder, const String& path) {
  // An existing geodatabase is used again with what it holds.
  if (FileExists(path.view())) return true;
  const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
  return factory && SUCCEEDED(factory->Create(folder, L"scratch", nullptr, 0, nullptr));
}

}  // namespace

ComPtr<IGPValue> scratchPlace(const wchar_t* name, const String& scratchWorkspace) {
  const bool database = String(name).CompareNoCase(GPEnvConstants::c_scratchGDB) == 0;
  if (!database && String(name).CompareNoCase(GPEnvConstants::c_scratchFolder) != 0) return nullptr;

  const String folder = scratchFolder(scratchWorkspace);
  const String place = database ? folder + L"/scratch.gdb" : folder;
  // The folder has to exist before the geodatabase is created in it.
  if (!CreateDirectories(folder.view()) || (database && !makeDatabase(folder, place))) return nullptr;
  const auto value = create<IGPString>(CLSID_GPString);
  if (value) value->put_Value(place);
  return query<IGPValue>(value);
}

}  // namespace qiro
