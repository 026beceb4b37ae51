/*
 * Joins small tables and compares what comes out with values that can be worked out by hand.
 * related() ties two tables by a key field each, and joined() puts the partner beside the rows of
 * the source; the tests then read a column as one text, where "-" stands for no value. One fixture
 * fills the same lots and owners on the kinds of geodatabase, the other works with files in a
 * temporary folder. Many cases turn on keys that are written differently but equal, or that differ
 * only in the last of 18 digits.
 */
#include <fstream>

#include "platform/com/clone.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/name.h"
#include "platform/text/objectstream.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// The callers give the table to be joined as origin, and the one whose rows are kept as
// destination, which is then the source in joined().
ComPtr<IRelationshipClass> related(ITable* origin, const wchar_t* originKey, ITable* destination,
                                   const wchar_t* destinationKey) {
  const auto factory = create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory);
  ComPtr<IRelationshipClass> result;
  EXPECT_OK(factory->OpenRelationshipClass(L"r", query<IObjectClass>(origin).get(), originKey,
                                           query<IObjectClass>(destination).get(), destinationKey, L"", L"",
                                           qiroRelCardinalityOneToMany, result.out()));
  return result;
}

// Left outer unless told otherwise: rows without a partner stay, with nothing beside them. With
// qiroLeftInnerJoin they drop out.
ComPtr<ITable> joined(ITable* source, IRelationshipClass* relationship,
                      qiroJoinType type = qiroLeftOuterJoin) {
  ComPtr<ITable> result;
  EXPECT_OK(joinTables(source, relationship, type, result.out()));
  return result;
}

std::string fieldsOf(ITable* table) {
  ComPtr<IFields> fields;
  std::int32_t count = 0;
  std::string names;
  EXPECT_OK(table->get_Fields(fields.out()));
  fields->get_FieldCount(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString name;
    fields->get_Field(i, field.out());
    field->get_Name(name.out());
    names += (names.empty() ? "" : " ") + narrow(name.view());
  }
  return names;
}

// Lots with the number of their owner, and owners with theirs, some of them twice.
class Joins : public OfEveryKind<Geodatabase> {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    lots = createTable(L"lots", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID),
                                            makeField(L"OWNER", qiroFieldTypeInteger),
                                            makeField(L"NAME", qiroFieldTypeString, 20)}));
    owners = createTable(L"owners", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID),
                                                makeField(L"ID", qiroFieldTypeInteger),
                                                makeField(L"NAME", qiroFieldTypeString, 20)}));
    // OWNER becomes 0, 1, 2, null, 0, 1, 2 for lots 0 to 6. No owner has the ID 0, so lots 0 and 4
    // find no partner, and lot 3 has no key at all.
    for (int i = 0; i < 7; ++i)
      add(lots.get(), {{L"OWNER", i == 3 ? Variant::null() : Variant(i % 4)},
                       {L"NAME", Variant((L"lot " + std::to_wstring(i)).c_str())}});
    // Ann1 has ID 2, Ann2 ID 1, Ann3 ID 2 again and Ann4 ID 5. So one key has two partners to
    // choose from, and one owner has no lots.
    for (const int id : {2, 1, 2, 5})
      add(owners.get(),
          {{L"ID", Variant(id)}, {L"NAME", Variant((L"Ann" + std::to_wstring(++added_)).c_str())}});
  }
  static void add(ITable* table, std::initializer_list<std::pair<const wchar_t*, Variant>> values) {
    ComPtr<IRow> row;
    ASSERT_OK(table->CreateRow(row.out()));
    for (const auto& [field, value] : values) ASSERT_OK(setValue(row.get(), field, value));
    ASSERT_OK(row->Store());
  }
  ComPtr<ITable> join(qiroJoinType type = qiroLeftOuterJoin) {
    return joined(lots.get(), related(owners.get(), L"ID", lots.get(), L"OWNER").get(), type);
  }
  // On a server the fields of a join carry the longer name of their table, so expected names are
  // built here and not written out.
  std::wstring field(const wchar_t* table, const wchar_t* name) const {
    return (onServer ? std::wstring(qualifier()) : L"") + table + L"." + name;
  }
  std::wstring qualifier() const {
    BString name;
    query<IDataset>(lots)->get_Name(name.out());
    // The name ends in "lots". Without these 4 letters, what stands before it is left and fits the
    // other tables too. Another name for that table needs another number here.
    return std::wstring(name.view().substr(0, name.view().size() - 4));
  }

  ComPtr<ITable> lots, owners;

 private:
  int added_ = 0;
};
INSTANTIATE_FOR_KINDS(Joins);

