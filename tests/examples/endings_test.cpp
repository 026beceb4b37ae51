// What a run says of its end is what has happened: whoever cancels a tool, or reads that it has failed, knows which of its
// changes are there.
#include <chrono>
#include <filesystem>
#include <functional>

#include "platform/com/errorinfo.h"
#include "platform/com/variantarray.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/geoprocessor.h"
#include "qiro/copying/copyfeatures.h"
#include "qiro/toolbase/newoutput.h"
#include "qiro/toolbase/tooltable.h"
#include "tests/support/askedtracker.h"
#include "tests/support/busyclient.h"
#include "tests/support/fulldisk.h"
#include "tests/support/geodatabase.h"
#include "tests/support/rasters.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// Runs tools through the geoprocessor and compares what their messages say with what the tables
// hold afterwards. Beside the sample tools there is one of the test's own, which does whatever
// function a test has put into `own`, so that a case can append, delete, fail or be cancelled at a
// chosen moment. `plant` brings the table "trees" to five rows before a case; `run` then executes
// a tool and leaves its messages in `told`. The word "stays" in them is how a run reports changes
// that it has left behind, and the row count shows whether that is true.
constexpr CLSID kToolbox = "{5C1D5A0E-6E0B-4D0C-9C55-1E8B6C0E7A21}"_guid;

// A tool of a maker who does with it what he likes.
struct Own;
// Holds bare pointers and a reference to what Execute was given, so it is of use only while that
// call runs.
struct Work {
  Own& tool;
  ITrackCancel* cancel;
  IGPEnvironmentManager* environments;
  IGPMessages* messages;
};
// Shared by the tests and the tool. The functions put here mostly capture a test's locals by
// reference, so each test sets its own before it runs the tool.
std::function<HRESULT(const Work& work)> own;

