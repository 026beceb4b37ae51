// Files between a service and its clients: addresses and paths, and what must not be reached by either.
#include "qiro/server/transport.h"

#include <set>
#include <thread>

#include "platform/os/files.h"
#include "qiro/server/filevalues.h"
#include "tests/support/geodatabase.h"

namespace qiro {
namespace {

using namespace test;

class Transport : public ::testing::Test {
 protected:
  Transport() {
    // "output2" begins with the letters of "output", so a check that compares bare text would take
    // it for the published folder.
    for (const wchar_t* const name :
         {L"jobs", L"jobs/j1", L"jobs/j1/scratch", L"output", L"output2", L"output/sub"})
      CreateDirectories(folder.file(name));
  }
  std::wstring write(const std::wstring& name, const std::string& bytes = "bytes") {
    EXPECT_TRUE(writeFileWhole(folder.file(name), bytes));
    return folder.file(name);
  }
  static ComPtr<IGDSData> byUrl(const std::wstring& url) {
    const auto data = create<IGDSData>(CLSID_GDSData);
    data->put_TransportType(qiroGDSTransportTypeUrl);
    data->put_URL(url.c_str());
    return data;
  }
  // The path goes in as the URL of a data object, and SetUrl rewrites that same object.
  std::wstring published(const std::wstring& path, const wchar_t* job = L"j1") {
    const auto data = byUrl(path);
    BString url;
    EXPECT_OK(GPServerUtil::SetUrl(job, data.get(), jobUrl, outputUrl, output, qiroExecutionJob));
    data->get_URL(url.out());
    return std::wstring(url.view());
  }
  // The way back: EmbedData fetches what an address stands for, SaveGDSData writes it to a file,
  // and the bytes of that file are returned. A refused address leaves no data and gives an empty
  // text.
  std::string embedded(const std::wstring& url, HRESULT expected = S_OK) {
    ComPtr<IGDSData> data;
    EXPECT_EQ(GPServerUtil::EmbedData(byUrl(url).get(), jobUrl, jobs, outputUrl, output, data.out()),
              expected);
    FileSystemPath target(folder.file(L"received"));
    std::string bytes;
    if (!data) return "";
    EXPECT_OK(GPServerUtil::SaveGDSData(data.get(), target));
    readFile(target.view(), bytes);
    return bytes;
  }

