/*
 * Checks through the COM interfaces how a manager of settings finds, inherits, copies, checks and
 * expands its values, and what the random generator makes of its seed and type. Most tests build a
 * manager from name and value pairs, change it by way of a setting object found by name, and read
 * the outcome back as text with settingOf. Child managers are tied to a parent with putref_Parent
 * before anything is looked up. Expansion of names between percent signs takes its values from the
 * same manager, seen through IGPVariableManager. The expected paths depend on the working folder
 * or on a temporary folder, so those are set up before the managers.
 */
#include <sys/stat.h>
#include <unistd.h>

#include "platform/com/clone.h"
#include "platform/gp/environment.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "qiro/support/switchdir.h"
#include "tests/support/environment.h"
#include "tests/toolbase/fixture.h"

namespace qiro {
namespace {

using test::environments;

// Looks the name up anew at every call, so the text is what the manager shows now and not what a
// setting object fetched earlier still holds. A name that is not found leaves both pointers null.
String settingOf(IGPEnvironmentManager* manager, const wchar_t* name) {
  ComPtr<IGPEnvironment> setting;
  ComPtr<IGPValue> value;
  manager->FindEnvironment(name, setting.out());
  if (setting) setting->get_Value(value.out());
  return test::textOf(value);
}

TEST(EnvironmentManager, ShowsItsParentsSettingsAndKeepsItsOwn) {
  const auto parent = environments({{L"autoCommit", L"500"}}), child = environments();
  child->putref_Parent(parent.get());
  ComPtr<IGPEnvironment> shown;
  // Asked for in capitals though it was set as autoCommit: names are matched without regard to
  // case.
  child->FindEnvironment(L"AUTOCOMMIT", shown.out());
  EXPECT_EQ(settingOf(child.get(), L"autoCommit"), L"500");
  // The setting was found while the parent alone had a value. Setting it through the child must
  // not write through to the parent: the child then reads 9 and the parent still 500.
  EXPECT_EQ(child->SetEnvironmentValue(shown.get(), Variant(9)), S_OK);
  EXPECT_EQ(settingOf(child.get(), L"autoCommit"), L"9");
  EXPECT_EQ(settingOf(parent.get(), L"autoCommit"), L"500");

  // The copy is taken while the child holds 9. The child then goes on to 10 and the copy must stay
  // at 9, which fails if the two share their setting objects.
  const auto copy = cloneOf(child);
  child->FindEnvironment(L"autoCommit", shown.out());
  child->SetEnvironmentValue(shown.get(), Variant(10));
  EXPECT_EQ(settingOf(copy.get(), L"autoCommit"), L"9");
}

TEST(EnvironmentManager, GivesParametersTheirDefaults) {
  const auto manager = environments({{L"cellSize", L"25"}});
  // One parameter without a value and one that already holds 5, both with the same default
  // setting. ApplyTo fills the first with 25 from the manager and leaves the 5 alone.
  const auto empty = test::parameterOf(L"cell", L"analysis_cell_size", nullptr);
  const auto filled =
      test::parameterOf(L"cell", L"analysis_cell_size", test::valueOf(L"analysis_cell_size", L"5"));
  for (const auto& parameter : {empty, filled})
    query<IGPParameterEdit>(parameter)->put_DefaultEnvironmentName(L"env.cellSize");
  EXPECT_EQ(manager->ApplyTo(test::arrayOf<IGPParameter>({empty, filled}).get()), S_OK);
  ComPtr<IGPValue> first, second;
  empty->get_Value(first.out()), filled->get_Value(second.out());
  EXPECT_EQ(test::textOf(first), L"25");
  EXPECT_EQ(test::textOf(second), L"5");
}

TEST(EnvironmentManager, RefusesTransformationsThatNobodyKnows) {
  // Starts from a transformation that is known, so that the refusal below has an earlier value to
  // preserve.
  const auto manager = environments({{L"geographicTransformations", L"ED50 to WGS 84 (18)"}});
  ComPtr<IGPEnvironment> setting;
  manager->FindEnvironment(L"geographicTransformations", setting.out());
  EXPECT_LT(manager->SetEnvironmentValue(setting.get(), Variant(L"ED50 to nowhere")), 0);
  EXPECT_EQ(settingOf(manager.get(), L"geographicTransformations"), L"ED50 to WGS 84 (18)");
  // Empty text passes where an unknown name does not, so a setting can still be cleared.
  EXPECT_EQ(manager->SetEnvironmentValue(setting.get(), Variant(L"")), S_OK);
  // A refused call can leave its error object with the thread; clearing it keeps it from turning
  // up in a later test.
  SetErrorInfo(0, nullptr);
}

// They lead to the same place from another folder, and nothing is looked for below them twice.
TEST(EnvironmentManager, KeepsPlacesInFull) {
  const test::TemporaryFolder folder;
  // The temporary folder may be reached through a link, while the manager completes names from the
  // working folder. The canonical spelling makes both sides of the comparison agree.
  const std::wstring here = canonicalPath(folder.path().wstring());
  const GPSwitchDir there(here);
  const auto manager = environments({{L"workspace", L"w.gdb"}, {L"scratchWorkspace", L"sub"}});
  EXPECT_EQ(settingOf(manager.get(), L"workspace"), here + L"/w.gdb");
  EXPECT_EQ(settingOf(manager.get(), L"scratchWorkspace"), here + L"/sub");
  // These must come back exactly as given: a variable, the workspace in memory, an absolute path,
  // a connection string and empty text. Putting the working folder in front of one of them would
  // change what it means.
  for (const wchar_t* const other : {L"%scratchGDB%", L"in_memory", L"/data", L"SERVER=s;DATABASE=d", L""}) {
    const auto own = environments({{L"workspace", other}});
    EXPECT_EQ(settingOf(own.get(), L"workspace"), other);
  }
  // A scratch workspace that is itself a geodatabase cannot hold the scratch folder, so that goes
  // beside it: here/w.gdb leads to here/scratch.
  const auto beside = environments({{L"scratchWorkspace", L"w.gdb"}});
  BString scratch;
  ASSERT_EQ(create<IInlineVariableExpander>(CLSID_InlineVariableExpander)
                ->Expand(L"%scratchFolder%", query<IGPVariableManager>(beside).get(), scratch.out()),
            S_OK);
  EXPECT_EQ(scratch, (here + L"/scratch").c_str());
}

TEST(VariableExpander, FillsWhatItKnowsAndLeavesTheRest) {
  const test::TemporaryFolder folder;
  const auto manager =
      environments({{L"workspace", L"/data/a b.gdb"}, {L"scratchWorkspace", folder.file(L"").c_str()}});
  const auto variables = query<IGPVariableManager>(manager);
  const auto expander = create<IInlineVariableExpander>(CLSID_InlineVariableExpander);
  // A percent sign that closes an unknown name may open the next one: in %unknown%workspace% the
  // first part stays as text, and the second sign begins %workspace%. Signs that enclose no known
  // name, or nothing at all, stay as they are.
  const std::pair<const wchar_t*, const wchar_t*> cases[] = {
      {L"%workspace%/roads", L"/data/a b.gdb/roads"},
      {L"100%workspace%", L"100/data/a b.gdb"},
      {L"%unknown%workspace%", L"%unknown/data/a b.gdb"},
      {L"50% of 60%", L"50% of 60%"},
      {L"%%", L"%%"},
      {L"", L""},
  };
  for (const auto& [text, expected] : cases) {
    BString expanded;
    EXPECT_EQ(expander->Expand(text, variables.get(), expanded.out()), S_OK);
    EXPECT_EQ(expanded, expected);
  }
  // Expanding the name is enough to have the scratch geodatabase on disk, as a folder; the test
  // creates none itself.
  BString scratch;
  expander->Expand(L"%scratchGDB%", variables.get(), scratch.out());
  EXPECT_TRUE(isFolder(scratch.view()));
}

// In a folder that all users share.
TEST(ScratchPlaces, AreTheUsersAlone) {
  const auto expander = create<IInlineVariableExpander>(CLSID_InlineVariableExpander);
  // No settings at all, so both places come from the defaults and not from a workspace.
  const auto variables = query<IGPVariableManager>(environments());
  for (const wchar_t* const name : {L"%scratchFolder%", L"%scratchGDB%"}) {
    BString place;
    ASSERT_EQ(expander->Expand(name, variables.get(), place.out()), S_OK);
    const auto folder = toSystemPath(place.view()).parent_path();
    // The geodatabase lies one level deeper than the scratch folder. A folder at m/f needs one
    // step up to reach m, a geodatabase at m/f/g needs two.
    const auto mine = name == std::wstring_view(L"%scratchGDB%") ? folder.parent_path() : folder;
    struct stat status;
    // Unlike stat, lstat does not follow a link, so a link at this place fails the folder test
    // below even if it leads to a good folder.
    ASSERT_EQ(::lstat(mine.c_str(), &status), 0) << mine;
    EXPECT_TRUE(S_ISDIR(status.st_mode));
    EXPECT_EQ(status.st_uid, ::geteuid());
    // The mask keeps the rights of the group and of others: mode 0700 gives 0 and passes, 0750
    // gives 050 and fails.
    EXPECT_EQ(status.st_mode & 077, 0U) << mine;
  }
}

// What was set last holds, in a manager of its own and in one that shows its parent's settings.
TEST(RandomGenerator, IsMadeOfItsSeedAndItsType) {
  const auto parent = environments(), child = environments();
  child->putref_Parent(parent.get());
  // Every step builds on the one before. The seed 7 joins the default type, the new type keeps the
  // 7, the whole text replaces both parts, and the seed 8 keeps the type that came with that text.
  const struct {
    const wchar_t *name, *value, *generator, *seed, *type;
  } steps[] = {{L"randomGeneratorSeed", L"7", L"7 ACM599", L"7", L"ACM599"},
               {L"randomGeneratorType", L"STANDARD_C", L"7 STANDARD_C", L"7", L"STANDARD_C"},
               {L"randomGenerator", L"9 MERSENNE_TWISTER", L"9 MERSENNE_TWISTER", L"9", L"MERSENNE_TWISTER"},
               {L"randomGeneratorSeed", L"8", L"8 MERSENNE_TWISTER", L"8", L"MERSENNE_TWISTER"}};
  // The child has to go first: during its round the parent must still show the untouched 0 ACM599.
  // In its own round the parent starts from that default and ends at 8 MERSENNE_TWISTER.
  for (const auto& manager : {child, parent}) {
    for (const auto& step : steps) {
      ComPtr<IGPEnvironment> setting;
      ASSERT_EQ(manager->FindEnvironment(step.name, setting.out()), S_OK);
      ASSERT_EQ(manager->SetEnvironmentValue(setting.get(), Variant(step.value)), S_OK);
      EXPECT_EQ(settingOf(manager.get(), L"randomGenerator"), step.generator);
      EXPECT_EQ(settingOf(manager.get(), L"randomGeneratorSeed"), step.seed);
      EXPECT_EQ(settingOf(manager.get(), L"randomGeneratorType"), step.type);
    }
    EXPECT_EQ(settingOf(parent.get(), L"randomGenerator"),
              manager == child ? L"0 ACM599" : L"8 MERSENNE_TWISTER");
  }
}

TEST(RandomGenerator, RepeatsItselfForTheSameSeed) {
  // Makes a new generator for every call, so equal pairs can come from nothing but the seed and
  // the algorithm. Two draws are taken because a generator stuck on one number would otherwise
  // repeat itself perfectly.
  const auto numbers = [](std::int32_t seed, std::int32_t algorithm) {
    const auto generator = create<IGPRandomNumberGenerator>(CLSID_GPRandomNumberGenerator);
    generator->Initialise(seed, algorithm);
    double a = 0, b = 0;
    generator->Uniform(&a), generator->Uniform(&b);
    EXPECT_TRUE(a >= 0 && a < 1 && a != b);
    return std::pair{a, b};
  };
  // The numbers are compared exactly, without tolerance. Then the seed and the algorithm are
  // varied one at a time, so that neither can be ignored unnoticed.
  EXPECT_EQ(numbers(7, 2), numbers(7, 2));
  EXPECT_NE(numbers(7, 0), numbers(8, 0));
  EXPECT_NE(numbers(7, 0), numbers(7, 1));
}

}  // namespace
}  // namespace qiro
