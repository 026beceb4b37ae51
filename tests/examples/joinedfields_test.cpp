// Rows of joined layers on their way into tables that are there: each value comes into the field that is meant for it.
#include "platform/carto/joins.h"
#include "platform/carto/layer.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/meantfield.h"
#include "platform/geodatabase/relationship.h"
#include "platform/gp/environment.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/rastersupport.h"
#include "qiro/copying/copyfeatures.h"
#include "qiro/outputs/derivedoutputs.h"
#include "qiro/outputs/fieldmap.h"
#include "src/outputs/fieldlists.h"
#include "tests/support/scriptedlayers.h"

namespace qiro::test {
namespace {

// Two lots, of which the second has no name, and their owners. "Haus.Nr" has a dot of its own.
class JoinedFields : public ScriptedLayers {
 protected:
  // The partner tables are written straight into the database file before the workspace is opened.
  // Joins go by PIN against the NUM of a plot, which is 0 for the first and 1 for the second, so
  // Anna belongs to the first plot and Ben to the second. The layer "owned plots" is there for
  // every test.
  void SetUp() override {
    ScriptedLayers::SetUp();
    // "houses" has both "Haus.Nr" ('7a', '7b') and a plain Nr ('1', '2'), so a name that is cut at
    // its last dot gives the value of another field, and the tests can see it. "doors" has
    // "Haus.Nr" without a plain Nr: there the cut name should find nothing.
    askSqlite(
        file(),
        "CREATE TABLE owners (id INTEGER PRIMARY KEY, PIN INTEGER, NAME TEXT);"
        "INSERT INTO owners VALUES (1, 0, 'Anna'), (2, 1, 'Ben');"
        "CREATE TABLE houses AS SELECT 0 AS PIN, '7a' AS \"Haus.Nr\", '1' AS Nr UNION SELECT 1, '7b', '2';"
        "CREATE TABLE doors AS SELECT PIN, \"Haus.Nr\" FROM houses");
    openWorkspace();
    plots = createPoints(L"plots", 2);
    // The missing name, shown as "-" in the expected values, is what tells the fields apart: if
    // the owner's name strayed into the plot's field, "Ben" would stand there instead.
    ComPtr<IRow> second;
    ASSERT_OK(plots->GetRow(2, second.out()));
    ASSERT_OK(setValue(second.get(), L"NAME", Variant::null()));
    ASSERT_OK(second->Store());
    gp.put(L"workspace", path().c_str());
    show(L"owned plots", L"owners");
  }
  // Layers are known to the utilities by name, so they are taken out again by name before the base
  // class cleans up. A test that adds a layer without show() has to put its name into "shown"
  // itself.
  void TearDown() override {
    for (const std::wstring& name : shown) utilities->RemoveLayer(name.c_str());
    ScriptedLayers::TearDown();
  }
  // Builds a layer of the plots joined with the partner table, which needs a PIN field, and offers
  // it in two ways: under its name through the utilities, and as a layer file in the test's
  // folder. The file holds the layer as it is at this moment. A test that changes the layer later
  // and wants the file to follow has to save it again.
  void show(const wchar_t* name, const wchar_t* partner) {
    const auto layer = shownLast = create<IFeatureLayer>(CLSID_FeatureLayer);
    ComPtr<IRelationshipClass> related;
    ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(plots).get()));
    ASSERT_OK(query<ILayer>(layer)->put_Name(name));
    // The partner comes first with its key PIN, the plots second with NUM. One partner may have
    // several plots, but a plot finds one partner: the plot with NUM 1 gets the owner with PIN 1,
    // which is Ben.
    ASSERT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                  ->OpenRelationshipClass(L"r", query<IObjectClass>(open(partner)).get(), L"PIN",
                                          query<IObjectClass>(plots).get(), L"NUM", L"", L"",
                                          qiroRelCardinalityOneToMany, related.out()));
    // An outer join keeps plots that find no partner, so the join by itself takes no rows away.
    // What is missing in an output has been left out by a condition.
    ASSERT_OK(query<IJoinHost>(layer)->AddJoin(related.get(), qiroLeftOuterJoin));
    utilities->AddLayer(query<ILayer>(layer).get());
    ASSERT_OK(saveLayerFile(query<ILayer>(layer).get(), folder.file(std::wstring(name) + L".lyr").c_str()));
    shown.push_back(name);
  }
  // A name with a slash, such as "in_memory/part" or the full path of a shapefile, is taken as it
  // is. Other names mean tables in the workspace of the test.
  ComPtr<ITable> open(const std::wstring& name) {
    ComPtr<IUnknown> table;
    const bool isPath = name.find(L'/') != name.npos;
    EXPECT_OK(utilities->OpenDatasetFromPath((isPath ? name : path(name)).c_str(), table.out()));
    return query<ITable>(table);
  }
  // The messages of the last tool, both for checking what it warned about and for explaining a
  // failed expectation.
  std::string told() {
    Variant messages;
    EXPECT_OK(gp.call(L"GetMessages", {}, messages));
    return narrow(messages.text().view());
  }
  // Puts a space after each name, the last one too, which is why the expected lists end with a
  // space. The order of the fields counts in the comparison.
  static std::string namesOf(IFields* fields) {
    std::string names;
    for (const auto& field : outputs::fieldsIn(fields)) names += narrow(outputs::nameOf(field).view()) + " ";
    return names;
  }

  const ComPtr<IGPUtilities> utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<ITable> plots;
  // The layer of the latest show(). SetUp() leaves "owned plots" here, and a further show() in a
  // test replaces it.
  ComPtr<IFeatureLayer> shownLast;
  std::vector<std::wstring> shown;
};

