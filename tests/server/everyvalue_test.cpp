// Every kind of value that a tool can have, alone and in a list, through a service and back.
#include <sys/wait.h>
#include <unistd.h>

#include <set>

#include "framework/datatypes/datatypes.h"
#include "platform/geodatabase/recordset.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/tables.h"
#include "tests/server/service.h"
#include "tests/support/rasters.h"

namespace qiro {
namespace {

using namespace test;

constexpr CLSID kToolbox = "{0D3E6E1B-58C7-4E0C-8A5B-53B6A0D7C956}"_guid;

// "Echo_GPLong" gives back the number that it gets.
class Echo final : public Object<GPFunctionBase> {
 public:
  // Cuts off the five letters of "Echo_", so "Echo_GPLong" works on "GPLong" and
  // "Echo_GPMultiValue(GPLong)" on lists of it. A name of fewer than five letters would make
  // substr throw; GetFunction checks the prefix first.
  explicit Echo(const wchar_t* name) : Object(name, kToolbox), type_(std::wstring_view(name).substr(5)) {}
  HRESULT get_ParameterInfo(IArray** out) override {
    // Input and output have the same type. The output is derived, so the client does not supply
    // it, and Execute fills it by index 1.
    return arrayOf<IGPParameter>({parameterOf(L"in_value", type_.c_str(), nullptr),
                                  parameterOf(L"out_value", type_.c_str(), nullptr,
                                              qiroGPParameterTypeDerived, qiroGPParameterDirectionOutput)})
        .copyTo(out);
  }
  HRESULT Execute(IArray* values, ITrackCancel*, IGPEnvironmentManager*, IGPMessages*) override {
    ComPtr<IGPValue> value;
    UnpackGPValue(values, 0, value.out());
    return value ? PackGPValue(value.get(), values, 1) : E_INVALIDARG;
  }

 private:
  const std::wstring type_;
};

class EchoToolbox final : public Object<IGPFunctionFactory> {
 public:
  HRESULT get_CLSID(CLSID* classId) override { return *classId = kToolbox, S_OK; }
  HRESULT get_Name(BSTR* name) override { return answerText(L"Echoes", name); }
  HRESULT get_Alias(BSTR* alias) override { return answerText(L"echoes", alias); }
  HRESULT GetFunction(const wchar_t* name, IGPFunction** function) override {
    *function = nullptr;
    // Tools are made when they are asked for by name, so a data type needs no entry anywhere to
    // get its tool. Other names give S_FALSE and a null pointer.
    return std::wstring_view(name).starts_with(L"Echo_")
               ? ComPtr<IGPFunction>(make<Echo>(name)).copyTo(function)
               : S_FALSE;
  }
  HRESULT GetFunctionName(const wchar_t* name, IGPName** functionName) override {
    const auto made = create<IGPName>(CLSID_GPFunctionName);
    made->put_Name(name);
    made->putref_Factory(this);
    return made.copyTo(functionName);
  }
  HRESULT GetFunctionNames(IArray** names) override { return create<IArray>(CLSID_Array).copyTo(names); }
};
// Runs before main, so the toolbox is known by its class id and category before a test looks for
// it.
const ClassRegistration registration =
    registerClass<EchoToolbox>(kToolbox, L"test.Echoes", {CATID_GPFunctionFactories});

struct Case {
  const wchar_t* type;
  std::wstring text;
  const wchar_t* arrives = nullptr;  // the type of the answer, if it is another
  const wchar_t* client = nullptr;   // the type that the client has for it, if it is another
};

// What clients get: text for text, and data with the same content.
class EveryValue : public ServiceTest {
 protected:
  void SetUp() override {
    ServiceTest::SetUp();
    createPoints(L"points", 5);
    // The blank in the file's name has to survive the way through a URL, where it becomes %20.
    ASSERT_TRUE(writeFileWhole(folder.file(L"plan b.txt"), "the plan"));
  }

