#include "platform/geodatabase/datasetcopy.h"

#include "platform/com/answer.h"
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/domain.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

ComPtr<IFields> fieldsFor(ITable& source, IWorkspace& target) {
  ComPtr<IFields> fields, corrected;
  check(source.get_Fields(fields.out()));
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  if (!checker) throw E_FAIL;
  check(checker->putref_ValidateWorkspace(&target));
  check(checker->Validate(fields.get(), nullptr, corrected.out()));
  return corrected ? corrected : fields;
}

// The field is a copy already; its definition is shared with the source until here.
template <class Change>
void changeDefinition(IField& field, Change change) {
  ComPtr<IGeometryDef> definition;
  check(field.get_GeometryDef(definition.out()));
  const auto own = cloneOf(definition);
  const auto edit = query<IGeometryDefEdit>(own);
  if (!edit) return;
  check(change(*edit));
  check(query<IFieldEdit>(&field)->putref_GeometryDef(own.get()));
}

ComPtr<ITable> createLike(ITable& source, const std::wstring& name, IWorkspace& target,
                          const CopyOptions& options) {
  const auto workspace = query<IFeatureWorkspace>(&target);
  if (!workspace) throw Failure{E_INVALIDARG, L"The workspace cannot hold tables."};
  const ComPtr<IFields> fields = fieldsFor(source, target);
  ComPtr<IUID> rowClass, extension;
  source.get_CLSID(rowClass.out());
  source.get_EXTCLSID(extension.out());

  const auto features = query<IFeatureClass>(&source);
  if (!features) {
    ComPtr<ITable> table;
    check(workspace->CreateTable(name.c_str(), fields.get(), rowClass.get(), extension.get(), L"",
                                 table.out()));
    return table;
  }
  // The shape field is found by its place: its name may have been corrected.
  BString shapeName;
  std::int32_t shape = -1;
  qiroFeatureType type = qiroFTSimple;
  ComPtr<IField> shapeField;
  check(features->get_ShapeFieldName(shapeName.out()));
  check(features->FindField(shapeName, &shape));
  check(features->get_FeatureType(&type));
  check(fields->get_Field(shape, shapeField.out()));
  check(shapeField->get_Name(shapeName.out()));
  ComPtr<IFeatureClass> copy;
  if (options.reference) {
    changeDefinition(*shapeField, [&](IGeometryDefEdit& definition) {
      return definition.putref_SpatialReference(options.reference);
    });
  }
  VARIANT_BOOL ofFiles = VARIANT_FALSE;
  auto kind = qiroGeometryNull;
  target.IsDirectory(&ofFiles);
  check(features->get_ShapeType(&kind));
  if (ofFiles && kind == qiroGeometryAny) {
    changeDefinition(*shapeField, [&](IGeometryDefEdit& definition) {
      return definition.put_GeometryType(kindOfShapes(*features));
    });
  }
  check(options.dataset
            ? options.dataset->CreateFeatureClass(name.c_str(), fields.get(), rowClass.get(), extension.get(),
                                                  type, shapeName, L"", copy.out())
            : workspace->CreateFeatureClass(name.c_str(), fields.get(), rowClass.get(), extension.get(), type,
                                            shapeName, L"", copy.out()));
  return query<ITable>(copy);
}

