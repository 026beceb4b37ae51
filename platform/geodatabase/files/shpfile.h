// The shapes of a shapefile: ROADS.shp with the records, ROADS.shx with their places.
//
// New records count for readers once flush has written the headers. A changed record moves to the end
// of the file, unless it fits its place and is written at one go: a writer that is killed leaves the old one
// or the new one. Its place in the index says where it is.
#pragma once

#include <functional>

#include "platform/geodatabase/files/shaperecord.h"
#include "platform/geodatabase/randomfile.h"
#include "platform/geodatabase/store/knownrecords.h"

namespace qiro::store {

// Reads records by their numbers. Each reader has its own, so that threads do not meet.
class ShpRecords {
 public:
  ShpRecords(const RandomFile& shapes, const RandomFile& index)
      : file_(shapes), places_(index), shapes_(shapes), index_(index) {}

  std::string_view record(std::uint32_t number);  // good until the next call
  std::uint64_t place(std::uint32_t number);      // in the file
  std::uint64_t end(std::uint32_t number);        // of its place
  void forget();                                  // the next read sees what other programs wrote

 private:
  void requireRoomForAll() const;

  const RandomFile &file_, &places_;
  FileWindow shapes_, index_;
  std::uint64_t read_ = 0;  // bytes, also of records that were read again
  bool haveRoom_ = false;   // the file is as long as all its records
};

class ShpFile final : public RecordFile {
 public:
  // `base`: the path without its extension.
  ShpFile(const std::wstring& base, RandomFile::Mode mode);
  static void create(const std::wstring& base, std::int32_t code, bool measures);
  // The kind of shapes in a file, from its header alone; 0 when it is no shapefile.
  static std::int32_t codeIn(const std::wstring& file);

  std::int32_t code() const { return code_; }
  // Shapes with z may have measures too, which their code does not tell.
  bool hasMeasures() const { return measures_; }
  std::uint32_t count() const override { return count_; }
  bool canWrite() const { return shapes_.canWrite() && index_.canWrite(); }
  ShpRecords records() const { return {shapes_, index_}; }

  // Around all shapes at least; exact once somebody has set it. Nothing when the header does not tell.
  const std::optional<Extent>& extent() const { return extent_; }
  void setExtent(const Extent& extent) { extent_ = extent, changed_ = true; }

  // The next number adds a record; one that is there already gets a new one.
  void put(std::uint32_t number, std::string_view record);
  void flush(std::uint32_t count);    // records that count from now on
  void refresh();                     // sees the records that other programs have added
  void cutBack(std::uint32_t count);  // the records behind go, and their places
  // New files of the records that stay, one behind the other.
  void copyTo(const std::wstring& base, const std::function<bool(std::uint32_t)>& stays) const;
  // Whether the records that have moved here have left a third of the file or more to nobody.
  bool hasGaps() const;

  State state() const override {
    return {shapes_.writes() + index_.writes(), shapes_.size(), shapes_.changedAt()};
  }
  std::vector<std::string> sample(std::uint32_t number) const override;

 private:
  class NewFile;
  void writeRecord(std::uint32_t number, std::uint64_t offset, std::string_view record);
  void writeHeader();
  void writeIndexHeader();

  RandomFile shapes_;
  RandomFile index_;
  ShpRecords records_;
  std::int32_t code_ = 0;
  bool measures_ = false;
  std::uint32_t count_ = 0;
  std::uint64_t end_ = 100;  // of the records
  std::optional<Extent> extent_;
  bool changed_ = false;
  bool hasMoved_ = false;  // a record
};

}  // namespace qiro::store
