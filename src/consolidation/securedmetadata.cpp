/*
 * Passes metadata through the server's transformation before it travels, and drops what does not
 * come through. withoutPlaces decides about one note; secureMetadata applies it to what a copied
 * object says of itself, secureRasterMetadata to the XML files beside rasters. The transformation
 * works on files, so a note takes a detour through a temporary folder.
 */
#include "src/consolidation/securedmetadata.h"

#include <filesystem>
#include <vector>

#include "platform/com/answer.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/geodatabase/dataset.h"
#include "platform/os/filecopying.h"
#include "platform/os/files.h"
#include "platform/os/newfolder.h"
#include "platform/text/bstring.h"
#include "qiro/server/securedmetadata.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {

namespace {

// A byte order mark may stand before the first bracket and must not make a document pass for plain
// text.
bool isDocument(const std::wstring& note) {
  const std::size_t first = note.find_first_not_of(L" \t\r\n\xFEFF");
  return first != std::wstring::npos && note[first] == L'<';
}

// Documents of one text have it by itself, or are cleaned to nothing.
std::wstring asDocument(const std::wstring& text) {
  std::wstring result = L"<text>";
  for (const wchar_t c : text)
    result += c == L'<' ? L"&lt;" : c == L'&' ? L"&amp;" : c == L'>' ? L"&gt;" : std::wstring(1, c);
  return result + L"</text>";
}

std::wstring documentWithoutPlaces(const std::wstring& document) {
  const std::wstring folder = newTemporaryFolder(), original = folder + L"/original.xml",
                     cleaned = folder + L"/clean.xml";
  std::string bytes;
  const bool isClean =
      writeFileWhole(original, toUtf8(document)) &&
      SUCCEEDED(GPServerUtil::TransformToSecuredMetadata(original.c_str(), false, cleaned.c_str())) &&
      readFile(cleaned, bytes);
  // The result is in memory by now, so the folder can go whether or not the steps succeeded.
  removeTree(folder);
  if (!isClean) warnOfLoss(L"A metadata document", E_FAIL);
  return isClean ? fromUtf8(bytes) : std::wstring();
}

}  // namespace

std::wstring withoutPlaces(const std::wstring& note) {
  if (isDocument(note)) return documentWithoutPlaces(note);
  // The wrapped text is just a test: "a<b" is escaped for it, yet the note itself is returned if
  // the closing tag has survived. A failed transformation gives an empty string, so the note is
  // dropped then too.
  const bool isHarmless = documentWithoutPlaces(asDocument(note)).find(L"</text>") != std::wstring::npos;
  return isHarmless ? note : std::wstring();
}

void secureMetadata(IUnknown* copy) {
  BString document;
  const auto metadata = query<IMetadataAccess>(copy);
  if (metadata && SUCCEEDED(metadata->get_Metadata(document.out())) && !document.IsEmpty())
    check(metadata->put_Metadata(withoutPlaces(std::wstring(document.view())).c_str()));
}

void secureRasterMetadata(const std::wstring& geodatabase) {
  std::vector<std::wstring> files;
  for (const auto& entry : std::filesystem::directory_iterator(toSystemPath(geodatabase)))
    if (const std::wstring name = fromUtf8(entry.path().string()); name.ends_with(L".tif.xml"))
      files.push_back(name);
  // The names were gathered beforehand because files are deleted here, and a directory iterator
  // need not cope with that.
  for (const std::wstring& file : files) {
    std::string bytes;
    if (!isOwnFile(geodatabase + L"/geodatabase.gpkg", file)) {  // a link, which was copied as one
      DeleteFileW(file);
      continue;
    }
    // A document that the transformation refuses is written back empty, while a file that cannot
    // be read or written stops the work.
    if (!readFile(file, bytes) || !writeFileHere(file, toUtf8(withoutPlaces(fromUtf8(bytes)))))
      throw Failure{lastErrorCode(), L"'" + file + L"' cannot be written."};
  }
}

}  // namespace qiro::consolidation
