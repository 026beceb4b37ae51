/*
 * Joins rasters to the rows of tables. A table with a raster field gets a RasterCatalog as a part,
 * which answers as a raster catalog only if a definition is kept for the table in the workspace.
 * The field holds a text that decides everything after it: a bare name is a file the geodatabase
 * owns, to be copied, released or dropped with its row, while a path with a slash is only referred
 * to. putCatalogItem writes raster and row together, openCatalogItem reads them back, and take
 * carries them from table to table.
 */
#include "platform/raster/catalogobject.h"

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/losses.h"
#include "platform/com/propertyset.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/transaction.h"

#include "platform/datafiles/ownfiles.h"
#include "platform/geometry/geometry.h"
#include "platform/os/filecopying.h"
#include "platform/os/files.h"
#include "platform/raster/analysisutil.h"
#include "platform/raster/datasetobject.h"
#include "platform/raster/rasterfiles.h"
#include "platform/raster/rasterutil.h"
#include "platform/raster/rasterworkspace.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

// What the raster field's definition says is kept beside the table.
constexpr wchar_t kKind[] = L"rastercatalog";
// keepDefinition writes these properties and get_RasterDef reads them, so a changed name would
// lose the definitions already kept.
constexpr wchar_t kManaged[] = L"Managed";
constexpr wchar_t kSystem[] = L"System";
constexpr wchar_t kNameField[] = L"NAME";

// The first field of rasters counts and further ones are passed over. Without one it is -1, which
// callers must test before they use it as an index.
std::int32_t rasterFieldOf(const store::TableInfo& table) {
  for (std::size_t index = 0; index < table.fields.size(); ++index) {
    if (table.fields[index].type == qiroFieldTypeRaster) return static_cast<std::int32_t>(index);
  }
  return -1;
}

// A raster field holds the name of a file of the geodatabase, or the path of a dataset elsewhere, as UTF-8.
bool isOutside(std::wstring_view text) { return text.find(L'/') != std::wstring_view::npos; }

// What it takes to open the raster of a row as a dataset: the workspace and the file name in it,
// and the catalog and row it belongs to.
struct RasterCatalogRow {
  ComPtr<IWorkspace> workspace;
  std::wstring raster;
  ComPtr<IRasterCatalog> catalog;
  std::int32_t id;
};

// A copy of a row's raster, with all that lies beside it.
std::wstring copiedFile(IWorkspace* workspace, const std::wstring& path) {
  RasterStore& store = rastersOf(workspace);
  const std::wstring copy = store.begin(L"", *rasterFormat(L"FGDBR"));
  // The new name is nobody's: looking for it would read the whole folder for each row.
  const std::size_t name = copy.rfind(L'/') + 1;
  // The source path is replaced by the new one and the endings stay: with a copy named "b7", the
  // file "/data/a1.x" beside the raster "/data/a1" becomes "b7.x".
  const std::filesystem::path folder = toSystemPath(copy.substr(0, name));
  const auto copyFile = [&](const std::wstring& file) {
    const std::error_code error =
        copyPlainFile(toSystemPath(file), folder / toUtf8(copy.substr(name) + file.substr(path.size())));
    // The error is handed on as the last error, from which the failure below takes its code and
    // text.
    setLastError(static_cast<std::uint32_t>(error.value()));
    return !error;
  };
  try {
    // Files that merely begin with the same letters belong to other rasters, so isOwnFile has to
    // agree as well.
    for (const std::wstring& file : filesOfRaster(path)) {
      if (file.starts_with(path) && (file == path || isOwnFile(path, file)) && !copyFile(file))
        throw Failure{lastErrorCode(),
                      L"The raster '" + file + L"' cannot be copied: " + errorText(lastError())};
    }
  } catch (...) {
    // One failed file ends the whole copy, and what was begun is dropped, so that no half of a
    // raster stays behind without a row.
    store.drop(copy);
    throw;
  }
  // Without the folder the name has no slash, which marks it as a file of the geodatabase for
  // isOutside.
  return copy.substr(name);
}

