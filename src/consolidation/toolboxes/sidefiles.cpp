/*
 * Brings the files that toolboxes refer to, such as symbology and help, into the package and
 * rewrites the pages among them to name the copies. Each path is looked up in the run's table of
 * files first, so a file is copied once however often it is named. Help pages are then opened in
 * turn: the names in the copy's text are found, sought beside the source page, packed and
 * replaced, and each file that is new is searched the same way.
 */
#include "src/consolidation/toolboxes/sidefiles.h"

#include <algorithm>
#include <filesystem>
#include <functional>
#include <map>
#include <vector>

#include "platform/com/answer.h"
#include "platform/com/runningtracker.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/text/filesystempath.h"
#include "src/consolidation/documentcopies.h"
#include "src/consolidation/foldercopies.h"
#include "src/consolidation/mentions.h"
#include "src/consolidation/packagefolders.h"
#include "src/consolidation/privateplaces.h"
#include "src/consolidation/warnings.h"
#include "src/server/publishedfolder.h"

namespace qiro::consolidation {
namespace {

// What lies at an address stays there.
String packFile(PackageRun& run, const String& path, const String& folder) {
  if (path.IsEmpty() || isAddress(path)) return path;
  // The entry is made empty before anything is copied. A file that may not come along, or whose
  // copying fails, keeps the empty entry, so asking again gives an empty answer with no second try
  // and no second warning.
  const auto [known, isNew] = run.tools.files.emplace(canonicalPath(path.view()), String());
  if (!isNew || !mayBring(run, path)) return known->second;
  const String copy = freeFile(folder, FileSystemPath(path).GetFile());
  const HRESULT hr = answer([&] {
    if (path.EndsWithNoCase(L".lyr") && FileExists(path.view()))
      copyDocument(run, path, copy);
    else
      copyFileAsItMayTravel(path, copy);
  });
  // An abort must end the whole run, while any other failure costs just this file and a warning.
  if (hr == E_ABORT) throw hr;
  if (FAILED(hr)) return warnOfLoss(L"'" + path + L"'", hr), String();
  if (!path.EndsWithNoCase(L".lyr")) warnOfMentionsIn(run, copy);
  return known->second = copy;
}

// --- What pages name -------------------------------------------------------------------------------------

// Empty for other files, and for what is too large to be a page.
std::string textOfPage(const String& file) {
  // 4 << 20 is 4,194,304 bytes. A size that cannot be read gives an empty text as well.
  constexpr std::uintmax_t kLargest = 4 << 20;
  const wchar_t* const endings[] = {L".htm", L".html", L".xhtml", L".css",
                                    L".xml", L".xsl",  L".xslt",  L".svg"};
  std::error_code error;
  std::string text;
  if (std::ranges::none_of(endings, [&](const wchar_t* ending) { return file.EndsWithNoCase(ending); }))
    return {};
  if (std::filesystem::file_size(toSystemPath(file.view()), error) <= kLargest && !error)
    readFile(file.view(), text);
  return text;
}

// Where the text names other files, and how long these names are: "src='a.png'", "url(a.png)". Descriptions
// keep pages as texts, with their quotes written out.
std::map<std::size_t, std::size_t> namesIn(const std::string& text) {
  // For "src='a.png'" the sign ends at 3, the '=' leads to the quote at 4, and the name starts at
  // 5 and ends at 10, so names[5] is 5. The map keeps the places in rising order, which
  // Page::bring relies on.
  constexpr std::string_view kBlanks = " \t\r\n",
                             kQuotes[] = {"\"", "'", "&quot;", "&#34;", "&apos;", "&#39;"};
  std::map<std::size_t, std::size_t> names;
  std::string small = text;
  // Only ASCII letters change, byte for byte, so a place in `small` is the same place in `text`.
  std::ranges::transform(small, small.begin(),
                         [](char c) { return c >= 'A' && c <= 'Z' ? char(c | 0x20) : c; });
  for (const std::string_view sign : {"src", "href", "background", "url", "@import"}) {
    for (std::size_t at = small.find(sign); at != std::string::npos; at = small.find(sign, at + 1)) {
      std::size_t begin = std::min(small.find_first_not_of(kBlanks, at + sign.size()), small.size());
      // "src" and its like count only with '=' or '(' after them, while "@import" may be followed
      // by its name at once. "@import url(a.css)" thus gives two entries, "url(a.css" at 8 and
      // "a.css" at 12, of which the first normally matches no file and is passed over.
      if (begin < small.size() && (small[begin] == '=' || small[begin] == '('))
        begin = std::min(small.find_first_not_of(kBlanks, begin + 1), small.size());
      else if (sign != "@import")
        continue;
      const std::string_view rest = std::string_view(small).substr(begin);
      const auto* const quote =
          std::ranges::find_if(kQuotes, [&](std::string_view each) { return rest.starts_with(each); });
      if (quote != std::end(kQuotes)) begin += quote->size();
      // A quoted name ends at the same kind of quote that opened it. Where no end is found, the
      // name is left out.
      const std::size_t end =
          quote != std::end(kQuotes) ? small.find(*quote, begin) : small.find_first_of(" \t\r\n>)", begin);
      if (end != std::string::npos) names[begin] = end - begin;
    }
  }
  return names;
}

// A page of the toolbox, and what it names beside it.
class Page {
 public:
  Page(PackageRun& run, const String& source, const String& copy) : run_(run), source_(source), copy_(copy) {}

