#include "qiro/consolidation/consolidateprojectclass.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "src/consolidation/auxiliaryfiles.h"
#include "src/consolidation/copydata.h"
#include "src/consolidation/datadecisions.h"
#include "src/consolidation/foldercopies.h"
#include "src/consolidation/run.h"

namespace qiro {

using namespace consolidation;

namespace {

// For things that need more than this library has so far. Nothing was done yet.
HRESULT refuse(const wchar_t* things) {
  return reportError(E_NOTIMPL, std::wstring(things) + L" cannot be packaged yet.");
}

ComPtr<IName> nameAt(Session& session, const wchar_t* path) {
  ComPtr<IName> name;
  if (path && *path && session.utilities) session.utilities->GetNameForPath(path, name.out());
  return name;
}

}  // namespace

ConsolidateProjectClass::ConsolidateProjectClass() : session_(std::make_unique<Session>()) {}
ConsolidateProjectClass::~ConsolidateProjectClass() = default;
ConsolidateProjectClass::ConsolidateProjectClass(const ConsolidateProjectClass& other)
    : session_(std::make_unique<Session>(*other.session_)) {}
ConsolidateProjectClass& ConsolidateProjectClass::operator=(const ConsolidateProjectClass& other) {
  *session_ = *other.session_;
  return *this;
}

HRESULT ConsolidateProjectClass::ConsolidateFolder(const wchar_t* folderPath, bool,
                                                   FileSystemPath packageFolder, IEnvelope* extent,
                                                   bool extentForDatabasesOnly, bool schemaOnly,
                                                   const wchar_t* configKeyword, IStringArray* extraFiles,
                                                   ITrackCancel* trackCancel) {
  if (!folderPath) return E_POINTER;
  Options options;
  options.extent = extent;
  options.extentForDatabasesOnly = extentForDatabasesOnly;
  options.schemaOnly = schemaOnly;
  options.copyDataA = options.copyDataB = true;
  options.configKeyword = configKeyword;
  return run(*session_, {packageFolder, false, extraFiles, trackCancel}, options,
             [&] { packFolder(*session_, folderPath); });
}

HRESULT ConsolidateProjectClass::ConsolidateLocator(ILocatorName* locator, bool, FileSystemPath,
                                                    IStringArray*, ITrackCancel*, IEnvelope*) {
  return locator ? refuse(L"Address locators") : E_POINTER;
}

HRESULT ConsolidateProjectClass::ConsolidateMap(const wchar_t* mapDocument, bool, bool, FileSystemPath,
                                                IEnvelope*, bool, bool, bool, bool, bool, bool, bool,
                                                const wchar_t*, IStringArray*, ITrackCancel*,
                                                ISpatialReference*) {
  return mapDocument ? refuse(L"Map documents") : E_POINTER;
}
HRESULT ConsolidateProjectClass::ConsolidateLayers(IArray* layers, bool, bool, FileSystemPath, IEnvelope*,
                                                   bool, bool, bool, bool, const wchar_t*, bool,
                                                   IStringArray*, ITrackCancel*) {
  return layers ? refuse(L"Layers") : E_POINTER;
}
HRESULT ConsolidateProjectClass::ConsolidateToolboxes(ISet* toolboxes, bool, bool, FileSystemPath, IEnvelope*,
                                                      bool, const wchar_t*, IStringArray*, IStringArray*,
                                                      ITrackCancel*) {
  return toolboxes ? refuse(L"Toolboxes") : E_POINTER;
}
HRESULT ConsolidateProjectClass::ConsolidateResult(IGeoProcessorResult* result, bool, bool, FileSystemPath,
                                                   IEnvelope*, bool, bool, bool, const wchar_t*,
                                                   IStringArray*, IStringArray*, ITrackCancel*) {
  return result ? refuse(L"Results") : E_POINTER;
}
HRESULT ConsolidateProjectClass::ConsolidateTask(IGPToolbox* toolbox, bool, bool, FileSystemPath, IEnvelope*,
                                                 bool, bool, bool, bool, const wchar_t*, IStringArray*,
                                                 IStringArray*, ITrackCancel*) {
  return toolbox ? refuse(L"Tasks") : E_POINTER;
}
HRESULT ConsolidateProjectClass::SaveResult(IGeoProcessorResult* result, String) {
  return result ? refuse(L"Results") : E_POINTER;
}
HRESULT ConsolidateProjectClass::SwizzleToolbox(SwizzleHelper*, const wchar_t* toolboxPath, IArray*, IArray*,
                                                const wchar_t*) {
  return toolboxPath ? refuse(L"Toolboxes") : E_POINTER;
}
HRESULT ConsolidateProjectClass::StageGlobeService(const wchar_t* globeDocument, bool, bool, FileSystemPath,
                                                   const wchar_t*, ITrackCancel*, qiroTellixVersion, IArray**,
                                                   IArray**, IArray**) {
  return globeDocument ? refuse(L"Globe documents") : E_POINTER;
}
HRESULT ConsolidateProjectClass::StageMapService(const wchar_t* mapDocument, bool, bool, bool, FileSystemPath,
                                                 IEnvelope*, const wchar_t*, ITrackCancel*, qiroTellixVersion,
                                                 IArray**, IArray**, IArray**) {
  return mapDocument ? refuse(L"Map documents") : E_POINTER;
}
HRESULT ConsolidateProjectClass::StageGPService(const wchar_t* toolbox, bool, String, bool, bool,
                                                FileSystemPath, const wchar_t*, ITrackCancel*,
                                                qiroTellixVersion, IArray**, IArray**, IArray**) {
  return toolbox ? refuse(L"Toolboxes") : E_POINTER;
}

HRESULT ConsolidateProjectClass::StageImageService(const wchar_t* source, bool copyDataA, bool copyDataB,
                                                   FileSystemPath packageFolder, const wchar_t* name,
                                                   ITrackCancel* trackCancel, qiroTellixVersion release,
                                                   IPropertySet* auxiliaryFiles, IArray** copiedSources,
                                                   IArray** copies, IArray** keptByReference) {
  // It would be missed when everything was copied.
  if (!source || !auxiliaryFiles)
    return reportError(E_INVALIDARG, L"The service's source or properties are missing.");
  constexpr auto kReleaseOfStaging = static_cast<qiroTellixVersion>(5);
  Options options;
  options.copyDataA = copyDataA;
  options.copyDataB = copyDataB;
  options.stagingLayout = true;
  options.configKeyword = name;
  auto names = PackageFolders::namesForStaging();
  if (release != kReleaseOfStaging) names.release = PackageFolders::Names().release;
  Session& session = *session_;
  RETURN_IF_FAILED(run(session, {packageFolder, true, nullptr, trackCancel, names}, options, [&] {
    session.keptByReference = create<IArray>(CLSID_Array);
    ComPtr<IUnknown> opened;
    check(session.utilities->OpenDatasetFromPath(source, opened.out()));
    const auto dataset = query<IDataset>(opened);
    if (!dataset) throw Failure{E_FAIL, L"'" + std::wstring(source) + L"' is no dataset."};
    const Packed packed = copyData(session, dataset);
    if (!packed.dataset) throw Failure{E_FAIL, L"'" + std::wstring(source) + L"' could not be copied."};
    copyAuxiliaryFiles(session, *auxiliaryFiles, !packed.isKept);
  }));
  return answer([&] {
    if (copiedSources) check(session.copies.sources().copyTo(copiedSources));
    if (copies) check(session.copies.copies().copyTo(copies));
    if (keptByReference) check(session.keptByReference.copyTo(keptByReference));
  });
}

bool ConsolidateProjectClass::IsInDataStore(IName* name, bool notThroughConnectionFile) {
  return isInDataStore(name, notThroughConnectionFile);
}
bool ConsolidateProjectClass::IsInDataStore(const wchar_t* path, bool notThroughConnectionFile) {
  return isInDataStore(nameAt(*session_, path).get(), notThroughConnectionFile);
}
bool ConsolidateProjectClass::IsSupportedOnServer(IName* name, std::int32_t) {
  return isSupportedOnServer(name);
}
bool ConsolidateProjectClass::IsSupportedOnServer(const wchar_t* path, std::int32_t) {
  return path && *path && isSupportedOnServer(nameAt(*session_, path).get());
}
bool ConsolidateProjectClass::IsUnSupported(IName* name) { return isUnsupported(name); }
bool ConsolidateProjectClass::IsUnSupported(const wchar_t* path) {
  return isUnsupported(nameAt(*session_, path).get());
}

HRESULT ConsolidateProjectClass::SimpleDirectoryCopy(String sourceFolder, String targetFolder) {
  return answer([&] { copyFolderToFolder(*session_, sourceFolder, targetFolder, true); });
}

}  // namespace qiro
