/*
 * Tests what becomes of the output of a tool, and of the rows it edits, when the tool succeeds,
 * fails or goes away. DeleteOutput clears the place of an output; while a ReplacedOutputs is alive
 * the old data is put aside, and finish drops it or brings it back according to the result it is
 * given. The ReplacedOutputs must therefore exist before DeleteOutput is called. Edit sessions are
 * similar: SetupEditSession opens one, and CleanupEditSession, or the end of the tool, closes it
 * with the edits kept or dropped.
 */
#include <fstream>
#include <thread>

#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geodatabase/transaction.h"
#include "platform/gp/layervalues.h"
#include "qiro/toolbase/replacedoutputs.h"
#include "tests/support/geodatabase.h"
#include "tests/toolbase/fixture.h"

namespace qiro {
namespace {

using test::PlainTool;
using test::summaryOf;

class ToolOutputs : public test::Geodatabase {
 protected:
  ComPtr<IDataElement> element(const wchar_t* name) {
    const auto made = create<IDataElement>(CLSID_DEFeatureClass);
    // Nothing is opened or created here, so an element can also stand for data that is not there.
    made->put_CatalogPath(folder.file(std::wstring(L"city.gdb/") + name).c_str());
    return made;
  }
  bool exists(const wchar_t* name) {
    VARIANT_BOOL there = VARIANT_FALSE;
    query<IWorkspaceNames>(workspace)->NameExists(qiroDTAny, name, &there);
    return there != VARIANT_FALSE;
  }
  ComPtr<IGPUtilities> utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<IGPMessages> messages = create<IGPMessages>(CLSID_GPMessages);
};

TEST_F(ToolOutputs, AreReplacedOnlyWhenThatIsAllowed) {
  createPoints(L"roads", 3);
  const auto output = element(L"roads");
  EXPECT_EQ(GPFunctionBase::DeleteOutput(nullptr, VARIANT_TRUE, utilities.get(), messages.get()), S_OK);
  EXPECT_EQ(GPFunctionBase::DeleteOutput(output.get(), VARIANT_FALSE, utilities.get(), messages.get()),
            E_FAIL);
  EXPECT_EQ(summaryOf(messages.get(), 0).Left(7), L"100/258");
  EXPECT_TRUE(exists(L"roads"));
  EXPECT_OK(GPFunctionBase::DeleteOutput(output.get(), VARIANT_TRUE, utilities.get(), messages.get()));
  EXPECT_FALSE(exists(L"roads"));
  // With nothing left to replace, the ban on overwriting is no obstacle.
  EXPECT_OK(GPFunctionBase::DeleteOutput(output.get(), VARIANT_FALSE, utilities.get(), messages.get()));
}

// With everything that belongs to it: rows, shapes, indexes, attachments.
TEST_F(ToolOutputs, ComeBackWholeWhenTheToolFails) {
  // The old and the new table get the same index and attachments, so the names listed below are
  // the same for both results and anything left over would stand out.
  const auto addIndex = [](ITable* table) {
    const auto fields = create<IFieldsEdit>(CLSID_Fields);
    const auto index = create<IIndexEdit>(CLSID_Index);
    fields->AddField(test::makeField(L"NAME", qiroFieldTypeString).get());
    index->put_Name(L"byname");
    index->putref_Fields(query<IFields>(fields).get());
    return table->AddIndex(query<IIndex>(index).get());
  };
  auto roads = createPoints(L"roads", 3);
  ASSERT_OK(addIndex(roads.get()));
  ASSERT_OK(query<ITableAttachments>(roads)->AddAttachments());
  roads.reset();
  // The failing round comes first: it must bring back the 3 rows, which the second round then
  // replaces with 7.
  for (const HRESULT result : {E_FAIL, S_OK}) {
    ReplacedOutputs replaced;
    ASSERT_OK(
        GPFunctionBase::DeleteOutput(element(L"roads").get(), VARIANT_TRUE, utilities.get(), messages.get()));
    EXPECT_FALSE(exists(L"roads"));
    const auto made = createPoints(L"roads", 7);
    ASSERT_OK(addIndex(made.get()));
    ASSERT_OK(query<ITableAttachments>(made)->AddAttachments());
    EXPECT_EQ(replaced.finish(result, messages.get()), result);
    ComPtr<ITable> left;
    ASSERT_OK(features->OpenTable(L"roads", left.out()));
    EXPECT_EQ(test::count(left.get()), result == S_OK ? 7 : 3);
    // The pattern would also catch a table put aside under a longer name that begins with roads,
    // so the exact list shows that none is left.
    EXPECT_EQ(test::askSqlite(file(),
                              "SELECT group_concat(name) FROM (SELECT name FROM sqlite_schema "
                              "WHERE name LIKE 'roads%' ORDER BY name)"),
              "roads,roads__ATTACH,roads__ATTACH~gone,roads__ATTACH~rows,roads~byname");
    EXPECT_EQ(test::askSqlite(file(), "SELECT name, origin, destination FROM qiro_relationships"),
              "roads__ATTACHREL|roads|roads__ATTACH");
  }
  std::int32_t told = 0;
  messages->get_Count(&told);
  // The relationship of the attachments is replaced along with the table and gives no message.
  EXPECT_EQ(told, 0);
}

// SQLite knows that of ASCII alone.
TEST_F(ToolOutputs, OfTheSameNameInOtherLettersAreTheSame) {
  createPoints(L"\u00e9t\u00e9", 3).reset();
  ReplacedOutputs replaced;
  // The table has small letters and the output is asked for with a capital. Were they taken for
  // different names, the old table would not be put aside and the 7 new rows would lie beside it.
  ASSERT_OK(GPFunctionBase::DeleteOutput(element(L"\u00c9t\u00e9").get(), VARIANT_TRUE, utilities.get(),
                                         messages.get()));
  createPoints(L"\u00c9t\u00e9", 7).reset();
  EXPECT_EQ(replaced.finish(E_FAIL, messages.get()), E_FAIL);
  ComPtr<ITable> left;
  ASSERT_OK(features->OpenTable(L"\u00e9t\u00e9", left.out()));
  EXPECT_EQ(test::count(left.get()), 3);
  EXPECT_FALSE(exists(L"\u00e9t\u00e9_replaced"));
  EXPECT_EQ(test::askSqlite(file(), "SELECT count(*) FROM qiro_objects"), "0");
}

// Where nothing lay, nothing stays of a failed tool; what others have made there meanwhile does.
TEST_F(ToolOutputs, GoWhenTheToolFailsWhereNothingLay) {
  for (const HRESULT result : {E_FAIL, S_OK}) {
    ReplacedOutputs run;
    for (const wchar_t* const name : {L"roads", L"theirs"})
      ASSERT_OK(
          GPFunctionBase::DeleteOutput(element(name).get(), VARIANT_TRUE, utilities.get(), messages.get()));
    createPoints(L"roads", 3).reset();
    // Made in another thread, theirs is not the work of the run and survives its failure. In the
    // second round DeleteOutput takes it away and nobody makes it anew, so it is gone.
    if (FAILED(result)) std::thread([&] { createPoints(L"theirs", 3).reset(); }).join();
    EXPECT_EQ(run.finish(result, messages.get()), result);
    EXPECT_EQ(exists(L"roads"), result == S_OK);
    EXPECT_EQ(exists(L"theirs"), FAILED(result));
  }
}

TEST_F(ToolOutputs, TellWhichRelationshipsTheyEnd) {
  ComPtr<IRelationshipClass> made;
  auto roads = createPoints(L"roads", 3);
  ASSERT_OK(query<ITableAttachments>(roads)->AddAttachments());
  ASSERT_OK(features->CreateRelationshipClass(L"signs_of_roads", query<IObjectClass>(roads).get(),
                                              query<IObjectClass>(createPoints(L"signs", 3)).get(), L"", L"",
                                              qiroRelCardinalityOneToMany, L"NUM", L"NUM", made.out()));
  made.reset(), roads.reset();
  ASSERT_OK(
      GPFunctionBase::DeleteOutput(element(L"roads").get(), VARIANT_TRUE, utilities.get(), messages.get()));
  std::int32_t told = 0;
  messages->get_Count(&told);
  // The relationship made by name is told; the one that came with the attachments is not.
  EXPECT_EQ(told, 1);
  EXPECT_GE(summaryOf(messages.get(), 0).Find(L"'signs_of_roads'"), 0);
}

// A report without a line counts as no table, and a tool would write it but once.
TEST_F(ToolOutputs, ThatNobodyCanOpenGiveWayInFolders) {
  const std::filesystem::path report = folder.path() / "report.txt";
  const auto output = create<IDataElement>(CLSID_DEFile);
  ASSERT_OK(output->put_CatalogPath(folder.file(L"report.txt").c_str()));
  // Creates the file and closes it at once, so it is empty.
  std::ofstream{report};
  const auto remove = [&] {
    EXPECT_OK(GPFunctionBase::DeleteOutput(output.get(), VARIANT_TRUE, utilities.get(), messages.get()));
    EXPECT_FALSE(std::filesystem::exists(report));
  };
  {
    ReplacedOutputs replaced;
    remove();
    // The failed run brings the file back; the last call of remove is made outside a run and
    // deletes it for good.
    replaced.finish(E_FAIL, messages.get());
  }
  EXPECT_TRUE(std::filesystem::exists(report));
  remove();
}

// A full disk, or somebody who holds the data, is gone some time later.
TEST_F(ToolOutputs, ThatCannotComeBackAtOnceDoSoLater) {
  createPoints(L"roads", 3).reset();
  {
    ReplacedOutputs replaced;
    ASSERT_OK(
        GPFunctionBase::DeleteOutput(element(L"roads").get(), VARIANT_TRUE, utilities.get(), messages.get()));
    createPoints(L"roads", 0).reset();
    // Taking the new table out of the geodatabase deletes its row in gpkg_contents, which the
    // trigger refuses, so the old one cannot return yet. The new table has no rows, so the 3
    // counted later must be the old ones.
    test::askSqlite(
        file(), "CREATE TRIGGER held BEFORE DELETE ON gpkg_contents BEGIN SELECT raise(ABORT, 'held'); END");
    EXPECT_EQ(replaced.finish(E_FAIL, messages.get()), E_FAIL);
  }
  EXPECT_TRUE(summaryOf(messages.get(), 0).Find(L"'roads'") >= 0);
  test::askSqlite(file(), "DROP TRIGGER held");
  ComPtr<IUnknown> roads;
  // Opening the data by its path makes up for the return that failed.
  ASSERT_OK(utilities->OpenDatasetFromPath(folder.file(L"city.gdb/roads").c_str(), roads.out()));
  EXPECT_EQ(test::count(query<ITable>(roads).get()), 3);
  EXPECT_FALSE(exists(L"roads_replaced"));
}

TEST_F(ToolOutputs, ALayersQueryAndSelectionComeWithItsClass) {
  const auto points = createPoints(L"points", 10);
  const auto layer = create<IGPFeatureLayer>(CLSID_GPFeatureLayer);
  query<IGPLayer>(layer)->put_NameString(folder.file(L"city.gdb/points").c_str());
  layer->put_WhereClause(L"NUM > 2");
  for (const std::int32_t id : {2, 5, 7}) layer->AddToFIDSet(id);
  ComPtr<IFeatureClass> opened;
  ComPtr<IQueryFilter> filter;
  ASSERT_OK(GPFunctionBase::DecodeFeatureLayer(query<IGPValue>(layer).get(), utilities.get(), opened.out(),
                                               filter.out()));
  // The filter joins both conditions: three ids are selected, and one of them fails NUM > 2.
  EXPECT_EQ(test::count(query<ITable>(opened).get(), filter.get()), 2);

  ComPtr<ITable> table;
  EXPECT_TRUE(FAILED(GPFunctionBase::DecodeTableView(test::valueOf(L"GPString", L"nowhere").get(),
                                                     utilities.get(), table.out(), filter.out())));
  EXPECT_FALSE(table);
}

// Edits that a tool makes through its session are kept or dropped as a whole, and once.
class EditSessionsOfTools : public ToolOutputs, public testing::WithParamInterface<const wchar_t*> {
 protected:
  void SetUp() override {
    ToolOutputs::SetUp();
    const std::wstring name = GetParam();
    // The geodatabase made by the base class serves city.gdb as it is. For town.gpkg, workspace
    // and features are pointed at a new file, so createPoints and the sessions work there.
    if (!name.ends_with(L".gpkg")) return;
    factory = create<IWorkspaceFactory>(CLSID_SqliteWorkspaceFactory);
    ASSERT_OK(factory->Create(folder.path().wstring().c_str(), GetParam(), nullptr, 0, nullptr));
    ASSERT_OK(factory->OpenFromFile(folder.file(name).c_str(), 0, workspace.out()));
    features = query<IFeatureWorkspace>(workspace);
  }
};
INSTANTIATE_TEST_SUITE_P(Kinds, EditSessionsOfTools, testing::Values(L"city.gdb", L"town.gpkg"),
                         [](const auto& kind) { return kind.index ? "InAGeoPackage" : "InAGeodatabase"; });

TEST_P(EditSessionsOfTools, KeepOrDropTheirEdits) {
  const auto points = createPoints(L"points", 2);
  const auto edit = query<IWorkspaceEdit>(workspace);
  const auto rowClass = query<IClass>(points);
  // Dropping comes first and leaves the 2 rows for the second round, which deletes them for good.
  for (const bool abort : {true, false}) {
    const auto tool = make<PlainTool>();
    ASSERT_OK(tool->SetupEditSession(rowClass.get(), true));
    VARIANT_BOOL editing = VARIANT_FALSE;
    edit->IsBeingEdited(&editing);
    EXPECT_TRUE(editing);
    {
      const auto copy = make<PlainTool>(*tool);  // goes at once, and leaves the session alone
    }
    ASSERT_OK(points->DeleteSearchedRows(nullptr));
    EXPECT_OK(tool->CleanupEditSession(tool.get(), abort));
    edit->IsBeingEdited(&editing);
    EXPECT_FALSE(editing);
    EXPECT_EQ(test::count(points.get()), abort ? 2 : 0);
  }
}

TEST_F(ToolOutputs, AnEditSessionThatCannotBeHadIsTold) {
  ComPtr<IWorkspace> plainFolder;
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory)
                ->OpenFromFile(folder.path().wstring().c_str(), 0, plainFolder.out()));
  // createPoints writes through features, so the points now go to a folder of shapefiles, where no
  // edit session can be had.
  features = query<IFeatureWorkspace>(plainFolder);
  const auto rowClass = query<IClass>(createPoints(L"points", 2));
  const auto tool = make<PlainTool>();
  // The flag decides whether the missing session is told: S_FALSE with it, S_OK without.
  EXPECT_EQ(tool->SetupEditSession(rowClass.get(), true), S_FALSE);
  EXPECT_EQ(tool->SetupEditSession(rowClass.get(), false), S_OK);
}

