/*
 * Reads, changes and measures the rows of one GeoPackage table. Work starts with the database
 * guard or a writing turn and then takes the schema, which is looked up again when the store's
 * generation moves on. Calls that know rows by id go through schemaOfRows() or schemaToWrite(),
 * which throw once the table has been replaced. Updates and deletions run through write() and then
 * tell the contents entry and the spatial index, which are enlisted with the store when they ask
 * for it. Tables without an entry of their own are recognised by their rows instead.
 */
#include "platform/geodatabase/sqlite/geopackagetable.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/geodatabase/sqlite/rowaccess.h"
#include "platform/geodatabase/sqlite/shapefitter.h"
#include "platform/geodatabase/store/replacedtable.h"
#include "platform/geodatabase/store/shapeblob.h"
#include "platform/geodatabase/store/toldfields.h"
#include "platform/os/filenumber.h"
#include "platform/os/files.h"
#include "platform/os/localdisk.h"

namespace qiro::store {
namespace {

// Whoever writes back the clock that he has read changes nothing. In GeoPackages of others that is Greenwich's, however
// the cell tells its moment.
std::string newValue(const std::string& column, ColumnKind kind, const std::string& given) {
  if (kind == ColumnKind::moment) return "qiro_new_moment(" + column + ", " + given + ")";
  if (kind != ColumnKind::worldTime) return given;
  // In an UPDATE the column still means the old cell, so equal moments put that cell back
  // untouched. If the comparison gives NULL, ELSE applies and the new value is written. The given
  // text may stand here twice because it is a numbered parameter, which needs one binding.
  return "CASE WHEN qiro_moment(" + column + ", 1) = qiro_moment(" + given + ", 1) THEN " + column +
         " ELSE " + given + " END";
}

}  // namespace

GeoPackageTable::GeoPackageTable(std::shared_ptr<GeoPackageStore> store, std::wstring_view name)
    : store_(std::move(store)), name_(name) {
  // The caller's spelling serves for the first lookup only. The contents entry and the schema lock
  // use the schema's own spelling, under which the destructor releases the lock again.
  name_ = schema()->info.name;
  contents_ = std::make_shared<ContentsEntry>(*store_, name_);
  // Later schemas are compared with this one to tell whether the name still means the same table.
  opened_ = schema_;
  // This comes last: if a step above throws, the destructor does not run, and a lock taken earlier
  // would stay.
  store_->schemaLocks().opened(name_);
}

GeoPackageTable::~GeoPackageTable() {
  const auto lock = store_->database().guard();
  store_->schemaLocks().release(name_);
}

void GeoPackageTable::renamed(std::wstring_view name) {
  const auto lock = store_->database().guard();
  // The lock has to be released while name_ is still the old name, or it would stay there and the
  // new name would be released without having been opened.
  store_->schemaLocks().release(name_);
  name_ = name;
  contents_ = std::make_shared<ContentsEntry>(*store_, name_);
  store_->schemaLocks().opened(name_);
}

std::shared_ptr<const TableSchema> GeoPackageTable::schema() {
  const auto lock = store_->database().guard();
  const std::uint64_t generation = store_->generationOfCall();
  // Holders of the previous schema keep it alive through their own pointers. That is why other
  // methods can compare pointers to see whether they still have the current one.
  if (!schema_ || generation_ != generation) {
    schema_ = store_->schemaOf(name_);
    generation_ = generation;
  }
  return schema_;
}

std::shared_ptr<const TableInfo> GeoPackageTable::info() {
  const auto current = schema();
  // The pointer leads to the info but owns the whole schema, so the info lives as long as a caller
  // holds it. updateOf() also recognises the current info by this address.
  return {current, &current->info};
}

bool GeoPackageTable::isInPlace() {
  const auto lock = store_->database().guard();
  if (!store_->findListed(name_)) return false;
  // Who opens it anew asks this, and is told what others have changed in a row of a list alone.
  generation_ = 0;
  const auto now = schema();
  if (!isSameTable(now)) return false;
  // Rows are noted only after the check has passed, since otherwise those of a replacement would
  // be taken for the known ones. Notes that exist already are kept.
  if (!knownRows_ && !now->hasOwnEntry()) knownRows_.emplace(*store_, *now);
  return true;
}

bool GeoPackageTable::isSameTable(const std::shared_ptr<const TableSchema>& now) {
  if (!now->isSameTable(*opened_)) return false;
  // The rows are compared only when the schema object is another one than at the last call. If
  // they are not found, isReplaced_ stays set, and later calls answer no even if the schema fits.
  if (std::exchange(seen_, now) != now && knownRows_ && !knownRows_->areIn(*store_, *now)) isReplaced_ = true;
  return !isReplaced_;
}

RecognisedTable::Test GeoPackageTable::recognise() {
  const auto lock = store_->database().guard();
  const auto before = schema();
  // A table in memory has no file to be found in again, and one without a key has no ids to know
  // rows by, so there is no test for either.
  if (store_->type() == qiroInMemoryWorkspace || before->key.empty()) return nullptr;
  std::optional<KnownRows> rows;
  if (!before->hasOwnEntry()) rows.emplace(*store_, *before);
  // Copies of one template have the same entries. Numbers of files last on local disks.
  const auto fileOf = [](GeoPackageStore& store) {
    const std::filesystem::path path = toSystemPath(store.database().file());
    return isOnLocalDisk(path.c_str()) ? lastingNumberOfFile(path) : LastingNumber();
  };
  // The test holds copies and no pointer to this table, so it can be run after this object is
  // gone, against another object that may have another store.
  return [fileOf, file = fileOf(*store_), entry = before->entry, key = before->key,
          rows = std::move(rows)](TableStore& now) {
    auto* const table = dynamic_cast<GeoPackageTable*>(&now);
    if (!table) return false;
    const auto known = table->store().database().guard();
    const auto current = table->schema();
    if (current->entry != entry || current->key != key) return false;
    // A table known by its rows may be found in another file. One known by its entry must be in
    // the same file.
    if (!rows && fileOf(table->store()) != file) return false;
    // Whoever has selected rows of a table that is empty by now means none of those that come there.
    if (rows && rows->isEmpty()) return KnownRows(table->store(), *current).isEmpty();
    return !rows || rows->areIn(table->store(), *current);
  };
}

std::optional<std::int64_t> GeoPackageTable::lastRow() {
  const auto lock = store_->database().guard();
  const auto current = schema();
  // The qualified name is needed: inside this class a plain lastRow would find the method itself.
  return current->key.empty() ? std::nullopt : std::optional(store::lastRow(store_->database(), *current));
}

// A GeoPackage of others is not marked. What they fill anew there is known by its rows (KnownRows).
std::int64_t GeoPackageTable::filling() {
  const auto lock = store_->database().guard();
  // takesIds() changes either the mark in the file or the count of this process, depending on
  // whether the store has its own tables. The sum shows both.
  return store_->markedFilling(schema()->info.name) + countedFilling().number();
}
const CountedFilling& GeoPackageTable::countedFilling() {
  if (!countedFilling_) countedFilling_.emplace(*store_, nameInCounts());
  return *countedFilling_;
}
std::atomic<std::int64_t>& GeoPackageTable::lastDeleted() {
  // The counter is looked up once and its address kept, so it must stay where it is for the life
  // of this object.
  if (!lastDeleted_) lastDeleted_ = &lastDeletedIn(*store_, nameInCounts());
  return *lastDeleted_;
}
void GeoPackageTable::follow(const std::wstring& name) {
  if (name != name_) renamed(name);
}
// By its entry, whatever it is called.
std::wstring GeoPackageTable::nameInCounts() const {
  // Entry 12 gives "/12", which survives a renaming. With entry 0 only the name is left to count
  // by.
  return opened_->entry == 0 ? name_ : L"/" + std::to_wstring(opened_->entry);
}

bool GeoPackageTable::givesIdsAgain(const TableSchema& schema) {
  std::optional<bool>& isSo = *schema.givesIdsAgain;
  if (!isSo) {
    // Without AUTOINCREMENT SQLite gives the greatest id plus one, so the id of a deleted last row
    // comes again. The answer is kept with the schema, and the query runs once for it.
    Statement counted = store_->database().prepare(
        "SELECT 1 FROM sqlite_schema WHERE type = 'table' AND lower(name) = lower(?) AND "
        "sql LIKE '%AUTOINCREMENT%'");
    isSo = !counted.bind(1, Cell::text(schema.name)).step();
  }
  return *isSo;
}

std::optional<std::int64_t> GeoPackageTable::idBehindDeleted(const TableSchema& schema, std::int64_t last) {
  const std::int64_t deleted = lastDeleted();
  // With rows up to 12 and 12 deleted, last is 11 and SQLite would give 12 again; the answer is
  // then 13. If last is 20, the ids are past the deleted one and nothing is needed. The greatest
  // number is left out because one more would overflow.
  const bool mayComeAgain =
      deleted > 0 && deleted >= last && deleted < std::numeric_limits<std::int64_t>::max();
  if (!mayComeAgain || schema.info.oid < 0 || schema.isView || !givesIdsAgain(schema)) return {};
  // Held rows go into the table first, so that the look at its last id takes them in. If that id
  // is beyond the deleted one, SQLite's own choice will do.
  store_->database().writeHeldRows();
  return store::lastRow(store_->database(), schema) > deleted ? std::nullopt : std::optional(deleted + 1);
}
void GeoPackageTable::noteGivenIds() {
  const auto now = schema();
  if (now->info.oid < 0 || now->isView || !givesIdsAgain(*now)) return;
  // The mark is only raised: with a lower one, ids deleted further up could be given again.
  if (const std::int64_t last = store::lastRow(store_->database(), *now); last > lastDeleted())
    lastDeleted() = last;
}

std::shared_ptr<const TableSchema> GeoPackageTable::schemaOfRows() {
  const auto lock = store_->database().guard();
  auto now = schema();
  if (!isSameTable(now)) refuseReplaced(name_);
  return now;
}

std::shared_ptr<const TableSchema> GeoPackageTable::schemaToWrite() {
  auto now = schemaOfRows();
  // asked_ remembers the schema for which this was tried, so an old index that cannot go yet does
  // not stop the readers at each write.
  if (!now->oldIndex || std::exchange(asked_, now) == now) return now;
  store_->stopReaders();
  if (!now->oldIndex->dropLeft()) return now;
  now->oldIndex->drop();
  store_->touchSchema();
  // The schema in hand still names the dropped index, so it is fetched again, with the same check
  // for a replaced table.
  return schemaOfRows();
}

std::unique_ptr<RowReader> GeoPackageTable::read(const RowQuery& query) {
  const auto lock = store_->database().guard();
  // Called for its exception alone: ids from a replaced table would find other rows.
  if (query.ids) schemaOfRows();
  if (query.stable) isInPlace();  // by its rows it is known when they are written back
  return openReader(*this, query);
}
std::int64_t GeoPackageTable::count(const RowQuery& query) {
  const auto lock = store_->database().guard();
  if (query.box) store_->settle();
  return countRows(*this, query);
}
std::optional<std::int64_t> GeoPackageTable::changesOfOthers() {
  const auto lock = store_->database().guard();
  store_->generation();  // looks at the file
  return store_->database().rowState().others;
}
bool GeoPackageTable::isSmall() {
  const auto lock = store_->database().guard();
  const auto current = schema();
  if (current->isView) return false;
  // A table with exactly kFewRows rows still counts as small. SQLite stops at the first row
  // beyond, so a huge table is not counted through.
  Statement beyond = store_->database().prepare("SELECT 1 FROM " + identifier(current->name) +
                                                " LIMIT 1 OFFSET " + std::to_string(kFewRows));
  return !beyond.step();
}
// Nobody else writes to the file while a transaction is open.
bool GeoPackageTable::takesIds(const std::function<std::int64_t()>&) {
  const auto lock = store_->database().guard();
  const auto current = schema();
  if (store_->depth() == 0 || current->isView ||
      store_->database().prepare("SELECT 1 FROM " + identifier(current->name) + " LIMIT 1").step())
    return false;
  if (!store_->markFilling(current->info.name)) countedFilling().begin();
  return true;
}
// The table must already be owned by a shared_ptr, or shared_from_this() throws.
std::unique_ptr<RowWriter> GeoPackageTable::writer() { return openWriter(shared_from_this(), nullptr); }
std::unique_ptr<RowWriter> GeoPackageTable::writerOf(const TableInfo& known) {
  return openWriter(shared_from_this(), &known);
}

void GeoPackageTable::updateOf(const TableInfo& known, std::int64_t id, std::span<const std::int32_t> fields,
                               std::span<const Cell> values) {
  if (fields.empty()) return;
  KeptCells kept;
  const auto turn = store_->beginWriting(values, kept);
  countWrite();
  store_->database().keepManyPages();
  const auto current = schemaToWrite();
  std::vector<std::int32_t> places;
  // A caller with an older info has its fields translated to their places in the current schema.
  // From here on fields looks into places, which therefore has to last as long as the method.
  if (&known != &current->info) fields = places = placesToWrite(known, fields, current->info);
  // The statement is made again only for another schema or another list of fields, in their order,
  // so updating many rows alike prepares it once.
  if (updateSchema_ != current || !std::ranges::equal(updatedFields_, fields)) {
    std::string columns;
    for (std::size_t i = 0; i < fields.size(); ++i) {
      const auto field = static_cast<std::size_t>(fields[i]);
      const std::string& column = current->columns[field];
      // Two columns a and b of a plain kind become "a = ?1, b = ?2". The bare ? of the key then
      // gets number 3, which is why the id is bound behind the last value. Fields and values must
      // be equally many.
      columns += (i > 0 ? ", " : "") + column + " = " +
                 newValue(column, current->info.fields[field].column, "?" + std::to_string(i + 1));
    }
    updateStatement_ = store_->database().prepare("UPDATE " + identifier(current->name) + " SET " + columns +
                                                  " WHERE " + current->key + " = ?");
    updatedFields_.assign(fields.begin(), fields.end());
    updateSchema_ = current;
    updatedFitter_.reset();
  }
  Box box;
  bool moves = false;
  // All strings exist before the loop and outlast the statement, since bound cells may point into
  // them.
  std::vector<std::string> rooms(values.size());
  for (std::size_t i = 0; i < values.size(); ++i) {
    const int place = static_cast<int>(i) + 1;
    if (fields[i] != current->info.shape) {
      updateStatement_.bind(place, current->asStored(fields[i], values[i], rooms[i]));
      continue;
    }
    moves = true;
    if (!updatedFitter_) updatedFitter_ = std::make_shared<ShapeFitter>(*store_, *current);
    updateStatement_.bind(place, values[i].isNull() ? values[i] : updatedFitter_->stored(values[i], box));
  }
  // A row that is still held back would not be found by the UPDATE and would be reported as
  // missing.
  store_->database().writeHeldRows();
  write(updateStatement_.bind(static_cast<int>(values.size()) + 1, id));
  if (store_->database().changes() == 0) {
    throw Failure{E_FAIL,
                  L"The row " + std::to_wstring(id) + L" of '" + name_ + L"' does not exist any more."};
  }
  noteChange(box);
  // The noted rows no longer match after a change of its own, which must not look like a replaced
  // table.
  knownRows_.reset();
  if (moves && current->index && current->index->updated(id)) store_->enlist(current->index);
}

void GeoPackageTable::remove(std::span<const std::int64_t> ids) {
  if (ids.empty()) return;
  const auto turn = store_->beginWriting();
  countWrite();
  store_->database().keepManyPages();
  const auto current = schemaToWrite();
  const std::string row = " FROM " + identifier(current->name) + " WHERE " + current->key + " = ?";
  // A trigger may have a row stay, and do something else with it.
  const auto erase = [&] {
    Database& database = store_->database();
    bool someStay = false;
    Statement statement = database.prepare("DELETE" + row);
    for (const std::int64_t id : ids) {
      const std::int64_t before = database.rowState().own;
      write(statement.bind(1, id));
      // An id that has no row is passed over without an error. Only a row that is still there
      // after the DELETE needs a closer look.
      if (database.changes() > 0 || !database.prepare("SELECT 1" + row).bind(1, id).step()) continue;
      // If nothing at all was changed, the trigger merely refused, and the caller is told. If
      // something was, the trigger has put its own work in place of the deletion, and that is
      // accepted.
      if (database.rowState().own == before)
        throw Failure{E_ACCESSDENIED, L"The row " + std::to_wstring(id) + L" of '" + name_ +
                                          L"' would stay: a trigger of the table keeps it."};
      someStay = true;
    }
    return someStay;
  };
  if (current->index) {
    if (current->index->removesSoon(ids.size())) store_->enlist(current->index);
    // The index runs the deletion itself and learns from its answer whether some of the rows are
    // still there.
    current->index->removing(ids, erase);
  } else {
    erase();
  }
  // The maximum needs at least one id, which the return at the top ensures.
  if (const std::int64_t last = std::ranges::max(ids); last > lastDeleted()) lastDeleted() = last;
  noteChange({});
}

void GeoPackageTable::write(Statement& statement) {
  Database& database = store_->database();
  const auto current = schema();
  std::optional<bool>& keepsRefused = *current->keepsRefused;
  if (!keepsRefused && !store_->isNoted(current->info.name))
    keepsRefused = false;  // it has no triggers of its own
  if (!keepsRefused) {
    // RAISE(FAIL) ends a statement but leaves the rows it has changed so far. Only tables with
    // such a trigger pay for a savepoint around each statement.
    Statement trigger = database.prepare(
        "SELECT 1 FROM sqlite_schema WHERE type = 'trigger' AND lower(tbl_name) = lower(?) AND "
        "sql LIKE '%RAISE%FAIL%'");
    keepsRefused = trigger.bind(1, Cell::text(current->name)).step();
  }
  if (!*keepsRefused) return statement.run();
  database.run("SAVEPOINT refused");
  try {
    statement.run();
  } catch (...) {
    // Some errors make SQLite undo the whole transaction, and the savepoint with it. Rolling back
    // to it would then fail and hide the first error. ROLLBACK TO leaves the savepoint open, hence
    // the RELEASE.
    if (database.inTransaction()) database.run("ROLLBACK TO refused; RELEASE refused");
    throw;
  }
  database.run("RELEASE refused");
}

void GeoPackageTable::inserted(const TableSchema& schema, std::int64_t id, const Box& box) {
  noteChange(box);
  // Known rows up to 40 are not disturbed by a new row 41, but a row 17 comes in among them, so
  // the notes are dropped.
  if (knownRows_ && id <= knownRows_->lastId()) knownRows_.reset();
  if (schema.index && schema.index->inserted(id, box)) store_->enlist(schema.index);
}

void GeoPackageTable::noteChange(const Box& box) {
  if (contents_->note(box, opened_->lacksExtent)) store_->enlist(contents_);
}

void GeoPackageTable::flush() { store_->flush(); }

Box GeoPackageTable::extent() {
  const auto lock = store_->database().guard();
  const auto current = schema();
  if (current->info.shape < 0) return {};
  if (current->index) store_->settle();
  const Database& database = store_->database();
  KnownExtent& known = *current->extent;
  // The box holds as long as the row state is the one it was read at; any other state has it read
  // anew.
  if (known.state == database.rowState()) return known.box;
  const Box extent = readExtent(*current);
  // What a transaction wrote may be undone.
  if (!database.inTransaction()) known = {database.rowState(), extent};
  return extent;
}

// The list of contents may be old, or rounded inwards by who wrote it. The index is right, but rounded
// outwards, by SQLite's triggers further than to the next float: the shapes that it has at its sides tell the
// rest.
Box GeoPackageTable::readExtent(const TableSchema& schema) {
  if (!schema.index) return exactExtent(schema);
  // This is four times the widest relative step between floats. At 1000 it gives a margin of about
  // 0.00048.
  constexpr double kRounding = 1.0 / (1 << 21);
  const Box indexed = schema.index->extent();
  if (indexed.IsEmpty()) return {};
  const std::string& shape = schema.columns[static_cast<std::size_t>(schema.info.shape)];
  // A join: SQLite makes a table of its own for each list of ids that an IN looks into.
  const auto side = [&](const std::string& outermost, const std::string& reaches) {
    // The opening bracket of min or max comes with the argument and is closed here. CROSS JOIN
    // keeps SQLite to this order: first the few entries at the side, then their rows by key.
    return "(SELECT " + outermost + "(rows." + shape + ")) FROM " + identifier(schema.index->rtree()) +
           " AS found CROSS JOIN " + identifier(schema.name) + " AS rows ON rows." + schema.key +
           " = found.id WHERE found." + reaches + ")";
  };
  Statement sides = store_->database().prepare(
      "SELECT " + side("min(ST_MinX", "minx <= ?1") + ", " + side("min(ST_MinY", "miny <= ?2") + ", " +
      side("max(ST_MaxX", "maxx >= ?3") + ", " + side("max(ST_MaxY", "maxy >= ?4"));
  const auto rounding = [](double at) { return std::abs(at) * kRounding; };
  // The limits move inwards, minima up and maxima down, so that shapes just inside the rounded
  // sides are found. The absolute value keeps that direction for negative coordinates: -200
  // becomes about -199.9999.
  sides.bind(1, indexed.XMin + rounding(indexed.XMin)).bind(2, indexed.YMin + rounding(indexed.YMin));
  sides.bind(3, indexed.XMax - rounding(indexed.XMax)).bind(4, indexed.YMax - rounding(indexed.YMax));
  // A SELECT of such subqueries always gives one row. A side without any shape shows as NULL in
  // it.
  sides.step();
  for (int i = 0; i < 4; ++i)
    if (sides.isNull(i)) return exactExtent(schema);  // the index reaches further than its shapes
  return {sides.real(0), sides.real(1), sides.real(2), sides.real(3)};
}

Box GeoPackageTable::exactExtent(const TableSchema& schema) {
  const std::string& shape = schema.columns[static_cast<std::size_t>(schema.info.shape)];
  Statement sides = store_->database().prepare("SELECT min(ST_MinX(" + shape + ")), min(ST_MinY(" + shape +
                                               ")), max(ST_MaxX(" + shape + ")), max(ST_MaxY(" + shape +
                                               ")) FROM " + identifier(schema.name));
  // Without a single shape the aggregates are NULL, and the extent is empty.
  if (!sides.step() || sides.isNull(0)) return {};
  return {sides.real(0), sides.real(1), sides.real(2), sides.real(3)};
}

}  // namespace qiro::store
