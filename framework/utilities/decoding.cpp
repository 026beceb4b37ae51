// From values to opened data: a value may be a layer, a table view, an element, a layer file or a text.
#include "framework/utilities/catalog.h"
#include "framework/utilities/elements.h"
#include "framework/utilities/gputilities.h"
#include "framework/utilities/layervalue.h"
#include "framework/utilities/namedlayers.h"
#include "framework/utilities/valuebynow.h"
#include "platform/carto/datalinks.h"
#include "platform/carto/joins.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/layerrows.h"
#include "platform/carto/layerwords.h"
#include "platform/carto/selectedrows.h"
#include "platform/com/answer.h"
#include "platform/com/array.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/clientwords.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/recordset.h"
#include "platform/geodatabase/replaceddata.h"
#include "platform/geodatabase/table.h"
#include "platform/geodatabase/tableview.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/servicevalues.h"
#include "platform/raster/raster.h"
#include "platform/raster/rasterdataset.h"
#include "platform/text/errortext.h"
#include "platform/text/told.h"
#include "qiro/copying/areafilters.h"
#include "qiro/toolbase/givenextent.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

ComPtr<IUnknown> layerNamed(const String& name, const Place& data = {}) {
  if (const auto layer = knownLayer(name, data)) return query<IUnknown>(layer);
  return query<IUnknown>(knownTable(name, data));
}

// The data that a layer has open, if it is what the element names: another layer may have the name.
ComPtr<IUnknown> openedBy(IUnknown* layer, IDataElement* element) {
  const auto data = layer ? dataOf(layer) : nullptr;
  BString path;
  if (!data || !element) return data;
  element->get_CatalogPath(path.out());
  // Data of a server without a connection file is known to its layer alone.
  if (path.IsEmpty() && !told(query<IDataElementName>(element), &IDataElementName::get_NameObject))
    return data;
  return Place::of(data.get()) == Place::at(path.c_str(), currentWorkspace()) ? data : nullptr;
}

// What a value stands for: its opened data, and the rows of it that count.
struct DecodedValue {
  ComPtr<IUnknown> data;
  ComPtr<IUnknown> joined;  // what its layer shows where tables are joined to the data; else null
  const ComPtr<IUnknown>& shown() const { return joined ? joined : data; }
  LayerRows rows;
};

// Rows and fields of a layer with joins are those of the join: who leaves it out gets rows that nobody sees.
void takeJoin(IUnknown* layer, DecodedValue& decoded) {
  ComPtr<ITable> table;
  if (const auto display = query<IDisplayTable>(layer)) check(display->get_DisplayTable(table.out()));
  if (query<IRelQueryTable>(table)) decoded.joined = query<IUnknown>(table);
}

// Also one that a file keeps. Null for all other values.
HRESULT findLayerMeant(IGPValue* value, ComPtr<IUnknown>& layer) {
  const String name = textOf(value);
  layer = layerMeantBy(value);
  if (layer || !name.EndsWithNoCase(L".lyr")) return S_OK;
  ComPtr<ILayer> stored;
  RETURN_IF_FAILED(openedLayerFile(fullCatalogPath(name, currentWorkspace()), stored));
  layer = query<IUnknown>(stored);
  return S_OK;
}

// What a layer has joined is known by its names: data without joins stays closed.
bool hasJoins(IUnknown* layer) {
  const auto links = query<IDataLinks>(layer);
  ComPtr<IArray> joined, own;
  std::int32_t count = 0;
  if (!links) return false;
  check(links->get_LinkedNames(qiroDataLinkJoin, joined.out()));
  check(links->get_LinkedNames(qiroDataLinkOwn, own.out()));
  check(joined->get_Count(&count));
  for (const auto& name : elementsOf<IJoinedName>(own)) count += name != nullptr;  // the layer of a join
  return count > 0;
}

