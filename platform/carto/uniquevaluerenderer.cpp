// A colour for each value of the cells, or for each value that a field of the attribute table gives them.
#include <map>
#include <unordered_map>

#include "platform/carto/rasterrenderer.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/table.h"

namespace qiro {
namespace {

// Serves two purposes: the column of the attribute table that holds the cell values, and the
// renderer field that means the cells themselves.
constexpr const wchar_t* kValueField = L"VALUE";

// What a row of the attribute table says of the cells with a value.
struct TableValue {
  double cell;
  Variant value;
};
// Pairs the cell value of a row with what the field says of it. Without a table both indexes stay
// at -1, so that case ends in the same failure as a column that is not found.
std::vector<TableValue> tableValues(IRaster* raster, const String& field) {
  ComPtr<ITable> table;
  std::int32_t cellIndex = -1, valueIndex = -1;
  check(raster->get_AttributeTable(table.out()));
  if (table) {
    check(table->FindField(kValueField, &cellIndex));
    check(table->FindField(field, &valueIndex));
  }
  if (cellIndex < 0 || valueIndex < 0)
    throw Failure{E_INVALIDARG, L"The raster has no attribute table with the field '" + field.str() + L"'."};
  std::vector<TableValue> values;
  ComPtr<ICursor> rows;
  check(table->Search(nullptr, VARIANT_TRUE, rows.out()));
  for (const ComPtr<IRow>& row : elementsOf(rows)) {
    const auto cells = query<IRowBuffer>(row);
    Variant cell, value;
    check(cells->get_Value(cellIndex, cell.out()));
    check(cells->get_Value(valueIndex, value.out()));
    // A row without a cell value could colour nothing and is left out. An empty field value is
    // kept and gets a class of its own.
    if (!cell.isEmpty()) values.push_back({cell.number(), value});
  }
  return values;
}

// Numbers in their order, then texts in theirs. No value is none of them, not 0 either.
struct LessValue {
  // The order of the maps below, where two values of which neither comes before the other are one
  // key. The empty value comes first, then 2, then 10, then the text "10": the number against the
  // text gives true, the text against the number false.
  bool operator()(const Variant& a, const Variant& b) const {
    if (a.isEmpty() || b.isEmpty()) return a.isEmpty() && !b.isEmpty();
    if (a.isText() != b.isText()) return b.isText();
    return a.isText() ? a.text() < b.text() : a.number() < b.number();
  }
};

// All classes stand under one heading.
class UniqueValueRenderer final
    : public Object<IRasterUniqueValueRenderer,
                    RasterRenderer<UniqueValueRenderer, CLSID_RasterUniqueValueRenderer>> {
 public:
  static constexpr const wchar_t* kXmlName = L"RasterUniqueValueRenderer";
  void list(Members& members) {
    listRaster(members);
    members.emplace_back(L"Field", field_, Member::name);
    members.emplace_back(L"ColorRampName", rampName_);
    members.emplace_back(L"Classes", classes_);
  }
  static bool canRender(IRaster* raster) { return hasWholeNumbers(raster); }

  // Builds the classes anew from the present field. The new list replaces classes_ only at the
  // end, so when values() throws, the former classes stay.
  void update() {
    const auto classes = create<IArray>(CLSID_Array);
    for (const Variant& value : values()) addClass(classes.get(), value.text(), value);
    colorClasses(classes.get(), create<IColorRamp>(CLSID_RandomColorRamp).get());
    classes_ = classes;
  }
  // Works in two steps: from class value to colour, then from cell value to colour. With the table
  // rows 1 oak, 2 elm, 3 oak, the cells 1 and 3 both get the colour of the class oak.
  CellColors cellColors() {
    std::map<Variant, std::uint32_t, LessValue> colorOfClass;
    const auto colors = colorsOf(classes_.get());
    for (std::size_t i = 0; i < colors.size(); ++i) {
      Variant value;
      check(classOf(classes_.get(), static_cast<std::int32_t>(i))->get_Value(value.out()));
      colorOfClass[value] = colors[i];
    }
    std::unordered_map<double, std::uint32_t> colorOfCell;
    if (isOfCells()) {
      for (const auto& [value, color] : colorOfClass) colorOfCell[value.number()] = color;
    } else {
      // A row whose value has no class gets 0 from operator[], the same answer as for a cell value
      // that is not found. Of two rows with the same cell value the later one counts.
      for (const auto& [cell, value] : tableValues(raster(), field_)) colorOfCell[cell] = colorOfClass[value];
    }
    // The function owns its map, so it neither needs the renderer afterwards nor sees later
    // changes of the classes.
    return [colorOfCell = std::move(colorOfCell)](double value) {
      const auto found = colorOfCell.find(value);
      return found == colorOfCell.end() ? 0 : found->second;
    };
  }

  HRESULT get_Field(BSTR* name) override { return answerText(field_.view(), name); }
  HRESULT put_Field(const wchar_t* name) override { return put(field_, name); }
  HRESULT get_HeadingCount(std::int32_t* count) override { return answerValue(1, count); }
  HRESULT get_ClassCount(std::int32_t heading, std::int32_t* count) override {
    return ofHeading(heading, [&] { return answerValue(countOf(classes_.get()), count); });
  }
  HRESULT get_ValueCount(std::int32_t heading, std::int32_t index, std::int32_t* count) override {
    return ofClass(heading, index, [&](ILegendClass&) { return answerValue(1, count); });
  }
  // A class holds exactly one value, so 0 is the only valid index of a value.
  HRESULT get_Value(std::int32_t heading, std::int32_t index, std::int32_t value, VARIANT* cell) override {
    if (value != 0) return E_INVALIDARG;
    return ofClass(heading, index, [&](ILegendClass& one) { return one.get_Value(cell); });
  }
  HRESULT get_Label(std::int32_t heading, std::int32_t index, BSTR* label) override {
    return ofClass(heading, index, [&](ILegendClass& one) { return one.get_Label(label); });
  }
  HRESULT get_Description(std::int32_t heading, std::int32_t index, BSTR* description) override {
    return ofClass(heading, index, [&](ILegendClass& one) { return one.get_Description(description); });
  }
  HRESULT get_Symbol(std::int32_t heading, std::int32_t index, ISymbol** symbol) override {
    return ofClass(heading, index, [&](ILegendClass& one) { return one.get_Symbol(symbol); });
  }
  HRESULT put_Symbol(std::int32_t heading, std::int32_t index, ISymbol* symbol) override {
    setDirty();
    return ofClass(heading, index, [&](ILegendClass& one) { return one.put_Symbol(symbol); });
  }
  // Cells with other values are not drawn.
  HRESULT get_DefaultSymbol(ISymbol** symbol) override { return ComPtr<ISymbol>().copyTo(symbol); }
  HRESULT get_DefaultLabel(BSTR* label) override { return answerText({}, label); }
  HRESULT put_ColorRampName(const wchar_t* name) override { return put(rampName_, name); }
  HRESULT get_UsesColormap(VARIANT_BOOL* uses) override { return answerBool(false, uses); }

 private:
  // The case of the letters does not matter: "value" means the cells too.
  bool isOfCells() const { return field_.CompareNoCase(kValueField) == 0; }
  // Gives the value of each future class, from the distribution of the cells or from the attribute
  // table.
  std::vector<Variant> values() const {
    std::vector<Variant> values;
    if (isOfCells()) {
      const raster::Distribution all = distributionOf(raster());
      // An inexact distribution is refused instead of making classes from it.
      if (!all.isExact)
        throw Failure{E_FAIL, L"The raster has more different values than can be told apart by colours."};
      for (const raster::ValueCount& one : all.values) values.emplace_back(one.value);
      return values;
    }
    // Only the keys matter: the map sorts the values and drops repeated ones, so oak, elm, oak
    // become elm, oak.
    std::map<Variant, bool, LessValue> found;
    for (const TableValue& row : tableValues(raster(), field_)) found[row.value] = true;
    for (const auto& [value, is] : found) values.push_back(value);
    return values;
  }
  // Heading 0 is the only one. The step runs inside answer(), which turns what it throws into an
  // HRESULT.
  template <class Step>
  HRESULT ofHeading(std::int32_t heading, Step step) {
    return heading == 0 ? answer(step) : reportError(E_INVALIDARG, L"The renderer has one heading.");
  }
  // The class is looked up inside the step, so a failure there becomes an HRESULT as well. What
  // classOf returns lives until the step has ended; the step must not keep the reference.
  template <class Step>
  HRESULT ofClass(std::int32_t heading, std::int32_t index, Step step) {
    return ofHeading(heading, [&] { return step(*classOf(classes_.get(), index)); });
  }

  // A new renderer therefore takes its classes from the cells and needs no attribute table.
  String field_ = kValueField;
  String rampName_;
  // Starts as an empty list, not null, so there are no classes until update() or a loaded list
  // brings some.
  ComPtr<IArray> classes_ = create<IArray>(CLSID_Array);
};

const MemberClass<UniqueValueRenderer> uniqueValueRenderer;

}  // namespace
}  // namespace qiro
