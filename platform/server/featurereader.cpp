// Features on their way from a text into a table: nothing is made of them but the cells of one row.
#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <map>
#include <unordered_set>
#include <utility>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/geodatabase/store/celldate.h"
#include "platform/geodatabase/store/shapeblob.h"
#include "platform/geodatabase/table/rowobject.h"
#include "platform/geodatabase/transfer/rowtransfer.h"
#include "platform/geometry/wkb.h"
#include "platform/json/events.h"
#include "platform/json/eventtext.h"
#include "platform/json/jsonobjects.h"
#include "platform/os/utf8.h"
#include "platform/server/jsonfeatures.h"
#include "platform/text/base64.h"

namespace qiro {
namespace {

using store::Cell;
using store::FieldInfo;

constexpr std::int64_t kMillisecondsTo1970 = 25569LL * 86'400'000;
constexpr std::int64_t kMostMilliseconds = 253'402'300'800'000;  // to the year 10000

struct Kind {
  std::string_view name;
  qiroGeometryType type;
};
constexpr Kind kKinds[] = {
    {"Point", qiroGeometryPoint},         {"MultiPoint", qiroGeometryMultipoint},
    {"LineString", qiroGeometryPolyline}, {"MultiLineString", qiroGeometryPolyline},
    {"Polygon", qiroGeometryPolygon},     {"MultiPolygon", qiroGeometryPolygon},
};

// The coordinates of one geometry, however deeply its places are nested. What it is may be said behind them.
class Places {
 public:
  void begin() { numbers_.clear(), parts_.clear(), open_.clear(), places_ = size_ = inPlace_ = 0; }

  // Most of what services send are coordinates: they are read without a detour.
  void read(std::string_view array) {
    const char* at = array.data();
    const char* const end = at + array.size();
    while (at != end) {
      const char c = *at;
      if (c == '-' || (c >= '0' && c <= '9')) {
        double number = 0;
        const auto [behind, error] = std::from_chars(at, end, number);
        if (error != std::errc()) refuse();
        add(number);
        at = behind;
        continue;
      }
      ++at;
      if (c == '[') {
        open_.push_back(false);
      } else if (c == ']') {
        if (!closeArray() && at != end) refuse();
      } else if (c == 'n' && std::string_view(at, static_cast<std::size_t>(end - at)).starts_with("ull")) {
        add(std::numeric_limits<double>::quiet_NaN());
        at += 3;
      } else if (c != ',' && c != ' ' && c != '\t' && c != '\r' && c != '\n') {
        refuse();
      }
    }
    if (!open_.empty()) refuse();
  }

  // An empty shape is one, too.
  const Shape& shape(qiroGeometryType type, bool hasM, const store::ShapeColumn& column) {
    if (type == qiroGeometryPoint && places_ > 1) refuse();
    hasM = hasM || (column.m && (size_ == 4 || (size_ == 3 && !column.z)));
    const bool hasZ = size_ > (hasM ? 3u : 2u);
    shape_.type = type;
    shape_.clear();
    shape_.parts.clear();
    shape_.setAware(hasZ, hasM, false);
    if (shape_.hasParts()) {
      for (const Shape::Part& part : parts_)
        shape_.parts.push_back({part.start, part.hole && shape_.isRing()});
    }
    const bool isEmptyPoint = type == qiroGeometryPoint && places_ == 1 && std::isnan(numbers_[0]);
    for (std::size_t i = 0; i < numbers_.size() && !isEmptyPoint; i += size_) {
      shape_.xy.push_back({numbers_[i], numbers_[i + 1]});
      if (hasZ) shape_.z.push_back(numbers_[i + 2]);
      if (hasM) shape_.m.push_back(numbers_[i + size_ - 1]);
    }
    if (hasZ != column.z || hasM != column.m) shape_.setAware(column.z, column.m, false);
    return shape_;
  }

