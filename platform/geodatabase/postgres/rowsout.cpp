// Reads rows through a cursor of the server, some at a time. While the caller looks at some, the next ones
// come.
#include <algorithm>
#include <charconv>
#include <cmath>
#include <set>

#include "platform/com/losses.h"
#include "platform/geodatabase/conditiontime.h"
#include "platform/geodatabase/postgres/comparedtypes.h"
#include "platform/geodatabase/postgres/rowaccess.h"
#include "platform/geodatabase/postgres/shapecolumn.h"
#include "platform/geodatabase/renewedrows.h"
#include "platform/geodatabase/store/chosenrows.h"
#include "platform/geodatabase/store/keptrows.h"
#include "platform/geodatabase/store/searchbox.h"
#include "platform/text/numbers.h"

namespace qiro::store::postgres {
namespace {

// So many bytes come at once, give or take a row; as many wait on the way.
constexpr std::size_t bytesAtOnce = 2 << 20;
constexpr int firstRows = 100, mostRows = 50'000;

std::string numberText(double value) {
  // An endless box reaches as far as boxes on the server do.
  constexpr double farthest = 1e300;
  char digits[32];
  return {digits, std::to_chars(digits, std::end(digits), std::clamp(value, -farthest, farthest)).ptr};
}

std::string envelope(const ServerSchema& schema, const Box& box) {
  std::string sides;
  for (const double side : {box.XMin, box.YMin, box.XMax, box.YMax}) sides += numberText(side) + "::float8, ";
  return schema.postgis + "ST_MakeEnvelope(" + sides + std::to_string(schema.shapeForm.reference) + ")";
}

// Boxes of a geography lie in space: its index finds what lies near the box's outline on the globe, whose
// sides are bent there. Nothing for a box that has no such outline.
std::string meetsOnGlobe(const ServerSchema& schema, const Box& box) {
  constexpr double farthest = 170, lastLatitude = 89, margin = 0.01, degreesAtOnce = 1;
  const Box grown{box.XMin - margin, box.YMin - margin, box.XMax + margin, box.YMax + margin};
  const bool isSmall = grown.XMax - grown.XMin < farthest && grown.XMin >= -180 && grown.XMax <= 180 &&
                       grown.YMin >= -lastLatitude && grown.YMax <= lastLatitude;
  if (!isSmall) return {};
  return schema.columns[static_cast<std::size_t>(schema.info.shape)].name + " OPERATOR(" + schema.postgis +
         "&&) " + schema.postgis + "ST_Segmentize(" + envelope(schema, grown) + ", " +
         numberText(degreesAtOnce) + "::float8)::" + schema.postgis + "geography";
}

// Where the next row comes from:
//   on its way    rows_, then next_, which the server sends meanwhile       session_
//   taken along   rows_, then kept_: somebody needed the connection         !session_
//   read again    again_, some at a time by their ids in rest_: the
//                 transaction that had locked the rows is over              again_
class Reader final : public RowReader, public OpenRows {
 public:
  Reader(std::shared_ptr<ServerTable> table, const RowQuery& query)
      : OpenRows(table->schema()->name.id),
        table_(std::move(table)),
        schema_(table_->schemaOf(query.table)),
        session_(table_->store().session()) {
    static std::atomic<std::uint64_t> cursors = 0;
    cursor_ = "rows" + std::to_string(++cursors);
    session_->settle();
    fields_ = query.fields;
    where_ = query.where;
    box_ = query.box;
    forEachPart(parsedCondition(where_), [this](const Expression& part) {
      seesOtherRows_ = seesOtherRows_ || part.kind == Expression::Kind::query;
    });
    const bool areAllWanted = query.ids && !query.inOrderOfIds && query.where.empty() && !query.box;
    // Who has found nothing asks for a number that no row ever has.
    if (areAllWanted && !schema_->key.isUnique)
      wantedRows_ = static_cast<std::size_t>(
          std::ranges::count_if(*query.ids, [](std::int64_t row) { return row > 0; }));
    const ConditionTime same(readAt_);
    open(query);
  }
  ~Reader() override {
    try {
      end();
    } catch (...) {
      if (session_) leave();  // the connection is gone, and the rows with it
    }
  }

  bool next() override {
    const bool isRow = isAtRow_ = nextRow();
    if (isRow && isLocking_ && schema_->key.isWhole()) last_ = std::max(last_, id());
    if (wantedRows_ > 0 && isRow) found_.insert(id());
    if (wantedRows_ > found_.size() && !isRow) refuseUnknownRows(*schema_);
    return isRow;
  }

