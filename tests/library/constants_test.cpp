/*
 * Holds constants against texts written out here, so that changing one by accident fails a test.
 */
#include <gtest/gtest.h>

#include <string_view>

#include "qiro/support/gpenvconstants.h"
#include "qiro/support/gpvxqdatatypeconstants.h"
#include "qiro/support/rasterconstants.h"
#include "qiro/support/toolboxconstants.h"

namespace qiro {
namespace {

// Texts that stored tools and scripts hold, and that their names do not tell.
TEST(Constants, HoldTheTextsThatAreInUse) {
  // The blank before Help Topic belongs to the text.
  const std::pair<std::wstring_view, std::wstring_view> cases[] = {
      {GPEnvConstants::c_resample, L"resamplingMethod"},
      {GPEnvConstants::c_statistics, L"rasterStatistics"},
      {GPGSXFuncCons::c_HelpTopic, L" Help Topic"},
      {GPGSXFuncCons::c_ZStatsTable, L"ZonalStatisticsAsTable"},
      {GPVXQDataTypeConstants::c_bstr_xml_element_MaxNodes.view(), L"MaxNodes"},
  };
  // Views compare characters, not addresses, so equal texts in different places pass.
  for (const auto& [constant, text] : cases) EXPECT_EQ(constant, text);
  EXPECT_EQ(std::wstring_view(GPKZQFunctionConstants::get_HelpFileName()), GPQIROConstants::c_qiroCHMFile);
}

}  // namespace
}  // namespace qiro
