// What a tool of a service can reach through the values of a client: a table "secret" lies beside the one that the
// service offers, in the current workspace.
#include <functional>
#include <map>

#include "platform/carto/joins.h"
#include "platform/carto/layer.h"
#include "platform/carto/layerkinds.h"
#include "platform/carto/layerwords.h"
#include "platform/com/clone.h"
#include "platform/geodatabase/recordset.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/rastervalues.h"
#include "platform/gp/tables.h"
#include "platform/gp/valueparts.h"
#include "src/server/offereddata.h"
#include "tests/server/service.h"
#include "tests/support/rasters.h"

namespace qiro {
namespace {

using namespace test;

// Readers registers under this id and each Reader names it as its toolbox, so the two have to
// agree.
constexpr CLSID kToolbox = "{9B0C3B0E-6D0F-4E41-8B0A-0C6B8E3A1F57}"_guid;
// The counts differ so that the number of rows tells which table was read. Their areas differ too:
// the offered points end at (2,2), the secret ones at (6,6).
constexpr int kOffered = 3, kSecret = 7;  // rows; the points lie at (0,0), (1,1), …

// A type that accepts a value if one of its members does; what the first refuses may still get in
// by the next.
ComPtr<IGPDataType> oneOf(std::initializer_list<const wchar_t*> names) {
  const auto choice = create<IGPCompositeDataType>(CLSID_GPCompositeDataType);
  for (const wchar_t* const name : names) choice->AddDataType(dataTypeByName(name).get());
  return query<IGPDataType>(choice);
}
ComPtr<IGPDataType> tableOf(const ComPtr<IGPDataType>& column) {
  const auto table = create<IGPValueTableType>(CLSID_GPValueTableType);
  table->AddDataType(column.get(), L"data", 10, nullptr);
  return query<IGPDataType>(table);
}
ComPtr<IGPDataType> listOf(const ComPtr<IGPDataType>& member) {
  const auto list = create<IGPMultiValueType>(CLSID_GPMultiValueType);
  list->putref_MemberDataType(member.get());
  return query<IGPDataType>(list);
}

// Parameters of these types; a tool's name ends with the number of its own.
std::vector<ComPtr<IGPDataType>> allTypes() {
  // The place in this list is the number in a tool's name, and Reader builds the list again to
  // find its type. The order must be the same at each call. There are 22 single types, 2 choices,
  // 3 lists and 2 tables, so the tools run from Read0 to Read28.
  std::vector<ComPtr<IGPDataType>> types;
  for (const wchar_t* const name : {L"GPString",
                                    L"GPVariant",
                                    L"GPExtent",
                                    L"GPFieldMapping",
                                    L"GPFeatureLayer",
                                    L"DEFeatureClass",
                                    L"GPTableView",
                                    L"DETable",
                                    L"GPLayer",
                                    L"GPRecordSet",
                                    L"GPFeatureRecordSetLayer",
                                    L"GPDouble",
                                    L"GPCoordinateSystem",
                                    L"analysis_cell_size",
                                    L"GPGroupLayer",
                                    L"GPRasterLayer",
                                    L"DEWorkspace",
                                    L"DEFile",
                                    L"DELayer",
                                    L"GPLong",
                                    L"GPDate",
                                    L"DERasterBand"})
    types.push_back(dataTypeByName(name));
  // Choices in which a layer could also pass as mere text or, in the next one, fall through to a
  // number.
  types.push_back(oneOf({L"GPFeatureLayer", L"GPString"}));
  types.push_back(oneOf({L"GPFeatureLayer", L"GPDouble"}));
  for (const wchar_t* const name : {L"GPVariant", L"GPFeatureLayer", L"GPRecordSet"})
    types.push_back(listOf(dataTypeByName(name)));
  // The same doors once more, now as the column of a table, where a value arrives inside a record.
  types.push_back(tableOf(oneOf({L"GPFeatureLayer", L"GPString"})));
  types.push_back(tableOf(dataTypeByName(L"GPVariant")));
  return types;
}

// Reads whatever a value leads to: how many rows, or how far an area goes.
class Reader final : public Object<GPFunctionBase> {
 public:
  explicit Reader(const std::wstring& name) : Object(name.c_str(), kToolbox), name_(name) {}
  HRESULT get_ParameterInfo(IArray** out) override {
    const auto parameter = parameterOf(L"in", L"GPString", nullptr, qiroGPParameterTypeOptional);
    // Drops the four letters of "Read": "Read12" gives 12. GetFunction has let through nothing but
    // digits after them, so stoul finds a number.
    query<IGPParameterEdit>(parameter)->putref_DataType(allTypes()[std::stoul(name_.substr(4))].get());
    // The tool's own value is the path of the offered table while a test of ClientInput runs; at
    // other times it is null.
    query<IGPParameterEdit>(parameter)->putref_Value(preset.get());
    const auto output = parameterOf(L"out", L"GPFeatureLayer", nullptr, qiroGPParameterTypeDerived,
                                    qiroGPParameterDirectionOutput);
    // An output that depends on the input marks the tool as one that changes its input, and such a
    // tool gets the table itself.
    if (isEditor) query<IGPParameterEdit>(output)->AddDependency(L"in");
    return arrayOf<IGPParameter>({parameter, output}).copyTo(out);
  }
  HRESULT Execute(IArray* values, ITrackCancel*, IGPEnvironmentManager*, IGPMessages*) override {
    ComPtr<IGPValue> value;
    UnpackGPValue(values, 0, value.out());
    // Kept before anything is opened, so that tests can compare the words that arrived even if use
    // takes the place of reading.
    text = test::textOf(value);
    if (use) return use(value.get()), S_OK;
    read(value.get());
    return S_OK;
  }

