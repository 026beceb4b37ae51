// Features on their way from a text into a table, in one pass: nothing is made of them but the cells of one row.
#include <algorithm>
#include <limits>
#include <map>
#include <unordered_set>
#include <utility>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/keptids.h"
#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/geodatabase/store/shapeblob.h"
#include "platform/geodatabase/table/rowobject.h"
#include "platform/geodatabase/transaction.h"
#include "platform/geometry/operations.h"
#include "platform/geometry/wkb.h"
#include "platform/json/events.h"
#include "platform/json/eventtext.h"
#include "platform/json/jsonobjects.h"
#include "platform/os/utf8.h"
#include "platform/server/featurecells.h"
#include "platform/server/featureplaces.h"
#include "platform/server/jsonfeatures.h"

namespace qiro {
namespace {

using store::Cell;
using store::FieldInfo;

// The single and the multiple form of a line or a polygon share one type, so the type alone does
// not tell them apart; how deeply the coordinates are nested must do that.
struct Kind {
  std::string_view name;
  qiroGeometryType type;
};
constexpr Kind kKinds[] = {
    {"Point", qiroGeometryPoint},         {"MultiPoint", qiroGeometryMultipoint},
    {"LineString", qiroGeometryPolyline}, {"MultiLineString", qiroGeometryPolyline},
    {"Polygon", qiroGeometryPolygon},     {"MultiPolygon", qiroGeometryPolygon},
};

// Names must match to the letter: "point" is refused like "GeometryCollection", and the Failure
// ends the whole list.
qiroGeometryType typeOf(std::string_view name) {
  const auto* const found = std::ranges::find(kKinds, name, &Kind::name);
  if (found == std::end(kKinds))
    throw Failure{E_INVALIDARG, L"A feature has a geometry of the unknown kind '" + fromUtf8(name) + L"'."};
  return found->type;
}

}  // namespace

// Turns the events of the parser into rows. `in_` tells which part of a feature the parser stands
// in, `skipped_` counts open containers that are passed over, and while `isInValue_` is set the
// events go to `value_` instead. beginRow empties the row at hand, take and put fill it, endRow
// inserts it. One Reader serves all calls of append, so the row buffer, the names and, without a
// chooser, the ids live on between lists.
class FeatureTable::Reader final : public JsonEvents {
 public:
  // `names` are those of the properties, by the places of the table's fields; empty for fields without one.
  Reader(ITable& table, std::vector<std::string> names) : names_(std::move(names)) {
    check(table.CreateRowBuffer(buffer_.out()));
    // Both pointers lead to the same row: cells are set through `row_`, and InsertRow gets
    // `buffer_`.
    row_ = query<RowObject>(buffer_);
    if (!row_) throw Failure{E_NOINTERFACE, L"The table takes no rows of others."};
    cells_.resize(names_.size()), bytes_.resize(names_.size());
  }

  void read(std::string_view text, ICursor& inserts, const std::function<bool(std::int64_t)>& wanted,
            ISpatialReference* reference) {
    inserts_ = &inserts, wanted_ = &wanted;
    // Without a chooser the ids of earlier lists stay, so an id that comes again in a later list
    // is refused as well.
    if (wanted) ids_.clear();  // who chooses may get a row again that he has not taken
    // A read that ended in a Failure has left these wherever it stopped.
    in_ = In::nothing, skipped_ = 0, isInValue_ = false;
    ISpatialReference* const own = row_->layout().shape.reference.get();
    // Stays null if either system is unknown or both are the same; shapeCell then stores the
    // coordinates as they come.
    reference_ = reference && own && !store::sameReference(reference, own) ? reference : nullptr;
    readJson(text, *this);
  }

