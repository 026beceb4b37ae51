// Domains that other programs find in our GeoPackages: GDAL makes the sources, and reads what we have written.
#include <cstdio>

#include "platform/geodatabase/dataset.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/name.h"
#include "platform/os/utf8.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// An empty list gives a domain with its name and type but no codes, which FollowOurs starts from.
ComPtr<IDomain> codes(const wchar_t* name, std::initializer_list<std::pair<int, const wchar_t*>> all) {
  const auto domain = create<IDomain>(CLSID_CodedValueDomain);
  domain->put_Name(name), domain->put_FieldType(qiroFieldTypeInteger);
  for (const auto& [code, words] : all) query<ICodedValueDomain>(domain)->AddCode(Variant(code), words);
  return domain;
}

// Limits come as Variants, so one helper serves numbers and dates, which FollowOurs hands over as
// text such as 2024-01-01. The type has to fit both limits.
ComPtr<IDomain> range(const wchar_t* name, const Variant& least, const Variant& most, qiroFieldType type) {
  const auto domain = create<IDomain>(CLSID_RangeDomain);
  domain->put_Name(name), domain->put_FieldType(type);
  query<IRangeDomain>(domain)->put_MinValue(least), query<IRangeDomain>(domain)->put_MaxValue(most);
  return domain;
}

// Two GeoPackages lie side by side: the one behind the fixture's workspace, and the partner's,
// which GDAL creates in a Python process and our factory then opens. What we wrote is read back
// through GDAL or plain SQL, so a mistake that our own reader would forgive still shows.
class DomainsForOthers : public Geodatabase {
 protected:
  std::string partners() const { return (folder.path() / "partner.gpkg").string(); }

  // What lines of Python print; F is a file.
  static std::string python(const std::string& file, const std::string& lines) {
    // The path travels in the environment, and the quoted 'END' keeps the shell from expanding
    // anything in the lines. The path itself may not contain a single quote. With UseExceptions
    // and 2>&1 a failure in GDAL ends up as a traceback in the answer, which is why scripts that
    // only create something are expected to print nothing.
    const std::string command = "F='" + file +
                                "' /usr/bin/python3 - 2>&1 <<'END'\nimport os\nfrom osgeo import gdal, ogr\n"
                                "gdal.UseExceptions()\nF = os.environ['F']\n" +
                                lines + "\nEND\n";
    std::string printed = answerOf(command);
    while (printed.ends_with('\n')) printed.pop_back();
    return printed;
  }

