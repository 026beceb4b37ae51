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
  const std::string outside = ask("-d in_features=../CMakeLists.txt");
  EXPECT_NE(outside.find("takes no data"), std::string::npos) << outside;
  EXPECT_EQ(outside.find(SAMPLE_DATA), std::string::npos) << outside;
  const std::string misspelt = ask("-d in_features=africa.gpkg/countries -d wehre=landlocked=1");
  EXPECT_NE(misspelt.find("no input 'wehre'"), std::string::npos) << misspelt;
}

}  // namespace
}  // namespace qiro::test
