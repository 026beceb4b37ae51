// Appends rows with COPY, many at a time; with INSERT where the server wants that, or the caller the id that
// a row gets. A refused row does not take the others with it.
#include <algorithm>
#include <exception>
#include <sstream>

#include "platform/com/losses.h"
#include "platform/geodatabase/postgres/changedvalues.h"
#include "platform/geodatabase/postgres/rowaccess.h"
#include "platform/geodatabase/postgres/serverdialect.h"
#include "platform/geodatabase/postgres/waitingrows.h"
#include "platform/geodatabase/refusedrows.h"

namespace qiro::store::postgres {
namespace {

// Rows are kept until the server has taken them: it may refuse some. Many go piece by piece.
constexpr std::size_t bytesAtOnce = 4 << 20, bytesOfPiece = 1 << 16;
// Ids are taken from a sequence in blocks that grow: few are left over when few rows come.
constexpr std::int64_t growth = 8, mostIds = 32'768;

// Where the rows are that were given:
//   waiting       rows_, all with the same columns (isSent_) and numbered in
//                 one way (numbering_); the session sends them when it must    isWaiting_
//   copying       the first sent_ bytes of rows_ are on their way, by COPY     isCopying_
//   early         early_: refused, as they refer to rows that may still come
//   refused       nowhere; refused_ and diverted_ are told at the next call
class Writer final : public RowWriter, public UnsentRows {
 public:
  Writer(std::shared_ptr<ServerTable> table, std::shared_ptr<const ServerSchema> schema)
      : UnsentRows(true), table_(std::move(table)), schema_(std::move(schema)) {
    isSent_.resize(schema_->columns.size()), lacksSome_ = isSent_;
    given_.resize(schema_->columns.size());
  }
  ~Writer() override {
    try {
      flushAll();  // who must know calls flush, or ends the transaction
    } catch (...) {
    }
    if (isCopying_) session_->connection().forget();
  }

  void tellIds(bool tell) override { tellsIds_ = tell; }

  std::int64_t insert(std::span<const Cell> row, std::optional<std::int64_t> id) override {
    author_->tell();
    isCopied_ = Losses::areHeard();
    const Numbering numbering = id                                       ? Numbering::none
                                : isCounted_                             ? Numbering::here
                                : schema_->newIds == NewIds::fromTrigger ? Numbering::byTrigger
                                                                         : Numbering::none;
    const bool isKnown = id || (tellsIds_ && schema_->newIds == NewIds::fromSequence);
    const bool isAlone = tellsIds_ && (!isKnown || mayGetAnother());
    if (isWaiting_ && (numbering != numbering_ || isAlone || hasUsedNumbers())) session_->settle();
    numbering_ = numbering;
    chooseColumns(row, isKnown || numbering != Numbering::none);
    makePlaceForShape(row);
    if (!isWaiting_) wait(), author_->tell();  // the connection of earlier rows may have gone
    const std::int64_t newId = id ? *id : isKnown ? idOfSequence() : noId;
    append(row, numbering == Numbering::byTrigger ? Cell() : Cell::of(isKnown ? newId : 0));
    noteNumbers(row, id);
    if (isAlone) return insertAlone(newId);
    if (schema_->takesCopies && rows_.bytes().size() - sent_ > bytesOfPiece) sendPiece();
    if (rows_.bytes().size() > bytesAtOnce) {
      hasMore_ = true;
      session_->settle();
      hasMore_ = false;
      if (!early_.empty()) wait();
    }
    return newId;
  }

  void flush() override {
    flushAll();
    author_->tell();
  }

  const std::shared_ptr<Author>& author() const override { return author_; }
  void send() override {
    session_->leave(*this);
    isWaiting_ = false;
    if (isCopying_) {
      session_->connection().settle();
    } else if (!rows_.empty()) {
      numberRows();
      sendRows(0, rows_.size());
      clear();
    }
    if (!hasMore_) sendEarly();
    keepSequencesAhead();
    tellRefused();
  }
  void abandon() noexcept override {
    isWaiting_ = false;
    early_.clear();
    clear();
  }

 private:
  void flushAll() {
    if (session_) session_->flush();
    session_.reset();
    writtenBefore_.reset();
    table_->store().flush();
  }