  // The client's value, sent to the host, through the tool, and back.
  ComPtr<IGPValue> throughService(const std::wstring& type, IGPValue* local, qiroGDSTransportType transport,
                                  std::wstring client = L"") {
    BString scratch(folder.file(L"client").c_str());
    const auto values = create<IGPValues>(CLSID_GPValues);
    const auto options = make<Options>();
    ComPtr<IGPValue> sending, answer, arrived;
    ComPtr<IGPValues> results;
    ComPtr<ILayerDrawingDescription> drawing;
    // sending stays empty when the value can go as it is, hence the fallback to local in the lines
    // below. The client's type is used here where it differs from the tool's.
    EXPECT_OK(GPServerUtil::ConvertInputValue(dataTypeByName((client.empty() ? type : client).c_str()).get(),
                                              local, nullptr, scratch, sending.out()));
    values->Add(sending ? sending.get() : local);
    EXPECT_FALSE(namesOwnFolder(sending ? sending.get() : local)) << "the service learns where the data lies";
    options->transport = transport;
    EXPECT_OK(run((L"Echo_" + type + L"_echoes").c_str(), sent(values), options.get(), results));
    if (!results) return nullptr;
    sent(results)->get_Element(0, answer.out());
    // Embedded answers are turned into local data in the scratch folder. By URL the answer is
    // returned as it came, and contentOf finds the file behind it.
    if (transport == qiroGDSTransportTypeEmbedded) {
      EXPECT_OK(GPServerUtil::ConvertOutputValue(answer.get(), scratch, arrived.out(), drawing.out()));
    }
    return arrived ? arrived : answer;
  }

  // Whether the bytes that go over the network say where this test works. Texts there have two bytes a
  // letter.
  bool namesOwnFolder(IGPValue* value) const {
    std::string wide;
    // Follows each byte of the path with a zero byte, which is how plain ASCII letters look in
    // two-byte text with the low byte first: "/t" becomes the bytes 2F 00 74 00.
    for (const char letter : folder.path().string()) wide += {letter, '\0'};
    const auto bytes = storedForm(value);
    return std::string(bytes.begin(), bytes.end()).find(wide) != std::string::npos;
  }

  // What a value holds, whatever it is: its rows, its file, else its text.
  std::string contentOf(IGPValue* value) const {
    std::string bytes;
    if (const auto records = query<IGPRecordSet>(value)) {
      ComPtr<IRecordSet> set;
      ComPtr<ITable> rows;
      records->get_RecordSet(set.out());
      if (set) set->get_Table(rows.out());
      return rows ? valuesOf(rows.get(), L"NUM") : "no rows";
    }
    std::wstring text = test::textOf(value).str();
    // An address of the service is traced back to the file on disk: what follows the host is taken
    // as a path below the test's folder, so "output/plan%20b.txt" is read there as "output/plan
    // b.txt".
    if (text.starts_with(L"https://host/"))
      text = folder.file(std::filesystem::path(unescaped(text)).lexically_relative("https://host").wstring());
    if (!text.starts_with(L"/")) return toUtf8(text);
    // A path to the points table stands for its five rows, so the client's path and the record set
    // that comes back give equal text.
    if (text == path(L"points")) return "0 1 2 3 4";
    // Rasters are compared by a checksum of their cells, because the file around the cells can be
    // written differently.
    if (text.ends_with(L".tif")) return checksum(text);
    EXPECT_TRUE(readFile(text, bytes)) << toUtf8(text);
    return bytes;
  }

