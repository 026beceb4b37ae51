// Forks of this process: what happens then is one list, here, whose order does not depend on who was used first.
//
//   static const bool isPrepared = atFork(AtFork::fileLocks, {.inChild = leaveToParent});   // once, for all forks
//
// And whether something was made by this process or by the one that it was forked from: connections, cursors and locks
// are the parent's, and a child leaves them alone.
//
//   const unsigned made = forksSoFar();
//   if (made != forksSoFar()) …            // it is the parent's
#pragma once

namespace qiro {

// From what is prepared first to what is prepared last. Behind the fork, in both processes, the last comes first: each
// finds what stands below it at work.
enum class AtFork {
  turn,            // among the calls of scripts: for all else no other thread is in the middle of one
  writtenRows,     // of cursors are kept
  keptWorkspaces,  // that scripts have used last are closed
  watch,           // the thread that looks after standing readers has no file in hand
  openWorkspaces,
  schemaLocks,
  fileLocks,
  sqlite,  // what its connections share is at rest
};
inline constexpr int kAtForks = 8;

struct ForkSteps {
  // False when another thread stays in the middle of a call: those below are told, and leave alone what is its.
  bool (*takeTurn)() = nullptr;
  void (*before)(bool hasTurn) = nullptr;
  void (*inParent)() = nullptr;
  void (*inChild)() = nullptr;
};
// While the library is loaded: a fork that has begun must not find others at its end. Always true.
bool atFork(AtFork place, const ForkSteps& steps);

// How often this process and those before it were forked, seen from here. A child counts before all its steps.
unsigned forksSoFar();

}  // namespace qiro
