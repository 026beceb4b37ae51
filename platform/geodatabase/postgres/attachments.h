// What is attached to the rows of a table lies in another one: it is called after that, goes with the rows, and has
// their owner and rights.
#pragma once

#include "platform/geodatabase/postgres/tableschema.h"

namespace qiro::store::postgres {

std::vector<std::uint32_t> attachmentsOf(Connection& connection, std::uint32_t table);

// The statement that makes them go with their rows, whoever deletes these.
std::string tieToRows(const TableName& attachments, const std::string& foreignKey, const TableName& table,
                      const std::string& key);
void shareWithRows(Connection& connection, const TableName& table);
void renameAttachments(Connection& connection, const TableName& table, const std::string& newName);
// Attachments, metadata and relationships of a new table become those of the one that has its rows.
void takeBelongings(Connection& connection, const ServerSchema& old, const ServerSchema& made);

}  // namespace qiro::store::postgres
