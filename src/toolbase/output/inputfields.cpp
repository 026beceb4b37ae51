// Which fields of an input reach an output, under which names, and the records that say so.
#include <algorithm>
#include <memory>

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/fieldvalue.h"
#include "qiro/copying/selections.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/fieldlists.h"
#include "src/toolbase/output/fieldinforeader.h"

namespace qiro {
namespace {

using namespace outputs;

// Goes to the error service as the message number of a warning, with the name of the field as its
// insert.
enum : std::int32_t { kFieldLeftOut = 592 };

// Everything that is known while the fields of one input are gone through.
struct Transfer {
  // AddAdditionalFields2 fills these members by designated initializers, which C++ wants in the
  // order of declaration.
  IFields* input;
  FieldInfoReader info;
  String shapeField;
  String table;
  std::int32_t rasterField;
  IFieldsEdit* output;
  std::int32_t inputIndex;
  GP_ATTRIBUTES mode;
  std::int32_t listedCount;
  const std::int32_t* listed;
  GPFunctionBase::FieldMap& records;
  std::int32_t kind;
  bool makeNullable, toDirectory, toShapefile, toPld;
  IFeatureClass* featureClass;
  bool keepRepresentations;

  void run();

  // One field on its way.
  struct Candidate {
    // field and edit are two interfaces of one object, so a change through edit shows in field.
    ComPtr<IField> field;  // a copy of the source
    ComPtr<IFieldEdit> edit;
    String name;  // of the source
    qiroFieldType type;
    std::int32_t position;  // of the source in the input
    std::int32_t entry;     // in the field info, -1 for none
  };

  bool actsAsFirst() const { return inputIndex == 0 || mode == GP_GIVEN_FIELDS; }
  // In these modes a later input gives two output fields for one source field, while the first
  // input gives one.
  bool isCarriedTwice() const {
    return inputIndex != 0 && (mode == GP_LEFT_RIGHT_ALL || mode == GP_LEFT_RIGHT_NO_FID);
  }
  IFields* outputFields() const { return list.get(); }

  void addIdAndShape();
  void transfer(std::int32_t step, bool byEntries);
  bool takeSource(std::int32_t step, bool byEntries, Candidate& candidate) const;
  bool isChosen(std::int32_t position) const;
  void addOrdinary(Candidate& candidate);
  void addGlobalIdAsText(const Candidate& candidate);
  void addIdCarriers(std::int32_t position);
  void addIdCarrier(const wchar_t* format, std::int32_t source);

