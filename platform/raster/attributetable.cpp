/*
 * Keeps a raster's attribute table as a .dbf file beside its data: opens it, copies it to another
 * raster, replaces it or removes it. Reading begins in `attributeTableOf`, which opens the file
 * itself or, for a raster in a store, a copy in memory. Writing ends in `writeAttributeTable`,
 * which `copyAttributeTable` calls after counting the values anew where needed. Both kinds of copy
 * take the same steps in the same order: list the fields, create the table, match the columns,
 * copy the rows. Failed steps mostly throw instead of returning a code.
 */
#include "platform/raster/attributetable.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/geodatabase/rowinserts.h"
#include "platform/geodatabase/workspace.h"
#include "platform/os/filerights.h"
#include "platform/os/files.h"
#include "platform/raster/distribution.h"
#include "platform/raster/rasterobject.h"
#include "platform/raster/rasterstore.h"
#include "platform/text/filesystempath.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

// A folder opened as a shapefile workspace gives its .dbf files as tables.
ComPtr<IFeatureWorkspace> tablesIn(const String& folder) {
  const auto factory = create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory);
  ComPtr<IWorkspace> workspace;
  if (!factory) throw Failure{REGDB_E_CLASSNOTREG, L"Attribute tables cannot be opened here."};
  check(factory->OpenFromFile(folder, 0, workspace.out()));
  return query<IFeatureWorkspace>(workspace);
}

// Positions of one field in the rows of the source and of the target.
struct Column {
  std::int32_t from, to;
};

// The fields that a table of its own can have: ids and shapes are made anew.
ComPtr<IFields> fieldsOf(ITable* table, std::vector<std::int32_t>& sources) {
  ComPtr<IFields> fields;
  std::int32_t count = 0;
  check(table->get_Fields(fields.out()));
  check(fields->get_FieldCount(&count));
  const auto result = create<IFieldsEdit>(CLSID_Fields);
  for (std::int32_t index = 0; index < count; ++index) {
    ComPtr<IField> field;
    qiroFieldType type = qiroFieldTypeString;
    check(fields->get_Field(index, field.out()));
    check(field->get_Type(&type));
    if (type == qiroFieldTypeOID || type == qiroFieldTypeGeometry) continue;
    check(result->AddField(field.get()));
    // Remembers where each kept field stood in the source: for an id, VALUE and COUNT that is 1
    // and 2.
    sources.push_back(index);
  }
  return query<IFields>(result);
}

// Matches fields by name and not by position, since the new table can have fields of its own, such
// as an id, in front. It can run only once the target exists.
std::vector<Column> columnsOf(ITable* source, ITable* target, const std::vector<std::int32_t>& sources) {
  ComPtr<IFields> from, to;
  check(source->get_Fields(from.out()));
  check(target->get_Fields(to.out()));
  std::vector<Column> columns;
  for (const std::int32_t index : sources) {
    ComPtr<IField> field;
    BString name;
    std::int32_t place = -1;
    check(from->get_Field(index, field.out()));
    check(field->get_Name(name.out()));
    check(to->FindField(name.c_str(), &place));
    // A field that the target does not have under this name is left out, without an error.
    if (place >= 0) columns.push_back({index, place});
  }
  return columns;
}

// -1 when there is no such field; only a failed call throws.
std::int32_t find(ITable* table, const wchar_t* name) {
  std::int32_t index = -1;
  check(table->FindField(name, &index));
  return index;
}

// With other counts, where some are given: rows of values that do not occur stay behind.
void copyColumns(ITable* source, ITable* target, const std::vector<Column>& columns,
                 const ValueCounts* counts) {
  // VALUE is looked up where it is read and COUNT where it is written, as their positions can
  // differ between the tables.
  const std::int32_t value = find(source, L"VALUE"), count = find(target, L"COUNT");
  ComPtr<ICursor> rows, inserts;
  ComPtr<IRowBuffer> buffer;
  check(source->Search(nullptr, VARIANT_TRUE, rows.out()));
  check(target->Insert(VARIANT_TRUE, inserts.out()));
  check(target->CreateRowBuffer(buffer.out()));
  // One buffer serves for all rows. Each row overwrites the same columns, so nothing of the row
  // before stays in it.
  insertRows(*rows, *inserts, {.fill = [&](IRow& row) -> IRowBuffer* {
    Variant cell;
    for (const Column& column : columns) {
      check(row.get_Value(column.from, cell.out()));
      check(buffer->put_Value(column.to, cell));
    }
    // Without new counts, or without one of the two fields, the rows go over as they are.
    if (!counts || value < 0 || count < 0) return buffer.get();
    check(row.get_Value(value, cell.out()));
    // With counts of 40 for 1 and 5 for 3, the rows 1, 2 and 3 become two: 1 with 40 and 3 with 5.
    // A row with an empty VALUE matches nothing and is left out too.
    const auto found = cell.isEmpty() ? counts->end() : counts->find(cell.number());
    if (found == counts->end()) return nullptr;
    check(buffer->put_Value(count, Variant(static_cast<double>(found->second))));
    return buffer.get();
  }});
  // Flushed and checked here, so that a late failure to write still reaches the caller, who can
  // remove the table.
  check(inserts->Flush());
}

