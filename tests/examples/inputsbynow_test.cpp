// Data changes after a call was made of it: others add rows and columns, a raster is delivered anew. Who runs the call
// again, or the model that was stored with it, gets what is there by then, as a script does.
#include <functional>

#include "platform/carto/layer.h"
#include "platform/com/variantarray.h"
#include "platform/geodatabase/cursor.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/result.h"
#include "platform/gp/tooledit.h"
#include "tests/support/rasters.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

using Values = std::vector<std::pair<const wchar_t*, ComPtr<IGPValue>>>;
// A tool and its parameters by name, not yet bound to a process. The pointers own nothing, so they
// have to point to literals; the values are shared and keep what was learnt when they were made.
struct Call {
  const wchar_t* tool;
  Values values;
};

// Gives the tests two ways to keep a call while its data changes: as processes held in memory
// (processOf, runHeld) or as steps of a model in a toolbox file (store, runStored). Both write the
// table told, which is read back afterwards. The tests run for every kind of geodatabase.
class InputsByNow : public OfEveryKind<Geodatabase> {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    ComPtr<IWorkspace> toolboxes;
    ASSERT_OK(create<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory)
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, rasters.out()));
    ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, toolboxes.out()));
    // Both names are needed later: Runs is the file that runStored adds, and runs is the alias in
    // Chain_runs.
    ASSERT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(L"Runs", L"runs", toolbox.out()));
    // Cases run their calls twice into the same table, so the second run has to replace the first.
    ASSERT_OK(geoprocessor->put_OverwriteOutput(VARIANT_TRUE));
  }

  // Areas beside each other, the first one over the west of all rasters.
  void addZones(const wchar_t* name, int first, int count) {
    ComPtr<ITable> zones;
    ASSERT_OK(features->OpenTable(name, zones.out()));
    for (int i = first; i < first + count; ++i) {
      ComPtr<IRow> zone;
      ASSERT_OK(zones->CreateRow(zone.out()));
      setValue(zone.get(), L"NUM", Variant(i));
      // Zone i starts 300 m further east than the one before, which is ten cells of 30 m. Its 10
      // km from south to north exceed the tallest raster here, 80 rows or 2400 m, so a zone counts
      // ten cells for each row of the raster: 400 for 40 rows.
      const double west = 500000 + 300 * i;
      query<IFeature>(zone)->putref_Shape(
          makeGeometry(Shape::envelope({west, 5390000, west + 300, 5400000}), spatialReferenceOf(32633).get())
              .get());
      ASSERT_OK(zone->Store());
    }
  }
  void makeZones(const wchar_t* name, int first = 0) {
    ComPtr<IFeatureClass> zones;
    const auto fields =
        makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPolygon, 32633),
                    makeField(L"NUM", qiroFieldTypeInteger)});
    ASSERT_OK(features->CreateFeatureClass(name, fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape", L"",
                                           zones.out()));
    addZones(name, first, 1);
  }
  // The zones get their kinds in the order of the cursor, from 7 up. The cases that use it have a
  // single zone, so 7 is the one value to expect.
  void addKinds() {
    ComPtr<ITable> zones;
    ComPtr<ICursor> cursor;
    ComPtr<IRow> zone;
    ASSERT_OK(features->OpenTable(L"zones", zones.out()));
    ASSERT_OK(zones->AddField(makeField(L"KIND", qiroFieldTypeInteger).get()));
    ASSERT_OK(zones->Update(nullptr, VARIANT_FALSE, cursor.out()));
    for (int kind = 7; cursor->NextRow(zone.out()) == S_OK; ++kind) {
      setValue(zone.get(), L"KIND", Variant(kind));
      ASSERT_OK(cursor->UpdateRow(zone.get()));
    }
  }
  // Of cells of 30 m.
  void saveRaster(std::int32_t columns, std::int32_t rows) {
    ComPtr<IRasterDataset> saved;
    // The old file goes first, so the raster is a new one under the same path; on the first call
    // there is nothing to remove, which is no error. Without a hole every cell has a value and
    // counts.
    std::filesystem::remove(folder.path() / "heights.tif");
    ASSERT_OK(query<IRasterSaveAs>(relief({.columns = columns, .rows = rows, .withHole = false}))
                  ->SaveAs(L"heights.tif", rasters.get(), L"TIFF", nullptr, saved.out()));
  }

  // As programs make them, with all that is known of the data.
  ComPtr<IGPValue> made(const wchar_t* type, const std::wstring& text) const {
    ComPtr<IGPValue> value;
    EXPECT_OK(create<IGPUtilities>(CLSID_GPUtilities)
                  ->MakeValueForType(text.c_str(), dataTypeByName(type).get(), value.out()));
    return value;
  }
  // The value is made from a layer object and not from a path, so later rows have to be seen
  // through a feature class that was opened before they came.
  ComPtr<IGPValue> layerOf(const wchar_t* name) const {
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    ComPtr<IFeatureClass> shown;
    ComPtr<IGPValue> value;
    EXPECT_OK(features->OpenFeatureClass(name, shown.out()));
    EXPECT_OK(layer->putref_FeatureClass(shown.get()));
    EXPECT_OK(query<ILayer>(layer)->put_Name(L"shown"));
    EXPECT_OK(create<IGPLayerObjects>(CLSID_GPUtilities)
                  ->MakeValueOfLayer(query<IUnknown>(layer).get(), value.out()));
    return value;
  }
  // The zones are passed in so that a path and a layer object can take the same place. The field
  // is given by its name, which lets a call be made before the column exists.
  Call zoneTable(const ComPtr<IGPValue>& zones, const wchar_t* field = L"NUM") const {
    return {L"ZoneTable_raster",
            {{L"in_zone_data", zones},
             {L"zone_field", valueOf(L"Field", field)},
             {L"in_value_raster", made(L"DERasterDataset", folder.file(L"heights.tif"))},
             {L"out_table", valueOf(L"DETable", path(L"told").c_str())}}};
  }

  ComPtr<IMdProcess> processOf(const Call& call) const {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    ComPtr<IGPTool> tool;
    EXPECT_OK(query<IGeoProcessorImpl>(geoprocessor)->FindTool(call.tool, tool.out()));
    EXPECT_OK(process->putref_Tool(tool.get()));
    for (const auto& [name, value] : call.values)
      EXPECT_OK(process->PutValue(name, value.get())) << narrow(name);
    return process;
  }
  void store(const std::vector<ComPtr<IMdProcess>>& steps) const {
    ComPtr<IGPTool> tool;
    ComPtr<IToolModel> model;
    // The model of the case before has the same name and has to go first; on the first call there
    // is none to open.
    if (toolbox->OpenTool(L"Chain", tool.out()) == S_OK && tool) toolbox->DeleteTool(tool.get());
    ASSERT_OK(toolbox->CreateTool(qiroGPToolKindModel, L"Chain", L"", L"", L"", nullptr, tool.out()));
    ASSERT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
    for (const auto& step : steps) ASSERT_OK(query<IToolModelEdit>(model)->AddProcess(step.get()));
    // The model is put back into the tool once its steps are in, and Store comes last, since
    // runStored reads the toolbox from its file.
    ASSERT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
    ASSERT_OK(tool->Store());
  }
  // Empty means success, which is what the tests compare with. A failure is told by the messages
  // of the result, or by the pending error if there is no result to ask; the full stop keeps
  // several reasons apart in runHeld.
  static std::string whyNot(HRESULT hr, const ComPtr<IGeoProcessorResult>& result) {
    ComPtr<IGPMessages> messages;
    BString told;
    if (SUCCEEDED(hr)) return "";
    if (!result || FAILED(result->get_Messages(messages.out()))) return pendingError();
    query<IGPMessage>(messages)->get_Description(told.out());
    return narrow(told.view()) + ". ";
  }
  // By itself, whether it may change the values or not.
  static void expectValid(const std::vector<ComPtr<IMdProcess>>& calls) {
    // VARIANT_FALSE goes first over all calls, so they are checked with their values as they are
    // before a validation that may change them.
    for (const VARIANT_BOOL updatesValues : {VARIANT_FALSE, VARIANT_TRUE})
      for (const auto& call : calls) {
        ComPtr<IGPMessages> found;
        BString told;
        std::int32_t severity = 0;
        ASSERT_OK(query<IMdProcessElement>(call)->Validate(updatesValues, nullptr, found.out()));
        found->get_MaxSeverity(&severity), query<IGPMessage>(found)->get_Description(told.out());
        // Severities below 2 are messages and warnings, which do not stop a call.
        EXPECT_LT(severity, 2) << narrow(told.view());
      }
  }
  // Runs the calls in their order and goes on after a failure, so the text collects the reasons of
  // all that failed.
  std::string runHeld(const std::vector<ComPtr<IMdProcess>>& calls) const {
    std::string told;
    for (const auto& call : calls) {
      ComPtr<IGeoProcessorResult> result;
      const HRESULT hr = query<IGeoProcessorImpl>(geoprocessor)
                             ->Run(call.get(), nullptr, nullptr, VARIANT_FALSE, result.out());
      told += whyNot(hr, result);
    }
    return told;
  }
  std::string runStored() const {
    // A new geoprocessor for every run takes the model from the file, so nothing that an earlier
    // run learnt in memory can help it. It needs its own overwrite setting.
    const auto reader = create<IGeoProcessor>(CLSID_GeoProcessor);
    ComPtr<IGeoProcessorResult> result;
    reader->put_OverwriteOutput(VARIANT_TRUE);
    EXPECT_OK(query<IGeoProcessorImpl>(reader)->AddToolboxFile(folder.file(L"Runs.tbx").c_str()));
    const HRESULT hr = reader->Execute(L"Chain_runs", nullptr, nullptr, result.out());
    return whyNot(hr, result);
  }
  // The numbers of the table that the calls have made.
  std::string told(const wchar_t* field) const {
    ComPtr<ITable> table;
    return FAILED(features->OpenTable(L"told", table.out())) ? pendingError() : valuesOf(table.get(), field);
  }

  ComPtr<IWorkspace> rasters;
  ComPtr<IGPToolbox> toolbox;
  // Kept for the whole test, so held calls run again in the same geoprocessor that ran them
  // before.
  ComPtr<IGeoProcessor> geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
};
INSTANTIATE_FOR_KINDS(InputsByNow);

