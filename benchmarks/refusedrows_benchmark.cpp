// A delivery comes again, and half of its rows are there already: the table's key refuses these. Copies it into the
// table on a server and in a file, and compares with a savepoint for each row, by which the database itself passes
// over what it refuses. Prints the times and their ratios; below 1 we are faster.
#include <unistd.h>

#include <cstdio>
#include <cstring>

#include "benchmarks/places.h"
#include "benchmarks/server.h"

using namespace qiro;

namespace {

// Goes on only after the first copy has made lots and filled it; from then on a NUM that is there
// already is refused.
constexpr const char* kKey = R"(CREATE UNIQUE INDEX one_of_each ON lots ("NUM"))";
// Keeps the odd numbers, so the next copy of the whole delivery has its odd rows refused and its
// even ones taken.
constexpr const char* kHalf = R"(DELETE FROM lots WHERE "NUM" % 2 = 0)";

void race(const char* place, double ours, double savepoints) {
  std::printf("%-6s ours %6.2f s, savepoints %6.2f s\nrace refusedrows_%s ratio %.2f goal 1.00\n", place,
              ours, savepoints, place, ours / savepoints);
}

// Needs lots whole and with its key: delivery is a copy of all its rows, and LIKE with INCLUDING
// INDEXES takes the unique index over to theirs, which then starts with the odd half.
double savepointsOnServer(const Server& server) {
  server.run(R"(CREATE TABLE delivery AS TABLE lots; CREATE TABLE theirs (LIKE lots INCLUDING INDEXES);
INSERT INTO theirs SELECT * FROM delivery WHERE "NUM" % 2 = 1;)");
  return seconds([&] {
    // A PL/pgSQL block with an EXCEPTION clause is a subtransaction, so a refused row is undone
    // alone and the loop goes on to the next.
    server.run(R"(DO $$ DECLARE one delivery; BEGIN
  FOR one IN SELECT * FROM delivery LOOP
    BEGIN INSERT INTO theirs SELECT one.*; EXCEPTION WHEN unique_violation THEN END;
  END LOOP; END $$;)");
  });
}

// Reads from lots in the same file, which has to be whole still. The preparation stays outside the
// measured time.
double savepointsInFile(const Place& target, int rows) {
  const auto run = [&](const std::wstring& sql) { return target.workspace->ExecuteSQL(sql.c_str()); };
  target.createClass(L"theirs", qiroGeometryPoint);
  need(run(L"CREATE UNIQUE INDEX one_of_theirs ON theirs (NUM)"), "index");
  need(run(L"INSERT INTO theirs SELECT * FROM lots WHERE NUM % 2 = 1"), "half of them");
  return seconds([&] {
    need(run(L"BEGIN"), "begin");
    for (int row = 1; row <= rows; ++row) {
      // Takes the rows one by one by OBJECTID, from 1 up to the number of rows.
      const std::wstring insert = L"INSERT INTO theirs SELECT * FROM lots WHERE OBJECTID = ";
      need(run(L"SAVEPOINT one"), "savepoint");
      // ROLLBACK TO undoes the refused row but leaves the savepoint standing, so RELEASE follows
      // in either case; otherwise savepoints would pile up, one for each refused row.
      if (run(insert + std::to_wstring(row)) != S_OK) need(run(L"ROLLBACK TO one"), "rollback");
      need(run(L"RELEASE one"), "release");
    }
    need(run(L"COMMIT"), "commit");
  });
}

}  // namespace

int main(int count, char** arguments) {
  const int rows = count > 1 ? std::atoi(arguments[1]) : sized(50'000, 500);
  const auto folder = std::filesystem::temp_directory_path() / ("refusedrows" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  {
    const Server server(folder);
    const Place source(folder, L"source"), target(folder, L"target");
    fill(*source.createClass(L"delivery", qiroGeometryPoint), rows, false);
    const auto environments = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
    const std::wstring delivery = source.path + L"/delivery";
    const auto again = [&](const std::wstring& lots) {
      return seconds([&] { copyByEngine(delivery, lots, environments.get()); });
    };

    const auto workspace = server.openByFile(folder);
    const std::wstring onServer = folder.wstring() + L"/benchmark.pld/lots", inFile = target.path + L"/lots";
    again(onServer);
    server.run(kKey);
    // Stands between the key and the deletion: it copies the index from lots and needs all of its
    // rows.
    const double theirs = savepointsOnServer(server);
    server.run(kHalf);
    race("server", again(onServer), theirs);

    again(inFile);
    // Runs before kHalf empties half of lots, since both its first half and its single rows come
    // from there.
    const double inSqlite = savepointsInFile(target, rows);
    for (const char* const sql : {kKey, kHalf})
      need(target.workspace->ExecuteSQL(std::wstring(sql, sql + std::strlen(sql)).c_str()), sql);
    race("file", again(inFile), inSqlite);
  }
  // The block above has ended, so the server is stopped and the workspaces are released before
  // their folder goes.
  std::filesystem::remove_all(folder);
}