  // The server fills in a column that is left out, for all rows that go together. A field that may have no
  // value is left out only where nobody has chosen that.
  void chooseColumns(std::span<const Cell> row, bool isIdKnown) {
    const auto isWanted = [&](std::size_t i) {
      if (!schema_->columns[i].isWritten) return false;
      if (static_cast<std::int32_t>(i) == schema_->info.oid) return isIdKnown;
      if (!schema_->columns[i].mayFill && row[i].isNull()) return false;
      const bool isFilled = row[i].isUnset || (row[i].isNull() && schema_->info.fields[i].filledByStore);
      if (!schema_->columns[i].hasDefault || !isFilled) return true;
      // Rows with and without a value go together where the statement can bring the default.
      const bool isKept =
          isSent_[i] && !schema_->columns[i].filling.empty() && !schema_->info.fields[i].nullable;
      lacksSome_[i] = lacksSome_[i] || isKept;
      return isKept;
    };
    std::vector<bool> wanted(row.size());
    bool needsCasts = hasCasts_;
    for (std::size_t i = 0; i < row.size(); ++i) {
      wanted[i] = isWanted(i);
      needsCasts = needsCasts || (wanted[i] && !schema_->columns[i].sent.name.empty() && !row[i].isNull()) ||
                   lacksSome_[i];
    }
    if (wanted == isSent_ && needsCasts == hasCasts_) return;
    if (isWaiting_) session_->settle();
    isSent_ = std::move(wanted);
    hasCasts_ = needsCasts;
  }

  void append(std::span<const Cell> row, const Cell& id) {
    std::string& bytes = rows_.bytes();
    const std::size_t start = bytes.size();
    try {
      appendNumber(bytes, static_cast<std::int16_t>(std::ranges::count(isSent_, true)));
      for (std::size_t i = 0; i < row.size(); ++i) {
        const bool isId = static_cast<std::int32_t>(i) == schema_->info.oid;
        if (isSent_[i]) appendCell(bytes, isId ? id : row[i], i);
      }
    } catch (...) {
      bytes.resize(start);
      throw;
    }
    rows_.endRow(id.integer);
  }

  // Files take any value in any field. A copy of one goes on without those that the server would refuse.
  void appendCell(std::string& bytes, const Cell& cell, std::size_t field) {
    const std::size_t start = bytes.size();
    const Form form = schema_->columns[field].form;
    try {
      const bool isCopied = form == Form::text && cell.kind == Cell::Kind::text && Losses::areHeard();
      appendValue(bytes, isCopied ? Cell::text(fittingText(cell.data, schema_->info.fields[field])) : cell,
                  form, shapeForm_);
      countChange(cell, schema_->columns[field], schema_->info.fields[field].name);
    } catch (const Failure&) {
      if (form == Form::shape || !Losses::areHeard()) throw;
      bytes.resize(start);
      appendValue(bytes, {}, form, shapeForm_);
      Losses::count(schema_->info.fields[field].name, L"unfit for the field, and left empty");
    }
  }
  static std::string_view fittingText(std::string_view text, const FieldInfo& field) {
    if (const std::size_t zero = text.find('\0'); zero != std::string_view::npos) {
      Losses::count(field.name, L"cut at a zero byte");
      text = text.substr(0, zero);
    }
    const auto longest = static_cast<std::size_t>(std::max(field.length, 0));
    if (longest == 0 || text.size() <= longest) return text;
    std::size_t letters = 0, end = 0;
    const auto beginsLetter = [&] { return (text[end] & 0xC0) != 0x80; };
    while (end < text.size() && (!beginsLetter() || letters++ < longest)) ++end;
    if (end < text.size()) Losses::count(field.name, L"cut to " + std::to_wstring(longest) + L" letters");
    return text.substr(0, end);
  }

  void makePlaceForShape(std::span<const Cell> row) {
    const std::int32_t shape = schema_->info.shape;
    if (shape < 0 || takesAnyShapes_ || takes(shapeForm_, row[static_cast<std::size_t>(shape)])) return;
    takesAnyShapes_ = true;
    if (table_->store().newTables().takeAnyShapes(*table_->store().writing(), *schema_)) shapeForm_.kind = 0;
  }

  void clear() noexcept {
    rows_.clear();
    sent_ = numbered_ = 0;
  }