  std::int32_t add(IField* field) {  // answers its position
    const std::int32_t position = countOf(outputFields());
    output->AddField(field);
    return position;
  }
  void record(const wchar_t* source, std::int32_t position, std::int32_t outputIndex, bool isId = false,
              const FieldInfoReader::Entry& entry = {}) {
    auto made = std::make_unique<FieldMapObject>(
        source, inputIndex, inputIndex == FieldMapObject::kGivenFields ? -1 : position, outputIndex, isId,
        entry.hasSplitRule, entry.mergeRule, entry.delimiter, entry.textStart, entry.textEnd);
    // If the array cannot take the pointer, made still owns the record and frees it as the
    // exception passes.
    if (!records.Add(made.get())) throw std::bad_alloc();
    made.release();
  }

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
  // Copied first, so that the LEFT_ and RIGHT_ fields can come from one candidate without renaming
  // each other.
  const auto copy = cloneOf(field);
  const auto edit = query<IFieldEdit>(copy);
  if (!edit) throw E_FAIL;
  edit->put_Name(name);
  edit->put_AliasName(name);
  return copy;
}

void Transfer::run() {
  outputHasRaster = std::ranges::any_of(
      fieldsIn(list), [](const auto& field) { return typeOf(field) == qiroFieldTypeRaster; });
  // Has to come before the loop: the ID and the shape then precede the other fields of this input,
  // and transfer can pass over geometry.
  if (actsAsFirst()) addIdAndShape();
  const bool byEntries = info && mode == GP_FIELD_MAPPING;
  const std::int32_t steps = byEntries ? info.count() : countOf(input);
  for (std::int32_t step = 0; step < steps; ++step) transfer(step, byEntries);
}

void Transfer::addIdAndShape() {
  ComPtr<IField> id, shape;
  std::int32_t shapePosition = -1;
  for (std::int32_t i = 0, count = countOf(input); i < count; ++i) {
    ComPtr<IField> field;
    check(input->get_Field(i, field.out()));
    // If the input has several fields of the type, the last one wins; the same holds for shapes.
    if (typeOf(field) == qiroFieldTypeOID) id = field;
    if (typeOf(field) == qiroFieldTypeGeometry) shape = field, shapePosition = i;
  }
  if (countOf(outputFields()) == 0) {
    const auto made = id ? cloneOf(id) : newField(L"OBJECTID", qiroFieldTypeOID, VARIANT_FALSE);
    if (!made) throw E_FAIL;
    if (id) query<IFieldEdit>(made)->put_Name(unqualified(nameOf(id)));
    keepName(made);
    add(made.get());
  }
  // An output that already has a shape field, be it from the caller or from an earlier input of
  // GP_GIVEN_FIELDS, gets no second one and no record for it.
  const bool hasShape = std::ranges::any_of(
      fieldsIn(list), [](const auto& field) { return typeOf(field) == qiroFieldTypeGeometry; });
  if (!shape || kind < 2 || hasShape) return;
  const auto copy = cloneOf(shape);
  const auto edit = query<IFieldEdit>(copy);
  if (!edit) throw E_FAIL;
  if (makeNullable) edit->put_IsNullable(VARIANT_TRUE);
  keepName(copy);
  shapeField = unqualified(nameOf(shape));
  edit->put_Name(shapeField);
  record(shapeField, shapePosition, -1);
  add(copy.get());
}

bool Transfer::takeSource(std::int32_t step, bool byEntries, Candidate& candidate) const {
  candidate.position = byEntries ? info.source(step, input) : step;
  ComPtr<IField> source, first;
  if (candidate.position < 0) return false;
  // A failure here ends the whole call, whereas a source that is not in the input only skips this
  // step. Field 0 exists, because the position just found is one of the input's.
  check(input->get_Field(candidate.position, source.out()));
  check(input->get_Field(0, first.out()));
  candidate.field = cloneOf(source);
  candidate.edit = query<IFieldEdit>(candidate.field);
  if (!candidate.edit) return false;
  keepName(candidate.field);
  candidate.edit->put_Required(VARIANT_FALSE);
  // What a database derived for itself, as areas and lengths, is a value like others from here on.
  candidate.edit->put_Editable(VARIANT_TRUE);
  candidate.name = nameOf(source);
  // The first field tells which table of a join comes first. Beside "roads.OBJECTID", a
  // "roads.NAME" may fall back on an entry for "NAME", but "owners.NAME" may not.
  candidate.entry = byEntries ? step : info.find(source.get(), first.get());
  candidate.type = typeOf(source);
  if (byEntries && info.asLongInteger(step)) {
    // transfer sorts by this type, so it changes together with the field's: an ID taken as a long
    // integer no longer counts as an ID there.
    candidate.type = qiroFieldTypeInteger;
    candidate.edit->put_Type(qiroFieldTypeInteger);
  }
  return true;
}

bool Transfer::isChosen(std::int32_t position) const {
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
      // The list holds positions in the first input and would pick unrelated fields in another.
      // With a count of 0 all fields of that input are taken.
      return inputIndex == 0 && GPFunctionBase::TestFieldIndex(listedCount, listed, position);
    default:
      return inputIndex == 0;
  }
}

void Transfer::transfer(std::int32_t step, bool byEntries) {
  Candidate candidate;
  if (!takeSource(step, byEntries, candidate)) return;
  if (candidate.type == qiroFieldTypeDouble && toPld) {
    candidate.edit->put_Precision(0);
    candidate.edit->put_Scale(0);
  }
  const bool isRaster = candidate.type == qiroFieldTypeRaster;
  // A raster fits if kind is 3, if a raster field was given, or if the output had no raster before
  // this input began.
  const bool rasterFits = kind == 3 || rasterField != -1 || !outputHasRaster;
  const bool isForDatabases = candidate.type == qiroFieldTypeBlob || candidate.type == qiroFieldTypeXML;
  if ((isForDatabases && toDirectory) || (isRaster && !rasterFits)) {
    record(candidate.name, candidate.position, -1);
    // The record with -1 is made in any case, but the warning is kept for fields that would
    // otherwise have been carried: chosen by the mode and not hidden by their entry. A hidden blob
    // is thus dropped without a word.
    if (isChosen(candidate.position) && (candidate.entry < 0 || info.entry(candidate.entry).visible)) {
      const auto errors = query<IGPErrorService>(create<IGPUtilities>(CLSID_GPUtilities));
      if (errors) errors->AddWithInsert(qiroGPMessageTypeWarning, kFieldLeftOut, candidate.name, nullptr);
    }
    return;
  }
  // Must stand before the next test, which drops global IDs for shapefiles.
  if (candidate.type == qiroFieldTypeGlobalID && toShapefile && mode == GP_FIELD_MAPPING)
    return addGlobalIdAsText(candidate);
  if (candidate.type == qiroFieldTypeGlobalID &&
      (mode != GP_FIELD_MAPPING || step == candidate.position || toShapefile)) {
    return;
  }
  // Comes before isChosen, which is false for all fields under GP_ONLY_FID and for later inputs
  // under GP_LEFT_RIGHT_FID, though both modes want ID carriers.
  if (candidate.type == qiroFieldTypeOID) return addIdCarriers(candidate.position);
  // Shapes reach the output through addIdAndShape alone.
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

// Shapefiles have no type for global identifiers: a copy of the rows keeps them as texts in braces.
void Transfer::addGlobalIdAsText(const Candidate& candidate) {
  constexpr const wchar_t* name = L"GlobalID";
  // A second global ID finds the field of the first and adds neither a field nor a record.
  if (findField(outputFields(), name) >= 0) return;
  const auto field = newField(name, qiroFieldTypeString, VARIANT_TRUE);
  // 32 hexadecimal digits, 4 hyphens and 2 braces make 38 characters.
  query<IFieldEdit>(field)->put_Length(38);
  record(candidate.name, candidate.position, add(field.get()));
}

void Transfer::addOrdinary(Candidate& candidate) {
  FieldInfoReader::Entry entry;
  if (candidate.entry >= 0) {
    entry = info.entry(candidate.entry);
    // A field that is hidden or has no new name is still recorded, but with -1 and without a field
    // in the output.
    if (!entry.visible || entry.newName.IsEmpty()) return record(candidate.name, candidate.position, -1);
    const String alias = info.alias(candidate.entry, candidate.field.get());
    candidate.edit->put_Name(entry.newName);
    if (!alias.IsEmpty()) candidate.edit->put_AliasName(alias);
  }
  if (makeNullable) candidate.edit->put_IsNullable(VARIANT_TRUE);

  ComPtr<IField> field = candidate.field;
  String source = candidate.name;
  if (isCarriedTwice()) {
    const String name = nameOf(field);
    const String left = String::formatted(L"LEFT_%s", name);
    record(left, candidate.position, add(renamedCopy(field, left).get()));
    source = String::formatted(L"RIGHT_%s", name);
    field = renamedCopy(field, source);
  }
  // Merged sources share the field that the first of them made.
  std::int32_t position = entry.mergeRule != 0 ? findField(outputFields(), nameOf(field)) : -1;
  // If entries for "A" and "B" both become "TOTAL" with a merge rule, "A" adds the field and "B"
  // finds its position, so two records share one output index. With rule 0 the position is -1 here
  // and a field is added each time.
  if (position < 0) position = add(field.get());
  record(source, candidate.position, position, false, entry);
}

void Transfer::addIdCarriers(std::int32_t position) {
  const bool without = mode == GP_FIRST_INPUT_NO_FID || mode == GP_NO_FID || mode == GP_LISTED_FIELDS ||
                       mode == GP_LEFT_RIGHT_NO_FID || mode == GP_FIELD_MAPPING;
  if (table.IsEmpty() || without) return;
  const bool bySides = mode == GP_LEFT_RIGHT_FID || mode == GP_LEFT_RIGHT_ALL;
  if (!bySides || inputIndex == 0) return addIdCarrier(L"FID_%s", position);
  // The negative or special source here is a marker and not a position in the input;
  // GP_LEFT_RIGHT_ALL passes the real position to both sides.
  addIdCarrier(L"LEFT_%s", mode == GP_LEFT_RIGHT_FID ? FieldMapObject::kLeftId : position);
  addIdCarrier(L"RIGHT_%s", mode == GP_LEFT_RIGHT_FID ? FieldMapObject::kRightId : position);
}

void Transfer::addIdCarrier(const wchar_t* format, std::int32_t source) {
  const String name = String::formatted(format, table);
  // The carrier has to hold the IDs of the input, so a class with large ones gets a wider field.
  // Without a feature class the plain integer is used.
  const bool areLarge = featureClass && HasLargeIds(query<ITable>(featureClass).get());
  const auto field = areLarge ? largeNumberField(name) : newField(name, qiroFieldTypeInteger, VARIANT_TRUE);
  // add runs while the arguments are worked out, so the record gets the position of the finished
  // field.
  record(name, source, add(field.get()), true);
}

}  // namespace

HRESULT GPFunctionBase::AddAdditionalFields2(
    IFields* inputFields, IGPFieldInfo* fieldInfo, const wchar_t* shapeFieldName, const wchar_t* tableName,
    std::int32_t rasterFieldIndex, IFieldsEdit* output, std::int32_t inputIndex, GP_ATTRIBUTES mode,
    std::int32_t listedCount, const std::int32_t* listed, FieldMap& records, std::int32_t kind,
    VARIANT_BOOL makeNullable, VARIANT_BOOL targetIsDirectory, VARIANT_BOOL targetIsShapefile,
    VARIANT_BOOL targetIsPld, IFeatureClass* featureClass, bool keepRepresentationFields) {
  // Nothing to read is no error, even when the output is null as well; the order of these two
  // tests decides that.
  if (!inputFields) return S_OK;
  if (!output) return E_POINTER;
  // check and the throws in Transfer must stay inside this call, as the method answers with an
  // HRESULT.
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

}  // namespace qiro
