#include "outputtable.h"

#include "platform/com/createinstance.h"
#include "platform/geodatabase/fields.h"
#include "toolbox.h"

namespace sample {

HRESULT createTable(IDataElement* output, IGPUtilities* utilities, std::initializer_list<ColumnInfo> columns,
                    ITable** table) {
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  const auto add = [&](const ColumnInfo& column) {
    const auto field = create<IFieldEdit>(CLSID_Field);
    field->put_Name(column.name);
    field->put_Type(column.type);
    fields->AddField(query<IField>(field).get());
  };
  add({L"OBJECTID", qiroFieldTypeOID});
  for (const ColumnInfo& column : columns) add(column);

  BString path;
  GPFunctionBase::FieldMap records;
  RETURN_IF_FAILED(output->get_CatalogPath(path.out()));
  return GPFunctionBase::CreateTableFromString(utilities, path, GP_GIVEN_FIELDS, 0, nullptr, nullptr, nullptr,
                                               query<IFields>(fields).get(), table, nullptr, records, L"");
}

}  // namespace sample
