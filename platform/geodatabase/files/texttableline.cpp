/*
 * Cuts one line of a delimited text into its values, which point into the text itself or, where
 * letters had to be changed, into strings kept beside it. Both are good only until the next cut,
 * and only while the caller keeps the text.
 */
#include "platform/geodatabase/files/texttableline.h"

#include <algorithm>

#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/schema/fieldobject.h"

namespace qiro::store {
namespace {

bool isLineEnd(char c) { return c == '\n' || c == '\r'; }

// A doubled one stands for itself.
const char* closingQuote(const char* at, const char* end) {
  while ((at = std::find(at, end, '"')) != end && at + 1 != end && at[1] == '"') at += 2;
  return at;
}

}  // namespace

TextTableLine::TextTableLine(char separator) : separator_(separator) {
  // A separator of zero means that there is none, and only line ends stop a value.
  for (const char stop : {separator, '\n', '\r'}) stops_[static_cast<unsigned char>(stop)] = stop != '\0';
}

std::size_t TextTableLine::cut(std::string_view text, bool isLast) {
  values_.clear();
  if (!written_.empty()) written_.clear();
  if (text.empty()) return 0;
  // In a line end of two bytes the second is met here, as an empty line without values.
  if (isLineEnd(text.front())) return 1;
  const char* const end = text.data() + text.size();
  for (const char* at = text.data();; ++at) {
    while (at != end && *at == ' ') ++at;
    at = at != end && *at == '"' ? addQuoted(at, end, isLast) : addPlain(at, end);
    // More may follow in the next block, so 0 asks for the same line with more text.
    if (at == end) return isLast ? text.size() : 0;
    if (isLineEnd(*at)) return static_cast<std::size_t>(at + 1 - text.data());
  }
}

const char* TextTableLine::addPlain(const char* at, const char* end) {
  const char* const start = at;
  while (at != end && !isStop(*at)) ++at;
  const char* last = at;
  while (last != start && last[-1] == ' ') --last;
  add({{start, last}});
  return at;
}

const char* TextTableLine::addQuoted(const char* at, const char* end, bool isLast) {
  const char* const start = at + 1;
  const char* const closing = std::find(start, end, '"');
  // The usual case, with no quote inside, needs no copy.
  if (closing != end && closing + 1 != end && isStop(closing[1])) {
    add({{start, closing}, true});
    return closing + 1;
  }
  const char* const last = closingQuote(start, end);
  // A quote that nothing closes is an ordinary letter.
  if (last == end) return isLast ? addPlain(at, end) : end;
  // The values point into these strings, so they must not move when others are added.
  std::string& value = written_.emplace_back();
  for (const char* letter = start; letter != last; letter += *letter == '"' ? 2 : 1) value += *letter;
  const std::size_t own = value.size();  // of its letters stand in the quotes, with their blanks
  for (at = last + 1; at != end && !isStop(*at); ++at) value += *at;
  while (value.size() > own && value.back() == ' ') value.pop_back();
  add({value, true});
  return at;
}

void TextTableLine::add(Value value) {
  // Texts end at a zero byte elsewhere, and what stands behind it would be lost.
  if (value.text.find('\0') != value.text.npos) {
    std::string& plain = written_.emplace_back(value.text);
    std::erase(plain, '\0');
    value.text = plain;
  }
  // One more than allowed is kept, so that the caller can tell that there were too many.
  if (values_.size() <= static_cast<std::size_t>(Fields::kMost)) values_.push_back(value);
}

}  // namespace qiro::store