// The same from and to a server, where rasters are no files.
std::wstring copiedRaster(IWorkspace* workspace, const RasterCatalogRow& row) {
  ComPtr<IRaster> raster;
  // Opened as a dataset and saved anew by its cells, so neither side needs to have files.
  check(make<RasterDatasetObject>(row.workspace, row.raster, row.catalog, row.id)
            ->CreateFullRaster(raster.out()));
  return saveUnnamed(workspace, raster.get(), nullptr, nullptr);
}

// Empty for a raster that is lost: a copy goes on without it, and says so.
std::wstring importedRaster(IWorkspace* workspace, const std::wstring& path) {
  ComPtr<IRasterDataset> dataset;
  ComPtr<IRaster> raster;
  // Only the opening is forgiven. When saveUnnamed fails below, the error goes on to the caller
  // even if losses are heard.
  try {
    check(RasterUtil::OpenRasterDataset(path.c_str(), dataset.out()));
    check(dataset->CreateFullRaster(raster.out()));
  } catch (...) {
    // Unless someone listens for losses, a raster that does not open is an error like any other.
    if (!Losses::areHeard()) throw;
    answerException();
    Losses::missing({L"the raster '" + path + L"', which does not open"});
    return {};
  }
  return saveUnnamed(workspace, raster.get(), nullptr, nullptr);
}

// The side of a table that knows about its raster field. It has no reference count of its own: the
// calls of IUnknown go to the table, so both are one object to the outside and whoever holds the
// catalog holds the table.
class RasterCatalog final : public TablePart, public IRasterCatalog {
 public:
  explicit RasterCatalog(TableObject& table) : table_(table) {}
  HRESULT QueryInterface(REFIID id, void** out) override { return table_.QueryInterface(id, out); }
  ULONG AddRef() override { return table_.AddRef(); }
  ULONG Release() override { return table_.Release(); }
  void* ask(REFIID id) override {
    return id == IRasterCatalog::iid && isRasterCatalog() ? static_cast<IRasterCatalog*>(this) : nullptr;
  }

  // Other tables may have a field of rasters too.
  bool isRasterCatalog() override {
    // Only a yes is remembered. The definition is kept after the table is made, so a no may turn
    // into a yes and is looked up again each time. A lookup that fails counts as no.
    answer([&] { isCatalog_ = isCatalog_ || keptProperties(); });
    return isCatalog_;
  }
  // The index comes from the table's own info, so the fields must be in the same order here. The
  // table must have a raster field.
  void describe(std::vector<store::FieldInfo>& fields) override {
    ComPtr<IRasterDef> definition;
    check(get_RasterDef(definition.out()));
    fields.at(static_cast<std::size_t>(rasterFieldOf(*table_.info()))).raster = definition;
  }
  // Turns the raster value of a row in another table into one that holds good in this table. A
  // path elsewhere is imported by a managed catalog and otherwise stays. A bare name means nothing
  // outside its own geodatabase, so the raster is either copied or replaced by a path to the
  // source row.
  std::string take(TablePart& source, std::int64_t row, std::string_view value) override {
    const std::wstring text = fromUtf8(value);
    // Without a kept definition isManaged says yes, so isRasterCatalog is asked first: a plain
    // table with a raster field keeps its paths.
    if (isOutside(text))
      return isRasterCatalog() && isManaged() ? toUtf8(importedRaster(&table_.workspace(), text))
                                              : std::string(value);
    // The cast is not checked: the source has to be the part of a table with a raster field too.
    auto& from = static_cast<RasterCatalog&>(source);
    WorkspaceObject& workspace = from.table_.workspace();
    // Drafts at either end mean a server, and then there are no files to copy from or to.
    if (isManaged() && (rastersOf(&workspace).hasDrafts() || rastersOf(&table_.workspace()).hasDrafts()))
      return toUtf8(
          copiedRaster(&table_.workspace(), {ComPtr<IWorkspace>(&workspace), text,
                                             ComPtr<IRasterCatalog>(&from), static_cast<std::int32_t>(row)}));
    // A catalog that only refers to rasters gets a path that ends like "sheets/OBJECTID=12". Its
    // slash makes isOutside see it as a raster elsewhere from then on.
    return toUtf8(isManaged() ? copiedFile(&table_.workspace(), workspaceFile(&workspace, text))
                              : workspaceFile(&workspace, nameOfCatalogItem(&from, row)));
  }

