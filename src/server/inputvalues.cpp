// What clients send, as inputs of a tool.
#include <algorithm>

#include "platform/carto/layer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/recordset.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/tables.h"
#include "platform/gp/utilities.h"
#include "platform/text/catalogpath.h"
#include "platform/text/errortext.h"
#include "qiro/server/toolvalues.h"
#include "src/server/publishedfolder.h"
#include "src/server/receivedfiles.h"
#include "src/server/recordvalue.h"
#include "src/server/servicecontext.h"
#include "src/server/valuelists.h"

namespace qiro::GPServerUtil {
namespace {

thread_local std::vector<String> clientFolders;

std::vector<String> allowedFolders() {
  std::vector<String> folders = clientFolders;
  folders.push_back(scratchWorkspace());
  return folders;
}

template <class Visit>
void eachMember(IGPMultiValue* list, const Visit& visit) {
  std::int32_t count = 0;
  if (list) list->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPValue> member;
    if (SUCCEEDED(list->get_Value(i, member.out()))) visit(member.get());
  }
}

// A value may stand for data in many ways; each path in it is looked at.
template <class Visit>
void eachDataPath(IGPValue* value, const Visit& visit) {
  BString path;
  if (const auto list = query<IGPMultiValue>(value)) {
    eachMember(list.get(), [&](IGPValue* member) { eachDataPath(member, visit); });
  } else if (const auto table = query<IGPValueTable>(value)) {
    std::int32_t records = 0;
    table->get_RecordCount(&records);
    for (std::int32_t i = 0; i < records; ++i) {
      ComPtr<IArray> cells;
      if (SUCCEEDED(table->GetRecord(i, cells.out())))
        for (const auto& cell : elementsOf<IGPValue>(cells)) eachDataPath(cell.get(), visit);
    }
  } else if (const auto element = query<IDataElement>(value)) {
    if (SUCCEEDED(element->get_CatalogPath(path.out()))) visit(path.c_str());
  } else if (query<IGPLayer>(value) || query<IGPTableView>(value)) {
    visit(textOf(value));
  }
}

bool isKnownLayer(const String& name) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<ILayer> layer;
  ComPtr<IUnknown> table;
  if (utilities)
    utilities->FindLayer(name, layer.out(), nullptr), utilities->FindTableView(name, table.out(), nullptr);
  return layer || table;
}

bool isOffered(const String& text, IGPParameter* parameter) {
  ComPtr<IGPValue> value;
  ComPtr<IGPDomain> domain;
  if (!parameter) return false;
  parameter->get_Value(value.out()), parameter->get_Domain(domain.out());
  if (value && textOf(value.get()) == text) return true;
  const auto choices = query<IGPCodedValueDomain>(domain);
  std::int32_t count = 0;
  if (choices) choices->get_CodeCount(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPValue> code;
    if (SUCCEEDED(choices->get_Value(i, code.out())) && textOf(code.get()) == text) return true;
  }
  return false;
}

// Layer files and connection files lie in one place and lead to data in any other.
bool leadsElsewhere(const String& path) {
  String plain(path);
  plain.Replace(L'\\', L'/');
  return plain.EndsWithNoCase(L".lyr") || plain.EndsWithNoCase(L".pld") || plain.FindNoCase(L".pld/") >= 0;
}

// The members of a list, as they were written.
std::vector<String> piecesOf(const String& text, IGPValue* value) {
  const auto texts = query<IGPMultiValue>(value) ? dataTypeByName(L"GPMultiValue(GPString)") : nullptr;
  ComPtr<IGPValue> pieces;
  std::vector<String> all = {text};
  if (!texts || FAILED(texts->CreateValue(text, pieces.out()))) return all;
  eachMember(query<IGPMultiValue>(pieces).get(), [&](IGPValue* piece) { all.push_back(textOf(piece)); });
  return all;
}

void refuseForeignData(IGPValue* value, const String& text, IGPParameter* parameter) {
  if (isOffered(text, parameter)) return;
  const LocalFiles allowed = LocalFiles::below(allowedFolders());
  const auto refuse = [&](const String& path) {
    if (path.IsEmpty() || isKnownLayer(path) || (allowed.allow(path) && !leadsElsewhere(path))) return;
    throw Failure{E_ACCESSDENIED, L"The service takes no data by the path '" + path.str() + L"'."};
  };
  eachDataPath(value, refuse);
  // Extents, cell sizes and coordinate systems may be given as those of some data. Record sets bring their
  // rows.
  if (query<IGPString>(value) || query<IGPRecordSet>(value)) return;
  for (const String& piece : piecesOf(text, value))
    if (Place::at(piece, scratchWorkspace()).kind() != DataKind::nothing) refuse(piece);
}

