// Data of others, packed in every form: GDAL reads from the copy what it reads from the source.
#include "tests/consolidation/packing.h"

namespace qiro::test {
namespace {

using namespace consolidation;

class ForeignData : public Packing {
 protected:
  // All features of a layer, without ids and the names of fields, which kinds of files spell in their own
  // way.
  static std::string featuresOf(const std::string& file, const std::string& layer) {
    return run(
        "ogr2ogr -f CSV /vsistdout/ -lco GEOMETRY=AS_WKT -lco SEPARATOR=TAB -lco STRING_QUOTING=IF_NEEDED '" +
        file + "' '" + layer + "' | tail -n +2 | sed 's/[0-9]*\\.[0-9]*/#/g' | sort | sha256sum");
  }
  std::string inPackage() const { return (package / copies.at(0)).string(); }
};

TEST_F(ForeignData, IsTheSameInThePackage) {
  const std::filesystem::path africa = sampleData("africa.gpkg");
  std::filesystem::copy(africa, folder.path() / "africa.gpkg");
  std::filesystem::copy(africa.parent_path() / "cities.csv", folder.path() / "cities.csv");
  std::filesystem::copy(africa.parent_path() / "elevation.tif", folder.path() / "elevation.tif");
  run("ogr2ogr -nlt MULTIPOLYGON '" + (folder.path() / "lands.shp").string() + "' '" + africa.string() +
      "' countries");
  const std::string source = (folder.path() / "africa.gpkg").string();

  ASSERT_OK(pack({folder.file(L"africa.gpkg/countries")}));
  const std::string countries = featuresOf(source, "countries");
  EXPECT_EQ(featuresOf((package / "v105/africa.geodatabase").string(), "countries"), countries);

  std::filesystem::remove_all(package), std::filesystem::create_directory(package);
  ASSERT_OK(pack({folder.file(L"lands.shp")}));
  EXPECT_EQ(routes(), "shapefile");
  EXPECT_EQ(featuresOf(inPackage(), "lands"), featuresOf((folder.path() / "lands.shp").string(), "lands"));

  std::filesystem::remove_all(package), std::filesystem::create_directory(package);
  ASSERT_OK(pack({folder.file(L"elevation.tif")}));
  const auto checksum = [](const std::string& file) {
    return run("gdalinfo -checksum '" + file + "' | grep Checksum");
  };
  EXPECT_EQ(checksum(inPackage()), checksum((folder.path() / "elevation.tif").string()));

  // One of several rasters in a file becomes a file of its own.
  const std::string elevation = (folder.path() / "elevation.tif").string();
  const std::string one = (folder.path() / "one.nc").string(), two = (folder.path() / "two.nc").string();
  run("gdal_translate -q -of netCDF '" + elevation + "' '" + one + "'");
  run("gdal_translate -q -of netCDF -b 1 -b 1 '" + elevation + "' '" + two + "'");
  std::filesystem::remove_all(package), std::filesystem::create_directory(package);
  ASSERT_OK(pack({folder.file(L"one.nc")}));
  EXPECT_EQ(run("cat '" + inPackage() + "' | sha256sum"), run("cat '" + one + "' | sha256sum"));
  std::filesystem::remove_all(package), std::filesystem::create_directory(package);
  ASSERT_OK(pack({folder.file(L"two.nc:Band2")}));
  EXPECT_TRUE(copies.at(0).ends_with("/two_Band2.tif")) << copies.at(0);
  EXPECT_EQ(checksum(inPackage()), checksum("NETCDF:" + two + ":Band2"));

  std::filesystem::remove_all(package), std::filesystem::create_directory(package);
  ASSERT_OK(pack({folder.file(L"cities.csv")}));
  EXPECT_EQ(run("cat '" + inPackage() + "' | sha256sum"),
            run("cat '" + (folder.path() / "cities.csv").string() + "' | sha256sum"));
}

// Where files go as they are, those do not that have more than is wanted.
TEST_F(ForeignData, GoesAsAFileOnlyWhenAllOfItIsWanted) {
  std::filesystem::copy(sampleData("africa.gpkg"), folder.path() / "africa.gpkg");
  run("sqlite3 '" + folder.path().string() +
      "/africa.gpkg' \"INSERT INTO gpkg_metadata (id, md_standard_uri, metadata) "
      "VALUES (9, 'urn:x', '<from>SERVER=markserver;USER=u</from>'); "
      "UPDATE gpkg_contents SET description = 'copied from SERVER=markserver'\"");
  Options options;
  options.copySqliteSources = true;
  for (const bool schemaOnly : {false, true}) {
    options.schemaOnly = schemaOnly;
    std::filesystem::remove_all(package), std::filesystem::create_directory(package);
    ASSERT_OK(pack({folder.file(L"africa.gpkg/countries")}, options));
    EXPECT_EQ(copies.at(0), "v105/africa.geodatabase/countries");
    EXPECT_EQ(holds("Egypt"), !schemaOnly);
    EXPECT_FALSE(holds("markserver"));
  }
  // So does a whole geodatabase, whatever the ending of its name is: triggers and styles come along.
  run("sqlite3 '" + folder.path().string() +
      "/africa.gpkg' \"CREATE TABLE layer_styles (id INTEGER PRIMARY KEY, style TEXT)\"");
  std::filesystem::remove_all(package), std::filesystem::create_directory(package);
  ASSERT_OK(pack({folder.file(L"africa.gpkg")}));
  EXPECT_EQ(askSqlite((package / "v105/africa.geodatabase").string(), "SELECT count(*) FROM layer_styles"),
            "0");
}

}  // namespace
}  // namespace qiro::test