TEST_P(Joins, PutTheFirstPartnerBesideEachRow) {
  const auto table = join();
  const std::wstring name = field(L"owners", L"NAME"), lot = field(L"lots", L"NAME");
  // Lots 2 and 6 fit both Ann1 and Ann3. As only the first partner counts, there are 7 rows and
  // not 9, and Ann3 does not appear.
  EXPECT_EQ(count(table.get()), 7);
  EXPECT_EQ(valuesOf(table.get(), lot.c_str()), "lot 0 lot 1 lot 2 lot 3 lot 4 lot 5 lot 6");
  EXPECT_EQ(valuesOf(table.get(), name.c_str()), "- Ann2 Ann1 - - Ann2 Ann1");
  EXPECT_EQ(valuesOf(join(qiroLeftInnerJoin).get(), lot.c_str()), "lot 1 lot 2 lot 5 lot 6");
  EXPECT_EQ(count(join(qiroLeftInnerJoin).get()), 4);
}

TEST_P(Joins, AreSearchedByFieldsOfBothTables) {
  const auto table = join();
  const std::wstring lot = field(L"lots", L"NAME");
  // Ids begin with 1, so lot 1 has the id 2. Ids 2 to 4 are lots 1 to 3, of which lot 3 has no
  // owner and drops out. OWNER can stand without its table, since only lots has such a field.
  const struct {
    const wchar_t *condition, *order;
    const char* found;
  } cases[] = {
      {L"lots.OWNER = 1", L"", "lot 1 lot 5"},
      {L"OWNER = 1 AND owners.NAME LIKE 'Ann%'", L"", "lot 1 lot 5"},
      {L"owners.NAME = 'Ann1' OR lots.NAME = 'lot 0'", L"", "lot 0 lot 2 lot 6"},
      {L"owners.ID IS NULL", L"ORDER BY lots.NAME DESC", "lot 4 lot 3 lot 0"},
      {L"owners.ID > 0", L"ORDER BY owners.NAME, lots.NAME DESC", "lot 6 lot 2 lot 5 lot 1"},
      // Few rows, by their ids: only their partners are read.
      {L"lots.OBJECTID BETWEEN 2 AND 4 AND owners.NAME LIKE 'Ann%'", L"", "lot 1 lot 2"},
      {L"lots.OBJECTID IN (3, 6)", L"ORDER BY owners.NAME DESC", "lot 5 lot 2"},
      {L"lots.OBJECTID > 5 AND lots.OBJECTID < 2", L"", ""},
      {L"rowid = 3 AND owners.ID > 0 OR OID = 2", L"", "lot 1 lot 2"},
      {L"lots.OWNER IN (SELECT ID FROM owners WHERE ID < 5) AND owners.NAME <> 'Ann2'", L"", "lot 2 lot 6"},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(narrow(each.condition));
    const auto filter = where(each.condition);
    filter->put_PostfixClause(each.order);
    EXPECT_EQ(valuesOf(table.get(), lot.c_str(), filter.get()), each.found);
  }
  ComPtr<ICursor> rows;
  // A field that does not exist must make Search() itself fail, before a row is asked for.
  EXPECT_LT(table->Search(where(L"NO_SUCH = 1").get(), VARIANT_TRUE, rows.out()), 0);
}

TEST_P(Joins, KeepTheIdsOfTheFirstTableAndAreNotWritten) {
  const auto table = join();
  ComPtr<ISelectionSet> selected;
  ComPtr<IRow> row;
  std::int32_t found = 0;
  ASSERT_OK(table->Select(where(L"owners.ID = 2").get(), qiroSelectionTypeIDSet, qiroSelectionOptionNormal,
                          nullptr, selected.out()));
  selected->get_Count(&found);
  EXPECT_EQ(found, 2);
  // The id is that of lots: 2 is lot 1, whose owner is Ann2. Likewise the selection above counts
  // lots 2 and 6, not the two owners with ID 2.
  ASSERT_OK(table->GetRow(2, row.out()));
  EXPECT_EQ(valueOf(row.get(), field(L"owners", L"NAME").c_str()).text(), String(L"Ann2"));
  VARIANT_BOOL can = VARIANT_TRUE;
  ASSERT_OK(query<ITableWritePermission>(table)->get_CanWrite(&can));
  EXPECT_FALSE(can);
  // Without a filter this would empty lots if it were passed on, so its 7 rows are counted
  // afterwards.
  EXPECT_LT(table->DeleteSearchedRows(nullptr), 0);
  EXPECT_EQ(count(lots.get()), 7);
}

