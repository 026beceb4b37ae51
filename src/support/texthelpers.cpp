/*
 * Helpers for geoprocessing texts and for copying COM objects. ParseCatalogPath splits a path at a
 * database file or, without one, at a parent that exists; StripOuterChars and NeedsQuote scan a
 * text for brackets and quotes. TextConversion converts between UTF-8 and wide text on first
 * demand and keeps the result. AssignObjectState and CloneObject write an object to a memory
 * stream and read it back, the one into an existing object, the other into a new one.
 */
#include "qiro/support/texthelpers.h"

#include <cmath>
#include <limits>

#include "platform/com/persistalternative.h"
#include "platform/os/files.h"
#include "platform/text/objectstream.h"

namespace qiro {
namespace {

struct DatabaseMark {
  const wchar_t* text;
  int length;  // of the extension itself
};
// The .pld marks include the separator, so such a file counts only with something behind it. The
// length leaves the separator out, so that the end found is the same as for the other marks.
constexpr DatabaseMark kDatabases[] = {
    {L".pld\\", 4}, {L".pld/", 4}, {L".mdb", 4}, {L".geodatabase", 12}, {L".gdb", 4}};

// Behind the first database file in a path; -1 when there is none. An extension ends its part of the
// path: "old.gdbackup" is no database.
int databaseEnd(const String& path) {
  for (const DatabaseMark& database : kDatabases) {
    // Goes on behind a false match: in old.gdbackup\new.gdb the first .gdb ends at 7, before an
    // "a", and the second at 20, the end of the path.
    for (int at = path.FindNoCase(database.text); at >= 0; at = path.FindNoCase(database.text, at + 1)) {
      const int end = at + database.length;
      if (end == path.GetLength() || path.GetAt(end) == L'\\' || path.GetAt(end) == L'/') return end;
    }
  }
  return -1;
}

// Whether the first character and the last one are a pair: "(a);(b)" only looks like it. What stands in
// quotes does not count, and a quote that is never closed is a character like others.
bool isEnclosed(std::wstring_view text, wchar_t open, wchar_t close) {
  // The text must not be empty, which StripOuterChars ensures by its test of the length.
  if (text.front() != open || text.back() != close) return false;
  int depth = 0;
  // Stops before the last character: if the depth falls to 0 earlier, the first one has its
  // partner inside the text.
  for (std::size_t i = 0; i + 1 < text.size(); ++i) {
    const wchar_t c = text[i];
    if (c == open) {
      ++depth;
    } else if (c == close && --depth == 0) {
      return false;
    } else if (c == L'\'' || c == L'"') {
      const std::size_t end = text.find(c, i + 1);
      if (end != text.npos) i = end;
    }
  }
  return true;
}

}  // namespace

void GeoprocessingUtil::StripOuterChars(String& text, wchar_t open, wchar_t close) {
  String trimmed = text;
  trimmed.Trim();
  const int length = trimmed.GetLength();
  if (length < 2) return;
  // A text that is not enclosed still loses its outer blanks, while one shorter than 2 after
  // trimming has been left untouched above.
  text = isEnclosed(trimmed.view(), open, close) ? trimmed.Mid(1, length - 2) : trimmed;
}

// True for an empty text, for a space outside quotes and parentheses, and for a single quote left
// open: "a b" and "it's" need quoting, "(a b)" does not.
bool GeoprocessingUtil::NeedsQuote(const wchar_t* text) {
  if (!text || !*text) return true;
  int depth = 0;
  bool inSingle = false, inDouble = false;
  for (const wchar_t* c = text; *c; ++c) {
    if (*c == L' ' && !inSingle && !inDouble && depth <= 0) return true;
    if (*c == L'(') ++depth;
    if (*c == L')') --depth;
    if (*c == L'\'') inSingle = !inSingle;
    if (*c == L'"') inDouble = !inDouble;
  }
  return inSingle;
}

// Returns 0 when the path could be split and 1 when it is empty or neither it, its parent nor its
// grandparent exists and no database file is named in it. Outputs that a case has no value for
// keep what they had, so callers should pass them empty.
std::int32_t GeoprocessingUtil::ParseCatalogPath(const wchar_t* path, FileSystemPath& database, bool& exists,
                                                 BString& folder, BString& name, BString& container,
                                                 BString& dataset) {
  database = FileSystemPath(path);
  if (database.IsEmpty()) return 1;
  exists = database.Exists();
  if (exists) {
    folder = BString(database.GetPath());
    name = BString(database.GetFile());
    return 0;
  }
  const String given(path);
  const int end = databaseEnd(given);
  if (end < 0) {
    name = BString(database.GetFile());
    const FileSystemPath parent(database.GetPath());
    folder = BString(parent.GetPath());
    // For D:\data\roads\lines with an existing D:\data\roads, the name is lines, the container
    // roads and the folder D:\data.
    if (parent.Exists()) {
      database = parent;
      container = BString(parent.GetFile());
      return 0;
    }
    // One level higher: the parent becomes the dataset, and the grandparent has to exist as the
    // database.
    dataset = BString(parent.GetFile());
    database = FileSystemPath(folder.c_str());
    if (!database.Exists()) return 1;
    folder = BString(database.GetPath());
    return 0;
  }
  // Behind the separator that follows the database; what is left is a path inside it.
  const GPCatalogPath inner(given.Mid(end + 1));
  database = FileSystemPath(given.Left(end));
  // The folder is the one around the database if that exists, otherwise it is taken from the whole
  // path.
  const GPCatalogPath outer(database.Exists() ? static_cast<const String&>(database) : given);
  folder = BString(outer.GetPath());
  name = BString(inner.GetFile());
  dataset = BString(inner.GetPath());
  // Deeper levels than one go to the name.
  const GPCatalogPath level(dataset.c_str());
  // For C:\a.gdb\x\y\z the name is z and the dataset x\y at first; here they become y\z and x.
  if (!level.GetPath().IsEmpty()) {
    name = BString(level.GetFile() + L"\\" + name.c_str());
    dataset = BString(level.GetPath());
  }
  return 0;
}

void GeoprocessingUtil::StandardizeCatalogPath(const String& path, String& result, bool) {
  result = path;
  result.Replace(L'/', L'\\');
  // Drops trailing separators, so a/b// becomes a\b, but a lone separator remains.
  while (result.GetLength() > 1 && result.GetAt(result.GetLength() - 1) == L'\\') {
    result = result.Left(result.GetLength() - 1);
  }
}

const wchar_t* TextConversion::Wide() {
  if (givenWide_ || !givenNarrow_) return givenWide_;
  // One flag serves both directions, since a conversion takes place only if just the other form
  // was given. The pointer returned belongs to this object.
  if (!made_) madeWide_ = fromUtf8(givenNarrow_);
  made_ = true;
  return madeWide_.c_str();
}

const char* TextConversion::Narrow() {
  if (givenNarrow_ || !givenWide_) return givenNarrow_;
  if (!made_) madeNarrow_ = toUtf8(givenWide_);
  made_ = true;
  return madeNarrow_.c_str();
}

std::int32_t RoundHalfAway(double value) {
  // Truncation goes toward zero, so half is added away from it first: 2.5 gives 3 and -2.5 gives
  // -3.
  const double rounded = value < 0 ? std::trunc(value - 0.5) : std::trunc(value + 0.5);
  if (std::isnan(rounded)) return std::numeric_limits<std::int32_t>::min();
  // Limited before the cast, which is undefined outside the range: 1e12 gives 2147483647.
  return static_cast<std::int32_t>(std::fmin(std::fmax(rounded, std::numeric_limits<std::int32_t>::min()),
                                             std::numeric_limits<std::int32_t>::max()));
}

HRESULT AssignObjectState(IUnknown* source, IUnknown* target) {
  const auto from = query<IPersistStream>(source), to = query<IPersistStream>(target);
  if (!from || !to) return E_INVALIDARG;
  ComPtr<IStream> stream;
  RETURN_IF_FAILED(CreateMemoryStream(stream.out()));
  RETURN_IF_FAILED(SaveObject(source, stream.get(), true));
  // Writing has left the position at the end.
  RETURN_IF_FAILED(stream->Seek(0, STREAM_SEEK_SET, nullptr));
  CLSID stored, wanted;
  std::int32_t version = 0;
  RETURN_IF_FAILED(KelStreamRead(stream.get(), &stored));
  // The stream starts with the class and a version, ahead of the object's own data. Load must not
  // get the data of another class, and both have to be read before it can begin.
  if (FAILED(to->GetClassID(&wanted)) || stored != wanted) return E_INVALIDARG;
  RETURN_IF_FAILED(KelStreamRead(stream.get(), &version));
  RETURN_IF_FAILED(to->Load(stream.get()));
  return S_OK;
}

HRESULT CloneObject(IUnknown* source, IUnknown** clone) {
  if (!clone) return E_POINTER;
  // Either way of persisting will do here, while AssignObjectState needs IPersistStream on both
  // sides.
  if (!query<IPersistStream>(source) && !query<IPersistAlternative>(source)) return E_INVALIDARG;
  *clone = nullptr;
  ComPtr<IStream> stream;
  RETURN_IF_FAILED(CreateMemoryStream(stream.out()));
  RETURN_IF_FAILED(SaveObject(source, stream.get(), true));
  RETURN_IF_FAILED(stream->Seek(0, STREAM_SEEK_SET, nullptr));
  RETURN_IF_FAILED(LoadObject(reinterpret_cast<void**>(clone), IUnknown::iid, stream.get()));
  return S_OK;
}

}  // namespace qiro