  HRESULT get_RasterFieldIndex(std::int32_t* index) override {
    return answer([&] { return answerValue(rasterFieldOf(*table_.info()), index); });
  }
  // A table without such a field answers with what find gives, and putName skips a negative index.
  HRESULT get_NameFieldIndex(std::int32_t* index) override {
    return answer([&] { return answerValue(table_.info()->find(kNameField), index); });
  }
  HRESULT get_RasterFieldName(BSTR* name) override {
    return answer([&] {
      const auto info = table_.info();
      return answerText(info->fields.at(static_cast<std::size_t>(rasterFieldOf(*info))).name, name);
    });
  }
  HRESULT get_RasterSpatialReference(ISpatialReference** reference) override {
    ComPtr<IRasterDef> definition;
    RETURN_IF_FAILED(get_RasterDef(definition.out()));
    return definition->get_SpatialReference(reference);
  }
  // Makes a new object from the kept properties at each call. Changes to it are not kept;
  // keepDefinition and keepRastersItself are what write the properties.
  HRESULT get_RasterDef(IRasterDef** definition) override {
    if (!definition) return E_POINTER;
    *definition = nullptr;
    return answer([&] {
      const auto made = create<IRasterDef>(CLSID_RasterDef);
      const auto kept = keptProperties();
      // With nothing kept the raster field counts as managed, as in a plain table that holds
      // rasters.
      Variant managed(true), system;
      if (kept) kept->GetProperty(kManaged, managed.out()), kept->GetProperty(kSystem, system.out());
      check(made->put_IsManaged(toVariantBool(managed.boolean())));
      check(made->putref_SpatialReference(spatialReferenceOf(system.text().str()).get()));
      return made.copyTo(definition);
    });
  }

 private:
  // Read anew each time rather than remembered, since keepRastersItself can change the answer
  // while the table is open.
  bool isManaged() {
    ComPtr<IRasterDef> definition;
    VARIANT_BOOL managed = VARIANT_TRUE;
    check(get_RasterDef(definition.out()));
    check(definition->get_IsManaged(&managed));
    return managed != VARIANT_FALSE;
  }
  // Found in two steps, because the definition may be kept under another name than the table's
  // (freeNameFor): first the names that belong to the table, then the properties of the first one.
  // Null where there are none, which is how a plain table is told from a catalog.
  ComPtr<IPropertySet> keptProperties() {
    ComPtr<IStringArray> names;
    ComPtr<IPropertySet> kept;
    BString name;
    std::int32_t count = 0;
    check(table_.workspace().GetNames(kKind, table_.info()->name.c_str(), names.out()));
    check(names->get_Count(&count));
    if (count == 0) return nullptr;
    check(names->get_Element(0, name.out()));
    check(table_.workspace().GetProperties(kKind, name.c_str(), kept.out(), nullptr));
    return kept;
  }

  // Not counted: a counted reference from a part to its own table would keep both alive for good.
  TableObject& table_;
  bool isCatalog_ = false;  // once it is known
};

// A catalog that was renamed may have left its definition under the table's name.
std::wstring freeNameFor(WorkspaceObject& workspace, const std::wstring& table) {
  std::set<String, LessNoCase> taken;
  for (const store::KeptObject& kept : workspace.store().keptObjects(kKind)) taken.insert(String(kept.name));
  // If "sheets" is taken the next tries are "sheets_1" and "sheets_2". Names that differ only in
  // case count as the same.
  std::wstring name = table;
  for (int number = 1; taken.contains(String(name)); ++number) name = table + L"_" + std::to_wstring(number);
  return name;
}

// Keeps whether rasters are managed, and the spatial reference as text. Without a definition the
// catalog is managed and has no reference. The table's name goes along as the owner, and
// keptProperties searches by that, not by the name the definition gets.
void keepDefinition(WorkspaceObject& workspace, const std::wstring& table, IRasterDef* definition) {
  const auto kept = create<IPropertySet>(CLSID_PropertySet);
  VARIANT_BOOL managed = VARIANT_TRUE;
  ComPtr<ISpatialReference> reference;
  BString system;
  if (definition) {
    check(definition->get_IsManaged(&managed));
    check(definition->get_SpatialReference(reference.out()));
  }
  if (reference) check(reference->ExportToText(system.out()));
  check(kept->SetProperty(kManaged, Variant(managed != VARIANT_FALSE)));
  check(kept->SetProperty(kSystem, Variant(system)));
  check(workspace.PutProperties(kKind, freeNameFor(workspace, table).c_str(), table.c_str(), kept.get()));
}