TEST_P(InputsByNow, AreReadByCallsThatAreOlder) {
  // Makes a new value at every call, so two steps that name the same zones share no object and one
  // cannot bring the other up to date.
  const auto ofPath = [&] { return made(L"GPFeatureLayer", path(L"zones")); };
  const struct {
    const char* name;
    // A function and not a list, because the values must be made after the case has built its data
    // and before that data changes.
    std::function<std::vector<Call>()> calls;
    std::function<void()> change;
    const wchar_t* field;  // of the table that is made
    // No text in before means that the first run has to fail, as the column KIND is not there yet.
    const char *before, *after;
  } cases[] = {
      {"others add zones", [&] { return std::vector{zoneTable(ofPath())}; },
       [&] { addZones(L"zones", 1, 2); }, L"Count", "400", "400 400 400"},
      {"the step before adds zones",
       [&] {
         // Append first copies zone 1 into zones, which held zone 0: two counts of 400. After the
         // change, more holds zones 1 and 2, and the second run appends both. Zone 1 is then there
         // twice with the same number and area, so the table still has three rows of 400.
         return std::vector<Call>{
             {L"Append_sample",
              {{L"in_features", made(L"GPFeatureLayer", path(L"more"))}, {L"target", ofPath()}}},
             zoneTable(ofPath())};
       },
       [&] { addZones(L"more", 2, 1); }, L"Count", "400 400", "400 400 400"},
      {"a layer's object", [&] { return std::vector{zoneTable(layerOf(L"zones"))}; },
       [&] { addZones(L"zones", 1, 2); }, L"Count", "400", "400 400 400"},
      {"a smaller raster", [&] { return std::vector{zoneTable(ofPath())}; }, [&] { saveRaster(60, 20); },
       L"Count", "400", "200"},
      {"a larger raster", [&] { return std::vector{zoneTable(ofPath())}; }, [&] { saveRaster(90, 80); },
       L"Count", "400", "800"},
      {"zones by a new column", [&] { return std::vector{zoneTable(ofPath(), L"KIND")}; },
       [&] { addKinds(); }, L"KIND", nullptr, "7"},
      {"counted by a new column",
       [&] {
         return std::vector<Call>{{L"CountFeatures_sample",
                                   {{L"in_features", ofPath()},
                                    {L"field", valueOf(L"Field", L"KIND")},
                                    {L"out_table", valueOf(L"DETable", path(L"told").c_str())}}}};
       },
       [&] { addKinds(); }, L"VALUE", nullptr, "7"},
  };
  for (const bool isStored : {false, true})
    for (const auto& each : cases) {
      SCOPED_TRACE(std::string(each.name) + (isStored ? ", a stored model" : ", calls that are held"));
      for (const wchar_t* const old : {L"zones", L"more"}) {
        ComPtr<ITable> table;
        if (features->OpenTable(old, table.out()) == S_OK) query<IDataset>(table)->Delete();
      }
      // In the first turn the tables do not exist, and the error of opening them is fetched here,
      // so that it is not taken for the reason of a later failure.
      pendingError();
      makeZones(L"zones"), makeZones(L"more", 1);
      // Every case starts from 40 rows, 10 * 40 = 400 cells a zone; the 20 and 80 rows of the
      // raster cases give 200 and 800.
      saveRaster(60, 40);
      std::vector<ComPtr<IMdProcess>> held;
      // The processes are built once, before the change, and both runs use them or the model
      // stored from them; building them again would hide values that have grown old.
      for (const Call& call : each.calls()) held.push_back(processOf(call));
      if (isStored) store(held);
      const auto run = [&] { return isStored ? runStored() : runHeld(held); };
      if (each.before) {
        EXPECT_EQ(run(), "");
        EXPECT_EQ(told(each.field), each.before);
      } else {
        EXPECT_NE(run(), "");
      }
      each.change();
      // Checked after the change and before the second run, so that the validation meets the old
      // values and not those a run has renewed.
      if (!isStored) expectValid(held);
      EXPECT_EQ(run(), "");
      EXPECT_EQ(told(each.field), each.after);
    }
}

}  // namespace
}  // namespace qiro::test
