// A toolbox as a table of its tools. What the framework asks of a toolbox is answered from the table.
//
//   constexpr ToolEntry kTools[] = {{L"Clip", L"Clip", L"Keeps what lies inside.", makeClip}};
//
//   struct MyToolbox final : Object<ToolTable> {
//     MyToolbox() : Object(CLSID_MyToolbox, L"My Tools", L"mine", kTools) {}
//   };
//   const ClassRegistration registration =
//       registerClass<MyToolbox>(CLSID_MyToolbox, L"mine.Toolbox", {CATID_GPFunctionFactories});
#pragma once

#include <span>

#include "platform/com/createinstance.h"
#include "platform/com/object.h"
#include "platform/gp/function.h"

namespace qiro {

struct ToolEntry {
  const wchar_t* name;
  const wchar_t* displayName;
  const wchar_t* description;
  ComPtr<IGPFunction> (*make)();
};

class ToolTable : public IGPFunctionFactory {
 public:
  // `tools` stays where it is. The alias stands behind the names of tools: "Clip_mine".
  ToolTable(const CLSID& classId, const wchar_t* name, const wchar_t* alias,
            std::span<const ToolEntry> tools);

  HRESULT get_CLSID(CLSID* classId) override;
  HRESULT get_Name(BSTR* name) override;
  HRESULT get_Alias(BSTR* alias) override;
  HRESULT GetFunction(const wchar_t* name, IGPFunction** function) override;
  HRESULT GetFunctionName(const wchar_t* name, IGPName** functionName) override;
  HRESULT GetFunctionNames(IArray** names) override;

 private:
  const ToolEntry* find(const wchar_t* name) const;

  CLSID classId_;
  const wchar_t *name_, *alias_;
  std::span<const ToolEntry> tools_;
};

}  // namespace qiro