// Null when the fields have none of that name; keepDefinition then takes its defaults.
ComPtr<IRasterDef> definitionIn(IFields* fields, const wchar_t* name) {
  std::int32_t index = -1;
  ComPtr<IField> field;
  ComPtr<IRasterDef> definition;
  check(fields->FindField(name, &index));
  if (index >= 0) check(fields->get_Field(index, field.out())), check(field->get_RasterDef(definition.out()));
  return definition;
}

// The two directions of the same form: the text goes into a raster field as an array of UTF-8
// bytes and comes back from it.
Variant fieldValue(const std::wstring& text) { return Variant::bytes(toUtf8(text)); }
std::wstring textOfField(const VARIANT& value) {
  // A null or any other kind of value reads as empty text, which callers treat as a row without a
  // raster.
  if (value.vt != (VT_ARRAY | VT_UI1)) return {};
  std::int32_t last = -1;
  void* data = nullptr;
  check(SafeArrayGetUBound(value.parray, 1, &last));
  check(SafeArrayAccessData(value.parray, &data));
  // The array is taken to start at 0, so an upper bound of 4 means five bytes and one of -1 none.
  // The bytes are copied before the array is let go.
  std::string bytes(static_cast<const char*>(data), static_cast<std::size_t>(last + 1));
  SafeArrayUnaccessData(value.parray);
  return fromUtf8(bytes);
}

std::wstring valueIn(IRowBuffer* row, IRasterCatalog* catalog) {
  std::int32_t field = -1;
  Variant value;
  check(catalog->get_RasterFieldIndex(&field));
  check(row->get_Value(field, value.out()));
  return textOfField(value);
}

ComPtr<IWorkspace> needWorkspaceOf(IRasterCatalog* catalog) {
  ComPtr<IWorkspace> workspace;
  check(query<IDataset>(catalog)->get_Workspace(workspace.out()));
  return workspace;
}

// A path elsewhere opens as a dataset of its own. A file of the geodatabase is opened together
// with its catalog and row id, so the dataset knows which row it stands for.
ComPtr<IRasterDataset> datasetIn(IRasterCatalog* catalog, IRow* row) {
  const std::wstring text = valueIn(query<IRowBuffer>(row).get(), catalog);
  if (text.empty()) throw Failure{E_FAIL, L"The row of the catalog holds no raster."};
  ComPtr<IRasterDataset> dataset;
  if (isOutside(text)) {
    check(RasterUtil::OpenRasterDataset(text.c_str(), dataset.out()));
    return dataset;
  }
  std::int32_t id = -1;
  check(row->get_OID(&id));
  return make<RasterDatasetObject>(needWorkspaceOf(catalog), text, ComPtr<IRasterCatalog>(catalog), id);
}

// The outline of the raster, in the reference of the catalog's shapes.
void putFootprint(const ComPtr<ITable>& table, IRowBuffer* row, IUnknown* raster) {
  const auto shapes = query<IFeatureClass>(table);
  const auto place = query<IGeoDataset>(raster);
  BString name;
  std::int32_t field = -1;
  // An outline is optional: without a shape field, or for a raster that has no place, the row is
  // stored without one. Failures after this point do end the storing.
  if (!shapes || !place || FAILED(shapes->get_ShapeFieldName(name.out())) ||
      FAILED(table->FindField(name.c_str(), &field)) || field < 0)
    return;
  ComPtr<IEnvelope> extent;
  ComPtr<ISpatialReference> own, reference;
  check(place->get_Extent(extent.out()));
  check(place->get_SpatialReference(own.out()));
  check(query<IGeoDataset>(table)->get_SpatialReference(reference.out()));
  // The extent has to become a shape in the raster's own reference first, as Project starts from
  // that.
  const auto outline = makeGeometry(Shape::envelope(envelopeOf(extent.get())), own.get());
  check(outline->Project(reference.get()));
  check(row->put_Value(field, Variant(static_cast<IUnknown*>(outline.get()))));
}