// A table joined to the join; stored by its name and opened again.
TEST_P(Joins, ChainAndAreFoundByTheirNames) {
  const auto streets = createTable(L"streets", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID),
                                                           makeField(L"WHO", qiroFieldTypeString, 20),
                                                           makeField(L"STREET", qiroFieldTypeString, 20)}));
  add(streets.get(), {{L"WHO", Variant(L"Ann1")}, {L"STREET", Variant(L"High")}});
  // This join is the source of the next one, whose key owners.NAME came in with a partner. Only
  // Ann1 has a street, so High stands beside lots 2 and 6.
  const auto first = join();
  const auto both = joined(
      first.get(), related(streets.get(), L"WHO", first.get(), field(L"owners", L"NAME").c_str()).get());
  const std::wstring street = field(L"streets", L"STREET");
  EXPECT_EQ(valuesOf(both.get(), street.c_str()), "- - High - - - High");
  EXPECT_TRUE(isSameObject(firstTableOf(both.get()), lots));

  ComPtr<IName> name, loaded;
  ComPtr<IStream> stream;
  ComPtr<IUnknown> opened;
  // The name must hold all that the join is made of, since a copy read from a stream has to open
  // the same tables with the same fields.
  ASSERT_OK(query<IDataset>(both)->get_FullName(name.out()));
  ASSERT_TRUE(query<IJoinedName>(name));
  ASSERT_OK(CreateMemoryStream(stream.out()));
  ASSERT_OK(SaveObject(name.get(), stream.get(), false));
  // Writing leaves the stream at its end, where LoadObject() would find nothing to read.
  stream->Seek(0, STREAM_SEEK_SET, nullptr);
  ASSERT_OK(LoadObject(loaded, stream.get()));
  EXPECT_TRUE(isEqualObject(name.get(), loaded.get()));
  ASSERT_OK(loaded->Open(opened.out()));
  EXPECT_EQ(fieldsOf(query<ITable>(opened).get()), fieldsOf(both.get()));
  EXPECT_EQ(valuesOf(query<ITable>(opened).get(), street.c_str()), "- - High - - - High");

  // Each by a key of the first table, which calls it without its own name.
  const auto byOwnKeys = joined(first.get(), related(owners.get(), L"ID", lots.get(), L"OWNER").get());
  ASSERT_OK(query<IDataset>(byOwnKeys)->get_FullName(name.out()));
  ASSERT_OK(name->Open(opened.out()));
  EXPECT_EQ(fieldsOf(query<ITable>(opened).get()), fieldsOf(byOwnKeys.get()));

  // What is joined may begin with the same table: each field has a name of its own.
  const auto whole =
      joined(lots.get(), related(first.get(), field(L"owners", L"ID").c_str(), lots.get(), L"OWNER").get());
  const std::wstring other = field(L"lots_1", L"NAME");
  EXPECT_EQ(valuesOf(whole.get(), other.c_str()), "- lot 1 lot 2 - - lot 1 lot 2");
  EXPECT_EQ(count(whole.get(), where((other + L" = 'lot 1'").c_str()).get()), 2);
}

