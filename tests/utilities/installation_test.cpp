/*
 * Looks up the folders and settings of an installation against a made-up one: a temporary folder,
 * values in the registry and an extension registered for the length of each test. SetUp points the
 * extension and the Python runtime into that folder, and the tests then add files and expect the
 * lookups to find them in the right order. They also cover the folder for the user's own
 * toolboxes, a numeric setting, and the list that tells which toolboxes lack their programs.
 */
#include "qiro/utilities/installation.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <fstream>

#include "platform/com/createinstance.h"
#include "platform/os/files.h"
#include "platform/os/registry.h"
#include "platform/text/bstring.h"
#include "qiro/support/library.h"
#include "qiro/utilities/toolboxfolders.h"
#include "src/utilities/missingtoolboxes.h"
#include "tests/support/environment.h"

namespace qiro::test {
namespace {

namespace util = GeoprocessingUtil;

// Writes a text into the registry and creates the key if needed. An empty name sets the default
// value of the key.
void setText(HKEY root, const wchar_t* path, const wchar_t* name, const std::wstring& text) {
  HKEY key = nullptr;
  RegCreateKeyW(root, path, &key);
  // The size counts bytes and includes the closing zero: "1" has two characters, which is 8 bytes
  // where wchar_t has 4.
  RegSetValueExW(key, name, 0, REG_SZ, text.c_str(), static_cast<DWORD>((text.size() + 1) * sizeof(wchar_t)));
  RegCloseKey(key);
}

// Brings help and toolboxes from a folder of its own.
struct Extension final : Object<IInstalledExtension> {
  // Shared by all objects of the class, because they are created through the registration, where
  // the test cannot hand them a path. SetUp has to set it before any lookup.
  inline static std::wstring folder;
  HRESULT get_Name(BSTR* name) override { return answerText(L"Extension", name); }
  HRESULT get_InstallFolder(BSTR* out) override { return answerText(folder, out); }
};

class Installation : public ::testing::Test {
 protected:
  void SetUp() override {
    Extension::folder = folder.file(L"extension");
    // The runtime is found through this key, so the lookups go to runtime in the temporary folder.
    setText(HKEY_LOCAL_MACHINE, L"Software\\Python\\PythonCore\\2.7\\InstallPath", L"",
            folder.file(L"runtime"));
  }
  void touch(const std::string& path) {
    std::filesystem::create_directories((folder.path() / path).parent_path());
    std::ofstream(folder.path() / path) << "x";
  }

