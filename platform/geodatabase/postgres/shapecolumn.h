// The column of a table that has its shapes: what it says of them, and what they are where it says nothing.
//
// A column without a declaration takes shapes of any kind in any system. They are read in the one that most
// of them have, and go back to their own.
#pragma once

#include <chrono>
#include <mutex>

#include "platform/geodatabase/postgres/session.h"
#include "platform/geodatabase/postgres/tableschema.h"

namespace qiro::store::postgres {

void readShapeColumn(References& references, Connection& connection, const ShapeDeclaration& declaration,
                     ServerSchema& schema);

// Whether some shapes of a column are in other systems than the table. Only a look at all rows can tell, and
// others may add some at any time: whoever searches by place asks. Then the server looks, again after changes
// in its database, but for a small part of the time only.
class SystemsOfShapes {
 public:
  explicit SystemsOfShapes(std::string broughtShape) : brought_(std::move(broughtShape)) {}
  bool differ(Session& session, const ServerSchema& schema);
  const std::string& broughtShape() const { return brought_; }

 private:
  const std::string brought_;  // a shape in the system of the table, in statements
  std::mutex mutex_;
  bool differ_ = false;
  std::int64_t changes_ = -1;  // in the database, when the server looked
  std::chrono::steady_clock::time_point nextLook_;
};

// The shape as it lies in the system of the table, in statements. No spatial index has shapes that must be
// brought there.
const std::string& placedShape(Session& session, const ServerSchema& schema);
bool isPlacedByIndex(Session& session, const ServerSchema& schema);

// A new shape for a row of the table that the statement calls so, in the system of the row's old one.
std::string inSystemOfRow(const ServerSchema& schema, const std::string& table, const std::string& value);

}  // namespace qiro::store::postgres
