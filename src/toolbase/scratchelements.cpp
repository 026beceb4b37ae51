// Places for outputs that the user did not name.
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/valuetext.h"
#include "platform/os/files.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/toolbase/outputnames.h"

namespace qiro {
namespace {

// The path of a workspace setting; empty when it is not set.
String workspaceSetting(IGPEnvironmentManager* environments, const wchar_t* name) {
  // A setting that is missing, or whose value is no data element, ends in the empty path as well.
  ComPtr<IGPEnvironment> setting;
  ComPtr<IGPValue> value;
  BString path;
  if (!environments || FAILED(environments->FindEnvironment(name, setting.out())) || !setting) return {};
  GPFunctionBase::UnpackGPValue(setting.get(), value.out());
  if (const auto element = query<IDataElement>(value)) element->get_CatalogPath(path.out());
  return path.c_str();
}

String expanded(const String& text, IGPEnvironmentManager* environments) {
  const auto expander = create<IInlineVariableExpander>(CLSID_InlineVariableExpander);
  BString filled;
  if (expander) expander->Expand(text, query<IGPVariableManager>(environments).get(), filled.out());
  // When the expander is missing or gives nothing, the text stays as it was, so a path is not lost
  // here.
  return filled.IsEmpty() ? text : String(filled.c_str());
}

// The way a database writes a table's name: in front of it stand its owner and database.
struct QualifiedName {
  ComPtr<ISQLSyntax> syntax;
  BString database, owner;
  // Needs a syntax, which is used without a test. Failures go through check, so the call belongs
  // inside answer.
  String with(const String& table) const {
    BString text;
    check(syntax->QualifyTableName(database, owner, table, text.out()));
    return text.c_str();
  }
};

// Settings by which the places of the tool's other outputs are taken.
ComPtr<IGPEnvironmentManager> besideOutputs(IGPEnvironmentManager* environments, IArray* parameters,
                                            IArray* values, std::int32_t output) {
  // The claims are made on a new manager that has the given one as its parent: settings can still
  // be found through it, and the caller's own manager is not the one that is asked to claim.
  const auto beside = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  beside->putref_Parent(environments);
  for (std::int32_t i = 0; i < countOf(values); ++i) {
    ComPtr<IGPValue> other;
    // The output that a place is sought for must not claim its own present value. With three
    // values and output 2, only 0 and 1 are looked at, and of these only the outputs that are
    // filled.
    if (i == output || !isOutput(elementAt<IGPParameter>(parameters, i).get())) continue;
    GPFunctionBase::UnpackGPValue(values, i, other.out());
    if (isFilled(other.get())) query<IGPClaimedOutputs>(beside)->Claim(textOf(other.get()));
  }
  return beside;
}

}  // namespace

// Keeps the container of the element's present path and gives the element a free name in it that
// starts from "GP". The container has to exist, since it is opened to learn how names are written
// there.
HRESULT GPFunctionBase::GenerateScratchDE(IGPUtilities* utilities, IDataElement* element) {
  if (!utilities || !element) return E_POINTER;
  BString given, table;
  ComPtr<IName> containerName;
  ComPtr<IUnknown> container;
  RETURN_IF_FAILED(element->get_CatalogPath(given.out()));
  RETURN_IF_FAILED(utilities->GetContainerName(given, containerName.out()));
  if (!containerName) return E_FAIL;
  RETURN_IF_FAILED(containerName->Open(container.out()));
  auto workspace = query<IWorkspace>(container);
  // The container may be a dataset inside a workspace; the syntax of names then comes from the
  // workspace around it.
  if (const auto dataset = query<IDataset>(container); dataset && !workspace)
    dataset->get_Workspace(workspace.out());

  GPCatalogPath path(given.c_str());
  QualifiedName name{query<ISQLSyntax>(workspace), {}, {}};
  // The owner and database of the present name are picked out so that the new name can carry them
  // too.
  if (name.syntax)
    name.syntax->ParseTableName(path.GetFile(), name.database.out(), name.owner.out(), table.out());
  return answer([&] {
    String free, ending;
    // With a syntax, the name is qualified as the database wants it and has no ending. Without
    // one, C:\data\roads.shp becomes C:\data\GP with .shp kept apart for the search. The ending
    // has to be read before path is overwritten.
    if (name.syntax)
      path = path.GetPath(true) + name.with(L"GP");
    else
      ending = path.GetExtension(true), path = path.GetPath(true) + L"GP";
    check(TakeFirstFreeName(utilities, path, ending, free));
    return element->put_CatalogPath(free);
  });
}

// Proposes a feature class in the first place that is set: the scratch workspace, then the current
// workspace, then the temporary folder. Only a free name is sought here; no call creates the data.
HRESULT GPFunctionBase::GenerateScratchDE2(IGPUtilities* utilities, IGPEnvironmentManager* environments,
                                           IDataElement** element) {
  if (!utilities || !element) return E_POINTER;
  String workspace = workspaceSetting(environments, GPEnvConstants::c_scratchWorkspace);
  if (workspace.IsEmpty()) workspace = workspaceSetting(environments, GPEnvConstants::c_workspace);
  if (workspace.IsEmpty()) workspace = temporaryFolder().c_str();
  workspace = expanded(workspace, environments);
  // A path without a database part is taken for a folder, where a feature class is a file and
  // needs the ending .shp. In a database the ending stays empty.
  const bool inFolder = GPCatalogPath(workspace).GetDatabase().IsEmpty();
  const auto type = dataTypeByName(L"DEFeatureClass");
  String free;
  ComPtr<IGPValue> value;
  FileSystemPath before(workspace);
  before.AppendFile(L"GP");
  RETURN_IF_FAILED(TakeFirstFreeName(utilities, before, inFolder ? L".shp" : L"", free));
  RETURN_IF_FAILED(utilities->MakeValueForType(free, type.get(), value.out()));
  return query<IDataElement>(value).copyTo(element);
}

// A setting that is not there is no failure: the answer is S_OK with a null path, so callers have
// to test the path. Unlike GenerateScratchDE2, this has no other places to turn to and leaves
// variables in the path unexpanded.
HRESULT GPFunctionBase::GetScratchWorkspace(IGPEnvironmentManager* environments, BSTR* path) {
  if (!path) return E_POINTER;
  *path = nullptr;
  const String found = workspaceSetting(environments, GPEnvConstants::c_scratchWorkspace);
  return found.IsEmpty() ? S_OK : answerText(found.view(), path);
}

// The utilities of the caller are not used; a new object does the work on the value at the index.
HRESULT GPFunctionBase::QualifyOutputDataElement(IGPUtilities*, std::int32_t index, IArray* values) {
  ComPtr<IGPValue> value;
  UnpackGPValue(values, index, value.out());
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  return utilities ? utilities->QualifyOutputDataElement(value.get(), nullptr) : E_FAIL;
}

// Looks up the tool's name and leaves everything else, the remaining checks included, to the
// overload that takes a name.
HRESULT GPFunctionBase::GenerateDefaultOutputPath(IGPEnvironmentManager* environments, IGPFunction* tool,
                                                  IArray* parameters, IArray* values, IGPMessages* messages,
                                                  std::int32_t output, std::int32_t input,
                                                  const String& extension, std::int32_t flags) {
  BString name;
  if (!tool) return E_POINTER;
  RETURN_IF_FAILED(tool->get_Name(name.out()));
  return GenerateDefaultOutputPath(environments, name.c_str(), parameters, values, messages, output, input,
                                   extension, flags);
}

HRESULT GPFunctionBase::GenerateDefaultOutputPath(IGPEnvironmentManager* environments, const wchar_t* tool,
                                                  IArray* parameters, IArray* values, IGPMessages* messages,
                                                  std::int32_t output, std::int32_t input,
                                                  const String& extension, std::int32_t flags) {
  if (!environments || !parameters || !values) return E_POINTER;
  if (output < 0) return E_INVALIDARG;
  ComPtr<IGPValue> source, proposed;
  // An input of -1 means that the output derives from no input; source then stays null. Other
  // indexes have to be readable.
  if (input != -1) RETURN_IF_FAILED(UnpackGPValue(values, input, source.out()));
  ComPtr<IUnknown> element;
  RETURN_IF_FAILED(values->get_Element(output, element.out()));
  // The array of values may itself hold parameters. If the element there is none, the description
  // is taken from the parameters at the same index, so both arrays must have the same order.
  if (!query<IGPParameter>(element)) RETURN_IF_FAILED(parameters->get_Element(output, element.out()));

  // An empty extension leaves the choice to the framework, a blank asks for none.
  const wchar_t* const wanted = extension.IsEmpty() ? nullptr : extension == L" " ? L"" : extension.c_str();
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  if (!utilities) return E_FAIL;
  // The claims of the other outputs go in with the settings, so that two outputs of one tool are
  // not offered the same place. The result is judged by proposed, not by the returned code.
  utilities->GenerateDefaultOutputValue(besideOutputs(environments, parameters, values, output).get(), tool,
                                        query<IGPParameter>(element).get(), source.get(), wanted, flags,
                                        proposed.out());
  // Without a proposal the values and messages stay untouched.
  if (!proposed) return S_FALSE;
  // What was said about the parameter concerned its former value, so it goes before the proposed
  // one is put in.
  if (messages) messages->Replace(output, nullptr);
  return PackGPValue(proposed.get(), values, output);
}

}  // namespace qiro
