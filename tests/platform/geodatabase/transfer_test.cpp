/*
 * Copies datasets between geodatabases and folders of shapefiles, and checks what arrives. A
 * transfer has two steps: GenerateNameMapping pairs the sources with names that are free in the
 * target, and Transfer then copies by these pairs. Most tests go through the helpers of the
 * fixture for this and then read the copy with plain SQL, so that the result is judged by what
 * lies in the file. The last ones extract by area, copy into a feature dataset and ask a deleted
 * table for an interface.
 */
#include "platform/geodatabase/transfer.h"

#include <fstream>
#include <set>

#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/domain.h"
#include "platform/geodatabase/relationship.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// The sources usually lie in the workspace of the base class; target is a second, empty
// geodatabase, copy.gdb, in the same folder.
class Transfer : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    ASSERT_OK(factory->Create(folder.path().wstring().c_str(), L"copy", nullptr, 0, nullptr));
    ASSERT_OK(factory->OpenFromFile(folder.file(L"copy.gdb").c_str(), 0, target.out()));
  }
  static ComPtr<IName> nameOf(IUnknown* dataset) {
    ComPtr<IName> name;
    EXPECT_OK(query<IDataset>(dataset)->get_FullName(name.out()));
    return name;
  }
  // The collection is filled through one interface and handed on through another of the same
  // object, as the transfer wants an enumeration.
  static ComPtr<IEnumName> names(std::initializer_list<ComPtr<IName>> list) {
    const auto collection = create<INameCollection>(CLSID_NameCollection);
    for (const ComPtr<IName>& name : list) collection->Add(name.get());
    return query<IEnumName>(collection);
  }
  // Conflicts are not reported here, since the mapping already holds names that are free. The
  // result goes back to the caller, because some tests expect a failure or S_FALSE.
  static HRESULT tryTransfer(const ComPtr<IEnumName>& sources, IWorkspace* into) {
    const auto transfer = create<IGeoDataTransfer>(CLSID_GeoDataTransfer);
    ComPtr<IEnumNameMapping> mappings;
    VARIANT_BOOL conflicts = VARIANT_FALSE;
    RETURN_IF_FAILED(
        transfer->GenerateNameMapping(sources.get(), nameOf(into).get(), mappings.out(), &conflicts));
    return transfer->Transfer(mappings.get(), nameOf(into).get());
  }
  static void transfer(const ComPtr<IEnumName>& sources, IWorkspace* into) {
    EXPECT_OK(tryTransfer(sources, into));
  }
  // The folder "files" must exist already: the tests create it first.
  ComPtr<IWorkspace> openFolder() {
    ComPtr<IWorkspace> files;
    EXPECT_OK(create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory)
                  ->OpenFromFile(folder.file(L"files").c_str(), 0, files.out()));
    return files;
  }
  std::string entriesOf(const char* name) {
    // A directory is listed in no fixed order. The set sorts the names, so that they can be
    // compared as one string.
    std::set<std::string> entries;
    for (const auto& entry : std::filesystem::directory_iterator(folder.path() / name))
      entries.insert(entry.path().filename().string());
    std::string list;
    for (const std::string& entry : entries) list += (list.empty() ? "" : " ") + entry;
    return list;
  }
  ComPtr<IWorkspace> target;
};

