/*
 * Turns a live tool or toolbox into a name that holds texts instead of the object, and turns that
 * name back into the object on Open. A tool's name keeps the name of its toolbox, so opening it
 * opens the toolbox first and then asks that for the tool. A toolbox is found by its path or,
 * where it has none, by its name among the function factories. The texts are read once, in the
 * constructors; the setters here answer E_ACCESSDENIED, and only loadState fills a toolbox's name
 * later.
 */
#include "framework/tools/toolnames.h"

#include "framework/tools/toolboxes.h"
#include "framework/tools/toolboxfile.h"
#include "platform/com/answer.h"
#include "platform/com/object.h"
#include "platform/gp/toolbox.h"
#include "platform/objects/persistent.h"
#include "platform/text/bstring.h"
#include "platform/text/documentplace.h"
#include "platform/text/filesystempath.h"

namespace qiro {
namespace {

// What the names of both have in common. They are told by what they name, and not changed.
template <qiroDatasetType kType>
class ThingName : public IDatasetName {
 public:
  using Interfaces = InterfaceList<IDatasetName>;

  HRESULT put_Name(const wchar_t*) override { return E_ACCESSDENIED; }
  HRESULT get_Type(qiroDatasetType* type) override { return answerValue(kType, type); }
  HRESULT get_Category(BSTR* category) override {
    return answerText(kType == qiroDTToolbox ? L"Toolbox" : L"Tool", category);
  }
  HRESULT put_Category(const wchar_t*) override { return E_ACCESSDENIED; }
  // Succeeds with null, as get_SubsetNames does: a caller has to test the pointer as well as the
  // result.
  HRESULT get_WorkspaceName(IWorkspaceName** workspace) override {
    return workspace ? (*workspace = nullptr, S_OK) : E_POINTER;
  }
  HRESULT putref_WorkspaceName(IWorkspaceName*) override { return E_ACCESSDENIED; }
  HRESULT get_SubsetNames(IEnumDatasetName** names) override {
    return names ? (*names = nullptr, S_OK) : E_POINTER;
  }
};

class ToolboxName final : public Object<IName, IGPInstalledToolbox, ThingName<qiroDTToolbox>,
                                        PersistentValue<ToolboxName, CLSID_ToolboxName>> {
 public:
  // Leaves both texts empty, for an object that loadState is to fill.
  ToolboxName() = default;
  explicit ToolboxName(IGPToolbox& toolbox) {
    BString path, name;
    check(toolbox.get_PathName(path.out()));
    check(toolbox.get_Name(name.out()));
    path_ = path.c_str(), name_ = name.c_str();
  }

  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT put_NameString(const wchar_t*) override { return E_ACCESSDENIED; }
  HRESULT get_NameString(BSTR* text) override {
    // The path wins: a toolbox at "C:/data/Roads.tbx" gives that text, one without a path only its
    // name.
    return answerText((path_.IsEmpty() ? name_ : path_).view(), text);
  }
  HRESULT Open(IUnknown** object) override {
    if (!object) return E_POINTER;
    *object = nullptr;
    return answer([&]() -> HRESULT {
      if (!path_.IsEmpty()) return query<IUnknown>(openToolboxFile(path_)).copyTo(object);
      // The first factory whose name matches, whatever the case of its letters, is taken; one that
      // cannot tell its name is passed over.
      for (const auto& factory : functionFactories()) {
        BString name;
        if (SUCCEEDED(factory->get_Name(name.out())) && name.CompareNoCase(name_) == 0)
          return query<IUnknown>(toolboxOf(factory.get())).copyTo(object);
      }
      return reportError(E_FAIL, L"The toolbox '" + name_.str() + L"' is not installed here.");
    });
  }
  HRESULT get_IsInstalled(VARIANT_BOOL* installed) override { return answerBool(path_.IsEmpty(), installed); }

  HRESULT saveState(IStream* stream) const {
    // The name goes first and the path second. loadState reads them in that order, so a change
    // here needs the same change there and makes stored names unreadable.
    RETURN_IF_FAILED(WriteString(stream, name_));
    return WritePath(stream, path_);
  }
  HRESULT loadState(IStream* stream) {
    RETURN_IF_FAILED(ReadString(stream, name_));
    return ReadPath(stream, path_);
  }
  bool hasSameState(const ToolboxName& other) const { return path_ == other.path_ && name_ == other.name_; }

 private:
  String path_, name_;  // without a path for a toolbox of the installation
};
const ClassRegistration registration = registerClass<ToolboxName>(CLSID_ToolboxName, L"qiro.ToolboxName");

class ToolName final : public Object<IName, IGPToolName, ThingName<qiroDTTool>> {
 public:
  explicit ToolName(IGPTool& tool) {
    ComPtr<IGPToolbox> toolbox;
    BString name;
    check(tool.get_Name(name.out()));
    check(tool.get_Toolbox(toolbox.out()));
    name_ = name.c_str();
    // A tool without a toolbox still gets a name; get_NameString then gives the bare name, and
    // Open reports an error.
    if (toolbox) toolbox_ = make<ToolboxName>(*toolbox);
  }

  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT get_ToolboxName(IName** name) override { return toolbox_.copyTo(name); }
  HRESULT put_NameString(const wchar_t*) override { return E_ACCESSDENIED; }
  HRESULT get_NameString(BSTR* text) override {
    BString toolbox;
    if (toolbox_) RETURN_IF_FAILED(toolbox_->get_NameString(toolbox.out()));
    // The tool "Clip" in "C:/data/Roads.tbx" gives "C:/data/Roads.tbx/Clip".
    return answerText(((toolbox.IsEmpty() ? String() : String(toolbox.c_str()) + L"/") + name_).view(), text);
  }
  HRESULT Open(IUnknown** object) override {
    if (!object) return E_POINTER;
    *object = nullptr;
    ComPtr<IUnknown> toolbox;
    ComPtr<IGPTool> tool;
    if (!toolbox_) return reportError(E_FAIL, L"The tool '" + name_.str() + L"' is in no toolbox.");
    RETURN_IF_FAILED(toolbox_->Open(toolbox.out()));
    RETURN_IF_FAILED(query<IGPToolbox>(toolbox)->OpenTool(name_, tool.out()));
    // OpenTool may succeed without giving a tool. That becomes an error here, so that success does
    // not come with a null object.
    return tool ? query<IUnknown>(tool).copyTo(object)
                : reportError(E_FAIL, L"Its toolbox has no tool '" + name_.str() + L"'.");
  }

 private:
  String name_;
  ComPtr<IName> toolbox_;
};

}  // namespace

ComPtr<IName> fullNameOf(IUnknown* toolOrToolbox) {
  // Null when the object is neither a tool nor a toolbox.
  if (const auto tool = query<IGPTool>(toolOrToolbox)) return make<ToolName>(*tool);
  if (const auto toolbox = query<IGPToolbox>(toolOrToolbox)) return make<ToolboxName>(*toolbox);
  return nullptr;
}

}  // namespace qiro