  bool onNull() override { return isInValue_ ? value_.onNull() : take(nullptr); }
  bool onBoolean(bool value) override { return isInValue_ ? value_.onBoolean(value) : take(value); }
  bool onInteger(std::int64_t value) override { return isInValue_ ? value_.onInteger(value) : take(value); }
  bool onReal(double value) override { return isInValue_ ? value_.onReal(value) : take(value); }
  bool onText(std::string& value) override { return isInValue_ ? value_.onText(value) : take(value); }
  bool onName(std::string& name) override {
    if (isInValue_) return value_.onName(name);
    if (skipped_ > 0) return true;
    // The swap saves a copy; the parser's string is left with the name before.
    name_.swap(name);
    // The name alone counts here, so "properties": null is enough for a feature. A geometry counts
    // only once its object begins.
    if (in_ == In::feature && name_ == "properties") hasProperties_ = true;
    return true;
  }

  bool beginObject() override {
    // This must come first: an object directly among the properties starts a value here, before
    // the branches below could take it for something else.
    if (isValue()) return value_.beginObject();
    if (skipped_ > 0 || in_ == In::nothing) return ++skipped_, true;
    if (in_ == In::coordinates) refuseCoordinates();
    if (in_ == In::list) {
      beginRow();
    } else if (in_ == In::feature && name_ == "geometry") {
      in_ = In::geometry;
      hasGeometry_ = true;
    } else if (in_ == In::feature && name_ == "properties") {
      in_ = In::properties;
    } else {
      // Unknown objects, such as one in a geometry, are counted and not looked into. With {"a":
      // {"b": {}}} the count goes to 1 and 2 and back to 0, and only then do names and values
      // matter again.
      ++skipped_;
    }
    return true;
  }
  bool endObject() override {
    // The value must see its end first, as endValue asks whether it is whole now.
    if (isInValue_) return value_.endObject(), endValue();
    if (skipped_ > 0) return --skipped_, true;
    if (in_ == In::feature) endRow();
    // A feature ends into the list; a geometry or the properties end into their feature.
    in_ = in_ == In::feature ? In::list : In::feature;
    return true;
  }
  bool beginArray() override {
    if (isValue()) return value_.beginArray();
    if (skipped_ > 0) return ++skipped_, true;
    if (in_ == In::list) refuseOthers();
    if (in_ == In::nothing) {
      // The outermost array is the list itself, so the text must begin with it: an outermost
      // object would be skipped with all that is in it.
      in_ = In::list;
    } else if (in_ == In::coordinates || (in_ == In::geometry && name_ == "coordinates")) {
      if (in_ == In::geometry) places_.begin();  // of two such members the last one counts, as everywhere
      in_ = In::coordinates;
      places_.open();
    } else {
      ++skipped_;
    }
    return true;
  }
  bool endArray() override {
    if (isInValue_) return value_.endArray(), endValue();
    if (skipped_ > 0) return --skipped_, true;
    // close() is false for the outermost array. Going back to the geometry lets a "type" or "hasM"
    // behind the coordinates still be read.
    if (in_ == In::coordinates && !places_.close()) in_ = In::geometry;
    return true;
  }

 private:
  enum class In : std::uint8_t { nothing, list, feature, geometry, coordinates, properties };

  // Who passed them over would lose rows.
  [[noreturn]] static void refuseOthers() {
    throw Failure{E_INVALIDARG, L"Among the features is something that is none."};
  }
  [[noreturn]] static void refuseCoordinates() {
    throw Failure{E_INVALIDARG, L"The coordinates of a feature are damaged."};
  }