  void wait() {
    session_ = table_->store().writing();
    if (isCopied_ && !schema_->leavesOutKnown && !writtenBefore_) writtenBefore_ = writtenRows(), taken_ = 0;
    session_->enlist(*this);
    isWaiting_ = true;
  }

  std::string sentColumns() const {
    std::string columns;
    for (std::size_t i = 0; i < isSent_.size(); ++i) {
      if (isSent_[i]) columns += (columns.empty() ? "" : ", ") + schema_->columns[i].name;
    }
    return columns;
  }
  std::string copyStatement() const {
    return "COPY " + schema_->name.quoted() + " (" + sentColumns() + ") FROM STDIN (FORMAT binary)";
  }
  bool takesCopies() const {
    return schema_->takesCopies && !hasCasts_ && std::ranges::count(isSent_, true) > 0;
  }

  // Many rows are on their way while the next ones are made.
  void sendPiece() {
    if (!takesCopies()) return;
    constexpr std::size_t more = 4;  // rows to come, for which nobody can be asked
    if (!isCopying_) table_->store().newTables().postponeIndexes(*session_, schema_->name);
    numberRows(more);
    if (!isCopying_) {
      session_->push(Session::Names::users);
      try {
        session_->connection().beginCopy(copyStatement(), [this] { endCopy(); });
      } catch (...) {
        session_->undo();
        clear();
        explainFailure(session_->connection(), *schema_);
        throw;
      }
      isCopying_ = true;
    }
    session_->connection().put(rows_.from(sent_));
    sent_ = rows_.bytes().size();
  }

  // Also when somebody else needs the connection: what goes wrong then is told to who writes.
  void endCopy() {
    const OnTheirWay undisturbed(*this);
    numberRows();
    isCopying_ = false;
    session_->connection().put(rows_.from(sent_));
    try {
      const std::int64_t taken = session_->connection().endCopy();
      requireSameTable(*session_, *schema_);
      session_->keep();
      countDiverted(rows_.size(), taken);
    } catch (const RefusedValue& refusal) {
      session_->undo();
      sendOthers(0, rows_.size(), refusal);
    } catch (...) {
      author_->hear(std::current_exception());
      session_->undo();
    }
    clear();
  }

  void sendRows(std::size_t first, std::size_t count) {
    if (const auto refusal = refusalOf(first, count)) sendOthers(first, count, *refusal);
  }

  // Sends rows, all of them or none. Answers why the server refuses one; nothing when it has taken them.
  std::optional<RefusedValue> refusalOf(std::size_t first, std::size_t count) {
    std::int64_t taken = 0;
    try {
      session_->together(
          [&] {
            if (takesCopies()) {
              session_->connection().beginCopy(copyStatement(), nullptr);
              session_->connection().put(rows_.some(first, count));
              taken = session_->connection().endCopy();
            } else {
              taken = insertRows(first, count, "").changed();
            }
            requireSameTable(*session_, *schema_);
          },
          Session::Names::users);
    } catch (const RefusedValue& refusal) {
      return refusal;
    } catch (const Failure&) {
      explainFailure(session_->connection(), *schema_);
      throw;
    }
    countDiverted(count, taken);
    return {};
  }

  // The server has refused one of these rows at least. The more it refuses, the fewer go together.
  void sendOthers(std::size_t first, std::size_t count, std::optional<RefusedValue> refusal) {
    constexpr int enough = 3;  // pieces that went well, before larger ones are tried
    explainFailure(session_->connection(), *schema_);
    const bool isHeld = holdTable();
    const std::size_t end = first + count;
    for (int taken = 0; first < end;) {
      count = std::min(count, end - first);
      if (!refusal) refusal = refusalOf(first, count);
      if (!refusal) {
        first += count;
        if (++taken == enough) count *= 2, taken = 0;
        continue;
      }
      taken = 0;
      if (isHeld) *schema_->checkedIn = session_->lockPeriod();
      if (getsOtherNumbers(first, *refusal))
        refusal.reset();
      else if (count == 1)
        leaveOut(first++, *refusal);
      else if (sendNew(first, count, *refusal))
        first += count;
      else
        count /= 2;
      refusal.reset();
    }
  }

  // From here on nobody changes the table, whatever is undone of what follows.
  bool holdTable() {
    try {
      session_->ask("SELECT FROM " + schema_->name.quoted() + " LIMIT 0");
    } catch (const Failure&) {
      if (session_->connection().isLost()) throw;
      return false;  // who may only add rows
    }
    requireSameTable(*session_, *schema_);
    return true;
  }

