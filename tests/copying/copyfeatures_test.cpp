// Whole copies, as tools ask for them: from paths to paths.
#include <fstream>
#include <functional>

#include "platform/carto/representation.h"
#include "platform/com/classid.h"
#include "platform/geodatabase/annotation.h"
#include "platform/geometry/geometry.h"
#include "platform/os/files.h"
#include "tests/copying/copytest.h"
#include "tests/support/askedtracker.h"

namespace qiro::test {
namespace {

// Tests of this suite branch on onServer where a server and a file need different SQL to look at
// the result.
class CopyFeatures : public OfEveryKind<Copies> {};
INSTANTIATE_FOR_KINDS(CopyFeatures);

// Fixes the kind to a server, for tests that need schemas, time zones, triggers or a connection
// that breaks.
class CopyFeaturesOnServer : public Copies {
  Kind kind() const override { return Kind::server; }
};

class CopyOddFeatures : public Copies {};  // that other programs put into a file

TEST_P(CopyFeatures, MakesAnOutputWithAllRows) {
  createPoints(L"places", 3);
  ASSERT_OK(copy(L"places", inCity(L"copied"))) << codes();
  const auto copied = open(L"copied");
  ASSERT_TRUE(copied);
  EXPECT_EQ(valuesOf(copied.get(), L"NAME"), "p0 p1 p2");
  EXPECT_EQ(valuesOf(copied.get(), L"NUM"), "0 1 2");
  // createPoints puts row n at (n, n), so the box from 0.5 to 1.5 holds just the point (1, 1), and
  // the search must give NUM 1 alone.
  const auto area = create<ISpatialFilter>(CLSID_SpatialFilter);
  ASSERT_OK(area->putref_Geometry(makeGeometry(Shape::envelope({0.5, 0.5, 1.5, 1.5}), nullptr).get()));
  EXPECT_EQ(valuesOf(copied.get(), L"NUM", area.get()), "1");
  // The shapes are read once more past the geodatabase interfaces: by the server's own function,
  // or by SpatiaLite for a file.
  if (onServer) {
    EXPECT_EQ(ask("SELECT ST_AsText(\"Shape\") FROM copied WHERE \"NUM\" = 2"), "POINT(2 2)");
  } else {
    EXPECT_EQ(askSqlite(file(), "SELECT group_concat(ST_MinX(Shape)) FROM copied", "spatialite"),
              askSqlite(file(), "SELECT group_concat(ST_MinX(Shape)) FROM places", "spatialite"));
    // The spatial index of the copy needs an entry for each of the three rows, or searches by area
    // would miss some of them.
    EXPECT_EQ(ask("SELECT count(*) FROM rtree_copied_Shape"), "3");
  }
  EXPECT_EQ(codes(), "");
}

TEST_F(CopyFeaturesOnServer, GivesTheOutputToTheOwnerThatIsNamed) {
  createPoints(L"places", 2);
  // A table of the same name stands in the public schema with one row. If the owner in the output
  // path were ignored, the two rows would be added there, and the counts below could not be 2 and
  // 1.
  createPoints(L"copied", 1);
  EXPECT_EQ(ask("CREATE SCHEMA anna"), "");
  ASSERT_OK(copy(L"places", inCity(L"anna.copied"))) << codes();
  EXPECT_EQ(ask("SELECT (SELECT count(*) FROM anna.copied), (SELECT count(*) FROM public.copied)"), "2|1");
  // No schema of this name was made, and the copy must fail rather than make one or fall back to
  // another owner.
  EXPECT_LT(copy(L"places", inCity(L"nobody.copy")), 0);
}

// A copy has one drawing for each of its source, by its own fields, and no indexes of its source's own kind.
TEST_P(CopyFeatures, GivesTheCopyWhatBelongsToItOnce) {
  ComPtr<IFeatureClass> drawn, labels;
  ASSERT_OK(features->CreateFeatureClass(
      L"drawn",
      makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint),
                  makeField(L"RuleID", qiroFieldTypeInteger), makeField(L"Override", qiroFieldTypeBlob)})
          .get(),
      nullptr, nullptr, qiroFTSimple, L"Shape", L"", drawn.out()));
  ComPtr<IUnknown> extension;
  ComPtr<IRepresentationClass> made;
  ASSERT_OK(query<IWorkspaceExtensionManager>(workspace)->FindExtension(
      makeUid(CLSID_RepresentationWorkspaceExtension).get(), extension.out()));
  // The drawing hangs on the class by its name and by the fields RuleID and Override, so the copy
  // needs one that refers to its own fields.
  ASSERT_OK(query<IRepresentationWorkspaceExtension>(extension)->CreateRepresentationClass(
      drawn.get(), L"drawn_Rep", L"RuleID", L"Override", VARIANT_TRUE, nullptr, nullptr, made.out()));
  ASSERT_OK(copy(L"drawn", inCity(L"copy"))) << codes();
  const auto kept = query<IWorkspaceKeptProperties>(workspace);
  ComPtr<IStringArray> names;
  std::int32_t count = 0;
  // Counts the representations kept for the copy: 0 would mean that the drawing was lost, 2 that
  // it was attached once by the making of the class and once more by the copying.
  ASSERT_OK(kept->GetNames(L"representation", L"copy", names.out()));
  ASSERT_OK(names->get_Count(&count));
  EXPECT_EQ(count, 1);

  ComPtr<IFields> fields;
  create<IObjectClassDescription>(CLSID_AnnotationClassDescription)->get_RequiredFields(fields.out());
  ASSERT_OK(query<IAnnotationWorkspace>(workspace)->CreateAnnotationClass(
      L"labels", fields.get(), nullptr, makeUid(CLSID_AnnotationClassExtension).get(), L"SHAPE", L"", nullptr,
      nullptr, nullptr, nullptr, nullptr, VARIANT_TRUE, labels.out()));
  // Counts all indexes of a table, whoever made them, so that one too many shows up in the
  // comparison below.
  const auto indexesOf = [&](const wchar_t* name) {
    ComPtr<IIndexes> indexes;
    std::int32_t all = 0;
    EXPECT_OK(open(name)->get_Indexes(indexes.out()));
    indexes->get_IndexCount(&all);
    return all;
  };
  ASSERT_OK(copy(L"labels", inCity(L"second"))) << codes();
  // Copies a copy. If the indexes that come with the making of an annotation class were also taken
  // over from the source, each further copy would have more of them, and the third class would
  // differ from the second.
  ASSERT_OK(copy(L"second", inCity(L"third"))) << codes();
  EXPECT_EQ(indexesOf(L"third"), indexesOf(L"second"));
}

