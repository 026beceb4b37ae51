// Which rows a copy or a deletion takes, what goes with them, and what happens when one cannot be stored.
#include "platform/carto/joins.h"
#include "platform/carto/layer.h"
#include "platform/geodatabase/relationship.h"
#include "platform/os/files.h"
#include "qiro/copying/areafilters.h"
#include "qiro/copying/transactions.h"
#include "src/copying/copiedids.h"
#include "tests/copying/copytest.h"

namespace qiro::test {
namespace {

// Calls the copying functions with a selection, a layer or a filter, and reads the tables
// afterwards to see which rows arrived or went. Points are made with NUM counting from 0 and
// OBJECTID from 1, so the row with NUM 4 has the id 5. The helpers make selections, call the
// function that both copies and deletes, hang files on rows and read the list of features that
// could not be stored.
class CopyRowsOfAFile : public Copies {
 protected:
  static ComPtr<ISelectionSet> select(ITable* table, const wchar_t* clause) {
    ComPtr<ISelectionSet> selection;
    EXPECT_OK(table->Select(where(clause).get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal, nullptr,
                            selection.out()));
    return selection;
  }
  // One function serves for both: it copies the selected rows, or with deleteRows it drops them
  // and keeps the rest. Without an output the rows are deleted in the input itself.
  HRESULT call(const wchar_t* input, IUnknown* output, bool deleteRows, ISelectionSet* selection,
               bool check = true) {
    return GPCopyDeleteFeaturesEx(utilities.get(), pathValue(inCity(input)).get(), output, nullptr,
                                  deleteRows, false, qiroCopyToFeatureClass, check, selection, nullptr, L"",
                                  -1, -1, -1, messages.get(), environments.get(), cancel.get(), nullptr,
                                  nullptr);
  }
  // Two warnings, the file that they tell of, and their number.
  void expectListed(const std::string& ids) {
    // The messages are picked by their position below, so their number and order have to be right
    // before any text is read.
    ASSERT_EQ(codes(), "594 595 594 0");
    EXPECT_NE(textOf(3).find("2 of "), std::string::npos);
    const std::string text = textOf(1);
    const std::size_t start = text.find('/');
    // The path begins at the first slash and ends before the full stops that close the sentence:
    // "see /tmp/ids.txt." gives "/tmp/ids.txt".
    const std::wstring path = fromUtf8(text.substr(start, text.find_last_not_of('.') + 1 - start));
    std::string listed;
    ASSERT_TRUE(readFile(path, listed)) << text;
    EXPECT_EQ(listed, ids);
    // The list lies outside of what the test has made for itself, so it is removed here.
    DeleteFileW(path);
  }
  static void attach(ITable* table, std::int32_t row, const wchar_t* name) {
    ComPtr<IAttachmentManager> manager;
    const auto attachments = query<ITableAttachments>(table);
    // Called for each file, so it has to succeed also on a table that has attachments already.
    ASSERT_OK(attachments->AddAttachments());
    ASSERT_OK(attachments->get_AttachmentManager(manager.out()));
    const auto attachment = create<IAttachment>(CLSID_Attachment);
    query<IAttachmentEdit>(attachment)->put_Name(name);
    query<IAttachmentEdit>(attachment)->put_ContentType(L"text/plain");
    ASSERT_OK(manager->AddAttachment(row, attachment.get(), nullptr));
  }
};

// Tests of this class run for each kind of storage. Those that stay with the base class use
// SQLite's own functions or damage a page of its file.
class CopyRows : public OfEveryKind<CopyRowsOfAFile> {};
INSTANTIATE_FOR_KINDS(CopyRows);

TEST_P(CopyRows, TakesTheChosenRows) {
  const auto places = createPoints(L"places", 6);
  const auto chosen = select(places.get(), L"NUM > 3");
  ASSERT_OK(call(L"places", pathValue(inCity(L"copied")).get(), false, chosen.get())) << codes();
  EXPECT_EQ(valuesOf(open(L"copied").get(), L"NUM"), "4 5");
}

TEST_P(CopyRows, DeletesTheChosenRowsInPlaceAlsoWhenTheOutputIsTheInput) {
  const auto places = createPoints(L"places", 6);
  // Three ways to say "in place": no output, the opened table and the path of the input. Each call
  // takes one row, NUM 0, 1 and 2 in turn, so the rest shows that all three had an effect.
  ASSERT_OK(call(L"places", nullptr, true, select(places.get(), L"NUM = 0").get()));
  ASSERT_OK(call(L"places", places.get(), true, select(places.get(), L"NUM = 1").get()));
  ASSERT_OK(
      call(L"places", pathValue(inCity(L"places")).get(), true, select(places.get(), L"NUM = 2").get()));
  EXPECT_EQ(valuesOf(places.get(), L"NUM"), "3 4 5");
}

TEST_P(CopyRows, DeletesIntoANewOutput) {
  const auto places = createPoints(L"places", 6);
  ASSERT_OK(call(L"places", pathValue(inCity(L"kept")).get(), true, select(places.get(), L"NUM < 4").get()))
      << codes();
  EXPECT_EQ(valuesOf(open(L"kept").get(), L"NUM"), "4 5");
  // The kept rows bring their ids along and are not numbered anew, which would give "1 2".
  EXPECT_EQ(valuesOf(open(L"kept").get(), L"OBJECTID"), "5 6");
  // With an output of its own the deletion happens only there, and the input keeps its six rows.
  EXPECT_EQ(count(places.get()), 6);
  createPoints(L"others", 1);
  // Another table that exists already is no valid output for a deletion. The refusal has to come
  // before a row is touched, as the last count shows.
  EXPECT_EQ(call(L"places", pathValue(inCity(L"others")).get(), true, nullptr), E_FAIL);
  EXPECT_EQ(codes(), "433");
  EXPECT_EQ(count(places.get()), 6);
}

// A layer shows rows of its own choice, and of these some may be selected: no others may go.
TEST_P(CopyRows, DeletesOnlyWhatALayerShowsAndSelects) {
  const auto places = createPoints(L"places", 6);
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(places).get()));
  ASSERT_OK(query<ILayer>(layer)->put_Name(L"places"));
  // Hands the layer over anew for each call, after its condition or selection has changed. There
  // is no output, so rows go from the table below the layer.
  const auto removeRows = [&](ISelectionSet* chosen = nullptr) {
    ComPtr<IGPValue> value;
    ASSERT_OK(utilities->AddLayer(query<ILayer>(layer).get()));
    ASSERT_OK(utilities->FindLayer(L"places", nullptr, value.out()));
    ASSERT_OK(GPCopyDeleteFeaturesEx(utilities.get(), value.get(), nullptr, nullptr, true, false,
                                     qiroCopyToFeatureClass, true, chosen, nullptr, L"", -1, -1, -1,
                                     messages.get(), environments.get(), cancel.get(), nullptr, nullptr));
  };
  const auto definition = query<ILayerDefinition>(layer);
  const auto selection = query<ILayerSelection>(layer);
  ASSERT_OK(definition->putref_DefinitionSelectionSet(select(places.get(), L"NUM < 3").get()));
  // A selection that is there but empty means no rows. Taken for none at all, it would let the
  // three rows of the definition go.
  ASSERT_OK(selection->putref_SelectionSet(select(places.get(), L"NUM > 10").get()));
  removeRows();
  EXPECT_EQ(valuesOf(places.get(), L"NUM"), "0 1 2 3 4 5");
  // The selection has 2 to 5 and the layer shows 0 to 2, so only 2 may go.
  ASSERT_OK(selection->putref_SelectionSet(select(places.get(), L"NUM > 1").get()));
  removeRows();
  EXPECT_EQ(valuesOf(places.get(), L"NUM"), "0 1 3 4 5");
  // Now there is no selection any more, which is not the same as an empty one: what the layer
  // still shows, 0 and 1, goes.
  ASSERT_OK(selection->Clear());
  removeRows();
  EXPECT_EQ(valuesOf(places.get(), L"NUM"), "3 4 5");
  // The caller's choice does not reach beyond the layer's condition.
  ASSERT_OK(definition->putref_DefinitionSelectionSet(nullptr));
  ASSERT_OK(definition->put_DefinitionExpression(L"NUM = 3"));
  // The caller chooses 3, 4 and 5, but the layer shows only 3.
  removeRows(select(places.get(), L"NUM > 2").get());
  EXPECT_EQ(valuesOf(places.get(), L"NUM"), "4 5");
  ASSERT_OK(utilities->RemoveLayer(L"places"));
}

