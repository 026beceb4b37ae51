#include "tests/support/environment.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <cstdio>
#include <stdexcept>

#include "tests/support/arguments.h"
#include "tests/support/mapcontent.h"

namespace qiro::test {

TemporaryFolder::TemporaryFolder() {
  std::string name = (std::filesystem::temp_directory_path() / "qirotestXXXXXX").string();
  if (!mkdtemp(name.data())) throw std::runtime_error("no temporary folder could be made");
  path_ = name;
}

TemporaryFolder::~TemporaryFolder() {
  std::error_code ignored;
  std::filesystem::remove_all(path_, ignored);
}

std::string answerOf(const std::string& command) {
  std::string text;
  char piece[4096];
  std::FILE* const program = popen((command + " 2>&1").c_str(), "r");
  while (const std::size_t size = std::fread(piece, 1, sizeof piece, program)) text.append(piece, size);
  pclose(program);
  return text;
}

std::filesystem::path sampleData(const std::string& name) {
  return std::filesystem::path(TEST_DATA).parent_path().parent_path() / "examples/data" / name;
}

void copyData(const std::string& name, const std::filesystem::path& folder) {
  const std::filesystem::path wanted = std::filesystem::path(TEST_DATA) / name;
  for (const auto& entry : std::filesystem::directory_iterator(wanted.parent_path())) {
    if (entry.path().stem() == wanted.filename())
      std::filesystem::copy_file(entry.path(), folder / entry.path().filename());
  }
}

std::vector<std::string> programArguments;

}  // namespace qiro::test

int main(int argc, char** argv) {
  ::testing::InitGoogleTest(&argc, argv);
  qiro::test::programArguments.assign(argv + 1, argv + argc);
  // Settings of the machine's user must neither steer a test nor be changed by one.
  const qiro::test::TemporaryFolder settings;
  ::setenv("QIRO_CONFIG_HOME", settings.path().c_str(), 1);
  ::unsetenv("PYTHONUNBUFFERED");  // scripts would write each line in two pieces, and others between them
  // Tests ask this program what a map document shows where nothing is open yet.
  if (argc == 3 && std::string_view(argv[1]) == "--tell-map")
    return std::printf("%s", qiro::test::mapContent(std::filesystem::path(argv[2]).wstring()).c_str()) < 0;
  return RUN_ALL_TESTS();
}
