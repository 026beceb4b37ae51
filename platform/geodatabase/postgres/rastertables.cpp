// Rasters as PostGIS keeps them: a table of tiles, with the constraints by which other programs know them.
#include "platform/geodatabase/store/rastertables.h"

#include <cmath>
#include <iterator>
#include <sstream>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/postgres/overviews.h"
#include "platform/geodatabase/postgres/owntables.h"
#include "platform/geodatabase/postgres/serverstore.h"
#include "platform/geodatabase/postgres/tablecomments.h"
#include "platform/geodatabase/postgres/tablerights.h"
#include "platform/text/numbers.h"

namespace qiro::store::postgres {
namespace {

// Stands unquoted in the statements of writeTiles, so it must stay a plain lower-case word.
// createOverview spells the same name out once more; both have to change together.
constexpr const char* kTiles = "rast";     // as other programs call the column
// Entries in qiro_catalog.objects are found by this word: with another one, those already kept
// would no longer be found.
constexpr const char* kBeside = "raster";  // how the database's objects are called that belong to one

bool hasRasters(Connection& connection) {
  return !connection.ask("SELECT FROM pg_extension WHERE extname = 'postgis_raster'").empty();
}
// describeRaster and createRaster call this first, so that a missing extension is refused with
// advice and not with the server's complaint about an unknown type.
void needRasters(Connection& connection) {
  connection.needPostgis();
  if (hasRasters(connection)) return;
  throw Failure{E_FAIL, L"The " + connection.server() +
                            L" cannot keep rasters. Its owner adds that by the statement CREATE EXTENSION "
                            L"postgis_raster."};
}

// Splits at white space, and several blanks in a row give no empty word. A null in a list must
// therefore be sent as a word of its own, or the bands behind it would move up: {0,NULL,255} has
// to arrive as "0 - 255".
std::vector<std::string> wordsOf(const std::string& text) {
  std::istringstream words(text);
  return {std::istream_iterator<std::string>(words), {}};
}

// Rounds, because extents and cell sizes are not exact: 299.9999 / 30 is 9.99999 and means 10
// cells, where cutting off would give 9. The sign of the cell does not matter.
std::int32_t cellsIn(double length, double cell) {
  return static_cast<std::int32_t>(std::lround(length / std::abs(cell)));
}

// PostGIS makes constraints with its own names as they are found.
void addConstraints(Connection& connection, const TableName& table) {
  const std::string& postgis = connection.postgis();
  // The prefix ends with a point, which a search path must not have: "postgis." becomes "postgis".
  // pg_temp is named last because the server would otherwise search temporary tables first. SET
  // LOCAL holds to the end of the transaction, so this needs one around it.
  connection.run("SET LOCAL client_min_messages = error; SET LOCAL search_path = pg_catalog, " +
                 postgis.substr(0, postgis.size() - 1) + ", pg_temp");
  connection.ask("SELECT " + postgis + "AddRasterConstraints($1::name, $2::name, $3::name)",
                 {table.owner, table.table, kTiles});
  connection.run(Connection::asOurselves);
}

// The size of its cells, and whether they are turned. The constraint has ten digits of the size behind the point, and
// PostGIS cannot make it for some large cells.
Answer anyTile(Connection& connection, const TableName& table, const std::string& column) {
  const std::string of = "(" + column + ")", &postgis = connection.postgis();
  // One tile speaks for all of them, as describeRaster takes only tables whose tiles are known to
  // be aligned alike. Without a tile the answer is empty, and the constraint has to give the size.
  // The column must come quoted already.
  return connection.look("SELECT " + postgis + "st_scalex" + of + ", " + postgis + "st_scaley" + of + ", " +
                         postgis + "st_skewx" + of + " <> 0 OR " + postgis + "st_skewy" + of + " <> 0 FROM " +
                         table.quoted() + " WHERE " + column + " IS NOT NULL LIMIT 1");
}

}  // namespace

// Empty words mean that rasters can be kept here. Failures of other types than Failure pass
// through.
std::wstring ServerStore::flawForRasters() {
  try {
    needRasters(session()->connection());
    return {};
  } catch (const Failure& failure) {
    return failure.words;
  }
}

TiledRaster ServerStore::describeRaster(std::wstring_view name) {
  const auto session = this->session();
  TiledRaster raster;
  session->together([&] {
    Connection& connection = session->connection();
    // Nobody puts another raster in its place between two questions: who looks at a table keeps it there.
    connection.run("SELECT FROM " + names_.table(connection, name).quoted() + " LIMIT 0");
    // The name is looked up a second time because another table may have taken it before the
    // statement above got its lock. From then on the lock keeps the table from being dropped or
    // renamed.
    raster = describeRaster(connection, names_.table(connection, name));
  });
  return raster;
}

// Takes from the constraints what all tiles share, and from one tile the exact size of the cells
// and whether they are turned. A table that cannot be described throws STG_E_FILENOTFOUND.
TiledRaster ServerStore::describeRaster(Connection& connection, const TableName& table) {
  needRasters(connection);
  // The extent is cut out of the text of the constraint enforce_max_extent_ with the column's
  // name: the hexadecimal digits between the quote and the cast are a geometry. A table without
  // that constraint gives no row in the join and so counts as no raster.
  const std::string& postgis = connection.postgis();
  // The view's own column of extents wants PostGIS among the user's names.
  const Answer found = connection.ask(
      "SELECT r_raster_column, r.srid, scale_x, scale_y, blocksize_x, blocksize_y, array_to_string(pixel_types, "
      "' '), array_to_string(nodata_values, ' ', '-'), array_to_string(out_db, ' ', 'f'), " +
          postgis + "st_xmin(e.extent), " + postgis + "st_xmax(e.extent), " + postgis +
          "st_ymin(e.extent), " + postgis + "st_ymax(e.extent) FROM " + postgis +
          "raster_columns r, LATERAL (SELECT substring(pg_get_constraintdef(oid) FROM "
          "'''([0-9A-Fa-f]+)''::')::" +
          postgis +
          "geometry AS extent FROM pg_constraint WHERE conrelid = $3 AND conname = 'enforce_max_extent_' || "
          "r_raster_column) e WHERE r_table_schema = $1 AND r_table_name = $2 AND same_alignment AND "
          "blocksize_x IS NOT NULL AND pixel_types IS NOT NULL",
      {table.owner, table.table, table.id});
  const Answer tile = found.empty() ? Answer() : anyTile(connection, table, identifier(found[0].utf8(0)));
  // The size of the cells must come from somewhere: a table without tiles passes only if its
  // constraint has the scale, one with tiles does without that.
  if (found.empty() || (tile.empty() && found[0].isNull(2)))
    throw Failure{STG_E_FILENOTFOUND,
                  L"'" + fromUtf8(table.table) +
                      L"' is no raster, or lacks the constraints that tell what its tiles "
                      L"have in common."};
  const AnswerRow row = found[0];
  TiledRaster raster;
  raster.name = names_.full(table.owner, table.table);
  raster.table = table.id;
  raster.column = row.utf8(0);
  raster.srid = static_cast<std::int32_t>(row.integer(1));
  raster.reference = references_.read(connection, raster.srid);
  raster.cellX = tile.empty() ? row.real(2) : tile[0].real(0);
  // PostGIS counts the height of a cell downwards as negative, here it is positive: a scale of -30
  // becomes 30.
  raster.cellY = -(tile.empty() ? row.real(3) : tile[0].real(1));
  raster.tileColumns = static_cast<std::int32_t>(row.integer(4));
  raster.tileRows = static_cast<std::int32_t>(row.integer(5));
  raster.cells = wordsOf(row.utf8(6));
  // One entry for each band. The lone "-" stands for a null, a band without such a value; a
  // negative number has digits behind its sign.
  for (const std::string& value : wordsOf(row.utf8(7)))
    raster.noData.push_back(value == "-" ? std::nullopt : numberIn(value));
  for (const std::string& value : wordsOf(row.utf8(8))) raster.isElsewhere.push_back(value == "t");
  // Columns 9 to 12 of the answer are xmin, xmax, ymin and ymax, so this is the upper left corner.
  // An extent from 0 to 3000 with cells of 30 gives 100 columns.
  raster.xMin = row.real(9), raster.yMax = row.real(12);
  raster.columns = cellsIn(row.real(10) - row.real(9), raster.cellX);
  raster.rows = cellsIn(row.real(12) - row.real(11), raster.cellY);
  raster.overviews = static_cast<std::int32_t>(overviewsOf(connection, table).size());
  // Without tiles nothing tells of a rotation, and the raster counts as not turned.
  raster.isRotated = !tile.empty() && tile[0].truth(2);
  return raster;
}

// Finds the table by its number, so a raster that was renamed since it was described can still be
// read. The bytes are lent to take for the call; it must copy what it wants to keep.
void ServerStore::readTiles(const TiledRaster& raster, std::size_t band, const WKSEnvelope& place,
                            const std::function<void(std::string_view)>& take) {
  const auto session = this->session();
  Connection& connection = session->connection();
  const TableName table = tableNumbered(connection, raster.table);
  const std::string& postgis = connection.postgis();
  const std::string column = identifier(raster.column);
  // Bands count from 0 here and from 1 in PostGIS: band 0 asks for st_band(column, 1). A raster of
  // a single band is sent as it is.
  const std::string tile = raster.cells.size() > 1
                               ? postgis + "st_band(" + column + ", " + std::to_string(band + 1) + ")"
                               : column;
  // Each side ends with a comma, since the number of the reference follows as the last argument of
  // st_makeenvelope.
  std::string sides;
  for (const double side : {place.XMin, place.YMin, place.XMax, place.YMax})
    sides += "'" + Parameter(Cell::of(side)).value().value() + "'::float8, ";
  // The expression st_convexhull(column) must be the one that writeTiles has indexed, or the
  // server reads the whole table. The operator compares boxes, so tiles that merely touch the
  // place come too. It is written with its schema because PostGIS need not be in the search path.
  const Answer tiles =
      connection.look("SELECT " + tile + ", tableoid FROM " + table.quoted() + " WHERE " + postgis +
                      "st_convexhull(" + column + ") OPERATOR(" + postgis + "&&) " + postgis +
                      "st_makeenvelope(" + sides + std::to_string(raster.srid) + ")");
  for (const AnswerRow row : tiles) {
    // The statement names the table, and between finding that name and reading, another table may
    // have got it. The number that comes with each row shows this before a tile of the wrong table
    // reaches take.
    if (row.integer(1) != raster.table)
      throw Failure{E_FAIL, L"'" + raster.name + L"' was replaced since it was opened. Open it again."};
    take(row.bytes(0));
  }
}

// The table comes without a number, as it does not exist yet; the one returned has it. Index and
// constraints follow the tiles, as PostGIS derives the constraints from the rows that it finds.
TableName ServerStore::writeTiles(Connection& connection, const TableName& table, std::int32_t srid,
                                  const NextTile& next) const {
  const std::string& postgis = connection.postgis();
  connection.run("CREATE TABLE " + table.quoted() + " (rid serial PRIMARY KEY, " + kTiles + " " + postgis +
                 "raster)");
  connection.beginTextCopy("COPY " + table.quoted() + " (" + kTiles + ") FROM STDIN");
  // One line for each row, sent without escaping: next must give text that COPY takes as it
  // stands, such as hexadecimal digits. It also has to set the string anew each time, for the line
  // end stays in it.
  std::string tile;
  while (next(srid, tile)) connection.put(tile += '\n');
  connection.endTextCopy();
  connection.run("CREATE INDEX ON " + table.quoted() + " USING gist (" + postgis + "st_convexhull(" + kTiles +
                 "))");
  addConstraints(connection, table);
  return names_.table(connection, names_.full(table.owner, table.table));
}

void ServerStore::createRaster(std::wstring_view name, ISpatialReference* reference, const NextTile& next) {
  change([&](Connection& connection) {
    needRasters(connection);
    const TableName table = names_.forNew(connection, name);
    // Number 0 is how PostGIS marks an unknown reference.
    const std::int32_t srid = reference ? references_.idOf(connection, reference) : 0;
    // Called for its check alone: a table that could not be opened as a raster afterwards fails
    // here, still within the change.
    describeRaster(connection, writeTiles(connection, table, srid, next));  // or it would replace another one
  });
}

void ServerStore::createOverview(const TiledRaster& raster, std::int32_t factor, const NextTile& next) {
  change([&](Connection& connection) {
    const TableName whole = tableNumbered(connection, raster.table);
    // The number is 0 until writeTiles has made the table. Linking and rights come after that,
    // because both need the real one.
    Overview overview{{0, whole.owner, nameOfOverview(connection, whole, std::to_string(factor))},
                      "rast",
                      std::to_string(factor),
                      raster.column};
    overview.table = writeTiles(connection, overview.table, raster.srid, next);
    connection.run(linkOverview(connection, overview, whole));
    if (const std::string rights = rightsOf(connection, whole, overview.table); !rights.empty())
      connection.run(rights);
  });
}

void ServerStore::removeOverviews(const TiledRaster& raster) {
  change([&](Connection& connection) {
    const TableName whole = tableNumbered(connection, raster.table);
    // The list is complete before the first table is dropped, so dropping does not disturb the
    // loop.
    for (const Overview& overview : overviewsOf(connection, whole))
      wholeTables(*session()).drop(overview.table, fromUtf8(overview.table.table));
  });
}

void ServerStore::hideRaster(std::wstring_view name) {
  change([&](Connection& connection) {
    const auto known = create<IJSONObject>(CLSID_JSONObject);
    check(known->AddBoolean(kOfRow, VARIANT_TRUE));
    writeKnown(connection, names_.table(connection, name), {{L"", known}});
  });
}

std::vector<std::wstring> ServerStore::hiddenRasters() {
  const auto session = this->session();
  std::vector<std::wstring> names;
  // Looks for the mark of hideRaster by its key. The mark is kept by the table's number, so the
  // names are those that the tables have now.
  for (const auto& [id, known] : findKnown(session->connection(), "\"ofRow\"")) {
    const TableName table = tableNumbered(session->connection(), id);
    names.push_back(names_.full(table.owner, table.table));
  }
  return names;
}

// Empty both when nothing is kept and when our own tables are missing. The two need no telling
// apart, since keepBeside does not store empty bytes.
std::string ServerStore::keptBeside(const TiledRaster& raster) {
  const auto session = this->session();
  if (!hasOwnTables(session->connection())) return {};
  const Answer found = session->connection().ask(
      "SELECT value FROM qiro_catalog.objects WHERE kind = $1 AND table_id = $2", {kBeside, raster.table});
  return found.empty() ? std::string() : found[0].blob(0);
}

void ServerStore::keepBeside(std::wstring_view name, const std::string& bytes) {
  change([&](Connection& connection) {
    // Asked before hasPlaceFor: removing what cannot be there needs no place and no refusal.
    if (bytes.empty() && !hasOwnTables(connection)) return;
    // A new raster has no name yet that anybody knows; who hears of it has been told which one it is.
    if (!hasPlaceFor(connection, L"What belongs to the raster beside its cells")) return;
    const TableName table = names_.table(connection, name);
    // Deleting first leaves one entry for a raster, however often it is written, and with empty
    // bytes none. Objects of other kinds stay.
    connection.ask("DELETE FROM qiro_catalog.objects WHERE kind = $1 AND table_id = $2", {kBeside, table.id});
    if (bytes.empty()) return;
    // Tables change their names, and objects need one that no other has.
    connection.ask(
        "INSERT INTO qiro_catalog.objects (kind, name, table_id, value) VALUES ($1, md5(random()::text || "
        "clock_timestamp()::text), $2, $3)",
        {kBeside, table.id, Parameter::bytes(bytes)});
  });
}

}  // namespace qiro::store::postgres
