// How much of what dead runs have left in a folder somebody tidies up. Who only reads leaves alone what another
// machine has begun: not every drive tells whether that run lives. Who writes there tidies up all of it.
#pragma once

namespace qiro {

enum class Tidying { ofThisMachine, ofAll };

}  // namespace qiro
