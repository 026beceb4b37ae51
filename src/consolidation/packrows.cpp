/*
 * Copies the rows of one table or feature class into a geodatabase of the package, shaped by the
 * options of the run. packRows first asks wantedRows for a filter by extent, then settles the
 * feature dataset, the spatial reference and the names of fields, and hands it all to copyTable as
 * one set of options. The kind of workspace that holds the source decides whether the extent
 * counts and whether fields are renamed. `needsCompacting` of the target is shared with other
 * copies, so it is raised before the copy and put back only after success.
 */
#include "src/consolidation/packrows.h"

#include <set>
#include <utility>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/filter.h"
#include "platform/raster/rastercatalog.h"
#include "platform/text/bstring.h"
#include "platform/text/told.h"
#include "src/consolidation/maps/needs.h"
#include "src/consolidation/securedmetadata.h"

namespace qiro::consolidation {
namespace {

// What small devices read.
constexpr int kLongestName = 28;
constexpr std::int32_t kLongestText = 1024;

// A table whose workspace cannot be found counts as one in a file system: it is neither a remote
// database nor one that keeps its field names.
qiroWorkspaceType keeperOf(ITable& table) {
  ComPtr<IWorkspace> workspace;
  auto type = qiroFileSystemWorkspace;
  const auto dataset = query<IDataset>(&table);
  if (dataset && SUCCEEDED(dataset->get_Workspace(workspace.out())) && workspace) workspace->get_Type(&type);
  return type;
}

}  // namespace

ComPtr<IQueryFilter> wantedRows(PackageRun& run, ITable& table) {
  const Options& options = run.options;
  const auto features = query<IFeatureClass>(&table);
  // With `extentForDatabasesOnly`, features of a remote database are filtered, while those of a
  // local geodatabase or a shapefile come whole.
  const bool counts = !options.extentForDatabasesOnly || keeperOf(table) == qiroRemoteDatabaseWorkspace;
  if (!options.extent || !features || !counts || isNeededWhole(run, table)) return nullptr;
  BString shape;
  const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  if (!filter) throw E_FAIL;
  check(features->get_ShapeFieldName(shape.out()));
  check(filter->put_GeometryField(shape));
  check(filter->putref_Geometry(query<IGeometry>(options.extent).get()));
  // Features that merely cross the edge of the extent come too.
  check(filter->put_SpatialRel(qiroSpatialRelIntersects));
  return query<IQueryFilter>(filter);
}

namespace {

// "owner.roads.NAME" of a join becomes "owner_roads_NAME".
String plainFieldName(String name, bool isShapeOrId, bool isForDevices) {
  // "owner.roads.Shape" becomes "Shape". Without a dot ReverseFind gives -1, so Mid starts at 0
  // and keeps the whole name.
  if (isShapeOrId) name = name.Mid(name.ReverseFind(L'.') + 1);
  for (const wchar_t c : {L'.', L'-', L' '}) name.Replace(c, L'_');
  return isForDevices ? name.Left(kLongestName) : name;
}

// What the copy calls the source's fields. No two share a name, whatever was cut off or replaced.
class FieldNames {
 public:
  // Builds the whole table of names at once, in the order of the fields: the first to ask for a
  // name gets it, and later ones get a number.
  FieldNames(ITable& table, IGPFieldInfo* view, bool isForDevices) {
    ComPtr<IFields> fields;
    check(table.get_Fields(fields.out()));
    for (const ComPtr<IField>& field : elementsOf(fields)) {
      BString name;
      auto type = qiroFieldTypeString;
      check(field->get_Name(name.out()));
      check(field->get_Type(&type));
      const bool isShapeOrId = type == qiroFieldTypeGeometry || type == qiroFieldTypeOID;
      const String seen = nameInView(view, name);
      // A hidden field keeps an entry with an empty name and takes none away from the visible
      // ones.
      names_[name.c_str()] =
          seen.IsEmpty() ? seen : unique(plainFieldName(seen, isShapeOrId, isForDevices), isForDevices);
    }
  }

