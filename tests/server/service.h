// What tests of services share: the client's side, which sends values, and the host's side, which runs a tool
// with them and answers. Between the two are bytes.
#pragma once

#include "platform/com/createinstance.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/utilities.h"
#include "platform/os/files.h"
#include "qiro/server/clientvalues.h"
#include "qiro/server/toolvalues.h"
#include "tests/support/geodatabase.h"
#include "tests/support/storedform.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {

struct Result final : Object<IGPResult> {
  ComPtr<IGPValues> values;
  HRESULT get_Values(IGPValues** out) override { return values.copyTo(out); }
};

struct Options final : Object<IGPResultOptions2> {
  qiroGDSTransportType transport = qiroGDSTransportTypeEmbedded;
  std::wstring format;
  HRESULT get_DensifyFeatures(VARIANT_BOOL* densify) override { return answerValue(VARIANT_FALSE, densify); }
  HRESULT get_TransportType(qiroGDSTransportType* type) override { return answerValue(transport, type); }
  HRESULT get_OutputSpatialReference(ISpatialReference** out) override { return *out = nullptr, S_OK; }
  HRESULT get_Format(BSTR* name) override { return answerText(format, name); }
  HRESULT get_FormatProperties(IPropertySet** properties) override { return *properties = nullptr, S_OK; }
};

class ServiceTest : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    for (const wchar_t* const name : {L"client", L"jobs/j1/scratch", L"output"})
      CreateDirectories(folder.file(name));
    create<IGeoprocessorFactory>(CLSID_SharedGeoProcessor)->GetGeoprocessor(geoprocessor.out());
    ASSERT_TRUE(geoprocessor);
    setScratch(folder.file(L"jobs/j1/scratch"));
  }
  void TearDown() override { setScratch(L""); }
  void setScratch(const std::wstring& path) {
    ComPtr<IGPEnvironmentManager> environments;
    ComPtr<IGPEnvironment> setting;
    geoprocessor->get_EnvironmentManager(environments.out());
    environments->FindEnvironment(L"scratchWorkspace", setting.out());
    ASSERT_TRUE(setting);
    environments->SetEnvironmentValue(setting.get(), Variant(path.c_str()));
  }
  // What goes over the network is bytes.
  static ComPtr<IGPValues> sent(const ComPtr<IGPValues>& values) {
    const auto received = create<IGPValues>(CLSID_GPValues);
    std::int32_t count = 0;
    values->get_Count(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IGPValue> value;
      values->get_Element(i, value.out());
      const auto copy = query<IGPValue>(fromStoredForm(storedForm(value.get())));
      EXPECT_TRUE(copy || !value) << i;
      received->Add(copy.get());
    }
    return received;
  }
  static ComPtr<IGPValue> localValue(const std::wstring& text, IGPDataType* type) {
    ComPtr<IGPValue> value;
    EXPECT_OK(create<IGPUtilities>(CLSID_GPUtilities)->MakeValueForType(text.c_str(), type, value.out()));
    return value;
  }
  // As the client that has the data.
  ComPtr<IGPValues> inputs(const std::vector<const wchar_t*>& types, const std::vector<std::wstring>& texts) {
    const auto values = create<IGPValues>(CLSID_GPValues);
    BString scratch(folder.file(L"client").c_str());
    for (std::size_t i = 0; i < texts.size(); ++i) {
      const auto type = dataTypeByName(types[i]);
      ComPtr<IGPValue> local, transport;
      if (!texts[i].empty()) local = localValue(texts[i], type.get());
      EXPECT_OK(GPServerUtil::ConvertInputValue(type.get(), local.get(), nullptr, scratch, transport.out()));
      values->Add(transport ? transport.get() : local.get());
    }
    return values;
  }
  // As the host.
  HRESULT run(const wchar_t* name, const ComPtr<IGPValues>& values, IGPResultOptions2* options,
              ComPtr<IGPValues>& results) {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    const auto result = make<Result>();
    ComPtr<IGPTool> tool;
    ComPtr<IGeoProcessorResult> ran;
    String jobUrl = L"https://host/jobs", jobs = folder.file(L"jobs"), outputUrl = L"https://host/output",
           output = folder.file(L"output");
    RETURN_IF_FAILED(geoprocessor->FindTool(name, tool.out()));
    RETURN_IF_FAILED(process->putref_Tool(tool.get()));
    RETURN_IF_FAILED(GPServerUtil::SetInputValues(process.get(), values.get()));
    RETURN_IF_FAILED(geoprocessor->Run(process.get(), nullptr, nullptr, VARIANT_FALSE, ran.out()));
    RETURN_IF_FAILED(GPServerUtil::GetReturnValues(process.get(), nullptr, nullptr, options, 1000, nullptr,
                                                   result->values.out()));
    RETURN_IF_FAILED(
        GPServerUtil::ApplyOptions(L"j1", result.get(), options, jobUrl, jobs, outputUrl, output, execution));
    return results = result->values, S_OK;
  }

  ComPtr<IGeoProcessorImpl> geoprocessor;
  qiroExecutionType execution = qiroExecutionJob;  // else results go into the folder that all requests share
};

}  // namespace qiro::test
