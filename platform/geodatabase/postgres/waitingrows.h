// Rows in the form that COPY takes: the number of values, then each with its length in front.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace qiro::store::postgres {

// Keeps encoded rows in one byte string, with the end and the id of each in two parallel lists. A
// writer appends a row through bytes() and closes it with endRow(), after which it can be reached
// by its number. Values are found by walking the length prefixes of their row. Numbers are
// overwritten in place, while fill() may change lengths and so rebuilds bytes and ends.
class WaitingRows {
 public:
  std::string& bytes() { return bytes_; }
  void endRow(std::int64_t id) { ends_.push_back(bytes_.size()), ids_.push_back(id); }
  std::size_t size() const { return ends_.size(); }
  bool empty() const { return ends_.empty(); }
  void clear() { bytes_.clear(), ends_.clear(), ids_.clear(); }
  std::int64_t toldId(std::size_t row) const { return ids_[row]; }

  // `count` must be at least 1, as the last row's entry gives the end. With ends 10, 25 and 40,
  // some(1, 2) starts at 10 and is 30 bytes long.
  std::string_view some(std::size_t first, std::size_t count) const {
    const std::size_t start = first == 0 ? 0 : ends_[first - 1];
    return std::string_view(bytes_).substr(start, ends_[first + count - 1] - start);
  }
  std::string_view from(std::size_t byte) const { return std::string_view(bytes_).substr(byte); }

  // Whole numbers in a column, one for each of some rows.
  void number(std::size_t first, std::size_t count, std::size_t column, std::int64_t next) {
    // A missing value has no bytes to overwrite, yet uses up its number. The width stays, highest
    // byte first: 258 in four bytes becomes 0, 0, 1, 2.
    for (std::size_t row = first; row < first + count; ++row, ++next) {
      const std::size_t at = placeOf(row, column);
      for (std::size_t i = 0, bytes = sizeAt(at); i < bytes; ++i)
        bytes_[at + sizeof(std::int32_t) + i] = static_cast<char>(next >> 8 * (bytes - 1 - i));
    }
  }
  std::int64_t numberOf(std::size_t row, std::size_t column) const {
    const std::size_t at = placeOf(row, column);
    std::int64_t number = 0;
    for (std::size_t i = 0, bytes = sizeAt(at); i < bytes; ++i)
      number = number << 8 | static_cast<unsigned char>(bytes_[at + sizeof(std::int32_t) + i]);
    return number;
  }
  // An empty value counts as lacking too: its length is also zero.
  bool lacks(std::size_t row, std::size_t column) const { return sizeAt(placeOf(row, column)) == 0; }
  // The same value for all rows that have none in a column.
  void fill(std::size_t column, const std::string& value) {
    // `value` brings its own length prefix, as it replaces that of the missing one. Two rows with
    // one missing value each end at 6 and 12; with 8 bytes filled in, at 10 and 20.
    std::string filled;
    std::vector<std::size_t> ends;
    for (std::size_t row = 0, start = 0; row < size(); start = ends_[row++]) {
      const std::size_t at = placeOf(row, column), behind = at + sizeof(std::int32_t) + sizeAt(at);
      filled.append(bytes_, start, at - start);
      filled += sizeAt(at) == 0 ? value : bytes_.substr(at, behind - at);
      ends.push_back(filled.append(bytes_, behind, ends_[row] - behind).size());
    }
    bytes_ = std::move(filled), ends_ = std::move(ends);
  }

  // The same as lists of values, one a column.
  std::vector<std::string> columns(std::size_t first, std::size_t count, std::size_t columns) const {
    std::vector<std::string> result(columns);
    for (std::size_t row = first; row < first + count; ++row) {
      // Skips the row's count of values; the length prefixes go along into the lists.
      std::size_t at = (row == 0 ? 0 : ends_[row - 1]) + sizeof(std::int16_t);
      for (std::string& column : result) {
        const std::size_t size = sizeof(std::int32_t) + sizeAt(at);
        column.append(bytes_, at, size);
        at += size;
      }
    }
    return result;
  }

 private:
  std::size_t placeOf(std::size_t row, std::size_t column) const {
    std::size_t at = (row == 0 ? 0 : ends_[row - 1]) + sizeof(std::int16_t);
    for (std::size_t before = 0; before < column; ++before) at += sizeof(std::int32_t) + sizeAt(at);
    return at;
  }
  std::size_t sizeAt(std::size_t at) const {  // of a value; none for a missing one
    std::uint32_t size = 0;
    for (std::size_t i = at; i < at + sizeof size; ++i)
      size = size << 8 | static_cast<unsigned char>(bytes_[i]);
    // COPY gives a missing value the length -1 and no bytes, so zero lets a walk step over the
    // bare prefix.
    return static_cast<std::size_t>(std::max(static_cast<std::int32_t>(size), 0));
  }

  std::string bytes_;
  std::vector<std::size_t> ends_;
  std::vector<std::int64_t> ids_;
};

}  // namespace qiro::store::postgres
