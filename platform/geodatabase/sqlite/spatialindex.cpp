#include "platform/geodatabase/sqlite/spatialindex.h"

#include <algorithm>

#include "platform/base/characters.h"
#include "platform/geodatabase/store/shapeblob.h"
#include "platform/os/utf8.h"
#include "platform/text/string.h"

namespace qiro::store {
namespace {

// So many rows in a row are a load; below that the triggers do better. An index that has begun with them
// costs little to write anew.
constexpr std::size_t rowsOfALoad = 1000, firstRowsOfALoad = 100;

// %T table, %C shape column, %I id column, %R R-tree; each quoted.
struct SpatialTrigger {
  const char* suffix;
  const char* body;
};
constexpr const char* nodeValues =
    "VALUES (NEW.%I, ST_MinX(NEW.%C), ST_MaxX(NEW.%C), ST_MinY(NEW.%C), ST_MaxY(NEW.%C))";
constexpr SpatialTrigger spatialTriggers[] = {
    {"insert",
     "AFTER INSERT ON %T WHEN (new.%C NOT NULL AND NOT ST_IsEmpty(NEW.%C)) "
     "BEGIN INSERT OR REPLACE INTO %R %V; END"},
    {"update1",
     "AFTER UPDATE OF %C ON %T WHEN OLD.%I = NEW.%I AND (NEW.%C NOTNULL AND NOT ST_IsEmpty(NEW.%C)) "
     "BEGIN INSERT OR REPLACE INTO %R %V; END"},
    {"update2",
     "AFTER UPDATE OF %C ON %T WHEN OLD.%I = NEW.%I AND (NEW.%C ISNULL OR ST_IsEmpty(NEW.%C)) "
     "BEGIN DELETE FROM %R WHERE id = OLD.%I; END"},
    {"update3",
     "AFTER UPDATE ON %T WHEN OLD.%I != NEW.%I AND (NEW.%C NOTNULL AND NOT ST_IsEmpty(NEW.%C)) "
     "BEGIN DELETE FROM %R WHERE id = OLD.%I; INSERT OR REPLACE INTO %R %V; END"},
    {"update4",
     "AFTER UPDATE ON %T WHEN OLD.%I != NEW.%I AND (NEW.%C ISNULL OR ST_IsEmpty(NEW.%C)) "
     "BEGIN DELETE FROM %R WHERE id IN (OLD.%I, NEW.%I); END"},
    {"delete", "AFTER DELETE ON %T WHEN old.%C NOT NULL BEGIN DELETE FROM %R WHERE id = OLD.%I; END"},
};

std::string fill(std::string_view pattern, const SpatialIndex::Names& names) {
  std::string result;
  for (std::size_t i = 0; i < pattern.size(); ++i) {
    if (pattern[i] != '%') {
      result += pattern[i];
      continue;
    }
    switch (pattern[++i]) {
      case 'T':
        result += identifier(names.table);
        break;
      case 'C':
        result += identifier(names.shape);
        break;
      case 'I':
        result += identifier(names.oid);
        break;
      case 'R':
        result += identifier(SpatialIndex::rtreeOf(names.table, names.shape));
        break;
      case 'V':
        result += fill(nodeValues, names);
        break;
    }
  }
  return result;
}

std::string rtreeStatement(const SpatialIndex::Names& names) {
  return fill("CREATE VIRTUAL TABLE %R USING rtree(id, minx, maxx, miny, maxy)", names);
}
std::string triggerName(const SpatialTrigger& trigger, const SpatialIndex::Names& names) {
  return SpatialIndex::rtreeOf(names.table, names.shape) + "_" + trigger.suffix;
}
std::string triggerStatement(const SpatialTrigger& trigger, const SpatialIndex::Names& names) {
  return "CREATE TRIGGER " + identifier(triggerName(trigger, names)) + " " + fill(trigger.body, names);
}

}  // namespace

std::string SpatialIndex::rtreeOf(std::string_view table, std::string_view shape) {
  return "rtree_" + std::string(table) + "_" + std::string(shape);
}
bool SpatialIndex::isNamedIn(std::wstring_view triggers, std::wstring_view rtree) {
  String text(triggers), name(rtree);
  for (String* const each : {&text, &name}) each->Replace(L"\"", L"");
  const auto isLonger = [&](int end) {
    const String next = text.Mid(end, 1);
    return next == L"_" || (!next.IsEmpty() && isLetterOrDigit(next.view().front()));
  };
  int at = text.FindNoCase(name.view());
  while (at >= 0 && isLonger(at + name.GetLength())) at = text.FindNoCase(name.view(), at + 1);
  return at >= 0;
}

void SpatialIndex::create() {
  database_.run(rtreeStatement(names_));
  createTriggers();
  enroll();
}

void SpatialIndex::enroll() {
  database_
      .prepare(
          "INSERT OR REPLACE INTO gpkg_extensions VALUES (?, ?, 'gpkg_rtree_index', "
          "'http://www.geopackage.org/spec120/#extension_rtree', 'write-only')")
      .bind(1, Cell::text(names_.table))
      .bind(2, Cell::text(names_.shape))
      .run();
}

void SpatialIndex::build() {
  dropLeft();
  create();
  fillFromRows();
}

void SpatialIndex::fillFromRows() {
  IndexEntries entries;
  Statement shapes = database_.prepare(fill("SELECT %I, %C FROM %T", names_));
  while (shapes.step()) {
    const Box box = readShapeBlob(shapes.cell(1).data).box;
    if (!box.IsEmpty()) entries.add(indexEntry(shapes.integer(0), box));
  }
  writeIndex(database_, rtree(), std::move(entries));
}

// Tables of rows are made one by one, since SQLite gives them their places in the file. All else is a line in
// the schema.
void SpatialIndex::buildAll(Database& database, std::span<const std::shared_ptr<SpatialIndex>> indexes) {
  for (const auto& index : indexes) {
    createIndexTables(database, index->rtree());
    index->enroll();
    index->fillFromRows();
  }
  database.writeSchema([&] {
    Statement line = database.prepare("INSERT INTO sqlite_schema VALUES (?, ?, ?, 0, ?)");
    const auto add = [&](const char* type, const std::string& name, const std::string& table,
                         const std::string& statement) {
      line.bind(1, Cell::text(type)).bind(2, Cell::text(name)).bind(3, Cell::text(table));
      line.bind(4, Cell::text(statement)).run();
    };
    for (const auto& index : indexes) {
      add("table", index->rtree(), index->rtree(), rtreeStatement(index->names_));
      for (const SpatialTrigger& trigger : spatialTriggers)
        add("trigger", triggerName(trigger, index->names_), index->names_.table,
            triggerStatement(trigger, index->names_));
    }
  });
}

void SpatialIndex::dropBehindTable() { database_.run(fill("DROP TABLE IF EXISTS %R", names_)); }

bool SpatialIndex::dropLeft() {
  if (!isThere()) return true;
  // Triggers that somebody has named otherwise would write to nothing. "a" with the column "b_c" and "a_b" with "c" want one
  // name: then it is the other's.
  Statement writers = database_.prepare(
      "SELECT name, sql, name LIKE 'rtree%' AND (lower(tbl_name) = lower(?2) OR NOT EXISTS (SELECT 1 FROM "
      "gpkg_geometry_columns WHERE lower(table_name) = lower(tbl_name) AND lower('rtree_' || table_name || '_' || "
      "column_name) = lower(?1))) FROM sqlite_schema WHERE type = 'trigger' AND instr(lower(replace(sql, '\"', '')), "
      "lower(replace(?1, '\"', '')))");
  const std::string index = rtree();
  writers.bind(1, Cell::text(index)).bind(2, Cell::text(names_.table));
  std::vector<std::string> triggers;
  while (writers.step()) {
    if (!isNamedIn(writers.text(1), fromUtf8(index))) continue;
    if (!writers.integer(2)) return false;
    triggers.emplace_back(writers.cell(0).data);
  }
  for (const std::string& trigger : triggers) database_.run("DROP TRIGGER " + identifier(trigger));
  dropBehindTable();
  return true;
}

void SpatialIndex::stepAside() {
  takeTriggers();
  dropBehindTable();
}

void SpatialIndex::stepBack() {
  Statement registration = database_.prepare(
      "SELECT 1 FROM gpkg_extensions WHERE extension_name = 'gpkg_rtree_index' "
      "AND table_name = ? COLLATE NOCASE");
  const bool hadIndex = registration.bind(1, Cell::text(names_.table)).step();
  registration.reset();
  if (hadIndex) build();
}

void SpatialIndex::drop() {
  stepAside();
  database_
      .prepare(
          "DELETE FROM gpkg_extensions WHERE extension_name = 'gpkg_rtree_index' "
          "AND lower(table_name) = lower(?)")
      .bind(1, Cell::text(names_.table))
      .run();
}

void SpatialIndex::rename(const std::string& newTable) {
  takeTriggers();
  SpatialIndex renamed(database_, {newTable, names_.shape, names_.oid});
  database_.renameTable(names_.table, newTable);
  database_.renameTable(rtree(), renamed.rtree());
  renamed.createTriggers();
}

void SpatialIndex::createTriggers() {
  for (const SpatialTrigger& trigger : spatialTriggers) database_.run(triggerStatement(trigger, names_));
}

std::vector<std::string> SpatialIndex::takeTriggers() {
  std::vector<std::string> found, statements;
  Statement triggers = database_.prepare(
      "SELECT name, sql FROM sqlite_schema WHERE type = 'trigger' AND lower(tbl_name) = lower(?) AND name LIKE 'rtree%'");
  triggers.bind(1, Cell::text(names_.table));
  const std::wstring index = fromUtf8(rtree());
  while (triggers.step()) {
    if (!isNamedIn(triggers.text(1), index)) continue;
    found.emplace_back(triggers.cell(0).data);
    statements.emplace_back(triggers.cell(1).data);
  }
  for (const std::string& name : found) database_.run("DROP TRIGGER " + identifier(name));
  return statements;
}

bool SpatialIndex::hasTriggers() const {
  Statement find = database_.prepare("SELECT 1 FROM sqlite_schema WHERE type = 'trigger' AND sql = ?");
  return !triggers_.empty() && find.bind(1, Cell::text(triggers_.front())).step();
}
bool SpatialIndex::isThere() const { return database_.hasTable(rtree()); }

// Counting the rows of a large table would take longer than a small change.
std::uint64_t SpatialIndex::size() const {
  constexpr std::uint64_t rowsOfANode = 51;
  Statement nodes = database_.prepare("SELECT max(nodeno) FROM " + identifier(rtree() + "_node"));
  return nodes.step() ? static_cast<std::uint64_t>(nodes.integer(0)) * rowsOfANode : 0;
}

bool SpatialIndex::isLoad() const {
  if (changesInARow_ != firstRowsOfALoad) return changesInARow_ >= rowsOfALoad;
  Statement others = database_.prepare("SELECT 1 FROM " + identifier(rtree() + "_rowid") +
                                       " LIMIT 1 OFFSET " + std::to_string(firstRowsOfALoad));
  return !others.step();
}

// Triggers may write rows of which nobody tells: then the index keeps its own.
bool SpatialIndex::isWrittenByOthers() const {
  Statement triggers = database_.prepare(
      "SELECT substr(sql, instr(upper(sql), 'BEGIN')) FROM (SELECT * FROM sqlite_schema UNION ALL SELECT * "
      "FROM sqlite_temp_schema) WHERE type = 'trigger' AND name NOT LIKE 'rtree%' AND name NOT LIKE 'gpkg%' "
      "AND name NOT LIKE 'trigger_%_feature_count_%' AND name NOT LIKE '%~gone'");
  const std::wstring table = fromUtf8(names_.table);
  while (triggers.step()) {
    if (String(triggers.text(0)).FindWholeWord(table) >= 0) return true;
  }
  return false;
}

bool SpatialIndex::countChanges(std::size_t rows) {
  changesInARow_ += rows;
  if (loading_ || !isLoad()) return false;
  if (isWrittenByOthers()) {
    changesInARow_ = 0;  // asked again after as many rows
    return false;
  }
  look_ = lookAtPages();
  triggers_ = takeTriggers();
  Statement greatest = database_.prepare("SELECT max(rowid) FROM " + identifier(rtree() + "_rowid"));
  greatestKnown_ = greatest.step() ? greatest.integer(0) : 0;
  return loading_ = true;
}

bool SpatialIndex::inserted(std::int64_t id, const Box& box) {
  if (!loading_) return countChanges(1);
  // The index may know an earlier row of this id, or one waits that was deleted.
  if (id <= greatestKnown_ || changed_.contains(id)) {
    someStay_ = true;
    changed_.add(id);
  } else if (!box.IsEmpty()) {
    waiting_.add(indexEntry(id, box));
  }
  if (++changesInARow_ % rowsOfALoad == 0) look_.run();
  return false;
}

bool SpatialIndex::updated(std::int64_t id) {
  if (!loading_) return countChanges(1);
  someStay_ = true;
  changed_.add(id);
  if (++changesInARow_ % rowsOfALoad == 0) look_.run();
  return false;
}

bool SpatialIndex::removesSoon(std::size_t rows) { return countChanges(rows); }

void SpatialIndex::removing(std::span<const std::int64_t> ids, const std::function<bool()>& erase) {
  if (!loading_) return void(erase());
  for (const std::int64_t id : ids) changed_.add(id);
  const bool before = std::exchange(someStay_, true);  // if erase fails
  someStay_ = erase() || before;
}

// When memory is short, SQLite moves the page into its log that nobody has used for the longest time; one
// that goes there twice in a transaction makes it sum up the log behind it anew. A load writes some pages
// when it begins and when it ends: those with the triggers and what stands near them, the table's entry in
// the contents, and a small index. Looking at them in between keeps them.
Statement SpatialIndex::lookAtPages() const {
  constexpr std::int64_t near = 20;
  constexpr std::uint64_t small = 4 * rowsOfALoad;  // nodes that grew by triggers are up to two thirds empty
  Statement triggers = database_.prepare(
      "SELECT min(rowid), max(rowid) FROM sqlite_schema WHERE type = 'trigger' "
      "AND lower(tbl_name) = lower(?)");
  triggers.bind(1, Cell::text(names_.table)).step();
  std::string pages =
      "SELECT max(rowid) FROM sqlite_schema UNION ALL SELECT count(*) FROM sqlite_schema WHERE "
      "rowid BETWEEN " +
      std::to_string(triggers.integer(0) - near) + " AND " + std::to_string(triggers.integer(1) + near) +
      " UNION ALL SELECT min_x FROM gpkg_contents WHERE table_name = " + literal(names_.table);
  if (size() <= small) {
    for (const char* part : {"_node", "_rowid", "_parent"})
      pages += " UNION ALL SELECT count(*) FROM " + identifier(rtree() + part);
  }
  return database_.prepare(pages);
}

void SpatialIndex::settle() {
  if (!loading_) {
    changesInARow_ = 0;
    return;
  }
  // Before the index is written: nobody looks at their pages meanwhile.
  if (!hasTriggers()) {
    for (const std::string& trigger : triggers_) database_.run(trigger);
  }
  // Taking a row out costs as much as writing thirty in one go; new ones come in order, and cost less.
  const std::uint64_t known = size();
  if (changed_.size() * 30 > known || waiting_.size() * 4 > known)
    writeAnew();
  else
    writeOneByOne();
  if (!isOlderThanLevel_) return abandon();
  loading_ = false;
  waiting_ = {};
  someStay_ = true;
  changesInARow_ = 0;
}

void SpatialIndex::writeAnew() {
  IndexEntries entries;
  if (changed_.empty())
    entries = std::move(waiting_);
  else
    visitWaiting([&](const IndexEntry& entry) { entries.add(entry); });
  readIndex(database_, rtree(), [&](const IndexEntry& entry) {
    if (!changed_.contains(entry.id)) entries.add(entry);
  });
  writeIndex(database_, rtree(), std::move(entries));
}

void SpatialIndex::writeOneByOne() {
  constexpr std::uint64_t rowsInFewPages = 100'000;
  if (size() > rowsInFewPages) database_.keepManyPages();
  Statement forget = database_.prepare(fill("DELETE FROM %R WHERE id = ?", names_));
  for (const std::int64_t first : changed_.blocks()) {
    for (std::int64_t id = first; id < first + ChangedRows::kBlock; ++id)
      if (changed_.contains(id)) forget.bind(1, id).run();
  }
  Statement enter = database_.prepare(fill("INSERT OR REPLACE INTO %R VALUES (?, ?, ?, ?, ?)", names_));
  visitWaiting([&](const IndexEntry& entry) {
    enter.bind(1, entry.id).bind(2, double{entry.minX}).bind(3, double{entry.maxX});
    enter.bind(4, double{entry.minY}).bind(5, double{entry.maxY}).run();
  });
}

// The new rows, and those of the changed ones that are still there.
void SpatialIndex::visitWaiting(const std::function<void(const IndexEntry&)>& visit) {
  waiting_.inOrder([&](const IndexEntry& entry) {
    if (!changed_.contains(entry.id)) visit(entry);
  });
  if (!someStay_) return;
  Statement rows = database_.prepare(fill("SELECT %I, %C FROM %T WHERE %I BETWEEN ? AND ?", names_));
  for (const std::int64_t first : changed_.blocks()) {
    rows.bind(1, first).bind(2, first + ChangedRows::kBlock - 1);
    while (rows.step()) {
      const std::int64_t id = rows.integer(0);
      if (!changed_.contains(id) || rows.isNull(1)) continue;
      const Box box = readShapeBlob(rows.cell(1).data).box;
      if (!box.IsEmpty()) visit(indexEntry(id, box));
    }
  }
}

void SpatialIndex::abandon() {
  waiting_ = {};
  changed_ = {};
  someStay_ = false;
  triggers_.clear();
  look_ = {};
  loading_ = isOlderThanLevel_ = false;
  changesInARow_ = 0;
}

// Changed rows can go on waiting: whatever a level did to them, the table tells. So an index is written once
// for many batches of deleted rows. New ones would be lost with the level after them.
//
// What is written inside the level goes with it, and the table has no triggers again: until the transaction
// ends these rows stay known.
void SpatialIndex::beginLevel() {
  if (waiting_.size() > 0) settle();
  isOlderThanLevel_ = isOlderThanLevel_ || loading_;
}
void SpatialIndex::levelUndone() {
  if (!isOlderThanLevel_) return abandon();  // the changes began in that level
  loading_ = isThere() && !hasTriggers();
  waiting_ = {};
  someStay_ = true;
}

BoxCondition SpatialIndex::meets(const SearchBox& box) const {
  std::string rows;
  std::vector<Cell> values;
  const auto add = [&](const Box& sides) {
    // The index keeps floats, and compares them with the values as floats.
    const IndexEntry rounded = indexEntry(0, sides);
    if (!rows.empty()) rows += " UNION ALL ";
    rows += "SELECT id FROM %R WHERE minx <= ? AND maxx >= ? AND miny <= ? AND maxy >= ?";
    for (const float side : {rounded.maxX, rounded.minX, rounded.maxY, rounded.minY})
      values.push_back(Cell::of(double{side}));
  };
  add(box);
  if (box.around) add(*box.around);
  return {fill("%I IN (" + rows + ")", names_), std::move(values)};
}

Box SpatialIndex::extent() const { return boxOfIndex(database_, rtree()); }

}  // namespace qiro::store
