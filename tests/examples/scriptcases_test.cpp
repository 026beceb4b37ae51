// Whole scripts print the same alone and behind a host: what they read, write and are refused.
#include <gtest/gtest.h>

#include <thread>

#include "framework/scripting/scripthost.h"
#include "platform/os/utf8.h"
#include "tests/support/environment.h"

namespace qiro::test {
namespace {

// One function of scriptcases.py and the exact text it must print, line breaks included.
// toldByHost is what a host adds behind the same text; it is empty by default, so both runs must
// then agree to the letter.
struct Case {
  const char* name;  // of a function in scriptcases.py
  const char* printed;
  const char* toldByHost = "";  // behind it
};
// googletest finds this by the type of its argument, so it has to stay in the namespace of Case.
// It names the case in a failure, where the library would otherwise show the bytes of the struct.
void PrintTo(const Case& each, std::ostream* out) { *out << each.name; }

// run() puts one script through the shell and hands back what it said. The tests with a parameter
// take their script from kCases; those written with TEST_F name their own and must not call
// GetParam(), which has no value there.
class ScriptCases : public ::testing::TestWithParam<Case> {
 protected:
  // In a folder of its own, with the data.
  static std::string run(const std::string& name, const std::string& host) {
    // Lives until run() returns, so what a script writes here is gone before the next one begins,
    // and the two runs of one case start from the same data.
    const TemporaryFolder folder;
    for (const char* const data : {"africa.gpkg", "elevation.tif"})
      std::filesystem::copy(sampleData(data), folder.path());
    // host goes between timeout and python3: it may be empty, a program that starts the script, or
    // env with settings. Errors join the output. The ignored signal XFSZ is inherited, so writing
    // beyond a limit on the size of files gives an error instead of ending the process. A script
    // that fails adds its status: "ended with 1" after an exception, 124 when the 60 seconds are
    // over, 137 (128 + 9) when it was killed.
    std::string told = answerOf("trap '' XFSZ; cd " + folder.path().string() +
                                " && PYTHONPATH=" + toUtf8(pythonFolder().view()) + " timeout 60 " + host +
                                " python3 " SCRIPT_CASES " " + name + " 2>&1 || echo ended with $?");
    // The name of the folder differs from run to run, so it is cut from the text, slash included:
    // a path to its africa.gpkg is left as africa.gpkg. Searching from the start again comes to an
    // end, as each step makes the text shorter.
    const std::string place = folder.path().string() + "/";
    for (std::size_t at; (at = told.find(place)) != told.npos;) told.erase(at, place.size());
    return told;
  }
};

// The text of the run without a host is compared twice: with what the table says and, after adding
// toldByHost, with the run behind the host. A wrong text that is the same in both runs thus fails
// the first check alone.
TEST_P(ScriptCases, PrintTheSameAloneAndBehindAHost) {
  const std::string alone = run(GetParam().name, "");
  EXPECT_EQ(alone, GetParam().printed);
  EXPECT_EQ(alone + GetParam().toldByHost, run(GetParam().name, SCRIPT_HOST));
}

TEST_F(ScriptCases, LeaveNoLogBehindTheirThreads) {
  // The whole text is compared, errors included, so a complaint from the thread that still runs at
  // the end would fail the test, and so would a status that is not 0.
  EXPECT_EQ(run("ends_while_a_thread_stands_in_a_loop", ""), "430\n");
}

TEST_F(ScriptCases, MayHaveUsedGdalBefore) {
  // Goes where a host would stand. The shell fills in $PATH, and env then looks for python3 in
  // /usr/bin first.
  constexpr char kPythonWithGdal[] = "env PATH=/usr/bin:$PATH";
  EXPECT_EQ(run("after_gdal", kPythonWithGdal), "first.tif\nsecond.tif\n");
}

TEST_F(ScriptCases, ForkedProcessesGoOnWhereTheHostServesOneProcess) {
  // The number of the process keeps the names of two test runs apart. The pipe has to be there
  // before the script starts, as its path is handed over in GP_PIPE_NAME.
  PipeServer server(L"one" + std::to_wstring(GetCurrentProcessId()));
  // accept() waits for the script, so the host works in a thread of its own while run() holds this
  // one. It uses server by reference, which is why the thread is joined before the test returns.
  std::thread host([&] { ScriptHost(server.accept(), nullptr).serve(); });
  // The settings tell the script of the host that waits in this process, so SCRIPT_HOST is not
  // started.
  EXPECT_EQ(run("fork_without_a_host", "env GP_PROXY_OPS=TRUE GP_PIPE_NAME=" + toUtf8(server.path())),
            "[1, 2] refused: The host of this script serves no processes that are forked from it. 400\n");
  host.join();
}

// What a result means stays as long as the script has that.
TEST_F(ScriptCases, AHostLetsGoOfLayersThatNoResultMeans) {
  PipeServer server(L"kept" + std::to_wstring(GetCurrentProcessId()));
  // Filled by the thread with what serve() returns and read after join(), which makes the write
  // visible here without a lock.
  std::shared_ptr<GivenLayers> layers;
  std::thread host([&] { layers = ScriptHost(server.accept(), nullptr).serve(); });
  EXPECT_EQ(run("many_selections", "env GP_PROXY_OPS=TRUE GP_PIPE_NAME=" + toUtf8(server.path())), "2 2\n");
  host.join();
  int held = 0;
  // Each number from 1 to 9,999 is asked for, and those that still lead to a layer are counted.
  for (std::int32_t number = 1; number < 10000; ++number) held += layers->layerOf(number) != nullptr;
  // Both ends matter: with none held the count would say nothing about letting go, and 100 or more
  // would mean that layers pile up with the selections.
  EXPECT_GT(held, 0);
  EXPECT_LT(held, 100);
}

TEST_F(ScriptCases, ListsDoNotKeepWhatTheyHaveNamed) {
  const std::string told = run("selections_in_lists", "");
  // Either name may come last, so both are taken; what stands before it is left open.
  EXPECT_TRUE(told.ends_with("cities_1 377\n") || told.ends_with("cities_2 377\n")) << told;
}

TEST_F(ScriptCases, AHostEndsWithItsScript) {
  // 137 is 128 + 9, the status of a process ended by SIGKILL. Here it comes through the host,
  // which stands between timeout and the script, and nothing else may be printed.
  EXPECT_EQ(run("killed_with_a_worker", SCRIPT_HOST), "ended with 137\n");
}

TEST_F(ScriptCases, AScriptIsToldThatItsHostIsGone) {
  const std::string told = run("killed_host", SCRIPT_HOST);
  // Searched for within the text, as other lines may stand around it.
  EXPECT_NE(told.find("refused: The host that works for this script is gone.\n"), std::string::npos) << told;
}

// The tool would hold on to what its script has inherited.
TEST_F(ScriptCases, AToolEndsWithItsScript) {
  // The clock tells what the status cannot: a tool that outlives its script and holds the
  // inherited output could keep run() waiting after the script has ended. 137 shows that the
  // script was killed and not stopped by the limit of 60 seconds, which would give 124.
  const auto begun = std::chrono::steady_clock::now();
  EXPECT_TRUE(run("killed_in_a_tool", "").ends_with("ended with 137\n"));
  EXPECT_LT(std::chrono::steady_clock::now() - begun, std::chrono::seconds(60));
}

// Each name must be a function in scriptcases.py and, as it becomes part of the name of a test, be
// unique and made of letters, digits and underscores. The texts are compared to the letter, so a
// changed message has to be changed in each row that holds it. The "ended with 1" that closes
// lost_rows is added by run(), as that script fails. Just workers_that_end has a third text,
// because there the host adds a line that the script alone does not print.
constexpr Case kCases[] = {
    {"interrupted_tools", "True True\n"},
    {"area",
     "Cameroon Congo Eq. Guinea Gabon Nigeria\n"
     "Cameroon Congo Eq. Guinea Gabon Nigeria\n"
     "Cameroon Congo Eq. Guinea Gabon Nigeria\n"
     "Cameroon Congo Eq. Guinea Gabon Nigeria\n"},
    {"rows_are_values",
     "Lagos Kinshasa\n"
     "refused: The cursor has left this row: only the one that came last can be changed.\n"
     "1 True\n"},
    {"inserted_rows",
     "10\n"
     "refused: No more cities. (africa.gpkg)\n"
     "None\n"
     "10\n"},
    {"settings",
     "2 Meters True ['cities', 'countries']\n"
     "refused: 'wide' is no value for the environment setting XYTolerance. Use a distance that is not below 0, like 10 Meters.\n"
     "2 Meters africa.gpkg ED50 to WGS 84 (1);OSGB36 to WGS 84 (1)\n"
     "refused: The setting 'XYTolerance' takes no bytes.\n"},
    {"sorted_rows", "5 5\n5 0\n"},
    {"indexes_of_a_layer", "[['PK_fid'], ['PK_fid']]\n"},
    {"cleared_settings", "['COMPRESSION', 'Overviews', 'STATISTICS']\n"},
    {"interrupted_loops", "120\n"},
    {"interrupted_waiting", "True\n400\n"},
    {"interrupted_cursors", "True False\nTrue False\n1\n"},
    {"time_limits", "left open: False\n"},
    {"selections_in_replaced_data",
     "refused: The data of 'lots.shp' was written anew since rows of it were selected. Select them again. 400\n"
     "0\n"},
    {"few_rows_written_anew",
     "The data of 'towns' was written anew since rows of it were selected. Select them again. 5\n"},
    {"plain_tables",
     "['notes'] ['a', 'b']\n"
     "refused: The parameters of the tool Copy Features are not valid.\n"
     "The value of Input Features must be of type Feature Layer. Copy Rows copies tables.\n"
     "['b']\n"},
    {"threads",
     "[('1 Meters', True, 'Any', 16), ('2 Meters', True, 'Any', 16), ('3 Meters', True, 'Any', 16), ('4 Meters', True, 'Any', 16)]\n"
     "None\n"
     "44\n"
     "400 True\n"},
    {"threads_in_places", "[0, 30, 30, 30, 30, 30, 30, 30, 30]\n"},
    {"threads_after_the_end", "The script has ended.\n"},
    {"released_while_read", "True\n"},
    {"ended_loops", "800 0 57\n"},
    {"processes",
     "fork [(44, 18), (18, 18), (10, 18), (3, 18), (3, 18), (3, 18)]\n"
     "spawn [(44, False), (18, False), (10, False), (3, False), (3, False), (3, False)]\n"
     "False\n"},
    {"fork_with_rows",
     "refused: The rows belong to the process from which this one was forked. 57\n"
     "10\n"},
    {"workers_that_end", "0 10\n0 20\n-9 20\n",
     "script: The script has gone while it wrote rows: the last ones are not kept.\n"},
    {"workers_that_load_the_module", "405\n"},
    {"filled_again",
     "'work.gpkg' was moved or replaced while it was written to. Do again what was not kept before.\n"
     "401\n"
     "'work.gpkg' was moved or replaced while it was written to. Do again what was not kept before.\n"
     "401\n"
     "'work.gpkg' was moved or replaced while it was written to. Do again what was not kept before.\n"
     "401\n"},
    {"fresh_templates", "400\n400\n400\n"},
    {"templates_filled_by_name",
     "401\n377\n"
     "refused: The data of 'lots' was written anew since rows of it were selected. Select them again.\n"
     "377\n"
     "401\n377\n"
     "refused: The data of 'lots.shp' was written anew since rows of it were selected. Select them again.\n"
     "377\n"},
    {"lost_rows",
     "'gone.gpkg' was moved or replaced while it was written to. Do again what was not kept before.\n"
     "'new.gpkg' was moved or replaced while it was written to. Do again what was not kept before.\n"
     "'over.gpkg' was moved or replaced while it was written to. Do again what was not kept before.\n"
     "400\n"
     "The geodatabase './city.gdb/geodatabase.gpkg' cannot be read or written. (disk I/O error)\n"
     "400 refused: Nothing was done, as a cursor could not keep its rows before: The geodatabase './city.gdb/geodatabase.gpkg' cannot be read or written. (disk I/O error)\n"
     "The geodatabase './city.gdb/geodatabase.gpkg' cannot be read or written. (disk I/O error)\n"
     "400\n"
     "The geodatabase './city.gdb/geodatabase.gpkg' cannot be read or written. (disk I/O error)\n"
     "refused: Running Lose...\n"
     "The geodatabase './city.gdb/geodatabase.gpkg' cannot be read or written. (disk I/O error)\n"
     "The geodatabase './city.gdb/geodatabase.gpkg' cannot be read or written. (disk I/O error)\n"
     "at the end\n"
     "1\n"
     "The geodatabase './city.gdb/geodatabase.gpkg' cannot be read or written. (disk I/O error)\n"
     "at the end\n"
     "ended with 1\n"},
    {"daemons", "9 400 0\n"},
    {"fork_while_memory_is_written", "400\n1\n"},
    {"selections_of_workers",
     "[(66, 66), (9, 9), (7, 7), (0, 0)]\n"
     "82\n"},
    {"workers_beside_their_parent",
     "[81, 399, 82]\n"
     "[1, 319]\n"},
    {"fork_beside_a_tool", "391\n"},
    {"fork_behind_a_lock", "400\n"},
    {"fork_beside_a_cursor", "None 401\n"},
    {"fork_beside_other_databases", "{0}\n"},
    {"workers_of_tools",
     "fork [(1000000, 44), (3000000, 10)]\n"
     "spawn [(1000000, 44), (3000000, 10)]\n"
     "forkserver [(1000000, 44), (3000000, 10)]\n"},
    {"python_of_the_script", "found found\n"},
    {"interrupted_fork", "interrupted True\n"},
    {"forks_at_the_end", "refused: The object was released.\n0\n"},
    {"selected_by_file",
     "[9, 9, 400]\n"
     "391\n"},
    {"values",
     "None None 9999-12-31 00:00:00 9999-12-31 23:59:59.999000\n"
     "9999-12-31 9999-12-31T23:59:59.999Z\n"
     "None None 2020-01-02 00:00:00 2020-01-02 23:59:59.999000\n"
     "2020-01-02 2020-01-02T23:59:59.999Z\n"
     "None None 2020-01-01 22:00:00 2020-01-01 22:00:00\n"
     "2020-01-02 2020-01-01T22:00:00.000Z\n"
     "refused: 'day' takes dates, not true or false. refused: 'moment' takes dates, not true or false. 2020-01-02 00:00:00 2020-01-01 22:00:00\n"
     "2020-01-02 2020-01-01T22:00:00.000Z\n"
     "refused: A text cannot hold the character 0.\n"
     "('a', 'b', 'c')\n"},
    {"moved_point", "[2.0]\n"},
    {"objects_that_stay",
     "refused: Rows, results and other objects of the geoprocessor stay where they are, and cannot be copied or sent to another process. Return plain values instead, such as row.NAME or str(result).\n"
     "True True\n"
     "True True\n"
     "['XYTOLERANCE', 'XYRESOLUTION', 'XYDOMAIN']\n"},
    {"rings", "True 1 None\nTrue\n"},
    {"truths",
     "False FALSE\n"
     "True FALSE\n"
     "[(False, True), (True, True)]\n"},
    {"extents", "-25.3425 37.3403\n"},
    {"shapes_with_heights",
     "sewer [4, 4]\n"
     "house [8, 8]\n"
     "roof [10, 7]\n"
     "lot [8, 8]\n"
     "lots [9, 9]\n"},
    {"large_numbers",
     "way/11205175001 2.0\n"
     "9007199254740993\n"
     "9007199254740992 7.0\n"},
    {"cursors_in_blocks",
     "(1,)\n"
     "401\n"
     "First None []\n"},
    {"distances_and_areas",
     "refused: The parameters of the tool Select By Location are not valid.\n"
     "No value can be made from the text given for search_distance.\n"
     "It takes a number, like 12.5.\n"
     "refused: '8;-5;12;5' is no area. Use a text like 8 45 12 50.\n"
     "refused: '8;-5;12;5' is no value for the environment setting extent. Use XMIN YMIN XMAX YMAX like 8 45 12 50, a dataset, MAXOF, MINOF or DEFAULT.\n"},
    {"folders_that_end_alike",
     "[]\n"
     "refused: The parameters of the tool Copy Features are not valid.\n"
     "other.gdb/lots cannot be opened. 'other.gdb' holds nothing that can be read here. Where another program has made it, save its data as a GeoPackage there.\n"
     "refused: The parameters of the tool Copy Features are not valid.\n"
     "other.gdb cannot be opened. 'other.gdb' holds nothing that can be read here. Where another program has made it, save its data as a GeoPackage there.\n"},
    {"missing_and_empty", "[(None, 37), ('', 363)]\n"},
    {"names_with_dots",
     "[('Haus.Nr', '7'), ('Nr', '5'), ('Str.', '3')]\n"
     "[('Haus_Nr', '7'), ('Nr', '5'), ('Str_', '3')]\n"},
    {"what_cursors_are_given",
     "refused: This value is no condition for a cursor. Use a text like NAME = 'Aral'.\n"
     "refused: This value is no condition for a cursor. Use a text like NAME = 'Aral'.\n"
     "refused: This value is no coordinate system for a cursor. Use a text like EPSG:25833.\n"
     "refused: This value is no coordinate system for a cursor. Use a text like EPSG:25833.\n"
     "refused: This value is no list of fields for a cursor. Use their names, like ID;NAME.\n"
     "refused: This value is no order for a cursor. Use names of fields, like NAME D;ID.\n"
     "refused: This value is no area for a cursor. Use a text like 8 45 12 50, as the Extent of a shape is.\n"
     "refused: This value is no area for a cursor. Use a text like 8 45 12 50, as the Extent of a shape is.\n"
     "refused: This value is no area for a cursor. Use a text like 8 45 12 50, as the Extent of a shape is.\n"
     "[400, 400, 400]\n"
     "[('Lagos', 9000000), ('Kinshasa', 7785965), ('Cairo', 7734614)]\n"},
    {"rows_that_change_meanwhile",
     "242 [143, 132, 11]\n"
     "242 [143, 132, 11]\n"
     "None 20\n"},
    {"long_texts",
     "CopyFeatures [5, 254] [\" 37 values of 'note' were cut to 254 bytes\"]\n"
     "CopyRows [5, 254] [\" 37 values of 'note' were cut to 254 bytes\"]\n"
     "Clip [5, 254] [\" 35 values of 'note' were cut to 254 bytes.\"]\n"
     "Intersect [5, 254] [\" 35 values of 'note' were cut to 254 bytes.\"]\n"
     "Tabulate [5, 254] [\" 35 values of 'note' were cut to 254 bytes.\"]\n"
     "CountFeatures [5, 254] [\" 1 value of 'VALUE' was cut to 254 bytes.\"]\n"
     "refused: The field 'note' cannot hold the value: the text is too long.\n"},
    {"texts_like_numbers",
     "[\"works.csv: 'pos' is text, as 1.1 has a point, and the table has commas before decimals.\", \"works.csv: 'day' "
     "is text, as 17.01.2026 is not written like 2026-01-17: conditions on a copy compare letters, not days.\"]\n"
     "[980.0]\n"
     "refused: The expression 'day >= '2026-01-15'' is not valid: day has dates like '17.01.2026' as texts, and cannot "
     "be compared with '2026-01-15': their letters are not in the order of days.\n"},
    {"any_file", "4\n0\n25\n"},
    {"outline_of_an_extent", "140\n140\n140\n"},
    {"proposed_rasters",
     "files/elevation_CopyRaster.tif\n"
     "city.gdb/elevation_CopyRaster\n"},
    {"shared_cells",
     "out.dbf\n"
     "[('a', 60), ('b', 60)] ['zones: 60 cells lie in several zones, and each counts for one of them alone: that of the feature with the greatest id.', \"zones: 1 row was left out for want of a value in 'zone'.\"]\n"},
    {"parts_without_measure",
     "{None}\n"
     "None\n"},
    {"arrays_without_points",
     "refused: An array without points makes no shape. True\n"
     "refused: An array without points makes no shape. True\n"
     "refused: An array without points makes no shape. True\n"
     "refused: An array without points makes no shape. True\n"
     "refused: An array without points makes no shape. True\n"
     "refused: 'X' takes a number.\n"},
    {"results_of_a_layer",
     "['Egypt'] 33 33\n"
     "['Kenya'] 6 6\n"
     "['Ghana'] 9 9\n"
     "['33', '6', '9']\n"},
    {"kinds_of_files",
     "[True, False, True, True]\n"
     "['qiro']\n"},
};
// Names the tests after their functions, as in
// Of/ScriptCases.PrintTheSameAloneAndBehindAHost/rings, where googletest would number them.
INSTANTIATE_TEST_SUITE_P(Of, ScriptCases, ::testing::ValuesIn(kCases),
                         [](const auto& each) { return std::string(each.param.name); });

}  // namespace
}  // namespace qiro::test