  // Where the table has some of the rows already, one statement takes the others. False where it does not.
  bool sendNew(std::size_t first, std::size_t count, const RefusedValue& refusal) {
    if (refusal.index.empty() || !schema_->leavesOutKnown || numbering_ != Numbering::none || tellsIds_)
      return false;
    std::int64_t taken = 0;
    try {
      session_->together(
          [&] {
            taken = insertRows(first, count, " ON CONFLICT DO NOTHING").changed();
            requireSameTable(*session_, *schema_);
          },
          Session::Names::users);
    } catch (const Failure& failure) {
      if (session_->connection().isLost()) throw;
      return false;  // others are refused for something else
    }
    countRefused(refusal, static_cast<std::int64_t>(count) - taken);
    return true;
  }

  void leaveOut(std::size_t row, const RefusedValue& refusal) {
    if (!refusal.isOfReference) return refuse(refusal, rows_.toldId(row));
    early_.bytes() += rows_.some(row, 1);
    early_.endRow(rows_.toldId(row));
    refusalOfEarly_ = refusal;
  }

  void refuse(const RefusedValue& refusal, std::int64_t toldId) {
    refusedIds_.push_back(toldId);
    countRefused(refusal, 1);
  }
  void countRefused(const RefusedValue& refusal, std::int64_t rows) {
    if (refused_ == 0) refusal_ = refusal;
    refused_ += rows;
  }

  // Rows may refer to others that have come later. They are tried again as long as some get in.
  void sendEarly() {
    for (std::size_t before = 0; !early_.empty() && early_.size() != before;) {
      before = early_.size();
      rows_ = std::exchange(early_, {});
      sendRows(0, rows_.size());
    }
    for (std::size_t i = 0; i < early_.size(); ++i) refuse(refusalOfEarly_, early_.toldId(i));
    early_.clear();
    clear();
  }

  // Triggers and rules of a table may leave rows out, or put them into other tables.
  void countDiverted(std::size_t sent, std::int64_t taken) {
    diverted_ += std::max<std::int64_t>(static_cast<std::int64_t>(sent) - taken, 0);
    taken_ += taken;
  }

  // All rows that the transaction has written, whoever wanted them. Nobody knows where some may be in tables of other
  // servers.
  std::optional<std::int64_t> writtenRows() {
    const Answer found = session_->ask(
        "SELECT sum(pg_stat_get_xact_tuples_inserted(oid) + pg_stat_get_xact_tuples_updated(oid) + "
        "pg_stat_get_xact_tuples_deleted(oid))::int8 FROM pg_class WHERE relkind = 'r' AND relnamespace <> "
        "'pg_catalog'::regnamespace AND NOT EXISTS (SELECT FROM pg_locks JOIN pg_class c ON c.oid = relation WHERE "
        "pid = pg_backend_pid() AND mode = 'RowExclusiveLock' AND c.relkind = 'f')");
    return found[0].isNull(0) ? std::nullopt : std::optional(found[0].integer(0));
  }

  // It may have stored such a row elsewhere, or put it together with another one.
  std::wstring whatStays() const {
    return std::wstring(L"What that has done with it, and all other rows, are kept") +
           (session_->depth() > 0 ? L" if the transaction is." : L".");
  }

  void tellRefused() {
    const std::int64_t diverted = std::exchange(diverted_, 0);
    const bool isForCopy = isCopied_ && Losses::areHeard();
    if (diverted > 0 && isForCopy)  // they are lost where nothing else was written
      RefusedRows::addDiverted(diverted, writtenBefore_ && writtenRows() == *writtenBefore_ + taken_);
    const std::int64_t refused = std::exchange(refused_, 0);
    const auto ids = std::exchange(refusedIds_, {});
    if (refused == 0 && diverted > 0 && !isForCopy && !schema_->movesRows)
      throw Failure{E_ACCESSDENIED,
                    L"'" + schema_->info.name + L"': " + std::to_wstring(diverted) +
                        (diverted == 1 ? L" row was" : L" rows were") +
                        L" not put into the table: a trigger or rule of its own has decided so. " +
                        whatStays()};
    if (refused == 0) return;
    if (isForCopy) return RefusedRows::add(refused, refusal_.words, ids);  // it goes on without them
    if (refused > 1) refusal_.words += L" So it is with " + std::to_wstring(refused - 1) + L" other rows.";
    throw RefusedValue(refusal_);
  }

