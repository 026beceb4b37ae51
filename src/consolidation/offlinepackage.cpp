/*
 * Finishes a package for offline use once its data has been copied. It first removes fields that
 * nobody uses, then writes into each database of the package a table that maps sources to copies,
 * and on request builds a separate database, GDB_Delta, with sample changes for each copied table.
 * finishOfflinePackage fixes this order, so the samples are taken from tables that are already
 * trimmed. The steps run inside orWarn, so one that fails leaves a warning and the others still
 * run. NewTable is used for all the small tables, and its rows need a flush at the end.
 */
#include "src/consolidation/offlinepackage.h"

#include <algorithm>
#include <functional>
#include <map>
#include <optional>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/rowkey.h"
#include "platform/os/canonicalpath.h"
#include "platform/text/bstring.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {
namespace {

// The package works without what these steps bring: who fails is told in a warning, and the next one begins.
void orWarn(const String& what, const std::function<void()>& step) {
  try {
    RunningTracker::goOn();
    step();
  } catch (...) {
    const HRESULT hr = answerException();
    // Asked again outside of the try: what it throws here leaves this function, where the same
    // throw inside the step would end as a warning.
    RunningTracker::goOn();
    warnOfLoss(what, hr);
  }
}

// --- Fields that nobody uses ------------------------------------------------------------------------------

bool isNeededByItself(IField& field, const wchar_t* shapeField) {
  // Fields that stay even if no layer names them: required ones, ids, shapes, and the attributes
  // that belong to the shape. Tables without shapes pass null for shapeField.
  auto type = qiroFieldTypeString;
  VARIANT_BOOL required = VARIANT_FALSE;
  check(field.get_Type(&type));
  check(field.get_Required(&required));
  return required || type == qiroFieldTypeOID || type == qiroFieldTypeGeometry ||
         type == qiroFieldTypeGlobalID ||
         (shapeField && GPFunctionBase::IsGeometryAttribute(&field, shapeField));
}

// Opens a packaged dataset and drops the fields that are neither in `used` nor needed by
// themselves. Names are compared without regard to case, as the set is ordered that way.
void trim(PackageRun& run, const String& path, const std::set<String, LessNoCase>& used) {
  ComPtr<IUnknown> opened;
  check(run.utilities->OpenDatasetFromPath(path, opened.out()));
  const auto table = query<ITable>(opened);
  if (!table) throw Failure{E_FAIL, L"It is no table."};
  const auto workspace = told(opened, &IDataset::get_Workspace);
  // usedFields can also name data that was not copied. Fields are removed only where the workspace
  // is one of the package's targets.
  if (!run.targets.isOne(told(workspace, &IWorkspace::get_PathName)))
    return;  // no copy: others need the rest of it
  BString shape;
  ComPtr<IFields> fields;
  const auto features = query<IFeatureClass>(opened);
  if (features) check(features->get_ShapeFieldName(shape.out()));
  check(table->get_Fields(fields.out()));
  // Collected first and removed in one call, so the list of fields does not change while it is
  // walked.
  StringArray unused;
  for (const ComPtr<IField>& field : elementsOf(fields)) {
    BString name;
    check(field->get_Name(name.out()));
    if (!isNeededByItself(*field, features ? shape.c_str() : nullptr) && !used.contains(name.c_str()))
      unused.Add(name.c_str());
  }
  trimDataset(run, *query<IDataset>(opened), unused);
}

// --- Small tables ------------------------------------------------------------------------------------------

struct Column {
  const wchar_t* name;
  qiroFieldType type;
};

// A new table, to which rows are added one by one.
class NewTable {
 public:
  // Creates the table and keeps one row buffer and one insert cursor for all rows to come.
  NewTable(IWorkspace& workspace, const wchar_t* name, std::initializer_list<Column> columns) {
    const auto fields = create<IFieldsEdit>(CLSID_Fields);
    if (!fields) throw E_FAIL;
    for (const Column& column : columns) {
      const auto field = create<IFieldEdit>(CLSID_Field);
      if (!field) throw E_FAIL;
      check(field->put_Name(column.name));
      check(field->put_Type(column.type));
      check(field->put_IsNullable(VARIANT_FALSE));
      check(fields->AddField(query<IField>(field).get()));
    }
    const auto tables = query<IFeatureWorkspace>(&workspace);
    if (!tables) throw Failure{E_FAIL, L"The package's database takes no tables."};
    check(tables->CreateTable(name, query<IFields>(fields).get(), nullptr, nullptr, L"", table_.out()));
    // The database decides where the columns end up, for instance behind an id of its own, so each
    // position is looked up by name. positions_ keeps the order of `columns`, which is the order
    // add expects its values in.
    for (const Column& column : columns) check(table_->FindField(column.name, &positions_.emplace_back()));
    check(table_->CreateRowBuffer(row_.out()));
    check(table_->Insert(VARIANT_TRUE, inserts_.out()));
  }
  // The new row's id.
  std::int32_t add(std::initializer_list<Variant> values) {
    Variant id;
    auto position = positions_.begin();
    // The buffer is shared by all rows, so a value left out would repeat that of the row before.
    // More values than columns would run past the end of positions_.
    for (const Variant& value : values) check(row_->put_Value(*position++, value));
    check(inserts_->InsertRow(row_.get(), id.out()));
    check(id.ChangeType(VT_I4));
    return id.integer();
  }
  // The cursor may hold rows back, so this has to be called after the last add.
  void flush() { check(inserts_->Flush()); }

