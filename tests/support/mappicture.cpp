/*
 * Has GDAL draw a map document's layers and hands back the raw cells, so that a test can compare
 * them with a picture of its own. mapPicture walks the layers from the last index to the first and
 * gives each to one Painter. That descends into composite layers in the same order and turns a
 * feature layer into SQL, with joins and definition, which gdal_rasterize burns into a single
 * file. Later burns cover earlier ones, and the Painter's counter runs on over the layers, so the
 * order of calls decides what is seen.
 */
#include "tests/support/mappicture.h"

#include <gtest/gtest.h>

#include "platform/carto/joins.h"
#include "platform/carto/layerrows.h"
#include "platform/carto/map.h"
#include "platform/carto/renderer.h"
#include "platform/com/createinstance.h"
#include "platform/os/files.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

template <class Ask>
std::string textFrom(Ask ask) {
  BString text;
  EXPECT_OK(ask(text.out()));
  return narrow(text.view());
}
std::string nameOf(ITable* table) {
  return textFrom([&](BSTR* text) { return query<IDataset>(table)->get_Name(text); });
}
// There are three cases: a shapefile's workspace is its folder, so "/data" and "lots.shp" give
// "/data/lots.shp"; a geodatabase that is a folder keeps its tables in geodatabase.gpkg; any other
// path is the file itself.
std::string fileOf(ITable* table) {
  ComPtr<IWorkspace> workspace;
  query<IDataset>(table)->get_Workspace(workspace.out());
  const std::string path = textFrom([&](BSTR* text) { return workspace->get_PathName(text); });
  // Asked before the folder test, because a shapefile's workspace is a folder too and would pass
  // for a geodatabase.
  if (nameOf(table).ends_with(".shp")) return path + "/" + nameOf(table);
  return std::filesystem::is_directory(path) ? path + "/geodatabase.gpkg" : path;
}
// Without the quotes SQL would split a name such as lots.shp at its dot.
std::string inQuotes(const std::string& name) { return "\"" + name + "\""; }
// "lots.NAME" as "lots"."NAME"; a name without its table gets that of the first one.
std::string column(const std::string& name, const std::string& table) {
  const std::size_t dot = name.find('.');
  return dot == std::string::npos ? inQuotes(table) + "." + inQuotes(name)
                                  : inQuotes(name.substr(0, dot)) + "." + inQuotes(name.substr(dot + 1));
}

class Painter {
 public:
  explicit Painter(std::string file) : file_(std::move(file)) {}

  void paint(ILayer* layer) {
    const auto members = query<ICompositeLayer>(layer);
    std::int32_t count = 0;
    if (members) members->get_Count(&count);
    // A layer without members leaves count at 0 and skips the loop. With three members the order
    // is 2, 1, 0, so the first one is burned last and lies on top.
    while (count-- > 0) {
      ComPtr<ILayer> member;
      members->get_Layer(count, member.out());
      paint(member.get());
    }
    if (query<IFeatureLayer>(layer)) paintFeatures(layer);
  }

 private:
  // table_ has to be set before classesOf runs, which qualifies the renderer's fields with it. A
  // plain layer ends up as SELECT "lots"."Shape" FROM "lots" AS "lots" WHERE 1.
  void paintFeatures(ILayer* layer) {
    ComPtr<ITable> shown;
    EXPECT_OK(query<IDisplayTable>(layer)->get_DisplayTable(shown.out()));
    std::string joins;
    const ComPtr<ITable> base = withoutJoins(shown, joins);
    table_ = nameOf(base.get());
    const bool isShapefile = table_.ends_with(".shp");  // GDAL has names of its own for what is in one
    const std::string shape = isShapefile ? "geometry" : textFrom([&](BSTR* text) {
      return query<IFeatureClass>(base)->get_ShapeFieldName(text);
    });
    // For lots.shp this gives FROM "lots" AS "lots.shp": GDAL calls the layer by the file's stem,
    // and the alias lets the columns keep the table's full name.
    const std::string source = isShapefile ? std::filesystem::path(table_).stem().string() : table_;
    const std::string rows = "SELECT " + inQuotes(table_) + "." + inQuotes(shape) + " FROM " +
                             inQuotes(source) + " AS " + inQuotes(table_) + joins;
    const std::string condition = narrow(definitionOf(layer).view());
    // The "1" keeps the WHERE valid so that " AND …" can follow in any case. The brackets hold an
    // OR in the condition together, since AND binds more tightly.
    const std::string among = condition.empty() ? "1" : "(" + condition + ")";
    // The whole layer comes first with one number, so features that fall into no class stay
    // visible beneath the classes.
    burn(base.get(), rows + " WHERE " + among);
    ComPtr<IFeatureRenderer> renderer;
    query<IGeoFeatureLayer>(layer)->get_Renderer(renderer.out());
    for (const std::string& one : classesOf(renderer.get()))
      burn(base.get(), rows + " WHERE " + among + " AND " + one);
  }

