#include "qiro/server/layerfiles.h"

#include "platform/carto/layerkinds.h"
#include "platform/carto/publish.h"
#include "platform/carto/renderer.h"
#include "platform/com/createinstance.h"
#include "platform/com/losses.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/recordset.h"
#include "platform/geometry/geometry.h"
#include "platform/server/serverlogger.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "platform/text/variantvalue.h"
#include "qiro/server/filevalues.h"
#include "qiro/server/recordsets.h"
#include "qiro/server/transport.h"
#include "src/server/layerformats.h"
#include "src/server/publishedfolder.h"
#include "src/server/valuelists.h"

namespace qiro {

static constexpr std::int32_t kLogCode = 500000;

const LayerFormat kKml{L"KML", L"kmz", &GPServerUtil::LayerToKML};
const LayerFormat kPackage{L"LPK", L"lpk", &GPServerUtil::LayerToLayerPackage};

const LayerFormat* layerFormatNamed(const String& name) {
  for (const LayerFormat* const format : {&kKml, &kPackage})
    if (name.CompareNoCase(format->name) == 0) return format;
  return nullptr;
}

ComPtr<IGPValue> layerFile(const LayerFormat& format, ILayer& layer, const String& baseName,
                           IPropertySet* properties, const String& folder, qiroGDSTransportType transport) {
  const auto data = create<IGPDataFile>(CLSID_GPDataFile);
  if (!data) throw E_FAIL;
  ComPtr<IGPValue> written;
  const String path = placeFile(folder, baseName, format.extension, [&](const String& to) {
    check(format.write(&layer, properties, to, written.out()));
  });
  check(query<IDataElement>(written)->put_CatalogPath(path));
  check(GPServerUtil::LoadDataFile(written.get(), transport, data.get()));
  return query<IGPValue>(data);
}

namespace GPServerUtil {
namespace {

void copyEffects(IGPLayerDescription* holder, ILayer* layer) {
  const auto from = query<ILayerEffects>(told(holder, &IGPLayerDescription::get_DrawingDescription));
  const auto to = query<ILayerEffects>(layer);
  if (!from || !to) return;
  std::int16_t percent = 0;
  if (SUCCEEDED(from->get_Transparency(&percent)) && percent > 0) to->put_Transparency(percent);
  if (SUCCEEDED(from->get_Brightness(&percent)) && percent > 0) to->put_Brightness(percent);
  if (SUCCEEDED(from->get_Contrast(&percent)) && percent > 0) to->put_Contrast(percent);
}

template <class Renderer>
ComPtr<Renderer> rendererOf(IGPLayerDescription* holder) {
  return query<Renderer>(told(holder, &IGPLayerDescription::get_Renderer));
}

bool hasHeights(ILayer* layer) {
  const auto features = query<IFeatureLayer>(layer);
  ComPtr<IFeatureClass> rows;
  ComPtr<IFields> fields;
  ComPtr<IField> field;
  ComPtr<IGeometryDef> shapes;
  VARIANT_BOOL has = VARIANT_FALSE;
  if (!features || FAILED(features->get_FeatureClass(rows.out())) || !rows) return false;
  check(rows->get_Fields(fields.out()));
  check(fields->get_Field(GetGeometryFieldId(fields.get()), field.out()));
  check(field->get_GeometryDef(shapes.out()));
  return shapes && SUCCEEDED(shapes->get_HasZ(&has)) && has;
}

ComPtr<IGPValue> fileAt(const wchar_t* path) {
  const auto file = create<IDataElement>(CLSID_DEFile);
  if (!file) throw E_FAIL;
  check(file->put_CatalogPath(path));
  return query<IGPValue>(file);
}

// In place of features or a raster, also in a list; null for other values.
ComPtr<IGPValue> fileFor(const LayerFormat& format, const ComPtr<IGPValue>& value, IPropertySet* properties,
                         String& outputDir) {
  ComPtr<ILayer> layer;
  BString name;
  if (const auto list = query<IGPMultiValue>(value)) {
    bool hasFiles = false;
    const auto files =
        convertList(*list, dataTypeByName(L"GPDataFile").get(), [&](const ComPtr<IGPValue>& member) {
          const auto file = fileFor(format, member, properties, outputDir);
          hasFiles = hasFiles || file;
          return file ? file : member;
        });
    return hasFiles ? files : nullptr;
  }
  if (const auto records = query<IGPFeatureRecordSetLayer>(value)) {
    check(CreateLayerFromRecordSet(records.get(), layer.out()));
  } else if (const auto raster = query<IGPRasterDataLayer>(value)) {
    check(VirtualToLocalPath(value.get(), properties, outputDir));
    check(CreateLayerFromRasterData(raster.get(), layer.out()));
  }
  if (!layer) return nullptr;
  check(layer->get_Name(name.out()));
  return layerFile(format, *layer, String(L"_vqc_") + name.c_str(), properties, outputDir,
                   qiroGDSTransportTypeUrl);
}

HRESULT processFormat(const LayerFormat& format, IGPValues* values, IPropertySet* properties,
                      String& outputDir) {
  std::int32_t count = 0;
  if (values) RETURN_IF_FAILED(values->get_Count(&count));
  return answer([&] {
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IGPValue> value;
      check(values->get_Element(i, value.out()));
      const auto file = fileFor(format, value, properties, outputDir);
      if (!file) continue;
      check(values->Remove(i));
      check(values->Insert(i, file.get()));
    }
  });
}

}  // namespace

HRESULT ProcessFormat(IGPValues* values, const BString& format, IPropertySet* properties, String& outputDir) {
  const LayerFormat* const known = layerFormatNamed(format.c_str());
  return known ? processFormat(*known, values, properties, outputDir) : S_OK;
}
HRESULT ProcessKMLFormat(IGPValues* values, IPropertySet* properties, String& outputDir) {
  return processFormat(kKml, values, properties, outputDir);
}
HRESULT ProcessLayerPackageFormat(IGPValues* values, IPropertySet* properties, String& outputDir) {
  return processFormat(kPackage, values, properties, outputDir);
}

HRESULT CreateLayerFromRecordSet(IGPFeatureRecordSetLayer* value, ILayer** layer) {
  if (!layer) return E_POINTER;
  *layer = nullptr;
  return answer([&]() -> HRESULT {
    ComPtr<IRecordSet> records;
    ComPtr<ITable> table;
    if (const auto own = query<IGPRecordSet>(value)) check(own->get_RecordSet(records.out()));
    if (records) check(records->get_Table(table.out()));
    const auto features = query<IFeatureClass>(table);
    const auto made = features ? create<IFeatureLayer>(CLSID_FeatureLayer) : nullptr;
    if (!made) return S_FALSE;
    check(made->putref_FeatureClass(features.get()));
    const auto result = query<ILayer>(made);
    const auto drawing = query<IGPLayerDescription>(value);
    check(result->put_Name(L"features"));
    if (const auto renderer = rendererOf<IFeatureRenderer>(drawing.get()))
      check(query<IGeoFeatureLayer>(made)->putref_Renderer(renderer.get()));
    copyEffects(drawing.get(), result.get());
    return result.copyTo(layer);
  });
}

HRESULT CreateLayerFromRasterData(IGPRasterDataLayer* value, ILayer** layer) {
  if (!layer) return E_POINTER;
  *layer = nullptr;
  return answer([&]() -> HRESULT {
    ComPtr<IGDSData> data;
    BString url;
    if (const auto raster = query<IGPRasterData>(value)) check(raster->get_Data(data.out()));
    if (data) check(data->get_URL(url.out()));
    const auto made = url.IsEmpty() ? nullptr : create<IRasterLayer>(CLSID_RasterLayer);
    if (!made) return S_FALSE;
    check(made->CreateFromFilePath(url));
    const auto result = query<ILayer>(made);
    const auto drawing = query<IGPLayerDescription>(value);
    check(result->put_Name(L"raster"));
    if (const auto renderer = rendererOf<IRasterRenderer>(drawing.get()))
      check(made->putref_Renderer(renderer.get()));
    copyEffects(drawing.get(), result.get());
    return result.copyTo(layer);
  });
}

HRESULT LayerToKML(ILayer* layer, IPropertySet* properties, const wchar_t* path, IGPValue** file) {
  if (!file) return E_POINTER;
  *file = nullptr;
  const auto converter = create<ILayerToKmlConverter>(CLSID_LayerToKmlConverter);
  const auto extent = create<ISpatialFilter>(CLSID_SpatialFilter);
  if (!layer || !converter || !extent) return E_FAIL;
  return answer([&] {
    // The caller's set serves other layers too.
    const auto options =
        properties ? cloneOf(ComPtr<IPropertySet>(properties)) : create<IPropertySet>(CLSID_PropertySet);
    ComPtr<IEnvelope> box;
    if (const auto place = query<IGeoDataset>(layer); place && SUCCEEDED(place->get_Extent(box.out())))
      check(extent->putref_Geometry(query<IGeometry>(box).get()));
    if (!hasHeights(layer)) check(options->SetProperty(L"IgnoreZValue", Variant(std::int16_t{-1})));
    Losses changed(L"The file", [](const std::wstring& sentence) {
      ServerLogger().LogMessage(ServerLogger::warning, kLogCode, sentence.c_str());
    });
    check(converter->Convert(layer, extent.get(), options.get(), path));
    changed.done();
    return fileAt(path).copyTo(file);
  });
}

HRESULT LayerToLayerPackage(ILayer* layer, IPropertySet* properties, const wchar_t* path, IGPValue** file) {
  if (!file) return E_POINTER;
  *file = nullptr;
  const auto packager = create<ILayerPackager>(CLSID_LayerPackager);
  const auto layers = create<IArray>(CLSID_Array);
  const auto options = create<IPropertySet>(CLSID_PropertySet);
  if (!layer || !packager || !layers || !options) return E_FAIL;
  return answer([&] {
    check(layers->Add(layer));
    check(options->SetProperty(L"Extent", Variant(static_cast<IUnknown*>(nullptr))));
    for (const wchar_t* const option :
         {L"SaveToUlvo", L"IncludeAllData", L"ApplyExtentPLDOnly", L"SchemaOnly"})
      check(options->SetProperty(option, Variant(false)));
    check(options->SetProperty(L"ConfigKeyword", Variant(L"")));
    Variant version;
    if (properties) properties->GetProperty(L"Version", version.out());
    if (version.text().StartsWithNoCase(L"93")) {
      const std::int32_t versions[] = {3};
      check(options->SetProperty(L"Versions", Variant::array(versions, 1)));
    }
    check(packager->Package(layers.get(), path, options.get(), nullptr));
    return fileAt(path).copyTo(file);
  });
}

}  // namespace GPServerUtil
}  // namespace qiro