TEST_F(Transfer, CopiesAWorkspaceWithDatasetsAndRelationships) {
  ComPtr<IFeatureDataset> water;
  ComPtr<IFeatureClass> rivers;
  ComPtr<IRelationshipClass> relationship;
  ASSERT_OK(features->CreateFeatureDataset(L"Water", spatialReferenceOf(4326).get(), water.out()));
  ASSERT_OK(water->CreateFeatureClass(L"rivers", makeFields({shapeField(qiroGeometryPolyline)}).get(),
                                      nullptr, nullptr, qiroFTSimple, L"Shape", L"", rivers.out()));
  const auto points = createPoints(L"points", 3);
  const auto notes = createTable(L"notes", makeFields({makeField(L"POINT", qiroFieldTypeInteger)}));
  ASSERT_OK(features->CreateRelationshipClass(L"noted", query<IObjectClass>(points).get(),
                                              query<IObjectClass>(notes).get(), L"", L"", 2, L"OBJECTID",
                                              L"POINT", relationship.out()));
  ComPtr<ITable> taken;
  // Takes the name "notes" in the target beforehand, so that the copy has to be called notes_1.
  ASSERT_OK(query<IFeatureWorkspace>(target)->CreateTable(
      L"notes", makeFields({makeField(L"A", qiroFieldTypeInteger)}).get(), nullptr, nullptr, L"",
      taken.out()));

  const auto transfer = create<IGeoDataTransfer>(CLSID_GeoDataTransfer);
  ComPtr<IEnumNameMapping> mappings;
  VARIANT_BOOL conflicts = VARIANT_FALSE;
  ASSERT_OK(transfer->GenerateNameMapping(names({nameOf(workspace.get())}).get(), nameOf(target.get()).get(),
                                          mappings.out(), &conflicts));
  EXPECT_TRUE(conflicts);
  ASSERT_OK(transfer->Transfer(mappings.get(), nameOf(target.get()).get()));

  const std::string copy = (folder.path() / "copy.gdb" / "geodatabase.gpkg").string();
  // The inner query sorts the names before they are joined. Text may stand in double quotes,
  // because SQLite reads a quoted name that fits no column as a string.
  EXPECT_EQ(askSqlite(copy,
                      "SELECT group_concat(table_name, \" \") FROM (SELECT table_name FROM gpkg_contents "
                      "WHERE data_type <> \"qiro\" ORDER BY 1)"),
            "notes notes_1 points rivers");
  EXPECT_EQ(askSqlite(copy, "SELECT feature_dataset FROM qiro_datasets WHERE table_name = \"rivers\""),
            "Water");
  // The relationship must follow the copy to its new name. With "notes" it would point to the
  // table that was there before.
  EXPECT_EQ(askSqlite(copy, "SELECT origin, destination FROM qiro_relationships"), "points|notes_1");
  EXPECT_EQ(askSqlite(copy, "SELECT count(*) FROM points"), "3");
}

// Two workspaces may have datasets of one name, and copies may call keys otherwise.
TEST_F(Transfer, RelatesTheCopiesOfTheClassesThatWereRelated) {
  ComPtr<IWorkspace> other;
  ComPtr<ITable> wells, notes, lots, owners;
  ComPtr<IRelationshipClass> noted, owned;
  ASSERT_OK(factory->Create(folder.path().wstring().c_str(), L"other", nullptr, 0, nullptr));
  ASSERT_OK(factory->OpenFromFile(folder.file(L"other.gdb").c_str(), 0, other.out()));
  const auto place = query<IFeatureWorkspace>(other);
  const auto fields =
      makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), makeField(L"WELL", qiroFieldTypeInteger)});
  ASSERT_OK(place->CreateTable(L"wells", fields.get(), nullptr, nullptr, L"", wells.out()));
  ASSERT_OK(place->CreateTable(L"notes", fields.get(), nullptr, nullptr, L"", notes.out()));
  ASSERT_OK(place->CreateRelationshipClass(L"noted", query<IObjectClass>(wells).get(),
                                           query<IObjectClass>(notes).get(), L"", L"", 2, L"WELL", L"WELL",
                                           noted.out()));
  // Gives the first workspace a table "wells" too, which has no part in the relationship. Whoever
  // matched classes by name alone could relate the wrong one.
  createPoints(L"wells", 3);
  closeWorkspace();
  // Written with SQL past the library, while the workspace is closed. The key has a blank in its
  // name, which a copy may have to change.
  askSqlite(file(),
            "CREATE TABLE lots (id INTEGER PRIMARY KEY, [parcel no] INTEGER); "
            "CREATE TABLE owners (id INTEGER PRIMARY KEY, [parcel no] INTEGER)");
  openWorkspace();
  ASSERT_OK(features->OpenTable(L"lots", lots.out()));
  ASSERT_OK(features->OpenTable(L"owners", owners.out()));
  ASSERT_OK(features->CreateRelationshipClass(L"owned", query<IObjectClass>(lots).get(),
                                              query<IObjectClass>(owners).get(), L"", L"", 2, L"parcel no",
                                              L"parcel no", owned.out()));
  transfer(names({nameOf(other.get()), nameOf(workspace.get())}), target.get());
  const std::string copy = (folder.path() / "copy.gdb" / "geodatabase.gpkg").string();
  // The other workspace comes first in the list, so its wells and notes keep their names and
  // "noted" must join these two.
  EXPECT_EQ(askSqlite(copy, "SELECT origin, destination FROM qiro_relationships ORDER BY 1"),
            "lots|owners\nwells|notes");
}

