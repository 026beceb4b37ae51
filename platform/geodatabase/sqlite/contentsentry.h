// The entry of a table in the list of contents that other programs read first: when the table last changed,
// and how far its shapes reach.
#pragma once

#include "platform/geodatabase/sqlite/geopackagestore.h"
#include "platform/geodatabase/sqlite/pending.h"

namespace qiro::store {

class ContentsEntry final : public Pending {
 public:
  ContentsEntry(GeoPackageStore& store, std::wstring table) : store_(store), table_(std::move(table)) {}

  // True when this is the first change that waits. `isPart`: there are rows of which nobody has noted how far they
  // reach, and the new ones must not pass for all.
  bool note(const Box& written, bool isPart) {
    grown_.Union(written);
    isPart_ = isPart;
    return !std::exchange(changed_, true);
  }
  void settle() override;
  void abandon() override { changed_ = false, grown_ = {}; }

 private:
  GeoPackageStore& store_;
  std::wstring table_;
  bool changed_ = false, isPart_ = false;
  Box grown_;
};

}  // namespace qiro::store