ComPtr<ITable> tableBeside(const std::wstring& path) {
  const std::wstring raster = placeOfData(path);
  const FileSystemPath file(raster + kTableEnding + L".dbf");
  // No table of its own is an ordinary case and gives null; a table that is there but does not
  // open throws.
  if (!isOwnFile(raster, file.view())) return nullptr;
  ComPtr<ITable> table;
  check(tablesIn(file.GetPath())->OpenTable(file.GetFile(), table.out()));
  return table;
}

// In a memory that lasts as long as somebody has the table.
ComPtr<ITable> copyInMemory(ITable* table) {
  const auto factory = create<IScratchWorkspaceFactory>(CLSID_ScratchWorkspaceFactory);
  ComPtr<IWorkspace> memory;
  ComPtr<ITable> copy;
  if (!factory) throw Failure{REGDB_E_CLASSNOTREG, L"Attribute tables cannot be opened here."};
  check(factory->CreateNewScratchWorkspace(memory.out()));
  std::vector<std::int32_t> sources;
  const auto fields = fieldsOf(table, sources);
  check(
      query<IFeatureWorkspace>(memory)->CreateTable(L"vat", fields.get(), nullptr, nullptr, L"", copy.out()));
  // Null for the counts: the copy has the rows as they are.
  copyColumns(table, copy.get(), columnsOf(table, copy.get(), sources), nullptr);
  return copy;
}

// Null for a raster that is a file.
RasterStore* serverOf(IRasterDataset* dataset) {
  ComPtr<IWorkspace> workspace;
  const auto own = query<IDataset>(dataset);
  if (!own || FAILED(own->get_Workspace(workspace.out()))) return nullptr;
  const auto holder = query<IRasterStoreHolder>(workspace);
  // The store belongs to the workspace and not to the caller. One without drafts gives null too,
  // and its rasters are then treated like files.
  return holder && holder->rasters().hasDrafts() ? &holder->rasters() : nullptr;
}

}  // namespace

ComPtr<ITable> attributeTableOf(IRasterDataset* dataset) {
  BString path;
  if (!dataset || FAILED(dataset->get_CompletePath(path.out()))) return nullptr;
  RasterStore* const server = serverOf(dataset);
  if (!server) return tableBeside(std::wstring(path.view()));
  ComPtr<ITable> table;
  // `path` is used again, now for the name: the store is asked by name, not by path.
  check(query<IDataset>(dataset)->get_Name(path.out()));
  server->readBeside(path.view(), [&](const std::wstring& beside) {
    // Copied while the callback runs, so the result no longer depends on the file at `beside`. If
    // there is no table, the result stays null.
    if (const auto kept = tableBeside(beside)) table = copyInMemory(kept.get());
  });
  return table;
}

void copyAttributeTable(ITable* table, const RasterObject* origin, const std::wstring& path) {
  if (!table) return;
  // Cells shown as they are stored keep their counts, and so does a raster without an origin. Only
  // other cells are counted again.
  if (!origin || origin->showsStoredCells()) return writeAttributeTable(path, table, nullptr);
  ValueCounts counts;
  // Reads the first band of the new raster, which must therefore be written before this call.
  // Counts are added up, so a value may be reported more than once.
  raster::eachValue(*raster::engine().open(path), 0,
                    [&](double value, std::int64_t count) { counts[value] += count; });
  writeAttributeTable(path, table, &counts);
}

void writeAttributeTable(const std::wstring& raster, ITable* table, const ValueCounts* counts) {
  // Rasters in GDAL's memory file system get no table.
  if (raster.starts_with(L"/vsimem/")) return;
  const FileSystemPath file(placeOfData(raster) + kTableEnding);
  // The old table goes first, also when there is no new one: a null `table` thus removes what is
  // there. A file that cannot be deleted stops everything before anything new is made.
  for (const wchar_t* const ending : {L".dbf", L".cpg"}) {
    if (FileExists(file.str() + ending) && !DeleteFileW(file.str() + ending))
      throw Failure{lastErrorCode(), L"'" + file.str() + L"' cannot be replaced."};
  }
  if (!table) return;
  std::vector<std::int32_t> sources;
  const auto fields = fieldsOf(table, sources);
  ComPtr<ITable> made;
  check(
      tablesIn(file.GetPath())->CreateTable(file.GetFile(), fields.get(), nullptr, nullptr, L"", made.out()));
  try {
    copyColumns(table, made.get(), columnsOf(table, made.get(), sources), counts);
  } catch (...) {  // half a table would pass for the whole one
    const KeptError why;
    query<IDataset>(made)->Delete();
    throw;
  }
  // Done last, when the files exist: they take over the access rights of the raster's data. Where
  // those cannot be had, the files keep the rights they were created with.
  const auto rights = rightsOf(toSystemPath(placeOfData(raster)));
  for (const wchar_t* const ending : {L".dbf", L".cpg"})
    if (rights) takeRights(toSystemPath(file.str() + ending), *rights);
}

}  // namespace qiro
