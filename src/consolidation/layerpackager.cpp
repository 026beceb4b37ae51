// Layer packages: layer files and the data that they show, in one archive that opens anywhere.
//
//   v105/roads.lyr             looks for its data in the package
//   v105/city.gdb/…            features and tables, with those that are joined to them
//   commondata/…               data that goes along as files
#include <filesystem>

#include "platform/carto/layerrows.h"
#include "platform/carto/publish.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/os/files.h"
#include "platform/os/stagedfolder.h"
#include "platform/os/zipfile.h"
#include "src/consolidation/datadecisions.h"
#include "src/consolidation/makepackage.h"
#include "src/consolidation/maps/layerfiles.h"

namespace qiro::consolidation {
namespace {

void packLayerFiles(PackageRun& run, IArray& layers) {
  for (const auto& layer : elementsOf<ILayer>(&layers))
    if (packLayerFile(run, layer, {}).IsEmpty())
      throw Failure{E_INVALIDARG, L"The layer '" + nameOfLayer(layer.get()).str() + L"' cannot be packaged."};
}

void archiveFolder(const std::filesystem::path& folder, const wchar_t* path) {
  ZipWriter archive(path);
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
    if (entry.is_regular_file())
      archive.add(entry.path().lexically_relative(folder).string(), fromUtf8(entry.path().string()));
  archive.close();
}

class LayerPackager final : public Object<ILayerPackager> {
 public:
  // Everything that the layers show goes along, whatever the options leave out.
  HRESULT Package(IArray* layers, const wchar_t* path, IPropertySet*, IUnknown* tracker) override {
    if (!layers || !path) return E_POINTER;
    return answer([&] {
      const std::filesystem::path target = std::filesystem::absolute(toSystemPath(path));
      StagedFolder staged(fromUtf8(target.parent_path().string()));
      const PackageForOthers noServer;
      PackageRun run;
      Options options;
      options.copyDataA = options.copyDataB = true;
      const auto cancel = query<ITrackCancel>(tracker);
      check(makePackage(run, {.packageFolder = staged.path(), .trackCancel = cancel.get()}, options,
                        [&] { packLayerFiles(run, *layers); }));
      archiveFolder(toSystemPath(staged.path()), path);
    });
  }
};
const ClassRegistration registration =
    registerClass<LayerPackager>(CLSID_LayerPackager, L"qiro.LayerPackager");

}  // namespace
}  // namespace qiro::consolidation
