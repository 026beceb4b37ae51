// A delimited text file as a table that is read: the names of the fields in its first line, their types from what
// stands in the rows (tablesigns.h). One pass finds the rows and the types; each reader then reads rows where they lie.
// When another program has written to the file, the next question finds them anew, and readers that have begun say so.
#pragma once

#include <mutex>

#include "platform/geodatabase/files/tablesigns.h"
#include "platform/geodatabase/randomfile.h"
#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

// The rows that a file had when they were looked for.
class TextRows {
 public:
  TextRows(const std::wstring& path, const std::wstring& name);

  const std::shared_ptr<TableInfo>& info() const { return info_; }
  const RandomFile& file() const { return *file_; }
  std::int64_t count() const { return static_cast<std::int64_t>(starts_.size()) - 1; }
  char separator() const { return separator_; }
  // The sign before decimals in a column of numbers where it is no point, or where others stand between thousands.
  std::optional<DecimalSign> decimalIn(std::size_t column) const { return decimals_[column]; }
  // For who copies these fields, or all for none: which texts have become numbers, and which have not.
  void tellReadings(std::span<const std::int32_t> wanted) const;
  // Good until the next call.
  std::string_view line(FileWindow& file, std::int64_t row) const;

  // Whether nobody has written to the file since, or another one lies there.
  bool isUpToDate() const;
  // Whether all of them are still where they were: others may have added some behind.
  bool areThere() const;
  bool areIn(const TextRows& later) const;

 private:
  void findRows();
  void addFields(std::span<const std::string> names, std::span<const TextColumn> columns);
  [[noreturn]] void refuse(const std::wstring& reason) const;
  std::vector<std::string> samplesOf(const RandomFile& file) const;

  std::shared_ptr<const RandomFile> source_;
  std::uint64_t size_ = 0;
  std::int64_t changedAt_ = 0;
  std::shared_ptr<const RandomFile> file_;  // the same in UTF-8
  char separator_ = ',';
  std::vector<std::uint64_t> starts_;  // of the rows, and the end of the last one
  std::vector<std::string> samples_;   // by which they are recognised
  std::shared_ptr<TableInfo> info_;
  std::vector<std::optional<DecimalSign>> decimals_;
  std::vector<std::wstring> reasons_;  // of columns that look like numbers or dates, and have texts
};

class TextTable final : public TableStore {
 public:
  TextTable(const std::wstring& path, const std::wstring& name)
      : path_(path), name_(name), rows_(std::make_shared<const TextRows>(path, name)) {}

  std::shared_ptr<const TableInfo> info() override { return rows()->info(); }
  bool isInPlace() override;
  std::unique_ptr<RowReader> read(const RowQuery& query) override;
  std::int64_t count(const RowQuery& query) override;
  Box extent() override { return {}; }

 private:
  std::shared_ptr<const TextRows> rows();  // as the file has them now

  std::wstring path_, name_;
  std::mutex mutex_;
  std::shared_ptr<const TextRows> rows_;
  bool isReplaced_ = false;  // the rows with which it was opened are gone
};

}  // namespace qiro::store