  // A value that is no object and no array, wherever it stands.
  template <class Value>
  bool take(Value&& value) {
    using Plain = std::remove_cvref_t<Value>;
    constexpr bool isNull = std::is_same_v<Plain, std::nullptr_t>,
                   isText = std::is_same_v<Plain, std::string>;
    if (skipped_ > 0) return true;
    if (in_ == In::list) refuseOthers();
    if (in_ == In::coordinates) {
      // A null among the coordinates is a missing number, which places take as NaN. Texts and
      // booleans fall through to the refusal below.
      if constexpr (isNull) return places_.add(std::numeric_limits<double>::quiet_NaN()), true;
      if constexpr (std::is_arithmetic_v<Plain> && !std::is_same_v<Plain, bool>)
        return places_.add(static_cast<double>(value)), true;
      refuseCoordinates();
    }
    if constexpr (std::is_same_v<Plain, std::int64_t>) {
      // Only a whole number is taken as the feature's id; a text or a real one leaves `id_` empty.
      // An "id" among the properties goes through put like the others.
      if (in_ == In::feature && name_ == "id") id_ = value;
    }
    if constexpr (std::is_same_v<Plain, bool>) {
      if (in_ == In::geometry && name_ == "hasM") hasM_ = value;
      // Goes in as a whole number, true as 1 and false as 0.
      if (in_ == In::properties) put(std::int64_t{value});
    } else if constexpr (!isNull) {
      if constexpr (isText) {
        if (in_ == In::geometry && name_ == "type") type_ = typeOf(value);
      }
      if (in_ == In::properties) put(value);
    }
    return true;
  }

  // Lists and objects among the properties are kept as text.
  bool isValue() {
    // Starts a value at the first bracket among the properties; for brackets further in, the flag
    // is already set and the text goes on growing.
    if (!isInValue_ && skipped_ == 0 && in_ == In::properties) isInValue_ = true, value_.clear();
    return isInValue_;
  }
  bool endValue() {
    // Inner ends come here too. For [[1], [2]] the first two leave the text unfinished, and the
    // third puts it into the field.
    if (!value_.isWhole()) return true;
    isInValue_ = false;
    put(value_.text);
    return true;
  }

  // Everything that belongs to one feature is reset here. Without it, a property or a geometry
  // missing from this feature would keep the value of the one before.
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
    // Either one is enough: a feature with properties and a null geometry passes, one with neither
    // is refused.
    if (!hasProperties_ && !hasGeometry_)
      throw Failure{E_INVALIDARG, L"A feature has neither properties nor a geometry. It is no GeoJSON."};
    if (hasGeometry_ && type_ == qiroGeometryNull)
      throw Failure{E_INVALIDARG, L"A feature has a geometry of no kind. It is no GeoJSON."};
  }

  // The id is settled and the chooser asked before the shape is made, so rows that are left out
  // cost no checking or projecting, and their shapes raise no Failure there. In a table without an
  // id column neither the chooser nor the check for duplicates comes into play.
  void endRow() {
    refuseOtherForms();
    const store::TableInfo& info = *row_->layout().info;
    if (info.oid >= 0) {
      Cell& id = cells_[static_cast<std::size_t>(info.oid)];
      // The property wins over the member of the feature: with "id": 7 outside and 9 in the id's
      // property, the row gets 9.
      if (id.isNull() && id_) id = Cell::of(*id_);
      if (!isWanted(id)) return;
    }
    if (info.shape >= 0) cells_[static_cast<std::size_t>(info.shape)] = shapeCell(info);
    // Null cells are handed over as well, since the same buffer serves all rows and would
    // otherwise keep what the last one had.
    for (std::size_t i = 0; i < cells_.size(); ++i) row_->borrowCell(static_cast<std::int32_t>(i), cells_[i]);
    check(inserts_->InsertRow(buffer_.get(), nullptr));
  }

  // An id is noted before the chooser is asked, so two features with the same id are refused even
  // if neither is wanted. Without a chooser a row may come without an id.
  bool isWanted(const Cell& id) {
    const bool hasId = id.kind == Cell::Kind::integer;
    if (!hasId && *wanted_) throw Failure{E_INVALIDARG, L"A feature has no id."};
    if (hasId && !ids_.insert(id.integer).second)
      throw Failure{E_INVALIDARG, L"Two features have the id " + std::to_wstring(id.integer) + L"."};
    return !*wanted_ || (*wanted_)(id.integer);
  }

