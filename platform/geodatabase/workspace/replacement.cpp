#include "platform/geodatabase/replacement.h"

#include <filesystem>

#include "platform/com/answer.h"
#include "platform/com/classid.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/table.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/os/files.h"
#include "platform/os/worknote.h"
#include "platform/text/bstring.h"
#include "platform/text/filesystempath.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view kNewStays = "new stays\n";  // the last line, once the old data has to go

// In the workspace's folder, or beside its file; empty for workspaces that are neither.
fs::path notesOf(IWorkspace* workspace) {
  BString path;
  std::error_code none;
  qiroWorkspaceType type = qiroInMemoryWorkspace;
  if (FAILED(workspace->get_Type(&type)) || type == qiroInMemoryWorkspace) return {};
  if (FAILED(workspace->get_PathName(path.out())) || path.IsEmpty()) return {};
  const fs::path place = toSystemPath(path.view());
  if (fs::is_directory(place, none)) return place / ".replacing";
  if (!fs::is_regular_file(place, none)) return {};
  return place.parent_path() / ("." + place.filename().string() + ".replacing");
}

// A folder may be open as several kinds of workspace, each with datasets of its own.
std::string kindOf(IWorkspace* workspace) {
  ComPtr<IWorkspaceFactory> factory;
  CLSID classId = CLSID_NULL;
  workspace->get_WorkspaceFactory(factory.out());
  if (const auto identity = query<IClassID>(factory)) identity->GetClassID(&classId);
  wchar_t text[40] = {};
  StringFromGUID2(classId, text, 40);
  return toUtf8(text);
}

bool exists(IWorkspace* workspace, const String& name) {
  VARIANT_BOOL there = VARIANT_FALSE;
  const auto names = query<IWorkspaceNames>(workspace);
  return names && SUCCEEDED(names->NameExists(qiroDTAny, name, &there)) && there;
}

ComPtr<IDataset> open(IWorkspace* workspace, const String& name) {
  const KeptError quiet;
  const auto names = query<IWorkspaceNames>(workspace);
  ComPtr<IDatasetName> found;
  ComPtr<IUnknown> opened;
  if (!names || FAILED(names->GetName(qiroDTAny, name, found.out())) || !found) return nullptr;
  return SUCCEEDED(query<IName>(found)->Open(opened.out())) ? query<IDataset>(opened) : nullptr;
}

// "roads" becomes "roads_replaced", "roads.shp" "roads_replaced.shp", with a number where that is taken.
String freeName(IWorkspace* workspace, const String& name, const wchar_t* addition) {
  VARIANT_BOOL inFolder = VARIANT_FALSE;
  workspace->IsDirectory(&inFolder);
  const String extension = inFolder ? FileSystemPath(name).GetExtension(true) : String();
  const String base = name.Left(name.GetLength() - extension.GetLength()) + addition;
  String candidate = base + extension;
  for (int number = 2; exists(workspace, candidate); ++number)
    candidate = base + std::to_wstring(number).c_str() + extension;
  return candidate;
}

// Unfinished data that has something in it may be of use to somebody.
HRESULT clearName(IWorkspace* workspace, const String& name) {
  const auto made = open(workspace, name);
  if (!made) return exists(workspace, name) ? E_FAIL : S_OK;
  const auto table = query<ITable>(made);
  std::int32_t rows = 0;
  if (table && SUCCEEDED(table->RowCount(nullptr, &rows)) && rows == 0) return made->Delete();
  return made->Rename(freeName(workspace, name, L"_unfinished"));
}

// Processes that helped the dead one go on writing to what it has made.
bool isInUse(IWorkspace* workspace, const String& name) {
  auto* const own = dynamic_cast<WorkspaceObject*>(workspace);
  return own && !own->store().locks(name.view()).empty();
}

// Whether nothing is left to do.
bool endAbandonedOne(IWorkspace* workspace, const String& name, const String& otherName, bool newStays) {
  const bool leadsElsewhere = (name + otherName).FindOneOf(L"/\\") >= 0;  // a note that came with a folder
  if (leadsElsewhere || !exists(workspace, otherName)) return true;
  if (!newStays && isInUse(workspace, name)) return false;
  const auto old = open(workspace, otherName);
  if (!old) return false;
  if (newStays) return SUCCEEDED(old->Delete());
  return SUCCEEDED(clearName(workspace, name)) && SUCCEEDED(old->Rename(name));
}

std::string takeLine(std::string& text) {
  const std::size_t end = std::min(text.find('\n'), text.size());
  const std::string line = text.substr(0, end);
  text.erase(0, end + 1);
  return line;
}

}  // namespace

Replacement::Replacement() = default;
Replacement::Replacement(Replacement&&) noexcept = default;
Replacement& Replacement::operator=(Replacement&&) noexcept = default;
Replacement::~Replacement() = default;

HRESULT Replacement::begin(IDataset* old) {
  if (!old) return E_POINTER;
  return answer([&] {
    BString name;
    check(old->get_Name(name.out()));
    check(old->get_Workspace(workspace_.out()));
    if (!workspace_) throw Failure{E_FAIL, L"'" + std::wstring(name.view()) + L"' lies in no workspace."};
    name_ = name.c_str();
    otherName_ = freeName(workspace_.get(), name_, L"_replaced");
    if (const fs::path notes = notesOf(workspace_.get()); !notes.empty()) {
      note_ = std::make_unique<WorkNote>(notes, kindOf(workspace_.get()) + "\n" + toUtf8(name_.view()) +
                                                    "\n" + toUtf8(otherName_.view()) + "\n");
    }
    const HRESULT renamed = old->Rename(otherName_);
    if (FAILED(renamed)) note_.reset();
    check(renamed);
  });
}

HRESULT Replacement::keepNew() {
  return answer([&] {
    if (note_) note_->add(kNewStays);
    const auto old = open(workspace_.get(), otherName_);
    const HRESULT deleted = old ? old->Delete() : S_OK;
    note_.reset();
    check(deleted);
  });
}

HRESULT Replacement::bringBack() {
  return answer([&] {
    if (const auto made = open(workspace_.get(), name_)) made->Delete();
    const auto old = open(workspace_.get(), otherName_);
    const HRESULT renamed = old ? old->Rename(name_) : E_FAIL;
    if (FAILED(renamed) && note_) note_->abandon();
    note_.reset();
    check(renamed);
  });
}

void Replacement::endAbandoned(IWorkspace* workspace) {
  thread_local bool ending = false;  // what follows opens the workspace again
  if (ending) return;
  const fs::path notes = notesOf(workspace);
  std::error_code none;
  if (notes.empty() || !fs::exists(notes, none)) return;
  // It must not be undone with somebody's transaction.
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  VARIANT_BOOL inside = VARIANT_FALSE;
  if (transaction && SUCCEEDED(transaction->get_InTransaction(&inside)) && inside) return;

  const KeptError quiet;
  const struct Ending {
    Ending() { ending = true; }
    ~Ending() { ending = false; }
  } guard;
  WorkNote::endAbandoned(notes, [&](std::string text) {
    if (takeLine(text) != kindOf(workspace)) return false;
    const String name(fromUtf8(takeLine(text))), otherName(fromUtf8(takeLine(text)));
    return endAbandonedOne(workspace, name, otherName, text == kNewStays);
  });
}

}  // namespace qiro
