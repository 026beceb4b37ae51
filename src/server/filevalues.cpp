#include "qiro/server/filevalues.h"

#include <algorithm>
#include <cwctype>

#include "platform/carto/layerkinds.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/spatialreference.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/utilities.h"
#include "platform/os/draftfiles.h"
#include "platform/os/files.h"
#include "platform/raster/raster.h"
#include "platform/raster/rasterdataset.h"
#include "platform/raster/rasterfiles.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "qiro/server/transport.h"
#include "qiro/values/clonecompare.h"
#include "src/server/attachedtable.h"
#include "src/server/publishedfolder.h"
#include "src/server/receivedfiles.h"

namespace qiro {
namespace {

ComPtr<IDataElement> elementOfType(const String& path, const wchar_t* typeName) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  const auto type = dataTypeByName(typeName);
  ComPtr<IDataElement> element;
  if (!utilities || !type) throw E_FAIL;
  if (path.IsEmpty()) {
    ComPtr<IGPValue> empty;
    check(type->CreateValue(L"", empty.out()));
    return query<IDataElement>(empty);
  }
  check(utilities->MakeDataElement(path, type.get(), element.out()));
  if (!element) throw Failure{E_FAIL, L"'" + path.str() + L"' holds no data of the kind that was expected."};
  return element;
}

// The cells as they are stored: who changes this raster changes no layer.
ComPtr<IRaster> ownRaster(IGPValue* input) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<IUnknown> opened;
  if (!utilities) throw E_FAIL;
  check(utilities->OpenDataset(input, opened.out()));
  auto dataset = query<IRasterDataset>(opened);
  ComPtr<IRaster> raster;
  if (const auto layer = query<IRasterLayer>(opened)) {
    check(layer->get_Raster(raster.out()));
    if (raster) check(raster->get_RasterDataset(dataset.out()));
    raster.reset();
  }
  // A band alone has no dataset.
  check(dataset ? dataset->CreateFullRaster(raster.out()) : utilities->OpenRaster(input, raster.out()));
  return raster;
}

// The name of the file, which has an ending.
String saveAsTiff(IRaster& raster, const String& folder, const String& name) {
  const auto factory = create<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory);
  const auto storage = create<IRasterStorageDef>(CLSID_RasterStorageDef);
  const auto properties = query<IRasterProps>(&raster);
  ComPtr<IWorkspace> workspace;
  ComPtr<IRasterDataset> saved;
  rstPixelType type = PixelUnknown;
  if (!factory || !storage) throw E_FAIL;
  check(factory->OpenFromFile(folder, 0, workspace.out()));
  check(properties->get_PixelType(&type));
  if (type == PixelS8)
    check(properties->put_PixelType(PixelS16));  // few programs read the signed bytes of a TIFF
  check(storage->put_PyramidLevel(0));
  check(storage->put_CompressionType(0));
  check(query<IRasterSaveAs>(&raster)->SaveAs(name, workspace.get(), L"TIFF", storage.get(), saved.out()));
  return told(query<IDataset>(saved), &IDataset::get_Name);
}

// The files of a new raster take the place of the old one and of all that lay beside it, in one step.
void placeRaster(DraftFiles& files, const FileSystemPath& target) {
  if (isFolder(target.view())) throw Failure{E_FAIL, L"'" + target.str() + L"' is a folder."};
  const bool isTaken = FileExists(target.view());
  keepRaster(files, toSystemPath(target.view()),
             isTaken ? namesOfRaster(target.str()).old : leftBesideRaster(target.str()));
}

// What has been received, which is where it says, or a file of this machine.
String receiveRaster(IGDSData& data, const FileSystemPath& target) {
  DraftFiles received(toSystemPath(target.view()).parent_path());
  const FileSystemPath draft(fromUtf8((received.place() / toSystemPath(target.view()).filename()).string()));
  const String file = receiveFile(data, draft, Sender::ourselves());
  if (file != draft) return file;
  detachTable(draft);
  placeRaster(received, target);
  return target;
}

}  // namespace