std::wstring storedRaster(const CatalogItem& item) {
  // A raster that is already a dataset is not copied: the row gets its path. Anything else is
  // saved as a new file in the catalog's workspace.
  if (const auto dataset = query<IDataset>(query<IRasterDataset>(item.raster))) {
    ComPtr<IWorkspace> workspace;
    ComPtr<IName> fullName;
    check(dataset->get_Workspace(workspace.out()));
    check(dataset->get_FullName(fullName.out()));
    BString name;
    check(query<IDatasetName>(fullName)->get_Name(name.out()));
    return workspaceFile(workspace.get(), std::wstring(name.view()));
  }
  return saveUnnamed(needWorkspaceOf(item.catalog).get(), query<IRaster>(item.raster).get(), item.storage,
                     item.cancel);
}

void putName(const CatalogItem& item, IRowBuffer* row) {
  std::int32_t field = -1;
  check(item.catalog->get_NameFieldIndex(&field));
  // An empty name leaves the cell as it is, so replacing the raster of a row does not wipe out its
  // name.
  if (field >= 0 && item.name && *item.name) check(row->put_Value(field, Variant(item.name)));
}

}  // namespace

// The field alone decides, not the definition. In createCatalog the table exists before its
// definition is kept, and the part must be there to find it later.
std::unique_ptr<TablePart> partOfRasterField(TableObject& table) {
  return rasterFieldOf(*table.info()) >= 0 ? std::make_unique<RasterCatalog>(table) : nullptr;
}

// The store knows catalogs as plain tables or feature classes; the kept definitions tell which of
// them to show as catalogs. Names are compared without case.
void markCatalogs(WorkspaceObject& workspace, std::vector<store::DatasetInfo>& datasets) {
  if (datasets.empty()) return;
  std::set<String, LessNoCase> catalogs;
  for (const store::KeptObject& kept : workspace.store().keptObjects(kKind))
    catalogs.insert(String(kept.table));
  if (catalogs.empty()) return;
  for (store::DatasetInfo& dataset : datasets) {
    const bool isTable = dataset.type == qiroDTFeatureClass || dataset.type == qiroDTTable;
    // Datasets of other types keep theirs, even if a definition names them.
    if (isTable && catalogs.contains(String(dataset.name))) dataset.type = qiroDTRasterCatalog;
  }
}

// Reads just the raster field of each row. Empty values and paths elsewhere are left out, so the
// names returned are files that belong to the workspace.
std::vector<std::wstring> filesOfRows(WorkspaceObject& workspace, std::wstring_view name) {
  std::vector<std::wstring> files;
  const auto table = workspace.store().openTable(name);
  const std::int32_t field = rasterFieldOf(*table->info());
  if (field < 0) return files;
  store::RowQuery query;
  query.fields = {field};
  const auto rows = table->read(query);
  while (rows->next()) {
    std::wstring file = fromUtf8(rows->cell(field).data);
    if (!file.empty() && !isOutside(file)) files.push_back(std::move(file));
  }
  return files;
}

// A server has many tables, and only catalogs have rasters there.
std::set<std::wstring> filesOfCatalogs(WorkspaceObject& workspace) {
  std::set<std::wstring> tables, files;
  if (rastersOf(&workspace).hasDrafts()) {
    // A definition that names no table has no rows to read.
    for (const store::KeptObject& kept : workspace.store().keptObjects(kKind))
      if (!kept.table.empty()) tables.insert(kept.table);
  } else {
    // Without drafts a plain table may own rasters too, so every table and feature class is read.
    // Types must be those of the store: a list that went through markCatalogs would have its
    // catalogs passed over here.
    for (const store::DatasetInfo& dataset : workspace.store().datasets())
      if (dataset.type == qiroDTFeatureClass || dataset.type == qiroDTTable) tables.insert(dataset.name);
  }
  for (const std::wstring& table : tables) {
    for (std::wstring& file : filesOfRows(workspace, table)) files.insert(std::move(file));
  }
  return files;
}

