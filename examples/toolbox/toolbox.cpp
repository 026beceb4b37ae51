#include "toolbox.h"

#include "platform/com/createinstance.h"

namespace sample {
namespace {

struct ToolEntry {
  const wchar_t* name;
  const wchar_t* displayName;
  const wchar_t* description;
  ComPtr<IGPFunction> (*make)();
};
constexpr ToolEntry kTools[] = {
    {L"Append", L"Append", L"Adds features to a feature class that is there.", makeAppend},
    {L"Clip", L"Clip", L"Keeps what lies inside of the overlay features.", makeClip},
    {L"CopyFeatures", L"Copy Features", L"Copies features into a new feature class.", makeCopyFeatures},
    {L"CopyRaster", L"Copy Raster", L"Saves a raster in the format that its new name tells.", makeCopyRaster},
    {L"CountFeatures", L"Count Features", L"Counts features by the values of a field, into a table.",
     makeCountFeatures},
    {L"DeleteFeatures", L"Delete Features", L"Deletes features, all or those of an expression.",
     makeDeleteFeatures},
    {L"DescribeDataset", L"Describe Dataset", L"Tells what a table or feature class holds.",
     makeDescribeDataset},
    {L"Erase", L"Erase", L"Keeps what lies outside of the overlay features.", makeErase},
    {L"Identity", L"Identity", L"Cuts features along the overlay features, which give them their attributes.",
     makeIdentity},
    {L"Intersect", L"Intersect", L"Keeps what features of both layers share, with the attributes of both.",
     makeIntersect},
    {L"Near", L"Near", L"Tells for each feature which one of another layer is nearest, and where.", makeNear},
    {L"SelectByLocation", L"Select By Location", L"Selects features that are in, near or across others.",
     makeSelectByLocation},
    {L"Tabulate", L"Tabulate", L"Tells how much features of both layers share, as a table.", makeTabulate},
    {L"Zones", L"Zones", L"Makes areas of what lies within a distance of features, on all cores.", makeZones},
};

const ToolEntry* findTool(const wchar_t* name) {
  for (const ToolEntry& tool : kTools) {
    if (String(name).CompareNoCase(tool.name) == 0) return &tool;
  }
  return nullptr;
}

class SampleToolbox final : public Object<IGPFunctionFactory> {
 public:
  HRESULT get_CLSID(CLSID* classId) override {
    return classId ? (*classId = CLSID_SampleToolbox, S_OK) : E_POINTER;
  }
  HRESULT get_Name(BSTR* name) override { return answerText(L"Sample Tools", name); }
  HRESULT get_Alias(BSTR* alias) override { return answerText(L"sample", alias); }

  HRESULT GetFunction(const wchar_t* name, IGPFunction** function) override {
    if (!function) return E_POINTER;
    const ToolEntry* const tool = findTool(name);
    *function = nullptr;
    return tool ? tool->make().copyTo(function) : S_FALSE;
  }
  HRESULT GetFunctionName(const wchar_t* name, IGPName** functionName) override {
    if (!functionName) return E_POINTER;
    const ToolEntry* const tool = findTool(name);
    *functionName = nullptr;
    if (!tool) return S_FALSE;
    const auto made = create<IGPName>(CLSID_GPFunctionName);
    if (!made) return E_FAIL;
    made->put_Name(tool->name);
    made->put_DisplayName(tool->displayName);
    made->put_Description(tool->description);
    made->putref_Factory(this);
    return made.copyTo(functionName);
  }
  HRESULT GetFunctionNames(IArray** names) override {
    const auto list = create<IArray>(CLSID_Array);
    if (!list) return E_FAIL;
    for (const ToolEntry& tool : kTools) {
      ComPtr<IGPName> name;
      RETURN_IF_FAILED(GetFunctionName(tool.name, name.out()));
      RETURN_IF_FAILED(list->Add(name.get()));
    }
    return list.copyTo(names);
  }
};

const ClassRegistration registration =
    registerClass<SampleToolbox>(CLSID_SampleToolbox, L"sample.Toolbox", {CATID_GPFunctionFactories});

}  // namespace
}  // namespace sample