// Over a file, and into a table that is there: also those of the hour that comes twice.
TEST_F(CopyFeaturesOnServer, KeepsMoments) {
  // A time zone set for a database holds only for sessions that begin afterwards, so the workspace
  // is closed first and opened again once the tables are there.
  closeWorkspace();
  ASSERT_EQ(ask("ALTER DATABASE " + onServer->name() + " SET TimeZone = 'Europe/Berlin'"), "");
  // The four moments are 00:00, 00:30, 01:00 and 01:30 UTC. Summer time ends in Berlin at 01:00
  // UTC that day, so their local times are 02:00, 02:30 and again 02:00, 02:30. A copy that
  // carried only local times could not tell the first pair from the second.
  ASSERT_EQ(
      ask("CREATE TABLE readings (id serial PRIMARY KEY, at timestamptz); INSERT INTO readings (at) SELECT "
          "timestamptz '2024-10-27 00:00+00' + n * interval '30 min' FROM generate_series(0, 3) n; "
          "CREATE TABLE kept (LIKE readings INCLUDING ALL)"),
      "");
  openWorkspace();
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
                ->Create(folder.path().wstring().c_str(), L"copies", nullptr, 0, nullptr));
  const std::wstring inFile = folder.file(L"copies.gdb/readings");
  ASSERT_OK(copy(L"readings", inFile, qiroCopyToTable)) << codes();
  // The table kept is there already and has the columns of readings, while made is not there: one
  // round adds to a table, the other creates it.
  for (const wchar_t* const target : {L"kept", L"made"})
    ASSERT_OK(GPCopyDeleteFeatures(utilities.get(), pathValue(inFile).get(), pathValue(inCity(target)).get(),
                                   false, false, qiroCopyToTable, L"", -1, -1, -1, messages.get(),
                                   environments.get(), cancel.get()))
        << codes();
  // Joining on the moment itself gives 4 when each arrived as it was. Were each pair of equal
  // local times taken for one moment in both copies, two moments would match 2 x 2 rows each and
  // the count would be 8.
  EXPECT_EQ(ask("SELECT count(*) FROM readings JOIN kept USING (at) JOIN made USING (at)"), "4");
}