  // Must be declared before `jobs` and `output`, whose initialisers call it; members are made in
  // the order of declaration.
  TemporaryFolder folder;
  // One root ends in a slash and the other does not, so both spellings are covered.
  String jobUrl = L"https://host/jobs", outputUrl = L"https://host/output/";
  String jobs = folder.file(L"jobs"), output = folder.file(L"output");
};

TEST_F(Transport, FilesGetTheAddressUnderWhichTheyArePublished) {
  // A bare # would start the fragment of a URL, so it has to become %23.
  EXPECT_EQ(published(write(L"jobs/j1/scratch/plan b#1.pdf")),
            L"https://host/jobs/j1/scratch/plan%20b%231.pdf");
  // In UTF-8 ü is the two bytes C3 BC, escaped one by one. The % of the name itself becomes %25.
  EXPECT_EQ(published(write(L"output/sub/grün%.txt")), L"https://host/output/sub/gr%C3%BCn%25.txt");
  // A file outside both roots gets an address in the output folder. The second of the same name
  // gets a 1 before its extension.
  EXPECT_EQ(published(write(L"elsewhere.txt")), L"https://host/output/_vqc_elsewhere.txt");
  EXPECT_EQ(published(write(L"output2/elsewhere.txt")), L"https://host/output/_vqc_elsewhere1.txt")
      << "a neighbour";
  EXPECT_EQ(published(L"https://other/roads/0"), L"https://other/roads/0");
  const auto missing = byUrl(folder.file(L"missing"));
  EXPECT_TRUE(
      FAILED(GPServerUtil::SetUrl(L"j1", missing.get(), jobUrl, outputUrl, output, qiroExecutionJob)));
}

TEST_F(Transport, AddressesLeadBackToTheirFilesAndNowhereElse) {
  write(L"secret.txt", "secret"), write(L"output2/a.txt", "neighbour");
  for (const wchar_t* const name : {L"jobs/j1/scratch/plan b#1.pdf", L"output/sub/grün%.txt"})
    EXPECT_EQ(embedded(published(write(name, "right"))), "right");
  // The steps upward come plain, with escaped dots and with escaped slashes. A check made before
  // decoding would miss the escaped ones.
  for (const wchar_t* const url :
       {L"https://host/output/../secret.txt", L"https://host/output/%2e%2e/secret.txt",
        L"https://host/output/sub/..%2F..%2Fsecret.txt", L"https://host/jobs/../secret.txt"})
    EXPECT_EQ(embedded(url, E_INVALIDARG), "");
  // The file exists on disk, but its address lies under neither root.
  EXPECT_EQ(embedded(L"https://host/output2/a.txt", STG_E_FILENOTFOUND), "");
}

// The 24 files share one name and lie outside both roots, so the requests compete for the same
// name in the output folder.
TEST_F(Transport, RequestsAtTheSameTimeGetFilesOfTheirOwn) {
  // Has its full size before the threads start, so each writes an element of its own and nothing
  // is moved.
  std::vector<std::wstring> urls(24);
  std::vector<std::thread> threads;
  for (std::size_t i = 0; i < urls.size(); ++i) {
    CreateDirectories(folder.file(L"r" + std::to_wstring(i)));
    write(L"r" + std::to_wstring(i) + L"/result.txt", std::to_string(i));
    // `i` is copied, because the loop moves on while the thread runs.
    threads.emplace_back(
        [&, i] { urls[i] = published(folder.file(L"r" + std::to_wstring(i) + L"/result.txt")); });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(std::set<std::wstring>(urls.begin(), urls.end()).size(), urls.size());
  for (std::size_t i = 0; i < urls.size(); ++i) EXPECT_EQ(embedded(urls[i]), std::to_string(i));
}

TEST_F(Transport, AValueWithoutAFileLeavesTheOldOne) {
  FileSystemPath old(write(L"old.txt", "old"));
  std::string bytes;
  // A new data object has nothing to save. The failure has to come before the target is emptied,
  // or "old" would be lost.
  EXPECT_TRUE(FAILED(GPServerUtil::SaveGDSData(create<IGDSData>(CLSID_GDSData).get(), old)));
  readFile(old.view(), bytes);
  EXPECT_EQ(bytes, "old");
}

TEST(TransportTexts, AreThoseOfTheServices) {
  using namespace GPServerUtil;
  EXPECT_EQ(XmlStringToGDSTransportType(BString(L"qiroGDSTransportTypeEmbedded")),
            qiroGDSTransportTypeEmbedded);
  // Names are matched with their case, and what does not match falls back to the URL kind.
  for (const wchar_t* const other : {L"", L"QIROGDSTRANSPORTTYPEEMBEDDED", L"qiroGDSTransportTypeUrl"})
    EXPECT_EQ(XmlStringToGDSTransportType(BString(other)), qiroGDSTransportTypeUrl);
  EXPECT_EQ(GDSTransportTypeToXmlString(static_cast<qiroGDSTransportType>(7)),
            L"UNRECOGNIZED_TRANSPORT_TYPE");
  BString one, two;
  ASSERT_OK(GenerateJobID(one.out()));
  ASSERT_OK(GenerateJobID(two.out()));
  EXPECT_EQ(one.view().size(), 33U);
  // Starts at index 1: the first character is left open, the other 32 are lowercase hex digits.
  EXPECT_EQ(one.view().find_first_not_of(L"0123456789abcdef", 1), std::wstring_view::npos);
  EXPECT_NE(one, two);
}

}  // namespace
}  // namespace qiro
