/*
 * Hands callers outside this library a shared server store for a login, under an unmangled
 * exported name.
 */
#include "platform/geodatabase/postgres/serverstore.h"

extern "C" __attribute__((visibility("default"))) std::shared_ptr<qiro::store::WorkspaceStore>
qiroOpenServerStore(const qiro::store::ServerLogin& login) {
  return std::make_shared<qiro::store::postgres::ServerStore>(login);
}