void copySubtypes(ITable& source, ITable& target) {
  const auto from = query<ISubtypes>(&source);
  const auto to = query<ISubtypes>(&target);
  VARIANT_BOOL has = VARIANT_FALSE;
  if (!from || !to || FAILED(from->get_HasSubtype(&has)) || !has) return;
  BString field, name;
  std::int32_t code = 0;
  ComPtr<IEnumSubtype> subtypes;
  ComPtr<IFields> fields;
  check(from->get_SubtypeFieldName(field.out()));
  check(to->put_SubtypeFieldName(field));
  check(from->get_Subtypes(subtypes.out()));
  check(source.get_Fields(fields.out()));
  std::int32_t fieldCount = 0;
  check(fields->get_FieldCount(&fieldCount));
  while (subtypes->Next(&code, name.out()) == S_OK) {
    check(to->AddSubtype(code, name));
    for (std::int32_t i = 0; i < fieldCount; ++i) {
      ComPtr<IField> each;
      BString fieldName;
      Variant value;
      ComPtr<IDomain> domain;
      check(fields->get_Field(i, each.out()));
      check(each->get_Name(fieldName.out()));
      check(from->get_DefaultValue(code, fieldName, value.out()));
      check(from->get_Domain(code, fieldName, domain.out()));
      if (!value.isEmpty()) check(to->put_DefaultValue(code, fieldName, value));
      if (domain) check(to->putref_Domain(code, fieldName, domain.get()));
    }
  }
  if (SUCCEEDED(from->get_DefaultSubtypeCode(&code))) check(to->put_DefaultSubtypeCode(code));
}

// Rows keep their ids while this stands.
class KeepIds {
 public:
  explicit KeepIds(ITable& table) : table_(query<ITableKeepIds>(&table)) {
    if (!table_) return;
    table_->BeginKeepObjectIDs(L"");
    table_->BeginKeepGlobalIDs(L"");
  }
  ~KeepIds() {
    if (!table_) return;
    table_->EndKeepObjectIDs(L"");
    table_->EndKeepGlobalIDs(L"");
  }
  KeepIds(const KeepIds&) = delete;
  KeepIds& operator=(const KeepIds&) = delete;

 private:
  ComPtr<ITableKeepIds> table_;
};

}  // namespace

qiroGeometryType kindOfShapes(IFeatureClass& featureClass) {
  ComPtr<IFeatureCursor> cursor;
  ComPtr<IFeature> feature;
  auto type = qiroGeometryAny;
  featureClass.Search(nullptr, VARIANT_TRUE, cursor.out());
  while (cursor && type == qiroGeometryAny && cursor->NextFeature(feature.out()) == S_OK) {
    ComPtr<IGeometry> shape;
    if (SUCCEEDED(feature->get_Shape(shape.out())) && shape) shape->get_GeometryType(&type);
  }
  return type;
}

void appendRows(ICursor& rows, ITable& table) {
  ComPtr<IWorkspace> workspace;
  if (const auto dataset = query<IDataset>(&table)) dataset->get_Workspace(workspace.out());
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  if (transaction) check(transaction->StartTransaction());
  try {
    ComPtr<ICursor> inserts;
    ComPtr<IRow> row;
    HRESULT result = S_OK;
    check(table.Insert(VARIANT_TRUE, inserts.out()));
    while ((result = rows.NextRow(row.out())) == S_OK) check(inserts->InsertRow(row.get(), nullptr));
    check(result);
    check(inserts->Flush());
    inserts.reset();
    if (transaction) check(transaction->CommitTransaction());
  } catch (...) {
    if (transaction) transaction->AbortTransaction();
    throw;
  }
}

ComPtr<ITable> copyTable(ITable& source, std::wstring_view name, IWorkspace& target,
                         const CopyOptions& options) {
  ComPtr<ITable> copy = createLike(source, std::wstring(name), target, options);
  try {
    copySubtypes(source, *copy);
    if (!options.schemaOnly) {
      const KeepIds keep(*copy);
      ComPtr<ICursor> rows;
      check(source.Search(options.filter, VARIANT_TRUE, rows.out()));
      appendRows(*rows, *copy);
    }
    const auto from = query<IMetadataAccess>(&source);
    const auto to = query<IMetadataAccess>(copy);
    BString metadata;
    if (from && to && SUCCEEDED(from->get_Metadata(metadata.out())) && !metadata.IsEmpty())
      to->put_Metadata(metadata);
  } catch (...) {
    query<IDataset>(copy)->Delete();
    throw;
  }
  return copy;
}

}  // namespace qiro