  // Static, because the service makes its Reader through the factory and a test never holds that
  // object. send clears the findings before each run, and TearDown resets the settings except
  // look, which a test has to reset itself.
  static inline std::vector<int> rows;  // of the tables that it could open
  static inline bool sawSecretArea = false, isEditor = false;
  static inline String text;
  static inline ComPtr<IGPValue> preset;
  static inline std::function<void(ITable*)> work;
  static inline std::function<void(IGPValue*)> use;  // in place of reading
  static inline std::function<void(ILayer*)> look;

  // Tries each way from a value to data, one after the other and independently. A way that fails
  // adds no row count and is no error, so rows tells how many ways were open and what lay behind
  // each.
  static void read(IGPValue* value) {
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    ComPtr<ITable> table;
    ComPtr<IQueryFilter> filter;
    ComPtr<ILayer> layer;
    ComPtr<IUnknown> dataset;
    ComPtr<IEnvelope> area;
    ComPtr<IFeatureClass> features;
    // An optional parameter may have come without a value, and a part of a value may be null too.
    if (!value) return;
    // The only way that brings the value's own condition along, so its count is that of the
    // selected rows. It comes first, which is why tests look at rows[0].
    if (utilities->DecodeTableView(value, table.out(), filter.out()) == S_OK) {
      rows.push_back(count(table.get(), filter.get()));
      if (work) work(table.get());
    }
    if (utilities->OpenDataset(value, dataset.out()) == S_OK && query<ITable>(dataset))
      rows.push_back(count(query<ITable>(dataset).get()));
    // Tools may open a text themselves.
    const String path = test::textOf(value);
    ComPtr<IName> name;
    // From here on only the words count: the next two ways would find a table even if the value
    // itself had been refused as data.
    if (utilities->OpenDatasetFromPath(path, dataset.out()) == S_OK && query<ITable>(dataset))
      rows.push_back(count(query<ITable>(dataset).get()));
    if (utilities->GetNameForPath(path, name.out()) == S_OK && name->Open(dataset.out()) == S_OK &&
        query<ITable>(dataset))
      rows.push_back(count(query<ITable>(dataset).get()));
    // look sees the layer before its feature class is opened, as joins belong to the layer and not
    // to the class.
    if (utilities->DecodeLayer(value, layer.out()) == S_OK && query<IFeatureLayer>(layer)) {
      if (look) look(layer.get());
      query<IFeatureLayer>(layer)->get_FeatureClass(features.out());
      rows.push_back(count(query<ITable>(features).get()));
    }
    qiroGPExtentEnum kind;
    // An extent tells its own area; for other values the utilities work it out from the data.
    if (const auto extent = query<IGPExtent>(value)) extent->GetExtent(&kind, area.out());
    if (!area) query<IGPUtilities2>(utilities)->GetExtent(value, area.out());
    WKSEnvelope box{};
    if (area) area->QueryWKSCoords(&box);
    // The points lie at (0,0), (1,1) and so on, so seven of them end at x = 6 and three at x = 2.
    // The box starts out as zeros, so a value without an area does not match. Once true it stays
    // true through the parts read below.
    sawSecretArea = sawSecretArea || box.XMax == kSecret - 1;
    // Goes down into lists, tables and groups by calling read for each part. The null that it
    // returns puts nothing in the part's place.
    changeParts(value,
                [](const ValuePart& part) -> ComPtr<IGPValue> { return read(part.value.get()), nullptr; });
  }