  // The partner's roads: codes for S, a range for W.
  void makePartners(const std::string& version = "1.2", const std::string& gravel = "gravel") const {
    // Two codes and one range make three rows of constraints, the number that the counts below
    // rest on. T has no domain and must not turn up in what read says. Both arguments are pasted
    // into single-quoted Python strings, so neither may contain such a quote.
    EXPECT_EQ(python(partners(),
                     "file = gdal.GetDriverByName('GPKG').Create(F, 0, 0, 0, 0, ['VERSION=" + version + R"('])
file.AddFieldDomain(ogr.CreateCodedFieldDomain('Surface', '', ogr.OFTInteger, 0, {1: ')" +
                         gravel + R"(', 2: 'tar'}))
file.AddFieldDomain(ogr.CreateRangeFieldDomain('Width', 'in metres', ogr.OFTReal, 0, 0.1, True, 20, True))
roads = file.CreateLayer('roads', None, ogr.wkbNone)
for name, kind, domain in ('S', ogr.OFTInteger, 'Surface'), ('W', ogr.OFTReal, 'Width'), ('T', ogr.OFTString, None):
    field = ogr.FieldDefn(name, kind)
    if domain: field.SetDomainName(domain)
    roads.CreateField(field)
row = ogr.Feature(roads.GetLayerDefn())
row['S'], row['W'] = 2, 3
roads.CreateFeature(row))"),
              "");
  }
  ComPtr<IWorkspace> openPartners() const {
    ComPtr<IWorkspace> opened;
    EXPECT_OK(create<IWorkspaceFactory>(CLSID_SqliteWorkspaceFactory)
                  ->OpenFromFile(fromUtf8(partners()).c_str(), 0, opened.out()));
    return opened;
  }

  // By fields: "S surface 1=gravel 2=tar, W width 0.1 to 20".
  static std::string read(const std::string& file, const std::string& layer) {
    // A new process opens the file each time, so this sees what has reached the file and not what
    // our workspace remembers. An empty answer means that no field names a domain. A name that
    // leads nowhere says "is gone", so it cannot pass for having none.
    return python(file, "file = gdal.OpenEx(F)\nlayer = file.GetLayerByName('" + layer + R"(').GetLayerDefn()
found = []
for i in range(layer.GetFieldCount()):
    field = layer.GetFieldDefn(i)
    if not field.GetDomainName(): continue
    domain = file.GetFieldDomain(field.GetDomainName())
    said = 'is gone' if domain is None else ' '.join(code + '=' + (name or '') for code, name in domain.GetEnumeration().items()) \
        if domain.GetDomainType() == ogr.OFDT_CODED else '%g to %g' % (domain.GetMinAsDouble(), domain.GetMaxAsDouble())
    found.append(' '.join((field.GetName(), field.GetDomainName(), said)))
print(', '.join(found)))");
  }
  std::string read(const std::string& layer) const { return read(file(), layer); }

  static ComPtr<ITable> open(const ComPtr<IWorkspace>& from, const wchar_t* name) {
    ComPtr<ITable> table;
    EXPECT_OK(query<IFeatureWorkspace>(from)->OpenTable(name, table.out()));
    return table;
  }
  // A null domain takes away the one that the field has.
  HRESULT alter(const wchar_t* table, const wchar_t* field, IDomain* domain) const {
    return query<IClassSchemaEdit>(open(workspace, table))->AlterDomain(field, domain);
  }
};

// Our file has the names in lower case; the partner's own says Surface and Width.
constexpr const char* kRoads = "S surface 1=gravel 2=tar, W width 0.1 to 20";

TEST_F(DomainsForOthers, ComeWithALayerAndGoBackWithIt) {
  // Both rounds use the same workspace, and only the table is deleted in between. The second meets
  // the lists that the first left behind and has to take them up again, or the count after the
  // loop would be more than 3.
  for (const char* const version : {"1.0", "1.2"}) {
    SCOPED_TRACE(version);
    makePartners(version);
    const auto theirs = openPartners();
    const auto copy = copyTable(*open(theirs, L"roads"), L"roads", *workspace);
    EXPECT_EQ(read("roads"), kRoads);
    // What read prints does not tell whether the ends belong to the range, so the flags and the
    // description are asked for in SQL.
    EXPECT_EQ(ask("SELECT min, max, min_is_inclusive, max_is_inclusive, description FROM "
                  "gpkg_data_column_constraints WHERE constraint_type = 'range'"),
              "0.1|20|1|1|in metres");

    // Over his own layer: the list that he has is the same, and nothing is doubled.
    ASSERT_OK(query<IDataset>(open(theirs, L"roads"))->Delete());
    // Ours are called surface and width and must be matched with his Surface and Width regardless
    // of case: 2 codes and 1 range stay 3 rows, where a second set would make 6.
    copyTable(*copy, L"roads", *theirs);
    EXPECT_EQ(read(partners(), "roads"), "S Surface 1=gravel 2=tar, W Width 0.1 to 20");
    EXPECT_EQ(askSqlite(partners(), "SELECT count(*) FROM gpkg_data_column_constraints"), "3");
    ASSERT_OK(query<IDataset>(copy)->Delete());
    std::remove(partners().c_str());
  }
  EXPECT_EQ(ask("SELECT count(*) FROM gpkg_data_column_constraints"), "3") << "one list for both copies";
  EXPECT_EQ(ask("SELECT group_concat(table_name) FROM gpkg_extensions WHERE extension_name = 'gpkg_schema'"),
            "gpkg_data_column_constraints,gpkg_data_columns");
}

// His "Surface" says something else, and another layer of his has it.
TEST_F(DomainsForOthers, LeaveListsOfThatNameAlone) {
  // Code 1 is ice here and gravel in our list, so the two differ in more than the case of their
  // names.
  makePartners("1.2", "ice");
  const auto theirs = openPartners();
  const auto field = makeField(L"A", qiroFieldTypeInteger);
  ASSERT_OK(query<IFieldEdit>(field)->putref_Domain(codes(L"surface", {{1, L"gravel"}}).get()));
  const auto source = createTable(L"paths", makeFields({field}));
  for (const wchar_t* const name : {L"paths", L"more"}) {
    // The first copy finds the name taken by other codes and gets surface_1. The second finds
    // surface_1 with equal codes and shares it; a new name for each copy would give surface_2.
    copyTable(*source, name, *theirs);
    EXPECT_EQ(read(partners(), narrow(name)), "A surface_1 1=gravel");
  }
  ASSERT_OK(query<IWorkspaceDomains>(theirs)->AlterDomain(codes(L"surface_1", {{1, L"grit"}}).get()));
  EXPECT_EQ(read(partners(), "more"), "A surface_1 1=grit");
  EXPECT_EQ(read(partners(), "roads"), "S Surface 1=ice 2=tar, W Width 0.1 to 20");
}

TEST_F(DomainsForOthers, FollowOurs) {
  const auto domains = query<IWorkspaceDomains>(workspace);
  createTable(L"t", makeFields({makeField(L"A", qiroFieldTypeInteger), makeField(L"B", qiroFieldTypeInteger),
                                makeField(L"D", qiroFieldTypeDate)}));
  EXPECT_EQ(ask("SELECT count(*) FROM sqlite_schema WHERE name LIKE 'gpkg_data%'"), "0")
      << "nobody needs them";
  // Codes may come later than the fields that have them.
  ASSERT_OK(domains->AddDomain(codes(L"Use", {}).get()));
  // While it has no codes, others see no domain on A and B at all, rather than a name that leads
  // nowhere.
  for (const wchar_t* const field : {L"A", L"B"}) ASSERT_OK(alter(L"t", field, codes(L"Use", {}).get()));
  EXPECT_EQ(read("t"), "");
  // The first codes must reach both fields that already have the domain.
  ASSERT_OK(domains->AlterDomain(codes(L"Use", {{1, L"wood"}, {2, L"field"}}).get()));
  EXPECT_EQ(read("t"), "A use 1=wood 2=field, B use 1=wood 2=field");
  // GeoPackage has no ranges of dates.
  ASSERT_OK(alter(L"t", L"D",
                  range(L"Days", Variant(L"2024-01-01"), Variant(L"2024-12-31"), qiroFieldTypeDate).get()));
  // Neither Days nor Percent went through AddDomain; giving them to a field is enough, as
  // DeleteDomain finds both at the end.
  ASSERT_OK(alter(L"t", L"A", range(L"Percent", Variant(0), Variant(100), qiroFieldTypeInteger).get()));
  EXPECT_EQ(read("t"), "A percent 0 to 100, B use 1=wood 2=field");

  // Ours say more than the file, and stay for those who change something else.
  openWorkspace();
  ASSERT_OK(query<IClassSchemaEdit>(open(workspace, L"t"))->AlterFieldAliasName(L"B", L"Title"));
  // Days is the telling one: others cannot read it from the file, so entries rebuilt from what the
  // file tells them would lose it.
  EXPECT_EQ(ask("SELECT group_concat(domain) FROM qiro_fields WHERE table_name = 't'"), "Percent,Use,Days");

  // Entries for others go by the table's name, so they must move from t to u.
  ASSERT_OK(query<IDataset>(open(workspace, L"t"))->Rename(L"u"));
  EXPECT_EQ(read("u"), "A percent 0 to 100, B use 1=wood 2=field");
  EXPECT_TRUE(FAILED(query<IWorkspaceDomains>(workspace)->DeleteDomain(L"Use")));
  ComPtr<IFields> fields;
  ComPtr<IField> field;
  const auto table = open(workspace, L"u");
  table->get_Fields(fields.out()), fields->get_Field(1, field.out());
  std::int32_t at = -1;
  fields->FindField(L"B", &at), fields->get_Field(at, field.out());
  ASSERT_OK(table->DeleteField(field.get()));
  ASSERT_OK(alter(L"u", L"A", nullptr));
  EXPECT_EQ(read("u"), "");
  // A partner gives it to a column of his.
  EXPECT_EQ(ask("UPDATE gpkg_data_columns SET constraint_name = 'use' WHERE column_name = 'A'"), "");
  // No field of ours has Use any longer; his entry for the column is what holds it now.
  EXPECT_TRUE(FAILED(query<IWorkspaceDomains>(workspace)->DeleteDomain(L"Use")));
  ASSERT_OK(query<IDataset>(open(workspace, L"u"))->Delete());
  for (const wchar_t* const name : {L"Use", L"Percent", L"Days"})
    EXPECT_OK(query<IWorkspaceDomains>(workspace)->DeleteDomain(name));
  // Two counts in one number: it is 0 only when both tables are empty.
  EXPECT_EQ(
      ask("SELECT (SELECT count(*) FROM gpkg_data_columns) + count(*) FROM gpkg_data_column_constraints"),
      "0");
}

// He adds a code in his GIS: that counts, until ours is changed.
TEST_F(DomainsForOthers, ChangeOnBothSides) {
  const auto field = makeField(L"A", qiroFieldTypeInteger);
  ASSERT_OK(query<IFieldEdit>(field)->putref_Domain(codes(L"Use", {{1, L"wood"}}).get()));
  createTable(L"t", makeFields({field}));
  ComPtr<IEnumDatasetName> names;
  ComPtr<IDatasetName> name;
  ASSERT_OK(workspace->get_DatasetNames(qiroDTTable, names.out()));
  EXPECT_EQ(names->Next(name.out()), S_OK);
  EXPECT_EQ(names->Next(name.out()), S_FALSE) << "listed twice";
  names.reset(), name.reset();
  // Closed, so that his row comes in from outside and has to be found on opening.
  closeWorkspace();
  EXPECT_EQ(
      ask("INSERT INTO gpkg_data_column_constraints (constraint_name, constraint_type, value, description) VALUES "
          "('use', 'enum', '2', 'field')"),
      "");
  openWorkspace();
  const auto now = [&] {
    ComPtr<IFields> fields;
    ComPtr<IField> found;
    ComPtr<IDomain> domain;
    std::int32_t at = -1, count = 0;
    open(workspace, L"t")->get_Fields(fields.out());
    fields->FindField(L"A", &at), fields->get_Field(at, found.out()), found->get_Domain(domain.out());
    query<ICodedValueDomain>(domain)->get_CodeCount(&count);
    return count;
  };
  EXPECT_EQ(now(), 2);
  // Who adds one to what the workspace has adds it to both.
  const auto domains = query<IWorkspaceDomains>(workspace);
  ComPtr<IDomain> use;
  ASSERT_OK(domains->get_DomainByName(L"Use", use.out()));
  // This domain already holds his code 2, so writing it back with 3 added keeps 1, 2 and 3
  // together.
  ASSERT_OK(query<ICodedValueDomain>(use)->AddCode(Variant(3), L"lake"));
  ASSERT_OK(domains->AlterDomain(use.get()));
  EXPECT_EQ(now(), 3);
  EXPECT_EQ(read("t"), "A use 1=wood 2=field 3=lake");
}

// The second table with a domain is made without a new look at the file.
TEST_F(DomainsForOthers, LeaveAFieldThatGetsNoneOrAnother) {
  const auto use = codes(L"Use", {{1, L"wood"}}), kind = codes(L"Kind", {{1, L"oak"}});
  for (const wchar_t* const name : {L"first", L"t"}) {
    const auto a = makeField(L"A", qiroFieldTypeInteger), b = makeField(L"B", qiroFieldTypeInteger);
    ASSERT_OK(query<IFieldEdit>(a)->putref_Domain(use.get()));
    ASSERT_OK(query<IFieldEdit>(b)->putref_Domain(use.get()));
    createTable(name, makeFields({a, b}));
  }
  // Both fields share one domain, here and in the first table. Taking it from A and exchanging it
  // on B must each change that one field's entry, with nothing of Use left behind.
  ASSERT_OK(alter(L"t", L"A", nullptr));
  ASSERT_OK(alter(L"t", L"B", kind.get()));
  EXPECT_EQ(read("t"), "B kind 1=oak");
}

// GDAL makes the lists of columns with the first thing that they say.
TEST_F(DomainsForOthers, ReachATableOfWhichOnlyDocumentsTell) {
  EXPECT_EQ(python(partners(),
                   "file = gdal.GetDriverByName('GPKG').Create(F, 0, 0, 0, 0)\n"
                   "file.CreateLayer('roads', None, ogr.wkbNone).SetMetadata({'made': 'by hand'})"),
            "");
  const auto theirs = openPartners();
  const auto use = codes(L"Use", {{1, L"wood"}});
  const auto field = makeField(L"A", qiroFieldTypeInteger);
  ASSERT_OK(query<IFieldEdit>(field)->putref_Domain(use.get()));
  // The workspace gets the domain first, then the field that names it. AddField has to write the
  // column's entry for a table that GDAL created.
  ASSERT_OK(query<IWorkspaceDomains>(theirs)->AddDomain(use.get()));
  ASSERT_OK(open(theirs, L"roads")->AddField(field.get()));
  EXPECT_EQ(read(partners(), "roads"), "A use 1=wood");
}

TEST_F(DomainsForOthers, KeepAllDigitsAndStopNobody) {
  // Each number is hard to keep. 9007199254740993 is 2^53 + 1, which a double would turn into
  // 9007199254740992; 1234567890123456 has 16 digits, one more than printing with 15 keeps. 0.1 as
  // a 32-bit float widens to about 0.100000001, and 100000 does not fit 16 bits, which end at
  // 32767.
  EXPECT_EQ(python(partners(), R"(file = gdal.GetDriverByName('GPKG').Create(F, 0, 0, 0, 0)
numbers = file.CreateLayer('numbers', None, ogr.wkbNone)
for name, kind, part, code in (('Large', ogr.OFTInteger64, 0, 9007199254740993), ('Long', ogr.OFTInteger64, 0, 1234567890123456),
                               ('Single', ogr.OFTReal, ogr.OFSTFloat32, 0.1), ('Day', ogr.OFTDate, 0, '2024/05/01'),
                               ('Small', ogr.OFTInteger, ogr.OFSTInt16, 100000)):
    file.AddFieldDomain(ogr.CreateCodedFieldDomain(name + 's', '', kind, part, {code: 'it'}))
    field = ogr.FieldDefn(name, kind)
    field.SetSubType(part), field.SetDomainName(name + 's')
    numbers.CreateField(field))"),
            "");
  copyTable(*open(openPartners(), L"numbers"), L"numbers", *workspace);
  // Small is missing although the copy went through: a code that does not fit costs the field its
  // domain, not the user his copy.
  EXPECT_EQ(read("numbers"),
            "Large larges 9007199254740993=it, Long longs 1234567890123456=it, Single singles 0.1=it, "
            "Day days 2024-05-01T00:00:00.000Z=it");  // no small number is so large
}

}  // namespace
}  // namespace qiro::test