TEST_P(CopyRows, KeptRowsKeepTheirSubtypes) {
  const auto places = createPoints(L"places", 6);
  const auto subtypes = query<ISubtypes>(places);
  ASSERT_OK(subtypes->put_SubtypeFieldName(L"NUM"));
  for (int code = 0; code < 6; ++code) ASSERT_OK(subtypes->AddSubtype(code, std::to_wstring(code).c_str()));
  // None of the kept rows has the default 1, so a row that was set back to it on its way would
  // show.
  ASSERT_OK(subtypes->put_DefaultSubtypeCode(1));
  ASSERT_OK(call(L"places", pathValue(inCity(L"kept")).get(), true, select(places.get(), L"NUM < 3").get()))
      << codes();
  EXPECT_EQ(valuesOf(open(L"kept").get(), L"NUM"), "3 4 5");
}

TEST_P(CopyRows, CarriesAttachmentsToTheNewRows) {
  const auto places = createPoints(L"places", 4);
  attach(places.get(), 1, L"one.txt");
  attach(places.get(), 2, L"two.txt");
  attach(places.get(), 4, L"four.txt");
  set(L"maintainAttachments", L"true");
  ASSERT_OK(
      call(L"places", pathValue(inCity(L"copied")).get(), false, select(places.get(), L"NUM > 0").get()))
      << codes();
  // Rows 2, 3 and 4 are copied. Row 3 has no file, and the file of row 1 stays behind with its
  // row.
  EXPECT_EQ(valuesOf(open(L"copied__ATTACH").get(), L"ATT_NAME"), "two.txt four.txt");
  EXPECT_EQ(valuesOf(open(L"copied__ATTACH").get(), L"REL_OBJECTID"), "2 4");
  // A server whose sequence stands behind the rows refuses some: their files are not those of the old rows.
  createPoints(L"old", 0);
  // The ids are given by hand, so a server's sequence does not move on and will offer 1 and 3
  // again. NUM 9 marks these old rows, as no copied row has it.
  ASSERT_OK(workspace->ExecuteSQL(L"INSERT INTO old (\"OBJECTID\", \"NUM\") VALUES (1, 9), (3, 9)"));
  ASSERT_OK(copy(L"places", inCity(L"old"))) << told();
  EXPECT_EQ(ask("SELECT \"ATT_NAME\" FROM old, \"old__ATTACH\" WHERE \"REL_OBJECTID\" = \"OBJECTID\" AND "
                "\"NUM\" = 9"),
            "");
  // Rows 1 and 2 go and have to take their files with them; the one of row 4 stays.
  ASSERT_OK(call(L"places", nullptr, true, select(places.get(), L"NUM < 2").get()));
  EXPECT_EQ(valuesOf(open(L"places__ATTACH").get(), L"ATT_NAME"), "four.txt");
}

