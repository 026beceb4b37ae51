// A database of its own on the tests' PostgreSQL server, which goes with the object.
//
// ctest starts the server before tests with "OnServer" in their names. Who runs a test program by hand does
// that too: tests/support/postgres start build/release/postgres
#pragma once

#include <string>

#include "platform/com/comptr.h"
#include "platform/com/propertyset.h"

namespace qiro::test {

class ServerDatabase {
 public:
  ServerDatabase();
  ~ServerDatabase();
  ServerDatabase(const ServerDatabase&) = delete;
  ServerDatabase& operator=(const ServerDatabase&) = delete;

  const std::string& name() const { return name_; }
  // As the user who may do everything, and needs no password.
  ComPtr<IPropertySet> connection() const;
  // What the psql program prints for a statement, without the last line end.
  std::string ask(const std::string& sql) const;
  std::string forGdal() const;  // the database as GDAL's programs take it: "PG:host=…"

 private:
  std::string name_;
};

}  // namespace qiro::test
