// The shapes of a shapefile: ROADS.shp with the records, ROADS.shx with their places.
//
// New records count for readers once flush has written the headers. A changed record moves to the end
// of the file, unless it fits its place and is written at one go: a writer that is killed leaves the old one
// or the new one. Its place in the index says where it is.
#pragma once

#include <memory>

#include "platform/geodatabase/files/randomfile.h"
#include "platform/geodatabase/files/shaperecord.h"

namespace qiro::store {

class ShpFile {
 public:
  // `base`: the path without its extension.
  ShpFile(const std::wstring& base, RandomFile::Mode mode);
  static void create(const std::wstring& base, std::int32_t code, bool measures);

  std::int32_t code() const { return code_; }
  // Shapes with z may have measures too, which their code does not tell.
  bool hasMeasures() const { return measures_; }
  std::uint32_t count() const { return count_; }
  bool canWrite() const { return shapes_.canWrite() && index_.canWrite(); }
  Box extent() const { return extent_; }  // at least; exact once somebody has set it
  void setExtent(const Box& extent) { extent_ = extent, changed_ = true; }

  std::string_view record(std::uint32_t number);  // good until the next call
  // The next number adds a record; one that is there already gets a new one.
  void put(std::uint32_t number, std::string_view record);
  void flush(std::uint32_t count);  // records that count from now on
  void refresh();                   // sees the records that other programs have added

 private:
  void writeRecord(std::uint32_t number, std::uint64_t offset, std::string_view record);
  void writeHeader();

  RandomFile shapes_;
  RandomFile index_;
  std::int32_t code_ = 0;
  bool measures_ = false;
  std::uint32_t count_ = 0;
  std::uint64_t end_ = 100;  // of the records
  Box extent_;
  bool changed_ = false;
};

}  // namespace qiro::store
