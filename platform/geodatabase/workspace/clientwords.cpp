/*
 * Keeps the texts that a client has sent and judges by them whether a place may be opened. add
 * cuts the texts into pieces, while addOwn, offer and closeFile record the words, places and files
 * of the other side. refuse and refuseFile look up the words current for the caller and answer
 * S_OK or E_ACCESSDENIED; without such words they let the call pass. One mutex guards the
 * collected texts and lists, and isNamed relies on its caller to hold it.
 */
#include "platform/geodatabase/clientwords.h"

#include <algorithm>
#include <cwctype>

#include "platform/geodatabase/place.h"
#include "platform/text/errortext.h"

namespace qiro {
namespace {

const OfCaller<ClientWords> wordsOfThread;

// kBetween has tabs and line ends but not the space, so "my roads.shp" first stays one piece; add
// then cuts it into words as well.
constexpr std::wstring_view kBlanks = L" \t\r\n", kBetween = L";,'\"|/\\<>=()[]{}&?:*\t\r\n";

constexpr wchar_t kEnd = L'\n';         // of a text among others that have no blanks
constexpr std::size_t kCompared = 200;  // letters that tell one part of a condition from others

// Line ends go too, so a kEnd found in written_ can only be the one that add has put behind a
// text.
std::wstring withoutBlanks(std::wstring text) {
  std::erase_if(text, [](wchar_t letter) { return kBlanks.find(letter) != std::wstring_view::npos; });
  return text;
}

// Searches here compare letter by letter, so both sides must have gone through this.
std::wstring small(const String& text) {
  String lower(text);
  lower.MakeLower();
  return lower.str();
}

template <class Visit>
void eachPiece(std::wstring_view text, std::wstring_view between, const Visit& visit) {
  while (!text.empty()) {
    const std::size_t end = std::min(text.find_first_of(between), text.size());
    std::wstring_view piece = text.substr(0, end);
    piece.remove_prefix(std::min(piece.find_first_not_of(kBlanks), piece.size()));
    piece = piece.substr(0, piece.find_last_not_of(kBlanks) + 1);
    if (piece.find_first_not_of(L'.') != std::wstring_view::npos) visit(piece);
    text.remove_prefix(std::min(end + 1, text.size()));
  }
}

// "roads", "roads.shp" and "town.roads" may be one.
bool isAlike(std::wstring_view one, std::wstring_view other) {
  // With the longer one first, and equal sizes settled by the next line, both index expressions
  // stay inside the text.
  if (one.size() < other.size()) std::swap(one, other);
  if (one.size() == other.size()) return one == other;
  return (one.starts_with(other) && one[other.size()] == L'.') ||
         (one.ends_with(other) && one[one.size() - other.size() - 1] == L'.');
}

bool isLetter(wchar_t letter) { return letter == L'_' || std::iswalnum(static_cast<std::wint_t>(letter)); }

// A hit counts only when no letter, digit or underscore touches it: "select" is in "(select *" but
// not in "selected". After a false hit the search goes on one letter later.
bool hasWord(const std::wstring& text, std::wstring_view word) {
  for (std::size_t at = 0; (at = text.find(word, at)) != std::wstring::npos; ++at) {
    const std::size_t end = at + word.size();
    if ((at == 0 || !isLetter(text[at - 1])) && (end == text.size() || !isLetter(text[end]))) return true;
  }
  return false;
}

}  // namespace

void ClientWords::add(const String& text) {
  const std::wstring lower = small(text);
  const std::lock_guard lock(mutex_);
  written_ += withoutBlanks(lower) + kEnd;
  hasQuery_ = hasQuery_ || hasWord(lower, L"select");
  eachPiece(lower, kBetween, [&](std::wstring_view piece) {
    // A piece with blanks is kept whole and by words: "c:\my roads.shp" leaves "c", "my
    // roads.shp", "my" and "roads.shp", as a name may be either.
    texts_.emplace_back(piece);
    if (piece.find_first_of(kBlanks) != std::wstring_view::npos)
      eachPiece(piece, kBlanks, [&](std::wstring_view word) { texts_.emplace_back(word); });
  });
}
// Tells whether the client wrote the start of this text, regardless of case and blanks. With least
// 6, "OWNER = 'x' AND ID = 5" becomes "owner='x'andid=5"; a client's "owner = 'x'" matches, since
// "owner=" is found and his text then ends before any difference.
bool ClientWords::have(std::wstring_view text, std::size_t least) const {
  constexpr std::size_t longest = 1 << 17;  // of whoever writes more, all may be
  const std::wstring start = withoutBlanks(small(String(std::wstring(text.substr(0, kCompared)))));
  const std::lock_guard lock(mutex_);
  if (written_.size() > longest) return true;
  if (start.size() < least) return false;
  const std::wstring_view first = std::wstring_view(start).substr(0, least);
  for (std::size_t at = 0; (at = written_.find(first, at)) != std::wstring::npos; ++at) {
    // The mismatch comes at the last kEnd at the latest, because start has none, so his can be
    // read whenever ours has not reached its end.
    const auto [ours, his] = std::ranges::mismatch(start, std::wstring_view(written_).substr(at));
    if (ours == start.end() || *his == kEnd) return true;
  }
  return false;
}
// Blanks stay and a line end goes between the texts, so that hasWord still finds whole words and
// none that grows together from two texts.
void ClientWords::addOwn(const String& text) {
  const std::lock_guard lock(mutex_);
  own_ += L"\n" + small(text);
}
void ClientWords::offer(const String& path) {
  const std::lock_guard lock(mutex_);
  if (!path.IsEmpty()) offered_.push_back(path);
}
void ClientWords::closeFile(const String& path) {
  const std::lock_guard lock(mutex_);
  closed_.push_back(path);
}

// A word that the service itself has used does not count as the client's, even if he wrote it too.
// The caller holds mutex_.
bool ClientWords::isNamed(const std::wstring& step) const {
  return std::ranges::any_of(texts_, [&](const std::wstring& text) { return isAlike(step, text); }) &&
         !hasWord(own_, step);
}

// One step of the path that the client has named is enough to make the place his; then it must be
// an offered place or lie in one. Places he has not named may be opened.
bool ClientWords::mayOpen(const Place& place) const {
  bool isHis = false;
  std::vector<String> offered;
  {
    const std::lock_guard lock(mutex_);
    eachPiece(small(place.path()), L"/\\",
              [&](std::wstring_view step) { isHis = isHis || isNamed(std::wstring(step)); });
    // Copied so that the places are built and compared after the mutex is released.
    if (isHis) offered = offered_;
  }
  return !isHis || std::ranges::any_of(offered, [&](const String& path) {
    const Place holder = Place::at(path, L"");
    return place == holder || place.isIn(holder);
  });
}

ClientWords* ClientWords::current() { return wordsOfThread.get(); }

HRESULT ClientWords::refuse(const Place& place) {
  const ClientWords* const words = current();
  if (!words || !place || words->mayOpen(place)) return S_OK;
  return reportError(E_ACCESSDENIED, L"'" + place.path().str() +
                                         L"' was named by a client, and the service does not offer it.");
}
HRESULT ClientWords::refuseFile(const String& path) {
  const ClientWords* const words = current();
  if (!words) return S_OK;
  const std::lock_guard lock(words->mutex_);
  // Without closed files no Place is made from the path; the search below then has nothing to
  // compare and finds nothing.
  const Place file = words->closed_.empty() ? Place() : Place::at(path, L"");
  const bool isClosed =
      std::ranges::any_of(words->closed_, [&](const String& each) { return Place::at(each, L"") == file; });
  return isClosed ? reportError(E_ACCESSDENIED,
                                L"'" + path.str() + L"' came from a client, and leads to no data here.")
                  : S_OK;
}

ClientWords::Part::Part(std::shared_ptr<ClientWords> words) : scope_(wordsOfThread, std::move(words)) {}

// Made at the first call, so initializers in other files can use it whatever their order.
const OfCaller<const std::vector<String>>& sharedFolders() {
  static const OfCaller<const std::vector<String>> folders;
  return folders;
}

}  // namespace qiro