 private:
  [[noreturn]] static void refuse() {
    throw Failure{E_INVALIDARG, L"The coordinates of a feature are damaged."};
  }
  void add(double number) {
    if (open_.empty()) refuse();
    numbers_.push_back(number), ++inPlace_;
  }
  // False for the last one: the coordinates are whole.
  bool closeArray() {
    if (open_.empty()) refuse();
    open_.pop_back();
    if (inPlace_ > 0) closePlace();
    return !open_.empty();
  }
  void closePlace() {
    if (size_ == 0) size_ = inPlace_;
    if (inPlace_ != size_ || size_ < 2 || size_ > 4)
      throw Failure{E_INVALIDARG, L"The coordinates of a feature are incomplete."};
    if (!open_.empty() && !open_.back()) {
      // Of the rings of one polygon all but the first are holes.
      const bool isFurther = open_.size() > 1 && open_[open_.size() - 2];
      parts_.push_back({places_, isFurther});
      open_.back() = true;
      if (open_.size() > 1) open_[open_.size() - 2] = true;
    }
    ++places_;
    inPlace_ = 0;
  }

  std::vector<double> numbers_;
  std::vector<Shape::Part> parts_;
  std::vector<bool> open_;  // the arrays that are open, and whether they have had a place or a part
  std::uint32_t places_ = 0;
  std::size_t size_ = 0, inPlace_ = 0;  // numbers in a place
  Shape shape_;
};

// A text without its coordinates: in the place of each array stands its number, "[17]".
class WithoutCoordinates {
 public:
  explicit WithoutCoordinates(std::string_view text) {
    std::size_t from = 0;
    for (std::size_t name = 0; (name = text.find(kName, name)) != std::string_view::npos;) {
      name += kName.size();
      const std::size_t colon = text.find_first_not_of(kBlanks, name);
      if (colon == std::string_view::npos || text[colon] != ':') continue;  // a value of this text
      const std::size_t begin = text.find_first_not_of(kBlanks, colon + 1);
      if (begin == std::string_view::npos || text[begin] != '[') continue;
      // No text and no object is among coordinates: the array ends before them.
      const std::size_t brace = std::min(text.find('}', begin), text.size());
      const std::string_view around = text.substr(begin, brace - begin);
      const std::size_t next = std::min(around.find('"'), around.size());
      const std::size_t last = around.substr(0, next).rfind(']');
      if (last == std::string_view::npos || (next < around.size() && !isName(text, begin + next))) continue;
      arrays_.push_back(around.substr(0, last + 1));
      rest_ += text.substr(from, begin - from);
      rest_ += '[' + std::to_string(arrays_.size() - 1) + ']';
      name = from = begin + last + 1;
    }
    rest_ += text.substr(from);
  }
  const std::string& rest() const { return rest_; }
  std::string_view array(std::int64_t number) const {
    if (number < 0 || static_cast<std::uint64_t>(number) >= arrays_.size())
      throw Failure{E_INVALIDARG, L"The coordinates of a feature are damaged."};
    return arrays_[static_cast<std::size_t>(number)];
  }
  // The value of a property with the arrays in it that have such names, too.
  std::string whole(std::string_view name, const std::string& value) const {
    const std::string begin = std::string(kName) + ":[";
    const std::size_t before = name == "coordinates" ? begin.size() - 1 : 0;
    std::string text = begin.substr(0, before) + value;
    for (std::size_t at = 0; (at = text.find(begin, at)) != std::string::npos;) {
      at += begin.size();
      const std::size_t end = text.find_first_not_of("0123456789", at);
      if (end == at || end == std::string::npos || text[end] != ']') continue;
      const std::string_view numbers = array(std::stoll(text.substr(at, end - at)));
      text.replace(at - 1, end + 2 - at, numbers);
      at += numbers.size() - 1;
    }
    return text.substr(before);
  }

 private:
  // Whether the text that begins here is the name of a member.
  static bool isName(std::string_view text, std::size_t at) {
    for (++at; at < text.size() && text[at] != '"'; ++at) {
      if (text[at] == '\\') ++at;
    }
    const std::size_t next = at < text.size() ? text.find_first_not_of(kBlanks, at + 1) : at;
    return next < text.size() && text[next] == ':';
  }

  static constexpr std::string_view kName = "\"coordinates\"";
  static constexpr std::string_view kBlanks = " \t\r\n";
  std::string rest_;
  std::vector<std::string_view> arrays_;
};

// What the shapes of features have beside x and y. Of each one's coordinates the first place tells it.
class PlaceValuesOfAll final : public JsonEvents {
 public:
  explicit PlaceValuesOfAll(const WithoutCoordinates& features) : features_(features) {}
  PlaceValues values() const { return values_; }

