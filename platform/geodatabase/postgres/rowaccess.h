// The rows of a table: how they are found, read and appended.
#pragma once

#include "platform/geodatabase/postgres/servertable.h"

namespace qiro::store::postgres {

// The part of a statement from WHERE on. Conditions are written from their tree, all else is numbers.
std::string selectionOf(ServerStore& store, Session& session, const ServerSchema& schema,
                        const RowQuery& query);

// The table that holds a row, and its place there. Whoever changes the row stores it in another one.
std::string placeOfRow();
// Whether a row lies in a place: it is looked for nowhere else.
std::string liesAt(const std::string& place);

// Whether the box of a shape meets another one: the spatial index answers.
std::string meets(Session& session, const ServerSchema& schema, const Box& box);

std::unique_ptr<RowReader> openReader(const std::shared_ptr<ServerTable>& table, const RowQuery& query);
std::unique_ptr<RowWriter> openWriter(const std::shared_ptr<ServerTable>& table,
                                      std::shared_ptr<const ServerSchema> schema);

// Counts up when this thread has put new data in the place of a table: readers look whether it was theirs.
inline std::uint64_t& replacementsHere() {
  thread_local std::uint64_t count = 0;
  return count;
}

// A statement that has a sequence go on behind an id that somebody has chosen, and never back. Who may not set it takes
// all of its numbers up to there, unless these are very many.
std::string goOnBehind(const std::string& sequence, std::int64_t id);

}  // namespace qiro::store::postgres
