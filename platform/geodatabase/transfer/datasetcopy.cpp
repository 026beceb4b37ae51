#include "platform/geodatabase/datasetcopy.h"

#include "platform/com/answer.h"
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/domain.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/geodatabase/transfer/belongings.h"
#include "platform/geodatabase/transfer/rowtransfer.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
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
  if (!corrected) return fields;
  std::int32_t count = 0;
  check(corrected->get_FieldCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    ComPtr<IDomain> domain;
    check(corrected->get_Field(i, field.out()));
    check(field->get_Domain(domain.out()));
    if (domain) check(query<IFieldEdit>(field)->putref_Domain(domainFor(target, domain).get()));
  }
  return corrected;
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

// A feature class would be left of a raster catalog, without its rasters.
void refuseCatalog(ITable& source, IWorkspace& target) {
  qiroDatasetType type = qiroDTTable;
  const auto dataset = query<IDataset>(&source);
  auto* const own = dynamic_cast<WorkspaceObject*>(&target);
  if (dataset) check(dataset->get_Type(&type));
  if (type == qiroDTRasterCatalog && !(own && own->takesRasterCatalogs()))
    throw Failure{E_NOTIMPL, L"'" + datasetNameOf(&source) + L"' is a raster catalog: '" +
                                 datasetNameOf(&target) + L"' takes none."};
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

ComPtr<ITable> copyTable(ITable& source, std::wstring_view name, IWorkspace& target,
                         const CopyOptions& options) {
  ComPtr<ITable> copy;
  refuseCatalog(source, target);
  inTransaction(&target, [&] {
    const ComPtr<IFields> fields = fieldsFor(source, target);
    copy = createLike(source, fields, std::wstring(name), target, options);
    try {
      copySubtypes(source, *copy);
      copyKeptObjects(source, *copy);  // the rows of a raster catalog go by what it keeps
      if (!options.schemaOnly) copyRows(source, options.filter, *copy, fields.get());
      copyIndexes(source, *copy, *fields);
      copyMetadata(source, *copy);
      copyAttachments(source, *copy, options.schemaOnly, options.filter != nullptr);
    } catch (...) {
      // Folders have no transactions.
      if (!query<IWorkspaceTransaction>(&target)) query<IDataset>(copy)->Delete();
      throw;
    }
  });
  return copy;
}

}  // namespace qiro
