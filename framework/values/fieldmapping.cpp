// Which fields an output gets, and from which fields of its inputs. Text form: a field map a record.
#include <algorithm>
#include <map>
#include <set>

#include "framework/values/fieldmap.h"
#include "framework/values/fieldtext.h"
#include "framework/values/membervalue.h"
#include "framework/values/pieces.h"
#include "framework/values/textvalue.h"
#include "framework/values/valueregistration.h"
#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/geodatabase/workspace.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

// Outputs make their own object ids, shapes and measures of shapes.
bool isMapped(IField* field) {
  // These values stand where a getter fails without writing: the field then counts as optional and
  // editable, and is mapped.
  qiroFieldType type = qiroFieldTypeUnknown;
  VARIANT_BOOL required = VARIANT_FALSE, editable = VARIANT_TRUE;
  field->get_Type(&type);
  field->get_Required(&required);
  field->get_Editable(&editable);
  if (type == qiroFieldTypeOID || type == qiroFieldTypeGeometry) return false;
  // Global ids pass even when required and read-only. Among the other types, only fields that are
  // both required and not editable are left out.
  return type == qiroFieldTypeGlobalID || !required || editable;
}

// Rests on the order of qiroFieldType, in which the numbers end with Double. widen() also relies
// on a greater value being the wider number.
bool isNumber(qiroFieldType type) { return type <= qiroFieldTypeDouble; }

// The length of a text that holds all values of the field; 0 for any.
std::int32_t lengthAsText(IField& field, qiroFieldType type) {
  // The room given to a number or date written as text. Joined with a text field of 10 the output
  // gets 32, with one of 50 it gets 50.
  constexpr std::int32_t kNumberOrDate = 32;
  std::int32_t length = 0;
  if (type != qiroFieldTypeString) return kNumberOrDate;
  field.get_Length(&length);
  return length;
}

// An output field that several fill holds the values of all: the widest numbers, the longest texts.
void widen(IGPFieldMap& map, IField& further) {
  // The map hands out a copy of its field, so the changes below count only once
  // putref_OutputField() puts it back. Every early return leaves the map as it was.
  ComPtr<IField> field;
  auto own = qiroFieldTypeUnknown, other = qiroFieldTypeUnknown;
  if (FAILED(map.get_OutputField(field.out())) || !field) return;
  field->get_Type(&own), further.get_Type(&other);
  const auto edit = query<IFieldEdit>(field);
  const auto holdsBoth = [&](qiroFieldType type) {
    // With the type unchanged, precision, scale and domain stay as the first field had them.
    if (type == own) return;
    edit->put_Type(type), edit->put_Precision(0), edit->put_Scale(0);
    edit->putref_Domain(nullptr);  // of values of another type
  };
  if (isNumber(own) && isNumber(other)) {
    // Singles know fewer whole numbers than integers.
    const auto [narrow, wide] = std::minmax(own, other);
    // A single holds every whole number only up to 16,777,216, so an integer joined with a single
    // becomes a double. In other pairs the wider type is enough.
    holdsBoth(narrow == qiroFieldTypeInteger && wide == qiroFieldTypeSingle ? qiroFieldTypeDouble : wide);
  } else if (own == qiroFieldTypeString || other == qiroFieldTypeString) {
    const auto isText = [](qiroFieldType type) {
      return isNumber(type) || type == qiroFieldTypeString || type == qiroFieldTypeDate;
    };
    // Text cannot take in the values of other types, so the output keeps the type of the first
    // field.
    if (!isText(own) || !isText(other)) return;
    const std::int32_t first = lengthAsText(*field, own), second = lengthAsText(further, other);
    holdsBoth(qiroFieldTypeString);
    // Zero means any length and has to win over a number: 0 and 50 give 0, where the maximum alone
    // would give 50.
    edit->put_Length(first == 0 || second == 0 ? 0 : std::max(first, second));
  }
  map.putref_OutputField(field.get());
}

// The path serves as the identity of a table: maps and inputs are matched by it, without regard to
// case.
String pathOf(IUnknown* table) { return told(table, &IGPValue::GetAsText); }