// Texts beside dates and GUIDs are read as such. The table is called by its name, whatever its file's ending.
TEST_P(Joins, KnowDatesAndGuidsInTexts) {
  const auto events = createTable(
      L"events", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), makeField(L"DAY", qiroFieldTypeDate),
                             makeField(L"G", qiroFieldTypeGUID)}));
  // Three days in a row, and GUIDs that end in 1, 2 and 3. The text file has the last two days but
  // the first two GUIDs, so the gap comes first in one join and last in the other.
  for (const int last : {1, 2, 3})
    add(events.get(),
        {{L"DAY", Variant::date(45478 + last)},
         {L"G", Variant((L"{6F9619FF-8B86-D011-B42D-00CF4FC9640" + std::to_wstring(last) + L"}").c_str())}});
  // The keys are written in different ways on purpose: slashes or dashes, with a time or without,
  // with braces or without, in small or mixed letters. Compared as plain texts they would not all
  // find their partners.
  std::ofstream(folder.path() / "other.csv") << "day,g,k\n"
                                                "2024/7/7,6f9619ff-8b86-d011-b42d-00cf4fc96401,5\n"
                                                "2024-07-08 00:00,{6F9619FF-8b86-D011-B42D-00CF4FC96402},6\n";
  ComPtr<IWorkspace> texts;
  ComPtr<ITable> other;
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_TextFileWorkspaceFactory)
                ->OpenFromFile(folder.path().wstring().c_str(), 0, texts.out()));
  ASSERT_OK(query<IFeatureWorkspace>(texts)->OpenTable(L"other.csv", other.out()));
  const auto byDay = joined(events.get(), related(other.get(), L"day", events.get(), L"DAY").get());
  EXPECT_EQ(valuesOf(byDay.get(), L"other.csv.k"), "- 5 6");
  EXPECT_EQ(valuesOf(byDay.get(), L"other.csv.k", where(L"other.k > 5 AND events.DAY > '2024-07-07'").get()),
            "6");
  EXPECT_EQ(valuesOf(byDay.get(), L"other.csv.k", where(L"other.day = events.DAY").get()), "5 6");
  const auto byGuid = joined(events.get(), related(other.get(), L"g", events.get(), L"G").get());
  EXPECT_EQ(valuesOf(byGuid.get(), L"other.csv.k"), "5 6 -");
  ComPtr<ICursor> rows;  // there is no query over joined rows, and this one would have no end
  for (const wchar_t* const endless : {L"other.k > avg(other.k)", L"other.k > (SELECT avg(k))"})
    EXPECT_TRUE(FAILED(byDay->Search(where(endless).get(), VARIANT_TRUE, rows.out()))) << narrow(endless);
}

TEST_P(Joins, RefuseWhatDoesNotBelongTogether) {
  ComPtr<ITable> table;
  // Both ends are owners, so nothing tells how a row of lots would find its partner.
  const auto relationship = related(owners.get(), L"ID", owners.get(), L"ID");
  EXPECT_LT(joinTables(lots.get(), relationship.get(), qiroLeftOuterJoin, table.out()), 0);
  EXPECT_EQ(joinTables(lots.get(), nullptr, qiroLeftOuterJoin, table.out()), E_POINTER);
}

// Their rows have no ids that the server knows.
TEST_P(Joins, ShowRowsOfViewsAndOfTablesWithoutKeys) {
  if (!onServer) GTEST_SKIP() << "files number all rows";
  // PostgreSQL turns unquoted names into small letters, hence the quotes around ID and NAME. All
  // four hold the rows of owners: a view, a materialized view, a table without a key, and one
  // whose key is a text.
  ASSERT_EQ(
      ask("CREATE VIEW seen AS SELECT \"ID\", \"NAME\" FROM owners; CREATE MATERIALIZED VIEW kept AS SELECT * FROM "
          "seen; CREATE TABLE plain AS SELECT * FROM seen; CREATE TABLE coded (code text PRIMARY KEY, \"ID\" int, "
          "\"NAME\" text); INSERT INTO coded SELECT \"NAME\", \"ID\", \"NAME\" FROM seen"),
      "");
  for (const wchar_t* const name : {L"seen", L"kept", L"plain", L"coded"}) {
    ComPtr<ITable> partner;
    ASSERT_OK(features->OpenTable(name, partner.out()));
    const auto table = joined(lots.get(), related(partner.get(), L"ID", lots.get(), L"OWNER").get());
    EXPECT_EQ(valuesOf(table.get(), field(name, L"NAME").c_str(), where(L"OWNER = 1").get()), "Ann2 Ann2")
        << name;
    // Now the rows without ids are those that are kept. All 4 stay, also Ann4, who has no lots,
    // and ID 1 gets lot 1, the first of lots 1 and 5.
    const auto back = joined(partner.get(), related(lots.get(), L"OWNER", partner.get(), L"ID").get());
    EXPECT_EQ(count(back.get()), 4) << name;
    EXPECT_EQ(valuesOf(back.get(), field(L"lots", L"NAME").c_str(), where(L"ID = 1").get()), "lot 1") << name;
  }
}

