// Which fields of an input reach an output, under which names, and the records that say so.
#include <algorithm>
#include <memory>

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/failure.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/fieldlists.h"

namespace qiro {
namespace {

using namespace outputs;

enum : std::int32_t { kFieldLeftOut = 592 };

// What databases call the area and the length that they derive from a shape field: joined to its name,
// or around it.
constexpr const wchar_t* derivedSuffixes[] = {L"_Area",
                                              L".Area",
                                              L"..Area()",
                                              L"__Area()",
                                              L"__Area__",
                                              L"_Length",
                                              L".Len",
                                              L"_Len",
                                              L"..Length()",
                                              L"__Length()",
                                              L"__Length__",
                                              L"ZEQ_Length",
                                              L"ZEQ_Area",
                                              L".ZEQ_Length()",
                                              L".ZEQ_Area()",
                                              L"ZEQLength",
                                              L"ZEQArea",
                                              L".ZEQLength()",
                                              L".ZEQArea()",
                                              L"..ST_Area()",
                                              L"ST_Area",
                                              L"ST_Length",
                                              L".ST_Area()",
                                              L".ST_Length()",
                                              L"STArea",
                                              L"STLength",
                                              L".STArea()",
                                              L".STLength()",
                                              L"..PldLength()",
                                              L"DB2GSE.ST_Area",
                                              L"DB2GSE.PldLength",
                                              L"st_perimeter"};

// The entries of a field info, with what its optional interfaces add.
class FieldInfoReader {
 public:
  struct Entry {
    String newName;
    bool visible = true;
    bool hasSplitRule = false;
    std::int32_t mergeRule = 0;
    String delimiter;
    std::int32_t textStart = -1, textEnd = -1;
  };

  // info_ is a bare pointer, so the caller has to keep the field info alive while the reader is
  // used. mapping_ and types_ hold references of their own and are empty when the object lacks the
  // interface.
  explicit FieldInfoReader(IGPFieldInfo* info)
      : info_(info), mapping_(query<IGPFieldInfoMapping>(info)), types_(query<IGPFieldInfoType>(info)) {}

  explicit operator bool() const { return info_ != nullptr; }
  std::int32_t count() const {
    std::int32_t count = 0;
    return info_ && SUCCEEDED(info_->get_Count(&count)) ? count : 0;
  }
  std::int32_t find(const String& field) const {
    std::int32_t index = -1;
    return info_ && info_->FindByFieldName(field, &index) == S_OK ? index : -1;
  }
  String fieldName(std::int32_t entry) const {
    // info_ is not tested here, nor in newName, source and entry: an entry number that came from
    // count or find proves that it is there.
    BString name;
    info_->get_FieldName(entry, name.out());
    return name.c_str();
  }
  String newName(std::int32_t entry) const {
    BString name;
    info_->get_NewName(entry, name.out());
    return name.c_str();
  }
  // The position of the entry's field among those of the input; -1 when it is not there.
  std::int32_t source(std::int32_t entry, IFields* input) const {
    std::int32_t index = -1;
    info_->get_SourceFieldIndex(entry, &index);
    // A stored index within the input is taken without comparing names. With five fields, a stored
    // 3 is used as it is, while 7 or -1 leads to a search by name.
    return index >= 0 && index < countOf(input) ? index : findField(input, fieldName(entry));
  }
  bool asLongInteger(std::int32_t entry) const {
    VARIANT_BOOL whole = VARIANT_FALSE;
    return types_ && SUCCEEDED(types_->get_AsLongInteger(entry, &whole)) && whole == VARIANT_TRUE;
  }
  Entry entry(std::int32_t index) const {
    Entry entry;
    VARIANT_BOOL visible = VARIANT_TRUE;
    std::int32_t splitRule = 0;
    entry.newName = newName(index);
    info_->get_Visible(index, &visible);
    info_->get_SplitRule(index, &splitRule);
    entry.visible = visible != VARIANT_FALSE;
    entry.hasSplitRule = splitRule == 1;
    // Without the mapping interface the merge rule, the delimiter and the text range keep their
    // defaults, so the field is carried unmerged.
    if (!mapping_) return entry;
    auto rule = qiroGPFieldMapMergeRuleNone;
    BString delimiter;
    mapping_->get_MergeRule(index, &rule);
    mapping_->get_JoinDelimiter(index, delimiter.out());
    mapping_->get_TextRange(index, &entry.textStart, &entry.textEnd);
    entry.mergeRule = rule;
    entry.delimiter = delimiter.c_str();
    return entry;
  }
  // What a renamed field is shown as: the entry's own words, else what it was shown as before.
  String alias(std::int32_t index, IField* field) const {
    BString given;
    if (mapping_) mapping_->get_Alias(index, given.out());
    // An alias that only repeats the new name says nothing: for the new name "POP", the alias
    // "pop" yields the old alias, while "Population" is used.
    const bool says = !given.IsEmpty() && newName(index).CompareNoCase(given.c_str()) != 0;
    return says ? String(given.c_str()) : aliasOf(field);
  }