  Answer insertRows(std::size_t first, std::size_t count, const std::string& returning) {
    std::vector<Parameter> parameters;
    std::string values, given, names;
    const std::vector<std::string> lists =
        rows_.columns(first, count, static_cast<std::size_t>(std::ranges::count(isSent_, true)));
    for (std::size_t i = 0; i < isSent_.size(); ++i) {
      if (!isSent_[i]) continue;
      const ServerColumn& column = schema_->columns[i];
      const std::string number = std::to_string(parameters.size() + 1), comma = names.empty() ? "" : ", ";
      parameters.push_back(Parameter::bytes(arrayOf(column.sentId(), count, lists[parameters.size()])));
      given += comma + unnested(parameters.size(), column.sentType());
      names += comma + "v" + number;
      const std::string value = column.fromSent("given.v" + number);
      values +=
          comma +
          (lacksSome_[i] ? "coalesce(" + value + ", (" + column.filling + ")::" + column.type + ")" : value);
    }
    const std::string into = "INSERT INTO " + schema_->name.quoted() + " AS " + kSearched;
    const std::string rows = names.empty()
                                 ? " SELECT FROM pg_catalog.generate_series(1, " + std::to_string(count) + ")"
                                 : " (" + sentColumns() + ") OVERRIDING SYSTEM VALUE SELECT " + values +
                                       " FROM ROWS FROM (" + given + ") AS given (" + names + ")";
    return session_->connection().ask(into + rows + returning, parameters);
  }

  // A row whose id only the server knows. Triggers may change one that was given.
  bool mayGetAnother() const {
    return schema_->newIds == NewIds::fromServer || schema_->newIds == NewIds::fromTrigger;
  }
  std::int64_t insertAlone(std::int64_t id) {
    session_->leave(*this);
    isWaiting_ = false;
    const auto send = [&] {
      const Answer answer =
          insertRows(0, 1, schema_->returnsRows ? " RETURNING " + schema_->key.of(kSearched) : "");
      requireSameTable(*session_, *schema_);
      if (!answer.empty()) id = schema_->key.idInText(answer[0].bytes(0));
      countDiverted(1, answer.changed());
    };
    try {
      numberRows();
      for (bool isTaken = true; isTaken;) {
        try {
          session_->together(send, Session::Names::users);
          isTaken = false;
        } catch (const RefusedValue& refusal) {
          if (!getsOtherNumbers(0, refusal)) throw;
        }
      }
    } catch (...) {
      clear();
      diverted_ = 0;
      throw;
    }
    clear();
    keepSequencesAhead();
    tellRefused();
    return id;
  }

  const std::string& sequence() const {
    return schema_->columns[static_cast<std::size_t>(schema_->info.oid)].sequence;
  }

  std::int64_t idOfSequence() {
    while (!ids_.empty() && ids_.back() <= givenIds().largest) ids_.pop_back();
    if (ids_.empty()) takeIds();
    const std::int64_t id = ids_.back();
    ids_.pop_back();
    return id;
  }

  // Others may take some in between. From now on the table counts as one that gets rows (RowNumbers::takeFirst).
  void takeIds() {
    keepSequencesAhead();
    const std::string hold =
        schema_->canLock ? "LOCK TABLE " + schema_->name.quoted() + " IN ROW EXCLUSIVE MODE; " : "";
    const Answer found = session_->ask(
        hold +
        "SELECT min(id), max(id), CASE WHEN max(id) - min(id) + 1 <> count(*) THEN "
        "array_to_string(array_agg(id), ' ') END FROM (SELECT nextval(" +
        literal(sequence()) + ") AS id FROM generate_series(1, " + std::to_string(idsAtOnce_) + ")) taken");
    idsAtOnce_ = std::min(idsAtOnce_ * growth, mostIds);
    if (found[0].isNull(2)) {
      for (std::int64_t id = found[0].integer(1); id >= found[0].integer(0); --id) ids_.push_back(id);
    } else {
      std::istringstream list(found[0].utf8(2));
      for (std::int64_t id = 0; list >> id;) ids_.push_back(id);
      std::ranges::reverse(ids_);
    }
  }