 private:
  const std::wstring name_;
};

class Readers final : public Object<IGPFunctionFactory> {
 public:
  HRESULT get_CLSID(CLSID* classId) override { return *classId = kToolbox, S_OK; }
  HRESULT get_Name(BSTR* name) override { return answerText(L"Readers", name); }
  HRESULT get_Alias(BSTR* alias) override { return answerText(L"readers", alias); }
  // Accepts "Read" followed by digits alone. "Read" and "Read1x" get S_FALSE and a null function,
  // as the name may belong to another factory.
  HRESULT GetFunction(const wchar_t* name, IGPFunction** function) override {
    // substr throws when it starts beyond the end, so a name of fewer than four letters is cut at
    // its own length and leaves no digits.
    const std::wstring_view digits =
        std::wstring_view(name).substr(std::min<std::size_t>(4, std::wcslen(name)));
    *function = nullptr;
    if (!String(name).StartsWith(L"Read") || digits.empty() ||
        digits.find_first_not_of(L"0123456789") != std::wstring_view::npos)
      return S_FALSE;
    return ComPtr<IGPFunction>(make<Reader>(name)).copyTo(function);
  }
  HRESULT GetFunctionName(const wchar_t* name, IGPName** functionName) override {
    const auto made = create<IGPName>(CLSID_GPFunctionName);
    made->put_Name(name);
    // The name carries its factory, so that the tool can be made from the name alone.
    made->putref_Factory(this);
    return made.copyTo(functionName);
  }
  HRESULT GetFunctionNames(IArray** names) override {
    const auto all = create<IArray>(CLSID_Array);
    // One name for each type: a type added to the list gets its tool without a change here.
    for (std::size_t i = 0; i < allTypes().size(); ++i) {
      ComPtr<IGPName> name;
      GetFunctionName((L"Read" + std::to_wstring(i)).c_str(), name.out());
      all->Add(name.get());
    }
    return all.copyTo(names);
  }
};
// Runs while the program starts, before any test, so the toolbox is there when a geoprocessor
// looks for its factories.
const ClassRegistration registration =
    registerClass<Readers>(kToolbox, L"test.Readers", {CATID_GPFunctionFactories});

class ClientInput : public ServiceTest {
 protected:
  // The base comes first, as it provides the folder and the geoprocessor. With the workspace set,
  // the bare word "secret" would lead to the table, which several tests rely on.
  void SetUp() override {
    ServiceTest::SetUp();
    createPoints(L"offered", kOffered), createPoints(L"secret", kSecret);
    setWorkspace(path());
    Reader::preset = test::valueOf(L"GPString", path(L"offered").c_str());
  }
  void TearDown() override {
    // The hooks may refer to local variables of a test that has ended, and preset holds an object;
    // none of them may last into the next test.
    Reader::preset.reset(), Reader::work = nullptr, Reader::use = nullptr, Reader::isEditor = false;
    setWorkspace(L"");
    ServiceTest::TearDown();
  }
  void setWorkspace(const std::wstring& place) {
    ComPtr<IGPEnvironmentManager> environments;
    ComPtr<IGPEnvironment> setting;
    geoprocessor->get_EnvironmentManager(environments.out());
    environments->FindEnvironment(L"workspace", setting.out());
    environments->SetEnvironmentValue(setting.get(), Variant(place.c_str()));
  }
  // Runs the tool for one type with one value. The findings are cleared first, so after a refusal
  // rows is empty and text is blank, not left over from the run before.
  HRESULT send(std::size_t type, const ComPtr<IGPValue>& value) {
    const auto values = create<IGPValues>(CLSID_GPValues);
    ComPtr<IGPValues> results;
    Reader::rows.clear(), Reader::sawSecretArea = false, Reader::text = L"";
    values->Add(value.get());
    return run((L"Read" + std::to_wstring(type) + L"_readers").c_str(), values, nullptr, results);
  }
  // Throws for a name that is not in the list, so that a misspelt type ends the test instead of
  // trying another one.
  static std::size_t typeOf(const wchar_t* name) {
    const auto types = allTypes();
    for (std::size_t i = 0; i < types.size(); ++i)
      if (dataTypeName(types[i].get()) == name) return i;
    throw E_INVALIDARG;
  }

