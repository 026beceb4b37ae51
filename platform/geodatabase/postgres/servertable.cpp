/*
 * Answers questions about one table on a PostgreSQL server and changes its rows, working from a
 * schema that is cached and read again once a version string built from the server's catalogs has
 * changed. Nearly every call first takes a schema from schema(), then a session from the store,
 * and settles rows still on their way before it asks anything. Rows that are named by id pass
 * through schemaOfRows(), which refuses once another table has taken the place of the opened one.
 * The mutex guards the cached state and is not recursive, so schema() has to be called before a
 * method takes the lock itself. Changes and deletions run through write(), which ties them to an
 * author for the calling thread, so that late refusals reach the thread that caused them.
 */
#include "platform/geodatabase/postgres/servertable.h"

#include <cmath>
#include <limits>

#include "platform/com/losses.h"
#include "platform/geodatabase/postgres/owntables.h"
#include "platform/geodatabase/postgres/rowaccess.h"
#include "platform/geodatabase/postgres/rowupdates.h"
#include "platform/geodatabase/postgres/serverdialect.h"
#include "platform/geodatabase/postgres/shapecolumn.h"
#include "platform/geodatabase/store/replacedtable.h"
#include "platform/os/workingthread.h"

namespace qiro::store::postgres {
namespace {

struct Version {
  std::string text;          // changes with everything that a schema is read from
  bool isNameTaken = false;  // another table is called like this one at its opening
  std::int64_t filling = 0;  // GrowingTable::filling
};

// The text joins the xmin of the table's rows in pg_class, pg_attribute and pg_description.
// PostgreSQL stamps a catalog row with a new xmin whenever it is updated, so an altered column or
// comment gives another text without the schema itself being read.
Version versionOf(Connection& connection, std::uint32_t table, const std::string& openedAs) {
  // The qiro_catalog tables may not exist, and a statement that names a missing table fails as a
  // whole, so they enter the SQL only where they are there.
  const bool isMarked = hasOwnTables(connection);
  std::string sql =
      "SELECT concat_ws('/', (SELECT xmin::text || relnamespace FROM pg_class WHERE oid = $1), (SELECT "
      "string_agg(xmin::text, ' ' ORDER BY attnum) FROM pg_attribute WHERE attrelid = $1 AND attnum > 0), "
      "(SELECT string_agg(xmin::text, ' ' ORDER BY objsubid) FROM pg_description WHERE objoid = $1 AND "
      "classoid = 'pg_class'::regclass)";
  // The count stands beside the sum because the sum of xmin alone is a weak sign of rows that were
  // added or removed.
  if (isMarked)
    sql +=
        ", (SELECT sum(xmin::text::bigint) FROM qiro_catalog.domains), (SELECT count(*) FROM "
        "qiro_catalog.domains)";
  // With an empty name nullif gives null, and so does to_regclass for a name that no table has.
  // The comparison is then null and not true.
  sql += "), to_regclass(nullif($2, ''))::oid <> $1, ";
  // markFilling() deletes the old row of this kind and inserts a new one without giving an id, so
  // the highest id tells one filling from the next. It is 0 where there was none.
  sql += isMarked ? "(SELECT coalesce(max(id), 0) FROM qiro_catalog.objects WHERE table_id = $1 AND kind = " +
                        literal(kFilled) + ")"
                  : "0";
  const Answer found = connection.ask(sql, {table, openedAs});
  return {found[0].utf8(0), found[0].truth(1), found[0].integer(2)};
}

// An aggregate over no rows still answers with one row, but of nulls, so a null in one of the four
// columns means that there is no box. `first` skips columns that come before the sides: extent()
// passes 1 to step over the snapshot.
std::optional<Box> boxIn(const Answer& sides, int first = 0) {
  for (int side = first; side < first + 4; ++side)
    if (sides.empty() || sides[0].isNull(side)) return {};
  return Box{sides[0].real(first), sides[0].real(first + 1), sides[0].real(first + 2),
             sides[0].real(first + 3)};
}

// Where the spatial index has its outermost boxes. It rounds them outwards, and may still have deleted rows.
// Nothing where no index has all rows as they are read.
std::optional<Box> extentOfIndex(Session& session, const ServerSchema& schema) {
  if (schema.isGeography || !isPlacedByIndex(session, schema)) return {};
  const auto at = static_cast<std::size_t>(schema.info.shape);
  const auto side = [&](const char* which) { return schema.postgis + which + "(box)"; };
  // bool_and over no indexes is null, so a table without a gist index on the column yields no row,
  // just like one whose index is partial or not valid. boxIn() then returns nothing.
  const std::string sql =
      "SELECT " + side("ST_XMin") + ", " + side("ST_YMin") + ", " + side("ST_XMax") + ", " + side("ST_YMax") +
      " FROM (SELECT " + schema.postgis +
      "_postgis_index_extent(c.oid, $2) AS box FROM pg_class c WHERE c.oid = $1 AND relkind IN ('r', 'm') "
      "AND NOT relhassubclass AND (SELECT bool_and(indisvalid AND indpred IS NULL) FROM pg_index i JOIN "
      "pg_class x ON x.oid = i.indexrelid JOIN pg_am m ON m.oid = x.relam WHERE i.indrelid = c.oid AND "
      "amname = 'gist' AND $3 = ANY (i.indkey))) AS indexed";
  Answer found;
  try {
    // The nested level keeps a refused function call from spoiling the transaction that the caller
    // may have open.
    session.together([&] {
      found = session.connection().ask(
          sql, {schema.name.id, schema.info.fields[at].name, schema.columns[at].number});
    });
  } catch (const Failure&) {
    // A lost connection is no sign of an older server and must reach the caller.
    if (session.connection().isLost()) throw;
    return {};  // an older PostGIS
  }
  return boxIn(found);
}

// What the session sees of the server, as long as it writes nothing itself: while this is the same, the rows of the
// table are too. Empty where that cannot be told, as of a view, or where rules choose the rows.
std::string stateOfRows(Session& session, const ServerSchema& schema) {
  // The text of a snapshot names the transactions that were running and the next one to come, so
  // it changes when somebody else writes. The session's own transaction must have no id yet: its
  // own writes would change the rows but not necessarily this text.
  Answer found;
  try {
    session.together([&] {
      found = session.connection().ask(
          "SELECT txid_current_snapshot()::text FROM pg_class WHERE oid = $1 AND relkind IN ('r', 'm') AND NOT "
          "relhassubclass AND NOT relrowsecurity AND NOT pg_is_in_recovery() AND txid_current_if_assigned() IS NULL",
          {schema.name.id});
    });
  } catch (const Failure&) {
    if (session.connection().isLost()) throw;  // else an older server
  }
  return found.empty() ? std::string() : found[0].utf8(0);
}

// The strip where the outermost shapes of a side end: left, below, right, above.
Box alongSide(Box box, std::size_t side) {
  constexpr double share = 1e-6;  // more than what the index rounds
  // Both bounds count, so the strip keeps some width where one of them is 0. For side 0 with XMin
  // 500000 and XMax 600000 the width is 1e-6 * 1100000 = 1.1, and the strip runs from 500000 to
  // 500001.1 over the full height.
  const auto width = [](double at, double across) { return share * (std::abs(at) + std::abs(across)); };
  if (side == 0) box.XMax = box.XMin + width(box.XMin, box.XMax);
  if (side == 1) box.YMax = box.YMin + width(box.YMin, box.YMax);
  if (side == 2) box.XMin = box.XMax - width(box.XMax, box.XMin);
  if (side == 3) box.YMin = box.YMax - width(box.YMax, box.YMin);
  return box;
}

// Why rows cannot bring their ids into a table without any; empty where they can.
std::wstring whyNewIds(Session& session, const ServerSchema& table, std::int64_t last) {
  // The table must have an id field, since info.oid serves as an index here.
  const ServerColumn& ids = table.columns[static_cast<std::size_t>(table.info.oid)];
  if (!table.canLock || !table.takesCopies || !ids.mayFill)
    return L"your rights there, or rules of its own, allow no others";
  // A last id of 40000 is too large for int2, which ends at 32767, but fits the other forms, which
  // are all held to 2147483647.
  if (last > (ids.form == Form::int2 ? std::numeric_limits<std::int16_t>::max()
                                     : std::numeric_limits<std::int32_t>::max()))
    return L"object ids there have no room for " + std::to_wstring(last);
  if (ids.sequence.empty() && table.newIds != NewIds::counted)
    return L"the server numbers them, and you may not use the sequence by which it does";
  // What comes back is again a reason, and an empty one lets the rows keep their ids.
  return session.numbers().takeFirst(table, last);
}

// A trigger, rule or policy keeps rows that were to be deleted.
struct KeptRows : Failure {};

// Who deletes rows that somebody else has deleted has what he wants; not so where they are still there, and
// where nobody can tell. Triggers that mark rows as deleted have moved them: `places` are those of before.
void requireGone(Session& session, const ServerSchema& schema, const std::string& rows,
                 const std::optional<std::vector<std::string>>& places) {
  // Count, operator and type are written with pg_catalog, so the search path in force cannot put
  // others of the same name in their place.
  std::string sql = "SELECT pg_catalog.count(*)" + rows;
  // A trigger that updates a row instead of deleting it leaves a new version at another place.
  // Counting just the old places tells such a row from one that was truly kept.
  if (places)
    sql += " AND " + placeOfRow() + " OPERATOR(pg_catalog.=) ANY (" + literal(arrayText(*places)) +
           "::pg_catalog.text[])";
  const Answer left = session.connection().ask(sql);
  // Without a unique key, finding nothing does not prove that the ids ever meant rows here, so
  // this is refused and not taken as success.
  if (left[0].integer(0) == 0 && !schema.key.isUnique) refuseUnknownRows(schema);
  if (left[0].integer(0) == 0) return;
  throw KeptRows{{E_ACCESSDENIED, left[0].text(0) + L" of the rows to delete from '" + schema.info.name +
                                      L"' would stay: a trigger, rule or policy of the table keeps them."}};
}

}  // namespace

ServerTable::ServerTable(std::shared_ptr<ServerStore> store, const TableName& name)
    : store_(std::move(store)),
      id_(name.id),
      openedAs_(name.quoted()),
      name_(store_->names().full(name.owner, name.table)) {
  // This first read may find the table under another id than the one given. readSchema() leaves
  // the locks alone while there is no schema_, so the lock is taken below, for the id that was
  // found. If the read throws, no lock has to be given back.
  opened_ = schema()->identity;
  store_->schemaLocks().opened(id_);
}

ServerTable::~ServerTable() {
  try {
    store_->schemaLocks().closed(id_);
  } catch (...) {
    // The connection is gone, and the lock with it.
  }
}

std::shared_ptr<const ServerSchema> ServerTable::schema() {
  const std::lock_guard lock(mutex_);
  const auto now = std::chrono::steady_clock::now();
  // Taken before the read: if the store moves on meanwhile, the older number is kept and the next
  // call looks again.
  const std::uint64_t generation = store_->generation();
  const bool holds = schema_ && !*schema_->isOutdated;
  if (holds && generation == generation_ && now - lookedAt_ < trust) return schema_;
  const auto session = store_->session();
  const auto read = [&] { readSchema(*session); };
  // A second pass happens when the table was not found but its name now leads to another id.
  // readSchema() then takes up that id; other failures go to the caller.
  for (bool isRead = false; !isRead;) {
    try {
      // What cannot be read must not end the caller's transaction.
      if (session->inTransaction())
        session->together(read);
      else
        read();
      isRead = true;
    } catch (const Failure& failure) {
      if (failure.code != STG_E_FILENOTFOUND || !isReplaced(*session)) throw;
    }
  }
  // Reached after a successful read, so a failed one does not count as a look. The time is that
  // from before the read, which makes the trusted span end sooner rather than later.
  generation_ = generation;
  lookedAt_ = now;
  return schema_;
}

// Somebody may put another table in the place of this one while it is read.
bool ServerTable::isReplaced(Session& session) const {
  return store_->names().numbered(session.connection(), id_, name_).id != id_;
}

void ServerTable::readSchema(Session& session) {
  Connection& connection = session.connection();
  Version version = versionOf(connection, id_, openedAs_);
  // Both are renewed even where the schema is kept, since they can change while the version text
  // stays the same.
  isNameTaken_ = version.isNameTaken, filling_ = version.filling;
  // A draft is called by another name as long as its run lasts.
  const bool isCalledSo =
      schema_ && schema_->info.name == store_->names().full(schema_->name.owner, schema_->name.table);
  // The name is compared too, because the store may call the table differently now though its
  // catalog rows have not changed.
  if (isCalledSo && version.text == version_ && !*schema_->isOutdated) return;
  const TableName name = store_->names().numbered(connection, id_, name_);
  if (name.id != id_) {  // somebody has dropped it and made it anew
    // The lock goes from the old id to the new one. The destructor later closes whatever id_
    // holds, so the two must change together.
    if (schema_) store_->schemaLocks().closed(id_);
    id_ = name.id;
    if (schema_) store_->schemaLocks().opened(id_);
    version = versionOf(connection, id_, openedAs_);
    filling_ = version.filling;
  }
  // It is empty after unfollow(), and the name found now becomes the one to watch.
  if (openedAs_.empty()) openedAs_ = name.quoted();
  auto schema = std::make_shared<const ServerSchema>(
      readTableSchema(session, store_->names(), store_->references(), name, schema_.get()));
  std::erase_if(earlier_, [](const auto& each) { return each.expired(); });
  // Readers and writers may still hold the old schema. A weak reference lets schemaOf() find it
  // for as long as they do, without keeping it alive.
  if (schema_) earlier_.push_back(schema_);
  schema_ = std::move(schema);
  name_ = schema_->info.name;
  // Set last, so that a read that throws leaves the old text and the next look tries again.
  version_ = std::move(version.text);
}

std::shared_ptr<const ServerSchema> ServerTable::schemaOf(const TableInfo* known) {
  {
    const std::lock_guard lock(mutex_);
    // Descriptions are told apart by address. That works because info() hands out a pointer that
    // keeps the whole schema alive, so the address cannot come to mean another one while somebody
    // holds it.
    if (known && known == &schema_->info) return schema_;
    for (const auto& each : earlier_) {
      if (auto schema = each.lock(); schema && known == &schema->info) return schema;
    }
  }
  // Outside the block above, as schema() takes the same mutex.
  return schema();
}

bool ServerTable::isInPlace() {
  const auto current = schema();
  const std::lock_guard lock(mutex_);
  return !isNameTaken_ && current->identity == opened_;
}

// Whoever asks in a transaction may have locked rows there: then none of others can begin until it ends.
std::int64_t ServerTable::filling() {
  const std::uint64_t period = store_->lockPeriod();
  // The first question in a lock period goes to the server, later ones use what is known. In
  // period 7 the first exchange returns an older number, the second returns 7. For period 0 the
  // exchange is skipped and filledIn_ stays as it was.
  const bool isSeen = period == 0 || period == filledIn_.exchange(period);
  return isSeen ? knownFilling() : fillingNow();
}
std::int64_t ServerTable::fillingNow() {
  lookAgain();
  return knownFilling();
}
std::int64_t ServerTable::knownFilling() {
  // Called for its effect: where a look is due it renews filling_.
  schema();
  const std::lock_guard lock(mutex_);
  return filling_;
}

void ServerTable::lookAgain() {
  const std::lock_guard lock(mutex_);
  // This ends the trust in schema(), not the schema: if the version text turns out the same,
  // schema_ stays as it is.
  lookedAt_ = {};
}

std::optional<std::int64_t> ServerTable::lastRow() {
  const auto current = schema();
  if (!current->key.isWhole()) return {};
  const auto session = store_->session();
  // Rows not yet sent would be missing from the largest number.
  session->settle();
  return largestNumber(*session, *current);
}

void ServerTable::follow(const TableName& name) {
  const std::lock_guard lock(mutex_);
  openedAs_ = name.quoted();
  isFollowed_ = true;
}
void ServerTable::unfollow() {
  const std::lock_guard lock(mutex_);
  // Does nothing unless follow() came before. The empty version makes the next look read the
  // schema anew, which also fills in the name again.
  if (std::exchange(isFollowed_, false)) openedAs_.clear(), version_.clear();
}

void ServerTable::moveTo(const TableName& name) {
  {
    const std::lock_guard lock(mutex_);
    store_->schemaLocks().closed(id_);
    id_ = name.id;
    store_->schemaLocks().opened(id_);
    openedAs_ = name.quoted();
    version_.clear();
    lookedAt_ = {};
  }
  // The block above has to end first, since schema() locks the mutex. Its cleared version and time
  // make this call read the new table.
  const auto current = schema();
  const std::lock_guard lock(mutex_);
  // From here on isInPlace() measures against the new table; before this the move would look like
  // a replacement.
  opened_ = current->identity;
}

std::shared_ptr<const ServerSchema> ServerTable::schemaOfRows(const TableInfo* known) {
  if (!isInPlace()) refuseReplaced(name_);
  return schemaOf(known);
}

std::shared_ptr<const TableInfo> ServerTable::info() {
  const auto current = schema();
  // The pointer shows the info but shares ownership of the whole schema, so the caller's
  // description stays valid after a newer schema has come.
  return {current, &current->info};
}

std::unique_ptr<RowReader> ServerTable::read(const RowQuery& query) {
  // Ids mean rows of the opened table, so a replaced one is refused before reading. A query
  // without ids can be read from whatever table is there now.
  if (query.ids) schemaOfRows();
  auto reader = openReader(shared_from_this(), query);
  if (!query.areKept) return reader;
  // As long as it reads nobody can write the table anew. Whether somebody has before is asked now.
  lookAgain();
  schemaOfRows();
  return reader;
}
std::unique_ptr<RowWriter> ServerTable::writer() { return openWriter(shared_from_this(), schema()); }
std::unique_ptr<RowWriter> ServerTable::writerOf(const TableInfo& known) {
  return openWriter(shared_from_this(), schemaOf(&known));
}

std::int64_t ServerTable::count(const RowQuery& query) {
  const auto current = schemaOf(query.table);
  RowQuery plain = query;
  // An order cannot change a count and would just cost time.
  plain.inOrderOfIds = false;
  const auto session = store_->session();
  session->settle();
  const std::string sql = "SELECT count(*) FROM " + current->name.quoted() + " AS " + kSearched +
                          selectionOf(*store_, *session, *current, plain);
  try {
    std::int64_t rows = 0;
    store_->reading(current->name, [&] { rows = session->connection().look(sql)[0].integer(0); });
    return rows;
  } catch (const Failure& failure) {
    // With a condition in the query a failure is put down to it and reported with its text. The
    // one excepted code and a lost connection have nothing to do with the condition and pass
    // unchanged.
    const bool isOfCondition = !query.where.empty() && failure.code != HRESULT_FROM_WIN32(33);
    if (!isOfCondition || session->connection().isLost()) throw;
    throw Failure{E_INVALIDARG, L"The condition '" + query.where + L"' is not valid: " + failure.words};
  }
}

// False where there is no place to say so, or others alone may.
bool ServerTable::markFilling() {
  bool isMarked = false;
  // One copy serves both statements, as id_ may change in another thread between them.
  const std::uint32_t id = id_;
  try {
    store_->change([&](Connection& connection) {
      if (!makeOwnTables(connection)) return;
      const std::wstring_view kind = kFilled;
      // Deleting first leaves one row for the table, however often it is filled.
      connection.ask("DELETE FROM qiro_catalog.objects WHERE kind = $1 AND table_id = $2", {kind, id});
      connection.ask(
          "INSERT INTO qiro_catalog.objects (kind, name, table_id, value) VALUES ($1, md5(random()::text || "
          "clock_timestamp()::text), $2, '')",
          {kind, id});
      isMarked = true;
    });
  } catch (const Failure& failure) {
    if (failure.code != E_ACCESSDENIED) throw;
    return false;
  }
  return isMarked;
}

bool ServerTable::takesIds(const std::function<std::int64_t()>& last) {
  const auto current = schema();
  // Quiet refusals: here and where the numbers are in use nothing is told to Losses, unlike the
  // reasons found below.
  if (store_->depth() == 0 || !current->key.isWhole()) return false;
  const auto session = store_->session();
  session->settle();
  if (!session->numbers().areUnused(*current)) return false;
  std::wstring refusal = whyNewIds(*session, *current, last());
  // The mark is written last, once nothing else stands against the ids, because it tells others
  // that the old ids mean new rows.
  if (refusal.empty() && !markFilling()) refusal = L"nobody could be told that its old ids mean new rows";
  if (!refusal.empty()) Losses::tell(L"its rows get new ids in '" + current->info.name + L"', as " + refusal);
  return refusal.empty();
}

Box ServerTable::extent() {
  const auto current = schema();
  if (current->info.shape < 0) return {};
  const auto session = store_->session();
  session->settle();
  const std::string& shape = placedShape(*session, *current);
  const auto side = [&](const char* function, const char* which) {
    return std::string(function) + "(" + current->postgis + which + "(" + shape + "))";
  };
  // The order is that of Box and of the side numbers in alongSide(): left, below, right, above.
  const std::string sides[] = {side("min", "ST_XMin"), side("min", "ST_YMin"), side("max", "ST_XMax"),
                               side("max", "ST_YMax")};
  const std::string from = " FROM " + current->name.quoted();
  const auto ask = [&](const std::string& sql) { return boxIn(session->connection().look(sql)); };
  // Four small searches replace the full read. A shape that reaches further left than those in the
  // left strip would lie in that strip too, so the minimum found there is exact; the same goes for
  // the other sides.
  if (const auto known = extentOfIndex(*session, *current)) {
    std::string sql = "SELECT ";
    for (std::size_t i = 0; i < std::size(sides); ++i)
      sql += (i > 0 ? ", (SELECT " : "(SELECT ") + sides[i] + from + " WHERE " +
             meets(*session, *current, alongSide(*known, i)) + ")";
    // Deleted rows can leave the box of the index too wide. A strip then holds no shape, its
    // aggregate is null, and the full read below follows.
    if (const auto exact = ask(sql)) return *exact;
  }
  // All rows have to be read: once as long as they are the same.
  const std::string all = ", " + sides[0] + ", " + sides[1] + ", " + sides[2] + ", " + sides[3] + from;
  const std::string state = stateOfRows(*session, *current);
  // Without a state nothing can be kept for later. The substr drops the leading comma and blank.
  if (state.empty()) return ask("SELECT " + all.substr(2)).value_or(Box{});
  {
    const std::lock_guard lock(mutex_);
    // The question holds the table's name and the shape expression, so a renamed table does not
    // get an answer to another question.
    if (extentOfRows_.state == state && extentOfRows_.question == all) return extentOfRows_.box;
  }
  // The snapshot is asked in the same statement as the sides, so the state that is kept belongs to
  // the rows that were read. The one from before may be older. The mutex is free during this long
  // read.
  const Answer found = session->connection().look("SELECT txid_current_snapshot()::text" + all);
  const Box box = boxIn(found, 1).value_or(Box{});
  const std::lock_guard lock(mutex_);
  extentOfRows_ = {found[0].utf8(0), all, box};
  return box;
}

std::shared_ptr<Author> ServerTable::author() {
  const std::lock_guard lock(mutex_);
  auto& author = authors_[workingThread()];
  if (!author) author = std::make_shared<Author>();
  return author;
}

void ServerTable::write(const std::function<void(Session&, const std::shared_ptr<Author>&)>& steps) {
  const auto own = author();
  const auto session = store_->writing();
  try {
    // Throws what became of earlier changes before new ones are added on top.
    own->tell();
    steps(*session, own);
  } catch (...) {
    store_->flush();
    throw;
  }
}

void ServerTable::flush() {
  // In this order, refusals that come up while the last rows are sent are told by this very call.
  store_->flush();
  author()->tell();
}

void ServerTable::update(std::int64_t id, std::span<const std::int32_t> fields,
                         std::span<const Cell> values) {
  if (fields.empty()) return;
  write([&](Session& session, const auto& author) {
    session.updates().add(author, schemaOfRows(), id, fields, values);
  });
}
void ServerTable::updateOf(const TableInfo& known, std::int64_t id, std::span<const std::int32_t> fields,
                           std::span<const Cell> values) {
  if (fields.empty()) return;
  write([&](Session& session, const auto& author) {
    // The field numbers count in the description that the caller holds, which may be older than
    // the current schema.
    session.updates().add(author, schemaOfRows(&known), id, fields, values);
  });
}

void ServerTable::remove(std::span<const std::int64_t> ids) {
  if (ids.empty()) return;
  write([&](Session& session, const auto& author) {
    // Settling sends waiting rows and lets the author hear of refusals; telling right after it
    // stops the deletion if one of this thread's was among them.
    session.settle();
    author->tell();
    // A primary key that was put off is built now, so that the search by id can use it.
    session.buildIndexes();
    // If the transaction fails later, the session tells the authors it has noted, and this thread
    // must be among them.
    session.noteAuthor(author);
    removeRows(session, ids);
  });
}

void ServerTable::removeRows(Session& session, std::span<const std::int64_t> ids) {
  // A remembered place helps with a single row; several are found by their keys.
  const std::string place = ids.size() == 1 ? session.takePlace(ids[0]) : "";
  // What others do with the table's name and its other fields does not matter to who deletes its rows: he
  // tries once more with the table as it is now.
  for (bool isAgain = false;; isAgain = true) {
    const auto current = schemaOfRows();
    try {
      return removeOf(session, *current, ids, place);
    } catch (const Failure&) {
      // One more try is made, and just when the schema has gone out of date: schema() then reads
      // it anew in the next pass.
      if (isAgain || !*current->isOutdated || session.connection().isLost()) throw;
    }
  }
}

void ServerTable::removeOf(Session& session, const ServerSchema& schema, std::span<const std::int64_t> ids,
                           const std::string& place) {
  // Shared by the SELECT, the DELETE and the count in requireGone(), so that all three speak of
  // the same rows.
  const std::string rows =
      " FROM " + schema.name.quoted() + " AS " + kSearched + " WHERE " + schema.key.isOneOf(kSearched, ids);
  std::optional<std::vector<std::string>> places;
  const auto removeAll = [&] {
    Connection& connection = session.connection();
    // On the second run the places are noted before anything is deleted, as a trigger may move the
    // rows.
    if (places)
      for (const AnswerRow row : connection.ask("SELECT " + placeOfRow() + rows))
        places->push_back(row.utf8(0));
    Answer deleted;
    // The key condition stays in force beside the place, so another row that lies there by now is
    // not deleted.
    if (!place.empty()) deleted = connection.ask("DELETE" + rows + " AND " + liesAt(place));
    // Runs where no place was known or the row has moved away from it.
    if (deleted.changed() == 0) deleted = connection.ask("DELETE" + rows);
    requireSameTable(session, schema);
    // For three ids, four deleted rows mean that an id occurs twice, and throwing undoes the
    // deletion. Two deleted rows lead to the question whether the third is still there. An id
    // given twice also ends there, and passes with a unique key since nothing is left.
    if (deleted.changed() > static_cast<std::int64_t>(ids.size())) refuseTwins(schema);
    if (deleted.changed() < static_cast<std::int64_t>(ids.size())) requireGone(session, schema, rows, places);
  };
  try {
    try {
      session.together(removeAll, Session::Names::users);
    } catch (const KeptRows&) {
      if (schema.name.kind != "TABLE") throw;
      // The failed run was rolled back, so the rows are at their old places again. A value here,
      // even an empty list, switches on the noting of places in removeAll.
      places.emplace();  // once more, to see whether they were marked
      session.together(removeAll, Session::Names::users);
    }
  } catch (const Failure&) {
    explainFailure(session.connection(), schema);
    throw;
  }
}

std::int32_t ServerTable::idOfReference(ISpatialReference* reference) {
  const auto known = schema();
  // 0 where no id is needed: there is no reference, the column has one of its own, or it is a
  // geography.
  if (!reference || known->shapeForm.reference > 0 || known->isGeography) return 0;
  const std::lock_guard lock(mutex_);
  if (ownReference_.first != reference) {
    const auto session = store_->session();
    // The ComPtr keeps the reference alive. Otherwise a new object could get the same address and
    // would be given the old id by the comparison above.
    ownReference_ = {ComPtr<ISpatialReference>(reference),
                     store_->references().idOf(session->connection(), reference)};
  }
  return ownReference_.second;
}

}  // namespace qiro::store::postgres
