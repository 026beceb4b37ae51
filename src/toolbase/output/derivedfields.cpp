// The fields of an output that does not exist yet, from the descriptions of its inputs: what GenerateFields
// will make of the inputs themselves, told while the tool is validated. There are no records here, and
// nothing is said about fields that are left out.
#include <algorithm>

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/joinedtable.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/fieldlists.h"
#include "src/outputs/workspaces.h"
#include "src/toolbase/output/fieldinforeader.h"

namespace qiro {
namespace {

using namespace outputs;

// One input on its way into the list of the output.
struct Description {
  // Tells for a field whether it is visible and what it is renamed to. It tests false when an
  // input has no field info, and its fields then keep their names.
  FieldInfoReader info;
  String idCarrier;  // the field that will tell the ids of the rows; empty for none
  // Borrowed from the caller. It already holds the fields of earlier inputs, and add looks at them
  // before it appends.
  IFieldsEdit* output;
  // The place in the array of inputs, with 0 for the first; -1 marks the extra table and the given
  // fields, which are never treated as the first input.
  std::int32_t inputIndex;
  GP_ATTRIBUTES mode;
  std::int32_t listedCount;
  const std::int32_t* listed;
  // From 2 up the shape of the first input becomes a field of the output, at 3 its raster does
  // too; below 2 shapes are dropped.
  std::int32_t kind;

  void add(IFields* input) const;