  bool onNull() override { return true; }
  bool onBoolean(bool value) override {
    if (isInGeometry_ && name_ == "hasM") hasM_ = value;
    return true;
  }
  bool onInteger(std::int64_t value) override {
    if (isInGeometry_ && name_ == "coordinates") numbers_ = numbersInPlace(features_.array(value));
    return true;
  }
  bool onReal(double) override { return true; }
  bool onText(std::string&) override { return true; }
  bool onName(std::string& name) override {
    if (level_ == kFeature) isInGeometry_ = name == "geometry";
    if (level_ == kFeature + 1) name_.swap(name);
    return true;
  }
  bool beginObject() override { return ++level_, true; }
  bool beginArray() override { return ++level_, true; }
  bool endObject() override {
    if (--level_ == kFeature && isInGeometry_) {
      values_.z = values_.z || numbers_ > (hasM_ ? 3 : 2);
      values_.m = values_.m || hasM_ || numbers_ == 4;
      numbers_ = 0, hasM_ = false;
    }
    return !values_.z || !values_.m;
  }
  bool endArray() override { return --level_, true; }

 private:
  static constexpr int kFeature = 2;  // an object in an array

  static int numbersInPlace(std::string_view coordinates) {
    const std::size_t begin = coordinates.find_first_not_of("[ \t\r\n");
    if (begin == std::string_view::npos || coordinates[begin] == ']') return 0;
    const std::string_view place = coordinates.substr(begin, coordinates.find(']', begin) - begin);
    return 1 + static_cast<int>(std::ranges::count(place, ','));
  }

  const WithoutCoordinates& features_;
  PlaceValues values_;
  int level_ = 0, numbers_ = 0;
  bool isInGeometry_ = false, hasM_ = false;
  std::string name_;
};

}  // namespace

PlaceValues placeValuesIn(IJSONArray& features) {
  const std::string text = jsonText(features);
  const WithoutCoordinates shapes(text);
  PlaceValuesOfAll all(shapes);
  readJson(shapes.rest(), all);
  return all.values();
}

class FeatureTable::Reader final : public JsonEvents {
 public:
  // `names` are those of the properties, by the places of the table's fields; empty for fields without one.
  Reader(ITable& table, std::vector<std::string> names) : names_(std::move(names)) {
    check(table.CreateRowBuffer(buffer_.out()));
    row_ = query<RowObject>(buffer_);
    if (!row_) throw Failure{E_NOINTERFACE, L"The table takes no rows of others."};
    cells_.resize(names_.size()), bytes_.resize(names_.size());
  }

  void read(std::string_view text, ICursor& inserts, const std::function<bool(std::int64_t)>& wanted) {
    inserts_ = &inserts, wanted_ = &wanted;
    in_ = In::nothing, skipped_ = 0, isInValue_ = false;
    const WithoutCoordinates features(text);
    coordinates_ = &features;
    readJson(features.rest(), *this);
  }

  bool onNull() override {
    if (isInValue_) return value_.onNull();
    refuseInList();
    return true;
  }
  bool onBoolean(bool value) override {
    if (isInValue_) return value_.onBoolean(value);
    if (skipped_ > 0) return true;
    refuseInList();
    if (in_ == In::geometry && name_ == "hasM") hasM_ = value;
    if (in_ == In::properties) put(std::int64_t{value});
    return true;
  }
  bool onInteger(std::int64_t value) override {
    if (isInValue_) return value_.onInteger(value);
    if (skipped_ > 0) return true;
    refuseInList();
    if (in_ == In::coordinates) places_.read(coordinates_->array(value));
    if (in_ == In::feature && name_ == "id") id_ = value;
    if (in_ == In::properties) put(value);
    return true;
  }
  bool onReal(double value) override {
    if (isInValue_) return value_.onReal(value);
    if (skipped_ > 0) return true;
    refuseInList();
    if (in_ == In::properties) put(value);
    return true;
  }
  bool onText(std::string& value) override {
    if (isInValue_) return value_.onText(value);
    if (skipped_ > 0) return true;
    refuseInList();
    if (in_ == In::coordinates) throw Failure{E_INVALIDARG, L"The coordinates of a feature are damaged."};
    if (in_ == In::geometry && name_ == "type") type_ = typeOf(value);
    if (in_ == In::properties) put(value);
    return true;
  }
  bool onName(std::string& name) override {
    if (isInValue_) return value_.onName(name);
    if (skipped_ > 0) return true;
    name_.swap(name);
    if (in_ == In::feature && name_ == "properties") hasProperties_ = true;
    return true;
  }