TEST_P(CopyRows, CarriesAttachmentsOfRowsWithIdsBelowZero) {
  ComPtr<IRow> row;
  const auto places = createPoints(L"places", 1);
  // Lets the row below have an id that is set by hand.
  ASSERT_OK(query<ITableKeepIds>(places)->BeginKeepObjectIDs(L""));
  ASSERT_OK(places->CreateRow(row.out()));
  ASSERT_OK(setValue(row.get(), L"OBJECTID", Variant(-7)));
  ASSERT_OK(row->Store());
  attach(places.get(), -7, L"below.txt");
  set(L"maintainAttachments", L"true");
  ASSERT_OK(copy(L"places", inCity(L"copied"))) << codes();
  // The id -7 belongs to a real row and must not be taken for a sign that there is none.
  EXPECT_EQ(valuesOf(open(L"copied__ATTACH").get(), L"REL_OBJECTID"), "-7");
}

// The files are the first table's.
TEST_P(CopyRows, CarriesAttachmentsOfLayersWithJoins) {
  const auto places = createPoints(L"places", 4), names = createPoints(L"names", 4);
  attach(places.get(), 3, L"three.txt");
  set(L"maintainAttachments", L"true");
  ComPtr<IRelationshipClass> related;
  ComPtr<IGPValue> value;
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ASSERT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                ->OpenRelationshipClass(L"r", query<IObjectClass>(names).get(), L"NUM",
                                        query<IObjectClass>(places).get(), L"NUM", L"", L"",
                                        qiroRelCardinalityOneToMany, related.out()));
  ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(places).get()));
  ASSERT_OK(query<ILayer>(layer)->put_Name(L"joined"));
  // The layer now has the columns of both tables, an OBJECTID from each among them. The files have
  // to be found by the id of places, the table that the layer was made from.
  ASSERT_OK(query<IJoinHost>(layer)->AddJoin(related.get(), qiroLeftOuterJoin));
  ASSERT_OK(utilities->AddLayer(query<ILayer>(layer).get()));
  ASSERT_OK(utilities->FindLayer(L"joined", nullptr, value.out()));
  EXPECT_OK(GPCopyDeleteFeatures(utilities.get(), value.get(), pathValue(inCity(L"copied")).get(), false,
                                 false, qiroCopyToFeatureClass, L"", -1, -1, -1, messages.get(),
                                 environments.get(), cancel.get()))
      << told();
  ASSERT_OK(utilities->RemoveLayer(L"joined"));
  const auto files = open(L"copied__ATTACH");
  ASSERT_TRUE(files);
  EXPECT_EQ(valuesOf(files.get(), L"ATT_NAME"), "three.txt");
  EXPECT_EQ(valuesOf(files.get(), L"REL_OBJECTID"), "3");
}

