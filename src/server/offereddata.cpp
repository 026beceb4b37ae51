#include "src/server/offereddata.h"

#include "platform/carto/joins.h"
#include "platform/carto/layer.h"
#include "platform/carto/layerwords.h"
#include "platform/com/answer.h"
#include "platform/com/array.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/selection.h"
#include "platform/geodatabase/tableview.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/servicevalues.h"
#include "platform/gp/utilities.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/text/texttools.h"
#include "platform/text/told.h"
#include "src/server/receivedfiles.h"
#include "src/server/recordvalue.h"
#include "src/server/servicecontext.h"

namespace qiro {
namespace {

struct Rows {
  String where;
  ComPtr<IFIDSet> ids;

  explicit Rows(IGPValue* value) {
    BString clause;
    if (const auto layer = query<IGPFeatureLayer>(value)) {
      check(layer->get_WhereClause(clause.out()));
      check(layer->get_FIDSet(ids.out()));
    } else if (const auto view = query<IGPTableView>(value)) {
      check(view->get_WhereClause(clause.out()));
      check(view->get_FIDSet(ids.out()));
    }
    where = clause.c_str();
  }
  // Those that are in both.
  void keep(const Rows& other) {
    ComPtr<IFIDSet> both;
    where = String(bothConditions(where.str(), other.where.str()));
    if (ids && other.ids) check(query<IFIDSetOperations>(ids)->Intersect(other.ids.get(), both.out()));
    if (other.ids) ids = both ? both : other.ids;
  }
};

template <class Value>
void describe(Value& value, const Rows& rows, IGPFieldInfo* info) {
  if (info) check(value.putref_FieldInfo(info));
  check(value.put_WhereClause(rows.where));
  check(value.putref_FIDSet(rows.ids.get()));
}

ComPtr<IGPFieldInfo> fieldInfoOf(IGPValue* value) {
  auto info = told(value, &IGPFeatureLayer::get_FieldInfo);
  if (const auto view = query<IGPTableView>(value); view && !info) view->get_FieldInfo(info.out());
  return info;
}

ComPtr<IUnknown> layerOver(ITable& table, const String& name) {
  if (const auto features = query<IFeatureClass>(&table)) {
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    check(layer->putref_FeatureClass(features.get()));
    check(query<ILayer>(layer)->put_Name(name));
    return query<IUnknown>(layer);
  }
  const auto view = create<IStandaloneTable>(CLSID_StandaloneTable);
  check(view->putref_Table(&table));
  check(view->put_Name(name));
  return query<IUnknown>(view);
}

// Null for tables that no view can be made of, such as those of hosts.
ComPtr<ITable> viewFor(ITable& table, const Rows& own, const Rows& wanted) {
  if (!isViewable(table)) return nullptr;
  TableView view;
  view.allFields = true;
  view.where = own.where.str();
  view.condition = wanted.where.str();
  return viewOf(table, view);
}

}  // namespace

bool leadsElsewhere(const String& path) {
  const auto leads = [](const String& file) {
    // Who opens a file looks at its end alone: it may be called ".lyr" and no more.
    const DataFormatKind kind = formatOf((L"a" + FileSystemPath(file).GetFile()).view()).kind;
    return kind == DataFormatKind::connection || kind == DataFormatKind::document ||
           kind == DataFormatKind::mosaic;
  };
  return leads(path) || leads(GPCatalogPath(path).GetDatabase());
}

OfferedData::OfferedData(IGPParameter* parameter, IArray* parameters) {
  if (parameter) parameter->get_Value(default_.out());
  const String name = nameOf(parameter);
  for (const auto& other : elementsOf<IGPParameter>(parameters)) {
    auto need = qiroGPParameterTypeRequired;
    ComPtr<IEnumBSTR> sources;
    BString source;
    if (!isOutput(other.get()) || FAILED(other->get_ParameterType(&need)) ||
        need != qiroGPParameterTypeDerived || FAILED(other->get_ParameterDependencies(sources.out())) ||
        !sources)
      continue;
    while (sources->Next(source.out()) == S_OK)
      isEdited_ = isEdited_ || String(source.c_str()).CompareNoCase(name) == 0;
  }
}

ComPtr<IGPValue> OfferedData::chosen(const String& text, IGPDataType* type, IGPDomain* domain) const {
  ComPtr<IGPValue> found;
  const auto codes = query<IGPCodedValueDomain>(domain);
  std::int32_t count = 0;
  if (text.IsEmpty()) return nullptr;
  if (default_ && textOf(default_.get()) == text) found = default_;
  for (const ValuePart& part : membersOf(default_.get()))
    if (!found && textOf(part.value.get()) == text) found = part.value;
  if (codes) check(codes->get_CodeCount(&count));
  // The code itself goes before a name: one choice may be called as another is stored.
  for (const bool byName : {false, true})
    for (std::int32_t i = 0; i < count && !found; ++i) {
      ComPtr<IGPValue> code;
      BString name;
      check(codes->get_Value(i, code.out()));
      check(codes->get_Name(i, name.out()));
      if (code && text.CompareNoCase(byName ? name.c_str() : textOf(code.get()).c_str()) == 0) found = code;
    }
  if (!found) return nullptr;
  // Choices may be texts that lead to data.
  ComPtr<IDataElement> element;
  const KeptError quiet;
  if (query<IGPString>(found) && namesData(type))
    create<IGPUtilities>(CLSID_GPUtilities)->MakeDataElement(textOf(found.get()), type, element.out());
  return element ? query<IGPValue>(element) : cloneOf(found);
}

ComPtr<IGPValue> OfferedData::found(const String& text, IGPDataType* type) const {
  constexpr std::int32_t kLongest =
      8192;  // twice as much as systems open: to take more apart would keep others waiting
  if (text.GetLength() > kLongest) return nullptr;
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  const String name = textOfPiece(text);
  ComPtr<IUnknown> layer;
  ComPtr<IGPValue> value;
  ComPtr<IDataElement> element;
  check(utilities->FindTableView(name, layer.out(), value.out()));
  // A layer that a tool has left in the process belongs to the request of that tool.
  if (value && !isMadeByTool(layer.get()) && acceptsValue(type, value.get())) return value;
  const Place place = Place::at(name, scratchWorkspace());
  const String path = place.path();
  if (place.kind() == DataKind::nothing || leadsElsewhere(path) || !Sender::client().mayName(path))
    return nullptr;
  value.reset();
  const KeptError quiet;
  const auto local = localTypeFor(type);
  if (!query<IGPRecordSetType>(type))
    return SUCCEEDED(utilities->MakeDataElement(path, local ? local.get() : type, element.out()))
               ? query<IGPValue>(element)
               : nullptr;
  ComPtr<ITable> table;
  if (FAILED(utilities->MakeDataElement(path, nullptr, element.out())) ||
      FAILED(utilities->DecodeTableView(query<IGPValue>(element).get(), table.out(), nullptr)))
    return nullptr;
  return recordValue(*table, copyRecords(*table, nullptr));
}

ComPtr<IGPValue> OfferedData::forTool(const ComPtr<IGPValue>& own, IGPValue* sent) const {
  const bool isTable = query<IDETable>(own) || query<IGPFeatureLayer>(own) || query<IGPTableView>(own);
  const Rows wanted(sent);
  Rows rows(own.get());
  if (!isTable || query<IGPRecordSet>(own) || query<IDERasterBand>(own)) return own;
  requireHarmless(wanted.where.str());
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<ITable> table;
  ComPtr<IQueryFilter> shown;  // who asks for the rows is told when they are lost
  ComPtr<IDETable> element;
  check(utilities->DecodeTableView(own.get(), table.out(), shown.out()));
  check(utilities->DecodeDETable(own.get(), element.out()));
  const String name = textOf(own.get());
  // A view has no joins: such a layer stays the server's.
  const bool staysOwn = isEdited_ || query<IRelQueryTable>(table);
  const auto view = staysOwn ? nullptr : viewFor(*table, rows, wanted);
  const bool isAsItWas = !view && wanted.where.IsEmpty() && !wanted.ids;
  if (isAsItWas) return own;
  rows.keep(wanted);
  // What the layer shows is described without its place, from where conditions could ask more.
  if (view) rows.where = L"", element = cloneOf(element);
  if (view && element) check(query<IDataElement>(element)->put_CatalogPath(L""));
  const auto info = fieldInfoOf(own.get());
  ComPtr<IGPValue> made;
  if (query<IFeatureClass>(table)) {
    const auto layer = create<IGPFeatureLayer>(CLSID_GPFeatureLayer);
    check(layer->putref_DEFeatureClass(query<IDEFeatureClass>(element).get()));
    describe(*layer, rows, info.get());
    check(query<IGPLayer>(layer)->put_NameString(name));
    made = query<IGPValue>(layer);
  } else {
    const auto layer = create<IGPTableView>(CLSID_GPTableView);
    check(layer->putref_DETable(element.get()));
    describe(*layer, rows, info.get());
    check(layer->put_NameString(name));
    made = query<IGPValue>(layer);
  }
  const auto object = view ? layerOver(*view, name) : layerObjectOf(own.get());
  if (object) keepLayerObject(made.get(), object.get());
  return made;
}

}  // namespace qiro
