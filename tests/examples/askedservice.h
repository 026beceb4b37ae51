// The sample host of services, asked by other programs.
//
//   answerOf("(" + servingOf("Slope_raster", data, folder) + "curl -sS -d in_raster=elevation.tif $url/run)")
#pragma once

#include <string>

namespace qiro::test {

// For a shell: the host serves the tool until that ends, at "$url". A tool of a file is called "garden.pyt/Plant".
inline std::string servingOf(const std::string& tool, const std::string& data, const std::string& folder) {
  const std::string url = "'" + folder + "/url'";
  return "rm -f " + url + "; '" SERVICE "' '" + tool + "' '" + data + "' '" + folder + "' 0 > " + url +
         " & trap \"kill $!\" EXIT; until [ -s " + url +
         " ] || ! kill -0 $!; do sleep 0.1; done; url=$(cat " + url + "); ";
}

}  // namespace qiro::test
