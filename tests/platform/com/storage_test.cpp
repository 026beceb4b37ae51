/*
 * Writes streams into a storage file, opens the file again and checks what has reached the disk.
 * Changes stay with the storage object until Commit writes them, and Revert drops them. The
 * fixture gives each test a folder of its own and one path in it, which create and open share, so
 * open finds only what the same test has committed or written there.
 */
#include "platform/com/storage.h"

#include <gtest/gtest.h>

#include "platform/os/files.h"
#include "platform/text/objectstream.h"
#include "tests/support/environment.h"

namespace qiro {
namespace {

// Serves for the file and for its streams alike. STGM_CREATE lets a new one take the place of an
// old one; without it an existing name is refused.
constexpr DWORD kNew = STGM_CREATE | STGM_TRANSACTED | STGM_SHARE_EXCLUSIVE | STGM_READWRITE;

class StorageTest : public ::testing::Test {
 protected:
  ComPtr<IStorage> create() {
    ComPtr<IStorage> storage;
    EXPECT_EQ(StgCreateDocfile(path_.c_str(), kNew, 0, storage.out()), S_OK);
    return storage;
  }
  HRESULT open(ComPtr<IStorage>& storage, DWORD mode = STGM_READWRITE) {
    return StgOpenStorage(path_.c_str(), nullptr, mode, nullptr, 0, storage.out());
  }
  static void put(IStorage& storage, const wchar_t* name, const wchar_t* text) {
    ComPtr<IStream> stream;
    ASSERT_EQ(storage.CreateStream(name, kNew, 0, 0, stream.out()), S_OK);
    ASSERT_EQ(WriteString(stream.get(), text), S_OK);
  }
  // A missing stream gives a text of its own, so that it is not taken for an empty one.
  static std::wstring textIn(IStorage& storage, const wchar_t* name) {
    ComPtr<IStream> stream;
    String text;
    if (FAILED(storage.OpenStream(name, nullptr, STGM_READ, 0, stream.out()))) return L"(none)";
    EXPECT_EQ(ReadString(stream.get(), text), S_OK);
    return text.str();
  }

  test::TemporaryFolder folder_;
  std::wstring path_ = folder_.file(L"result.rlt");
};

TEST_F(StorageTest, KeepsOnlyWhatIsCommitted) {
  auto storage = create();
  put(*storage, L"Layers", L"roads \U0001F6E3");
  put(*storage, L"Empty", L"");
  EXPECT_FALSE(FileExists(path_));
  EXPECT_EQ(storage->Commit(STGC_DEFAULT), S_OK);
  put(*storage, L"Layers", L"rivers");
  put(*storage, L"More", L"more");
  // Goes back to the last commit: Layers holds the roads again and More is gone.
  EXPECT_EQ(storage->Revert(), S_OK);
  EXPECT_EQ(textIn(*storage, L"More"), L"(none)");
  // Written but not committed, so the second storage must not see it.
  put(*storage, L"More", L"more");

  ComPtr<IStorage> again;
  ASSERT_EQ(open(again), S_OK);
  EXPECT_EQ(textIn(*again, L"LAYERS"), L"roads \U0001F6E3");
  EXPECT_EQ(textIn(*again, L"More"), L"(none)");
  ComPtr<IStream> taken;
  EXPECT_EQ(again->CreateStream(L"layers", STGM_READWRITE, 0, 0, taken.out()), STG_E_FILEALREADYEXISTS);
  EXPECT_EQ(again->DestroyElement(L"Layers"), S_OK);
  EXPECT_EQ(again->Commit(STGC_DEFAULT), S_OK);
  ASSERT_EQ(open(again, STGM_READ), S_OK);
  EXPECT_EQ(textIn(*again, L"Layers"), L"(none)");
  EXPECT_EQ(textIn(*again, L"Empty"), L"");
  EXPECT_EQ(again->Commit(STGC_DEFAULT), STG_E_ACCESSDENIED);
}

TEST_F(StorageTest, RefusesDamagedAndForeignFiles) {
  auto storage = create();
  put(*storage, L"Layers", L"roads");
  put(*storage, L"Tables", L"cities");
  ASSERT_EQ(storage->Commit(STGC_DEFAULT), S_OK);
  std::string whole;
  ASSERT_TRUE(readFile(path_, whole));

  ComPtr<IStorage> opened;
  // Tries every shorter length. Below 8 bytes the file is not taken for a storage at all; from
  // there on it counts as a damaged one.
  for (std::size_t length = 0; length < whole.size(); ++length) {
    ASSERT_TRUE(writeFileWhole(path_, whole.substr(0, length)));
    ASSERT_EQ(open(opened), length < 8 ? STG_E_INVALIDHEADER : STG_E_DOCFILECORRUPT) << length;
  }
  ASSERT_TRUE(writeFileWhole(path_, whole + "x"));
  EXPECT_EQ(open(opened), STG_E_DOCFILECORRUPT);
  // The count of streams, the length of the first name and the size of the first stream.
  for (const std::size_t at : {12U, 16U, 32U}) {
    std::string hostile = whole;
    // The bytes are 0x7FFFFFFF with the lowest first, far more than the file holds, so each of
    // these figures has to be checked against the file before it is used.
    hostile.replace(at, 4, "\xFF\xFF\xFF\x7F");
    ASSERT_TRUE(writeFileWhole(path_, hostile));
    EXPECT_EQ(open(opened), STG_E_DOCFILECORRUPT) << at;
  }
  EXPECT_FALSE(opened);
}

TEST_F(StorageTest, SaysWhyItCannotBeOpened) {
  ComPtr<IStorage> storage;
  EXPECT_EQ(open(storage), STG_E_FILENOTFOUND);
  const std::wstring nowhere = folder_.file(L"none/result.rlt");
  EXPECT_EQ(StgCreateDocfile(nowhere.c_str(), kNew, 0, storage.out()), STG_E_PATHNOTFOUND);
  ASSERT_TRUE(writeFileWhole(path_, "notes"));
  EXPECT_EQ(StgCreateDocfile(path_.c_str(), STGM_READWRITE, 0, storage.out()), STG_E_FILEALREADYEXISTS);
}

}  // namespace
}  // namespace qiro