// Makes the table and keeps its definition in one transaction, so neither stays without the other.
// The definition is taken from the wanted field beforehand.
ComPtr<IRasterCatalog> createCatalog(WorkspaceObject& workspace, const NewCatalog& wanted) {
  const auto definition = definitionIn(wanted.fields, wanted.rasterField);
  ComPtr<ITable> table;
  inTransaction(&workspace, [&] {  // nobody sees a feature class in between
    BString name;
    table = workspace.createTable(wanted.name, wanted.fields, nullptr, nullptr, qiroFTSimple,
                                  wanted.shapeField, L"");
    // The name is asked of the new table rather than taken from the request, because
    // keptProperties will search by the one the table has.
    check(query<IDataset>(table)->get_Name(name.out()));
    keepDefinition(workspace, std::wstring(name.view()), definition.get());
  });
  // Has to come after keepDefinition: until a definition is kept, the part does not answer as a
  // raster catalog.
  return query<IRasterCatalog>(table);
}

ComPtr<IRasterCatalog> openCatalog(WorkspaceObject& workspace, std::wstring_view name) {
  auto catalog = query<IRasterCatalog>(ComPtr<ITable>(workspace.openTable(name).get()));
  // A table that exists but has no definition ends here as well.
  if (!catalog) throw Failure{E_INVALIDARG, L"'" + std::wstring(name) + L"' is no raster catalog."};
  return catalog;
}

// Splits at the last slash or backslash: "sheets/north" asks for "north" in the catalog "sheets".
// Nothing comes back without a slash, in a workspace that has no catalogs, or when the first part
// names none.
std::optional<NamedItem> catalogItemNamed(IWorkspace* workspace, std::wstring_view name) {
  const std::size_t end = name.find_last_of(L"/\\");
  const auto database = query<IRasterWorkspaceEx>(workspace);
  VARIANT_BOOL isCatalog = VARIANT_FALSE;
  if (end == std::wstring_view::npos || !database) return {};
  const std::wstring catalog(name.substr(0, end));
  check(query<IWorkspaceNames>(workspace)->NameExists(qiroDTRasterCatalog, catalog.c_str(), &isCatalog));
  if (!isCatalog) return {};
  NamedItem item;
  ComPtr<IRow> row;
  String own(name.substr(end + 1)), unused;
  check(database->OpenRasterCatalog(catalog.c_str(), item.catalog.out()));
  // When no row is found the id becomes -1, and putCatalogItem then makes a new row. Otherwise it
  // replaces the raster of the row found.
  if (ParsingRcRdsNames(item.catalog.get(), own, unused, &item.rowId, item.name, row.out()) != 0 || !row)
    item.rowId = -1;
  return item;
}

// A new raster has no other place to lie in, so a catalog that only refers to rasters elsewhere is
// refused before anything is written.
HRESULT saveAsCatalogItem(const NamedItem& item, const RasterCopy& copy, IRasterDataset** saved) {
  ComPtr<IRasterDef> definition;
  VARIANT_BOOL managed = VARIANT_TRUE;
  RETURN_IF_FAILED(item.catalog->get_RasterDef(definition.out()));
  RETURN_IF_FAILED(definition->get_IsManaged(&managed));
  if (!managed)
    return reportError(E_FAIL, L"'" + datasetNameOf(item.catalog.get()) +
                                   L"' only refers to rasters elsewhere: no raster can be saved in it.");
  return putCatalogItem({item.catalog.get(), item.rowId, item.name, copy.raster, copy.storage, copy.cancel},
                        saved);
}

// catalogItemNamed takes this apart again at the slash.
std::wstring nameOfCatalogItem(IRasterCatalog* catalog, std::int64_t rowId) {
  return datasetNameOf(catalog) + L"/OBJECTID=" + std::to_wstring(rowId);
}

// Changes only the definition, not the rows: paths elsewhere stay in them until bringRasters
// fetches the rasters.
HRESULT keepRastersItself(IRasterCatalog* catalog) {
  if (!catalog) return E_POINTER;
  return answer([&] {
    const std::wstring table = datasetNameOf(catalog);
    const auto workspace = query<IWorkspaceKeptProperties>(needWorkspaceOf(catalog));
    ComPtr<IStringArray> names;
    ComPtr<IPropertySet> kept;
    BString name;
    if (!workspace) throw Failure{E_INVALIDARG, L"'" + table + L"' lies in no geodatabase."};
    check(workspace->GetNames(kKind, table.c_str(), names.out()));
    check(names->get_Element(0, name.out()));
    check(workspace->GetProperties(kKind, name, kept.out(), nullptr));
    // One property is changed in the set that was read and the whole set is put back, so the
    // spatial reference is kept.
    check(kept->SetProperty(kManaged, Variant(true)));
    check(workspace->PutProperties(kKind, name, table.c_str(), kept.get()));
  });
}