struct Own final : public Object<GPFunctionBase> {
  Own() : Object(L"Own", kToolbox) {}
  using GPFunctionBase::SetupEditSession;
  // An empty array: the tool has no parameters, which is why the tests run it with an empty list
  // of values.
  HRESULT get_ParameterInfo(IArray** out) override { return create<IArray>(CLSID_Array).copyTo(out); }
  HRESULT Execute(IArray*, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override {
    // An inner run puts another function into `own`. Without this copy that would destroy the
    // function which is just being executed, together with its captures.
    const auto work = own;  // which may run another one
    return work({*this, cancel, environments, messages});
  }
};

constexpr ToolEntry kTools[] = {{L"Own", L"Own", L"", [] { return ComPtr<IGPFunction>(make<Own>()); }}};
struct OwnToolbox final : Object<ToolTable> {
  // The alias "endings" and the entry's name "Own" make up "Own_endings", the name under which the
  // tests run the tool.
  OwnToolbox() : Object(kToolbox, L"Endings", L"endings", kTools) {}
};
// A constant of the namespace, so that the toolbox is registered during the program's start,
// before a test asks for its tool.
const ClassRegistration registration =
    registerClass<OwnToolbox>(kToolbox, L"test.Endings", {CATID_GPFunctionFactories});

class EndingsInAFile : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    createPoints(L"five", 5);
    createPoints(L"more", 30);
    ComPtr<IGPEnvironmentManager> environments;
    query<IGeoProcessorImpl>(geoprocessor)->get_EnvironmentManager(environments.out());
    // `plant` copies to the same place again and again, so an output that exists already must be
    // replaced and not refused.
    query<IGPEnvironmentManagerSettings>(environments)->put_OverwriteOutput(VARIANT_TRUE);
  }
  // Returns the tool's own result and puts the description of its messages into `told`, which is
  // empty when there is no result. Runs may be nested: the inner ones write `told` first and the
  // outermost last, so afterwards a test reads the messages of the run that it has begun itself.
  HRESULT run(const wchar_t* tool, const std::vector<std::wstring>& values, ITrackCancel* cancel = nullptr) {
    const auto list = create<IVariantArray>(CLSID_VariantArray);
    for (const std::wstring& value : values) list->Add(Variant(value.c_str()));
    ComPtr<IGeoProcessorResult> result;
    ComPtr<IGPMessages> messages;
    BString words;
    const HRESULT hr = geoprocessor->Execute(tool, list.get(), cancel, result.out());
    if (result) result->get_Messages(messages.out());
    held = result;  // only now: the tool may have run others
    if (messages) query<IGPMessage>(messages)->get_Description(words.out());
    told = narrow(words.view());
    return hr;
  }
  // A table "trees" of five rows.
  void plant(const std::wstring& place) {
    ASSERT_OK(run(L"CopyFeatures_sample", {path(L"five"), place})) << told;
  }
  // As tools of makers do.
  HRESULT copyMore(const Work& work, IGPValue* output, ITrackCancel* cancel) {
    return GPCopyDeleteFeatures(create<IGPUtilities>(CLSID_GPUtilities).get(),
                                valueOf(L"DEFeatureClass", path(L"more").c_str()).get(), output, false, false,
                                qiroCopyToFeatureClass, L"", -1, -1, -1, work.messages, work.environments,
                                cancel);
  }
  // Fills a draft and keeps it at the end. A copy that fails or is cancelled returns before
  // `keep`, so the draft is given up when `made` goes out of scope. Even a kept output is not
  // final: the cases below expect the former table back when the tool fails after this.
  HRESULT makeOutput(const Work& work, ITrackCancel* cancel, const std::wstring& place) {
    NewOutput made(valueOf(L"DEFeatureClass", place.c_str()).get(), DataKind::features, work.environments,
                   work.messages);
    RETURN_IF_FAILED(made.begin());
    RETURN_IF_FAILED(copyMore(work, made.draft(), cancel));
    return made.keep();
  }
  // Gives -1 when there is no table, which tells a deleted table from an emptied one with its 0
  // rows.
  static std::int32_t rowsIn(const std::wstring& place) {
    ComPtr<IUnknown> table;
    const KeptError quiet;
    create<IGPUtilities>(CLSID_GPUtilities)->OpenDatasetFromPath(place.c_str(), table.out());
    return table ? count(query<ITable>(table).get()) : -1;
  }

  ComPtr<IGeoProcessor> geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
  ComPtr<IGeoProcessorResult> held;  // a result holds its tool
  std::string told;
};
class Endings : public OfEveryKind<EndingsInAFile> {};
INSTANTIATE_FOR_KINDS(Endings);

// Each tool runs first with a tracker that never cancels, to learn how many questions it asks.
// Then it runs once for each question, with a tracker that refuses from that one on. Whatever the
// moment, the table must hold either the full result or the five rows from before.
TEST_P(Endings, ACancelledToolHasChangedNothing) {
  const bool isFile = kind() == Kind::file;
  std::vector<std::wstring> places = {path(L"trees")};
  // These two places lie outside the geodatabase, so they are tried in one kind's run and not
  // repeated for the others.
  if (isFile) places.insert(places.end(), {L"in_memory/trees", folder.file(L"trees.shp")});
  for (const std::wstring& trees : places) {
    const struct {
      const wchar_t* tool;
      std::vector<std::wstring> values;
      // The rows after a run that goes through. Appending gives 5 + 30 = 35. NUM counts from 0, so
      // "NUM > 1" deletes 2, 3 and 4 and leaves two rows.
      std::int32_t rows;
    } cases[] = {{L"Append_sample", {path(L"more"), trees}, 35},
                 {L"DeleteFeatures_sample", {trees}, 0},
                 {L"DeleteFeatures_sample", {trees, L"NUM > 1"}, 2},
                 {L"CopyFeatures_sample", {path(L"more"), trees}, 30}};
    for (const auto& each : cases) {
      int asked = 0, cancelled = 0;
      plant(trees);
      // Notes the number of the latest question and agrees to go on. Questions are numbered from
      // 1, so the comparison holds each time, and `asked` ends as their count.
      const auto all = make<AskedTracker>([&](int time) { return (asked = time) > 0; });
      ASSERT_OK(run(each.tool, each.values, all.get())) << told;
      for (int last = 1; last <= asked; ++last) {
        // Elsewhere the first question and the last three are enough: with 10 questions, these are
        // 1, 8, 9 and 10.
        if (!isFile && last != 1 && last < asked - 2) continue;  // each takes a second there
        plant(trees);
        // With `last` at 3, questions 1 and 2 are answered with yes, and the third and all later
        // ones with no.
        const auto some = make<AskedTracker>([&](int time) { return time < last; });
        const HRESULT hr = run(each.tool, each.values, some.get());
        // Both ends are right: a refusal that comes when the work is already done may leave it
        // done, but then the run must say S_OK and the rows must be those of the full result.
        EXPECT_TRUE(hr == S_OK || hr == E_ABORT) << told;
        EXPECT_EQ(rowsIn(trees), hr == S_OK ? each.rows : 5)
            << narrow(each.tool) << " " << narrow(trees) << ", question " << last << " of " << asked << "\n"
            << told;
        EXPECT_EQ(told.find("stays"), std::string::npos) << told;
        cancelled += hr == E_ABORT;
      }
      // A tool that took no notice of a refusal would pass all the checks above. So in a file more
      // than half of the questions must have led to a cancelled run, at least 6 of 10, and
      // elsewhere at least one.
      EXPECT_GT(cancelled, isFile ? asked / 2 : 0) << narrow(each.tool) << " " << narrow(trees);
    }
  }
}

