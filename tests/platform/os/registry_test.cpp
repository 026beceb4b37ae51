/*
 * Checks the registry functions against settings files in a temporary folder, to which
 * QIRO_CONFIG_HOME points during each test. Values are written through one key and read back
 * through another, so what is compared has been through the store. One test starts from a file
 * written by hand and compares its bytes after a change. The last one builds on the registry to
 * find the installation that the running library belongs to.
 */
#include "platform/os/registry.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <thread>

#include "platform/os/files.h"
#include "platform/os/installation.h"
#include "platform/os/module.h"
#include "tests/support/environment.h"

namespace qiro {
namespace {

constexpr const wchar_t* kSettings = L"Software\\QIRO\\Vorlex\\Settings";

// Each test has trees of its own.
class Registry : public ::testing::Test {
 protected:
  void SetUp() override {
    // The variable has to be set beforehand, as its pointer goes straight into a string. The text
    // is copied because setenv may give up the old storage.
    old_ = ::getenv("QIRO_CONFIG_HOME");
    ::setenv("QIRO_CONFIG_HOME", folder_.path().c_str(), 1);
  }
  void TearDown() override { ::setenv("QIRO_CONFIG_HOME", old_.c_str(), 1); }

  static std::int32_t setText(HKEY key, const wchar_t* name, const std::wstring& text) {
    // The size is in bytes and includes the terminator: with a wchar_t of 4 bytes, the text "1"
    // takes (1 + 1) * 4 = 8.
    return RegSetValueExW(key, name, 0, REG_SZ, text.c_str(),
                          static_cast<DWORD>((text.size() + 1) * sizeof(wchar_t)));
  }