  bool beginObject() override {
    if (isValue()) return value_.beginObject();
    if (skipped_ > 0 || in_ == In::nothing) return ++skipped_, true;
    if (in_ == In::list) {
      beginRow();
    } else if (in_ == In::feature && name_ == "geometry") {
      in_ = In::geometry;
      hasGeometry_ = true;
    } else if (in_ == In::feature && name_ == "properties") {
      in_ = In::properties;
    } else {
      ++skipped_;
    }
    return true;
  }
  bool endObject() override {
    if (isInValue_) return value_.endObject(), endValue();
    if (skipped_ > 0) return --skipped_, true;
    if (in_ == In::feature) endRow();
    in_ = in_ == In::feature ? In::list : In::feature;
    return true;
  }
  bool beginArray() override {
    if (isValue()) return value_.beginArray();
    if (skipped_ > 0) return ++skipped_, true;
    if (in_ == In::nothing) {
      in_ = In::list;
    } else if (in_ == In::geometry && name_ == "coordinates") {
      in_ = In::coordinates;
    } else {
      ++skipped_;
    }
    return true;
  }
  bool endArray() override {
    if (isInValue_) return value_.endArray(), endValue();
    if (skipped_ > 0) return --skipped_, true;
    if (in_ == In::coordinates) in_ = In::geometry;
    return true;
  }

 private:
  enum class In : std::uint8_t { nothing, list, feature, geometry, coordinates, properties };

  // Who passed it over would lose a row.
  void refuseInList() const {
    if (in_ == In::list && skipped_ == 0)
      throw Failure{E_INVALIDARG, L"Among the features is something that is none."};
  }

  // Lists and objects among the properties are kept as the text that they came as.
  bool isValue() {
    if (!isInValue_ && skipped_ == 0 && in_ == In::properties) isInValue_ = true, value_.clear();
    return isInValue_;
  }
  bool endValue() {
    if (!value_.isWhole()) return true;
    isInValue_ = false;
    std::string text = coordinates_->whole(name_, value_.text);
    put(text);
    return true;
  }

  static qiroGeometryType typeOf(std::string_view name) {
    const auto* const found = std::ranges::find(kKinds, name, &Kind::name);
    if (found == std::end(kKinds))
      throw Failure{E_INVALIDARG, L"A feature has a geometry of the unknown kind '" + fromUtf8(name) + L"'."};
    return found->type;
  }

  void beginRow() {
    in_ = In::feature;
    std::ranges::fill(cells_, Cell());
    places_.begin();
    id_.reset();
    hasM_ = hasGeometry_ = hasProperties_ = false;
    type_ = qiroGeometryNull;
    next_ = 0;
  }

  // Features in another form would become rows without values.
  void refuseOtherForms() const {
    if (!hasProperties_ && !hasGeometry_)
      throw Failure{E_INVALIDARG, L"A feature has neither properties nor a geometry. It is no GeoJSON."};
    if (hasGeometry_ && type_ == qiroGeometryNull)
      throw Failure{E_INVALIDARG, L"A feature has a geometry of no kind. It is no GeoJSON."};
  }

  void endRow() {
    refuseOtherForms();
    const store::TableInfo& info = *row_->layout().info;
    if (info.oid >= 0) {
      Cell& id = cells_[static_cast<std::size_t>(info.oid)];
      if (id.isNull() && id_) id = Cell::of(*id_);
      if (!isWanted(id)) return;
    }
    if (info.shape >= 0) cells_[static_cast<std::size_t>(info.shape)] = shapeCell(info);
    for (std::size_t i = 0; i < cells_.size(); ++i) row_->borrowCell(static_cast<std::int32_t>(i), cells_[i]);
    check(inserts_->InsertRow(buffer_.get(), nullptr));
  }

  bool isWanted(const Cell& id) {
    const bool hasId = id.kind == Cell::Kind::integer;
    if (!hasId && *wanted_) throw Failure{E_INVALIDARG, L"A feature has no id."};
    if (*wanted_) return (*wanted_)(id.integer);
    if (hasId && !ids_.insert(id.integer).second)
      throw Failure{E_INVALIDARG, L"Two features have the id " + std::to_wstring(id.integer) + L"."};
    return true;
  }

