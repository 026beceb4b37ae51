// Layer packages: a layer file and the data that it shows, in one archive that opens anywhere.
//
//   v105/roads.lyr                  looks for its data in the folder beside its own
//   commondata/data.gdb/…           features and tables
//   commondata/elevation.tif …      rasters
#include <filesystem>

#include "platform/carto/joins.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/layerrows.h"
#include "platform/carto/publish.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/workspace.h"
#include "platform/os/files.h"
#include "platform/os/stagedfolder.h"
#include "platform/os/zipfile.h"
#include "platform/raster/raster.h"
#include "platform/raster/rasterdataset.h"
#include "platform/text/bstring.h"
#include "platform/text/documentplace.h"
#include "platform/text/filesystempath.h"
#include "src/server/receivedfiles.h"

namespace qiro {
namespace {

class Package {
 public:
  explicit Package(const std::wstring& folder) : folder_(folder) {
    for (const wchar_t* const part : {L"/v105", L"/commondata"})
      if (!CreateDirectories(folder_ + part))
        throw Failure{lastErrorCode(), L"The package cannot be written: " + errorText(lastError())};
  }

  void add(ILayer* layer) {
    const auto copy = cloneOf(ComPtr<ILayer>(layer));
    if (!copy)
      throw Failure{E_INVALIDARG, L"The layer '" + nameOfLayer(layer).str() + L"' cannot be packaged."};
    takeData(layer, copy.get());
    const String name = plainFileName(nameOfLayer(layer), L"layer");
    const TravellingFolder package(folder_);  // nothing in it names a folder of this machine
    check(saveLayerFile(copy.get(), (folder_ + L"/v105/" + name.str() + L".lyr").c_str()));
  }

 private:
  void takeData(ILayer* source, ILayer* copy) {
    const auto members = query<ICompositeLayer>(source), copies = query<ICompositeLayer>(copy);
    std::int32_t count = 0;
    if (members) check(members->get_Count(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<ILayer> member, memberCopy;
      check(members->get_Layer(i, member.out()));
      check(copies->get_Layer(i, memberCopy.out()));
      takeData(member.get(), memberCopy.get());
    }
    const auto data = query<IDataLayer>(copy);
    if (!data) return;
    refuseJoins(source);
    const auto table = query<ITable>(dataOf(source));
    const auto raster = query<IRasterLayer>(source);
    const ComPtr<IDataset> copied = table ? copyRows(*table) : raster ? copyCells(*raster) : nullptr;
    if (!copied)
      throw Failure{E_FAIL, L"The data of the layer '" + nameOfLayer(source).str() + L"' is not there."};
    ComPtr<IName> name;
    check(copied->get_FullName(name.out()));
    check(data->put_DataSourceName(name.get()));
    check(data->put_RelativeBase((folder_ + L"/v105").c_str()));
  }

  static void refuseJoins(ILayer* layer) {
    ComPtr<ITable> shown;
    if (const auto display = query<IDisplayTable>(layer)) check(display->get_DisplayTable(shown.out()));
    if (query<IRelQueryTable>(shown))
      throw Failure{E_NOTIMPL, L"The layer '" + nameOfLayer(layer).str() +
                                   L"' has joined tables, which a layer package does not hold."};
  }

  ComPtr<IDataset> copyRows(ITable& table) {
    const std::wstring place = folder_ + L"/commondata";
    if (!geodatabase_) {
      const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
      if (!factory) throw E_FAIL;
      check(factory->Create(place.c_str(), L"data", nullptr, 0, nullptr));
      check(factory->OpenFromFile((place + L"/data.gdb").c_str(), 0, geodatabase_.out()));
    }
    BString name;
    check(query<IDataset>(&table)->get_Name(name.out()));
    const String base = String::formatted(L"%s_%d", FileSystemPath(name.c_str()).GetBaseName(), ++copies_);
    return query<IDataset>(copyTable(table, base.view(), *geodatabase_));
  }

  ComPtr<IDataset> copyCells(IRasterLayer& layer) {
    ComPtr<IRaster> raster;
    ComPtr<IWorkspace> workspace;
    ComPtr<IRasterDataset> saved;
    check(layer.get_Raster(raster.out()));
    if (!raster) return nullptr;
    const auto factory = create<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory);
    check(factory->OpenFromFile((folder_ + L"/commondata").c_str(), 0, workspace.out()));
    check(query<IRasterSaveAs>(raster)->SaveAs(String::formatted(L"raster_%d.tif", ++copies_),
                                               workspace.get(), L"TIFF", nullptr, saved.out()));
    return query<IDataset>(saved);
  }

  const std::wstring folder_;
  ComPtr<IWorkspace> geodatabase_;
  int copies_ = 0;
};

class LayerPackager final : public Object<ILayerPackager> {
 public:
  // Everything that the layers show goes along, whatever the options leave out.
  HRESULT Package(IArray* layers, const wchar_t* path, IPropertySet*, IUnknown*) override {
    if (!layers || !path) return E_POINTER;
    return answer([&] {
      const std::filesystem::path target = std::filesystem::absolute(toSystemPath(path));
      StagedFolder staged(fromUtf8(target.parent_path().string()));
      {
        qiro::Package package(staged.path());
        for (const auto& layer : elementsOf<ILayer>(layers)) package.add(layer.get());
      }  // the geodatabase is closed
      ZipWriter archive(path);
      const std::filesystem::path root = toSystemPath(staged.path());
      for (const auto& entry : std::filesystem::recursive_directory_iterator(root))
        if (entry.is_regular_file())
          archive.add(entry.path().lexically_relative(root).string(), fromUtf8(entry.path().string()));
      archive.close();
    });
  }
};
const ClassRegistration registration =
    registerClass<LayerPackager>(CLSID_LayerPackager, L"qiro.LayerPackager");

}  // namespace
}  // namespace qiro