// Makes a catalog managed and fetches the rasters its rows refer to. Rows that already hold a file
// are skipped, so a second call deals only with paths that are left.
HRESULT bringRasters(IRasterCatalog* catalog) {
  RETURN_IF_FAILED(keepRastersItself(catalog));
  return answer([&] {
    const auto workspace = needWorkspaceOf(catalog);
    // Must exist while the rows are read: importedRaster forgives a raster that does not open only
    // when losses are heard. Such a row ends up with an empty text in place of its path.
    Losses losses(datasetNameOf(catalog));
    inTransaction(workspace.get(), [&] {
      std::int32_t field = -1;
      ComPtr<ICursor> rows;
      ComPtr<IRow> row;
      HRESULT next = S_OK;
      check(catalog->get_RasterFieldIndex(&field));
      check(query<ITable>(catalog)->Update(nullptr, VARIANT_FALSE, rows.out()));
      while ((next = rows->NextRow(row.out())) == S_OK) {
        const std::wstring place = valueIn(query<IRowBuffer>(row).get(), catalog);
        if (!isOutside(place)) continue;
        check(row->put_Value(field, fieldValue(importedRaster(workspace.get(), place))));
        check(rows->UpdateRow(row.get()));
      }
      // The loop stops at the end of the rows and at an error alike; this tells them apart before
      // the changes are flushed.
      check(next);
      check(rows->Flush());
    });
    losses.done();
  });
}

// Stores a raster in a new row, or in place of the one a row has, and answers with the dataset
// opened from it. The order protects the files: the new raster is saved first, then the row, and
// the old file is given up last.
HRESULT putCatalogItem(const CatalogItem& item, IRasterDataset** dataset) {
  if (!item.catalog || !item.raster || !dataset) return E_POINTER;
  *dataset = nullptr;
  return answer([&] {
    const auto table = query<ITable>(item.catalog);
    const auto workspace = needWorkspaceOf(item.catalog);
    // On a server raster and row come together.
    Transaction together(rastersOf(workspace.get()).hasDrafts() ? workspace.get() : nullptr);
    const bool isNew = item.rowId < 0;
    ComPtr<IRow> row;
    check(isNew ? table->CreateRow(row.out()) : table->GetRow(item.rowId, row.out()));
    const auto cells = query<IRowBuffer>(row);
    // Read before the cell is overwritten, as nothing else remembers which file the row had.
    const std::wstring old = isNew ? L"" : valueIn(cells.get(), item.catalog);
    putName(item, cells.get());  // one that is too long ends it before the cells are written
    const std::wstring text = storedRaster(item);
    std::int32_t field = -1, id = -1;
    try {
      check(item.catalog->get_RasterFieldIndex(&field));
      check(cells->put_Value(field, fieldValue(text)));
      putFootprint(table, cells.get(), item.raster);
      check(row->Store());
    } catch (...) {
      // The row was not stored, so a file just saved for it belongs to nobody and is dropped. A
      // path elsewhere is a dataset that was there before and must stay.
      if (!isOutside(text)) rastersOf(workspace.get()).drop(workspaceFile(workspace.get(), text));
      throw;
    }
    // Only after Store: if that fails, the row still refers to its old file.
    if (!old.empty() && !isOutside(old))
      rastersOf(workspace.get()).release(workspaceFile(workspace.get(), old));
    check(row->get_OID(&id));
    // Committed before the dataset is opened, so the row stays even if the opening fails.
    together.commit();
    return openCatalogItem(item.catalog, id, dataset);
  });
}

HRESULT openCatalogItem(IRasterCatalog* catalog, std::int32_t rowId, IRasterDataset** dataset) {
  if (!catalog || !dataset) return E_POINTER;
  *dataset = nullptr;
  return answer([&] {
    ComPtr<IRow> row;
    // The row is read anew, so the dataset shows what is stored and not what a caller holds in
    // memory.
    check(query<ITable>(catalog)->GetRow(rowId, row.out()));
    return datasetIn(catalog, row.get()).copyTo(dataset);
  });
}

}  // namespace qiro
