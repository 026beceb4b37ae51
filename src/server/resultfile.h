// The file of a stored result (".rlt"): what a run of tools used and made, to be opened elsewhere. It is a
// storage with the streams
//
//   LayersAndTables            a number and so many layers, a number and so many standalone tables
//   Process                    a number and so many processes; or instead of it
//   Toolbox                    the name of a toolbox file beside this one, whose tools are to be run
//   InputLayers, OutputLayers  a set of properties each; may be missing
//
// Everything lies beside the file: paths in it are relative to its folder, wherever that is now.
#pragma once

#include "platform/com/array.h"
#include "platform/com/propertyset.h"
#include "platform/objects/storagefile.h"

namespace qiro {

// All throw failures that name the file.
class ResultFile {
 public:
  explicit ResultFile(const String& path);

  ComPtr<IArray> layers, tables;     // as they stand in the file
  ComPtr<IArray> processes() const;  // a failure when the file names a toolbox instead
  String toolbox() const;            // its full path; empty for none
  ComPtr<IPropertySet> properties(const wchar_t* stream) const;  // null for none

 private:
  const String path_;
  const StorageFile file_;
};

// "Tools_sd.tbx", there or not: the tools of "Tools.tbx" as a service runs them. Who opens the result to
// serve it takes that one.
String serviceToolboxOf(const String& toolbox);

struct ResultContent {
  ComPtr<IArray> layers, tables;
  ComPtr<IArray> processes = nullptr;                                  // or:
  String toolbox = {};                                                 // the name of a file beside this one
  ComPtr<IPropertySet> inputLayers = nullptr, outputLayers = nullptr;  // null for none
  bool isMovedWithData = true;  // paths are stored as seen from the file's folder, else as they are
};
// Replaces the file when all is written; a failure leaves it as it was.
void writeResultFile(const String& path, const ResultContent& content);

}  // namespace qiro
