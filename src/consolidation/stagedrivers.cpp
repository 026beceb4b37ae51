// The drivers that stage a service: they pack what it needs, and hand out what went where.
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/text/variantvalue.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "src/consolidation/auxiliaryfiles.h"
#include "src/consolidation/copydata.h"
#include "src/consolidation/documentcopies.h"
#include "src/consolidation/makepackage.h"
#include "src/consolidation/toolcopies.h"

namespace qiro {

using namespace consolidation;

namespace {

constexpr auto kReleaseWithShortNames = static_cast<qiroTellixVersion>(5);

struct Lists {
  IArray **copiedSources, **copies, **keptByReference;  // each may be null
};

HRESULT stage(PackageRun& run, const RunPlace& place, Options options, qiroTellixVersion release,
              const Lists& lists, const std::function<void()>& work) {
  options.stagingLayout = true;
  RunPlace staged = place;
  staged.names = PackageFolders::namesForStaging();
  if (release != kReleaseWithShortNames) staged.names.release = PackageFolders::Names().release;
  RETURN_IF_FAILED(makePackage(run, staged, options, [&] {
    run.keptByReference = create<IArray>(CLSID_Array);
    work();
  }));
  return answer([&] {
    if (lists.copiedSources) check(run.copies.sources().copyTo(lists.copiedSources));
    if (lists.copies) check(run.copies.copies().copyTo(lists.copies));
    if (lists.keptByReference) check(run.keptByReference.copyTo(lists.keptByReference));
  });
}

Options optionsWith(bool copyDataA, bool copyDataB, const wchar_t* name) {
  Options options;
  options.copyDataA = copyDataA;
  options.copyDataB = copyDataB;
  options.configKeyword = name;
  return options;
}

// The setting is the whole process's: it is as before when the service is staged.
class DataByReference {
 public:
  DataByReference(IGPUtilities* utilities, bool value) : options_(query<IGPUtilitiesOptions>(utilities)) {
    check(options_->get_DataByReference(&before_));
    check(options_->put_DataByReference(toVariantBool(value)));
  }
  ~DataByReference() { options_->put_DataByReference(before_); }
  DataByReference(const DataByReference&) = delete;
  DataByReference& operator=(const DataByReference&) = delete;