 private:
  ComPtr<ITable> table_;
  ComPtr<IRowBuffer> row_;
  ComPtr<ICursor> inserts_;
  std::vector<std::int32_t> positions_;
};

// --- Changes to test with ---------------------------------------------------------------------------------

constexpr const wchar_t* kMappingTable = L"consolidationMapping_GDB";
// Shared by the package's databases and GDB_Delta; describeSources gives its values in this order.
constexpr std::initializer_list<Column> kMappingColumns = {{L"FromWkspPath", qiroFieldTypeString},
                                                           {L"FromName", qiroFieldTypeString},
                                                           {L"ToName", qiroFieldTypeString}};

// The numbers are written to the column ChangeType, so they are part of the stored data.
enum class Change : std::int16_t { inserts = 1, updates = 2, deletes = 3 };

// The rows that count as changed in this way: a third from the beginning, a third from the end, the last one.
ComPtr<IQueryFilter> changedRows(ITable& table, Change change) {
  BString idField;
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  std::vector<std::int64_t> ids;
  check(table.get_OIDFieldName(idField.out()));
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  if (!filter) throw E_FAIL;
  // Only the ids are read here. The same filter is widened to all fields below, before it is
  // handed out for copying.
  check(filter->put_SubFields(idField));
  check(table.Search(filter.get(), VARIANT_TRUE, rows.out()));
  // S_FALSE ends the loop, and a failure is thrown by the check inside.
  for (HRESULT next = S_OK; (next = rows->NextRow(row.out())) != S_FALSE;) {
    check(next);
    ids.push_back(keyOf(*row));
  }
  std::ranges::sort(ids);
  const std::size_t count = ids.size(), third = count / 3;
  // With nine rows, third is 3: updates begin at index 6, and inserts at 8, the last row. With
  // fewer than three rows third is 0, so updates begin at count, beyond the end, and get no rows.
  const std::size_t first = change == Change::deletes   ? 0
                            : change == Change::updates ? std::max<std::size_t>(count - third, 1)
                                                        : std::max<std::size_t>(count, 1) - 1;
  const std::size_t last = change == Change::deletes ? std::max<std::size_t>(third, 1) : count;
  check(filter->put_SubFields(L"*"));
  const String field(idField.c_str());
  // The bounds are ids that exist, so gaps do no harm: of the ids 1, 4 and 9, updates take those
  // from 9 to 9. Where first lies outside, as it does for an empty table, IS NULL matches nothing,
  // because an id is not null.
  check(filter->put_WhereClause(first >= count
                                    ? field + L" IS NULL"
                                    : field + L" >= " + std::to_wstring(ids[first]) + L" AND " + field +
                                          L" <= " + std::to_wstring(ids[std::min(last, count - 1)])));
  return filter;
}

// A geodatabase of what may change in each packaged dataset, and how.
class TestChanges {
 public:
  // Makes the database first and then its three tables, which stay open for all targets until
  // finish.
  explicit TestChanges(const String& folder)
      : workspace_(make(folder)),
        datasets_(*workspace_, L"GDB_DataChangesDatasets",
                  {{L"ParentDB", qiroFieldTypeString},
                   {L"ParentOwner", qiroFieldTypeString},
                   {L"Name", qiroFieldTypeString},
                   {L"Type", qiroFieldTypeSmallInteger}}),
        deltas_(*workspace_, L"GDB_DataChangesDeltas",
                {{L"RecordsetClassID", qiroFieldTypeInteger},
                 {L"ChangeType", qiroFieldTypeSmallInteger},
                 {L"ChangeDatasetID", qiroFieldTypeInteger}}),
        mapping_(*workspace_, kMappingTable, kMappingColumns) {}