// Whatever a filter chooses its rows by, their order is the same with an extent.
TEST_P(CopyRows, OfAnAreaKeepTheirOrder) {
  const auto places = createPoints(L"places", 6);
  const auto byCondition = where(L"NUM > 1"), byIds = where(L"NUM > 1");
  const auto ids = create<IFIDSet>(CLSID_FIDSet);
  // The set holds the ids of all six rows and so leaves none out; it only makes the second filter
  // choose by ids as well as by its condition.
  for (const std::int32_t id : {1, 2, 3, 4, 5, 6}) ids->Add(id);
  query<IFilterFIDSet>(byIds)->putref_FIDSet(ids.get());
  for (const auto& filter : {byCondition, byIds}) {
    ComPtr<IQueryFilter> inArea;
    filter->put_PostfixClause(L"ORDER BY NUM DESC");
    ASSERT_OK(UpdateQueryFilterByAOIEx(query<IFeatureClass>(places).get(), filter.get(),
                                       query<IGeometry>(makeEnvelope({0.5, 0.5, 4.5, 4.5})).get(),
                                       inArea.out()));
    // The condition leaves 2 to 5 and the area drops 5. The descending order differs from that of
    // the ids, so a lost ORDER BY would show.
    EXPECT_EQ(valuesOf(places.get(), L"NUM", inArea.get()), "4 3 2");

    const auto sorted = createPoints(filter == byIds ? L"byids" : L"bycondition", 0);
    std::int32_t number = -1;
    // One index serves for both tables, as createPoints gives them the same fields.
    sorted->FindField(L"NUM", &number);
    BaseArray<FieldMapObject*> records;
    // Stands before the first record is added, so that it covers a failed assertion further down
    // too.
    const AutoCleanupFieldMapObject cleanup(records);
    records.Add(new FieldMapObject(L"NUM", 0, number, number, false, false, 0, L"", -1, -1));
    ASSERT_OK(GPPerformCopy(nullptr, places.get(), nullptr, inArea.get(), sorted.get(), VARIANT_FALSE, 0,
                            records, false, messages.get(), environments.get(), nullptr, nullptr));
    EXPECT_EQ(valuesOf(sorted.get(), L"NUM"), "4 3 2");
  }
}

