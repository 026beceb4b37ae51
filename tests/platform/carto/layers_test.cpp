/*
 * Checks that layers and standalone tables keep their definition, selection, fields, joins and
 * data source when they are copied, written to a layer file and opened again, also when the data
 * is moved, missing, renamed or written anew. Most tests build a layer over a small table in a
 * temporary geodatabase, change it through its interfaces and compare the selected ids as text.
 * Tests that read a file back first drop the layer and the fixture's own references, so that what
 * they see comes from the file. The last two tests save or copy one layer while several threads
 * use it.
 */
#include "platform/carto/joins.h"
#include "platform/carto/layer.h"

#include <atomic>
#include <barrier>
#include <filesystem>
#include <thread>

#include "platform/carto/layerwords.h"
#include "platform/carto/repointing.h"
#include "platform/com/clone.h"
#include "platform/com/losses.h"
#include "platform/com/stream.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geodatabase/replaceddata.h"
#include "platform/geodatabase/selection.h"
#include "platform/geodatabase/table.h"
#include "platform/gp/fieldvalues.h"
#include "platform/os/files.h"
#include "platform/text/objectstream.h"
#include "platform/text/told.h"
#include "tests/support/geodatabase.h"
#include "tests/support/sharedjobs.h"

namespace qiro::test {
namespace {

// The ids of a selection, joined by blanks; "none" where there is none.
std::string idsOf(const ComPtr<ISelectionSet>& selection) {
  ComPtr<IEnumIDs> ids;
  std::string text;
  // A missing selection reads "none", while a selection without rows would read as an empty text,
  // so the two can be told apart.
  if (!selection) return "none";
  EXPECT_OK(selection->get_IDs(ids.out()));
  // Next hands out one id per call and ends the loop with anything but S_OK. The check of ids
  // keeps a failed get_IDs, which is already reported, from being followed by a call on null.
  for (std::int32_t id = 0; ids && ids->Next(&id) == S_OK;)
    text += (text.empty() ? "" : " ") + std::to_string(id);
  return text;
}
std::string selected(ILayer* layer) {
  ComPtr<ISelectionSet> selection;
  EXPECT_OK(query<ILayerSelection>(layer)->get_SelectionSet(selection.out()));
  return idsOf(selection);
}
std::string definition(ILayer* layer) {
  BString text;
  EXPECT_OK(query<ILayerDefinition>(layer)->get_DefinitionExpression(text.out()));
  return narrow(text.view());
}
bool isValid(ILayer* layer) {
  VARIANT_BOOL valid = VARIANT_FALSE;
  // A layer that cannot answer counts as not valid.
  return SUCCEEDED(layer->get_Valid(&valid)) && valid;
}
bool areEqual(ILayer* a, ILayer* b) { return isEqualObject(a, b); }

class Layers : public Geodatabase {
 protected:
  // Ten points with the object ids 1 to 10 and the numbers 0 to 9.
  ComPtr<ILayer> pointLayer() {
    // An object id is one more than the number in its row, so NUM = 7 selects the id 8. The
    // expected texts below rest on this.
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    EXPECT_OK(layer->putref_FeatureClass(query<IFeatureClass>(createPoints(L"points", 10)).get()));
    return query<ILayer>(layer);
  }
  static HRESULT select(ILayer* layer, const wchar_t* clause,
                        qiroSelectionResultEnum method = qiroSelectionResultNew) {
    // The result is handed back unchecked, because some tests expect the selection to fail.
    return query<ILayerSelection>(layer)->SelectFeatures(where(clause).get(), method, VARIANT_FALSE);
  }
  void closeData() {
    // Drops the references of the fixture. Layers hold the data too, so a test must also release
    // its own before it moves the data or opens it afresh.
    workspace.reset();
    features.reset();
    factory.reset();
  }
  std::wstring layerFile() const { return folder.file(L"points.lyr"); }
};

TEST_F(Layers, QuerySelectionAndFieldsSurviveCopiesAndFiles) {
  auto layer = pointLayer();
  EXPECT_EQ(selected(layer.get()), "none");
  ASSERT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(L"NUM > 2"));
  // The definition limits what can be selected: NUM above 2 and below 6 are 3, 4 and 5, with the
  // ids 4 5 6. Without it the ids 1 2 3 would be found too.
  ASSERT_OK(select(layer.get(), L"NUM < 6"));
  EXPECT_EQ(selected(layer.get()), "4 5 6");
  const auto fields = create<IGPFieldInfo>(CLSID_GPFieldInfo);
  ASSERT_OK(fields->AddField(L"NUM", L"NUMBER", VARIANT_TRUE, 0));
  ASSERT_OK(fields->AddField(L"NAME", L"NAME", VARIANT_FALSE, 0));
  ASSERT_OK(query<IFieldInfoHolder>(layer)->putref_FieldInfo(fields.get()));

