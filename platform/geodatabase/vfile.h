// VFile: a file of numbered records of any length, with a type and a header of its user's.
//
//   VFileWriter writer(file);                   // in order, once
//   writer.add(record);   …
//   writer.finish(userType, userHeader);
//
//   VFile records(file);                        // throws when the file is none, or damaged
//   if (records.isNative()) use(records.ReadRecord(0));
//
// The file has the records one behind the other, then the directory, then a foot of 32 bytes:
//
//   directory  the user header; for each record: int64 place, int32 length, uint32 checksum
//   foot       "QIROREC1", int32 1, int32 user type, int32 length of the user header,
//              int32 number of records, int32 0, uint32 checksum of the directory and the foot before it
//
// Numbers are in the byte order of the machine that wrote them: where the 1 reads otherwise, all of them,
// and the user's too, have to be turned. Checksums are FNV-1a. A file that was not finished has no foot.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/geodatabase/randomfile.h"

namespace qiro::store {

struct VFileRecord {
  std::uint64_t place = 0;
  std::uint32_t length = 0, checksum = 0;
};

class VFile {
 public:
  explicit VFile(std::shared_ptr<RandomFile> file);

  bool isNative() const { return native_; }  // written in this machine's byte order
  std::int32_t GetUserType() const { return userType_; }
  const std::string& userHeader() const { return userHeader_; }
  std::size_t recordCount() const { return records_.size(); }
  // Good until the next call. Throws for a damaged record.
  std::string_view ReadRecord(std::size_t number);

 private:
  std::shared_ptr<RandomFile> file_;
  FileWindow window_;
  bool native_ = true;
  std::int32_t userType_ = 0;
  std::string userHeader_;
  std::vector<VFileRecord> records_;
};

class VFileWriter {
 public:
  // The file is empty.
  explicit VFileWriter(std::shared_ptr<RandomFile> file) : file_(std::move(file)) {}

  void add(std::string_view record);
  // For a record that is known only when others are written.
  void replace(std::size_t number, std::string_view record);
  void finish(std::int32_t userType, std::string_view userHeader);

 private:
  void write(std::string_view bytes);
  void flush();

  std::shared_ptr<RandomFile> file_;
  std::uint64_t place_ = 0;
  std::string pending_;
  std::vector<VFileRecord> records_;
};

// Numbers in bytes that may have the other byte order.
template <class T>
void appendNumber(std::string& bytes, T value) {
  bytes.append(reinterpret_cast<const char*>(&value), sizeof(T));
}
template <class T>
T numberAt(std::string_view bytes, std::size_t offset, bool native) {
  char raw[sizeof(T)];
  for (std::size_t i = 0; i < sizeof(T); ++i) raw[native ? i : sizeof(T) - 1 - i] = bytes[offset + i];
  T value;
  __builtin_memcpy(&value, raw, sizeof(T));
  return value;
}

}  // namespace qiro::store
