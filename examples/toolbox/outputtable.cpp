#include "outputtable.h"

#include "platform/com/createinstance.h"
#include "platform/geodatabase/fields.h"
#include "toolbox.h"

namespace sample {

namespace {

constexpr const wchar_t* kIdField = L"OBJECTID";

ComPtr<IFields> fieldsOf(std::span<const ColumnInfo> columns) {
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  const auto add = [&](const ColumnInfo& column) {
    const auto field = create<IFieldEdit>(CLSID_Field);
    field->put_Name(column.name);
    field->put_Type(column.type);
    fields->AddField(query<IField>(field).get());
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
  RETURN_IF_FAILED(output->get_CatalogPath(path.out()));
  return GPFunctionBase::CreateTableFromString(utilities, path, GP_GIVEN_FIELDS, 0, nullptr, nullptr, nullptr,
                                               fieldsOf(columns).get(), table, nullptr, records, L"");
}

void describeTable(IArray* values, std::int32_t output, std::span<const ColumnInfo> columns) {
  ComPtr<IDataElement> element;
  if (FAILED(GPFunctionBase::UnpackDataElement(values, output, element.out()))) return;
  if (const auto table = query<IDETable>(element)) {
    table->putref_Fields(fieldsOf(columns).get());
    table->put_HasOID(VARIANT_TRUE);
    table->put_OIDFieldName(kIdField);
  }
}

}  // namespace sample