  auto copy = cloneOf(layer);
  ASSERT_TRUE(copy);
  EXPECT_TRUE(areEqual(layer.get(), copy.get()));
  ASSERT_OK(select(copy.get(), L"NUM = 9"));
  EXPECT_EQ(selected(copy.get()), "10");
  EXPECT_EQ(selected(layer.get()), "4 5 6") << "a copy selects for itself";
  // The selection is part of what is compared, so the copies differ as soon as one of them selects
  // something else.
  EXPECT_FALSE(areEqual(layer.get(), copy.get()));

  ASSERT_OK(saveLayerFile(layer.get(), layerFile().c_str()));
  // The copy must go as well, or it would keep the data open.
  layer.reset(), copy.reset(), closeData();
  ComPtr<ILayer> opened;
  ASSERT_OK(openLayerFile(layerFile().c_str(), opened.out()));
  EXPECT_TRUE(isValid(opened.get()));
  EXPECT_EQ(definition(opened.get()), "NUM > 2");
  EXPECT_EQ(selected(opened.get()), "4 5 6");
  ComPtr<IGPFieldInfo> kept;
  ASSERT_OK(query<IFieldInfoHolder>(opened)->get_FieldInfo(kept.out()));
  // Compared with the object that was put in before the layer was saved, which shows that names
  // and visibility went through the file.
  EXPECT_TRUE(isEqualObject(kept.get(), fields.get()));
}

TEST_F(Layers, ResultsCombineWithTheSelection) {
  // Each method is tried twice: on a layer without a selection, and on one where the id 5 is in
  // both the old rows and the found ones. XOR of 3 4 5 and 5 6 7 drops the shared 5 and leaves 3 4
  // 6 7.
  const struct {
    qiroSelectionResultEnum method;
    const char* afterNone;
    const char* afterSome;  // 3 4 5 are selected, 5 6 7 are found
  } cases[] = {
      {qiroSelectionResultNew, "5 6 7", "5 6 7"},   {qiroSelectionResultAdd, "5 6 7", "3 4 5 6 7"},
      {qiroSelectionResultSubtract, "none", "3 4"}, {qiroSelectionResultAnd, "none", "5"},
      {qiroSelectionResultXOR, "5 6 7", "3 4 6 7"},
  };
  const auto layer = pointLayer();
  for (const auto& test : cases) {
    SCOPED_TRACE(test.method);
    ASSERT_OK(query<ILayerSelection>(layer)->Clear());
    ASSERT_OK(select(layer.get(), L"OBJECTID BETWEEN 5 AND 7", test.method));
    EXPECT_EQ(selected(layer.get()), test.afterNone);
    // Uses the default method, which replaces whatever the step before has left selected.
    ASSERT_OK(select(layer.get(), L"OBJECTID BETWEEN 3 AND 5"));
    ASSERT_OK(select(layer.get(), L"OBJECTID BETWEEN 5 AND 7", test.method));
    EXPECT_EQ(selected(layer.get()), test.afterSome);
  }
  // A number that names no method gives E_INVALIDARG, while a clause that cannot be evaluated
  // gives some failure.
  EXPECT_EQ(select(layer.get(), L"", static_cast<qiroSelectionResultEnum>(5)), E_INVALIDARG);
  EXPECT_LT(select(layer.get(), L"NO_SUCH_FIELD = 1"), 0);
}

TEST_F(Layers, SelectAmongTheRowsThatDefineThem) {
  const auto layer = pointLayer();
  ASSERT_OK(select(layer.get(), L"NUM IN (1, 3, 5)"));
  ComPtr<ISelectionSet> odd;
  ASSERT_OK(query<ILayerSelection>(layer)->get_SelectionSet(odd.out()));
  // The layer now consists of the rows 2 4 6. NUM > 2 alone would find the ids 4 to 10, and 4 and
  // 6 are in both.
  ASSERT_OK(query<ILayerDefinition>(layer)->putref_DefinitionSelectionSet(odd.get()));
  ASSERT_OK(select(layer.get(), L"NUM > 2"));
  EXPECT_EQ(selected(layer.get()), "4 6");
}

TEST_F(Layers, MissingDataLosesNothing) {
  auto layer = pointLayer();
  ASSERT_OK(select(layer.get(), L"NUM = 7"));
  ASSERT_OK(saveLayerFile(layer.get(), layerFile().c_str()));
  layer.reset(), closeData();
  // From here on the path in the layer file leads nowhere until the folder gets its old name back.
  std::filesystem::rename(folder.path() / "city.gdb", folder.path() / "away.gdb");

  ComPtr<ILayer> opened;
  ASSERT_OK(openLayerFile(layerFile().c_str(), opened.out()));
  // Opening succeeds without the data. The layer only reports that it is not valid, shows no
  // selection and refuses to select.
  EXPECT_FALSE(isValid(opened.get()));
  EXPECT_EQ(selected(opened.get()), "none");
  EXPECT_LT(select(opened.get(), L"NUM = 1"), 0);
  // The copy is written over the first file while the data is away, so both copying and saving
  // have to pass on a source and a selection that cannot be looked up.
  ASSERT_OK(saveLayerFile(cloneOf(opened).get(), layerFile().c_str()));

  std::filesystem::rename(folder.path() / "away.gdb", folder.path() / "city.gdb");
  ASSERT_OK(openLayerFile(layerFile().c_str(), opened.out()));
  EXPECT_TRUE(isValid(opened.get()));
  // The id 8 stands for NUM = 7, selected before the first save; it has come through two files and
  // a copy.
  EXPECT_EQ(selected(opened.get()), "8");
}

TEST_F(Layers, AreNotValidWhenTheirDataGoesWhileTheyHaveItOpen) {
  const auto layer = pointLayer();
  const auto table = create<IStandaloneTable>(CLSID_StandaloneTable);
  ComPtr<IFeatureClass> points;
  ASSERT_OK(query<IFeatureLayer>(layer)->get_FeatureClass(points.out()));
  ASSERT_OK(table->putref_Table(query<ITable>(points).get()));
  EXPECT_TRUE(isValid(layer.get()) && told(table, &IStandaloneTable::get_Valid));
  // The layer and the table are still open here, so being valid must depend on whether the data is
  // in its place now and not on whether it was once opened.
  std::filesystem::rename(folder.path() / "city.gdb", folder.path() / "away.gdb");
  EXPECT_FALSE(isValid(layer.get()) || told(table, &IStandaloneTable::get_Valid));
  std::filesystem::rename(folder.path() / "away.gdb", folder.path() / "city.gdb");
  EXPECT_TRUE(isValid(layer.get()) && told(table, &IStandaloneTable::get_Valid));
}

// Nobody else's layers in a map could be saved.
class LostLayers : public OfEveryKind<Layers> {};
INSTANTIATE_FOR_KINDS(LostLayers);

TEST_P(LostLayers, AreSavedAllTheSame) {
  const auto layer = pointLayer();
  ComPtr<IFeatureClass> points;
  ASSERT_OK(select(layer.get(), L"NUM = 7"));
  ASSERT_OK(query<IFeatureLayer>(layer)->get_FeatureClass(points.out()));
  // The layer still refers to the class and has a row of it selected when the data is deleted, and
  // saving has to succeed nevertheless.
  ASSERT_OK(query<IDataset>(points)->Delete());
  EXPECT_OK(saveLayerFile(layer.get(), layerFile().c_str()));
}

TEST_F(Layers, RelativeSourcesMoveAlongWithTheFile) {
  auto layer = pointLayer();
  // Sources are written relative to this folder, which is also where the layer file goes. The
  // layer is put into a group, so the base has to work for a member and not just for the outermost
  // layer.
  ASSERT_OK(query<IDataLayer>(layer)->put_RelativeBase(folder.path().wstring().c_str()));
  auto group = create<IGroupLayer>(CLSID_GroupLayer);
  ASSERT_OK(group->Add(layer.get()));
  ASSERT_OK(saveLayerFile(query<ILayer>(group).get(), layerFile().c_str()));
  layer.reset(), group.reset(), closeData();

  const TemporaryFolder other;
  // The name has letters outside ASCII, written as UTF-8 bytes. The literal is split because "e"
  // is a hexadecimal digit and would otherwise be read as part of the escape before it.
  const std::filesystem::path elsewhere = other.path() /
                                          "Gr\xC3\xB6\xC3\x9F"
                                          "e";
  std::filesystem::create_directory(elsewhere);
  // Opens the moved file, takes the first member of the group and follows its data source name to
  // the workspace. The result is the folder that contains the geodatabase in use.
  const auto pathAfterOpening = [&] {
    ComPtr<ILayer> opened, member;
    ComPtr<IName> name;
    ComPtr<IWorkspaceName> place;
    BString path;
    EXPECT_OK(openLayerFile(fromUtf8((elsewhere / "points.lyr").string()).c_str(), opened.out()));
    EXPECT_OK(query<ICompositeLayer>(opened)->get_Layer(0, member.out()));
    EXPECT_TRUE(isValid(member.get()));
    EXPECT_OK(query<IDataLayer>(member)->get_DataSourceName(name.out()));
    EXPECT_OK(query<IDatasetName>(name)->get_WorkspaceName(place.out()));
    EXPECT_OK(place->get_PathName(path.out()));
    return toSystemPath(path.view()).parent_path();
  };
  // Only the layer file is copied. Nothing lies at the relative place, so the layer has to go back
  // to the full path of the original data.
  std::filesystem::copy_file(layerFile(), elsewhere / "points.lyr");
  EXPECT_EQ(pathAfterOpening(), folder.path()) << "the data stayed behind";
  // Now the data exists in both places, and the one beside the layer file has to win.
  std::filesystem::copy(folder.path() / "city.gdb", elsewhere / "city.gdb",
                        std::filesystem::copy_options::recursive);
  EXPECT_EQ(pathAfterOpening(), elsewhere);
}

TEST_F(Layers, DamagedFilesAreRefused) {
  const auto layer = pointLayer();
  ASSERT_OK(select(layer.get(), L"NUM < 3"));
  ASSERT_OK(saveLayerFile(layer.get(), layerFile().c_str()));
  std::string bytes;
  ASSERT_TRUE(readFile(layerFile(), bytes));
  // Tries every length short of the whole, from 0 on. Even a stream that lacks just its last byte
  // must fail to load, not give a layer with something left out.
  for (std::size_t length = 0; length < bytes.size(); ++length) {
    ComPtr<IStream> cut;
    ComPtr<ILayer> opened;
    CreateMemoryStream(cut.out());
    ASSERT_OK(query<IMemoryBlob>(cut)->ImportFromMemory(bytes.data(), static_cast<ULONG>(length), false));
    ASSERT_LT(LoadObject(opened, cut.get()), 0) << length << " of " << bytes.size();
  }
  // A null object is a stream, but no layer file.
  for (const std::string& content : {bytes.substr(0, 100), std::string(16, '\0'), std::string()}) {
    ComPtr<ILayer> opened;
    ASSERT_TRUE(writeFileWhole(layerFile(), content));
    EXPECT_LT(openLayerFile(layerFile().c_str(), opened.out()), 0);
    EXPECT_FALSE(opened);
  }
  ComPtr<ILayer> none;
  EXPECT_LT(openLayerFile(folder.file(L"none.lyr").c_str(), none.out()), 0);
  EXPECT_LT(saveLayerFile(layer.get(), folder.file(L"no folder/points.lyr").c_str()), 0);
}

TEST_F(Layers, GroupsHoldTheLayersThemselvesAndCopyThem) {
  const auto layer = pointLayer();
  const auto group = create<IGroupLayer>(CLSID_GroupLayer), outer = create<IGroupLayer>(CLSID_GroupLayer);
  ASSERT_OK(group->Add(layer.get()));
  ASSERT_OK(outer->Add(query<ILayer>(group).get()));
  // outer already contains group, so this would close a circle, and whatever walks through the
  // members would never end.
  EXPECT_EQ(group->Add(query<ILayer>(outer).get()), E_INVALIDARG) << "a group in itself";

  const auto memberOf = [](const ComPtr<IGroupLayer>& of) {
    ComPtr<ILayer> member;
    EXPECT_OK(query<ICompositeLayer>(of)->get_Layer(0, member.out()));
    return member;
  };
  EXPECT_TRUE(isSameObject(memberOf(group), layer));
  // The copy reaches down to the innermost layer: renaming the original makes the two differ, and
  // removing it from group leaves the copied group with its one member.
  const auto copy = cloneOf(outer);
  EXPECT_TRUE(isEqualObject(copy.get(), outer.get()));
  ASSERT_OK(layer->put_Name(L"renamed"));
  EXPECT_FALSE(isEqualObject(copy.get(), outer.get()));
  ASSERT_OK(group->Delete(layer.get()));
  // The layer is no longer a member after the first call, and removing what is not there is an
  // error.
  EXPECT_EQ(group->Delete(layer.get()), E_INVALIDARG);
  std::int32_t count = -1;
  ASSERT_OK(query<ICompositeLayer>(memberOf(copy))->get_Count(&count));
  EXPECT_EQ(count, 1);
}

// The rows that were selected are gone, and their ids mean others.
TEST_F(Layers, GoOnWithDataThatAnotherProgramHasWrittenAnew) {
  const auto layer = pointLayer();
  const auto notes = createPoints(L"notes", 4), other = createPoints(L"other", 3);
  const auto view = create<IStandaloneTable>(CLSID_StandaloneTable);
  ASSERT_OK(view->putref_Table(notes.get()));
  ComPtr<IFeatureClass> points;
  ComPtr<IRelationshipClass> related;
  ComPtr<ISelectionSet> some, selection, found;
  ComPtr<ICursor> rows;
  ASSERT_OK(query<IFeatureLayer>(layer)->get_FeatureClass(points.out()));
  // The numbers in notes are 0 to 3 and in other 0 to 2. The inner join with notes drops points
  // without a partner; the outer join with other keeps them.
  for (const auto& [partners, type] :
       {std::pair(notes, qiroLeftInnerJoin), std::pair(other, qiroLeftOuterJoin)}) {
    ASSERT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                  ->OpenRelationshipClass(L"r", query<IObjectClass>(partners).get(), L"NUM",
                                          query<IObjectClass>(points).get(), L"NUM", L"", L"",
                                          qiroRelCardinalityOneToMany, related.out()));
    ASSERT_OK(query<IJoinHost>(layer)->AddJoin(related.get(), type));
  }
  ASSERT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(L"points.NUM > 0"));
  const auto shown = [&] {
    ComPtr<ITable> table;
    EXPECT_OK(query<IDisplayTable>(layer)->get_DisplayTable(table.out()));
    // Reads a joined field through the display table, so the text shows whether the join works.
    // With the inner join the numbers 1 to 3 remain at first, hence p1 p2 p3.
    return valuesOf(table.get(), L"notes.NAME", where(L"points.NUM > 0").get());
  };
  ASSERT_OK(select(layer.get(), L"points.NUM = 2"));
  ASSERT_OK(notes->Select(nullptr, qiroSelectionTypeIDSet, qiroSelectionOptionNormal, nullptr, some.out()));
  ASSERT_OK(query<ITableSelection>(view)->putref_SelectionSet(some.get()));
  EXPECT_EQ(shown(), "p1 p2 p3");

  // Lets a separate process overwrite a table of the geodatabase with the three rows of other,
  // while this process keeps its layers open. Afterwards the table has only the numbers 0 to 2.
  const auto write = [&](const std::string& name) {
    const std::string command = "ogr2ogr -update -overwrite -nln " + name + " " + file() + " " + file();
    ASSERT_EQ(std::system((command + " other").c_str()), 0);
  };
  write("notes");  // what is joined does not say which rows are selected
  EXPECT_EQ(shown(), "p1 p2");
  EXPECT_EQ(selected(layer.get()), "3");
  ASSERT_OK(query<ITableSelection>(view)->get_SelectionSet(selection.out()));
  // The view selects in notes itself, whose rows were replaced, so its set must refuse to be
  // searched and not return rows that happen to have the old ids.
  EXPECT_TRUE(FAILED(selection->Search(nullptr, VARIANT_TRUE, rows.out())));
  EXPECT_NE(pendingError().find("Select them again"), std::string::npos);

  write("points");
  EXPECT_EQ(shown(), "p1 p2");
  std::wstring told;
  {
    // Collects the sentences about what is lost while it is in scope. Saving succeeds, but has to
    // say that the selected rows are not kept.
    const Losses losses(L"points", [&](const std::wstring& sentence) { told += sentence; });
    ASSERT_OK(saveLayerFile(layer.get(), folder.file(L"points.lyr").c_str()));
  }
  EXPECT_NE(told.find(L"none of its selected rows"), told.npos) << narrow(told);
  // A copy must know as well as the layer itself that the selected ids are out of date.
  for (const auto& each : {layer, cloneOf(layer)}) {
    ASSERT_OK(query<ILayerSelection>(each)->get_SelectionSet(selection.out()));
    // A null here would look as if nothing had been selected; the set has to be there and fail
    // when it is used.
    ASSERT_TRUE(selection);
    EXPECT_TRUE(FAILED(
        selection->Select(nullptr, qiroSelectionTypeIDSet, qiroSelectionOptionNormal, nullptr, found.out())));
    // Adding needs the old rows and fails with them. A new selection does not, and works at once
    // on the replaced table: NUM = 1 has the id 2.
    EXPECT_TRUE(FAILED(select(each.get(), L"points.NUM = 1", qiroSelectionResultAdd)));
    EXPECT_OK(select(each.get(), L"points.NUM = 1"));
    EXPECT_EQ(selected(each.get()), "2");
  }
}