ComPtr<IGPDataType> localTypeFor(IGPDataType* type) {
  if (query<IGPRasterTransportType>(type)) return create<IGPDataType>(CLSID_DERasterDatasetType);
  if (query<IGPDataFileType>(type)) return create<IGPDataType>(CLSID_DEFileType);
  return nullptr;
}

String plainFileName(const String& name, const wchar_t* otherwise) {
  const std::size_t start = name.view().find_last_of(L"/\\") + 1;
  const String file(name.view().substr(start));
  return file.IsEmpty() || file == L"." || file == L".." ? String(otherwise) : file;
}
String plainExtension(const String& extension) {
  const auto isPlain = [](wchar_t letter) {
    return letter < 128 && std::iswalnum(static_cast<std::wint_t>(letter));
  };
  if (!std::ranges::all_of(extension.view(), isPlain))
    throw Failure{E_INVALIDARG, L"'" + extension.str() + L"' is no format of rasters."};
  return extension;
}

String receiveFile(IGDSData& data, const FileSystemPath& target, const Sender& sender) {
  qiroGDSTransportType type = qiroGDSTransportTypeEmbedded;
  BString url;
  check(data.get_TransportType(&type));
  check(data.get_URL(url.out()));
  if (type == qiroGDSTransportTypeEmbedded) {
    FileSystemPath file(target);
    check(GPServerUtil::SaveGDSData(&data, file));
    return file;
  }
  const String place(url.c_str());
  if (isAddress(place)) return sender.download(data, place, target), target;
  if (!sender.mayName(place))
    throw Failure{E_ACCESSDENIED, L"No file is taken by the path '" + place.str() + L"'."};
  if (!FileExists(place.view()))
    throw Failure{STG_E_FILENOTFOUND, L"There is no file '" + place.str() + L"'."};
  return place;
}

namespace {

String placedFile(IGDSData* data, const FreePlace& place, const Sender& sender,
                  void (*finish)(const String& path)) {
  qiroGDSTransportType type = qiroGDSTransportTypeEmbedded;
  BString url;
  if (!data) return {};
  check(data->get_TransportType(&type));
  check(data->get_URL(url.out()));
  const bool liesHere = type != qiroGDSTransportTypeEmbedded && !isAddress(url.c_str());
  if (liesHere) return receiveFile(*data, FileSystemPath(), sender);
  return placeFile(place.folder, place.baseName, place.extension, [&](const String& path) {
    receiveFile(*data, FileSystemPath(path), sender);
    if (finish) finish(path);
  });
}

}  // namespace

ComPtr<IDataElement> placeRasterData(IGPRasterData& value, const FreePlace& place, const Sender& sender) {
  ComPtr<IGDSData> data;
  check(value.get_Data(data.out()));
  return elementOfType(placedFile(data.get(), place, sender, detachTable), L"DERasterDataset");
}
ComPtr<IDataElement> placeDataFile(IGPDataFile& value, const FreePlace& place, const Sender& sender) {
  ComPtr<IGDSData> data;
  check(value.get_Data(data.out()));
  return elementOfType(placedFile(data.get(), place, sender, nullptr), L"DEFile");
}

