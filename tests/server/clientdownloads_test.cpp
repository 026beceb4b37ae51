// Clients of a service that send the address of a file instead of the file.
#include "platform/server/messageconnection.h"
#include "platform/server/noreply.h"
#include "tests/server/service.h"
#include "tests/support/loopbackserver.h"

namespace qiro::test {
namespace {

class ClientDownloads : public ServiceTest {
 protected:
  // Wraps an address as a client would send it: the data says that it travels by URL, and no
  // content comes with it.
  static ComPtr<IGPDataFile> fileAt(const std::wstring& url) {
    const auto file = create<IGPDataFile>(CLSID_GPDataFile);
    const auto data = create<IGDSData>(CLSID_GDSData);
    data->put_TransportType(qiroGDSTransportTypeUrl), data->put_URL(url.c_str());
    return file->putref_Data(data.get()), file;
  }
  static HRESULT fetched(const std::wstring& url) {
    ComPtr<IDataElement> file, raster;
    const auto cells = create<IGPRasterData>(CLSID_GPRasterData);
    ComPtr<IGDSData> data;
    fileAt(url)->get_Data(data.out());
    cells->putref_Data(data.get()), cells->put_Format(L"tif");
    const HRESULT found = GPServerUtil::DataFileToDataElement(fileAt(url).get(), nullptr, file.out());
    // A refused address has to be refused as a raster too, which takes another way in. This is
    // asked only after a refusal, because the other answers here are no rasters.
    if (found == E_ACCESSDENIED) {
      EXPECT_EQ(GPServerUtil::RasterDataToDataElement(cells.get(), nullptr, raster.out()), found)
          << narrow(url);
    }
    return found;
  }

  LoopbackServer server;
  const std::wstring port = server.url(L"").substr(server.url(L"").rfind(L':'));
};

TEST_F(ClientDownloads, SeeNothingOfTheMachineAndItsNetworks) {
  server.answer("/secret", {.body = "secret"});
  // Different spellings of this machine's address: 2130706433 is 127 times 2^24 plus 1, and
  // 0x7f000001 is the same number in hexadecimal. The last one is an IPv4 address written as IPv6.
  // A comparison of texts would miss most of them.
  for (const wchar_t* const host : {L"127.0.0.1", L"localhost", L"127.1", L"2130706433", L"0x7f000001",
                                    L"0.0.0.0", L"[::1]", L"[::ffff:127.0.0.1]"})
    EXPECT_EQ(fetched(L"http://" + std::wstring(host) + port + L"/secret"), E_ACCESSDENIED) << narrow(host);
  // A refusal alone is not enough: no request may have been sent at all.
  EXPECT_EQ(server.received(), "");
  // Nor behind a redirect of a host that they may name.
  LoopbackServer open("127.0.0.2");
  open.answer("/plan.txt", {.body = "plan"});
  open.answer("/away", {.status = 302, .headers = {{"Location", narrow(server.url(L"/secret"))}}});
  // Applies for as long as the object lives, and permits the second server alone. Its plan can
  // thus be fetched, while the redirect to the first server has to be checked again as a new
  // address.
  const GPServerUtil::ClientFolders folders({}, {.innerAddresses = {open.url(L"")}});
  EXPECT_OK(fetched(open.url(L"/plan.txt")));
  EXPECT_EQ(fetched(open.url(L"/away")), E_ACCESSDENIED);
  EXPECT_NE(pendingError().find("nothing is fetched from there"), std::string::npos);
  EXPECT_EQ(server.received(), "");
}

TEST_F(ClientDownloads, FetchWhatTheServiceHasPublished) {
  String jobUrl = server.url(L"/jobs"), outputUrl = server.url(L"/output"), output = folder.file(L"output");
  const auto data = create<IGDSData>(CLSID_GDSData);
  BString url;
  ASSERT_TRUE(writeFileWhole(folder.file(L"output/plan.txt"), "plan"));
  data->put_TransportType(qiroGDSTransportTypeUrl), data->put_URL(folder.file(L"output/plan.txt").c_str());
  // Turns the path of a file in the output folder into an address below outputUrl. That address is
  // then fetched without any exception for inner addresses.
  ASSERT_OK(GPServerUtil::SetUrl(L"j1", data.get(), jobUrl, outputUrl, output, qiroExecutionJob));
  ASSERT_OK(data->get_URL(url.out()));
  // The server answers for all three, so a refusal below cannot come from a page that is not
  // there.
  for (const char* const path : {"/output/plan.txt", "/output2/plan.txt", "/secret"}) server.answer(path, {});
  EXPECT_OK(fetched(std::wstring(url.view())));
  // "/output2" begins with the same letters as the output folder but lies beside it. The last two
  // climb out of it, once with plain dots and once with dots written as %2e and %2E.
  for (const wchar_t* const other :
       {L"/secret", L"/output2/plan.txt", L"/output/../secret", L"/output/%2e%2E/secret"})
    EXPECT_EQ(fetched(server.url(other)), E_ACCESSDENIED) << narrow(other);
}

TEST_F(ClientDownloads, HaveALimitOfSizeAndTime) {
  // Three million zeros pack into a few thousand bytes. The packed reply is far below the limit of
  // 2 << 20 = 2097152 bytes, so only counting what is unpacked can stop it.
  const std::string packed = folder.path().string() + "/packed";
  ASSERT_EQ(std::system(("head -c 3000000 /dev/zero | gzip > '" + packed + "'").c_str()), 0);
  server.answer("/zeros", {.headers = {{"Content-Encoding", "gzip"}}, .file = packed});
  // Stalls for 3 seconds, where the client is given 1.
  server.answer("/silent", {.body = "silent", .stall = 3});
  const GPServerUtil::ClientFolders folders(
      {}, {.innerAddresses = {server.url(L"")}, .mostBytes = 2 << 20, .mostSeconds = 1});
  EXPECT_EQ(fetched(server.url(L"/zeros")), E_REPLY_TOO_LONG);
  EXPECT_NE(pendingError().find("larger than 2 MB"), std::string::npos);
  EXPECT_EQ(fetched(server.url(L"/silent")), E_NO_REPLY_IN_TIME);
}

// Offices have their services in their own networks.
TEST_F(ClientDownloads, AreNotThoseOfWhoCallsAService) {
  server.answer("/plan.txt", {.body = "plan"});
  ComPtr<IGPValue> local;
  ComPtr<ILayerDrawingDescription> drawing;
  BString scratch(folder.file(L"client").c_str());
  // No exception for inner addresses is in force here, and still the loopback address is fetched:
  // it came from a service that was called and not from a client.
  EXPECT_OK(GPServerUtil::ConvertOutputValue(query<IGPValue>(fileAt(server.url(L"/plan.txt"))).get(), scratch,
                                             local.out(), drawing.out()));
}

}  // namespace
}  // namespace qiro::test
