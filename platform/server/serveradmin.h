// The administration of a server, as far as its data stores go.
#pragma once

#include <string>

#include "platform/server/datastores.h"
#include "platform/server/messageconnection.h"

namespace qiro {

ComPtr<IDiscoveryServerObjectAdmin> makeServerAdmin(std::wstring server,
                                                    ComPtr<IMessageConnection> connection);

}  // namespace qiro
