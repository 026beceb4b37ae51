// All fields of an output, from its inputs, under names that its workspace takes.
#include <algorithm>
#include <optional>

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/annotation.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/raster/rastercatalog.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/fieldlists.h"
#include "src/outputs/workspaces.h"

namespace qiro {
namespace {

using namespace outputs;

// The workspace that an output goes to, as far as its fields depend on it.
struct Target {
  ComPtr<IWorkspace> workspace;
  // Taken from the factory class and from isDirectory in findTarget; the three are set
  // independently of one another.
  bool directory = false, shapefile = false, pld = false;
  // Unknown where the workspace does not say.
  std::optional<std::int32_t> longestFieldName;
};

// A single failing step gives no value rather than an error. GenerateFields then cuts long names
// itself, unless its kind is negative.
std::optional<std::int32_t> longestFieldName(IWorkspace* workspace) {
  const auto properties = query<IWorkspaceProperties>(workspace);
  ComPtr<IWorkspaceProperty> property;
  VARIANT_BOOL supported = VARIANT_FALSE;
  Variant length;
  if (!properties ||
      FAILED(properties->get_Property(qiroWorkspacePropertyGroupTable, qiroTablePropMaxFieldNameLength,
                                      property.out())) ||
      !property || FAILED(property->get_IsSupported(&supported)) || !supported ||
      FAILED(property->get_PropertyValue(length.out())) || FAILED(length.ChangeType(VT_I4))) {
    return std::nullopt;
  }
  return length.lVal;
}

// The workspace comes from the name of the output. Where that name tells of no workspace, the
// first input's is taken, and without such an input the call fails. The facts about the workspace
// are read only after it is known.
HRESULT findTarget(IDatasetName* output, IArray* inputs, Target& target) {
  ComPtr<IWorkspaceName> workspaceName;
  if (!output) return E_POINTER;
  output->get_WorkspaceName(workspaceName.out());
  if (workspaceName) {
    RETURN_IF_FAILED(openWorkspaceOf(output, target.workspace));
  } else {
    const auto first = elementAt<IDataset>(inputs, 0);
    if (!first) return E_FAIL;
    RETURN_IF_FAILED(GPFunctionBase::GetLeftMostWS(first.get(), target.workspace.out()));
  }
  const GUID factory = factoryClassOf(target.workspace.get());
  target.directory = isDirectory(target.workspace.get());
  target.shapefile = factory == CLSID_ShapefileWorkspaceFactory;
  target.pld = factory == CLSID_PldWorkspaceFactory;
  target.longestFieldName = longestFieldName(target.workspace.get());
  return S_OK;
}

// In shapefiles the precision of a number does not count its decimals.
HRESULT countDecimals(IFields* output, std::int32_t from) {
  // `from` is the place of the first field that the current input added. Starting at 0 would widen
  // the fields of earlier inputs a second time.
  for (std::int32_t i = from; i < countOf(output); ++i) {
    ComPtr<IField> field;
    std::int32_t precision = 0, scale = 0;
    RETURN_IF_FAILED(output->get_Field(i, field.out()));
    const qiroFieldType type = typeOf(field);
    if (type != qiroFieldTypeDouble && type != qiroFieldTypeSingle) continue;
    field->get_Precision(&precision);
    field->get_Scale(&scale);
    // With precision 10 and scale 3 the field gets precision 13. Without decimals it stays as it
    // is.
    if (scale > 0) query<IFieldEdit>(field)->put_Precision(precision + scale);
  }
  return S_OK;
}

// Whose the fields are that the records from `first` on tell of: joined tables come behind the input's own, and further
// inputs behind these. `before`: the tables of earlier inputs.
void rankTables(GPFunctionBase::FieldMap& records, std::int32_t first, ITable* input, std::size_t before) {
  const bool isJoin = query<IRelQueryTable>(input) != nullptr;
  // An input that is no join has no origins here, so its records all take the rank `before`.
  const auto origins = isJoin ? originsOfFields(input) : std::vector<FieldOrigin>();
  for (std::int32_t i = first; i < records.GetCount(); ++i) {
    // As an unsigned number -1 is larger than any count of origins, so the test below sends it to
    // place 0. With `before` 2, a field from place 1 of a join gets rank 3.
    const auto source = static_cast<std::size_t>(records[i]->sourceFieldIndex);  // -1 for none
    records[i]->tableRank = before + (source < origins.size() ? origins[source].place : 0);
  }
}

// The names are copies in the order of the fields. Later renaming does not touch them, and an
// index into the fields fits this list too.
std::vector<String> namesIn(IFields* fields) {
  std::vector<String> names;
  for (const auto& field : fieldsIn(fields)) names.push_back(nameOf(field));
  return names;
}

// Takes the names of tables off those of fields. What stands before these stays: "LEFT_zones.NAME" is "LEFT_NAME".
void removeTables(IFields* output, const GPFunctionBase::FieldMap& records, GP_ATTRIBUTES mode,
                  std::int32_t firstGiven, bool fromCoverage) {
  // The fields are held as objects and their names as copies, so that after removeTableNames the
  // new name can be compared with the old one at the same place.
  const auto fields = fieldsIn(output);
  const std::vector<String> before = namesIn(output);
  removeTableNames(output, fromCoverage ? 0 : firstGiven, fromCoverage);
  if (mode != GP_LEFT_RIGHT_ALL && mode != GP_LEFT_RIGHT_NO_FID) return;
  for (const FieldMapObject* record : records) {
    const auto place = static_cast<std::size_t>(record->outputFieldIndex);  // -1 for none
    // A prefix is put back only for inputs after the first, and only where a name has really
    // changed. Given fields keep what removeTableNames left them.
    if (place >= fields.size() || record->inputIndex == 0 ||
        record->inputIndex == FieldMapObject::kGivenFields || nameOf(fields[place]) == before[place])
      continue;
    // In "LEFT_zones.NAME" the first underscore is at 4, so five characters, "LEFT_", are kept and
    // go before the bare name.
    const String name = before[place].Left(before[place].Find(L'_') + 1) + nameOf(fields[place]);
    query<IFieldEdit>(fields[place])->put_Name(name);
    query<IFieldEdit>(fields[place])->put_AliasName(name);
  }
}

// Leaves room for a number, so that long names that begin alike stay apart.
void shortenNames(IFields* output, std::int32_t longest) {
  // A limit of 32 leaves 28 characters of the name, and four for an underscore and up to three
  // digits. A name of 30 characters at position 12 becomes its first 28 and "_12", 31 in all.
  const std::int32_t length = longest - 4;
  std::int32_t position = 0;
  for (const ComPtr<IField>& field : fieldsIn(output)) {
    const String name = nameOf(field);
    if (name.GetLength() > length) {
      query<IFieldEdit>(field)->put_Name(String::formatted(L"%s_%d", name.Left(length), position));
    }
    // Fields that are not cut count too, so the number is the field's place in the output and no
    // two cut names share one.
    ++position;
  }
}

void fitToPld(IField* field) {
  const auto edit = query<IFieldEdit>(field);
  std::int32_t precision = 0, scale = 0;
  field->get_Precision(&precision);
  field->get_Scale(&scale);
  // Only small doubles are widened: 8 and 3 become 38 and 8, and so do 0 and 0, where nothing is
  // stated. A precision of 9 or a scale of 4 leaves the field alone.
  if (edit && typeOf(field) == qiroFieldTypeDouble && precision <= 8 && scale <= 3) {
    edit->put_Precision(38);
    edit->put_Scale(8);
  }
  ComPtr<IRasterDef> raster;
  // Starting from true means that a definition which cannot say whether it is managed is not
  // changed.
  VARIANT_BOOL managed = VARIANT_TRUE;
  if (typeOf(field) != qiroFieldTypeRaster || FAILED(field->get_RasterDef(raster.out())) || !raster) return;
  if (SUCCEEDED(raster->get_IsManaged(&managed)) && !managed) raster->put_IsManaged(VARIANT_TRUE);
}

// Names that the target takes; the records learn them, and the words that were shown are kept. `wanted`: the names before
// any of them was shortened.
HRESULT validateNames(const Target& target, const std::vector<String>& wanted, IFields* generated,
                      GPFunctionBase::FieldMap& records, IFields** fields) {
  // This renames the generated fields before the checker sees them, so the checker works on names
  // already in the shapefile manner.
  if (target.shapefile) nameLikeShapefiles(generated);
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  ComPtr<IFields> valid;
  if (!checker) return E_FAIL;
  // The checker must know the workspace before Validate, since the names are to fit that
  // workspace.
  RETURN_IF_FAILED(checker->putref_ValidateWorkspace(target.workspace.get()));
  // Kept until the end, so that a success code other than S_OK also reaches the caller.
  const HRESULT result = checker->Validate(generated, nullptr, valid.out());
  RETURN_IF_FAILED(result);
  // Old and new fields are paired by place, not by name, because the names are what may have
  // changed. The loop ends with the shorter list.
  const auto before = fieldsIn(generated), after = fieldsIn(valid);
  for (std::size_t i = 0; i < after.size() && i < before.size(); ++i) {
    const String name = nameOf(after[i]), alias = aliasOf(before[i].get());
    // The alias comes from the field before validation, so a changed name still shows its former
    // words. An alias that differs from the name only in case is not set.
    if (name.CompareNoCase(alias) != 0) query<IFieldEdit>(after[i])->put_AliasName(alias);
    if (target.pld) fitToPld(after[i].get());
    for (FieldMapObject* record : records) {
      // Several records may point at one output field, as when inputs share it, so the search goes
      // on after a match.
      if (!record || record->outputFieldIndex != static_cast<std::int32_t>(i)) continue;
      // `wanted` must have a name for each generated field. GenerateFields takes it from the same
      // list, and shortenNames renames fields without moving them.
      record->wantedFieldName = wanted[i];
      record->outputFieldName = name;
    }
  }
  valid.copyTo(fields);
  return result;
}

}  // namespace

// Inputs come first, then the extra table, then given fields; after that names are stripped, cut
// and validated in this order. Records are filled along the way and get their final names last.
// `kind` goes on without its sign: a negative one only turns off the cutting of names.
HRESULT GPFunctionBase::GenerateFields(IGPUtilities*, IGPEnvironmentManager* environments, GP_ATTRIBUTES mode,
                                       std::int32_t listedCount, const std::int32_t* listed, IArray* inputs,
                                       IArray* fieldInfos, ITable* extra, IGPFieldInfo* extraInfo,
                                       IDatasetName* output, IFields* given, IFields** fields,
                                       FieldMap& records, std::int32_t kind, bool keepRepresentationFields) {
  if (!fields) return E_POINTER;
  *fields = nullptr;
  Target target;
  RETURN_IF_FAILED(findTarget(output, inputs, target));
  const auto generated = create<IFields>(CLSID_Fields);
  // The same object seen through another interface: what is added through `edit` is counted and
  // read through `generated`.
  const auto edit = query<IFieldsEdit>(generated);
  if (!edit) return E_FAIL;

  bool fromCoverage = false;
  // The number of tables that earlier inputs brought, a join counting with all of its tables. It
  // is where the ranks of the next input begin.
  std::size_t tables = 0;
  const auto addInput = [&](const ComPtr<ITable>& table, IGPFieldInfo* info, std::int32_t index) -> HRESULT {
    ComPtr<IWorkspace> workspace;
    const auto dataset = query<IDataset>(table);
    // An input without a dataset or workspace is passed over without an error. It adds no fields
    // and no tables to the count.
    if (!dataset || FAILED(GetLeftMostWS(dataset.get(), workspace.out())) || !workspace) return S_OK;
    // One such input is enough: the flag stays set for the inputs after it and changes how
    // removeTables treats the whole output.
    fromCoverage = fromCoverage || IsWorkspaceMarnet(dataset.get());
    // Both counts must be taken before the fields are added, as they mark where this input's own
    // fields and records begin.
    const std::int32_t before = countOf(generated.get()), recordsBefore = records.GetCount();
    RETURN_IF_FAILED(AddAdditionalFields(table.get(), info, edit.get(), index, mode, listedCount, listed,
                                         records, std::abs(kind), toVariantBool(target.directory),
                                         toVariantBool(target.shapefile), toVariantBool(target.pld),
                                         keepRepresentationFields));
    rankTables(records, recordsBefore, table.get(), tables);
    // Added only after ranking. If the first input joins two tables, its records have ranks 0 and
    // 1, and the second input starts at 2.
    tables += tablesIn(table).size();
    return isShapefileWorkspace(workspace.get()) ? countDecimals(generated.get(), before) : S_OK;
  };
  // In this mode neither the inputs nor the extra table give fields; only `given` does.
  if (mode != GP_GIVEN_FIELDS) {
    for (std::int32_t i = 0, count = qiro::countOf(inputs); i < count; ++i) {
      RETURN_IF_FAILED(
          addInput(elementAt<ITable>(inputs, i), elementAt<IGPFieldInfo>(fieldInfos, i).get(), i));
    }
    if (extra) RETURN_IF_FAILED(addInput(extra, extraInfo, FieldMapObject::kExtraTable));
  }
  // The boundary between fields from tables and given ones; removeTables needs it.
  const std::int32_t firstGiven = countOf(generated.get());
  if (given) {
    // There is no table behind given fields, hence no shape field, table name or raster field.
    // They may be null wherever the target is not a directory.
    RETURN_IF_FAILED(AddAdditionalFields2(given, nullptr, nullptr, nullptr, -1, edit.get(),
                                          FieldMapObject::kGivenFields, GP_GIVEN_FIELDS, listedCount, listed,
                                          records, std::abs(kind), toVariantBool(!target.directory),
                                          toVariantBool(target.directory), toVariantBool(target.shapefile),
                                          toVariantBool(target.pld), nullptr, true));
  }

  if (!GetBooleanEnv(environments, GPEnvConstants::c_qualifiedFieldNames))
    removeTables(generated.get(), records, mode, firstGiven, fromCoverage);
  // Taken after the table names are gone but before names are cut, because the records keep these
  // full names beside the final ones.
  const std::vector<String> wanted = namesIn(generated.get());
  // Where a workspace says how long they may be, the field checker keeps to it, by names that Append finds again.
  if (!target.longestFieldName && kind >= 0) shortenNames(generated.get(), 32);
  return validateNames(target, wanted, generated.get(), records, fields);
}

// Reads from the table what AddAdditionalFields2 cannot see in a bare field list: its shape field,
// table name, raster field and workspace. A missing table adds nothing and is no error. Afterwards
// only the fields added here are revisited.
HRESULT GPFunctionBase::AddAdditionalFields(ITable* input, IGPFieldInfo* fieldInfo, IFieldsEdit* output,
                                            std::int32_t inputIndex, GP_ATTRIBUTES mode,
                                            std::int32_t listedCount, const std::int32_t* listed,
                                            FieldMap& records, std::int32_t kind,
                                            VARIANT_BOOL targetIsDirectory, VARIANT_BOOL targetIsShapefile,
                                            VARIANT_BOOL targetIsPld, bool keepRepresentationFields) {
  if (!input) return S_OK;
  const auto dataset = query<IDataset>(input);
  const auto featureClass = query<IFeatureClass>(input);
  ComPtr<IWorkspace> workspace;
  BString name, shapeField;
  if (dataset) dataset->get_Name(name.out());
  if (dataset) GetLeftMostWS(dataset.get(), workspace.out());
  if (featureClass) featureClass->get_ShapeFieldName(shapeField.out());
  // Stays -1 for a table that is no raster catalog.
  std::int32_t rasterField = -1;
  if (const auto catalog = query<IRasterCatalog>(input)) catalog->get_RasterFieldIndex(&rasterField);
  // What a file does not say about its rows must not keep a database from taking them. Those of the first input may have no
  // partner in others.
  const bool makeNullable =
      !targetIsDirectory && (inputIndex != 0 || !workspace || isDirectory(workspace.get()));
  const auto made = query<IFields>(output);
  // Remembered so that the loop at the end leaves the fields of earlier inputs alone.
  const std::int32_t first = countOf(made.get());
  RETURN_IF_FAILED(AddAdditionalFields2(
      fieldsOf(input).get(), fieldInfo, shapeField, tablePart(workspace.get(), name.c_str()), rasterField,
      output, inputIndex, mode, listedCount, listed, records, kind, toVariantBool(makeNullable),
      targetIsDirectory, targetIsShapefile, targetIsPld, featureClass.get(), keepRepresentationFields));
  // "infinity" is a date on a server, and nowhere else. On servers rows may go into an older output, which would refuse all.
  auto type = qiroFileSystemWorkspace;
  // For the excluded target, or without a workspace, the type stays that of a file system, and the
  // loop below does not run.
  if (workspace && !targetIsPld) workspace->get_Type(&type);
  for (std::int32_t i = first; type == qiroRemoteDatabaseWorkspace && i < countOf(made.get()); ++i) {
    ComPtr<IField> field;
    RETURN_IF_FAILED(made->get_Field(i, field.out()));
    if (typeOf(field) == qiroFieldTypeDate) query<IFieldEdit>(field)->put_IsNullable(VARIANT_TRUE);
  }
  return S_OK;
}

// The result starts as the description's own fields. Optional ones that `fields` lacks are
// dropped, and then the fields still missing are added behind them. The order is therefore the
// description's first, not the caller's.
HRESULT GPFunctionBase::MergeFieldsWithRequiredFields(IFields* fields, GUID classDescription,
                                                      IFields** merged) {
  if (!merged) return E_POINTER;
  *merged = nullptr;
  const auto description = create<IObjectClassDescription>(classDescription);
  ComPtr<IFields> required;
  if (!description || FAILED(description->get_RequiredFields(required.out()))) return E_FAIL;
  const auto edit = query<IFieldsEdit>(required);
  if (!edit) return E_FAIL;
  for (const ComPtr<IField>& field : fieldsIn(required)) {
    // A field that cannot say whether it is required counts as optional.
    VARIANT_BOOL isRequired = VARIANT_FALSE;
    field->get_Required(&isRequired);
    if (!isRequired && findField(fields, nameOf(field)) < 0) edit->DeleteField(field.get());
  }
  // Read after the deletions, so that a match below is a field that is still in the result.
  const auto kept = fieldsIn(required);
  // There is one shape field and one id field, whatever they are called.
  const auto isSame = [](const ComPtr<IField>& a, const ComPtr<IField>& b) {
    const qiroFieldType type = typeOf(a);
    return nameOf(a).CompareNoCase(nameOf(b)) == 0 ||
           (type == typeOf(b) && (type == qiroFieldTypeGeometry || type == qiroFieldTypeOID));
  };
  for (const ComPtr<IField>& field : fieldsIn(fields)) {
    const auto match = std::ranges::find_if(kept, [&](const auto& each) { return isSame(each, field); });
    if (match == kept.end()) {
      RETURN_IF_FAILED(edit->AddField(field.get()));
    } else if (typeOf(field) == qiroFieldTypeGeometry) {
      // The caller's shape field is copied over the description's one, so its name and geometry
      // definition win while the place stays. Other matches keep the description's version: an id
      // field "FID" matched with "OBJECTID" remains "OBJECTID".
      RETURN_IF_FAILED(query<IClone>(*match)->Assign(query<IClone>(field).get()));
    }
  }
  return required.copyTo(merged);
}

}  // namespace qiro
