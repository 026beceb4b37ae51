#include "qiro/server/datasetvalues.h"

#include "platform/carto/layer.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/recordset.h"
#include "platform/geometry/spatialreference.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/utilities.h"
#include "platform/gp/valuetext.h"
#include "platform/text/told.h"
#include "qiro/copying/selections.h"
#include "qiro/server/clientvalues.h"
#include "qiro/server/drawing.h"
#include "qiro/server/filevalues.h"
#include "qiro/server/layerfiles.h"
#include "qiro/server/recordsets.h"
#include "qiro/server/transport.h"
#include "src/server/layerformats.h"
#include "src/server/publishedfolder.h"
#include "src/server/servicecontext.h"

namespace qiro::GPServerUtil {
namespace {

const LayerFormat* wantedFormat(IGPResultOptions2* options) {
  return layerFormatNamed(told(options, &IGPResultOptions2::get_Format));
}

String baseNameOf(IGPValue* value) {
  const String name = GPCatalogPath(textOf(value)).GetBaseName();
  return name.IsEmpty() ? String(L"temp") : name;
}

// Only the fields of a table.
ComPtr<IRecordSet> emptyRecords(IFields* fields) {
  const auto records = create<IRecordSetInit>(CLSID_RecordSet);
  std::int32_t count = 0;
  if (!records || !fields || FAILED(fields->get_FieldCount(&count)) || count == 0) throw E_FAIL;
  check(records->CreateTable(fields));
  return query<IRecordSet>(records);
}

// Fills a value with what the names of a table's id and shape fields are.
template <class Table, class Features>
void nameFields(IGPRecordSet& value, Table* table, Features* features) {
  BString id, shape;
  check(table->get_OIDFieldName(id.out()));
  check(value.put_OIDFieldName(id));
  const auto layer = query<IGPFeatureRecordSetLayer>(&value);
  if (!features || !layer) return;
  check(features->get_ShapeFieldName(shape.out()));
  check(layer->put_ShapeFieldName(shape));
}

HRESULT layerFileOf(const LayerFormat& format, IGPTool* tool, IGPParameter* parameter, IGPValue* value,
                    IGPResultOptions2* options, ICompositeLayer* group, IGPValue** result) {
  if (!result) return E_POINTER;
  *result = nullptr;
  return answer([&]() -> HRESULT {
    if (!isFilled(value)) return create<IGPValue>(CLSID_GPDataFile).copyTo(result);
    const auto source = resolvedValue(value, currentEnvironments().get());
    const auto maps = create<IGPUtilitiesMap>(CLSID_GPUtilities);
    ComPtr<IUnknown> symbology;
    ComPtr<ILayer> layer;
    ComPtr<IPropertySet> properties;
    auto transport = qiroGDSTransportTypeUrl;
    const String name = baseNameOf(source.get());
    check(GetRenderer(tool, parameter, source.get(), group, symbology.out()));
    check(maps->MakeLayer(source.get(), name, symbology.get(), layer.out()));
    if (!layer) return reportError(E_FAIL, L"'" + name.str() + L"' is no layer that could become a file.");
    if (options) check(options->get_TransportType(&transport));
    if (options) check(options->get_FormatProperties(properties.out()));
    return layerFile(format, *layer, name, properties.get(), scratchFolder(), transport).copyTo(result);
  });
}

// Without the rows: what the value's table looks like.
ComPtr<IGPValue> describedRecords(IGPValue* value, ITable* table) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<IDETable> element;
  if (value) utilities->DecodeDETable(value, element.out());
  const auto features = query<IDEFeatureClass>(element);
  const bool hasShapes = query<IGPFeatureLayer>(value) || features;
  const auto made = create<IGPRecordSet>(hasShapes ? CLSID_GPFeatureRecordSetLayer : CLSID_GPRecordSet);
  if (!made) throw E_FAIL;
  if (table) {
    InitializeRecordSet(made.get(), value, false);
  } else if (element) {
    ComPtr<IFields> fields;
    check(element->get_Fields(fields.out()));
    if (fields) check(made->putref_RecordSet(emptyRecords(fields.get()).get()));
    nameFields(*made, element.get(), features.get());
  }
  return query<IGPValue>(made);
}

}  // namespace

HRESULT GetWorkspacePath(BSTR* path) {
  if (!path) return E_POINTER;
  const String workspace = scratchWorkspace();
  return workspace.IsEmpty() ? S_OK : answerText(workspace.view(), path);
}