  // Rows that were read without locks get them now, and those that are to come are read with theirs from here on.
  std::shared_ptr<void> hold(std::vector<std::int64_t>& rows) override {
    if (!schema_->canLock) return nullptr;
    const auto session = table_->store().writing();
    if (isLocking_ && lockPeriod_ == session->lockPeriod()) return notePlace(*session, rows), nullptr;
    const std::unique_ptr<Reader> locked = readAgain(rows);
    rows.clear();
    while (locked->nextOfOwn()) rows.push_back(locked->id());
    isLocking_ = true;
    lockPeriod_ = 0;
    return nullptr;
  }

 private:
  // Of the row at which it stands, where it alone is held.
  void notePlace(Session& session, const std::vector<std::int64_t>& rows) const {
    const Reader& own = again_ ? *again_ : *this;
    if (own.place_ > 0 && isAtRow_ && rows.size() == 1)
      session.notePlace(rows[0], std::string(own.valueAt(own.place_)));
  }

  // Those of the rows that still are what was asked for, locked.
  std::unique_ptr<Reader> readAgain(std::vector<std::int64_t> rows) const {
    const ConditionTime same(readAt_);
    RowQuery query;
    query.table = &schema_->info;
    query.fields = fields_;
    query.where = seesOtherRows_ ? L"" : where_;
    query.box = box_;
    query.ids = std::move(rows);
    query.inOrderOfIds = query.held = true;
    return std::make_unique<Reader>(table_, query);
  }

  // Who has replaced the table that he goes through is told, and does not go on with the ids of old rows.
  void requireInPlace() {
    if (std::exchange(replacements_, replacementsHere()) != replacementsHere()) table_->schemaOfRows();
  }

  bool nextRow() {
    requireInPlace();
    if (!isLocking_) return nextOfOwn();
    const std::uint64_t now = table_->store().lockPeriod();
    const bool areFree = now != 0 && now != lockPeriod_;
    return areFree || again_ ? nextOfAgain(areFree) : nextOfOwn();
  }

  bool nextOfOwn() {
    if (++row_ < rows_.size()) return true;
    if (!next_ && session_) session_->connection().settle();
    rows_ = next_ ? std::move(*next_) : Answer();
    next_.reset();
    row_ = 0;
    if (session_) ask();
    if (rows_.size() > 0) return true;
    if (!kept_.empty()) return keptRow_ = kept_.next(), true;
    if (failure_) std::rethrow_exception(failure_);
    return false;
  }

  // The transaction that has locked the rows is over, and another one goes on: others may have changed those
  // that are still to come. They are read again, the more at once the longer it goes on.
  bool nextOfAgain(bool areFree) {
    if (!again_) findRest();
    if (areFree) rest_.doubt();
    while (areFree || !again_ || !again_->nextOfOwn()) {
      while (rest_.isSure()) rest_.miss();  // they did not come again
      if (rest_.isAtEnd()) return tellRenewed(), false;
      const std::span<const std::int64_t> asked = rest_.toAsk();
      again_ = readAgain({asked.begin(), asked.end()});
      rest_.beSureOf(asked.size());
      lockPeriod_ = again_->lockPeriod_;
      areFree = false;
    }
    rest_.comeTo(again_->id());
    return true;
  }

  // Rows that were to come are gone. Where there are new ones, it would look as if there were no more.
  void tellRenewed() {
    RowQuery missed, newer;
    missed.ids = rest_.missed();
    if (missed.ids->empty() || !schema_->key.isWhole()) return;
    const auto rows = static_cast<std::int64_t>(missed.ids->size());
    if (table_->count(missed) == rows) return;  // they are not what was asked for any more
    newer.where = where_;
    newer.box = box_;
    const auto session = table_->store().session();
    const std::string chosen = selectionOf(table_->store(), *session, *schema_, newer);
    const std::string isNewer = std::string(kSearched) + "." + schema_->key.columns[0] +
                                " OPERATOR(pg_catalog.>) " + std::to_string(last_);
    const Answer found =
        session->connection().look("SELECT 1 FROM " + schema_->name.quoted() + " AS " + kSearched + chosen +
                                   (chosen.empty() ? " WHERE " : " AND ") + isNewer + " LIMIT 1");
    if (!found.empty()) RenewedRows::tell(schema_->info.name);
  }

