// The spatial index of a table: an R-tree of SQLite, kept by triggers as every GeoPackage has them.
//
//   SpatialIndex index(database, {"roads", "geom", "fid"});
//   index.create();
//   … insert a row …  index.inserted(id, box);
//   … change one …    index.updated(id);
//   index.settle();                              // before a search, and before the transaction ends
//
// Once many rows change one after the other the triggers are dropped and the changes wait. settle writes
// them, one by one or, when they are many for the table, with all others in one go (packedindex.h), and puts
// the triggers back. Whoever tells of rows sees to it that settle or abandon follows.
#pragma once

#include <span>

#include "platform/geodatabase/sqlite/changedrows.h"
#include "platform/geodatabase/sqlite/packedindex.h"
#include "platform/geodatabase/sqlite/pending.h"
#include "platform/geodatabase/store/searchbox.h"

namespace qiro::store {

// A comparison of a table's rows with a box, as part of a statement and the values for its parameters.
struct BoxCondition {
  std::string text;
  std::vector<Cell> values;
};

class SpatialIndex final : public Pending {
 public:
  struct Names {
    std::string table, shape, oid;
  };
  SpatialIndex(Database& database, Names names) : database_(database), names_(std::move(names)) {}

  static std::string rtreeOf(std::string_view table, std::string_view shape);
  std::string rtree() const { return rtreeOf(names_.table, names_.shape); }
  // Whether triggers write to an R-tree, by their statements: who renames a table by hand leaves them their old names.
  static bool isNamedIn(std::wstring_view triggers, std::wstring_view rtree);

  void create();  // empty, with its triggers and its registration
  void build();   // over the rows that are there
  // Many at once. SQLite reads its whole schema once for all of them, and not ten times for each.
  static void buildAll(Database& database, std::span<const std::shared_ptr<SpatialIndex>> indexes);
  void drop();
  void dropBehindTable();  // when the table has gone, with its triggers; the registration is its owner's
  // The same for what others leave, who drop tables, replace them or rename them. Triggers of a renamed one still write
  // there, where nobody looks for its rows. False where somebody still needs the index.
  bool dropLeft();
  // The registration alone: it says that the index is still to be built.
  void enroll();
  // For a table that nobody searches for a while: only the registration stays, and tells `stepBack` what to
  // do.
  void stepAside();
  void stepBack();
  // Renames the table too, whose triggers would stand in the way. This object stays the old one's, which may
  // come back.
  void rename(const std::string& newTable);

  // Whether changes wait: then the table has no triggers of the index.
  bool isLoading() const { return loading_; }
  // Each is true when changes begin to wait for settle.
  bool inserted(std::int64_t id, const Box& box);
  bool updated(std::int64_t id);
  bool removesSoon(std::size_t rows);
  // Runs `erase`, which deletes these rows and answers whether some stay all the same.
  void removing(std::span<const std::int64_t> ids, const std::function<bool()>& erase);

  void settle() override;
  void abandon() override;
  void beginLevel() override;
  void levelUndone() override;

  BoxCondition meets(const SearchBox& box) const;  // rows whose rounded boxes meet this one
  Box extent() const;                              // rounded outwards

 private:
  void createTriggers();
  void fillFromRows();
  // Drops the triggers and answers their statements, which make them again: other programs have their own.
  std::vector<std::string> takeTriggers();
  bool hasTriggers() const;
  bool isThere() const;
  std::uint64_t size() const;  // about; exact when it was packed
  bool isWrittenByOthers() const;
  bool countChanges(std::size_t rows);
  bool isLoad() const;
  void writeAnew();
  void writeOneByOne();
  void visitWaiting(const std::function<void(const IndexEntry&)>& visit);
  Statement lookAtPages() const;

  Database& database_;
  Names names_;
  IndexEntries waiting_;            // new rows that the index does not know yet
  std::int64_t greatestKnown_ = 0;  // of the ids that it knew when changes began to wait
  ChangedRows changed_;             // what it knows of these is old: the table tells what holds
  bool someStay_ = false;           // among the changed ones; else all of them were deleted
  std::vector<std::string> triggers_;
  Statement look_;  // at pages that the end of the load will write again
  std::size_t changesInARow_ = 0;
  bool loading_ = false;
  bool isOlderThanLevel_ = false;  // what waits, or waited, did so when a level began
};

}  // namespace qiro::store
