// A connection to a PostgreSQL server. Failures are thrown with words that name the server.
//
//   for (const AnswerRow row : connection.ask("SELECT name, code FROM t WHERE code > $1", {7}))
//     list.push_back({row.text(0), row.integer(1)});
//
// Values always go as parameters, never into the text of a statement; names go through identifier().
//
// A statement that takes long ends when the running tool is cancelled: that is E_ABORT, and the connection
// goes on. What begins after the cancel is left alone: it clears up.
//
// Names in statements mean what the server itself has, whatever others have put into the database: PostGIS is
// called by its schema, all else with its owner. What the user's own names, defaults and triggers mean is for
// statements between `asUser` and `asOurselves`.
//
// A connection is used by one thread at a time.
#pragma once

#include <chrono>
#include <concepts>
#include <functional>
#include <optional>

#include "platform/geodatabase/postgres/momentarytruth.h"
#include "platform/geodatabase/store/servergeodatabase.h"
#include "platform/geodatabase/store/sqltext.h"
#include "platform/os/forks.h"
#include "platform/os/utf8.h"

struct pg_conn;
struct pg_result;

namespace qiro::store::postgres {

// A value beside a statement: the server reads its text as the type that the statement needs.
class Parameter {
 public:
  Parameter(std::nullopt_t) {}
  Parameter(std::string text) : text_(std::move(text)) {}
  Parameter(const char* text) : text_(text) {}
  Parameter(std::wstring_view text) : text_(toUtf8(text)) {}
  Parameter(const std::wstring& text) : text_(toUtf8(text)) {}
  Parameter(bool value) : text_(value ? "true" : "false") {}
  template <std::integral T>
  Parameter(T value) : text_(std::to_string(value)) {}
  Parameter(const Cell& cell);  // as text
  static Parameter bytes(std::string bytes) {
    Parameter result(std::move(bytes));
    result.isBinary_ = true;
    return result;
  }
  // Null for an empty text.
  static Parameter orNull(std::wstring_view text) { return text.empty() ? Parameter(std::nullopt) : text; }

  const std::optional<std::string>& value() const { return text_; }
  bool isBinary() const { return isBinary_; }

 private:
  std::optional<std::string> text_;
  bool isBinary_ = false;
};

// Texts as the server reads an array: {"a","b"}.
std::string arrayText(const std::vector<std::string>& texts);

class AnswerRow {
 public:
  AnswerRow(const pg_result* result, int row) : result_(result), row_(row) {}
  bool isNull(int column) const;
  std::string_view bytes(int column) const;  // as they came
  std::wstring text(int column) const { return fromUtf8(bytes(column)); }
  std::string utf8(int column) const { return std::string(bytes(column)); }
  std::string blob(int column) const;  // of a bytea
  std::int64_t integer(int column) const;
  double real(int column) const;
  bool truth(int column) const { return bytes(column) == "t"; }

 private:
  const pg_result* result_;
  int row_;
};

class Answer {
 public:
  Answer() = default;
  explicit Answer(pg_result* result) : result_(result) {}
  Answer(Answer&& other) noexcept : result_(std::exchange(other.result_, nullptr)) {}
  Answer& operator=(Answer&& other) noexcept { return std::swap(result_, other.result_), *this; }
  ~Answer();

  bool isCopy() const;  // rows come or go behind it
  pg_result* release() { return std::exchange(result_, nullptr); }

  int size() const;
  bool empty() const { return size() == 0; }
  std::int64_t changed() const;  // rows, by a statement that changes some
  std::size_t memory() const;    // that the rows take
  AnswerRow operator[](int row) const { return {result_, row}; }
  // Of a column: its type, its table and which one it is there; 0 for a computed one.
  std::uint32_t typeOf(int column) const;
  std::uint32_t tableOf(int column) const;
  int numberOf(int column) const;

  struct Iterator {
    const Answer* answer;
    int row;
    AnswerRow operator*() const { return (*answer)[row]; }
    Iterator& operator++() { return ++row, *this; }
    bool operator==(const Iterator&) const = default;
  };
  Iterator begin() const { return {this, 0}; }
  Iterator end() const { return {this, size()}; }

 private:
  pg_result* result_ = nullptr;
};

// The server has refused a statement for what is in its rows. Without these rows it may take the others.
struct RefusedValue : Failure {
  bool isOfReference = false;  // to a row that is not there yet
  std::string index;           // quoted: it has such a value already; empty where something else is wrong
  std::string column;          // quoted: it lacks a value; empty as well
};

class Connection {
 public:
  explicit Connection(const ServerLogin& login);
  ~Connection();
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;