// Free disk space, which is asked for, would not help.
TEST_F(CopyFeaturesOnServer, SaysWhyRowsCouldNotBeWritten) {
  createPoints(L"places", 2);
  createPoints(L"more", 3);
  // The trigger ends its own server session at the first row inserted into more. Reading the
  // source works, so the failure comes in the middle of writing.
  ASSERT_EQ(
      ask("CREATE FUNCTION leave() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN PERFORM "
          "pg_terminate_backend(pg_backend_pid()); RETURN new; END'; CREATE TRIGGER leaving BEFORE INSERT ON "
          "more FOR EACH ROW EXECUTE FUNCTION leave()"),
      "");
  EXPECT_LT(copy(L"places", inCity(L"more")), 0);
  EXPECT_NE(told().find("has ended the connection"), std::string::npos) << told();
}

// The server may go between the check of the input and its use.
TEST_F(CopyFeaturesOnServer, SaysWhyItsInputCannotBeOpened) {
  std::ofstream(folder.path() / "gone.pld") << "SERVER=/nowhere\nDATABASE=town\nUSER=anna\n";
  // Called directly, since copy() looks for its source in the geodatabase of the test, and this
  // input lies in a connection file that leads nowhere.
  EXPECT_LT(GPCopyDeleteFeatures(utilities.get(), pathValue(folder.file(L"gone.pld/public.roads")).get(),
                                 pathValue(inCity(L"copy")).get(), false, false, qiroCopyToFeatureClass, L"",
                                 -1, -1, -1, messages.get(), environments.get(), cancel.get()),
            0);
  // The message has to name the cause, a server that gives no answer, and not merely say that the
  // input is missing.
  EXPECT_NE(told().find("cannot be reached"), std::string::npos) << told();
}

TEST_P(CopyFeatures, IsAtTheEndOfItsStepsWhenItsRowsAreCopied) {
  ComPtr<ISelectionSet> chosen;
  // Three of the ten rows are selected, with NUM 0, 1 and 2. The steps of the copy must fit these
  // three, not the whole table.
  ASSERT_OK(createPoints(L"places", 10)
                ->Select(where(L"NUM < 3").get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal, nullptr,
                         chosen.out()));
  ASSERT_OK(GPCopyDeleteFeaturesEx(utilities.get(), pathValue(inCity(L"places")).get(),
                                   pathValue(inCity(L"few")).get(), nullptr, false, false,
                                   qiroCopyToFeatureClass, true, chosen.get(), nullptr, L"", -1, -1, -1,
                                   messages.get(), environments.get(), cancel.get(), nullptr, nullptr));
  EXPECT_EQ(count(open(L"few").get()), 3);
  const auto steps = query<IStepProgressor>(cancel);
  std::int32_t position = 0, most = 0;
  ASSERT_TRUE(steps);
  steps->get_Position(&position), steps->get_MaxRange(&most);
  // A range set for ten rows would leave the position short of its end after three.
  EXPECT_EQ(position, most);

  // Removes NUM 0 to 5 and leaves four rows, 6 to 9, whose ids do not begin at the first one.
  // Steps reckoned from the ids instead of the rows would not end at 4 of 4.
  ASSERT_OK(open(L"places")->DeleteSearchedRows(where(L"NUM < 6").get()));  // the oldest
  ASSERT_OK(copy(L"places", inCity(L"rest"))) << codes();
  steps->get_Position(&position), steps->get_MaxRange(&most);
  EXPECT_EQ(std::pair(position, most), std::pair(4, 4));
}