  // A joined table may have a joined table as its source. The recursion goes down to the base
  // first and appends its own join afterwards, so the joins stand from the innermost to the
  // outermost and each can refer to those before it.
  ComPtr<ITable> withoutJoins(ComPtr<ITable> table, std::string& joins) {
    const auto join = query<IRelQueryTable>(table);
    if (!join) return table;
    ComPtr<ITable> source, partner;
    ComPtr<IRelationshipClass> relationship;
    join->get_SourceTable(source.out()), join->get_DestinationTable(partner.out());
    join->get_RelationshipClass(relationship.out());
    const ComPtr<ITable> base = withoutJoins(source, joins);
    const std::string name = nameOf(partner.get());
    const auto key = [&](HRESULT (IRelationshipClass::*get)(BSTR*), const std::string& owner) {
      return column(textFrom([&](BSTR* text) { return (relationship.get()->*get)(text); }), owner);
    };
    // The quoted file before the table's name lets GDAL's SQLite dialect open a second data
    // source. LEFT JOIN keeps rows without a partner. A foreign key that already names its table,
    // as after an earlier join, keeps that table; others get the base's.
    joins += " LEFT JOIN '" + fileOf(partner.get()) + "'." + name + " AS " + inQuotes(name) + " ON +" +
             key(&IRelationshipClass::get_OriginPrimaryKey, name) +
             " = +" +  // signs: GDAL takes no NULL as a limit
             key(&IRelationshipClass::get_OriginForeignKey, nameOf(base.get()));
    return base;
  }

  std::vector<std::string> classesOf(IFeatureRenderer* renderer) const {
    std::vector<std::string> classes;
    std::int32_t count = 0;
    if (const auto values = query<IUniqueValueRenderer>(renderer)) {
      const std::string field =
          column(textFrom([&](BSTR* text) { return values->get_Field(0, text); }), table_);
      values->get_ValueCount(&count);
      for (std::int32_t i = 0; i < count; ++i)
        classes.push_back(field + " = '" + textFrom([&](BSTR* text) { return values->get_Value(i, text); }) +
                          "'");
    }
    if (const auto breaks = query<IClassBreaksRenderer>(renderer)) {
      const std::string field = column(textFrom([&](BSTR* text) { return breaks->get_Field(text); }), table_);
      double lower = 0, upper = 0;
      breaks->get_MinimumBreak(&lower), breaks->get_BreakCount(&count);
      // Each class leaves out its lower limit and includes its upper one: a minimum of 0 with
      // breaks 10 and 20 gives > 0 AND <= 10, then > 10 AND <= 20.
      for (std::int32_t i = 0; i < count; ++i, lower = upper) {
        breaks->get_Break(i, &upper);
        classes.push_back(field + " > " + std::to_string(lower) + " AND " + field +
                          " <= " + std::to_string(upper));
      }
    }
    return classes;
  }

  void burn(ITable* table, const std::string& sql) {
    // Only the first burn creates the file; later ones draw into it, and these options would start
    // it anew. The extent of 75 by 80 units on 300 by 320 cells makes cells of 0.25 units. ENVI
    // keeps the header in another file, so this one holds nothing but cells, a byte each.
    const std::string create =
        std::filesystem::exists(file_) ? "" : "-of ENVI -ot Byte -te -20 -40 55 40 -ts 300 320 ";
    std::string shell;
    // The SQL stands in single quotes for the shell, so each quote in it closes the string, adds
    // an escaped quote and opens the string again.
    for (const char c : sql) shell += c == '\'' ? std::string("'\\''") : std::string(1, c);
    // Numbers begin at 1, which leaves 0 for ground that nothing covers. INDIRECT_SQLITE keeps
    // GDAL from passing the SQL to the geopackage's own SQLite, which could not open the files
    // named in the joins.
    const std::string said = answerOf(
        "gdal_rasterize -q -at " + create + "-burn " + std::to_string(++number_) +
        (fileOf(table).ends_with(".shp") ? " -dialect SQLITE -sql '" : " -dialect INDIRECT_SQLITE -sql '") +
        shell + "' '" + fileOf(table) + "' '" + file_ + "'");
    EXPECT_EQ(said.find("ERROR"), std::string::npos) << said << "\n" << sql;
  }

  const std::string file_;
  std::string table_;
  int number_ = 0;
};

}  // namespace

std::string mapPicture(const std::wstring& path) {
  const TemporaryFolder folder;
  const auto document = create<IMapDocument>(CLSID_MapDocument);
  ComPtr<IMap> map;
  std::int32_t count = 0;
  EXPECT_OK(document->Open(path.c_str(), L""));
  EXPECT_OK(document->get_Map(0, map.out()));
  map->get_LayerCount(&count);
  // The picture lies in the temporary folder, so its bytes must be read before this function
  // returns.
  Painter painter((folder.path() / "picture").string());
  while (count-- > 0) {
    ComPtr<ILayer> layer;
    map->get_Layer(count, layer.out());
    painter.paint(layer.get());
  }
  std::string cells;
  readFile(folder.file(L"picture"), cells);
  return cells;
}

}  // namespace qiro::test