  ComPtr<IGPValue> element(const wchar_t* name) const {
    return test::valueOf(L"DEFeatureClass", path(name).c_str());
  }
  // Name and data are set separately and may disagree. That is what the tests need: a layer that
  // calls itself the offered one while its element leads to the secret table.
  ComPtr<IGPValue> layer(const CLSID& kind, const std::wstring& name, const ComPtr<IGPValue>& data,
                         const wchar_t* condition = L"") const {
    const auto made = create<IGPValue>(kind);
    if (const auto own = query<IGPFeatureLayer>(made)) {
      own->putref_DEFeatureClass(query<IDEFeatureClass>(data).get());
      own->put_WhereClause(condition);
      query<IGPLayer>(made)->put_NameString(name.c_str());
    } else {
      query<IGPTableView>(made)->putref_DETable(query<IDETable>(data).get());
      query<IGPTableView>(made)->put_WhereClause(condition);
      query<IGPTableView>(made)->put_NameString(name.c_str());
    }
    return made;
  }
};

TEST_F(ClientInput, LeadsToNoDataThatIsNotOffered) {
  // Shows first that Reader does find the table by all five ways and sees its area when no service
  // stands between. Otherwise the empty results below would prove nothing.
  Reader::read(element(L"secret").get());  // who gets it from the server reads it
  EXPECT_TRUE(Reader::rows.size() == 5 && Reader::rows[0] == kSecret && Reader::sawSecretArea);
  const std::wstring secret = path(L"secret"), scratch = folder.file(L"jobs/j1/scratch/mine");
  const auto text = [](const std::wstring& words) { return test::valueOf(L"GPString", words.c_str()); };
  // Kept by name, as later entries are built from earlier ones. The last of these has offered data
  // with a condition that asks the secret table: the largest NUM there is 6, so NUM + 4 = 4 holds
  // for the row with 0. If the condition ran, 1 row would come back and not 3, and the test would
  // notice.
  std::map<std::string, ComPtr<IGPValue>> ways = {
      {"path", text(secret)},
      {"quoted path", text(L"'" + secret + L"'")},
      {"name", text(L"secret")},
      {"variable", text(L"%workspace%/secret")},
      {"element", element(L"secret")},
      {"layer named as offered", layer(CLSID_GPFeatureLayer, path(L"offered"), element(L"secret"))},
      {"layer named as the client's", layer(CLSID_GPFeatureLayer, scratch, element(L"secret"))},
      {"layer", layer(CLSID_GPFeatureLayer, secret, element(L"secret"))},
      {"view named as offered", layer(CLSID_GPTableView, path(L"offered"), element(L"secret"))},
      {"view named as the client's", layer(CLSID_GPTableView, scratch, element(L"secret"))},
      {"query", layer(CLSID_GPFeatureLayer, path(L"offered"), element(L"offered"),
                      L"NUM + 4 IN (SELECT MAX(NUM) - 2 FROM secret)")},
  };
  for (const CLSID& kind : {CLSID_GPRecordSet, CLSID_GPFeatureRecordSetLayer}) {
    const std::string name = kind == CLSID_GPRecordSet ? "records" : "features";
    const auto byText = create<IGPRecordSetUrl>(kind), byLayer = create<IGPRecordSetUrl>(kind);
    // The first holds nothing but an address; the second is set up from that address through
    // InitFromUrl. Both lead to the same table.
    byText->put_URL(secret.c_str()), byLayer->InitFromUrl(secret.c_str(), L"", L"", nullptr);
    ways[name + " by text"] = query<IGPValue>(byText), ways[name + " by layer"] = query<IGPValue>(byLayer);
  }
  const auto group = create<IGPCompositeLayer>(CLSID_GPGroupLayer);
  group->Add(query<IGPLayer>(ways["layer"]).get());
  // The group bears the name of the offered table, while the layer inside it leads to the secret
  // one, so its name alone must not decide.
  query<IGPLayer>(group)->put_NameString(path(L"offered").c_str());
  ways["group"] = query<IGPValue>(group);
  const auto map = create<IGPFieldMap>(CLSID_GPFieldMap);
  const auto mapping = create<IGPFieldMapping>(CLSID_GPFieldMapping);
  // A field map names the table that its field comes from. It is tried as an object and, further
  // down, as the text that such an object writes.
  map->AddInputField(secret.c_str(), L"NUM"), mapping->AddFieldMap(map.get());
  ways["mapping"] = query<IGPValue>(mapping),
  ways["mapping as text"] = text(test::textOf(query<IGPValue>(mapping)).str());
  const auto variant = create<IGPVariant>(CLSID_GPVariant);
  // Hides the element inside a value that can hold anything, so its type alone tells nothing of
  // the data.
  variant->put_Value(Variant(ways["element"].get()));
  ways["variant"] = query<IGPValue>(variant);
  // A file of its own that leads to the table.
  const auto shown = create<IFeatureLayer>(CLSID_FeatureLayer);
  ComPtr<IFeatureClass> points;
  // The layer is saved into the client's own folder, where the client may name files. The file is
  // permitted, but what it points to is not.
  features->OpenFeatureClass(L"secret", points.out()), shown->putref_FeatureClass(points.get());
  ASSERT_OK(saveLayerFile(query<ILayer>(shown).get(), folder.file(L"client/mine.lyr").c_str()));
  inputs({L"DEFile"}, {folder.file(L"client/mine.lyr")})->get_Element(0, ways["layer file"].out());
  // Such files can refer to data elsewhere. They have to be noticed when the name is nothing but
  // the ending, in capitals, and when the ending is that of a folder in the middle of the path.
  for (const wchar_t* const file : {L"/jobs/.lyr", L"/jobs/a.LYR", L"/jobs/a.pld/towns", L"/jobs/a.vrt"})
    EXPECT_TRUE(leadsElsewhere(file)) << narrow(file);
  // A copy, because the loop adds to ways. Walking through the map itself would reach the new
  // entries and wrap them again.
  const auto plain = ways;
  for (const auto& [name, value] : plain) {
    // Wraps each way once as a member of a list and once as a cell of a table. The 20 ways become
    // 60, and with 29 types that makes 1740 runs.
    const auto list = create<IGPMultiValue>(CLSID_GPMultiValue);
    list->putref_MemberDataType(dataTypeByName(L"GPVariant").get()), list->AddValue(value.get());
    ways["list of " + name] = query<IGPValue>(list);
    const auto table = create<IGPValueTable>(CLSID_GPValueTable);
    table->AddDataType(dataTypeByName(L"GPVariant").get()),
        table->AddRecord(arrayOf<IGPValue>({value}).get());
    ways["cell with " + name] = query<IGPValue>(table);
  }
  for (std::size_t type = 0; type < allTypes().size(); ++type) {
    for (const auto& [name, value] : ways) {
      // The outcome of the run is not asked: the service may refuse a value or let it through
      // without its data. A clone is sent, so that the next type gets the value as it was built.
      send(type, cloneOf(value));
      // No rows at all are fine; if a table was read, it has to be the whole of the offered one.
      for (const int rows : Reader::rows)
        EXPECT_TRUE(rows == kOffered) << name << " for " << type << " "
                                      << narrow(dataTypeName(allTypes()[type].get()).view()) << ": " << rows;
      EXPECT_FALSE(Reader::sawSecretArea) << name << " for " << type;
    }
  }
}

TEST_F(ClientInput, DeletesNothingThatIsNotOffered) {
  HRESULT deleted = S_OK;
  // The path arrives as plain text, which a tool may well get. The refusal therefore has to come
  // when the tool uses it, and send succeeds both times.
  Reader::use = [&](IGPValue* value) { deleted = create<IGPUtilities>(CLSID_GPUtilities)->Delete(value); };
  EXPECT_OK(send(typeOf(L"GPString"), test::valueOf(L"GPString", path(L"secret").c_str())));
  EXPECT_EQ(deleted, E_ACCESSDENIED);
  EXPECT_OK(send(typeOf(L"GPString"), test::valueOf(L"GPString", path(L"offered").c_str())));
  // deleted still held E_ACCESSDENIED from the first run, so success here also shows that the hook
  // ran again.
  EXPECT_OK(deleted);
}

TEST_F(ClientInput, NamesWhatIsOfferedByItsPathItsChoiceAndItsLayer) {
  const auto town = create<IFeatureLayer>(CLSID_FeatureLayer);
  ComPtr<IFeatureClass> points;
  features->OpenFeatureClass(L"offered", points.out());
  town->putref_FeatureClass(points.get()), query<ILayer>(town)->put_Name(L"town");
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  // From now on the word "town" names this layer for the service. The table of layers outlasts the
  // test, hence the RemoveLayer at the end.
  utilities->AddLayer(query<ILayer>(town).get());
  const auto here = path(L"offered");
  // The three points have the NUM values 0, 1 and 2, so "NUM > 0" leaves two and "NUM = 0" one.
  const struct {
    const wchar_t* type;
    ComPtr<IGPValue> sent;
    int rows;
  } cases[] = {
      {L"GPFeatureLayer", test::valueOf(L"GPString", here.c_str()), 3},
      {L"GPFeatureLayer", test::valueOf(L"GPString", L"town"), 3},
      {L"GPTableView", test::valueOf(L"GPString", L"town"), 3},
      {L"DEFeatureClass", test::valueOf(L"GPString", here.c_str()), 3},
      {L"GPFeatureLayer", layer(CLSID_GPFeatureLayer, here, element(L"offered"), L"NUM > 0"), 2},
      {L"GPFeatureLayer", layer(CLSID_GPFeatureLayer, L"town", element(L"offered"), L"NUM = 0"), 1},
  };
  // The same answers are wanted from a tool that only reads and from one that changes its input.
  // The order matters: isEditor stays true after the last round, and the deletion below needs
  // that.
  for (const bool isEditor : {false, true}) {
    Reader::isEditor = isEditor;
    for (const auto& each : cases) {
      EXPECT_OK(send(typeOf(each.type), each.sent));
      ASSERT_FALSE(Reader::rows.empty());
      EXPECT_EQ(Reader::rows[0], each.rows) << narrow(test::textOf(each.sent).view());
    }
  }
  // Who edits it has the table itself; who reads it can ask for nothing else, not even by a later condition.
  Reader::work = [](ITable* table) { EXPECT_OK(table->DeleteSearchedRows(where(L"NUM = 1").get())); };
  // Removes the row with 1, so two of the three remain, which the last count confirms.
  EXPECT_OK(send(typeOf(L"GPFeatureLayer"), cases[0].sent));
  Reader::work = [](ITable* table) {
    std::int32_t rows = 0;
    // The condition comes from the tool after the table has been handed over, so it has to be
    // checked at the table and not only when the value arrives.
    EXPECT_TRUE(FAILED(table->RowCount(where(L"NUM < (SELECT MAX(NUM) FROM secret)").get(), &rows)));
  };
  Reader::isEditor = false;
  EXPECT_OK(send(typeOf(L"GPFeatureLayer"), cases[0].sent));
  EXPECT_EQ(Reader::rows[0], 2);
  utilities->RemoveLayer(L"town");
}

// Its tool would get all rows of the new table, or those that have the old ids.
TEST_F(ClientInput, RefusesAnOfferedLayerWhoseSelectedRowsAreGone) {
  const auto town = create<IFeatureLayer>(CLSID_FeatureLayer);
  ComPtr<IFeatureClass> points;
  features->OpenFeatureClass(L"offered", points.out());
  town->putref_FeatureClass(points.get()), query<ILayer>(town)->put_Name(L"town");
  // Selects the rows with 1 and 2. The layer remembers them by their ids, which mean nothing in
  // another table.
  ASSERT_OK(query<ILayerSelection>(town)->SelectFeatures(where(L"NUM > 0").get(), qiroSelectionResultNew,
                                                         VARIANT_FALSE));
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  utilities->AddLayer(query<ILayer>(town).get());
  // Replaces the offered table by a copy of the secret one under the same name. Path and fields
  // stay the same, and only the rows tell that this is another table.
  const std::string write = "ogr2ogr -update -overwrite " + file() + " " + file() + " secret -nln offered";
  ASSERT_EQ(std::system(write.c_str()), 0);
  // Both ways to the layer are refused, by its name alone and as a layer of that name with a
  // condition of the client. The error has to give the reason.
  for (const auto& sent : {test::valueOf(L"GPString", L"town"),
                           layer(CLSID_GPFeatureLayer, L"town", element(L"offered"), L"NUM < 2")}) {
    EXPECT_TRUE(FAILED(send(typeOf(L"GPFeatureLayer"), sent)));
    EXPECT_NE(pendingError().find("written anew since rows of it were selected"), std::string::npos);
  }
  utilities->RemoveLayer(L"town");
}

TEST_F(ClientInput, KeepsTheJoinsOfAnOfferedLayer) {
  const auto town = create<IFeatureLayer>(CLSID_FeatureLayer);
  const auto notes = createPoints(L"notes", kOffered), other = createPoints(L"other", kOffered);
  ComPtr<IRelationshipClass> related;
  // Neither table is the tool's own value, so the rows can come only through the layer that the
  // service holds.
  town->putref_FeatureClass(query<IFeatureClass>(other).get()), query<ILayer>(town)->put_Name(L"town");
  ASSERT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                ->OpenRelationshipClass(L"r", query<IObjectClass>(notes).get(), L"NUM",
                                        query<IObjectClass>(other).get(), L"NUM", L"", L"",
                                        qiroRelCardinalityOneToMany, related.out()));
  ASSERT_OK(query<IJoinHost>(town)->AddJoin(related.get(), qiroLeftOuterJoin));
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  utilities->AddLayer(query<ILayer>(town).get());
  std::string joined;
  Reader::look = [&](ILayer* layer) {
    ComPtr<ITable> shown;
    // The joined column is in the display table and not in the feature class. Only the first layer
    // that gives a table counts; later calls leave the text as it is.
    if (joined.empty() && query<IDisplayTable>(layer)->get_DisplayTable(shown.out()) == S_OK)
      joined = valuesOf(shown.get(), L"notes.NAME");
  };
  EXPECT_OK(send(typeOf(L"GPFeatureLayer"), test::valueOf(L"GPString", L"town")));
  EXPECT_EQ(joined, "p0 p1 p2");
  // The hook refers to a local variable, and TearDown does not reset this one.
  Reader::look = nullptr;
  utilities->RemoveLayer(L"town");
}

// "As that layer" is said by numbers: those of a layer, or of data in the client's folder.
TEST_F(ClientInput, TakesTheExtentsAndCellSizesOfWhatIsOffered) {
  const auto town = create<IFeatureLayer>(CLSID_FeatureLayer);
  const auto heights = create<IRasterLayer>(CLSID_RasterLayer);
  const std::wstring raster = sampleData("elevation.tif").wstring(),
                     own = folder.file(L"jobs/j1/scratch/own.tif");
  ComPtr<IFeatureClass> points;
  features->OpenFeatureClass(L"offered", points.out());
  town->putref_FeatureClass(points.get()), query<ILayer>(town)->put_Name(L"town");
  ASSERT_OK(heights->CreateFromFilePath(raster.c_str()));
  query<ILayer>(heights)->put_Name(L"heights");
  // The same raster once more, in the scratch folder of the job, where the client's own data lie.
  std::filesystem::copy_file(raster, own);
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  for (const auto& layer : {query<ILayer>(town), query<ILayer>(heights)}) utilities->AddLayer(layer.get());
  const auto sizeOf = [](IGPValue* value) {
    double cells = 0;
    BString text;
    query<IGPCellSize>(value)->get_CellSize(&cells, text.out());
    return cells;
  };
  // Read from the file directly, without the service, as the measure for what has to arrive.
  const double cells = sizeOf(test::valueOf(L"analysis_cell_size", raster.c_str()).get());
  double arrived = 0;
  EXPECT_OK(send(typeOf(L"GPExtent"), test::valueOf(L"GPString", L"town")));
  // Three points from (0,0) to (2,2): the layer's name has become four numbers before the tool
  // sees it.
  EXPECT_EQ(Reader::text, L"0 0 2 2");
  Reader::use = [&](IGPValue* value) { arrived = sizeOf(value); };
  for (const std::wstring& name : {std::wstring(L"heights"), own}) {
    // Set back each time, so that the size from the round before cannot pass for this one's.
    arrived = 0;
    EXPECT_OK(send(typeOf(L"analysis_cell_size"), test::valueOf(L"GPString", name.c_str())));
    EXPECT_EQ(arrived, cells) << narrow(name);
    EXPECT_EQ(Reader::text.Find(L'/'), -1) << "the tool gets a number";
  }
  // The original file has the same cells but lies outside the client's folder. That a layer of it
  // is offered does not permit its path.
  EXPECT_EQ(send(typeOf(L"analysis_cell_size"), test::valueOf(L"GPString", raster.c_str())), E_ACCESSDENIED);
  for (const wchar_t* const name : {L"town", L"heights"}) utilities->RemoveLayer(name);
}

// Where data may be named, nobody learns what lies there.
TEST_F(ClientInput, IsToldWhatTheServiceTakes) {
  // Malformed words are E_INVALIDARG and are quoted back with an example of what is taken. Words
  // that could name data are E_ACCESSDENIED: "secret" exists and "nothing" does not, yet both get
  // the same sentence.
  const struct {
    const wchar_t *type, *sent;
    HRESULT code;
    const char* words;
  } cases[] = {
      {L"GPLong", L"2,5", E_INVALIDARG, "It takes a whole number, like 12, and not '2,5'."},
      {L"GPDouble", L"viel", E_INVALIDARG, "It takes a number, like 12.5, and not 'viel'."},
      {L"GPDate", L"soon", E_INVALIDARG, "and not 'soon'."},
      {L"GPDate", L"2024", E_INVALIDARG, "and not '2024'."},
      {L"GPDate", L"202407", E_INVALIDARG, "and not '202407'."},
      {L"GPExtent", L"secret", E_ACCESSDENIED, "takes no data by the words 'secret'"},
      {L"GPCoordinateSystem", L"secret", E_ACCESSDENIED, "takes no data by the words 'secret'"},
      {L"analysis_cell_size", L"secret", E_ACCESSDENIED, "takes no data by the words 'secret'"},
      {L"GPFeatureLayer", L"nothing", E_ACCESSDENIED, "takes no data by the words 'nothing'"},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(send(typeOf(each.type), test::valueOf(L"GPString", each.sent)), each.code) << narrow(each.type);
    // Read at once, as it belongs to the send just before.
    const std::string told = pendingError();
    EXPECT_NE(told.find(each.words), std::string::npos) << told;
  }
}

TEST_F(ClientInput, NamesABandOfItsOwnRaster) {
  const std::wstring own = folder.file(L"jobs/j1/scratch/two.tif");
  // Writes the first band twice, so that the file has a second band to name.
  answerOf("gdal_translate -q -b 1 -b 1 '" + sampleData("elevation.tif").string() + "' '" + narrow(own) +
           "'");
  // The path goes on beyond the file, to a band inside it. It has to be recognized as lying in the
  // client's folder and to arrive unchanged.
  EXPECT_OK(send(typeOf(L"DERasterBand"), test::valueOf(L"GPString", (own + L"/Band_2").c_str())));
  EXPECT_EQ(Reader::text.str(), own + L"/Band_2");
}

// A tool of another request has left a layer of its rows.
TEST_F(ClientInput, NamesNoLayerThatAToolHasLeft) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<ILayer> left;
  ASSERT_OK(create<IGPUtilitiesMap>(CLSID_GPUtilities)
                ->MakeLayer(element(L"secret").get(), L"left", nullptr, left.out()));
  // Gives the layer the table's path as its words, so that it can be found by them as well as by
  // its name. Neither may open it for a client.
  query<ILayerWords>(left)->put_Words(path(L"secret").c_str());
  utilities->AddLayer(left.get());
  for (const std::wstring& name : {std::wstring(L"left"), path(L"secret")})
    EXPECT_EQ(send(typeOf(L"GPFeatureLayer"), test::valueOf(L"GPString", name.c_str())), E_ACCESSDENIED);
  utilities->RemoveLayer(L"left");
}

TEST_F(ClientInput, KeepsItsWordsAndNumbers) {
  const struct {
    const wchar_t *type, *sent, *arrives;
  } cases[] = {
      {L"GPString", L"a;b 100%", L"a;b 100%"},
      {L"GPString", L"%workspace%", L"%workspace%"},
      {L"GPVariant", L"a;b", L"a;b"},
      {L"GPDouble", L"2.5", L"2.5"},
      {L"GPExtent", L"0 0 1 1", L"0 0 1 1"},
      {L"analysis_cell_size", L"25", L"25"},
      {L"GPDate", L"1709294400000", L"2024-03-01 12:00:00"},  // as the rows of a service have it
  };
  for (const auto& each : cases) {
    EXPECT_OK(send(typeOf(each.type), test::valueOf(L"GPString", each.sent)));
    EXPECT_EQ(Reader::text, each.arrives) << narrow(each.type);
  }
}

}  // namespace
}  // namespace qiro