 private:
  IGPFieldInfo* info_;
  ComPtr<IGPFieldInfoMapping> mapping_;
  ComPtr<IGPFieldInfoType> types_;
};

// Everything that is known while the fields of one input are gone through.
struct Transfer {
  IFields* input;
  FieldInfoReader info;
  // Begins as the caller's name and is replaced in addIdAndShape by that of the input's own shape
  // field. isDerivedFromShape compares against it, so the shape has to be handled before the other
  // fields.
  String shapeField;
  String table;
  std::int32_t rasterField;
  IFieldsEdit* output;
  std::int32_t inputIndex;
  GP_ATTRIBUTES mode;
  std::int32_t listedCount;
  const std::int32_t* listed;
  GPFunctionBase::FieldMap& records;
  // Below 2 no shape field is added, 1 switches off the test for derived fields, and 3 lets a
  // raster in whatever the output has.
  std::int32_t kind;
  bool makeNullable, toDirectory, toShapefile, toPld;
  IFeatureClass* featureClass;
  bool keepRepresentations;

  void run();

  // One field on its way.
  struct Candidate {
    ComPtr<IField> field;  // a copy of the source
    ComPtr<IFieldEdit> edit;
    String name;  // of the source
    qiroFieldType type;
    std::int32_t position;  // of the source in the input
    std::int32_t entry;     // in the field info, -1 for none
    std::int32_t step;
  };

  bool actsAsFirst() const { return inputIndex == 0 || mode == GP_GIVEN_FIELDS; }
  bool isCarriedTwice() const {
    return inputIndex != 0 && (mode == GP_LEFT_RIGHT_ALL || mode == GP_LEFT_RIGHT_NO_FID);
  }
  IFields* outputFields() const { return list.get(); }

  void addIdAndShape();
  void transfer(std::int32_t step, bool byEntries);
  bool takeSource(std::int32_t step, bool byEntries, Candidate& candidate) const;
  bool isDerivedFromShape(const Candidate& candidate) const;
  bool isChosen(std::int32_t position) const;
  void addOrdinary(Candidate& candidate);
  void addIdCarriers(std::int32_t position);
  void addIdCarrier(const wchar_t* format, std::int32_t source);

  std::int32_t add(IField* field) {  // answers its position
    // Counted before AddField, because the new field goes to the end: with four fields there
    // already, the answer is 4.
    const std::int32_t position = countOf(outputFields());
    output->AddField(field);
    return position;
  }
  void record(const wchar_t* source, std::int32_t position, std::int32_t outputIndex, bool isId = false,
              const FieldInfoReader::Entry& entry = {}) {
    // The unique_ptr owns the record until the array has taken its pointer; releasing it earlier
    // would leak it if Add fails. Records with the output index -1 are passed over by
    // pointAtFields.
    auto made = std::make_unique<FieldMapObject>(
        source, inputIndex, inputIndex == FieldMapObject::kGivenFields ? -1 : position, outputIndex, isId,
        entry.hasSplitRule, entry.mergeRule, entry.delimiter, entry.textStart, entry.textEnd);
    if (!records.Add(made.get())) throw std::bad_alloc();
    made.release();
  }