// Each case ends a tool in another way and checks result, rows and message together. By these
// cases a run that ends well reports nothing, even when it was cancelled after its last step. One
// that fails or is cancelled reports what remains of its changes to things that were there before,
// but neither what it has undone nor an output of its own.
TEST_P(Endings, WhatStaysIsTold) {
  const std::wstring trees = path(L"trees");
  // Refuses at the first question. It is handed to single steps in place of the run's own tracker,
  // so a step can be cancelled while the run itself is not.
  const auto stop = make<AskedTracker>([](int) { return false; });
  const auto append = [&](const Work& work, ITrackCancel* cancel = nullptr) {
    return copyMore(work, valueOf(L"DEFeatureClass", trees.c_str()).get(), cancel);
  };
  // Writes past the tools' helpers, straight through a cursor. With `isUndone` the transaction
  // takes the sixth row away again, so that 5 rows are left and there is nothing to report.
  const auto insert = [&](bool isUndone) {
    ComPtr<IFeatureClass> table;
    ComPtr<IFeatureBuffer> row;
    ComPtr<IFeatureCursor> rows;
    ASSERT_OK(features->OpenFeatureClass(L"trees", table.out()));
    const auto transactions = query<IWorkspaceTransaction>(workspace);
    if (isUndone) transactions->StartTransaction();
    ASSERT_OK(table->CreateFeatureBuffer(row.out()));
    ASSERT_OK(table->Insert(VARIANT_TRUE, rows.out()));
    ASSERT_OK(rows->InsertFeature(row.get(), nullptr));
    if (isUndone) transactions->AbortTransaction();
  };
  const auto remove = [&] {
    ComPtr<IFeatureClass> table;
    ASSERT_OK(features->OpenFeatureClass(L"trees", table.out()));
    ASSERT_OK(query<IDataset>(table)->Delete());
  };
  const struct {
    const char* name;
    std::function<HRESULT(const Work&)> work;
    HRESULT result;
    // Counted from the five planted rows: 35 after an append, 6 after one insertion, -1 when the
    // table is gone.
    std::int32_t rows;
    bool isTold;
  } cases[] = {
      {"appends and fails", [&](const Work& work) { return append(work), E_FAIL; }, E_FAIL, 35, true},
      {"appends and complains",
       [&](const Work& work) { return append(work), work.messages->AddError(E_FAIL, L"Too dry."); }, E_FAIL,
       35, true},
      {"appends and is cancelled when it appends again",
       [&](const Work& work) { return append(work), append(work, stop.get()); }, E_ABORT, 35, true},
      {"is told to end, and ends well",
       [&](const Work& work) {
         append(work);
         work.cancel->Cancel();
         // The tool asks, throws the answer away and returns S_OK, yet the run has to end with
         // E_ABORT. What counts is that it was told to end: the next case cancels as well, but
         // nobody asks afterwards, and that run ends with S_OK.
         return GPFunctionBase::CheckTrackCancel(work.cancel, nullptr), S_OK;
       },
       E_ABORT, 35, true},
      {"has done all when it is cancelled",
       [&](const Work& work) { return append(work), work.cancel->Cancel(); }, S_OK, 35, false},
      {"is told to end, and has changed nothing",
       [&](const Work& work) {
         work.cancel->Cancel();
         // The same disregard of the answer, but without an append before it: the run is cancelled
         // all the same and has nothing to report.
         return GPFunctionBase::CheckTrackCancel(work.cancel, nullptr), S_OK;
       },
       E_ABORT, 5, false},
      {"writes by a cursor and fails", [&](const Work&) { return insert(false), E_FAIL; }, E_FAIL, 6, true},
      {"writes, undoes that and fails", [&](const Work&) { return insert(true), E_FAIL; }, E_FAIL, 5, false},
      {"deletes the table and fails", [&](const Work&) { return remove(), E_FAIL; }, E_FAIL, -1, true},
      {"deletes the table when it is cancelled",
       [&](const Work& work) { return remove(), work.cancel->Cancel(); }, S_OK, -1, false},
      {"appends, and is cancelled when it makes an output",
       [&](const Work& work) { return append(work), makeOutput(work, stop.get(), path(L"made")); }, E_ABORT,
       35, true},
      {"makes an output, and is cancelled at its end",
       [&](const Work& work) { return makeOutput(work, nullptr, path(L"made")), work.cancel->Cancel(); },
       S_OK, 5, false},
      {"makes an output in a folder, and fails",
       [&](const Work& work) { return makeOutput(work, nullptr, folder.file(L"made")), E_FAIL; }, E_FAIL, 5,
       false},
      {"makes an output, appends, and is cancelled at its end",
       [&](const Work& work) {
         // Nobody asks the tracker after Cancel, so the run ends well. Its append is then part of
         // the result and no leftover, and goes unreported.
         return makeOutput(work, nullptr, path(L"made")), append(work), work.cancel->Cancel();
       },
       S_OK, 35, false},
  };
  for (const auto& each : cases) {
    plant(trees);
    own = each.work;
    // A new one for each case, since several cases cancel theirs and the next has to begin
    // uncancelled.
    const auto cancel = create<ITrackCancel>(CLSID_TrackCancel);
    EXPECT_EQ(run(L"Own_endings", {}, cancel.get()), each.result) << each.name << "\n" << told;
    EXPECT_EQ(rowsIn(trees), each.rows) << each.name;
    EXPECT_EQ(told.find("stays") != std::string::npos, each.isTold) << each.name << "\n" << told;
  }
}