 private:
  static std::wstring unescaped(std::wstring text) {
    for (std::size_t at; (at = text.find(L"%20")) != std::wstring::npos;) text.replace(at, 3, L" ");
    return text;
  }
  static std::string checksum(const std::wstring& raster) {
    const std::string said = test::run("gdalinfo -checksum '" + toUtf8(raster) + "'");
    // Takes the first checksum that is printed, up to the end of its line; checksums of further
    // bands are not compared.
    const std::size_t at = said.find("Checksum=");
    return at == std::string::npos ? "no raster" : said.substr(at, said.find('\n', at) - at);
  }
};

TEST_F(EveryValue, ArrivesAsItWasSent) {
  const std::wstring points = path(L"points"), raster = sampleData("elevation.tif").wstring(),
                     file = folder.file(L"plan b.txt");
  // Makes sure that the check finds the folder's name where it is present, or the same check in
  // throughService would pass without meaning anything.
  ASSERT_TRUE(namesOwnFolder(localValue(file, dataTypeByName(L"DEFile").get()).get()));
  // The third column is the type in which an embedded answer arrives when it is not the tool's
  // own: expressions, fields and areal units come back as GPString, tables and feature layers as
  // GPFeatureRecordSetLayer. For GPRasterData and GPDataFile the client also has another type,
  // DERasterDataset and DEFile, and sends its value as that.
  const Case cases[] = {
      {L"GPString", L"a 'b'; \u4e2d"},
      {L"GPLong", L"-2147483648"},
      {L"GPDouble", L"0.1"},
      {L"GPBoolean", L"true"},
      {L"GPVariant", L"text"},
      {L"GPLinearUnit", L"2.5 Kilometers"},
      {L"GPDate", L"2013-03-04 10:11:12", L"GPString"},
      {L"GPSQLExpression", L"\"LANES\" > 2 AND NAME = 'x;y'", L"GPString"},
      {L"GPArealUnit", L"3 SquareMeters", L"GPString"},
      {L"GPExtent", L"1 2 3.5 4", L"GPString"},
      {L"GPPoint", L"1.5 -2", L"GPString"},
      {L"analysis_cell_size", L"30", L"GPString"},
      {L"Field", L"LANES", L"GPString"},
      {L"GPFieldInfo", L"A A VISIBLE NONE;B 'C d' HIDDEN RATIO", L"GPString"},
      {L"GPDataTable", L"a b;c d", L"GPString"},
      {L"DETable", points, L"GPFeatureRecordSetLayer"},
      {L"GPTableView", points, L"GPFeatureRecordSetLayer"},
      {L"GPFeatureLayer", points, L"GPFeatureRecordSetLayer"},
      {L"GPGSXGeoData", points, L"GPFeatureRecordSetLayer"},
      {L"GPRecordSet", points},
      {L"GPFeatureRecordSetLayer", points},
      {L"GPRasterLayer", raster, L"DERasterDataset"},
      {L"DERasterDataset", raster},
      {L"DEFile", file},
      {L"GPRasterData", raster, L"DERasterDataset", L"DERasterDataset"},
      {L"GPDataFile", file, L"DEFile", L"DEFile"},
  };
  for (const Case& given : cases) {
    const std::wstring client = given.client ? given.client : given.type;
    const auto local = localValue(given.text, dataTypeByName(client.c_str()).get());
    const std::wstring listType = L"GPMultiValue(" + std::wstring(given.type) + L")";
    const std::wstring clientList = L"GPMultiValue(" + client + L")";
    ComPtr<IGPValue> list;
    dataTypeByName(clientList.c_str())->CreateValue(L"", list.out());
    // The list holds the same value twice, and both must come back: duplicates are not merged.
    for (int i = 0; i < 2; ++i) query<IGPMultiValue>(list)->AddValue(local.get());
    for (const auto transport : {qiroGDSTransportTypeEmbedded, qiroGDSTransportTypeUrl}) {
      SCOPED_TRACE(toUtf8(given.type) + (transport == qiroGDSTransportTypeUrl ? " by URL" : " embedded"));
      const auto one = throughService(given.type, local.get(), transport, client);
      ASSERT_TRUE(one);
      EXPECT_EQ(contentOf(one.get()), contentOf(local.get()));
      // By URL the answer has not been converted for the client, so the type is compared for the
      // embedded one alone.
      if (transport == qiroGDSTransportTypeEmbedded) {
        ComPtr<IGPDataType> arrived;
        one->get_DataType(arrived.out());
        EXPECT_EQ(dataTypeName(arrived.get()), String(given.arrives ? given.arrives : given.type));
      }
      const auto many = query<IGPMultiValue>(throughService(listType, list.get(), transport, clientList));
      std::int32_t count = 0;
      ASSERT_TRUE(many);
      many->get_Count(&count);
      EXPECT_EQ(count, 2);
      for (std::int32_t i = 0; i < count; ++i) {
        ComPtr<IGPValue> member;
        many->get_Value(i, member.out());
        EXPECT_EQ(contentOf(member.get()), contentOf(local.get()));
      }
    }
  }
}

// What a tool leaves empty, and what a client does not send: all types, alone and in a list. A failure has words.
TEST_F(EveryValue, MayBeEmpty) {
  // Types in this set are refused in both directions; those in the next one are refused as input
  // only.
  const std::set<std::wstring> ofNoService = {L"GPValueTable", L"DEWorkspace",   L"DEFolder",
                                              L"DELayer",      L"DEMapDocument", L"GPNetCDFWorkspace"};
  const std::set<std::wstring> neverSent = {L"DECoverage", L"DEFeatureDataset"};
  BString scratch(folder.file(L"client").c_str());
  String jobUrl, jobs, outputUrl, output;
  for (const std::wstring name : dataTypeNames()) {
    for (const bool isList : {false, true}) {
      const std::wstring typeName = isList ? L"GPMultiValue(" + name + L")" : name;
      const auto type = dataTypeByName(typeName.c_str());
      ComPtr<IGPValue> empty, member, sending, taken;
      ASSERT_OK(type->CreateValue(L"", empty.out()));
      ASSERT_OK(dataTypeByName(name.c_str())->CreateValue(L"", member.out()));
      // A list gets one empty member, so what is tried is a list of nothing useful and not a list
      // without members.
      if (isList) query<IGPMultiValue>(empty)->AddValue(member.get());
      for (const auto direction : {qiroGPParameterDirectionInput, qiroGPParameterDirectionOutput}) {
        const auto parameter =
            parameterOf(L"value", typeName.c_str(), empty, qiroGPParameterTypeOptional, direction);
        const bool isRefused = ofNoService.contains(name) ||
                               (direction == qiroGPParameterDirectionInput && neverSent.contains(name));
        for (const bool loadData : {false, true}) {
          for (const wchar_t* const format : {L"", L"KML"}) {
            SCOPED_TRACE(toUtf8(typeName + L" " + format) + (direction ? " out" : " in") +
                         (loadData ? " loaded" : ""));
            const auto options = make<Options>();
            ComPtr<IGPValue> given, arrived;
            ComPtr<IGPParameterInfo> info;
            ComPtr<IGPDomain> domain;
            ComPtr<ILayerDrawingDescription> drawing;
            options->format = format;
            const HRESULT hr =
                GPServerUtil::GetReturnValue(nullptr, parameter.get(), empty.get(), direction, loadData,
                                             options.get(), 100, nullptr, given.out());
            // A refusal shows in three ways at once: a failure code, words in the pending error
            // and no value. A type that is not refused must give a value even though that value is
            // empty.
            EXPECT_EQ(FAILED(hr), isRefused);
            EXPECT_FALSE(pendingError().empty() && isRefused);
            EXPECT_EQ(static_cast<bool>(given), !isRefused);
            EXPECT_EQ(FAILED(GPServerUtil::GetParameterInfo(nullptr, nullptr, parameter.get(), 100, nullptr,
                                                            info.out(), domain.out(), loadData)),
                      isRefused);
            // given is null for a refused type, and both of these calls have to take that null
            // without failing.
            EXPECT_OK(GPServerUtil::SetTransportType(L"j1", given.get(), qiroGDSTransportTypeEmbedded, jobUrl,
                                                     jobs, outputUrl, output, execution));
            EXPECT_OK(GPServerUtil::ConvertOutputValue(given.get(), scratch, arrived.out(), drawing.out()));
          }
        }
      }
      const auto parameter = parameterOf(L"value", typeName.c_str(), nullptr);
      EXPECT_OK(GPServerUtil::ConvertInputValue(type.get(), empty.get(), nullptr, scratch, sending.out()));
      // The parameter has no value of its own here, and the empty value that the client sent must
      // still give one for the tool.
      EXPECT_OK(GPServerUtil::GetInputValue(sending ? sending.get() : empty.get(), parameter.get(), nullptr,
                                            taken.out()));
      EXPECT_TRUE(taken);
    }
  }
}

// Who hands out rows by naming their place tells nobody where that is.
TEST_F(EveryValue, RowsTravelWithoutTheirPath) {
  // The scratch workspace is the test's own geodatabase, so "%scratchWorkspace%/points" names the
  // same table as the plain path does.
  setScratch(path());
  for (const wchar_t* const name : {L"GPRecordSet", L"GPFeatureRecordSetLayer"}) {
    const auto parameter =
        parameterOf(L"rows", name, nullptr, qiroGPParameterTypeDerived, qiroGPParameterDirectionOutput);
    for (const std::wstring& place :
         {path(L"points"), std::wstring(L"%scratchWorkspace%/points"), path(L"gone")}) {
      ComPtr<IGPValue> value, given;
      ComPtr<IGPMessage> message;
      ASSERT_OK(dataTypeByName(name)->CreateValue(L"", value.out()));
      value->SetAsText(place.c_str(), message.out());
      const HRESULT hr =
          GPServerUtil::GetReturnValue(nullptr, parameter.get(), value.get(), qiroGPParameterDirectionOutput,
                                       true, nullptr, 100, nullptr, given.out());
      const bool isThere = place.ends_with(L"points");
      EXPECT_EQ(SUCCEEDED(hr), isThere);
      // The words name the parameter, and they are required for the missing table and for neither
      // of the other places.
      EXPECT_EQ(pendingError().find("'rows' names no rows") != std::string::npos, !isThere);
      if (!isThere) continue;
      EXPECT_EQ(contentOf(given.get()), "0 1 2 3 4");
      EXPECT_FALSE(namesOwnFolder(given.get()));
    }
  }
}

// Eight hosts of one service put files of one name into one folder of outputs.
TEST_F(EveryValue, EachClientGetsItsOwnResult) {
  constexpr int kClients = 8, kRequests = 100;
  execution = {};
  std::vector<pid_t> clients;
  for (int client = 0; client < kClients; ++client) {
    clients.push_back(fork());
    // The parent goes on to the next fork; what follows in the loop's body is run by the child
    // alone.
    if (clients.back() != 0) continue;
    const std::wstring own = folder.file(L"client" + std::to_wstring(client)), file = own + L"/answer.txt",
                       job = folder.file(L"jobs/j" + std::to_wstring(client));
    CreateDirectories(own), CreateDirectories(job);
    setScratch(job);
    int wrong = 0;
    for (int request = 0; request < kRequests; ++request) {
      // The words hold the client and the request, so an answer meant for another client or an
      // earlier request is noticed although the file's name is the same in each.
      const std::string words = std::to_string(client) + " asks " + std::to_string(request);
      writeFileWhole(file, words);
      const auto answer = throughService(L"DEFile", localValue(file, dataTypeByName(L"DEFile").get()).get(),
                                         qiroGDSTransportTypeUrl);
      wrong += !answer || contentOf(answer.get()) != words;
    }
    // _exit ends the child without running destructors or the remaining tests, so the folder that
    // the others still use stays. Expectations that fail in a child do not reach the parent; this
    // number does. It is at most 100 and so fits into an exit status.
    _exit(wrong);
  }
  for (const pid_t client : clients) {
    // The -1 stays if waitpid fails, so a lost child is not taken for a success.
    int status = -1;
    waitpid(client, &status, 0);
    EXPECT_EQ(status, 0);
  }
  // 8 clients with 100 requests leave 800 entries. Fewer would mean that one answer took the place
  // of another of the same name.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path() / "output"), {}),
            kClients * kRequests);
}

}  // namespace
}  // namespace qiro