  // Rows of a table that gives no numbers get theirs when they are sent.
  void numberRows(std::size_t times = 1) {
    if (numbering_ != Numbering::here || numbered_ == rows_.size()) return;
    if (!isCopying_)
      session_->connection().settle();  // another cursor may be in the middle of a copy, and need some
    RowNumbers& numbers = session_->numbers();
    while (numbered_ < rows_.size()) {
      const std::size_t wanted = rows_.size() - numbered_;
      if (numbers.left(*schema_) == 0)
        numbers.take(*schema_, static_cast<std::int64_t>(wanted * times), givenIds().largest + 1);
      const std::size_t count = std::min(wanted, static_cast<std::size_t>(numbers.left(*schema_)));
      rows_.number(numbered_, count, columnOfIds(), numbers.use(*schema_, static_cast<std::int64_t>(count)));
      numbered_ += count;
    }
  }
  // Others are taken between two copies: who is in the middle of one cannot ask.
  bool hasUsedNumbers() const {
    return isCopying_ && numbering_ == Numbering::here &&
           session_->numbers().left(*schema_) <= static_cast<std::int64_t>(rows_.size() - numbered_);
  }
  std::size_t columnOfIds() const {  // of those that are sent
    return static_cast<std::size_t>(std::count(isSent_.begin(), isSent_.begin() + schema_->info.oid, true));
  }

  // Whether rows were refused for their numbers alone. They have others then.
  bool getsOtherNumbers(std::size_t first, const RefusedValue& refusal) {
    const ServerColumn& ids = schema_->columns[static_cast<std::size_t>(schema_->info.oid)];
    const bool isOfTrigger = numbering_ != Numbering::none && schema_->newIds == NewIds::fromTrigger;
    if (isOfTrigger && refusal.column == ids.name && rows_.lacks(first, columnOfIds())) {
      isCounted_ = true;  // the trigger has something else to do
      numbering_ = Numbering::here;
      std::string number;
      appendValue(number, Cell::of(std::int64_t{0}), ids.form, shapeForm_);
      rows_.fill(columnOfIds(), number);
      numbered_ = first;
    } else if (isNumberTaken(refusal)) {
      numberAnew(first);
    } else {
      return false;
    }
    numberRows();
    return true;
  }
  // Whether somebody who asks nobody has used the number of a row meanwhile.
  bool isNumberTaken(const RefusedValue& refusal) {
    if (numbering_ != Numbering::here || refusal.index.empty() || refusal.index == indexOfOthers_)
      return false;
    const std::string key = toUtf8(schema_->info.fields[static_cast<std::size_t>(schema_->info.oid)].name);
    const Answer found = session_->ask(
        "SELECT FROM pg_index i JOIN pg_attribute a ON a.attrelid = i.indrelid AND a.attnum = i.indkey[0] "
        "WHERE i.indexrelid = to_regclass(" +
        literal(refusal.index) + ") AND i.indnkeyatts = 1 AND a.attname = " + literal(key));
    if (found.empty()) indexOfOthers_ = refusal.index;
    return !found.empty();
  }
  void numberAnew(std::size_t first) {
    const std::int64_t taken = rows_.numberOf(first, columnOfIds()),
                       largest = largestNumber(*session_, *schema_);
    session_->numbers().goOnBehind(*schema_, largest >= taken ? largest : lastHidden(first, taken));
    numbered_ = first;
  }
  // Rows that the user may not see have numbers, too. A new row tells which: it is put there, and taken back.
  std::int64_t lastHidden(std::size_t row, std::int64_t taken) {
    struct NotTaken {};
    const auto isTaken = [&](std::int64_t number) {
      rows_.number(row, 1, columnOfIds(), number);
      try {
        session_->together([&] { insertRows(row, 1, ""), throw NotTaken(); }, Session::Names::users);
      } catch (const RefusedValue& refusal) {
        return isNumberTaken(refusal);
      } catch (const NotTaken&) {
      }
      return false;
    };
    std::int64_t step = hidden_;  // there may be gaps: not all of them are looked for
    for (; taken + step < endOfNumbers(*schema_) && isTaken(taken + step); step *= 2) taken += step;
    while (step > hidden_)
      if (isTaken(taken + (step /= 2))) taken += step;
    return taken + std::exchange(hidden_, 2 * hidden_) - 1;
  }