namespace GPServerUtil {

HRESULT SaveRasterData(IGPRasterData* value, FileSystemPath& target, bool, IDataElement** element) {
  if (!element) return E_POINTER;
  *element = nullptr;
  if (!value || target.IsEmpty()) return E_INVALIDARG;
  return answer([&] {
    ComPtr<IGDSData> data;
    BString format;
    check(value->get_Format(format.out()));
    if (const String extension = plainExtension(format.c_str()); !extension.IsEmpty())
      target.SetExtension(extension);
    check(value->get_Data(data.out()));
    const String file = data ? receiveRaster(*data, target) : String();
    return elementOfType(file, L"DERasterDataset").copyTo(element);
  });
}
HRESULT SaveDataFile(IGPDataFile* value, FileSystemPath& target, IDataElement** element) {
  if (!element) return E_POINTER;
  *element = nullptr;
  if (!value || target.IsEmpty()) return E_INVALIDARG;
  return answer([&] {
    ComPtr<IGDSData> data;
    check(value->get_Data(data.out()));
    const String file = data ? receiveFile(*data, target, Sender::ourselves()) : String();
    return elementOfType(file, L"DEFile").copyTo(element);
  });
}

HRESULT LoadRasterData(IGPValue* input, const wchar_t* folder, const wchar_t* fileName, const wchar_t*,
                       qiroGDSTransportType type, ISpatialReference* reference, IGPRasterData* value) {
  if (!input || !folder || !fileName || !value) return E_POINTER;
  VARIANT_BOOL empty = VARIANT_FALSE;
  RETURN_IF_FAILED(input->IsEmpty(&empty));
  if (empty) return S_OK;
  return answer([&] {
    // Geodatabases hold no files that could travel: they go beside it.
    FileSystemPath place(folder);
    if (const String database = GPCatalogPath(place).GetDatabase(); !database.IsEmpty())
      place = FileSystemPath(database).GetPath();
    const auto raster = ownRaster(input);
    if (reference) check(ProjectRaster(raster.get(), reference, input));

    DraftFiles made(toSystemPath(place.view()));
    const String folderOfDraft = fromUtf8(made.place().string());
    FileSystemPath written(folderOfDraft), target(place);
    const String file = saveAsTiff(*raster, folderOfDraft, fileName);
    written.AppendFile(file), target.AppendFile(file);
    attachTable(written);
    ComPtr<IGDSData> data;
    if (type != qiroGDSTransportTypeEmbedded) placeRaster(made, target);
    check(LoadGDSData(type == qiroGDSTransportTypeEmbedded ? written : target, type, data.out()));
    check(value->put_Format(target.GetExtension(false)));
    return value->putref_Data(data.get());
  });
}

HRESULT LoadDataFile(IGPValue* input, qiroGDSTransportType type, IGPDataFile* value) {
  if (!input || !value) return E_POINTER;
  VARIANT_BOOL empty = VARIANT_FALSE;
  RETURN_IF_FAILED(input->IsEmpty(&empty));
  if (empty) return S_OK;
  const auto element = query<IDataElement>(input);
  if (!element) return reportError(E_FAIL, L"The value is no file.");
  return answer([&] {
    BString path, name;
    ComPtr<IGDSData> data;
    ComPtr<IGPDataType> dataType;
    check(element->get_CatalogPath(path.out()));
    check(element->get_Name(name.out()));
    FileSystemPath file(path.c_str());
    check(LoadGDSData(file, type, data.out()));
    input->get_DataType(dataType.out());
    const String typeName = dataTypeName(dataType.get());
    check(value->put_Name(name));
    check(value->put_FileName(name));
    check(value->put_DataTypeName(typeName.IsEmpty() ? L"DEFile" : typeName.c_str()));
    return value->putref_Data(data.get());
  });
}

HRESULT ProjectRaster(IRaster* raster, ISpatialReference* reference, IGPValue*) {
  const auto properties = query<IRasterProps>(raster);
  ComPtr<ISpatialReference> current;
  if (properties) RETURN_IF_FAILED(properties->get_SpatialReference(current.out()));
  return CheckSpatialReference(current.get(), reference) ? S_FALSE
                                                         : properties->putref_SpatialReference(reference);
}

std::int32_t CheckSpatialReference(ISpatialReference* current, ISpatialReference* wanted) {
  if (!current || query<IUnknownCoordinateSystem>(wanted) || query<IUnknownCoordinateSystem>(current))
    return 1;
  return AreClonesDifferent(ComPtr<ISpatialReference>(current), ComPtr<ISpatialReference>(wanted)) ? 0 : 1;
}

}  // namespace GPServerUtil
}  // namespace qiro