  // Without a key rows that hold the same have one id: they are found together.
  void findRest() {
    std::set<std::int64_t> known;
    while (nextOfOwn()) {
      const std::int64_t row = schema_->key.idOf(valueAt(0));
      if (schema_->key.isWhole()) last_ = std::max(last_, row);
      if (schema_->key.isUnique || known.insert(row).second) rest_.add(row);
    }
  }

 public:
  std::int64_t id() override { return again_ ? again_->id() : schema_->key.idOf(valueAt(0)); }

  Cell cell(std::int32_t field) override {
    if (again_) return again_->cell(field);
    const auto at = static_cast<std::size_t>(field);
    if (field == schema_->info.oid) return Cell::of(id());
    const std::string_view value = positions_[at] < 0 ? std::string_view() : valueAt(positions_[at]);
    if (!value.data()) return {};
    const Form form = schema_->columns[at].form;
    const Cell cell = cellOf(value, form, schema_->shapeForm, buffers_[at]);
    if (schema_->columns[at].isExact && form == Form::decimal && cell.kind == Cell::Kind::real &&
        !std::isfinite(cell.real)) {
      Losses::count(schema_->info.fields[at].name, L"no number, and left empty");
      return {};
    }
    const double number = cell.kind == Cell::Kind::integer ? static_cast<double>(cell.integer) : cell.real;
    if (!schema_->columns[at].isExact && Losses::areHeard() && !keepsDigits(value, number))
      Losses::count(schema_->info.fields[at].name, L"rounded to the digits of a double");
    if (!cell.isNull() && Losses::areHeard() && hasMicroseconds(value, form))
      Losses::count(schema_->info.fields[at].name, L"rounded to milliseconds");
    if (cell.isNull() && (form == Form::day || form == Form::moment || form == Form::zoned))
      Losses::count(schema_->info.fields[at].name, L"infinite or too long ago for a date, and left empty");
    return cell;
  }

  bool hasOwnConnection() const override { return isOwn_ && session_; }

  // The rest comes now. Whoever needs the connection is not told what goes wrong with these rows.
  void letGo() override {
    if (!session_) return;
    session_->connection().settle();
    try {
      while (session_ && hasMore_) {
        session_->connection().send(fetch(), nullptr);
        const Answer rows = receive();
        for (const AnswerRow row : rows) keep(row);
      }
      close();
    } catch (...) {
      failure_ = std::current_exception();
      if (session_) close();
    }
  }

 private:
  void keep(const AnswerRow& row) {
    for (int column = 0; column <= wanted_; ++column)
      kept_.add(row.isNull(column) ? Cell() : Cell::bytes(row.bytes(column)));
    kept_.endRow();
  }
  std::string_view valueAt(int column) const {
    if (rows_.empty()) return keptRow_[static_cast<std::size_t>(column)].data;
    return rows_[row_].isNull(column) ? std::string_view() : rows_[row_].bytes(column);
  }

  std::string statement(const RowQuery& query) {
    std::string columns = schema_->key.of(kSearched);
    positions_.assign(schema_->columns.size(), -1);
    buffers_.resize(schema_->columns.size());
    const auto want = [&](std::size_t field) {
      if (positions_[field] >= 0 || static_cast<std::int32_t>(field) == schema_->info.oid) return;
      positions_[field] = ++wanted_;
      columns += ", " + schema_->columns[field].read;
    };
    if (query.fields.empty())
      for (std::size_t i = 0; i < positions_.size(); ++i) want(i);
    for (const std::int32_t field : query.fields) want(static_cast<std::size_t>(field));

    if (isLocking_ && !schema_->key.isUnique) columns += ", " + placeOfRow(), place_ = ++wanted_;

    std::string sql = "SELECT " + columns + " FROM " + schema_->name.quoted() + " AS " + kSearched;
    const ServerDialect dialect(table_->store(), *schema_);
    std::string order =
        sqlOf(withMeaningOfFiles(typedOrder(query.order, schema_->info, dialect.tables()), dialect), dialect);
    if (query.inOrderOfIds && query.ids) {
      sql += " JOIN unnest(" + schema_->key.listOf(*query.ids) +
             ") WITH ORDINALITY AS wanted (wanted_id, wanted_place) ON " +
             schema_->key.isSame(kSearched, "wanted_id");
      order = "ORDER BY wanted_place";
    }
    if (isLocking_ && order.empty()) order = "ORDER BY 1";  // those who take several rows take them in turn
    sql += selectionOf(table_->store(), *session_, *schema_, query) + " " + order;
    // Others may go on adding rows that refer to these.
    return isLocking_ ? sql + " FOR NO KEY UPDATE OF " + kSearched : sql;
  }

