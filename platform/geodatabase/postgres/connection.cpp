#include "platform/geodatabase/postgres/connection.h"

#include <libpq-fe.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <future>
#include <thread>

#include "platform/com/runningtracker.h"
#include "platform/geodatabase/postgres/keptpasswords.h"
#include "platform/geodatabase/workspace.h"
#include "platform/text/format.h"

namespace qiro::store::postgres {
namespace {

// Who drops a database waits up to five seconds for others to leave it.
constexpr std::chrono::milliseconds mostRest(3000);

constexpr std::string_view kEnded = "57P";  // the connection

// By the beginnings of the server's codes; the first that fits.
struct Explanation {
  std::string_view state;
  HRESULT code;
  const wchar_t* words;  // %1 is the server
};
constexpr Explanation explanations[] = {
    {"23502", GDB_E_FIELD_NOT_NULLABLE, L"A field without a value does not allow that."},
    {"23505", E_INVALIDARG, L"There is such a value already."},
    {"28", E_ACCESSDENIED, L"The %1 refuses the login."},
    {"3D000", STG_E_FILENOTFOUND, L"The %1 does not exist."},
    {"42501", E_ACCESSDENIED, L"The user of the %1 may not do that."},
    {"42P01", STG_E_FILENOTFOUND, L"A table of the %1 does not exist any more."},
    {"55P03", E_LOCKED_BY_OTHERS, L"Somebody else works with the same data of the %1."},
    {"40P01", E_LOCKED_BY_OTHERS, L"Somebody else works with the same data of the %1."},
    {"53100", STG_E_MEDIUMFULL, L"The disk of the %1 is full."},
    {"53300", E_LOCKED_BY_OTHERS, L"The %1 has too many connections."},
    {"25006", E_ACCESSDENIED, L"The %1 can only be read."},
    {"57P03", E_LOCKED_BY_OTHERS, L"The %1 cannot be reached for now."},
    {kEnded, STG_E_READFAULT, L"The %1 has ended the connection."},
    {"22P02", E_INVALIDARG, L"A value does not fit."},
    {"22", E_INVALIDARG, L"A value does not fit."},
    {"23", E_INVALIDARG, L"The database allows no such row."},
    {"44", E_INVALIDARG, L"The database allows no such row."},
    {"P0", E_INVALIDARG, L"The database allows no such row."},
    {"XX000", E_INVALIDARG, L"The server refuses a value."},
};

constexpr std::string_view kMissingReference = "23503", kKnownValue = "23505", kMissingValue = "23502";
constexpr std::string_view kFailedBefore = "25P02";  // what a transaction answers after its first failure

// PostGIS refuses shapes with the code of inner errors, triggers with one of their own; rules about rows are
// checked in one place.
bool isOfValue(const pg_result* result, std::string_view state) {
  constexpr std::string_view ofValues[] = {"22", "23", "44", "54", "P0", "XX000"};
  const char* const place = result ? PQresultErrorField(result, PG_DIAG_SOURCE_FUNCTION) : nullptr;
  return (place && std::string_view(place) == "ExecWithCheckOptions") ||
         std::ranges::any_of(ofValues, [&](std::string_view code) { return state.starts_with(code); });
}

std::wstring firstLineOf(const char* message) {
  const std::string_view text = message ? message : "";
  return fromUtf8(text.substr(0, text.find('\n')));
}

std::string wholeText(const char* text) { return text ? text : ""; }

std::string indexIn(const pg_result* result) {
  return identifier(wholeText(PQresultErrorField(result, PG_DIAG_SCHEMA_NAME))) + "." +
         identifier(wholeText(PQresultErrorField(result, PG_DIAG_CONSTRAINT_NAME)));
}

std::string columnIn(const pg_result* result) {
  return identifier(wholeText(PQresultErrorField(result, PG_DIAG_COLUMN_NAME)));
}

Failure explained(std::string_view state, const std::wstring& server, const std::wstring& reason) {
  for (const Explanation& each : explanations) {
    if (!state.empty() && state.starts_with(each.state))
      return {each.code, formatMessage(each.words, server) + L" (" + reason + L")"};
  }
  return {E_FAIL, reason};
}

bool isOfCopy(const pg_result* result) {
  const ExecStatusType status = PQresultStatus(result);
  return status == PGRES_COPY_IN || status == PGRES_COPY_OUT;
}

// What a server says when it lets nobody in stands in libpq's words alone: "… FATAL:  53300: too many clients". Of several
// addresses each may have a line.
Failure refusalOf(const pg_conn* connection, const std::wstring& server) {
  constexpr std::string_view kMark = ":  ", kClosedDatabase = "55000", kClosedServer = "57P03";
  std::string words = wholeText(PQerrorMessage(connection)), state;
  if (const std::size_t mark = words.find(kMark); mark != words.npos) {
    const std::size_t code = mark + kMark.size(), line = words.rfind('\n', mark) + 1;
    state = words.substr(code, kClosedServer.size());
    words = words.substr(line, code - line) + words.substr(std::min(code + state.size() + 2, words.size()));
  }
  if (state == kClosedDatabase) state = kClosedServer;  // it means much else behind the login
  const std::wstring reason = firstLineOf(words.c_str());
  const Failure told = explained(state, server, reason);
  if (told.code != E_FAIL) return told;
  if (PQconnectionNeedsPassword(connection) || PQconnectionUsedPassword(connection))
    return {E_ACCESSDENIED, L"The " + server + L" refuses the login: " + reason};
  return {STG_E_READFAULT, L"The " + server + L" cannot be reached: " + reason};
}

// "database 'city' on 'db.example.org'"; what a service file knows is known when it was found.
std::wstring inWords(const ServerLogin& login) {
  for (const auto& [name, value] : login.settings)
    if (name == "service" && login.host.empty()) return L"database of the service '" + fromUtf8(value) + L"'";
  const std::string& where = login.host.empty() ? login.database : login.host;
  return formatMessage(L"database '%1' on '%2'", fromUtf8(login.database), fromUtf8(where));
}

// A statement of a caller may copy rows from here or to here: there is nobody for them.
void endStrayCopy(pg_conn* connection, const pg_result* result) {
  char* row = nullptr;
  if (PQresultStatus(result) == PGRES_COPY_IN) PQputCopyEnd(connection, "there are no rows to copy");
  while (PQresultStatus(result) == PGRES_COPY_OUT && PQgetCopyData(connection, &row, 0) > 0) PQfreemem(row);
}

}  // namespace

Parameter::Parameter(const Cell& cell) {
  char digits[32];
  switch (cell.kind) {
    case Cell::Kind::null:
      return;
    case Cell::Kind::integer:
      text_ = std::to_string(cell.integer);
      return;
    case Cell::Kind::real:
      text_.emplace(digits, std::to_chars(digits, std::end(digits), cell.real).ptr);
      return;
    default:
      text_ = cell.data;
  }
}

std::string arrayText(const std::vector<std::string>& texts) {
  std::string result = "{";
  for (const std::string& text : texts) {
    result += result.size() > 1 ? ",\"" : "\"";
    for (const char c : text) {
      if (c == '"' || c == '\\') result += '\\';
      result += c;
    }
    result += '"';
  }
  return result + "}";
}

bool AnswerRow::isNull(int column) const { return PQgetisnull(result_, row_, column); }
std::string_view AnswerRow::bytes(int column) const {
  return {PQgetvalue(result_, row_, column), static_cast<std::size_t>(PQgetlength(result_, row_, column))};
}
std::string AnswerRow::blob(int column) const {
  std::size_t size = 0;
  const auto text = reinterpret_cast<const unsigned char*>(PQgetvalue(result_, row_, column));
  const std::unique_ptr<unsigned char, void (*)(void*)> bytes(PQunescapeBytea(text, &size), PQfreemem);
  if (!bytes) throw std::bad_alloc();
  return {reinterpret_cast<const char*>(bytes.get()), size};
}
std::int64_t AnswerRow::integer(int column) const {
  const std::string_view text = bytes(column);
  std::int64_t value = 0;
  std::from_chars(text.data(), text.data() + text.size(), value);
  return value;
}
double AnswerRow::real(int column) const {
  const std::string_view text = bytes(column);
  double value = 0;
  std::from_chars(text.data(), text.data() + text.size(), value);
  return value;
}

Answer::~Answer() { PQclear(result_); }
bool Answer::isCopy() const { return isOfCopy(result_); }
int Answer::size() const { return result_ ? PQntuples(result_) : 0; }
std::uint32_t Answer::typeOf(int column) const { return PQftype(result_, column); }
std::uint32_t Answer::tableOf(int column) const { return PQftable(result_, column); }
int Answer::numberOf(int column) const { return PQftablecol(result_, column); }
std::size_t Answer::memory() const { return PQresultMemorySize(result_); }
std::int64_t Answer::changed() const { return std::atoll(PQcmdTuples(result_)); }

namespace {

// Who takes the steps of a connection himself can ask for the codes of refusals before the first one comes. But only libpq
// goes on from a silent address to the next one: where nothing has come of it in time, it tries them all once more.
void connect(pg_conn* connection, std::chrono::seconds timeout) {
  using Clock = std::chrono::steady_clock;
  const auto end = Clock::now() + timeout;
  PQsetErrorVerbosity(connection, PQERRORS_VERBOSE);
  short awaited = POLLOUT;
  while (PQstatus(connection) != CONNECTION_OK && PQstatus(connection) != CONNECTION_BAD) {
    const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(end - Clock::now()).count();
    pollfd socket{PQsocket(connection), awaited, 0};
    const int ready = left > 0 ? poll(&socket, 1, static_cast<int>(left)) : 0;
    if (ready > 0) awaited = PQconnectPoll(connection) == PGRES_POLLING_READING ? POLLIN : POLLOUT;
    if (ready == 0) {
      PQreset(connection);
      break;
    }
  }
  PQsetErrorVerbosity(connection, PQERRORS_DEFAULT);
}

pg_conn* connected(const ServerLogin& login) {
  const std::string milliseconds = std::to_string(login.timeout.count()) + "000";
  std::vector<const char*> names, values;
  const auto set = [&](const char* name, const std::string& value) {
    if (!value.empty()) names.push_back(name), values.push_back(value.c_str());
  };
  // A server that has gone without a word is missed within the time-out.
  const std::string idle = "10", interval = "5", count = "3", again = "10", encoding = "UTF8",
                    program = "qiro";
  // An empty password keeps libpq from all but its password file; it is taken in the text of a connection only.
  const bool withoutOwnPassword = login.password.empty() && !mayFindPassword(login);
  const std::string noPassword = "password=''";
  if (withoutOwnPassword) set("dbname", noPassword);
  set("host", login.host);
  set("port", login.port);
  set("dbname", login.database);
  set("user", login.user);
  set("password", login.password);
  set("connect_timeout", again);
  set("tcp_user_timeout", milliseconds);
  set("keepalives_idle", idle);
  set("keepalives_interval", interval);
  set("keepalives_count", count);
  set("client_encoding", encoding);
  set("fallback_application_name", program);
  for (const auto& [name, value] : login.settings) set(name.c_str(), value);
  names.push_back(nullptr), values.push_back(nullptr);
  pg_conn* const connection = PQconnectStartParams(names.data(), values.data(), withoutOwnPassword);
  connect(connection, login.timeout * 2 / 3);  // the rest is for the other try
  return connection;
}

}  // namespace

Connection::Connection(const ServerLogin& login)
    : login_(login), server_(inWords(login)), handle_(connected(login)) {
  try {
    if (isLost()) throw refusalOf(handle_, server_);
    PQsetNoticeProcessor(
        handle_, [](void*, const char*) {}, nullptr);
    readUserSettings();
    // Questions to the catalogue of a large database look long to the server, which would compile each of
    // them.
    settings_ =
        "SET jit = off; SET search_path = pg_catalog, pg_temp; SET standard_conforming_strings = on; SET "
        "extra_float_digits "
        "= 3; SET DateStyle = 'ISO, YMD'; SET IntervalStyle = 'iso_8601'; SET "
        "lock_timeout = " +
        std::to_string(login.timeout.count()) + "000";
    run(settings_);
  } catch (...) {
    PQfinish(handle_);
    throw;
  }
}
// A forked process must not tell the server of an end, which is its parent's to come.
Connection::~Connection() {
  if (!isParents())
    PQfinish(handle_);
  else if (const int socket = PQsocket(handle_); socket >= 0)
    ::close(socket);
}

void Connection::keepAtOnce(const std::function<void(Connection&)>& steps) const {
  Connection own(login_);
  own.run("BEGIN");
  steps(own);  // what fails ends with the connection
  own.run("COMMIT");
}

void Connection::runForCaller(const std::string& sql) {
  hasForeignSettings_ = true;
  run(asUser());
  run(sql);
  run(asOurselves);
}

// What the user's own statements have set stays his while his transaction lasts.
std::string Connection::afterOthers() const {
  if (hasForeignSettings_)
    return "SET standard_conforming_strings = on; SET search_path = pg_catalog, pg_temp; ";
  return "RESET ROLE; RESET ALL; " + settings_ + "; ";
}

void Connection::restoreSettings() {
  if (!hasForeignSettings_) return;
  run("RESET SESSION AUTHORIZATION; RESET ALL; " + settings_);
  hasForeignSettings_ = false;
}

// Nothing here may be found by the user's path: others may have put functions and operators there.
void Connection::readUserSettings() {
  const Answer found = ask(
      "SELECT pg_catalog.current_setting('search_path'), "
      "pg_catalog.current_schema(), pg_catalog.current_schemas(false), "
      "pg_catalog.concat('server ', pg_catalog.date_part('epoch', pg_catalog.pg_postmaster_start_time()), "
      "' ', (SELECT d.oid FROM pg_catalog.pg_database d WHERE d.datname OPERATOR(pg_catalog.=) "
      "pg_catalog.current_database()))");
  const AnswerRow row = found[0];
  const std::string path = row.utf8(0);
  const bool isEmpty = path.empty() || path == "\"\"";  // what the server itself says it would not read
  asUser_ = "SET LOCAL search_path = " + (isEmpty ? "''" : path) + "; ";
  schema_ = row.utf8(1);
  schemas_ = row.utf8(2);
  identity_ = row.utf8(3);
  findPostgis();
}

void Connection::findPostgis() {
  const Answer found = ask(
      "SELECT pg_catalog.quote_ident(n.nspname) FROM pg_catalog.pg_extension e JOIN pg_catalog.pg_namespace "
      "n ON n.oid OPERATOR(pg_catalog.=) e.extnamespace WHERE e.extname OPERATOR(pg_catalog.=) "
      "'postgis'::pg_catalog.name");
  if (!found.empty()) postgis_ = found[0].utf8(0) + ".";
}

void Connection::needPostgis() {
  if (postgis_.empty()) findPostgis();  // somebody may have added it meanwhile
  if (!postgis_.empty()) return;
  throw Failure{E_FAIL,
                L"The " + server_ +
                    L" cannot keep shapes: it has no PostGIS. Its owner adds it by the statement CREATE "
                    L"EXTENSION postgis."};
}

bool Connection::hasFailedTransaction() const { return PQtransactionStatus(handle_) == PQTRANS_INERROR; }
bool Connection::hasNoTransaction() const { return PQtransactionStatus(handle_) == PQTRANS_IDLE; }
bool Connection::hasEnded() {
  pollfd socket{PQsocket(handle_), POLLIN, 0};
  while (!collect_ && !isLost() && poll(&socket, 1, 0) > 0) {
    if (!PQconsumeInput(handle_)) break;
  }
  return isLost();
}
// A server that ends a connection says so before it goes.
bool Connection::isFree() const {
  pollfd socket{PQsocket(handle_), POLLIN, 0};
  return !isLost() && poll(&socket, 1, 0) == 0;
}

void Connection::rest() {
  constexpr int firstWithTimeout = 140000;
  if (restsSince_ || PQserverVersion(handle_) < firstWithTimeout) return;
  run("SET idle_session_timeout = " + std::to_string(mostRest.count()));
  restsSince_ = std::chrono::steady_clock::now();
}

// The server must not end it in the middle of the next question.
bool Connection::wake() {
  constexpr std::chrono::milliseconds margin(500);
  if (!isFree()) return false;
  const auto since = std::exchange(restsSince_, std::nullopt);
  if (!since) return true;
  if (std::chrono::steady_clock::now() - *since > mostRest - margin) return false;
  run("SET idle_session_timeout = 0");
  return true;
}

bool Connection::isParents() const { return forks_ != forksSoFar(); }
bool Connection::isLost() const { return isParents() || PQstatus(handle_) != CONNECTION_OK; }
std::string Connection::parameter(const char* name) const {
  return wholeText(PQparameterStatus(handle_, name));
}
std::wstring Connection::database() const { return fromUtf8(wholeText(PQdb(handle_))); }
std::wstring Connection::user() const { return fromUtf8(wholeText(PQuser(handle_))); }

void Connection::refuse(const pg_result* result) const {
  const std::string state = wholeText(result ? PQresultErrorField(result, PG_DIAG_SQLSTATE) : nullptr);
  if (isStopped_ && (state == "57014" || (state.empty() && isLost()))) throw E_ABORT;
  const char* const message = result ? PQresultErrorField(result, PG_DIAG_MESSAGE_PRIMARY) : nullptr;
  std::wstring reason = firstLineOf(message ? message : PQerrorMessage(handle_));
  if (state == kFailedBefore) reason = lastWords_;
  lastWords_ = reason;
  if (isOfValue(result, state) && !isLost()) {
    const std::wstring row = firstLineOf(PQresultErrorField(result, PG_DIAG_MESSAGE_DETAIL));
    throw RefusedValue{explained(state, server_, row.empty() ? reason : reason + L": " + row),
                       state == kMissingReference, state == kKnownValue ? indexIn(result) : "",
                       state == kMissingValue ? columnIn(result) : ""};
  }
  const Failure failure = isLost() && state.empty()
                              ? Failure{STG_E_READFAULT, L"The " + server_ + L" cannot be reached: " + reason}
                              : explained(state, server_, reason);
  if (!isLost() && !state.starts_with(kEnded)) throw failure;
  if (!end_) end_ = failure;  // all who come later hear the same
  throw *end_;
}

Answer Connection::checked(pg_result* result) {
  Answer answer(result);
  switch (PQresultStatus(result)) {
    case PGRES_COMMAND_OK:
    case PGRES_TUPLES_OK:
    case PGRES_EMPTY_QUERY:
    case PGRES_COPY_IN:
      return answer;
    default:
      refuse(result);
  }
}

void Connection::settle() {
  if (isParents())
    throw Failure{E_UNEXPECTED, L"The connection to the " + server_ +
                                    L" belongs to the process from which this one was forked."};
  if (auto collect = std::exchange(collect_, nullptr)) collect();
}

namespace {

// Asks the server to end its statement. One that is silent does not take that either: false after some seconds. The request
// goes on waiting, and so has a thread that nobody waits for.
bool requestEnd(pg_conn* connection) {
  constexpr std::chrono::seconds kPatience(5);
  std::packaged_task<bool()> request(
      [cancel = std::shared_ptr<PGcancel>(PQgetCancel(connection), PQfreeCancel)] {
        char reason[256];
        return PQcancel(cancel.get(), reason, sizeof reason) == 1;
      });
  auto taken = request.get_future();
  std::thread(std::move(request)).detach();
  return taken.wait_for(kPatience) == std::future_status::ready && taken.get();
}

}  // namespace

void Connection::await() {
  constexpr int milliseconds = 100;
  if (!PQisBusy(handle_)) return;
  bool mayStop = !isStopped_ && !RunningTracker::isCancelled();
  while (PQisBusy(handle_)) {
    pollfd socket{PQsocket(handle_), POLLIN, 0};
    const bool isQuiet = poll(&socket, 1, milliseconds) == 0;
    if (!PQconsumeInput(handle_)) return;
    if (!isQuiet || !mayStop || !RunningTracker::isCancelled()) continue;
    mayStop = false;
    isStopped_ = true;
    // The statement says how it ended. Of a server that says nothing any more the connection is given up.
    if (!requestEnd(handle_)) ::shutdown(PQsocket(handle_), SHUT_RDWR);
  }
}

pg_result* Connection::nextResult() {
  await();
  return PQgetResult(handle_);
}

Answer Connection::ask(const std::string& sql, std::span<const Parameter> parameters) {
  settle();
  std::vector<const char*> values;
  std::vector<int> lengths, formats;
  for (const Parameter& parameter : parameters) {
    const auto& value = parameter.value();
    values.push_back(value ? value->c_str() : nullptr);
    lengths.push_back(value ? static_cast<int>(value->size()) : 0);
    formats.push_back(parameter.isBinary());
  }
  isStopped_ = false;
  if (!PQsendQueryParams(handle_, sql.c_str(), static_cast<int>(values.size()), nullptr, values.data(),
                         lengths.data(), formats.data(), 0))
    refuse(nullptr);
  return receive();
}

void Connection::run(const std::string& sql) {
  send(sql, nullptr);
  receive();
}

void Connection::send(const std::string& sql, std::function<void()> collect) {
  settle();
  isStopped_ = false;
  if (!PQsendQuery(handle_, sql.c_str())) refuse(nullptr);
  collect_ = std::move(collect);
}

Answer Connection::look(const std::string& sql) {
  settle();
  const bool isAlone = hasNoTransaction();
  const std::string begin = isAlone ? "BEGIN; " : "SAVEPOINT looking; ";
  const char* const end = isAlone ? "ROLLBACK" : "ROLLBACK TO looking; RELEASE looking";
  send(begin + onlyReading + sql + "; " + end, nullptr);
  try {
    return receive();
  } catch (...) {
    if (!isLost()) run(end);
    throw;
  }
}

Answer Connection::receive() {
  collect_ = nullptr;
  // The first failure tells the reason; rows count for more than what other statements say.
  const auto weight = [](const pg_result* result) {
    const ExecStatusType status = PQresultStatus(result);
    return !result || isOfCopy(result)  ? 0
           : status == PGRES_COMMAND_OK ? 1
           : status == PGRES_TUPLES_OK  ? 2
                                        : 3;
  };
  pg_result* best = nullptr;
  while (pg_result* next = nextResult()) {
    if (isOfCopy(next)) endStrayCopy(handle_, next);
    if (weight(next) > weight(best)) std::swap(next, best);
    PQclear(next);
  }
  if (!best) refuse(nullptr);
  return checked(best);
}

namespace {

// A line of COPY: values between tabs, with signs for those that lines and values end with.
Connection::PlainRow valuesIn(std::string_view line) {
  constexpr std::string_view signs = "bfnrtv", meant = "\b\f\n\r\t\v";
  Connection::PlainRow values(1, std::string());
  for (std::size_t i = 0; i < line.size() && line[i] != '\n'; ++i) {
    if (line[i] == '\t') {
      values.emplace_back(std::string());
    } else if (line[i] != '\\' || i + 1 == line.size()) {
      *values.back() += line[i];
    } else if (line[++i] == 'N') {
      values.back().reset();
    } else {
      const std::size_t sign = signs.find(line[i]);
      *values.back() += sign == std::string_view::npos ? line[i] : meant[sign];
    }
  }
  return values;
}

}  // namespace

std::vector<Connection::PlainRow> Connection::copyPlain(const std::string& columns) {
  settle();
  const bool isWithin = !hasNoTransaction();
  const std::string end = isWithin ? "ROLLBACK TO plain; RELEASE plain" : "ROLLBACK";
  run(std::string(isWithin ? "SAVEPOINT plain" : "BEGIN") + "; SET LOCAL row_security = off");
  std::vector<PlainRow> rows;
  try {
    send("COPY " + columns + " TO STDOUT", nullptr);
    Answer begun(nextResult());
    char* line = nullptr;
    for (int size = 0; begun.isCopy() && (size = PQgetCopyData(handle_, &line, 0)) > 0; PQfreemem(line))
      rows.push_back(valuesIn({line, static_cast<std::size_t>(size)}));
    if (begun.isCopy()) begun = Answer(nextResult());
    while (pg_result* rest = nextResult()) PQclear(rest);
    checked(begun.release());
  } catch (...) {
    if (!isLost()) run(end);
    throw;
  }
  run(end);
  return rows;
}

void Connection::startCopy(const std::string& sql, std::function<void()> collect) {
  send(sql, nullptr);
  pg_result* const begun = nextResult();
  while (pg_result* rest = isOfCopy(begun) ? nullptr : nextResult()) PQclear(rest);
  checked(begun);
  collect_ = std::move(collect);
}

void Connection::beginCopy(const std::string& sql, std::function<void()> collect) {
  startCopy(sql, std::move(collect));
  put(std::string_view("PGCOPY\n\377\r\n\0\0\0\0\0\0\0\0\0", 19));
}

// What the server refuses it says at the end, also when it has stopped listening.
void Connection::put(std::string_view rows) {
  constexpr std::size_t most = 1 << 20;
  for (; !rows.empty(); rows.remove_prefix(std::min(most, rows.size()))) {
    if (PQputCopyData(handle_, rows.data(), static_cast<int>(std::min(most, rows.size()))) != 1) return;
  }
}

std::int64_t Connection::endCopy() {
  put("\377\377");
  return endTextCopy();
}

void Connection::beginTextCopy(const std::string& sql) {
  startCopy(sql, [this] { answer([&] { receive(); }); });  // which ends it with a failure
}
std::int64_t Connection::endTextCopy() {
  PQputCopyEnd(handle_, nullptr);
  return receive().changed();
}

}  // namespace qiro::store::postgres