// An element is that of a layer's data: with joins the layer shows other fields.
void takeShownFields(IUnknown* layer, ComPtr<IDETable>& element) {
  const KeptError quiet;  // joined data that is not there is the matter of others
  DecodedValue decoded;
  ComPtr<IFields> fields;
  BString id, shape;
  answer([&] {
    if (hasJoins(layer)) takeJoin(layer, decoded);
  });
  const auto joined = query<ITable>(decoded.joined);
  if (!joined || FAILED(joined->get_Fields(fields.out()))) return;
  element = cloneOf(element);
  element->putref_Fields(fields.get());
  if (SUCCEEDED(joined->get_OIDFieldName(id.out()))) element->put_OIDFieldName(id);
  const auto features = query<IFeatureClass>(joined);
  const auto described = query<IDEFeatureClass>(element);
  if (features && described && SUCCEEDED(features->get_ShapeFieldName(shape.out())))
    described->put_ShapeFieldName(shape);
}

HRESULT openElement(IDataElement* element, ComPtr<IUnknown>& data) {
  ComPtr<IName> name;
  BString path;
  if (const auto holder = query<IDataElementName>(element)) holder->get_NameObject(name.out());
  if (name) {
    RETURN_IF_FAILED(ClientWords::refuse(Place::of(name.get())));
    return name->Open(data.out());
  }
  RETURN_IF_FAILED(element->get_CatalogPath(path.out()));
  return openDatasetAt(fullCatalogPath(path.c_str(), currentWorkspace()), data);
}

// A raster has the fields of its attribute table, which belongs to a band.
ComPtr<IDETable> attributesOf(IDataElement* element) {
  const auto bands = query<IDERasterDataset>(element) ? told(element, &IDataElement::get_Children) : nullptr;
  for (const auto& band : elementsOf<IDERasterBand>(bands))
    if (told(band, &IDERasterBand::get_HasTable)) return query<IDETable>(band);
  return nullptr;
}

// The words of a client name no data here.
HRESULT unpack(IGPValue* element, ComPtr<IGPValue>& value) {
  RETURN_IF_FAILED(GPFunctionBase::UnpackGPValue(element, value.out()));
  if (!isForeign(value.get())) return S_OK;
  return reportError(E_ACCESSDENIED, L"'" + textOf(value.get()).str() +
                                         L"' was written by a client, and names no data here.");
}

LayerRows rowsSaidBy(const ComPtr<IGPValue>& value) {
  return {conditionOf(value.get()), selectedRowsOf(value.get())};
}
bool areSame(const ComPtr<IFIDSet>& one, const ComPtr<IFIDSet>& other) {
  return one && other && idsOf(one.get()).list() == idsOf(other.get()).list();
}

// The layer knows when its rows were selected, and in which table. Values that come from another process have their ids
// alone.
void takeKnown(const ComPtr<IFIDSet>& ofLayer, LayerRows& rows) {
  refuseReplaced(ofLayer.get());
  if (areSame(ofLayer, rows.ids)) rows.ids = ofLayer;
}

// What a value asks of the layer in a file comes to what that shows.
LayerRows rowsInFile(IUnknown* stored, const LayerRows& asked) {
  const LayerRows own = rowsOf(stored);
  const String both(own.where == asked.where ? own.where.str()
                                             : bothConditions(own.where.str(), asked.where.str()));
  return {both, own.ids ? own.ids : asked.ids};
}

HRESULT decodeLayerFile(const String& path, DecodedValue& decoded) {
  ComPtr<ILayer> layer;
  RETURN_IF_FAILED(openedLayerFile(path, layer));
  const auto stored = query<IUnknown>(layer);
  RETURN_IF_FAILED(answer([&] { decoded.rows = rowsInFile(stored.get(), decoded.rows); }));
  String reason;
  {
    const KeptError ofOthers;
    decoded.data = dataOf(stored.get());
    if (!decoded.data) reason = takeErrorText();
  }
  if (decoded.data) return answer([&] { takeJoin(stored.get(), decoded); });
  return reportError(E_FAIL, L"The layer file '" + path.str() + L"' names no data that " +
                                 (reason.IsEmpty() ? L"is there." : L"can be opened. " + reason.str()));
}

