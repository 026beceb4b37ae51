// The rows of a table: how they are found, read and appended.
#pragma once

#include "platform/geodatabase/postgres/servertable.h"

namespace qiro::store::postgres {

// The part of a statement from WHERE on. Conditions are written from their tree, all else is numbers.
std::string selectionOf(ServerStore& store, Session& session, const ServerSchema& schema,
                        const RowQuery& query);

// Whether the box of a shape meets another one: the spatial index answers.
std::string meets(Session& session, const ServerSchema& schema, const Box& box);

std::unique_ptr<RowReader> openReader(const std::shared_ptr<ServerTable>& table, const RowQuery& query);
std::unique_ptr<RowWriter> openWriter(const std::shared_ptr<ServerTable>& table,
                                      std::shared_ptr<const ServerSchema> schema);

}  // namespace qiro::store::postgres