// maps_ says what the output gets, and inputs_ lists the tables that the maps read. Nothing but
// equal paths ties the two together, so a change of the inputs has to be carried over to the maps,
// as pointMapsTo() does.
class GPFieldMapping final : public Object<MemberValue, IGPFieldMapping, IGPFieldMappingInputs> {
 public:
  GPFieldMapping() : Object(CLSID_GPFieldMapping, L"GPFieldMapping") {}

  HRESULT IsEmpty(VARIANT_BOOL* empty) override {
    return answerValue(count() == 0 ? VARIANT_TRUE : VARIANT_FALSE, empty);
  }
  HRESULT GetAsText(BSTR* text) override {
    std::vector<String> records;
    for (const auto& map : elementsOf<IGPFieldMap>(maps_)) records.push_back(textOfFieldMap(map.get()));
    return answerText(joinRecords(records).view(), text);
  }
  HRESULT SetAsText(const wchar_t* text, IGPMessage** message) override {
    if (message) *message = nullptr;
    // Both lists are built aside, so a record that cannot be read leaves the present mapping
    // untouched.
    const auto maps = create<IArray>(CLSID_Array), inputs = create<IArray>(CLSID_Array);
    if (!maps || !inputs) return E_FAIL;
    std::set<String, LessNoCase> known;
    for (const String& record : recordsIn(text)) {
      const auto map = fieldMapFromText(record);
      if (!map) return answerWrongValue(message);
      RETURN_IF_FAILED(maps->Add(map.get()));
      RETURN_IF_FAILED(addInputsOf(map.get(), inputs.get(), known));
    }
    Empty();
    // A text without records ends as an empty mapping, with both lists null.
    if (countOf(maps.get()) > 0) maps_ = maps, inputs_ = inputs;
    return S_OK;
  }

  HRESULT Initialize(IArray* tables, IWorkspace* workspace) override {
    if (!tables) return E_POINTER;
    Empty();
    // The caller's list itself is kept, not a copy; get_Inputs() is what hands out copies.
    inputs_ = tables;
    MapsByName maps;
    // addFieldsOf() reports failures by throwing, and answer() makes a result of them for the
    // caller.
    RETURN_IF_FAILED(answer([&] {
      for (const auto& table : elementsOf<IDETable>(tables))
        if (table) addFieldsOf(table.get(), maps, true);
    }));
    // Names are fitted last, since fields of several inputs are brought together by the names they
    // have in their tables.
    return workspace ? fitNamesTo(workspace) : S_OK;
  }
  HRESULT Reset() override { return Empty(); }

  HRESULT get_Fields(IFields** fields) override {
    if (!fields) return E_POINTER;
    const auto all = create<IFieldsEdit>(CLSID_Fields);
    if (!all) return *fields = nullptr, E_FAIL;
    for (const auto& map : elementsOf<IGPFieldMap>(maps_)) {
      ComPtr<IField> field;
      // A map without an output field adds nothing, so positions in the result match those of the
      // maps only if every map has one.
      if (SUCCEEDED(map->get_OutputField(field.out())) && field) all->AddField(field.get());
    }
    return query<IFields>(all).copyTo(fields);
  }
  HRESULT get_FieldMapCount(std::int32_t* result) override { return answerValue(count(), result); }
  HRESULT GetFieldMap(std::int32_t index, IGPFieldMap** map) override {
    if (!map) return E_POINTER;
    const auto found = elementAt<IGPFieldMap>(maps_.get(), index);
    return found.copyTo(map), found ? S_OK : E_INVALIDARG;
  }
  HRESULT ReplaceFieldMap(std::int32_t index, IGPFieldMap* map) override {
    if (!map) return E_POINTER;
    // With maps_ null the count is 0 and every index is refused here, so the list can be used
    // below without a check.
    if (index < 0 || index >= count()) return E_INVALIDARG;
    SetModified();
    return query<IArrayEdit>(maps_)->Replace(index, map);
  }
  HRESULT AddFieldMap(IGPFieldMap* map) override {
    if (!map) return E_POINTER;
    if (!maps_) maps_ = create<IArray>(CLSID_Array);
    SetModified();
    return maps_ ? maps_->Add(map) : E_FAIL;
  }
  HRESULT RemoveFieldMap(std::int32_t index) override {
    if (index < 0 || index >= count()) return E_INVALIDARG;
    SetModified();
    RETURN_IF_FAILED(maps_->Remove(index));
    if (count() == 0) maps_.reset();
    return S_OK;
  }
  HRESULT FindFieldMap(const wchar_t* outputField, std::int32_t* index) override {
    if (!index) return E_POINTER;
    // Runs from the end like FindInputField(): the last match wins, and -1 with S_OK means none.
    for (*index = count() - 1; *index >= 0; --*index) {
      if (outputNameOf(elementAt<IGPFieldMap>(maps_.get(), *index).get()).CompareNoCase(outputField) == 0)
        break;
    }
    return S_OK;
  }