// The tool opens an edit session, deletes all rows and returns S_OK without ending the session.
// The run must turn this into a failure and bring the five rows back, both when it was alone and
// when the caller had a session open before.
TEST_P(Endings, AToolThatLeavesItsEditsOpenHasFailed) {
  const auto edit = query<IWorkspaceEdit>(workspace);
  for (const bool isWithin : {false, true}) {
    plant(path(L"trees"));
    ComPtr<ITable> trees;
    // Set to true beforehand, so that a call which left it untouched would fail the check.
    VARIANT_BOOL isEdited = VARIANT_TRUE;
    ASSERT_OK(features->OpenTable(L"trees", trees.out()));
    if (isWithin) edit->StartEditing(VARIANT_TRUE);
    own = [&](const Work& work) {
      EXPECT_OK(work.tool.SetupEditSession(query<IClass>(trees).get(), true));
      return trees->DeleteSearchedRows(nullptr);
    };
    EXPECT_EQ(run(L"Own_endings", {}), E_FAIL);
    EXPECT_NE(told.find("has not ended its edits"), std::string::npos) << told;
    if (isWithin) {
      // The caller saves its session here. Had the tool's deletion merely been left open in it, it
      // would be stored now, and the count below would find 0 rows instead of 5.
      EXPECT_OK(edit->StopEditing(VARIANT_TRUE));
    }
    EXPECT_OK(edit->IsBeingEdited(&isEdited));
    EXPECT_FALSE(isEdited);
    EXPECT_EQ(count(trees.get()), 5);
  }
}

