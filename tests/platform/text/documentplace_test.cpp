#include "platform/text/documentplace.h"

#include <gtest/gtest.h>

namespace qiro {
namespace {

// Data in the folder that travels is found from there, and nothing tells where it lay, whatever the document says of others.
TEST(DocumentPlaces, KeepFullPathsOnlyOfWhatStaysBehind) {
  const TravellingFolder package(L"/work/package");
  for (const bool isRelative : {true, false}) {
    const DocumentPlace document(L"/work/package/maps/city.mxd", isRelative);
    for (const wchar_t* const inside : {L"/work/package/roads.shp", L"/work/package/..data/roads.shp"}) {
      const StoredPath stored((String(inside)));
      EXPECT_TRUE(stored.full.IsEmpty()) << inside;
      EXPECT_FALSE(stored.relative.IsEmpty()) << inside;
    }
    for (const wchar_t* const outside :
         {L"/work/roads.shp", L"/work/package2/roads.shp", L"/work/package/../a.shp"}) {
      const StoredPath stored((String(outside)));
      EXPECT_EQ(stored.full.view(), outside);
      EXPECT_TRUE(stored.relative.IsEmpty()) << outside;
    }
  }
}

}  // namespace
}  // namespace qiro
