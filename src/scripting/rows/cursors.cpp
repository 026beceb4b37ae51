// Cursors for scripts: from the script's arguments to an open cursor, here or in the host.
#include "platform/com/createinstance.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/layervalues.h"
#include "platform/text/stringarray.h"
#include "qiro/copying/areafilters.h"
#include "qiro/copying/awareness.h"
#include "qiro/copying/objectids.h"
#include "qiro/copying/selections.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/scripting/rows/gpenumobject.h"

namespace qiro {

// What a script asks for.
struct GpScriptBase::RowQuery {
  ComPtr<IGPValue> value;
  String where;
  String fields;  // separated by commas; empty for all
  String sort;    // "NAME D;POP"
  ComPtr<ISpatialReference> reference;
  ComPtr<IEnvelope> area;
};

// The table behind a value, and what is to be read of it.
struct GpScriptBase::RowSource {
  ComPtr<ITable> table;
  ComPtr<IFeatureClass> features;  // null for a plain table
  ComPtr<IQueryFilter> filter;     // may be null
  ComPtr<IGPFieldInfo> fieldInfo;
  ComPtr<ISpatialReference> reference;

  qiroGeometryType geometryType = qiroGeometryNull;
  VARIANT_BOOL hasZ = VARIANT_FALSE;
  VARIANT_BOOL hasM = VARIANT_FALSE;
  double defaultZ = 0;

