// A delimited text file as a table that is read: the names of the fields in its first line, their types
// from what stands in the rows. Commas in .csv files, tabs in .tab files, whichever the first line has in
// others. One pass finds the rows and the types; each reader then reads rows where they lie.
#pragma once

#include "platform/geodatabase/files/randomfile.h"
#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

class TextTable final : public TableStore, public std::enable_shared_from_this<TextTable> {
 public:
  TextTable(const std::wstring& path, const std::wstring& name);

  std::shared_ptr<const TableInfo> info() override { return info_; }
  std::unique_ptr<RowReader> read(const RowQuery& query) override;
  std::int64_t count(const RowQuery& query) override;
  Box extent() override { return {}; }

 private:
  friend class TextReader;
  void findRows(FileWindow& file);
  std::vector<std::string> split(std::string_view line) const;
  std::wstring freeName(const std::wstring& wanted) const;

  std::shared_ptr<const RandomFile> file_;  // in UTF-8
  char separator_ = ',';
  std::vector<std::uint64_t> starts_;  // of the rows, and the end of the last one
  std::shared_ptr<TableInfo> info_;
};

}  // namespace qiro::store