// What the tools that it runs have left, and what it has made itself, in any order.
TEST_P(Endings, WhatInnerToolsLeaveIsTold) {
  const std::wstring made = path(L"made");
  std::vector<std::wstring> places = {path(L"trees")};
  if (kind() == Kind::file) places.insert(places.end(), {L"in_memory/trees", folder.file(L"trees.shp")});
  for (const std::wstring& trees : places) {
    const auto append = [&](const std::wstring& to) { run(L"Append_sample", {path(L"more"), to}); };
    const auto copy = [&](const std::wstring& to) { run(L"CopyFeatures_sample", {path(L"more"), to}); };
    // Opens by path, so it serves tables in memory and shapefiles too. A table that is not there
    // is no error, since `made` is cleared before each case whether or not it exists.
    const auto remove = [&](const std::wstring& place) {
      ComPtr<IUnknown> table;
      const KeptError quiet;
      create<IGPUtilities>(CLSID_GPUtilities)->OpenDatasetFromPath(place.c_str(), table.out());
      if (!table) return;
      EXPECT_OK(query<IDataset>(table)->Delete());
    };
    // Puts `steps` into `own`, runs the tool once more from within itself and restores the outer
    // function afterwards, so that calls can be nested or follow each other. `steps` is captured
    // by reference, which holds because the run is over before this returns.
    const auto runInner = [&](HRESULT result, const std::function<void(const Work&)>& steps) {
      const auto outer = std::exchange(own, [&](const Work& work) { return steps(work), result; });
      EXPECT_EQ(run(L"Own_endings", {}), result) << told;
      own = outer;
    };
    // Announces that the table is to be replaced as the tool's output. What is made there
    // afterwards gives way to the old table when the tool fails, so those cases expect 5 rows and
    // no report. An append from before the announcement is not covered: it remains, with 35 rows,
    // and is told.
    const auto makeRoom = [&](const Work& work) {
      EXPECT_OK(GPFunctionBase::DeleteOutput(
          query<IDataElement>(valueOf(L"DEFeatureClass", trees.c_str())).get(), VARIANT_TRUE,
          create<IGPUtilities>(CLSID_GPUtilities).get(), work.messages));
    };
    const struct {
      const char* name;
      std::function<void(const Work&)> steps;
      // 35 is the planted 5 with 30 appended, 30 a replaced table, and 60 a replaced one with 30
      // more appended. 5 means that the old table is there unchanged.
      std::int32_t rows;
      bool isTold;
    } cases[] = {
        {"appends", [&](const Work&) { append(trees); }, 35, true},
        {"replaces", [&](const Work&) { copy(trees); }, 30, true},
        {"appends and replaces", [&](const Work&) { append(trees), copy(trees); }, 30, true},
        {"replaces and appends", [&](const Work&) { copy(trees), append(trees); }, 60, true},
        {"deletes, and makes it anew", [&](const Work&) { remove(trees), copy(trees); }, 30, true},
        {"makes a new one, appends to that and replaces it",
         [&](const Work&) { copy(made), append(made), copy(made); }, 5, false},
        {"makes a new one, and appends", [&](const Work&) { copy(made), append(trees); }, 35, true},
        {"two tools further in",
         [&](const Work&) {
           // Both inner runs succeed and the outermost fails. It has to report what was done two
           // levels below it, as if it had replaced the table itself.
           runInner(S_OK, [&](const Work&) { runInner(S_OK, [&](const Work&) { copy(trees); }); });
         },
         30, true},
        {"by a tool that fails", [&](const Work&) { runInner(E_FAIL, [&](const Work&) { copy(trees); }); },
         30, true},
        {"a tool fails whose output it would be",
         [&](const Work&) { runInner(E_FAIL, [&](const Work& work) { makeOutput(work, nullptr, trees); }); },
         5, false},
        {"appends, and a tool fails whose output it would be",
         [&](const Work&) {
           // The failed inner tool gives back the table as it found it, which is with the 35 rows
           // of the append and not with the planted 5.
           append(trees), runInner(E_FAIL, [&](const Work& work) { makeOutput(work, nullptr, trees); });
         },
         35, true},
        {"is to replace it, and makes no more than room", makeRoom, 5, false},
        {"is to replace it, and appends to the new one",
         [&](const Work& work) { makeRoom(work), copy(trees), append(trees); }, 5, false},
        {"appends, and is to replace it then",
         [&](const Work& work) { append(trees), makeRoom(work), copy(trees); }, 35, true},
    };
    for (const auto& each : cases) {
      // Left over from an earlier case, `made` would be something that was there before, and
      // copying to it would count as a change to report.
      remove(made);
      plant(trees);
      // Each case ends with E_FAIL whatever its steps have returned, because a run that ends well
      // would report nothing.
      own = [&](const Work& work) { return each.steps(work), E_FAIL; };
      EXPECT_EQ(run(L"Own_endings", {}), E_FAIL) << each.name << "\n" << told;
      EXPECT_EQ(rowsIn(trees), each.rows) << each.name << " " << narrow(trees);
      EXPECT_EQ(told.find("stays") != std::string::npos, each.isTold)
          << each.name << " " << narrow(trees) << "\n"
          << told;
    }
  }
}