// A real number has fewer digits than the keys of parcels.
TEST_P(Joins, KeepTheDigitsOfLongNumbers) {
  if (!onServer) GTEST_SKIP() << "files have no such type";
  // A double has 53 bits, so at this size its neighbours are 16 apart, and the keys ending in 1
  // and 2 would both become 120345678900000000. Ann would then stand beside both parcels. The two
  // columns also differ in their decimals.
  ASSERT_EQ(
      ask("CREATE TABLE parcels (id serial PRIMARY KEY, flst numeric(18,0), big bigint, n int); CREATE TABLE "
          "owned (id serial PRIMARY KEY, flst numeric(20,2), owner text); "
          "INSERT INTO parcels (flst, big) SELECT k, k FROM generate_series(120345678900000001, "
          "120345678900000002) k; INSERT INTO owned (flst, owner) VALUES (120345678900000002, 'Ann')"),
      "");
  ComPtr<ITable> parcels, owned;
  ASSERT_OK(features->OpenTable(L"parcels", parcels.out()));
  ASSERT_OK(features->OpenTable(L"owned", owned.out()));
  const auto table = joined(parcels.get(), related(owned.get(), L"flst", parcels.get(), L"flst").get());
  EXPECT_EQ(valuesOf(table.get(), field(L"owned", L"owner").c_str()), "- Ann");

  ComPtr<IRow> row;
  ASSERT_OK(parcels->GetRow(1, row.out()));
  // Given as text, since a double would lose the 7 at the end. The server is asked directly below,
  // so that reading through the table cannot hide what was stored.
  for (const wchar_t* const key : {L"flst", L"big"})
    ASSERT_OK(setValue(row.get(), key, Variant(L"120345678900000007")));
  ASSERT_OK(setValue(row.get(), L"n", Variant(5)));
  ASSERT_OK(row->Store());
  EXPECT_EQ(ask("SELECT flst, big, n FROM parcels WHERE id = 1"), "120345678900000007|120345678900000007|5");

  // What is no number is empty here, and stays there.
  ASSERT_EQ(ask("UPDATE parcels SET flst = 'NaN' WHERE id = 2"), "");
  ASSERT_OK(parcels->GetRow(2, row.out()));
  EXPECT_TRUE(valueOf(row.get(), L"flst").isEmpty());
  // Writes back the empty value just read. Only n may change: if the empty value were stored, NaN
  // would be lost.
  ASSERT_OK(setValue(row.get(), L"flst", valueOf(row.get(), L"flst")));
  ASSERT_OK(setValue(row.get(), L"n", Variant(6)));
  ASSERT_OK(row->Store());
  EXPECT_EQ(ask("SELECT flst, n FROM parcels WHERE id = 2"), "NaN|6");
}

class JoinsOfFiles : public ::testing::Test {
 protected:
  ComPtr<ITable> open(const char* place, const char* text) const {
    const auto path = folder.path() / place;
    std::filesystem::create_directory(path);
    // The stream is a temporary that closes at the end of this statement, so the text is in the
    // file before the folder is opened.
    std::ofstream(path / "lots.csv") << text;
    ComPtr<IWorkspace> texts;
    ComPtr<ITable> table;
    EXPECT_OK(create<IWorkspaceFactory>(CLSID_TextFileWorkspaceFactory)
                  ->OpenFromFile(path.wstring().c_str(), 0, texts.out()));
    EXPECT_OK(query<IFeatureWorkspace>(texts)->OpenTable(L"lots.csv", table.out()));
    return table;
  }
  const TemporaryFolder folder;
};

// A real number has fewer digits.
TEST_F(JoinsOfFiles, FindWhatLongNumbersMean) {
  // Both files are called lots.csv, so the fields of the second begin with lots.csv_1. As doubles
  // the keys of a and b are both 123456789012345680, and both would get Ann. The key "none" is no
  // number and must not disturb the others.
  const auto lots = open("city", "k,name\n123456789012345677,a\n123456789012345678,b\n"),
             others = open("office", "k,owner\n123456789012345678,Ann\nnone,Bea\n");
  const auto table = joined(lots.get(), related(others.get(), L"k", lots.get(), L"k").get());
  EXPECT_EQ(valuesOf(table.get(), L"lots.csv_1.owner"), "- Ann");
}

