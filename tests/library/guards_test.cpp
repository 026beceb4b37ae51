/*
 * Tests helpers that change shared state and put it back when they go out of scope: default
 * transformations, the height switch, the current directory and the lock on an array. It also
 * covers the texts of the library and the mapping of registry paths to the name of the
 * installation. The state is read back through other objects or system calls, not through the
 * guard under test.
 */
#include <gtest/gtest.h>
#include <stdlib.h>

#include <memory>

#include "platform/com/createinstance.h"
#include "platform/os/files.h"
#include "platform/text/variantvalue.h"
#include "qiro/support/library.h"
#include "qiro/support/projectionguards.h"
#include "qiro/support/safearray.h"
#include "qiro/support/switchdir.h"
#include "qiro/support/sxsregkey.h"
#include "tests/support/environment.h"

namespace qiro {
namespace {

TEST(Library, FindsItsTextsById) {
  EXPECT_EQ(String(207, resourceModule()), L"My Toolboxes Folder");
  EXPECT_NE(modulePath(libraryModule()).find(L"libqirogeoprocessing"), std::wstring::npos);
  // Just a NaN differs from itself, so this holds because the value is one.
  EXPECT_NE(kNotAvailable, kNotAvailable);
  EXPECT_EQ(Variant(noDataVariant()).text(), L"NODATA");
}

// Tells three states apart: -1 without a set, 0 for an empty set, otherwise the number of entries.
std::int32_t countOfDefaults(IDefaultTransformations* environment) {
  ComPtr<IGeoTransformationOperationSet> set;
  environment->get_GeoTransformationDefaults(set.out());
  std::int32_t count = -1;
  if (set) set->get_Count(&count);
  return count;
}

TEST(ProjectionGuards, PutTheDefaultsBackOnce) {
  const auto environment = create<IDefaultTransformations>(CLSID_SpatialReferenceEnvironment);
  const auto defaults = create<IGeoTransformationOperationSet>(CLSID_GeoTransformationOperationSet);
  defaults->Add(L"DHDN to WGS 84 (2)");
  // Made before the defaults are changed, so that the end of the test brings back what stood there
  // first.
  const AutoPushPopGeoTransformations outer;
  environment->putref_GeoTransformationDefaults(defaults.get());
  {
    // With true the guard puts an empty set in place, hence 0 and not -1, and keeps the old one at
    // hand.
    AutoPushPopGeoTransformations guard(true);
    EXPECT_EQ(countOfDefaults(environment.get()), 0);
    EXPECT_EQ(guard.GetOriginalDefaults(), defaults.get());
    guard.Restore();
    EXPECT_EQ(countOfDefaults(environment.get()), 1);
    // Takes the defaults away after the guard has restored them by hand. Were its destructor to
    // restore again, the count below would be 1 instead of -1.
    environment->putref_GeoTransformationDefaults(nullptr);
  }
  EXPECT_EQ(countOfDefaults(environment.get()), -1) << "restored a second time";
}

TEST(ProjectionGuards, PutTheHeightSwitchBack) {
  const auto environment = create<ITransformationDefaults>(CLSID_SpatialReferenceEnvironment);
  const auto isOn = [&] {
    VARIANT_BOOL on = VARIANT_FALSE;
    environment->get_TransformHeights(&on);
    return on == VARIANT_TRUE;
  };
  {
    // The guards nest, and each puts back the value that it found: the inner one ends with true,
    // the outer one with false.
    const AutoHVTransform on(true);
    EXPECT_TRUE(isOn());
    {
      const AutoHVTransform off(false);
      EXPECT_FALSE(isOn());
    }
    EXPECT_TRUE(isOn());
  }
  EXPECT_FALSE(isOn());
}

TEST(SwitchDir, GoesBackToWhereItWas) {
  const test::TemporaryFolder first, second;
  const std::wstring start = currentDirectory();
  {
    GPSwitchDir guard(first.path().wstring());
    EXPECT_EQ(currentDirectory(), first.path().wstring());
    EXPECT_TRUE(guard.ChangeDir(second.path().wstring()));
    EXPECT_EQ(currentDirectory(), second.path().wstring());
    // Goes back to the directory in which the guard was made, skipping the first folder. With
    // nothing left to undo, a second call gives false.
    EXPECT_TRUE(guard.ChangeBack());
    EXPECT_EQ(currentDirectory(), start);
    EXPECT_FALSE(guard.ChangeBack());
    EXPECT_FALSE(guard.ChangeDir(first.file(L"missing")));
    EXPECT_FALSE(guard.ChangeDir(L""));
    // A guard can be used again after ChangeBack, and its destructor then returns to the start
    // once more.
    EXPECT_TRUE(guard.ChangeDir(first.path().wstring()));
  }
  EXPECT_EQ(currentDirectory(), start);
}

// A machine on which this library is installed as "Vorlex10.2".
class SideBySide : public testing::Test {
 protected:
  SideBySide() {
    ::setenv("QIRO_CONFIG_HOME", folder_.path().c_str(), 1);
    const std::wstring library = modulePath(libraryModule());
    // Cuts the last two parts off the path: /opt/x/lib/libq.so becomes /opt/x. The settings name
    // this folder as the place of the installation.
    const std::wstring installed = library.substr(0, library.rfind(L'/', library.rfind(L'/') - 1));
    writeFileWhole(folder_.file(L"machine.settings"),
                   "[Software\\QIRO\\Vorlex10.2]\n\"Product\" = \"Vorlex\"\n\"Release\" = \"10.2\"\n"
                   "\"InstallDir\" = \"" +
                       toUtf8(installed) + "\"\n");
  }
  ~SideBySide() override { ::setenv("QIRO_CONFIG_HOME", before_.c_str(), 1); }