TEST_F(Layers, OfJoinsKeepWhatIsJoinedByTheFirstTablesOwnKey) {
  const auto points = createPoints(L"points", 3), notes = createPoints(L"notes", 3);
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ComPtr<IRelationshipClass> related;
  ComPtr<ITable> joined, shown;
  ComPtr<ILayer> opened;
  ASSERT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                ->OpenRelationshipClass(L"r", query<IObjectClass>(notes).get(), L"NUM",
                                        query<IObjectClass>(points).get(), L"NUM", L"", L"",
                                        qiroRelCardinalityOneToMany, related.out()));
  ASSERT_OK(joinTables(points.get(), related.get(), qiroLeftOuterJoin, joined.out()));
  ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(joined).get()));
  // The class of the layer is already a join with notes, and the same relationship is joined once
  // more. The second set of notes fields gets the prefix notes_1, and its key must still be found
  // in points after the file is read.
  ASSERT_OK(query<IJoinHost>(layer)->AddJoin(related.get(), qiroLeftOuterJoin));
  ASSERT_OK(saveLayerFile(query<ILayer>(layer).get(), layerFile().c_str()));
  ASSERT_OK(openLayerFile(layerFile().c_str(), opened.out()));
  ASSERT_OK(query<IDisplayTable>(opened)->get_DisplayTable(shown.out()));
  EXPECT_EQ(valuesOf(shown.get(), L"notes_1.NAME"), "p0 p1 p2");
}

