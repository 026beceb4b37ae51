/*
 * Converts values between the form that tools work with and the form in which a service sends
 * them. On the way in, convertInput packs rasters, files and rows into transport values; on the
 * way out, ConvertOutputValue places received rasters and files in a folder and returns data
 * elements. Lists are converted member by member through the same functions. In several
 * conversions S_OK with a null result means that there was nothing to convert, so callers test
 * both the code and the pointer.
 */
#include "qiro/server/clientvalues.h"

#include "platform/carto/layer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/recordset.h"
#include "platform/geometry/spatialreference.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/rastervalues.h"
#include "platform/gp/utilities.h"
#include "platform/gp/valuetext.h"
#include "platform/os/files.h"
#include "platform/os/newfolder.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "qiro/server/drawing.h"
#include "qiro/server/filevalues.h"
#include "qiro/server/recordsets.h"
#include "src/server/publishedfolder.h"
#include "src/server/receivedfiles.h"
#include "src/server/recordvalue.h"
#include "src/server/servicecontext.h"
#include "src/server/valuelists.h"

namespace qiro::GPServerUtil {
namespace {

// Base name of raster files in both directions, for the scratch TIFF of an input and for a
// received output.
constexpr const wchar_t* kRasterName = L"gptmpraster";

// What a parameter's type becomes for a service.
enum class Kind { other, raster, file, features, table };

// The first match wins, so the order is part of the rule: a type that answers both as features and
// as a table is treated as features. Some types are known by name alone.
Kind kindOf(IGPDataType* type) {
  const String name = dataTypeName(type);
  if (query<IGPRasterMemberType>(type) || name == L"GPRasterLayer") return Kind::raster;
  if (query<IGPFileType>(type) || name == L"DEFile") return Kind::file;
  if (query<IGPFeatureLayerType>(type) || query<IGPShapeFileType>(type) || name == L"GPFeatureRecordSetLayer")
    return Kind::features;
  if (query<IGPTableViewType>(type) || query<IDETableType>(type) || query<IGPRecordSetType>(type))
    return Kind::table;
  return Kind::other;
}
// Null for Kind::other; convertInput then leaves a list of such members unconverted.
const wchar_t* transportTypeOf(Kind kind) {
  switch (kind) {
    case Kind::raster:
      return L"GPRasterData";
    case Kind::file:
      return L"GPDataFile";
    case Kind::features:
      return L"GPFeatureRecordSetLayer";
    case Kind::table:
      return L"GPRecordSet";
    default:
      return nullptr;
  }
}

// Takes a list value or a list type. If the object is a list value, its own answer replaces that
// of the type. Null means that the object is no list, which IsDatasetType relies on.
ComPtr<IGPDataType> memberTypeOf(IUnknown* listOrType) {
  auto member = told(listOrType, &IGPMultiValueType::get_MemberDataType);
  if (const auto list = query<IGPMultiValue>(listOrType)) list->get_MemberDataType(member.out());
  return member;
}

using LoadRecords = HRESULT (*)(IGPValue* value, IGPEnvironmentManager* environments, BString& owner,
                                IGPValue** result);
// Fits LoadRecordSet to the LoadRecords signature, without an owner. A value that is a record set
// already gives S_OK and no result; convertInput then goes on with the value itself.
HRESULT loadRows(IGPValue* value, IGPEnvironmentManager* environments, BString&, IGPValue** result) {
  return query<IGPRecordSet>(value) ? S_OK : LoadRecordSet(value, environments, result);
}

// Shared by both public input conversions, which differ in the loader for rows and in what becomes
// of the owner. S_OK with a null result tells the caller to keep the value it has.
HRESULT convertInput(IGPDataType* dataType, IGPValue* value,
                     const ComPtr<IGPEnvironmentManager>& environments, BString& folder, LoadRecords load,
                     BString& owner, IGPValue** result) {
  if (!result) return E_POINTER;
  *result = nullptr;
  if (!dataType || !value) return S_OK;
  return answer([&]() -> HRESULT {
    if (query<IGPMultiValueType>(dataType)) {
      const auto memberType = memberTypeOf(dataType);
      const wchar_t* const transport = transportTypeOf(kindOf(memberType.get()));
      const auto list = query<IGPMultiValue>(value);
      // A list whose members need no transport type stays as it is.
      if (!transport || !list) return S_OK;
      const auto convert = [&](const ComPtr<IGPValue>& member) {
        ComPtr<IGPValue> converted;
        check(
            convertInput(memberType.get(), member.get(), environments, folder, load, owner, converted.out()));
        // A null result means that the member needs no change, so the old one goes into the new
        // list and no position is lost. A failing member, in contrast, ends the whole conversion
        // through check().
        return converted ? converted : member;
      };
      return convertList(*list, dataTypeByName(transport).get(), convert).copyTo(result);
    }
    // Some tools take rasters or features.
    const bool isRaster = !query<IGPFeatureLayer>(value) && !query<IDEFeatureClass>(value);
    const Kind kind = kindOf(dataType);
    switch (kind == Kind::raster && !isRaster ? Kind::features : kind) {
      case Kind::raster: {
        const auto raster = create<IGPRasterData>(CLSID_GPRasterData);
        // The raster is written as a TIFF to a scratch path first, and its contents then travel
        // embedded in the value.
        const GPCatalogPath path(CreateScratchWorkspacePath(folder, kRasterName, L"tif"));
        check(LoadRasterData(value, path.GetPath(), path.GetFile(), L"TIFF", qiroGDSTransportTypeEmbedded,
                             nullptr, raster.get()));
        return query<IGPValue>(raster).copyTo(result);
      }
      case Kind::file: {
        const auto file = create<IGPDataFile>(CLSID_GPDataFile);
        check(LoadDataFile(value, qiroGDSTransportTypeEmbedded, file.get()));
        return query<IGPValue>(file).copyTo(result);
      }
      case Kind::features:
      case Kind::table: {
        ComPtr<IGPValue> rows;
        // An empty value has no rows to load; the null result leaves it as it is.
        if (!isFilled(value)) return S_OK;
        RETURN_IF_FAILED(load(value, environments.get(), owner, rows.out()));
        // The loader may return nothing for a value that can travel already, so withoutPath gets
        // the value itself then. If it changes nothing either, the result is what was loaded,
        // which may be null.
        const auto travelling = withoutPath(rows ? rows.get() : value);
        return (travelling ? travelling : rows).copyTo(result);
      }
      default:
        return S_OK;
    }
  });
}

// Empty for a geodatabase, which holds no files.
String plainFolder(const BString& scratch) {
  const FileSystemPath folder(scratch.c_str());
  String ending = folder.GetExtension();
  ending.MakeLower();
  // The ending is searched, not compared, and in lower case: a folder "scratch.GDB" is no plain
  // folder, while "scratch" is one if it exists.
  const bool isPlain = folder.IsDirectory() && ending.Find(L"mdb") < 0 && ending.Find(L"gdb") < 0;
  return isPlain ? String(folder) : String();
}
String folderForResult(const BString& scratch) {
  const String folder = plainFolder(scratch);
  // Without a plain folder each result gets a new temporary folder, unlike
  // CreateScratchWorkspacePath, which uses the common one.
  return folder.IsEmpty() ? String(newTemporaryFolder()) : folder;
}

// The fields that a client sees of a layer.
ComPtr<IFields> shownFields(ITable& table, bool withShapes, const String& idField, const String& shapeField,
                            IGPFieldInfo* info) {
  ComPtr<IFields> all;
  const auto shown = create<IFieldsEdit>(CLSID_Fields);
  check(table.get_Fields(all.out()));
  for (const ComPtr<IField>& field : elementsOf(all)) {
    BString name;
    auto type = qiroFieldTypeUnknown;
    std::int32_t at = -1;
    VARIANT_BOOL visible = VARIANT_TRUE;
    check(field->get_Name(name.out()));
    check(field->get_Type(&type));
    // Type and name must both match, so another field that merely shares the name is not taken for
    // the ID or the shape.
    const bool isId = type == qiroFieldTypeOID && idField.CompareNoCase(name) == 0;
    const bool isShape = type == qiroFieldTypeGeometry && shapeField.CompareNoCase(name) == 0;
    // Without shapes, geometry columns are dropped, except the one named as the shape field.
    if (type == qiroFieldTypeGeometry && !isShape && !withShapes) continue;
    // ID and shape are not looked up, so hiding them in the layer has no effect: the record set
    // needs them. A field that the layer's information does not know stays visible.
    if (info && !isId && !isShape && SUCCEEDED(info->FindByFieldName(name, &at)) && at >= 0)
      info->get_Visible(at, &visible);
    if (visible) check(shown->AddField(field.get()));
  }
  return query<IFields>(shown);
}

}  // namespace

HRESULT ConvertInputValue(IGPDataType* dataType, IGPValue* value, ComPtr<IGPEnvironmentManager> environments,
                          BString& folder, IGPValue** result) {
  // The loader for this variant does not fill in an owner, so the text is dropped.
  BString owner;
  return convertInput(dataType, value, environments, folder, loadRows, owner, result);
}
HRESULT ConvertInputValue2(IGPDataType* dataType, IGPValue* value, ComPtr<IGPEnvironmentManager> environments,
                           BString& folder, IGPValue** result, BString& owningSystemUrl) {
  return convertInput(dataType, value, environments, folder, LoadRecordSet2, owningSystemUrl, result);
}

// Makes a fresh value of the matching local type; the contents of the old value are not carried
// over. Both results stay null, with S_OK, when there is no local type. The unnamed flag has no
// influence.
HRESULT ConvertDataType(IGPParameterEdit* parameter, IGPValue* value, qiroGPParameterDirection direction,
                        bool, IGPValue** newValue, IGPDataType** newType) {
  if (!newValue || !newType) return E_POINTER;
  *newValue = nullptr, *newType = nullptr;
  if (!value) return S_OK;
  return answer([&]() -> HRESULT {
    if (const auto list = query<IGPMultiValue>(value)) {
      const auto memberType = localTypeFor(memberTypeOf(value).get());
      const auto listType = create<IGPMultiValueType>(CLSID_GPMultiValueType);
      if (!memberType || !listType) return S_OK;
      const auto convert = [&](const ComPtr<IGPValue>& member) {
        ComPtr<IGPValue> converted;
        ComPtr<IGPDataType> type;
        // Each member goes through this function again. Its type is not used, since the list's own
        // member type sets the type of the new list.
        check(ConvertDataType(parameter, member.get(), direction, true, converted.out(), type.out()));
        return converted;
      };
      check(listType->putref_MemberDataType(memberType.get()));
      check(query<IGPDataType>(listType).copyTo(newType));
      return convertList(*list, memberType.get(), convert).copyTo(newValue);
    }
    ComPtr<IGPDataType> type;
    value->get_DataType(type.out());
    const auto local = localTypeFor(type.get());
    if (!local) return S_OK;
    // A file that a tool is going to write needs a place, so an output starts with the text
    // "scratchfile"; other values start empty.
    const bool isNewFile = query<IGPDataFile>(value) && direction == qiroGPParameterDirectionOutput;
    check(local->CreateValue(isNewFile ? L"scratchfile" : L"", newValue));
    return local.copyTo(newType);
  });
}

// Puts what a service returned on disk and gives back a data element. A value that is neither a
// raster nor a file leaves *result null with S_OK. The drawing is filled in for rasters that carry
// one.
HRESULT ConvertOutputValue(IGPValue* value, BString& folder, IGPValue** result,
                           ILayerDrawingDescription** drawing) {
  if (!result || !drawing) return E_POINTER;
  *result = nullptr, *drawing = nullptr;
  return answer([&]() -> HRESULT {
    const Sender service = Sender::service();
    ComPtr<IDataElement> element;
    if (const auto list = query<IGPMultiValue>(value)) {
      const auto memberType = localTypeFor(memberTypeOf(value).get());
      if (!memberType) return S_OK;
      ComPtr<ILayerDrawingDescription> last;
      const auto convert = [&](const ComPtr<IGPValue>& member) {
        ComPtr<IGPValue> converted;
        // Each member overwrites the drawing of the one before, so the list ends up with that of
        // its last member, or with none if that member has none.
        check(ConvertOutputValue(member.get(), folder, converted.out(), last.out()));
        return converted;
      };
      const auto converted = convertList(*list, memberType.get(), convert);
      check(last.copyTo(drawing));
      return converted.copyTo(result);
    }
    if (const auto raster = query<IGPRasterData>(value)) {
      BString format;
      check(raster->get_Format(format.out()));
      // The format comes with the raster from the service, so it is reduced to a plain extension
      // before it becomes part of a path.
      const String extension = plainExtension(format.c_str());
      element = placeRasterData(*raster, {folderForResult(folder), kRasterName, extension}, service);
      if (const auto drawn = query<IGPLayerDescription>(value)) check(drawn->get_DrawingDescription(drawing));
    } else if (const auto file = query<IGPDataFile>(value)) {
      BString name;
      check(file->get_Name(name.out()));
      // The service named it: only the name counts, not where it would lead.
      const GPCatalogPath plain(plainFileName(name.c_str(), L"result"));
      const FreePlace place{folderForResult(folder), plain.GetBaseName(), plain.GetExtension(false)};
      element = placeDataFile(*file, place, service);
    }
    return query<IGPValue>(element).copyTo(result);
  });
}

// A list is named together with its members, as in "GPMultiValue:GPString". Without a value or a
// readable type the answer is S_OK and *name is not written.
HRESULT GetDataType(IGPValue* value, BSTR* name) {
  if (!name) return E_POINTER;
  ComPtr<IGPDataType> type;
  if (!value || FAILED(value->get_DataType(type.out()))) return S_OK;
  const auto member = query<IGPMultiValue>(value) ? memberTypeOf(value) : nullptr;
  const String text = member ? L"GPMultiValue:" + dataTypeName(member.get()) : dataTypeName(type.get());
  return answerText(text.view(), name);
}

HRESULT GetChoiceList(IArray* parameters, IGPParameter* parameter, IGPValue* value, IStringArray** choices,
                      IGPDomain** domain) {
  if (!choices || !domain) return E_POINTER;
  *choices = nullptr, *domain = nullptr;
  const auto member = memberTypeOf(value);
  // Choices are offered for a single text or for a list of texts; other values get S_OK with both
  // results null.
  const bool isText = query<IGPString>(value) || query<IGPStringType>(member);
  const auto geoprocessor = isText ? currentGeoprocessor() : nullptr;
  ComPtr<IGPCodedValueDomain> list;
  std::int32_t count = 0;
  if (!geoprocessor || FAILED(geoprocessor->GetChoices(parameters, parameter, list.out())) || !list)
    return S_OK;
  return answer([&] {
    const auto texts = create<IStringArray>(CLSID_StrArray);
    check(list->get_CodeCount(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IGPValue> code;
      check(list->get_Value(i, code.out()));
      // Codes with an empty text are skipped, so positions in the choices need not match those in
      // the domain.
      if (const String text = textOf(code.get()); !text.IsEmpty()) check(texts->Add(text));
    }
    check(query<IGPDomain>(list).copyTo(domain));
    return texts.copyTo(choices);
  });
}

// Answers yes with S_OK and no with S_FALSE. Both count as success, so callers compare with S_OK
// and do not use SUCCEEDED.
HRESULT IsDatasetType(IGPValue* value) {
  if (query<IGPRecordSet>(value) || query<IGPDataFile>(value) || query<IGPRasterData>(value)) return S_OK;
  ComPtr<IGPDataType> type = memberTypeOf(value);
  if (query<IGPRecordSetType>(type) || query<IGPDataFileType>(type) || query<IGPRasterTransportType>(type))
    return S_OK;
  // For a list the member type decides; the value's own type is asked just when there is no member
  // type.
  if (!type && value) value->get_DataType(type.out());
  VARIANT_BOOL is = VARIANT_FALSE;
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  if (utilities && type) utilities->IsDatasetType(type.get(), &is);
  return is ? S_OK : S_FALSE;
}

HRESULT SetTransportType(const wchar_t* jobId, IGPValue* value, qiroGDSTransportType transport,
                         String& virtualJobDir, String& jobDir, String& virtualOutputDir, String& outputDir,
                         qiroExecutionType execution) {
  return answer([&]() -> HRESULT {
    const auto file = query<IGPDataFile>(value);
    const auto raster = query<IGPRasterData>(value);
    ComPtr<IGDSData> data, embedded;
    // Stands for values without data too, so neither step below runs for them.
    auto current = qiroGDSTransportTypeEmbedded;
    if (file) check(file->get_Data(data.out()));
    if (raster && !data) check(raster->get_Data(data.out()));
    if (data) check(data->get_TransportType(&current));
    // Nothing is done for data that is embedded already, even if an address is wanted. Data behind
    // an address either gets a new address or, in the next step, is fetched and embedded.
    if (current == qiroGDSTransportTypeUrl && transport == qiroGDSTransportTypeUrl)
      check(SetUrl(jobId, data.get(), virtualJobDir, virtualOutputDir, outputDir, execution));
    if (current == qiroGDSTransportTypeUrl && transport == qiroGDSTransportTypeEmbedded) {
      check(EmbedData(data.get(), virtualJobDir, jobDir, virtualOutputDir, outputDir, embedded.out()));
      // Data was found, so the value is a file or a raster; if it is no file, the raster pointer
      // is valid.
      return file ? file->putref_Data(embedded.get()) : raster->putref_Data(embedded.get());
    }
    // The text of a record set says where its rows came from: a path of this machine is nobody's business.
    BString url;
    const auto named = query<IGPRecordSetUrl>(value);
    if (named) check(named->get_URL(url.out()));
    // A web address stays, and any other text is blanked. A non-empty text can only have come from
    // named, so the pointer is valid here.
    return url.IsEmpty() || isAddress(url.c_str()) ? S_OK : named->put_URL(L"");
  });
}

// Fills a record set from a table or layer, either with copies of the rows that pass the layer's
// filter or with an empty table of the same visible fields. S_FALSE means that there is no table
// behind the value.
HRESULT InitializeRecordSet(IGPRecordSet* recordSet, IGPValue* value, bool withRows) {
  if (!recordSet || !value) return E_POINTER;
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<ITable> table;
  ComPtr<IQueryFilter> filter;
  ComPtr<ILayer> layer;
  if (!utilities || FAILED(utilities->DecodeTableView(value, table.out(), filter.out())) || !table)
    return S_FALSE;
  // May find no layer, as for a plain table; there is then no field information that could hide
  // fields.
  utilities->DecodeLayer(value, layer.out());
  return answer([&] {
    const auto shapes = query<IGPFeatureRecordSetLayer>(recordSet);
    // Shapes need both sides: a record set that can hold them and a table that is a feature class.
    // Otherwise no shape field is named.
    const auto features = shapes ? query<IFeatureClass>(table) : nullptr;
    BString id, shape;
    check(table->get_OIDFieldName(id.out()));
    if (features) check(features->get_ShapeFieldName(shape.out()));
    if (withRows) {
      check(recordSet->putref_RecordSet(copyRecords(*table, filter.get()).get()));
    } else {
      const auto info = told(layer, &IFieldInfoHolder::get_FieldInfo);
      const auto records = create<IRecordSetInit>(CLSID_RecordSet);
      const auto fields =
          shownFields(*table, static_cast<bool>(shapes), id.c_str(), shape.c_str(), info.get());
      // The empty table keeps just the fields a client may see, while the copy of the rows above
      // is made without regard to visibility.
      check(records->CreateTable(fields.get()));
      check(recordSet->putref_RecordSet(query<IRecordSet>(records).get()));
    }
    check(recordSet->put_OIDFieldName(id));
    if (features) check(shapes->put_ShapeFieldName(shape));
    if (const auto drawn = query<IGPLayerDescription>(recordSet))
      SetLayerDrawingDescription(drawn.get(), layer.get());
  });
}

// A null reference with S_OK means that the record set has no readable geometry field.
HRESULT GetSRFromRecordSet(IRecordSet* recordSet, ISpatialReference** reference) {
  if (!recordSet || !reference) return E_POINTER;
  *reference = nullptr;
  ComPtr<IFields> fields;
  ComPtr<IField> field;
  ComPtr<IGeometryDef> shapes;
  if (FAILED(recordSet->get_Fields(fields.out())) || !fields) return S_OK;
  const std::int32_t index = GetGeometryFieldId(fields.get());
  if (index < 0 || FAILED(fields->get_Field(index, field.out())) ||
      FAILED(field->get_GeometryDef(shapes.out())) || !shapes)
    return S_OK;
  shapes->get_SpatialReference(reference);
  // Shapes without a reference get an unknown coordinate system, so that callers can tell them
  // from a table without shapes.
  if (!*reference) create<ISpatialReference>(CLSID_UnknownCoordinateSystem).copyTo(reference);
  return S_OK;
}

HRESULT ConvertMessages(IJobMessages* jobMessages, IGPMessages** messages) {
  if (!messages) return E_POINTER;
  *messages = nullptr;
  if (!jobMessages) return S_OK;
  return answer([&] {
    // The position is the type of the job message, the entry that of the new one: type 2 becomes
    // 100. Types outside 1 to 4, such as 7 or -1, become 0.
    constexpr std::int32_t kTypes[] = {0, 50, 100, 101, 200};
    const auto list = create<IGPMessages>(CLSID_GPMessages);
    for (const ComPtr<IJobMessage>& from : elementsOf(jobMessages)) {
      std::int32_t type = 0;
      BString text;
      check(from->get_Type(&type));
      check(from->get_Description(text.out()));
      const auto message = create<IGPMessageEdit>(CLSID_GPMessage);
      check(message->put_Type(static_cast<qiroGPMessageType>(type > 0 && type < 5 ? kTypes[type] : 0)));
      check(message->put_Description(text));
      check(list->Add(query<IGPMessage>(message).get()));
    }
    return list.copyTo(messages);
  });
}

String CreateScratchWorkspacePath(BString& scratchFolder, String baseName, String extension) {
  // A geodatabase or a missing folder cannot take the file, so the common temporary folder is used
  // instead. scratchFolder itself is not changed.
  const String folder = plainFolder(scratchFolder);
  return CreateScratchPath(folder.IsEmpty() ? String(temporaryFolder()) : folder, baseName, extension);
}

}  // namespace qiro::GPServerUtil