  // Read before the constructor's body sets the variable, because members are initialised first.
  // The variable must already be set, since a string cannot be made from null.
  const std::string before_ = ::getenv("QIRO_CONFIG_HOME");
  test::TemporaryFolder folder_;
};

TEST_F(SideBySide, TheInstallationsNameGoesIntoTheMakersKeysOnce) {
  // A null in the second column means false and an unchanged path. The name goes in right behind
  // the maker's key in any letter case, but not twice, and QIROX is a different key.
  const wchar_t* const cases[][2] = {
      {L"software\\qiro\\Vorlex\\Settings", L"software\\qiro\\Vorlex10.2\\Vorlex\\Settings"},
      {L"\\SOFTWARE\\QIRO", L"\\SOFTWARE\\QIRO\\Vorlex10.2"},
      {L"Software\\QIRO\\vorlex10.2\\Settings", nullptr},
      {L"Software\\QIROX\\Settings", nullptr},
      {L"Software\\Python", nullptr},
  };
  for (const auto& [path, mapped] : cases) {
    String result(L"old");
    EXPECT_EQ(SxsMapKeyPath(path, result), mapped != nullptr);
    EXPECT_EQ(result, mapped ? mapped : path);
  }
  // The old text shows that a null path also empties the result.
  String result(L"old");
  EXPECT_FALSE(SxsMapKeyPath(nullptr, result));
  EXPECT_TRUE(result.IsEmpty());
}

TEST_F(SideBySide, AKeyReadsAndWritesTextsOfItsInstallation) {
  constexpr const wchar_t* kPath = L"Software\\QIRO\\Vorlex\\Settings";
  SxsRegKey key;
  EXPECT_EQ(key.Open(HKEY_CURRENT_USER, kPath, KEY_READ | KEY_WRITE), ERROR_FILE_NOT_FOUND);
  HKEY made = nullptr;
  // Made under the mapped path by the system call itself, so Open, which gets the path without the
  // installation's name, can find it just by mapping.
  ASSERT_EQ(RegCreateKeyW(HKEY_CURRENT_USER, L"Software\\QIRO\\Vorlex10.2\\Vorlex\\Settings", &made), 0);
  RegCloseKey(made);
  ASSERT_EQ(key.Open(HKEY_CURRENT_USER, kPath, KEY_READ | KEY_WRITE | 0x100), ERROR_SUCCESS);
  EXPECT_EQ(key.GetView(), 0x100U);
  // The text comes first and the name of the value second.
  EXPECT_EQ(key.WriteText(L"/tools", L"My Toolboxes Folder"), ERROR_SUCCESS);
  EXPECT_NE(key.Open(HKEY_CURRENT_USER, L"Software\\missing", KEY_READ), ERROR_SUCCESS);
  EXPECT_EQ(key.ReadText(L"My Toolboxes Folder"), L"/tools") << "the key that was open stays";
  // Four characters are too few for "/tools" and its end, which take seven. The buffer is then
  // left empty rather than filled with a part.
  wchar_t text[4] = L"old";
  DWORD bytes = sizeof text;
  EXPECT_EQ(key.ReadText(text, &bytes, L"My Toolboxes Folder"), ERROR_MORE_DATA);
  EXPECT_STREQ(text, L"");
  EXPECT_THROW(key.WriteText(nullptr, L"x"), HRESULT);
}

TEST(SafeArrayView, ShowsAnArrayAndLocksIt) {
  const std::int32_t ids[] = {3, 1, 2};
  Variant value = Variant::array(ids, 3);
  VARIANT reference;
  reference.vt = VT_ARRAY | VT_BYREF | VT_I4;
  reference.pparray = &value.parray;
  // One source holds the array, the other refers to it through a pointer; both views have to reach
  // the same numbers.
  for (const VARIANT* const source : {static_cast<const VARIANT*>(&value), &std::as_const(reference)}) {
    SafeArray view(*source);
    ASSERT_EQ(view.GetCount(), 3U);
    EXPECT_EQ(static_cast<const std::int32_t*>(view.AccessData())[2], 2);
    // The array cannot be destroyed while a view of it lives. Each pass ends its view, which lets
    // VariantClear succeed after the loop.
    EXPECT_EQ(SafeArrayDestroy(value.parray), DISP_E_ARRAYISLOCKED);
  }
  EXPECT_EQ(VariantClear(&value), S_OK);
  SafeArray none(Variant(5));
  EXPECT_EQ(none.AccessData(), nullptr);
  EXPECT_EQ(none.GetCount(), 0U);
}

}  // namespace
}  // namespace qiro