// The copy has to call one of the two NAME fields differently: the plot's stays NAME and the
// owner's becomes NAME_1. Append then gets the same layer, whose fields are still NAME and
// owners.NAME, and must find the way back to those names. In each expected list the first two
// values come from the copy and the last two from the append.
TEST_F(JoinedFields, ComeBackIntoTheirCopies) {
  for (const std::wstring& copy : {path(L"copy"), folder.file(L"copy.shp")}) {
    call(L"CopyFeatures_sample", {L"owned plots", copy.c_str()});
    call(L"Append_sample", {L"owned plots", copy.c_str()});
    EXPECT_EQ(valuesOf(open(copy).get(), L"NAME"), "p0 - p0 -") << narrow(copy);
    EXPECT_EQ(valuesOf(open(copy).get(), L"NAME_1"), "Anna Ben Anna Ben") << narrow(copy);
    EXPECT_EQ(valuesOf(open(copy).get(), L"PIN"), "0 1 0 1") << narrow(copy);
    // A joined field that found no place would be reported by its full name, as in 'owners.NAME'.
    EXPECT_EQ(told().find("'owners."), std::string::npos) << told();
  }
}

// With an extent the tools read a layer through a view of their own, which may be asked the same.
TEST_F(JoinedFields, AndTheirConditionsHoldWithinAnExtentToo) {
  // The second layer has no join, but its condition asks another table through a subquery. Both
  // conditions leave the plot with NUM 1: "owners.PIN > 0" is true for Ben's row, and the subquery
  // yields Ben's PIN, which is 1.
  const auto alone = create<IFeatureLayer>(CLSID_FeatureLayer);
  ASSERT_OK(alone->putref_FeatureClass(query<IFeatureClass>(plots).get()));
  ASSERT_OK(query<ILayer>(alone)->put_Name(L"plots alone"));
  ASSERT_OK(query<ILayerDefinition>(alone)->put_DefinitionExpression(
      L"NUM IN (SELECT PIN FROM owners WHERE NAME = 'Ben')"));
  ASSERT_OK(query<ILayerDefinition>(shownLast)->put_DefinitionExpression(L"owners.PIN > 0"));
  ASSERT_OK(utilities->AddLayer(query<ILayer>(alone).get()));
  shown.push_back(L"plots alone");
  // Without an extent first, then with one. The expected row is the same, so the condition must
  // survive whichever way the layer is read.
  for (const wchar_t* const extent : {L"", L"-5 -5 5 5"}) {
    gp.put(L"extent", extent);
    for (const wchar_t* const layer : {L"owned plots", L"plots alone"}) {
      for (const wchar_t* const tool : {L"Clip_sample", L"Intersect_sample"}) {
        // The plots are laid over themselves, so geometry gives no reason to drop a row, and a
        // wrong result points to the condition. All runs write to the same output, which is
        // overwritten each time.
        call(tool, {layer, L"plots", L"in_memory/part"});
        EXPECT_EQ(valuesOf(open(L"in_memory/part").get(), L"NUM"), "1")
            << narrow(tool) << " " << narrow(layer) << " within " << narrow(extent);
      }
    }
  }
}