  test::TemporaryFolder folder_;
  std::string old_;
};

TEST_F(Registry, ValuesOfBothTypesComeBackByNameWithoutCase) {
  HKEY key = nullptr;
  // Opening makes no key, so this fails until RegCreateKeyW has run.
  EXPECT_EQ(RegOpenKeyExW(HKEY_CURRENT_USER, kSettings, 0, KEY_READ, &key), ERROR_FILE_NOT_FOUND);
  ASSERT_EQ(RegCreateKeyW(HKEY_CURRENT_USER, kSettings, &key), ERROR_SUCCESS);
  // Holds backslashes, quotes, a line break, brackets and an equals sign, which all have a meaning
  // in the settings file, and characters beyond ASCII.
  const std::wstring odd = L"C:\\a \"b\"\n[c] = Größe \U0001F30D";
  const DWORD one = 1;
  EXPECT_EQ(setText(key, L"My = \"Folder\"", odd), ERROR_SUCCESS);
  // No name stands for the key's unnamed value. Read below as L"", it must give the stored empty
  // text and not the default "missing".
  EXPECT_EQ(setText(key, nullptr, L""), ERROR_SUCCESS);
  EXPECT_EQ(RegSetValueExW(key, L"Flag", 0, REG_DWORD, &one, sizeof one), ERROR_SUCCESS);
  RegCloseKey(key);

  HKEY parent = nullptr, again = nullptr;
  // Separators at either end and the case of the letters make no difference.
  ASSERT_EQ(RegOpenKeyExW(HKEY_CURRENT_USER, L"\\software\\qiro\\", 0, KEY_READ, &parent), ERROR_SUCCESS);
  ASSERT_EQ(RegOpenKeyExW(parent, L"vorlex\\settings", 0, KEY_READ, &again), ERROR_SUCCESS);
  EXPECT_EQ(readRegText(again, L"MY = \"folder\""), odd);
  EXPECT_EQ(readRegText(again, L"", L"missing"), L"");
  // A number that is asked for as text counts as absent, so the default comes back.
  EXPECT_EQ(readRegText(again, L"flag", L"not a text"), L"not a text");
  EXPECT_EQ(setText(again, L"x", L"y"), ERROR_ACCESS_DENIED) << "opened for reading";
  EXPECT_EQ(subkeysOf(parent), std::vector<std::wstring>{L"Vorlex"});
  // The two roots are separate: what was written for the user does not appear for the machine.
  EXPECT_EQ(RegOpenKeyExW(HKEY_LOCAL_MACHINE, kSettings, 0, KEY_READ, &key), ERROR_FILE_NOT_FOUND);

  wchar_t small[2];
  DWORD type = 0, size = sizeof small;
  // Two characters are too few, so the call fails and puts the needed size in bytes, terminator
  // included, into size.
  EXPECT_EQ(RegQueryValueExW(again, L"My = \"Folder\"", nullptr, &type, small, &size), ERROR_MORE_DATA);
  EXPECT_EQ(size, (odd.size() + 1) * sizeof(wchar_t));
  RegCloseKey(parent);
  RegCloseKey(again);
}

TEST_F(Registry, AFileWrittenByHandIsReadAndItsOtherLinesStay) {
  const std::wstring path = folder_.file(L"machine.settings");
  ASSERT_TRUE(writeFileWhole(path,
                             "# Partitions\r\n[Software\\QIRO\\ZRM] \r\n# how many = 9\r\n JobCount=8 \r\n"
                             "\"JobDir\" = \"/jobs/\"\r\nnonsense\r\n\"Huge\" = 99999999999\r\n"));
  // Found although the line has blanks around it, no quotes and other capitals. The commented line
  // with 9 does not count.
  EXPECT_EQ(GetRegInt(L"Software\\QIRO\\ZRM", L"jobcount", 1), 8);
  EXPECT_EQ(GetRegInt(L"Software\\QIRO\\ZRM", L"JobDir", -1), -1);
  // 99999999999 does not fit into 32 bits, so the default is returned and not a cut number.
  EXPECT_EQ(GetRegInt(L"Software\\QIRO\\ZRM", L"Huge", -1), -1);
  EXPECT_EQ(GetRegString(L"Software\\QIRO\\ZRM", L"JobDir", L""), L"/jobs/");
  HKEY key = nullptr;
  ASSERT_EQ(RegOpenKeyExW(HKEY_LOCAL_MACHINE, L"Software\\QIRO\\ZRM", 0, KEY_READ | KEY_WRITE, &key),
            ERROR_SUCCESS);
  EXPECT_EQ(RegDeleteValueW(key, L"JobDir"), ERROR_SUCCESS);
  EXPECT_EQ(RegDeleteValueW(key, L"JobDir"), ERROR_FILE_NOT_FOUND);
  RegCloseKey(key);
  std::string bytes;
  readFile(path, bytes);
  // The change writes the whole file anew: line ends become plain, the section gets an empty line
  // before it and JobCount its quotes. The comments, the nonsense and the number that is too large
  // stay.
  EXPECT_EQ(bytes,
            "# Partitions\n\n[Software\\QIRO\\ZRM]\n# how many = 9\n\"JobCount\" = 8\nnonsense\n"
            "\"Huge\" = 99999999999\n");
}

TEST_F(Registry, ChangesFromManyThreadsAreAllKept) {
  std::vector<std::thread> threads;
  for (DWORD i = 0; i < 8; ++i) {
    threads.emplace_back([i] {
      HKEY key = nullptr;
      // Each thread opens the key for itself, so only the store can keep the changes apart. If two
      // of them read the file and then both wrote it, one value would be lost.
      ASSERT_EQ(RegCreateKeyW(HKEY_CURRENT_USER, kSettings, &key), ERROR_SUCCESS);
      EXPECT_EQ(RegSetValueExW(key, std::to_wstring(i).c_str(), 0, REG_DWORD, &i, sizeof i), ERROR_SUCCESS);
      RegCloseKey(key);
    });
  }
  for (std::thread& thread : threads) thread.join();
  HKEY key = nullptr;
  ASSERT_EQ(RegOpenKeyExW(HKEY_CURRENT_USER, kSettings, 0, KEY_READ, &key), ERROR_SUCCESS);
  for (DWORD i = 0; i < 8; ++i) {
    // A value that was lost leaves the 99, so the comparison below finds it without a look at the
    // result of the query.
    DWORD value = 99, size = sizeof value;
    RegQueryValueExW(key, std::to_wstring(i).c_str(), nullptr, nullptr, &value, &size);
    EXPECT_EQ(value, i);
  }
  RegCloseKey(key);
}

TEST_F(Registry, TheInstallationIsTheOneThatTheLibraryLiesIn) {
  QIROSxS::Installation installation;
  EXPECT_FALSE(QIROSxS::GetCurrentInstallation(installation));
  const std::wstring library = modulePath(moduleOf(reinterpret_cast<const void*>(&RegCloseKey)));
  // Cuts off the last two parts: /opt/q/lib/x.so would give /opt/q.
  const std::wstring folder = library.substr(0, library.rfind(L'/', library.rfind(L'/') - 1));
  // The first entry leads elsewhere and must be passed over. The second has a slash at its end,
  // which the answer below no longer has.
  for (const auto& [name, where] :
       {std::pair{L"Engine9.3", std::wstring(L"/nowhere")}, std::pair{L"Desktop10.2", folder + L"/"}}) {
    HKEY key = nullptr;
    RegCreateKeyW(HKEY_LOCAL_MACHINE, (std::wstring(L"Software\\QIRO\\") + name).c_str(), &key);
    // Six letters make Engine of the first name and Deskto of the second, which the check below
    // expects.
    setText(key, L"Product", std::wstring(name).substr(0, 6));
    setText(key, L"Release", L"1");
    setText(key, L"InstallDir", where);
    RegCloseKey(key);
  }
  EXPECT_TRUE(QIROSxS::GetCurrentInstallation(installation));
  EXPECT_EQ(installation.product, L"Deskto");
  EXPECT_EQ(QIROSxS::GetCurrentInstallDir(), folder);
}

}  // namespace
}  // namespace qiro
