/*
 * Opens a PostgreSQL store for a login and returns it with the database and user that the store
 * reports.
 */
#include "platform/geodatabase/postgres/servergeodatabase.h"

#include "platform/geodatabase/postgres/serverstore.h"

namespace qiro::store {

OpenedServer openServerGeodatabase(const ServerLogin& login) {
  const auto store = std::make_shared<postgres::ServerStore>(login);
  return {store, store->server()->database, store->server()->user};
}

}  // namespace qiro::store