  // A copy of the list: changed and put back, it points the maps to where its tables lie now.
  HRESULT get_Inputs(IArray** tables) override { return cloneOf(inputs_).copyTo(tables); }
  HRESULT putref_Inputs(IArray* tables) override {
    // Has to come before the new list is stored, because pointMapsTo() compares it with the old
    // one in inputs_.
    RETURN_IF_FAILED(answer([&] { pointMapsTo(tables); }));
    return put(inputs_, tables);
  }
  HRESULT AddInput(IDETable* table) override {
    if (!table) return E_POINTER;
    if (!inputs_) inputs_ = create<IArray>(CLSID_Array);
    if (!inputs_) return E_FAIL;
    SetModified();
    MapsByName maps = mapsByName();
    RETURN_IF_FAILED(inputs_->Add(table));
    // Fields join the maps whose output field has their name, and the rest get new maps. Output
    // fields that exist already are not widened, since the caller may have settled them.
    return answer([&] { addFieldsOf(table, maps); });
  }
  HRESULT get_OutputElement(IDataElement** element) override {
    if (!element) return E_POINTER;
    if (!output_) output_ = create<IDataElement>(CLSID_DETable);
    ComPtr<IFields> fields;
    RETURN_IF_FAILED(get_Fields(fields.out()));
    // The element is made once, but its fields are worked out anew at each call, so they follow
    // changes made to the maps in between.
    if (const auto table = query<IDETable>(output_)) table->putref_Fields(fields.get());
    return output_.copyTo(element);
  }

 protected:
  void list(Members& members) override {
    members.emplace_back(L"FieldMaps", maps_);
    // Inputs and output are marked as uncompared, which leaves the field maps to decide whether
    // two mappings are equal.
    members.emplace_back(L"Inputs", inputs_, Member::uncompared);
    members.emplace_back(L"Output", output_, Member::uncompared);
  }

 private:
  using MapsByName = std::map<String, ComPtr<IGPFieldMap>, LessNoCase>;  // by their output fields

  std::int32_t count() const { return countOf(maps_.get()); }

  MapsByName mapsByName() const {
    MapsByName maps;
    for (const auto& map : elementsOf<IGPFieldMap>(maps_))
      maps.insert_or_assign(outputNameOf(map.get()), map);
    return maps;
  }

  // Fields of one name feed one output field. It looks like the first of them, and is as wide as all need where
  // nobody has settled it yet.
  void addFieldsOf(IDETable* table, MapsByName& maps, bool areNew = false) {
    ComPtr<IFields> fields;
    check(table->get_Fields(fields.out()));
    const String path = pathOf(table);
    for (const ComPtr<IField>& field : elementsOf(fields)) {
      if (!isMapped(field.get())) continue;
      const String name = nameOfField(field.get());
      // A reference into `maps`, null for a new name. Filling it below lets later fields of that
      // name find the map.
      ComPtr<IGPFieldMap>& map = maps[name];
      if (!map) {
        map = create<IGPFieldMap>(CLSID_GPFieldMap);
        if (!map) throw E_FAIL;
        map->putref_OutputField(field.get());
        map->put_MergeRule(qiroGPFieldMapMergeRuleFirst);
        // Goes into maps_ as well: `maps` is only an index for finding maps by name.
        check(AddFieldMap(map.get()));
      } else if (areNew) {
        // Only while Initialize() builds the mapping. A text field NAME of length 20 in one table
        // and 50 in the next gives an output field of length 50.
        widen(*map, *field);
      }
      // Done for new and known maps alike, so the inputs of a map stand in the order of the
      // tables.
      check(map->AddInputField(path, name));
    }
  }