  Cell shapeCell(const store::TableInfo& info) {
    const store::ShapeColumn& column = row_->layout().shape;
    if (type_ == qiroGeometryNull) return {};
    const Shape& given = places_.shape(type_, hasM_, column);
    // A polygon that crosses itself would have no area. One that lies in another is none.
    std::wstring reason;
    // Only this one reason leads to mending; polygons that are invalid for another reason go on as
    // they are.
    const bool isMended = given.type == qiroGeometryPolygon && !isValidShape(given, &reason) &&
                          reason.find(L"Self-intersection") != std::wstring::npos;
    // `mended_` is a member so that the reference still has something to refer to after this line.
    const Shape& shape = isMended ? mended_ = simplified(given) : given;
    // Checked on the shape that will be stored, after any mending.
    if (column.type != qiroGeometryAny && shape.type != column.type)
      throw Failure{E_INVALIDARG, L"A feature has a geometry of another kind than its layer."};
    // The string of the shape's field is used again for each row. It is cleared first because
    // header and WKB are both appended.
    std::string& blob = bytes_[static_cast<std::size_t>(info.shape)];
    blob.clear();
    store::appendShapeHeader(blob, info.shapeReference, shape.extent(), shape.type != qiroGeometryPoint);
    appendWkb(shape, blob);
    if (reference_) {
      // The projection reads one text and writes another, so the bytes are moved out and `blob`
      // starts empty again.
      const std::string sent = std::exchange(blob, {});
      store::projectShape(sent, reference_, info.shapeReference, column, blob);
    }
    return Cell::bytes(blob);
  }

  // Properties mostly come in the order of the fields.
  std::size_t fieldNamed(std::string_view name) {
    // `next_` guesses that this name follows the last one. With fields id, name, seen and
    // properties id, seen: id is found at 0 and the guess becomes 1; seen is not there, the search
    // finds it at 2, and the guess becomes 3. A guess behind the end simply leads to the search.
    if (next_ < names_.size() && names_[next_] == name) return next_++;
    auto found = static_cast<std::size_t>(std::ranges::find(names_, name) - names_.begin());
    if (found == names_.size()) found = fieldOfOtherLetters(name);
    next_ = found + 1;
    return found;
  }
  // Services may write "NAME" in their rows where the layer says "name".
  std::size_t fieldOfOtherLetters(std::string_view name) {
    // Names that match no field are remembered too, with the place names_.size(), so that an
    // unknown property costs the slow comparison once and not in each row. Places hold for all
    // lists, as `names_` is constant.
    const auto known = otherLetters_.find(name);
    if (known != otherLetters_.end()) return known->second;
    const String wanted(fromUtf8(name));
    const auto found = std::ranges::find_if(
        names_, [&](const std::string& each) { return wanted.CompareNoCase(fromUtf8(each).c_str()) == 0; });
    const auto place = static_cast<std::size_t>(found - names_.begin());
    // The limit keeps a text with ever new names from filling the memory; names beyond it are
    // compared anew each time.
    if (otherLetters_.size() < kMostNames) otherLetters_.emplace(name, place);
    return place;
  }

  template <class Value>
  void put(Value&& value) {
    const std::size_t at = fieldNamed(name_);
    // A property without a field is dropped without a word.
    if (at == names_.size()) return;
    const FieldInfo& field = row_->layout().info->fields[at];
    try {
      cells_[at] = cellOfJson(field, value, bytes_[at]);
    } catch (const Failure& failure) {
      // The code stays the same; the words gain the name as the JSON has it.
      throw Failure{failure.code, L"The field '" + fromUtf8(name_) + L"' of a feature: " + failure.words};
    }
  }

  ComPtr<IRowBuffer> buffer_;
  ComPtr<RowObject> row_;
  static constexpr std::size_t kMostNames = 10000;

