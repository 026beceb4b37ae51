/*
 * Turns a short list of columns into the fields of a plain table, and uses that list at two
 * moments: to create the table when a tool runs, and to describe it beforehand. Both ways go
 * through fieldsOf, so the description and the real table get the same fields in the same order.
 * The second describeTable takes a finished set of fields instead and finds the id field among
 * them by its type.
 */
#include "outputtable.h"

#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/fieldvalue.h"
#include "qiro/outputs/derivedoutputs.h"
#include "toolbox.h"

namespace sample {

namespace {

constexpr const wchar_t* kIdField = L"OBJECTID";

// The id field goes first and the columns follow in their given order: a single column VALUE gives
// OBJECTID, VALUE.
ComPtr<IFields> fieldsOf(std::span<const ColumnInfo> columns) {
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  const auto add = [&](const ColumnInfo& column) {
    if (column.isLarge) return fields->AddField(largeNumberField(column.name).get());
    const auto field = create<IFieldEdit>(CLSID_Field);
    field->put_Name(column.name);
    field->put_Type(column.type);
    return fields->AddField(query<IField>(field).get());
  };
  add({kIdField, qiroFieldTypeOID});
  for (const ColumnInfo& column : columns) add(column);
  return query<IFields>(fields);
}

}  // namespace

HRESULT createTable(IDataElement* output, IGPUtilities* utilities, std::span<const ColumnInfo> columns,
                    ITable** table) {
  BString path;
  GPFunctionBase::FieldMap records;
  // Declared after the map that it refers to, so it is destroyed first, while the map still
  // exists.
  const GPFunctionBase::AutoCleanupFieldMapObject cleanup(records);
  RETURN_IF_FAILED(output->get_CatalogPath(path.out()));
  return GPFunctionBase::CreateTableFromString(utilities, path, GP_GIVEN_FIELDS, 0, nullptr, nullptr, nullptr,
                                               fieldsOf(columns).get(), table, nullptr, records, L"");
}

// The workspace of the output may call some of them otherwise.
void describeTable(IArray* values, std::int32_t output, std::span<const ColumnInfo> columns) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  const auto model = create<IDETable>(CLSID_DETable);
  ComPtr<IDataElement> element;
  if (FAILED(GPFunctionBase::UnpackDataElement(values, output, element.out()))) return;
  model->putref_Fields(fieldsOf(columns).get());
  query<IDataElement>(model)->put_FullPropsRetrieved(VARIANT_TRUE);
  PopulateOutputTable(utilities.get(), nullptr, query<IGPValue>(model).get(), query<IGPValue>(element).get());
}

// Does nothing without fields, or where the output holds no description of a table.
void describeTable(IArray* values, std::int32_t output, IFields* fields) {
  ComPtr<IDataElement> element;
  if (!fields || FAILED(GPFunctionBase::UnpackDataElement(values, output, element.out()))) return;
  const auto table = query<IDETable>(element);
  if (!table) return;
  table->putref_Fields(fields);
  for (const ComPtr<IField>& field : elementsOf(fields)) {
    BString name;
    // Fields whose type or name cannot be read are passed over; the id settings change only once
    // both are known.
    auto type = qiroFieldTypeUnknown;
    if (FAILED(field->get_Type(&type))) continue;
    if (type != qiroFieldTypeOID || FAILED(field->get_Name(name.out()))) continue;
    table->put_HasOID(VARIANT_TRUE);
    table->put_OIDFieldName(name);
  }
}

}  // namespace sample