TEST_F(Transfer, TakesAlongWhatBelongsToAClass) {
  const auto points = createPoints(L"points", 2);
  const auto attachments = query<ITableAttachments>(points);
  ComPtr<IAttachmentManager> files;
  ASSERT_OK(attachments->AddAttachments());
  ASSERT_OK(attachments->get_AttachmentManager(files.out()));
  const auto note = create<IAttachmentEdit>(CLSID_Attachment);
  ASSERT_OK(note->put_Name(L"note.txt"));
  std::int32_t id = 0;
  // The attachment belongs to the row with the id 2. The copy must still name that row, or the
  // note would hang on another point.
  ASSERT_OK(files->AddAttachment(2, query<IAttachment>(note).get(), &id));

  ComPtr<IFields> fields;
  ComPtr<IField> name;
  ASSERT_OK(points->get_Fields(fields.out()));
  // Fields count from 0, and this one is NAME, the column looked for in the copied index below.
  ASSERT_OK(fields->get_Field(3, name.out()));
  const auto index = create<IIndexEdit>(CLSID_Index);
  ASSERT_OK(index->put_Name(L"byname"));
  ASSERT_OK(index->putref_Fields(makeFields({name}).get()));
  ASSERT_OK(points->AddIndex(query<IIndex>(index).get()));

  const auto settings = create<IPropertySet>(CLSID_PropertySet);
  ASSERT_OK(settings->SetProperty(L"size", Variant(7)));
  // Keeps the settings under a kind, a name and the table they belong to. That table is what makes
  // them go along with it.
  ASSERT_OK(query<IWorkspaceKeptProperties>(workspace)->PutProperties(L"drawing", L"big", L"points",
                                                                      settings.get()));

  transfer(names({nameOf(workspace.get())}), target.get());
  const std::string copy = (folder.path() / "copy.gdb" / "geodatabase.gpkg").string();
  // Attachments lie in a table of their own beside the class, so two names are expected. The
  // pattern leaves out the tables the library keeps for itself.
  EXPECT_EQ(
      askSqlite(
          copy,
          "SELECT group_concat(table_name, \" \") FROM gpkg_contents WHERE table_name NOT LIKE \"qiro%\""),
      "points points__ATTACH");
  EXPECT_EQ(askSqlite(copy, "SELECT REL_OBJECTID, ATT_NAME FROM points__ATTACH"), "2|note.txt");
  EXPECT_EQ(askSqlite(copy, "SELECT name, table_name FROM qiro_objects WHERE kind = \"drawing\""),
            "big|points");
  // Looks for the column in the statement that made the index, so it does not matter what the
  // copied index is called.
  EXPECT_NE(askSqlite(copy, "SELECT sql FROM sqlite_schema WHERE type = \"index\"").find("NAME"),
            std::string::npos);
  ComPtr<ITable> copied;
  VARIANT_BOOL has = VARIANT_FALSE;
  ASSERT_OK(query<IFeatureWorkspace>(target)->OpenTable(L"points", copied.out()));
  // Rows in the second table are not enough: the copied class itself must know that it has
  // attachments.
  ASSERT_OK(query<ITableAttachments>(copied)->get_HasAttachments(&has));
  EXPECT_TRUE(has);
}

