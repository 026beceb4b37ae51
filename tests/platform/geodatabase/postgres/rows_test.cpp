// Rows on a server, as callers and as other programs see them.
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

TEST_F(GeodatabaseOnServer, OtherProgramsReadWhatIsWritten) {
  const auto points = createPoints(L"Points", 5);
  EXPECT_EQ(ask("SELECT \"OBJECTID\", ST_AsText(\"Shape\"), ST_SRID(\"Shape\"), \"NUM\", \"NAME\" FROM "
                "\"Points\" WHERE \"NUM\" > 2 ORDER BY 1"),
            "4|POINT(3 3)|4326|3|p3\n5|POINT(4 4)|4326|4|p4");
  EXPECT_EQ(valuesOf(points.get(), L"NAME", where(L"num >= 3").get()), "p3 p4");
  EXPECT_EQ(valuesOf(points.get(), L"NAME"), "p0 p1 p2 p3 p4");
}

}  // namespace
}  // namespace qiro::test
