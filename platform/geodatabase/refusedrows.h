// The rows that a table does not take from a copy, which goes on without them. Databases tell of them when many rows
// have gone together: whoever copies counts them.
//
//   RefusedRows refused;                        // until the end of the copy
//   …                                           // all rows are given, and flushed
//   if (refused.count() < given) refused.tell(given);
//
//   roads: 15 of 20 rows were refused: There is such a value already.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace qiro {

class RefusedRows {
 public:
  RefusedRows();
  ~RefusedRows();
  RefusedRows(const RefusedRows&) = delete;
  RefusedRows& operator=(const RefusedRows&) = delete;

  // For who writes the rows. What a trigger or rule has put elsewhere is not refused; what it has left out is lost.
  // Servers refuse rows whose new ids were told already: others may have them.
  static void add(std::int64_t rows, const std::wstring& why, const std::vector<std::int64_t>& toldIds = {});
  static void addDiverted(std::int64_t rows, bool areLost);
  static void addLost(std::int64_t rows);  // of which the writer has told already

  std::int64_t count() const { return count_ + lost_; }
  const std::vector<std::int64_t>& toldIds() const { return toldIds_; }
  std::wstring why() const;             // the first one was
  void tell(std::int64_t given) const;  // to who hears of losses

 private:
  RefusedRows* const outer_;
  std::int64_t count_ = 0, diverted_ = 0, lost_ = 0;  // the last two are of triggers and rules
  std::wstring why_;
  std::vector<std::int64_t> toldIds_;
};

}  // namespace qiro
