/*
 * Opens or creates a compound file in transacted mode and hands out its streams, so that changes
 * stay pending until a commit. Results of storage calls go through `check`, which throws a
 * `Failure` that names the file by `path_` and `kind_`. The two list functions at the end put COM
 * objects into such streams and get them back, with the same errors. They do not commit; that is
 * left to whoever holds the file.
 */
#include "platform/objects/storagefile.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/os/begunfolder.h"
#include "platform/os/files.h"
#include "platform/text/errortext.h"

namespace qiro {
namespace {

constexpr HRESULT kNotWhole = detail::code(0x80030201);

// Empty for codes that say nothing of the file itself.
std::wstring reasonOf(HRESULT code) {
  switch (code) {
    case STG_E_FILENOTFOUND:
      return L"there is no such file.";
    case STG_E_PATHNOTFOUND:
      return L"its folder does not exist.";
    case STG_E_ACCESSDENIED:
      return L"access is denied.";
    case STG_E_FILEALREADYEXISTS:
      return L"the file exists already.";
    case kNotWhole:
      return L"its package was not made to the end. Make it anew.";
    case STG_E_WRITEFAULT:
      return errorText(lastError());
    case STG_E_INVALIDHEADER:
    case STG_E_DOCFILECORRUPT:
      return L"the file is of another kind, or damaged.";
    default:
      return {};
  }
}

}  // namespace

StorageFile::StorageFile(const String& path, const wchar_t* kind, Use use) : path_(path), kind_(kind) {
  SetErrorInfo(0, nullptr);  // the words of an earlier failure are not this file's
  const DWORD mode = STGM_TRANSACTED | STGM_SHARE_EXCLUSIVE | (use == Use::Read ? STGM_READ : STGM_READWRITE);
  if (use == Use::Read || use == Use::Change) {
    // Asked before opening, so that a half-made package is reported with its own reason and not
    // with whatever StgOpenStorage would say of it.
    if (BegunFolder::isHalf(toSystemPath(path.view()))) refuse(kNotWhole);
    check(StgOpenStorage(path, nullptr, mode, nullptr, 0, storage_.out()));
  } else {
    // Without STGM_CREATE the call fails when the file exists, and `reasonOf` has words for that
    // code. This flag is all that sets Replace apart from Create.
    check(StgCreateDocfile(path, use == Use::Replace ? mode | STGM_CREATE : mode, 0, storage_.out()));
  }
}

ComPtr<IStream> StorageFile::read(const String& name) const {
  ComPtr<IStream> stream;
  // Compound files want exclusive sharing for their streams even when these are only read. A
  // missing stream is no failure here: the pointer stays null.
  const HRESULT hr = storage_->OpenStream(name, nullptr, STGM_READ | STGM_SHARE_EXCLUSIVE, 0, stream.out());
  if (hr != STG_E_FILENOTFOUND) check(hr);
  return stream;
}

ComPtr<IStream> StorageFile::write(const String& name) {
  ComPtr<IStream> stream;
  check(
      storage_->CreateStream(name, STGM_CREATE | STGM_SHARE_EXCLUSIVE | STGM_READWRITE, 0, 0, stream.out()));
  return stream;
}

void StorageFile::remove(const String& name) { check(storage_->DestroyElement(name)); }
void StorageFile::commit() { check(storage_->Commit(0)); }
void StorageFile::commitAs(const String& path) {
  const String before = std::exchange(path_, path);  // a failure names the new file
  try {
    check(query<IRootStorage>(storage_)->SwitchToFile(path));
    commit();
  } catch (...) {
    // The failure already holds its text with the new path, so going back to the old file and name
    // does not change what the caller is told.
    query<IRootStorage>(storage_)->SwitchToFile(path_ = before);
    throw;
  }
}

void StorageFile::refuse(HRESULT code) const {
  const String told = takeErrorText();
  std::wstring reason = reasonOf(code);
  // The reason is chosen in order: words for the code itself, then those a failed call has left,
  // then "of another kind, or damaged". E_FAIL, for example, has no words in `reasonOf`, so the
  // left ones are used.
  if (reason.empty()) reason = told.IsEmpty() ? reasonOf(STG_E_DOCFILECORRUPT) : told.str();
  throw Failure{code, L"The " + kind_.str() + L" '" + path_.str() + L"' cannot be used: " + reason};
}

void writeObjects(const StorageFile& file, IStream* stream, IArray* objects) {
  file.check(KelStreamWrite(stream, countOf(objects)));
  for (const auto& object : elementsOf<IUnknown>(objects)) {
    // By now the count and the earlier objects are in the stream; they reach the file only if the
    // caller commits in spite of the exception.
    if (!object) file.refuse(E_INVALIDARG);
    file.check(SaveObject(object.get(), stream, false));
  }
}

ComPtr<IArray> readObjects(const StorageFile& file, IStream* stream, const IID& kind) {
  const auto objects = create<IArray>(CLSID_Array);
  std::int32_t count = 0;
  if (!objects) throw E_FAIL;
  file.check(KelStreamRead(stream, &count));
  // A count of zero is valid and gives an empty array; a negative one can only come from content
  // that `writeObjects` did not write.
  if (count < 0) file.refuse();
  for (; count > 0; --count) {
    ComPtr<IUnknown> object;
    file.check(LoadObject(object.outVoid(), kind, stream));
    if (!object) file.refuse();
    file.check(objects->Add(object.get()));
  }
  return objects;
}

}  // namespace qiro
