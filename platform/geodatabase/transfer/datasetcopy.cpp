/*
 * Copies one table or feature class into a workspace: its fields are fitted to the target, the
 * table is made, and then rows, indexes and attachments follow. The source's fields are kept in
 * two lists, one that the copy is made with and one that still has the source's places, since
 * names may change and fields may stay behind; names, shape field and rows are all paired by the
 * second. The work runs in a transaction where the target has them, and otherwise the unfinished
 * table is deleted. copyTable is the way in and tries a second time, with nullable fields, when
 * the target refuses a missing value.
 */
#include "platform/geodatabase/datasetcopy.h"

#include <map>
#include <optional>
#include <vector>

#include "platform/com/answer.h"
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/losses.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/domaincopy.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/inventory.h"
#include "platform/geodatabase/lateindexes.h"
#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/geodatabase/slowcaller.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/transaction.h"
#include "platform/geodatabase/transfer/attachmentcopy.h"
#include "platform/geodatabase/transfer/copiedrows.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/geometry/spatialreference.h"
#include "platform/geometry/spatialreferenceenvironment.h"
#include "platform/text/errortext.h"

namespace qiro {
namespace {

// A list of its own, so that callers can go by index and walk the fields while they change them.
std::vector<ComPtr<IField>> fieldsIn(IFields& fields) {
  std::vector<ComPtr<IField>> result;
  for (const ComPtr<IField>& field : elementsOf(&fields)) result.push_back(field);
  return result;
}

// The fields that a copy is made with, and the same by the places of the source's: those that stay behind
// have no name.
struct FieldsOfCopy {
  ComPtr<IFields> made, byPlace;
};

// The checker may rename fields for the target. When it gives back no list, the fields are taken
// as they are.
ComPtr<IFields> correctedFor(IWorkspace& target, const ComPtr<IFields>& fields) {
  ComPtr<IFields> corrected;
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  if (!checker) throw E_FAIL;
  check(checker->putref_ValidateWorkspace(&target));
  check(checker->Validate(fields.get(), nullptr, corrected.out()));
  return corrected ? corrected : fields;
}

ComPtr<IFields> listOf(const std::vector<ComPtr<IField>>& fields) {
  const auto list = create<IFieldsEdit>(CLSID_Fields);
  if (!list) throw E_FAIL;
  for (const ComPtr<IField>& field : fields) check(list->AddField(field.get()));
  return query<IFields>(list);
}

// With the names that the caller gives; null for one that stays behind.
ComPtr<IField> wantedField(const ComPtr<IField>& field, const CopyOptions& options) {
  // All changes go to a clone, for the field still belongs to the source's table.
  const auto copy = cloneOf(field);
  const auto edit = query<IFieldEdit>(copy);
  BString name;
  auto type = qiroFieldTypeString;
  std::int32_t length = 0;
  check(field->get_Name(name.out()));
  check(field->get_Type(&type));
  check(field->get_Length(&length));
  if (options.nameInCopy) {
    const std::wstring wanted = options.nameInCopy(std::wstring(name.view()));
    // An empty answer from the caller means that the field stays behind. Ids and shapes cannot be
    // dropped this way: for them the empty answer is ignored and the old name stays.
    if (wanted.empty() && type != qiroFieldTypeOID && type != qiroFieldTypeGeometry) return nullptr;
    if (!wanted.empty()) check(edit->put_Name(wanted.c_str()));
  }
  // With a longestText of 255, a text field of 1000 becomes 255 and one of 100 keeps its length.
  // Zero sets no limit.
  if (type == qiroFieldTypeString && options.longestText > 0 && length > options.longestText)
    check(edit->put_Length(options.longestText));
  // Set on the second try of copyTable, when a value turned out to be missing in a field that
  // allows none.
  if (options.mayLackValues && type != qiroFieldTypeOID) check(edit->put_IsNullable(VARIANT_TRUE));
  return copy;
}

// Decides which fields go and pairs them with the source's. If the source has ID, Blob and Name
// and the target takes no Blob, then made holds ID and Name, while byPlace holds ID, a field
// without a name, and Name.
FieldsOfCopy fieldsFor(ITable& source, IWorkspace& target, const CopyOptions& options) {
  ComPtr<IFields> fields;
  std::vector<ComPtr<IField>> byPlace, wanted;
  BString shape;
  check(source.get_Fields(fields.out()));
  if (const auto features = query<IFeatureClass>(&source)) check(features->get_ShapeFieldName(shape.out()));
  auto* const own = dynamic_cast<WorkspaceObject*>(&target);
  for (const ComPtr<IField>& field : fieldsIn(*fields)) {
    const store::FieldInfo info = infoOf(field.get());
    // Points made from coordinates in a table of features have the shapes of those beside them.
    const bool isOtherShape =
        info.type == qiroFieldTypeGeometry && !shape.IsEmpty() && !equalNoCase(info.name, shape.view());
    // Only a workspace of this library can say beforehand what it takes. For others, every field
    // that is not a second geometry is tried.
    const bool fits = !isOtherShape && (!own || own->store().takes(info));
    byPlace.push_back(fits ? wantedField(field, options) : nullptr);
    if (byPlace.back()) wanted.push_back(byPlace.back());
  }
  const ComPtr<IFields> made = correctedFor(target, listOf(wanted));
  for (const ComPtr<IField>& field : fieldsIn(*made)) {
    ComPtr<IDomain> domain;
    const auto edit = query<IFieldEdit>(field);
    const auto domains = query<IWorkspaceDomains>(&target);
    // The field still points to a domain of the source's workspace. It is replaced by one that
    // belongs to the target, or removed where the target has no domains.
    check(field->get_Domain(domain.out()));
    const store::FieldInfo& info = infoOf(field.get());
    if (info.computed && info.type != qiroFieldTypeOID)
      check(edit->put_Editable(VARIANT_TRUE));  // values like others
    if (domain) check(edit->putref_Domain(domains ? domainIn(*domains, domain).get() : nullptr));
  }
  const auto corrected = fieldsIn(*made);
  std::size_t i = 0;
  // The corrected fields are dealt out in order to the places that were not dropped. This needs
  // the checker to keep the number and the order of the fields. The nameless field holds the place
  // of one that stays behind, so that later places do not shift.
  for (ComPtr<IField>& field : byPlace) field = field ? corrected[i++] : create<IField>(CLSID_Field);
  return {made, listOf(byPlace)};
}

// The field is a copy already; its definition is shared with the source until here.
template <class Change>
void changeDefinition(IField& field, Change change) {
  ComPtr<IGeometryDef> definition;
  check(field.get_GeometryDef(definition.out()));
  const auto own = cloneOf(definition);
  const auto edit = query<IGeometryDefEdit>(own);
  // Without an editable definition there is nothing to change, and the field stays as it is.
  if (!edit) return;
  check(change(*edit));
  check(query<IFieldEdit>(&field)->putref_GeometryDef(own.get()));
}

// All classes of a feature dataset have its system.
ComPtr<ISpatialReference> referenceOfCopy(IFeatureClass& source, const CopyOptions& options) {
  // Null means that the field keeps the system it has. The feature dataset comes first, if its
  // system is known; then the reference that the caller asked for.
  ComPtr<ISpatialReference> reference;
  if (const auto dataset = query<IGeoDataset>(options.dataset))
    check(dataset->get_SpatialReference(reference.out()));
  if (reference && !query<IUnknownCoordinateSystem>(reference)) return reference;
  if (!options.reference) return nullptr;
  ComPtr<ISpatialReference> own;
  check(query<IGeoDataset>(&source)->get_SpatialReference(own.out()));
  // A clone, because the heights of the source are put into it and the caller's reference serves
  // other copies too.
  reference = cloneOf(ComPtr<ISpatialReference>(options.reference));
  takeHeightsOf(own.get(), reference.get());
  return reference;
}

// Found by its place: its name may have been corrected. It has the system and the kind of shapes that the copy gets.
ComPtr<IField> shapeFieldOfCopy(IFeatureClass& source, const FieldsOfCopy& fields, IWorkspace& target,
                                const CopyOptions& options) {
  BString name;
  std::int32_t place = -1;
  ComPtr<IField> field;
  check(source.get_ShapeFieldName(name.out()));
  // The place is that in the source, so it fits byPlace and not made. If the shape is the source's
  // field 2 and field 1 stays behind, the shape is at 2 in byPlace but at 1 in made.
  check(source.FindField(name, &place));
  check(fields.byPlace->get_Field(place, field.out()));
  if (const auto reference = referenceOfCopy(source, options)) {
    changeDefinition(*field, [&](IGeometryDefEdit& definition) {
      return definition.putref_SpatialReference(reference.get());
    });
  }
  VARIANT_BOOL ofFiles = VARIANT_FALSE;
  auto kind = qiroGeometryNull;
  target.IsDirectory(&ofFiles);
  check(source.get_ShapeType(&kind));
  // Folders need one of the four kinds that isKindOfFiles knows. For a class that declares
  // another, the rows are looked at for a kind that fits.
  if (ofFiles && !isKindOfFiles(kind)) {
    changeDefinition(*field, [&](IGeometryDefEdit& definition) {
      return definition.put_GeometryType(kindOfShapes(source));
    });
  }
  return field;
}

ComPtr<ITable> createLike(ITable& source, const FieldsOfCopy& fieldsOfCopy, const std::wstring& name,
                          IWorkspace& target, const CopyOptions& options) {
  const ComPtr<IFields>& fields = fieldsOfCopy.made;
  const auto workspace = query<IFeatureWorkspace>(&target);
  if (!workspace) throw Failure{E_INVALIDARG, L"The workspace cannot hold tables."};
  ComPtr<IUID> rowClass, extension;
  source.get_CLSID(rowClass.out());
  source.get_EXTCLSID(extension.out());

  const auto features = query<IFeatureClass>(&source);
  // A plain table goes into the workspace itself, even when a feature dataset is given: only
  // feature classes can stand in one.
  if (!features) {
    ComPtr<ITable> table;
    check(workspace->CreateTable(name.c_str(), fields.get(), rowClass.get(), extension.get(), L"",
                                 table.out()));
    return table;
  }
  BString shapeName;
  qiroFeatureType type = qiroFTSimple;
  ComPtr<IFeatureClass> copy;
  // This does more than ask for the name: it also settles the system and the kind of shapes in the
  // field's definition, and so must come before the class is made.
  check(shapeFieldOfCopy(*features, fieldsOfCopy, target, options)->get_Name(shapeName.out()));
  check(features->get_FeatureType(&type));
  check(options.dataset
            ? options.dataset->CreateFeatureClass(name.c_str(), fields.get(), rowClass.get(), extension.get(),
                                                  type, shapeName, L"", copy.out())
            : workspace->CreateFeatureClass(name.c_str(), fields.get(), rowClass.get(), extension.get(), type,
                                            shapeName, L"", copy.out()));
  return query<ITable>(copy);
}

// A feature class would be left of a raster catalog, without its rasters.
void refuseCatalog(ITable& source, IWorkspace& target) {
  qiroDatasetType type = qiroDTTable;
  const auto dataset = query<IDataset>(&source);
  auto* const own = dynamic_cast<WorkspaceObject*>(&target);
  // A source that is no dataset keeps the default type and passes. The check runs before the
  // transaction begins, so a refusal leaves nothing to undo.
  if (dataset) check(dataset->get_Type(&type));
  if (type == qiroDTRasterCatalog && !(own && own->takesRasterCatalogs()))
    throw Failure{E_NOTIMPL, L"'" + datasetNameOf(&source) + L"' is a raster catalog: '" +
                                 datasetNameOf(&target) + L"' takes none."};
}

// Where indexes come late, that of a large table does not: its rows would be read again for it.
bool isIndexDue(ITable& source, IWorkspace& target) {
  // A source that is no table of this library cannot tell its size and counts as large.
  auto* const from = dynamic_cast<TableObject*>(&source);
  return LateIndexes::areLate(target) && !(from && from->store().isSmall());
}

// The same for whoever asked: ids and shapes are called as the copy calls them.
void tellNames(NamesInCopy& told, ITable& copy, ITable& source, const NameInCopy& nameInCopy) {
  // The target may give its own names to the id and shape fields, so these are asked of the copy.
  // The rest come from nameInCopy, where an empty name stands for a field that stayed behind.
  ComPtr<IFields> fields;
  check(source.get_Fields(fields.out()));
  for (const ComPtr<IField>& field : fieldsIn(*fields)) {
    BString name, own;
    auto type = qiroFieldTypeString;
    check(field->get_Name(name.out()));
    check(field->get_Type(&type));
    const auto features = query<IFeatureClass>(&copy);
    if (type == qiroFieldTypeOID) check(copy.get_OIDFieldName(own.out()));
    if (type == qiroFieldTypeGeometry && features) check(features->get_ShapeFieldName(own.out()));
    const std::wstring before(name.view());
    told.fields.emplace_back(before, own.IsEmpty() ? nameInCopy(before) : std::wstring(own.view()));
  }
}

// Fields are paired by their places: their names may have been corrected.
NameInCopy namesIn(ITable& copy, ITable& source, IFields& corrected) {
  ComPtr<IFields> fields;
  check(source.get_Fields(fields.out()));
  // Two maps, because a source may have both Name and NAME. The exact one keeps them apart; the
  // other serves callers who write name, and there the later field wins.
  std::map<std::wstring, std::wstring> exact;  // a server's names may differ in letter case alone
  std::map<String, std::wstring, LessNoCase> names;
  const auto before = fieldsIn(*fields), after = fieldsIn(corrected);
  for (std::size_t i = 0; i < before.size(); ++i) {
    BString from, to;
    std::int32_t place = -1;
    check(before[i]->get_Name(from.out()));
    check(after[i]->get_Name(to.out()));
    check(copy.FindField(to, &place));
    // Only fields that the finished table really has are entered. For all others the function
    // returned below answers with an empty name.
    if (place >= 0 && !to.IsEmpty())
      names[String(from.view())] = exact[std::wstring(from.view())] = std::wstring(to.view());
  }
  return [exact = std::move(exact), names = std::move(names)](const std::wstring& field) {
    if (const auto same = exact.find(field); same != exact.end()) return same->second;
    const auto found = names.find(String(field));
    return found == names.end() ? std::wstring() : found->second;
  };
}

}  // namespace

// An exact match wins wherever it stands. With Name before NAME, asking for NAME passes over the
// first and returns the second, while name gets the first. Null means that the field is unknown,
// an empty string that it has no counterpart. The pointer leads into fields and holds only while
// they do not change.
const std::wstring* NamesInCopy::find(std::wstring_view field) const {
  const std::wstring* found = nullptr;
  for (const auto& [before, now] : fields) {
    if (before == field) return &now;
    if (!found && equalNoCase(before, field)) found = &now;
  }
  return found;
}

bool isKindOfFiles(qiroGeometryType type) {
  return type == qiroGeometryPoint || type == qiroGeometryMultipoint || type == qiroGeometryPolyline ||
         type == qiroGeometryPolygon;
}

// Reads rows until one has a shape of a kind that files know, and that one decides for the whole
// class. Shapes that cannot be read are passed over. An empty class, or one without a fitting
// shape, counts as points.
qiroGeometryType kindOfShapes(IFeatureClass& featureClass) {
  const Losses asCopied(L"", [](const std::wstring&) {});  // a look alone loses nothing
  const KeptError quiet;
  const ReadsOn readsOn;
  ComPtr<IFeatureCursor> cursor;
  ComPtr<IFeature> feature;
  featureClass.Search(nullptr, VARIANT_TRUE, cursor.out());
  while (cursor && cursor->NextFeature(feature.out()) == S_OK) {
    ComPtr<IGeometry> shape;
    auto type = qiroGeometryNull;
    if (SUCCEEDED(feature->get_Shape(shape.out())) && shape) shape->get_GeometryType(&type);
    if (isKindOfFiles(type)) return type;
  }
  return qiroGeometryPoint;
}

namespace {

ComPtr<ITable> copyOnce(ITable& source, std::wstring_view name, IWorkspace& target,
                        const CopyOptions& options) {
  ComPtr<ITable> copy;
  refuseCatalog(source, target);
  Inventory inventory(source);
  if (options.noteInCopy) inventory.changeNotes(options.noteInCopy);
  Losses losses(datasetNameOf(&source));
  inTransaction(&target, [&] {
    const FieldsOfCopy fields = fieldsFor(source, target, options);
    {
      // Lives only while the table is made, so that the choice for this one table does not reach
      // the steps that follow.
      std::optional<LateIndexes> atOnce;
      if (isIndexDue(source, target)) atOnce.emplace(target, false);
      copy = createLike(source, fields, std::wstring(name), target, options);
    }
    // From here on the table exists, and a failure has to remove it again.
    try {
      const NameInCopy nameInCopy = namesIn(*copy, source, *fields.byPlace);
      // Only when the caller gave no names of its own does the inventory hear how the fields are
      // called now.
      if (!options.nameInCopy) inventory.tellFields(nameInCopy);
      if (options.namesInCopy) tellNames(*options.namesInCopy, *copy, source, nameInCopy);
      inventory.offerTo(*copy, nameInCopy);  // the rows of a raster catalog go by what it keeps
      if (options.beforeRows) options.beforeRows(*copy);
      if (!options.schemaOnly) {
        copyRows(source, *copy,
                 {.filter = options.filter,
                  .fields = fields.byPlace.get(),
                  .mayLoseShapes = options.mayLoseShapes,
                  .keepRowIds = options.keepRowIds});
      }
      // Comes after the rows, so that they are not entered into these indexes one by one.
      inventory.offerIndexesTo(*copy, nameInCopy);
      copyAttachments(source, *copy, options.schemaOnly, options.filter != nullptr);
    } catch (...) {
      // Folders have no transactions.
      if (!query<IWorkspaceTransaction>(&target)) query<IDataset>(copy)->Delete();
      throw;
    }
  });
  // Reached only when the transaction has ended well; an exception passes it by.
  losses.done();
  return copy;
}

}  // namespace

ComPtr<ITable> copyTable(ITable& source, std::wstring_view name, IWorkspace& target,
                         const CopyOptions& options) {
  try {
    return copyOnce(source, name, target, options);
  } catch (...) {
    // Only a refused missing value is worth another try, and only once: if the fields were
    // nullable already, the failure goes on to the caller. The first table is gone by then,
    // through the transaction or the deletion in copyOnce, so its name is free again. A caller's
    // beforeRows may therefore be called for two tables.
    if (options.mayLackValues || answerException() != GDB_E_FIELD_NOT_NULLABLE) throw;
    takeErrorText();  // a value is none in the copy
  }
  CopyOptions withGaps = options;
  withGaps.mayLackValues = true;
  return copyOnce(source, name, target, withGaps);
}

}  // namespace qiro
