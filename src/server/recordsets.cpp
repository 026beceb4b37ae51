/*
 * Makes record sets from tables and changes the shapes of record sets: into another spatial
 * reference, with added vertices, or both. ProcessRecordSets takes values apart and hands each
 * part to process, which tries to project and densifies separately only if there was nothing to
 * project. Both changes are made on a copy of the rows that replaces the old record set in the
 * last step, so a failure before that leaves the value as it was. Sets whose rows lie with a
 * remote service are passed over there.
 */
#include "qiro/server/recordsets.h"

#include "platform/com/createinstance.h"
#include "platform/com/losses.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/shapeforcopy.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/parameter.h"
#include "platform/gp/utilities.h"
#include "platform/gp/valueparts.h"
#include "platform/json/json.h"
#include "platform/text/errortext.h"
#include "platform/text/variantvalue.h"
#include "qiro/server/filevalues.h"
#include "src/server/recordvalue.h"

namespace qiro::GPServerUtil {
namespace {

// With the variables in its text replaced.
ComPtr<IGPValue> resolved(IGPValue* input, IGPEnvironmentManager* environments) {
  // Replacing is an attempt: without an expander, or if it gives no value, the input is used as it
  // is.
  const auto expander = create<IInlineVariableExpander>(CLSID_InlineVariableExpander);
  ComPtr<IGPValue> value;
  if (expander) expander->ResolveValue(input, query<IGPVariableManager>(environments).get(), value.out());
  return value ? value : ComPtr<IGPValue>(input);
}

// Where the shapes of a record set lie, and what they are.
struct ShapeField {
  ComPtr<ITable> table;  // null for a value without rows
  std::int32_t index = -1;
  qiroGeometryType type = qiroGeometryNull;
  ComPtr<ISpatialReference> reference;

