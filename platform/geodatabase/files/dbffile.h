// A dBASE table: fixed records of text, in ROADS.dbf. ROADS.cpg or a byte of the header names the encoding
// of its texts and of its fields' names (textencoding.h).
//
// Deleted rows stay, marked, until pack. New rows count once flush has written the header.
#pragma once

#include <span>

#include "platform/com/answer.h"
#include "platform/geodatabase/files/textencoding.h"
#include "platform/geodatabase/randomfile.h"
#include "platform/geodatabase/store/knownrecords.h"
#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

class DbfFile final : public RecordFile {
 public:
  DbfFile(const std::wstring& base, RandomFile::Mode mode);
  // The fields as the file keeps them: names of ten bytes, each once; throws for a type that it cannot keep.
  static void create(const std::wstring& base, const std::vector<FieldInfo>& fields);
  static bool takes(const FieldInfo& field);
  // Whether the column is as wide as one can be. What is longer is cut when it is written, and counted as a loss.
  static bool cutsTexts(const FieldInfo& field);

  const std::vector<FieldInfo>& fields() const { return infos_; }
  std::uint32_t count() const override { return count_; }
  bool canWrite() const { return file_.canWrite(); }
  void moved(const std::wstring& base) { base_ = base; }
  // Another program may have written a new file, or other fields into this one.
  bool isInPlace() const;
  State state() const override { return {file_.writes(), file_.size(), file_.changedAt()}; }
  std::vector<std::string> sample(std::uint32_t number) const override;
  // A mark in the header, where others keep nothing: it tells programs of ours that the rows are the same
  // ones as before, whatever has been changed in them. 0 for none.
  std::uint64_t mark() const;
  void putMark(std::uint64_t mark);

  // Whether a column of whole numbers has to grow, by `copyTo`, before it takes the value.
  bool isTooNarrow(std::size_t field, const Cell& cell) const;
  void append(std::span<const Cell> cells);
  void appendDeleted();
  // All of the fields, or none when one of them cannot take its value.
  void replace(std::uint32_t row, std::span<const std::size_t> fields, std::span<const Cell> cells);
  bool isDeleted(std::uint32_t row) { return window_.read(offsetOf(row), 1) == "*"; }
  void markDeleted(std::uint32_t row);
  void bringBack(std::uint32_t row);  // a deleted one
  void flush();
  void refresh();                     // sees the rows that other programs have added; throws for other fields
  void cutBack(std::uint32_t count);  // the rows behind go, and their places

  // Writes a table like this one under another name, its rows as they are but for what is asked.
  struct Changes {
    bool withoutDeleted = false;
    const FieldInfo* added = nullptr;         // a new field at the end, empty in all rows
    std::optional<std::size_t> dropped = {};  // a field that goes
    std::optional<std::size_t> widened = {};  // one of whole numbers, which gets room for all of them
  };
  void copyTo(const std::wstring& base, const Changes& changes);

 private:
  friend class DbfRows;
  struct Column {
    char type = 'C';
    bool ours = false;
    std::size_t start = 0;
    std::size_t width = 0;
    std::size_t decimals = 0;
  };
  struct RowChange;
  std::string headOfCopy(const Changes& changes, RowChange& row);
  void readColumns(std::string_view descriptors);
  bool hasFields(FileWindow& window) const;  // those that it was opened with
  void append(std::string row);
  void writeCount();
  void endBehindRows();
  void encode(const Cell& cell, std::size_t field, char* place);
  std::string digitsOf(const Cell& cell, std::size_t field) const;
  std::string textOf(std::string_view text, std::size_t field);
  std::string encodedText(std::string_view text, std::size_t field);
  void decideEncoding();
  std::uint64_t offsetOf(std::uint32_t row) const { return headerSize_ + std::uint64_t{row} * rowSize_; }

  std::wstring base_;
  RandomFile file_;
  FileWindow window_;
  TextEncoding encoding_;
  std::uint8_t languageByte_ = 0;
  std::vector<FieldInfo> infos_;
  std::vector<Column> columns_;
  std::string descriptors_;  // of the fields, as the file has them
  std::uint32_t count_ = 0;
  std::size_t headerSize_ = 0;
  std::size_t rowSize_ = 0;
  bool changed_ = false;
};

// Reads the rows of a table. Each reader has its own, so that threads do not meet.
class DbfRows {
 public:
  explicit DbfRows(const DbfFile& table);

  bool go(std::uint32_t row);          // whether the row is one: not for deleted ones
  Cell cell(std::size_t field);        // good until the next row
  void forget() { window_.forget(); }  // the next read sees what other programs wrote

 private:
  static Cell numberOf(std::string_view text, const FieldInfo& info);

  const DbfFile& table_;
  FileWindow window_;
  TextEncoding encoding_;
  std::string row_;
  std::vector<std::string> decoded_;
};

}  // namespace qiro::store
