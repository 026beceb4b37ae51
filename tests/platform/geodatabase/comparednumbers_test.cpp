// Numbers beside texts in conditions mean the same wherever the rows are.
#include <fstream>

#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/joinedtable.h"
#include "tests/platform/geodatabase/sameinstores.h"

namespace qiro::test {
namespace {

// Runs the same conditions against one small table kept in five places: on a server, in a file
// geodatabase, in memory, in a text file and in a join of two of these. `SetUp` fills the places
// with equal rows and registers them in `stores_`, and the tests then hand `expect` pairs of a
// condition and its outcome. An outcome lists the numbers of the rows found, or, after "!", words
// of the message that refuses the condition. Equality between numbers and texts is allowed, order
// between them is not, and bytes compare with neither.
class NumbersOnServer : public SameInStores {
 protected:
  void SetUp() override {
    GeodatabaseOnServer::SetUp();
    // The table is made behind the workspace, which is closed for it and opened again to find the
    // table there.
    closeWorkspace();
    // The rows are chosen to tell the ways of comparing apart: a leading zero in '01067', a '104'
    // that equals ha in the same row, a '9,5' that is no number, and a last row with nothing but
    // its num.
    ASSERT_EQ(ask("CREATE TABLE towns (id serial PRIMARY KEY, num int, zip text, ha float8, seal bytea); "
                  "INSERT INTO towns (num, zip, ha, seal) VALUES "
                  "(1, '01067', 0.5, 'x'), (2, '104', 104, '5'), (3, '9', 20.5, NULL), (4, '9,5', 9, NULL), "
                  "(5, NULL, NULL, NULL)"),
              "");
    openWorkspace();
    const auto there = add("on a server", *features, L"towns");

    ComPtr<IWorkspace> file, memory, folderOfTexts;
    const auto files = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
    ASSERT_OK(files->Create(folder.path().wstring().c_str(), L"copy", nullptr, 0, nullptr));
    ASSERT_OK(files->OpenFromFile(folder.file(L"copy.gdb").c_str(), 0, file.out()));
    ASSERT_OK(create<IScratchWorkspaceFactory>(CLSID_ScratchWorkspaceFactory)
                  ->CreateNewScratchWorkspace(memory.out()));
    for (const auto& target : {file, memory}) copyTable(*there, L"towns", *target);
    const auto inFile = add("in a geodatabase", *query<IFeatureWorkspace>(file), L"towns");
    add("in memory", *query<IFeatureWorkspace>(memory), L"towns");

    // Numbers have a decimal comma here, while the quoted "9,5" is to remain a text. There is no
    // seal, as a text file has no bytes. The stream closes with the statement, before the folder
    // is opened.
    std::ofstream(folder.path() / "towns.csv")
        << "num;zip;ha\n1;01067;0,5\n2;104;104\n3;9;20,5\n4;\"9,5\";9\n5;;\n";
    ASSERT_OK(create<IWorkspaceFactory>(CLSID_TextFileWorkspaceFactory)
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, folderOfTexts.out()));
    const auto inText = add("in a text table", *query<IFeatureWorkspace>(folderOfTexts), L"towns.csv");

    // Each num occurs once on either side, so the join gives the same five rows again, none of
    // them twice.
    ComPtr<IRelationshipClass> same;
    ASSERT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                  ->OpenRelationshipClass(L"same", query<IObjectClass>(inText).get(), L"num",
                                          query<IObjectClass>(inFile).get(), L"num", L"", L"",
                                          qiroRelCardinalityOneToMany, same.out()));
    ComPtr<ITable> both;
    ASSERT_OK(joinTables(inFile.get(), same.get(), qiroLeftOuterJoin, both.out()));
    stores_.push_back({"in a join", both});
  }
};