  TemporaryFolder folder;
  const ClassRegistration extension = registerClass<Extension>(
      "{5C7C1A0E-60B5-4B0C-8C1B-0D1E5F2A7B90}"_guid, L"test.Extension", {CATID_InstalledExtensions});
};

TEST_F(Installation, LiesWhereTheLibraryLies) {
  String path;
  FileSystemPath styleSheet;
  util::GetAppsInstallPath(nullptr, path);
  // The folder comes without a slash at its end, which is why one is added here.
  EXPECT_TRUE(String(modulePath(libraryModule())).StartsWith((path + L"/libqiro").view()));
  util::GetGeoprocessingHelpStylesheet(styleSheet);
  EXPECT_TRUE(styleSheet.Exists()) << toUtf8(styleSheet.view());
  EXPECT_FALSE(util::EngineOnlyInstall());
}

TEST_F(Installation, HelpIsFoundInTheUsersLanguageFirst) {
  ::setenv("LC_ALL", "de_AT.UTF-8", 1);
  FileSystemPath path;
  EXPECT_FALSE(util::TestExistGPHelpFilepath(L"", L"Buffer.xml", path));
  // The files pile up, and each row names the one that wins among those so far: the runtime, then
  // the extension, then its folder for de, then that for de-AT. The French file changes nothing
  // for a user with de_AT.
  const std::pair<const char*, const wchar_t*> found[] = {
      {"runtime/lib/site-packages/zones/qiro/help/gp/Buffer.xml",
       L"runtime/lib/site-packages/zones/qiro/help/gp/Buffer.xml"},
      {"extension/help/gp/Buffer.xml", L"extension/help/gp/Buffer.xml"},
      {"extension/help/fr/gp/Buffer.xml", L"extension/help/gp/Buffer.xml"},
      {"extension/help/de/gp/Buffer.xml", L"extension/help/de/gp/Buffer.xml"},
      {"extension/help/de-AT/gp/Buffer.xml", L"extension/help/de-AT/gp/Buffer.xml"},
  };
  for (const auto& [file, expected] : found) {
    touch(file);
    EXPECT_TRUE(util::TestExistGPHelpFilepath(L"", L"Buffer.xml", path));
    EXPECT_EQ(path, folder.file(expected));
  }
  touch("extension/help/de/gp/tools/Clip.xml");
  EXPECT_TRUE(util::TestExistGPHelpFilepath(L"tools", L"Clip.xml", path));
  // The path may also name a folder: gp exists, though it is no file.
  EXPECT_TRUE(util::TestExistHelpFilepath(L"gp", path));
}

TEST_F(Installation, ToolboxFoldersOfAdditionsAreListedWhenTheyExist) {
  StringArray paths;
  util::GetSystemToolboxesPaths(paths);
  ASSERT_EQ(paths.GetCount(), 1);
  touch("extension/Vorlex/Toolboxes/a.tbx");
  touch("runtime/lib/python3.11/site-packages/zones/qiro/toolboxes/b.tbx");
  touch("runtime/lib/python3.11/site-packages/other/toolboxes/c.tbx");
  util::GetSystemToolboxesPaths(paths);
  // The array is filled anew: 1 from before plus 3 would make 4 if the call only appended. The
  // folder of c.tbx is left out, since it does not lie under zones/qiro.
  ASSERT_EQ(paths.GetCount(), 3);
  EXPECT_EQ(paths[1], folder.file(L"extension/Vorlex/Toolboxes"));
  EXPECT_EQ(paths[2], folder.file(L"runtime/lib/python3.11/site-packages/zones/qiro/toolboxes"));

  ComPtr<IEnumBSTR> texts;
  StringArray again;
  util::StringArrayToEnumBSTR(paths, texts.out());
  util::EnumBSTRToStringArray(texts.get(), again);
  EXPECT_EQ(again, paths);
}

TEST_F(Installation, TheUsersChoiceOfAFolderIsKept) {
  FileSystemPath path;
  EXPECT_TRUE(util::GenerateMyToolboxesPath(path));
  EXPECT_TRUE(path.IsDirectory());
  const String standard = path;

  // The temporary folder itself serves as the choice because it exists.
  String choice = folder.file(L"").c_str(), none;
  util::SetMyToolboxesPathRegistryKey(choice);
  EXPECT_TRUE(util::GenerateMyToolboxesPath(path));
  EXPECT_EQ(path, choice);
  util::SetMyToolboxesPathRegistryKey(none);
  util::GetMyToolboxesPathFromRegistry(choice);
  // The variable still held the old path, so the call has to empty it when nothing is chosen.
  EXPECT_TRUE(choice.IsEmpty());
  choice = folder.file(L"gone");
  util::SetMyToolboxesPathRegistryKey(choice);
  EXPECT_TRUE(util::GenerateMyToolboxesPath(path));
  // A chosen folder that does not exist is passed over for the standard one.
  EXPECT_EQ(path, standard);
}

TEST_F(Installation, MetadataMayBeEditedWhenTheNumberSaysSo) {
  const wchar_t* const key = L"Software\\QIRO\\Vorlex";
  EXPECT_FALSE(util::GetVorlexCanEditMetadata());
  setText(HKEY_CURRENT_USER, key, L"CanEditMetadata", L"1");
  // The text "1" does not count; the value has to be stored as a number, as below.
  EXPECT_FALSE(util::GetVorlexCanEditMetadata());
  HKEY open = nullptr;
  const DWORD yes = 1;
  RegCreateKeyW(HKEY_CURRENT_USER, key, &open);
  RegSetValueExW(open, L"CanEditMetadata", 0, REG_DWORD, &yes, sizeof yes);
  RegCloseKey(open);
  EXPECT_TRUE(util::GetVorlexCanEditMetadata());
}

TEST_F(Installation, ToolboxesWithoutTheirProgramsAreMissing) {
  touch("bin/there");
  // Writes a list with a program and its toolbox in each line and joins what is reported, with a
  // semicolon after each name.
  const auto missing = [&](const std::string& list) {
    std::ofstream(folder.path() / "programs.txt") << list;
    String names;
    for (const String& name : missingToolboxes(folder.file(L"programs.txt").c_str(), folder.path().wstring()))
      names += name + L";";
    return names;
  };
  // Without a list nothing is missing, not even Coverage Tools.tbx, which is reported below.
  EXPECT_TRUE(missingToolboxes(folder.file(L"none.txt").c_str(), folder.path().wstring()).empty());
  // A is left out because bin/there exists, and B loses the blanks and the line ending around it.
  // LOST repeats a program in other letters, and neither D nor E is reported. Coverage Tools.tbx
  // is not in the list; it hangs on the registry key set next.
  EXPECT_EQ(missing("there A Tools.tbx\r\n  gone  B Tools.tbx \t\nlost C.tbx\nLOST D.tbx\nmore E.tbx"),
            L"B Tools.tbx;C.tbx;Coverage Tools.tbx;");
  setText(HKEY_LOCAL_MACHINE, L"Software\\QIRO\\Marnet\\Workstation\\8.0", L"InstallDir",
          folder.file(L"bin"));
  EXPECT_EQ(missing("there A Tools.tbx"), L"");

  EXPECT_TRUE(util::InstalledToolbox(L"/tools/Coverage Tools.tbx"));  // this installation has no list
  // The cast picks the overload for toolbox objects; a bare nullptr would not say which one is
  // meant.
  EXPECT_FALSE(util::InstalledToolbox(static_cast<IGPToolbox*>(nullptr)));
}

}  // namespace
}  // namespace qiro::test
