// Which field a name means: the same in conditions, orders and lists, to rows and to tools, in a file and on a server.
#include "platform/carto/joins.h"
#include "platform/carto/layer.h"
#include "platform/geodatabase/relationship.h"
#include "platform/os/utf8.h"
#include "tests/support/scriptedlayers.h"

namespace qiro::test {
namespace {

// Points of which each has a field of its own: the first its id, the next "Nr", and so on. There the field is 0; elsewhere
// it has its number, from 2 on. So a row tells which field was meant, and so does a value.
class FieldNames : public OfEveryKind<ScriptedLayers> {
 protected:
  static constexpr const char* kFields[] = {"OBJECTID",     "Nr",     "Haus.Nr",  "Haus Nr",
                                            "Petal.Length", "Klasse", "Klasse A", "a,b"};

  void SetUp() override {
    ScriptedLayers::SetUp();
    openWorkspace();
    createPoints(L"lots", std::size(kFields));
    std::vector<std::pair<std::string, Value>> columns;
    for (int i = 1; i < static_cast<int>(std::size(kFields)); ++i)
      columns.emplace_back(kFields[i], [i](int row) { return Variant(row == i ? 0 : i + 1); });
    addColumns(L"lots", columns);
  }
  // As other programs make them: with names that are none here.
  using Value = std::function<Variant(int row)>;
  void addColumns(const std::wstring& table, const std::vector<std::pair<std::string, Value>>& columns) {
    for (const auto& [name, value] : columns)
      ask("ALTER TABLE " + narrow(table) + " ADD COLUMN \"" + name + "\" integer");
    openWorkspace();
    ComPtr<ITable> changed;
    ComPtr<IRow> row;
    ASSERT_OK(features->OpenTable(table.c_str(), changed.out()));
    for (int i = 0, rows = count(changed.get()); i < rows; ++i) {
      ASSERT_OK(changed->GetRow(i + 1, row.out()));
      for (const auto& [name, value] : columns)
        ASSERT_OK(setValue(row.get(), fromUtf8(name).c_str(), value(i)));
      ASSERT_OK(row->Store());
    }
  }

