// A database of its own on the tests' PostgreSQL server, and a workspace in it. Tests that use it have
// "OnServer" in their names: then ctest starts the server before them.
#pragma once

#include "platform/geodatabase/postgres/servergeodatabase.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {

class ServerDatabase {
 public:
  ServerDatabase();
  ~ServerDatabase();
  ServerDatabase(const ServerDatabase&) = delete;
  ServerDatabase& operator=(const ServerDatabase&) = delete;

  const std::string& name() const { return name_; }
  store::ServerLogin login() const;
  ComPtr<IPropertySet> connection() const;  // the same as factories take it
  ComPtr<IWorkspace> open() const;          // the same one while somebody holds it
  // What the psql program prints for a statement, without the last line end.
  std::string ask(const std::string& sql) const;
  std::string forGdal() const;  // the database as GDAL's programs take it: "PG:host=…"

 private:
  std::string name_;
};

class GeodatabaseOnServer : public Geodatabase {
 protected:
  void SetUp() override;

  ServerDatabase database;
};

}  // namespace qiro::test
