// Create File GDB: an empty geodatabase in a folder.
#include "platform/com/answer.h"
#include "platform/com/errorinfo.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/geodatabase/workspace.h"
#include "platform/os/files.h"
#include "platform/os/stagedfolder.h"
#include "platform/os/successor.h"
#include "platform/text/filesystempath.h"
#include "toolboxes/management/tools.h"

namespace management {
namespace {

class CreateFileGDB final : public Object<GPFunctionBase> {
 public:
  CreateFileGDB() : Object(L"CreateFileGDB", CLSID_ManagementToolbox) {}

  HRESULT get_ParameterInfo(IArray** out) override {
    return parameters({{L"out_folder_path", L"Folder", L"DEFolder"},
                       {L"out_name", L"Name", L"GPString"},
                       {L"out_geodatabase", L"Geodatabase", L"DEWorkspace", kDerived}},
                      out);
  }
  // Whoever builds on the output knows its place before the run.
  HRESULT UpdateParameters(IArray* values, IGPEnvironmentManager*) override {
    BString folder, name;
    ComPtr<IDataElement> place;
    if (!GetBSTRValue(values, 1, name.out()) || FAILED(UnpackDataElement(values, 0, place.out())) || !place)
      return S_OK;
    place->get_CatalogPath(folder.out());
    FileSystemPath path(folder.c_str());
    path.AppendFile(String(name.c_str()).EndsWithNoCase(L".gdb") ? String(name.c_str())
                                                                 : name.c_str() + String(L".gdb"));
    const auto output = outputOf(values);
    return output ? output->put_CatalogPath(path) : E_FAIL;
  }
  HRESULT Execute(IArray* values, ITrackCancel*, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override {
    BString path;
    RETURN_IF_FAILED(UpdateParameters(values, environments));
    const auto output = outputOf(values);
    RETURN_IF_FAILED(output->get_CatalogPath(path.out()));
    const FileSystemPath place(path.c_str());
    const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
    if (!place.Exists()) return factory->Create(place.GetPath(), place.GetFile(), nullptr, 0, nullptr);
    return answer([&] {
      StagedFolder made(place.GetPath().str());
      check(factory->Create(made.path().c_str(), place.GetFile(), nullptr, 0, nullptr));
      const bool wasLink = isLink(place.view());
      const String old = wasLink ? String(placeOfData(place.view()).c_str()) : place;
      const int held = datasetsIn(place);
      // The old one goes when the new one has its place, and nothing can fail any more.
      const Successor successor(toSystemPath(made.path()) / toUtf8(place.GetFile().view()),
                                toSystemPath(place.view()));
      check(DeleteOutput(output.get(), GetOverwriteOutputs(environments),
                         create<IGPUtilities>(CLSID_GPUtilities).get(), messages));
      if (!place.Exists()) made.moveOut();  // it was none, or a link to one
      VARIANT_BOOL isMade = VARIANT_FALSE;
      check(factory->IsWorkspace(place, &isMade));
      if (isMade == VARIANT_FALSE)
        throw Failure{HRESULT_FROM_WIN32(80),
                      L"'" + place.str() + L"' is no geodatabase, and stays. Choose another name."};
      if (wasLink)
        messages->AddWarning(String::formatted(
            L"'%s' was a link and is a new geodatabase now. What it led to stays: '%s'.", place, old));
      else if (held > 0)
        messages->AddWarning(String::formatted(
            L"The geodatabase '%s' was replaced. With it went all that it held (datasets: %d).", place,
            held));
    });
  }

 private:
  static int datasetsIn(const String& geodatabase) {
    const KeptError quiet;  // what is no geodatabase holds none
    const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
    ComPtr<IWorkspace> workspace;
    ComPtr<IEnumDatasetName> names;
    ComPtr<IDatasetName> name;
    int count = 0;
    if (FAILED(factory->OpenFromFile(geodatabase, 0, workspace.out())) || !workspace) return 0;
    if (FAILED(workspace->get_DatasetNames(qiroDTAny, names.out()))) return 0;
    while (names->Next(name.out()) == S_OK) ++count;
    return count;
  }
  static ComPtr<IDataElement> outputOf(IArray* values) {
    ComPtr<IGPValue> value;
    UnpackGPValue(values, 2, value.out());
    return query<IDataElement>(value);
  }
};

}  // namespace

ComPtr<IGPFunction> makeCreateFileGDB() { return make<CreateFileGDB>(); }

}  // namespace management