  // Numbers that callers give are not given again, neither as ids nor in other columns that count.
  struct Given {
    std::int64_t largest = 0, keptAhead = 0;
  };
  Given& givenIds() { return given_[static_cast<std::size_t>(schema_->info.oid)]; }
  void noteNumbers(std::span<const Cell> row, std::optional<std::int64_t> id) {
    for (std::size_t i = 0; i < row.size(); ++i)
      if (isSent_[i] && row[i].kind == Cell::Kind::integer && !schema_->columns[i].sequence.empty() &&
          static_cast<std::int32_t>(i) != schema_->info.oid)
        given_[i].largest = std::max(given_[i].largest, row[i].integer);
    if (id) givenIds().largest = std::max(givenIds().largest, *id);
  }
  void keepSequencesAhead() {
    for (std::size_t i = 0; i < given_.size(); ++i) {
      const std::string& sequence = schema_->columns[i].sequence;
      const std::int64_t largest = given_[i].largest;
      if (largest > std::exchange(given_[i].keptAhead, largest) && !sequence.empty())
        session_->ask(goOnBehind(sequence, largest));
    }
  }

  std::shared_ptr<ServerTable> table_;
  std::shared_ptr<const ServerSchema> schema_;
  ShapeForm shapeForm_ = schema_->shapeForm;  // of the column as it is by now
  bool tellsIds_ = true;
  bool takesAnyShapes_ = false;       // or was asked to
  std::vector<bool> isSent_;          // the columns of the rows that wait
  std::vector<bool> lacksSome_;       // sent, and the default comes where a row has no value
  bool hasCasts_ = false;             // or defaults to bring: COPY takes values as they are
  std::shared_ptr<Session> session_;  // since the last flush
  bool isWaiting_ = false, isCopying_ = false;
  WaitingRows rows_;
  std::size_t sent_ = 0;  // bytes of them
  WaitingRows early_;     // refused, because they refer to rows that are not there yet
  bool hasMore_ = false;
  RefusedValue refusalOfEarly_;
  // What was not told yet: rows that the server has refused, and the words for the first.
  std::int64_t refused_ = 0, diverted_ = 0;
  std::vector<std::int64_t> refusedIds_;
  RefusedValue refusal_;
  std::optional<std::int64_t> writtenBefore_;  // in the transaction, by whomever
  std::int64_t taken_ = 0;                     // since then, by the table
  const std::shared_ptr<Author> author_ = std::make_shared<Author>();
  bool isCopied_ = false;          // the rows that wait
  std::vector<std::int64_t> ids_;  // taken from the sequence; the next is the last
  std::int64_t idsAtOnce_ = 1;
  bool isCounted_ = schema_->newIds == NewIds::counted;  // who has no id gets one here
  enum class Numbering : std::uint8_t { none, here, byTrigger };
  Numbering numbering_ = Numbering::none;  // of the rows that wait
  std::size_t numbered_ = 0;               // so many of them have their numbers
  std::int64_t hidden_ = 1;
  std::string indexOfOthers_;  // that is unique, and not the numbers'
  std::vector<Given> given_;   // for each column
};

}  // namespace

std::string goOnBehind(const std::string& sequence, std::int64_t id) {
  constexpr std::int64_t most = 10'000'000;  // a few seconds
  const std::string name = literal(sequence), least = std::to_string(id), many = std::to_string(most);
  // One that nobody has used yet may begin anywhere: its first number tells.
  return "SELECT CASE WHEN has_sequence_privilege(" + name + ", 'UPDATE') THEN setval(" + name + ", " +
         least + ") WHEN (" + least + " - last) / step < " + many + " THEN (SELECT max(nextval(" + name +
         ")) FROM generate_series(last + step, " + least +
         ", step)) END FROM (SELECT coalesce(pg_sequence_last_value(" + name + "), nextval(" + name +
         ")) AS last, (SELECT seqincrement FROM pg_sequence WHERE seqrelid = " + name +
         "::regclass) AS step) AS sequence WHERE last < " + least;
}

std::unique_ptr<RowWriter> openWriter(const std::shared_ptr<ServerTable>& table,
                                      std::shared_ptr<const ServerSchema> schema) {
  return std::make_unique<Writer>(table, std::move(schema));
}

}  // namespace qiro::store::postgres