TEST_F(CopyRowsOfAFile, TellsWhenAttachmentsCannotBeRead) {
  const auto places = createPoints(L"places", 3000);
  attach(places.get(), 1, L"1.txt");
  // The first file was attached in the usual way, which made the table; the others are written in
  // bulk. Together they are some 300 kB and fill far more than the 20 pages that the damage below
  // needs.
  ASSERT_OK(workspace->ExecuteSQL(
      L"INSERT INTO places__ATTACH (REL_OBJECTID, CONTENT_TYPE, ATT_NAME, DATA_SIZE, DATA) SELECT OBJECTID, "
      L"'text/plain', OBJECTID || '.txt', 100, zeroblob(100) FROM places WHERE OBJECTID > 1"));
  ASSERT_OK(factory->Create(folder.path().wstring().c_str(), L"other", nullptr, 0, nullptr));
  set(L"maintainAttachments", L"true");
  const std::wstring path = folder.file(L"other.gdb/copied");
  // Reads the target's file directly, without the workspace that wrote it.
  const auto other = [&](const char* sql) {
    return askSqlite((folder.path() / "other.gdb" / "geodatabase.gpkg").string(), sql);
  };
  ASSERT_OK(copy(L"places", path)) << codes();
  // NUM + 1 is the old id, and the file names were made from that id, so the join counts only
  // files that stand beside their own row.
  EXPECT_EQ(other("SELECT count(*) FROM copied__ATTACH a JOIN copied ON OBJECTID = REL_OBJECTID AND "
                  "ATT_NAME = (NUM + 1) || '.txt'"),
            "3000");
  // The damage comes after a copy that worked, so the failure below is due to it alone.
  damagePage("places__ATTACH", 20);
  EXPECT_TRUE(FAILED(copy(L"places", folder.file(L"other.gdb/again")))) << codes();
  // The pattern also finds the table of attachments: a copy that breaks off while reading files
  // must leave neither table listed.
  EXPECT_EQ(other("SELECT count(*) FROM gpkg_contents WHERE table_name LIKE 'again%'"), "0");
}

TEST_F(CopyRowsOfAFile, ReportsFeaturesThatCannotBeStored) {
  createPoints(L"places", 4);
  // Half of a point.
  ASSERT_OK(
      workspace->ExecuteSQL(L"UPDATE places SET Shape = substr(Shape, 1, 15) WHERE OBJECTID IN (2, 3)"));
  for (const wchar_t* system : {L"4326", L"3857"}) {  // as they are, and projected
    set(L"outputCoordinateSystem", system);
    // The list is checked by the position of its messages, so those of the round before have to
    // go.
    messages->Clear();
    const std::wstring name = std::wstring(L"copied") + system;
    // Two features that cannot be stored do not make the copy fail; the others arrive.
    ASSERT_OK(copy(L"places", inCity(name.c_str()))) << codes();
    EXPECT_EQ(valuesOf(open(name.c_str()).get(), L"NUM"), "0 3");
    // The file gives ids, not NUM: the damaged rows 2 and 3 have NUM 1 and 2.
    expectListed("2\n3\n");
  }
}