 private:
  // Decides about plain attributes; ids, shapes and rasters of the output itself are settled in
  // add. GP_ALL and GP_NO_FID take the attributes of each input, so input 2 passes under GP_ALL.
  // The other modes look at input 0 alone: GP_ONLY_FID takes nothing from it, and GP_LISTED_FIELDS
  // takes the positions that are listed.
  bool isCandidate(std::int32_t position) const {
    if (mode == GP_ALL || mode == GP_NO_FID) return true;
    return inputIndex == 0 && mode != GP_ONLY_FID &&
           (mode != GP_LISTED_FIELDS || GPFunctionBase::TestFieldIndex(listedCount, listed, position));
  }
  void addAttribute(const ComPtr<IField>& field, const ComPtr<IField>& first) const {
    // No entry, or no field info at all, gives -1, and the field goes in under the name it has. An
    // entry can hide or rename it.
    const std::int32_t entry = info ? info.find(field.get(), first.get()) : -1;
    if (entry >= 0) {
      const FieldInfoReader::Entry seen = info.entry(entry);
      // An empty new name counts as hidden.
      if (!seen.visible || seen.newName.IsEmpty()) return;
      query<IFieldEdit>(field)->put_Name(seen.newName);
    }
    output->AddField(field.get());
  }
  void addIdCarrier() const {
    // These modes want no carrier. The test comes before the field is created, so nothing is made
    // in vain; a field that cannot be created is passed over in the same way.
    const bool without = mode == GP_FIRST_INPUT_NO_FID || mode == GP_NO_FID || mode == GP_LISTED_FIELDS ||
                         mode == GP_FIELD_MAPPING;
    const auto field = idCarrier.IsEmpty() || without ? nullptr : create<IFieldEdit>(CLSID_Field);
    if (!field) return;
    field->put_Name(idCarrier);
    // A plain integer and not an object id, because a table has one id field of its own and the
    // ids of several inputs must stand beside it.
    field->put_Type(qiroFieldTypeInteger);
    field->put_IsNullable(VARIANT_TRUE);
    output->AddField(query<IField>(field).get());
  }
};

// The fields of a join, also in a description that was stored and has forgotten which part of "lots.NAME" is the table's:
// in joins even ids have one.
std::vector<ComPtr<IField>> fieldsDescribedBy(IFields* input) {
  auto fields = fieldsIn(input);
  // A shape may go without a table name, so it does not speak against a join.
  const auto isJoined = [](const auto& field) {
    return typeOf(field) == qiroFieldTypeGeometry || nameOf(field).Find(L'.') >= 0;
  };
  const auto id =
      std::ranges::find(fields, qiroFieldTypeOID, [](const auto& field) { return typeOf(field); });
  // Without an id, or with one other field that has no dot, this is no join and the list goes back
  // untouched.
  if (id == fields.end() || !std::ranges::all_of(fields, isJoined)) return fields;
  // The id is known to have a dot here. From "lots.OBJECTID" the last dot is at 4, so the first
  // five characters, "lots.", are the prefix of the first table.
  const String first = nameOf(*id).Left(nameOf(*id).ReverseFind(L'.') + 1);
  for (auto& field : fields) {
    const String name = nameOf(field);
    // The known prefix goes first because a field's own name may hold a dot: "lots.a.b" gives 5
    // and so "a.b", where the last dot would leave "b". For "owners.CITY" the last dot is at 6, so
    // the name starts at 7.
    const int own = (name.StartsWithNoCase(first.view()) ? first.GetLength() : name.ReverseFind(L'.') + 1);
    // A shape without a dot gives 0 and stays as it is, and so does a field that still knows its
    // name in its own table.
    if (own == 0 || !nameInOwnTable(field.get()).IsEmpty()) continue;
    // The field belongs to the input's description, so the bare name is put on a copy.
    const auto bare = cloneOf(field);
    check(query<IFieldEdit>(bare)->put_Name(name.Mid(own)));
    // One less than the start of the bare name, to leave out the dot: "lots.NAME" becomes NAME of
    // the table "lots".
    field = fieldInJoin(bare.get(), name.Left(own - 1));
  }
  return fields;
}

void Description::add(IFields* input) const {
  const bool actsAsFirst = inputIndex == 0 || mode == GP_GIVEN_FIELDS;
  // Asked once, before this input adds anything. If an earlier input brought a raster, the rasters
  // of this one are kept out of the attributes; two rasters within one input do not affect each
  // other.
  const bool hadRaster = std::ranges::any_of(fieldsIn(query<IFields>(output)), [](const auto& field) {
    return typeOf(field) == qiroFieldTypeRaster;
  });
  // Raised at the top of each round, so that it counts ids and shapes too. The listed positions
  // are compared with this number, and skipping a kind of field must not shift it.
  std::int32_t position = -1;
  const auto fields = fieldsDescribedBy(input);
  for (const ComPtr<IField>& source : fields) {
    ++position;
    // Renaming below must not reach the description of the input, so the work is done on a copy.
    const auto field = cloneOf(source);
    if (const auto edit = query<IFieldEdit2>(field)) edit->put_KeepName(VARIANT_TRUE);
    const qiroFieldType type = typeOf(field);
    const bool isId = type == qiroFieldTypeOID, isShape = type == qiroFieldTypeGeometry;
    const bool ownRaster = type == qiroFieldTypeRaster && (kind == 3 || hadRaster);
    const bool ofOutputItself = isId || (isShape && kind >= 2) || (ownRaster && kind == 3);
    // With kind 2, input 0 gives its id and its shape here. Input 1 gives neither, and its id
    // leaves at most a carrier below.
    if (actsAsFirst && ofOutputItself) {
      const String own =
          nameInOwnTable(field.get());  // of a join's; there is one of them, whatever the settings say
      if (!own.IsEmpty()) query<IFieldEdit>(field)->put_Name(own);
      output->AddField(field.get());
    }
    // The id of the first input comes by here as well, after it was added above, so one id can
    // give two fields: the id of the output and the carrier "FID_lots". A shape matches neither
    // branch and is not added a second time.
    if (isId) {
      addIdCarrier();
    } else if (!isShape && !ownRaster && isCandidate(position)) {
      addAttribute(field, fields.front());
    }
  }
}

}  // namespace

// Builds the list in a fixed order: the inputs by index, the extra table, then the given fields.
// Names are adjusted on the finished list, and the field checker of the output's workspace has the
// last word. The first input that fails ends the call with *fields null.
HRESULT GPFunctionBase::GenerateDEFields(IGPUtilities*, IGPEnvironmentManager* environments,
                                         GP_ATTRIBUTES mode, std::int32_t listedCount,
                                         const std::int32_t* listed, IArray* inputs, IArray* fieldInfos,
                                         IDETable* extra, IGPFieldInfo* extraInfo, IDatasetName* output,
                                         IFields* given, IFields** fields, std::int32_t kind) {
  if (!output || !fields) return E_POINTER;
  *fields = nullptr;
  ComPtr<IWorkspace> workspace;
  // The output need not exist, but its workspace must open, because the rules for field names
  // depend on it.
  RETURN_IF_FAILED(openWorkspaceOf(output, workspace));
  const auto generated = create<IFields>(CLSID_Fields);
  const auto edit = query<IFieldsEdit>(generated);
  if (!edit) return E_FAIL;
  // In this mode the inputs and the extra table add nothing, and the list is made of the given
  // fields alone.
  if (mode != GP_GIVEN_FIELDS) {
    for (std::int32_t i = 0, count = qiro::countOf(inputs); i < count; ++i) {
      // The loop index is passed on as the input index, which is how input 0 comes to supply the
      // id and the shape.
      RETURN_IF_FAILED(AddAdditionalDEFields(elementAt<IDETable>(inputs, i).get(),
                                             elementAt<IGPFieldInfo>(fieldInfos, i).get(), edit.get(), i,
                                             mode, listedCount, listed, kind));
    }
    RETURN_IF_FAILED(
        AddAdditionalDEFields(extra, extraInfo, edit.get(), -1, mode, listedCount, listed, kind));
  }
  // Marks where the given fields begin, so it has to be counted before they are added.
  const std::int32_t firstGiven = countOf(generated.get());
  if (given) {
    // GP_ALL replaces the mode of the call, so that index -1 does not shut the attributes out.
    RETURN_IF_FAILED(AddAdditionalDEFields2(given, nullptr, nullptr, nullptr, edit.get(), -1, GP_ALL,
                                            listedCount, listed, kind));
  }
  // Table names go before the shapefile rules are applied, so that those rules see the names as
  // they will be. Without environments the names stay qualified.
  if (environments && !GetBooleanEnv(environments, GPEnvConstants::c_qualifiedFieldNames))
    removeTableNames(generated.get(), firstGiven, true);
  if (isShapefileWorkspace(workspace.get())) {
    nameLikeShapefiles(generated.get());
    cutLikeShapefiles(generated.get());
  }

  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  // A checker that is missing or does not take the workspace is no failure: the list is handed out
  // unchecked.
  if (!checker || FAILED(checker->putref_ValidateWorkspace(workspace.get()))) return generated.copyTo(fields);
  ComPtr<IFields> valid;
  RETURN_IF_FAILED(checker->Validate(generated.get(), nullptr, valid.out()));
  // The checker may succeed without giving a list; the generated one then stands.
  return (valid ? valid : generated).copyTo(fields);
}

HRESULT GPFunctionBase::AddAdditionalDEFields(IDETable* input, IGPFieldInfo* fieldInfo, IFieldsEdit* output,
                                              std::int32_t inputIndex, GP_ATTRIBUTES mode,
                                              std::int32_t listedCount, const std::int32_t* listed,
                                              std::int32_t kind) {
  const auto features = query<IDEFeatureClass>(input);
  // An input that is not described as a feature class adds no fields and is no error.
  if (!features) return S_OK;
  BString shapeField, name, path;
  ComPtr<IFields> fields;
  features->get_ShapeFieldName(shapeField.out());
  if (const auto element = query<IDataElement>(input))
    element->get_Name(name.out()), element->get_CatalogPath(path.out());
  input->get_Fields(fields.out());
  // On a server the owner stands before a dot, in a folder the ending behind it; elsewhere a dot belongs to the name.
  const String database = GPCatalogPath(path.c_str()).GetDatabase();
  const bool isOnServer = formatOf(database.view()).kind == DataFormatKind::connection;
  // On a server "gis.lots" gives "lots"; a name without a dot stays whole, since npos + 1 wraps
  // round to 0. In a folder "lots.shp" gives "lots". In other databases "lots.old" is kept as it
  // is. The carrier for "lots" is then "FID_lots".
  const String own = isOnServer           ? String(name.view().substr(name.view().rfind(L'.') + 1))
                     : database.IsEmpty() ? GPCatalogPath(name.c_str()).GetBaseName()
                                          : String(name.c_str());
  const String carrier = String::formatted(L"FID_%s", own);
  return AddAdditionalDEFields2(fields.get(), fieldInfo, shapeField, carrier, output, inputIndex, mode,
                                listedCount, listed, kind);
}

HRESULT GPFunctionBase::AddAdditionalDEFields2(IFields* inputFields, IGPFieldInfo* fieldInfo, const wchar_t*,
                                               const wchar_t* idCarrier, IFieldsEdit* output,
                                               std::int32_t inputIndex, GP_ATTRIBUTES mode,
                                               std::int32_t listedCount, const std::int32_t* listed,
                                               std::int32_t kind) {
  // Asked before the output, so a missing list succeeds even when there is nowhere to add to.
  if (!inputFields) return S_OK;
  if (!output) return E_POINTER;
  return answer([&] {
    // Built anew for each input and gone after the call; what passes from one input to the next is
    // the output list alone.
    Description{FieldInfoReader(fieldInfo), idCarrier, output, inputIndex, mode, listedCount, listed, kind}
        .add(inputFields);
  });
}

}  // namespace qiro