  // Another interface of the object behind output, so it counts fields as soon as add has put them
  // in. It is initialized from output, which must therefore be declared above it.
  ComPtr<IFields> list = query<IFields>(output);
  bool outputHasRaster = false;
};

void keepName(const ComPtr<IField>& field) {
  if (const auto edit = query<IFieldEdit2>(field)) edit->put_KeepName(VARIANT_TRUE);
}

ComPtr<IField> newField(const wchar_t* name, qiroFieldType type, VARIANT_BOOL nullable) {
  const auto edit = create<IFieldEdit>(CLSID_Field);
  if (!edit) throw E_FAIL;
  edit->put_Name(name);
  edit->put_Type(type);
  edit->put_IsNullable(nullable);
  return query<IField>(edit);
}

// A copy under another name and alias.
ComPtr<IField> renamedCopy(const ComPtr<IField>& field, const String& name) {
  const auto copy = cloneOf(field);
  const auto edit = query<IFieldEdit>(copy);
  if (!edit) throw E_FAIL;
  edit->put_Name(name);
  edit->put_AliasName(name);
  return copy;
}

void Transfer::run() {
  // Taken once, before this input adds a field: rasters that it adds itself do not make its later
  // ones unfit.
  outputHasRaster = std::ranges::any_of(
      fieldsIn(list), [](const auto& field) { return typeOf(field) == qiroFieldTypeRaster; });
  if (actsAsFirst()) addIdAndShape();
  // Only in this mode do the entries set the order and the choice of fields. In the others the
  // input's order rules, and takeSource finds an entry by the field's name.
  const bool byEntries = info && mode == GP_FIELD_MAPPING;
  const std::int32_t steps = byEntries ? info.count() : countOf(input);
  for (std::int32_t step = 0; step < steps; ++step) transfer(step, byEntries);
}

void Transfer::addIdAndShape() {
  ComPtr<IField> id, shape;
  std::int32_t shapePosition = -1;
  for (std::int32_t i = 0, count = countOf(input); i < count; ++i) {
    ComPtr<IField> field;
    input->get_Field(i, field.out());
    if (typeOf(field) == qiroFieldTypeOID) id = field;
    if (typeOf(field) == qiroFieldTypeGeometry) shape = field, shapePosition = i;
  }
  // An output that already has fields gets no ID here. Where the input has none to copy, a field
  // named OBJECTID is made up, which may not be null.
  if (countOf(outputFields()) == 0) {
    const auto made = id ? cloneOf(id) : newField(L"OBJECTID", qiroFieldTypeOID, VARIANT_FALSE);
    if (!made) throw E_FAIL;
    if (id) query<IFieldEdit>(made)->put_Name(unqualified(nameOf(id)));
    keepName(made);
    add(made.get());
  }
  if (!shape || kind < 2) return;
  const auto copy = cloneOf(shape);
  const auto edit = query<IFieldEdit>(copy);
  if (!edit) throw E_FAIL;
  if (makeNullable) edit->put_IsNullable(VARIANT_TRUE);
  keepName(copy);
  shapeField = unqualified(nameOf(shape));
  edit->put_Name(shapeField);
  // The index is -1 although the field is added right after, so pointAtFields does not look for it
  // by name.
  record(shapeField, shapePosition, -1);
  add(copy.get());
}

bool Transfer::takeSource(std::int32_t step, bool byEntries, Candidate& candidate) const {
  candidate.step = step;
  candidate.position = byEntries ? info.source(step, input) : step;
  ComPtr<IField> source;
  if (candidate.position < 0 || FAILED(input->get_Field(candidate.position, source.out()))) return false;
  // The clone keeps the later changes of name, type and nullability away from the input's own
  // field.
  candidate.field = cloneOf(source);
  candidate.edit = query<IFieldEdit>(candidate.field);
  if (!candidate.edit) return false;
  keepName(candidate.field);
  candidate.edit->put_Required(VARIANT_FALSE);
  candidate.name = nameOf(source);
  candidate.entry = byEntries ? step : info.find(candidate.name);
  candidate.type = typeOf(source);
  if (byEntries && info.asLongInteger(step)) {
    // The changed type steers transfer as well: an ID field read as a long integer goes past the
    // ID branch and can be carried like an ordinary field.
    candidate.type = qiroFieldTypeInteger;
    candidate.edit->put_Type(qiroFieldTypeInteger);
  }
  return true;
}

// Areas and lengths that the output's database derives for itself, unless somebody renamed the field.
bool Transfer::isDerivedFromShape(const Candidate& candidate) const {
  // With the shape field "Shape", a "Shape_Area" is held back, but an entry that renames it to
  // "Acres" sends it on like other fields. Directories, listed fields and given fields hold
  // nothing back here.
  if (shapeField.IsEmpty() || toDirectory || kind == 1 || inputIndex == FieldMapObject::kGivenFields ||
      mode == GP_LISTED_FIELDS || !GPFunctionBase::IsGeometryAttribute(candidate.field.get(), shapeField)) {
    return false;
  }
  return candidate.entry < 0 || info.newName(candidate.entry).CompareNoCase(candidate.name) == 0;
}

bool Transfer::isChosen(std::int32_t position) const {
  // GP_FIELD_MAPPING, GP_LEFT_RIGHT_FID and GP_FIRST_INPUT_NO_FID fall to the default, so their
  // ordinary fields come from input 0 alone.
  switch (mode) {
    case GP_ALL:
    case GP_NO_FID:
    case GP_GIVEN_FIELDS:
    case GP_LEFT_RIGHT_ALL:
    case GP_LEFT_RIGHT_NO_FID:
      return true;
    case GP_ONLY_FID:
      return false;
    case GP_LISTED_FIELDS:
      return inputIndex == 0 && GPFunctionBase::TestFieldIndex(listedCount, listed, position);
    default:
      return inputIndex == 0;
  }
}

void Transfer::transfer(std::int32_t step, bool byEntries) {
  Candidate candidate;
  // The order of the tests from here on matters. IDs and rasters are settled before isChosen,
  // which refuses everything under GP_ONLY_FID; asked earlier, it would lose the ID carriers of
  // that very mode.
  if (!takeSource(step, byEntries, candidate)) return;
  if (isDerivedFromShape(candidate)) return record(candidate.name, candidate.position, -1);
  if (candidate.type == qiroFieldTypeDouble && toPld) {
    candidate.edit->put_Precision(0);
    candidate.edit->put_Scale(0);
  }
  const bool isRaster = candidate.type == qiroFieldTypeRaster;
  const bool rasterFits = kind == 3 || rasterField != -1 || !outputHasRaster;
  if ((candidate.type == qiroFieldTypeBlob && toDirectory) || (isRaster && !rasterFits)) {
    record(candidate.name, candidate.position, -1);
    const auto errors = query<IGPErrorService>(create<IGPUtilities>(CLSID_GPUtilities));
    if (errors) errors->AddWithInsert(qiroGPMessageTypeWarning, kFieldLeftOut, candidate.name, nullptr);
    return;
  }
  // A global ID goes on only from an entry whose number differs from its field's position. Entry 2
  // for field 2 is dropped without a record; entry 2 for field 5 continues, unless the output is a
  // shapefile.
  if (candidate.type == qiroFieldTypeGlobalID &&
      (mode != GP_FIELD_MAPPING || step == candidate.position || toShapefile)) {
    return;
  }
  if (candidate.type == qiroFieldTypeOID) return addIdCarriers(candidate.position);
  if (candidate.type == qiroFieldTypeGeometry) return;
  if (isRaster) {
    if (!actsAsFirst()) return;
    if (makeNullable) candidate.edit->put_IsNullable(VARIANT_TRUE);
    return record(candidate.name, candidate.position, add(candidate.field.get()));
  }
  if (!isChosen(candidate.position)) return;
  if (!keepRepresentations && GPFunctionBase::IsRepresentationField(featureClass, candidate.name)) return;
  addOrdinary(candidate);
}

void Transfer::addOrdinary(Candidate& candidate) {
  FieldInfoReader::Entry entry;
  if (candidate.entry >= 0) {
    entry = info.entry(candidate.entry);
    // A hidden field leaves a record with -1 and adds nothing to the output. An empty new name
    // means the same.
    if (!entry.visible || entry.newName.IsEmpty()) return record(candidate.name, candidate.position, -1);
    // Asked before put_Name, since edit changes the very object whose alias is read here.
    const String alias = info.alias(candidate.entry, candidate.field.get());
    candidate.edit->put_Name(entry.newName);
    if (!alias.IsEmpty()) candidate.edit->put_AliasName(alias);
  }
  if (makeNullable) candidate.edit->put_IsNullable(VARIANT_TRUE);

  ComPtr<IField> field = candidate.field;
  String source = candidate.name;
  // A "NAME" of the second input becomes LEFT_NAME and RIGHT_NAME. Both records hold the same
  // source position, but their source names are the prefixed ones and not the input's.
  if (isCarriedTwice()) {
    const String name = nameOf(field);
    const String left = String::formatted(L"LEFT_%s", name);
    record(left, candidate.position, add(renamedCopy(field, left).get()));
    source = String::formatted(L"RIGHT_%s", name);
    field = renamedCopy(field, source);
  }
  // Merged sources share the field that the first of them made.
  std::int32_t position = entry.mergeRule != 0 ? findField(outputFields(), nameOf(field)) : -1;
  // Say two entries merge into "TOTAL". The first finds no such field and adds it at 6; the second
  // finds 6 and adds nothing. Both records then hold 6, each with its own rule and text range.
  // Without a merge rule no search is made.
  if (position < 0) position = add(field.get());
  record(source, candidate.position, position, false, entry);
}

void Transfer::addIdCarriers(std::int32_t position) {
  // These modes bring no IDs. An empty table name brings none either, as the name of the carrier
  // is built from it.
  const bool without = mode == GP_FIRST_INPUT_NO_FID || mode == GP_NO_FID || mode == GP_LISTED_FIELDS ||
                       mode == GP_LEFT_RIGHT_NO_FID || mode == GP_FIELD_MAPPING;
  if (table.IsEmpty() || without) return;
  const bool bySides = mode == GP_LEFT_RIGHT_FID || mode == GP_LEFT_RIGHT_ALL;
  // The table "roads" gives FID_roads. Only a later input in a mode with sides gets the pair
  // LEFT_roads and RIGHT_roads instead.
  if (!bySides || inputIndex == 0) return addIdCarrier(L"FID_%s", position);
  // GP_LEFT_RIGHT_FID puts the markers kLeftId and kRightId where the source position would stand;
  // GP_LEFT_RIGHT_ALL points both carriers at the same ID field.
  addIdCarrier(L"LEFT_%s", mode == GP_LEFT_RIGHT_FID ? FieldMapObject::kLeftId : position);
  addIdCarrier(L"RIGHT_%s", mode == GP_LEFT_RIGHT_FID ? FieldMapObject::kRightId : position);
}

void Transfer::addIdCarrier(const wchar_t* format, std::int32_t source) {
  const String name = String::formatted(format, table);
  record(name, source, add(newField(name, qiroFieldTypeInteger, VARIANT_TRUE).get()), true);
}

}  // namespace

// No input is a success with nothing added, and is tested before the output. What the run throws,
// such as E_FAIL or bad_alloc, is thrown inside answer, since the caller expects an HRESULT.
// Fields and records added before an error stay where they are.
HRESULT GPFunctionBase::AddAdditionalFields2(
    IFields* inputFields, IGPFieldInfo* fieldInfo, const wchar_t* shapeFieldName, const wchar_t* tableName,
    std::int32_t rasterFieldIndex, IFieldsEdit* output, std::int32_t inputIndex, GP_ATTRIBUTES mode,
    std::int32_t listedCount, const std::int32_t* listed, FieldMap& records, std::int32_t kind,
    VARIANT_BOOL makeNullable, VARIANT_BOOL targetIsDirectory, VARIANT_BOOL targetIsShapefile,
    VARIANT_BOOL targetIsPld, IFeatureClass* featureClass, bool keepRepresentationFields) {
  if (!inputFields) return S_OK;
  if (!output) return E_POINTER;
  return answer([&] {
    Transfer{.input = inputFields,
             .info = FieldInfoReader(fieldInfo),
             .shapeField = shapeFieldName,
             .table = tableName,
             .rasterField = rasterFieldIndex,
             .output = output,
             .inputIndex = inputIndex,
             .mode = mode,
             .listedCount = listedCount,
             .listed = listed,
             .records = records,
             .kind = kind,
             .makeNullable = makeNullable != VARIANT_FALSE,
             .toDirectory = targetIsDirectory != VARIANT_FALSE,
             .toShapefile = targetIsShapefile != VARIANT_FALSE,
             .toPld = targetIsPld != VARIANT_FALSE,
             .featureClass = featureClass,
             .keepRepresentations = keepRepresentationFields}
        .run();
  });
}

bool GPFunctionBase::IsGeometryAttribute(IField* field, const wchar_t* shapeFieldName) {
  const String name = nameOf(field);
  // Just the first qualifier is cut, at a dot or, failing that, at a colon. "roads.Shape_Area"
  // gives "Shape_Area". The whole name is tried as well, because the dot in "Shape.STArea()"
  // belongs to the suffix.
  const int dot = name.Find(L'.');
  const int qualifier = dot >= 0 ? dot : name.Find(L':');
  const String bare = qualifier >= 0 ? name.Mid(qualifier + 1) : String();
  const auto is = [&](const String& derived) {
    return name.CompareNoCase(derived) == 0 || (!bare.IsEmpty() && bare.CompareNoCase(derived) == 0);
  };
  return std::ranges::any_of(derivedSuffixes, [&](const wchar_t* suffix) {
    return is(String::formatted(L"%s%s", shapeFieldName, suffix)) ||
           is(String::formatted(L"%s(%s)", suffix, shapeFieldName));
  });
}

bool GPFunctionBase::TestFieldIndex(std::int32_t count, const std::int32_t* indexes, std::int32_t index) {
  // A count of 0 lets every index pass. A positive count without an array matches nothing, and
  // neither does a negative one.
  return count == 0 ||
         (count > 0 && indexes && std::find(indexes, indexes + count, index) != indexes + count);
}

}  // namespace qiro
