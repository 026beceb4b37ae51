// A NetCDF file as a workspace of its own, for who has the file's path and wants the rasters in it. They are
// those of its folder, "climate.nc:rain", and stay what they are: everything else finds them there.
#include "platform/com/createinstance.h"
#include "platform/com/object.h"
#include "platform/com/valueobject.h"
#include "platform/geodatabase/workspace/factorybase.h"
#include "platform/os/files.h"
#include "platform/raster/rasterengine.h"
#include "platform/raster/rasterstore.h"
#include "platform/raster/rasterworkspace.h"
#include "platform/text/filesystempath.h"

namespace qiro {
namespace {

// The format counts by its ability to hold several rasters, not by its name. A path that already
// names a part, as "climate.nc:rain" does, is refused: the workspace stands for the file itself.
// An unknown format ends the chain before its pointer is used.
bool isNetcdf(std::wstring_view path) {
  const RasterFormat* const format = rasterFormatOfFile(path);
  return format && format->holdsSeveral() && partOfFile(path).empty() && FileExists(path) &&
         !isFolder(path) && isRasterFile(path);
}
// Thrown inside `answer`, so that callers of the interface get a result code and not an exception.
[[noreturn]] void refuseChange() { throw Failure{E_ACCESSDENIED, L"NetCDF files are only read."}; }

// Holds the workspace of the file's folder and passes the work on to it: listing filters that
// folder's rasters down to those of this file, and opening completes a short name to the one the
// folder knows. It keeps no list of its own, so each call asks the folder anew.
class NetcdfWorkspace final : public Object<IWorkspace, INetCDFWorkspace, IRasterFileWorkspace> {
 public:
  explicit NetcdfWorkspace(std::wstring path)
      : path_(std::move(path)),
        file_(FileSystemPath(fromUtf8(toSystemPath(path_).string())).GetFile().str()) {
    // A bare file name has no folder part, and the current folder stands in for it. If the folder
    // cannot be opened, `check` throws and no workspace comes about.
    const String folder = FileSystemPath(path_).GetPath();
    check(create<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory)
              ->OpenFromFile(folder.IsEmpty() ? L"." : folder.c_str(), 0, folder_.out()));
  }

  HRESULT get_PathName(BSTR* path) override { return answerText(path_, path); }
  HRESULT get_Type(qiroWorkspaceType* type) override { return answerValue(qiroFileSystemWorkspace, type); }
  HRESULT get_WorkspaceFactory(IWorkspaceFactory** factory) override {
    return create<IWorkspaceFactory>(CLSID_NetCDFWorkspaceFactory).copyTo(factory);
  }
  HRESULT get_ConnectionProperties(IPropertySet** properties) override {
    return create<IWorkspaceFactory>(CLSID_NetCDFWorkspaceFactory)
        ->ReadConnectionPropertiesFromFile(path_.c_str(), properties);
  }
  // The result is cleared before the work starts, so a failure leaves null behind and no stale
  // pointer. A type that is not held here gives an empty enumeration, not an error.
  HRESULT get_Datasets(qiroDatasetType type, IEnumDataset** datasets) override {
    if (!datasets) return E_POINTER;
    *datasets = nullptr;
    return answer([&] { return enumerate<IEnumDataset>(rasters(type)).copyTo(datasets); });
  }
  HRESULT get_DatasetNames(qiroDatasetType type, IEnumDatasetName** names) override {
    if (!names) return E_POINTER;
    *names = nullptr;
    // Names are taken from opened datasets, so a single raster that cannot be opened fails the
    // whole call.
    return answer([&] {
      std::vector<ComPtr<IDatasetName>> all;
      for (const auto& raster : rasters(type)) {
        ComPtr<IName> name;
        check(raster->get_FullName(name.out()));
        all.push_back(query<IDatasetName>(name));
      }
      return enumerate<IEnumDatasetName>(std::move(all)).copyTo(names);
    });
  }
  HRESULT IsDirectory(VARIANT_BOOL* directory) override { return answerBool(false, directory); }
  // Asked of the disk at each call, as the file may go while the workspace is still held.
  HRESULT Exists(VARIANT_BOOL* exists) override { return answerBool(FileExists(path_), exists); }
  HRESULT ExecuteSQL(const wchar_t*) override { return E_NOTIMPL; }