  std::string fieldOf(const std::string& row) const {
    return row.empty() || row.find(' ') != row.npos ? "all rows: " + row : kFields[std::stoul(row)];
  }
  // Names with a sign or a blank stand in quotes there.
  std::string inCondition(const std::wstring& name) {
    ComPtr<ITable> table;
    std::int32_t rows = -1;
    EXPECT_OK(features->OpenTable(L"lots", table.out()));
    const auto filter = where((name + L" IN (0, 1)").c_str());
    if (FAILED(table->RowCount(filter.get(), &rows))) return "-";
    return fieldOf(valuesOf(table.get(), L"NUM", filter.get()));
  }
  std::string inOrder(const std::wstring& name) {
    Variant rows, row, number;
    if (FAILED(gp.call(L"SearchCursor", {path(L"lots").c_str(), L"", L"", L"", name.c_str()}, rows)))
      return "-";
    if (FAILED(LateBound(rows).call(L"Next", {}, row))) return "-";
    EXPECT_OK(LateBound(row).get(L"NUM", number));
    return fieldOf(narrow(number.text().view()));
  }
  // Of the others a row says that they were not asked for.
  std::string inList(const std::wstring& name) {
    Variant rows, row, value;
    std::string read;
    if (FAILED(gp.call(L"SearchCursor", {path(L"lots").c_str(), L"", L"", name.c_str()}, rows))) return "-";
    EXPECT_OK(LateBound(rows).call(L"Next", {}, row));
    for (const char* const field : kFields) {
      const bool isId = field == std::string_view(kFields[0]);
      if (SUCCEEDED(LateBound(row).call(L"GetValue", {fromUtf8(field).c_str()}, value)) && !isId)
        read += (read.empty() ? "" : " ") + std::string(field);
    }
    return read.empty() ? kFields[0] : read;
  }
  std::string ofRow(const std::wstring& name) {
    Variant rows, row, value;
    EXPECT_OK(gp.call(L"SearchCursor", {path(L"lots").c_str(), L"", L"", L"", L"NUM"}, rows));
    EXPECT_OK(LateBound(rows).call(L"Next", {}, row));
    if (FAILED(LateBound(row).call(L"GetValue", {name.c_str()}, value))) return "-";
    return kFields[std::stoul(value.text().str()) - 1];
  }
  std::string ofTool(const std::wstring& name) {
    Variant result;
    ComPtr<ITable> counts;
    if (FAILED(gp.call(L"CountFeatures_sample",
                       {path(L"lots").c_str(), name.c_str(), path(L"counts").c_str()}, result)))
      return "-";
    closeWorkspace(), openWorkspace();
    EXPECT_OK(features->OpenTable(L"counts", counts.out()));
    const std::string values = " " + valuesOf(counts.get(), L"VALUE") + " ";
    if (values.find(" 0 ") == values.npos) return kFields[0];
    for (std::size_t i = 1; i < std::size(kFields); ++i)
      if (values.find(" " + std::to_string(i + 1) + " ") != values.npos) return kFields[i];
    return "none: " + values;
  }
};
INSTANTIATE_FOR_KINDS(FieldNames);

TEST_P(FieldNames, MeanTheSameEverywhere) {
  const struct {
    const wchar_t* name;
    const char *condition, *order, *list, *row, *tool;  // null: not asked
  } cases[] = {
      {L"Nr", "Nr", "Nr", "Nr", "Nr", "Nr"},
      {L"nR", "Nr", "Nr", "Nr", "Nr", "Nr"},
      {L"Haus.Nr", "Haus.Nr", "Haus.Nr", "Haus.Nr", "Haus.Nr", "Haus.Nr"},
      {L"lots.Nr", "Nr", "Nr", "Nr", "-", "Nr"},
      {L"LOTS.Haus.Nr", "Haus.Nr", "Haus.Nr", "Haus.Nr", "-", "Haus.Nr"},
      {L"other.Nr", "-", "-", "-", "-", "-"},
      {L"other.Haus.Nr", "-", "-", "-", "-", "-"},
      {L"Length", "-", "-", "-", "-", "-"},
      {L"OID", "OBJECTID", "OBJECTID", "OBJECTID", "OBJECTID", "OBJECTID"},
      {L"\"Haus Nr\"", "Haus Nr", "Haus Nr", "Haus Nr", nullptr, nullptr},
      {L"Haus Nr", nullptr, "Haus Nr", "Haus Nr", "Haus Nr", "Haus Nr"},
      {L"a,b", nullptr, "a,b", "a,b", "a,b", "a,b"},
      {L"Klasse A", nullptr, "Klasse", "Klasse A", "Klasse A", "Klasse A"},
      {L"'Klasse A'", nullptr, "Klasse A", "Klasse A", nullptr, nullptr},
      {L"'Haus Nr A'", nullptr, "Haus Nr", "-", nullptr, nullptr},  // as a script's list has it
      {L"Nr Description", nullptr, "-", "-", nullptr, nullptr},     // no direction
      {L"Nr, lots.Klasse", nullptr, "Nr", "Nr Klasse", nullptr, nullptr},
      {L"Nr;'Haus Nr'", nullptr, "Nr", "Nr Haus Nr", nullptr, nullptr},
      {L"Nr;other.Klasse", nullptr, "-", "-", nullptr, nullptr},
      {L"Nr, Klasse D", nullptr, "-", "-", nullptr, nullptr},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(narrow(each.name));
    const auto expect = [&](const char* place, const char* field, const auto& meant) {
      if (!field) return;
      EXPECT_EQ(meant(), field) << place;
    };
    expect("condition", each.condition, [&] { return inCondition(each.name); });
    expect("order", each.order, [&] { return inOrder(each.name); });
    expect("list", each.list, [&] { return inList(each.name); });
    expect("row", each.row, [&] { return ofRow(each.name); });
    expect("tool", each.tool, [&] { return ofTool(each.name); });
  }
}

// Within a query, too: "Haus.Nr" is there the field "Nr" of a table "Haus".
TEST_P(FieldNames, OfOtherTablesAreRefusedInQueries) {
  for (const auto& [name, field] :
       {std::pair{L"lots.Nr", "Nr"}, std::pair{L"Haus.Nr", "-"}, std::pair{L"other.Nr", "-"}}) {
    ComPtr<ITable> table;
    std::int32_t rows = -1;
    ASSERT_OK(features->OpenTable(L"lots", table.out()));
    const std::wstring condition =
        L"EXISTS (SELECT * FROM near WHERE near.NUM = " + std::wstring(name) + L")";
    const bool isFound = SUCCEEDED(table->RowCount(where(condition.c_str()).get(), &rows));
    EXPECT_EQ(isFound ? std::to_string(rows) : "-", field[0] == '-' ? "-" : "1") << narrow(name);
  }
}

// "rowid" has no field of its own: in a query it is the id of the query's table, whatever that table calls it.
TEST_P(FieldNames, IdsInQueriesAreThoseOfTheQuerysTable) {
  ask("UPDATE near SET NUM = 1"), ask("ALTER TABLE near RENAME COLUMN OBJECTID TO point_id");
  openWorkspace();
  ComPtr<ITable> table;
  ASSERT_OK(features->OpenTable(L"lots", table.out()));
  for (const wchar_t* const condition :
       {L"NUM IN (SELECT rowid FROM near)", L"EXISTS (SELECT * FROM near WHERE rowid = lots.NUM)"})
    EXPECT_EQ(valuesOf(table.get(), L"NUM", where(condition).get()), "1") << narrow(condition);
}

// The exact name counts, else the first of them, to rows as in conditions.
TEST_P(FieldNames, ThatDifferInLettersAloneAreToldApart) {
  if (kind() == Kind::server)
    addColumns(L"lots", {{"nr", [](int) { return Variant(50); }}});  // no file has both
  for (const wchar_t* const name : {L"Nr", L"NR"}) {
    EXPECT_EQ(inCondition(L"\"" + std::wstring(name) + L"\""), "Nr") << narrow(name);
    EXPECT_EQ(ofRow(name), "Nr") << narrow(name);
  }
}

// Plots and their owners. An update cursor has the fields of the layer's own table.
class JoinedFieldNames : public FieldNames {
 protected:
  void SetUp() override {
    ScriptedLayers::SetUp();
    openWorkspace();
    createPoints(L"plots", 2), createPoints(L"owners", 3);
    addColumns(L"owners", {{"OWNER", [](int row) { return Variant(row - 1); }},
                           {"Haus.Nr", [](int row) { return Variant(20 + row); }}});
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    ComPtr<IFeatureClass> points;
    ComPtr<ITable> partners;
    ComPtr<IRelationshipClass> related;
    ASSERT_OK(features->OpenFeatureClass(L"plots", points.out()));
    ASSERT_OK(features->OpenTable(L"owners", partners.out()));
    ASSERT_OK(layer->putref_FeatureClass(points.get()));
    ASSERT_OK(query<ILayer>(layer)->put_Name(L"owned"));
    ASSERT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                  ->OpenRelationshipClass(L"r", query<IObjectClass>(partners).get(), L"OWNER",
                                          query<IObjectClass>(points).get(), L"NUM", L"", L"",
                                          qiroRelCardinalityOneToMany, related.out()));
    ASSERT_OK(query<IJoinHost>(layer)->AddJoin(related.get(), qiroLeftOuterJoin));
    utilities->AddLayer(query<ILayer>(layer).get());
  }
  void TearDown() override {
    utilities->RemoveLayer(L"owned");
    FieldNames::TearDown();
  }
  const ComPtr<IGPUtilities> utilities = create<IGPUtilities>(CLSID_GPUtilities);
};
INSTANTIATE_FOR_KINDS(JoinedFieldNames);

TEST_P(JoinedFieldNames, MeanTheSameEverywhere) {
  const struct {
    const wchar_t* name;
    const char *read, *counted,
        *changed;  // the value for the second plot in a list of a search, of a tool, of an update
  } cases[] = {
      {L"NUM", "1", "1", "1"},
      {L"plots.NUM", "1", "1", "1"},
      {L"NAME", "p1", "p1", "p1"},
      {L"owners.NAME", "p2", "p2", "-"},
      {L"OWNER", "1", "1", "-"},
      {L"Haus.Nr", "22", "22", "-"},
      {L"owners.Haus.Nr", "22", "22", "-"},
      {L"Nr", "-", "-", "-"},
      {L"other.NUM", "-", "-", "-"},
      {L"plots.OID", "2", "2", "2"},  // the layer's rows have the ids of the first table
      {L"owners.OID", "-", "-", "-"},
  };
  const auto lastRow = [&](const wchar_t* cursor, const wchar_t* name) -> std::string {
    Variant rows, row, value;
    if (FAILED(gp.call(cursor, {L"owned", L"", L"", name}, rows))) return "-";
    for (int i = 0; i < 2; ++i) EXPECT_OK(LateBound(rows).call(L"Next", {}, row));
    String own(name);  // in the row of the layer's own table
    if (String(cursor) == L"UpdateCursor") own = own.Mid(own.ReverseFind(L'.') + 1);
    return SUCCEEDED(LateBound(row).call(L"GetValue", {own}, value)) ? narrow(value.text().view())
                                                                     : "refused";
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(narrow(each.name));
    EXPECT_EQ(lastRow(L"SearchCursor", each.name), each.read);
    EXPECT_EQ(lastRow(L"UpdateCursor", each.name), each.changed);
    Variant result;
    const bool isCounted =
        SUCCEEDED(gp.call(L"CountFeatures_sample", {L"owned", each.name, path(L"counts").c_str()}, result));
    std::string counted = "-";
    if (isCounted) {
      ComPtr<ITable> counts;
      closeWorkspace(), openWorkspace();
      ASSERT_OK(features->OpenTable(L"counts", counts.out()));
      counted = valuesOf(counts.get(), L"VALUE");
      counted = counted.substr(counted.rfind(' ') + 1);
    }
    EXPECT_EQ(counted, each.counted);
  }
}

}  // namespace
}  // namespace qiro::test
