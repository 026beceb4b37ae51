// Names of plain files, lists of names and of paths.
#include <algorithm>
#include <filesystem>

#include "platform/com/createinstance.h"
#include "platform/com/valueobject.h"
#include "platform/geodatabase/name.h"
#include "platform/os/files.h"
#include "platform/os/utf8.h"
#include "platform/text/objectstream.h"
#include "platform/text/streamversion.h"

namespace qiro {
namespace {

// The path is the whole state: equality, the name string, saving and opening go through it alone.
// Two names are equal only when their texts are, so "A.txt" and "a.txt" differ.
class FileName final : public ValueObject<FileName, IFileName, IName, IPersistStream, IFolderContainer> {
 public:
  HRESULT QueryInterface(REFIID id, void** out) override {
    // The container interface is offered only while the path leads to a folder. This is asked anew
    // at each request, so the answer can change after put_Path.
    if (out && id == IFolderContainer::iid && !isFolder(path_)) {
      *out = nullptr;
      return E_NOINTERFACE;
    }
    return Object::QueryInterface(id, out);
  }
  bool equals(const FileName& other) const { return path_ == other.path_; }

  HRESULT get_Path(BSTR* path) override { return answerText(path_, path); }
  HRESULT put_Path(const wchar_t* path) override {
    return answer([&] { path_ = path ? path : L""; });
  }
  HRESULT put_NameString(const wchar_t* text) override {
    const String value(text);
    // The prefix has five characters: "file:/data/a.txt" and "FILE:/data/a.txt" both leave
    // "/data/a.txt". A text without it is taken as the path itself, and get_NameString puts the
    // prefix in front either way.
    return put_Path(value.StartsWithNoCase(L"file:") ? value.c_str() + 5 : value.c_str());
  }
  HRESULT get_NameString(BSTR* text) override {
    return answer([&] { return answerText(L"file:" + path_, text); });
  }
  // A file stands for itself: its name is all there is to open.
  HRESULT Open(IUnknown** object) override {
    if (!object) return E_POINTER;
    *object = nullptr;
    if (!FileExists(path_)) return reportError(STG_E_FILENOTFOUND, L"There is no file '" + path_ + L"'.");
    return ComPtr<IUnknown>(unknown()).copyTo(object);
  }

  HRESULT GetClassID(CLSID* classId) override { return answerValue(CLSID_FileName, classId); }
  HRESULT IsDirty() override { return S_FALSE; }
  HRESULT Load(IStream* stream) override {
    BString path;
    // The version comes first because Save writes it first; the two methods must change together.
    // The old path stays unless both reads succeed.
    RETURN_IF_FAILED(ReadVersion(stream));
    RETURN_IF_FAILED(ReadString(stream, path));
    return put_Path(path);
  }
  HRESULT Save(IStream* stream, BOOL) override {
    RETURN_IF_FAILED(WriteVersion(stream));
    return WriteString(stream, path_.c_str());
  }
  HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }

 private:
  std::wstring path_;
};
const ClassRegistration registration = registerClass<FileName>(CLSID_FileName, L"qiro.FileName");

class FileNames final : public Object<IFileNames> {
 public:
  HRESULT Add(const wchar_t* path) override {
    if (!path) return E_POINTER;
    return answer([&] { paths_.emplace_back(path); });
  }
  HRESULT Next(BSTR* path) override {
    if (!path) return E_POINTER;
    *path = nullptr;
    // At the end the answer is S_FALSE with a null text. Comparing with == is enough because next_
    // never passes the size: Add only appends, and LoadFromPath goes back to the start.
    return next_ == paths_.size() ? S_FALSE : answerText(paths_[next_++], path);
  }
  HRESULT Reset() override {
    next_ = 0;
    return S_OK;
  }
  HRESULT LoadFromPath(const wchar_t* folder) override {
    if (!folder) return E_POINTER;
    std::error_code error;
    std::vector<std::wstring> entries;
    for (const auto& entry : std::filesystem::directory_iterator(toUtf8(folder), error)) {
      entries.push_back(fromUtf8(entry.path().string()));
    }
    // With an error code given, a folder that cannot be opened yields an empty range instead of an
    // exception. Leaving here keeps the earlier list and its position.
    if (error)
      return reportError(HRESULT_FROM_WIN32(3),
                         L"The folder '" + std::wstring(folder) + L"' cannot be read.");
    // A directory iterator promises no order, so sorting is what makes the sequence of Next
    // repeatable.
    std::ranges::sort(entries);
    paths_ = std::move(entries);
    return Reset();
  }

 private:
  std::vector<std::wstring> paths_;
  std::size_t next_ = 0;
};
const ClassRegistration listRegistration = registerClass<FileNames>(CLSID_FileNames, L"qiro.FileNames");

class NameCollection final : public Object<IEnumName, INameCollection> {
 public:
  HRESULT Add(IName* name) override {
    if (!name) return E_POINTER;
    return answer([&] { names_.emplace_back(name); });
  }
  HRESULT RemoveAll() override {
    names_.clear();
    // Without this, a list read up to its second name and then cleared would have next_ at 2 and a
    // size of 0, and the test in Next would miss the end.
    return Reset();
  }
  HRESULT Next(IName** name) override {
    if (!name) return E_POINTER;
    *name = nullptr;
    return next_ == names_.size() ? S_FALSE : names_[next_++].copyTo(name);
  }
  HRESULT Reset() override {
    next_ = 0;
    return S_OK;
  }

 private:
  std::vector<ComPtr<IName>> names_;
  std::size_t next_ = 0;
};
const ClassRegistration collectionRegistration =
    registerClass<NameCollection>(CLSID_NameCollection, L"qiro.NameCollection");

}  // namespace
}  // namespace qiro
