// Long statements end when the running tool is cancelled. When one that writes does, SQLite undoes the whole transaction:
// so that must have begun with the tool, or others would lose with it what they have written there before.
#pragma once

struct sqlite3;

namespace qiro::store {

// This thread begins a transaction.
void noteTransaction(sqlite3* connection);
// Asked by SQLite now and then (sqlite3_progress_handler): whether the statement ends here. Only the first one does that
// notices the cancel: those that a tool begins afterwards tidy up.
int endWhenCancelled(void* connection);

}  // namespace qiro::store