  NewTable& mapping() { return mapping_; }

  void add(ITable& copy, const String& name) {
    constexpr struct {
      Change change;
      const wchar_t* table;
    } kinds[] = {{Change::deletes, L"T_%d_Deletes"},
                 {Change::updates, L"T_%d_Updates"},
                 {Change::inserts, L"T_%d_Inserts"}};
    // Raised before anything can fail, so that a dataset that breaks off halfway does not leave
    // its number, and thus its table names, to the next one.
    ++number_;
    for (const auto& [change, format] : kinds) {
      const auto rows = changedRows(copy, change);
      // The first dataset gives T_1_Deletes, T_1_Updates and T_1_Inserts, each with the rows its
      // filter finds.
      const auto table =
          copyTable(copy, String::formatted(format, number_).view(), *workspace_, {.filter = rows.get()});
      // Asked after the copy is made, since the list shows only tables that exist.
      const std::int32_t item = itemOf(*table);
      const std::int32_t dataset =
          datasets_.add({Variant(L"Parent"), Variant(L"GDB"), Variant(name), Variant(std::int32_t{2})});
      // Ties the three together: the table with the rows, the kind of change, and the dataset's
      // entry. Each kind gets an entry of its own, so one dataset has three under the same name.
      deltas_.add({Variant(item), Variant(static_cast<std::int32_t>(change)), Variant(dataset)});
    }
  }
  void finish() { datasets_.flush(), deltas_.flush(), mapping_.flush(); }

 private:
  // Its number in the list of all tables; -1 for none.
  std::int32_t itemOf(ITable& table) {
    const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
    ComPtr<ITable> items;
    ComPtr<ICursor> rows;
    ComPtr<IRow> row;
    Variant number;
    std::int32_t field = -1;
    BString name;
    check(query<IDataset>(&table)->get_Name(name.out()));
    check(query<IFeatureWorkspace>(workspace_)->OpenTable(L"GDB_Items", items.out()));
    check(filter->put_WhereClause(L"Name = '" + String(name.c_str()) + L"'"));
    check(items->Search(filter.get(), VARIANT_TRUE, rows.out()));
    check(rows->NextRow(row.out()));
    // An empty row means that the list does not know the table.
    if (!row) return -1;
    check(items->FindField(L"ObjectID", &field));
    check(row->get_Value(field, number.out()));
    check(number.ChangeType(VT_I4));
    return number.integer();
  }
  static ComPtr<IWorkspace> make(const String& folder) {
    const auto factory = create<IWorkspaceFactory>(CLSID_SqliteWorkspaceFactory);
    ComPtr<IWorkspaceName> name;
    ComPtr<IUnknown> opened;
    if (!factory) throw E_FAIL;
    check(factory->Create(folder, L"GDB_Delta", nullptr, 0, name.out()));
    check(query<IName>(name)->Open(opened.out()));
    const auto workspace = query<IWorkspace>(opened);
    // Numbers that fit a column of small ones; a new table comes behind all others.
    check(workspace->ExecuteSQL(
        L"CREATE VIEW GDB_Items AS SELECT row_number() OVER (ORDER BY rowid) AS ObjectID, table_name AS Name "
        L"FROM gpkg_contents"));
    // The view exists before the constructor goes on to the tables. It reads gpkg_contents at each
    // query, so tables made later appear in it too.
    return workspace;
  }

