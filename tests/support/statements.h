// Writes down the SQL statements that this process runs, on connections opened while it lives.
//
//   Statements statements;
//   …                                       // open a geodatabase and work
//   EXPECT_LE(statements.list().size(), 40U);
#pragma once

#include <string>
#include <vector>

namespace qiro::test {

class Statements {
 public:
  Statements();
  ~Statements();
  // Without those that SQLite runs by itself and those that only ask whether others have written.
  const std::vector<std::string>& list() const;
};

}  // namespace qiro::test