  // Reads as far as there is something to read. Without a record set `table` stays null; without a
  // shape field `index` stays -1 and the type null. Callers must test one of them before they use
  // the rest.
  explicit ShapeField(IGPRecordSet& value) {
    ComPtr<IRecordSet> records;
    ComPtr<IFields> fields;
    ComPtr<IField> field;
    ComPtr<IGeometryDef> definition;
    check(value.get_RecordSet(records.out()));
    if (!records) return;
    check(records->get_Table(table.out()));
    check(table->get_Fields(fields.out()));
    index = GetGeometryFieldId(fields.get());
    if (index < 0) return;
    check(fields->get_Field(index, field.out()));
    check(field->get_GeometryDef(definition.out()));
    if (!definition) throw Failure{E_FAIL, L"The shapes of the record set have no definition."};
    check(definition->get_GeometryType(&type));
    check(definition->get_SpatialReference(reference.out()));
  }
  // Only these two have segments that can take more vertices; points do not.
  bool hasSegments() const { return type == qiroGeometryPolyline || type == qiroGeometryPolygon; }
};

// Changes the rows where they lie, so it must be given a copy, as both callers do with the result
// of copyRecords.
void densifyRows(IRecordSet& records, std::int32_t shapeIndex) {
  ComPtr<ITable> table;
  ComPtr<ICursor> rows;
  check(records.get_Table(table.out()));
  // A recycling cursor may use one row object for all rows: nothing taken from a row may be kept
  // for later turns.
  check(table->Update(nullptr, VARIANT_TRUE, rows.out()));
  HRESULT more = S_OK;
  for (ComPtr<IRow> row; (more = rows->NextRow(row.out())) == S_OK && row;) {
    Variant shape;
    const HRESULT read = [&] {
      const Losses asLines(L"", [](const std::wstring&) {});  // curves get their vertices by this
      return row->get_Value(shapeIndex, shape.out());
    }();
    // A shape that cannot be read ends the work, unless hasNoPlace accounts for it.
    if (FAILED(read) && !hasNoPlace(*row, shapeIndex)) throw read;
    if (FAILED(read)) takeErrorText();  // it stays, and who writes the answer leaves it out
    const auto segments = query<IDensify>(shape.object());
    if (!segments) continue;
    check(segments->Densify(-1, -1));
    check(row->put_Value(shapeIndex, shape));
    check(rows->UpdateRow(row.get()));
  }
  // The loop ends at the last row and at a failure alike. This tells them apart, so that a broken
  // read does not pass for a finished one.
  check(more);
  // Updates may still wait in the cursor; they have to be written before the caller hands on the
  // record set.
  check(rows->Flush());
}

// Values without records and remote ones are no failure, they are just left alone.
HRESULT process(IGPValue* value, VARIANT_BOOL densify, ISpatialReference* reference) {
  const auto records = query<IGPRecordSet>(value);  // also those of tables may have shapes
  const auto remote = query<IGPRecordSetRemoteSource>(value);
  VARIANT_BOOL isRemote = VARIANT_FALSE;
  if (remote) RETURN_IF_FAILED(remote->get_IsRemote(&isRemote));
  if (!records || isRemote) return S_OK;
  const HRESULT projected = reference ? ProjectRecordSet(records.get(), reference, densify) : S_FALSE;
  // S_FALSE from ProjectRecordSet means that it changed nothing, so densifying is still to be
  // done. After S_OK it has been done there already, and a second round would only copy all rows
  // again.
  return projected == S_FALSE && densify ? DensifyRecordSet(records.get()) : projected;
}

}  // namespace

// Replaces variables in the input, decodes it to a table with a filter, and copies the rows that
// the filter lets through.
HRESULT LoadRecordSet(IGPValue* input, IGPEnvironmentManager* environments, IGPValue** value) {
  if (!input || !value) return E_POINTER;
  *value = nullptr;
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  if (!utilities) return E_FAIL;
  return answer([&] {
    ComPtr<ITable> table;
    ComPtr<IQueryFilter> filter;
    check(utilities->DecodeTableView(resolved(input, environments).get(), table.out(), filter.out()));
    return recordValue(*table, copyRecords(*table, filter.get())).copyTo(value);
  });
}

// Goes one of three ways. An input that cannot be remote is loaded from its table by
// LoadRecordSet. A record set that is not remote is answered as the same object, not as a copy. A
// remote one is made anew from its URL, layer description and filter.
HRESULT LoadRecordSet2(IGPValue* input, IGPEnvironmentManager* environments, BString&, IGPValue** value) {
  if (!input || !value) return E_POINTER;
  *value = nullptr;
  const auto source = query<IGPRecordSetRemoteSource>(input);
  if (!source) return LoadRecordSet(input, environments, value);
  return answer([&]() -> HRESULT {
    VARIANT_BOOL remote = VARIANT_FALSE;
    check(source->get_IsRemote(&remote));
    if (!remote) return ComPtr<IGPValue>(input).copyTo(value);
    // The login of the old one stays here.
    BString url;
    ComPtr<IQueryFilter> filter;
    ComPtr<IJSONObject> layer;
    check(source->get_LayerURL(url.out()));
    check(source->get_Filter(filter.out()));
    check(query<IGPRecordSetUrl>(input)->get_LayerDescription(layer.out()));
    // The new value keeps the kind of the input: a feature set stays one, and other record sets
    // become plain ones.
    const auto made = create<IGPRecordSetUrl>(
        query<IGPFeatureRecordSetLayer>(input) ? CLSID_GPFeatureRecordSetLayer : CLSID_GPRecordSet);
    if (!made) return E_FAIL;
    check(made->InitFromUrl(url, L"", L"", layer.get()));
    if (filter) check(query<IGPRecordSetRemoteSource>(made)->putref_Filter(filter.get()));
    return query<IGPValue>(made).copyTo(value);
  });
}

// A null array counts as empty. The first failure ends the walk, and values that came before it
// keep their changes.
HRESULT ProcessRecordSets(IGPValues* values, VARIANT_BOOL densify, ISpatialReference* reference) {
  std::int32_t count = 0;
  if (values) RETURN_IF_FAILED(values->get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPValue> value;
    RETURN_IF_FAILED(values->get_Element(i, value.out()));
    for (const ValuePart& part : membersOf(value.get()))
      RETURN_IF_FAILED(process(part.value.get(), densify, reference));
  }
  return S_OK;
}

// Answers S_FALSE when there is nothing to project: no shapes, or CheckSpatialReference holds for
// the two references. `process` relies on this to tell untouched values from finished ones.
HRESULT ProjectRecordSet(IGPRecordSet* value, ISpatialReference* reference, VARIANT_BOOL densify) {
  if (!value || !reference) return E_POINTER;
  return answer([&]() -> HRESULT {
    const ShapeField shapes(*value);
    if (shapes.index < 0 || CheckSpatialReference(shapes.reference.get(), reference)) return S_FALSE;
    const auto projected = copyRecords(*shapes.table, nullptr, reference);
    // Follows the projection, so that vertices are added in the target reference. The index was
    // found in the old table: copyRecords must keep the order of the fields.
    if (densify && shapes.hasSegments()) densifyRows(*projected, shapes.index);
    return value->putref_RecordSet(projected.get());
  });
}

// S_FALSE means that there is no record set, S_OK also that nothing needed vertices. A table
// without shapes belongs to the second case, since its geometry type stays null.
HRESULT DensifyRecordSet(IGPRecordSet* value) {
  if (!value) return E_POINTER;
  return answer([&]() -> HRESULT {
    const ShapeField shapes(*value);
    if (!shapes.table) return S_FALSE;
    if (!shapes.hasSegments()) return S_OK;
    const auto dense = copyRecords(*shapes.table, nullptr);
    densifyRows(*dense, shapes.index);
    return value->putref_RecordSet(dense.get());
  });
}

// The index of the first geometry field, -1 for none or for null fields. A field that cannot be
// read is skipped and does not end the search.
std::int32_t GetGeometryFieldId(IFields* fields) {
  std::int32_t count = 0;
  if (fields) fields->get_FieldCount(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    auto type = qiroFieldTypeUnknown;
    if (SUCCEEDED(fields->get_Field(i, field.out())) && field && SUCCEEDED(field->get_Type(&type)) &&
        type == qiroFieldTypeGeometry)
      return i;
  }
  return -1;
}

}  // namespace qiro::GPServerUtil
