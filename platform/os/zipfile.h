// A new zip archive, written file by file. It is at its place when `close` has answered.
//
//   ZipWriter archive(L"/tmp/roads.kmz");
//   archive.add("doc.kml", L"/tmp/doc.kml");
//   archive.close();
//
// All throw a Failure that names the archive.
#pragma once

#include <string>
#include <string_view>

struct zip;

namespace qiro {

class ZipWriter {
 public:
  explicit ZipWriter(std::wstring_view path);
  ~ZipWriter();  // without `close` nothing is left
  ZipWriter(const ZipWriter&) = delete;
  ZipWriter& operator=(const ZipWriter&) = delete;

  // The file is read when the archive is closed. Names are relative, with "/" between folders.
  void add(const std::string& name, std::wstring_view file);
  void close();

 private:
  [[noreturn]] void fail() const;
  const std::wstring path_;
  zip* archive_ = nullptr;
};

}  // namespace qiro