  IQueryFilter* needFilter() {
    if (!filter) filter = create<IQueryFilter>(CLSID_QueryFilter);
    return filter.get();
  }
};

namespace {

constexpr std::int32_t kNoTableToSort = 972;
constexpr std::int32_t kOutOfMemory = 426;

String shapeFieldOf(const ComPtr<IFeatureClass>& features) {
  BString name;
  if (features) features->get_ShapeFieldName(name.out());
  return name.c_str();
}

String idFieldOf(ITable* table) {
  BString name;
  table->get_OIDFieldName(name.out());
  return name.c_str();
}

void addName(String& list, const String& name) {
  if (name.IsEmpty()) return;
  if (!list.IsEmpty()) list += L",";
  list += name;
}

// A row that is written back needs more than the script asked for: in a folder of files its id and its
// shape, elsewhere the measures that go with the shape.
String fieldsToUpdate(ITable* table, const ComPtr<IFeatureClass>& features, String names) {
  ComPtr<IWorkspace> workspace;
  qiroWorkspaceType type = qiroLocalDatabaseWorkspace;
  const String shape = shapeFieldOf(features);
  if (const auto dataset = query<IDataset>(table)) dataset->get_Workspace(workspace.out());
  if (workspace) workspace->get_Type(&type);
  if (type == qiroFileSystemWorkspace) {
    addName(names, shape);
    addName(names, idFieldOf(table));
    return names;
  }
  ComPtr<IFields> fields;
  std::int32_t count = 0;
  if (!features || names.FindNoCase(shape.view()) < 0 || FAILED(table->get_Fields(fields.out())))
    return names;
  fields->get_FieldCount(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString name;
    if (FAILED(fields->get_Field(i, field.out())) || !GPFunctionBase::IsGeometryAttribute(field.get(), shape))
      continue;
    field->get_Name(name.out());
    addName(names, name.c_str());
  }
  return names;
}

// "( new )", or "( ( old ) AND ( new ) )".
void UpdateQueryFilter(IQueryFilter* filter, const String& where) {
  BString old;
  filter->get_WhereClause(old.out());
  const String before(old.c_str());
  filter->put_WhereClause(before.IsEmpty() ? L"( " + where + L" )"
                                           : L"( ( " + before + L" ) AND ( " + where + L" ) )");
}

}  // namespace

HRESULT GpScriptBase::readRowQuery(VARIANT* data, VARIANT* where, VARIANT* reference, VARIANT* fields,
                                   VARIANT* sort, VARIANT* area, RowQuery& rows) {
  Variant2GPValue(data, nullptr, rows.value.out());
  if (!rows.value) return E_FAIL;
  RETURN_IF_FAILED(GetSpRef(reference, rows.reference.out()));
  if (area && (area->vt == VT_UNKNOWN || area->vt == VT_DISPATCH))
    rows.area = query<IEnvelope>(area->punkVal);
  if (where && SUCCEEDED(VariantChangeType(where, where, 0, VT_BSTR))) rows.where = where->bstrVal;
  RETURN_IF_FAILED(GetValueTable(fields, rows.fields));
  rows.fields.Replace(L";", L",");
  return GetValueTable(sort, rows.sort);
}

HRESULT GpScriptBase::decodeRows(const RowQuery& rows, RowSource& source) {
  if (!m_utilities) return E_FAIL;
  if (SUCCEEDED(
          m_utilities->DecodeFeatureLayer(rows.value.get(), source.features.out(), source.filter.out())) &&
      source.features) {
    source.table = query<ITable>(source.features);
    if (const auto layer = query<IGPFeatureLayer>(rows.value)) layer->get_FieldInfo(source.fieldInfo.out());
    source.features->get_ShapeType(&source.geometryType);
    RETURN_IF_FAILED(FeatureClassHasZM(source.features.get(), &source.hasZ, &source.hasM));
    source.defaultZ = GetDefaultZ(m_environmentManager.get(), source.features.get());
    const auto dataset = query<IGeoDataset>(source.features);
    if (dataset && !rows.reference) dataset->get_SpatialReference(source.reference.out());
  } else {
    RETURN_IF_FAILED(m_utilities->DecodeTableView(rows.value.get(), source.table.out(), source.filter.out()));
    if (const auto view = query<IGPTableView>(rows.value)) view->get_FieldInfo(source.fieldInfo.out());
  }
  if (rows.reference) source.reference = rows.reference;
  return source.table ? S_OK : E_FAIL;
}

HRESULT GpScriptBase::SearchCursor(VARIANT* data, VARIANT* where, VARIANT* reference, VARIANT* fields,
                                   VARIANT* sort, VARIANT* area, IGpEnumObject** rows) {
  RowQuery wanted;
  RETURN_IF_FAILED(readRowQuery(data, where, reference, fields, sort, area, wanted));
  return hasHost() ? openPipedCursor(PipeOperation::searchCursor, wanted, rows)
                   : openLocalCursor(false, wanted, rows);
}

HRESULT GpScriptBase::UpdateCursor(VARIANT* data, VARIANT* where, VARIANT* reference, VARIANT* fields,
                                   VARIANT* sort, VARIANT* area, IGpEnumObject** rows) {
  RowQuery wanted;
  RETURN_IF_FAILED(readRowQuery(data, where, reference, fields, sort, area, wanted));
  return hasHost() ? openPipedCursor(PipeOperation::updateCursor, wanted, rows)
                   : openLocalCursor(true, wanted, rows);
}

HRESULT GpScriptBase::openLocalCursor(bool update, const RowQuery& rows, IGpEnumObject** result) {
  if (!result) return E_POINTER;
  *result = nullptr;
  RowSource source;
  RETURN_IF_FAILED(decodeRows(rows, source));
  if (!rows.where.IsEmpty()) UpdateQueryFilter(source.needFilter(), rows.where);
  if (rows.area && source.features) {
    ComPtr<IQueryFilter> inArea;
    RETURN_IF_FAILED(UpdateQueryFilterByAOIEx(source.features.get(), source.filter.get(),
                                              query<IGeometry>(rows.area).get(), inArea.out()));
    source.filter = inArea;
  }
  if (!rows.fields.IsEmpty()) {
    String names = update ? fieldsToUpdate(source.table.get(), source.features, rows.fields)
                          : idFieldOf(source.table.get());
    if (!update) addName(names, rows.fields);
    source.needFilter()->put_SubFields(names);
  }
  if (source.features && source.reference)
    source.needFilter()->putref_OutputSpatialReference(shapeFieldOf(source.features), source.reference.get());

  // Until the rows take it over, a failure takes the edits back.
  EditBracket edits = update ? EditBracket(m_utilities.get(), source.table.get()) : EditBracket();
  const bool selected = HasSelection(source.table.get(), source.filter.get());
  const bool byItself = selected || (update && !rows.sort.IsEmpty());
  const VARIANT_BOOL recycling = update ? VARIANT_FALSE : VARIANT_TRUE;
  ComPtr<ICursor> cursor;
  if (byItself) {
    if (update) source.needFilter()->put_SubFields(L"*");
    RETURN_IF_FAILED(
        GetTableSearchCursor(source.table.get(), source.filter.get(), nullptr, recycling, cursor.out()));
  } else {
    RETURN_IF_FAILED(update ? source.table->Update(source.filter.get(), recycling, cursor.out())
                            : source.table->Search(source.filter.get(), recycling, cursor.out()));
  }
  if (!rows.sort.IsEmpty()) RETURN_IF_FAILED(sortCursor(rows, source, update, cursor));

  ComPtr<IFields> fields;
  const auto list = make<GpEnumObject>();
  RETURN_IF_FAILED(source.table->get_Fields(fields.out()));
  RETURN_IF_FAILED(list->SetPipeAndTable(nullptr, source.table.get(), nullptr));
  RETURN_IF_FAILED(list->SetCursor(
      cursor.get(), 0, fields.get(), source.fieldInfo.get(), nullptr, nullptr,
      update ? VARIANT_TRUE : VARIANT_FALSE,
      static_cast<std::int32_t>(byItself ? RowAccess::byItself : RowAccess::throughCursor),
      source.geometryType, source.reference.get(), source.hasM, source.hasZ, source.defaultZ));
  list->SetEdits(std::move(edits));
  return list.copyTo(result);
}

HRESULT GpScriptBase::sortCursor(const RowQuery& rows, RowSource& source, bool update,
                                 ComPtr<ICursor>& cursor) {
  const auto sorter = create<ITableSort>(CLSID_TableSort);
  if (!sorter) return E_FAIL;
  HRESULT hr = sorter->putref_Table(source.table.get());
  if (FAILED(hr)) return AddMessage(qiroGPMessageTypeError, kNoTableToSort), hr;
  RETURN_IF_FAILED(sorter->putref_Cursor(cursor.get()));
  if (!update && source.filter) RETURN_IF_FAILED(sorter->putref_QueryFilter(source.filter.get()));

  struct Item {
    String field;
    String direction;
  };
  std::vector<Item> items;
  String names;
  for (const String& item : DelimitedList(rows.sort.view(), L';')) {
    const int blank = item.Find(L' ');
    items.push_back({blank < 0 ? item : item.Left(blank), blank < 0 ? L"A" : item.Mid(blank + 1)});
    addName(names, items.back().field);
  }
  RETURN_IF_FAILED(sorter->put_Fields(names));
  for (const Item& item : items) {
    if (item.direction.StartsWithNoCase(L"A")) sorter->put_Ascending(item.field, VARIANT_TRUE);
    if (item.direction.StartsWithNoCase(L"D")) sorter->put_Ascending(item.field, VARIANT_FALSE);
    sorter->put_CaseSensitive(item.field, VARIANT_TRUE);
  }
  hr = sorter->Sort(nullptr);
  if (hr == E_OUTOFMEMORY) AddMessage(qiroGPMessageTypeError, kOutOfMemory);
  RETURN_IF_FAILED(hr);
  return sorter->get_Rows(cursor.out());
}

HRESULT GpScriptBase::InsertCursor(VARIANT* data, VARIANT* reference, IGpEnumObject** result) {
  if (!result) return E_POINTER;
  *result = nullptr;
  RowQuery rows;
  RETURN_IF_FAILED(readRowQuery(data, nullptr, reference, nullptr, nullptr, nullptr, rows));
  if (hasHost()) return openPipedCursor(PipeOperation::insertCursor, rows, result);

  RowSource source;
  RETURN_IF_FAILED(decodeRows(rows, source));
  EditBracket edits(m_utilities.get(), source.table.get());
  const auto transactions = startTransaction(query<IDataset>(source.table).get(), m_environmentManager.get());
  ComPtr<IFields> fields;
  ComPtr<IRowBuffer> buffer;
  ComPtr<ICursor> cursor;
  RETURN_IF_FAILED(source.table->get_Fields(fields.out()));
  RETURN_IF_FAILED(source.table->CreateRowBuffer(buffer.out()));
  RETURN_IF_FAILED(source.table->Insert(VARIANT_FALSE, cursor.out()));
  const auto list = make<GpEnumObject>();
  RETURN_IF_FAILED(list->SetPipeAndTable(nullptr, source.table.get(), transactions.get()));
  RETURN_IF_FAILED(list->SetCursor(cursor.get(), 0, fields.get(), source.fieldInfo.get(), buffer.get(),
                                   nullptr, VARIANT_TRUE, static_cast<std::int32_t>(RowAccess::insert),
                                   source.geometryType, source.reference.get(), source.hasM, source.hasZ,
                                   source.defaultZ));
  list->SetEdits(std::move(edits));
  return list.copyTo(result);
}

// The host keeps the cursor; its number and what its rows are like come back.
HRESULT GpScriptBase::openPipedCursor(PipeOperation operation, const RowQuery& rows, IGpEnumObject** result) {
  if (!result) return E_POINTER;
  *result = nullptr;
  const bool insert = operation == PipeOperation::insertCursor;
  PipeChannel& channel = *m_operations;
  channel.clear();
  RETURN_IF_FAILED(channel.add(rows.value.get()));
  if (!insert) {
    RETURN_IF_FAILED(channel.add(rows.where.c_str()));
    RETURN_IF_FAILED(channel.add(rows.reference.get()));
    RETURN_IF_FAILED(channel.add(rows.fields.c_str()));
    RETURN_IF_FAILED(channel.add(rows.sort.c_str()));
  }
  RETURN_IF_FAILED(channel.add(m_environmentManager.get()));
  channel.ask(operation);
  const std::uint32_t status = channel.readStatus();
  if (status == 0) return E_FAIL;
  const auto cursor = static_cast<std::int32_t>(channel.readStatus());
  const VARIANT_BOOL hasZ = channel.readStatus() == 1 ? VARIANT_TRUE : VARIANT_FALSE;
  const VARIANT_BOOL hasM = channel.readStatus() == 1 ? VARIANT_TRUE : VARIANT_FALSE;
  const auto geometryType = static_cast<qiroGeometryType>(channel.readStatus());
  double defaultZ = 0;
  if (!channel.readDouble(defaultZ)) return E_FAIL;
  ComPtr<IUnknown> fields, fieldInfo, reference;
  RETURN_IF_FAILED(channel.readBlob());
  for (ComPtr<IUnknown>* const object : {&fields, &fieldInfo, &reference})
    RETURN_IF_FAILED(LoadObject(*object, channel.reply()));
  if (status != 1) return E_FAIL;

  const auto list = make<GpEnumObject>();
  const auto values = insert ? create<IPropertySet>(CLSID_PropertySet) : nullptr;
  RETURN_IF_FAILED(list->SetPipeAndTable(this, nullptr, nullptr));
  RETURN_IF_FAILED(list->SetCursor(
      nullptr, cursor, query<IFields>(fields).get(), query<IGPFieldInfo>(fieldInfo).get(), nullptr,
      values.get(), operation == PipeOperation::searchCursor ? VARIANT_FALSE : VARIANT_TRUE,
      static_cast<std::int32_t>(operation == PipeOperation::searchCursor ? RowAccess::throughCursor
                                                                         : RowAccess::insert),
      geometryType, rows.reference ? rows.reference.get() : query<ISpatialReference>(reference).get(), hasM,
      hasZ, defaultZ));
  return list.copyTo(result);
}

}  // namespace qiro
