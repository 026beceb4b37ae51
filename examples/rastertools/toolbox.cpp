// The toolbox of raster tools. A new tool needs its class, and a line in this table.
#include "platform/com/createinstance.h"
#include "rastertool.h"

namespace rastertools {

ComPtr<IGPFunction> makeMovingWindow();
ComPtr<IGPFunction> makeReplaceValues();
ComPtr<IGPFunction> makeSlope();
ComPtr<IGPFunction> makeZoneTable();

namespace {

struct ToolEntry {
  const wchar_t* name;
  const wchar_t* displayName;
  const wchar_t* description;
  ComPtr<IGPFunction> (*make)();
};
constexpr ToolEntry kTools[] = {
    {L"MovingWindow", L"Moving Window", L"Tells something about the cells around each cell.",
     makeMovingWindow},
    {L"ReplaceValues", L"Replace Values", L"Gives the cells of each range of values a new one.",
     makeReplaceValues},
    {L"Slope", L"Slope", L"Tells for each cell of a surface how steep it is.", makeSlope},
    {L"ZoneTable", L"Zone Table", L"Tells something about the cells of each zone, as a table.",
     makeZoneTable},
};

const ToolEntry* findTool(const wchar_t* name) {
  for (const ToolEntry& tool : kTools) {
    if (String(name).CompareNoCase(tool.name) == 0) return &tool;
  }
  return nullptr;
}

class RasterToolbox final : public Object<IGPFunctionFactory> {
 public:
  HRESULT get_CLSID(CLSID* classId) override { return answerValue(CLSID_RasterToolbox, classId); }
  HRESULT get_Name(BSTR* name) override { return answerText(L"Raster Tools", name); }
  HRESULT get_Alias(BSTR* alias) override { return answerText(L"raster", alias); }

  HRESULT GetFunction(const wchar_t* name, IGPFunction** function) override {
    if (!function) return E_POINTER;
    const ToolEntry* const tool = findTool(name);
    *function = nullptr;
    return tool ? answer([&] { return tool->make().copyTo(function); }) : S_FALSE;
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
    registerClass<RasterToolbox>(CLSID_RasterToolbox, L"rastertools.Toolbox", {CATID_GPFunctionFactories});

}  // namespace
}  // namespace rastertools
