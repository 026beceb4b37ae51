/*
 * Checks the memory stream: its position, its growth, the limits it keeps and its way to a file
 * and back. Each test gets a new empty stream and compares the whole content at the end, whatever
 * the position is then.
 */
#include <gtest/gtest.h>

#include <limits>
#include <string>

#include "platform/com/stream.h"
#include "tests/support/environment.h"

namespace qiro {
namespace {

class MemoryStreamTest : public ::testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(CreateMemoryStream(stream_.out()), S_OK); }
  void write(const std::string& text) {
    ASSERT_EQ(stream_->Write(text.data(), static_cast<ULONG>(text.size()), nullptr), S_OK);
  }
  std::string bytes() {
    void* data = nullptr;
    ULONG size = 0;
    EXPECT_EQ(query<IMemoryBlob>(stream_)->ExportToMemory(&data, &size), S_OK);
    return {static_cast<const char*>(data), size};
  }
  ComPtr<IStream> stream_;
};

TEST_F(MemoryStreamTest, ReadsAndWritesAtItsPosition) {
  write("abcdef");
  // Two before the end of six bytes is position 4, so "XYZ" overwrites "ef" and makes the stream
  // seven bytes long.
  EXPECT_EQ(stream_->Seek(-2, STREAM_SEEK_END, nullptr), S_OK);
  write("XYZ");
  char buffer[8] = {};
  ULONG done = 0;
  EXPECT_EQ(stream_->Seek(3, STREAM_SEEK_SET, nullptr), S_OK);
  // Four bytes are left from position 3, so asking for eight gives those four and S_FALSE.
  EXPECT_EQ(stream_->Read(buffer, 8, &done), S_FALSE);
  EXPECT_EQ(std::string(buffer, done), "dXYZ");
  // Position 9 lies beyond the seven bytes. The write fills 7 and 8 with zeros, and the expected
  // text needs its length of 10 because it contains them.
  EXPECT_EQ(stream_->Seek(9, STREAM_SEEK_SET, nullptr), S_OK);
  write("!");
  EXPECT_EQ(bytes(), std::string("abcdXYZ\0\0!", 10));
}

TEST_F(MemoryStreamTest, RefusesPlacesOutsideOfAllStreams) {
  write("abc");
  constexpr auto kFar = std::numeric_limits<std::int64_t>::max();
  EXPECT_EQ(stream_->Seek(-4, STREAM_SEEK_CUR, nullptr), E_INVALIDARG);
  // From position 3 this sum would overflow; the line before would lead to -1.
  EXPECT_EQ(stream_->Seek(kFar, STREAM_SEEK_CUR, nullptr), E_INVALIDARG);
  EXPECT_EQ(stream_->Seek(-kFar - 1, STREAM_SEEK_END, nullptr), E_INVALIDARG);
  EXPECT_EQ(stream_->SetSize(std::uint64_t{1} << 40), STG_E_MEDIUMFULL);
  // The refused calls left position and size alone, so "d" lands right behind "abc".
  write("d");
  EXPECT_EQ(bytes(), "abcd");
}

TEST_F(MemoryStreamTest, GoesToFilesAndBack) {
  const test::TemporaryFolder folder;
  const std::wstring path = folder.file(L"job.bin");
  write("abc");
  EXPECT_EQ(query<IMemoryBlobFile>(stream_)->SaveToFile(path.c_str()), S_OK);
  // A new stream makes sure that "abc" comes from the file.
  ASSERT_EQ(CreateMemoryStream(stream_.out()), S_OK);
  EXPECT_EQ(query<IMemoryBlobFile>(stream_)->LoadFromFile(folder.file(L"none").c_str()), STG_E_FILENOTFOUND);
  EXPECT_EQ(query<IMemoryBlobFile>(stream_)->LoadFromFile(path.c_str()), S_OK);
  EXPECT_EQ(bytes(), "abc");
}

}  // namespace
}  // namespace qiro