// Beside rows: what the database changes by itself, rasters, and what goes as a whole.
TEST_F(EndingsInAFile, ChangesOfEveryKindAreTold) {
  ComPtr<IRasterDataset> heights;
  ASSERT_OK(
      query<IRasterSaveAs>(relief())->SaveAs(L"heights", workspace.get(), L"FGDBR", nullptr, heights.out()));
  ComPtr<ITable> five;
  ASSERT_OK(features->OpenTable(L"five", five.out()));
  const auto makeGeodatabase = [&](const wchar_t* name) {
    EXPECT_OK(create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
                  ->Create(folder.file(L"").c_str(), name, nullptr, 0, nullptr));
  };
  const auto remove = [&](const wchar_t* name) {
    return create<IGPUtilities>(CLSID_GPUtilities)
        ->Delete(valueOf(L"DEFolder", folder.file(name).c_str()).get());
  };
  // These two are there before the tool runs, so deleting them has to be told. "own.gdb" below is
  // made and deleted within one run and is not.
  makeGeodatabase(L"old.gdb");
  std::filesystem::create_directory(folder.path() / "old");
  // The cases share `heights` and `five` and are not reset in between, so their order matters: the
  // raster is deleted after the cases that still need it.
  const struct {
    const char* name;
    std::function<HRESULT()> change;
    const char* told;  // empty for nothing
  } cases[] = {
      {"SQL that changes rows", [&] { return workspace->ExecuteSQL(L" update five SET NUM = 7"); },
       "What has been changed in 'city.gdb' stays."},
      {"SQL that sets something", [&] { return workspace->ExecuteSQL(L"PRAGMA cache_size = 1000"); }, ""},
      {"the system of a raster",
       [&] {
         return query<IDatasetSchemaEdit>(heights)->AlterSpatialReference(spatialReferenceOf(25833).get());
       },
       "What has been changed in 'heights' stays."},
      {"what follows from its cells",
       [&] { return query<IRasterStatisticsCompute>(heights)->Compute(1, 1, Variant(), nullptr); }, ""},
      {"a raster that goes", [&] { return query<IDataset>(heights)->Delete(); },
       "What has been changed in 'heights' stays."},
      {"rows that are not there",
       [&] {
         // Both calls succeed without finding a row. An attempt that changes nothing must not be
         // reported as a change.
         ComPtr<IRowBuffer> row;
         EXPECT_OK(five->CreateRowBuffer(row.out()));
         EXPECT_OK(five->UpdateSearchedRows(where(L"NUM = -1").get(), row.get()));
         return five->DeleteSearchedRows(where(L"NUM = -1").get());
       },
       ""},
      {"a table of its own that is renamed",
       [&] {
         // The run must still know the copy as its own under the new name, or emptying it would be
         // reported.
         ComPtr<IDataset> copy;
         EXPECT_OK(query<IDataset>(five)->Copy(L"mine", workspace.get(), copy.out()));
         EXPECT_OK(copy->Rename(L"still_mine"));
         return query<ITable>(copy)->DeleteSearchedRows(nullptr);
       },
       ""},
      {"a whole geodatabase", [&] { return remove(L"old.gdb"); },
       "What has been changed in 'old.gdb' stays."},
      {"a folder", [&] { return remove(L"old"); }, "What has been changed in 'old' stays."},
      {"a geodatabase of its own", [&] { return makeGeodatabase(L"own.gdb"), remove(L"own.gdb"); }, ""},
  };
  for (const auto& each : cases) {
    own = [&](const Work&) {
      EXPECT_OK(each.change()) << each.name;
      return E_FAIL;
    };
    EXPECT_EQ(run(L"Own_endings", {}), E_FAIL);
    EXPECT_EQ(told.find("stays") != std::string::npos, *each.told != 0) << each.name << "\n" << told;
    // An empty text is found in any string, so this line decides nothing for the quiet cases; the
    // one before it does.
    EXPECT_NE(told.find(each.told), std::string::npos) << each.name << "\n" << told;
  }
}