TEST_P(CopyFeatures, AppendsToAnOutputThatExists) {
  createPoints(L"places", 2);
  createPoints(L"more", 3);
  // The output has three rows of its own, which stay in front; the two copied ones follow.
  ASSERT_OK(copy(L"places", inCity(L"more"))) << codes();
  EXPECT_EQ(valuesOf(open(L"more").get(), L"NAME"), "p0 p1 p2 p0 p1");

  // Into a copy of its own, too, where a name is as long as a server takes it.
  const std::string longest(63, 'n');
  // PostgreSQL cuts names at 63 bytes by default, so this is the longest that stays whole.
  // Anything appended to it while copying would be cut off again and could make two names equal.
  EXPECT_EQ(ask("ALTER TABLE places RENAME COLUMN \"NAME\" TO " + longest), "");
  // The first round creates the output and the second finds it there, so the field has to be
  // matched with the one that the first round made.
  for (int i = 0; i < 2; ++i) ASSERT_OK(copy(L"places", inCity(L"copied"))) << codes();
  EXPECT_EQ(valuesOf(open(L"copied").get(), fromUtf8(longest).c_str()), "p0 p1 p0 p1");
}

TEST_P(CopyFeatures, AppendsWhatAViewShowsOfTheOutputOnce) {
  createTable(L"notes", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID),
                                    makeField(L"NUM", qiroFieldTypeInteger)}));
  ASSERT_OK(workspace->ExecuteSQL(L"INSERT INTO notes (\"NUM\") VALUES (1), (2)"));
  // The view reads the table that the copy writes to. If its rows were fetched while others are
  // being added, the new ones could show up in it and be copied as well, until LIMIT 9 ends it.
  ASSERT_OK(workspace->ExecuteSQL(L"CREATE VIEW shown AS SELECT \"NUM\" FROM notes LIMIT 9"));
  EXPECT_OK(copy(L"shown", inCity(L"notes"), qiroCopyToTable)) << told();
  // Two rows more and no others: what the view shows is settled before the first row is added.
  EXPECT_EQ(valuesOf(open(L"notes").get(), L"NUM"), "1 2 1 2");
}

// Attributes may be called like the id or the shape of the output, like words of SQL, or in two words. Their
// values arrive in a new output, and again when rows are added to it.
TEST_F(CopyOddFeatures, FillsEveryAttributeWhateverItIsCalled) {
  ASSERT_OK(workspace->ExecuteSQL(
      L"CREATE TABLE odd (id INTEGER PRIMARY KEY, geom POINT, \"FID\" INTEGER, \"Shape\" TEXT, "
      L"\"order\" INTEGER, \"a b\" INTEGER, geom_Area REAL)"));
  ASSERT_OK(workspace->ExecuteSQL(
      L"INSERT INTO gpkg_contents (table_name, data_type, identifier, srs_id) VALUES ('odd', 'features', "
      L"'odd', 4326)"));
  ASSERT_OK(workspace->ExecuteSQL(
      L"INSERT INTO gpkg_geometry_columns VALUES ('odd', 'geom', 'POINT', 4326, 0, 0)"));
  ASSERT_OK(
      workspace->ExecuteSQL(L"INSERT INTO odd VALUES (7, "
                            L"x'47500001e6100000010100000000000000000000400000000000000840', 1, 'two', 3, "
                            L"4, 5.5)"));
  // Gives the values of each attribute in the order of the fields, with a bar after each field,
  // and leaves out the id and the shape. It opens by path because one of the outputs is a
  // shapefile, which open() cannot reach.
  const auto valuesIn = [&](const std::wstring& path) {
    ComPtr<IUnknown> opened;
    EXPECT_OK(utilities->OpenDatasetFromPath(path.c_str(), opened.out()));
    const auto table = query<ITable>(opened);
    ComPtr<IFields> fields;
    std::int32_t count = 0;
    std::string text;
    table->get_Fields(fields.out());
    fields->get_FieldCount(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IField> field;
      BString name;
      qiroFieldType type{};
      fields->get_Field(i, field.out());
      field->get_Type(&type);
      field->get_Name(name.out());
      if (type != qiroFieldTypeOID && type != qiroFieldTypeGeometry)
        text += valuesOf(table.get(), name) + "|";
    }
    return text;
  };
  // Has the fields "a b" and "order" the other way round than the source, and none of its other
  // attributes.
  createTable(L"same", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint),
                                   makeField(L"a b", qiroFieldTypeInteger),
                                   makeField(L"order", qiroFieldTypeInteger)}));
  // Each path is copied to twice: the first call makes the output, the second adds the row again,
  // so every value must then stand there two times.
  for (const std::wstring& path : {inCity(L"copied"), folder.file(L"copied.shp")}) {
    ASSERT_OK(copy(L"odd", path)) << codes();
    EXPECT_EQ(valuesIn(path), "1|two|3|4|5.5|") << narrow(path);
    ASSERT_OK(copy(L"odd", path)) << codes();
    EXPECT_EQ(valuesIn(path), "1 1|two two|3 3|4 4|5.5 5.5|") << narrow(path);
  }
  ASSERT_OK(copy(L"odd", inCity(L"same"), qiroCopyToTable)) << codes();
  // In the source "order" is 3 and "a b" is 4. Matching by name gives 4|3| here, while matching by
  // position would give 3|4|.
  EXPECT_EQ(valuesIn(inCity(L"same")), "4|3|");
}

