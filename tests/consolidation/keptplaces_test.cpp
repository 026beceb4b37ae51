// Where the package of a toolbox with scripts has what lies here.
#include "src/consolidation/keptplaces.h"

#include <gtest/gtest.h>

#include "tests/support/environment.h"

namespace qiro::test {
namespace {

TEST(KeptPlaces, AreThoseSeenFromTheToolbox) {
  const TemporaryFolder package;
  const std::wstring release = package.path().wstring();
  consolidation::KeptPlaces places;
  EXPECT_EQ(places.of(L"/work of ann/tools/x"), L"") << "nothing is kept yet";
  places.keep(L"/gis/town/tools", release.c_str());
  const std::pair<const wchar_t*, std::wstring> cases[] = {
      {L"/gis/town/tools", L""},
      {L"/gis/town/tools/", L""},
      {L"/gis/town/tools/data/../shp/a.shp", L"/shp/a.shp"},
      {L"/gis/town/data/city.gdb", L"/data/city.gdb"},  // beside the toolbox's folder
      {L"/gis/country/a/b.shp", L"/country/a/b.shp"},   // what both belong to has the rest
      {L"/home/ann/data/c.shp", L"/data1/c.shp"},       // its name is taken
      {L"/srv/maps", L"/maps"}};
  for (const auto& [path, place] : cases) EXPECT_EQ(places.of(path).str(), release + place) << path;
  for (const wchar_t* const everybodys : {L"/", L"/gis", L"/gis/town", L"/home", L"/home/ann", L"/tmp"})
    EXPECT_EQ(places.of(everybodys), L"") << everybodys;
}

}  // namespace
}  // namespace qiro::test