// An area is given itself or by the environments.
ComPtr<IGeometry> areaIn(IUnknown* areaOfInterest, IUnknown* data) {
  const auto environments = query<IGPEnvironmentManager>(areaOfInterest);
  const auto area = environments ? query<IGeometry>(givenExtentFor(environments.get(), data))
                                 : query<IGeometry>(areaOfInterest);
  const auto features = query<IFeatureClass>(data);
  return area && features ? InNumbersOf(features.get(), area.get()) : area;
}

// A stored value knows which rows were selected when it was made. Whoever selects others in its layer needs not be told
// that they are gone. Where the data cannot be opened now, the layer keeps its rows: without any it would show all later.
void show(IUnknown* layer, const LayerRows& rows) {
  const auto table = query<ITable>(dataOf(layer));
  const auto selected = !table || !rows.ids           ? nullptr
                        : areReplaced(rows.ids.get()) ? lostSelection(rows.ids.get(), *table)
                                                      : selectionIn(*table, rows.ids.get());
  const auto put = [&](const auto& definition, const auto& selection) {
    if (definition && !rows.where.IsEmpty()) check(definition->put_DefinitionExpression(rows.where));
    if (selection && table) check(selection->putref_SelectionSet(selected.get()));
  };
  put(query<ILayerDefinition>(layer), query<ILayerSelection>(layer));
  put(query<ITableDefinition>(layer), query<ITableSelection>(layer));
}

bool showsRows(IUnknown* layer, const LayerRows& rows) {
  return (rows.where.IsEmpty() || rows.where == definitionOf(layer)) &&
         (!rows.ids || areSame(rows.ids, rowsOf(layer).ids));  // opens the data
}

// A layer or table of a tool's own, around the data of a value. That may hide fields or rename them.
void showAsMeant(IGPValue* value, const LayerRows& rows, IUnknown* made) {
  const auto info = told(value, &IGPTableView::get_FieldInfo);
  show(made, rows);
  if (info) check(query<IFieldInfoHolder>(made)->putref_FieldInfo(cloneOf(info).get()));
}

HRESULT answerFilter(const LayerRows& rows, IQueryFilter** filter) {
  if (!filter) return S_OK;
  *filter = nullptr;
  if (rows.where.IsEmpty() && !rows.ids) return S_OK;
  const auto made = create<IQueryFilter>(CLSID_QueryFilter);
  if (!made) return E_FAIL;
  RETURN_IF_FAILED(made->put_WhereClause(rows.where));
  if (rows.ids) RETURN_IF_FAILED(query<IFilterFIDSet>(made)->putref_FIDSet(rows.ids.get()));
  return made.copyTo(filter);
}

// What becomes of selected rows that others have replaced. Who asks for the data alone, as who adds rows to it, uses none.
enum class LostRows { refused, taken, ignored };
HRESULT decode(IGPValue* element, LostRows lostRows, DecodedValue& decoded);

template <class Kind>
HRESULT decodeAs(IGPValue* value, const wchar_t* what, Kind** object, IQueryFilter** filter) {
  if (!value || !object) return E_POINTER;
  *object = nullptr;
  if (filter) *filter = nullptr;
  DecodedValue decoded;
  RETURN_IF_FAILED(decode(value, filter ? LostRows::refused : LostRows::ignored, decoded));
  const auto found = query<Kind>(decoded.shown());
  if (!found) return reportError(E_FAIL, L"'" + textOf(value).str() + L"' is no " + what + L".");
  RETURN_IF_FAILED(answerFilter(decoded.rows, filter));
  return found.copyTo(object);
}

