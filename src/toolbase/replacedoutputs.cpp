#include "qiro/toolbase/replacedoutputs.h"

#include <ranges>

#include "platform/com/errorinfo.h"
#include "platform/geodatabase/table.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/messages.h"
#include "platform/text/bstring.h"
#include "platform/text/filesystempath.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

enum : std::int32_t { kDeletionFailed = 601 };

thread_local ReplacedOutputs* innermost = nullptr;

ComPtr<IDataset> open(IWorkspace* workspace, const String& name) {
  const KeptError quiet;
  const auto names = query<IWorkspaceNames>(workspace);
  ComPtr<IDatasetName> found;
  ComPtr<IUnknown> opened;
  if (!names || FAILED(names->GetName(qiroDTAny, name, found.out()))) return nullptr;
  return SUCCEEDED(query<IName>(found)->Open(opened.out())) ? query<IDataset>(opened) : nullptr;
}

// "roads" becomes "roads_replaced", "roads.shp" "roads_replaced.shp", with a number where that is taken.
String freeName(IWorkspace* workspace, const String& name) {
  VARIANT_BOOL inFolder = VARIANT_FALSE;
  workspace->IsDirectory(&inFolder);
  const FileSystemPath file(name);
  const String extension = inFolder ? file.GetExtension(true) : String();
  const String base = extension.IsEmpty() ? name : name.Left(name.GetLength() - extension.GetLength());
  const auto names = query<IWorkspaceNames>(workspace);
  for (int number = 1;; ++number) {
    String candidate = base + L"_replaced";
    if (number > 1) candidate += std::to_wstring(number).c_str();
    candidate += extension;
    VARIANT_BOOL taken = VARIANT_FALSE;
    if (!names || FAILED(names->NameExists(qiroDTAny, candidate, &taken)) || !taken) return candidate;
  }
}

void warn(const String& name, IGPMessages* messages) {
  if (messages) GPFunctionBase::AddMessageArgs(qiroGPMessageTypeWarning, kDeletionFailed, messages, name);
}

}  // namespace

ReplacedOutputs::ReplacedOutputs() : outer_(innermost) { innermost = this; }

ReplacedOutputs::~ReplacedOutputs() {
  restore(nullptr);
  innermost = outer_;
}

ReplacedOutputs* ReplacedOutputs::current() { return innermost; }

HRESULT ReplacedOutputs::setAside(IDataset* dataset) {
  if (!dataset) return E_POINTER;
  Entry entry;
  BString name;
  RETURN_IF_FAILED(dataset->get_Name(name.out()));
  RETURN_IF_FAILED(dataset->get_Workspace(entry.workspace.out()));
  if (!entry.workspace) return E_FAIL;
  entry.name = name.c_str();
  entry.asideName = freeName(entry.workspace.get(), entry.name);
  RETURN_IF_FAILED(dataset->Rename(entry.asideName));
  entries_.push_back(std::move(entry));
  return S_OK;
}

HRESULT ReplacedOutputs::finish(HRESULT result, IGPMessages* messages) {
  const KeptError kept;  // why the tool failed
  if (FAILED(result)) {
    restore(messages);
  } else if (outer_) {
    std::ranges::move(entries_, std::back_inserter(outer_->entries_));
    entries_.clear();
  } else {
    discard(messages);
  }
  return result;
}

void ReplacedOutputs::discard(IGPMessages* messages) {
  for (const Entry& entry : std::exchange(entries_, {})) {
    const auto old = open(entry.workspace.get(), entry.asideName);
    if (old && FAILED(old->Delete())) warn(entry.asideName, messages);
  }
}

void ReplacedOutputs::restore(IGPMessages* messages) {
  for (const Entry& entry : std::views::reverse(std::exchange(entries_, {}))) {
    if (const auto made = open(entry.workspace.get(), entry.name)) made->Delete();
    const auto old = open(entry.workspace.get(), entry.asideName);
    if (!old || FAILED(old->Rename(entry.name))) warn(entry.asideName, messages);
  }
}

}  // namespace qiro
