// The rows of a table that this process deletes while somebody goes through them, who may have taken them along before.
//
//   DeletedMeanwhile deleted(table, areTaken);  // from now on
//   if (!deleted.has(id)) deleted.standAt(id);  // it is the next one that the caller gets
//
// Who keeps the first row of each name deletes the others, and wants no more of them. But who deletes the row in his hands with
// them is about to write them elsewhere, or in another order: where all rows were taken along, he gets those, too.
//
// What others delete is not among them, nor what workers do that were forked meanwhile.
#pragma once

#include <atomic>
#include <optional>
#include <span>

#include "platform/geodatabase/idset.h"

namespace qiro {
namespace store {
class TableStore;
}

class DeletedMeanwhile {
 public:
  // The caller holds the table. `areTaken`: with the first row all others were taken along.
  DeletedMeanwhile(ITable* table, bool areTaken);
  ~DeletedMeanwhile();
  DeletedMeanwhile(const DeletedMeanwhile&) = delete;
  DeletedMeanwhile& operator=(const DeletedMeanwhile&) = delete;

  // Rows that a refused or undone change brings back are not among them: the table is asked, once for all that were deleted
  // since, and for each one in a transaction, which may still be undone. Where nothing was deleted this costs nothing.
  bool has(std::int64_t row);
  void standAt(std::int64_t row) { at_ = row; }

  // By who is about to delete them.
  static void note(ITable* table, std::span<const std::int64_t> rows);

 private:
  void takeLatest();
  void learnGone(store::TableStore& rows);

  ITable* const table_;
  const void* const key_;
  const bool areTaken_;
  std::optional<std::int64_t> at_;
  SortedIds latest_;  // since somebody last asked
  SortedIds wanted_;  // with one in his hands
  SortedIds noted_;   // others, since the table was asked
  SortedIds gone_;
  std::atomic<bool> areAny_ = false;
};

// Of a cursor whose rows somebody reads ahead for a script.
struct ITakenRows : IUnknown {
  static constexpr GUID iid = "{5F7A3C08-1D94-4E62-B0A7-93C6E4D2815B}"_guid;
  virtual bool IsDeleted(std::int64_t row) = 0;  // see DeletedMeanwhile
  virtual void GoBackTo(std::int64_t row) = 0;   // at which the script stands
};

}  // namespace qiro