// The same choice must hold whether the layer is given by its name or as a file. The condition
// uses a field of the joined table, so the rows can't be chosen by the plots' own fields alone.
TEST_F(JoinedFields, ChooseTheRowsThatRasterToolsGet) {
  const std::wstring file = folder.file(L"owned plots.lyr");
  ASSERT_OK(query<ILayerDefinition>(shownLast)->put_DefinitionExpression(L"owners.NAME = 'Ben'"));
  // show() saved the file before there was a condition, so it is written once more. Otherwise the
  // second pass would read a layer without one.
  ASSERT_OK(saveLayerFile(query<ILayer>(shownLast).get(), file.c_str()));
  for (const std::wstring& name : {std::wstring(L"owned plots"), file}) {
    ComPtr<IGPValue> value;
    ComPtr<IGeoDataset> opened;
    ComPtr<IFeatureCursor> rows;
    ComPtr<IFeature> row;
    ASSERT_OK(dataTypeByName(L"GPGSXGeoData")->CreateValue(name.c_str(), value.out()));
    ASSERT_OK(create<IRasterSupport>(CLSID_RasterSupport)
                  ->OpenSelectedData(value.get(), nullptr, nullptr, opened.out()));
    // What was opened has to be searchable as a layer, with its join and condition, so this stops
    // the test before the pointer is used.
    const auto layer = query<IFeatureSearch>(opened);
    ASSERT_TRUE(layer) << narrow(name);
    ASSERT_OK(layer->SearchFeatures(nullptr, VARIANT_TRUE, rows.out()));
    // One row and then the end: S_FALSE on the second call says that the plot without Ben was left
    // out.
    EXPECT_EQ(rows->NextFeature(row.out()), S_OK) << narrow(name);
    EXPECT_EQ(rows->NextFeature(row.out()), S_FALSE) << narrow(name);
  }
}

// Here the copies carry the table in the field names. A shapefile has room for ten characters in a
// name, so "owners_NAME" with its eleven loses the last one, while "plots_NAME" just fits. Append
// has to recognize the shortened name as well.
TEST_F(JoinedFields, ComeBackIntoCopiesWithTheNamesOfTheirTables) {
  for (const auto& [copy, names] :
       {std::pair{path(L"copy"), L"owners_NAME"}, std::pair{folder.file(L"copy.shp"), L"owners_NAM"}}) {
    gp.put(L"qualifiedFieldNames", true);
    call(L"CopyFeatures_sample", {L"owned plots", copy.c_str()});
    // The setting is off again for the append, so the fields must be matched by what the copy has
    // and not by how names would be made now.
    gp.put(L"qualifiedFieldNames", false);
    call(L"Append_sample", {L"owned plots", copy.c_str()});
    EXPECT_EQ(valuesOf(open(copy).get(), L"plots_NAME"), "p0 - p0 -");
    EXPECT_EQ(valuesOf(open(copy).get(), names), "Anna Ben Anna Ben");
  }
}

// Its owner's name is not the name of a plot that has none.
TEST_F(JoinedFields, DoNotStandInForOthers) {
  // "more" is a copy of the plots alone and has one NAME field. The joined layer brings two, of
  // which the plot's own belongs there, even where it is null. The owner's has no place and must
  // be named in the messages rather than dropped silently.
  call(L"CopyFeatures_sample", {L"plots", L"more"});
  call(L"Append_sample", {L"owned plots", L"more"});
  EXPECT_EQ(valuesOf(open(L"more").get(), L"NAME"), "p0 - p0 -");
  EXPECT_NE(told().find("the field 'owners.NAME'"), std::string::npos) << told();
}

// The full name of the field is houses.Haus.Nr, with one dot for the table and one of its own. The
// copy turns the second into an underscore. Taking what follows the last dot would lead to Nr and
// give "1 2" instead of "7a 7b".
TEST_F(JoinedFields, KeepDotsOfTheirOwn) {
  show(L"plots with houses", L"houses");
  call(L"CopyFeatures_sample", {L"plots with houses", L"numbered"});
  call(L"Append_sample", {L"plots with houses", L"numbered"});
  EXPECT_EQ(valuesOf(open(L"numbered").get(), L"Haus_Nr"), "7a 7b 7a 7b");
  EXPECT_EQ(valuesOf(open(L"numbered").get(), L"Nr"), "1 2 1 2");
}

