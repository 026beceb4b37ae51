// A storage file that is read, or written as a whole. Every failure is thrown with words that name the file.
//
//   StorageFile file(path, L"toolbox", StorageFile::Use::Change);
//   if (const auto old = file.read(L"Notes")) …
//   check(WriteString(file.write(L"Notes").get(), text));
//   file.commit();                                          // before that nothing is changed on disk
#pragma once

#include "platform/com/array.h"
#include "platform/com/storage.h"
#include "platform/text/objectstream.h"

namespace qiro {

class StorageFile {
 public:
  enum class Use {
    Read,
    Change,
    Create,   // refuses to replace a file
    Replace,  // begins empty; the old file goes with the commit
  };
  // `kind`: what such files are called.
  StorageFile(const String& path, const wchar_t* kind, Use use);

  ComPtr<IStream> read(const String& stream) const;  // null when there is none
  ComPtr<IStream> write(const String& stream);       // empty; replaces one of that name
  void remove(const String& stream);
  void commit();
  // Writes all streams, also those that nobody has read, as another file, which it is from then on.
  void commitAs(const String& path);

  // For content that is not as it should be. Adds the words that a failed call has left.
  [[noreturn]] void refuse(HRESULT code = STG_E_DOCFILECORRUPT) const;
  void check(HRESULT code) const {
    if (FAILED(code)) refuse(code);
  }

 private:
  String path_;
  const String kind_;
  ComPtr<IStorage> storage_;
};

// Lists of objects in its streams: their number, then one after the other. None of them may be null.
void writeObjects(const StorageFile& file, IStream* stream, IArray* objects);
ComPtr<IArray> readObjects(const StorageFile& file, IStream* stream, const IID& kind);

}  // namespace qiro
