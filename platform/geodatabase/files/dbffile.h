// A dBASE table: fixed records of text, in ROADS.dbf. ROADS.cpg names the encoding of its texts; without
// one they are UTF-8 where they can be, else Latin-1.
//
// Deleted rows stay, marked, until pack. New rows count once flush has written the header.
#pragma once

#include <span>

#include "platform/geodatabase/files/randomfile.h"
#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

class DbfFile {
 public:
  DbfFile(const std::wstring& base, RandomFile::Mode mode);
  // The fields as the file keeps them: names of ten characters, each once; throws for a type that it
  // cannot keep.
  static void create(const std::wstring& base, const std::vector<FieldInfo>& fields);

  const std::vector<FieldInfo>& fields() const { return infos_; }
  std::uint32_t count() const { return count_; }
  bool canWrite() const { return file_.canWrite(); }

  bool isDeleted(std::uint32_t row);
  // Good until the next call with the same field.
  Cell cell(std::uint32_t row, std::size_t field);

  void append(std::span<const Cell> cells);
  // All of the fields, or none when one of them cannot take its value.
  void replace(std::uint32_t row, std::span<const std::size_t> fields, std::span<const Cell> cells);
  void markDeleted(std::uint32_t row);
  void flush();
  void refresh();  // sees the rows that other programs have added
  // Writes a table like this one, without the deleted rows.
  void copyKept(const std::wstring& base);

 private:
  struct Column {
    char type = 'C';
    std::size_t start = 0;
    std::size_t width = 0;
    std::string decoded;
  };
  void readColumns(std::string_view descriptors);
  void encode(const Cell& cell, std::size_t field, char* place) const;
  std::uint64_t placeOf(std::uint32_t row) const { return headerSize_ + std::uint64_t{row} * rowSize_; }

  RandomFile file_;
  std::vector<FieldInfo> infos_;
  std::vector<Column> columns_;
  std::uint32_t count_ = 0;
  std::size_t headerSize_ = 0;
  std::size_t rowSize_ = 0;
  bool latin1_ = false;
  bool changed_ = false;
};

}  // namespace qiro::store