// A real number is the one long number that it equals, and none of those that are rounded to it.
TEST_F(JoinsOfFiles, FindTheSamePartnersForFewRows) {
  const auto lots = open("city", "k,name\n120345678900000002,a\n120345678900000000,b\n");
  ComPtr<IWorkspace> file;
  ComPtr<ITable> owners;
  ComPtr<IRow> row;
  const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
  ASSERT_OK(factory->Create(folder.path().wstring().c_str(), L"own", nullptr, 0, nullptr));
  ASSERT_OK(factory->OpenFromFile(folder.file(L"own.gdb").c_str(), 0, file.out()));
  ASSERT_OK(query<IFeatureWorkspace>(file)->CreateTable(
      L"owners",
      makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), makeField(L"K", qiroFieldTypeDouble),
                  makeField(L"OWNER", qiroFieldTypeString, 20)})
          .get(),
      nullptr, nullptr, L"", owners.out()));
  ASSERT_OK(owners->CreateRow(row.out()));
  // The nearest double is 120345678900000000, and this is what is stored. So b is the partner, and
  // not a, although a has the digits written here.
  ASSERT_OK(setValue(row.get(), L"K", Variant(120345678900000002.0)));
  ASSERT_OK(setValue(row.get(), L"OWNER", Variant(L"Ann")));
  ASSERT_OK(row->Store());
  const auto table = joined(lots.get(), related(owners.get(), L"K", lots.get(), L"k").get());
  EXPECT_EQ(valuesOf(table.get(), L"owners.OWNER"), "- Ann");
  // Rows of text files are numbered from 0, so this is b. Read alone by its id, it must get the
  // same partner as in the search.
  ASSERT_OK(table->GetRow(1, row.out()));
  EXPECT_EQ(valueOf(row.get(), L"owners.OWNER").text(), L"Ann");
}

// As other databases write their keys.
TEST_F(JoinsOfFiles, KeepTheDigitsOfLongNumbersWithDecimals) {
  const auto lots = open("city", "k,name\n120345678900000000,a\n120345678900000002,b\n");
  std::string head(65, '\0');
  head[0] = 3, head[4] = 1, head[8] = 65, head[10] = 25;                         // a row of 25 bytes
  head[32] = 'K', head[43] = 'N', head[48] = 24, head[49] = 5, head[64] = '\r';  // with one number
  // A blank, 18 digits, a point and 5 decimals make the 25 bytes of the row, 24 of them for the
  // number. Other lengths need other values in head.
  std::ofstream(folder.path() / "owners.dbf") << head << " 120345678900000002.00000";
  ComPtr<IWorkspace> files;
  ComPtr<ITable> owners;
  ComPtr<IRow> row;
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory)
                ->OpenFromFile(folder.path().wstring().c_str(), 0, files.out()));
  ASSERT_OK(query<IFeatureWorkspace>(files)->OpenTable(L"owners", owners.out()));
  const auto table = joined(lots.get(), related(owners.get(), L"K", lots.get(), L"k").get());
  // As a double the key would end in 0 and belong to a. The decimals are zero and do not appear in
  // the text.
  EXPECT_EQ(valuesOf(table.get(), L"owners.K"), "- 120345678900000002");
  ASSERT_OK(table->GetRow(1, row.out()));
  EXPECT_EQ(valueOf(row.get(), L"owners.K").text(), L"120345678900000002");
  EXPECT_EQ(count(owners.get(), where(L"K = 120345678900000002").get()), 1);
}

// Folders tell letters apart.
TEST_F(JoinsOfFiles, KnowNamesakesInFoldersThatDifferByLetterCase) {
  const auto lots = open("City", "k,name\n1,a\n2,b\n"), others = open("city", "k,owner\n2,Ann\n");
  const auto table = joined(lots.get(), related(others.get(), L"k", lots.get(), L"k").get());
  ComPtr<IName> name;
  ComPtr<IUnknown> again;
  ASSERT_OK(query<IDataset>(table)->get_FullName(name.out()));
  ASSERT_OK(name->Open(again.out()));
  // Only the file in city has the field owner. If the name mixed up the two folders, the join
  // opened again would lack it.
  for (ITable* const each : {table.get(), query<ITable>(again).get()})
    EXPECT_EQ(valuesOf(each, L"lots.csv_1.owner"), "- Ann");
}

}  // namespace
}  // namespace qiro::test
