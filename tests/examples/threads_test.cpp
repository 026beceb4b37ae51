// Tools that run in several threads at once, each with objects of its own, on the same data.
#include <thread>

#include "platform/com/variantarray.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/scriptobject.h"
#include "qiro/support/latebound.h"
#include "tests/support/geodatabase.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// Runs the sample tools from four threads at once and counts rows or failures to see that they do
// not get in each other's way. Each thread makes its own geoprocessor objects, while the
// geodatabase is shared. One test gives every thread a table of its own but a common shapefile to
// append to; the other lets all threads overwrite the same output. Threads are joined before
// results are counted.
class ToolsAtOnce : public Geodatabase {
 protected:
  static constexpr int kThreads = 4, kRounds = 4, kPlaces = 6;

  std::wstring inCity(const std::wstring& name) const { return folder.file(L"city.gdb/" + name); }

  // Copies into a geodatabase that all share, appends to a shapefile that all share, reads by script.
  void work(int thread) const {
    const auto geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
    geoprocessor->SetEnvironment(L"workspace", Variant(folder.file(L"city.gdb").c_str()));
    // Each round copies onto the table that the round before has left.
    geoprocessor->put_OverwriteOutput(VARIANT_TRUE);
    const auto run = [&](const wchar_t* tool, std::initializer_list<std::wstring> values) {
      const auto list = create<IVariantArray>(CLSID_VariantArray);
      for (const std::wstring& value : values) list->Add(Variant(value.c_str()));
      ComPtr<IGeoProcessorResult> result;
      ComPtr<IGPMessages> messages;
      const HRESULT hr = geoprocessor->Execute(tool, list.get(), nullptr, result.out());
      if (result) result->get_Messages(messages.out());
      EXPECT_OK(hr) << narrow(tool) << " " << narrow(summaryOf(messages.get(), 1).view());
    };
    LateBound script(create<IDispatch>(CLSID_GeoprocessorObject));
    script.put(L"workspace", folder.file(L"city.gdb").c_str());
    // One name for each thread, own0 to own3, so the copies share the geodatabase but no table.
    const std::wstring own = L"own" + std::to_wstring(thread);
    for (int round = 0; round < kRounds; ++round) {
      run(L"CopyFeatures_sample", {L"places", own});
      // Three of the six places stay, which both the cursor below and the total in the test count
      // on.
      run(L"DeleteFeatures_sample", {own, L"NUM > 2"});
      run(L"Append_sample", {own, folder.file(L"all.shp")});
      Variant rows, row;
      int seen = 0;
      EXPECT_OK(script.call(L"SearchCursor", {own.c_str(), L"NUM >= 0", L"", L"", L"NUM D"}, rows));
      // Ends at the first call that fails or returns no row object.
      for (LateBound list(rows); list.call(L"Next", {}, row) == S_OK && row.isObject();) ++seen;
      EXPECT_EQ(seen, 3);
    }
  }
};

TEST_F(ToolsAtOnce, DoNotDisturbEachOther) {
  createPoints(L"places", kPlaces);
  LateBound script(create<IDispatch>(CLSID_GeoprocessorObject));
  Variant answer;
  // Makes the shapefile that the threads append to, already holding the six places.
  ASSERT_OK(script.call(L"CopyFeatures_sample", {inCity(L"places").c_str(), folder.file(L"all.shp").c_str()},
                        answer));
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i) threads.emplace_back([this, i] { work(i); });
  for (std::thread& thread : threads) thread.join();
  ComPtr<IUnknown> all;
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ASSERT_OK(utilities->OpenDatasetFromPath(folder.file(L"all.shp").c_str(), all.out()));
  // 6 + 4 * 4 * 3 = 54; an append that got lost would leave fewer.
  EXPECT_EQ(count(query<ITable>(all).get()), kPlaces + kThreads * kRounds * 3);
}

// Whoever looks at the place while another one's output gets there finds it free, taken or changing.
TEST_F(ToolsAtOnce, ReplaceOneOutputInTurn) {
  createPoints(L"places", kPlaces);
  for (const std::wstring& output : {std::wstring(L"in_memory/one"), inCity(L"one")}) {
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; ++i)
      threads.emplace_back([&] {
        LateBound script(create<IDispatch>(CLSID_GeoprocessorObject));
        Variant answer;
        script.put(L"OverwriteOutput", true);
        // A failure in one thread ends the others too, since HasFailure looks at the whole test.
        for (int round = 0; round < 20 && !HasFailure(); ++round)
          EXPECT_OK(script.call(L"CopyFeatures_sample", {inCity(L"places").c_str(), output.c_str()}, answer))
              << narrow(script.thrown().view());
      });
    // The threads hold output by reference, so they must end before the loop moves on.
    for (std::thread& thread : threads) thread.join();
  }
}

}  // namespace
}  // namespace qiro::test
