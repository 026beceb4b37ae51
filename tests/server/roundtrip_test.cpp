// A tool as a service: a client's local values travel to the host, become the tool's inputs, and what the
// tool made comes back as local data.
#include <atomic>
#include <filesystem>
#include <set>
#include <thread>

#include "platform/carto/layer.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/recordset.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/utilities.h"
#include "platform/os/files.h"
#include "platform/raster/rasterdataset.h"
#include "platform/raster/rasterutil.h"
#include "qiro/server/clientvalues.h"
#include "qiro/server/toolvalues.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "tests/server/service.h"
#include "tests/support/loopbackserver.h"

namespace qiro {
namespace {

using namespace test;

// Sends values to a tool that hands them back, and checks what survives the way from client to
// host and home again. The table kTypes sets the order for everything: the tool Mirror has an
// input and an output for each entry, and the tests address values by their index in it. Some
// tests run the tool as a service does, while others call single conversions of GPServerUtil.
// Received files have to land in the scratch folder of the job, or in the client's own folder on
// the way back, and places outside are refused.
constexpr CLSID kToolbox = "{0D3E6E1B-58C7-4E0C-8A5B-53B6A0D7C955}"_guid;
constexpr auto kDerived = qiroGPParameterTypeDerived;
constexpr auto kOutput = qiroGPParameterDirectionOutput;

// Gives back what it gets: text, number, features, raster, file and a list of texts.
constexpr const wchar_t* kTypes[] = {L"GPString",      L"GPDouble", L"GPFeatureLayer",
                                     L"GPRasterLayer", L"DEFile",   L"GPMultiValue(GPString)"};
// Six types, so the inputs have the indices 0 to 5 and the outputs 6 to 11.
constexpr std::int32_t kCount = std::size(kTypes);

class Mirror final : public Object<GPFunctionBase> {
 public:
  Mirror() : Object(L"Mirror", kToolbox) {}
  // Inputs come first and outputs after them in the same order, which Execute relies on. Being
  // optional, the inputs may be left out, so a test can give a single one.
  HRESULT get_ParameterInfo(IArray** out) override {
    const auto all = create<IArray>(CLSID_Array);
    for (const wchar_t* const type : kTypes)
      all->Add(parameterOf((std::wstring(L"in_") + type).c_str(), type, nullptr, qiroGPParameterTypeOptional)
                   .get());
    for (const wchar_t* const type : kTypes)
      all->Add(parameterOf((std::wstring(L"out_") + type).c_str(), type, nullptr, kDerived, kOutput).get());
    return all.copyTo(out);
  }
  HRESULT Execute(IArray* values, ITrackCancel*, IGPEnvironmentManager*, IGPMessages*) override {
    for (std::int32_t i = 0; i < kCount; ++i) {
      // An input at index 2 is put at 2 + 6 = 8. One that was not given leaves its output as it
      // is.
      ComPtr<IGPValue> value;
      UnpackGPValue(values, i, value.out());
      if (value) PackGPValue(value.get(), values, i + kCount);
    }
    return S_OK;
  }
};

class MirrorToolbox final : public Object<IGPFunctionFactory> {
 public:
  HRESULT get_CLSID(CLSID* classId) override { return *classId = kToolbox, S_OK; }
  HRESULT get_Name(BSTR* name) override { return answerText(L"Mirrors", name); }
  HRESULT get_Alias(BSTR* alias) override { return answerText(L"mirrors", alias); }
  // The out pointer is cleared first, so an unknown name gives S_FALSE together with null.
  HRESULT GetFunction(const wchar_t* name, IGPFunction** function) override {
    *function = nullptr;
    return String(name).CompareNoCase(L"Mirror") == 0 ? ComPtr<IGPFunction>(make<Mirror>()).copyTo(function)
                                                      : S_FALSE;
  }
  HRESULT GetFunctionName(const wchar_t* name, IGPName** functionName) override {
    const auto made = create<IGPName>(CLSID_GPFunctionName);
    made->put_Name(name);
    // Ties the name to this factory, so that whoever holds the name can get the function from it.
    made->putref_Factory(this);
    return made.copyTo(functionName);
  }
  HRESULT GetFunctionNames(IArray** names) override {
    ComPtr<IGPName> name;
    GetFunctionName(L"Mirror", name.out());
    return arrayOf<IGPName>({name}).copyTo(names);
  }
};
// Runs as the program starts, so the toolbox can be found through its category before the first
// test.
const ClassRegistration registration =
    registerClass<MirrorToolbox>(kToolbox, L"test.Mirrors", {CATID_GPFunctionFactories});

class RoundTrip : public ServiceTest {
 protected:
  using ServiceTest::inputs;
  // Takes one text for each entry of kTypes, in that order. Declaring it here would hide the
  // base's overload, which the body needs, if the using line did not bring that back.
  ComPtr<IGPValues> inputs(const std::vector<std::wstring>& texts) {
    return inputs({std::begin(kTypes), std::end(kTypes)}, texts);
  }
  // The tool is called by its function name and the alias of its toolbox, joined by an underscore.
  HRESULT run(const ComPtr<IGPValues>& values, IGPResultOptions2* options, ComPtr<IGPValues>& results) {
    return ServiceTest::run(L"Mirror_mirrors", values, options, results);
  }
};

TEST_F(RoundTrip, WhatArrivesIsWhatTheToolGives) {
  createPoints(L"points", 5);
  ASSERT_TRUE(writeFileWhole(folder.file(L"plan b.txt"), "the plan"));
  ComPtr<IGPValues> results;
  // Some texts are chosen for what could go wrong: the file name has a space, and the list has two
  // items, of which the second needs quotes because of its space.
  const auto given = inputs({L"a text", L"2.5", path(L"points"), sampleData("elevation.tif").wstring(),
                             folder.file(L"plan b.txt"), L"x;'y z'"});
  ASSERT_OK(run(sent(given), make<Options>().get(), results));
  // The results pass through the same step as the inputs, so both directions are covered.
  results = sent(results);
  std::int32_t count = 0;
  results->get_Count(&count);
  ASSERT_EQ(count, kCount);
  // Plays the client's own folder, where files and rasters that come back are to be stored.
  BString scratch(folder.file(L"client").c_str());
  std::vector<ComPtr<IGPValue>> local(kCount);
  for (std::int32_t i = 0; i < kCount; ++i) {
    ComPtr<IGPValue> value;
    ComPtr<ILayerDrawingDescription> drawing;
    results->get_Element(i, value.out());
    ASSERT_OK(GPServerUtil::ConvertOutputValue(value.get(), scratch, local[static_cast<std::size_t>(i)].out(),
                                               drawing.out()));
    // Conversion leaves the output null for a value that is usable as it came, such as a text. The
    // value itself is taken then.
    if (!local[static_cast<std::size_t>(i)]) local[static_cast<std::size_t>(i)] = value;
  }
  EXPECT_EQ(test::textOf(local[0].get()), L"a text");
  EXPECT_EQ(test::textOf(local[1].get()), L"2.5");
  ComPtr<IRecordSet> records;
  ComPtr<ITable> rows;
  // The input was named as a feature layer by its path, but it comes back as a record set that
  // carries its rows.
  ASSERT_TRUE(query<IGPFeatureRecordSetLayer>(local[2]));
  query<IGPRecordSet>(local[2])->get_RecordSet(records.out());
  records->get_Table(rows.out());
  EXPECT_EQ(valuesOf(rows.get(), L"NUM"), "0 1 2 3 4");
  ComPtr<IRasterDataset> raster;
  // For the raster, and for the file below, the text of the local value is the path at which it
  // was stored.
  EXPECT_OK(RasterUtil::OpenRasterDataset(test::textOf(local[3].get()), raster.out()));
  std::string bytes;
  EXPECT_TRUE(readFile(test::textOf(local[4].get()).view(), bytes));
  EXPECT_EQ(bytes, "the plan");
  EXPECT_EQ(test::textOf(local[5].get()), L"x;'y z'");
}

TEST_F(RoundTrip, ClientsNameNoDataOfTheServer) {
  createPoints(L"secret", 3);
  ASSERT_TRUE(writeFileWhole(folder.file(L"secret.txt"), "secret"));
  ComPtr<IGPValues> results;
  // The clients here send bare text, whatever type the parameter has, as anyone could type a path.
  const auto text = [](const std::wstring& value) { return test::valueOf(L"GPString", value.c_str()); };
  // Gives a full list in which one position is filled and the others are null, so a refusal can
  // come from that value alone.
  const auto with = [&](std::int32_t index, const ComPtr<IGPValue>& value) {
    const auto values = create<IGPValues>(CLSID_GPValues);
    for (std::int32_t i = 0; i < kCount; ++i) values->Add(i == index ? value.get() : nullptr);
    return values;
  };
  // Names the same file in another way, as the address inside a file value and not as text.
  const auto byPath = create<IGPDataFile>(CLSID_GPDataFile);
  const auto data = create<IGDSData>(CLSID_GDSData);
  data->put_TransportType(qiroGDSTransportTypeUrl), data->put_URL(folder.file(L"secret.txt").c_str());
  byPath->putref_Data(data.get());
  EXPECT_EQ(run(with(2, text(path(L"secret"))), nullptr, results), E_ACCESSDENIED);
  EXPECT_EQ(run(with(4, text(folder.file(L"secret.txt"))), nullptr, results), E_ACCESSDENIED);
  // This path begins in the job's scratch folder, but three steps up from there lead through j1
  // and jobs back to the folder that holds secret.txt. Comparing the beginning of the text would
  // let it pass, so the resolved place has to count.
  EXPECT_EQ(run(with(4, text(folder.file(L"jobs/j1/scratch/../../../secret.txt"))), nullptr, results),
            E_ACCESSDENIED);
  EXPECT_EQ(run(with(4, query<IGPValue>(byPath)), nullptr, results), E_ACCESSDENIED);
  // Nor do they learn where it lies.
  ComPtr<IGPValue> extent;
  // A dataset could serve as an extent through its own bounds, and the answer would tell where its
  // data lies. Four plain numbers name no data and are taken.
  const auto area = parameterOf(L"area", L"GPExtent", nullptr);
  EXPECT_EQ(GPServerUtil::GetInputValue(text(path(L"secret")).get(), area.get(), nullptr, extent.out()),
            E_ACCESSDENIED);
  EXPECT_OK(GPServerUtil::GetInputValue(text(L"0 0 1 1").get(), area.get(), nullptr, extent.out()));
  // Nor does a file lead there that they have sent before.
  ComPtr<ILayer> layer;
  // The layer file itself lies in the scratch folder, where clients may name files, but the layer
  // in it refers to the features outside. The data behind the layer has to be checked as well.
  const std::wstring file = folder.file(L"jobs/j1/scratch/sent.lyr");
  const auto maps = create<IGPUtilitiesMap>(CLSID_GPUtilities);
  ASSERT_OK(maps->MakeLayer(test::valueOf(L"DEFeatureClass", path(L"secret").c_str()).get(), L"sent", nullptr,
                            layer.out()));
  ASSERT_OK(saveLayerFile(layer.get(), file.c_str()));
  EXPECT_EQ(run(with(2, text(file)), nullptr, results), E_ACCESSDENIED);
  EXPECT_EQ(run(with(2, text(folder.file(L"jobs/j1/scratch/sent.pld/secret"))), nullptr, results),
            E_ACCESSDENIED);
  // The job's own are theirs.
  const GPServerUtil::ClientFolders folders({folder.file(L"city.gdb")});
  EXPECT_OK(run(with(2, text(path(L"secret"))), nullptr, results));
}

TEST_F(RoundTrip, FilesOfOneNameStayApartAndNamesLeadNowhere) {
  const auto tool = [&] {
    ComPtr<IGPTool> found;
    geoprocessor->FindTool(L"Mirror_mirrors", found.out());
    return found;
  }();
  std::vector<std::wstring> paths;
  // The first two names are equal and the others would lead upwards if they were joined to the
  // folder as they are.
  for (const wchar_t* const name : {L"plan.txt", L"plan.txt", L"../../../plan.txt", L".."}) {
    // The content is the number of files made so far, 0 to 3, so each file can be told from the
    // others.
    ASSERT_TRUE(writeFileWhole(folder.file(L"source"), std::to_string(paths.size())));
    const auto file = create<IGPDataFile>(CLSID_GPDataFile);
    FileSystemPath source(folder.file(L"source"));
    ComPtr<IGDSData> data;
    ComPtr<IDataElement> element;
    BString path;
    ASSERT_OK(GPServerUtil::LoadGDSData(source, qiroGDSTransportTypeEmbedded, data.out()));
    file->putref_Data(data.get()), file->put_Name(name);
    ASSERT_OK(GPServerUtil::DataFileToDataElement(file.get(), nullptr, element.out()));
    element->get_CatalogPath(path.out());
    // The path is compared with the slash at its end, so neither the folder itself nor a neighbour
    // whose name begins alike would pass.
    EXPECT_TRUE(path.view().starts_with(folder.file(L"jobs/j1/scratch/"))) << narrow(path.view());
    paths.emplace_back(path.view());
  }
  // Read again after the last file was made: one that a later file had overwritten would now show
  // a higher number.
  for (std::size_t i = 0; i < paths.size(); ++i) {
    std::string bytes;
    readFile(paths[i], bytes);
    EXPECT_EQ(bytes, std::to_string(i));
  }
}

// Many clients may share one folder, and services call their rasters alike.
TEST_F(RoundTrip, ResultsOfManyClientsStayApart) {
  constexpr int kClients = 4, kResults = 8;
  // For instance "2/5" for the sixth result of the third client. No two results share a content,
  // so a mix-up cannot go unseen.
  const auto nameOf = [](int client, int i) { return std::to_string(client) + "/" + std::to_string(i); };
  // The threads count their successes here and the main thread checks the sum, so it has to be
  // atomic.
  std::atomic<int> own = 0;
  std::vector<std::thread> clients;
  // The client's number is captured by value, because the loop variable changes while the threads
  // run.
  for (int client = 0; client < kClients; ++client)
    clients.emplace_back([&, client] {
      for (int i = 0; i < kResults; ++i) {
        // A source file per client keeps the threads apart on the sending side. What they contend
        // for is the shared output folder and the one name plan.txt.
        const std::wstring source = folder.file(L"source" + std::to_wstring(client));
        const auto file = create<IGPDataFile>(CLSID_GPDataFile);
        FileSystemPath path(source);
        ComPtr<IGDSData> data;
        ComPtr<IGPValue> local;
        ComPtr<ILayerDrawingDescription> drawing;
        BString scratch(folder.file(L"client").c_str());
        std::string bytes;
        writeFileWhole(source, nameOf(client, i));
        GPServerUtil::LoadGDSData(path, qiroGDSTransportTypeEmbedded, data.out());
        file->putref_Data(data.get()), file->put_Name(L"plan.txt");
        GPServerUtil::ConvertOutputValue(query<IGPValue>(file).get(), scratch, local.out(), drawing.out());
        // Catches a file that is wrong as soon as it is written. One that is overwritten later
        // passes here and is found by the count of contents below.
        if (readFile(test::textOf(local.get()).view(), bytes) && bytes == nameOf(client, i)) ++own;
      }
    });
  for (std::thread& client : clients) client.join();
  EXPECT_EQ(own, kClients * kResults);
  std::set<std::string> contents;  // each still has its own at the end
  // Goes through the folder itself and not its subfolders, so the results have to lie directly in
  // it. What cannot be read as a file is passed over.
  for (const auto& entry : std::filesystem::directory_iterator(toSystemPath(folder.file(L"client")))) {
    std::string bytes;
    if (readFile(fromUtf8(entry.path().string()), bytes)) contents.insert(bytes);
  }
  // Four clients with eight results make 32 different contents. A lost or overwritten file would
  // make the set smaller.
  EXPECT_EQ(contents.size(), std::size_t{kClients * kResults});
}

// The other direction of the rule for servers: a result whose address is a path on the client's
// own disk must not be read there.
TEST_F(RoundTrip, ClientsTakeOnlyWhatTheServiceSent) {
  ASSERT_TRUE(writeFileWhole(folder.file(L"own.txt"), "the client's"));
  const auto file = create<IGPDataFile>(CLSID_GPDataFile);
  const auto data = create<IGDSData>(CLSID_GDSData);
  ComPtr<IGPValue> local;
  ComPtr<ILayerDrawingDescription> drawing;
  BString scratch(folder.file(L"client").c_str());
  // The file does exist and can be read, so the refusal is not for want of it.
  data->put_TransportType(qiroGDSTransportTypeUrl), data->put_URL(folder.file(L"own.txt").c_str());
  file->putref_Data(data.get());
  EXPECT_EQ(
      GPServerUtil::ConvertOutputValue(query<IGPValue>(file).get(), scratch, local.out(), drawing.out()),
      E_ACCESSDENIED);
}

TEST_F(RoundTrip, FilesByAddressKeepTheirNamesWithoutWhatIsSecret) {
  LoopbackServer server;
  server.answer("/plan%20b.txt", {.body = "content", .headers = {{"Content-Type", "text/plain"}}});
  const auto file = create<IGPDataFile>(CLSID_GPDataFile);
  const auto data = create<IGDSData>(CLSID_GDSData);
  ComPtr<IDataElement> element;
  BString path;
  data->put_TransportType(qiroGDSTransportTypeUrl);
  // The query ends in a slash and a word. A name taken after the last slash of the whole address
  // would be "secret"; the right one ends at the question mark and has %20 turned into a space.
  data->put_URL(server.url(L"/plan%20b.txt?token=a/secret").c_str());
  file->putref_Data(data.get());
  // Names the loopback server as an inner address, for as long as this object lives, so that the
  // host may fetch from it.
  const GPServerUtil::ClientFolders own({}, {.innerAddresses = {server.url(L"")}});
  ASSERT_OK(GPServerUtil::DataFileToDataElement(file.get(), nullptr, element.out()));
  element->get_CatalogPath(path.out());
  EXPECT_EQ(path.view(), folder.file(L"jobs/j1/scratch/plan b.txt"));
}

TEST_F(RoundTrip, ParametersAreDescribedAndMadeAgain) {
  ComPtr<IGPTool> tool;
  ComPtr<IArray> parameters;
  geoprocessor->FindTool(L"Mirror_mirrors", tool.out());
  tool->get_ParameterInfo(parameters.out());
  // What clients are told about each input. Null marks the types this test does not pin down. A
  // path to a file is described as a file that travels, and a list by the type of its items.
  const wchar_t* const described[] = {L"GPString", L"GPDouble",   nullptr,
                                      nullptr,     L"GPDataFile", L"GPMultiValue:GPString"};
  // Goes over the first six parameters, which are the inputs, and so the names are expected to
  // begin with "in_".
  for (std::int32_t i = 0; i < kCount; ++i) {
    const auto parameter = elementAt<IGPParameter>(parameters.get(), i);
    ComPtr<IGPParameterInfo> info;
    ComPtr<IGPDomain> domain;
    ComPtr<IGPParameter> again;
    BString type, name;
    ASSERT_OK(GPServerUtil::GetParameterInfo(tool.get(), parameters.get(), parameter.get(), 1000, nullptr,
                                             info.out(), domain.out(), false))
        << i;
    info->get_DataType(type.out());
    EXPECT_TRUE(!described[i] || type == described[i]) << i;
    // Made from the description alone, so the name can match only if the description carries it.
    ASSERT_OK(GPServerUtil::CreateParameter(info.get(), again.out()));
    again->get_Name(name.out());
    EXPECT_EQ(name, (std::wstring(L"in_") + kTypes[i]).c_str());
  }
}

// A default that is none of the choices would have to be taken away before the tool runs.
TEST_F(RoundTrip, ParametersBeginWithAValueThatTheyTake) {
  const auto choices = create<IStringArray>(CLSID_StrArray);
  for (const wchar_t* const choice : {L"small", L"large"}) choices->Add(choice);
  // The first text is one of the choices and is kept. The second is not, so the parameter has to
  // begin empty, and setting it must succeed all the same.
  for (const std::wstring given : {L"large", L"huge"}) {
    const auto parameter = create<IGPParameterEdit>(CLSID_GPParameter);
    const auto value = test::valueOf(L"GPString", given.c_str());
    ComPtr<IGPValue> held;
    // The domain is set before the value, and the choices go to both calls.
    ASSERT_OK(GPServerUtil::SetParameterDomain(parameter.get(), value.get(), choices.get()));
    ASSERT_OK(GPServerUtil::SetParameterValue(parameter.get(), qiroGPParameterDirectionInput, value.get(),
                                              choices.get()));
    query<IGPParameter>(parameter)->get_Value(held.out());
    EXPECT_EQ(test::textOf(held), given == L"large" ? L"large" : L"");
  }
  createPoints(L"wells", 3);
  const auto parameter = create<IGPParameterEdit>(CLSID_GPParameter);
  ComPtr<IGPValue> rows, held;
  ComPtr<IRecordSet> records;
  // A record set is no text that could be looked up among the choices. It must not be taken for a
  // wrong choice and dropped, so the parameter has to hold its records afterwards.
  ServiceTest::inputs({L"GPRecordSet"}, {path(L"wells")})->get_Element(0, rows.out());
  ASSERT_OK(GPServerUtil::SetParameterDomain(parameter.get(), rows.get(), choices.get()));
  ASSERT_OK(GPServerUtil::SetParameterValue(parameter.get(), qiroGPParameterDirectionInput, rows.get(),
                                            choices.get()));
  query<IGPParameter>(parameter)->get_Value(held.out());
  ASSERT_OK(query<IGPRecordSet>(held)->get_RecordSet(records.out()));
  EXPECT_TRUE(records);
}

TEST_F(RoundTrip, PutsRowsIntoTheScratchGeodatabaseWhateverTheWorkspaceIs) {
  createPoints(L"wells", 3);
  ComPtr<IGPValue> sent;
  ServiceTest::inputs({L"GPRecordSet"}, {path(L"wells")})->get_Element(0, sent.out());
  const auto records = query<IGPRecordSet>(sent);
  ASSERT_TRUE(records);
  // Makes scratch.gdb inside the scratch folder, as the path checked below shows.
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
                ->Create(folder.file(L"jobs/j1/scratch").c_str(), L"scratch", nullptr, 0, nullptr));
  // First the scratch workspace is the plain folder, then the geodatabase in it. Both times the
  // rows belong in the geodatabase.
  for (const wchar_t* const scratch : {L"jobs/j1/scratch", L"jobs/j1/scratch/scratch.gdb"}) {
    setScratch(folder.file(scratch));
    // The length of the path keeps the names apart, rows15 and rows27, so the second round cannot
    // find the table of the first.
    const std::wstring name = std::wstring(L"rows") + std::to_wstring(std::wstring_view(scratch).size());
    ComPtr<IDataElement> element;
    ASSERT_OK(GPServerUtil::RecordSetToDataElement(
        records.get(), parameterOf(name.c_str(), L"GPRecordSet", nullptr).get(), element.out()));
    EXPECT_EQ(Place::at(folder.file(L"jobs/j1/scratch/scratch.gdb/" + name), L"").kind(), DataKind::features);
  }
}

}  // namespace
}  // namespace qiro