  // Output names that the workspace can store.
  HRESULT fitNamesTo(IWorkspace* workspace) {
    const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
    ComPtr<IFields> wanted, fitting;
    if (!checker) return E_FAIL;
    RETURN_IF_FAILED(get_Fields(wanted.out()));
    RETURN_IF_FAILED(checker->putref_ValidateWorkspace(workspace));
    RETURN_IF_FAILED(checker->Validate(wanted.get(), nullptr, fitting.out()));
    for (std::int32_t i = 0; fitting && i < count(); ++i) {
      ComPtr<IField> field;
      RETURN_IF_FAILED(fitting->get_Field(i, field.out()));
      // Fields and maps are matched by position, which holds because addFieldsOf() gave every map
      // its output field before this is called.
      elementAt<IGPFieldMap>(maps_.get(), i)->putref_OutputField(field.get());
    }
    return S_OK;
  }

  // The tables that a map reads, each once: `known` are the paths of those in the list.
  static HRESULT addInputsOf(IGPFieldMap* map, IArray* inputs, std::set<String, LessNoCase>& known) {
    std::int32_t fieldCount = 0;
    RETURN_IF_FAILED(map->get_InputFieldCount(&fieldCount));
    for (std::int32_t i = 0; i < fieldCount; ++i) {
      ComPtr<IGPValue> table;
      RETURN_IF_FAILED(map->get_InputTable(i, table.out()));
      // The list gets a copy: pointMapsTo() changes the tables of maps in place, and a shared
      // object would change the list along with them.
      if (known.insert(pathOf(table.get())).second) RETURN_IF_FAILED(inputs->Add(cloneOf(table).get()));
    }
    return S_OK;
  }

  // Where an input stands at another path in the new list, the maps follow.
  void pointMapsTo(IArray* tables) {
    // From the path of each old input to its position; if a path occurs twice, the last position
    // counts.
    std::map<String, std::int32_t, LessNoCase> places;
    for (std::int32_t i = 0; i < countOf(inputs_.get()); ++i)
      places[pathOf(elementAt<IUnknown>(inputs_.get(), i).get())] = i;
    for (const auto& map : elementsOf<IGPFieldMap>(maps_)) {
      std::int32_t fieldCount = 0;
      check(map->get_InputFieldCount(&fieldCount));
      for (std::int32_t i = 0; i < fieldCount; ++i) {
        ComPtr<IGPValue> table;
        check(map->get_InputTable(i, table.out()));
        const auto place = places.find(pathOf(table.get()));
        // Position decides what became of a table. If the old list has roads and rivers and the
        // new one roads and lakes, inputs that read rivers now read lakes. A table that was not
        // listed, or whose position the new list lacks, stays as it is.
        const auto moved = place == places.end() ? nullptr : elementAt<IUnknown>(tables, place->second);
        // Works because get_InputTable() of our field maps hands out the table they hold, not a
        // copy.
        if (table && moved) table->SetAsText(pathOf(moved.get()), nullptr);
      }
    }
  }

  // AddFieldMap() makes the list when it is needed and RemoveFieldMap() drops it with the last
  // map.
  ComPtr<IArray> maps_;  // null for none
  ComPtr<IArray> inputs_;
  ComPtr<IDataElement> output_;
};

const ValueRegistration<GPFieldMapping> registration(CLSID_GPFieldMapping, L"GPFieldMapping");

}  // namespace
}  // namespace qiro
