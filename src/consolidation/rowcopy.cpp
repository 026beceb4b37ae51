/*
 * Copies one table or feature class into a target, with the options deciding which rows come and
 * in which spatial reference. copyRows first gathers the filter, the reference and the feature
 * dataset, then hands them to copyTable, which makes the copy.
 */
#include "src/consolidation/rowcopy.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/filter.h"
#include "platform/text/bstring.h"

namespace qiro::consolidation {
namespace {

// A table whose workspace or type cannot be had counts as local, because `type` starts that way
// and failures are passed over.
bool isRemote(ITable& table) {
  ComPtr<IWorkspace> workspace;
  auto type = qiroLocalDatabaseWorkspace;
  const auto dataset = query<IDataset>(&table);
  if (dataset && SUCCEEDED(dataset->get_Workspace(workspace.out())) && workspace) workspace->get_Type(&type);
  return type == qiroRemoteDatabaseWorkspace;
}

// The features that meet the extent; null for all. Tables have no place: they come whole.
ComPtr<IQueryFilter> filterOf(const Options& options, ITable& table) {
  const auto features = query<IFeatureClass>(&table);
  // With extentForDatabasesOnly set, a feature class in a file geodatabase gets no filter and
  // comes whole, while one in a remote database is still filtered.
  if (!options.extent || !features || (options.extentForDatabasesOnly && !isRemote(table))) return nullptr;
  BString shape;
  const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  if (!filter) throw E_FAIL;
  check(features->get_ShapeFieldName(shape.out()));
  check(filter->put_GeometryField(shape));
  check(filter->putref_Geometry(query<IGeometry>(options.extent).get()));
  check(filter->put_SpatialRel(qiroSpatialRelIntersects));
  return query<IQueryFilter>(filter);
}

ComPtr<ISpatialReference> referenceOf(IUnknown* data) {
  ComPtr<ISpatialReference> reference;
  if (const auto dataset = query<IGeoDataset>(data)) dataset->get_SpatialReference(reference.out());
  return reference;
}

}  // namespace

ComPtr<ITable> copyRows(Session& session, Target& target, const RowCopy& copy) {
  const Options& options = session.options;
  const auto filter = filterOf(options, *copy.source);
  const bool hasShapes = query<IFeatureClass>(copy.source) != nullptr;
  const auto reference = options.spatialReference ? options.spatialReference : referenceOf(copy.source.get());
  const auto dataset = hasShapes ? target.featureDataset(copy.featureDataset, reference.get()) : nullptr;
  // The reference goes in only when the options set one. Otherwise it is null here, although the
  // feature dataset was asked for with the source's own.
  const auto table = copyTable(*copy.source, copy.name.view(), target.workspace(),
                               {.dataset = dataset.get(),
                                .schemaOnly = options.schemaOnly,
                                .reference = hasShapes ? options.spatialReference.get() : nullptr,
                                .filter = filter.get()});
  target.needsCompacting = true;
  return table;
}

}  // namespace qiro::consolidation