TEST_F(CopyOddFeatures, LosesNoDigitOfLongNumbersInAShapefile) {
  createPoints(L"places", 2);
  ASSERT_OK(workspace->ExecuteSQL(L"ALTER TABLE places ADD COLUMN big INTEGER"));
  // This number is 2^53 + 1, the first whole number that a double cannot hold; on a way through
  // doubles it would become 9007199254740992.
  ASSERT_OK(workspace->ExecuteSQL(L"UPDATE places SET big = 9007199254740993 WHERE NUM = 1"));
  const std::wstring path = folder.file(L"places.shp");
  ASSERT_OK(copy(L"places", path)) << codes();
  ComPtr<IUnknown> copied;
  ASSERT_OK(utilities->OpenDatasetFromPath(path.c_str(), copied.out()));
  // The search by the exact number finds the row only if the last digit has survived.
  EXPECT_EQ(valuesOf(query<ITable>(copied).get(), L"NUM", where(L"big = 9007199254740993").get()), "1");
}

// Curves of other programs cannot be looked at, which heights ask for; they go over as they are.
TEST_F(CopyOddFeatures, TakesCurvesAlongUntouched) {
  ASSERT_OK(workspace->ExecuteSQL(L"CREATE TABLE arcs (id INTEGER PRIMARY KEY, geom GEOMETRY)"));
  ASSERT_OK(workspace->ExecuteSQL(
      L"INSERT INTO gpkg_contents (table_name, data_type, identifier, srs_id) VALUES ('arcs', 'features', "
      L"'arcs', 4326)"));
  // The 2 in the z column says in a GeoPackage that heights may be there or not, so only the
  // shapes themselves can tell.
  ASSERT_OK(workspace->ExecuteSQL(
      L"INSERT INTO gpkg_geometry_columns VALUES ('arcs', 'geom', 'GEOMETRY', 4326, 2, 0)"));
  ASSERT_OK(
      workspace->ExecuteSQL(L"INSERT INTO arcs VALUES (1, "
                            L"x'47500001E61000000108000000030000000000000000000000000000000000000000000000"
                            L"0000F03F000000000000F03F00000000000000400000000000000000')"));
  ASSERT_OK(copy(L"arcs", inCity(L"copied"))) << codes();
  // SQLite compares blobs byte by byte, and a missing shape would make the result null instead of
  // 1.
  EXPECT_EQ(askSqlite(file(), "SELECT (SELECT geom FROM arcs) = (SELECT geom FROM copied)"), "1");
}

TEST_P(CopyFeatures, ProjectsIntoTheOutputsSystem) {
  createPoints(L"places", 2);
  set(L"outputCoordinateSystem", L"3857");
  ASSERT_OK(copy(L"places", inCity(L"projected"))) << codes();
  const auto projected = open(L"projected");
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  ASSERT_OK(projected->Search(where(L"NUM = 1").get(), VARIANT_TRUE, rows.out()));
  ASSERT_OK(rows->NextRow(row.out()));
  double x = 0, y = 0;
  ASSERT_OK(query<IPoint>(valueOf(row.get(), L"Shape").object())->QueryCoords(&x, &y));
  // One degree is 6378137 m x pi / 180 = 111319.49 m along the equator. To the north, Mercator
  // stretches it a little, to 111325.14 m at the first degree, so swapped axes would be noticed
  // too.
  EXPECT_NEAR(x, 111319.49, 0.01);
  EXPECT_NEAR(y, 111325.14, 0.01);
}

