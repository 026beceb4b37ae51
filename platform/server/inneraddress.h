// Whether an address of the network is one that only this machine, or its own networks, can see. Strangers who have
// something fetched must not look through the eyes of this machine.
#pragma once

struct sockaddr;

namespace qiro {

// This machine under any of its addresses, private and link-local networks, and what is no single host.
bool isInnerAddress(const sockaddr& address);

}  // namespace qiro
