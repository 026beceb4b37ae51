// A script of a toolbox file as a tool: a Python file beside the toolbox, or a text that the toolbox keeps.
#include <algorithm>

#include "framework/scripting/scripttoolrun.h"
#include "framework/tools/filetool.h"
#include "framework/tools/scriptfindings.h"
#include "framework/tools/workingpackage.h"
#include "platform/gp/storagefolder.h"
#include "platform/text/filesystempath.h"

namespace qiro {
namespace {

// Who reads scripts takes a single line for a file's name when there is such a file.
String asScript(const String& text) { return text.IsEmpty() || text.Find(L'\n') >= 0 ? text : text + L"\n"; }

// A script is either a file or a text. Each of the two setters empties the other's member, and
// where text_ is not empty it decides: the tool counts as embedded and file_ is not looked at.
// Setting an empty text leaves both empty, which Execute refuses.
class ScriptTool final : public Object<ParameterizedTool, IGPScriptTool, IGPScriptText> {
 public:
  using Object::Object;
  ~ScriptTool() override { isGone(); }

  HRESULT get_FileName(BSTR* file) override {
    return answer([&] { return ready(), answerText(file_.view(), file); });
  }
  HRESULT put_FileName(const wchar_t* file) override {
    return answer([&] { changed(), file_ = file, text_ = L""; });
  }
  HRESULT get_IsEmbedded(VARIANT_BOOL* embedded) override {
    return answer([&] { return ready(), answerBool(!text_.IsEmpty(), embedded); });
  }
  HRESULT get_Text(BSTR* text) override {
    return answer([&] { return ready(), answerText(text_.view(), text); });
  }
  HRESULT put_Text(const wchar_t* text) override {
    // A text of one line gets a line end, so "import a" comes back from get_Text as "import a\n".
    return answer([&] { changed(), text_ = asScript(text), file_ = L""; });
  }
  HRESULT get_ValidationScript(BSTR* script) override {
    return answer([&] { return ready(), answerText(validation_.view(), script); });
  }
  HRESULT put_ValidationScript(const wchar_t* script) override {
    return answer([&] { changed(), validation_ = asScript(script); });
  }
  HRESULT get_Owner(IUnknown** owner) override { return query<IUnknown>(toolbox_).copyTo(owner); }
  // Of a script in the toolbox, paths start at the toolbox.
  HRESULT ParseScript(const wchar_t*, VARIANT_BOOL, ITrackCancel* cancel, IArray** findings,
                      BSTR* baseFolder) override {
    return answer([&] {
      BString toolbox;
      ready();
      if (toolbox_) check(toolbox_->get_PathName(toolbox.out()));
      // A file is both name and source, so its paths start at its own folder. For a text the
      // toolbox's path is the name, which stays empty without a toolbox. The caller's own name and
      // flag are not used.
      return text_.IsEmpty() ? findingsOf(file_, file_, cancel, findings, baseFolder)
                             : findingsOf(toolbox.c_str(), text_, cancel, findings, baseFolder);
    });
  }
  HRESULT WriteFindings(IArray* findings, VARIANT_BOOL store) override {
    return answer([&] {
      ready();
      // A script file is written at once, whatever `store` says, since the tool itself keeps only
      // the file's name.
      if (text_.IsEmpty()) return writeFindings(file_, findings);
      // If the rebuilding throws, text_ keeps its old content and the tool is not marked as
      // changed. Without `store` the new text stays in memory for now.
      text_ = withFindings(text_, findings);
      changed();
      return store ? Store() : S_OK;
    });
  }

  HRESULT Execute(IArray* parameters, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override {
    return answer([&] {
      ready();
      const auto run = std::make_shared<ScriptToolRun>();
      run->parameters = parameters, run->settings = environments, run->cancel = cancel;
      // Empty for a script file. The run then goes by the path that is the first argument of
      // runScript, which is empty in turn for a text.
      run->source = text_;
      if (text_.IsEmpty() && file_.IsEmpty())
        throw Failure{E_FAIL, L"The tool '" + tool_.name.str() + L"' has no script."};
      BString toolbox;
      if (toolbox_) check(toolbox_->get_PathName(toolbox.out()));
      const String folder = FileSystemPath(toolbox.c_str()).GetPath();
      return runScript(text_.IsEmpty() ? placeInWorkingPackage(file_, folder, environments) : String(), run,
                       messages);
    });
  }

 private:
  void read(IStream* content) override {
    // The strings carry no marks of their own: their order here must be that of write(), after
    // what the base class reads. A new member has to be added in both, and toolboxes already
    // written do not have it.
    ParameterizedTool::read(content);
    check(ReadString(content, file_));
    check(ReadString(content, text_));
    check(ReadString(content, validation_));
    // Undoes what stored() did to the path in write(). A text that already has a line break passes
    // asScript unchanged, so doing this at every reading adds nothing.
    file_ = StorageFolder::found(file_), text_ = asScript(text_), validation_ = asScript(validation_);
  }
  void write(IStream* content) override {
    ParameterizedTool::write(content);
    // All three are written even when empty, as read() expects each in its place.
    check(WriteString(content, StorageFolder::stored(file_)));
    check(WriteString(content, text_));
    check(WriteString(content, validation_));
  }

  String file_, text_, validation_;
};

}  // namespace

ComPtr<FileTool> makeScriptTool(const ComPtr<IGPToolbox>& toolbox, StoredTool tool) {
  return make<ScriptTool>(toolbox, std::move(tool));
}

}  // namespace qiro
