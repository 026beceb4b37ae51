// SQLite writes and reads its log, the file "-wal", in pieces of 24 bytes and of a page. The files that it
// gets here hand many pieces on at once, which saves a large copy a tenth of its time and more.
//
//   sqlite3_open_v2(name, &handle, flags, filesWithGatheredLogs());
#pragma once

namespace qiro::store {

// What SQLite calls them.
const char* filesWithGatheredLogs();

}  // namespace qiro::store
