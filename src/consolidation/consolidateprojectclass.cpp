/*
 * Passes the calls of ConsolidateProjectClass on to the functions that decide about data or copy
 * folders. Those that take a path turn it into a name with nameAt first and then ask the same
 * question as those that take a name. The object's state is the PackageRun behind run_, and
 * copying the object copies that state.
 */
#include "qiro/consolidation/consolidateprojectclass.h"

#include "platform/com/answer.h"
#include "src/consolidation/datadecisions.h"
#include "src/consolidation/foldercopies.h"
#include "src/consolidation/packagerun.h"

namespace qiro {

using namespace consolidation;

namespace {

ComPtr<IName> nameAt(PackageRun& run, const wchar_t* path) {
  ComPtr<IName> name;
  // The result is not checked: a path that leads nowhere leaves the name null, just as an empty
  // path does, and callers have to reckon with that.
  if (path && *path && run.utilities) run.utilities->GetNameForPath(path, name.out());
  return name;
}

}  // namespace

ConsolidateProjectClass::ConsolidateProjectClass() : run_(std::make_unique<PackageRun>()) {}
// Defaulted here, where PackageRun is a complete type, as unique_ptr needs it for deleting.
ConsolidateProjectClass::~ConsolidateProjectClass() = default;
// The new object gets a PackageRun of its own, so what one object packs later is not entered in
// the other's.
ConsolidateProjectClass::ConsolidateProjectClass(const ConsolidateProjectClass& other)
    : run_(std::make_unique<PackageRun>(*other.run_)) {}
// The state is assigned into the existing PackageRun, so references to it stay valid.
ConsolidateProjectClass& ConsolidateProjectClass::operator=(const ConsolidateProjectClass& other) {
  *run_ = *other.run_;
  return *this;
}

bool ConsolidateProjectClass::IsInDataStore(IName* name, bool notThroughConnectionFile) {
  return isInDataStore(name, notThroughConnectionFile);
}
bool ConsolidateProjectClass::IsInDataStore(const wchar_t* path, bool notThroughConnectionFile) {
  return isInDataStore(nameAt(*run_, path).get(), notThroughConnectionFile);
}
bool ConsolidateProjectClass::IsSupportedOnServer(IName* name, std::int32_t) {
  return isSupportedOnServer(name);
}
bool ConsolidateProjectClass::IsSupportedOnServer(const wchar_t* path, std::int32_t) {
  // An empty path is answered with no before a name is looked up.
  return path && *path && isSupportedOnServer(nameAt(*run_, path).get());
}
bool ConsolidateProjectClass::IsUnSupported(IName* name) { return isUnsupported(name); }
bool ConsolidateProjectClass::IsUnSupported(const wchar_t* path) {
  return isUnsupported(nameAt(*run_, path).get());
}

HRESULT ConsolidateProjectClass::SimpleDirectoryCopy(String sourceFolder, String targetFolder) {
  // Exceptions of the copying must not reach the caller, so answer turns them into an HRESULT.
  return answer([&] { copyWholeFolder(sourceFolder, targetFolder); });
}

}  // namespace qiro