// "Nr" is not "Haus.Nr", whatever that is shown as: names mean the fields that SQL finds by them, or none.
TEST_F(JoinedFields, AreMeantByTheirWholeNames) {
  // Both tables show the field as "Number" from here on, so a lookup by what is displayed gives
  // other answers than one by the real name.
  for (const wchar_t* const table : {L"houses", L"doors"})
    ASSERT_OK(query<IClassSchemaEdit>(open(table))->AlterFieldAliasName(L"Haus.Nr", L"Number"));
  const std::string partners[] = {"houses", "doors"};
  // Bare, differently cased, qualified and quoted names, some with a table that isn't joined or a
  // field that it doesn't have. The last one is the beginning of a longer condition: together with
  // = '7b' it uses the quoted field twice, next to text in single quotes that must be left as it
  // is.
  const std::string names[] = {"Nr",
                               "nr",
                               "houses.Nr",
                               "\"Haus.Nr\"",
                               "houses.\"Haus.Nr\"",
                               "doors.\"Haus.Nr\"",
                               "doors.Nr",
                               "plots.Nr",
                               "\"Haus.Nr\" || 'x' = '7bx' AND \"Haus.Nr\""};
  for (const std::string& partner : partners) {
    const std::wstring shownAs = L"plots with " + std::wstring(partner.begin(), partner.end());
    show(shownAs.c_str(), std::wstring(partner.begin(), partner.end()).c_str());
    ComPtr<ITable> joined;
    ASSERT_OK(query<IDisplayTable>(shownLast)->get_DisplayTable(joined.out()));
    for (const std::string& name : names)
      for (const std::string value : {"'2'", "'7b'"}) {
        const std::string condition = name + " = " + value;
        // SQLite itself says what is right, by the same join written out by hand. For houses, "Nr
        // = '2'" counts 1. For doors it is an error, as there is no such column.
        std::string expected = askSqlite(file(), "SELECT count(*) FROM plots LEFT JOIN " + partner + " ON " +
                                                     partner + ".PIN = plots.NUM WHERE " + condition);
        // An unknown column becomes an empty text, the same that a failed call gives below. So
        // failing is an expected answer here, and differs from finding no rows, which is "0".
        if (expected.find("no such column") != expected.npos) expected.clear();
        const std::wstring wide(condition.begin(), condition.end());
        std::int32_t count = -1;
        // The first way: the joined table of the layer counts the rows for the condition.
        const bool isFound = SUCCEEDED(joined->RowCount(where(wide.c_str()).get(), &count));
        EXPECT_EQ(isFound ? std::to_string(count) : "", expected) << partner << ": " << condition;
        Variant result;
        // The second way: a tool gets the same condition for the layer by name. Whether it fails
        // is part of the comparison, so the result is kept instead of being asserted.
        const bool isCopied =
            SUCCEEDED(gp.call(L"CopyFeatures_sample", {shownAs.c_str(), L"chosen", wide.c_str()}, result));
        EXPECT_EQ(isCopied ? std::to_string(rows(path(L"chosen"))) : "", expected)
            << partner << ": " << condition;
      }
  }
  Variant row, value;
  // Sorted by Nr downwards, the first row is the one with '2' and '7b'. Sorting and reading both
  // go by the real names, although the field is shown as "Number".
  ASSERT_OK(LateBound(call(L"SearchCursor", {L"plots with houses", L"", L"", L"", L"Nr D"}))
                .call(L"Next", {}, row));
  ASSERT_OK(LateBound(row).call(L"GetValue", {L"Nr"}, value));
  EXPECT_EQ(value.text(), L"2");
  ASSERT_OK(LateBound(row).call(L"GetValue", {L"Haus.Nr"}, value));
  EXPECT_EQ(value.text(), L"7b");
}

