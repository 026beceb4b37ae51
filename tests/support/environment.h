// What every test program stands on: a folder of its own for files and settings.
#pragma once

#include <filesystem>
#include <string>

namespace qiro::test {

// A new empty folder that goes with the object.
class TemporaryFolder {
 public:
  TemporaryFolder();
  ~TemporaryFolder();
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;

  const std::filesystem::path& path() const { return path_; }
  // The wide text of a path in the folder, as the library's functions take it.
  std::wstring file(const std::wstring& name) const { return path_.wstring() + L"/" + name; }

 private:
  std::filesystem::path path_;
};

// What a command of the shell prints, errors too.
std::string answerOf(const std::string& command);

// A file of the data that the examples come with. Other programs wrote it.
std::filesystem::path sampleData(const std::string& name);
// Copies all files of the tests' data (tests/data) that have a name, whatever their endings.
void copyData(const std::string& name, const std::filesystem::path& folder);

}  // namespace qiro::test
