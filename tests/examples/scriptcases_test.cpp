// Whole scripts print the same alone and behind a host: what they read, write and are refused.
#include <gtest/gtest.h>

#include "framework/scripting/scripttoolrun.h"
#include "platform/os/utf8.h"
#include "tests/support/environment.h"

namespace qiro::test {
namespace {

struct Case {
  const char* name;  // of a function in scriptcases.py
  const char* printed;
};
void PrintTo(const Case& each, std::ostream* out) { *out << each.name; }

class ScriptCases : public ::testing::TestWithParam<Case> {
 protected:
  // In a folder of its own, with the data.
  std::string run(const char* host) const {
    const TemporaryFolder folder;
    for (const char* const data : {"africa.gpkg", "elevation.tif"})
      std::filesystem::copy(sampleData(data), folder.path());
    std::string told = answerOf(
        "cd " + folder.path().string() + " && PYTHONPATH=" + toUtf8(pythonFolder().view()) + " timeout 60 " +
        host + " /usr/bin/env python3 " SCRIPT_CASES " " + GetParam().name + " 2>&1 || echo ended with $?");
    const std::string place = folder.path().string() + "/";
    for (std::size_t at; (at = told.find(place)) != told.npos;) told.erase(at, place.size());
    return told;
  }
};

TEST_P(ScriptCases, PrintTheSameAloneAndBehindAHost) {
  const std::string alone = run("");
  EXPECT_EQ(alone, GetParam().printed);
  EXPECT_EQ(alone, run(SCRIPT_HOST));
}

constexpr Case kCases[] = {
    {"area",
     "Cameroon Congo Eq. Guinea Gabon Nigeria\n"
     "Cameroon Congo Eq. Guinea Gabon Nigeria\n"
     "Cameroon Congo Eq. Guinea Gabon Nigeria\n"
     "Cameroon Congo Eq. Guinea Gabon Nigeria\n"},
    {"rows_are_values",
     "Lagos Kinshasa\n"
     "refused: The cursor has left this row: only the one that came last can be changed.\n"
     "1.0 True\n"},
    {"settings",
     "2 Meters True ['cities', 'countries']\n"
     "refused: 'wide' is no value for the environment setting XYTolerance. Use a distance that is not below "
     "0, like 10 Meters.\n"
     "2 Meters africa.gpkg\n"},
    {"cleared_settings", "[]\n"},
    {"inserted_rows", "10\nrefused: No more cities. (africa.gpkg)\nNone\n10\n"},
};
INSTANTIATE_TEST_SUITE_P(Of, ScriptCases, ::testing::ValuesIn(kCases),
                         [](const auto& each) { return std::string(each.param.name); });

}  // namespace
}  // namespace qiro::test