HRESULT decode(IGPValue* element, LostRows lostRows, DecodedValue& decoded) {
  ComPtr<IGPValue> value;
  RETURN_IF_FAILED(unpack(element, value));
  if (!value) return E_POINTER;

  if (const auto own = query<IGPRecordSet>(value)) {
    ComPtr<IRecordSet> records;
    ComPtr<ITable> rows;
    RETURN_IF_FAILED(own->get_RecordSet(records.out()));
    if (!records) return reportError(E_FAIL, L"The record set holds no rows.");
    RETURN_IF_FAILED(records->get_Table(rows.out()));
    decoded.data = query<IUnknown>(rows);
    return S_OK;
  }

  RETURN_IF_FAILED(answer([&] { value = valueByNow(value), decoded.rows = rowsSaidBy(value); }));
  const auto data = elementIn(value.get());
  const String name = textOf(value.get());

  // A layer has its data open already.
  auto layer = layerObjectOf(value.get());
  if (layer) decoded.data = dataOf(layer.get());
  if (!decoded.data && !query<IDataElement>(value)) {
    layer = layerNamed(name, placeKnownTo(value.get()));
    decoded.data = openedBy(layer.get(), data.get());
  }
  RETURN_IF_FAILED(answer([&] {
    if (lostRows == LostRows::refused) refuseReplaced(decoded.rows.ids.get());
    if (layer && decoded.rows.ids && lostRows != LostRows::ignored)
      takeKnown(rowsOf(layer.get()).ids, decoded.rows);
    if (decoded.data) takeJoin(layer.get(), decoded);
  }));
  // First: the next look at a server's table finds it under the name that others have given it since.
  const bool byNow = lostRows == LostRows::ignored;
  const Place place = byNow ? Place::of(decoded.data.get()) : Place();
  if (isReplaced(decoded.data.get(), byNow))
    return openDatasetAt((place ? place : Place::of(decoded.data.get())).path(), decoded.data);
  if (decoded.data) return S_OK;
  if (name.EndsWithNoCase(L".lyr"))
    return decodeLayerFile(fullCatalogPath(name, currentWorkspace()), decoded);
  if (data) return openElement(data.get(), decoded.data);
  return openDatasetAt(fullCatalogPath(name, currentWorkspace()), decoded.data);
}

// The layer or table that a value has, or that it names and that shows its rows. Null for none.
template <class Kind>
HRESULT decodeKnown(IGPValue* element, ComPtr<Kind> (*known)(const String&, const Place&),
                    ComPtr<IGPValue>& value, Kind** layer) {
  if (!element || !layer) return E_POINTER;
  *layer = nullptr;
  RETURN_IF_FAILED(unpack(element, value));
  return answer([&] {
    if (query<Kind>(layerObjectOf(value.get()))) return query<Kind>(layerAsMeant(value.get())).copyTo(layer);
    const auto named = known(textOf(value.get()), placeKnownTo(value.get()));
    return showsRows(query<IUnknown>(named).get(), rowsSaidBy(value)) ? named.copyTo(layer) : S_OK;
  });
}

}  // namespace

HRESULT GPUtilities::DecodeFeatureLayer(IGPValue* value, IFeatureClass** classes, IQueryFilter** filter) {
  return decodeAs(value, L"feature class or layer", classes, filter);
}
HRESULT GPUtilities::DecodeTableView(IGPValue* value, ITable** table, IQueryFilter** filter) {
  return decodeAs(value, L"table", table, filter);
}

