#include "platform/geodatabase/datasetcopy.h"

#include <algorithm>
#include <span>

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

ComPtr<ITable> createLike(ITable& source, const ComPtr<IFields>& fields, const std::wstring& name,
                          IWorkspace& target, const CopyOptions& options) {
  const auto workspace = query<IFeatureWorkspace>(&target);
  if (!workspace) throw Failure{E_INVALIDARG, L"The workspace cannot hold tables."};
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

// Keeps what `work` writes to a table, or undoes it where the workspace can.
template <class Work>
void inTransaction(ITable& table, Work work) {
  ComPtr<IWorkspace> workspace;
  if (const auto dataset = query<IDataset>(&table)) dataset->get_Workspace(workspace.out());
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  if (transaction) check(transaction->StartTransaction());
  try {
    work();
    if (transaction) check(transaction->CommitTransaction());
  } catch (...) {
    if (transaction) transaction->AbortTransaction();
    throw;
  }
}

// Moves rows into a table that was made like theirs. Fields are paired by their places: their names may have
// been corrected. Values that fit go over as they are stored.
class RowMover {
 public:
  RowMover(ITable& source, ITable& target, IFields& corrected) : direct_(newBuffer(target)) {
    std::int32_t count = 0;
    BString sourceId, targetId;
    check(corrected.get_FieldCount(&count));
    source.get_OIDFieldName(sourceId.out());
    target.get_OIDFieldName(targetId.out());
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IField> field;
      BString name;
      qiroFieldType type = qiroFieldTypeString;
      FieldPair pair{i, -1};
      check(corrected.get_Field(i, field.out()));
      check(field->get_Name(name.out()));
      check(field->get_Type(&type));
      check(target.FindField(type == qiroFieldTypeOID ? targetId : name, &pair.target));
      if (type == qiroFieldTypeGeometry) pair.target = shapeFieldOf(target);
      lengths_.push_back(type == qiroFieldTypeString ? lengthOf(target, pair.target) : 0);
      if (pair.target >= 0) pairs_.push_back(pair);
    }
  }

  IRowBuffer* moved(IRow& row) {
    if (!asked_) {
      const auto fits = [&](const FieldPair& pair) { return transfer_->CanTakeValue(&row, pair) == S_OK; };
      const auto others = std::ranges::partition(pairs_, fits);
      fitting_ = static_cast<std::int32_t>(pairs_.size() - others.size());
      asked_ = true;
    }
    check(transfer_->TakeValues(&row, fitting_, pairs_.data()));
    for (const FieldPair& pair : std::span(pairs_).subspan(static_cast<std::size_t>(fitting_))) {
      Variant value;
      check(row.get_Value(pair.source, value.out()));
      const auto longest = static_cast<std::size_t>(lengths_[static_cast<std::size_t>(pair.source)]);
      // Files hold shorter texts than databases.
      if (value.vt == VT_BSTR && longest > 0 && value.text().view().size() > longest)
        value = Variant(value.text().view().substr(0, longest));
      check(direct_->put_RawValue(pair.target, value));
    }
    return buffer_.get();
  }

 private:
  ComPtr<IRowBufferDirect> newBuffer(ITable& target) {
    check(target.CreateRowBuffer(buffer_.out()));
    transfer_ = query<IRowValueTransfer>(buffer_);
    auto direct = query<IRowBufferDirect>(buffer_);
    if (!transfer_ || !direct) throw Failure{E_NOINTERFACE, L"The table takes no rows of others."};
    return direct;
  }
  static std::int32_t lengthOf(ITable& table, std::int32_t index) {
    ComPtr<IFields> fields;
    ComPtr<IField> field;
    std::int32_t length = 0;
    check(table.get_Fields(fields.out()));
    if (index >= 0 && SUCCEEDED(fields->get_Field(index, field.out()))) check(field->get_Length(&length));
    return length;
  }
  static std::int32_t shapeFieldOf(ITable& table) {
    BString name;
    std::int32_t index = -1;
    if (const auto features = query<IFeatureClass>(&table)) {
      check(features->get_ShapeFieldName(name.out()));
      check(table.FindField(name, &index));
    }
    return index;
  }

  ComPtr<IRowBuffer> buffer_;
  ComPtr<IRowValueTransfer> transfer_;
  ComPtr<IRowBufferDirect> direct_;
  std::vector<FieldPair> pairs_;
  std::vector<std::int32_t> lengths_;  // that texts may have in the target, by the source's fields
  std::int32_t fitting_ = 0;           // so many of the pairs at the beginning
  bool asked_ = false;
};

void copyRows(ITable& source, IQueryFilter* filter, ITable& target, IFields& corrected) {
  const KeepIds keep(target);
  inTransaction(target, [&] {
    RowMover mover(source, target, corrected);
    ComPtr<ICursor> rows, inserts;
    ComPtr<IRow> row;
    HRESULT result = S_OK;
    check(source.Search(filter, VARIANT_TRUE, rows.out()));
    check(target.Insert(VARIANT_TRUE, inserts.out()));
    while ((result = rows->NextRow(row.out())) == S_OK) check(inserts->InsertRow(mover.moved(*row), nullptr));
    check(result);
    check(inserts->Flush());
  });
}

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
  inTransaction(table, [&] {
    ComPtr<ICursor> inserts;
    ComPtr<IRow> row;
    HRESULT result = S_OK;
    check(table.Insert(VARIANT_TRUE, inserts.out()));
    while ((result = rows.NextRow(row.out())) == S_OK) check(inserts->InsertRow(row.get(), nullptr));
    check(result);
    check(inserts->Flush());
  });
}

ComPtr<ITable> copyTable(ITable& source, std::wstring_view name, IWorkspace& target,
                         const CopyOptions& options) {
  const ComPtr<IFields> fields = fieldsFor(source, target);
  ComPtr<ITable> copy = createLike(source, fields, std::wstring(name), target, options);
  try {
    copySubtypes(source, *copy);
    if (!options.schemaOnly) copyRows(source, options.filter, *copy, *fields);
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