 private:
  const ComPtr<IGPUtilitiesOptions> options_;
  VARIANT_BOOL before_ = VARIANT_FALSE;
};

// Both answer whether the data is in the package now.
bool copyServedDataset(PackageRun& run, const wchar_t* path, const ComPtr<IUnknown>& opened) {
  const auto dataset = query<IDataset>(opened);
  if (!dataset) throw Failure{E_FAIL, L"'" + std::wstring(path) + L"' is no dataset."};
  const Packed packed = copyData(run, dataset);
  if (!packed.dataset) throw Failure{E_FAIL, L"'" + std::wstring(path) + L"' was not copied."};
  return !isSameObject(packed.dataset, dataset);
}
bool copyServedLayer(PackageRun& run, const wchar_t* path, ILayer& layer, IPropertySet& service) {
  const FileSystemPath file(copyLayerToFile(run, layer, path));
  check(service.SetProperty(L"NewLayerFileName", Variant(file.GetFile().c_str())));
  return !run.copies.isEmpty();
}

// Null for what is no layer file.
ComPtr<ILayer> layerAt(const PackageRun& run, const wchar_t* path) {
  ComPtr<ILayer> layer;
  const auto utilities = query<IGPUtilities2>(run.utilities);
  if (String(path).EndsWithNoCase(L".lyr") && utilities) check(utilities->OpenLayerFile(path, layer.out()));
  return layer;
}

}  // namespace

HRESULT ConsolidateProjectClass::StageGlobeService(const wchar_t* globeDocument, bool copyDataA,
                                                   bool copyDataB, FileSystemPath packageFolder,
                                                   const wchar_t* name, ITrackCancel* trackCancel,
                                                   qiroTellixVersion release, IArray** copiedSources,
                                                   IArray** copies, IArray** keptByReference) {
  if (!globeDocument) return E_POINTER;
  return stage(*run_, {packageFolder, true, nullptr, trackCancel}, optionsWith(copyDataA, copyDataB, name),
               release, {copiedSources, copies, keptByReference},
               [&] { copyGlobeDocuments(*run_, {globeDocument}); });
}

HRESULT ConsolidateProjectClass::StageMapService(const wchar_t* mapDocument, bool copyDataA, bool copyDataB,
                                                 bool preserveAll, FileSystemPath packageFolder,
                                                 IEnvelope* extent, const wchar_t* name,
                                                 ITrackCancel* trackCancel, qiroTellixVersion release,
                                                 IArray** copiedSources, IArray** copies,
                                                 IArray** keptByReference) {
  if (!mapDocument) return E_POINTER;
  Options options = optionsWith(copyDataA, copyDataB, name);
  options.extent = extent;
  options.preserveAllForPublishing = preserveAll;
  return stage(*run_, {packageFolder, true, nullptr, trackCancel}, options, release,
               {copiedSources, copies, keptByReference},
               [&] { copyMapDocuments(*run_, {mapDocument}, false, false); });
}

HRESULT ConsolidateProjectClass::StageGPService(const wchar_t* toolboxPath, bool keepAllByReference,
                                                String packageBaseName, bool copyDataA, bool copyDataB,
                                                FileSystemPath packageFolder, const wchar_t* name,
                                                ITrackCancel* trackCancel, qiroTellixVersion release,
                                                IArray** copiedSources, IArray** copies,
                                                IArray** keptByReference) {
  if (!toolboxPath) return E_POINTER;
  ComPtr<IUnknown> opened;
  RETURN_IF_FAILED(query<IGPUtilitiesData>(run_->utilities)->OpenToolbox(toolboxPath, opened.out()));
  const auto toolbox = query<IGPToolbox>(opened);
  if (!toolbox) return reportError(E_FAIL, L"'" + std::wstring(toolboxPath) + L"' is no toolbox.");
  Options options = optionsWith(copyDataA, copyDataB, name);
  options.keepAllByReference = keepAllByReference;
  options.noRemoteDatabaseReference = true;
  return stage(*run_, {packageFolder, true, nullptr, trackCancel}, options, release,
               {copiedSources, copies, keptByReference}, [&] {
                 const DataByReference setting(run_->utilities.get(), keepAllByReference);
                 run_->packageItemName = packageBaseName;
                 copyTaskToolbox(*run_, *toolbox);
               });
}

HRESULT ConsolidateProjectClass::StageImageService(const wchar_t* source, bool copyDataA, bool copyDataB,
                                                   FileSystemPath packageFolder, const wchar_t* name,
                                                   ITrackCancel* trackCancel, qiroTellixVersion release,
                                                   IPropertySet* auxiliaryFiles, IArray** copiedSources,
                                                   IArray** copies, IArray** keptByReference) {
  if (!source) return E_POINTER;
  // They would be missed when everything was copied.
  if (!auxiliaryFiles) return reportError(E_INVALIDARG, L"The service has no properties.");
  ComPtr<IUnknown> opened;
  ComPtr<ILayer> layer;
  RETURN_IF_FAILED(answer([&] { layer = layerAt(*run_, source); }));
  if (!layer) RETURN_IF_FAILED(run_->utilities->OpenDatasetFromPath(source, opened.out()));
  return stage(*run_, {packageFolder, true, nullptr, trackCancel}, optionsWith(copyDataA, copyDataB, name),
               release, {copiedSources, copies, keptByReference}, [&] {
                 const bool isCopied = layer ? copyServedLayer(*run_, source, *layer, *auxiliaryFiles)
                                             : copyServedDataset(*run_, source, opened);
                 copyAuxiliaryFiles(*run_, *auxiliaryFiles, isCopied);
               });
}

}  // namespace qiro
