/*
 * Copies three kinds of data that need their own way into a package: text tables, points made from
 * a table's coordinates, and shapefiles. Files get their path from placeInPackage and are copied
 * by copyWithParts along with those beside them; copyShapefile writes the table anew instead when
 * rows, schema or spatial reference call for it. An event source has its table copied by copyData
 * and is then pointed at that copy. The functions hand back the opened copy, and where fields may
 * be renamed, `fields` carries the new names to the caller.
 */
#include "src/consolidation/specialcopies.h"

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/filecopy.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/table.h"
#include "platform/os/files.h"
#include "platform/text/bstring.h"
#include "platform/text/filesystempath.h"
#include "platform/text/variantvalue.h"
#include "src/consolidation/copydata.h"
#include "src/consolidation/foldercopies.h"
#include "src/consolidation/maps/needs.h"
#include "src/consolidation/packrows.h"
#include "src/consolidation/securedmetadata.h"
#include "src/consolidation/toolboxes/handedon.h"
#include "src/utilities/folderworkspaces.h"

namespace qiro::consolidation {
namespace {

// Cuts at the last dot: "/data/towns.v2.csv" gives "/data/towns.v2". The file must have an ending.
String withoutEnding(const String& file) { return file.Left(file.ReverseFind(L'.')); }

// All that begins like the file and belongs to it: "towns.csv" has its fields described in "towns.csvt".
void copyWithParts(const String& file, const String& copy) {
  copyFileAsItMayTravel(file, copy);
  // The parts belong to the file by name, so they follow the name of the copy: beside
  // "towns_1.csv", "towns.csvt" becomes "towns_1.csvt". Parts that do not exist are passed over.
  for (const wchar_t* const ending : formatOf(file.view()).beside) {
    const String part = withoutEnding(file) + ending;
    if (FileExists(part.view())) copyFileAsItMayTravel(part, withoutEnding(copy) + ending);
  }
}

String placeInPackage(const PackageRun& run, const Source& source, Target& target) {
  return folderForFile(run, target, source.path) + L"/" +
         target.fileName(FileSystemPath(source.path).GetFile());
}

ComPtr<IDataset> datasetIn(const PackageRun& run, const String& path) {
  ComPtr<IUnknown> dataset;
  check(run.utilities->OpenDatasetFromPath(path, dataset.out()));
  return query<IDataset>(dataset);
}

// The fields that hold the coordinates.
void renameCoordinates(IXYEventSourceName& points, const NamesInCopy& names) {
  ComPtr<IPropertySet> properties;
  check(points.get_EventProperties(properties.out()));
  // Changes are made to a clone that is put back at the end, so the set that was handed out is not
  // altered in place.
  const auto own = cloneOf(properties);
  if (!own) return;
  for (const wchar_t* const key : {L"XField", L"YField", L"ZField"}) {
    Variant field;
    // A source may lack one of these, such as "ZField" for flat points; what is missing or no text
    // is skipped.
    if (FAILED(own->GetProperty(key, field.out())) || field.vt != VT_BSTR) continue;
    // A field without a new name in the copy keeps the one it has.
    const std::wstring* const now = names.find(field.text().view());
    if (now && !now->empty()) check(own->SetProperty(key, Variant(now->c_str())));
  }
  check(points.putref_EventProperties(own.get()));
}

}  // namespace

ComPtr<IDataset> copyTextTable(PackageRun& run, const Source& source, Target& target) {
  const String copy = placeInPackage(run, source, target);
  copyWithParts(source.path, copy);
  // This ending is added to the whole name, as in "towns.csv.xml", whereas those of the parts
  // replace the file's own.
  if (const String metadata = source.path + L".xml"; FileExists(metadata.view()))
    copyFileAsItMayTravel(metadata, copy + L".xml");
  return datasetIn(run, copy);
}

ComPtr<IDataset> copyEventSource(PackageRun& run, const Source& source, NamesInCopy& fields) {
  // A clone, because it is pointed at another table below while the source's name must go on
  // naming the original.
  const auto name = query<IXYEventSourceName>(cloneOf(source.name));
  ComPtr<IName> table, copy;
  ComPtr<IUnknown> rows, points;
  check(name->get_EventTableName(table.out()));
  if (!table) throw Failure{E_FAIL, L"'" + source.path.str() + L"' names no table."};
  check(table->Open(rows.out()));
  const Packed packed = copyData(run, query<IDataset>(rows));
  if (!packed.dataset) throw Failure{E_FAIL, L"The table of '" + source.path.str() + L"' was not copied."};
  check(packed.dataset->get_FullName(copy.out()));
  check(name->putref_EventTableName(copy.get()));
  // Looked up by the original table's name, which `table` still holds after the clone has been
  // given the copy's.
  if (const NamesInCopy* const told = run.copies.fieldsOf(table.get())) {
    fields = *told;
    renameCoordinates(*name, fields);
  }
  // Opened last, since the points are to come from the copied table and the renamed coordinate
  // fields.
  check(query<IName>(name)->Open(points.out()));
  return query<IDataset>(points);
}

ComPtr<IDataset> copyShapefile(PackageRun& run, const Source& source, Target& target, NamesInCopy& fields) {
  // Rows can be chosen and written through a table alone, so data without that interface is
  // refused before a place is picked for it.
  const auto table = query<ITable>(source.dataset);
  if (!table) throw Failure{E_NOTIMPL, L"'" + source.path.str() + L"' cannot be packaged as files."};
  const Options& options = run.options;
  const String copy = placeInPackage(run, source, target);
  const auto wanted = wantedRows(run, *table);
  // When no rows are picked out and neither schema nor reference matters, the files are taken over
  // as they are. Their fields keep their names, so `fields` is left untouched.
  if (!wanted && !options.schemaOnly && !options.spatialReference) {
    copyWithParts(source.path, copy);
    return datasetIn(run, copy);
  }
  // Rows that are deleted stay in such files: only those that are wanted are written.
  const auto workspace = folderWorkspace(FileSystemPath(copy).GetPath());
  // The filter and the reference are passed as bare pointers; `wanted` and the run's options keep
  // them alive until the copy is done. Shapes may be lost only where another reference is asked
  // for. The new names of fields are written to `fields`.
  CopyOptions how{.schemaOnly = options.schemaOnly,
                  .reference = options.spatialReference.get(),
                  .filter = wanted.get(),
                  .mayLoseShapes = options.spatialReference != nullptr,
                  .keepRowIds = areIdsNeeded(run, *table),
                  .namesInCopy = &fields};
  // Notes in the copy go through the same removal of places as metadata does.
  how.noteInCopy = withoutPlaces;
  return query<IDataset>(copyTable(*table, FileSystemPath(copy).GetBaseName().view(), *workspace, how));
}

}  // namespace qiro::consolidation