  const std::vector<std::string> names_;
  std::map<std::string, std::size_t, std::less<>> otherLetters_;  // names that are none of these
  ICursor* inserts_ = nullptr;
  const std::function<bool(std::int64_t)>* wanted_ = nullptr;
  std::unordered_set<std::int64_t> ids_;    // in this list, or in all so far
  ISpatialReference* reference_ = nullptr;  // of the shapes, where the table has another one

  In in_ = In::nothing;
  int skipped_ = 0;  // containers that nobody wants to know about
  bool isInValue_ = false;
  JsonEventText value_;
  std::string name_;
  std::size_t next_ = 0;

  // The row at hand
  std::vector<Cell> cells_;
  // One string for each field, for cells whose content needs room of its own, such as shapes.
  std::vector<std::string> bytes_;
  std::optional<std::int64_t> id_;
  qiroGeometryType type_ = qiroGeometryNull;
  bool hasM_ = false, hasGeometry_ = false, hasProperties_ = false;
  Shape mended_;
  FeaturePlaces places_;
};

// Makes the table from fields that suit the workspace, then works out which column each JSON name
// belongs to. `before` and `after` are matched by place, so they must keep the same order and
// number.
FeatureTable::FeatureTable(IWorkspace& workspace, const wchar_t* name, IFields& fields) {
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  ComPtr<IFields> valid;
  check(checker->putref_ValidateWorkspace(&workspace));
  check(checker->Validate(&fields, nullptr, valid.out()));
  // Who says that a column allows no null may send one all the same: JSON has no other form for NaN.
  std::int32_t count = 0;
  check(valid->get_FieldCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    check(valid->get_Field(i, field.out()));
    check(query<IFieldEdit>(field)->put_IsNullable(VARIANT_TRUE));
  }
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
  BString id;
  check(table_->get_Fields(own.out()));
  check(own->get_FieldCount(&count));
  check(table_->get_OIDFieldName(id.out()));
  // Sized by the columns the table really has. Those that match none of the given fields keep an
  // empty name.
  std::vector<std::string> names(static_cast<std::size_t>(count));
  for (std::size_t i = 0; i < before.size(); ++i) {
    std::int32_t place = -1;
    const bool isId = after[i].type == qiroFieldTypeOID;
    // The table has the last word on the name of its id column, so it is asked instead of the
    // checked fields.
    const std::wstring& here = isId ? std::wstring(id.view()) : after[i].name;
    check(table_->FindField(here.c_str(), &place));
    const bool isShape = after[i].type == qiroFieldTypeGeometry;  // a property may be called like it
    if (place >= 0 && !isShape) names[static_cast<std::size_t>(place)] = toUtf8(before[i].name);
    // `changed_` is made with the first name that differs; if all stay the same it remains null,
    // which changedFields() passes on.
    if (here == before[i].name) continue;
    if (!changed_) changed_ = create<IPropertySet>(CLSID_PropertySet);
    check(changed_->SetProperty(before[i].name.c_str(), Variant(here.c_str())));
  }
  reader_ = std::make_unique<Reader>(*table_, std::move(names));
}

// Stands here because unique_ptr can destroy a Reader only where the class is complete.
FeatureTable::~FeatureTable() = default;

void FeatureTable::append(IJSONArray& features, const std::function<bool(std::int64_t)>& wanted,
                          ISpatialReference* reference) {
  // `text` may look into this string, so it must live until the reading is over.
  std::string written;
  const std::string_view text = json::arrayText(features, written);
  const KeptIds ids(*table_);
  inTransaction(workspaceOf(table_.get()).get(), [&] {
    ComPtr<ICursor> inserts;
    check(table_->Insert(VARIANT_TRUE, inserts.out()));
    reader_->read(text, *inserts, wanted, reference);
    // Flushed inside the transaction, so that a row failing only now still takes the whole list
    // back.
    check(inserts->Flush());
  });
}

}  // namespace qiro