TEST_P(CopyRows, WritesGlobalIdsBesideTheRowsTheyBelongTo) {
  const auto ids =
      makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), makeField(L"GID", qiroFieldTypeGlobalID)});
  const auto input = createTable(L"input", ids);
  const auto output = createPoints(L"output", 4);
  ComPtr<IRow> row;
  for (int i = 0; i < 3; ++i) {
    ASSERT_OK(input->CreateRow(row.out()));
    ASSERT_OK(row->Store());
  }
  row.reset();
  // The first row of the output was there before, the second input row was left out.
  ASSERT_OK(
      CopyGlobalIDs(input.get(), L"GID", output.get(), {{1, 2}, {3, 3}}, messages.get(), environments.get()));
  const auto idsOf = [](ITable* table, const wchar_t* field, const wchar_t* rows) {
    return valuesOf(table, field, where(rows).get());
  };
  // Each pair above is the id in the input and the id in the output: row 1 goes to row 2 and row 3
  // to row 3. Reading both sides by these ids shows a shift by one row.
  EXPECT_EQ(idsOf(output.get(), L"GlobalID", L"OBJECTID IN (2, 3)"),
            idsOf(input.get(), L"GID", L"OBJECTID IN (1, 3)"));
}

TEST_P(CopyRows, KeepsGlobalIdsInShapefiles) {
  const auto fields = makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint),
                                  makeField(L"GID", qiroFieldTypeGlobalID)});
  ComPtr<IFeatureClass> input;
  ASSERT_OK(features->CreateFeatureClass(L"input", fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape",
                                         L"", input.out()));
  ComPtr<IRow> row;
  for (int i = 0; i < 3; ++i) {
    ASSERT_OK(query<ITable>(input)->CreateRow(row.out()));
    ASSERT_OK(row->Store());
  }
  const std::wstring path = folder.file(L"copied.shp");
  ASSERT_OK(copy(L"input", path)) << codes();
  ComPtr<IUnknown> copied;
  ASSERT_OK(utilities->OpenDatasetFromPath(path.c_str(), copied.out()));
  const std::string ids = valuesOf(query<ITable>(input).get(), L"GID");
  // A global id has 38 characters with its braces, so three of them with two spaces make 116. This
  // rules out that two empty texts are found equal below.
  EXPECT_EQ(ids.size(), 3 * 38u + 2);
  EXPECT_EQ(valuesOf(query<ITable>(copied).get(), L"GlobalID"), ids);

  // Also behind rows that had none: then nobody is told that they are lost.
  createPoints(L"places", 1);
  const std::wstring older = folder.file(L"older.shp");
  ASSERT_OK(copy(L"places", older)) << codes();
  messages->Clear();
  ASSERT_OK(copy(L"input", older)) << codes();
  // No message at all is expected, thus also no warning about global ids.
  EXPECT_EQ(told(), "");
}

TEST_P(CopyRows, UndoesATransactionThatIsNotCommitted) {
  const auto places = createPoints(L"places", 1);
  const auto write = [&](bool commit) {
    // Declared before the row, the transaction is destroyed after it. Without a commit its end
    // undoes the new row.
    const auto transaction = startTransaction(query<IDataset>(places).get(), environments.get());
    ComPtr<IRow> row;
    EXPECT_OK(places->CreateRow(row.out()));
    EXPECT_OK(row->Store());
    // Commits twice, since a second call has to succeed and change nothing.
    for (int again = 0; commit && again < 2; ++again) {
      EXPECT_OK(transaction->Commit());
    }
  };
  write(false);
  // The row was stored, but only within the transaction, so the one from the start is left.
  EXPECT_EQ(count(places.get()), 1);
  write(true);
  EXPECT_EQ(count(places.get()), 2);
}

}  // namespace
}  // namespace qiro::test
