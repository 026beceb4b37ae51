// The entry of a table in the list of contents that other programs read first: when the table last changed,
// and how far its shapes reach.
#pragma once

#include "platform/geodatabase/sqlite/database.h"
#include "platform/geodatabase/sqlite/pending.h"

namespace qiro::store {

class ContentsEntry final : public Pending {
 public:
  ContentsEntry(Database& database, std::wstring table) : database_(database), table_(std::move(table)) {}

  // True when this is the first change that waits.
  bool note(const Box& written) {
    grown_.Union(written);
    return !std::exchange(changed_, true);
  }
  void settle() override;
  void abandon() override { changed_ = false, grown_ = {}; }

 private:
  Database& database_;
  std::wstring table_;
  bool changed_ = false;
  Box grown_;
};

}  // namespace qiro::store