HRESULT TableToGPRecordSet(ITable* table, IQueryFilter* filter, std::int32_t maxRecords, IGPValue** result) {
  if (!table || !result) return E_POINTER;
  *result = nullptr;
  return answer([&] {
    const auto features = query<IFeatureClass>(table);
    const auto made = create<IGPRecordSet>(features ? CLSID_GPFeatureRecordSetLayer : CLSID_GPRecordSet);
    if (!made) throw E_FAIL;
    const std::int32_t count = maxRecords < 0 ? 0 : GetTableRowCount(table, filter, nullptr, nullptr);
    if (count < 0) throw Failure{E_FAIL, L"The rows of the result cannot be counted."};
    if (maxRecords >= 0 && count > maxRecords) {
      ComPtr<IFields> fields;
      check(table->get_Fields(fields.out()));
      check(made->put_ExceededTransferLimit(VARIANT_TRUE));
      check(made->putref_RecordSet(emptyRecords(fields.get()).get()));
    } else {
      check(made->putref_RecordSet(copyRecords(*table, filter).get()));
    }
    nameFields(*made, table, features.get());
    return query<IGPValue>(made).copyTo(result);
  });
}

HRESULT DataElementToRecordSet(IGPTool* tool, IGPParameter* parameter, IGPValue* value, bool loadData,
                               IGPResultOptions2* options, std::int32_t maxRecords, ICompositeLayer* group,
                               IGPValue** result) {
  if (!result) return E_POINTER;
  *result = nullptr;
  const LayerFormat* const format = wantedFormat(options);
  if (format && (query<IGPFeatureLayer>(value) || query<IDEFeatureClass>(value)))
    return layerFileOf(*format, tool, parameter, value, options, group, result);
  return answer([&]() -> HRESULT {
    ComPtr<ITable> table;
    ComPtr<IQueryFilter> filter;
    const auto source = isFilled(value) ? resolvedValue(value, currentEnvironments().get()) : nullptr;
    if (source) {
      const HRESULT hr =
          create<IGPUtilities>(CLSID_GPUtilities)->DecodeTableView(source.get(), table.out(), filter.out());
      if (loadData) check(hr);
    }
    if (!loadData || !source) return describedRecords(value, table.get()).copyTo(result);
    if (!table) return E_FAIL;
    RETURN_IF_FAILED(TableToGPRecordSet(table.get(), filter.get(), maxRecords, result));
    SetLayerDrawingDescription(*result, tool, parameter, group, source.get());
    return S_OK;
  });
}

HRESULT DataElementToRasterData(IGPTool* tool, IGPParameter* parameter, IGPValue* value, bool loadData,
                                IGPResultOptions2* options, ICompositeLayer* group, IGPValue** result) {
  if (!result) return E_POINTER;
  *result = nullptr;
  if (const LayerFormat* const format = wantedFormat(options))
    return layerFileOf(*format, tool, parameter, value, options, group, result);
  return answer([&]() -> HRESULT {
    const auto made = create<IGPRasterData>(CLSID_GPRasterData);
    if (!made) return E_FAIL;
    if (loadData && isFilled(value)) {
      const auto source = resolvedValue(value, currentEnvironments().get());
      ComPtr<ISpatialReference> reference;
      ComPtr<IGDSData> data;
      if (options) check(options->get_OutputSpatialReference(reference.out()));
      const String file = placeFile(scratchFolder(), baseNameOf(source.get()), L"tif", [&](const String& to) {
        const FileSystemPath path(to);
        check(LoadRasterData(source.get(), path.GetPath(), path.GetFile(), L"TIFF", qiroGDSTransportTypeUrl,
                             reference.get(), made.get()));
      });
      check(made->get_Data(data.out()));
      check(data->put_URL(file));
      SetLayerDrawingDescription(query<IGPValue>(made).get(), tool, parameter, group, source.get());
    }
    return query<IGPValue>(made).copyTo(result);
  });
}

HRESULT DataElementToKML(IGPTool* tool, IGPParameter* parameter, IGPValue* value, IGPResultOptions2* options,
                         ICompositeLayer* group, IGPValue** result) {
  return layerFileOf(kKml, tool, parameter, value, options, group, result);
}
HRESULT DataElementToLayerPackage(IGPTool* tool, IGPParameter* parameter, IGPValue* value,
                                  IGPResultOptions2* options, ICompositeLayer* group, IGPValue** result) {
  return layerFileOf(kPackage, tool, parameter, value, options, group, result);
}

HRESULT DataElementToDataFile(IGPValue* value, bool loadData, IGPValue** result) {
  if (!value || !result) return E_POINTER;
  *result = nullptr;
  return answer([&]() -> HRESULT {
    const auto made = create<IGPDataFile>(CLSID_GPDataFile);
    if (!made) return E_FAIL;
    if (loadData) {
      const auto source = resolvedValue(value, currentEnvironments().get());
      check(LoadDataFile(source.get(), qiroGDSTransportTypeUrl, made.get()));
    } else if (const auto element = query<IDataElement>(value)) {
      BString name;
      ComPtr<IGPDataType> type;
      check(element->get_Name(name.out()));
      value->get_DataType(type.out());
      const String typeName = dataTypeName(type.get());
      check(made->put_Name(name));
      check(made->put_FileName(name));
      if (!typeName.IsEmpty()) check(made->put_DataTypeName(typeName));
    }
    return query<IGPValue>(made).copyTo(result);
  });
}

}  // namespace qiro::GPServerUtil