// The codes of a column must go on to mean what they meant.
TEST_F(Transfer, KeepsDomainsOfOneNameApart) {
  // Makes a domain that has the same name and the same code 1 each time, and differs only in what
  // the code means.
  const auto surface = [](const wchar_t* meaning) {
    auto domain = create<IDomain>(CLSID_CodedValueDomain);
    domain->put_Name(L"surface");
    domain->put_FieldType(qiroFieldTypeInteger);
    query<ICodedValueDomain>(domain)->AddCode(Variant(1), meaning);
    return domain;
  };
  ASSERT_OK(query<IWorkspaceDomains>(target)->AddDomain(surface(L"water").get()));
  const auto field = makeField(L"SURFACE", qiroFieldTypeInteger);
  ASSERT_OK(query<IFieldEdit>(field)->putref_Domain(surface(L"gravel").get()));
  const auto roads = createTable(L"roads", makeFields({field}));
  transfer(names({nameOf(roads.get())}), target.get());
  // The first transfer finds "surface" taken by water and calls gravel surface_1. The second must
  // find that one equal and use it again, so there are two tables but no surface_2.
  transfer(names({nameOf(roads.get())}), target.get());
  const std::string copy = (folder.path() / "copy.gdb" / "geodatabase.gpkg").string();
  EXPECT_EQ(askSqlite(copy, "SELECT domain, name FROM qiro_domain_codes ORDER BY 1"),
            "surface|water\nsurface_1|gravel");
  EXPECT_EQ(askSqlite(copy, "SELECT table_name, domain FROM qiro_fields WHERE column_name = \"SURFACE\""),
            "roads|surface_1\nroads_1|surface_1");
}

TEST_F(Transfer, GoesIntoFoldersAndBack) {
  std::filesystem::create_directory(folder.path() / "files");
  createPoints(L"points", 3);
  const auto files = openFolder();
  transfer(names({nameOf(workspace.get())}), files.get());
  transfer(names({nameOf(workspace.get())}), files.get());  // the name is taken now
  EXPECT_EQ(entriesOf("files"),
            "points.cpg points.dbf points.prj points.shp points.shx points_1.cpg "
            "points_1.dbf points_1.prj points_1.shp points_1.shx");
  // Now the folder is the source, and both of its shapefiles come back as tables.
  transfer(names({nameOf(files.get())}), target.get());
  ComPtr<ITable> copy;
  ASSERT_OK(query<IFeatureWorkspace>(target)->OpenTable(L"points_1", copy.out()));
  // This is the second copy after its way through a shapefile: its rows have kept their order and
  // their text.
  EXPECT_EQ(valuesOf(copy.get(), L"NAME"), "p0 p1 p2");
}

// The second table cannot be copied: the first must not stay.
TEST_F(Transfer, LeavesNothingWhenItFails) {
  std::filesystem::create_directory(folder.path() / "files");
  const auto first = createPoints(L"first", 3);
  const auto wide = create<IFieldsEdit>(CLSID_Fields);  // more than a row of a dBASE table holds
  // 260 texts of 254 bytes make 66040 bytes, and the header of a dBASE file has only 16 bits for
  // the length of a row, at most 65535.
  for (int i = 0; i < 260; ++i)
    wide->AddField(makeField((L"T" + std::to_wstring(i)).c_str(), qiroFieldTypeString, 254).get());
  const auto second = createTable(L"second", query<IFields>(wide));
  const auto files = openFolder();
  const auto list = names({nameOf(first.get()), nameOf(second.get())});
  EXPECT_TRUE(FAILED(tryTransfer(list, files.get())));
  // The first table had no fault of its own, yet its files must be gone too: a transfer that fails
  // is undone as a whole.
  EXPECT_EQ(entriesOf("files"), "");

  // A table whose last row is cut off keeps no other back.
  transfer(names({nameOf(first.get())}), files.get());
  const auto rows = folder.path() / "files" / "first.dbf";
  const auto beginning = createPoints(L"beginning", 3);
  // Ten bytes less leave the last row incomplete, while the header still counts it.
  std::filesystem::resize_file(rows, std::filesystem::file_size(rows) - 10);
  // S_FALSE is a success code, so FAILED would not notice it. It tells that something was left
  // out, and the table that could be read stays in the target.
  EXPECT_EQ(tryTransfer(names({nameOf(beginning.get()), nameOf(files.get())}), target.get()), S_FALSE);
  const std::string copy = (folder.path() / "copy.gdb" / "geodatabase.gpkg").string();
  EXPECT_EQ(askSqlite(copy, "SELECT table_name FROM gpkg_contents WHERE table_name NOT LIKE \"qiro%\""),
            "beginning");
}