TEST_F(Layers, StandaloneTablesKeepTheirQueryAndSelection) {
  const auto rows = createTable(L"rows", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID),
                                                     makeField(L"NUM", qiroFieldTypeInteger)}));
  for (int i = 0; i < 3; ++i) {
    ComPtr<IRow> row;
    ASSERT_OK(rows->CreateRow(row.out()));
    ASSERT_OK(row->Store());
  }
  const auto table = create<IStandaloneTable>(CLSID_StandaloneTable);
  ASSERT_OK(table->putref_Table(rows.get()));
  ASSERT_OK(query<ITableDefinition>(table)->put_DefinitionExpression(L"OBJECTID > 1"));
  ComPtr<ISelectionSet> two, kept;
  // Just the row 2 is selected, while the definition allows 2 and 3, so a copy that loses the
  // selection or mixes it with the definition would be noticed.
  ASSERT_OK(rows->Select(where(L"OBJECTID = 2").get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal,
                         nullptr, two.out()));
  ASSERT_OK(query<ITableSelection>(table)->putref_SelectionSet(two.get()));

  const auto copy = cloneOf(table);
  BString name, text;
  ASSERT_OK(copy->get_Name(name.out()));
  ASSERT_OK(query<ITableDefinition>(copy)->get_DefinitionExpression(text.out()));
  ASSERT_OK(query<ITableSelection>(copy)->get_SelectionSet(kept.out()));
  // No name was set on the view, so this one comes from the table.
  EXPECT_EQ(narrow(name.view()), "rows");
  EXPECT_EQ(narrow(text.view()), "OBJECTID > 1");
  EXPECT_EQ(idsOf(kept), "2");
  EXPECT_LT(query<IDataset>(table)->Delete(), 0) << "data is not deleted through its layer";
  EXPECT_EQ(count(rows.get()), 3);
}