ComPtr<IUnknown> layerAsMeant(IGPValue* value, bool isForScript) {
  const auto layer = layerObjectOf(value);
  if (!layer) return nullptr;
  const LayerRows rows = rowsSaidBy(valueByNow(value));
  const bool isOfMap = !isMadeByTool(layer.get());
  // In the map others may be selected since, for all to see. Scripts keep to the rows of a selection that has ended there.
  const bool isForAnyRows = isOfMap && (!isForScript || rowsOf(layer.get()).ids);
  if (showsRows(layer.get(), {rows.where, isForAnyRows ? nullptr : rows.ids}))
    return SelectedRows::take(layer.get()), layer;
  const auto copy = cloneOf(layer);
  // A script may hand it out: the map's layer keeps its name.
  if (const auto own = isOfMap && isForScript ? query<ILayerWords>(copy) : nullptr)
    check(own->put_Words(nameOfLayer(layer.get())));
  return show(copy.get(), rows), keepLayerObject(value, copy.get()), copy;  // its own from now on
}

HRESULT GPUtilities::DecodeLayer(IGPValue* element, ILayer** layer) {
  ComPtr<IGPValue> value;
  RETURN_IF_FAILED(decodeKnown(element, knownLayer, value, layer));
  return *layer ? S_OK : MakeLayer(value.get(), layer);
}

HRESULT GPUtilities::DecodeStandaloneTable(IGPValue* element, IStandaloneTable** table) {
  ComPtr<IGPValue> value;
  ComPtr<ITable> rows;
  ComPtr<IQueryFilter> shown;
  RETURN_IF_FAILED(decodeKnown(element, knownTable, value, table));
  if (*table) return S_OK;
  RETURN_IF_FAILED(DecodeTableView(value.get(), rows.out(), shown.out()));
  const auto made = create<IStandaloneTable>(CLSID_StandaloneTable);
  if (!made) return E_FAIL;
  RETURN_IF_FAILED(made->putref_Table(rows.get()));
  RETURN_IF_FAILED(query<ILayerWords>(made)->put_Words(wordsOf(value.get())));
  return answer([&] {
    showAsMeant(value.get(),
                {told(shown, &IQueryFilter::get_WhereClause), told(shown, &IFilterFIDSet::get_FIDSet)},
                query<IUnknown>(made).get());
    return made.copyTo(table);
  });
}

// Files have endings, which are no part of their names; "my.roads" of a geodatabase is called so.
static String nameForLayerOf(IGPValue* value, IUnknown* data) {
  const FileSystemPath path(textOf(value));
  // Rows that came along lie nowhere. Without a name the layer would be taken for an empty value, and by that of their table,
  // "records", later callers may mean data of their own.
  if (path.IsEmpty()) return L"sent_rows";
  const Place place = data ? Place::of(data) : Place();
  return place && !place.isInFolder() ? path.GetFile() : path.GetBaseName();
}

// That of a file, or one of its own around the value's data.
HRESULT GPUtilities::MakeLayer(IGPValue* value, ILayer** layer) {
  if (const String path = textOf(value); path.EndsWithNoCase(L".lyr")) {
    ComPtr<ILayer> stored;
    RETURN_IF_FAILED(OpenLayerFile(path, stored.out()));
    return answer([&] {
      const auto object = query<IUnknown>(stored);
      const LayerRows rows = rowsInFile(object.get(), rowsSaidBy(value));
      if (!showsRows(object.get(), rows)) show(object.get(), rows);
      return stored.copyTo(layer);
    });
  }
  DecodedValue decoded;
  RETURN_IF_FAILED(decode(value, LostRows::taken, decoded));
  const String name = nameForLayerOf(value, decoded.data.get());
  if (const auto raster = query<IRasterDataset>(decoded.data)) {
    const auto made = create<ILayer>(CLSID_RasterLayer);
    ComPtr<IName> source;
    if (!made) return E_FAIL;
    RETURN_IF_FAILED(query<IDataset>(raster)->get_FullName(source.out()));
    RETURN_IF_FAILED(query<IDataLayer>(made)->put_DataSourceName(source.get()));
    RETURN_IF_FAILED(made->put_Name(name));
    return made.copyTo(layer);
  }
  const auto features = query<IFeatureClass>(decoded.shown());
  const auto made = features ? create<IFeatureLayer>(CLSID_FeatureLayer) : nullptr;
  if (!made) return S_FALSE;
  RETURN_IF_FAILED(made->putref_FeatureClass(features.get()));
  const String words = wordsOf(value);
  RETURN_IF_FAILED(query<ILayerWords>(made)->put_Words(words.IsEmpty() ? name : words));
  const auto result = query<ILayer>(made);
  RETURN_IF_FAILED(answer([&] { showAsMeant(value, decoded.rows, query<IUnknown>(made).get()); }));
  RETURN_IF_FAILED(result->put_Name(name));
  return result.copyTo(layer);
}

