// Paths as texts. Both separators are read; what is appended is joined with the separator that the
// path has already, "/" in a path without one. Nothing is looked up but by Exists and IsDirectory.
//
//   FileSystemPath file(L"/data/roads.shp");
//   file.GetFile();        // "roads.shp"
//   file.GetBaseName();    // "roads"
//   file.SetExtension(L"dbf");
#pragma once

#include "platform/text/string.h"

namespace qiro {

class FileSystemPath : public String {
 public:
  using String::String;
  FileSystemPath() = default;
  FileSystemPath(const String& path) : String(path) {}

  // The containing folder; empty when the path has none.
  String GetPath(bool withSeparator = false) const;
  String GetFile() const;  // the last part, with its extension
  String GetBaseName() const;
  void SetBaseName(const wchar_t* name);           // keeps the extension
  String GetExtension(bool withDot = true) const;  // empty when there is none
  void SetExtension(const wchar_t* extension);     // with or without its dot; replaces or adds
  void AppendFile(const wchar_t* name);
  bool IsRelative() const;

  bool Exists() const;
  bool IsDirectory() const;

 protected:
  std::size_t fileStart() const;
  std::size_t extensionStart() const;  // of the dot; the path's length when there is none
};

// Of the web, and so no path.
inline bool isAddress(const String& text) {
  return text.StartsWithNoCase(L"http://") || text.StartsWithNoCase(L"https://");
}

}  // namespace qiro