  Cell shapeCell(const store::TableInfo& info) {
    const store::ShapeColumn& column = row_->layout().shape;
    if (type_ == qiroGeometryNull) return {};
    const Shape& shape = places_.shape(type_, hasM_, column);
    if (column.type != qiroGeometryAny && shape.type != column.type)
      throw Failure{E_INVALIDARG, L"A feature has a geometry of another kind than its layer."};
    std::string& blob = bytes_[static_cast<std::size_t>(info.shape)];
    blob.clear();
    store::appendShapeHeader(blob, info.shapeReference, shape.extent(), shape.type != qiroGeometryPoint);
    appendWkb(shape, blob);
    return Cell::bytes(blob);
  }

  // Properties mostly come in the order of the fields.
  std::size_t fieldNamed(std::string_view name) {
    if (next_ < names_.size() && names_[next_] == name) return next_++;
    auto found = static_cast<std::size_t>(std::ranges::find(names_, name) - names_.begin());
    if (found == names_.size()) found = fieldOfOtherLetters(name);
    next_ = found + 1;
    return found;
  }
  // Services may write "NAME" in their rows where the layer says "name".
  std::size_t fieldOfOtherLetters(std::string_view name) {
    const auto known = otherLetters_.find(name);
    if (known != otherLetters_.end()) return known->second;
    const String wanted(fromUtf8(name));
    const auto found = std::ranges::find_if(
        names_, [&](const std::string& each) { return wanted.CompareNoCase(fromUtf8(each).c_str()) == 0; });
    const auto place = static_cast<std::size_t>(found - names_.begin());
    if (otherLetters_.size() < kMostNames) otherLetters_.emplace(name, place);
    return place;
  }

  template <class Value>
  void put(Value&& value) {
    const std::size_t at = fieldNamed(name_);
    if (at == names_.size() || static_cast<std::int32_t>(at) == row_->layout().info->shape) return;
    const FieldInfo& field = row_->layout().info->fields[at];
    try {
      cells_[at] = cellOf(field, value, bytes_[at]);
    } catch (const Failure& failure) {
      throw Failure{failure.code, L"The field '" + fromUtf8(name_) + L"' of a feature: " + failure.words};
    }
  }

  static Cell cellOf(const FieldInfo& field, std::int64_t value, std::string& bytes) {
    switch (field.type) {
      case qiroFieldTypeSmallInteger:
        return whole<std::int16_t>(value);
      case qiroFieldTypeInteger:
        return whole<std::int32_t>(value);
      case qiroFieldTypeOID:  // services count further than ours do
        return Cell::of(value);
      case qiroFieldTypeSingle:
      case qiroFieldTypeDouble:
        return Cell::of(static_cast<double>(value));
      case qiroFieldTypeDate:
        if (value > kMostMilliseconds || value < -kMostMilliseconds / 4)
          throw Failure{E_INVALIDARG, L"the date lies outside of the calendar."};
        return Cell::text(bytes = store::formatMoment(value + kMillisecondsTo1970));
      default:
        bytes = std::to_string(value);
        return cellOf(field, bytes, bytes);
    }
  }
  static Cell cellOf(const FieldInfo& field, double value, std::string& bytes) {
    if (field.type == qiroFieldTypeDouble) return Cell::of(value);
    if (field.type == qiroFieldTypeSingle) return Cell::of(static_cast<double>(static_cast<float>(value)));
    if (std::fabs(value) < 9e15 && value == std::floor(value))
      return cellOf(field, static_cast<std::int64_t>(value), bytes);
    bytes = toUtf8(Variant(value).text().view());
    const bool isWhole = field.type == qiroFieldTypeSmallInteger || field.type == qiroFieldTypeInteger ||
                         field.type == qiroFieldTypeOID;
    if (isWhole) throw Failure{E_INVALIDARG, L"'" + fromUtf8(bytes) + L"' is no whole number."};
    return cellOf(field, bytes, bytes);
  }
  static Cell cellOf(const FieldInfo& field, std::string& text, std::string& bytes) {
    switch (field.type) {
      case qiroFieldTypeString:
      case qiroFieldTypeXML:
        if (&text != &bytes) bytes.swap(text);
        return Cell::text(bytes);
      case qiroFieldTypeBlob: {
        std::vector<std::uint8_t> decoded;
        if (!fromBase64(text, decoded)) throw Failure{E_INVALIDARG, L"it holds no bytes."};
        bytes.assign(decoded.begin(), decoded.end());
        return Cell::bytes(bytes);
      }
      case qiroFieldTypeRaster:
        return {};
      default: {  // identifiers, and texts that mean numbers or dates
        const Variant value(std::wstring_view(fromUtf8(text)));
        return store::encodeCell(value, field, {}, 0, bytes);
      }
    }
  }
  template <class Number>
  static Cell whole(std::int64_t value) {
    if (value < std::numeric_limits<Number>::min() || value > std::numeric_limits<Number>::max())
      throw Failure{DISP_E_OVERFLOW, L"the number is too large."};
    return Cell::of(value);
  }