// Files know no transactions, and nobody could tell which rows are gone.
TEST_F(EndingsInAFile, ADeletionThatTheDiskRefusesLosesNoRow) {
  constexpr std::int32_t kRows = 500;
  const std::wstring trees = folder.file(L"trees.shp");
  createPoints(L"many", kRows);
  ASSERT_OK(run(L"CopyFeatures_sample", {path(L"many"), trees})) << told;
  // Measured on the full table, so that the limit below follows the size of the rows whatever
  // `kRows` is.
  const auto rows = std::filesystem::file_size(folder.path() / "trees.dbf");
  for (const wchar_t* which : {L"", L"NUM > 100"}) {
    {
      // The inner block ends this before the messages are checked and the rows are counted.
      const FullDisk full(rows / 2);
      // A failed HRESULT is negative, so any error will do here, but success will not.
      EXPECT_LT(run(L"DeleteFeatures_sample", {trees, which}), 0) << told;
    }
    EXPECT_EQ(told.find("stays"), std::string::npos) << told;
    EXPECT_EQ(rowsIn(trees), kRows) << told;
  }
}

// Others may work for hours on what is to be replaced.
class EndingsOnServer : public EndingsInAFile {
 protected:
  Kind kind() const override { return Kind::server; }
};
TEST_F(EndingsOnServer, WhoWaitsForOthersCanBeCancelled) {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::seconds kPatience(1), kMost(15);
  plant(path(L"trees"));
  // Deletes no row, but its transaction remains open on the table, and the tool that wants to
  // replace the table has to wait for it.
  BusyClient other(*onServer, "BEGIN; DELETE FROM trees WHERE false");
  const auto begin = Clock::now();
  // Agrees to go on for one second and refuses from then on. The tool must therefore keep asking
  // while it waits, or it would not end within the 15 seconds allowed below.
  const auto cancel = make<AskedTracker>([&](int) { return Clock::now() < begin + kPatience; });
  EXPECT_EQ(run(L"CopyFeatures_sample", {path(L"more"), path(L"trees")}, cancel.get()), E_ABORT) << told;
  EXPECT_LT(Clock::now() - begin, kMost) << told;
  other.end();
  // The five old rows, not the 30 of "more": the cancelled replacement has left the table as it
  // was.
  EXPECT_EQ(rowsIn(path(L"trees")), 5);
}

}  // namespace
}  // namespace qiro::test
