#include "outputtable.h"

#include "platform/com/createinstance.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/workspace.h"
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

  BString path, name;
  ComPtr<IUnknown> container;
  RETURN_IF_FAILED(output->get_CatalogPath(path.out()));
  RETURN_IF_FAILED(output->get_Name(name.out()));
  RETURN_IF_FAILED(utilities->GetObjectForPath(path, container.out()));
  const auto workspace = query<IFeatureWorkspace>(container);
  if (!workspace) return reportError(E_FAIL, (L"There is no geodatabase for " + String(path)).view());
  return workspace->CreateTable(name, query<IFields>(fields).get(), nullptr, nullptr, L"", table);
}

}  // namespace sample
