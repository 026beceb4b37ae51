// Helpers on texts and catalog paths, and objects copied through their stored form.
#pragma once

#include "platform/com/comptr.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/text/bstring.h"

namespace qiro {

namespace GeoprocessingUtil {

// Takes the outer pair of characters, and the blanks around it, off a text: "( a )" becomes " a ".
// A text that is shorter than two characters without its blanks stays as it is.
void StripOuterChars(String& text, wchar_t open, wchar_t close);

// Whether a text must be quoted to stand as one piece in a list that is separated by blanks.
bool NeedsQuote(const wchar_t* text);

// Takes a path apart at its database. For "/data/x.gdb/fds/fc", which exists: `database` the
// geodatabase, `folder` "/data", `dataset` "fds", `name` "fc". A path without a database that does
// not exist fills `container` with the folder that holds it. Answers 1 when nothing can be said, 0
// otherwise; only the outputs that apply are written.
std::int32_t ParseCatalogPath(const wchar_t* path, FileSystemPath& database, bool& exists, BString& folder,
                              BString& name, BString& container, BString& dataset);

// The path with "\" between its parts and none at its end.
void StandardizeCatalogPath(const String& path, String& result, bool unused = false);

}  // namespace GeoprocessingUtil

// One text in its narrow (UTF-8) and its wide form; the form that is not given is made when it is asked for.
// The given text must remain live while this is in use. What is no character becomes U+FFFD.
class TextConversion {
 public:
  explicit TextConversion(const wchar_t* wide) : givenWide_(wide) {}
  explicit TextConversion(const char* narrow) : givenNarrow_(narrow) {}
  const wchar_t* Wide();
  const char* Narrow();

 private:
  const wchar_t* givenWide_ = nullptr;
  const char* givenNarrow_ = nullptr;
  std::wstring madeWide_;
  std::string madeNarrow_;
  bool made_ = false;
};

// To the nearest whole number, halves away from zero.
std::int32_t RoundHalfAway(double value);

// Makes `target` what `source` is, through the stored form; E_INVALIDARG for objects of different
// classes or that cannot be stored.
HRESULT AssignObjectState(IUnknown* source, IUnknown* target);
// A new object of the same class and state.
HRESULT CloneObject(IUnknown* source, IUnknown** clone);

}  // namespace qiro
