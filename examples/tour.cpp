// The tour: lists the sample toolbox, runs its tools on real data, and shows how a wrong value and a
// cancelled run end.
//
//   tour DATA RESULTS     the folder of the sample data, and one for the results
#include <cstdio>

#include "platform/com/createinstance.h"
#include "platform/com/variantarray.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/geoprocessor.h"
#include "platform/os/files.h"
#include "platform/text/stringarray.h"
#include "platform/text/variantvalue.h"

using namespace qiro;

namespace {

void print(const String& text) { std::printf("%s\n", toUtf8(text.view()).c_str()); }
void printTitle(const String& title) { print(L"\n== " + title); }

void printMessages(IGeoProcessorResult* result) {
  ComPtr<IGPMessages> messages;
  std::int32_t count = 0;
  if (result) result->get_Messages(messages.out());
  if (messages) messages->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPMessage> message;
    BString text;
    std::int32_t code = 0;
    VARIANT_BOOL error = VARIANT_FALSE;
    messages->get_Message(i, message.out());
    message->get_Description(text.out());
    message->get_ErrorCode(&code);
    message->IsError(&error);
    const String mark = !error ? L"" : code > 0 ? String::formatted(L"ERROR %06d: ", code) : L"ERROR: ";
    print(L"  " + mark + text.c_str());
  }
}

HRESULT run(IGeoProcessor* geoprocessor, const wchar_t* tool, std::initializer_list<String> values,
            ITrackCancel* cancel = nullptr) {
  const auto list = create<IVariantArray>(CLSID_VariantArray);
  String call(tool);
  for (const String& value : values) {
    list->Add(Variant(value));
    call += L" " + value;
  }
  printTitle(call);
  ComPtr<IGeoProcessorResult> result;
  const HRESULT hr = geoprocessor->Execute(tool, list.get(), cancel, result.out());
  printMessages(result.get());
  return hr;
}

void listTools(IGeoProcessorImpl* geoprocessor) {
  BString names;
  printTitle(L"The tools of the sample toolbox");
  geoprocessor->ListTools(L"*_sample", names.out());
  for (const String& name : DelimitedList(names.view(), L',')) {
    BString usage;
    geoprocessor->GetToolUsage(name, usage.out());
    print(L"  " + String(usage.c_str()));
  }
}

bool expect(bool fulfilled, const char* what) {
  if (!fulfilled) std::fprintf(stderr, "The tour did not go as it should: %s\n", what);
  return fulfilled;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 3) return std::fprintf(stderr, "usage: tour DATA RESULTS\n"), 2;
  const String data(fromUtf8(argv[1]).c_str()), results(fromUtf8(argv[2]).c_str());
  const auto geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
  const auto geodatabases = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
  if (!expect(geoprocessor && geodatabases, "the framework is not there")) return 1;
  listTools(query<IGeoProcessorImpl>(geoprocessor).get());

  if (!expect(SUCCEEDED(geodatabases->Create(results, L"tour", nullptr, 0, nullptr)), "no geodatabase"))
    return 1;
  geoprocessor->SetEnvironment(L"workspace", Variant(results + L"/tour.gdb"));
  geoprocessor->put_OverwriteOutput(VARIANT_TRUE);
  const String countries = data + L"/africa.gpkg/countries";

  bool good = expect(run(geoprocessor.get(), L"DescribeDataset_sample", {countries}) == S_OK, "describe");
  good &= expect(run(geoprocessor.get(), L"CountFeatures_sample",
                     {countries, L"landlocked", L"landlocked_count"}) == S_OK,
                 "count");
  good &= expect(FAILED(run(geoprocessor.get(), L"CountFeatures_sample", {countries, L"colour", L"colours"})),
                 "a field that does not exist was accepted");

  // Into a system where areas are true, some of them together, and a few away again.
  geoprocessor->SetEnvironment(L"outputCoordinateSystem", Variant(L"6933"));
  const struct {
    const wchar_t* tool;
    std::initializer_list<String> values;
  } copies[] = {
      {L"CopyFeatures_sample", {countries, L"inland", L"landlocked = 1"}},
      {L"CopyFeatures_sample", {countries, L"large", L"landlocked = 0 AND area_km2 > 1000000"}},
      {L"Append_sample", {L"inland", L"large"}},
      {L"DeleteFeatures_sample", {L"large", L"area_km2 < 100000"}},
      {L"DescribeDataset_sample", {L"large"}},
  };
  for (const auto& [tool, values] : copies)
    good &= expect(run(geoprocessor.get(), tool, values) == S_OK, "copies");

  const auto cancel = create<ITrackCancel>(CLSID_TrackCancel);
  cancel->Cancel();
  good &= expect(run(geoprocessor.get(), L"CountFeatures_sample", {countries, L"name", L"names"},
                     cancel.get()) == E_ABORT,
                 "a cancelled run went on");
  return good ? 0 : 1;
}
