// The entry of a table in the list of contents that other programs read first: when the table last changed,
// and how far its shapes reach.
#pragma once

#include "platform/geodatabase/sqlite/geopackagestore.h"
#include "platform/geodatabase/sqlite/pending.h"

namespace qiro::store {

class ContentsEntry final : public Pending {
 public:
  ContentsEntry(GeoPackageStore& store, std::wstring table) : store_(store), table_(std::move(table)) {}

  // True when this is the first change that waits.
  bool note(const Box& written) {
    grown_.Union(written);
    return !std::exchange(changed_, true);
  }
  void settle() override;
  void abandon() override { changed_ = false, grown_ = {}; }

 private:
  GeoPackageStore& store_;
  std::wstring table_;
  bool changed_ = false;
  Box grown_;
};

}  // namespace qiro::store