HRESULT GPUtilities::DecodeDataElement(IGPValue* value, IDataElement** element) {
  if (!element) return E_POINTER;
  *element = nullptr;
  ComPtr<IGPValue> plain;
  RETURN_IF_FAILED(unpack(value, plain));
  const auto found = elementIn(plain.get());
  VARIANT_BOOL described = VARIANT_FALSE;
  if (found) found->get_FullPropsRetrieved(&described);
  if (described) return found.copyTo(element);
  // An element that only names its data is completed when the data is there.
  const String path = found ? textOf(query<IGPValue>(found).get()) : textOf(plain.get());
  ComPtr<IDataElement> full;
  const auto own = layerObjectOf(plain.get());  // whatever has its name
  if (const auto layer = own ? own : layerNamed(path)) full = elementIn(valueOfLayer(layer.get()).get());
  // The data of a layer may have been deleted, and something else may have its name now.
  const auto name = full ? nullptr : (found ? existingName : meantName)(path, currentWorkspace());
  if (name) RETURN_IF_FAILED(ClientWords::refuse(Place::of(name.get())));
  if (name) full = elementOfName(name.get());
  if (name && !full && !found) return E_FAIL;  // with the words of what could not be opened
  return (full ? full : found).copyTo(element);
}

HRESULT GPUtilities::DecodeDETable(IGPValue* value, IDETable** table) {
  if (!table) return E_POINTER;
  ComPtr<IGPValue> plain;
  ComPtr<IDataElement> element;
  ComPtr<IUnknown> layer;
  *table = nullptr;
  RETURN_IF_FAILED(DecodeDataElement(value, element.out()));
  RETURN_IF_FAILED(GPFunctionBase::UnpackGPValue(value, plain.out()));
  RETURN_IF_FAILED(findLayerMeant(plain.get(), layer));
  auto found = query<IDETable>(element);
  if (!found) found = attributesOf(element.get());
  // The element of a layer file is the file; its rows are the layer's.
  if (!found) found = query<IDETable>(elementIn(valueOfLayer(layer.get()).get()));
  // Rows that came along are described nowhere else.
  const auto records = found ? nullptr : told(plain, &IGPRecordSet::get_RecordSet);
  if (records) found = query<IDETable>(elementOfData(told(records, &IRecordSet::get_Table).get()));
  if (found) takeShownFields(layer.get(), found);
  return found.copyTo(table);
}

HRESULT GPUtilities::GetSelectionSet(IGPValue* value, IUnknown* areaOfInterest, ISelectionSet** selection) {
  if (!value || !selection) return E_POINTER;
  *selection = nullptr;
  DecodedValue decoded;
  RETURN_IF_FAILED(decode(value, LostRows::refused, decoded));
  const auto table = query<ITable>(decoded.shown());
  const auto area = query<IFeatureClass>(table) ? areaIn(areaOfInterest, decoded.data.get()) : nullptr;
  if (!table || (!decoded.rows.ids && !area)) return S_OK;
  const auto filter = create<IQueryFilter>(area ? CLSID_SpatialFilter : CLSID_QueryFilter);
  if (!filter) return E_FAIL;
  RETURN_IF_FAILED(filter->put_WhereClause(decoded.rows.where));
  if (decoded.rows.ids) RETURN_IF_FAILED(query<IFilterFIDSet>(filter)->putref_FIDSet(decoded.rows.ids.get()));
  if (const auto spatial = query<ISpatialFilter>(filter); spatial && area) {
    RETURN_IF_FAILED(spatial->putref_Geometry(area.get()));
    RETURN_IF_FAILED(spatial->put_SpatialRel(qiroSpatialRelIntersects));
  }
  return table->Select(filter.get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal, nullptr, selection);
}

