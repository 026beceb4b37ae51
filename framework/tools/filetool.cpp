#include "framework/tools/filetool.h"

#include <algorithm>

#include "framework/tools/heldobjects.h"
#include "framework/tools/storedform.h"
#include "framework/tools/toolboxfile.h"
#include "framework/utilities/meantvalue.h"
#include "platform/carto/layer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/gp/descriptions.h"
#include "platform/gp/storagefolder.h"
#include "platform/gp/utilities.h"
#include "platform/gp/valuetext.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/text/filesystempath.h"

namespace qiro {
namespace {

constexpr short kVersion = 1;

HeldObjects<FileTool>& heldTools() {
  static auto* const tools = new HeldObjects<FileTool>;
  return *tools;
}

String keyOf(IGPToolbox* toolbox, const String& tool) {
  BString path;
  check(toolbox->get_PathName(path.out()));
  String name = tool;
  name.MakeLower();
  return String(canonicalPath(path.view())) + L"/" + name;
}

using Maker = ComPtr<FileTool> (*)(const ComPtr<IGPToolbox>& toolbox, StoredTool tool);

// Null for what stands for an installed tool, and for kinds that only a newer release knows.
Maker makerOf(qiroGPToolKind kind) {
  switch (kind) {
    case qiroGPToolKindModel:
      return makeModelTool;
    case qiroGPToolKindScript:
      return makeScriptTool;
    case qiroGPToolKindTask:
      return makeTaskTool;
    default:
      return nullptr;
  }
}

}  // namespace

ComPtr<FileTool> heldTool(IGPToolbox* toolbox, const String& name,
                          const std::function<ComPtr<FileTool>()>& make) {
  return heldTools().get(keyOf(toolbox, name), make);
}

ComPtr<FileTool> openFileTool(const ComPtr<IGPToolbox>& toolbox, StoredTool tool) {
  const Maker make = makerOf(tool.kind);
  if (!make) return makeToolLink(toolbox, std::move(tool));
  const auto opened = heldTool(toolbox.get(), tool.name, [&] { return make(toolbox, tool); });
  opened->takeChanges(tool);
  return opened;
}

void FileTool::isGone() const { heldTools().forget(this); }

FileTool::FileTool(ComPtr<IGPToolbox> toolbox, StoredTool tool)
    : toolbox_(std::move(toolbox)), tool_(std::move(tool)), inFile_(tool_) {}

String FileTool::folder() const {
  BString path;
  if (toolbox_) check(toolbox_->get_PathName(path.out()));
  return FileSystemPath(path.c_str()).GetPath();
}

void FileTool::ready() {
  if (isRead_) return;
  const StorageFolder here(folder());
  ComPtr<IStream> content;
  if (tool_.content) check(tool_.content->Clone(content.out()));
  if (content) {
    check(content->Seek(0, STREAM_SEEK_SET, nullptr));  // it may just have been written
    try {
      read(content.get());
    } catch (HRESULT code) {
      const wchar_t* const reason = code == REGDB_E_CLASSNOTREG
                                        ? L"it uses types of a library that is not installed."
                                        : L"its toolbox is damaged.";
      throw Failure{code, L"The tool '" + tool_.name.str() + L"' cannot be read: " + reason};
    }
  }
  isRead_ = true;
}
void FileTool::changed() {
  ready();
  isChanged_ = true;
}

StoredTool FileTool::describedFor(const String& target) {
  ready();
  const StorageFolder there(target);
  StoredTool described = tool_;
  check(CreateMemoryStream(described.content.out()));
  write(described.content.get());
  return described;
}

void FileTool::takeChanges(const StoredTool& tool) {
  if (isChanged_ || isSame(tool, inFile_)) return;
  tool_ = inFile_ = tool;
  isRead_ = false;
}

HRESULT FileTool::Store() {
  if (!toolbox_) return S_FALSE;
  return answer([&] {
    const StoredTool described = describedFor(folder());
    const String oldName = storedAs();
    tool_ = inFile_ = storeTool(toolbox_.get(), inFile_, described);
    isChanged_ = false;
    if (oldName.CompareNoCase(tool_.name) != 0 && heldTools().find(keyOf(toolbox_.get(), oldName)))
      heldTools().put(keyOf(toolbox_.get(), tool_.name), this);
  });
}

HRESULT FileTool::CopyTo(IGPToolbox* target, IGPTool** copy) {
  if (!target) return E_POINTER;
  if (copy) *copy = nullptr;
  return answer([&] {
    BString path;
    check(target->get_PathName(path.out()));
    const auto made = addTool(target, describedFor(FileSystemPath(path.c_str()).GetPath()));
    return copy ? made.copyTo(copy) : S_OK;
  });
}

ComPtr<IGPTool> FileTool::copyToRunAlong() {
  const Maker make = makerOf(tool_.kind);
  const auto copy = (make ? make : makeToolLink)(toolbox_, isChanged_ ? describedFor(folder()) : tool_);
  copy->ready();
  return copy;
}

ComPtr<IGPParameter> ParameterizedTool::find(const wchar_t* wanted) {
  ready();
  for (const auto& parameter : parameters_) {
    BString name;
    check(parameter->get_Name(name.out()));
    if (name.CompareNoCase(wanted) == 0) return parameter;
  }
  throw Failure{E_INVALIDARG, L"The tool has no parameter '" + String(wanted).str() + L"'."};
}

HRESULT ParameterizedTool::get_ParameterInfo(IArray** parameters) {
  return answer([&] {
    ready();
    const auto list = create<IArray>(CLSID_Array);
    for (const auto& parameter : parameters_) check(list->Add(cloneOf(parameter).get()));
    return list.copyTo(parameters);
  });
}
HRESULT ParameterizedTool::putref_Parameters(IArray* parameters) {
  return answer([&] {
    changed();
    std::vector<ComPtr<IGPParameter>> own;
    for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
      if (!parameter) throw Failure{E_INVALIDARG, L"A list of parameters holds something else."};
      own.push_back(cloneOf(parameter));
    }
    parameters_ = std::move(own);
  });
}