TEST_F(Transfer, ExtractsWhatLiesInAnArea) {
  const auto points = createPoints(L"points", 10);
  const auto description = create<IExtractionDescription>(CLSID_ExtractionDescription);
  ASSERT_OK(
      description->Init(names({nameOf(points.get())}).get(), nameOf(target.get()).get(), 0, VARIANT_TRUE));
  // The box is in the coordinates of the points, not in those of the output. From 2.5 to 5.5 it
  // holds the points 3, 4 and 5.
  ASSERT_OK(description->SetQueryGeometry(makeGeometry(Shape::envelope({2.5, 2.5, 5.5, 5.5})).get(),
                                          qiroSpatialRelIntersects));
  ASSERT_OK(description->putref_SpatialReference(spatialReferenceOf(3857).get()));
  ComPtr<IExtractionTable> table;
  ASSERT_OK(description->get_Table(0, table.out()));
  // The area filters the rows of a table that is set to filtered rows, so the type is set on the
  // one table of this description.
  ASSERT_OK(table->put_RowsType(qiroExtractFilteredRows));
  ASSERT_OK(create<IDataExtraction>(CLSID_DataExtraction)->Extract(description.get(), VARIANT_TRUE));
  ComPtr<ITable> copy;
  ASSERT_OK(query<IFeatureWorkspace>(target)->OpenTable(L"points", copy.out()));
  EXPECT_EQ(valuesOf(copy.get(), L"NUM"), "3 4 5");
  ComPtr<IEnvelope> extent;
  ASSERT_OK(query<IGeoDataset>(copy)->get_Extent(extent.out()));
  // The output is in metres of Web Mercator, where a degree of longitude is about 111319.49. The
  // westernmost point kept lies at 3 degrees, so the extent begins near 333958.
  EXPECT_NEAR(envelopeOf(extent.get()).XMin, 3 * 111319.49, 0.1);
}

TEST_F(Transfer, ClassesInADatasetHaveItsSystem) {
  const auto points = createPoints(L"points", 3);
  ComPtr<IFeatureDataset> metres;
  ASSERT_OK(features->CreateFeatureDataset(L"Metres", spatialReferenceOf(3857).get(), metres.out()));
  // No spatial reference is given for the copy, only the dataset. The coordinates must be
  // projected into the system of the dataset, not merely labelled with it.
  const auto copy = copyTable(*points, L"copy", *workspace, {.dataset = metres.get()});
  ComPtr<IEnvelope> extent;
  WKSEnvelope box;
  ASSERT_OK(query<IGeoDataset>(copy)->get_Extent(extent.out()));
  ASSERT_OK(extent->QueryWKSCoords(&box));
  // The last of the three points lies at 2 degrees, and twice 111319.49 is about 222639.
  EXPECT_NEAR(box.XMax, 222639, 1);
}

TEST_F(Transfer, ATableThatWasDeletedIsAskedWithoutHarm) {
  const auto points = createPoints(L"points", 3);
  ASSERT_OK(query<IDataset>(points)->Delete());
  void* nothing = nullptr;
  // The object outlives its table. Asked for an interface that a table does not have, it must
  // still give the ordinary answer.
  EXPECT_EQ(points->QueryInterface(IWorkspace::iid, &nothing), E_NOINTERFACE);
}

}  // namespace
}  // namespace qiro::test
