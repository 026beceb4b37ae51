// An installed toolbox for the tests of stored tools: "Town Tools", with the tool "Grow". It makes a number
// larger and tells how many features of an optional layer there are.
#pragma once

#include <fstream>
#include <functional>
#include <future>

#include "platform/gp/geoprocessor.h"
#include "platform/gp/utilities.h"
#include "platform/os/files.h"
#include "tests/support/geodatabase.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {

// One class serves both tools. The name given at construction settles which parameters are
// declared, while Execute is the same for both.
class Grow final : public Object<GPFunctionBase> {
 public:
  explicit Grow(CLSID toolbox, const wchar_t* name = L"Grow")
      : Object(name, toolbox), searches_(String(name) == String(L"Search")) {}
  HRESULT get_ParameterInfo(IArray** out) override {
    constexpr auto derived = qiroGPParameterTypeDerived;
    constexpr auto output = qiroGPParameterDirectionOutput;
    const auto layer = valueOf(L"GPFeatureLayer", searches_ ? L"/nowhere/roads.shp" : nullptr);
    const auto all =
        arrayOf<IGPParameter>({parameterOf(L"number", L"GPDouble", nullptr),
                               parameterOf(L"layer", L"GPFeatureLayer", layer, qiroGPParameterTypeOptional),
                               parameterOf(L"larger", L"GPDouble", nullptr, derived, output)});
    // Comes last, so that the indexes 0 and 2 used by Execute hold for both tools.
    if (searches_) all->Add(parameterOf(L"told", L"GPString", nullptr, derived, output).get());
    return all.copyTo(out);
  }
  HRESULT UpdateParameters(IArray* values, IGPEnvironmentManager*) override {
    return update ? update(values) : S_OK;
  }
  HRESULT Execute(IArray* values, ITrackCancel*, IGPEnvironmentManager*, IGPMessages* messages) override {
    double number = 0;
    // Holds the run until the test fulfils its promise. A default-made future is not valid and
    // holds nothing up.
    if (mayEnd.valid()) mayEnd.wait();
    GetDoubleValue(values, 0, &number);
    messages->AddWarning(L"It may grow further.");
    // Index 2 is `larger`. The sum travels as text with the six digits of %g: 2.5 becomes "3.5".
    return PackGPValue(valueOf(L"GPDouble", String::formatted(L"%g", number + 1)).get(), values, 2);
  }

  // Static, because GetFunction makes a new Grow for each request and a test has no hold on it.
  // What one test sets stays for the next until it is reset.
  static inline std::shared_future<void> mayEnd;         // of all runs; none for most tests
  static inline std::function<HRESULT(IArray*)> update;  // none for most tests

 private:
  const bool searches_;
};

// The id is a template argument, so that one class can stand for several toolboxes.
template <const CLSID& kToolbox>
class TownTools final : public Object<IGPFunctionFactory> {
 public:
  HRESULT get_CLSID(CLSID* classId) override { return *classId = kToolbox, S_OK; }
  HRESULT get_Name(BSTR* name) override { return answerText(L"Town Tools", name); }
  HRESULT get_Alias(BSTR* alias) override {
    // Toolboxes whose ids differ in the first field get different aliases: 00000001 gives "town1".
    return answerText(String::formatted(L"town%x", kToolbox.Data1).view(), alias);
  }
  // Looks names up without regard to case and passes on `own`, so the tool bears the listed
  // spelling. An unknown name gives S_FALSE with a null function, which SUCCEEDED still counts as
  // success.
  HRESULT GetFunction(const wchar_t* name, IGPFunction** function) override {
    *function = nullptr;
    for (const wchar_t* const own : {L"Grow", L"Search"})
      if (String(name).CompareNoCase(own) == 0)
        return ComPtr<IGPFunction>(make<Grow>(kToolbox, own)).copyTo(function);
    return S_FALSE;
  }
  // Does not check the name, so it also makes names for tools that GetFunction would not find.
  HRESULT GetFunctionName(const wchar_t* name, IGPName** functionName) override {
    const auto made = create<IGPName>(CLSID_GPFunctionName);
    made->put_Name(name);
    made->putref_Factory(this);
    return made.copyTo(functionName);
  }
  // Lists Grow alone. Search must be asked for by name.
  HRESULT GetFunctionNames(IArray** names) override {
    ComPtr<IGPName> name;
    GetFunctionName(L"Grow", name.out());
    return arrayOf<IGPName>({name}).copyTo(names);
  }
};

inline constexpr CLSID kTownTools = "{00000001-58C7-4E0C-8A5B-53B6A0D7C9A1}"_guid;

inline ComPtr<IToolboxWorkspace> toolboxesIn(const std::wstring& folder) {
  ComPtr<IWorkspace> workspace;
  // Only records a failure, since the fatal ASSERT forms cannot stand in a function that returns a
  // value.
  EXPECT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                ->OpenFromFile(folder.c_str(), 0, workspace.out()));
  return query<IToolboxWorkspace>(workspace);
}

// NAME.tbx with a tool that stands for "Grow".
inline ComPtr<IGPToolbox> toolboxWith(const std::wstring& folder, const wchar_t* name, const wchar_t* tool,
                                      const CLSID& installed = kTownTools) {
  ComPtr<IGPToolbox> toolbox;
  EXPECT_OK(toolboxesIn(folder)->CreateToolbox(name, L"mine", toolbox.out()));
  EXPECT_OK(toolbox->CreateTool(qiroGPToolKindFunction, tool, nullptr, L"Adds one", L"",
                                make<Grow>(installed).get(), nullptr));
  return toolbox;
}

// Without waiting for the disk, for tests that write many.
inline void writeQuickly(const std::wstring& path, const std::string& bytes) {
  // The stream is a temporary and closes at the end of the statement, so the file can be read
  // right after.
  std::ofstream(toSystemPath(path), std::ios::binary) << bytes;
}

inline std::string namesOf(IGPToolbox* toolbox) {
  std::string names;
  ComPtr<IEnumGPTool> tools;
  EXPECT_OK(toolbox->get_Tools(tools.out()));
  // A missing enumerator ends the loop at once and gives an empty text, as an empty toolbox does.
  for (ComPtr<IGPTool> tool; tools && tools->Next(tool.out()) == S_OK;) {
    BString name;
    tool->get_Name(name.out());
    names += (names.empty() ? "" : " ") + narrow(name.view());
  }
  return names;
}

}  // namespace qiro::test