  // A failure must leave the transaction that the rows are read in. Functions in views find what their user's
  // do.
  std::string fetch(const std::string& before = "") const {
    const Connection& connection = session_->connection();
    const std::string fetch = before + connection.asUser() + "FETCH " + std::to_string(asked_) + " FROM " +
                              cursor_ + "; " + connection.afterOthers();
    return isOwn_ ? fetch
                  : std::string("SAVEPOINT fetching; ") + (isLocking_ ? "" : Connection::onlyReading) +
                        fetch + "RELEASE fetching";
  }

  // Two transactions that change what they have read must not both begin with the same. The rows come at
  // once: the server would pass over those that change before they are fetched.
  void open(const RowQuery& query) {
    isOwn_ = !session_->inTransaction();
    isLocking_ = (query.held ? !isOwn_ : query.stable && session_->depth() > 0) && schema_->canLock;
    const std::string declare =
        "DECLARE " + cursor_ + " BINARY NO SCROLL CURSOR FOR " + statement(query) + "; ";
    asked_ = firstRows;
    const auto session = session_;  // a failure leaves it
    try {
      table_->store().reading(schema_->name, [&] {
        session_->connection().send((isOwn_ ? "BEGIN READ ONLY; " : "") + fetch(declare), nullptr);
        next_ = receive();
      });
    } catch (const Failure& failure) {
      explainFailure(session->connection(), *schema_);
      const bool isOfCondition = !query.where.empty() && failure.code != HRESULT_FROM_WIN32(33);
      if (!isOfCondition || session->connection().isLost()) throw;
      throw Failure{E_INVALIDARG, L"The condition '" + query.where + L"' is not valid: " + failure.words};
    }
    session_->enter(*this);
    table_->store().readers().enter(*this);
    try {
      requireSame(*next_);
    } catch (...) {
      end();
      throw;
    }
    if (!isLocking_) return;
    lockPeriod_ = session->lockPeriod();
    letGo();
  }

  // Another program may have put another table under the same name, or other columns. The answer says where
  // its columns come from, unless all of them are computed.
  void requireSame(const Answer& rows) {
    bool isKnown = false;
    const auto check = [&](int at, std::size_t field) {
      const ServerColumn& column = schema_->columns[field];
      isKnown = true;
      if (rows.tableOf(at) != schema_->name.id) refuseOtherTable(*schema_);
      if (rows.typeOf(at) != column.typeId || rows.numberOf(at) != column.number)
        refuseChangedField(*schema_, schema_->info.fields[field].name);
    };
    if (schema_->key.isWhole()) check(0, static_cast<std::size_t>(schema_->info.oid));
    for (std::size_t i = 0; i < positions_.size(); ++i)
      if (positions_[i] >= 0 && schema_->columns[i].read == schema_->columns[i].name) check(positions_[i], i);
    if (!isKnown) explainFailure(session_->connection(), *schema_);
  }

  // Sends for the next rows. They are taken when somebody wants them, or the connection for something else.
  void ask() {
    if (!hasMore_) return close();
    const std::size_t each =
        std::max<std::size_t>(rows_.memory() / static_cast<std::size_t>(rows_.size()), 1);
    asked_ = static_cast<int>(std::clamp<std::size_t>(bytesAtOnce / each, 1, mostRows));
    session_->connection().send(fetch(), [this] {
      try {
        next_ = receive();
      } catch (...) {
        failure_ = std::current_exception();
      }
    });
  }

  Answer receive() {
    try {
      Answer rows = session_->connection().receive();
      hasMore_ = rows.size() == asked_;
      return rows;
    } catch (...) {
      const auto session = leave();
      if (!session->connection().isLost())
        session->connection().run(isOwn_ ? "ROLLBACK" : "ROLLBACK TO fetching; RELEASE fetching");
      throw;
    }
  }

  void end() {
    if (!session_) return;
    session_->connection().settle();
    close();
  }

  // While a cursor is open its table cannot change.
  void close() {
    if (!session_) return;
    const auto session = leave();
    Connection& connection = session->connection();
    if (isOwn_)
      connection.run("ROLLBACK");  // also of what functions in views have set
    else
      connection.send("CLOSE " + cursor_, [&connection] { connection.receive(); });
  }