TEST_F(NumbersOnServer, AreEqualToThemAsTheyAreWritten) {
  // A number is compared with a text as it is written: 01067 finds '01067', and 1067 finds
  // nothing. Results of arithmetic work too: num * 3 is 9 in row 3, whose zip is '9'. Row 5 has no
  // zip and so is missing even from zip <> 104. Between two texts the order goes by letters, so
  // '9' is above '20' and '104' below it, while the CAST compares 1067 and 104 as numbers.
  expect({
      {L"zip = 01067", "1"},
      {L"zip = 1067", ""},
      {L"104 = zip", "2"},
      {L"zip <> 104", "1 3 4"},
      {L"zip IN (104, 9, '9,5')", "2 3 4"},
      {L"zip NOT IN (104, -1)", "1 3 4"},
      {L"9 IN (num, zip)", "3"},
      {L"substr(zip, 1, 1) = 9", "3 4"},
      {L"substr(zip, 1, 1) = num * 3", "3"},
      {L"zip || '' = 9", "3"},
      {L"zip = num * 3", "3"},
      {L"zip = ha", "2"},
      {L"CASE zip WHEN 104 THEN 1 END = 1", "2"},
      {L"nullif(zip, 104) IS NULL", "2 5"},
      {L"ha = '104' OR num IN ('1', 3)", "1 2 3"},
      {L"ha + 1 > '20' AND length(zip) = '1'", "3"},
      {L"ha BETWEEN '9' AND 20.5", "3 4"},
      {L"ha <> ''", "1 2 3 4"},
      {L"zip > '20'", "3 4"},
      {L"CAST(zip AS REAL) > 20", "1 2"},
      {L"max(num, '3') = 3", "1 2 3"},
  });
}

// Texts of some rows and numbers of others.
TEST_F(NumbersOnServer, AreLookedForInBothFormsWhereAValueHasBoth) {
  // In the CASE, row 1 gives the number 1 and row 3 the text '9', and IN (1, 9) has to find both.
  // Likewise coalesce(zip, 0) is a text in row 2 and the number 0 in row 5, which '0' matches as
  // well.
  expect({
      {L"coalesce(zip, 0) = 0", "5"},
      {L"coalesce(zip, 0) <> 0", "1 2 3 4"},
      {L"9 = coalesce(zip, 0)", "3"},
      {L"coalesce(zip, 0) IN ('0', 104)", "2 5"},
      {L"CASE WHEN num > 2 THEN zip ELSE num END IN (1, 9)", "1 3"},
      {L"coalesce(ha, 'none') = 9 OR coalesce(ha, 'none') = 'none'", "4 5"},
  });
}

TEST_F(NumbersOnServer, HaveNoOrderAmongThem) {
  // Letter by letter '9' comes after '50000', as a number before it, so there is no one answer and
  // the condition is refused. min and max put their arguments in order and fall under the same
  // rule, even when their result is only tested for equality.
  expect({
      {L"zip >= 50000",
       "! zip is a text, and 50000 is a number. To compare letter by letter, write '50000'."},
      {L"zip BETWEEN 1 AND '5'", "! zip is a text, and 1 is a number"},
      {L"-5 < zip", "! write '-5'"},
      {L"zip < num", "! zip is a text, and num is a number"},
      {L"substr(zip, 1, 2) > 5", "! substr(zip, 1, 2) is a text"},
      {L"strftime('%Y', zip) > 2020", "! strftime('%Y', zip) is a text"},
      {L"zip || '' < 5", "! zip || '' is a text"},
      {L"coalesce(zip, 0) > 5", "! coalesce(zip, 0) may be a text, and 5 is a number"},
      {L"CASE WHEN num > 2 THEN zip ELSE '' END <= 5", "! CASE WHEN num > 2 THEN zip ELSE '' END is a text"},
      {L"ha < 'x'", "! 'x' is no number, and ha is one."},
      {L"ha = '9,5'", "! '9,5' is no number"},
      {L"ha < ''", "! '' is no number"},
      {L"num IN (1, 'b')", "! 'b' is no number, and num is one."},
      {L"min(zip, 5) = 5", "! zip is a text, and 5 is a number"},
      {L"max('', num, zip) = ''", "! '' is no number"},
  });
}

TEST_F(NumbersOnServer, AndTextsMeetNoBytes) {
  // The text table has no column seal, so these conditions cannot be put to it.
  std::erase_if(stores_, [](const Store& store) { return store.name == std::string("in a text table"); });
  expect({
      {L"seal = 'x'", "! seal has bytes or shapes, and 'x' is a text."},
      {L"5 < seal", "! seal has bytes or shapes, and 5 is a number."},
      {L"seal IN (zip, num)", "! seal has bytes or shapes, and zip is a text."},
      {L"seal <> ''", "! seal has bytes or shapes, and '' is a text."},
      {L"seal IS NULL", "3 4 5"},
  });
}

}  // namespace
}  // namespace qiro::test
