/*
 * Runs both ends of the named pipe in one process: a thread accepts and answers while the test
 * body connects, writes and reads. Around that stand checks of what happens at the edges: no
 * server, a name already taken, a peer that has closed, and socket files left behind by servers
 * that are gone. The last two tests leave the server aside and hold ReadFile, WriteFile and
 * createFile to their results on a pipe without a reader and at the end of a file.
 */
#include "platform/os/pipe.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <string>
#include <thread>

#include "platform/os/descriptor.h"
#include "platform/os/files.h"
#include "tests/support/environment.h"

namespace qiro {
namespace {

std::string readAll(HANDLE handle, std::size_t bytes) {
  std::string text;
  char buffer[512];
  // A read may bring fewer bytes than asked for, so the loop goes on until the wanted number has
  // come or a read fails. The loop does not stop at a successful read of zero bytes.
  for (DWORD done = 0; text.size() < bytes && ReadFile(handle, buffer, sizeof buffer, &done);)
    text.append(buffer, done);
  return text;
}

TEST(Pipe, CarriesBytesBothWaysAndTellsWhenTheOtherSideIsGone) {
  const test::TemporaryFolder folder;
  const std::wstring name = folder.file(L"pipe");
  EXPECT_EQ(openPipe(name), INVALID_HANDLE_VALUE);
  const std::string large(300000, 'x');
  {
    PipeServer server(name);
    ASSERT_TRUE(server.isListening()) << toUtf8(errorText(lastError()));
    EXPECT_FALSE(PipeServer(name).isListening()) << "the name is taken";
    std::thread host([&] {
      const HANDLE script = server.accept();
      EXPECT_EQ(readAll(script, large.size()), large);
      EXPECT_TRUE(WriteFile(script, "yes", 3, nullptr));
      CloseHandle(script);
    });
    const HANDLE pipe = openPipe(name);
    ASSERT_NE(pipe, INVALID_HANDLE_VALUE);
    // WriteFile may take only part of the text, so each round goes on behind the bytes that were
    // taken. The host thread has to read meanwhile, as 300000 bytes need not fit into the system's
    // buffers.
    for (std::size_t at = 0; at < large.size();) {
      DWORD done = 0;
      ASSERT_TRUE(WriteFile(pipe, large.data() + at, static_cast<DWORD>(large.size() - at), &done));
      at += done;
    }
    EXPECT_TRUE(FlushFileBuffers(pipe));
    EXPECT_EQ(readAll(pipe, 3), "yes");
    host.join();
    char byte = 0;
    // Starts at 9 so that the zero below must come from ReadFile itself.
    DWORD done = 9;
    EXPECT_FALSE(ReadFile(pipe, &byte, 1, &done));
    EXPECT_EQ(done, 0U);
    EXPECT_FALSE(WriteFile(pipe, &byte, 1, &done));
    CloseHandle(pipe);
  }
  // The server's end has to take its name out of the folder, or this socket file would stay.
  EXPECT_FALSE(FileExists(name));
}

// Each host has a name of its own, and nobody else would ever take it away.
TEST(Pipe, WhatKilledHostsHaveLeftGoesWithTheNextOne) {
  const test::TemporaryFolder folder;
  const auto place = [&](const char* name) { return folder.path() / name; };
  const auto listen = [&](const char* name, bool isOld) {
    // The path is all zeros and at most its size less one is copied, so the terminator stays.
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    place(name).string().copy(address.sun_path, sizeof address.sun_path - 1);
    const int file = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    EXPECT_EQ(::bind(file, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    EXPECT_EQ(::listen(file, 8), 0);
    // A socket file an hour old can be told from one whose host has just bound it and may not
    // listen yet.
    if (isOld)
      last_write_time(place(name), std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
    return file;
  };
  // Closing a bound socket leaves its file in the folder, just as a killed host would.
  for (const char* const name : {"qiro-killed", "other"}) ::close(listen(name, true));
  ::close(listen("qiro-begins", false));
  const int living = listen("qiro-living", true);
  const PipeServer server(place("qiro-next").wstring());
  ASSERT_TRUE(server.isListening());
  EXPECT_FALSE(exists(place("qiro-killed")));
  for (const char* const name : {"other", "qiro-begins", "qiro-living"})
    EXPECT_TRUE(exists(place(name))) << name;
  // A connection waiting on the listening socket would make poll return 1, so finding out whether
  // this host lives must leave none in its queue.
  pollfd asked{living, POLLIN, 0};
  EXPECT_EQ(::poll(&asked, 1, 0), 0) << "it would serve whoever connects";
  ::close(living);
}

TEST(Pipe, ARedirectedOutputWithoutAReaderIsAFailureAndNoSignal) {
  int ends[2];
  ASSERT_EQ(::pipe(ends), 0);
  ::close(ends[0]);
  DWORD done = 0;
  // By default a write to a pipe without a reader raises SIGPIPE, which would end the whole test
  // program instead of returning.
  EXPECT_FALSE(WriteFile(handleOf(ends[1]), "x", 1, &done));
  CloseHandle(handleOf(ends[1]));
}

TEST(Handle, AScratchFileIsSeenByNobodyAndAPlainOneIsEmptiedAndStays) {
  const test::TemporaryFolder folder;
  const std::wstring path = folder.file(L"a.txt");
  ASSERT_TRUE(writeFileWhole(path, "old content"));
  // The plain file comes first: it replaces the 11 old bytes with 3 that stay after closing. The
  // scratch round then starts from that file and must leave none, for which fileSize gives -1.
  for (const bool scratch : {false, true}) {
    const HANDLE file = createFile(path, scratch);
    ASSERT_NE(file, INVALID_HANDLE_VALUE);
    EXPECT_TRUE(WriteFile(file, "new", 3, nullptr));
    char byte = 0;
    DWORD done = 9;
    // The position is behind the three bytes just written, so there is nothing left to read.
    EXPECT_TRUE(ReadFile(file, &byte, 1, &done)) << "the end of a file is no failure";
    EXPECT_EQ(done, 0U);
    EXPECT_TRUE(CloseHandle(file));
    EXPECT_EQ(fileSize(path), scratch ? -1 : 3);
  }
  EXPECT_EQ(createFile(folder.file(L"none/a.txt")), INVALID_HANDLE_VALUE);
}

}  // namespace
}  // namespace qiro