  Answer ask(const std::string& sql, std::span<const Parameter> parameters);
  Answer ask(const std::string& sql, std::initializer_list<Parameter> parameters = {}) {
    return ask(sql, std::span(parameters.begin(), parameters.size()));
  }
  void run(const std::string& sql);  // one statement or several
  // A question about the rows of a table or view, which may be somebody else's: its functions run with the rights of
  // who asks, and so must not write. A transaction that is open goes on, also when it fails.
  Answer look(const std::string& sql);
  // What begins the steps of one that is open, and keeps all of them from writing.
  static constexpr const char* onlyReading = "SET TRANSACTION READ ONLY; ";

  // Sends statements of which one answers rows, without waiting for them. Whoever needs the connection next
  // calls `collect` first, which takes them with receive.
  void send(const std::string& sql, std::function<void()> collect);
  Answer receive();

  // Reads some columns of a stranger's table, "schema.name (a, b)", as they lie there: nothing that he has tied
  // to it is called, neither policies nor functions in indexes, and what is no plain table is refused.
  using PlainRow = std::vector<std::optional<std::string>>;
  std::vector<PlainRow> copyPlain(const std::string& columns);

  // Hands rows in binary form to a COPY … FROM STDIN (FORMAT binary), piece by piece: the server reads on
  // while the caller makes the next. Whoever needs the connection meanwhile calls `collect` first, which ends
  // it.
  void beginCopy(const std::string& sql, std::function<void()> collect);
  void put(std::string_view rows);
  std::int64_t endCopy();  // answers how many rows the table has taken
  // The same for rows of text, where types know no other form. Whoever needs the connection before the end
  // gives them up.
  void beginTextCopy(const std::string& sql);
  std::int64_t endTextCopy();

  // A statement of the caller's, in his names. What it sets counts until the connection is given back.
  void runForCaller(const std::string& sql);
  void restoreSettings();

  // Runs steps in a transaction of their own, beside the one that is open here: what they do is kept at once,
  // and nobody waits for it. They must not need what this one has changed.
  void keepAtOnce(const std::function<void(Connection&)>& steps) const;

  void settle();  // takes the answer that somebody left to be collected; refuses a forked process
  void forget() { collect_ = nullptr; }

  bool isLost() const;                // as far as was heard; a forked process has lost its parent's
  bool hasEnded();                    // looks whether the server has said so meanwhile
  bool hasFailedTransaction() const;  // a statement has failed: nothing of it can be kept
  bool hasNoTransaction() const;
  const std::wstring& lastRefusal() const { return lastWords_; }
  // For one that was not used for a while: whether it is still there, and nobody speaks.
  bool isFree() const;
  // Idle ones keep others from dropping the database: from `rest` on the server ends this one after some
  // seconds. Whoever uses it again wakes it first, and gets false when it is gone.
  void rest();
  bool wake();
  std::string parameter(const char* name) const;          // what the server reports: "server_version"
  const std::wstring& server() const { return server_; }  // "database 'city' on 'db.example.org'"
  // One text for all ways to reach the database; another one once its server has been started anew.
  const std::string& identity() const { return identity_; }
  std::wstring database() const;
  std::wstring user() const;

  // Statements for a transaction: its names are the user's, or ours again. Its times are always his.
  const std::string& asUser() const { return asUser_; }
  static constexpr const char* asOurselves = "SET LOCAL search_path = pg_catalog, pg_temp; ";
  // The same where functions of others may have run, which can change settings for all that follows.
  std::string afterOthers() const;
  const std::string& schema() const { return schema_; }    // where the user's new tables lie; empty for none
  const std::string& schemas() const { return schemas_; }  // where he looks for tables, as an array
  const std::string& postgis() const { return postgis_; }  // stands before its names: "public".
  void needPostgis();  // throws where the database has none, in words for its owner
  MomentaryTruth& hasOwnTables() { return hasOwnTables_; }  // owntables.h answers, and tells the next one too
  MomentaryTruth& hasDomains() { return hasDomains_; }

 private:
  void readUserSettings();
  void findPostgis();
  void startCopy(const std::string& sql, std::function<void()> collect);
  void await();  // until there is something to receive
  pg_result* nextResult();
  Answer checked(pg_result* result);
  [[noreturn]] void refuse(const pg_result* result) const;

  bool isParents() const;  // and not that of this forked process

  const ServerLogin login_;
  std::wstring server_;  // in words
  pg_conn* handle_ = nullptr;
  const unsigned forks_ = forksSoFar();
  std::function<void()> collect_;
  bool hasForeignSettings_ = false;
  std::optional<std::chrono::steady_clock::time_point> restsSince_;
  bool isStopped_ = false;          // the statement, by the running tool's cancel
  mutable std::wstring lastWords_;  // of a failure
  mutable std::optional<Failure> end_;
  std::string settings_, asUser_, schema_, schemas_, postgis_, identity_;
  MomentaryTruth hasOwnTables_, hasDomains_;
};

}  // namespace qiro::store::postgres