String nameOfHeldElement(IGPParameter* parameter) {
  ComPtr<IGPValue> value;
  BString name;
  if (parameter) parameter->get_Value(value.out());
  if (const auto element = query<IDataElement>(value)) element->get_Name(name.out());
  return name.c_str();
}

// The first name that there is: that of the value, of what the parameter holds, of the parameter.
String nameFor(const String& sent, IGPParameter* parameter) {
  BString own;
  if (parameter) parameter->get_Name(own.out());
  for (const String& name : {sent, nameOfHeldElement(parameter), String(own.c_str())})
    if (!name.IsEmpty()) return plainFileName(name, L"temp");
  return L"temp";
}

// A place of its own for each file, also for two that were sent under one name.
FreePlace placeFor(const String& name, const String& extension) {
  if (scratchWorkspace().IsEmpty())
    throw Failure{E_FAIL, L"The service has no scratch workspace for the files of its clients."};
  const FileSystemPath file(name);
  return {scratchFolder(), file.GetBaseName(), extension.IsEmpty() ? file.GetExtension(false) : extension};
}

// A parameter for the members of a list.
ComPtr<IGPParameter> memberParameter(IGPParameter* parameter, IGPDataType* type) {
  const auto made = create<IGPParameterEdit>(CLSID_GPParameter);
  if (!made) throw E_FAIL;
  if (parameter) {
    BString name, displayName;
    ComPtr<IGPDomain> domain;
    ComPtr<IEnumBSTR> dependencies;
    check(parameter->get_Name(name.out()));
    check(parameter->get_DisplayName(displayName.out()));
    check(parameter->get_Domain(domain.out()));
    check(parameter->get_ParameterDependencies(dependencies.out()));
    check(made->put_Name(name));
    check(made->put_DisplayName(displayName));
    check(made->putref_Domain(domain.get()));
    if (dependencies) check(made->put_ParameterDependencies(dependencies.get()));
  }
  if (type) check(made->putref_DataType(type));
  return query<IGPParameter>(made);
}

ComPtr<IGPDataType> memberTypeOf(IGPParameter* parameter) {
  ComPtr<IGPValue> value;
  ComPtr<IGPDataType> type, member;
  if (parameter) parameter->get_Value(value.out()), parameter->get_DataType(type.out());
  if (const auto list = query<IGPMultiValue>(value)) list->get_MemberDataType(member.out());
  if (const auto listType = query<IGPMultiValueType>(type); listType && !member)
    listType->get_MemberDataType(member.out());
  return member;
}

template <class Value, class Convert>
HRESULT asElement(Value* value, IGPParameter* parameter, Convert convert, IGPValue** result) {
  ComPtr<IDataElement> element;
  RETURN_IF_FAILED(convert(value, parameter, element.out()));
  return query<IGPValue>(element).copyTo(result);
}

}  // namespace

ClientFolders::ClientFolders(std::vector<String> folders)
    : outer_(std::exchange(clientFolders, std::move(folders))) {}
ClientFolders::~ClientFolders() { clientFolders = std::move(outer_); }

HRESULT SetInputValues(IMdProcess* process, IGPValues* values) {
  if (!process || !values) return E_POINTER;
  ComPtr<IArray> parameters;
  RETURN_IF_FAILED(process->get_Parameters(parameters.out()));
  std::int32_t next = 0;
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    auto direction = qiroGPParameterDirectionInput;
    if (!parameter || FAILED(parameter->get_Direction(&direction)) ||
        direction != qiroGPParameterDirectionInput)
      continue;
    ComPtr<IGPValue> sent, value;
    BString name;
    takeErrorText();  // what others have left says nothing about this value
    RETURN_IF_FAILED(values->get_Element(next++, sent.out()));
    RETURN_IF_FAILED(parameter->get_Name(name.out()));
    HRESULT taken = GetInputValue(sent.get(), parameter.get(), parameters.get(), value.out());
    if (SUCCEEDED(taken) && value) taken = process->PutValue(name, value.get());
    if (FAILED(taken))
      return explain(taken, L"'" + textOf(sent.get()).str() + L"' is no value for the parameter '" +
                                std::wstring(name.view()) + L"'.");
  }
  return S_OK;
}

