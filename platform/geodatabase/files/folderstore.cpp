// Folders as workspaces: of shapefiles and dBASE tables, and of delimited text. A dataset is called by its
// file's name ("roads.shp"); the extension may be left out where it is clear.
#include <algorithm>
#include <map>

#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/files/folderfactory.h"
#include "platform/geodatabase/files/shapefiletable.h"
#include "platform/geodatabase/files/texttable.h"
#include "platform/os/files.h"
#include "platform/text/filesystempath.h"

namespace qiro {
namespace {

using store::DatasetInfo;
using store::RandomFile;
using store::ShapefileTable;
using store::TableStore;

// Everything that belongs to one shapefile.
constexpr const wchar_t* kShapefileParts[] = {L".shp", L".shx", L".dbf", L".prj",
                                              L".cpg", L".sbn", L".sbx", L".qix"};

class FolderStore : public store::WorkspaceStore {
 public:
  FolderStore(std::wstring path, CLSID factory) : path_(std::move(path)), factory_(factory) {}
  std::wstring path() const override { return path_; }
  qiroWorkspaceType type() const override { return qiroFileSystemWorkspace; }
  CLSID factory() const override { return factory_; }
  bool canWrite() const override { return isWritableFolder(path_); }

 protected:
  std::wstring file(std::wstring_view name) const { return path_ + L"/" + std::wstring(name); }
  // The dataset with the name, with or without its extension.
  DatasetInfo find(std::wstring_view name) {
    const auto known = datasets();
    for (const DatasetInfo& dataset : known) {
      if (equalNoCase(dataset.name, name)) return dataset;
    }
    for (const DatasetInfo& dataset : known) {
      if (equalNoCase(FileSystemPath(dataset.name).GetBaseName().view(), name)) return dataset;
    }
    throw Failure{STG_E_FILENOTFOUND,
                  L"There is no dataset '" + std::wstring(name) + L"' in '" + path_ + L"'."};
  }
  template <class Visit>
  void forEachFile(Visit visit) const {
    std::error_code ignored;
    for (const auto& entry : std::filesystem::directory_iterator(toSystemPath(path_), ignored)) {
      if (!entry.is_directory(ignored))
        visit(FileSystemPath(fromUtf8(entry.path().filename().string()).c_str()));
    }
  }

 private:
  std::wstring path_;
  CLSID factory_;
};

class ShapefileFolder final : public FolderStore {
 public:
  using FolderStore::FolderStore;
  store::NameRules nameRules() const override {
    store::NameRules rules;
    rules.fieldLength = 10;
    rules.reservedWords = false;
    return rules;
  }

  std::vector<DatasetInfo> datasets() override {
    std::vector<DatasetInfo> found;
    forEachFile([&](const FileSystemPath& name) {
      const bool shapes = name.EndsWithNoCase(L".shp");
      if (!shapes && !name.EndsWithNoCase(L".dbf")) return;
      if (ShapefileTable::isOfPacking(name.view())) return;
      if (!shapes && FileExists(file(name.GetBaseName().view()) + L".shp")) return;
      found.push_back({name.str(), shapes ? qiroDTFeatureClass : qiroDTTable, L""});
    });
    std::sort(found.begin(), found.end(), [](const auto& a, const auto& b) { return a.name < b.name; });
    return found;
  }
  std::shared_ptr<TableStore> openTable(std::wstring_view name) override {
    const DatasetInfo dataset = find(name);
    return std::make_shared<ShapefileTable>(base(dataset.name), dataset.name, RandomFile::Mode::write);
  }
  void createTable(const store::TableInfo& info) override {
    const std::wstring place = base(info.name);
    for (const wchar_t* ending : {L".shp", L".dbf"}) {
      if (FileExists(place + ending))
        throw Failure{HRESULT_FROM_WIN32(80), L"'" + place + ending + L"' exists already."};
    }
    ShapefileTable::create(place, info);
  }
  void remove(std::wstring_view name, qiroDatasetType) override {
    const std::wstring place = base(find(name).name);
    for (const wchar_t* ending : kShapefileParts) {
      if (FileExists(place + ending) && !DeleteFileW(place + ending))
        throw Failure{lastErrorCode(), L"'" + place + ending + L"' cannot be deleted."};
    }
  }
  void rename(std::wstring_view name, qiroDatasetType, std::wstring_view newName) override {
    const std::wstring from = base(find(name).name), to = base(newName);
    for (const wchar_t* ending : kShapefileParts) {
      if (FileExists(from + ending) && !MoveFileW(from + ending, to + ending))
        throw Failure{lastErrorCode(), L"'" + from + ending + L"' cannot be renamed."};
    }
  }

 private:
  std::wstring base(std::wstring_view name) const {
    const FileSystemPath given(name);
    const bool named = given.EndsWithNoCase(L".shp") || given.EndsWithNoCase(L".dbf");
    return file(named ? given.GetBaseName().view() : name);
  }
};

class TextFolder final : public FolderStore {
 public:
  using FolderStore::FolderStore;
  bool canWrite() const override { return false; }
  std::vector<DatasetInfo> datasets() override {
    std::vector<DatasetInfo> found;
    forEachFile([&](const FileSystemPath& name) {
      for (const wchar_t* ending : {L".csv", L".txt", L".tab"}) {
        if (name.EndsWithNoCase(ending)) found.push_back({name.str(), qiroDTTable, L""});
      }
    });
    std::sort(found.begin(), found.end(), [](const auto& a, const auto& b) { return a.name < b.name; });
    return found;
  }
  std::shared_ptr<TableStore> openTable(std::wstring_view name) override {
    const DatasetInfo dataset = find(name);
    return std::make_shared<store::TextTable>(file(dataset.name), dataset.name);
  }
  void remove(std::wstring_view name, qiroDatasetType) override {
    if (!DeleteFileW(file(find(name).name)))
      throw Failure{lastErrorCode(), L"'" + std::wstring(name) + L"' cannot be deleted."};
  }
  void rename(std::wstring_view name, qiroDatasetType, std::wstring_view newName) override {
    const FileSystemPath old(find(name).name);
    FileSystemPath renamed{newName};
    if (renamed.GetExtension().IsEmpty()) renamed.SetExtension(old.GetExtension());
    if (!MoveFileW(file(old.view()), file(renamed.view())))
      throw Failure{lastErrorCode(), L"'" + old.str() + L"' cannot be renamed to '" + renamed.str() + L"'."};
  }
};

constexpr wchar_t kShapefiles[] = L"qiroDataSourcesFile.ShapefileWorkspaceFactory";
constexpr wchar_t kTexts[] = L"qiroDataSourcesFile.TextFileWorkspaceFactory";

using ShapefileFactory = FolderFactory<ShapefileFolder, CLSID_ShapefileWorkspaceFactory, kShapefiles>;
using TextFactory = FolderFactory<TextFolder, CLSID_TextFileWorkspaceFactory, kTexts>;
const ClassRegistration shapefiles =
    registerClass<ShapefileFactory>(CLSID_ShapefileWorkspaceFactory, kShapefiles);
const ClassRegistration texts = registerClass<TextFactory>(CLSID_TextFileWorkspaceFactory, kTexts);

}  // namespace
}  // namespace qiro