// What its own table has gone through says nothing of the other one.
TEST(SelectedRows, HaveTheirIdsInOtherDataToo) {
  Jobs jobs(geodatabase), others(geodatabase);
  refill(jobs, 20);
  const auto name = told(others.table(), &IDataset::get_FullName);
  for (const bool isLink : {false, true}) {
    const auto table = create<IStandaloneTable>(CLSID_StandaloneTable);
    ComPtr<ISelectionSet> rows;
    ComPtr<ICursor> found;
    ComPtr<IRow> row;
    ASSERT_OK(table->putref_Table(jobs.table()));
    ASSERT_OK(jobs.table()->Select(where(L"NUM > 21").get(), qiroSelectionTypeIDSet,
                                   qiroSelectionOptionNormal, nullptr, rows.out()));
    ASSERT_OK(query<ITableSelection>(table)->putref_SelectionSet(rows.get()));
    // Points the table to the other data in two ways, once by replacing its link and once by
    // repointing the layer.
    ASSERT_OK(isLink ? query<IDataLinks>(table)->ReplaceLinkedName(qiroDataLinkOwn, 0, name.get())
                     : repointLayer(table.get(), name.get()));
    ASSERT_OK(query<ITableSelection>(table)->get_SelectionSet(rows.out()));
    ASSERT_OK(rows->Search(nullptr, VARIANT_FALSE, found.out()));
    ASSERT_EQ(found->NextRow(row.out()), S_OK);
    // The row was picked by NUM > 21, but the set now finds one with the number 2. So the ids have
    // carried over, and the values come from the other table.
    EXPECT_EQ(valueOf(row.get(), L"NUM").integer(), 2);
  }
}

