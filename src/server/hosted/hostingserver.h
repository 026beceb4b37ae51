// The server that runs this process, the databases of its tenants, and tokens for its neighbours.
#pragma once

#include "platform/gp/utilities.h"
#include "platform/server/datastores.h"
#include "platform/server/messageconnection.h"
#include "platform/server/serverconnection.h"

namespace qiro {

// E_POINTER outside of a server: callers take that for a sign that they work at somebody's desk.
HRESULT GetCurrentServerEnvironment(IServerEnvironment** environment);

ComPtr<IVQCServerConnection> ownServer();                                   // null outside of a server
ComPtr<IDiscoveryServerObjectAdmin> adminOf(IVQCServerConnection* server);  // may be null, as its server

// The server that hosts the portal's layers, as this one reaches it with its own rights. Throws.
ComPtr<IVQCServerConnection> hostingServer();

// Makes requests of the connection carry a token for the server at this address, which lives so many minutes,
// and go with it to no other host. Only the portal gives tokens, and only for servers that it knows.
HRESULT SetRequestToken(const wchar_t* url, std::int32_t minutes, IMessageConnection* connection);

}  // namespace qiro