  // Has to stay in front of the tables: members are built in the order of their declaration, and
  // the tables need the workspace.
  ComPtr<IWorkspace> workspace_;
  NewTable datasets_, deltas_, mapping_;
  std::int32_t number_ = 0;  // of the last dataset, over all databases of the package
};

// --- Where everything came from ----------------------------------------------------------------------------

String workspacePathOf(IDatasetName& name) {
  return told(told(&name, &IDatasetName::get_WorkspaceName), &IWorkspaceName::get_PathName);
}
String nameOf(IDatasetName& dataset) {
  BString name;
  check(dataset.get_Name(name.out()));
  return name.c_str();
}

// Writes the origin of each dataset that lies in this target, and hands tables on to `changes`,
// which is null when no test changes are made.
void describeSources(PackageRun& run, Target& target, TestChanges* changes) {
  NewTable mapping(target.workspace(), kMappingTable, kMappingColumns);
  // Two lists that run side by side: entry i of the one is the source of entry i of the other.
  const auto sources = run.copies.sources(), copies = run.copies.copies();
  const std::wstring place = canonicalPath(target.workspacePath().view());
  std::int32_t count = 0;
  check(copies->get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    const auto source = elementAt<IDatasetName>(sources.get(), i),
               copy = elementAt<IDatasetName>(copies.get(), i);
    // The lists cover all databases of the package. Paths are compared in canonical form, so two
    // spellings of the same place match.
    if (!source || !copy || canonicalPath(workspacePathOf(*copy).view()) != place) continue;
    const String name = nameOf(*copy);
    const std::initializer_list<Variant> origin = {Variant(workspacePathOf(*source)),
                                                   Variant(nameOf(*source)), Variant(name)};
    mapping.add(origin);
    if (!changes) continue;
    changes->mapping().add(origin);
    // A step of its own: a dataset whose changes fail keeps its row in the mapping, and the loop
    // goes on.
    orWarn(name, [&] {
      ComPtr<IUnknown> opened;
      check(query<IName>(copy)->Open(opened.out()));
      // A copy that opens as something other than a table is mapped, but gets no changes.
      if (const auto table = query<ITable>(opened)) changes->add(*table, name);
    });
  }
  mapping.flush();
  target.needsCompacting = true;
}

}  // namespace

void finishOfflinePackage(PackageRun& run) {
  for (const auto& [path, used] : run.usedFields) orWarn(path, [&] { trim(run, path, used); });
  std::optional<TestChanges> changes;
  // Stays empty when it was not asked for and also when making it failed. The sources are
  // described either way.
  if (run.options.withTestChanges) orWarn(L"GDB_Delta", [&] { changes.emplace(run.folders.release()); });
  for (Target& target : run.targets) {
    if (!target.hasWorkspace()) continue;
    orWarn(target.workspacePath(), [&] { describeSources(run, target, changes ? &*changes : nullptr); });
  }
  // Last of all, because every target adds rows to the same three tables.
  if (changes) orWarn(L"GDB_Delta", [&] { changes->finish(); });
}

}  // namespace qiro::consolidation