  // By the name that it has in the file, or in the file's folder.
  HRESULT OpenRasterDataset(const wchar_t* name, IRasterDataset** dataset) override {
    if (!name || !dataset) return E_POINTER;
    *dataset = nullptr;
    const std::wstring wanted = name;
    // With "climate.nc" as the file, "rain" becomes "climate.nc:rain", while "climate.nc:rain" is
    // passed on as it stands. Case does not matter for the file's part, so "Climate.nc:rain" is
    // not given a second prefix.
    const bool isWhole = equalNoCase(fileOfRaster(wanted), file_);
    return query<IRasterFileWorkspace>(folder_)->OpenRasterDataset(
        (isWhole ? wanted : file_ + L":" + wanted).c_str(), dataset);
  }
  HRESULT CreateRasterDataset(const wchar_t*, const wchar_t*, IPoint*, std::int32_t, std::int32_t, double,
                              double, std::int32_t, rstPixelType, ISpatialReference*, VARIANT_BOOL,
                              IRasterDataset**) override {
    return answer([] { refuseChange(); });
  }

 private:
  std::vector<ComPtr<IDataset>> rasters(qiroDatasetType type) {
    std::vector<ComPtr<IDataset>> all;
    // Rasters answer to three types: their own, the general geographic one, and the one for
    // anything.
    if (type != qiroDTAny && type != qiroDTGeo && type != qiroDTRasterDataset) return all;
    for (const std::wstring& name : rastersOf(folder_.get()).namesLike(file_)) {
      ComPtr<IRasterDataset> raster;
      // The folder's search may also give names that merely resemble this file's, so the file part
      // is compared again, exactly and with case, before anything is opened.
      if (fileOfRaster(name) != file_) continue;
      check(query<IRasterFileWorkspace>(folder_)->OpenRasterDataset(name.c_str(), raster.out()));
      all.push_back(query<IDataset>(raster));
    }
    return all;
  }

  // The order of these two counts: `file_` is computed from `path_`, and members are initialised
  // as they are declared.
  const std::wstring path_, file_;
  ComPtr<IWorkspace> folder_;
};

// Used by the factory for itself and by its registration below, so that both give the same one.
constexpr const wchar_t* kProgId = L"qiroDataSourcesNetCDF.NetCDFWorkspaceFactory";

class NetcdfFactory final : public Object<FactoryBase> {
 public:
  NetcdfFactory() : Object(CLSID_NetCDFWorkspaceFactory, kProgId, L"NetCDF File") {}
  HRESULT get_WorkspaceType(qiroWorkspaceType* type) override {
    return answerValue(qiroFileSystemWorkspace, type);
  }
  // A path that is no such file is an answer of false, not a failure; only a null path is an
  // error.
  HRESULT IsWorkspace(const wchar_t* path, VARIANT_BOOL* is) override {
    return path ? answer([&] { return answerBool(isNetcdf(path), is); }) : E_POINTER;
  }
  HRESULT OpenFromFile(const wchar_t* path, std::int32_t, IWorkspace** workspace) override {
    if (!path || !workspace) return E_POINTER;
    *workspace = nullptr;
    // Two tests, from cheap to thorough: first whether the path can be such a file at all, then
    // whether the engine can list its rasters. The list itself is dropped, as the workspace asks
    // its folder later. `workspace` stays null unless both succeed.
    return answer([&] {
      if (!isNetcdf(path))
        throw Failure{STG_E_FILENOTFOUND, L"'" + std::wstring(path) + L"' is no NetCDF file."};
      raster::engine().rastersIn(path);  // throws for one that is damaged, or something else
      return make<NetcdfWorkspace>(path).copyTo(workspace);
    });
  }
  HRESULT Create(const wchar_t*, const wchar_t*, IPropertySet*, std::int32_t, IWorkspaceName**) override {
    return answer([] { refuseChange(); });
  }
  HRESULT Copy(IWorkspaceName*, const wchar_t*, IWorkspaceName**, VARIANT_BOOL*) override {
    return E_NOTIMPL;
  }
  HRESULT Move(IWorkspaceName*, const wchar_t*, VARIANT_BOOL*) override { return E_NOTIMPL; }
};

// Paths are not tried with it: "climate.nc" is found as a raster of its folder.
const ClassRegistration registration = registerClass<NetcdfFactory>(CLSID_NetCDFWorkspaceFactory, kProgId);

}  // namespace
}  // namespace qiro