TEST_P(CopyFeatures, TellsWhereCoordinatesAreOfAnUnknownSystem) {
  ComPtr<IFeatureClass> loose;
  const auto fields =
      makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint, 0)});
  ASSERT_OK(features->CreateFeatureClass(L"loose", fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape",
                                         L"", loose.out()));
  // Without a system asked for the output there is nothing to project, so the copy goes through
  // without a word.
  ASSERT_OK(copy(L"loose", inCity(L"copied"))) << codes();
  const auto plain = createTable(L"plain", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID)}));
  // The source has no shapes at all, and so no system that could be unknown; this must stay silent
  // as well.
  ASSERT_OK(GPPerformCopy(nullptr, plain.get(), nullptr, nullptr, createPoints(L"places", 0).get(),
                          VARIANT_FALSE, 0, {}, false, messages.get(), environments.get(), nullptr, nullptr));
  EXPECT_EQ(codes(), "");
  set(L"outputCoordinateSystem", L"3857");
  // Now a projection is asked for that cannot be worked out. The copy still succeeds, but a
  // message has to tell about it. It is message 0, since the calls before it left none.
  ASSERT_OK(copy(L"loose", inCity(L"projected"))) << codes();
  EXPECT_NE(textOf(0).find("it has no coordinate system"), std::string::npos) << textOf(0);
}

TEST_P(CopyFeatures, RefusesPairsThatDoNotFit) {
  createPoints(L"places", 1);
  createPoints(L"others", 1);
  createTable(L"plain", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID)}));
  // The messages of these calls pile up, so the codes below stand in the order of the calls: 572
  // for a copy onto itself, 573 for a table into a feature class, then 210 for each of the last
  // two.
  EXPECT_EQ(copy(L"places", inCity(L"places")), E_FAIL);
  EXPECT_EQ(copy(L"plain", inCity(L"places")), E_FAIL);
  // A table has no features to make a feature class of.
  EXPECT_EQ(copy(L"plain", inCity(L"new")), E_FAIL);
  // A table would lose the shapes of features.
  EXPECT_EQ(copy(L"places", inCity(L"plain")), E_FAIL);
  EXPECT_EQ(codes(), "572 573 210 210");
  // The refusals come before anything is written or removed, so the one row is still there and no
  // second one beside it.
  EXPECT_EQ(count(open(L"places").get()), 1);
}

TEST_P(CopyFeatures, RemovesWhatItMadeWhenItIsCancelled) {
  createPoints(L"places", 3);
  // The tracker is cancelled before the copy begins, so the copy finds this out when it asks and
  // has to clear away what it made by then.
  cancel->Cancel();
  EXPECT_EQ(copy(L"places", inCity(L"copied")), E_ABORT);
  EXPECT_FALSE(open(L"copied"));
}

// So nobody finds a part of it, also when the process or the server dies on the way.
TEST_P(CopyFeatures, ShowsAnOutputToOthersOnceItIsWhole) {
  createPoints(L"places", 3);
  // Both queries look for the name in the catalogue of the store, and so find a table that is
  // there but not yet filled.
  const std::string find = onServer ? "SELECT count(*) FROM pg_class WHERE relname = 'copied'"
                                    : "SELECT count(*) FROM sqlite_master WHERE name = 'copied'";
  std::string seen;
  // Each time the copy asks whether to go on, this looks for the output, notes the digit it gets
  // and lets the copy continue.
  cancel = make<AskedTracker>([&](int) { return seen += ask(find), true; });
  ASSERT_OK(copy(L"places", inCity(L"copied"))) << codes();
  // Without this, a copy that never asked would leave an empty string and pass the next check.
  EXPECT_GE(seen.size(), 3u);
  EXPECT_EQ(seen, std::string(seen.size(), '0'));
  EXPECT_EQ(ask(find), "1");
}

TEST_P(CopyFeatures, DeletesInPlace) {
  createPoints(L"places", 5);
  ASSERT_OK(remove(L"places")) << codes();
  EXPECT_EQ(count(open(L"places").get()), 0);
  if (!onServer) {
    // Entries left in the spatial index would point to rows that are gone.
    EXPECT_EQ(ask("SELECT count(*) FROM rtree_places_Shape"), "0");
  }
}

}  // namespace
}  // namespace qiro::test