HRESULT GetInputValue(IGPValue* value, IGPParameter* parameter, IArray* parameters, IGPValue** result) {
  if (!result) return E_POINTER;
  *result = nullptr;
  if (!value) return S_OK;
  if (const auto raster = query<IGPRasterData>(value))
    return asElement(raster.get(), parameter, RasterDataToDataElement, result);
  if (const auto file = query<IGPDataFile>(value))
    return asElement(file.get(), parameter, DataFileToDataElement, result);
  if (query<IGPString>(value)) return StringToValue(value, parameter, parameters, result);
  return answer([&]() -> HRESULT {
    if (const auto list = query<IGPMultiValue>(value)) {
      const auto type = memberTypeOf(parameter);
      const auto member = memberParameter(parameter, type.get());
      const auto convert = [&](const ComPtr<IGPValue>& sent) {
        ComPtr<IGPValue> converted;
        check(GetInputValue(sent.get(), member.get(), parameters, converted.out()));
        return converted;
      };
      return convertList(*list, type.get(), convert).copyTo(result);
    }
    if (const auto rows = withLayerRows(value)) return rows.copyTo(result);
    refuseForeignData(value, textOf(value), parameter);
    return ComPtr<IGPValue>(value).copyTo(result);
  });
}

HRESULT StringToValue(IGPValue* value, IGPParameter* parameter, IArray* parameters, IGPValue** result) {
  if (!result) return E_POINTER;
  *result = nullptr;
  if (!value) return E_FAIL;
  return answer([&]() -> HRESULT {
    const String text = textOf(value);
    ComPtr<IGPValue> made, other;
    if (text.IsEmpty()) {
      ComPtr<IGPDataType> type;
      if (parameter) check(parameter->get_DataType(type.out()));
      check(type ? type->CreateValue(L"", made.out()) : create<IGPValue>(CLSID_GPString).copyTo(made.out()));
      return made ? made.copyTo(result) : E_FAIL;
    }
    const auto geoprocessor = currentGeoprocessor();
    const auto texts = query<IGeoprocessorExecution>(geoprocessor);
    if (!texts) return E_FAIL;
    check(texts->CreateValue(value, text, parameter, made.out()));
    if (!made) return reportError(E_FAIL, L"'" + text.str() + L"' is no value for this parameter.");
    if (const auto rows = withLayerRows(made.get())) return rows.copyTo(result);
    refuseForeignData(made.get(), text, parameter);
    const HRESULT substituted = geoprocessor->SubstituteValue(made.get(), parameters, parameter, other.out());
    return (substituted == S_OK && other ? other : made).copyTo(result);
  });
}

HRESULT RasterDataToDataElement(IGPRasterData* value, IGPParameter* parameter, IDataElement** element) {
  if (!value || !element) return E_POINTER;
  *element = nullptr;
  return answer([&] {
    BString format;
    check(value->get_Format(format.out()));
    const FreePlace place = placeFor(nameFor(L"", parameter), plainExtension(format.c_str()));
    return placeRasterData(*value, place, LocalFiles::below(allowedFolders())).copyTo(element);
  });
}

HRESULT DataFileToDataElement(IGPDataFile* value, IGPParameter* parameter, IDataElement** element) {
  if (!value || !element) return E_POINTER;
  *element = nullptr;
  return answer([&] {
    BString name, url;
    ComPtr<IGDSData> data;
    check(value->get_Name(name.out()));
    check(value->get_Data(data.out()));
    if (data) check(data->get_URL(url.out()));
    const String sent = name.IsEmpty() ? fileNameIn(url.c_str()) : String(name.c_str());
    return placeDataFile(*value, placeFor(nameFor(sent, parameter), L""), LocalFiles::below(allowedFolders()))
        .copyTo(element);
  });
}

HRESULT RecordSetToDataElement(IGPRecordSet* value, IGPParameter* parameter, IDataElement** element) {
  if (!value || !element) return E_POINTER;
  *element = nullptr;
  return answer([&]() -> HRESULT {
    const FileSystemPath name(nameFor(L"", parameter));
    GPCatalogPath place(scratchWorkspace());
    const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    ComPtr<IRecordSet> records;
    ComPtr<IWorkspace> workspace;
    ComPtr<IDataset> saved;
    ComPtr<IName> fullName;
    if (place.IsEmpty() || !factory || !utilities) return E_FAIL;
    if (place.GetExtension().CompareNoCase(L".gdb") == 0) place = GPCatalogPath(scratchFolder());
    place.AppendFile(L"scratch.gdb");
    if (FAILED(factory->OpenFromFile(place, 0, workspace.out())) || !workspace) return E_FAIL;
    check(value->get_RecordSet(records.out()));
    const auto writer = query<IRecordSetExport>(records);
    if (!writer) return E_FAIL;
    check(writer->SaveAsTable(workspace.get(), name.GetBaseName(), saved.out()));
    check(saved->get_FullName(fullName.out()));
    return utilities->MakeDataElementFromName(fullName.get(), element);
  });
}

}  // namespace qiro::GPServerUtil
