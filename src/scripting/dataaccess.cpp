// Questions of a script about data: whether it is there, what it is, whether it can be locked.
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/reader.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/rastervalues.h"
#include "platform/gp/valuetext.h"
#include "platform/text/errortext.h"
#include "platform/text/texttools.h"
#include "platform/text/told.h"
#include "qiro/scripting/schemalock.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/scripting/describe/gpdescribedata.h"
#include "src/scripting/pipe/work.h"
#include "src/scripting/rows/gpenumobject.h"
#include "src/scripting/values/parametervalues.h"
#include "src/utilities/variabletexts.h"

namespace qiro {
namespace {

// Empty for an argument that has no text.
String textOf(VARIANT* argument) {
  String text;
  scripting::takeText(argument, text);
  return text;
}

// A text as it is, and null for anything else. Whoever only looks for data need not open and describe it,
// which on a server takes a look at every shape.
ComPtr<IGPValue> nameOfData(VARIANT* data, IGPEnvironmentManager* settings) {
  const String text = data && data->vt == VT_BSTR ? textOfPiece(textOf(data)) : String();
  const String name = withVariables(text, settings);
  const auto value = name.IsEmpty() ? nullptr : create<IGPString>(CLSID_GPString);
  return value && SUCCEEDED(value->put_Value(name)) ? query<IGPValue>(value) : nullptr;
}

// Where the workspace has data of the type under the name, whatever else is called so; empty for nowhere.
String pathOfType(IGPDataType* type, const String& name, IGPEnvironmentManager* settings) {
  ComPtr<IGPValue> wanted;
  if (name.IsEmpty() || FAILED(type->CreateValue(name, wanted.out()))) return {};
  const String workspace = GPFunctionBase::GetCurrentWorkspace(settings);
  return catalogPathOf(Place::at(name, workspace, kindOfElement(wanted.get())).existing().get());
}

// Objects that can be described although nothing is found behind them.
bool standsForItself(const VARIANT& data) {
  return data.vt == VT_UNKNOWN && (query<IDataElement>(data.punkVal) || query<IGPLayer>(data.punkVal) ||
                                   query<IGPTableView>(data.punkVal) || query<IGPParameter>(data.punkVal));
}

// As the output of a tool, which was described before there was any.
bool onlyNamesData(IGPValue* value) {
  const auto element = query<IDataElement>(value);
  return element &&
         (query<IDETable>(element) || query<IDEGeoDataset>(element) || query<IDEWorkspace>(element)) &&
         !told(element, &IDataElement::get_FullPropsRetrieved);
}

}  // namespace

// Opening it tells best what is wrong with it.
HRESULT GpScriptBase::noSuchData(VARIANT* data) const {
  RETURN_IF_FAILED(checkHost());
  const String name = textOf(data);
  ComPtr<IUnknown> opened;
  if (name.IsEmpty()) return reportError(E_FAIL, L"The argument names no data.");
  takeErrorText();
  if (m_utilities)
    m_utilities->OpenDatasetFromPath(withVariables(textOfPiece(name), m_environmentManager.get()),
                                     opened.out());
  const String why = takeErrorText();
  if (!why.IsEmpty()) return reportError(E_FAIL, why.view());
  return reportError(
      E_FAIL,
      L"'" + name.str() + (opened ? L"' is data of another type." : L"' does not exist, or cannot be read."));
}

// The data type is named without its "DE"; none, or an unknown one, takes whatever the text names. All that lies on a
// disk is a file, too.
ComPtr<IGPValue> GpScriptBase::valueOfArgument(VARIANT* data, VARIANT* dataType) {
  ComPtr<IGPDataType> type;
  ComPtr<IGPValue> value;
  if (const String name = textOf(dataType); !name.IsEmpty()) GetDataType(name, type.out());
  const bool isFile = dataTypeName(type.get()) == L"DEFile";
  Variant2GPValue(data, isFile ? type.get() : nullptr, value.out());
  const auto name = nameOfData(data, m_environmentManager.get());
  const bool isLayer = query<IGPLayer>(value) || query<IGPTableView>(value);
  const auto isMeant = [&](const ComPtr<IGPValue>& each) {
    return each && acceptsValue(type.get(), each.get()) &&
           !(name && isLayer && exist(each.get()) == S_FALSE);  // its data may be gone
  };
  if (!type || isFile || !value || isMeant(value)) return value;
  // Where rows are selected "lots.shp" means their layer, and is a shapefile still.
  ComPtr<IDataElement> shown;
  const KeptError quiet;
  if (isLayer && m_utilities) m_utilities->DecodeDataElement(value.get(), shown.out());
  if (const auto element = query<IGPValue>(shown); isMeant(element)) return element;
  // A layer of the open map may be called as other data is, and a folder as the shapefile beside it.
  Variant path(pathOfType(type.get(), textOf(name.get()), m_environmentManager.get()));
  Variant2GPValue(&path, nullptr, value.out());
  return value && acceptsValue(type.get(), value.get()) ? value : nullptr;
}

HRESULT GpScriptBase::Exists(VARIANT* data, VARIANT* dataType, VARIANT_BOOL* exists) {
  if (!exists) return E_POINTER;
  const auto name = nameOfData(data, m_environmentManager.get());
  const bool isAnyKind = textOf(dataType).IsEmpty();
  const auto value = name && isAnyKind ? name : valueOfArgument(data, dataType);
  HRESULT found = exist(value.get());
  // What others keep for themselves has no type for now: it is opened, which waits for them or tells of them.
  if (!value && name && (found = exist(name.get())) == S_OK) {
    ComPtr<IUnknown> opened;
    found = m_utilities ? m_utilities->OpenDatasetFromPath(textOf(name.get()), opened.out()) : S_OK;
    if (found != E_LOCKED_BY_OTHERS) takeErrorText(), found = exist(valueOfArgument(data, dataType).get());
  }
  *exists = toVariantBool(found == S_OK);
  return FAILED(found) ? found : checkHost();
}

HRESULT GpScriptBase::exist(IGPValue* value) { return value ? work<PipeOperation::exists>(value) : S_FALSE; }

HRESULT GpScriptBase::RefreshCatalog(VARIANT* data) {
  ComPtr<IDataElement> element;
  Variant2DataElement(data, element.out());
  if (!element) return noSuchData(data);
  work<PipeOperation::refreshCatalog>(element.get());
  return checkHost();
}

HRESULT GpScriptBase::GetDataElement(VARIANT* data, VARIANT* dataType, IDataElement** element) {
  if (!element) return E_POINTER;
  *element = nullptr;
  const auto value = valueOfArgument(data, dataType);
  ComPtr<IDataElement> found = query<IDataElement>(value);
  if (!value || !m_utilities) return noSuchData(data);
  if (!found) m_utilities->DecodeDataElement(value.get(), found.out());
  return found ? found.copyTo(element) : noSuchData(data);
}

HRESULT GpScriptBase::Describe(VARIANT* data, VARIANT* dataType, IGpDescribeData** description) {
  if (!description) return E_POINTER;
  *description = nullptr;
  auto value = valueOfArgument(data, dataType);
  const bool isGiven = value && standsForItself(*data);
  const HRESULT found = isGiven ? S_OK : exist(value.get());
  if (found != S_OK) return FAILED(found) ? found : noSuchData(data);
  // A table of another owner, by its short name, stays a mere text at first; so does what is there and cannot be
  // opened, and then the second look says why.
  if (query<IGPString>(value)) {
    ComPtr<IDETable> table;
    RETURN_IF_FAILED(decodeTable(data, table));
    value = query<IGPValue>(table);
  }
  if (!isGiven && onlyNamesData(value.get())) {
    ComPtr<IDataElement> whole;
    const String path = textOf(value.get());
    RETURN_IF_FAILED(work<PipeOperation::makeDataElement>(path.c_str(), whole.out()));
    RETURN_IF_FAILED(whole->put_CatalogPath(path));  // short, as scripts use it for the next output
    value = query<IGPValue>(whole);
  }
  const auto made = make<GpDescribeData>(value.get());
  made->SetScriptVersion(m_scriptVersion);
  if (hasHost()) made->SetPipe(this);
  return made.copyTo(description);
}

HRESULT GpScriptBase::decodeTable(VARIANT* data, ComPtr<IDETable>& table) {
  ComPtr<IGPValue> value;
  Variant2GPValue(data, nullptr, value.out());
  const HRESULT hr = DecodeDETable(value.get(), table.out());
  if (table) return S_OK;
  const String why = FAILED(hr) ? takeErrorText() : String();
  return why.IsEmpty() ? noSuchData(data) : reportError(hr, why.view());
}

HRESULT GpScriptBase::ListFields(VARIANT* data, VARIANT* wildCard, VARIANT* fieldType, IGpEnumObject** list) {
  if (!list) return E_POINTER;
  *list = nullptr;
  ComPtr<IDETable> table;
  ComPtr<IFields> fields;
  RETURN_IF_FAILED(decodeTable(data, table));
  RETURN_IF_FAILED(table->get_Fields(fields.out()));
  const auto made = make<GpEnumObject>();
  RETURN_IF_FAILED(made->SetFields(fields.get(), textOf(wildCard).c_str(), textOf(fieldType).c_str()));
  return made.copyTo(list);
}

// A table that travels leaves its indexes behind; its description has them.
HRESULT GpScriptBase::ListIndexes(VARIANT* data, VARIANT* wildCard, IGpEnumObject** list) {
  if (!list) return E_POINTER;
  *list = nullptr;
  ComPtr<IGpDescribeData> description;
  Variant all;
  const String pattern = textOf(wildCard);
  const auto matching = create<IArray>(CLSID_Array);
  if (!matching || !m_utilities) return E_FAIL;
  RETURN_IF_FAILED(Describe(data, nullptr, description.out()));
  RETURN_IF_FAILED(description->Describe(L"Indexes", all.out()));
  const auto indexes = query<IGpEnumObject>(all.object());
  for (ComPtr<IDispatch> item; indexes && indexes->Next(item.out()) == S_OK;) {
    BString name;
    if (const auto index = query<IGpDescribeIndex>(item)) index->get_Name(name.out());
    if (pattern.IsEmpty() || m_utilities->MatchesWildCard(pattern, name) == S_OK) matching->Add(item.get());
  }
  const auto made = make<GpEnumObject>();
  RETURN_IF_FAILED(made->SetArray(matching.get()));
  return made.copyTo(list);
}

HRESULT GpScriptBase::Open(IGPValue* value, IUnknown** object) {
  return work<PipeOperation::open>(value, object);
}

HRESULT GpScriptBase::OpenFromLocation(const wchar_t* path, IUnknown** object) {
  if (!object) return E_POINTER;
  *object = nullptr;
  if (m_geoProcessor && SUCCEEDED(m_geoProcessor->OpenLocation(path, object)) && *object) return S_OK;
  return SUCCEEDED(work<PipeOperation::openLocation>(path, object)) && *object ? S_OK : E_FAIL;
}

const wchar_t* testSchemaLock(IUnknown* data) {
  const auto lock = query<ISchemaLock>(data);
  if (!lock) return L"ERROR";
  if (FAILED(lock->ChangeSchemaLock(qiroExclusiveSchemaLock))) return L"FALSE";
  lock->ChangeSchemaLock(qiroSharedSchemaLock);
  return L"TRUE";
}

HRESULT GpScriptBase::TestSchemaLock(const wchar_t* given, BSTR* answer) {
  if (!given || !*given) return answerText(L"ERROR", answer);
  const String path = withVariables(given, m_environmentManager.get());
  ComPtr<IUnknown> data;
  String tested;
  if (hasHost() && lockByHost(path, tested)) return answerText(tested.view(), answer);
  ComPtr<IName> name;
  work<PipeOperation::nameOfLocation>(path, name.out());
  if (name && isBeingChanged(Place::of(name.get()))) return answerText(L"FALSE", answer);
  work<PipeOperation::openDataset>(path, data.out());
  if (!data) {
    ComPtr<IWorkspace> workspace;
    Variant place(path);
    GetWorkspace(&place, workspace.out());
    data = query<IUnknown>(workspace);
  }
  return answerText(testSchemaLock(data.get()), answer);
}

HRESULT GpScriptBase::CreateGpNetCDFWorkspaceObj(const wchar_t* path, IGPNetCDFWorkspace** value) {
  if (!path || !value) return E_POINTER;
  *value = nullptr;
  const auto factory = create<IWorkspaceFactory>(CLSID_NetCDFWorkspaceFactory);
  ComPtr<IWorkspace> workspace;
  if (!factory || FAILED(factory->OpenFromFile(path, 0, workspace.out()))) return E_FAIL;
  const auto made = create<IGPNetCDFWorkspace>(CLSID_GPNetCDFWorkspace);
  const auto netcdf = query<INetCDFWorkspace>(workspace);
  if (!made || !netcdf || FAILED(made->putref_NetCDFWorkspace(netcdf.get()))) return E_FAIL;
  return made.copyTo(value);
}

// What the host's tools made in its memory can be locked there alone. False: the host does not tell.
bool GpScriptBase::lockByHost(const wchar_t* path, String& answer) {
  ComPtr<IName> name;
  Variant tested;
  if (FAILED(work<PipeOperation::nameOfLocation>(path, name.out())) || !name) return false;
  if (m_operations->describe(name.get(), kSchemaLockProperty, tested.out()) == S_OK) answer = tested.text();
  return !answer.IsEmpty();
}

}  // namespace qiro
