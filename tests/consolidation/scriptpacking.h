// What tests of packed scripts share: toolboxes with a script tool, which runs here and where it has gone.
#pragma once

#include <fstream>

#include "framework/messages/runningmessages.h"
#include "platform/com/variantarray.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/tooledit.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "tests/consolidation/packing.h"
#include "tests/support/messages.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {

// Makes toolboxes with a script tool, packs them and runs the tool by its toolbox file, so that a
// test can compare what the tool tells before and after packing. newToolbox and addTool build and
// store the toolbox, pack copies it to a folder and answers the messages, and runTool works on the
// original and on the copy alike. The alias "town" and the order of the parameters tie addTool and
// newToolbox to runTool; change them together.
class ScriptPacking : public Packing {
 protected:
  // With the alias "town", in a folder that is there.
  static ComPtr<IGPToolbox> newToolbox(const std::filesystem::path& folder, const char* name) {
    ComPtr<IWorkspace> toolboxes;
    ComPtr<IGPToolbox> toolbox;
    EXPECT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                  ->OpenFromFile(folder.wstring().c_str(), 0, toolboxes.out()));
    // runTool calls tools as name + "_town", so this alias has to stay the same as the ending
    // there.
    EXPECT_OK(
        query<IToolboxWorkspace>(toolboxes)->CreateToolbox(fromUtf8(name).c_str(), L"town", toolbox.out()));
    return toolbox;
  }
  ComPtr<IGPToolbox> toolboxAt(const std::filesystem::path& file) const {
    ComPtr<IUnknown> opened;
    EXPECT_OK(
        query<IGPUtilitiesData>(packageRun.utilities)->OpenToolbox(file.wstring().c_str(), opened.out()));
    return query<IGPToolbox>(opened);
  }
  // A user's folder, data with a default, what it tells, and a name.
  static void addTool(IGPToolbox& toolbox, const char* name, const std::filesystem::path& script,
                      const ComPtr<IGPValue>& data = nullptr) {
    ComPtr<IGPTool> tool;
    ASSERT_OK(
        toolbox.CreateTool(qiroGPToolKindScript, fromUtf8(name).c_str(), L"", L"", L"", nullptr, tool.out()));
    // runTool gives its values by position: folder, data, name. "told" is derived and takes none,
    // so it may stand between them.
    ASSERT_OK(query<IGPToolParameters>(tool)->putref_Parameters(
        arrayOf<IGPParameter>({parameterOf(L"folder", L"GPString", nullptr),
                               parameterOf(L"data", L"DEFeatureClass", data, qiroGPParameterTypeOptional),
                               parameterOf(L"told", L"GPString", nullptr, qiroGPParameterTypeDerived,
                                           qiroGPParameterDirectionOutput),
                               parameterOf(L"name", L"GPString", nullptr, qiroGPParameterTypeOptional)})
            .get()));
    ASSERT_OK(query<IGPScriptTool>(tool)->put_FileName(script.wstring().c_str()));
    // Comes last, after parameters and script are set, because runTool opens the toolbox from its
    // file and sees only what was stored.
    ASSERT_OK(tool->Store());
  }
  std::string runTool(const std::filesystem::path& file, const char* name) const {
    const auto geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
    const auto values = create<IVariantArray>(CLSID_VariantArray);
    ComPtr<IGeoProcessorResult> result;
    ComPtr<IGPMessages> messages;
    BString words;
    Variant value;
    // "#" leaves the data at its default, and the apostrophe in the folder's name puts quoting to
    // the test. Each value is spelled out as std::wstring, since a braced list in a loop needs one
    // type.
    for (const std::wstring& text :
         {(folder.path() / "user's").wstring(), std::wstring(L"#"), std::wstring(L"wells")})
      values->Add(Variant(text.c_str()));
    EXPECT_OK(query<IGeoProcessorImpl>(geoprocessor)->AddToolboxFile(file.wstring().c_str()));
    const HRESULT hr =
        geoprocessor->Execute((fromUtf8(name) + L"_town").c_str(), values.get(), nullptr, result.out());
    // Three outcomes share one text: the pending error if there is no result at all, the messages
    // if the run failed with a result, and otherwise the returned value.
    if (!result) return pendingError();
    result->get_Messages(messages.out()), result->get_ReturnValue(value.out());
    query<IGPMessage>(messages)->get_Description(words.out());
    return toUtf8(FAILED(hr) ? words.view() : value.text().view());
  }
  // Answers the messages.
  std::string pack(const ComPtr<IGPToolbox>& from, const std::filesystem::path& to,
                   bool copiesServers = true) {
    ConsolidateProjectClass packing;
    std::string told;
    std::int32_t count = 0;
    const auto messages = create<IGPMessages>(CLSID_GPMessages);
    const auto set = create<ISet>(CLSID_Set);
    // Has to live through the call below, whose messages are read from this object afterwards.
    const RunningMessages running(messages.get());
    // Makes only the last folder of the path, so its parent must exist; a folder that is already
    // there is no error.
    std::filesystem::create_directory(to), set->Add(from.get());
    // A failure is noted but doesn't end the helper, so the caller still gets the messages told so
    // far.
    EXPECT_OK(packing.ConsolidateToolboxes(set.get(), true, copiesServers, to.wstring().c_str(), nullptr,
                                           false, L"", nullptr, nullptr, nullptr))
        << pendingError();
    messages->get_Count(&count);
    for (std::int32_t i = 0; i < count; ++i) told += textOf(messages.get(), i) + "\n";
    return told;
  }
};

}  // namespace qiro::test
