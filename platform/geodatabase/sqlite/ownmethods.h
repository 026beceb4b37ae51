// Each open file of SQLite is a set of functions (sqlite3_io_methods) and what they know. Ours is one of SQLite's, with some
// functions exchanged for others, which call them as `system`.
//
//   struct DatabaseFile : OwnMethods<sqlite3_io_methods> { … };
//   file->pMethods = new DatabaseFile(file);
//   of<DatabaseFile>(file).system.xLock(file, level);
#pragma once

namespace qiro::store {

template <class Methods>
struct OwnMethods : Methods {
  explicit OwnMethods(const Methods& its) : Methods(its), system(its) {}
  const Methods& system;
};

template <class Own, class File>
Own& of(File* file) {
  return const_cast<Own&>(*static_cast<const Own*>(file->pMethods));
}

}  // namespace qiro::store