HRESULT GPUtilities::OpenDataset(IGPValue* value, IUnknown** dataset) {
  if (!value || !dataset) return E_POINTER;
  *dataset = nullptr;
  DecodedValue decoded;
  RETURN_IF_FAILED(decode(value, LostRows::refused, decoded));
  return decoded.data.copyTo(dataset);
}

HRESULT GPUtilities::OpenDatasetFromPath(const wchar_t* path, IUnknown** dataset) {
  if (!dataset) return E_POINTER;
  *dataset = nullptr;
  if (const auto layer = layerNamed(path)) return dataOf(layer.get()).copyTo(dataset);
  ComPtr<IUnknown> opened;
  RETURN_IF_FAILED(openDatasetAt(fullPath(path), opened));
  return opened.copyTo(dataset);
}

HRESULT GPUtilities::OpenRaster(IGPValue* value, IRaster** raster) {
  if (!raster) return E_POINTER;
  *raster = nullptr;
  ComPtr<IUnknown> dataset;
  RETURN_IF_FAILED(OpenDataset(value, dataset.out()));
  auto found = query<IRaster>(dataset);
  if (const auto stored = query<IRasterDataset>(dataset); stored && !found)
    RETURN_IF_FAILED(stored->CreateFullRaster(found.out()));
  if (const auto band = query<IRasterBand>(dataset); band && !found)
    RETURN_IF_FAILED(answer([&] { found = rasterOf(cellsOf(band.get())); }));
  return found ? found.copyTo(raster)
               : reportError(E_FAIL,
                             L"'" + textOf(value).str() + L"' is no raster of a format that is read here.");
}

HRESULT GPUtilities::GetFields(IGPValue* value, IFields** fields) {
  if (!fields) return E_POINTER;
  *fields = nullptr;
  ComPtr<IDETable> table;
  RETURN_IF_FAILED(DecodeDETable(value, table.out()));
  return table ? table->get_Fields(fields) : S_OK;
}

HRESULT GPUtilities::FindField(IGPValue* value, const wchar_t* name, IField** field) {
  if (!field) return E_POINTER;
  *field = nullptr;
  ComPtr<IDETable> table;
  RETURN_IF_FAILED(DecodeDETable(value, table.out()));
  return answer([&] {
    if (const auto found = table ? fieldMeant(*table, name) : nullptr) check(found.copyTo(field));
  });
}

HRESULT GPUtilities::GetExtent(IGPValue* value, IEnvelope** extent) {
  if (!extent) return E_POINTER;
  *extent = nullptr;
  ComPtr<IGPValue> plain;
  ComPtr<IDataElement> element;
  ComPtr<IUnknown> layer;
  ComPtr<IEnvelope> found;
  RETURN_IF_FAILED(DecodeDataElement(value, element.out()));
  auto place = query<IDEGeoDataset>(element);
  if (!place) {  // as that of a layer file
    RETURN_IF_FAILED(GPFunctionBase::UnpackGPValue(value, plain.out()));
    RETURN_IF_FAILED(findLayerMeant(plain.get(), layer));
    place = query<IDEGeoDataset>(elementIn(valueOfLayer(layer.get()).get()));
  }
  if (place) RETURN_IF_FAILED(place->get_Extent(found.out()));
  return (found ? cloneOf(found) : found).copyTo(extent);
}

}  // namespace qiro
