// Which of the user's own passwords a login may take along. What names the server may come from a stranger, and
// libpq would give any server the password of PGPASSWORD, or of a service.
//
//   if (!mayFindPassword(login)) …   // it is for another host
//
// Each password is for the host that it is kept for: PGPASSWORD for PGHOST, or else this machine, that of a
// service for the service's host. The entries of password files name theirs, and libpq asks them itself.
#pragma once

#include "platform/geodatabase/store/servergeodatabase.h"

namespace qiro::store::postgres {

// Throws for a login that names a service and a server that is not the service's.
bool mayFindPassword(const ServerLogin& login);

}  // namespace qiro::store::postgres
