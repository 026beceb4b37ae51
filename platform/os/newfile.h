// A file that is written piece by piece and takes its place when all of it is there. Until then an old one
// stays, and whatever goes wrong leaves nothing.
//
//   NewFile file(L"/data/towns.kmz");
//   while (…) file.write(piece);
//   file.finish();
//
// Everything that fails throws a Failure with the file's name.
#pragma once

#include <cstdio>
#include <filesystem>
#include <string>
#include <string_view>

#include "platform/os/stagedfolder.h"

namespace qiro {

class NewFile {
 public:
  explicit NewFile(const std::wstring& path);
  ~NewFile();
  NewFile(const NewFile&) = delete;
  NewFile& operator=(const NewFile&) = delete;

  void write(std::string_view piece);
  std::string beginning(std::size_t most);  // what was written so far
  void finish();

 private:
  void require(bool done) const;

  std::wstring path_;
  StagedFolder staged_;
  std::filesystem::path written_;
  std::FILE* file_;
};

}  // namespace qiro
