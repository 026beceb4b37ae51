// How the properties of a connection lead to a server.
//
// SERVER, or INSTANCE ("pld:postgresql:HOST"), or DBCLIENT with DB_CONNECTION_PROPERTIES, name the host: a
// name, an address or the folder of a socket, and behind a comma perhaps the port, which may also be PORT.
// SERVICE is an entry of libpq's service file, which is the user's own. ENVIRONMENT has settings for a connection
// that is encrypted; a value with blanks has quotes: sslmode=verify-full sslrootcert='/etc/our
// certificates/city.pem'. With timezone=UTC dates that know their zone are read in that one, else in the
// database's own.
#pragma once

#include "platform/com/propertyset.h"
#include "platform/geodatabase/connection.h"
#include "platform/geodatabase/store/servergeodatabase.h"

namespace qiro {

// Throws for a kind of database, a login, a version or a historical marker that there is not, by its name.
store::ServerLogin loginOf(IPropertySet& connection);

}  // namespace qiro
