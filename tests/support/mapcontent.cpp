/*
 * Turns a map document or a layer file into text that can be compared before and after a change.
 * mapContent opens the file and hands its maps or its layer to a Teller, which goes on to layers,
 * tables, rows, classes and labels and gathers the lines in one stream. A file that does not open
 * or a table that is not reached becomes part of the text, so a lost source shows as a difference.
 * mapContentElsewhere gets the text from a new run of the same program.
 */
#include "tests/support/mapcontent.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <sstream>

#include "platform/carto/joins.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/layerrows.h"
#include "platform/carto/map.h"
#include "platform/carto/renderer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/filter.h"
#include "platform/raster/raster.h"
#include "tests/support/geodatabase.h"
#include "tests/support/storedform.h"

namespace qiro::test {
namespace {

// A hash of the stored bytes stands for a shape. It is fit for comparing texts from the same
// program, not for keeping, as std::hash may differ between libraries.
std::string shown(const Variant& value) {
  if (value.isEmpty()) return "-";
  if (!value.isObject()) return narrow(value.text().view());
  const Bytes shape = storedForm(value.object());
  const std::string_view bytes(reinterpret_cast<const char*>(shape.data()), shape.size());
  return "shape " + std::to_string(std::hash<std::string_view>()(bytes));
}

class Teller {
 public:
  std::string text() const { return out_.str(); }

  void tell(IMap& map) {
    BString name;
    std::int32_t count = 0;
    map.get_Name(name.out());
    out_ << "map " << narrow(name.view()) << "\n";
    map.get_LayerCount(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<ILayer> layer;
      map.get_Layer(i, layer.out());
      tellLayer(layer.get(), " ");
    }
    const auto tables = query<IStandaloneTableCollection>(&map);
    tables->get_Count(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IStandaloneTable> table;
      tables->get_Table(i, table.out());
      out_ << " table " << narrow(nameOfLayer(table.get()).view()) << "\n";
      tellRows(table.get(), "  ");
    }
  }

  // Calls itself for the members of a group with one blank more, so the indent shows the depth. A
  // hidden layer Roads at the top of a map gives " layer Roads, off".
  void tellLayer(ILayer* layer, const std::string& indent) {
    VARIANT_BOOL visible = VARIANT_FALSE;
    layer->get_Visible(&visible);
    out_ << indent << "layer " << narrow(nameOfLayer(layer).view()) << (visible ? "" : ", off") << "\n";
    const auto members = query<ICompositeLayer>(layer);
    std::int32_t count = 0;
    if (members) members->get_Count(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<ILayer> member;
      members->get_Layer(i, member.out());
      tellLayer(member.get(), indent + " ");
    }
    if (const auto raster = query<IRasterLayer>(layer)) {
      ComPtr<IRaster> cells;
      std::int32_t bands = 0;
      raster->get_Raster(cells.out()), raster->get_BandCount(&bands);
      out_ << indent << (cells ? " cells of " + std::to_string(bands) + " bands" : " no cells") << "\n";
    }
    if (query<IFeatureLayer>(layer)) tellRows(layer, indent + " ");
  }

 private:
  // Tells the rows of the layer's display table that meet the condition and the ids from rowsOf,
  // not simply all that the table holds.
  void tellRows(IUnknown* layer, const std::string& indent) {
    ComPtr<ITable> table;
    ComPtr<ICursor> rows;
    ComPtr<IRow> row;
    if (FAILED(query<IDisplayTable>(layer)->get_DisplayTable(table.out())) || !table) {
      out_ << indent << "no data: " << pendingError() << "\n";
      return;
    }
    const LayerRows wanted = rowsOf(layer);
    const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
    filter->put_WhereClause(wanted.where);
    query<IFilterFIDSet>(filter)->putref_FIDSet(wanted.ids.get());
    // rows starts as null, so after a failed search the loop below is skipped, but the relates are
    // still told.
    if (FAILED(table->Search(filter.get(), VARIANT_TRUE, rows.out())))
      out_ << indent << "no rows: " << pendingError() << "\n";
    while (rows && rows->NextRow(row.out()) == S_OK) tellRow(layer, row.get(), indent);
    tellRelates(layer, indent);
  }

  // Writes one line: the values with a bar after each, then the class and the labels, such as "7 |
  // Main St | class 0 'Main' ".
  void tellRow(IUnknown* layer, IRow* row, const std::string& indent) {
    ComPtr<IFields> fields;
    std::int32_t count = 0;
    row->get_Fields(fields.out());
    fields->get_FieldCount(&count);
    out_ << indent;
    for (std::int32_t i = 0; i < count; ++i) {
      Variant value;
      EXPECT_OK(row->get_Value(i, value.out()));
      out_ << shown(value) << " | ";
    }
    ComPtr<IFeatureRenderer> renderer;
    // A -2 stays in the text when ClassOf sets no number.
    std::int32_t number = -2;
    if (const auto features = query<IGeoFeatureLayer>(layer)) features->get_Renderer(renderer.out());
    if (const auto classes = query<IFeatureClassifier>(renderer)) {
      EXPECT_OK(classes->ClassOf(row, &number));
      out_ << "class " << number << " ";
    }
    tellLabels(layer, row);
    out_ << "\n";
  }

  void tellLabels(IUnknown* layer, IRow* row) {
    const auto labels = query<ILabelClassCollection>(layer);
    std::int32_t count = 0;
    if (labels) labels->get_Count(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<ILabelClass> label;
      BString text;
      labels->get_LabelClass(i, label.out());
      // Each label class of the layer is asked for its text, so one row can have several labels.
      EXPECT_OK(query<ILabelText>(label)->TextOf(row, text.out()));
      out_ << "'" << narrow(text.view()) << "' ";
    }
  }

  void tellRelates(IUnknown* layer, const std::string& indent) {
    ComPtr<IEnumRelationshipClass> relates;
    ComPtr<IRelationshipClass> relate;
    EXPECT_OK(query<IRelateCollection>(layer)->get_RelationshipClasses(relates.out()));
    while (relates && relates->Next(relate.out()) == S_OK) {
      // Counts the whole table on the other side, not the rows that belong to a single row here.
      ComPtr<IObjectClass> other;
      relate->get_DestinationClass(other.out());
      out_ << indent << "relates to " << count(query<ITable>(other).get()) << " rows\n";
    }
  }

  std::ostringstream out_;
};

}  // namespace

std::string mapContent(const std::wstring& path) {
  // The ending decides: .lyr is opened as a layer file, other paths as map documents.
  if (path.ends_with(L".lyr")) {
    ComPtr<ILayer> layer;
    if (FAILED(openLayerFile(path.c_str(), layer.out()))) return "not opened: " + pendingError();
    Teller teller;
    teller.tellLayer(layer.get(), "");
    return teller.text();
  }
  const auto document = create<IMapDocument>(CLSID_MapDocument);
  std::int32_t count = 0;
  if (FAILED(document->Open(path.c_str(), L""))) return "not opened: " + pendingError();
  document->get_MapCount(&count);
  Teller teller;
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IMap> map;
    document->get_Map(i, map.out());
    teller.tell(*map);
  }
  return teller.text();
}

std::string mapContentElsewhere(const std::wstring& document) {
  // The link leads to the running test program, which is started again and has to understand
  // --tell-map. The new process shares no open workspace with this one, so it has to find the data
  // from the file alone.
  const std::string program = std::filesystem::read_symlink("/proc/self/exe").string();
  // narrow turns characters beyond ASCII into question marks, so the path has to be plain ASCII.
  return answerOf("'" + program + "' --tell-map '" + narrow(document) + "'");
}

}  // namespace qiro::test