HRESULT FileTool::Validate(IArray* parameters, VARIANT_BOOL updateValues, IGPEnvironmentManager* environments,
                           IGPMessages** messages) {
  ComPtr<IArray> own;
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  if (!utilities) return E_FAIL;
  RETURN_IF_FAILED(get_ParameterInfo(own.out()));
  const ModelVariables variables(parameters);
  const Descriptions question;
  const GivenValues given(parameters, updateValues ? GivenValues::Of::none : GivenValues::Of::all);
  RETURN_IF_FAILED(takeAsMeant(parameters, nullptr));
  return utilities->InternalValidate(own.get(), parameters, updateValues, VARIANT_TRUE, environments,
                                     messages);
}

// The layer whose file the author has set for it.
HRESULT FileTool::GetRenderer(IGPParameter* parameter, IUnknown** renderer) {
  if (!parameter || !renderer) return E_POINTER;
  *renderer = nullptr;
  return answer([&]() -> HRESULT {
    BString file;
    ComPtr<ILayer> layer;
    check(GetSymbologyLayer(nameOf(parameter), file.out()));
    if (file.IsEmpty()) return S_OK;
    const auto path = toSystemPath(folder().view()) / toSystemPath(file.view());
    check(openLayerFile(fromUtf8(path.string()).c_str(), layer.out()));
    return layer.copyTo(renderer);
  });
}

HRESULT ParameterizedTool::SetSymbologyLayer(const wchar_t* parameter, const wchar_t* layerFile) {
  return answer([&] {
    changed();
    return query<IGPParameterEdit3>(find(parameter))->put_SymbologyLayer(layerFile);
  });
}
HRESULT ParameterizedTool::GetSymbologyLayer(const wchar_t* parameter, BSTR* layerFile) {
  return answer([&] { return query<IGPParameter3>(find(parameter))->get_SymbologyLayer(layerFile); });
}

void ParameterizedTool::read(IStream* content) {
  short version = 0;
  std::int32_t count = 0;
  check(KelStreamRead(content, &version));
  if (version != kVersion)
    throw Failure{E_FAIL, L"The tool '" + tool_.name.str() + L"' was made by a newer release."};
  check(KelStreamRead(content, &count));
  parameters_.clear();
  for (; count > 0; --count) {
    ComPtr<IGPParameter> parameter;
    check(LoadObject(parameter, content));
    if (!parameter) throw E_FAIL;
    findPaths(parameter.get());
    parameters_.push_back(parameter);
  }
}
void ParameterizedTool::write(IStream* content) {
  check(KelStreamWrite(content, kVersion));
  check(KelStreamWrite(content, static_cast<std::int32_t>(parameters_.size())));
  for (const auto& parameter : parameters_) check(SaveObject(storedForm(parameter).get(), content, false));
}

}  // namespace qiro