// What a layer calls one field leaves the names of the others alone. It may have done so before there was a join.
TEST_F(JoinedFields, KeepTheirNamesBesideRenamedOnes) {
  show(L"plots with houses", L"houses");
  const auto info = create<IGPFieldInfo>(CLSID_GPFieldInfo);
  // The layer says something about NAME alone, and without a table before it, as it would have
  // been said before the join. The fields it doesn't mention must still get their usual names.
  ASSERT_OK(info->AddField(L"NAME", L"TITLE", VARIANT_TRUE, 0));
  ASSERT_OK(query<IFieldInfoHolder>(shownLast)->putref_FieldInfo(info.get()));
  // The renamed field is TITLE with and without table names, while the others follow the setting.
  for (const auto& [withTables, names] : {std::pair{false, L"Haus_Nr"}, std::pair{true, L"houses_Haus_Nr"}}) {
    gp.put(L"qualifiedFieldNames", withTables);
    call(L"CopyFeatures_sample", {L"plots with houses", L"titled"});
    EXPECT_EQ(valuesOf(open(L"titled").get(), names), "7a 7b");
    EXPECT_EQ(valuesOf(open(L"titled").get(), L"TITLE"), "p0 -");
    call(L"Intersect_sample", {L"plots with houses", L"all", L"titled"});
    EXPECT_EQ(valuesOf(open(L"titled").get(), L"TITLE"), "p0 -");
  }
  gp.put(L"qualifiedFieldNames", false);

  // A tool may say more, or all.
  const auto more = create<IGPFieldInfo>(CLSID_GPFieldInfo);
  // Calls the copying function directly, as a tool would, with field names of its own in "more".
  // That is captured by reference, so a call sees the entries added up to then. The environments
  // are new for each call and don't have the settings made on "gp".
  const auto fieldsBy = [&](const wchar_t* layer, const wchar_t* copy) {
    ComPtr<IGPValue> input, output;
    ComPtr<IFields> made;
    EXPECT_OK(utilities->FindLayer(layer, nullptr, input.out()));
    EXPECT_OK(dataTypeByName(L"DEFeatureClass")->CreateValue(path(copy).c_str(), output.out()));
    EXPECT_OK(GPCopyDeleteFeaturesEx(utilities.get(), input.get(), output.get(), nullptr, false, false,
                                     qiroCopyToFeatureClass, true, nullptr, more.get(), L"", -1, -1, -1,
                                     nullptr, create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager).get(),
                                     nullptr, nullptr, nullptr));
    EXPECT_OK(open(copy)->get_Fields(made.out()));
    return namesOf(made.get());
  };
  // The tool's list now decides which fields come along: NUM and Haus_Nr are gone, TITLE remains
  // through the layer's own info, and DOOR is the tool's name for houses.Nr.
  ASSERT_OK(more->AddField(L"houses.Nr", L"DOOR", VARIANT_TRUE, 0));
  EXPECT_EQ(fieldsBy(L"plots with houses", L"told"), "OBJECTID Shape TITLE DOOR ");
  // "owned plots" has no field info and no houses.Nr, so that entry has no effect. A bare NAME
  // means the plot's field, and the owner's is not copied beside it.
  ASSERT_OK(more->AddField(L"NAME", L"PLOT", VARIANT_TRUE, 0));
  EXPECT_EQ(fieldsBy(L"owned plots", L"owned"), "OBJECTID Shape PLOT ");
}

TEST_F(JoinedFields, AreThoseOfALayerFile) {
  const Variant file(folder.file(L"owned plots.lyr").c_str());
  // Without the layer under its name, only the file can supply the join. TearDown() asks to remove
  // the name again and doesn't check the answer.
  utilities->RemoveLayer(L"owned plots");
  call(L"CountFeatures_sample", {file, L"owners.NAME", L"counts"});
  EXPECT_EQ(valuesOf(open(L"counts").get(), L"VALUE"), "Anna Ben");
}

// What validation shows is what the run makes.
TEST_F(JoinedFields, AreShownAsTheRunNamesThem) {
  // Validation reads its settings from this manager and the run from "gp", so both are set to the
  // same value in each pass. Otherwise the comparison would be between two different settings.
  const auto environments = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  ComPtr<IGPEnvironment> setting;
  ASSERT_OK(environments->FindEnvironment(L"qualifiedFieldNames", setting.out()));
  show(L"plots with houses", L"houses");
  for (const bool withTables : {false, true}) {
    ASSERT_OK(environments->SetEnvironmentValue(setting.get(), Variant(withTables ? L"true" : L"false")));
    gp.put(L"qualifiedFieldNames", withTables);
    for (const wchar_t* const layer : {L"owned plots", L"plots with houses"}) {
      ComPtr<IGPValue> input, output;
      ComPtr<IFields> expected, made;
      ASSERT_OK(utilities->FindLayer(layer, nullptr, input.out()));
      // An output that is described but not yet made: just an element with the path that the run
      // will write to.
      output = query<IGPValue>(create<IDataElement>(CLSID_DEFeatureClass));
      ASSERT_OK(output->SetAsText(path(L"made").c_str(), nullptr));
      ASSERT_OK(PopulateOutputFC(utilities.get(), environments.get(), input.get(), nullptr, output.get(),
                                 GP_FIRST_INPUT_SCHEMA, {}));
      ASSERT_OK(query<IDETable>(output)->get_Fields(expected.out()));
      call(L"CopyFeatures_sample", {layer, L"made"});
      ASSERT_OK(open(L"made")->get_Fields(made.out()));
      // Names and their order must agree. The table from an earlier pass is overwritten by the run
      // above.
      EXPECT_EQ(namesOf(expected.get()), namesOf(made.get())) << withTables;
      BString id;
      ASSERT_OK(query<IDETable>(output)->get_OIDFieldName(id.out()));
      EXPECT_EQ(id, L"OBJECTID");
    }
  }
  gp.put(L"qualifiedFieldNames", false);
}

}  // namespace
}  // namespace qiro::test