// Between two runs of tools layers have no file open.
TEST_F(Layers, FollowATableThatIsRenamedWhileTheyHaveItOpen) {
  for (const bool hasSelection : {false, true}) {
    SCOPED_TRACE(hasSelection);
    const auto layer = pointLayer();
    // This reference comes from the layer itself, so the renaming goes through the same open class
    // and not through a second one.
    const auto data = query<IDataset>(told(layer, &IFeatureLayer::get_FeatureClass));
    if (hasSelection) {
      ASSERT_OK(select(layer.get(), L"NUM > 7"));
    }
    ASSERT_OK(data->Rename(L"renamed"));
    // Afterwards the layer has to open its data again, which works only if it has taken over the
    // new name.
    ASSERT_OK(query<ILayerWords>(layer)->LetGoOfData());
    EXPECT_TRUE(isValid(layer.get()));
    // Deleting also frees both names for the next round, which creates and renames the same table.
    ASSERT_OK(data->Delete());
  }
}

// Somebody keeps the ids for days. What is selected in the layer by then says nothing of them.
TEST_F(Layers, LetGoOfATableThatSetsOfIdsStillKnow) {
  const auto layer = pointLayer();
  ASSERT_OK(select(layer.get(), L"NUM > 1000"));
  const auto none = idSetOf(told(layer, &ILayerSelection::get_SelectionSet).get());
  ASSERT_OK(select(layer.get(), L"NUM > 7"));
  const auto ids = idSetOf(told(layer, &ILayerSelection::get_SelectionSet).get());
  // The selection refers to the table as well, so it has to go before the layer can let go of
  // everything.
  query<ILayerSelection>(layer)->putref_SelectionSet(nullptr);
  auto data = told(layer, &IFeatureLayer::get_FeatureClass);
  ASSERT_OK(query<ILayerWords>(layer)->LetGoOfData());
  // Release returns the number of references left. Taking one and giving it back therefore reads
  // the count without changing it: 1 is the variable data alone.
  data->AddRef();
  EXPECT_EQ(data->Release(), 1U) << "nobody else holds it";
  data.reset();
  EXPECT_FALSE(areReplaced(ids.get()));

  ComPtr<ITable> points;
  ASSERT_OK(features->OpenTable(L"points", points.out()));
  // A renamed table keeps its rows, so the ids still mean the same. Only when another table takes
  // the old name do they count as replaced.
  ASSERT_OK(query<IDataset>(points)->Rename(L"renamed"));
  points.reset();
  EXPECT_FALSE(areReplaced(ids.get()));
  createPoints(L"points", 10);
  EXPECT_TRUE(areReplaced(ids.get()));
  EXPECT_FALSE(areReplaced(none.get())) << "it has no rows to lose";
}

