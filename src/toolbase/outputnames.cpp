/*
 * Finds output paths that are not yet taken and takes them in the same step. The two creating
 * functions settle the workspace and the extension, then leave the counting to TakeFirstFreeName,
 * which puts 0, 1, 2 and so on between what stands before and after the number. FreeNames does the
 * same for callers that bring their own candidates. Both try a few names one by one, then read
 * once which are taken and use that only to skip: a name counts as free only when the place itself
 * lets it be taken.
 */
#include "qiro/toolbase/outputnames.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/messages.h"
#include "platform/gp/utilities.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/toolbase/proposednames.h"

namespace qiro {
namespace {

enum Code : std::int32_t { kNotThere = 110, kNoWorkspace = 575 };

// Returns E_FAIL even where no service could be made, so callers can return its result directly.
HRESULT refuse(std::int32_t code, const String& insert) {
  const auto service = create<IGPErrorService>(CLSID_GPUtilities);
  if (service) service->ReportWithInsert(qiroGPMessageTypeError, code, insert);
  return E_FAIL;
}

constexpr int kFew = 2;  // so many names are tried before it is read which are taken

ComPtr<IName> nameAt(IGPUtilities* utilities, const String& path) {
  ComPtr<IName> name;
  utilities->GetNameForPath(path, name.out());
  return name;
}

Place placeOf(IGPUtilities& utilities, const wchar_t* path) {
  return Place::at(path, told(&utilities, &IGPUtilities::get_CurrentWorkspace));
}

// "gpkg_a" cannot be, nor can "gpkg_a0".
HRESULT refuseFlaw(IGPUtilities& utilities, const String& path) {
  // S_OK means that the name is merely taken, so trying other numbers makes sense.
  const String flaw = placeOf(utilities, path).flawOfName();
  return flaw.IsEmpty() ? S_OK : reportError(E_FAIL, flaw.view());
}

// The workspace must be there; its name comes out for who wants to open it.
HRESULT findWorkspace(IGPUtilities* utilities, IGPEnvironmentManager* environments, String& path,
                      ComPtr<IName>& name) {
  // The path goes in and out: an empty one is filled with the current workspace, and callers
  // append the file name to it afterwards.
  if (path.IsEmpty() && environments) path = GPFunctionBase::GetCurrentWorkspace(environments);
  if (path.IsEmpty()) return refuse(kNoWorkspace, L"");
  name = nameAt(utilities, path);
  return name ? S_OK : refuse(kNotThere, path);
}

// A folder is told by what it is not, so it has to be opened; a name that fails to open is no
// folder.
bool isFolder(IName* workspace) {
  ComPtr<IUnknown> opened;
  return SUCCEEDED(workspace->Open(opened.out())) && !query<IWorkspace>(opened) && !query<IDataset>(opened);
}

// There a dot stands behind the schema, and not before an ending.
bool isOnServer(IName* workspace) {
  qiroWorkspaceType type = qiroFileSystemWorkspace;
  const auto name = query<IWorkspaceName>(workspace);
  return name && SUCCEEDED(name->get_Type(&type)) && type == qiroRemoteDatabaseWorkspace;
}

// Asks a new value of the type whether it is a feature class, which spares a list of type names.
// An unknown type answers false.
bool makesFeatures(const String& dataType) {
  const auto type = dataTypeByName(dataType);
  ComPtr<IGPValue> value;
  return type && SUCCEEDED(type->CreateValue(nullptr, value.out())) && query<IDEFeatureClass>(value);
}

// Takes the extension off a part of the name; the first that has one gives it.
void takeExtension(String& part, String& extension) {
  if (part.IsEmpty() || !extension.IsEmpty()) return;
  // The "0" gives the path a file name to stand before the dot: ".shp" is read as "0.shp", gives
  // ".shp" and leaves the part empty.
  extension = FileSystemPath(L"0" + part).GetExtension(true);  // the whole suffix may be one
  part = part.Left(part.GetLength() - extension.GetLength());
}

}  // namespace

// Only asks, so the answer can be out of date when the name is used; TakeFreeName asks and takes
// in one call.
bool IsNameFree(IGPUtilities* utilities, const wchar_t* path) {
  return utilities && placeOf(*utilities, path).isFree();
}

bool TakeFreeName(IGPUtilities* utilities, const wchar_t* path) {
  return utilities && placeOf(*utilities, path).takeIfFree();
}

HRESULT TakeFirstFreeName(IGPUtilities* utilities, const String& before, const String& after, String& path) {
  if (!utilities) return E_POINTER;
  constexpr std::size_t kNumbers = 999999;
  String candidate;
  std::vector<bool> taken;  // as far as is known
  for (std::size_t number = 0; number < kNumbers; ++number) {
    // The candidate is still the one with number 1, which lies in the same place as those to come.
    // If 0 to 4 are taken, 2 to 4 are now skipped and 5 is tried next.
    if (number == kFew)
      taken = TakenNames(placeOf(*utilities, candidate)).numbers(FileSystemPath(before).GetFile(), after);
    if (number < taken.size() && taken[number]) continue;
    candidate = before + std::to_wstring(number).c_str() + after;
    bool isFree = false;
    // A failure ends the search; it does not count as a taken name.
    RETURN_IF_FAILED(answer([&] { isFree = TakeFreeName(utilities, candidate); }));
    if (isFree) return path = candidate, S_OK;
    // The candidates differ only in their number, so a flaw in the first would be in all of them,
    // and the loop would run to its end for nothing.
    if (number == 0) RETURN_IF_FAILED(refuseFlaw(*utilities, candidate));
  }
  return E_FAIL;
}

bool FreeNames::takeIfFree(const wchar_t* path) {
  if (isKnownToBeTaken(path) || !TakeFreeName(utilities_, path)) return false;
  // Noted only once the name has really been taken.
  ProposedNames::note(placeOf(*utilities_, path));
  return true;
}

// False means not known to be taken, which is not the same as free. The set is read once, at the
// third path, and later ones are looked up by file name alone, so one object should serve one
// container.
bool FreeNames::isKnownToBeTaken(const wchar_t* path) {
  if (!utilities_ || ++tried_ <= kFew) return false;
  if (!taken_) taken_.emplace(placeOf(*utilities_, path));
  return taken_->has(FileSystemPath(path).GetFile());
}

HRESULT CreateScratchNameBase(IGPUtilities* utilities, IGPEnvironmentManager* environments, String prefix,
                              String suffix, String dataType, String workspace, String& name) {
  // The other strings are copies, so name may be the very string a caller passed as one of them.
  name = L"";
  if (!utilities) return E_POINTER;
  ComPtr<IName> container;
  RETURN_IF_FAILED(findWorkspace(utilities, environments, workspace, container));
  String extension;
  // The suffix goes first, as its extension ends the name; the prefix gives one only if the suffix
  // had none. This must come before the default prefix: ".tif" with no suffix leaves an empty
  // prefix and leads to "xx0.tif".
  if (!isOnServer(container.get())) {
    takeExtension(suffix, extension);
    takeExtension(prefix, extension);
  }
  if (prefix.IsEmpty()) prefix = L"xx";
  if (extension.IsEmpty() && isFolder(container.get()) && makesFeatures(dataType)) extension = L".shp";
  FileSystemPath before(workspace);
  before.AppendFile(prefix);
  return TakeFirstFreeName(utilities, before, suffix + extension, name);
}

HRESULT CreateUniqueNameBase(IGPUtilities* utilities, IGPEnvironmentManager* environments, String baseName,
                             String workspace, String& name) {
  name = L"";
  if (!utilities) return E_POINTER;
  GPCatalogPath candidate(baseName);
  // A full path or one in in_memory is used as it stands and needs no workspace.
  if (candidate.IsRelative() && candidate.GetDatabase().CompareNoCase(L"in_memory") != 0) {
    ComPtr<IName> container;
    RETURN_IF_FAILED(findWorkspace(utilities, environments, workspace, container));
    candidate = GPCatalogPath(workspace);
    candidate.AppendFile(baseName);
  }
  bool isFree = false;
  // The name is first tried without a number. Only if "lakes.shp" is taken does the search go on
  // with "lakes0.shp".
  RETURN_IF_FAILED(answer([&] { isFree = TakeFreeName(utilities, candidate); }));
  if (isFree) return name = candidate, S_OK;
  RETURN_IF_FAILED(refuseFlaw(*utilities, candidate));
  // Here the number goes behind the whole name, and no extension is split off.
  if (placeOf(*utilities, candidate).factory() == CLSID_PldWorkspaceFactory)
    return TakeFirstFreeName(utilities, candidate, L"", name);
  return TakeFirstFreeName(utilities, candidate.GetPath(true) + candidate.GetBaseName(),
                           candidate.GetExtension(true), name);
}

}  // namespace qiro
