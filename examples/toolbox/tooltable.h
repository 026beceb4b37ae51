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

namespace sample {

struct ToolEntry {
  const wchar_t* name;
  const wchar_t* displayName;
  const wchar_t* description;
  qiro::ComPtr<qiro::IGPFunction> (*make)();
};

class ToolTable : public qiro::IGPFunctionFactory {
 public:
  // `tools` stays where it is. The alias stands behind the names of tools: "Clip_mine".
  ToolTable(const qiro::CLSID& classId, const wchar_t* name, const wchar_t* alias,
            std::span<const ToolEntry> tools);

  qiro::HRESULT get_CLSID(qiro::CLSID* classId) override;
  qiro::HRESULT get_Name(qiro::BSTR* name) override;
  qiro::HRESULT get_Alias(qiro::BSTR* alias) override;
  qiro::HRESULT GetFunction(const wchar_t* name, qiro::IGPFunction** function) override;
  qiro::HRESULT GetFunctionName(const wchar_t* name, qiro::IGPName** functionName) override;
  qiro::HRESULT GetFunctionNames(qiro::IArray** names) override;

 private:
  const ToolEntry* find(const wchar_t* name) const;

  qiro::CLSID classId_;
  const wchar_t *name_, *alias_;
  std::span<const ToolEntry> tools_;
};

}  // namespace sample