  // `onNew` gets each file that came along now, and its copy.
  void bring(const std::function<void(const String&, const String&)>& onNew) const {
    // The text is read from the copy, but its names are looked up beside the source, where the
    // neighbours still lie.
    const std::string text = textOfPage(copy_);
    std::string changed;
    std::size_t done = 0;
    for (const auto& [begin, length] : namesIn(text)) {
      if (begin < done) continue;
      // Stops before a query or fragment: of "a.svg#top" only "a.svg" is replaced, and "#top"
      // follows with the text copied next.
      const std::string name = text.substr(begin, std::min(length, text.find_first_of("?#", begin) - begin));
      const String file = fileCalled(name);
      if (file.IsEmpty()) continue;
      // Must be asked before packFile, which enters the file. Pages that name each other would
      // otherwise be opened without end.
      const bool isNew = !run_.tools.files.contains(canonicalPath(file.view()));
      const String copy = packFile(run_, file, FileSystemPath(copy_).GetPath());
      if (copy.IsEmpty()) continue;
      if (isNew) onNew(file, copy);
      changed += text.substr(done, begin - done) + nameOf(copy, name);
      done = begin + name.size();
    }
    changed += text.substr(done);
    if (changed != text && !writeFileWhole(copy_.view(), changed))
      throw Failure{lastErrorCode(), L"'" + copy_.str() + L"' cannot be written: " + errorText(lastError())};
  }

 private:
  // Seen from the page; empty for addresses, whole paths, and what is not there.
  String fileCalled(const std::string& name) const {
    // A colon marks an address or a drive, a leading slash a whole path.
    if (name.empty() || name.find(':') != std::string::npos || name.find_first_of("/\\") == 0) return {};
    String below = unescapedPath(fromUtf8(name));
    below.Replace(L'\\', L'/');
    const String file = FileSystemPath(source_).GetPath() + L"/" + below;
    if (!FileExists(file.view()) || isFolder(file.view())) return {};
    if (liesIn(file.view(), run_.inHand.toolboxFolder.view())) return file;
    warn(L"'" + source_ + L"' shows '" + fromUtf8(name) +
         L"', which lies outside of the toolbox's folder and does not come along.");
    return {};
  }
  // As the page's copy says it.
  std::string nameOf(const String& copy, const std::string& before) const {
    const std::filesystem::path place = toSystemPath(copy.view()), page = toSystemPath(copy_.view());
    const String now = fromUtf8(place.lexically_relative(page.parent_path()).string());
    // Where the relative place is unchanged, the page's own spelling stays, so such names do not
    // cause the page to be rewritten.
    return now == unescapedPath(fromUtf8(before)) ? before : toUtf8(escapedPath(now).view());
  }

  PackageRun& run_;
  const String source_, copy_;
};

}  // namespace

String packSymbology(PackageRun& run, const String& path) {
  return packFile(run, path, run.folders.release());
}

String packHelp(PackageRun& run, const String& path) {
  // Asked before packFile adds the path, so a page shared by several tools is searched only the
  // first time.
  const bool isNew = !run.tools.files.contains(canonicalPath(path.view()));
  const String copy = packFile(run, path, run.folders.commonData());
  if (isNew && !copy.IsEmpty() && !isAddress(path)) packWhatItShows(run, path, copy);
  return copy;
}

void packWhatItShows(PackageRun& run, const String& page, const String& copy) {
  std::vector<Page> open{{run, page, copy}};
  while (!open.empty()) {
    // Copied out of the list, because bring may add to `open` and so move its elements.
    const Page next = open.back();
    open.pop_back();
    RunningTracker::goOn();
    next.bring([&](const String& file, const String& its) { open.emplace_back(run, file, its); });
  }
}

}  // namespace qiro::consolidation