  ComPtr<IRowBuffer> buffer_;
  ComPtr<RowObject> row_;
  static constexpr std::size_t kMostNames = 10000;

  const std::vector<std::string> names_;
  std::map<std::string, std::size_t, std::less<>> otherLetters_;  // names that are none of these
  ICursor* inserts_ = nullptr;
  const std::function<bool(std::int64_t)>* wanted_ = nullptr;
  std::unordered_set<std::int64_t> ids_;  // so far, when nobody else keeps count of them

  const WithoutCoordinates* coordinates_ = nullptr;

  In in_ = In::nothing;
  int skipped_ = 0;  // containers that nobody wants to know about
  bool isInValue_ = false;
  JsonEventText value_;
  std::string name_;
  std::size_t next_ = 0;

  // The row at hand
  std::vector<Cell> cells_;
  std::vector<std::string> bytes_;
  std::optional<std::int64_t> id_;
  qiroGeometryType type_ = qiroGeometryNull;
  bool hasM_ = false, hasGeometry_ = false, hasProperties_ = false;
  Places places_;
};

FeatureTable::FeatureTable(IWorkspace& workspace, const wchar_t* name, IFields& fields) {
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  ComPtr<IFields> valid;
  check(checker->putref_ValidateWorkspace(&workspace));
  check(checker->Validate(&fields, nullptr, valid.out()));
  if (!valid) valid = &fields;
  const std::vector<FieldInfo> before = infosOf(&fields), after = infosOf(valid.get());
  const auto shape = std::ranges::find(after, qiroFieldTypeGeometry, &FieldInfo::type);

  const auto target = query<IFeatureWorkspace>(&workspace);
  if (!target) throw Failure{E_NOINTERFACE, L"The workspace cannot hold tables."};
  if (shape == after.end()) {
    check(target->CreateTable(name, valid.get(), nullptr, nullptr, L"", table_.out()));
  } else {
    ComPtr<IFeatureClass> features;
    check(target->CreateFeatureClass(name, valid.get(), nullptr, nullptr, qiroFTSimple, shape->name.c_str(),
                                     L"", features.out()));
    table_ = query<ITable>(features);
  }

  ComPtr<IFields> own;
  std::int32_t count = 0;
  BString id;
  check(table_->get_Fields(own.out()));
  check(own->get_FieldCount(&count));
  check(table_->get_OIDFieldName(id.out()));
  std::vector<std::string> names(static_cast<std::size_t>(count));
  for (std::size_t i = 0; i < before.size(); ++i) {
    std::int32_t place = -1;
    const bool isId = after[i].type == qiroFieldTypeOID;
    const std::wstring& here = isId ? std::wstring(id.view()) : after[i].name;
    check(table_->FindField(here.c_str(), &place));
    if (place >= 0) names[static_cast<std::size_t>(place)] = toUtf8(before[i].name);
    if (here == before[i].name) continue;
    if (!changed_) changed_ = create<IPropertySet>(CLSID_PropertySet);
    check(changed_->SetProperty(before[i].name.c_str(), Variant(here.c_str())));
  }
  reader_ = std::make_unique<Reader>(*table_, std::move(names));
}

FeatureTable::~FeatureTable() = default;

void FeatureTable::append(IJSONArray& features, const std::function<bool(std::int64_t)>& wanted) {
  std::string written;
  const std::string_view text = json::arrayText(features, written);
  const KeepIds keep(*table_);
  inTransaction(workspaceOf(*table_).get(), [&] {
    ComPtr<ICursor> inserts;
    check(table_->Insert(VARIANT_TRUE, inserts.out()));
    reader_->read(text, *inserts, wanted);
    check(inserts->Flush());
  });
}

}  // namespace qiro
