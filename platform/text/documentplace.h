// Paths in documents. While a document is saved or loaded the thread knows where it lies, and files are kept
// as they are seen from there: whatever the document holds, however deep, finds its data wherever both have
// gone.
//
//   const DocumentPlace place(path, true);   // around saving; the same around loading
//   RETURN_IF_FAILED(WritePath(stream, file));
//
// The full path is kept too and serves where the data stayed behind. Not so in a folder that goes to others:
// there it would tell of this machine.
//
//   const TravellingFolder package(folder);  // around all that is saved in it
#pragma once

#include <set>

#include "platform/text/string.h"

namespace qiro {

class DocumentPlace {
 public:
  DocumentPlace(const String& document, bool relativePaths);
  ~DocumentPlace();
  DocumentPlace(const DocumentPlace&) = delete;
  DocumentPlace& operator=(const DocumentPlace&) = delete;

 private:
  const DocumentPlace* const outer_;
  const String folder_;
  const bool relative_;
  friend class RelativePart;
  friend struct StoredPath;
};

// A part of a document whose files move along with it, whatever the document says of the others.
class RelativePart {
 public:
  explicit RelativePart(bool relative);
  ~RelativePart();
  RelativePart(const RelativePart&) = delete;
  RelativePart& operator=(const RelativePart&) = delete;

 private:
  const bool outer_;
};

// Data in the folder has relative paths alone, data elsewhere keeps its full path, and no password goes
// along, nor a secret in an address.
class TravellingFolder {
 public:
  explicit TravellingFolder(const String& folder);
  ~TravellingFolder();
  TravellingFolder(const TravellingFolder&) = delete;
  TravellingFolder& operator=(const TravellingFolder&) = delete;
  static bool isSaved() { return folder_ != nullptr; }  // whether what is saved now goes to others
  static bool holds(const String& path);                // what is saved now
  // A text as it may go to others, and the addresses in such texts that have lost secrets since the last call.
  static String cleaned(const String& text);
  static std::set<String> takeCleanedAddresses();

 private:
  const String* const outer_;
  const String own_;
  static thread_local const String* folder_;
};

// A path as a document keeps it. Either part may be empty.
struct StoredPath {
  String full, relative;

  StoredPath() = default;
  explicit StoredPath(const String& path);  // for the document that is being saved
  String found() const;                     // for the document that is being loaded
};
// The full path of one that is relative to the document that is being loaded; others stay.
String pathInDocument(const String& path);
// A relative path is one from where the document will lie.
HRESULT WritePath(IStream* stream, const String& path);
HRESULT ReadPath(IStream* stream, String& path);

}  // namespace qiro