// What the name of its data does not know yet is looked up by the first who saves it.
TEST_F(Layers, AreWrittenAlikeByThreadsThatSaveThemAtOnce) {
  constexpr int kThreads = 4;
  const auto original = pointLayer();
  // Saves the layer into a stream in memory and returns the number of bytes, which is what the
  // threads are compared by.
  const auto sizeOf = [](ILayer* layer) {
    const auto stream = create<IStream>(CLSID_MemoryStream);
    ULONG size = 0;
    void* data = nullptr;
    EXPECT_OK(SaveObject(layer, stream.get(), false));
    EXPECT_OK(query<IMemoryBlob>(stream)->ExportToMemory(&data, &size));
    return size;
  };
  const ULONG wanted = sizeOf(cloneOf(original).get());
  for (int round = 0; round < 50 && !HasFailure(); ++round) {
    // Each round needs a fresh copy with a fresh name, because after the first save nothing is
    // left to look up. The loop ends early once a round has failed.
    const auto layer = cloneOf(original);
    query<IDataLayer>(layer)->put_DataSourceName(
        told(query<IDataset>(told(original, &IFeatureLayer::get_FeatureClass)), &IDataset::get_FullName)
            .get());
    // Holds the threads until all four are ready, so that their saves overlap instead of following
    // one another.
    std::barrier start(kThreads);
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; ++i)
      threads.emplace_back([&] {
        start.arrive_and_wait();
        EXPECT_EQ(sizeOf(layer.get()), wanted);
      });
    for (std::thread& thread : threads) thread.join();
  }
}

// A user changes the condition of a layer while tools read it.
TEST(LayersOfSeveralThreads, HaveOneConditionOrTheOther) {
  const auto layer = create<ILayerDefinition>(CLSID_FeatureLayer);
  // The two differ in every letter and in length, so a mixture of both, or a text cut short,
  // equals neither and is counted below.
  const std::wstring conditions[] = {std::wstring(50, L'a'), std::wstring(500, L'b')};
  layer->put_DefinitionExpression(conditions[0].c_str());
  std::atomic<bool> isOver = false;
  std::thread user([&] {
    for (int i = 0; i < 20000; ++i) layer->put_DefinitionExpression(conditions[i % 2].c_str());
    isOver = true;
  });
  int others = 0;
  // Reads by copying the layer for as long as the other thread writes. The atomic flag is set
  // after the last of the 20,000 changes and ends the loop.
  while (!isOver) {
    BString now;
    cloneOf(layer)->get_DefinitionExpression(now.out());
    others += now.view() != conditions[0] && now.view() != conditions[1];
  }
  user.join();
  EXPECT_EQ(others, 0);
}

}  // namespace
}  // namespace qiro::test
