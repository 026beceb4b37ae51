// The sample host of services, asked by another program.
#include <gtest/gtest.h>

#include "tests/support/environment.h"

namespace qiro::test {
namespace {

TEST(SampleService, AnswersWithDataOrTheReason) {
  const TemporaryFolder folder;
  const std::string begin = "rm -f '" + folder.path().string() +
                            "/url'; '" SERVICE "' CopyFeatures_sample '" SAMPLE_DATA "' '" +
                            folder.path().string() + "' 0 > '" + folder.path().string() +
                            "/url' & trap \"kill $!\" EXIT; until [ -s '" + folder.path().string() +
                            "/url' ]; do sleep 0.1; done; url=$(cat '" + folder.path().string() + "/url'); ";
  const auto ask = [&](const std::string& form) {
    return answerOf("(" + begin + "curl -sS " + form + " $url/run)");
  };

  const std::string copied = ask("-d in_features=africa.gpkg/countries -d where=");
  EXPECT_NE(copied.find("countries_CopyFeatures.kmz"), std::string::npos) << copied;
  const std::string refused = ask("-d in_features=africa.gpkg/nothing");
  EXPECT_NE(refused.find("africa.gpkg/nothing"), std::string::npos) << refused;
  EXPECT_EQ(refused.find(SAMPLE_DATA), std::string::npos) << refused;
}

}  // namespace
}  // namespace qiro::test