  std::shared_ptr<Session> leave() {
    session_->leave(*this);
    table_->store().readers().leave(*this);
    return std::exchange(session_, nullptr);
  }

  std::shared_ptr<ServerTable> table_;
  std::shared_ptr<const ServerSchema> schema_;
  std::shared_ptr<Session> session_;  // until all rows have come
  bool isOwn_ = false;                // the session serves this reader alone
  bool isLocking_ = false;            // nobody else changes the rows before the transaction ends
  std::uint64_t lockPeriod_ = 0;      // in which they were locked
  std::uint64_t replacements_ = replacementsHere();
  std::vector<std::int32_t> fields_;  // that were asked for, with what the rows must still fulfil then
  std::wstring where_;
  std::optional<Box> box_;
  bool seesOtherRows_ = false;  // by a query in `where_`, also what the caller has changed: it is asked once
  const ConditionTime::Moment readAt_ = ConditionTime::now();
  std::unique_ptr<Reader> again_;  // has the next rows, once others could change them
  ChosenRows rest_;                // the rows that were left then
  std::int64_t last_ = 0;          // the greatest id of all that were chosen
  std::size_t wantedRows_ = 0;  // of a table without a key: who asks for them is told of those that are gone
  std::set<std::int64_t> found_;  // of these
  std::string cursor_;
  std::vector<int> positions_;  // of fields among the cursor's columns; the first is the key
  std::vector<std::string> buffers_;
  int asked_ = 0;
  bool hasMore_ = true;
  int wanted_ = 0;  // fields
  bool isAtRow_ = false;
  int place_ = 0;  // the column that tells where a row without a key lies
  Answer rows_;
  int row_ = 0;
  std::optional<Answer> next_;  // that have come meanwhile
  KeptRows kept_;
  std::span<const Cell> keptRow_;  // of these, where it stands at one
  std::exception_ptr failure_;     // told behind the rows that came before it
};

}  // namespace

std::string placeOfRow() {
  return std::string("pg_catalog.concat(") + kSearched + ".tableoid, ' ', " + kSearched + ".ctid)";
}
std::string liesAt(const std::string& place) {
  const std::size_t end = place.find(' ');
  const std::string row = kSearched;
  return row + ".tableoid OPERATOR(pg_catalog.=) " + literal(place.substr(0, end)) + "::pg_catalog.oid AND " +
         row + ".ctid OPERATOR(pg_catalog.=) " + literal(place.substr(end + 1)) + "::pg_catalog.tid";
}

std::string meets(Session& session, const ServerSchema& schema, const Box& box) {
  return placedShape(session, schema) + " OPERATOR(" + schema.postgis + "&&) " + envelope(schema, box);
}

// PostGIS would put exchanged sides in order: who reaches over both meets a line at each.
static std::string meetsAny(Session& session, const ServerSchema& schema, const SearchBox& box) {
  const std::string own = meets(session, schema, box);
  if (!box.around) return own;
  const Box &sides = *box.around, west{sides.XMax, sides.YMin, sides.XMax, sides.YMax},
            east{sides.XMin, sides.YMin, sides.XMin, sides.YMax};
  return "(" + own + " OR (" + meets(session, schema, west) + " AND " + meets(session, schema, east) + "))";
}

std::string selectionOf(ServerStore& store, Session& session, const ServerSchema& schema,
                        const RowQuery& query) {
  std::string text;
  const auto add = [&](const std::string& condition) {
    text += (text.empty() ? " WHERE " : " AND ") + condition;
  };
  const ServerDialect dialect(store, schema);
  const Expression condition =
      withMeaningOfFiles(typedCondition(query.where, schema.info, dialect.tables()), dialect);
  if (!condition.isEmpty()) add("(" + sqlOf(condition, dialect) + ")");
  if (query.box && schema.info.shape >= 0) {
    const SearchBox box(schema.info, *query.box);
    if (box.IsEmpty()) return " WHERE false";
    add(meetsAny(session, schema, box));
    const std::string onGlobe = schema.isGeography ? meetsOnGlobe(schema, box) : "";
    if (!onGlobe.empty()) add(onGlobe);
  }
  if (query.ids && !query.inOrderOfIds) add(schema.key.isOneOf(kSearched, *query.ids));
  return text;
}

std::unique_ptr<RowReader> openReader(const std::shared_ptr<ServerTable>& table, const RowQuery& query) {
  return std::make_unique<Reader>(table, query);
}

}  // namespace qiro::store::postgres