  // Asked with the source's name, spelled exactly as there. Hidden and unknown fields both give an
  // empty text.
  std::wstring operator()(const std::wstring& field) const {
    const auto found = names_.find(field);
    return found == names_.end() ? std::wstring() : found->second.str();
  }

 private:
  // Empty for a hidden field.
  static String nameInView(IGPFieldInfo* view, const wchar_t* field) {
    std::int32_t index = -1;
    VARIANT_BOOL isVisible = VARIANT_TRUE;
    BString name;
    // Without a view, or where the view does not know the field, the source's own name stays.
    if (!view || FAILED(view->FindByFieldName(field, &index)) || index < 0) return field;
    check(view->get_Visible(index, &isVisible));
    check(view->get_NewName(index, name.out()));
    return isVisible ? name.c_str() : L"";
  }

  // Names that differ only in case count as the same. If "road_name" is taken, "road_name_1" is
  // tried, then "road_name_2". For small devices the name gives way to the number: 28 letters are
  // cut to 26 before "_1", so the limit still holds.
  String unique(const String& name, bool isForDevices) {
    String free = name;
    for (int i = 1; !taken_.insert(free).second; ++i) {
      const String number = String::formatted(L"_%d", i);
      free = (isForDevices ? name.Left(kLongestName - number.GetLength()) : name) + number;
    }
    return free;
  }

  std::map<std::wstring, String> names_;
  std::set<String, LessNoCase> taken_;
};

}  // namespace

ComPtr<ITable> packRows(PackageRun& run, Target& target, const TableToPack& table) {
  const Options& options = run.options;
  const bool isForDevices = options.isOfflinePackage();
  const bool hasShapes = query<IFeatureClass>(table.source) != nullptr;
  const auto filter = wantedRows(run, *table.source);
  // The system asked for in the options, or else the source's own. It is for the feature dataset
  // alone; the copy is told only of the one in the options.
  const auto reference = options.spatialReference ? options.spatialReference
                                                  : told(table.source, &IGeoDataset::get_SpatialReference);
  const auto dataset = hasShapes ? target.featureDataset(table.featureDataset, reference.get()) : nullptr;
  CopyOptions how{.dataset = dataset.get(),
                  .schemaOnly = options.schemaOnly,
                  .reference = hasShapes ? options.spatialReference.get() : nullptr,
                  .filter = filter.get(),
                  .namesInCopy = table.namesInCopy};
  how.noteInCopy = withoutPlaces;
  // Rasters that a catalog only refers to would not be found from the package.
  how.beforeRows = [](ITable& rows) {
    if (const auto catalog = query<IRasterCatalog>(&rows)) check(keepRastersItself(catalog.get()));
  };
  how.mayLoseShapes = isForDevices || options.spatialReference;  // some have no place there
  how.longestText = isForDevices ? kLongestText : 0;
  // Databases keep the names of their fields.
  const auto keeper = keeperOf(*table.source);
  const bool isDatabase = keeper == qiroLocalDatabaseWorkspace || keeper == qiroRemoteDatabaseWorkspace;
  if (table.fields || isForDevices || !isDatabase)
    how.nameInCopy = FieldNames(*table.source, table.fields.get(), isForDevices);
  // Rows that are only added leave nothing behind; a copy that fails does.
  const bool before = std::exchange(target.needsCompacting, true);
  const auto made = copyTable(*table.source, table.name.view(), target.workspace(), how);
  // Reached only when copyTable succeeded; after a failure the flag stays true. Putting back the
  // old value instead of false keeps the mark of an earlier failure.
  target.needsCompacting = before;
  if (query<IRasterCatalog>(made)) secureRasterMetadata(target.workspacePath().str());
  return made;
}

}  // namespace qiro::consolidation
