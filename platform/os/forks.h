// Whether something was made by this process or by the one that it was forked from: connections, cursors and locks
// are the parent's, and a child leaves them alone.
//
//   const unsigned made = forksSoFar();
//   if (made != forksSoFar()) …            // it is the parent's
#pragma once

namespace qiro {

// How often this process and those before it were forked, seen from here.
unsigned forksSoFar();

}  // namespace qiro