// Also those that it could not keep, as it had begun an output in its session.
TEST_F(ToolOutputs, AToolThatGoesDiscardsItsEdits) {
  const auto points = createPoints(L"points", 2);
  for (const bool hasOutput : {false, true}) {
    {
      const auto tool = make<PlainTool>();
      ASSERT_OK(tool->SetupEditSession(query<IClass>(points).get(), true));
      // Declared after tool, so it ends first; the tool then goes with no output open and can drop
      // its edits.
      const Transaction output = hasOutput ? Transaction(workspace.get()) : Transaction();
      ASSERT_OK(points->DeleteSearchedRows(nullptr));
      if (hasOutput) {
        // While the transaction is open the edits cannot be saved. The refusal must leave the
        // session to the tool, which drops the edits when it goes.
        EXPECT_EQ(tool->CleanupEditSession(tool.get(), false), E_UNEXPECTED);
      }
    }
    // Begins as true so that a call which sets nothing is not taken for a closed session.
    VARIANT_BOOL editing = VARIANT_TRUE;
    query<IWorkspaceEdit>(workspace)->IsBeingEdited(&editing);
    EXPECT_FALSE(editing);
    EXPECT_EQ(test::count(points.get()), 2);
  }
  test::pendingError();
}

}  // namespace
}  // namespace qiro
